import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { registerSqlFunctions } from '../src/db/functions.ts'
import { mappedTables } from '../src/db/globalIds.ts'

type Row = Readonly<Record<string, SQLInputValue>>

const THREE_YEARS = 3 * 365 * 24 * 60 * 60

/** The rows that one request of the application wrote, table by table. */
export type Written = ReadonlyMap<string, readonly Row[]>

/**
 * Makes a long history of a few real requests: what they wrote is copied with other ids, so the history always looks as
 * the present code writes it. For workspaces that nobody needs afterwards.
 */
export class History {
  readonly #db: DatabaseSync
  readonly #products: number
  /** How many copies are being made: their dates spread over three years. */
  #copies = 1

  /** The copies of a sale sell any of so many products. */
  constructor(file: string, products: number) {
    // A defensive connection always keeps a journal.
    this.#db = new DatabaseSync(file, { defensive: false })
    this.#products = products
    registerSqlFunctions(this.#db)
  }

  /** Where every table ends now. */
  ends(): ReadonlyMap<string, number> {
    const tables = this.#db.prepare(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name <> 'v2_sync_unsent'",
    )
    const last = (table: unknown) =>
      Number(this.#db.prepare(`SELECT COALESCE(MAX(rowid), 0) AS last FROM "${table}"`).get()?.last)
    return new Map(tables.all().map(({ name }) => [String(name), last(name)]))
  }

  writtenSince(ends: ReadonlyMap<string, number>): Written {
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

  /** Writes the rows so many times more, as one does who fills a database by the million. */
  repeat(written: Written, times: number): void {
    const db = this.#db
    this.#copies = times
    db.exec(`PRAGMA foreign_keys = OFF; PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF;
      PRAGMA locking_mode = EXCLUSIVE; PRAGMA cache_size = -4000000;`)
    const most = 100_000
    for (let made = 0; made < times; made += most) {
      db.exec('BEGIN')
      this.#copy(written, made + 1, Math.min(most, times - made), (table, names, copies) => {
        db.exec(`INSERT INTO "${table}" (${names}) ${copies}`)
      })
      db.exec('COMMIT')
    }
    db.exec(`REPLACE INTO v2_sync_unsent (event_type, events)
      SELECT event_type, COUNT(*) FROM v2_sync_outbox WHERE status = 'pending' GROUP BY event_type`)
  }

  /** How long the database alone takes to write the rows once more, each time, in milliseconds. */
  timeBareWrites(written: Written, times: number): number[] {
    const db = this.#db
    this.#copies = times
    db.exec(`PRAGMA foreign_keys = OFF; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL`)
    const stock = db.prepare(
      'UPDATE products SET stock_quantity = ROUND(stock_quantity - ?, 6), updated_at = ? WHERE id = ?',
    )
    return Array.from({ length: times }, (_, time) => {
      const inserts: (() => void)[] = []
      this.#copy(written, time + 1, 1, (table, names, copies) => {
        const rows = db.prepare(copies).all() as Row[]
        const insert = db.prepare(`INSERT INTO "${table}" (${names}) VALUES (${names.replace(/"\w+"/g, '?')})`)
        for (const row of rows) {
          const values = Object.values(row)
          inserts.push(() => insert.run(...values))
          if (table === 'inventory_movements')
            inserts.push(() => stock.run(1, row.created_at ?? null, row.product_id ?? null))
        }
      })
      const start = performance.now()
      db.exec('BEGIN')
      for (const insert of inserts) insert()
      db.exec('COMMIT')
      return performance.now() - start
    })
  }

  close(): void {
    this.#db.close()
  }

  /** Gives for each table the query that makes its copies, the first being number `from`. */
  #copy(
    written: Written,
    from: number,
    count: number,
    use: (table: string, names: string, copies: string) => void,
  ): void {
    const db = this.#db
    const ends = this.ends()
    const moved: Move = (table, old) => {
      const rows = written.get(table)
      if (!rows) return old
      const offset = (ends.get(table) ?? 0) + 1 - Number(rows[0]?.id)
      return `CAST(${old} AS INTEGER) + ${offset} + (n.i - ${from}) * ${rows.length}`
    }
    for (const [table, rows] of written) {
      const columns = Object.keys(rows[0] ?? {})
      db.exec(`CREATE TEMP TABLE pattern AS SELECT * FROM "${table}" LIMIT 0`)
      const insert = db.prepare(`INSERT INTO pattern VALUES (${columns.map(() => '?').join(', ')})`)
      for (const row of rows) insert.run(...columns.map((column) => row[column] ?? null))
      const values = columns.map((column) => `${this.#copied(table, column, written, moved)} AS "${column}"`)
      use(
        table,
        columns.map((column) => `"${column}"`).join(', '),
        `WITH RECURSIVE n(i) AS (SELECT ${from} UNION ALL SELECT i + 1 FROM n WHERE i + 1 < ${from + count})
         SELECT ${values.join(', ')} FROM n CROSS JOIN pattern t`,
      )
      db.exec('DROP TABLE pattern')
    }
  }

  /** The SQL text of a column's value in copy number n.i of the pattern's row t. */
  #copied(table: string, column: string, written: Written, moved: Move): string {
    const old = `t."${column}"`
    const byType = (type: string, tables: readonly (readonly [string, string])[]) => {
      const cases = tables
        .filter(([, of]) => written.has(of))
        .map(([name, of]) => `WHEN '${name}' THEN ${moved(of, old)}`)
      return `CAST(CASE t.${type} ${cases.join(' ')} ELSE ${old} END AS TEXT)`
    }
    switch (column) {
      case 'id':
        return moved(table, old)
      case 'sale_id':
        return moved('sales', old)
      case 'sale_item_id':
        return moved('sale_items', old)
      case 'product_id':
        return written.has('products')
          ? moved('products', old)
          : `1 + (${old} * 7919 + n.i * 104729) % ${this.#products}`
      case 'local_id':
        return byType(
          'entity_type',
          mappedTables.map(([of, type]) => [type, of] as const),
        )
      case 'owner_id':
        return byType('owner_type', [
          ['sale', 'sales'],
          ['sale_item', 'sale_items'],
        ])
      case 'entity_id':
        return table === 'audit_logs'
          ? byType('entity_type', [
              ['sale', 'sales'],
              ['product', 'products'],
            ])
          : randomId
      case 'global_id':
      case 'event_id':
      case 'idempotency_key':
        return randomId
      case 'sale_number':
      case 'source_key':
      case 'sku':
      case 'barcode':
        return `${old} || '-' || hex(randomblob(8))`
      case 'name':
        return table === 'products' ? `${old} || ' ' || n.i` : old
      case 'category_id':
        return '1 + n.i % 40'
      case 'created_at':
        return `strftime('%Y-%m-%d %H:%M:%S', unixepoch(${old}) - (${this.#copies} - n.i) * ${THREE_YEARS / this.#copies}, 'unixepoch')`
      default:
        return old
    }
  }
}

/** Where a row's number in a table goes in the copies. */
type Move = (table: string, old: string) => string

/** As long and as random as the ids that it stands for. */
const randomId = 'lower(hex(randomblob(18)))'
