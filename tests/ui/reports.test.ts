/*
 * Checks the back office's period reports as a person receives them: table rows, CSV text,
 * workbook sheets and the printed HTML. One report, drawn from a shop with a single dollar debt,
 * is built once and shared; most tests spread it into a changed copy, so none of them disturbs the
 * next. The test of returns opens a counter of its own, because it needs real sales and a cash
 * shift.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { reportPrintHtml } from '../../src/ui/backoffice/reports/print.ts'
import { type PeriodReport, quickRanges } from '../../src/ui/backoffice/reports/report.ts'
import { reportCsv, reportTableRows } from '../../src/ui/backoffice/reports/tables.ts'
import { buildReportWorkbook } from '../../src/ui/backoffice/reports/workbook.ts'
import { cash, openCounter } from '../support/counter.ts'
import { openBuyingShop } from '../support/purchases.ts'
import { readRows, readWorkbook } from '../support/readers.ts'

// Kigali is two hours ahead of UTC all year. The times without a Z below are read in this zone,
// and a stored 22:30 falls on the next day there.
process.env.TZ = 'Africa/Kigali'

/**
 * The shop's name carries a tag and an ampersand on purpose, so that the printed heading shows
 * whether it is escaped.
 */
const settings = {
  language: 'en',
  currency: 'USD',
  shopName: 'A <b> & Co',
  primaryColor: '#1D4ED8',
  businessLogoDataUrl: null,
  tendersEnabled: false,
} as const

/** Twenty days with one debt in dollars, of which 40 were paid at a worse rate. */
async function twentyDays(): Promise<PeriodReport> {
  // The clock stands at noon in Kigali on the last day of the period that is asked for below.
  const shop = await openBuyingShop({ now: new Date('2026-05-20T10:00:00Z') })
  const { receiptNumber } = await shop.asOwner('control', 'createReceipt', {
    supplierId: shop.supplierId,
    paymentMode: 'debt',
    currency: 'USD',
    exchangeRate: '1420',
    items: [{ productId: shop.oil, quantity: 8, unitCost: '12.50' }],
  })
  // The debt was taken at 1420 and 40 dollars are paid at 1450. So 40 × 1420 = 56,800 comes off
  // the debt, while 58,000 is paid.
  const payment = { receiptNumber, amount: '40', paymentCurrency: 'USD', paymentExchangeRate: '1450' }
  await shop.asOwner('payables', 'recordPayment', payment)
  const report = await shop.asOwner('reports', 'get', { from: '2026-05-01', to: '2026-05-20' })
  await shop.stop()
  return report
}

/**
 * Tests that need other figures must copy this with a spread; a change made in place would reach
 * all that run later.
 */
const report = await twentyDays()

test('a week begins on Monday, and yesterday may lie in the last year', () => {
  // The 17th of May 2026 is a Sunday and still belongs to the week from the 11th, while half an
  // hour into Monday the week is one day long. Each range ends today, not at the end of its week
  // or month.
  const cases = [
    ['2026-05-17T23:30', 'thisWeek', '2026-05-11', '2026-05-17'],
    ['2026-05-18T00:30', 'thisWeek', '2026-05-18', '2026-05-18'],
    ['2026-01-01T00:30', 'yesterday', '2025-12-31', '2025-12-31'],
    ['2026-03-31T12:00', 'thisMonth', '2026-03-01', '2026-03-31'],
  ] as const
  for (const [now, name, from, to] of cases) assert.deepEqual(quickRanges(new Date(now))[name], { from, to }, now)
})

test('a supplier’s debt is exported with its invoice and rate, and is overdue from the day after it was due', (t) => {
  // By the shop's clock it is already 00:30 on the 21st. A status worked out from the UTC date
  // would not yet call the debt due on the 20th overdue.
  t.mock.timers.enable({ apis: ['Date'], now: new Date('2026-05-20T22:30:00Z') })
  const [, row = []] = reportTableRows(report, settings, 'payables')
  // 8 × 12.50 is 100 dollars, or 10,000 cents, and 142,000 at 1420. Less 56,800 that leaves
  // 85,200, and the worse rate cost 58,000 − 56,800 = 1200.
  assert.deepEqual(row.slice(4, 14), ['USD', 10_000, 2, 1_420_000_000, 142_000, 56_800, 85_200, 56_800, 58_000, 1200])

  // Pairs of what is still owed and the due date. Paid wins over a date long past, and a debt
  // without a date is never overdue.
  const debts = [
    [1, '2026-05-20'],
    [1, '2026-05-21'],
    [0, '2026-05-01'],
    [1, null],
  ] as const
  const payables = debts.flatMap(([outstanding, dueDate]) =>
    report.payables.map((debt) => ({ ...debt, outstanding, dueDate })),
  )
  // The first entry is the heading of the last column, since the table's rows begin with their
  // header.
  const states = reportTableRows({ ...report, payables }, settings, 'payables').map((cells) => cells.at(-1))
  assert.deepEqual(states, ['Status', 'Overdue', 'Outstanding', 'Paid', 'Outstanding'])
})

test('every table of a report has its times by the shop’s own clock, and its days as they are', () => {
  const [stored, day] = ['2026-05-20 22:30:00', '2026-05-19']
  const times = { createdAt: stored, openedAt: stored, closedAt: stored, reconciledAt: stored }
  const row = { ...times, expenseDate: day, dueDate: day, movementType: 'SALE' }
  // Each list of the report is replaced by this one row, so a table that forgets to convert a time
  // shows the stored 22:30. Values that are no lists stay as they are.
  const lists = Object.entries(report).map(([name, list]) => [name, Array.isArray(list) ? [row] : list])
  const workbook = Buffer.from(buildReportWorkbook(Object.fromEntries(lists), settings, 'overview'), 'base64')
  const cells = readWorkbook(workbook).SheetNames.flatMap((_, sheet) => readRows(workbook, sheet).flat())
  // Counts cells that contain the text, not only those equal to it, so that a time inside a longer
  // cell is found too.
  const count = (text: string) => cells.filter((cell) => String(cell).includes(text)).length
  // Ten lists have a time, and a shift has two.
  assert.deepEqual([count('2026-05-21 00:30:00'), count('22:30'), count(day)], [11, 0, 3])
})

test('without debts no export tells of them, and amounts name the business’s own currency', () => {
  const plain = { ...report, debtsEnabled: false }
  const lines = reportCsv(plain, settings, 'overview').split('\r\n')
  // Nothing was sold in these days, so the first amount is 0, and it carries the currency from the
  // settings.
  assert.deepEqual([lines.length, lines[2], lines[3]], [12, '', '"Net amount","0","USD"'])
  const sheetsOf = (...input: Parameters<typeof buildReportWorkbook>) =>
    readWorkbook(Buffer.from(buildReportWorkbook(...input), 'base64')).SheetNames
  assert.equal(sheetsOf(plain, settings, 'overview').length, 15)
  // A single tab makes a workbook of one sheet, where the overview has many.
  assert.deepEqual(sheetsOf(report, settings, 'receivables'), ['Receivables report'])
  assert.doesNotMatch(reportPrintHtml(plain, settings, 'overview'), /payables|receivables/i)
})

test('with tenders on, every file with the period’s sums says that their invoices are left out', () => {
  const trading = { ...settings, tendersEnabled: true }
  for (const tab of ['overview', 'pnl'] as const) {
    const workbook = Buffer.from(buildReportWorkbook(report, trading, tab), 'base64')
    for (const text of [
      reportCsv(report, trading, tab),
      JSON.stringify(readRows(workbook)),
      reportPrintHtml(report, trading, tab),
    ])
      assert.match(text, /Invoices of tenders and customer orders are not in these figures/, tab)
  }
  // Both conditions are needed: a tab without the period's sums has no such note, and neither has
  // any report while tenders are off.
  assert.doesNotMatch(reportCsv(report, trading, 'sales') + reportCsv(report, settings, 'pnl'), /Invoices of tenders/)
})

test('the returns that are listed as cash add up to what left the till, and the rest came off a debt', async (t) => {
  const { shop, bread, sell, asGrace } = await openCounter(new Date('2026-05-20T10:00:00Z'))
  t.after(shop.stop)
  await asGrace('openShift', { openingFloat: 50_000 })
  const onCredit = (...payments: object[]) => ({ customerCredit: true, creditCustomerName: 'Jean', payments })
  // Ten loaves cost 9000, so one is 900. The second sale leaves 3000 owed, the third all 9000.
  const [paid, partly, unpaid] = [
    await sell(bread, 10, { payments: [cash(4000), { method: 'momo', amount: 5000 }] }),
    await sell(bread, 10, onCredit(cash(6000))),
    await sell(bread, 10, onCredit()),
  ]
  // The order matters. Four loaves of the partly paid sale are worth 3600: the first 3000 clear
  // its debt and only 600 are handed out, so the loaf that follows is paid back wholly in cash.
  for (const request of [
    paid.back(2),
    paid.back(1, { refundMethod: 'momo' }),
    unpaid.back(5),
    partly.back(4),
    partly.back(1),
  ])
    await asGrace('returnSale', request)
  const period = { from: '2026-05-20', to: '2026-05-20' }
  const rows = reportTableRows(await shop.asOwner('reports', 'get', period), settings, 'returns').slice(1)
  // The latest return comes first, and the one of 3600 fills two rows.
  assert.deepEqual(
    rows.map((row) => row.slice(4, 6)),
    [
      [900, 'Cash'],
      [600, 'Cash'],
      [3000, 'Off the debt'],
      [4500, 'Off the debt'],
      [900, 'Mobile Money'],
      [1800, 'Cash'],
    ],
  )
  // The mobile money refund and both amounts off a debt must not count here, or the till would
  // seem short.
  assert.equal((await asGrace('activeShift')).cashRefunds, 900 + 600 + 1800)
})

test('a list that ends early says so in a last row of each file, and a shorter one has none', () => {
  const rows = (count: number) => ({
    ...report,
    products: Array.from({ length: count }, (_, at) => ({
      productName: `P-${at}`,
      quantity: 1,
      sales: 1,
      grossProfit: 1,
    })),
  })
  // At 499 the last row is still a product with its four cells. At 500 the list may have been cut,
  // and a row of one cell says so.
  const ends = [499, 500].map((count) => reportTableRows(rows(count), settings, 'products').at(-1)?.length)
  assert.deepEqual(ends, [4, 1])
  assert.match(reportCsv(rows(500), settings, 'products'), /\r\n"Only the 500 products[^"]*"$/)
  // It has all the width, and the names keep their column.
  assert.match(reportPrintHtml(rows(500), settings, 'products'), / codes-1 .*<td colspan="4">Only the 500 products/)
})

test('the printed report shows names as text, and the last sixteen days on the scale of all', () => {
  // Day 0 is the 1st of May, which the chart no longer shows. Its 1000 still sets the scale, so
  // the 500 of the 20th is half a bar.
  const trend = report.trend.map((point, day) => ({ ...point, sales: day === 0 ? 1000 : day === 19 ? 500 : 0 }))
  // The profit has the tail of a floating-point sum, which must not reach the paper.
  const products = [{ productName: '<img src=x>', quantity: 1, sales: 500, grossProfit: 3431.4020000000005 }]
  const html = reportPrintHtml({ ...report, trend, products }, settings, 'overview')
  assert.match(html, /<h1>A &lt;b&gt; &amp; Co<\/h1>/)
  assert.doesNotMatch(html, /<img/)
  assert.match(html, /<td>3431\.402<\/td>/)
  const bars = [...html.matchAll(/<span>(2026-05-\d\d)<.*?width: ([\d.]+)%/g)].map(([, day, width]) => [
    day,
    Number(width),
  ])
  // Twenty days less sixteen leaves the 5th as the first bar. It sold nothing and still gets a
  // width of 2.
  assert.deepEqual([bars.length, bars[0], bars.at(-1)], [16, ['2026-05-05', 2], ['2026-05-20', 50]])

  const sumsAt = (salesTax: number) => {
    const taxed = { ...report, summary: { ...report.summary, salesTax } }
    const titles = reportPrintHtml(taxed, settings, 'overview').matchAll(/"metric"><span>(.*?)</g)
    return [...titles]
      .map(([, title]) => title)
      .join()
      .split(',Transactions')[0]
  }
  // Without tax there is one figure for sales. A negative tax, as when returns outweigh sales,
  // must split it as a positive one does.
  assert.deepEqual([0, 18, -18].map(sumsAt), ['Sales', ...Array(2).fill('Net amount,Tax,Gross total')])

  const oneTab = reportPrintHtml(report, settings, 'inventory')
  assert.deepEqual([oneTab.match(/<table>/g)?.length, oneTab.includes('Sales trend')], [1, false])
})
