/*
 * Checks how queued events are written and sent, and what opening an existing database does to a
 * journal in an older or interrupted state. The first two tests call the time and outbox functions
 * directly. The other two use SQL to put the journal into such a state, call reopen and read the
 * result through the connection it returns. Times matter throughout: rows may hold them in several
 * forms, but an envelope has one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeUtcTimestamp } from '../../src/db/clock.ts'
import { all, get, run } from '../../src/db/sql.ts'
import { hasOutboxEvent, insertOutbox, type OutboxRow, outboxEnvelope } from '../../src/journal/outbox.ts'
import { clock, journalDatabase } from '../support/journal.ts'

test('every stored time has one form on the wire', () => {
  // The returned database is not used, but the blank and null cases below expect the current time
  // to be that of the test clock.
  journalDatabase()
  // A time without a zone counts as UTC, and an offset is converted: 10:15:30+02:00 becomes
  // 08:15:30. Fractions are cut, not rounded, so .1259 gives .125, and .5 is padded to .500. A
  // date alone means midnight.
  const cases: readonly (readonly [stored: unknown, sent: string])[] = [
    ['2025-03-01 08:15:30', '2025-03-01T08:15:30.000Z'],
    [' 2025-03-01 08:15:30.1259 ', '2025-03-01T08:15:30.125Z'],
    ['2025-03-01T08:15:30.5', '2025-03-01T08:15:30.500Z'],
    ['2025-03-01T10:15:30+02:00', '2025-03-01T08:15:30.000Z'],
    ['2025-03-01', '2025-03-01T00:00:00.000Z'],
    [' ', clock.toISOString()],
    [null, clock.toISOString()],
  ]
  for (const [stored, sent] of cases) assert.equal(normalizeUtcTimestamp(stored), sent)
  // Impossible dates are refused instead of rolling over: 30 February must not turn into 2 March.
  for (const unreadable of ['yesterday', '2025-02-30 10:00:00', '2025-03-01 25:00:00', '12'])
    assert.throws(() => normalizeUtcTimestamp(unreadable), { message: 'INVALID_V2_TIMESTAMP' })
})

test('a queued event is due at once and leaves as it was written', () => {
  const { db } = journalDatabase()
  // The caller gives no business, branch or device; insertOutbox finds these in the database,
  // which the last assertion of this test relies on.
  const queue = (entityId: string, occurredAt?: string) =>
    insertOutbox(db, {
      entityId,
      eventType: 'bootstrap.empty',
      operation: 'POST',
      entityVersion: 1,
      actorId: '',
      occurredAt,
      payload: { empty: true },
    })
  queue('first', '2025-03-01 08:15:30')
  queue('second')
  const [row, other] = all<OutboxRow & { status: string }>(db, 'SELECT * FROM v2_sync_outbox ORDER BY rowid')
  assert.ok(row && other)
  assert.equal(row.status, 'pending')
  assert.equal(row.idempotency_key, row.event_id)
  assert.notEqual(row.event_id, other.event_id)

  // A row of an earlier version leaves in today's form.
  const envelope = outboxEnvelope({ ...row, occurred_at: '2025-03-01 08:15:30', payload_version: 0 })
  const { event_id, business_id, branch_id, device_id } = row
  // The text comparison pins the order of the keys and shows that queue fields such as status and
  // attempts stay behind. The payload leaves as an object, and payload version 0 is raised to 1.
  assert.equal(
    JSON.stringify(envelope),
    JSON.stringify({
      event_id,
      idempotency_key: event_id,
      business_id,
      branch_id,
      device_id,
      actor_id: null,
      data_epoch: 1,
      entity_type: 'bootstrap',
      entity_id: 'first',
      event_type: 'bootstrap.empty',
      operation: 'POST',
      entity_version: 1,
      schema_version: 2,
      envelope_version: 2,
      payload_version: 1,
      occurred_at: '2025-03-01T08:15:30.000Z',
      recorded_at: clock.toISOString(),
      causation_id: null,
      payload: { empty: true },
    }),
  )

  run(db, "UPDATE v2_sync_outbox SET status = 'acked'")
  // A delivered event still counts as present, so the check looks at the entity and event type,
  // whatever the status.
  assert.equal(hasOutboxEvent(db, 'first', 'bootstrap.empty'), true)
  assert.equal(hasOutboxEvent(db, 'third', 'bootstrap.empty'), false)

  // Without this row there is no device id, and queueing must fail rather than store an event of
  // unknown origin.
  db.exec('DELETE FROM mobile_sync_state')
  assert.throws(() => queue('third'), { message: 'Quillmart V2 identity is unavailable' })
})

test('a start makes events sendable that an earlier version or a crash left behind', () => {
  const { db, reopen } = journalDatabase()
  const sound = '2026-01-01T10:00:00.000Z'
  // Each entry names just the columns that matter to its case, and its key becomes the event id.
  // Where status is missing, the table supplies 'pending'.
  const rows: Record<string, Record<string, string | null>> = {
    interrupted: { status: 'sending', next_attempt_at: '2026-01-01 11:00:00' },
    refused: { status: 'quarantined', last_error: 'Invalid_Timestamp', next_attempt_at: '2026-01-01 11:00:00' },
    conflict: { status: 'quarantined', last_error: 'stale_entity_version', occurred_at: '2026-01-01 10:00:00' },
    old: { occurred_at: '2026-01-01 10:00:00', next_attempt_at: '2026-01-01 11:00:00' },
    unreadable: { status: 'sending', occurred_at: 'yesterday' },
    delivered: { status: 'acked', occurred_at: '2026-01-01 10:00:00' },
    placed: { occurred_at: '2026-01-01 10:00:00', server_position: '7' },
  }
  for (const [id, row] of Object.entries(rows)) {
    // The spread comes last so that a case can override the defaults, such as the sound time.
    const columns = {
      event_id: id,
      idempotency_key: id,
      business_id: 'b',
      branch_id: 'b',
      device_id: 'd',
      data_epoch: 1,
      entity_type: 'sale',
      entity_id: 's',
      event_type: 'sale.posted',
      operation: 'POST',
      entity_version: 1,
      occurred_at: sound,
      recorded_at: sound,
      payload_json: '{}',
      ...row,
    }
    const names = Object.keys(columns)
    run(
      db,
      `INSERT INTO v2_sync_outbox (${names.join()}) VALUES (${names.map(() => '?').join()})`,
      ...Object.values(columns),
    )
  }
  // 'refused' has two quarantine entries, so that resolving by event id alone would show up below.
  db.exec(`INSERT INTO v2_sync_quarantine (event_id, source, reason, payload_json) VALUES
    ('refused', 'outbox', 'invalid_timestamp', '{}'), ('refused', 'outbox', 'other', '{}'),
    ('conflict', 'outbox', 'stale_entity_version', '{}')`)

  const again = reopen()
  const after = all(
    again,
    'SELECT event_id, status, next_attempt_at, last_error, occurred_at FROM v2_sync_outbox ORDER BY rowid',
  ).map((row) => Object.values(row))
  // A cut-off 'sending' row and one refused for its timestamp, in whatever letter case, become
  // pending with no wait. The version conflict stays quarantined although its time is rewritten,
  // and 'old' keeps its wait. An unreadable time leaves its row as it was, and so does an acked
  // status or a server position.
  assert.deepEqual(after, [
    ['interrupted', 'pending', null, null, sound],
    ['refused', 'pending', null, null, sound],
    ['conflict', 'quarantined', null, 'stale_entity_version', sound],
    ['old', 'pending', '2026-01-01 11:00:00', null, sound],
    ['unreadable', 'sending', null, null, 'yesterday'],
    ['delivered', 'acked', null, null, '2026-01-01 10:00:00'],
    ['placed', 'pending', null, null, '2026-01-01 10:00:00'],
  ])
  assert.deepEqual(
    all(again, 'SELECT reason FROM v2_sync_quarantine WHERE resolved_at IS NOT NULL').map(({ reason }) => reason),
    ['invalid_timestamp'],
  )
})

test('an older journal gets its columns, its ids and the captures of today', () => {
  const { db, reopen } = journalDatabase()
  const schema = "SELECT type, name, sql FROM sqlite_master WHERE name LIKE 'v20%' ORDER BY name"
  // Taken before the damage and with the SQL text, so the later comparison also notices a trigger
  // whose name is right but whose body differs.
  const today = all(db, schema)
  // The customer triggers go first so that Jean is stored without a global id. A product trigger
  // gets a body that would fail when fired, an extra trigger appears, and the state table is
  // rebuilt with fewer columns.
  db.exec(`
    DROP TRIGGER v202_customer_id; DROP TRIGGER v202_customer_insert;
    INSERT INTO customers (name) VALUES ('Jean');
    DROP TRIGGER v201_product_insert;
    CREATE TRIGGER v201_product_insert AFTER INSERT ON products BEGIN SELECT missing_function(); END;
    CREATE TRIGGER v202_sale_return AFTER INSERT ON sale_returns BEGIN SELECT 1; END;
    DROP TABLE v2_sync_state;
    CREATE TABLE v2_sync_state (id INTEGER PRIMARY KEY CHECK (id = 1), status TEXT NOT NULL DEFAULT 'offline',
      auth_paused INTEGER NOT NULL DEFAULT 0, last_success_at TEXT, last_attempt_at TEXT, last_error TEXT,
      bootstrap_seeded INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP);
    INSERT INTO v2_sync_state (id, status, bootstrap_seeded) VALUES (1, 'up_to_date', 1);
    UPDATE v2_sync_cursor SET cursor = '42';`)
  const again = reopen()
  // Equality covers three repairs at once: dropped triggers are back, the changed body is replaced
  // and the extra trigger is gone.
  assert.deepEqual(all(again, schema), today)
  // Existing progress survives (status, bootstrap_seeded and cursor 42), the added columns start
  // with their defaults, and the count of 1 shows that Jean received an id afterwards.
  assert.deepEqual(
    {
      ...get<object>(
        again,
        `SELECT s.status, s.bootstrap_seeded, s.compatibility_state, s.bootstrap_completed, c.cursor,
           (SELECT COUNT(*) FROM sync_entity_map WHERE entity_type = 'customer') AS customers
         FROM v2_sync_state s, v2_sync_cursor c`,
      ),
    },
    {
      status: 'up_to_date',
      bootstrap_seeded: 1,
      compatibility_state: 'compatible',
      bootstrap_completed: 0,
      cursor: '42',
      customers: 1,
    },
  )
})
