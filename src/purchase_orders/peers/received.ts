/** The orders of the branch's other devices are copies to read. They never become facts of this one. */

import { type Scope, scopeColumns } from '../../business/scope.ts'
import { isUuid, readIdentity } from '../../db/identity.ts'
import { all, type Db, get, insert, run, value } from '../../db/sql.ts'
import { recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { passes, type SentRevision } from '../../journal/copies.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { isId } from '../input.ts'
import {
  assembleCustomerOrderSnapshotV11,
  type CustomerOrderChunk,
  isWithin,
  PO_CHUNK_BYTES_V11,
  PO_DOCUMENT_MAX_BYTES_V11,
  PO_MAX_CHUNKS_V11,
  PO_SNAPSHOT_BYTES,
} from './chunks.ts'
import type { CustomerOrderProjection } from './projection.ts'
import {
  demand,
  immutableCustomerOrderHashV11,
  lastingLists,
  validateCustomerOrderProjectionV11,
} from './validation.ts'

type ScopeColumns = ReturnType<typeof scopeColumns>

/**
 * The same branch with another data epoch is a different scope.
 */
const belongsTo = (scope: Scope, named: ScopeColumns) =>
  named.business_id === scope.businessId && named.branch_id === scope.branchId && named.data_epoch === scope.dataEpoch

/** The revision of an order that is held here; 0 of none. Only the device that first sent it may send it again. */
function storedRevision(db: Db, orderId: string, event: SyncEventEnvelope, scope: Scope): number {
  // Looks by entity_id alone, so a row of another scope is found and refused as a conflict; with
  // the scope in the query it would pass for no row.
  const stored = get<ScopeColumns & { authority_device_id: string; revision: number }>(
    db,
    `SELECT business_id, branch_id, data_epoch, authority_device_id, revision
     FROM v2_customer_order_snapshots WHERE entity_id = ?`,
    orderId,
  )
  if (!stored) return 0
  demand(belongsTo(scope, stored), 'CUSTOMER_PO_STORED_SCOPE_CONFLICT')
  demand(stored.authority_device_id === event.device_id, 'CUSTOMER_PO_AUTHORITY_CONFLICT')
  return stored.revision
}

/**
 * The row must exist: the callers look for it first.
 */
function storedProjection(db: Db, orderId: string): CustomerOrderProjection {
  return JSON.parse(
    String(value(db, 'SELECT payload_json FROM v2_customer_order_snapshots WHERE entity_id = ?', orderId)),
  )
}

/**
 * A later revision may add evidence but not drop or change it. Entries are compared whole: with A
 * and B held, A, B and C pass, while an altered B counts as removed. Canonical JSON keeps the
 * order of members from mattering.
 */
function checkSuccessor(before: CustomerOrderProjection, after: CustomerOrderProjection): void {
  const isSameOrder = immutableCustomerOrderHashV11(before) === immutableCustomerOrderHashV11(after)
  demand(isSameOrder, 'CUSTOMER_PO_IMMUTABLE_SOURCE_CONFLICT')
  for (const list of lastingLists) {
    const kept = new Set(after[list].map(canonicalJson))
    for (const entry of before[list]) demand(kept.has(canonicalJson(entry)), 'CUSTOMER_PO_EVIDENCE_REMOVAL')
  }
}

/** The latest revisions of an order that have come from the journal, whole or in part. */
export function heldRevisions(db: Db, orderId: string): SentRevision[] {
  // UNION drops equal rows, so the many pieces of one revision count once. A piece's device is
  // read out of its JSON.
  return all(
    db,
    `SELECT revision, authority_device_id AS deviceId FROM v2_customer_order_snapshots WHERE entity_id = ?1
     UNION SELECT document_revision, payload_json ->> 'authority_device_id' FROM v2_customer_order_chunks WHERE document_id = ?1`,
    orderId,
  )
}

/**
 * Puts the receivers' own test to a projection before it is sent, and answers false where
 * checkSuccessor would throw.
 */
export function followsHeldCopy(db: Db, next: CustomerOrderProjection): boolean {
  const isHeld = get(db, 'SELECT 1 FROM v2_customer_order_snapshots WHERE entity_id = ?', next.order_id)
  return !isHeld || passes(() => checkSuccessor(storedProjection(db, next.order_id), next))
}

function applySnapshot(db: Db, event: SyncEventEnvelope, scope: Scope): void {
  const projection: unknown = event.payload
  // Has to come first: the payload is of unknown type, and its members can be relied on only once
  // this has accepted it.
  validateCustomerOrderProjectionV11(projection)
  const { order_id: orderId, revision, authority_device_id } = projection
  const fitsEnvelope =
    orderId === event.entity_id && revision === event.entity_version && authority_device_id === event.device_id
  demand(fitsEnvelope && belongsTo(scope, projection), 'CUSTOMER_PO_ENVELOPE_SCOPE_CONFLICT')
  const held = storedRevision(db, orderId, event, scope)
  // With revision 4 held, 3 is ignored, 4 must have the same content and changes nothing, and 5
  // goes on to the successor check.
  if (held === revision)
    demand(canonicalJson(storedProjection(db, orderId)) === canonicalJson(projection), 'CUSTOMER_PO_REVISION_CONFLICT')
  if (held >= revision) return
  // Has to run before the DELETE, as it reads the held row.
  if (held > 0) checkSuccessor(storedProjection(db, orderId), projection)
  run(db, 'DELETE FROM v2_customer_order_snapshots WHERE entity_id = ?', orderId)
  insert(db, 'v2_customer_order_snapshots', {
    entity_id: orderId,
    ...scopeColumns(scope),
    authority_device_id,
    revision,
    payload_json: JSON.stringify(projection),
    source_event_id: event.event_id,
    updated_at: event.occurred_at,
  })
  // Pieces of this and earlier revisions are of no more use; those of a later one stay until the
  // rest arrive.
  run(db, 'DELETE FROM v2_customer_order_chunks WHERE document_id = ? AND document_revision <= ?', orderId, revision)
}

function isChunk(chunk: Untrusted): chunk is CustomerOrderChunk {
  // The count is tested before the index because it bounds it: with 5 pieces, 0 to 4 are valid.
  // The last test limits the text to 16,000 characters before it is decoded.
  return (
    isUuid(chunk.document_id) &&
    isId(chunk.document_revision) &&
    isWithin(chunk.chunk_count, 2, PO_MAX_CHUNKS_V11) &&
    isWithin(chunk.chunk_index, 0, chunk.chunk_count - 1) &&
    isWithin(chunk.total_bytes, PO_SNAPSHOT_BYTES + 1, PO_DOCUMENT_MAX_BYTES_V11) &&
    isWithin(chunk.chunk_bytes, 1, PO_CHUNK_BYTES_V11) &&
    typeof chunk.chunk_base64 === 'string' &&
    chunk.chunk_base64.length <= (PO_CHUNK_BYTES_V11 / 3) * 4
  )
}

/**
 * Takes the document id and the revision as its first two values; further conditions and their
 * values go after it.
 */
const ofRevision = 'FROM v2_customer_order_chunks WHERE document_id = ? AND document_revision = ?'

function stage(db: Db, chunk: CustomerOrderChunk): void {
  const { document_id, document_revision, chunk_index } = chunk
  const same = `SELECT payload_json ${ofRevision} AND chunk_index = ?`
  // A piece may arrive twice: the same content is left as it is, different content under the same
  // index is refused.
  const staged = value<string>(db, same, document_id, document_revision, chunk_index)
  const payload_json = JSON.stringify(chunk)
  if (staged) demand(canonicalJson(JSON.parse(staged)) === canonicalJson(chunk), 'CUSTOMER_PO_CHUNK_REPLAY_CONFLICT')
  else insert(db, 'v2_customer_order_chunks', { document_id, document_revision, chunk_index, payload_json })
}

/** A piece waits for the others of its revision, and the last one stands for the whole order. */
function applyChunk(db: Db, event: SyncEventEnvelope, scope: Scope): void {
  const chunk = recordOf(event.payload)
  demand(isChunk(chunk) && chunk.authority_device_id === event.device_id, 'INVALID_CUSTOMER_PO_CHUNK')
  const { document_id: orderId, document_revision: revision } = chunk
  // Checks scope and authority too, before the piece is staged. A late piece of a revision that is
  // already held is dropped.
  if (storedRevision(db, orderId, event, scope) >= revision) return
  stage(db, chunk)
  // There is one row per index and the index is below the count, so an equal number is the full
  // set: of 5 pieces, the fourth to arrive returns here and the fifth goes on. Pieces that
  // disagree on the count are refused in join.
  if (value(db, `SELECT COUNT(*) ${ofRevision}`, orderId, revision) !== chunk.chunk_count) return
  const staged = all<{ json: string }>(
    db,
    `SELECT payload_json AS json ${ofRevision} ORDER BY chunk_index`,
    orderId,
    revision,
  )
  const payload = assembleCustomerOrderSnapshotV11(staged.map(({ json }) => JSON.parse(json)))
  // A piece's event has a random entity_id, which applySnapshot would refuse, so id and version
  // are replaced by the order's. The event_id and time that are stored are those of the piece that
  // came last.
  applySnapshot(db, { ...event, entity_id: orderId, entity_version: revision, payload }, scope)
}

/** Keeps the newest revision of another device's order, inside the transaction that applies its event. */
export function applyCustomerOrderProjectionV11(db: Db, event: SyncEventEnvelope, scope: Scope): void {
  const identity = readIdentity(db)
  demand(identity && belongsTo(scope, scopeColumns(identity)), 'CUSTOMER_PO_LOCAL_SCOPE_CONFLICT')
  demand(belongsTo(scope, event), 'CUSTOMER_PO_TENANT_SCOPE_CONFLICT')
  if (event.event_type === 'customer_order.chunk') applyChunk(db, event, scope)
  else applySnapshot(db, event, scope)
}
