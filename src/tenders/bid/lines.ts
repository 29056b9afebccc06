/*
 * Saves a tender line, new or edited, together with what hangs on it. `saveTenderLineV24` checks
 * the price right, the tender's status and the revision, and for a won tender records the old
 * contract before anything changes. `writeLine` then has `readLine` build the full line, inserts
 * or updates it with an audit entry, and brings its purchase requirement and readiness up to date.
 * The tender is recalculated last, because that needs the written line. `writeLine` can also be
 * called by itself, and its caller then has to see to the checks and the recalculation.
 */
import { assertTenderCapabilityV24 } from '../../business/tenderPolicy.ts'
import { now, sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, idOf, isGiven, optionalText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import type { FullTenderHead, FullTenderLine } from '../../shared/tenders/records.ts'
import { isWithBuyer } from '../../shared/tenders/vocabulary.ts'
import { recalcTender, refreshReadiness } from '../derived.ts'
import { type Actor, lineRow, pick, tenderRow, touch } from '../rows.ts'
import { planPurchase } from '../supply/requirements.ts'
import { recountPurchase, reservationOf } from '../supply/reservations.ts'
import { appendTenderSubmissionV24 } from './history.ts'
import { isSamePlan, type ReadLine, readLine, type TenderLineDraft, totalCost } from './lineInput.ts'

/** Whoever may not price can only send the price that is stored; for a new line that is 0. */
function assertTenderLinePriceV24(db: Db, input: Untrusted<TenderLineDraft>, userId: number): void {
  const stored = get<{ tenderId: number; price: number }>(
    db,
    'SELECT tender_id AS tenderId, quoted_unit_price_minor AS price FROM tender_lines WHERE id = ?',
    idOf(input.lineId),
  )
  if (stored && stored.tenderId !== idOf(input.tenderId)) throw new Error('Tender line mismatch')
  // A missing price counts as 0, so leaving it out isn't neutral: on a line stored at 1500 it asks
  // for the right just as 1400 would, while sending 1500 passes.
  if (asNumber(input.quotedUnitPriceMinor ?? 0) !== (stored?.price ?? 0)) assertTenderCapabilityV24(db, userId, 'price')
}

/**
 * Insert and update share these columns, so an edit rewrites them all: a note or specification
 * that the input leaves out is not carried over from the stored line.
 */
function columnsOf(line: ReadLine, userId: number) {
  // Reviewer and time are those of this save. A price of 0 without a reason clears both, so an
  // earlier review doesn't outlive the price it was for.
  const isReviewed = line.quotedUnitPriceMinor > 0 || line.zeroPriceReason !== null
  return {
    product_id: line.productId,
    line_kind: line.lineKind,
    description: line.description,
    specification: line.specification,
    fulfilment_mode: line.fulfilmentMode,
    quantity: line.quantity,
    unit: line.unit,
    quoted_unit_price_minor: line.quotedUnitPriceMinor,
    quoted_net_minor: line.quotedNetMinor,
    quoted_tax_minor: line.quotedTaxMinor,
    quoted_gross_minor: line.quotedGrossMinor,
    quoted_net_base: line.quotedNetBase,
    quoted_tax_base: line.quotedTaxBase,
    quoted_gross_base: line.quotedGrossBase,
    expected_stock_qty: line.expectedStockQty,
    expected_purchase_qty: line.expectedPurchaseQty,
    expected_stock_cost_base: line.expectedStockCostBase,
    expected_purchase_cost_base: line.expectedPurchaseCostBase,
    expected_service_cost_base: line.expectedServiceCostBase,
    expected_logistics_cost_base: line.expectedLogisticsCostBase,
    expected_other_cost_base: line.expectedOtherCostBase,
    expected_cost_base: totalCost(line),
    notes: line.notes,
    zero_price_reason: line.zeroPriceReason,
    price_reviewed_by: isReviewed ? userId : null,
    price_reviewed_at: isReviewed ? now().toISOString() : null,
  }
}

/** A line's terms as the activity log shows them before and after. */
function termsOf(line: ReadLine) {
  return {
    ...pick(line, ['productId', 'description', 'specification']),
    mode: line.fulfilmentMode,
    ...pick(line, ['quantity', 'unit', 'quotedUnitPriceMinor', 'zeroPriceReason']),
  }
}

function detailsOf(tender: FullTenderHead, line: ReadLine) {
  return {
    tenderId: tender.id,
    ...pick(termsOf(line), ['description', 'mode', 'quantity', 'unit', 'quotedUnitPriceMinor']),
    expectedCost: totalCost(line),
    ...pick(tender, ['currencyCode', 'currencyPrecision']),
    after: termsOf(line),
  }
}

function insertLine(db: Db, tender: FullTenderHead, line: ReadLine, userId: number): number {
  const lineNo = (value<number>(db, 'SELECT MAX(line_no) FROM tender_lines WHERE tender_id = ?', tender.id) ?? 0) + 1
  const place = { tender_id: tender.id, line_no: lineNo }
  const id = insert(db, 'tender_lines', { ...place, ...columnsOf(line, userId), created_at: sqlTime() })
  const details = { ...detailsOf(tender, line), lineNo }
  audit(db, { user: userId, action: 'TENDER_LINE_CREATED', type: 'tender_line', id, details })
  return id
}

function updateLine(db: Db, tender: FullTenderHead, line: ReadLine, userId: number, stored: FullTenderLine): number {
  const { id } = stored
  const reservation = reservationOf(db, id, stored.productId)
  // A reservation is tied to the old product and quantity, so either change has to wait until it
  // is released. Price, wording and a shift within `FRACTION_NOISE` don't count as a move, and a
  // reservation with nothing open doesn't block one.
  const moves = line.productId !== stored.productId || Math.abs(line.quantity - stored.quantity) > FRACTION_NOISE
  if (moves && reservation?.status === 'active' && reservation.open > 0)
    throw new Error('Release this reservation before changing product or quantity')
  update(db, 'tender_lines', id, columnsOf(line, userId))
  const details = { ...detailsOf(tender, line), before: termsOf(stored) }
  audit(db, { user: userId, action: 'TENDER_LINE_UPDATED', type: 'tender_line', id, details })
  return id
}

/**
 * Saves one line with its purchase requirement and readiness, and answers its id. The tender itself is neither read nor
 * changed, so that many lines can be saved at once: the caller has seen that it may be edited, and afterwards calls
 * `recalcTender` and `touch`.
 */
export function writeLine(db: Db, tender: FullTenderHead, input: Untrusted<TenderLineDraft>, actor: Actor): number {
  const { userId } = actor
  const stored = input.lineId ? lineRow(db, input.lineId) : undefined
  // Checked here too, because a caller other than `saveTenderLineV24` may bring a line of another
  // tender.
  if (stored && stored.tenderId !== tender.id) throw new Error('Tender line mismatch')
  const line = readLine(db, tender, input, actor, stored)
  const id = stored ? updateLine(db, tender, line, userId, stored) : insertLine(db, tender, line, userId)
  // On a won tender, a line with a product is recounted only when it is new or its plan has moved:
  // a change of price or notes leaves its purchase alone. Before the award, or without a product,
  // each save plans the purchase again.
  const { productId } = line
  // Once won, what is missing is counted from the stock that can be promised: the plan alone knows less.
  if (tender.status !== 'won' || !productId)
    planPurchase(db, { tenderId: tender.id, id, productId }, line.expectedPurchaseQty, userId)
  else if (!stored || !isSamePlan(line, stored)) recountPurchase(db, id, userId)
  refreshReadiness(db, id)
  return id
}

/** The lines of a won tender are its contract: changing one takes that right, and from staff a reason. */
function readAmendment(db: Db, given: unknown, { userId, role }: Actor): string {
  assertTenderCapabilityV24(db, userId, 'editContract')
  const reason = optionalText(given, 1200)
  // The owner may leave the reason out and gets the standard text below, so the history entry
  // still has one.
  if (!reason && role !== 'owner') throw new Error('A reason is required for an awarded contract amendment')
  return reason ?? 'Recorded awarded commercial line edit; prior terms retained'
}

/**
 * Answers the tender's id, not the line's.
 */
export function saveTenderLineV24(db: Db, input: Untrusted<TenderLineDraft>, actor: Actor): number {
  assertTenderLinePriceV24(db, input, actor.userId)
  const tender = tenderRow(db, input.tenderId)
  // False for a tender that isn't won, and the branch below uses that to tell a contract from a
  // draft.
  const amendment = tender.status === 'won' && readAmendment(db, input.amendmentReason, actor)
  // A page that believes it edits a draft is stopped here if the tender has been won since, even
  // when it sends no revision.
  const isOther = isGiven(input.expectedStatus) && input.expectedStatus !== tender.status
  if (isOther || (isGiven(input.expectedRevision) && input.expectedRevision !== tender.revision))
    throw new Error('Tender changed; reload before editing the draft')
  if (isWithBuyer(tender.status)) throw new Error('Begin a tender revision before editing submitted commercial lines')
  // Must come before `writeLine`: the history has to take the lines as they stood.
  if (amendment) appendTenderSubmissionV24(db, tender.id, actor.userId, 'awarded_amendment', amendment)
  else if (tender.status !== 'draft') throw new Error('This tender is closed for editing')
  writeLine(db, tender, input, actor)
  recalcTender(db, tender.id)
  touch(db, tender.id, actor.userId)
  return tender.id
}
