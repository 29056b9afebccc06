import { getDb } from '../../db/connection.ts'
import { type Db, value } from '../../db/sql.ts'
import type { Session } from '../../shared/session.ts'
import { activeRoleOf } from '../activeRole.ts'
import { AuthorityEnded } from '../sessions.ts'
import { approvalKey } from '../throttle.ts'
import { type LeaseRule, offlineStaffDirectoryV24, worksHere } from './authority.ts'
import { existingManagedStaffContextV24, isManaged } from './marker.ts'
import type { StaffMember } from './packages.ts'
import { authenticateOfflineStaffV24 } from './passwordCheck.ts'
import { prepareFinancialActorEventsV24 } from './proofs.ts'
import { type ManagedStaffContext, readState } from './state.ts'

/** The signed member and the local row must both be active: the owner may disable somebody without a network. */
function personOf(db: Db, member: StaffMember, userId: number): Omit<Session, 'staffGrant'> {
  const { staff_id: staffId, username, full_name: fullName, role } = member
  const local = value<string>(db, 'SELECT username FROM users WHERE id = ? AND is_active = 1', userId)
  if (local?.toLowerCase() !== username.toLowerCase())
    throw new AuthorityEnded('Shared staff identity is disabled or inconsistent')
  return { userId, fullName, username, role, staffId }
}

/** None while the package doesn't count, whatever the reason. */
function usableDirectory(context: ManagedStaffContext, rule?: LeaseRule): readonly StaffMember[] | undefined {
  try {
    return isManaged(context) ? offlineStaffDirectoryV24(context, readState(context), rule) : undefined
  } catch {
    return undefined
  }
}

/**
 * Before a sign-in, a package under which this person couldn't work gets one try at the cloud: the passes may be held up
 * by something that only a signed-in owner can settle. An owner works past the lease's end, and so needn't wait for it.
 */
export async function ensureManagedStaffAuthorityForLoginV24(
  context: ManagedStaffContext,
  username: string,
  refresh: () => Promise<unknown>,
): Promise<void> {
  const member = usableDirectory(context)?.find((known) => known.username.toLowerCase() === username.toLowerCase())
  if (member?.role === 'owner' || usableDirectory(context, 'lease in force')) return
  await refresh().catch(() => {})
  if (!context.db.isOpen) return
  if (!isManaged(context)) throw new Error('Shared staff access is unavailable')
  if (!usableDirectory(context)) throw new Error('SHARED_STAFF_REFRESH_REQUIRED')
}

export function loginManagedStaffV24(
  context: ManagedStaffContext,
  username: string,
  password: unknown,
  countedAs?: string,
): Session {
  if (!isManaged(context)) throw new Error('Shared staff marker is missing; recover access before signing in')
  const member = authenticateOfflineStaffV24(context, username, password, countedAs)
  const { userIds, digest } = readState(context)
  const userId = userIds?.[member.staff_id]
  if (!userId || !digest) throw new Error('Offline staff local identity binding is missing')
  return { ...personOf(context.db, member, userId), staffGrant: digest }
}

/** An owner's password, checked as at a sign-in. It opens no session. */
export function approveManagedOwnerV24(
  context: ManagedStaffContext,
  username: string,
  password: unknown,
  expectedUserId?: number,
): { id: number; fullName: string } {
  const { userId, fullName, role } = loginManagedStaffV24(context, username, password, approvalKey(username))
  if (role !== 'owner' || userId !== (expectedUserId ?? userId))
    throw new Error('Owner approval credentials are invalid')
  return { id: userId, fullName }
}

export function managedStaffReadyV24(context: ManagedStaffContext, staffId: string): boolean {
  return usableDirectory(context)?.some((member) => member.staff_id === staffId && worksHere(context, member)) ?? false
}

/** A session lasts as long as the package under which it began. */
function guardManagedStaffSessionV24(context: ManagedStaffContext, session: Session): Session {
  if (!isManaged(context)) throw new Error('Shared staff workspace marker is unavailable')
  const state = readState(context)
  const { staffId, staffGrant, userId } = session
  if (!staffId || staffGrant !== state.digest) throw new AuthorityEnded('Shared staff access changed; sign in again')
  const member = offlineStaffDirectoryV24(context, state).find(({ staff_id }) => staff_id === staffId)
  if (!member || !worksHere(context, member) || state.userIds?.[staffId] !== userId)
    throw new AuthorityEnded('Shared staff authority expired or revoked')
  const verified = { ...personOf(context.db, member, userId), staffGrant }
  prepareFinancialActorEventsV24(context, state, verified)
  return verified
}

/** Every use of a session passes here: the owner may have dismissed its person, or changed the role, in another window. */
export function guardSession(session: Session): Session {
  const db = getDb()
  const context = existingManagedStaffContextV24(db)
  if (context) return guardManagedStaffSessionV24(context, session)
  if (session.staffId) throw new Error('Shared staff workspace is unavailable')
  if (activeRoleOf(db, session.userId) !== session.role) throw new AuthorityEnded('Disabled, or in another role')
  return session
}
