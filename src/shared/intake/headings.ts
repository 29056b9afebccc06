/**
 * What columns are called in English, French and Kinyarwanda, by buyers and in the firm's own lists, in any order of the
 * words. In groups, the surest first: a name counts only where no column has one of a surer group. A name with a question
 * mark may stand above a table, too, as in "Name: Jean". Several quantities and prices are told apart by `figures.ts`.
 */
const headings = {
  description: [
    [
      ...['description', 'description of goods', 'description des articles'],
      ...['designation', 'designation des articles', 'designation de l article'],
    ],
    // Of our own quotations as workbooks.
    ['description tax treatment'],
    // Beside the name of an item, its description tells further details.
    ['item name', 'items name', 'nom de l article', 'nom du produit'],
    ['izina ry igicuruzwa', 'izina ry igikoresho', 'amazina y ibicuruzwa', 'amazina y ibikoresho'],
    ['item description', 'items description'],
    ['particulars'],
    ['item', 'article', 'requirement', 'requirements', 'ibikenewe', 'ibisobanuro'],
    ...[['items?'], ['articles?'], ['goods?'], ['ibicuruzwa?'], ['igicuruzwa?'], ['ibikoresho?']],
    ...[['product name?'], ['products?'], ['produits?'], ['product?'], ['produit?']],
    // Often a person's.
    ['name?'],
  ],
  specification: [
    ['specification', 'specifications', 'specs', 'technical specification', 'ubusobanuro'],
    ['technical details', 'details', 'characteristics'],
    ['observation', 'observations'],
  ],
  unit: [
    ['unit', 'units', 'uom', 'u m', 'measure', 'unit of measure', 'unite', 'igipimo'],
    ['packing', 'packaging', 'emballage', 'ipaki'],
  ],
  // Whatever else it says: see `namesQuantity`.
  quantity: [],
  unitPrice: [
    [
      ...['price', 'unit price', 'price per unit', 'quoted unit price', 'unit cost'],
      ...['prix', 'prix unitaire', 'pu', 'p u', 'igiciro', 'igiciro kuri kimwe'],
      ...['selling price', 'unit selling price', 'selling price per unit', 'prix de vente', 'prix de vente unitaire'],
      ...['sale price', 'unit sale price', 'sales price', 'unit sales price', 'retail price', 'price to customers'],
      ...['customer price', 'igiciro cyo kugurisha', 'sp', 's p', 'pv', 'p v'],
    ],
  ],
  sku: [['sku', 'stock keeping unit', 'product code', 'item code', 'reference sku']],
}

export type HeadingKey = keyof typeof headings
export const headingKeys = Object.keys(headings) as readonly HeadingKey[]

/** The words that count, in one order. */
function meaningOf(cell: string): string {
  return normalised(cell)
    .split(' ')
    .filter((word) => !/^(of|the|to|a|de|des|du|l|ry|y)$/.test(word))
    .sort()
    .join(' ')
}

const known = new Map(
  headingKeys.flatMap((key) =>
    headings[key].flatMap((names, group) =>
      names.map((name) => [meaningOf(name.replace('?', '')), { key, group, isDoubtful: name.endsWith('?') }] as const),
    ),
  ),
)

export function normalised(cell: string): string {
  return cell
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[\s_/.'’-]+/g, ' ')
    .trim()
}

/** As in "P.U. (Frw)" and "Unit price in RWF". */
const currencyBehind = /(?<![\s(/.-])[\s(/.-]+(?:(?:in|en|mu)\s+)?([a-z]{3}|[$€£])[\s)]*$/i
const shortNames = new Map([
  ['FRW', 'RWF'],
  ['$', 'USD'],
  ['€', 'EUR'],
  ['£', 'GBP'],
])
const currencies = new Set([...shortNames.keys(), ...Intl.supportedValuesOf('currency')])

/** A heading without the currency behind it, and that currency if there is one. */
export function withoutCurrency(cell: string): readonly [heading: string, currency?: string] {
  const name = currencyBehind.exec(cell)?.[1]?.toUpperCase() ?? ''
  return currencies.has(name) ? [cell.replace(currencyBehind, ''), shortNames.get(name) ?? name] : [cell]
}

function headingOf(cell: string) {
  if (namesQuantity(cell)) return { key: 'quantity', group: 0, isDoubtful: false } as const
  const price = known.get(meaningOf(withoutCurrency(cell)[0]))
  return price?.key === 'unitPrice' ? price : known.get(meaningOf(cell))
}
export const headingKeyOf = (cell: string): HeadingKey | undefined => headingOf(cell)?.key

/** The columns whose heading may mean a field, by groups, the surest first. */
export function candidatesFor(key: HeadingKey, cells: readonly string[]): number[][] {
  const found = cells.map(headingOf)
  return headings[key]
    .map((_, group) =>
      [...found.keys()].filter((column) => found[column]?.key === key && found[column].group === group),
    )
    .filter((columns) => columns.length > 0)
}

export const isDoubtful = (cell: string): boolean => headingOf(cell)?.isDoubtful === true
export const isName = (cell: string): boolean => normalised(cell) === 'name'
export const isParticulars = (cell: string): boolean => normalised(cell) === 'particulars'

/** Each of these alone makes its row the heading row. */
export const isStrong = (cell: string): boolean =>
  headingKeyOf(cell) === 'description' && /description|designation/.test(normalised(cell))

/** Whether it needs no doubtful name to be one. */
function isUsualHeading(cells: readonly string[]): boolean {
  const usual = cells.filter((cell) => headingOf(cell)?.isDoubtful === false)
  return usual.length >= 2 || cells.some((cell) => isStrong(cell) || isParticulars(cell))
}

export function isHeadingRow(cells: readonly string[]): boolean {
  const keys = cells.map(headingKeyOf)
  const isList = cells.length === 1 || keys.includes('quantity') || keys.includes('unitPrice')
  return isUsualHeading(cells) || (keys.includes('description') && isList)
}

/** No title does, while one alone may read "Requirements". The quantity may be headed by words that aren't known here. */
export function isTableHeading(cells: readonly string[]): boolean {
  const keys = cells.map(headingKeyOf)
  const isWide = cells.filter((cell) => cell.trim()).length >= 3
  return keys.includes('description') && (keys.includes('quantity') || (isWide && isHeadingRow(cells)))
}

export const says = (words: RegExp) => (cell: string) => words.test(normalised(cell))

export const isMoney = says(/\b(price|prix|igiciro|cost|amount|montant|budget)/)
const speaksOfQuantity = says(/\b(quantit|qty|qte)|^(umubare|ingano)\b/)
export const namesQuantity = (cell: string): boolean => speaksOfQuantity(cell) && !isMoney(cell)
