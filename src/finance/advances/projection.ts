/*
 * Tells other devices about the advances recorded on this one, as numbered snapshots placed in the
 * outbox. For each advance in the installation's scope it builds a body, hashes it and compares
 * the hash with the one noted at the last publication, so only a changed body gets a new revision.
 * The queued event and the note of its hash are written in one transaction, since a note without
 * its event would hide a change for good. Local row ids leave as global ids, and revisions that
 * came back through the journal are consulted before a new one is numbered.
 */
import { inScope, isSameScope, type Scope, scopeValues } from '../../business/scope.ts'
import { ensureEntityGlobalIdV24, localId } from '../../db/globalIds.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import { all, type Db, get, run, tx } from '../../db/sql.ts'
import { contentHash } from '../../gateway/fingerprint.ts'
import { asText, isRecord } from '../../gateway/input.ts'
import { nextRevision, type SentRevision } from '../../journal/copies.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { insertOutbox } from '../../journal/outbox.ts'
import { ledgerCurrency } from '../ledger.ts'
import { type AdvanceEvent, advancesOf, localScope, type PurchasingAdvanceRow } from './balances.ts'
import { type ProjectedEvidence, type ProjectionBody, validatePurchasingAdvanceProjectionV12 } from './document.ts'
import { evidenceKinds } from './evidence.ts'
import { heldRevision } from './received.ts'

const eventType = 'purchasing_advance.snapshot'

/** An older server would refuse the event, and hold up all that is queued behind it. */
export function advancePublicationAllowedV12(bootstrap: unknown): boolean {
  // Anything that is not a record counts as a server that can't take the event.
  if (!isRecord(bootstrap)) return false
  const { required_contract_revision: revision, required_event_types: types } = bootstrap
  // Both conditions must hold. A missing revision becomes NaN, and NaN >= 12 is false, so silence
  // from the server means no.
  return Number(revision) >= 12 && Array.isArray(types) && types.includes(eventType)
}

/**
 * Looks at every scope: an advance from an earlier data epoch also makes this true.
 */
export const hasAdvances = (db: Db) => get(db, 'SELECT 1 FROM purchasing_advances_v24') !== undefined

/**
 * Ownership is decided by whether the global id leads to a local row, not by the device that the
 * envelope names.
 */
export function tellsOfOwnAdvance(db: Db, { event_type, entity_id }: SyncEventEnvelope): boolean {
  return event_type === eventType && localId(db, 'purchasing_advance', asText(entity_id)) !== undefined
}

/**
 * The first evidence column that is filled decides the source. With payment_id 7 the source type
 * is 'supplier_payment' and the source id is the global id of supplier_credit_payment 7; with none
 * of the columns filled it is a 'return' without a source id.
 */
function projectedEvidence(event: AdvanceEvent, globalId: (type: string, id: number) => string): ProjectedEvidence {
  const source = Object.values(evidenceKinds).find(({ column }) => event[column] !== null)
  return {
    event_id: globalId('purchasing_advance_event', event.id),
    kind: event.kind,
    amount_minor: event.amount_minor,
    active: event.active,
    reference: event.reference,
    created_at: event.created_at,
    recorded_by: globalId('staff', event.recorded_by),
    source_type: source?.sourceType ?? 'return',
    source_id: source ? globalId(source.type, Number(event[source.column])) : null,
  }
}

/**
 * Holds neither revision nor hash, so an unchanged advance gives the same hash in each pass. A
 * field added or renamed here changes the hash of every advance, and all of them would then look
 * changed in the next pass.
 */
function bodyOf(db: Db, advance: PurchasingAdvanceRow, scope: InstallationIdentity): ProjectionBody {
  const globalId = (type: string, id: number) => ensureEntityGlobalIdV24(db, type, id)
  return {
    advance_id: globalId('purchasing_advance', advance.id),
    business_id: scope.businessId,
    branch_id: scope.branchId,
    data_epoch: scope.dataEpoch,
    authority_device_id: scope.deviceId,
    issue: {
      employee_id: globalId('staff', advance.employee_id),
      employee_name: advance.employee_name,
      issuer_id: globalId('staff', advance.issued_by),
      amount_minor: advance.amount_minor,
      currency_code: advance.currency_code,
      currency_precision: advance.currency_precision,
      purpose: advance.purpose,
      method: advance.method,
      reference: advance.reference,
      created_at: advance.created_at,
    },
    evidence: advance.events.map((event) => projectedEvidence(event, globalId)),
    purchase_minor: advance.purchaseMinor,
    returned_minor: advance.returnedMinor,
    unsettled_minor: advance.unsettledMinor,
  }
}

/** Other devices get only what an owner could see on this one. */
function refuseUnseen(db: Db, scope: Scope): void {
  // Asks only that some active owner exists. No user is named, because the caller passes a scope
  // and no session.
  if (!get(db, "SELECT 1 FROM users WHERE role = 'owner' AND is_active = 1")) throw new Error('Active Owner required')
  ledgerCurrency(db)
  if (!isSameScope(scope, localScope(db))) throw new Error('Advance unavailable in this business')
}

/**
 * Must run inside a transaction. The hash is taken from the body before revision and hash are
 * added, which is what the queue compares with later.
 */
function publish(db: Db, body: ProjectionBody, scope: InstallationIdentity, revision: number): void {
  const payload = { ...body, revision, projection_hash: contentHash(body) }
  // Checked before the first write, with the same validator that the receiving side applies.
  validatePurchasingAdvanceProjectionV12(payload)
  // Entity id and version repeat the payload's advance id and revision; a receiver refuses an
  // envelope that differs from its payload.
  insertOutbox(db, {
    entityId: body.advance_id,
    eventType,
    operation: 'POST',
    entityVersion: revision,
    actorId: body.issue.issuer_id,
    payload,
  })
  // The key is advance and scope, so the new revision replaces the note of the one before.
  run(
    db,
    `INSERT OR REPLACE INTO v24_advance_publications
       (advance_id, business_id, branch_id, data_epoch, revision, content_hash, authority_device_id)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    body.advance_id,
    ...scopeValues(scope),
    revision,
    payload.projection_hash,
    scope.deviceId,
  )
}

/**
 * Queues a new revision of every advance that has changed, oldest first, and answers how many. It runs in every sync
 * pass, so it writes nothing for the others. The first failure ends it; what was queued before stays.
 */
export function queuePurchasingAdvanceProjectionsV12(db: Db, scope: InstallationIdentity): number {
  const advances = advancesOf(db, scope).reverse()
  // Returns before the owner check, so a device without advances can sync even when it has no
  // active owner.
  if (advances.length === 0) return 0
  refuseUnseen(db, scope)
  const publications = all<SentRevision & { id: string; hash: string }>(
    db,
    `SELECT advance_id AS id, revision, authority_device_id AS deviceId, content_hash AS hash
     FROM v24_advance_publications WHERE ${inScope}`,
    ...scopeValues(scope),
  )
  const published = new Map(publications.map((publication) => [publication.id, publication]))
  let queued = 0
  for (const advance of advances) {
    const body = bodyOf(db, advance, scope)
    const last = published.get(body.advance_id)
    // An advance that was never published has no last hash, so it can't match and goes on.
    if (last?.hash === contentHash(body)) continue
    const held = heldRevision(db, body)
    const revision = nextRevision(scope.deviceId, last, held)
    // Where a restore has lost evidence that the others hold, they keep the advance as it was then.
    if (!revision || held?.mayFollow === false) continue
    // One transaction for each advance: if the third of five throws, the first two stay queued.
    tx(db, () => publish(db, body, scope, revision))
    queued++
  }
  return queued
}
