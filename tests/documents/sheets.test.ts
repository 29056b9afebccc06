import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { companyOf } from '../../src/documents/company.ts'
import { documentPage, footer, pairs, table } from '../../src/documents/page.ts'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { readPdf } from '../support/readers.ts'

after(endPrinting)

test('wherever a table ends, its sums and the small print share a sheet with its head and last line', async () => {
  const lengths = new Set<number>()
  for (let lines = 24; lines <= 32; lines++) {
    const rows = Array.from({ length: lines }, (_, at) => [`Line ${at + 1}`])
    const body = [
      table([['Description']], rows, { total: ['Received'] }),
      pairs('totals', [['Outstanding', 900, 'grand']]),
      footer('Small print'),
    ]
    const html = documentPage({ company: companyOf(null, 'Shop'), heading: 'Invoice', body })
    const sheets = await readPdf(await printToPdf(html))
    lengths.add(sheets.length)
    assert.match(sheets.at(-1)?.text ?? '', new RegExp(`Description .*Line ${lines} Received Outstanding 900 Small`))
  }
  assert.deepEqual([...lengths], [1, 2], 'the table must end on both sides of a sheet’s edge')
})
