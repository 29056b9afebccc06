/** Finds a table in lines of text, whose columns are parted by tabs or by several blanks. */
import { MOST_REQUIREMENTS } from '../../shared/intake/rows.ts'
import type { SourceRow, TableCollector } from '../tables.ts'

export interface SourceLine {
  readonly text: string
  /** 0 where the format has no pages. */
  readonly page: number
}

export const COMPLETE_SOURCE = 'Complete extracted source'
const MOST_LINES = 5000

export function linesOf(text: string, page: number): SourceLine[] {
  return text
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .map((line) => ({ text: line, page }))
}

export function refuseTooManyLines(lines: readonly SourceLine[]): void {
  if (lines.length > MOST_LINES) throw new Error('Extract at most 5000 source text lines')
}

export function addTablesOf(lines: readonly SourceLine[], found: TableCollector): void {
  refuseTooManyLines(lines)
  const rows = (cellsOf: (text: string) => string[]) =>
    lines.map(({ text, page }, index) => ({ cells: cellsOf(text), number: index + 1, page }))
  addDetectedTable(rows(piecesOf), found)
  const whole = rows((text) => [text])
  for (let block = 0; block * MOST_REQUIREMENTS < whole.length; block++) {
    const part = whole.slice(block * MOST_REQUIREMENTS, (block + 1) * MOST_REQUIREMENTS)
    found.add(`${COMPLETE_SOURCE} ${block + 1}`, [{ cells: ['Description'], number: 0, page: 0 }, ...part])
  }
}

const piecesOf = (text: string) => text.split(/\t+| {2,}/).map((piece) => piece.trim())

function isHeading({ cells }: SourceRow): boolean {
  const has = (word: RegExp) => cells.some((cell) => word.test(cell))
  return has(/^(description|designation|item|ibisobanuro)$/i) && has(/^(quantity|qty|quantite|ingano)$/i)
}

/** A line of another width is left out rather than fitted: its figures might land in the wrong columns. */
function addDetectedTable(lines: readonly SourceRow[], found: TableCollector): void {
  const heading = lines.find(isHeading)
  if (!heading) return
  const belongs = ({ cells }: SourceRow) =>
    cells.length === heading.cells.length && cells.some((cell, column) => cell !== heading.cells[column])
  const rows = lines.slice(heading.number).filter(belongs)
  if (rows.length > 0) found.add('Detected table — verify against complete source', [heading, ...rows])
  found.warn(
    'Detected table may exclude wrapped or unmatched text. Complete source remains available below; verify every requirement before importing.',
  )
}
