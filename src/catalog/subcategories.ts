/*
 * Keeps named groups of products one level below the categories, and lets them be listed, created,
 * renamed, moved and archived. Each write cleans its input first, then makes its checks, changes
 * the row and records an audit entry inside one transaction, so that they stand or fall together.
 * A product holds both its category and its subcategory, and updateSubcategory keeps the two in
 * step when a subcategory moves. The operations need the table and the product column that
 * migrateSubcategories adds.
 */
import { sqlTime } from '../db/clock.ts'
import { addColumns } from '../db/schema.ts'
import { all, type Db, get, insert, run, tx, unlessTaken, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, safeText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'

/**
 * Names compare without regard to case, so "Tea" and "TEA" clash within one category, while two
 * categories may each have a "Tea". The constraint does not look at is_active: an archived
 * subcategory still holds its name.
 */
export function migrateSubcategories(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS subcategories (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      category_id INTEGER NOT NULL REFERENCES categories(id),
      name TEXT NOT NULL COLLATE NOCASE,
      is_active INTEGER NOT NULL DEFAULT 1,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (category_id, name)
    );
    CREATE INDEX IF NOT EXISTS idx_subcategories_category ON subcategories (category_id, is_active, name);`)
  addColumns(db, 'products', ['subcategory_id INTEGER REFERENCES subcategories(id)'])
  // Comes after addColumns, because the index needs the column to exist.
  db.exec('CREATE INDEX IF NOT EXISTS idx_products_subcategory ON products (subcategory_id)')
}

export interface Subcategory {
  readonly id: number
  readonly categoryId: number
  readonly category: string
  readonly name: string
  readonly isActive: 0 | 1
  /**
   * Counts archived products too, as the subquery does not look at their state.
   */
  readonly productCount: number
}

const nameTaken = 'That subcategory already exists in this category'

/** The inventory manager chooses only among subcategories in use, whatever the state of their category. */
function listSubcategories({ db, session }: Request, input: Untrusted<{ categoryId?: number }>): Subcategory[] {
  // ?1 is true for owners, who therefore also get archived subcategories, listed after those in
  // use. A category id of 0 switches the category filter off.
  return all<Subcategory>(
    db,
    `SELECT s.id, s.category_id AS categoryId, c.name AS category, s.name, s.is_active AS isActive,
       (SELECT COUNT(*) FROM products p WHERE p.subcategory_id = s.id) AS productCount
     FROM subcategories s JOIN categories c ON c.id = s.category_id
     WHERE (s.is_active = 1 OR ?1) AND (?2 = 0 OR s.category_id = ?2)
     ORDER BY s.is_active DESC, c.name COLLATE NOCASE, s.name COLLATE NOCASE`,
    session.role === 'owner',
    idOf(input.categoryId),
  )
}

/**
 * Called inside the transaction of the write that depends on it, so the category is judged in the
 * same state in which the row is written.
 */
function requireActiveCategory(db: Db, id: number): void {
  if (!get(db, 'SELECT 1 FROM categories WHERE id = ? AND is_active = 1', id))
    throw new Error('Category not found or inactive')
}

function subcategory(db: Db, id: number): { id: number; categoryId: number; name: string } {
  const found = get<{ id: number; categoryId: number; name: string }>(
    db,
    'SELECT id, category_id AS categoryId, name FROM subcategories WHERE id = ?',
    id,
  )
  if (!found) throw new Error('Subcategory not found')
  return found
}

function createSubcategory(
  { db, session }: Request,
  input: Untrusted<{ categoryId: number; name: string }>,
): { id: number; categoryId: number; name: string } {
  const name = safeText(input.name, 'Subcategory', 100)
  const categoryId = idOf(input.categoryId)
  return tx(db, () => {
    requireActiveCategory(db, categoryId)
    const time = sqlTime()
    // The table's UNIQUE constraint decides whether the name is free, so no query asks beforehand.
    const id = unlessTaken(nameTaken, () =>
      insert(db, 'subcategories', { category_id: categoryId, name, is_active: 1, created_at: time, updated_at: time }),
    )
    const details = { categoryId, name }
    audit(db, { user: session.userId, action: 'SUBCATEGORY_CREATED', type: 'subcategory', id, details })
    return { id, categoryId, name }
  })
}

/**
 * Renames and moves in one step. Moving subcategory 7 from category 2 to 5 also sets category 5 on
 * each product that has subcategory 7. Whether it is archived stays as it was.
 */
function updateSubcategory(
  { db, session }: Request,
  input: Untrusted<{ id: number; categoryId: number; name: string }>,
): { ok: true } {
  const name = safeText(input.name, 'Subcategory', 100)
  const id = idOf(input.id)
  const categoryId = idOf(input.categoryId)
  return tx(db, () => {
    // Read before the update, or the audit entry would show the new values as the old ones. An
    // unknown id stops here.
    const before = subcategory(db, id)
    requireActiveCategory(db, categoryId)
    unlessTaken(nameTaken, () =>
      update(db, 'subcategories', id, { category_id: categoryId, name, updated_at: sqlTime() }),
    )
    // Products follow their subcategory; other devices learn it from the products' own changes.
    run(db, 'UPDATE products SET category_id = ? WHERE subcategory_id = ?', categoryId, id)
    const details = { before, after: { categoryId, name } }
    audit(db, { user: session.userId, action: 'SUBCATEGORY_UPDATED', type: 'subcategory', id, details })
    return { ok: true }
  })
}

/**
 * Archiving only turns the flag: products keep their subcategory_id, so reactivating brings the
 * group back with its products.
 */
function setSubcategoryActive(
  { db, session }: Request,
  input: Untrusted<{ id: number; isActive: boolean }>,
): { ok: true } {
  const id = idOf(input.id)
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    // Serves twice: it refuses an unknown id, and gives the audit entry a readable name.
    const { name } = subcategory(db, id)
    update(db, 'subcategories', id, { is_active: isActive, updated_at: sqlTime() })
    const action = isActive ? 'SUBCATEGORY_REACTIVATED' : 'SUBCATEGORY_ARCHIVED'
    audit(db, { user: session.userId, action, type: 'subcategory', id, details: { name } })
    return { ok: true }
  })
}

/**
 * Housekeepers may add subcategories, but changes to existing ones, which can also alter products,
 * are left to owners.
 */
export const subcategories = {
  list: operation({ roles: ['owner', 'housekeeper'] }, listSubcategories),
  create: operation({ roles: ['owner', 'housekeeper'] }, createSubcategory),
  update: operation({ roles: ['owner'] }, updateSubcategory),
  setActive: operation({ roles: ['owner'] }, setSubcategoryActive),
}
