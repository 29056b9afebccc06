/*
 * Connects shops that have records but an emptied journal, the table v2_sync_outbox, and checks
 * how the first passes fill it from those records. The seeded events are compared with the ones
 * captured when the work was done, with the books of a peer that received them, and with the
 * records after an interruption. Emptying the journal has to come before connecting, and its
 * position relative to later work decides what is seeded and what was captured. The last test
 * looks at the events of tax profiles alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openShop, password, type TestShop } from '../support/business.ts'
import { connect, joinCloud, settle } from '../support/cloud/desktops.ts'
import { openBuyingShop } from '../support/purchases.ts'

const now = new Date('2026-03-01T08:00:00Z')
/**
 * Three months after the history, so the time of the seeding cannot be taken for the time of the
 * work.
 */
const connectedAt = new Date('2026-06-01T09:00:00Z')

/** A shop that has done a little of everything. */
async function shopWithHistory() {
  const shop = await openBuyingShop({ now })
  const { supplierId, oil, asOwner } = shop
  const items = [{ productId: oil, quantity: 1 }]
  await asOwner('control', 'openShift', { openingFloat: 0 })
  const { receiptId } = await asOwner('control', 'createReceipt', {
    supplierId,
    paymentMode: 'debt',
    items: [1800, 1900].map((unitCost) => ({ productId: oil, quantity: 2, unitCost })),
  })
  await asOwner('payables', 'recordPayment', { receiptId, amount: '1000', paymentMethod: 'momo' })
  // The numbers below rest on this sequence in a new shop. Sale 1 is on credit and gets the
  // payment, sale 2 is in dollars and is returned by its single line, which is sale item 2, and
  // sale 3 is left for undoLastSaleAndExpense to void, like expense 1.
  await asOwner('sales', 'complete', { items, customerCredit: true, creditCustomerName: 'Jean' })
  await asOwner('credit', 'recordPayment', { saleId: 1, amount: 2500, paymentMethod: 'cash' })
  await asOwner('sales', 'complete', { items, customerCurrency: 'USD', exchangeRate: '1250' })
  await asOwner('control', 'returnSale', { saleId: 2, items: [{ saleItemId: 2, quantity: 1 }], reason: 'Leaks' })
  await asOwner('sales', 'complete', { items })
  await asOwner('finance', 'createExpense', { categoryId: 1, amount: 700 })
  await asOwner('control', 'closeShift', { countedCash: 0, reason: 'Not counted' })
  return shop
}

async function undoLastSaleAndExpense({ asOwner }: TestShop): Promise<void> {
  await asOwner('control', 'voidSale', { saleId: 3, reason: 'Twice', password })
  await asOwner('finance', 'voidExpense', { id: 1, reason: 'Not ours', password })
}

/**
 * Leaves the records themselves in place, so the shop looks as if it had done its work before
 * there was a journal.
 */
const forgetJournal = (shop: TestShop) => shop.sql('DELETE FROM v2_sync_outbox')

test('what was done before the journal is told as it would have been captured', async () => {
  const shop = await shopWithHistory()
  await undoLastSaleAndExpense(shop)
  const facts = () =>
    shop
      .sql(`SELECT event_type, entity_id, actor_id, occurred_at, payload_json FROM v2_sync_outbox
        WHERE entity_type NOT IN ('product', 'tax_profile') AND operation <> 'UPDATE' ORDER BY event_type, entity_id`)
      .map(({ payload_json, ...event }) => {
        // These tell of the moment at which the event was queued.
        const { status, settlement_status, ...payload } = JSON.parse(payload_json)
        return { ...event, payload }
      })
  const captured = facts()
  forgetJournal(shop)
  const { desktop } = await connect(shop)
  shop.at(connectedAt)
  await desktop.sync()
  // The comparison after this one tolerates captured entries that the seeding left out, so the
  // types are first matched one for one, repeats included.
  assert.deepEqual(
    facts().map(({ event_type }) => event_type),
    captured.map(({ event_type }) => event_type),
  )
  // An expense's events have fewer members.
  assert.partialDeepStrictEqual(captured, facts())
  // Guards the history itself: a kind of work dropped from it would otherwise narrow the test
  // unnoticed.
  assert.equal(new Set(captured.map(({ event_type }) => event_type)).size, 20)
  // Products are told as they stand on connecting, so their events bear that time and not the one
  // in March.
  assert.deepEqual(shop.sql("SELECT DISTINCT occurred_at FROM v2_sync_outbox WHERE entity_type = 'product'"), [
    { occurred_at: connectedAt.toISOString() },
  ])
})

test('an old sale leaves before its later void, and a peer ends with the same books', async () => {
  const shop = await shopWithHistory()
  forgetJournal(shop)
  // These voids are captured as usual, so they are in the journal before the seeding adds the sale
  // and the expense they refer to. Sent in that sequence, a void would reach the peer ahead of its
  // sale.
  await undoLastSaleAndExpense(shop)
  const { cloud, desktop } = await connect(shop)
  const peer = await joinCloud(cloud)
  for (const report of await settle(desktop, peer)) assert.equal(report.status, 'up_to_date', report.lastError ?? '')
  for (const books of [
    'SELECT name, stock_quantity, cost_price FROM products ORDER BY name',
    'SELECT sale_number, total, status, settlement_status FROM sales ORDER BY 1',
    'SELECT amount, status FROM expenses',
    'SELECT quantity, line_total FROM stock_receipt_items ORDER BY line_total',
    'SELECT SUM(amount) FROM customer_credit_payments',
  ])
    assert.deepEqual(peer.sql(books), shop.sql(books))
})

test('a seeding that was cut short goes on, and nothing leaves before it is whole', async () => {
  const shop = await openShop()
  shop.sql(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000)
    INSERT INTO categories (name) SELECT 'Shelf ' || i FROM n`)
  forgetJournal(shop)
  const { cloud, desktop } = await connect(shop)
  cloud.failNext('/bootstrap', { reply: { status: 200, body: Buffer.from('Welcome to our network') } })
  assert.equal((await desktop.sync()).lastErrorCode, 'transport_error')
  // A TEMP trigger exists for one database connection, so it works because the desktop writes
  // through the same one. It stops the seeding at the first unit.
  shop.sql(`CREATE TEMP TRIGGER full BEFORE INSERT ON v2_sync_outbox WHEN NEW.entity_type = 'unit'
    BEGIN SELECT RAISE(ABORT, 'Full'); END`)
  // The journal is read after the pass, as array elements are evaluated from left to right. It is
  // still empty, although part of the seeding may have been done.
  assert.deepEqual([(await desktop.sync()).lastError, cloud.journal], ['Full', []])
  shop.sql('DROP TRIGGER full')
  shop.sql("INSERT INTO categories (name) VALUES ('Shelf 3001')")
  const { pending } = await desktop.sync()
  const names = shop.sql(
    "SELECT payload_json ->> 'name' AS name FROM v2_sync_outbox WHERE entity_type = 'category' ORDER BY rowid",
  )
  // Equal lists mean that each category was told once and in sequence: the 3000 from before and
  // the one added between the two passes.
  assert.deepEqual(names, shop.sql('SELECT name FROM categories ORDER BY id'))
  assert.deepEqual([{ pending }], shop.sql("SELECT COUNT(*) AS pending FROM v2_sync_outbox WHERE status = 'pending'"))
})

test('saving a tax profile tells of all, each at a higher revision', async () => {
  const shop = await openShop({ now })
  const save = (profile: object) =>
    shop.asOwner('tenders', 'saveTaxProfile', { name: 'VAT', isDefault: true, ...profile })
  const { id } = await save({ ratePercent: 18 })
  await save({ id, ratePercent: 16 })
  const told = shop
    .sql("SELECT payload_json FROM v2_sync_outbox WHERE event_type = 'tax_profile.snapshot' ORDER BY rowid")
    .map(({ payload_json }) => JSON.parse(payload_json))
  assert.deepEqual(
    told.map(({ name, rate_bps, is_default }) => [name, rate_bps, is_default]),
    [
      ['No tax', 0, 0],
      ['VAT', 1800, 1],
      ['No tax', 0, 0],
      ['VAT', 1600, 1],
    ],
  )
  // The clock stands still, so both saves share the leading part of the revision, the seconds
  // 1772352000 times a million, and the second save is told apart by being one higher.
  assert.deepEqual([Math.floor(told[1].revision / 1e6), told[3].revision - told[1].revision], [now.getTime() / 1000, 1])
})
