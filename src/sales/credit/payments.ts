/** Credit sales one by one, and the payments that settle them. */
import { baseCurrency } from '../../business/money/currencies.ts'
import {
  activePaymentMethod,
  type PaymentMethod,
  type PaymentMethodCode,
  paymentMethodCodes,
} from '../../business/paymentMethods.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, tx } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText, idOf, oneOf, optionalText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { type Page, type PageInput, readPage } from '../../shared/paging.ts'
import {
  adjustedSql,
  type CreditSaleSummary,
  creditSummaryForSale,
  isCreditSale,
  outstandingSql,
  paidSql,
  refreshCreditSettlement,
  type SaleSettlementStatus,
} from '../balance.ts'
import { shiftForCash } from '../till.ts'

/**
 * Overlapping views rather than separate states: an overdue sale still owes something and so is
 * listed under `outstanding` too. `all` has no condition of its own in `scopeConditions`.
 */
export type DebtListScope = 'outstanding' | 'overdue' | 'paid' | 'all'

export interface DebtListInput extends PageInput {
  readonly scope?: DebtListScope
}

/**
 * One row of `creditSales`. `settlementStatus` is read from the column stored on the sale, while
 * `paid`, `creditAdjustments` and `outstanding` are worked out by SQL at each read.
 */
export interface CreditSale {
  readonly saleId: number
  readonly saleNumber: string
  readonly total: number
  readonly settlementStatus: SaleSettlementStatus
  readonly customerName: string
  readonly customerPhone: string | null
  readonly dueDate: string | null
  readonly creditNote: string | null
  readonly createdAt: string
  readonly salesperson: string
  readonly paid: number
  readonly creditAdjustments: number
  readonly outstanding: number
}

export interface CreditPayment {
  readonly id: number
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly note: string | null
  readonly createdAt: string
  readonly receivedBy: string
}

export type OpenedCreditSale = CreditSale & { readonly payments: CreditPayment[] }

/**
 * Stops after the join so that a caller can append its own `WHERE` or a further `JOIN`. The
 * aliases must match the field names of `CreditSale`, since rows are taken over by name without
 * conversion.
 */
const creditSales = `SELECT s.id AS saleId, s.sale_number AS saleNumber, s.total, s.settlement_status AS settlementStatus,
    s.credit_customer_name AS customerName, s.credit_customer_phone AS customerPhone, s.credit_due_date AS dueDate,
    s.credit_note AS creditNote, s.created_at AS createdAt, u.full_name AS salesperson, ${paidSql('s')} AS paid,
    ${adjustedSql('s')} AS creditAdjustments, ${outstandingSql('s')} AS outstanding
  FROM sales s JOIN users u ON u.id = s.salesperson_id`

/** Of a payment `p` and its receiver `u`. */
export const paymentColumns = `p.id, p.amount, p.payment_method AS paymentMethod,
  p.payment_method_label AS paymentMethodLabel, p.reference, p.note, p.created_at AS createdAt, u.full_name AS receivedBy`

/** ?1 is today. */
const overdue = 'COALESCE(outstanding > 0 AND due < ?1, FALSE)'
/**
 * The conditions refer to columns of the `debt` table in `listCreditSales` and work only there.
 * Looking the scope up keeps the caller's text out of the SQL: `all`, or a text without an entry,
 * becomes `TRUE` and filters nothing.
 */
const scopeConditions = new Map([
  ['outstanding', 'outstanding > 0'],
  ['overdue', overdue],
  ['paid', 'outstanding = 0'],
])

/**
 * Works in two queries. The first filters and sorts the whole list but fetches ids alone; the
 * second loads full rows for just the page shown. Without a search `fit` is 1 for every sale, so
 * overdue sales come first, then the earliest due date, undated ones after the dated, and the
 * newest id on a tie.
 */
export function listCreditSales(
  { db }: Request,
  input: Untrusted<DebtListInput>,
): Page<CreditSale> & { readonly scope: string } {
  const { search, page, pageSize, offset } = readPage(input)
  // A missing scope means the sales still owed, not all of them. The scope applied goes back with
  // the result.
  const scope = asText(input.scope) || 'outstanding'
  // Materialized, so that filter and order share one sum a sale.
  const ids = all<{ id: number }>(
    db,
    `WITH debt AS MATERIALIZED (
       SELECT s.id, NULLIF(s.credit_due_date, '') AS due, ${outstandingSql('s')} AS outstanding,
         IIF(?3 = '', 1, MAX(1, holds_typed(?3, s.credit_customer_name,
           (SELECT full_name FROM users WHERE id = s.salesperson_id)))) AS fit
       FROM sales s WHERE ${isCreditSale('s')} AND +s.status = 'completed'
         AND (?3 = '' OR s.sale_number LIKE ?2 OR holds_typed(?3, s.credit_customer_name)
           OR s.credit_customer_phone LIKE ?2 OR is_number_sought(?3, s.credit_customer_phone)
           OR s.salesperson_id IN (SELECT id FROM users WHERE holds_typed(?3, full_name))))
     SELECT id FROM debt WHERE ${scopeConditions.get(scope) ?? 'TRUE'}
     ORDER BY fit, ${overdue} DESC, due NULLS LAST, id DESC`,
    localDateIso(),
    `%${search}%`,
    search,
  ).map(({ id }) => id)
  // The page's ids travel as one JSON array, whose index becomes `shown.key`; ordering by it
  // restores the order of the first query, which a join alone would not promise. With 45 ids, a
  // page size of 20 and an offset of 40, the slice holds the last 5. Past the end it is an empty
  // array and gives no rows.
  const rows = all<CreditSale>(
    db,
    `${creditSales} JOIN json_each(?) shown ON shown.value = s.id ORDER BY shown.key`,
    JSON.stringify(ids.slice(offset, offset + pageSize)),
  )
  // `total` counts all matches, not the rows of this page, so that the number of pages can be
  // worked out from it.
  return { rows, total: ids.length, page, pageSize, scope }
}

/**
 * A sale counts as customer credit when its summary carries a customer name. Reading and paying
 * both pass through here, so neither goes on with an ordinary sale.
 */
function requireCreditSale(db: Db, saleId: number): CreditSaleSummary {
  const summary = creditSummaryForSale(db, saleId)
  if (!summary.customerName) throw new Error('This sale is not a customer-credit sale')
  return summary
}

/**
 * The cast asserts that the row exists, and nothing here checks it. Callers in this module run
 * `requireCreditSale` on the id first.
 */
function creditSale(db: Db, saleId: number): CreditSale {
  return get<CreditSale>(db, `${creditSales} WHERE s.id = ?`, saleId) as CreditSale
}

export function getCreditSale({ db }: Request, saleId: unknown): OpenedCreditSale {
  const { id } = requireCreditSale(db, idOf(saleId))
  const payments = all<CreditPayment>(
    db,
    `SELECT ${paymentColumns} FROM customer_credit_payments p JOIN users u ON u.id = p.received_by
     WHERE p.sale_id = ? ORDER BY p.id DESC`,
    id,
  )
  return { ...creditSale(db, id), payments }
}

/** How money came in, whichever sales it settles. */
interface Receipt {
  readonly method: PaymentMethod
  /**
   * `recordCreditPayment` sets a shift for cash alone; for other methods this is null.
   */
  readonly shiftId: number | null
  readonly receivedBy: number
  readonly reference: string | null
  readonly note: string | null
  readonly createdAt: string
}

/** Books an amount against one sale: on its debt, and again among its payments, where money is counted by method. */
export function postCreditPayment(
  db: Db,
  saleId: number,
  amount: number,
  receipt: Receipt,
): { readonly id: number; readonly after: CreditSaleSummary } {
  // The columns both tables have in common, built once so that amount, method, shift and time
  // can't differ between the two rows. The note is added to the debt's row alone.
  const payment = {
    sale_id: saleId,
    amount,
    payment_method: receipt.method.code,
    payment_method_label: receipt.method.label,
    shift_id: receipt.shiftId,
    received_by: receipt.receivedBy,
    reference: receipt.reference,
    created_at: receipt.createdAt,
  }
  // This insert has to come first, because the id it returns makes the other row's `source_key`:
  // payment 57 is booked there as `credit:57`. No transaction is opened here, so the caller must
  // hold one, or a failure between the two inserts would leave half a payment.
  const id = insert(db, 'customer_credit_payments', { ...payment, note: receipt.note })
  insert(db, 'sale_payments', { ...payment, source_key: `credit:${id}` })
  // Refreshed only once both rows are in, so that the returned summary is the state after this
  // payment.
  return { id, after: refreshCreditSettlement(db, saleId) }
}

interface PaymentInput {
  readonly saleId: number
  readonly amount: number | string
  readonly paymentMethod?: PaymentMethodCode
  readonly reference?: string
  readonly note?: string
}

/**
 * The finite check matters because NaN is neither below zero nor above the balance and would slip
 * past both comparisons. Paying the exact balance is allowed: with 500 outstanding, 500 passes and
 * 501 is refused.
 */
function refuseUnpayable(db: Db, sale: CreditSaleSummary, amount: number): void {
  if (sale.status !== 'completed') throw new Error('This credit sale is no longer active')
  if (!Number.isFinite(amount) || amount <= 0) throw new Error('Payment amount must be greater than zero')
  if (amount > sale.outstanding)
    throw new Error(`Payment exceeds the outstanding balance of ${sale.outstanding} ${baseCurrency(db).code}`)
}

export function recordCreditPayment({ db, session }: Request, input: Untrusted<PaymentInput>) {
  const user = session.userId
  const method = activePaymentMethod(db, oneOf(paymentMethodCodes, input.paymentMethod, 'cash'))
  const reference = optionalText(input.reference, 160)
  const note = optionalText(input.note, 250)
  // Fractions are cut off, not rounded: 12.9 becomes 12, and 0.9 becomes 0, which
  // `refuseUnpayable` then rejects.
  const amount = Math.trunc(asNumber(input.amount))
  // The balance is read, checked and paid within one transaction, so a refusal or an error at any
  // step, the audit entry included, leaves nothing booked.
  return tx(db, () => {
    const sale = requireCreditSale(db, idOf(input.saleId))
    refuseUnpayable(db, sale, amount)
    const withoutShift = 'Open a cashier shift before collecting a cash credit payment'
    // Cash must belong to a cashier shift of the user who receives it; other methods need none.
    // The text passed along is worded for this kind of payment.
    const shiftId = method.code === 'cash' ? shiftForCash(db, user, withoutShift) : null
    const receipt = { method, shiftId, receivedBy: user, reference, note, createdAt: sqlTime() }
    const { id, after } = postCreditPayment(db, sale.id, amount, receipt)
    const { saleNumber, customerName } = creditSale(db, sale.id)
    const paid = { amount, paymentMethod: method.code, paymentMethodLabel: method.label }
    const details = { saleNumber, customerName, ...paid, outstandingAfter: after.outstanding, reference, note }
    audit(db, { user, action: 'CUSTOMER_CREDIT_PAYMENT_RECORDED', type: 'sale', id: sale.id, details })
    return { id, ...paid, outstanding: after.outstanding, settlementStatus: after.settlementStatus }
  })
}
