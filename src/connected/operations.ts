/*
 * Offers the owner's operations for connecting this desktop to the cloud, from status and
 * enrolment to sync, sharing and master data conflicts. Each entry is limited to the owner role
 * and hands the work to another module. Syncing, enrolling and forgetting the enrolment finish by
 * reading the status afresh, so the caller sees the state after the work.
 */
import { getDb } from '../db/connection.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { masterDataConflictDetailsV24, resolveMasterDataConflictUseRemoteV24 } from '../sync/conflicts.ts'
import { syncNowV201 } from '../sync/pass.ts'
import { updateCloudSharingV24 } from './cloudSharing.ts'
import { forgetSettingsExchange } from './configuration/refresh.ts'
import { type AccountInput, listAccountEnrollmentBranchesV24 } from './enrolment/account.ts'
import { listOwnerEnrollmentBranchesV24, type OwnerTokenInput, ownerAccess } from './enrolment/branches.ts'
import { listConnectedDevicesV24 } from './enrolment/devices.ts'
import { revokeLocalEnrollmentV201 } from './enrolment/disconnection.ts'
import { type EnrolmentChoice, enrollDesktopV201, enrollDesktopWithAccountV24 } from './enrolment/enrol.ts'
import { ensurePrimaryDesktopStaffReadyV24, setupOwnerCloudAccountV24 } from './staff/firstDesktop.ts'
import { connectedStatus } from './status.ts'

const owner = { roles: ['owner'] } as const

/** Of the business that is open now: a restore may have come while the work before it waited. */
const status = () => connectedStatus(getDb())

/** The first desktop publishes its staff without anybody having to ask. */
async function statusAfterStaffSetup({ db, hold }: Request) {
  // The hold is taken before the staff setup begins to wait. The status is read after that wait
  // and through status(), because the db of the request may by then belong to a business that is
  // no longer open.
  const staffSetupWarning = await ensurePrimaryDesktopStaffReadyV24(db, hold('Business workspace changed'))
  return { ...status(), staffSetupWarning }
}

/**
 * Input typed as Untrusted is handed on as it came. Reading it is the receiver's task, as with
 * ownerAccess for the branches.
 */
export const syncV201 = {
  status: operation(owner, statusAfterStaffSetup),
  syncNow: operation(owner, () => {
    // Comes before the pass starts, so the pass runs with the last settings exchange already
    // forgotten.
    forgetSettingsExchange()
    return syncNowV201().then(status)
  }),
  forgetLocal: operation(owner, ({ db }) => {
    // Nothing is awaited here, so the status is read in the same turn as the revocation.
    revokeLocalEnrollmentV201(db)
    return status()
  }),
  enrollmentBranches: operation(owner, (_: Request, input: Untrusted<OwnerTokenInput>) =>
    listOwnerEnrollmentBranchesV24(ownerAccess(input)),
  ),
  enroll: operation(owner, (request: Request, input: Untrusted<OwnerTokenInput & EnrolmentChoice>) =>
    enrollDesktopV201(request, input).then(status),
  ),
  accountBranches: operation(owner, ({ db }: Request, input: Untrusted<AccountInput>) =>
    listAccountEnrollmentBranchesV24(db, input),
  ),
  accountEnroll: operation(owner, (request: Request, input: Untrusted<AccountInput & EnrolmentChoice>) =>
    enrollDesktopWithAccountV24(request, input).then(status),
  ),
  devices: operation(owner, ({ db }) => listConnectedDevicesV24(db)),
  setupOwnerCloudAccount: operation(owner, setupOwnerCloudAccountV24),
  updateCloudSharing: operation(owner, updateCloudSharingV24),
  masterConflict: operation(owner, ({ db }) => masterDataConflictDetailsV24(db)),
  resolveMasterConflictUseRemote: operation(owner, ({ db }) => resolveMasterDataConflictUseRemoteV24(db)),
}
