import { knownUnit } from '../../../shared/units.ts'

/** Whether a field takes the unit whole only: all that the books count in pieces, and what a menu is served in. */
export function isCountUnit(unit: string): boolean {
  const kind = knownUnit(unit)?.kind
  return kind === 'piece' || kind === 'serving'
}

export function isFractionalCountQuantity(quantity: number, unit: string): boolean {
  return isCountUnit(unit) && !Number.isInteger(quantity)
}

/** The unit as it reads behind a quantity: "1 cup", "2 cups", "ibikombe 2". */
export function unitLabel(unit: string, quantity: number, language = 'en'): string {
  const name = unit.trim()
  const one = Math.abs(quantity) === 1
  const words = knownUnit(name)?.words
  if (words) return words[(language === 'rw' ? 2 : 0) + (one ? 0 : 1)] as string
  if (!name || language === 'rw' || one || name.endsWith('s')) return name
  return /(x|z|ch|sh)$/i.test(name) ? `${name}es` : `${name}s`
}
