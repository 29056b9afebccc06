/**
 * Which column holds the price that goes out. The firm's cost and a line's sum are figures, too, and may have any name. So
 * in doubt it is none: an empty price is asked for, while a wrong one looks right.
 */
import { isSumRow } from './descriptions.ts'
import {
  candidatesFor,
  headingKeyOf,
  isBarePrice,
  isUnitCost,
  namesPrice,
  namesQuantity,
  namesSum,
  speaksOfSelling,
} from './headings.ts'

/** None, or several with an equal claim. */
export function priceColumns(headings: readonly string[], data: readonly (readonly string[])[]): readonly number[] {
  // The first column numbers the lines, and 2 times 100 pieces is soon the price of something.
  const columns = [...headings.keys()].slice(1)
  const lines = data.filter((cells) => !isSumRow(cells)).map((cells) => cells.map(figureOf))
  /** Of the lines in which all these columns hold one. */
  const figuresIn = (...wanted: readonly number[]) =>
    lines
      .map((figures) => wanted.map((column) => figures[column] ?? 0))
      .filter((figures) => figures.every((figure) => figure > 0))

  /** Whether it is the quantity times the other column, perhaps with VAT. Smaller quantities prove nothing. */
  const isSumOf = (column: number, other: number, provingQuantity: number) =>
    columns.some((quantity) => {
      if (!namesQuantity(headings[quantity] ?? '') || namesQuantity(headings[other] ?? '')) return false
      const found = figuresIn(column, quantity, other)
      return (
        found.some(([, count = 0]) => count >= provingQuantity) &&
        inNearlyAll(found, ([sum = 0, count = 0, price = 0]) => sum > count * price * 0.99 && sum < count * price * 1.2)
      )
    })
  const worded = headings.map((cell, column) =>
    isBarePrice(cell) && columns.some((other) => other !== column && isSumOf(column, other, 2)) ? '' : cell,
  )
  const [surest = []] = candidatesFor('unitPrice', worded)
  const [chosen = -1] = surest
  const heading = worded[chosen] ?? ''
  if (speaksOfSelling(heading)) return surest

  // Beside a "Unit cost", the "Price" is the firm's own or the line's sum with VAT, transport or days in it.
  const either = [isUnitCost, isBarePrice]
  if (either.some((is) => is(heading)) && either.every((is) => headings.some(is))) return []

  /** Whether this may be what the firm asks, and the chosen column what it pays. */
  const isRival = (other: number) => {
    const cell = worded[other] ?? ''
    const isUnknown = !headingKeyOf(cell) && !namesQuantity(cell)
    const mayBePrice = namesPrice(cell) || (isUnitCost(heading) && isUnknown)
    if (!speaksOfSelling(cell) && (namesSum(cell) || !mayBePrice)) return false
    const found = figuresIn(chosen, other)
    return (
      found.some(([cost = 0, price = 0]) => price > cost) &&
      // Days, stocks and codes are far from what goods cost. But goods may well sell at twice their cost.
      inNearlyAll(found, ([cost = 0, price = 0]) => price > cost / 100 && price < cost * 100) &&
      !isSumOf(other, chosen, 3)
    )
  }
  return columns.some((other) => !surest.includes(other) && isRival(other)) ? [] : surest
}

/** One slip of the pen doesn't count. */
const inNearlyAll = <Line>(lines: readonly Line[], fits: (line: Line) => boolean) =>
  lines.filter(fits).length > lines.length * 0.75

/** Of "12,000 Frw", too, but not of "25 kg". */
function figureOf(text: string): number {
  const [, figure = ''] = /^(?:\p{L}{3}\b)?\s*(\d[\d\s.,]*)(?:\p{L}{3}|\/=)?$/u.exec(text.trim()) ?? []
  return Number(figure.replace(/[\s.,](?=\d{3}(?!\d))/g, ''))
}
