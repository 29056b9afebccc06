/** What a business report says of the goods: which run out, which lie still, which cost more, which were lost. */
import { sqlTime } from '../../db/clock.ts'
import { besideSales } from '../../db/indexes.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { movedValue } from '../../sales/figures/losses.ts'
import { isLow, isStocked } from '../../sales/figures/stock.ts'
import { baseQuantity } from '../period/sales.ts'
import { movedOn } from '../period/stock.ts'
import { percentChange } from '../periods.ts'

interface OnHand {
  readonly name: string
  readonly sku: string
  readonly unit: string
  readonly stock: number
}

const onHand = `p.name, COALESCE(p.sku, '') AS sku, COALESCE(NULLIF(p.unit, ''), 'pcs') AS unit, p.stock_quantity AS stock`

/** Counted back from the time on the wall, which is the first parameter; for a trend the zone's few hours don't matter. */
const daysAgo = (days: number) => `datetime(?1, 'localtime', '-${days} days')`

const USAGE_DAYS = 14

export interface StockAlert extends OnHand {
  readonly threshold: number
  readonly avgDailyUsage: number
  readonly daysCover: number | null
  readonly status: 'out' | 'critical' | 'low'
}

/** The twelve that are lowest, whatever the period. Only their usage is summed. */
export function stockAlerts(db: Db): StockAlert[] {
  const lowest = all<OnHand & { threshold: number; used: number | null }>(
    db,
    `WITH low AS MATERIALIZED (
       SELECT * FROM products p WHERE ${isStocked('p')} AND ${isLow('p')} ORDER BY p.stock_quantity, p.name LIMIT 12)
     SELECT ${onHand}, p.low_stock_threshold AS threshold, used
     FROM low p LEFT JOIN (
       SELECT product_id, -SUM(quantity_delta) AS used FROM inventory_movements
       WHERE created_at >= ${daysAgo(USAGE_DAYS)} AND movement_type = 'SALE' AND quantity_delta < 0
         AND +product_id IN (SELECT id FROM low)
       GROUP BY +product_id) usage ON usage.product_id = p.id
     ORDER BY p.stock_quantity, p.name`,
    sqlTime(),
  )
  return lowest.map(({ used, ...product }) => {
    const avgDailyUsage = (used ?? 0) / USAGE_DAYS
    const daysCover = avgDailyUsage > 0 ? Math.max(0, product.stock / avgDailyUsage) : null
    const status = product.stock <= 0 ? 'out' : daysCover !== null && daysCover <= 1 ? 'critical' : 'low'
    return { ...product, avgDailyUsage, daysCover, status }
  })
}

interface SlowProduct extends OnHand {
  readonly sold28d: number
  readonly lastSaleAt: string | null
}

/**
 * Those that have hardly sold for four weeks. What the kitchen takes goes without a sale, and is none of them. These weeks
 * are summed and six products chosen before any of them is looked for in the whole history.
 */
export function slowProducts(db: Db): SlowProduct[] {
  const slowestFirst = 'ORDER BY sold28d, p.stock_quantity DESC, p.name'
  return all(
    db,
    `WITH recent AS MATERIALIZED (
       SELECT i.product_id, SUM(${baseQuantity}) AS sold FROM sales s CROSS JOIN sale_items i ON i.sale_id = s.id
       WHERE s.status = 'completed' AND s.created_at >= ${daysAgo(28)} GROUP BY +i.product_id),
     slow AS MATERIALIZED (
       SELECT p.id, p.name, p.sku, p.unit, p.stock_quantity, COALESCE(sold, 0) AS sold28d
       FROM products p LEFT JOIN recent ON recent.product_id = p.id
       WHERE ${isStocked('p')} AND p.stock_quantity > 0 AND sold28d <= 1
         AND p.item_type <> 'stock' AND NOT EXISTS (SELECT 1 FROM menu_recipes WHERE ingredient_product_id = p.id)
       ${slowestFirst} LIMIT 6)
     SELECT ${onHand}, sold28d, (SELECT MAX(s.created_at) FROM sale_items i CROSS JOIN sales s ON s.id = i.sale_id
       WHERE i.product_id = p.id AND s.status = 'completed') AS lastSaleAt
     FROM slow p ${slowestFirst}`,
    sqlTime(),
  )
}

interface CostChange {
  readonly product: string
  readonly supplier: string
  readonly previousCost: number
  readonly currentCost: number
  readonly changedAt: string
}

/** The largest in percent, up or down. */
export function supplierPriceChanges(db: Db, range: DayRange) {
  const changes = all<CostChange>(
    db,
    `SELECT p.name AS product, COALESCE(v.name, 'Unknown supplier') AS supplier, h.old_cost AS previousCost,
       h.new_cost AS currentCost, h.created_at AS changedAt
     FROM cost_history h CROSS JOIN products p ON p.id = h.product_id LEFT JOIN suppliers v ON v.id = h.supplier_id
     WHERE ${onLocalDays('h.created_at', range)} AND h.old_cost > 0
     ORDER BY ABS((h.new_cost - h.old_cost) * 100.0 / h.old_cost) DESC, h.created_at DESC LIMIT 6`,
  )
  return changes.map(({ changedAt, ...change }) => ({
    ...change,
    changePercent: percentChange(change.currentCost, change.previousCost),
    changedAt,
  }))
}

/** Unlike the closing, a business report takes what the business used itself for no loss. */
export const reportedLosses = ['DAMAGE', 'LOST', 'EXPIRED'] as const

interface LossItem {
  readonly name: string
  readonly type: (typeof reportedLosses)[number]
  readonly quantity: number
  readonly value: number
}

export function lossItems(db: Db, range: DayRange): LossItem[] {
  return all(
    db,
    `SELECT p.name, m.movement_type AS type, SUM(ABS(m.quantity_delta)) AS quantity, SUM(${movedValue}) AS value
     FROM ${movedOn(range)} AND ${besideSales} AND m.movement_type IN (?, ?, ?)
     GROUP BY +m.product_id, m.movement_type ORDER BY value DESC LIMIT 8`,
    ...reportedLosses,
  )
}
