import { sqlTime } from '../../db/clock.ts'
import { mapId } from '../../db/globalIds.ts'
import { type Db, get, run, type SqlValue, value } from '../../db/sql.ts'
import { withoutCapture } from '../../journal/capture.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { moveStock, type StockedProduct, takeCost } from '../../stock/ledger.ts'
import { isProductEditedSince } from '../../sync/inbound/history.ts'
import type { StockTransferSnapshot } from './records.ts'

export interface TransferProduct extends StockedProduct {
  readonly sku: string | null
  readonly barcode: string | null
  readonly isActive: number
}

/** Each of the three columns has a unique index; that of the SKU takes no regard of case. */
export function productBy(db: Db, column: 'id' | 'sku' | 'barcode', key: SqlValue): TransferProduct | undefined {
  return get(
    db,
    `SELECT id, name, sku, barcode, unit, cost_price AS costPrice, stock_quantity AS stockQuantity, is_active AS isActive
     FROM products WHERE ${column} = ?`,
    key,
  )
}

export const isSameWord = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()

/** Products leave before transfers: what the receiving desktop has changed of the cost since may be here already. */
const isCostNewer = (db: Db, productId: number, { occurred_at, device_id }: SyncEventEnvelope) =>
  isProductEditedSince(db, mapId(db, 'product', productId) ?? '', occurred_at, device_id)

/** Goods that first went out from here at this cost: they come back unsold, and new ones may cost something else by now. */
const areOwnGoods = (db: Db, productId: number, unitCost: number | null) =>
  value(
    db,
    'SELECT direction FROM v2_stock_transfer_movements WHERE product_id = ? AND unit_cost IS ? ORDER BY id LIMIT 1',
    productId,
    unitCost,
  ) === 'OUT'

/**
 * Moves the stock of every line, all of which must be linked. What comes in new brings its cost along, as a delivery does.
 * No event is written of either: the transfer's own one, `told` on the other devices of the branch, takes both there.
 */
export function moveTransferStock(
  db: Db,
  { transferId, transferNumber, items }: StockTransferSnapshot,
  direction: 'OUT' | 'IN',
  userId: number,
  told?: SyncEventEnvelope,
): void {
  withoutCapture(db, () => {
    for (const { localProductId, quantity, unitCost, baseUnit } of items) {
      const productId = localProductId as number
      const delta = direction === 'OUT' ? -quantity : quantity
      moveStock(db, {
        productId,
        type: 'CORRECTION',
        movedFor: 'transfer',
        delta,
        unitCost,
        reason: `Transfer ${direction.toLowerCase()} ${transferNumber}`,
        reference: transferNumber,
        userId,
        unit: { displayUnit: baseUnit, baseUnit, factorToBase: 1, displayQuantity: delta },
      })
      if (direction === 'IN' && !areOwnGoods(db, productId, unitCost) && !(told && isCostNewer(db, productId, told)))
        takeCost(db, productId, unitCost)
      // Two products of the source may be one here.
      run(
        db,
        `INSERT INTO v2_stock_transfer_movements (transfer_id, direction, product_id, quantity, unit_cost, user_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (transfer_id, direction, product_id) DO UPDATE SET quantity = ROUND(quantity + excluded.quantity, 6)`,
        transferId,
        direction,
        productId,
        quantity,
        unitCost,
        userId,
        sqlTime(),
      )
    }
  })
}
