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
  if (!list.every((entry) => isRecord(entry) && hasJust(entry, names))) return undefined
  const records = list as readonly Record<string, unknown>[]
  return {
    count: records.length,
    members: names.map((name) => [name, valuesOf(records.map((record) => record[name]))]),
  }
}

function hasJust(record: Readonly<Record<string, unknown>>, names: readonly string[]): boolean {
  let place = 0
  for (const name in record) {
    // JSON leaves out what is undefined; a list would have to say null.
    if (name !== names[place] || record[name] === undefined) return false
    place++
  }
  return place === names.length
}

function valuesOf(values: readonly unknown[]): Values {
  if (values.every((value) => Array.isArray(value))) {
    const records = tableOf(values.flat())
    if (records) return { lengths: values.map((list) => list.length), records }
  }
  const [all] = values
  return values.every((value) => value === all) ? { all } : { each: values }
}
