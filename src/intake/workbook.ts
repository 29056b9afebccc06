import { posix } from 'node:path'
import { columnLetter } from '../shared/format/workbook.ts'
import type { OfficePackage } from './officePackage.ts'
import { figureText, holdsText, MOST_TABLE_ROWS, type SourceRow } from './tables.ts'
import { childrenNamed, descendants, type XmlNode } from './xml.ts'

const MOST_SHARED_STRINGS = 100_000
const MOST_COLUMNS = 256

export async function readWorkbook(file: OfficePackage): Promise<void> {
  const workbook = await file.part('xl/workbook.xml')
  const listed = descendants(await file.part('xl/_rels/workbook.xml.rels'), 'Relationship')
  if (workbook.name !== 'workbook') throw new Error('Invalid workbook root')
  const relationships = new Map(listed.map(({ attributes }) => [attributes.Id, attributes]))
  const strings = await sharedStrings(file)
  for (const { attributes } of descendants(workbook, 'sheet')) {
    const { name = '', 'r:id': id = '', state = 'visible' } = attributes
    const sheet = await file.part(worksheetPart(relationships.get(id)))
    if (descendants(sheet, 'mergeCell').length > 0)
      file.found.warn(`Sheet ${name} contains merged cells. Blank covered cells remain blank; review column alignment.`)
    const rows = await rowsOf(sheet, strings, file)
    file.addTable(`Sheet: ${name}`, rows, name)
    file.found.warnOfHidden(name, state !== 'visible', rows, hiddenColumns(sheet, rows))
  }
  file.found.warn(
    'Sheet names and original row numbers are retained. Numeric values remain source text; date/number formatting is not inferred. Review each sheet separately.',
  )
}

async function sharedStrings(file: OfficePackage): Promise<string[]> {
  const name = 'xl/sharedStrings.xml'
  const items = file.has(name) ? descendants(await file.part(name), 'si') : []
  if (items.length > MOST_SHARED_STRINGS) throw new Error('Shared string resource limit exceeded')
  return items.map((item) => file.textRuns(item))
}

function worksheetPart(relationship: XmlNode['attributes'] | undefined): string {
  if (!relationship?.Type?.endsWith('/worksheet')) throw new Error('Missing worksheet relationship')
  const target = relationship.Target ?? ''
  if (target.includes('\\') || target.split('/').includes('..')) throw new Error('Unsafe worksheet relationship')
  const name = target.startsWith('/') ? target.slice(1) : posix.join('xl', target)
  if (!name.startsWith('xl/worksheets/')) throw new Error('Unexpected worksheet part')
  return name
}

const isHidden = ({ attributes }: XmlNode) => /^(1|true)$/.test(attributes.hidden ?? '')

/**
 * Their letters. Many people hide every column that they don't use, up to the last: those need no word. `addTable` comes
 * first, since it refuses more text than can be looked through in a moment.
 */
function hiddenColumns(sheet: XmlNode, rows: readonly SourceRow[]): string[] {
  const hidden = descendants(sheet, 'col')
    .filter(isHidden)
    // They never overlap, unless somebody wants to hold up the till.
    .slice(0, MOST_COLUMNS)
    .map(({ attributes }) => ({ first: Number(attributes.min), last: Number(attributes.max) }))
  return Array.from({ length: MOST_COLUMNS }, (_, column) => column)
    .filter((column) => hidden.some(({ first, last }) => first <= column + 1 && column < last))
    .filter((column) => holdsText(rows.map(({ cells }) => cells[column] ?? '')))
    .map(columnLetter)
}

async function rowsOf(sheet: XmlNode, strings: readonly string[], file: OfficePackage): Promise<SourceRow[]> {
  const rows: SourceRow[] = []
  for (const row of descendants(sheet, 'row')) {
    const filled = childrenNamed(row, 'c')
    // The place of a button is told by a "row" too.
    if (filled.length === 0) continue
    const number = Number(row.attributes.r)
    if (!Number.isSafeInteger(number) || number < 1) throw new Error('Invalid worksheet row reference')
    const present: (string | undefined)[] = []
    for (const cell of filled) {
      const column = columnOf(cell.attributes.r, number)
      if (present[column] !== undefined) throw new Error('Duplicate worksheet cell reference')
      present[column] = cellText(cell, strings, file)
    }
    // Each cell may name megabytes of blanks, and a sheet may have thousands of such rows.
    await file.pause()
    const cells = Array.from(present, (text) => text ?? '')
    if (holdsText([...new Set(cells)])) rows.push({ cells, number, hidden: isHidden(row) })
    if (rows.length > MOST_TABLE_ROWS) throw new Error('Extract at most 500 requirement rows')
  }
  return rows
}

/** From 0. */
function columnOf(reference: string | undefined, row: number): number {
  const [, letters, digits] = /^([A-Z]{1,3})([1-9]\d*)$/.exec(reference ?? '') ?? []
  if (!letters || Number(digits) !== row) throw new Error('Invalid worksheet cell reference')
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
  if (column > MOST_COLUMNS) throw new Error('Worksheet column limit is 256')
  return column - 1
}

/** The value beside a formula is whatever its last editor left there, so the formula itself is shown. */
function cellText(cell: XmlNode, strings: readonly string[], file: OfficePackage): string {
  const [formula] = childrenNamed(cell, 'f')
  if (formula) {
    file.found.warn('Formula cells are literal source text; formulas were not executed or recalculated.')
    return `=${formula.text}`
  }
  const { t: type = 'n' } = cell.attributes
  if (type === 'inlineStr') return file.textRuns(cell)
  const stored = childrenNamed(cell, 'v')[0]?.text ?? ''
  if (type === 'n') return plainNumber(stored)
  // Some programs mark empty cells as text.
  if (type !== 's' || !stored) return stored
  const shared = /^(0|[1-9]\d*)$/.test(stored) ? strings[Number(stored)] : undefined
  if (shared === undefined) throw new Error('Invalid shared string reference')
  return shared
}

/** What the buyer sees as 2.3, 5500 and 12000000 may be stored as "2.2999999999999998", "5500.0" and "1.2E7". */
function plainNumber(stored: string): string {
  const number = /^[-+\d]*[.e]/i.test(stored) ? Number(stored) : Number.NaN
  return Number.isFinite(number) ? figureText(number) : stored
}
