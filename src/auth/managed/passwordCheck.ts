/*
 * Signs a member of staff in against the verifiers kept in the local database. An attempt passes
 * the throttle first, then the entry is matched with the installed package and the password, then
 * the clock is checked and noted. A refusal adds to the throttle row of the counted name, and a
 * success deletes that row. An entry of another revision throws before anything is counted.
 */
import { type Db, get, run } from '../../db/sql.ts'
import { afterRefusal } from '../throttle.ts'
import { installedHeader, worksHere } from './authority.ts'
import { isStaffUsername, type StaffMember } from './packages.ts'
import {
  CLOCK_TOLERANCE,
  isClockSetBack,
  type ManagedStaffContext,
  noteClock,
  nowMs,
  type RecipientState,
  readState,
} from './state.ts'
import { acceptsPassword, digestOf, findVerifier } from './verifiers.ts'

const WRONG = 'Invalid username or password'
const WINDOW_MS = 15 * 60 * 1000
const LOCK_MS = 30_000
const FREE_FAILURES = 4

interface Throttle {
  readonly failures: number
  readonly window_ms: number
  readonly locked_until: number
}

/** A row from the future was written while the clock was wrong, and would keep its name out for years. */
function throttleOf(db: Db, key: string, time: number): Throttle | undefined {
  // A row is used only up to 150 000 ms ahead of now: the tolerance of 120 000 plus a lock of 30
  // 000. Beyond that it is read as absent, and the next failure replaces it with a count of 1.
  const query = 'SELECT * FROM offline_staff_throttle_v24 WHERE username_key = ? AND MAX(window_ms, locked_until) <= ?'
  return get<Throttle>(db, query, key, time + CLOCK_TOLERANCE + LOCK_MS)
}

function countFailure(db: Db, key: string, before: Throttle | undefined, time: number): void {
  // The window starts with its first failure and later ones don't move it. A failure 15 minutes or
  // more after that start counts as 1 again.
  const running = before && time - before.window_ms < WINDOW_MS ? before : { failures: 0, window_ms: time }
  // Failures 1 to 4 store a lock of 0. The fifth, and each later one in the same window, locks for
  // 30 seconds from its own time.
  const failures = running.failures + 1
  run(
    db,
    `INSERT OR REPLACE INTO offline_staff_throttle_v24 (username_key, failures, window_ms, locked_until)
     VALUES (?, ?, ?, ?)`,
    key,
    failures,
    running.window_ms,
    failures > FREE_FAILURES ? time + LOCK_MS : 0,
  )
}

function memberWith(context: ManagedStaffContext, state: RecipientState, key: string, password: unknown) {
  const found = findVerifier(context.db, 'username_key', key)
  if (!found) return undefined
  const { entry, staffId } = found
  // A state without a signed package borrows the one kept with the entry. The digest check below
  // still ties that entry to the state.
  const withPackage = state.signed ? state : { ...state, signed: entry.signed }
  const { members } = installedHeader(context, withPackage, 'lease may be over')
  if (digestOf(entry) !== state.digest) throw new Error('Offline staff revision mismatch')
  if (entry.staffId !== staffId || entry.username !== key) throw new Error(WRONG)
  if (!acceptsPassword(entry, password)) return undefined
  return members.find((member) => member.staff_id === staffId && member.username.toLowerCase() === key)
}

/**
 * Needs no network. Failures are counted by the typed name, whether anybody has it or not; `countedAs` is for those that
 * may not lock its sign-in.
 */
export function authenticateOfflineStaffV24(
  context: ManagedStaffContext,
  username: string,
  password: unknown,
  countedAs = username.toLowerCase(),
): StaffMember {
  const { db } = context
  const time = nowMs()
  if (!Number.isSafeInteger(time)) throw new Error('Offline staff clock is invalid')
  if (!isStaffUsername(username)) throw new Error(WRONG)
  const state = readState(context)
  const key = username.toLowerCase()
  const throttle = throttleOf(db, countedAs, time)
  if (throttle && throttle.locked_until > time) throw new Error('Offline staff too many attempts; try again later')
  const member = memberWith(context, state, key, password)
  if (isClockSetBack(db, state, time)) throw new Error('Offline staff clock rollback')
  // Runs for refused and accepted attempts alike, and saves a gain of a single millisecond instead
  // of waiting for a minute.
  noteClock(context, state, time, 'save now')
  if (!member || !worksHere(context, member)) {
    afterRefusal(() => countFailure(db, countedAs, throttle, time))
    // Told that the password is wrong, the owner would reset it, for the other branch too.
    throw new Error(member?.is_active ? 'This account is for another branch' : WRONG)
  }
  run(db, 'DELETE FROM offline_staff_throttle_v24 WHERE username_key = ?', countedAs)
  return member
}
