import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { getDb } from '../../db/connection.ts'
import { copyDatabaseTo } from '../../db/copy.ts'
import { openForReading, temporaryName } from '../../db/files.ts'
import { holdDatabase } from '../../db/hold.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import { removeSteadily } from '../../db/largeFiles.ts'
import { getDatabasePath } from '../../db/open.ts'
import { hasTable } from '../../db/schema.ts'
import { type Db, value } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { platform } from '../../platform/platform.ts'
import type { Session } from '../../shared/session.ts'
import { pack, type Sealed, sha256AtOnce, unpack } from './container.ts'
import { ensureBackupKey } from './keys.ts'
import { restoreBusiness, userAfterRestore } from './restore.ts'
import { auditContinuity, continuityRow, ensureContinuityVaultId, requireExportedKey } from './state.ts'

export const CHANGED_DURING_SNAPSHOT = 'Business identity changed while the protected snapshot was being created'

/**
 * The name of a file that goes with the block that uses it. It lies beside the database and begins with its name, so
 * that a later start sweeps what a killed process left. A file that can't be removed now goes then too.
 */
export function scratchFile(purpose: string): { readonly file: string } & Disposable & AsyncDisposable {
  const file = temporaryName(`${getDatabasePath()}.${purpose}-${randomUUID()}`)
  return {
    file,
    [Symbol.asyncDispose]: () => removeSteadily(file).catch(() => {}),
    [Symbol.dispose]() {
      try {
        rmSync(file, { force: true })
      } catch {
        // The work that used it has ended as it has.
      }
    },
  }
}

/** A sealed copy of the business. Take it with `await using`: its file is as large as the database. */
export interface EncryptedSnapshot extends Sealed, AsyncDisposable {
  readonly file: string
}

/** How far the other devices' changes had arrived in a database. */
function checkpointOf(db: Db): string {
  return asText(value(db, 'SELECT cursor FROM v2_sync_cursor WHERE id = 1')) || '0'
}

function positionOf(plainFile: string): { checkpointPosition: string; dataEpoch: number | null } {
  using copy = openForReading(plainFile)
  const checkpointPosition = checkpointOf(copy)
  if (!/^\d+$/.test(checkpointPosition)) throw new Error('Snapshot contains an invalid V2 recovery checkpoint')
  const epoch = Number(value(copy, 'SELECT data_epoch FROM business_identity WHERE id = 1'))
  return { checkpointPosition, dataEpoch: Number.isInteger(epoch) && epoch > 0 ? epoch : null }
}

/** Asks first whether the server is there, while a failure costs nothing yet. Once it is, `begin` may still refuse. */
export async function createEncryptedSnapshot(
  db: Db,
  assertReachable: () => Promise<void>,
  begin: () => void,
): Promise<EncryptedSnapshot> {
  const vaultId = ensureContinuityVaultId(db)
  requireExportedKey(db, 'Export the recovery key to separate media before creating the first off-device backup')
  // Before any wait: this is the key that was just seen to be exported.
  const key = ensureBackupKey()
  const isSame = holdDatabase(db)
  await assertReachable()
  if (!isSame()) throw new Error(CHANGED_DURING_SNAPSHOT)
  begin()

  await using plain = scratchFile('copy')
  await copyDatabaseTo(plain.file)
  // An emptied business must not become the newest backup of the one that was here.
  if (!isSame()) throw new Error(CHANGED_DURING_SNAPSHOT)
  const facts = { appVersion: platform().version, vaultId, ...positionOf(plain.file) }
  const container = scratchFile('sealed')
  try {
    return { ...container, ...(await pack(plain.file, container.file, key, facts)) }
  } catch (error) {
    await container[Symbol.asyncDispose]()
    throw error
  }
}

/** What the caller knows of a downloaded container. */
export interface RestoreSource {
  readonly provider: 'velkor-v2' | 'tessaran'
  readonly backupId: string
  readonly expectedCipherSha256?: string
  /** None where a new computer takes the place of a lost one. */
  readonly expectedIdentity?: InstallationIdentity
}

export interface ContinuityRestoreResult {
  readonly canceled: false
  readonly backupId: string
  readonly sourceCreatedAt: string
  readonly checkpointPosition: string | null
  readonly safetyBackupPath: string
}

function holdsCheckpoint(plainFile: string, checkpoint: string): boolean {
  using copy = openForReading(plainFile)
  copy.exec('PRAGMA trusted_schema = OFF')
  return hasTable(copy, 'v2_sync_cursor') && checkpointOf(copy) === checkpoint
}

/**
 * Puts a container's database in the place of the business and ends every session; call it inside `withFileAlone`. It
 * never waits, so that the caller can finish its own work on the new database before anything else runs.
 */
export function restoreEncryptedSnapshot(
  session: Session | undefined,
  container: string,
  { provider, backupId, expectedCipherSha256, expectedIdentity }: RestoreSource,
): ContinuityRestoreResult {
  if (expectedCipherSha256 && expectedCipherSha256 !== sha256AtOnce(container))
    throw new Error('Downloaded backup checksum failed')
  using plain = scratchFile('opened')
  const header = unpack(container, plain.file, ensureBackupKey(), continuityRow(getDb())?.vault_id.trim() ?? '')
  const sourceCreatedAt = asText(header.sourceCreatedAt)
  const checkpointPosition = asText(header.checkpointPosition) || null
  if (checkpointPosition && !holdsCheckpoint(plain.file, checkpointPosition))
    throw new Error('Backup checkpoint does not match the protected SQLite snapshot')

  const details = { provider, backupId, sourceCreatedAt, checkpointPosition }
  auditContinuity(getDb(), session?.userId ?? null, 'CONTINUITY_RESTORE_REQUESTED', details)
  const { safetyBackupPath } = restoreBusiness(plain.file, expectedIdentity)
  auditContinuity(getDb(), userAfterRestore(getDb(), session), 'CONTINUITY_RESTORE_COMPLETED', details)
  return { canceled: false, backupId, sourceCreatedAt, checkpointPosition, safetyBackupPath }
}
