/**
 * A restored database doesn't know what was published after its backup, and would send something else under the same
 * numbers. So before anything is published, those revisions are read from the journal and held as the others hold them.
 */
import { type Db, get, run, tx } from '../db/sql.ts'
import { hasAdvances, tellsOfOwnAdvance } from '../finance/advances/projection.ts'
import { applyPurchasingAdvanceProjectionV12 } from '../finance/advances/received.ts'
import { asNumber } from '../gateway/input.ts'
import { passes } from '../journal/copies.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { identity } from '../journal/outbox.ts'
import { hasCustomerOrders, tellsOfOwnOrder } from '../purchase_orders/peers/publication.ts'
import { applyCustomerOrderProjectionV11 } from '../purchase_orders/peers/received.ts'
import { hasQuotations, republishQuotation, tellsOfOwnQuotation } from '../quotations/publication.ts'
import { hasTenders, republishTender, tellsOfOwnTender } from '../tenders/snapshot.ts'
import { applyQuotationSnapshot, applyTenderSnapshot } from './inbound/snapshots.ts'
import { type Entry, isOwnEvent } from './inbox.ts'
import { entriesAfter } from './pull.ts'
import { acknowledge } from './push.ts'
import { closeQuarantine } from './quarantine.ts'
import { syncCursor } from './state.ts'
import type { Link } from './transport.ts'

interface OwnRecords {
  readonly exist: (db: Db) => boolean
  readonly isAbout: (db: Db, event: SyncEventEnvelope) => boolean
  readonly hold: (db: Db, event: SyncEventEnvelope, scope: ReturnType<typeof identity>) => void
  /** For records that are queued as they change, and so may have been before this desktop could read the journal. */
  readonly republish?: (db: Db, entityId: string) => void
}

const ownRecords: readonly OwnRecords[] = [
  { exist: hasCustomerOrders, isAbout: tellsOfOwnOrder, hold: applyCustomerOrderProjectionV11 },
  { exist: hasAdvances, isAbout: tellsOfOwnAdvance, hold: applyPurchasingAdvanceProjectionV12 },
  { exist: hasTenders, isAbout: tellsOfOwnTender, hold: applyTenderSnapshot, republish: republishTender },
  { exist: hasQuotations, isAbout: tellsOfOwnQuotation, hold: applyQuotationSnapshot, republish: republishQuotation },
]

const unsent = "entity_id = ? AND event_type = ? AND status = 'pending'"

/** Takes back the unsent snapshots whose numbers are taken. Answers whether the record's newest was among them. */
function withdrawOvertaken(db: Db, { entity_id, event_type, payload }: SyncEventEnvelope): boolean {
  const { changes } = run(
    db,
    `UPDATE v2_sync_outbox INDEXED BY idx_v2_outbox_entity SET status = 'quarantined', last_error = 'superseded_after_restore'
     WHERE ${unsent} AND payload_json ->> 'revision' <= ?`,
    entity_id,
    event_type,
    asNumber(payload.revision),
  )
  const left = `SELECT 1 FROM v2_sync_outbox INDEXED BY idx_v2_outbox_entity WHERE ${unsent}`
  return changes > 0 && !get(db, left, entity_id, event_type)
}

function recall(db: Db, { position, event }: Entry, { hold, republish }: OwnRecords): void {
  if (isOwnEvent(db, event)) {
    // The backup may hold it as unsent or as refused. It is no edit that a later revision could overtake.
    acknowledge(db, [{ event_id: event.event_id, position }])
    closeQuarantine(db, "source = 'outbox' AND event_id = ?", event.event_id)
  } else {
    hold(db, event, identity(db))
    if (republish && withdrawOvertaken(db, event)) republish(db, event.entity_id)
  }
}

/** How far an open database has looked for lost revisions. Any of them may be a backup that was put back, also by hand. */
const recalled = new WeakMap<Db, { position: string; isDone: boolean }>()

export async function recallLostRevisions(link: Link): Promise<void> {
  const { db } = link
  const reading = recalled.get(db) ?? {
    position: syncCursor(db).cursor,
    isDone: !ownRecords.some(({ exist }) => exist(db)),
  }
  recalled.set(db, reading)
  if (reading.isDone) return
  for await (const entry of entriesAfter(link, reading.position)) {
    const records = ownRecords.find(({ isAbout }) => isAbout(db, entry.event))
    // An event that is refused here was refused on the other desktops too.
    if (records) passes(() => tx(db, () => recall(db, entry, records)))
    reading.position = entry.position
  }
  reading.isDone = true
}
