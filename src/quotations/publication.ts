/** What the sync needs to carry on after a restore that lost revisions which other devices hold. */
import { type Db, get, value } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { ensureQuotationSnapshotSyncedV24 } from '../journal/quotationEvents.ts'
import { getQuotationV24, revised, writeRevision } from './store.ts'

export const hasQuotations = (db: Db) => value(db, 'SELECT 1 FROM quotations_v24') !== undefined

const ownQuotation = (db: Db, entityId: string) =>
  get<{ id: number; userId: number }>(
    db,
    'SELECT id, updated_by AS userId FROM quotations_v24 WHERE entity_id = ?',
    entityId,
  )

export function tellsOfOwnQuotation(db: Db, { event_type, entity_id }: SyncEventEnvelope): boolean {
  return event_type === 'quotation.snapshot' && ownQuotation(db, asText(entity_id)) !== undefined
}

/** Queues the quotation as it stands, under a number that the others will take. */
export function republishQuotation(db: Db, entityId: string): void {
  const own = ownQuotation(db, entityId)
  if (!own) return
  writeRevision(db, own.id, revised(getQuotationV24(db, own.id), {}), own.userId)
  ensureQuotationSnapshotSyncedV24(db, own.id)
}
