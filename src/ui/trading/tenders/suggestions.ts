/** What the forms of a tender propose, and how a proposal gives way to what was typed. */
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import type { TenderDetail } from '../../../shared/tenders/records.ts'
import { amountText, outstandingOf, rateText, rejectedGross, remainingOf, standingInvoices } from './amounts.ts'

export interface Draft<Values> {
  readonly values: Values
  /** What was typed, chosen or sent. No proposal takes its place: after an entry, a second Enter would pay the rest. */
  readonly edited: readonly (keyof Values)[]
}

interface Suggestion<Values> {
  readonly values: Values
  /** What a form says about one line or invoice, the choice itself first. */
  readonly ofRow?: readonly (keyof Values)[]
  /** There is no other line or invoice to choose. */
  readonly isOnly?: boolean
  /** Left empty by the last entry, but due again. */
  readonly due?: readonly (keyof Values)[]
}

/** `draft` is what the form holds; nothing when it is filled for the first time. */
export type Suggest<Values> = (tender: TenderDetail, draft?: Draft<Values>) => Suggestion<Values>

const without = <Values>(draft: Draft<Values>, names: readonly (keyof Values)[]) =>
  draft.edited.filter((name) => !names.includes(name))

export function edited<Values extends object>(draft: Draft<Values>, changes: Partial<Values>): Draft<Values> {
  const changed = (Object.keys(changes) as (keyof Values)[]).filter((name) => changes[name] !== draft.values[name])
  return { values: { ...draft.values, ...changes }, edited: [...new Set([...draft.edited, ...changed])] }
}

/**
 * After an entry, its figure and the named fields are empty. So is what it was for, unless there is nothing else: the
 * next choice is lost while the entry is on its way, and toner would leave the stock as paper.
 */
export function spent<Values>(
  draft: Draft<Values>,
  { ofRow = [], isOnly }: Suggestion<Values>,
  figure: keyof Values,
  names: readonly (keyof Values)[],
): Draft<Values> {
  const emptied = [figure, ...names, ...(isOnly ? [] : ofRow)]
  const values = { ...draft.values, ...Object.fromEntries(emptied.map((name) => [name, ''])) }
  return { values, edited: [...without(draft, emptied), figure] }
}

export function suggested<Values>(
  draft: Draft<Values>,
  { values, ofRow = [], due = [] }: Suggestion<Values>,
): Draft<Values> {
  const [choice] = ofRow
  const isGone = choice && draft.values[choice] && draft.values[choice] !== values[choice]
  // What was typed for another line or invoice is not meant for this one.
  const edited = isGone ? without(draft, ofRow) : freed(draft, due).edited
  const typed = Object.fromEntries(edited.map((name) => [name, draft.values[name]]))
  return { values: { ...values, ...typed }, edited }
}

/** Lets the named fields be proposed anew, unless something was typed there: that is what was delivered or paid. */
export function freed<Values>(draft: Draft<Values>, names: readonly (keyof Values)[]): Draft<Values> {
  const blank = names.filter((name) => draft.values[name] === '')
  return { ...draft, edited: without(draft, blank) }
}

export interface CurrencyValues {
  readonly currencyCode: string
  readonly fxRate: string
  readonly rateSource: ExchangeRateSource
}

const inTenderCurrency = (tender: TenderDetail): CurrencyValues => ({
  currencyCode: tender.currencyCode,
  fxRate: rateText(tender.exchangeRateScaled),
  rateSource: tender.rateSource as ExchangeRateSource,
})

export const withId = <Row extends { readonly id: number }>(rows: readonly Row[], id: string | undefined) =>
  rows.find((row) => String(row.id) === id)

const idText = (row: { readonly id: number } | undefined) => String(row?.id ?? '')

/** What an entry is for. Only a form that nobody has used yet proposes the first of several. */
function proposed<Row extends { readonly id: number }, Values>(
  rows: readonly Row[],
  draft: Draft<Values> | undefined,
  chosen: string | undefined,
  isDue = (_row: Row) => true,
): Row | undefined {
  const mayBeAny = rows.length > 1 && (chosen || draft?.edited.length)
  return withId(rows, chosen) ?? (mayBeAny ? undefined : rows.find(isDue))
}

export const linesToDeliver = ({ lines }: TenderDetail) => lines.filter((line) => remainingOf(line) > 0)

export type DeliveryValues = Readonly<
  Record<'lineId' | 'quantity' | 'actualUnitCost' | 'recipientName' | 'notes', string>
>

export const suggestDelivery: Suggest<DeliveryValues> = (tender, draft) => {
  const open = linesToDeliver(tender)
  // The only one left was nobody's choice: once goods have come back, it may be for them.
  const isChosen = draft?.values.quantity !== '' || draft.edited.includes('lineId')
  const line = proposed(open, draft, isChosen ? draft?.values.lineId : undefined)
  const quantity = line ? String(remainingOf(line)) : ''
  return {
    values: { lineId: idText(line), quantity, actualUnitCost: '0', recipientName: tender.procuringEntity, notes: '' },
    ofRow: ['lineId', 'quantity', 'actualUnitCost'],
    isOnly: open.length === 1,
  }
}

export const goodsLines = ({ lines }: TenderDetail) => lines.filter(({ lineKind }) => lineKind !== 'service')

const blankQuote = {
  lineId: '',
  quantity: '',
  supplierId: '',
  supplierName: '',
  unitCost: '',
  logistics: '0',
  leadTimeDays: '',
  validityDate: '',
  selected: true,
}

export const suggestQuote: Suggest<typeof blankQuote & CurrencyValues> = (tender, draft) => {
  const goods = goodsLines(tender)
  const line = proposed(goods, draft, draft?.values.lineId, ({ expectedPurchaseQty }) => expectedPurchaseQty > 0)
  const quantity = line ? String(line.expectedPurchaseQty || line.quantity) : ''
  return {
    values: { ...blankQuote, ...inTenderCurrency(tender), lineId: idText(line), quantity },
    ofRow: ['lineId', 'quantity', 'unitCost'],
    isOnly: goods.length === 1,
  }
}

/**
 * What is left to bill is known only while all was billed in the tender's currency. A credit over a part doesn't add to
 * it. Right after an invoice, a second Enter would bill the rest: it is proposed once nothing is owed.
 */
export const suggestInvoice: Suggest<CurrencyValues & { gross: string; dueDate: string }> = (tender, draft) => {
  const invoices = standingInvoices(tender)
  const owed = tender.quotedGrossMinor - rejectedGross(tender)
  const left = invoices.reduce((rest, invoice) => rest - invoice.gross_minor, owed)
  const { currencyCode = tender.currencyCode } = draft?.values ?? {}
  const known = [currencyCode, ...invoices.map((one) => one.currency_code)].every(
    (code) => code === tender.currencyCode,
  )
  const gross = known ? amountText(Math.max(0, left), tender.currencyPrecision) : ''
  const values = { ...inTenderCurrency(tender), gross, dueDate: '' }
  return { values, due: left > 0 && outstandingOf(tender) === 0 ? ['gross'] : [] }
}

export const unpaidInvoices = (tender: TenderDetail) =>
  standingInvoices(tender).filter((invoice) => invoice.outstanding_base > 0)

type CollectionValues = CurrencyValues &
  Readonly<Record<'invoiceId' | 'amount' | 'paymentMethod' | 'reference', string>>

export const suggestCollection: Suggest<CollectionValues> = (tender, draft) => {
  const unpaid = unpaidInvoices(tender)
  const invoice = proposed(unpaid, draft, draft?.values.invoiceId)
  const { currencyCode = tender.baseCurrency } = draft?.values ?? {}
  const isBase = currencyCode === tender.baseCurrency
  const amount = invoice && isBase ? amountText(invoice.outstanding_base, tender.basePrecision) : ''
  // At the day's rate, a dollar invoice that is paid exactly would be owed in part, or its payment refused.
  const ownRate = invoice?.currency_code === currencyCode ? rateText(invoice.exchange_rate_scaled) : ''
  const terms = { currencyCode, fxRate: isBase ? '1' : ownRate, rateSource: 'MANUAL' } as const
  return {
    values: { ...terms, invoiceId: idText(invoice), amount, paymentMethod: 'bank', reference: '' },
    ofRow: ['invoiceId', 'amount', 'fxRate', 'reference'],
    isOnly: unpaid.length === 1,
  }
}
