import type { SellableProduct } from './cart.ts'

export type ItemFilter = 'menu' | 'retail' | 'all'

export const MOST_CARDS = 60

interface SearchWords {
  readonly name: string
  readonly sku: string
}

/** Lower-cased once a product, not once a key: a shop has tens of thousands of them. */
const known = new WeakMap<SellableProduct, SearchWords>()
function wordsOf(product: SellableProduct): SearchWords {
  let words = known.get(product)
  if (!words) {
    words = { name: product.name.toLowerCase(), sku: (product.sku ?? '').toLowerCase() }
    known.set(product, words)
  }
  return words
}

const passes = (product: SellableProduct, filter: ItemFilter) => filter === 'all' || product.itemType === filter

export function categoriesOf(catalogue: readonly SellableProduct[], filter: ItemFilter): string[] {
  const names = new Set<string>()
  for (const product of catalogue) if (product.category && passes(product, filter)) names.add(product.category)
  return [...names].sort()
}

/**
 * The first cards that match, in the catalogue's order. What was chosen comes first, but a typed text is looked for
 * everywhere: bread is no dish, and lies on the shelf all the same.
 */
export function matching(
  catalogue: readonly SellableProduct[],
  filter: ItemFilter,
  category: string,
  search: string,
): SellableProduct[] {
  const text = search.trim().toLowerCase()
  const chosen: SellableProduct[] = []
  const others: SellableProduct[] = []
  for (const product of catalogue) {
    const isChosen = passes(product, filter) && (!category || product.category === category)
    if (!isChosen && (!text || others.length === MOST_CARDS)) continue
    if (text) {
      const { name, sku } = wordsOf(product)
      if (!name.includes(text) && !product.barcode?.includes(text) && !sku.includes(text)) continue
    }
    const found = isChosen ? chosen : others
    if (found.push(product) === MOST_CARDS && isChosen) break
  }
  return [...chosen, ...others].slice(0, MOST_CARDS)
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
