/** Which column of a list each field of its rows is read from: found by its heading, or chosen by a person. */
import { isSumRow } from './descriptions.ts'
import { countedIn } from './figures.ts'
import { type HeadingKey, headingKeys, namesQuantity } from './headings.ts'
import type { TenderImportRow } from './rows.ts'

/** None for a field that has no column, and undefined where it isn't sure or isn't wanted. */
export type Columns = ReadonlyMap<HeadingKey, number | undefined>

interface SourceList {
  /** Of every column. */
  readonly names: readonly string[]
  /** The columns that are sure where prices are wanted in this currency. */
  readonly find: (currency: string) => Columns
  readonly found: Columns
  /** By a person, who may also want none. */
  readonly chosen: Columns
  /** From which the rows were read. */
  readonly columns: Columns
  /** What is to be said whatever the columns. */
  readonly notes: readonly string[]
}

export interface TenderImportParse {
  readonly rows: readonly TenderImportRow[]
  readonly messages: readonly string[]
  readonly columns: readonly HeadingKey[]
  readonly list: SourceList
}

/** Before anything is read. */
export const nothingParsed: TenderImportParse = {
  rows: [],
  messages: [],
  columns: [],
  list: { names: [], find: () => new Map(), found: new Map(), chosen: new Map(), columns: new Map(), notes: [] },
}

const whenMissing: readonly (readonly [HeadingKey, string])[] = [
  ['description', 'No description column identified. Enter descriptions manually.'],
  ['quantity', 'No quantity column: enter quantities manually.'],
  ['unit', 'No unit column: enter units manually.'],
  ['unitPrice', 'No unit-price column: prices remain missing until supplied.'],
]

const whenUnsure: Partial<Record<HeadingKey, string>> = {
  quantity: 'Quantities not read: choose their column or enter them.',
  unitPrice: 'Unit prices not read: choose their column or enter them.',
}

/** Reads a field from another column, or from none. A field that had this column loses it. */
export function withColumn(
  { rows, list }: TenderImportParse,
  field: HeadingKey,
  column: number | undefined,
): TenderImportParse {
  const others = [...list.chosen].map(([key, own]) => [key, own === column ? undefined : own] as const)
  return readRows(rows, { ...list, chosen: new Map([...others, [field, column]]) })
}

/** In another currency, another column may hold the price. */
export function inCurrency(parsed: TenderImportParse, currency: string): TenderImportParse {
  const { rows, list } = parsed
  if (!rows.some(({ cells }) => cells)) return parsed
  const chosen = new Map([...list.chosen].filter(([key]) => key !== 'unitPrice'))
  return readRows(rows, { ...list, chosen, found: list.find(currency) })
}

/** Reads the fields that have another column than before. */
export function readRows(before: readonly TenderImportRow[], list: SourceList): TenderImportParse {
  const { found, chosen } = list
  const taken = [...chosen.values()]
  const columns = new Map(
    headingKeys.flatMap((key) => {
      const column = chosen.has(key) || taken.includes(found.get(key)) ? chosen.get(key) : found.get(key)
      return column === undefined ? [] : [[key, column]]
    }),
  )
  const isOther = (key: HeadingKey) => columns.get(key) !== list.columns.get(key)
  // A quantity may bring its unit.
  const pair: readonly HeadingKey[] = ['unit', 'quantity']
  const changed = headingKeys.filter((key) => (pair.includes(key) ? pair.some(isOther) : isOther(key)))
  const rows = before.map((row) => rowUnder(row, list, columns, changed))
  return { rows, messages: messagesFor(rows, list, columns), columns: [...columns.keys()], list: { ...list, columns } }
}

function rowUnder(
  row: TenderImportRow,
  { names, chosen }: SourceList,
  columns: Columns,
  changed: readonly HeadingKey[],
): TenderImportRow {
  const { cells, typed } = row
  if (!cells) return row
  const textOf = (key: HeadingKey) => {
    const text = cells[columns.get(key) ?? -1] ?? ''
    // A field of one line drops line breaks: "5" above "10" would read 510 there.
    return ['unit', 'quantity', 'unitPrice'].includes(key) ? text.trim().replace(/(?<!\s)\s*\n\s*/g, ' ') : text
  }
  const column = columns.get('quantity')
  const isQuantity = namesQuantity(names[column ?? -1] ?? '') || column === chosen.get('quantity')
  // "Total, 600 pcs" is nothing to order.
  const counted = isQuantity && !textOf('unit') && !isSumRow(cells) ? countedIn(textOf('quantity')) : {}
  const read = changed.filter((key) => !typed?.[key]?.trim())
  const claimed = [...columns.values()]
  return {
    ...row,
    ...Object.fromEntries(read.map((key) => [key, counted[key] ?? textOf(key)])),
    ...(changed.includes('unitPrice') && { leftOutPrice: '' }),
    extraColumns: cells.flatMap((value, column) =>
      claimed.includes(column) ? [] : [{ heading: names[column] ?? '', value }],
    ),
  }
}

function messagesFor(rows: readonly TenderImportRow[], { notes, found }: SourceList, columns: Columns): string[] {
  const extra = [...new Set(rows.flatMap((row) => row.extraColumns.map(({ heading }) => heading)))]
  const repeated = repeatsAmong(rows).map((row) => row.sourceRow)
  return [
    ...notes,
    ...whenMissing.flatMap(([key, missing]) =>
      columns.has(key) || rows.every((row) => row[key]) ? [] : (found.has(key) && whenUnsure[key]) || missing,
    ),
    ...(extra.length > 0 ? [`Additional columns preserved for review: ${extra.join(', ')}`] : []),
    ...(repeated.length > 0
      ? [`Repeated requirements retained at source rows ${repeated.join(', ')}. Review legitimate repeats.`]
      : []),
  ]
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
