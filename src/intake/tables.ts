import { TENDER_TEXT_LIMIT_V24 } from '../shared/intake/files.ts'
import type { ExtractedTable, ExtractionResult } from '../shared/intake/parse.ts'
import { MOST_REQUIREMENTS } from '../shared/intake/rows.ts'

/** The requirements and their heading row. */
export const MOST_TABLE_ROWS = MOST_REQUIREMENTS + 1

export interface SourceRow {
  readonly cells: readonly string[]
  /** Its number in the document. */
  readonly number: number
  readonly page?: number
  /** The file doesn't show it. */
  readonly hidden?: boolean
}

export const holdsText = (cells: readonly string[]): boolean => cells.some((cell) => /\S/.test(cell))

/** As a spreadsheet shows it, with 15 digits: 1.1 × 5500 is stored as 6050.000000000001. */
export function figureText(figure: number): string {
  return String(Number.isInteger(figure) ? figure : Number(figure.toPrecision(15)))
}

/** Such as "4–6, 9": a filter hides hundreds of rows. */
function rangesOf(numbers: readonly number[]): string {
  const ranges: [first: number, last: number][] = []
  for (const number of numbers) {
    const range = ranges.at(-1)
    if (range?.[1] === number - 1) range[1] = number
    else ranges.push([number, number])
  }
  return ranges.map(([first, last]) => (first === last ? first : `${first}–${last}`)).join(', ')
}

/** Gathers what a reader finds in one document, within the limits of an extraction. */
export class TableCollector {
  readonly #tables: ExtractedTable[] = []
  readonly #warnings = new Set<string>()
  readonly #tooMuch: string
  #bytes = 0
  #requirements = 0

  /** `tooMuch` is the reader's refusal of more text than the page takes. */
  constructor(tooMuch: string) {
    this.#tooMuch = tooMuch
  }

  get isEmpty(): boolean {
    return this.#tables.length === 0
  }

  get result(): ExtractionResult {
    return { tables: this.#tables, warnings: [...this.#warnings] }
  }

  warn(warning: string): void {
    this.#warnings.add(warning)
  }

  /**
   * The reviewer decides about what is hidden: a filter leaves out rows that aren't asked for, a folded group belongs to
   * the list, and a hidden price may be the buyer's own estimate.
   */
  warnOfHidden(sheet: string, isHidden: boolean, rows: readonly SourceRow[], columns: readonly string[] = []): void {
    const hidden = rows.filter((row) => row.hidden).map(({ number }) => number)
    if (isHidden && rows.length > 0)
      this.warn(`Sheet ${sheet} is hidden in the workbook. Import its rows only if the buyer asks for them.`)
    else if (hidden.length > 0)
      this.warn(`Sheet ${sheet} hides rows ${rangesOf(hidden)}. Remove those that the buyer does not ask for.`)
    if (columns.length > 0)
      this.warn(
        `Sheet ${sheet} hides columns ${columns.join(', ')}. Keep their values, such as prices, only if the buyer means them for you.`,
      )
  }

  /** For tables that share the document's allowance of rows. The first row of each is taken for its heading. */
  countRequirements(rows: readonly SourceRow[], refusal: string): void {
    this.#requirements += Math.max(0, rows.length - 1)
    if (this.#requirements > MOST_REQUIREMENTS) throw new Error(refusal)
  }

  add(source: string, rows: readonly SourceRow[], sheet?: string): void {
    if (rows.length > MOST_TABLE_ROWS) throw new Error(this.#tooMuch)
    this.#spend(Math.max(0, rows.length - 1))
    this.#tables.push({
      source,
      text: rows.map(({ cells }) => cells.map((cell, column) => this.#quoted(cell, column)).join(',')).join('\n'),
      sourceRows: rows.map(({ number }) => number),
      ...(sheet !== undefined && { sheet }),
      ...(rows[0]?.page !== undefined && { sourcePages: rows.map(({ page }) => page ?? 0) }),
    })
  }

  /** Counted cell by cell: a small workbook can name one long text a hundred thousand times. */
  #quoted(cell: string, column: number): string {
    const quoted = `"${cell.replaceAll('"', '""')}"`
    this.#spend(Buffer.byteLength(quoted) + (column > 0 ? 1 : 0))
    return quoted
  }

  #spend(bytes: number): void {
    this.#bytes += bytes
    if (this.#bytes > TENDER_TEXT_LIMIT_V24) throw new Error(this.#tooMuch)
  }
}
