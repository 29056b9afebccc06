/*
 * Lays the sync tables in SQLite, gives the single-row ones their first row, and installs the
 * triggers that give rows their ids and queue changes in v2_sync_outbox. The tables come first
 * because the later steps add columns to them, index them and read them. Last of all, events that
 * a broken-off send or a bad timestamp left stuck become sendable again. Existing tables and their
 * rows stay, since the SQL creates with IF NOT EXISTS and seeds with OR IGNORE.
 */
import { addColumns } from '../db/schema.ts'
import type { Db } from '../db/sql.ts'
import { capture, captureRecord, identify } from './capture.ts'
import { facts, onCredit, sharedRecords } from './changes.ts'
import { repairIndex, repairPendingOutboxTimestamps } from './repair.ts'
import { countUnsentEvents } from './unsent.ts'

/**
 * A table whose id must be 1 holds at most one row. The four seeded at the end let a reader find
 * that row even before enrollment, while device_id is still NULL. v2_cloud_sharing_local gets no
 * seed, because policy_json is required and has no default, so a reader must expect no row there.
 * A rate_bps of 1500 is 15 percent; 10000 is the ceiling.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS v2_sync_apply_context (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    remote_apply INTEGER NOT NULL DEFAULT 0 CHECK (remote_apply IN (0, 1))
  );
  CREATE TABLE IF NOT EXISTS v2_entity_versions (
    entity_type TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    entity_version INTEGER NOT NULL CHECK (entity_version > 0),
    last_event_id TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (entity_type, entity_id)
  );
  CREATE TABLE IF NOT EXISTS v2_sync_outbox (
    event_id TEXT PRIMARY KEY,
    idempotency_key TEXT NOT NULL UNIQUE,
    business_id TEXT NOT NULL,
    branch_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    actor_id TEXT,
    data_epoch INTEGER NOT NULL,
    entity_type TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    event_type TEXT NOT NULL,
    operation TEXT NOT NULL,
    entity_version INTEGER NOT NULL,
    schema_version INTEGER NOT NULL DEFAULT 2,
    envelope_version INTEGER NOT NULL DEFAULT 2,
    payload_version INTEGER NOT NULL DEFAULT 1,
    occurred_at TEXT NOT NULL,
    recorded_at TEXT NOT NULL,
    causation_id TEXT,
    payload_json TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'sending', 'acked', 'quarantined')),
    attempts INTEGER NOT NULL DEFAULT 0,
    next_attempt_at TEXT,
    last_attempt_at TEXT,
    acked_at TEXT,
    server_position TEXT,
    last_error TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_v2_outbox_pending ON v2_sync_outbox (status, next_attempt_at, recorded_at);
  CREATE TABLE IF NOT EXISTS v2_sync_inbox (
    event_id TEXT PRIMARY KEY,
    server_position TEXT NOT NULL UNIQUE,
    envelope_json TEXT NOT NULL,
    received_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    applied_at TEXT,
    apply_error TEXT
  );
  CREATE TABLE IF NOT EXISTS v2_sync_cursor (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    cursor TEXT NOT NULL DEFAULT '0',
    bootstrap_high_water TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS v2_sync_quarantine (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    event_id TEXT,
    source TEXT NOT NULL,
    reason TEXT NOT NULL,
    retryable INTEGER NOT NULL DEFAULT 0,
    payload_json TEXT NOT NULL,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    resolved_at TEXT
  );
  CREATE TABLE IF NOT EXISTS v2_sync_state (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    status TEXT NOT NULL DEFAULT 'offline',
    auth_paused INTEGER NOT NULL DEFAULT 0,
    last_success_at TEXT,
    last_attempt_at TEXT,
    last_error TEXT,
    bootstrap_seeded INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS v2_sync_enrollment (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    server_url TEXT,
    device_id TEXT,
    enrolled_at TEXT,
    revoked_at TEXT
  );
  CREATE TABLE IF NOT EXISTS v2_tender_snapshots (
    entity_id TEXT PRIMARY KEY,
    branch_id TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    payload_json TEXT NOT NULL,
    source_event_id TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_v2_tender_snapshots_branch_updated ON v2_tender_snapshots (branch_id, updated_at DESC);
  CREATE TABLE IF NOT EXISTS v2_quotation_snapshots (
    entity_id TEXT PRIMARY KEY,
    branch_id TEXT NOT NULL,
    revision INTEGER NOT NULL CHECK (revision > 0),
    authority_device_id TEXT NOT NULL,
    status TEXT NOT NULL,
    quote_number TEXT NOT NULL,
    payload_json TEXT NOT NULL,
    source_event_id TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_v2_quotation_snapshots_branch_updated
    ON v2_quotation_snapshots (branch_id, updated_at DESC);
  CREATE TABLE IF NOT EXISTS v2_tax_profile_snapshots (
    entity_id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL CHECK (revision > 0),
    name TEXT NOT NULL,
    rate_bps INTEGER NOT NULL CHECK (rate_bps BETWEEN 0 AND 10000),
    price_mode TEXT NOT NULL CHECK (price_mode IN ('exclusive', 'inclusive')),
    effective_from TEXT NOT NULL,
    effective_to TEXT,
    is_default INTEGER NOT NULL CHECK (is_default IN (0, 1)),
    is_active INTEGER NOT NULL CHECK (is_active IN (0, 1)),
    source_event_id TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_v2_tax_profiles_default
    ON v2_tax_profile_snapshots (is_active, is_default, effective_from, effective_to);
  CREATE TABLE IF NOT EXISTS v2_cloud_sharing_local (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    policy_json TEXT NOT NULL,
    fetched_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  INSERT OR IGNORE INTO v2_sync_apply_context (id) VALUES (1);
  INSERT OR IGNORE INTO v2_sync_cursor (id) VALUES (1);
  INSERT OR IGNORE INTO v2_sync_state (id) VALUES (1);
  INSERT OR IGNORE INTO v2_sync_enrollment (id) VALUES (1);`

/**
 * The journal of everything that other devices of the business should know. Every business keeps it, connected or not:
 * what leaves the computer is decided when it is sent.
 */
export function migrateSyncV201(db: Db): void {
  db.exec(tables)
  // IF NOT EXISTS skips a table that is already there, so a column written into the SQL above
  // reaches new databases only. Later columns belong here. Those that are NOT NULL need a default
  // for the rows already stored.
  addColumns(db, 'v2_sync_state', [
    'last_error_code TEXT',
    'blocked_event_position TEXT',
    'blocked_event_type TEXT',
    "compatibility_state TEXT NOT NULL DEFAULT 'compatible'",
    'bootstrap_completed INTEGER NOT NULL DEFAULT 0',
  ])

  identify(db, { trigger: 'v202_subcategory_id', table: 'subcategories', types: ['subcategory'] })
  identify(db, { trigger: 'v202_customer_id', table: 'customers', types: ['customer'] })
  identify(db, {
    trigger: 'v2_id_receivable_payment',
    table: 'customer_credit_payments',
    types: ['receivable_payment'],
  })
  // This trigger provides the id alone; enqueueReturnV24 queues the event. Its name must stay
  // different from v202_sale_return, which is dropped further down.
  identify(db, { trigger: 'v202_sale_return_identity', table: 'sale_returns', types: ['sale_return'] })
  // A summary exists only for a closed shift, so opening one or changing its other columns gives
  // no id. UPDATE OF looks at the columns that are set, not at whether they differ: writing
  // 'closed' over 'closed' also meets the condition.
  identify(db, {
    trigger: 'v2_id_shift_summary',
    table: 'shifts',
    after: 'UPDATE OF status',
    when: "NEW.status = 'closed'",
    types: ['shift_summary'],
  })
  // One receipt row stands for two entities under the same local id: receipt 12 is stock_receipt
  // 12 and also payable 12, each with a global id of its own. The condition must keep speaking of
  // NEW, because payableEvents.ts reuses it in a query that gives the table this alias.
  identify(db, {
    trigger: 'v2_id_payable',
    table: 'stock_receipts',
    when: onCredit,
    types: ['stock_receipt', 'payable'],
  })
  identify(db, { trigger: 'v2_id_payable_payment', table: 'supplier_credit_payments', types: ['payable_payment'] })
  for (const record of sharedRecords) captureRecord(db, record)
  for (const fact of facts) capture(db, fact)
  // Older versions captured returns here; a return now tells of itself once all its lines stand.
  db.exec('DROP TRIGGER IF EXISTS v202_sale_return')

  countUnsentEvents(db)
  // The index must exist before the repair, whose query names it with INDEXED BY: SQLite then
  // raises an error instead of scanning the table. An index that exists is not rebuilt, so a
  // changed condition needs a new index name.
  db.exec(repairIndex)
  // Puts each event in 'sending' with readable times and no server position back to 'pending', so
  // it has to run before any sending starts. Otherwise an event on its way would be released for a
  // second send.
  repairPendingOutboxTimestamps(db)
}
