import { FX_RATE_SCALE_V24, minorToDecimalStringV24 } from '../../../../shared/money.ts'
import { sumOf } from '../../../../shared/sumOf.ts'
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
  const { outstanding, payments, originalAmountMinor: invoiced, originalPrecision } = payable
  if (currency.code === base.code || outstanding === 0) return String(outstanding)
  if (!invoiced) return ''
  const inCurrency = payments.filter(({ originalCurrency }) => originalCurrency === currency.code)
  const paid = sumOf(inCurrency, ({ originalAmountMinor }) => originalAmountMinor ?? 0)
  const isUnmixed = inCurrency.length === payments.length && paid < invoiced
  const left = isUnmixed ? invoiced - paid : settlingAmount(payable, invoiced, paid)
  return minorToDecimalStringV24(left, originalPrecision ?? 0)
}

/**
 * The smallest payment that leaves nothing. Each takes its share of the invoice off the debt, rounded half up. A cent
 * may be worth many francs, so a rest turned back by the rate alone would often leave some that no cent can pay.
 */
function settlingAmount({ totalPurchaseValue, outstanding }: Payable, invoiced: number, paid: number): number {
  const [debt, whole] = [BigInt(totalPurchaseValue), BigInt(invoiced)]
  const half = whole / 2n
  const covered = (debt * BigInt(paid) + half) / whole + BigInt(outstanding)
  return Number((covered * whole - half + debt - 1n) / debt) - paid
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
