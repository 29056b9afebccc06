/** What the forms of a tender propose, and how a proposal gives way to what was typed. */
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import type { TenderDetail, TenderInvoiceBalance, TenderLine } from '../../../shared/tenders/records.ts'
import { amountText, remainingOf, standingInvoices, tenderRateText } from './amounts.ts'

export interface Draft<Values> {
  readonly values: Values
  readonly edited: readonly (keyof Values)[]
  /** Was sent, and is proposed no more: a second Enter would pay the rest. */
  readonly spent?: keyof Values | undefined
}

interface Suggestion<Values> {
  readonly values: Values
  /** What was typed here was meant for another line or invoice. */
  readonly forced?: readonly (keyof Values)[]
}

/** `present` is what the form holds; nothing when it is filled for the first time. */
export type Suggest<Values> = (tender: TenderDetail, present?: Values) => Suggestion<Values>

export function edited<Values extends object>(draft: Draft<Values>, changes: Partial<Values>): Draft<Values> {
  const changed = (Object.keys(changes) as (keyof Values)[]).filter((name) => changes[name] !== draft.values[name])
  const edited = [...new Set([...draft.edited, ...changed])]
  return {
    values: { ...draft.values, ...changes },
    edited,
    spent: changed.some((name) => name === draft.spent) ? undefined : draft.spent,
  }
}

export function spent<Values>(
  draft: Draft<Values>,
  figure: keyof Values,
  names: readonly (keyof Values)[],
): Draft<Values> {
  const others = draft.edited.filter((name) => name !== figure && !names.includes(name))
  return { ...draft, edited: others, spent: figure }
}

export function suggested<Values>(draft: Draft<Values>, { values, forced = [] }: Suggestion<Values>): Draft<Values> {
  const kept = draft.edited.filter((name) => !forced.includes(name))
  const typed = Object.fromEntries(kept.map((name) => [name, draft.values[name]]))
  const { spent } = draft
  return { values: { ...values, ...typed, ...(spent && { [spent]: '' }) }, edited: kept, spent }
}

export interface CurrencyValues {
  readonly currencyCode: string
  readonly fxRate: string
  readonly rateSource: ExchangeRateSource
}

const inTenderCurrency = (tender: TenderDetail): CurrencyValues => ({
  currencyCode: tender.currencyCode,
  fxRate: tenderRateText(tender),
  rateSource: tender.rateSource as ExchangeRateSource,
})

export const withId = <Row extends { readonly id: number }>(rows: readonly Row[], id: string | undefined) =>
  rows.find((row) => String(row.id) === id)

const idText = (row: { readonly id: number } | undefined) => String(row?.id ?? '')

export const linesToDeliver = ({ lines }: TenderDetail) => lines.filter((line) => remainingOf(line) > 0)

type DeliveryValues = Readonly<Record<'lineId' | 'quantity' | 'actualUnitCost' | 'recipientName' | 'notes', string>>

export const suggestDelivery: Suggest<DeliveryValues> = (tender, present) => {
  const open = linesToDeliver(tender)
  const line = withId(open, present?.lineId) ?? open[0]
  const quantity = line ? String(remainingOf(line)) : ''
  return {
    values: { lineId: idText(line), quantity, actualUnitCost: '0', recipientName: tender.procuringEntity, notes: '' },
    forced: idText(line) === present?.lineId ? [] : ['lineId', 'quantity', 'actualUnitCost'],
  }
}

export const goodsLines = ({ lines }: TenderDetail) => lines.filter(({ lineKind }) => lineKind !== 'service')

export const quantityToBuy = (line: TenderLine | undefined) => String(line?.expectedPurchaseQty || line?.quantity || 1)

const blankQuote = {
  lineId: '',
  quantity: '',
  supplierId: '',
  supplierName: '',
  unitCost: '0',
  logistics: '0',
  leadTimeDays: '',
  validityDate: '',
  selected: true,
}

export const suggestQuote: Suggest<typeof blankQuote & CurrencyValues> = (tender, present) => {
  const line = withId(goodsLines(tender), present?.lineId) ?? tender.lines.find((one) => one.expectedPurchaseQty > 0)
  return {
    values: { ...blankQuote, ...inTenderCurrency(tender), lineId: idText(line), quantity: quantityToBuy(line) },
    forced: idText(line) === present?.lineId ? [] : ['lineId', 'quantity', 'unitCost'],
  }
}

/** What is left to bill is known only while all was billed in the tender's currency. Credits don't add to it. */
export const suggestInvoice: Suggest<CurrencyValues & { gross: string; dueDate: string }> = (tender) => {
  const invoices = standingInvoices(tender)
  const left = invoices.reduce((rest, invoice) => rest - invoice.gross_minor, tender.quotedGrossMinor)
  const known = invoices.every((invoice) => invoice.currency_code === tender.currencyCode)
  const gross = known ? amountText(Math.max(0, left), tender.currencyPrecision) : ''
  return { values: { ...inTenderCurrency(tender), gross, dueDate: '' } }
}

export const unpaidInvoices = (tender: TenderDetail) =>
  standingInvoices(tender).filter((invoice) => invoice.outstanding_base > 0)

export function settlementOf(tender: TenderDetail, invoice: TenderInvoiceBalance | undefined) {
  const amount = invoice ? amountText(invoice.outstanding_base, tender.basePrecision) : ''
  return { invoiceId: idText(invoice), currencyCode: tender.baseCurrency, amount, fxRate: '1' }
}

type CollectionValues = CurrencyValues &
  Readonly<Record<'invoiceId' | 'amount' | 'paymentMethod' | 'reference', string>>

export const suggestCollection: Suggest<CollectionValues> = (tender, present) => {
  const unpaid = unpaidInvoices(tender)
  // After a payment, the next one may be for another invoice.
  const proposed = present && unpaid.length > 1 ? undefined : unpaid[0]
  const settlement = settlementOf(tender, withId(unpaid, present?.invoiceId) ?? proposed)
  const values = { ...settlement, rateSource: 'MANUAL', paymentMethod: 'bank', reference: '' } as const
  if (settlement.invoiceId !== present?.invoiceId)
    return { values, forced: ['invoiceId', 'amount', 'currencyCode', 'fxRate', 'reference'] }
  const { currencyCode } = present
  return { values: currencyCode === tender.baseCurrency ? values : { ...values, currencyCode, amount: '', fxRate: '' } }
}
