/** Nothing here is learned or estimated: every rule holds recorded figures against a fixed threshold. */
import { now } from '../../db/clock.ts'
import type { ReportFigures } from '../data/figures.ts'
import type { StockAlert } from '../data/stock.ts'
import { oneDecimal, percent, quantity, reportMoney } from '../format.ts'
import { percentChange } from '../periods.ts'
import { type BusinessInsight, type Finding, insightOf, mostUrgent } from './insight.ts'

/**
 * A rule that finds nothing returns undefined, and one that finds several things returns an array;
 * buildBusinessInsightsV24 flattens both. The money function already carries the currency of the
 * report.
 */
type Rule = (data: ReportFigures, money: (amount: number) => string) => Finding | Finding[] | undefined

/**
 * Text for the reader, shared by the rules for expenses and sales growth. Changing it changes no
 * result: the figures come from the expense trends and from percentChange.
 */
const growthFormula = 'growth_percent = (current - comparable_previous) / abs(comparable_previous) * 100'

/**
 * The sign of the stock picks the type, while the severity follows the status of the alert:
 * whatever is not 'low' is critical. So a stock_cover finding can be critical too.
 */
function stockFinding({ name, sku, unit, stock, threshold, avgDailyUsage, daysCover, status }: StockAlert): Finding {
  const known = daysCover !== null
  // A cover of 6 days takes the summary that names the days; 20 days, or null, takes the one that
  // names the threshold. That is why a null cover may be shown as 0: its text has no place for it.
  // Negative stock has one summary, and insightOf falls back to it in either case.
  return {
    type: stock < 0 ? 'negative_stock' : stock === 0 ? 'finished_stock' : 'stock_cover',
    severity: status === 'low' ? 'warning' : 'critical',
    subject: sku || name,
    confidence: known ? 'high' : 'medium',
    workflow: 'inventory',
    // Goods that last longer than two weeks are listed for their threshold alone.
    otherwise: !known || daysCover > 14,
    shown: {
      product: name,
      unit,
      stock: quantity(stock),
      threshold: quantity(threshold),
      cover: oneDecimal(daysCover ?? 0),
    },
    evidence: {
      product: name,
      sku,
      stock,
      unit,
      reorder_threshold: threshold,
      average_daily_usage_14d: avgDailyUsage,
      days_cover: daysCover,
    },
    calculation: known
      ? 'days_cover = current_stock / average_daily_usage_14d'
      : 'current_stock <= configured_reorder_threshold',
  }
}

/**
 * The keys are labels for the reader, since the rules are run through Object.values. Their order
 * hardly matters either, because mostUrgent sorts the results by severity, workflow and id.
 */
const rules: Readonly<Record<string, Rule>> = {
  // The cut to eight comes before any ranking, so the order in which the alerts arrive decides
  // which are considered at all.
  lowStock: ({ stockAlerts }) => stockAlerts.slice(0, 8).map(stockFinding),

  // Takes the first product as it comes and tests no threshold of its own; the list must arrive
  // already filtered and sorted. An empty list leaves slowest undefined and gives no finding.
  slowMover({ slowProducts: [slowest] }) {
    if (!slowest) return
    const { name, sku, unit, stock, sold28d, lastSaleAt } = slowest
    return {
      type: 'slow_mover',
      severity: 'info',
      subject: sku || name,
      days: 2,
      workflow: 'inventory',
      shown: { product: name, unit, stock: quantity(stock), sold: quantity(sold28d) },
      evidence: {
        product: name,
        sku,
        current_stock: stock,
        unit,
        quantity_sold_28d: sold28d,
        last_sale_at: lastSaleAt,
      },
      calculation: 'slow_mover = current_stock > 0 and recorded quantity sold in trailing 28 days <= 1',
    }
  },

  dearerPurchase({ supplierPriceChanges }, money) {
    // The first rise of 10 percent or more wins, so several rises give one finding and the order
    // of the list decides which. Exactly 10 counts, 9.9 does not.
    const rise = supplierPriceChanges.find(({ changePercent }) => changePercent >= 10)
    if (!rise) return
    const { product, supplier, previousCost, currentCost, changePercent } = rise
    // Product and supplier together form the subject, so that the same goods from two suppliers
    // get different ids.
    return {
      type: 'supplier_price_increase',
      severity: 'warning',
      subject: `${product}-${supplier}`,
      days: 2,
      workflow: 'reports',
      shown: {
        product,
        'previous cost': money(previousCost),
        'current cost': money(currentCost),
        change: percent(changePercent),
      },
      evidence: {
        product,
        supplier,
        previous_unit_cost: previousCost,
        current_unit_cost: currentCost,
        change_percent: changePercent,
        changed_at: rise.changedAt,
      },
      calculation:
        'change_percent = (current_recorded_purchase_cost - previous_recorded_purchase_cost) / previous_recorded_purchase_cost * 100',
    }
  },

  cashFlow({ recordedInflows: inflows, recordedOutflows: outflows }, money) {
    const gap = outflows - inflows
    // The floor of 1,000 holds up to inflows of 10,000; above that a tenth of the inflows counts.
    // With inflows of 50,000 the limit is 5,000: outflows of 54,000 stay silent, 55,000 give a
    // warning.
    if (gap < Math.max(1000, inflows / 10)) return
    return {
      type: 'cash_flow_pressure',
      severity: 'warning',
      confidence: 'medium',
      workflow: 'finance',
      shown: { inflows: money(inflows), outflows: money(outflows) },
      evidence: { recorded_inflows: inflows, recorded_outflows: outflows, gap },
      calculation:
        'pressure_gap = recorded operational outflows - recorded operational inflows; alert when gap >= max(1,000, 10% of recorded inflows)',
    }
  },

  tills({ cashVariance, cashTolerance }, money) {
    // Missing and surplus cash count alike, and a variance equal to the tolerance passes. The
    // evidence keeps the sign, which tells the two apart.
    if (Math.abs(cashVariance) <= cashTolerance) return
    return {
      type: 'cash_variance',
      severity: 'critical',
      workflow: 'control',
      shown: { variance: money(cashVariance), tolerance: money(cashTolerance) },
      evidence: { cash_variance: cashVariance, tolerance: cashTolerance },
      calculation: 'abs(cash_variance) > configured_tolerance',
    }
  },

  // With debts switched off, the figures of this rule and the next two are empty.
  receivables({ outstandingReceivables: outstanding, overdueReceivables: overdue, ...data }, money) {
    if (outstanding <= 0) return
    // Overdue is a number of accounts here, not an amount. One overdue account is enough to change
    // both the type, and with it the texts, and the severity.
    return {
      type: overdue > 0 ? 'overdue_receivables' : 'receivables',
      severity: overdue > 0 ? 'critical' : 'warning',
      workflow: 'control',
      shown: { outstanding: money(outstanding), 'overdue count': overdue },
      evidence: {
        outstanding,
        overdue_accounts: overdue,
        credit_sales_period: data.creditSales,
        collections_period: data.creditCollections,
      },
      calculation: 'outstanding = credit_sales - collections - credited_returns',
    }
  },

  debtor({ customerCreditFocus }, money) {
    if (!customerCreditFocus) return
    // Unlike in the receivables rule, overdue is an amount of money here and is formatted as such.
    // The account id serves as the subject, so customers who share a name keep separate insights.
    const { accountId, customerName: customer, openDebts, outstanding, overdue } = customerCreditFocus
    return {
      type: 'customer_multi_debt',
      severity: 'warning',
      subject: accountId,
      confidence: 'medium',
      workflow: 'control',
      shown: { customer, 'open debts': openDebts, outstanding: money(outstanding), overdue: money(overdue) },
      evidence: { customer, open_debts: openDebts, outstanding, overdue },
      calculation:
        'sum of completed POS credit sales minus collected payments and credited returns, by strict customer name and phone',
    }
  },

  payables({ outstandingPayables: outstanding, overduePayables: overdue, ...data }, money) {
    if (outstanding <= 0) return
    // Mirrors the receivables rule for suppliers: a count of overdue accounts above zero makes it
    // critical, otherwise the open balance is a warning.
    return {
      type: overdue > 0 ? 'overdue_payables' : 'payables',
      severity: overdue > 0 ? 'critical' : 'warning',
      workflow: 'control',
      shown: { outstanding: money(outstanding), 'overdue count': overdue },
      evidence: {
        outstanding,
        overdue_accounts: overdue,
        credit_purchases_period: data.supplierCreditPurchases,
        payments_period: data.supplierPayments,
      },
      calculation: 'outstanding = credit_purchases - supplier_payments',
    }
  },

  expenses({ expenseTrends }, money) {
    // All three conditions must hold for one category, and the first that meets them is reported.
    // A rise from 1,000 to 1,300 is 30 percent and counts; one from 300 to 900 is steeper but
    // stays below the minimum amount. A category without earlier expenses has no base to compare
    // with.
    const spike = expenseTrends.find((one) => one.previousAmount > 0 && one.growth >= 30 && one.amount >= 1000)
    if (!spike) return
    const { name: category, amount, previousAmount, growth } = spike
    return {
      type: 'expense_spike',
      severity: 'warning',
      subject: category,
      workflow: 'finance',
      shown: { category, growth: percent(growth), amount: money(amount), 'previous amount': money(previousAmount) },
      evidence: { category, current_amount: amount, previous_amount: previousAmount, growth_percent: growth },
      calculation: growthFormula,
    }
  },

  margin({ netSales, grossProfit, previous }) {
    // A period without sales has no margin: else every morning would begin with a warning.
    if (netSales <= 0 || previous.netSales <= 0) return
    const margin = (grossProfit / netSales) * 100
    const before = (previous.grossProfit / previous.netSales) * 100
    // The drop is measured in percentage points, not as a share of the old margin. A gross profit
    // of 2,400 on net sales of 10,000 gives 24; against 30 before, the limit is 25, so it warns. A
    // drop of exactly 5 points does not.
    if (margin >= before - 5) return
    return {
      type: 'margin_drift',
      severity: 'warning',
      workflow: 'reports',
      shown: { 'current margin': oneDecimal(margin), 'previous margin': oneDecimal(before) },
      evidence: {
        current_margin_percent: margin,
        previous_margin_percent: before,
        current_net_sales: netSales,
        current_gross_profit: grossProfit,
      },
      calculation: 'gross_margin = gross_profit / net_sales * 100',
    }
  },

  refunds({ grossSales, refunds }) {
    // Without gross sales the ratio is set to 0, which avoids a division by zero and keeps the
    // rule silent. Refunds of 500 on sales of 10,000 give 5 and are reported.
    const ratio = grossSales > 0 ? (refunds / grossSales) * 100 : 0
    if (ratio < 5) return
    return {
      type: 'refund_pressure',
      severity: 'warning',
      workflow: 'control',
      shown: { ratio: oneDecimal(ratio) },
      evidence: { gross_sales: grossSales, refunds, refund_ratio_percent: ratio },
      calculation: 'refund_ratio = refunds / gross_sales * 100',
    }
  },

  losses({ lossValue }, money) {
    // There is no minimum here: any recorded loss above zero gives a warning.
    if (lossValue <= 0) return
    return {
      type: 'recorded_stock_loss',
      severity: 'warning',
      workflow: 'inventory',
      shown: { 'loss value': money(lossValue) },
      evidence: { recorded_loss_value: lossValue },
      calculation: 'sum(abs(quantity_delta) * recorded_or_product_unit_cost) for DAMAGE/LOST/EXPIRED',
    }
  },

  growth({ netSales, previous }, money) {
    const growth = percentChange(netSales, previous.netSales)
    // The test on the earlier sales discards a growth figure that has no positive base. From
    // 10,000 to 11,000 is 10 percent and just counts.
    if (previous.netSales <= 0 || growth < 10) return
    return {
      type: 'sales_growth',
      severity: 'positive',
      workflow: 'inventory',
      shown: { growth: percent(growth), 'net sales': money(netSales), 'previous net sales': money(previous.netSales) },
      evidence: { current_net_sales: netSales, previous_net_sales: previous.netSales, growth_percent: growth },
      calculation: growthFormula,
    }
  },

  fastMover({ topProducts: [best] }, money) {
    // The second test keeps out a leading product that brought in no revenue, as when nothing was
    // really sold.
    if (!best || best.revenue <= 0) return
    return {
      type: 'fast_mover',
      severity: 'positive',
      subject: best.name,
      workflow: 'inventory',
      shown: { product: best.name, quantity: quantity(best.quantity), revenue: money(best.revenue) },
      evidence: { product: best.name, quantity: best.quantity, revenue: best.revenue, growth_percent: best.growth },
      calculation: 'rank products by recorded sales revenue in the source period',
    }
  },
}

export function buildBusinessInsightsV24(data: ReportFigures): BusinessInsight[] {
  // The clock is read once, so that all insights of one report share their creation time and their
  // expiry differs by whole days alone.
  const at = now()
  const money = (amount: number) => reportMoney(amount, data.currency)
  const findings = Object.values(rules).flatMap((rule) => rule(data, money) ?? [])
  // The findings become insights before they are ranked, because mostUrgent sorts by the finished
  // id and by the workflow of the first action.
  return mostUrgent(findings.map((finding) => insightOf(finding, data.language, data.period, at)))
}
