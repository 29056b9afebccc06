/*
 * Checks how customer orders reach a second desktop as read-only copies. Most tests change orders
 * on desktop a, let both desktops sync through a cloud, and compare what b lists. The last one
 * takes a published snapshot, alters it and feeds it straight to the receiving function on an
 * empty database, where broken payloads can be tried one by one. Throughout, a revision stands for
 * one published state of an order, and a copy may move to a higher revision but not back.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { type TestContext, test } from 'node:test'
import { all, tx } from '../../src/db/sql.ts'
import { contentHash, fingerprintOf } from '../../src/gateway/fingerprint.ts'
import type { SyncEventEnvelope } from '../../src/journal/events.ts'
import { identity } from '../../src/journal/outbox.ts'
import { splitCustomerOrderSnapshotV11 } from '../../src/purchase_orders/peers/chunks.ts'
import type { CustomerOrderProjection } from '../../src/purchase_orders/peers/projection.ts'
import { applyCustomerOrderProjectionV11 } from '../../src/purchase_orders/peers/received.ts'
import { refuses } from '../support/business.ts'
import { connect, type Desktop, joinCloud, settle } from '../support/cloud/desktops.ts'
import { openOrderingFirm } from '../support/customerOrders.ts'
import { memoryDatabase } from '../support/database.ts'

async function connectedFirm(t: TestContext) {
  const firm = await openOrderingFirm()
  const { cloud, desktop: a } = await connect(firm.shop)
  await a.sync()
  const b = await joinCloud(cloud, { setup: { businessSubcategory: 'Tenders' } })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))
  return {
    ...firm,
    cloud,
    a,
    b,
    queued: () => a.sql("SELECT * FROM v2_sync_outbox WHERE event_type LIKE 'customer_order.%' ORDER BY rowid"),
    /** What the second desktop lists once both have come to rest. */
    async copies() {
      // This fails unless both desktops end up to date and without an error, so a test that
      // expects trouble calls sync itself.
      for (const { status, lastError } of await settle(a, b))
        assert.deepEqual([status, lastError], ['up_to_date', null])
      return b.asOwner('customerOrders', 'list')
    },
  }
}

test('another desktop reads an order as it changes, also after its supplier was renamed', async (t) => {
  const { shop, cloud, a, b, ordered, queued, copies, supplierId } = await connectedFirm(t)
  const po = await ordered()
  await po.dispatch(4)
  await po.accept(2)
  await po.invoice(6)
  await a.sync()
  await a.sync()
  // Four changes before the first sync make one snapshot, and the second sync adds none, as
  // nothing has changed since.
  assert.equal(queued().length, 1)

  await po.pay(5400)
  const [copy] = await copies()
  // The revision counts publications and not edits, so the payment makes it 2. The invoice is 6 ×
  // 5900 = 35,400, of which 30,000 is open after 5400.
  assert.partialDeepStrictEqual(copy, {
    id: `remote:${po.order.entityId}`,
    revision: 2,
    readOnlyProjection: true,
    lines: [{ grossMinor: 59_000, deliveredQuantity: 6, remainingQuantity: 4 }],
    remoteProgress: { invoices: [{ grossBase: 35_400, paidBase: 5400, outstandingBase: 30_000, status: 'unpaid' }] },
  })
  const seen = await b.call('customerOrders', 'get', await b.staff('housekeeper'), { orderId: copy.id })
  assert.deepEqual([seen.lines, seen.remoteProgress.invoices], [copy.lines, []])
  await refuses(
    b.asOwner('customerOrders', 'get', { orderId: 'remote:none' }),
    'Connected PO not found in this business',
  )
  await refuses(b.asOwner('customerOrders', 'billing', { orderId: copy.id }), 'A valid record ID is required')

  // Revision 1 arrives once more under a fresh event id, after revision 2. It must neither fail
  // nor put the older state back.
  const first = cloud.journal.find(({ event_type }) => event_type === 'customer_order.snapshot')
  assert.ok(first)
  cloud.journal.push({ ...first, event_id: randomUUID() })
  assert.deepEqual(await copies(), [copy])

  // The assignment makes revision 3. Renaming touches the supplier and not the order, yet it has
  // to publish revision 4, because the snapshot carries the supplier's name.
  await po.assign(4, { supplierId })
  await copies()
  await shop.asOwner('suppliers', 'update', { id: supplierId, name: 'Hill Mills' })
  assert.partialDeepStrictEqual(await copies(), [{ revision: 4, sourcingEvidence: [{ supplier_name: 'Hill Mills' }] }])
})

test('what changes while tenders are switched off goes out once they are on again, and is no failure', async (t) => {
  const { a, ordered, queued, copies } = await connectedFirm(t)
  const switchTenders = async (enabled: boolean) => {
    const { policy } = await a.asOwner('tenderPolicy', 'get')
    await a.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, enabled })
  }
  const po = await ordered()
  await copies()
  await po.dispatch(4)
  await switchTenders(false)
  // With tenders off, the dispatch is held back without an error, and the queue still has the
  // first snapshot alone.
  const { status, lastError } = await a.sync()
  assert.deepEqual([status, lastError, queued().length], ['up_to_date', null, 1])
  await switchTenders(true)
  assert.partialDeepStrictEqual(await copies(), [{ revision: 2, lines: [{ deliveredQuantity: 4 }] }])

  // A missing active owner, by contrast, is recorded as the reason why nothing can be published.
  a.sql("UPDATE users SET is_active = 0 WHERE role = 'owner'")
  await a.runJob('sync')
  assert.deepEqual(a.sql('SELECT reason FROM v2_sync_quarantine WHERE resolved_at IS NULL'), [
    { reason: 'CUSTOMER_PO_PUBLICATION: An active Owner is required to publish PO projections' },
  ])
})

test('goods handed over are no loss on another desktop either, but a correction that is only worded so is', async (t) => {
  const { a, b, ordered, wonTender, copies, paper } = await connectedFirm(t)
  const po = await ordered()
  await po.dispatch(4)
  await po.takeBack(1)
  await po.act(1, { kind: 'replacement' })
  const { id: tenderId, lines } = await wonTender({ quantity: 5 })
  await a.asOwner('tenders', 'dispatch', { tenderId, lines: [{ lineId: lines[0].id, quantity: 5 }] })
  // The typed reason reads like that of a tender dispatch. A summary that went by wording would
  // leave this correction out, though it is the one real loss here.
  const typed = { type: 'CORRECTION', direction: -1, reason: 'Tender warehouse dispatch' }
  await a.asOwner('inventory', 'adjust', { productId: paper, quantity: 1, ...typed })
  await copies()
  const onlyThatIsLost = async (desktop: Desktop) =>
    assert.partialDeepStrictEqual(
      await desktop.asOwner('control', 'lossSummary', { from: '2020-01-01', to: '2099-12-31' }),
      { inventory: [{ type: 'CORRECTION', events: 1 }] },
    )
  for (const desktop of [a, b]) await onlyThatIsLost(desktop)

  // What an earlier version took for losses is set right by the upgrade.
  b.sql('UPDATE inventory_movements SET moved_for = NULL')
  b.sql('ALTER TABLE products DROP COLUMN is_stand_in')
  await b.restart()
  await onlyThatIsLost(b)
})

test('a long order travels in pieces, and one that is too long holds up no other', async (t) => {
  const { a, b, capture, paperLine, queued, copies, ask } = await connectedFirm(t)
  // An é takes two bytes in UTF-8, so 70 lines hold 2,100,140 bytes, over the 2,097,152 of 2 MiB,
  // though they are just 1,050,070 characters. Two lines hold 60,004 bytes, which is allowed but
  // has to be split.
  const lines = (count: number) => Array(count).fill({ ...paperLine, specification: 'é'.repeat(15_001) })
  const huge = await capture({ lines: lines(70) })
  await capture({ lines: lines(2) })
  await a.sync()
  const { status, lastError } = await a.sync()
  assert.deepEqual(
    [status, lastError],
    ['needs_attention', 'CUSTOMER_PO_PUBLICATION: PO projection exceeds 2 MiB; source order retained'],
  )
  // These six are pieces of the short order. The huge one was captured first and has queued
  // nothing.
  assert.equal(queued().length, 6)

  a.sql('UPDATE customer_order_lines_v24 SET specification = NULL WHERE order_id = ?', huge.id)
  const received = await copies()
  const specifications = (orders: { lines: { specification: string }[] }[]) =>
    orders.flatMap((order) => order.lines.map(({ specification }) => specification)).sort()
  assert.deepEqual(specifications(received), specifications(await ask('list')))
  // The pieces are dropped once the order has been put together from them.
  assert.deepEqual(b.sql('SELECT * FROM v2_customer_order_chunks'), [])
})

test('a received order only moves forward, from its own device, and keeps its evidence', async (t) => {
  const { a, ordered, queued } = await connectedFirm(t)
  await (await ordered()).dispatch(4)
  await a.sync()
  const published: CustomerOrderProjection = JSON.parse(queued()[0].payload_json)
  const db = memoryDatabase()
  const scope = identity(db)
  const here = { business_id: scope.businessId, branch_id: scope.branchId, data_epoch: scope.dataEpoch }

  function revised(revision: number, change: object = {}): CustomerOrderProjection {
    // The revision is outside both hashes, so two revisions of the same content share them. Both
    // are made anew after a change, the inner one first because the outer covers it. Without that,
    // an altered payload would fail on its hash and not on the rule it is meant to break.
    const { content_hash, projection_hash, revision: _, ...body } = { ...published, ...here, ...change }
    const hashed = { ...body, projection_hash: contentHash(body) }
    return { ...hashed, content_hash: fingerprintOf(hashed), revision }
  }
  function arrive(payload: Record<string, unknown>, envelope: object = {}): void {
    const event_type = `customer_order.${payload.chunk_count ? 'chunk' : 'snapshot'}`
    // The envelope repeats what the payload says, so that a fault in the payload is not masked by
    // a mismatch between them. The envelope argument causes such a mismatch on purpose.
    const named = {
      entity_id: payload.order_id,
      entity_version: payload.revision,
      device_id: payload.authority_device_id,
    }
    const event = {
      event_id: randomUUID(),
      occurred_at: published.created_at,
      event_type,
      ...here,
      ...named,
      ...envelope,
      payload,
    }
    tx(db, () => applyCustomerOrderProjectionV11(db, event as SyncEventEnvelope, scope))
  }
  const held = () =>
    all(
      db,
      'SELECT revision, (SELECT COUNT(*) FROM v2_customer_order_chunks) FROM v2_customer_order_snapshots',
    ).flatMap(Object.values)
  const line = (change: object) => ({ lines: [{ ...published.lines[0], ...change }] })
  const [dispatch] = published.warehouse_dispatches

  // The repeated 3 and the late 2 are passed over without an error.
  for (const revision of [3, 3, 2]) arrive(revised(revision))
  // Revision 3 with other content is a conflict, unlike the exact repeat above. A changed dispatch
  // reference counts as removing the old evidence, and a delivered quantity of 5 contradicts the
  // dispatch of 4.
  const faults: [CustomerOrderProjection, string, object?][] = [
    [revised(4), 'CUSTOMER_PO_TENANT_SCOPE_CONFLICT', { data_epoch: 9 }],
    [revised(4), 'CUSTOMER_PO_ENVELOPE_SCOPE_CONFLICT', { entity_version: 5 }],
    [{ ...revised(4), destination: 'Elsewhere' }, 'CUSTOMER_PO_CONTENT_HASH_CONFLICT'],
    [revised(4, { authority_device_id: randomUUID() }), 'CUSTOMER_PO_AUTHORITY_CONFLICT'],
    [revised(3, { status: 'cancelled' }), 'CUSTOMER_PO_REVISION_CONFLICT'],
    [revised(4, line({ unit_price_minor: 1 })), 'CUSTOMER_PO_IMMUTABLE_SOURCE_CONFLICT'],
    [revised(4, { warehouse_dispatches: [{ ...dispatch, reference: 'X' }] }), 'CUSTOMER_PO_EVIDENCE_REMOVAL'],
    [revised(4, { deliveries: [dispatch] }), 'INVALID_CUSTOMER_PO_DELIVERY'],
    [
      revised(4, { deliveries: [{ ...dispatch, event_id: randomUUID(), line_id: randomUUID() }] }),
      'CUSTOMER_PO_UNKNOWN_LINE',
    ],
    [revised(4, { sourcing: Array(3001).fill({}) }), 'INVALID_CUSTOMER_PO_EVIDENCE'],
    [revised(4, line({ delivered_quantity: 5 })), 'CUSTOMER_PO_QUANTITY_CONFLICT'],
    [revised(4, line({ current_quantity: 3 })), 'CUSTOMER_PO_AMENDMENT_QUANTITY_CONFLICT'],
    [revised(4, line({ net_minor: 0.5 })), 'CUSTOMER_PO_MONEY_PRECISION_CONFLICT'],
  ]
  for (const [payload, message, envelope] of faults) assert.throws(() => arrive(payload, envelope), { message })
  assert.deepEqual(held(), [3, 0])

  // The first piece is held back to arrive last. The other four come in reverse with one of them
  // repeated, so neither order nor repetition may matter.
  const [last, ...others] = splitCustomerOrderSnapshotV11(revised(4, { destination: 'x'.repeat(55_000) }))
  assert.ok(last && others[0])
  for (const chunk of [...others.toReversed(), others[0]]) arrive(chunk)
  for (const [chunk, message] of [
    [{ ...others[0], chunk_base64: last.chunk_base64 }, 'CUSTOMER_PO_CHUNK_REPLAY_CONFLICT'],
    [{ ...last, chunk_base64: others[0].chunk_base64 }, 'CUSTOMER_PO_CHUNK_CORRUPTION'],
    [{ ...last, chunk_base64: last.chunk_base64.slice(1) }, 'INVALID_CUSTOMER_PO_CHUNK_ENCODING'],
    [{ ...last, total_bytes: 60_000 }, 'CUSTOMER_PO_CHUNK_MANIFEST_CONFLICT'],
    [{ ...last, chunk_index: 5 }, 'INVALID_CUSTOMER_PO_CHUNK'],
  ] as const)
    assert.throws(() => arrive(chunk), { message })
  assert.deepEqual(held(), [3, 4])
  arrive(last)
  // This repeat comes after the pieces were cleared and must not start a new collection.
  arrive(last)
  assert.deepEqual(held(), [4, 0])
})
