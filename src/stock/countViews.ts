import { all, type Db, get } from '../db/sql.ts'
import { idOf } from '../gateway/input.ts'
import type { Request } from '../gateway/operation.ts'
import { FRACTION_NOISE } from '../shared/quantities.ts'

export type StockCountStatus = 'draft' | 'submitted' | 'reconciled' | 'cancelled' | 'superseded'

interface StockCount {
  readonly id: number
  readonly countNumber: string
  readonly status: StockCountStatus
  readonly notes: string | null
  readonly createdAt: string
  readonly submittedAt: string | null
  readonly reconciledAt: string | null
  readonly cancelledAt: string | null
  readonly cancelReason: string | null
  readonly supersededByCountId: number | null
}

export interface StockCountSummary extends StockCount {
  readonly startedBy: string
  readonly approvedBy: string | null
  readonly cancelledBy: string | null
  readonly itemCount: number
  readonly countedCount: number
  /** Owners only. What is missing and what is over both add to it. */
  readonly varianceValue?: number
}

/** Quantities are in the product's own unit. */
export interface StockCountLine {
  readonly id: number
  readonly productId: number
  readonly productName: string
  readonly sku: string | null
  readonly barcode: string | null
  readonly unit: string
  readonly expectedQty: number
  readonly countedQty: number | null
  readonly varianceQty: number | null
  readonly reason: string | null
  /** Owners only. */
  readonly unitCost?: number
}

export interface StockCountDetail extends StockCount {
  readonly items: StockCountLine[]
  /** Only a warning: the approval looks again. */
  readonly stockReviewRequired: boolean
  readonly stockChangedProducts: string[]
}

const countColumns = `c.id, c.count_number AS countNumber,
  CASE WHEN c.superseded_by_count_id IS NOT NULL THEN 'superseded' WHEN c.cancelled_at IS NOT NULL THEN 'cancelled'
    ELSE c.status END AS status,
  c.notes, c.created_at AS createdAt, c.submitted_at AS submittedAt, c.reconciled_at AS reconciledAt,
  c.cancelled_at AS cancelledAt, c.cancel_reason AS cancelReason, c.superseded_by_count_id AS supersededByCountId`

/** The first products of a count whose stock is no longer what it was at the start. */
export function stockMovedSince(db: Db, countId: number, most: number): string[] {
  return all<{ name: string }>(
    db,
    `SELECT p.name FROM stock_count_items i JOIN products p ON p.id = i.product_id
     WHERE i.count_id = ? AND ABS(p.stock_quantity - i.expected_qty) > ${FRACTION_NOISE}
     ORDER BY p.name COLLATE NOCASE LIMIT ?`,
    countId,
    most,
  ).map(({ name }) => name)
}

export function listStockCounts({ db, session }: Request): StockCountSummary[] {
  const lines = 'FROM stock_count_items WHERE count_id = c.id'
  const name = (user: string) => `(SELECT full_name FROM users WHERE id = c.${user})`
  // Both conditions are those of a partial index: the lines of old counts are counted, but never read.
  const varianceValue = `(SELECT TOTAL(ABS(variance_qty) * unit_cost) ${lines} AND variance_qty <> 0) AS varianceValue,`
  return all<Omit<StockCountSummary, 'countedCount'> & { uncounted: number }>(
    db,
    `SELECT ${countColumns}, ${name('started_by')} AS startedBy, ${name('approved_by')} AS approvedBy,
       ${name('cancelled_by')} AS cancelledBy, ${session.role === 'owner' ? varianceValue : ''}
       (SELECT COUNT(*) ${lines}) AS itemCount, (SELECT COUNT(*) ${lines} AND counted_qty IS NULL) AS uncounted
     FROM stock_counts c ORDER BY c.id DESC LIMIT 100`,
  ).map(({ uncounted, ...count }) => ({ ...count, countedCount: count.itemCount - uncounted }))
}

export function getStockCount({ db, session }: Request, countId: unknown): StockCountDetail {
  const count = get<StockCount>(db, `SELECT ${countColumns} FROM stock_counts c WHERE c.id = ?`, idOf(countId))
  if (!count) throw new Error('Stock count not found')
  const items = all<StockCountLine>(
    db,
    `SELECT i.id, i.product_id AS productId, p.name AS productName, p.sku, p.barcode, p.unit,
       ${session.role === 'owner' ? 'i.unit_cost AS unitCost,' : ''}
       i.expected_qty AS expectedQty, i.counted_qty AS countedQty, i.variance_qty AS varianceQty, i.reason
     FROM stock_count_items i JOIN products p ON p.id = i.product_id
     WHERE i.count_id = ? ORDER BY p.name COLLATE NOCASE, i.id`,
    count.id,
  )
  const moved = count.status === 'submitted' ? stockMovedSince(db, count.id, 3) : []
  return { ...count, items, stockReviewRequired: moved.length > 0, stockChangedProducts: moved }
}
