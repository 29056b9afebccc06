/*
 * Checks an owner's password for acts that need an owner's consent. Where the business has managed
 * staff, both functions hand the question to approveManagedOwnerV24; otherwise they compare with
 * the hash in users. A refusal is thrown, so a normal return means consent.
 */
import { idInAnyCase } from '../db/anyCase.ts'
import { type Db, get, value } from '../db/sql.ts'
import { asText, safeLoginUsername } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { approveManagedOwnerV24 } from './managed/access.ts'
import { existingManagedStaffContextV24 } from './managed/marker.ts'
import { isPasswordOf, type PasswordColumns } from './passwords.ts'
import { afterRefusal, approvalKey, countFailure, forgetFailures, lockMessage, refuseWhileLocked } from './throttle.ts'

interface OwnerRow extends PasswordColumns {
  readonly id: number
  readonly full_name: string
  readonly is_active: number
}

/** The signed-in owner types the password again before an act that can't be taken back. */
export function verifyCurrentOwner(db: Db, userId: number, password: unknown): void {
  const managed = existingManagedStaffContextV24(db)
  if (managed) {
    const username = value<string>(db, 'SELECT username FROM users WHERE id = ?', userId)
    if (!username) throw new Error('Owner password is incorrect')
    approveManagedOwnerV24(managed, username, asText(password), userId)
    return
  }
  // Role and active state are read afresh, so an owner who was disabled or demoted meanwhile can't
  // confirm.
  const owner = get<OwnerRow>(db, "SELECT * FROM users WHERE id = ? AND role = 'owner' AND is_active = 1", userId)
  if (!owner || !isPasswordOf(owner, password)) throw new Error('Owner password is incorrect')
}

export interface OwnerApproval {
  readonly username: string
  readonly password: string
}

/** An owner approves with name and password at someone else's till. Wrong ones wait as wrong sign-ins do. */
export function verifyOwnerApproval(db: Db, approval: Untrusted<OwnerApproval>): { id: number; fullName: string } {
  const username = safeLoginUsername(approval.username)
  if (!asText(approval.password)) throw new Error('Owner approval is required for this price override')
  const managed = existingManagedStaffContextV24(db)
  if (managed) return approveManagedOwnerV24(managed, username, asText(approval.password))
  // The key is made from the typed name, so failures for names that don't exist are counted too.
  const key = approvalKey(username)
  refuseWhileLocked(db, key)
  const id = idInAnyCase(db, 'users', username)
  const owner = get<OwnerRow>(db, "SELECT * FROM users WHERE id = ? AND role = 'owner'", id)
  // Compared even when no owner was found or the account is disabled. All these cases then count
  // as a failure and get the same answer.
  const matches = isPasswordOf(owner, approval.password)
  if (owner?.is_active !== 1 || !matches) {
    const { lockSeconds } = countFailure(db, key, afterRefusal)
    throw new Error(lockSeconds ? lockMessage(lockSeconds) : 'Owner approval credentials are invalid')
  }
  // A success clears the count, so earlier slips don't add up with later ones.
  forgetFailures(db, key)
  return { id: owner.id, fullName: owner.full_name }
}
