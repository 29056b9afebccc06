import { localDateIso, now } from '../db/clock.ts'
import { type DayRange, isDateText } from '../db/localDay.ts'
import { addDays } from '../shared/format/dates.ts'

/** An "update" is the day so far, sent on request. It and "test" cover one day, as "daily" does. */
export type ReportKind = 'daily' | 'weekly' | 'monthly' | 'update' | 'test'

export interface ReportPeriod extends DayRange {
  readonly kind: ReportKind
  readonly previousFrom: string
  readonly previousTo: string
  /** Stored with every delivery. */
  readonly key: string
}

export const monthOf = (day: string) => day.slice(0, 7)

export const endOfMonthBefore = (day: string) => addDays(`${monthOf(day)}-01`, -1)

/** The computer's own clock: "20:05". */
export function localClock(): string {
  return now().toTimeString().slice(0, 5)
}

/** The days that end on the anchor, and those that they are compared with. */
export function periodFor(kind: ReportKind, to = localDateIso()): ReportPeriod {
  if (!isDateText(to)) throw new Error('Invalid business date')
  if (kind === 'monthly') {
    const month = monthOf(to)
    const lastDay = endOfMonthBefore(to)
    const days = Math.min(Number(to.slice(8)), Number(lastDay.slice(8)))
    const previousFrom = `${monthOf(lastDay)}-01`
    const previousTo = addDays(previousFrom, days - 1)
    return { kind, from: `${month}-01`, to, previousFrom, previousTo, key: `monthly:${month}` }
  }
  const weekly = kind === 'weekly'
  const from = weekly ? addDays(to, -6) : to
  const previous = { previousFrom: addDays(from, weekly ? -7 : -1), previousTo: addDays(from, -1) }
  return { kind, from, to, ...previous, key: weekly ? `weekly:${from}:${to}` : `daily:${to}` }
}

/** From nothing to something is 100, not infinity, and to a loss -100. */
export function percentChange(current: number, previous: number): number {
  if (previous === 0) return Math.sign(current) * 100
  return ((current - previous) / Math.abs(previous)) * 100
}
