/*
 * Builds and queues the events that tell other devices of sales, customer debts and returns. Each
 * of the two exported functions finds the global id, stops if the event was queued before, reads
 * the row with its lines and hands a complete payload to insertOutbox. Rows from before tax, units
 * or price overrides were stored get fallback values on the way, so the stored rows stay as they
 * are. Both functions must run after the lines are written, because an event is queued once and
 * later lines would not be told.
 */
import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { actorId, ensureEntityGlobalIdV24, joinGlobalId, mapId } from '../db/globalIds.ts'
import { all, type Db, get } from '../db/sql.ts'
import { hasOutboxEvent, insertOutbox } from './outbox.ts'

/** Columns that a row of an older version may have left empty. */
type Stored<Columns extends string> = { readonly [Column in Columns]: string | number | null }

/**
 * The query selects every column and this type merely describes the result, so a misspelt or
 * renamed column still compiles and yields undefined at run time. created_at stands apart because
 * it must be present: it becomes the time of the event.
 */
type SaleRow = Stored<
  | 'sale_number'
  | 'subtotal'
  | 'total'
  | 'standard_total'
  | 'tax_name_snapshot'
  | 'tax_rate_bps_snapshot'
  | 'tax_price_mode_snapshot'
  | 'tax_net_total'
  | 'tax_amount'
  | 'tax_gross_total'
  | 'price_variance_total'
  | 'payment_method'
  | 'payment_method_label'
  | 'settlement_status'
  | 'credit_customer_name'
  | 'receipt_customer_name'
  | 'credit_customer_phone'
  | 'credit_due_date'
  | 'credit_note'
  | 'status'
  | 'source_quote_entity_id'
  | 'source_quote_revision'
> & { readonly created_at: string }

type SaleLineRow = Stored<
  | 'product_id'
  | 'product_name'
  | 'unit_snapshot'
  | 'display_unit_snapshot'
  | 'base_unit_snapshot'
  | 'conversion_factor_snapshot'
  | 'quantity'
  | 'display_quantity'
  | 'base_quantity'
  | 'unit_price'
  | 'unit_cost'
  | 'standard_unit_price'
  | 'price_variance'
  | 'price_override_reason'
  | 'line_total'
  | 'tax_net_total'
  | 'tax_amount'
  | 'tax_gross_total'
> & {
  readonly id: number
  readonly item_global_id: string | null
  readonly product_global_id: string
  readonly approver_global_id: string | null
}

function saleLines(db: Db, saleId: number) {
  // The product is joined without LEFT, so its global id must exist before the sale is told; a
  // line without one would not appear in the result. The ids of the line and of the approver may
  // be missing.
  const rows = all<SaleLineRow>(
    db,
    `SELECT i.*, sale_item.global_id AS item_global_id, product.global_id AS product_global_id,
       staff.global_id AS approver_global_id
     FROM sale_items i
     ${joinGlobalId('product', 'i.product_id')}
     LEFT ${joinGlobalId('sale_item', 'i.id')}
     LEFT ${joinGlobalId('staff', 'i.price_approved_by')}
     WHERE i.sale_id = ? ORDER BY i.id`,
    saleId,
  )
  // Two kinds of fallback: ?? replaces only a missing value and keeps a stored 0, while || also
  // replaces 0 and empty text, so a conversion factor of 0 becomes 1. An old line with quantity 3,
  // line_total 450 and nothing else goes out with base_quantity 3, tax 0, and 450 as both net and
  // gross.
  return rows.map((line) => ({
    sale_item_id: line.item_global_id ?? ensureEntityGlobalIdV24(db, 'sale_item', line.id),
    product_id: line.product_global_id,
    product_name: line.product_name,
    unit: line.display_unit_snapshot || line.unit_snapshot,
    quantity: line.display_quantity ?? line.quantity,
    display_unit_snapshot: line.display_unit_snapshot || line.unit_snapshot,
    base_unit_snapshot: line.base_unit_snapshot || line.unit_snapshot,
    conversion_factor_snapshot: line.conversion_factor_snapshot || 1,
    display_quantity: line.display_quantity ?? line.quantity,
    base_quantity: line.base_quantity ?? line.quantity,
    unit_price: line.unit_price,
    unit_cost: line.unit_cost || 0,
    standard_unit_price: line.standard_unit_price ?? line.unit_price,
    price_variance: line.price_variance || 0,
    price_override_reason: line.price_override_reason,
    price_approved_by: line.approver_global_id,
    line_total: line.line_total,
    tax_net_total: line.tax_net_total ?? line.line_total ?? 0,
    tax_amount: line.tax_amount || 0,
    tax_gross_total: line.tax_gross_total ?? line.line_total ?? 0,
  }))
}

/**
 * The payload types follow from the builders, so a key added or removed there changes them for
 * every user of the type.
 */
export type SalePayload = ReturnType<typeof salePayload>
export type SoldLine = SalePayload['lines'][number]

/**
 * A sale without tax columns goes out as untaxed: rate 0, amount 0 and mode 'inclusive'. Its net
 * falls back to the subtotal, then to the total, and its gross to the total.
 */
function salePayload(db: Db, saleId: number, sale: SaleRow) {
  return {
    sale_number: sale.sale_number,
    subtotal: sale.subtotal,
    total: sale.total,
    standard_total: sale.standard_total ?? sale.total,
    tax_name: sale.tax_name_snapshot,
    tax_rate_bps: sale.tax_rate_bps_snapshot || 0,
    tax_price_mode: sale.tax_price_mode_snapshot || 'inclusive',
    tax_net_total: sale.tax_net_total ?? sale.subtotal ?? sale.total ?? 0,
    tax_amount: sale.tax_amount || 0,
    tax_gross_total: sale.tax_gross_total ?? sale.total ?? 0,
    price_variance_total: sale.price_variance_total || 0,
    payment_method: sale.payment_method,
    payment_method_label: sale.payment_method_label,
    settlement_status: sale.settlement_status,
    credit_customer_name: sale.credit_customer_name,
    receipt_customer_name: sale.receipt_customer_name,
    credit_customer_phone: sale.credit_customer_phone,
    credit_due_date: sale.credit_due_date,
    status: sale.status,
    source_quote_id: sale.source_quote_entity_id ?? null,
    source_quote_revision: sale.source_quote_revision ?? null,
    lines: saleLines(db, saleId),
  }
}

export type DebtPayload = ReturnType<typeof debtPayload>

/**
 * The amount is the whole total, whatever has been paid: a part-paid sale of 1000 with 300
 * received is still told as 1000.
 */
const debtPayload = (saleGlobalId: string, sale: SaleRow) => ({
  sale_id: saleGlobalId,
  amount: sale.total || 0,
  customer_name: sale.credit_customer_name,
  customer_phone: sale.credit_customer_phone,
  due_date: sale.credit_due_date,
  note: sale.credit_note || null,
})

/**
 * Tells other devices of a sale, with all its lines, and of what its customer still owes. The checkout calls it when the
 * sale and its lines stand, before the payments and stock movements: their events refer to the sale.
 */
export function enqueueSaleV201(db: Db, saleId: number, userId?: number | null): void {
  // The sale must already have its global id; unlike the receivable below, it is not given one
  // here.
  const saleGlobalId = mapId(db, 'sale', saleId)
  if (!saleGlobalId) throw new Error('Sale V2 identity missing')
  // A repeated call ends here and doesn't reach the debt. The two events therefore belong in one
  // transaction: a sale event that was kept without its debt would not get it from a second call.
  if (hasOutboxEvent(db, saleGlobalId, 'sale.posted')) return
  const sale = get<SaleRow>(db, 'SELECT * FROM sales WHERE id = ?', saleId)
  if (!sale) throw new Error('Sale missing')
  const actor = actorId(db, userId)
  insertOutbox(db, {
    entityId: saleGlobalId,
    eventType: 'sale.posted',
    operation: 'POST',
    entityVersion: 1,
    actorId: actor,
    occurredAt: sale.created_at,
    payload: salePayload(db, saleId, sale),
  })
  // Also a debt that has been settled since: without it, other devices would miss its payments.
  const isOwed = sale.settlement_status === 'credit' || sale.settlement_status === 'part_paid'
  // A debt is told for status 'credit' or 'part_paid' even without a customer name, and for any
  // other status if a credit customer is named. A plain cash sale without one stops here.
  if (!isOwed && !sale.credit_customer_name) return
  // The debt has no row of its own here and borrows the sale's: sale 42 is also receivable 42,
  // under a different global id.
  const receivable = ensureEntityGlobalIdV24(db, 'receivable', saleId)
  if (hasOutboxEvent(db, receivable, 'receivable.created')) return
  insertOutbox(db, {
    entityId: receivable,
    eventType: 'receivable.created',
    operation: 'POST',
    entityVersion: 1,
    actorId: actor,
    occurredAt: sale.created_at,
    payload: debtPayload(saleGlobalId, sale),
  })
}

type ReturnRow = Stored<
  | 'return_number'
  | 'refund_method'
  | 'refund_method_label'
  | 'total_refund'
  | 'tax_net_refund'
  | 'tax_refund'
  | 'tax_gross_refund'
  | 'cash_refund_amount'
  | 'credit_adjustment_amount'
  | 'reason'
> & {
  readonly created_by: number
  readonly approved_by: number | null
  readonly created_at: string
  readonly sale_global_id: string
}

type ReturnLineRow = Stored<
  | 'refund_unit_price'
  | 'line_total'
  | 'tax_net_total'
  | 'tax_amount'
  | 'tax_gross_total'
  | 'condition_type'
  | 'product_name'
  | 'display_unit'
  | 'base_unit'
  | 'unit_cost'
> & {
  readonly sale_item_id: number
  readonly quantity: number
  readonly factor: number
  readonly item_global_id: string | null
  readonly product_global_id: string
}

function returnLines(db: Db, returnId: number) {
  // Names, units and cost come from the sold line, so a return repeats what the sale recorded.
  // NULLIF turns a factor of 0 into NULL and COALESCE then makes it 1, which keeps the base
  // quantity below from becoming 0.
  const rows = all<ReturnLineRow>(
    db,
    `SELECT r.*, i.product_name, i.unit_cost,
       COALESCE(i.display_unit_snapshot, i.unit_snapshot, 'pcs') AS display_unit,
       COALESCE(i.base_unit_snapshot, i.unit_snapshot, 'pcs') AS base_unit,
       COALESCE(NULLIF(i.conversion_factor_snapshot, 0), 1) AS factor,
       sale_item.global_id AS item_global_id, product.global_id AS product_global_id
     FROM sale_return_items r
     JOIN sale_items i ON i.id = r.sale_item_id
     ${joinGlobalId('product', 'i.product_id')}
     LEFT ${joinGlobalId('sale_item', 'i.id')}
     WHERE r.return_id = ? ORDER BY r.id`,
    returnId,
  )
  // The returned quantity counts display units: 2 with a factor of 12 give a base quantity of 24.
  // The product is rounded because binary fractions leave remainders, as in 0.1 * 3 =
  // 0.30000000000000004. A line without a condition is told as 'no_restock'.
  return rows.map((line) => ({
    sale_item_id: line.item_global_id ?? ensureEntityGlobalIdV24(db, 'sale_item', line.sale_item_id),
    product_id: line.product_global_id,
    product_name: line.product_name,
    quantity: line.quantity,
    display_unit_snapshot: line.display_unit,
    base_unit_snapshot: line.base_unit,
    conversion_factor_snapshot: line.factor,
    base_quantity: roundBaseQuantityV3(line.quantity * line.factor),
    unit_cost: line.unit_cost || 0,
    refund_unit_price: line.refund_unit_price || 0,
    line_total: line.line_total || 0,
    tax_net_total: line.tax_net_total ?? line.line_total ?? 0,
    tax_amount: line.tax_amount || 0,
    tax_gross_total: line.tax_gross_total ?? line.line_total ?? 0,
    condition_type: line.condition_type || 'no_restock',
  }))
}

export type ReturnPayload = ReturnType<typeof returnPayload>
export type ReturnedLine = ReturnPayload['lines'][number]

/**
 * A return without tax columns counts as untaxed: a refund of 500 gives net 500, tax 0 and gross
 * 500.
 */
const returnPayload = (db: Db, posted: ReturnRow, lines: ReturnType<typeof returnLines>) => ({
  sale_id: posted.sale_global_id,
  return_number: posted.return_number,
  refund_method: posted.refund_method,
  refund_method_label: posted.refund_method_label,
  total_refund: posted.total_refund || 0,
  tax_net_refund: posted.tax_net_refund ?? posted.total_refund ?? 0,
  tax_refund: posted.tax_refund || 0,
  tax_gross_refund: posted.tax_gross_refund ?? posted.total_refund ?? 0,
  cash_refund_amount: posted.cash_refund_amount || 0,
  credit_adjustment_amount: posted.credit_adjustment_amount || 0,
  reason: posted.reason,
  approved_by: actorId(db, posted.approved_by),
  lines,
})

/** Tells other devices of a return. Call it last, when the return, its lines and its stock movements stand. */
export function enqueueReturnV24(db: Db, returnId: number, userId?: number | null): void {
  const returnGlobalId = ensureEntityGlobalIdV24(db, 'sale_return', returnId)
  if (hasOutboxEvent(db, returnGlobalId, 'sale.return_posted')) return
  // The sale is joined by its global id, so the error below also appears when the return exists
  // but its sale has no such id.
  const posted = get<ReturnRow>(
    db,
    `SELECT r.*, sale.global_id AS sale_global_id FROM sale_returns r
     ${joinGlobalId('sale', 'r.sale_id')}
     WHERE r.id = ?`,
    returnId,
  )
  if (!posted) throw new Error('Sale return missing')
  const lines = returnLines(db, returnId)
  // Checked before queuing, because a return told without lines could not be completed later: the
  // next call would find its event and stop.
  if (lines.length === 0) throw new Error('A posted return must contain at least one return line')
  insertOutbox(db, {
    entityId: returnGlobalId,
    eventType: 'sale.return_posted',
    operation: 'REVERSE',
    entityVersion: 1,
    actorId: actorId(db, userId ?? posted.created_by),
    occurredAt: posted.created_at,
    payload: returnPayload(db, posted, lines),
  })
}
