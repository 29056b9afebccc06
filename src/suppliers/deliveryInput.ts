/*
 * Turns the untrusted request for a supplier delivery into one checked and valued Delivery, or
 * throws at the first thing that does not fit. readDelivery settles the supplier and the debt
 * terms, reads each item with its product and unit, and has all lines valued in one call. The
 * valued lines are matched to the items by position, so both lists must keep the same order. The
 * cost of each product and the amount paid now come last, because both are worked out from the
 * valuation.
 */
import {
  type AcquisitionCostType,
  type PurchaseValuation,
  preparePurchaseValuationV24,
  type ValuedPurchaseLine,
} from '../business/money/purchases.ts'
import type { PaymentMethod, PaymentMethodCode } from '../business/paymentMethods.ts'
import { requireBusinessWorkflow } from '../business/settings/guards.ts'
import { getSettings } from '../business/settings/record.ts'
import { assertTenderCapabilityV24 } from '../business/tenderPolicy.ts'
import { type ProductUnitChoice, resolveProductUnitV3 } from '../business/units/choices.ts'
import { normalizeProductQuantityV3 } from '../business/units/quantities.ts'
import { dayOrToday } from '../db/localDay.ts'
import { type Db, get } from '../db/sql.ts'
import {
  asText,
  idOf,
  isGiven,
  optionalText,
  plausibleAmount,
  quantityForUnit,
  recordsOf,
  wholeAmount,
} from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { sumOf } from '../shared/sumOf.ts'
import { costAfterReceipt } from '../stock/ledger.ts'
import { readSupplier } from '../stock/suppliers.ts'
import { chosenMethod, chosenTill, type RateTerms, type TillChoice } from './payments.ts'

export interface StockReceiptItem {
  readonly productId: number
  /** None is the product's own unit. */
  readonly unitId?: number | null
  /**
   * Counted in the unit that unitId chooses; readItem converts it to the product's own measure.
   */
  readonly quantity: number | string
  /** Decimal text: one unit as it was bought, in the purchase currency. */
  readonly unitCost: string
  /** What a won tender still has to buy, where the goods are for that. */
  readonly tenderRequirementId?: number | null
}

export interface StockReceiptRequest extends RateTerms, TillChoice {
  readonly supplierId?: number | null
  readonly supplierReference?: string
  readonly notes?: string
  /** The base currency when it is missing, whatever the supplier prefers. */
  readonly currency?: string
  readonly exchangeRate?: string
  readonly acquisitionCosts?: readonly { type: AcquisitionCostType; amount: string; note?: string }[]
  readonly paymentMode?: 'paid' | 'debt'
  /** The older way to say the same. */
  readonly paymentStatus?: 'paid' | 'debt' | 'credit'
  readonly paymentMethod?: PaymentMethodCode
  /**
   * Wins over paymentMethod when both are sent.
   */
  readonly initialPaymentMethod?: PaymentMethodCode
  /**
   * Read for a debt only. A delivery without one pays the whole supplier total, whatever stands
   * here.
   */
  readonly initialPaymentAmount?: number | string
  /**
   * Kept with the debt terms, so it is dropped when the delivery is no debt.
   */
  readonly initialPaymentReference?: string
  readonly dueDate?: string
  readonly creditDueDate?: string
  readonly creditNote?: string
  readonly items: readonly StockReceiptItem[]
}

interface DeliveredProduct {
  readonly id: number
  readonly name: string
  readonly unit: string
  readonly itemType: string
  /** Before the delivery, also on a product's second line. */
  readonly costPrice: number
}

export interface DeliveryLine extends ValuedPurchaseLine {
  readonly product: DeliveredProduct
  readonly unit: ProductUnitChoice
  readonly requirementId: number | undefined
  /** The product's cost before the line, and after the delivery: its first line changes it, the others don't. */
  readonly oldCost: number
  readonly newCost: number
}

interface DebtTerms {
  readonly dueDate: string
  readonly note: string | null
  readonly paymentReference: string | null
}

/** A delivery that was read, checked and valued; nothing of it is written yet. */
export interface Delivery {
  readonly supplier: { readonly id: number; readonly name: string } | undefined
  readonly supplierReference: string | null
  readonly notes: string | null
  /** None for a delivery that is paid at the door. */
  readonly debt: DebtTerms | undefined
  readonly lines: readonly DeliveryLine[]
  readonly valuation: PurchaseValuation
  /**
   * In minor units of the base currency and at most the supplier total; without a debt it is
   * exactly that total.
   */
  readonly paidNow: number
  /** None when nothing is paid now. */
  readonly method: PaymentMethod | undefined
  /**
   * Set only when cash is paid now and the request asks for a till; otherwise null.
   */
  readonly shiftId: number | null
  readonly userId: number
}

function readDebt(db: Db, input: Untrusted<StockReceiptRequest>, hasSupplier: boolean): DebtTerms | undefined {
  // paymentMode outweighs a paymentStatus of 'debt', so 'paid' with 'debt' is no debt; a
  // paymentStatus of 'credit' makes one in either case.
  if ((input.paymentMode || input.paymentStatus) !== 'debt' && input.paymentStatus !== 'credit') return undefined
  // A missing settings record counts as debts being switched off.
  if (!getSettings(db)?.debtsEnabled) throw new Error('Supplier credit is disabled by the Owner in Settings')
  if (!hasSupplier) throw new Error('Choose the supplier before recording a supplier debt')
  return {
    dueDate: dayOrToday(input.dueDate || input.creditDueDate),
    note: optionalText(input.creditNote, 500),
    paymentReference: optionalText(input.initialPaymentReference, 120),
  }
}

/**
 * The capability and the workflow are checked only when a requirement was sent, so an ordinary
 * delivery needs neither. A value that was sent but yields no id is an error, not a missing
 * requirement.
 */
function readRequirement({ db, session }: Request, given: unknown): number | undefined {
  if (!isGiven(given)) return undefined
  const id = idOf(given)
  if (!id) throw new Error('Tender sourcing requirement is invalid')
  assertTenderCapabilityV24(db, session.userId, 'source')
  requireBusinessWorkflow(db, 'tenders')
  return id
}

function readItem(request: Request, item: Untrusted<StockReceiptItem>) {
  const { db } = request
  const product = get<DeliveredProduct>(
    db,
    `SELECT id, name, unit, item_type AS itemType, cost_price AS costPrice
     FROM products WHERE id = ? AND is_active = 1 AND item_type <> 'menu'`,
    idOf(item.productId),
  )
  // An unknown id, an inactive product and a menu item all end here, since the query leaves out
  // each of them.
  if (!product) throw new Error('A selected inventory item is unavailable')
  const unit = resolveProductUnitV3(db, product, item.unitId)
  const quantities = normalizeProductQuantityV3(item.quantity, unit, quantityForUnit, `${product.name} quantity`)
  const unitCost = asText(item.unitCost).trim()
  // Only a blank cost is refused here. The text "0" passes, and costAfterDelivery then treats such
  // a line as free goods.
  if (!unitCost) throw new Error(`${product.name}: purchase unit cost is required`)
  return { product, unit, ...quantities, unitCost, requirementId: readRequirement(request, item.tenderRequirementId) }
}

/**
 * One delivery gives a product one cost, whatever the order of its lines: that of the paid ones together, or a few kilos
 * from the last farmer would set the price of the whole heap.
 */
function costAfterDelivery({ costPrice }: DeliveredProduct, lines: readonly ValuedPurchaseLine[]): number {
  // Free lines count only when nothing was paid for. With 90 kg landed at 9,000 and 10 kg free,
  // the cost is 9,000 / 90 = 100, where all lines together would give 90.
  const paid = lines.filter((line) => line.purchaseDisplayUnitCostBase > 0)
  const counted = paid.length > 0 ? paid : lines
  // Dividing the summed amounts by the summed base quantities weighs each line by its size. 10
  // pieces at 1,000 and 30 at 6,000 give 7,000 / 40 = 175, not 150, the mean of 100 and 200.
  const landed = sumOf(counted, (line) => line.landedBaseAmountMinor) / sumOf(counted, (line) => line.baseQuantity)
  return costAfterReceipt(costPrice, Math.round(landed), paid.length)
}

/**
 * The supplier is read before the debt, which needs one, and the items before the valuation. The
 * method and the till are looked at only once it is known that something is paid now.
 */
export function readDelivery(request: Request, input: Untrusted<StockReceiptRequest>): Delivery {
  const { db, session } = request
  const supplier = readSupplier(db, input.supplierId, 'Supplier is unavailable')
  const supplierReference = optionalText(input.supplierReference, 120)
  const notes = optionalText(input.notes, 500)
  const sent = recordsOf(input.items)
  if (sent.length === 0) throw new Error('Add at least one item to the supplier delivery')
  const debt = readDebt(db, input, supplier !== undefined)
  const items = sent.map((item) => readItem(request, item))
  // Empty texts for the currency and the rate's day and source become undefined, so that a form
  // field left blank counts as missing.
  const valuation = preparePurchaseValuationV24(db, {
    currency: input.currency || undefined,
    exchangeRate: input.exchangeRate,
    rateEffectiveAt: input.rateEffectiveAt || undefined,
    rateSource: input.rateSource || undefined,
    acquisitionCosts: recordsOf(input.acquisitionCosts),
    lines: items,
  })
  // This looks at the sum with all costs in it, which no check of a single line covers.
  plausibleAmount(valuation.landedTotalBaseMinor)
  // Collects the lines of each product, as one product may be delivered on several lines. The
  // index leads back to the item, and so to the product id.
  const linesOf = Map.groupBy(valuation.lines, (_, index) => items[index]?.product.id)
  const lines = items.map(({ product, unit, requirementId }, index) => {
    // The cast relies on the valuation returning one line for each item, in the order sent.
    const line = valuation.lines[index] as ValuedPurchaseLine
    const ofProduct = linesOf.get(product.id) ?? []
    const newCost = costAfterDelivery(product, ofProduct)
    // Only the first line carries the change of cost. If a product goes from 100 to 120 on two
    // lines, they read 100 to 120 and 120 to 120, so the change is not counted twice.
    const oldCost = line === ofProduct[0] ? product.costPrice : newCost
    return { ...line, product, unit, requirementId, oldCost, newCost }
  })

  // The supplier's own total, not the landed one that was checked above; only this can be paid or
  // owed here.
  const total = valuation.supplierTotalBaseMinor
  const paidNow = debt ? wholeAmount(input.initialPaymentAmount) : total
  if (paidNow > total)
    throw new Error(`Amount paid now cannot exceed the supplier purchase total of ${total} ${valuation.baseCurrency}`)
  // A debt with nothing paid down and a delivery worth nothing have no method, and then no till
  // either.
  const method = paidNow > 0 ? chosenMethod(db, input.initialPaymentMethod || input.paymentMethod) : undefined
  // A till sent along with another method than cash is passed over without an error.
  const shiftId = method?.code === 'cash' && input.fromTill ? chosenTill(request, input.shiftId) : null
  const { userId } = session
  return { supplier, supplierReference, notes, debt, lines, valuation, paidNow, method, shiftId, userId }
}
