import { randomUUID } from 'node:crypto'
import { normalizeUtcTimestamp, now } from '../db/clock.ts'
import { getDb } from '../db/connection.ts'
import { type InstallationIdentity, readIdentity } from '../db/identity.ts'
import { type Db, insert, value } from '../db/sql.ts'
import { entityOf, type SyncEventEnvelope, type SyncEventType, type SyncOperation } from './events.ts'

/** Who speaks in every event of this database. */
export function identity(db: Db = getDb()): InstallationIdentity {
  const known = readIdentity(db)
  if (!known) throw new Error('Quillmart V2 identity is unavailable')
  return known
}

/** Whether an event was ever queued: also a delivered or refused one counts. */
export function hasOutboxEvent(db: Db, entityId: string, eventType: SyncEventType): boolean {
  const queued = 'SELECT 1 FROM v2_sync_outbox WHERE entity_id = ? AND event_type = ? LIMIT 1'
  return value(db, queued, entityId, eventType) !== undefined
}

/** The same for a snapshot that carries its revision in the payload. */
export function hasOutboxRevision(db: Db, entityId: string, eventType: SyncEventType, revision: number): boolean {
  const queued = value(
    db,
    `SELECT 1 FROM v2_sync_outbox
     WHERE entity_id = ? AND event_type = ? AND CAST(json_extract(payload_json, '$.revision') AS INTEGER) = ?`,
    entityId,
    eventType,
    revision,
  )
  return queued !== undefined
}

/** Why a tender or quotation has not left, though the owner shares them. */
export const TOO_LONG = 'too_long_to_share'

/** Whether the newest revision of a tender or quotation stays on this desktop for its length. */
export function isTooLongToShare(db: Db, entityId: string, eventType: SyncEventType): boolean {
  const why = value(
    db,
    'SELECT last_error FROM v2_sync_outbox WHERE entity_id = ? AND event_type = ? ORDER BY rowid DESC LIMIT 1',
    entityId,
    eventType,
  )
  return why === TOO_LONG
}

export interface OutboxEventInput {
  readonly entityId: string
  readonly eventType: SyncEventType
  readonly operation: SyncOperation
  readonly entityVersion: number
  readonly actorId?: string | null
  /** Any stored time; absent means now. */
  readonly occurredAt?: string | null
  readonly payload: Readonly<Record<string, unknown>>
}

/**
 * Queues one event, inside the transaction of the change that it tells of. It never looks for duplicates: ask
 * hasOutboxEvent first.
 */
export function insertOutbox(db: Db, event: OutboxEventInput): void {
  const { businessId, branchId, deviceId, dataEpoch } = identity(db)
  const eventId = randomUUID()
  insert(db, 'v2_sync_outbox', {
    event_id: eventId,
    idempotency_key: eventId,
    business_id: businessId,
    branch_id: branchId,
    device_id: deviceId,
    actor_id: event.actorId || null,
    data_epoch: dataEpoch,
    entity_type: entityOf(event.eventType),
    entity_id: event.entityId,
    event_type: event.eventType,
    operation: event.operation,
    entity_version: event.entityVersion,
    occurred_at: normalizeUtcTimestamp(event.occurredAt),
    recorded_at: now().toISOString(),
    payload_json: JSON.stringify(event.payload),
  })
}

/** A stored event, as far as it travels. */
export type OutboxRow = Omit<SyncEventEnvelope, 'schema_version' | 'envelope_version' | 'payload'> & {
  readonly payload_json: string
}

/** A stored event in the form that the server takes. */
export function outboxEnvelope(row: OutboxRow): SyncEventEnvelope {
  return {
    event_id: row.event_id,
    idempotency_key: row.idempotency_key,
    business_id: row.business_id,
    branch_id: row.branch_id,
    device_id: row.device_id,
    actor_id: row.actor_id || null,
    data_epoch: Number(row.data_epoch),
    entity_type: row.entity_type,
    entity_id: row.entity_id,
    event_type: row.event_type,
    operation: row.operation,
    entity_version: Number(row.entity_version),
    schema_version: 2,
    envelope_version: 2,
    payload_version: Number(row.payload_version) || 1,
    occurred_at: normalizeUtcTimestamp(row.occurred_at),
    recorded_at: normalizeUtcTimestamp(row.recorded_at),
    causation_id: row.causation_id || null,
    payload: JSON.parse(row.payload_json),
  }
}
