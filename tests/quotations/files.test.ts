/*
 * Checks the files that go into and come out of a quotation: the customer's originals, which are
 * stored with it and given back, and the page, Word file and workbook made from its saved figures.
 * A test drafts first, then names the place where the save dialog will put the file, then exports
 * and reads the result back from disk or from the printed pages. The exported texts are compared
 * with amounts worked out by hand, in dollars and in francs.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { parseExtractedTable } from '../../src/shared/intake/parse.ts'
import { refuses } from '../support/business.ts'
import { upload } from '../support/intake.ts'
import { openQuotingFirm } from '../support/quotations.ts'
import { officeText } from '../support/readers.ts'

process.env.TZ = 'Africa/Kigali'

/**
 * A small good upload. The tests spread it and replace single fields, so its size and checksum fit
 * its content unless a test changes them.
 */
const request = upload('request.csv', 'Description,Unit,Quantity\nPaper,pieces,10\n')

test('the customer’s file is saved with its draft or not at all, once, and eight at most', async () => {
  const { shop, draft, asOwner } = await openQuotingFirm()
  // Each fault spoils one thing in a good upload. CON is a reserved device name on Windows, even
  // with an ending, and a single line break after the base64 text is already too much.
  const faults: [object, string][] = [
    [{ name: 'CON.csv' }, 'Invalid original filename'],
    [{ contentBase64: `${request.contentBase64}\n` }, 'Invalid attachment encoding'],
    [{ size: request.size + 1 }, 'Original attachment size or encoding mismatch'],
    [upload('empty.csv', ''), 'Original attachment size or encoding mismatch'],
    [{ sha256: '0'.repeat(64) }, 'Original attachment checksum mismatch'],
    [{ mimeType: 'image/jpeg' }, 'Original attachment media type mismatch'],
  ]
  for (const [fault, message] of faults) await refuses(draft({ sourceDocument: { ...request, ...fault } }), message)

  // A draft without lines is accepted here because it brings a file. Its id is 1, so the refused
  // attempts before it left no quotation behind.
  const { id: quotationId, revision, payload, originalDocuments } = await draft({ lines: [], sourceDocument: request })
  assert.deepEqual([quotationId, revision, payload.original_documents], [1, 2, originalDocuments])
  // The draft is revision 1 and attaching its file makes revision 2, but a single event goes out,
  // with the finished state. Other devices do not see the step between.
  const queued = shop.sql("SELECT entity_version FROM v2_sync_outbox WHERE entity_type = 'quotation'")
  assert.deepEqual(queued.map(Object.values), [[2]])

  const attach = (name: string) => asOwner('updateDraft', { quotationId, sourceDocument: { ...request, name } })
  // The same file under the same name is not stored twice. The save itself still counts, so the
  // revision rises by one instead of two.
  assert.partialDeepStrictEqual(await attach(request.name), {
    revision: 3,
    payload: { original_documents: originalDocuments },
  })
  // Another name makes another original, even with equal bytes. Seven copies at two revisions each
  // lead from 3 to 17.
  for (let copy = 2; copy <= 8; copy++) await attach(`copy ${copy}.csv`)
  await refuses(attach('ninth.csv'), 'Maximum eight original files per quotation')
  // Still 17 after the refused ninth file, so that save was undone as a whole, including its own
  // revision.
  assert.equal((await asOwner('get', { quotationId })).revision, 17)
})

test('an original comes back byte for byte, never damaged, and never to somebody signed out', async () => {
  const { shop, draft, asOwner, asGrace, grace } = await openQuotingFirm()
  // Five mebibytes filled by repeating a short text that begins like a PDF, so the content agrees
  // with the media type.
  const largest = Buffer.alloc(5 * 1024 * 1024, '%PDF-1.7\n%%EOF\n')
  const { id: quotationId, originalDocuments } = await draft({ sourceDocument: upload('request.pdf', largest) })
  const named = { quotationId, attachmentId: originalDocuments[0].id }
  const path = join(shop.folder, 'copy.pdf')
  shop.platform.chooseFile(path)
  const signOut = () => shop.call('auth', 'logout', grace)
  // The salesperson signs out while the save dialog is open. The session has to be looked at again
  // after the dialog, or the file would be written for somebody who has left.
  await refuses(
    shop.platform.whileSaving(() => asGrace('exportOriginal', named), signOut),
    /Session expired/,
  )
  assert.equal(existsSync(path), false)
  assert.deepEqual(await asOwner('exportOriginal', named), { canceled: false, path })
  assert.ok(readFileSync(path).equals(largest))

  await refuses(asOwner('exportOriginal', { quotationId }), 'Select a saved quotation original')
  const other = await draft()
  // The attachment exists but belongs to the first quotation. Both ids must fit together.
  await refuses(
    asOwner('exportOriginal', { ...named, quotationId: other.id }),
    'Original document not found on this device',
  )
  // The zeros have the same length as the original, so the size cannot give the damage away and
  // the checksum has to.
  shop.sql('UPDATE quotation_originals_v24 SET original_bytes = zeroblob(size)')
  await refuses(asOwner('exportOriginal', named), 'Original document checksum failed; do not export corrupted evidence')
})

test('the page, the Word file and the workbook show the frozen figures', async () => {
  // Half an hour after midnight in the shop.
  const night = new Date('2026-03-01T22:30:00Z')
  const { shop, draft, move, asOwner, assignTax, tenPaper } = await openQuotingFirm(night)
  await assignTax()
  const fitting = { kind: 'service', description: '<b>Fitting</b>', unit: 'day', quantity: 1, unitPrice: 15_000 }
  const terms = { customerCurrency: 'USD', exchangeRate: '1300', notes: 'First\nSecond' }
  const { id: quotationId, quoteNumber } = await draft({ ...terms, lines: [tenPaper, fitting] })
  // The tax treatments disappear after the draft was saved. The tax wording on the page must then
  // come from the quotation itself.
  shop.sql('DELETE FROM v24_tax_assignments')
  shop.platform.chooseFile(join(shop.folder, 'offer'))
  // Exports the page and returns the HTML that was handed to the printer last.
  const print = async () => {
    assert.equal((await asOwner('exportPdf', { quotationId })).title, `Quotation ${quoteNumber}`)
    return shop.platform.printed.at(-1) ?? ''
  }
  const page = await print()
  // Ten papers at 5000 and a fitting at 15,000 make 65,000 francs, which is 50 dollars at 1300.
  // Tags in a description are escaped, line breaks in the notes become breaks on the page, and the
  // times are the shop's, half past midnight on 2 March.
  const expected = [
    'DRAFT QUOTATION',
    'not yet presented',
    '&lt;b&gt;Fitting',
    'STANDARD RATED · inclusive · VAT 18.00% (NET)',
    'USD 50.00',
    'Prepared: 2026-03-02',
    'Base equivalent: RWF 65000',
    'MANUAL · 2026-03-02 00:30:00',
    'frozen with this quotation',
    'First<br>Second',
  ]
  // Filtering leaves the texts that were not found, so a failure names them.
  assert.deepEqual(
    expected.filter((text) => !page.includes(text)),
    [],
  )
  await move(quotationId, 'presented')
  assert.doesNotMatch(await print(), /draft/i)

  // The tax is inside the price: 50 / 1.18 is 42.37, which leaves 7.63.
  for (const [format, totals] of [
    ['docx', /Prepared: 2026-03-02 .*Net: USD 42\.37 .*: USD 7\.63 TOTAL: USD 50\.00 .* 2026-03-02 00:30:00 /],
    ['xlsx', /Prepared 2026-03-02 .*Net 42\.37 Tax 7\.63 TOTAL 50/],
  ] as const) {
    // The format is accepted in capitals, and the chosen name, which has no ending, receives the
    // right one.
    const { path } = await asOwner('exportDocument', { quotationId, format: format.toUpperCase() })
    assert.equal(path, join(shop.folder, `offer.${format}`))
    assert.match(await officeText(readFileSync(path), format), totals)
  }
  // Sent back by the customer, its lines are read.
  const workbook = upload('offer.xlsx', readFileSync(join(shop.folder, 'offer.xlsx')))
  const [table] = (await shop.asOwner('documentIntake', 'extract', workbook)).tables
  const lines = parseExtractedTable(table, 'USD').rows.map(
    (row) => `${row.quantity} ${row.unit} ${row.description} ${row.unitPrice}`,
  )
  // The paper's price keeps a third decimal because 10 times 3.85 would be 38.50, while 10 times
  // 3.846 gives the line's 38.46. For a single day 11.54 is enough.
  assert.deepEqual(lines.slice(0, 2), [
    '10 pcs Paper — Standard business 3.846',
    '1 day <b>Fitting</b> [Service] — Standard business 11.54',
  ])
  await refuses(asOwner('exportDocument', { quotationId: 99, format: 'csv' }), 'Unsupported quotation document format')
})

test('whoever multiplies a dollar offer out comes to its amounts, and francs stay whole', async () => {
  const { shop, draft, asOwner } = await openQuotingFirm()
  shop.platform.chooseFile(join(shop.folder, 'offer'))
  const lines = [
    { quantity: 10_000, unitPrice: 50 },
    { quantity: 450, unitPrice: 5500 },
    { quantity: 2.5, unitPrice: 5500 },
  ].map((line) => ({ description: 'Paper', unit: 'pcs', ...line }))
  // A unit price shows as many decimals as it takes for quantity times price to round to the
  // amount. For 10,000 pieces 0.03431 would give 343.10, so 0.034309 is shown; for 2.5 pieces 3.77
  // already gives 9.43. Francs need none of this.
  const offers: [terms: object, rows: string[]][] = [
    [
      { customerCurrency: 'USD', exchangeRate: '1457.35' },
      ['10000 pcs USD 0.034309 USD 343.09', '450 pcs USD 3.77398 USD 1,698.29', '2.5 pcs USD 3.77 USD 9.43'],
    ],
    [{}, ['10000 pcs RWF 50 RWF 500,000', '450 pcs RWF 5,500 RWF 2,475,000', '2.5 pcs RWF 5,500 RWF 13,750']],
  ]
  for (const [terms, rows] of offers) {
    const { id: quotationId } = await draft({ ...terms, lines })
    await asOwner('exportPdf', { quotationId })
    const office = async (format: 'docx' | 'xlsx') =>
      officeText(readFileSync((await asOwner('exportDocument', { quotationId, format })).path), format)
    // Tags and runs of blanks become single spaces, so that a table row reads as one line of text.
    const page = (shop.platform.printed.at(-1) ?? '').replace(/<[^>]*>|\s+/g, ' ').replace(/ +/g, ' ')
    // In the workbook the amount is a bare number. The currency before the last figure and the
    // thousands commas are therefore taken out of the expected text.
    const inSheet = rows.map((row) => row.replace(/ ...(?= \S+$)/, '').replaceAll(',', ''))
    for (const row of rows) for (const paper of [page, await office('docx')]) assert.ok(paper.includes(row), row)
    for (const row of inSheet) assert.ok((await office('xlsx')).includes(row), row)
  }
})
