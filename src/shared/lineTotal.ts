/**
 * What a line costs, in whole base-currency amounts, halves upwards. The till shows it, the back end books it and the
 * cart's digest covers it, so both sides must come to the same number.
 */
export function lineTotal(price: number, quantity: number): number {
  return Math.round(price * quantity)
}
