/*
 * Runs documents of many formats through extraction and compares the tables that come out. Most
 * tests send a file as the owner through the shop they share, others call the table finder, the
 * rule eraser or `extractDocumentV24` directly to set up lines, pixels or time limits. Small
 * Office packages are built from XML in the test, the rest are fixtures. Only one extraction may
 * run at a time, so the tests await each one before they start the next, except where the refusal
 * itself is tested.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { extractDocumentV24 } from '../../src/intake/extraction.ts'
import { TableCollector } from '../../src/intake/tables.ts'
import { addTablesOf, lineOf, linesOf } from '../../src/intake/worker/lines.ts'
import { eraseRules } from '../../src/intake/worker/rules.ts'
import { zipStore } from '../../src/shared/format/zip.ts'
import type { TenderImportParse } from '../../src/shared/intake/columns.ts'
import type { OriginalSource } from '../../src/shared/intake/files.ts'
import { type ExtractionResult, parseExtractedTable, parseTenderImportTextV24 } from '../../src/shared/intake/parse.ts'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { fixture, fixturePath, upload } from '../support/intake.ts'

/**
 * One shop serves the whole file, so what a test leaves behind, such as a worker still running,
 * would disturb those after it.
 */
let shop: TestShop

before(async () => {
  shop = await openShop({ setup: { businessSubcategory: 'Tenders' } })
})
after(() => shop.stop())

/**
 * Takes the way of a real request, with session and permission, and not just the reader itself.
 */
const extract = (source: OriginalSource): Promise<ExtractionResult> => shop.asOwner('documentIntake', 'extract', source)
const cellsOf = ({ rows }: TenderImportParse) =>
  rows.map((row) => [row.description, row.unit, row.quantity, row.unitPrice])
/** The detected table comes after the complete source. */
const lastTable = ({ tables }: ExtractionResult) => parseExtractedTable(tables.at(-1) ?? assert.fail('No table'))

/**
 * Figures stay text, as they stand in the document. The fixtures in the several formats hold this
 * same table.
 */
const fiveRows = [
  ['Printing paper', 'ream', '120', '5500'],
  ['Ballpoint pens', 'box', '35', '4200'],
  ['Toner cartridge', 'piece', '8', '68000'],
  ['Office chairs', 'piece', '14', '95000'],
  ['Cleaning liquid', 'litre', '12.5', '3100'],
]

test('one table gives the same five rows in every format', async () => {
  const csv = readFileSync(fixturePath('table.csv'), 'utf8')
  assert.deepEqual(cellsOf(parseTenderImportTextV24(csv, 'csv')), fiveRows)
  // No format is given here, so the tabs have to be recognised as what parts the columns.
  assert.deepEqual(cellsOf(parseTenderImportTextV24(csv.replaceAll(',', '\t'))), fiveRows)
  for (const format of ['docx', 'xlsx', 'xls', 'doc', 'pdf'])
    assert.deepEqual(cellsOf(lastTable(await extract(fixture(`table.${format}`)))), fiveRows, format)
})

test('words in bold and figures that were typed into a form are in its table, also where the page lies on its side', async () => {
  assert.deepEqual(cellsOf(lastTable(await extract(fixture('form.pdf')))), [
    ['Toner cartridge', 'piece', '8', '68000'],
    ['Paper', 'ream', '450', '5500'],
    ['Pens', 'box', '35', '4200'],
    ['Toner cartridge', 'piece', '9', '70000'],
  ])
})

test('a hard blank parts no columns of a PDF, and two cells that stand as near stay apart', async () => {
  // `12 000` stays one cell with its blank inside, while `sac` and `120` are two cells.
  assert.deepEqual(cellsOf(lastTable(await extract(fixture('blanks.pdf')))), [
    // What the font lacks shows as such.
    ['Stylos', 'boîte', '12 000', '4\ufffd200'],
    ['Ciment de 50 kg', 'sac', '120', '950'],
  ])
})

test('a ruled table is found in scans, while the till sells and a second extraction is refused', async () => {
  // An opening stock of 9 covers the four sales below, one for each scan.
  const soda = await shop.asOwner('products', 'create', {
    name: 'Soda',
    category: 'Drinks',
    costPrice: 350,
    sellingPrice: 500,
    openingStock: 9,
  })
  const sale = { items: [{ productId: soda.id, quantity: 1 }], payments: [{ method: 'cash', amount: 500 }] }
  for (const name of ['scan.jpg', 'scan.pdf', 'fax.pdf', 'dotted.pdf']) {
    // Not awaited yet: the sale and the second extraction have to happen while this one is
    // running.
    const reading = extract(fixture(name))
    await Promise.all([
      shop.asOwner('sales', 'complete', sale),
      refuses(extract(fixture('table.docx')), 'Another document extraction is already running'),
    ])
    const result = await reading
    // A decimal point may be misread, which is what the review is for.
    const read = cellsOf(lastTable(result))
    // Five rows must be there, but only the first four are compared, because the fifth holds the
    // 12.5 whose point may be misread.
    assert.deepEqual([read.length, ...read.slice(0, 4)], [5, ...fiveRows.slice(0, 4)], name)
    assert.match(result.warnings[0] ?? '', /^OCR result requires review; confidence \d+%/)
    // The first table is the complete source. It begins with the text above the ruled table, which
    // the detected table leaves out.
    const [first] = parseExtractedTable(result.tables[0] ?? assert.fail()).rows
    assert.match(first?.description ?? '', /^Request .*office supplies$/)
    assert.deepEqual([first?.sourceRow, first?.sourcePage], [1, 1])
  }
})

test('a scan with a narrow column gives its table, and a page that is too large is named', async () => {
  const result = await extract(fixture('narrow.pdf'))
  assert.deepEqual(cellsOf(lastTable(result)), fiveRows)
  // For `narrow.pdf` this is a warning, since another page gave a table. For `large.pdf` the same
  // words, with page 1, end the extraction.
  const advice = 'Not read: PDF page 2. The scan exceeds 12 megapixels; scan again at 300 dpi or less.'
  assert.ok(result.warnings.includes(advice))
  await refuses(extract(fixture('large.pdf')), advice.replace('page 2', 'page 1'))
  const { tables } = await extract(fixture('gap.png'))
  assert.match(tables.at(-1)?.text ?? '', /^"Quantity","Unit","Item"\n/)
})

test('a dotted rule is painted over, and small print is not taken for one', () => {
  const [width, height] = [1600, 40]
  // Four bytes for each pixel, all white and opaque.
  const data = new Uint8ClampedArray(width * height * 4).fill(255)
  // Strokes three pixels apart: one pixel high on line 10, seven high from line 20.
  for (const line of [10, 20, 21, 22, 23, 24, 25, 26])
    for (let at = 100; at < 400; at += 3) data.fill(0, (line * width + at) * 4, (line * width + at) * 4 + 3)
  eraseRules({ data, width, height })
  const inkOn = (line: number) => data.subarray(line * width * 4, (line + 1) * width * 4).includes(0)
  // The dots are spaced alike in both places, and only the height tells them apart: the line one
  // pixel high goes, the strokes seven pixels high stay from top to bottom.
  assert.deepEqual([10, 20, 23, 26].map(inkOn), [false, true, true, true])
})

test('a detected table leaves out wrapped lines and repeated headings; the complete source leaves out nothing', () => {
  const found = new TableCollector('Too much')
  const pages = ['Lot 1\nItem  Qty\nPipe  3\nof steel', `Item\tQty\nTap   2\n${'Terms\n'.repeat(495)}`]
  addTablesOf(
    pages.flatMap((text, index) => linesOf(text, index + 1)),
    found,
  )
  // The detected table comes first here, followed by the complete source in two pieces.
  const [detected, first, second] = found.result.tables
  assert.deepEqual(
    [detected?.text, detected?.sourceRows, detected?.sourcePages],
    ['"Item","Qty"\n"Pipe","3"\n"Tap","2"', [2, 3, 6], [1, 1, 2]],
  )
  assert.deepEqual([first?.sourceRows.length, second?.sourceRows], [501, [0, 501]])
})

test('a row counts where its pieces stand under their own headings, however its page lies', () => {
  const found = new TableCollector('Too much')
  // Places pieces at a distance from the page's left edge, each character 5 wide. A different
  // `left` shifts the whole page, as a crooked scan would.
  const line = (page: number, left: number, ...pieces: [text: string, from: number][]) => {
    const parts = pieces.map(([text, from]) => ({ text, from: left + from, to: left + from + text.length * 5 }))
    return lineOf(
      parts.map((part) => ({ ...part, blanks: '  ' as const })),
      page,
    )
  }
  // The last piece covers two columns: `Price` starts at 190 and `Amount`, six characters on, at
  // 220.
  const headings: [string, number][] = [
    ['No', 0],
    ['Item', 20],
    ['Unit', 120],
    ['Qty', 160],
    ['Price Amount', 190],
  ]
  const item = (no: string): [string, number][] => [
    [no, 0],
    ['Pens', 20],
    ['box', 120],
    ['35', 160],
    ['42 1470', 200],
  ]
  // Five pieces like the headings, but `1 Paper` fills two columns and the last two both stand
  // below `Price Amount`. Going by the count alone would put `ream` under `Item`.
  const narrow: [string, number][] = [
    ['1 Paper', 0],
    ['ream', 120],
    ['450', 160],
    ['55', 200],
    ['24750', 220],
  ]
  // Page 2 has no headings and lies 30 further left than page 1, and its full row must still be
  // found.
  const pages = [line(1, 50, ...headings), line(1, 50, ...narrow), line(1, 50, ...item('2')), line(2, 20, ...item('3'))]
  addTablesOf([...pages, line(2, 20, ...narrow), line(3, 300, ...headings), line(3, 300, ...item('4'))], found)
  // The headings are row 1 and the full items 3, 4 and 7. Rows 2 and 5 are the narrow ones, and
  // row 6 repeats the headings.
  assert.deepEqual(found.result.tables[0]?.sourceRows, [1, 3, 4, 7])
})

/**
 * Builds the least that passes for an Office file. `parts` comes last, so a test can add entries
 * of its own, harmful ones included.
 */
function packageOf(name: string, parts: Record<string, string>): OriginalSource {
  const entries = Object.entries({ '[Content_Types].xml': '<Types/>', ...parts })
  return upload(name, zipStore(entries.map(([part, data]) => ({ name: part, data }))))
}

const word = (body: string, parts = {}) =>
  packageOf('list.docx', { 'word/document.xml': `<w:document>${body}</w:document>`, ...parts })
const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
const wordTable = (cell: string, rows = 1) => `<w:tbl>${`<w:tr><w:tc>${cell}</w:tc></w:tr>`.repeat(rows)}</w:tbl>`

/**
 * With `sheets` above 1 the same sheet is listed repeatedly, since each entry names the one
 * relationship `a`. `target` lets a test point that relationship elsewhere.
 */
const workbook = (
  rows: string,
  { shared = '', sheets = 1, state = 'visible', target = '/xl/worksheets/one.xml' } = {},
) =>
  packageOf('list.xlsx', {
    'xl/workbook.xml': `<workbook>${`<sheet name="Lot" r:id="a" state="${state}"/>`.repeat(sheets)}</workbook>`,
    'xl/_rels/workbook.xml.rels': `<all><Relationship Id="a" Type="x/worksheet" Target="${target}"/></all>`,
    'xl/sharedStrings.xml': `<sst><si><t>${shared}</t></si></sst>`,
    'xl/worksheets/one.xml': `<worksheet>${rows}</worksheet>`,
  })

test('cells keep their columns, their lines and their formulas', async () => {
  // C7 points to the shared text and E7 holds a formula with its stored result. The formula has to
  // come out and not the 99, with A, B and D as empty cells before and between. Row 2 has only an
  // empty cell and is left out.
  const cells = '<c r="C7" t="s"><v>0</v></c><c r="E7"><f>A1*2</f><v>99</v></c>'
  const sheet = await extract(workbook(`<row r="2"><c r="A2"/></row><row r="7">${cells}</row>`, { shared: 'Pipe 2"' }))
  assert.deepEqual(sheet.tables, [
    { source: 'Sheet: Lot', text: '"","","Pipe 2""","","=A1*2"', sourceRows: [7], sheet: 'Lot' },
  ])
  assert.match(sheet.warnings[0] ?? '', /^Formula cells are literal/)
  // Inside a cell the blank paragraph remains as a line of its own. In the body it is dropped, and
  // the numbering runs on without it.
  const twoLines = paragraph('Pipe') + paragraph(' ') + paragraph('long')
  assert.equal((await extract(word(wordTable(twoLines)))).tables[0]?.text, '"Pipe\n \nlong"')
  assert.deepEqual((await extract(word(twoLines))).tables, [
    { source: 'Word body paragraphs', text: '"Pipe"\n"long"', sourceRows: [1, 2] },
  ])
  const run = (content: string) => `<w:r>${content}</w:r>`
  // These are tab stops of the paragraph, not tabs typed into the text, so they must add no blank.
  const stops = '<w:pPr><w:tabs><w:tab w:val="left" w:pos="720"/></w:tabs></w:pPr>'
  // Deleted text that the document still carries, with a line break. Neither may show in the cell.
  const deleted = `<w:del>${run('<w:delText>0</w:delText><w:br/>')}</w:del>`
  // Read as `CE285-05 5`, a line break and `10`: the special hyphen becomes a plain one and the
  // tab a blank.
  const code = run('<w:t>CE285</w:t><w:noBreakHyphen/><w:t>05</w:t><w:tab/><w:t>5</w:t><w:br/><w:t>10</w:t>')
  const signs = `<w:p>${stops}${deleted}${code}</w:p>`
  for (const body of [signs, wordTable(signs)])
    assert.equal((await extract(word(body))).tables[0]?.text, '"CE285-05 5\n10"')
  const hyphenated = changed(fixture('table.doc'), (bytes) => {
    // Text here takes two bytes a character. Writing the single low byte turns the blank into a
    // hyphen that doesn't break, and the file keeps its length.
    bytes.write('\u001e', bytes.indexOf(' pens', 0, 'utf16le'))
    // A soft one, in place of the p.
    bytes.write('\u001f', bytes.indexOf('point', 0, 'utf16le'))
  })
  // The hard hyphen is shown and the soft one vanishes, which makes `Balloint-pens` of `Ballpoint
  // pens`.
  assert.match((await extract(hyphenated)).tables[0]?.text ?? '', /Balloint-pens/)
})

test('a cell holds what the buyer sees in it, however his program stored that, and a button on the sheet is no row', async () => {
  // Numbers lose the traces of binary fractions, as 2.2999999999999998 becomes 2.3, but 19 digits
  // must not pass through a JavaScript number, which would round them. Text stays as written:
  // `2.50` keeps its zero and the shared `3E5` isn't read as 300000.
  const cells: [type: string, stored: string, shown: string][] = [
    ['n', '2.2999999999999998', '2.3'],
    ['n', '6050.000000000001', '6050'],
    ['n', '5500.0', '5500'],
    ['n', '1.2E7', '12000000'],
    ['n', '6161001234567890123', '6161001234567890123'],
    ['n', '1.2.3', '1.2.3'],
    ['str', '2.50', '2.50'],
    ['s', '0', '3E5'],
    ['s', '', ''],
    ['b', '1', '1'],
  ]
  const row = cells.map(([type, stored], at) => `<c r="${'ABCDEFGHIJ'[at]}2" t="${type}"><v>${stored}</v></c>`).join('')
  // Its elements are called `row` and `col` too, apart from the prefix, so a reader that ignores
  // prefixes could take them for cells.
  const button = '<controls><from><xdr:col>1</xdr:col><xdr:row>3</xdr:row></from></controls>'
  const { tables } = await extract(workbook(`<row r="2">${row}</row>${button}`, { shared: '3E5' }))
  // Taking out the quotes and splitting at commas is enough, because no shown value contains
  // either.
  assert.deepEqual(
    tables[0]?.text.replaceAll('"', '').split(','),
    cells.map(([, , shown]) => shown),
  )
})

test('in a Word form every answer stays in its column, and a prompt is no answer', async () => {
  // Word can wrap a form field around a cell or around a whole row. Both occur below, one within
  // the other.
  const field = (content: string, properties = '') =>
    `<w:sdt><w:sdtPr>${properties}</w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const cell = (text: string) => `<w:tc>${paragraph(text)}</w:tc>`
  const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`
  // The mark says that the field still shows its prompt. The cell must stay in the row, but empty.
  const asked = field(cell('Click or tap here to enter text.'), '<w:showingPlcHdr/>')
  // The row starts two columns further right, so 8 belongs under `Qty`.
  const later = '<w:trPr><w:gridBefore w:val="2"/></w:trPr>'
  // For the 35 the prompt mark is present but set to 0, which means off, so it counts as an
  // answer.
  const rows = [
    row(cell('Item'), cell('Unit'), cell('Qty'), cell('Price')),
    row(cell('Paper'), cell('ream'), field(cell('450')), cell('5500')),
    field(row(cell('Pens'), cell('box'), field(cell('35'), '<w:showingPlcHdr w:val="0"/>'), asked)),
    row(later, cell('8'), cell('900')),
  ]
  const { tables } = await extract(word(`<w:tbl>${rows.join('')}</w:tbl>`))
  assert.deepEqual(tables[0]?.text.replaceAll('"', '').split('\n'), [
    'Item,Unit,Qty,Price',
    'Paper,ream,450,5500',
    'Pens,box,35,',
    ',,8,900',
  ])
})

test('what a workbook hides is read with a warning, unless it is empty', async () => {
  const row = (number: number, text: string, hidden = '1') =>
    `<row r="${number}" hidden="${hidden}"><c r="A${number}"><v>${text}</v></c></row>`
  // Rows 2, 3, 6 and 7 are hidden. Row 7 holds only a blank and is neither counted nor named,
  // which leaves five rows and the warning for 2–3 and 6.
  const rows = [row(1, 'Item', '0'), row(2, 'Tap'), row(3, 'Pipe'), row(4, 'Nut', '0'), row(6, 'Saw'), row(7, ' ')]
  // Gives the number of rows in the first table and the first sentence of the first warning.
  const first = async (file: OriginalSource) => {
    const { tables, warnings } = await extract(file)
    return [tables[0]?.sourceRows.length, warnings[0]?.split('.')[0]]
  }
  assert.deepEqual(await first(workbook(rows.join(''))), [5, 'Sheet Lot hides rows 2–3, 6'])
  assert.deepEqual(await first(workbook(rows.join(''), { state: 'hidden' })), [
    5,
    'Sheet Lot is hidden in the workbook',
  ])
  // Hiding an empty row calls for no warning, so the ordinary notice comes first.
  const spare = await first(workbook(row(1, 'Item', '0') + row(2, ' ')))
  assert.deepEqual(spare, [1, 'Sheet names and original row numbers are retained'])
  // C, D and everything from E on are hidden. D has no cell and E only a blank, so the warning
  // names C and F.
  const columns = '<col min="1" max="1"/><col min="3" max="4" hidden="1"/><col min="5" max="16384" hidden="true"/>'
  const cells = ['A', 'C', 'E', 'F'].map((letter) => `<c r="${letter}1"><v>${letter === 'E' ? ' ' : 5}</v></c>`)
  const priced = await first(workbook(`${columns}<row r="1">${cells.join('')}</row>`))
  assert.deepEqual(priced, [1, 'Sheet Lot hides columns C, F'])
})

/**
 * Damages a copy of the file and uploads it anew, so that the damage is met by the reader and not
 * by the comparison of hashes.
 */
function changed({ name, contentBase64 }: OriginalSource, change: (bytes: Buffer) => unknown): OriginalSource {
  const bytes = Buffer.from(contentBase64, 'base64')
  change(bytes)
  return upload(name, bytes)
}

test('a hostile or damaged file ends with its message, and the next extraction works', async () => {
  const sharedCells = (row: number) =>
    Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `<c r="${letter}${row}" t="s"><v>0</v></c>`).join('')
  // 500 rows of 26 cells all point to one text of 900,000 characters. Written out, that would be
  // over 11 billion characters from a small file, so the limit has to stop it on the way.
  const manyRows = Array.from({ length: 500 }, (_, row) => `<row r="${row + 1}">${sharedCells(row + 1)}</row>`).join('')
  const hugePng = Buffer.from('89504e470d0a1a0a0000000d4948445200000fa000000bb9', 'hex')
  // The text alone is below 1 MiB. Repeated for each of the 80 paragraphs around it, it would grow
  // to 24 million characters.
  const nested = `${'<w:p>'.repeat(80)}${paragraph('x'.repeat(300_000))}${'</w:p>'.repeat(80)}`
  const link = '<all><Relationship Target="file:x"/></all>'
  // Column IW is the 257th, one beyond the limit. Two tables of 300 rows pass singly but make 600
  // together, and a row that skips 400 million columns has to be refused before such a row is
  // built.
  const cases: [OriginalSource, string | RegExp][] = [
    [word('', { '../evil.xml': '' }), 'Unsafe or duplicate ZIP entry'],
    [
      changed(word('abc'), (bytes) => bytes.write('x', bytes.indexOf('abc'))),
      'ZIP entry size or CRC integrity mismatch',
    ],
    [word('', { '_rels/.rels': '<!DOCTYPE a [<!ENTITY b "c">]><a/>' }), 'DTD and XML entities are not accepted'],
    [word('', { 'word/vbaProject.bin': '' }), /^Encrypted, active or unsupported Office content/],
    [word('', { '_rels/.rels': link }), 'External Office relationships require manual entry'],
    [word('</w:document><w:document>'), 'Malformed XML document'],
    [word('<a>'.repeat(96)), 'XML resource limit exceeded'],
    [word(wordTable('<w:gridSpan w:val="2"/>')), 'Merged Word table cells require manual entry'],
    [word('<w:tbl><w:tr><w:trPr><w:gridBefore w:val="400000000"/></w:trPr></w:tr></w:tbl>'), /column limit is 63$/],
    [word(wordTable(wordTable(''))), 'Nested Word tables require manual entry'],
    [word(wordTable('', 300).repeat(2)), 'Extract at most 500 requirement rows across all tables/sheets'],
    [word(wordTable(nested)), 'Extracted text is limited to 1 MiB'],
    [word(''), 'No text tables found; enter requirements manually'],
    [workbook('', { target: '../../secret.xml' }), 'Unsafe worksheet relationship'],
    [workbook('<row r="1"><c r="IW1"/></row>'), 'Worksheet column limit is 256'],
    [workbook(manyRows, { shared: 'x'.repeat(900_000) }), 'Extracted text is limited to 1 MiB'],
    [{ ...word(''), sha256: '' }, 'Original document hash mismatch'],
    [{ ...fixture('table.pdf'), mimeType: 'image/png' }, 'Invalid document source or 5 MiB attachment limit exceeded'],
    [upload('list.png', hugePng), 'Image limit is 12 megapixels'],
    [upload('list.png', '<svg/>'), 'Invalid image signature'],
    [changed(fixture('table.doc'), (bytes) => bytes.fill(0, 512)), /^The Word document is damaged/],
    [changed(fixture('table.xls'), (bytes) => bytes.fill(1, 16)), /^The workbook is damaged/],
    [changed(fixture('table.pdf'), (bytes) => bytes.fill(1, 16, bytes.length - 8)), /^The PDF is damaged/],
    [changed(fixture('table.xlsx'), (bytes) => bytes.fill(1, 16)), /^The Office document is damaged/],
    [changed(fixture('table.xlsx'), (bytes) => bytes.fill(255, 16, 3000)), /^The Office document is damaged/],
    [word('<a></b>'), 'Malformed XML document'],
  ]
  // One after another, because a second extraction at the same time would be refused for that
  // reason alone.
  for (const [source, message] of cases) await refuses(extract(source), message)
  // Forty rows, each inside a cell of the row before. The text must come out once and not once for
  // each level.
  const rowsInRows = `${'<w:tr><w:tc>'.repeat(40)}${paragraph('Pipe')}${'</w:tc></w:tr>'.repeat(40)}`
  assert.equal((await extract(word(`<w:tbl>${rowsInRows}</w:tbl>`))).tables[0]?.text, '"Pipe"')
  // After all these failures a sound file must still be read in full.
  assert.deepEqual(cellsOf(lastTable(await extract(fixture('table.xlsx')))), fiveRows)
})

test('a workbook that names one sheet again and again runs out of time', async () => {
  // The 50,000 elements stand in one sheet that is listed 2000 times, which adds up to 100 million
  // to read.
  const endless = workbook('<a/>'.repeat(50_000), { sheets: 2000 })
  // `packageTime` shortens the wait for the test; the message names the usual 5 seconds all the
  // same.
  await refuses(extractDocumentV24(endless, { packageTime: 50 }), 'Document extraction timed out after 5 seconds')
})

test('only a worker that replies and ends cleanly gives a result', async () => {
  // The timer keeps the worker alive, so it doesn't end by itself.
  const stay = 'setInterval(() => {}, 1000)'
  // Left open on purpose: a case adds what happens once the reply is sent, and the closing
  // bracket.
  const reply = 'process.send({ result: {} }, '
  // In turn the worker ends without a reply, replies but ends with a code other than 0, never
  // replies, and replies but doesn't end. A limit of 1 spares the test the real wait in the last
  // two.
  const cases: [onRequest: string, limits: object, message: RegExp][] = [
    ['process.exit(3)', {}, /exited without a result \(3\)/],
    [`${reply}() => process.exit(7))`, {}, /failed during shutdown \(7\)/],
    [stay, { runTime: 1 }, /timed out after 120 seconds/],
    [`${reply}() => ${stay})`, { exitTime: 1 }, /did not exit cleanly/],
  ]
  const script = join(temporaryFolder(), 'worker.mjs')
  for (const [onRequest, limits, message] of cases) {
    // Written anew for each case. The worker acts when the request arrives, not when it starts.
    writeFileSync(script, `process.once('message', () => ${onRequest})`)
    await refuses(extractDocumentV24(fixture('table.xls'), { script, ...limits }), message)
  }
})

test('whoever may not draft gets no tables, nor does one who signed out meanwhile', async () => {
  const keeper = await shop.staff('housekeeper')
  await refuses(shop.call('documentIntake', 'extract', keeper, fixture('table.docx')), /^Quotation/)
  const seller = await shop.staff('salesperson')
  // Started before the sign-out below, so the request is let in. The session must be checked again
  // when the tables are ready, or they would go to someone who has left.
  const reading = shop.call('documentIntake', 'extract', seller, fixture('table.xls'))
  await Promise.all([shop.call('auth', 'logout', seller), refuses(reading, /^Session expired/)])
})
