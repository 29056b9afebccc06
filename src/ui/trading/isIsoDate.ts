/** A day of the calendar, written as it is stored: "2024-02-29", but not "2023-02-29". */
export function isIsoDate(text: string): boolean {
  const midnight = new Date(`${text}T00:00:00Z`)
  return /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(text)
}
