import { sqlTime } from '../db/clock.ts'
import { type Db, run } from '../db/sql.ts'

export type InventoryMovementType =
  | 'OPENING_STOCK'
  | 'RECEIVE'
  | 'SALE'
  | 'DAMAGE'
  | 'EXPIRED'
  | 'LOST'
  | 'INTERNAL_USE'
  | 'RETURN_SUPPLIER'
  | 'CUSTOMER_RETURN'
  | 'CORRECTION'

/** A product as far as its stock is concerned, read inside the transaction that changes it. */
export interface StockedProduct {
  readonly id: number
  readonly name: string
  readonly unit: string
  readonly costPrice: number
  readonly stockQuantity: number
}

/** The unit in which a person counted, frozen as it was. The quantity has the sign of the movement. */
export interface MovementUnit {
  readonly displayUnit: string
  readonly baseUnit: string
  readonly factorToBase: number
  readonly displayQuantity: number
}

export interface StockMovement {
  readonly productId: number
  readonly type: InventoryMovementType
  /** What the stock changed by, in base units. */
  readonly delta: number
  /** Cost of one base unit. */
  readonly unitCost: number | null
  readonly reason: string
  readonly reference?: string | null
  readonly note?: string | null
  readonly userId: number
  readonly saleId?: number | null
  readonly supplierId?: number | null
  readonly supplierName?: string | null
  readonly supplierReference?: string | null
  /** Cost of one unit as the person counted. */
  readonly purchaseUnitCost?: number | null
  readonly unit?: MovementUnit
}

/** Two stock figures that differ by less are the same. */
export const STOCK_TOLERANCE = 0.000001

/**
 * Writes one line of the stock ledger. Whoever changes a product's stock calls this in the same transaction with the
 * same difference: the ledger's lines add up to the stock. Lines are never changed; a correction is a new line.
 */
export function recordMovement(db: Db, movement: StockMovement): number {
  const { unit } = movement
  return run(
    db,
    `INSERT INTO inventory_movements
       (product_id, movement_type, quantity_delta, unit_cost, reason, reference, note, user_id, sale_id, supplier_id,
        supplier_name_snapshot, supplier_reference, purchase_unit_cost, display_unit_snapshot, base_unit_snapshot,
        conversion_factor_snapshot, display_quantity, base_quantity, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    movement.productId,
    movement.type,
    movement.delta,
    movement.unitCost,
    movement.reason,
    movement.reference,
    movement.note,
    movement.userId,
    movement.saleId,
    movement.supplierId,
    movement.supplierName,
    movement.supplierReference,
    movement.purchaseUnitCost,
    unit?.displayUnit,
    unit?.baseUnit,
    unit?.factorToBase,
    unit?.displayQuantity,
    unit ? movement.delta : null,
    sqlTime(),
  ).id
}

/** Changes a product's stock by the movement's difference and writes the ledger's line. */
export function moveStock(db: Db, movement: StockMovement): number {
  run(
    db,
    'UPDATE products SET stock_quantity = ROUND(stock_quantity + ?, 6), updated_at = ? WHERE id = ?',
    movement.delta,
    sqlTime(),
    movement.productId,
  )
  return recordMovement(db, movement)
}
