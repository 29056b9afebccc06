/*
 * Takes a desktop back to an older backup, or moves it to a new computer, and checks that what is
 * entered afterwards neither puts older copies over what the others hold nor moves goods twice.
 * publishedFirm and offeringFirm build the start: a desktop whose records a second one has already
 * received. The tests then follow one sequence: back up, let later or unsent work reach the cloud,
 * restore or replace, enter something again. Snapshots are read once the desktops have settled,
 * since they arrive through the cloud.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openShop, password } from '../support/business.ts'
import { asDesktop, connect, type Desktop, joinCloud, settle } from '../support/cloud/desktops.ts'
import { faults } from '../support/cloud/faults.ts'
import { approveRecovery } from '../support/cloud/recovery.ts'
import type { TestCloud } from '../support/cloud.ts'
import { DAY, openOrderingFirm } from '../support/customerOrders.ts'
import { backUpToVault } from '../support/vault.ts'

/**
 * The input is spread last, so a caller can replace a default. Two calls get different ids, so the
 * same amount sent twice counts as two requests.
 */
const send = (desktop: Desktop, group: string, method: string, input: object) =>
  desktop.asOwner(group, method, { requestId: randomUUID(), reference: randomUUID(), confirmed: true, ...input })

/**
 * Uses the order's number for the invoice too. That holds because publishedFirm creates and
 * invoices its two orders in the same sequence, one after the other.
 */
const pay = (desktop: Desktop, orderId: number, amountMinor: number) =>
  send(desktop, 'customerOrders', 'collectInvoice', {
    orderId,
    invoiceId: orderId,
    amountMinor,
    paymentDate: DAY,
    paymentMethod: 'bank',
  })

const issueAdvance = (desktop: Desktop, amountMinor: number) =>
  send(desktop, 'purchasingAdvances', 'issue', { employeeId: 2, amountMinor, purpose: 'Market', method: 'bank' })

/**
 * Works on advance 1, the 9000 that publishedFirm issues, so a return of 1000 leaves 8000
 * unsettled.
 */
const returnAdvance = (desktop: Desktop, amountMinor: number) =>
  send(desktop, 'purchasingAdvances', 'reconcile', { advanceId: 1, kind: 'return', method: 'bank', amountMinor })

/** Two invoiced orders, the first so long that it travels in pieces, and an advance. A second desktop has them all. */
async function publishedFirm(t: TestContext) {
  const { shop, ordered, paperLine, ...firm } = await openOrderingFirm()
  const { cloud, desktop: a } = await connect(shop)
  const long = await ordered({ lines: Array(4).fill({ ...paperLine, specification: 'x'.repeat(15_000) }) })
  const short = await ordered()
  for (const order of [long, short]) await order.dispatch(2).then(() => order.invoice(2))
  await issueAdvance(a, 9000)
  await settle(a)
  const b = await joinCloud(cloud, { setup: { businessSubcategory: 'Tenders' } })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))

  /** What the second desktop holds as paid of each order and as unsettled of each advance, once both have come to rest. */
  async function seenWith(sender: Desktop) {
    for (const { status, lastError } of await settle(sender, b))
      assert.deepEqual([status, lastError], ['up_to_date', null])
    // Both amount and order are JSON paths that go into the query's text. The value is null where
    // a path leads nowhere, as with an order that has no invoice yet. Rows are not grouped, so a
    // copy that arrived twice would add an entry.
    const held = (table: string, amount: string, order: string) =>
      b
        .sql(`SELECT payload_json ->> '${amount}' AS n FROM ${table} ORDER BY payload_json ->> '${order}'`)
        .map(({ n }) => n)
    return {
      paid: held('v2_customer_order_snapshots', '$.invoice.collected_base', '$.customer_reference'),
      unsettled: held('v2_advance_snapshots', '$.unsettled_minor', '$.unsettled_minor'),
    }
  }
  return { ...firm, cloud, a, short, paperLine, seenWith }
}

test('after a restore an order goes on from its last revision, and nothing goes out that would stop the others', async (t) => {
  const { a, short, seenWith } = await publishedFirm(t)
  const { path } = await a.asOwner('backup', 'create')
  await pay(a, 1, 100)
  await short.dispatch(1)
  await returnAdvance(a, 1000)
  // Besides checking the amounts, this puts the cloud and the second desktop ahead of the backup,
  // which knows neither the 100, the further delivery nor the return.
  assert.deepEqual(await seenWith(a), { paid: [100, 0], unsettled: [8000] })

  await a.asOwner('backup', 'restoreFile', { name: basename(path), password })
  // Before the first pass. The second order has lost a delivery, and the advance a return.
  for (const orderId of [1, 2]) await pay(a, orderId, 700)
  await returnAdvance(a, 3000)
  // Order 1 had lost just a payment, so its 700 takes the place of the 100. Order 2 stays at 0 and
  // the advance at 8000, though desktop a has itself collected 700 and has 9000 - 3000 = 6000
  // unsettled: a copy that lacks a delivery or return the others know of is held back.
  assert.deepEqual(await seenWith(a), { paid: [700, 0], unsettled: [8000] })
})

test('a restore that loses nothing silences no order, and shows no advance twice', async (t) => {
  const { cloud, a, short, seenWith } = await publishedFirm(t)
  // While it is cut off, the desktop queues its work without sending it. The backup therefore
  // holds as unsent what the cloud takes once the line is back.
  cloud.cutOff.add(a.deviceId)
  await short.dispatch(1)
  await short.accept(1)
  await returnAdvance(a, 1000)
  await issueAdvance(a, 500)
  const { path } = await a.asOwner('backup', 'create')
  cloud.cutOff.delete(a.deviceId)
  assert.deepEqual(await seenWith(a), { paid: [0, 0], unsettled: [500, 8000] })

  await a.asOwner('backup', 'restoreFile', { name: basename(path), password })
  await pay(a, 2, 700)
  await returnAdvance(a, 3000)
  // The restored desktop lacks nothing that was published, so its copies go on at once: 8000 -
  // 3000 = 5000, and order 2 shows its 700. A republished advance under a new identity would make
  // the second list longer than two.
  assert.deepEqual(await seenWith(a), { paid: [0, 700], unsettled: [500, 5000] })
})

/** Recovers a lost desktop on a new computer, which has everything once it has come to rest. */
async function replace(t: TestContext, cloud: TestCloud, lost: Desktop, keyFile: string): Promise<Desktop> {
  const computer = asDesktop(await openShop())
  t.after(() => computer.stop())
  // The import is given no path, so the key file has to be chosen first.
  computer.platform.chooseFile(keyFile)
  await computer.asOwner('continuity', 'importRecoveryKey')
  const claim = { serverUrl: cloud.url, claimToken: approveRecovery(cloud, lost.deviceId).grant, password }
  assert.equal((await computer.asOwner('recoveryV24', 'claim', claim)).completed, true)
  return computer
}

test('a replacement publishes what is new, and leaves alone what the others hold from the lost device', async (t) => {
  const { cloud, a, customerId, paperLine, seenWith } = await publishedFirm(t)
  const keyFile = await backUpToVault(a)
  await pay(a, 1, 100)
  // Called for its settling: the 100 has to reach the second desktop after the vault backup, so
  // that the replacement starts without it.
  await seenWith(a)
  const computer = await replace(t, cloud, a, keyFile)

  await pay(computer, 2, 700)
  await issueAdvance(computer, 500)
  const order = { customerId, customerReference: 'PO-NEW', orderDate: DAY, lines: [paperLine] }
  await send(computer, 'customerOrders', 'create', order)
  // PO-NEW has no invoice, hence the null, and 500 is the advance issued on the new computer. The
  // 700 collected there on order 2 does not show, because that copy came from the lost device, and
  // order 1 keeps the 100 that the vault backup does not know.
  assert.deepEqual(await seenWith(computer), { paid: [100, 0, null], unsettled: [500, 9000] })
})

test('goods that left or came back before a restore are not moved again when that is entered again', async (t) => {
  const { shop, paper, ordered, wonTender, stock } = await openOrderingFirm()
  const order = await ordered()
  const refused = await ordered()
  const { cloud, desktop: a } = await connect(shop)
  await settle(a)
  const b = await joinCloud(cloud, { setup: { businessSubcategory: 'Tenders' } })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))
  await settle(b)
  const dispatch = (desktop: Desktop, quantity: number) =>
    desktop.asOwner('tenders', 'dispatch', { tenderId: 1, lines: [{ lineId: 1, quantity }] })
  async function enterAll(...dispatched: number[]) {
    // Of 100 paper, 3 left from the other desktop and 10 from this one before the backup, so the
    // first run starts at 87. Then 4 go out and 1 comes back (84), delivery 1 returns its 10 (94)
    // and 89 leave, which gives 5. The second run enters the same, with the 89 split into 40 and
    // 49, and has to end at 5 again.
    await order.dispatch(4, {}, a.owner)
    await order.takeBack(1, {}, a.owner)
    const inspected = { returnToStock: true, actualReceiptConfirmed: true, inspectionPassed: true }
    await a.asOwner('tenders', 'deliveryStatus', { deliveryId: 1, status: 'rejected', note: 'Wet', ...inspected })
    for (const quantity of dispatched) await dispatch(a, quantity)
    assert.equal(stock(), 5)
    await settle(a, b)
  }

  await wonTender({ quantity: 92 })
  // The other desktop's tender, line and delivery have the same numbers.
  await b.asOwner('tenders', 'create', { title: 'Paper', procuringEntity: 'Huye District' })
  await b.asOwner('tenders', 'saveLine', { tenderId: 1, productId: paper, quantity: 3, quotedUnitPriceMinor: 5500 })
  for (const status of ['submitted', 'won']) await b.asOwner('tenders', 'setStatus', { tenderId: 1, status })
  await dispatch(b, 3)
  await dispatch(a, 10)
  await settle(a, b)
  const { path } = await a.asOwner('backup', 'create')
  await enterAll(89)
  // All of it came back, so nobody enters that again.
  await refused.dispatch(2, {}, a.owner)
  await refused.takeBack(2, { sourceId: 2 }, a.owner)
  await settle(a, b)
  await a.asOwner('backup', 'restoreFile', { name: basename(path), password })
  await settle(a, b)
  await enterAll(40, 49)
  // These goods are new: 89 and 3 complete the tender's 92, and the 2 of the other order now stay
  // out. From 5 that leaves 0 on both desktops.
  await dispatch(a, 3)
  await refused.dispatch(2, {}, a.owner)
  await settle(a, b)
  assert.deepEqual(
    [a, b].map((desktop) => desktop.sql('SELECT stock_quantity AS n FROM products')[0].n),
    [0, 0],
  )
})

test('on a replacement a second restore still tells two tenders apart whose deliveries had one number', async (t) => {
  const { shop, wonTender } = await openOrderingFirm()
  const { cloud, desktop: lost } = await connect(shop)
  t.after(() => Promise.all([lost.stop(), cloud.stop()]))
  for (const quantity of [20, 30]) await wonTender({ quantity })
  await settle(lost)
  const computer = await replace(t, cloud, lost, await backUpToVault(lost))
  await settle(computer)
  const { path } = await computer.asOwner('backup', 'create')
  async function dispatch(id: number, quantity: number) {
    await computer.asOwner('tenders', 'dispatch', { tenderId: id, lines: [{ lineId: id, quantity }] })
    await settle(computer)
  }
  // Goes back to the same backup both times, taken before the first delivery. The next delivery
  // entered therefore takes number 1 again: at first that was tender 1's 6, after the first
  // restore it is tender 2's 3.
  async function restore() {
    await computer.asOwner('backup', 'restoreFile', { name: basename(path), password })
    await settle(computer)
  }
  await dispatch(1, 6)
  await restore()
  await dispatch(2, 3)
  await dispatch(1, 6)
  await restore()
  await dispatch(1, 6)
  await dispatch(2, 3)
  // 100 - 6 - 3 = 91. Tender 1's delivery was entered three times and tender 2's twice, yet each
  // counts once.
  assert.equal(computer.sql('SELECT stock_quantity AS n FROM products')[0].n, 91)
})

/** A tender and a quotation of one line each, and a second desktop that has both. */
async function offeringFirm(t: TestContext) {
  const { shop, paper, customerId, draft } = await openOrderingFirm()
  const { id: quotationId } = await draft()
  const { id: tenderId } = await shop.asOwner('tenders', 'create', { title: 'Paper', procuringEntity: 'Huye District' })
  const line = { tenderId, productId: paper, quantity: 10, quotedUnitPriceMinor: 5500 }
  const { lines } = await shop.asOwner('tenders', 'saveLine', line)
  const { cloud, desktop: a } = await connect(shop)
  await settle(a)
  const b = await joinCloud(cloud)
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))

  async function offer(quantity: number) {
    // With lineId the call changes the line that exists; without it, as in the setup above, it
    // adds one.
    await a.asOwner('tenders', 'saveLine', { ...line, lineId: lines[0].id, quantity })
    await a.asOwner('quotations', 'updateDraft', { quotationId, customerId, lines: [{ productId: paper, quantity }] })
  }
  /** The quantities in the second desktop's copies, once both have come to rest. */
  async function seen() {
    for (const { status, lastError } of await settle(a, b)) assert.deepEqual([status, lastError], ['up_to_date', null])
    return ['v2_tender_snapshots', 'v2_quotation_snapshots'].map(
      (table) => b.sql(`SELECT payload_json ->> '$.lines[0].quantity' AS n FROM ${table}`)[0].n,
    )
  }
  return { cloud, a, draft, offer, seen }
}

test('after a restore a tender and a quotation go on from their last revision, whenever they are edited', async (t) => {
  const { cloud, a, offer, seen } = await offeringFirm(t)
  async function offline(work: () => Promise<unknown>) {
    cloud.cutOff.add(a.deviceId)
    await work()
    await a.sync()
    cloud.cutOff.delete(a.deviceId)
  }
  let name = ''
  // The backup holds an edit as unsent that the others get afterwards.
  await offline(async () => {
    await offer(11)
    name = basename((await a.asOwner('backup', 'create')).path)
  })
  const restore = () => a.asOwner('backup', 'restoreFile', { name, password })
  await offer(12)
  assert.deepEqual(await seen(), [12, 12])

  // The restore brings back 11, and the edit makes it 13 before the desktop has heard from the
  // cloud that 12 went out.
  await offline(() => restore().then(() => offer(13)))
  assert.deepEqual(await seen(), [13, 13], 'edited before the first pass')

  // Back to the unsent 11 while the others have 13. The next pass must not put that 11 over it.
  await restore()
  assert.deepEqual(await seen(), [13, 13], 'not edited')
  await offer(14)
  assert.deepEqual(await seen(), [14, 14], 'edited after the first pass')
  assert.equal((await a.asOwner('quotations', 'list')).length, 1)
})

test('a refusal that the backup holds is forgotten when the server has taken the quotation since', async (t) => {
  const { cloud, a, seen, draft } = await offeringFirm(t)
  const required = cloud.contract.required_event_types.splice(0)
  const pushed = Promise.withResolvers()
  // The test starts no pass of its own before the refusal, so it waits on this promise for the
  // push that follows the draft.
  cloud.failNext('/sync/push', {
    ...faults.answer(409, { error: 'customer_quotation_capability_not_active' }),
    after: pushed.resolve,
  })
  await draft()
  await pushed.promise
  await settle(a)
  assert.equal((await a.sync()).status, 'needs_attention')
  const { path } = await a.asOwner('backup', 'create')
  cloud.contract.required_event_types.push(...required)
  // The quantities do not matter here. seen asserts that both desktops are up to date, so the
  // server has taken the quotation by now; after the restore the same check shows that the old
  // refusal no longer holds the desktop up.
  await seen()

  await a.asOwner('backup', 'restoreFile', { name: basename(path), password })
  await seen()
})
