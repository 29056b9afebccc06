import { sqlTime } from '../db/clock.ts'
import { type Db, run, value } from '../db/sql.ts'
import type { SyncEventEnvelope } from './events.ts'

/** Records that several devices may edit; an owner can settle a conflict between two of them. */
export const MUTABLE_CONFLICT_TYPES: ReadonlySet<string> = new Set([
  'product',
  'category',
  'subcategory',
  'customer',
  'supplier',
  'unit',
  'product_unit_conversion',
])

/** The server's words for an edit that was made against an outdated version, as a list for SQL. */
export const versionRefusals = "('stale_entity_version', 'entity_version_conflict')"

/** Whether the server refused a change made here because somebody else had changed the record first. */
function hasRejectedLocalMasterConflict(
  db: Db,
  entityType: string,
  entityId: string,
  incomingVersion: number,
): boolean {
  if (!MUTABLE_CONFLICT_TYPES.has(entityType)) return false
  const refused = value(
    db,
    `SELECT 1 FROM v2_sync_outbox o JOIN v2_sync_quarantine q ON q.event_id = o.event_id
     WHERE o.entity_id = ? AND o.entity_type = ? AND o.status = 'quarantined' AND o.entity_version >= ?
       AND q.source = 'outbox' AND q.resolved_at IS NULL
       AND q.reason IN ${versionRefusals}`,
    entityId,
    entityType,
    incomingVersion,
  )
  return refused !== undefined
}

/**
 * Whether a change from another device is to be ignored, because this device holds one that is as new. When a refused
 * change of its own competes with it, only the owner can tell which one counts: then everything waits.
 */
export function guardIncomingMasterVersion(db: Db, event: SyncEventEnvelope, currentVersion: number): boolean {
  if (event.entity_version > currentVersion) return false
  if (hasRejectedLocalMasterConflict(db, event.entity_type, event.entity_id, event.entity_version))
    throw new Error(`STALE_REMOTE_${event.entity_type.toUpperCase()}`)
  return true
}

/** The version of a shared record as this device knows it; none for one that it never saw. */
export function masterVersion(db: Db, entityType: string, entityId: string): number | undefined {
  return value(
    db,
    'SELECT entity_version FROM v2_entity_versions WHERE entity_type = ? AND entity_id = ?',
    entityType,
    entityId,
  )
}

/** Remembers that a record stands as the event left it. */
export function recordMasterVersion(db: Db, event: SyncEventEnvelope): void {
  run(
    db,
    `INSERT INTO v2_entity_versions (entity_type, entity_id, entity_version, last_event_id, updated_at)
       VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (entity_type, entity_id) DO UPDATE
       SET entity_version = excluded.entity_version, last_event_id = excluded.last_event_id,
         updated_at = excluded.updated_at`,
    event.entity_type,
    event.entity_id,
    event.entity_version,
    event.event_id,
    sqlTime(),
  )
}
