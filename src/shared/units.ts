interface Unit {
  /** Pieces are whole in the books, servings on the page only. What is measured has decimals. */
  readonly kind: 'piece' | 'serving' | 'measure'
  /** Whether a product can be kept in it, and is offered it. */
  readonly stock?: 'offered' | 'accepted'
  /** One and many, in English and in Kinyarwanda. */
  readonly words?: readonly [string, string, string, string]
}

/** The units that page and back end know, among them names that businesses give their own. Any other has decimals. */
const units: ReadonlyMap<string, Unit> = new Map<string, Unit>([
  ['pcs', { kind: 'piece', stock: 'offered' }],
  ['pack', { kind: 'piece', stock: 'offered' }],
  ['box', { kind: 'piece', stock: 'offered' }],
  ['bottle', { kind: 'piece', stock: 'offered', words: ['bottle', 'bottles', 'icupa', 'amacupa'] }],
  ['carton', { kind: 'piece', stock: 'offered' }],
  ['cup', { kind: 'piece', stock: 'accepted', words: ['cup', 'cups', 'igikombe', 'ibikombe'] }],
  ['piece', { kind: 'piece', words: ['piece', 'pieces', 'agace', 'uduce'] }],
  ['crate', { kind: 'piece' }],
  ['dozen', { kind: 'piece' }],
  ['g', { kind: 'measure', stock: 'offered' }],
  ['kg', { kind: 'measure', stock: 'offered' }],
  ['ml', { kind: 'measure', stock: 'offered' }],
  ['litre', { kind: 'measure', stock: 'offered' }],
  ['serving', { kind: 'serving', words: ['serving', 'servings', 'igaburo', 'amagaburo'] }],
  ['plate', { kind: 'serving', words: ['plate', 'plates', 'isahani', 'amasahani'] }],
  ['bowl', { kind: 'serving', words: ['bowl', 'bowls', 'agakombe', 'udukombe'] }],
  ['glass', { kind: 'serving', words: ['glass', 'glasses', 'ikirahure', 'ibirahure'] }],
  ['slice', { kind: 'serving', words: ['slice', 'slices', 'igice', 'ibice'] }],
  ['portion', { kind: 'serving', words: ['portion', 'portions', 'igaburo', 'amagaburo'] }],
  ['packet', { kind: 'serving', words: ['packet', 'packets', 'ipaki', 'amapaki'] }],
])

/** A name in capitals or with blanks around it is the same unit. */
export const knownUnit = (unit: string): Unit | undefined => units.get(unit.trim().toLowerCase())

/** The units in which stock is kept. */
export const stockUnits: readonly string[] = [...units].flatMap(([name, { stock }]) => (stock ? [name] : []))

/** Those of them that a new product is offered. */
export const offeredUnits: readonly string[] = stockUnits.filter((name) => knownUnit(name)?.stock === 'offered')

export const countsWholePieces = (unit: string): boolean => knownUnit(unit)?.kind === 'piece'

/** Whether people buy any part of it, as they do of a kilogram; of trays and sacks they buy another one. */
export const isMeasured = (unit: string): boolean => knownUnit(unit)?.kind === 'measure'
