import { sqlTime } from '../../db/clock.ts'
import { type Db, insert } from '../../db/sql.ts'
import type { TaxHome } from './home.ts'

interface TaxChange {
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
  insert(db, 'v24_tax_policy_audit', {
    business_id: home.businessId,
    branch_id: home.branchId,
    actor_user_id: change.actor,
    action: change.action,
    entity_type: change.type,
    entity_id: String(change.id),
    old_revision: change.from,
    new_revision: change.to,
    details_json: JSON.stringify(change.details),
    created_at: sqlTime(),
  })
}
