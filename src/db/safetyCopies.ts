import { existsSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { writeWhole } from './files.ts'
import { hasColumn, hasTable } from './schema.ts'
import { all, type Db, get, run, value } from './sql.ts'

/** True when every page and index of the database is sound. */
export function isIntact(db: Db): boolean {
  const answers = all<{ integrity_check: string }>(db, 'PRAGMA integrity_check')
  return answers.length === 1 && answers[0]?.integrity_check === 'ok'
}

/**
 * Copies a database, its write-ahead log included, to a file that exists only once it is complete and sound: a copy is
 * its own marker, so a half-written one must never count as taken.
 */
function copyDatabase(db: Db, target: string): void {
  writeWhole(target, (temporary) => {
    run(db, 'VACUUM INTO ?', temporary)
    const copy = new DatabaseSync(temporary, { readOnly: true })
    try {
      if (!isIntact(copy)) throw new Error('Pre-upgrade safety backup failed SQLite integrity check')
    } finally {
      copy.close()
    }
  })
}

const lacks = (table: string, column: string) => (db: Db) => !hasColumn(db, table, column)
const lacksTable = (table: string) => (db: Db) => !hasTable(db, table)
const any =
  (...probes: ((db: Db) => boolean)[]) =>
  (db: Db) =>
    probes.some((probe) => probe(db))

const isPopulated = (db: Db) =>
  hasTable(db, 'users') && hasTable(db, 'business_identity') && get(db, 'SELECT 1 FROM users LIMIT 1') !== undefined

/** Taken once each, before the first start of a version that changes much, in this order. */
const beforeOpening: readonly (readonly [suffix: string, due: (db: Db) => boolean])[] = [
  ['.before-orvanta-stabilization-v24.db', isPopulated],
  [
    '.before-1.9.1.db',
    any(
      lacks('products', 'menu_production_mode'),
      lacks('online_services', 'transaction_email_enabled'),
      lacksTable('prepared_menu_productions'),
    ),
  ],
  ['.before-1.6.7.db', any(lacks('products', 'preparation_station'), lacksTable('service_orders'))],
  [
    '.before-1.6.6.db',
    any(
      lacks('business_settings', 'business_logo_data_url'),
      lacks('business_settings', 'closing_report_sections'),
      lacks('stock_receipts', 'payment_status'),
      lacks('sale_items', 'unit_snapshot'),
    ),
  ],
]

export function takeCopiesAtStart(db: Db, path: string): void {
  for (const [suffix, due] of beforeOpening) {
    const target = path + suffix
    if (!existsSync(target) && due(db)) copyDatabase(db, target)
  }
}

export function takeCopiesBeforeMigration(db: Db, path: string): void {
  const founded = hasTable(db, 'v2_foundation')
  const taxPolicy = `${path}.before-tax-policy-v24.db`
  if (!founded && hasTable(db, 'business_identity')) copyDatabase(db, `${path}.before-2.0.0-${Date.now()}.db`)
  if (founded && !hasTable(db, 'v24_tax_groups') && !existsSync(taxPolicy)) copyDatabase(db, taxPolicy)
}

export function takeCopyBeforeQuotationRebuild(db: Db, path: string): void {
  const target = `${path}.before-devis-optional-customer-v24.db`
  const required = value<number>(
    db,
    `SELECT "notnull" FROM pragma_table_info('quotations_v24') WHERE name = 'customer_id'`,
  )
  if (required && !existsSync(target)) copyDatabase(db, target)
}
