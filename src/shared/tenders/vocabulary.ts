/** The words of a tender and the few rules by which the page offers what the back end will accept. */
export const TENDER_STATUSES = ['draft', 'submitted', 'evaluation', 'won', 'lost', 'cancelled', 'closed'] as const
export type TenderStatus = (typeof TENDER_STATUSES)[number]

/** Asking for the present status again is allowed too, and a revision takes a bid that is out back to draft. */
export const tenderStatusTransitions: Readonly<Record<TenderStatus, readonly TenderStatus[]>> = {
  draft: ['submitted', 'cancelled'],
  submitted: ['evaluation', 'won', 'lost', 'cancelled'],
  evaluation: ['won', 'lost', 'cancelled'],
  won: ['closed', 'cancelled'],
  lost: [],
  cancelled: [],
  closed: [],
}

/** The buyer has the bid and hasn't decided. */
export function isWithBuyer(status: string): boolean {
  return status === 'submitted' || status === 'evaluation'
}

export const TENDER_FULFILMENT_MODES = ['from_stock', 'buy_for_tender', 'service_non_stock', 'mixed'] as const
export type TenderFulfilmentMode = (typeof TENDER_FULFILMENT_MODES)[number]

export const TENDER_READINESS = [
  'fully_available',
  'partially_available',
  'awaiting_supplier',
  'ready_for_delivery',
  'fulfilled',
] as const
export type TenderReadiness = (typeof TENDER_READINESS)[number]

/** A line may be offered for nothing only once somebody who may price has said why. */
export function needsPrice(line: {
  readonly quotedUnitPriceMinor: number
  readonly zeroPriceReason: string | null
  readonly priceReviewedBy: number | null
  readonly priceReviewedAt: string | null
}): boolean {
  if (line.quotedUnitPriceMinor !== 0) return line.quotedUnitPriceMinor < 0
  return !(line.zeroPriceReason?.trim() && line.priceReviewedBy && line.priceReviewedAt)
}

/** The papers of a tender, each with the right that it takes to save one. */
export const tenderDocumentRights = {
  quotation: 'price',
  proforma: 'price',
  invoice: 'financial',
  payment_acknowledgment: 'financial',
  customer_statement: 'financial',
  delivery_note: 'source',
  tender_summary: 'view',
} as const
export type TenderDocumentType = keyof typeof tenderDocumentRights
