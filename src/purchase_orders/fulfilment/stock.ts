/** The one place where an order moves stock: a dispatch, a return, a replacement or a repair. */
import { productUnitChoicesV3 } from '../../business/units/choices.ts'
import { get, value } from '../../db/sql.ts'
import { otherUnitRefusal } from '../../shared/units.ts'
import { freeStock } from '../../stock/freeStock.ts'
import type { HandOver } from '../../stock/ledger.ts'
import { earlierMoves, goneBefore, moveOnce } from '../../stock/movedBefore.ts'
import { exceeds, remainder } from '../amounts.ts'
import type { AtOrder } from '../commands.ts'
import type { CustomerOrderLine } from '../orders.ts'

export interface StockRules {
  /** The refusal of a line whose goods aren't kept in stock in its unit. */
  readonly unstocked: string
  /** The refusal when what would go out is promised to a tender, or isn't there. */
  readonly short: string
  readonly slack?: number
}

interface StockChange {
  readonly delta: number
  readonly reason: HandOver
  readonly note: string
}

/**
 * The unit in which a line's goods are counted. A tender's line keeps its buyer's word, such as "Reams", and is dispatched
 * in the product's own unit. An old one may ask for boxes of twelve: those stay refused.
 */
export function stockUnitOf({ db, order }: AtOrder, { productId, unit }: CustomerOrderLine): string {
  if (order.originKind !== 'tender') return unit
  const product = get<{ id: number; name: string; unit: string }>(
    db,
    'SELECT id, name, unit FROM products WHERE id = ?',
    productId,
  )
  if (!product) return unit
  return otherUnitRefusal({ ...product, unitOptions: productUnitChoicesV3(db, product) }, unit) ? unit : product.unit
}

/** Answers the id of the ledger's line. */
export function moveOrderStock(at: AtOrder, line: CustomerOrderLine, change: StockChange, rules: StockRules): number {
  const { db, order, actor } = at
  const { productId } = line
  const unit = stockUnitOf(at, line)
  const unitCost = value<number>(
    db,
    "SELECT cost_price FROM products WHERE id = ? AND is_active = 1 AND item_type = 'retail' AND unit = ?",
    productId,
    unit,
  )
  if (productId === null || unitCost === undefined) throw new Error(rules.unstocked)
  const moved = earlierMoves(db, productId).filter(({ reference }) => reference === order.orderNumber)
  const leaving = remainder(-change.delta, goneBefore(moved))
  if (leaving > 0) {
    const { stock, available } = freeStock(db, productId)
    if (exceeds(available, [leaving], rules.slack)) throw new Error(rules.short)
    // The slack must not take the shelf below nothing.
    if (exceeds(stock, [leaving])) throw new Error('Warehouse stock changed; retry')
  }
  const movement = {
    ...change,
    productId,
    type: 'CORRECTION',
    movedFor: 'order',
    unitCost,
    reference: order.orderNumber,
    userId: actor.userId,
    unit: { displayUnit: unit, baseUnit: unit, factorToBase: 1, displayQuantity: change.delta },
  } as const
  return moveOnce(db, movement, moved)
}
