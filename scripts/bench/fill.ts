/** A program of its own: what it leaves in memory would slow down every later start of another. */
import { join } from 'node:path'
import { databaseName } from '../../src/db/files.ts'
import { openShop, password, type TestShop } from '../../tests/support/business.ts'
import type { Written } from './copies.ts'
import { PRODUCTS, SELLERS, tradeForADay } from './day.ts'
import { History } from './history.ts'

const SALES_A_DAY = 1000

/** Lets the shop do the work once, and copies what that wrote. The shop is stopped afterwards. */
async function multiply(
  shop: TestShop,
  work: () => Promise<unknown>,
  repeat: (history: History, written: Written) => void,
): Promise<void> {
  const history = new History(join(shop.folder, databaseName))
  const written = await history.writtenBy(work)
  await shop.stop()
  history.without(['trigger', 'index'], () => repeat(history, written))
  history.close()
}

/** A shop with a full catalogue whose four tills made a thousand sales a day, until yesterday. */
async function fill(folder: string, sales: number): Promise<void> {
  const days = Math.max(5, Math.round(sales / SALES_A_DAY))
  const firstMorning = new Date()
  firstMorning.setDate(firstMorning.getDate() - days)
  firstMorning.setHours(8, 0, 0, 0)
  const shop = await openShop({ folder, now: firstMorning })
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  for (const name of SELLERS) await shop.staff('salesperson', name)
  // The second start copies the database aside, once: better now than with a million sales in it.
  await shop.restart()
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const create = (group: string, input: object) => shop.call(group, 'create', token, input)
  for (let number = 1; number <= 40; number++) {
    await create('categories', { name: `Category ${number}` })
    await create('suppliers', { name: `Supplier ${number}` })
  }
  const product = { category: 'Category 1', costPrice: 700, sellingPrice: 1000, openingStock: 100_000 }
  await create('products', { ...product, name: 'Rice' })
  await multiply(
    shop,
    () => create('products', { ...product, name: 'Sugar', barcode: '6001234567890' }),
    (history, written) => history.repeat(written, PRODUCTS - 2),
  )
  await shop.restart()
  // No two shelves hold the same: like values would cross to the page faster than a real catalogue does.
  shop.sql('UPDATE products SET stock_quantity = stock_quantity + id % 977, low_stock_threshold = id % 12')
  await multiply(
    shop,
    () => tradeForADay(shop, firstMorning, SALES_A_DAY),
    (history, written) => history.repeat(written, days - 1, { daily: true }),
  )
  await shop.restart()
  shop.sql('UPDATE products SET cost_price = 500 + id % 389, selling_price = 900 + id % 293 * 50')
  await shop.stop()
}

const [folder = '', sales] = process.argv.slice(2)
await fill(folder, Number(sales))
