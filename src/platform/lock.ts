import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const SQLITE_BUSY = 5
/** What nothing refers to any more would be let go with the garbage. */
const held = new Set<DatabaseSync>()

/**
 * Answers how to let go of the lock, or nothing where a running process holds it. It lasts no longer than this process,
 * however that ends. A damaged file keeps nobody out.
 */
export function takeLock(file: string): (() => void) | undefined {
  let lock: DatabaseSync | undefined
  try {
    mkdirSync(dirname(file), { recursive: true })
    lock = new DatabaseSync(file)
    // Of several that come at once, exactly one gets it: an exclusive lock could be refused to each because of the others.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE')
    held.add(lock)
  } catch (error) {
    lock?.close()
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return undefined
    console.error('Quillmart lock:', error)
  }
  return () => {
    if (lock && held.delete(lock)) lock.close()
  }
}
