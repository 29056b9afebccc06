/** From the items that a customer asks for to the lines of a draft. Nothing is guessed: a match is exact or none. */
import { MOST_REQUIREMENTS, type TenderImportLine } from '../../../shared/intake/rows.ts'
import { decimalToMinorV24, minorToDecimalStringV24 } from '../../../shared/money.ts'
import type { QuotationLineKind } from '../../../shared/quotations.ts'
import { unitSpellings } from '../../../shared/units.ts'
import { type CatalogItem, type QuotationDraftLine, theOnly } from './draft.ts'
import type { MayQuote } from './useMayQuote.ts'

export interface MatchedRequirementRow {
  readonly sourceRow: number
  readonly description: string
  readonly specification: string
  readonly unit: string
  readonly quantity: string
  /** The figure as the customer wrote it, which stays when the quotation's currency changes; empty for none. */
  readonly sourcePrice: string
  readonly kind: QuotationLineKind
  readonly product: CatalogItem | undefined
  readonly unitConfirmed: boolean
}

const normalizeMatchText = (text: string | null) => (text ?? '').trim().toLowerCase().replace(/\s+/g, ' ')

function canonicalUnit(unit: string): string {
  const text = normalizeMatchText(unit)
  return unitSpellings.get(text) ?? text
}

export function withMatch(row: MatchedRequirementRow, product: CatalogItem | undefined): MatchedRequirementRow {
  const unitConfirmed = product !== undefined && canonicalUnit(row.unit) === canonicalUnit(product.unit)
  return { ...row, product, unitConfirmed }
}

export function withRowKind(row: MatchedRequirementRow, kind: QuotationLineKind): MatchedRequirementRow {
  return { ...(kind === 'catalog' ? row : withMatch(row, undefined)), kind }
}

const isQuantity = (quantity: number) => Number.isFinite(quantity) && quantity > 0

/** `precision` is that of the currency in which the prices were read. */
export function validateMatchedRows(
  lines: readonly TenderImportLine[],
  products: readonly CatalogItem[],
  precision: number,
): MatchedRequirementRow[] {
  if (lines.length === 0 || lines.length > MOST_REQUIREMENTS) throw new Error('Review between 1 and 500 requirements')
  const bySku = Map.groupBy(products, ({ sku }) => normalizeMatchText(sku))
  bySku.delete('')
  const byName = Map.groupBy(products, ({ name }) => normalizeMatchText(name))
  return lines.map((line, at) => {
    const { description, specification, unit, quantity, quotedUnitPriceMinor: price } = line
    if (!description.trim() || !isQuantity(quantity))
      throw new Error(`Row ${at + 1}: description and valid quantity required`)
    const row: MatchedRequirementRow = {
      sourceRow: line.sourceRow || at + 1,
      description,
      specification,
      unit,
      quantity: String(quantity),
      sourcePrice: price === null ? '' : minorToDecimalStringV24(price, precision).replace(/\.0*$|(?<=\.\d+?)0+$/, ''),
      kind: 'non_catalog_good',
      product: undefined,
      unitConfirmed: false,
    }
    if (line.fulfilmentMode === 'service_non_stock') return { ...row, kind: 'service' }
    const product = theOnly(
      bySku.get(normalizeMatchText(line.sourceSku)) ?? byName.get(normalizeMatchText(description)),
    )
    return product ? withMatch({ ...row, kind: 'catalog' }, product) : row
  })
}

export interface MatchCurrency {
  readonly isBase: boolean
  readonly precision: number
}

/** A draft's prices are in the base currency, and nobody knows at which rate the customer meant theirs. */
export function hasForeignPrices(rows: readonly MatchedRequirementRow[], currency: MatchCurrency): boolean {
  return !currency.isBase && rows.some(({ sourcePrice }) => sourcePrice)
}

/** Whether a product is quoted at the catalogue's price, because this person may not quote the list's. */
export function keepsCatalogPrice(
  { product, sourcePrice }: MatchedRequirementRow,
  { precision }: MatchCurrency,
  mayQuote: MayQuote,
): boolean {
  const price = minorText(sourcePrice, precision)
  return product !== undefined && price !== undefined && !mayQuote(product, Number(price))
}

export function toQuotationLines(
  rows: readonly MatchedRequirementRow[],
  currency: MatchCurrency,
  mayQuote: MayQuote,
): QuotationDraftLine[] {
  if (rows.length === 0) throw new Error('No reviewed quotation rows')
  if (hasForeignPrices(rows, currency))
    throw new Error(
      'Imported prices are not converted from foreign currency. Choose the base currency or remove source prices and set quotation base-currency prices manually.',
    )
  return rows.map((row, at) => {
    const { kind, product, description, specification, unit } = row
    const hasPrice = row.sourcePrice && !keepsCatalogPrice(row, currency, mayQuote)
    const unitPrice = hasPrice ? minorText(row.sourcePrice, currency.precision) : ''
    const problem = problemOf(row)
    if (problem || unitPrice === undefined) throw new Error(`Row ${at + 1}: ${problem ?? 'invalid price'}`)
    return {
      kind,
      productId: product ? String(product.id) : '',
      description,
      specification,
      unit,
      quantity: String(Number(row.quantity)),
      unitPrice,
      priceOverrideReason: '',
    }
  })
}

function problemOf(row: MatchedRequirementRow): string | undefined {
  if (row.kind === 'catalog') {
    if (!row.product) return 'choose a catalog item'
    if (!row.unitConfirmed) return 'confirm the requested unit matches the selected catalog product'
  } else if (!row.description.trim() || !row.unit.trim()) return 'enter the description and unit'
  return isQuantity(Number(row.quantity)) ? undefined : 'valid quantity required'
}

/** Nothing for a figure with more decimals than the currency has. */
function minorText(price: string, precision: number): string | undefined {
  try {
    return String(decimalToMinorV24(price, precision))
  } catch {
    return undefined
  }
}
