import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { batchFigures } from '../catalog/menu/batchFigures.ts'
import type { Db } from '../db/sql.ts'
import { FRACTION_NOISE, QUANTITY_TOLERANCE } from '../shared/quantities.ts'
import { freeStock } from '../stock/freeStock.ts'
import { type MovementUnit, moveStock, type StockedProduct } from '../stock/ledger.ts'

interface Deduction {
  readonly product: StockedProduct
  /** In the product's own unit. */
  quantity: number
  readonly reasons: Set<string>
  /** How it was counted, while all of it was sold in one and the same unit. */
  counted: MovementUnit | undefined
}

/** What one sale takes out of stock: one entry a product, however many lines took from it. */
export class Deductions {
  readonly #byProduct = new Map<number, Deduction>()
  readonly #servings = new Map<number, number>()
  #today: ReturnType<typeof batchFigures> | undefined
  readonly #takesPrepared: boolean

  /** Without `takesPrepared` the prepared food is of an earlier day, and today's batches aren't asked for it. */
  constructor(takesPrepared: boolean) {
    this.#takesPrepared = takesPrepared
  }

  take(product: StockedProduct, quantity: number, reason: string, counted?: MovementUnit): void {
    const known = this.#byProduct.get(product.id)
    if (!known) {
      this.#byProduct.set(product.id, {
        product,
        quantity: roundBaseQuantityV3(quantity),
        reasons: new Set([reason]),
        counted,
      })
      return
    }
    known.quantity = roundBaseQuantityV3(known.quantity + quantity)
    known.reasons.add(reason)
    known.counted = addCounted(known.counted, counted)
  }

  /** Servings of a batch move no stock: that left when they were prepared. But the day must have them, for all lines. */
  takePrepared(db: Db, item: StockedProduct, quantity: number): void {
    if (!this.#takesPrepared) return
    this.#today ??= batchFigures(db)
    const { available } = this.#today(item.id)
    const taken = (this.#servings.get(item.id) ?? 0) + quantity
    if (available + FRACTION_NOISE < taken)
      throw new Error(
        `${item.name}: only ${available} prepared ${item.unit || 'serving'} available. Record preparation before selling more.`,
      )
    this.#servings.set(item.id, taken)
  }

  /** Refuses the sale at the first product that has too little left. */
  check(db: Db, tellsStock: boolean): void {
    for (const { product, quantity } of this.#byProduct.values()) {
      const { available } = freeStock(db, product.id)
      if (available + QUANTITY_TOLERANCE >= quantity) continue
      throw new Error(
        tellsStock
          ? `${product.name}: only ${available} ${product.unit} available after tender commitments`
          : `${product.name}: insufficient stock for this sale`,
      )
    }
  }

  post(db: Db, sale: { readonly id: number; readonly number: string; readonly userId: number }): void {
    for (const { product, quantity, reasons, counted } of this.#byProduct.values()) {
      const note = [...reasons].join('; ')
      const unit = counted ?? {
        displayUnit: product.unit,
        baseUnit: product.unit,
        factorToBase: 1,
        displayQuantity: quantity,
      }
      moveStock(db, {
        productId: product.id,
        type: 'SALE',
        delta: -quantity,
        unitCost: product.costPrice,
        reason: `Sale ${sale.number} · ${note}`,
        reference: sale.number,
        note,
        userId: sale.userId,
        saleId: sale.id,
        unit: { ...unit, displayQuantity: -unit.displayQuantity },
      })
    }
  }
}

function addCounted(known: MovementUnit | undefined, more: MovementUnit | undefined): MovementUnit | undefined {
  if (!known || !more || known.displayUnit !== more.displayUnit || known.factorToBase !== more.factorToBase)
    return undefined
  return { ...known, displayQuantity: roundBaseQuantityV3(known.displayQuantity + more.displayQuantity) }
}
