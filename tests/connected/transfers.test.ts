/*
 * Sends goods between two branches and checks stock, costs, product links and the journal on the
 * desktops at both ends. A step is taken on one desktop and reaches the others through the cloud
 * only when they sync, so where everybody() stands decides who knows what. Product ids are local
 * to a desktop, so lines are matched by barcode, SKU, an earlier link or a link made by hand. The
 * tests must run in order: later ones reuse products such as Ours 0 and count on the stock that
 * earlier ones left.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { after, test } from 'node:test'
import { openShop, refuses } from '../support/business.ts'
import { addProduct, openBranches, stockAt } from '../support/cloud/branches.ts'
import { type Desktop, joinCloud, settle } from '../support/cloud/desktops.ts'
import { faults } from '../support/cloud.ts'
import { rowsOf } from '../support/purchases.ts'

// Two branches with two desktops each: every test goes on where the last one ended.
const { cloud, a, b, branchB, soda, cola } = await openBranches()
/**
 * Without a branchId the desktop joins the branch of a; the next one joins that of b.
 */
const a2 = await joinCloud(cloud)
const b2 = await joinCloud(cloud, { branchId: branchB })
after(() => Promise.all([cloud, a, a2, b, b2].map((running) => running.stop())))
const everybody = () => settle(a, a2, b, b2)
await everybody()

const allDays = { from: '2020-01-01', to: '2099-12-31' }
/**
 * Each line is a pair of product id and quantity.
 */
const itemsOf = (lines: number[][]) => lines.map(([productId, quantity]) => ({ productId, quantity }))
/**
 * Transfers made here always go from a to branchB, so a2 shares the source side, and b and b2 are
 * the destination.
 */
const create = (...lines: number[][]) =>
  a.asOwner('transfers', 'create', { destinationBranchId: branchB, items: itemsOf(lines) })
/**
 * Acts as the owner of the given desktop and returns the promise unawaited, so refuses() can take
 * it as well.
 */
const step = (desktop: Desktop, method: string, { transferId }: { transferId: string }, more: object = {}) =>
  desktop.asOwner('transfers', method, { transferId, ...more })
/**
 * Takes the first row of the list, which is the transfer updated last on that desktop. It finds
 * the intended one only if nothing else was touched since.
 */
const newest = async (desktop: Desktop) => (await desktop.asOwner('transfers', 'list')).rows[0]
const idAt = (desktop: Desktop, name: string): number =>
  desktop.sql('SELECT id FROM products WHERE name = ?', name)[0].id

test('ten Soda leave one branch and arrive as Cola in the other, on every desktop of both', async () => {
  // Marks where this test's events begin, so that the setup's events are left out of the
  // comparison below.
  const before = cloud.journal.length
  const transfer = await create([soda, 10])
  assert.match(transfer.transferNumber, /^TRF-\d{8}-[0-9A-F]{8}$/)
  // The transfer has not reached b yet, so even the true destination is refused like any other
  // branch.
  await refuses(step(b, 'receive', transfer), 'Only the destination branch can receive this transfer')
  await everybody()
  await refuses(step(b, 'dispatch', transfer), 'Only the source branch can dispatch this transfer')
  await refuses(step(b, 'receive', transfer), 'Only a dispatched transfer can be received')
  await step(a, 'dispatch', transfer)
  // Once dispatched, a transfer can be neither dispatched again nor cancelled at its source: the
  // goods have left.
  await refuses(step(a, 'dispatch', transfer), 'Only a created transfer can be dispatched')
  await refuses(step(a, 'cancel', transfer, { reason: 'Late' }), 'Only a created transfer can be cancelled')
  await everybody()

  // Nothing at b fits this product, so the line arrives unlinked, though with the sender's SKU and
  // cost.
  assert.partialDeepStrictEqual((await newest(b)).items, [{ sku: 'ORVA-000001', localProductId: null, unitCost: 350 }])
  await refuses(step(b, 'receive', transfer), /^1 transfer item\(s\) must be linked/)
  await refuses(step(a, 'linkItem', transfer, { lineNo: 1, productId: soda }), /^Only the destination branch can link/)
  await step(b, 'linkItem', transfer, { lineNo: 1, productId: cola })
  await step(b, 'receive', transfer)
  await refuses(
    step(b, 'linkItem', transfer, { lineNo: 1, productId: cola }),
    'This transfer can no longer be relinked',
  )

  // A link stays on its device: the branch's other desktop waits for its own.
  await everybody()
  assert.partialDeepStrictEqual(await b2.status(), {
    status: 'waiting_dependency',
    lastError: 'MISSING_TRANSFER_PRODUCT',
  })
  // The waiting receipt goes through once b2 has its own link, made with its own id for Cola.
  await step(b2, 'linkItem', transfer, { lineNo: 1, productId: idAt(b2, 'Cola') })
  await everybody()
  // Ten units move: Soda goes from 24 to 14 and Cola from 5 to 15, the same on both desktops of a
  // branch.
  assert.deepEqual([a, a2, b, b2].map(stockAt), [
    { Soda: 14 },
    { Soda: 14 },
    { Soap: 0, Cola: 15 },
    { Soap: 0, Cola: 15 },
  ])
  // Only the three successful steps became events, with versions 1 to 3. Links and refused steps
  // leave no trace in the journal.
  assert.deepEqual(
    cloud.journal
      .slice(before)
      .map(({ event_type, operation, entity_version }) => [event_type, operation, entity_version]),
    [
      ['transfer.created', 'CREATE', 1],
      ['transfer.dispatched', 'DISPATCH', 2],
      ['transfer.received', 'RECEIVE', 3],
    ],
  )
  // At the source the goods leave as a CORRECTION movement. That is why the loss summary has to
  // tell transfers from real corrections.
  assert.deepEqual(
    rowsOf(a2, "SELECT quantity_delta, reason FROM inventory_movements WHERE movement_type = 'CORRECTION'"),
    [[-10, `Transfer out ${transfer.transferNumber}`]],
  )
  assert.equal((await newest(a2)).status, 'received')

  // No desktop takes it for a loss. A correction that is only worded like it is one.
  const posing = { reason: `Transfer out ${transfer.transferNumber}`, reference: transfer.transferNumber }
  const lost = async (desktop: Desktop) => (await desktop.asOwner('control', 'lossSummary', allDays)).inventory
  assert.deepEqual(await Promise.all([a, a2, b, b2].map(lost)), [[], [], [], []])
  // One unit out and one back in: both count with their cost, 2 × 350 = 700, and the stock is 14
  // again for later tests.
  for (const direction of [-1, 1])
    await a.asOwner('inventory', 'adjust', { productId: soda, type: 'CORRECTION', quantity: 1, direction, ...posing })
  await everybody()
  for (const desktop of [a, a2]) assert.deepEqual(await lost(desktop), [{ type: 'CORRECTION', amount: 700, events: 2 }])
})

test('lines find their products by barcode, then by SKU, and two may arrive as one', async () => {
  // SKUs match whatever their case, as tea-1 does TEA-1, but RICE in kg does not fit RICE in
  // another unit.
  const pairs: [source: object, destination: object, found: boolean][] = [
    [{ barcode: '600100' }, { barcode: '600100' }, true],
    [{ sku: 'tea-1' }, { sku: 'TEA-1' }, true],
    [{ sku: 'RICE', unit: 'kg' }, { sku: 'RICE' }, false],
    [{ sku: 'ORVA-000900', name: 'Salt' }, { sku: 'ORVA-000900', name: 'SALT' }, true],
  ]
  const lines: number[][] = []
  const expected: (number | null)[] = []
  for (const [index, [source, destination, found]] of pairs.entries()) {
    // The quantities are 5, 10, 15 and 20, all within the opening stock of 20, and they tell the
    // lines apart.
    lines.push([await addProduct(a, `Ours ${index}`, { openingStock: 20, ...source }), 5 * (index + 1)])
    const theirs = await addProduct(b, `Theirs ${index}`, destination)
    expected.push(found ? theirs : null)
  }
  const matched = await create(...lines)
  await everybody()
  assert.deepEqual(
    (await newest(b)).items.map((line: { localProductId: number }) => line.localProductId),
    expected,
  )
  // A link made by hand is bound by the same rule as a match: the units must agree.
  await refuses(
    step(b, 'linkItem', matched, { lineNo: 3, productId: cola }),
    /^Selected product base unit does not match/,
  )
  // Being matched to a line of an open transfer already counts as history, so the product cannot
  // be deleted.
  await refuses(b.asOwner('products', 'deleteUnused', { productId: expected[0] }), /already has business history/)
  await refuses(step(a, 'cancel', matched, { reason: ' ' }), 'Cancellation reason is required')
  // The spaces around the reason are dropped on the way, and the cancellation is the transfer's
  // version 2.
  await step(a, 'cancel', matched, { reason: ' No lorry ' })
  await everybody()
  assert.partialDeepStrictEqual(await newest(b2), { status: 'cancelled', entityVersion: 2, cancelReason: 'No lorry' })

  const merged = await create(...lines.slice(0, 2))
  await step(a, 'dispatch', merged)
  await everybody()
  for (const desktop of [b, b2])
    await step(desktop, 'linkItem', merged, { lineNo: 2, productId: idAt(desktop, 'Theirs 0') })
  await step(b, 'receive', merged)
  await everybody()
  for (const desktop of [b, b2]) {
    assert.equal(stockAt(desktop)['Theirs 0'], 15)
    // Two lines for one product are booked as one movement of 15, not as 5 and 10.
    assert.deepEqual(
      rowsOf(desktop, `SELECT quantity FROM v2_stock_transfer_movements WHERE transfer_id = '${merged.transferId}'`),
      [[15]],
    )
  }
})

test('goods that were linked once are known from then on, unless something else fits or their product no longer does', async () => {
  const maize = await addProduct(a, 'Maize', { openingStock: 9, barcode: '600900' })
  const [white, yellow] = [await addProduct(b, 'White maize'), await addProduct(b, 'Yellow maize')]
  // Sends one Maize and returns the product that b proposes for it. Only when there is none is
  // White maize linked by hand. The transfer is then cancelled, so the stock stays as it was, but
  // the link must outlast it.
  async function arrivesAs(): Promise<number | null> {
    await everybody()
    const transfer = await create([maize, 1])
    await everybody()
    const [{ localProductId }] = (await newest(b)).items
    if (localProductId === null) await step(b, 'linkItem', transfer, { lineNo: 1, productId: white })
    await step(a, 'cancel', transfer, { reason: 'Not today' })
    return localProductId
  }
  assert.deepEqual([await arrivesAs(), await arrivesAs()], [null, white])
  // A barcode that fits beats the remembered link.
  b.sql("UPDATE products SET barcode = '600900' WHERE id = ?", yellow)
  assert.equal(await arrivesAs(), yellow)
  // Yellow maize now has no barcode and is inactive. The earlier link to White maize does not come
  // back by itself: the result is null once, until it is linked by hand again.
  b.sql('UPDATE products SET barcode = NULL, is_active = 0 WHERE id = ?', yellow)
  assert.deepEqual([await arrivesAs(), await arrivesAs()], [null, white])
})

test('goods bring their cost along to every desktop of the branch, unless they were free', async () => {
  // sent is the cost at the source, known the one at the destination before the receipt, and after
  // the one expected there in the end. A cost of 0 brings nothing along, so 350 stays.
  const cases = [
    { name: 'Dearer by now', sent: 450, known: 350, after: 450 },
    { name: 'New there', sent: 450, known: 0, after: 450 },
    { name: 'Free', sent: 0, known: 350, after: 350 },
    { name: 'Corrected after the receipt', sent: 450, known: 350, after: 475 },
    { name: 'Priced anew meanwhile', sent: 450, known: 0, after: 450 },
  ]
  const lines: number[][] = []
  for (const { name, sent, known } of cases) {
    lines.push([await addProduct(a, name, { barcode: name, costPrice: sent, openingStock: 10 }), 10])
    await addProduct(b, name, { barcode: name, costPrice: known })
  }
  await everybody()
  const transfer = await create(...lines)
  await step(a, 'dispatch', transfer)
  await everybody()
  const costsAt = (desktop: Desktop) =>
    cases.map(({ name }) => desktop.sql('SELECT cost_price AS cost FROM products WHERE name = ?', name)[0].cost)
  // Being on its way changes no cost: until the receipt the destination keeps its own.
  assert.deepEqual(
    costsAt(b),
    cases.map(({ known }) => known),
  )
  await step(b, 'receive', transfer)
  const corrected = { name: 'Corrected after the receipt', barcode: 'Corrected after the receipt', sellingPrice: 500 }
  // Made after the receipt, so 475 has to win over the delivered 450 on the other desktop too.
  await b.asOwner('products', 'update', { ...corrected, productId: idAt(b, corrected.name), costPrice: 475 })
  // b2 changes a selling price before it has heard of the receipt. That must not keep the
  // delivered cost of 450 from getting through.
  const price = { productId: idAt(b2, 'Priced anew meanwhile'), newPrice: 600, reason: 'Dearer' }
  await b2.asOwner('pricing', 'update', price)
  await everybody()
  assert.deepEqual(
    costsAt(b2),
    cases.map(({ after }) => after),
  )
  assert.deepEqual(costsAt(b).slice(0, 4), costsAt(b2).slice(0, 4))
  // Sending goods leaves the costs at the source alone.
  for (const desktop of [a, a2])
    assert.deepEqual(
      costsAt(desktop),
      cases.map(({ sent }) => sent),
    )
  assert.equal((await b2.status()).status, 'up_to_date')
})

test('unsold goods bring no old cost back, and both branches go on learning new ones', async () => {
  const rice = { barcode: '600300', openingStock: 60 }
  await addProduct(a, 'Rice', { ...rice, costPrice: 350 })
  await addProduct(b, 'Rice', { ...rice, costPrice: 300 })
  await everybody()
  const setCost = (desktop: Desktop, costPrice: number) =>
    desktop.asOwner('products', 'update', {
      ...{ name: 'Rice', barcode: rice.barcode, sellingPrice: 500 },
      ...{ productId: idAt(desktop, 'Rice'), costPrice },
    })
  const costs = () =>
    [a, a2, b, b2].map((desktop) => desktop.sql("SELECT cost_price FROM products WHERE name = 'Rice'"))
  // Each time, the sender's newest goods have this cost; then so much is known on the four desktops.
  const story: [from: Desktop, cost: number | undefined, ours: number, theirs: number][] = [
    [a, undefined, 350, 350],
    [a, 450, 450, 450],
    [b, 350, 450, 350],
    [a, undefined, 450, 450],
    [b, undefined, 450, 450],
    [a, 350, 350, 350],
    [b, 400, 400, 400],
  ]
  for (const [from, cost, ours, theirs] of story) {
    if (cost !== undefined) await setCost(from, cost)
    await everybody()
    // The sender decides the direction: what leaves a goes to branchB, and what leaves b goes to
    // the main branch.
    const transfer = await from.asOwner('transfers', 'create', {
      destinationBranchId: from === a ? branchB : cloud.business.branchId,
      items: itemsOf([[idAt(from, 'Rice'), 5]]),
    })
    await step(from, 'dispatch', transfer)
    await everybody()
    await step(from === a ? b : a, 'receive', transfer)
    await everybody()
    assert.deepEqual(
      costs()
        .flat()
        .map(({ cost_price }) => cost_price),
      [ours, ours, theirs, theirs],
    )
  }
})

test('goods that one desktop sent off while another cancelled have left, whichever the cloud hears first', async () => {
  // The first two rounds differ only in who syncs first. The third repeats the first round with a
  // damaged local state.
  for (const [first, second, wasPassedOver] of [
    [a, a2],
    [a2, a],
    [a, a2, true],
  ] as const) {
    const transfer = await create([idAt(a, 'Ours 0'), 2])
    await everybody()
    await step(a, 'dispatch', transfer)
    // a2 has not heard of the dispatch, so it may still cancel. The conflict shows only when both
    // have synced.
    await step(a2, 'cancel', transfer, { reason: 'No lorry' })
    await first.sync()
    // An earlier version counted the dispatch as applied, and then stopped at the receipt.
    if (wasPassedOver)
      a2.sql(
        "INSERT INTO v2_sync_inbox (event_id, server_position, envelope_json, applied_at) VALUES (?, ?, '{}', 'then')",
        cloud.journal.at(-1)?.event_id,
        String(cloud.journal.length),
      )
    await second.sync()
    await everybody()
    // So it did at the destination, which then had nothing to receive.
    if (wasPassedOver) {
      b.sql("UPDATE v2_stock_transfers SET status = 'cancelled' WHERE id = ?", transfer.transferId)
      // The restart has to repair the wrong status, or the receipt below would be refused.
      await b.restart()
    }
    await step(b, 'receive', transfer)
    await everybody()
    // The dispatch wins everywhere, and no trace of the cancellation is left, not even its reason.
    for (const desktop of [a, a2, b, b2])
      assert.partialDeepStrictEqual(await newest(desktop), { status: 'received', cancelReason: null })
  }
  // Three rounds of 2 units: 15 - 6 = 9 at the source and 15 + 6 = 21 at the destination, so no
  // round was booked twice.
  assert.deepEqual([stockAt(a)['Ours 0'], stockAt(a2)['Ours 0']], [9, 9])
  assert.deepEqual([stockAt(b)['Theirs 0'], stockAt(b2)['Theirs 0']], [21, 21])
})

test('a product that is sent off and archived at once leaves the other desktop too', async () => {
  // 14 is all the Soda that is left. The other desktop receives the dispatch and the archiving
  // together and must still book the goods out.
  await step(a, 'dispatch', await create([soda, 14]))
  await a.asOwner('products', 'setActive', { productId: soda, isActive: false })
  await everybody()
  assert.deepEqual([stockAt(a2).Soda, (await a2.status()).status], [0, 'up_to_date'])
})

test('what must not be sent is refused whole', async () => {
  const box = await addProduct(a, 'Candles', { unit: 'box', openingStock: 4 })
  const flour = await addProduct(a, 'Flour', { unit: 'kg', openingStock: 4.999 })
  // Soda is unavailable because the test before archived it. 0.0000004 kg is more than zero as
  // typed, but nothing is left of it after rounding.
  const cases: [lines: number[][], refusal: string][] = [
    [[], 'Add at least one transfer item'],
    [[[soda, 1]], 'A selected product is unavailable'],
    [[[box, 2.5]], 'Transfer quantity must be a whole number for box'],
    [[[flour, 0.0000004]], 'Transfer quantity must be greater than zero'],
    [
      [
        [box, 1],
        [box, 2],
      ],
      'A product can appear only once on a transfer',
    ],
  ]
  for (const [lines, refusal] of cases) await refuses(create(...lines), refusal)
  const toItself = { destinationBranchId: cloud.business.branchId, items: itemsOf([[box, 1]]) }
  await refuses(a.asOwner('transfers', 'create', toItself), 'Choose another active branch')
  await refuses(a.call('transfers', 'list', await a.staff('salesperson')), 'Access denied')

  // Creating a transfer does not check the stock; dispatching does. 3.0000004 boxes are rounded to
  // 3 and so pass as whole, while 5 kg of flour exceed the 4.999 in stock.
  const tooMuch = await create([box, 3.0000004], [flour, 5])
  await refuses(step(a, 'dispatch', tooMuch), 'Flour: insufficient stock for transfer')
  // The candles come first and would have been enough, yet none were taken: a dispatch books all
  // its lines or none.
  assert.partialDeepStrictEqual(stockAt(a), { Candles: 4, Flour: 4.999 })
  assert.partialDeepStrictEqual(await newest(a), { status: 'created', items: [{ quantity: 3 }, { quantity: 5 }] })
})

test('the list goes by the moment, in whichever form it is stored, and keeps what is still on its way', async () => {
  const listed = async () => (await a.asOwner('transfers', 'list')).rows
  const [one, other] = await listed()
  // Compared as text, a space sorts before 'T', so 08:00 would wrongly come out later than 17:00.
  // The list has to compare moments. Both rows keep these dates, so newest(a) is of no use after
  // this test.
  a.sql("UPDATE v2_stock_transfers SET updated_at = '2090-03-02T08:00:00.000Z' WHERE id = ?", one.transferId)
  a.sql("UPDATE v2_stock_transfers SET updated_at = '2090-03-02 17:00:00' WHERE id = ?", other.transferId)
  assert.equal((await newest(a)).transferId, other.transferId)

  const open = a.sql("SELECT COUNT(*) AS n FROM v2_stock_transfers WHERE status IN ('created', 'dispatched')")[0].n
  // Adds 201 received transfers, dated after all others. The list stops at 200 of them but still
  // shows the open ones, however old.
  a.sql(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 201)
    INSERT INTO v2_stock_transfers (id, transfer_number, source_branch_id, destination_branch_id, status, entity_version,
      updated_at)
    SELECT 'later-' || i, 'TRF-' || i, 'x', 'y', 'received', 3, '2091-01-01' FROM n`)
  // Without an open transfer the next check would prove nothing about keeping them.
  assert.ok(open > 0)
  assert.equal((await listed()).length, 200 + open)
  a.sql("DELETE FROM v2_stock_transfers WHERE id LIKE 'later-%'")
})

test('the unit of a product on an open transfer stays, and stock never arrives in another', async () => {
  const sugar = { name: 'Sugar', barcode: '600200', costPrice: 350, sellingPrice: 500 }
  const theirs = await addProduct(b, 'Sugar', sugar)
  await everybody()
  const transfer = await create([await addProduct(a, 'Sugar', { ...sugar, openingStock: 9 }), 9])
  await step(a, 'dispatch', transfer)
  await everybody()
  // The product at b has no stock of its own yet; the transfer on its way is enough to fix its
  // unit.
  await refuses(
    b.asOwner('products', 'update', { ...sugar, productId: theirs, unit: 'kg' }),
    'Unit cannot be changed after this item has business history',
  )
  await step(b, 'receive', transfer)
  // Only b settles, so the receipt is in the cloud but not yet on b2 when the unit is changed
  // there.
  await settle(b)
  // Direct SQL gets round the refusal seen above. The pull must then stop by itself and leave the
  // stock at 0, instead of booking pieces as kilograms.
  b2.sql("UPDATE products SET unit = 'kg' WHERE name = 'Sugar'")
  assert.deepEqual([(await b2.sync()).lastError, stockAt(b2).Sugar], ['TRANSFER_UNIT_MISMATCH', 0])
})

test('an event that does not follow from the copy stops the pull, and a repeated one changes nothing', async () => {
  await create([idAt(a, 'Candles'), 1])
  await everybody()
  const last = (type: string) => cloud.journal.findLast(({ event_type }) => event_type === type)
  // The copy gets a new event_id, so it cannot be recognised by its id, only by what it says about
  // the transfer.
  const again = (type: string, changes: object = {}) =>
    cloud.journal.push({ ...last(type), event_id: randomUUID(), ...changes })
  const stock = stockAt(a2)
  again('transfer.created')
  again('transfer.dispatched')
  assert.equal((await a2.sync()).status, 'up_to_date')
  // The Candles transfer was only created, so a receipt at version 3 skips the dispatch. The pull
  // stops there and changes no stock.
  again('transfer.received', { entity_id: last('transfer.created')?.entity_id })
  assert.equal((await a2.sync()).lastError, 'STALE_REMOTE_TRANSFER')
  assert.deepEqual(stockAt(a2), stock)
})

test('the branches come from the cloud', async () => {
  assert.partialDeepStrictEqual(await b.asOwner('transfers', 'branches'), [
    { current: false },
    { name: 'Huye', current: true },
  ])
  // A server error is reported with its status, while a 401 pauses the connection's sign-in and is
  // reported as that.
  cloud.failNext('/sync/branches', faults.answer(500))
  await refuses(b.asOwner('transfers', 'branches'), 'Branch directory failed (500): request_failed')
  cloud.failNext('/sync/branches', faults.answer(401))
  await refuses(b.asOwner('transfers', 'branches'), 'AUTH_PAUSED')
  // A shop that was never connected has no branches to ask for and is told to connect first.
  const alone = await openShop()
  await refuses(alone.asOwner('transfers', 'branches'), /^Connect this device/)
  await alone.stop()
})
