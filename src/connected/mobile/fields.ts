/** The forms in which a stored value reaches a phone. A field is its SQL and what is made of the value. */
import { now } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import { all, type Db, type SqlValue } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import { globalId as storedGlobalId } from '../../journal/capture.ts'

interface Field {
  readonly sql: string
  readonly read: (stored: unknown, db: Db) => unknown
}

export const form = (read: Field['read']) => (sql: string) => ({ sql, read })

export const textOrNone = (stored: unknown) => asText(stored).trim() || null

export const text = form(asText)
export const optional = form(textOrNone)
export const flag = form((stored) => asNumber(stored) !== 0)
export const whole = form((stored) => Math.trunc(asNumber(stored)) || 0)
export const number = form((stored) => asNumber(stored) || 0)
export const time = form((stored) => stored ?? now().toISOString())

/** The text of a column, or that of the second SQL text where it is empty. */
export const textOr = (sql: string, otherwise: string) => text(`COALESCE(NULLIF(${sql}, ''), ${otherwise})`)

/** A row without a global id comes with its own number, and gets one. */
export const globalId = (type: string, id: string): Field => ({
  sql: `COALESCE(${storedGlobalId(type, id)}, ${id})`,
  read: (stored, db) => (typeof stored === 'number' ? ensureEntityGlobalIdV24(db, type, stored) : stored),
})

/** One record a row, its members in the order of the fields. `source` is all that follows FROM. */
export function records<Name extends string>(
  db: Db,
  source: string,
  fields: Record<Name, Field>,
  ...args: SqlValue[]
): Record<Name, unknown>[] {
  const named = Object.entries<Field>(fields)
  const columns = named.map(([name, { sql }]) => `${sql} AS "${name}"`)
  const rows = all(db, `SELECT ${columns.join(', ')} FROM ${source}`, ...args)
  for (const row of rows) for (const [name, { read }] of named) row[name] = read(row[name], db)
  return rows as Record<Name, unknown>[]
}
