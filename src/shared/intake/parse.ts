/** From a pasted or read table to rows for review. Nothing is guessed: what is missing or unknown is said. */

import { describingColumns } from './descriptions.ts'
import { refuseLongText } from './files.ts'
import {
  candidatesFor,
  type HeadingKey,
  headingKeys,
  isHeadingRow,
  isTableHeading,
  namesQuantity,
  quantityColumns,
  withoutCurrency,
} from './headings.ts'
import { priceColumns } from './prices.ts'
import { readQuoted, recordsOf, type TextRecord } from './records.ts'
import { MOST_REQUIREMENTS, type RowSource, type TenderImportRow } from './rows.ts'

export interface TenderImportParse {
  readonly rows: TenderImportRow[]
  readonly messages: string[]
  readonly columns: HeadingKey[]
}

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

/** How a text is to be read: the column of each field, and the headings if it has any. */
interface Layout {
  readonly columns: ReadonlyMap<HeadingKey, number>
  readonly headings?: readonly string[]
  readonly message?: string
}

const usualOrders: readonly (readonly HeadingKey[])[] = [
  ['description', 'quantity'],
  ['description', 'unit', 'quantity'],
  ['description', 'unit', 'quantity', 'unitPrice'],
  ['description', 'specification', 'unit', 'quantity', 'unitPrice'],
]

const whenMissing: readonly (readonly [HeadingKey, string])[] = [
  ['description', 'No description column identified. Enter descriptions manually.'],
  ['quantity', 'No quantity column: enter quantities manually.'],
  ['unit', 'No unit column: enter units manually.'],
  ['unitPrice', 'No unit-price column: prices remain missing until supplied.'],
]

/**
 * `sourceType` is "paste" or the extension of a text file. Prices may be headed by the `currency` of what the rows are
 * for; in any other they are none.
 */
export function parseTenderImportTextV24(source: string, sourceType = 'paste', currency = ''): TenderImportParse {
  const { records, delimited } = recordsOf(readable(source), sourceType)
  return parse(records, delimited, sourceType, currency, ({ line }) => ({ sourceRow: line }))
}

/** Its rows are numbered as in the document, where the reviewer will look them up. */
export function parseExtractedTable(table: ExtractedTable, currency = ''): TenderImportParse {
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
  // Lists often have a title above their table. Outside a document, a first line of several cells may hold goods.
  const mayHaveTitle = sourceType === 'table' || records[0]?.cells.filter((cell) => cell.trim()).length === 1
  const heading = mayHaveTitle ? records.findIndex(({ cells }) => isTableHeading(withoutCurrency(cells, currency))) : 0
  const above = records.slice(0, Math.max(0, heading)).map((record) => sourceOf(record).sourceRow)
  const table = records.slice(above.length)
  const layout = layoutOf(table, delimited, sourceType, currency)
  const data = layout.headings ? table.slice(1) : table
  if (data.length === 0) throw new Error('No requirement rows found')
  if (data.length > MOST_REQUIREMENTS) throw new Error('Import at most 500 requested items at a time')
  const rows = data.map((record) => rowOf(record.cells, layout, sourceOf(record)))
  const titles = above.length > 0 ? [`Text above the column headings left out: source rows ${above.join(', ')}.`] : []
  return { rows, messages: [...titles, ...messagesFor(rows, layout)], columns: [...layout.columns.keys()] }
}

function layoutOf(records: readonly TextRecord[], delimited: boolean, sourceType: string, currency: string): Layout {
  const [first = [], ...data] = records.map(({ cells }) => cells)
  const headings = withoutCurrency(first, currency)
  const isFile = ['csv', 'tsv', 'table'].includes(sourceType)
  const order = isFile ? undefined : usualOrders.find(({ length }) => length === first.length)
  if (isHeadingRow(headings)) return { columns: columnsUnder(headings, data), headings: first }
  if (!delimited) {
    const message = 'Plain text retained by line. Enter unit and quantity manually; no values were inferred.'
    return { columns: new Map([['description', 0]]), message }
  }
  if (isFile) throw new Error('Use recognizable Description and Quantity column headings, or paste the table manually')
  if (!order) throw new Error('Paste 2–5 columns or add Description and Quantity headings')
  const message = 'Headerless table: verify the displayed column mapping before importing.'
  return { columns: columnsInOrder(order, records), message }
}

/** Where no heading is known, the columns have their usual order, or only the first is sure. */
function columnsInOrder(order: readonly HeadingKey[], records: readonly TextRecord[]): Layout['columns'] {
  const columns = new Map(order.map((key, column) => [key, column]))
  const textsIn = (column: number) => records.map(({ cells }) => cells[column]?.trim() ?? '')
  const isFigure = (text = '') => /^\d[\d\s.,]*$/.test(text)
  const quantities = textsIn(order.indexOf('quantity'))
  // "Paper | 10 | 5500 | 55000" would be quoted at 55,000 each.
  const hasUnits = !isFigure(textsIn(order.indexOf('unit'))[quantities.findIndex(isFigure)])
  const [first = ''] = quantities
  const isHeading = /^\D*\p{L}\D*$/u.test(first) && textsIn(order.length - 1).some(isFigure)
  if (!hasUnits || (isHeading && !namesQuantity(first))) return new Map([['description', 0]])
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

function columnsUnder(headings: readonly string[], data: readonly (readonly string[])[]): Layout['columns'] {
  const columns = new Map<HeadingKey, number>()
  for (const key of headingKeys) {
    const candidates = choosers[key]?.(headings, data) ?? candidatesFor(key, headings)[0]
    const [column, other] = candidates ?? []
    if (other !== undefined) throw new Error(`Duplicate column heading: ${key}`)
    if (column !== undefined) columns.set(key, column)
  }
  return columns
}

function rowOf(cells: readonly string[], { columns, headings }: Layout, source: RowSource): TenderImportRow {
  const cell = (key: HeadingKey) => cells[columns.get(key) ?? -1] ?? ''
  // A field of one line drops line breaks: "5" above "10" would read 510 there.
  const inOneLine = (key: HeadingKey) =>
    cell(key)
      .trim()
      .replace(/\s*\n\s*/g, ' ')
  const claimed = [...columns.values()]
  return {
    ...source,
    description: cell('description'),
    specification: cell('specification'),
    unit: inOneLine('unit'),
    quantity: inOneLine('quantity'),
    unitPrice: inOneLine('unitPrice'),
    sku: cell('sku'),
    extraColumns: cells.flatMap((value, column) =>
      claimed.includes(column) ? [] : [{ heading: headings?.[column] || `Column ${column + 1}`, value }],
    ),
    fulfilmentMode: 'physical',
  }
}

function messagesFor(rows: readonly TenderImportRow[], { columns, message }: Layout): string[] {
  const extra = [...new Set(rows.flatMap((row) => row.extraColumns.map(({ heading }) => heading)))]
  const repeated = repeatsAmong(rows).map((row) => row.sourceRow)
  return [
    message,
    ...whenMissing.map(([key, missing]) => !columns.has(key) && missing),
    extra.length > 0 && `Additional columns preserved for review: ${extra.join(', ')}`,
    repeated.length > 0 &&
      `Repeated requirements retained at source rows ${repeated.join(', ')}. Review legitimate repeats.`,
  ].filter((text) => typeof text === 'string')
}

function repeatsAmong(rows: readonly TenderImportRow[]): TenderImportRow[] {
  const seen = new Set<string>()
  return rows.filter(({ description, specification, unit, quantity, unitPrice }) => {
    const texts = JSON.stringify([description, specification, unit, quantity, unitPrice])
    const isRepeat = seen.has(texts)
    seen.add(texts)
    return isRepeat
  })
}
