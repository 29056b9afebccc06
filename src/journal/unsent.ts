import { ensureTrigger } from '../db/schema.ts'
import { all, type Db } from '../db/sql.ts'

const isUnsent = (row: string) => `${row}.status IN ('pending', 'sending')`

const count = (row: 'NEW' | 'OLD') =>
  `INSERT INTO v2_sync_unsent (event_type, events) SELECT ${row}.event_type, ${row === 'NEW' ? 1 : -1} WHERE ${isUnsent(row)}
    ON CONFLICT (event_type) DO UPDATE SET events = events + excluded.events;`

const triggers = [
  ['v2_unsent_insert', 'INSERT', count('NEW')],
  ['v2_unsent_update', 'UPDATE OF status, event_type', `${count('OLD')} ${count('NEW')}`],
  ['v2_unsent_delete', 'DELETE', count('OLD')],
] as const

/**
 * Keeps the number of unsent events by their type. A business that has never connected holds millions of them, and
 * every pass and every look at the status asks how many.
 */
export function countUnsentEvents(db: Db): void {
  db.exec('CREATE TABLE IF NOT EXISTS v2_sync_unsent (event_type TEXT PRIMARY KEY, events INTEGER NOT NULL)')
  const stood = triggers.map(([name, change, work]) =>
    ensureTrigger(db, name, `AFTER ${change} ON v2_sync_outbox BEGIN ${work} END`),
  )
  if (stood.every(Boolean)) return
  db.exec(`DELETE FROM v2_sync_unsent;
    INSERT INTO v2_sync_unsent (event_type, events)
      SELECT event_type, COUNT(*) FROM v2_sync_outbox o WHERE ${isUnsent('o')} GROUP BY event_type`)
}

/** The event types of which some are unsent, each with their number. */
export function unsentEvents(db: Db): { eventType: string; events: number }[] {
  return all(db, 'SELECT event_type AS eventType, events FROM v2_sync_unsent WHERE events > 0')
}
