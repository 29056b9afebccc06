/*
 * Lets two desktops, sometimes a third, share one simulated cloud and checks how what one of them
 * sends is applied on the others. Events reach the cloud's journal through a desktop's pass or are
 * put there directly, and the receiving desktop's next pass pulls them from its cursor onwards.
 * The tests look at conflicts between edits, events that come too early or not at all, events that
 * the app doesn't know, and a full disk. The journal is an array whose positions count from 1, so
 * the event at a position is found at the index one lower.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { openShop, refuses } from '../support/business.ts'
import { connect, type Desktop, joinCloud, settle } from '../support/cloud/desktops.ts'
import { faults } from '../support/cloud.ts'

/** The first has Soda and has sold two; no pass has run. */
async function twoDesktops() {
  // The second desktop joins only after the product and the sale exist, so it has to learn of both
  // from the journal. Starting from 24, the sale leaves 22, the number that later checks build on.
  const { cloud, desktop: a } = await connect(await openShop())
  const soda = { name: 'Soda', category: 'Drinks', costPrice: 350, sellingPrice: 500, openingStock: 24 }
  await a.asOwner('products', 'create', soda)
  await a.asOwner('sales', 'complete', { items: [{ productId: 1, quantity: 2 }] })
  return { cloud, a, b: await joinCloud(cloud) }
}

/**
 * Written straight into the table, and without a condition, so it sets the price of every product.
 * That works because these tests have only the one.
 */
const setPrice = (desktop: Desktop, price: number) => desktop.sql('UPDATE products SET selling_price = ?', price)
const priceAt = (desktop: Desktop) => desktop.sql('SELECT selling_price FROM products')[0].selling_price
const takeRemote = (desktop: Desktop) => desktop.asOwner('syncV201', 'resolveMasterConflictUseRemote')

test('edits made apart end alike once the owner takes the other desktop’s', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a, b)
  // Each story runs after the first desktop has sent its new price and while the second holds 650
  // of its own. They differ in whether the second has edited again, or has pulled before it could
  // push.
  const stories: Record<string, () => Promise<unknown>> = {
    'two own edits in one batch': async () => setPrice(b, 660),
    'an own edit while the conflict waits': () => b.sync().then(() => setPrice(b, 670)),
    async 'the other’s edit arrives before the own could leave'() {
      // With the inventory not shared, the second desktop can't send its price in this pass. It
      // can when sharing is back, but by then its edit rests on an outdated version.
      cloud.sharing.domains.inventory = false
      await b.sync()
      cloud.sharing.domains.inventory = true
    },
  }
  let price = 600
  for (const [story, meanwhile] of Object.entries(stories)) {
    // Goes up each time, to 601, 602 and 603, so that a price left over from the story before
    // can't pass for the right one.
    setPrice(a, ++price)
    setPrice(b, 650)
    await a.sync()
    await meanwhile()
    const blocked = { status: 'needs_attention', lastErrorCode: 'stale_entity_version', compatibilityState: 'blocked' }
    assert.partialDeepStrictEqual(await b.sync(), blocked, story)
    const conflict = await b.asOwner('syncV201', 'masterConflict')
    // The local price is 650, 660 or 670 depending on the story, so only its lower bound is
    // checked. The incoming one must be exactly what the first desktop set.
    assert.deepEqual(
      [conflict.incomingPayload.selling_price, conflict.localPayload.selling_price >= 650],
      [price, true],
    )
    assert.equal(await takeRemote(b), null)
    for (const report of await settle(a, b))
      assert.partialDeepStrictEqual(report, { status: 'up_to_date', quarantined: 0, pending: 0 }, story)
    assert.deepEqual([priceAt(a), priceAt(b)], [price, price], story)
  }
  await refuses(takeRemote(b), 'No resolvable master-data conflict is waiting')
  // An edit made after the conflict must travel the other way. It would be refused as stale again
  // if taking the other price had left the old version behind.
  setPrice(b, 700)
  await settle(b, a)
  assert.equal(priceAt(a), 700)
})

test('while two prices wait for the owner, the sales leave, and nothing is asked for in vain', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a, b)
  setPrice(a, 600)
  setPrice(b, 650)
  await a.sync()
  await b.sync()
  const sell = () => b.asOwner('sales', 'complete', { items: [{ productId: 1, quantity: 1 }] })
  const waiting = { status: 'needs_attention', lastErrorCode: 'stale_entity_version', compatibilityState: 'blocked' }
  await sell()
  cloud.cutOff.add(b.deviceId)
  // The three pending events are those of the sale; the disputed price isn't among them. Even
  // without a network the report goes on naming the conflict, since that is what the owner has to
  // settle.
  assert.partialDeepStrictEqual(await b.sync(), { ...waiting, pending: 3 })
  cloud.cutOff.clear()
  const pulls = () => cloud.calls.splice(0).filter(({ path }) => path.startsWith('/sync/pull')).length
  pulls()
  assert.partialDeepStrictEqual(await b.sync(), { ...waiting, pending: 0 })
  // Nothing behind the conflict could be applied, so the pass pushes the sale and leaves out the
  // pull.
  assert.equal(pulls(), 0)
  await settle(a)
  // 24 - 2 - 1 = 21: the sale made during the conflict has reached the first desktop.
  assert.deepEqual(a.sql('SELECT stock_quantity AS stock FROM products'), [{ stock: 21 }])

  // Meant for this desktop alone. The restart lifts the stop for being too old but not the
  // conflict, which is still there afterwards while the held sale leaves.
  cloud.failNext('/sync/push', faults.answer(426), b.deviceId)
  await sell()
  assert.equal((await b.sync()).compatibilityState, 'upgrade_required')
  await b.restart()
  assert.partialDeepStrictEqual(await b.sync(), { ...waiting, pending: 0 }, 'The newer version goes on')

  await sell()
  // The owner decides while the push is under way. The same pass must notice it and pull after
  // all, so one pull is counted and the price is already 600.
  cloud.failNext(
    '/sync/push',
    faults.meanwhile(() => takeRemote(b)),
  )
  pulls()
  assert.equal((await b.sync()).lastErrorCode, null)
  assert.deepEqual([pulls(), priceAt(b)], [1, 600])
})

test('a sale that was shared before its product gets it from further down the journal', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a)
  // Earlier versions sent the sales also while the inventory was not shared.
  const { sales = [], others = [] } = Object.groupBy(cloud.journal.splice(0), ({ event_type }) =>
    event_type.startsWith('sale') ? 'sales' : 'others',
  )
  cloud.journal.push(...sales)
  await settle(b)
  const waiting = { status: 'waiting_dependency', lastError: 'MISSING_PRODUCT', blockedEventType: 'sale.posted' }
  cloud.calls.length = 0
  // The cursor stays at 0, since moving it would count the sale as applied. The sale itself is
  // kept in the inbox until its product comes.
  assert.partialDeepStrictEqual(await b.sync(), { ...waiting, cursor: '0', quarantined: 1, inboxPending: 1 })
  const pulls = cloud.calls.filter(({ path }) => path === '/sync/pull').map(({ query }) => query.get('after'))
  // The first question starts at the cursor, the second behind what has been read already.
  // Otherwise each pass would get the same page again and never reach a product further down.
  assert.deepEqual(pulls, ['0', String(cloud.journal.length)], 'what was read in vain is not read again')

  cloud.journal.push(...others)
  const cursor = String(cloud.journal.length)
  assert.partialDeepStrictEqual(await b.sync(), { status: 'up_to_date', cursor, quarantined: 0, inboxPending: 0 })
  // The sale is applied once and in full: 24 - 2 = 22 in stock, and 2 x 500 = 1000 in total.
  assert.deepEqual(b.sql('SELECT stock_quantity AS stock, total FROM products, sales'), [{ stock: 22, total: 1000 }])
})

test('what builds on a fact that never comes holds nobody up, and is applied if it comes after all', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a, b)
  // Earlier versions sent what builds on a refused sale, and an owner may share a debt or a delivery's worth alone.
  const sale = cloud.journal.find(({ event_type }) => event_type === 'sale.posted')
  // No sale in the journal has this identifier until the end of the test, so the payments and
  // debts that name it find nothing to attach to.
  const ofSale = { sale_id: 'refused', amount: 900 }
  const waiting = [
    ['sale_payment', 'sale_payment.posted', ofSale],
    ['receivable', 'receivable.created', ofSale],
    ['payable_payment', 'payable.payment_valued', {}],
    ['stock_receipt', 'purchase.valued', {}],
    ['expense', 'expense.reversed', {}],
  ] as const
  // Sixty events over five kinds give twelve of each. They go in before the next sale, so a
  // desktop that stopped at one of them would never see that sale.
  for (let number = 0; number < 60; number++) {
    const [entity_type, event_type, payload] = waiting[number % waiting.length] ?? waiting[0]
    cloud.journal.push({ ...sale, entity_type, event_type, payload, event_id: randomUUID(), entity_id: randomUUID() })
  }
  await a.asOwner('sales', 'complete', { items: [{ productId: 1, quantity: 3 }] })
  await a.sync()
  const newcomer = await joinCloud(cloud)
  // One desktop meets them in the middle of its work, the other while it reads the journal from
  // the start. Both must get past them to 24 - 2 - 3 = 19, and report nothing as waiting.
  for (const desktop of [b, newcomer]) {
    assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', quarantined: 0, inboxPending: 0 })
    assert.deepEqual(desktop.sql('SELECT stock_quantity AS stock FROM products'), [{ stock: 19 }])
  }

  // The sale was not refused after all.
  cloud.journal.push({ ...sale, event_id: randomUUID(), entity_id: 'refused', payload: {} })
  await b.sync()
  assert.deepEqual(b.sql('SELECT COUNT(*) AS payments FROM sale_payments WHERE amount = 900'), [{ payments: 12 }])
})

test('the pull takes page after page, and stops just before an event that it cannot apply', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a, b)
  const add = (entity_type: string, event_type: string, payload: object) =>
    cloud.journal.push({
      ...cloud.journal[0],
      event_id: randomUUID(),
      entity_id: randomUUID(),
      entity_type,
      event_type,
      payload,
    })
  for (let number = 0; number < 130; number++) add('category', 'category.created', { name: `Shelf ${number}` })
  // push() returns the new length of the array, which is also the position of the event just
  // added.
  const position = add('menu_recipe', 'menu_recipe.created', {})
  add('category', 'category.created', { name: 'Behind it' })
  assert.partialDeepStrictEqual(await b.sync(), {
    status: 'upgrade_required',
    lastError: 'UNSUPPORTED_EVENT',
    cursor: String(position - 1),
    blockedEventPosition: String(position),
    blockedEventType: 'menu_recipe.created',
    pending: 0,
  })
  // The product's own category and the 130 shelves make 131; the one behind the unknown event
  // isn't there. The flag must be back at 0, or the desktop would go on treating its own edits as
  // remote ones.
  assert.deepEqual(b.sql('SELECT COUNT(*) AS categories, remote_apply FROM categories, v2_sync_apply_context'), [
    { categories: 131, remote_apply: 0 },
  ])
  assert.equal(await b.asOwner('syncV201', 'masterConflict'), null)

  // A pass alone would make no calls, as the desktop has stopped for being too old. Each new try
  // needs a restart first.
  const tryAgain = () => b.restart().then(b.sync)
  assert.equal((await tryAgain()).status, 'upgrade_required')
  // A later version knows the event.
  const marker = { entity_type: 'bootstrap', event_type: 'bootstrap.empty', payload: { empty: true } }
  // Changes the event where it stands, so that its position and the one behind it stay the same.
  // The cursor then moves over both.
  Object.assign(cloud.journal[position - 1] ?? {}, marker)
  assert.partialDeepStrictEqual(await tryAgain(), { status: 'up_to_date', cursor: String(position + 1) })
})

test('a disk that fills up during the pull ends that pass, and nothing is missing once there is room', async () => {
  const { cloud, a, b } = await twoDesktops()
  await settle(a, b)
  await a.asOwner('categories', 'create', { name: 'Snacks' })
  await a.sync()
  // There is room to write down a failure, but not for what comes with the category.
  const [{ page_count: pages }] = b.sql('PRAGMA page_count')
  // Room for 100 more pages is about 400 kB at SQLite's usual page size of 4096 bytes. The million
  // bytes that the trigger writes don't fit, but the short note of the error does.
  b.sql(`PRAGMA max_page_count = ${pages + 100}`)
  b.sql(`CREATE TEMP TRIGGER large BEFORE INSERT ON categories BEGIN
    UPDATE v2_sync_inbox SET apply_error = zeroblob(1000000) WHERE applied_at IS NULL; END`)
  // A full disk isn't the event's fault: nothing is set aside and the desktop still counts as
  // compatible, so the same event is tried again.
  assert.partialDeepStrictEqual(await b.sync(), {
    lastError: 'database or disk is full',
    compatibilityState: 'compatible',
    quarantined: 0,
  })
  // The trigger is still in place, so the next pass makes the same large write and gets through
  // only because there is room now.
  b.sql('PRAGMA max_page_count = 1000000')
  const cursor = String(cloud.journal.length)
  assert.partialDeepStrictEqual(await b.sync(), { status: 'up_to_date', cursor, lastError: null })
})
