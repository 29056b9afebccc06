/*
 * Prints invoices of growing length to PDF and reads the text of each sheet back. Each ending,
 * made of sums or remarks plus the footer, must stay in one piece on the last sheet, wherever the
 * table happens to stop.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { companyOf } from '../../src/documents/company.ts'
import { documentPage, footer, note, pairs, table } from '../../src/documents/page.ts'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { readPdf } from '../support/readers.ts'

after(endPrinting)

const endings = [
  {
    name: 'its sums',
    total: ['Received'],
    after: pairs('totals', [
      ['Net', 800],
      ['Tax', 100],
      ['Total', 900, 'grand'],
    ]),
    text: 'Net 800 Tax 100 Total 900',
  },
  {
    name: 'the recipient, a remark',
    after: [
      pairs('grid', [
        ['Status', 'sent'],
        ['Recipient', 'Ana'],
      ]),
      note('Handle with care'),
    ],
    text: 'Status sent Recipient Ana Handle with care',
  },
]

for (const { name, total, after, text } of endings)
  test(`wherever a table ends, ${name} and the small print share a sheet, and the second one with its last line`, async () => {
    const lengths = new Set<number>()
    for (const lines of [22, 23, 24, 25, 26, 27, 28, 29, 57, 58]) {
      const rows = Array.from({ length: lines }, (_, at) => [`Line ${at + 1}`])
      const body = [table([['Description']], rows, total && { total }), after, footer('Small print')]
      const html = documentPage({ company: companyOf(null, 'Shop'), heading: 'Invoice', body })
      const sheets = await readPdf(await printToPdf(html))
      lengths.add(sheets.length)
      // On up to two sheets the last one must also show the column heading and the final row. On
      // three, only the closing text is asked for.
      const lastLine = sheets.length < 3 ? `Description .*Line ${lines} (Received )?` : ''
      assert.match(sheets.at(-1)?.text ?? '', new RegExp(`${lastLine}${text} Small`))
    }
    // A Set keeps insertion order, so this also proves that the sheet count never falls as rows
    // are added.
    assert.deepEqual([...lengths], [1, 2, 3], 'the table must end on both sides of a sheet’s edge')
  })
