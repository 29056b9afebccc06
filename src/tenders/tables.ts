/*
 * Builds the tender part of the SQLite schema from strings. Column fragments that several tables
 * share are spliced into the table bodies, and the index lists name columns of those tables.
 * `migrateTenderV24` turns all of it into statements in a fixed order: tables, one column added
 * later, plain indexes, unique indexes, immutability, then the bid safeguards. Tables and indexes
 * are created with IF NOT EXISTS, so an edit to a body or an index here reaches new databases
 * only; an existing one needs a step of its own.
 */
import { addColumns, immutable } from '../db/schema.ts'
import type { Db } from '../db/sql.ts'
import { TENDER_FULFILMENT_MODES, TENDER_READINESS, TENDER_STATUSES } from '../shared/tenders/vocabulary.ts'
import { migrateTenderBidSafeguardsV24 } from './bid/history.ts'

/**
 * With AUTOINCREMENT SQLite does not hand out the id of a deleted row again, so an old id noted
 * elsewhere can't come to mean a newer record.
 */
const id = 'id INTEGER PRIMARY KEY AUTOINCREMENT'
/**
 * The delete rule is left to each table. Lines, quotes, reservations, requirements, purchase
 * receipts and documents append ON DELETE CASCADE. Deliveries, invoices, collections and costs use
 * the fragment bare, so where foreign keys are enforced a tender that has one of them can't be
 * deleted.
 */
const ofTender = 'tender_id INTEGER NOT NULL REFERENCES tenders(id)'
/**
 * Purchase requirements append UNIQUE as well, which allows one requirement per line. Delivery
 * lines append nothing, so a line that was delivered holds its row in place.
 */
const ofLine = 'tender_line_id INTEGER NOT NULL REFERENCES tender_lines(id)'
/**
 * Holds no column name, unlike the two fragments above: write the name before it, as in
 * `created_by ${author}`.
 */
const author = 'INTEGER NOT NULL REFERENCES users(id)'
/**
 * SQLite fills this in as UTC text on insert only. An `updated_at` column doesn't move by itself;
 * the UPDATE has to set it.
 */
const time = 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP'
/**
 * Whole minor units, so sums stay exact. There is no CHECK on the sign, which lets an expected
 * margin be negative.
 */
const amount = 'INTEGER NOT NULL DEFAULT 0'
/**
 * REAL, because goods may be counted in fractions. Differences can therefore carry binary noise,
 * which is why `leftOf` in values.ts and the delivery query in views.ts round to six decimals.
 */
const quantity = 'REAL NOT NULL DEFAULT 0'

/**
 * `among('kind', ['credit', 'refund'])` gives `CHECK (kind IN ('credit', 'refund'))`. The words go
 * in unescaped, so none may contain a single quote. The list is frozen when the table is created:
 * a word added to the vocabulary later is still refused by an existing table.
 */
const among = (column: string, words: readonly string[]) => `CHECK (${column} IN ('${words.join("', '")}'))`
/**
 * SQLite has no boolean type, so the CHECK keeps the column to 0 and 1. `flag('is_required', 1)`
 * starts as set, `flag('is_complete')` as unset.
 */
const flag = (column: string, preset = 0) => `${column} INTEGER NOT NULL DEFAULT ${preset} CHECK (${column} IN (0, 1))`
/**
 * The first word is also the default, so the order of a list matters: `['active', 'fulfilled',
 * 'released']` makes a new reservation active. Putting another word first changes the starting
 * state in new databases.
 */
const status = (words: readonly string[]) => `status TEXT NOT NULL DEFAULT '${words[0]}' ${among('status', words)}`

const currency = 'currency_code TEXT NOT NULL, currency_precision INTEGER NOT NULL DEFAULT 0'
/**
 * Each record keeps the base currency it was converted to. `readConversion` compares it with the
 * present one before it reuses a record's rate.
 */
const base = 'base_currency TEXT NOT NULL, base_precision INTEGER NOT NULL DEFAULT 0'
/**
 * The rate is a whole number of millionths: 1.25 base units for one unit of the currency is stored
 * as 1250000. The second CHECK pins the scale, so no row can need another divisor.
 */
const rate = `exchange_rate_scaled INTEGER NOT NULL CHECK (exchange_rate_scaled > 0),
    exchange_rate_scale INTEGER NOT NULL DEFAULT 1000000 CHECK (exchange_rate_scale = 1000000)`
/**
 * There is no default, so an insert must name a source; `currencyColumns` takes 'MANUAL' when it
 * is given none.
 */
const rateSource = `rate_source TEXT NOT NULL ${among('rate_source', ['MANUAL', 'BANK', 'SUPPLIER', 'REFERENCE'])}`
/**
 * Net, tax and gross, once in the quoted currency and once in the base currency. Both `tenders`
 * and `tender_lines` splice this in, so a change here touches both.
 */
const quoted = `quoted_net_minor ${amount}, quoted_tax_minor ${amount}, quoted_gross_minor ${amount},
    quoted_net_base ${amount}, quoted_tax_base ${amount}, quoted_gross_base ${amount}`
/** A fact that may be sent twice and is recorded once. */
const requested = `reason TEXT NOT NULL, reference TEXT NOT NULL,
    request_id TEXT NOT NULL UNIQUE, fingerprint TEXT NOT NULL,
    recorded_by ${author}, created_at ${time}`

/**
 * Each key is a table name and each value the text between its brackets. SQLite wants table
 * constraints such as `UNIQUE (tender_id, line_no)` after the last column, so new columns go above
 * them. A UNIQUE column without NOT NULL, such as `tender_number`, still accepts many rows with
 * NULL.
 */
const tables = {
  tenders: `${id},
    tender_number TEXT UNIQUE,
    title TEXT NOT NULL,
    procuring_entity TEXT NOT NULL,
    customer_id INTEGER REFERENCES customers(id),
    reference TEXT, project_name TEXT, deadline TEXT, eligibility_notes TEXT,
    ${status(TENDER_STATUSES)},
    ${currency}, ${base}, ${rate}, ${rateSource}, rate_effective_at TEXT NOT NULL,
    tax_profile_id INTEGER REFERENCES tender_tax_profiles(id),
    tax_name_snapshot TEXT,
    tax_rate_bps_snapshot INTEGER NOT NULL DEFAULT 0,
    tax_price_mode_snapshot TEXT NOT NULL DEFAULT 'exclusive'
      ${among('tax_price_mode_snapshot', ['exclusive', 'inclusive'])},
    ${quoted},
    expected_cost_base ${amount}, expected_margin_base ${amount}, expected_margin_bps ${amount},
    contract_reference TEXT, award_date TEXT, notes TEXT,
    created_by ${author}, updated_by ${author},
    revision INTEGER NOT NULL DEFAULT 1,
    submitted_at TEXT, evaluated_at TEXT, won_at TEXT, lost_at TEXT, cancelled_at TEXT, closed_at TEXT,
    created_at ${time}, updated_at ${time}`,
  tender_lines: `${id},
    ${ofTender} ON DELETE CASCADE,
    line_no INTEGER NOT NULL,
    product_id INTEGER REFERENCES products(id),
    line_kind TEXT NOT NULL ${among('line_kind', ['stock', 'service'])},
    description TEXT NOT NULL,
    specification TEXT,
    fulfilment_mode TEXT NOT NULL ${among('fulfilment_mode', TENDER_FULFILMENT_MODES)},
    quantity REAL NOT NULL CHECK (quantity > 0),
    unit TEXT NOT NULL,
    quoted_unit_price_minor ${amount},
    ${quoted},
    expected_stock_qty ${quantity}, expected_purchase_qty ${quantity},
    expected_stock_cost_base ${amount}, expected_purchase_cost_base ${amount}, expected_service_cost_base ${amount},
    expected_logistics_cost_base ${amount}, expected_other_cost_base ${amount}, expected_cost_base ${amount},
    readiness TEXT NOT NULL DEFAULT 'awaiting_supplier' ${among('readiness', TENDER_READINESS)},
    delivered_quantity ${quantity},
    actual_cost_base ${amount},
    notes TEXT,
    created_at ${time}, updated_at ${time},
    UNIQUE (tender_id, line_no)`,
  tender_supplier_quotes: `${id},
    ${ofTender} ON DELETE CASCADE,
    ${ofLine} ON DELETE CASCADE,
    supplier_id INTEGER REFERENCES suppliers(id),
    supplier_name_snapshot TEXT,
    ${currency},
    quoted_quantity REAL NOT NULL CHECK (quoted_quantity > 0),
    unit_cost_minor ${amount}, original_total_minor ${amount},
    ${rate}, ${base},
    base_cost ${amount}, logistics_base ${amount},
    tax_treatment TEXT, validity_date TEXT, lead_time_days INTEGER,
    ${rateSource}, rate_effective_at TEXT NOT NULL,
    ${flag('is_selected')},
    notes TEXT,
    created_by ${author}, created_at ${time}`,
  tender_stock_reservations: `${id},
    ${ofTender} ON DELETE CASCADE,
    ${ofLine} ON DELETE CASCADE,
    product_id INTEGER NOT NULL REFERENCES products(id),
    quantity_reserved ${quantity}, quantity_dispatched ${quantity}, quantity_released ${quantity},
    ${status(['active', 'fulfilled', 'released'])},
    reserved_by ${author}, reserved_at ${time}, updated_at ${time},
    UNIQUE (tender_line_id, product_id)`,
  tender_purchase_requirements: `${id},
    ${ofTender} ON DELETE CASCADE,
    ${ofLine} ON DELETE CASCADE UNIQUE,
    product_id INTEGER REFERENCES products(id),
    required_quantity REAL NOT NULL CHECK (required_quantity > 0),
    ordered_quantity ${quantity}, received_quantity ${quantity},
    ${status(['needed', 'sourcing', 'ordered', 'part_received', 'received', 'cancelled'])},
    selected_supplier_quote_id INTEGER REFERENCES tender_supplier_quotes(id),
    notes TEXT,
    created_by ${author}, updated_by ${author}, created_at ${time}, updated_at ${time}`,
  tender_purchase_receipts: `${id},
    ${ofTender} ON DELETE CASCADE,
    ${ofLine} ON DELETE CASCADE,
    purchase_requirement_id INTEGER NOT NULL REFERENCES tender_purchase_requirements(id) ON DELETE CASCADE,
    stock_receipt_id INTEGER NOT NULL REFERENCES stock_receipts(id),
    stock_receipt_item_id INTEGER NOT NULL REFERENCES stock_receipt_items(id),
    product_id INTEGER NOT NULL REFERENCES products(id),
    quantity_received REAL NOT NULL CHECK (quantity_received > 0),
    created_by ${author}, created_at ${time},
    UNIQUE (purchase_requirement_id, stock_receipt_item_id)`,
  tender_documents: `${id},
    ${ofTender} ON DELETE CASCADE,
    document_type TEXT NOT NULL DEFAULT 'submission',
    label TEXT NOT NULL,
    uri TEXT,
    ${flag('is_required', 1)}, ${flag('is_complete')},
    notes TEXT,
    updated_by ${author}, created_at ${time}, updated_at ${time}`,
  tender_deliveries: `${id},
    ${ofTender},
    delivery_number TEXT UNIQUE,
    ${status(['dispatched', 'accepted', 'rejected'])},
    recipient_name TEXT, acceptance_note TEXT,
    dispatched_by ${author}, dispatched_at ${time},
    accepted_at TEXT, rejected_at TEXT, notes TEXT`,
  tender_delivery_lines: `${id},
    delivery_id INTEGER NOT NULL REFERENCES tender_deliveries(id) ON DELETE CASCADE,
    ${ofLine},
    product_id INTEGER REFERENCES products(id),
    quantity REAL NOT NULL CHECK (quantity > 0),
    unit TEXT NOT NULL,
    actual_unit_cost_base ${amount}, actual_cost_base ${amount},
    ${flag('stock_mutated')}`,
  tender_invoices: `${id},
    ${ofTender},
    invoice_number TEXT UNIQUE,
    ${currency}, ${rate}, ${base}, rate_source TEXT NOT NULL, rate_effective_at TEXT NOT NULL,
    net_minor ${amount}, tax_minor ${amount}, gross_minor ${amount},
    net_base ${amount}, tax_base ${amount}, gross_base ${amount},
    due_date TEXT,
    ${status(['unpaid', 'part_paid', 'paid', 'cancelled'])},
    notes TEXT,
    created_by ${author}, created_at ${time}`,
  tender_collections: `${id},
    ${ofTender},
    invoice_id INTEGER NOT NULL REFERENCES tender_invoices(id),
    ${currency},
    original_amount_minor INTEGER NOT NULL CHECK (original_amount_minor > 0),
    ${rate}, ${base},
    base_amount INTEGER NOT NULL CHECK (base_amount > 0),
    rate_source TEXT NOT NULL, rate_effective_at TEXT NOT NULL,
    payment_method TEXT NOT NULL,
    reference TEXT, notes TEXT,
    received_by ${author}, created_at ${time}`,
  tender_costs: `${id},
    ${ofTender},
    tender_line_id INTEGER REFERENCES tender_lines(id),
    cost_type TEXT NOT NULL,
    amount_base ${amount},
    description TEXT,
    recorded_by ${author}, created_at ${time}`,
  tender_invoice_corrections_v24: `id INTEGER PRIMARY KEY,
    invoice_id INTEGER NOT NULL REFERENCES tender_invoices(id),
    kind TEXT NOT NULL ${among('kind', ['credit', 'refund'])},
    amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
    net_base INTEGER NOT NULL CHECK (net_base >= 0),
    tax_base INTEGER NOT NULL CHECK (tax_base >= 0),
    gross_base INTEGER NOT NULL CHECK (gross_base >= 0),
    ${requested}`,
  tender_transit_losses_v24: `id INTEGER PRIMARY KEY,
    delivery_line_id INTEGER NOT NULL REFERENCES tender_delivery_lines(id),
    quantity REAL NOT NULL CHECK (quantity > 0),
    ${requested}`,
}

/**
 * Each entry is the text after CREATE INDEX IF NOT EXISTS, and SQLite compares the name alone:
 * other columns under an old name change nothing where that index exists. `base_amount` stands in
 * the collections index so that a sum per invoice can be read without visiting the table. SQLite
 * uses the partial index on `audit_logs` only for queries that ask for that same action.
 */
const indexes = [
  'idx_tenders_status_deadline ON tenders (status, deadline)',
  'idx_tender_lines_tender ON tender_lines (tender_id, line_no)',
  'idx_tender_lines_readiness ON tender_lines (tender_id, readiness)',
  'idx_tender_supplier_quotes_line ON tender_supplier_quotes (tender_line_id, is_selected)',
  'idx_tender_supplier_quotes_tender ON tender_supplier_quotes (tender_id)',
  'idx_tender_reservations_product ON tender_stock_reservations (product_id, status)',
  'idx_tender_reservations_tender ON tender_stock_reservations (tender_id)',
  'idx_tender_requirements_tender ON tender_purchase_requirements (tender_id)',
  'idx_tender_purchase_receipts_receipt ON tender_purchase_receipts (stock_receipt_id, stock_receipt_item_id)',
  'idx_tender_purchase_receipts_requirement ON tender_purchase_receipts (purchase_requirement_id)',
  'idx_tender_purchase_receipts_tender ON tender_purchase_receipts (tender_id)',
  'idx_tender_documents_tender ON tender_documents (tender_id)',
  'idx_tender_deliveries_tender ON tender_deliveries (tender_id)',
  'idx_tender_delivery_lines_delivery ON tender_delivery_lines (delivery_id)',
  'idx_tender_invoices_tender ON tender_invoices (tender_id)',
  'idx_tender_collections_invoice ON tender_collections (invoice_id, base_amount)',
  'idx_tender_collections_tender ON tender_collections (tender_id)',
  'idx_tender_collections_created ON tender_collections (created_at)',
  'idx_tender_costs_tender ON tender_costs (tender_id)',
  'idx_tender_invoice_corrections_v24 ON tender_invoice_corrections_v24 (invoice_id)',
  // Only the activity log knows whether the goods of a rejected delivery have come back.
  "idx_tender_delivery_status ON audit_logs (entity_id) WHERE action = 'TENDER_DELIVERY_STATUS'",
]

/**
 * These refuse a second recording. NOCASE makes 'CN-7' and 'cn-7' the same reference for one
 * invoice and kind, yet a credit and a refund may share it. The last one lets a dispatch request
 * id appear once in the activity log; entries without an id are left out and don't collide.
 */
const uniqueIndexes = [
  'uniq_tender_correction_reference_v24 ON tender_invoice_corrections_v24 (invoice_id, kind, reference COLLATE NOCASE)',
  'uniq_tender_transit_reference_v24 ON tender_transit_losses_v24 (delivery_line_id, reference COLLATE NOCASE)',
  `idx_tender_dispatch_request_v24 ON audit_logs (json_extract(details, '$.requestId'))
     WHERE action = 'TENDER_DELIVERY_DISPATCHED' AND json_extract(details, '$.requestId') IS NOT NULL`,
]

/**
 * `audit_logs` must exist before this runs, since indexes are put on it and it isn't created here.
 */
export function migrateTenderV24(db: Db): void {
  // SQLite doesn't look for a referenced table at creation, so `tenders` may point to
  // `tender_tax_profiles`, which is not among these.
  for (const [name, columns] of Object.entries(tables)) db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`)
  // Kept out of the table body so that tables created earlier get it too. SQLite accepts a new NOT
  // NULL column only with a default other than NULL; `quantity` brings 0, and older rows read as
  // nothing lost.
  addColumns(db, 'tender_delivery_lines', [`lost_quantity ${quantity} CHECK (lost_quantity >= 0)`])
  for (const index of indexes) db.exec(`CREATE INDEX IF NOT EXISTS ${index}`)
  // Fails if rows already break the rule, and the steps below then don't run.
  for (const index of uniqueIndexes) db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS ${index}`)
  // The two tables that splice in `requested` have neither a status nor an `updated_at`: nothing
  // in a row is meant to change.
  immutable(db, 'tender_invoice_corrections_v24', 'Tender corrections are immutable', 'imm_tender_corrections')
  immutable(db, 'tender_transit_losses_v24', 'Transit loss facts are immutable', 'imm_tender_transit')
  // Last, so that it finds the tender tables and indexes in place.
  migrateTenderBidSafeguardsV24(db)
}
