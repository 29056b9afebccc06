/*
 * Follows stock counts from draft through submission to approval, and along the side roads of
 * restarting and cancelling. A count stores the expected stock when it starts, the entered
 * quantities are compared with that, and only the approval changes the stock and writes movements.
 * This is why stock that moves in between blocks the approval. Each test opens its own shop
 * through stocked(), so ids and count numbers start afresh.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { rowsOf } from '../support/purchases.ts'

const now = new Date('2026-03-12T10:00:00Z')

/**
 * Products are created one after another, so their ids follow the order of the array. The tests
 * rely on this when they address products by number.
 */
async function stocked(products: readonly object[]): Promise<TestShop> {
  const shop = await openShop({ now })
  for (const product of products) await shop.asOwner('products', 'create', product)
  return shop
}

test('the inventory manager counts, and the approval of the owner books the differences', async () => {
  const shop = await stocked([
    { name: 'Oil', openingStock: 27, costPrice: 2045 },
    { name: 'Sugar', unit: 'kg', openingStock: 12.5, costPrice: 1300 },
    { name: 'salt', openingStock: 40, costPrice: 300 },
  ])
  const manager = await shop.staff('housekeeper')
  const control = (method: string, input?: unknown) => shop.call('control', method, manager, input)
  const { id: countId, ...started } = await control('createStockCount')
  assert.deepEqual(started, { countNumber: 'SC-20260312-0001', products: 3 })
  await refuses(
    control('createStockCount'),
    'Finish, cancel or restart stock count SC-20260312-0001 before starting another',
  )

  // Items come sorted by name without regard to case: a plain byte order would put 'salt' after
  // 'Sugar' and mix up these three names.
  const [oil, salt, sugar] = (await control('getStockCount', countId)).items
  const enter = ({ id }: { id: number }, countedQty: string) =>
    control('updateStockCountItem', { itemId: id, countedQty })
  await refuses(enter(oil, '2.5'), 'Physical count must be a whole number for pcs')
  await refuses(enter(oil, '6001234567890'), 'Amount is too large', 'its barcode')
  await enter(oil, '25')
  // The quantity is rounded to 12.75 before the comparison, so the variance is 12.75 - 12.5 =
  // 0.25.
  assert.deepEqual(await enter(sugar, '12.7504'), { ok: true, countId, countedQty: 12.75, varianceQty: 0.25 })
  await refuses(control('submitStockCount', { countId }), '1 products still need a physical count')
  await refuses(
    shop.asOwner('control', 'reconcileStockCount', { countId }),
    'Submit the stock count before reconciliation',
  )
  // Loss and gain are added as amounts without sign: 2 × 2045 + 0.25 × 1300 = 4090 + 325 = 4415.
  // Set off against each other they would give -3765. Salt is not counted yet and adds nothing.
  assert.partialDeepStrictEqual(await shop.asOwner('control', 'listStockCounts'), [
    { itemCount: 3, countedCount: 2, varianceValue: 4415, startedBy: 'housekeeper' },
  ])
  assert.ok(!('varianceValue' in (await control('listStockCounts'))[0]) && !('unitCost' in oil))

  await enter(salt, '40')
  await control('submitStockCount', { countId })
  await refuses(enter(oil, '27'), 'Only a draft stock count can be edited')
  await refuses(control('reconcileStockCount', { countId }), 'Access denied')
  await shop.asOwner('control', 'reconcileStockCount', { countId })
  assert.deepEqual(rowsOf(shop, 'SELECT stock_quantity FROM products').flat(), [25, 12.75, 40])
  // Salt was counted at the expected 40, so it gets an approved quantity but no movement.
  assert.deepEqual(
    rowsOf(
      shop,
      "SELECT quantity_delta, unit_cost, reason FROM inventory_movements WHERE movement_type = 'CORRECTION'",
    ),
    [
      [-2, 2045, 'Stock count SC-20260312-0001'],
      [0.25, 1300, 'Stock count SC-20260312-0001'],
    ],
  )
  assert.deepEqual(rowsOf(shop, 'SELECT approved_qty FROM stock_count_items').flat(), [25, 12.75, 40])
  const again: [method: string, message: string][] = [
    ['submitStockCount', 'Only a draft stock count can be submitted'],
    ['reconcileStockCount', 'Submit the stock count before reconciliation'],
    ['cancelStockCount', 'A reconciled stock count cannot be cancelled'],
    ['restartStockCount', 'A reconciled stock count cannot be restarted'],
  ]
  for (const [method, message] of again)
    await refuses(shop.asOwner('control', method, { countId, reason: 'x' }), message)
})

test('a count whose stock has moved is not approved, but restarted or cancelled', async () => {
  const shop = await stocked(['A', 'B', 'C', 'D', 'Archived', 'In deficit'].map((name) => ({ name })))
  // Products 5 and 6 are archived, with stock 0 and -2. The count takes the four active ones and
  // the one in deficit, five in all; an archived product with nothing in stock stays out.
  shop.sql('UPDATE products SET is_active = 0, stock_quantity = IIF(id = 6, -2, 0) WHERE id > 4')
  const control = (method: string, input?: unknown) => shop.asOwner('control', method, input)
  const { id: countId, products } = await control('createStockCount')
  assert.equal(products, 5)
  await refuses(shop.asOwner('products', 'deleteUnused', { productId: 1 }), /already has business history/)
  const { items } = await control('getStockCount', countId)
  for (const { id } of items) await control('updateStockCountItem', { itemId: id, countedQty: 0 })
  await control('submitStockCount', { countId })
  const receive = (productId: number) =>
    shop.asOwner('inventory', 'adjust', { productId, type: 'RECEIVE', quantity: 3 })
  await receive(1)
  await refuses(control('reconcileStockCount', { countId }), /^Stock changed after this count started \(A\)\. /)
  for (const productId of [2, 3, 4]) await receive(productId)

  // Four products have moved by now, but only three are named; the ellipsis in the message stands
  // for D.
  assert.deepEqual((await control('getStockCount', countId)).stockChangedProducts, ['A', 'B', 'C'])
  await refuses(control('reconcileStockCount', { countId }), /^Stock changed after this count started \(A, B, C…\)\. /)
  await refuses(control('restartStockCount', { countId, reason: ' ' }), 'Restart reason is required')
  // A restart opens a new count with its own id and reads the stock again, so A is now expected at
  // 0 + 3 = 3. The old count is closed as superseded.
  const fresh = await control('restartStockCount', { countId, reason: 'Goods came' })
  const [line] = (await control('getStockCount', fresh.id)).items
  assert.equal(line.expectedQty, 3)
  await refuses(control('reconcileStockCount', { countId }), 'This stock count is already cancelled or superseded')

  await control('cancelStockCount', { countId: fresh.id, reason: 'Tomorrow' })
  await refuses(control('updateStockCountItem', { itemId: line.id, countedQty: 1 }), /is closed and cannot be edited/)
  await control('createStockCount')
  // Newest first. The third count could start only because the second had been cancelled, as an
  // open one blocks the next.
  assert.partialDeepStrictEqual(await control('listStockCounts'), [
    { status: 'draft' },
    { status: 'cancelled', notes: 'Restart of SC-20260312-0001: Goods came', cancelReason: 'Tomorrow' },
    { status: 'superseded', supersededByCountId: fresh.id, cancelledBy: 'Aline Uwase' },
  ])
})

test('every line of every count has a global id of its own, and no id is left without a line', async () => {
  const shop = await stocked([{ name: 'Oil' }, { name: 'Sugar' }, { name: 'Salt' }])
  const { id: countId } = await shop.asOwner('control', 'createStockCount')
  await shop.asOwner('products', 'setActive', { productId: 2, isActive: false })
  await shop.asOwner('control', 'restartStockCount', { countId, reason: 'Sugar is gone' })
  const mapped = shop.sql("SELECT * FROM sync_entity_map WHERE entity_type = 'stock_count_item' ORDER BY local_id")
  // Sugar is inactive with no stock, so the restarted count has one line fewer than the first.
  // Comparing both full lists catches a line without an id as well as an id without a line.
  assert.deepEqual(
    mapped.map(({ local_id }) => Number(local_id)),
    shop.sql('SELECT id FROM stock_count_items ORDER BY id').map(({ id }) => id),
  )
  // The form of a random UUID: version digit 4, and a variant digit from 8 to b.
  for (const { global_id } of mapped)
    assert.match(global_id, /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  await shop.stop()
})
