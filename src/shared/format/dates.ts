/** The day on the computer's own calendar, which is the business day: "2026-12-26". */
export function formatLocalDate(date: Date): string {
  const two = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}
