/*
 * Decides who may give products their tax group, singly or in bulk, and lets the owner grant these
 * rights to inventory managers. Grants are kept per business, branch and user, with a revision
 * that rises by one on each change, so that an edit based on an old view is refused. Where managed
 * staff settings apply, they give the answer and the local grants aren't consulted. To revoke, the
 * owner saves both rights as false; the row stays and its revision goes on counting.
 */
import { offlineStaffTaxPermissionsV24 } from '../../auth/managed/configuration.ts'
import { existingManagedStaffContextV24, isManaged } from '../../auth/managed/marker.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, run, tx } from '../../db/sql.ts'
import { asNumber, idOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { UserRole } from '../../shared/roles.ts'
import { recordTaxChange } from './history.ts'
import { identityRequired, type TaxHome, taxHome } from './home.ts'

export function migrateTaxDelegationsV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tax_delegations (
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      user_id INTEGER NOT NULL REFERENCES users(id),
      product_assign INTEGER NOT NULL DEFAULT 0 CHECK (product_assign IN (0, 1)),
      bulk_assign INTEGER NOT NULL DEFAULT 0 CHECK (bulk_assign IN (0, 1)),
      revision INTEGER NOT NULL DEFAULT 1 CHECK (revision >= 1),
      approved_by INTEGER NOT NULL REFERENCES users(id),
      approved_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (business_id, branch_id, user_id)
    )`)
}

export interface TaxPermission {
  /** Give a single product its tax group. */
  readonly productAssign: boolean
  /** Preview and apply bulk changes. */
  readonly bulkAssign: boolean
}

/**
 * The rights come as the stored 0 or 1, not as booleans, so readers compare them with 1.
 */
interface Grant {
  readonly revision: number
  readonly productAssign: number
  readonly bulkAssign: number
}

/**
 * Returns undefined only where nothing was ever granted; a revoked grant still has its row, with
 * both rights 0.
 */
function grantOf(db: Db, home: TaxHome, userId: number): Grant | undefined {
  return get<Grant>(
    db,
    `SELECT revision, product_assign AS productAssign, bulk_assign AS bulkAssign FROM v24_tax_delegations
     WHERE business_id = ? AND branch_id = ? AND user_id = ?`,
    home.businessId,
    home.branchId,
    userId,
  )
}

/**
 * Asks the users table at each check, so a manager who is deactivated or given another role loses
 * his rights although the grant's row stays.
 */
function isActiveInventoryManager(db: Db, userId: number): boolean {
  return get(db, "SELECT 1 FROM users WHERE id = ? AND role = 'housekeeper' AND is_active = 1", userId) !== undefined
}

/** The owner may do everything; an inventory manager what the owner granted, as long as he is one. */
export function taxPermissionV24(db: Db, userId: number, role: UserRole): TaxPermission {
  if (role === 'owner') return { productAssign: true, bulkAssign: true }
  const managed = role === 'housekeeper' && existingManagedStaffContextV24(db)
  // With shared staff only the signed settings count: an edit of this database grants nothing.
  if (managed && isManaged(managed)) return offlineStaffTaxPermissionsV24(managed, userId)
  // A managed context that isManaged turns down ends up here with `managed` still set. It gets no
  // grant, rather than falling back on the local table.
  const grant =
    role === 'housekeeper' && !managed && isActiveInventoryManager(db, userId)
      ? grantOf(db, taxHome(db, identityRequired), userId)
      : undefined
  return { productAssign: grant?.productAssign === 1, bulkAssign: grant?.bulkAssign === 1 }
}

interface TaxDelegation extends Grant {
  readonly userId: number
  readonly fullName: string
  readonly approvedAt: string
}

/**
 * Lists grants as stored: also those with both rights off and those of users who are no longer
 * active inventory managers. A row here doesn't prove that the right is in effect.
 */
export function listTaxDelegationsV24(db: Db): TaxDelegation[] {
  const home = taxHome(db, identityRequired)
  return all<TaxDelegation>(
    db,
    `SELECT d.user_id AS userId, u.full_name AS fullName, d.product_assign AS productAssign, d.bulk_assign AS bulkAssign,
       d.revision, d.approved_at AS approvedAt
     FROM v24_tax_delegations d JOIN users u ON u.id = d.user_id
     WHERE d.business_id = ? AND d.branch_id = ? ORDER BY u.full_name`,
    home.businessId,
    home.branchId,
  )
}

export interface TaxDelegationChange extends TaxPermission {
  readonly userId: number
  /** The revision that the owner saw; 0 where nothing was granted. */
  readonly expectedRevision?: number
}

export function delegateTaxPermissionV24(
  db: Db,
  input: Untrusted<TaxDelegationChange>,
  ownerId: number,
): TaxPermission & { readonly userId: number; readonly revision: number } {
  const home = taxHome(db, identityRequired)
  const userId = idOf(input.userId)
  if (!userId || userId === ownerId) throw new Error('Choose an inventory manager')
  if (!isActiveInventoryManager(db, userId))
    throw new Error('Only active inventory managers can receive tax permissions')
  // Both rights are set anew each time: one that the input leaves out becomes false, it doesn't
  // keep its old value.
  const productAssign = input.productAssign === true
  const bulkAssign = input.bulkAssign === true
  if (bulkAssign && !productAssign) throw new Error('Bulk permission requires product assignment permission')

  return tx(db, () => {
    // Read inside the transaction, so the revision compared is the one that the write replaces. A
    // first grant expects 0 and stores 1, the next change expects 1 and stores 2; an editor who
    // still sends 0 by then is refused.
    const before = grantOf(db, home, userId)
    if (asNumber(input.expectedRevision ?? 0) !== (before?.revision ?? 0))
      throw new Error('Delegation changed; reload before editing')
    const revision = (before?.revision ?? 0) + 1
    // One statement serves the first grant and later changes: a row with the same key is
    // overwritten. The old values live on only in the change recorded below.
    run(
      db,
      `INSERT INTO v24_tax_delegations
         (business_id, branch_id, user_id, product_assign, bulk_assign, revision, approved_by, approved_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (business_id, branch_id, user_id) DO UPDATE SET product_assign = excluded.product_assign,
         bulk_assign = excluded.bulk_assign, revision = excluded.revision, approved_by = excluded.approved_by,
         approved_at = excluded.approved_at`,
      home.businessId,
      home.branchId,
      userId,
      productAssign,
      bulkAssign,
      revision,
      ownerId,
      sqlTime(),
    )
    recordTaxChange(db, home, {
      actor: ownerId,
      action: 'TAX_DELEGATION',
      type: 'user',
      id: userId,
      from: before?.revision,
      to: revision,
      details: { before: before ?? null, after: { productAssign, bulkAssign } },
    })
    return { userId, revision, productAssign, bulkAssign }
  })
}
