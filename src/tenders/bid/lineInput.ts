/** Reads, prices and plans one line. Nothing is written here. */
import { assertTenderCapabilityV24 } from '../../business/tenderPolicy.ts'
import { refuseOtherUnit } from '../../business/units/choices.ts'
import type { Db } from '../../db/sql.ts'
import { asText, isGiven, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { FRACTION_NOISE, QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import type { FullTenderHead, FullTenderLine, LineCosts, QuotedAmounts } from '../../shared/tenders/records.ts'
import { TENDER_FULFILMENT_MODES, type TenderFulfilmentMode } from '../../shared/tenders/vocabulary.ts'
import { type ActiveProduct, type Actor, activeProduct } from '../rows.ts'
import { convertMinor, exactAmount, leftOf, minor, nonNegQty, qty } from '../values.ts'

/** The whole line, also when it is edited. Costs are taken from the owner alone. */
export interface TenderLineDraft extends Partial<LineCosts> {
  readonly tenderId: number
  /** None for a new line. */
  readonly lineId?: number | null
  /**
   * `saveTenderLineV24` compares it with the tender's revision: when it is given and differs, the
   * save is refused before anything is written.
   */
  readonly expectedRevision?: number
  /** For a new line that doesn't name the revision. The owner's would become an amendment of a contract won meanwhile. */
  readonly expectedStatus?: 'draft'
  /** Why the line of a won tender changes. */
  readonly amendmentReason?: string
  readonly fulfilmentMode?: TenderFulfilmentMode
  readonly productId?: number | null
  readonly description?: string
  readonly specification?: string | null
  readonly quantity: number
  readonly unit?: string
  readonly quotedUnitPriceMinor?: number
  readonly zeroPriceReason?: string | null
  readonly expectedStockQty?: number | null
  readonly expectedPurchaseQty?: number | null
  readonly notes?: string | null
}

type Input = Untrusted<TenderLineDraft>

const planQuantities = ['quantity', 'expectedStockQty', 'expectedPurchaseQty'] as const

/** What the costs of a line rest on. */
type Plan = Pick<FullTenderLine, 'productId' | 'lineKind' | 'fulfilmentMode' | (typeof planQuantities)[number]>

export type ReadLine = Plan &
  QuotedAmounts &
  LineCosts &
  Pick<FullTenderLine, 'description' | 'specification' | 'unit' | 'quotedUnitPriceMinor' | 'zeroPriceReason' | 'notes'>

const orElse = (value: unknown, fallback: unknown) => (isGiven(value) ? value : fallback)

/**
 * A falsy value becomes `from_stock`, while an unknown mode is an error and isn't replaced by the
 * default.
 */
function readMode(value: unknown): TenderFulfilmentMode {
  const mode = TENDER_FULFILMENT_MODES.find((one) => one === (value || 'from_stock'))
  if (!mode) throw new Error('Invalid fulfilment mode')
  return mode
}

/**
 * Settles whether mode and product fit each other. A service must have no product, while
 * `from_stock` and `mixed` must have one. Outside these three modes either will do, and
 * `undefined` then stands for a requirement that is not in the catalogue.
 */
function readProduct(
  db: Db,
  id: unknown,
  mode: TenderFulfilmentMode,
  stored?: FullTenderLine,
): ActiveProduct | undefined {
  if (id && mode === 'service_non_stock') throw new Error('Service / non-stock lines must not create fake inventory')
  if (id) return activeProduct(db, id, 'Product not found', stored?.productId)
  if (mode === 'from_stock' || mode === 'mixed')
    throw new Error('Choose an inventory product or use Buy for tender for a non-catalog requirement')
  return undefined
}

/**
 * The price right is asked for here only when a zero-price reason is kept. `saveTenderLineV24` has
 * a changed price checked before the line is read.
 */
function readPrice(db: Db, input: Input, userId: number) {
  const quotedUnitPriceMinor = minor(input.quotedUnitPriceMinor ?? 0, 'Quoted unit price')
  if (typeof (input.zeroPriceReason ?? '') !== 'string') throw new Error('Zero-price review reason must be text')
  const reason = optionalText(input.zeroPriceReason, 1200)
  // A reason belongs to a price of 0: sent with a price of 1500 it is dropped, and no right is
  // asked for it.
  const zeroPriceReason = quotedUnitPriceMinor === 0 ? reason : null
  if (zeroPriceReason) assertTenderCapabilityV24(db, userId, 'price')
  return { quotedUnitPriceMinor, zeroPriceReason }
}

/** Each of the three is converted by itself, so in the base currency they may miss one another by a unit. */
function quotedAmounts(tender: FullTenderHead, unitPrice: number, quantity: number): QuotedAmounts {
  const amount = exactAmount(lineTotal(unitPrice, quantity))
  const { net, tax, gross } = taxPartsV24(amount, tender.taxRateBps, tender.taxPriceMode)
  return {
    quotedNetMinor: net,
    quotedTaxMinor: tax,
    quotedGrossMinor: gross,
    quotedNetBase: convertMinor(net, tender),
    quotedTaxBase: convertMinor(tax, tender),
    quotedGrossBase: convertMinor(gross, tender),
  }
}

/** Unless the page says otherwise, the shelf gives what it has beside what was delivered, and the rest is bought. */
function readPlan(
  input: Input,
  mode: TenderFulfilmentMode,
  quantity: number,
  product?: ActiveProduct,
  delivered = 0,
): Plan {
  const asked = { productId: product?.id ?? null, fulfilmentMode: mode, quantity }
  // A service plans no goods, so quantities the page sent for stock or purchase are ignored, not
  // refused.
  if (mode === 'service_non_stock')
    return { ...asked, lineKind: 'service', expectedStockQty: 0, expectedPurchaseQty: 0 }
  // Delivered goods have left the shelf but still count as covered by it: of 10 ordered, with 4
  // delivered and 3 in stock, the shelf answers for 7 and 3 are left to buy. Without the 4, saving
  // the line again would plan to buy goods that were already delivered.
  const shelf = delivered + (product?.stockQuantity ?? 0)
  // Stock below zero counts as none, and a shelf of 50 gives a line of 10 just 10.
  const onShelf = mode === 'buy_for_tender' ? 0 : Math.max(0, Math.min(quantity, shelf))
  const fromStock = nonNegQty(orElse(input.expectedStockQty, onShelf), 'Stock fulfilment quantity')
  if (!product && fromStock > 0) throw new Error('Non-catalog requirements cannot reserve warehouse stock')
  if (fromStock > quantity + FRACTION_NOISE) throw new Error('Stock fulfilment cannot exceed line quantity')
  // The purchase default follows the stock figure settled above, so an entry of 2 on a line of 10
  // proposes 8.
  const toBuy = nonNegQty(orElse(input.expectedPurchaseQty, leftOf(quantity, fromStock)), 'Purchase quantity')
  // A sum below the quantity passes: 10 with 4 from stock and 3 to buy leaves 3 unplanned.
  if (fromStock + toBuy > quantity + QUANTITY_TOLERANCE)
    throw new Error('Stock plus purchase quantity cannot exceed line quantity')
  return { ...asked, lineKind: 'stock', expectedStockQty: fromStock, expectedPurchaseQty: toBuy }
}

export function totalCost(costs: LineCosts): number {
  return (
    costs.expectedStockCostBase +
    costs.expectedPurchaseCostBase +
    costs.expectedServiceCostBase +
    costs.expectedLogisticsCostBase +
    costs.expectedOtherCostBase
  )
}

/**
 * Quantities within `FRACTION_NOISE` of each other are the same, so a fraction that arithmetic has
 * shifted slightly doesn't count as a change. `writeLine` relies on this too when it decides on a
 * recount.
 */
export function isSamePlan(plan: Plan, stored: Plan): boolean {
  return (
    plan.productId === stored.productId &&
    plan.fulfilmentMode === stored.fulfilmentMode &&
    planQuantities.every((key) => Math.abs(plan[key] - stored[key]) <= FRACTION_NOISE)
  )
}

/**
 * Staff neither see nor set costs, so they can't move what the owner's and a chosen supplier's rest on. The cost of goods
 * from the shelf is nobody's entry: it follows the plan.
 */
function keptCosts(plan: Plan, stored?: FullTenderLine): Partial<LineCosts> {
  if (!stored) return {}
  // The stored costs go back whole, the one from the shelf included, so a product's new cost price
  // doesn't alter the line when staff merely edit its wording.
  if (isSamePlan(plan, stored)) return stored
  // True when purchase, service, logistics and other costs add up to something: 700 in all with
  // 500 from stock is refused, while 500 with 500 passes and is worked out anew.
  if (totalCost(stored) > stored.expectedStockCostBase)
    throw new Error('Owner approval is required to change fulfilment or quantity on a costed tender line')
  return {}
}

/**
 * A missing cost gets its preset: cost price times planned stock for the shelf, 0 for the others.
 * An owner's edit must therefore send the costs it wants to keep, as the stored ones aren't looked
 * at.
 */
function readCosts(given: Partial<Record<keyof LineCosts, unknown>>, plan: Plan, product?: ActiveProduct): LineCosts {
  // The kind decides which costs can exist: a service has none for stock or purchase, goods have
  // none for service, whatever was given.
  const isService = plan.lineKind === 'service'
  const fromShelf = lineTotal(product?.costPrice ?? 0, plan.expectedStockQty)
  const cost = (value: unknown, label: string, preset = 0) => minor(orElse(value, preset), label)
  return {
    expectedStockCostBase: isService ? 0 : cost(given.expectedStockCostBase, 'Expected stock cost', fromShelf),
    expectedPurchaseCostBase: isService ? 0 : cost(given.expectedPurchaseCostBase, 'Expected purchase cost'),
    expectedServiceCostBase: isService ? cost(given.expectedServiceCostBase, 'Expected service cost') : 0,
    expectedLogisticsCostBase: cost(given.expectedLogisticsCostBase, 'Expected logistics cost'),
    expectedOtherCostBase: cost(given.expectedOtherCostBase, 'Expected other cost'),
  }
}

/**
 * Builds the line in the order its parts need each other: mode before product, product and
 * quantity before plan, plan before costs. The first bad field throws.
 */
export function readLine(
  db: Db,
  tender: FullTenderHead,
  input: Input,
  actor: Actor,
  stored?: FullTenderLine,
): ReadLine {
  const mode = readMode(input.fulfilmentMode)
  const product = readProduct(db, input.productId, mode, stored)
  const description = reqText(asText(input.description).trim() || product?.name, 'Line description', 4000)
  const quantity = qty(input.quantity, 'Quantity')
  // The product's unit comes next, and a line without a product ends up with `service`, even when
  // it is goods to buy.
  const unit = reqText(asText(input.unit).trim() || product?.unit || 'service', 'Unit', 40)
  // A line that earlier versions saved in crates must stay open to other changes.
  if (product && (product.id !== stored?.productId || unit !== stored.unit)) refuseOtherUnit(db, product, unit)
  const price = readPrice(db, input, actor.userId)
  const amounts = quotedAmounts(tender, price.quotedUnitPriceMinor, quantity)
  const plan = readPlan(input, mode, quantity, product, stored?.deliveredQuantity)
  return {
    description,
    unit,
    ...price,
    ...amounts,
    ...plan,
    ...readCosts(actor.role === 'owner' ? input : keptCosts(plan, stored), plan, product),
    specification: optionalText(input.specification, 16_000),
    notes: optionalText(input.notes, 1000),
  }
}
