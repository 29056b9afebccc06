/** The ways in which one menu item is usually sold; `servingUnit_…` in the dictionary names each. */
export const servingUnitChoices = [
  'serving',
  'cup',
  'plate',
  'bowl',
  'glass',
  'piece',
  'slice',
  'portion',
  'bottle',
  'packet',
] as const

/** The units in which a recipe may take from a stock kept in this one, the usual one first. */
export function compatibleUnits(stockUnit: string): readonly string[] {
  if (stockUnit === 'kg' || stockUnit === 'g') return ['g', 'kg']
  if (stockUnit === 'litre' || stockUnit === 'ml') return ['ml', 'litre']
  return [stockUnit]
}

export const defaultStation = 'Kitchen / Chef'

/** Any other station is one that the business named itself. */
export const preparationStations = [defaultStation, 'Bar / Barista', 'Counter'] as const
