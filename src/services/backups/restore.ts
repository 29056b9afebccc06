import { keepSharedStaff } from '../../auth/managed/install.ts'
import { assertBackupFitsMarker } from '../../auth/managed/marker.ts'
import { destroyAllSessions } from '../../auth/sessions.ts'
import { getDb } from '../../db/connection.ts'
import { type ExpectedIdentity, restoreDatabaseFromBackup } from '../../db/restore.ts'
import { type Db, value } from '../../db/sql.ts'
import type { Session } from '../../shared/session.ts'

export const CHANGED_BEFORE_RESTORE = 'Business changed before the restore could begin. Try again.'

/**
 * Puts a backup in the place of the business; call it inside `withFileAlone`. Everybody is signed out before anything
 * else can fail: in the restored database a session's user id may be somebody else's.
 */
export function restoreBusiness(file: string, expected: ExpectedIdentity | undefined): { safetyBackupPath: string } {
  const installStaff = keepSharedStaff(getDb())
  const restored = restoreDatabaseFromBackup(file, expected, assertBackupFitsMarker)
  destroyAllSessions()
  installStaff(getDb())
  return restored
}

/** Whom an entry in a restored database may name: an account that is younger than the backup isn't in it. */
export function userAfterRestore(db: Db, session: Session | undefined): number | null {
  if (!session) return null
  const { userId, username } = session
  return value<number>(db, 'SELECT id FROM users WHERE id = ? AND username = ?', userId, username) ?? null
}
