import { formatLocalDate } from '../shared/format/dates.ts'

export { readSqlTime } from '../shared/format/dates.ts'

/**
 * The application's one clock. Times reach SQL as values of this clock, never as datetime('now'), so that a test can
 * move it.
 */
let standing: Date | undefined

/** Stops the clock at a time, or lets it run again: for tests, and for a thread that is told the time. */
export function setClock(time: Date | undefined): void {
  standing = time
}

export function now(): Date {
  return standing ? new Date(standing) : new Date()
}

/** UTC text as SQLite's own CURRENT_TIMESTAMP writes it: "2026-12-26 04:50:26". */
export function sqlTime(time: Date = now()): string {
  return time.toISOString().slice(0, 19).replace('T', ' ')
}

/** The day on the computer's own calendar, which is the business day: "2026-12-26". */
export function localDateIso(time: Date = now()): string {
  return formatLocalDate(time)
}

export function utcDateIso(time: Date = now()): string {
  return time.toISOString().slice(0, 10)
}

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
