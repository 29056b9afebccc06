/** From the items that a customer asks for to the lines of a draft. Nothing is guessed: a match is exact or none. */
import { asTyped } from '../../../shared/asTyped.ts'
import { joined } from '../../../shared/format/joined.ts'
import { MOST_REQUIREMENTS, type TenderImportLine } from '../../../shared/intake/rows.ts'
import { decimalToMinorV24, minorToDecimalStringV24 } from '../../../shared/money.ts'
import type { QuotationLineKind } from '../../../shared/quotations.ts'
import { countsWholePieces, unitMeant } from '../../../shared/units.ts'
import { productFinder } from '../productFinder.ts'
import type { CatalogItem, QuotationDraftLine } from './draft.ts'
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

/** A word that means none of the product's units is its own only once a person has ticked it. */
export function withMatch(row: MatchedRequirementRow, product: CatalogItem | undefined): MatchedRequirementRow {
  return { ...row, product, unitConfirmed: product !== undefined && unitMeant(product, row.unit) !== undefined }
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
  const find = productFinder(products)
  return lines.map((line, at) => {
    const { description, specification, unit, quantity, quotedUnitPriceMinor: price } = line
    const sourceRow = line.sourceRow || at + 1
    if (!description.trim() || !isQuantity(quantity))
      throw new Error(`Row ${sourceRow}: description and valid quantity required`)
    const row: MatchedRequirementRow = {
      sourceRow,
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
    const product = find(description, line.sourceSku)
    return product ? withMatch({ ...row, kind: 'catalog' }, product) : row
  })
}

/** The customer reads in the quotation what a list says behind the product's name, as in "Chair — red". */
function detailsBehind(name: string, description: string): string | false {
  const text = asTyped(description)
  return text.toLowerCase().startsWith(`${name} — `.toLowerCase()) && text.slice(`${name} — `.length)
}

export interface MatchCurrency {
  readonly isBase: boolean
  readonly precision: number
}

/** A draft's prices are in the base currency, and nobody knows at which rate the customer meant theirs. */
export function hasForeignPrices(rows: readonly MatchedRequirementRow[], currency: MatchCurrency): boolean {
  return !currency.isBase && rows.some(({ sourcePrice }) => sourcePrice)
}

/** How much of the unit in which the row is quoted one of the customer's holds. */
export const contentOf = ({ product, unit }: MatchedRequirementRow) =>
  (product && unitMeant(product, unit)?.factorToBase) ?? 1

/** With the decimals that are kept. */
export const quotedQuantity = (row: MatchedRequirementRow) =>
  Math.round(Number(row.quantity) * contentOf(row) * 1_000_000) / 1_000_000

/**
 * The list's price for one of the product's own unit, in minor units: a crate at 10,000 gives 417 a bottle. Where no whole
 * one comes within 1 % it stays a fraction, which nobody can quote. Nothing where the list has no price that fits the
 * currency.
 */
export function listPrice(row: MatchedRequirementRow, { precision }: MatchCurrency): number | undefined {
  const minor = minorOf(row.sourcePrice, precision)
  if (minor === undefined) return undefined
  const exact = minor / contentOf(row)
  const whole = Math.round(exact)
  return Math.abs(whole - exact) <= exact / 100 ? whole : exact
}

/** Whether a product is quoted at the catalogue's price, because this person may not quote the list's. */
export function keepsCatalogPrice(row: MatchedRequirementRow, currency: MatchCurrency, mayQuote: MayQuote): boolean {
  const price = listPrice(row, currency)
  return row.product !== undefined && price !== undefined && !mayQuote(row.product, price)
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
  return rows.map((row) => {
    const { kind, product, description, specification, unit } = row
    const hasPrice = row.sourcePrice && !keepsCatalogPrice(row, currency, mayQuote)
    const price = hasPrice ? listPrice(row, currency) : ''
    const problem = problemOf(row) ?? (price === '' || Number.isInteger(price) ? undefined : 'invalid price')
    if (problem) throw new Error(`Row ${row.sourceRow}: ${problem}`)
    return {
      kind,
      productId: product ? String(product.id) : '',
      description,
      specification: joined(' — ', product && detailsBehind(product.name, description), specification),
      unit: product?.unit ?? unit,
      quantity: String(quotedQuantity(row)),
      unitPrice: String(price),
      priceOverrideReason: '',
    }
  })
}

function problemOf(row: MatchedRequirementRow): string | undefined {
  if (row.kind === 'catalog') {
    if (!row.product) return 'choose a catalog item'
    if (!row.unitConfirmed) return 'confirm the requested unit matches the selected catalog product'
  } else if (!row.description.trim() || !row.unit.trim()) return 'enter the description and unit'
  const quantity = quotedQuantity(row)
  // Half a crate of 25 could never be sold.
  const isBroken = contentOf(row) !== 1 && countsWholePieces(row.product?.unit ?? '') && !Number.isInteger(quantity)
  return isQuantity(quantity) && !isBroken ? undefined : 'valid quantity required'
}

/** Nothing for a figure with more decimals than the currency has. */
function minorOf(price: string, precision: number): number | undefined {
  try {
    return decimalToMinorV24(price, precision)
  } catch {
    return undefined
  }
}
