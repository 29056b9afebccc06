import type { AcquisitionCostType } from '../../../business/money/purchases.ts'
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import type { PaymentMethodCode } from '../../../business/paymentMethods.ts'
import { formatMinorExact, toNumber } from '../../../shared/format/numbers.ts'
import type { StockReceiptItem, StockReceiptRequest } from '../../../suppliers/deliveryInput.ts'
import type { Currency, PurchaseChoices } from './usePurchaseChoices.ts'

/** Whether cash comes from a cashier's till, and from which. */
export interface TillTerms {
  readonly fromTill: boolean
  readonly shiftId: string
}

export const noTill: TillTerms = { fromTill: false, shiftId: '' }

export interface RateTerms {
  readonly exchangeRate: string
  readonly rateSource: ExchangeRateSource
}

/** All of a delivery but its lines, as typed. */
export interface DeliveryTerms extends RateTerms, TillTerms {
  readonly supplierId: string
  readonly supplierReference: string
  /** Empty is the base currency. */
  readonly currency: string
  /** In the base currency. */
  readonly costs: Readonly<Record<AcquisitionCostType, string>>
  readonly mode: 'paid' | 'debt'
  readonly paymentMethod: PaymentMethodCode | ''
  readonly amountPaidNow: string
  /** Empty is the day on which it is entered. */
  readonly dueDate: string
  readonly paymentReference: string
  readonly debtNote: string
}

export function emptyTerms(): DeliveryTerms {
  return {
    supplierId: '',
    supplierReference: '',
    currency: '',
    exchangeRate: '',
    rateSource: 'MANUAL',
    costs: { FREIGHT: '0', TRANSPORT: '0', HANDLING: '0', BANK_FEE: '0', FX_FEE: '0', OTHER: '0' },
    ...arrangement('paid'),
    paymentMethod: 'cash',
    debtNote: '',
  }
}

/** A way of paying, without what was typed for the other one. */
export function arrangement(mode: DeliveryTerms['mode']) {
  return { mode, amountPaidNow: '0', dueDate: '', paymentReference: '', ...noTill }
}

/** A line as typed. */
export interface PricedLine {
  readonly quantity: string
  readonly unitCost: string
}

/** The form's figures: whole base units, but for the invoice. The ones that count are worked out by the back end. */
export interface DeliveryPreview {
  readonly currency: Currency
  readonly isForeign: boolean
  readonly invoiceMinor: number
  readonly baseValue: number
  readonly acquisitionCosts: number
  readonly isDebt: boolean
  readonly paidNow: number
  readonly outstanding: number
  readonly offersTill: boolean
  /** What keeps it from being sent. */
  readonly lacks: 'currency' | 'supplier' | 'rate' | 'smallerPayment' | 'method' | 'till' | undefined
}

const atLeastZero = (typed: string) => Math.max(0, toNumber(typed))

export function lineMinor({ quantity, unitCost }: PricedLine, currency: Currency): number {
  return Math.round(Math.round(atLeastZero(unitCost) * 10 ** currency.decimalPrecision) * atLeastZero(quantity))
}

export function formatPurchaseAmount(minor: number, currency: Currency): string {
  return Number.isSafeInteger(minor) ? formatMinorExact(minor, currency.code, currency.decimalPrecision) : '—'
}

const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0)

export function previewDelivery(
  terms: DeliveryTerms,
  lines: readonly PricedLine[],
  { currencies, base, mayPayFromTill }: PurchaseChoices,
  method: PaymentMethodCode | '',
): DeliveryPreview {
  const currency = currencies.find(({ code }) => code === terms.currency) ?? base
  const isForeign = currency.code !== base.code
  const rate = isForeign ? atLeastZero(terms.exchangeRate) : 1
  const amounts = lines.map((line) => lineMinor(line, currency))
  // Each line is rounded by itself, as it will be booked.
  const baseValue = sum(amounts.map((minor) => Math.round((minor * rate) / 10 ** currency.decimalPrecision)))
  const isDebt = terms.mode === 'debt'
  const paidNow = isDebt ? atLeastZero(terms.amountPaidNow) : baseValue
  const offersTill = mayPayFromTill && paidNow > 0 && method === 'cash'
  const needs = [
    // It was switched off since the costs were typed in it.
    ['currency', terms.currency !== '' && terms.currency !== currency.code],
    ['supplier', isDebt && !terms.supplierId],
    ['rate', rate === 0],
    ['smallerPayment', paidNow > baseValue],
    ['method', paidNow > 0 && !method],
    ['till', offersTill && terms.fromTill && !terms.shiftId],
  ] as const
  return {
    currency,
    isForeign,
    invoiceMinor: sum(amounts),
    baseValue,
    acquisitionCosts: sum(Object.values(terms.costs).map(atLeastZero)),
    isDebt,
    paidNow,
    outstanding: Math.max(0, baseValue - paidNow),
    offersTill,
    lacks: needs.find(([, isLacking]) => isLacking)?.[0],
  }
}

/** A till that was ticked counts only while it is on offer. */
export function tillRequest({ fromTill, shiftId }: TillTerms, isOffered: boolean) {
  return isOffered && fromTill ? { fromTill, shiftId: Number(shiftId) } : {}
}

export function deliveryRequest(
  terms: DeliveryTerms,
  preview: DeliveryPreview,
  method: PaymentMethodCode | '',
  items: readonly StockReceiptItem[],
): StockReceiptRequest {
  const costs = Object.entries(terms.costs) as [AcquisitionCostType, string][]
  return {
    supplierId: Number(terms.supplierId) || null,
    supplierReference: terms.supplierReference,
    currency: preview.currency.code,
    exchangeRate: preview.isForeign ? terms.exchangeRate : '1',
    rateSource: terms.rateSource,
    acquisitionCosts: costs.filter(([, amount]) => toNumber(amount) > 0).map(([type, amount]) => ({ type, amount })),
    paymentMode: terms.mode,
    // Without one nothing is paid now.
    paymentMethod: method || 'cash',
    initialPaymentAmount: preview.paidNow,
    initialPaymentReference: terms.paymentReference,
    dueDate: terms.dueDate,
    creditNote: terms.debtNote,
    ...tillRequest(terms, preview.offersTill),
    items,
  }
}
