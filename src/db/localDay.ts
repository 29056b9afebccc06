import { isCalendarDay } from '../shared/format/dates.ts'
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
 * The SQL condition that a stored UTC time lies on one of these local days; either bound may be left out. The column is
 * narrowed by UTC dates, a day wider than any time zone, which an index can do. Only a row near a bound is read as a
 * time, and none is turned into local time, which takes ten times as long.
 *
 * The days are written into the text, so that it fits anywhere in a query; only digits and dashes get that far.
 */
export function onLocalDays(column: string, { from, to }: Partial<DayRange>): string {
  const conditions: string[] = []
  if (from !== undefined) conditions.push(notBefore(column, from))
  if (to !== undefined) conditions.push(notAfter(column, to))
  return `(${conditions.join(' AND ') || 'TRUE'})`
}

function notBefore(column: string, day: string): string {
  if (!isOrdinary(day))
    return `${column} >= COALESCE(${fromMonthOf(day, -1)}, '') AND ${localDayOf(column)} >= ${quoted(day)}`
  return `${column} >= date('${day}', '-1 day')
    AND (${column} >= date('${day}', '+2 day') OR unixepoch(${column}) >= ${firstSecondOf(day)})`
}

function notAfter(column: string, day: string): string {
  if (!isOrdinary(day))
    return `${column} < COALESCE(${fromMonthOf(day, 33)}, '~') AND ${localDayOf(column)} <= ${quoted(day)}`
  return `${column} < date('${day}', '+2 day')
    AND (${column} < date('${day}', '-1 day') OR unixepoch(${column}) < ${firstSecondOf(day, 1)})`
}

/** A day that the calendar lacks, or one at its very ends, has no neighbours: its month's rows are asked one by one. */
const isOrdinary = (day: string) => isCalendarDay(day) && day > '0001' && day < '9999-12-30'

const fromMonthOf = (day: string, days: number) => `date(substr(${quoted(day)}, 1, 8) || '01', '${days} day')`

/** Where the clocks skip midnight, this is the second at which they land. */
function firstSecondOf(day: string, daysLater = 0): number {
  const time = new Date(`${day}T12:00:00`)
  time.setDate(time.getDate() + daysLater)
  return time.setHours(0, 0, 0, 0) / 1000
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
