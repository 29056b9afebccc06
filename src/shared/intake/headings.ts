/** Each of these alone makes its row the heading row. */
const strongDescriptions = [
  ...['description', 'item description', 'description of goods', 'designation', 'description des articles'],
  // Of our own quotations as workbooks.
  'description tax treatment',
]

/**
 * What buyers call their columns in English, French and Kinyarwanda, written as `normalised` leaves them. In groups, the
 * surest first: a name counts only where no column has one of a surer group. Beside a selling price, the "Unit price" is
 * what the firm itself pays; beside a unit price, the "Price" is the line's sum; beside what is required, the "Quantity" is
 * what the buyer still has. A name with a question mark may stand above a table, too, as in "Name: Jean".
 */
const headings = {
  description: [
    strongDescriptions,
    ['particulars'],
    ['item', 'item name', 'article', 'requirement', 'requirements', 'ibikenewe', 'ibisobanuro'],
    ...[['items?'], ['goods?'], ['ibicuruzwa?'], ['igicuruzwa?'], ['product name?'], ['products?'], ['produits?']],
    ...[['product?'], ['produit?']],
    // Often a person's.
    ['name?'],
  ],
  specification: [
    ['specification', 'specifications', 'specs', 'technical specification', 'ubusobanuro'],
    ['technical details', 'details', 'characteristics'],
    ['observation', 'observations'],
  ],
  unit: [['unit', 'units', 'uom', 'u m', 'measure', 'unit of measure', 'unite', 'igipimo']],
  quantity: [
    ['quantity required?', 'required quantity?', 'qty required?'],
    ['quantite demandee?', 'quantite requise?'],
    ['quantity', 'qty', 'qte', 'quantite', 'requested quantity', 'ingano', 'umubare'],
  ],
  unitPrice: [
    ['selling price', 'prix de vente'],
    ...[['sale price?'], ['retail price?'], ['igiciro cyo kugurisha?']],
    ['unit price', 'price per unit', 'quoted unit price', 'prix unitaire', 'pu', 'p u', 'igiciro kuri kimwe'],
    ['u p?'],
    ['price', 'unit cost', 'igiciro'],
  ],
  sku: [['sku', 'stock keeping unit', 'product code', 'item code', 'reference sku']],
}

export type HeadingKey = keyof typeof headings
export const headingKeys = Object.keys(headings) as readonly HeadingKey[]

const known = new Map(
  headingKeys.flatMap((key) =>
    headings[key].flatMap((names, group) =>
      names.map((name) => [name.replace('?', ''), { key, group, isDoubtful: name.endsWith('?') }] as const),
    ),
  ),
)

export function normalised(cell: string): string {
  return cell
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[\s_/.-]+/g, ' ')
    .trim()
}

const headingOf = (cell: string) => known.get(normalised(cell))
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
export const isStrong = (cell: string): boolean => strongDescriptions.includes(normalised(cell))
export const isParticulars = (cell: string): boolean => normalised(cell) === 'particulars'

/** Whether it needs no doubtful name to be one. */
export function isUsualHeading(cells: readonly string[]): boolean {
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
