import { formatLocalDate, readSqlTime } from '../../../shared/format/dates.ts'

export { formatLocalDate }

function localeFor(language: string): string {
  return language === 'rw' ? 'rw-RW' : 'en-RW'
}

/**
 * What every date formatter is given. The browser has no Kinyarwanda data and would silently take the computer's
 * own language: on an English (US) Windows the 5th of November would read 11/5.
 */
function locales(language: string): string[] {
  return [localeFor(language), 'en-RW']
}

/** A stored time on the local calendar and clock. */
export function formatDateTime(stored: string | null | undefined, language = 'en'): string {
  return readSqlTime(stored)?.toLocaleString(locales(language)) ?? '—'
}

export const kinyarwandaWeekdays = [
  'Ku Cyumweru',
  'Ku wa Mbere',
  'Ku wa Kabiri',
  'Ku wa Gatatu',
  'Ku wa Kane',
  'Ku wa Gatanu',
  'Ku wa Gatandatu',
] as const

const kinyarwandaMonths = [
  'Mutarama',
  'Gashyantare',
  'Werurwe',
  'Mata',
  'Gicurasi',
  'Kamena',
  'Nyakanga',
  'Kanama',
  'Nzeri',
  'Ukwakira',
  'Ugushyingo',
  'Ukuboza',
] as const

/** "Ku wa Mbere, 21 Ukuboza", "Monday 21 December". */
export function formatDayHeading(date: Date, language: string): string {
  if (language === 'rw')
    return `${kinyarwandaWeekdays[date.getDay()]}, ${date.getDate()} ${kinyarwandaMonths[date.getMonth()]}`
  return date.toLocaleDateString(locales(language), { weekday: 'long', day: 'numeric', month: 'long' })
}

/** "2026-11-05" as "05/11/2026". */
export function formatDay(iso: string): string {
  return iso.split('-').reverse().join('/')
}

/** "2026-03-09" as an axis label: "09/03". */
export function shortDate(text: string): string {
  return text.replace(/^\d{4}-(\d\d)-(\d\d)$/, '$2/$1')
}

export function todayIsoDate(): string {
  return formatLocalDate(new Date())
}

/** Today, or the day where that is still to come. */
export function todayOrLater(day: string | null | undefined): string {
  const today = todayIsoDate()
  return day && day > today ? day : today
}

export function utcTodayIsoDate(): string {
  return new Date().toISOString().slice(0, 10)
}

export function monthToDate(): { from: string; to: string } {
  const to = todayIsoDate()
  return { from: `${to.slice(0, 7)}-01`, to }
}

/** Which of n points get an axis label, evenly spread from the first to the last. */
export function sampleIndices(n: number, count: number): number[] {
  if (n <= 1) return [0]
  const indices = Array.from({ length: count }, (_, label) => Math.round((label * (n - 1)) / (count - 1)))
  return [...new Set(indices)]
}
