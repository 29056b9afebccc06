import { unfinishedSaleItems, unfinishedSales } from './baseSchema.ts'
import { type Db, value } from './sql.ts'

/** A query finds these entries by their index only when it names them in the same words. */
export const failedBackups = "action IN ('CONTINUITY_BACKUP_FAILED', 'OFFSITE_BACKUP_FAILED')"

/** Nearly every movement is a sale's. Whoever looks for the others says so in these words, and reads none of those. */
export const besideSales = "movement_type <> 'SALE'"

/** Among these are the goods that a tender or an order got or gave back. A product's sales would bury them. */
export const corrections = "movement_type IN ('CORRECTION', 'CUSTOMER_RETURN')"

/**
 * What a long history needs to stay fast, beside the indexes that come with the tables. They are made last, when every
 * table stands.
 */
const hotIndexes: readonly (readonly [name: string, table: string, columns: string, rows?: string])[] = [
  ['idx_sales_unfinished', 'sales', 'id', unfinishedSales],
  ['idx_sale_items_unfinished', 'sale_items', 'id', unfinishedSaleItems],
  ['idx_v2_outbox_entity', 'v2_sync_outbox', 'entity_id, event_type'],
  ['idx_v2_outbox_unsent', 'v2_sync_outbox', 'event_type', "status = 'pending'"],
  ['idx_v2_inbox_unapplied', 'v2_sync_inbox', 'event_id', 'applied_at IS NULL'],
  ['idx_v2_quarantine_open', 'v2_sync_quarantine', 'event_id', 'resolved_at IS NULL'],
  ['idx_sale_items_sale', 'sale_items', 'sale_id'],
  ['idx_sale_items_product', 'sale_items', 'product_id'],
  ['idx_service_order_items_product', 'service_order_items', 'product_id'],
  ['idx_movements_sale', 'inventory_movements', 'sale_id'],
  ['idx_movements_awaiting_sale', 'inventory_movements', 'awaited_sale', 'awaited_sale IS NOT NULL'],
  ['idx_movements_received', 'inventory_movements', 'product_id', "movement_type = 'RECEIVE'"],
  ['idx_movements_beside_sales', 'inventory_movements', 'created_at', besideSales],
  ['idx_movements_corrections', 'inventory_movements', 'product_id', corrections],
  ['idx_receipt_items_receipt', 'stock_receipt_items', 'receipt_id, product_id'],
  ['idx_receipt_items_product', 'stock_receipt_items', 'product_id'],
  ['idx_sales_customer', 'sales', 'customer_id', 'customer_id IS NOT NULL'],
  ['idx_sales_quoted', 'sales', 'source_quote_entity_id', 'source_quote_entity_id IS NOT NULL'],
  ['idx_supplier_payments_receipt', 'supplier_credit_payments', 'receipt_id, amount'],
  ['idx_movements_supplier', 'inventory_movements', 'supplier_id, movement_type', 'supplier_id IS NOT NULL'],
  ['idx_count_items_uncounted', 'stock_count_items', 'count_id', 'counted_qty IS NULL'],
  ['idx_count_items_variance', 'stock_count_items', 'count_id', 'variance_qty <> 0'],
  ['idx_sale_payments_created', 'sale_payments', 'created_at'],
  // Holds all that the lists of debts read of a sale: the rows themselves lie scattered over the whole history.
  [
    'idx_sales_credit',
    'sales',
    'credit_customer_name, credit_customer_phone, status, total, credit_due_date, sale_number, salesperson_id',
    'credit_customer_name IS NOT NULL',
  ],
  ['idx_credit_payments_amount', 'customer_credit_payments', 'sale_id, amount'],
  ['idx_credit_payments_created', 'customer_credit_payments', 'created_at'],
  ['idx_returns_created', 'sale_returns', 'created_at'],
  ['idx_voids_created', 'sale_voids', 'created_at'],
  ['idx_stock_receipts_created', 'stock_receipts', 'created_at'],
  ['idx_supplier_payments_created', 'supplier_credit_payments', 'created_at'],
  ['idx_cost_history_created', 'cost_history', 'created_at'],
  ['idx_audit_failed_backups', 'audit_logs', 'action', failedBackups],
  ['idx_shifts_started', 'shifts', 'started_at'],
  ['idx_shifts_ended', 'shifts', 'ended_at'],
  ['idx_sale_payments_shift', 'sale_payments', 'shift_id', 'shift_id IS NOT NULL'],
  ['idx_credit_payments_shift', 'customer_credit_payments', 'shift_id', 'shift_id IS NOT NULL'],
  ['idx_returns_shift', 'sale_returns', 'shift_id', 'shift_id IS NOT NULL'],
  // A file's time stands behind its bytes: without this a listing reads through every file.
  [
    'idx_quotation_originals_listed',
    'quotation_originals_v24',
    'quotation_id, business_id, name, mime_type, size, sha256, created_at',
  ],
]

/** An index whose line above has changed is made anew: else only new businesses would get the change. */
export function createHotIndexes(db: Db): void {
  for (const [name, table, columns, rows] of hotIndexes) {
    const wanted = `CREATE INDEX ${name} ON ${table} (${columns})${rows ? ` WHERE ${rows}` : ''}`
    if (value(db, "SELECT sql FROM sqlite_master WHERE type = 'index' AND name = ?", name) !== wanted)
      db.exec(`DROP INDEX IF EXISTS ${name}; ${wanted}`)
  }
}
