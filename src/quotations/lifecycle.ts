/** A quotation from its first draft to the customer's answer. Each step runs inside its request's transaction. */
import { localDateIso, sqlTime } from '../db/clock.ts'
import { type Db, insert } from '../db/sql.ts'
import { asText, idOf } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { freeNumber } from '../journal/numbers.ts'
import { datedNumber } from '../sales/numbers.ts'
import { allowedTransitions, QUOTATION_STATUSES, type QuotationStatus } from '../shared/quotations.ts'
import type { Session } from '../shared/session.ts'
import { buildPayload, type QuotationDraftInput } from './payload.ts'
import { getQuotationV24, type Quotation, requireAuthority, revised, writeRevision } from './store.ts'

/**
 * A missing customer becomes null, so a draft may stand without one, and saving it that way
 * removes an earlier link.
 */
const customerLink = (input: Untrusted<QuotationDraftInput>) => ({ customer_id: idOf(input.customerId) || null })

/**
 * Writes a row with an empty payload first and replaces it through writeRevision. Both must share
 * one transaction, or a failure in between would leave a quotation without content.
 */
export function createQuotationV24(
  db: Db,
  input: Untrusted<QuotationDraftInput>,
  { userId, role }: Session,
): Quotation {
  // Comes before the insert, so input that it refuses leaves no row behind.
  const payload = buildPayload(db, input, role)
  // The number holds the row's id, so the row comes first.
  const id = insert(db, 'quotations_v24', {
    entity_id: payload.quotation_id,
    quote_number: payload.quote_number,
    authority_device_id: payload.conversion_authority_device_id,
    payload_json: '{}',
    created_by: userId,
    updated_by: userId,
    created_at: sqlTime(),
  })
  const number = freeNumber(db, 'v2_quotation_snapshots', datedNumber('Q', localDateIso(), id))
  // The spread puts the final number over the provisional one from buildPayload, which the row was
  // inserted with.
  return writeRevision(db, id, { ...payload, quote_number: number }, userId, customerLink(input))
}

export function updateQuotationDraftV24(
  db: Db,
  quotationId: unknown,
  input: Untrusted<QuotationDraftInput>,
  { userId, role }: Session,
): Quotation {
  const draft = getQuotationV24(db, quotationId)
  if (draft.status !== 'draft') throw new Error('Only a Draft quotation can be edited')
  requireAuthority(db, draft, 'edited')
  // Handing over the draft lets the new payload build on the existing quotation instead of
  // starting another.
  return writeRevision(db, draft.id, buildPayload(db, input, role, draft), userId, customerLink(input))
}

/** The statuses that need somebody to offer to and something to offer, with the refusal for each. */
const needs: { readonly [status in QuotationStatus]?: { readonly customer: string; readonly lines: string } } = {
  presented: {
    customer: 'Link a customer before presenting a quotation',
    lines: 'Add priced goods or services before presenting this quotation',
  },
  accepted: {
    customer: 'Link an existing customer before accepting a quotation',
    lines: 'Quotation has no priced lines',
  },
}

export function transitionQuotationV24(db: Db, quotationId: unknown, wanted: unknown, userId: number): Quotation {
  // Turns free text into one of the known statuses; anything else finds nothing and is refused.
  const status = QUOTATION_STATUSES.find((known) => known === asText(wanted).trim())
  if (!status) throw new Error('Invalid quotation status')
  const quotation = getQuotationV24(db, quotationId)
  requireAuthority(db, quotation, 'changed')
  if (!allowedTransitions[quotation.status].includes(status))
    throw new Error(`Quotation cannot move from ${quotation.status} to ${status}`)
  // Conversion needs a sale to point at, which this function does not have;
  // markQuotationConvertedV24 sets that status.
  if (status === 'converted') throw new Error('Use Convert to Sale for an accepted quotation')
  // Undefined for statuses without an entry, which then need neither customer nor lines.
  const refusal = needs[status]
  if (refusal && !quotation.customerId) throw new Error(refusal.customer)
  if (refusal && quotation.payload.lines.length === 0) throw new Error(refusal.lines)
  // Changes the status alone and passes no customer column, unlike the saving of a draft.
  return writeRevision(db, quotation.id, revised(quotation, { status }), userId)
}
