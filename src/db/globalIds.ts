import { randomUUID } from 'node:crypto'
import { hasTable } from './schema.ts'
import { type Db, insert, run, type SqlValue, value } from './sql.ts'

/**
 * A random version-4 UUID made inside SQLite, so that a row gets its global id in the statement that creates it,
 * whoever inserts it.
 */
export const mintGlobalId = `(lower(hex(randomblob(4))) || '-' || lower(hex(randomblob(2))) || '-4' ||
  substr(lower(hex(randomblob(2))), 2) || '-' || substr('89ab', abs(random() % 4) + 1, 1) ||
  substr(lower(hex(randomblob(2))), 2) || '-' || lower(hex(randomblob(6))))`

/**
 * The tables whose rows can travel to other devices, with the name under which they are mapped. A contract with every
 * other client of the sync protocol: names and order stay. The last four tables belong to other clients only.
 */
export const mappedTables: readonly (readonly [table: string, type: string, idColumn?: string])[] = [
  ['users', 'staff'],
  ['suppliers', 'supplier'],
  ['categories', 'category'],
  ['products', 'product'],
  ['menu_recipes', 'menu_recipe'],
  ['sales', 'sale'],
  ['sale_items', 'sale_item'],
  ['sale_payments', 'sale_payment'],
  ['inventory_movements', 'inventory_movement'],
  ['expenses', 'expense'],
  ['expense_categories', 'expense_category'],
  ['expense_revisions', 'expense_revision'],
  ['customer_credit_payments', 'customer_credit_payment'],
  ['supplier_credit_payments', 'supplier_credit_payment'],
  ['stock_receipts', 'stock_receipt'],
  ['stock_receipt_items', 'stock_receipt_item'],
  ['shifts', 'shift'],
  ['shift_cash_movements', 'shift_cash_movement'],
  ['sale_returns', 'sale_return'],
  ['sale_return_items', 'sale_return_item'],
  ['sale_voids', 'sale_void', 'sale_id'],
  ['stock_counts', 'stock_count'],
  ['stock_count_items', 'stock_count_item'],
  ['business_day_closings', 'report_snapshot'],
  ['audit_logs', 'activity'],
  ['service_orders', 'service_order'],
  ['service_order_items', 'service_order_item'],
  ['price_history', 'price_history'],
  ['cost_history', 'cost_history'],
  ['prepared_menu_productions', 'prepared_menu_production'],
  ['prepared_menu_production_ingredients', 'prepared_menu_production_ingredient'],
  ['prepared_menu_reports', 'prepared_menu_report'],
  ['prepared_menu_report_lines', 'prepared_menu_report_line'],
  ['product_sale_options', 'product_sale_option'],
  ['sale_option_components', 'sale_option_component'],
  ['sale_item_component_effects', 'sale_item_component_effect'],
  ['product_media', 'product_media'],
]

/**
 * The rows that may lack a global id, under a name. Since the day that a table has its triggers only damage can take
 * one away: of a long history no more than the newest rows are searched again at each start. A hard disk may need a
 * hundredth of a second for each of them.
 */
export const maybeUnmapped = (table: string, name: string, hasTriggers: boolean, idColumn = 'id') =>
  `${hasTriggers ? `(SELECT * FROM ${table} ORDER BY ${idColumn} DESC LIMIT 100)` : table} AS ${name}`

/** Gives every row of a table its global id, now and whenever one is inserted, and freezes its local id. */
export function mapTable(db: Db, table: string, type: string, idColumn = 'id'): void {
  // Older versions gave payments the first trigger one start before the second.
  const hasTriggers =
    value(db, "SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = ?", `v2_pk_${table}`) !== undefined
  db.exec(`
    INSERT INTO sync_entity_map (entity_type, local_id, global_id)
      SELECT '${type}', CAST(${idColumn} AS TEXT), ${mintGlobalId}
      FROM ${maybeUnmapped(table, 'held', hasTriggers, idColumn)} WHERE ${unmapped(type, `held.${idColumn}`)}`)
  if (hasTriggers) return
  db.exec(`
    CREATE TRIGGER IF NOT EXISTS v2_id_${table} AFTER INSERT ON ${table} WHEN ${unmapped(type, `NEW.${idColumn}`)}
      BEGIN
        INSERT INTO sync_entity_map (entity_type, local_id, global_id)
          VALUES ('${type}', CAST(NEW.${idColumn} AS TEXT), ${mintGlobalId});
      END;
    CREATE TRIGGER v2_pk_${table} BEFORE UPDATE OF ${idColumn} ON ${table}
      WHEN NEW.${idColumn} IS NOT OLD.${idColumn}
      BEGIN SELECT RAISE(ABORT, 'V2 local entity key is immutable'); END;`)
}

export function mapTables(db: Db): void {
  for (const [table, type, idColumn] of mappedTables) if (hasTable(db, table)) mapTable(db, table, type, idColumn)
}

/**
 * Gives their global ids to the next rows of a table, which the caller adds at once. Drawn one by one, fifty thousand
 * ids would each change another page of a long history's index, and the till would stand for seconds. These share
 * their first eight digits, so they lie together; the other ninety random bits keep them apart.
 */
export function mapNextRows(db: Db, table: string, type: string, count: number): void {
  run(
    db,
    `INSERT OR IGNORE INTO sync_entity_map (entity_type, local_id, global_id)
     SELECT ?1, CAST(COALESCE((SELECT seq FROM sqlite_sequence WHERE name = ?2), 0) + key + 1 AS TEXT), value
     FROM json_each(?3)`,
    type,
    table,
    JSON.stringify(neighbouringIds(count)),
  )
}

function neighbouringIds(count: number): string[] {
  const head = randomUUID().slice(0, 8)
  return Array.from({ length: count }, () => head + randomUUID().slice(8)).sort()
}

/** The condition under which a row of sync_entity_map belongs to a local one. The id is SQL text. */
export const mapped = (alias: string, type: string, id: string) =>
  `${alias}.entity_type = '${type}' AND ${alias}.local_id = CAST(${id} AS TEXT)`

/** The condition that a local row has no global id yet. The index alone answers it; the ids themselves lie scattered. */
export const unmapped = (type: string, id: string) =>
  `NOT EXISTS (SELECT 1 FROM sync_entity_map m WHERE ${mapped('m', type, id)})`

/** Brings a row's global id into a query, under the name of its type: "sale.global_id". */
export const joinGlobalId = (type: string, id: string) => `JOIN sync_entity_map ${type} ON ${mapped(type, type, id)}`

/** The global id of a local row, if it has one. */
export function mapId(db: Db, type: string, localId: SqlValue): string | undefined {
  return value(
    db,
    'SELECT global_id FROM sync_entity_map WHERE entity_type = ? AND local_id = ?',
    type,
    String(localId),
  )
}

/** The other way round: the row of this database that other devices call so. */
export function localId(db: Db, type: string, globalId: string): number | undefined {
  const id = value<string>(
    db,
    'SELECT local_id FROM sync_entity_map WHERE global_id = ? AND entity_type = ?',
    globalId,
    type,
  )
  return id === undefined ? undefined : Number(id)
}

/** The acting member of staff as other devices know them. */
export function actorId(db: Db, userId: number | null | undefined): string | null {
  return userId ? (mapId(db, 'staff', userId) ?? null) : null
}

/** The global id of any row, made on first need. */
export function ensureEntityGlobalIdV24(db: Db, type: string, localId: SqlValue): string {
  const known = mapId(db, type, localId)
  if (known) return known
  const globalId = randomUUID()
  insert(db, 'sync_entity_map', { entity_type: type, local_id: String(localId), global_id: globalId })
  return globalId
}
