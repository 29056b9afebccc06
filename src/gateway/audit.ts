import { sqlTime } from '../db/clock.ts'
import { type Db, insert, type SqlValue, tx } from '../db/sql.ts'
import type { AuditAction } from '../shared/auditActions.ts'
import { enqueueTransactionNotification } from './noticeQueue.ts'

/** Appends one entry to the activity log, inside the transaction of the change that it tells of. */
export function audit(
  db: Db,
  entry: { user: number | null; action: AuditAction; type: string; id?: SqlValue; details?: unknown },
): number {
  const { user: userId, action, type: entityType, details } = entry
  const entityId = entry.id === undefined || entry.id === null ? null : String(entry.id)
  const auditId = insert(db, 'audit_logs', {
    user_id: userId,
    action,
    entity_type: entityType,
    entity_id: entityId,
    details: details === undefined || details === null ? null : JSON.stringify(details),
    created_at: sqlTime(),
  })
  const inTransaction = db.isTransaction
  try {
    tx(db, () => enqueueTransactionNotification(db, { auditId, userId, action, entityType, entityId, details }))
  } catch (error) {
    // A notice never undoes what it tells of. But when the error took the whole transaction along, the change is gone.
    if (inTransaction && !db.isTransaction) throw error
    console.error('Quillmart transaction email enqueue:', error)
  }
  return auditId
}
