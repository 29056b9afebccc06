import { countsWholePieces } from '../../../shared/units.ts'

/** One and many, in English and in Kinyarwanda. */
const unitPlurals: ReadonlyMap<string, readonly [string, string, string, string]> = new Map([
  ['serving', ['serving', 'servings', 'igaburo', 'amagaburo']],
  ['cup', ['cup', 'cups', 'igikombe', 'ibikombe']],
  ['plate', ['plate', 'plates', 'isahani', 'amasahani']],
  ['bowl', ['bowl', 'bowls', 'agakombe', 'udukombe']],
  ['glass', ['glass', 'glasses', 'ikirahure', 'ibirahure']],
  ['piece', ['piece', 'pieces', 'agace', 'uduce']],
  ['slice', ['slice', 'slices', 'igice', 'ibice']],
  ['portion', ['portion', 'portions', 'igaburo', 'amagaburo']],
  ['bottle', ['bottle', 'bottles', 'icupa', 'amacupa']],
  ['packet', ['packet', 'packets', 'ipaki', 'amapaki']],
])

/** Whether a field steps through the unit one by one: all that must be whole, and what a menu is served in. */
export function isCountUnit(unit: string): boolean {
  return countsWholePieces(unit) || unitPlurals.has(unit)
}

export function isFractionalCountQuantity(quantity: number, unit: string): boolean {
  return isCountUnit(unit) && !Number.isInteger(quantity)
}

/** The unit as it reads behind a quantity: "1 cup", "2 cups", "ibikombe 2". */
export function unitLabel(unit: string, quantity: number, language = 'en'): string {
  const name = unit.trim()
  const one = Math.abs(quantity) === 1
  const words = unitPlurals.get(name.toLowerCase())
  if (words) return words[(language === 'rw' ? 2 : 0) + (one ? 0 : 1)] as string
  if (!name || language === 'rw' || one || name.endsWith('s')) return name
  return /(x|z|ch|sh)$/i.test(name) ? `${name}es` : `${name}s`
}
