import { searchIn } from '../../../shared/textSearch.ts'
import { mayBeCode } from '../../kit/hands/scans.ts'
import type { SellableProduct } from './cart.ts'

export type ItemFilter = 'menu' | 'retail' | 'all'

export const MOST_CARDS = 60

const search = searchIn<SellableProduct>(
  ({ name }) => [name],
  ({ sku, barcode }) => [sku, barcode],
)

const passes = (product: SellableProduct, filter: ItemFilter) => filter === 'all' || product.itemType === filter

export function categoriesOf(catalogue: readonly SellableProduct[], filter: ItemFilter): string[] {
  const names = new Set<string>()
  for (const product of catalogue) if (product.category && passes(product, filter)) names.add(product.category)
  return [...names].sort()
}

/**
 * All that matches, in the catalogue's order. What was chosen comes first, but a typed text is looked for
 * everywhere: bread is no dish, and lies on the shelf all the same.
 */
export function matching(
  catalogue: readonly SellableProduct[],
  filter: ItemFilter,
  category: string,
  typed: string,
): SellableProduct[] {
  const isChosen = (product: SellableProduct) => passes(product, filter) && (!category || product.category === category)
  if (!typed.trim()) return catalogue.filter(isChosen)
  return search(catalogue, typed).flatMap((found) => [
    ...found.filter(isChosen),
    ...found.filter((product) => !isChosen(product)),
  ])
}

/** Whether a text that is nobody's code is a name instead, whose goods can be sold by their cards. */
export function isNameOfGoods(catalogue: readonly SellableProduct[], text: string): boolean {
  return !mayBeCode(text) && matching(catalogue, 'all', '', text).some(({ available }) => available)
}

/** The catalogue after a sale: all that came as it is now, and without what was sold and didn't come. */
export function refreshed(
  catalogue: readonly SellableProduct[],
  sold: readonly number[],
  now: readonly SellableProduct[],
): SellableProduct[] {
  const gone = new Set(sold)
  const products = new Map(catalogue.map((product) => [product.id, product]))
  for (const product of now) {
    products.set(product.id, product)
    gone.delete(product.id)
  }
  for (const id of gone) products.delete(id)
  return [...products.values()]
}
