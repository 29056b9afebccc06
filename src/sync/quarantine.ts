import { sqlTime } from '../db/clock.ts'
import { all, type Db, insert, run, type SqlValue, tx } from '../db/sql.ts'
import { type OutboxRow, outboxEnvelope } from '../journal/outbox.ts'

/** Something that a person must look at, or that a later pass may settle. Rows are closed, never deleted. */
export interface Quarantined {
  readonly eventId: string | null
  readonly source: 'outbox' | 'inbox'
  readonly reason: string
}

export function quarantine(db: Db, entry: Quarantined & { payload: object; retryable?: boolean }): void {
  insert(db, 'v2_sync_quarantine', {
    event_id: entry.eventId,
    source: entry.source,
    reason: entry.reason,
    retryable: entry.retryable ?? false,
    payload_json: JSON.stringify(entry.payload),
    created_at: sqlTime(),
  })
}

/** The open rows that meet a condition, oldest first. */
export function openQuarantine(db: Db, condition = 'true', ...args: SqlValue[]): Quarantined[] {
  return all(
    db,
    `SELECT event_id AS eventId, source, reason FROM v2_sync_quarantine INDEXED BY idx_v2_quarantine_open
     WHERE resolved_at IS NULL AND ${condition} ORDER BY id`,
    ...args,
  )
}

export function closeQuarantine(db: Db, condition: string, ...args: SqlValue[]): void {
  run(
    db,
    `UPDATE v2_sync_quarantine INDEXED BY idx_v2_quarantine_open SET resolved_at = ?
     WHERE resolved_at IS NULL AND ${condition}`,
    sqlTime(),
    ...args,
  )
}

/** Takes an event of this device out of the queue. */
export function setAside(db: Db, row: OutboxRow, reason: string): void {
  tx(db, () => {
    quarantine(db, { eventId: row.event_id, source: 'outbox', reason, payload: outboxEnvelope(row) })
    run(db, "UPDATE v2_sync_outbox SET status = 'quarantined', last_error = ? WHERE event_id = ?", reason, row.event_id)
  })
}
