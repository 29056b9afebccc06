import type { OfficePackage } from './officePackage.ts'
import type { SourceRow } from './tables.ts'
import { childrenNamed, descendants, type XmlNode } from './xml.ts'

export async function readWord(file: OfficePackage): Promise<void> {
  const { found } = file
  const root = await file.part('word/document.xml')
  if (root.name !== 'document') throw new Error('Invalid Word document root')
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

const holds = (node: XmlNode, name: string) => descendants(node, name).length > 0
const paragraphsOf = (node: XmlNode, file: OfficePackage) => descendants(node, 'p').map((one) => file.textRuns(one))
const numbered = (rows: string[][]): SourceRow[] => rows.map((cells, index) => ({ cells, number: index + 1 }))

/** A merged cell would move every figure after it under another heading. */
function rowsOf(table: XmlNode, file: OfficePackage): SourceRow[] {
  const spans = descendants(table, 'gridSpan').map(({ attributes }) => Number(attributes['w:val'] ?? attributes.val))
  if (holds(table, 'vMerge') || spans.some((span) => span > 1))
    throw new Error('Merged Word table cells require manual entry')
  const cellsOf = (row: XmlNode) => childrenNamed(row, 'tc').map((cell) => paragraphsOf(cell, file).join('\n'))
  return numbered(childrenNamed(table, 'tr').map(cellsOf))
}
