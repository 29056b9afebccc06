/*
 * Creates the tables for quotations, their revisions and the customers' files, and loosens an
 * older quotations table that still demands a customer. Both paths build the main table from one
 * shared column list, so a rebuilt table has the same columns and rules as a new one. The rebuild
 * copies all rows within a transaction, puts indexes and triggers back and checks the references
 * before it may commit. Both entry points can run again without harm.
 */
import { addColumns } from '../db/schema.ts'
import { all, type Db, get, tx, value } from '../db/sql.ts'
import { TENDER_DOCUMENT_LIMIT_V24 } from '../shared/intake/files.ts'
import { QUOTATION_STATUSES } from '../shared/quotations.ts'

/**
 * The permitted statuses are written into the table when it is made. A status added to
 * QUOTATION_STATUSES later doesn't reach a table that already exists, because CREATE TABLE IF NOT
 * EXISTS leaves that one alone.
 */
const header = `
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entity_id TEXT NOT NULL UNIQUE,
  quote_number TEXT NOT NULL UNIQUE,
  customer_id INTEGER REFERENCES customers(id),
  status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN (${QUOTATION_STATUSES.map((status) => `'${status}'`).join(', ')})),
  revision INTEGER NOT NULL DEFAULT 1 CHECK (revision > 0),
  authority_device_id TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  converted_sale_id INTEGER REFERENCES sales(id),
  created_by INTEGER NOT NULL REFERENCES users(id),
  updated_by INTEGER NOT NULL REFERENCES users(id),
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP`

export function migrateQuotationV24(db: Db): void {
  // Deleting a quotation takes its revisions along, but its files have no such rule and block the
  // deletion while foreign keys are enforced. The unique pair of quotation and revision makes a
  // number used twice fail instead of hiding one of the two.
  db.exec(`
    CREATE TABLE IF NOT EXISTS quotations_v24 (${header});
    CREATE INDEX IF NOT EXISTS idx_quotations_v24_status_updated ON quotations_v24 (status, updated_at DESC);
    CREATE TABLE IF NOT EXISTS quotation_revisions_v24 (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      quotation_id INTEGER NOT NULL REFERENCES quotations_v24(id) ON DELETE CASCADE,
      revision INTEGER NOT NULL CHECK (revision > 0),
      payload_json TEXT NOT NULL,
      created_by INTEGER NOT NULL REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (quotation_id, revision)
    );
    CREATE TABLE IF NOT EXISTS quotation_originals_v24 (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      quotation_id INTEGER NOT NULL REFERENCES quotations_v24(id),
      business_id TEXT NOT NULL,
      name TEXT NOT NULL,
      mime_type TEXT NOT NULL,
      size INTEGER NOT NULL CHECK (size BETWEEN 1 AND ${TENDER_DOCUMENT_LIMIT_V24}),
      sha256 TEXT NOT NULL,
      original_bytes BLOB NOT NULL,
      created_by INTEGER NOT NULL REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (quotation_id, sha256, name)
    );
    CREATE INDEX IF NOT EXISTS idx_quotation_originals_v24 ON quotation_originals_v24 (quotation_id);`)
  // The quotation is noted by its global id and without a foreign key, so a sale can exist here
  // without its quotation.
  addColumns(db, 'sales', ['source_quote_entity_id TEXT', 'source_quote_revision INTEGER'])
}

/**
 * Older versions demanded a customer from the first draft on. SQLite drops such a rule only by making the table anew,
 * with references unchecked meanwhile, and that can't be switched inside a transaction.
 */
export function makeQuotationCustomerOptional(db: Db): void {
  // Finds a row only while the column still carries the old rule, so later starts end here. The
  // quotes are needed because NOTNULL is a keyword in SQLite.
  if (!get(db, `SELECT 1 FROM pragma_table_info('quotations_v24') WHERE name = 'customer_id' AND "notnull"`)) return
  // Remembered so that the connection gets back the setting it had, even if that was off.
  const enforced = value<number>(db, 'PRAGMA foreign_keys')
  // The older way of renaming doesn't stumble over other tables' triggers that name the table while it is gone.
  db.exec('PRAGMA foreign_keys = OFF; PRAGMA legacy_alter_table = ON')
  // Both switches belong to the connection and not to the transaction, so they must be set back
  // even when the rebuild fails.
  try {
    tx(db, () => rebuild(db))
  } finally {
    db.exec(`PRAGMA legacy_alter_table = OFF; PRAGMA foreign_keys = ${enforced ? 'ON' : 'OFF'}`)
  }
}

function rebuild(db: Db): void {
  const next = 'quotations_v24_customer_optional_next'
  // Named on both sides of the copy, so the order of columns in the old table doesn't matter. A
  // column added to the header has to be added here too, or its values are lost in the copy.
  const columns = `id, entity_id, quote_number, customer_id, status, revision, authority_device_id, payload_json,
    converted_sale_id, created_by, updated_by, created_at, updated_at`
  // Must be read before the drop, which removes them with the table. Indexes that SQLite makes
  // itself for UNIQUE have no sql, and the new table brings its own.
  const attached = all<{ sql: string }>(
    db,
    `SELECT sql FROM sqlite_master
     WHERE tbl_name = 'quotations_v24' AND type IN ('index', 'trigger') AND sql IS NOT NULL ORDER BY rowid`,
  )
  // The ids are copied as they are, so revisions and files still point to the right quotation.
  // With foreign keys enforced, the drop would first delete the rows and take the revisions with
  // them.
  db.exec(`
    CREATE TABLE ${next} (${header});
    INSERT INTO ${next} (${columns}) SELECT ${columns} FROM quotations_v24;
    DROP TABLE quotations_v24;
    ALTER TABLE ${next} RENAME TO quotations_v24;`)
  for (const { sql } of attached) db.exec(sql)
  // Nothing was enforced during the rebuild, so both tables are checked now. A broken reference
  // throws while the transaction is still open, which brings the old table back.
  for (const table of ['quotations_v24', 'quotation_revisions_v24'])
    if (get(db, 'SELECT 1 FROM pragma_foreign_key_check(?)', table))
      throw new Error('Quotation migration failed foreign-key verification')
}
