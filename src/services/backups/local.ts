import { mkdirSync, mkdtempSync, readdirSync, rmdirSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join, win32 } from 'node:path'
import { verifyCurrentOwner } from '../../auth/approval.ts'
import { now, sqlTime } from '../../db/clock.ts'
import { copyDatabaseTo, withFileAlone } from '../../db/copy.ts'
import { removeUnfinished } from '../../db/files.ts'
import { holdDatabase } from '../../db/hold.ts'
import { sameDeviceRestoreIdentity, wasEverConnected } from '../../db/identity.ts'
import { type Db, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { backupRetentions } from '../../shared/choices.ts'
import { type Page, type PageInput, readPage } from '../../shared/paging.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { CHANGED_BEFORE_RESTORE, restoreBusiness } from './restore.ts'

interface LocalBackupFile {
  readonly name: string
  readonly path: string
  readonly sizeBytes: number
  readonly modifiedAt: string
}

/** Beside the rows that the search finds, the figures of the whole folder. */
interface LocalBackupPage extends Page<LocalBackupFile> {
  readonly totalBytes: number
  readonly latestAt: string
  readonly retention: number
  readonly folder: string
}

const PREFIX = 'Quillmart_Backup_'
const backupName = new RegExp(`^${PREFIX}.*\\.db$`, 'i')
const FEWEST_KEPT = 15
const pageSizes = [10, 20, 50, 100]

/**
 * Copies of all businesses of this user lie in one folder, among the documents. While those are out of reach, it is one in
 * the data folder. What lies in either is listed, and counted, together.
 */
function backupFolders(): [usual: string, other: string] {
  const { documents, dataRoot } = platform().folders
  const within = (parent: string) => join(parent, 'Quillmart Backups')
  return [within(documents), within(dataRoot)]
}

/** Its drive may be gone, or Windows guards it against programs that it doesn't know: of that only a write tells. */
function isWritable(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    rmdirSync(mkdtempSync(join(folder, 'trial-')))
    return true
  } catch {
    return false
  }
}

function localBackupDir(): string {
  const [usual, other] = backupFolders()
  return isWritable(usual) || !isWritable(other) ? usual : other
}

function filesIn(folder: string): LocalBackupFile[] {
  let names: string[] = []
  try {
    names = readdirSync(folder)
  } catch {
    // Out of reach, or never needed.
  }
  return names.flatMap((name) => {
    const path = join(folder, name)
    const file = backupName.test(name) ? statSync(path, { throwIfNoEntry: false }) : undefined
    return file?.isFile() ? [{ name, path, sizeBytes: file.size, modifiedAt: file.mtime.toISOString() }] : []
  })
}

/** Newest first. */
function localBackupFiles(): LocalBackupFile[] {
  const files = backupFolders().flatMap(filesIn)
  return files.sort((a, b) => b.modifiedAt.localeCompare(a.modifiedAt) || b.name.localeCompare(a.name))
}

function localBackupRetention(db: Db): number {
  return Number(value(db, 'SELECT local_backup_retention FROM online_services WHERE id = 1')) || 30
}

/** The copy just made counts as the newest: by a clock that has fallen back it would be the first to go. */
async function prune(retention: number, justMade?: string): Promise<void> {
  const others = localBackupFiles().filter(({ path }) => path !== justMade)
  const room = Math.max(FEWEST_KEPT, retention) - (justMade ? 1 : 0)
  // A file that another program holds open goes the next time.
  for (const { path } of others.slice(room)) await rm(path).catch(() => {})
}

/** Answers the path of the copy once it is whole. */
export async function createDatabaseBackup(
  db: Db,
  user: number,
  reason: 'manual' | 'prepare-for-live-use',
): Promise<string> {
  const folder = localBackupDir()
  const name = `${PREFIX}${now().toISOString().slice(0, 23).replace('T', '_').replaceAll(':', '-')}.db`
  const target = join(folder, name)
  const retention = localBackupRetention(db)
  const isSame = holdDatabase(db)
  removeUnfinished(folder, PREFIX)
  await copyDatabaseTo(target)
  // Before older ones go: the program's end waits for the copy alone.
  if (isSame())
    audit(db, { user, action: 'BACKUP_CREATED', type: 'database', id: name, details: { target, reason, retention } })
  await prune(retention, target)
  return target
}

function listBackups({ db }: Request, input: Untrusted<PageInput>): LocalBackupPage {
  const asked = asNumber(input.pageSize)
  const { search, page, pageSize, offset } = readPage({ ...input, pageSize: pageSizes.includes(asked) ? asked : 20 })
  const files = localBackupFiles()
  const found = files.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()))
  return {
    rows: found.slice(offset, offset + pageSize),
    total: found.length,
    page,
    pageSize,
    totalBytes: sumOf(files, ({ sizeBytes }) => sizeBytes),
    latestAt: files[0]?.modifiedAt ?? '',
    retention: localBackupRetention(db),
    folder: localBackupDir(),
  }
}

async function setRetention({ db, session }: Request, input: Untrusted<{ retention: number }>) {
  const retention = asNumber(input.retention)
  if (!backupRetentions.includes(retention)) throw new Error('Invalid local backup retention')
  tx(db, () => {
    update(db, 'online_services', 1, { local_backup_retention: retention, updated_at: sqlTime() })
    const user = session.userId
    audit(db, { user, action: 'LOCAL_BACKUP_RETENTION_UPDATED', type: 'database', details: { retention } })
  })
  await prune(retention)
  return { retention }
}

interface Selection {
  readonly name: string
  readonly password: string
}

/** Only a name counts: no folder that comes with it, in either system's spelling. */
function selectedBackup(selected: unknown): LocalBackupFile {
  const name = win32.basename(asText(selected))
  if (!backupName.test(name)) throw new Error('Invalid backup selection')
  const file = localBackupFiles().find((file) => file.name === name)
  if (!file) throw new Error('Backup file no longer exists')
  return file
}

async function deleteBackup({ db, session }: Request, input: Untrusted<Selection>): Promise<{ ok: true }> {
  verifyCurrentOwner(db, session.userId, input.password)
  const { name, path } = selectedBackup(input.name)
  const isSame = holdDatabase(db)
  await rm(path)
  if (isSame()) audit(db, { user: session.userId, action: 'BACKUP_DELETED', type: 'database', id: name })
  return { ok: true }
}

interface LocalRestore {
  readonly canceled: false
  readonly restoredFrom: string
  readonly safetyBackupPath: string
}

function restoreCopy({ db, session }: Request, file: string): LocalRestore {
  audit(db, { user: session.userId, action: 'RESTORE_REQUESTED', type: 'database', id: basename(file) })
  const own = sameDeviceRestoreIdentity()
  // Where no other device has to agree, the copy from before a reset is the way to undo it.
  const expected = wasEverConnected(db) ? own : { ...own, dataEpoch: undefined }
  return { canceled: false, restoredFrom: file, ...restoreBusiness(file, expected) }
}

function restoreListed(request: Request, input: Untrusted<Selection>): Promise<LocalRestore> {
  verifyCurrentOwner(request.db, request.session.userId, input.password)
  const again = request.hold(CHANGED_BEFORE_RESTORE)
  return withFileAlone(() => {
    again()
    return restoreCopy(request, selectedBackup(input.name).path)
  })
}

async function restoreChosen(
  request: Request,
  input: Untrusted<{ password: string }>,
): Promise<LocalRestore | { readonly canceled: true }> {
  verifyCurrentOwner(request.db, request.session.userId, input.password)
  const again = request.hold(CHANGED_BEFORE_RESTORE)
  const types = [{ name: 'Quillmart database backup', extensions: ['db'] }]
  const file = await platform().chooseFile({ types, folder: localBackupDir() })
  if (!file) return { canceled: true }
  return withFileAlone(() => {
    again()
    return restoreCopy(request, file)
  })
}

async function openFolder(): Promise<{ path: string }> {
  const path = localBackupDir()
  await platform().openFolder(path)
  return { path }
}

const owner = { roles: ['owner'] } as const

export const backup = {
  create: operation(owner, async ({ db, session }) => ({
    path: await createDatabaseBackup(db, session.userId, 'manual'),
  })),
  list: operation(owner, listBackups),
  setRetention: operation(owner, setRetention),
  delete: operation(owner, deleteBackup),
  restoreFile: operation(owner, restoreListed),
  restore: operation(owner, restoreChosen),
  openFolder: operation(owner, openFolder),
}
