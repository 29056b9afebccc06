/*
 * Sets up the storage for currencies, money snapshots and purchase costs, and can be run again on
 * a database that already has it. The tables come first, then the guards on the three tables of
 * historical facts, then the starter currencies, and last the base currency. That order matters,
 * because each step writes to or refers to what an earlier one created. The base currency is
 * chosen from the business settings only while none is marked, so later runs leave an existing
 * choice alone.
 */
import { sqlTime } from '../../db/clock.ts'
import { immutable } from '../../db/schema.ts'
import { type Db, run, value } from '../../db/sql.ts'
import { FALLBACK_CURRENCY, normalizeCurrencyCodeV24 } from '../../shared/money.ts'

/**
 * Amounts are whole minor units, kept beside the precision they were written with, so a later
 * change to the catalog can't alter what an old row means. The fixed scale of 1000000 makes a rate
 * of 1.25 the integer 1250000. In business_currencies the CHECK keeps the base currency enabled,
 * and the partial unique index allows at most one base while any number of rows may hold 0.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS currency_catalog (
    code TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    symbol TEXT NOT NULL,
    decimal_precision INTEGER NOT NULL DEFAULT 2 CHECK (decimal_precision BETWEEN 0 AND 6),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS business_currencies (
    currency_code TEXT PRIMARY KEY REFERENCES currency_catalog(code),
    is_enabled INTEGER NOT NULL DEFAULT 1 CHECK (is_enabled IN (0, 1)),
    is_base INTEGER NOT NULL DEFAULT 0 CHECK (is_base IN (0, 1)),
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_by INTEGER REFERENCES users(id),
    CHECK (is_base = 0 OR is_enabled = 1)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_business_currencies_one_base ON business_currencies (is_base) WHERE is_base = 1;
  CREATE TABLE IF NOT EXISTS supplier_currency_preferences (
    supplier_id INTEGER PRIMARY KEY REFERENCES suppliers(id) ON DELETE CASCADE,
    currency_code TEXT NOT NULL REFERENCES currency_catalog(code),
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_by INTEGER REFERENCES users(id)
  );
  CREATE TABLE IF NOT EXISTS transaction_money_snapshots (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    owner_type TEXT NOT NULL,
    owner_id TEXT NOT NULL,
    component_key TEXT NOT NULL DEFAULT 'total',
    original_currency TEXT NOT NULL REFERENCES currency_catalog(code),
    original_amount_minor INTEGER NOT NULL CHECK (original_amount_minor >= 0),
    original_precision INTEGER NOT NULL CHECK (original_precision BETWEEN 0 AND 6),
    exchange_rate_scaled INTEGER NOT NULL CHECK (exchange_rate_scaled > 0),
    exchange_rate_scale INTEGER NOT NULL DEFAULT 1000000 CHECK (exchange_rate_scale = 1000000),
    base_currency TEXT NOT NULL REFERENCES currency_catalog(code),
    base_amount_minor INTEGER NOT NULL CHECK (base_amount_minor >= 0),
    base_precision INTEGER NOT NULL CHECK (base_precision BETWEEN 0 AND 6),
    rate_effective_at TEXT NOT NULL,
    rate_source TEXT NOT NULL CHECK (rate_source IN ('MANUAL', 'BANK', 'SUPPLIER', 'REFERENCE')),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (owner_type, owner_id, component_key)
  );
  CREATE INDEX IF NOT EXISTS idx_money_snapshot_owner ON transaction_money_snapshots (owner_type, owner_id);
  CREATE TABLE IF NOT EXISTS purchase_acquisition_costs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    receipt_id INTEGER NOT NULL REFERENCES stock_receipts(id) ON DELETE CASCADE,
    cost_type TEXT NOT NULL CHECK (cost_type IN ('FREIGHT', 'TRANSPORT', 'HANDLING', 'BANK_FEE', 'FX_FEE', 'OTHER')),
    amount_minor INTEGER NOT NULL CHECK (amount_minor >= 0),
    base_currency TEXT NOT NULL REFERENCES currency_catalog(code),
    note TEXT,
    created_by INTEGER REFERENCES users(id),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_purchase_acquisition_costs_receipt ON purchase_acquisition_costs (receipt_id);
  CREATE TABLE IF NOT EXISTS stock_receipt_landed_costs (
    receipt_item_id INTEGER PRIMARY KEY REFERENCES stock_receipt_items(id) ON DELETE CASCADE,
    purchase_base_amount_minor INTEGER NOT NULL CHECK (purchase_base_amount_minor >= 0),
    acquisition_cost_allocated_minor INTEGER NOT NULL CHECK (acquisition_cost_allocated_minor >= 0),
    landed_base_amount_minor INTEGER NOT NULL CHECK (landed_base_amount_minor >= 0),
    landed_unit_cost_base INTEGER NOT NULL CHECK (landed_unit_cost_base >= 0),
    base_currency TEXT NOT NULL REFERENCES currency_catalog(code),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );`

/**
 * The last value is the number of decimals: 1500 minor units are 1500 RWF, but 15.00 USD.
 */
const firstCurrencies = [
  ['RWF', 'Rwandan Franc', 'RWF', 0],
  ['USD', 'US Dollar', '$', 2],
  ['CNY', 'Chinese Yuan', '¥', 2],
] as const

/**
 * Creates what is missing and makes sure that there is a base currency. It runs at every start; whatever empties the
 * business's currencies must run it again.
 */
export function migrateTradingMoneyV24(db: Db): void {
  // IF NOT EXISTS skips a table that is already there, so a column added to the text above reaches
  // new databases only.
  db.exec(tables)
  // For 'acquisition costs' and 'acquisition_cost' this passes the message "Historical acquisition
  // costs are immutable" and the name trg_acquisition_cost_immutable.
  const guard = (table: string, facts: string, names: string) =>
    immutable(db, table, `Historical ${facts} are immutable`, `trg_${names}_immutable`)
  guard('transaction_money_snapshots', 'money snapshots', 'money_snapshot')
  guard('purchase_acquisition_costs', 'acquisition costs', 'acquisition_cost')
  guard('stock_receipt_landed_costs', 'landed costs', 'landed_cost')

  // OR IGNORE leaves a known code with its stored name, symbol and precision. It also skips a row
  // that breaks a CHECK, so a precision of 7 would add nothing and raise no error.
  const addCurrency = (code: string, name: string, symbol: string, precision: number) =>
    run(
      db,
      'INSERT OR IGNORE INTO currency_catalog (code, name, symbol, decimal_precision, created_at) VALUES (?, ?, ?, ?, ?)',
      code,
      name,
      symbol,
      precision,
      sqlTime(),
    )
  for (const [code, name, symbol, precision] of firstCurrencies) addCurrency(code, name, symbol, precision)

  // From here on no row is marked as base, so the insert below can't collide with the one-base
  // index.
  if (value(db, 'SELECT 1 FROM business_currencies WHERE is_base = 1')) return
  const code = settingsCurrency(db)
  // The catalog row must exist before business_currencies refers to it. A code outside the starter
  // list gets itself as name and symbol, and 2 decimals; RWF is already there and keeps its 0.
  addCurrency(code, code, code, 2)
  // The currency may be listed already, perhaps disabled. Both flags are set in one statement
  // because the CHECK refuses a base that is not enabled.
  run(
    db,
    `INSERT INTO business_currencies (currency_code, is_enabled, is_base, updated_at) VALUES (?, 1, 1, ?)
     ON CONFLICT (currency_code) DO UPDATE SET is_enabled = 1, is_base = 1, updated_at = excluded.updated_at`,
    code,
    sqlTime(),
  )
}

/** The currency that the business named before it could choose several. */
function settingsCurrency(db: Db): string {
  // The query stands outside the try: a missing business_settings table still stops the migration,
  // while an unusable value does not.
  const stored = value(db, 'SELECT currency FROM business_settings WHERE id = 1')
  try {
    return normalizeCurrencyCodeV24(stored)
  } catch {
    // A stored value that the normalizer refuses ends here, so there is a code to make the base in
    // any case.
    return FALLBACK_CURRENCY
  }
}
