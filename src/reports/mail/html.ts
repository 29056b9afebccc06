/** A report as the body of its mail: what the owner reads on a phone. The PDF has the rest. */
import { INK, layoutTable, signatureMail, textBlock } from '../../services/mail/frame.ts'
import { heroPanel } from '../../services/notices/drawing.ts'
import { oneDecimal, percent, quantity } from '../format.ts'
import type { PulseItem } from '../insights/insight.ts'
import { percentChange } from '../periods.ts'
import type { TextKey } from './texts.ts'
import { type ReportView, servings, tones } from './view.ts'

/**
 * Neither style string ends in a semicolon, so whoever appends to one must put it in. What is
 * appended wins over the same property before it: the colour of a figure over INK, the 12px of an
 * advice over 13px. The styles stand inline because many mail programs drop style sheets.
 */
const strong = `font-size:13px;line-height:19px;font-weight:700;color:${INK}`
const quiet = 'font-size:13px;line-height:19px;color:#526174'

/**
 * Each part below is a string of HTML, and an empty one where the report has nothing for it, so
 * the parts can be joined without a check. The order of the list is the order on the screen.
 */
export function emailHtml(view: ReportView): string {
  const { data, say, money, pulse } = view
  const summary = [
    [say('netSales'), money(data.netSales)],
    [say('netProfit'), money(data.netOperatingProfit)],
  ] as const
  const content = [
    heroPanel({ figures: summary, size: 22 }),
    introduction(view),
    block(view, 'performance', performanceRows(view)),
    textBlock(view.note || '', `padding-top:9px;${quiet}`),
    block(view, 'attention', pulseRows(view, pulse?.attention)),
    block(view, 'stock', stockRows(view)),
    block(view, 'menu', menuRows(view)),
    block(view, 'positive', pulseRows(view, pulse?.positive)),
  ]
  // Debts come first in the choice of the notice: with debts and a pulse both there, it is
  // attachedWithDebts. The pulse decides only where debts are off.
  return signatureMail({
    brand: data,
    locale: data.language,
    category: say('category'),
    title: view.title,
    subtitle: view.subtitle,
    content: content.join('\n'),
    notice: say(data.debtsEnabled ? 'attachedWithDebts' : pulse ? 'attachedWithPulse' : 'attachedWithTeam'),
    includeTin: true,
  })
}

/**
 * Says which mode the pulse is in, above the figures. Any mode but 'full' is worded as
 * pulseImportant.
 */
function introduction({ data, say, pulse }: ReportView): string {
  if (!pulse) return ''
  const words =
    textBlock(say('pulse'), strong) + textBlock(say(pulse.mode === 'full' ? 'pulseFull' : 'pulseImportant'), quiet)
  return `<div style="padding:11px 14px;background:#F6F8FB;border-left:3px solid ${data.primaryColor}">${words}</div>`
}

/** Nothing where there are no rows. */
function block({ say, headingColour }: ReportView, heading: TextKey, rows: readonly string[]): string {
  // Without this a heading would stand over an empty table. It is also how a report without a
  // pulse loses its two pulse blocks.
  if (rows.length === 0) return ''
  const style = `margin:26px 0 6px;font-size:16px;line-height:22px;font-weight:800;color:${headingColour}`
  return textBlock(say(heading), style) + layoutTable(rows.join('\n'))
}

/** HTML at the left, and a figure in its colour at the right. */
function row(left: string, figure = '', colour = INK): string {
  // The left side goes into the cell as it is, so a name or other plain text has to pass through
  // textBlock first, as the callers do. The figure is wrapped here. A long name may break
  // anywhere, while the figure stays on one line.
  const cell = 'padding:9px 0;border-bottom:1px solid #EEF2F6;vertical-align:top'
  const right = textBlock(figure, `padding-left:12px;${strong};color:${colour};white-space:nowrap`)
  return `<tr><td style="${cell};overflow-wrap:anywhere">${left}</td><td align="right" style="${cell}">${right}</td></tr>`
}

function performanceRows({ data, say, money, isLong }: ReportView): string[] {
  const { debtsEnabled, netSales } = data
  // The third entry says whether the row is shown; left out, it means yes. With no sales tax,
  // debts off and isLong false, six of the twelve rows remain.
  const figures: [key: TextKey, figure: string, shown?: boolean][] = [
    ['netSales', money(netSales)],
    ['salesTax', money(data.salesTax), data.salesTax !== 0],
    ['withTax', money(data.grossSalesWithTax)],
    ['grossProfit', money(data.grossProfit)],
    ['expenses', money(data.operatingExpenses)],
    ['netProfit', money(data.netOperatingProfit)],
    ['transactions', String(data.transactions)],
    ['owedToUs', money(data.outstandingReceivables), debtsEnabled],
    ['collections', money(data.creditCollections), debtsEnabled],
    ['owedByUs', money(data.outstandingPayables), debtsEnabled],
    ['supplierPayments', money(data.supplierPayments), debtsEnabled],
    ['salesChange', percent(percentChange(netSales, data.previous.netSales)), isLong],
  ]
  // An empty array from flatMap adds nothing, so a hidden figure leaves no gap. The default of
  // true replaces undefined alone, and a false stays false.
  return figures.flatMap(([key, figure, shown = true]) => (shown ? row(textBlock(say(key), quiet), figure) : []))
}

/**
 * The default stands in for the missing lists of a report without a pulse. An item without an
 * action passes its empty value on, not a label with nothing behind it.
 */
function pulseRows({ say }: ReportView, items: readonly PulseItem[] = []): string[] {
  return items.map(({ severity, title, detail, action }) => {
    const colour = severity === 'positive' ? tones.positive : tones.attention
    const advice = textBlock(action && `${say('action')}: ${action}`, `${quiet};font-size:12px;color:${colour}`)
    const words = textBlock(title, strong) + textBlock(detail, quiet) + advice
    return row(`<div style="padding-left:11px;border-left:3px solid ${colour}">${words}</div>`)
  })
}

function stockRows({ data, say }: ReportView): string[] {
  // The first six, in the order of the data; the PDF lists them all. A product that is out returns
  // early with its mark, whatever its days of cover. Null means that the cover is unknown, while 0
  // is still shown as a number.
  return data.stockAlerts.slice(0, 6).map(({ name, stock, unit, status, daysCover }) => {
    const left = textBlock(name, strong) + textBlock(`${quantity(stock)} ${unit} ${say('stockLeft')}`, quiet)
    if (status === 'out') return row(left, say('outMark'), tones.critical)
    const cover = daysCover === null ? say('lowMark') : `${oneDecimal(daysCover)} ${say('daysLeft')}`
    return row(left, cover, tones.attention)
  })
}

function menuRows(view: ReportView): string[] {
  return view.data.preparedMenu.slice(0, 12).map((line) => {
    const { course, waste } = servings(view, line)
    const left = textBlock(line.name, strong) + textBlock([line.businessDate, ...course].join(' · '), quiet)
    // A variance counts in both directions: no waste and a variance of -1 gives the attention
    // colour, and just 0 and 0 the positive one.
    return row(left, waste, line.wasteQuantity > 0 || line.varianceQuantity !== 0 ? tones.attention : tones.positive)
  })
}
