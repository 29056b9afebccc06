/*
 * Manages the categories under which expenses are filed, and gives other code the check that a
 * category may still be used. Changes made by the owner run their checks, the write and the audit
 * entry in one transaction, so none of them remains without the others. A category that has been
 * used can't be deleted, only disabled, which keeps its name on old expenses.
 */
import { idInAnyCase } from '../db/anyCase.ts'
import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, run, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, safeText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'

/**
 * The flag is SQLite's 0 or 1, not a boolean.
 */
interface ExpenseCategory {
  readonly id: number
  readonly name: string
  readonly isActive: 0 | 1
}

const columns = 'id, name, is_active AS isActive'
const type = 'expense_category'

/**
 * NOCASE puts 'apple' before 'Banana'; the plain order would put capitals first.
 */
export function activeCategories(db: Db): ExpenseCategory[] {
  return all(db, `SELECT ${columns} FROM expense_categories WHERE is_active = 1 ORDER BY name COLLATE NOCASE`)
}

/** A disabled category stays on its expenses, but takes no new one. */
export function activeCategory(db: Db, id: number, refusal: string): ExpenseCategory {
  // Reads disabled ones as well, so an unknown id and a disabled category end in the same refusal,
  // worded by the caller.
  const category = get<ExpenseCategory>(db, `SELECT ${columns} FROM expense_categories WHERE id = ?`, id)
  if (!category?.isActive) throw new Error(refusal)
  return category
}

/**
 * Disabled categories come last. The count takes in expenses of any status but not staff operating
 * requests, so a category with a count of 0 may still be refused for deletion.
 */
function allCategories({ db }: Request): (ExpenseCategory & { readonly usageCount: number })[] {
  return all(
    db,
    `SELECT ${columns}, (SELECT COUNT(*) FROM expenses WHERE category_id = c.id) AS usageCount
     FROM expense_categories c ORDER BY is_active DESC, name COLLATE NOCASE`,
  )
}

/** Two that differ only in their letter case would keep the business's settings from being shared. */
function refuseTaken(db: Db, name: string, ownId?: number): void {
  const holder = idInAnyCase(db, 'expense_categories', name)
  // A category may keep its own name in another case: renaming number 4 from 'Rent' to 'RENT'
  // finds holder 4, which is itself. A new category passes no own id, so any holder refuses it.
  if (holder !== undefined && holder !== ownId) throw new Error('That expense category already exists')
}

/**
 * Doesn't look for a name that is taken; the caller must do that first, in the same transaction.
 */
export function insertCategory(db: Db, name: string, userId: number): number {
  return insert(db, 'expense_categories', { name, is_active: 1, created_by: userId, created_at: sqlTime() })
}

function createCategory({ db, session }: Request, input: Untrusted<{ name: string }>): { id: number; name: string } {
  const name = safeText(input.name, 'Expense category', 100)
  // The name check and the insert share a transaction, so no other write can take the name between
  // them.
  return tx(db, () => {
    refuseTaken(db, name)
    const id = insertCategory(db, name, session.userId)
    audit(db, { user: session.userId, action: 'EXPENSE_CATEGORY_CREATED', type, id, details: { name } })
    return { id, name }
  })
}

/**
 * Turns the id from the input into that of an existing row, or throws. Called inside the
 * transaction, so the row that is changed and audited is still there.
 */
function knownId(db: Db, asked: unknown): number {
  const id = idOf(asked)
  if (!get(db, 'SELECT 1 FROM expense_categories WHERE id = ?', id)) throw new Error('Expense category not found')
  return id
}

function updateCategory({ db, session }: Request, input: Untrusted<{ id: number; name: string }>): { ok: true } {
  const name = safeText(input.name, 'Expense category', 100)
  return tx(db, () => {
    const id = knownId(db, input.id)
    // Passes the category's own id, or saving it under an unchanged name would be refused.
    refuseTaken(db, name, id)
    update(db, 'expense_categories', id, { name })
    audit(db, { user: session.userId, action: 'EXPENSE_CATEGORY_UPDATED', type, id, details: { name } })
    return { ok: true }
  })
}

function setCategoryActive(
  { db, session }: Request,
  input: Untrusted<{ id: number; isActive: boolean }>,
): { ok: true } {
  // A missing value counts as false, and so disables.
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    const id = knownId(db, input.id)
    update(db, 'expense_categories', id, { is_active: isActive })
    const action = isActive ? 'EXPENSE_CATEGORY_ENABLED' : 'EXPENSE_CATEGORY_DISABLED'
    audit(db, { user: session.userId, action, type, id })
    return { ok: true }
  })
}

function deleteCategory({ db, session }: Request, input: Untrusted<{ id: number }>): { ok: true } {
  return tx(db, () => {
    const id = knownId(db, input.id)
    // The table name goes into the SQL as text, so it must come from this code and never from
    // input.
    const isUsedBy = (table: string) => get(db, `SELECT 1 FROM ${table} WHERE category_id = ? LIMIT 1`, id)
    // Voided expenses count as use too, because the query doesn't look at their status.
    if (isUsedBy('expenses') || isUsedBy('staff_operating_requests_v24'))
      throw new Error('This expense category is already used. Deactivate it instead.')
    run(db, 'DELETE FROM expense_categories WHERE id = ?', id)
    audit(db, { user: session.userId, action: 'EXPENSE_CATEGORY_DELETED', type, id })
    return { ok: true }
  })
}

export const expenseCategoryOperations = {
  categories: operation({ roles: ['owner'] }, ({ db }) => activeCategories(db)),
  allCategories: operation({ roles: ['owner'] }, allCategories),
  createCategory: operation({ roles: ['owner'] }, createCategory),
  updateCategory: operation({ roles: ['owner'] }, updateCategory),
  setCategoryActive: operation({ roles: ['owner'] }, setCategoryActive),
  deleteCategory: operation({ roles: ['owner'] }, deleteCategory),
}
