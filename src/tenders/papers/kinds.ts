/** The seven papers of a tender: what each is called and what stands in it. */
import { type Content, markup, measured, note, pairs, table } from '../../documents/page.ts'
import { formatMinorExact } from '../../shared/format/numbers.ts'
import { spaced } from '../../shared/format/spaced.ts'
import { sumOf } from '../../shared/sumOf.ts'
import type { TenderDetail, TenderInvoiceBalance } from '../../shared/tenders/records.ts'
import { needsPrice, type TenderDocumentType } from '../../shared/tenders/vocabulary.ts'
import {
  commercialDateV24,
  heading,
  inBase,
  inOwn,
  nameOf,
  noRequirements,
  quotedTotals,
  remark,
  requirementTable,
  taxTotals,
} from './parts.ts'

/**
 * What each builder below returns, so that the layout around the body can be the same for all
 * seven papers.
 */
interface Paper {
  readonly title: string
  /** It says so in its title, but not in its file's name. */
  readonly isDraft?: boolean
  readonly number: string
  /**
   * The label goes with the time because papers date themselves differently: an invoice by its
   * issue, a delivery note by its dispatch, a quotation by the tender's last change.
   */
  readonly date: readonly [label: string, time: string]
  /** The invoice, collection or delivery that it is about. */
  readonly recordId?: number
  readonly body: Content
}

/** One of the tender's own records; the newest where none is named. */
function recordOf<Row extends { readonly id: number }>(rows: readonly Row[], id: number | undefined, what: string) {
  // Relies on the rows being sorted newest first. Only undefined asks for the newest; an id that
  // isn't among this tender's rows, 0 included, throws, so a record of another tender can't be
  // printed here.
  const row = id === undefined ? rows[0] : rows.find((one) => one.id === id)
  if (!row) throw new Error(`Tender ${what} not found`)
  return row
}

/**
 * Shared by the quotation and the proforma, which differ in title, number and caveat. Both show
 * the quoted figures and no invoice.
 */
function offer(tender: TenderDetail, title: string, number: string, caveat?: Content): Paper {
  const isDraft = tender.status === 'draft'
  const unpriced =
    tender.lines.some(needsPrice) &&
    'Pricing is incomplete. Unreviewed zero values are placeholders, not finalized offer prices.'
  // Parts that don't apply stay in the list as false or undefined, which keeps the order fixed.
  // The warning about missing prices is inside the draft remark, so it shows on drafts alone.
  const body = [
    isDraft && remark('Draft commercial offer — not submitted.', unpriced),
    caveat,
    requirementTable(tender, ['Unit price', 'Net', 'Tax', 'Gross']),
    quotedTotals(tender),
  ]
  return { title, isDraft, number, date: ['Prepared', tender.updatedAt], body }
}

function proforma(tender: TenderDetail): Paper {
  const caveat = remark(
    'Not a posted invoice or proof of payment.',
    'This proforma references the stored quotation values.',
  )
  return offer(tender, 'Proforma Invoice', `${tender.tenderNumber}-PROFORMA`, caveat)
}

/** Its amounts are those that were issued, before any credit. */
function invoice(tender: TenderDetail, recordId?: number): Paper {
  // With no id given this is the newest invoice. Its own id is returned below, so the caller still
  // learns which one was printed.
  const bill = recordOf(tender.invoices, recordId, 'invoice')
  // Two currencies meet here: net, tax and gross are in the invoice's own, while the outstanding
  // amount, the credits and the refund due are in the base currency. The requirement table shows
  // the whole quotation, so for an invoice of one stage its sums need not match the totals above
  // it.
  const body = [
    pairs('totals', [
      ...taxTotals(tender, inOwn(bill.net_minor, bill), inOwn(bill.tax_minor, bill), inOwn(bill.gross_minor, bill)),
      ['Payment status', spaced(bill.status)],
      ['Outstanding (base)', inBase(bill.outstanding_base, bill)],
    ]),
    note(
      `Credits (base): ${inBase(bill.credited_base, bill)}. Refund due (base): ${inBase(bill.refund_due_base, bill)}.`,
    ),
    heading('Quoted requirement reference'),
    note(
      'The requirements below show quotation values. The recorded invoice totals above identify this billing stage.',
    ),
    requirementTable(tender, ['Quoted unit price', 'Quoted net', 'Quoted tax', 'Quoted gross']),
    bill.due_date && remark('Due date:', commercialDateV24(bill.due_date)),
  ]
  const number = bill.invoice_number || tender.tenderNumber
  return { title: 'Commercial Invoice', number, date: ['Invoice date', bill.created_at], recordId: bill.id, body }
}

/**
 * The default of 0 is deliberate in effect: undefined would make recordOf take the newest payment,
 * whereas 0 matches none and throws. An acknowledgment must therefore name its payment.
 */
function acknowledgment(tender: TenderDetail, recordId = 0): Paper {
  const paid = recordOf(tender.collections, recordId, 'collection')
  // The invoice is looked up by the payment's own link and must be among the tender's invoices, or
  // the paper fails. The rate is printed as the stored integer: 1,300 francs to the dollar appears
  // as 1300000000, as the label says.
  const body = [
    note(
      'Acknowledgment of the recorded collection referenced below. Generating this document does not post a new sale, invoice or payment.',
    ),
    pairs('grid', [
      ['Commercial invoice', recordOf(tender.invoices, paid.invoice_id, 'invoice').invoice_number],
      ['Received', inOwn(paid.original_amount_minor, paid)],
      ['Base equivalent', inBase(paid.base_amount, paid)],
      ['Payment method', paid.payment_method],
      ['Reference', paid.reference || '—'],
      ['Historical FX (scaled 1,000,000)', paid.exchange_rate_scaled],
      ['Rate source', paid.rate_source],
      ['Rate effective at', paid.rate_effective_at],
    ]),
  ]
  // Without the const assertion this would be typed as an array of strings and no longer fit the
  // pair that Paper asks for.
  const date = ['Recorded payment date', paid.created_at] as const
  return { title: 'Payment Acknowledgment', number: `Collection #${paid.id}`, date, recordId, body }
}

/**
 * Describes the tender as a whole, so a record id passed to it has no effect. The lines show
 * progress and no prices; money appears only in the quoted totals.
 */
function summary(tender: TenderDetail): Paper {
  const body = [
    pairs('grid', [
      ['Status', tender.status],
      ['Deadline', commercialDateV24(tender.deadline)],
      ['Project / contract', tender.projectName || '—'],
      ['Reference', tender.reference || '—'],
    ]),
    table(
      [['#', 'code'], ['Requirement'], ['Fulfilment', 'code'], ['Qty', 'code'], ['Readiness', 'code']],
      tender.lines.map((line) => [
        line.lineNo,
        nameOf(line),
        line.fulfilmentMode,
        `${line.quantity} ${line.unit}`,
        spaced(line.readiness),
      ]),
      noRequirements,
    ),
    quotedTotals(tender),
  ]
  return { title: 'Tender Summary', number: tender.tenderNumber, date: ['Prepared', tender.updatedAt], body }
}

function deliveryNote(tender: TenderDetail, recordId?: number): Paper {
  const delivery = recordOf(tender.deliveries, recordId, 'delivery')
  // The tender carries the lines of all its deliveries together, so those of other deliveries must
  // be dropped first.
  const sent = tender.deliveryLines.filter((line) => line.delivery_id === delivery.id)
  // The counts belong to the delivery; the number and name come from the tender line. If that line
  // isn't found, the row is still printed, with the unit noted on the delivery line.
  const rows = sent.map(({ tender_line_id, dispatched_quantity, lost_quantity, quantity, unit }) => {
    const line = tender.lines.find(({ id }) => id === tender_line_id)
    const counts = [dispatched_quantity, lost_quantity, quantity].map((count) => measured(count, line?.unit ?? unit))
    return [line?.lineNo, nameOf(line), ...counts]
  })
  // Must keep the order of the three counts above, since the table matches titles and cells by
  // position alone.
  const counted = ['Dispatched quantity', 'Lost in transit', 'Surviving quantity']
  // Losses refer to lines of the delivery, not of the tender, so they are matched by the delivery
  // line's id. Matching by requirement would also bring in losses from other deliveries of the
  // same item.
  const body = [
    table([['#', 'code'], ['Item / requirement'], ...counted.map((title) => [title, 'amount'] as const)], rows, {
      empty: 'No delivery lines recorded.',
    }),
    pairs('grid', [
      ['Status', delivery.status],
      ['Recipient', delivery.recipient_name || '—'],
    ]),
    tender.transitLosses
      .filter((loss) => sent.some(({ id }) => id === loss.delivery_line_id))
      .map((loss) => remark('Transit incident:', `${loss.reference} · ${loss.reason} · lost ${loss.quantity}`)),
    delivery.notes && remark('Notes:', delivery.notes),
  ]
  const number = delivery.delivery_number || tender.tenderNumber
  return {
    title: 'Delivery Note',
    number,
    date: ['Dispatch date', delivery.dispatched_at],
    recordId: delivery.id,
    body,
  }
}

function invoiceTable(invoices: TenderDetail['invoices']): Content {
  // The collected and outstanding columns are in the base currency, but the gross amount is in the
  // invoice's own. For an invoice in another currency the row can't be checked by subtracting one
  // from the other.
  const amounts = ['Gross', 'Collected (base)', 'Outstanding'].map((title) => [title, 'num'] as const)
  return table(
    [['Invoice', 'code'], ['Date', 'code'], ['Due', 'code'], ...amounts, ['Status']],
    invoices.map((bill) => [
      markup`<b>${bill.invoice_number || 'Invoice'}</b>`,
      commercialDateV24(bill.created_at),
      commercialDateV24(bill.due_date),
      inOwn(bill.gross_minor, bill),
      inBase(bill.paid_base, bill),
      inBase(bill.outstanding_base, bill),
      spaced(bill.status),
    ]),
    { empty: 'No invoices recorded.' },
  )
}

/**
 * Shows each payment twice, as paid and in the base currency, because the payments of one tender
 * may come in several currencies.
 */
function paymentTable(collections: TenderDetail['collections']): Content {
  return table(
    [['Date', 'code'], ['Paid amount', 'num'], ['Base equivalent', 'num'], ['Method'], ['Reference']],
    collections.map((paid) => [
      commercialDateV24(paid.created_at),
      inOwn(paid.original_amount_minor, paid),
      inBase(paid.base_amount, paid),
      paid.payment_method,
      paid.reference || '—',
    ]),
    { empty: 'No payments recorded.' },
  )
}

function statement(tender: TenderDetail): Paper {
  const money = (amount: number) => formatMinorExact(amount, tender.baseCurrency, tender.basePrecision)
  // Invoices may be in different currencies, so only base figures can be added. The type admits
  // only keys that end in _base, and a sum over gross_minor would not compile.
  const total = (figure: keyof TenderInvoiceBalance & `${string}_base`) =>
    money(sumOf(tender.invoices, (bill) => bill[figure]))
  // The total invoiced is after credits, while the table lists each invoice as issued. One of
  // 1,000 in the base currency with a credit of 200 stands in the table as 1,000 and in the total
  // as 800; the credit is listed at the end to explain the gap.
  const body = [
    pairs('grid', [
      ['Total invoiced (base)', total('net_gross_base')],
      ['Total collected (base)', total('paid_base')],
      ['Outstanding', total('outstanding_base')],
      ['Tender status', tender.status],
    ]),
    heading('Invoices'),
    invoiceTable(tender.invoices),
    heading('Payment history'),
    paymentTable(tender.collections),
    heading('Credit notes and refunds'),
    tender.invoiceCorrections.map(
      ({ kind, reference, reason, gross_base }) =>
        markup`<p>${kind} · ${reference} · ${reason} · ${money(gross_base)}</p>`,
    ),
  ]
  // A tender without a number falls back on its id, so the paper still has a number of its own.
  const number = `${tender.tenderNumber || tender.id}-STATEMENT`
  return { title: 'Customer Statement', number, date: ['Statement date', tender.updatedAt], body }
}

/**
 * The Record type demands a builder for each document type, so a new one won't compile until it
 * has an entry here. Builders that take only the tender ignore the record id.
 */
export const papers: Readonly<Record<TenderDocumentType, (tender: TenderDetail, recordId?: number) => Paper>> = {
  // Wrapped because offer expects a title as its second argument, where the other builders get the
  // record id.
  quotation: (tender) => offer(tender, 'Quotation', tender.tenderNumber),
  proforma,
  invoice,
  payment_acknowledgment: acknowledgment,
  tender_summary: summary,
  delivery_note: deliveryNote,
  customer_statement: statement,
}
