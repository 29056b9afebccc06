/** Goods that are promised to a won tender stay on the shelf and in the stock figure, but nobody else may take them. */

import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { type Db, get } from '../db/sql.ts'

/** What a row of `tender_stock_reservations` still promises. It holds that much only while it is active. */
export const openQuantity = 'MAX(0, ROUND(quantity_reserved - quantity_dispatched - quantity_released, 6))'

interface TenderStockAvailability {
  readonly stock: number
  readonly reservedByOthers: number
  readonly available: number
}

/** `without` names the tender, or the one line, that asks: what is promised to it is free for it. */
export function freeStock(
  db: Db,
  productId: number,
  without: { readonly tenderId?: number; readonly lineId?: number } = {},
): TenderStockAvailability {
  const { stock, reservedByOthers } = get(
    db,
    `SELECT COALESCE((SELECT stock_quantity FROM products WHERE id = ?1), 0) AS stock,
       TOTAL(${openQuantity}) AS reservedByOthers
     FROM tender_stock_reservations
     WHERE product_id = ?1 AND status = 'active' AND tender_id IS NOT ?2 AND tender_line_id IS NOT ?3`,
    productId,
    without.tenderId,
    without.lineId,
  ) as Omit<TenderStockAvailability, 'available'>
  return { stock, reservedByOthers, available: Math.max(0, roundBaseQuantityV3(stock - reservedByOthers)) }
}
