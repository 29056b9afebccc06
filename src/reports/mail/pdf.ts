/** A report as the page that is printed and attached to its mail. */
import { type Column, type Content, type Markup, markup, type Pair, pairs, table } from '../../documents/page.ts'
import { pageStyle } from '../../documents/pageStyle.ts'
import { CREDIT_LINE, companyInitials, mailHeaderPalette } from '../../services/mail/frame.ts'
import { dotted } from '../../shared/format/joined.ts'
import { oneDecimal, percent, quantity } from '../format.ts'
import { percentChange } from '../periods.ts'
import { expenseLabel, paymentLabel, type TextKey } from './texts.ts'
import { type ReportView, tones } from './view.ts'

/**
 * Builds the page from nested markup and takes the string out at the very end. The printer gets
 * this string alone, so the style sheet is written into the head.
 */
export function pdfHtml(view: ReportView): string {
  const { data, say, pulse } = view
  const { from, to } = data.period
  // The order of printing. An entry that is null, false or empty stands for a part left out: the
  // note, the pulse, the debts or the menu. The stock and trade tables are there in each report,
  // with a text in place of missing rows.
  const body = [
    letterhead(view),
    markup`<h2>${say(pulse ? 'performanceAndPulse' : 'performance')}<small>${say('source')}</small></h2>`,
    pairs('figures', figures(view)),
    view.note && markup`<p class="note">${view.note}</p>`,
    pulseTable(view),
    data.debtsEnabled && debtTables(view),
    data.preparedMenu.length > 0 && menuTable(view),
    stockTable(view),
    tradeTables(view),
    markup`<section class="footer"><span>${data.shopName} · ${from} → ${to}</span><span>${CREDIT_LINE}</span></section>`,
  ]
  // The style goes in as an object with html, the shape of finished markup, and not as text. HTML
  // entities aren't decoded inside a style element, so an escaped > would break selectors such as
  // body > h2.
  const head = markup`<meta charset="utf-8"><title>${view.subject}</title><style>${{ html: style(view) }}</style>`
  return markup`<!doctype html><html lang="${data.language}"><head>${head}</head><body>${body}</body></html>`.html
}

/** The business's other papers, set closer: a month has many tables. */
function style({ data, headingColour }: ReportView): string {
  // The monogram takes its colours from the palette of the mail header, so that paper and mail
  // match.
  const { background, onHeader } = mailHeaderPalette(data)
  // One class for each tone, named by its key. The tables use these names: critical and attention
  // for the stock, and the severity of an item for its dot. A renamed tone would leave them
  // without colour.
  const colours = Object.entries(tones).map(([tone, colour]) => `.${tone} { color: ${colour}; }`)
  // The shared page style comes first, since of two rules with equal weight the later one wins.
  // The dot of a signal is filled with currentColor, and so follows the tone class on it. The
  // footer avoids a break before it, so as not to stand alone on a last page.
  return `${pageStyle(false, data.primaryColor)}
@page { margin: 10mm; }
body, table { font-size: 10.5px; }
h1, h2, h3 { color: ${headingColour}; }
header { margin-bottom: 0; }
.monogram { width: 56px; border-radius: 10px; font: 700 21px/56px Arial, sans-serif; text-align: center; background: ${background}; color: ${onHeader}; }
body > h2 { margin-top: 16px; font-size: 15px; }
body > h3 { margin-top: 14px; font-size: 12.5px; }
body > h3 + table { margin-top: 6px; }
.figures { grid-template-columns: repeat(3, 1fr); gap: 7px; }
.figures .pair { padding: 7px 11px; break-inside: avoid; }
.figures .pair > b { font-size: 14.5px; }
th, td { padding: 4px 8px; }
th { font-size: 8.5px; letter-spacing: 0.04em; text-transform: uppercase; }
.signal { display: flex; align-items: baseline; gap: 7px; }
.signal > i { flex: none; width: 7px; height: 7px; border-radius: 50%; background: currentColor; }
.footer { display: flex; justify-content: space-between; gap: 16px; margin-top: 14px; break-before: avoid; }
${colours.join('\n')}`
}

function letterhead({ data, title, subtitle }: ReportView): Markup {
  // Without a logo the initials of the shop stand in its place, so the header keeps its mark.
  const mark = data.logoDataUrl
    ? markup`<img src="${data.logoDataUrl}" alt="">`
    : markup`<div class="monogram">${companyInitials(data.shopName.trim())}</div>`
  // With no contacts to join, the second paragraph is left out and not printed empty.
  const contacts = dotted(data.contactPhone, data.contactEmail, data.address)
  const lines = [markup`<p><b>${title}</b> · ${subtitle}</p>`, contacts && markup`<p>${contacts}</p>`]
  return markup`<header>${mark}<div class="company"><h1>${data.shopName}</h1>${lines}</div></header>`
}

function figures({ data, say, money, isLong }: ReportView): Pair[] {
  // An amount of money, with a small note beneath it where one is given.
  const box = (key: TextKey, amount: number, note?: string): Pair => [
    say(key),
    [money(amount), note && markup`<small>${note}</small>`],
  ]
  // Takes one key for both periods, so a figure can't be compared with a different one of the
  // period before.
  const change = (figure: 'netSales' | 'netOperatingProfit') =>
    `${say(isLong ? 'compared' : 'comparedWithDay')} ${percent(percentChange(data[figure], data.previous[figure]))}`
  const debts = [
    box('owedToUs', data.outstandingReceivables, `${say('collectedInPeriod')}: ${money(data.creditCollections)}`),
    box('owedByUs', data.outstandingPayables, `${say('paidInPeriod')}: ${money(data.supplierPayments)}`),
  ]
  // Transactions and items sold are counts and bypass box, which would print them as money. Sales
  // tax has its box even at 0, while the HTML mail drops that row. There are 11 boxes, and 13 with
  // debts, set in rows of three by the style.
  return [
    box('netSalesShort', data.netSales, change('netSales')),
    box('salesTax', data.salesTax),
    box('withTax', data.grossSalesWithTax),
    box('grossProfitShort', data.grossProfit),
    box('netProfit', data.netOperatingProfit, change('netOperatingProfit')),
    box('expenses', data.operatingExpenses),
    [say('transactions'), data.transactions],
    [say('itemsSold'), quantity(data.itemsSold)],
    box('refunds', data.refunds),
    box('purchases', data.purchases),
    box('cashVariance', data.cashVariance),
    ...(data.debtsEnabled ? debts : []),
  ]
}

/**
 * Keeps the title of a column beside the function that fills it, so that a column can be added,
 * moved or removed in one place. The kind is handed on to the table unchanged.
 */
type Cell<Row> = readonly [title: TextKey, of: (row: Row) => Content, kind?: Column[1]]

/** A table under its heading; the second text stands for its rows when it has none. */
function section<Row>(
  { say }: ReportView,
  [heading, empty]: readonly [TextKey, TextKey?],
  rows: readonly Row[],
  cells: readonly Cell<Row>[],
): Markup {
  // Splits the cells in two: titles and kinds make the columns, and the functions are run on each
  // row in the same order. Three cells and two rows give three columns and two rows of three
  // values.
  const columns = cells.map(([title, , kind]): Column => [say(title), kind])
  const body = rows.map((row) => cells.map(([, of]) => of(row)))
  // A heading without a second text gives an empty string for a table without rows. That suits a
  // caller that has made sure of its rows.
  return markup`<h3>${say(heading)}</h3>${table(columns, body, { empty: empty ? say(empty) : '' })}`
}

function pulseTable(view: ReportView): Content {
  // Null leaves the whole section out. A pulse with no items is something else: it prints the
  // heading with noExceptions.
  if (!view.pulse) return null
  // One table for both lists, with what needs attention first; the HTML mail has a block for each.
  // The severity is used as a class name and colours the dot, not the title.
  const items = [...view.pulse.attention, ...view.pulse.positive]
  return section(view, ['pulseTable', 'noExceptions'], items, [
    ['signal', ({ severity, title }) => markup`<b class="signal"><i class="${severity}"></i>${title}</b>`],
    ['why', ({ detail }) => detail],
    ['suggested', ({ action }) => action],
  ])
}

function debtTables(view: ReportView): Content {
  const { data, money } = view
  // Asked for only with debts enabled. Both tables are then printed even when nobody owes
  // anything, each with its own text for that. The dash stands for an empty due date or reference
  // as well as for a missing one.
  return [
    section(view, ['receivables', 'noReceivables'], data.receivables, [
      ['customer', (debt) => debt.customerName],
      ['sale', (debt) => debt.saleNumber, 'code'],
      ['original', (debt) => money(debt.originalAmount), 'amount'],
      ['collected', (debt) => money(debt.paid), 'amount'],
      ['adjusted', (debt) => money(debt.adjusted), 'amount'],
      ['outstanding', (debt) => money(debt.outstanding), 'amount'],
      ['dueDate', (debt) => debt.dueDate || '—', 'code'],
    ]),
    section(view, ['payables', 'noPayables'], data.payables, [
      ['supplier', (debt) => debt.supplier],
      ['delivery', (debt) => debt.receiptNumber, 'code'],
      ['reference', (debt) => debt.supplierReference || '—'],
      ['original', (debt) => money(debt.originalAmount), 'amount'],
      ['paid', (debt) => money(debt.paid), 'amount'],
      ['outstanding', (debt) => money(debt.outstanding), 'amount'],
      ['dueDate', (debt) => debt.dueDate || '—', 'code'],
    ]),
  ]
}

function menuTable(view: ReportView): Content {
  // Has no text for an empty list, because pdfHtml asks for this table only when there are rows.
  // Nothing is cut off here, unlike in the mail. A variance above 0 gets a plus sign, so that a
  // surplus can't be taken for a plain quantity; 0 and less go as quantity writes them.
  return section(view, ['menu'], view.data.preparedMenu, [
    ['date', (line) => line.businessDate, 'code'],
    ['menuItem', (line) => line.name],
    ['prepared', (line) => quantity(line.preparedQuantity), 'num'],
    ['sold', (line) => quantity(line.soldQuantity), 'num'],
    ['remaining', (line) => quantity(line.physicalRemaining), 'num'],
    ['waste', (line) => quantity(line.wasteQuantity), 'num'],
    ['variance', (line) => (line.varianceQuantity > 0 ? '+' : '') + quantity(line.varianceQuantity), 'num'],
    ['submittedBy', (line) => line.submittedBy],
  ])
}

function stockTable(view: ReportView): Content {
  const { data, say } = view
  // Both marks are made once and shared by the rows. Any status but 'out' is printed as low.
  const out = markup`<b class="critical">${say('out')}</b>`
  const low = markup`<b class="attention">${say('low')}</b>`
  // Days of cover are shown for products that are out, too, and a dash stands for null alone: a
  // cover of 0 is printed as a number.
  return section(view, ['stock', 'noStockAlerts'], data.stockAlerts, [
    ['product', ({ name }) => markup`<b>${name}</b>`],
    ['remaining', ({ stock, unit }) => `${quantity(stock)} ${unit}`, 'num'],
    ['threshold', ({ threshold }) => quantity(threshold), 'num'],
    ['daysCover', ({ daysCover }) => (daysCover === null ? '—' : oneDecimal(daysCover)), 'num'],
    ['status', ({ status }) => (status === 'out' ? out : low), 'code'],
  ])
}

function tradeTables(view: ReportView): Content {
  const { data, say, money } = view
  // Growth comes ready with the rows and is just formatted, whereas the boxes above work out their
  // change from two amounts. Names of expenses and payment methods pass through a label for the
  // language of the report, and the type of a loss is itself a text key. The sales of the team are
  // headed salesWithoutTax as soon as the period has any sales tax.
  return [
    section(view, ['topProducts', 'noSales'], data.topProducts, [
      ['product', (product) => product.name],
      ['quantity', (product) => quantity(product.quantity), 'num'],
      ['revenue', (product) => money(product.revenue), 'amount'],
      ['change', (product) => percent(product.growth), 'num'],
    ]),
    section(view, ['expenseTrends', 'noExpenses'], data.expenseTrends, [
      ['expenseCategory', (trend) => expenseLabel(data.language, trend.name)],
      ['current', (trend) => money(trend.amount), 'amount'],
      ['previous', (trend) => money(trend.previousAmount), 'amount'],
      ['change', (trend) => percent(trend.growth), 'num'],
    ]),
    section(view, ['team', 'noTeam'], data.employees, [
      ['employee', (seller) => seller.name],
      ['transactionsShort', (seller) => seller.transactions, 'num'],
      [data.salesTax ? 'salesWithoutTax' : 'sales', (seller) => money(seller.sales), 'amount'],
    ]),
    section(view, ['payments', 'noPayments'], data.payments, [
      ['method', (payment) => paymentLabel(data.language, payment.label)],
      ['sales', (payment) => money(payment.amount), 'amount'],
    ]),
    section(view, ['losses', 'noLosses'], data.lossItems, [
      ['product', (loss) => loss.name],
      ['type', (loss) => say(loss.type)],
      ['quantity', (loss) => quantity(loss.quantity), 'num'],
      ['value', (loss) => money(loss.value), 'amount'],
    ]),
  ]
}
