/*
 * Turns the raw items of a request into lines that may be sent. readItems checks the list as a
 * whole; lineReader then returns a function that settles product, quantity, stock and price for
 * one item and throws at the first that fails. Settings, price rules and the availability lookup
 * are set up once for each reader and shared by its lines. Nothing is written here.
 */
import { requireMenuMode } from '../../business/settings/guards.ts'
import { type MenuSellAvailability, menuSellAvailability } from '../../catalog/menu/availability.ts'
import { normalizePreparationStation } from '../../catalog/menu/items.ts'
import type { Db } from '../../db/sql.ts'
import { isGiven, optionalText, quantityForUnit } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { freeStock } from '../../stock/freeStock.ts'
import { chargedPrice, priceRulesFor } from '../priceOverrides.ts'
import { type SoldProduct, sellableProduct } from '../sellableProduct.ts'
import { isSentToday, type ServiceOrderDetail, type ServiceOrderLine } from './detail.ts'

/** In the product's own unit. */
export interface OrderLineInput {
  readonly productId: number
  readonly quantity: number
  readonly actualUnitPrice?: number | null
  readonly priceOverrideReason?: string | null
  readonly note?: string | null
}

/** A line that may be sent. */
export type OrderedLine = Pick<
  ServiceOrderLine,
  | 'productId'
  | 'productName'
  | 'unit'
  | 'quantity'
  | 'standardUnitPrice'
  | 'actualUnitPrice'
  | 'priceOverrideReason'
  | 'preparationStation'
  | 'note'
>

/**
 * Accepts 1 to 100 items. A null entry becomes an empty object, so that reading its fields gives
 * undefined instead of throwing.
 */
export function readItems<Item>(items: unknown, whenEmpty: string): Untrusted<Item>[] {
  if (!Array.isArray(items) || items.length === 0) throw new Error(whenEmpty)
  if (items.length > 100) throw new Error('A Commande cannot contain more than 100 lines')
  return items.map((item) => item ?? {})
}

/** Reads one line of a new or edited order. One that the order has already keeps its product and its standard price. */
export function lineReader({ db, session }: Request, order?: ServiceOrderDetail) {
  const settings = requireMenuMode(db)
  // The owner's approval is asked when the order is paid.
  const prices = priceRulesFor(session, settings, () => {})
  const availabilityOf = menuSellAvailability(db)
  // Set only for an edit of an order that wasn't sent today. New orders and those of today leave
  // it undefined.
  const earlier = order && !isSentToday(order) ? order : undefined
  return (asked: Untrusted<OrderLineInput>, known?: ServiceOrderLine): OrderedLine => {
    // Kept lines pass through here as well, so an edit can't go through while it still lists a
    // product that is no longer sellable.
    const product = sellableProduct(db, settings.businessType, known?.productId ?? asked.productId)
    if (!product) throw new Error('An item in this Commande is no longer sellable')
    const isDish = product.itemType === 'menu'
    const quantity = quantityForUnit(asked.quantity, isDish ? 'pcs' : product.unit, `${product.name} quantity`)
    if (earlier && isDish && product.productionMode === 'batch_prepared') requireNoMore(earlier, product, quantity)
    else requireEnough(db, product, quantity, isDish ? availabilityOf(product) : undefined)
    // With a stored standard price of 500 and a product that now sells at 600, the kept line stays
    // at 500 and needs no reason for it.
    const standardUnitPrice = known?.standardUnitPrice ?? product.sellingPrice
    // The factor is 1 because the quantity is in the product's own unit. A kept price falls back
    // to the stored one, but its reason doesn't: a line with a special price must bring the reason
    // again.
    const { price, reason } = chargedPrice(prices, product, standardUnitPrice, 1, {
      actualUnitPrice: isGiven(asked.actualUnitPrice) ? asked.actualUnitPrice : known?.actualUnitPrice,
      priceOverrideReason: asked.priceOverrideReason,
    })
    return {
      productId: product.id,
      productName: product.name,
      unit: product.unit || 'serving',
      quantity,
      standardUnitPrice,
      actualUnitPrice: price,
      priceOverrideReason: reason,
      preparationStation: isDish ? normalizePreparationStation(product.preparationStation || undefined) : 'Counter',
      note: optionalText(asked.note, 250),
    }
  }
}

/** What was prepared for today can't be sold as food of the day on which the order was sent. */
function requireNoMore({ items }: ServiceOrderDetail, { id, name }: SoldProduct, quantity: number): void {
  // Adds up all lines of the product, so lines of 2 and 3 may be combined into one of 5, but not
  // of 6.
  const ordered = sumOf(items, (line) => (line.productId === id ? line.quantity : 0))
  if (quantity > ordered)
    throw new Error(
      `${name}: this Commande was sent on an earlier day and takes no more prepared food. Send a new Commande for it.`,
    )
}

/** Each line by itself, and without regard to other open orders: an order reserves nothing. */
function requireEnough(db: Db, product: SoldProduct, quantity: number, dish: MenuSellAvailability | undefined): void {
  // An edit needs the full quantity here, not just the increase. The ?? lets a maxServings of 0
  // stand, so a dish that has run out doesn't fall through to the free stock.
  if ((dish?.maxServings ?? freeStock(db, product.id).available) + FRACTION_NOISE >= quantity) return
  throw new Error(
    dish
      ? `${product.name}: not enough prepared quantity or ingredients for this Commande`
      : `${product.name}: insufficient stock for this Commande after tender commitments`,
  )
}
