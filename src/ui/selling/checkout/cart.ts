import { formatQuantity } from '../../../shared/format/numbers.ts'
import { lineTotal } from '../../../shared/lineTotal.ts'
import { countsWholePieces, isMeasured, isTonne } from '../../../shared/units.ts'
import type { Answer } from '../../bridge.ts'
import { readFigure } from '../../kit/format/figures.ts'
import { isCountUnit, unitLabel } from '../../kit/format/units.ts'
import { checkout } from '../../text/checkout.ts'
import type { Bilingual } from '../../text/texts.ts'

export type SellableProduct = Answer<'catalog', 'listSellable'>[number]
type SaleUnit = SellableProduct['unitOptions'][number]

/** One product in the cart; a product has at most one line. Prices and quantity are for the line's unit. */
export interface CartLine {
  /** In the cart of a service order, which may have a product on several lines. */
  readonly orderLineId?: number
  readonly product: SellableProduct
  readonly quantity: number
  /** None for the product's own unit. */
  readonly unitId: number | null
  readonly displayUnit: string
  readonly factorToBase: number
  readonly standardUnitPrice: number
  readonly actualUnitPrice: number
  readonly priceOverrideReason: string
}

function baseUnit(product: SellableProduct): SaleUnit {
  const { unit, sellingPrice } = product
  return (
    product.unitOptions.find((choice) => choice.isBase) ?? {
      unitId: null,
      displayUnit: unit,
      baseUnit: unit,
      factorToBase: 1,
      sellingPrice,
      isBase: true,
    }
  )
}

export function lineAmount(line: CartLine): number {
  return lineTotal(line.actualUnitPrice, line.quantity)
}

function isWhole(product: SellableProduct, unit: string): boolean {
  return product.itemType === 'menu' || isCountUnit(unit)
}

/** Only what is weighed or poured. One press adds another tray or sack, and a part of it must be typed. */
function goesByTenths(product: SellableProduct, unit: string): boolean {
  return product.itemType !== 'menu' && isMeasured(unit)
}

/**
 * A tonne is weighed, too, but nobody means a hundred kilograms by one press. And a tenth of a kilogram may be a part of an
 * egg.
 */
export function quantityStep(line: CartLine): number {
  const { product, displayUnit } = line
  return goesByTenths(product, displayUnit) && !isTonne(displayUnit) && !partOfPiece(line, 0.1) ? 0.1 : 1
}

/** Why so much in the line's unit can't be sold of goods that are kept by the piece, if it is a part of one. */
function partOfPiece({ product: { unit }, factorToBase }: CartLine, quantity: number): Bilingual | undefined {
  const inStock = Math.round(quantity * factorToBase * 1e6) / 1e6
  if (Number.isInteger(inStock) || !countsWholePieces(unit)) return undefined
  return [
    `This is ${inStock} ${unitLabel(unit, inStock)}. Whole numbers only.`,
    `Ni ${inStock} ${unitLabel(unit, inStock, 'rw')}. Umubare wuzuye gusa.`,
  ]
}

/**
 * The most that can be sold now in a unit; no limit where the stock is hidden from the seller. Rounded down to what can
 * be sold: of 30 bottles two crates of 12 can go, not two and a half.
 */
export function sellableLimit(product: SellableProduct, unit: Pick<SaleUnit, 'displayUnit' | 'factorToBase'>): number {
  const left = product.maxSellQuantity ?? product.stockQuantity
  if (left === null) return Number.POSITIVE_INFINITY
  const units = left / Math.max(unit.factorToBase, 0.000001)
  const steps = goesByTenths(product, unit.displayUnit) ? 1000 : 1
  // A hair more, because 0.29 × 1000 is 289.99999999999994.
  return Math.floor(units * steps + 1e-6) / steps
}

/** A step more of the product, or `more` of it, or a first line. Unchanged when nothing more can be sold. */
export function withProduct(cart: readonly CartLine[], product: SellableProduct, more?: number): readonly CartLine[] {
  const known = cart.find((line) => line.product.id === product.id)
  if (known) return withQuantity(cart, product.id, known.quantity + (more ?? quantityStep(known)))
  const unit = baseUnit(product)
  const quantity = Math.min(1, sellableLimit(product, unit))
  if (quantity <= 0) return cart
  return [...cart, { product, quantity, ...standardPrice(unit) }]
}

function standardPrice({ unitId, displayUnit, factorToBase, sellingPrice }: SaleUnit) {
  return {
    unitId,
    displayUnit,
    factorToBase,
    standardUnitPrice: sellingPrice,
    actualUnitPrice: sellingPrice,
    priceOverrideReason: '',
  }
}

function rounded(quantity: number, { product, displayUnit }: CartLine): number {
  return isWhole(product, displayUnit) ? Math.trunc(quantity) : Math.round(quantity * 1000) / 1000
}

/** A line at nothing leaves the cart. */
export function withQuantity(cart: readonly CartLine[], productId: number, quantity: number): readonly CartLine[] {
  return cart.flatMap((line) => {
    if (line.product.id !== productId) return [line]
    const kept = Math.min(rounded(quantity, line), sellableLimit(line.product, line))
    return kept > 0 ? [{ ...line, quantity: kept }] : []
  })
}

function quantityIn(cart: readonly CartLine[], productId: number): number {
  return cart.find((line) => line.product.id === productId)?.quantity ?? 0
}

/** The same number of another unit, at that unit's price. */
export function withUnit(cart: readonly CartLine[], productId: number, unitId: number | null): readonly CartLine[] {
  return cart.map((line) => {
    if (line.product.id !== productId) return line
    const { product } = line
    const unit = product.unitOptions.find((choice) => choice.unitId === unitId) ?? baseUnit(product)
    const limit = sellableLimit(product, unit)
    const quantity = goesByTenths(product, unit.displayUnit) ? line.quantity : Math.max(1, Math.trunc(line.quantity))
    return limit > 0 ? { ...line, ...standardPrice(unit), quantity: Math.min(quantity, limit) } : line
  })
}

/** What becomes of the cart, and why not all that was asked for. By `news`, where the books were asked about the product. */
export type CartChange = (
  cart: readonly CartLine[],
  news?: readonly SellableProduct[],
) => readonly [next: readonly CartLine[], reason?: Bilingual]

const overLimit = (limit: number): Bilingual => [
  `Quantity cannot exceed the available limit (${formatQuantity(limit)}).`,
  `Ingano ntishobora kurenga ${formatQuantity(limit)}.`,
]

/** A dish has no stock of its own: what is missing lies elsewhere. */
function whyNone(product: SellableProduct | undefined): Bilingual {
  if (product?.itemType !== 'menu') return checkout.outOfStock
  return product.productionMode === 'batch_prepared' ? checkout.noneLeftOfBatches : checkout.noIngredients
}

/** That much more of the product, or its step. */
export function adding(known: SellableProduct, quantity?: number): CartChange {
  return (cart, news) => {
    const product = news ? news.find(({ id }) => id === known.id) : known
    if (!product?.available) return [cart, whyNone(product)]
    const next = withProduct(cart, product, quantity)
    const inCart = quantityIn(next, product.id)
    const added = Math.round((inCart - quantityIn(cart, product.id)) * 1000) / 1000
    // Without a word the cashier would hand out more than is paid.
    return added < (quantity ?? 0.001) ? [next, overLimit(inCart)] : [next]
  }
}

/** Nothing where the line has gone meanwhile, or is sold in another unit. */
export function settingQuantity({ product, unitId }: CartLine, quantity: number): CartChange {
  return (cart) => {
    const line = cart.find((one) => one.product.id === product.id && one.unitId === unitId)
    if (!line) return [cart]
    const limit = sellableLimit(line.product, line)
    const reason = partOfPiece(line, quantity) ?? (quantity > limit ? overLimit(limit) : undefined)
    return reason ? [cart, reason] : [withQuantity(cart, product.id, quantity)]
  }
}

export function settingUnit(productId: number, unitId: number | null): CartChange {
  return (cart) => {
    const next = withUnit(cart, productId, unitId)
    const line = next.find((one) => one.product.id === productId && one.unitId === unitId)
    if (!line) return [cart, overLimit(0)]
    const limit = sellableLimit(line.product, line)
    const reason = quantityIn(cart, productId) > limit ? overLimit(limit) : partOfPiece(line, line.quantity)
    return reason ? [next, reason] : [next]
  }
}

/** The cart with as much of its products as there is now, at the prices that the customer has seen. */
export function withStock(cart: readonly CartLine[], news: readonly SellableProduct[]): readonly CartLine[] {
  return cart.map((line) => ({ ...line, product: news.find(({ id }) => id === line.product.id) ?? line.product }))
}

/** The cart with its products as they are now. A price that the cashier changed stays. */
export function withNews(cart: readonly CartLine[], news: readonly SellableProduct[]): readonly CartLine[] {
  return cart.map((line) => {
    const product = news.find(({ id }) => id === line.product.id)
    const unit = product?.unitOptions.find(({ unitId }) => unitId === line.unitId)
    if (!product || !unit) return line
    const { actualUnitPrice, priceOverrideReason } = line
    const isChanged = actualUnitPrice !== line.standardUnitPrice
    return { ...line, product, ...standardPrice(unit), ...(isChanged && { actualUnitPrice, priceOverrideReason }) }
  })
}

export function withPrice(
  cart: readonly CartLine[],
  productId: number,
  price: number,
  reason: string,
): readonly CartLine[] {
  return cart.map((line) =>
    line.product.id === productId
      ? { ...line, actualUnitPrice: price, priceOverrideReason: price === line.standardUnitPrice ? '' : reason }
      : line,
  )
}

export function hasChangedPrice(cart: readonly CartLine[]): boolean {
  return cart.some((line) => line.actualUnitPrice !== line.standardUnitPrice)
}

/** Half a bottle is none. */
export function decimalsOf({ product, displayUnit }: CartLine): number {
  return isWhole(product, displayUnit) ? 0 : 3
}

/** The quantity that was typed, or what is wrong with it. A typed 0 takes the line off, an emptied field doesn't. */
export function typedQuantity(text: string, decimals: number): number | Bilingual {
  const { number, problem } = readFigure(text, decimals)
  if (problem) return problem
  return number !== '' && Number(number) >= 0
    ? Number(number)
    : ['Enter a valid quantity greater than zero.', 'Shyiramo ingano irenze zeru.']
}

/** What a unit of the line may cost; a side that the product leaves open is none. */
export function priceRange({ product, factorToBase }: CartLine): { minimum: number | null; maximum: number | null } {
  const scaled = (price: number | null) => (price === null ? null : Math.round(price * factorToBase))
  return { minimum: scaled(product.minSellPrice), maximum: scaled(product.maxSellPrice) }
}

type PriceProblem =
  | 'invalidPrice'
  | 'priceOverrideNotConfigured'
  | 'menuPriceOverrideNotConfigured'
  | 'priceOutsideRange'
  | 'priceOverrideReasonRequired'

/** The typed price of a line, or why it can't be that. A product without a range sells at its standard price only. */
export function checkPrice(
  line: CartLine,
  typed: string,
  reason: string,
): { readonly price: number; readonly problem?: PriceProblem } {
  const price = typed.trim() ? Math.trunc(Number(typed)) : Number.NaN
  if (!Number.isFinite(price) || price < 0) return { price, problem: 'invalidPrice' }
  const standard = line.standardUnitPrice
  if (price === standard) return { price }
  const { minimum, maximum } = priceRange(line)
  if (minimum === null && maximum === null) {
    const isDish = line.product.itemType === 'menu'
    return { price, problem: isDish ? 'menuPriceOverrideNotConfigured' : 'priceOverrideNotConfigured' }
  }
  if (price < (minimum ?? standard) || price > (maximum ?? standard)) return { price, problem: 'priceOutsideRange' }
  if (!reason.trim()) return { price, problem: 'priceOverrideReasonRequired' }
  return { price }
}
