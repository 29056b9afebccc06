/** Only an order for which nothing has been done can be cancelled. The others go through returns and credit notes. */
import { get, update } from '../db/sql.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { type AtOrder, logChange, type OrderCommand } from './commands.ts'
import { fulfilmentOf, isBilled } from './fulfilment/progress.ts'
import { boundedText, readId, readReason } from './input.ts'
import { type CustomerOrder, convertedSaleOf, getCustomerOrderV24 } from './orders.ts'

/**
 * Cancels a customer order that has no delivery, bill or posted sale, and recognises a repeat of
 * the same request. The input is first reduced to its evidence. An order already cancelled is
 * returned only if the same user sent the same evidence, otherwise the call is refused. For any
 * other order the revision, the fulfilment and the source's sale are checked before the status is
 * written. The evidence then goes to the log, where a later repeat is looked up.
 */
interface Cancellation extends OrderCommand {
  readonly reason: string
  readonly expectedRevision: number
}

/**
 * Holds the newest cancellation entry against the user and the exact JSON text. Without an entry
 * the answer is false, and the caller refuses.
 */
function wasCancelledBy({ db, order, actor }: AtOrder, evidence: object): boolean {
  const entry = get<{ userId: number; details: string }>(
    db,
    `SELECT user_id AS userId, details FROM audit_logs INDEXED BY idx_customer_po_cancelled
     WHERE action = 'CUSTOMER_PO_CANCELLED' AND entity_type = 'customer_order' AND entity_id = ? ORDER BY id DESC`,
    String(order.id),
  )
  return entry?.userId === actor.userId && entry.details === JSON.stringify(evidence)
}

export function cancelCustomerOrderV24(at: AtOrder, input: Untrusted<Cancellation>): CustomerOrder {
  const { db, order } = at
  // A repeat is known by this text in the activity log: the order of the members is a format.
  const evidence = {
    requestId: boundedText(input.requestId, 120, 'Stable cancellation request ID is required'),
    reason: readReason(input.reason, 'Cancellation reason must contain 5–1000 characters'),
    expectedRevision: readId(input.expectedRevision, 'Expected PO revision is required'),
  }
  // Comes before the revision check because the cancellation itself raised the revision: a true
  // repeat still expects 3 while the order stands at 4.
  if (order.status === 'cancelled') {
    if (wasCancelledBy(at, evidence)) return order
    throw new Error('Customer PO is already cancelled; cancellation replay differs')
  }
  if (order.revision !== evidence.expectedRevision)
    throw new Error('Customer PO revision changed; reload before cancelling')
  const done = fulfilmentOf(db, order)
  if (isBilled(done) || [done.deliveries, done.directDeliveries, done.warehouseDeliveries].some(({ length }) => length))
    throw new Error(
      'This PO has operational delivery, invoice or posted sale records; resolve them through return/credit workflows',
    )
  if (convertedSaleOf(db, order)) throw new Error('The source Devis has a posted sale; resolve it before cancellation')
  // The order in hand keeps its old status and revision after this, so the result is read anew.
  update(db, 'customer_orders_v24', order.id, { status: 'cancelled', revision: order.revision + 1 })
  logChange(at, 'CUSTOMER_PO_CANCELLED', evidence)
  return getCustomerOrderV24(db, order.id)
}
