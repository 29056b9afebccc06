import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, isDiskFailure, run, tx, value } from '../db/sql.ts'
import { withoutCapture } from '../journal/capture.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { MUTABLE_CONFLICT_TYPES } from '../journal/masterVersions.ts'
import type { OutboxRow } from '../journal/outbox.ts'
import { logFault } from '../platform/log.ts'
import { messageOf } from '../shared/messageOf.ts'
import { applyEvent } from './inbound/dispatcher.ts'
import { closeQuarantine, openQuarantine, quarantine, setAside } from './quarantine.ts'
import type { SyncErrorCode } from './state.ts'

/** An event at its place in the server's journal. */
export interface Entry {
  readonly position: string
  readonly event: SyncEventEnvelope
}

export interface InboxFailure {
  readonly errorCode: SyncErrorCode
  readonly reason: string
  /** What the event refers to may still arrive. Nothing else is tried again by itself. */
  readonly retryable: boolean
  /** An earlier attempt failed as well. */
  readonly again: boolean
}

const failureClasses: readonly (readonly [reason: RegExp, SyncErrorCode])[] = [
  [/^MISSING_/, 'missing_dependency'],
  [/^UNSUPPORTED_EVENT$/, 'client_upgrade_required'],
  [/^TENDER_SNAPSHOT_REVISION_CONFLICT$/, 'tender_snapshot_revision_conflict'],
  [/^STALE_REMOTE_/, 'stale_entity_version'],
]

function classifyInboxError(error: unknown): Omit<InboxFailure, 'again'> {
  const message = messageOf(error)
  const errorCode = failureClasses.find(([reason]) => reason.test(message))?.[1] ?? 'inbox_apply_blocked'
  return { errorCode, reason: message || errorCode, retryable: errorCode === 'missing_dependency' }
}

const ofEvent = "source = 'inbox' AND event_id = ?"

function store(db: Db, { position, event }: Entry): void {
  run(
    db,
    'INSERT OR IGNORE INTO v2_sync_inbox (event_id, server_position, envelope_json, received_at) VALUES (?, ?, ?, ?)',
    event.event_id,
    position,
    JSON.stringify(event),
    sqlTime(),
  )
}

/** Applies an event whole, or fails and leaves no trace. */
export function applyEntry(db: Db, entry: Entry): void {
  const { event } = entry
  withoutCapture(db, () => {
    store(db, entry)
    applyEvent(db, event)
    run(db, 'UPDATE v2_sync_inbox SET applied_at = ?, apply_error = NULL WHERE event_id = ?', sqlTime(), event.event_id)
    closeQuarantine(db, ofEvent, event.event_id)
  })
}

export const inboxRow = (db: Db, { event_id }: SyncEventEnvelope) =>
  get<{ isApplied: 0 | 1 }>(
    db,
    'SELECT applied_at IS NOT NULL AS isApplied FROM v2_sync_inbox WHERE event_id = ?',
    event_id,
  )

export const isOwnEvent = (db: Db, { event_id }: SyncEventEnvelope) =>
  value(db, 'SELECT 1 FROM v2_sync_outbox WHERE event_id = ?', event_id) !== undefined

/**
 * The server will refuse the edits made here that another's has overtaken. Set aside now, they raise a conflict that the
 * owner can settle; after the other's edit had been ignored, there would be nothing to choose.
 */
export function setAsideOvertakenEdits(db: Db, event: SyncEventEnvelope): void {
  if (!MUTABLE_CONFLICT_TYPES.has(event.entity_type) || isOwnEvent(db, event)) return
  const overtaken = all<OutboxRow>(
    db,
    `SELECT * FROM v2_sync_outbox INDEXED BY idx_v2_outbox_entity
     WHERE entity_id = ? AND entity_type = ? AND status = 'pending' AND entity_version >= ? ORDER BY rowid`,
    event.entity_id,
    event.entity_type,
    Number(event.entity_version),
  )
  for (const row of overtaken) setAside(db, row, 'stale_entity_version')
}

/**
 * Keeps and applies one pulled event. Answers why it could not be applied, or nothing. A full disk ends the pass. Whoever
 * calls holds the transaction: an edit that is saved after the others were set aside would be lost.
 */
export function applyInbox(db: Db, entry: Entry): InboxFailure | undefined {
  const { event } = entry
  const known = inboxRow(db, event)
  if (known?.isApplied) return undefined
  try {
    setAsideOvertakenEdits(db, event)
    applyEntry(db, entry)
    return undefined
  } catch (error) {
    if (isDiskFailure(error)) throw error
    logFault(`sync ${event.event_type}`, error)
    const failure = classifyInboxError(error)
    tx(db, () => {
      store(db, entry)
      run(db, 'UPDATE v2_sync_inbox SET apply_error = ? WHERE event_id = ?', failure.reason, event.event_id)
      // The reason says whether the owner is offered a conflict, so it must be the present one.
      closeQuarantine(db, `${ofEvent} AND reason <> ?`, event.event_id, failure.reason)
      if (openQuarantine(db, ofEvent, event.event_id).length === 0)
        quarantine(db, { ...failure, eventId: event.event_id, source: 'inbox', payload: event })
    })
    return { ...failure, again: known !== undefined }
  }
}

/** Lets the pull go on past an event that has failed. It keeps its error, for what it names may come after all. */
export function passOver(db: Db, { event }: Entry): void {
  tx(db, () => {
    run(db, 'UPDATE v2_sync_inbox SET applied_at = ? WHERE event_id = ?', sqlTime(), event.event_id)
    closeQuarantine(db, ofEvent, event.event_id)
  })
}

/** The events that were passed over for one of these reasons. */
export function passedOver(db: Db, reasons: readonly string[]): Entry[] {
  if (reasons.length === 0) return []
  const rows = all<{ position: string; json: string }>(
    db,
    `SELECT server_position AS position, envelope_json AS json FROM v2_sync_inbox
     WHERE event_id IN (SELECT event_id FROM v2_sync_quarantine WHERE source = 'inbox')
       AND applied_at IS NOT NULL AND apply_error IN (SELECT value FROM json_each(?))
     ORDER BY CAST(server_position AS INTEGER)`,
    JSON.stringify(reasons),
  )
  return rows.map(({ position, json }) => ({ position, event: JSON.parse(json) }))
}
