/** Empties a business that has practised, or wants a clean start. It stays the same business on the same computer. */
import { verifyCurrentOwner } from '../auth/approval.ts'
import { destroyAllSessions } from '../auth/sessions.ts'
import { migrateTradingMoneyV24 } from '../business/money/tables.ts'
import { seedDefaults } from '../db/baseSchema.ts'
import { sqlTime } from '../db/clock.ts'
import { withFileAlone } from '../db/copy.ts'
import { installationIdentity } from '../db/identity.ts'
import { quotedName, withGuardsLifted } from '../db/schema.ts'
import { all, type Db, get, run, type SqlValue, tx, update } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { createDatabaseBackup } from '../services/backups/local.ts'
import { assertBusinessResetSafeV201, clearCredentialAfterBusinessResetV201 } from '../sync/resetGuards.ts'
import { emptiedTables, keptTables } from './resetTables.ts'

/**
 * The two epochs are read before and after the emptying, which raises the number by one: a reset
 * at epoch 4 answers with 4 and 5.
 */
interface BusinessResetResult {
  readonly ok: true
  readonly backupPath: string
  readonly previousDataEpoch: number
  readonly dataEpoch: number
  readonly requiresSetup: true
  readonly requiresMobileRebootstrap: true
}

/**
 * Entries must be in upper case, since the input is trimmed and upper-cased before it is compared:
 * " reset business " matches the first.
 */
const phrases = ['RESET BUSINESS', 'GUTANGIRA BUNDI BUSHYA']

/** What the tables of one row hold afterwards. */
const freshRows = (time: string): Readonly<Record<string, Readonly<Record<string, SqlValue>>>> => ({
  v2_sync_apply_context: { remote_apply: 0 },
  v2_sync_cursor: { cursor: '0', bootstrap_high_water: null, updated_at: time },
  v2_sync_state: {
    status: 'offline',
    auth_paused: 0,
    last_success_at: null,
    last_attempt_at: null,
    last_error: null,
    last_error_code: null,
    blocked_event_position: null,
    blocked_event_type: null,
    compatibility_state: 'compatible',
    bootstrap_seeded: 0,
    bootstrap_completed: 0,
    updated_at: time,
  },
  v2_sync_enrollment: { server_url: null, device_id: null, enrolled_at: null, revoked_at: null },
  mobile_sync_state: {
    latest_bootstrap_sequence: 0,
    latest_bootstrap_at: null,
    last_upload_at: null,
    last_success_at: null,
    last_error: 'Business data reset; linked mobile devices require a new bootstrap',
    updated_at: time,
  },
  cloud_continuity: {
    enabled: 0,
    endpoint: '',
    store_id: '',
    device_id: '',
    vault_id: '',
    auto_backup: 0,
    last_attempt_at: null,
    last_success_at: null,
    last_error: 'Business reset; configure continuity again',
    recovery_key_exported_at: null,
  },
})

/**
 * Asks SQLite which columns of the table refer to users and clears each of them in all rows. Such
 * a column must allow NULL, or the whole reset fails and is rolled back.
 */
function forgetAuthors(db: Db, table: string): void {
  const links = `SELECT "from" AS name FROM pragma_foreign_key_list(?) WHERE "table" = 'users'`
  for (const { name } of all<{ name: string }>(db, links, table))
    run(db, `UPDATE ${table} SET ${quotedName(name)} = NULL`)
}

function emptyTables(db: Db): void {
  // The kept tables are listed too, because forgetAuthors writes to them.
  withGuardsLifted(db, [...emptiedTables, ...keptTables], () => {
    for (const table of emptiedTables) run(db, `DELETE FROM ${table}`)
    // An assignment of a deleted product would keep the tax groups on, and what has no group could not be sold.
    run(db, "DELETE FROM v24_tax_assignments WHERE scope <> 'business'")
    // Foreign keys are off here, so no ON DELETE action clears these links. One that still named a
    // deleted user would make the check in emptyBusiness fail.
    for (const table of keptTables) forgetAuthors(db, table)
  })
}

function startAfresh(db: Db): void {
  const time = sqlTime()
  for (const [table, row] of Object.entries(freshRows(time))) update(db, table, 1, row)
  run(db, 'UPDATE business_identity SET data_epoch = data_epoch + 1, updated_at = ? WHERE id = 1', time)
  // Revoked devices stay as they are. Of the others, only Android ones change their status; the
  // rest just lose the time of their last sync.
  run(
    db,
    `UPDATE linked_devices SET last_sync_at = NULL, status = IIF(platform = 'android', 'needs_rebootstrap', status)
     WHERE status <> 'revoked'`,
  )
  // The revision goes on counting and does not return to its first value.
  run(
    db,
    `UPDATE staff_operating_policy_v24 SET enabled = 0, salesperson_enabled = 0, housekeeper_enabled = 0,
         max_per_expense = 0, max_per_day = 0, staff_can_create_category = 0, require_reference = 0, mode = 'limit',
         methods_json = '["cash"]', revision = revision + 1, updated_by = NULL, updated_at = ? WHERE id = 1`,
    time,
  )
  // The same step as at every start, repeated because the tables have just been emptied. It and
  // the defaults belong to the reset's transaction, so a failure in either brings the old data
  // back.
  migrateTradingMoneyV24(db)
  seedDefaults(db)
}

/**
 * References are checked once, on what is left, before the commit. Checked row by row, a table can't be dropped in one
 * step, and one that refers to itself is searched anew for each of its rows.
 */
function emptyBusiness(db: Db): void {
  // SQLite ignores this switch inside a transaction, so it has to stand before tx, and its
  // counterpart after tx has ended.
  db.exec('PRAGMA foreign_keys = OFF')
  try {
    tx(db, () => {
      emptyTables(db)
      startAfresh(db)
      const broken = get<{ table: string }>(db, 'SELECT "table" FROM pragma_foreign_key_check LIMIT 1')
      if (broken) throw new Error(`The reset would leave inconsistent linked records (${broken.table})`)
    })
  } finally {
    db.exec('PRAGMA foreign_keys = ON')
  }
}

/** The file would keep its size, and every later backup carry it. */
function giveRoomBack(db: Db): void {
  // VACUUM can't run in a transaction, so this comes after the commit. The checkpoint follows it,
  // to bring the rewritten pages into the main file and cut the log to nothing.
  try {
    db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)')
  } catch (error) {
    // The business is already empty by now: a failure here costs only disk space and must not make
    // the reset look failed.
    console.error('Quillmart vacuum after reset:', error)
  }
}

async function resetBusiness(
  { db, session, hold }: Request,
  input: Untrusted<{ password: string; confirmation: string }>,
): Promise<BusinessResetResult> {
  verifyCurrentOwner(db, session.userId, input.password)
  if (!phrases.includes(asText(input.confirmation).trim().toUpperCase()))
    throw new Error('Confirmation phrase does not match')
  assertBusinessResetSafeV201(db)
  // Taken before the backup, which is awaited and lets other requests write meanwhile. What they
  // wrote would be in no backup and yet be deleted.
  const again = hold('Business changed during the safety backup. Try again.')
  const backupPath = await createDatabaseBackup(db, session.userId, 'prepare-for-live-use')

  return withFileAlone(() => {
    // Both checks are repeated after the wait. From here on nothing is awaited, so no other
    // request of this process comes in between.
    again()
    assertBusinessResetSafeV201(db)
    const previousDataEpoch = installationIdentity(db).dataEpoch
    emptyBusiness(db)
    // Only after the commit: a reset that was rolled back leaves everybody signed in.
    destroyAllSessions()
    clearCredentialAfterBusinessResetV201(db)
    giveRoomBack(db)
    const { dataEpoch } = installationIdentity(db)
    return { ok: true, backupPath, previousDataEpoch, dataEpoch, requiresSetup: true, requiresMobileRebootstrap: true }
  })
}

export const resetOperations = { resetBusiness: operation({ roles: ['owner'] }, resetBusiness) }
