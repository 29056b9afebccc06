/** How tenders read what the page sends. Other limits and other words than in gateway/input.ts. */
import { baseCurrency, type CurrencyUnit, enabledCurrency } from '../business/money/currencies.ts'
import { baseAmountMinorV24 } from '../business/money/exact.ts'
import { type ExchangeRateSource, rateSourceOf } from '../business/money/snapshots.ts'
import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { normalizeUtcTimestamp } from '../db/clock.ts'
import type { Db } from '../db/sql.ts'
import { asNumber, asText, plausibleAmount } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { FX_RATE_SCALE_V24, isMinorAmount } from '../shared/money.ts'

/** What is left of a quantity: to six decimals, and never less than nothing. */
export function leftOf(whole: number, taken: number): number {
  return Math.max(0, roundBaseQuantityV3(whole - taken))
}

export function minor(value: unknown, label: string): number {
  const amount = asNumber(value)
  if (!isMinorAmount(amount)) throw new Error(`${label} must be zero or greater`)
  return plausibleAmount(amount)
}

export function positiveMinor(value: unknown, label: string): number {
  const amount = asNumber(value)
  if (!isMinorAmount(amount) || amount === 0) throw new Error(`${label} must be greater than zero`)
  return amount
}

export function qty(value: unknown, label: string): number {
  const quantity = roundBaseQuantityV3(asNumber(value))
  if (!Number.isFinite(quantity) || quantity <= 0) throw new Error(`${label} must be greater than zero`)
  return plausibleAmount(quantity)
}

export function nonNegQty(value: unknown, label: string): number {
  const quantity = asNumber(value)
  if (!Number.isFinite(quantity) || quantity < 0) throw new Error(`${label} must be zero or greater`)
  return roundBaseQuantityV3(quantity)
}

/** The currency of a tender, a quote, an invoice or a collection. */
export interface CurrencyTerms {
  readonly currencyCode?: string
  /** Millionths of a base unit for one unit of the currency. Not asked for the base currency itself. */
  readonly exchangeRateScaled?: number
  readonly rateSource?: ExchangeRateSource
  readonly rateEffectiveAt?: string
}

/** What it takes to turn a record's amounts into base amounts. */
export interface Conversion {
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly exchangeRateScaled: number
}

function enabledPrecision(db: Db, code: string): number {
  if (!/^[A-Z]{3}$/.test(code)) throw new Error('Currency must be a 3-letter ISO code')
  return enabledCurrency(db, code, `Currency ${code} is not enabled for this business`).decimalPrecision
}

export const currentBase = (db: Db): CurrencyUnit => baseCurrency(db, 'Configure a business base currency first')

/**
 * What the page leaves out comes from the record above, the tender or the invoice. But that record's rate serves only
 * between the same two currencies: dollars must never be booked at the rate of francs.
 */
export function readConversion(
  db: Db,
  input: Untrusted<CurrencyTerms>,
  above?: Pick<Conversion, 'currencyCode'> & Partial<Conversion>,
): Conversion {
  const base = currentBase(db)
  const currencyCode = asText(input.currencyCode).trim().toUpperCase() || (above?.currencyCode ?? base.code)
  const currencyPrecision = enabledPrecision(db, currencyCode)
  const isSamePair = above?.currencyCode === currencyCode && above.baseCurrency === base.code
  const rate = input.exchangeRateScaled || (isSamePair ? above.exchangeRateScaled : undefined)
  return {
    currencyCode,
    currencyPrecision,
    baseCurrency: base.code,
    basePrecision: base.decimalPrecision,
    exchangeRateScaled: currencyCode === base.code ? FX_RATE_SCALE_V24 : positiveMinor(rate, 'Exchange rate'),
  }
}

function utcValue(value: unknown): string {
  try {
    return normalizeUtcTimestamp(asText(value))
  } catch {
    throw new Error('Invalid effective time')
  }
}

/** The columns in which a record freezes its currency and rate. */
export function currencyColumns(conversion: Conversion, source: unknown, effectiveAt: unknown) {
  return {
    currency_code: conversion.currencyCode,
    currency_precision: conversion.currencyPrecision,
    base_currency: conversion.baseCurrency,
    base_precision: conversion.basePrecision,
    exchange_rate_scaled: conversion.exchangeRateScaled,
    rate_source: rateSourceOf(source ?? 'MANUAL', 'Invalid FX rate source'),
    rate_effective_at: utcValue(effectiveAt),
  }
}

/** A product or sum of amounts, as long as a number still holds it exactly. */
export function exactAmount(amount: number): number {
  if (!Number.isSafeInteger(amount)) throw new Error('Amount is too large')
  return amount
}

export function convertMinor(amount: number, conversion: Conversion): number {
  return baseAmountMinorV24({
    originalAmountMinor: exactAmount(amount),
    originalPrecision: conversion.currencyPrecision,
    exchangeRateScaled: conversion.exchangeRateScaled,
    basePrecision: conversion.basePrecision,
  })
}
