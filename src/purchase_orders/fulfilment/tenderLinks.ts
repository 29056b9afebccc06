/** A tender's order is delivered and billed by the tender. Here it only says which of that is its own. */
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, value } from '../../db/sql.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { ALLOWED_EXCESS, exceeds, remainder } from '../amounts.ts'
import { isTenderOf, tenderInStatus } from '../capture/origins.ts'
import { type AtOrder, logChange, type OrderRequest } from '../commands.ts'
import { readId, readQuantity } from '../input.ts'
import { type CustomerOrder, type CustomerOrderLine, lineOf } from '../orders.ts'
import { deliveriesOf, overDelivers, type TenderInvoiceRow, tenderInvoiceRows } from './progress.ts'

/**
 * Ties a tender's accepted deliveries and standing invoices to the customer order that came from
 * it. Both writers first call requireSourceTender, which tests that the order still follows its
 * tender. Deliveries are shared out by quantity, so one delivery line can serve several order
 * lines, while an invoice goes to one order whole. The links written here are what shrinks the two
 * lists of what is available. Neither writer moves stock or posts money.
 */
export const followsTender = ({ status, originKind }: CustomerOrder) =>
  status === 'confirmed' && originKind === 'tender'

/**
 * Looks the tender up anew on each call, as its status or customer may have changed since the
 * order was captured.
 */
export function requireSourceTender({ db, order }: AtOrder): void {
  if (!followsTender(order))
    throw new Error('Existing Tender evidence can only be linked to its confirmed Tender Customer PO')
  const tender = tenderInStatus(db, order.originId, ['won', 'closed'], 'Source Tender is unavailable for fulfillment')
  if (!isTenderOf(tender, order.customerId, order.customerName))
    throw new Error('Source Tender customer changed; review its Customer PO before linking')
}

export function requireLine(order: CustomerOrder, lineId: number): CustomerOrderLine {
  const line = lineOf(order, lineId)
  if (!line) throw new Error('Customer PO line does not belong to this order')
  return line
}

export interface AvailableDelivery {
  /** Of the delivery's line. */
  readonly id: number
  /**
   * A number here, while the order's line keeps the same id as text, so comparing the two needs a
   * conversion.
   */
  readonly sourceLineId: number
  readonly availableQuantity: number
  readonly deliveryNumber: string
  readonly recipientName: string | null
}

/** What arrived of each line of the tender's accepted deliveries, and how much of it any order has taken. */
function acceptedLines(db: Db, order: CustomerOrder) {
  // TOTAL answers 0 where nothing is linked yet; SUM would give null. It counts the links of every
  // order, not just this one. Of 10 delivered with 1 lost and 4 linked, 9 arrived and 5 are
  // available.
  return all<Omit<AvailableDelivery, 'availableQuantity'> & { arrived: number; allocated: number }>(
    db,
    `SELECT l.id, l.tender_line_id AS sourceLineId, d.delivery_number AS deliveryNumber, d.recipient_name AS recipientName,
       l.quantity - l.lost_quantity AS arrived,
       (SELECT TOTAL(quantity) FROM customer_po_delivery_links_v24 WHERE delivery_line_id = l.id) AS allocated
     FROM tender_deliveries d JOIN tender_delivery_lines l ON l.delivery_id = d.id
     WHERE d.tender_id = ? AND d.status = 'accepted' ORDER BY l.id`,
    order.originId,
  )
}

export function availableDeliveries(db: Db, order: CustomerOrder): AvailableDelivery[] {
  return acceptedLines(db, order)
    .map(({ arrived, allocated, ...line }) => ({ ...line, availableQuantity: remainder(arrived, allocated) }))
    .filter(({ availableQuantity }) => availableQuantity > 0)
}

const standingInvoice = "i.tender_id = ? AND i.status <> 'cancelled'"

export function availableInvoices(db: Db, order: CustomerOrder): TenderInvoiceRow[] {
  const unlinked = 'NOT EXISTS (SELECT 1 FROM customer_po_invoice_links_v24 WHERE invoice_id = i.id)'
  return tenderInvoiceRows(db, `${standingInvoice} AND ${unlinked}`, order.originId)
}

interface Allocation extends OrderRequest {
  readonly lineId: number
  readonly deliveryLineId: number
  readonly quantity: number
}

export function allocateCustomerOrderDeliveryV24(at: AtOrder, input: Untrusted<Allocation>): void {
  const { db, order, actor } = at
  requireSourceTender(at)
  const lineId = readId(input.lineId)
  const deliveryLineId = readId(input.deliveryLineId)
  const line = requireLine(order, lineId)
  const quantity = readQuantity(input.quantity, 'Delivery quantity must be positive with at most six decimals')
  const evidence = acceptedLines(db, order).find(({ id }) => id === deliveryLineId)
  // Deliveries of another tender, or not accepted, aren't among the lines read, so they are
  // undefined here. An order line without a source has null there and never matches.
  if (!evidence || String(evidence.sourceLineId) !== line.sourceLineId)
    throw new Error('Choose accepted delivery evidence for this exact source Tender line')
  const done = deliveriesOf(db, order)
  const earlier = done.deliveries.find(
    (share) => share.orderLineId === lineId && share.deliveryLineId === deliveryLineId,
  )
  // Has to come before the quantity limits. The earlier link is already counted in `allocated`:
  // repeating 10 of 10 arrived would ask for 20 and be refused. A different quantity doesn't
  // change the link but is refused.
  if (earlier?.quantity === quantity) return
  if (earlier) throw new Error('Delivery already allocated with a different quantity')
  if (exceeds(evidence.arrived, [evidence.allocated, quantity], ALLOWED_EXCESS))
    throw new Error('Delivery evidence quantity is already allocated or unavailable')
  // The delivery may have enough left while the order's line is already full, so both sides are
  // tested.
  if (overDelivers(done, line, quantity)) throw new Error('Delivery exceeds Customer PO remaining quantity')
  insert(db, 'customer_po_delivery_links_v24', {
    order_id: order.id,
    order_line_id: lineId,
    delivery_line_id: deliveryLineId,
    quantity,
    recorded_by: actor.userId,
    created_at: sqlTime(),
  })
  const details = { lineId, deliveryLineId, quantity, stockPosted: false, revenuePosted: false }
  logChange(at, 'CUSTOMER_PO_DELIVERY_LINKED', details)
}

export function linkCustomerOrderInvoiceV24(at: AtOrder, input: Untrusted<OrderRequest & { invoiceId: number }>): void {
  const { db, order, actor } = at
  requireSourceTender(at)
  const invoiceId = readId(input.invoiceId)
  if (!get(db, `SELECT 1 FROM tender_invoices i WHERE ${standingInvoice} AND i.id = ?`, order.originId, invoiceId))
    throw new Error('Choose an existing invoice from this exact source Tender')
  const linkedTo = value(db, 'SELECT order_id FROM customer_po_invoice_links_v24 WHERE invoice_id = ?', invoiceId)
  // Linking again to the same order writes neither a second link nor a second log entry.
  if (linkedTo === order.id) return
  if (linkedTo) throw new Error('Invoice is already linked to another Customer PO')
  const link = { invoice_id: invoiceId, order_id: order.id, recorded_by: actor.userId, created_at: sqlTime() }
  insert(db, 'customer_po_invoice_links_v24', link)
  logChange(at, 'CUSTOMER_PO_INVOICE_LINKED', { invoiceId, financialPosting: false })
}
