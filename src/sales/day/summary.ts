import { type DayRange, oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db, value } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { payableFigures, receivableFigures } from '../figures/debts.ts'
import { lossTypes, lossValue, stockVarianceValue } from '../figures/losses.ts'
import {
  amountBy,
  expensesByMethod,
  methodsAmong,
  moneyByMethod,
  supplierPaymentsByMethod,
} from '../figures/methods.ts'
import { sellerFigures } from '../figures/sellers.ts'
import { purchaseFigures, stockValue } from '../figures/stock.ts'
import { sums } from '../figures/sums.ts'
import { tradingFigures, voidCount } from '../figures/trading.ts'
import { type ShiftMoneySummary, shiftMoneySummary } from '../shifts.ts'

export type BusinessDaySummary = ReturnType<typeof businessDaySummary>

/** One local day, as a closing freezes it. Old closings and other devices hold these fields: their names stay. */
export function businessDaySummary(db: Db, businessDate: string) {
  const day = oneDay(businessDate)
  const trading = tradingFigures(db, day)
  const receivables = receivableFigures(db, day)
  const payables = payableFigures(db, day)
  const purchases = purchaseFigures(db, day)
  const money = moneyOf(db, day)
  const shifts = shiftsStartedOn(db, day)
  const closedShifts = shifts.filter(({ status }) => status === 'closed')
  const ofTills = (figure: (shift: ShiftMoneySummary) => number) => sumOf(closedShifts, figure)
  return {
    businessDate,
    grossRevenue: trading.salesWithTax,
    grossRevenueWithTax: trading.salesWithTax,
    refundsTotal: trading.refundsTotal,
    revenue: trading.netSales,
    salesTax: trading.salesTax,
    taxRefunds: trading.taxRefunds,
    cogs: trading.cogs,
    grossProfit: trading.grossProfit,
    operatingExpenses: trading.operatingExpenses,
    netOperatingProfit: trading.netOperatingProfit,
    priceVariance: trading.priceVariance,
    transactions: trading.transactions,
    returnCount: trading.returns,
    voids: voidCount(db, day),
    lossesTotal: Math.round(lossValue(db, day, lossTypes)),
    stockVarianceValue: Math.round(stockVarianceValue(db, day)),
    cashExpected: ofTills(({ expectedCash }) => expectedCash),
    cashCounted: ofTills(({ countedCash, expectedCash }) => countedCash ?? expectedCash),
    cashVariance: ofTills(({ variance }) => variance ?? 0),
    cashOutsideShifts: closedShifts.length > 0 || isTillClosedOn(db, day) ? cashOutsideShifts(db, day) : [],
    openSinceEarlier: openSinceBefore(db, businessDate),
    tillsElsewhere: differencesElsewhere(db, day),
    openShifts: shifts.length - closedShifts.length,
    pendingCounts: pendingCounts(db, day),
    paymentBreakdown: money.received,
    shiftSummaries: closedShifts,
    creditSalesCreated: receivables.opened,
    creditCollections: receivables.payments,
    outstandingReceivables: receivables.outstanding,
    outstandingCreditAccounts: receivables.open,
    overdueReceivables: receivables.overdue,
    stockPurchases: purchases.stockPurchases,
    paidSupplierPurchases: purchases.paidSupplierPurchases,
    supplierCreditPurchases: payables.opened,
    supplierDebtPayments: payables.payments,
    outstandingPayables: payables.outstanding,
    outstandingPayableAccounts: payables.open,
    overduePayables: payables.overdue,
    ingredientPurchases: purchases.ingredientPurchases,
    retailPurchases: purchases.retailPurchases,
    closingStockValue: Math.round(stockValue(db)),
    supplierPaymentBreakdown: money.toSuppliers,
    cashFlowBreakdown: money.flow,
    employeeAccountability: accountability(db, day),
  }
}

/** A till that is open past midnight belongs to the day on which it was opened. */
function shiftsStartedOn(db: Db, day: DayRange): ShiftMoneySummary[] {
  const shifts = all<{ id: number }>(db, `SELECT id FROM shifts WHERE ${onLocalDays('started_at', day)} ORDER BY +id`)
  return shifts.map(({ id }) => shiftMoneySummary(db, id))
}

/** Whose till took this day's cash, too, and is still to be counted. */
function openSinceBefore(db: Db, businessDate: string): string[] {
  return all<{ name: string }>(
    db,
    `SELECT u.full_name AS name FROM shifts s JOIN users u ON u.id = s.user_id
     WHERE s.status = 'open' AND NOT ${onLocalDays('s.started_at', { from: businessDate })} ORDER BY s.started_at`,
  ).map(({ name }) => name)
}

/**
 * The tills of other computers that were counted with a difference. None has a shift here. After a restore, this
 * computer's own come back from the cloud, too, and may have been counted again since.
 */
function differencesElsewhere(db: Db, day: DayRange): { readonly employee: string; readonly amount: number }[] {
  return all(
    db,
    `SELECT COALESCE(u.full_name, 'Remote staff (unresolved)') AS employee,
       CAST(s.payload_json ->> '$.variance' AS INTEGER) AS amount
     FROM v2_remote_shift_summaries s
       LEFT JOIN sync_entity_map staff ON staff.entity_type = 'staff' AND staff.global_id = s.actor_id
       LEFT JOIN users u ON u.id = CAST(staff.local_id AS INTEGER)
     WHERE amount <> 0 AND ${onLocalDays("(s.payload_json ->> '$.started_at')", day)}
       AND NOT EXISTS (SELECT 1 FROM v2_remote_event_provenance p
         WHERE p.entity_type = 'shift_summary' AND p.entity_id = s.entity_id AND p.device_id = ?)
     ORDER BY s.occurred_at`,
    identity(db).deviceId,
  )
}

/** It may have stood open since the day before. */
const isTillClosedOn = (db: Db, day: DayRange) =>
  value(db, `SELECT 1 FROM shifts WHERE ${onLocalDays('ended_at', day)}`) !== undefined

/**
 * Cash that staff took without a shift, so that no count covers it. What arrived from another computer is left out: its
 * shift isn't known here. Payments of debts are among these, too.
 */
function cashOutsideShifts(db: Db, day: DayRange): { readonly employee: string; readonly amount: number }[] {
  return all(
    db,
    `SELECT u.full_name AS employee, SUM(p.amount) AS amount
     FROM sale_payments p CROSS JOIN sales s ON s.id = p.sale_id CROSS JOIN users u ON u.id = p.received_by
     WHERE ${onLocalDays('p.created_at', day)} AND p.payment_method = 'cash' AND p.shift_id IS NULL
       AND p.source_key NOT LIKE 'sync:%' AND s.status = 'completed' AND u.role <> 'owner'
     GROUP BY u.id ORDER BY amount DESC`,
  )
}

function pendingCounts(db: Db, day: DayRange): number {
  const waiting = `status = 'submitted' AND cancelled_at IS NULL AND ${onLocalDays('created_at', day)}`
  return sums(db, { counts: '1' }, `stock_counts WHERE ${waiting}`).counts
}

function moneyOf(db: Db, day: DayRange) {
  const received = moneyByMethod(db, day)
    .filter(({ gross, refunds }) => gross > 0 || refunds > 0)
    .map(({ method, label, gross, refunds, net }) => ({ method, label, gross, refunds, net }))
  const fromSales = received.map(({ method, label, net }) => ({ method, label, amount: net }))
  const toSuppliers = supplierPaymentsByMethod(db, day)
  const expenses = expensesByMethod(db, day)
  const flow = methodsAmong([...fromSales, ...toSuppliers, ...expenses]).map(({ method, label }) => {
    const salesNet = amountBy(method, fromSales)
    const supplierPayments = amountBy(method, toSuppliers)
    const operatingExpensePayments = amountBy(method, expenses)
    const netMovement = salesNet - supplierPayments - operatingExpensePayments
    return { method, label, salesNet, supplierPayments, operatingExpensePayments, netMovement }
  })
  return { received, toSuppliers, flow }
}

/**
 * The salespeople who have anything to answer for, also one who has another role by now. A refund counts against whoever
 * made the sale.
 */
function accountability(db: Db, day: DayRange) {
  return sellerFigures(db, day)
    .filter(({ role }) => role !== 'owner')
    .map(({ fullName, transactions, sales, priceVariance, refundsOfOwnSales, cashShortage, cashOverage }) => ({
      employee: fullName,
      transactions,
      sales,
      priceVariance,
      refunds: refundsOfOwnSales,
      cashShortage,
      cashOverage,
    }))
    .filter((row) => row.transactions || row.refunds || row.cashShortage || row.cashOverage)
}
