import { formatLocalDate } from '../shared/format/dates.ts'

/**
 * The application's one clock. Times reach SQL as values of this clock, never as datetime('now'), so that a test can
 * move it.
 */
let standing: Date | undefined

/** Tests only: stops the clock at a time, or lets it run again. */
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

/** Reads such a text back; anything else counts as absent. */
export function readSqlTime(text: unknown): Date | undefined {
  if (typeof text !== 'string') return undefined
  const time = new Date(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(text) ? `${text.replace(' ', 'T')}Z` : text)
  return Number.isNaN(time.getTime()) ? undefined : time
}

/** The day on the computer's own calendar, which is the business day: "2026-12-26". */
export function localDateIso(time: Date = now()): string {
  return formatLocalDate(time)
}

export function utcDateIso(time: Date = now()): string {
  return time.toISOString().slice(0, 10)
}
