import { now, readSqlTime, sqlTime } from '../db/clock.ts'
import { type Db, get, run, value } from '../db/sql.ts'
import { logFault } from '../platform/log.ts'

const WINDOW_MS = 15 * 60 * 1000
const FREE_FAILURES = 4
const LONGEST_LOCK_S = 900

interface ThrottleRow {
  readonly failure_count: number
  readonly window_started_at: string
  readonly locked_until: string | null
}

function rowOf(db: Db, key: string): ThrottleRow | undefined {
  return get<ThrottleRow>(
    db,
    'SELECT failure_count, window_started_at, locked_until FROM auth_login_throttle WHERE login_key = ?',
    key,
  )
}

export function lockMessage(seconds: number): string {
  return `Too many sign-in attempts. Try again in ${seconds} seconds.`
}

/**
 * Refuses while a lock runs, before a password is looked at. A lock that ends later than any can was written before the
 * computer's clock was set back, and would keep the owner out for years.
 */
export function refuseWhileLocked(db: Db, key: string): void {
  const until = readSqlTime(rowOf(db, key)?.locked_until)
  const left = until ? until.getTime() - now().getTime() : 0
  if (left > 0 && left <= LONGEST_LOCK_S * 1000) throw new Error(lockMessage(Math.ceil(left / 1000)))
}

/**
 * The name under which an owner's approvals are counted: apart from the sign-ins, or whoever guesses at the till keeps
 * the owner out of the business.
 */
export const approvalKey = (username: string) => `approval:${username.toLowerCase()}`

/** Writes a count that the refusal would undo with its transaction: right after that, and at no risk for the till. */
export function afterRefusal(count: () => void): void {
  queueMicrotask(() => {
    try {
      count()
    } catch (error) {
      logFault('throttle', error)
    }
  })
}

/**
 * Counts one failure; from the fifth in a window on, each locks the name for twice as long. `write` says when the count
 * is written.
 */
export function countFailure(
  db: Db,
  key: string,
  write = (count: () => void) => count(),
): { failures: number; lockSeconds: number } {
  const row = rowOf(db, key)
  const time = now()
  const started = readSqlTime(row?.window_started_at)
  const running = row && started && Math.abs(time.getTime() - started.getTime()) < WINDOW_MS
  const failures = running ? row.failure_count + 1 : 1
  const lockSeconds = failures > FREE_FAILURES ? Math.min(LONGEST_LOCK_S, 30 * 2 ** (failures - FREE_FAILURES - 1)) : 0
  write(() =>
    run(
      db,
      `INSERT INTO auth_login_throttle (login_key, failure_count, window_started_at, locked_until, updated_at)
       VALUES (?1, ?2, ?3, ?4, ?5)
       ON CONFLICT (login_key) DO UPDATE
         SET failure_count = ?2, window_started_at = ?3, locked_until = ?4, updated_at = ?5`,
      key,
      failures,
      running ? row.window_started_at : sqlTime(time),
      lockSeconds ? sqlTime(new Date(time.getTime() + lockSeconds * 1000)) : null,
      sqlTime(time),
    ),
  )
  return { failures, lockSeconds }
}

export function forgetFailures(db: Db, key: string): void {
  run(db, 'DELETE FROM auth_login_throttle WHERE login_key = ?', key)
}

/** Whoever gets a new password, or is enabled again, may use it at once: to sign in, and to approve. */
export function liftLocks(db: Db, userId: number): void {
  const username = value<string>(db, 'SELECT username FROM users WHERE id = ?', userId) ?? ''
  forgetFailures(db, username.toLowerCase())
  forgetFailures(db, approvalKey(username))
}
