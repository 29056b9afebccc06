import { copyFileSync, existsSync, linkSync, rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { getDb, setDb } from './connection.ts'
import { copyWhole, flush, moveIntoPlace, openForReading, removeJournals, temporaryName } from './files.ts'
import { checkFoundationCompatibility, type InstallationIdentity, readIdentity } from './identity.ts'
import { DATABASE_IN_USE, getDatabasePath, inOwnersWords, openAsWorkspace } from './open.ts'
import { isIntact } from './safetyCopies.ts'
import { hasTable } from './schema.ts'
import { type Db, get, run, value } from './sql.ts'

const requiredTables = [
  'business_settings',
  'users',
  'products',
  'sales',
  'sale_items',
  'inventory_movements',
  'audit_logs',
]

/** Whose backup it must be. Without a data epoch, one from before or after a business reset will do, too. */
export type ExpectedIdentity = Omit<InstallationIdentity, 'dataEpoch'> & { readonly dataEpoch?: number }

const notABackup = 'Selected file is not a valid Quillmart backup'
const damaged = 'Selected backup failed SQLite integrity check'

function readable(db: Db): Db {
  try {
    db.exec('PRAGMA trusted_schema = OFF')
    get(db, 'SELECT 1 FROM sqlite_master LIMIT 1')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/**
 * Opens a chosen file. What a log beside it holds belongs to it: where that can't be used in its place (a change left
 * half written, a read-only disk), a copy of both is opened, so that the backup itself stays as it is.
 */
function openCandidate(file: string, copy: string): Db {
  try {
    return readable(openForReading(file))
  } catch (error) {
    const logs = ['-wal', '-journal'].filter((suffix) => existsSync(file + suffix))
    if (logs.length === 0) throw error
    for (const suffix of ['', ...logs]) copyFileSync(file + suffix, copy + suffix)
    return readable(new DatabaseSync(copy))
  }
}

function checkCandidate(db: Db, expected: ExpectedIdentity | undefined): void {
  checkFoundationCompatibility(db)
  if (get(db, 'SELECT 1 FROM pragma_foreign_key_check LIMIT 1'))
    throw new Error('Selected backup has inconsistent linked records')
  if (!isIntact(db)) throw new Error(damaged)
  if (!requiredTables.every((table) => hasTable(db, table))) throw new Error(notABackup)
  if (!expected) return
  if (!hasTable(db, 'business_identity') || !hasTable(db, 'mobile_sync_state'))
    throw new Error('This backup predates the V2 installation identity required for a same-device restore')
  const found = readIdentity(db)
  if (
    found?.businessId !== expected.businessId ||
    found.branchId !== expected.branchId ||
    found.deviceId !== expected.deviceId ||
    found.dataEpoch !== (expected.dataEpoch ?? found.dataEpoch)
  )
    throw new Error(
      'This backup belongs to a different Quillmart business, branch, device, or data epoch. Use Replacement Device Recovery instead of same-device restore.',
    )
}

/** SQLite stumbles over a broken file wherever the damage lies: the user is told the same each time. */
function inPlainWords(error: unknown): unknown {
  const code = Number((error as { errcode?: number }).errcode) & 0xff
  return code === 11 ? new Error(damaged) : code === 26 ? new Error(notABackup) : error
}

/** Refuses a file that holds no whole business. It must have no log beside it. */
export function assertBackup(file: string): void {
  try {
    using candidate = readable(openForReading(file))
    checkCandidate(candidate, undefined)
  } catch (error) {
    throw inPlainWords(error)
  }
}

/** Writes what the backup holds to a new file, from the very handle that passed the checks. */
function stage(backup: string, copy: string, staged: string, check: (candidate: Db) => void): void {
  let candidate: Db | undefined
  try {
    candidate = openCandidate(backup, copy)
    check(candidate)
    run(candidate, 'VACUUM INTO ?', staged)
  } catch (error) {
    throw inPlainWords(error)
  } finally {
    candidate?.close()
  }
}

function bringUpToDate(staged: string): void {
  using next = openAsWorkspace(staged)
  // Only the file moves. Closing folds the log into it too, but on a full disk would fail without a word.
  next.exec('PRAGMA wal_checkpoint(TRUNCATE)')
}

/**
 * Asked before the long work too, such as a download: whoever has a second window open should hear of it at once. Call it
 * inside `withFileAlone`.
 */
export function refuseSecondWindow(): void {
  const live = getDb()
  takeOver(live)
  letGo(live)
}

/**
 * Replaces the open database by a checked copy of a backup and reopens it. The new file takes the old one's place only
 * when it is complete, up to date and known to open: whatever fails and whenever the process is killed, the business is
 * there afterwards. All that takes long happens before the business closes: a second copy of the application that starts
 * meanwhile must not sell into the file that goes.
 */
export function restoreDatabaseFromBackup(
  backup: string,
  expected?: ExpectedIdentity,
  checkFurther?: (candidate: Db) => void,
): { safetyBackupPath: string } {
  const path = getDatabasePath()
  const live = getDb()
  const copy = temporaryName(`${path}.chosen`)
  const staged = temporaryName(`${path}.restoring`)
  refuseSecondWindow()
  try {
    stage(backup, copy, staged, (candidate) => {
      checkCandidate(candidate, expected)
      checkFurther?.(candidate)
    })
    bringUpToDate(staged)
    flush(staged)
    takeOver(live)
    return { safetyBackupPath: replaceLiveFile(path, live, staged) }
  } finally {
    discard(copy, staged)
  }
}

/** Never fails, which would hide how the work itself ended. What a virus scanner holds open goes at a later start. */
function discard(...files: string[]): void {
  for (const file of files) {
    try {
      rmSync(file, { force: true })
      removeJournals(file)
    } catch {}
  }
}

/**
 * Locks everybody else out. Leaving the write-ahead log works only for a file's single user, and folds the log into the
 * file; who comes between the two steps brings the log back.
 */
function takeOver(live: Db): void {
  try {
    live.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE')
    if (value(live, 'PRAGMA journal_mode') !== 'delete') throw new Error(DATABASE_IN_USE)
  } catch (error) {
    letGo(live)
    throw inOwnersWords(error)
  }
}

function letGo(live: Db): void {
  if (live.isTransaction) live.exec('ROLLBACK')
  live.exec('PRAGMA journal_mode = WAL')
}

/** A second name takes neither time nor room. Where the disk gives none, a copy must do. */
function keepAside(path: string, live: Db, safetyBackupPath: string): void {
  try {
    linkSync(path, safetyBackupPath)
  } catch {
    copyWhole(path, safetyBackupPath)
    if (!live.isOpen) return
    // Linux and macOS let go of the lock as soon as the copied file is closed.
    live.exec('ROLLBACK')
    takeOver(live)
  }
}

/**
 * The lock is held until the new file is in place. Who waited for it has the old one, and can't write there: SQLite sees
 * that its file has moved. Windows replaces no open file, and so refuses where somebody has opened it meanwhile.
 */
function replaceLiveFile(path: string, live: Db, staged: string): string {
  const safetyBackupPath = `${path}.before-restore-${Date.now()}`
  const close = () => {
    live.close()
    setDb(undefined)
  }
  const reopen = () => setDb(openAsWorkspace(path))
  try {
    removeJournals(path)
    if (process.platform === 'win32') close()
    keepAside(path, live, safetyBackupPath)
    moveIntoPlace(staged, path)
  } catch (error) {
    // On a full disk the business goes on only once these two have made room.
    discard(staged, safetyBackupPath)
    if (live.isOpen) letGo(live)
    else reopen()
    throw error
  }
  if (live.isOpen) close()
  try {
    reopen()
  } catch (error) {
    removeJournals(path)
    moveIntoPlace(safetyBackupPath, path)
    reopen()
    throw error
  }
  return safetyBackupPath
}
