import { normalizeUtcTimestamp, now, sqlTime } from '../../db/clock.ts'
import { type Db, insert } from '../../db/sql.ts'
import { asText, isAmong } from '../../gateway/input.ts'
import { decimalToMinorV24, FX_RATE_SCALE_V24, fxRateScaledV24, normalizeCurrencyCodeV24 } from '../../shared/money.ts'
import { baseCurrency, type CurrencyUnit, enabledCurrency, knownCurrency } from './currencies.ts'
import { baseAmountMinorV24, originalAmountMinor, wholeBaseAmount } from './exact.ts'

/** An amount in two currencies, with the rate between them. */
interface ConvertedAmount {
  readonly originalCurrency: string
  readonly originalAmountMinor: number
  readonly originalPrecision: number
  readonly exchangeRateScaled: number
  readonly exchangeRateScale: number
  readonly baseCurrency: string
  readonly baseAmountMinor: number
  readonly basePrecision: number
}

/**
 * One money fact of one record, frozen as it was agreed: today's rates and precisions never change what an old sale or
 * delivery was worth.
 */
export interface MoneySnapshot extends ConvertedAmount {
  readonly id: number
  readonly ownerType: string
  readonly ownerId: string
  readonly componentKey: string
  readonly rateEffectiveAt: string
  readonly rateSource: ExchangeRateSource
}

export const rateSources = ['MANUAL', 'BANK', 'SUPPLIER', 'REFERENCE'] as const
export type ExchangeRateSource = (typeof rateSources)[number]

/** The record that an amount belongs to, and which of its amounts it is. */
interface SnapshotOwner {
  readonly ownerType: string
  readonly ownerId: string | number
  readonly componentKey?: string
}

/** Freezes an amount agreed in any currency; its worth in the base currency follows from the rate. */
export function recordMoneySnapshotV24(
  db: Db,
  input: SnapshotOwner & {
    readonly originalCurrency: unknown
    /** Decimal text, as for every rate. */
    readonly originalAmount: unknown
    readonly exchangeRate?: unknown
    readonly baseCurrency?: string
    readonly rateEffectiveAt: unknown
    readonly rateSource: unknown
  },
): MoneySnapshot {
  const owner = ownerOf(input)
  // An amount without its currency must not count as one of the base currency.
  const { original, base } = currenciesOf(
    db,
    { ...input, originalCurrency: input.originalCurrency ?? '' },
    enabledCurrency,
  )
  const amounts = {
    originalAmountMinor: decimalToMinorV24(input.originalAmount, original.decimalPrecision, 'Original amount'),
    originalPrecision: original.decimalPrecision,
    exchangeRateScaled: rateBetween(original.code, base.code, input.exchangeRate),
    basePrecision: base.decimalPrecision,
  }
  return insertSnapshot(db, {
    ...owner,
    ...amounts,
    originalCurrency: original.code,
    exchangeRateScale: FX_RATE_SCALE_V24,
    baseCurrency: base.code,
    baseAmountMinor: baseAmountMinorV24(amounts),
    rateSource: rateSourceOf(input.rateSource),
    rateEffectiveAt: rateTimeOf(input.rateEffectiveAt),
  })
}

interface BaseAnchoredInput {
  readonly baseAmountMinor: number
  /** The base currency when it is missing. */
  readonly originalCurrency?: unknown
  readonly exchangeRate?: unknown
  readonly baseCurrency?: string
}

interface RateTerms {
  readonly rateEffectiveAt?: unknown
  readonly rateSource?: unknown
}

/**
 * Freezes amounts of the business's own books as the customer saw them in another currency. A sale has many: their
 * currencies and rate are looked up once.
 */
export function baseAnchoredSnapshots(
  db: Db,
  terms: Omit<BaseAnchoredInput, 'baseAmountMinor'> & RateTerms,
): (owner: SnapshotOwner, baseAmountMinor: number) => MoneySnapshot {
  const currencies = currenciesOf(db, terms, enabledCurrency)
  const rateSource = rateSourceOf(terms.rateSource ?? 'MANUAL')
  const rateEffectiveAt = rateTimeOf(terms.rateEffectiveAt ?? now().toISOString())
  return (owner, baseAmountMinor) =>
    insertSnapshot(db, {
      ...ownerOf(owner),
      ...convertBaseAmount({ ...terms, baseAmountMinor }, currencies),
      rateSource,
      rateEffectiveAt,
    })
}

/**
 * The same conversion without a record, in any currency of the catalogue: for a preview, or to refuse a bad currency or
 * rate before anything starts.
 */
export function baseAnchoredOriginalAmountV24(db: Db, input: BaseAnchoredInput): ConvertedAmount {
  return convertBaseAmount(input, currenciesOf(db, input, knownCurrency))
}

interface CurrencyPair {
  readonly original: CurrencyUnit
  readonly base: CurrencyUnit
}

/** The business's base currency stands in for a currency that is not named. */
function currenciesOf(
  db: Db,
  input: { readonly originalCurrency?: unknown; readonly baseCurrency?: string },
  find: (db: Db, code: string) => CurrencyUnit,
): CurrencyPair {
  const baseCode = normalizeCurrencyCodeV24(input.baseCurrency ?? baseCurrency(db).code)
  const originalCode = normalizeCurrencyCodeV24(input.originalCurrency ?? baseCode)
  return { original: find(db, originalCode), base: find(db, baseCode) }
}

function convertBaseAmount(input: BaseAnchoredInput, { original, base }: CurrencyPair): ConvertedAmount {
  const amounts = {
    baseAmountMinor: wholeBaseAmount(input.baseAmountMinor),
    basePrecision: base.decimalPrecision,
    exchangeRateScaled: rateBetween(original.code, base.code, input.exchangeRate),
    originalPrecision: original.decimalPrecision,
  }
  return {
    ...amounts,
    originalCurrency: original.code,
    originalAmountMinor: originalAmountMinor(amounts),
    exchangeRateScale: FX_RATE_SCALE_V24,
    baseCurrency: base.code,
  }
}

/** Between a currency and itself there is no rate to ask for. */
export function rateBetween(original: string, base: string, rate: unknown): number {
  return original === base ? FX_RATE_SCALE_V24 : fxRateScaledV24(rate)
}

export function rateSourceOf(value: unknown, refusal = 'Unsupported exchange-rate source'): ExchangeRateSource {
  const source = asText(value).trim().toUpperCase()
  if (!isAmong(rateSources, source)) throw new Error(refusal)
  return source
}

export function rateTimeOf(value: unknown): string {
  const time = asText(value).trim()
  if (!isRateTime(time)) throw new Error('Exchange-rate effective time is required')
  return time
}

/**
 * Whether other devices will be able to read the time: a snapshot can't be corrected, and one that they refuse would
 * hold up everything behind it.
 */
export function isRateTime(time: string): boolean {
  if (!time) return false
  try {
    normalizeUtcTimestamp(time)
    return true
  } catch {
    return false
  }
}

function ownerOf(input: SnapshotOwner) {
  const ownerType = asText(input.ownerType).trim()
  const ownerId = asText(input.ownerId).trim()
  const componentKey = asText(input.componentKey).trim() || 'total'
  if (!ownerType || !ownerId || ownerType.length > 80 || ownerId.length > 160 || componentKey.length > 80)
    throw new Error('Money snapshot owner is invalid')
  return { ownerType, ownerId, componentKey }
}

function insertSnapshot(db: Db, snapshot: Omit<MoneySnapshot, 'id'>): MoneySnapshot {
  const id = insert(db, 'transaction_money_snapshots', {
    owner_type: snapshot.ownerType,
    owner_id: snapshot.ownerId,
    component_key: snapshot.componentKey,
    original_currency: snapshot.originalCurrency,
    original_amount_minor: snapshot.originalAmountMinor,
    original_precision: snapshot.originalPrecision,
    exchange_rate_scaled: snapshot.exchangeRateScaled,
    exchange_rate_scale: snapshot.exchangeRateScale,
    base_currency: snapshot.baseCurrency,
    base_amount_minor: snapshot.baseAmountMinor,
    base_precision: snapshot.basePrecision,
    rate_effective_at: snapshot.rateEffectiveAt,
    rate_source: snapshot.rateSource,
    created_at: sqlTime(),
  })
  return { id, ...snapshot }
}
