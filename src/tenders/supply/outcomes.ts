/** What becomes of a dispatched delivery: it is accepted, rejected, brought back, or lost on the way. */
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, unlessTaken, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { fingerprintOf, writtenBefore } from '../../gateway/fingerprint.ts'
import { idOf, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import type { FullTenderDeliveryLine, TenderDelivery } from '../../shared/tenders/records.ts'
import { moveOnce } from '../../stock/movedBefore.ts'
import { type Actor, lineRow, tenderRow, touch } from '../rows.ts'
import { leftOf, positiveMinor, qty } from '../values.ts'
import { countDelivered, countedIn } from './deliveries.ts'
import { movedForTender } from './movedBefore.ts'
import { recountPurchase, reopen } from './reservations.ts'

/**
 * Records how a dispatched delivery ended and corrects the tender's counts to match. An answer
 * changes the delivery's status, and stock comes back only with a confirmed return of rejected
 * goods. A transit loss lowers the delivered quantity but leaves stock and cost alone, and what is
 * lost can't be returned later. A return may follow its rejection in a second call, and the audit
 * log, not the delivery row, tells whether it has happened. Once nothing of a delivery survives
 * its losses, it is set to rejected.
 */
type Delivery = Omit<TenderDelivery, 'line_count'>

/** As it is stored: `quantity` is all that was dispatched. */
type SentLine = Omit<FullTenderDeliveryLine, 'dispatched_quantity' | 'delivery_number' | 'delivery_status'>

function deliveryRow(db: Db, id: unknown): Delivery {
  const delivery = get<Delivery>(db, 'SELECT * FROM tender_deliveries WHERE id = ?', idOf(id))
  if (!delivery) throw new Error('Delivery not found')
  return delivery
}

const linesSent = (db: Db, deliveryId: number) =>
  all<SentLine>(db, 'SELECT * FROM tender_delivery_lines WHERE delivery_id = ? ORDER BY id', deliveryId)

/**
 * Of 10 sent and 3 lost, 7 survive. This limits both a return and any further loss.
 */
const surviving = (line: SentLine) => leftOf(line.quantity, line.lost_quantity)

export interface DeliveryOutcome {
  readonly deliveryId: number
  readonly status: 'accepted' | 'rejected'
  /** A rejection needs one. */
  readonly note?: string
  readonly recipientName?: string
  /** Of a rejection, now or later but only once. It takes both confirmations. */
  readonly returnToStock?: boolean
  readonly actualReceiptConfirmed?: boolean
  readonly inspectionPassed?: boolean
}

/**
 * The status is "rejected" with or without a return, so the audit entry is the one mark of it. A
 * rejection without return also writes an entry, but its `returnToStock` is false and doesn't
 * match.
 */
function wasReturned(db: Db, deliveryId: number): boolean {
  const entry = get(
    db,
    `SELECT 1 FROM audit_logs
     WHERE action = 'TENDER_DELIVERY_STATUS' AND entity_id = ? AND json_extract(details, '$.returnToStock')`,
    String(deliveryId),
  )
  return entry !== undefined
}

/** Undoes the dispatch for all that wasn't lost. What was lost keeps its cost on the tender. */
function takeBack(db: Db, delivery: Delivery, note: string | null, userId: number): void {
  const isWon = tenderRow(db, delivery.tender_id).status === 'won'
  for (const line of linesSent(db, delivery.id)) {
    const returned = surviving(line)
    // Wholly lost lines have left the delivered count already, when their loss was recorded.
    if (returned === 0) continue
    if (line.stock_mutated && line.product_id) {
      // The unit cost is the one stored at dispatch, so goods come back at the cost they left
      // with, whatever the product costs now.
      const movement = {
        productId: line.product_id,
        type: 'CUSTOMER_RETURN',
        delta: returned,
        unitCost: line.actual_unit_cost_base,
        reason: 'Inspected rejected Tender delivery return',
        reference: delivery.delivery_number,
        note,
        userId,
        unit: countedIn(line.unit, returned),
      } as const
      moveOnce(db, movement, movedForTender(db, delivery.tender_id, line.product_id))
      // Read before countDelivered lowers the count below, hence the subtraction of `returned`.
      // With 10 wanted, 8 delivered and 5 returned, the line lacks 10 - 3 = 7.
      const { productId, quantity, deliveredQuantity } = lineRow(db, line.tender_line_id)
      // If the tender is no longer won, or the line has another product by now, it lacks nothing
      // of these goods, and reopen releases all that it would hold.
      const isWanted = isWon && productId === line.product_id
      const lacking = isWanted ? leftOf(quantity, deliveredQuantity - returned) : 0
      reopen(db, line.tender_line_id, line.product_id, returned, lacking)
    }
    // Takes off the cost in proportion to what came back: of 10 sent for 1000 with 3 lost, 7
    // return and 700 goes, while 300 stays on the tender. Services pass here too, without a stock
    // movement.
    countDelivered(db, line.tender_line_id, -returned, -Math.round((line.actual_cost_base * returned) / line.quantity))
  }
}

/** Neither answer of the buyer moves anything by itself: rejected goods count as delivered until they are back. */
export function markTenderDeliveryV24(db: Db, input: Untrusted<DeliveryOutcome>, { userId }: Actor): number {
  const delivery = deliveryRow(db, input.deliveryId)
  const { id } = delivery
  const { status } = input
  if (status !== 'accepted' && status !== 'rejected') throw new Error('Delivery status must be accepted or rejected')
  // A wish to restock that comes with an acceptance is ignored.
  const returnToStock = status === 'rejected' && Boolean(input.returnToStock)
  // Lets a rejected delivery through once more, for the return alone. Without the look at the log
  // a second call would put the same goods into stock twice.
  const isLateReturn = delivery.status === 'rejected' && returnToStock && !wasReturned(db, id)
  if (delivery.status !== 'dispatched' && !isLateReturn)
    throw new Error('Only a dispatched delivery or an unreturned rejection can be changed')
  const reason = status === 'rejected' ? reqText(input.note, 'Rejection reason', 600) : optionalText(input.note, 600)
  // Both confirmations must be exactly `true`; another truthy value is not enough.
  if (returnToStock && (input.actualReceiptConfirmed !== true || input.inspectionPassed !== true))
    throw new Error('Confirm actual warehouse receipt and usable inspection before restocking')

  if (returnToStock) takeBack(db, delivery, reason, userId)
  // A late return passes here as well, so its note and time replace those of the first rejection.
  // An omitted recipient keeps the stored one.
  update(db, 'tender_deliveries', id, {
    status,
    recipient_name: optionalText(input.recipientName, 180) ?? delivery.recipient_name,
    acceptance_note: reason,
    [status === 'accepted' ? 'accepted_at' : 'rejected_at']: sqlTime(),
  })
  touch(db, delivery.tender_id, userId)
  // wasReturned reads `returnToStock` from this entry. Under another name, a delivery could be
  // returned again.
  const details = { status, reason, returnToStock }
  audit(db, { user: userId, action: 'TENDER_DELIVERY_STATUS', type: 'tender_delivery', id, details })
  return delivery.tender_id
}

/**
 * Unlike a dispatch, a loss can't be recorded without a request id.
 */
interface TransitLossDraft {
  readonly deliveryLineId: number
  readonly quantity: number
  readonly reason: string
  readonly reference: string
  readonly requestId: string
}

/** Lost goods stay out of the stock and keep their cost on the tender; the line can be delivered again. */
export function recordTenderTransitLossV24(db: Db, input: Untrusted<TransitLossDraft>, { userId }: Actor): number {
  const lineId = positiveMinor(input.deliveryLineId, 'Delivery line')
  const quantity = qty(input.quantity, 'Lost quantity')
  const reason = reqText(input.reason, 'Loss reason', 500)
  const reference = reqText(input.reference, 'Carrier or incident reference', 160)
  const requestId = reqText(input.requestId, 'Request ID', 160)
  const request = { request_id: requestId }
  const loss = { quantity, reason, reference }
  // The request id is left out of the fingerprint, which covers the line, quantity, reason and
  // reference that a repeat has to match.
  const content = { fingerprint: fingerprintOf({ lineId, ...loss }), recorded_by: userId }
  const line = get<SentLine>(db, 'SELECT * FROM tender_delivery_lines WHERE id = ?', lineId)
  if (!line) throw new Error('Delivery line not found')
  const delivery = deliveryRow(db, line.delivery_id)
  // Comes before the status check: a loss that took the last goods has set the delivery to
  // rejected, and its repeat would be refused there instead of answered.
  if (writtenBefore(db, 'tender_transit_losses_v24', request, content, 'Loss request replay differs'))
    return delivery.tender_id
  if (delivery.status !== 'dispatched' || !line.stock_mutated)
    throw new Error('Only dispatched warehouse goods can be lost in transit')
  // With 10 sent and 4 lost before, 6 more may be lost but not 7.
  if (quantity > surviving(line) + FRACTION_NOISE) throw new Error('Loss exceeds remaining dispatched quantity')

  const recorded = { ...request, ...content, created_at: sqlTime() }
  unlessTaken('This reference is already recorded', () =>
    insert(db, 'tender_transit_losses_v24', { delivery_line_id: lineId, ...loss, ...recorded }),
  )
  update(db, 'tender_delivery_lines', lineId, { lost_quantity: roundBaseQuantityV3(line.lost_quantity + quantity) })
  // The cost change is 0 on purpose: the quantity is open for delivery again, while the lost goods
  // stay paid for by the tender.
  countDelivered(db, line.tender_line_id, -quantity, 0)
  // Has to follow countDelivered, since it works out what to buy from the stored delivered
  // quantity.
  if (tenderRow(db, delivery.tender_id).status === 'won') recountPurchase(db, line.tender_line_id, userId)
  // The lines are read again so that the loss just written counts. A service line can't be
  // recorded as lost, so one with a quantity keeps the delivery dispatched.
  if (linesSent(db, delivery.id).every((sent) => surviving(sent) === 0))
    update(db, 'tender_deliveries', delivery.id, {
      status: 'rejected',
      acceptance_note: `Entire delivery lost in transit: ${reference}`,
      rejected_at: sqlTime(),
    })
  touch(db, delivery.tender_id, userId)
  const details = { ...loss, requestId, stockPosted: false, costRetained: true }
  audit(db, { user: userId, action: 'TENDER_TRANSIT_LOSS', type: 'tender_delivery_line', id: lineId, details })
  return delivery.tender_id
}
