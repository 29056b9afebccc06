import { sqlTime } from '../../db/clock.ts'
import { type Db, get, run, value } from '../../db/sql.ts'
import { recordOf } from '../../gateway/input.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'

/* What the journal, as far as this desktop holds it, knows of an entity. */

/** Who sent an applied event. The first record of it stays. */
export function recordRemoteProvenance(db: Db, event: SyncEventEnvelope): void {
  run(
    db,
    `INSERT INTO v2_remote_event_provenance (event_id, business_id, branch_id, device_id, actor_id, entity_type,
       entity_id, event_type, occurred_at, received_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (event_id) DO NOTHING`,
    event.event_id,
    event.business_id,
    event.branch_id,
    event.device_id,
    event.actor_id,
    event.entity_type,
    event.entity_id,
    event.event_type,
    event.occurred_at,
    sqlTime(),
  )
}

/**
 * Whether a change that was made here to an entity stands behind the arriving event in the server's journal, or will.
 * Every desktop comes to the same answer, so this settles which of two records keeps what only one can have.
 */
export function isChangedHereAfter(db: Db, entityId: string, arriving: SyncEventEnvelope): boolean {
  const later = get(
    db,
    `SELECT 1 FROM v2_sync_outbox
     WHERE entity_id = ? AND (status IN ('pending', 'sending') OR (status = 'acked' AND CAST(server_position AS INTEGER) >
       (SELECT CAST(i.server_position AS INTEGER) FROM v2_sync_inbox i WHERE i.event_id = ?)))`,
    entityId,
    arriving.event_id,
  )
  return later !== undefined
}

export type RecordState = Pick<SyncEventEnvelope, 'entity_id' | 'actor_id' | 'occurred_at' | 'payload'>

/** A shared record as its newest change left it, by whichever device. A refused change doesn't count. */
export function newestState(db: Db, entityType: string, entityId: string): RecordState | undefined {
  const newest = get<Omit<RecordState, 'payload'> & { payload_json: string }>(
    db,
    `SELECT entity_id, actor_id, occurred_at, payload_json, entity_version FROM v2_sync_outbox
     WHERE entity_id = ?2 AND entity_type = ?1 AND status <> 'quarantined'
     UNION ALL
     SELECT p.entity_id, p.actor_id, p.occurred_at, i.envelope_json -> '$.payload', i.envelope_json ->> '$.entity_version'
     FROM v2_remote_event_provenance p JOIN v2_sync_inbox i ON i.event_id = p.event_id
     WHERE p.entity_type = ?1 AND p.entity_id = ?2 AND i.applied_at IS NOT NULL
     ORDER BY entity_version DESC LIMIT 1`,
    entityType,
    entityId,
  )
  return newest && { ...newest, payload: recordOf(JSON.parse(newest.payload_json)) }
}

/** Whether a product was made or edited at that time or since: on that device, or on any if none is named. */
export function isProductEditedSince(db: Db, productId: string, time: string, deviceId?: string): boolean {
  const edit = (table: string) =>
    `EXISTS (SELECT 1 FROM ${table} WHERE entity_type = 'product' AND entity_id = ?1
       AND event_type IN ('product.created', 'product.updated') AND julianday(occurred_at) >= julianday(?2)
       AND device_id = IFNULL(?3, device_id))`
  const edited = `SELECT ${edit('v2_remote_event_provenance')} OR ${edit('v2_sync_outbox')}`
  return value(db, edited, productId, time, deviceId) === 1
}

/** The highest revision of an entity that this desktop has queued as a snapshot; 0 when there is none. */
export function queuedRevision(db: Db, { entity_id, event_type }: SyncEventEnvelope): number {
  const highest = `SELECT MAX(CAST(payload_json ->> '$.revision' AS INTEGER)) FROM v2_sync_outbox
    WHERE entity_id = ? AND event_type = ?`
  return value<number | null>(db, highest, entity_id, event_type) ?? 0
}
