import type { BusinessSettings } from '../business/settings/record.ts'
import type { MenuProductionMode } from '../catalog/menu/availability.ts'
import { type Db, get } from '../db/sql.ts'
import { idOf } from '../gateway/input.ts'
import type { StockedProduct } from '../stock/ledger.ts'
import type { PriceBounds } from './priceOverrides.ts'

export interface SoldProduct extends StockedProduct, PriceBounds {
  readonly itemType: 'retail' | 'menu'
  readonly sellingPrice: number
  readonly productionMode: MenuProductionMode
  readonly preparationStation: string
}

type BusinessType = BusinessSettings['businessType']

/** What a type of business doesn't sell, and what its users are told. */
const refusals: { readonly [type in BusinessType]?: { itemType: string; message: string } } = {
  retail: { itemType: 'menu', message: 'Prepared menu items are not enabled in Retail mode' },
  cafe: { itemType: 'retail', message: 'Direct retail items are not enabled in Café / Restaurant mode' },
}

/** The product of a line in a sale or an order; none when it is gone, archived or a raw material. */
export function sellableProduct(db: Db, businessType: BusinessType, productId: unknown): SoldProduct | undefined {
  const product = get<SoldProduct>(
    db,
    `SELECT id, name, item_type AS itemType, unit, selling_price AS sellingPrice, cost_price AS costPrice,
       stock_quantity AS stockQuantity, min_sell_price AS minSellPrice, max_sell_price AS maxSellPrice,
       menu_production_mode AS productionMode, preparation_station AS preparationStation
     FROM products WHERE id = ? AND is_active = 1 AND item_type IN ('retail', 'menu')`,
    idOf(productId),
  )
  const refusal = refusals[businessType]
  if (refusal && product?.itemType === refusal.itemType) throw new Error(refusal.message)
  return product
}
