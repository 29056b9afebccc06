/*
 * Checks how notices by e-mail are prepared and queued. The first test covers the cleaning of
 * policies and details; the second receives stock four times under changing conditions and
 * compares the stock with the outbox. Its steps depend on their order, since each receipt adds 5
 * to the same product.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeTransactionEmailPolicy, safeDetails } from '../../src/gateway/noticeQueue.ts'
import { openShop, refuses } from '../support/business.ts'

test('policies and details are cleaned before they are kept', () => {
  const on = (policy: unknown) =>
    Object.entries(normalizeTransactionEmailPolicy(policy))
      .filter(([, chosen]) => chosen)
      .map(([key]) => key)
  // 1 and true switch an event on, the text "true" doesn't, and a name the policy doesn't know is
  // dropped.
  assert.deepEqual(on('{"saleVoided":"true","saleCompleted":1,"other":true,"stockReceived":true}'), [
    'saleCompleted',
    'stockReceived',
  ])
  // Text that can't be parsed leaves all events off instead of throwing.
  assert.deepEqual(on('no record'), [])
  // Lists end after 40 entries and texts after 1200 characters, the password entry is left out,
  // and what lies too deep is replaced by a marker.
  assert.deepEqual(
    safeDetails({
      items: Array.from({ length: 45 }, (_, id) => id),
      passwordHash: 'x',
      note: 'n'.repeat(1500),
      a: { b: { c: { d: { e: { f: 1 } } } } },
    }),
    {
      items: Array.from({ length: 40 }, (_, id) => id),
      note: `${'n'.repeat(1200)}…`,
      a: { b: { c: { d: { e: { f: '[details]' } } } } },
    },
  )
})

test('an event is queued for the confirmed owner, and a notice that fails never undoes the event', async () => {
  const shop = await openShop()
  // Checks the stock itself, so each call that returns proves that the receipt was kept, whatever
  // became of its notice.
  const adjust = async () => {
    const [{ stock }] = shop.sql('SELECT stock_quantity AS stock FROM products')
    await shop.asOwner('inventory', 'adjust', {
      productId: 1,
      type: 'RECEIVE',
      quantity: 5,
      reason: 'Delivery',
    })
    const [after] = shop.sql('SELECT stock_quantity AS stock FROM products')
    assert.equal(after.stock, stock + 5)
  }
  await shop.asOwner('categories', 'create', { name: 'Drinks' })
  await shop.asOwner('products', 'create', { name: 'Soda', category: 'Drinks', costPrice: 1, sellingPrice: 2 })
  await adjust()
  // Nothing is queued as long as the owner hasn't switched the notices on.
  assert.deepEqual(shop.sql('SELECT * FROM transaction_email_outbox'), [])

  // The recipient differs from the verified address in capitals and a trailing blank. It must
  // still match, and the queue holds the tidy form.
  shop.sql(`UPDATE online_services SET transaction_email_enabled = 1, transaction_email_policy = '{"inventoryAdjusted":true}',
    report_recipient = 'Owner@Shop.rw ', report_verified_email = 'owner@shop.rw', report_verified_at = '2026-01-01'`)
  await adjust()
  const [queued] = shop.sql('SELECT event_key, recipient, status, payload_json FROM transaction_email_outbox')
  const [{ id }] = shop.sql("SELECT MAX(id) AS id FROM audit_logs WHERE action = 'INVENTORY_ADJUSTED'")
  // The key is made from the audit entry of the same event, which ties the notice to it.
  assert.deepEqual([queued.event_key, queued.recipient, queued.status], [`audit:${id}`, 'owner@shop.rw', 'pending'])
  assert.equal(JSON.parse(queued.payload_json).actorName, 'Aline Uwase')

  // ABORT undoes the failed insert alone and leaves the transaction open, so the receipt can still
  // be saved.
  shop.sql(`CREATE TRIGGER full BEFORE INSERT ON transaction_email_outbox BEGIN SELECT RAISE(ABORT, 'no room'); END`)
  await adjust()
  shop.sql(`DROP TRIGGER full`)
  // ROLLBACK ends the whole transaction, the receipt included. This failure has to reach the
  // caller, or he would believe in stock that was never saved.
  shop.sql(
    `CREATE TRIGGER full BEFORE INSERT ON transaction_email_outbox BEGIN SELECT RAISE(ROLLBACK, 'disk full'); END`,
  )
  await refuses(adjust(), /disk full/)
  // Three receipts of 5 were kept and the fourth was not, hence 15.
  assert.deepEqual(shop.sql('SELECT stock_quantity AS stock FROM products'), [{ stock: 15 }])
  await shop.stop()
})
