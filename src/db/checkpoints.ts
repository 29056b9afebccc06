import { getDb } from './connection.ts'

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
