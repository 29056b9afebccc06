import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Keystroke, type Place, scannedBehind } from '../../src/ui/kit/hands/scans.ts'
import { findByCode, findProducts } from '../../src/ui/kit/productSearch.ts'

const products = [
  { barcode: '6001001000008' },
  { barcode: '01000008' }, // the end of that
  { barcode: '34567890' },
  { barcode: '20000000' },
  { barcode: '6 161100 012346' }, // typed as it is printed
  { barcode: '36000291452' }, // the product list has lost a zero
  { sku: 'ORVA-000010' },
  { sku: 'MILK' },
  { barcode: '0012345678905' },
  { sku: 'A12' },
  { sku: '5010' },
  { sku: '5000' },
  { sku: '12' },
  { sku: 'ICE' },
  { sku: '50C' },
]

/**
 * The keys of "12:110 5010:5+180 Enter:5": 12 at 110 ms a key, after 180 ms more the code at 5 ms a key, and its Enter.
 * With # they come from the keypad, and _ is a blank. Where nothing ends them, nothing came for a while.
 */
function keysOf(text: string): { keys: readonly Keystroke[]; endedAt: number | undefined } {
  let at = 1000
  const keys = text.split(' ').flatMap((piece) => {
    const [, isOnKeypad, written = '', gap, pause] = /^(#?)(.+?):(\d+)(?:\+(\d+))?$/.exec(piece) ?? []
    at += Number(pause ?? 0)
    return (/^(Enter|Tab)$/.test(written) ? [written] : [...written.replaceAll('_', ' ')]).map((key) => {
      at += Number(gap)
      return { key, at, isOnKeypad: isOnKeypad === '#' }
    })
  })
  const endedAt = (keys.at(-1)?.key.length ?? 0) > 1 ? keys.pop()?.at : undefined
  return { keys, endedAt }
}

test('what a scanner sent is told from what a hand has typed', () => {
  const cases: [place: Place, typed: string, code?: string, before?: string][] = [
    // A figure stays as it was typed, at any pace of the hand and of the computer.
    ['figure', '#25:110 #000:5+60 Enter:110'],
    ['figure', '12537:50 Enter:90'],
    ['figure', '1:110 2500:1+400 Enter:110'],
    ['figure', '5010:50 Enter:90'],
    ['figure', '12:5 Enter:5'],
    ['figure', '12345678901:110 Enter:110'],
    ['figure', '1250:5 Enter:5'], // the grams of a scale
    ['figure', '12345700:5 Enter:5'], // though its last digit would prove it a barcode
    ['figure', '20000000:110 Enter:110'], // also a product's barcode
    ['figure', '#5:110 #000:5 Enter:5'], // the soap's code, and many of it
    ['figure', '2:110 5_000:1+900 Enter:1'], // the soap's code has no blank
    ['figure', '#12345678:5 Enter:5'],
    ['figure', '96385074:90'],
    ['figure', '12,537,250.5:5 Enter:5'],
    // Nor is a word taken away, or several: the field refuses them.
    ['figure', 'electricity:110 Enter:110'],
    ['figure', 'electricity:5 Enter:5'],
    ['figure', '5000_for_Jean:110 Enter:110'],
    // A product's barcode is none, and neither is what has so many digits.
    ['figure', '6001001000008:200 Enter:400', '6001001000008'],
    ['figure', '34567890:90 Enter:90', '34567890'],
    ['figure', '544900:30 0000996:30+200', '5449000000996'],
    ['figure', '400638133393:120 Enter:120', '400638133393'],
    ['figure', '#5449000000996:5', '5449000000996'],
    ['figure', '5449:5 000000996:5+400 Enter:5', '5449000000996'],
    ['figure', '400000000:5 0002:5+400 Enter:5', '4000000000002'],
    ['figure', '2700:110 76:60+900 574:60+90 30:60+90 6:60+90 Enter:60', '76574306', '2700'],
    ['figure', '12:110 O:9+180 RV:9+90 A-00:9+90 0010:9+90', 'ORVA-000010', '12'],
    // Nor is an unknown code of eight characters, if it came from a scanner, also with pauses.
    ['figure', '96385074:5', '96385074'],
    ['figure', '96385074:5 Enter:600', '96385074'],
    ['figure', '963:60 85074:60+190 Enter:60+190', '96385074'],
    ['figure', 'S:9 -2026:9+200 0819-000001:9+100 Tab:9', 'S-20260819-000001'],
    ['figure', 'ORVA-0:9 00010:9+200', 'ORVA-000010'],
    // A shorter one takes a product and an ending.
    ['figure', '5010:5 Enter:5', '5010'],
    ['figure', '5000:5 Tab:5', '5000'],
    ['figure', 'Milk:5 Enter:5', 'Milk'],
    ['figure', '5010:5'],
    ['figure', '50:5 10:5+150 Enter:5'],
    ['figure', '7010:5 Enter:5'],
    // The figure before it stays. Only what the scanner puts in front belongs to the code.
    ['figure', '12:110 5010:5+180 Enter:5', '5010', '12'],
    ['figure', '12:110 5000:5+180 Enter:5', '5000', '12'],
    ['figure', '12:110 6001001000008:5+180', '6001001000008', '12'],
    ['figure', '700:110 5449:5+180 000000996:5+200 Enter:5', '5449000000996', '700'],
    ['figure', '375:110 6161100012346:5+180 Enter:5', '6161100012346', '375'],
    ['figure', '17:90 4000000000002:5+900 Enter:5', '4000000000002', '17'],
    ['figure', '12:110 SN39:5+180 001234:5+200 Enter:5', 'SN39001234', '12'],
    ['figure', '3:90 036000:15+900 291452:15+200 Enter:15', '36000291452', '3'], // a zero would make it 30
    ['figure', '3:90 20000000:5+900 Enter:5', '20000000', '3'],
    ['figure', '800:110 12345678905:5+900 Enter:5', '0012345678905', '800'], // the stored zeros are no part of it
    ['figure', '910:110 12345678905:5+900 Enter:5', '12345678905', '910'],
    ['figure', '800:110 0012345678905:5+900', '0012345678905', '800'],
    ['figure', '10:90 ]6001001000008:15+200 Enter:15', '6001001000008', '10'],
    // Where nobody means a figure, a short code needs no product, but a word is looked for.
    ['search', '7010:5 Enter:5', '7010'],
    ['search', '5010:5', '5010'],
    ['search', 'rice:110 5010:5+900', '5010', 'rice'],
    ['search', 'A12:5', 'A12'],
    ['search', '7010:5'],
    ['search', '12:5'],
    ['search', 'r:110 ice:60+50'],
    ['search', 'ice:60'],
    ['search', 'cola:90 50c:60+50'],
    ['search', 'fanta500ml:5', 'fanta500ml'], // the till leaves it there
    ['search', '50:5 10:5+200 Tab:5', '5010'],
    ['search', 'sunflower:5 Enter:5'],
    ['search', '50:5 Enter:5'],
    ['search', 'beans:110 6001001000008:5+900 Enter:5', '6001001000008', 'beans'],
    ['search', 'S-2026:110 S-20260819-000001:9+900 Enter:9', 'S-20260819-000001', 'S-2026'],
    // What a hand has typed there is looked for, and the cursor stays.
    ['search', '6001001000008:110 Enter:110'],
    ['search', '6001001000008:300 Enter:900'],
    ['search', '600:50 1001:50+90 0000:50+90 08:50+90 Enter:50'],
    ['search', 'OR:9 VA:9+90 -0000:9+90 10:9+90 Enter:9'],
    ['search', 'c:90 ola50cl:1+1200 Enter:1'],
    ['search', 'soda:110 500:5 Enter:5'],
    ['search', '7010:110 Enter:110'],
    ['search', 'S-20260819:9 -000001:9+200 Enter:9', 'S-20260819-000001'],
    ['nowhere', '70:5 10:5+200 Enter:5+200', '7010'],
    ['nowhere', '7010:5 Enter:600'],
    ['nowhere', '5010:5', '5010'],
    ['nowhere', 'samp:5 Enter:5'],
    ['nowhere', 'Milk:5 Enter:5', 'Milk'],
    // A text loses no word, and no telephone number that a busy computer hears at once.
    ['text', 'Jean:90 6001001000008:15+200 Enter:15', '6001001000008', 'Jean'],
    ['text', 'Jean:90 orva-000010:15+200 Enter:15', 'orva-000010', 'Jean'],
    ['text', 'Jean:90 5449000000996:15+200 Enter:15', '5449000000996', 'Jean'], // not ours: worth a word
    ['text', 'orva-000010:90 Enter:90'],
    ['text', '0788123456:15 Enter:15'],
    ['text', 'Milk:15 Enter:15'],
  ]
  for (const [place, typed, code, before = ''] of cases) {
    const { keys, endedAt } = keysOf(typed)
    assert.deepEqual(
      scannedBehind(products, keys, place, endedAt),
      code && { code, start: before.length },
      `${place}: ${typed}`,
    )
  }
})

test('a name finds its own goods before those that have its figures in a code', () => {
  const shelf = [
    { id: 1, name: 'Paint white 20 l', sku: 'ORVA-000004' },
    { id: 2, name: 'Paint white 4 l', sku: 'ORVA-000020' },
    { id: 3, name: 'Cola', barcode: '5 449000 000996' },
    { id: 4, name: 'Colander', barcode: '5449000000997', sku: '12' },
    { id: 5, name: 'Eggs, 12 pcs' },
    { id: 6, name: 'Water', barcode: '\u202a54490000\u200b00998\u202c' },
  ]
  for (const [typed, found] of [
    ['white 4', [2]],
    ['20', [1, 2]],
    ['12', [4, 5]],
    ['5449000000996', [3]],
    ['5 449000 000997', [4]],
    ['\u200e5449000000998', [6]],
  ] as const)
    assert.deepEqual(
      findProducts(shelf, typed, 9).first.map(({ id }) => id),
      found,
      typed,
    )
  // A barcode is printed with blanks, and scanned without. A copied one may hold marks that nobody sees.
  const found = ['5449000000996', '5 449000 000997', '5449000000998'].map((code) => findByCode(shelf, code)?.id)
  assert.deepEqual(found, [3, 4, 6])
})
