/** Every sync pass queues a new revision of the orders that no longer read as they were last published. */
import { randomUUID } from 'node:crypto'
import { inScope, scopeValues } from '../../business/scope.ts'
import { hasTenderCapability } from '../../business/tenderPolicy.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import { all, type Db, get, run, tx } from '../../db/sql.ts'
import { contentHash, fingerprintOf } from '../../gateway/fingerprint.ts'
import { asText, recordOf } from '../../gateway/input.ts'
import { nextRevision, type SentRevision } from '../../journal/copies.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { insertOutbox, type OutboxEventInput } from '../../journal/outbox.ts'
import { getCustomerOrderV24 } from '../orders.ts'
import { PO_DOCUMENT_MAX_BYTES_V11, PO_SNAPSHOT_BYTES, splitCustomerOrderSnapshotV11 } from './chunks.ts'
import { buildCustomerOrderProjectionV11, type CustomerOrderProjection } from './projection.ts'
import { followsHeldCopy, heldRevisions } from './received.ts'
import { validateCustomerOrderProjectionV11 } from './validation.ts'

/** An older server would refuse the events, and hold up all that is queued behind them. */
export function poPublicationAllowedV11(bootstrap: unknown): boolean {
  const { required_contract_revision: revision, required_event_types: types } = recordOf(bootstrap)
  const isTaken = (type: string) => Array.isArray(types) && types.includes(type)
  return Number(revision) >= 11 && isTaken('customer_order.snapshot') && isTaken('customer_order.chunk')
}

export const hasCustomerOrders = (db: Db) => get(db, 'SELECT 1 FROM customer_orders_v24') !== undefined

export function tellsOfOwnOrder(db: Db, { event_type, entity_id, payload }: SyncEventEnvelope): boolean {
  if (!asText(event_type).startsWith('customer_order.')) return false
  const orderId = event_type === 'customer_order.chunk' ? recordOf(payload).document_id : entity_id
  return get(db, 'SELECT 1 FROM customer_orders_v24 WHERE entity_id = ?', asText(orderId)) !== undefined
}

function eventsOf(projection: CustomerOrderProjection): Omit<OutboxEventInput, 'operation'>[] {
  const size = Buffer.byteLength(JSON.stringify(projection))
  if (size > PO_DOCUMENT_MAX_BYTES_V11) throw new Error('PO projection exceeds 2 MiB; source order retained')
  validateCustomerOrderProjectionV11(projection)
  if (size > PO_SNAPSHOT_BYTES)
    return splitCustomerOrderSnapshotV11(projection).map((payload) => ({
      entityId: randomUUID(),
      eventType: 'customer_order.chunk',
      entityVersion: 1,
      payload,
    }))
  const { order_id: entityId, revision: entityVersion } = projection
  return [
    {
      entityId,
      eventType: 'customer_order.snapshot',
      entityVersion,
      payload: projection,
    },
  ]
}

function publishIfChanged(db: Db, orderId: number, scope: InstallationIdentity): number {
  const order = getCustomerOrderV24(db, orderId)
  const body = buildCustomerOrderProjectionV11(db, order, scope.deviceId)
  const hashed = { ...body, projection_hash: contentHash(body) }
  const hash = fingerprintOf(hashed)
  const key = [order.entityId, ...scopeValues(scope)]
  const last = get<SentRevision & { hash: string }>(
    db,
    `SELECT revision, authority_device_id AS deviceId, content_hash AS hash
     FROM v24_customer_po_publications WHERE order_id = ? AND ${inScope}`,
    ...key,
  )
  if (last?.hash === hash) return 0
  const revision = nextRevision(scope.deviceId, last, ...heldRevisions(db, order.entityId))
  if (!revision) return 0
  const projection = { ...hashed, content_hash: hash, revision }
  // A restore has lost a delivery or a receipt that the others hold: they keep the order as it was then.
  if (!followsHeldCopy(db, projection)) return 0
  const events = eventsOf(projection)
  const actorId = ensureEntityGlobalIdV24(db, 'staff', order.createdBy)
  for (const event of events) insertOutbox(db, { ...event, operation: 'POST', actorId })
  run(
    db,
    `INSERT OR REPLACE INTO v24_customer_po_publications
       (order_id, business_id, branch_id, data_epoch, revision, content_hash, authority_device_id)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ...key,
    revision,
    hash,
    scope.deviceId,
  )
  return events.length
}

/** Other devices get only what an owner could see on this one: nothing while the tenders are switched off. */
function isSeenByOwner(db: Db): boolean {
  if (!get(db, "SELECT 1 FROM users WHERE role = 'owner' AND is_active = 1"))
    throw new Error('An active Owner is required to publish PO projections')
  return hasTenderCapability(db, 'owner', 'financial')
}

interface Rota {
  /** Written since the last pass, or failed in it. */
  readonly due: Set<number>
  /** The last order that was looked at only because its turn had come. */
  turn: number
}

const rotas = new WeakMap<Db, Rota>()

function rotaOf(db: Db): Rota {
  const rota = rotas.get(db) ?? { due: new Set(), turn: 0 }
  rotas.set(db, rota)
  return rota
}

export function publishSoon(db: Db, orderId: number): void {
  rotaOf(db).due.add(orderId)
}

const TURN_MS = 20

/**
 * Reading every order anew would hold the till up every five seconds. So a pass takes those that are due, and then the
 * others in turn for a moment. The turn finds what changes an order from outside (a rename, a tender's collection, a
 * linked sale) and what was written before a restart.
 */
function* ordersToLookAt(db: Db, scope: InstallationIdentity, rota: Rota): Generator<number> {
  const rows = all<{ id: number }>(
    db,
    `SELECT id FROM customer_orders_v24 WHERE ${inScope} ORDER BY id <= ?, id`,
    ...scopeValues(scope),
    rota.turn,
  )
  const ids = rows.map(({ id }) => id)
  const others = ids.filter((id) => !rota.due.has(id))
  yield* ids.filter((id) => rota.due.has(id)).sort((one, other) => one - other)
  const until = performance.now() + TURN_MS
  for (const id of others) {
    rota.turn = id
    yield id
    if (performance.now() > until) return
  }
}

/**
 * Answers how many events it queued. An order that fails holds up no other: the first failure is thrown at the end.
 * `inTurns` lets the till in between two orders, for after a long time offline thousands may be due.
 */
export async function queueCustomerOrderProjectionsV11(
  db: Db,
  scope: InstallationIdentity,
  inTurns: (orderIds: Iterable<number>) => AsyncIterable<number>,
): Promise<number> {
  if (!isSeenByOwner(db)) return 0
  const rota = rotaOf(db)
  const failures: unknown[] = []
  let queued = 0
  for await (const orderId of inTurns(ordersToLookAt(db, scope, rota))) {
    try {
      queued += tx(db, () => publishIfChanged(db, orderId, scope))
      rota.due.delete(orderId)
    } catch (error) {
      rota.due.add(orderId)
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
  return queued
}
