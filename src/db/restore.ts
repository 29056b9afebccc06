import { renameSync, rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { getDb, setDb } from './connection.ts'
import { copyWhole, flush, temporaryName } from './files.ts'
import { checkFoundationCompatibility, type InstallationIdentity } from './identity.ts'
import { getDatabasePath, openDatabase, removeJournals } from './open.ts'
import { isIntact } from './safetyCopies.ts'
import { hasTable } from './schema.ts'
import { type Db, get, run } from './sql.ts'

const requiredTables = [
  'business_settings',
  'users',
  'products',
  'sales',
  'sale_items',
  'inventory_movements',
  'audit_logs',
]

/** Reads a chosen file without changing anything beside it, also from a read-only disk, where no lock file can stand. */
function openCandidate(file: string): Db {
  const open = (source: string | URL) => {
    const db = new DatabaseSync(source, { readOnly: true, timeout: 5000 })
    try {
      db.exec('PRAGMA trusted_schema = OFF')
      get(db, 'SELECT 1 FROM sqlite_master LIMIT 1')
      return db
    } catch (error) {
      db.close()
      throw error
    }
  }
  try {
    return open(file)
  } catch (error) {
    if ((error as { errcode?: number }).errcode === 26) throw new Error('Selected file is not a valid Quillmart backup')
    const url = pathToFileURL(file)
    url.searchParams.set('immutable', '1')
    return open(url)
  }
}

function checkCandidate(db: Db, expected: InstallationIdentity | undefined): void {
  checkFoundationCompatibility(db)
  if (get(db, 'SELECT 1 FROM pragma_foreign_key_check LIMIT 1'))
    throw new Error('Selected backup has inconsistent linked records')
  if (!isIntact(db)) throw new Error('Selected backup failed SQLite integrity check')
  if (!requiredTables.every((table) => hasTable(db, table)))
    throw new Error('Selected file is not a valid Quillmart backup')
  if (!expected) return
  if (!hasTable(db, 'business_identity') || !hasTable(db, 'mobile_sync_state'))
    throw new Error('This backup predates the V2 installation identity required for a same-device restore')
  const found = get<{ business_id: string; store_id: string; device_id: string; data_epoch: number }>(
    db,
    `SELECT b.business_id, b.store_id, m.local_device_id AS device_id, b.data_epoch
     FROM business_identity b, mobile_sync_state m WHERE b.id = 1 AND m.id = 1`,
  )
  if (
    !found ||
    String(found.business_id) !== expected.businessId ||
    String(found.store_id) !== expected.branchId ||
    String(found.device_id) !== expected.deviceId ||
    (expected.dataEpoch !== undefined && Number(found.data_epoch) !== expected.dataEpoch)
  )
    throw new Error(
      'This backup belongs to a different Quillmart business, branch, device, or data epoch. Use Replacement Device Recovery instead of same-device restore.',
    )
}

/**
 * Replaces the open database by a checked copy of a backup and reopens it. Whatever fails on the way, the business is
 * open again afterwards: either nothing was changed yet, or the old file is put back.
 */
export function restoreDatabaseFromBackup(
  backup: string,
  expected?: InstallationIdentity,
): { safetyBackupPath: string } {
  const path = getDatabasePath()
  const live = getDb()
  const staged = temporaryName(`${path}.restoring`)
  const candidate = openCandidate(backup)
  try {
    try {
      checkCandidate(candidate, expected)
      // From the very handle that passed the checks: rows that stand in the backup's own log come along.
      run(candidate, 'VACUUM INTO ?', staged)
      flush(staged)
    } finally {
      candidate.close()
    }
    takeOver(live)
    return replaceLiveFile(path, live, staged)
  } finally {
    rmSync(staged, { force: true })
  }
}

/** Leaving the write-ahead log works only for a file's single user, and folds the log into the file. */
function takeOver(live: Db): void {
  let mode: unknown
  try {
    mode = get<{ journal_mode: string }>(live, 'PRAGMA journal_mode = DELETE')?.journal_mode
  } catch {
    mode = undefined
  }
  if (mode === 'delete') return
  live.exec('PRAGMA journal_mode = WAL')
  throw new Error('Another program is using the business database. Close it and try again.')
}

function replaceLiveFile(path: string, live: Db, staged: string): { safetyBackupPath: string } {
  const safetyBackupPath = `${path}.before-restore-${Date.now()}`
  let replaced = false
  live.close()
  setDb(undefined)
  try {
    copyWhole(path, safetyBackupPath)
    removeJournals(path)
    renameSync(staged, path)
    replaced = true
    setDb(openDatabase(path))
  } catch (error) {
    if (replaced) {
      removeJournals(path)
      copyWhole(safetyBackupPath, path)
    }
    setDb(openDatabase(path))
    throw error
  }
  return { safetyBackupPath }
}
