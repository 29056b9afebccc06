/** What a business report says of a period's money, most of it beside the period before. */
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { expensesByCategory } from '../../finance/summary.ts'
import { isCreditSale } from '../../sales/balance.ts'
import { cashDifferences, lossValue } from '../../sales/figures/losses.ts'
import { purchaseFigures } from '../../sales/figures/stock.ts'
import { labelOf, soldOn } from '../../sales/figures/sums.ts'
import { tradingFigures } from '../../sales/figures/trading.ts'
import { baseQuantity, linesSoldOn } from '../period/sales.ts'
import { percentChange } from '../periods.ts'
import { reportedLosses } from './stock.ts'

/**
 * Serves the current period and the one before alike, so a changed definition here moves both
 * sides of a comparison.
 */
export function periodFigures(db: Db, range: DayRange) {
  const trading = tradingFigures(db, range)
  // Both are kept because the net can hide trouble: 300 over and 300 short give a cashVariance of
  // 0 but a cashVarianceAbs of 600.
  const { shortages, overages } = cashDifferences(db, range)
  return {
    /** Before refunds, unlike the figure of this name on the dashboard and the reports page. */
    grossSales: trading.soldWithTax,
    grossSalesWithTax: trading.salesWithTax,
    salesTax: trading.salesTax,
    refunds: trading.refundsTotal,
    netSales: trading.netSales,
    transactions: trading.transactions,
    itemsSold: trading.itemsSold,
    cogs: trading.cogs,
    grossProfit: trading.grossProfit,
    operatingExpenses: trading.operatingExpenses,
    netOperatingProfit: trading.netOperatingProfit,
    priceVariance: trading.priceVariance,
    returns: trading.returns,
    purchases: purchaseFigures(db, range).stockPurchases,
    cashVariance: overages - shortages,
    cashVarianceAbs: overages + shortages,
    lossValue: lossValue(db, range, reportedLosses),
  }
}

/**
 * Runs the whole calculation for the earlier range, then keeps only the figures that are set
 * beside the current ones.
 */
export function comparedFigures(db: Db, before: DayRange) {
  const figures = periodFigures(db, before)
  const { netSales, grossProfit, operatingExpenses, netOperatingProfit, transactions, cashVariance } = figures
  return { netSales, grossProfit, operatingExpenses, netOperatingProfit, transactions, cashVariance }
}

export function topProducts(db: Db, range: DayRange, before: DayRange) {
  // The eight best are chosen by this range alone, and the earlier revenue is joined afterwards.
  // The left join keeps a product that sold nothing before, with 0. The order is stated again at
  // the end because a join needn't keep that of the inner query, and the name settles equal
  // revenues.
  const best = all<{ name: string; quantity: number; revenue: number; previousRevenue: number }>(
    db,
    `WITH best AS MATERIALIZED (
       SELECT i.product_id, MAX(i.product_name) AS name, SUM(${baseQuantity}) AS quantity, SUM(i.tax_net_total) AS revenue
       FROM ${linesSoldOn(range)} GROUP BY +i.product_id ORDER BY revenue DESC, name LIMIT 8)
     SELECT name, quantity, revenue, COALESCE(earned, 0) AS previousRevenue
     FROM best LEFT JOIN (SELECT i.product_id, SUM(i.tax_net_total) AS earned
       FROM ${linesSoldOn(before)} GROUP BY +i.product_id) USING (product_id)
     ORDER BY revenue DESC, name`,
  )
  return best.map((product) => ({ ...product, growth: percentChange(product.revenue, product.previousRevenue) }))
}

/**
 * Follows the categories of the current range: one that had expenses only in the earlier range
 * doesn't appear.
 */
export function expenseTrends(db: Db, range: DayRange, before: DayRange) {
  const earlier = new Map(expensesByCategory(db, before).map(({ category, amount }) => [category, amount]))
  return expensesByCategory(db, range)
    .slice(0, 8)
    .map(({ category, amount }) => {
      // A category that is new in this range has no entry in the map and is compared with 0.
      const previousAmount = earlier.get(category) ?? 0
      return { name: category, amount, previousAmount, growth: percentChange(amount, previousAmount) }
    })
}

/**
 * What came in, under the sale's own label: a split payment is one row, and no refund is taken off. A credit sale
 * counts only by what was paid on it.
 */
export function moneyByLabel(db: Db, range: DayRange, debtsEnabled: boolean): { label: string; amount: number }[] {
  // A cash sale of 10,000 and a credit sale of 50,000 with 20,000 paid on it in the range give
  // 30,000. A payment counts on its own day, even if the sale is older. UNION ALL is needed, as a
  // plain UNION would merge two sales of the same label and amount. The one parameter is
  // debtsEnabled: when false, it shuts out the whole second half.
  return all(
    db,
    `SELECT label, SUM(amount) AS amount FROM (
       SELECT ${labelOf('s.payment_method')} AS label, s.total AS amount FROM sales s
         WHERE ${soldOn(range)} AND NOT ${isCreditSale('s')}
       UNION ALL
       SELECT ${labelOf('p.payment_method')}, p.amount FROM customer_credit_payments p
         WHERE ? AND ${onLocalDays('p.created_at', range)})
     GROUP BY label ORDER BY 2 DESC, label`,
    debtsEnabled,
  )
}
