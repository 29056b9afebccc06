/** A quotation travels whole: each revision is an event of its own, and a receiver keeps the newest. */
import { sqlTime } from '../db/clock.ts'
import { actorId } from '../db/globalIds.ts'
import { readIdentity } from '../db/identity.ts'
import { all, type Db, get, run, tx, value } from '../db/sql.ts'
import { asNumber, asText, isRecord } from '../gateway/input.ts'
import type { RowRange } from './capture.ts'
import { insertOutbox } from './outbox.ts'

/** Queues a revision, the current one unless another is named, at most once. Answers the quotation's global id. */
export function ensureQuotationSnapshotSyncedV24(
  db: Db,
  quotationId: number,
  revision?: number,
  userId?: number,
): string {
  const quotation = get<{ entityId: string; revision: number; updatedBy: number }>(
    db,
    'SELECT entity_id AS entityId, revision, updated_by AS updatedBy FROM quotations_v24 WHERE id = ?',
    quotationId,
  )
  if (!quotation) throw new Error('Quotation not found')
  const { entityId } = quotation
  // Without a named revision the current one is taken. Fractions are cut off, so 2.7 becomes 2,
  // while 0, negative numbers and NaN fail the check below.
  const entityVersion = Math.trunc(revision ?? quotation.revision)
  if (!Number.isSafeInteger(entityVersion) || entityVersion < 1) throw new Error('Quotation revision is invalid')
  const stored = value<string>(
    db,
    'SELECT payload_json FROM quotation_revisions_v24 WHERE quotation_id = ? AND revision = ?',
    quotationId,
    entityVersion,
  )
  if (!stored) throw new Error('Quotation revision not found')
  // The version belongs to the question here: hasOutboxEvent ignores it and would take revision 2
  // for queued as soon as revision 1 was. The status doesn't matter, so a delivered or refused
  // revision isn't queued again either.
  const queued = `SELECT 1 FROM v2_sync_outbox
    WHERE entity_id = ? AND event_type = 'quotation.snapshot' AND entity_version = ?`
  if (get(db, queued, entityId, entityVersion)) return entityId
  // The content and time come from the stored revision, not from the quotation as it stands now,
  // so an older revision travels as it was.
  const payload = JSON.parse(stored)
  insertOutbox(db, {
    entityId,
    eventType: 'quotation.snapshot',
    operation: 'POST',
    entityVersion,
    actorId: actorId(db, userId ?? quotation.updatedBy),
    occurredAt: payload.updated_at,
    payload,
  })
  return entityId
}

/** Every revision of the quotations within a stretch of ids. */
export function ensureAllQuotationSnapshotsSyncedV24(db: Db, { after, until }: RowRange): void {
  // The lower bound is excluded and the upper one included: after 10 until 20 covers ids 11 to 20,
  // and adjoining stretches don't overlap. The order queues revision 1 of a quotation before its
  // revision 2.
  const revisions = all<{ id: number; revision: number }>(
    db,
    `SELECT quotation_id AS id, revision FROM quotation_revisions_v24
     WHERE quotation_id > ? AND quotation_id <= ? ORDER BY quotation_id, revision`,
    after,
    until,
  )
  for (const { id, revision } of revisions) ensureQuotationSnapshotSyncedV24(db, id, revision)
}

/** The server's refusal until the owner has switched quotations on for the branch. */
const QUOTATION_INACTIVE = 'customer_quotation_capability_not_active'
const FIRST_CONTRACT_WITH_QUOTATIONS = 9

const refused = `entity_type = 'quotation' AND event_type = 'quotation.snapshot' AND status = 'quarantined'
  AND last_error = '${QUOTATION_INACTIVE}'`
const unresolved = `source = 'outbox' AND reason = '${QUOTATION_INACTIVE}' AND resolved_at IS NULL`
/**
 * Both tables must agree: the outbox row is still refused for this reason and its quarantine entry
 * is still open. The text ends inside its WHERE clause, so callers can append conditions or a
 * LIMIT.
 */
const waiting = `SELECT event_id AS id FROM v2_sync_outbox
  WHERE ${refused} AND event_id IN (SELECT event_id FROM v2_sync_quarantine WHERE ${unresolved})`

export function hasInactiveQuotationQuarantineV24(db: Db): boolean {
  return get(db, `${waiting} LIMIT 1`) !== undefined
}

/**
 * Gives exactly those events back to the outbox, unchanged, once the server's bootstrap answer says that it takes
 * quotations from this very device. Answers how many.
 */
export function recoverQuotationCapabilityQuarantineV24(db: Db, boot: unknown): number {
  const own = readIdentity(db)
  const deviceId = value<string | null>(db, 'SELECT device_id FROM v2_sync_enrollment WHERE id = 1')
  // Before enrollment device_id is NULL, and then nothing is recovered. An answer of the wrong
  // shape also counts as no permission.
  if (!own || !deviceId || !isRecord(boot) || !isRecord(boot.identity)) return 0
  const { identity, required_event_types: types } = boot
  const isOurs =
    asText(identity.business_id) === own.businessId &&
    asText(identity.branch_id) === own.branchId &&
    asText(identity.device_id) === deviceId &&
    asNumber(identity.data_epoch) === own.dataEpoch
  const takesQuotations =
    asNumber(boot.required_contract_revision) >= FIRST_CONTRACT_WITH_QUOTATIONS &&
    Array.isArray(types) &&
    types.includes('quotation.snapshot')
  if (!isOurs || !takesQuotations) return 0
  // One transaction covers all releases: if one of them throws, none of the events is given back.
  return tx(db, () => {
    // Events queued under another business, branch, device or data epoch stay quarantined, since
    // the answer speaks for the present identity only.
    const events = all<{ id: string }>(
      db,
      `${waiting} AND business_id = ? AND branch_id = ? AND device_id = ? AND data_epoch = ?`,
      own.businessId,
      own.branchId,
      deviceId,
      own.dataEpoch,
    )
    for (const { id } of events) release(db, id)
    return events.length
  })
}

function release(db: Db, eventId: string): void {
  // The refusal is checked again in the update, so an event whose state has changed since it was
  // selected is not overwritten; zero changed rows then ends the recovery. Clearing attempts and
  // next_attempt_at lets the event start afresh without waiting.
  const { changes } = run(
    db,
    `UPDATE v2_sync_outbox SET status = 'pending', last_error = NULL, attempts = 0, next_attempt_at = NULL
     WHERE event_id = ? AND ${refused}`,
    eventId,
  )
  if (changes !== 1) throw new Error('Quotation retry changed during recovery')
  // Closes only entries with this reason; one that the same event has for another reason stays
  // open.
  run(db, `UPDATE v2_sync_quarantine SET resolved_at = ? WHERE event_id = ? AND ${unresolved}`, sqlTime(), eventId)
}
