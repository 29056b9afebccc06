/*
 * Runs real desktop apps against a simulated cloud and checks what a synchronisation pass sends,
 * what it leaves behind and what it reports. A typical test records business facts through the
 * owner's calls, queues a fault for a path of the cloud, runs a pass and then compares the status,
 * the local tables and the cloud's journal. Faults must be queued before the pass that is to meet
 * them, and a desktop must be settled first where the test counts pushes or events, or the events
 * of its setup would mix with those under test. The tests share only the start time and one
 * helper; each opens its own shop.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { after, test } from 'node:test'
import { startApp } from '../support/app.ts'
import { openShop, password, refuses } from '../support/business.ts'
import { connect, enrol, joinCloud, refuseNewest, settle } from '../support/cloud/desktops.ts'
import type { Fault } from '../support/cloud/faults.ts'
import { sharedDomains } from '../support/cloud/sharing.ts'
import { faults } from '../support/cloud.ts'
import { openBuyingShop } from '../support/purchases.ts'
import { openTradingShop } from '../support/tenders.ts'

/**
 * A fixed start time lets two apps on one folder agree on the hour, and lets a test move the clock
 * by an exact number of seconds from here.
 */
const now = new Date('2026-03-01T08:00:00Z')

/** Connected, and with nothing left to send. */
async function connectedShop() {
  // The order matters: the product is created and settled before the caller gets the shop, so that
  // a later sale adds just its own three events to the outbox: the sale, the stock movement and
  // the payment.
  const { cloud, desktop } = await connect(await openShop({ now }))
  after(desktop.stop)
  const soda = await desktop.asOwner('products', 'create', { name: 'Soda', sellingPrice: 500, openingStock: 99 })
  await settle(desktop)
  const sell = () => desktop.asOwner('sales', 'complete', { items: [{ productId: soda.id, quantity: 1 }] })
  /** The event types of each push since the last look. */
  const pushes = (): string[][] =>
    cloud.calls
      .splice(0)
      .filter(({ path }) => path === '/sync/push')
      .map(({ body }) => body.events.map((event: { event_type: string }) => event.event_type))
  // Looking empties the list of calls, so this first look throws away the pushes of the setup.
  // Every later look also drops the calls to other paths, so a test that counts those must not
  // look in between.
  pushes()
  return { cloud, desktop, sell, pushes }
}

test('a desktop that is not enrolled writes nothing', async () => {
  const shop = await openShop()
  // SQLite's total_changes() counts the rows that this connection has inserted, updated or deleted
  // since it was opened. Together with the folder's file names it would show a stray row as well
  // as a new file.
  const changes = () => [shop.sql('SELECT total_changes() AS changes'), readdirSync(shop.folder)]
  const before = changes()
  assert.partialDeepStrictEqual(await shop.asOwner('syncV201', 'syncNow'), { status: 'offline', enrolled: false })
  assert.deepEqual(changes(), before)
})

test('of two windows one passes at a time, and a killed one keeps the other from nothing', async () => {
  const { cloud, desktop, sell, pushes } = await connectedShop()
  const second = await startApp({ folder: desktop.folder, now })
  after(second.stop)
  await sell()
  // The second window starts its own pass while the first still waits for the answer to its push.
  // Had both passed, the same three events would have been pushed twice, and the count below would
  // be 2.
  cloud.failNext(
    '/sync/push',
    faults.meanwhile(() => second.runJob('sync')),
  )
  await desktop.sync()
  assert.equal(pushes().length, 1)
  await sell()
  // Stops the first app in the middle of its push, so it never gets to tidy up after its pass. The
  // second window must still get through, with nothing pending, without waiting for the dead one.
  cloud.failNext('/sync/push', faults.meanwhile(desktop.stop))
  await assert.rejects(desktop.sync(), /stopped/)
  const { token } = await second.call('auth', 'login', { username: 'owner', password })
  assert.partialDeepStrictEqual(await second.call('syncV201', 'syncNow', token), { status: 'up_to_date', pending: 0 })
})

test('fifty events leave in a pass, those first that others refer to', async () => {
  const { desktop, sell, pushes } = await connectedShop()
  // Twenty sales make 60 events and the category makes one more, 61 in all. The first pass takes
  // 50 and leaves 11 pending, and the second takes those.
  for (let sale = 0; sale < 20; sale++) await sell()
  await desktop.asOwner('categories', 'create', { name: 'Snacks' })
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'syncing', pending: 11 })
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', pending: 0, inboxPending: 0 })
  const times = (count: number, type: string) => Array<string>(count).fill(type)
  // The order is by kind and not by time: the category was created last but leaves first, then the
  // sales, then what refers to them. In the first push 1 + 20 + 20 + 9 = 50, so the limit cuts
  // through the payments and the other 11 follow. A payment therefore never arrives ahead of its
  // sale.
  assert.deepEqual(pushes(), [
    [
      'category.created',
      ...times(20, 'sale.posted'),
      ...times(20, 'inventory.movement.posted'),
      ...times(9, 'sale_payment.posted'),
    ],
    times(11, 'sale_payment.posted'),
  ])
})

test('whatever goes wrong on the way, every sale arrives once', async () => {
  const { cloud, desktop, sell } = await connectedShop()
  // Each case names the path that fails, how it fails, and the error that the pass leaves behind.
  // The expression /^null$/ stands for no error at all: a batch answered with 413, receipts for
  // only some events, an empty page that promises more and repeated entries are all overcome
  // without a failure being reported.
  const cases: [path: string, Fault, lastError: RegExp][] = [
    ['/cloud-sharing', faults.answer(503), /^ORV-CN-SHARING-503$/],
    ['/sync/push', faults.noConnection, /hang up|ECONNRESET/],
    ['/sync/push', faults.lostAnswer, /hang up|ECONNRESET/],
    ['/sync/push', faults.stalls(() => {}), /connection was lost/],
    ['/sync/push', faults.redirect, /redirect/],
    ['/sync/push', faults.answer(503), /^SYNC_HTTP_503$/],
    ['/cloud-sharing', faults.webPage(401), /^Network failure/],
    ['/sync/push', faults.webPage(), /^Network failure/],
    ['/sync/push', faults.webPage(409), /^Network failure/],
    ['/sync/push', faults.webPage(413), /^null$/],
    ['/sync/pull', faults.webPage(426), /^Network failure/],
    ['/sync/push', faults.someReceipts(1), /^null$/],
    ['/sync/pull', faults.answer(500, { error: 'busy' }), /^PULL_HTTP_500_busy$/],
    ['/sync/pull', faults.answer(200, { entries: [], has_more: true }), /^null$/],
    ['/sync/pull', faults.answer(200, { entries: [{ position: 'x' }] }), /^PULL_INVALID_ENTRY$/],
    ['/sync/pull', faults.repeatedEntries(5), /^null$/],
  ]
  for (const [path, fault, lastError] of cases) {
    await sell()
    cloud.failNext(path, fault)
    // String() turns a missing error into the text 'null', so that one kind of check serves both
    // outcomes.
    assert.match(String((await desktop.sync()).lastError), lastError)
    // Only this desktop feeds the journal, so after a clean pass the cursor must equal the number
    // of rows in its outbox. An event that was lost, or taken twice after a lost answer, would
    // make the two differ.
    const cursor = String(desktop.sql('SELECT COUNT(*) AS events FROM v2_sync_outbox')[0].events)
    assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', lastErrorCode: null, cursor })
  }
  await sell()
  // The last case kills the app during the push, when it can't know whether its events arrived.
  // After the restart it has to send or confirm them without doubling the sale: 16 cases and this
  // one make 17 sales in the journal.
  cloud.failNext('/sync/push', faults.meanwhile(desktop.stop))
  await assert.rejects(desktop.sync(), /stopped/)
  await desktop.restart()
  assert.equal((await desktop.sync()).status, 'up_to_date')
  assert.equal(cloud.journal.filter((event) => event.event_type === 'sale.posted').length, cases.length + 1)
})

test('without a network the next batch waits longer each time, and goes at once when it is back', async () => {
  const { cloud, desktop, sell } = await connectedShop()
  for (let sale = 0; sale < 20; sale++) await sell()
  cloud.cutOff.add(desktop.deviceId)
  // The least and the most seconds between the last attempt and the next one, for each failed pass
  // in turn. The wait grows from about 2 seconds to 15 and stays there; below 15 there is a margin
  // of two seconds.
  for (const [least, most] of [
    [2, 4],
    [4, 6],
    [8, 10],
    [15, 15],
    [15, 15],
  ] as const) {
    assert.partialDeepStrictEqual(await desktop.sync(), { status: 'offline', lastErrorCode: 'transport_error' })
    // Rows with an attempt behind them are those of the batch. There are 60 events, yet the number
    // stays at 50 through all five failures, so each pass tries the same batch again and the other
    // ten aren't touched.
    const waits = desktop.sql(
      'SELECT unixepoch(next_attempt_at) - unixepoch(last_attempt_at) AS wait FROM v2_sync_outbox WHERE attempts > 0',
    )
    assert.ok(waits.length === 50 && waits.every(({ wait }) => wait >= least && wait <= most), JSON.stringify(waits))
  }
  // The clock hasn't been moved on, but the first pass with a network sends the 50 at once despite
  // the wait written on them. That leaves 60 - 50 = 10, which the next pass takes.
  cloud.cutOff.clear()
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'syncing', lastError: null, pending: 10 })
  await desktop.sync()

  await sell()
  // Here the failure comes before the push, when the pass asks what is shared. The new enrolment
  // wipes that failure, and the sale must still leave in the very next pass.
  cloud.failNext('/cloud-sharing', faults.noConnection)
  await desktop.sync()
  await enrol(cloud, desktop)
  assert.equal((await desktop.sync()).pending, 0, 'also when a new enrolment has cleared the failure')
})

test('a refused batch is sent one by one, and only what is refused alone is set aside', async () => {
  const { cloud, desktop, sell, pushes } = await connectedShop()
  await sell()
  const denied = faults.answer(403, { error: 'financial_actor_lease_expired' })
  // The faults are used up in order, one for each push: the first for the whole batch of three,
  // the second for the sale alone, the third for the stock movement alone.
  for (const fault of [denied, denied, faults.answer(413)]) cloud.failNext('/sync/push', fault)
  // Nothing is pending and three are set aside. The sale was refused and its payment stays with
  // it, which makes the two that lack a financial proof; the stock movement was refused for its
  // size.
  assert.partialDeepStrictEqual(await desktop.sync(), {
    status: 'needs_attention',
    lastError: 'financial_actor_lease_expired',
    lastErrorCode: 'outbox_rejected',
    authPaused: false,
    pending: 0,
    quarantined: 3,
    financialProofBlocked: 2,
    financialProofExpired: 2,
  })
  // There is no fourth push: the payment isn't tried alone once the sale it belongs to has been
  // refused.
  assert.deepEqual(
    pushes().map((events) => events.length),
    [3, 1, 1],
  )
  assert.deepEqual(desktop.sql("SELECT event_type, last_error FROM v2_sync_outbox WHERE last_error LIKE 'HTTP%'"), [
    { event_type: 'inventory.movement.posted', last_error: 'HTTP_413' },
  ])
})

test('what builds on a refused fact stays here with it, and no other desktop waits for it', async (t) => {
  const shop = await openBuyingShop({ now })
  const { cloud, desktop: a } = await connect(shop)
  await settle(a)
  const b = await joinCloud(cloud, { now })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))
  // Makes one sale whose own event the cloud refuses. The refusal must be set up after the sale,
  // since it is aimed at the newest event of that type, and before the pass that sends it.
  async function refusedSale(terms: object): Promise<number> {
    const { saleId } = await a.asOwner('sales', 'complete', { items: [{ productId: shop.oil, quantity: 1 }], ...terms })
    refuseNewest(cloud, a, 'sale.posted')
    await a.sync()
    return saleId
  }

  const credit = { customerCredit: true, creditCustomerName: 'Jean', payments: [{ method: 'cash', amount: 1 }] }
  // The argument is awaited first, so the sale has already been refused when the payment for it is
  // recorded. The return and the voiding further down are built on refused sales in the same way.
  await a.asOwner('credit', 'recordPayment', { saleId: await refusedSale(credit), amount: 100 })
  const saleId = await refusedSale({ customerCurrency: 'USD', exchangeRate: '1300' })
  const [{ saleItemId }] = a.sql('SELECT id AS saleItemId FROM sale_items WHERE sale_id = ?', saleId)
  const items = [{ saleItemId, quantity: 1, conditionType: 'restock' }]
  await a.asOwner('control', 'returnSale', { saleId, items, reason: 'Changed her mind' })
  const reason = 'Entered twice'
  await a.asOwner('control', 'voidSale', { saleId: await refusedSale({}), reason, password })
  await a.asOwner('control', 'createReceipt', {
    supplierId: shop.supplierId,
    items: [{ productId: shop.oil, quantity: 10, unitCost: '400' }],
    paymentMode: 'debt',
    initialPaymentAmount: 1000,
  })
  // The receipt comes with a first payment of 1000 to the supplier. Only that payment is refused,
  // so the delivery itself can still reach the other desktop.
  refuseNewest(cloud, a, 'payable.payment_posted')
  const spent = { categoryId: 1, paymentMethod: 'cash' }
  const { id } = await a.asOwner('finance', 'createExpense', { ...spent, amount: 500 })
  // The expense of 500 has to be in the journal before it is corrected, so that the correction has
  // something to reverse.
  await settle(a)
  await a.asOwner('finance', 'updateExpense', { ...spent, id, amount: 450, reason: 'Mistyped' })
  refuseNewest(cloud, a, 'expense.reversed')
  const [sender, peer] = await settle(a, b)
  // The refusals are reported where they happened, and pending is 0 because what depends on them
  // is set aside too. The other desktop sees no error and has nothing waiting.
  assert.partialDeepStrictEqual(sender, { lastError: 'financial_actor_lease_expired', pending: 0 })
  assert.partialDeepStrictEqual(peer, { status: 'up_to_date', lastError: null, inboxPending: 0 })
  assert.deepEqual(b.sql('SELECT stock_quantity AS stock FROM products WHERE name = ?', 'Oil'), [{ stock: 16 }])
  // Correcting 500 to 450 reverses the old expense and posts a new one. As the reversal was
  // refused, the 450 must stay behind as well, or the other desktop would count both.
  assert.deepEqual(b.sql('SELECT amount, status FROM expenses'), [{ amount: 500, status: 'posted' }])
})

test('whatever the owner shares, no other desktop waits for what he doesn’t, and each has all of it in the end', async (t) => {
  const shop = await openBuyingShop({ now })
  const { cloud, desktop: a } = await connect(shop)
  const b = await joinCloud(cloud, { now })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))
  const items = [{ productId: shop.oil, quantity: 1 }]
  // No payment is made, so the whole sale becomes a debt. It is the first sale of this shop, which
  // is why the next call can name it by the number 1.
  await a.asOwner('sales', 'complete', { items, customerCredit: true, creditCustomerName: 'Jean', payments: [] })
  await a.asOwner('credit', 'recordPayment', { saleId: 1, amount: 100 })
  const delivered = [{ productId: shop.oil, quantity: 10, unitCost: '400' }]
  await a.asOwner('control', 'createReceipt', { supplierId: shop.supplierId, items: delivered, paymentMode: 'debt' })

  const shared: string[] = []
  // The list of what is shared grows by one domain a round and nothing is taken back. After each
  // round both desktops must be up to date with nothing pending, although the facts shared so far
  // refer to others that are still kept back.
  for (const domain of ['customers', 'sales', 'finance', 'inventory']) {
    shared.push(domain)
    cloud.sharing.domains = sharedDomains(...shared)
    for (const report of await settle(a, b))
      assert.partialDeepStrictEqual(report, { status: 'up_to_date', lastError: null, pending: 0 }, shared.join())
    // The count is 2 from the first round to the last: the debt and its payment leave with the
    // customers, without waiting for the sale, and aren't sent again when the sale follows.
    assert.equal(cloud.journal.filter(({ event_type }) => event_type.startsWith('receivable')).length, 2)
    if (domain !== 'sales') continue
    // The sale has arrived and the inventory has not. The other desktop therefore holds a product
    // that has its name but is not active, just enough for the sale to refer to.
    assert.deepEqual(b.sql('SELECT name, is_active, total FROM products, sales'), [
      { name: 'Oil', is_active: 0, total: 2500 },
    ])
    // Taken into use here, it would come back to the first desktop without its code and its price.
    const productId = b.sql('SELECT id FROM products')[0].id
    await refuses(b.asOwner('products', 'setActive', { productId, isActive: true }), /kept on another desktop/)
  }
  // Compares the finished books of both desktops in one query. TOTAL gives 0.0 where SUM would
  // give NULL, and the order by name keeps local row numbers, which may differ, out of it.
  const books = `SELECT name, sku, unit, selling_price, cost_price, is_active, stock_quantity,
    (SELECT TOTAL(amount) FROM customer_credit_payments), (SELECT COUNT(*) FROM stock_receipt_landed_costs)
    FROM products ORDER BY name`
  assert.deepEqual(b.sql(books), a.sql(books))
})

test('a device that is refused stops calling until it is enrolled again, and one that is too old until its next start', async () => {
  const { cloud, desktop, sell } = await connectedShop()
  const paused = { status: 'needs_attention', lastErrorCode: 'auth_required', authPaused: true }
  const tooOld = (lastError: string) => ({
    status: 'upgrade_required',
    compatibilityState: 'upgrade_required',
    lastError,
  })
  // A refusal of the device pauses it until it is enrolled again, whichever path answers. A 426
  // means that the app is too old: the message lists the missing event types if the answer names
  // them, and otherwise the contract revision.
  const cases: [path: string, Fault, object][] = [
    ['/cloud-sharing', faults.answer(401), paused],
    ['/sync/push', faults.answer(403, { error: 'device_revoked' }), paused],
    ['/sync/pull', faults.answer(403, { error: 'cloud_sharing_disabled' }), paused],
    ['/sync/push', faults.answer(426, { missing_event_types: ['a', 'b'] }), tooOld('Missing required events: a, b')],
    ['/sync/pull', faults.answer(426), tooOld('Branch requires contract revision 12')],
  ]
  for (const [path, fault, state] of cases) {
    await sell()
    cloud.failNext(path, fault)
    await desktop.sync()
    // Counted after the pass that was refused, so the check below proves that the next pass
    // repeats the state without a single call.
    const calls = cloud.calls.length
    assert.partialDeepStrictEqual(await desktop.sync(), state)
    assert.equal(cloud.calls.length, calls)
    // Compares the object itself and not its contents, so the pausing cases must go on sharing the
    // one constant.
    await (state === paused ? enrol(cloud, desktop) : desktop.restart())
    assert.equal((await settle(desktop))[0]?.status, 'up_to_date')
  }
})

test('a pass that a restore overtakes writes nothing, and no second one starts beside it', async () => {
  const { cloud, desktop, sell } = await connectedShop()
  const { cursor } = await desktop.status()
  const { path } = await desktop.asOwner('backup', 'create')
  await sell()
  let asked: unknown
  // Runs while the pass waits for its pull. A second request to synchronise gets the answer
  // 'syncing' instead of a pass of its own; then the database is replaced under the running one.
  async function restore(): Promise<void> {
    asked = (await desktop.asOwner('syncV201', 'syncNow')).status
    await desktop.asOwner('backup', 'restoreFile', { name: basename(path), password })
  }
  cloud.failNext('/sync/pull', faults.meanwhile(restore))
  // The backup was made before the sale, so its cursor is the one read at the start. If the
  // overtaken pass wrote its result, the cursor would skip events that the restored database has
  // never seen.
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', cursor, lastError: null })
  assert.equal(asked, 'syncing')
  await desktop.sync()
  // The restored database knows nothing of the sale, but its events had left before the pull. The
  // next pass brings them back from the journal: 99 - 1 = 98.
  assert.deepEqual(desktop.sql('SELECT stock_quantity AS stock FROM products'), [{ stock: 98 }])
})

test('an advance leaves once the server takes it, and a failure to publish is told until it is over', async () => {
  const { cloud, desktop } = await connectedShop()
  const later = (seconds: number) => desktop.at(new Date(now.getTime() + seconds * 1000))
  const published = () => cloud.journal.filter((event) => event.entity_type === 'purchasing_advance').length
  await desktop.staff('housekeeper')
  // The advance is issued while the branch is one revision behind. After the rise to 12 the clock
  // stands still and nothing is published yet; publication is tried once the clock has moved on.
  cloud.contract.required_contract_revision = 11
  later(61)
  await desktop.asOwner('purchasingAdvances', 'issue', {
    employeeId: 2,
    amountMinor: 30_000,
    purpose: 'Food',
    method: 'bank',
    reference: 'MM-1',
    confirmed: true,
    requestId: randomUUID(),
  })
  await desktop.sync()
  cloud.contract.required_contract_revision = 12
  await desktop.sync()
  assert.equal(published(), 0)

  later(122)
  // Makes every attempt to note a publication fail. The trigger is temporary and belongs to this
  // connection, so it can be dropped again without a trace in the schema.
  desktop.sql(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON v24_advance_publications BEGIN SELECT RAISE(ABORT, 'Full'); END",
  )
  await desktop.sync()
  // The second pass in a row still reports the failure, so a pass that follows doesn't hide it.
  assert.partialDeepStrictEqual(await desktop.sync(), { lastError: 'ADVANCE_PUBLICATION: Full', quarantined: 1 })
  desktop.sql('DROP TRIGGER full')
  // The entries are evaluated from left to right, so the journal is counted after the pass has
  // ended.
  assert.deepEqual([(await desktop.sync()).status, published()], ['up_to_date', 1])
})

test('an older tender is seeded, a quotation leaves at once, and a refused one when the branch takes it', async () => {
  const shop = await openTradingShop({ setup: { businessSubcategory: 'Tenders and quotations' } })
  await shop.draft([{ quantity: 2 }])
  // Takes away the tender's events as if it had been drafted before tenders were shared.
  // Connecting must find the tender itself and send it, once.
  shop.sql("DELETE FROM v2_sync_outbox WHERE entity_type = 'tender'")
  const { cloud, desktop } = await connect(shop)
  await settle(desktop)
  const told = (entity: string) => cloud.journal.filter((event) => event.entity_type === entity).length
  assert.equal(told('tender'), 1)

  // Emptied in place and kept, so that the same types can be put back below. The fault answers
  // just one push; after it, the empty list is what keeps the quotation out of the journal.
  const required = cloud.contract.required_event_types.splice(0)
  const pushed = Promise.withResolvers()
  cloud.failNext('/sync/push', {
    ...faults.answer(409, { error: 'customer_quotation_capability_not_active' }),
    after: pushed.resolve,
  })
  await shop.asOwner('quotations', 'create', { lines: [{ productId: shop.paper, quantity: 1 }] })
  // No pass is started by hand here. The promise settles only if creating the quotation sets off a
  // push by itself; otherwise the test would hang at this point.
  await pushed.promise
  await settle(desktop)
  assert.deepEqual([(await desktop.sync()).status, told('quotation')], ['needs_attention', 0])
  cloud.contract.required_event_types.push(...required)
  assert.deepEqual([(await desktop.sync()).status, told('quotation')], ['up_to_date', 1])
})

test('a quotation or tender that is too long to travel stays here and holds nothing up, a sale is reported', async () => {
  const shop = await openTradingShop({ setup: { businessSubcategory: 'Tenders and quotations' } })
  const specification = 'x'.repeat(2000)
  const line = { productId: shop.paper, quantity: 1, specification }
  // Forty lines of 2000 characters make 80,000 for the quotation, and the tender has 70,000. Both
  // are drafted before connecting, so they also mustn't keep the first upload from completing.
  const { id: quotationId } = await shop.asOwner('quotations', 'create', { lines: Array(40).fill(line) })
  const { id: tenderId } = await shop.draft(Array(35).fill(line))
  const { cloud, desktop } = await connect(shop)
  after(desktop.stop)
  await settle(desktop)
  assert.partialDeepStrictEqual(await desktop.status(), { status: 'up_to_date', pending: 0, quarantined: 0 })
  assert.deepEqual(desktop.sql('SELECT bootstrap_completed AS done FROM v2_sync_state'), [{ done: 1 }])
  const notShared = async () => [
    (await shop.asOwner('quotations', 'list'))[0].isTooLongToShare,
    (await shop.asOwner('tenders', 'get', { tenderId })).isTooLongToShare,
  ]
  assert.deepEqual(await notShared(), [true, true])

  // Cut down to one line of 2000 characters, the quotation fits and leaves; the tender keeps its
  // mark. The journal then holds a single event for the quotation, so the long draft was never
  // sent.
  await shop.asOwner('quotations', 'updateDraft', { quotationId, lines: [line] })
  await settle(desktop)
  assert.deepEqual(await notShared(), [false, true])
  assert.equal(cloud.journal.filter((event) => event.entity_type === 'quotation').length, 1)

  const { id: productId } = await shop.asOwner('products', 'create', {
    name: 'Pen',
    sellingPrice: 200,
    openingStock: 150,
  })
  // One product on 150 lines uses up the stock of 150 exactly. Unlike a long draft, a sale that
  // can't travel is missing from the books elsewhere, so it shows as an error and is counted as
  // set aside.
  await shop.asOwner('sales', 'complete', { items: Array(150).fill({ productId, quantity: 1 }) })
  await settle(desktop)
  assert.partialDeepStrictEqual(await desktop.status(), { lastError: 'event_too_large', quarantined: 2, pending: 0 })
})
