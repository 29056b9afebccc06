import { type Db, get } from '../db/sql.ts'
import { identity } from './outbox.ts'

/*
 * Desktops number their documents apart, each by its own row ids, so two of them often come to the same number. The
 * one that is here first keeps it.
 */

const numberColumns = {
  sales: 'sale_number',
  sale_returns: 'return_number',
  stock_receipts: 'receipt_number',
  // The other desktops' quotations. Those made here differ by their row ids.
  v2_quotation_snapshots: 'quote_number',
} as const

type NumberedTable = keyof typeof numberColumns

/** By which a number that two devices gave is told apart. */
export const endingOf = (globalId: string) => globalId.slice(0, 6)

/** A taken text with the beginning of a global id, and a count where that is taken too: "S-…-000002-4f9c1a-2". */
export function withFreeEnding(text: string, globalId: string, isTaken: (text: string) => boolean): string {
  const ended = `${text}-${endingOf(globalId)}`
  let free = ended
  for (let count = 2; isTaken(free); count++) free = `${ended}-${count}`
  return free
}

/** The number itself or, where it is taken, with the ending of the device that gave it: this one, if none is named. */
export function freeNumber(db: Db, table: NumberedTable, number: string, deviceId?: string): string {
  const isTaken = (text: string) =>
    get(db, `SELECT 1 FROM ${table} WHERE ${numberColumns[table]} = ?`, text) !== undefined
  return isTaken(number) ? withFreeEnding(number, deviceId ?? identity(db).deviceId, isTaken) : number
}
