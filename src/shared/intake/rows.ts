/** A requested item on its way from the buyer's text, through a person's review, to a tender, quotation or order. */

export const MOST_REQUIREMENTS = 500
export const longestTexts = { description: 4000, specification: 16_000, unit: 40 }

export interface SourceColumn {
  readonly heading: string
  readonly value: string
}

/** Where a row stood in the buyer's document. */
export interface RowSource {
  readonly sourceRow: number
  readonly sourceTable?: string
  readonly sourceSheet?: string
  readonly sourcePage?: number
}

type IntakeFulfilment = 'physical' | 'service_non_stock'

/** Under review: every figure is still the text that was read or typed. */
export interface TenderImportRow extends RowSource {
  readonly description: string
  readonly specification: string
  readonly unit: string
  readonly quantity: string
  readonly unitPrice: string
  /** What the list has there, where that is no price. */
  readonly leftOutPrice?: string
  /** All that the list has in this row; a row typed by hand has none. */
  readonly cells?: readonly string[]
  /** What somebody typed, which outlasts another choice of the list's columns. */
  readonly typed?: Partial<TenderImportRow>
  readonly sku?: string
  readonly extraColumns: readonly SourceColumn[]
  readonly fulfilmentMode: IntakeFulfilment
}

/** Reviewed. A missing price is null, never 0. */
export interface TenderImportLine extends RowSource {
  readonly description: string
  readonly specification: string
  readonly unit: string
  readonly quantity: number
  readonly quotedUnitPriceMinor: number | null
  readonly fulfilmentMode: IntakeFulfilment
  readonly productId: null
  readonly sourceColumns: readonly SourceColumn[]
  readonly sourceSku: string | null
}

export function emptyIntakeRow(sourceRow: number): TenderImportRow {
  const texts = { description: '', specification: '', unit: '', quantity: '', unitPrice: '' }
  return { sourceRow, ...texts, extraColumns: [], fulfilmentMode: 'physical' }
}

const UNKNOWN_PRECISION = 'Unknown tender currency precision'
const isPrecision = (precision: number) => Number.isInteger(precision) && precision >= 0 && precision <= 6

/** "5,500" and "5.500" mean other sums in other countries: only plain digits that fit the currency are a price. */
export function tenderImportMinorV24(price: string, precision: number): number | null {
  if (!isPrecision(precision)) throw new Error(UNKNOWN_PRECISION)
  if (!price.trim()) return null
  const [, whole, decimals = ''] = /^(0|[1-9]\d*)(?:\.(\d+))?$/.exec(price.trim()) ?? []
  if (!whole || decimals.length > precision) throw new Error(`Unit price must fit ${precision} currency decimals`)
  const minor = Number(whole + decimals.padEnd(precision, '0'))
  if (!Number.isSafeInteger(minor)) throw new Error('Unit price exceeds safe currency range')
  return minor
}

export function isRequirementQuantity(text: string): boolean {
  return /^(0|[1-9]\d*)(\.\d{1,6})?$/.test(text) && Number(text) > 0 && Number(text) <= 1_000_000_000
}

export interface RowProblem {
  readonly field: keyof TenderImportRow
  readonly message: string
}

export function problemsOfRow(row: TenderImportRow, precision: number): RowProblem[] {
  const wordsProblem = (field: 'description' | 'unit') => {
    if (!row[field].trim() || row[field].length > longestTexts[field])
      return `${field} is required (max ${longestTexts[field]})`
    // "=Goods!B2", or a bare "=" where it was filled down. No formula begins like the arrow in "=> Laptop".
    return /^=(?![=>])/.test(row[field]) && `${field} is a formula: type or paste what the buyer’s file shows`
  }
  const found = {
    description: wordsProblem('description'),
    specification: row.specification.length > longestTexts.specification && 'specification is too long (max 16000)',
    unit: wordsProblem('unit'),
    quantity: quantityProblem(row.quantity.trim()),
    unitPrice: priceProblem(row.unitPrice, precision),
    fulfilmentMode:
      !['physical', 'service_non_stock'].includes(row.fulfilmentMode || 'physical') &&
      'choose Physical item or Service / non-stock',
  }
  return Object.entries(found).flatMap(([field, message]) =>
    message ? [{ field: field as keyof typeof found, message }] : [],
  )
}

function quantityProblem(quantity: string): string | undefined {
  // Many buyers part thousands with a point, and hardly anybody writes 1.2 with two more zeros.
  const mayBeThousands = /^[1-9]\d{0,2}\.\d\d0$/.test(quantity)
  if (isRequirementQuantity(quantity) && !mayBeThousands) return undefined
  const whole = /^[1-9]\d{0,2}([.,\s]\d{3})+$/.test(quantity) ? quantity.replace(/[.,\s]/g, '') : ''
  const part = quantity.replace(',', '.')
  const meant = [whole, part].filter(isRequirementQuantity).map(Number)
  if (meant.length === 0) return 'quantity must be positive, max six decimal places'
  return `write the quantity in plain digits: ${meant.join(' or ')}, not ${quantity}`
}

function priceProblem(text: string, precision: number): string | undefined {
  try {
    tenderImportMinorV24(text, precision)
    return undefined
  } catch (error) {
    return priceAdvice(text, precision) ?? (error as Error).message
  }
}

/** For a price as spreadsheets show it: "5,500", "5 500", "5,500.00". */
export function priceAdvice(text: string, precision: number): string | undefined {
  const price = text.trim()
  const plain = price.replace(/[,\s]|\.0+$/g, '')
  if (!/^[1-9]\d{0,2}([,\s]\d{3})+(\.\d+)?$/.test(price) || priceProblem(plain, precision)) return undefined
  return `write the price in plain digits: ${plain}, not ${price}`
}

/**
 * A list may have "N/A", a formula or "5,500" where its prices belong, or the 0 of a form that nobody has filled in. They
 * are left out: none of them is a price, and none may hold the list up. What somebody types is refused instead. "4.50"
 * is left out as francs, and comes back once the currency is the dollar.
 */
export function withUsablePrice({ leftOutPrice = '', ...row }: TenderImportRow, precision: number): TenderImportRow {
  if (row.typed?.unitPrice?.trim()) return { ...row, leftOutPrice }
  const unitPrice = row.unitPrice.trim() || leftOutPrice
  if (!unitPrice || (!priceProblem(unitPrice, precision) && Number(unitPrice) > 0)) return { ...row, unitPrice }
  return { ...row, unitPrice: '', leftOutPrice: unitPrice }
}

export function validateTenderImportRowsV24(rows: readonly TenderImportRow[], precision: number): string[] {
  return [
    ...(rows.length === 0 || rows.length > MOST_REQUIREMENTS ? ['Select between 1 and 500 items'] : []),
    ...(isPrecision(precision) ? [] : [UNKNOWN_PRECISION]),
    ...rows.flatMap((row, index) =>
      problemsOfRow(row, precision).map(({ message }) => `Row ${index + 1} (source ${row.sourceRow}): ${message}`),
    ),
  ]
}

export function tenderImportPayloadV24(rows: readonly TenderImportRow[], precision: number): TenderImportLine[] {
  const problems = validateTenderImportRowsV24(rows, precision)
  if (problems.length > 0) throw new Error(problems.join('\n'))
  return rows.map(({ description, specification, unit, sourceRow, sourceTable, sourceSheet, sourcePage, ...row }) => ({
    description,
    specification,
    unit,
    quantity: Number(row.quantity),
    quotedUnitPriceMinor: tenderImportMinorV24(row.unitPrice, precision),
    fulfilmentMode: row.fulfilmentMode || 'physical',
    productId: null,
    sourceRow,
    ...(sourceTable && { sourceTable }),
    ...(sourceSheet && { sourceSheet }),
    ...(sourcePage && { sourcePage }),
    sourceColumns: row.extraColumns,
    sourceSku: row.sku || null,
  }))
}
