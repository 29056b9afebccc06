/** A requirement as it is typed: prices in the tender's currency, costs in the base currency. */
import type { TenderDetail, TenderLine } from '../../../../shared/tenders/records.ts'
import type { TenderFulfilmentMode } from '../../../../shared/tenders/vocabulary.ts'
import { otherUnitRefusal } from '../../../../shared/units.ts'
import type { TenderLineDraft } from '../../../../tenders/bid/lineInput.ts'
import { amountText, parseTenderAmountMinor } from '../amounts.ts'
import { withId } from '../suggestions.ts'
import type { TenderProduct } from '../useTenderChoices.ts'

/** What makes a line another one. The rest may serve the next line too. */
export const anotherLine = {
  lineId: '',
  productId: '',
  /** Of the last product, also once it was taken away: the description may still be its name. */
  productName: '',
  description: '',
  specification: '',
  quotedUnitPrice: '0',
  zeroPriceReason: '',
}

export const blankLine = {
  ...anotherLine,
  fulfilmentMode: 'from_stock' as TenderFulfilmentMode,
  quantity: '1',
  unit: 'pcs',
  /** The last one that nobody typed: it came with the form, a product or the line before. */
  givenUnit: 'pcs',
  amendmentReason: '',
  expectedStockQty: '',
  expectedPurchaseQty: '',
  expectedPurchaseCost: '0',
  expectedServiceCost: '0',
  expectedLogisticsCost: '0',
  expectedOtherCost: '0',
}

export type LineValues = typeof blankLine

export function lineValues(line: TenderLine, { currencyPrecision, basePrecision }: TenderDetail): LineValues {
  return {
    lineId: String(line.id),
    productId: String(line.productId ?? ''),
    productName: line.productName ?? '',
    description: line.description,
    specification: line.specification ?? '',
    zeroPriceReason: line.zeroPriceReason ?? '',
    fulfilmentMode: line.fulfilmentMode,
    quantity: String(line.quantity),
    unit: line.unit,
    givenUnit: line.unit,
    quotedUnitPrice: amountText(line.quotedUnitPriceMinor, currencyPrecision),
    amendmentReason: '',
    expectedStockQty: String(line.expectedStockQty),
    expectedPurchaseQty: String(line.expectedPurchaseQty),
    expectedPurchaseCost: amountText(line.expectedPurchaseCostBase, basePrecision),
    expectedServiceCost: amountText(line.expectedServiceCostBase, basePrecision),
    expectedLogisticsCost: amountText(line.expectedLogisticsCostBase, basePrecision),
    expectedOtherCost: amountText(line.expectedOtherCostBase, basePrecision),
  }
}

/** What was changed elsewhere of the stored line that is open, but for the fields that were typed into. */
export function changedElsewhere(open: LineValues, before: TenderDetail, now: TenderDetail): Partial<LineValues> {
  const [old, present] = [before, now].map((tender) => {
    const line = withId(tender.lines, open.lineId)
    return line && lineValues(line, tender)
  })
  const isOld = ([name]: [string, unknown]) => open[name as keyof LineValues] === old?.[name as keyof LineValues]
  return Object.fromEntries(Object.entries(present ?? {}).filter(isOld))
}

/** Whether the stored line that is open says something else than the tender does. */
export function isEdited(open: LineValues, tender: TenderDetail): boolean {
  const line = withId(tender.lines, open.lineId)
  const stored = line ? Object.entries(lineValues(line, tender)) : []
  return stored.some(([name, value]) => open[name as keyof LineValues] !== value)
}

/** A product brings its name and unit, unless the buyer's own words stand there. */
export function withProduct(values: LineValues, before?: TenderProduct, product?: TenderProduct): Partial<LineValues> {
  if (!product) return { productId: '' }
  const { lineId, description, productName, unit, givenUnit } = values
  // Also the "pcs" of a stored line: the buyer's list may have it for bags.
  const isWritten = lineId !== '' || unit !== givenUnit
  const isOther = isWritten && otherUnitRefusal(product, unit) !== undefined
  return {
    productId: String(product.id),
    productName: product.name,
    description: !description.trim() || description === productName ? product.name : description,
    unit: !isOther && product.unit && (!unit || !before || unit === before.unit) ? product.unit : unit,
    givenUnit: product.unit,
  }
}

/** Any number of them may be on their way. A new line of a won tender is an amendment. */
export const isNewLine = ({ lineId }: LineValues, { status }: TenderDetail) => status === 'draft' && !lineId

export function lineRequest(values: LineValues, tender: TenderDetail, isOwner: boolean): TenderLineDraft {
  const { description, specification, fulfilmentMode, unit, zeroPriceReason } = values
  const cost = (typed: string) => parseTenderAmountMinor(typed, tender.basePrecision)
  const filledIn = (typed: string) => (typed ? Number(typed) : undefined)
  return {
    ...{ description, specification, fulfilmentMode, zeroPriceReason },
    tenderId: tender.id,
    // A new line of a draft takes nothing back, whatever else was changed meanwhile.
    ...(isNewLine(values, tender) ? { expectedStatus: 'draft' } : { expectedRevision: tender.revision }),
    amendmentReason: values.amendmentReason.trim() || undefined,
    lineId: filledIn(values.lineId),
    productId: filledIn(values.productId) ?? null,
    quantity: Number(values.quantity),
    // Left empty, the back end takes the product's.
    unit: unit || (values.productId ? '' : 'pcs'),
    quotedUnitPriceMinor: parseTenderAmountMinor(values.quotedUnitPrice, tender.currencyPrecision),
    expectedStockQty: filledIn(values.expectedStockQty),
    expectedPurchaseQty: filledIn(values.expectedPurchaseQty),
    ...(isOwner && {
      expectedPurchaseCostBase: cost(values.expectedPurchaseCost),
      expectedServiceCostBase: cost(values.expectedServiceCost),
      expectedLogisticsCostBase: cost(values.expectedLogisticsCost),
      expectedOtherCostBase: cost(values.expectedOtherCost),
    }),
  }
}
