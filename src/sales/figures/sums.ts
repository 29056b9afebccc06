import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { type Db, get, type SqlValue } from '../../db/sql.ts'

/* What the figures of a period are written with. */

/** The sales that count in a period, read under the name `s`. */
export const soldOn = (range: DayRange) => `s.status = 'completed' AND ${onLocalDays('s.created_at', range)}`

/** Each name with the sum of its SQL text over the rows; no rows sum to 0. A text of '1' counts them. */
export function sums<Name extends string>(
  db: Db,
  terms: Readonly<Record<Name, string>>,
  rows: string,
  ...args: SqlValue[]
): Record<Name, number> {
  const columns = Object.entries(terms).map(([name, term]) => `COALESCE(SUM(${term}), 0) AS ${name}`)
  return get(db, `SELECT ${columns.join(', ')} FROM ${rows}`, ...args) as Record<Name, number>
}

/** A money row keeps the name that its method had on that day; the oldest rows have only the code. */
export const labelOf = (method: string) => `COALESCE(NULLIF(${method}_label, ''), ${method})`
