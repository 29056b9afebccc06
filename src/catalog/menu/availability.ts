import type { Db } from '../../db/sql.ts'
import { batchFigures } from './batchFigures.ts'
import { allRecipes, servingsInStock } from './recipes.ts'

/** When the ingredients leave the stock: with each sale, or when a batch is prepared. */
export type MenuProductionMode = 'made_to_order' | 'batch_prepared'

/** What can be sold of a menu item now. The day's figures are those of a batch item, else 0. */
export interface MenuSellAvailability {
  readonly available: boolean
  readonly maxServings: number
  readonly carried: number
  readonly prepared: number
  readonly sold: number
}

interface Dish {
  readonly id: number
  readonly productionMode: MenuProductionMode
}

/** The availability of any menu item. Recipes and the day's figures are each read once, when the first item needs them. */
export function menuSellAvailability(
  db: Db,
  known?: ReturnType<typeof allRecipes>,
): (item: Dish) => MenuSellAvailability {
  let recipes = known
  let today: ReturnType<typeof batchFigures> | undefined
  return ({ id, productionMode }) => {
    if (productionMode === 'batch_prepared') {
      today ??= batchFigures(db)
      const { available: maxServings, ...figures } = today(id)
      return { available: maxServings > 0, maxServings, ...figures }
    }
    recipes ??= allRecipes(db)
    const maxServings = servingsInStock(recipes.get(id) ?? [])
    return { available: maxServings > 0, maxServings, carried: 0, prepared: 0, sold: 0 }
  }
}
