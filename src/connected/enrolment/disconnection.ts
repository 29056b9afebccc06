import { sqlTime } from '../../db/clock.ts'
import { type Db, tx, update } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import { removeCredential } from '../../sync/credential.ts'
import { setState, syncState } from '../../sync/state.ts'
import { pendingOwnerReceiptsV1 } from '../owner_commands/store.ts'

/** Forgets the enrolment on this desktop alone: the cloud keeps the device and the history. */
export function revokeLocalEnrollmentV201(db: Db): void {
  // A device that the cloud refuses could never have them confirmed. They go out after its next enrolment.
  if (!syncState(db).auth_paused && pendingOwnerReceiptsV1(db, identity(db)).length > 0)
    throw new Error('Sync the pending Owner request confirmations before disconnecting this device')
  removeCredential()
  tx(db, () => {
    update(db, 'v2_sync_enrollment', 1, { revoked_at: sqlTime() })
    setState(db, { auth_paused: 1, status: 'needs_attention', last_error: 'Re-enrollment required' })
  })
}
