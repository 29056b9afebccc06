/** The moves of a tender from draft to closed, and the one way back. */
import { assertTenderCapabilityV24 } from '../../business/tenderPolicy.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText, dateOrNone, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import type { FullTenderHead } from '../../shared/tenders/records.ts'
import {
  isWithBuyer,
  needsPrice,
  TENDER_STATUSES,
  type TenderStatus,
  tenderStatusTransitions,
} from '../../shared/tenders/vocabulary.ts'
import { financials } from '../billing/balances.ts'
import { type Actor, linesOf, tenderRow, touch } from '../rows.ts'
import { releaseAll, reserveTenderV24 } from '../supply/reservations.ts'
import { appendTenderSubmissionV24, submissionCount } from './history.ts'

/** A won tender is set to won again to change its contract terms. Terms that are blank stay as they are. */
interface StatusChange {
  readonly tenderId: number
  readonly status: TenderStatus
  /**
   * Optional here, whereas `beginTenderRevisionV24` insists on it.
   */
  readonly expectedRevision?: number
  readonly contractReference?: string
  readonly awardDate?: string
  /**
   * Used only when a won tender's reference or award date really changes. Left out, a standard
   * text is recorded.
   */
  readonly amendmentReason?: string
}

/**
 * The column that gets the time of the move. The type demands an entry for each status, so a new
 * one can't be forgotten.
 */
const stampOf: Readonly<Record<TenderStatus, string>> = {
  draft: 'updated_at',
  submitted: 'submitted_at',
  evaluation: 'evaluated_at',
  won: 'won_at',
  lost: 'lost_at',
  cancelled: 'cancelled_at',
  closed: 'closed_at',
}

/**
 * Runs before the status is known to be valid. An unknown one is treated like a contract change
 * here and refused afterwards by `setTenderStatusV24`.
 */
function checkRights(db: Db, input: Untrusted<StatusChange>, userId: number): void {
  assertTenderCapabilityV24(db, userId, isWithBuyer(asText(input.status)) ? 'submit' : 'editContract')
  // Someone who may submit but not edit contracts can't pass a reference or award date along with
  // a submission.
  if (input.contractReference || input.awardDate) assertTenderCapabilityV24(db, userId, 'editContract')
  // Winning commits stock.
  if (input.status === 'won') assertTenderCapabilityV24(db, userId, 'source')
}

function checkSubmission(db: Db, tenderId: number): void {
  const lines = linesOf(db, tenderId)
  if (lines.length === 0) throw new Error('Add at least one tender line before submission')
  const unpriced = lines.filter(needsPrice).length
  if (unpriced > 0)
    throw new Error(
      `${unpriced} tender line(s) need a bid price or an explicitly reviewed zero-price reason before submission`,
    )
  const missing = value<number>(
    db,
    'SELECT COUNT(*) FROM tender_documents WHERE tender_id = ? AND is_required = 1 AND is_complete = 0',
    tenderId,
  )
  if (missing) throw new Error(`${missing} required submission document(s) are incomplete`)
}

/**
 * The checks follow the order of the work, from goods and acceptance to invoice and money, so the
 * error names the earliest step still open.
 */
function checkClosing(db: Db, tender: FullTenderHead): void {
  // Table and condition go into the SQL as text, so both must be fixed in the code: just the
  // tender's id is bound.
  const has = (table: string, condition: string) =>
    get(db, `SELECT 1 FROM ${table} WHERE tender_id = ? AND ${condition}`, tender.id) !== undefined
  // The tolerance favours closing: a shortfall no larger than it counts as delivered.
  if (has('tender_lines', `delivered_quantity + ${QUANTITY_TOLERANCE} < quantity`))
    throw new Error('Complete all tender deliveries before closing')
  if (has('tender_deliveries', "status = 'dispatched'"))
    throw new Error('Accept or reject all dispatched deliveries before closing')
  // What the buyer has rejected is never billed: where that is everything, there is no invoice to wait for.
  const keptAtAPrice = `status = 'accepted' AND EXISTS (SELECT 1 FROM tender_delivery_lines d
    JOIN tender_lines l ON l.id = d.tender_line_id WHERE d.delivery_id = tender_deliveries.id AND l.quoted_gross_base > 0)`
  if (has('tender_deliveries', keptAtAPrice) && !has('tender_invoices', "status <> 'cancelled'"))
    throw new Error('Create the tender invoice before closing')
  // Money may be owed either way: 800 paid on an invoice of 1000 leaves 200 to collect, 1100
  // leaves 100 to refund, and each blocks closing.
  const { outstandingReceivableBase, refundDueBase } = financials(db, tender)
  if (outstandingReceivableBase > 0 || refundDueBase > 0)
    throw new Error('Collect or settle the outstanding tender balance before closing')
}

/** The terms from now on. Those of a won tender are frozen before they change. */
function amendTerms(db: Db, tender: FullTenderHead, input: Untrusted<StatusChange>, userId: number) {
  // A blank entry falls back to the stored term, so a term can be replaced here but not emptied.
  const reference = optionalText(input.contractReference, 160) ?? tender.contractReference
  const awardDate = dateOrNone(input.awardDate) ?? tender.awardDate
  // Sending the same terms again adds nothing to the history.
  if (tender.status === 'won' && (reference !== tender.contractReference || awardDate !== tender.awardDate)) {
    const reason =
      optionalText(input.amendmentReason, 1200) ?? 'Recorded awarded contract term edit; prior terms retained'
    appendTenderSubmissionV24(db, tender.id, userId, 'awarded_amendment', reason)
  }
  return { contract_reference: reference, award_date: awardDate }
}

export function setTenderStatusV24(db: Db, input: Untrusted<StatusChange>, actor: Actor): number {
  const { userId } = actor
  checkRights(db, input, userId)
  // Turns the unchecked input into a known status, which also makes it a valid key for `stampOf`.
  const to = TENDER_STATUSES.find((status) => status === input.status)
  if (!to) throw new Error('Invalid tender status')
  const tender = tenderRow(db, input.tenderId)
  const { id, status: from } = tender
  if (input.expectedRevision !== undefined && input.expectedRevision !== tender.revision)
    throw new Error('Tender changed; reload before changing status')
  // Staying in the same status is let through, though the checks for `submitted` and `closed` then
  // run again.
  if (to !== from && !tenderStatusTransitions[from].includes(to))
    throw new Error(`Tender cannot move from ${from} to ${to}`)
  if (to === 'submitted') checkSubmission(db, id)
  if (to === 'closed') checkClosing(db, tender)

  // `amendTerms` is evaluated before `update` is called, so the history takes the old terms.
  // Moving it after the write would freeze the new ones.
  update(db, 'tenders', id, { ...amendTerms(db, tender, input, userId), status: to, [stampOf[to]]: sqlTime() })
  touch(db, id, userId)
  if (to === 'lost' || to === 'cancelled') releaseAll(db, id)
  // Setting `submitted` again doesn't count as another offer.
  if (to === 'submitted' && from !== to) appendTenderSubmissionV24(db, id, userId, 'submission')
  // The log shows what was sent: null means that the term was left as it was, not that it is
  // empty.
  const terms = { contractReference: input.contractReference || null, awardDate: input.awardDate || null }
  audit(db, { user: userId, action: 'TENDER_STATUS_CHANGED', type: 'tender', id, details: { from, to, ...terms } })
  // Comes last, so stock is reserved for a tender already stored as won. A won tender set to won
  // again passes here too.
  if (to === 'won') reserveTenderV24(db, { tenderId: id }, actor)
  return id
}

/** Takes a bid that is out back to draft. What was offered stays in the history. */
export function beginTenderRevisionV24(
  db: Db,
  input: Untrusted<{ tenderId: number; reason: string; expectedRevision: number }>,
  { userId }: Actor,
): number {
  const reason = reqText(input.reason, 'Tender revision reason', 1200)
  const oldRevision = asNumber(input.expectedRevision)
  if (!Number.isSafeInteger(oldRevision)) throw new Error('Tender revision must match the current tender')
  const { id, status: from, revision } = tenderRow(db, input.tenderId)
  if (revision !== oldRevision) throw new Error('Tender changed; reload before starting a revision')
  if (!isWithBuyer(from)) throw new Error('Only submitted or evaluation tenders can begin a draft revision')
  // Just the status is set back: contract reference, award date and the time of submission aren't
  // part of this update.
  update(db, 'tenders', id, { status: 'draft' })
  touch(db, id, userId)
  const retainedSubmissionCount = submissionCount(db, id)
  // The tender is read afresh because `revision` above is the number from before `touch`.
  const details = { reason, from, oldRevision, newRevision: tenderRow(db, id).revision, retainedSubmissionCount }
  audit(db, { user: userId, action: 'TENDER_REVISION_STARTED', type: 'tender', id, details })
  return id
}
