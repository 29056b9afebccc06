import { randomUUID } from 'node:crypto'
import {
  backupIntervals,
  businessTypes,
  priceOverridePolicies,
  pulseModes,
  reportLanguages,
} from '../shared/choices.ts'
import { baseTables } from './baseTables.ts'
import { addColumns, hasTable } from './schema.ts'
import { all, type Db, get, insert, run, value } from './sql.ts'

const indexes = [
  'idx_sync_entity_global ON sync_entity_map (global_id)',
  'idx_linked_devices_status ON linked_devices (status, platform)',
  'idx_sync_outbox_status_sequence ON sync_outbox (status, sequence)',
  'idx_sync_outbox_batch ON sync_outbox (batch_id, sequence)',
  'idx_sales_created_at ON sales (created_at)',
  'idx_sales_salesperson ON sales (salesperson_id)',
  'idx_service_orders_status ON service_orders (status, created_at)',
  'idx_service_orders_sale ON service_orders (sale_id)',
  'idx_service_order_items_order ON service_order_items (order_id)',
  'idx_service_order_items_station ON service_order_items (order_id, preparation_station, status)',
  'idx_movements_product ON inventory_movements (product_id)',
  'idx_movements_created_at ON inventory_movements (created_at)',
  'idx_audit_created_at ON audit_logs (created_at)',
  'idx_report_delivery_date ON report_delivery_log (business_date, status)',
  'idx_offsite_backup_vault ON offsite_backup_log (vault_id, created_at)',
  'idx_recipes_menu_item ON menu_recipes (menu_item_id)',
  'idx_recipes_ingredient ON menu_recipes (ingredient_product_id)',
  'idx_prepared_production_date_item ON prepared_menu_productions (business_date, menu_item_id)',
  'idx_prepared_production_ingredient ON prepared_menu_production_ingredients (ingredient_product_id, production_id)',
  'idx_prepared_menu_date ON prepared_menu_reports (business_date, status)',
  'idx_prepared_menu_lines_report ON prepared_menu_report_lines (report_id, menu_item_id)',
  'idx_transaction_email_outbox_status ON transaction_email_outbox (status, next_attempt_at, id)',
  'idx_price_history_product ON price_history (product_id)',
  'idx_expenses_date ON expenses (expense_date)',
  'idx_expenses_category ON expenses (category_id)',
  'idx_suppliers_active ON suppliers (is_active, name)',
  'idx_expense_revisions_expense ON expense_revisions (expense_id)',
  'idx_shifts_user_status ON shifts (user_id, status)',
  'idx_shift_cash_shift ON shift_cash_movements (shift_id)',
  'idx_returns_sale ON sale_returns (sale_id)',
  'idx_return_items_return ON sale_return_items (return_id)',
  'idx_credit_payments_sale ON customer_credit_payments (sale_id, created_at)',
  'idx_stock_counts_status ON stock_counts (status, created_at)',
  'idx_stock_count_items_count ON stock_count_items (count_id)',
  'idx_stock_receipts_supplier ON stock_receipts (supplier_id, created_at)',
  'idx_cost_history_product ON cost_history (product_id, created_at)',
  'idx_products_supplier ON products (preferred_supplier_id)',
  'idx_sales_settlement ON sales (settlement_status, status, created_at)',
  'idx_products_item_type ON products (item_type)',
  'idx_report_delivery_period ON report_delivery_log (recipient, report_kind, period_key, status)',
]

/**
 * A table's columns as a business of an earlier version gets those that it lacks. SQLite adds none that defaults to the
 * current time: these are filled by hand. Old rows must pass a check that comes with a column, so most come without.
 */
function laterColumns(columns: string): string[] {
  return columns
    .split('\n')
    .map((line) => line.trim().replace(/,$/, ''))
    .filter((line) => /^[a-z]/.test(line))
    .map((column) =>
      /^(settlement_status|ask_customer_name_on_receipt) /.test(column)
        ? column
        : column.replace(/ (NOT NULL DEFAULT CURRENT_TIMESTAMP|CHECK \(.*\))$/, ''),
    )
}

/**
 * Rows of the two longest tables that an upgrade step may still concern. An index over just these rows (indexes.ts)
 * keeps a start fast however long the history is, so every step on these tables names the text as it stands. A text that
 * changes wants a new name for its index.
 */
export const unfinishedSales = `(standard_total = 0 OR tax_gross_total = 0 OR
  COALESCE(payment_method_label, '') = '' OR COALESCE(settlement_status, '') NOT IN ('paid', 'credit', 'part_paid'))`
export const unfinishedSaleItems = `(standard_unit_price = 0 OR tax_gross_total = 0 OR
  TRIM(COALESCE(unit_snapshot, '')) = '' OR (price_variance = 0 AND unit_price <> standard_unit_price))`

/** Fills the columns of later versions from the older ones. What was added just now is named by table and column. */
function upgradeRows(db: Db, added: ReadonlySet<string>): void {
  db.exec(`
    UPDATE cloud_continuity SET vault_id = store_id WHERE COALESCE(vault_id, '') = '' AND store_id <> '';
    UPDATE sales SET standard_total = total
      WHERE ${unfinishedSales} AND standard_total = 0 AND total > 0 AND price_variance_total = 0;
    UPDATE sales SET tax_net_total = total, tax_gross_total = total
      WHERE ${unfinishedSales} AND tax_rate_bps_snapshot = 0 AND tax_amount = 0 AND tax_net_total = 0
        AND tax_gross_total = 0 AND total <> 0;
    UPDATE sales SET settlement_status = 'paid'
      WHERE ${unfinishedSales} AND COALESCE(settlement_status, '') NOT IN ('paid', 'credit', 'part_paid');
    UPDATE sale_items SET unit_snapshot = (SELECT unit FROM products WHERE products.id = sale_items.product_id)
      WHERE ${unfinishedSaleItems} AND TRIM(COALESCE(unit_snapshot, '')) = '';
    UPDATE sale_items SET tax_net_total = line_total, tax_gross_total = line_total
      WHERE ${unfinishedSaleItems} AND tax_amount = 0 AND tax_net_total = 0 AND tax_gross_total = 0 AND line_total <> 0;`)
  // A standard price of 0 with a variance is a fact: only lines that record no variance come from an older version.
  db.exec(`
    UPDATE sale_items SET
        standard_unit_price = CASE standard_unit_price WHEN 0 THEN unit_price ELSE standard_unit_price END,
        price_variance = CASE standard_unit_price WHEN 0 THEN 0 ELSE unit_price - standard_unit_price END
      WHERE ${unfinishedSaleItems} AND price_variance = 0 AND unit_price <> standard_unit_price;`)
  const madeAt = { expenses: 'created_at', service_orders: 'created_at', service_order_items: 'sent_at' }
  for (const [table, time] of Object.entries(madeAt))
    if (added.has(`${table}.updated_at`))
      db.exec(`UPDATE ${table} SET updated_at = COALESCE(${time}, CURRENT_TIMESTAMP)`)
  // A line of zeros alone isn't an old one: the last piece of a line may have nothing left to refund.
  const untaxedReturn = 'tax_refund = 0 AND tax_net_refund = 0 AND tax_gross_refund = 0 AND total_refund <> 0'
  db.exec(`
    UPDATE sale_returns SET cash_refund_amount = total_refund
      WHERE cash_refund_amount = 0 AND credit_adjustment_amount = 0 AND total_refund <> 0;
    UPDATE sale_return_items SET tax_net_total = line_total, tax_gross_total = line_total
      WHERE tax_amount = 0 AND tax_net_total = 0 AND tax_gross_total = 0
        AND return_id IN (SELECT id FROM sale_returns WHERE ${untaxedReturn});
    UPDATE sale_returns SET tax_net_refund = total_refund, tax_gross_refund = total_refund WHERE ${untaxedReturn};
    UPDATE stock_receipts SET credit_opened = 1 WHERE payment_status = 'credit' AND credit_opened <> 1`)
  // Debts go on by themselves only in the version that brings the switch: afterwards the owner's choice stands.
  if (added.has('business_settings.debts_enabled'))
    db.exec(`
      UPDATE business_settings SET debts_enabled = 1
      WHERE EXISTS (SELECT 1 FROM sales WHERE credit_customer_name IS NOT NULL)
         OR EXISTS (SELECT 1 FROM stock_receipts WHERE credit_opened = 1 OR payment_status = 'credit')`)
  if (added.has('stock_receipt_items.item_type_snapshot'))
    db.exec(`
      UPDATE stock_receipt_items SET item_type_snapshot =
        COALESCE((SELECT item_type FROM products WHERE products.id = stock_receipt_items.product_id), 'retail')`)
}

type Value = string | number

const flags = [0, 1]

/** Brings values outside their sets back into them: table, column, the values that stand, what any other becomes. */
const legalValues: readonly (readonly [table: string, column: string, legal: readonly Value[], fallback: Value])[] = [
  ['business_settings', 'business_type', businessTypes, 'retail'],
  ['business_settings', 'salesperson_show_stock', flags, 1],
  ['business_settings', 'salesperson_price_override_policy', priceOverridePolicies, 'none'],
  ['business_settings', 'require_shift_before_sale', flags, 0],
  ['business_settings', 'auto_generate_sku', flags, 1],
  ['business_settings', 'show_sku_field', flags, 1],
  ['business_settings', 'show_barcode_field', flags, 1],
  ['business_settings', 'debts_enabled', flags, 0],
  ['online_services', 'backup_interval_hours', backupIntervals, 24],
  ['online_services', 'report_language', reportLanguages, 'follow'],
  ['online_services', 'business_pulse_mode', pulseModes, 'important'],
  ['online_services', 'business_pulse_enabled', flags, 1],
  ['online_services', 'business_pulse_dashboard', flags, 1],
  ['online_services', 'business_pulse_email', flags, 1],
  ['online_services', 'business_pulse_pdf', flags, 1],
  ['online_services', 'report_daily_enabled', flags, 1],
  ['online_services', 'report_weekly_enabled', flags, 0],
  ['online_services', 'report_monthly_enabled', flags, 0],
  ['online_services', 'report_weekly_day', [0, 1, 2, 3, 4, 5, 6], 0],
  ['online_services', 'transaction_email_enabled', flags, 0],
  ['products', 'item_type', ['retail', 'stock', 'menu'], 'retail'],
  ['products', 'menu_production_mode', ['made_to_order', 'batch_prepared'], 'made_to_order'],
  ['stock_receipt_items', 'item_type_snapshot', ['retail', 'stock'], 'retail'],
]

const thresholds: readonly (readonly [column: string, missing: number])[] = [
  ['cash_variance_tolerance', 500],
  ['refund_approval_threshold', 50000],
  ['stock_variance_approval_threshold', 0],
]

function normalizeValues(db: Db): void {
  const inSql = (value: Value) => (typeof value === 'string' ? `'${value}'` : value)
  for (const [table, column, legal, fallback] of legalValues)
    db.exec(
      `UPDATE ${table} SET ${column} = ${inSql(fallback)} WHERE ${column} IS NULL OR ${column} NOT IN (${legal.map(inSql)})`,
    )
  for (const [column, missing] of thresholds)
    db.exec(
      `UPDATE business_settings SET ${column} = MAX(0, COALESCE(${column}, ${missing})) WHERE ${column} IS NULL OR ${column} < 0`,
    )
}

const defaultExpenseCategories = [
  'Rent',
  'Utilities',
  'Transport',
  'Salaries / Wages',
  'Internet',
  'Cleaning',
  'Maintenance',
  'Packaging',
  'Marketing',
  'Supplier-related expense',
  'Bank / MoMo charges',
  'Staff welfare',
  'Taxes / Fees',
  'Other',
]
const defaultPaymentMethods = [
  ['cash', 'Cash'],
  ['momo', 'Mobile Money'],
  ['card', 'Card / Bank'],
  ['other', 'Other'],
] as const

export function seedDefaults(db: Db): void {
  for (const name of defaultExpenseCategories)
    run(
      db,
      'INSERT INTO expense_categories (name) SELECT ?1 WHERE NOT EXISTS (SELECT 1 FROM expense_categories WHERE name = ?1)',
      name,
    )
  for (const [code, label] of defaultPaymentMethods)
    run(
      db,
      'INSERT INTO payment_methods (code, label) SELECT ?1, ?2 WHERE NOT EXISTS (SELECT 1 FROM payment_methods WHERE code = ?1)',
      code,
      label,
    )
}

/** Fixed texts, whatever the owner calls the methods today. */
function labelOldPayments(db: Db): void {
  const label = `CASE payment_method ${defaultPaymentMethods
    .slice(0, 3)
    .map(([code, text]) => `WHEN '${code}' THEN '${text}'`)
    .join(' ')} ELSE 'Other' END`
  const unlabelled = "COALESCE(payment_method_label, '') = ''"
  db.exec(`
    UPDATE sales SET payment_method_label = ${label} WHERE ${unfinishedSales} AND ${unlabelled};
    UPDATE expenses SET payment_method_label = ${label} WHERE ${unlabelled};`)
}

/** Every database has an identity from its first start on; nothing here ever changes one. */
function identify(db: Db): void {
  if (!get(db, 'SELECT 1 FROM business_identity WHERE id = 1'))
    insert(db, 'business_identity', { id: 1, business_id: randomUUID(), store_id: randomUUID() })
  if (!get(db, 'SELECT 1 FROM mobile_sync_state WHERE id = 1'))
    insert(db, 'mobile_sync_state', { id: 1, local_device_id: randomUUID() })
  const device = value<string>(db, 'SELECT local_device_id FROM mobile_sync_state WHERE id = 1')
  run(
    db,
    `INSERT OR IGNORE INTO linked_devices (device_id, device_name, platform, device_role, status)
     VALUES (?, 'Shop Laptop', 'windows', 'desktop_authority', 'active')`,
    device,
  )
}

/**
 * Capture triggers whose outbox is missing would make every write to their table fail. They are dropped by name; the
 * sync migration makes them again.
 */
export function dropOrphanedV2CaptureTriggers(db: Db): void {
  if (hasTable(db, 'v2_sync_outbox')) return
  const orphans = all<{ name: string }>(
    db,
    "SELECT name FROM sqlite_master WHERE type = 'trigger' AND sql LIKE '%v2_sync_outbox%'",
  )
  for (const { name } of orphans) {
    if (!/^[A-Za-z0-9_]+$/.test(name)) throw new Error('Unsafe SQLite trigger name during V2 migration repair')
    db.exec(`DROP TRIGGER ${name}`)
  }
}

/** Brings a database, new or from any earlier version, to the base schema. A second run changes nothing. */
export function ensureSchema(db: Db): void {
  const added = new Set<string>()
  for (const [table, columns] of Object.entries(baseTables)) {
    db.exec(`CREATE TABLE IF NOT EXISTS ${table} (${columns})`)
    for (const column of addColumns(db, table, laterColumns(columns))) added.add(`${table}.${column}`)
    if (table === 'cloud_continuity' || table === 'online_services')
      db.exec(`INSERT OR IGNORE INTO ${table} (id) VALUES (1)`)
  }
  for (const index of indexes) db.exec(`CREATE INDEX IF NOT EXISTS ${index}`)
  identify(db)
  upgradeRows(db, added)
  normalizeValues(db)
  seedDefaults(db)
  labelOldPayments(db)
}
