/** The three facts that move an invoice's balance. None of them touches stock, a till or the sales. */
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, unlessTaken } from '../../db/sql.ts'
import { isAmong, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import { amountColumns, apportion, baseValue, exceeds, type Measured, totalsOf } from '../amounts.ts'
import { type AtOrder, logChange, type OrderCommand, openCommand, type RequestedTable } from '../commands.ts'
import { isId, readId, readLines, readQuantity, readText } from '../input.ts'
import { childrenOf } from '../orders.ts'
import { type CustomerOrderInvoice, invoiceOf, paymentMethods, type Settlement } from './balances.ts'
import { billingDay, billingRequest, type LineQuantity } from './invoices.ts'

interface InvoiceCommand extends OrderCommand {
  readonly invoiceId: number
}

/**
 * What differs between payments, refunds and credit notes when a request is opened: table, columns
 * and wording. openFact holds the common steps.
 */
interface FactKind extends RequestedTable {
  readonly requestLabel: string
  /** The refusal of another order's invoice. */
  readonly foreign: string
}

function openFact(at: AtOrder, kind: FactKind, input: Untrusted<InvoiceCommand>) {
  const invoiceId = readId(input.invoiceId)
  const sent = { within: { invoice_id: invoiceId }, ...billingRequest(input, kind.requestLabel) }
  // Reading the invoice before the command is opened refuses another order's invoice first. It
  // also means that on a repeat this invoice already contains the recorded fact, so callers can
  // return it as it is.
  const invoice = invoiceOf(at.db, at.order.id, invoiceId, kind.foreign)
  return { invoice, command: openCommand(at, kind, sent) }
}

/**
 * Leaves out entityId and baseAmount: the sender doesn't supply them, and settle works out the
 * base amount from the invoice's terms.
 */
type SettlementDraft = Untrusted<InvoiceCommand & Omit<Settlement, 'entityId' | 'baseAmount'>>

/**
 * Adds what settle needs to treat payments and refunds by the same steps: limits, log entry and
 * messages.
 */
interface SettlementKind extends FactKind {
  /** The most that may move, the sum of this kind so far, and the first day on which it may. */
  bounds(invoice: CustomerOrderInvoice): { most: number; before: number; notBefore: string }
  log(at: AtOrder, invoice: CustomerOrderInvoice, amountMinor: number, reference: string): void
  readonly labels: readonly [method: string, reference: string]
  readonly refusals: Readonly<Record<'amount' | 'date' | 'method' | 'reference', string>>
}

/**
 * For payments and refunds; the credit notes' table names its user column created_by instead.
 */
const stamps = { fingerprintColumn: 'request_fingerprint', userColumn: 'received_by' } as const

const payment: SettlementKind = {
  name: 'customer_po_billing_payments_v24',
  ...stamps,
  requestLabel: 'Stable payment request ID',
  foreign: 'Invoice does not belong to this Customer PO',
  differs: 'Payment request replay mismatch',
  // For an invoice of 1000 with 400 paid, at most 600 may come in and 400 went before. paidMinor
  // is net of refunds, so a payment after a refund continues from the net sum.
  bounds: (invoice) => ({ most: invoice.outstandingMinor, before: invoice.paidMinor, notBefore: invoice.issueDate }),
  log(at, { id: invoiceId, currencyCode: currency }, amountMinor) {
    const details = { invoiceId, amountMinor, currency, stockPosted: false, localOnly: true }
    logChange(at, 'CUSTOMER_PO_COLLECTION_RECORDED', details)
  },
  labels: ['Payment method', 'Payment reference'],
  refusals: {
    amount: 'Collection amount exceeds invoice outstanding balance',
    date: 'Payment date precedes invoice date',
    method: 'Unsupported payment method',
    reference: 'This payment reference was already recorded for this invoice',
  },
}

const refund: SettlementKind = {
  name: 'customer_po_billing_refunds_v24',
  ...stamps,
  requestLabel: 'Stable refund request ID',
  foreign: 'Invoice does not belong to this PO',
  differs: 'Refund request replay mismatch',
  // The limit is what was paid beyond the billed amount after credits. Earlier refunds have
  // already lowered it, as balanceOf takes them off the paid sum; before counts them separately
  // for the base conversion.
  bounds: ({ refundDueMinor, refunds, credits, issueDate }) => ({
    most: refundDueMinor,
    before: sumOf(refunds, ({ amountMinor }) => amountMinor),
    // A credit note is never older than its invoice.
    notBefore: credits.at(-1)?.creditDate ?? issueDate,
  }),
  log: (at, { id: invoiceId, currencyCode: currency }, amountMinor, reference) =>
    logChange(at, 'CUSTOMER_PO_REFUNDED', { invoiceId, amountMinor, currency, reference, stockPosted: false }),
  labels: ['Refund method', 'Refund reference'],
  refusals: {
    amount: 'Refund amount exceeds the credited customer overpayment',
    date: 'Refund date precedes the invoice or credit',
    method: 'Unsupported refund method',
    reference: 'Refund reference was already recorded',
  },
}

function settle(at: AtOrder, kind: SettlementKind, input: SettlementDraft): CustomerOrderInvoice {
  const { invoice, command } = openFact(at, kind, input)
  // Comes ahead of the checks on purpose: a repeated payment that had settled the invoice would
  // now find nothing outstanding and be refused.
  if (command.doneBefore) return invoice
  const { labels, refusals } = kind
  const { most, before, notBefore } = kind.bounds(invoice)
  const { amountMinor } = input
  // The value is untrusted, so its kind is checked before it is compared. The limit itself is
  // allowed: with 600 outstanding, 600 passes and 601 is refused.
  if (!isId(amountMinor) || amountMinor > most) throw new Error(refusals.amount)
  const paymentDate = billingDay(input.paymentDate)
  if (paymentDate < notBefore) throw new Error(refusals.date)
  const method = readText(input.paymentMethod, labels[0], 20)
  if (!isAmong(paymentMethods, method)) throw new Error(refusals.method)
  const reference = readText(input.reference, labels[1])
  // Whether the reference is free is decided by the insert itself, and a clash is reported in this
  // kind's words. The base amount takes the sum moved before into account, since instalments
  // rounded singly can drift: three of 1 unit at a rate of 0.4 would each round to 0, though
  // together they make 1.2.
  unlessTaken(refusals.reference, () =>
    command.record({
      payment_date: paymentDate,
      payment_method: method,
      reference,
      amount_minor: amountMinor,
      base_amount: baseValue(amountMinor, invoice.terms, before),
      created_at: sqlTime(),
    }),
  )
  kind.log(at, invoice, amountMinor, reference)
  // Read again, because the invoice at hand still has the balance from before this settlement.
  return invoiceOf(at.db, at.order.id, invoice.id)
}

export const collectCustomerOrderInvoiceV24 = (at: AtOrder, input: SettlementDraft) => settle(at, payment, input)

/** Pays back what credit notes have left the customer's. */
export const refundCustomerOrderInvoiceV24 = (at: AtOrder, input: SettlementDraft) => settle(at, refund, input)

const creditNote: FactKind = {
  name: 'customer_po_billing_credits_v24',
  fingerprintColumn: 'request_fingerprint',
  userColumn: 'created_by',
  requestLabel: 'Stable credit request ID',
  foreign: 'Invoice does not belong to this PO',
  differs: 'Credit request replay mismatch',
}

interface CreditDraft extends InvoiceCommand {
  readonly creditDate: string
  readonly reason: string
  readonly lines: readonly LineQuantity[]
}

function readCreditLines(db: Db, invoice: CustomerOrderInvoice, entries: unknown) {
  // Amounts credited so far per order line, over the earlier credit notes of this invoice.
  // apportion needs them, while the invoice line itself carries just the credited quantity.
  const creditedOf = childrenOf<Measured>(
    db,
    `SELECT order_line_id AS parentId, quantity, ${inCamelCase('l', 'net_minor, tax_minor, gross_minor')}
     FROM customer_po_billing_credit_lines_v24 l
     WHERE credit_id IN (SELECT id FROM customer_po_billing_credits_v24 WHERE invoice_id = ?)`,
    invoice.id,
  )
  // Lines of this invoice, not of the order, so a line billed elsewhere can't be credited here.
  // Used ones are removed, which refuses a repeat.
  const open = new Map(invoice.lines.map((line) => [line.lineId, line]))
  const refusal = 'Credit quantity exceeds invoiced quantity not yet credited'
  return readLines(entries, 'Select 1–500 invoiced credit lines').map((entry) => {
    const lineId = readId(recordOf(entry).lineId)
    const line = open.get(lineId)
    if (!line) throw new Error('Credit line does not belong to this invoice or is repeated')
    open.delete(lineId)
    const quantity = readQuantity(recordOf(entry).quantity, refusal)
    // With 10 invoiced and 4 credited, 6 more may be credited but not 7.
    if (exceeds(line.quantity, [line.creditedQuantity, quantity])) throw new Error(refusal)
    // The amounts are split from the invoice's line, which may be just a part of the order's line.
    // A credit thus follows what was billed.
    return { lineId, quantity, ...apportion(line, quantity, creditedOf(lineId)) }
  })
}

/** It may take a paid invoice below what was paid: the difference is then due back. */
export function creditCustomerOrderInvoiceV24(at: AtOrder, input: Untrusted<CreditDraft>): CustomerOrderInvoice {
  const { db, order } = at
  const { invoice, command } = openFact(at, creditNote, input)
  // On a repeat the credited quantities are already used up, so reading the lines first would
  // refuse it.
  if (command.doneBefore) return invoice
  const creditDate = billingDay(input.creditDate)
  const reason = readText(input.reason, 'Credit reason', 1000)
  // A credit note on the day of the invoice is allowed.
  if (creditDate < invoice.issueDate) throw new Error('Credit date precedes invoice')
  const lines = readCreditLines(db, invoice, input.lines)
  const totals = totalsOf(lines)
  if (!isMinorAmount(totals.grossMinor)) throw new Error('Credit monetary precision exceeded')
  // The base gross is reckoned with what was credited before, as for instalments. The header goes
  // in first because the lines need its id.
  const creditId = command.record({
    credit_date: creditDate,
    reason,
    ...amountColumns(totals),
    gross_base: baseValue(totals.grossMinor, invoice.terms, invoice.creditedMinor),
    created_at: sqlTime(),
  })
  for (const { lineId, quantity, ...amounts } of lines) {
    const line = { credit_id: creditId, order_line_id: lineId, quantity, ...amountColumns(amounts) }
    insert(db, 'customer_po_billing_credit_lines_v24', line)
  }
  logChange(at, 'CUSTOMER_PO_CREDITED', { invoiceId: invoice.id, creditId, reason, stockPosted: false })
  // Shows the effect at once: an invoice of 1000 paid in full and now credited by 300 comes back
  // as 'refund_due' with 300 to return, which is the limit for refundCustomerOrderInvoiceV24.
  return invoiceOf(db, order.id, invoice.id)
}
