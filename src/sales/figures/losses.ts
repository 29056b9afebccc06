import { besideSales } from '../../db/indexes.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { sumOf } from '../../shared/sumOf.ts'
import type { InventoryMovementType } from '../../stock/ledger.ts'
import { sums } from './sums.ts'

/** The movements by which stock leaves unpaid. */
export const lossTypes: readonly InventoryMovementType[] = ['DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE']

/** What a movement `m` of the product `p` is worth at cost, in whichever direction. */
export const movedValue = 'ABS(m.quantity_delta) * COALESCE(m.unit_cost, p.cost_price, 0)'

interface StockLoss {
  readonly type: InventoryMovementType
  /** At cost, not rounded. */
  readonly amount: number
  readonly events: number
}

/** One row for each of the types that moved stock on these days, in whichever direction. Deliveries are left out. */
export function stockLosses(db: Db, range: DayRange, types: readonly InventoryMovementType[]): StockLoss[] {
  return all(
    db,
    `SELECT m.movement_type AS type, SUM(${movedValue}) AS amount, COUNT(*) AS events
     FROM inventory_movements m LEFT JOIN products p ON p.id = m.product_id
     WHERE ${onLocalDays('m.created_at', range)} AND ${besideSales}
       AND m.movement_type IN (${types.map(() => '?').join(', ')})
       AND m.moved_for IS NULL
     GROUP BY m.movement_type`,
    ...types,
  )
}

export function lossValue(db: Db, range: DayRange, types: readonly InventoryMovementType[]): number {
  return sumOf(stockLosses(db, range, types), ({ amount }) => amount)
}

/** What the counts that were reconciled on these days found too much or too little, at cost. */
export function stockVarianceValue(db: Db, range: DayRange): number {
  return sums(
    db,
    { variance: 'ABS(i.variance_qty) * i.unit_cost' },
    `stock_counts c CROSS JOIN stock_count_items i ON i.count_id = c.id
     WHERE c.status = 'reconciled' AND ${onLocalDays('c.reconciled_at', range)} AND i.variance_qty <> 0`,
  ).variance
}

/** A till's difference belongs to the day on which it was counted. */
export const countedOn = (range: DayRange) => `status = 'closed' AND ${onLocalDays('ended_at', range)}`

/** Kept apart: one cashier's overage doesn't make up for another's shortage. */
export const tillDifferences = { shortages: 'MAX(-variance, 0)', overages: 'MAX(variance, 0)' }

export function cashDifferences(db: Db, range: DayRange) {
  return sums(db, tillDifferences, `shifts WHERE ${countedOn(range)}`)
}
