import { getDb } from './connection.ts'
import type { Db } from './sql.ts'

/** How long nobody has asked for anything, in milliseconds. */
const QUIET = 1000

let timer: NodeJS.Timeout | undefined

/**
 * SQLite commits into a log and now and then copies that into the database, by itself within the commit that fills the
 * log: every seventh sale would take four times as long, and on a slow disk a second. So it is done when nobody waits.
 * Only a log that grows without a pause is still copied within a commit (wal_autocheckpoint).
 */
export function checkpointWhenQuiet(): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    try {
      getDb().exec('PRAGMA wal_checkpoint(PASSIVE)')
    } catch (error) {
      console.error('Quillmart checkpoint:', error)
    }
  }, QUIET)
  timer.unref()
}

/** In milliseconds. A shorter reading lets only a few sales gather in the log. */
export const LONG_READING = 1000

/**
 * What was sold during a long reading can't leave the log before that ends, and the next sale would wait while all of it
 * is copied. Called in another thread, right at that end, it holds up nobody.
 */
export function copyLog(db: Db): void {
  try {
    if (db.isTransaction) db.exec('COMMIT')
    // The slow part is the flush, and SQLite flushes only after a pass during which nothing more was committed.
    for (let pass = 0; pass < 3; pass++) db.exec('PRAGMA wal_checkpoint(PASSIVE)')
  } catch (error) {
    console.error('Quillmart checkpoint:', error)
  }
}
