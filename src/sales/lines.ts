import type { BusinessSettings } from '../business/settings/record.ts'
import { resolveProductUnitV3 } from '../business/units/choices.ts'
import { normalizeProductQuantityV3 } from '../business/units/quantities.ts'
import { type Db, get } from '../db/sql.ts'
import { idOf, quantityForUnit } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { lineTotal } from '../shared/lineTotal.ts'
import type { StockedProduct } from '../stock/ledger.ts'
import type { Deductions } from './deductions.ts'
import { chargedPrice, type PriceBounds, type PriceRules } from './priceOverrides.ts'
import type { LineTax, TaxRegime } from './taxes.ts'

export interface CartLine {
  readonly productId: number
  /** One of the product's other units; none for its own. */
  readonly unitId?: number | null
  readonly quantity: number | string
  /** None for the standard price. */
  readonly actualUnitPrice?: number | string | null
  readonly priceOverrideReason?: string | null
}

interface SoldProduct extends StockedProduct, PriceBounds {
  readonly itemType: string
  readonly sellingPrice: number
}

/** What is sold of a product, and what one sold unit costs. */
interface SoldUnits {
  readonly unit: string
  readonly baseUnit: string
  readonly factorToBase: number
  readonly quantity: number
  readonly baseQuantity: number
  readonly standardPrice: number
  readonly unitCost: number
}

/** A line of a sale with everything that its row stores. */
export interface CheckoutLine extends SoldUnits {
  readonly productId: number
  readonly name: string
  readonly itemType: string
  readonly unitPrice: number
  readonly priceOverrideReason: string | null
  readonly lineTotal: number
  readonly tax: LineTax
}

/** How products of one type are sold. */
interface ItemKind {
  units(db: Db, product: SoldProduct, line: Untrusted<CartLine>): SoldUnits
  takeStock(product: SoldProduct, sold: SoldUnits, stock: Deductions): void
}

const goods: ItemKind = {
  units(db, product, line) {
    const choice = resolveProductUnitV3(db, product, line.unitId)
    const name = `${product.name} quantity`
    const counted = normalizeProductQuantityV3(line.quantity, choice, quantityForUnit, name)
    return {
      unit: choice.displayUnit,
      baseUnit: choice.baseUnit,
      factorToBase: choice.factorToBase,
      quantity: counted.displayQuantity,
      baseQuantity: counted.baseQuantity,
      standardPrice: choice.sellingPrice,
      unitCost: choice.purchaseCost,
    }
  },
  takeStock(product, { unit, baseUnit, factorToBase, quantity, baseQuantity }, stock) {
    stock.take(product, baseQuantity, `${product.name} retail sale`, {
      displayUnit: unit,
      baseUnit,
      factorToBase,
      displayQuantity: quantity,
    })
  },
}

/** What the till sells, by the product's type. A type that is missing here is never sold. */
const itemKinds: ReadonlyMap<string, ItemKind> = new Map([['retail', goods]])

/** What a type of business doesn't sell, and what its users are told. */
const refusals: { readonly [type in BusinessSettings['businessType']]?: { itemType: string; message: string } } = {
  retail: { itemType: 'menu', message: 'Prepared menu items are not enabled in Retail mode' },
  cafe: { itemType: 'retail', message: 'Direct retail items are not enabled in Café / Restaurant mode' },
}

export interface LineRules {
  readonly businessType: BusinessSettings['businessType']
  readonly prices: PriceRules
  readonly taxes: TaxRegime
}

/** Prices one line of the cart and takes what it sells from the stock to be deducted. */
export function evaluateLine(db: Db, rules: LineRules, line: Untrusted<CartLine>, stock: Deductions): CheckoutLine {
  const product = get<SoldProduct>(
    db,
    `SELECT id, name, item_type AS itemType, unit, selling_price AS sellingPrice, cost_price AS costPrice,
       stock_quantity AS stockQuantity, min_sell_price AS minSellPrice, max_sell_price AS maxSellPrice
     FROM products WHERE id = ? AND is_active = 1`,
    idOf(line.productId),
  )
  const refusal = refusals[rules.businessType]
  if (refusal && product?.itemType === refusal.itemType) throw new Error(refusal.message)
  const kind = product && itemKinds.get(product.itemType)
  if (!kind) throw new Error('An item in this sale is no longer sellable')
  const sold = kind.units(db, product, line)
  const { price, reason } = chargedPrice(rules.prices, product, sold.standardPrice, sold.factorToBase, line)
  const total = lineTotal(price, sold.quantity)
  const tax = rules.taxes.taxLine(product, total, lineTotal(sold.standardPrice, sold.quantity))
  kind.takeStock(product, sold, stock)
  return {
    ...sold,
    productId: product.id,
    name: product.name,
    itemType: product.itemType,
    unitPrice: price,
    priceOverrideReason: reason,
    lineTotal: total,
    tax,
  }
}
