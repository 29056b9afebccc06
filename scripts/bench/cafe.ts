/*
 * Times the requests of a café that has traded for years. One order, sale, batch and daily report
 * are made through the application, then copied in SQL with shifted numbers and dates. The
 * measured steps work on orders created during the run, whose ids follow directly on the copied
 * ones. So the number of copies, the ids in the SQL and the ids in the steps must change together.
 */
import { localDateIso } from '../../src/db/clock.ts'
import { addDays } from '../../src/shared/format/dates.ts'
import { itemsOf, openCafe } from '../../tests/support/cafe.ts'
import { copyFirst, measureSteps } from './ownShop.ts'
import { measure, measureReading } from './table.ts'

const ORDERS = 300_000
/**
 * 300,000 orders over 1500 days make 200 a day.
 */
const DAYS = 1500
const DISHES = 300

/** Four years of a café: 300 dishes, 300,000 paid orders of three lines, and 20 batches and their count every day. */
async function openOldCafe() {
  const [shop, kitchen] = await openCafe()
  const { tea, samosa, flour } = kitchen
  // Enough of everything that isn't a dish, so that no ingredient runs out during the run.
  shop.sql("UPDATE products SET stock_quantity = 1e6 WHERE item_type <> 'menu'")
  const batchItems = [samosa]
  // The first 19 dishes are prepared in batches. With the samosa that makes 20 batch items, the
  // number on which the `n % 20` and `n / 20` below rely.
  for (let dish = 0; dish < DISHES; dish++) {
    const productionMode = dish < 19 ? 'batch_prepared' : 'made_to_order'
    const item = { name: `Dish ${dish}`, category: 'Snacks', sellingPrice: 900, productionMode }
    const { id: menuItemId } = await shop.asOwner('menu', 'create', item)
    await shop.asOwner('menu', 'setRecipe', { menuItemId, components: recipeOf(flour) })
    if (productionMode === 'batch_prepared') batchItems.push(menuItemId)
  }
  // One original of each kind, which the copies below multiply. The original has id 1, so copy n
  // has id n + 1.
  const { id: serviceOrderId } = await shop.asOwner('orders', 'create', { items: itemsOf([tea, 1]) })
  await shop.asOwner('sales', 'complete', { serviceOrderId })
  await shop.asOwner('preparedMenu', 'produce', { menuItemId: samosa, quantity: 1000 })
  await shop.asOwner('preparedMenu', 'save', { lines: [{ menuItemId: samosa }] })

  // Whole-number division in SQLite: copy 200 gives 200 * 1500 / 300000 - 1500, or 1499 days
  // before the original, and the last copy falls on its day.
  const created_at = `datetime(created_at, (n * ${DAYS} / ${ORDERS} - ${DAYS}) || ' days')`
  const daysBefore = (days: string) => `date(business_date, -(${days}) || ' days')`
  copyFirst(shop, 'sales', ORDERS, { sale_number: "'S-' || n", created_at })
  copyFirst(shop, 'sale_items', ORDERS, { sale_id: 'n + 1' })
  copyFirst(shop, 'service_orders', ORDERS, { order_number: "'C-' || n", sale_id: 'n + 1', created_at })
  // Three lines for each copied order: n = 1, 2 and 3 go to order 2, n = 4 to order 3.
  copyFirst(shop, 'service_order_items', 3 * ORDERS, { order_id: '2 + (n - 1) / 3' })
  // Picks from the list as a JSON array. Any 20 numbers in a row name each batch item once, so no
  // report gets the same item twice.
  const menu_item_id = `'${JSON.stringify(batchItems)}' ->> (n % 20)`
  // Twenty batches share a day: n = 40 to 59 lie three days before the original.
  const batch = { production_number: "'P-' || n", business_date: daysBefore('1 + n / 20'), menu_item_id }
  copyFirst(shop, 'prepared_menu_productions', 20 * DAYS, batch)
  copyFirst(shop, 'prepared_menu_production_ingredients', 20 * DAYS, { production_id: 'n + 1' })
  copyFirst(shop, 'prepared_menu_reports', DAYS, { business_date: daysBefore('n'), status: "'submitted'" })
  copyFirst(shop, 'prepared_menu_report_lines', 20 * DAYS, { report_id: '2 + (n - 1) / 20', menu_item_id })
  return { shop, ...kitchen, batchItems }
}

const recipeOf = (ingredientProductId: number, quantity = 40) => [{ ingredientProductId, quantity, unit: 'g' }]

export async function measureCafe(): Promise<void> {
  const { shop, tea, shake, samosa, flour, batchItems } = await openOldCafe()
  const dish = (time: number) => ({ name: `New ${time}`, category: 'Snacks', sellingPrice: 900 })
  const items = itemsOf([tea, 2], [shake, 1], [samosa, 3])
  // The original and its copies take the ids up to ORDERS + 1, so 300,002 is the first order that
  // the step `orders.create` makes. The later steps lead these same orders on to payment, and
  // therefore must come after it.
  const order = (time: number) => ({ orderId: ORDERS + 2 + time })
  const today = localDateIso()
  await measureSteps(shop, [
    ['menu.list'],
    ['catalog.listSellable', () => ({}), 'a menu'],
    ['menu.create', dish],
    ['menu.update', (time) => ({ ...dish(time), name: 'Milk tea', menuItemId: tea, sellingPrice: 901 + time })],
    ['menu.getRecipe', () => samosa],
    ['menu.setRecipe', (time) => ({ menuItemId: samosa, components: recipeOf(flour, 41 + time) })],
    ['orders.create', () => ({ items })],
    ['orders.list'],
    ['orders.list', () => ({ scope: 'history' }), 'the history'],
    ['orders.get', (time) => order(time).orderId],
    ['orders.update', (time) => ({ ...order(time), reason: 'Another guest', items: itemsOf([shake, 2]) })],
    ['orders.updateStationStatus', (time) => ({ ...order(time), station: 'Bar / Barista', status: 'ready' })],
    ['orders.markServed', order],
    ['sales.complete', (time) => ({ serviceOrderId: order(time).orderId }), 'an order'],
    ['preparedMenu.produce', () => ({ menuItemId: samosa, quantity: 50 })],
    ['preparedMenu.get'],
    ['preparedMenu.save', () => ({ lines: batchItems.map((menuItemId) => ({ menuItemId })) })],
    ['preparedMenu.list', () => ({ from: addDays(today, -30), to: today }), 'a month'],
  ])
  // Timed as a pair, since reopening the report lets the next turn submit it again.
  await measure('request', 'preparedMenu.submit and reopen', 5, async () => {
    const { id: reportId } = await shop.asOwner('preparedMenu', 'submit')
    await shop.asOwner('preparedMenu', 'reopen', { reportId, reason: 'Counted again' })
  })
  // It reads all orders, in the reader's thread.
  const search = () => shop.asOwner('orders', 'list', { scope: 'history', search: 'no such text' })
  await measureReading(undefined, 'orders.list, a search', search)
  await shop.stop()
}
