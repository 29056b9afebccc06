/*
 * Declares the tax operations, each with the roles it admits, any further checks and a thin
 * handler that hands the request to the module doing the work. Roles give the coarse limit; the
 * checks then narrow it by delegation or by the state of the database, refusing by a thrown error.
 * Saving, assigning, bulk changes and delegating all carry localTax, while the plain listings need
 * a role alone.
 */
import { utcDateIso } from '../../db/clock.ts'
import { unlessTaken } from '../../db/sql.ts'
import { asText, idOf } from '../../gateway/input.ts'
import { type Check, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import {
  assertLocalTaxPolicyAuthorityV24,
  listTaxAssignmentsV24,
  setTaxAssignmentV24,
  type TaxAssignmentChange,
} from './assignments.ts'
import {
  applyBulkTaxV24,
  type BulkTaxSelection,
  type ConfirmedBulkTax,
  previewBulkTaxV24,
  reverseBulkTaxV24,
} from './bulkChanges.ts'
import { previewCart } from './cartPreview.ts'
import {
  delegateTaxPermissionV24,
  listTaxDelegationsV24,
  type TaxDelegationChange,
  taxPermissionV24,
} from './delegation.ts'
import { resolveProductTaxV24 } from './effectiveTax.ts'
import { listTaxGroupsV24, saveTaxGroupV24, type TaxGroupDraft } from './groups.ts'

/**
 * Looks at the database alone, not at session or input, so an owner is held to it as well.
 */
const localTax: Check = ({ db }) => assertLocalTaxPolicyAuthorityV24(db)

/**
 * An owner passes with any scope. Anyone else needs both the product scope and the productAssign
 * permission, so a delegated housekeeper is still refused for every other scope.
 */
const mayAssign: Check = ({ db, session }, input) => {
  if (session.role === 'owner') return
  if (input.scope !== 'product' || !taxPermissionV24(db, session.userId, session.role).productAssign)
    throw new Error('Owner product-tax delegation required')
}

/**
 * Has no shortcut for the owner, unlike mayAssign: the role goes to taxPermissionV24, whose answer
 * must cover owners too.
 */
const mayChangeInBulk: Check = ({ db, session }) => {
  if (!taxPermissionV24(db, session.userId, session.role).bulkAssign)
    throw new Error('Owner bulk-tax delegation required')
}

/**
 * The acting user's id comes from the session, never from the input, so a caller cannot have a
 * change recorded under another name. Undoing is narrower than doing: a housekeeper with the bulk
 * permission may preview and apply a bulk change, but only an owner may reverse one.
 */
export const taxPolicy = {
  groups: operation({ roles: ['owner', 'housekeeper'] }, ({ db }) => listTaxGroupsV24(db)),
  saveGroup: operation(
    { roles: ['owner'], checks: [localTax] },
    ({ db, session }: Request, group: Untrusted<TaxGroupDraft>) =>
      unlessTaken('That tax group already exists. To change it, choose it in the list of groups.', () =>
        saveTaxGroupV24(db, group, session.userId),
      ),
  ),

  assignments: operation({ roles: ['owner', 'housekeeper'] }, ({ db }) => listTaxAssignmentsV24(db)),
  assign: operation(
    { roles: ['owner', 'housekeeper'], checks: [mayAssign, localTax] },
    ({ db, session }: Request, change: Untrusted<TaxAssignmentChange>) =>
      setTaxAssignmentV24(db, change, session.userId),
  ),
  // Without a date it is the UTC day, while the till goes by the local one.
  effective: operation(
    { roles: ['owner', 'housekeeper', 'salesperson'] },
    ({ db }: Request, input: Untrusted<{ productId: number; atDate?: string }>) =>
      resolveProductTaxV24(db, idOf(input.productId), asText(input.atDate) || utcDateIso()),
  ),
  previewCart: operation({ roles: ['owner', 'salesperson'] }, previewCart),

  previewBulk: operation(
    { roles: ['owner', 'housekeeper'], checks: [mayChangeInBulk, localTax] },
    ({ db }: Request, selection: Untrusted<BulkTaxSelection>) => previewBulkTaxV24(db, selection),
  ),
  applyBulk: operation(
    { roles: ['owner', 'housekeeper'], checks: [mayChangeInBulk, localTax] },
    ({ db, session }: Request, selection: Untrusted<ConfirmedBulkTax>) =>
      applyBulkTaxV24(db, selection, session.userId),
  ),
  reverseBulk: operation(
    { roles: ['owner'], checks: [localTax] },
    ({ db, session }: Request, input: Untrusted<{ runId: string }>) =>
      reverseBulkTaxV24(db, asText(input.runId), session.userId),
  ),

  myPermissions: operation({ roles: ['owner', 'housekeeper', 'salesperson'] }, ({ db, session }) =>
    taxPermissionV24(db, session.userId, session.role),
  ),
  delegations: operation({ roles: ['owner'] }, ({ db }) => listTaxDelegationsV24(db)),
  delegate: operation(
    { roles: ['owner'], checks: [localTax] },
    ({ db, session }: Request, grant: Untrusted<TaxDelegationChange>) =>
      delegateTaxPermissionV24(db, grant, session.userId),
  ),
}
