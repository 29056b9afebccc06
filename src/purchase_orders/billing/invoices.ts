/** An order is invoiced for what the customer has accepted and kept, at the terms frozen with it. */
import { randomUUID } from 'node:crypto'
import { sqlTime } from '../../db/clock.ts'
import { insert } from '../../db/sql.ts'
import { isGiven, plausibleAmount, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import {
  ALLOWED_EXCESS,
  amountColumns,
  apportion,
  baseValue,
  exceeds,
  remainder,
  totalQuantity,
  totalsOf,
} from '../amounts.ts'
import {
  type AtOrder,
  logChange,
  type OrderCommand,
  openCommand,
  type RequestedTable,
  sortedFingerprint,
} from '../commands.ts'
import { type CustomerOrderLineProgress, deliveriesOf, fulfilmentOf, standsAlone } from '../fulfilment/progress.ts'
import { returnsOf } from '../fulfilment/returns.ts'
import { readDay, readId, readLines, readQuantity, readText } from '../input.ts'
import { convertedSaleOf, lineOf } from '../orders.ts'
import { type CustomerOrderInvoice, invoiceOf, invoicesOf } from './balances.ts'

interface BillingLine extends CustomerOrderLineProgress {
  readonly returnedAwaitingReplacement: number
  /** Credit notes don't lower it. */
  readonly invoicedQuantity: number
  /**
   * Summed over the invoices that billed this order line, like invoicedQuantity.
   */
  readonly creditedQuantity: number
  /**
   * What a new invoice may still take of the line.
   */
  readonly billableQuantity: number
}

interface CustomerOrderBilling {
  readonly orderId: number
  readonly localOnly: true
  readonly invoices: readonly CustomerOrderInvoice[]
  readonly lines: readonly BillingLine[]
}

/**
 * What of the delivered quantity can't be billed now. A credit note on a line with an open return is taken to be for
 * that return: the goods are among the invoiced ones, and must not be held back a second time.
 */
function spokenFor(line: Omit<BillingLine, 'billableQuantity'>): number[] {
  // An example: 10 delivered, 4 invoiced and 3 returned without replacement give 4 and 3, which
  // leaves 3 to bill. If all 10 were invoiced and the 3 returned ones credited, the open return is
  // covered by the credit, and the parts are 10 and 0.
  return [line.invoicedQuantity, remainder(line.returnedAwaitingReplacement, line.creditedQuantity)]
}

/**
 * An order line can be billed in parts, so several invoices may add to one group. The key is the
 * id of the order's line, not of a billing row.
 */
const linesByOrderLine = (invoices: readonly CustomerOrderInvoice[]) =>
  Map.groupBy(
    invoices.flatMap(({ lines }) => lines),
    ({ lineId }) => lineId,
  )

export function readCustomerOrderBillingV24({ db, order }: AtOrder): CustomerOrderBilling {
  const invoices = invoicesOf(db, order.id)
  const billed = linesByOrderLine(invoices)
  const returned = Map.groupBy(returnsOf(db, order.id), ({ lineId }) => lineId)
  // The delivered lines lead, so a line without invoices or returns appears too, with empty groups
  // and quantities of zero.
  const lines = deliveriesOf(db, order).lines.map((progress) => {
    const own = billed.get(progress.id) ?? []
    const line = {
      ...progress,
      returnedAwaitingReplacement: totalQuantity(returned.get(progress.id) ?? [], (back) =>
        remainder(back.quantity, back.replacedQuantity),
      ),
      invoicedQuantity: totalQuantity(own),
      creditedQuantity: totalQuantity(own, ({ creditedQuantity }) => creditedQuantity),
    }
    // Worked out last, since spokenFor needs the returned, invoiced and credited quantities of the
    // finished line.
    return { ...line, billableQuantity: remainder(line.deliveredQuantity, ...spokenFor(line)) }
  })
  return { orderId: order.id, localOnly: true, invoices, lines }
}

/**
 * The results are compared with < as plain strings, here and in the payments, so the form of the
 * day must sort in the order of time.
 */
export const billingDay = (value: unknown) => readDay(value, 'Valid date', 'A valid date is required')

/**
 * The fingerprint covers the whole input, not just the id, so that a known request ID sent with
 * other content can be told from a true repeat.
 */
export const billingRequest = (input: Untrusted<OrderCommand>, label: string) => ({
  requestId: readText(input.requestId, label, 120),
  fingerprint: sortedFingerprint(input, 1024 * 1024, 'Billing request exceeds supported size'),
})

/**
 * Used in drafts of invoices and of credit notes; in both the id is that of the order's line.
 */
export interface LineQuantity {
  /** Of the order's line. */
  readonly lineId: number
  readonly quantity: number
}

interface InvoiceDraft extends OrderCommand {
  readonly issueDate: string
  readonly dueDate?: string | null
  readonly lines: readonly LineQuantity[]
}

function readInvoiceLines(at: AtOrder, entries: unknown) {
  const { invoices, lines } = readCustomerOrderBillingV24(at)
  // Lines not yet used by this request. An entry takes its line out, so a second one for the same
  // line finds nothing and is refused. Without that, two entries could each pass the check against
  // the same delivered quantity.
  const open = new Map(lines.map((line) => [line.id, line]))
  const billed = linesByOrderLine(invoices)
  const refusal = 'Invoice quantity exceeds accepted delivered quantity or was already invoiced'
  return readLines(entries, 'Choose 1–500 delivered invoice lines').map((entry) => {
    const lineId = readId(recordOf(entry).lineId)
    const [line, billing] = [lineOf(at.order, lineId), open.get(lineId)]
    if (!line || !billing) throw new Error('Invoice line is missing, repeated or belongs to another PO')
    open.delete(lineId)
    const quantity = readQuantity(recordOf(entry).quantity, refusal)
    // The slack would let a millionth through also of a line that was amended to nothing.
    if (
      !exceeds(0, [line.quantity]) ||
      exceeds(billing.deliveredQuantity, [...spokenFor(billing), quantity], ALLOWED_EXCESS)
    )
      throw new Error(refusal)
    // Earlier shares of the line go along because parts rounded one by one can miss the whole: 100
    // in three equal parts would make 33 + 33 + 33 = 99. Shares billed before this request are
    // enough, as a line can't occur twice in it.
    return { line, quantity, ...apportion(line, quantity, billed.get(lineId)) }
  })
}

function readInvoice(at: AtOrder, input: Untrusted<InvoiceDraft>) {
  const { db, order } = at
  // The three refusals come before the input is read: they concern revenue that is billed or
  // posted elsewhere, and no change to the draft could lift them.
  if (!standsAlone(order)) throw new Error('Use existing Tender invoices for Tender-backed POs')
  if (fulfilmentOf(db, order).postedSales.length > 0)
    throw new Error('This PO already links a POS sale; do not invoice its revenue again')
  if (convertedSaleOf(db, order)) throw new Error('The source Devis already posted a sale; link that sale instead')
  const issueDate = billingDay(input.issueDate)
  const dueDate = isGiven(input.dueDate) ? billingDay(input.dueDate) : null
  // The same day is allowed in both comparisons; without a due date just the order date counts.
  if (issueDate < order.orderDate || (dueDate && dueDate < issueDate))
    throw new Error('Invoice dates precede the order or issue date')
  const lines = readInvoiceLines(at, input.lines)
  const totals = totalsOf(lines)
  // The lines are summed as ordinary numbers, which stop being exact above 2^53 − 1.
  if (!Number.isSafeInteger(totals.grossMinor)) throw new Error('Invoice exceeds safe monetary precision')
  return { issueDate, dueDate, lines, totals }
}

const invoices: RequestedTable = {
  name: 'customer_po_billing_invoices_v24',
  fingerprintColumn: 'request_fingerprint',
  userColumn: 'created_by',
  differs: 'Invoice request replay mismatch',
}

export function issueCustomerOrderInvoiceV24(at: AtOrder, input: Untrusted<InvoiceDraft>): CustomerOrderInvoice {
  const { db, order } = at
  const sent = { within: { order_id: order.id }, ...billingRequest(input, 'Stable request ID') }
  const command = openCommand(at, invoices, sent)
  // Must come before readInvoice: on a repeat the quantities are already invoiced, and the check
  // would refuse a request that had succeeded. The invoice returned is as it stands now, with
  // payments made since.
  if (command.doneBefore) return invoiceOf(db, order.id, command.doneBefore)
  const { issueDate, dueDate, lines, totals } = readInvoice(at, input)
  const { grossMinor } = totals
  // The invoice number is built from this random UUID, so it needs no counter and shows no
  // sequence.
  const entityId = randomUUID()
  // Terms and customer are copied into the row, so later reading doesn't depend on the order. The
  // base gross is converted from the whole total, with no earlier part to take into account.
  const invoiceId = command.record({
    entity_id: entityId,
    invoice_number: `INV-PO-${entityId.toUpperCase()}`,
    issue_date: issueDate,
    due_date: dueDate,
    currency_code: order.currencyCode,
    currency_precision: order.currencyPrecision,
    base_currency: order.terms.baseCurrency,
    base_precision: order.terms.basePrecision,
    terms_json: JSON.stringify(order.terms),
    customer_json: JSON.stringify(order.customer),
    ...amountColumns(totals),
    gross_base: plausibleAmount(baseValue(grossMinor, order.terms)),
    created_at: sqlTime(),
  })
  // Follows the invoice, whose id the lines need. The snapshot keeps the order line as it is now;
  // the papers take description, unit and tax policy from it.
  for (const { line, quantity, ...amounts } of lines)
    insert(db, 'customer_po_billing_lines_v24', {
      invoice_id: invoiceId,
      order_line_id: line.id,
      quantity,
      ...amountColumns(amounts),
      snapshot_json: JSON.stringify(line),
    })
  logChange(at, 'CUSTOMER_PO_INVOICED', { invoiceId, entityId, grossMinor, stockPosted: false, localOnly: true })
  // Read back rather than put together here, so the caller gets the same shape and balance as any
  // later reader.
  return invoiceOf(db, order.id, invoiceId)
}
