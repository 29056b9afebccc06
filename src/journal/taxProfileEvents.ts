/*
 * Puts the present state of the tax profiles into the outbox, as whole snapshots and not as
 * changes. The exported function walks the profiles in id order. For each one the row is read, a
 * revision is worked out from its time and the newest activity log id, and an event is inserted
 * unless the outbox has that revision already. No state is kept here between calls: the outbox
 * alone tells what was queued before.
 */
import { normalizeUtcTimestamp } from '../db/clock.ts'
import { actorId, ensureEntityGlobalIdV24 } from '../db/globalIds.ts'
import { all, type Db, get, value } from '../db/sql.ts'
import { hasOutboxRevision, insertOutbox } from './outbox.ts'

/** A profile counts no revisions. Its time orders them, and the activity log those within one second. */
function taxProfileRevisionV7(db: Db, updatedAt: string): number {
  // The seconds are multiplied by a million and the log id is cut to its last six digits, so the
  // id can't outweigh a second. 2024-01-01T00:00:00Z with log id 1234567 gives 1704067200234567,
  // which a number still holds exactly. An empty log adds 0.
  const seconds = Math.max(1, Math.floor(Date.parse(updatedAt) / 1000))
  const lastEntry = value<number | null>(db, 'SELECT MAX(id) FROM audit_logs') ?? 0
  return seconds * 1_000_000 + (lastEntry % 1_000_000)
}

type Terms = Readonly<
  Record<
    'name' | 'rate_bps' | 'price_mode' | 'effective_from' | 'effective_to' | 'is_default' | 'is_active',
    string | number | null
  >
>

export type TaxProfileSnapshot = ReturnType<typeof taxProfileSnapshot>

const taxProfileSnapshot = (profile_id: string, revision: number, terms: Terms, updated_at: string) => ({
  profile_id,
  revision,
  ...terms,
  updated_at,
})

function ensureTaxProfileSnapshotSyncedV24(db: Db, id: number, userId?: number): void {
  const profile = get<Terms & { updated_by: number | null; updated_at: string }>(
    db,
    `SELECT name, rate_bps, price_mode, effective_from, effective_to, is_default, is_active, updated_by, updated_at
     FROM tender_tax_profiles WHERE id = ?`,
    id,
  )
  if (!profile) throw new Error('Tax profile not found')
  // Both are taken out so that `terms` holds just what the payload spreads; the time returns there
  // in its normalized form.
  const { updated_by, updated_at, ...terms } = profile
  const entityId = ensureEntityGlobalIdV24(db, 'tax_profile', id)
  const updatedAt = normalizeUtcTimestamp(updated_at)
  const revision = taxProfileRevisionV7(db, updatedAt)
  if (hasOutboxRevision(db, entityId, 'tax_profile.snapshot', revision)) return
  insertOutbox(db, {
    entityId,
    eventType: 'tax_profile.snapshot',
    operation: 'POST',
    entityVersion: 1,
    actorId: actorId(db, userId ?? updated_by),
    occurredAt: updatedAt,
    payload: taxProfileSnapshot(entityId, revision, terms, updatedAt),
  })
}

/** Tells other devices of every flat tax profile as it stands. They keep the highest revision of each. */
export function ensureAllTaxProfilesSyncedV24(db: Db, userId?: number): void {
  for (const { id } of all<{ id: number }>(db, 'SELECT id FROM tender_tax_profiles ORDER BY id'))
    ensureTaxProfileSnapshotSyncedV24(db, id, userId)
}
