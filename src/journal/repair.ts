import { normalizeUtcTimestamp, sqlTime } from '../db/clock.ts'
import { all, type Db, run, tx } from '../db/sql.ts'

/**
 * Events that an earlier version, a crash or the server's refusal of their time left unsendable. The index holds no
 * others, so that a start need not read millions of sound ones.
 */
const damaged = `(status = 'sending' OR instr(lower(ifnull(last_error, '')), 'invalid_timestamp') > 0
  OR occurred_at NOT GLOB '????-??-??T??:??:??.???Z' OR recorded_at NOT GLOB '????-??-??T??:??:??.???Z')`

export const repairIndex = `CREATE INDEX IF NOT EXISTS idx_v2_outbox_repair ON v2_sync_outbox (status) WHERE ${damaged}`

/** Makes those events sendable again. One whose time can't be read stays as it is, for diagnosis. */
export function repairPendingOutboxTimestamps(db: Db): void {
  tx(db, () => {
    const events = all<{ event_id: string; occurred_at: string; recorded_at: string; refused: 0 | 1; status: string }>(
      db,
      `SELECT event_id, occurred_at, recorded_at, status,
         instr(lower(ifnull(last_error, '')), 'invalid_timestamp') > 0 AS refused
       FROM v2_sync_outbox INDEXED BY idx_v2_outbox_repair
       WHERE ${damaged} AND status <> 'acked' AND ifnull(server_position, '') = ''`,
    )
    for (const event of events) {
      let occurredAt: string
      let recordedAt: string
      try {
        occurredAt = normalizeUtcTimestamp(event.occurred_at)
        recordedAt = normalizeUtcTimestamp(event.recorded_at)
      } catch {
        continue
      }
      const released = event.status === 'sending' || (event.status === 'quarantined' && event.refused === 1)
      run(
        db,
        `UPDATE v2_sync_outbox SET occurred_at = ?, recorded_at = ?,
           status = iif(?3, 'pending', status),
           next_attempt_at = iif(?3, NULL, next_attempt_at),
           last_error = iif(?4, NULL, last_error)
         WHERE event_id = ?5`,
        occurredAt,
        recordedAt,
        released,
        event.refused,
        event.event_id,
      )
      if (event.refused)
        run(
          db,
          `UPDATE v2_sync_quarantine SET resolved_at = ?
           WHERE event_id = ? AND source = 'outbox' AND resolved_at IS NULL
             AND instr(lower(reason), 'invalid_timestamp') > 0`,
          sqlTime(),
          event.event_id,
        )
    }
  })
}
