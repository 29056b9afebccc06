import type { OfficePackage } from './officePackage.ts'
import type { SourceRow } from './tables.ts'
import { childrenNamed, descendants, outermost, type XmlNode } from './xml.ts'

/** Word itself makes no wider table. */
const MOST_COLUMNS = 63

/** What Word keeps beside the texts of a run, as an element of its own. */
const signs = new Map([
  ['br', '\n'],
  ['cr', '\n'],
  ['tab', ' '],
  ['ptab', ' '],
  ['noBreakHyphen', '-'],
])

export async function readWord(file: OfficePackage): Promise<void> {
  const { found } = file
  const root = await file.part('word/document.xml')
  if (root.name !== 'document') throw new Error('Invalid Word document root')
  writeOutSigns(root)
  for (const field of descendants(root, 'sdt').filter(showsPrompt))
    for (const run of descendants(field, 't')) run.text = ''
  const tables = descendants(root, 'tbl')
  if (tables.some((table) => holds(table, 'tbl'))) throw new Error('Nested Word tables require manual entry')
  for (const [index, table] of tables.entries()) file.addTable(`Word table ${index + 1}`, rowsOf(table, file))
  if (found.isEmpty) {
    const paragraphs = paragraphsOf(root, file).filter((text) => text.trim())
    file.addTable('Word body paragraphs', numbered(paragraphs.map((text) => [text])))
    found.warn('No Word table found. Body paragraphs require manual unit and quantity entry.')
  }
  found.warn(
    'Word table row numbers are retained. Printed page numbers cannot be inferred from OOXML text; verify against the original.',
  )
  if (holds(root, 'drawing') || holds(root, 'pict'))
    found.warn('Images were not OCR processed; verify all image-only requirements manually.')
}

/** Without them "5" above "10" would be 510. Tab stops have the name of a tab, but stand in no run. */
function writeOutSigns(node: XmlNode): void {
  for (const [at, child] of node.children.entries()) {
    const sign = node.name === 'r' && signs.get(child.name)
    if (sign) node.children[at] = { ...child, name: 't', text: sign }
    // Deleted words are kept under another name, their signs are not.
    else if (child.name !== 'del') writeOutSigns(child)
  }
}

const holds = (node: XmlNode, name: string) => descendants(node, name).length > 0
const paragraphsOf = (node: XmlNode, file: OfficePackage) => descendants(node, 'p').map((one) => file.textRuns(one))
const numbered = (rows: string[][]): SourceRow[] => rows.map((cells, index) => ({ cells, number: index + 1 }))

const settingOf = ({ attributes }: XmlNode) => attributes['w:val'] ?? attributes.val

/** "Click or tap here to enter text." is no answer of the buyer's. */
function showsPrompt(field: XmlNode): boolean {
  const [mark] = childrenNamed(field, 'sdtPr').flatMap((properties) => childrenNamed(properties, 'showingPlcHdr'))
  return mark !== undefined && !/^(0|false|off)$/.test(settingOf(mark) ?? '')
}

/**
 * The fields of a form may stand around whole rows and cells. Word puts no row into another, but a small hostile file may
 * do so a thousandfold, and reading each would hold up the till.
 */
function rowsOf(table: XmlNode, file: OfficePackage): SourceRow[] {
  // A merged cell would move every figure after it under another heading.
  if (holds(table, 'vMerge') || descendants(table, 'gridSpan').some((span) => Number(settingOf(span)) > 1))
    throw new Error('Merged Word table cells require manual entry')
  const cellsOf = (row: XmlNode) => outermost(row, 'tc').map((cell) => paragraphsOf(cell, file).join('\n'))
  return numbered(outermost(table, 'tr').map((row) => [...cellsBefore(row), ...cellsOf(row)]))
}

/** The columns that a row leaves out at its start. */
function cellsBefore(row: XmlNode): string[] {
  const [before] = childrenNamed(row, 'trPr').flatMap((properties) => childrenNamed(properties, 'gridBefore'))
  const count = Number((before && settingOf(before)) ?? 0)
  // A small file may ask for millions.
  if (!Number.isInteger(count) || count < 0 || count > MOST_COLUMNS) throw new Error('Word table column limit is 63')
  return new Array<string>(count).fill('')
}
