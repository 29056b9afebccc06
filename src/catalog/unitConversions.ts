/*
 * Manages the further units in which a product can be sold besides its base unit. A unit's name
 * and symbol are shared by all products, while the factor and the selling price belong to one pair
 * of product and unit. Saving and disabling each run in a transaction with their audit entry, and
 * like listing they answer with the product's choices as they then stand. Conversions are never
 * deleted here, only taken out of use, so saving the same unit again revives the old row.
 */
import { type ProductUnitChoice, productUnitChoicesV3 } from '../business/units/choices.ts'
import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { sqlTime } from '../db/clock.ts'
import { type Db, get, insert, run, tx, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asNumber, idOf, optionalAmount, optionalText, plausibleAmount, safeText } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'

/** A unit without what it costs to buy, which only owners see. */
export type PricedUnit = Omit<ProductUnitChoice, 'purchaseCost'> & { readonly purchaseCost?: number }

/**
 * Builds a new object in which the key is absent, not merely undefined, and leaves the given unit
 * unchanged.
 */
export function withoutPurchaseCost({ purchaseCost: _, ...unit }: PricedUnit): PricedUnit {
  return unit
}

interface UnitProduct {
  readonly id: number
  readonly unit: string
  readonly sellingPrice: number
  readonly costPrice: number
}

/**
 * Ends with its WHERE clause so that callers can append further conditions with AND.
 */
const unitProduct = 'SELECT id, unit, selling_price AS sellingPrice, cost_price AS costPrice FROM products WHERE id = ?'

export function listUnits({ db, session }: Request, input: Untrusted<{ productId: number }>): PricedUnit[] {
  const product = get<UnitProduct>(db, `${unitProduct} AND item_type <> 'menu'`, idOf(input.productId))
  if (!product) throw new Error('Product not found')
  const units = productUnitChoicesV3(db, product)
  return session.role === 'owner' ? units : units.map(withoutPurchaseCost)
}

/** The unit of that name in any letter case, in use from now on; a new symbol replaces the old one. */
function unitNamed(db: Db, name: string, symbol: string | null): number {
  const time = sqlTime()
  // Finds "Box" when asked for "box", and the stored spelling then stays.
  const known = value<number>(db, 'SELECT id FROM units WHERE name = ? COLLATE NOCASE', name)
  if (known === undefined)
    return insert(db, 'units', { name, symbol, is_active: 1, created_at: time, updated_at: time })
  // COALESCE keeps the old symbol where none is given. The row is shared, so a new symbol shows
  // for other products with this unit too.
  run(
    db,
    'UPDATE units SET symbol = COALESCE(?, symbol), is_active = 1, updated_at = ? WHERE id = ?',
    symbol,
    time,
    known,
  )
  return known
}

interface ConversionInput {
  readonly productId: number
  readonly displayUnit: string
  readonly symbol?: string
  /**
   * How many base units one display unit holds: 12 for a box of twelve pieces.
   */
  readonly factorToBase: number | string
  readonly sellingPrice?: number | string | null
}

export function saveUnit({ db, session }: Request, input: Untrusted<ConversionInput>): PricedUnit[] {
  const product = get<UnitProduct>(
    db,
    `${unitProduct} AND is_active = 1 AND item_type <> 'menu'`,
    idOf(input.productId),
  )
  if (!product) throw new Error('Product not found')
  const displayUnit = safeText(input.displayUnit, 'Display unit', 30).toLowerCase()
  // Both sides are in lower case, so "KG" is refused for a product whose base unit is "kg".
  if (displayUnit === product.unit.toLowerCase()) throw new Error('The base unit is already available for this product')
  // Judged once rounded: a factor that is stored as 0 would sell goods without taking any.
  const entered = plausibleAmount(asNumber(input.factorToBase))
  const factorToBase = roundBaseQuantityV3(entered)
  // NaN <= 0 is false, so the finite test is what stops a factor that is not a number.
  if (!Number.isFinite(factorToBase) || factorToBase <= 0)
    throw new Error('Conversion factor must be greater than zero')
  const sellingPrice = optionalAmount(input.sellingPrice, 'Selling price')
  const symbol = optionalText(input.symbol, 20)

  // The unit is found or created in the same transaction as the conversion, so a failed save
  // leaves no new unit behind.
  return tx(db, () => {
    const unitId = unitNamed(db, displayUnit, symbol)
    // Saving a pair that exists replaces its factor and price and puts it back in use; created_at
    // keeps its first value.
    run(
      db,
      `INSERT INTO product_unit_conversions
         (product_id, unit_id, factor_to_base, selling_price, is_active, created_at, updated_at)
       VALUES (?1, ?2, ?3, ?4, 1, ?5, ?5)
       ON CONFLICT (product_id, unit_id) DO UPDATE SET factor_to_base = excluded.factor_to_base,
         selling_price = excluded.selling_price, is_active = 1, updated_at = excluded.updated_at`,
      product.id,
      unitId,
      factorToBase,
      sellingPrice,
      sqlTime(),
    )
    // Records the factor as entered, which may differ from the rounded one in the table.
    const details = { displayUnit, factorToBase: entered, sellingPrice }
    const entry = { user: session.userId, type: 'product', id: product.id }
    audit(db, { ...entry, action: 'PRODUCT_UNIT_CONVERSION_SAVED', details })
    return productUnitChoicesV3(db, product)
  })
}

export function disableUnit(
  { db, session }: Request,
  input: Untrusted<{ productId: number; unitId: number }>,
): PricedUnit[] {
  const productId = idOf(input.productId)
  const unitId = idOf(input.unitId)
  if (!unitId) throw new Error('Invalid unit')
  return tx(db, () => {
    // SQLite counts matched rows even where the value stays the same, so disabling twice succeeds.
    // No changes means that this pair was never saved.
    const { changes } = run(
      db,
      'UPDATE product_unit_conversions SET is_active = 0, updated_at = ? WHERE product_id = ? AND unit_id = ?',
      sqlTime(),
      productId,
      unitId,
    )
    // Asks without the condition on is_active, so a unit of an archived product can still be
    // disabled.
    const product = get<UnitProduct>(db, unitProduct, productId)
    if (!changes || !product) throw new Error('Product unit conversion not found')
    const entry = { user: session.userId, type: 'product', id: productId }
    audit(db, { ...entry, action: 'PRODUCT_UNIT_CONVERSION_DISABLED', details: { unitId } })
    return productUnitChoicesV3(db, product)
  })
}
