/** The received orders as the page reads them. Whoever may see orders sees their prices; what is owed needs the financial right. */

import { inScope, scopeValues } from '../../business/scope.ts'
import { hasTenderCapability } from '../../business/tenderPolicy.ts'
import { all, type Db, type SqlValue } from '../../db/sql.ts'
import type { UserRole } from '../../shared/roles.ts'
import { currentScope } from '../orders.ts'
import type { CustomerOrderProjection } from './projection.ts'

/** What the id of a copy begins with. */
export const REMOTE = 'remote:'

/**
 * An amended line shows both figures: ordered 10 and now 12 gives quantity 12 and originalQuantity
 * 10. Without current_quantity both are 10.
 */
const copiedLine = (line: CustomerOrderProjection['lines'][number]) => ({
  id: line.line_id,
  entityId: line.line_id,
  lineNo: line.line_no,
  description: line.description,
  specification: line.specification,
  unit: line.unit,
  // Older versions knew no amendments.
  quantity: line.current_quantity ?? line.ordered_quantity,
  originalQuantity: line.ordered_quantity,
  unitPriceMinor: line.unit_price_minor,
  netMinor: line.net_minor,
  taxMinor: line.tax_minor,
  grossMinor: line.gross_minor,
  deliveredQuantity: line.delivered_quantity,
  remainingQuantity: line.remaining_quantity,
})

/**
 * Gives at most one entry, as a projection carries one summary for its invoices. The summary has
 * no id of its own, so the order's id is used.
 */
function copiedInvoices({ order_id, invoice, commercial_invoices }: CustomerOrderProjection) {
  if (!invoice) return []
  // The first whole number wins: the summary's precision, then that of the first commercial
  // invoice, then 0. A precision of 0 counts as found.
  const precisions = [invoice.base_precision, commercial_invoices?.[0]?.base_precision]
  return [
    {
      id: order_id,
      invoiceNumber: invoice.invoice_number,
      baseCurrency: invoice.base_currency,
      basePrecision: precisions.find(Number.isInteger) ?? 0,
      grossBase: invoice.invoiced_base,
      paidBase: invoice.collected_base,
      outstandingBase: invoice.outstanding_base,
      status: invoice.status,
    },
  ]
}

function copyOf(order: CustomerOrderProjection, receivedAt: string, seesMoney: boolean) {
  const lines = order.lines.map(copiedLine)
  // Used for the lists that a copy leaves empty; the members are there all the same, so a reader
  // can loop over them without a test.
  const none: readonly never[] = []
  return {
    id: `${REMOTE}${order.order_id}`,
    entityId: order.order_id,
    orderNumber: order.order_number,
    customerName: order.customer_name,
    customerReference: order.customer_reference,
    originKind: order.origin_kind,
    currencyCode: order.currency_code,
    currencyPrecision: order.currency_precision,
    orderDate: order.order_date,
    deliveryDeadline: order.delivery_deadline,
    destination: order.destination,
    status: order.status,
    revision: order.revision,
    lines,
    originalDocuments: none,
    sourcingEvidence: order.sourcing,
    returnEvidence: Array.isArray(order.returns) ? order.returns : [],
    readOnlyProjection: true as const,
    syncStatus: 'received' as const,
    sourceDevice: order.authority_device_id,
    receivedAt,
    remoteProgress: {
      lines: lines.map((line) => ({ ...line, orderedQuantity: line.quantity })),
      invoices: seesMoney ? copiedInvoices(order) : [],
      postedSales: none,
      deliveries: none,
    },
  }
}

export type RemoteCustomerOrder = ReturnType<typeof copyOf>

/** Latest change first. After a restore an order may be here both as a fact and as a copy: the fact is shown. */
function copies(db: Db, role: UserRole, condition: string, ...args: SqlValue[]): RemoteCustomerOrder[] {
  // The statement holds inScope twice, so the scope values are bound twice, and args come after
  // them because condition stands last. The condition becomes SQL text: the callers here pass
  // fixed strings and hand values over as args.
  const scope = scopeValues(currentScope(db))
  // Asked once for the whole list. Without the right the invoices are an empty list, while the
  // line prices stay.
  const seesMoney = hasTenderCapability(db, role, 'financial')
  return all<{ json: string; receivedAt: string }>(
    db,
    `SELECT payload_json AS json, updated_at AS receivedAt FROM v2_customer_order_snapshots s
     WHERE ${inScope} AND NOT EXISTS (SELECT 1 FROM customer_orders_v24 WHERE entity_id = s.entity_id AND ${inScope})
       AND ${condition}
     ORDER BY updated_at DESC`,
    ...scope,
    ...scope,
    ...args,
  ).map(({ json, receivedAt }) => copyOf(JSON.parse(json), receivedAt, seesMoney))
}

export const remoteCustomerOrdersV11 = (db: Db, role: UserRole) => copies(db, role, 'true')

export function remoteCustomerOrder(db: Db, role: UserRole, id: string): RemoteCustomerOrder {
  // The id must carry the prefix, whose seven characters are cut off to get the entity id.
  const [copy] = copies(db, role, 'entity_id = ?', id.slice(REMOTE.length))
  // Also thrown for an order that this device holds as a fact, since copies leaves those out.
  if (!copy) throw new Error('Connected PO not found in this business')
  return copy
}
