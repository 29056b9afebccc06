/*
 * Checks how advances are published to other devices as numbered snapshots and how a peer takes
 * them in. Operations run directly on in-memory databases, queueing turns changed advances into
 * outbox events, and those events are handed to a second database by hand. The peer keeps the
 * newest snapshot and refuses any that contradicts what it already holds. The last tests cover the
 * size limit, the check of what a server supports, and the text form that hashes depend on.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { adoptFreshPeerIdentity } from '../../src/db/identity.ts'
import { openDatabase } from '../../src/db/open.ts'
import { all, type Db } from '../../src/db/sql.ts'
import { purchasingAdvances } from '../../src/finance/advances/commands.ts'
import {
  advancePublicationAllowedV12,
  queuePurchasingAdvanceProjectionsV12,
} from '../../src/finance/advances/projection.ts'
import {
  applyPurchasingAdvanceProjectionV12,
  remotePurchasingAdvancesV12,
} from '../../src/finance/advances/received.ts'
import { expenseOperations } from '../../src/finance/expenses.ts'
import { contentHash } from '../../src/gateway/fingerprint.ts'
import type { Operation } from '../../src/gateway/operation.ts'
import type { SyncEventEnvelope } from '../../src/journal/events.ts'
import { identity, type OutboxRow, outboxEnvelope } from '../../src/journal/outbox.ts'
import { canonicalJson } from '../../src/shared/canonicalJson.ts'
import { addPeople, memoryDatabase } from '../support/database.ts'

function asOwner(db: Db, operation: Pick<Operation, 'run'>, input: object): void {
  const usual = { requestId: randomUUID(), reference: randomUUID(), confirmed: true, method: 'bank' }
  // Calls the operation without the gateway, so the context holds only a database and an owner's
  // session.
  operation.run({ db, session: { userId: 1, role: 'owner' } } as never, { ...usual, ...input } as never)
}

const issue = (db: Db) => asOwner(db, purchasingAdvances.issue, { employeeId: 2, amountMinor: 30_000, purpose: 'Food' })
const queue = (db: Db) => queuePurchasingAdvanceProjectionsV12(db, identity(db))
const queued = (db: Db) =>
  all<OutboxRow>(db, "SELECT * FROM v2_sync_outbox WHERE entity_type = 'purchasing_advance' ORDER BY rowid").map(
    outboxEnvelope,
  )

/** One advance, published when handed out, when settled, and when its expense was corrected; and a second device. */
function threeRevisions() {
  const db = memoryDatabase()
  issue(db)
  queue(db)
  asOwner(db, expenseOperations.createExpense, { categoryId: 1, amount: 12_000 })
  asOwner(db, purchasingAdvances.reconcile, { advanceId: 1, kind: 'purchase', amountMinor: 12_000, expenseId: 1 })
  asOwner(db, purchasingAdvances.reconcile, { advanceId: 1, kind: 'return', amountMinor: 18_000 })
  // Both settlements happen before this call and therefore share revision 2. A snapshot is made
  // per queueing, not per event.
  queue(db)
  asOwner(db, expenseOperations.updateExpense, { id: 1, categoryId: 1, amount: 11_000, reason: 'Typo' })
  queue(db)
  const scope = identity(db)
  const peer = openDatabase(':memory:', chain)
  // The peer has to belong to the same scope before it can receive anything. A database with an
  // identity of its own refuses the event, as the end of the refusal test shows.
  adoptFreshPeerIdentity(peer, scope)
  addPeople(peer)
  const [first, second, third] = queued(db) as [SyncEventEnvelope, SyncEventEnvelope, SyncEventEnvelope]
  const receive = (event: SyncEventEnvelope) => applyPurchasingAdvanceProjectionV12(peer, event, scope)
  return { db, peer, first, second, third, receive }
}

test('every change is one revision, and a peer shows the newest in whatever order they come', () => {
  const { db, peer, first, second, third, receive } = threeRevisions()
  // Nothing has changed since the third revision, so queueing again adds no event.
  assert.deepEqual([queued(db).map((event) => event.entity_version), queue(db)], [[1, 2, 3], 0])
  // The second revision arrives after the third and must not replace it, and the repeated third
  // must do no harm. The 12,000 shown are those reopened by the corrected expense.
  for (const event of [first, third, second, third]) receive(event)
  const shown = remotePurchasingAdvancesV12(peer, 1)
  assert.deepEqual(
    shown.map((row) => [row.id, row.unsettledMinor, row.readOnlyProjection]),
    [[`remote:${first.entity_id}`, 12_000, true]],
  )
  assert.deepEqual(remotePurchasingAdvancesV12(peer, 2), [])
  // The device that issued the advance does not list its own snapshot as a remote one.
  applyPurchasingAdvanceProjectionV12(db, third, identity(db))
  assert.deepEqual(remotePurchasingAdvancesV12(db, 1), [])

  // The snapshot carries the employee's name, so a new name alone makes a fourth revision.
  db.exec("UPDATE users SET full_name = 'Eric Mugisha' WHERE id = 2")
  assert.equal(queue(db), 1)
  receive(queued(db)[3] as SyncEventEnvelope)
  assert.equal(remotePurchasingAdvancesV12(peer, 1)[0]?.employee_name, 'Eric Mugisha')
})

test('a peer refuses what is malformed, foreign, or rewrites history', () => {
  const { db, first, second, third, receive } = threeRevisions()
  // The peer starts from revision 3, and every case below is judged against it. The evidence it
  // holds is the expense, inactive since its correction, and the returned money.
  receive(third)
  const { issue: issued, evidence } = third.payload as { issue: object; evidence: [object, object] }
  const [expense, returned] = evidence
  /** A later revision with a hash that fits. */
  const forged = (changes: object, envelope: Partial<SyncEventEnvelope> = {}): SyncEventEnvelope => {
    const event = { ...third, entity_version: 4, ...envelope }
    // The hash covers neither the revision nor itself, so both are taken out before hashing. As
    // the new hash fits, a forged event is refused for the rule it breaks and not for its hash.
    const { revision: _, projection_hash: __, ...next } = { ...third.payload, ...changes } as typeof third.payload
    return { ...event, payload: { ...next, revision: event.entity_version, projection_hash: contentHash(next) } }
  }
  const stranger = randomUUID()
  // Only the second case keeps an old hash over changed content. A balance of 0 contradicts the
  // evidence, as 30,000 less the returned 18,000 leaves 12,000. The second payload sent as version
  // 3 clashes with the known revision 3. Sent as version 4 it would make the voided expense active
  // again, and the first payload would drop evidence already seen.
  const cases: [event: SyncEventEnvelope, code: string][] = [
    [forged({ data_epoch: 0 }), 'SCOPE_INVALID'],
    [{ ...third, payload: { ...third.payload, unsettled_minor: 0 } }, 'HASH_CONFLICT'],
    [forged({ issue: { ...issued, purpose: 'é'.repeat(1001) } }), 'DOCUMENT_INVALID'],
    [forged({ evidence: [expense, expense] }), 'EVIDENCE_INVALID'],
    [forged({ evidence: [expense, { ...returned, active: false }] }), 'EVIDENCE_INVALID'],
    [forged({ unsettled_minor: 0 }), 'BALANCE_CONFLICT'],
    [forged({}, { branch_id: stranger }), 'ENVELOPE_SCOPE_CONFLICT'],
    [forged({ authority_device_id: stranger }, { device_id: stranger }), 'AUTHORITY_CONFLICT'],
    [forged(second.payload, { entity_version: 3 }), 'REVISION_CONFLICT'],
    [forged({ issue: { ...issued, purpose: 'Other' } }), 'IMMUTABLE_ISSUE_CONFLICT'],
    [forged(first.payload), 'IMMUTABLE_EVIDENCE_REMOVAL'],
    [forged(second.payload), 'IMMUTABLE_EVIDENCE_CONFLICT'],
  ]
  for (const [event, code] of cases) assert.throws(() => receive(event), { message: `ADVANCE_${code}` })
  assert.throws(() => applyPurchasingAdvanceProjectionV12(memoryDatabase(), third, identity(db)), /LOCAL_SCOPE/)
})

test('an advance beyond the limits holds up the later ones, and leaves the earlier ones queued', () => {
  const db = memoryDatabase()
  for (let count = 0; count < 3; count++) issue(db)
  // 129 returns of one unit are more than one snapshot may hold. Queueing fails at advance 2, so
  // advance 1 stays in the outbox and advance 3 is not reached.
  for (let count = 0; count < 129; count++)
    asOwner(db, purchasingAdvances.reconcile, { advanceId: 2, kind: 'return', amountMinor: 1 })
  assert.throws(() => queue(db), /ADVANCE_DOCUMENT_INVALID/)
  assert.equal(queued(db).length, 1)
})

test('only a server that knows the event gets it, hashed alike on every device', () => {
  const knows = { required_contract_revision: 12, required_event_types: ['purchasing_advance.snapshot'] }
  const answers = [knows, { ...knows, required_contract_revision: 11 }, { ...knows, required_event_types: [] }, null]
  assert.deepEqual(answers.map(advancePublicationAllowedV12), [true, false, false, false])
  // Keys are sorted as text at every depth, so "10" comes before "2", although JavaScript itself
  // lists such keys by number. Capitals precede small letters, and an undefined value is left out
  // while null stays.
  const mixed = { b: [{ z: null, a: 'é"' }], 10: 1, 2: true, B: 1.5, gone: undefined }
  assert.equal(canonicalJson(mixed), '{"10":1,"2":true,"B":1.5,"b":[{"a":"é\\"","z":null}]}')
})
