const digitsOf = (number: string | null) => (number ?? '').replace(/\D/g, '')

/** The same however a phone number is spaced, and with or without its country prefix. */
export const phoneKey = (phone: string | null): string => digitsOf(phone).slice(-9)

/**
 * Whether a search means this phone or tax number, however either is spaced: the whole of it, also behind a word as in
 * "tel 0788 123 456", or a part. The figure in "Shop 88" is no part of a number.
 */
export function isNumberSought(search: string, number: string | null): boolean {
  const key = phoneKey(search)
  if (!key) return false
  return phoneKey(number) === key || (!/\p{L}/u.test(search) && digitsOf(number).includes(key))
}
