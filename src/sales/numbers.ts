import { type Db, update } from '../db/sql.ts'

const numbered = {
  sales: { letter: 'S', column: 'sale_number' },
  sale_returns: { letter: 'R', column: 'return_number' },
} as const

/** Gives a new sale or return the number that its customer can quote, "S-20260819-000001", and answers it. */
export function giveNumber(db: Db, table: keyof typeof numbered, id: number, day: string): string {
  const { letter, column } = numbered[table]
  const number = `${letter}-${day.replaceAll('-', '')}-${String(id).padStart(6, '0')}`
  update(db, table, id, { [column]: number })
  return number
}
