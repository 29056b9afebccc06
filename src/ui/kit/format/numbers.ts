import { formatMinor, formatMinorExact, formatQuantity, toNumber } from '../../../shared/format/numbers.ts'

/** A bare figure for a cell: whole numbers as plain digits, others grouped with at most three decimals. */
export function formatPlainNumber(value: unknown): string {
  const number = toNumber(value)
  return Number.isInteger(number) ? String(number) : formatQuantity(number)
}

const compact = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1, signDisplay: 'negative' })

/** A chart's label: "1.5K", "2M". */
export function formatCompact(value: unknown): string {
  return compact.format(toNumber(value))
}

/** "USD 1,500.00" from minor units as they come from a stored record, where any part may be missing. */
export function formatCurrencyMinor(minor: unknown, precision: unknown, currency: string | null | undefined): string {
  const code = (currency ?? '').trim().toUpperCase()
  const amount = typeof minor === 'string' && minor.trim() === '' ? Number.NaN : Number(minor ?? Number.NaN)
  if (!code || !Number.isFinite(amount)) return '—'
  return `${code} ${formatMinor(Math.round(amount), heldPrecision(precision))}`
}

/** "1,500.50 USD". */
export function formatMinorAmount(minor: number, precision: number, currency: string): string {
  return formatMinorExact(minor, currency, precision)
}

interface BaseAmount {
  readonly baseAmountMinor?: number | null
  readonly baseCurrency?: string | null
  readonly basePrecision?: number | null
}

/** What a money record is worth in the business's own currency, or nothing when the record doesn't say. */
export function formatBaseAmount(record: BaseAmount | null | undefined): string | undefined {
  const amount = record?.baseAmountMinor
  if (!Number.isFinite(amount)) return undefined
  return `${(record?.baseCurrency ?? '').trim()} ${formatMinor(amount as number, heldPrecision(record?.basePrecision))}`
}

function heldPrecision(precision: unknown): number {
  return Math.min(6, Math.max(0, Math.trunc(toNumber(precision))))
}

/** The smallest amount in a currency with so many decimals, as the step of its fields. */
export const smallestAmount = (precision: number) => 1 / 10 ** precision

const MEGABYTE = 1_048_576

export function formatBytes(bytes: number | null | undefined): string {
  const size = bytes ?? 0
  return `${(size / MEGABYTE).toFixed(size > 10 * MEGABYTE ? 0 : 1)} MB`
}

/** A difference: "+500 RWF", "0 RWF", "-500 RWF". */
export function signedMoney(amount: number, money: (amount: number) => string): string {
  return `${Math.round(amount) > 0 ? '+' : ''}${money(amount)}`
}
