/*
 * Lists, archives, restores and deletes goods, shows their latest receipts, and gathers these with
 * creation, edits, units and CSV import into one table of operations and roles. Archiving and
 * deletion each run in a transaction: the name is read first, then whatever still depends on the
 * item may refuse, and only then is the row changed and the audit written. Purchase costs are kept
 * from anyone but owners, both in the list and in the receipts.
 */
import { removeTaxAssignment } from '../business/tax/assignments.ts'
import { attachProductUnitsV3 } from '../business/units/choices.ts'
import { now, sqlTime } from '../db/clock.ts'
import { all, allOfMany, type Db, get, run, tx, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf } from '../gateway/input.ts'
import { onValue, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { createProduct } from './productCreation.ts'
import { type ProductEdit, paperCounting, refuseStandIn, updateRetailProductLocal } from './productEdit.ts'
import { importCsv, selectCsv } from './productImport.ts'
import type { ItemType } from './productInput.ts'
import { readSelection, type Selection, selected } from './selection.ts'
import { disableUnit, listUnits, type PricedUnit, saveUnit, withoutPurchaseCost } from './unitConversions.ts'

/**
 * One shape for two audiences: an owner's row has costPrice, another's has lacksCost instead.
 */
interface ProductListRow {
  readonly id: number
  readonly sku: string | null
  readonly barcode: string | null
  readonly name: string
  readonly itemType: ItemType
  readonly unit: string
  /** Owners only. */
  readonly costPrice?: number
  /** Told to the others in its place: who receives such goods must enter their first cost. */
  readonly lacksCost?: boolean
  readonly sellingPrice: number
  readonly stockQuantity: number
  readonly lowStockThreshold: number
  readonly minSellPrice: number | null
  readonly maxSellPrice: number | null
  readonly preferredSupplierId: number | null
  readonly preferredSupplier: string | null
  /**
   * Set on archiving and cleared on reactivation, together with isActive.
   */
  readonly archivedAt: string | null
  readonly isActive: 0 | 1
  readonly category: string | null
  readonly subcategoryId: number | null
  readonly subcategory: string | null
  /**
   * Not a column of the query: the units are attached to the rows afterwards.
   */
  readonly unitOptions: readonly PricedUnit[]
}

/** Retail and stock items; menu items have a list of their own. */
function listProducts({ db, session }: Request, input: Untrusted<Selection>): ProductListRow[] {
  const only = readSelection(input)
  // The cost is read whatever the role, because lacksCost is worked out from it below. Left joins
  // keep items that have no category, subcategory or supplier, and archived items stay in the
  // list, after the active ones.
  const rows = allOfMany<Omit<ProductListRow, 'unitOptions'> & { costPrice: number }>(
    db,
    `SELECT p.id, p.sku, p.barcode, p.name, p.item_type AS itemType, p.unit, p.cost_price AS costPrice,
       p.selling_price AS sellingPrice, p.stock_quantity AS stockQuantity, p.low_stock_threshold AS lowStockThreshold,
       p.min_sell_price AS minSellPrice, p.max_sell_price AS maxSellPrice,
       p.preferred_supplier_id AS preferredSupplierId, s.name AS preferredSupplier, p.archived_at AS archivedAt,
       p.is_active AS isActive, c.name AS category, p.subcategory_id AS subcategoryId, b.name AS subcategory
     FROM products p
     LEFT JOIN categories c ON c.id = p.category_id
     LEFT JOIN subcategories b ON b.id = p.subcategory_id
     LEFT JOIN suppliers s ON s.id = p.preferred_supplier_id
     WHERE p.item_type <> 'menu' ${only ? selected : ''}
     ORDER BY p.is_active DESC, p.name`,
    ...(only ? [only] : []),
  )
  const products = attachProductUnitsV3(db, rows)
  if (session.role === 'owner') return products
  // Taking costPrice out of the spread removes the field itself, rather than blanking it. A cost
  // of 0 becomes lacksCost true, one of 250 becomes false. The unit options carry purchase costs
  // of their own, so they are stripped too.
  return products.map(({ costPrice, ...product }) => ({
    ...product,
    lacksCost: costPrice === 0,
    unitOptions: product.unitOptions.map(withoutPurchaseCost),
  }))
}

/**
 * Serves as the existence check as well as giving the name for the audit. A menu item's id counts
 * as not found, so neither archiving nor deletion can reach one from here.
 */
function goodsNamed(db: Db, productId: number): string {
  const name = value<string>(db, "SELECT name FROM products WHERE id = ? AND item_type <> 'menu'", productId)
  if (name === undefined) throw new Error('Product not found')
  return name
}

function setProductActive(
  { db, session }: Request,
  input: Untrusted<{ productId: number; isActive: boolean }>,
): { ok: true } {
  const id = idOf(input.productId)
  // A flag that is left out reads as false, and so archives.
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    const name = goodsNamed(db, id)
    refuseStandIn(db, id)
    // Only recipes of active menu items hold an ingredient back; those of archived ones do not.
    const cooked = `SELECT 1 FROM menu_recipes r JOIN products m ON m.id = r.menu_item_id
      WHERE r.ingredient_product_id = ? AND m.is_active = 1 LIMIT 1`
    // Recipes leave archived ingredients out of cost and stock, so a dish still on the menu would
    // go on as if it didn't need this one. Reactivating has no such effect and skips the question.
    if (!isActive && get(db, cooked, id))
      throw new Error('Remove this ingredient from active menu recipes before archiving it')
    update(db, 'products', id, {
      is_active: isActive,
      archived_at: isActive ? null : now().toISOString(),
      updated_at: sqlTime(),
    })
    const action = isActive ? 'PRODUCT_REACTIVATED' : 'PRODUCT_ARCHIVED'
    audit(db, { user: session.userId, action, type: 'product', id, details: { name } })
    return { ok: true }
  })
}

/**
 * Removes the row for good, so it asks for more than archiving does: no history, no further unit
 * and no open paper.
 */
function deleteUnusedProduct({ db, session }: Request, input: Untrusted<{ productId: number }>): { ok: true } {
  const id = idOf(input.productId)
  return tx(db, () => {
    const name = goodsNamed(db, id)
    // The id is bound once and used throughout as ?1. Papers count here in whatever state they
    // are, so even a closed tender keeps its item, and so does a single past price change.
    const used = get(
      db,
      `SELECT 1 WHERE EXISTS (SELECT 1 FROM inventory_movements WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM sale_items WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM service_order_items WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM menu_recipes WHERE ingredient_product_id = ?1)
         OR EXISTS (SELECT 1 FROM stock_count_items WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM tender_lines WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM customer_order_lines_v24 WHERE product_id = ?1)
         OR EXISTS (SELECT 1 FROM v2_stock_transfer_items WHERE local_product_id = ?1)
         OR EXISTS (SELECT 1 FROM v2_stock_observations WHERE local_product_id = ?1)
         OR EXISTS (SELECT 1 FROM price_history WHERE product_id = ?1)`,
      id,
    )
    if (used) throw new Error('This item already has business history. Archive it instead.')
    // Archived units count too, as is_active is not asked.
    if (get(db, 'SELECT 1 FROM product_unit_conversions WHERE product_id = ?', id))
      throw new Error('This item has been given another unit to buy or sell it in. Archive it instead.')
    // Finds what the tables above don't hold: quotations and the papers of other desktops, whose
    // lines lie in JSON. It reads the item's unit from its product row, so it has to run before
    // the delete.
    const paper = paperCounting(db, id)
    if (paper) throw new Error(`This item stands on ${paper}. Archive it instead.`)
    run(db, 'DELETE FROM products WHERE id = ?', id)
    removeTaxAssignment(db, 'product', id, session.userId)
    // The name was read at the start, since the row is gone by now.
    audit(db, { user: session.userId, action: 'PRODUCT_DELETED', type: 'product', id, details: { name } })
    return { ok: true }
  })
}

interface ProductReceipt {
  readonly id: number
  readonly createdAt: string
  /**
   * In the unit beside it, which need not be the unit of the stock.
   */
  readonly quantity: number
  readonly unit: string
  /** Owners only. */
  readonly purchaseUnitCost?: number | null
  /**
   * As noted on the movement at the time, so renaming the supplier later leaves it unchanged.
   */
  readonly supplierName: string | null
  readonly supplierReference: string | null
  readonly note: string | null
  readonly receivedBy: string
}

/**
 * The latest 50 receipts of one product, newest first. A movement noted as 2 boxes that added 24
 * pieces shows as 2 boxes; one without a display quantity and unit falls back to the 24 and the
 * product's present unit. For anyone but an owner the cost column isn't selected at all, so the
 * field is absent rather than null.
 */
function listReceipts({ db, session }: Request, productId: unknown): ProductReceipt[] {
  return all<ProductReceipt>(
    db,
    `SELECT m.id, m.created_at AS createdAt, COALESCE(m.display_quantity, m.quantity_delta) AS quantity,
       COALESCE(m.display_unit_snapshot, p.unit) AS unit,
       ${session.role === 'owner' ? 'm.purchase_unit_cost AS purchaseUnitCost,' : ''}
       m.supplier_name_snapshot AS supplierName, m.supplier_reference AS supplierReference, m.note,
       u.full_name AS receivedBy
     FROM inventory_movements m JOIN products p ON p.id = m.product_id JOIN users u ON u.id = m.user_id
     WHERE m.product_id = ? AND m.movement_type = 'RECEIVE'
     ORDER BY m.id DESC LIMIT 50`,
    idOf(productId),
  )
}

/**
 * Only unpacks the request: the checks, the transaction and the audit are in the function it
 * calls, which takes a database and session so that it can also run outside a request.
 */
function updateProduct({ db, session }: Request, input: Untrusted<ProductEdit & { productId: number }>): { ok: true } {
  return updateRetailProductLocal(db, session, input)
}

/**
 * Housekeepers may look, add and import, but changing, archiving or deleting what exists, and
 * setting its units, is for owners. The receipts take a bare id instead of an object, hence
 * onValue.
 */
export const products = {
  list: operation({ roles: ['owner', 'housekeeper'] }, listProducts),
  create: operation({ roles: ['owner', 'housekeeper'] }, createProduct),
  update: operation({ roles: ['owner'] }, updateProduct),
  setActive: operation({ roles: ['owner'] }, setProductActive),
  deleteUnused: operation({ roles: ['owner'] }, deleteUnusedProduct),
  receipts: onValue<number>()({ roles: ['owner', 'housekeeper'] }, listReceipts),
  unitConversions: operation({ roles: ['owner', 'housekeeper'] }, listUnits),
  saveUnitConversion: operation({ roles: ['owner'] }, saveUnit),
  disableUnitConversion: operation({ roles: ['owner'] }, disableUnit),
  selectCsv: operation({ roles: ['owner', 'housekeeper'] }, selectCsv),
  importCsv: operation({ roles: ['owner', 'housekeeper'] }, importCsv),
}
