/*
 * Lets two desktops edit the same record before either syncs, then checks what all three hold
 * after settling. Each story starts with addRecords, which gives the desktops the same new
 * records, and edit and assertAlike then work on the newest row of a table. The first test covers
 * pairs of edits in both orders of arrival, the second an edit that can't be written at first, and
 * the third a local save in the middle of applying. The desktops and the cloud are shared, so the
 * tests depend on running one after another.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { openDatabase } from '../../src/db/open.ts'
import type { SyncEventEnvelope } from '../../src/journal/events.ts'
import { applyOrAgree } from '../../src/sync/conflicts.ts'
import { openShop } from '../support/business.ts'
import { connect, type Desktop, joinCloud, settle } from '../support/cloud/desktops.ts'

// Two desktops edit the newest record of a table apart, the second of them later. A third one only listens.
const now = new Date(2026, 11, 26, 9)
const { cloud, desktop: a } = await connect(await openShop({ now }))
// The shop's own data goes to the cloud before the others join it.
await a.sync()
const [b, c] = [await joinCloud(cloud, { now: new Date(2026, 11, 26, 10) }), await joinCloud(cloud, { now })]
after(() => Promise.all([cloud, a, b, c].map((running) => running.stop())))

/**
 * A new number for each story keeps names from meeting those of earlier ones. The last two tests
 * also use it to find the current product.
 */
let number = 0
async function addRecords(): Promise<void> {
  number++
  const soda = { name: `Soda ${number}`, category: `Drinks ${number}`, costPrice: 350, sellingPrice: 500 }
  const { id: productId } = await a.asOwner('products', 'create', { ...soda, openingStock: 24 })
  await a.asOwner('products', 'saveUnitConversion', { productId, displayUnit: 'crate', factorToBase: 24 })
  await a.asOwner('customers', 'create', { name: `Jean ${number}` })
  // The category came into being with the product, so it is looked up as the newest.
  const [{ categoryId }] = a.sql('SELECT MAX(id) AS categoryId FROM categories')
  await a.asOwner('subcategories', 'create', { name: 'Fizzy', categoryId })
  // The edits must start from a state that all three share, or the newest row would not be the
  // same record on each.
  await settle(a, b, c)
}

/** New values of the record's columns, or a movement of the product's stock. */
type Edit = string | { type: 'DAMAGE' | 'RECEIVE'; purchaseUnitCost?: number }
/**
 * With the opening stock of 24, one damaged bottle leaves the 23 that the first case expects.
 */
const bottle: Edit = { type: 'DAMAGE' }
const delivery = (purchaseUnitCost: number): Edit => ({ type: 'RECEIVE', purchaseUnitCost })

async function edit(desktop: Desktop, table: string, ...edits: readonly Edit[]): Promise<void> {
  const [{ id }] = desktop.sql(`SELECT MAX(id) AS id FROM ${table}`)
  // Text is written straight to the table, past the operations, while a movement goes through the
  // inventory. Edits run in their given order.
  for (const change of edits)
    if (typeof change === 'string') desktop.sql(`UPDATE ${table} SET ${change} WHERE id = ?`, id)
    else await desktop.asOwner('inventory', 'adjust', { productId: id, quantity: 1, ...change })
}

async function assertAlike(table: string, story: string): Promise<void> {
  for (const report of await settle(a, b, c))
    assert.partialDeepStrictEqual(report, { status: 'up_to_date', quarantined: 0, pending: 0 }, story)
  const [one, ...others] = [a, b, c].map((desktop) => {
    // Who wrote the row and when is left out. The local id stays in, so the newest record must
    // have the same id on all three.
    const { created_at, created_by, updated_at, updated_by, ...row } = desktop.sql(
      `SELECT * FROM ${table} ORDER BY id DESC LIMIT 1`,
    )[0]
    return row
  })
  assert.deepEqual(others, [one, one], story)
}

/**
 * It serves as an assignment in an UPDATE and as a condition in a SELECT, and the trigger below
 * puts NEW. before it.
 */
const price = 'selling_price = 600'

/** What holds of the record in the end, by who reaches the cloud first if it matters. Nothing where the owner is asked. */
const cases: [table: string, earlier: Edit[], later: Edit[], outcome?: string | [string, string]][] = [
  ['products', [price], [bottle], `${price} AND cost_price = 350 AND stock_quantity = 23`],
  ['products', [price], [delivery(440)], `${price} AND cost_price = 440`],
  ['products', [price, delivery(430)], [delivery(350), bottle], `${price} AND cost_price = 430`],
  ['products', [delivery(430)], [delivery(440)], ['cost_price = 430', 'cost_price = 440']],
  ['products', ['barcode = name'], [price], `barcode = name AND ${price}`],
  ['customers', ["phone = '0788'"], ["address = 'Huye'"], "phone = '0788' AND address = 'Huye'"],
  ['categories', ["name = name || ', cold'"], ['is_active = 1'], "name LIKE '%, cold'"],
  ['product_unit_conversions', [price], ['is_active = 0'], `${price} AND is_active = 0`],
  ['products', [price], ['selling_price = 650', delivery(440)]],
  ['products', ["unit = 'kg'"], [price]],
  ['products', ['category_id = 1'], ['subcategory_id = (SELECT MAX(id) FROM subcategories)']],
  ['product_unit_conversions', [price], ['factor_to_base = 12']],
]

test('edits made apart both stand everywhere, and the owner is asked only where both sides chose the same', async () => {
  // Every case runs with either desktop first. A pair of outcomes depends on that: deliveries at
  // 430 and 440 leave the cost of whichever synced first. A single outcome must hold both ways: a
  // delivery at the old cost of 350 doesn't undo one at 430.
  for (const [table, earlier, later, outcome] of cases)
    for (const [first, second] of [
      [a, b],
      [b, a],
    ] as const) {
      const story = `${table}, ${JSON.stringify([earlier, later])}, ${first === a ? 'the earlier' : 'the later'} first`
      await addRecords()
      await edit(a, table, ...earlier)
      await edit(b, table, ...later)
      await first.sync()
      // The first sync meets no foreign edit, so only the second has to merge or report a
      // conflict.
      const { lastErrorCode } = await second.sync()
      assert.equal(lastErrorCode, outcome ? null : 'stale_entity_version', story)
      if (!outcome) {
        // Work goes on while he is asked.
        if (table === 'products') await edit(second, table, delivery(460))
        // The second desktop gives up its own version for the one in the cloud, even with the
        // delivery it made meanwhile.
        await second.asOwner('syncV201', 'resolveMasterConflictUseRemote')
      }
      await assertAlike(table, story)
      // The first of a pair is for the earlier edit arriving first. Where the owner was asked
      // there is no outcome, and only likeness is checked.
      const holds = Array.isArray(outcome) ? outcome[first === a ? 0 : 1] : outcome
      if (holds)
        assert.deepEqual(
          a.sql(`SELECT ${holds} AS holds FROM ${table} ORDER BY id DESC LIMIT 1`),
          [{ holds: 1 }],
          story,
        )
    }
})

test('where the other’s edit can’t be applied nothing of the own is lost, and the next start tries again', async () => {
  await addRecords()
  await edit(a, 'products', price)
  await edit(b, 'products', 'barcode = name')
  await a.sync()
  // The trigger refuses just the incoming price of 600. Being temporary, it belongs to the open
  // connection and is gone after the restart.
  b.sql(`CREATE TEMP TRIGGER failing BEFORE UPDATE ON products WHEN NEW.${price} BEGIN SELECT RAISE(ABORT, 'No'); END`)
  assert.equal((await b.sync()).lastErrorCode, 'stale_entity_version')
  const { incomingPayload, localPayload } = await b.asOwner('syncV201', 'masterConflict')
  // Both sides are kept for the conflict: the price that came in and the barcode set here.
  assert.deepEqual([incomingPayload.selling_price, localPayload.barcode], [600, `Soda ${number}`])
  await b.restart()
  await assertAlike('products', 'after the start')
  // The third desktop made no edit, so it can have both values only through the cloud.
  assert.deepEqual(c.sql(`SELECT barcode = name AND ${price} AS both FROM products ORDER BY id DESC LIMIT 1`), [
    { both: 1 },
  ])
})

test('a price that another window saves while a pass applies an edit of the same product stands too', async (t) => {
  const [{ file }] = b.sql('PRAGMA database_list')
  // A second connection to the same file applies the event, while b.sql saves through the first as
  // the other window would.
  const db = openDatabase(file, chain)
  t.after(() => db.close())
  let waits = 0
  const exec = db.exec.bind(db)
  db.exec = (sql) => {
    // The save comes before BEGIN is passed on, because the transaction could otherwise lock the
    // other connection out. Below zero the counter never matches again, so it saves once.
    if (sql.startsWith('BEGIN') && --waits === 0)
      b.sql('UPDATE products SET selling_price = 700 WHERE name = ?', `Soda ${number}`)
    exec(sql)
  }
  // It saves before the first transaction of the pass, then before the second, and so on while there is another.
  for (const own of [[], [price]])
    for (let turn = 1; ; turn++) {
      await addRecords()
      await edit(a, 'products', 'barcode = name')
      await edit(b, 'products', ...own)
      await a.sync()
      const event = cloud.journal.at(-1) as SyncEventEnvelope
      // Set only now, so that the countdown covers this pass alone: 2 lets the first transaction
      // begin and saves before the second.
      waits = turn
      // The event is the newest in the journal, so the journal's length is its position.
      applyOrAgree(db, { position: String(cloud.journal.length), event })
      // A count left over means that the pass had fewer transactions than the turn, so nothing was
      // saved in between and all the gaps have been tried. With two transactions, turn 3 ends with
      // 1 left.
      if (waits > 0) break
      const story = `after ${own.length} edits, before transaction ${turn}`
      await assertAlike('products', story)
      // The saved 700 must also win over the 600 that b set itself in the second round, and reach
      // c together with the barcode from a.
      const both = 'barcode = name AND selling_price = 700 AS both'
      assert.deepEqual(c.sql(`SELECT ${both} FROM products ORDER BY id DESC LIMIT 1`), [{ both: 1 }], story)
    }
})
