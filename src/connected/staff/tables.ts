/*
 * Creates the tables for publishing staff, for pending password changes and for the progress of
 * joining, and gives access to the rows that are kept per business and data epoch. The migration
 * can run repeatedly, as it creates only what doesn't exist yet. epochRow takes the key from the
 * current identity at each call, so one accessor follows a change of epoch.
 */
import { addColumns } from '../../db/schema.ts'
import { type Db, get, run, type SqlValue } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'

export function migrateSharedStaff(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_staff_directory_publication (
      business_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      revision INTEGER NOT NULL DEFAULT 0,
      pending_json TEXT,
      last_error TEXT,
      confirmed_at TEXT,
      PRIMARY KEY (business_id, data_epoch)
    );
    CREATE TABLE IF NOT EXISTS v24_staff_sync_fingerprint (
      business_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      digest TEXT NOT NULL,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (business_id, data_epoch)
    );
    CREATE TABLE IF NOT EXISTS staff_auth_publication_v24 (
      business_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      credential_revision INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (business_id, data_epoch)
    );
    CREATE TABLE IF NOT EXISTS staff_password_reset_pending_v24 (
      staff_id TEXT PRIMARY KEY,
      protected_request BLOB NOT NULL
    );
    CREATE TABLE IF NOT EXISTS staff_join_progress_v24 (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      business_code TEXT NOT NULL,
      username TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      request_id TEXT NOT NULL,
      stage TEXT NOT NULL,
      ready INTEGER NOT NULL DEFAULT 0
    )`)
  // CREATE TABLE IF NOT EXISTS leaves an existing table as it is, so later columns are added
  // separately.
  addColumns(db, 'v24_staff_directory_publication', ['review_json TEXT'])
  addColumns(db, 'staff_auth_publication_v24', ['pending_json TEXT'])
  // SQLite adds a NOT NULL column to an existing table only with a default that isn't null.
  addColumns(db, 'staff_join_progress_v24', ["attempt_id TEXT NOT NULL DEFAULT ''"])
}

/** In a table with a row for each data epoch, the row of the present one. The first writing makes it. */
export function epochRow<Row>(table: string) {
  function key(db: Db): SqlValue[] {
    const { businessId, dataEpoch } = identity(db)
    return [businessId, dataEpoch]
  }
  return {
    read: (db: Db) => get<Row>(db, `SELECT * FROM ${table} WHERE business_id = ? AND data_epoch = ?`, ...key(db)),
    write(db: Db, changes: Readonly<Record<string, SqlValue>>): void {
      const columns = Object.keys(changes)
      // Only the named columns change: writing last_error alone leaves pending_json of an existing
      // row untouched. Table and column names become part of the SQL text, so they must come from
      // code and never from input, and changes must name at least one column.
      run(
        db,
        `INSERT INTO ${table} (business_id, data_epoch, ${columns.join(', ')}) VALUES (?, ?${', ?'.repeat(columns.length)})
         ON CONFLICT DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`,
        ...key(db),
        ...Object.values(changes),
      )
    },
  }
}
