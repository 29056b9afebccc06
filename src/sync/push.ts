import { financialActorProofV24 } from '../auth/managed/proofs.ts'
import { sqlTime } from '../db/clock.ts'
import { type Db, run, tx, value } from '../db/sql.ts'
import { asText, isRecord } from '../gateway/input.ts'
import type { SyncEntityType, SyncEventType } from '../journal/events.ts'
import { type OutboxRow, outboxEnvelope, TOO_LONG } from '../journal/outbox.ts'
import { refusedEdit } from './conflicts.ts'
import { closeQuarantine, openQuarantine, setAside } from './quarantine.ts'
import { dueEvents } from './queue.ts'
import { allowedSharingEventsV24, refreshCloudSharingV24, sharingPendingCountsV24 } from './sharing.ts'
import { setState, syncState } from './state.ts'
import { contractDemand, deviceCall, type Link } from './transport.ts'

const NOT_SHARED = 'cloud_sharing_disabled'
const denials = [NOT_SHARED, 'financial_actor_proof_invalid', 'financial_actor_lease_expired']
/** Something in the batch is refused; a 403 comes this far only as one of the denials. */
const refusals: ReadonlySet<number> = new Set([400, 403, 409, 413, 415])

export function acknowledge(db: Db, receipts: unknown): void {
  if (!Array.isArray(receipts)) return
  tx(db, () => {
    for (const receipt of receipts.filter(isRecord))
      run(
        db,
        "UPDATE v2_sync_outbox SET status = 'acked', acked_at = ?, server_position = ?, last_error = NULL WHERE event_id = ?",
        sqlTime(),
        asText(receipt.position),
        asText(receipt.event_id),
      )
  })
}

/**
 * What makes a fact known to the other desktops: they wait for it with all that refers to the fact. A reversal counts
 * too, or they would have an expense beside its correction.
 */
const announcements = [
  'sale.posted',
  'payable.payment_posted',
  'expense.posted',
  'expense.reversed',
  'transfer.created',
] satisfies SyncEventType[]

/** How an event names the other fact that it builds on. A movement may name a sale too, but its stock counts alone. */
const namedFact: Readonly<Record<string, string>> = {
  receivable: 'sale_id',
  receivable_payment: 'sale_id',
  sale_payment: 'sale_id',
  sale_return: 'sale_id',
  expense: 'correction_of_expense_id',
} satisfies Partial<Record<SyncEntityType, string>>

/** Why the server refused the fact that an event belongs to or names, if it did. */
const refusalOfFact = (db: Db, { entity_type, entity_id, payload_json }: OutboxRow) =>
  value<string>(
    db,
    `SELECT last_error FROM v2_sync_outbox INDEXED BY idx_v2_outbox_entity
     WHERE entity_id IN (?, ? ->> ?) AND event_type IN (SELECT value FROM json_each(?)) AND status = 'quarantined'`,
    entity_id,
    payload_json,
    namedFact[entity_type],
    JSON.stringify(announcements),
  )

/**
 * What builds on a refused event is set aside with it. The server would take it, but no desktop could apply the payment
 * of a sale that never comes; and of a shared record they would keep different values once the owner has chosen the
 * other's.
 */
function withoutDoomed(db: Db, rows: readonly OutboxRow[]): OutboxRow[] {
  return rows.filter((row) => {
    const reason = refusedEdit(db, row)?.reason ?? refusalOfFact(db, row)
    if (reason) setAside(db, row, reason)
    return !reason
  })
}

/** Answers whether the push may go on. */
async function sendBatch(link: Link, rows: readonly OutboxRow[]): Promise<boolean> {
  const batch = withoutDoomed(link.db, rows)
  const [first] = batch
  if (!first) return true
  const events = batch.map((row) => ({
    ...outboxEnvelope(row),
    actor_proof: financialActorProofV24(link.db, row.event_id),
  }))
  const answer = await deviceCall(link, '/sync/push', { body: { events }, denials, upgrade: contractDemand })
  if (answer.ok) acknowledge(link.db, answer.body.receipts)
  else if (!refusals.has(answer.status)) throw new Error(`SYNC_HTTP_${answer.status}`)
  else if (answer.status === 403 && answer.error === NOT_SHARED) {
    await refreshCloudSharingV24(link)
    return false
  } else if (batch.length === 1) setAside(link.db, first, answer.error || `HTTP_${answer.status}`)
  // The server takes all of a batch or nothing, and doesn't say which event it refused.
  else for (const row of batch) if (!(await sendBatch(link, [row]))) return false
  return true
}

/** The server takes 65,536 bytes of an event. It may count a little more than is stored. */
const LONG = 65_000

/**
 * A tender or quotation that is too long to travel is no fault that somebody could mend, and no other event refers to
 * it. It stays on its desktop, where the record says so, and holds up neither the first delivery nor a recovery.
 */
function keepLongCopies(db: Db): void {
  const refused = openQuarantine(
    db,
    `source = 'outbox' AND octet_length(payload_json) > ?
     AND payload_json ->> 'event_type' IN ('tender.snapshot', 'quotation.snapshot')`,
    LONG,
  )
  for (const { eventId } of refused)
    tx(db, () => {
      run(db, 'UPDATE v2_sync_outbox SET last_error = ? WHERE event_id = ?', TOO_LONG, eventId)
      closeQuarantine(db, "source = 'outbox' AND event_id = ?", eventId)
    })
}

export async function pushPending(link: Link): Promise<void> {
  await sendBatch(link, dueEvents(link.db, allowedSharingEventsV24(link.db)))
  keepLongCopies(link.db)
}

/** What the policy keeps on this device holds nothing up. */
function isSettled(db: Db): boolean {
  if (sharingPendingCountsV24(db).pending > 0) return false
  const refused = openQuarantine(
    db,
    `source = 'outbox' AND (event_id IS NULL OR EXISTS (SELECT 1 FROM v2_sync_outbox o
       WHERE o.event_id = v2_sync_quarantine.event_id AND o.event_type IN (SELECT value FROM json_each(?))))`,
    JSON.stringify(allowedSharingEventsV24(db)),
  )
  return refused.length === 0
}

/** Tells the server, once, that all which this device had to publish at the start has arrived. */
export async function completeBootstrapIfReady(link: Link): Promise<void> {
  const { bootstrap_seeded, bootstrap_completed } = syncState(link.db)
  if (!bootstrap_seeded || bootstrap_completed || !isSettled(link.db)) return
  const answer = await deviceCall(link, '/bootstrap/complete', { body: {} })
  if (answer.ok) setState(link.db, { bootstrap_completed: 1 })
  else if (answer.status !== 409) throw new Error(`BOOTSTRAP_COMPLETE_HTTP_${answer.status}`)
}
