import { isRecord } from './input.ts'

/**
 * A long list of like records, laid out as one list of values for each member. Names and repeated values are written
 * once, so that a catalogue of 50,000 products crosses to the page in half the time.
 */
export interface Table {
  readonly count: number
  readonly members: readonly (readonly [name: string, values: Values])[]
}

type Values =
  | { readonly all: unknown }
  | { readonly each: readonly unknown[] }
  /** Each record holds a list of records; here they stand one behind the other. */
  | { readonly lengths: readonly number[]; readonly records: Table }

/** The table of a list, or nothing where its entries are not all records with the same members. */
export function tableOf(list: readonly unknown[]): Table | undefined {
  const [first] = list
  if (!isRecord(first)) return undefined
  const names = Object.keys(first)
  // A date has no members either, and becomes a text.
  if (names.length === 0) return undefined
  const columns = names.map((): unknown[] => new Array(list.length))
  if (!list.every((entry, row) => isRecord(entry) && spread(entry, names, columns, row))) return undefined
  return { count: list.length, members: names.map((name, place) => [name, valuesOf(columns[place] ?? [])]) }
}

/** Puts a record's values into their columns, and answers whether it has just these members. */
function spread(
  record: Readonly<Record<string, unknown>>,
  names: readonly string[],
  columns: readonly unknown[][],
  row: number,
): boolean {
  let place = 0
  for (const name in record) {
    const column = columns[place]
    const value = record[name]
    // JSON leaves out what is undefined; a list would have to say null.
    if (!column || name !== names[place] || value === undefined) return false
    column[row] = value
    place++
  }
  return place === names.length
}

function valuesOf(values: readonly unknown[]): Values {
  if (values.every((value) => Array.isArray(value))) {
    // As values.flat(), in a fraction of its time.
    const entries: unknown[] = []
    for (const list of values) for (const entry of list) entries.push(entry)
    const records = tableOf(entries)
    if (records) return { lengths: values.map((list) => list.length), records }
  }
  const [all] = values
  return values.every((value) => value === all) ? { all } : { each: values }
}

/** The list again. It runs in the page too, which gets only this function's own text. */
export function listOf({ count, members }: Table): unknown[] {
  // Not by assignment, which takes "__proto__" for something else than a name.
  const same = Object.fromEntries(members.map(([name, values]) => [name, 'all' in values ? values.all : null]))
  const own: [name: string, values: readonly unknown[]][] = []
  for (const [name, values] of members) {
    if ('each' in values) own.push([name, values.each])
    if (!('records' in values)) continue
    const records = listOf(values.records)
    let end = 0
    const lists = values.lengths.map((length) => {
      end += length
      return records.slice(end - length, end)
    })
    own.push([name, lists])
  }
  return Array.from({ length: count }, (_, place) => {
    // A copy that has all its members is made many times faster than a record that grows.
    const record = { ...same }
    for (const [name, values] of own) record[name] = values[place]
    return record
  })
}
