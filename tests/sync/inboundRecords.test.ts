/*
 * Checks how records shared between desktops, such as products, contacts and tax profiles, merge
 * with those already here. The version or revision decides between two states of one record, and
 * the place in the journal decides between two records that claim one name. Several tests
 * therefore edit v2_sync_outbox by hand to stand for a sync that has already happened. Events
 * refer to rows by global ids, which are mapped to local ones, so expected rows show local ids and
 * suffixes cut from global ids.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mapId } from '../../src/db/globalIds.ts'
import { all, insert, run, update } from '../../src/db/sql.ts'
import { withoutCapture } from '../../src/journal/capture.ts'
import { productRecord, sharedRecords } from '../../src/journal/changes.ts'
import { entityOf, SUPPORTED_EVENT_TYPES_V12 } from '../../src/journal/events.ts'
import { identity, type OutboxRow, outboxEnvelope } from '../../src/journal/outbox.ts'
import { ensureAllTaxProfilesSyncedV24 } from '../../src/journal/taxProfileEvents.ts'
import { receiver } from '../support/arrivals.ts'
import { memoryDatabase } from '../support/database.ts'

const version = (entity_version: number) => ({ entity_version })
const soda = { name: 'Soda', sku: 'ORVA-000003', cost_price: 350, selling_price: 500 }
const ownProduct = { name: 'Tea', selling_price: 100, created_by: 1 }
const taken = { product_id: 'soda', movement_type: 'SALE', quantity_delta: -2 }

test('an event that cannot be applied says why and leaves no trace', () => {
  const { arrive, rows } = receiver()
  const profile = { name: 'VAT', effective_from: '2026-01-01' }
  // All cases run against one receiver, so what a refused event left behind would disturb the
  // next. The sale refused for its unknown product is an example: voiding it must then report a
  // missing sale.
  for (const [entity, type, payload, message] of [
    ['tender:t', 'tender.updated', {}, 'UNSUPPORTED_EVENT'],
    ['stock_receipt:r', 'inventory.received', {}, 'UNSUPPORTED_EVENT'],
    ['menu_recipe:m', 'menu_recipe.created', {}, 'UNSUPPORTED_EVENT'],
    ['bootstrap:b', 'bootstrap.empty', { empty: 1 }, 'INVALID_BOOTSTRAP_EMPTY'],
    ['subcategory:s', 'subcategory.created', { name: 'Cans' }, 'MISSING_CATEGORY'],
    ['product:p', 'product.created', { ...soda, subcategory_id: 'cans' }, 'MISSING_SUBCATEGORY'],
    ['product:p', 'product.created', {}, /NOT NULL/],
    ['product:p', 'product.created', { name: { en: 'Soda' } }, 'INVALID_SYNC_PAYLOAD'],
    ['sale:s', 'sale.posted', { lines: [{ product_id: 'soda' }] }, 'MISSING_PRODUCT'],
    ['sale:s', 'sale.void_posted', {}, 'MISSING_SALE'],
    ['sale:s', 'sale.valued', {}, 'MISSING_SALE'],
    ['receivable:r', 'receivable.created', { sale_id: 's' }, 'MISSING_SALE'],
    ['payable_payment:p', 'payable.payment_posted', { payable_id: 'd', receipt_id: 'r' }, 'MISSING_PAYABLE'],
    ['payable_payment:p', 'payable.payment_valued', {}, 'MISSING_PAYABLE_PAYMENT'],
    ['stock_receipt:r', 'purchase.valued', {}, 'MISSING_STOCK_RECEIPT'],
    ['expense:e', 'expense.reversed', {}, 'MISSING_EXPENSE'],
    ['expense:e', 'expense.posted', { amount: 5, correction_of_expense_id: 'x' }, 'MISSING_EXPENSE'],
    ['tax_profile:t', 'tax_profile.snapshot', { ...profile, rate_bps: 10_001 }, 'INVALID_TAX_PROFILE_SNAPSHOT'],
    ['tax_profile:t', 'tax_profile.snapshot', { ...profile, price_mode: 'gross' }, 'INVALID_TAX_PROFILE_SNAPSHOT'],
    ['tax_profile:t', 'tax_profile.snapshot', { ...profile, effective_to: '1/3/2026' }, 'INVALID_TAX_PROFILE_SNAPSHOT'],
    ['tender:t', 'tender.snapshot', { updated_at: 'yesterday' }, 'INVALID_V2_TIMESTAMP'],
  ] as const)
    assert.throws(() => arrive(entity, type, payload), { message }, `${type}: ${message}`)
  const traces = `SELECT event_id FROM v2_remote_event_provenance UNION ALL SELECT username FROM users WHERE id > 2
    UNION ALL SELECT global_id FROM sync_entity_map WHERE length(global_id) < 36`
  assert.deepEqual(rows(traces), [])
  // A valid event does show up in the query, which proves that the empty result before it means
  // something.
  arrive('bootstrap:b', 'bootstrap.empty', { empty: true })
  assert.equal(rows(traces).length, 1)
})

test('whatever this desktop says that it takes finds a handler', () => {
  const { arrive } = receiver()
  // An empty payload may well be refused for what it lacks. Only the answer that no handler exists
  // fails the test.
  for (const type of SUPPORTED_EVENT_TYPES_V12)
    try {
      arrive(`${entityOf(type)}:any`, type, {})
    } catch (error) {
      assert.notEqual((error as Error).message, 'UNSUPPORTED_EVENT', type)
    }
})

test('a record takes only newer versions, keeps its stock, and is put down to somebody', () => {
  const { db, arrive, rows } = receiver()
  // The update at version 2 comes before the creation and creates the product itself. The creation
  // that follows is older and is ignored, so the price stays 600.
  arrive('product:soda', 'product.updated', { ...soda, selling_price: 600 }, version(2))
  arrive('inventory_movement:m', 'inventory.movement.posted', taken)
  arrive('product:soda', 'product.created', soda)
  assert.deepEqual(rows('SELECT selling_price, stock_quantity FROM products'), [[600, -2]])
  // The price comes as text and is stored as a number. The stock sent along is ignored: stock
  // changes through movements, so it stays at -2.
  arrive('product:soda', 'product.updated', { ...soda, selling_price: '650', stock_quantity: 9 }, version(3))
  assert.deepEqual(rows('SELECT selling_price, stock_quantity FROM products'), [[650, -2]])

  for (const type of ['customer', 'supplier']) {
    arrive(`${type}:${type}`, `${type}.created`, { name: '' })
    arrive(`${type}:${type}`, `${type}.updated`, { phone: '0788' }, { ...version(2), actor_id: mapId(db, 'staff', 2) })
  }
  const contact = 'SELECT name, phone, created_by, updated_by, created_at FROM'
  assert.deepEqual(rows(`${contact} customers UNION ALL ${contact} suppliers`), [
    ['Customer', '0788', 3, 2, '2026-03-01 08:15:00.000'],
    ['Supplier', '0788', 3, 3, '2026-03-01 08:15:00.000'],
  ])
  assert.deepEqual(rows('SELECT full_name, is_active FROM users WHERE id > 2'), [['Remote staff (unresolved)', 0]])
  // Nothing that arrived may enter the outbox, or desktops would send each other the same changes
  // for ever.
  assert.deepEqual(rows('SELECT * FROM v2_sync_outbox'), [])
})

// The sender fills a row with 1 and the receiver overwrites its copy with 2 before the sender's
// update arrives. Columns that no longer hold 2 were written by the event, and they must be
// exactly those the record declares in its payload.
test('each column that a shared record sends arrives, and no other is touched', () => {
  const sender = memoryDatabase()
  const { db, arrive } = receiver()
  // The rows hold one figure everywhere, also where another row is meant.
  db.exec('PRAGMA foreign_keys = OFF')
  // Products go last, since a product that names a subcategory not yet here is refused.
  const referredTo = sharedRecords.filter((record) => record !== productRecord)
  for (const { table, payload } of [...referredTo, productRecord]) {
    const columns = all<{ name: string }>(db, `SELECT name FROM pragma_table_info('${table}')`)
      .map(({ name }) => name)
      .filter((name) => !/^(id|created_at|updated_\w+|is_stand_in|menu_production_mode)$/.test(name))
    const filled = (figure: number) => Object.fromEntries(columns.map((name) => [name, figure]))
    function send() {
      // The sender's own change capture has just written this row, so the test sends what a real
      // desktop would.
      const [event] = all<OutboxRow>(sender, 'SELECT * FROM v2_sync_outbox ORDER BY rowid DESC LIMIT 1')
      const { entity_type, entity_id, event_type, payload_json, entity_version } = event as OutboxRow
      arrive(`${entity_type}:${entity_id}`, event_type, JSON.parse(payload_json), { entity_version })
    }
    insert(sender, table, filled(1))
    send()
    // If it were captured, this would count as an edit made here and could outrank the update on
    // its way.
    withoutCapture(db, () => update(db, table, 1, filled(2)))
    update(sender, table, 1, filled(1))
    send()
    const [row = {}] = all<Record<string, unknown>>(db, `SELECT * FROM ${table}`)
    assert.deepEqual(columns.filter((name) => Number(row[name]) !== 2).sort(), Object.keys(payload).sort(), table)
  }
})

test('of two records with one name or code, the later in the journal keeps it', () => {
  // Positions are text and must be compared as numbers: as strings, '10' would sort before '2'. A
  // pending record has no position yet but will enter the journal later than the arriving one, so
  // it keeps the code; a quarantined one has none either and loses.
  for (const [status, position, ownKeeps] of [
    ['pending', null, true],
    ['acked', '10', true],
    ['acked', '2', false],
    ['quarantined', null, false],
  ] as const) {
    const { db, arrive, rows, one } = receiver()
    for (const name of ['a', 'b']) arrive(`category:${name}`, 'category.created', { name })
    // The code differs from the arriving one only in case and still counts as the same. The global
    // id is kept because the loser's suffix is cut from it.
    const ending = mapId(db, 'product', insert(db, 'products', { ...ownProduct, sku: 'orva-000003', barcode: '1' }))
    run(db, 'UPDATE v2_sync_outbox SET status = ?, server_position = ?', status, position)
    arrive('product:abcdefgh', 'product.created', { ...soda, barcode: '2' })
    // The loser gets the first six characters of its own global id, so abcdefgh yields -abcdef.
    // The barcodes differ and stay as they are.
    assert.deepEqual(
      rows('SELECT sku, barcode FROM products ORDER BY id'),
      [
        [ownKeeps ? 'orva-000003' : `orva-000003-${ending?.slice(0, 6)}`, '1'],
        [ownKeeps ? 'ORVA-000003-abcdef' : 'ORVA-000003', '2'],
      ],
      `${status} at ${position}`,
    )
    // The single row is the creation of the own product. Renaming it to settle the clash is not
    // sent out as a new change.
    assert.equal(one('SELECT COUNT(*) FROM v2_sync_outbox'), 1)
  }
})

test('subcategories compete for a name only within their category', () => {
  const { arrive, rows } = receiver()
  for (const name of ['food', 'drinks']) arrive(`category:${name}`, 'category.created', { name })
  arrive('subcategory:first-one', 'subcategory.created', { name: 'Cans', category_id: 'food' })
  arrive('subcategory:second-one', 'subcategory.created', { name: 'Cans', category_id: 'drinks' })
  assert.deepEqual(rows('SELECT name FROM subcategories ORDER BY id').flat(), ['Cans', 'Cans'])
  // The move into food brings two names together that differ only in case. The later event keeps
  // its name, and the first one is extended by the first six characters of first-one, which are
  // first- with its hyphen.
  arrive('subcategory:second-one', 'subcategory.updated', { name: 'CANS', category_id: 'food' }, version(2))
  assert.deepEqual(rows('SELECT name FROM subcategories ORDER BY id').flat(), ['Cans-first-', 'CANS'])
})

test('a product has one conversion for each unit, also when two were made apart', () => {
  const { db, arrive, rows } = receiver()
  arrive('product:soda', 'product.created', soda)
  const box = insert(db, 'units', { name: 'box' })
  insert(db, 'product_unit_conversions', { product_id: 1, unit_id: box, factor_to_base: 6 })
  // The unit's id is unknown here, so the unit is found by its displayed name, box.
  const theirs = { product_id: 'soda', unit_id: 'never-told', display_unit: 'box', factor_to_base: 12 }
  arrive('product_unit_conversion:c', 'product_unit_conversion.created', theirs)
  assert.deepEqual(rows('SELECT factor_to_base FROM product_unit_conversions'), [[6]])
  // While the own conversion was pending it counted as the later one, and 6 stayed. Acknowledged
  // at position 2 it lies before the next event, so 12 replaces it in the same single row.
  run(db, "UPDATE v2_sync_outbox SET status = 'acked', server_position = '2'")
  arrive('product_unit_conversion:c', 'product_unit_conversion.updated', theirs, version(2))
  assert.deepEqual(rows('SELECT factor_to_base FROM product_unit_conversions'), [[12]])
})

test('what was deleted here comes back when it is used elsewhere, not when it is only edited', () => {
  const { db, arrive, rows } = receiver()
  arrive('category:drinks-id', 'category.created', { name: 'Drinks' })
  arrive('product:soda', 'product.created', { ...soda, category_id: 'drinks-id' })
  // The products go first because they refer to the categories.
  db.exec("UPDATE categories SET name = 'Cold drinks'; DELETE FROM products; DELETE FROM categories")
  arrive('category:again', 'category.created', { name: 'Cold drinks' })
  // The update does not bring the product back, but its price must not be lost: the 700 shows up
  // once the product returns.
  arrive('product:soda', 'product.updated', { ...soda, category_id: 'drinks-id', selling_price: 700 }, version(2))
  assert.deepEqual(rows('SELECT id, name FROM categories UNION ALL SELECT id, name FROM products'), [
    [2, 'Cold drinks'],
  ])

  // A movement needs the product, so it returns under its old local id and brings its deleted
  // category with it.
  arrive('inventory_movement:m', 'inventory.movement.posted', taken)
  assert.deepEqual(rows('SELECT id, category_id, selling_price, stock_quantity FROM products'), [[1, 1, 700, -2]])
  // The category returns with the name it last had here, which another one has taken meanwhile. It
  // therefore gets the suffix drinks, the first six characters of drinks-id.
  assert.deepEqual(rows('SELECT name FROM categories ORDER BY id').flat(), ['Cold drinks-drinks', 'Cold drinks'])
  // The rename, the two deletions and the return leave a single row in the outbox.
  assert.equal(rows('SELECT 1 FROM v2_sync_outbox').length, 1)
})

test('an event of this device counts only when the outbox has lost it', () => {
  const { db, arrive, rows } = receiver()
  insert(db, 'categories', { name: 'Held' })
  const [held] = all<OutboxRow>(db, 'SELECT * FROM v2_sync_outbox').map(outboxEnvelope)
  // The envelope is the one the outbox still holds, so the event is recognised as already known
  // here and adds nothing.
  arrive('category:x', 'category.created', {}, held)
  const own = { device_id: identity(db).deviceId }
  // This one also bears the id of this device, but no outbox row matches it, so it is applied like
  // an event from elsewhere. The tender snapshot after it is not.
  arrive('category:lost', 'category.created', { name: 'Lost' }, own)
  arrive('tender:t', 'tender.snapshot', {}, own)
  assert.deepEqual(rows('SELECT entity_id FROM v2_remote_event_provenance'), [['lost']])
  assert.deepEqual(rows('SELECT name FROM categories ORDER BY id').flat(), ['Held', 'Lost'])
})

test('of a tender and a quotation the highest revision is kept, and a forked tender is refused', () => {
  const { arrive, rows } = receiver()
  const tender = (payload: object) => arrive('tender:t', 'tender.snapshot', payload)
  tender({ revision: 0 })
  tender({ revision: 5, total: 10, lines: [1, 2] })
  tender({ revision: 3, total: 99 })
  // The same content with its members in another order is no conflict, so the comparison must not
  // depend on the order of keys.
  tender({ lines: [1, 2], total: 10, revision: 5 })
  assert.throws(() => tender({ revision: 5, total: 11, lines: [1, 2] }), /TENDER_SNAPSHOT_REVISION_CONFLICT/)
  // The source is still the second event: neither the older revision 3 nor the repeated 5 replaced
  // it.
  assert.deepEqual(rows('SELECT revision, source_event_id FROM v2_tender_snapshots'), [[5, 'event-2']])

  // Without a revision in the payload the version of the event, 4, takes its place. The next
  // snapshot has the same revision and is passed over without an error, unlike a tender with
  // differing content.
  arrive('quotation:q', 'quotation.snapshot', { status: 'sent' }, version(4))
  arrive('quotation:q', 'quotation.snapshot', { revision: 4, status: 'accepted' })
  assert.deepEqual(rows('SELECT revision, status, quote_number FROM v2_quotation_snapshots'), [[4, 'sent', 'Quote']])
})

test('a tax profile arrives as one of this desktop, and an older state never replaces an edit made here', () => {
  const { db, arrive, rows } = receiver()
  const vat = (revision: number, rate_bps: number) =>
    arrive('tax_profile:vat', 'tax_profile.snapshot', {
      revision,
      rate_bps,
      name: ' VAT ',
      effective_from: '2026-01-01',
      is_default: 1,
      is_active: 1,
    })
  const profiles = () => rows('SELECT name, rate_bps, is_default FROM tender_tax_profiles ORDER BY id').flat()
  // Being the default, the arriving profile takes that mark from No tax, as only one profile may
  // hold it.
  vat(5, 1800)
  vat(4, 1500)
  assert.deepEqual(profiles(), ['No tax', 0, 0, 'VAT', 1800, 1])
  db.exec('UPDATE tender_tax_profiles SET rate_bps = 1600 WHERE id = 2')
  // Gives the edit made by SQL a revision of its own. It then outranks the arriving revision 6, so
  // 1600 stays.
  ensureAllTaxProfilesSyncedV24(db)
  vat(6, 1800)
  assert.deepEqual(profiles(), ['No tax', 0, 0, 'VAT', 1600, 1])
  // The largest safe integer is above the revision of the edit made here, which shows that the
  // edit is not protected for good.
  vat(Number.MAX_SAFE_INTEGER, 1700)
  assert.deepEqual(profiles(), ['No tax', 0, 0, 'VAT', 1700, 1])
})
