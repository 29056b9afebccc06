/*
 * Stores, guards and compares the ids that say which business, branch and device a database
 * belongs to. The ids stand twice, in the inherited tables and in the v2_foundation row, and the
 * migration refuses a database where the two disagree. Triggers abort changes to them unless a
 * flag row is raised, which the two adoption functions do for the length of their own updates,
 * inside one transaction. Both then read the ids back and throw if they did not arrive, so that
 * the transaction undoes everything. Other code takes the identity from installationIdentity,
 * which throws rather than answer with an id missing.
 */
import { sqlTime } from './clock.ts'
import { getDb } from './connection.ts'
import { mapTables } from './globalIds.ts'
import { checkReferences } from './references.ts'
import { ensureTrigger, hasTable } from './schema.ts'
import { all, type Db, get, run, tx, update, value } from './sql.ts'

/** Whose data a database holds: the scope of signed documents, of same-device restores and of every sync event. */
export interface InstallationIdentity {
  readonly businessId: string
  readonly branchId: string
  readonly deviceId: string
  readonly dataEpoch: number
}

/**
 * Names the four fields, so additional properties on either object make no difference. The
 * comparison is strict: ids that differ in letter case are different, and so are epochs 1 and 2 of
 * one business.
 */
export const isSameIdentity = (one: InstallationIdentity, other: InstallationIdentity) =>
  (['businessId', 'branchId', 'deviceId', 'dataEpoch'] as const).every((key) => one[key] === other[key])

/** The identity as it is stored, or nothing where a row of it is missing: each subject refuses that in its own words. */
export function readIdentity(db: Db): InstallationIdentity | undefined {
  // The join without a condition between the tables gives one row only if both tables have their
  // row 1. If either lacks it, the result is empty, not half filled. Columns may still hold empty
  // text, which callers check themselves.
  return get<InstallationIdentity>(
    db,
    `SELECT b.business_id AS businessId, b.store_id AS branchId, m.local_device_id AS deviceId, b.data_epoch AS dataEpoch
     FROM business_identity b, mobile_sync_state m WHERE b.id = 1 AND m.id = 1`,
  )
}

/**
 * Lower case only, so outside input must be lowered before the test. The third group must begin
 * with 1 to 5 and the fourth with 8, 9, a or b.
 */
const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** An id as every device writes it. */
export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && uuid.test(value)
}

/** Only reads: at start-up it runs before anything is copied or changed. */
export function checkFoundationCompatibility(db: Db): void {
  // A database without this table has not been through the foundation migration yet, and passes.
  if (!hasTable(db, 'v2_foundation')) return
  // IS makes a NULL version count as a mismatch. A table without its row 1 finds nothing either,
  // and is refused like a wrong version.
  const known = get(
    db,
    `SELECT 1 FROM v2_foundation WHERE id = 1 AND foundation_schema IS 1 AND contract_version IS 1
       AND event_envelope_version IS 1 AND legacy_protocol_version IS 1`,
  )
  if (!known)
    throw new Error(
      'Unsupported or newer Quillmart foundation. Open with the matching accepted application; do not downgrade this database.',
    )
}

/**
 * Can run on every migration: tables and rows that exist are left as they are. The foundation row
 * therefore keeps the ids of its first insertion, and a later difference from the inherited tables
 * stays visible to the comparison in migrateFoundation.
 */
const foundationTables = `
  CREATE TABLE IF NOT EXISTS v2_foundation (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    app_version TEXT NOT NULL,
    foundation_schema INTEGER NOT NULL CHECK (foundation_schema > 0),
    contract_version INTEGER NOT NULL,
    event_envelope_version INTEGER NOT NULL,
    legacy_protocol_version INTEGER NOT NULL,
    business_id TEXT NOT NULL,
    branch_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    sync_enabled INTEGER NOT NULL DEFAULT 0 CHECK (sync_enabled = 0),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS v2_migrations (
    migration_id TEXT PRIMARY KEY,
    source_schema INTEGER NOT NULL,
    target_schema INTEGER NOT NULL,
    contract_version INTEGER NOT NULL,
    applied_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  INSERT OR IGNORE INTO v2_foundation
      (id, app_version, foundation_schema, contract_version, event_envelope_version, legacy_protocol_version,
       business_id, branch_id, device_id)
    SELECT 1, '2.0.0', 1, 1, 1, b.sync_protocol_version, b.business_id, b.store_id, m.local_device_id
    FROM business_identity b, mobile_sync_state m WHERE b.id = 1 AND m.id = 1;
  CREATE TABLE IF NOT EXISTS v2_identity_recovery_context (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    replacement_device_authorized INTEGER NOT NULL DEFAULT 0 CHECK (replacement_device_authorized IN (0, 1))
  );
  CREATE TABLE IF NOT EXISTS v2_identity_enrollment_context (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    fresh_peer_authorized INTEGER NOT NULL DEFAULT 0 CHECK (fresh_peer_authorized IN (0, 1))
  );
  INSERT OR IGNORE INTO v2_identity_recovery_context (id) VALUES (1);
  INSERT OR IGNORE INTO v2_identity_enrollment_context (id) VALUES (1);`

/** The flags are rows, not memory, so that the triggers can read them. */
const freshPeer = '(SELECT fresh_peer_authorized FROM v2_identity_enrollment_context WHERE id = 1) IS 1'
/**
 * With IS, a missing flag row counts as not authorized: NULL IS 1 gives 0, NOT turns that into 1,
 * and the trigger refuses. With = the condition would be NULL and the trigger would stay silent.
 */
const replacement = '(SELECT replacement_device_authorized FROM v2_identity_recovery_context WHERE id = 1) IS 1'

/**
 * The conditions use IS NOT, so a change to or from NULL is caught too. An update that writes the
 * same ids again passes, and so does a change of data_epoch alone. The entity map has no flag that
 * lifts its guard.
 */
const identityGuards: readonly (readonly [name: string, table: string, when: string, refusal: string])[] = [
  [
    'v2_business_identity_immutable',
    'business_identity',
    `(NEW.business_id IS NOT OLD.business_id OR NEW.store_id IS NOT OLD.store_id) AND NOT ${freshPeer}`,
    'V2 business/branch identity is immutable',
  ],
  [
    'v2_device_identity_immutable',
    'mobile_sync_state',
    `NEW.local_device_id IS NOT OLD.local_device_id AND NOT ${replacement}`,
    'V2 device identity is immutable',
  ],
  [
    'v2_metadata_identity_immutable',
    'v2_foundation',
    `((NEW.business_id IS NOT OLD.business_id OR NEW.branch_id IS NOT OLD.branch_id) AND NOT ${freshPeer})
       OR (NEW.device_id IS NOT OLD.device_id AND NOT ${replacement})`,
    'V2 foundation identity is immutable',
  ],
  [
    'v2_entity_identity_immutable',
    'sync_entity_map',
    `NEW.entity_type IS NOT OLD.entity_type OR NEW.local_id IS NOT OLD.local_id OR NEW.global_id IS NOT OLD.global_id`,
    'V2 entity identity is immutable',
  ],
]

/**
 * The order matters: versions are checked before anything is written, the inherited ids before
 * they are copied into the foundation row, and the references last before the migration is
 * recorded. A throw at any step rolls back the tables and triggers as well.
 */
export function migrateFoundation(db: Db): void {
  tx(db, () => {
    checkFoundationCompatibility(db)
    const identity = readIdentity(db)
    const protocol = value(db, 'SELECT sync_protocol_version FROM business_identity WHERE id = 1')
    // Refuses empty ids as well as missing rows. The protocol must be the number 1, because the
    // foundation row copies it and the compatibility check accepts no other value there.
    if (!identity?.businessId || !identity.branchId || !identity.deviceId || protocol !== 1)
      throw new Error('V2 requires valid inherited business, branch, device and protocol identities')
    db.exec(foundationTables)
    for (const [name, table, when, refusal] of identityGuards)
      ensureTrigger(db, name, `BEFORE UPDATE ON ${table} WHEN ${when} BEGIN SELECT RAISE(ABORT, '${refusal}'); END`)
    // On a first run this compares the row just inserted. On later runs it compares the row of an
    // earlier run with today's inherited ids, for example after one of the tables was changed
    // without the other.
    const agrees = get(
      db,
      'SELECT 1 FROM v2_foundation WHERE id = 1 AND business_id IS ? AND branch_id IS ? AND device_id IS ?',
      identity.businessId,
      identity.branchId,
      identity.deviceId,
    )
    if (!agrees) throw new Error('Foundation identity mismatch; restore an intact backup')
    mapTables(db)
    checkReferences(db)
    // On a repeated run the existing row stays, and with it the time of the first migration.
    run(
      db,
      `INSERT OR IGNORE INTO v2_migrations (migration_id, source_schema, target_schema, contract_version)
       VALUES ('v2.0.0-foundation', 0, 1, 1)`,
    )
  })
}

/** What makes an installation more than an empty one. A table that doesn't exist counts as empty. */
const factTables = [
  'products',
  'customers',
  'suppliers',
  'sales',
  'sale_items',
  'sale_payments',
  'inventory_movements',
  'expenses',
  'expense_revisions',
  'customer_credit_payments',
  'supplier_credit_payments',
  'stock_receipts',
  'stock_receipt_items',
  'sale_returns',
  'sale_return_items',
  'sale_voids',
  'shifts',
  'shift_cash_movements',
  'stock_counts',
  'stock_count_items',
  'service_orders',
  'service_order_items',
  'prepared_menu_productions',
  'prepared_menu_reports',
  'v2_stock_transfers',
  'v2_sync_outbox',
  'v2_sync_inbox',
]

/** Also where the enrolment was revoked since, or was never completed. */
export function wasEverConnected(db: Db): boolean {
  // Either sign is enough. A server address that is NULL or only spaces doesn't count as one.
  const enrolled = "enrolled_at IS NOT NULL OR TRIM(COALESCE(server_url, '')) <> ''"
  // The table is looked for first, since a query that names a missing table throws.
  return (
    hasTable(db, 'v2_sync_enrollment') &&
    get(db, `SELECT 1 FROM v2_sync_enrollment WHERE id = 1 AND (${enrolled})`) !== undefined
  )
}

interface FreshPeerEligibility {
  readonly eligible: boolean
  readonly connected: boolean
  /**
   * Only tables with at least one counted row, in the order of the list above.
   */
  readonly populated: readonly { readonly table: string; readonly count: number }[]
}

/** The first-run setup itself queues its units: they are no trade. */
const factsOf = (table: string) => (table === 'v2_sync_outbox' ? `${table} WHERE entity_type <> 'unit'` : table)

/**
 * Three products and one sale give products with 3 and sales with 1, and the installation is not
 * eligible. An outbox that holds four unit entries and nothing else counts 0 and drops out.
 */
export function freshPeerEligibility(db: Db): FreshPeerEligibility {
  const populated = factTables
    .filter((table) => hasTable(db, table))
    .map((table) => ({ table, count: value<number>(db, `SELECT COUNT(*) FROM ${factsOf(table)}`) ?? 0 }))
    .filter(({ count }) => count > 0)
  const connected = wasEverConnected(db)
  return { eligible: !connected && populated.length === 0, connected, populated }
}

/** The flag is lowered again also when the work fails; the caller's transaction undoes the rest. */
function authorized(db: Db, table: string, flag: string, work: () => void): void {
  // Callers must already be in a transaction: the raised flag is then never committed, and other
  // connections don't see it.
  run(db, `UPDATE ${table} SET ${flag} = 1 WHERE id = 1`)
  try {
    work()
  } finally {
    // A refusal by a trigger undoes just its statement, so the transaction is still open and the
    // flag must be lowered. If SQLite has already rolled back the whole transaction, the raising
    // went with it and there is nothing to lower.
    if (db.isTransaction) run(db, `UPDATE ${table} SET ${flag} = 0 WHERE id = 1`)
  }
}

/** Makes this empty installation a peer of an existing business. */
export function adoptFreshPeerIdentity(
  db: Db,
  identity: { businessId: string; branchId: string; dataEpoch: number },
): void {
  // Trimmed and lowered first, because the pattern accepts lower case only and the stored ids are
  // compared exactly.
  const businessId = identity.businessId.trim().toLowerCase()
  const branchId = identity.branchId.trim().toLowerCase()
  if (!uuid.test(businessId) || !uuid.test(branchId))
    throw new Error('Fresh-peer business or branch identity is invalid')
  const { dataEpoch } = identity
  // Refuses fractions, NaN and numbers too large to be exact, besides 0 and negative ones.
  if (!Number.isSafeInteger(dataEpoch) || dataEpoch < 1) throw new Error('Fresh-peer data epoch is invalid')
  const { eligible, connected, populated } = freshPeerEligibility(db)
  if (!eligible) {
    const detail = connected ? 'this installation is already connected' : populated.map(({ table }) => table).join(', ')
    throw new Error(`Fresh-peer enrollment is allowed only before business facts exist (${detail})`)
  }
  tx(db, () => {
    authorized(db, 'v2_identity_enrollment_context', 'fresh_peer_authorized', () => {
      // Both tables must change under the same flag and in the same transaction. If only one did,
      // the next migration would stop at the identity mismatch.
      update(db, 'business_identity', 1, {
        business_id: businessId,
        store_id: branchId,
        data_epoch: dataEpoch,
        updated_at: sqlTime(),
      })
      update(db, 'v2_foundation', 1, { business_id: businessId, branch_id: branchId })
    })
    // Looks at what is stored, since an update that matches no row raises no error in SQL. The
    // numbered parameters let three values serve five comparisons.
    const converged = get(
      db,
      `SELECT 1 FROM business_identity b, v2_foundation f WHERE b.id = 1 AND f.id = 1 AND b.business_id = ?1
         AND b.store_id = ?2 AND b.data_epoch = ?3 AND f.business_id = ?1 AND f.branch_id = ?2`,
      businessId,
      branchId,
      dataEpoch,
    )
    if (!converged) throw new Error('Fresh-peer identity adoption did not converge locally')
  })
}

/** Lets this computer take over the device id of a lost one. */
export function adoptReplacementDeviceIdentity(db: Db, newDeviceId: string): void {
  // Only the device id changes here; business, branch and data epoch stay as they are.
  const deviceId = newDeviceId.trim().toLowerCase()
  if (!uuid.test(deviceId)) throw new Error('Replacement device identity is invalid')
  tx(db, () => {
    authorized(db, 'v2_identity_recovery_context', 'replacement_device_authorized', () => {
      update(db, 'mobile_sync_state', 1, { local_device_id: deviceId })
      update(db, 'v2_foundation', 1, { device_id: deviceId })
    })
    // UNION ALL keeps both rows although they should hold the same id. A plain UNION would merge
    // them into one, and the count of two below would fail on every success.
    const held = all<{ id: string }>(
      db,
      `SELECT local_device_id AS id FROM mobile_sync_state WHERE id = 1
       UNION ALL SELECT device_id FROM v2_foundation WHERE id = 1`,
    )
    if (held.length !== 2 || held.some(({ id }) => id !== deviceId))
      throw new Error('Replacement device identity adoption did not converge locally')
  })
}

/** The identity of a database; its JSON text is the fingerprint by which long operations see a replaced business. */
export function installationIdentity(db: Db): InstallationIdentity {
  // Throws where readIdentity would answer nothing, and also on an empty id. Its fields come from
  // one fixed query in one order, so the JSON texts of equal identities are equal.
  const identity = readIdentity(db)
  if (!identity?.businessId || !identity.branchId || !identity.deviceId)
    throw new Error('Orvanta installation identity is unavailable')
  return identity
}

export function sameDeviceRestoreIdentity(): InstallationIdentity {
  return installationIdentity(getDb())
}
