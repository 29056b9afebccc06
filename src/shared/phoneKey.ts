/** The same however a phone number is spaced, and with or without its country prefix. */
export function phoneKey(phone: string | null): string {
  return (phone ?? '').replace(/\D/g, '').slice(-9)
}
