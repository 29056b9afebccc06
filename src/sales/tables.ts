/*
 * Brings the database up to what sales need for payments and customers. It creates the two tables
 * with their indexes where they are missing, and fills the payments from older sales when that
 * table is new. Then it maps the payments table and adds the customer to sales.
 */
import { mapTable } from '../db/globalIds.ts'
import { addColumns, hasTable } from '../db/schema.ts'
import type { Db } from '../db/sql.ts'
import { isCreditSale } from './balance.ts'

/** How each sale was paid, and who may owe for one: sales and their lines themselves are base tables. */
export function migrateSales(db: Db): void {
  // Has to be asked before the CREATE below: afterwards the table exists in any case, and older
  // sales would be left without payments.
  const hadPayments = hasTable(db, 'sale_payments')
  db.exec(`
    CREATE TABLE IF NOT EXISTS sale_payments (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      sale_id INTEGER NOT NULL REFERENCES sales(id),
      payment_method TEXT NOT NULL CHECK (payment_method IN ('cash', 'momo', 'card', 'other')),
      payment_method_label TEXT NOT NULL,
      amount INTEGER NOT NULL CHECK (amount > 0),
      reference TEXT,
      shift_id INTEGER REFERENCES shifts(id),
      received_by INTEGER NOT NULL REFERENCES users(id),
      source_key TEXT UNIQUE,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_sale_payments_sale ON sale_payments (sale_id, id);
    CREATE TABLE IF NOT EXISTS customers (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      phone TEXT,
      email TEXT,
      address TEXT,
      notes TEXT,
      is_active INTEGER NOT NULL DEFAULT 1,
      created_by INTEGER REFERENCES users(id),
      updated_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_customers_active_name ON customers (is_active, name COLLATE NOCASE);
    CREATE INDEX IF NOT EXISTS idx_customers_phone ON customers (phone);`)
  if (!hadPayments) payOldSales(db)
  mapTable(db, 'sale_payments', 'sale_payment')
  // Nullable, so sales already stored remain valid without a customer.
  addColumns(db, 'sales', ['customer_id INTEGER REFERENCES customers(id)'])
}

/** The earliest versions kept no payments: each sale had one method, by which it was paid whole or owed. */
function payOldSales(db: Db): void {
  // Sales of 0 are left out because the table's CHECK demands an amount above 0, and credit sales
  // because they were owed. The shift is kept for cash alone. Sale 7 gets the key
  // "sale:7:payment:1", and as keys are UNIQUE, a second run would fail and not pay it twice.
  db.exec(`
    INSERT INTO sale_payments
        (sale_id, payment_method, payment_method_label, amount, shift_id, received_by, source_key, created_at)
      SELECT id, payment_method, payment_method_label, total, iif(payment_method = 'cash', shift_id, NULL),
        salesperson_id, 'sale:' || id || ':payment:1', created_at
      FROM sales WHERE total > 0 AND NOT ${isCreditSale('sales')}`)
}
