/** The report as one page that needs nothing beside it, for the back end to print. */
import { escapeHtml, htmlTable } from '../../../shared/format/html.ts'
import { formatMoney, withoutNoise } from '../../../shared/format/numbers.ts'
import { APP_VERSION } from '../../../shared/version.ts'
import type { BusinessSettings } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { type TextKey, translator } from '../../text/index.ts'
import { printStyle } from './printStyle.ts'
import { hasSold, type PeriodReport, type ReportTab, refundsTitle } from './report.ts'
import { type ReportTableKind, reportTableRows, type TableSettings } from './tables.ts'

/**
 * The settings the tables need, with those for the letterhead and the brand colour added.
 */
type PrintSettings = TableSettings & Pick<BusinessSettings, 'shopName' | 'primaryColor' | 'businessLogoDataUrl'>

/** `say` and `money` answer markup. */
interface Printing {
  readonly report: PeriodReport
  readonly settings: PrintSettings
  readonly say: (key: TextKey) => string
  readonly money: (amount: number) => string
}

/**
 * Texts and amounts are escaped once, in `say` and `money`, and the functions below put the
 * answers into their markup as they are. Escaping them again would print entities such as
 * `&amp;amp;`. Values taken straight from the report or the settings have to go through
 * `escapeHtml` where they are used. The overview is a page of several parts; any other tab prints
 * as its one table.
 */
export function reportPrintHtml(report: PeriodReport, settings: PrintSettings, tab: ReportTab): string {
  const t = translator(settings.language)
  const say = (key: TextKey) => escapeHtml(t(key))
  const money = (amount: number) => escapeHtml(formatMoney(amount, settings.currency))
  const printing = { report, settings, say, money }
  return `<!doctype html><html lang="${escapeHtml(settings.language)}">
<head><meta charset="utf-8"><title>${say('reports')}</title><style>${printStyle}</style></head>
<body style="--brand: ${escapeHtml(settings.primaryColor)}">
${letterhead(printing)}
${tab === 'overview' ? overview(printing) : table(printing, tab)}
<footer><span>${say('reportGenerated')}</span><span>Orvanta ${APP_VERSION}</span></footer>
</body></html>`
}

/**
 * The logo is left out when none is set. The time printed is that of making the page, not that of
 * loading the report.
 */
function letterhead({ report, settings, say }: Printing): string {
  const { businessLogoDataUrl: logo, shopName, language } = settings
  return `<header>${logo ? `<img src="${escapeHtml(logo)}" alt="">` : ''}
<div><h1>${escapeHtml(shopName)}</h1><p class="muted">Orvanta · ${say('reports')}</p></div>
<div class="period"><b>${say('reportPeriod')}</b><p>${escapeHtml(report.from)} → ${escapeHtml(report.to)}</p>
<p class="muted">${say('generatedAt')}: ${formatDateTime(new Date().toISOString(), language)}</p></div></header>`
}

/**
 * The parts are strings in the order they are printed. A part that doesn't apply is spread from an
 * empty array, which leaves no blank line behind. Only the debt tables are set in a card with a
 * heading.
 */
function overview(printing: Printing): string {
  const { report, settings, say } = printing
  const debts = report.debtsEnabled ? (['receivables', 'payables'] as const) : []
  return [
    metrics(printing),
    ...(settings.tendersEnabled ? [`<p class="note">${say('invoicesLeftOut')}</p>`] : []),
    charts(printing),
    ...(['employees', 'products', 'losses'] as const).map((kind) => table(printing, kind)),
    ...debts.map((kind) => card(say(kind), table(printing, kind))),
  ].join('\n')
}

/**
 * Both arguments go in unescaped, so the title must come from `say` and the content must already
 * be markup.
 */
const card = (title: string, content: string) => `<section class="card"><h2>${title}</h2>${content}</section>`

/**
 * Each name in `figures` and `debts` is both a field of the summary and the key of its text, which
 * is why one `box` call serves them all. With tax, three boxes take the place of the single sales
 * box. Without tax or refunds but with debts there are 1 + 1 + 4 + 2 = 8.
 */
function metrics({ report: { summary, debtsEnabled }, say, money }: Printing): string {
  const box = (name: TextKey, value: string | number) =>
    `<div class="metric"><span>${say(name)}</span><b>${value}</b></div>`
  const figures = ['grossProfit', 'operatingExpenses', 'netOperatingProfit', 'priceVariance'] as const
  const debts = debtsEnabled ? (['outstandingReceivables', 'outstandingPayables'] as const) : []
  const boxes = [
    ...(summary.salesTax
      ? [
          box('netAmount', money(summary.taxableNetSales)),
          box('tax', money(summary.salesTax)),
          box('grossTotal', money(summary.grossSalesWithTax)),
        ]
      : [box('sales', money(summary.sales))]),
    ...(summary.taxNetRefunds > 0 ? [box(refundsTitle(summary.taxRefunds), money(summary.taxNetRefunds))] : []),
    box('transactions', summary.transactions),
    ...[...figures, ...debts].map((name) => box(name, money(summary[name]))),
  ]
  return `<div class="metrics">${boxes.join('')}</div>`
}

type Bar = readonly [label: string, sales: number]

function charts({ report, say, money }: Printing): string {
  /** The longest bar is the largest of `among`, which need not be shown. */
  const chart = (title: TextKey, empty: TextKey, bars: readonly Bar[], among: readonly { sales: number }[]) => {
    // Starting from 1 keeps the division below defined when the list is empty or nothing was sold.
    const scale = among.reduce((most, { sales }) => Math.max(most, sales), 1)
    const lines = bars.map(([label, sales]) => {
      // With a scale of 200, sales of 50 give 25.0%. Sales of 1 would give 0.5% and are raised to
      // 2.0%, so that a bar stays visible; zero gets the same 2.0%.
      const bar = `<i style="width: ${Math.max(2, (sales / scale) * 100).toFixed(1)}%"></i>`
      return `<span>${escapeHtml(label)}</span><div class="track">${bar}</div><b>${money(sales)}</b>`
    })
    return card(
      say(title),
      lines.length ? `<div class="bars">${lines.join('')}</div>` : `<p class="muted">${say(empty)}</p>`,
    )
  }
  // Prints the last 16 points but scales them by the whole trend. If the best of 31 days was the
  // third, no printed bar reaches full width.
  const points = report.trend.slice(-16).map(({ label, sales }): Bar => [label, sales])
  // Takes the first five as they come: the report's own order decides which products appear.
  const products = report.products.slice(0, 5).map(({ productName, sales }): Bar => [productName, sales])
  const sellers = report.byEmployee.filter(hasSold).map(({ fullName, sales }): Bar => [fullName, sales])
  return `<div class="charts">${chart('salesTrend', 'noSalesTrend', points, report.trend)}
${chart('topProducts', 'noProductsSold', products, report.products)}
${chart('salesByEmployee', 'noEmployeeSales', sellers.slice(0, 8), report.byEmployee)}</div>`
}

/** A day, a time or a document's number, which would otherwise be broken at a hyphen. */
const isCode = (cell: unknown) => /^([\w-]{0,20}|[\d-]{10} [\d:]{8})$/.test(String(cell ?? ''))

/** Figures stand at the right. A table of many columns is set smaller, and the widest lies across the sheet. */
function table({ report, settings }: Printing, kind: ReportTableKind): string {
  // The first row is the head, and the width comes from the longest row, as a note's row has a
  // single cell.
  const rows = reportTableRows(report, settings, kind).map((row) => row.map(withoutNoise))
  const width = rows.reduce((most, row) => Math.max(most, row.length), 0)
  // Up to 8 columns keep the normal size, 9 or 10 are "wide", and 11 or more are "widest", which
  // the style sheet turns to landscape once there are rows.
  const classes = ['table', width > 10 ? 'widest' : width > 8 ? 'wide' : '']
  // A note is alone in its row.
  const body = rows.slice(1).filter((row) => row.length > 1)
  // One number is enough to make a column figures, so gaps between them do no harm, whereas a code
  // column needs every cell to fit. Empty cells fit too. Classes count from 1, as `:nth-child`
  // does: the column at index 2 becomes `figures-3`.
  for (let at = 0; at < width; at++) {
    const cells = body.map((row) => row[at])
    if (cells.some((cell) => typeof cell === 'number')) classes.push(`figures-${at + 1}`)
    else if (cells.every(isCode)) classes.push(`codes-${at + 1}`)
  }
  return `<div class="${classes.join(' ')}">${htmlTable(rows)}</div>`
}
