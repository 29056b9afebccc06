/** From a pasted or read table to rows for review. Nothing is guessed: what is missing or unknown is said. */

import { FALLBACK_CURRENCY } from '../money.ts'
import { type Columns, readRows, type TenderImportParse } from './columns.ts'
import { describingColumns } from './descriptions.ts'
import { isFigure, priceColumns, quantityColumns, saysHowMany } from './figures.ts'
import { refuseLongText } from './files.ts'
import {
  candidatesFor,
  type HeadingKey,
  headingKeyOf,
  headingKeys,
  isHeadingRow,
  isTableHeading,
  namesQuantity,
} from './headings.ts'
import { readQuoted, recordsOf, type TextRecord } from './records.ts'
import { emptyIntakeRow, MOST_REQUIREMENTS, type RowSource } from './rows.ts'

/** A table that the back end found in a document. */
export interface ExtractedTable {
  /** Its caption. */
  readonly source: string
  /** As CSV, every cell in quotes. */
  readonly text: string
  /** For each row of the text, the heading row too. */
  readonly sourceRows: readonly number[]
  readonly sheet?: string
  /** The same; 0 where the page is not known. */
  readonly sourcePages?: readonly number[]
}

export interface ExtractionResult {
  readonly tables: readonly ExtractedTable[]
  readonly warnings: readonly string[]
}

const usualOrders: readonly (readonly HeadingKey[])[] = [
  ['description', 'quantity'],
  ['description', 'unit', 'quantity'],
  ['description', 'unit', 'quantity', 'unitPrice'],
  ['description', 'specification', 'unit', 'quantity', 'unitPrice'],
]

/**
 * `sourceType` is "paste" or the extension of a text file. Prices may be headed by the `currency` of what the rows are
 * for; in any other they are none. An empty one takes no prices at all.
 */
export function parseTenderImportTextV24(
  source: string,
  sourceType = 'paste',
  currency = FALLBACK_CURRENCY,
): TenderImportParse {
  const { records, delimited } = recordsOf(readable(source), sourceType)
  return parse(records, delimited, sourceType, currency, ({ line }) => ({ sourceRow: line }))
}

/** Its rows are numbered as in the document, where the reviewer will look them up. */
export function parseExtractedTable(table: ExtractedTable, currency = FALLBACK_CURRENCY): TenderImportParse {
  const sourceOf = ({ line, place }: TextRecord) => {
    const sourcePage = table.sourcePages?.[place]
    return {
      sourceRow: table.sourceRows[place] ?? line,
      sourceTable: table.source,
      ...(table.sheet && { sourceSheet: table.sheet }),
      ...(sourcePage && { sourcePage }),
    }
  }
  const records = readQuoted(readable(table.text), ',')
  const hasColumns = records.some(({ cells }) => cells.length > 1)
  return parse(records, hasColumns, 'table', currency, sourceOf)
}

function readable(source: string): string {
  const text = source.replace(/^\ufeff/, '')
  if (!text.trim()) throw new Error('Enter requirements or choose a text document')
  refuseLongText(text)
  if (text.includes('\u0000')) throw new Error('Binary content cannot be parsed as text')
  return text
}

function parse(
  records: readonly TextRecord[],
  delimited: boolean,
  sourceType: string,
  currency: string,
  sourceOf: (record: TextRecord) => RowSource,
): TenderImportParse {
  const above = titlesAbove(records, sourceType).map((record) => sourceOf(record).sourceRow)
  const titles = above.length > 0 && `Text above the column headings left out: source rows ${above.join(', ')}.`
  const table = records.slice(above.length)
  const [first = [], ...others] = table.map(({ cells }) => cells)
  const hasHeadings = isHeadingRow(first)
  const [columnsIn, note] = hasHeadings
    ? [(currency: string) => columnsUnder(first, others, currency)]
    : withoutHeadings(table, delimited, sourceType)
  const find = (currency: string) =>
    new Map([...columnsIn(currency)].filter(([key]) => currency || key !== 'unitPrice'))
  const data = hasHeadings ? table.slice(1) : table
  if (data.length === 0) throw new Error('No requirement rows found')
  if (data.length > MOST_REQUIREMENTS) throw new Error('Import at most 500 requested items at a time')
  const width = Math.max(...table.map(({ cells }) => cells.length))
  return readRows(
    data.map((record) => ({ ...emptyIntakeRow(0), ...sourceOf(record), cells: record.cells })),
    {
      names: Array.from({ length: width }, (_, column) => (hasHeadings && first[column]) || `Column ${column + 1}`),
      find,
      found: find(currency),
      chosen: new Map(),
      columns: new Map(),
      notes: [titles, note].filter((text) => typeof text === 'string'),
    },
  )
}

/** Lists often have a title above their table. Outside a document, the lines there may hold goods. */
function titlesAbove(records: readonly TextRecord[], sourceType: string): readonly TextRecord[] {
  const at = records.findIndex(({ cells }) => isTableHeading(cells))
  const above = records.slice(0, Math.max(0, at))
  const quantity = records[at]?.cells.findIndex((cell) => headingKeyOf(cell) === 'quantity') ?? -1
  return sourceType !== 'table' && above.some(({ cells }) => isFigure(cells[quantity])) ? [] : above
}

function withoutHeadings(
  table: readonly TextRecord[],
  delimited: boolean,
  sourceType: string,
): readonly [columnsIn: () => Columns, note: string] {
  if (!delimited) {
    const note = 'Plain text retained by line. Enter unit and quantity manually; no values were inferred.'
    return [() => new Map([['description', 0]]), note]
  }
  if (['csv', 'tsv', 'table'].includes(sourceType))
    throw new Error('Use recognizable Description and Quantity column headings, or paste the table manually')
  const order = usualOrders.find(({ length }) => length === table[0]?.cells.length)
  if (!order) throw new Error('Paste 2–5 columns or add Description and Quantity headings')
  const note = 'Headerless table: verify the displayed column mapping before importing.'
  return [() => columnsInOrder(order, table), note]
}

/** Where no heading is known, the columns have their usual order, or only the first is sure. */
function columnsInOrder(order: readonly HeadingKey[], records: readonly TextRecord[]): Columns {
  const columns = new Map(order.map((key, column) => [key, column]))
  const textsIn = (column: number) => records.map(({ cells }) => cells[column]?.trim() ?? '')
  // Numbers of the lines, perhaps below a "No", or the quantities.
  if (
    textsIn(0)
      .slice(records.length > 1 ? 1 : 0)
      .every(isFigure)
  )
    return new Map()
  const quantities = textsIn(order.indexOf('quantity'))
  const units = textsIn(order.indexOf('unit'))
  // "Paper | 10 | 5500 | 55000" would be quoted at 55,000 each, and "Paper | 20 reams | 5500" is no order for 5,500.
  const hasUnits =
    !isFigure(units[quantities.findIndex(isFigure)]) && !units.some((text, at) => quantities[at] && saysHowMany(text))
  // In "Sugar, 50 kg, 1,200", the last comma is the price's own.
  const isCut = records.some(({ cells }) =>
    cells.some((cell, at) => /^\s+[1-9]\d{0,2}$/.test(cell) && /^\d{3}(?!\d)/.test(cells[at + 1] ?? '')),
  )
  const [first = ''] = quantities
  const isHeading = /^\D*\p{L}\D*$/u.test(first) && textsIn(order.length - 1).some(isFigure)
  if (isCut || (hasUnits && isHeading && !namesQuantity(first))) return new Map([['description', 0]])
  // The others are there, for a person to choose.
  if (!hasUnits) return new Map(headingKeys.map((key) => [key, key === 'description' ? 0 : undefined]))
  // Behind it, the price may be the line's sum.
  if (isHeading) columns.delete('unitPrice')
  return columns
}

/** For these, the headings' order of trust isn't enough. */
const choosers: Partial<Record<HeadingKey, typeof priceColumns>> = {
  description: describingColumns,
  quantity: quantityColumns,
  unitPrice: priceColumns,
}

function columnsUnder(headings: readonly string[], data: readonly (readonly string[])[], currency: string): Columns {
  const columns = new Map<HeadingKey, number | undefined>()
  for (const key of headingKeys) {
    const candidates = choosers[key]?.(headings, data, currency) ?? candidatesFor(key, headings)[0]
    const [column, other] = candidates ?? []
    if (other !== undefined) throw new Error(`Duplicate column heading: ${key}`)
    if (candidates?.length) columns.set(key, column)
  }
  return columns
}
