/*
 * Creates the tables for transfers, their lines and the stock movements they caused, then mends
 * the status of some older rows. It may run again: existing tables and indexes are left alone, and
 * a mended row no longer matches the condition. The mending reads the business identity and the
 * record of remote events, so both tables must exist beforehand. It leaves the version as it is,
 * since a cancellation and a dispatch both stand at 2.
 */
import { type Db, run } from '../../db/sql.ts'

/**
 * The table's check lists the same four words. A new one must be added there too, and a table that
 * already exists won't take it over from the changed text.
 */
export type StockTransferStatus = 'created' | 'dispatched' | 'received' | 'cancelled'

/** None of these has a capture trigger: each step writes its own event. */
export function migrateTransfersV4(db: Db): void {
  // `moveTransferStock` depends on the unique key over transfer, direction and product: a second
  // line of the same product adds to the first one's row instead of failing.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v2_stock_transfers (
      id TEXT PRIMARY KEY,
      transfer_number TEXT NOT NULL UNIQUE,
      source_branch_id TEXT NOT NULL,
      destination_branch_id TEXT NOT NULL,
      status TEXT NOT NULL CHECK (status IN ('created', 'dispatched', 'received', 'cancelled')),
      entity_version INTEGER NOT NULL CHECK (entity_version > 0),
      created_by_user_id INTEGER REFERENCES users(id),
      dispatched_by_user_id INTEGER REFERENCES users(id),
      received_by_user_id INTEGER REFERENCES users(id),
      cancelled_by_user_id INTEGER REFERENCES users(id),
      cancel_reason TEXT,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_v2_stock_transfers_status ON v2_stock_transfers (status, updated_at);
    CREATE INDEX IF NOT EXISTS idx_v2_stock_transfers_branches
      ON v2_stock_transfers (source_branch_id, destination_branch_id, status);
    CREATE TABLE IF NOT EXISTS v2_stock_transfer_items (
      transfer_id TEXT NOT NULL REFERENCES v2_stock_transfers(id) ON DELETE CASCADE,
      line_no INTEGER NOT NULL,
      product_gid TEXT NOT NULL,
      local_product_id INTEGER REFERENCES products(id),
      product_name TEXT NOT NULL,
      sku TEXT,
      barcode TEXT,
      base_unit TEXT NOT NULL,
      quantity REAL NOT NULL CHECK (quantity > 0),
      unit_cost INTEGER,
      PRIMARY KEY (transfer_id, line_no)
    );
    CREATE TABLE IF NOT EXISTS v2_stock_transfer_movements (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      transfer_id TEXT NOT NULL REFERENCES v2_stock_transfers(id),
      direction TEXT NOT NULL CHECK (direction IN ('OUT', 'IN')),
      product_id INTEGER NOT NULL REFERENCES products(id),
      quantity REAL NOT NULL CHECK (quantity > 0),
      unit_cost INTEGER,
      user_id INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (transfer_id, direction, product_id)
    );`)
  // Earlier versions passed over the dispatch of a cancelled transfer: its branch could never link or receive it.
  run(
    db,
    `UPDATE v2_stock_transfers SET status = 'dispatched', cancel_reason = NULL
     WHERE status = 'cancelled' AND source_branch_id <> (SELECT store_id FROM business_identity WHERE id = 1)
       AND EXISTS (SELECT 1 FROM v2_remote_event_provenance p WHERE p.entity_type = 'stock_transfer'
         AND p.entity_id = v2_stock_transfers.id AND p.event_type = 'transfer.dispatched')`,
  )
}
