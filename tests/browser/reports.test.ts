/*
 * Drives the reports page in a browser window against one shop that is seeded while the module
 * loads: trade on 14 May, then a day of trade on 15 May. The tests share that shop, its window and
 * the page's clock, and run in the order in which they stand. openReports brings each of them to
 * the same start, a fresh sign-in with the figures of both days in sight. Later tests add goods, a
 * loss and a tax profile, or move the clock on, so a new test belongs where these sums still hold.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { translator } from '../../src/ui/text/index.ts'
import { temporaryFolder } from '../support/folder.ts'
import { faultsInSight } from '../support/look.ts'
import { readPackage, readPdf, readRows, readWorkbook } from '../support/readers.ts'
import { signIn } from '../support/signIn.ts'
import { at, openTradingShop, takeBack, tradeForADay } from '../support/tradingDay.ts'
import { openWindow } from '../support/window.ts'

// Kigali is two hours ahead of UTC all year. Without this, the day on which a sale falls would
// hang on the machine that runs the tests.
process.env.TZ = 'Africa/Kigali'

const shop = await openTradingShop({ now: at('05-14 12:00') })
await shop.sell(await shop.product('=1+2', 100, 300, { openingStock: 9, category: 'Odd' }), 1)
// With the sale above and the two of the next day this makes 13 sales, which pages of ten split
// into 10 and 3.
for (let sale = 0; sale < 10; sale++) await shop.sell(shop.sugar, 1)
await shop.later(at('05-15 12:00'))
await tradeForADay(shop)
// Character 7 is not allowed in XML, of which a workbook is made, nor is a bare ampersand. The
// workbook is expected to drop the first and keep the second.
shop.sql("UPDATE expenses SET description = 'Moto' || char(7) || ' & fuel'")

const { page, delay, fail, close } = await openWindow(shop, { width: 1100, height: 700 })
after(() => Promise.all([close(), shop.stop(), endPrinting()]))
// Only the page's date stands still, its timers run on. It has to agree with the shop's own time,
// or Today would be another day than the one just traded.
await page.clock.setFixedTime(at('05-15 12:00'))

const button = (name: string) => page.getByRole('button', { name, exact: true })
const openTab = (tab: string) => page.locator(`[data-tab="${tab}"]`).click()
const netAmountIs = (amount: string) =>
  page.locator('.report-figures .metric').first().getByText(amount, { exact: true }).waitFor()
const rowsShown = () => page.locator('.tab-panel tbody tr').count()

async function openReports(language: string): Promise<void> {
  shop.sql('UPDATE business_settings SET language = ?', language)
  if (await page.locator('.sidebar').isVisible()) await page.locator('.sidebar-user').getByRole('button').click()
  await signIn(page, 'owner')
  await page
    .getByRole('navigation')
    .getByRole('button', { name: translator(language)('reports') })
    .click()
  // The period at the start covers both days: 14,300 of 14 May and 13,000 of 15 May.
  await netAmountIs('27,300 RWF')
}

/** Presses an export's button, and answers the file once the buttons are free again. */
async function save(label: string, extension: string): Promise<Buffer> {
  const file = join(temporaryFolder(), `report.${extension}`)
  shop.platform.chooseFile(file)
  await button(label).press('Enter')
  // A trial click waits until the button is enabled and still, but doesn't press it. Reading
  // before that could find no file, or half of one.
  await button(label).click({ trial: true })
  return readFileSync(file)
}

for (const language of ['en', 'rw']) {
  test(`a day's overview leaves as CSV, workbook and PDF, and no name becomes a formula (${language})`, async () => {
    const t = translator(language)
    await openReports(language)
    for (const tab of await page.getByRole('tab').all()) {
      await tab.click()
      assert.deepEqual(await faultsInSight(page), [], await tab.innerText())
    }
    await openTab('products')
    // The apostrophe before the equals sign makes a spreadsheet take the name as text. The
    // workbook needs none, as its cell says itself that it holds text.
    assert.match(String(await save(t('exportCsv'), 'csv')), /\r\n"'=1\+2","1","300","200"$/)
    assert.deepEqual(readRows(await save(t('exportExcel'), 'xlsx')).at(-1), ['=1+2', 1, 300, 200])

    await openTab('overview')
    await button(t('today')).click()
    await netAmountIs('13,000 RWF')
    // Typed but not applied: the files still tell of the day in sight.
    await page.getByLabel(t('from'), { exact: true }).fill('02/05/2026')
    // The wait begins before the export, so that a message that soon goes again isn't missed.
    const told = page.getByText(`${t('exportedCsv')} · 15/05/2026 → 15/05/2026`).waitFor()
    const lines = String(await save(t('exportCsv'), 'csv')).split('\r\n')
    await told
    assert.equal(lines.length, 21)
    // The second field of eleven lines. The sums in it hang together: 4,000 less 1,500 gives
    // 2,500, and 7,000 less 2,000 gives 5,000.
    assert.deepEqual(
      lines.slice(3, 14).map((line) => Number(line.split('","')[1]?.replace('"', ''))),
      [13_000, 0, 13_000, 2, 4000, 1500, 2500, 0, 7000, 2000, 5000],
    )
    assert.match(
      JSON.stringify(shop.platform.saveDialogs.at(-1)),
      /Kigali_Corner_Shop_overview_2026-05-15_to_2026-05-15\.csv/,
    )

    const workbook = await save(t('exportExcel'), 'xlsx')
    await readPackage(workbook)
    const names = readWorkbook(workbook).SheetNames
    assert.deepEqual([new Set(names).size, names[7]], [17, t('profitAndLoss')])
    assert.equal(readRows(workbook, 8)[1]?.[5], 'Moto & fuel')
    const [head, cash] = readRows(workbook, 13)
    assert.deepEqual([head?.[3], cash?.slice(1, 4)], [t('netSalesCashFlow'), [11_000, 3000, 8000]])

    await save(t('exportPdf'), 'pdf')
    const sheets = await readPdf(await printToPdf(shop.platform.printed.at(-1) ?? ''))
    const text = sheets.map((sheet) => sheet.text).join(' ')
    for (const words of ['Kigali Corner Shop', '13,000 RWF', '2,500 RWF', 'Jean', t('reportGenerated')])
      assert.ok(text.includes(words), words)
  })
}

test('lists are searched and paged, and only the period chosen last replaces the report', async () => {
  await openReports('en')
  await openTab('inventory')
  await page.getByLabel('Category', { exact: true }).selectOption('Odd')
  assert.equal(await rowsShown(), 1)
  // Chosen in one list, it holds for the sales too, whose second page then has three rows.
  await page.getByLabel('Rows per page').selectOption('10')

  await openTab('sales')
  await page.getByRole('searchbox').fill(' JEAN ')
  assert.equal(await rowsShown(), 1, 'by a customer, whom no column shows')
  await page.getByRole('searchbox').fill('')
  await button('Next').click()
  assert.equal(await rowsShown(), 3)

  // Yesterday's report is slowed by 300 ms and Today's is not, so Today's can overtake it. The
  // disabled export shows that the first request is under way. Its late answer must not put 14,300
  // in the place of 13,000.
  delay('reports', 'get', 300)
  await button('Yesterday').click()
  await page.getByRole('button', { name: 'Export PDF', disabled: true }).waitFor()
  delay('reports', 'get', 0)
  await button('Today').click()
  await netAmountIs('13,000 RWF')
  assert.equal(await rowsShown(), 2, 'the second page is gone')

  // A slip in the year: the trend has a point for each day of ten centuries.
  await openTab('overview')
  await page.getByLabel('From', { exact: true }).fill('14/05/1026')
  await button('Apply').click()
  await netAmountIs('27,300 RWF')
  assert.equal(await page.locator('.trend circle').count(), 2)
  await button('Today').click()
  await netAmountIs('13,000 RWF')

  await page.getByLabel('From', { exact: true }).fill('20/05/2026')
  await button('Apply').click()
  await page.getByRole('alert').getByText('Start date cannot be after end date').waitFor()
  fail('reports', 'exportCsv', 'The disk is full')
  await button('Export CSV').press('Enter')
  await page.getByText('The disk is full').waitFor()
  await netAmountIs('13,000 RWF')
})

test('a long list of low stock is turned to its end, though its panel is narrow', async () => {
  for (let kind = 1; kind <= 110; kind++) await shop.product(`Low ${kind}`, 100, 200, { lowStockThreshold: 5 })
  await openReports('en')
  const panel = page.locator('.panel', { has: page.getByRole('heading', { name: 'Low stock' }) })
  const names = new Set<string>()
  // 110 names at 25 a page make five pages, which begin at 1, 26, 51, 76 and 101. Waiting for that
  // number keeps the page before from being read twice, and the set counts different names only.
  for (let turned = 0; turned < 5; turned++) {
    await panel.getByText(`${turned * 25 + 1}–`).waitFor()
    for (const name of await panel.locator('td:first-child').allInnerTexts()) names.add(name)
    if (turned < 4) await panel.getByRole('button', { name: 'Next' }).click()
  }
  assert.equal(names.size, 110)
})

test('what was found or came back is told from what was lost, on the page and in files', async () => {
  await shop.asOwner('inventory', 'adjust', { productId: shop.oil, type: 'LOST', quantity: 2, reason: 'Seen' })
  await openReports('en')
  await openTab('losses')
  const shown = await page.locator('.tab-panel td:nth-child(4)').allInnerTexts()
  assert.deepEqual(shown, ['-2 pcs', '+1 pcs', '+1 pcs'])
  const [, ...rows] = readRows(await save('Export Excel', 'xlsx'))
  assert.deepEqual(
    rows.map((row) => row[3]),
    [-2, 1, 1],
  )
})

test('what another desktop billed for a tender is missed only in the sums of that day', async () => {
  shop.sql(`INSERT INTO v2_tender_snapshots VALUES
    ('tender:a', 'main', 1, '{"invoices":[{"created_at":"2026-05-14 08:00:00"}]}', 'event-1', '2026-05-14')`)
  await openReports('en')
  const told: string[] = []
  for (const day of ['Yesterday', 'Today']) {
    await button(day).click()
    await netAmountIs(day === 'Today' ? '13,000 RWF' : '14,300 RWF')
    for (const tab of ['overview', 'sales', 'pnl']) {
      await openTab(tab)
      // isVisible doesn't wait, so the tab must be the chosen one before the notice is looked for.
      await page.locator(`[data-tab="${tab}"][aria-selected="true"]`).waitFor()
      if (await page.getByText('Invoices of tenders').isVisible()) told.push(`${day} ${tab}`)
    }
  }
  // The snapshot's invoice is of 14 May, so Today has no notice. The list of sales has none on
  // either day.
  assert.deepEqual(told, ['Yesterday overview', 'Yesterday pnl'])
})

test('over midnight the figures stay, but are no longer called today’s', async () => {
  // A fixed clock would never reach midnight. This one runs, and the reload starts the page under
  // it. Twenty minutes on from 23:50 it is 00:10 on 16 May.
  await page.clock.install({ time: at('05-15 23:50') })
  await page.reload()
  await openReports('en')
  await button('Today').click()
  await netAmountIs('13,000 RWF')
  const from = page.getByLabel('From', { exact: true })
  await from.fill('02/05/2026')
  await page.clock.fastForward('20:00')
  await page.locator('.report-period [aria-pressed="true"]').waitFor({ state: 'detached' })
  await netAmountIs('13,000 RWF')
  assert.equal(await from.inputValue(), '02/05/2026')
  await button('Today').click()
  await netAmountIs('0 RWF')
})

test('the refunds are what the lists of a day have above its net amount, with tax and without', async () => {
  await shop.later(at('05-16 12:00'))
  await openReports('en')
  const { id: taxProfileId } = await shop.asOwner('tenders', 'saveTaxProfile', { name: 'VAT', ratePercent: 18 })
  const { saleNumber } = await shop.sell(shop.oil, 3, { taxProfileId })
  await takeBack(shop, saleNumber, 1)
  // Sold less refunds is net: 16,000 - 3,000 = 13,000 on 15 May, and 9,000 - 3,000 = 6,000 on 16
  // May, where three were sold and one came back. Tax on a sale of the day changes the words, and
  // the sums leave it out.
  const days = [
    ['Yesterday', '13,000 RWF', 'Refunds', '3,000 RWF', ['Actual sales value', 'Sales'], '16,000 RWF'],
    ['Today', '6,000 RWF', 'Refunds without tax', '3,000 RWF', Array(2).fill('Sales without tax'), '9,000 RWF'],
  ] as const
  for (const [day, net, label, refunds, headings, sold] of days) {
    await button(day).click()
    await netAmountIs(net)
    const figure = page.locator('.report-figures .metric').filter({ has: page.getByText(label, { exact: true }) })
    assert.equal(await figure.locator('strong').innerText(), refunds)
    for (const [place, tab] of ['employees', 'products'].entries()) {
      await openTab(tab)
      await page.getByRole('columnheader', { name: headings[place], exact: true }).waitFor()
    }
    await openTab('employees')
    await page.getByRole('row', { name: 'Aline Uwase' }).getByText(sold).first().waitFor()
    await openTab('overview')
    await save('Export PDF', 'pdf')
    const sheet = shop.platform.printed.at(-1) ?? ''
    assert.ok(sheet.includes(`<span>${label}</span><b>${refunds}</b>`), day)
  }
  await page.getByRole('navigation').getByRole('button', { name: 'Dashboard' }).click()
  await page.locator('.facts > div', { hasText: 'Refunds without tax' }).getByText('3,000 RWF').waitFor()
})
