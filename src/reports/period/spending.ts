/** The lists of a period's report that tell of money going out. */
import type { ExchangeRateSource } from '../../business/money/snapshots.ts'
import type { PaymentMethodCode } from '../../business/paymentMethods.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { labelOf, sums } from '../../sales/figures/sums.ts'
import { nameOf } from './sales.ts'

/**
 * Each field is an alias in the SELECT of postedExpenses. TypeScript does not look inside the SQL
 * text, so a field and its alias have to be renamed together.
 */
interface ExpenseRow {
  readonly expenseDate: string
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly description: string | null
  readonly category: string
  readonly recordedBy: string
  readonly createdAt: string
}

/**
 * Picks by expense_date, the day written on the expense, not by created_at: one dated the 30th but
 * entered on the 2nd belongs to the 30th. BETWEEN takes in both ends, so equal `from` and `to`
 * give that one day.
 */
export function postedExpenses(db: Db, { from, to }: DayRange): ExpenseRow[] {
  return all(
    db,
    `SELECT e.expense_date AS expenseDate, e.amount, e.payment_method AS paymentMethod,
       ${labelOf('e.payment_method')} AS paymentMethodLabel, e.reference, e.description, c.name AS category,
       ${nameOf('e.recorded_by')} AS recordedBy, e.created_at AS createdAt
     FROM expenses e CROSS JOIN expense_categories c ON c.id = e.category_id
     WHERE e.status = 'posted' AND e.expense_date BETWEEN ? AND ? ORDER BY e.expense_date DESC, e.id DESC`,
    from,
    to,
  )
}

interface Delivery {
  readonly receiptNumber: string
  /**
   * Never null: a missing or empty snapshot name is read as '—', while a missing supplierReference
   * stays null.
   */
  readonly supplier: string
  readonly supplierReference: string | null
}

/** Its columns, of `stock_receipts r`. */
export const delivery = `r.receipt_number AS receiptNumber, COALESCE(NULLIF(r.supplier_name_snapshot, ''), '—') AS supplier,
  r.supplier_reference AS supplierReference`

interface SupplierPurchaseRow extends Delivery {
  readonly createdAt: string
  readonly totalPurchaseValue: number
  readonly paymentStatus: 'paid' | 'credit'
  readonly paymentMethodLabel: string | null
  readonly receivedBy: string
  /** The number of its lines. */
  readonly items: number
}

/**
 * One row per receipt, the highest id first. The lines are counted in a subquery instead of a
 * join, so a receipt without lines stays in the list with 0 and no total is repeated. The plus
 * before r.id leaves its value as it is, but keeps SQLite from walking the table in id order to
 * save the sort, so that it can choose the rows by their date.
 */
export function supplierPurchases(db: Db, range: DayRange): SupplierPurchaseRow[] {
  return all(
    db,
    `SELECT ${delivery}, r.created_at AS createdAt, r.total_purchase_value AS totalPurchaseValue,
       r.payment_status AS paymentStatus, ${labelOf('r.payment_method')} AS paymentMethodLabel,
       ${nameOf('r.received_by')} AS receivedBy, (SELECT COUNT(*) FROM stock_receipt_items WHERE receipt_id = r.id) AS items
     FROM stock_receipts r WHERE ${onLocalDays('r.created_at', range)} ORDER BY +r.id DESC`,
  )
}

/** What follows a JOIN to read, under the name, how an amount was valued on its day. */
export const moneyOf = (name: string, ownerType: string, ownerId: string, component: string) =>
  `transaction_money_snapshots ${name} ON ${name}.owner_type = '${ownerType}'
   AND ${name}.owner_id = CAST(${ownerId} AS TEXT) AND ${name}.component_key = '${component}'`

/** The payments `p` to suppliers, each with its valuation `money`. */
export const valuedPayments = `supplier_credit_payments p
  CROSS JOIN ${moneyOf('money', 'supplier_credit_payment', 'p.id', 'payment')}`

/** What a payment really cost, less the debt that it settled: above zero is a loss. */
export const fxDifference = '(money.base_amount_minor - p.amount)'

/**
 * Loss and gain are split from one difference, payment by payment. A debt of 10000 settled for
 * 10250 gives 250: loss 250, gain 0. One of 5000 settled for 4900 gives -100: loss 0, gain 100.
 * Together the difference is 150, the loss less the gain. A comparison is 1 or 0 in SQLite, so its
 * sum counts the payments that made a difference; a foreign payment without one is listed by
 * supplierFxSettlements but not counted here.
 */
export function supplierFxFigures(db: Db, range: DayRange) {
  return sums(
    db,
    {
      supplierFxLoss: `MAX(${fxDifference}, 0)`,
      supplierFxGain: `MAX(-${fxDifference}, 0)`,
      supplierFxDifference: fxDifference,
      supplierFxSettlements: `${fxDifference} <> 0`,
    },
    `${valuedPayments} WHERE ${onLocalDays('p.created_at', range)}`,
  )
}

interface FxSettlementRow extends Delivery {
  readonly paymentId: number
  readonly createdAt: string
  readonly receiptId: number
  /**
   * Differs from baseCurrency in every row, as the query leaves out payments made in the base
   * currency.
   */
  readonly paymentCurrency: string
  readonly paymentOriginalAmountMinor: number
  readonly paymentOriginalPrecision: number
  readonly paymentExchangeRateScaled: number
  readonly paymentExchangeRateScale: number
  readonly baseCurrency: string
  readonly actualBaseAmount: number
  readonly payableReduction: number
  readonly fxDifference: number
  readonly rateEffectiveAt: string
  readonly rateSource: ExchangeRateSource
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly note: string | null
}

/** The payments in a foreign currency, also those that made no difference. */
export function supplierFxSettlements(db: Db, range: DayRange): FxSettlementRow[] {
  // The payment's day decides, not the delivery's: a debt of last month that is paid today is
  // listed today. The joins demand a match, so a payment without its valuation or its receipt
  // gives no row.
  return all(
    db,
    `SELECT p.id AS paymentId, p.created_at AS createdAt, r.id AS receiptId, ${delivery},
       money.original_currency AS paymentCurrency, money.original_amount_minor AS paymentOriginalAmountMinor,
       money.original_precision AS paymentOriginalPrecision, money.exchange_rate_scaled AS paymentExchangeRateScaled,
       money.exchange_rate_scale AS paymentExchangeRateScale, money.base_currency AS baseCurrency,
       money.base_amount_minor AS actualBaseAmount, p.amount AS payableReduction, ${fxDifference} AS fxDifference,
       money.rate_effective_at AS rateEffectiveAt, money.rate_source AS rateSource,
       ${labelOf('p.payment_method')} AS paymentMethodLabel, p.reference, p.note
     FROM ${valuedPayments} CROSS JOIN stock_receipts r ON r.id = p.receipt_id
     WHERE ${onLocalDays('p.created_at', range)} AND money.original_currency <> money.base_currency
     ORDER BY p.created_at DESC, p.id DESC`,
  )
}
