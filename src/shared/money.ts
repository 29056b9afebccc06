/**
 * Money as whole numbers of a currency's minor units: "12.50" in a currency of two decimals is 1250. Text is read and
 * written exactly, never through a fraction.
 */

/** An exchange rate is stored as a whole number of millionths: 1300.5 is 1,300,500,000. */
export const FX_RATE_SCALE_V24 = 1_000_000
export const RATE_DECIMALS = 6

/** The currency of a business that has named none. */
export const FALLBACK_CURRENCY = 'RWF'

export function normalizeCurrencyCodeV24(value: unknown): string {
  const code = textOf(value).toUpperCase()
  if (!/^[A-Z]{3}$/.test(code)) throw new Error('Currency must be a three-letter ISO code')
  return code
}

export function isMinorAmount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

export function checkPrecision(precision: number): void {
  if (!Number.isInteger(precision) || precision < 0 || precision > 6)
    throw new Error('Currency precision must be between 0 and 6')
}

/** Reads a plain decimal text. More decimals than the currency has are refused, never rounded away. */
export function decimalToMinorV24(value: unknown, precision: number, label = 'Amount'): number {
  checkPrecision(precision)
  const parts = /^(\d+)(?:\.(\d+))?$/.exec(textOf(value))
  if (!parts) throw new Error(`${label} must be a non-negative decimal amount`)
  const [, whole = '', fraction = ''] = parts
  if (fraction.length > precision) throw new Error(`${label} supports at most ${precision} decimal place(s)`)
  const minor = Number(whole + fraction.padEnd(precision, '0'))
  if (!Number.isSafeInteger(minor)) throw new Error(`${label} is too large`)
  return minor
}

export function fxRateScaledV24(value: unknown): number {
  const rate = decimalToMinorV24(value, RATE_DECIMALS, 'Exchange rate')
  if (rate === 0) throw new Error('Exchange rate must be greater than zero')
  return rate
}

export function minorToDecimalStringV24(value: number, precision: number): string {
  if (!isMinorAmount(value)) throw new Error('Minor-unit amount is invalid')
  checkPrecision(precision)
  if (precision === 0) return String(value)
  const digits = String(value).padStart(precision + 1, '0')
  return `${digits.slice(0, -precision)}.${digits.slice(-precision)}`
}

export function rateText(scaled: number): string {
  return minorToDecimalStringV24(scaled, RATE_DECIMALS)
}

function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}
