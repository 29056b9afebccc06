import { sqlTime } from '../../db/clock.ts'
import { type Db, run } from '../../db/sql.ts'
import type { TaxHome } from './home.ts'

export interface TaxChange {
  readonly actor: number
  readonly action:
    | 'GROUP_CREATED'
    | 'GROUP_REVISED'
    | 'ASSIGNMENT_SAVED'
    | 'ASSIGNMENT_REMOVED'
    | 'BULK_APPLIED'
    | 'BULK_REVERSED'
    | 'TAX_DELEGATION'
  readonly type: string
  readonly id: string | number
  readonly from?: number | null
  readonly to?: number | null
  readonly details: Readonly<Record<string, unknown>>
}

/** The tax policy keeps a history of its own, which no one can change; write it inside the change's transaction. */
export function recordTaxChange(db: Db, home: TaxHome, change: TaxChange): void {
  run(
    db,
    `INSERT INTO v24_tax_policy_audit
       (business_id, branch_id, actor_user_id, action, entity_type, entity_id, old_revision, new_revision, details_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    home.businessId,
    home.branchId,
    change.actor,
    change.action,
    change.type,
    String(change.id),
    change.from,
    change.to,
    JSON.stringify(change.details),
    sqlTime(),
  )
}
