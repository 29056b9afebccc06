import { sqlTime } from '../db/clock.ts'
import { type Db, run, type SqlValue } from '../db/sql.ts'
import type { AuditAction } from '../shared/auditActions.ts'

export interface AuditEntry {
  readonly auditId: number
  readonly userId: number | null
  readonly action: AuditAction
  readonly entityType: string
  readonly entityId: string | null
  readonly details: unknown
}

/** Appends one entry to the activity log, inside the transaction of the change that it tells of. */
export function audit(
  db: Db,
  entry: { user: number | null; action: AuditAction; type: string; id?: SqlValue; details?: unknown },
): number {
  const entityId = entry.id === undefined || entry.id === null ? null : String(entry.id)
  return run(
    db,
    'INSERT INTO audit_logs (user_id, action, entity_type, entity_id, details, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    entry.user,
    entry.action,
    entry.type,
    entityId,
    entry.details === undefined ? null : JSON.stringify(entry.details),
    sqlTime(),
  ).id
}
