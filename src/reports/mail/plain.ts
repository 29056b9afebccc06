/** A report for mail programs that show no HTML. */
import { CREDIT_LINE } from '../../services/mail/frame.ts'
import { oneDecimal, quantity } from '../format.ts'
import type { TextKey } from './texts.ts'
import { type ReportView, servings } from './view.ts'

export function textVersion(view: ReportView): string {
  const { data, say } = view
  // No lines join to an empty string, and the substitute takes over. Where there is none either,
  // the result is empty and the section vanishes with its heading, as the menu does.
  const section = (heading: TextKey, lines: string[], none?: string) => {
    const body = lines.map((line) => `- ${line}`).join('\n') || none
    return body && `${say(heading).toUpperCase()}\n${body}`
  }
  // Without a pulse the mode is undefined, which switches off both pulse sections below. Otherwise
  // an empty list of warnings is said to be empty, and good news is given in 'full' mode alone.
  const { attention = [], positive = [], mode } = view.pulse ?? {}
  const warnings = attention.map(({ title, detail, action }) => `${title}: ${detail} ${action}`)
  const goodNews = positive.map(({ title, detail }) => `${title}: ${detail}`)
  const paragraphs = [
    `${data.shopName}\n${view.title} · ${view.subtitle}`,
    figureLines(view).join('\n'),
    view.note,
    mode && section('attention', warnings, `${say('noExceptions')}.`),
    mode === 'full' && section('positive', goodNews, '—'),
    section('menu', menuLines(view)),
    section('stock', stockLines(view), `${say('noStockAlerts')}.`),
    `${say('attached')}\n${CREDIT_LINE}`,
  ]
  // Drops whatever came out false, empty or undefined before joining, so that a missing part
  // leaves no extra blank lines.
  return paragraphs.filter(Boolean).join('\n\n')
}

function figureLines({ data, say, money }: ReportView): string[] {
  const line = (key: TextKey, amount: number) => `${say(key)}: ${money(amount)}`
  const debts = [
    line('owedToUs', data.outstandingReceivables),
    line('collectionsShort', data.creditCollections),
    line('owedByUs', data.outstandingPayables),
    line('supplierPaymentsShort', data.supplierPayments),
  ]
  // Sales tax is listed even at 0, unlike in the HTML.
  return [
    line('netSalesShort', data.netSales),
    line('salesTax', data.salesTax),
    line('withTax', data.grossSalesWithTax),
    line('grossProfitShort', data.grossProfit),
    line('expenses', data.operatingExpenses),
    line('netProfit', data.netOperatingProfit),
    `${say('transactions')}: ${data.transactions}`,
    ...(data.debtsEnabled ? debts : []),
  ]
}

function menuLines(view: ReportView): string[] {
  // Ten dishes here, against twelve in the HTML. Both take their wording from servings, so the two
  // agree on a dish.
  return view.data.preparedMenu.slice(0, 10).map((line) => {
    const { course, waste } = servings(view, line)
    return `${line.name}: ${[...course, waste].join(', ')}`
  })
}

function stockLines({ data, say }: ReportView): string[] {
  return data.stockAlerts.slice(0, 6).map(({ name, stock, unit, daysCover }) => {
    // An unknown cover adds nothing, not even the comma. There is no mark for a product that is
    // out: its stock has to tell.
    const cover = daysCover === null ? '' : `, ~${oneDecimal(daysCover)} ${say('daysLeft')}`
    return `${name}: ${quantity(stock)} ${unit} ${say('stockLeft')}${cover}`
  })
}
