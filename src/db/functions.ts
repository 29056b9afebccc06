import { now, sqlTime } from './clock.ts'
import type { Db } from './sql.ts'

const stamp = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?)?$/i

/**
 * Any stored time as the one form in which times travel to other devices: "2026-12-26T04:50:26.000Z". A time without a
 * zone is UTC; nothing at all is the present.
 */
export function normalizeUtcTimestamp(value: unknown): string {
  const text = String(value ?? '').trim()
  if (text === '') return now().toISOString()
  const [, day, clock = '00:00:00', zone = 'Z'] = stamp.exec(text) ?? []
  const midnight = new Date(`${day}T00:00:00Z`)
  const time = new Date(`${day}T${clock}${zone.toUpperCase()}`)
  // The parser turns 30 February into 2 March.
  if (Number.isNaN(time.getTime()) || Number.isNaN(midnight.getTime()) || midnight.toISOString().slice(0, 10) !== day)
    throw new Error('INVALID_V2_TIMESTAMP')
  return time.toISOString()
}

/**
 * The functions that triggers call. A connection needs them before its first statement: a statement doesn't even compile
 * while a trigger of its table names a function that is missing.
 */
export function registerSqlFunctions(db: Db): void {
  db.function('v2_utc_timestamp', normalizeUtcTimestamp)
  db.function('v2_sql_time', () => sqlTime())
}
