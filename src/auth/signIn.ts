import { type BusinessSettings, getSettings } from '../business/settings/record.ts'
import { sqlTime } from '../db/clock.ts'
import { get, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { safeLoginUsername } from '../gateway/input.ts'
import { type OpenRequest, openOperation, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import type { UserRole } from '../shared/roles.ts'
import { accessHelp, exportAccessRecovery, importAccessRecovery } from './accessRecovery.ts'
import { isPasswordOf, type PasswordColumns } from './passwords.ts'
import { createSession, destroySession } from './sessions.ts'
import { countFailure, forgetFailures, lockMessage, refuseWhileLocked } from './throttle.ts'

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
}

interface Account extends PasswordColumns {
  readonly id: number
  readonly full_name: string
  readonly username: string
  readonly role: UserRole
  readonly is_active: number
}

function login({ db }: OpenRequest, input: Untrusted<{ username: string; password: string }>): LoginResult {
  const username = safeLoginUsername(input.username)
  const key = username.toLowerCase()
  refuseWhileLocked(db, key)
  const account = get<Account>(db, 'SELECT * FROM users WHERE username = ?', username)
  const matches = isPasswordOf(account, input.password)
  if (account?.is_active !== 1 || !matches) {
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
    throw new Error(lockSeconds ? lockMessage(lockSeconds) : 'Invalid username or password')
  }
  const user = { id: account.id, fullName: account.full_name, username: account.username, role: account.role }
  tx(db, () => {
    forgetFailures(db, key)
    update(db, 'users', account.id, { last_login_at: sqlTime() })
    audit(db, { user: account.id, action: 'LOGIN_SUCCESS', type: 'auth', id: account.id })
  })
  const { id: userId, ...person } = user
  return { token: createSession({ userId, ...person }), user, settings: getSettings(db) }
}

function logout({ db, session, token }: Request): { ok: true } {
  audit(db, { user: session.userId, action: 'LOGOUT', type: 'auth', id: session.userId })
  destroySession(token)
  return { ok: true }
}

export const auth = {
  login: openOperation(login),
  accessHelp: openOperation(accessHelp),
  exportAccessRecovery: openOperation(exportAccessRecovery),
  importAccessRecovery: openOperation(importAccessRecovery),
  logout: operation({ session: true }, logout),
}
