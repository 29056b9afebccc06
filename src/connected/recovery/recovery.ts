/** A new computer takes the place of a lost one: claim, restore, adopt, catch up, complete. Each step can be resumed. */
import { verifyCurrentOwner } from '../../auth/approval.ts'
import { hasSharedStaffMarker } from '../../auth/managed/marker.ts'
import { now, sqlTime } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { withFileAlone } from '../../db/copy.ts'
import { isSameIdentity } from '../../db/identity.ts'
import { refuseSecondWindow, restoreDatabaseFromBackup } from '../../db/restore.ts'
import { insert } from '../../db/sql.ts'
import { asText, isRecord, jsonRecord } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { DOMAIN_CONTRACT_REVISION, SUPPORTED_EVENT_TYPES_V9 } from '../../journal/events.ts'
import { identity } from '../../journal/outbox.ts'
import { request as httpRequest } from '../../platform/https.ts'
import { platform } from '../../platform/platform.ts'
import { CHANGED_BEFORE_RESTORE } from '../../services/backups/restore.ts'
import { restoreEncryptedSnapshot, scratchFile } from '../../services/backups/snapshots.ts'
import type { AuditAction } from '../../shared/auditActions.ts'
import { connectedAccessV201 } from '../../sync/credential.ts'
import { syncNowV201 } from '../../sync/pass.ts'
import { pauseSyncForRecoveryV201, resumeSyncAfterRecoveryV201 } from '../../sync/recoveryPause.ts'
import { normalizeSyncServerUrl } from '../../sync/serverUrl.ts'
import { request } from '../../sync/transport.ts'
import { identityIn } from '../enrolment/adoption.ts'
import { adoptRecoveredIdentityV201, recoveryConvergenceV201 } from './adoption.ts'
import {
  claimedSession,
  clearSession,
  desktopRecoveryStatusV24,
  isPosition,
  NO_PROTECTED_STORAGE,
  type RecoverySession,
  readSession,
  writeSession,
} from './session.ts'

/**
 * Both the address given with a claim and the one read back from the session before a download
 * pass through normalizeSyncServerUrl with these texts.
 */
const addressRefusals = {
  invalid: 'Orvanta Sync recovery server URL is invalid',
  packaged: 'Packaged Orvanta rejects plaintext recovery endpoints',
  plain: 'Orvanta Sync recovery requires HTTPS',
  distant: 'Development HTTP recovery is restricted to loopback/private test endpoints',
}

/**
 * A whole RecoverySession can be passed as `to`. The claim passes an address alone, because the
 * device token comes only with its answer. A refusal is thrown with the server's own error text,
 * or, where that is empty, with the status, such as recovery_http_503.
 */
async function jsonRequest(to: { serverUrl: string; deviceToken?: string }, path: string, body?: object) {
  const answer = await request({ serverUrl: to.serverUrl, token: to.deviceToken }, path, { body, timeLimit: 30_000 })
  if (!answer.ok) throw new Error(answer.error || `recovery_http_${answer.status}`)
  return answer.body
}

/** Into whichever database is open, in nobody's name and without a notice. It never stops the recovery. */
function localAudit(action: AuditAction, { recoveryId }: RecoverySession, details: object): void {
  try {
    insert(getDb(), 'audit_logs', {
      action,
      entity_type: 'v2_recovery',
      entity_id: 'replacement',
      details: JSON.stringify({ recoveryId, ...details }),
      created_at: sqlTime(),
    })
  } catch {
    // The session file tells how far it has come.
  }
}

/** A grant can be claimed once: it must not be spent where the recovery could never end. */
function assertFitForRecovery(): void {
  if (!platform().protectedStorage.available()) throw new Error(NO_PROTECTED_STORAGE)
  if (hasSharedStaffMarker())
    throw new Error(
      'This workspace already has shared staff access, so recovery needs a new workspace. Start another business on this computer and recover there.',
    )
}

interface ClaimInput {
  readonly serverUrl: string
  readonly claimToken: string
  readonly deviceName?: string
}

async function claimGrant(input: Untrusted<ClaimInput>): Promise<void> {
  const serverUrl = normalizeSyncServerUrl(input.serverUrl, addressRefusals)
  const claimToken = asText(input.claimToken).trim()
  // A grant of 39 characters is refused and one of 40 goes on. Like the address check and the
  // fitness check, this comes before the request, so a mistyped grant costs no call.
  if (claimToken.length < 40) throw new Error('Recovery grant is incomplete')
  assertFitForRecovery()
  const answer = await jsonRequest({ serverUrl }, '/recovery/claim', {
    claim_token: claimToken,
    name: asText(input.deviceName).slice(0, 120) || 'Replacement Shop Laptop',
    platform: 'windows',
    app_version: platform().version,
    protocol_version: 2,
    schema_version: 2,
    domain_contract_revision: DOMAIN_CONTRACT_REVISION,
    supported_event_types: SUPPORTED_EVENT_TYPES_V9,
  })
  // claimedSession throws on an incomplete answer, so a partial session never reaches the file.
  // Once written, the file holds the device token and the backup's path, and a later resume needs
  // no grant.
  const session = writeSession(claimedSession(serverUrl, answer))
  const { backupId, branchId, dataEpoch } = session
  localAudit('V2_RECOVERY_GRANT_CLAIMED', session, { backupId, branchId, dataEpoch })
}

/** Answers the checksum that the file should have, if anybody has named one. */
async function download(session: RecoverySession, saveTo: string): Promise<string> {
  const { serverUrl, backupDownloadPath, deviceToken, cipherSha256 } = session
  // The body goes straight into the scratch file, which is why this doesn't use jsonRequest. The
  // path was matched against a fixed pattern when the session was claimed.
  const { ok, status, headers, body } = await httpRequest(
    normalizeSyncServerUrl(serverUrl, addressRefusals) + backupDownloadPath,
    {
      headers: { Authorization: `Bearer ${deviceToken}`, Accept: 'application/octet-stream' },
      saveTo,
      timeLimit: 60_000,
    },
  )
  if (!ok) throw new Error(asText(jsonRecord(body)?.error) || `backup_download_http_${status}`)
  // The header of this download wins over the checksum noted at the claim. Nothing is compared
  // here: the value goes on to restoreEncryptedSnapshot.
  return asText(headers['x-quillmart-cipher-sha256'] || cipherSha256)
}

function markRestored(claimed: RecoverySession): RecoverySession {
  const restoredAt = now().toISOString()
  // Clearing the target makes resumeDesktopRecoveryV24 ask the cloud for a new one, since it calls
  // captureTarget whenever none is set. The stage is on file before the audit entry is tried.
  const session = writeSession({ ...claimed, stage: 'restored', restoredAt, targetHighWater: undefined })
  const { backupId, deviceId, resumeAfter } = session
  localAudit('V2_RECOVERY_BACKUP_RESTORED', session, { backupId, replacementDeviceId: deviceId, resumeAfter })
  return session
}

/** The restore signs everybody out, whatever comes of the rest. */
function replaceDatabase(session: RecoverySession, file: string, expectedCipherSha256: string): void {
  const { backupId } = session
  const source = { provider: 'velkor-v2', backupId, expectedCipherSha256 } as const
  const { safetyBackupPath } = restoreEncryptedSnapshot(undefined, file, source)
  try {
    // getDb() is asked again after the restore, so the adoption works on the database that has
    // just been put in place.
    adoptRecoveredIdentityV201(getDb(), session)
  } catch (error) {
    // The adoption puts the earlier credential back by itself, and this puts the earlier database
    // back. The audit entry comes afterwards, so that it lands in the database that stays. The
    // error goes on to the caller, and the session keeps its claimed stage.
    restoreDatabaseFromBackup(safetyBackupPath)
    localAudit('V2_RECOVERY_IDENTITY_ADOPTION_ROLLED_BACK', session, { backupId })
    throw error
  }
}

async function restoreBackup(session: RecoverySession, stillAllowed: () => void): Promise<RecoverySession> {
  // Asked before the download, so that a refusal comes before the long transfer.
  await withFileAlone(refuseSecondWindow)
  // The scratch file is disposed of when this function ends, also when the download or the restore
  // throws.
  await using backup = scratchFile('download')
  const checksum = await download(session, backup.file)
  return await withFileAlone(() => {
    // The claim and the download take time. The hold taken in recover and the fitness of this
    // computer are therefore asked again just before anything is replaced.
    stillAllowed()
    assertFitForRecovery()
    // adoptRecoveredIdentityV201 throws unless sync is paused for recovery, so the pause must come
    // before replaceDatabase. The finally block lifts it on success and on failure alike.
    pauseSyncForRecoveryV201()
    try {
      // Must be on file before the database is replaced. If this computer's database names device
      // A and the backup names device B, a process killed after the restore finds B open and A
      // noted here, and finishRestore knows that only the adoption is left.
      writeSession({ ...session, replacedDeviceId: identity().deviceId })
      replaceDatabase(session, backup.file, checksum)
      return markRestored(session)
    } finally {
      resumeSyncAfterRecoveryV201()
    }
  })
}

/** Where the backup is in place already, a second restore would take away what was sold since. */
function finishRestore(session: RecoverySession): RecoverySession {
  // Sorts out where an interrupted run stopped. A session that is already restored comes back as
  // it is, and one whose restore has not happened comes back still claimed, which tells the caller
  // to run it.
  if (session.stage !== 'claimed') return session
  const { deviceId } = identity()
  // The adoption was committed, but the stage was not written any more. Only that is made up for.
  if (isSameIdentity(identity(), session)) return markRestored(session)
  // Without a noted device id the open one is compared with itself, so a session that never
  // reached the restore stays claimed. The same holds where the noted device is still the open
  // one.
  if (deviceId === (session.replacedDeviceId ?? deviceId)) return session
  pauseSyncForRecoveryV201()
  try {
    adoptRecoveredIdentityV201(getDb(), session)
    return markRestored(session)
  } finally {
    resumeSyncAfterRecoveryV201()
  }
}

/**
 * At the start. A process killed between the restore and the adoption leaves the lost device's database without a
 * token; where that had shared staff, nobody could ever sign in to resume.
 */
export function finishInterruptedRestore(): void {
  // A failure is logged and not thrown, so it doesn't stop the caller, and the session stays on
  // file for a later resume. Nothing is downloaded here: a claim whose restore has not begun is
  // left alone.
  try {
    const session = readSession()
    if (session) finishRestore(session)
  } catch (error) {
    console.error('Quillmart recovery:', error)
  }
}

/** Before the first pass, so that catching up is measured against the cloud as it stands after the restore. */
async function captureTarget(restored: RecoverySession): Promise<RecoverySession> {
  const bootstrap = await jsonRequest(restored, '/bootstrap')
  if (!isRecord(bootstrap.identity) || !isSameIdentity(identityIn(bootstrap.identity), restored))
    throw new Error('Recovery bootstrap identity does not match the approved replacement device')
  const targetHighWater = asText(bootstrap.high_water)
  if (!isPosition(targetHighWater)) throw new Error('Recovery bootstrap high-water is invalid')
  const { restoredAt = now().toISOString() } = restored
  // Kept on file so that a resumed run measures against the same mark. With a target of 1200, a
  // cursor of 1200 is enough even if the cloud has moved on to 1300 meanwhile.
  const session = writeSession({ ...restored, restoredAt, targetHighWater })
  localAudit('V2_RECOVERY_TARGET_CAPTURED', session, { targetHighWater, restoredAt })
  return session
}

async function complete(session: RecoverySession, convergedCursor: string) {
  const { recoveryId, backupId, deviceId: replacementDeviceId, resumeAfter, targetHighWater } = session
  // Compares the identity that sync is connected with now, not what the session says of itself,
  // before the cloud is told that the recovery is over.
  if (!isSameIdentity(connectedAccessV201(), session))
    throw new Error('Replacement device identity changed during recovery')
  // The session is cleared only after the cloud has confirmed. If this request fails, the file
  // remains and the next resume gets here again.
  const server: object = await jsonRequest(session, `/recovery/${encodeURIComponent(recoveryId)}/complete`, {})
  const reached = { backupId, replacementDeviceId, targetHighWater, convergedCursor }
  localAudit('V2_RECOVERY_COMPLETED', session, { ...reached, serverConfirmed: true })
  clearSession()
  return { recoveryId, ...reached, resumeAfter, server }
}

const STILL_CATCHING_UP =
  'The backup is restored. Orvanta is preserving pending recovered work and must finish synchronization before recovery can be closed.'

async function resumeDesktopRecoveryV24(stillAllowed: () => void) {
  let session = readSession()
  if (!session) throw new Error('No pending Orvanta recovery session was found')
  session = finishRestore(session)
  // Read after finishRestore, so it is true only if this run restores the backup itself. A run
  // that merely finishes an interrupted adoption reports false.
  const databaseReplaced = session.stage === 'claimed'
  if (databaseReplaced) session = await restoreBackup(session, stillAllowed)
  if (!session.targetHighWater) session = await captureTarget(session)
  await syncNowV201()
  const convergence = recoveryConvergenceV201(getDb(), session)
  // One pass may not be enough. With two entries still pending, the answer is completed: false
  // with the counts, the session stays on file, and the owner can resume later.
  if (convergence.ready)
    return { completed: true, databaseReplaced, ...(await complete(session, convergence.currentCursor)) } as const
  const { stage, recoveryId } = session
  return { completed: false, databaseReplaced, stage, recoveryId, ...convergence, message: STILL_CATCHING_UP } as const
}

let running = false

async function recover({ db, session, hold }: Request, password: unknown, first?: () => Promise<void>) {
  verifyCurrentOwner(db, session.userId, password)
  if (running) throw new Error('A recovery is already running. Wait for it to finish.')
  // Taken before the flag is set, so that a throw here can't leave `running` true. There is no
  // await between the test of the flag and its setting, so two calls can't both get through.
  const stillAllowed = hold(CHANGED_BEFORE_RESTORE)
  running = true
  try {
    // For a claim this writes the session that resumeDesktopRecoveryV24 then reads. A plain resume
    // relies on the one already on file.
    await first?.()
    return await resumeDesktopRecoveryV24(stillAllowed)
  } finally {
    running = false
  }
}

const owner = { roles: ['owner'] } as const

export const recoveryV24 = {
  status: operation(owner, desktopRecoveryStatusV24),
  claim: operation(owner, (request: Request, input: Untrusted<ClaimInput & { password: string }>) =>
    recover(request, input.password, () => claimGrant(input)),
  ),
  resume: operation(owner, (request: Request, input: Untrusted<{ password: string }>) =>
    recover(request, input.password),
  ),
}
