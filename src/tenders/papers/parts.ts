/** What several of a tender's papers show alike. They are in English, whatever the business's language. */
import {
  type Column,
  type Content,
  type Markup,
  markup,
  measured,
  note,
  type Pair,
  pairs,
  table,
} from '../../documents/page.ts'
import { formatMinorExact } from '../../shared/format/numbers.ts'
import type { TenderDetail, TenderLine } from '../../shared/tenders/records.ts'

const dayFormat = { day: '2-digit', month: 'short', year: 'numeric' } as const

/** "05 Jan 2025". A time without a zone shows the day that it names; what is no date stays as it is. */
export function commercialDateV24(value: string | null): string {
  const text = value?.trim()
  if (!text) return '—'
  const day = /^(\d{4}-\d\d-\d\d)(?:[ T][\d:.]+)?$/.exec(text)?.[1]
  const date = new Date(day ? `${day}T12:00:00` : text)
  // The parser turns 30 February into 2 March.
  const isDate = day ? date.getDate() === Number(day.slice(8)) : /^\d{4}-/.test(text) && !Number.isNaN(date.getTime())
  return isDate ? date.toLocaleDateString('en-GB', dayFormat) : text
}

export const inOwn = (amount: number, of: { readonly currency_code: string; readonly currency_precision: number }) =>
  formatMinorExact(amount, of.currency_code, of.currency_precision)

export const inBase = (amount: number, of: { readonly base_currency: string; readonly base_precision: number }) =>
  formatMinorExact(amount, of.base_currency, of.base_precision)

const inBid = (amount: number, tender: TenderDetail) =>
  formatMinorExact(amount, tender.currencyCode, tender.currencyPrecision)

export const nameOf = (line: TenderLine | undefined) => line?.description || line?.productName || 'Item'

export const heading = (text: string): Markup => markup`<h2>${text}</h2>`

export const remark = (leadIn: string, text: Content): Markup => note(markup`<b>${leadIn}</b> ${text}`)

export function taxTotals(tender: TenderDetail, net: string, tax: string, gross: string): Pair[] {
  return [
    ['Net', net],
    [tender.taxName || 'Tax', tax],
    ['Total', gross, 'grand'],
  ]
}

export function quotedTotals(tender: TenderDetail): Markup {
  const { quotedNetMinor: net, quotedTaxMinor: tax, quotedGrossMinor: gross } = tender
  return pairs('totals', taxTotals(tender, inBid(net, tender), inBid(tax, tender), inBid(gross, tender)))
}

export const noRequirements = { empty: 'No requirements recorded.' }

/** The titles are those of the unit price, the net amount, the tax and the gross amount. */
export function requirementTable(tender: TenderDetail, titles: readonly string[]): Markup {
  const rows = tender.lines.map((line) => [
    line.lineNo,
    markup`<b>${nameOf(line)}</b>${line.specification && markup`<br><small class="lines">${line.specification}</small>`}`,
    measured(line.quantity, line.unit),
    ...[line.quotedUnitPriceMinor, line.quotedNetMinor, line.quotedTaxMinor, line.quotedGrossMinor].map((amount) =>
      inBid(amount, tender),
    ),
  ])
  const amounts = titles.map((title): Column => [title, 'num'])
  return table([['#', 'code'], ['Requirement'], ['Qty', 'code'], ...amounts], rows, noRequirements)
}
