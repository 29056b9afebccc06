/**
 * An order as other devices get it: one record to read, from which they post nothing. It is hashed as it is written, so
 * the order of the members is a format, and an empty one is null and never left out.
 */

import { scopeColumns } from '../../business/scope.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import type { Db } from '../../db/sql.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { amountColumns } from '../amounts.ts'
import { type CustomerOrderInvoice, invoicesOf } from '../billing/balances.ts'
import {
  acceptedOf,
  type Delivered,
  type Fulfilment,
  fulfilmentOf,
  type LinkedPostedSale,
  type TenderInvoiceRow,
} from '../fulfilment/progress.ts'
import { type CustomerOrderReturn, returnsOf } from '../fulfilment/returns.ts'
import type { CustomerOrder } from '../orders.ts'
import { assignmentsOf, type SourcingAssignment } from '../sourcing/assignments.ts'

/** How other devices call things. */
interface Names {
  /**
   * Gives the global id of a local record and makes one if it is missing, so even building a
   * projection can write to the database.
   */
  of(type: string, localId: number | string): string
  /**
   * Knows just the lines of the order being built; another id gives an empty string, not an error.
   */
  line(id: number): string
}

/**
 * Fulfilment is matched by position, not by id, so done.lines must follow the sequence of the
 * order's lines; a line without a match counts as 0 delivered and 0 remaining. A tender's source
 * line gets a global id, while for other origins the value goes out as it is.
 */
function projectedLines({ lines, originKind }: CustomerOrder, done: Fulfilment, names: Names) {
  return lines.map(({ sourceLineId, ...line }, at) => ({
    line_id: line.entityId,
    line_no: line.lineNo,
    source_line_id: sourceLineId && originKind === 'tender' ? names.of('tender_line', sourceLineId) : sourceLineId,
    product_id: line.productEntityId,
    kind: line.kind,
    description: line.description,
    specification: line.specification,
    unit: line.unit,
    ordered_quantity: line.originalQuantity ?? line.quantity,
    current_quantity: line.quantity,
    delivered_quantity: done.lines[at]?.deliveredQuantity ?? 0,
    remaining_quantity: done.lines[at]?.remainingQuantity ?? 0,
    unit_price_minor: line.unitPriceMinor,
    ...amountColumns(line),
  }))
}

/**
 * Three kinds of delivery share this shape. What a kind may lack is optional here and becomes null
 * or an empty string in projectedEvidence.
 */
interface Evidence extends Delivered {
  readonly proofReference?: string
  readonly deliveryNumber?: string
  readonly recipientName: string | null
  readonly supplierNameAtAcceptance?: string | null
  readonly movementId?: number
}

/** Once published, an entry must read the same for ever: nothing goes in that can change later. */
function projectedEvidence(kind: string, entries: readonly Evidence[], names: Names) {
  // The kind goes into the type of the global id, so acceptance 7 and warehouse delivery 7 are
  // looked up apart. The reference is the proof, else the delivery number, else an empty string.
  // An empty recipient name turns into null, and receipt_item_id is null in each entry so that the
  // member is still written.
  return entries.map((entry) => ({
    event_id: names.of(`customer_po_${kind}`, entry.id),
    line_id: names.line(entry.orderLineId),
    quantity: entry.quantity,
    reference: entry.proofReference ?? entry.deliveryNumber ?? '',
    recipient_name: entry.recipientName || null,
    supplier_name: entry.supplierNameAtAcceptance ?? null,
    movement_id: entry.movementId ? names.of('inventory_movement', entry.movementId) : null,
    receipt_item_id: null,
  }))
}

/**
 * A receipt brings its own entityId as the event id; its line and its stock item are known by
 * local ids and have to be translated.
 */
const projectedReceipts = ({ lineId, receipts }: SourcingAssignment, names: Names) =>
  receipts.map(({ entityId, quantity, receiptItemId }) => ({
    event_id: entityId,
    line_id: names.line(lineId),
    quantity,
    receipt_item_id: names.of('stock_receipt_item', receiptItemId),
  }))

const projectedAssignment = (assignment: SourcingAssignment, names: Names) => ({
  event_id: assignment.entityId,
  line_id: names.line(assignment.lineId),
  assigned_quantity: assignment.quantity,
  reviewed_quantity: assignment.receivedQuantity,
  assigned_user_name: assignment.assignedUserName,
  supplier_name: assignment.supplierName,
  status: assignment.status,
  updates: assignment.updates,
})

/**
 * gross_minor and gross_base carry the net billed amounts; the invoice's own grossMinor goes out
 * as original_gross_minor.
 */
const projectedInvoice = (invoice: CustomerOrderInvoice) => ({
  invoice_id: invoice.entityId,
  invoice_number: invoice.invoiceNumber,
  status: invoice.status,
  currency_code: invoice.currencyCode,
  currency_precision: invoice.currencyPrecision,
  base_currency: invoice.baseCurrency,
  base_precision: invoice.basePrecision,
  gross_minor: invoice.netBilledMinor,
  gross_base: invoice.netBilledBase,
  original_gross_minor: invoice.grossMinor,
  credited_minor: invoice.creditedMinor,
  refund_due_minor: invoice.refundDueMinor,
  credit_notes: invoice.credits,
  refunds: invoice.refunds,
  paid_minor: invoice.paidMinor,
  paid_base: invoice.paidBase,
  outstanding_minor: invoice.outstandingMinor,
  outstanding_base: invoice.outstandingBase,
})

/**
 * currency_basis_confirmed can be a constant because the builder passes in only sales with
 * currencyConfirmed; without that filter it could be untrue.
 */
const projectedSale = (sale: LinkedPostedSale, names: Names) => ({
  sale_id: names.of('sale', sale.saleId),
  sale_number: sale.saleNumber,
  status: sale.status,
  net_billed: sale.invoiced,
  collected: sale.collected,
  outstanding: sale.outstanding,
  base_currency: sale.currencyCode,
  base_precision: sale.currencyPrecision,
  currency_basis_confirmed: true,
  is_pos_sale: true,
  fiscal_invoice_issued: false,
})

/**
 * The members that tender invoices and the order's own bills have in common, so that one summary
 * function serves both.
 */
type Billed = Pick<TenderInvoiceRow, 'invoiceNumber' | 'baseCurrency' | 'grossBase' | 'paidBase' | 'outstandingBase'>

/**
 * Overpayment is tested first, since nothing may be outstanding then either. Invoiced 1,000 and
 * collected 1,200 is refund_due; 1,000 with 0 outstanding is paid; 400 collected with 600
 * outstanding is still unpaid.
 */
function summaryStatus(invoiced: number, collected: number, outstanding: number) {
  if (collected > invoiced) return 'refund_due' as const
  return outstanding === 0 ? ('paid' as const) : ('unpaid' as const)
}

/** None where the invoices aren't all in the order's base currency: their sum would mean nothing. */
function invoiceSummary({ terms }: CustomerOrder, invoices: readonly Billed[]) {
  const [first] = invoices
  if (!first || invoices.some(({ baseCurrency }) => baseCurrency !== terms.baseCurrency)) return null
  const invoiced = sumOf(invoices, ({ grossBase }) => grossBase)
  const collected = sumOf(invoices, ({ paidBase }) => paidBase)
  const outstanding = sumOf(invoices, ({ outstandingBase }) => outstandingBase)
  // Each amount may be valid and their sum not, so the sums get a test of their own. The error
  // stops this order's publication; the pass goes on with the others.
  if (![invoiced, collected, outstanding].every(isMinorAmount))
    throw new Error('PO projection monetary precision exceeded')
  return {
    invoice_number: invoices.length > 1 ? 'Multiple PO invoices' : first.invoiceNumber,
    status: summaryStatus(invoiced, collected, outstanding),
    invoiced_base: invoiced,
    collected_base: collected,
    outstanding_base: outstanding,
    base_currency: terms.baseCurrency,
    base_precision: terms.basePrecision,
  }
}

/** The reasons and the inspector's name stay on this device. */
const projectedReturn = (returned: CustomerOrderReturn, names: Names) => ({
  return_id: returned.entityId,
  line_id: names.line(returned.lineId),
  quantity: returned.quantity,
  condition: returned.condition,
  reference: returned.reference,
  event_date: returned.eventDate,
  replaced_quantity: returned.replacedQuantity,
  quarantined_quantity: returned.quarantinedQuantity,
  actions: returned.actions.map(({ entityId, kind, quantity, reference, eventDate }) => ({
    action_id: entityId,
    kind,
    quantity,
    reference,
    event_date: eventDate,
  })),
})

/**
 * The customer's reference goes out under two names. The scope columns and authority_device_id are
 * what a receiver compares with its own scope and with the sender of the event.
 */
const projectedHead = (order: CustomerOrder, deviceId: string) => ({
  order_id: order.entityId,
  authority_device_id: deviceId,
  ...scopeColumns(order),
  order_number: order.orderNumber,
  customer_name: order.customerName,
  customer_reference: order.customerReference,
  document_reference: order.customerReference,
  customer_id: order.customerEntityId,
  customer: order.customer,
  status: order.status,
  origin_kind: order.originKind,
  origin_entity_id: order.originEntityId,
  origin_revision: order.originRevision,
  currency_code: order.currencyCode,
  currency_precision: order.currencyPrecision,
  order_date: order.orderDate,
  delivery_deadline: order.deliveryDeadline,
  destination: order.destination,
  terms: order.terms,
})

/** Makes the global ids that are missing, so it runs inside a transaction. */
export function buildCustomerOrderProjectionV11(db: Db, order: CustomerOrder, deviceId: string) {
  // Evidence names a line by its local id; this map gives the entityId that stands as line_id in
  // lines, so readers can join the two.
  const lineIds = new Map(order.lines.map(({ id, entityId }) => [id, entityId]))
  const names: Names = { of: (type, id) => ensureEntityGlobalIdV24(db, type, id), line: (id) => lineIds.get(id) ?? '' }
  const done = fulfilmentOf(db, order)
  const assignments = assignmentsOf(db, order.id)
  const invoices = invoicesOf(db, order.id)
  // The summary adds up grossBase, so the net billed amount takes its place here: a bill of 1,000
  // with 800 net billed counts as 800.
  const ownBills = invoices.map((invoice) => ({ ...invoice, grossBase: invoice.netBilledBase }))
  // publishIfChanged compares a fingerprint of this object with the last one sent. A member added
  // or renamed therefore gives each order a new revision, as would a value that varies from one
  // build to the next, such as the current time.
  return {
    ...projectedHead(order, deviceId),
    lines: projectedLines(order, done, names),
    deliveries: projectedEvidence('acceptance', done.directDeliveries, names),
    warehouse_dispatches: projectedEvidence('warehouse', done.warehouseDeliveries, names),
    accepted_tender_deliveries: projectedEvidence('tender_delivery', acceptedOf(done.deliveries), names),
    purchase_receipts: assignments.flatMap((assignment) => projectedReceipts(assignment, names)),
    sourcing: assignments.map((assignment) => projectedAssignment(assignment, names)),
    commercial_invoices: invoices.map(projectedInvoice),
    posted_sales: done.postedSales.filter((sale) => sale.currencyConfirmed).map((sale) => projectedSale(sale, names)),
    invoice: invoiceSummary(order, order.originKind === 'tender' ? done.invoices : ownBills),
    amendments: order.amendments.map(({ entityId, revision, reason, createdAt }) => ({
      amendment_id: entityId,
      revision,
      reason,
      created_at: createdAt,
    })),
    returns: returnsOf(db, order.id).map((returned) => projectedReturn(returned, names)),
    created_at: order.createdAt,
  }
}

/**
 * The publisher adds these three, in this order, to what the builder returns. The revision comes
 * last and is in neither hash, so an order can be compared with its last publication before a
 * number is chosen.
 */
export type CustomerOrderProjection = ReturnType<typeof buildCustomerOrderProjectionV11> & {
  /** Of the members above, sorted. */
  readonly projection_hash: string
  /** Of those and the first hash, in their order. */
  readonly content_hash: string
  /** Counts the changes of what is published, not the order's own amendments. */
  readonly revision: number
}
