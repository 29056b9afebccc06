/** A restored backup still bears the lost computer's identity. Here it becomes the device that the cloud approved. */
import { hasSharedStaffMarker } from '../../auth/managed/marker.ts'
import { readSqlTime, sqlTime } from '../../db/clock.ts'
import { adoptReplacementDeviceIdentity, isSameIdentity } from '../../db/identity.ts'
import { type Db, get, run, tx, update } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import { credential, removeCredential, saveCredential } from '../../sync/credential.ts'
import type { PassStep } from '../../sync/pass.ts'
import { isPausedForRecovery } from '../../sync/recoveryPause.ts'
import { normalizeSyncServerUrl } from '../../sync/serverUrl.ts'
import { isSyncStopped, setCursor, setState, syncState, unblocked } from '../../sync/state.ts'
import { statusV201 } from '../../sync/status.ts'
import type { Link } from '../../sync/transport.ts'
import { prepareSharedStaffAccessV24, refreshSharedStaffAccessV24 } from '../staff/access.ts'
import { isPosition, type RecoverySession } from './session.ts'

/**
 * What was sealed for the lost computer can't be opened here. The vault's rows stay all the same: they keep the restored
 * passwords from counting, among them old ones and those of people dismissed since.
 */
function dropLostSecrets(db: Db): void {
  for (const table of ['offline_staff_recipient_v24', 'staff_password_reset_pending_v24'])
    run(db, `DELETE FROM ${table}`)
}

/** What the lost device had not sent stays in the outbox, and goes out like anything else. */
export function adoptRecoveredIdentityV201(db: Db, session: RecoverySession): void {
  if (!isPausedForRecovery())
    throw new Error('Replacement identity adoption requires an active authorized recovery transaction')
  const { deviceId, resumeAfter } = session
  const serverUrl = normalizeSyncServerUrl(session.serverUrl)
  if (!isSameIdentity({ ...identity(db), deviceId }, session))
    throw new Error('Recovered backup identity does not match the approved recovery case')
  if (!isPosition(resumeAfter)) throw new Error('Recovery checkpoint is invalid')

  const tokenBefore = credential()
  saveCredential(session.deviceToken)
  try {
    tx(db, () => {
      adoptReplacementDeviceIdentity(db, deviceId)
      dropLostSecrets(db)
      const enrolment = { server_url: serverUrl, device_id: deviceId, enrolled_at: sqlTime(), revoked_at: null }
      update(db, 'v2_sync_enrollment', 1, enrolment)
      setCursor(db, { cursor: resumeAfter, bootstrap_high_water: null })
      const unwritten = { last_success_at: null, last_attempt_at: null, last_error: null }
      setState(db, { auth_paused: 0, status: 'recovery_syncing', ...unwritten, ...unblocked })
    })
  } catch (error) {
    if (tokenBefore) saveCredential(tokenBefore)
    else removeCredential()
    throw error
  }
}

/** Nobody can sign in to ask for it, so every pass tries until the cloud's package has replaced the vault. */
async function fetchRecoveredStaff({ db }: Link): Promise<void> {
  if (hasSharedStaffMarker() || !get(db, 'SELECT 1 FROM offline_staff_vault_v24 LIMIT 1')) return
  await prepareSharedStaffAccessV24(db)
  await refreshSharedStaffAccessV24(db)
}

/** A pass that is stopped ends at its gates, and only an owner who can sign in could start it again. */
async function fetchStaffWhileStopped(link: Link): Promise<true> {
  if (isSyncStopped(link.db) && !syncState(link.db).auth_paused) await fetchRecoveredStaff(link).catch(() => {})
  return true
}

export const recoveredStaffSteps: readonly PassStep[] = [
  { stage: 'gate', run: fetchStaffWhileStopped },
  { stage: 'afterPolicy', run: fetchRecoveredStaff },
]

const cursorAtLeast = (current: string, target: string) =>
  isPosition(current) && isPosition(target) && BigInt(current) >= BigInt(target)

/** A success is stored without its milliseconds. */
const secondOf = (stored: string | null) => Math.floor((readSqlTime(stored)?.getTime() ?? Number.NaN) / 1000)

/** Whether the replacement has caught up. What the owner doesn't share stays here for good, and holds nothing up. */
export function recoveryConvergenceV201(db: Db, session: RecoverySession) {
  const { pending, inboxPending, quarantined, lastSynced, cursor, deviceId } = statusV201(db)
  const { targetHighWater = '0', restoredAt = session.createdAt } = session
  const conditions = {
    successAfterRestore: secondOf(lastSynced) >= secondOf(restoredAt),
    identityValid: deviceId === session.deviceId,
    reachedTarget: cursorAtLeast(cursor, targetHighWater),
  }
  return {
    pending,
    inboxPending,
    quarantined,
    lastSuccessAt: lastSynced,
    currentCursor: cursor,
    targetCursor: targetHighWater,
    ...conditions,
    ready: pending + inboxPending + quarantined === 0 && Object.values(conditions).every(Boolean),
  }
}
