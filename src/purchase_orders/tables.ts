/*
 * Builds the SQLite schema for customer orders: the orders with their lines, evidence of delivery,
 * billing, sourcing and returns, and the snapshots and publication records kept about them. Short
 * column fragments are pasted into one map from table name to column list, so a change to a
 * fragment reaches each table that uses it. The exported migration runs that map first and then
 * the index list, because the later steps work on tables which must already stand. After that it
 * fills in supplier names, gives the delivery evidence its global ids and puts the guards on the
 * recorded facts.
 */
import { mapTable } from '../db/globalIds.ts'
import { addColumns, immutable } from '../db/schema.ts'
import type { Db } from '../db/sql.ts'
import { addSendingDevice } from '../journal/copies.ts'

/**
 * Left open at the end so that a table can add to it: orders and their lines append AUTOINCREMENT,
 * which keeps SQLite from giving a deleted row's id to a new one.
 */
const id = 'id INTEGER PRIMARY KEY'
/**
 * Tables built on this carry their global id in a column of their own. Those that start from the
 * bare id have none, which is why nameEvidence maps three of them separately.
 */
const fact = `${id}, entity_id TEXT NOT NULL UNIQUE`
/**
 * Has no ON DELETE rule, so with foreign keys enforced an order cannot be deleted while such a row
 * points at it. Only the order lines append ON DELETE CASCADE.
 */
const ofOrder = 'order_id INTEGER NOT NULL REFERENCES customer_orders_v24(id)'
const ofLine = 'order_line_id INTEGER NOT NULL REFERENCES customer_order_lines_v24(id)'
const ofInvoice = 'invoice_id INTEGER NOT NULL REFERENCES customer_po_billing_invoices_v24(id)'
const ofAssignment = 'assignment_id INTEGER NOT NULL REFERENCES customer_po_sourcing_v24(id)'
const supplier = 'supplier_id INTEGER REFERENCES suppliers(id)'
/**
 * Nullable as it stands, since a return may have no stock movement. The warehouse table appends
 * NOT NULL UNIQUE, so there one movement can back one row at most.
 */
const movement = 'movement_id INTEGER REFERENCES inventory_movements(id)'
/**
 * Only the type and the reference: the column name goes in front, as in "recorded_by" or
 * "created_by".
 */
const user = 'INTEGER NOT NULL REFERENCES users(id)'
const created = 'created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP'
/**
 * Refuses zero and negative quantities. The sourcing, receipt and return tables spell out a
 * quantity column without this check, so there the database accepts any number.
 */
const quantity = 'quantity REAL NOT NULL CHECK (quantity > 0)'
/**
 * Whole minor units. The database does not check that net and tax add up to gross; whoever writes
 * the row must see to that.
 */
const amounts = 'net_minor INTEGER NOT NULL, tax_minor INTEGER NOT NULL, gross_minor INTEGER NOT NULL'
/**
 * Identifies the request that made a row. The fragment alone does not stop a repeat: each table
 * adds its own UNIQUE over request_id and the parent, so the same request id may occur again under
 * another order or assignment.
 */
const requested = 'request_id TEXT NOT NULL, fingerprint TEXT NOT NULL'
const billingRequest = 'request_id TEXT NOT NULL, request_fingerprint TEXT NOT NULL'
const proof = 'proof_reference TEXT COLLATE NOCASE NOT NULL, proof_line_number INTEGER NOT NULL'
/**
 * Already brings fingerprint and recorded_by. A table that used it together with the request
 * fragment or a second recorded_by would name a column twice, and SQLite would refuse to create
 * it.
 */
const signed = `recipient_name TEXT NOT NULL, accepted_date TEXT NOT NULL, fingerprint TEXT NOT NULL, recorded_by ${user}`
/**
 * Must end with data_epoch, because customer_orders_v24 appends its CHECK right behind it.
 */
const scope = 'business_id TEXT NOT NULL, branch_id TEXT NOT NULL, data_epoch INTEGER NOT NULL'

/** Money that came in for an invoice, or went back. */
const settlement = `${fact}, ${ofInvoice}, ${billingRequest},
    payment_date TEXT NOT NULL, payment_method TEXT NOT NULL, reference TEXT COLLATE NOCASE NOT NULL,
    amount_minor INTEGER NOT NULL CHECK (amount_minor > 0), base_amount INTEGER NOT NULL,
    received_by ${user}, ${created},
    UNIQUE (invoice_id, request_id), UNIQUE (invoice_id, reference)`

/**
 * Within each entry the columns come first and the table constraints last, as SQLite demands. The
 * UNIQUE rules of an order take no notice of its status, so a cancelled order still occupies its
 * customer reference within the same business, branch and epoch. Editing an entry changes new
 * databases only; a table that already exists needs its column added separately, as
 * keepSupplierNames does.
 */
const tables = {
  customer_orders_v24: `${id} AUTOINCREMENT, entity_id TEXT NOT NULL UNIQUE,
    order_number TEXT NOT NULL UNIQUE,
    ${scope} CHECK (data_epoch > 0),
    ${billingRequest},
    customer_id INTEGER NOT NULL REFERENCES customers(id), customer_entity_id TEXT NOT NULL,
    customer_name_snapshot TEXT NOT NULL, customer_snapshot_json TEXT NOT NULL, customer_reference TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'confirmed' CHECK (status IN ('confirmed', 'cancelled')),
    origin_kind TEXT NOT NULL CHECK (origin_kind IN ('direct', 'quotation', 'tender')),
    origin_local_id INTEGER, origin_entity_id TEXT, origin_revision INTEGER, origin_snapshot_json TEXT NOT NULL,
    currency_code TEXT NOT NULL, currency_precision INTEGER NOT NULL, terms_json TEXT NOT NULL,
    order_date TEXT NOT NULL, delivery_deadline TEXT, destination TEXT,
    responsible_user_id INTEGER REFERENCES users(id), notes TEXT,
    revision INTEGER NOT NULL DEFAULT 1,
    created_by ${user}, ${created},
    UNIQUE (business_id, branch_id, data_epoch, request_id),
    UNIQUE (business_id, branch_id, data_epoch, customer_id, customer_reference)`,
  customer_order_lines_v24: `${id} AUTOINCREMENT, entity_id TEXT NOT NULL UNIQUE,
    ${ofOrder} ON DELETE CASCADE,
    line_no INTEGER NOT NULL, source_line_id TEXT,
    product_id INTEGER REFERENCES products(id), product_entity_id TEXT,
    kind TEXT NOT NULL CHECK (kind IN ('goods', 'service')),
    description TEXT NOT NULL, specification TEXT, unit TEXT NOT NULL,
    ordered_quantity REAL NOT NULL CHECK (ordered_quantity > 0),
    unit_price_minor INTEGER NOT NULL CHECK (unit_price_minor >= 0),
    ${amounts}, source_money_json TEXT NOT NULL,
    UNIQUE (order_id, line_no)`,
  customer_order_originals_v24: `${id}, ${ofOrder}, business_id TEXT NOT NULL,
    name TEXT NOT NULL, mime_type TEXT NOT NULL, size INTEGER NOT NULL, sha256 TEXT NOT NULL, extension TEXT NOT NULL,
    created_by ${user}, ${created},
    UNIQUE (order_id, sha256, name)`,
  customer_po_amendments_v24: `${fact}, ${ofOrder}, revision INTEGER NOT NULL, ${requested},
    reason TEXT NOT NULL, changes_json TEXT NOT NULL, recorded_by ${user}, ${created},
    UNIQUE (order_id, revision), UNIQUE (order_id, request_id)`,

  customer_po_delivery_links_v24: `${id}, ${ofOrder}, ${ofLine},
    delivery_line_id INTEGER NOT NULL REFERENCES tender_delivery_lines(id),
    ${quantity}, recorded_by ${user}, ${created},
    UNIQUE (order_line_id, delivery_line_id)`,
  customer_po_invoice_links_v24: `invoice_id INTEGER PRIMARY KEY REFERENCES tender_invoices(id),
    ${ofOrder}, recorded_by ${user}, ${created}`,
  customer_po_acceptances_v24: `${id}, ${ofOrder}, ${ofLine},
    kind TEXT NOT NULL CHECK (kind IN ('direct_supplier', 'service')),
    ${supplier}, ${proof}, ${quantity}, ${signed}, ${created}`,
  customer_po_sale_links_v24: `sale_id INTEGER PRIMARY KEY REFERENCES sales(id),
    ${ofOrder}, recorded_by ${user}, ${created}`,
  customer_po_warehouse_v24: `${id}, ${ofOrder}, ${ofLine}, ${movement} NOT NULL UNIQUE,
    ${quantity}, ${proof}, ${signed},
    UNIQUE (proof_reference, proof_line_number)`,

  customer_po_billing_invoices_v24: `${fact}, ${ofOrder}, invoice_number TEXT NOT NULL UNIQUE, ${billingRequest},
    issue_date TEXT NOT NULL, due_date TEXT,
    currency_code TEXT NOT NULL, currency_precision INTEGER NOT NULL,
    base_currency TEXT NOT NULL, base_precision INTEGER NOT NULL,
    terms_json TEXT NOT NULL, customer_json TEXT NOT NULL,
    ${amounts}, gross_base INTEGER NOT NULL, created_by ${user}, ${created},
    UNIQUE (order_id, request_id)`,
  customer_po_billing_lines_v24: `${id}, ${ofInvoice}, ${ofLine}, ${quantity}, ${amounts}, snapshot_json TEXT NOT NULL,
    UNIQUE (invoice_id, order_line_id)`,
  customer_po_billing_payments_v24: settlement,
  customer_po_billing_credits_v24: `${fact}, ${ofInvoice}, ${billingRequest},
    credit_date TEXT NOT NULL, reason TEXT NOT NULL,
    ${amounts}, gross_base INTEGER NOT NULL, created_by ${user}, ${created},
    UNIQUE (invoice_id, request_id)`,
  customer_po_billing_credit_lines_v24: `${id},
    credit_id INTEGER NOT NULL REFERENCES customer_po_billing_credits_v24(id), ${ofLine}, ${quantity}, ${amounts},
    UNIQUE (credit_id, order_line_id)`,
  customer_po_billing_refunds_v24: settlement,

  customer_po_sourcing_v24: `${fact}, ${ofOrder}, ${ofLine}, assigned_user_id ${user}, ${supplier},
    quantity REAL NOT NULL, notes TEXT, ${requested}, recorded_by ${user},
    UNIQUE (order_id, request_id)`,
  customer_po_sourcing_updates_v24: `${fact}, ${ofAssignment}, status TEXT NOT NULL, ${supplier},
    reference TEXT NOT NULL, notes TEXT NOT NULL, ${requested}, recorded_by ${user}, ${created},
    UNIQUE (assignment_id, request_id)`,
  customer_po_receipts_v24: `${fact}, ${ofAssignment}, ${ofOrder}, ${ofLine},
    receipt_item_id INTEGER NOT NULL REFERENCES stock_receipt_items(id),
    quantity REAL NOT NULL, allocation_kind TEXT NOT NULL, ${requested}, recorded_by ${user},
    UNIQUE (assignment_id, request_id, allocation_kind)`,

  customer_po_returns_v24: `${fact}, ${ofOrder}, ${ofLine}, source_kind TEXT NOT NULL, source_id INTEGER NOT NULL,
    ${requested}, quantity REAL NOT NULL, condition TEXT NOT NULL, reference TEXT NOT NULL,
    recipient_name TEXT NOT NULL, event_date TEXT NOT NULL, reason TEXT NOT NULL, ${movement}, recorded_by ${user},
    UNIQUE (order_id, request_id), UNIQUE (order_id, reference)`,
  customer_po_return_actions_v24: `${fact}, return_id INTEGER NOT NULL REFERENCES customer_po_returns_v24(id),
    ${requested}, kind TEXT NOT NULL, quantity REAL NOT NULL, reference TEXT NOT NULL,
    event_date TEXT NOT NULL, reason TEXT NOT NULL, ${movement}, recorded_by ${user},
    UNIQUE (return_id, request_id), UNIQUE (return_id, reference)`,

  v24_customer_po_publications: `order_id TEXT NOT NULL, ${scope}, revision INTEGER NOT NULL, content_hash TEXT NOT NULL,
    PRIMARY KEY (order_id, business_id, branch_id, data_epoch)`,
  v2_customer_order_snapshots: `entity_id TEXT PRIMARY KEY, ${scope}, authority_device_id TEXT NOT NULL,
    revision INTEGER NOT NULL, payload_json TEXT NOT NULL, source_event_id TEXT NOT NULL, updated_at TEXT NOT NULL`,
  v2_customer_order_chunks: `document_id TEXT NOT NULL, document_revision INTEGER NOT NULL, chunk_index INTEGER NOT NULL,
    payload_json TEXT NOT NULL,
    PRIMARY KEY (document_id, document_revision, chunk_index)`,
}

/**
 * Each entry is the text behind CREATE INDEX IF NOT EXISTS. The mapped names expand so that
 * "warehouse" gives idx_customer_po_warehouse_order on customer_po_warehouse_v24. Lookups by
 * delivery_line_id, or by a billing line's order_line_id, need their own index because the UNIQUE
 * rules there begin with another column.
 */
const indexes = [
  'idx_customer_order_scope_v24 ON customer_orders_v24 (business_id, branch_id, data_epoch, origin_kind, origin_local_id)',
  'idx_customer_po_delivery_proof_v24 ON customer_po_delivery_links_v24 (delivery_line_id)',
  ...['delivery_links', 'invoice_links', 'acceptances', 'sale_links', 'warehouse'].map(
    (links) => `idx_customer_po_${links}_order ON customer_po_${links}_v24 (order_id)`,
  ),
  'idx_customer_po_billing_order_v24 ON customer_po_billing_invoices_v24 (order_id)',
  'idx_customer_po_billing_line_v24 ON customer_po_billing_lines_v24 (order_line_id)',
  'idx_customer_po_receipts_item ON customer_po_receipts_v24 (receipt_item_id)',
  // Only the activity log knows by which request an order was cancelled.
  "idx_customer_po_cancelled ON audit_logs (entity_id) WHERE action = 'CUSTOMER_PO_CANCELLED'",
]

/**
 * Covers facts that are only ever added to. Orders, their lines, the link tables, acceptances and
 * warehouse rows are not among them, so nothing here keeps those from being changed.
 */
function guardFacts(db: Db): void {
  immutable(db, 'customer_po_amendments_v24', 'PO amendments are immutable', 'imm_customer_po_amendments')
  // The short names are completed below: "credit_lines" stands for
  // customer_po_billing_credit_lines_v24, and "lines" for the invoice lines, not those of the
  // order.
  for (const facts of ['invoices', 'lines', 'payments', 'credits', 'credit_lines', 'refunds'])
    immutable(
      db,
      `customer_po_billing_${facts}_v24`,
      'Customer PO billing facts are immutable',
      `imm_po_billing_${facts}`,
    )
  // An assignment has no status column. Its progress is told by new rows in the updates table, so
  // the assignment itself can stay as written.
  for (const table of ['customer_po_sourcing_v24', 'customer_po_sourcing_updates_v24', 'customer_po_receipts_v24'])
    immutable(db, table, 'Customer PO sourcing facts are immutable', `imm_${table}`)
  for (const table of ['customer_po_returns_v24', 'customer_po_return_actions_v24'])
    immutable(db, table, 'Customer PO return facts are immutable', `imm_${table}`)
}

/** Other devices refuse a delivery that reads differently from before, so its supplier's name must outlast a rename. */
function keepSupplierNames(db: Db): void {
  // The CREATE TABLE text lacks this column, so a new database gets it here too. An empty result
  // means that it was there before, and the fill must then be skipped: run again, it would replace
  // the kept names with today's.
  if (addColumns(db, 'customer_po_acceptances_v24', ['supplier_name_snapshot TEXT']).size === 0) return
  // Inside the subquery, id is the supplier's, while supplier_id comes from the acceptance. An
  // acceptance without a supplier finds no row and keeps NULL.
  db.exec(
    'UPDATE customer_po_acceptances_v24 SET supplier_name_snapshot = (SELECT name FROM suppliers WHERE id = supplier_id)',
  )
}

/**
 * Other devices refuse an order that has lost a delivery which they know. So each has its global id from the start: one
 * that was made only when it is published would be missing in the backups from before.
 */
function nameEvidence(db: Db): void {
  // The last argument is the kind under which the ids are kept; it does not always follow the
  // table's name.
  mapTable(db, 'customer_po_delivery_links_v24', 'customer_po_tender_delivery')
  mapTable(db, 'customer_po_acceptances_v24', 'customer_po_acceptance')
  mapTable(db, 'customer_po_warehouse_v24', 'customer_po_warehouse')
}

/**
 * Needs the tables which these refer to or index, such as audit_logs, to exist already.
 */
export function migrateCustomerOrdersV24(db: Db): void {
  // Leaves an existing table untouched, even where its columns differ from the text above.
  for (const [name, columns] of Object.entries(tables)) db.exec(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`)
  for (const index of indexes) db.exec(`CREATE INDEX IF NOT EXISTS ${index}`)
  // SQLite counts NULLs as different in a unique index, so without COALESCE two acceptances that
  // name no supplier could claim the same proof line. Now both become (0, "DN-7", 1) and the
  // second is refused. It is an index of its own because a UNIQUE constraint inside a table cannot
  // hold an expression.
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS idx_customer_po_acceptance_proof_v24
    ON customer_po_acceptances_v24 (COALESCE(supplier_id, 0), proof_reference COLLATE NOCASE, proof_line_number)`)
  keepSupplierNames(db)
  nameEvidence(db)
  addSendingDevice(db, 'v24_customer_po_publications')
  guardFacts(db)
}
