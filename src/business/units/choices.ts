import { all, type Db } from '../../db/sql.ts'
import { idOf, isGiven } from '../../gateway/input.ts'
import { otherUnitRefusal, type ProductInUnits } from '../../shared/units.ts'

/** One unit in which a product can be sold or bought. Prices and costs are for one such unit. */
export interface ProductUnitChoice {
  /** None for the product's own unit. */
  readonly unitId: number | null
  readonly displayUnit: string
  readonly baseUnit: string
  readonly factorToBase: number
  readonly sellingPrice: number
  /** For owners only: whoever answers another role takes it out. */
  readonly purchaseCost: number
  readonly isBase: boolean
}

/** A product row as its table or as the page names it. */
interface ProductWithUnit {
  readonly id: number
  readonly unit?: string | null
  readonly sellingPrice?: number | null
  readonly selling_price?: number | null
  readonly costPrice?: number | null
  readonly cost_price?: number | null
}

interface Conversion {
  readonly productId: number
  readonly unitId: number
  readonly name: string
  readonly factor: number
  readonly price: number | null
}

/** For a whole catalogue it is quicker to read every conversion than to name each product. */
const MOST_NAMED = 1000

/** The unit choices of many products in one query, each with the product's own unit first. */
function choicesOf(db: Db, products: readonly ProductWithUnit[]): ProductUnitChoice[][] {
  const named = products.length > MOST_NAMED ? [] : [JSON.stringify(products.map((product) => product.id))]
  const conversions = Map.groupBy(
    all<Conversion>(
      db,
      `SELECT c.product_id AS productId, c.unit_id AS unitId, u.name, c.factor_to_base AS factor, c.selling_price AS price
       FROM product_unit_conversions c JOIN units u ON u.id = c.unit_id
       WHERE ${named.length > 0 ? 'c.product_id IN (SELECT value FROM json_each(?)) AND' : ''} c.is_active = 1 AND u.is_active = 1
       ORDER BY u.name COLLATE NOCASE`,
      ...named,
    ),
    (conversion) => conversion.productId,
  )
  return products.map((product) => {
    const base: ProductUnitChoice = {
      unitId: null,
      displayUnit: product.unit || 'pcs',
      baseUnit: product.unit || 'pcs',
      factorToBase: 1,
      sellingPrice: product.sellingPrice ?? product.selling_price ?? 0,
      purchaseCost: product.costPrice ?? product.cost_price ?? 0,
      isBase: true,
    }
    const others = (conversions.get(product.id) ?? []).map(({ unitId, name, factor, price }) => ({
      unitId,
      displayUnit: name,
      baseUnit: base.baseUnit,
      factorToBase: factor,
      sellingPrice: price ?? Math.round(base.sellingPrice * factor),
      purchaseCost: Math.round(base.purchaseCost * factor),
      isBase: false,
    }))
    return [base, ...others]
  })
}

export function productUnitChoicesV3(db: Db, product: ProductWithUnit): ProductUnitChoice[] {
  return choicesOf(db, [product])[0] ?? []
}

/** To the rows themselves: a catalogue is too long to copy. */
export function attachProductUnitsV3<Row extends ProductWithUnit>(
  db: Db,
  rows: readonly Row[],
): (Row & { readonly unitOptions: readonly ProductUnitChoice[] })[] {
  const choices = choicesOf(db, rows)
  return rows.map((row, index) => Object.assign(row, { unitOptions: choices[index] ?? [] }))
}

/** The unit that a request names; none means the product's own. */
export function resolveProductUnitV3(db: Db, product: ProductWithUnit, unitId: unknown): ProductUnitChoice {
  const isNamed = isGiven(unitId)
  const id = idOf(unitId)
  if (isNamed && !id) throw new Error('Invalid product unit')
  const choice = productUnitChoicesV3(db, product).find((one) => (isNamed ? one.unitId === id : one.isBase))
  if (!choice) throw new Error('Selected product unit is unavailable')
  return choice
}

/** For a line that names its unit by a word, as a tender's does. */
export function refuseOtherUnit(db: Db, product: ProductWithUnit & Omit<ProductInUnits, 'unitOptions'>, asked: string) {
  const refusal = otherUnitRefusal({ ...product, unitOptions: productUnitChoicesV3(db, product) }, asked)
  if (refusal) throw new Error(refusal)
}
