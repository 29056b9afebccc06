/** The rules of a quotation that its page and the back end both follow. */
import { rateText } from './money.ts'

export const QUOTATION_STATUSES = [
  'draft',
  'presented',
  'accepted',
  'rejected',
  'expired',
  'cancelled',
  'converted',
] as const
export type QuotationStatus = (typeof QUOTATION_STATUSES)[number]

/** No date changes a status by itself, and only the checkout converts. */
export const allowedTransitions: Readonly<Record<QuotationStatus, readonly QuotationStatus[]>> = {
  draft: ['presented', 'cancelled'],
  presented: ['accepted', 'rejected', 'expired', 'cancelled'],
  accepted: ['converted'],
  rejected: [],
  expired: [],
  cancelled: [],
  converted: [],
}

/** What binds the business is the owner's to say. */
export const salespersonStatuses: readonly QuotationStatus[] = ['presented', 'rejected', 'expired', 'cancelled']

export const QUOTATION_LINE_KINDS = ['catalog', 'non_catalog_good', 'service'] as const
export type QuotationLineKind = (typeof QUOTATION_LINE_KINDS)[number]

/** Under an item's name, in English in both languages. */
export const lineKindNames: Readonly<Record<QuotationLineKind, string>> = {
  catalog: '',
  non_catalog_good: 'Non-catalog goods',
  service: 'Service',
}

/** Behind a product's name, when its sale would not be what the customer accepted. */
export const QUOTE_MISMATCH = 'accepted quotation price facts no longer match the conversion input'

/** The frozen rate as somebody would type it: "1300.5", "1". */
export function frozenRate(money: { readonly exchange_rate_scaled: number }): string {
  return rateText(money.exchange_rate_scaled).replace(/\.?0*$/, '')
}
