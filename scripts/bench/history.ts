import { DatabaseSync } from 'node:sqlite'
import { registerSqlFunctions } from '../../src/db/functions.ts'
import { type Copying, copied, type Row, type Written } from './copies.ts'

/** The query that makes one table's copies. */
type UseCopies = (table: string, names: string, copies: string) => void

/**
 * Makes a long history of a few real requests: what they wrote is copied with other ids, so the history always looks as
 * the present code writes it. For workspaces that nobody needs afterwards.
 */
export class History {
  readonly #db: DatabaseSync

  constructor(file: string) {
    // A defensive connection always keeps a journal.
    this.#db = new DatabaseSync(file, { defensive: false, timeout: 5000 })
    registerSqlFunctions(this.#db)
  }

  /** The rows that the work adds. */
  async writtenBy(work: () => Promise<unknown>): Promise<Written> {
    const ends = this.#ends()
    await work()
    const written = [...ends].map(([table, last]) => {
      const rows = this.#db.prepare(`SELECT * FROM "${table}" WHERE rowid > ? ORDER BY rowid`).all(last) as Row[]
      return [table, rows] as const
    })
    return new Map(written.filter(([, rows]) => rows.length > 0))
  }

  /** Takes triggers, or also indexes, off while the work runs. */
  without(types: readonly ('trigger' | 'index')[], work: () => void): void {
    const made = this.#db
      .prepare('SELECT type, name, sql FROM sqlite_master WHERE sql IS NOT NULL')
      .all()
      .filter(({ type }) => types.some((one) => one === type))
    for (const { type, name } of made) this.#db.exec(`DROP ${type} "${name}"`)
    work()
    for (const { sql } of made) this.#db.exec(String(sql))
  }

  /**
   * This connection alone goes on without triggers: it reads the schema while their rows are away, and has no reason to
   * read it again. To drop them would take them from the application too.
   */
  forgetTriggers(): void {
    this.#db.exec(`PRAGMA writable_schema = ON; BEGIN; DELETE FROM sqlite_master WHERE type = 'trigger';
      PRAGMA writable_schema = RESET; SELECT 1 FROM sales LIMIT 1; ROLLBACK`)
  }

  /** Writes the rows so many times more, as one does who fills a database by the million. */
  repeat(written: Written, times: number, { daily = false } = {}): void {
    const db = this.#db
    db.exec(`PRAGMA foreign_keys = OFF; PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF;
      PRAGMA locking_mode = EXCLUSIVE; PRAGMA cache_size = -4000000; PRAGMA threads = 4; BEGIN`)
    this.#copy({ written, daily }, 1, times, (table, names, copies) => {
      db.exec(`INSERT INTO "${table}" (${names}) ${copies}`)
    })
    db.exec(`REPLACE INTO v2_sync_unsent (event_type, events)
      SELECT event_type, COUNT(*) FROM v2_sync_outbox WHERE status = 'pending' GROUP BY event_type; COMMIT`)
  }

  /**
   * How long the database alone takes to write a sale's rows once more, in milliseconds: with the application's own
   * settings and indexes, but no trigger. Each time needs a number of its own.
   */
  timeBareWrite(written: Written, number: number): number {
    const db = this.#db
    db.exec(`PRAGMA foreign_keys = OFF; PRAGMA synchronous = FULL; PRAGMA wal_autocheckpoint = 2000;
      PRAGMA cache_size = -32768`)
    const stock = db.prepare(
      'UPDATE products SET stock_quantity = ROUND(stock_quantity - ?, 6), updated_at = ? WHERE id = ?',
    )
    const writes: (() => void)[] = []
    this.#copy({ written, daily: false }, number, 1, (table, names, copies) => {
      const insert = db.prepare(`INSERT INTO "${table}" (${names}) VALUES (${names.replace(/"\w+"/g, '?')})`)
      for (const row of db.prepare(copies).all() as Row[]) {
        const values = Object.values(row)
        writes.push(() => insert.run(...values))
        if (table === 'inventory_movements')
          writes.push(() => stock.run(1, row.created_at ?? null, row.product_id ?? null))
      }
    })
    const changes = () => Number(db.prepare('SELECT total_changes() AS rows').get()?.rows)
    const before = changes()
    const start = performance.now()
    db.exec('BEGIN')
    for (const write of writes) write()
    db.exec('COMMIT')
    const taken = performance.now() - start
    if (changes() - before !== writes.length) throw new Error('A trigger wrote too')
    return taken
  }

  close(): void {
    this.#db.close()
  }

  /** Where every table ends now. */
  #ends(): ReadonlyMap<string, number> {
    const tables = this.#db.prepare(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name <> 'v2_sync_unsent'",
    )
    const last = (table: unknown) =>
      Number(this.#db.prepare(`SELECT COALESCE(MAX(rowid), 0) AS last FROM "${table}"`).get()?.last)
    return new Map(tables.all().map(({ name }) => [String(name), last(name)]))
  }

  /** Makes so many copies, the first being number `from`. */
  #copy({ written, daily }: Pick<Copying, 'written' | 'daily'>, from: number, count: number, use: UseCopies): void {
    const db = this.#db
    const ends = this.#ends()
    const parent = db.prepare('SELECT "table" AS name FROM pragma_foreign_key_list(?) WHERE "from" = ?')
    const copying: Copying = {
      written,
      daily,
      parentOf: (table, column) => parent.get(table, column)?.name as string | undefined,
      moved(table, old) {
        const rows = written.get(table) ?? []
        const offset = (ends.get(table) ?? 0) + 1 - Number(rows[0]?.id)
        return `CAST(${old} AS INTEGER) + ${offset} + (n.i - ${from}) * ${rows.length}`
      },
    }
    for (const [table, rows] of written) {
      const columns = Object.keys(rows[0] ?? {})
      db.exec(`CREATE TEMP TABLE pattern AS SELECT * FROM "${table}" LIMIT 0`)
      const insert = db.prepare(`INSERT INTO pattern VALUES (${columns.map(() => '?').join(', ')})`)
      for (const row of rows) insert.run(...columns.map((column) => row[column] ?? null))
      const values = columns.map((column) => `${copied(copying, table, column)} AS "${column}"`)
      use(
        table,
        columns.map((column) => `"${column}"`).join(', '),
        `WITH RECURSIVE n(i) AS (SELECT ${from} UNION ALL SELECT i + 1 FROM n WHERE i + 1 < ${from + count})
         SELECT ${values.join(', ')} FROM n CROSS JOIN pattern t`,
      )
      db.exec('DROP TABLE pattern')
    }
  }
}
