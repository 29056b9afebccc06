/*
 * Works out what a delivery costs in the base currency and stores the result. Preparation reads
 * currencies and the rate, converts each line to whole base units, then spreads the extra costs
 * over the lines; it writes nothing. Persisting takes that finished valuation, once the receipt
 * and its items have ids, and writes money snapshots, extra costs and landed costs. The two stages
 * meet through the line keys, which must be the keys of the receipt item map. Amounts are whole
 * minor units throughout, while quantities may be fractions.
 */
import { now, sqlTime } from '../../db/clock.ts'
import { type Db, insert } from '../../db/sql.ts'
import { asText, isAmong } from '../../gateway/input.ts'
import {
  decimalToMinorV24,
  isMinorAmount,
  minorToDecimalStringV24,
  normalizeCurrencyCodeV24,
  rateText,
} from '../../shared/money.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { baseCurrency, enabledCurrency } from './currencies.ts'
import { baseAmountMinorV24 } from './exact.ts'
import { type ExchangeRateSource, rateBetween, rateSourceOf, rateTimeOf, recordMoneySnapshotV24 } from './snapshots.ts'

/**
 * Both the type below and the check in readAcquisitionCost come from this list, so a new kind of
 * cost is added here once.
 */
const costTypes = ['FREIGHT', 'TRANSPORT', 'HANDLING', 'BANK_FEE', 'FX_FEE', 'OTHER'] as const
export type AcquisitionCostType = (typeof costTypes)[number]

/** What it cost to bring one delivery in, besides the supplier's price. */
interface AcquisitionCost {
  readonly type: AcquisitionCostType
  /**
   * In the base currency, even when the supplier invoices in another.
   */
  readonly amountMinor: number
  readonly note: string | null
}

interface PurchaseLineInput {
  /**
   * When blank, the line's position stands in, starting at "0"; the receipt item map must then use
   * the same text.
   */
  readonly key?: string
  /** In the unit that the supplier sold. */
  readonly displayQuantity: number
  /** The same quantity in the product's own unit. */
  readonly baseQuantity: number
  /** Decimal text, for one display unit. */
  readonly unitCost: unknown
}

/** A line's money. Costs "per base unit" count in the product's unit, "per display unit" in the supplier's. */
export interface ValuedPurchaseLine {
  readonly key: string
  readonly displayQuantity: number
  readonly baseQuantity: number
  /**
   * In the original currency's minor units, as is the line amount; the fields that follow are in
   * the base currency.
   */
  readonly originalUnitCostMinor: number
  readonly originalLineAmountMinor: number
  readonly purchaseBaseAmountMinor: number
  /**
   * Rounded, so multiplying back need not give the line amount: 100 over 3 units gives 33, and 3 ×
   * 33 is 99. Sums must therefore use the amounts, not the unit costs.
   */
  readonly purchaseUnitCostBase: number
  readonly purchaseDisplayUnitCostBase: number
  readonly acquisitionCostAllocatedMinor: number
  /**
   * The purchase amount plus the allocated share.
   */
  readonly landedBaseAmountMinor: number
  readonly landedUnitCostBase: number
  readonly landedDisplayUnitCostBase: number
}

export interface PurchaseValuation {
  readonly originalCurrency: string
  readonly originalPrecision: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly exchangeRateScaled: number
  readonly rateEffectiveAt: string
  readonly rateSource: ExchangeRateSource
  readonly supplierTotalOriginalMinor: number
  /**
   * The sum of the converted lines, not the converted sum. At a rate of 1.5, two lines of 1.00
   * each become 2 after rounding, giving 4, while 2.00 converted at once gives 3.
   */
  readonly supplierTotalBaseMinor: number
  readonly acquisitionTotalBaseMinor: number
  /**
   * Equals the supplier total plus the acquisition total, because the shares add up to exactly
   * what was spread.
   */
  readonly landedTotalBaseMinor: number
  readonly acquisitionCosts: readonly AcquisitionCost[]
  readonly lines: readonly ValuedPurchaseLine[]
}

/** Values a delivery before anything of it is written: what each line costs in base currency, with its share of the freight. */
export function preparePurchaseValuationV24(
  db: Db,
  input: {
    readonly currency?: unknown
    /** Required for every currency but the base. */
    readonly exchangeRate?: unknown
    readonly rateEffectiveAt?: unknown
    readonly rateSource?: unknown
    readonly acquisitionCosts?: readonly {
      readonly type?: unknown
      readonly amount?: unknown
      readonly note?: unknown
    }[]
    readonly lines: readonly PurchaseLineInput[]
  },
): PurchaseValuation {
  const base = baseCurrency(db)
  // With zero decimals one minor unit is one whole unit of the base currency, and the amounts and
  // unit costs below are rounded to that.
  if (base.decimalPrecision !== 0)
    throw new Error('Current Orvanta operating ledger requires a zero-decimal base currency for stock receiving')
  const original = enabledCurrency(db, normalizeCurrencyCodeV24(input.currency ?? base.code))
  const rateSource = rateSourceOf(input.rateSource ?? 'MANUAL')
  const rateEffectiveAt = rateTimeOf(input.rateEffectiveAt ?? now().toISOString())
  // When the supplier's currency is the base, the rate is 1 and a given exchangeRate is ignored.
  const exchangeRateScaled = rateBetween(original.code, base.code, input.exchangeRate)
  if (input.lines.length === 0) throw new Error('At least one purchase line is required')

  // The order of the lines is kept, since the shares are matched to them by position further down.
  const purchased = input.lines.map((line, index) => {
    const { displayQuantity, baseQuantity } = line
    if (!isQuantity(displayQuantity) || !isQuantity(baseQuantity)) throw new Error('Purchase line quantity is invalid')
    const originalUnitCostMinor = decimalToMinorV24(line.unitCost, original.decimalPrecision, 'Purchase unit cost')
    // A fractional quantity can leave part of a minor unit: 3.33 × 1.5 is 499.5 minor units,
    // stored as 500. The base amount is then converted from this rounded figure.
    const originalLineAmountMinor = Math.round(originalUnitCostMinor * displayQuantity)
    if (!isMinorAmount(originalLineAmountMinor)) throw new Error('Purchase line amount is too large')
    const purchaseBaseAmountMinor = baseAmountMinorV24({
      originalAmountMinor: originalLineAmountMinor,
      originalPrecision: original.decimalPrecision,
      exchangeRateScaled,
      basePrecision: base.decimalPrecision,
    })
    // Two unit costs from one amount: a box of 12 bought for 100 costs 8 per piece and 100 per
    // box.
    return {
      key: asText(line.key).trim() || String(index),
      displayQuantity,
      baseQuantity,
      originalUnitCostMinor,
      originalLineAmountMinor,
      purchaseBaseAmountMinor,
      purchaseUnitCostBase: Math.round(purchaseBaseAmountMinor / baseQuantity),
      purchaseDisplayUnitCostBase: Math.round(purchaseBaseAmountMinor / displayQuantity),
    }
  })

  // Costs are read before the zero ones are dropped, so an unsupported type is refused even with
  // no amount.
  const acquisitionCosts = (input.acquisitionCosts ?? [])
    .map((cost) => readAcquisitionCost(cost, base.decimalPrecision))
    .filter((cost) => cost.amountMinor > 0)
  const acquisitionTotalBaseMinor = sumOf(acquisitionCosts, (cost) => cost.amountMinor)
  // Costs that are valid one by one may still add up to more than a minor amount can hold.
  if (!isMinorAmount(acquisitionTotalBaseMinor)) throw new Error('Acquisition cost total is too large')
  const landed = allocateLandedCostsV24(
    purchased.map((line) => ({ ...line, baseAmountMinor: line.purchaseBaseAmountMinor })),
    acquisitionTotalBaseMinor,
  )
  // Pairs each line with its share by index. The share repeats the key and purchase amount
  // unchanged and adds the landed figures; the cost per display unit is computed here because the
  // allocation knows only base quantities.
  const lines = purchased.map((line, index) => {
    const share = landed[index]
    if (!share) throw new Error('Landed-cost allocation failed')
    return {
      ...line,
      ...share,
      landedDisplayUnitCostBase: Math.round(share.landedBaseAmountMinor / line.displayQuantity),
    }
  })

  const totals = {
    supplierTotalOriginalMinor: sumOf(lines, (line) => line.originalLineAmountMinor),
    supplierTotalBaseMinor: sumOf(lines, (line) => line.purchaseBaseAmountMinor),
    landedTotalBaseMinor: sumOf(lines, (line) => line.landedBaseAmountMinor),
  }
  // The field name itself goes into the refusal, which tells which total went out of range.
  for (const [name, total] of Object.entries(totals)) if (!isMinorAmount(total)) throw new Error(`${name} is invalid`)
  return {
    originalCurrency: original.code,
    originalPrecision: original.decimalPrecision,
    baseCurrency: base.code,
    basePrecision: base.decimalPrecision,
    exchangeRateScaled,
    rateEffectiveAt,
    rateSource,
    ...totals,
    acquisitionTotalBaseMinor,
    acquisitionCosts,
    lines,
  }
}

/**
 * Accepts a type in any case and with spaces around it. A missing amount counts as 0, which the
 * caller then drops; a note is cut to 300 characters, and a blank one becomes null.
 */
function readAcquisitionCost(
  cost: { readonly type?: unknown; readonly amount?: unknown; readonly note?: unknown },
  precision: number,
): AcquisitionCost {
  const type = asText(cost.type).trim().toUpperCase()
  if (!isAmong(costTypes, type)) throw new Error('Unsupported acquisition cost type')
  return {
    type,
    amountMinor: decimalToMinorV24(cost.amount ?? 0, precision, 'Acquisition cost'),
    note: asText(cost.note).trim().slice(0, 300) || null,
  }
}

interface LandedCost {
  readonly key: string
  readonly purchaseBaseAmountMinor: number
  readonly acquisitionCostAllocatedMinor: number
  readonly landedBaseAmountMinor: number
  readonly landedUnitCostBase: number
}

/**
 * Spreads the extra costs over the lines by what they cost, or by quantity where nothing cost anything; the last line
 * takes what rounding left. Shares are stored and sent to other devices, which compute them in doubles as here.
 */
export function allocateLandedCostsV24(
  lines: readonly { readonly key: string; readonly baseAmountMinor: number; readonly baseQuantity: number }[],
  acquisitionTotalMinor: number,
): LandedCost[] {
  if (!isMinorAmount(acquisitionTotalMinor)) throw new Error('Acquisition cost total is invalid')
  if (lines.length === 0) throw new Error('At least one purchase line is required')
  // Quantities must be above zero because they serve as weights and divisors; an amount of zero is
  // allowed, as for free goods.
  if (lines.some((line) => !line.key || !isMinorAmount(line.baseAmountMinor) || !isQuantity(line.baseQuantity)))
    throw new Error('Purchase line cost basis is invalid')
  const purchaseWeight = sumOf(lines, (line) => line.baseAmountMinor)
  const quantityWeight = sumOf(lines, (line) => line.baseQuantity)
  let allocated = 0
  return lines.map((line, index) => {
    // Lines costing 100 and 300 get ratios of 0.25 and 0.75. If every line cost 0, dividing by
    // that sum would give NaN, so quantities decide instead.
    const ratio = purchaseWeight > 0 ? line.baseAmountMinor / purchaseWeight : line.baseQuantity / quantityWeight
    const isLast = index === lines.length - 1
    // Spreading 50 at those ratios gives 12, from 12.5 rounded down, and the last line takes the
    // other 38. Ordinary rounding could overshoot: 2 over four equal lines would give 1, 1 and 1,
    // leaving -1 for the last.
    const share = isLast ? acquisitionTotalMinor - allocated : Math.floor(acquisitionTotalMinor * ratio)
    allocated += share
    const landedBaseAmountMinor = line.baseAmountMinor + share
    return {
      key: line.key,
      purchaseBaseAmountMinor: line.baseAmountMinor,
      acquisitionCostAllocatedMinor: share,
      landedBaseAmountMinor,
      landedUnitCostBase: Math.round(landedBaseAmountMinor / line.baseQuantity),
    }
  })
}

/** Writes a valuation beside its delivery, in the delivery's transaction and before its stock movements. */
export function persistPurchaseValuationV24(
  db: Db,
  input: {
    readonly receiptId: number
    /** The stored line of each line's key. */
    readonly receiptItemIds: ReadonlyMap<string, number>
    readonly valuation: PurchaseValuation
    readonly createdBy: number | null
  },
) {
  const { receiptId, receiptItemIds, valuation, createdBy } = input
  // Written as a negation so that NaN is refused along with zero and negative ids.
  if (!(receiptId > 0)) throw new Error('Stock receipt is invalid')
  // Snapshots take decimal text, so the minor amount and the scaled rate are turned back into text
  // with the valuation's own precision. The base worth is computed anew from them, and the
  // currency must still be enabled at this moment.
  const freeze = (ownerType: string, ownerId: number, componentKey: string, amount: number) =>
    recordMoneySnapshotV24(db, {
      ownerType,
      ownerId,
      componentKey,
      originalCurrency: valuation.originalCurrency,
      originalAmount: minorToDecimalStringV24(amount, valuation.originalPrecision),
      exchangeRate: rateText(valuation.exchangeRateScaled),
      baseCurrency: valuation.baseCurrency,
      rateEffectiveAt: valuation.rateEffectiveAt,
      rateSource: valuation.rateSource,
    })

  // Converts the supplier total in one piece, so its base worth can differ slightly from
  // supplierTotalBaseMinor, which adds up rounded lines.
  freeze('stock_receipt', receiptId, 'supplier_total', valuation.supplierTotalOriginalMinor)
  for (const cost of valuation.acquisitionCosts)
    insert(db, 'purchase_acquisition_costs', {
      receipt_id: receiptId,
      cost_type: cost.type,
      amount_minor: cost.amountMinor,
      base_currency: valuation.baseCurrency,
      note: cost.note,
      created_by: createdBy,
      created_at: sqlTime(),
    })
  for (const line of valuation.lines) {
    const itemId = receiptItemIds.get(line.key)
    // By now earlier rows have been inserted, and nothing here removes them; undoing them is left
    // to the caller's transaction.
    if (!itemId) throw new Error('Receipt item mapping is incomplete')
    freeze('stock_receipt_item', itemId, 'supplier_line', line.originalLineAmountMinor)
    // Keeps the landed cost per base unit only; the costs per display unit stay in the valuation.
    insert(db, 'stock_receipt_landed_costs', {
      receipt_item_id: itemId,
      purchase_base_amount_minor: line.purchaseBaseAmountMinor,
      acquisition_cost_allocated_minor: line.acquisitionCostAllocatedMinor,
      landed_base_amount_minor: line.landedBaseAmountMinor,
      landed_unit_cost_base: line.landedUnitCostBase,
      base_currency: valuation.baseCurrency,
      created_at: sqlTime(),
    })
  }
  return {
    receiptId,
    originalCurrency: valuation.originalCurrency,
    baseCurrency: valuation.baseCurrency,
    supplierTotalOriginalMinor: valuation.supplierTotalOriginalMinor,
    supplierTotalBaseMinor: valuation.supplierTotalBaseMinor,
    acquisitionTotalBaseMinor: valuation.acquisitionTotalBaseMinor,
    landedTotalBaseMinor: valuation.landedTotalBaseMinor,
  }
}

/**
 * Fractions pass, but numeric text, NaN, infinity and zero do not.
 */
function isQuantity(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}
