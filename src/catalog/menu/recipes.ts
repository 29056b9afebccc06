import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { all, type Db } from '../../db/sql.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import { sumOf } from '../../shared/sumOf.ts'
import type { StockedProduct } from '../../stock/ledger.ts'

/** A product of a recipe, with what one serving takes of it in the unit of its stock. */
export interface Ingredient extends StockedProduct {
  readonly menuItemId: number
  readonly itemType: string
  readonly perServing: number
}

type Recipe = readonly Ingredient[]

/** Without those that were archived: these count for nothing, neither in cost nor in stock. */
const ingredients = `
  SELECT r.menu_item_id AS menuItemId, r.stock_quantity_per_serving AS perServing, p.id, p.name, p.unit,
    p.item_type AS itemType, p.cost_price AS costPrice, p.stock_quantity AS stockQuantity
  FROM menu_recipes r CROSS JOIN products p ON p.id = r.ingredient_product_id
  WHERE p.is_active = 1`

export function recipeOf(db: Db, menuItemId: number): Recipe {
  return all<Ingredient>(db, `${ingredients} AND r.menu_item_id = ? ORDER BY p.name, p.id`, menuItemId)
}

/** By the menu item's id. */
export function allRecipes(db: Db): ReadonlyMap<number, Recipe> {
  return Map.groupBy(all<Ingredient>(db, ingredients), ({ menuItemId }) => menuItemId)
}

/** What one serving costs, halves upwards. */
export function recipeCost(recipe: Recipe): number {
  const cost = sumOf(recipe, ({ perServing, costPrice }) => perServing * costPrice)
  // To six decimals first, because 0.145 × 100 is 14.499999999999998.
  return Math.max(0, Math.round(roundBaseQuantityV3(cost)))
}

/** Whole servings until the first ingredient runs out; none without a recipe. */
export function servingsInStock(recipe: Recipe): number {
  if (recipe.length === 0) return 0
  const servings = Math.min(...recipe.map(({ stockQuantity, perServing }) => stockQuantity / perServing))
  // A hair more, because 0.3 / 0.1 is 2.9999999999999996.
  return Math.max(0, Math.floor(servings + FRACTION_NOISE))
}

/** Each large unit with the one that is a thousandth of it. */
const thousandths: ReadonlyMap<string, string> = new Map([
  ['kg', 'g'],
  ['litre', 'ml'],
])

export function recipeQuantityInStockUnit(stockUnit: string, recipeUnit: string, quantity: number): number {
  if (stockUnit === recipeUnit) return quantity
  if (thousandths.get(stockUnit) === recipeUnit) return roundBaseQuantityV3(quantity / 1000)
  if (thousandths.get(recipeUnit) === stockUnit) return roundBaseQuantityV3(quantity * 1000)
  throw new Error(`Recipe unit ${recipeUnit} cannot be converted to inventory unit ${stockUnit}`)
}
