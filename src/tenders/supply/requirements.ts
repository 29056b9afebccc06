/** What has to be bought for a line: at most one requirement each. */
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, run, value } from '../../db/sql.ts'
import type { TenderPurchaseRequirementRow } from '../../shared/tenders/overviews.ts'
import { openQuantity } from '../../stock/freeStock.ts'

interface NeedingLine {
  readonly tenderId: number
  readonly id: number
  readonly productId: number | null
}

/** Makes the line's requirement, or changes the one that it has by the assignments. */
function need(db: Db, line: NeedingLine, quantity: number, userId: number, assignments: string): void {
  run(
    db,
    `INSERT INTO tender_purchase_requirements
       (tender_id, tender_line_id, product_id, required_quantity, created_by, updated_by, created_at, updated_at)
     VALUES (?1, ?2, ?3, ?4, ?5, ?5, ?6, ?6)
     ON CONFLICT (tender_line_id) DO UPDATE SET ${assignments}, updated_by = ?5, updated_at = ?6`,
    line.tenderId,
    line.id,
    line.productId,
    quantity,
    userId,
    sqlTime(),
  )
}

/** Nothing more is to be bought for the line. What has come for it already stays on record. */
function needNoMore(db: Db, lineId: number): void {
  const requirement = 'tender_purchase_requirements'
  // A selected quote sets even a received requirement back to "sourcing", and its receipt links would go with it.
  run(
    db,
    `DELETE FROM ${requirement} WHERE tender_line_id = ? AND status IN ('needed', 'sourcing') AND received_quantity = 0`,
    lineId,
  )
  run(
    db,
    `UPDATE ${requirement} SET required_quantity = received_quantity, status = 'received'
     WHERE tender_line_id = ? AND received_quantity > 0`,
    lineId,
  )
}

/** Follows what a saved line plans to buy. */
export function planPurchase(db: Db, line: NeedingLine, quantity: number, userId: number): void {
  if (quantity > 0) need(db, line, quantity, userId, 'product_id = ?3, required_quantity = ?4')
  else needNoMore(db, line.id)
}

/** What the warehouse can't give a won tender is needed on top of what has come already. */
export function requireShortfall(db: Db, line: NeedingLine, shortfall: number, userId: number): void {
  const assignments = `product_id = ?3, required_quantity = ROUND(received_quantity + ?4, 6),
    status = IIF(status IN ('ordered', 'part_received', 'received'), status, 'needed')`
  if (shortfall > 0) need(db, line, shortfall, userId, assignments)
  else needNoMore(db, line.id)
}

/** Of the product that the line has now: it may have had another. */
export function receivedFor(db: Db, { id, productId }: Pick<NeedingLine, 'id' | 'productId'>): number {
  const sum =
    'SELECT TOTAL(quantity_received) FROM tender_purchase_receipts WHERE tender_line_id = ? AND product_id = ?'
  return value<number>(db, sum, id, productId) ?? 0
}

/**
 * What still has to come for the requirement "r" of the line "l". A line can also be delivered from the shelf, and then
 * needs no more than what is neither delivered nor promised.
 */
export const stillNeeded = `MAX(0, ROUND(MIN(r.required_quantity - r.received_quantity,
    l.quantity - l.delivered_quantity - (SELECT TOTAL(${openQuantity}) FROM tender_stock_reservations
      WHERE tender_line_id = l.id AND status = 'active')), 6))`

/** What a supplier's delivery can be meant for, the most urgent first. */
export function listOpenTenderPurchaseRequirementsV24(db: Db): TenderPurchaseRequirementRow[] {
  return all(
    db,
    `SELECT r.id AS requirementId, t.id AS tenderId, t.tender_number AS tenderNumber, t.title, l.id AS lineId,
       l.line_no AS lineNo, r.product_id AS productId, p.name AS productName, l.unit,
       r.required_quantity AS requiredQuantity, r.received_quantity AS receivedQuantity,
       ${stillNeeded} AS remainingQuantity, r.status,
       q.supplier_id AS selectedSupplierId, COALESCE(s.name, q.supplier_name_snapshot) AS selectedSupplierName,
       q.currency_code AS quoteCurrency, q.currency_precision AS quotePrecision,
       q.original_total_minor AS quoteOriginalTotalMinor, q.base_cost AS quoteBaseCost,
       q.logistics_base AS quoteLogisticsBase, q.lead_time_days AS quoteLeadTimeDays,
       q.validity_date AS quoteValidityDate
     FROM tenders t CROSS JOIN tender_purchase_requirements r ON r.tender_id = t.id
       JOIN tender_lines l ON l.id = r.tender_line_id
       LEFT JOIN products p ON p.id = r.product_id
       LEFT JOIN tender_supplier_quotes q ON q.id = r.selected_supplier_quote_id
       LEFT JOIN suppliers s ON s.id = q.supplier_id
     WHERE t.status = 'won' AND r.status <> 'cancelled' AND remainingQuantity > 0
     ORDER BY t.deadline NULLS LAST, t.id, r.id`,
  )
}
