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

/** The first cards that match, in the catalogue's order. */
export function matching(
  catalogue: readonly SellableProduct[],
  filter: ItemFilter,
  category: string,
  search: string,
): SellableProduct[] {
  const text = search.trim().toLowerCase()
  const found: SellableProduct[] = []
  for (const product of catalogue) {
    if (!passes(product, filter) || (category && product.category !== category)) continue
    if (text) {
      const { name, sku } = wordsOf(product)
      if (!name.includes(text) && !product.barcode?.includes(text) && !sku.includes(text)) continue
    }
    if (found.push(product) === MOST_CARDS) break
  }
  return found
}

/** The product of a scanned code, wherever it stands in the catalogue. */
export function scanned(catalogue: readonly SellableProduct[], code: string): SellableProduct | undefined {
  const sku = code.toLowerCase()
  return catalogue.find((product) => product.barcode === code || (product.sku !== null && wordsOf(product).sku === sku))
}

/** The shortest barcode that goods carry by themselves; no quantity is as long. */
const BARCODE_LENGTH = 8

/**
 * What was scanned while the cursor still stood in a quantity: "3" and 6001234567890 arrive as 36001234567890, and would
 * be sold in that quantity where the seller may not see the stock.
 */
export function scannedBehind(
  catalogue: readonly SellableProduct[],
  typed: string,
): { readonly quantity: string; readonly product: SellableProduct } | undefined {
  if (typed.length < BARCODE_LENGTH) return undefined
  const product = catalogue.find(
    ({ barcode }) => barcode !== null && barcode.length >= BARCODE_LENGTH && typed.endsWith(barcode),
  )
  return product && { quantity: typed.slice(0, -(product.barcode?.length ?? 0)), product }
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
