import { type Db, get } from '../db/sql.ts'
import { asText, safeLoginUsername } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { DUMMY_LOGIN_CREDENTIAL, verifyPassword } from './passwords.ts'

interface OwnerRow {
  readonly id: number
  readonly full_name: string
  readonly password_hash: string
  readonly password_salt: string
  readonly is_active: number
}

/** The signed-in owner types the password again before an act that can't be taken back. */
export function verifyCurrentOwner(db: Db, userId: number, password: unknown): void {
  const owner = get<OwnerRow>(db, "SELECT * FROM users WHERE id = ? AND role = 'owner' AND is_active = 1", userId)
  if (!owner || !verifyPassword(asText(password), owner.password_salt, owner.password_hash))
    throw new Error('Owner password is incorrect')
}

export interface OwnerApproval {
  readonly username: string
  readonly password: string
}

/** An owner approves with name and password at someone else's till. Takes as long whether or not the name exists. */
export function verifyOwnerApproval(db: Db, approval: Untrusted<OwnerApproval>): { id: number; fullName: string } {
  const username = safeLoginUsername(approval.username)
  const password = asText(approval.password)
  if (!password) throw new Error('Owner approval is required for this price override')
  const owner = get<OwnerRow>(db, "SELECT * FROM users WHERE username = ? AND role = 'owner'", username)
  const { salt, hash } = owner ? { salt: owner.password_salt, hash: owner.password_hash } : DUMMY_LOGIN_CREDENTIAL
  const matches = verifyPassword(password, salt, hash)
  if (owner?.is_active !== 1 || !matches) throw new Error('Owner approval credentials are invalid')
  return { id: owner.id, fullName: owner.full_name }
}
