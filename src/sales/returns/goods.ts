import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { all, type Db } from '../../db/sql.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import { moveStock, type StockMovement } from '../../stock/ledger.ts'

export interface Goods {
  readonly productId: number
  readonly baseQuantity: number
}

export type TakeBack = (movement: StockMovement) => void

/**
 * Takes goods of a sale back into stock, unless they are there. Of another desktop's void or return the server may have
 * refused all but the stock: the sale then stands here as if nothing had come back.
 */
export function takingBack(db: Db, saleId: number, sold: readonly Goods[]): TakeBack {
  const returned = all<Goods>(
    db,
    `SELECT product_id AS productId, -quantity_delta AS baseQuantity FROM inventory_movements
     WHERE sale_id = ? AND movement_type = 'CUSTOMER_RETURN'`,
    saleId,
  )
  const out = new Map<number, number>()
  const count = ({ productId, baseQuantity }: Goods) =>
    out.set(productId, roundBaseQuantityV3((out.get(productId) ?? 0) + baseQuantity))
  for (const goods of [...sold, ...returned]) count(goods)
  return (movement) => {
    const { productId, delta, unit } = movement
    const left = out.get(productId) ?? 0
    count({ productId, baseQuantity: -delta })
    if (left + QUANTITY_TOLERANCE >= delta) moveStock(db, movement)
    else if (left > 0) {
      const baseUnit = unit && { ...unit, displayUnit: unit.baseUnit, factorToBase: 1, displayQuantity: left }
      moveStock(db, { ...movement, delta: left, unit: baseUnit })
    }
  }
}
