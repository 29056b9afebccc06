/*
 * Keeps the open sessions in one map under random tokens, and turns a token back into the person
 * it was issued to. A session ends twelve hours after sign-in or four hours after its last use,
 * whichever comes first; no timer removes it, so an expired one stays until its token is presented
 * or something else destroys it. requireRole builds on requireSession, which also consults the
 * guard if one is set.
 */
import { randomBytes } from 'node:crypto'
import { now } from '../db/clock.ts'
import { requestContext } from '../gateway/context.ts'
import type { UserRole } from '../shared/roles.ts'
import { SESSION_EXPIRED, type Session } from '../shared/session.ts'

const SESSION_MAX_AGE_MS = 12 * 60 * 60 * 1000
const SESSION_IDLE_MS = 4 * 60 * 60 * 1000

interface OpenSession {
  readonly session: Session
  readonly createdAt: number
  lastSeenAt: number
}

/** In memory only: stopping the application signs everybody out. */
const sessions = new Map<string, OpenSession>()

type AuthorityGuard = (session: Session) => Session
let guard: AuthorityGuard | undefined

/** By this the guard says that a session's authority is gone, not just unavailable. */
export class AuthorityEnded extends Error {}

/** Every use of a session is checked against the staff as they are now. */
export function setSessionAuthorityGuardV24(check: AuthorityGuard): void {
  guard = check
}

export function createSession(session: Session): string {
  const token = randomBytes(32).toString('base64url')
  const time = now().getTime()
  sessions.set(token, { session: { ...session }, createdAt: time, lastSeenAt: time })
  return token
}

export function requireSession(token: unknown): Session {
  const open = typeof token === 'string' ? sessions.get(token) : undefined
  if (!open) throw new Error(SESSION_EXPIRED)
  const time = now().getTime()
  if (time - open.createdAt > SESSION_MAX_AGE_MS || time - open.lastSeenAt > SESSION_IDLE_MS) {
    destroySession(token as string)
    throw new Error(SESSION_EXPIRED)
  }
  // Set before the guard is asked, so even a use that the guard then refuses restarts the idle
  // time.
  open.lastSeenAt = time
  // A copy, so that changing its fields leaves the stored session alone. What the guard returns
  // isn't written back either: the next use starts from the stored one again.
  let session = { ...open.session }
  try {
    if (guard) session = guard(session)
  } catch (error) {
    // Any other error passes through and the token stays valid, so a passing failure signs nobody
    // out.
    if (!(error instanceof AuthorityEnded)) throw error
    destroySession(token as string)
    throw new Error(SESSION_EXPIRED)
  }
  const context = requestContext()
  if (context) context.session = session
  return session
}

export function requireRole(token: unknown, roles: readonly UserRole[]): Session {
  const session = requireSession(token)
  if (!roles.includes(session.role)) throw new Error('Access denied')
  return session
}

export function destroySession(token: string): void {
  sessions.delete(token)
}

export function destroySessionsForUser(userId: number): void {
  for (const [token, { session }] of sessions) if (session.userId === userId) sessions.delete(token)
}

export function destroyAllSessions(): void {
  sessions.clear()
}
