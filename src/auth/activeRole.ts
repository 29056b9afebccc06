import { type Db, value } from '../db/sql.ts'
import { requestContext } from '../gateway/context.ts'
import type { UserRole } from '../shared/roles.ts'

/**
 * The role that gives a user rights at this moment; none for a disabled account. Shared staff act under the role that
 * the cloud has signed, which their session carries: one that was only edited here gives nothing.
 */
export function activeRoleOf(db: Db, userId: number): UserRole | undefined {
  const stored = value<UserRole>(db, 'SELECT role FROM users WHERE id = ? AND is_active = 1', userId)
  const session = requestContext()?.session
  return stored && session?.staffId && session.userId === userId ? session.role : stored
}
