import { randomUUID } from 'node:crypto'
import { type Db, get, isDiskFailure, run, tx } from '../db/sql.ts'
import { withoutCapture } from '../journal/capture.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { MUTABLE_CONFLICT_TYPES, versionRefusals } from '../journal/masterVersions.ts'
import { type OutboxRow, outboxEnvelope } from '../journal/outbox.ts'
import { logFault } from '../platform/log.ts'
import { newestState } from './inbound/history.ts'
import { applyMasterRecord } from './inbound/masterData.ts'
import type { Payload } from './inbound/payload.ts'
import { applyUnitEventV3 } from './inbound/units.ts'
import { applyEntry, applyInbox, type Entry, type InboxFailure, setAsideOvertakenEdits } from './inbox.ts'
import { closeQuarantine } from './quarantine.ts'
import { type SyncState, setState, syncState, unblocked } from './state.ts'

/** Two devices edited one record apart, and the server has taken the other's edit. */
interface MasterDataConflict {
  readonly entityType: string
  readonly entityId: string
  readonly eventType: string
  readonly incomingVersion: number
  readonly localVersion: number | null
  readonly incomingPayload: Readonly<Record<string, unknown>>
  readonly localPayload: Readonly<Record<string, unknown>> | null
  readonly incomingEventId: string
  readonly localEventId: string | null
}

type OfRecord = Pick<SyncEventEnvelope, 'entity_type' | 'entity_id'>

const editsOfRecord = 'v2_sync_outbox o INDEXED BY idx_v2_outbox_entity'
const ofRecord = 'o.entity_type = ? AND o.entity_id = ?'

/** The newest edit of a shared record that was refused for its version and is not settled yet. */
export function refusedEdit(
  db: Db,
  { entity_type, entity_id }: OfRecord,
): (OutboxRow & { reason: string }) | undefined {
  if (!MUTABLE_CONFLICT_TYPES.has(entity_type)) return undefined
  return get(
    db,
    `SELECT o.*, q.reason FROM ${editsOfRecord} CROSS JOIN v2_sync_quarantine q ON q.event_id = o.event_id
     WHERE ${ofRecord} AND o.status = 'quarantined'
       AND q.source = 'outbox' AND q.resolved_at IS NULL AND q.reason IN ${versionRefusals}
     ORDER BY o.rowid DESC LIMIT 1`,
    entity_type,
    entity_id,
  )
}

/** Money and stock are never settled by a choice: only a shared record's event counts. */
function oldestConflict(db: Db): Entry | undefined {
  const row = get<{ position: string; json: string }>(
    db,
    `SELECT i.server_position AS position, i.envelope_json AS json
     FROM v2_sync_quarantine q CROSS JOIN v2_sync_inbox i ON i.event_id = q.event_id
     WHERE q.resolved_at IS NULL AND q.source = 'inbox' AND q.reason GLOB 'STALE_REMOTE_*' AND i.applied_at IS NULL
     ORDER BY CAST(i.server_position AS INTEGER) LIMIT 1`,
  )
  if (!row) return undefined
  const event: SyncEventEnvelope = JSON.parse(row.json)
  return MUTABLE_CONFLICT_TYPES.has(event.entity_type) ? { position: row.position, event } : undefined
}

export function masterDataConflictDetailsV24(db: Db): MasterDataConflict | null {
  const event = oldestConflict(db)?.event
  if (!event) return null
  const local = refusedEdit(db, event)
  return {
    entityType: event.entity_type,
    entityId: event.entity_id,
    eventType: event.event_type,
    incomingVersion: Number(event.entity_version),
    localVersion: local?.entity_version ?? null,
    incomingPayload: event.payload ?? {},
    localPayload: local ? JSON.parse(local.payload_json) : null,
    incomingEventId: event.event_id,
    localEventId: local?.event_id ?? null,
  }
}

/** The refused edits, and those made on top of them since, are never sent. The record then takes whatever arrives. */
function supersedeEdits(db: Db, { entity_type, entity_id }: OfRecord): void {
  const edits = `SELECT o.event_id FROM ${editsOfRecord} WHERE ${ofRecord}
    AND (o.status = 'pending' OR (o.status = 'quarantined' AND o.last_error IN ${versionRefusals}))`
  closeQuarantine(db, `source = 'outbox' AND event_id IN (${edits})`, entity_type, entity_id)
  run(
    db,
    `UPDATE v2_sync_outbox SET status = 'quarantined', last_error = 'superseded_by_owner_conflict_resolution'
     WHERE event_id IN (${edits})`,
    entity_type,
    entity_id,
  )
  run(db, 'DELETE FROM v2_entity_versions WHERE entity_type = ? AND entity_id = ?', entity_type, entity_id)
}

/**
 * What nobody chooses: the cost follows from deliveries, and each desktop may know a unit by an id of its own. Of two,
 * the first to reach the server counts.
 */
const unchosen: ReadonlySet<string> = new Set(['cost_price', 'unit_id', 'display_unit'])

/** Whoever chose one of the two meant it for the other as it stood. */
const chosenTogether = [
  ['unit', 'selling_price'],
  ['unit', 'cost_price'],
  ['unit', 'low_stock_threshold'],
  ['factor_to_base', 'selling_price'],
  ['category_id', 'subcategory_id'],
] as const

/** Two edits of one record against the state from which both began. Where none is known, all that differs is contested. */
function compareEdits(local: Payload, remote: Payload, base: Payload | undefined) {
  const differ = (one: Payload, other: Payload, field: string) => (one[field] ?? null) !== (other[field] ?? null)
  const open = Object.keys({ ...local, ...remote }).filter((field) => differ(local, remote, field))
  const here = open.filter((field) => !base || differ(local, base, field))
  const there = open.filter((field) => !base || differ(remote, base, field))
  const onlyHere = here.filter((field) => !there.includes(field))
  return {
    onlyHere: Object.fromEntries(onlyHere.map((field) => [field, local[field]])),
    isContested:
      here.some((field) => there.includes(field) && !unchosen.has(field)) ||
      chosenTogether.some(
        ([one, other]) =>
          (here.includes(one) && there.includes(other)) || (here.includes(other) && there.includes(one)),
      ),
  }
}

function comparedWith(db: Db, { entity_type, entity_id, payload }: SyncEventEnvelope, local: OutboxRow) {
  return compareEdits(JSON.parse(local.payload_json), payload, newestState(db, entity_type, entity_id)?.payload)
}

/**
 * Applies the other's edit with what stays of this side's on top. That goes to the server again, in the refused row: no
 * event is added, and the new id keeps the server from answering for the old one. A product goes also where nothing
 * stays: a delivery that was entered here would set its cost on the other desktops, unless they know of an edit since.
 */
function applyBoth(db: Db, entry: Entry, local: OutboxRow, kept: Payload): void {
  const { event } = entry
  withoutCapture(db, () => {
    supersedeEdits(db, event)
    applyEntry(db, entry)
    if (event.entity_type !== 'product' && Object.keys(kept).length === 0) return
    const again = {
      ...outboxEnvelope(local),
      event_id: randomUUID(),
      entity_version: Number(event.entity_version) + 1,
      payload: { ...event.payload, ...kept },
    }
    if (!applyUnitEventV3(db, again)) applyMasterRecord(db, again)
    run(
      db,
      `UPDATE v2_sync_outbox SET event_id = ?1, idempotency_key = ?1, entity_version = ?2, payload_json = ?3,
         status = 'pending', attempts = 0, next_attempt_at = NULL, last_error = NULL WHERE event_id = ?4`,
      again.event_id,
      again.entity_version,
      JSON.stringify(again.payload),
      local.event_id,
    )
  })
}

/**
 * Applies a pulled event. Where this side edited the record apart, both edits stand, unless both chose the same thing:
 * then the owner is asked. Most of them nobody chose: every adjustment and delivery counts as an edit of its product,
 * saving a product as one of its category, and saving a conversion as one of its unit.
 */
export function applyOrAgree(db: Db, entry: Entry): InboxFailure | undefined {
  // In one transaction, so that an edit in another window comes before all of this or after it.
  return tx(db, () => {
    const failure = applyInbox(db, entry)
    const local = failure?.errorCode === 'stale_entity_version' && refusedEdit(db, entry.event)
    if (!local) return failure
    const { onlyHere, isContested } = comparedWith(db, entry.event, local)
    if (isContested) return failure
    try {
      applyBoth(db, entry, local, onlyHere)
      return undefined
    } catch (error) {
      if (isDiskFailure(error)) throw error
      logFault(`sync ${entry.event.event_type}`, error)
      return failure
    }
  })
}

/**
 * Settles the oldest conflict with the other device's version, and answers the next one. Only a cost that nobody set
 * there stays: the other desktops have it from the delivery.
 */
export function resolveMasterDataConflictUseRemoteV24(db: Db): MasterDataConflict | null {
  tx(db, () => {
    const entry = oldestConflict(db)
    if (!entry) throw new Error('No resolvable master-data conflict is waiting')
    setAsideOvertakenEdits(db, entry.event)
    const local = refusedEdit(db, entry.event)
    if (local) {
      const { cost_price } = comparedWith(db, entry.event, local).onlyHere
      applyBoth(db, entry, local, cost_price === undefined ? {} : { cost_price })
    } else {
      supersedeEdits(db, entry.event)
      applyEntry(db, entry)
    }
    setState(db, { ...unblocked, status: 'syncing', last_error: null })
  })
  return masterDataConflictDetailsV24(db)
}

/** Two versions of one record, between which somebody has to choose. Of a transfer's steps nobody can. */
const awaitsDecision = ({ last_error_code, last_error }: SyncState) =>
  last_error_code === 'tender_snapshot_revision_conflict' ||
  (last_error_code === 'stale_entity_version' && last_error !== 'STALE_REMOTE_TRANSFER')

const opened = new WeakSet<Db>()

/**
 * Whatever stopped the passes is tried once more after each opening of the database: this may be the version that the
 * server or the event asked for. A true block returns with the first pass. A conflict is tried here, so that the owner
 * goes on being asked of it without the cloud: earlier versions also asked of edits that can both stand.
 */
export function recoverUnitConstraintBlockV24(db: Db): void {
  if (opened.has(db)) return
  const state = syncState(db)
  // Where the passes stopped for another reason since, such as an outdated version, the pull meets the conflict again.
  const conflict = state.compatibility_state === 'blocked' ? oldestConflict(db) : undefined
  const isSettled = conflict ? applyOrAgree(db, conflict)?.errorCode !== 'stale_entity_version' : !awaitsDecision(state)
  if (state.compatibility_state !== 'compatible' && isSettled)
    setState(db, { compatibility_state: 'compatible', status: 'syncing' })
  opened.add(db)
}
