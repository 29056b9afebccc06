/*
 * Both functions refuse by throwing: the first before a reset if a sync or recovery is under way
 * or the business was ever connected, the second before the credential is removed.
 */
import { wasEverConnected } from '../db/identity.ts'
import type { Db } from '../db/sql.ts'
import { isJobRunning } from '../gateway/scheduler.ts'
import { removeCredential } from './credential.ts'
import { isPausedForRecovery } from './recoveryPause.ts'

/** A reset raises the data epoch, on which all devices of a connected business must agree. */
export function assertBusinessResetSafeV201(db: Db): void {
  // A recovery can begin only while no sync job runs, so the job check alone would miss one.
  if (isJobRunning('sync') || isPausedForRecovery())
    throw new Error('Wait for synchronization/recovery to finish before resetting this business')
  if (wasEverConnected(db))
    throw new Error(
      'This Quillmart business has been connected to Velkor. A business reset must be authorized on Velkor first so the data epoch and connected devices cannot diverge.',
    )
}

export function clearCredentialAfterBusinessResetV201(db: Db): void {
  // Throwing here, ahead of the removal, leaves an enrolled device its credential.
  if (wasEverConnected(db))
    throw new Error('Refusing to clear the device credential while connected enrollment metadata remains')
  removeCredential()
}
