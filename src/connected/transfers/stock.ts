import { sqlTime } from '../../db/clock.ts'
import { type Db, get, run, type SqlValue } from '../../db/sql.ts'
import { withoutCapture } from '../../journal/capture.ts'
import { moveStock, type StockedProduct } from '../../stock/ledger.ts'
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

/**
 * Moves the stock of every line, all of which must be linked. No stock event is written: the transfer's own event takes
 * the change to the other devices of the branch.
 */
export function moveTransferStock(
  db: Db,
  { transferId, transferNumber, items }: StockTransferSnapshot,
  direction: 'OUT' | 'IN',
  userId: number,
): void {
  withoutCapture(db, () => {
    for (const { localProductId, quantity, unitCost, baseUnit } of items) {
      const delta = direction === 'OUT' ? -quantity : quantity
      moveStock(db, {
        productId: localProductId as number,
        type: 'CORRECTION',
        movedFor: 'transfer',
        delta,
        unitCost,
        reason: `Transfer ${direction.toLowerCase()} ${transferNumber}`,
        reference: transferNumber,
        userId,
        unit: { displayUnit: baseUnit, baseUnit, factorToBase: 1, displayQuantity: delta },
      })
      // Two products of the source may be one here.
      run(
        db,
        `INSERT INTO v2_stock_transfer_movements (transfer_id, direction, product_id, quantity, unit_cost, user_id, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (transfer_id, direction, product_id) DO UPDATE SET quantity = ROUND(quantity + excluded.quantity, 6)`,
        transferId,
        direction,
        localProductId,
        quantity,
        unitCost,
        userId,
        sqlTime(),
      )
    }
  })
}
