import { bareCode, withoutBlanks } from '../../shared/productCode.ts'
import { folded, searchIn } from '../../shared/textSearch.ts'

export interface Coded {
  readonly sku?: string | null
  readonly barcode?: string | null
}

/** What a product is found by. */
export interface Findable extends Coded {
  readonly id: number
  readonly name: string
}

const search = searchIn<Findable>(
  ({ name }) => [name],
  ({ sku, barcode }) => [sku, barcode],
)

/**
 * The first products that are found, and how many there are in all. Behind a whole code come the names that begin with the
 * first typed word, other names, and then parts of codes: most figures of a name stand in some SKU, too.
 */
export function findProducts<Product extends Findable>(
  products: readonly Product[],
  typed: string,
  most: number,
): { readonly first: readonly Product[]; readonly total: number } {
  const [coded = [], asTyped = [], ...byWords] = search(products, typed)
  // "5 m" is rarely said of 5 m³.
  const unlikely = byWords.pop() ?? []
  const wanted = typed.trim().toLowerCase()
  const [firstWord = ''] = folded(typed).split(' ')
  const begins = ({ name }: Product) => folded(name.slice(0, firstWord.length)).startsWith(firstWord)
  const ranks: Product[][] = [[], [], []]
  for (const product of asTyped) {
    const place = product.name.toLowerCase().indexOf(wanted)
    ranks[place >= 0 ? Math.min(place, 1) : begins(product) ? 0 : 2]?.push(product)
  }
  for (const product of byWords.flat()) ranks[begins(product) ? 0 : 1]?.push(product)
  const names = [...ranks, unlikely].flat()
  const called = (read: (text: string) => string) => {
    const whole = withoutBlanks(read(typed))
    return names.find(({ name }) => withoutBlanks(read(name)) === whole)
  }
  // "fanta 50cl" means "Fanta 50 cl", and no "Fanta Citron 50cl".
  const meant = /\d ?\p{L}/u.test(typed) ? (called((text) => text.toLowerCase()) ?? called(folded)) : undefined
  const found = [...coded, ...(meant ? [meant] : []), ...names.filter((product) => product !== meant)]
  return { first: found.slice(0, most), total: found.length }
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
