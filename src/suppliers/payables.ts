/*
 * Reads what the business owes for its deliveries and keeps their stored payment status up to
 * date. All summaries come from one query, which takes the paid and outstanding amounts from the
 * SQL of payablePosition and joins the money frozen for the invoice. The list and the single view
 * build on it. Recording a payment uses debtOf and paidInInvoiceCurrency before the payment is
 * written, and refreshSupplierSettlement after it, so that the new balance is the one stored and
 * returned.
 */
import type { PaymentMethodCode } from '../business/paymentMethods.ts'
import { localDateIso } from '../db/clock.ts'
import { all, type Db, type SqlValue, update, value } from '../db/sql.ts'
import { asText, idOf, isRecord } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { type Page, type PageInput, readPage } from '../shared/paging.ts'
import { type PayablePosition, payablePosition } from '../stock/payablePosition.ts'
import {
  type FrozenMoney,
  frozenColumns,
  type InvoiceMoney,
  invoiceColumns,
  joinInvoiceMoney,
  joinPaymentMoney,
  originalAmountText,
} from './frozenMoney.ts'

/** "credit" while a debt remains. */
export type StockReceiptPaymentStatus = 'paid' | 'credit'
type PayableScope = 'outstanding' | 'overdue' | 'paid' | 'all'

/** A delivery by its id or, where that finds none, by its number. */
export interface ReceiptReference {
  readonly receiptId?: number
  readonly receiptNumber?: string | null
}

interface SupplierPayableSummary extends PayablePosition, InvoiceMoney {
  readonly receiptId: number
  readonly receiptNumber: string | null
  readonly totalPurchaseValue: number
  readonly paymentStatus: StockReceiptPaymentStatus
  /**
   * Paying a debt off does not reset this here, so a settled debt is still listed under the scope
   * 'paid'.
   */
  readonly creditOpened: 0 | 1
  readonly dueDate: string | null
  readonly creditNote: string | null
  /** Of the delivery itself. */
  readonly notes: string | null
  readonly supplierId: number | null
  readonly supplier: string
  readonly supplierReference: string | null
  readonly createdAt: string
  readonly receivedBy: string
  /** A debt that is due today is not. */
  readonly overdue: boolean
}

interface SupplierPayablePayment extends FrozenMoney {
  readonly id: number
  /** What the debt fell by, at the invoice's rate. */
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly note: string | null
  readonly createdAt: string
  readonly paidBy: string
  readonly paymentBaseCurrency: string | null
  /** What left the business, at the rate of its day. */
  readonly actualBaseAmountMinor: number | null
  readonly originalPaymentAmount: string | null
}

/**
 * The SQL fragments name the table by the alias r, so each query that uses them must call
 * stock_receipts r.
 */
const position = payablePosition('r')
const isOpen = `${position.outstanding} > 0`
/** Today is the query's first value. */
const isOverdue = `IFNULL(r.credit_due_date < ?1 AND ${isOpen}, 0)`

/**
 * The text in rest goes into the SQL as it is, so callers pass values through args. The snapshot
 * is a left join: a delivery without frozen money still gives a row, with nulls for it.
 */
function summaries(db: Db, rest: string, ...args: SqlValue[]): SupplierPayableSummary[] {
  // Days are compared as ISO text, which sorts like the calendar. A debt due on the 10th is
  // overdue from the 11th, and one without a due date never is.
  const today = localDateIso()
  return all<Omit<SupplierPayableSummary, 'originalTotal' | 'overdue'>>(
    db,
    `SELECT r.id AS receiptId, r.receipt_number AS receiptNumber, r.total_purchase_value AS totalPurchaseValue,
       r.payment_status AS paymentStatus, r.credit_opened AS creditOpened, r.credit_due_date AS dueDate,
       r.credit_note AS creditNote, r.notes, r.supplier_id AS supplierId,
       COALESCE(r.supplier_name_snapshot, s.name, '—') AS supplier, r.supplier_reference AS supplierReference,
       r.created_at AS createdAt, COALESCE(u.full_name, 'Former user') AS receivedBy, ${invoiceColumns},
       ${position.paid} AS paid, ${position.outstanding} AS outstanding, ${position.settlementStatus} AS settlementStatus
     FROM stock_receipts r
     LEFT JOIN suppliers s ON s.id = r.supplier_id
     LEFT JOIN users u ON u.id = r.received_by
     ${joinInvoiceMoney('r.id')}
     ${rest}`,
    ...args,
  ).map((row) => ({
    ...row,
    originalTotal: originalAmountText(row),
    overdue: row.outstanding > 0 && row.dueDate !== null && row.dueDate < today,
  }))
}

/** Where a delivery stands, debt or not. It is named by a reference or by its bare id. */
function supplierPayableSummaryForReceipt(db: Db, reference: unknown): SupplierPayableSummary {
  const named = isRecord(reference) ? reference : { receiptId: reference }
  const number = asText(named.receiptNumber).trim().slice(0, 80)
  // The id is tried first and wins when it finds a row, even if a number was sent too. The number
  // is looked up only after that, trimmed and cut to 80 characters.
  const summary =
    summaries(db, 'WHERE r.id = ?', idOf(named.receiptId))[0] ??
    (number ? summaries(db, 'WHERE r.receipt_number = ?', number)[0] : undefined)
  if (!summary) throw new Error(number ? `Supplier receipt ${number} not found` : 'Supplier receipt not found')
  return summary
}

export function debtOf(db: Db, reference: unknown): SupplierPayableSummary {
  const summary = supplierPayableSummaryForReceipt(db, reference)
  // The test is whether a debt was ever opened, not whether something is still owed, so a settled
  // debt passes.
  if (!summary.creditOpened) throw new Error('This supplier receipt was not opened as debt')
  return summary
}

/** Brings the delivery's stored status in step with its payments. */
export function refreshSupplierSettlement(db: Db, receiptId: number): SupplierPayableSummary {
  // Reads the balance afresh, so a payment must be written before this call to count in it.
  const summary = supplierPayableSummaryForReceipt(db, receiptId)
  const paymentStatus = summary.outstanding > 0 ? 'credit' : 'paid'
  update(db, 'stock_receipts', receiptId, { payment_status: paymentStatus })
  // The summary was read before the update, so the new status is laid over the old one.
  return { ...summary, paymentStatus }
}

/**
 * The scope of a request only picks one of these conditions and never enters the SQL itself. 'all'
 * has no entry and becomes TRUE in listPayables, as does any unknown word.
 */
const scopes: ReadonlyMap<string, string> = new Map([
  ['outstanding', isOpen],
  ['overdue', isOverdue],
  ['paid', `${position.outstanding} = 0`],
])

export function listPayables(
  { db }: Request,
  input: Untrusted<PageInput & { scope?: PayableScope }>,
): Page<SupplierPayableSummary> & { readonly scope: string } {
  const { search, page, pageSize, offset } = readPage(input)
  const scope = asText(input.scope) || 'outstanding'
  // Serves as filter and as sort key: a row with 0 is dropped, and lower values come first.
  // Without a search each row gets 1, so the later sort keys decide. Both the supplier's name at
  // the time of the delivery and the present one are searched, so a renamed supplier is found by
  // either.
  const fit = `IIF(?2 = '', 1, holds_typed(?2, r.receipt_number, r.supplier_reference, r.supplier_name_snapshot,
    (SELECT name FROM suppliers WHERE id = r.supplier_id)))`
  const matching = `FROM stock_receipts r
    WHERE r.credit_opened = 1 AND ${scopes.get(scope) ?? 'TRUE'}
      AND ${fit}`
  // After the fit come overdue debts, then the earliest due date. The id breaks ties, so that rows
  // do not move between pages.
  const order = `ORDER BY ${fit}, ${isOverdue} DESC, r.credit_due_date, r.id DESC`
  // The order is fixed by the numbered placeholders: ?1 is today, ?2 the search, and the page size
  // and offset follow as ?3 and ?4.
  const filter = [localDateIso(), search]
  // The inner query picks the ids of one page, so the joins are needed for those rows only. The
  // order is repeated outside because IN keeps none.
  const rows = summaries(
    db,
    `WHERE r.id IN (SELECT r.id ${matching} ${order} LIMIT ?3 OFFSET ?4) ${order}`,
    ...filter,
    pageSize,
    offset,
  )
  return { rows, total: value<number>(db, `SELECT COUNT(*) ${matching}`, ...filter) ?? 0, page, pageSize, scope }
}

interface SupplierPayable extends SupplierPayableSummary {
  readonly payments: SupplierPayablePayment[]
  /** Of the payments for all deliveries of the same supplier. */
  readonly supplierReferences: string[]
}

export function getPayable({ db }: Request, reference: unknown): SupplierPayable {
  const debt = debtOf(db, reference)
  const payments = all<Omit<SupplierPayablePayment, 'originalPaymentAmount'>>(
    db,
    `SELECT p.id, p.amount, p.payment_method AS paymentMethod, p.payment_method_label AS paymentMethodLabel,
       p.reference, p.note, p.created_at AS createdAt, COALESCE(u.full_name, 'Former user') AS paidBy, ${frozenColumns},
       money.base_currency AS paymentBaseCurrency, money.base_amount_minor AS actualBaseAmountMinor
     FROM supplier_credit_payments p LEFT JOIN users u ON u.id = p.paid_by ${joinPaymentMoney('p.id')}
     WHERE p.receipt_id = ? ORDER BY p.id DESC`,
    debt.receiptId,
  )
  // For a delivery without a supplier the comparison with NULL matches nothing, and the list is
  // empty.
  const references = all<{ reference: string }>(
    db,
    `SELECT DISTINCT p.reference FROM supplier_credit_payments p JOIN stock_receipts r ON r.id = p.receipt_id
     WHERE r.supplier_id = ? AND p.reference IS NOT NULL`,
    debt.supplierId,
  )
  return {
    ...debt,
    payments: payments.map((row) => ({ ...row, originalPaymentAmount: originalAmountText(row) })),
    supplierReferences: references.map(({ reference }) => reference),
  }
}

/** What was paid of an invoice in its own currency, in that currency's minor units. */
export function paidInInvoiceCurrency(db: Db, debt: SupplierPayableSummary): number {
  // Payments in another currency are left out. Of an invoice in USD with 40.00 USD and some base
  // currency paid, this gives 4000. An invoice without a frozen currency matches no payment, and
  // the empty sum becomes 0.
  const sum = `SELECT SUM(money.original_amount_minor) FROM supplier_credit_payments p ${joinPaymentMoney('p.id')}
    WHERE p.receipt_id = ? AND money.original_currency = ?`
  return value<number | null>(db, sum, debt.receiptId, debt.originalCurrency) ?? 0
}
