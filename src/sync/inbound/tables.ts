import { addColumns } from '../../db/schema.ts'
import type { Db } from '../../db/sql.ts'

/** What arrives from other devices and has no business table of its own. Rows are written once and never change. */
export function migrateRemoteRecords(db: Db): void {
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
  addColumns(db, 'products', ['is_stand_in INTEGER'])
}
