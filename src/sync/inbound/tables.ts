/*
 * Sets up the tables for what other devices send and repairs older stock movements. The tables
 * come first because the repair reads the provenance table, together with the inbox, to find each
 * movement's original envelope. The repair runs only when addColumns reports that is_stand_in was
 * added to products, so a later start that finds the column skips it.
 */
import { joinGlobalId } from '../../db/globalIds.ts'
import { corrections } from '../../db/indexes.ts'
import { addColumns } from '../../db/schema.ts'
import { type Db, run } from '../../db/sql.ts'
import { handOvers } from '../../stock/ledger.ts'

/**
 * Earlier versions took goods that another desktop had handed over for losses, and forgot the sale of a movement that
 * came before it: its void brought nothing back.
 */
function completeArrivedMovements(db: Db): void {
  // The bound JSON of handOvers serves twice: its keys limit which reasons match, and its value
  // for the reason becomes moved_for. Quoting the key inside the JSON path keeps a reason with a
  // dot or a space as one key. A movement with a purchase_unit_cost is left alone, the same test
  // that movedFor in stock.ts applies to new arrivals.
  run(
    db,
    `UPDATE inventory_movements SET moved_for = ?1 ->> ('$."' || reason || '"')
     WHERE ${corrections} AND moved_for IS NULL AND purchase_unit_cost IS NULL
       AND reason IN (SELECT key FROM json_each(?1))`,
    JSON.stringify(handOvers),
  )
  // The order matters. The first statement copies the sale's global id out of the stored envelope
  // into awaited_sale; the second swaps it for the local id wherever sync_entity_map knows the
  // sale. A movement whose sale is still unknown keeps awaited_sale, and one without a provenance
  // row gets null.
  db.exec(`
    UPDATE inventory_movements SET awaited_sale = (
        SELECT i.envelope_json ->> '$.payload.sale_id'
        FROM v2_remote_event_provenance p JOIN v2_sync_inbox i ON i.event_id = p.event_id
          ${joinGlobalId('inventory_movement', 'inventory_movements.id')}
        WHERE p.entity_type = 'inventory_movement' AND p.entity_id = inventory_movement.global_id)
      WHERE sale_id IS NULL AND movement_type IN ('SALE', 'CUSTOMER_RETURN');
    UPDATE inventory_movements SET sale_id = sale.local_id, awaited_sale = NULL
      FROM sync_entity_map sale WHERE sale.entity_type = 'sale' AND sale.global_id = awaited_sale`)
}

/** What arrives from other devices and has no business table of its own. Rows are written once and never change. */
export function migrateRemoteRecords(db: Db): void {
  // IF NOT EXISTS makes this repeatable, but it also means that a column or CHECK edited here does
  // not reach a table that already stands. The checks on observations back up applyObservation and
  // also refuse negative quantities.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v2_remote_event_provenance (
      event_id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      device_id TEXT NOT NULL,
      actor_id TEXT,
      entity_type TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      event_type TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      received_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_v2_remote_provenance_entity
      ON v2_remote_event_provenance (entity_type, entity_id, occurred_at);
    CREATE TABLE IF NOT EXISTS v2_remote_shift_summaries (
      entity_id TEXT PRIMARY KEY,
      branch_id TEXT NOT NULL,
      actor_id TEXT,
      payload_json TEXT NOT NULL,
      occurred_at TEXT NOT NULL,
      received_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS v2_stock_observations (
      entity_id TEXT PRIMARY KEY,
      event_id TEXT NOT NULL UNIQUE,
      product_gid TEXT NOT NULL,
      local_product_id INTEGER NOT NULL REFERENCES products(id),
      product_name_snapshot TEXT,
      unit TEXT NOT NULL,
      recorded_quantity REAL NOT NULL CHECK (recorded_quantity >= 0),
      observed_quantity REAL NOT NULL CHECK (observed_quantity >= 0),
      confidence REAL NOT NULL CHECK (confidence BETWEEN 0 AND 1),
      source TEXT NOT NULL,
      runtime TEXT NOT NULL,
      model_version TEXT NOT NULL,
      captured_at TEXT NOT NULL,
      human_confirmed INTEGER NOT NULL CHECK (human_confirmed = 1),
      confirmation_state TEXT NOT NULL DEFAULT 'confirmed',
      stock_mutation_performed INTEGER NOT NULL DEFAULT 0 CHECK (stock_mutation_performed = 0),
      branch_id TEXT NOT NULL,
      device_id TEXT NOT NULL,
      actor_id TEXT,
      received_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_v2_stock_observations_product
      ON v2_stock_observations (local_product_id, captured_at DESC);
    CREATE INDEX IF NOT EXISTS idx_v2_stock_observations_branch ON v2_stock_observations (branch_id, captured_at DESC);`)
  // A product of another desktop, of which only its sales have come.
  if (addColumns(db, 'products', ['is_stand_in INTEGER']).size > 0) completeArrivedMovements(db)
}
