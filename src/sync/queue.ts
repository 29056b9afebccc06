import { sqlTime } from '../db/clock.ts'
import { all, type Db, run } from '../db/sql.ts'
import { leavingFirst } from '../journal/events.ts'
import type { OutboxRow } from '../journal/outbox.ts'
import { unsentEvents } from '../journal/unsent.ts'
import { EVENTS_A_PASS } from '../shared/eventsAPass.ts'

const ranked = Object.keys(leavingFirst)

export function pushRank(entityType: string): number {
  return ranked.includes(entityType) ? ranked.indexOf(entityType) : ranked.length
}

const pendingOfType = "v2_sync_outbox INDEXED BY idx_v2_outbox_unsent WHERE status = 'pending' AND event_type = ?"

/**
 * The row ids of the first pending events, by rank and then as they were queued. The index has each type in that order,
 * so only the head of each is read, and nothing of the ranks that come too late.
 */
function firstPending(db: Db, most: number, isChosen: (eventType: string) => boolean, dueAt?: string): number[] {
  const types = unsentEvents(db)
    .filter(({ eventType }) => isChosen(eventType))
    .flatMap(({ eventType }) =>
      all<{ eventType: string; entityType: string }>(
        db,
        `SELECT event_type AS eventType, entity_type AS entityType FROM ${pendingOfType} LIMIT 1`,
        eventType,
      ),
    )
  const ranks = [...Map.groupBy(types, ({ entityType }) => pushRank(entityType))].sort(([a], [b]) => a - b)
  const found: number[] = []
  for (const [, typesOfRank] of ranks) {
    const room = most - found.length
    const heads = typesOfRank.flatMap(({ eventType }) =>
      all<{ id: number }>(
        db,
        `SELECT rowid AS id FROM ${pendingOfType} AND (?2 IS NULL OR IFNULL(next_attempt_at, '') <= ?2)
         ORDER BY rowid LIMIT ?3`,
        eventType,
        dueAt,
        room,
      ).map(({ id }) => id),
    )
    found.push(...heads.sort((a, b) => a - b).slice(0, room))
  }
  return found
}

export function dueEvents(db: Db, allowedTypes: readonly string[]): OutboxRow[] {
  const ids = firstPending(db, EVENTS_A_PASS, (eventType) => allowedTypes.includes(eventType), sqlTime())
  return all(
    db,
    'SELECT o.* FROM json_each(?) chosen CROSS JOIN v2_sync_outbox o ON o.rowid = chosen.value ORDER BY chosen.key',
    JSON.stringify(ids),
  )
}

/**
 * After a failed pass the next batch waits 2 to 4 seconds, then about twice as long each time, and 15 at most. No other
 * event is written to: an idle desktop does this every five seconds while the cloud is away, on a cheap disk.
 */
export function backOff(db: Db, failure: string): void {
  run(
    db,
    `UPDATE v2_sync_outbox SET attempts = attempts + 1, last_attempt_at = ?1, last_error = ?2,
       next_attempt_at = datetime(?1, MIN(15, (1 << MIN(attempts + 1, 4)) + ABS(random() % 3)) || ' seconds')
     WHERE rowid IN (SELECT value FROM json_each(?3))`,
    sqlTime(),
    failure,
    JSON.stringify(firstPending(db, EVENTS_A_PASS, () => true)),
  )
}

/** Whenever the server has answered: while the first events wait, those that build on them would overtake. */
export function releaseBackOff(db: Db): void {
  run(
    db,
    `UPDATE v2_sync_outbox INDEXED BY idx_v2_outbox_pending SET attempts = 0, next_attempt_at = NULL
     WHERE status = 'pending' AND next_attempt_at >= ''`,
  )
}
