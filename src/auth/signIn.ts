/*
 * Signs people in and out. Where the database has no managed staff context, login checks the name
 * and password against the users table; otherwise it first ensures the managed staff's authority
 * and leaves the check to that side. Both paths yield a Session, which openSession records and
 * exchanges for a token.
 */
import { type BusinessSettings, getSettings } from '../business/settings/record.ts'
import { idInAnyCase } from '../db/anyCase.ts'
import { sqlTime } from '../db/clock.ts'
import { holdDatabase } from '../db/hold.ts'
import { type Db, get, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, safeLoginUsername } from '../gateway/input.ts'
import { openOperation, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import type { UserRole } from '../shared/roles.ts'
import type { Session } from '../shared/session.ts'
import { accessHelp, exportAccessRecovery, importAccessRecovery } from './accessRecovery.ts'
import { ensureManagedStaffAuthorityForLoginV24, loginManagedStaffV24 } from './managed/access.ts'
import { existingManagedStaffContextV24 } from './managed/marker.ts'
import { isPasswordOf, type PasswordColumns } from './passwords.ts'
import { createSession, destroySession } from './sessions.ts'
import { countFailure, forgetFailures, lockMessage, refuseWhileLocked } from './throttle.ts'

export interface Credentials {
  readonly username: string
  readonly password: string
}

/** What the page keeps after sign-in. */
export interface LoginResult {
  readonly token: string
  readonly user: {
    readonly id: number
    readonly fullName: string
    readonly username: string
    readonly role: UserRole
  }
  readonly settings: BusinessSettings | null
  /** Only where the cloud keeps the staff: there a change of them counts once it is published. */
  readonly sharedStaff?: boolean
}

interface Account extends PasswordColumns {
  readonly id: number
  readonly full_name: string
  readonly username: string
  readonly role: UserRole
  readonly is_active: number
}

/**
 * An unknown name, a disabled account and a wrong password are counted alike and get the same
 * answer, so it doesn't tell which it was. The key is in lower case, or each spelling of a name
 * would have its own count.
 */
function localPerson(db: Db, username: string, password: unknown): Session {
  const key = username.toLowerCase()
  refuseWhileLocked(db, key)
  const account = get<Account>(db, 'SELECT * FROM users WHERE id = ?', idInAnyCase(db, 'users', username))
  // Worked out before is_active is looked at, so a missing or disabled account takes a password
  // check too.
  const matches = isPasswordOf(account, password)
  if (account?.is_active !== 1 || !matches) {
    // The count and its audit entry are written together. The refusal is thrown only after the
    // transaction, since thrown inside it would undo both.
    const { lockSeconds } = tx(db, () => {
      const counted = countFailure(db, key)
      audit(db, {
        user: account?.id ?? null,
        action: 'LOGIN_FAILED',
        type: 'auth',
        id: account?.id,
        details: { username, failures: counted.failures, temporarilyLocked: counted.lockSeconds > 0 },
      })
      return counted
    })
    // Four failures in a window get the plain message; the fifth locks the name for 30 seconds,
    // the sixth for 60.
    throw new Error(lockSeconds ? lockMessage(lockSeconds) : 'Invalid username or password')
  }
  forgetFailures(db, key)
  return { userId: account.id, fullName: account.full_name, username: account.username, role: account.role }
}

function openSession(db: Db, session: Session): LoginResult {
  const { userId: id, fullName, username, role, staffId } = session
  tx(db, () => {
    update(db, 'users', id, { last_login_at: sqlTime() })
    audit(db, { user: id, action: 'LOGIN_SUCCESS', type: 'auth', id, details: staffId && { sharedStaffId: staffId } })
  })
  const user = { id, fullName, username, role }
  // The token is made after the transaction, so a sign-in that couldn't be recorded opens no
  // session. Without a staffId the spread adds nothing, and sharedStaff is absent rather than
  // false.
  return { token: createSession(session), user, settings: getSettings(db), ...(staffId && { sharedStaff: true }) }
}

/** `refreshStaff` fetches the shared staff anew, on a desktop that has them and can't use what it holds. */
export async function login(
  db: Db,
  input: Untrusted<Credentials>,
  refreshStaff: () => Promise<unknown>,
): Promise<LoginResult> {
  const username = safeLoginUsername(input.username)
  const managed = existingManagedStaffContextV24(db)
  if (!managed) return openSession(db, localPerson(db, username, input.password))
  // Taken before the wait, because the workspace can change while the staff are being fetched; the
  // check after it keeps a session from being opened on a database that is no longer the current
  // one.
  const isHeld = holdDatabase(db)
  await ensureManagedStaffAuthorityForLoginV24(managed, username, refreshStaff)
  if (!isHeld()) throw new Error('Business workspace changed; sign in again')
  return openSession(db, loginManagedStaffV24(managed, username, asText(input.password)))
}

function logout({ db, session, token }: Request): { ok: true } {
  // Written first: if this throws, the session is still open and signing out can be tried again.
  audit(db, { user: session.userId, action: 'LOGOUT', type: 'auth', id: session.userId })
  destroySession(token)
  return { ok: true }
}

export const auth = {
  accessHelp: openOperation(accessHelp),
  exportAccessRecovery: openOperation(exportAccessRecovery),
  importAccessRecovery: openOperation(importAccessRecovery),
  logout: operation({ session: true }, logout),
}
