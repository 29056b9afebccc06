/*
 * Creates the tables for offline staff sign-ins: one recipient state, a verifier per staff member,
 * failure counts per name and proofs per event.
 */
import type { Db } from '../../db/sql.ts'

export function migrateManagedStaff(db: Db): void {
  // A table that exists is left as it is, so a column altered here would not reach it.
  db.exec(`
    CREATE TABLE IF NOT EXISTS offline_staff_recipient_v24 (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      protected_state BLOB NOT NULL
    );
    CREATE TABLE IF NOT EXISTS offline_staff_vault_v24 (
      staff_id TEXT PRIMARY KEY,
      username_key TEXT NOT NULL UNIQUE,
      protected_verifier BLOB NOT NULL
    );
    CREATE TABLE IF NOT EXISTS offline_staff_throttle_v24 (
      username_key TEXT PRIMARY KEY,
      failures INTEGER NOT NULL,
      window_ms INTEGER NOT NULL,
      locked_until INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS financial_actor_proofs_v24 (
      event_id TEXT PRIMARY KEY,
      proof_json TEXT NOT NULL
    )`)
}
