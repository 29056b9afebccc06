/*
 * Gives many retail products a tax group of their own at once, or takes it away, in two steps: a
 * preview, then an apply that must carry the preview's digest. Both steps run the same selection,
 * so a different digest shows that the products, the group or the filters are no longer what the
 * user saw. An applied run records for each changed product the group and revision from before and
 * the revision it left. A reversal reads these rows to check that nothing has moved since, and
 * then puts the old groups back.
 */
import { hash, randomUUID } from 'node:crypto'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, tx, update } from '../../db/sql.ts'
import { asText, idOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { activeTaxGroup, deleteTaxAssignment, taxAssignment, writeTaxAssignment } from './assignments.ts'
import { recordTaxChange } from './history.ts'
import { identityRequired, type TaxHome, taxHome } from './home.ts'

/**
 * The two triggers abort an UPDATE or DELETE of a change row, so the record that a reversal relies
 * on stays as it was written. Runs have no such trigger, since a reversal has to set their
 * reversed_at.
 */
export function migrateTaxBulkV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tax_bulk_runs (
      id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      group_id TEXT NOT NULL,
      actor_id INTEGER REFERENCES users(id),
      digest TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      reversed_at TEXT
    );
    CREATE TABLE IF NOT EXISTS v24_tax_bulk_changes (
      run_id TEXT NOT NULL REFERENCES v24_tax_bulk_runs(id),
      product_id INTEGER NOT NULL,
      old_group_id TEXT,
      old_revision INTEGER NOT NULL,
      new_revision INTEGER NOT NULL,
      PRIMARY KEY (run_id, product_id)
    );
    CREATE TRIGGER IF NOT EXISTS v24_tax_bulk_changes_immutable_update BEFORE UPDATE ON v24_tax_bulk_changes
      BEGIN SELECT RAISE(ABORT, 'Bulk tax history cannot be changed'); END;
    CREATE TRIGGER IF NOT EXISTS v24_tax_bulk_changes_immutable_delete BEFORE DELETE ON v24_tax_bulk_changes
      BEGIN SELECT RAISE(ABORT, 'Bulk tax history cannot be deleted'); END;`)
}

/** Which retail products a bulk change concerns, and what it does to their own assignments. */
export interface BulkTaxSelection {
  /**
   * Missing means 'assign'.
   */
  readonly operation?: 'assign' | 'clear'
  /**
   * Required for 'assign', where it must name an active group; a 'clear' ignores it.
   */
  readonly groupId?: string
  /** Leaves the products alone that have a group of their own already. */
  readonly preserveExceptions?: boolean
  /**
   * The filters narrow the selection together: a product has to pass all that are given.
   */
  readonly categoryId?: number
  readonly subcategoryId?: number
  /**
   * Matches a product's own assignment only; a product that merely inherits this group is left
   * out.
   */
  readonly fromGroupId?: string
  readonly search?: string
  /**
   * 1 to 500 ids. An empty list is refused, not read as "no filter".
   */
  readonly productIds?: readonly number[]
  readonly unassignedOnly?: boolean
}

/** The target of a "clear": the products take the group of their subcategory, category or business again. */
const INHERIT = '__INHERIT__'
/**
 * A larger selection is refused, not cut short.
 */
const MOST_PRODUCTS = 10_000
const MOST_CHOSEN = 500
/**
 * Limits only the list in the preview; the counts and the digest cover all changes.
 */
const MOST_SHOWN = 50

/**
 * A product's own assignment as it was read; without one, oldGroupId is null and oldRevision 0.
 */
interface ProductRow {
  readonly productId: number
  readonly oldGroupId: string | null
  readonly oldRevision: number
}

/**
 * `rows` holds the products that the filters let through, `changes` those among them that the run
 * would write.
 */
interface Selection {
  readonly target: string
  readonly rows: readonly ProductRow[]
  readonly changes: readonly ProductRow[]
  readonly digest: string
}

function selectProducts(db: Db, home: TaxHome, input: Untrusted<BulkTaxSelection>): Selection {
  const operation = input.operation ?? 'assign'
  if (operation !== 'assign' && operation !== 'clear') throw new Error('Invalid bulk tax operation')
  const clears = operation === 'clear'
  // Only an explicit false lifts the protection; a missing or odd value keeps it.
  const preserveExceptions = input.preserveExceptions !== false
  const target = clears ? INHERIT : asText(input.groupId)
  // null stands for a clear, which has no group to look up, and undefined for a group that can't
  // be used. The test below must therefore compare with undefined alone, or each clear would be
  // refused.
  const groupRevision = clears ? null : activeTaxGroup(db, home, target)
  if (groupRevision === undefined) throw new Error('Approved active tax group required')
  if (clears && preserveExceptions)
    throw new Error('Clearing explicit exceptions requires an explicit override decision')

  const rows = examinedProducts(db, home, input)
  // With target G2 and protection on, a product without a group changes, one in G1 stays as an
  // exception and one in G2 is there already. With protection off, the one in G1 changes too.
  const changes = rows.filter(({ oldGroupId }) =>
    clears ? oldGroupId !== null : oldGroupId !== target && (oldGroupId === null || !preserveExceptions),
  )
  // The digest locks all that the user saw: the group, each product's assignment and the filters. Its order is fixed.
  const seen = {
    business: { b: home.businessId, s: home.branchId },
    group: target,
    groupRevision,
    operation,
    all: rows,
    changes,
    categoryId: input.categoryId ?? null,
    subcategoryId: input.subcategoryId ?? null,
    fromGroupId: input.fromGroupId ?? null,
    search: input.search ?? null,
    productIds: input.productIds ?? null,
    unassignedOnly: input.unassignedOnly === true,
    preserveExceptions,
  }
  // `rows` is hashed beside `changes`, so a new revision on a product that the run would leave
  // alone also makes the preview stale.
  return { target, rows, changes, digest: hash('sha256', JSON.stringify(seen)) }
}

/**
 * A null parameter switches its filter off. The LEFT JOIN keeps products without an assignment,
 * and the order by id gives the same digest for the same data.
 */
function examinedProducts(db: Db, home: TaxHome, input: Untrusted<BulkTaxSelection>): ProductRow[] {
  const categoryId = givenId(input.categoryId, 'Invalid category')
  const subcategoryId = givenId(input.subcategoryId, 'Invalid subcategory')
  // The length is measured after trimming, so spaces around the name don't count.
  const search = asText(input.search) ? asText(input.search).trim() : null
  if (search !== null && (search.length < 1 || search.length > 60)) throw new Error('Invalid product name filter')
  // INSTR, not LIKE: a percent sign in the name filter means a percent sign.
  const rows = all<ProductRow>(
    db,
    `SELECT p.id AS productId, a.group_id AS oldGroupId, COALESCE(a.revision, 0) AS oldRevision
     FROM products p LEFT JOIN v24_tax_assignments a
       ON a.business_id = ?1 AND a.branch_id = ?2 AND a.scope = 'product' AND a.scope_id = p.id
     WHERE p.item_type = 'retail' AND p.is_active = 1
       AND (?3 IS NULL OR p.category_id = ?3)
       AND (?4 IS NULL OR p.subcategory_id = ?4)
       AND (?5 IS NULL OR a.group_id = ?5)
       AND (?6 IS NULL OR INSTR(LOWER(p.name), LOWER(?6)) > 0)
       AND (?7 IS NULL OR p.id IN (SELECT value FROM json_each(?7)))
       AND (?8 = 0 OR a.group_id IS NULL)
     ORDER BY p.id LIMIT ?9`,
    home.businessId,
    home.branchId,
    categoryId,
    subcategoryId,
    asText(input.fromGroupId) || null,
    search,
    chosenProducts(input.productIds),
    input.unassignedOnly === true,
    MOST_PRODUCTS + 1,
  )
  // The query asks for one row more than the limit: 10,001 rows prove the selection too large
  // without reading the rest.
  if (rows.length > MOST_PRODUCTS) throw new Error('Bulk limit is 10,000 products')
  return rows
}

/**
 * A bad id is refused rather than dropped, since a dropped filter would widen the change to more
 * products.
 */
function givenId(value: unknown, refusal: string): number | null {
  if (value === undefined || value === null) return null
  const id = idOf(value)
  if (!id) throw new Error(refusal)
  return id
}

/**
 * The ids travel as one JSON text that json_each unpacks in the query. Anything but a list counts
 * as empty and is refused, and a single 0 among the ids refuses the whole list. A repeated id
 * still selects its product once, as IN only tests membership.
 */
function chosenProducts(value: unknown): string | null {
  if (value === undefined || value === null) return null
  const ids = Array.isArray(value) ? value.map(idOf) : []
  if (ids.length < 1 || ids.length > MOST_CHOSEN || ids.includes(0)) throw new Error('Select 1–500 products')
  return JSON.stringify(ids)
}

export interface BulkTaxPreview {
  readonly digest: string
  readonly totalExamined: number
  readonly affected: number
  readonly unchanged: number
  readonly exceptionsProtected: number
  readonly firstChanges: readonly {
    readonly productId: number
    readonly before: string | null
    /**
     * The target group, or the INHERIT marker for a clear.
     */
    readonly after: string
  }[]
  readonly previewTruncated: boolean
}

/**
 * To apply the result, the caller sends the digest back with the same filters, as these are part
 * of it.
 */
export function previewBulkTaxV24(db: Db, input: Untrusted<BulkTaxSelection>): BulkTaxPreview {
  const { target, rows, changes, digest } = selectProducts(db, taxHome(db, identityRequired), input)
  const inTarget = target === INHERIT ? null : target
  // The three counts add up to the total: of 10 rows with 6 to change and 3 already in the target,
  // 1 is a protected exception.
  const unchanged = rows.filter(({ oldGroupId }) => oldGroupId === inTarget).length
  return {
    digest,
    totalExamined: rows.length,
    affected: changes.length,
    unchanged,
    exceptionsProtected: rows.length - unchanged - changes.length,
    firstChanges: changes
      .slice(0, MOST_SHOWN)
      .map(({ productId, oldGroupId }) => ({ productId, before: oldGroupId, after: target })),
    previewTruncated: changes.length > MOST_SHOWN,
  }
}

export interface ConfirmedBulkTax extends BulkTaxSelection {
  readonly digest: string
  readonly confirmed: true
}

/**
 * Selects again inside the transaction, so that the digest check and the writes stand on the same
 * data.
 */
export function applyBulkTaxV24(
  db: Db,
  input: Untrusted<ConfirmedBulkTax>,
  actor: number,
): { runId: string; affected: number } {
  const home = taxHome(db, identityRequired)
  if (input.confirmed !== true || !input.digest) throw new Error('Preview confirmation required')
  return tx(db, () => {
    const { target, changes, digest } = selectProducts(db, home, input)
    if (digest !== input.digest) throw new Error('Tax inventory changed since preview; refresh')
    const runId = randomUUID()
    // The run goes in before its changes, because their run_id refers to it.
    insert(db, 'v24_tax_bulk_runs', {
      id: runId,
      business_id: home.businessId,
      branch_id: home.branchId,
      group_id: target,
      actor_id: actor,
      digest,
      created_at: sqlTime(),
    })
    for (const { productId, oldGroupId, oldRevision } of changes) {
      const key = { scope: 'product', scopeId: productId } as const
      // A clear leaves no assignment and is recorded as 0, the number that the selection gives a
      // product without one. An assign turns revision 3 into 4, and a missing assignment into 1.
      const newRevision = target === INHERIT ? 0 : oldRevision + 1
      // The removal names the revision that was read; if it reports failure, the error ends the
      // whole run.
      if (target !== INHERIT) writeTaxAssignment(db, home, { ...key, groupId: target, revision: newRevision }, actor)
      else if (!deleteTaxAssignment(db, home, { ...key, revision: oldRevision }))
        throw new Error('Tax assignment changed during bulk removal')
      insert(db, 'v24_tax_bulk_changes', {
        run_id: runId,
        product_id: productId,
        old_group_id: oldGroupId,
        old_revision: oldRevision,
        new_revision: newRevision,
      })
    }
    recordTaxChange(db, home, {
      actor,
      action: 'BULK_APPLIED',
      type: 'bulk',
      id: runId,
      details: { count: changes.length, digest },
    })
    return { runId, affected: changes.length }
  })
}

/**
 * All or nothing: refused once any product of the run no longer holds what the run left. Products deleted since then
 * are passed over, or they would get an assignment that no one can take back.
 */
export function reverseBulkTaxV24(db: Db, runId: string, actor: number): { reversed: number } {
  const home = taxHome(db, identityRequired)
  return tx(db, () => {
    // The test on reversed_at refuses a second reversal, and the two home ids keep runs of other
    // branches out of reach.
    const target = get<{ group_id: string }>(
      db,
      'SELECT group_id FROM v24_tax_bulk_runs WHERE id = ? AND business_id = ? AND branch_id = ? AND reversed_at IS NULL',
      runId,
      home.businessId,
      home.branchId,
    )?.group_id
    if (target === undefined) throw new Error('Bulk run unavailable or already reversed')
    // The join drops changes whose product is gone, so the count returned can be lower than the
    // run's `affected`.
    const changes = all<ProductRow & { readonly newRevision: number }>(
      db,
      `SELECT c.product_id AS productId, c.old_group_id AS oldGroupId, c.old_revision AS oldRevision, c.new_revision AS newRevision
       FROM v24_tax_bulk_changes c JOIN products p ON p.id = c.product_id WHERE c.run_id = ? ORDER BY c.product_id`,
      runId,
    )
    // Checks all products before the first write.
    for (const { productId, newRevision } of changes) {
      const now = taxAssignment(db, home, 'product', productId)
      // After a clear no assignment may exist. After an assign the revision must match too, since
      // the group alone wouldn't show that someone has saved the same group again.
      const untouched = target === INHERIT ? !now : now?.groupId === target && now.revision === newRevision
      if (!untouched) throw new Error('Assignments changed after bulk operation; reversal blocked')
    }
    for (const { productId, oldGroupId, oldRevision, newRevision } of changes) {
      const key = { scope: 'product', scopeId: productId } as const
      // The product had no group of its own before the run, so it goes back to inheriting.
      if (oldGroupId === null) deleteTaxAssignment(db, home, { ...key, revision: newRevision })
      else {
        // Never back to a number that the product had before: an editor that saw it must not pass for up to date.
        const revision = Math.max(oldRevision, newRevision) + 1
        // An assign that went from 3 to 4 is taken back as 5; a clear recorded as 3 and 0 is taken
        // back as 4.
        writeTaxAssignment(db, home, { ...key, groupId: oldGroupId, revision }, actor)
      }
    }
    update(db, 'v24_tax_bulk_runs', runId, { reversed_at: sqlTime() })
    recordTaxChange(db, home, {
      actor,
      action: 'BULK_REVERSED',
      type: 'bulk',
      id: runId,
      details: { count: changes.length },
    })
    return { reversed: changes.length }
  })
}
