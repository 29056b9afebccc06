import { addColumns } from '../../db/schema.ts'
import type { Db } from '../../db/sql.ts'
import { captureRecord, columns, identify, type SharedRecord } from '../../journal/capture.ts'
import { entityOf } from '../../journal/events.ts'

const tables = `
  CREATE TABLE IF NOT EXISTS units (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL UNIQUE COLLATE NOCASE,
    symbol TEXT,
    is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS v2_unit_global_aliases (
    global_id TEXT PRIMARY KEY NOT NULL,
    local_unit_id INTEGER NOT NULL REFERENCES units(id) ON DELETE RESTRICT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_v2_unit_aliases_unit ON v2_unit_global_aliases (local_unit_id);
  CREATE TABLE IF NOT EXISTS product_unit_conversions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    product_id INTEGER NOT NULL REFERENCES products(id),
    unit_id INTEGER NOT NULL REFERENCES units(id),
    factor_to_base REAL NOT NULL CHECK (factor_to_base > 0),
    selling_price INTEGER CHECK (selling_price >= 0),
    is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (product_id, unit_id)
  );
  CREATE INDEX IF NOT EXISTS idx_product_unit_conversions_product ON product_unit_conversions (product_id, is_active);`

/** The unit in which a person counted, kept with the line as it was that day. */
const snapshotColumns = [
  'display_unit_snapshot TEXT',
  'base_unit_snapshot TEXT',
  'conversion_factor_snapshot REAL',
  'display_quantity REAL',
  'base_quantity REAL',
]

/** The lines with a quantity: where the unit stood before, and the quantity in it. */
const lines: readonly (readonly [table: string, unit: string, quantity: string])[] = [
  ['sale_items', 'unit_snapshot', 'quantity'],
  ['stock_receipt_items', productUnit('stock_receipt_items'), 'quantity'],
  ['inventory_movements', productUnit('inventory_movements'), 'quantity_delta'],
]

function productUnit(table: string): string {
  return `(SELECT unit FROM products WHERE products.id = ${table}.product_id)`
}

export const unitRecord = {
  table: 'units',
  triggers: 'v203_unit',
  created: 'unit.created',
  updated: 'unit.updated',
  payload: columns('name', 'symbol', 'is_active'),
} satisfies SharedRecord

export const conversionRecord = {
  table: 'product_unit_conversions',
  triggers: 'v203_product_unit_conversion',
  created: 'product_unit_conversion.created',
  updated: 'product_unit_conversion.updated',
  needs: { product: 'NEW.product_id', unit: 'NEW.unit_id' },
  changes: ['product_id', 'unit_id', 'factor_to_base', 'selling_price', 'is_active'],
  payload: {
    product_id: 'product.global_id',
    unit_id: 'unit.global_id',
    display_unit: '(SELECT name FROM units WHERE id = NEW.unit_id)',
    ...columns('factor_to_base', 'selling_price', 'is_active'),
  },
} satisfies SharedRecord

/** Every desktop of a business shares its units and what they hold of each product. */
export const unitRecords: readonly SharedRecord[] = [unitRecord, conversionRecord]

/** Runs at every start, after the sync journal: a line that was written without its unit gets the plain one then. */
export function migrateUnitsV3(db: Db): void {
  db.exec(tables)
  for (const [table, unit, quantity] of lines) {
    addColumns(db, table, snapshotColumns)
    // The index holds only the few incomplete lines, so that a start does not read the whole history for them.
    const incomplete = 'display_unit_snapshot IS NULL OR base_quantity IS NULL'
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_${table}_without_unit ON ${table} (id) WHERE ${incomplete};
      UPDATE ${table} INDEXED BY idx_${table}_without_unit SET
        display_unit_snapshot = COALESCE(display_unit_snapshot, ${unit}),
        base_unit_snapshot = COALESCE(base_unit_snapshot, ${unit}),
        conversion_factor_snapshot = COALESCE(conversion_factor_snapshot, 1.0),
        display_quantity = COALESCE(display_quantity, ${quantity}),
        base_quantity = COALESCE(base_quantity, ${quantity})
      WHERE ${incomplete};`)
  }
  for (const record of unitRecords) {
    identify(db, { trigger: `${record.triggers}_id`, table: record.table, types: [entityOf(record.created)] })
    captureRecord(db, record)
  }
}
