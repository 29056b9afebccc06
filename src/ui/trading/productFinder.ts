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

/** Our own quotations write a product's details and its tax behind its name: "Paper — white — VAT". The longest first. */
function namesIn(text: string): string[] {
  const typed = asTyped(text)
  // The "Tent — of canvas [Non-catalog goods]" isn't the tent that we sell.
  const parts = /\[(Service|Non-catalog goods)\]/.test(typed) ? [typed] : typed.split(' — ')
  return parts.map((_, at) => parts.slice(0, parts.length - at).join(' — '))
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
  // And a customer may ask for its "Milk 1 L" as "milk 1l", and for its "Toner 85A" as "Toner — 85A".
  const lettered = (name: string) => keyed(name).replace(/ —(?= )|(?<=\d) (?=\p{L})/gu, '')
  const byLetters = Map.groupBy(products, ({ name }) => lettered(name))
  const named = (name: string) => byName.get(written(name)) ?? byLetters.get(lettered(name))
  return (text: string, sku?: string | null) => theOnly(bySku.get(keyed(sku)) ?? namesIn(text).map(named).find(Boolean))
}
