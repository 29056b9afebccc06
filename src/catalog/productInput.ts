import type { Db } from '../db/sql.ts'
import { asNumber, asText, bookedAmount, isGiven, optionalText, quantityForUnit, safeText } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { stockUnits } from '../shared/units.ts'
import { readSupplier } from '../stock/suppliers.ts'

/** What a person may fill in of a retail or stock item, figures as typed; missing fields are empty. */
export interface ProductInput {
  readonly name: string
  readonly sku?: string | null
  readonly barcode?: string | null
  readonly category?: string | null
  readonly subcategoryId?: number | null
  readonly itemType?: ItemType
  readonly unit?: string
  readonly costPrice?: number | string
  readonly sellingPrice?: number | string
  readonly openingStock?: number | string
  readonly lowStockThreshold?: number | string
  readonly preferredSupplierId?: number | null
}

/** Retail items are sold as they are; stock items are bought, counted and used up, but never sold. */
export type ItemType = 'retail' | 'stock'

export interface ProductValues {
  readonly name: string
  readonly sku: string | null
  readonly barcode: string | null
  readonly category: string | null
  readonly subcategoryId: number | null
  readonly itemType: ItemType
  readonly unit: string
  readonly costPrice: number
  readonly sellingPrice: number
  readonly openingStock: number
  readonly lowStockThreshold: number
  readonly preferredSupplierId: number | null
}

/*
 * A new product and an edit share these readers. They read the fields in another order, since the first wrong one refuses:
 * whoever changes the unit of a used item must hear of that first, and not of a threshold that doesn't fit the new one.
 */

export const readProductName = (value: unknown) => safeText(value, 'Product name')
const readCode = (value: unknown) => optionalText(value, 80)

export const readLabels = (input: Untrusted<ProductInput>) => ({
  name: readProductName(input.name),
  sku: readCode(input.sku),
  barcode: readCode(input.barcode),
  category: asText(input.category).trim().slice(0, 100) || null,
})

export const readPrices = (input: Untrusted<ProductInput>, itemType: ItemType) => ({
  costPrice: bookedAmount(input.costPrice),
  sellingPrice: itemType === 'stock' ? 0 : bookedAmount(input.sellingPrice),
})

export const readThreshold = (value: unknown, unit: string) =>
  quantityForUnit(value ?? 0, unit, 'Low-stock threshold', true)

export function normalizeUnit(value: unknown): string {
  const unit = asText(value ?? 'pcs')
    .trim()
    .toLowerCase()
  if (!stockUnits.includes(unit)) throw new Error('Invalid product unit')
  return unit
}

export function requireItemType(value: unknown): ItemType {
  if (value === 'retail' || value === 'stock') return value
  throw new Error('Inventory item type must be retail or stock')
}

export function readPreferredSupplier(db: Db, value: unknown): number | null {
  return readSupplier(db, value, 'Preferred supplier is unavailable')?.id ?? null
}

function readSubcategory(value: unknown): number | null {
  if (!isGiven(value)) return null
  const id = asNumber(value)
  if (!Number.isSafeInteger(id) || id < 1) throw new Error('Invalid subcategory')
  return id
}

/** An import also writes `item_type`. */
type NewProduct = Untrusted<ProductInput> & { readonly item_type?: unknown }

export function readItemType(input: NewProduct): ItemType {
  const type = asText(input.itemType ?? input.item_type ?? 'retail')
  return requireItemType(type.trim().toLowerCase())
}

/** Reads a new product field by field; the first wrong one refuses. */
export function parseProductInput(db: Db, input: NewProduct): ProductValues {
  const labels = readLabels(input)
  const subcategoryId = readSubcategory(input.subcategoryId)
  const itemType = readItemType(input)
  const unit = normalizeUnit(input.unit)
  return {
    ...labels,
    subcategoryId,
    itemType,
    unit,
    ...readPrices(input, itemType),
    openingStock: quantityForUnit(input.openingStock ?? 0, unit, 'Opening stock', true),
    lowStockThreshold: readThreshold(input.lowStockThreshold, unit),
    preferredSupplierId: readPreferredSupplier(db, input.preferredSupplierId),
  }
}
