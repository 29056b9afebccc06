/** Every command that ever arrived. Those of an earlier identity stay, and are never listed, approved or posted. */
import { now } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { type InstallationIdentity, isSameIdentity, readIdentity } from '../../db/identity.ts'
import { ensureTrigger } from '../../db/schema.ts'
import { all, type Db, get, insert, run, update } from '../../db/sql.ts'
import { decode, type OwnerCommandDelivery, sameScope } from './delivery.ts'
import type { OwnerCommand } from './kinds.ts'
import { commandTime } from './rules.ts'

/**
 * Limits both the answer and each page that is read for it.
 */
const MOST_LISTED = 100

export interface OwnerCommandReceipt {
  readonly command_hash: string
  readonly receipt_token: string
  readonly state: 'applied' | 'rejected' | 'expired'
  /** By the cloud's clock, as far as this desktop can tell. */
  readonly executed_at: string
  readonly local_actor_id: string
  readonly result: object
  readonly reason: string
}

/**
 * A row as SELECT * gives it, which is why the members bear the names of columns.
 */
export interface StoredCommand extends Omit<OwnerCommandDelivery, 'command'> {
  readonly id: string
  /** This desktop's clock at the latest delivery. */
  readonly received_at_ms: number
  /**
   * Null until the command is decided, and fixed by the trigger from then on.
   */
  readonly receipt_json: string | null
}

/**
 * The order is shared: inScope lays out its placeholders in it, and scopeOf must give the values
 * in the same one. Both indexes begin with these columns too.
 */
const scope = ['business_id', 'branch_id', 'device_id', 'data_epoch']
const inScope = scope.map((column) => `${column} = ?`).join(' AND ')
const scopeOf = ({ businessId, branchId, deviceId, dataEpoch }: InstallationIdentity) => [
  businessId,
  branchId,
  deviceId,
  dataEpoch,
]

export function migrateOwnerCommandsV1(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v2_owner_commands (
      id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      device_id TEXT NOT NULL,
      data_epoch INTEGER NOT NULL,
      command_json TEXT NOT NULL,
      command_hash TEXT NOT NULL,
      receipt_token TEXT NOT NULL,
      server_time TEXT NOT NULL,
      received_at_ms INTEGER NOT NULL,
      state TEXT NOT NULL DEFAULT 'pending' CHECK (state IN ('pending', 'applied', 'rejected', 'expired')),
      receipt_json TEXT,
      acknowledged_at TEXT
    );
    CREATE INDEX IF NOT EXISTS v2_owner_commands_scope ON v2_owner_commands (${scope.join(', ')}, state);
    CREATE INDEX IF NOT EXISTS v2_owner_commands_pending_order
      ON v2_owner_commands (${scope.join(', ')}, state, received_at_ms, id)`)
  // IS NOT also compares with NULL. With <>, clearing a stored receipt to NULL would yield NULL,
  // and the trigger would let it through.
  const changes = (...columns: string[]) => columns.map((column) => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')
  // What arrived never changes, and a decision is final once its receipt is stored. Left open are
  // server_time and received_at_ms, renewed by a repeated delivery, and acknowledged_at, set on
  // confirmation.
  ensureTrigger(
    db,
    'v2_owner_command_body_immutable',
    `BEFORE UPDATE ON v2_owner_commands
     WHEN ${changes('command_json', 'command_hash', 'receipt_token', ...scope)}
       OR (OLD.receipt_json IS NOT NULL AND (${changes('receipt_json', 'state')}))
     BEGIN SELECT RAISE(ABORT, 'owner_command_or_receipt_is_immutable'); END`,
  )
}

/** Call after every wait: a restore, a join or a recovery may have come between. */
export function assertCurrentIdentity(db: Db, identity: InstallationIdentity): void {
  // isOpen is asked first, so a closed database is not read. The comparison with getDb() catches a
  // database that is still open but no longer the current one.
  const current = db.isOpen && getDb() === db && readIdentity(db)
  if (!current || !isSameIdentity(current, identity)) throw new Error('command_identity_changed')
}

/**
 * Searches by id alone, across all identities, so callers compare the scope themselves.
 */
export const storedCommand = (db: Db, id: string) =>
  get<StoredCommand>(db, 'SELECT * FROM v2_owner_commands WHERE id = ?', id)

/** A command that comes again, unchanged, may be approved for another while. */
export function receiveOwnerCommandsV1(
  db: Db,
  { command, ...delivered }: OwnerCommandDelivery,
  identity: InstallationIdentity,
  time: number,
): void {
  const { id, business_id, branch_id, device_id, data_epoch } = command
  const known = storedCommand(db, id)
  // What is left of the delivery without its command bears the names of columns, so it can be
  // spread into the row.
  if (!known) {
    insert(db, 'v2_owner_commands', {
      id,
      business_id,
      branch_id,
      device_id,
      data_epoch,
      ...delivered,
      received_at_ms: time,
    })
    return
  }
  const isRepeat = known.command_hash === delivered.command_hash && known.receipt_token === delivered.receipt_token
  // The stored text is decoded for its scope, so a command kept from an earlier identity cannot be
  // renewed under the current one.
  if (!isRepeat || !sameScope(decode(known.command_json), identity)) throw new Error('command_replay_mismatch')
  // A repeat of a decided command is accepted without changing anything.
  if (!known.receipt_json)
    update(db, 'v2_owner_commands', id, { server_time: delivered.server_time, received_at_ms: time })
}

/** Oldest delivery first. Expired commands stay pending for good, so the reading goes on past them. */
export function pendingOwnerCommandsV1(db: Db, identity: InstallationIdentity): OwnerCommand[] {
  const open: OwnerCommand[] = []
  let last: StoredCommand | undefined
  // Each round continues after the last row read. With 250 pending and the first 100 expired,
  // round one adds nothing, and round two ends the loop if its 100 are all open.
  do {
    const rows: StoredCommand[] = all(
      db,
      `SELECT * FROM v2_owner_commands WHERE ${inScope} AND state = 'pending' AND (received_at_ms, id) > (?, ?)
       ORDER BY received_at_ms, id LIMIT ${MOST_LISTED}`,
      ...scopeOf(identity),
      last?.received_at_ms ?? -1,
      last?.id ?? '',
    )
    const commands = rows.map(({ command_json }) => decode(command_json))
    // Goes by this desktop's clock alone. The approval also weighs the estimate of the cloud's.
    open.push(...commands.filter(({ expires_at }) => commandTime(expires_at) > now().getTime()))
    // Undefined after a short page, which ends the loop: of 130 rows the second page holds 30, so
    // there is no row at index 99.
    last = rows[MOST_LISTED - 1]
  } while (last && open.length < MOST_LISTED)
  // Pages can add up to more than the limit: 60 open in the first and 70 in the second make 130,
  // cut to 100.
  return open.slice(0, MOST_LISTED)
}

/** The receipts that the cloud has not confirmed, oldest delivery first. */
export function pendingOwnerReceiptsV1(
  db: Db,
  identity: InstallationIdentity,
): { id: string; receipt: OwnerCommandReceipt }[] {
  // Confirmed receipts drop out through acknowledged_at, so when more than 100 wait, later calls
  // reach the rest.
  return all<{ id: string; json: string }>(
    db,
    `SELECT id, receipt_json AS json FROM v2_owner_commands
     WHERE ${inScope} AND receipt_json IS NOT NULL AND acknowledged_at IS NULL
     ORDER BY received_at_ms, id LIMIT ${MOST_LISTED}`,
    ...scopeOf(identity),
  ).map(({ id, json }) => ({ id, receipt: JSON.parse(json) }))
}

/**
 * State and receipt are set in one statement, so neither is stored without the other. A row that
 * already has a receipt is left as it is.
 */
export function writeReceipt(db: Db, id: string, receipt: OwnerCommandReceipt): OwnerCommandReceipt {
  run(
    db,
    'UPDATE v2_owner_commands SET state = ?, receipt_json = ? WHERE id = ? AND receipt_json IS NULL',
    receipt.state,
    JSON.stringify(receipt),
    id,
  )
  return receipt
}

export function acknowledgeOwnerReceiptV1(db: Db, id: string, echoedState: string): void {
  const { changes } = run(
    db,
    'UPDATE v2_owner_commands SET acknowledged_at = ? WHERE id = ? AND receipt_json IS NOT NULL AND state = ?',
    now().toISOString(),
    id,
    echoedState,
  )
  // No row changes unless id, receipt and state all agree, so a confirmation of another state is
  // never recorded.
  if (changes === 0) throw new Error('server_receipt_state_mismatch')
}
