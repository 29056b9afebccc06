/*
 * Stores which tax group applies to the business, a category, a subcategory or a product,
 * separately for each business and branch. A change is validated first, then compared with the
 * stored revision, written and recorded in the history within one transaction. The revision keeps
 * two editors from overwriting each other unnoticed. The small read, write and delete functions at
 * the end do no history of their own; the functions that call them here add it.
 */
import { hasSharedStaffMarker } from '../../auth/managed/marker.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, run, tx, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { TaxAssignmentScope } from '../../shared/tax/policy.ts'
import { recordTaxChange } from './history.ts'
import { type TaxHome, taxHome } from './home.ts'

export function migrateTaxAssignmentsV24(db: Db): void {
  // The primary key allows one group for each target in a branch. The last CHECK ties the business
  // scope to ID 0: ('business', 0) and ('product', 7) are accepted, ('business', 7) and
  // ('product', 0) are not. RESTRICT keeps a group from being deleted while it is assigned.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tax_assignments (
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      scope TEXT NOT NULL CHECK (scope IN ('business', 'category', 'subcategory', 'product')),
      scope_id INTEGER NOT NULL CHECK (scope_id >= 0),
      group_id TEXT NOT NULL REFERENCES v24_tax_groups(id) ON DELETE RESTRICT,
      revision INTEGER NOT NULL DEFAULT 1 CHECK (revision >= 1),
      changed_by INTEGER REFERENCES users(id),
      changed_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (business_id, branch_id, scope, scope_id),
      CHECK ((scope = 'business') = (scope_id = 0))
    );
    CREATE INDEX IF NOT EXISTS idx_v24_assignment_group ON v24_tax_assignments (group_id);`)
  // The foreign key proves only that the group exists; these triggers also demand the same
  // business and branch. An UPDATE could move a row to another group, so it needs the same test as
  // an INSERT.
  for (const change of ['INSERT', 'UPDATE'])
    db.exec(`CREATE TRIGGER IF NOT EXISTS v24_assignment_scope_${change.toLowerCase()} BEFORE ${change} ON v24_tax_assignments
      WHEN NOT EXISTS (SELECT 1 FROM v24_tax_groups
        WHERE id = NEW.group_id AND business_id = NEW.business_id AND branch_id = NEW.branch_id)
      BEGIN SELECT RAISE(ABORT, 'Tax assignment group belongs to another business or branch'); END`)
}

/** From the first assignment on, whatever it names, every line is taxed by its product's group. */
export function hasStructuredTaxPolicy(db: Db): boolean {
  // Only this business and branch count; assignments kept for another one don't switch the policy
  // on here.
  const home = taxHome(db)
  return (
    value(
      db,
      'SELECT 1 FROM v24_tax_assignments WHERE business_id = ? AND branch_id = ? LIMIT 1',
      home.businessId,
      home.branchId,
    ) !== undefined
  )
}

/** Devices that share this branch's data don't receive its tax policy yet, so it may rule only where none does. */
export function assertLocalTaxPolicyAuthorityV24(db: Db): void {
  // Either condition is enough: an enrollment that has not been revoked, or one active Android
  // device. The query gives one row or none.
  const shared = get(
    db,
    `SELECT 1 WHERE EXISTS (SELECT 1 FROM v2_sync_enrollment WHERE id = 1 AND enrolled_at IS NOT NULL AND revoked_at IS NULL)
       OR EXISTS (SELECT 1 FROM linked_devices WHERE platform = 'android' AND status = 'active')`,
  )
  if (shared)
    throw new Error(
      'Structured product tax policies are local-only in v2.4.0. Corvanet and active Android peers require a verified versioned tax-policy sync contract before activation.',
    )
}

interface TaxAssignment {
  readonly scope: TaxAssignmentScope
  readonly scopeId: number
  readonly groupId: string
  readonly revision: number
}

export function listTaxAssignmentsV24(db: Db): (TaxAssignment & { readonly name: string })[] {
  const home = taxHome(db)
  // The scopes sort as text: business, category, product, subcategory.
  return all(
    db,
    `SELECT a.scope, a.scope_id AS scopeId, a.group_id AS groupId, a.revision, g.name
     FROM v24_tax_assignments a JOIN v24_tax_groups g ON g.id = a.group_id
     WHERE a.business_id = ? AND a.branch_id = ? ORDER BY a.scope, a.scope_id`,
    home.businessId,
    home.branchId,
  )
}

/**
 * null marks a scope without a record to look up, while a key that is absent gives undefined and
 * is refused. A Map takes the untrusted scope as it comes and, unlike a plain object, finds no
 * inherited names such as 'constructor'.
 */
const targets: ReadonlyMap<unknown, string | null> = new Map([
  ['business', null],
  ['category', 'SELECT 1 FROM categories WHERE id = ?'],
  ['subcategory', 'SELECT 1 FROM subcategories WHERE id = ?'],
  ['product', 'SELECT 1 FROM products WHERE id = ?'],
])

export interface TaxAssignmentChange {
  readonly scope: TaxAssignmentScope
  readonly scopeId: number
  readonly groupId: string
  /** The revision that the editor saw; 0 where nothing was assigned. */
  readonly expectedRevision?: number
}

export function setTaxAssignmentV24(db: Db, input: Untrusted<TaxAssignmentChange>, userId: number): TaxAssignment {
  const home = taxHome(db)
  const target = targets.get(input.scope)
  if (target === undefined) throw new Error('Invalid tax assignment scope')
  const scope = input.scope as TaxAssignmentScope
  const scopeId = asNumber(input.scopeId)
  // The same rule as the table's CHECK, with a clearer message. For ('product', 0) the two
  // comparisons give true and false, so they differ and it throws; for ('business', 0) both are
  // true and it passes.
  if (!Number.isSafeInteger(scopeId) || scopeId < 0 || (scopeId === 0) !== (scope === 'business'))
    throw new Error('Invalid tax assignment ID')
  if (target && !get(db, target, scopeId)) throw new Error('Tax assignment target not found')
  const groupId = asText(input.groupId).trim()
  if (!groupId) throw new Error('Choose an approved tax group')
  // An unknown group, an inactive one and one of another branch all give undefined here.
  if (activeTaxGroup(db, home, groupId) === undefined) throw new Error('Tax group must be active in this branch')

  return tx(db, () => {
    // Read inside the transaction, so that the comparison and the write rest on the same row.
    const current = taxAssignment(db, home, scope, scopeId)
    // If two editors both saw revision 3, the first saves 4 and the second, still sending 3, is
    // refused. Without an expected revision the value is 0, which can only create an assignment,
    // never replace one.
    if (asNumber(input.expectedRevision ?? 0) !== (current?.revision ?? 0))
      throw new Error('Tax assignment changed; reload before saving')
    // The first assignment gets 1. Because a removal deletes the row, a later assignment of the
    // same target starts at 1 again.
    const revision = (current?.revision ?? 0) + 1
    writeTaxAssignment(db, home, { scope, scopeId, groupId, revision }, userId)
    recordTaxChange(db, home, {
      actor: userId,
      action: 'ASSIGNMENT_SAVED',
      type: scope,
      id: scopeId,
      from: current?.revision,
      to: revision,
      details: { from: current?.groupId ?? null, to: groupId },
    })
    return { scope, scopeId, groupId, revision }
  })
}

/**
 * Takes a deleted record's own assignment along, in the deletion's transaction: left behind, it would keep every sale
 * under the structured policy for good.
 */
export function removeTaxAssignment(
  db: Db,
  scope: Exclude<TaxAssignmentScope, 'business'>,
  id: number,
  userId: number,
): void {
  const home = taxHome(db)
  const current = taxAssignment(db, home, scope, id)
  // Most useful for callers that delete a record without knowing whether it had an assignment:
  // nothing is removed and no history is written.
  if (!current) return
  deleteTaxAssignment(db, home, current)
  recordTaxChange(db, home, {
    actor: userId,
    action: 'ASSIGNMENT_REMOVED',
    type: scope,
    id,
    from: current.revision,
    details: { from: current.groupId, to: null },
  })
}

/** The current revision of a group that may be assigned. */
export function activeTaxGroup(db: Db, home: TaxHome, groupId: string): number | undefined {
  // Callers should compare the result with undefined, which is how a group that can't be assigned
  // shows itself.
  return value<number>(
    db,
    'SELECT current_revision FROM v24_tax_groups WHERE id = ? AND business_id = ? AND branch_id = ? AND is_active = 1',
    groupId,
    home.businessId,
    home.branchId,
  )
}

export function taxAssignment(
  db: Db,
  home: TaxHome,
  scope: TaxAssignmentScope,
  scopeId: number,
): TaxAssignment | undefined {
  // The four conditions are the whole primary key, so at most one row matches.
  return get<TaxAssignment>(
    db,
    `SELECT scope, scope_id AS scopeId, group_id AS groupId, revision FROM v24_tax_assignments
     WHERE business_id = ? AND branch_id = ? AND scope = ? AND scope_id = ?`,
    home.businessId,
    home.branchId,
    scope,
    scopeId,
  )
}

/**
 * Writes the revision exactly as given; comparing and raising it is the caller's task. The staff
 * check concerns only the first assignment of a branch: once one exists, further writes pass it.
 */
export function writeTaxAssignment(db: Db, home: TaxHome, assignment: TaxAssignment, userId: number): void {
  // Such a desktop may be disconnected, but within a day its cashiers need the cloud again.
  if (hasSharedStaffMarker() && !hasStructuredTaxPolicy(db))
    throw new Error('Tax groups cannot be used where the staff sign in through the Cloud')
  // One statement serves both a new target and a changed one; on a conflict the group, revision,
  // user and time are replaced.
  run(
    db,
    `INSERT INTO v24_tax_assignments (business_id, branch_id, scope, scope_id, group_id, revision, changed_by, changed_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (business_id, branch_id, scope, scope_id) DO UPDATE SET group_id = excluded.group_id,
       revision = excluded.revision, changed_by = excluded.changed_by, changed_at = excluded.changed_at`,
    home.businessId,
    home.branchId,
    assignment.scope,
    assignment.scopeId,
    assignment.groupId,
    assignment.revision,
    userId,
    sqlTime(),
  )
}

/**
 * Deletes only the revision that the caller names. If the row is at 5 and the caller passes 4,
 * nothing is deleted and the answer is false, as it is when no row exists.
 */
export function deleteTaxAssignment(db: Db, home: TaxHome, assignment: Omit<TaxAssignment, 'groupId'>): boolean {
  const { changes } = run(
    db,
    'DELETE FROM v24_tax_assignments WHERE business_id = ? AND branch_id = ? AND scope = ? AND scope_id = ? AND revision = ?',
    home.businessId,
    home.branchId,
    assignment.scope,
    assignment.scopeId,
    assignment.revision,
  )
  return changes === 1
}
