/*
 * Sets up the storage of purchasing advances: the facts recorded on this device, and the
 * bookkeeping for exchanging them with others. Tables are created only where they are missing, and
 * columns that came on top are added in a separate step, so an existing database is brought to the
 * same shape as a new one. The facts are guarded against change, while the two sync tables hold
 * only the latest state and are overwritten as revisions move on.
 */
import { mapTable } from '../../db/globalIds.ts'
import { addColumns, immutable } from '../../db/schema.ts'
import type { Db } from '../../db/sql.ts'
import { addSendingDevice } from '../../journal/copies.ts'

/** The advances that were handed out here, and what was shown for them. */
export function migratePurchasingAdvancesV24(db: Db): void {
  // Amounts are whole minor units above zero, so the kind tells a purchase from a return, not a
  // sign. A request id can be stored once per scope for advances and once per advance for events,
  // which stops a repeated request from being recorded twice. Reference 'A1' may stand for both a
  // purchase and a return of one advance, but not for two purchases. Many rows may have no cash
  // movement, since SQLite's UNIQUE lets NULL repeat.
  db.exec(`
    CREATE TABLE IF NOT EXISTS purchasing_advances_v24 (
      id INTEGER PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      employee_id INTEGER NOT NULL REFERENCES users(id),
      amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
      currency_code TEXT NOT NULL,
      currency_precision INTEGER NOT NULL,
      purpose TEXT NOT NULL,
      method TEXT NOT NULL,
      reference TEXT NOT NULL,
      request_id TEXT NOT NULL,
      fingerprint TEXT NOT NULL,
      issued_by INTEGER NOT NULL REFERENCES users(id),
      cash_movement_id INTEGER UNIQUE REFERENCES shift_cash_movements(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (business_id, branch_id, data_epoch, request_id),
      UNIQUE (business_id, branch_id, data_epoch, reference)
    );
    CREATE TABLE IF NOT EXISTS purchasing_advance_events_v24 (
      id INTEGER PRIMARY KEY,
      advance_id INTEGER NOT NULL REFERENCES purchasing_advances_v24(id),
      kind TEXT NOT NULL CHECK (kind IN ('purchase', 'return')),
      amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
      receipt_id INTEGER REFERENCES stock_receipts(id),
      method TEXT NOT NULL,
      reference TEXT NOT NULL,
      request_id TEXT NOT NULL,
      fingerprint TEXT NOT NULL,
      recorded_by INTEGER NOT NULL REFERENCES users(id),
      cash_movement_id INTEGER UNIQUE REFERENCES shift_cash_movements(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (advance_id, request_id),
      UNIQUE (advance_id, kind, reference)
    );`)
  // An existing table is left as it is by CREATE TABLE IF NOT EXISTS, so these columns need their
  // own step. Evidence checks add up the amounts by each of them.
  addColumns(db, 'purchasing_advance_events_v24', [
    'payment_id INTEGER REFERENCES supplier_credit_payments(id)',
    'expense_id INTEGER REFERENCES expenses(id)',
  ])
  // Made only when an advance is published, its global id would be missing in the backups from before, and a restored
  // desktop would publish it once more.
  mapTable(db, 'purchasing_advances_v24', 'purchasing_advance')
  // Events need global ids too, as each is named by one in the published evidence.
  mapTable(db, 'purchasing_advance_events_v24', 'purchasing_advance_event')
  for (const table of ['purchasing_advances_v24', 'purchasing_advance_events_v24'])
    immutable(db, table, 'Purchasing advance facts are immutable', `imm_${table}`)
}

/** What this device last told of its own advances, and what other devices told of theirs. */
export function migratePurchasingAdvanceSyncV12(db: Db): void {
  // Publications are keyed by advance and scope, but snapshots by the advance alone, so there is
  // one stored copy of each remote advance. The columns beside payload_json repeat parts of it, so
  // that scope and revision can be compared without parsing.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_advance_publications (
      advance_id TEXT NOT NULL,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      revision INTEGER NOT NULL,
      content_hash TEXT NOT NULL,
      PRIMARY KEY (advance_id, business_id, branch_id, data_epoch)
    );
    CREATE TABLE IF NOT EXISTS v2_advance_snapshots (
      entity_id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      authority_device_id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      payload_json TEXT NOT NULL,
      source_event_id TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );`)
  // Publishing also writes authority_device_id, which the CREATE above doesn't list.
  addSendingDevice(db, 'v24_advance_publications')
}
