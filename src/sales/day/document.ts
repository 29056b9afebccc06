/*
 * Turns a day's summary and the business settings into the two forms of the closing: CSV text and
 * a printable HTML page. Both are written from the one list that sectionsOf builds, so they agree
 * on which sections appear, in what order and with which figures. They differ in presentation: the
 * CSV keeps plain numbers and leaves the notes out, while the page formats the figures, prints the
 * notes and takes the shorter table heads. The code here runs no queries of its own; the caller
 * hands in a summary, frozen or live.
 */
import type { BusinessSettings } from '../../business/settings/record.ts'
import { acceptedLogo } from '../../documents/logo.ts'
import { type Markup, markup } from '../../documents/page.ts'
import { isColour } from '../../gateway/input.ts'
import { platform } from '../../platform/platform.ts'
import {
  accountabilityRows,
  cashFlowRows,
  expectedCashParts,
  hasOwnersSales,
  tillsLeftOut,
} from '../../shared/closingTables.ts'
import { csvText } from '../../shared/format/csv.ts'
import { htmlTable, SHEET_STYLE } from '../../shared/format/html.ts'
import { joined } from '../../shared/format/joined.ts'
import { formatMoney } from '../../shared/format/numbers.ts'
import type { BusinessDaySummary } from './summary.ts'

/**
 * Without a kind the value is money, and the page passes it through formatMoney; a 'count' is
 * printed as the bare number, so 3 voids stay 3. The CSV ignores the kind and writes the number
 * either way.
 */
type Figure = readonly [label: string, value: number, kind?: 'count']

interface Section {
  /**
   * Compared with the keys in `closingReportSections`. Changing one here would drop the section
   * wherever the settings still hold the old key.
   */
  readonly key: string
  readonly title: string
  /**
   * Printed on the page only; closingCsv doesn't read it.
   */
  readonly note?: string
  /** What the figures leave out: a spreadsheet has it, too. */
  readonly leftOut?: readonly string[]
  /**
   * May be empty, as for the staff section: the page then has no figures table, and the CSV no
   * blank row ahead of the table.
   */
  readonly figures: readonly Figure[]
  readonly table?: {
    readonly title?: string
    readonly heads: readonly string[]
    /** Paper is narrower than a spreadsheet. */
    readonly printedHeads: readonly string[]
    /**
     * The same rows stand under `heads` in the CSV and under `printedHeads` on paper, so both
     * lists need the same columns in the same order as the cells.
     */
    readonly rows: readonly (readonly (string | number)[])[]
  }
}

/**
 * Keyed by the part names that expectedCashParts returns, which are looked up here to word the
 * note on expected till cash.
 */
const tillParts = {
  openingFloat: 'opening float',
  cashSales: 'cash sales',
  creditCollections: 'customer collections in cash',
  cashRefunds: 'cash refunds',
  cashIn: 'cash in',
  cashOut: 'cash out',
}

/** What the owner chose to have in the closing, for both of its files. */
function sectionsOf(day: BusinessDaySummary, settings: BusinessSettings): Section[] {
  const { closingReportSections, debtsEnabled, currency } = settings
  // Built whatever the settings say, but spread into the control section only while debts are
  // enabled. The purchases section shows supplier credit purchases even without them.
  const debts: Figure[] = [
    ['Credit sales', day.creditSalesCreated],
    ['Customer collections', day.creditCollections],
    ['Outstanding receivables', day.outstandingReceivables],
    ['Overdue receivables', day.overdueReceivables, 'count'],
    ['Supplier credit purchases', day.supplierCreditPurchases],
    ['Supplier debt payments', day.supplierDebtPayments],
    ['Outstanding payables', day.outstandingPayables],
    ['Overdue payables', day.overduePayables, 'count'],
  ]
  // With nobody in the list this is an empty string, and so the sentence built on it in the cash
  // note falls away. The same test guards the breakdown of the till.
  const uncounted = day.cashOutsideShifts
    .map(({ employee, amount }) => `${employee} ${formatMoney(amount, currency)}`)
    .join(', ')
  const till = expectedCashParts(day)
    .map(([part, amount]) => `${tillParts[part]} ${formatMoney(amount, currency)}`)
    .join(', ')
  // Label and value read as one sentence: with a tax of 40 the row says that the tax comes to
  // another 40. The row is added only when the tax is above zero.
  const taxOnTop: Figure[] = [['Sales are without tax, which comes to another', day.salesTax]]
  const sections: Section[] = [
    {
      key: 'performance',
      title: 'Operating performance',
      figures: [
        ['Revenue', day.revenue],
        ['COGS', day.cogs],
        ['Gross profit', day.grossProfit],
        ['Operating expenses', day.operatingExpenses],
        ['Net operating profit', day.netOperatingProfit],
        ['Transactions', day.transactions, 'count'],
        ...(day.salesTax > 0 ? taxOnTop : []),
      ],
    },
    {
      key: 'purchases',
      title: 'Purchases & inventory',
      note: 'Stock purchases are inventory movement, not immediate operating expense. Their cost enters COGS as stock is sold or consumed.',
      figures: [
        ['Stock purchased today', day.stockPurchases],
        ['Ingredients purchased', day.ingredientPurchases],
        ['Retail stock purchased', day.retailPurchases],
        ['Supplier purchases paid', day.paidSupplierPurchases],
        ['Supplier purchases on credit', day.supplierCreditPurchases],
        ['Closing stock value', day.closingStockValue],
      ],
    },
    {
      key: 'cash',
      title: 'Cash & payments',
      note: joined(
        ' ',
        till && `Expected till cash: ${till}.`,
        uncounted && `Staff also took cash without a shift, which no count covers: ${uncounted}.`,
      ),
      leftOut: tillsLeftOut(day, (amount) => formatMoney(amount, currency)).map(([english]) => english),
      figures: [
        ['Expected till cash', day.cashExpected],
        ['Counted till cash', day.cashCounted],
        ['Till cash variance', day.cashVariance],
      ],
      table: {
        title: 'Cash movement by method',
        heads: ['Payment method', 'Net sales inflow', 'Supplier payments', 'Operating expenses', 'Net cash movement'],
        printedHeads: ['Method', 'Net sales', 'Supplier payments', 'Operating expenses', 'Net movement'],
        rows: cashFlowRows(day),
      },
    },
    {
      key: 'control',
      title: 'Control & exceptions',
      figures: [
        ['Refunds', day.refundsTotal],
        ['Voids', day.voids, 'count'],
        ['Inventory losses', day.lossesTotal],
        ['Stock variance value', day.stockVarianceValue],
        ['Price variance', day.priceVariance],
        ...(debtsEnabled ? debts : []),
      ],
    },
    {
      key: 'staff',
      title: 'Employee accountability',
      note: hasOwnersSales(day) ? 'Without the owner’s own sales.' : '',
      figures: [],
      table: {
        heads: ['Employee', 'Transactions', 'Sales', 'Refunds', 'Price variance', 'Cash shortage', 'Cash overage'],
        printedHeads: ['Employee', 'Transactions', 'Sales', 'Refunds', 'Price variance', 'Shortage', 'Overage'],
        rows: accountabilityRows(day),
      },
    },
  ]
  // Operating performance stays in whatever the owner chose. The filter keeps the order of the
  // list above, not that of the settings: a choice of 'staff' and 'cash' gives performance, cash,
  // staff.
  return sections.filter(({ key }) => key === 'performance' || closingReportSections.includes(key))
}

/**
 * An empty name falls back as well, not only a missing one, because of `||` in place of `??`.
 */
const shopNameOf = (settings: BusinessSettings) => settings.shopName || 'Quillmart'

export function closingCsv(day: BusinessDaySummary, settings: BusinessSettings): string {
  // Each section becomes a blank row, its title in capitals, the figures, the left-out sentences
  // and then the table. A second blank row parts figures from table only where both exist, so the
  // staff table's heads follow directly on the title.
  const sections = sectionsOf(day, settings).flatMap(({ title, figures, leftOut = [], table }) => [
    [],
    [title.toUpperCase(), ''],
    ...figures.map(([label, value]) => [label, value]),
    ...leftOut.map((sentence) => [sentence]),
    ...(table && figures.length > 0 ? [[]] : []),
    ...(table ? [table.heads, ...table.rows] : []),
  ])
  // The mark in front tells a spreadsheet that the text is UTF-8.
  return `\uFEFF${csvText([['Orvanta Daily Closing', shopNameOf(settings)], ['Date', day.businessDate], ...sections])}`
}

/**
 * The brand goes into the stylesheet as raw text, so the caller must pass a checked colour;
 * closingPage hands over only what isColour accepts, or its fixed blue.
 */
const style = (brand: string) => `
  @page { size: A4; margin: 10mm }
  ${SHEET_STYLE}
  body { margin: 0; color: #0f172a; font: 11px/1.4 'Segoe UI', Arial, sans-serif; font-variant-numeric: tabular-nums }
  header { display: flex; align-items: center; gap: 12px; padding-bottom: 10px; border-bottom: 3px solid ${brand} }
  header img { max-width: 64px; max-height: 64px; object-fit: contain }
  header div { flex: 1 }
  h1 { margin: 0; font-size: 20px; line-height: 1.2; overflow-wrap: anywhere }
  h2 { margin: 10px 0 3px; font-size: 13px }
  h3 { margin: 8px 0 2px; font-size: 11px }
  p { margin: 2px 0; color: #475569 }
  section, tr { break-inside: avoid }
  table { width: 100%; border-collapse: collapse }
  th, td { padding: 0.5px 6px; border-bottom: 1px solid #e2e8f0; text-align: right }
  th { background: #f1f5f9; color: #475569 }
  tr > :first-child { text-align: left; overflow-wrap: anywhere }
  td:last-child { white-space: nowrap }
  .figures td:last-child { font-weight: 600 }
  footer { margin-top: 12px; color: #475569; font-size: 9px; text-align: center; break-before: avoid }`

/** The page that becomes the closing's PDF. */
export function closingPage(day: BusinessDaySummary, settings: BusinessSettings): string {
  const { primaryColor, currency } = settings
  // A falsy result leaves the image out of the header, and the name and title stand there alone.
  const logo = acceptedLogo(settings.businessLogoDataUrl)
  const title = `Orvanta Daily Closing · ${day.businessDate}`
  // Text such as the title is passed as a plain string, while the finished stylesheet is wrapped
  // as `{ html }` to go in as markup. The `.html` at the end takes the string out of the result,
  // which is what the caller prints.
  return markup`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${title}</title>
<style>${{ html: style(isColour(primaryColor) ? primaryColor : '#1D4ED8') }}</style></head><body>
<header>${logo && markup`<img src="${logo}" alt="">`}
<div><h1>${shopNameOf(settings)}</h1><p>${title}</p></div><p>Quillmart ${platform().version}</p></header>
${sectionsOf(day, settings).map((section) => printedSection(section, currency))}
<footer>Powered by Orvanta · Canonical profit formulas remain unchanged by report visibility preferences.</footer>
</body></html>`.html
}

function printedSection({ title, note, leftOut = [], figures, table }: Section, currency: string): Markup {
  // On paper the left-out sentences run on from the note in one paragraph, whereas the CSV gives
  // each a row of its own.
  const remarks = joined(' ', note, ...leftOut)
  const rows = figures.map(
    ([label, value, kind]) =>
      markup`<tr><td>${label}</td><td>${kind === 'count' ? value : formatMoney(value, currency)}</td></tr>`,
  )
  // Each optional part hangs on its own condition. The staff section has neither figures nor a
  // table title, so its heading is followed by the remark, if there is one, and then the table.
  // Table rows go to htmlTable as they are: the money formatting above applies to the figures
  // alone.
  return markup`<section><h2>${title}</h2>${remarks && markup`<p>${remarks}</p>`}
${rows.length > 0 && markup`<table class="figures">${rows}</table>`}
${table?.title && markup`<h3>${table.title}</h3>`}
${table && { html: htmlTable([table.printedHeads, ...table.rows]) }}</section>`
}
