/**
 * When a backup that failed is tried again. Each try sends the whole business, maybe over a line that is paid by the
 * megabyte: the first two retries come with the next checks, then the pause doubles, up to a day. The count lies in the
 * database, since few shops leave their computer on for a day.
 */
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, run } from '../../db/sql.ts'
import { isBackupDue } from './state.ts'

type Road = 'mail' | 'vault'

const MOST_MINUTES = 24 * 60

export function migrateBackupTries(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS backup_tries (
      road TEXT PRIMARY KEY,
      tries INTEGER NOT NULL,
      last_at TEXT NOT NULL
    );`)
}

/** Call before anything is sent: a try that ends with the program has cost the line as much. */
export function countTry(db: Db, road: Road): void {
  run(
    db,
    `INSERT INTO backup_tries (road, tries, last_at) VALUES (?, 1, ?)
     ON CONFLICT (road) DO UPDATE SET tries = tries + 1, last_at = excluded.last_at`,
    road,
    sqlTime(),
  )
}

/** After a success, or once the owner has changed what may have stood in the way. */
export function forgetTries(db: Db, road: Road): void {
  run(db, 'DELETE FROM backup_tries WHERE road = ?', road)
}

export function isPausing(db: Db, road: Road): boolean {
  const row = get<{ tries: number; last: string }>(
    db,
    'SELECT tries, last_at AS last FROM backup_tries WHERE road = ?',
    road,
  )
  if (!row || row.tries < 3) return false
  return !isBackupDue(row.last, Math.min(2 ** (row.tries + 1), MOST_MINUTES) / 60)
}
