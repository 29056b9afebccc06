import { type Db, update } from '../db/sql.ts'
import { freeNumber } from '../journal/numbers.ts'

const numbered = {
  sales: { letter: 'S', column: 'sale_number' },
  sale_returns: { letter: 'R', column: 'return_number' },
} as const

/** A number that a customer can quote: "S-20260819-000001". */
export function datedNumber(letter: string, day: string, id: number): string {
  return `${letter}-${day.replaceAll('-', '')}-${String(id).padStart(6, '0')}`
}

/** Gives a new sale or return its number, and answers it. */
export function giveNumber(db: Db, table: keyof typeof numbered, id: number, day: string): string {
  const { letter, column } = numbered[table]
  const number = freeNumber(db, table, datedNumber(letter, day, id))
  update(db, table, id, { [column]: number })
  return number
}
