/** What every rule reads an entry of the activity log with. */
import { formatMoney } from '../../../shared/format/numbers.ts'
import { type DetailRow, detailField, hasValue, withoutEmpty } from '../../kit/format/words.ts'

export type ActivityTone = 'success' | 'info' | 'attention' | 'neutral'

/** Written by any version of the program, on any device: every field may be missing or of another kind. */
export type Details = Readonly<Record<string, unknown>>

export interface Reading {
  readonly action: string
  readonly title: string
  readonly entityId: string
  readonly details: Details
  readonly language: string
  /** The business's own. */
  readonly currency: string
  readonly l: (english: string, kinyarwanda: string) => string
  /** What is missing reads as 0. */
  readonly money: (amount: unknown) => string
  /** What is missing reads as nothing. */
  readonly moneyIfAny: (amount: unknown) => string
}

/** Its label in both languages and its value; without a value it is left out. */
type Line = readonly [english: string, kinyarwanda: string, value: unknown]

/** What a rule says of an entry. Unless it says otherwise, the entry is a success. */
interface Told {
  /** Empty parts are left out. */
  readonly summary: readonly unknown[]
  readonly lines: readonly Line[]
  readonly status?: string
  readonly tone?: ActivityTone
}

export type Rule = (reading: Reading) => Told

export function wordsOf(
  language: string,
  currency: string,
): Omit<Reading, 'action' | 'title' | 'entityId' | 'details'> {
  const money = (amount: unknown) => formatMoney(amount, currency)
  return {
    language,
    currency,
    l: (english, kinyarwanda) => (language === 'rw' ? kinyarwanda : english),
    money,
    moneyIfAny: (amount) => (hasValue(amount) ? money(amount) : ''),
  }
}

export function rowsOf(lines: readonly Line[], language: string): DetailRow[] {
  return withoutEmpty(lines.map(([english, kinyarwanda, value]) => detailField(english, kinyarwanda, value, language)))
}

export const textOf = (value: unknown): string => String(value ?? '')

export function recordOf(value: unknown): Details {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Details) : {}
}

/** The first records of a stored list, each in words. */
export function firstOf(list: unknown, count: number, words: (entry: Details) => string): string[] {
  return Array.isArray(list) ? list.slice(0, count).map((entry) => words(recordOf(entry))) : []
}
