/*
 * Reads the shared settings from this desktop's tables and passes them through `validate` as one
 * document. Local record ids are exchanged for global ones first, and then the lists are put in a
 * fixed order. Both steps matter because publishing compares the document with the last one
 * applied as text: another order of the same rows would look like an edit. Tax rows and
 * delegations are limited to the enrolled branch, while the profile and the expense policy are
 * single rows with id 1.
 */
import { businessCurrenciesV24 } from '../../business/money/currencies.ts'
import { readTenderPolicyV24 } from '../../business/tenderPolicy.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import { all, type Db, get } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { validate } from './check.ts'
import {
  type BusinessConfigurationSnapshot,
  CONFIGURATION_TAX_TABLES_V24,
  EXPENSE,
  fieldsOf,
  PROFILE,
  type Row,
  refuse,
  type SharedTaxTable,
} from './document.ts'

/** Never the computer's own language: two desktops must write the same text for the same settings. */
const { compare } = new Intl.Collator('en')

/**
 * SQL promises no order without ORDER BY, so the lists are ordered here. The key is worked out
 * once per item, not at each comparison.
 */
const sortedBy = <Item>(items: readonly Item[], keyOf: (item: Item) => string) =>
  items
    .map((item) => ({ item, key: keyOf(item) }))
    .sort((one, other) => compare(one.key, other.key))
    .map(({ item }) => item)

export const inBranch = 'business_id = ? AND branch_id = ?'

/** The values for `inBranch`. */
export function branchOf(db: Db): [businessId: string, branchId: string] {
  const { businessId, branchId } = identity(db)
  return [businessId, branchId]
}

function taxRows(db: Db, shared: SharedTaxTable): Row[] {
  const { table, parent } = shared
  const fields = fieldsOf(shared)
  // A revision table has no branch columns, so its rows are found through the parent:
  // `component_id IN (SELECT id FROM v24_tax_components WHERE …)`. Either form holds `inBranch`
  // exactly once, which is why the two values of `branchOf` fit both.
  const where = parent ? `${fields[0]} IN (SELECT id FROM ${parent} WHERE ${inBranch})` : inBranch
  const rows = all<Row>(db, `SELECT ${fields.join(', ')} FROM ${table} WHERE ${where}`, ...branchOf(db))
  const withGlobalScope = (row: Row) => ({
    ...row,
    scope_id: row.scope === 'business' ? '0' : ensureEntityGlobalIdV24(db, String(row.scope), row.scope_id),
  })
  // The whole row is the sort key, taken after `scope_id` has become global.
  return sortedBy(table === 'v24_tax_assignments' ? rows.map(withGlobalScope) : rows, canonicalJson)
}

/** The settings of this desktop. Those that break a rule of the document can be neither published nor compared. */
export function exportBusinessConfigurationV24(db: Db): BusinessConfigurationSnapshot {
  const profile = get(db, `SELECT ${PROFILE.join(', ')} FROM business_settings WHERE id = 1`)
  if (!profile) refuse('profile is missing')
  const currencies = businessCurrenciesV24(db)
    .filter(({ isEnabled }) => isEnabled)
    .map(({ code, name, symbol, decimalPrecision, isBase }) => ({ code, name, symbol, decimalPrecision, isBase }))
  const categories = all<Row>(db, 'SELECT id, name, is_active FROM expense_categories').map((category) => ({
    ...category,
    id: ensureEntityGlobalIdV24(db, 'expense_category', category.id),
  }))
  // A flag counts as granted only when it is exactly 1; null or 0 becomes false.
  const delegations = all<Row>(db, `SELECT * FROM v24_tax_delegations WHERE ${inBranch}`, ...branchOf(db)).map(
    (grant) => ({
      staffId: ensureEntityGlobalIdV24(db, 'staff', grant.user_id),
      approvedBy: ensureEntityGlobalIdV24(db, 'staff', grant.approved_by),
      productAssign: grant.product_assign === 1,
      bulkAssign: grant.bulk_assign === 1,
      revision: grant.revision,
    }),
  )
  // Picked by name, because the document's tender policy has no `revision`.
  const { enabled, inventoryManager, salesperson } = readTenderPolicyV24(db)
  return validate({
    profile,
    currencies: sortedBy(currencies, ({ code }) => code),
    expensePolicy: get(db, `SELECT ${EXPENSE.join(', ')} FROM staff_operating_policy_v24 WHERE id = 1`),
    expenseCategories: sortedBy(categories, ({ id }) => id),
    tenderPolicy: { enabled, inventoryManager, salesperson },
    tax: Object.fromEntries(CONFIGURATION_TAX_TABLES_V24.map((shared) => [shared.table, taxRows(db, shared)])),
    taxDelegations: sortedBy(delegations, ({ staffId }) => staffId),
  })
}
