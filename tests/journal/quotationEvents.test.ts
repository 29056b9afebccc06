/*
 * Tests how quotation snapshots get into the outbox and how quarantined ones return to it. Both
 * tests start from one quotation with three stored revisions: the first looks at what each call
 * adds, the second marks the queued rows as quarantined and offers server answers until one fits.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { all, type Db, run } from '../../src/db/sql.ts'
import { identity } from '../../src/journal/outbox.ts'
import {
  ensureAllQuotationSnapshotsSyncedV24,
  ensureQuotationSnapshotSyncedV24,
  hasInactiveQuotationQuarantineV24,
  recoverQuotationCapabilityQuarantineV24,
} from '../../src/journal/quotationEvents.ts'
import { journalDatabase, told } from '../support/journal.ts'

/**
 * Takes in quotation 1, the only one there is, so the until end belongs to the range.
 */
const allRows = { after: 0, until: 1 }

function withThreeRevisions(): Db {
  const { db } = journalDatabase()
  db.exec(`
    INSERT INTO quotations_v24 (entity_id, quote_number, revision, authority_device_id, payload_json, created_by, updated_by)
      VALUES ('quote', 'Q-1', 3, 'd', '{}', 1, 2);
    INSERT INTO quotation_revisions_v24 (quotation_id, revision, payload_json, created_by)
      SELECT 1, value, json_object('revision', value), 1 FROM json_each('[1, 2, 3]')`)
  return db
}

test('seeding queues every revision that was not queued yet', () => {
  const db = withThreeRevisions()
  const queued = (work: () => unknown) =>
    told(db, work).map((event) => [event.entity_version, event.actor, event.payload])
  // Without a revision argument the current one, 3, is queued. The actor is the quotation's
  // updated_by, 2, not the revision's created_by, 1.
  assert.deepEqual(
    queued(() => ensureQuotationSnapshotSyncedV24(db, 1)),
    [[3, 'staff:2', { revision: 3 }]],
  )
  // Revision 3 is in the outbox already, so the sweep adds 1 and 2.
  assert.deepEqual(
    queued(() => ensureAllQuotationSnapshotsSyncedV24(db, allRows)),
    [
      [1, 'staff:2', { revision: 1 }],
      [2, 'staff:2', { revision: 2 }],
    ],
  )
  assert.throws(() => ensureQuotationSnapshotSyncedV24(db, 1, 0), { message: 'Quotation revision is invalid' })
  assert.throws(() => ensureQuotationSnapshotSyncedV24(db, 1, 4), { message: 'Quotation revision not found' })
})

test('only what the server refused for want of the capability goes again, and only on its word to this device', () => {
  const db = withThreeRevisions()
  ensureAllQuotationSnapshotsSyncedV24(db, allRows)
  const { businessId, branchId, deviceId, dataEpoch } = identity(db)
  run(db, 'UPDATE v2_sync_enrollment SET device_id = ?', deviceId)
  // A comparison counts as 1 or 0 in SQLite, so revision 3 lands one data epoch ahead. Revision 2
  // gets another reason for its refusal, which leaves revision 1 as the one row that may recover.
  db.exec(`
    UPDATE v2_sync_outbox SET status = 'quarantined', attempts = 4, data_epoch = data_epoch + (entity_version = 3),
      last_error = iif(entity_version = 2, 'invalid_payload', 'customer_quotation_capability_not_active')
      WHERE entity_id = 'quote';
    INSERT INTO v2_sync_quarantine (event_id, source, reason, payload_json)
      SELECT event_id, 'outbox', last_error, '{}' FROM v2_sync_outbox WHERE entity_id = 'quote'`)
  const own = { business_id: businessId, branch_id: branchId, device_id: deviceId, data_epoch: String(dataEpoch) }
  const boot = { identity: own, required_contract_revision: 9, required_event_types: ['quotation.snapshot'] }
  // Each answer misses in one point. The plain string would pass an includes check just as the
  // list does, so the shape has to be tested as well.
  const unfit = [
    undefined,
    { ...boot, required_contract_revision: 8 },
    { ...boot, required_event_types: 'quotation.snapshot' },
    ...Object.keys(own).map((key) => ({ ...boot, identity: { ...own, [key]: '77' } })),
  ]
  // The unfit answers go first: after the fitting one, a 0 would prove nothing.
  for (const answer of unfit) assert.equal(recoverQuotationCapabilityQuarantineV24(db, answer), 0)
  assert.equal(recoverQuotationCapabilityQuarantineV24(db, boot), 1)
  const states = all(
    db,
    `SELECT status, attempts, resolved_at IS NOT NULL FROM v2_sync_outbox JOIN v2_sync_quarantine USING (event_id)
     ORDER BY entity_version`,
  )
  assert.deepEqual(states.map(Object.values), [
    ['pending', 0, 1],
    ['quarantined', 4, 0],
    ['quarantined', 4, 0],
  ])
  // Revision 3 still counts here, although its epoch kept it from recovering. Once it is gone,
  // revision 2 remains, and its invalid_payload does not count.
  assert.equal(hasInactiveQuotationQuarantineV24(db), true)
  db.exec('DELETE FROM v2_sync_outbox WHERE entity_version = 3')
  assert.equal(hasInactiveQuotationQuarantineV24(db), false)
})
