/*
 * Takes in tenders, quotations, tax profiles and shift summaries as whole documents. The first
 * three compare the event's revision with what is held and then replace the stored snapshot. They
 * differ where the revisions are equal: a tender must have the same content, a quotation is
 * skipped, and a tax profile is written again. A tax profile is also written to
 * tender_tax_profiles. A shift summary has no revision, and the first to arrive stays.
 */
import { normalizeUtcTimestamp, sqlTime } from '../../db/clock.ts'
import { isDateText } from '../../db/localDay.ts'
import { type Db, get, insert, run, update, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import type { TaxProfileSnapshot } from '../../journal/taxProfileEvents.ts'
import type { QuotationPayload } from '../../quotations/content.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import type { TenderSnapshot } from '../../tenders/snapshot.ts'
import { queuedRevision } from './history.ts'
import { actorLocal, addMapping, named } from './mapping.ts'
import { eventTime, type Row, storedTime } from './payload.ts'

/* Records that travel whole. Of each, the highest revision is kept. */

const revisionOf = (field: unknown) => Math.max(1, Math.trunc(asNumber(field || 1)))

type Snapshot = SyncEventEnvelope<{ updated_at: unknown }>

const changedAt = ({ payload, occurred_at }: Snapshot) => normalizeUtcTimestamp(payload.updated_at || occurred_at)

/**
 * Without a stored row this is 0, below the least that revisionOf gives, so a first snapshot is
 * never taken for an old one.
 */
const storedRevision = (db: Db, table: string, event: SyncEventEnvelope) =>
  value<number>(db, `SELECT revision FROM ${table} WHERE entity_id = ?`, event.entity_id) ?? 0

/**
 * Compares no revisions, so callers must do that first. Deleting the old row, rather than updating
 * it, leaves one row per entity and nothing of the former state.
 */
function replaceSnapshot(db: Db, table: string, event: Snapshot, row: Row): void {
  run(db, `DELETE FROM ${table} WHERE entity_id = ?`, event.entity_id)
  insert(db, table, {
    entity_id: event.entity_id,
    ...row,
    source_event_id: event.event_id,
    updated_at: changedAt(event),
  })
}

/**
 * The whole payload is kept as text, including fields that have no column.
 */
const documentOf = ({ branch_id, payload }: SyncEventEnvelope): Row => ({
  branch_id,
  payload_json: JSON.stringify(payload),
})

/**
 * With revision 3 stored, an arriving 2 is dropped and a 4 replaces it. Another 3 does nothing if
 * its content is the same, and throws if it differs.
 */
export function applyTenderSnapshot(db: Db, event: SyncEventEnvelope<TenderSnapshot>): void {
  const revision = revisionOf(event.payload.revision)
  const stored = get<{ revision: number; json: string }>(
    db,
    'SELECT revision, payload_json AS json FROM v2_tender_snapshots WHERE entity_id = ?',
    event.entity_id,
  )
  if (stored && stored.revision > revision) return
  // Also true when nothing is stored, so the branch below can count on a stored row.
  if (stored?.revision !== revision)
    replaceSnapshot(db, 'v2_tender_snapshots', event, { revision, ...documentOf(event) })
  // Two contents under one revision are a fork, and one of them would overwrite the other's invoices and collections.
  else if (canonicalJson(JSON.parse(stored.json)) !== canonicalJson(event.payload))
    throw new Error('TENDER_SNAPSHOT_REVISION_CONFLICT')
}

export function applyQuotationSnapshot(db: Db, event: SyncEventEnvelope<QuotationPayload>): void {
  const { payload } = event
  // A revision that is missing or zero gives way to the event's entity_version, and without that
  // to 1.
  const revision = revisionOf(payload.revision || event.entity_version)
  // An equal revision is dropped without a look at its content, unlike for a tender.
  if (storedRevision(db, 'v2_quotation_snapshots', event) >= revision) return
  replaceSnapshot(db, 'v2_quotation_snapshots', event, {
    revision,
    authority_device_id: asText(payload.conversion_authority_device_id || ''),
    status: asText(payload.status || 'draft'),
    quote_number: asText(payload.quote_number || 'Quote'),
    ...documentOf(event),
  })
}

/**
 * Brings a profile into the form in which it is stored, or throws. A rate of 825.9 is cut to 825,
 * a flag is set only if it reads as 1, and an empty effective_to becomes null.
 */
function readTaxProfile(payload: Arrived<TaxProfileSnapshot>) {
  const profile = {
    name: asText(payload.name || '').trim(),
    rate_bps: Math.trunc(asNumber(payload.rate_bps || 0)),
    price_mode: asText(payload.price_mode || 'exclusive'),
    effective_from: asText(payload.effective_from).trim(),
    effective_to: asText(payload.effective_to).trim() || null,
    is_default: asNumber(payload.is_default) === 1,
    is_active: asNumber(payload.is_active) === 1,
  }
  // Both ends of the rate's range are allowed. A null day passes, which only effective_to can be.
  const isValid =
    profile.name !== '' &&
    profile.rate_bps >= 0 &&
    profile.rate_bps <= 10_000 &&
    ['exclusive', 'inclusive'].includes(profile.price_mode) &&
    [profile.effective_from, profile.effective_to].every((day) => day === null || isDateText(day))
  if (!isValid) throw new Error('INVALID_TAX_PROFILE_SNAPSHOT')
  return profile
}

/** Unlike the other snapshots it becomes a record of this desktop, to sell with and to edit. */
export function applyTaxProfileSnapshot(db: Db, event: SyncEventEnvelope<TaxProfileSnapshot>): void {
  // Only a lower revision is dropped. With 3 stored and 5 from queuedRevision, an arriving 4 is
  // ignored and a 5 is applied.
  const revision = revisionOf(event.payload.revision)
  // An edit made here is not among the stored snapshots.
  if (revision < Math.max(storedRevision(db, 'v2_tax_profile_snapshots', event), queuedRevision(db, event))) return
  // Read before the first write: a profile that is refused must not have cleared the default of
  // another.
  const profile = readTaxProfile(event.payload)
  const userId = actorLocal(db, event.actor_id)
  // The old default goes before the new row is written, since afterwards this would clear the new
  // one too.
  if (profile.is_default)
    run(db, 'UPDATE tender_tax_profiles SET is_default = 0, updated_at = ? WHERE is_default = 1', sqlTime())
  // Leaves out created_by and created_at, so an update keeps those of the existing profile.
  const row = { ...profile, updated_by: userId, updated_at: storedTime(changedAt(event)) }
  const known = named(db, 'tax_profile', event.entity_id)
  if (known !== undefined) update(db, 'tender_tax_profiles', known, row)
  else {
    const id = insert(db, 'tender_tax_profiles', { ...row, created_by: userId, created_at: eventTime(event) })
    // Without this mapping the next revision would find no local profile and insert a second one.
    addMapping(db, 'tax_profile', id, event.entity_id)
  }
  // Keeps the revision against which the next event is measured.
  replaceSnapshot(db, 'v2_tax_profile_snapshots', event, { revision, ...profile })
}

/** How a till elsewhere was closed. No shift of this desktop is touched. */
export function applyShiftSummary(db: Db, event: SyncEventEnvelope): void {
  // A repeat is known by its entity_id and leaves the stored summary as it is.
  if (get(db, 'SELECT 1 FROM v2_remote_shift_summaries WHERE entity_id = ?', event.entity_id)) return
  const { entity_id, actor_id, occurred_at } = event
  const summary = { entity_id, actor_id, occurred_at, ...documentOf(event) }
  // The time of receipt is this desktop's own, beside the sender's occurred_at.
  insert(db, 'v2_remote_shift_summaries', { ...summary, received_at: sqlTime() })
}
