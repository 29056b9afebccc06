import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'

export type Db = DatabaseSync
export type SqlValue = string | number | bigint | boolean | null | undefined | Uint8Array

/** Statements stay compiled per connection: a sale runs the same fifty again and again. */
const compiled = new WeakMap<Db, Map<string, StatementSync>>()
const MOST_COMPILED = 600
const LARGEST = Number.MAX_SAFE_INTEGER

function statement(db: Db, sql: string): StatementSync {
  let known = compiled.get(db)
  if (!known) {
    known = new Map()
    compiled.set(db, known)
  }
  let found = known.get(sql)
  if (!found) {
    if (known.size >= MOST_COMPILED) known.clear()
    found = db.prepare(sql)
    known.set(sql, found)
  }
  return found
}

/**
 * The driver binds 42 as a real, which a text column would keep as "42.0": whole numbers go in as BigInt. And it would
 * store a number beyond 2^53, but never read that row again.
 */
function bound(value: SqlValue): SQLInputValue {
  if (value === undefined) return null
  if (typeof value === 'boolean') return value ? 1n : 0n
  if ((typeof value === 'number' || typeof value === 'bigint') && (value > LARGEST || value < -LARGEST))
    throw new Error('Amount is too large')
  if (typeof value === 'number' && Number.isSafeInteger(value)) return BigInt(value)
  return value
}

export function all<Row = Record<string, unknown>>(db: Db, sql: string, ...args: SqlValue[]): Row[] {
  return statement(db, sql).all(...args.map(bound)) as Row[]
}

/**
 * As `all`, for rows by the ten thousand. The driver's own records are slow to make and slower to copy; these are plain
 * ones of one shape.
 */
export function allOfMany<Row>(db: Db, sql: string, ...args: SqlValue[]): Row[] {
  const query = statement(db, sql)
  const names = query.columns().map(({ name }) => name)
  // Parsed, because the engine turns a record that grows beyond some sixteen members into a slow dictionary.
  const blank: Record<string, unknown> = JSON.parse(`{${names.map((name) => `${JSON.stringify(name)}:null`).join()}}`)
  query.setReturnArrays(true)
  try {
    return (query.all(...args.map(bound)) as unknown as unknown[][]).map((values) => {
      const row = { ...blank }
      let place = 0
      for (const name in row) row[name] = values[place++]
      return row as Row
    })
  } finally {
    query.setReturnArrays(false)
  }
}

export function get<Row = Record<string, unknown>>(db: Db, sql: string, ...args: SqlValue[]): Row | undefined {
  return statement(db, sql).get(...args.map(bound)) as Row | undefined
}

/** The first column of the first row. */
export function value<Value = unknown>(db: Db, sql: string, ...args: SqlValue[]): Value | undefined {
  const row = get<Record<string, Value>>(db, sql, ...args)
  if (!row) return undefined
  for (const column in row) return row[column]
  return undefined
}

export function run(db: Db, sql: string, ...args: SqlValue[]): { id: number; changes: number } {
  const result = statement(db, sql).run(...args.map(bound))
  return { id: Number(result.lastInsertRowid), changes: Number(result.changes) }
}

/**
 * Adds one row, each value beside the name of its column, and answers its id. The names become SQL, so they are written
 * out in the source; what comes from outside doesn't compile here before it was read.
 */
export function insert(db: Db, table: string, row: Readonly<Record<string, SqlValue>>): number {
  const columns = Object.keys(row)
  const marks = columns.map(() => '?').join(', ')
  return run(db, `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${marks})`, ...Object.values(row)).id
}

/** Changes columns of the row with the id, written as for insert, and answers whether there is such a row. */
export function update(db: Db, table: string, id: SqlValue, changes: Readonly<Record<string, SqlValue>>): boolean {
  const assignments = Object.keys(changes).map((column) => `${column} = ?`)
  return (
    run(db, `UPDATE ${table} SET ${assignments.join(', ')} WHERE id = ?`, ...Object.values(changes), id).changes > 0
  )
}

/**
 * For a table of one row, with the id 1, which is made at need. What stands there already is not written again, so
 * work that repeats every few seconds leaves the disk alone. Answers whether anything changed.
 */
export function changeOnlyRow(db: Db, table: string, changes: Readonly<Record<string, SqlValue>>): boolean {
  const stored = get(db, `SELECT ${Object.keys(changes).join(', ')} FROM ${table} WHERE id = 1`)
  if (!stored) return insert(db, table, { id: 1, ...changes }) > 0
  return Object.entries(changes).some(([column, next]) => stored[column] !== next) && update(db, table, 1, changes)
}

/**
 * Runs the work in one transaction; inside another one as a savepoint. Synchronous only: gather first, then write.
 * After some errors (a full disk, say) SQLite has already rolled everything back: then the error simply goes on.
 */
export function tx<Result>(db: Db, work: () => Result): Result {
  const nested = db.isTransaction
  // Takes its turn at once. One that begins by reading is refused when another copy of the application wrote meanwhile.
  db.exec(nested ? 'SAVEPOINT nested' : 'BEGIN IMMEDIATE')
  let result: Result
  try {
    result = work()
    if (result instanceof Promise) throw new Error('A transaction cannot wait')
    db.exec(nested ? 'RELEASE nested' : 'COMMIT')
  } catch (error) {
    if (db.isTransaction) db.exec(nested ? 'ROLLBACK TO nested; RELEASE nested' : 'ROLLBACK')
    throw error
  }
  return result
}

const errorCode = (error: unknown) => (error as { errcode?: number } | null)?.errcode ?? 0

const SQLITE_BUSY = 5
const SQLITE_IOERR = 10
const SQLITE_FULL = 13

/** Whether the disk or another program stood in the way, and not what was to be written. It may pass. */
export const isDiskFailure = (error: unknown) =>
  [SQLITE_BUSY, SQLITE_IOERR, SQLITE_FULL].includes(errorCode(error) & 0xff)

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

/** Whether SQLite stumbled over the file itself: a page is broken, or it is no database at all. */
export const isDamage = (error: unknown) => [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errorCode(error) & 0xff)

/** Whether somebody else holds the database. */
export const isInUse = (error: unknown) => (errorCode(error) & 0xff) === SQLITE_BUSY

const SQLITE_CONSTRAINT_PRIMARYKEY = 1555
const SQLITE_CONSTRAINT_UNIQUE = 2067

/** Runs a change and answers a name or code that is already taken with the editor's own message. */
export function unlessTaken<Result>(message: string, change: () => Result): Result {
  try {
    return change()
  } catch (error) {
    const code = errorCode(error)
    throw code === SQLITE_CONSTRAINT_UNIQUE || code === SQLITE_CONSTRAINT_PRIMARYKEY ? new Error(message) : error
  }
}
