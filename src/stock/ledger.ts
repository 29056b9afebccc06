import { sqlTime } from '../db/clock.ts'
import { addColumns } from '../db/schema.ts'
import { type Db, insert, run, update, value } from '../db/sql.ts'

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

/** Whom goods are handed to, or come back from, by the reason of the movement. */
export const handOvers = {
  'Tender warehouse dispatch': 'tender',
  'Customer PO warehouse delivery': 'order',
  'Customer PO replacement accepted': 'order',
  'Inspected usable Customer PO return': 'order',
  'Inspected repaired Customer PO return': 'order',
} as const

export type HandOver = keyof typeof handOvers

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
  /** Says of a correction that nothing went missing. It stays on this device: others go by the reason. */
  readonly movedFor?: 'tender' | 'order' | 'transfer'
  /** What of a delivery or return had moved before a restore (movedBefore.ts). It stays on this device too. */
  readonly movedBefore?: number
}

export function migrateStockLedger(db: Db): void {
  // The second is the global id of a sale that is yet to arrive from another device.
  addColumns(db, 'inventory_movements', ['moved_for TEXT', 'awaited_sale TEXT', 'moved_before REAL'])
}

/**
 * Writes one line of the stock ledger. Whoever changes a product's stock calls this in the same transaction with the
 * same difference: the ledger's lines add up to the stock. Lines are never changed; a correction is a new line.
 */
export function recordMovement(db: Db, movement: StockMovement): number {
  const { unit } = movement
  return insert(db, 'inventory_movements', {
    product_id: movement.productId,
    movement_type: movement.type,
    quantity_delta: movement.delta,
    unit_cost: movement.unitCost,
    reason: movement.reason,
    reference: movement.reference,
    note: movement.note,
    user_id: movement.userId,
    sale_id: movement.saleId,
    supplier_id: movement.supplierId,
    supplier_name_snapshot: movement.supplierName,
    supplier_reference: movement.supplierReference,
    purchase_unit_cost: movement.purchaseUnitCost,
    display_unit_snapshot: unit?.displayUnit,
    base_unit_snapshot: unit?.baseUnit,
    conversion_factor_snapshot: unit?.factorToBase,
    display_quantity: unit?.displayQuantity,
    base_quantity: unit ? movement.delta : null,
    moved_for: movement.movedFor,
    moved_before: movement.movedBefore,
    created_at: sqlTime(),
  })
}

/**
 * What a unit of a product costs once more of it came in: as much as the newest one, without averaging. What came free
 * leaves the cost as it is, or the next sales would be pure profit. A product without a cost takes even that of free
 * goods: their share of the transport.
 */
export function costAfterReceipt(cost: number, landedCost: number | null, paid = landedCost): number {
  return paid || !cost ? (landedCost ?? cost) : cost
}

/** Sets the cost of a product, of which more came in, by that rule. */
export function takeCost(db: Db, productId: number, landedCost: number | null, paid?: number | null): void {
  const cost = value<number>(db, 'SELECT cost_price FROM products WHERE id = ?', productId) as number
  update(db, 'products', productId, { cost_price: costAfterReceipt(cost, landedCost, paid) })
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
