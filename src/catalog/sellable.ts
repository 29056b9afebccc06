import { getSettings } from '../business/settings/record.ts'
import { attachProductUnitsV3 } from '../business/units/choices.ts'
import { all } from '../db/sql.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { readSelection, type Selection, selected } from './selection.ts'
import { type PricedUnit, withoutPurchaseCost } from './unitConversions.ts'

/** What the till may sell. Salespeople get no costs, and stock figures only where the business shows them. */
export interface SellableItem {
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
  readonly productionMode: 'made_to_order' | 'batch_prepared'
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

/**
 * Everything that the till may sell, or of these products what may still be sold: after a sale the till asks only for
 * what it sold. Menu items join with their recipes; until then a shop sells goods.
 */
function listSellable({ db, session }: Request, input: Untrusted<Selection>): SellableItem[] {
  const settings = getSettings(db)
  if (settings?.businessType === 'cafe') return []
  const only = readSelection(input)
  const goods = all<StockedItem>(
    db,
    `SELECT p.id, p.sku, p.barcode, p.name, p.item_type AS itemType, p.unit, p.cost_price AS costPrice,
       p.selling_price AS sellingPrice, p.stock_quantity AS stockQuantity, p.low_stock_threshold AS lowStockThreshold,
       p.min_sell_price AS minSellPrice, p.max_sell_price AS maxSellPrice, p.menu_production_mode AS productionMode,
       p.is_active AS isActive, c.name AS category
     FROM products p LEFT JOIN categories c ON c.id = p.category_id
     WHERE p.item_type = 'retail' AND p.is_active = 1 ${only ? selected : ''}
     ORDER BY c.name COLLATE NOCASE, p.name`,
    ...(only ? [only] : []),
  )
  const items = attachProductUnitsV3(db, goods)
  if (session.role === 'owner')
    return items.map((item) => ({ ...item, maxSellQuantity: item.stockQuantity, available: item.stockQuantity > 0 }))
  return items.map((item) => {
    const stock = settings?.salespersonShowStock ? item.stockQuantity : null
    return {
      ...item,
      costPrice: null,
      lowStockThreshold: null,
      stockQuantity: stock,
      unitOptions: item.unitOptions.map(withoutPurchaseCost),
      maxSellQuantity: stock,
      available: item.stockQuantity > 0,
    }
  })
}

export const catalog = {
  listSellable: operation({ roles: ['owner', 'salesperson'] }, listSellable),
}
