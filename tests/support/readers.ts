/** Reads the files that the application writes, each with code that is not ours. */
import assert from 'node:assert/strict'
import { posix } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { promisify } from 'node:util'
import { crc32 } from 'node:zlib'
import { read, utils, type WorkBook } from '@e965/xlsx'
import { SaxesParser } from 'saxes'
import WordExtractor from 'word-extractor'
import { type Entry, fromBuffer, type ZipFile } from 'yauzl'

/** The entries of a ZIP archive in their order, each held against its checksum. */
export async function readZip(bytes: Uint8Array): Promise<Map<string, Buffer>> {
  const zip = await promisify<Buffer, ZipFile>(fromBuffer)(Buffer.from(bytes))
  const entries: Entry[] = []
  await new Promise((resolve, reject) => {
    zip.on('entry', (entry) => entries.push(entry))
    zip.on('end', resolve).on('error', reject)
  })
  const open = promisify<Entry, NodeJS.ReadableStream>(zip.openReadStream.bind(zip))
  const files = new Map<string, Buffer>()
  for (const entry of entries) {
    const data = await buffer(await open(entry))
    assert.equal(crc32(data), entry.crc32, `checksum of ${entry.fileName}`)
    files.set(entry.fileName, data)
  }
  return files
}

/** The parts of a workbook or Word file, once every one is well-formed, has a type, and refers only to what is there. */
export async function readPackage(bytes: Uint8Array): Promise<Map<string, Buffer>> {
  const parts = await readZip(bytes)
  const types = String(parts.get('[Content_Types].xml'))
  for (const [name, data] of parts) {
    const extension = name.split('.').at(-1)
    assert.ok(types.includes(`Extension="${extension}"`), `${name} has no type`)
    if (extension !== 'xml' && extension !== 'rels') continue
    const reader = new SaxesParser({ xmlns: true })
    reader.on('opentag', ({ attributes: { Target, PartName } }) => {
      const named = Target ? posix.join(posix.dirname(name), '..', Target.value) : PartName?.value.slice(1)
      assert.ok(!named || parts.has(named), `${name} names ${named}`)
    })
    reader.write(String(data)).close()
  }
  return parts
}

type Rows = (string | number)[][]

/** Cells keep their types, and their number formats as `z`. */
export function readWorkbook(bytes: Uint8Array): WorkBook {
  return read(bytes, { cellNF: true })
}

/** The rows of a workbook's sheet, of a CSV file or of the tables of a ".doc". The last two hold only texts. */
export function readRows(bytes: Uint8Array, sheet = 0): Rows {
  const { Sheets, SheetNames } = read(Buffer.from(bytes), { raw: true })
  return utils.sheet_to_json(Sheets[SheetNames[sheet] ?? ''] ?? {}, { header: 1 })
}

/** The paragraphs of a ".docx", one a line, and its cells between tabs. The reader turns ’ into '. */
async function readWordText(bytes: Uint8Array): Promise<string> {
  return (await new WordExtractor().extract(Buffer.from(bytes))).getBody()
}

/** The sheets of a PDF with their size in points, and their text with single blanks. */
export async function readPdf(bytes: Uint8Array): Promise<{ width: number; height: number; text: string }[]> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const loading = getDocument({ data: new Uint8Array(bytes), verbosity: 0 })
  const pdf = await loading.promise
  const sheets = []
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number)
    const { width, height } = page.getViewport({ scale: 1 })
    const { items } = await page.getTextContent()
    const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? ' ' : '') : '')).join('')
    sheets.push({ width, height, text: text.replace(/\s+/g, ' ') })
  }
  await loading.destroy()
  return sheets
}

/** All that an office file says, as one text with single blanks, for asking what stands in it. */
export async function officeText(bytes: Uint8Array, format: 'csv' | 'xlsx' | 'docx' | 'doc'): Promise<string> {
  if (format === 'xlsx' || format === 'docx') await readPackage(bytes)
  const text = format === 'docx' ? await readWordText(bytes) : readRows(bytes).flat().join(' ')
  return text.replace(/\s+/g, ' ')
}
