import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { soldOn, sums } from './sums.ts'

/**
 * What was sold, taken back and earned on some days. The closing, the dashboard and every report only rename these, so
 * one day's money reads the same everywhere. A return counts on its own day, whenever its sale was made. Costs are unit
 * costs times quantities, so they and the profits may carry fractions.
 */
export function tradingFigures(db: Db, range: DayRange) {
  const sold = sums(
    db,
    {
      transactions: '1',
      soldWithTax: 's.total',
      soldNet: 's.tax_net_total',
      soldTax: 's.tax_amount',
      standardSales: 's.standard_total',
      priceVariance: 's.price_variance_total',
    },
    `sales s WHERE ${soldOn(range)}`,
  )
  // CROSS JOIN keeps the days' few rows outermost; left to itself SQLite may walk through all lines ever sold.
  const lines = sums(
    db,
    {
      itemsSold: 'i.quantity',
      grossCogs: 'i.unit_cost * i.quantity',
      positiveVariance: 'MAX(i.price_variance, 0) * i.quantity',
      discountVariance: 'MAX(-i.price_variance, 0) * i.quantity',
    },
    `sales s CROSS JOIN sale_items i ON i.sale_id = s.id WHERE ${soldOn(range)}`,
  )
  const returned = refundFigures(db, range)
  const { returnedCogs } = sums(
    db,
    { returnedCogs: 'i.unit_cost * back.quantity' },
    `sale_returns r CROSS JOIN sale_return_items back ON back.return_id = r.id
     CROSS JOIN sale_items i ON i.id = back.sale_item_id
     WHERE back.condition_type = 'restock' AND ${onLocalDays('r.created_at', range)}`,
  )
  const { operatingExpenses } = sums(
    db,
    { operatingExpenses: 'amount' },
    "expenses WHERE status = 'posted' AND expense_date BETWEEN ? AND ?",
    range.from,
    range.to,
  )
  const netSales = Math.max(0, sold.soldNet - returned.taxNetRefunds)
  const cogs = Math.max(0, lines.grossCogs - returnedCogs)
  return {
    ...sold,
    ...lines,
    ...returned,
    returnedCogs,
    operatingExpenses,
    /** After refunds, as are the figures below. */
    salesWithTax: Math.max(0, sold.soldWithTax - returned.refundsTotal),
    netSales,
    /** Below zero when more tax was paid back than collected. */
    salesTax: sold.soldTax - returned.taxRefunds,
    cogs,
    grossProfit: netSales - cogs,
    netOperatingProfit: netSales - cogs - operatingExpenses,
  }
}

export function refundFigures(db: Db, range: DayRange) {
  return sums(
    db,
    { returns: '1', refundsTotal: 'total_refund', taxNetRefunds: 'tax_net_refund', taxRefunds: 'tax_refund' },
    `sale_returns WHERE ${onLocalDays('created_at', range)}`,
  )
}

/** By the day of the void, not of its sale. */
export function voidCount(db: Db, range: DayRange): number {
  return sums(db, { voids: '1' }, `sale_voids WHERE ${onLocalDays('created_at', range)}`).voids
}
