/*
 * Changes a staff member's password, either on this desktop alone or at the cloud for all desktops
 * that share it. The shared way fetches a key, seals the salted hash, stores it as a pending
 * change and only then sends it. Once the cloud has accepted, the local authority or password is
 * brought into line, the member's sessions end and a refresh is tried. The pending row ties the
 * attempts together: it is written before the sending and deleted last, so a run broken off in
 * between is finished by repeating it with the same password.
 */
import { invalidateOfflineStaffAuthorityV24 } from '../../auth/managed/authority.ts'
import { existingManagedStaffContextV24 } from '../../auth/managed/marker.ts'
import { isCount, memberOf, type StaffMember } from '../../auth/managed/packages.ts'
import { protect, unprotect } from '../../auth/managed/storage.ts'
import {
  hashPassword,
  isPasswordForm,
  PASSWORD_MIN_LENGTH,
  type StoredPassword,
  verifyPassword,
} from '../../auth/passwords.ts'
import { destroySessionsForUser } from '../../auth/sessions.ts'
import { resetLocalPassword, storePassword } from '../../auth/users.ts'
import { mapId } from '../../db/globalIds.ts'
import { type InstallationIdentity, isSameIdentity } from '../../db/identity.ts'
import { type Db, run, tx, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, idOf, isRecord } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { openLink, request } from '../../sync/transport.ts'
import { withAccount } from '../enrolment/account.ts'
import type { OwnerAccess } from '../enrolment/branches.ts'
import { refreshSharedStaffAccessV24 } from './access.ts'
import { sealForCloud, usesSharedStaffCredentialsV24 } from './credentials.ts'

interface PasswordResetInput {
  readonly userId: number
  readonly password: string
  /** The owner's account at the cloud, for shared staff. */
  readonly email?: string
  readonly ownerPassword?: string
}

interface PasswordResetResult {
  readonly ok: true
  /** The new password is in force, but this desktop has not got its new package yet. */
  readonly pendingRefresh?: boolean
  readonly credentialRevision?: number
}

/** Kept until the cloud's receipt has come, so that a retry shows it the very same hash. */
interface PendingChange extends StoredPassword {
  readonly scope: InstallationIdentity
  readonly staffId: string
  readonly expectedRevision: number
}

/**
 * Gives back the change that an earlier attempt left for this member, or undefined if there is
 * none. A row from another installation scope or for another member is refused rather than sent.
 */
function pendingChange(db: Db, staffId: string, password: string): PendingChange | undefined {
  const stored = 'SELECT protected_request FROM staff_password_reset_pending_v24 WHERE staff_id = ?'
  const sealed = value<Uint8Array>(db, stored, staffId)
  if (!sealed) return undefined
  const change = unprotect<PendingChange>(sealed)
  if (!isSameIdentity(change.scope, identity(db)) || change.staffId !== staffId)
    throw new Error('Staff password reset scope mismatch')
  // The cloud may already have taken the first password, so a different one is refused until that
  // change has been confirmed.
  if (!verifyPassword(password, change.salt, change.hash))
    throw new Error('A password change is awaiting confirmation. Retry that password first.')
  if (!isCount(change.expectedRevision, 0)) throw new Error('Pending password change needs Owner recovery')
  return change
}

function keepPending(db: Db, change: PendingChange): void {
  run(
    db,
    'INSERT OR REPLACE INTO staff_password_reset_pending_v24 (staff_id, protected_request) VALUES (?, ?)',
    change.staffId,
    protect(change),
  )
}

/**
 * Turns the cloud's key answer and the typed password into a sealed envelope, reusing a pending
 * change if there is one. The key's fields come from outside and are checked before anything is
 * stored.
 */
function prepareStaffPasswordResetV24(db: Db, key: Untrusted, password: unknown) {
  if (!isPasswordForm(password) || password.length < PASSWORD_MIN_LENGTH)
    throw new Error('Password must contain 8 to 256 characters')
  const { directoryRevision: revision, credentialRevision } = key
  if (!isCount(revision, 1) || !isCount(credentialRevision, 0)) throw new Error('Staff password reset key is invalid')
  const member = memberOf(key.member as StaffMember)
  const staffId = member.staff_id
  const change = pendingChange(db, staffId, password) ?? {
    scope: identity(db),
    staffId,
    expectedRevision: credentialRevision,
    ...hashPassword(password),
  }
  const { salt, hash } = change
  // The directory revision is the fresh one, but the credential revision is that of the first
  // attempt. If that attempt was made at 4 and its receipt was lost, the retry still says 4, even
  // when the key now reports 5.
  const terms = { purpose: 'staff-password-reset', revision, credentialRevision: change.expectedRevision }
  const envelope = sealForCloud(db, key.publicKey, [{ ...member, salt, hash }], terms)
  // Stored before the envelope leaves this function, so that the hash survives if the connection
  // breaks after the cloud has taken it.
  keepPending(db, change)
  return { envelope, change }
}

async function changeAtCloud({ db, hold }: Request, account: OwnerAccess, staffId: string, password: unknown) {
  // Both checks are set up before the first request and called after a wait. They differ in their
  // message because after the second request the password may already be changed at the cloud, and
  // a retry has to confirm it.
  const beforeSealing = hold('Business workspace changed')
  const beforeConfirming = hold('Business workspace changed; retry to confirm the password change')
  const key = await request(account, `/owner/staff-auth/password-key/${encodeURIComponent(staffId)}`)
  if (!key.ok || !isRecord(key.body.member) || key.body.member.staff_id !== staffId)
    throw new Error('Unable to authorize employee password change')
  beforeSealing()
  const { envelope, change } = prepareStaffPasswordResetV24(db, key.body, password)
  const { ok, status, error, body } = await request(account, '/owner/staff-auth/reset-password', { body: envelope })
  // Somebody else's password was changed since the first attempt: under its old revision no retry would ever be taken.
  if (status === 409 && db.isOpen) keepPending(db, { ...change, expectedRevision: Number(key.body.credentialRevision) })
  if (!ok) throw new Error(`Shared password change failed: ${error || status}`)
  beforeConfirming()
  return { receipt: body, change }
}

/** The new package ends the owner's own session too: nothing after it asks for that session again. */
async function resetSharedStaffPasswordV24(call: Request, input: Untrusted<PasswordResetInput>) {
  const { db, session } = call
  const link = openLink(db)
  if (!link) throw new Error('Connect this business before changing shared staff passwords')
  const userId = idOf(input.userId)
  const staffId = mapId(db, 'staff', userId)
  if (!staffId) throw new Error('Publish this employee to the business directory before setting shared credentials')
  return withAccount(link, { email: input.email, password: input.ownerPassword }, async (account) => {
    link.assertHeld()
    const { receipt, change } = await changeAtCloud(call, account, staffId, input.password)
    // A managed desktop drops its offline authority at the receipt's registry revision. Any other
    // stores the very salt and hash that were sent, so both sides hold the same credential.
    const managed = existingManagedStaffContextV24(db)
    if (managed) invalidateOfflineStaffAuthorityV24(managed, receipt.registryRevision)
    else storePassword(db, userId, change, session.userId)
    destroySessionsForUser(userId)
    // The password has changed by now, so a failed refresh must not fail the call: it becomes
    // undefined and is reported as pendingRefresh true.
    const refreshed = await refreshSharedStaffAccessV24(db).catch(() => undefined)
    link.assertHeld()
    const { credentialRevision } = receipt
    if (!isCount(credentialRevision, 1)) throw new Error('Staff password reset receipt is invalid')
    const details = { credentialRevision, pendingRefresh: !refreshed?.ready }
    // Deleting the pending row and writing the audit entry succeed or fail together. An error
    // before this point keeps the row, and the same password can be sent again.
    tx(db, () => {
      run(db, 'DELETE FROM staff_password_reset_pending_v24 WHERE staff_id = ?', staffId)
      audit(db, { user: session.userId, action: 'SHARED_STAFF_PASSWORD_RESET', type: 'user', id: userId, details })
    })
    return { ok: true, ...details } as const
  })
}

/** A password that the cloud knows is changed there: every desktop must learn the new one. */
export async function resetPassword(call: Request, input: Untrusted<PasswordResetInput>): Promise<PasswordResetResult> {
  const { db } = call
  // One sign is enough: a managed desktop, shared credentials in use, or an owner's email in the
  // input. Without any of them the change stays local.
  const isShared = existingManagedStaffContextV24(db) || usesSharedStaffCredentialsV24(db) || asText(input.email)
  return isShared ? resetSharedStaffPasswordV24(call, input) : resetLocalPassword(call, input)
}
