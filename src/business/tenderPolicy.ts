import { activeRoleOf } from '../auth/activeRole.ts'
import { readIdentity } from '../db/identity.ts'
import { type Db, get } from '../db/sql.ts'
import { isAmong } from '../gateway/input.ts'
import type { Access } from '../gateway/operation.ts'
import { type UserRole, userRoles } from '../shared/roles.ts'
import {
  defaultTenderPolicyV24,
  type TenderAccess,
  type TenderPolicy,
  tenderAccessV24,
} from '../shared/tenders/access.ts'

export type TenderCapability =
  'view' | 'draft' | 'source' | 'price' | 'submit' | 'captureCustomerPo' | 'editContract' | 'financial' | 'cost'

const rightOf: ReadonlyMap<string, keyof TenderAccess> = new Map([
  ['view', 'canView'],
  ['draft', 'canDraft'],
  ['source', 'canSource'],
  ['price', 'canPrice'],
  ['submit', 'canSubmit'],
  ['captureCustomerPo', 'canCaptureCustomerPo'],
  ['editContract', 'canEditContract'],
  ['financial', 'canFinancial'],
])

export function migrateTenderPolicyV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tender_policies (
      business_id TEXT PRIMARY KEY,
      revision INTEGER NOT NULL CHECK (revision > 0),
      policy_json TEXT NOT NULL,
      changed_by INTEGER NOT NULL REFERENCES users(id),
      changed_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    )`)
}

export function readTenderPolicyV24(db: Db): TenderPolicy {
  const businessId = readIdentity(db)?.businessId
  if (!businessId) throw new Error('Business identity is not ready')
  const stored = get<{ revision: number; policy_json: string }>(
    db,
    'SELECT revision, policy_json FROM v24_tender_policies WHERE business_id = ?',
    businessId,
  )
  if (!stored) return defaultTenderPolicyV24()
  return { ...(JSON.parse(stored.policy_json) as TenderPolicy), revision: stored.revision }
}

/**
 * Reads the user's row and the policy anew, so that a deactivated or re-roled user and a changed policy count from the
 * next request on. The business profile's own switch is a check of its own.
 */
export function assertTenderCapabilityV24(
  db: Db,
  userId: number,
  capability: TenderCapability,
): { userId: number; role: UserRole } {
  const role = activeRoleOf(db, userId)
  if (!isAmong(userRoles, role)) throw new Error('An active business user is required')
  const tenderPolicy = readTenderPolicyV24(db)
  if (tenderPolicy.enabled === false) throw new Error('Tender module is disabled by Owner Settings')
  if (!grants(tenderPolicy, role, capability)) throw new Error(`Owner Tender permission required: ${capability}`)
  return { userId, role }
}

function grants(tenderPolicy: TenderPolicy, role: UserRole, capability: TenderCapability): boolean {
  const access = tenderAccessV24({ tenderPolicy, tendersEnabled: true, tendersCreateEnabled: true }, role)
  const right = rightOf.get(capability)
  return right ? access[right] : capability === 'cost' && role === 'owner'
}

/** For an answer that only leaves out what a right would add. */
export function hasTenderCapability(db: Db, role: UserRole, capability: TenderCapability): boolean {
  return grants(readTenderPolicyV24(db), role, capability)
}

/** The access rule of an operation that needs a tender right; its session carries the user's role as stored today. */
export function tenderAccess(capability: TenderCapability, checks: Access['checks'] = []): Access {
  return {
    authorize: ({ db, session }) => ({
      ...session,
      role: assertTenderCapabilityV24(db, session.userId, capability).role,
    }),
    checks,
  }
}
