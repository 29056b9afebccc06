/** The owner says who may do what with tenders. Reading the policy, and the check, stand in business/tenderPolicy.ts. */
import { activeRoleOf } from '../auth/activeRole.ts'
import { type TenderPolicyAuthority, tenderPolicyAuthorityV24 } from '../business/desktopAuthority.ts'
import { type BusinessSettings, getSettings } from '../business/settings/record.ts'
import { readTenderPolicyV24 } from '../business/tenderPolicy.ts'
import { sqlTime } from '../db/clock.ts'
import { installationIdentity } from '../db/identity.ts'
import { type Db, run, tx } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { isRecord } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { type TenderPolicy, type TenderStaffRights, tenderStaffRights } from '../shared/tenders/access.ts'

/**
 * What the owner's page sends. `expectedRevision` is the revision that the page had read, and the
 * save goes through only while that is still the stored one.
 */
interface TenderPolicyDraft extends Omit<TenderPolicy, 'revision'> {
  readonly expectedRevision: number
}

interface SavedTenderPolicy {
  readonly policy: TenderPolicy
  /** The page's copy follows the policy. */
  readonly settings: BusinessSettings
  readonly authority: TenderPolicyAuthority
}

/**
 * The list of rights leads, not the keys that came in: an extra key is dropped, and a right that
 * is absent or not a boolean stops the save. No right is ever taken as false by default.
 */
function readRights(given: unknown): TenderStaffRights {
  const flags = tenderStaffRights.map((right) => {
    const flag = isRecord(given) ? given[right] : undefined
    if (typeof flag !== 'boolean') throw new Error(`Tender permission ${right} must be a boolean`)
    return [right, flag]
  })
  return Object.fromEntries(flags)
}

function saveTenderPolicyV24(db: Db, input: Untrusted<TenderPolicyDraft>, ownerId: number): TenderPolicy {
  const role = activeRoleOf(db, ownerId)
  if (!role) throw new Error('An active business user is required')
  if (role !== 'owner') throw new Error('Owner access required to change Tender permissions')
  // The authority can close the policy to editing even for an owner; its reason then becomes the
  // error.
  const { editable, reason, scope } = tenderPolicyAuthorityV24(db)
  if (!editable) throw new Error(reason)
  const { enabled } = input
  // Null is a value of its own here beside true and false, whereas a draft without the member is
  // refused.
  if (enabled !== null && typeof enabled !== 'boolean')
    throw new Error('Tender module enabled must be a boolean or null')
  // Built member by member, so that `expectedRevision` and whatever else came along stay out of
  // the stored JSON.
  const rules = {
    enabled,
    inventoryManager: readRights(input.inventoryManager),
    salesperson: readRights(input.salesperson),
  }
  // Reading, comparing and writing share one transaction. With two pages open at revision 4, the
  // first save stores 5; the second still expects 4 and is refused instead of overwriting it.
  return tx(db, () => {
    const before = readTenderPolicyV24(db)
    if (input.expectedRevision !== before.revision) throw new Error('Tender permissions changed; reload before saving')
    const after = { ...rules, revision: before.revision + 1 }
    const { businessId: id } = installationIdentity(db)
    run(
      db,
      `INSERT OR REPLACE INTO v24_tender_policies (business_id, revision, policy_json, changed_by, changed_at)
       VALUES (?, ?, ?, ?, ?)`,
      id,
      after.revision,
      JSON.stringify(rules),
      ownerId,
      sqlTime(),
    )
    const details = { before, after, scope }
    // Inside the transaction, so a policy is not stored if its audit entry fails.
    audit(db, { user: ownerId, action: 'TENDER_POLICY_CHANGED', type: 'tender_policy', id, details })
    return after
  })
}

function save({ db, session }: Request, input: Untrusted<TenderPolicyDraft>): SavedTenderPolicy {
  // The members are evaluated from the top, so the settings and the authority are read after the
  // policy is stored.
  return {
    policy: saveTenderPolicyV24(db, input, session.userId),
    settings: getSettings(db) as BusinessSettings,
    authority: tenderPolicyAuthorityV24(db),
  }
}

export const tenderPolicy = {
  get: operation({ session: true }, ({ db }) => ({
    policy: readTenderPolicyV24(db),
    authority: tenderPolicyAuthorityV24(db),
  })),
  save: operation({ roles: ['owner'] }, save),
}
