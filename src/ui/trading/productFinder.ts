import { asTyped } from '../../shared/asTyped.ts'
import { folded } from '../../shared/textSearch.ts'

interface Named {
  readonly name: string
  readonly sku?: string | null
}

/** Between several that fit, a person must choose. */
export function theOnly<Item>(items: readonly Item[] | undefined): Item | undefined {
  return items?.length === 1 ? items[0] : undefined
}

/** Finds what a customer's list asks for: the only product with the row's SKU, or else with its name. */
export function productFinder<Product extends Named>(products: readonly Product[]) {
  // A long name stands in two lines of its cell.
  const keyed = (text: string | null | undefined) => folded(asTyped(text ?? ''))
  const bySku = Map.groupBy(products, ({ sku }) => keyed(sku))
  // The codes 1, 2 and 3 of a list are mostly the numbers of its lines.
  for (const code of bySku.keys()) if (/^\d{0,3}$/.test(code)) bySku.delete(code)
  // A shop may sell both "Pâte" and "Pâté".
  const written = (name: string) => asTyped(name).toLowerCase()
  const byName = Map.groupBy(products, ({ name }) => written(name))
  // And a customer may ask for its "Milk 1 L" as "milk 1l".
  const lettered = (name: string) => keyed(name).replace(/(?<=\d) (?=\p{L})/gu, '')
  const byLetters = Map.groupBy(products, ({ name }) => lettered(name))
  return (name: string, sku?: string | null) =>
    theOnly(bySku.get(keyed(sku)) ?? byName.get(written(name)) ?? byLetters.get(lettered(name)))
}
