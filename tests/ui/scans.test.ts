import assert from 'node:assert/strict'
import { test } from 'node:test'
import { scannedBehind } from '../../src/ui/kit/scans.ts'

test('a scanner’s code is told from what a hand has typed', () => {
  const goods = [
    { barcode: '34567890' },
    { barcode: '6001234567890', sku: 'ORVA-000010' },
    { barcode: '36000291452' },
    { sku: 'MILK' },
  ]
  const byHand = 90
  const byScanner = 15
  const cases: [typed: string, scanned: string, gap: number, found: string | undefined, intoText?: boolean][] = [
    ['Jean', '6001234567890', byScanner, '6001234567890'],
    ['3', '6001234567890', byScanner, '6001234567890'],
    ['3', '036000291452', byScanner, '36000291452'], // the product list has lost a zero
    ['', '6001234567890', 200, '6001234567890'], // a slow computer
    ['Jean', 'orva-000010', byScanner, 'orva-000010'],
    ['Jean', 'orva-000010', byHand, undefined],
    ['Jean', '5449000000996', byScanner, '5449000000996'], // not ours: worth a word
    ['', '5449000000996', byHand, undefined],
    ['', '0788123456', byScanner, undefined], // a telephone number, heard late by a computer that was busy
    ['3', '0788123456', byScanner, '0788123456', false],
    ['', 'Milk', byScanner, undefined],
    ['3', 'Milk', byScanner, 'Milk', false],
  ]
  for (const [typed, sent, gap, code, intoText] of cases) {
    const before = [...typed].map((key, place) => ({ key, at: byHand * place }))
    const begun = 10_000
    const keys = [...before, ...[...sent].map((key, place) => ({ key, at: begun + gap * place }))]
    assert.deepEqual(
      scannedBehind(goods, keys, begun + gap * sent.length, intoText),
      // All that was sent is taken out again.
      code && { code, start: typed.length },
      `${typed} ${sent} ${gap}`,
    )
  }
  const heardLate = [...'3036000291452'].map((key, place) => ({ key, at: place && (place < 7 ? 1000 : 1200) }))
  assert.deepEqual(scannedBehind(goods, heardLate, 1200), { code: '36000291452', start: 1 }, 'a zero would make it 30')
})
