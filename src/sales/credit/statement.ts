/** All sales and payments of one account. Its CSV and its Word file have forms of their own; the rest is the page. */
import { commercialFile } from '../../documents/commercial.ts'
import { type Company, contactLine } from '../../documents/company.ts'
import { paragraph, recordDocx, recordTable } from '../../documents/docx.ts'
import { withOfficeLogo } from '../../documents/logo.ts'
import { type Column, documentPage, footer, labelled, markup, pairs, table } from '../../documents/page.ts'
import { BYTE_ORDER_MARK, csvText } from '../../shared/format/csv.ts'
import { localTimeOf } from '../../shared/format/dates.ts'
import type { DocumentFormat } from '../../shared/format/documentFormat.ts'
import { formatMoney } from '../../shared/format/numbers.ts'
import { sumOf } from '../../shared/sumOf.ts'
import type { CustomerCreditDebt, OpenedAccount } from './accounts.ts'

/**
 * `TITLE` names the document for the page and the file made from it, while `HEADING` is the line
 * printed inside all three forms.
 */
const TITLE = 'Customer account statement'
const HEADING = 'CUSTOMER ACCOUNT STATEMENT'
/** Stands for the collection of a payment that was part of none. */
const HISTORICAL = 'Historical'

/**
 * Chooses the builder by format. CSV and Word are complete once built; any other format starts
 * from the HTML page and is left to `commercialFile`.
 */
export async function statementFile(
  account: OpenedAccount,
  company: Company,
  format: DocumentFormat,
): Promise<Uint8Array | string> {
  if (format === 'csv') return buildCustomerStatementCsvV24(account, company)
  // The logo is prepared here, before the build, so that the Word builder can stay synchronous. It
  // reads the result from `company.logoDataUrl` at its very end.
  if (format === 'docx') return buildCustomerStatementDocxV24(account, await withOfficeLogo(company))
  return commercialFile({ html: buildCustomerStatementHtmlV24(account, company), title: TITLE, company }, format)
}

/** Nothing is owed for a voided sale, and nothing was paid: with its date it would look overdue. */
const dueOf = ({ status, dueDate }: CustomerCreditDebt) => (status === 'voided' ? 'Voided' : dueDate)

/**
 * Amounts stay plain numbers, so that a spreadsheet can calculate with them; the currency is named
 * once near the top instead. Blocks of different widths follow one another, parted by empty rows.
 * The cells of each debt and payment must keep the order of the header row above them, as nothing
 * else ties them together.
 */
function statementCsvRowsV24(account: OpenedAccount, company: Company): (string | number | null)[][] {
  return [
    ['Company', company.name],
    ['Contact', contactLine(company)],
    [HEADING, ''],
    ['Customer', account.customerName],
    ['Telephone', account.customerPhone],
    ['Account reference', account.accountId],
    ['As of', localTimeOf(account.asOf)],
    ['Currency', account.currency],
    ['Original credit sales', sumOf(account.debts, ({ total }) => total)],
    ['Outstanding', account.outstanding],
    ['Overdue', account.overdue],
    [],
    ['Credit sale', 'Sale date', 'Sold by', 'Original amount', 'Collected', 'Credit adjustment', 'Outstanding', 'Due'],
    ...account.debts.map((debt) => [
      debt.saleNumber,
      localTimeOf(debt.createdAt),
      debt.salesperson,
      debt.total,
      debt.paid,
      debt.adjusted,
      debt.outstanding,
      dueOf(debt),
    ]),
    [],
    ['PAYMENT ALLOCATIONS'],
    ['Date', 'Sale', 'Amount', 'Method', 'Reference', 'Collected by', 'Collection batch'],
    ...account.payments.map((payment) => [
      localTimeOf(payment.createdAt),
      payment.saleNumber,
      payment.amount,
      payment.paymentMethodLabel,
      payment.reference,
      payment.receivedBy,
      payment.collectionId ?? HISTORICAL,
    ]),
    [],
    ['Document type', 'Account statement, not a fiscal invoice or proof of a new sale'],
    [
      'Account scope',
      'POS credit on this workstation. Other device payments and Customer PO invoices may not be reflected.',
    ],
  ]
}

/**
 * Control characters in text become spaces, so a line break typed into a name or a reference can't
 * spread one record over two lines: `North\nShop` becomes `North Shop`. Numbers and nulls pass
 * unchanged. The byte order mark must be the very first character, where spreadsheet programs look
 * for it to recognise the encoding.
 */
function buildCustomerStatementCsvV24(account: OpenedAccount, company: Company): string {
  const rows = statementCsvRowsV24(account, company).map((row) =>
    row.map((cell) => (typeof cell === 'string' ? cell.replace(/[\u0000-\u001f\u007f]/g, ' ') : cell)),
  )
  return BYTE_ORDER_MARK + csvText(rows)
}

/** A table that page and Word file both show. A column's last value is its width in the Word file. */
interface Listing {
  /**
   * `kind` sets how a column is presented, and `undefined` means plain text. Every row needs one
   * cell for each column, in the same order.
   */
  readonly columns: readonly (readonly [title: string, kind: Column[1], width: number])[]
  readonly rows: readonly (readonly string[])[]
}

/**
 * Amounts are formatted here with their currency, unlike in the CSV. The date is cut to its first
 * ten characters to fit a narrow column. The last cell is a dash for a sale without a due date and
 * `Voided` for a voided one. The widths add up to 12800, so widening one column widens the whole
 * Word table unless another gives way.
 */
function salesOf({ debts, currency }: OpenedAccount): Listing {
  return {
    columns: [
      ['Sale', 'code', 1500],
      ['Date', 'code', 1400],
      ['Sold by', undefined, 1700],
      ['Original', 'amount', 1700],
      ['Paid', 'amount', 1600],
      ['Adjusted', 'amount', 1650],
      ['Outstanding', 'amount', 1750],
      ['Due', 'code', 1500],
    ],
    rows: debts.map((debt) => [
      debt.saleNumber,
      localTimeOf(debt.createdAt).slice(0, 10),
      debt.salesperson,
      ...[debt.total, debt.paid, debt.adjusted, debt.outstanding].map((amount) => formatMoney(amount, currency)),
      dueOf(debt) || '—',
    ]),
  }
}

/**
 * Keeps sixteen characters of the time, down to the minute, because several payments may fall on
 * one day. A payment from collection 12 shows `#12`, where the CSV has the bare number. The widths
 * add up to 12200.
 */
function paymentsOf({ payments, currency }: OpenedAccount): Listing {
  return {
    columns: [
      ['Paid at', 'code', 2050],
      ['Sale', 'code', 1550],
      ['Amount', 'amount', 1600],
      ['Method', undefined, 1450],
      ['Reference', undefined, 2050],
      ['Collected by', undefined, 2150],
      ['Collection', 'code', 1350],
    ],
    rows: payments.map((payment) => [
      localTimeOf(payment.createdAt).slice(0, 16),
      payment.saleNumber,
      formatMoney(payment.amount, currency),
      payment.paymentMethodLabel,
      payment.reference || '—',
      payment.receivedBy,
      payment.collectionId ? `#${payment.collectionId}` : HISTORICAL,
    ]),
  }
}

/**
 * Shared by page and Word file, so that both show the same three figures in the same order. They
 * are taken from the account as given, not added up again from its debts. `as const` keeps each
 * entry a pair of label and value instead of a loose array.
 */
function figuresOf({ outstanding, overdue, openDebts, currency }: OpenedAccount) {
  return [
    ['Outstanding', formatMoney(outstanding, currency)],
    ['Overdue', formatMoney(overdue, currency)],
    ['Open sales', openDebts],
  ] as const
}

/**
 * Both tables come from the same listings as in the Word file; the widths are dropped here, as
 * only Word uses them. Wording that isn't in a listing, such as section headings and closing
 * notes, is written separately for each form, so a change to it has to be made in both.
 */
function buildCustomerStatementHtmlV24(account: OpenedAccount, company: Company): string {
  // Each call makes one line of facts, however many pairs it is given.
  const facts = (...line: [string, string][]) => labelled('facts', [line])
  const section = (heading: string, { columns, rows }: Listing) => [
    markup`<h3>${heading}</h3>`,
    table(
      columns.map(([title, kind]) => [title, kind]),
      rows,
    ),
  ]
  const body = [
    facts(['Customer', account.customerName], ['Telephone', account.customerPhone || '—']),
    facts(
      ['Statement reference', account.accountId],
      ['As of', localTimeOf(account.asOf)],
      ['Currency', account.currency],
    ),
    pairs('figures', figuresOf(account)),
    section('Credit sales and remaining balances', salesOf(account)),
    section('Payment allocation history', paymentsOf(account)),
    footer(
      `Official account statement issued by ${company.name}. This report acknowledges recorded POS transactions; it is not a new sale or fiscal invoice.`,
      'Balances are workstation-local. Off-device payments and separately billed Customer PO invoices may not be included until the accounts are fully synchronized.',
    ),
  ]
  return documentPage({ title: TITLE, landscape: true, company, heading: HEADING, body })
}

/**
 * Builds the same content as the page out of paragraphs and tables. `company` should already have
 * been through `withOfficeLogo`, as its logo is handed on unchanged.
 */
function buildCustomerStatementDocxV24(account: OpenedAccount, company: Company): Uint8Array {
  const bold = true
  // Only amounts are aligned to the right: `['Original', 'amount', 1700]` becomes `['Original',
  // 1700, 'right']`, while a code or text column keeps just its title and width.
  const section = (heading: string, { columns, rows }: Listing) => [
    paragraph(heading, { bold, size: 26, before: 240 }),
    recordTable(
      columns.map(([title, kind, width]) => (kind === 'amount' ? [title, width, 'right'] : [title, width])),
      rows,
      { shade: 'E9F2EF', size: 17 },
    ),
  ]
  const figures = figuresOf(account).map(([label, figure]) => `${label}: ${figure}`)
  // The body is a flat list, hence the spread of each section. The coloured rule takes its colour
  // without the leading character, so `#1A2B3C` is passed as `1A2B3C`.
  const body = [
    paragraph(company.name, { bold, size: 42 }),
    paragraph(contactLine(company, ' | '), { size: 19 }),
    paragraph(' ', { rule: company.primaryColor.slice(1) }),
    paragraph(HEADING, { bold, size: 34 }),
    paragraph(`Customer: ${account.customerName}`, { bold, size: 24 }),
    paragraph(`Telephone: ${account.customerPhone || '—'}   Account reference: ${account.accountId}`),
    paragraph(`As of: ${localTimeOf(account.asOf)}   Currency: ${account.currency}`),
    paragraph(figures.join('   '), { bold, size: 24 }),
    ...section('CREDIT SALES AND OUTSTANDING BALANCES', salesOf(account)),
    ...section('PAYMENT ALLOCATION HISTORY', paymentsOf(account)),
    paragraph(
      `Official customer account statement issued by ${company.name}. Not a new sale, fiscal invoice or proof of a new payment.`,
      { before: 240 },
    ),
    paragraph(
      'Workstation-local balances. Off-device collections and separately invoiced Customer POs may not be reflected until synchronized.',
    ),
  ]
  return recordDocx(body, { landscape: true, margin: 850 }, company.logoDataUrl)
}
