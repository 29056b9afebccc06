/** Writes a checked configuration into the tables of this desktop, inside the caller's transaction. */
import { baseCurrency, configureBusinessCurrenciesV24 } from '../../business/money/currencies.ts'
import { idInAnyCase } from '../../db/anyCase.ts'
import { sqlTime } from '../../db/clock.ts'
import { localId } from '../../db/globalIds.ts'
import { all, type Db, get, insert, run, update, value } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import {
  type BusinessConfigurationSnapshot,
  CONFIGURATION_TAX_TABLES_V24,
  EXPENSE,
  fieldsOf,
  PROFILE,
  type Row,
  refuse,
  type SharedCurrency,
  type SharedExpenseCategory,
  type SharedTaxDelegation,
  type SharedTaxTable,
} from './document.ts'
import { branchOf, inBranch } from './export.ts'
import { configurationState } from './state.ts'

/** The names of the columns are ours, never the document's. */
const columnsOf = (row: Row, fields: readonly string[]) => Object.fromEntries(fields.map((key) => [key, row[key]]))

/**
 * The currency flagged `isBase` becomes the base, and the whole list is passed on as the enabled
 * ones. A document that flags none yields undefined, which a desktop with books refuses below.
 */
export function writeCurrencies(db: Db, currencies: readonly SharedCurrency[]): void {
  const base = currencies.find(({ isBase }) => isBase)?.code
  const hasBooks = get(
    db,
    'SELECT 1 WHERE EXISTS (SELECT 1 FROM transaction_money_snapshots) OR EXISTS (SELECT 1 FROM sales)',
  )
  // A single sale or money snapshot is enough to fix the base: with EUR here and USD in the
  // document, this throws before any currency is written. With neither, the base may still change.
  if (hasBooks && base !== baseCurrency(db).code) refuse('base currency change requires ledger review')
  configureBusinessCurrenciesV24(db, { baseCurrency: base, enabledCurrencies: currencies })
}

/** Every business starts with the same categories, each under an id of its own: the document's id takes its place. */
function bindCategory(db: Db, { id: globalId, name }: SharedExpenseCategory): number {
  const id =
    idInAnyCase(db, 'expense_categories', name) ?? insert(db, 'expense_categories', { name, created_at: sqlTime() })
  const mapping = { entity_type: 'expense_category', local_id: String(id), global_id: globalId }
  const unbind = 'DELETE FROM sync_entity_map WHERE entity_type = ? AND (local_id = ? OR global_id = ?)'
  // Clears both sides first, this row's old global id and any other row's claim to the new one, so
  // that the pair stays one to one. The placeholders are filled in the order of the members of
  // `mapping`, so that order matters.
  run(db, unbind, ...Object.values(mapping))
  insert(db, 'sync_entity_map', mapping)
  return id
}

/** What an employee added here is his to use until the owner's settings name it: then they decide. */
function employeesCategories(db: Db): number[] {
  // Reads the stored text, not the document being written. Say an employee's category has id 7:
  // while nothing in that text maps to 7 it is returned and stays in use, and once something does,
  // the document decides. Without a stored text, every active category of an employee is returned.
  const { body_json } = configurationState(db)
  const held: readonly SharedExpenseCategory[] = body_json ? JSON.parse(body_json).expenseCategories : []
  const named = new Set(held.map(({ id }) => localId(db, 'expense_category', id)))
  const ofEmployees = `SELECT id FROM expense_categories
    WHERE is_active = 1 AND created_by IN (SELECT id FROM users WHERE role <> 'owner')`
  return all<{ id: number }>(db, ofEmployees)
    .map(({ id }) => id)
    .filter((id) => !named.has(id))
}

/** Any other category that the document doesn't name stays on its expenses, disabled. */
function writeExpenseCategories(db: Db, categories: readonly SharedExpenseCategory[]): void {
  // Has to come before the blanket disable, because the query picks rows by is_active = 1 and
  // would find none afterwards.
  const inUse = employeesCategories(db)
  run(db, 'UPDATE expense_categories SET is_active = 0')
  for (const id of inUse) update(db, 'expense_categories', id, { is_active: 1 })
  // Two may have swapped their names: each first gives its own up.
  const known = new Map<SharedExpenseCategory, number>()
  // The document's id serves as the interim name. If 3 is Fuel and 4 is Travel and they swap, both
  // carry ids as names after this loop, so the lookup below doesn't mistake one that still awaits
  // its turn for a stranger.
  for (const category of categories) {
    const id = localId(db, 'expense_category', category.id)
    if (id !== undefined && update(db, 'expense_categories', id, { name: category.id })) known.set(category, id)
  }
  for (const [{ name, is_active }, id] of known) {
    // An employee, or an expense of another desktop, may have brought the new name ahead, as a category of its own.
    const namesake = idInAnyCase(db, 'expense_categories', name)
    // The namesake keeps its row and id, so what refers to it still resolves: a category 12 called
    // Fuel becomes "Fuel (12)", disabled.
    if (namesake !== undefined)
      update(db, 'expense_categories', namesake, { name: `${name} (${namesake})`, is_active: 0 })
    update(db, 'expense_categories', id, { name, is_active })
  }
  // Runs last, when the known categories hold their final names. What is left is bound by name to
  // a row already here or to a new one, then takes the document's spelling and its active flag.
  for (const category of categories.filter((category) => !known.has(category)))
    update(db, 'expense_categories', bindCategory(db, category), { name: category.name, is_active: category.is_active })
}

/** Such records arrive with the journal, which may be behind. */
const downloaded = (db: Db, type: string, globalId: unknown) =>
  localId(db, type, String(globalId)) ?? refuse(`requires downloaded ${type} records`)

/**
 * A revision is written once and never updated. The insert passes over a row that is already
 * there, and the lookup then demands that every shared field matches, so a repeat is harmless and
 * a differing one is refused. IS rather than = lets two nulls count as equal.
 */
function writeTaxRevision(db: Db, shared: SharedTaxTable, row: Row): void {
  const fields = fieldsOf(shared)
  const cells = fields.map((field) => row[field])
  const marks = fields.map(() => '?').join(', ')
  run(db, `INSERT OR IGNORE INTO ${shared.table} (${fields.join(', ')}) VALUES (${marks})`, ...cells)
  const isSame = fields.map((field) => `${field} IS ?`).join(' AND ')
  if (!get(db, `SELECT 1 FROM ${shared.table} WHERE ${isSame}`, ...cells)) refuse('immutable tax revision conflict')
}

function writeTaxRow(db: Db, shared: SharedTaxTable, row: Row): unknown {
  if (shared.parent) return writeTaxRevision(db, shared, row)
  const { table, others } = shared
  const [business_id, branch_id] = branchOf(db)
  const whole = { business_id, branch_id, ...columnsOf(row, fieldsOf(shared)) }
  if (table === 'v24_tax_assignments') {
    // The business scope has no record of its own and takes 0. Any other scope names a record
    // type, whose global id is turned into the local id, or refused if that record hasn't arrived.
    const scope_id = row.scope === 'business' ? 0 : downloaded(db, String(row.scope), row.scope_id)
    return insert(db, table, { ...whole, scope_id })
  }
  const stored = get<Row>(db, `SELECT * FROM ${table} WHERE id = ?`, row.id)
  if (!stored) return insert(db, table, whole)
  const isElsewhere = stored.business_id !== business_id || stored.branch_id !== branch_id
  // An equal revision passes, so the same document can be written again: with 5 stored, 4 is
  // refused while 5 and 6 go through. The update then touches the columns in `others` only.
  if (isElsewhere || Number(stored.current_revision) > Number(row.current_revision))
    refuse('tax identity or revision conflict')
  return update(db, table, row.id, columnsOf(row, others))
}

/** Sales refer to groups and revisions, so none is taken away. Only assignments and the default are made anew. */
function writeTax(db: Db, tax: BusinessConfigurationSnapshot['tax']): void {
  // Assignments are inserted without looking for an earlier row, so the branch's old ones must go
  // first.
  run(db, `DELETE FROM v24_tax_assignments WHERE ${inBranch}`, ...branchOf(db))
  run(db, `UPDATE v24_tax_groups SET is_default = 0 WHERE ${inBranch}`, ...branchOf(db))
  for (const shared of CONFIGURATION_TAX_TABLES_V24) for (const row of tax[shared.table]) writeTaxRow(db, shared, row)
}

function writeTaxDelegations(db: Db, delegations: readonly SharedTaxDelegation[]): void {
  function userOf(staffId: string): number {
    const id = downloaded(db, 'staff', staffId)
    // A mapping alone isn't enough: the user's row must exist as well. This holds for the approver
    // as much as for the delegate, and a refusal here comes after the delete, which only the
    // caller's transaction can undo.
    return get(db, 'SELECT 1 FROM users WHERE id = ?', id) ? id : refuse('delegation requires provisioned staff')
  }
  const [business_id, branch_id] = branchOf(db)
  run(db, `DELETE FROM v24_tax_delegations WHERE ${inBranch}`, business_id, branch_id)
  for (const { staffId, approvedBy, productAssign, bulkAssign, revision } of delegations)
    insert(db, 'v24_tax_delegations', {
      business_id,
      branch_id,
      user_id: userOf(staffId),
      product_assign: productAssign,
      bulk_assign: bulkAssign,
      revision,
      approved_by: userOf(approvedBy),
      approved_at: sqlTime(),
    })
}

export function writeConfiguration(db: Db, document: BusinessConfigurationSnapshot, revision: number): void {
  // MIN over an empty table gives null, so a desktop without users is refused before anything is
  // written.
  const author = value<number | null>(db, 'SELECT MIN(id) FROM users') ?? refuse('staff must be provisioned first')
  const now = sqlTime()
  update(db, 'business_settings', 1, { ...columnsOf(document.profile, PROFILE), updated_at: now })
  writeCurrencies(db, document.currencies)
  update(db, 'staff_operating_policy_v24', 1, { ...columnsOf(document.expensePolicy, EXPENSE), updated_at: now })
  // This counter is the desktop's own and grows with every write, whatever revision the document
  // has.
  run(db, 'UPDATE staff_operating_policy_v24 SET revision = revision + 1, updated_by = NULL WHERE id = 1')
  writeExpenseCategories(db, document.expenseCategories)
  run(
    db,
    `INSERT OR REPLACE INTO v24_tender_policies (business_id, revision, policy_json, changed_by, changed_at)
     VALUES (?, ?, ?, ?, ?)`,
    identity(db).businessId,
    revision,
    JSON.stringify(document.tenderPolicy),
    author,
    now,
  )
  writeTax(db, document.tax)
  // A document without this section leaves the present delegations alone, whereas an empty list
  // removes them all.
  if (document.taxDelegations) writeTaxDelegations(db, document.taxDelegations)
}
