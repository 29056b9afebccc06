/**
 * What columns are called in English, French and Kinyarwanda, by buyers and in the firm's own lists, in any order of the
 * words. In groups, the surest first: a name counts only where no column has one of a surer group. Beside a selling price,
 * the "Unit price" is what the firm itself pays; beside a unit price, the "Price" is the line's sum; beside what is to be
 * bought, the "Quantity" is what the buyer still has. But of 180 that are needed, 100 may be there, and the "Quantity" is
 * the rest. A name with a question mark may stand above a table, too, as in "Name: Jean".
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
  quantity: [
    [
      ...['quantity to purchase', 'quantity to be purchased', 'quantity to order', 'quantity to be ordered'],
      ...['quantity to buy', 'quantity to be bought', 'quantite a commander', 'quantite a acheter'],
      ...['umubare wo kugura', 'umubare ugomba kugurwa'],
    ],
    ['quantity approved', 'quantite approuvee', 'quantite accordee', 'umubare wemejwe'],
    ['quantity required'],
    ['quantite demandee', 'quantite requise'],
    ['quantity', 'quantite', 'umubare'],
    ['requested quantity', 'quantity needed'],
    // Often a size, but "25 kg" is seen to be no quantity.
    ['ingano'],
    ['umubare ukenewe'],
  ],
  unitPrice: [
    ['unit selling price', 'selling price per unit', 'unit sales price', 'unit sale price', 'prix de vente unitaire'],
    ['selling price', 'prix de vente'],
    ...[['sale price'], ['sales price'], ['retail price'], ['price to customers'], ['customer price']],
    ...[['igiciro cyo kugurisha'], ['s p']],
    ['unit price', 'price per unit', 'quoted unit price', 'prix unitaire', 'pu', 'p u', 'igiciro kuri kimwe'],
    ['price', 'igiciro'],
    ['unit cost'],
  ],
  sku: [['sku', 'stock keeping unit', 'product code', 'item code', 'reference sku']],
}

export type HeadingKey = keyof typeof headings
export const headingKeys = Object.keys(headings) as readonly HeadingKey[]

/** The words that count, in one order. */
function meaningOf(cell: string): string {
  return normalised(cell)
    .replace(/\b(qty|quantities)\b/, 'quantity')
    .replace(/\b(qte|quantites)\b/, 'quantite')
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

const headingOf = (cell: string) => known.get(meaningOf(cell))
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

/** Behind a column for the stock, the "Quantity" is no longer what the buyer has, but what is still wanted. */
export function quantityColumns(cells: readonly string[]): readonly number[] {
  const names = cells.map(meaningOf)
  const stock = names.findIndex((name) => /\b(stock|hand|balance)\b/.test(name))
  const isRest = stock >= 0 && names.slice(stock).some((name) => /^(quantity|quantite)$/.test(name))
  const open = isRest ? cells.map((cell) => (/requi|demand/i.test(cell) ? '' : cell)) : cells
  return candidatesFor('quantity', open)[0] ?? []
}

/**
 * The headings without the currency behind the price, as in "P.U. (Frw)" and "Unit price in RWF". Where two columns would
 * then have an equal claim, one may be the cost or the line's sum: all stay as they are.
 */
export function withoutCurrency(cells: readonly string[], currency: string): readonly string[] {
  const names = currency === 'RWF' ? ['rwf', 'frw'] : [currency.toLowerCase()]
  const plain = cells.map((cell) => {
    const words = normalised(cell).match(/[\p{L}\d]+/gu) ?? []
    const heading = words
      .slice(0, -1)
      .join(' ')
      .replace(/ (in|en|mu)$/, '')
    return names.includes(words.at(-1) ?? '') && headingKeyOf(heading) === 'unitPrice' ? heading : cell
  })
  const [surest = []] = candidatesFor('unitPrice', plain)
  return surest.length > 1 ? cells : plain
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

/** These two may each be the price that is asked, the firm's cost or the sum. */
export const isBarePrice = (cell: string): boolean => /^(price|igiciro)$/.test(meaningOf(cell))
export const isUnitCost = (cell: string): boolean => meaningOf(cell) === 'cost unit'

export const namesPrice = (cell: string): boolean => /\b(price|prix|igiciro)\b/.test(normalised(cell))

/** Of a line, or its VAT. */
export const namesSum = (cell: string): boolean => /total|extended|cyose|^(vat|tva)\P{L}*$/u.test(normalised(cell))

export const namesQuantity = (cell: string): boolean =>
  /\b(quantit|qty|qte|umubare|ingano|stock|balance)/.test(normalised(cell))

/** Also where the rest of the heading isn't known. */
export const speaksOfSelling = (cell: string): boolean =>
  /\b(sell|sales?\b|retail|customer|client|vente|kugurisha|mukiriya|s p\b|p v\b|pvu?\b)/.test(normalised(cell))
