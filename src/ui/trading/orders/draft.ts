/** An order while it is typed, and the request that it becomes. */

import { isCalendarDay } from '../../../shared/format/dates.ts'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import type { TenderImportLine } from '../../../shared/intake/rows.ts'
import { FX_RATE_SCALE_V24, minorToDecimalStringV24, RATE_DECIMALS } from '../../../shared/money.ts'
import type { CommercialTaxProfile } from '../../../shared/tax/flat.ts'
import { isInForce } from '../../../shared/tax/policy.ts'
import { orderUnitProblem } from '../../../shared/units.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { precisionOf } from '../precision.ts'
import { productFinder } from '../productFinder.ts'
import { parseOrderUnitPriceMinor } from './amounts.ts'
import type { OrderSources, OwnOrder } from './records.ts'

export const MOST_LINES = 500

export interface CustomerOrderDraftLine {
  readonly description: string
  readonly specification: string
  readonly unit: string
  readonly quantity: string
  /** In whole units of the draft's currency, not in minor ones. */
  readonly unitPrice: string
  readonly kind: 'goods' | 'service'
  readonly productId?: number | undefined
  /** What the last choice of a product wrote as the description and the unit, which the next one may replace. */
  readonly productName?: string
  readonly productUnit?: string
  readonly sourceLineId?: string | number
}

export interface CustomerOrderDraft {
  readonly requestId: string
  readonly originKind: OwnOrder['originKind']
  readonly originId?: number | undefined
  readonly expectedOriginRevision?: number | undefined
  readonly customerId: string
  readonly customerReference: string
  readonly orderDate: string
  readonly deliveryDeadline: string
  readonly destination: string
  readonly responsibleUserId: string
  readonly currencyCode: string
  readonly exchangeRate: string
  readonly taxProfileId: string
  readonly notes: string
  readonly lines: readonly CustomerOrderDraftLine[]
  readonly sourceDocument?: OriginalSource | undefined
  /** During a look at the offers, what they replace of the direct order. */
  readonly setAside?: Pick<CustomerOrderDraft, 'customerId' | 'currencyCode' | 'exchangeRate' | 'lines'> | undefined
}

type Changes = Partial<CustomerOrderDraft>
type Offer = OrderSources['tenders' | 'quotations'][number]
type Product = OrderSources['products'][number]

export function emptyOrderLine(): CustomerOrderDraftLine {
  return { description: '', specification: '', unit: '', quantity: '', unitPrice: '', kind: 'goods' }
}

export function isBlank(line: CustomerOrderDraftLine): boolean {
  const { description, specification, unit, quantity, unitPrice, productId } = line
  return !(description.trim() || specification || unit || quantity || unitPrice || productId)
}

export function newOrderDraft(requestId: string, currencyCode: string): CustomerOrderDraft {
  return {
    requestId,
    originKind: 'direct',
    customerId: '',
    customerReference: '',
    orderDate: todayIsoDate(),
    deliveryDeadline: '',
    destination: '',
    responsibleUserId: '',
    currencyCode,
    exchangeRate: '',
    taxProfileId: '',
    notes: '',
    lines: [emptyOrderLine()],
  }
}

const noOffer = { originId: undefined, expectedOriginRevision: undefined }

export function withOrigin(draft: CustomerOrderDraft, originKind: CustomerOrderDraft['originKind']): Changes {
  const {
    customerId,
    currencyCode,
    exchangeRate,
    lines,
    setAside = { customerId, currencyCode, exchangeRate, lines },
  } = draft
  if (originKind === 'direct') return { ...noOffer, originKind, ...setAside, setAside: undefined }
  return { ...noOffer, originKind, lines: [], setAside }
}

/** Until an offer is chosen, it is still the direct order's. */
export function withCustomer({ originId, setAside }: CustomerOrderDraft, customerId: string): Changes {
  return { customerId, ...(setAside && !originId && { setAside: { ...setAside, customerId } }) }
}

export function withOffer(offer: Offer | undefined, sources: Pick<OrderSources, 'currencies'>): Changes {
  if (!offer) return { ...noOffer, lines: [] }
  return {
    originId: offer.id,
    expectedOriginRevision: offer.revision,
    ...(offer.customerId && { customerId: String(offer.customerId) }),
    currencyCode: offer.currencyCode,
    // A rate typed before was another currency's.
    exchangeRate: '',
    lines: linesFromOrigin(offer, precisionOf(sources, offer.currencyCode)),
  }
}

/** The prices and the rate were meant in the other currency. */
export function withCurrency({ lines }: CustomerOrderDraft, currencyCode: string): Changes {
  return { currencyCode, exchangeRate: '', lines: lines.map((line) => ({ ...line, unitPrice: '' })) }
}

/** What a direct order is taxed by. It may be older than the tax, but its invoices are yet to come. */
export function taxProfileOf(
  { taxProfileId, orderDate }: CustomerOrderDraft,
  profiles: readonly CommercialTaxProfile[],
) {
  const today = todayIsoDate()
  const taxDay = orderDate > today ? orderDate : today
  return profiles
    .filter((profile) => isInForce(profile, taxDay))
    .find(({ id, isDefault }) => (taxProfileId ? String(id) === taxProfileId : isDefault === 1))
}

/**
 * The customer's words stay, but not what the product before has written: three cartons must not turn into three pieces
 * unseen. Words that found no product describe goods outside the catalogue; a scanned barcode describes nothing.
 */
export function withProduct(
  { unit, description, productName, productUnit }: CustomerOrderDraftLine,
  product: Product | undefined,
  sought = '',
): Partial<CustomerOrderDraftLine> {
  if (!product) {
    const words = /\p{L}/u.test(sought) ? sought : ''
    return { productId: undefined, ...(!description && { description: words, productName: words }) }
  }
  const replaces = (text: string, written: string | undefined) => !text || text === written
  return {
    productId: product.id,
    ...(replaces(description, productName) && { description: product.name, productName: product.name }),
    ...(replaces(unit, productUnit) && { unit: product.unit, productUnit: product.unit }),
  }
}

function linesFromOrigin(offer: Offer, precision: number): CustomerOrderDraftLine[] {
  return offer.lines.map((line) => {
    const [sourceLineId, price, kind] =
      'sourceLineId' in line
        ? [line.sourceLineId, line.unitPriceMinor, line.kind]
        : [line.id, line.quotedUnitPriceMinor, line.lineKind]
    return {
      description: line.description,
      specification: line.specification ?? '',
      unit: line.unit ?? '',
      quantity: String(line.quantity),
      unitPrice: minorToDecimalStringV24(price, precision),
      kind: kind === 'service' ? 'service' : 'goods',
      productId: line.productId ?? undefined,
      sourceLineId,
    }
  })
}

/** A product is found by its name alone: the customer's own codes may be the same as ours. */
export function linesFromImport(
  rows: readonly TenderImportLine[],
  precision: number,
  products: readonly Product[],
): CustomerOrderDraftLine[] {
  const find = productFinder(products)
  return rows.map(({ description, specification, unit, quantity, quotedUnitPriceMinor: price, fulfilmentMode }) => {
    const kind = fulfilmentMode === 'service_non_stock' ? 'service' : 'goods'
    return {
      description,
      specification,
      unit,
      quantity: String(quantity),
      unitPrice: price === null ? '' : minorToDecimalStringV24(price, precision),
      kind,
      productId: kind === 'goods' ? find(description)?.id : undefined,
    }
  })
}

export function validateCustomerOrderDraft(
  draft: CustomerOrderDraft,
  precision: number,
  baseCurrency: string,
  products: readonly Product[],
) {
  const { requestId, originKind, originId, expectedOriginRevision, orderDate, deliveryDeadline, currencyCode } = draft
  const isDirect = originKind === 'direct'
  const customerId = Number(draft.customerId)
  const customerReference = draft.customerReference.trim()
  if (!Number.isSafeInteger(customerId) || customerId <= 0) throw new Error('Choose a customer')
  if (!customerReference) throw new Error('Enter the customer PO reference')
  if (!isCalendarDay(orderDate) || (deliveryDeadline && !isCalendarDay(deliveryDeadline)))
    throw new Error('Enter valid order and delivery dates')
  if (!isDirect && !(originId && Number.isSafeInteger(expectedOriginRevision))) throw new Error('Choose a source offer')
  if (draft.lines.length < 1 || draft.lines.length > MOST_LINES) throw new Error('Enter between 1 and 500 order lines')
  const lines = draft.lines.map((line, index) => checkedLine(line, index + 1, precision))
  // What an offer says stands.
  for (const { productId, unit } of isDirect ? lines : []) {
    const product = products.find(({ id }) => id === productId)
    const problem = product && orderUnitProblem(product, unit)
    if (problem) throw new Error(problem.refusal)
  }
  return {
    requestId,
    originKind,
    originId,
    expectedOriginRevision,
    customerId,
    customerReference,
    orderDate,
    deliveryDeadline: deliveryDeadline || undefined,
    destination: draft.destination.trim() || undefined,
    responsibleUserId: Number(draft.responsibleUserId) || undefined,
    currencyCode,
    ...(isDirect && {
      exchangeRateScaled: currencyCode === baseCurrency ? FX_RATE_SCALE_V24 : checkedRate(draft.exchangeRate),
      taxProfileId: Number(draft.taxProfileId) || undefined,
    }),
    lines,
    notes: draft.notes.trim() || undefined,
    sourceDocument: draft.sourceDocument,
  }
}

/** An order's rate can never be amended, so none is guessed: 1,000 dollars would be invoiced as 1,000 francs. */
function checkedRate(text: string): number {
  const rate = text.trim() && parseOrderUnitPriceMinor(text, RATE_DECIMALS)
  if (!rate) throw new Error('Enter a valid exchange rate')
  return rate
}

function checkedLine(
  { unitPrice, productName: _name, productUnit: _unit, ...line }: CustomerOrderDraftLine,
  position: number,
  precision: number,
) {
  const description = line.description.trim()
  const unit = line.unit.trim()
  const quantity = Number(line.quantity)
  if (!description || !unit) throw new Error(`Complete description and unit on line ${position}`)
  if (!/^(0|[1-9]\d*)(\.\d{1,6})?$/.test(line.quantity) || quantity <= 0)
    throw new Error(`Enter a positive quantity on line ${position}`)
  // Blanks alone are refused by the back end, which would lock the whole draft over nothing that can be seen.
  const specification = line.specification.trim() && line.specification
  const unitPriceMinor = parseOrderUnitPriceMinor(unitPrice, precision, ` on line ${position}`)
  return { ...line, description, specification, unit, quantity, unitPriceMinor }
}
