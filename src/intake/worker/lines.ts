/** Finds a table in lines of text, whose columns are parted by tabs or by several blanks. */
import { MOST_REQUIREMENTS } from '../../shared/intake/rows.ts'
import type { SourceRow, TableCollector } from '../tables.ts'

/** From its left to its right end, across the page. */
interface Place {
  readonly from: number
  readonly to: number
}

export interface SourceLine {
  readonly text: string
  /** 0 where the format has no pages. */
  readonly page: number
  /** Of the line's pieces, where they are known. */
  readonly places?: readonly Place[]
}

/** One of the parts in which a reader gives a line. */
export interface LinePart extends Place {
  readonly text: string
  /** What parts it from the one before: two blanks where another column begins. */
  readonly blanks: '' | ' ' | '  '
}

export const COMPLETE_SOURCE = 'Complete extracted source'
const MOST_LINES = 5000

export function middleOf(numbers: readonly number[]): number {
  const inOrder = numbers.toSorted((one, other) => one - other)
  return inOrder[Math.floor(inOrder.length / 2)] ?? 0
}

export function linesOf(text: string, page: number): SourceLine[] {
  return text
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .map((line) => ({ text: line, page }))
}

export function lineOf(parts: readonly LinePart[], page: number): SourceLine {
  const places: Place[] = []
  for (const { from, to, blanks } of parts) {
    const begun = blanks === '  ' ? undefined : places.pop()
    places.push({ from: begun?.from ?? from, to })
  }
  const text = parts.map(({ blanks, text }) => blanks + text).join('')
  return { text: text.trim(), page, places }
}

export function refuseTooManyLines(lines: readonly SourceLine[]): void {
  if (lines.length > MOST_LINES) throw new Error('Extract at most 5000 source text lines')
}

export function addTablesOf(lines: readonly SourceLine[], found: TableCollector): void {
  refuseTooManyLines(lines)
  const rows = (cellsOf: (text: string) => string[]) =>
    lines.map(({ text, ...line }, index) => ({ ...line, cells: cellsOf(text), number: index + 1 }))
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

interface PlacedRow extends SourceRow {
  readonly places?: readonly Place[]
}

/** What isn't sure to fit is left out: its figures might land in the wrong columns. */
function addDetectedTable(lines: readonly PlacedRow[], found: TableCollector): void {
  const heading = lines.find(isHeading)
  if (!heading) return
  const asWide = lines.slice(heading.number).filter(({ cells }) => cells.length === heading.cells.length)
  const starts = new Map(
    [...Map.groupBy(asWide, ({ page }) => page)].map(([page, onPage]) => [
      page,
      middleOf(onPage.map(({ places }) => places?.[0]?.from ?? 0)),
    ]),
  )
  const rows: PlacedRow[] = []
  let above = heading
  for (const line of asWide) {
    const start = starts.get(line.page) ?? 0
    // Pages that are printed on both sides, or scanned one by one, have their columns further left or right.
    const shift = start - (starts.get(above.page) ?? start)
    if (line.cells.every((cell, column) => cell === heading.cells[column])) above = line
    else if (standsUnder(above.places, line.places, shift)) rows.push(line)
  }
  if (rows.length > 0) found.add('Detected table — verify against complete source', [heading, ...rows])
  found.warn(
    'Detected table may exclude wrapped or unmatched text. Complete source remains available below; verify every requirement before importing.',
  )
}

/**
 * The number of pieces alone proves nothing: in a narrow column "1" and "Paper" are one piece, and so are two headings
 * elsewhere. A short text may stand beside its own heading, but then not under the next one.
 */
function standsUnder(headings: readonly Place[] = [], places: readonly Place[] = [], shift: number): boolean {
  return places.every((place, column) => {
    const [from, to] = [place.from - shift, place.to - shift]
    const own = headings[column]
    if (!own || (from < own.to && to > own.from)) return true
    return from >= (headings[column - 1]?.to ?? from) && to <= (headings[column + 1]?.from ?? to)
  })
}
