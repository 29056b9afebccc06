/** The two papers of an order: one of its invoices, or a statement of all. They show what is recorded and change nothing. */
import { getSettings } from '../../business/settings/record.ts'
import type { Db } from '../../db/sql.ts'
import type { CommercialDocument } from '../../documents/commercial.ts'
import { companyOf } from '../../documents/company.ts'
import { safeFileName } from '../../documents/export.ts'
import { type Column, type Content, documentPage, footer, labelled, markup, table } from '../../documents/page.ts'
import { isAmong } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { dotted } from '../../shared/format/joined.ts'
import { isMinorAmount, minorToDecimalStringV24 } from '../../shared/money.ts'
import { TAX_BY_GROUPS } from '../../shared/tax/policy.ts'
import type { OrderRequest } from '../commands.ts'
import { isId } from '../input.ts'
import { type CustomerOrder, type CustomerSnapshot, getCustomerOrderV24 } from '../orders.ts'
import { type CustomerOrderInvoice, invoiceOf, invoicesOf } from './balances.ts'

/**
 * Each entry is a pair, English first and Kinyarwanda second. The position is the language:
 * buildCustomerOrderCommercialDocumentV24 picks index 0 or 1, so a swapped pair would print in the
 * wrong language without an error.
 */
const texts = {
  invoiceTitle: ['Commercial invoice', 'Fagitire y’ubucuruzi'],
  statementTitle: ['Customer PO statement', 'Incamake y’amafaranga ya komande'],
  invoice: ['Invoice', 'Fagitire'],
  issued: ['Issued', 'Yanditswe'],
  due: ['Due', 'Igihe cyo kwishyura'],
  description: ['Description', 'Ibisobanuro'],
  quantity: ['Quantity', 'Ingano'],
  unit: ['Unit', 'Igipimo'],
  net: ['Net', 'Agaciro'],
  tax: ['Tax', 'Umusoro'],
  total: ['Total', 'Igiteranyo'],
  paid: ['Paid', 'Yishyuwe'],
  outstanding: ['Outstanding', 'Asigaye'],
  taxTerms: ['Tax terms', 'Ibisabwa by’umusoro'],
  baseTotal: ['Base currency total', 'Igiteranyo mu ifaranga shingiro'],
  invoiced: ['Invoiced', 'Yanditswe'],
  noInvoices: ['No commercial invoices recorded', 'Nta fagitire z’ubucuruzi zanditswe'],
  credits: ['Credit notes', 'Inyandiko zo kugabanya fagitire'],
  refundDue: ['Refund due', 'Amafaranga yo gusubiza'],
  refund: ['Refund', 'Gusubiza'],
  payments: ['Recorded payments', 'Ubwishyu bwanditswe'],
  date: ['Date', 'Itariki'],
  reference: ['Reference', 'Nimero'],
  method: ['Method', 'Uburyo'],
  amount: ['Amount', 'Amafaranga'],
  order: ['PO', 'Komande'],
  customerReference: ['Customer reference', 'Nimero y’umukiriya'],
  notice: [
    'Commercial document. This export does not issue a fiscal invoice or record a new payment. Balances reflect recorded transactions on this device.',
    'Inyandiko y’ubucuruzi. Iyi nyandiko ntitanga fagitire yemewe n’ikigo cy’imisoro cyangwa ngo yandike ubwishyu bushya. Amafaranga agaragara ashingiye ku byanditswe kuri iki gikoresho.',
  ],
} as const

type Text = keyof typeof texts
/**
 * Already bound to one language, so the functions below never need to know which one is in use.
 */
type Say = (text: Text) => string

/**
 * Takes minor units: 123456 with precision 2 stands for 1234.56, and the code goes in front. A bad
 * amount or a precision above 6 throws, so no paper is made with a doubtful figure.
 */
function money(minor: number, code: string, precision: number): string {
  if (!isMinorAmount(minor) || !isMinorAmount(precision) || precision > 6)
    throw new Error('Invalid document monetary precision')
  return `${code} ${minorToDecimalStringV24(minor, precision)}`
}

/**
 * Returns a function of one amount, ready to be passed to map; the index that map adds is ignored.
 * It is for the invoice's own currency. The base total has another code and precision and calls
 * money directly.
 */
const amountsIn = (invoice: CustomerOrderInvoice) => (minor: number) =>
  money(minor, invoice.currencyCode, invoice.currencyPrecision)

/**
 * Pairs a translated title with an optional kind of column. The order given here must be that of
 * the cells in the rows, as nothing else ties a title to its value.
 */
const columns = (say: Say, ...all: readonly (readonly [Text, Column[1]?])[]): Column[] =>
  all.map(([title, kind]) => [say(title), kind])

function addressee(say: Say, order: CustomerOrder, { name, address, phone, email }: CustomerSnapshot): Content {
  // An empty address or contact stays as it is and gets no line break, so no blank lines appear
  // under the name.
  const lines = [address, dotted(phone, email)].map((line) => line && markup`<br>${line}`)
  // The name comes from the snapshot passed in; the order's customerName stands in when that is
  // empty.
  return [
    markup`<p class="party"><b>${name || order.customerName}</b>${lines}</p>`,
    labelled('grid', [
      [
        [say('order'), order.orderNumber],
        [say('customerReference'), order.customerReference],
      ],
    ]),
  ]
}

/** A line with a tax group is taxed by that group, whatever rate or price mode the order's own terms say. */
function taxTerms({ terms, lines }: CustomerOrderInvoice): string {
  // Counts the lines whose snapshot carries a tax policy. Of three lines, none gives the order's
  // own terms, three give just the group wording, and one or two give both, since both then apply
  // on the same paper.
  const byGroup = lines.filter(({ snapshot }) => snapshot.sourceMoney.taxPolicy).length
  const own = dotted(terms.taxName || '—', terms.taxPriceMode || '—')
  if (byGroup === 0) return own
  return byGroup === lines.length ? TAX_BY_GROUPS : dotted(own, TAX_BY_GROUPS)
}

function invoiceBody(say: Say, invoice: CustomerOrderInvoice): Content {
  const amount = amountsIn(invoice)
  // Quantities and amounts are those billed at issue, from the frozen snapshot and the invoice
  // line. Credit notes don't change these rows; corrections lists them further down. Once the
  // snapshot and quantity are taken out, the rest, called line, still holds the three amounts.
  const rows = invoice.lines.map(({ snapshot: { description, specification, unit }, quantity, ...line }) => [
    [description, specification && markup`<br><small class="lines">${specification}</small>`],
    quantity,
    unit,
    ...[line.netMinor, line.taxMinor, line.grossMinor].map(amount),
  ])
  // The titles follow the order of the amounts at the end of each row: net, tax, gross.
  const sums = (['net', 'tax', 'total'] as const).map((title) => [title, 'amount'] as const)
  // The grand total is the gross as issued, while paid and outstanding already reflect credits and
  // refunds, so total less paid need not equal outstanding. With a gross of 10000, a credit of
  // 3000 and 5000 paid, the paper shows 2000 outstanding; the credit note in corrections accounts
  // for the difference.
  return [
    labelled('grid', [
      [[say('invoice'), invoice.invoiceNumber]],
      [
        [say('issued'), invoice.issueDate],
        [say('due'), invoice.dueDate ?? '—'],
      ],
    ]),
    table(columns(say, ['description'], ['quantity', 'amount'], ['unit', 'code'], ...sums), rows),
    labelled('totals', [
      [
        [say('net'), amount(invoice.netMinor)],
        [say('tax'), amount(invoice.taxMinor)],
        [say('total'), amount(invoice.grossMinor), 'grand'],
      ],
    ]),
    labelled('totals', [
      [
        [say('paid'), amount(invoice.paidMinor)],
        [say('outstanding'), amount(invoice.outstandingMinor)],
      ],
    ]),
    labelled('grid', [
      [[say('taxTerms'), taxTerms(invoice)]],
      [[say('baseTotal'), money(invoice.grossBase, invoice.baseCurrency, invoice.basePrecision)]],
    ]),
  ]
}

function statementBody(say: Say, invoices: readonly CustomerOrderInvoice[]): Content {
  const sums = (['invoiced', 'paid', 'outstanding'] as const).map((title) => [title, 'amount'] as const)
  // Unlike the invoice paper, this uses the billed amount after credits, so billed less paid gives
  // outstanding on a row unless a refund is due, when outstanding is 0. Each row gets a formatter
  // made from its own invoice's currency.
  const rows = invoices.map((invoice) => [
    invoice.invoiceNumber,
    invoice.issueDate,
    invoice.dueDate ?? '—',
    ...[invoice.netBilledMinor, invoice.paidMinor, invoice.outstandingMinor].map(amountsIn(invoice)),
  ])
  const head = columns(say, ['invoice'], ['issued', 'code'], ['due', 'code'], ...sums)
  // An order without invoices still gets a statement, with the notice in place of rows.
  return table(head, rows, { empty: say('noInvoices') })
}

/**
 * Explains how credits and refunds moved the balance. It runs for each invoice shown, also one
 * without either, whose two sums then print as zero.
 */
function corrections(say: Say, invoice: CustomerOrderInvoice): Content {
  const amount = amountsIn(invoice)
  const sums = [
    `${say('credits')}: ${amount(invoice.creditedMinor)}`,
    `${say('refundDue')}: ${amount(invoice.refundDueMinor)}`,
  ]
  // Credit notes come first and refunds after them, each in order of recording; the two aren't
  // merged by date. Refunds carry the word for it, since both kinds end up as similar paragraphs.
  const entries = [
    ...invoice.credits.map(({ creditDate, reason, grossMinor }) => dotted(creditDate, reason, amount(grossMinor))),
    ...invoice.refunds.map(({ paymentDate, reference, amountMinor }) =>
      dotted(say('refund'), paymentDate, reference, amount(amountMinor)),
    ),
  ]
  const lines = entries.map((entry) => markup`<p>${entry}</p>`)
  return markup`<section class="entries"><p>${dotted(invoice.invoiceNumber, ...sums)}</p>${lines}</section>`
}

/**
 * One table for the whole paper, grouped by invoice in the order given. An invoice without
 * payments adds no rows.
 */
function payments(say: Say, invoices: readonly CustomerOrderInvoice[]): Content {
  const rows = invoices.flatMap((invoice) =>
    invoice.payments.map(({ paymentDate, reference, paymentMethod, amountMinor }) => [
      invoice.invoiceNumber,
      paymentDate,
      reference,
      paymentMethod,
      amountsIn(invoice)(amountMinor),
    ]),
  )
  const head = columns(say, ['invoice'], ['date', 'code'], ['reference'], ['method', 'code'], ['amount', 'amount'])
  // Without payments this is false rather than an empty table, so the heading is left out as well.
  return rows.length > 0 && [markup`<h3>${say('payments')}</h3>`, table(head, rows)]
}

/**
 * One list for both the type and the check at run time, so they can't drift apart.
 */
const documentTypes = ['invoice', 'customer_statement'] as const

export interface PaperRequest extends OrderRequest {
  readonly documentType?: (typeof documentTypes)[number]
  /**
   * Needed for an invoice; a statement ignores it.
   */
  readonly invoiceId?: number
}

/**
 * documentType is required here although the request may omit it: the result names the type that
 * was really used.
 */
interface OrderPaper extends CommercialDocument, Required<Omit<PaperRequest, 'invoiceId'>> {
  readonly fileName: string
}

export function buildCustomerOrderCommercialDocumentV24(db: Db, input: Untrusted<PaperRequest>): OrderPaper {
  // A request that names no type gets an invoice, and so also needs an invoiceId.
  const documentType = input.documentType ?? 'invoice'
  if (!isAmong(documentTypes, documentType)) throw new Error('Unsupported Customer PO document')
  const order = getCustomerOrderV24(db, input.orderId)
  // An unusable id becomes 0 rather than undefined. Undefined would switch off the id condition in
  // invoicesOf, and the order's oldest invoice would be printed in place of a refusal. For a
  // statement the value is false, which the tests below rely on.
  const invoice = documentType === 'invoice' && invoiceOf(db, order.id, isId(input.invoiceId) ? input.invoiceId : 0)
  // A list in both cases, so corrections and payments serve either paper unchanged.
  const shown = invoice ? [invoice] : invoicesOf(db, order.id)
  const settings = getSettings(db)
  // Missing settings or another language fall back to English.
  const lang = settings?.language === 'rw' ? 'rw' : 'en'
  const say: Say = (text) => texts[text][lang === 'rw' ? 1 : 0]
  const company = companyOf(settings, 'Orvanta')
  const title = say(invoice ? 'invoiceTitle' : 'statementTitle')
  // An invoice is addressed to the customer as frozen on it, a statement to the customer held by
  // the order.
  const body = [
    addressee(say, order, (invoice || order).customer),
    invoice ? invoiceBody(say, invoice) : statementBody(say, shown),
    shown.map((each) => corrections(say, each)),
    payments(say, shown),
    footer(say('notice')),
  ]
  // What is returned is HTML; fileName is for the PDF made from it. It is built from the invoice
  // number, or from the order number with "-statement".
  return {
    orderId: order.id,
    documentType,
    html: documentPage({ title, lang, company, heading: title, body }),
    title,
    company,
    fileName: `${safeFileName(invoice ? invoice.invoiceNumber : `${order.orderNumber}-statement`)}.pdf`,
  }
}
