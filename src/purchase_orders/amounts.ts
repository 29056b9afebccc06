/** Quantities are added and compared in whole millionths: as fractions, 0.7 + 0.1 stays short of 0.8. */
import { baseAmountMinorV24, shareHalfUp } from '../business/money/exact.ts'
import { sumOf } from '../shared/sumOf.ts'

export const MILLION = 1_000_000

/** The one millionth by which all deliveries, or all invoices, of a line together may exceed it. */
export const ALLOWED_EXCESS = 1

export const millionths = (quantity: number): number => Math.round(quantity * MILLION)

export function totalQuantity<Row extends { readonly quantity: number }>(
  rows: readonly Row[],
  quantityOf = (row: Row) => row.quantity,
): number {
  return sumOf(rows, (row) => millionths(quantityOf(row))) / MILLION
}

/** What is left of a quantity; never less than nothing. */
export function remainder(whole: number, ...taken: readonly number[]): number {
  return Math.max(0, millionths(whole) - sumOf(taken, millionths)) / MILLION
}

/** Whether the quantities together are more than the limit allows. */
export function exceeds(limit: number, quantities: readonly number[], slack = 0): boolean {
  return sumOf(quantities, millionths) > millionths(limit) + slack
}

/** The next piece of a quantity, of which some may have been taken before. */
export interface Portion {
  readonly whole: number
  readonly before: number
  readonly quantity: number
}

/** The difference of two roundings, so that all portions together come to the amount exactly: 33, 34 and 33 of 100. */
export function shareOf(amount: number, { whole, before, quantity }: Portion): number {
  const upTo = (part: number) => shareHalfUp(amount, part, millionths(whole))
  return upTo(millionths(before) + millionths(quantity)) - upTo(millionths(before))
}

export interface Amounts {
  readonly netMinor: number
  readonly taxMinor: number
  readonly grossMinor: number
}

export interface Measured extends Amounts {
  readonly quantity: number
}

/**
 * The next part of a line's amounts. What is paid is shared out, and net and tax make it up: rounded apart, they would
 * come to 25,001 for half of 50,000. The earlier parts count as they were recorded, for older versions did that.
 */
export function apportion(line: Measured, quantity: number, earlier: readonly Measured[] = []): Amounts {
  const taken = totalsOf(earlier)
  const part = millionths(totalQuantity([...earlier, { quantity }]))
  const gross = shareHalfUp(line.grossMinor, part, millionths(line.quantity))
  // By way of the gross, or at a low tax the net of a part could exceed it.
  const net = line.grossMinor === 0 ? 0 : shareHalfUp(line.netMinor, gross, line.grossMinor)
  const grossMinor = Math.max(0, gross - taken.grossMinor)
  const netMinor = Math.min(Math.max(0, net - taken.netMinor), grossMinor)
  return { netMinor, taxMinor: grossMinor - netMinor, grossMinor }
}

export const totalsOf = (lines: readonly Amounts[]): Amounts => ({
  netMinor: sumOf(lines, (line) => line.netMinor),
  taxMinor: sumOf(lines, (line) => line.taxMinor),
  grossMinor: sumOf(lines, (line) => line.grossMinor),
})

export const amountColumns = ({ netMinor, taxMinor, grossMinor }: Amounts) => ({
  net_minor: netMinor,
  tax_minor: taxMinor,
  gross_minor: grossMinor,
})

interface Rate {
  readonly currencyPrecision: number
  readonly exchangeRateScaled: number
  readonly basePrecision: number
}

/** The base value of one more amount after `before`: the values of a kind always add up to the value of their sum. */
export function baseValue(amount: number, rate: Rate, before = 0): number {
  const { currencyPrecision: originalPrecision, exchangeRateScaled, basePrecision } = rate
  const convert = (originalAmountMinor: number) =>
    baseAmountMinorV24({ originalAmountMinor, originalPrecision, exchangeRateScaled, basePrecision })
  return convert(before + amount) - convert(before)
}
