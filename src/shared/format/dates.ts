/** The day on the computer's own calendar, which is the business day: "2026-12-26". */
export function formatLocalDate(date: Date): string {
  const two = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

/** At noon, where no change of the clocks moves a day. */
export function addDays(day: string, days: number): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return formatLocalDate(new Date(year, month - 1, date + days, 12))
}

/** A day of the calendar, written as it is stored: "2024-02-29", but not "2023-02-29". */
export function isCalendarDay(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value)) return false
  // The parser turns 30 February into 2 March.
  return new Date(`${value}T00:00:00Z`).toJSON()?.slice(0, 10) === value
}
