import { sqlTime } from '../db/clock.ts'
import { type Db, get, update } from '../db/sql.ts'

type SyncStatus =
  | 'offline'
  | 'syncing'
  | 'up_to_date'
  | 'needs_attention'
  | 'upgrade_required'
  | 'waiting_dependency'
  | 'recovery_syncing'

export type SyncErrorCode =
  | 'transport_error'
  | 'auth_required'
  | 'client_upgrade_required'
  | 'missing_dependency'
  | 'tender_snapshot_revision_conflict'
  | 'stale_entity_version'
  | 'inbox_apply_blocked'
  | 'outbox_rejected'

/** What the last pass left, for the owner's panel and for the next pass. */
export interface SyncState {
  readonly status: SyncStatus
  readonly auth_paused: 0 | 1
  readonly last_success_at: string | null
  readonly last_attempt_at: string | null
  readonly last_error: string | null
  readonly last_error_code: SyncErrorCode | null
  readonly blocked_event_position: string | null
  readonly blocked_event_type: string | null
  /** "upgrade_required" stops every pass, and "blocked" the pull. */
  readonly compatibility_state: 'compatible' | 'upgrade_required' | 'blocked'
  readonly bootstrap_seeded: 0 | 1
  readonly bootstrap_completed: 0 | 1
}

/** Every start makes sure of these rows. */
const onlyRow = <Row>(db: Db, table: string) => get<Row>(db, `SELECT * FROM ${table} WHERE id = 1`) as Row

export const syncState = (db: Db) => onlyRow<SyncState>(db, 'v2_sync_state')

export function setState(db: Db, changes: Partial<SyncState>): void {
  update(db, 'v2_sync_state', 1, { ...changes, updated_at: sqlTime() })
}

/** Nothing but a new enrolment or a new version starts the passes again. */
export function isSyncStopped(db: Db): boolean {
  const { auth_paused, compatibility_state } = syncState(db)
  return !!auth_paused || compatibility_state === 'upgrade_required'
}

/**
 * An event from elsewhere waits for the owner's choice, or for a version that can apply it. What is done here leaves all
 * the same: the cloud refuses sales that come days late.
 */
export const isPullBlocked = (db: Db) => syncState(db).compatibility_state === 'blocked'

/** No event of another device holds up the pull any more. */
export const unblocked = {
  blocked_event_position: null,
  blocked_event_type: null,
  compatibility_state: 'compatible',
  last_error_code: null,
} as const

/** Positions in the server's journal are decimal texts. */
interface SyncCursor {
  /** The last event that was applied in order. */
  readonly cursor: string
  /** Where the first download ends; none once it has. */
  readonly bootstrap_high_water: string | null
}

export const syncCursor = (db: Db) => onlyRow<SyncCursor>(db, 'v2_sync_cursor')

export function setCursor(db: Db, changes: Partial<SyncCursor>): void {
  update(db, 'v2_sync_cursor', 1, { ...changes, updated_at: sqlTime() })
}

/** Bounds the first download, unless it is bounded already. */
export function proposeHighWater(db: Db, highWater: string): void {
  setCursor(db, { bootstrap_high_water: syncCursor(db).bootstrap_high_water ?? highWater })
}

interface SyncEnrollment {
  readonly server_url: string | null
  readonly device_id: string | null
  readonly enrolled_at: string | null
  readonly revoked_at: string | null
}

export const syncEnrollment = (db: Db) => onlyRow<SyncEnrollment>(db, 'v2_sync_enrollment')
