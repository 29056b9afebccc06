/** What an invoice owes is never stored: it follows from the invoice, its payments, its credit notes and its refunds. */

import { inScope, scopeValues } from '../../business/scope.ts'
import { all, type Db } from '../../db/sql.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import type { Amounts } from '../amounts.ts'
import {
  type CustomerOrderLine,
  type CustomerOrderTerms,
  type CustomerSnapshot,
  childrenOf,
  currentScope,
  type Stored,
} from '../orders.ts'

/** The billing's own list: it has the bank, and doesn't ask which methods the till takes. */
export const paymentMethods = ['cash', 'bank', 'momo', 'card', 'other'] as const

/** A payment or a refund. */
export interface Settlement {
  readonly entityId: string
  readonly paymentDate: string
  readonly paymentMethod: (typeof paymentMethods)[number]
  readonly reference: string
  /**
   * In minor units of the invoice's currency. A refund is positive too: balanceOf subtracts it, so
   * a sign here would turn a refund into a payment.
   */
  readonly amountMinor: number
  /**
   * The same money in the base currency, worked out once by settle when the row was recorded.
   * Reading it back converts nothing.
   */
  readonly baseAmount: number
}

interface CreditNote extends Amounts {
  readonly entityId: string
  readonly creditDate: string
  readonly reason: string
  /**
   * Fixed when the credit note was recorded, from the invoice's terms and what had been credited
   * before it.
   */
  readonly grossBase: number
}

interface InvoiceLine extends Amounts {
  /** Of the order's line. */
  readonly lineId: number
  /**
   * As billed; a credit note doesn't lower it. What can still be credited is this less
   * creditedQuantity.
   */
  readonly quantity: number
  /** By all the credit notes of this invoice. */
  readonly creditedQuantity: number
  /** The order's line as it was on the day of the invoice. */
  readonly snapshot: CustomerOrderLine
}

/**
 * The columns written when the invoice was issued. Customer and terms are copies held by the
 * invoice row, so they can differ from what the order says today.
 */
interface IssuedInvoice extends Amounts {
  readonly id: number
  readonly entityId: string
  readonly orderId: number
  readonly invoiceNumber: string
  readonly issueDate: string
  readonly dueDate: string | null
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly grossBase: number
  readonly customer: CustomerSnapshot
  readonly terms: CustomerOrderTerms
}

/**
 * Rows recorded against an invoice after it was issued. They are the sole input to the balance
 * besides the invoice's own gross amounts.
 */
interface LaterFacts {
  readonly payments: readonly Settlement[]
  readonly credits: readonly CreditNote[]
  readonly refunds: readonly Settlement[]
}

type InvoiceStatus = 'unpaid' | 'part_paid' | 'paid' | 'credited' | 'refund_due'

/**
 * The balance fields come from the return type of balanceOf, so a figure added there joins this
 * type and the invoices read by invoicesOf with no second declaration.
 */
export interface CustomerOrderInvoice extends IssuedInvoice, LaterFacts, Readonly<ReturnType<typeof balanceOf>> {
  readonly lines: readonly InvoiceLine[]
  readonly localOnly: true
  readonly fiscalInvoiceIssued: false
}

/**
 * The order of the tests matters. An invoice of 1000 credited in full and never paid has billed 0
 * and paid 0; tested later, it would come out as 'paid' instead of 'credited'. If 300 of it had
 * been paid, the first test makes it 'refund_due'. An invoice of zero without credits counts as
 * 'paid'.
 */
function statusOf(billed: number, credited: number, paid: number): InvoiceStatus {
  if (paid > billed) return 'refund_due'
  if (billed === 0 && credited > 0) return 'credited'
  if (paid >= billed) return 'paid'
  return paid === 0 ? 'unpaid' : 'part_paid'
}

/** Each currency is reckoned from its own stored amounts, so the base balance may lie one unit beside the other. */
function balanceOf(
  invoice: Pick<IssuedInvoice, 'grossMinor' | 'grossBase'>,
  { payments, credits, refunds }: LaterFacts,
) {
  const creditedMinor = sumOf(credits, (credit) => credit.grossMinor)
  const creditedBase = sumOf(credits, (credit) => credit.grossBase)
  const refundedMinor = sumOf(refunds, (refund) => refund.amountMinor)
  const refundedBase = sumOf(refunds, (refund) => refund.baseAmount)
  if (![creditedMinor, creditedBase, refundedMinor, refundedBase].every(isMinorAmount))
    throw new Error('Credit or refund monetary precision exceeded')
  // An example in minor units: gross 10000, credits 3000, payments 10000 and refunds 1000 give
  // 7000 billed and 9000 paid. Outstanding is then held at 0, refundDueMinor is 2000 and the
  // status is 'refund_due'.
  const netBilledMinor = invoice.grossMinor - creditedMinor
  const netBilledBase = invoice.grossBase - creditedBase
  // Net of refunds, so it is what the customer has paid and not got back, rather than the sum of
  // the payments.
  const paidMinor = sumOf(payments, (payment) => payment.amountMinor) - refundedMinor
  const paidBase = sumOf(payments, (payment) => payment.baseAmount) - refundedBase
  return {
    creditedMinor,
    creditedBase,
    netBilledMinor,
    netBilledBase,
    paidMinor,
    paidBase,
    outstandingMinor: Math.max(0, netBilledMinor - paidMinor),
    outstandingBase: Math.max(0, netBilledBase - paidBase),
    refundDueMinor: Math.max(0, paidMinor - netBilledMinor),
    status: statusOf(netBilledMinor, creditedMinor, paidMinor),
  }
}

/**
 * The 'i' must match the alias in invoicesOf, and the names must turn into the fields of
 * IssuedInvoice, since the rows are spread into the result as they come.
 */
const invoiceColumns = inCamelCase(
  'i',
  `id, entity_id, order_id, invoice_number, issue_date, due_date, currency_code, currency_precision, base_currency,
   base_precision, net_minor, tax_minor, gross_minor, gross_base`,
)
/**
 * Serves payments and refunds alike: both tables are joined under the alias f and carry the same
 * columns.
 */
const settlementColumns = inCamelCase(
  'f',
  'entity_id, payment_date, payment_method, reference, amount_minor, base_amount',
)
const creditColumns = inCamelCase('f', 'entity_id, credit_date, reason, net_minor, tax_minor, gross_minor, gross_base')
/**
 * The inner SELECT refers to both i and f, so this text works only within the join that factsIn
 * builds. TOTAL gives 0 where SUM would give NULL for a line without credits, and rounding to six
 * places removes floating-point residue: 0.1 + 0.2 becomes 0.3.
 */
const lineColumns = `f.order_line_id AS lineId, ${inCamelCase('f', 'quantity, net_minor, tax_minor, gross_minor')},
  (SELECT ROUND(TOTAL(l.quantity), 6)
   FROM customer_po_billing_credits_v24 c JOIN customer_po_billing_credit_lines_v24 l ON l.credit_id = c.id
   WHERE c.invoice_id = i.id AND l.order_line_id = f.order_line_id) AS creditedQuantity,
  f.snapshot_json AS snapshot`

/** An order's invoices, oldest first, or the one of them with the id. */
export function invoicesOf(db: Db, orderId: number, onlyId?: number): CustomerOrderInvoice[] {
  // Shared by the invoice query and the fact queries, so they select the same invoices. The order
  // is tested even when an id is given: another order's invoice then gives no row, which invoiceOf
  // relies on for its refusal.
  const chosen = 'i.order_id = ?1 AND (?2 IS NULL OR i.id = ?2)'
  const rows = all<Stored<IssuedInvoice, 'customer' | 'terms'>>(
    db,
    `SELECT ${invoiceColumns}, customer_json AS customer, terms_json AS terms
     FROM customer_po_billing_invoices_v24 i WHERE ${chosen} ORDER BY id`,
    orderId,
    onlyId,
  )
  if (rows.length === 0) return []
  // Reads one table for all the chosen invoices at once, then hands out the rows by parentId,
  // which saves a query per invoice. Sorting by f.id keeps the order of recording; the refund
  // bounds take the last credit note from it.
  const factsIn = <Row>(table: string, columns: string) =>
    childrenOf<Row>(
      db,
      `SELECT i.id AS parentId, ${columns}
       FROM customer_po_billing_invoices_v24 i JOIN ${table} f ON f.invoice_id = i.id WHERE ${chosen} ORDER BY f.id`,
      orderId,
      onlyId,
    )
  const linesOf = factsIn<Stored<InvoiceLine, 'snapshot'>>('customer_po_billing_lines_v24', lineColumns)
  const paymentsOf = factsIn<Settlement>('customer_po_billing_payments_v24', settlementColumns)
  const creditsOf = factsIn<CreditNote>('customer_po_billing_credits_v24', creditColumns)
  const refundsOf = factsIn<Settlement>('customer_po_billing_refunds_v24', settlementColumns)
  return rows.map((row) => {
    // The same rows go into the result and into balanceOf, so the lists shown and the balance
    // can't disagree.
    const later = { payments: paymentsOf(row.id), credits: creditsOf(row.id), refunds: refundsOf(row.id) }
    return {
      ...row,
      ...later,
      ...balanceOf(row, later),
      customer: JSON.parse(row.customer),
      terms: JSON.parse(row.terms),
      lines: linesOf(row.id).map((line) => ({ ...line, snapshot: JSON.parse(line.snapshot) })),
      localOnly: true,
      fiscalInvoiceIssued: false,
    }
  })
}

/**
 * An unknown id and an invoice of another order look the same here: both give an empty list and
 * the refusal. Callers pass their own wording where they need it.
 */
export function invoiceOf(
  db: Db,
  orderId: number,
  invoiceId: number,
  refusal = 'Invoice does not belong to this Customer PO',
): CustomerOrderInvoice {
  const [invoice] = invoicesOf(db, orderId, invoiceId)
  if (!invoice) throw new Error(refusal)
  return invoice
}

/**
 * One row per pair of base currency and precision. Amounts are in minor units of that currency and
 * can't be added across rows.
 */
interface Receivables {
  readonly currencyCode: string
  readonly precision: number
  readonly invoiceCount: number
  readonly invoicedBase: number
  readonly paidBase: number
  readonly outstandingBase: number
  readonly refundDueBase: number
  /**
   * Distinct orders: one with three invoices in the group counts once here and three times in
   * invoiceCount.
   */
  readonly orderCount: number
}

/**
 * By base currency. A tender's invoices and a linked sale are counted where they belong, not here. An invoice that is
 * settled in its own currency owes nothing, though its rounded base amounts may lie one unit apart.
 */
export function customerOrderBillingSummaryV24(db: Db) {
  // Both arguments become part of the SQL text, so they must be literals written in this function.
  // The sum is tied to the outer i.id, and is 0 when there are no rows.
  const total = (facts: string, column: string) =>
    `(SELECT TOTAL(${column}) FROM customer_po_billing_${facts}_v24 WHERE invoice_id = i.id)`
  // MAX works per invoice, before the summing, so one customer's overpayment doesn't hide
  // another's debt: 500 owed on one and 200 due back on another stay 500 and 200, not 300 and 0.
  // With 10001 billed and 10000 paid in base but owed_minor 0, the FILTER leaves the odd unit out
  // of outstandingBase.
  const balances = all<Receivables>(
    db,
    `WITH invoices AS MATERIALIZED (
       SELECT order_id, base_currency, base_precision, gross_base - ${total('credits', 'gross_base')} AS billed,
         ${total('payments', 'base_amount')} - ${total('refunds', 'base_amount')} AS paid,
         gross_minor - ${total('credits', 'gross_minor')}
           - ${total('payments', 'amount_minor')} + ${total('refunds', 'amount_minor')} AS owed_minor
       FROM customer_po_billing_invoices_v24 i WHERE order_id IN (SELECT id FROM customer_orders_v24 WHERE ${inScope}))
     SELECT base_currency AS currencyCode, base_precision AS precision, COUNT(*) AS invoiceCount,
       TOTAL(billed) AS invoicedBase, TOTAL(paid) AS paidBase,
       TOTAL(MAX(0, billed - paid)) FILTER (WHERE owed_minor <> 0) AS outstandingBase,
       TOTAL(MAX(0, paid - billed)) FILTER (WHERE owed_minor <> 0) AS refundDueBase, COUNT(DISTINCT order_id) AS orderCount
     FROM invoices GROUP BY base_currency, base_precision ORDER BY base_currency, base_precision`,
    ...scopeValues(currentScope(db)),
  )
  // TOTAL adds in floating point and loses units silently once sums grow too large, so a total
  // that isMinorAmount rejects stops the whole summary.
  if (!balances.every(({ invoicedBase, paidBase }) => isMinorAmount(invoicedBase) && isMinorAmount(paidBase)))
    throw new Error('PO receivable totals exceed supported monetary precision')
  // Counts may be added across currencies; the money stays apart in balances.
  return { localOnly: true as const, invoiceCount: sumOf(balances, (row) => row.invoiceCount), balances }
}
