/** Which goods of a supplier's delivery were bought for an order. Tenders take from the same quantities. */
import { get } from '../../db/sql.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { exceeds, remainder } from '../amounts.ts'
import type { AtOrder, OrderCommand } from '../commands.ts'
import { stockUnitOf } from '../fulfilment/stock.ts'
import { readId } from '../input.ts'
import { type CustomerOrderLine, lineOf } from '../orders.ts'
import { assignmentOf, openSourcing, sourcingQuantity } from './assignments.ts'

/**
 * The shares of one receipt item, counted over all orders and tenders and not just for the order
 * at hand.
 */
interface ItemShares {
  readonly quantity: number
  readonly toTenders: number
  /**
   * Counts 'independent' allocations only. Traced goods are in `toTenders` already and would
   * otherwise be taken off twice.
   */
  readonly toOrders: number
  /** What the line's own tender received of it for the same line, and how much of that orders have named. */
  readonly toOwnTender: number
  /**
   * Comes from every order with the same tender and source line, so two orders can't both trace
   * the same goods.
   */
  readonly traced: number
}

/** Nothing unless the item is the line's product, in the line's unit. */
function sharesOfItem(at: AtOrder, line: CustomerOrderLine, itemId: number): ItemShares | undefined {
  const { db, order } = at
  // Ends inside its WHERE clause so that the second use can add conditions with AND. It refers to
  // `i` of the outer query.
  const toTenders = `SELECT TOTAL(quantity_received) FROM tender_purchase_receipts
    WHERE stock_receipt_id = i.receipt_id AND stock_receipt_item_id = i.id`
  // For an order that doesn't come from a tender, ?4 is null and matches no row. `TOTAL` then
  // gives 0 where `SUM` would give null, so the arithmetic below needs no special case.
  return get(
    db,
    `SELECT COALESCE(i.base_quantity, i.quantity) AS quantity, (${toTenders}) AS toTenders,
       (${toTenders} AND tender_id = ?4 AND CAST(tender_line_id AS TEXT) = ?5) AS toOwnTender,
       (SELECT TOTAL(quantity) FROM customer_po_receipts_v24
        WHERE receipt_item_id = i.id AND allocation_kind = 'independent') AS toOrders,
       (SELECT TOTAL(r.quantity) FROM customer_po_receipts_v24 r JOIN customer_orders_v24 o ON o.id = r.order_id
          JOIN customer_order_lines_v24 l ON l.id = r.order_line_id
        WHERE r.receipt_item_id = i.id AND r.allocation_kind = 'tender_trace'
          AND o.origin_local_id = ?4 AND l.source_line_id = ?5) AS traced
     FROM stock_receipt_items i JOIN products p ON p.id = i.product_id
     WHERE i.id = ?1 AND p.id = ?2 AND p.unit = ?3 AND COALESCE(NULLIF(i.base_unit_snapshot, ''), p.unit) = ?3`,
    itemId,
    line.productId,
    stockUnitOf(at, line),
    order.originKind === 'tender' ? order.originId : null,
    line.sourceLineId,
  )
}

interface ReceiptLink extends OrderCommand {
  readonly assignmentId: number
  readonly receiptItemId: number
  readonly quantity: number
}

/** What the order's own tender has received is taken first, and only the rest from what is still free. */
export function linkCustomerOrderReceiptV24(at: AtOrder, input: Untrusted<ReceiptLink>): void {
  const { order } = at
  const assignment = assignmentOf(at, input.assignmentId)
  if (!assignment) throw new Error('Assignment does not belong to this PO')
  const quantity = sourcingQuantity(input.quantity)
  const command = openSourcing(at, input, {
    name: 'customer_po_receipts_v24',
    within: { assignment_id: assignment.id },
    differs: 'Receipt allocation replay differs',
  })
  // A repeat ends before the quantities are compared, since its own rows are already among those
  // received.
  if (command.doneBefore) return
  const itemId = readId(input.receiptItemId)
  const line = lineOf(order, assignment.lineId)
  // An order that isn't confirmed, a line that isn't goods and an item of another product or unit
  // all end in the same refusal.
  const item = order.status === 'confirmed' && line?.kind === 'goods' && sharesOfItem(at, line, itemId)
  if (!item) throw new Error('Choose a posted warehouse receipt for this mapped product and unit')
  // With 10 assigned and 7 received, 3 more pass and 4 are refused.
  if (exceeds(assignment.quantity, [assignment.receivedQuantity, quantity]))
    throw new Error('Receipt quantity exceeds unreceived assigned quantity')
  // Say 5 are asked for, the own tender received 4 and 1 of them is traced: 3 can still be traced,
  // so 2 are independent.
  const independent = remainder(quantity, remainder(item.toOwnTender, item.traced))
  // Only the independent part needs free goods. Of 20 received with 12 to tenders and 6 to orders,
  // 2 are free, which is just enough for the 2 above.
  if (exceeds(remainder(item.quantity, item.toTenders, item.toOrders), [independent]))
    throw new Error('Receipt quantity is already allocated to another PO or Tender')
  const link = { order_id: order.id, order_line_id: assignment.lineId, receipt_item_id: itemId }
  // One request can leave two rows, here a trace of 3 and an independent 2. The keys are stored as
  // the kind, and a part of 0 leaves no row.
  for (const [kind, part] of Object.entries({ tender_trace: remainder(quantity, independent), independent }))
    if (part > 0) command.record({ ...link, quantity: part, allocation_kind: kind })
}
