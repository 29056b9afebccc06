/*
 * Runs the product search over one made-up shelf and compares the names it finds, in their order,
 * with what is expected. The shelf holds near twins that differ by an accent, a blank, a size or
 * the order of words, so a change of the ranking shows up as two names swapped. Adding a product
 * may change the outcome of cases that never mention it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findProducts } from '../../src/ui/kit/productSearch.ts'

/**
 * The later test joins all of these into one very long query, so the list is kept apart from the
 * shelf.
 */
const names = [
  ...['Jeans homme noir 30', 'Jeans homme noir 32', 'T-shirt blanc L', 'T-shirt blanc S', 'Robe de soirée'],
  ...['Pâte feuilletée', 'Pâté de foie', 'Œufs (30)', 'Izina ry’ubururu', 'Ampoule 12 W', 'Lampe 1 m, 220 V'],
  ...['Hill Street Bakery', 'Bakery on the Hill', 'Big Hill Bakery', 'Bon bonbon'],
  ...["Isabune y'amazi 1L", 'Amazi Inyange 1L', 'Amazi Inyange 1.5L', 'Amazi Inyange 12x1L', 'Pampers Taille 3 x44'],
]
/**
 * The codes hold running numbers, so a figure that is typed could also meet a code by chance.
 */
const shelf = names.map((name, index) => ({ id: index, name, sku: `ORVA-${String(index).padStart(6, '0')}` }))
// The same 12-4 is a code here and part of a name there. The search must put the product with that
// code first.
shelf.push({ id: 99, name: 'Chemise noir', sku: '12-4' }, { id: 100, name: 'Robinet 12-4', sku: 'ORVA-99' })
// All these share the code X, so only their names can decide the order.
for (const [index, name] of [
  ...['Lait Inyange 1 L', 'Lait Inyange 1L', 'Huile 1.25 L', 'Huile 1.5 L', 'Huile 12x5 L', 'Huile 5 Lux'],
  ...['Bière Primus 12 pack 72 cl', 'Câble 5 mm', 'Cable 2.5 mm2', 'DettolTM Soap'],
  ...['Fanta 50cl x24', 'Fanta 50 cl', 'Fanta Citron 50cl', 'Crème fraîche 1 L', 'Crème 1L'],
  ...['The 1kg', 'Thé 1 kg', 'Tuyau 5 m3', 'Adaptateur tuyau 5m'],
].entries())
  shelf.push({ id: 200 + index, name, sku: 'X' })
// One fraction is a single sign and the other is spelled out. The cases type each of them the
// other way round.
shelf.push({ id: 103, name: 'Coude ½', sku: 'X' }, { id: 104, name: 'Coude 3/4', sku: 'X' })
// Nescafé stands first on the shelf but must come second for "cafe", which is only the end of its
// word.
shelf.push({ id: 101, name: 'Nescafé', sku: 'ORVA-101' }, { id: 102, name: 'Café Maraba', sku: 'CAFE-1' })

test('a few words of a name find it, with accents or without, and the likeliest comes first', () => {
  // The typed text comes first, then every name expected, in order; a case with no names must find
  // nothing. So "huile 5l" may not meet 1.25 L, 1.5 L, 12x5 L or 5 Lux, and "lait 1l" puts 1L
  // before 1 L although the shelf has them the other way.
  const cases: [typed: string, ...found: string[]][] = [
    ['jeans 30', 'Jeans homme noir 30'],
    ['30 jean', 'Jeans homme noir 30'],
    ['t-shirt s', 'T-shirt blanc S'],
    ['SHIRT t', 'T-shirt blanc L', 'T-shirt blanc S'],
    ['robe soiree', 'Robe de soirée'],
    ['SOIRÉE', 'Robe de soirée'],
    ['pâté', 'Pâté de foie', 'Pâte feuilletée'],
    ['pâté f', 'Pâté de foie', 'Pâte feuilletée'],
    ['cafe', 'Café Maraba', 'Nescafé'],
    ['oeufs', 'Œufs (30)'],
    ["y'ubururu", 'Izina ry’ubururu'],
    ['hill bakery', 'Hill Street Bakery', 'Big Hill Bakery', 'Bakery on the Hill'],
    ['amazi 1l', 'Amazi Inyange 1L', "Isabune y'amazi 1L"],
    ['amazi 5l'],
    // A size is also written with a blank, or without.
    ['lait 1l', 'Lait Inyange 1L', 'Lait Inyange 1 L'],
    ['1 l lait', 'Lait Inyange 1 L', 'Lait Inyange 1L'],
    ['biere 72 cl', 'Bière Primus 12 pack 72 cl'],
    ['PACK biere 72cl', 'Bière Primus 12 pack 72 cl'],
    // One that differs only by that blank is meant, unless another one is written just so.
    ['fanta 50cl', 'Fanta 50 cl', 'Fanta 50cl x24', 'Fanta Citron 50cl'],
    ['lait inyange 1l', 'Lait Inyange 1L', 'Lait Inyange 1 L'],
    ['creme 1 l', 'Crème 1L', 'Crème fraîche 1 L'],
    ['thé 1kg', 'Thé 1 kg', 'The 1kg'],
    ['cable 2.5mm', 'Cable 2.5 mm2'],
    ['tuyau 5m', 'Adaptateur tuyau 5m', 'Tuyau 5 m3'],
    ['câble 2.5mm²', 'Cable 2.5 mm2'],
    ['Dettol™ soap', 'DettolTM Soap'],
    ['huile 5l'],
    ['huile 12x5l', 'Huile 12x5 L'],
    ['cable 5m'],
    ['pampers 44', 'Pampers Taille 3 x44'],
    ['pampers 4'],
    ['coude 1/2', 'Coude ½'],
    ['coude ¾', 'Coude 3/4'],
    // What has a figure in it is a code or a size, and means nothing in parts.
    ['A-12'],
    ['1/2', 'Coude ½'],
    ['12-4', 'Chemise noir', 'Robinet 12-4'],
    // The jeans have no 12 in their name, and the shirt has it in its code.
    ['noir 12'],
    ['noir noir'],
    ['the on hill', 'Bakery on the Hill'],
    [' bonbon bon', 'Bon bonbon'],
    [names.join(' ').repeat(100)],
  ]
  // The limit of 40 is far above the longest list expected, so it hides no surplus find. The
  // message is cut because the last query is a hundred copies of all the names.
  for (const [typed, ...found] of cases)
    assert.deepEqual(
      findProducts(shelf, typed, 40).first.map(({ name }) => name),
      found,
      typed.slice(0, 40),
    )
})
