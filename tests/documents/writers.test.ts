import assert from 'node:assert/strict'
import { test } from 'node:test'
import { blocksFor, tableWidths } from '../../src/documents/blocks.ts'
import { buildCommercialExportV24, commercialFile } from '../../src/documents/commercial.ts'
import { companyOf } from '../../src/documents/company.ts'
import { buildQuotationDocxV24, buildQuotationXlsxV24 } from '../../src/documents/quotation.ts'
import { zipStore } from '../../src/shared/format/zip.ts'
import { logoDataUrl } from '../support/logo.ts'
import { officeText, readPackage, readRows, readWorkbook, readZip } from '../support/readers.ts'

const page = (body: string, logo = '') => ({
  html: `<!doctype html><html><head><title>T</title></head><body class="a">${body}</body></html>`,
  title: 'Offer & terms',
  company: { logoDataUrl: logo },
})
const file = (format: string, body: string, logo = '') =>
  Buffer.from(buildCommercialExportV24(page(body, logo), format))
const bytesOf = (dataUrl: string) => Buffer.from(dataUrl.split(',')[1] ?? '', 'base64')
const mediaOf = (parts: Map<string, Buffer>) => [...parts].filter(([name]) => name.includes('media/'))

test('an archive has the known length and is read back entry by entry', async () => {
  const zip = zipStore([
    { name: 'a', data: 'abc' },
    { name: 'b', data: new Uint8Array() },
  ])
  assert.equal(zip.length, 22 + 34 + 31 + 2 * 47)
  assert.deepEqual(
    [...(await readZip(zip))].map(([name, data]) => `${name}:${data}`),
    ['a:abc', 'b:'],
  )
})

test('a page is read as paragraphs and tables, and only strict markup is', () => {
  const body = `<header><img src="x"><div>dropped<h1>A  &amp;\tB</h1><span>One<b>two</b></span></div></header>
    <p></p><!-- nothing --><p>G\u001dS<BR>x&#160;y</p><table><thead><tr><th class="a num">Net</th></tr></thead></table>`
  assert.deepEqual(blocksFor(page(body).html), [
    { text: 'A & B', level: 1 },
    { text: 'One two', level: 0 },
    { text: 'GS \n x\u00a0y', level: 0 },
    { rows: [[{ text: 'Net', numeric: true, atRight: true }]] },
  ])
  const nested = (depth: number) => `${'<div>'.repeat(depth)}x${'</div>'.repeat(depth)}`
  assert.equal(blocksFor(page(nested(63)).html).length, 1)
  const refused: [string, string | RegExp][] = [
    [nested(64), 'Invalid commercial document markup'],
    ['<p><script>x</script></p>', 'Invalid commercial document markup'],
    ['<!DOCTYPE x [<!ENTITY a "b">]><p>&a;</p>', 'Document declarations are not allowed'],
    ['<p>&nbsp;</p>', /undefined entity/],
    ['<p><b>open</p>', /close tag/],
  ]
  for (const [markup, message] of refused) assert.throws(() => file('csv', markup), { message }, markup)
  assert.throws(() => blocksFor('<p>No body</p>'), { message: 'Invalid commercial document' })
  assert.throws(() => file('pdf', '<p>'), { message: 'Unsupported commercial document format' })
})

test('the description gets the room in a Word table', () => {
  const cases: [string[], number[]][] = [
    [
      ['#', ...'abcdef'],
      [550, 2650, 1240, 1240, 1240, 1240, 1240],
    ],
    [
      ['IBISOBANURO', ...'abcd'],
      [3400, 1000, 900, 2050, 2050],
    ],
    [
      ['Sale', ...'abc'],
      [2800, 2200, 2200, 2200],
    ],
    [
      ['#', ...'ab'],
      [3133, 3133, 3133],
    ],
  ]
  for (const [head, widths] of cases) assert.deepEqual(tableWidths([head.map((text) => ({ text }))]), widths)
})

test('a Word column that would break a figure takes room from those that have some to spare', () => {
  const edgesFor = (figure: string, word = 'a') => {
    const row = `<tr><td>${word}</td>${'<td>a</td>'.repeat(6)}<td>${figure}</td></tr>`
    const edges = [...String(file('doc', `<table>${row}${row}</table>`)).matchAll(/cellx(\d+)/g)]
    return edges.slice(-2).map(([, edge]) => Number(edge)) as [number, number]
  }
  assert.deepEqual(edgesFor('0 RWF'), [8452, 9394])
  // In a wide font of 8 points each is this long, in twips, and the cell's margins take 160.
  for (const [figure, length] of [
    ['1,440,000 RWF', 1220],
    ['RWF 1440000', 1118],
    ['12.5 cartons', 1004],
  ] as const)
    for (const word of ['a', 'https://'.repeat(20)]) {
      const [left, right] = edgesFor(figure, word)
      assert.ok(right - left >= length + 160 && right <= 9400, `${figure}: ${left} to ${right}`)
    }
})

test('the second line of a paragraph begins where the first does', async () => {
  const text = '<p>Sale date<br>Due</p>'
  assert.match(String((await readZip(file('docx', text))).get('word/document.xml')), />Sale date<.*>Due</)
  assert.equal(readWorkbook(file('xlsx', text)).Sheets.Document?.A1.v, 'Sale date\nDue')
})

test('CSV and rich text guard what their readers would take for commands', () => {
  assert.equal(
    String(file('csv', '<p>=SUM(A1)</p><table><tr><td>-1,250 RWF</td><td>5" a<br>b</td></tr></table>')),
    `\ufeff"'=SUM(A1)"\r\n"'-1,250 RWF","5"" a \n b"\r\n`,
  )
  assert.equal(String(file('csv', ' ')), '\ufeff\r\n')
  const escaped = String.raw`\b\fs32 \{\\x\} y\u8217?\u233? \u-10179?\u-8704? \line  z\b0\par`
  assert.ok(String(file('doc', '<h1>{\\x} y’é 😀<br>z</h1>')).includes(escaped))
})

test('a workbook turns marked amounts into numbers that show their currency, and nothing else', async () => {
  const cases: [text: string, value: string | number, format?: string][] = [
    ['1,250,000 RWF', 1_250_000, '"RWF" #,##0'],
    ['USD 12.50', 12.5, '"USD" #,##0.00'],
    ['-5 RWF', -5, '"RWF" #,##0'],
    ...['—', '12 pcs', '1234567890123456 RWF', '1,2 RWF', 'RWF USD', '=1+2'].map((text): [string, string] => [
      text,
      text,
    ]),
  ]
  const rows = cases.map(([text]) => `<tr><td>${text}</td><td class="num">${text}</td></tr>`).join('')
  const bytes = file('xlsx', `<h1>Acme</h1><table><tr><th>A</th><th>B</th></tr>${rows}<tr><td>Alone</td></tr></table>`)
  await readPackage(bytes)
  const { Sheets, Props } = readWorkbook(bytes)
  const sheet = Sheets.Document ?? {}
  for (const [at, [text, value, format = 'General']] of cases.entries()) {
    const [plain, marked] = [sheet[`A${at + 4}`], sheet[`B${at + 4}`]]
    assert.deepEqual([plain.v, marked.v, marked.z, marked.f], [text, value, format, undefined])
  }
  assert.deepEqual(
    sheet['!merges']?.map(({ s, e }) => [s.r, s.c, e.c]),
    [
      [0, 0, 6],
      [12, 0, 6],
    ],
  )
  assert.deepEqual([Props?.Title, Props?.Author], ['Offer & terms', 'Acme'])
})

test('a real logo travels unchanged and keeps its shape; any other is left out without a word', async () => {
  const damaged = `data:image/webp;base64,${bytesOf(logoDataUrl('webp')).subarray(0, 24).toString('base64')}`
  const drawing = btoa('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  const unusable = ['', damaged, `data:image/webp;base64,${drawing}`, `data:image/png;base64,${drawing}`]
  const usable = [
    [logoDataUrl('png', 300, 100), 'cx="1047750" cy="349250"'],
    [logoDataUrl('jpeg'), 'cx="1047750" cy="523875"'],
  ] as const
  for (const format of ['xlsx', 'docx'] as const) {
    for (const [logo, extent] of usable) {
      const parts = await readPackage(file(format, '<p>Text</p>', logo))
      assert.deepEqual(mediaOf(parts)[0]?.[1], bytesOf(logo))
      assert.ok(String(parts.get('xl/drawings/company.xml') ?? parts.get('word/document.xml')).includes(extent))
    }
    for (const logo of unusable)
      assert.deepEqual(mediaOf(await readPackage(await commercialFile(page('<p>Text</p>', logo), format))), [])
  }
})

test('a quotation is written from its frozen amounts', async () => {
  const dollars = (original_amount_minor: number) => ({
    original_currency: 'USD',
    original_amount_minor,
    original_precision: 2,
    rate_source: 'BANK',
  })
  const amounts = { net_money_snapshot: dollars(2_469_000), gross_money_snapshot: dollars(2_469_000) }
  const line = { product_name: 'Installation', specification: 'on site', kind: 'service', quantity: 2, unit: 'day' }
  const taxed = { unit_price_money_snapshot: dollars(1_234_500), tax_policy_snapshot: { policy: { name: 'Exempt' } } }
  const papers = (status: string) => ({
    company: companyOf({ shopName: 'A & B', tin: '1', businessLogoDataUrl: logoDataUrl('png') }, ''),
    quote: {
      status,
      createdAt: '2026-06-10 08:00:00',
      payload: { quote_number: 'Q-1', ...amounts, lines: [{ ...line, ...amounts, ...taxed }] },
    },
  })
  const workbook = buildQuotationXlsxV24(papers('draft'))
  await readPackage(workbook)
  // Unwrapped, a long description is cut off by the quantity beside it.
  const parts = await readZip(workbook)
  const [, style] = /<c r="B11" s="(\d+)"/.exec(String(parts.get('xl/worksheets/sheet1.xml'))) ?? []
  const formats = String(parts.get('xl/styles.xml')).split('<cellXfs')[1]?.split('<xf ').slice(1)
  assert.match(formats?.[Number(style)] ?? '', /wrapText="1"/)
  const rows = readRows(workbook)
  assert.deepEqual(rows[10], [
    1,
    'Installation — on site [Service] — Exempt',
    2,
    'day',
    'USD',
    12_345,
    24_690,
    0,
    24_690,
  ])
  assert.deepEqual(rows[14]?.slice(7), ['TOTAL', 24_690])
  const { F11, I11, I15 } = readWorkbook(workbook).Sheets.Quotation ?? {}
  // A copied price must still be one where it is pasted.
  assert.deepEqual([F11.w, I11.w, I15.w], ['12345', '24,690.00', '24,690.00'])

  const draft = await officeText(buildQuotationDocxV24(papers('draft')), 'docx')
  assert.match(draft, /A & B TIN: 1 DRAFT QUOTATION .* \[Service\] 2 day USD 12,345\.00 USD 24,690\.00 .* Draft only/)
  assert.doesNotMatch(await officeText(buildQuotationDocxV24(papers('presented')), 'docx'), /draft/i)
})
