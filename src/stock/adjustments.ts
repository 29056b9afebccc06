import { type ProductUnitChoice, resolveProductUnitV3 } from '../business/units/choices.ts'
import { normalizeProductQuantityV3, roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { sqlTime } from '../db/clock.ts'
import { type Db, get, run, tx } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import {
  asNumber,
  asText,
  idOf,
  isAmong,
  isGiven,
  optionalAmount,
  optionalText,
  quantityForUnit,
  safeText,
} from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { QUANTITY_TOLERANCE } from '../shared/quantities.ts'
import type { Session } from '../shared/session.ts'
import { costAfterReceipt, type InventoryMovementType, recordMovement, type StockedProduct } from './ledger.ts'
import { readSupplier } from './suppliers.ts'

export interface AdjustmentInput {
  readonly productId: number
  readonly type: InventoryMovementType
  readonly quantity?: number | string
  /** None is the product's base unit. */
  readonly unitId?: number | null
  /** Corrections only: what is really there; the difference is booked. */
  readonly countedStock?: number | string
  /** Corrections by quantity only: 1 adds, -1 takes away. */
  readonly direction?: 1 | -1
  readonly reason?: string
  readonly note?: string
  readonly reference?: string
  readonly supplierId?: number | null
  readonly supplierReference?: string
  readonly purchaseUnitCost?: number | string
}

interface Change {
  /** In base units. */
  readonly delta: number
  readonly displayQuantity: number
}

const additions: ReadonlySet<InventoryMovementType> = new Set(['RECEIVE', 'CUSTOMER_RETURN'])

/** The movements that a person may record by hand. */
const movementTypes: readonly InventoryMovementType[] = [
  'RECEIVE',
  'DAMAGE',
  'EXPIRED',
  'LOST',
  'INTERNAL_USE',
  'RETURN_SUPPLIER',
  'CUSTOMER_RETURN',
  'CORRECTION',
]

function movementType(value: unknown): InventoryMovementType {
  const type = asText(value)
  if (!isAmong(movementTypes, type)) throw new Error('Invalid inventory adjustment')
  return type
}

function countedChange(product: StockedProduct, countedStock: unknown): Change {
  const counted = quantityForUnit(countedStock, product.unit, 'Counted stock', true)
  const delta = roundBaseQuantityV3(counted - product.stockQuantity)
  if (Math.abs(delta) < QUANTITY_TOLERANCE) throw new Error('Counted stock is already equal to system stock')
  return { delta, displayQuantity: delta }
}

function enteredChange(
  type: InventoryMovementType,
  unit: ProductUnitChoice,
  input: Untrusted<AdjustmentInput>,
): Change {
  const { displayQuantity, baseQuantity } = normalizeProductQuantityV3(
    input.quantity,
    unit,
    quantityForUnit,
    'Quantity',
  )
  const adds =
    additions.has(type) || (type === 'CORRECTION' && isGiven(input.direction) && asNumber(input.direction) >= 0)
  return adds ? { delta: baseQuantity, displayQuantity } : { delta: -baseQuantity, displayQuantity: -displayQuantity }
}

/** One stock movement that a person records by hand. */
export function adjustInventoryLocal(db: Db, session: Session, input: Untrusted<AdjustmentInput>): { id: number } {
  const type = movementType(input.type)
  const reason = safeText(asText(input.reason).trim() || type.replaceAll('_', ' '), 'Reason')
  const note = optionalText(input.note, 500)
  const reference = optionalText(input.reference, 100)
  const received = type === 'RECEIVE'
  const supplierReference = received ? optionalText(input.supplierReference, 120) : null
  const purchaseCost = received ? optionalAmount(input.purchaseUnitCost, 'Purchase cost') : null

  return tx(db, () => {
    const product = get<StockedProduct & { sellingPrice: number }>(
      db,
      `SELECT id, name, unit, cost_price AS costPrice, selling_price AS sellingPrice, stock_quantity AS stockQuantity
       FROM products WHERE id = ? AND is_active = 1`,
      idOf(input.productId),
    )
    if (!product) throw new Error('Product not found')
    const supplier = received ? readSupplier(db, input.supplierId, 'Supplier is unavailable') : undefined
    const corrects = type === 'CORRECTION'
    const unit = resolveProductUnitV3(db, product, corrects ? null : input.unitId)
    const { delta, displayQuantity } =
      corrects && isGiven(input.countedStock)
        ? countedChange(product, input.countedStock)
        : enteredChange(type, unit, input)
    if (product.stockQuantity + delta < -QUANTITY_TOLERANCE)
      throw new Error(`Insufficient stock. Available: ${product.stockQuantity} ${product.unit}`)

    const landedCost = purchaseCost === null ? null : Math.round(purchaseCost / unit.factorToBase)
    const unitCost = costAfterReceipt(product.costPrice, landedCost, purchaseCost)
    const purchaseUnitCost = purchaseCost ?? Math.round(unitCost * unit.factorToBase)
    // Also an unchanged cost is written: with it other devices get the product as it stands.
    run(
      db,
      `UPDATE products SET stock_quantity = ROUND(stock_quantity + ?, 6), cost_price = ?,
         preferred_supplier_id = COALESCE(?, preferred_supplier_id), updated_at = ?
       WHERE id = ?`,
      delta,
      unitCost,
      supplier?.id,
      sqlTime(),
      product.id,
    )
    const id = recordMovement(db, {
      productId: product.id,
      type,
      delta,
      unitCost,
      reason,
      reference,
      note,
      userId: session.userId,
      supplierId: supplier?.id,
      supplierName: supplier?.name,
      supplierReference,
      purchaseUnitCost,
      unit: {
        displayUnit: unit.displayUnit,
        baseUnit: unit.baseUnit,
        factorToBase: unit.factorToBase,
        displayQuantity,
      },
    })
    const details = {
      productId: product.id,
      productName: product.name,
      type,
      delta,
      displayQuantity,
      displayUnit: unit.displayUnit,
      baseUnit: unit.baseUnit,
      conversionFactor: unit.factorToBase,
      reason,
      supplierId: supplier?.id ?? null,
      supplierName: supplier?.name ?? null,
      supplierReference,
      purchaseUnitCost,
    }
    audit(db, { user: session.userId, action: 'INVENTORY_ADJUSTED', type: 'inventory_movement', id, details })
    return { id }
  })
}
