/*
 * Finds the tax policy that holds on a given date for a product, or for the business as a whole.
 * The search goes from the most specific assignment to the broadest and ends at the first one
 * found. A policy comes back as 'assigned' with its components, as 'invalid' if its group isn't in
 * force, or as 'unconfigured' if there is no assignment. The last two carry a reason instead of
 * throwing, so callers must test the status before they calculate.
 */
import { isDateText } from '../../db/localDay.ts'
import { type Db, get } from '../../db/sql.ts'
import {
  isInForce,
  type ProductTaxPolicy,
  type TaxAssignmentScope,
  type TaxPriceMode,
  type TaxTreatment,
} from '../../shared/tax/policy.ts'
import { revisionComponents } from './groups.ts'
import { type TaxHome, taxHome } from './home.ts'

/** The most specific assignment decides, also when its group can't be used: nothing broader steps in for it. */
export function resolveProductTaxV24(db: Db, productId: number, atDate: string): ProductTaxPolicy {
  const home = taxHome(db)
  checkDate(atDate)
  const product = get<{ subcategory_id: number | null; category_id: number | null }>(
    db,
    'SELECT subcategory_id, category_id FROM products WHERE id = ?',
    productId,
  )
  if (!product) throw new Error('Product not found')
  // The order is the precedence. A product without a group of its own, whose subcategory has group
  // A and whose category has group B, gets A, even if A has expired. The business level has no row
  // to point to and uses id 0.
  const levels: readonly [TaxAssignmentScope, number | null][] = [
    ['product', productId],
    ['subcategory', product.subcategory_id],
    ['category', product.category_id],
    ['business', 0],
  ]
  for (const [scope, id] of levels) {
    // The product has no subcategory or no category, so that level can't hold an assignment for
    // it.
    if (id === null) continue
    const policy = policyAt(
      db,
      home,
      scope,
      id,
      atDate,
      'Assigned tax policy is inactive or outside its effective dates',
    )
    // An 'invalid' policy is returned here too; only undefined lets the search go on.
    if (policy) return policy
  }
  return unconfigured('No authorized tax policy is assigned')
}

/** For a line that names no product. */
export function resolveBusinessTaxV24(db: Db, atDate: string): ProductTaxPolicy {
  const home = taxHome(db)
  checkDate(atDate)
  return (
    policyAt(db, home, 'business', 0, atDate, 'Business tax policy inactive or outside its effective dates') ??
    unconfigured('Configure a business-wide tax rule before quoting non-catalog items')
  )
}

function checkDate(date: unknown): void {
  if (!isDateText(date)) throw new Error('Invalid tax valuation date')
}

interface AssignedGroupRow {
  readonly groupId: string
  readonly name: string
  readonly isActive: number
  readonly groupRevision: number
  readonly treatment: TaxTreatment
  readonly priceMode: TaxPriceMode
  readonly effectiveFrom: string
  readonly effectiveTo: string | null
}

/** Only a group's newest revision counts: an earlier one that was in force on the date doesn't help. */
function policyAt(
  db: Db,
  home: TaxHome,
  source: TaxAssignmentScope,
  scopeId: number,
  atDate: string,
  invalidReason: string,
): ProductTaxPolicy | undefined {
  // Inner joins: a group of another branch, or one without a row for its current revision, makes
  // the level count as unassigned.
  const group = get<AssignedGroupRow>(
    db,
    `SELECT g.id AS groupId, g.name, g.is_active AS isActive, g.current_revision AS groupRevision, r.treatment,
       r.price_mode AS priceMode, r.effective_from AS effectiveFrom, r.effective_to AS effectiveTo
     FROM v24_tax_assignments a
     JOIN v24_tax_groups g ON g.id = a.group_id AND g.business_id = a.business_id AND g.branch_id = a.branch_id
     JOIN v24_tax_group_revisions r ON r.group_id = g.id AND r.revision = g.current_revision
     WHERE a.business_id = ? AND a.branch_id = ? AND a.scope = ? AND a.scope_id = ?`,
    home.businessId,
    home.branchId,
    source,
    scopeId,
  )
  if (!group) return undefined
  const { groupId, groupRevision, name, treatment, priceMode } = group
  // The group's id, revision and name stay in the result to show which one failed, but nothing
  // that tax could be calculated with.
  if (!isInForce(group, atDate))
    return {
      status: 'invalid',
      source,
      scopeId,
      groupId,
      groupRevision,
      treatment: null,
      priceMode: null,
      name,
      components: [],
      reason: invalidReason,
    }
  return {
    status: 'assigned',
    source,
    scopeId,
    groupId,
    groupRevision,
    treatment,
    priceMode,
    name,
    components: revisionComponents(db, groupId, groupRevision),
    reason: null,
  }
}

function unconfigured(reason: string): ProductTaxPolicy {
  return {
    status: 'unconfigured',
    source: null,
    scopeId: null,
    groupId: null,
    groupRevision: null,
    treatment: null,
    priceMode: null,
    name: null,
    components: [],
    reason,
  }
}
