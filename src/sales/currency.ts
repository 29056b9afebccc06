import { businessCurrenciesV24 } from '../business/money/currencies.ts'
import {
  baseAnchoredOriginalAmountV24,
  type ExchangeRateSource,
  isRateTime,
  rateSourceOf,
} from '../business/money/snapshots.ts'
import { now } from '../db/clock.ts'
import type { Db } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { FALLBACK_CURRENCY } from '../shared/money.ts'

export interface CustomerCurrencyRequest {
  /** The currency in which the customer is quoted; the base currency when absent. */
  readonly customerCurrency?: string
  /** An older name of the same. */
  readonly currency?: string
  /** Decimal text: what one unit of the customer's currency is worth. Needless for the base currency. */
  readonly exchangeRate?: string
  readonly rateSource?: ExchangeRateSource
  readonly rateEffectiveAt?: string
}

/** The two currencies of one sale and the rate between them, as its money snapshots take them. */
export interface SaleCurrency {
  readonly originalCurrency: string
  readonly baseCurrency: string
  readonly exchangeRate: string
  readonly rateSource: ExchangeRateSource
  readonly rateEffectiveAt: string
}

export function readCurrency(
  db: Db,
  settingsCurrency: string,
  input: Untrusted<CustomerCurrencyRequest>,
): SaleCurrency {
  const codeOf = (value: unknown) => asText(value).trim().toUpperCase()
  const configured = businessCurrenciesV24(db).find(({ isBase, isEnabled }) => isBase && isEnabled)?.code
  const baseCurrency = codeOf(configured ?? settingsCurrency) || FALLBACK_CURRENCY
  const originalCurrency = codeOf(input.customerCurrency) || codeOf(input.currency) || baseCurrency
  const exchangeRate = originalCurrency === baseCurrency ? '1' : asText(input.exchangeRate).trim()
  // Refuses a code or a rate that no snapshot would take, before anything is written.
  baseAnchoredOriginalAmountV24(db, { baseAmountMinor: 0, originalCurrency, baseCurrency, exchangeRate })
  const rateSource = rateSourceOf(codeOf(input.rateSource) || 'MANUAL', 'Unsupported customer exchange-rate source')
  const rateEffectiveAt = asText(input.rateEffectiveAt ?? now().toISOString()).trim()
  if (!isRateTime(rateEffectiveAt)) throw new Error('Customer exchange-rate effective time is required')
  return { originalCurrency, baseCurrency, exchangeRate, rateSource, rateEffectiveAt }
}
