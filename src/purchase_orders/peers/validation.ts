/** What every device demands of a published order. The sender asks it too: one that is refused stops everybody's pull. */
import { isUuid } from '../../db/identity.ts'
import { contentHash, fingerprintOf } from '../../gateway/fingerprint.ts'
import { asText, isAbsent, isAmong, isRecord, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { pick } from '../../tenders/rows.ts'
import { ALLOWED_EXCESS, exceeds } from '../amounts.ts'
import { isId, readLines, trimmed } from '../input.ts'
import { originKinds } from '../orders.ts'
import type { CustomerOrderProjection } from './projection.ts'

/**
 * The bound holds for each evidence list alone, not for their sum: a list of 3000 entries passes,
 * one of 3001 is refused.
 */
const MOST_EVIDENCE = 3000

/**
 * Entries of these lists count towards a line's delivered quantity. Purchase receipts and sourcing
 * stand outside that sum, so a list added here also changes what `addsUp` compares.
 */
const deliveryLists = ['deliveries', 'warehouse_dispatches', 'accepted_tender_deliveries'] as const
/** What stands in these is never changed or taken away. */
export const lastingLists = [...deliveryLists, 'purchase_receipts'] as const
export const evidenceLists = [...lastingLists, 'sourcing'] as const

/**
 * Tests for truth, so 0, NaN and empty text are refused like false. The code becomes the message
 * of the error, and after the call the compiler takes the condition as proven, which later lines
 * rely on for their types.
 */
export function demand(holds: unknown, code: string): asserts holds {
  if (!holds) throw new Error(code)
}

export const isDigest = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/**
 * `Number.isFinite` converts nothing: the text '5' fails here, and so do NaN and the infinities.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value)
export const isPositive = (value: unknown): value is number => isNumber(value) && value > 0

/** Adds up the entries of the three lists by line. `check` refuses an entry, or answers its quantity. */
export function deliveredByLine(projection: Untrusted, check: (entry: Untrusted, isRepeated: boolean) => number) {
  // One set serves all the lists, so an event that stands in two different lists counts as
  // repeated too.
  const seen = new Set<unknown>()
  const totals = new Map<string, number>()
  for (const entry of deliveryLists.flatMap((list) => projection[list]).map(recordOf)) {
    const lineId = asText(entry.line_id)
    // The check runs before the event is marked as seen, so a first appearance is told `false`.
    // Entries of 2 and 3 for one line leave a total of 5.
    totals.set(lineId, (totals.get(lineId) ?? 0) + check(entry, seen.has(entry.event_id)))
    seen.add(entry.event_id)
  }
  return totals
}

/** Whether a line's delivered quantity lies within what was ordered, and is what its entries add up to. */
export function addsUp(ordered: unknown, delivered: unknown, total = 0): boolean {
  // A line without entries has the default total 0, so a delivered quantity beyond the allowed
  // excess is then refused. With 10 ordered, 4 delivered and entries that add up to 4, each test
  // passes.
  if (!isPositive(ordered) || !isNumber(delivered) || delivered < 0) return false
  return (
    !exceeds(ordered, [delivered], ALLOWED_EXCESS) &&
    !exceeds(total, [delivered], ALLOWED_EXCESS) &&
    !exceeds(delivered, [total], ALLOWED_EXCESS)
  )
}

function checkMoney(lines: readonly Untrusted[], invoice: unknown): void {
  // An absent price is accepted further down, but one that is there has to be a whole minor amount
  // by the rule of `isMinorAmount`.
  const prices = lines.flatMap((line) => [line.unit_price_minor, line.net_minor, line.tax_minor, line.gross_minor])
  const { invoiced_base, collected_base, outstanding_base } = recordOf(invoice)
  const sums = [invoiced_base, collected_base, outstanding_base]
  // The sums of the invoice join the check only if there is an invoice; each of them may still be
  // absent by itself.
  const amounts = isAbsent(invoice) ? prices : [...prices, ...sums]
  demand(
    amounts.every((amount) => isAbsent(amount) || isMinorAmount(amount)),
    'CUSTOMER_PO_MONEY_PRECISION_CONFLICT',
  )
}

function checkLines(lines: readonly Untrusted[], totals: ReadonlyMap<string, number>): void {
  const seen = new Set<string>()
  for (const line of lines) {
    const { line_id: id, ordered_quantity: ordered, current_quantity: current, delivered_quantity: delivered } = line
    // An amended quantity may go down to 0 but not above what was ordered. An `ordered` that is no
    // number turns into NaN, which fails the comparison.
    const isReduced = isNumber(current) && current >= 0 && current <= Number(ordered)
    // What is delivered already can't be amended away: of 10 ordered and 4 delivered, a current
    // quantity of 6 passes. An absent one means that the line has no amendment to check.
    demand(
      isAbsent(current) || (isReduced && !exceeds(current, [Number(delivered)], ALLOWED_EXCESS)),
      'CUSTOMER_PO_AMENDMENT_QUANTITY_CONFLICT',
    )
    const isDescribed = trimmed(line.description) && typeof line.unit === 'string'
    demand(
      isUuid(id) && !seen.has(id) && isDescribed && addsUp(ordered, delivered, totals.get(id)),
      'CUSTOMER_PO_QUANTITY_CONFLICT',
    )
    seen.add(id)
  }
  // The other direction: an entry may not name a line that the order lacks. This has to wait for
  // the end of the loop, when `seen` holds each line's id.
  for (const id of totals.keys()) demand(seen.has(id), 'CUSTOMER_PO_UNKNOWN_LINE')
}

export function validateCustomerOrderProjectionV11(projection: unknown): asserts projection is CustomerOrderProjection {
  demand(isRecord(projection), 'INVALID_CUSTOMER_PO_SCOPE')
  // The hash is taken over what is left in `body`, so a member added to the projection changes it.
  // Both hashes and the revision stay outside.
  const { content_hash, projection_hash, revision, ...body } = projection
  const ids = [body.order_id, body.authority_device_id, body.business_id, body.branch_id]
  demand(ids.every(isUuid) && isId(body.data_epoch) && isId(revision), 'INVALID_CUSTOMER_PO_SCOPE')
  // The projection hash is computed again and compared, while of the content hash just the form is
  // checked here.
  demand(isDigest(content_hash) && projection_hash === contentHash(body), 'CUSTOMER_PO_CONTENT_HASH_CONFLICT')
  const isKnown = isAmong(originKinds, body.origin_kind) && isAmong(['confirmed', 'cancelled'], body.status)
  demand(isKnown, 'INVALID_CUSTOMER_PO_DOCUMENT')
  const lines = readLines(body.lines, 'INVALID_CUSTOMER_PO_DOCUMENT').map(recordOf)
  // Has to come before the lists are added up: `flatMap` would take a value that is no list as a
  // single entry.
  for (const list of evidenceLists.map((name) => body[name]))
    demand(Array.isArray(list) && list.length <= MOST_EVIDENCE, 'INVALID_CUSTOMER_PO_EVIDENCE')
  const totals = deliveredByLine(body, ({ event_id, line_id, quantity }, isRepeated) => {
    demand(isUuid(event_id) && !isRepeated && isUuid(line_id) && isPositive(quantity), 'INVALID_CUSTOMER_PO_DELIVERY')
    return quantity
  })
  checkMoney(lines, body.invoice)
  checkLines(lines, totals)
}

/**
 * Status and invoice are missing from these names, so a later revision can cancel or bill the
 * order and keep the same hash.
 */
const fixedHead = [
  'order_id',
  'customer_id',
  'customer_name',
  'customer_reference',
  'document_reference',
  'origin_kind',
  'origin_entity_id',
  'currency_code',
  'currency_precision',
]
/**
 * The ordered quantity is fixed but the current one is left out, so an amendment from 10 to 6
 * doesn't touch the hash.
 */
const fixedLine = [
  'line_id',
  'line_no',
  'source_line_id',
  'description',
  'specification',
  'unit',
  'ordered_quantity',
  'unit_price_minor',
]

/** The hash of all that no later revision may change. */
export function immutableCustomerOrderHashV11(projection: Untrusted): string {
  // Each line is cut down to its fixed members before hashing, so progress such as the delivered
  // quantity has no influence.
  const lines = readLines(projection.lines, 'INVALID_CUSTOMER_PO_LINES').map((line) => pick(recordOf(line), fixedLine))
  return fingerprintOf({ ...pick(projection, fixedHead), lines })
}
