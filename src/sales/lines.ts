import type { BusinessSettings } from '../business/settings/record.ts'
import { resolveProductUnitV3 } from '../business/units/choices.ts'
import { normalizeProductQuantityV3 } from '../business/units/quantities.ts'
import { recipeCost, recipeOf } from '../catalog/menu/recipes.ts'
import type { Db } from '../db/sql.ts'
import { quantityForUnit } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { lineTotal } from '../shared/lineTotal.ts'
import type { Deductions } from './deductions.ts'
import { chargedPrice, type PriceRules } from './priceOverrides.ts'
import { type SoldProduct, sellableProduct } from './sellableProduct.ts'
import type { AgreedTax, LineTax, TaxRegime } from './taxes.ts'

export interface CartLine {
  readonly productId: number
  /** One of the product's other units; none for its own. */
  readonly unitId?: number | null
  readonly quantity: number | string
  /** None for the standard price. */
  readonly actualUnitPrice?: number | string | null
  readonly priceOverrideReason?: string | null
}

/** What was agreed before the sale, and holds whatever has become of the product since. */
interface FrozenLine {
  readonly name: string
  /** The product's own unit at that time. */
  readonly unit: string
  readonly standardPrice: number
  /** The refusal, behind the product's name, when its stock is now kept in another unit: 500 g must not take 500 kg. */
  readonly unitChanged: string
  /** A quotation has settled the tax too. */
  readonly tax?: AgreedTax
}

/** A line to be sold. `frozen` comes only from a stored record, or a seller could name the standard price. */
export interface AskedLine {
  readonly asked: Untrusted<CartLine>
  readonly frozen?: FrozenLine
}

/** What is sold of a product. */
interface SoldUnits {
  readonly unit: string
  readonly baseUnit: string
  readonly factorToBase: number
  readonly quantity: number
  readonly baseQuantity: number
  readonly standardPrice: number
}

/** A line of a sale with everything that its row stores. */
export interface CheckoutLine extends SoldUnits {
  readonly productId: number
  readonly name: string
  readonly itemType: string
  readonly unitCost: number
  readonly unitPrice: number
  readonly priceOverrideReason: string | null
  readonly lineTotal: number
  readonly tax: LineTax
}

/** How products of one type are sold. */
interface ItemKind {
  units(db: Db, product: SoldProduct, line: AskedLine): SoldUnits
  /** Answers what one sold unit costs. */
  takeStock(db: Db, product: SoldProduct, sold: SoldUnits, stock: Deductions): number
}

const goods: ItemKind = {
  units(db, product, { asked, frozen }) {
    if (frozen && frozen.unit !== product.unit) throw new Error(`${product.name}: ${frozen.unitChanged}`)
    const choice = resolveProductUnitV3(db, product, frozen ? null : asked.unitId)
    const name = `${product.name} quantity`
    const counted = normalizeProductQuantityV3(asked.quantity, choice, quantityForUnit, name)
    return {
      unit: choice.displayUnit,
      baseUnit: choice.baseUnit,
      factorToBase: choice.factorToBase,
      quantity: counted.displayQuantity,
      baseQuantity: counted.baseQuantity,
      standardPrice: frozen?.standardPrice ?? choice.sellingPrice,
    }
  },
  takeStock(_db, product, { unit, baseUnit, factorToBase, quantity, baseQuantity }, stock) {
    stock.take(product, baseQuantity, `${product.name} retail sale`, {
      displayUnit: unit,
      baseUnit,
      factorToBase,
      displayQuantity: quantity,
    })
    return Math.round(product.costPrice * factorToBase)
  },
}

const dishes: ItemKind = {
  units(_db, product, { asked, frozen }) {
    const quantity = quantityForUnit(asked.quantity, 'pcs', `${product.name} quantity`)
    const unit = frozen?.unit || product.unit || 'serving'
    const standardPrice = frozen?.standardPrice ?? product.sellingPrice
    return { unit, baseUnit: unit, factorToBase: 1, quantity, baseQuantity: quantity, standardPrice }
  },
  takeStock(db, product, { quantity }, stock) {
    const recipe = recipeOf(db, product.id)
    if (recipe.length === 0) throw new Error(`${product.name}: recipe is not configured`)
    if (product.productionMode === 'batch_prepared') stock.takePrepared(db, product, quantity)
    else
      for (const ingredient of recipe) {
        if (ingredient.itemType === 'menu') throw new Error('A recipe ingredient is unavailable')
        stock.take(ingredient, ingredient.perServing * quantity, `${product.name} recipe`)
      }
    return recipeCost(recipe)
  },
}

const itemKinds: Readonly<Record<SoldProduct['itemType'], ItemKind>> = { retail: goods, menu: dishes }

interface LineRules {
  readonly businessType: BusinessSettings['businessType']
  readonly prices: PriceRules
  readonly taxes: TaxRegime
}

/** Prices one line of the cart and takes what it sells from the stock to be deducted. */
export function evaluateLine(db: Db, rules: LineRules, line: AskedLine, stock: Deductions): CheckoutLine {
  const { asked, frozen } = line
  const product = sellableProduct(db, rules.businessType, asked.productId)
  if (!product) throw new Error('An item in this sale is no longer sellable')
  const kind = itemKinds[product.itemType]
  const sold = kind.units(db, product, line)
  const { price, reason } = chargedPrice(rules.prices, product, sold.standardPrice, sold.factorToBase, asked)
  const total = lineTotal(price, sold.quantity)
  const tax = rules.taxes.taxLine(product, total, lineTotal(sold.standardPrice, sold.quantity), frozen?.tax)
  const unitCost = kind.takeStock(db, product, sold, stock)
  return {
    ...sold,
    productId: product.id,
    name: frozen?.name || product.name,
    itemType: product.itemType,
    unitCost,
    unitPrice: price,
    priceOverrideReason: reason,
    lineTotal: total,
    tax,
  }
}
