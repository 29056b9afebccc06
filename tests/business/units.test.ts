/*
 * Checks how products are counted and priced in more than one unit, from typed text down to the
 * rows shared with other devices. The first tests call the conversion and choice functions, the
 * next two the refusal of a line asked for in a unit the product is not kept in, and the last ones
 * the tables and the sync events. The tests share `db`, which is replaced before each of them, so
 * rows do not carry over. The helpers that add products, units and conversions write plain SQL.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { attachProductUnitsV3, productUnitChoicesV3, resolveProductUnitV3 } from '../../src/business/units/choices.ts'
import { normalizeProductQuantityV3, quantityForDisplayUnitV3 } from '../../src/business/units/quantities.ts'
import { migrateUnitsV3 } from '../../src/business/units/tables.ts'
import { all, type Db, run, tx, value } from '../../src/db/sql.ts'
import { quantityForUnit } from '../../src/gateway/input.ts'
import type { SyncEventEnvelope } from '../../src/journal/events.ts'
import { otherUnitRefusal } from '../../src/shared/units.ts'
import { applyUnitEventV3 } from '../../src/sync/inbound/units.ts'
import { memoryDatabase } from '../support/database.ts'

let db: Db
beforeEach(() => {
  db = memoryDatabase()
})

/**
 * The prices of 250 and 100 are what the expected prices further down are worked out from: a crate
 * of 6 sells at 6 × 250 = 1500.
 */
const addProduct = (name: string, unit = 'pcs') =>
  run(
    db,
    'INSERT INTO products (name, unit, selling_price, cost_price, created_by) VALUES (?, ?, 250, 100, 1)',
    name,
    unit,
  ).id
const addUnit = (name: string) => run(db, 'INSERT INTO units (name, symbol) VALUES (?1, ?1)', name).id
/**
 * With a null price the unit sells at the product's own price times the factor.
 */
const convert = (product: number, unit: number, factor: number, price: number | null = null) =>
  run(
    db,
    'INSERT INTO product_unit_conversions (product_id, unit_id, factor_to_base, selling_price) VALUES (?, ?, ?, ?)',
    product,
    unit,
    factor,
    price,
  ).id

test('a typed quantity is counted in the unit of the screen and kept in the unit of the stock', () => {
  // Empty and unreadable text count as zero and get this message, and so do amounts that round to
  // nothing: 0.0004 kg is 0 at three decimals, and one tray of 0.0001 kg becomes 0 in the base
  // unit.
  const zero = 'Quantity must be greater than zero'
  // Display unit, base unit, factor, typed, and the quantity in both units.
  const cases: [string, string, number, unknown, [number, number] | string][] = [
    ['crate', 'pcs', 24, 2, [2, 48]],
    ['crate', 'pcs', 24, 1.5, 'Quantity must be a whole number for crate'],
    [' Dozen ', 'pcs', 12, 0.5, 'Quantity must be a whole number for  Dozen '],
    ['kg', 'g', 1000, '1.2346', [1.235, 1235]],
    ['kg', 'g', 1000, 0.0004, zero],
    ['tray', 'kg', 0.0001, 1, zero],
    ['half-box', 'pcs', 0.5, 3, 'Quantity must be a whole number for pcs'],
    ['half-box', 'pcs', 0.5, 4, [4, 2]],
    ['pcs', 'pcs', 1, '', zero],
    ['pcs', 'pcs', 1, 'two', zero],
  ]
  // Both quantities have to be valid. Three half-boxes are whole as typed but make 1.5 pcs, so the
  // refusal names the base unit; four make 2 and pass. The typed 1.2346 kg becomes 1.235, and that
  // is 1235 g, so the two figures agree.
  for (const [displayUnit, baseUnit, factorToBase, typed, expected] of cases) {
    const count = () =>
      normalizeProductQuantityV3(typed, { displayUnit, baseUnit, factorToBase }, quantityForUnit, 'Quantity')
    // The comparison relies on the order of the fields: the display quantity comes first, then the
    // base quantity.
    if (typeof expected === 'string') assert.throws(count, { message: expected })
    else assert.deepEqual(Object.values(count()), expected)
  }
  // With the last argument true, zero is a valid answer, even one made by rounding, and a quantity
  // below zero is still refused.
  assert.equal(quantityForDisplayUnitV3(0.0004, 'kg', 'Count', true), 0)
  assert.throws(() => quantityForDisplayUnitV3(-1, 'kg', 'Count', true), { message: 'Count must be zero or greater' })
})

test('a product is offered in its own unit and in every active other one', () => {
  const [soap, rice] = [addProduct('Soap'), addProduct('Rice', 'g')]
  const [crate, box, sack] = [addUnit('crate'), addUnit('Box'), addUnit('sack')]
  convert(soap, crate, 6)
  // The box has a selling price of its own, but its cost is still worked out: 100 × 0.333333 is
  // 33.3, kept as 33.
  convert(soap, box, 0.333333, 90)
  convert(rice, sack, 50_000)
  const products = all<{ id: number; unit: string; selling_price: number; cost_price: number }>(
    db,
    'SELECT id, unit, selling_price, cost_price FROM products ORDER BY id',
  )
  // The product's own unit comes without a unit id, so its line starts with a space.
  const summary = (choices: readonly object[]) => choices.map((choice) => Object.values(choice).join(' '))
  const [first, second] = attachProductUnitsV3(db, products)
  assert.deepEqual(summary(first?.unitOptions ?? []), [
    ' pcs pcs 1 250 100 true',
    `${box} Box pcs 0.333333 90 33 false`,
    `${crate} crate pcs 6 1500 600 false`,
  ])
  assert.deepEqual(second?.unitOptions.length, 2)
  // A whole catalogue is read by another query.
  const catalogue = Array.from({ length: 2000 }, (_, at) => ({ id: at + 1, selling_price: 250, cost_price: 100 }))
  // A product without conversions still has its own unit, so a length above 1 picks out the two
  // that have more. The invented items carry no unit and are given 'pcs': the options of the first
  // equal those read for Soap above.
  const offered = attachProductUnitsV3(db, catalogue).filter(({ unitOptions }) => unitOptions.length > 1)
  assert.deepEqual(
    offered.map(({ id }) => id),
    [soap, rice],
  )
  assert.deepEqual(offered[0]?.unitOptions, first?.unitOptions)

  const [product] = products
  assert.ok(product)
  assert.equal(resolveProductUnitV3(db, product, '').isBase, true)
  assert.equal(resolveProductUnitV3(db, product, String(crate)).displayUnit, 'crate')
  // Zero is refused and not taken for the base unit; empty text is what asks for that.
  for (const invalid of ['x', 0, 2.5, -1])
    assert.throws(() => resolveProductUnitV3(db, product, invalid), { message: 'Invalid product unit' })
  // The unit is switched off and not its conversion. That is enough to take the crate out of the
  // choices, which leaves two of the three.
  run(db, 'UPDATE units SET is_active = 0 WHERE id = ?', crate)
  assert.throws(() => resolveProductUnitV3(db, product, crate), { message: 'Selected product unit is unavailable' })
  assert.equal(productUnitChoicesV3(db, product).length, 2)
})

test('a customer’s word is known as another unit of the product, however it is written', () => {
  // The word, the product's own unit, and another one of it with what it holds.
  const cases: [string, string, string, number, boolean][] = [
    [' CRATES', 'bottle', 'crate', 24, true],
    ['Crate', 'bottle', 'crates', 24, true],
    ['Boxes', 'pcs', 'box', 6, true],
    ['Pieces', 'kg', 'pcs', 1.8, true],
    ['Kilograms', 'g', 'kg', 1000, true],
    ['Bottles', 'bottle', 'crate', 24, false],
    ['piece', 'pcs', 'piece', 1, false],
    ['Pièce(s)', 'kg', 'pcs', 1.8, true],
    ['Tas', 'pcs', 'tasse', 3, false],
    ['Ctn', 'bottle', 'carton', 24, true],
    ['sack', 'kg', 'pcs', 1.8, true],
    ['Packets', 'pcs', 'pack', 12, false],
    ['', 'bottle', 'crate', 24, false],
  ]
  // Case, plural, accents, an added '(s)' and a short form such as Ctn make no difference to the
  // match. The product's own unit is no other unit, as with Bottles, and a shared beginning is not
  // enough: Tas is not tasse.
  for (const [word, unit, displayUnit, factorToBase, isOther] of cases) {
    const refusal = otherUnitRefusal({ name: 'Goods', unit, unitOptions: [{ displayUnit, factorToBase }] }, word)
    assert.equal(refusal !== undefined, isOther, word)
  }
})

test('a tender asks for no dozen as one piece and for no bag as one kilogram, and what the owner has entered goes first', () => {
  // The fourth column is what follows the unit in the message: a factor where one can be given,
  // empty text where the word is refused without one, and undefined where the line is let through.
  // A name that speaks of a pack, such as 'Pencils 12pcs', leaves open what one piece holds, so no
  // factor is stated unless the owner has entered one. 'Pens 120' and '1.12 kg' contain the digits
  // of 12 but not the number, and still get the factor.
  const cases: [name: string, unit: string, word: string, refusal: string | undefined, ownDozen?: number][] = [
    ['Markers', 'pcs', 'Douzaines', ', and 1 dozen = 12 pcs'],
    ['Markers', 'pcs', 'dz', ', and 1 dozen = 10 pcs', 10],
    ['Pencils (dozen)', 'pcs', 'Doz.', ''],
    ['Pencils (dozen)', 'pcs', 'dozen', ', and 1 dozen = 12 pcs', 12],
    ['Pencils 12pcs', 'pcs', 'dozen', ''],
    ['Colours 12', 'pcs', 'dozen', ''],
    ['Markers (BOX)', 'pcs', 'dozen', ''],
    ['Gants, 2 boîtes', 'pcs', 'dozen', ''],
    ['Amapaki y’amakaramu', 'pcs', 'dozen', ''],
    ['Pens 50pcs', 'pcs', 'dozen', ''],
    ['Pencil HB', 'pcs', 'dozen', ', and 1 dozen = 12 pcs'],
    ['Boxing gloves 1.12 kg', 'pcs', 'dozen', ', and 1 dozen = 12 pcs'],
    ['PC mouse', 'pcs', 'dozen', ', and 1 dozen = 12 pcs'],
    ['Pens 120', 'pcs', 'dozen', ', and 1 dozen = 12 pcs'],
    ['Markers', 'box', 'dozen', ''],
    ['Soda', 'bottle', 'dozen', ', and 1 dozen = 12 bottle'],
    ['Maize', 'kg', 'Tonnes', ', and 1 tonne = 1,000 kg'],
    ['Maize', 'kg', 'grams', ', and 1 g = 0.001 kg'],
    ['Oil', 'ml', 'litters', ', and 1 litre = 1,000 ml'],
    ['Sugar', 'kg', 'Sacs', ''],
    ['Sugar', 'kg', 'pcs', ''],
    ['Sugar', 'kg', ' ', undefined],
    // Kept in packets, of which a kilogram may be one.
    ['Sugar', 'pcs', 'kg', undefined],
    ['Paper', 'pcs', 'Reams', undefined],
  ]
  for (const [name, unit, word, content, ownDozen] of cases) {
    const unitOptions = ownDozen ? [{ displayUnit: 'dozen', factorToBase: ownDozen }] : []
    const refusal = `${name} is counted in ${unit}${content}. Enter the quantity and the price in ${unit}`
    // Empty text is a refusal too, so the check is for undefined; testing for truth would mix the
    // two up.
    const expected = content === undefined ? undefined : refusal
    assert.equal(otherUnitRefusal({ name, unit, unitOptions }, word), expected, `${word} of ${name}`)
  }
})

test('a line written without its unit has one after the next start', () => {
  const product = addProduct('Rice', 'g')
  run(
    db,
    `INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, user_id)
     VALUES (?, 'OPENING_STOCK', 12.5, 1)`,
    product,
  )
  // The tables exist before this call, so it must be able to run on a database that already has
  // them. It fills the gaps with the product's unit, a factor of 1 and the quantity of the
  // movement.
  migrateUnitsV3(db)
  assert.deepEqual(
    Object.values(
      all(
        db,
        `SELECT display_unit_snapshot, base_unit_snapshot, conversion_factor_snapshot, display_quantity, base_quantity
         FROM inventory_movements`,
      )[0] ?? {},
    ),
    ['g', 'g', 1, 12.5, 12.5],
  )
})

/**
 * Ordering by rowid gives the events as they were written, which the expected list relies on.
 */
const events = () =>
  all<{ event_type: string; entity_version: number; payload_json: string }>(
    db,
    "SELECT * FROM v2_sync_outbox WHERE entity_type IN ('unit', 'product_unit_conversion') ORDER BY rowid",
  )
const globalId = (type: string, id: number) =>
  value<string>(db, 'SELECT global_id FROM sync_entity_map WHERE entity_type = ? AND local_id = ?', type, String(id))

test('units tell other devices of every change', () => {
  const product = addProduct('Soap')
  const crate = addUnit('crate')
  convert(product, crate, 24)
  // Setting the symbol to its own value still counts as a change and makes version 2. The update
  // of updated_at alone writes no event, hence four events and not five. Versions are counted for
  // each record on its own.
  run(db, 'UPDATE units SET symbol = symbol WHERE id = ?', crate)
  run(db, 'UPDATE product_unit_conversions SET is_active = 0')
  run(db, 'UPDATE product_unit_conversions SET updated_at = created_at')
  assert.deepEqual(
    events().map((event) => [event.event_type, event.entity_version]),
    [
      ['unit.created', 1],
      ['product_unit_conversion.created', 1],
      ['unit.updated', 2],
      ['product_unit_conversion.updated', 2],
    ],
  )
  // The payload is compared as text, so the order of the keys matters. It names product and unit
  // by their global ids, since local ids differ between devices. SQLite writes the factor, a real
  // number, as 24.0 where JSON.stringify writes 24.
  const payload = {
    product_id: globalId('product', product),
    unit_id: globalId('unit', crate),
    display_unit: 'crate',
    factor_to_base: 24,
    selling_price: null,
    is_active: 0,
  }
  assert.equal(events().at(-1)?.payload_json, JSON.stringify(payload).replace(':24,', ':24.0,'))
})

test('units of other devices are taken over without doubling any', () => {
  const product = addProduct('Soap')
  const box = addUnit('box')
  // From here on writes count as coming from another device. The box was added before, as a local
  // unit, and the flag goes back to 0 before the local change near the end.
  run(db, 'UPDATE v2_sync_apply_context SET remote_apply = 1')
  let count = 0
  const apply = (type: 'unit' | 'product_unit_conversion', id: string, version: number, payload: object) =>
    tx(db, () =>
      applyUnitEventV3(db, {
        event_id: `event-${++count}`,
        entity_type: type,
        entity_id: id,
        entity_version: version,
        occurred_at: '2026-01-02T03:04:05.678Z',
        payload,
      } as SyncEventEnvelope),
    )
  const units = () =>
    all(db, 'SELECT name, symbol, is_active FROM units ORDER BY id').map((unit) => Object.values(unit))

  // 'Box' meets the existing 'box' and becomes another global id for that row, which keeps its
  // name and symbol. Version 2 does change the row, and a second event with version 2 is passed
  // over, so 'late' does not appear.
  apply('unit', 'their-box', 1, { name: 'Box', symbol: 'ignored' })
  assert.deepEqual(units(), [['box', 'box', 1]])
  apply('unit', 'their-box', 2, { name: 'BOX', symbol: 'b', is_active: 0 })
  apply('unit', 'their-box', 2, { name: 'box', symbol: 'late' })
  apply('unit', 'their-sack', 1, { name: 'sack' })
  assert.deepEqual(units(), [
    ['BOX', 'b', 0],
    ['sack', null, 1],
  ])
  // The row takes the time of the event and not of its arrival, rewritten in the form SQLite uses.
  assert.equal(value(db, "SELECT created_at FROM units WHERE name = 'sack'"), '2026-01-02 03:04:05.678')
  // SQL compares only A to Z in any case.
  const piece = addUnit('pièce')
  // To SQLite 'è' and 'È' are different letters in any comparison, so a match made in SQL alone
  // would miss this name. The row added above must be found and take the new spelling.
  apply('unit', 'their-piece', 1, { name: 'Pièce' })
  apply('unit', 'their-piece', 2, { name: 'PIÈCE' })
  assert.equal(value(db, 'SELECT name FROM units WHERE id = ?', piece), 'PIÈCE')

  const own = globalId('unit', box) ?? ''
  const soap = { product_id: globalId('product', product), unit_id: 'their-box', factor_to_base: 12 }
  // Version 9 is above those applied so far, so none of these is passed over as old. An id that
  // was joined to an existing unit may change the case of the name, as 'BOX' did, but 'chest'
  // would rename a unit that also has an id of its own.
  for (const [type, id, payload, message] of [
    ['unit', 'their-box', { name: 'chest' }, 'UNIT_ALIAS_RENAME_CONFLICT'],
    ['unit', own, { name: 'SACK' }, 'UNIT_NAME_CONFLICT'],
    ['unit', own, { name: ' ' }, 'INVALID_SYNC_UNIT_NAME'],
    ['product_unit_conversion', 'c', { ...soap, product_id: 'unknown' }, 'MISSING_PRODUCT'],
    ['product_unit_conversion', 'c', { ...soap, unit_id: 'unknown' }, 'MISSING_UNIT'],
    ['product_unit_conversion', 'c', { ...soap, factor_to_base: undefined }, /NOT NULL/],
  ] as const)
    assert.throws(() => apply(type, id, 9, payload), { message })

  // Version 1 of 'c' is accepted although version 9 was refused, so a refusal leaves no version
  // behind. 'their-box' leads to the local box, and version 2 changes the same row instead of
  // adding one.
  apply('product_unit_conversion', 'c', 1, soap)
  apply('product_unit_conversion', 'c', 2, { ...soap, factor_to_base: 6, selling_price: 900 })
  assert.deepEqual(
    all(db, 'SELECT unit_id, factor_to_base, selling_price, is_active FROM product_unit_conversions').map(
      Object.values,
    ),
    [[box, 6, 900, 1]],
  )

  // A change made here that the server refused competes with an older one from there: the owner has to choose.
  run(db, 'UPDATE v2_sync_apply_context SET remote_apply = 0')
  run(db, "UPDATE units SET name = 'big box' WHERE id = ?", box)
  run(db, "UPDATE v2_sync_outbox SET status = 'quarantined' WHERE event_type = 'unit.updated'")
  run(
    db,
    `INSERT INTO v2_sync_quarantine (event_id, source, reason, payload_json)
     SELECT event_id, 'outbox', 'stale_entity_version', '{}' FROM v2_sync_outbox WHERE status = 'quarantined'`,
  )
  assert.throws(() => apply('unit', own, 2, { name: 'carton' }), { message: 'STALE_REMOTE_UNIT' })
  // An event about another kind of record is no error: the answer false says that it was not
  // applied here.
  assert.equal(applyUnitEventV3(db, { entity_type: 'product' } as SyncEventEnvelope), false)
})
