/*
 * Joins trading figures, expenses per category and tender payments of one range into a single
 * report. Most members are copied from the trading figures, some under another name: netSales
 * becomes revenue.
 */
import type { DayRange } from '../db/localDay.ts'
import { all, type Db } from '../db/sql.ts'
import { tradingFigures } from '../sales/figures/trading.ts'
import { tenderPaymentSummaryV24 } from '../tenders/billing/payments.ts'

/** Profit and loss of some days. It only reads, and needs nothing but the connection that it is given. */
export function financeSummary(db: Db, range: DayRange) {
  // Read once, so the copied members all come from the same result; the two lists below query the
  // same range separately.
  const figures = tradingFigures(db, range)
  return {
    from: range.from,
    to: range.to,
    grossRevenueWithTax: figures.salesWithTax,
    taxNetRevenue: figures.soldNet,
    salesTax: figures.salesTax,
    standardRevenue: figures.standardSales,
    priceVariance: figures.priceVariance,
    transactions: figures.transactions,
    refundsTotal: figures.refundsTotal,
    taxNetRefunds: figures.taxNetRefunds,
    taxRefunds: figures.taxRefunds,
    returnCount: figures.returns,
    grossCogs: figures.grossCogs,
    positiveVariance: figures.positiveVariance,
    discountVariance: figures.discountVariance,
    returnedCogs: figures.returnedCogs,
    operatingExpenses: figures.operatingExpenses,
    revenue: figures.netSales,
    cogs: figures.cogs,
    grossProfit: figures.grossProfit,
    netOperatingProfit: figures.netOperatingProfit,
    byCategory: expensesByCategory(db, range),
    tenderPayments: tenderPaymentSummaryV24(db, range),
  }
}

/** Largest first. */
export function expensesByCategory(db: Db, { from, to }: DayRange): { category: string; amount: number }[] {
  // Both end days count, so equal ends give one day. Posted expenses of 300 and 200 in one
  // category give 500, and other statuses add nothing. Grouping by id keeps categories of the same
  // name apart.
  return all(
    db,
    `SELECT c.name AS category, SUM(e.amount) AS amount
     FROM expenses e CROSS JOIN expense_categories c ON c.id = e.category_id
     WHERE e.status = 'posted' AND e.expense_date BETWEEN ? AND ? GROUP BY c.id ORDER BY 2 DESC`,
    from,
    to,
  )
}
