/** Between what is typed into a tender's forms and the whole numbers that are stored. */
import { FX_RATE_SCALE_V24 } from '../../../shared/money.ts'
import { sumOf } from '../../../shared/sumOf.ts'
import type { TenderDetail, TenderLine } from '../../../shared/tenders/records.ts'

/** A blank is 0. `Number` alone would also take "0x10". */
function typedNumber(text: string): number {
  return /^([+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?)?$/i.test(text.trim()) ? Number(text) : Number.NaN
}

/** More decimals than the currency has are rounded. */
export function parseTenderAmountMinor(text: string, precision: number): number {
  const amount = typedNumber(text)
  if (!Number.isFinite(amount) || amount < 0) throw new Error('Enter a valid amount')
  return Math.round(amount * 10 ** precision)
}

export function parseFxRateScaled(text: string): number {
  const rate = typedNumber(text)
  if (!Number.isFinite(rate) || rate <= 0) throw new Error('Enter a valid exchange rate')
  return Math.round(rate * FX_RATE_SCALE_V24)
}

/** Minor units as a field shows them. */
export const amountText = (minor: number | undefined, precision: number) => String((minor ?? 0) / 10 ** precision)

export const rateText = (scaled: number) => String(scaled / FX_RATE_SCALE_V24)

export const formatBpsPercent = (bps: number | undefined) => `${((bps ?? 0) / 100).toFixed(1)}%`

export function remainingOf(line: TenderLine): number {
  return Math.max(0, Number((line.quantity - line.deliveredQuantity).toFixed(6)))
}

/** By the invoices, which staff get too. */
export function outstandingOf({ invoices }: TenderDetail): number {
  return sumOf(invoices, (invoice) => invoice.outstanding_base)
}

/** Those that bill something: one that was credited as a whole no longer does. */
export const standingInvoices = ({ invoices }: TenderDetail) =>
  invoices.filter((invoice) => invoice.status !== 'cancelled' && invoice.net_gross_minor > 0)

/** Whether the buyer has more than was billed. Bills in another currency are taken to cover it: their rate was another. */
export function lacksInvoice(tender: TenderDetail, amount: 'gross_minor' | 'net_gross_minor' = 'gross_minor'): boolean {
  const delivered = sumOf(tender.deliveryLines, ({ tender_line_id: lineId, delivery_status: status, quantity }) => {
    const line = tender.lines.find(({ id }) => id === lineId)
    return line && status !== 'rejected' ? Math.floor((line.quotedGrossMinor * quantity) / line.quantity) : 0
  })
  const billed = standingInvoices(tender)
  const isKnown = billed.every((invoice) => invoice.currency_code === tender.currencyCode)
  return isKnown && sumOf(billed, (invoice) => invoice[amount]) < delivered
}

/**
 * Whether the buyer has more than was billed. A credit counts where goods were rejected or lost: they may have been replaced
 * since. Any other is a discount. Without any invoice, closing is refused anyway.
 */
export function isBilledInPart(tender: TenderDetail): boolean {
  const mayBeReplaced = tender.deliveryLines.some(
    (sent) => sent.delivery_status === 'rejected' || sent.lost_quantity > 0,
  )
  const isBilled = tender.invoices.some(({ status }) => status !== 'cancelled')
  return isBilled && lacksInvoice(tender, mayBeReplaced ? 'net_gross_minor' : 'gross_minor')
}

/** Whether the buyer has rejected everything, and nothing bills it. The same work may have been accepted since. */
export function isRejectedUnbilled(tender: TenderDetail): boolean {
  const { quotedGrossMinor: quoted, deliveryLines } = tender
  const isRejected = deliveryLines.every(({ delivery_status: status }) => status === 'rejected')
  return isRejected && quoted > 0 && rejectedGross(tender) >= quoted && standingInvoices(tender).length === 0
}

/** What the buyer has rejected for good. It counts as delivered all the same; what came back is to be delivered anew. */
export function rejectedGross({ lines, deliveryLines }: TenderDetail): number {
  return sumOf(lines, ({ id, quantity, deliveredQuantity, quotedGrossMinor }) => {
    const sent = deliveryLines.filter((one) => one.tender_line_id === id)
    const rejected = sumOf(sent, (one) => (one.delivery_status === 'rejected' ? one.quantity : 0))
    const kept = sumOf(sent, (one) => one.quantity) - rejected
    const gone = Math.max(0, Math.min(rejected, deliveredQuantity - kept))
    return Math.round((quotedGrossMinor * gone) / quantity)
  })
}
