/*
 * Runs plain SQL against a journal database and checks which events its triggers add to the
 * outbox, with their versions, actors and payloads. Each test opens its own database, prepares
 * rows with db.exec and passes the statements under test to told, which hands back the events they
 * caused. Preparation therefore stays outside told, or its events would join the result. Row ids
 * and entity versions build up within a test, so the order of statements decides numbers such as
 * product:1 or version 3. The last test changes no data: it takes the trigger text from the schema
 * and asks SQLite how it would run it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { all, value } from '../../src/db/sql.ts'
import { clock, type JournalEvent, journalDatabase, told } from '../support/journal.ts'

/**
 * Turns an event into an array in the same order as the expected arrays below, so the two orders
 * must change together. Ids and times are left out because they have a test of their own.
 */
const short = ({ event, entity, actor, entity_version, payload }: JournalEvent) => [
  event,
  entity,
  actor,
  entity_version,
  payload,
]

// The cases share one database and run in sequence. Product 1, for example, has version 1 after
// its insert, 2 after the cost update, still 2 after the stock update and 3 after it moves to
// another category.
test('a changed record becomes one event with its whole state, its version and who changed it', () => {
  const { db } = journalDatabase()
  // The inserts never name is_active, so the 1 comes from the table and shows that the payload
  // holds the stored row, not just the columns of the statement.
  const drinks = { name: 'Drinks', is_active: 1 }
  // References travel as global ids: the local category_id 1 becomes 'category:1'. Stock quantity
  // is no part of this state, and created_by shows up as the actor of the event instead.
  const soda = {
    name: 'Soda',
    sku: null,
    barcode: null,
    category_id: 'category:1',
    subcategory_id: null,
    item_type: 'retail',
    unit: 'pcs',
    cost_price: 350,
    selling_price: 500,
    low_stock_threshold: 5,
    is_active: 1,
  }
  const jean = { name: 'Jean', phone: '078', email: null, address: null, notes: null, is_active: 1 }
  const mill = {
    name: 'Mill',
    contact_person: null,
    phone: null,
    email: null,
    tin: '102',
    address: null,
    notes: null,
    is_active: 1,
  }
  // A case is a statement followed by the events it must cause, so one without events demands
  // silence, as for a change of stock_quantity or a DELETE. Setting a column to its own value
  // still counts as a change and raises the version. The actor of an update comes from updated_by
  // as stored: the supplier keeps 'staff:1' from its insert, while the product update has no actor
  // although created_by is 2.
  const cases: readonly (readonly [sql: string, ...events: unknown[][]])[] = [
    [
      "INSERT INTO categories (name) VALUES ('Drinks'), ('Food')",
      ['category.created', 'category:1', null, 1, drinks],
      ['category.created', 'category:2', null, 1, { ...drinks, name: 'Food' }],
    ],
    ['UPDATE categories SET is_active = is_active WHERE id = 1', ['category.updated', 'category:1', null, 2, drinks]],
    [
      "INSERT INTO products (name, category_id, cost_price, selling_price, created_by) VALUES ('Soda', 1, 350, 500, 2)",
      ['product.created', 'product:1', 'staff:2', 1, soda],
    ],
    ['UPDATE products SET cost_price = cost_price', ['product.updated', 'product:1', null, 2, soda]],
    ["UPDATE products SET stock_quantity = 24, updated_at = '2026-03-01 09:00:00'"],
    [
      "INSERT INTO subcategories (category_id, name) VALUES (1, 'Cold')",
      ['subcategory.created', 'subcategory:1', null, 1, { name: 'Cold', category_id: 'category:1', is_active: 1 }],
    ],
    [
      'UPDATE subcategories SET category_id = 2',
      ['subcategory.updated', 'subcategory:1', null, 2, { name: 'Cold', category_id: 'category:2', is_active: 1 }],
    ],
    [
      'UPDATE products SET subcategory_id = 1, category_id = 2',
      [
        'product.updated',
        'product:1',
        null,
        3,
        { ...soda, category_id: 'category:2', subcategory_id: 'subcategory:1' },
      ],
    ],
    [
      "INSERT INTO customers (name, phone, created_by, updated_by) VALUES ('Jean', '078', 2, 2)",
      ['customer.created', 'customer:1', 'staff:2', 1, jean],
    ],
    [
      'UPDATE customers SET is_active = 0, updated_by = 1',
      ['customer.updated', 'customer:1', 'staff:1', 2, { ...jean, is_active: 0 }],
    ],
    [
      "INSERT INTO suppliers (name, tin, created_by, updated_by) VALUES ('Mill', '102', 1, 1)",
      ['supplier.created', 'supplier:1', 'staff:1', 1, mill],
    ],
    ["UPDATE suppliers SET phone = '079'", ['supplier.updated', 'supplier:1', 'staff:1', 2, { ...mill, phone: '079' }]],
    ['DELETE FROM suppliers'],
  ]
  // For a case without events, expected is an empty array, so an event too many fails as well. The
  // SQL serves as the message and tells which case broke.
  for (const [sql, ...expected] of cases) assert.deepEqual(told(db, () => db.exec(sql)).map(short), expected, sql)

  // A record from before the journal starts with version 2, whatever other devices called it.
  db.exec('DELETE FROM v2_entity_versions')
  // The same statement runs twice, and the second run changes no value, yet it must still raise
  // the version from 2 to 3.
  const update = "UPDATE categories SET name = 'Beverages' WHERE id = 1"
  assert.deepEqual(
    told(db, () => db.exec(`${update}; ${update}`)).map((event) => event.entity_version),
    [2, 3],
  )
})

test('an event carries the identity of its origin, two keys and normalised times', () => {
  const { db } = journalDatabase()
  const [event] = told(db, () =>
    db.exec(`INSERT INTO categories (name, created_at) VALUES ('Drinks', '2026-02-28 17:00:00')`),
  )
  assert.ok(event)
  // The ids are not known beforehand, so they are taken out and checked by themselves. What
  // remains is compared whole, which means that a new field in the event has to be added below.
  const { event_id, idempotency_key, business_id, branch_id, device_id, ...rest } = event
  // The branch_id of an event is the store_id of the business identity, and the device comes from
  // the sync state.
  const [known] = all(
    db,
    `SELECT b.business_id, b.store_id AS branch_id, m.local_device_id AS device_id
     FROM business_identity b, mobile_sync_state m`,
  )
  // The spread makes a plain object of the row, since the strict deepEqual compares prototypes
  // too.
  assert.deepEqual({ business_id, branch_id, device_id }, { ...known })
  // A random UUID of version 4 in lower case: the third group starts with 4, the fourth with 8, 9,
  // a or b.
  const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
  assert.match(String(event_id), uuid)
  assert.match(String(idempotency_key), uuid)
  // Captured events have two separate keys, unlike those from insertOutbox, where the idempotency
  // key equals the event id.
  assert.notEqual(event_id, idempotency_key)
  // occurred_at is the created_at of the row, read as UTC and rewritten with T, milliseconds and
  // Z, while recorded_at is the time of the test clock.
  assert.deepEqual(rest, {
    event: 'category.created',
    entity: 'category:1',
    actor: null,
    payload: { name: 'Drinks', is_active: 1 },
    data_epoch: 1,
    entity_type: 'category',
    operation: 'CREATE',
    entity_version: 1,
    schema_version: 2,
    envelope_version: 2,
    payload_version: 1,
    occurred_at: '2026-02-28T17:00:00.000Z',
    recorded_at: clock.toISOString(),
    causation_id: null,
    status: 'pending',
    attempts: 0,
    next_attempt_at: null,
    last_attempt_at: null,
    acked_at: null,
    server_position: null,
    last_error: null,
  })
  assert.throws(() => db.exec("INSERT INTO categories (name, created_at) VALUES ('Food', 'yesterday')"), {
    message: 'INVALID_V2_TIMESTAMP',
  })
  // The failing capture undoes the insert that set it off, so 'Food' is not stored without its
  // event and Drinks remains the single row.
  assert.equal(value(db, 'SELECT COUNT(*) FROM categories'), 1)
})

test('stock movements tell their kind, and a delivery its receipt and line', () => {
  const { db } = journalDatabase()
  db.exec(`
    INSERT INTO suppliers (name) VALUES ('Mill');
    INSERT INTO products (name, selling_price, created_by) VALUES ('Soda', 500, 1), ('Flour', 900, 1);
    INSERT INTO sales (salesperson_id, subtotal, total, payment_method) VALUES (2, 1000, 1000, 'cash');
    INSERT INTO stock_receipts (receipt_number, supplier_id, total_purchase_value, payment_method, received_by)
      VALUES ('GRN-1', 1, 1800, 'cash', 1);
    INSERT INTO stock_receipt_items (receipt_id, product_id, quantity, unit_cost, line_total, old_cost, new_cost)
      VALUES (1, 1, 2, 350, 700, 300, 350), (1, 2, 1, 700, 700, 0, 700), (1, 1, 1, 400, 400, 350, 400);`)
  // One statement adds nine movements, which take the ids 1 to 9. They all carry the reference of
  // a real receipt, yet receipt_id must stay null: a matching reference does not make a movement a
  // delivery.
  const kinds = told(db, () =>
    db.exec(`INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, user_id, reference)
      SELECT 1, value, 1, 1, 'GRN-1' FROM json_each('["OPENING_STOCK", "SALE", "DAMAGE", "EXPIRED", "LOST",
        "INTERNAL_USE", "RETURN_SUPPLIER", "CUSTOMER_RETURN", "CORRECTION"]')`),
  )
  assert.deepEqual(
    kinds.map(({ event, payload }) => [payload.movement_type, event, payload.receipt_id]),
    [
      ['OPENING_STOCK', 'inventory.movement.posted', null],
      ['SALE', 'inventory.movement.posted', null],
      ...['DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE', 'RETURN_SUPPLIER', 'CUSTOMER_RETURN', 'CORRECTION'].map(
        (kind) => [kind, 'inventory.adjustment_posted', null],
      ),
    ],
  )
  const [delivery, sale] = told(db, () =>
    db.exec(`INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, unit_cost, reason, reference,
        user_id, sale_id, supplier_id, supplier_name_snapshot, display_unit_snapshot, base_unit_snapshot,
        conversion_factor_snapshot, display_quantity, base_quantity) VALUES
      (1, 'RECEIVE', 2, 350, 'Delivery', 'GRN-1', 1, NULL, 1, 'Mill', 'pcs', 'pcs', 1, 2, 2),
      (1, 'SALE', -1.5, 350, 'Sale', 'S-1', 2, 1, NULL, NULL, NULL, NULL, NULL, NULL, NULL)`),
  )
  assert.ok(delivery && sale)
  // The nine movements above came first, so the delivery has id 10.
  assert.deepEqual(
    [delivery.event, delivery.entity, delivery.actor, delivery.entity_version],
    ['inventory.received', 'inventory_movement:10', 'staff:1', 1],
  )
  assert.equal(
    JSON.stringify(delivery.payload),
    JSON.stringify({
      product_id: 'product:1',
      movement_type: 'RECEIVE',
      quantity_delta: 2,
      display_unit_snapshot: 'pcs',
      base_unit_snapshot: 'pcs',
      conversion_factor_snapshot: 1,
      display_quantity: 2,
      base_quantity: 2,
      unit_cost: 350,
      reason: 'Delivery',
      reference: 'GRN-1',
      note: null,
      sale_id: null,
      supplier_id: 'supplier:1',
      supplier_name: 'Mill',
      supplier_reference: null,
      purchase_unit_cost: null,
      receipt_id: 'stock_receipt:1',
      receipt_item_id: 'stock_receipt_item:1',
      receipt_number: 'GRN-1',
      receipt_total: 1800,
      receipt_payment_status: 'paid',
      receipt_payment_method: 'cash',
      receipt_payment_method_label: null,
      receipt_credit_opened: 0,
      receipt_due_date: null,
      receipt_credit_note: null,
      receipt_notes: null,
      item_type_snapshot: 'retail',
      line_total: 700,
      old_cost: 300,
      new_cost: 350,
    }),
  )
  assert.deepEqual([sale.payload.quantity_delta, sale.payload.sale_id, sale.actor], [-1.5, 'sale:1', 'staff:2'])
  const later = told(db, () =>
    db.exec(`INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, user_id, reference)
      VALUES (2, 'RECEIVE', 1, 1, 'GRN-1'), (1, 'RECEIVE', 1, 1, 'GRN-1'), (1, 'RECEIVE', 1, 1, 'GRN-1')`),
  )
  assert.deepEqual(
    later.map(({ payload }) => payload.receipt_item_id),
    ['stock_receipt_item:2', 'stock_receipt_item:3', 'stock_receipt_item:3'],
  )
})

test('changes that come from other devices are not told again, but their rows have global ids', () => {
  const { db } = journalDatabase()
  // While this flag is 1, the triggers write neither events nor entity versions, but they still
  // give new rows their global ids.
  db.exec('UPDATE v2_sync_apply_context SET remote_apply = 1')
  const silent = told(db, () =>
    db.exec(`
      INSERT INTO categories (name) VALUES ('Drinks');
      INSERT INTO subcategories (category_id, name) VALUES (1, 'Cold');
      INSERT INTO customers (name) VALUES ('Jean');
      INSERT INTO products (name, selling_price, created_by) VALUES ('Soda', 500, 1);
      UPDATE products SET name = 'Cola';
      INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, user_id) VALUES (1, 'RECEIVE', 1, 1);
      INSERT INTO sales (salesperson_id, subtotal, total, payment_method) VALUES (2, 500, 500, 'cash');
      INSERT INTO sale_payments (sale_id, payment_method, payment_method_label, amount, received_by)
        VALUES (1, 'cash', 'Cash', 500, 2);`),
  )
  assert.deepEqual(silent, [])
  assert.equal(value(db, 'SELECT COUNT(*) FROM v2_entity_versions'), 0)
  // Staff and expense categories are filtered out because the statements above add none. Ordering
  // by rowid gives the order of creation, and the product appears once although it was also
  // updated.
  assert.deepEqual(
    all(
      db,
      "SELECT entity_type AS type FROM sync_entity_map WHERE entity_type NOT IN ('staff', 'expense_category') ORDER BY rowid",
    ).map(({ type }) => type),
    ['category', 'subcategory', 'customer', 'product', 'inventory_movement', 'sale', 'sale_payment'],
  )
})

test('no capture reads more than the rows it needs, however long the history', () => {
  const { db } = journalDatabase()
  const triggers = all<{ name: string; sql: string }>(
    db,
    "SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND sql LIKE '%v2_sync_outbox%'",
  )
  // Without this floor, a filter that matched no trigger would let the loop pass without checking
  // anything.
  assert.ok(triggers.length >= 12)
  for (const { name, sql } of triggers) {
    // The 5 is the length of BEGIN. Searching for the last END keeps a CASE ... END inside the
    // body intact.
    const body = sql.slice(sql.indexOf('BEGIN') + 5, sql.lastIndexOf('END'))
    // Statements are split at a semicolon that ends a line, so the triggers must be written that
    // way.
    for (const statement of body.split(/;\n/).filter((text) => text.trim())) {
      // EXPLAIN QUERY PLAN does not run the statement. NEW and OLD mean nothing outside a trigger,
      // so their columns become parameters.
      const plan = all<{ detail: string }>(db, `EXPLAIN QUERY PLAN ${statement.replace(/\b(NEW|OLD)\.\w+/g, '?')}`)
      // Keeps the steps that read without an index or key. 'SCAN products' is caught, 'SEARCH
      // products USING INTEGER PRIMARY KEY (rowid=?)' passes, and a constant row reads no table.
      const scans = plan.filter(
        ({ detail }) => /^(SCAN|SEARCH) (?!CONSTANT ROW)/.test(detail) && !/^SEARCH .* USING /.test(detail),
      )
      assert.deepEqual(scans, [], name)
      // Whether a row has its global id, the index knows. Each start asks that of many rows, whose ids lie scattered.
      if (statement.includes('INSERT INTO sync_entity_map'))
        assert.ok(
          plan.some(({ detail }) => /^SEARCH .* USING COVERING INDEX /.test(detail)),
          name,
        )
    }
  }
})
