import { FX_RATE_SCALE_V24, minorToDecimalStringV24 } from '../../../../shared/money.ts'
import type { Answer } from '../../../bridge.ts'
import { noTill, type RateTerms, type TillTerms } from '../../purchases/delivery.ts'
import type { Currency, PurchaseChoices } from '../../purchases/usePurchaseChoices.ts'

export type Payable = Answer<'payables', 'get'>

interface PaymentForm extends RateTerms, TillTerms {
  readonly currency: string
  readonly amount: string
  readonly reference: string
  readonly note: string
}

const invoiceRate = ({ exchangeRateScaled }: Payable) => (exchangeRateScaled ?? 0) / FX_RATE_SCALE_V24

/** A debt is paid in the base currency or in that of its invoice, which comes last. */
export function currenciesFor(payable: Payable, { currencies, base }: PurchaseChoices): Currency[] {
  return [base, ...currencies.filter(({ code }) => code !== base.code && code === payable.originalCurrency)]
}

/** What is still owed, as decimal text in the currency. */
export function outstandingInCurrency(payable: Payable, currency: Currency, base: Currency): string {
  const { outstanding, payments, originalAmountMinor, originalPrecision } = payable
  if (currency.code === base.code) return String(outstanding)
  // The debt is a sum of rounded lines: turned back by the rate it may miss the invoiced amount by a cent.
  if (originalAmountMinor !== null && payments.every(({ originalCurrency }) => originalCurrency === currency.code)) {
    const left = payments.reduce((rest, payment) => rest - (payment.originalAmountMinor ?? 0), originalAmountMinor)
    return minorToDecimalStringV24(Math.max(0, left), originalPrecision ?? 0)
  }
  const rate = invoiceRate(payable)
  return rate > 0 ? (outstanding / rate).toFixed(currency.decimalPrecision) : ''
}

/** The whole rest of the debt in a currency, at the rate of its invoice. */
export function restIn(payable: Payable, currency: Currency, base: Currency) {
  return {
    currency: currency.code,
    amount: outstandingInCurrency(payable, currency, base),
    exchangeRate: currency.code === base.code ? '' : String(invoiceRate(payable) || ''),
  }
}

export function paymentFormFor(payable: Payable, choices: PurchaseChoices): PaymentForm {
  const currency = currenciesFor(payable, choices).at(-1) ?? choices.base
  return { ...restIn(payable, currency, choices.base), rateSource: 'MANUAL', reference: '', note: '', ...noTill }
}
