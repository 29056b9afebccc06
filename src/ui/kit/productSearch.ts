import { bareCode, withoutBlanks } from '../../shared/productCode.ts'

export interface Coded {
  readonly sku?: string | null
  readonly barcode?: string | null
}

/** What a product is found by. */
export interface Findable extends Coded {
  readonly id: number
  readonly name: string
}

/** Made at the first key and kept with the list: the pickers of a long form share one. */
const searchTexts = new WeakMap<readonly Findable[], readonly string[]>()

function searchTextsOf(products: readonly Findable[]): readonly string[] {
  let texts = searchTexts.get(products)
  if (!texts) {
    texts = products.map(({ name, sku, barcode }) =>
      `${name}\n${withoutBlanks(sku ?? '')}\n${withoutBlanks(barcode ?? '')}\n`.toLowerCase(),
    )
    searchTexts.set(products, texts)
  }
  return texts
}

/**
 * The first products that hold every typed word, and how many there are in all. One whose SKU or barcode is the whole
 * text comes first, since a scanner's Enter takes the first; then those whose name begins with it, and those whose name
 * has all the words: most figures of a name stand in some SKU, too.
 */
export function findProducts<Product extends Findable>(
  products: readonly Product[],
  typed: string,
  most: number,
): { readonly first: readonly Product[]; readonly total: number } {
  const wanted = typed.trim().toLowerCase()
  if (!wanted) return { first: products.slice(0, most), total: products.length }
  const words = wanted.split(/\s+/)
  const code = `\n${withoutBlanks(wanted)}\n`
  const ranks: Product[][] = [[], [], [], []]
  let total = 0
  for (const [place, text] of searchTextsOf(products).entries()) {
    if (!text.includes(code) && !words.every((word) => text.includes(word))) continue
    total++
    const isNamed = words.every((word) => text.indexOf(word) < text.indexOf('\n'))
    const rank = ranks[text.includes(code) ? 0 : text.startsWith(wanted) ? 1 : isNamed ? 2 : 3] as Product[]
    if (rank.length < most) rank.push(products[place] as Product)
  }
  return { first: ranks.flat().slice(0, most), total }
}

/**
 * The product of a scanned code, which counts only as a whole: the barcode of honey may hold the code of bread. What the
 * goods carry themselves comes first. Blanks may differ, and zeros at the front, since spreadsheets drop them.
 */
export function findByCode<Product extends Coded>(products: readonly Product[], code: string): Product | undefined {
  const wanted = code.trim().toLowerCase()
  if (!wanted) return undefined
  const bare = bareCode(wanted)
  return (
    products.find(({ barcode }) => barcode?.toLowerCase() === wanted) ??
    products.find(({ sku }) => sku?.toLowerCase() === wanted) ??
    products.find(({ barcode, sku }) => [barcode, sku].some((own) => own && bareCode(own) === bare))
  )
}
