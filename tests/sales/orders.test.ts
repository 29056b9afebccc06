/*
 * Follows café orders from sending through preparation, edits, payment or cancellation, mostly as
 * the salesperson eric. The tests share one shop and run in order, so ids, prices, stock and
 * settings left by one are relied on by the next: the paging test counts the orders made before
 * it. Small helpers wrap the calls to the order and sale services, and row counts and the audit
 * log show what a call really wrote.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { password, refuses, type TestShop } from '../support/business.ts'
import { itemsOf, type Kitchen, lastAudit, openCafe } from '../support/cafe.ts'

let shop: TestShop
let ids: Kitchen
let seller: string

before(async () => {
  ;[shop, ids] = await openCafe()
  seller = await shop.staff('salesperson', 'eric')
  // These ten samosas are the stock behind the limits below: four are sold in the first test,
  // which leaves six.
  await shop.asOwner('preparedMenu', 'produce', { menuItemId: ids.samosa, quantity: 10 })
})
after(() => shop.stop())

const bar = 'Bar / Barista'
const kitchen = 'Kitchen / Chef'
const orders = (method: string, input?: unknown) => shop.call('orders', method, seller, input)
const send = (...lines: [number, number][]) => orders('create', { items: itemsOf(...lines) })
const mark = (orderId: number, station: string, status = 'ready') =>
  orders('updateStationStatus', { orderId, station, status })
/**
 * Sends no revision, so edits made through this helper do not check whether the order has changed
 * in the meantime. The last test calls update directly for that.
 */
const edit = (orderId: number, items: unknown[], note = '') =>
  orders('update', { orderId, items, note, reason: 'Asked' })
const pay = (serviceOrderId: number, more = {}) => shop.call('sales', 'complete', seller, { serviceOrderId, ...more })
const count = (table: string) => shop.sql(`SELECT COUNT(*) AS rows FROM ${table}`)[0].rows

test('an order goes through its stations, is changed, and is paid at the prices at which it was taken', async () => {
  const { tea, samosa } = ids
  // Sending an order must not move stock, so this count has to be the same afterwards.
  const movements = count('inventory_movements')
  const { id: orderId, orderNumber, items } = await send([samosa, 4], [tea, 2])
  // Items come back tea first although the samosas were sent first. The edits below depend on that
  // order.
  const [teas, samosas] = items.map(({ id, quantity }: Record<string, number>) => ({ lineId: id, quantity }))
  const [listed] = (await orders('list')).rows
  assert.deepEqual(
    [orderNumber, listed.estimatedTotal, listed.lineCount, listed.itemCount, count('inventory_movements')],
    ['CMD-000001', 3000, 2, 6, movements],
  )
  // The order takes the state of its slowest station: it is ready once both kitchen and bar are.
  assert.equal((await mark(orderId, kitchen)).status, 'preparing')
  assert.equal((await mark(orderId, bar)).status, 'ready')
  // Sending the lines back unchanged is not an edit: the revision stays at 1 and no station has to
  // reprint.
  const same = await edit(orderId, [teas, samosas])
  assert.deepEqual([same.revision, same.status, same.stationsToReprint], [1, 'ready', undefined])

  // A third tea reopens the bar alone. The kitchen stays ready, which is why marking just the bar
  // below is enough to serve the order.
  const edited = await edit(orderId, [{ ...teas, quantity: 3 }, samosas])
  assert.deepEqual(
    [edited.revision, edited.status, edited.readyAt, edited.stationsToReprint],
    [2, 'preparing', null, [bar]],
  )
  await refuses(orders('markServed', { orderId }), /^All preparation stations must be ready/)
  await mark(orderId, bar)
  assert.equal((await orders('markServed', { orderId })).status, 'served')
  await refuses(edit(orderId, [teas]), /^This Commande can no longer be edited/)
  await refuses(mark(orderId, bar, 'preparing'), 'This Commande can no longer be changed')

  // The price and the name change between order and payment. The sale must still use what the
  // order froze: 3 teas at 900 and 4 samosas at 300 make 3,900, with no variance against the new
  // price of 1,000.
  await shop.asOwner('pricing', 'update', { productId: tea, newPrice: 1000, reason: 'Milk is dearer' })
  shop.sql("UPDATE products SET name = 'Chai' WHERE id = ?", tea)
  // The items passed along with the order id are ignored, or the total would be that of one
  // samosa.
  const sale = await pay(orderId, { items: itemsOf([samosa, 1]) })
  // The old name is put back because the next test expects it in a refusal.
  shop.sql("UPDATE products SET name = 'Milk tea' WHERE id = ?", tea)
  assert.deepEqual(
    [sale.total, sale.priceVarianceTotal, sale.serviceOrderNumber, sale.items[0].productName],
    [3900, 0, orderNumber, 'Milk tea'],
  )
  // Newest first, so the check-out of the order is logged before the completed sale.
  assert.deepEqual(shop.sql('SELECT action FROM audit_logs ORDER BY id DESC LIMIT 2'), [
    { action: 'SALE_COMPLETED' },
    { action: 'SERVICE_ORDER_CHECKED_OUT' },
  ])
  await refuses(pay(orderId), 'This Commande has already been checked out')
  await refuses(orders('cancel', { orderId, reason: 'Left' }), /^A checked-out Commande must be handled/)
  // A paid order leaves the default list, stays in the history, and can be found by the number of
  // its sale.
  const found = async (input: object) => (await orders('list', input)).total
  assert.deepEqual(
    [await found({}), await found({ scope: 'history' }), await found({ scope: 'all', search: sale.saleNumber })],
    [0, 1, 1],
  )
})

test('what is refused leaves no order, and changes none', async () => {
  const { tea, samosa, milk, flour } = ids
  const { id: orderId, items } = await send([tea, 1])
  const line = { lineId: items[0].id, quantity: 1 }
  const before = [count('service_order_items'), count('audit_logs')]
  // Each request is wrapped in a function so that it starts when its turn comes, not while the
  // list is built. Seven samosas are one more than the six left. The price override fails because
  // the shop's policy does not yet allow it, which a later test changes.
  for (const [request, message] of [
    [() => send(), 'Add at least one item before sending a Commande'],
    [() => send(...Array(101).fill([tea, 1])), 'A Commande cannot contain more than 100 lines'],
    [() => send([tea, 1], [flour, 1]), 'An item in this Commande is no longer sellable'],
    [() => send([samosa, 7]), 'Samosa: not enough prepared quantity or ingredients for this Commande'],
    [() => send([tea, 13]), 'Milk tea: not enough prepared quantity or ingredients for this Commande'],
    [() => send([milk, 2.5]), 'Milk: insufficient stock for this Commande after tender commitments'],
    [() => edit(orderId, []), /^A Commande must keep at least one item/],
    [() => edit(orderId, [{ ...line, lineId: 1 }]), 'A Commande line was changed elsewhere. Refresh and try again.'],
    [() => edit(orderId, [line, ...itemsOf([tea, 1])]), 'Combine duplicate items into one Commande line'],
    [
      () => edit(orderId, [{ ...line, actualUnitPrice: 1, priceOverrideReason: 'Friend' }]),
      /not allowed for salespeople/,
    ],
    [() => mark(orderId, bar, 'served'), 'Invalid preparation status'],
    [() => mark(orderId, kitchen), 'Preparation station not found on this Commande'],
    [() => orders('recordTicketPrint', { orderId }), 'Preparation station not found on this Commande'],
    [() => orders('cancel', { orderId }), 'Cancellation reason is required'],
    [() => pay(99), 'Commande not found'],
  ] as const)
    await refuses(request(), message)
  assert.deepEqual([count('service_order_items'), count('audit_logs')], before)

  // Makes each write to the audit log fail. Cancelling and marking must then be undone as a whole,
  // or the order would change with no record of it.
  shop.sql("CREATE TRIGGER full_disk BEFORE INSERT ON audit_logs BEGIN SELECT RAISE(ABORT, 'Full'); END")
  await refuses(orders('cancel', { orderId, reason: 'Left' }), 'Full')
  await refuses(mark(orderId, bar), 'Full')
  // Must go before the next test, since the shop is shared and each audited action would fail.
  shop.sql('DROP TRIGGER full_disk')
  const { status, items: kept } = await orders('get', orderId)
  assert.deepEqual([status, kept], ['sent', items])
})

test('a line that is dropped stays on record, and its printed ticket is out of date', async () => {
  const { id: orderId, items } = await send([ids.tea, 1], [ids.samosa, 1])
  await orders('recordTicketPrint', { orderId, station: kitchen })
  // Leaving out the samosa strikes it off. The bar's tea changes too, but the kitchen's is the one
  // ticket recorded as printed, so the kitchen alone has to reprint.
  const edited = await edit(orderId, [{ lineId: items[0].id, quantity: 2 }, ...itemsOf([ids.milk, 0.5])])
  assert.deepEqual(
    [edited.stationsToReprint, edited.cancelledItems[0].cancelReason, edited.cancelledItems[0].cancelledBy],
    [[kitchen], 'Asked', 'eric'],
  )
  assert.deepEqual(lastAudit(shop, 'SERVICE_ORDER_UPDATED').added, [
    { productId: ids.milk, productName: 'Milk', quantity: 0.5, station: 'Counter' },
  ])
  // The same lines with another note are accepted, so a note can change by itself.
  const same = edited.items.map(({ id, quantity }: Record<string, number>) => ({ lineId: id, quantity }))
  assert.equal((await edit(orderId, same, 'No sugar')).note, 'No sugar')

  // An order of 0.5 litre would mean something else in ml, so payment is refused until the unit is
  // back.
  shop.sql("UPDATE products SET unit = 'ml' WHERE id = ?", ids.milk)
  await refuses(pay(orderId), /^Milk: selling unit changed after this Commande was sent/)
  shop.sql("UPDATE products SET unit = 'litre' WHERE id = ?", ids.milk)

  const cancelled = await orders('cancel', { orderId, reason: 'Left' })
  // The samosa struck off earlier is joined by the tea and the milk. The audit total counts just
  // these two: 2 teas at 1,000 and 500 for the milk.
  assert.deepEqual([cancelled.items.length, cancelled.cancelledItems.length], [0, 3])
  assert.equal(
    lastAudit(shop, 'SERVICE_ORDER_CANCELLED').total,
    2500,
    'without the samosa, which was struck off before',
  )
  // Cancelling again returns the first result and drops the new reason, so a repeated request does
  // no harm.
  assert.deepEqual(await orders('cancel', { orderId, reason: 'Again' }), cancelled)
  await refuses(pay(orderId), 'This Commande was cancelled')
  const { rows } = await orders('list', { scope: 'history', search: 'ERIC' })
  assert.deepEqual(
    rows.map(({ estimatedTotal }: Record<string, number>) => estimatedTotal),
    [0, 3900],
  )
})

test('a changed price is approved when the order is paid, and no request can name a standard price', async () => {
  // Stays in force for the tests that follow.
  shop.sql("UPDATE business_settings SET salesperson_price_override_policy = 'owner_approval'")
  const cheap = { productId: ids.shake, quantity: 1, actualUnitPrice: 2000 }
  // If the request's own standard price counted, 2,000 would equal it and no reason would be asked
  // for. The refusal shows that the shop's price is used.
  const frozen = { name: 'Gift', unit: 'cup', standardPrice: 2000 }
  await refuses(
    shop.call('sales', 'complete', seller, { items: [{ ...cheap, frozen, standardUnitPrice: 2000 }] }),
    'Milkshake price override reason is required',
  )
  const { id, items } = await orders('create', { items: [{ ...cheap, priceOverrideReason: 'Regular' }] })
  await edit(id, [{ lineId: items[0].id, quantity: 2, priceOverrideReason: 'Regular' }])
  // Taking and editing the order needed a reason but no approval. Payment is where the owner is
  // asked.
  await assert.rejects(pay(id))
  const sale = await pay(id, { ownerApproval: { username: 'owner', password } })
  // Two at 2,000 make 4,000, which is 200 below the standard price on each.
  assert.deepEqual([sale.total, sale.priceVarianceTotal], [4000, -400])
})

test('the list comes in pages, the newest order first', async () => {
  // Ten more orders pass with six samosas left, because an open order takes none from stock.
  while (count('service_orders') < 14) await send([ids.samosa, 1])
  const paged = async (input: object) => {
    const { rows, total } = await orders('list', { pageSize: 5, ...input })
    return [rows[0].id, rows.length, total]
  }
  // A page size of 5 acts as 10. Ids 5 to 14 and the never paid id 2 are active, which makes 11
  // and puts id 2 alone on page two.
  assert.deepEqual(await paged({}), [14, 10, 11])
  assert.deepEqual(await paged({ page: 2 }), [2, 1, 11])
  // Matches CMD-000001 to CMD-000009, but not CMD-000010, which has one zero fewer.
  assert.deepEqual(await paged({ scope: 'all', search: 'cmd-00000', page: 1 }), [9, 9, 9])
  assert.deepEqual(await paged({ scope: 'all', search: 'eric', page: 2 }), [4, 4, 14])
})

test('an edit strikes off nothing that was added since it began, and an order is found by its table', async () => {
  const { id, revision, items } = await orders('create', { note: 'Table 6', items: itemsOf([ids.tea, 1]) })
  const more = (edited: object[], from: number) =>
    orders('update', { orderId: id, revision: from, note: 'Table 6', reason: 'Asked', items: edited })
  const [tea] = items.map((line: { id: number }) => ({ lineId: line.id, quantity: 1 }))
  const grown = await more([tea, ...itemsOf([ids.milk, 0.5])], revision)
  // This edit starts from the revision before the milk was added and does not mention it. Taking
  // that as a removal would lose a line its sender never saw, so it is refused.
  await refuses(more([{ ...tea, quantity: 2 }], revision), /^A Commande line was changed elsewhere/)
  await mark(id, 'Counter')
  // With the current revision, leaving out the milk counts as a wish to remove it, even after its
  // station is ready.
  const left = await more([tea], grown.revision)
  assert.deepEqual([left.items.length, left.cancelledItems.length], [1, 1], 'lines are still removed on purpose')
  const found = async (scope: string) => (await orders('list', { scope, search: 'table 6' })).total
  assert.equal(await found('active'), 1)
  await orders('cancel', { orderId: id, reason: 'Left' })
  assert.deepEqual([await found('active'), await found('history')], [0, 1])
})
