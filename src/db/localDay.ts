import { localDateIso } from './clock.ts'

/** Days of the computer's own calendar, both included: "2026-12-26". */
export interface DayRange {
  readonly from: string
  readonly to: string
}

/** Text of the form "2026-12-26", which compares as text; whether the calendar has that day is not asked. */
export function isDateText(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value)
}

/** The day that was asked for. One that is missing, cleared or malformed is today, by the shop's calendar. */
export function dayOrToday(value: unknown): string {
  return isDateText(value) ? value : localDateIso()
}

export function oneDay(day: string): DayRange {
  return { from: day, to: day }
}

/**
 * The SQL condition that a stored UTC time lies on one of these local days; either bound may be left out. Turning every
 * row's time into a local date would read the whole table, so the column is first narrowed by UTC dates, a day wider
 * than any time zone, which an index can do. Where the calendar has no such day, only the narrowing is dropped.
 *
 * The days are written into the text, so that it fits anywhere in a query; only digits and dashes get that far.
 */
export function onLocalDays(column: string, { from, to }: Partial<DayRange>): string {
  const conditions: string[] = []
  if (from !== undefined) conditions.push(`${column} >= COALESCE(date(${quoted(from)}, '-1 day'), '')`)
  if (to !== undefined) conditions.push(`${column} < COALESCE(date(${quoted(to)}, '+2 day'), '~')`)
  // The local date is slow to work out, and a row that lies days inside a bound is inside it in every time zone.
  const day = localDayOf(column)
  if (from !== undefined) conditions.push(`(${column} >= date(${quoted(from)}, '+3 day') OR ${day} >= ${quoted(from)})`)
  if (to !== undefined) conditions.push(`(${column} < date(${quoted(to)}, '-3 day') OR ${day} <= ${quoted(to)})`)
  return `(${conditions.join(' AND ') || 'TRUE'})`
}

/** The local date of a stored time, to group by or to show. Rows are chosen by `onLocalDays`. */
export function localDayOf(column: string): string {
  return `date(${column}, 'localtime')`
}

/** The local hour of a stored time: "00" to "23". */
export function localHourOf(column: string): string {
  return `strftime('%H', ${column}, 'localtime')`
}

function quoted(day: string): string {
  if (!isDateText(day)) throw new Error('Invalid date')
  return `'${day}'`
}
