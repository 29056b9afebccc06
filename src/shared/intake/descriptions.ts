/** Which column of a buyer's table says what is wanted. Its heading tells, and where that isn't sure, what stands below. */
import { candidatesFor, headingKeyOf, isDoubtful, isName, isParticulars, isStrong, normalised } from './headings.ts'

type Rows = readonly (readonly string[])[]

/** None, or several with an equal claim. */
export function describingColumns(headings: readonly string[], data: Rows): readonly number[] {
  const goods = goodsAmong(data, headings)
  if (headings.some(isStrong)) {
    const [surest = [], next = []] = candidatesFor('description', headings)
    return surest.some((column) => isStrong(headings[column] ?? '') || nameRows(goods, column)) ? surest : next
  }
  const isUnknown = headings.map((cell) => !headingKeyOf(cell))
  const isDescribed = headings.some(
    (cell, column) => (isUnknown[column] || headingKeyOf(cell) === 'description') && holdsNames(goods, column),
  )
  const worded = headings.map((cell, column) => {
    const isNumber = isDescribed && !isParticulars(cell) && holdsNumbers(goods, column)
    // Behind goods under an unknown heading, the "Name" is that of whoever wants them.
    const isPerson = isName(cell) && isUnknown.some((is, other) => is && other < column && nameRows(goods, other))
    return isNumber || isPerson ? '' : cell
  })
  const [surest = [], ...others] = candidatesFor('description', worded)
  // Beside an "Item" that holds names, the "Particulars" are further details. Beside a "Product", the "Item" may be a code.
  const areDetails = surest.some((column) => isParticulars(worded[column] ?? ''))
  if (!areDetails && surest.every((column) => textsOf(goods, column).some(namesThing))) return surest
  const isLessSure = areDetails ? isDoubtful : isName
  const better = others.flat().find((column) => !isLessSure(worded[column] ?? '') && nameRows(goods, column))
  return better === undefined ? surest : [better]
}

/** How a row below the goods begins, which may hold a quantity and an amount as they do. */
const sum = /total|igiteranyo|\b(vat|tva)\b/i
export const isSumRow = (cells: readonly string[]): boolean => sum.test(cells.find((cell) => cell.trim()) ?? '')

/** Titles and sums don't tell what a column holds. Only goods have a description and, behind it, a unit or a figure. */
function goodsAmong(data: Rows, headings: readonly string[]): Rows {
  const describing = candidatesFor('description', headings).flat()
  const first = Math.min(...describing)
  const goods = data.filter((cells) => {
    const filled = [...cells.keys()].filter((column) => cells[column]?.trim())
    const isDescribed = filled.some((column) => describing.includes(column))
    const hasMore = filled.some((column) => column > first && !describing.includes(column))
    return isDescribed && hasMore && !isSumRow(cells)
  })
  return goods.length > 0 ? goods : data
}

const textsOf = (data: Rows, column: number) => data.map((cells) => cells[column] ?? '')

function holdsNumbers(data: Rows, column: number): boolean {
  return textsOf(data, column).filter((text) => /\d/.test(text) && !/\p{L}/u.test(text)).length * 2 > data.length
}

/** The same few words in every row are units or places. */
function holdsNames(data: Rows, column: number): boolean {
  const texts = new Set(textsOf(data, column))
  return [...texts].filter((text) => /^\p{L}/u.test(text)).length * 2 > data.length
}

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
function nameRows(data: Rows, column: number): boolean {
  const names = textsOf(data, column)
    .filter(namesThing)
    .map((text) => normalised(text).replace(/\b\d+$/, ''))
  return new Set(names).size > data.length * 0.75
}
