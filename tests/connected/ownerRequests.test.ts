/*
 * Has a test cloud issue requests to a desktop, decides them there as the owner, and checks the
 * books, the receipt and the list of open requests. A request passes from the cloud's issued list
 * through the device channel into v2_owner_commands, and its receipt comes back onto the same
 * issued object. The tests depend on their order: the price goes from 500 to 550, the Soda from 24
 * to 21, and the salesperson ends up suspended. The last two bring books of their own, one in
 * memory and one behind plain HTTP.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { after, test } from 'node:test'
import { approveOwnerCommandV1 } from '../../src/connected/owner_commands/approval.ts'
import { decode } from '../../src/connected/owner_commands/delivery.ts'
import { receiveOwnerCommandsV1 } from '../../src/connected/owner_commands/store.ts'
import { setClock } from '../../src/db/clock.ts'
import { setDb } from '../../src/db/connection.ts'
import { ensureEntityGlobalIdV24 } from '../../src/db/globalIds.ts'
import { value } from '../../src/db/sql.ts'
import { sha256 } from '../../src/gateway/fingerprint.ts'
import { identity } from '../../src/journal/outbox.ts'
import type { Session } from '../../src/shared/session.ts'
import { openShop, refuses } from '../support/business.ts'
import { testCertificate } from '../support/certificate.ts'
import { addProduct, stockAt } from '../support/cloud/branches.ts'
import { asDesktop, cloudFor, connect, enrol, enrolByAccount } from '../support/cloud/desktops.ts'
import type { Json } from '../support/cloud/model.ts'
import { type IssuedCommand, issueCommand } from '../support/cloud/ownerCommands.ts'
import { renewPackages, signInAt } from '../support/cloud/sharedShop.ts'
import { faults } from '../support/cloud.ts'
import { memoryDatabase } from '../support/database.ts'
import { rowsOf } from '../support/purchases.ts'

// One shop, whose staff the cloud manages: every test goes on where the last one ended.
let time = new Date('2026-03-02T08:00:00Z')
/**
 * Requests are refused over plain HTTP, as the last test shows, so the shop is given the test
 * certificate at its opening and the cloud is started as secure.
 */
const shop = await openShop({ now: time, trust: (await testCertificate()).cert })
await shop.staff('salesperson', 'till')
const soda = await addProduct(shop, 'Soda', { openingStock: 24, category: 'Drinks', barcode: '600100' })
const cloud = await cloudFor(shop, { secure: true })
after(() => Promise.all([cloud.stop(), shop.stop()]))
cloud.staff.offered = true
const desktop = asDesktop(shop)

/**
 * Moves the clocks of the cloud's staff, of its requests and of the shop together. If one lagged
 * behind, deliveries would fail the checks of time that the tests below probe to the millisecond.
 */
function later(milliseconds: number): void {
  time = new Date(time.getTime() + milliseconds)
  cloud.staff.clock = time
  cloud.ownerCommands.time = time
  shop.at(time)
}
// Moves nothing, but sets all the clocks to the same moment before the desktop enrols.
later(0)
await enrolByAccount(cloud, shop)
await desktop.sync()

const CHANNEL = '/device/owner-commands'
const NO_LONGER = 'This request is no longer awaiting approval on this device. Refresh requests.'
/**
 * The map keeps local ids as text, hence String(id). An entity without a row in it makes this
 * throw.
 */
const globalId = (type: string, id: number): string =>
  shop.sql('SELECT global_id FROM sync_entity_map WHERE entity_type = ? AND local_id = ?', type, String(id))[0]
    .global_id
const ask = (kind: string, payload: Json, fields?: Json) => issueCommand(cloud, desktop.deviceId, kind, payload, fields)
const acknowledgement = (fields?: Json) => ask('operational_ack', { message: 'Count the crates' }, fields)
/**
 * Needs no sync beforehand: approveOwnerRequest fetches the open deliveries itself. Tests can
 * therefore issue and decide in one step, and a fault set on the channel strikes during the
 * decision.
 */
const decide = ({ id }: { id: string }, reject = false) =>
  desktop.asOwner('syncV201', 'approveOwnerRequest', { id, reject })
const listed = () => desktop.asOwner('syncV201', 'ownerRequests')
/**
 * Empties the array in place, because the cloud goes on reading this same one.
 */
const withdrawAll = () => cloud.ownerCommands.issued.splice(0)
/**
 * Has to be called before the decision, since it spoils the next upload of this command's receipt.
 * It does so once, so a later attempt gets through.
 */
const loseReceipt = ({ id }: IssuedCommand) => cloud.failNext(`${CHANNEL}/${id}/receipt`, faults.answer(500))

/**
 * Reads the product's version when the request is built. A request made before another change to
 * the product would carry an old version and end as a conflict.
 */
function asSeen(productId = soda) {
  const product_id = globalId('product', productId)
  const [{ version }] = shop.sql(
    'SELECT entity_version AS version FROM v2_entity_versions WHERE entity_id = ?',
    product_id,
  )
  return { product_id, expected_version: version, reason: 'Asked from afar' }
}
/**
 * The changes are spread last, so a case can make a single field wrong and leave the rest
 * acceptable.
 */
const price = (changes: Json = {}) =>
  ask('price_change', {
    ...asSeen(),
    expected_price_minor: 500,
    new_price_minor: 550,
    currency: 'RWF',
    precision: 0,
    ...changes,
  })
const adjustment = (quantity_delta: number, changes: Json = {}) =>
  ask('inventory_adjustment', { ...asSeen(), quantity_delta, movement_type: 'DAMAGE', ...changes })

test('what the books here do not bear is rejected for good, and changes nothing', async () => {
  // Makes 601 the lowest whole price that is too high, which is what the last price case asks for.
  shop.sql('UPDATE products SET max_sell_price = 600')
  const cases: [IssuedCommand, reason: string][] = [
    [price({ product_id: randomUUID() }), 'product_unavailable'],
    [price({ expected_version: 99 }), 'local_version_conflict'],
    [price({ precision: 2 }), 'local_currency_conflict'],
    [price({ expected_price_minor: 450 }), 'local_price_conflict'],
    [price({ new_price_minor: 601 }), 'local_price_conflict'],
    [adjustment(-30), 'stock_validation_failed'],
    [adjustment(-0.5), 'local_validation_failed'],
    [
      ask('staff_suspend', { staff_id: globalId('staff', 1), reason: 'No' }),
      'owner_or_unknown_staff_cannot_be_suspended',
    ],
  ]
  // All eight requests were built at the start with the same version. That works because a
  // rejection doesn't touch the product. The stock case would take 30 from 24. An unconfirmed
  // count of 0 means the cloud had the receipt before the decision returned.
  for (const [command, reason] of cases) {
    assert.deepEqual(await decide(command), { state: 'rejected', reason, unconfirmed: 0 })
    assert.deepEqual([command.receipt?.reason, command.receipt?.result], [reason, {}])
  }
  // The request is sound this time, and the owner's own refusal is what ends it.
  assert.equal((await decide(price(), true)).reason, 'local_owner_rejected')
  assert.deepEqual(rowsOf(shop, 'SELECT selling_price, stock_quantity FROM products'), [[500, 24]])
})

test('a price is changed once, though its receipt is lost, and the desktop is not forgotten before that is through', async () => {
  // What was archived since doesn't keep the price from changing.
  const { id: supplierId } = await desktop.asOwner('suppliers', 'create', { name: 'Lake Drinks' })
  const { id: subcategoryId } = await desktop.asOwner('subcategories', 'create', { name: 'Fizzy', categoryId: 1 })
  shop.sql('UPDATE products SET subcategory_id = ?, preferred_supplier_id = ?', subcategoryId, supplierId)
  await desktop.asOwner('suppliers', 'setActive', { id: supplierId, isActive: false })
  await desktop.asOwner('subcategories', 'setActive', { id: subcategoryId, isActive: false })
  const command = price()
  await desktop.sync()
  assert.partialDeepStrictEqual((await listed()).requests, [
    { id: command.id, target: { name: 'Soda', price: 500, quantity: 24 } },
  ])
  // Marks where the journal stands, so that only events sent after the decision are counted below.
  const told = cloud.journal.length
  const unconfirmed = { state: 'applied', reason: 'local_owner_approved', unconfirmed: 1 }
  // The first round carries the request out and loses the receipt. The second asks to reject it,
  // but gets the stored outcome back: once applied, a request keeps its result, and the price
  // isn't touched again.
  for (const reject of [false, true]) {
    loseReceipt(command)
    assert.deepEqual(await decide(command, reject), unconfirmed)
  }
  assert.deepEqual(rowsOf(shop, 'SELECT selling_price, barcode, category_id IS NOT NULL FROM products'), [
    [550, '600100', 1],
  ])
  // The desktop holds the sole proof that the price was changed, so it can't drop its enrolment
  // until the receipt has gone out. The stored outcome can't be set back to pending by a direct
  // UPDATE either.
  await refuses(desktop.asOwner('syncV201', 'forgetLocal'), /^Sync the pending Owner request confirmations/)
  assert.throws(() => shop.sql("UPDATE v2_owner_commands SET state = 'pending'"), /is_immutable/)

  // This sync delivers the receipt. Afterwards nothing is open or unconfirmed, and the two
  // decisions have led to a single product.updated event.
  await desktop.sync()
  assert.deepEqual(await listed(), { requests: [], unconfirmed: 0 })
  assert.equal(cloud.journal.slice(told).filter(({ event_type }) => event_type === 'product.updated').length, 1)
  assert.partialDeepStrictEqual(command.receipt, {
    executed_at: time.toISOString(),
    local_actor_id: globalId('staff', 1),
    result: { kind: 'price_change', resource_id: globalId('product', soda), new_price_minor: 550 },
  })
  await refuses(decide(command), NO_LONGER)
})

test('stock is written off by the very quantity, and a failing database leaves the request open', async () => {
  const command = adjustment(-3)
  // Fails the insert of the movement in the middle of the decision. The same command is then
  // applied once the trigger is gone, so a database error must neither be stored as a rejection
  // nor leave half a change behind.
  shop.sql(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON inventory_movements BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
  )
  await refuses(decide(command), 'disk is full')
  shop.sql('DROP TRIGGER full')
  assert.equal((await decide(command)).state, 'applied')
  const [{ id, reference }] = shop.sql("SELECT id, reference FROM inventory_movements WHERE movement_type = 'DAMAGE'")
  // 24 - 3 = 21. The movement carries the command's id in its reference, and the receipt names the
  // movement, so each can be found from the other.
  assert.deepEqual([stockAt(shop).Soda, reference], [21, `OWNER-${command.id}`])
  assert.equal(command.receipt?.result.movement_id, globalId('inventory_movement', id))

  const flour = await addProduct(desktop, 'Flour', { unit: 'kg', openingStock: 5 })
  // Finer than the books can match exactly: the request ends as local_result_mismatch with the
  // flour still at 5, and no near amount such as 1 is booked in its place.
  const tooFine = adjustment(1.0004, { ...asSeen(flour), movement_type: 'CORRECTION' })
  assert.deepEqual([(await decide(tooFine)).reason, stockAt(shop).Flour], ['local_result_mismatch', 5])
})

test('a delivery that is no longer fresh is not carried out, and can be decided after the next', async () => {
  // The desktop's clock stands still in a test, so the delivery is made to look older.
  shop.sql(`CREATE TEMP TRIGGER earlier AFTER INSERT ON v2_owner_commands
    BEGIN UPDATE v2_owner_commands SET received_at_ms = received_at_ms - 15001 WHERE id = NEW.id; END`)
  const command = adjustment(-1)
  // At 15,001 ms the delivery is just too old to act on. The refusal is not a decision: no receipt
  // is sent and the stock stays at 21, so the same command can still be settled below after a
  // fresh delivery.
  await refuses(decide(command), 'fresh_connected_approval_required')
  shop.sql('DROP TRIGGER earlier')
  assert.deepEqual([command.receipt, stockAt(shop).Soda], [undefined, 21])
  assert.equal((await decide(command, true)).state, 'rejected')
})

test('a suspended salesperson is signed out, and no refresh of the staff lets him back in', async () => {
  // Signs in before the suspension, so that the test can show an existing session ending as well
  // as new sign-ins failing.
  const token = await signInAt(shop, 'till')
  assert.equal(
    (await decide(ask('staff_suspend', { staff_id: globalId('staff', 2), reason: 'Missing cash' }))).state,
    'applied',
  )
  await refuses(shop.call('catalog', 'listSellable', token), /^Session expired/)
  // The first round syncs with the staff packages as they are, the second after the cloud has
  // renewed them. Neither may undo the suspension made on this desktop.
  for (const refresh of [() => {}, () => renewPackages(cloud)]) {
    refresh()
    later(61_000)
    await shop.runJob('sync')
    await assert.rejects(signInAt(shop, 'till'))
  }
})

test('a delivery that is not the cloud’s own, for this device and of this moment, is not stored', async () => {
  const at = (offset: number) => new Date(time.getTime() + offset).toISOString()
  // Changes the delivery after the cloud has built the page, so hash and signature still belong to
  // the untouched command. It edits the first command of the page, which is the right one only if
  // no other is being offered.
  const tampered = (change: (delivery: Json) => unknown) => () => {
    cloud.failNext(CHANNEL, { after: (page) => change(page.commands[0]) })
    return acknowledgement()
  }
  // The cases are functions, because each command has to be issued alone and right before its
  // decision. Several sit just past a limit: 86,400,001 ms is a day and one millisecond, 30
  // February doesn't exist, and an expiry of at(0) is already over. "toString" is a name that
  // every ordinary JavaScript object inherits, so it must not pass as a known kind. Damage of +3
  // is refused because of its sign.
  const cases: [refusal: string, issue: () => IssuedCommand][] = [
    [
      'command_integrity_mismatch',
      tampered((one) => (one.command_json = one.command_json.replace('crates', 'crater'))),
    ],
    ['command_signature_mismatch', tampered((one) => (one.receipt_token += 'x'))],
    ['command_delivery_time_mismatch', tampered((one) => (one.server_time = at(1)))],
    ['unsupported_command_schema', tampered((one) => (one.more = 1))],
    ['unsupported_command_schema', () => ask('operational_ack', { message: 'Hello', more: 1 })],
    ['unsupported_command_schema', () => adjustment(3)],
    ['unsupported_command_kind', () => ask('toString', {})],
    ['unsupported_command_expiry', () => acknowledgement({ expires_at: at(86_400_001) })],
    ['invalid_command_timestamp', () => acknowledgement({ issued_at: '2026-02-30T08:00:00Z' })],
    ['command_target_mismatch', () => acknowledgement({ device_id: randomUUID() })],
    ['command_expired_or_clock_invalid', () => acknowledgement({ issued_at: at(-5), expires_at: at(0) })],
  ]
  for (const [refusal, issue] of cases) {
    await refuses(decide(issue()), refusal, refusal)
    // A refused command would otherwise be offered again and spoil the next case, which counts on
    // being first in the page.
    withdrawAll()
  }
  // A lifetime of exactly one day is accepted. Only the shop's clock is moved here: 15,001 ms
  // ahead of the cloud the delivery is refused and not stored, at 15,000 ms it is carried out.
  const command = acknowledgement({ expires_at: at(86_400_000) })
  shop.at(new Date(at(15_001)))
  await refuses(decide(command), 'command_expired_or_clock_invalid')
  assert.deepEqual((await listed()).requests, [])
  shop.at(new Date(at(15_000)))
  assert.equal((await decide(command)).state, 'applied')
  // Lets the cloud's clocks catch up with the shop's, so that the next test starts without a gap.
  later(15_000)
})

test('a request that was withdrawn, changed or has expired is not carried out, and hides no newer one', async () => {
  const command = acknowledgement()
  await desktop.sync()
  // The desktop has already stored the command, but a stored copy isn't enough: it must still be
  // offered at the moment of the decision.
  withdrawAll()
  await refuses(decide(command), NO_LONGER)
  // The same command with another receipt token no longer equals what was stored, so it is refused
  // and doesn't replace the stored one.
  cloud.ownerCommands.issued.push({ ...command, receiptToken: 'another' })
  await refuses(decide(command), 'command_replay_mismatch')
  withdrawAll()

  // A page of 21 is refused as a whole, while one of 20 is taken below. The refusal stays with the
  // requests: the sync of the business reports no error.
  const tooMany = Array.from({ length: 21 }, () => acknowledgement())
  await refuses(decide(tooMany[0] as IssuedCommand), 'Owner requests are unavailable; existing business sync continues')
  assert.equal((await desktop.sync()).lastError, null)
  // Stores 6 x 20 = 120 requests, a page at a time, although each page is withdrawn before the
  // next. The list shows 100 of them.
  for (let page = 0; page < 6; page++) {
    withdrawAll()
    for (let count = 0; count < 20; count++) acknowledgement()
    await shop.runJob('sync')
  }
  assert.equal((await listed()).requests.length, 100)
  withdrawAll()
  // An hour later the old requests have expired. They must not use up the places in the list, so
  // the new one stands there alone.
  later(3_600_000)
  const { id } = acknowledgement()
  await desktop.sync()
  assert.deepEqual(
    (await listed()).requests.map((request: Json) => request.id),
    [id],
  )
})

test('a device that the cloud refuses can be forgotten, and sends its receipt once it is enrolled again', async () => {
  const command = acknowledgement()
  loseReceipt(command)
  await decide(command)
  // The 401 pauses the connection. Forgetting is allowed in that state in spite of the lost
  // receipt, because a device that the cloud refuses couldn't deliver it anyway.
  cloud.failNext('/cloud-sharing', faults.answer(401))
  assert.equal((await desktop.sync()).authPaused, true)
  const forgotten = await desktop.asOwner('syncV201', 'forgetLocal')
  assert.partialDeepStrictEqual(forgotten, {
    enrolled: false,
    lastError: 'Re-enrollment required',
    serverUrl: cloud.url,
  })
  await refuses(decide(command), 'Quillmart V2 connected enrollment is not configured')
  // The outcome has outlived the enrolment, and the first sync after the new one delivers its
  // receipt.
  await enrol(cloud, desktop)
  assert.partialDeepStrictEqual(await desktop.sync(), { enrolled: true, authPaused: false })
  assert.equal(command.receipt?.state, 'applied')
})

test('a request whose time runs out while it is carried out is undone, with an "expired" receipt', (context) => {
  const db = memoryDatabase()
  setDb(db)
  setClock(time)
  context.after(() => setClock(undefined))
  // The command has to be addressed to the identity of these books in memory. With the shared
  // shop's it would be meant for another device.
  const own = identity(db)
  const { text: command_json, id } = ask(
    'staff_suspend',
    { staff_id: ensureEntityGlobalIdV24(db, 'staff', 2), reason: 'Missing cash' },
    { business_id: own.businessId, branch_id: own.branchId, device_id: own.deviceId },
  )
  const command = decode(command_json)
  const delivered = { command_json, command_hash: sha256(command_json), receipt_token: 'token' }
  // Stores the delivery directly, without a request over the network, as received at the current
  // time.
  receiveOwnerCommandsV1(db, { command, ...delivered, server_time: time.toISOString() }, own, time.getTime())
  db.function('expire', () => setClock(new Date(command.expires_at)) ?? null)
  // The trigger runs inside the UPDATE that suspends the user and moves the clock to the expiry.
  // The request was valid when the work began and is over before it ends.
  db.exec('CREATE TEMP TRIGGER slow AFTER UPDATE OF is_active ON users BEGIN SELECT expire(); END')

  // The receipt bears the time at which the work began, not the later one that the trigger set.
  const receipt = approveOwnerCommandV1(db, { userId: 1 } as Session, own, { id, reject: false })
  assert.partialDeepStrictEqual(receipt, {
    state: 'expired',
    reason: 'command_expired',
    executed_at: time.toISOString(),
  })
  // The UPDATE had already happened when the time ran out, so a 1 here means that it was rolled
  // back while the "expired" receipt was kept.
  assert.equal(value(db, 'SELECT is_active FROM users WHERE id = 2'), 1)
})

test('no request travels over plain HTTP, whatever development allows', async () => {
  const plain = await connect(await openShop())
  const { id } = issueCommand(plain.cloud, plain.desktop.deviceId, 'operational_ack', { message: 'Hello' })
  await plain.desktop.sync()
  await refuses(
    plain.desktop.asOwner('syncV201', 'approveOwnerRequest', { id }),
    'Owner requests need a secure Corvanet connection',
  )
  // The refusal comes before any traffic: neither the sync nor the decision has called the
  // channel.
  assert.ok(plain.cloud.calls.every(({ path }) => !path.startsWith(CHANNEL)))
  await Promise.all([plain.cloud.stop(), plain.desktop.stop()])
})
