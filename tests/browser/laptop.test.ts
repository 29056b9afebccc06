/*
 * Opens one shop and one browser page, then measures at small window sizes what a user can see:
 * row heights, overflow of tables, the visible share of controls, and edges against fixed bars.
 * The tests share both and run in order, so sales, products and settings made by one are still
 * there in the next. Data and settings are written straight to the shop, and the page learns of
 * them when it asks again. Most tests get there through openSmaller, which resizes, reloads and
 * signs in anew, and then measure with isInSight.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { Locator } from 'playwright-core'
import { scan } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { openTradingShop } from '../support/tradingDay.ts'
import { openWindow } from '../support/window.ts'

const shop = await openTradingShop()
/**
 * The stock of 9 covers the one sold next and the three sold on credit in the first test.
 */
const oil = await shop.product('Sunflower cooking oil, refined, 5 L jerrycan', 9000, 12_000, { openingStock: 9 })
/**
 * The number finds this sale's row in the sales list, and later the same sale among the returns.
 */
const { saleNumber } = await shop.sell(oil, 1)
// What a screen of 1366 x 768 leaves free.
const { page, close } = await openWindow(shop, { width: 1366, height: 690 })
after(() => Promise.all([close(), shop.stop()]))
// Months count from zero, so this is 15 May 2026, 13:00. The page's date stands still there while
// its timers go on.
await page.clock.setFixedTime(new Date(2026, 4, 15, 13))
await signIn(page, 'owner')
/**
 * Looks in the navigation only, so a button of the same name on the page itself is not pressed.
 * The name must be in the language the shop is set to.
 */
const goTo = (name: string) => page.getByRole('navigation').getByRole('button', { name, exact: true }).click()

test('a debtor’s long name folds no other row of the sales list', async () => {
  const height = async () => (await page.getByRole('row', { name: saleNumber }).boundingBox())?.height
  await goTo('Sales')
  // Taken before the long name joins the table. Comparing with it later needs no height in pixels
  // written down here.
  const alone = await height()
  const debtor = 'Marie Claire Mukandayisenga'
  await shop.sell(oil, 3, { customerCredit: true, creditCustomerName: debtor, payments: [] })
  // The sale was made past the page, so the list has to be asked again. The wait for the name
  // keeps the old rows from being measured.
  await page.getByRole('button', { name: 'Apply' }).click()
  await page.getByText(debtor).waitFor()
  assert.equal(await height(), alone)
  // The width of the content less the width on show: 0 means that nothing is cut off at the side.
  assert.equal(await page.locator('.table-scroll').evaluate((table) => table.scrollWidth - table.clientWidth), 0)
})

test('a table of one line has nothing to scroll to', async () => {
  await goTo('Control')
  await page.getByRole('tab', { name: 'Returns & refunds' }).click()
  await page.getByRole('searchbox').fill(saleNumber)
  await page.keyboard.press('Enter')
  await page.getByLabel('Return quantity: Sunflower').waitFor()
  const table = page.getByRole('region', { name: 'Products' })
  assert.equal(await table.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight), 0)
})

/** What Windows leaves of a small screen when it enlarges the writing. */
async function openSmaller(width: number, height: number, pageName: string): Promise<void> {
  // The size comes before the reload, so the page is laid out for it from the start. The reload
  // also lets the page read settings that a test has just written by SQL, which is why those
  // writes stand before this call.
  await page.setViewportSize({ width, height })
  await page.reload()
  await signIn(page, 'owner')
  await goTo(pageName)
}

/** All of it, but for a part of a pixel. */
async function isInSight(element: Locator): Promise<void> {
  // The observer reports once soon after it begins to watch, and that first report is enough. Its
  // ratio leaves out what the window or a scrolling box cuts off, and asking for it scrolls
  // nothing, as a click would.
  const share = await element.evaluate(
    (node) =>
      new Promise<number>((resolve) => {
        new IntersectionObserver(([entry], observer) => {
          observer.disconnect()
          resolve(entry?.intersectionRatio ?? 0)
        }).observe(node)
      }),
  )
  // Of a button 40 pixels high, 39.5 in sight give 0.9875 and pass, while 39 give 0.975 and fail.
  assert.ok(share > 0.98, `${element}: ${share}`)
}

test('at the till, the buttons, what was left out and the payment that begins are in sight', async () => {
  shop.sql("UPDATE business_settings SET business_type = 'hybrid'")
  await openSmaller(911, 440, 'Point of Sale')
  await page.getByText('Retail items').click()
  await page.getByRole('button', { name: 'Sugar' }).click()
  for (const code of ['6001234567890', '6009876543210']) await scan(page, code)
  await isInSight(page.getByText('No item matches that barcode or SKU.'))
  await isInSight(page.getByRole('button', { name: 'Send Commande' }))
  const goOn = page.getByRole('button', { name: 'Review & complete sale' })
  await isInSight(goOn)
  await goOn.click()
  await isInSight(page.getByRole('button', { name: 'Record sale' }))
  await isInSight(page.getByRole('button', { name: 'Mobile Money' }))
  // Whoever looks through the cart is not led back by what is said below it.
  const sugar = page.locator('.cart-lines b').first()
  // Brings the first line of the cart into view, as someone reading it would. The scan that
  // follows adds a message further down, and the line must still be in sight once that message is
  // there.
  await sugar.scrollIntoViewIfNeeded()
  await scan(page, '6005555555550')
  await page.getByText('6005555555550').waitFor()
  await isInSight(sugar)
  await page.getByLabel('Customer credit').click()
  await isInSight(page.getByLabel('Customer name'))
  await page.setViewportSize({ width: 1093, height: 540 })
  const paidNow = page.getByLabel('Amount paid now')
  // Nobody types before the new size is drawn.
  await paidNow.evaluate(() => new Promise(requestAnimationFrame))
  await paidNow.fill('99999999')
  await page.getByText('Payments cannot exceed the sale total.').waitFor()
  await isInSight(paidNow)
  await page.setViewportSize({ width: 911, height: 440 })
  await page.getByLabel('Customer credit').click()
  await page.getByLabel('Split payment').click()
  await isInSight(page.getByLabel('Amount').first())
})

test('where Windows enlarges the writing, nine products and all fourteen pages are in sight', async () => {
  // Twelve products, 10 to 21, are more than the nine looked for, and each has a category of its
  // own. Numbers of two digits keep the names equally long.
  for (let kind = 10; kind < 22; kind++)
    await shop.product(`Goods ${kind} with a longer name`, 100, 12_500, { category: `Kind ${kind}`, openingStock: 240 })
  shop.sql("UPDATE business_settings SET business_subcategory = 'Quotations & tenders'")
  for (const [language, till] of [
    ['rw', 'Kugurisha'],
    ['en', 'Point of Sale'],
  ] as const) {
    shop.sql('UPDATE business_settings SET language = ?', language)
    await openSmaller(1093, 540, till)
    // The first round takes the sidebar as it is, the second after one click. The click that ends
    // the second round puts it back for the next language. Counting from zero, 8 is the ninth card
    // and 13 the fourteenth page.
    for (const _ of ['open', 'collapsed']) {
      await isInSight(page.locator('.cards button').nth(8))
      await isInSight(page.locator('.sidebar nav button').nth(13))
      await page.locator('.sidebar-toggle').click()
    }
  }
})

test('what a till’s movement would count twice is said in sight of its amount and button', async () => {
  await shop.asOwner('control', 'openShift', { openingFloat: 1_250_000 })
  shop.sql("UPDATE business_settings SET language = 'rw'")
  await openSmaller(1093, 540, 'Igenzura')
  const amount = page.getByLabel('Amafaranga', { exact: true })
  await amount.fill('8000')
  for (const element of [page.getByText('Si ay’ibyagaruwe'), amount, page.getByRole('button', { name: 'Andika' })])
    await isInSight(element)
  // The next tests look for English names such as Reports and Inventory.
  shop.sql("UPDATE business_settings SET language = 'en'")
})

test('a report’s tab shows its first row, and the list of payables all its columns', async () => {
  const { id: supplierId } = await shop.asOwner('suppliers', 'create', { name: 'Kigali Wholesale' })
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  // Makes wide figures for the payables: 1000 pieces at 25 are 25,000 USD, which at 1450 come to
  // 36,250,000 RWF.
  const { receiptId } = await shop.asOwner('control', 'createReceipt', {
    supplierId,
    supplierReference: 'INV-2026-000481',
    items: [{ productId: oil, quantity: 1000, unitCost: '25' }],
    currency: 'USD',
    exchangeRate: '1450',
    paymentMethod: 'momo',
    paymentMode: 'debt',
    dueDate: '2026-05-20',
  })
  // A part payment at another rate than the receipt's: 8500 at 1462.5 are 12,431,250 RWF, and
  // 16,500 USD stay open.
  const payment = { amount: '8500', paymentCurrency: 'USD', paymentExchangeRate: '1462.5' }
  await shop.asOwner('payables', 'recordPayment', { receiptId, paymentMethod: 'momo', ...payment })
  await openSmaller(1093, 540, 'Reports')
  // Payables must stay last, for the steps after the loop look at that tab and its table.
  for (const tab of ['sales', 'inventory', 'movements', 'employees', 'products', 'payables']) {
    await page.locator(`[data-tab="${tab}"]`).click()
    await isInSight(page.locator('.tab-panel tbody td').first())
  }
  await page.getByRole('button', { name: 'Apply' }).focus()
  await page.keyboard.press('Tab')
  assert.equal(await page.locator('[data-tab="payables"]:focus').count(), 1, 'the keys go the way of the eyes')
  await page.setViewportSize({ width: 1280, height: 645 })
  assert.equal(
    await page
      .locator('.table-scroll')
      .last()
      .evaluate((table) => table.scrollWidth - table.clientWidth),
    0,
  )
})

test('what the Tab key comes to lies under no fixed bar', async () => {
  for (let more = 0; more < 12; more++) await shop.product(`Soap ${more}`, 100, 200, {})
  const focused = page.locator(':focus')
  // Whole pixels, so that a fraction lost in the layout does not fail the comparisons below.
  const edge = async (element: Locator, side: 'top' | 'bottom') =>
    Math.round(await element.evaluate((node, at) => node.getBoundingClientRect()[at], side))
  await openSmaller(1280, 645, 'Inventory')
  // Going backwards, the browser scrolls a control in at the upper edge, just where the table's
  // head stays put. So the walk starts at the last row and asks after each step that the control
  // begins below the head.
  await page.locator('tbody tr').last().getByRole('button').last().focus()
  for (let back = 0; back < 30; back++) {
    await page.keyboard.press('Shift+Tab')
    assert.ok((await edge(focused, 'top')) >= (await edge(page.locator('th').first(), 'bottom')), `${back} steps back`)
  }
  await goTo('Settings')
  const saveBar = page.locator('.settings-save')
  await page.locator('summary').first().focus()
  // Forwards, the bar at the bottom is what could cover a field. The walk ends when the focus
  // reaches the submit button or leaves the form.
  while (await page.locator('form :focus:not([type="submit"])').count()) {
    assert.ok((await edge(focused, 'bottom')) <= (await edge(saveBar, 'top')), await focused.innerText())
    await page.keyboard.press('Tab')
  }
})
