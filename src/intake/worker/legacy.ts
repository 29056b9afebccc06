/** Word and Excel files from before 2007. */
import type { CellObject, WorkSheet } from '@e965/xlsx'
import { hasSignature, TENDER_TEXT_LIMIT_V24 } from '../../shared/intake/files.ts'
import { refuseDamaged } from '../damaged.ts'
import { figureText, holdsText, MOST_TABLE_ROWS, type SourceRow, type TableCollector } from '../tables.ts'
import { linesOf, type SourceLine } from './lines.ts'

type Reader = typeof import('@e965/xlsx')

const MOST_SHEETS = 32
const MOST_COLUMNS = 256
const LAST_ROW = 100_000

function refuseOtherFile(bytes: Buffer): void {
  if (!hasSignature(bytes, 'compound')) throw new Error('Invalid legacy Office signature')
}

export async function readLegacyWord(bytes: Buffer, found: TableCollector): Promise<SourceLine[]> {
  refuseOtherFile(bytes)
  const { default: WordExtractor } = await import('word-extractor')
  const document = await new WordExtractor().extract(bytes).catch(refuseDamaged('Word document'))
  const body: unknown = document.getBody()
  if (typeof body !== 'string' || Buffer.byteLength(body) > TENDER_TEXT_LIMIT_V24)
    throw new Error('Legacy Word text resource limit exceeded')
  found.warn(
    'Legacy Word paragraph positions retained. Printed page numbers and table geometry require original-document review. Macros were not executed.',
  )
  // The reader ends every row of a table with a tab, which would be one more, empty column, and leaves a hard hyphen as
  // the sign that Word stores for it, which nobody would see. For a soft one it puts "undefined" into the word.
  const text = body.replace(/\t$/gm, '').replaceAll('\u001e', '-')
  return linesOf(text.replace(/(?<=\p{L})undefined(?=\p{L})/gu, ''), 0)
}

export async function readLegacyWorkbook(bytes: Buffer, found: TableCollector): Promise<void> {
  refuseOtherFile(bytes)
  const reader = await import('@e965/xlsx')
  // Without the code pages, the accents of the oldest files turn into other letters.
  reader.set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  const leftOut = { cellHTML: false, cellStyles: false, cellText: false, bookVBA: false, bookFiles: false }
  const read = async () => reader.read(bytes, { type: 'buffer', cellFormula: true, ...leftOut })
  const { SheetNames, Sheets, Workbook } = await read().catch(refuseDamaged('workbook'))
  if (SheetNames.length > MOST_SHEETS) throw new Error('Legacy workbook sheet limit is 32')
  for (const name of SheetNames) {
    const rows = rowsOf(Sheets[name] ?? {}, reader)
    const isHidden = Workbook?.Sheets?.some((sheet) => sheet.name === name && sheet.Hidden) ?? false
    found.warnOfHidden(name, isHidden, rows)
    found.countRequirements(rows, 'Extract at most 500 requirement rows')
    found.add(`Legacy sheet: ${name}`, rows, name)
  }
  found.warn(
    'Legacy Excel formulas remain literal text and were never executed. Review source rows, formatting and quantities.',
  )
}

/** Goes through the cells that exist: the range may span 25 million addresses. */
function rowsOf(sheet: WorkSheet, { utils }: Reader): SourceRow[] {
  const { s: first, e: last } = utils.decode_range(sheet['!ref'] ?? 'A1')
  if (last.c >= MOST_COLUMNS || last.r > LAST_ROW) throw new Error('Legacy worksheet range limit exceeded')
  const cells = Object.keys(sheet)
    .filter((address) => !address.startsWith('!'))
    .map((address) => ({ ...utils.decode_cell(address), text: textOf(sheet[address]) }))
    .filter(({ r, c }) => r >= first.r && r <= last.r && c >= first.c && c <= last.c)
  const filled = [...Map.groupBy(cells, ({ r }) => r)].filter(([, row]) => holdsText(row.map(({ text }) => text)))
  if (filled.length > MOST_TABLE_ROWS) throw new Error('Extract at most 500 requirement rows per sheet')
  return filled
    .sort(([one], [other]) => one - other)
    .map(([index, row]) => {
      const texts = new Array<string>(last.c - first.c + 1).fill('')
      for (const { c, text } of row) texts[c - first.c] = text
      return { cells: texts, number: index + 1, hidden: sheet['!rows']?.[index]?.hidden ?? false }
    })
}

/** An error is stored as a small number, which must not pass for a quantity or a price. */
function textOf({ f: formula, t: type, v: value }: CellObject): string {
  if (formula) return `=${formula}`
  if (type === 'e') return '#ERROR'
  return typeof value === 'number' ? figureText(value) : String(value ?? '')
}
