/*
 * Lets an owner list, create, change and disable the accounts in the users table. The operations
 * run their checks first, then write the change and its audit entry in one transaction. Sessions
 * are held in memory, where no rollback reaches, so they are ended only once that transaction has
 * gone through. Enabling an account or storing a password also lifts the locks that failed
 * attempts left on its name.
 */
import { idInAnyCase } from '../db/anyCase.ts'
import { now, sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, tx, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, isAmong, safeText, safeUsername } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { type UserRole, userRoles } from '../shared/roles.ts'
import { hashPassword, type StoredPassword } from './passwords.ts'
import { destroySessionsForUser } from './sessions.ts'
import { liftLocks } from './throttle.ts'

/** The account that stands for everybody who acted on another device and has none here. */
export const REMOTE_STAFF_USERNAME = '__v2_remote_staff__'

interface UserAccount {
  readonly id: number
  readonly fullName: string
  readonly username: string
  readonly role: UserRole
  readonly isActive: number
  readonly createdAt: string
  readonly lastLoginAt: string | null
  readonly deactivatedAt: string | null
}

interface StoredUser {
  readonly id: number
  readonly full_name: string
  readonly username: string
  readonly role: UserRole
  readonly is_active: number
}

/**
 * The row shows the account as it was before the change: the rules about owners are judged by it,
 * and the audit entry takes its former values from it.
 */
function userOf(db: Db, id: unknown): StoredUser {
  const user = get<StoredUser>(db, 'SELECT id, full_name, username, role, is_active FROM users WHERE id = ?', idOf(id))
  if (!user) throw new Error('User not found')
  return user
}

function roleOf(role: unknown): UserRole {
  if (!isAmong(userRoles, role)) throw new Error('Invalid role')
  return role
}

/** A business must always have somebody who can do everything. */
function keepAnOwner(db: Db): void {
  const active = value<number>(db, "SELECT COUNT(*) FROM users WHERE role = 'owner' AND is_active = 1") ?? 0
  // Counted before the change, so the owner about to be disabled or demoted is still included:
  // with two active owners the change passes and leaves one, with one it is refused.
  if (active <= 1) throw new Error('At least one active Owner account is required')
}

/** Without the account that stands for strangers of other devices, and those that were closed as duplicates. */
function listUsers({ db }: Request): UserAccount[] {
  // instr gives 1 only where the name begins with the constant, so a name that has it further on
  // stays listed. LIKE would take the underscores for wildcards.
  return all<UserAccount>(
    db,
    `SELECT id, full_name AS fullName, username, role, is_active AS isActive, created_at AS createdAt,
       last_login_at AS lastLoginAt, deactivated_at AS deactivatedAt
     FROM users WHERE instr(username, ?) <> 1 ORDER BY full_name`,
    REMOTE_STAFF_USERNAME,
  )
}

function createUser(
  { db, session }: Request,
  input: Untrusted<{ fullName: string; username: string; role: UserRole; password: string }>,
): { id: number } {
  const fullName = safeText(input.fullName, 'Full name')
  const username = safeUsername(input.username)
  const role = roleOf(input.role)
  // Hashed before the transaction opens, because scrypt is slow by design and would hold it open
  // meanwhile.
  const { salt, hash } = hashPassword(input.password)
  // Sign-in finds names in any case, so two that differ only in case could not be told apart
  // there.
  if (idInAnyCase(db, 'users', username) !== undefined) throw new Error('That username already exists')
  return tx(db, () => {
    const time = sqlTime()
    const id = insert(db, 'users', {
      full_name: fullName,
      username,
      password_hash: hash,
      password_salt: salt,
      role,
      created_by: session.userId,
      created_at: time,
      updated_at: time,
    })
    audit(db, { user: session.userId, action: 'USER_CREATED', type: 'user', id, details: { fullName, username, role } })
    return { id }
  })
}

function setUserActive(
  { db, session }: Request,
  input: Untrusted<{ userId: number; isActive: boolean }>,
): { ok: true } {
  const user = userOf(db, input.userId)
  const isActive = Boolean(input.isActive)
  if (!isActive && user.id === session.userId) throw new Error('You cannot disable your own account')
  // Disabling oneself is refused above, so this concerns another owner's account.
  if (!isActive && user.role === 'owner') keepAnOwner(db)
  tx(db, () => {
    update(db, 'users', user.id, {
      is_active: isActive,
      deactivated_at: isActive ? null : now().toISOString(),
      updated_by: session.userId,
      updated_at: sqlTime(),
    })
    if (isActive) liftLocks(db, user.id)
    audit(db, { user: session.userId, action: isActive ? 'USER_ENABLED' : 'USER_DISABLED', type: 'user', id: user.id })
  })
  // requireSession doesn't read is_active itself, so without this a session opened earlier could
  // outlive the account's closing.
  if (!isActive) destroySessionsForUser(user.id)
  return { ok: true }
}

function updateUser(
  { db, session }: Request,
  input: Untrusted<{ userId: number; fullName: string; role: UserRole }>,
): { ok: true } {
  const user = userOf(db, input.userId)
  const fullName = safeText(input.fullName, 'Full name')
  const role = roleOf(input.role)
  const isSelf = user.id === session.userId
  if (isSelf && role !== user.role) throw new Error('You cannot change your own role while signed in')
  // Only demoting an active owner lowers the number of active ones; a disabled owner can be
  // demoted even while a single active one is left.
  if (role !== 'owner' && user.role === 'owner' && user.is_active === 1) keepAnOwner(db)
  tx(db, () => {
    update(db, 'users', user.id, { full_name: fullName, role, updated_by: session.userId, updated_at: sqlTime() })
    audit(db, {
      user: session.userId,
      action: 'USER_UPDATED',
      type: 'user',
      id: user.id,
      details: { before: { fullName: user.full_name, role: user.role }, after: { fullName, role } },
    })
  })
  // A session holds the name and role copied at sign-in, so the person has to sign in again to get
  // the new ones, even after a mere change of name. Owners who rename themselves stay signed in.
  if (!isSelf) destroySessionsForUser(user.id)
  return { ok: true }
}

/**
 * Salt and hash are replaced together, as a hash can only be checked with the salt it was made
 * with. The transaction and the audit entry are left to the caller, as in resetLocalPassword.
 */
export function storePassword(db: Db, userId: number, { salt, hash }: StoredPassword, byUserId: number): void {
  update(db, 'users', userId, { password_hash: hash, password_salt: salt, updated_by: byUserId, updated_at: sqlTime() })
  liftLocks(db, userId)
}

/** For staff whose passwords no cloud knows. */
export function resetLocalPassword(
  { db, session }: Request,
  input: { readonly userId?: unknown; readonly password?: unknown },
): { ok: true } {
  const user = userOf(db, input.userId)
  const password = hashPassword(input.password)
  tx(db, () => {
    storePassword(db, user.id, password, session.userId)
    audit(db, {
      user: session.userId,
      action: 'USER_PASSWORD_RESET',
      type: 'user',
      id: user.id,
      details: { username: user.username },
    })
  })
  // Ends what was opened with the old password, except for owners who reset their own: they stay
  // signed in.
  if (user.id !== session.userId) destroySessionsForUser(user.id)
  return { ok: true }
}

/**
 * The functions behind these check no role themselves; the roles given here are where that
 * condition is set.
 */
export const users = {
  list: operation({ roles: ['owner'] }, listUsers),
  create: operation({ roles: ['owner'] }, createUser),
  update: operation({ roles: ['owner'] }, updateUser),
  setActive: operation({ roles: ['owner'] }, setUserActive),
}
