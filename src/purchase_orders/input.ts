/** Stricter readers than those of gateway/input.ts: an id is a number, a text stays as it was typed, a day exists. */
import { type Db, value as firstValue } from '../db/sql.ts'
import { isCalendarDay } from '../shared/format/dates.ts'
import { MILLION, millionths } from './amounts.ts'

const MOST_LINES = 500
const LARGEST_QUANTITY = 100_000_000

export const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

export function readId(value: unknown, refusal = 'A valid record ID is required'): number {
  if (!isId(value)) throw new Error(refusal)
  return value
}

export const namedId = (value: unknown, label: string) => readId(value, `${label} must be a positive integer`)

/** Zero included. Of a very large quantity the product is too coarse to tell, so it may also simply read back the same. */
export function isQuantity(value: unknown): value is number {
  if (typeof value !== 'number' || !(value >= 0 && value <= LARGEST_QUANTITY)) return false
  return Math.abs(value * MILLION - millionths(value)) <= 0.0001 || millionths(value) / MILLION === value
}

export function readQuantity(value: unknown, refusal: string): number {
  if (!isQuantity(value) || millionths(value) === 0) throw new Error(refusal)
  return value
}

export const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

export function readText(value: unknown, label: string, limit = 180): string {
  const text = trimmed(value)
  if (!text || text.length > limit) throw new Error(`${label} is required`)
  return text
}

/** Here the blanks around the text count towards its limit. Answers it as it came. */
export function boundedText(value: unknown, limit: number, refusal: string): string {
  if (typeof value !== 'string' || !value.trim() || value.length > limit) throw new Error(refusal)
  return value
}

/** Why the owner changes an order. */
export function readReason(value: unknown, refusal: string): string {
  const reason = trimmed(value)
  if (reason.length < 5 || reason.length > 1000) throw new Error(refusal)
  return reason
}

export function readDay(value: unknown, label: string, refusal: string): string {
  const day = readText(value, label, 10)
  if (!isCalendarDay(day)) throw new Error(refusal)
  return day
}

export function readLines(value: unknown, refusal: string, least = 1): readonly unknown[] {
  if (!Array.isArray(value) || value.length < least || value.length > MOST_LINES) throw new Error(refusal)
  return value
}

/** The name of a supplier that is still in use. */
export function activeSupplier(db: Db, id: number, refusal: string): string {
  const name = firstValue<string>(db, 'SELECT name FROM suppliers WHERE id = ? AND is_active = 1', id)
  if (name === undefined) throw new Error(refusal)
  return name
}

export function activeUser(db: Db, id: number, refusal: string): number {
  if (!firstValue(db, 'SELECT 1 FROM users WHERE id = ? AND is_active = 1', id)) throw new Error(refusal)
  return id
}
