/**
 * How fast the application answers in a shop with a long history. A measurement, never a test.
 *
 *   npm run bench                        a million sales in a temporary folder: six minutes and 13 GB
 *   npm run bench -- 100000              fewer sales
 *   npm run bench -- 1000000 FOLDER      keeps the workspace there, and uses it again the next time
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { localDateIso } from '../src/db/clock.ts'
import { databaseName } from '../src/db/files.ts'
import { addDays } from '../src/reports/periods.ts'
import { startApp, type TestApp } from '../tests/support/app.ts'
import { openShop, password } from '../tests/support/business.ts'
import { testCertificate } from '../tests/support/certificate.ts'
import { temporaryFolder } from '../tests/support/folder.ts'
import { signIn } from '../tests/support/signIn.ts'
import { openWindow } from '../tests/support/window.ts'
import { slowestSaleDuringBackup } from './benchBackup.ts'
import { measureManagedCheckout } from './benchManaged.ts'
import { slowestSalesDuringSync } from './benchSync.ts'
import { measureTenders } from './benchTenders.ts'
import { slowestSaleDuring } from './benchTill.ts'
import { History, type Written } from './history.ts'
import { buildPage } from './page.ts'

/**
 * Product ids are taken to run from 1 to this number. tenLines picks ids by arithmetic alone, and
 * fill makes products up to exactly this count, so both must go on sharing the constant.
 */
const PRODUCTS = 50_000
/**
 * This count matters only when the database has yet to be made. With a folder that already holds
 * one, it is ignored.
 */
const sales = Number(process.argv[2] ?? 1_000_000)
const folder = process.argv[3] ?? temporaryFolder()
const file = join(folder, databaseName)

/** Prints how long the work takes: the usual time, and the one that all but a hundredth stay under. */
async function measure(name: string, times: number, work: (time: number) => unknown): Promise<number> {
  // The runs are awaited one after another, so no two overlap. Each gets its own number, from
  // which the work can derive fresh input.
  const taken: number[] = []
  for (let time = 0; time < times; time++) {
    const start = performance.now()
    await work(time)
    taken.push(performance.now() - start)
  }
  // The median goes back to the caller, who needs it later for a ratio.
  return report(name, taken)
}

function report(name: string, taken: readonly number[]): number {
  // toSorted leaves the caller's list in its order.
  const sorted = taken.toSorted((a, b) => a - b)
  // With 20 times, the median is the one at index 10 and the 99% column the one at index 19, the
  // slowest. Up to 100 times that column shows the maximum; with 300 it takes index 297 and leaves
  // out the two slowest. An empty list gives 0.
  const at = (share: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? 0
  const column = (time: number) => time.toFixed(1).padStart(9)
  console.log(`${name.padEnd(46)}${column(at(0.5))}${column(at(0.99))}`)
  return at(0.5)
}

/**
 * Number 0 sells products 1, 4232, 8463 and so on, number 1 starts at 7908. Within a sale the ten
 * ids differ, because no multiple of 4231 up to the ninth is divisible by 50,000. The same number
 * gives the same sale again.
 */
const tenLines = (time: number) => ({
  items: Array.from({ length: 10 }, (_, line) => ({
    productId: 1 + ((time * 7907 + line * 4231) % PRODUCTS),
    quantity: 1,
  })),
})

/** A shop with so many products and sales, each sale of two lines. */
async function fill(): Promise<void> {
  // The application itself makes one product and one sale, and History multiplies the rows that
  // these wrote. So the copies follow whatever the application writes today, without a second
  // description of its tables here.
  const shop = await openShop({ folder })
  // The second start copies the database aside, once: better now than with a million sales in it.
  await shop.restart()
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const call = (group: string, method: string, input: unknown) => shop.call(group, method, token, input)
  for (let number = 1; number <= 40; number++) await call('categories', 'create', { name: `Category ${number}` })
  const history = new History(file, PRODUCTS)
  const product = { category: 'Category 1', costPrice: 700, sellingPrice: 1000, openingStock: 100_000 }
  const { id: first } = await call('products', 'create', { ...product, name: 'Rice' })
  // The mark is set after the first product, so that only the rows of the second one become the
  // pattern for the others.
  const beforeProduct = history.ends()
  const { id: second } = await call('products', 'create', { ...product, name: 'Sugar', barcode: '6001234567890' })
  const oneProduct = history.writtenSince(beforeProduct)
  // Again a mark just before the request: anything written between it and writtenSince would be
  // repeated with every sale.
  const beforeSale = history.ends()
  await call('sales', 'complete', { items: [first, second].map((productId) => ({ productId, quantity: 1 })) })
  const oneSale = history.writtenSince(beforeSale)
  // The application stops before the rows are multiplied behind its back.
  await shop.stop()
  history.without(['trigger', 'index'], () => {
    // Two products and one sale exist already, hence the subtractions: 49,998 copies make 50,000
    // products, and 999,999 copies make a million sales.
    history.repeat(oneProduct, PRODUCTS - 2)
    history.repeat(oneSale, sales - 1)
  })
  history.close()
}

/**
 * Times the everyday requests, then records the rows of one more checkout. The caller writes those
 * same rows with SQLite alone, to compare them with the median checkout returned here.
 */
async function measureRequests(app: TestApp, token: string): Promise<{ checkout: number; written: Written }> {
  await measure('catalog.listSellable', 20, () => app.call('catalog', 'listSellable', token))
  await measure('products.list', 20, () => app.call('products', 'list', token, {}))
  // Yesterday is the last whole day, so the sales made by this run don't change what these
  // requests cover.
  const yesterday = localDateIso(new Date(Date.now() - 86_400_000))
  const salesSince = (from: string) => app.call('sales', 'list', token, { from, to: yesterday })
  await measure('control.closingPreview', 20, () => app.call('control', 'closingPreview', token, { date: yesterday }))
  await measure('sales.list, a page of one day', 20, () => salesSince(yesterday))
  await measure('sales.list, a page of a year', 5, () =>
    salesSince(localDateIso(new Date(Date.now() - 365 * 86_400_000))),
  )
  // These are real sales that stay in the database. A workspace that is kept grows with each run.
  const checkout = await measure('sales.complete, 10 lines', 300, (time) =>
    app.call('sales', 'complete', token, tenLines(time)),
  )
  const history = new History(file, PRODUCTS)
  const ends = history.ends()
  // The timed sales used the numbers 0 to 299, so this one is a sale that none of them made. It
  // stays out of the times, since it only serves to show what a checkout writes.
  await app.call('sales', 'complete', token, tenLines(301))
  const written = history.writtenSince(ends)
  history.close()
  return { checkout, written }
}

async function measureReports(app: TestApp, token: string, sell: (time: number) => unknown): Promise<void> {
  // Both ends count: 30 days begin 29 days ago, and one day begins and ends today.
  const lastDays = (days: number) => ({ from: addDays(localDateIso(), 1 - days), to: localDateIso() })
  const read = (group: string, method: string, input?: object) => app.callPacked(group, method, token, input)
  // Where no row holds this text, no early match can cut the search short.
  const search = 'no such text'
  await measure('dashboard.get', 10, () => read('dashboard', 'get'))
  await measure('online.pulse', 10, () => read('online', 'pulse'))
  await measure('audit.list', 10, () => read('audit', 'list'))
  await measure('audit.list, a search', 2, () => read('audit', 'list', { search }))
  await measure('sales.list, a search in a year', 2, () => read('sales', 'list', { ...lastDays(365), search }))
  await measure('finance.summary, a month', 5, () => read('finance', 'summary', lastDays(30)))
  await measure('reports.get, a day', 5, () => read('reports', 'get'))
  await measure('reports.get, a month', 3, () => read('reports', 'get', lastDays(30)))
  // The promise is deliberately not awaited here: the report has to be under way while
  // slowestSaleDuring makes its sales. Its own line is printed when it ends.
  const year = measure('reports.get, a year', 1, () => read('reports', 'get', lastDays(365)))
  // A list of one time, so both columns show the same number.
  report('slowest checkout during that report', [await slowestSaleDuring(year, sell)])
}

async function measureStock(app: TestApp, token: string): Promise<void> {
  const control = (method: string, input?: unknown) => app.call('control', method, token, input)
  await measure('inventory.movements', 10, () => app.call('inventory', 'movements', token, {}))
  await measure('control.createReceipt, 10 lines', 50, (time) =>
    control('createReceipt', { items: tenLines(time).items.map((item) => ({ ...item, unitCost: '700' })) }),
  )
  await measure('control.createStockCount', 1, () => control('createStockCount'))
  await measure('control.listStockCounts', 5, () => control('listStockCounts'))
  // The requests below need the id of the count just made, and take it from the first entry of the
  // list.
  const [{ id: countId }] = await control('listStockCounts')
  await measure('control.getStockCount', 3, () => control('getStockCount', countId))
  const { items } = await control('getStockCount', countId)
  // Each turn counts another item, so the count must hold at least 50 of them.
  await measure('control.updateStockCountItem', 50, (time) =>
    control('updateStockCountItem', { itemId: items[time].id, countedQty: 1 }),
  )
  // A workspace that is kept must be able to start the next one.
  await control('cancelStockCount', { countId, reason: 'Measured' })
}

/** Presses a button in the page and answers when what it brings is drawn, in milliseconds. */
function press(button: Locator, brings: string): Promise<number> {
  // The clock runs inside the page, so the way between this process and the browser isn't counted.
  // The selector must match nothing before the press: the first look comes right after the click
  // and would take an old element for the new one.
  return button.evaluate(
    (element, brings) =>
      new Promise<number>((resolve, reject) => {
        const start = performance.now()
        // Looks again by way of setTimeout, which lets the page work in between. Once the element
        // is there, the time is taken in the next animation frame; after 30 seconds the promise
        // fails instead of waiting forever.
        const look = () => {
          const taken = performance.now() - start
          if (document.querySelector(brings)) requestAnimationFrame(() => resolve(performance.now() - start))
          else if (taken > 30_000) reject(new Error(`There is no ${brings}`))
          else setTimeout(look)
        }
        ;(element as HTMLElement).click()
        look()
      }),
    brings,
  )
}

async function measureTill(app: TestApp): Promise<void> {
  // The page is built before the clock starts, so the first time covers the opening of the window
  // and the sign-in screen only.
  buildPage()
  const start = performance.now()
  const { page, close } = await openWindow(app)
  await page.locator('input[autocomplete="username"]').waitFor()
  report('window: to the sign-in screen', [performance.now() - start])
  await signIn(page, 'owner')
  report('till: all products there', [
    await press(page.getByRole('button', { name: 'Point of Sale' }).first(), '.cards > button'),
  ])
  // A locator is looked up anew at each use, so this one serves for two presses: the first brings
  // the ways to pay, the second records the sale. It matches only while the button is enabled.
  const next = page.locator('.cart > footer .primary:enabled')
  const added: number[] = []
  const sold: number[] = []
  for (let time = 0; time < 30; time++) {
    added.push(await press(page.locator('.cards > button').first(), '.cart-lines > li'))
    await press(next, '.pay-tiles')
    sold.push(await press(next, '.receipt'))
    // Leaves an empty cart for the next round. Otherwise its first press would find the old line
    // in the cart and measure nothing.
    await press(page.locator('.receipt-dialog .primary'), '.cart .empty')
  }
  report('till: a product into the cart', added)
  report('till: sale recorded and its receipt shown', sold)
  await close()
}

if (!existsSync(file)) {
  console.log(`Making ${sales.toLocaleString('en')} sales of ${PRODUCTS.toLocaleString('en')} products …`)
  await fill()
}
// The first start after such a change checks the whole history once.
const app = await startApp({ folder, trust: (await testCertificate()).cert })
// The widths are those of report: 46 characters for the name and 9 for each number.
console.log(`${'milliseconds'.padEnd(46)}   median      99%`)
await measure('back end: start to ready', 5, () => app.restart())
/**
 * The token is fetched after the restarts above, and all later requests as the owner use it.
 */
const { token } = await app.call('auth', 'login', { username: 'owner', password })
const { checkout, written } = await measureRequests(app, token)
const asOwner = (group: string, method: string, ...input: unknown[]) => app.call(group, method, token, ...input)
const sell = (time: number) => asOwner('sales', 'complete', tenLines(time))
await measureReports(app, token, sell)
await measureStock(app, token)
report('slowest checkout during a vault backup', [
  await slowestSaleDuringBackup({ platform: app.platform, asOwner }, sell),
])
for (const [name, slowest] of await slowestSalesDuringSync({ ...app, asOwner }, sell)) report(name, [slowest])
await measure('syncV201.status', 20, () => asOwner('syncV201', 'status'))
await measureTill(app)
// From here on the application is stopped, and the last measurement has the database to itself.
await app.stop()
await measureTenders(measure)
await measureManagedCheckout(measure)
const history = new History(file, PRODUCTS)
// Only the triggers go. The indexes stay, unlike in fill, so that SQLite has them to maintain here
// too.
history.without(['trigger'], () => {
  const bare = report('SQLite alone, the same rows', history.timeBareWrites(written, 300))
  // A ratio of two medians: a checkout of 6 ms against 2 ms for the bare rows prints 3.00.
  console.log(`${'checkout / SQLite alone'.padEnd(46)}${(checkout / bare).toFixed(2).padStart(9)}`)
})
history.close()
// Ends the process even if something still holds it open.
process.exit()
