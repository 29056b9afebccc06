import { sqlTime } from '../db/clock.ts'
import { mapId } from '../db/globalIds.ts'
import { type Db, get, tx, unlessTaken, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asNumber, idOf } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import type { Session } from '../shared/session.ts'
import { countHolding, revalueCount } from '../stock/counts.ts'
import { codeTaken, placeInCatalog, productColumns } from './productCreation.ts'
import {
  type ItemType,
  normalizeUnit,
  type ProductInput,
  readLabels,
  readPreferredSupplier,
  readPrices,
  readThreshold,
  requireItemType,
} from './productInput.ts'

interface Stored {
  readonly name: string
  readonly sku: string | null
  readonly barcode: string | null
  readonly category: string | null
  readonly itemType: ItemType
  readonly unit: string
  readonly costPrice: number
  readonly sellingPrice: number
}

/** What the business has done with an item; it decides what may still change. */
interface History {
  readonly inventoryMovements: number
  readonly sales: number
  readonly commandes: number
  readonly recipeReferences: number
}

function historyOf(db: Db, productId: number): History {
  return get<History>(
    db,
    `SELECT
       (SELECT COUNT(*) FROM inventory_movements WHERE product_id = ?1) AS inventoryMovements,
       (SELECT COUNT(*) FROM sale_items WHERE product_id = ?1) AS sales,
       (SELECT COUNT(*) FROM service_order_items WHERE product_id = ?1) AS commandes,
       (SELECT COUNT(*) FROM menu_recipes WHERE ingredient_product_id = ?1) AS recipeReferences`,
    productId,
  ) as History
}

/** The tenders, orders and quotations of the business's other desktops, which share its products. */
const papersOfOthers = ['v2_tender_snapshots', 'v2_customer_order_snapshots', 'v2_quotation_snapshots']
  .map((copies) => `SELECT payload_json FROM ${copies}`)
  .join(' UNION ALL ')

function isInOpenTransfer(db: Db, productId: number): boolean {
  const transfer = get(
    db,
    `SELECT 1 FROM v2_stock_transfers t JOIN v2_stock_transfer_items i ON i.transfer_id = t.id
     WHERE t.status IN ('created', 'dispatched') AND i.local_product_id = ?`,
    productId,
  )
  return transfer !== undefined
}

/**
 * The number of an open paper that counts the item in its present unit: in another, the same quantity would be other
 * goods. A draft does too, for it goes out as it was written.
 */
export function paperCounting(db: Db, productId: number): string | undefined {
  return value(
    db,
    `SELECT t.tender_number FROM tenders t JOIN tender_lines l ON l.tender_id = t.id
     WHERE t.status IN ('draft', 'submitted', 'evaluation', 'won')
       AND l.product_id = ?1 AND l.unit = ?2 COLLATE NOCASE
     UNION ALL
     SELECT o.order_number FROM customer_orders_v24 o JOIN customer_order_lines_v24 l ON l.order_id = o.id
     WHERE o.status = 'confirmed' AND l.product_id = ?1 AND l.unit = ?2
     UNION ALL
     SELECT q.quote_number FROM quotations_v24 q, json_each(q.payload_json, '$.lines') line
     WHERE q.status IN ('draft', 'presented', 'accepted')
       AND line.value ->> 'product_id' = ?3 AND line.value ->> 'unit' = ?2
     UNION ALL
     SELECT COALESCE(payload_json ->> 'tender_number', payload_json ->> 'order_number', payload_json ->> 'quote_number')
     FROM (${papersOfOthers}), json_each(payload_json, '$.lines') line
     WHERE payload_json ->> 'status' IN
         ('draft', 'submitted', 'evaluation', 'won', 'confirmed', 'presented', 'accepted')
       AND line.value ->> 'product_id' = ?3 AND line.value ->> 'unit' = ?2 COLLATE NOCASE
     LIMIT 1`,
    productId,
    value<string>(db, 'SELECT unit FROM products WHERE id = ?', productId) ?? null,
    mapId(db, 'product', productId) ?? null,
  )
}

function refuseUnitChange(db: Db, productId: number, unit: string, isUsed: boolean): void {
  if (isUsed || isInOpenTransfer(db, productId))
    throw new Error('Unit cannot be changed after this item has business history')
  const paper = paperCounting(db, productId)
  if (paper) throw new Error(`Unit cannot be changed while ${paper} counts this item in ${unit}`)
  const other = value<string>(
    db,
    `SELECT u.name FROM product_unit_conversions c JOIN units u ON u.id = c.unit_id
     WHERE c.product_id = ? AND c.is_active = 1 ORDER BY u.name`,
    productId,
  )
  if (other)
    throw new Error(
      `Unit cannot be changed while this item also has the unit ${other}. Archive that unit first, or add a new product.`,
    )
  const count = countHolding(db, productId)
  if (count)
    throw new Error(
      `Unit cannot be changed while stock count ${count} holds this item in ${unit}. Cancel that count first, or finish it and add a new product.`,
    )
}

/** An edit of what is known here only from its sales would replace the product on the desktop that keeps it. */
export function refuseStandIn(db: Db, productId: number): void {
  if (value(db, 'SELECT is_stand_in FROM products WHERE id = ?', productId))
    throw new Error('This item is kept on another desktop')
}

function refuseTypeChange(from: ItemType, to: ItemType, history: History): void {
  if (from === 'stock' && to === 'retail' && history.recipeReferences > 0)
    throw new Error(
      'This raw material is used by a menu recipe. Remove or replace it in the recipe before changing it to a retail sale item.',
    )
  if (from === 'retail' && to === 'stock' && history.sales + history.commandes > 0)
    throw new Error(
      'A retail item with sales or Commande history cannot be changed to raw material. Archive it and create a raw-material item instead.',
    )
}

/** Every field: one that a form left out would be cleared. */
export type ProductEdit = Required<Omit<ProductInput, 'openingStock'>>

/**
 * Where each field stands, in `products p` and its category `c`. Whoever changes one hands all others back as they are,
 * but for a subcategory or supplier that was archived since: an edit refuses those.
 */
export const editedFields: Readonly<Record<keyof ProductEdit, string>> = {
  name: 'p.name',
  sku: 'p.sku',
  barcode: 'p.barcode',
  category: 'c.name',
  subcategoryId: '(SELECT id FROM subcategories WHERE id = p.subcategory_id AND is_active = 1)',
  itemType: 'p.item_type',
  unit: 'p.unit',
  costPrice: 'p.cost_price',
  sellingPrice: 'p.selling_price',
  lowStockThreshold: 'p.low_stock_threshold',
  preferredSupplierId: '(SELECT id FROM suppliers WHERE id = p.preferred_supplier_id AND is_active = 1)',
}

/**
 * Replaces an item's fields; a field that is absent is cleared. Its stock, its price range and whether it is archived
 * stay. Also applies the price changes that an owner sends from elsewhere.
 */
export function updateRetailProductLocal(
  db: Db,
  session: Session,
  input: Untrusted<ProductEdit & { productId: number }>,
): { ok: true } {
  const id = idOf(input.productId)
  return tx(db, () => {
    const stored = get<Stored & { stockQuantity: number }>(
      db,
      `SELECT p.name, p.sku, p.barcode, c.name AS category, p.item_type AS itemType, p.unit, p.cost_price AS costPrice,
         p.selling_price AS sellingPrice, p.stock_quantity AS stockQuantity
       FROM products p LEFT JOIN categories c ON c.id = p.category_id
       WHERE p.id = ? AND p.item_type <> 'menu'`,
      id,
    )
    if (!stored) throw new Error('Product not found')
    refuseStandIn(db, id)
    const { stockQuantity, ...before } = stored
    const labels = readLabels(input)
    // The earliest versions let people type one, such as "Kg" or "L".
    const unit = input.unit === before.unit ? before.unit : normalizeUnit(input.unit)
    const itemType = requireItemType(input.itemType ?? before.itemType)

    const history = historyOf(db, id)
    const isUsed = Object.values(history).some((count) => count > 0)
    if (unit !== before.unit) refuseUnitChange(db, id, before.unit, isUsed)
    refuseTypeChange(before.itemType, itemType, history)

    const place = placeInCatalog(db, labels.category, input.subcategoryId ? asNumber(input.subcategoryId) : null)
    const prices = readPrices(input, itemType)
    const lowStockThreshold = readThreshold(input.lowStockThreshold, unit)
    if (before.itemType === 'stock' && itemType === 'retail' && prices.sellingPrice === 0)
      throw new Error('Enter a selling price greater than 0 before changing this raw material to a retail sale item')
    const preferredSupplierId = readPreferredSupplier(db, input.preferredSupplierId)

    const product = {
      ...labels,
      subcategoryId: place.subcategoryId,
      itemType,
      unit,
      ...prices,
      lowStockThreshold,
      preferredSupplierId,
    }
    const columns = { ...productColumns(product, place), updated_at: sqlTime() }
    unlessTaken(codeTaken, () => update(db, 'products', id, columns))
    revalueCount(db, id, prices.costPrice, isUsed)
    const { lowStockThreshold: _, ...after } = product
    const entry = { user: session.userId, type: 'product', id }
    audit(db, { ...entry, action: 'PRODUCT_UPDATED', details: { before, after } })
    if (itemType !== before.itemType) {
      const details = { name: labels.name, from: before.itemType, to: itemType, stockQuantity, history }
      audit(db, { ...entry, action: 'PRODUCT_TYPE_CHANGED', details })
    }
    return { ok: true }
  })
}
