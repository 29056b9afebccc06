const APPROVAL_LASTS_MS = 7 * 24 * 60 * 60 * 1000

/** Whether what an employee asked for can still be paid: up to the seventh day after the request. */
export function isStillValid(requestDate: string, today: string): boolean {
  const noon = (day: string) => Date.parse(`${day}T12:00:00Z`)
  const age = noon(today) - noon(requestDate)
  // A day that can't be read has no age, and fails both.
  return age >= 0 && age <= APPROVAL_LASTS_MS
}
