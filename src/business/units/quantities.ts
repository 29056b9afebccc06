import { asNumber, plausibleAmount } from '../../gateway/input.ts'
import { countsWholePieces } from '../../shared/units.ts'
import type { ProductUnitChoice } from './choices.ts'

/** Stock is kept to six decimals of the product's own unit. */
export function roundBaseQuantityV3(quantity: number): number {
  return Math.round(quantity * 1_000_000) / 1_000_000
}

/** A quantity as typed in the unit on the screen: whole pieces, or three decimals. */
export function quantityForDisplayUnitV3(value: unknown, unit: string, name: string, allowZero = false): number {
  const typed = asNumber(value)
  const isPiece = countsWholePieces(unit)
  const quantity = isPiece ? typed : Math.round(typed * 1000) / 1000
  // Judged once rounded: 0.0004 kg would be sold as nothing.
  if (!Number.isFinite(quantity) || (allowZero ? typed < 0 : quantity <= 0))
    throw new Error(allowZero ? `${name} must be zero or greater` : `${name} must be greater than zero`)
  if (isPiece && !Number.isInteger(quantity)) throw new Error(`${name} must be a whole number for ${unit}`)
  return plausibleAmount(quantity)
}

/** What a person typed, and the same in the product's own unit, in which stock is kept. */
export function normalizeProductQuantityV3(
  value: unknown,
  choice: Pick<ProductUnitChoice, 'displayUnit' | 'baseUnit' | 'factorToBase'>,
  validateBase: (quantity: unknown, unit: string, name: string) => number,
  name: string,
): { readonly displayQuantity: number; readonly baseQuantity: number } {
  const displayQuantity = quantityForDisplayUnitV3(value, choice.displayUnit, name)
  const baseQuantity = roundBaseQuantityV3(displayQuantity * choice.factorToBase)
  return { displayQuantity, baseQuantity: validateBase(baseQuantity, choice.baseUnit, name) }
}
