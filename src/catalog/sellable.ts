import { getSettings } from '../business/settings/record.ts'
import { attachProductUnitsV3 } from '../business/units/choices.ts'
import { all, allOfMany, type Db } from '../db/sql.ts'
import { asText, idOf, isGiven } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { bareCode } from '../shared/productCode.ts'
import { type MenuProductionMode, menuSellAvailability } from './menu/availability.ts'
import { readSelection, type Selection, selected } from './selection.ts'
import { type PricedUnit, withoutPurchaseCost } from './unitConversions.ts'

/** What the till may sell. Salespeople get no costs, and stock figures only where the business shows them. */
interface SellableItem {
  readonly id: number
  readonly sku: string | null
  readonly barcode: string | null
  readonly name: string
  readonly itemType: 'retail' | 'menu'
  readonly unit: string
  readonly costPrice: number | null
  readonly sellingPrice: number
  readonly stockQuantity: number | null
  readonly lowStockThreshold: number | null
  readonly minSellPrice: number | null
  readonly maxSellPrice: number | null
  readonly productionMode: MenuProductionMode
  readonly preparationStation: string
  readonly isActive: 1
  readonly category: string | null
  readonly unitOptions: readonly PricedUnit[]
  readonly maxSellQuantity: number | null
  readonly available: boolean
}

type StockedItem = Omit<SellableItem, 'unitOptions' | 'maxSellQuantity' | 'available'> & {
  readonly costPrice: number
  readonly stockQuantity: number
}

function itemsOf(db: Db, itemType: SellableItem['itemType'], only?: string, most = 0): StockedItem[] {
  return allOfMany<StockedItem>(
    db,
    `SELECT p.id, p.sku, p.barcode, p.name, p.item_type AS itemType, p.unit, p.cost_price AS costPrice,
       p.selling_price AS sellingPrice, p.stock_quantity AS stockQuantity, p.low_stock_threshold AS lowStockThreshold,
       p.min_sell_price AS minSellPrice, p.max_sell_price AS maxSellPrice, p.menu_production_mode AS productionMode,
       p.preparation_station AS preparationStation, p.is_active AS isActive, c.name AS category
     FROM products p LEFT JOIN categories c ON c.id = p.category_id
     WHERE ${only ? `+p.item_type = ? ${selected}` : 'p.item_type = ?'} AND p.is_active = 1
     ORDER BY c.name COLLATE NOCASE, p.name ${most > 0 ? 'LIMIT ?' : ''}`,
    itemType,
    ...(only ? [only] : []),
    ...(most > 0 ? [most] : []),
  )
}

function withIngredients(db: Db, { productIds }: Untrusted<Selection>): Untrusted<Selection> {
  if (!Array.isArray(productIds)) return {}
  const ingredients = all<{ id: number }>(db, 'SELECT DISTINCT ingredient_product_id AS id FROM menu_recipes')
  return { productIds: [...productIds, ...ingredients.map(({ id }) => id)] }
}

interface Wanted extends Selection {
  /** A barcode or an SKU, in place of ids. */
  readonly code?: string
  /** The first goods only, which the till shows while it waits for the others. */
  readonly mostGoods?: number
}

/** One product may have the code as its barcode, and another as its SKU. */
function selectionOf(db: Db, input: Untrusted<Wanted>): Untrusted<Selection> {
  if (!isGiven(input.code)) return input
  const bearers = all<{ id: number }>(
    db,
    'SELECT id FROM products WHERE bare_code(barcode) = ?1 OR bare_code(sku) = ?1',
    bareCode(asText(input.code)),
  )
  return { productIds: bearers.map(({ id }) => id) }
}

/**
 * Everything that the till may sell, the menu first. After a sale or a refusal the till asks only for the products
 * concerned, and gets the whole menu and its ingredients with them: a sold tea changes the milk, and the servings of
 * everything made with milk.
 */
function listSellable({ db, session }: Request, input: Untrusted<Wanted>): SellableItem[] {
  const { businessType, salespersonShowStock } = getSettings(db) ?? {}
  const dishes = businessType === 'retail' ? [] : itemsOf(db, 'menu')
  const selection = selectionOf(db, input)
  const only = readSelection(dishes.length > 0 ? withIngredients(db, selection) : selection)
  const goods = businessType === 'cafe' ? [] : itemsOf(db, 'retail', only, idOf(input.mostGoods))
  const availabilityOf = menuSellAvailability(db)
  return attachProductUnitsV3(db, dishes.concat(goods)).map((item) => {
    const most = item.itemType === 'menu' ? availabilityOf(item).maxServings : item.stockQuantity
    if (session.role === 'owner') return Object.assign(item, { maxSellQuantity: most, available: most > 0 })
    return Object.assign(item, {
      costPrice: null,
      lowStockThreshold: null,
      stockQuantity: salespersonShowStock ? item.stockQuantity : null,
      unitOptions: item.unitOptions.map(withoutPurchaseCost),
      maxSellQuantity: salespersonShowStock ? most : null,
      available: most > 0,
    })
  })
}

export const catalog = {
  listSellable: operation({ roles: ['owner', 'salesperson'] }, listSellable),
}
