/**
 * Which columns hold the quantity and the price that go out. The stock, the firm's cost and a line's sum are figures, too,
 * and may have any name. So a column is taken only where no other can be meant: an empty field is asked for, and filled
 * at one press, while a wrong figure looks right.
 */
import { meansMeasure } from '../units.ts'
import { isSumRow } from './descriptions.ts'
import { type HeadingKey, headingKeyOf, isMoney, namesQuantity, says, withoutCurrency } from './headings.ts'

type Rows = readonly (readonly string[])[]

const isStock = says(/\b(stock|store|hand\b|balance|availab|disponib|sold\b|(u|ibi)(hari|sigaye))/)
const isContent = says(/\b(per|par)\b/)
/** Four tents for two days are no four tents. */
const multiplies = says(
  /\b(days?|jours?|iminsi|nights?|nuits?|weeks?|months?|mois|amezi|hours?|duration|duree|times|frequency|inshuro|persons?|people|pax|guests|participants?|personnes|abantu|pcs|pieces)\b/,
)
/** Any other, such as the "Qty left" and the "Minimum quantity", may be the firm's own. */
const isAskedFor = says(
  /^((total|order) )?(quantit(y|ies|es?)|qty|qte|umubare|ingano)( \(.*)?$|\b(needed|required|requested|ordered|demande|requis|ukenewe)|^(remaining|reste)$/,
)
const isTerm = says(/\b(delivery (days|time|period)|delai|warrant|garantie)/)
/** What is still to come. "Kugurisha", to sell, is another word. */
const isWanted = says(
  /\b(to (be )?(buy|bought|order|purchase|suppl)|approved|a (acheter|commander|fournir|livrer)|approuve|accorde|(kugura|kugurwa|[wy]emejwe)\b)/,
)
const isPlainQuantity = says(/^(quantit(y|ies|es?)|qty|qte)$/)
const isCount = (cell: string) =>
  namesQuantity(cell) || ([multiplies, isAskedFor, isWanted].some((is) => is(cell)) && !isMoney(cell) && !isTerm(cell))

const isSelling = says(/\b(sell|sales?\b|retail|customer|client|vente|kugurisha|mukiriya|s ?p\b|p ?v\b|pvu\b)/)
const isCost = says(
  /^(unit |our )?cost\b|\b(cost price|purchase|buying|supplier|achat|revient|fournisseur|kurangura|twaranguyeho|ikiranguzo)\b/,
)
const isUnitCost = says(/^unit cost$/)
const isPerUnit = says(/\b(unit|unitaire|per|p ?u|u ?p|kimwe)\b/)
/** Of a line, or its VAT. */
const isSum = says(
  /total|extended|amount|montant|value|valeur|[cy]ose\b|igiteranyo|\b(p ?t|t ?p)\b|^(net|gross)$|^(vat|tva|tax)[^a-z]*$/,
)
const namesPrice = says(/\b(price|prix|igiciro|unit cost)|^(p ?u|u ?p)\b/)
const isRate = says(/^rate$/)
const isCode = says(/\b(code|barcode|ref|reference|no|number|nombre)\b/)
const isNoPrice = (cell: string) =>
  (isSum(cell) && !isPerUnit(cell)) ||
  isCost(cell) ||
  (!isMoney(cell) && [isCount, isStock, isTerm, isCode].some((is) => is(cell)))

/** There is one, but another may be meant. */
const unsure = [undefined]

/** None, or several of the same name. */
export function quantityColumns(headings: readonly string[], data: Rows): readonly (number | undefined)[] {
  const lines = linesOf(data)
  const columns = headings.map((heading, at) => ({
    at,
    // Of a heading above several columns, the first has the words.
    cell: heading || headings[at - 1] || '',
    isFilled: lines.some((line) => line[at]),
  }))
  const counts = columns.filter(({ cell }) => isCount(cell) && !isStock(cell) && !isContent(cell))
  const filled = counts.filter(({ isFilled }) => isFilled)
  const open = filled.length > 0 ? filled : counts.filter(({ at }) => headings[at])
  const isToCome = open.some(({ cell }) => isWanted(cell))
  const [only, other] = isToCome ? open.filter(({ cell }) => isWanted(cell) || multiplies(cell)) : open
  if (only && !other && namesQuantity(only.cell) && (isWanted(only.cell) || isAskedFor(only.cell))) return [only.at]
  const alike = open.filter(({ at }) => isPlainQuantity(headings[at] ?? ''))
  if (alike.length > 1) return alike.map(({ at }) => at)
  return filled.length > 0 ? unsure : []
}

const isCurrency = says(/\b(currency|devise|monnaie|ifaranga)\b/)

/** The one that is wanted, unless a column of its own names another one in any row. */
function currencyIn(headings: readonly string[], data: Rows, wanted: string): string {
  const isNamed = (text: string, at: number) =>
    isCurrency(headings[at] ?? '') && /[\p{L}\p{Sc}]/u.test(text) && !/\d/.test(text)
  // Words without any figure beside them, such as a signature's, stand below the goods, as sums do.
  const goods = data.filter((cells) => cells.some((text) => isFigure(text)) && !isSumRow(cells))
  const names = goods.flatMap((cells) => cells.filter(isNamed))
  // "Dollars" are none that is known here, and no francs.
  return names.map((name) => withoutCurrency(`in ${name}`)[1] ?? name).find((name) => name !== wanted) ?? wanted
}

/** The only one that may be the price, or none. */
export function priceColumns(
  headings: readonly string[],
  data: Rows,
  currency: string,
): readonly (number | undefined)[] {
  const isCounted = headings.map(isCount)
  // "20 reams" multiply as 20.
  const lines = linesOf(
    data.map((cells) => cells.map((text, at) => (isCounted[at] && countedIn(text.trim()).quantity) || text)),
  )
  const listed = currencyIn(headings, data, currency)
  const columns = headings.map((heading, at) => {
    const [cell, named = listed] = withoutCurrency(heading)
    const isFilled = lines.some((line) => line[at])
    const key = headingKeyOf(heading)
    return { at, cell, key, isFilled, named, isForeign: key === 'unitPrice' && named !== currency }
  })
  type Column = (typeof columns)[number]
  const counts = columns.filter(({ cell }) => isCount(cell))
  // What stands before the goods tells them apart. Where their heading isn't known, they are the first texts.
  const named = columns.findIndex(({ key }) => key === 'description')
  const behind = columns.slice((named < 0 ? columns.findIndex(({ cell, isFilled }) => cell && !isFilled) : named) + 1)
  const figures = behind.filter((column) => column.isFilled && !counts.includes(column))

  /** Where every line has a quantity times a figure before it, perhaps with VAT: these lines, for each such pair. */
  const productsIn = ({ at, cell }: Column) => {
    if (isPerUnit(cell) || isSelling(cell)) return []
    const pairs = counts.flatMap((count) =>
      figures.filter((other) => other.at < at).map((other) => [count.at, other.at]),
    )
    return pairs
      .map(([count = 0, other = 0]) =>
        lines
          .filter((line) => line[at] && line[count] && line[other])
          .map((line) => ({
            count: line[count] ?? 0,
            share: (line[at] ?? 0) / (line[count] ?? 0) / (line[other] ?? 0),
          })),
      )
      .filter((found) => found.every(({ share }) => share > 0.99 && share < 1.2))
  }
  const isSurelySum = (column: Column) =>
    productsIn(column).some(
      // Two lamps at twice their cost prove nothing.
      (found) => found.every(({ share }) => Math.abs(share - 1) < 0.001) && found.some(({ count }) => count !== 2),
    )

  const known = columns.filter(({ key }) => key === 'unitPrice')
  const mayBePrice = (column: Column) => {
    const { cell, key } = column
    // A form's cost is its price, but not beside one.
    if (isUnitCost(cell)) return !known.some((other) => isPerUnit(other.cell) && !isUnitCost(other.cell))
    return (known.includes(column) || (!key && figures.includes(column) && !isNoPrice(cell))) && !isSurelySum(column)
  }
  // Where anything is said of selling, all else is what the firm pays.
  const sells = columns.some(({ cell, isFilled }) => isFilled && isSelling(cell))
  const open = columns.filter((column) => mayBePrice(column) && (!sells || isSelling(column.cell)) && !column.isForeign)
  const isThere = columns.some((column) => {
    const { cell, key, isFilled, named } = column
    const isPrice =
      key === 'unitPrice' ||
      ((namesPrice(cell) || (isPerUnit(cell) && isMoney(cell))) && !isNoPrice(cell)) ||
      // Beside a price, it is one of exchange.
      (isRate(cell) && known.length === 0)
    return isFilled && named === currency && isPrice && !isSurelySum(column)
  })
  const none = isThere ? unsure : []
  const [only, other] = open
  if (!only || other || !known.includes(only)) return none
  const mayBeElse = isUnitCost(only.cell)
    ? known.length > 1
    : productsIn(only).some((found) => found.some(({ count }) => count > 1))
  return mayBeElse ? none : [only.at]
}

const linesOf = (data: Rows) => data.filter((cells) => !isSumRow(cells)).map((cells) => cells.map(figureOf))

/** As in "50 pcs" and "20 reams". "25 kg" and "100m" are sizes, of which any number may be wanted. */
export function saysHowMany(text: string): boolean {
  const [, word] = /^\d[\d\s.,]*(\p{L}+)/u.exec(text) ?? []
  return word !== undefined && !meansMeasure(word) && !/^(x|[ckm]?m|cl|inch|ft|k?[vw]|[gmt]b)$/i.test(word)
}

/** Of "20 pcs" and nothing more. In "1O", "1lO" and "5 OOO", figures were misread. "50 metres" are a size as "50m" is. */
export function countedIn(text: string): Partial<Record<HeadingKey, string>> {
  const [, quantity, unit] =
    /^(\d(?:[\d\s.,]*\d)?)(?!\s?(?:o|[ilos]+$|mg|m[eè]t))\s?(\p{L}{2,}(?:\(e?s\))?\.?)$/iu.exec(text) ?? []
  return quantity && unit && saysHowMany(text) ? { quantity, unit } : {}
}

export const isFigure = (text = ''): boolean => /^\d[\d\s.,]*$/.test(text.trim())

/** Of "12,000 Frw", "Frw 12000,00" and "30%", too, but not of "25 kg". */
function figureOf(text: string): number {
  const figure =
    /^(?:\p{L}{3}|\p{Sc})?\s*(\d[\d\s.,]*)(?:\p{L}{3}|frs?|f|%)?(?:\/(?:=|\p{L}+))?$/iu.exec(text.trim())?.[1] ?? ''
  return Number(figure.replace(/[\s.,](?=\d{3}(?!\d))/g, '').replace(',', '.'))
}
