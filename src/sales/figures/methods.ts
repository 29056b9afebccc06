import type { PaymentMethodCode } from '../../business/paymentMethods.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { isCreditSale } from '../balance.ts'
import { labelOf } from './sums.ts'

/** Money that moved by one method under one of its names. */
interface MethodAmount {
  readonly method: PaymentMethodCode
  readonly label: string
  readonly amount: number
}

export interface MethodMoney {
  readonly method: PaymentMethodCode
  /** A method that was renamed within the period has one row, with the first and the last name met. */
  readonly label: string
  readonly lastLabel: string
  readonly gross: number
  /** Only what was paid out, not what was taken off a debt. */
  readonly refunds: number
  readonly net: number
  readonly transactions: number
}

const method = `p.payment_method AS method, ${labelOf('p.payment_method')} AS label`

/**
 * What came in and went back by each method, on the day that the money moved. A credit sale's payments stand in both
 * tables, and count only as collections.
 */
export function moneyByMethod(db: Db, range: DayRange): MethodMoney[] {
  const paidOn = onLocalDays('p.created_at', range)
  const receipts = [
    `SELECT ${method}, SUM(p.amount) AS amount, COUNT(DISTINCT p.sale_id) AS transactions
     FROM sale_payments p CROSS JOIN sales s ON s.id = p.sale_id
     WHERE ${paidOn} AND s.status = 'completed' AND NOT ${isCreditSale('s')} GROUP BY 1, 2`,
    `SELECT ${method}, SUM(p.amount) AS amount, COUNT(*) AS transactions
     FROM customer_credit_payments p WHERE ${paidOn} GROUP BY 1, 2`,
  ].flatMap((sql) => all<MethodAmount & { transactions: number }>(db, sql))
  const refunds = all<MethodAmount>(
    db,
    `SELECT p.refund_method AS method, ${labelOf('p.refund_method')} AS label, SUM(p.cash_refund_amount) AS amount
     FROM sale_returns p WHERE ${paidOn} GROUP BY 1, 2`,
  )
  return methodsAmong([...receipts, ...refunds]).map(({ method, label }) => {
    const own = receipts.filter((group) => group.method === method)
    const gross = amountBy(method, receipts)
    const refunded = amountBy(method, refunds)
    const transactions = sumOf(own, (group) => group.transactions)
    const lastLabel = own.at(-1)?.label ?? label
    return { method, label, lastLabel, gross, refunds: refunded, net: gross - refunded, transactions }
  })
}

/** Deliveries that were paid at the door, and payments of older ones. */
export function supplierPaymentsByMethod(db: Db, range: DayRange): MethodAmount[] {
  const paidOn = onLocalDays('p.created_at', range)
  return all(
    db,
    `SELECT method, label, SUM(amount) AS amount FROM (
       SELECT ${method}, p.total_purchase_value AS amount FROM stock_receipts p
         WHERE ${paidOn} AND p.credit_opened = 0 AND p.payment_method IS NOT NULL
       UNION ALL
       SELECT ${method}, p.amount FROM supplier_credit_payments p WHERE ${paidOn})
     GROUP BY method, label`,
  )
}

export function expensesByMethod(db: Db, range: DayRange): MethodAmount[] {
  return all(
    db,
    `SELECT ${method}, SUM(p.amount) AS amount FROM expenses p
     WHERE p.status = 'posted' AND p.expense_date BETWEEN ? AND ? GROUP BY 1, 2`,
    range.from,
    range.to,
  )
}

/** The first row of each method, in the order met. */
export function methodsAmong(rows: readonly MethodAmount[]): MethodAmount[] {
  return rows.filter((row, index) => rows.findIndex(({ method }) => method === row.method) === index)
}

export function amountBy(method: PaymentMethodCode, rows: readonly MethodAmount[]): number {
  return sumOf(rows, (row) => (row.method === method ? row.amount : 0))
}
