import type { SQLInputValue } from 'node:sqlite'
import { mappedTables } from '../../src/db/globalIds.ts'
import { PRODUCTS } from './day.ts'

export type Row = Readonly<Record<string, SQLInputValue>>

/** The rows that some requests of the application wrote, table by table. */
export type Written = ReadonlyMap<string, readonly Row[]>

/** What a copy is made of: in its SQL, `t` is the original row and `n.i` the copy's number. */
export interface Copying {
  readonly written: Written
  /** Each copy lies one day behind the one before. */
  readonly daily: boolean
  /** Where a row's number in a table goes. */
  moved(table: string, old: string): string
  /** The table to which a column refers. */
  parentOf(table: string, column: string): string | undefined
}

/** The table whose row is meant where one column names a type and the next a number. */
const tableOfType: Readonly<Record<string, string>> = {
  ...Object.fromEntries(mappedTables.map(([table, type]) => [type, table])),
  sale_void: 'sales',
  receivable: 'sales',
  receivable_payment: 'customer_credit_payments',
  payable: 'stock_receipts',
  payable_payment: 'supplier_credit_payments',
  shift_summary: 'shifts',
  business_day_closing: 'business_day_closings',
}

function movedByType({ written, moved }: Copying, typeColumn: string, old: string): string {
  const cases = Object.entries(tableOfType)
    .filter(([, table]) => written.get(table)?.[0]?.id !== undefined)
    .map(([type, table]) => `WHEN '${type}' THEN ${moved(table, old)}`)
  return `CAST(CASE t.${typeColumn} ${cases.join(' ')} ELSE ${old} END AS TEXT)`
}

/** Spread over its index as a new one would be, and yet the same wherever the original stood: a sale keeps its events. */
const otherUuid = (old: string) =>
  `substr(${old}, 1, 3) || printf('%05x', n.i * 648055 % 1048576) || substr(${old}, 9, 16) || substr(${old}, 31) ||
   substr(${old}, 25, 6)`

const dayOfCopy = (day: string) => `date(${day}, '+' || n.i || ' days')`

const isDated = (value: unknown) => /^\d{4}-\d\d-\d\d/.test(String(value))

/** The SQL of a column's value in a copy. */
export function copied(copying: Copying, table: string, column: string): string {
  const { written, daily, moved } = copying
  const old = `t."${column}"`
  const parent = column === 'id' ? table : copying.parentOf(table, column)
  if (parent && written.has(parent)) return moved(parent, old)
  if (parent === 'products') return `1 + (${old} + n.i * 104729) % ${PRODUCTS}`
  if (parent === 'categories' || parent === 'suppliers') return `1 + (${old} + n.i) % 40`
  if (daily && written.get(table)?.some((row) => isDated(row[column])))
    return `${dayOfCopy(`substr(${old}, 1, 10)`)} || substr(${old}, 11)`
  switch (column) {
    case 'local_id':
      return movedByType(copying, 'entity_type', old)
    case 'owner_id':
      return movedByType(copying, 'owner_type', old)
    case 'entity_id':
      return table === 'audit_logs' ? movedByType(copying, 'entity_type', old) : otherUuid(old)
    case 'global_id':
    case 'event_id':
      return otherUuid(old)
    case 'idempotency_key':
      return 'lower(hex(randomblob(18)))'
    case 'sale_number':
    case 'return_number':
    case 'receipt_number':
    case 'source_key':
    case 'sku':
    case 'barcode':
      return `${old} || '-' || n.i`
    case 'name':
      return table === 'products' ? `${old} || ' ' || n.i` : old
    case 'credit_customer_name':
    case 'receipt_customer_name':
      return `${old} || '-' || (n.i % 200)`
    default:
      return old
  }
}
