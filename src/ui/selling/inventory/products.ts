import { asTyped } from '../../../shared/asTyped.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { searchIn } from '../../../shared/textSearch.ts'
import { offeredUnits } from '../../../shared/units.ts'
import type { Answer } from '../../bridge.ts'
import type { Option, Session } from '../../kit/index.ts'
import type { Translate } from '../../text/index.ts'
import type { Supplier } from '../purchases/usePurchaseChoices.ts'

export type Product = Answer<'products', 'list'>[number]
export type Category = Answer<'categories', 'list'>[number]

/** The usual units, and the product's own when it is another. */
export function unitOptions(own?: string): readonly Option[] {
  const units = own === undefined || offeredUnits.includes(own) ? offeredUnits : [own, ...offeredUnits]
  return units.map((unit) => [unit, unit])
}

/** The units in which a product is received, with what each holds. The product's own has an empty value. */
export function receivedUnitOptions({ unitOptions }: Product): readonly Option[] {
  return unitOptions.map(({ unitId, displayUnit, factorToBase, baseUnit }) => [
    String(unitId ?? ''),
    `${displayUnit} · 1 = ${formatQuantity(factorToBase)} ${baseUnit}`,
  ])
}

/** "RWF / crate": what a cost is typed in. The product's own unit goes without saying. */
export const costUnit = (currency: string, unit: Product['unitOptions'][number] | undefined): string =>
  unit && !unit.isBase ? `${currency} / ${unit.displayUnit}` : currency

/** As where the cost of a crate stands for one bottle. What has no price can't tell. */
export const isAbovePrice = (cost: number, price: number): boolean => price > 0 && cost > price

/** Asks whether a cost is for another unit: fifty crates would come in as fifty bottles. */
export function unitDoubt(
  { l, money }: Pick<Session, 'l' | 'money'>,
  product: Pick<Product, 'itemType'> | undefined,
  unit: Pick<Product['unitOptions'][number], 'displayUnit' | 'sellingPrice' | 'purchaseCost'> | undefined,
  cost: string,
): string | undefined {
  if (!product || !unit) return undefined
  // An ingredient is sold to nobody, though its sack may have a price. Its cost so far tells; a dear season trebles it.
  const isSold = product.itemType === 'retail'
  const known = isSold ? unit.sellingPrice : (unit.purchaseCost ?? 0)
  if (!isAbovePrice(Number(cost), isSold ? known : 4 * known)) return undefined
  const [name, amount] = [unit.displayUnit, money(known)]
  const fact = isSold
    ? l(`1 ${name} sells for ${amount}.`, `${name} 1 igurishwa ${amount}.`)
    : l(`1 ${name} has cost ${amount} so far.`, `${name} 1 yarangurwaga ${amount}.`)
  return `${fact} ${l('Is the cost for another unit?', 'Ese igiciro cyo kurangura ni icy’ikindi gipimo?')}`
}

/** The categories in use, and the product's own when it has been set aside. */
export function categoryOptions(categories: readonly Category[], t: Translate, own = ''): readonly Option[] {
  const names = categories.filter(({ isActive }) => isActive).map(({ name }) => name)
  if (own && !names.includes(own)) names.unshift(own)
  return [['', t('uncategorized')], ...names.map((name) => [name, name] as const)]
}

/** The suppliers in use, and the product's own when it has been set aside: it must be seen to be changed. */
export function supplierOptions(suppliers: readonly Supplier[], t: Translate, own?: Product): readonly Option[] {
  const options = suppliers.map(({ id, name }): Option => [String(id), name])
  if (own?.preferredSupplierId && !suppliers.some(({ id }) => id === own.preferredSupplierId))
    options.unshift([String(own.preferredSupplierId), `${own.preferredSupplier} · ${t('disabled')}`])
  return [['', '—'], ...options]
}

export function itemTypeOptions(t: Translate): readonly Option<Product['itemType']>[] {
  return [
    ['retail', t('retailItem')],
    ['stock', t('ingredient')],
  ]
}

/** What a product or a menu item costs its customers, and the range in which salespeople may move it. */
export function priceForm(item: Pick<Product, 'sellingPrice' | 'minSellPrice' | 'maxSellPrice'>) {
  return {
    newPrice: String(item.sellingPrice),
    minSellPrice: String(item.minSellPrice ?? ''),
    maxSellPrice: String(item.maxSellPrice ?? ''),
    reason: '',
  }
}

/**
 * A name as others are compared with it: " RICE " is rice, but a shop may sell both "Pâte" and "Pâté". The "mm²" of a file
 * is stored as "mm2".
 */
export const plainName = (name: string): string => asTyped(name.normalize('NFKC')).toLowerCase()

/** Whether a product in use has the name. Without a code, nothing else tells that it is in the list already. */
export function namesInUse(products: readonly Product[]): (name: string) => boolean {
  const known = new Set(products.filter(({ isActive }) => isActive).map(({ name }) => plainName(name)))
  return (name) => known.has(plainName(name))
}

export interface ProductFilters {
  readonly search: string
  readonly category: string
  readonly status: 'active' | 'inactive' | 'all'
}

const search = searchIn<Product>(
  ({ name, category, preferredSupplier }) => [name, category, preferredSupplier],
  ({ sku, barcode }) => [sku, barcode],
)

export function matchingProducts(
  products: readonly Product[],
  { search: typed, category, status }: ProductFilters,
): Product[] {
  const wanted = products.filter(
    (product) =>
      (status === 'all' || (status === 'active') === (product.isActive === 1)) &&
      (!category || product.category === category),
  )
  return search(wanted, typed).flat()
}

/** The list with one product as it is now, or without it when it has gone. */
export function withProduct(products: readonly Product[], id: number, current: Product | undefined): Product[] {
  const others = products.filter((product) => product.id !== id)
  if (!current) return others
  const place = others.findIndex((product) => comesBefore(current, product))
  return others.toSpliced(place < 0 ? others.length : place, 0, current)
}

/** The order of the back end: products in use first, then by name with capitals first. */
function comesBefore(one: Product, other: Product): boolean {
  return one.isActive === other.isActive ? one.name < other.name : one.isActive > other.isActive
}
