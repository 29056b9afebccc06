/**
 * Units in which a person counts whole pieces, among them names that businesses give their own units. Page and back end
 * must agree, or the till offers what is refused.
 */
const discreteDisplayUnits: ReadonlySet<string> = new Set([
  'pcs',
  'piece',
  'pack',
  'box',
  'bottle',
  'carton',
  'crate',
  'cup',
  'dozen',
])

/** A name in capitals or with blanks around it is the same unit. */
export function countsWholePieces(unit: string): boolean {
  return discreteDisplayUnits.has(unit.trim().toLowerCase())
}
