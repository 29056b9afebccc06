/**
 * Numbers and money as the business reads them, the same on the screen, in a mail and in a document.
 *
 * Both languages group by commas. Asking for Kinyarwanda's own pattern would split the system in two: the page's engine
 * has no data for it and writes 1,234,567 while the back end's has, writes 1.234.567, and no spreadsheet export could
 * read the amount back.
 */
const LOCALE = 'en-RW'

// "negative" keeps a rounded -0.4 from reading "-0".
const whole = new Intl.NumberFormat(LOCALE, { maximumFractionDigits: 0, signDisplay: 'negative' })
const upToThree = new Intl.NumberFormat(LOCALE, { maximumFractionDigits: 3, signDisplay: 'negative' })
const upToSix = new Intl.NumberFormat(LOCALE, { maximumFractionDigits: 6, signDisplay: 'negative' })

/** Points part the thousands in some countries: where a figure must be whole, "1.500" is never one and a half. */
export const groupedByPoints = /^[1-9]\d{0,2}(?:\.\d{3})+$/

/**
 * Spreadsheets shorten a long code to 6.00123E+12, and save it so: its last digits are gone. Who then formats that file
 * gets 6001230000000.
 */
export const shortenedCode = /^(\d([.,]\d+)?E\+\d+|\d{6}0{6,8})$/i

/** The value as a finite number; whatever is none counts as 0. */
export function toNumber(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) ? number : 0
}

/** Sums of fractions carry the computer's own error, which paper and a wide column show: 3431.4020000000005. */
export function withoutNoise<Cell>(cell: Cell): Cell | number {
  if (typeof cell !== 'number' || Number.isInteger(cell)) return cell
  return Number(Number(cell.toPrecision(14)).toFixed(6))
}

/** An amount of the business's own ledger, which holds whole amounts of its base currency: "12,500 RWF". */
export function formatMoney(amount: unknown, baseCurrency: string): string {
  return `${whole.format(Math.round(toNumber(amount)))} ${baseCurrency}`
}

/** A quantity with at most three decimals: "1,200", "0.75". */
export function formatQuantity(value: unknown): string {
  return upToThree.format(toNumber(value))
}

/** An exchange rate as it is stored, in millionths: 1300500000 is "1,300.5". */
export function formatFxRate(scaled: unknown): string {
  const rate = toNumber(scaled)
  return rate > 0 ? upToSix.format(rate / 1_000_000) : '—'
}

/** A tax rate as it is stored, in hundredths of a percent: 1800 is "18.00%". */
export function formatTaxRate(rateBps: unknown): string {
  return `${(toNumber(rateBps) / 100).toFixed(2)}%`
}

/** Minor units with all the decimals of their currency, digit for digit: 123456789 with 2 decimals is "1,234,567.89". */
export function formatMinor(minor: number | bigint | string, precision: number): string {
  const amount = BigInt(minor)
  const size = amount < 0n ? -amount : amount
  const divisor = 10n ** BigInt(precision)
  const decimals = precision > 0 ? `.${String(size % divisor).padStart(precision, '0')}` : ''
  return `${amount < 0n ? '-' : ''}${whole.format(size / divisor)}${decimals}`
}

export function formatMinorExact(minor: number | bigint | string, currency: string, precision: number): string {
  return `${formatMinor(minor, precision)} ${currency}`
}
