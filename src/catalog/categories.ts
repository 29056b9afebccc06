/*
 * Manages the categories that products are filed under: listing with product counts, creating,
 * renaming, switching on or off, and deleting unused ones. Each change runs its checks, its write
 * and its audit entry in one transaction, so a refusal leaves nothing behind. Names are unique
 * regardless of letter case, which refuseTaken checks before a write. Two further functions find
 * or make a category by name for other code, without a role check or an audit entry.
 */
import { removeTaxAssignment } from '../business/tax/assignments.ts'
import { idInAnyCase } from '../db/anyCase.ts'
import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, run, tx, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, safeText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'

interface Category {
  readonly id: number
  readonly name: string
  readonly isActive: 0 | 1
  /**
   * Of 7 products with 2 menu items, productCount is 7, menuCount 2 and inventoryCount 5.
   */
  readonly productCount: number
  readonly inventoryCount: number
  readonly menuCount: number
}

/** The inventory manager chooses only among categories in use. */
function listCategories({ db, session }: Request): Category[] {
  // Products are grouped once in the subquery, not counted anew per category. The comparison with
  // 'menu' yields 1 or 0, so its sum is a count. A category without products has no row there, and
  // COALESCE turns its NULLs into 0.
  return all<Category>(
    db,
    `SELECT c.id, c.name, c.is_active AS isActive, COALESCE(p.products, 0) AS productCount,
       COALESCE(p.products - p.menus, 0) AS inventoryCount, COALESCE(p.menus, 0) AS menuCount
     FROM categories c
     LEFT JOIN (
       SELECT category_id, COUNT(*) AS products, SUM(item_type = 'menu') AS menus FROM products GROUP BY category_id
     ) p ON p.category_id = c.id
     WHERE c.is_active = 1 OR ?
     ORDER BY c.is_active DESC, c.name COLLATE NOCASE`,
    session.role === 'owner',
  )
}

/**
 * The exception lets a category keep its own name, so a rename from "snacks" to "Snacks" passes.
 * Without exceptId, any holder of the name is a refusal.
 */
function refuseTaken(db: Db, name: string, exceptId?: number): void {
  const holder = idInAnyCase(db, 'categories', name)
  if (holder !== undefined && holder !== exceptId) throw new Error('That category already exists')
}

function insertCategory(db: Db, name: string): number {
  return insert(db, 'categories', { name, is_active: 1, created_at: sqlTime() })
}

function createCategory({ db, session }: Request, input: Untrusted<{ name: string }>): { id: number; name: string } {
  const name = safeText(input.name, 'Category', 100)
  return tx(db, () => {
    refuseTaken(db, name)
    const id = insertCategory(db, name)
    audit(db, { user: session.userId, action: 'CATEGORY_CREATED', type: 'category', id, details: { name } })
    return { id, name }
  })
}

/**
 * Doubles as the check that a category exists: switching and deleting call it only for its error
 * and drop the name.
 */
function nameOf(db: Db, id: number): string {
  const name = value<string>(db, 'SELECT name FROM categories WHERE id = ?', id)
  if (name === undefined) throw new Error('Category not found')
  return name
}

function updateCategory({ db, session }: Request, input: Untrusted<{ id: number; name: string }>): { ok: true } {
  const name = safeText(input.name, 'Category', 100)
  const id = idOf(input.id)
  return tx(db, () => {
    // Read before the update, since the audit entry needs the old name beside the new one.
    const before = nameOf(db, id)
    refuseTaken(db, name, id)
    update(db, 'categories', id, { name })
    const details = { before: { name: before }, after: { name } }
    audit(db, { user: session.userId, action: 'CATEGORY_UPDATED', type: 'category', id, details })
    return { ok: true }
  })
}

function setCategoryActive(
  { db, session }: Request,
  input: Untrusted<{ id: number; isActive: boolean }>,
): { ok: true } {
  const id = idOf(input.id)
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    nameOf(db, id)
    // Only the category's own flag changes; its products keep pointing to it.
    update(db, 'categories', id, { is_active: isActive })
    const action = isActive ? 'CATEGORY_ENABLED' : 'CATEGORY_DISABLED'
    audit(db, { user: session.userId, action, type: 'category', id })
    return { ok: true }
  })
}

function deleteUnusedCategory({ db, session }: Request, input: Untrusted<{ id: number }>): { ok: true } {
  const id = idOf(input.id)
  return tx(db, () => {
    nameOf(db, id)
    // Products count whatever their state, since the query looks at nothing but the category.
    if (get(db, 'SELECT 1 FROM products WHERE category_id = ? LIMIT 1', id))
      throw new Error('This category is already used. Deactivate it instead.')
    if (get(db, 'SELECT 1 FROM subcategories WHERE category_id = ?', id))
      throw new Error('This category has subcategories. Archive it instead.')
    run(db, 'DELETE FROM categories WHERE id = ?', id)
    // The tax assignment is found by type and id, so it is removed in the same transaction and
    // does not outlive its category.
    removeTaxAssignment(db, 'category', id, session.userId)
    audit(db, { user: session.userId, action: 'CATEGORY_DELETED', type: 'category', id })
    return { ok: true }
  })
}

/** The category of that name in any letter case, made when it is new. One that was set aside stays so. */
export function categoryAsItIs(db: Db, name: string): number {
  // The insert is reached only when no name matches in any letter case, so "Drinks" returns the id
  // of an existing "drinks" and leaves its spelling as it is.
  return idInAnyCase(db, 'categories', name) ?? insertCategory(db, name)
}

/** The same where naming one puts it back in use. */
export function categoryNamed(db: Db, name: string): number {
  const id = categoryAsItIs(db, name)
  // Runs for a category just made as well, where it changes nothing.
  update(db, 'categories', id, { is_active: 1 })
  return id
}

export const categories = {
  list: operation({ roles: ['owner', 'housekeeper'] }, listCategories),
  create: operation({ roles: ['owner', 'housekeeper'] }, createCategory),
  update: operation({ roles: ['owner'] }, updateCategory),
  setActive: operation({ roles: ['owner'] }, setCategoryActive),
  deleteUnused: operation({ roles: ['owner'] }, deleteUnusedCategory),
}
