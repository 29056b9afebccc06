import { now } from '../../db/clock.ts'
import type { Db } from '../../db/sql.ts'
import { decimalToMinorV24, isMinorAmount, normalizeCurrencyCodeV24 } from '../../shared/money.ts'
import { baseCurrency, enabledCurrency } from './currencies.ts'
import { baseAmountMinorV24, shareHalfUp } from './exact.ts'
import { type ExchangeRateSource, rateBetween, rateSourceOf, rateTimeOf } from './snapshots.ts'

interface SupplierInvoiceMoney {
  /** The base currency when it is missing. */
  readonly invoiceOriginalCurrency?: string | null
  readonly invoiceExchangeRateScaled?: number | null
  readonly invoiceOriginalPrecision?: number | null
  /** The whole invoice in its own currency and as the debt that it opened. With both, paying it whole settles it. */
  readonly invoiceOriginalTotalMinor?: number | null
  readonly invoiceBaseTotalMinor?: number | null
  /** What was paid of it in its own currency before, so that instalments add up to the whole debt too. */
  readonly invoicePaidOriginalMinor?: number | null
  readonly outstandingBaseMinor: number
}

export interface SupplierPaymentValuation {
  readonly paymentCurrency: string
  readonly paymentPrecision: number
  readonly paymentOriginalAmountMinor: number
  readonly actualExchangeRateScaled: number
  /** What left the business, at the rate of the day. */
  readonly actualBaseAmountMinor: number
  /** What the debt falls by. The difference between the two is the gain or loss on the exchange rate. */
  readonly payableReductionBaseMinor: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly rateEffectiveAt: string
  readonly rateSource: ExchangeRateSource
}

/** Values a payment to a supplier before it is recorded. */
export function prepareSupplierPaymentV24(
  db: Db,
  input: SupplierInvoiceMoney & {
    /** The invoice's currency when it is missing. */
    readonly paymentCurrency?: unknown
    readonly paymentAmount: unknown
    readonly paymentExchangeRate?: unknown
    readonly rateEffectiveAt?: unknown
    readonly rateSource?: unknown
  },
): SupplierPaymentValuation {
  const base = baseCurrency(db)
  if (base.decimalPrecision !== 0)
    throw new Error('Current Orvanta supplier-payable ledger requires a zero-decimal base currency')
  const invoiceCode = normalizeCurrencyCodeV24(input.invoiceOriginalCurrency ?? base.code)
  const payment = enabledCurrency(db, normalizeCurrencyCodeV24(input.paymentCurrency ?? invoiceCode))
  if (payment.code !== base.code && payment.code !== invoiceCode)
    throw new Error('Supplier debt payments must use the invoice currency or the business base currency')
  const outstanding = Math.trunc(input.outstandingBaseMinor)
  if (!isMinorAmount(outstanding) || outstanding === 0) throw new Error('Supplier outstanding balance is invalid')

  const paid = decimalToMinorV24(input.paymentAmount, payment.decimalPrecision, 'Payment amount')
  if (paid === 0) throw new Error('Payment amount must be greater than zero')
  const rateSource = rateSourceOf(input.rateSource ?? 'MANUAL')
  const rateEffectiveAt = rateTimeOf(input.rateEffectiveAt ?? now().toISOString())
  const actualExchangeRateScaled = rateBetween(payment.code, base.code, input.paymentExchangeRate)
  const actualBaseAmountMinor = baseAmountMinorV24({
    originalAmountMinor: paid,
    originalPrecision: payment.decimalPrecision,
    exchangeRateScaled: actualExchangeRateScaled,
    basePrecision: base.decimalPrecision,
  })
  const reduction =
    payment.code === base.code
      ? actualBaseAmountMinor
      : foreignInvoiceReduction(input, paid, outstanding, payment.decimalPrecision, base.decimalPrecision)
  if (reduction === 0) throw new Error('Payment amount must be greater than zero')
  // The debt is a sum of rounded lines, so the whole invoice may come out one unit above it.
  if (reduction > outstanding + 1) throw new Error('Payment exceeds the outstanding supplier balance')
  return {
    paymentCurrency: payment.code,
    paymentPrecision: payment.decimalPrecision,
    paymentOriginalAmountMinor: paid,
    actualExchangeRateScaled,
    actualBaseAmountMinor,
    payableReductionBaseMinor: Math.min(reduction, outstanding),
    baseCurrency: base.code,
    basePrecision: base.decimalPrecision,
    rateEffectiveAt,
    rateSource,
  }
}

/** Paying the invoiced amount settles the debt whatever the rate is today, so the invoice's own valuation counts. */
function foreignInvoiceReduction(
  invoice: SupplierInvoiceMoney,
  paid: number,
  outstanding: number,
  originalPrecision: number,
  basePrecision: number,
): number {
  const exchangeRateScaled = Math.trunc(invoice.invoiceExchangeRateScaled ?? 0)
  if (!isMinorAmount(exchangeRateScaled) || exchangeRateScaled === 0)
    throw new Error('The foreign supplier invoice is missing its historical exchange-rate snapshot')
  if (invoice.invoiceOriginalPrecision !== originalPrecision)
    throw new Error('The supplier invoice currency precision is invalid')
  const { invoiceOriginalTotalMinor: originalTotal, invoiceBaseTotalMinor: baseTotal } = invoice
  if (!originalTotal || !baseTotal)
    return baseAmountMinorV24({ originalAmountMinor: paid, originalPrecision, exchangeRateScaled, basePrecision })

  const before = invoice.invoicePaidOriginalMinor ?? 0
  const reductionBy = (amount: number) =>
    shareHalfUp(baseTotal, before + amount, originalTotal) - shareHalfUp(baseTotal, before, originalTotal)
  const reduction = reductionBy(paid)
  // A cent may be worth many base units: the smallest amount that covers the debt settles it.
  return reduction > outstanding && reductionBy(paid - 1) < outstanding ? outstanding : reduction
}
