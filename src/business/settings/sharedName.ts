/** What this desktop knows of the business's name at the cloud, and a new name that waits to go there. */
import { sqlTime } from '../../db/clock.ts'
import { addColumns } from '../../db/schema.ts'
import { changeOnlyRow, type Db, get, run } from '../../db/sql.ts'

const TABLE = 'v24_business_name_sync'

export function migrateBusinessNameSyncV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS ${TABLE} (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      cloud_name TEXT,
      cloud_revision INTEGER CHECK (cloud_revision >= 0),
      pending_name TEXT,
      expected_revision INTEGER CHECK (expected_revision >= 0),
      last_error TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    )`)
  addColumns(db, TABLE, ['review_reason TEXT'])
  db.exec(`INSERT OR IGNORE INTO ${TABLE} (id) VALUES (1)`)
}

export interface SharedName {
  readonly cloud_name: string | null
  readonly cloud_revision: number | null
  readonly pending_name: string | null
  /** The cloud's revision that the pending name is to replace. */
  readonly expected_revision: number | null
  readonly last_error: string | null
  /** Why the owner must choose between two names. */
  readonly review_reason: 'concurrent_change' | 'first_connection' | 'untracked_local_change' | null
}

const unknown: SharedName = {
  cloud_name: null,
  cloud_revision: null,
  pending_name: null,
  expected_revision: null,
  last_error: null,
  review_reason: null,
}

/** A full reset takes the row away until the next start. */
export const sharedName = (db: Db) => get<SharedName>(db, `SELECT * FROM ${TABLE} WHERE id = 1`) ?? unknown

export function setSharedName(db: Db, changes: Partial<SharedName>): void {
  if (changeOnlyRow(db, TABLE, changes)) run(db, `UPDATE ${TABLE} SET updated_at = ?`, sqlTime())
}

/** The cloud's name, while none waits here and nothing is to be decided. */
export function settledName(db: Db): string | null {
  const { cloud_name, pending_name, review_reason } = sharedName(db)
  return pending_name || review_reason ? null : cloud_name
}

export function queueBusinessNameV24(db: Db, given: string): void {
  const name = given.trim()
  if (!name || name.length > 120) throw new Error('INVALID_BUSINESS_NAME')
  if (settledName(db) === name) return
  const known = sharedName(db)
  setSharedName(db, {
    pending_name: name,
    // A second edit replaces the same revision as the first: the owner has seen no later one.
    expected_revision:
      known.pending_name || known.review_reason ? known.expected_revision : (known.cloud_revision ?? 0),
    last_error: known.review_reason ? known.last_error : null,
  })
}
