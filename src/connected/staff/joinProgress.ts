import { randomUUID } from 'node:crypto'
import { type Db, run, update, value } from '../../db/sql.ts'

/**
 * How far a join has come. "ready" ends it, and so does "transfer_link_pending": the rest can't be downloaded before
 * somebody signs in and links a line of a transfer.
 */
export type StaffJoinOutcome =
  | 'approval_pending'
  | 'history_pending'
  | 'configuration_pending'
  | 'staff_access_pending'
  | 'sync_attention'
  | 'downloading_records'
  | 'transfer_link_pending'
  | 'ready'

const readiness = (db: Db) => value<number>(db, 'SELECT ready FROM staff_join_progress_v24 WHERE id = 1')

/** True from the first request for approval until somebody may sign in. */
export const pendingStaffBusinessJoinV24 = (db: Db) => readiness(db) === 0

interface JoinAttempt {
  /** Refuses once a later attempt has begun. */
  assertLatest(): void
  /** Answers whether the join has ended with it. */
  end(stage: StaffJoinOutcome): boolean
}

/** What an earlier attempt reached is forgotten. The row stays for good: it marks the desktop as one that joined. */
export function beginJoinAttempt(
  db: Db,
  join: { businessCode: string; username: string; branchId: string; requestId: string },
): JoinAttempt {
  const attemptId = randomUUID()
  run(
    db,
    `INSERT OR REPLACE INTO staff_join_progress_v24
       (id, business_code, username, branch_id, request_id, stage, ready, attempt_id)
     VALUES (1, ?, ?, ?, ?, 'approval_pending', 0, ?)`,
    join.businessCode,
    join.username,
    join.branchId,
    join.requestId,
    attemptId,
  )
  function assertLatest(): void {
    if (value(db, 'SELECT attempt_id FROM staff_join_progress_v24 WHERE id = 1') !== attemptId)
      throw new Error('A newer business Join started. Review its setup progress before continuing.')
  }
  function end(stage: StaffJoinOutcome): boolean {
    assertLatest()
    const ready = stage === 'ready' || stage === 'transfer_link_pending'
    update(db, 'staff_join_progress_v24', 1, { stage, ready })
    return ready
  }
  return { assertLatest, end }
}

/** The business has arrived whole: from now on the desktop may sell. */
export function endFirstDownload(db: Db): void {
  run(db, "UPDATE staff_join_progress_v24 SET stage = 'ready' WHERE ready = 1 AND stage <> 'ready'")
}
