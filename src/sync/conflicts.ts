import { type Db, get, run, tx } from '../db/sql.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { MUTABLE_CONFLICT_TYPES, versionRefusals } from '../journal/masterVersions.ts'
import type { OutboxRow } from '../journal/outbox.ts'
import { canonicalJson } from '../shared/canonicalJson.ts'
import { applyEntry, applyInbox, type Entry, type InboxFailure } from './inbox.ts'
import { closeQuarantine } from './quarantine.ts'
import { setState, unblocked } from './state.ts'

/** Two devices edited one record apart, and the server has taken the other's edit. */
interface MasterDataConflict {
  readonly entityType: string
  readonly entityId: string
  readonly eventType: string
  readonly incomingVersion: number
  readonly localVersion: number | null
  readonly incomingPayload: Readonly<Record<string, unknown>>
  readonly localPayload: Readonly<Record<string, unknown>> | null
  readonly incomingEventId: string
  readonly localEventId: string | null
}

type OfRecord = Pick<SyncEventEnvelope, 'entity_type' | 'entity_id'>

const editsOfRecord = 'v2_sync_outbox o INDEXED BY idx_v2_outbox_entity'
const ofRecord = 'o.entity_type = ? AND o.entity_id = ?'

/** The newest edit of a shared record that was refused for its version and is not settled yet. */
export function refusedEdit(
  db: Db,
  { entity_type, entity_id }: OfRecord,
): (OutboxRow & { reason: string }) | undefined {
  if (!MUTABLE_CONFLICT_TYPES.has(entity_type)) return undefined
  return get(
    db,
    `SELECT o.*, q.reason FROM ${editsOfRecord} CROSS JOIN v2_sync_quarantine q ON q.event_id = o.event_id
     WHERE ${ofRecord} AND o.status = 'quarantined'
       AND q.source = 'outbox' AND q.resolved_at IS NULL AND q.reason IN ${versionRefusals}
     ORDER BY o.rowid DESC LIMIT 1`,
    entity_type,
    entity_id,
  )
}

/** Money and stock are never settled by a choice: only a shared record's event counts. */
function oldestConflict(db: Db): Entry | undefined {
  const row = get<{ position: string; json: string }>(
    db,
    `SELECT i.server_position AS position, i.envelope_json AS json
     FROM v2_sync_quarantine q CROSS JOIN v2_sync_inbox i ON i.event_id = q.event_id
     WHERE q.resolved_at IS NULL AND q.source = 'inbox' AND q.reason GLOB 'STALE_REMOTE_*' AND i.applied_at IS NULL
     ORDER BY CAST(i.server_position AS INTEGER) LIMIT 1`,
  )
  if (!row) return undefined
  const event: SyncEventEnvelope = JSON.parse(row.json)
  return MUTABLE_CONFLICT_TYPES.has(event.entity_type) ? { position: row.position, event } : undefined
}

export function masterDataConflictDetailsV24(db: Db): MasterDataConflict | null {
  const event = oldestConflict(db)?.event
  if (!event) return null
  const local = refusedEdit(db, event)
  return {
    entityType: event.entity_type,
    entityId: event.entity_id,
    eventType: event.event_type,
    incomingVersion: Number(event.entity_version),
    localVersion: local?.entity_version ?? null,
    incomingPayload: event.payload ?? {},
    localPayload: local ? JSON.parse(local.payload_json) : null,
    incomingEventId: event.event_id,
    localEventId: local?.event_id ?? null,
  }
}

/** The refused edits, and those made on top of them since, are never sent. The record then takes whatever arrives. */
function supersedeEdits(db: Db, { entity_type, entity_id }: OfRecord): void {
  const edits = `SELECT o.event_id FROM ${editsOfRecord} WHERE ${ofRecord}
    AND (o.status = 'pending' OR (o.status = 'quarantined' AND o.last_error IN ${versionRefusals}))`
  closeQuarantine(db, `source = 'outbox' AND event_id IN (${edits})`, entity_type, entity_id)
  run(
    db,
    `UPDATE v2_sync_outbox SET status = 'quarantined', last_error = 'superseded_by_owner_conflict_resolution'
     WHERE event_id IN (${edits})`,
    entity_type,
    entity_id,
  )
  run(db, 'DELETE FROM v2_entity_versions WHERE entity_type = ? AND entity_id = ?', entity_type, entity_id)
}

/**
 * Applies a pulled event, and settles a conflict in which both sides say the same. Those are everyday: saving a product
 * counts as an edit of its category, and saving a conversion as one of its unit.
 */
export function applyOrAgree(db: Db, entry: Entry): InboxFailure | undefined {
  const failure = applyInbox(db, entry)
  const local = failure?.errorCode === 'stale_entity_version' && refusedEdit(db, entry.event)
  if (!local || canonicalJson(JSON.parse(local.payload_json)) !== canonicalJson(entry.event.payload)) return failure
  return tx(db, () => {
    supersedeEdits(db, entry.event)
    return applyInbox(db, entry)
  })
}

/** Settles the oldest conflict with the other device's version, and answers the next one. */
export function resolveMasterDataConflictUseRemoteV24(db: Db): MasterDataConflict | null {
  const entry = oldestConflict(db)
  if (!entry) throw new Error('No resolvable master-data conflict is waiting')
  tx(db, () => {
    supersedeEdits(db, entry.event)
    applyEntry(db, entry)
    setState(db, { ...unblocked, status: 'syncing', last_error: null })
  })
  return masterDataConflictDetailsV24(db)
}
