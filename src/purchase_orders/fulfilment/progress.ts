/**
 * All that has been done for an order, whoever asks. Rules read this and never the page's record (links.ts), which hides
 * sales and invoices from staff: a dispatch that trusted it would take stock twice.
 */
import { all, type Db, get } from '../../db/sql.ts'
import type { SaleStatus } from '../../sales/balance.ts'
import type { TenderInvoiceBalance } from '../../shared/tenders/records.ts'
import { invoiceBalances } from '../../tenders/billing/balances.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import { ALLOWED_EXCESS, exceeds, remainder, totalQuantity } from '../amounts.ts'
import type { CustomerOrder, CustomerOrderLine } from '../orders.ts'

export interface Delivered {
  readonly id: number
  readonly orderLineId: number
  readonly quantity: number
}

/** A share of one of the tender's own deliveries. */
interface TenderAllocation extends Delivered {
  readonly deliveryLineId: number
  readonly deliveryNumber: string
  readonly status: 'dispatched' | 'accepted' | 'rejected'
  readonly recipientName: string | null
}

interface SignedDelivery extends Delivered {
  readonly proofReference: string
  readonly proofLineNumber: number
  readonly recipientName: string
  readonly acceptedDate: string
}

export type AcceptanceKind = 'direct_supplier' | 'service'

interface Acceptance extends SignedDelivery {
  readonly kind: AcceptanceKind
  readonly supplierName: string | null
  readonly supplierNameAtAcceptance: string | null
}

interface WarehouseDispatch extends SignedDelivery {
  readonly movementId: number
}

export interface CustomerOrderLineProgress {
  readonly id: number
  readonly description: string
  readonly unit: string
  readonly orderedQuantity: number
  /** Returns don't lower it. */
  readonly deliveredQuantity: number
  readonly remainingQuantity: number
}

export interface Deliveries {
  readonly lines: readonly CustomerOrderLineProgress[]
  readonly deliveries: readonly TenderAllocation[]
  readonly directDeliveries: readonly Acceptance[]
  readonly warehouseDeliveries: readonly WarehouseDispatch[]
}

/** The amounts are those after credits and refunds. */
export interface TenderInvoiceRow {
  readonly id: number
  readonly invoiceNumber: string
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly grossMinor: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly grossBase: number
  readonly status: TenderInvoiceBalance['status']
  readonly paidBase: number
  readonly outstandingBase: number
  readonly refundDueBase: number
}

/** In the sale's base currency. A voided sale stays linked, with nothing invoiced or collected. */
export interface LinkedPostedSale {
  readonly saleId: number
  readonly saleNumber: string
  readonly status: SaleStatus
  readonly postedAt: string
  readonly invoiced: number
  readonly collected: number
  readonly outstanding: number
  readonly currencyCode: string | null
  readonly currencyPrecision: number | null
  readonly currencyConfirmed: boolean
  readonly fiscalInvoiceIssued: false
}

export interface Fulfilment extends Deliveries {
  readonly hasCommercialInvoices: boolean
  readonly invoices: readonly TenderInvoiceRow[]
  readonly postedSales: readonly LinkedPostedSale[]
}

const delivered = inCamelCase('d', 'id, order_line_id, quantity')
const signed = `${delivered}, ${inCamelCase('d', 'proof_reference, proof_line_number, recipient_name, accepted_date')}`

export const acceptedOf = (allocations: readonly TenderAllocation[]) =>
  allocations.filter(({ status }) => status === 'accepted')

export function deliveriesOf(db: Db, order: CustomerOrder): Deliveries {
  const ofOrder = <Row>(select: string) => all<Row>(db, `${select} WHERE d.order_id = ? ORDER BY d.id`, order.id)
  const deliveries = ofOrder<TenderAllocation>(
    `SELECT ${delivered}, l.id AS deliveryLineId, ${inCamelCase('t', 'delivery_number, status, recipient_name')}
     FROM customer_po_delivery_links_v24 d JOIN tender_delivery_lines l ON l.id = d.delivery_line_id
       JOIN tender_deliveries t ON t.id = l.delivery_id`,
  )
  const directDeliveries = ofOrder<Acceptance>(
    `SELECT ${signed}, d.kind, s.name AS supplierName, d.supplier_name_snapshot AS supplierNameAtAcceptance
     FROM customer_po_acceptances_v24 d LEFT JOIN suppliers s ON s.id = d.supplier_id`,
  )
  const warehouseDeliveries = ofOrder<WarehouseDispatch>(
    `SELECT ${signed}, d.movement_id AS movementId FROM customer_po_warehouse_v24 d`,
  )
  const counted = [...warehouseDeliveries, ...directDeliveries, ...acceptedOf(deliveries)]
  const byLine = Map.groupBy(counted, ({ orderLineId }) => orderLineId)
  const lines = order.lines.map(({ id, description, unit, quantity }) => {
    const deliveredQuantity = totalQuantity(byLine.get(id) ?? [])
    const remainingQuantity = remainder(quantity, deliveredQuantity)
    return { id, description, unit, orderedQuantity: quantity, deliveredQuantity, remainingQuantity }
  })
  return { lines, deliveries, directDeliveries, warehouseDeliveries }
}

export function deliveredOf({ lines }: Deliveries, line: CustomerOrderLine): number {
  return lines.find(({ id }) => id === line.id)?.deliveredQuantity ?? 0
}

/** Goes by the totals, so the slack serves once: other devices refuse an order that is delivered beyond it. */
export function overDelivers(done: Deliveries, line: CustomerOrderLine, quantity: number): boolean {
  return exceeds(line.quantity, [deliveredOf(done, line), quantity], ALLOWED_EXCESS)
}

/** The condition names the invoice "i", and takes one id. */
export function tenderInvoiceRows(db: Db, condition: string, id: number | null): TenderInvoiceRow[] {
  return all(
    db,
    `SELECT ${inCamelCase('b', 'id, invoice_number, currency_code, currency_precision')}, net_gross_minor AS grossMinor,
       ${inCamelCase('b', 'base_currency, base_precision')}, net_gross_base AS grossBase,
       ${inCamelCase('b', 'status, paid_base, outstanding_base, refund_due_base')}
     FROM (${invoiceBalances(condition)}) b ORDER BY id`,
    id,
  )
}

/** What is paid on a credit sale later stands among its payments too, so these are all that counts. */
function readPostedSales(db: Db, orderId: number): LinkedPostedSale[] {
  const lessReturns = (amount: string, column: string) =>
    `IIF(s.status = 'completed', MAX(0, ${amount} - (SELECT TOTAL(${column}) FROM sale_returns WHERE sale_id = s.id)), 0)`
  return all<LinkedPostedSale>(
    db,
    `SELECT s.id AS saleId, s.sale_number AS saleNumber, s.status, s.created_at AS postedAt,
       ${lessReturns('s.total', 'total_refund')} AS invoiced,
       ${lessReturns('(SELECT TOTAL(amount) FROM sale_payments WHERE sale_id = s.id)', 'cash_refund_amount')} AS collected,
       m.base_currency AS currencyCode, m.base_precision AS currencyPrecision
     FROM customer_po_sale_links_v24 link JOIN sales s ON s.id = link.sale_id
       LEFT JOIN transaction_money_snapshots m
         ON m.owner_type = 'sale' AND m.owner_id = CAST(s.id AS TEXT) AND m.component_key = 'customer_gross'
     WHERE link.order_id = ? ORDER BY link.sale_id`,
    orderId,
  ).map((sale) => ({
    ...sale,
    outstanding: Math.max(0, sale.invoiced - sale.collected),
    currencyConfirmed: sale.currencyCode !== null && sale.currencyPrecision !== null,
    fiscalInvoiceIssued: false,
  }))
}

export function fulfilmentOf(db: Db, order: CustomerOrder): Fulfilment {
  const linked = 'i.id IN (SELECT invoice_id FROM customer_po_invoice_links_v24 WHERE order_id = ?)'
  const invoice = get(db, 'SELECT 1 FROM customer_po_billing_invoices_v24 WHERE order_id = ?', order.id)
  return {
    ...deliveriesOf(db, order),
    hasCommercialInvoices: invoice !== undefined,
    invoices: tenderInvoiceRows(db, linked, order.id),
    postedSales: readPostedSales(db, order.id),
  }
}

/** By any of the three ways: its own invoices, the tender's, or a sale at the till. */
export function isBilled({ hasCommercialInvoices, invoices, postedSales }: Fulfilment): boolean {
  return hasCommercialInvoices || invoices.length > 0 || postedSales.length > 0
}

/** Only such an order has dispatches, invoices and sales of its own: a tender's order goes by the tender's. */
export const standsAlone = ({ status, originKind }: CustomerOrder) => status === 'confirmed' && originKind !== 'tender'
