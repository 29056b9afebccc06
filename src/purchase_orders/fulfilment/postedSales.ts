/** A whole sale of the till may stand as an order's billing. It has taken the stock and the money, so the link posts nothing. */
import { sqlTime } from '../../db/clock.ts'
import { all, get, insert, value } from '../../db/sql.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { type AtOrder, logChange, type OrderRequest } from '../commands.ts'
import { readId, trimmed } from '../input.ts'
import { convertedSaleOf } from '../orders.ts'
import { type Fulfilment, fulfilmentOf, standsAlone } from './progress.ts'

/**
 * Offers completed sales of the order's customer and links a chosen one to the order.
 * eligibleCustomerOrderSalesV24 only proposes; linkPostedSale checks everything again against
 * current data, as the list may be out of date.
 */
export interface EligibleSale {
  readonly id: number
  readonly saleNumber: string
  readonly postedAt: string
}

export function eligibleCustomerOrderSalesV24(
  { db, order }: AtOrder,
  done: Fulfilment,
  search?: unknown,
): EligibleSale[] {
  if (!standsAlone(order) || done.warehouseDeliveries.length > 0 || done.hasCommercialInvoices) return []
  // INDEXED BY makes SQLite fail the query if that index is gone, so it can't be dropped or
  // renamed alone. The search ignores case, matches any part of the number, and lets every sale
  // through when empty.
  return all(
    db,
    `SELECT id, sale_number AS saleNumber, created_at AS postedAt FROM sales s INDEXED BY idx_sales_customer
     WHERE customer_id = ? AND status = 'completed' AND instr(lower(sale_number), lower(?)) > 0
       AND NOT EXISTS (SELECT 1 FROM customer_po_sale_links_v24 WHERE sale_id = s.id)
     ORDER BY id DESC LIMIT 100`,
    order.customerId,
    trimmed(search).slice(0, 120),
  )
}

interface SaleLink extends OrderRequest {
  readonly saleId: number
  /**
   * The person's word that the sale holds nothing for other purposes; the code can't derive it.
   */
  readonly dedicatedSaleConfirmed: boolean
}

export function linkPostedSale(at: AtOrder, input: Untrusted<SaleLink>): void {
  const { db, order, actor } = at
  const saleId = readId(input.saleId)
  if (!standsAlone(order)) throw new Error('Use Tender invoices for Tender-backed POs')
  if (input.dedicatedSaleConfirmed !== true)
    throw new Error('Confirm the entire sale belongs exclusively to this Customer PO')
  const done = fulfilmentOf(db, order)
  if (done.warehouseDeliveries.length > 0)
    throw new Error('Warehouse stock was already dispatched; a separate POS sale would deduct it again')
  if (done.hasCommercialInvoices)
    throw new Error('This PO already has commercial invoices; do not link POS revenue again')
  if (
    !get(db, "SELECT 1 FROM sales WHERE id = ? AND status = 'completed' AND customer_id = ?", saleId, order.customerId)
  )
    throw new Error('Choose a completed posted sale for this exact customer account')
  // If the quotation became sale 12, only 12 may be linked. Without a converted sale, the fallback
  // makes both sides equal and any sale passes.
  if ((convertedSaleOf(db, order) ?? saleId) !== saleId) throw new Error('Link the actual converted Devis sale')
  const linkedTo = value(db, 'SELECT order_id FROM customer_po_sale_links_v24 WHERE sale_id = ?', saleId)
  // A repeated link adds no row and no log entry. The checks above still run first, so a repeat is
  // refused once the sale is no longer completed.
  if (linkedTo === order.id) return
  if (linkedTo) throw new Error('Sale already belongs to another PO')
  const link = { sale_id: saleId, order_id: order.id, recorded_by: actor.userId, created_at: sqlTime() }
  insert(db, 'customer_po_sale_links_v24', link)
  const nothingPosted = { stockPosted: false, revenuePosted: false, paymentPosted: false }
  logChange(at, 'CUSTOMER_PO_POSTED_SALE_LINKED', { saleId, ...nothingPosted })
}
