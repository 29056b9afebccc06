/** A quotation as a workbook and as a Word file. Both only write out what the quotation has frozen. */
import { localTimeOf } from '../shared/format/dates.ts'
import { joined } from '../shared/format/joined.ts'
import { formatMinor } from '../shared/format/numbers.ts'
import type { CellValue } from '../shared/format/workbook.ts'
import { shownUnitPrice } from '../shared/quotations.ts'
import { type Company, contactLine } from './company.ts'
import { paragraph, type RecordColumn, recordDocx, recordTable } from './docx.ts'
import { groupedFormat, type SheetCell, type SheetRow, wrappedWorkbook } from './xlsx.ts'

type Maybe<Value> = Value | null | undefined

/**
 * An amount is a count of the currency's smallest steps, and original_precision says how many of
 * its digits are decimals: 1234550 with precision 2 is 12345.50.
 */
interface Money {
  readonly original_currency: string
  readonly original_amount_minor: number
  readonly original_precision: number
  readonly base_amount_minor?: number
  readonly rate_source?: Maybe<string>
  readonly rate_effective_at?: Maybe<string>
}

/**
 * Lines and the whole quotation carry the same three sums. The totals are read from the
 * quotation's own snapshots and never added up from the lines.
 */
interface Amounts {
  readonly net_money_snapshot?: Maybe<Money>
  readonly tax_money_snapshot?: Maybe<Money>
  readonly gross_money_snapshot?: Maybe<Money>
}

interface Line extends Amounts {
  readonly product_name: string
  readonly specification?: Maybe<string>
  readonly kind?: Maybe<string>
  readonly quantity?: Maybe<number>
  readonly unit?: Maybe<string>
  readonly unit_price_money_snapshot?: Maybe<Money>
  readonly tax_policy_snapshot?: Maybe<{ readonly policy?: Maybe<{ readonly name?: Maybe<string> }> }>
}

interface Payload extends Amounts {
  readonly quote_number: string
  readonly customer_name?: Maybe<string>
  readonly customer_phone?: Maybe<string>
  readonly customer_email?: Maybe<string>
  readonly customer_address?: Maybe<string>
  readonly valid_until?: Maybe<string>
  readonly tax_name?: Maybe<string>
  readonly notes?: Maybe<string>
  readonly lines: readonly Line[]
}

interface QuotationPapers {
  readonly quote: { readonly status: string; readonly createdAt: string; readonly payload: Payload }
  readonly company: Company
}

/**
 * The space in front belongs to the mark, which is appended directly to the description. A kind
 * not listed here gets no mark.
 */
const kindMarks: Readonly<Record<string, string>> = { service: ' [Service]', non_catalog_good: ' [Non-catalog goods]' }

/**
 * Held within 0 to 6, and used for the value and for its decimals alike, so the two can't
 * disagree.
 */
const precisionOf = (money: Money) => Math.min(6, Math.max(0, money.original_precision))

/**
 * 1234550 with precision 2 gives 12345.5. An absent amount counts as 0 in the workbook, where
 * amountText writes a dash in the Word file.
 */
function amountValue(money: Maybe<Money>): number {
  return money ? money.original_amount_minor / 10 ** precisionOf(money) : 0
}

function sumCell(money: Maybe<Money>): SheetCell {
  return { value: amountValue(money), numberFormat: groupedFormat(money ? precisionOf(money) : 0) }
}

/**
 * The currency goes with each amount because the Word table, unlike the sheet, has no column for
 * it.
 */
function amountText(money: Maybe<Money>): string {
  return money ? `${money.original_currency} ${formatMinor(money.original_amount_minor, precisionOf(money))}` : '—'
}

function description({ product_name, specification, kind }: Line): string {
  return joined(' — ', product_name, specification) + (kindMarks[kind ?? ''] ?? '')
}

/**
 * Both files rely on this order: it is that of their last four columns, and the workbook knows the
 * unit price by its being first.
 */
function lineAmounts(line: Line): Maybe<Money>[] {
  return [
    shownUnitPrice(line.unit_price_money_snapshot, line),
    line.net_money_snapshot,
    line.tax_money_snapshot,
    line.gross_money_snapshot,
  ]
}

function customerContact(payload: Payload): string {
  return joined(' | ', payload.customer_phone, payload.customer_email, payload.customer_address)
}

/**
 * Ready cells pass through and plain values are wrapped. The second test is for null, which is an
 * object to typeof; null and undefined become an empty text, while 0 stays 0.
 */
const sheetRow = (values: readonly (CellValue | SheetCell)[]): SheetRow => ({
  cells: values.map((value) => (typeof value === 'object' && value ? value : { value: value ?? '' })),
})

/**
 * Already in the form of a row, so it doesn't go through sheetRow. Columns 1, 3 and 4, counted
 * from 0, hold texts: description, unit and currency.
 */
const sheetHead: SheetRow = {
  kind: 'tableHead',
  cells: ['#', 'Description / tax treatment', 'Quantity', 'Unit', 'Currency', 'Unit price', 'Net', 'Tax', 'Gross'].map(
    // The title of a column of figures stands over them, at the right.
    (value, column) => ({ value, numeric: ![1, 3, 4].includes(column) }),
  ),
}

export function buildQuotationXlsxV24({ quote, company }: QuotationPapers): Uint8Array {
  const { payload } = quote
  const gross = payload.gross_money_snapshot
  // Seven blanks put the label in the eighth column and the sum in the ninth, under the lines'
  // gross amounts.
  const total = (label: string, money: Maybe<Money>) => [...Array<string>(7).fill(''), label, sumCell(money)]
  // The first two rows are the ones that the ranges A1:F1 and A2:H2 below refer to, so a row added
  // above them would shift what those ranges cover. An empty text gets the substitute too, not
  // only an absent one.
  const letterhead = [
    [company.name],
    [contactLine(company, ' | ')],
    ['OFFICIAL QUOTATION', payload.quote_number],
    ['Status', quote.status],
    ['Prepared', localTimeOf(quote.createdAt).slice(0, 10)],
    ['Valid until', payload.valid_until || '—'],
    ['Customer', payload.customer_name || 'Not linked'],
    ['Customer contact', customerContact(payload)],
    [],
  ]
  // Each line fills the nine columns of sheetHead in their order. The unit price goes in as a bare
  // number, the three sums with a number format of their own.
  const body = [
    ...payload.lines.map((line, at) => [
      at + 1,
      joined(' — ', description(line), line.tax_policy_snapshot?.policy?.name),
      line.quantity ?? 0,
      line.unit,
      gross?.original_currency,
      // Whoever pastes the table into a list to import pastes what is shown, and "5,500" is no price there.
      ...lineAmounts(line).map((money, column) => (column === 0 ? amountValue(money) : sumCell(money))),
    ]),
    [],
    total('Net', payload.net_money_snapshot),
    total('Tax', payload.tax_money_snapshot),
    total('TOTAL', gross),
    ['Notes', payload.notes],
    ['Historical FX source', gross?.rate_source],
    ['Document status', 'Commercial quotation, not a fiscal invoice or proof of payment'],
  ]
  const rows = [...letterhead.map(sheetRow), sheetHead, ...body.map(sheetRow)]
  // The first column holds the labels too, not only the lines' numbers.
  return wrappedWorkbook('Quotation', rows, [22, 54, 12, 12, 12, 18, 18, 18, 18], ['A1:F1', 'A2:H2'])
}

/**
 * In twips, 9400 together. The sheet is 11906 wide with 900 at either side, which leaves 10106, so
 * 706 are to spare. Cells find their column by position: the order must be that of the lines built
 * below.
 */
const columns: readonly RecordColumn[] = [
  ['#', 650],
  ['Description', 2650],
  ['Quantity', 1100],
  ['Unit price', 1450, 'right'],
  ['Net', 1150, 'right'],
  ['Tax', 1050, 'right'],
  ['Gross', 1350, 'right'],
]

/**
 * A draft differs in two places, the title and a sentence near the end; the amounts are written
 * the same way for every status.
 */
export function buildQuotationDocxV24({ quote, company }: QuotationPapers): Uint8Array {
  const { payload } = quote
  const gross = payload.gross_money_snapshot
  const isDraft = quote.status === 'draft'
  const bold = true
  // Seven texts a line, in the order of the columns. A missing quantity is written as 0 and a
  // missing amount as a dash.
  const lines = payload.lines.map((line, at) => [
    String(at + 1),
    description(line),
    `${line.quantity ?? 0} ${line.unit ?? ''}`,
    ...lineAmounts(line).map(amountText),
  ])
  // Each entry is finished XML and they are joined as they stand, so an empty text adds nothing,
  // not even a blank line. The 240 twips are 12 points of room; they also make paragraph keep the
  // title with the reference, and the net sum with the tax. The table's last row is in turn kept
  // with the net sum.
  const body = [
    paragraph(company.name, { bold, size: 38 }),
    paragraph(contactLine(company, ' | '), { size: 19 }),
    paragraph(isDraft ? 'DRAFT QUOTATION' : 'QUOTATION', { bold, size: 32, before: 240 }),
    paragraph(`Reference: ${payload.quote_number}`, { bold }),
    paragraph(`Status: ${quote.status}    Prepared: ${localTimeOf(quote.createdAt).slice(0, 10)}`),
    paragraph(`Valid until: ${payload.valid_until || '—'}`),
    paragraph(`Prepared for: ${payload.customer_name || 'Customer not yet linked'}`, { bold }),
    paragraph(customerContact(payload)),
    recordTable(columns, lines, { shade: 'EAF0F7', size: 18 }),
    paragraph(`Net: ${amountText(payload.net_money_snapshot)}`, { bold, before: 240 }),
    paragraph(`${payload.tax_name || 'Tax'}: ${amountText(payload.tax_money_snapshot)}`, { bold }),
    paragraph(`TOTAL: ${amountText(gross)}`, { bold, size: 28 }),
    paragraph(`Historical FX: ${gross?.rate_source ?? ''} · ${localTimeOf(gross?.rate_effective_at ?? '')}`),
    payload.notes ? paragraph(`Notes: ${payload.notes}`) : '',
    isDraft ? paragraph('Draft only — not yet presented to the customer.', { bold }) : '',
    paragraph(
      `Official commercial quotation issued by ${company.name}. Generated with Orvanta; not a fiscal invoice or proof of payment.`,
    ),
  ]
  // Upright, with 50 points at the top and bottom. The logo is placed before the body. A WebP one
  // must have gone through withOfficeLogo by now, since logoFor leaves it out.
  return recordDocx(body, { margin: 1000 }, company.logoDataUrl)
}
