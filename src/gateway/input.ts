/** Readers of what the page sends: each answers a clean value or refuses with the user's text. */
import { type DayRange, dayOrToday, isDateText } from '../db/localDay.ts'
import { countsWholePieces, stockUnits } from '../shared/units.ts'

const controlCharacter = /[\u0000-\u001f\u007f]/
const colour = /^#[0-9a-f]{6}$/i

/** Any value as text; nothing, a record or a list is the empty text. */
export function asText(value: unknown): string {
  if (value === null || value === undefined || typeof value === 'object' || typeof value === 'function') return ''
  return String(value)
}

/** A record, as opposed to a list, a single value or nothing. */
export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The value if it is a record; anything else has no fields. */
export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {}
}

/** The entries of a list, each as a record; what is no list has none. */
export function recordsOf(value: unknown): Readonly<Record<string, unknown>>[] {
  return Array.isArray(value) ? value.map(recordOf) : []
}

/** A record with these members and no others. */
export function hasExactly<Key extends string>(value: unknown, keys: readonly Key[]): value is Record<Key, unknown> {
  return isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
}

export function isAbsent(value: unknown): value is null | undefined {
  return value === undefined || value === null
}

/** The usual pattern, with its groups of four, overflows the stack on a file of some megabytes. */
export function isBase64(text: string): boolean {
  return text.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(text)
}

export function hasControlCharacter(text: string): boolean {
  return controlCharacter.test(text)
}

/** The record that a JSON text holds, or nothing. The reader's own error would quote the text, which may be a secret. */
export function jsonRecord(text: string): Readonly<Record<string, unknown>> | undefined {
  try {
    // Windows' editors put a mark before the text.
    const parsed: unknown = JSON.parse(text.replace(/^\ufeff/, ''))
    return isRecord(parsed) ? parsed : undefined
  } catch {
    return undefined
  }
}

/** Kept as it was written, line breaks included; one that is too long is refused as a missing one is. */
export function reqText(value: unknown, label: string, limit: number): string {
  const text = asText(value).trim()
  if (!text || text.length > limit) throw new Error(`${label} is required`)
  return text
}

export function safeText(value: unknown, name: string, max = 120): string {
  const text = asText(value).normalize('NFKC').trim()
  if (!text) throw new Error(`${name} is required`)
  if (text.length > max) throw new Error(`${name} must be ${max} characters or fewer`)
  if (controlCharacter.test(text)) throw new Error(`${name} contains an invalid character`)
  return text
}

export function safeUsername(value: unknown): string {
  const username = safeLoginUsername(value)
  if (!/^[\p{L}\p{N}][\p{L}\p{N}._@+-]*$/u.test(username))
    throw new Error('Username may contain letters, numbers, dot, underscore, @, + or -')
  return username
}

export function safeLoginUsername(value: unknown): string {
  return safeText(value, 'Username', 40)
}

export function optionalText(value: unknown, max = 200, tooLong = 'Text is too long'): string | null {
  const text = asText(value).trim()
  if (text.length > max) throw new Error(tooLong)
  return text || null
}

export function dateOrNone(value: unknown): string | null {
  const text = asText(value).trim()
  if (text && !isDateText(text)) throw new Error('Date must use YYYY-MM-DD')
  return text || null
}

export function isAmong<Word extends string>(words: readonly Word[], value: unknown): value is Word {
  return words.includes(value as Word)
}

/** The value when it is one of the words, else the fallback. */
export function oneOf<Word extends string, Fallback extends string>(
  words: readonly Word[],
  value: unknown,
  fallback: Fallback,
): Word | Fallback {
  return isAmong(words, value) ? value : fallback
}

export function isColour(value: unknown): value is string {
  return typeof value === 'string' && colour.test(value)
}

/** The period of a list or report. A day that is missing, cleared or malformed is today. */
export function reportRange(input: { readonly from?: unknown; readonly to?: unknown }): DayRange {
  const range = { from: dayOrToday(input.from), to: dayOrToday(input.to) }
  if (range.from > range.to) throw new Error('Start date cannot be after end date')
  return range
}

/** A record's id: a whole number above zero, also when it arrives as text; 0 finds no row. */
export function idOf(value: unknown): number {
  const id = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof id === 'number' && Number.isSafeInteger(id) && id > 0 ? id : 0
}

/** A number as the page means it: blank text and null are zero, a missing value is none. */
export function asNumber(value: unknown): number {
  if (value === undefined || typeof value === 'object') return value === null ? 0 : Number.NaN
  return Number(value)
}

/** Whether a field was filled in. */
export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== ''
}

/** A whole amount of money as people type it: fractions are cut, and whatever is no amount counts as none. */
export function wholeAmount(value: unknown): number {
  return Math.min(Math.max(Math.trunc(asNumber(value)) || 0, 0), Number.MAX_SAFE_INTEGER)
}

/** The same for a price or a sum that is booked, as opposed to a limit, which may be as high as it likes. */
export const bookedAmount = (value: unknown): number => plausibleAmount(wholeAmount(value))

/** The same where something that is no amount must not pass for 0. */
export function requiredAmount(value: unknown, name: string): number {
  const amount = Math.trunc(asNumber(value))
  if (!Number.isSafeInteger(amount) || amount < 0) throw new Error(`${name} must be zero or greater`)
  // A small negative fraction is cut to minus zero.
  return plausibleAmount(amount + 0)
}

/**
 * Thirteen digits are a barcode in the wrong field. What is booked stays in the books, and the largest amounts would
 * leave a till that can't be closed and days that can't be summed.
 */
export function plausibleAmount(amount: number): number {
  if (amount >= 1e12) throw new Error('Amount is too large')
  return amount
}

export function optionalAmount(value: unknown, name: string): number | null {
  return isGiven(value) ? requiredAmount(value, name) : null
}

export function quantityForUnit(value: unknown, unit: string, name: string, allowZero = false): number {
  const refuseUnlessPositive = (quantity: number) => {
    if (Number.isFinite(quantity) && (allowZero ? quantity >= 0 : quantity > 0)) return
    throw new Error(allowZero ? `${name} must be zero or greater` : `${name} must be greater than zero`)
  }
  const quantity = asNumber(value)
  refuseUnlessPositive(quantity)
  plausibleAmount(quantity)
  if (stockUnits.includes(unit) && countsWholePieces(unit)) {
    if (!Number.isInteger(quantity)) throw new Error(`${name} must be a whole number for ${unit}`)
    return quantity
  }
  const rounded = Math.round(quantity * 1000) / 1000
  refuseUnlessPositive(rounded)
  return rounded
}
