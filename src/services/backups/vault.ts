/*
 * Sends sealed copies of the business to a vault server, lists them and puts one back. Manual and
 * scheduled backups meet in `cloudBackupNow`, which stamps the attempt, uploads, and writes the
 * outcome to the continuity row and the audit log. A restore downloads into a scratch file first
 * and swaps the database only afterwards, inside `withFileAlone`. `currentVault` picks the server
 * anew for each operation, and what differs between servers is reached through the fields of the
 * `Vault` it returns.
 */
import { verifyCurrentOwner } from '../../auth/approval.ts'
import { sqlTime } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { withFileAlone } from '../../db/copy.ts'
import { holdDatabase } from '../../db/hold.ts'
import { refuseSecondWindow } from '../../db/restore.ts'
import { type Db, tx } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import type { Job } from '../../gateway/scheduler.ts'
import { assertReachable } from '../../platform/https.ts'
import { isFault } from '../../platform/log.ts'
import { importEnrollment } from './enrollment.ts'
import { exportRecoveryKey, importRecoveryKey } from './recoveryKey.ts'
import { CHANGED_BEFORE_RESTORE, userAfterRestore } from './restore.ts'
import { countTry, forgetTries, isPausing } from './retries.ts'
import {
  type ContinuityRestoreResult,
  createEncryptedSnapshot,
  restoreEncryptedSnapshot,
  scratchFile,
} from './snapshots.ts'
import {
  auditContinuity,
  continuityConfig,
  continuityRow,
  continuityStatus,
  isBackupDue,
  setContinuityPolicy,
  updateContinuity,
} from './state.ts'
import {
  askVault,
  type CloudBackupList,
  callVault,
  currentVault,
  isThisComputer,
  stampAttempt,
  type Vault,
} from './vaultServers.ts'

async function upload(db: Db, vault: Vault): Promise<{ answer: Untrusted; details: object }> {
  // The callbacks run in this order, before the copy is made: an unreachable server adds nothing
  // to the count of tries, while a failure in copying, sealing or sending does.
  await using snapshot = await createEncryptedSnapshot(
    db,
    () => assertReachable(vault.address, vault.timeLimit),
    () => countTry(db, 'vault'),
  )
  const { file, cipherSha256, sizeBytes } = snapshot
  // Base64url keeps the JSON within the characters that a header may carry. Building the metadata
  // can still refuse the snapshot, and then nothing has been sent.
  const metadata = Buffer.from(JSON.stringify(vault.upload.metadata(snapshot))).toString('base64url')
  const headers = { 'content-type': 'application/octet-stream', [vault.upload.header]: metadata }
  const answer = await askVault(vault, '/backups', { method: 'POST', headers, sendFile: file })
  return { answer, details: { cipherSha256, sizeBytes, ...vault.upload.details(answer, snapshot) } }
}

/** The outcome is written only into the business that the upload began with; the caller learns it either way. */
async function cloudBackupNow(db: Db, user: number | null, reason: 'manual' | 'automatic'): Promise<object> {
  const vault = currentVault(db)
  // Thrown before the attempt is stamped, so a refusal here leaves the row as it was. The switch
  // in the row counts for the connected vault too, though that one is always configured.
  if (!vault.configured || !continuityRow(db)?.enabled) throw new Error('Business Continuity is not enabled')
  const isSame = holdDatabase(db)
  const record = (outcome: () => void) => isSame() && tx(db, outcome)
  // Also clears the last error, so an old message doesn't stand beside a running upload.
  stampAttempt(db)
  try {
    const { answer, details } = await upload(db, vault)
    // One transaction: the new success time, the end of any pause and the audit entry are stored
    // together or not at all.
    record(() => {
      updateContinuity(db, { last_success_at: sqlTime(), last_error: null })
      forgetTries(db, 'vault')
      auditContinuity(db, user, vault.upload.succeeded, { reason, ...details })
    })
    return vault.upload.result(answer)
  } catch (failure) {
    const error = (failure as Error).message
    record(() => {
      stampAttempt(db, error)
      auditContinuity(db, user, vault.upload.failed, { reason, error })
    })
    // Passed on so that a manual caller sees it and `checkVault` can log it. The try stays
    // counted.
    throw failure
  }
}

async function listCloudBackups({ db }: Request): Promise<CloudBackupList> {
  const vault = currentVault(db)
  // Without a configured vault the answer is an empty list, where `callVault` would throw.
  return vault.configured ? vault.list(await askVault(vault, '/backups')) : { backups: [], retentionCount: 0 }
}

async function restoreCloudBackup(
  { db, session, hold }: Request,
  input: Untrusted<{ backupId: string; password: string }>,
): Promise<ContinuityRestoreResult> {
  verifyCurrentOwner(db, session.userId, input.password)
  const vault = currentVault(db)
  const backupId = asText(input.backupId).trim()
  // The id becomes part of the download path, so its whole form is checked first.
  if (!vault.restore.idForm.test(backupId)) throw new Error(vault.restore.invalidId)
  const again = hold(CHANGED_BEFORE_RESTORE)
  vault.restore.begun?.(db)
  // Done once before the download too, so that a refusal comes before the long wait and not after
  // it.
  await withFileAlone(refuseSecondWindow)
  await using download = scratchFile('download')
  const { headers } = await callVault(vault, `/backups/${backupId}/download`, { saveTo: download.file })

  // The `await` matters: without it the downloaded file would be disposed of while the restore may
  // still need it.
  return await withFileAlone(() => {
    again()
    // Read before the swap, since the restored database brings its own row.
    const before = continuityRow(db)
    const result = restoreEncryptedSnapshot(session, download.file, {
      provider: vault.provider,
      backupId,
      expectedCipherSha256: asText(headers['x-quillmart-cipher-sha256']),
      expectedIdentity: vault.restore.identity(db),
    })
    // Fetched again because `db` was opened on the database that has just been replaced.
    const restored = getDb()
    vault.restore.done(restored, { backupId, user: userAfterRestore(restored, session), before })
    return result
  })
}

/** Answers whether it uploaded. */
async function uploadWhenDue(db: Db): Promise<boolean> {
  const { enabled, autoBackup, recoveryKeyReady, intervalHours, lastSuccessAt, lastError } = continuityConfig(db)
  // A key that was never exported passes here. The snapshot then refuses, which puts the request
  // to export it into the last error without counting a try.
  if (!enabled || !autoBackup || !recoveryKeyReady) return false
  const vault = currentVault(db)
  if (!vault.configured) return false
  // Such a vault serves a trial and is seldom running: its absence is nothing to alarm the owner with.
  if (vault.provider === 'tessaran' && isThisComputer(vault.address)) {
    if (lastError) updateContinuity(db, { last_error: null })
    return false
  }
  // Due is measured from the last success, so after a failure only the pause holds back the next
  // check. After five tries it is 2^6 = 64 minutes: checks 30 and 60 minutes later still skip.
  if (!isBackupDue(lastSuccessAt, intervalHours) || isPausing(db, 'vault')) return false
  await cloudBackupNow(db, null, 'automatic')
  return true
}

/** A week without a network is one line in the log. */
let lastLogged: string | undefined = ''

async function checkVault(): Promise<void> {
  try {
    // Only a real upload resets this. A check skipped during a pause leaves it, so the same
    // failure afterwards isn't logged again.
    if (await uploadWhenDue(getDb())) lastLogged = ''
  } catch (error) {
    const { code, address, port, message, stack } = error as Error & { code?: string; address?: string; port?: number }
    const detail = code === 'ECONNREFUSED' ? `${code} ${address}:${port}` : isFault(error) ? stack : message
    if (detail === lastLogged) return
    lastLogged = detail
    console.warn(
      `Orvanta Business Continuity automatic backup unavailable: ${detail}. Local POS remains available; the scheduler will retry.`,
    )
  }
}

export const continuityJob: Job = {
  name: 'continuity',
  label: 'Quillmart continuity scheduler',
  first: 15_000,
  every: 30 * 60_000,
  run: checkVault,
}

const owner = { roles: ['owner'] } as const

/**
 * The owner role is demanded here and not in `cloudBackupNow`, which the scheduled job calls
 * without a user.
 */
export const continuity = {
  status: operation(owner, ({ db }) => continuityStatus(db)),
  importEnrollment: operation(owner, importEnrollment),
  exportRecoveryKey: operation(owner, exportRecoveryKey),
  importRecoveryKey: operation(owner, importRecoveryKey),
  setPolicy: operation(owner, setContinuityPolicy),
  backupNow: operation(owner, ({ db, session }) => cloudBackupNow(db, session.userId, 'manual')),
  listBackups: operation(owner, listCloudBackups),
  restore: operation(owner, restoreCloudBackup),
}
