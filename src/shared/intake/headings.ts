/** Each of these alone makes its row the heading row. */
const strongDescriptions = [
  'description',
  'item description',
  'description of goods',
  'designation',
  'description des articles',
  'particulars',
  // Of our own quotations as workbooks.
  'description tax treatment',
]

/** What buyers call their columns in English, French and Kinyarwanda, written as `normalised` leaves them. */
const headings = {
  description: [
    ...strongDescriptions,
    ...['item', 'item name', 'article', 'requirement', 'requirements', 'ibikenewe', 'ibisobanuro'],
  ],
  specification: [
    ...['specification', 'specifications', 'specs', 'technical specification', 'technical details', 'details'],
    ...['characteristics', 'observation', 'observations', 'ubusobanuro'],
  ],
  unit: ['unit', 'units', 'uom', 'u m', 'measure', 'unit of measure', 'unite', 'igipimo'],
  quantity: ['quantity', 'qty', 'qte', 'quantite', 'requested quantity', 'ingano', 'umubare'],
  unitPrice: [
    ...['unit price', 'price', 'price per unit', 'unit cost', 'quoted unit price', 'selling price'],
    ...['prix unitaire', 'prix de vente', 'pu', 'p u', 'igiciro', 'igiciro kuri kimwe'],
  ],
  sku: ['sku', 'stock keeping unit', 'product code', 'item code', 'reference sku'],
}

export type HeadingKey = keyof typeof headings
export const headingKeys = Object.keys(headings) as readonly HeadingKey[]

function normalised(cell: string): string {
  return cell
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[\s_/.-]+/g, ' ')
    .trim()
}

export function headingKeyOf(cell: string): HeadingKey | undefined {
  const heading = normalised(cell)
  return headingKeys.find((key) => headings[key].includes(heading))
}

/**
 * The headings without the currency behind the price, as in "P.U. (Frw)". Where more than one column would then be a
 * price, one may be the cost or the line's sum: all stay as they are.
 */
export function withoutCurrency(cells: readonly string[], currency: string): readonly string[] {
  const names = currency === 'RWF' ? ['rwf', 'frw'] : [currency.toLowerCase()]
  const plain = cells.map((cell) => {
    const words = normalised(cell).match(/[\p{L}\d]+/gu) ?? []
    const heading = words.slice(0, -1).join(' ')
    return names.includes(words.at(-1) ?? '') && headingKeyOf(heading) === 'unitPrice' ? heading : cell
  })
  return plain.filter((cell) => headingKeyOf(cell) === 'unitPrice').length > 1 ? cells : plain
}

const saysDescription = (cell: string): boolean => strongDescriptions.includes(normalised(cell))

/** These words and Roman numbers only tell rows apart, as in "Lot 1", "Item B" and "iv". */
const countingWord = /^(lot|item|article|line|part|section|bill|no|nr|[ivx]+)$/i

/** As in "STA-001" and "IT/EQ/01". "Paper-A4" and "CEMENT-50KG" are none. */
const code = /(\p{Lu}+[-–/._#])+\d+(?![\d\p{L}])/gu

/** Whether a text says what a thing is. "12", "b)", "Lot 1" and "CE285A" don't. */
function namesThing(text: string): boolean {
  const words = text.replace(code, ' ').split(/[^\p{L}\d]+/u)
  return words.some((word) => /^\p{L}{2,}$/u.test(word) && !countingWord.test(word))
}

/** Whether nearly every row has a name of its own. The same word in several rows is a category, also with a number behind. */
function nameRows(texts: readonly string[]): boolean {
  const names = texts.filter(namesThing).map((text) => normalised(text).replace(/\b\d+$/, ''))
  return new Set(names).size > texts.length * 0.75
}

/** Those of the headings that surely stand above the descriptions. `data` are the rows below them. */
export function sureDescriptions(cells: readonly string[], data: readonly (readonly string[])[]): string[] {
  const sure = cells.filter(saysDescription)
  const others = sure.filter((cell) => normalised(cell) !== 'particulars')
  if (others.length > 0 || sure.length === 0) return others
  // Beside a "Description", or an "Item" that holds names, the "Particulars" are further details.
  const named = cells.find(
    (cell, column) =>
      headingKeyOf(cell) === 'description' && !sure.includes(cell) && nameRows(data.map((row) => row[column] ?? '')),
  )
  return named === undefined ? sure : [named]
}

export function isHeadingRow(cells: readonly string[]): boolean {
  const keys = cells.map(headingKeyOf).filter(Boolean)
  if (keys.length >= 2 || (cells.length === 1 && keys[0] === 'description')) return true
  return cells.some(saysDescription)
}

/** No title does, while one alone may read "Requirements". The quantity may be headed by words that aren't known here. */
export function isTableHeading(cells: readonly string[]): boolean {
  const keys = cells.map(headingKeyOf)
  const isWide = cells.filter((cell) => cell.trim()).length >= 3
  return keys.includes('description') && (keys.includes('quantity') || (isWide && isHeadingRow(cells)))
}
