import { asNumber } from '../gateway/input.ts'

/** Readers of whole base-currency amounts as people type them: fractions are cut. */

export const given = (value: unknown) => value !== undefined && value !== null && value !== ''

/** What is no amount counts as 0. */
export function readAmount(value: unknown): number {
  const amount = Math.trunc(asNumber(value))
  return amount > 0 && Number.isSafeInteger(amount) ? amount : 0
}

/** What is no amount is refused. */
export function readPrice(value: unknown, label: string): number {
  const price = Math.trunc(asNumber(value))
  if (!Number.isSafeInteger(price) || price < 0) throw new Error(`${label} must be zero or greater`)
  // A small negative fraction is cut to minus zero.
  return price + 0
}

export function readOptionalPrice(value: unknown, label: string): number | null {
  return given(value) ? readPrice(value, label) : null
}
