/** The debts in both directions that are open, or were touched in a period. */
import type { ExchangeRateSource } from '../../business/money/snapshots.ts'
import { localDateIso } from '../../db/clock.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { adjustedSql, isCreditSale, outstandingSql, paidSql } from '../../sales/balance.ts'
import { type DebtFigures, payableFigures, receivableFigures } from '../../sales/figures/debts.ts'
import { payablePosition } from '../../stock/payablePosition.ts'
import { nameOf } from './sales.ts'
import { delivery, fxDifference, moneyOf, valuedPayments } from './spending.ts'

const noDebts: DebtFigures = { opened: 0, payments: 0, outstanding: 0, open: 0, overdue: 0 }

/** What customers owe and what is owed to suppliers. A business that has debts switched off reports none. */
export function debtFigures(db: Db, range: DayRange, debtsEnabled: boolean) {
  return {
    customers: debtsEnabled ? receivableFigures(db, range) : noDebts,
    suppliers: debtsEnabled ? payableFigures(db, range) : noDebts,
  }
}

interface Debt {
  readonly createdAt: string
  readonly dueDate: string | null
  readonly originalAmount: number
  readonly paid: number
  readonly outstanding: number
  readonly periodPayments: number
}

const ALL = -1

/** The overdue first, then those without a due date, then by that date; today is the first parameter. */
const urgency = "COALESCE(owed > 0 AND due <> '' AND due < ?1, 0) DESC, due, debt DESC"
const urgentFirst = `ORDER BY ${urgency}`

/**
 * Chooses the debts before anything more is read of them. `debts` gives each one's id as `debt`, with `due` and `owed`;
 * `touched` the ids that are listed although settled. The most that are wanted is the second parameter; a settled one
 * takes no place that an open one needs.
 */
const chosenAmong = (debts: string, touched: readonly string[]) =>
  `WITH every AS MATERIALIZED (${debts}),
     chosen AS (SELECT * FROM every WHERE owed > 0 OR debt IN (${touched.join(' UNION ALL ')})
       ORDER BY owed > 0 DESC, ${urgency} LIMIT ?2)`

interface ReceivableRow extends Debt {
  readonly saleId: number
  readonly saleNumber: string
  readonly customerName: string
  readonly customerPhone: string | null
  readonly salesperson: string
  /** What returns took off the debt. */
  readonly adjusted: number
}

/** `returned` also lists a sale that nothing but a return touched. */
export function receivables(db: Db, range: DayRange, { most = ALL, returned = true } = {}): ReceivableRow[] {
  const inPeriod = onLocalDays('created_at', range)
  const chosen = chosenAmong(
    `SELECT s.id AS debt, s.credit_due_date AS due, ${outstandingSql('s')} AS owed
     FROM sales s WHERE ${isCreditSale('s')} AND +s.status = 'completed'`,
    [
      `SELECT id FROM sales WHERE ${inPeriod}`,
      `SELECT sale_id FROM customer_credit_payments WHERE ${inPeriod}`,
      ...(returned ? [`SELECT sale_id FROM sale_returns WHERE ${inPeriod} AND credit_adjustment_amount > 0`] : []),
    ],
  )
  return all(
    db,
    `${chosen}
     SELECT s.id AS saleId, s.sale_number AS saleNumber, s.created_at AS createdAt,
       s.credit_customer_name AS customerName, s.credit_customer_phone AS customerPhone, due AS dueDate,
       s.total AS originalAmount, ${nameOf('s.salesperson_id')} AS salesperson, ${paidSql('s')} AS paid,
       ${adjustedSql('s')} AS adjusted, owed AS outstanding,
       (SELECT TOTAL(amount) FROM customer_credit_payments WHERE sale_id = s.id AND ${inPeriod}) AS periodPayments
     FROM chosen CROSS JOIN sales s ON s.id = debt ${urgentFirst}`,
    localDateIso(),
    most,
  )
}

/** The members about the invoice are empty for a delivery from before amounts were kept with their currency. */
interface PayableRow extends Debt {
  readonly receiptId: number
  readonly receiptNumber: string
  readonly supplier: string
  readonly supplierReference: string | null
  readonly receivedBy: string
  readonly invoiceCurrency: string | null
  readonly invoiceOriginalAmountMinor: number | null
  readonly invoiceOriginalPrecision: number | null
  readonly invoiceExchangeRateScaled: number | null
  readonly invoiceExchangeRateScale: number | null
  readonly invoiceBaseCurrency: string | null
  readonly invoiceBaseAmountMinor: number | null
  readonly invoiceRateEffectiveAt: string | null
  readonly invoiceRateSource: ExchangeRateSource | null
  readonly periodFxDifference: number
  readonly periodActualBasePayments: number
}

export function payables(db: Db, range: DayRange, { most = ALL } = {}): PayableRow[] {
  const inPeriod = onLocalDays('p.created_at', range)
  const { paid, outstanding } = payablePosition('r')
  const chosen = chosenAmong(
    `SELECT r.id AS debt, r.credit_due_date AS due, ${outstanding} AS owed FROM stock_receipts r WHERE r.credit_opened = 1`,
    [
      `SELECT id FROM stock_receipts WHERE ${onLocalDays('created_at', range)}`,
      `SELECT receipt_id FROM supplier_credit_payments p WHERE ${inPeriod}`,
    ],
  )
  const ofPayments = (term: string, payments: string) =>
    `(SELECT TOTAL(${term}) FROM ${payments} WHERE p.receipt_id = r.id AND ${inPeriod})`
  return all(
    db,
    `${chosen}
     SELECT r.id AS receiptId, ${delivery}, r.created_at AS createdAt, due AS dueDate,
       r.total_purchase_value AS originalAmount, ${nameOf('r.received_by')} AS receivedBy,
       invoice.original_currency AS invoiceCurrency, invoice.original_amount_minor AS invoiceOriginalAmountMinor,
       invoice.original_precision AS invoiceOriginalPrecision, invoice.exchange_rate_scaled AS invoiceExchangeRateScaled,
       invoice.exchange_rate_scale AS invoiceExchangeRateScale, invoice.base_currency AS invoiceBaseCurrency,
       invoice.base_amount_minor AS invoiceBaseAmountMinor, invoice.rate_effective_at AS invoiceRateEffectiveAt,
       invoice.rate_source AS invoiceRateSource, ${paid} AS paid, owed AS outstanding,
       ${ofPayments('p.amount', 'supplier_credit_payments p')} AS periodPayments,
       ${ofPayments(fxDifference, valuedPayments)} AS periodFxDifference,
       ${ofPayments('money.base_amount_minor', valuedPayments)} AS periodActualBasePayments
     FROM chosen CROSS JOIN stock_receipts r ON r.id = debt
     LEFT JOIN ${moneyOf('invoice', 'stock_receipt', 'r.id', 'supplier_total')} ${urgentFirst}`,
    localDateIso(),
    most,
  )
}
