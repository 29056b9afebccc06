/*
 * Gathers lists and totals for a range of days into one object, reading each part through the same
 * database handle. The debt setting is read first and steers both the debt lists and the debt
 * totals, so the two can't disagree. Parts that are called without the range, such as the
 * inventory, tell of the moment of reading and not of the period, so a report on past days can
 * change when it is opened again.
 */
import { getSettings } from '../../business/settings/record.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { type Db, get } from '../../db/sql.ts'
import { expensesByCategory } from '../../finance/summary.ts'
import { customerAccountSummaryV24 } from '../../sales/credit/accounts.ts'
import { lossTypes, lossValue } from '../../sales/figures/losses.ts'
import { type MethodMoney, moneyByMethod } from '../../sales/figures/methods.ts'
import { stockValue } from '../../sales/figures/stock.ts'
import { tradingFigures } from '../../sales/figures/trading.ts'
import { debtFigures, payables, receivables } from './debts.ts'
import {
  completedSales,
  priceVariances,
  productsSold,
  returnsTaken,
  salesTrend,
  shiftsStarted,
  staffFigures,
} from './sales.ts'
import { postedExpenses, supplierFxFigures, supplierFxSettlements, supplierPurchases } from './spending.ts'
import { adjustments, inventory, lowStock, movements, preparedMenuLines, stockVariances } from './stock.ts'

/** All that the reports page shows of some days, for every one of its tabs. */
export function periodReport(db: Db, range: DayRange) {
  // A business without settings counts as having debts switched off. The flag is also returned,
  // because the empty lists and zero totals that follow from it would otherwise look like a
  // business where nothing is owed.
  const debtsEnabled = getSettings(db)?.debtsEnabled ?? false
  return {
    from: range.from,
    to: range.to,
    debtsEnabled,
    customerAccounts: debtsEnabled ? customerAccountSummaryV24(db) : null,
    summary: summaryOf(db, range, debtsEnabled),
    byEmployee: staffFigures(db, range),
    products: productsSold(db, range),
    adjustments: adjustments(db, range),
    lowStock: lowStock(db),
    trend: salesTrend(db, range),
    sales: completedSales(db, range),
    inventory: inventory(db),
    movements: movements(db, range),
    expenses: postedExpenses(db, range),
    expenseByCategory: expensesByCategory(db, range),
    priceVariances: priceVariances(db, range),
    shifts: shiftsStarted(db, range),
    returns: returnsTaken(db, range),
    stockVariances: stockVariances(db, range),
    payments: moneyByMethod(db, range).map(underLastLabel),
    supplierPurchases: supplierPurchases(db, range),
    receivables: debtsEnabled ? receivables(db, range) : [],
    payables: debtsEnabled ? payables(db, range) : [],
    supplierFxSettlements: debtsEnabled ? supplierFxSettlements(db, range) : [],
    preparedMenu: preparedMenuLines(db, range),
    invoicesLeftOut: hasOtherInvoices(db, range),
  }
}

/** Whether tenders or customer orders were billed on these days. What another desktop billed of an order has no day here. */
function hasOtherInvoices(db: Db, range: DayRange): boolean {
  // The two placeholders belong to `issue_date` alone, with both days included; the other
  // conditions carry the range in their own text. A further placeholder must keep that order. The
  // last branch has no condition on days, so one order snapshot with an invoice makes the answer
  // true for every range. An absent or empty invoice list gives NULL there and doesn't count.
  const found = get(
    db,
    `SELECT 1 FROM tender_invoices WHERE ${onLocalDays('created_at', range)}
     UNION ALL SELECT 1 FROM customer_po_billing_invoices_v24 WHERE issue_date BETWEEN ? AND ?
     UNION ALL SELECT 1 FROM v2_tender_snapshots, json_each(payload_json, '$.invoices')
       WHERE ${onLocalDays("(value ->> 'created_at')", range)}
     UNION ALL SELECT 1 FROM v2_customer_order_snapshots WHERE payload_json ->> '$.commercial_invoices[0]' IS NOT NULL`,
    range.from,
    range.to,
  )
  // Whether a row came back is the answer; its value is always 1.
  return found !== undefined
}

function underLastLabel({ lastLabel, ...money }: MethodMoney) {
  // `label` comes after the spread, so it would win over a member of that name in the rest.
  return { ...money, label: lastLabel }
}

/**
 * Some figures go out under two names: `grossSales` equals `grossSalesWithTax`, and `sales` equals
 * `taxableNetSales`. Change both of a pair together.
 */
function summaryOf(db: Db, range: DayRange, debtsEnabled: boolean) {
  const trading = tradingFigures(db, range)
  // With debts switched off both sides are zeros, not undefined, so the members below need no
  // check.
  const { customers, suppliers } = debtFigures(db, range, debtsEnabled)
  // The supplier exchange figures are spread in whatever the debt setting is. Profit is taken over
  // ready-made: neither the loss value nor those figures are subtracted from it here.
  return {
    grossSalesWithTaxBeforeReturns: trading.soldWithTax,
    taxNetSalesBeforeReturns: trading.soldNet,
    salesTaxBeforeReturns: trading.soldTax,
    standardSales: trading.standardSales,
    priceVariance: trading.priceVariance,
    transactions: trading.transactions,
    refundsTotal: trading.refundsTotal,
    taxNetRefunds: trading.taxNetRefunds,
    taxRefunds: trading.taxRefunds,
    returns: trading.returns,
    itemsSold: trading.itemsSold,
    grossCogs: trading.grossCogs,
    returnedCogs: trading.returnedCogs,
    lossValue: lossValue(db, range, lossTypes),
    stockValue: stockValue(db),
    operatingExpenses: trading.operatingExpenses,
    positiveVariance: trading.positiveVariance,
    discountVariance: trading.discountVariance,
    creditSales: customers.opened,
    creditCollections: customers.payments,
    outstandingReceivables: customers.outstanding,
    overdueCreditAccounts: customers.overdue,
    supplierCreditPurchases: suppliers.opened,
    supplierPayments: suppliers.payments,
    outstandingPayables: suppliers.outstanding,
    overdueSupplierAccounts: suppliers.overdue,
    ...supplierFxFigures(db, range),
    grossSalesWithTax: trading.salesWithTax,
    grossSales: trading.salesWithTax,
    taxableNetSales: trading.netSales,
    sales: trading.netSales,
    salesTax: trading.salesTax,
    cogs: trading.cogs,
    grossProfit: trading.grossProfit,
    netOperatingProfit: trading.netOperatingProfit,
  }
}
