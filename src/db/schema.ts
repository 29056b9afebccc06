import { all, type Db, value } from './sql.ts'

export function hasTable(db: Db, table: string): boolean {
  return value(db, "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", table) !== undefined
}

function columnsOf(db: Db, table: string): Set<string> {
  return new Set(all<{ name: string }>(db, 'SELECT name FROM pragma_table_info(?)', table).map((column) => column.name))
}

export function hasColumn(db: Db, table: string, column: string): boolean {
  return columnsOf(db, table).has(column)
}

/** Adds the columns that are missing, in order, and answers their names. A definition starts with the column's name. */
export function addColumns(db: Db, table: string, definitions: readonly string[]): Set<string> {
  const present = columnsOf(db, table)
  const added = new Set<string>()
  for (const definition of definitions) {
    const name = definition.slice(0, definition.indexOf(' '))
    if (present.has(name)) continue
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${definition}`)
    added.add(name)
  }
  return added
}

/**
 * Creates a trigger or replaces its older form. An unchanged one stays, so that an idle start writes nothing and
 * compiled statements stay valid. Answers whether it stood already.
 */
export function ensureTrigger(db: Db, name: string, definition: string): boolean {
  const sql = `CREATE TRIGGER ${name} ${definition}`
  if (value(db, "SELECT sql FROM sqlite_master WHERE type = 'trigger' AND name = ?", name) === sql) return true
  db.exec(`DROP TRIGGER IF EXISTS ${name}; ${sql}`)
  return false
}

/** Writes the two triggers that keep a table of facts as it was written; names ends where "_update" and "_delete" begin. */
export function immutable(db: Db, table: string, message: string, names = `${table}_no`): void {
  for (const change of ['UPDATE', 'DELETE']) {
    db.exec(
      `CREATE TRIGGER IF NOT EXISTS ${names}_${change.toLowerCase()} BEFORE ${change} ON ${table}
       BEGIN SELECT RAISE(ABORT, '${message.replaceAll("'", "''")}'); END`,
    )
  }
}

/**
 * Runs work, inside a transaction, without the triggers of these tables. They come back as they were stored, and in
 * their order, on which their firing depends; after a failure the rollback brings them back.
 */
export function withGuardsLifted(db: Db, tables: readonly string[], work: () => void): void {
  if (!db.isTransaction) throw new Error('Guards can be lifted only inside a transaction')
  const triggers = all<{ name: string; sql: string }>(
    db,
    `SELECT name, sql FROM sqlite_master
     WHERE type = 'trigger' AND tbl_name IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
    JSON.stringify(tables),
  )
  for (const { name } of triggers) db.exec(`DROP TRIGGER ${quotedName(name)}`)
  work()
  for (const { sql } of triggers) db.exec(sql)
}

/** For a name that was read from a database, which may have come from anywhere. */
export function quotedName(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}
