/*
 * Resets a business through the owner's command and checks the database file itself: which tables
 * are emptied, which keep their rows, and that triggers and references are intact afterwards. A
 * fully filled database shows the complete result, and a restore from the safety backup shows the
 * way back. The remaining tests provoke refusals, a failure and a kill halfway, after which the
 * old business must still be there. The helpers at the top serve all of them, so a changed phrase
 * or query affects several tests.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { emptiedTables, keptTables } from '../../src/app/resetTables.ts'
import { withGuardsLifted } from '../../src/db/schema.ts'
import { all, type Db, run, tx, value } from '../../src/db/sql.ts'
import { startApp, type TestApp } from '../support/app.ts'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'
import { connect, settle } from '../support/cloud/desktops.ts'
import { faults } from '../support/cloud.ts'
import { memoryDatabase } from '../support/database.ts'

/**
 * Outer spaces and lower case are accepted. Further down, a doubled space inside the phrase is
 * refused.
 */
const confirmed = { password, confirmation: ' reset business ' }
const reset = (shop: TestShop, input = confirmed) => shop.asOwner('settings', 'resetBusiness', input)
const count = (app: TestApp, table: string) => app.sql(`SELECT COUNT(*) AS n FROM ${table}`)[0].n
/**
 * The full SQL is compared before and after, in a fixed order, so a trigger that is lost, altered
 * or recreated in another order shows up.
 */
const triggers = (app: TestApp) =>
  app.sql("SELECT sql FROM sqlite_master WHERE type = 'trigger' ORDER BY tbl_name, rowid")
const tablesOf = (db: Db) =>
  all<{ name: string }>(db, "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").map(
    ({ name }) => name,
  )

test('every table is either emptied or kept', () => {
  // The lists are joined without removing duplicates: a table in both fails the comparison just as
  // one in neither does. Whoever adds a table has to decide where it belongs.
  const named = [...emptiedTables, ...keptTables]
  assert.deepEqual(named.sort(), tablesOf(memoryDatabase()).sort())
})

/** Gives every empty table a row that has 1 in each column, so that each refers to the first row of its parents. */
function fillEveryTable(shop: TestShop): void {
  // Foreign keys are off on this connection because the tables are filled in no particular order,
  // so a row may come before its parent. `using` closes the connection when the function ends.
  using db = new DatabaseSync(join(shop.folder, 'quillmart.db'), { enableForeignKeyConstraints: false })
  // The safety copy may break a check, which an earlier version can have left, but no reference.
  db.exec(`PRAGMA ignore_check_constraints = ON;
    INSERT INTO currency_catalog (code, name, symbol) VALUES (1, 1, 1)`)
  // Looked up after the currency has been inserted, so that its table no longer counts as empty.
  const empty = tablesOf(db).filter((table) => !value(db, `SELECT 1 FROM ${table}`))
  // Triggers could reject such artificial rows. Lifting them inside the transaction keeps the rows
  // and the return of the guards together.
  tx(db, () =>
    withGuardsLifted(db, empty, () => {
      for (const table of empty) {
        // One result row comes back for each column, so a table of three columns gets `VALUES
        // (1,1,1)`. Generated columns are not listed, which suits an insert that may not name
        // them.
        const columns = all(db, 'SELECT 1 FROM pragma_table_info(?)', table)
        run(db, `INSERT INTO ${table} VALUES (${columns.map(() => 1).join()})`)
      }
    }),
  )
}

test('a business with a row in every table is emptied, and its guards stand again', async () => {
  const shop = await openShop()
  fillEveryTable(shop)
  // Shared staff without their marker would let nobody in to ask.
  shop.sql('DELETE FROM offline_staff_vault_v24')
  shop.sql(`INSERT INTO v24_tax_assignments (business_id, branch_id, scope, scope_id, group_id, changed_by)
    VALUES (1, 1, 'business', 0, 1, 1)`)
  shop.sql(`INSERT INTO linked_devices (device_id, device_name, platform, device_role, owner_user_id)
    VALUES ('phone', 'Phone', 'android', 'owner_reader', 1)`)
  // Two million zero bytes become four million hexadecimal characters in each row. The size check
  // near the end relies on this bulk.
  shop.sql('UPDATE audit_logs SET details = hex(zeroblob(2000000))')
  const token = join(shop.folder, 'v2-sync-device-token.bin')
  writeFileSync(token, '')
  const guards = triggers(shop)

  // The path differs from run to run, so it is taken out and the rest is compared whole.
  const { backupPath, ...result } = await reset(shop)
  assert.deepEqual(result, {
    ok: true,
    previousDataEpoch: 1,
    dataEpoch: 2,
    requiresSetup: true,
    requiresMobileRebootstrap: true,
  })
  const standing = shop.sql("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name)
  // Counting a table that is not in the file would throw, so listed names are first checked
  // against those that stand.
  const rows = (tables: readonly string[]) =>
    tables.filter((table) => standing.includes(table)).map((table) => [table, count(shop, table)])
  // Just these emptied tables may hold rows afterwards. A leftover row in another one would appear
  // as an extra key.
  assert.deepEqual(Object.fromEntries(rows(emptiedTables).filter(([, rows]) => rows > 0)), {
    business_currencies: 1,
    payment_methods: 4,
    expense_categories: 14,
    sync_entity_map: 14,
  })
  // Every table had a row before the reset, so a kept table with none has lost its content.
  assert.deepEqual(
    rows(keptTables).filter(([, rows]) => rows === 0),
    [],
  )
  // The assignment is kept but no longer names user 1, who belonged to the old business.
  assert.deepEqual(shop.sql('SELECT scope, changed_by FROM v24_tax_assignments'), [
    { scope: 'business', changed_by: null },
  ])
  assert.deepEqual(shop.sql('SELECT status FROM linked_devices ORDER BY platform'), [
    { status: 'needs_rebootstrap' },
    { status: 'active' },
  ])
  assert.deepEqual(shop.sql('PRAGMA foreign_key_check'), [])
  assert.deepEqual(shop.sql('PRAGMA foreign_keys'), [{ foreign_keys: 1 }])
  assert.deepEqual(triggers(shop), guards)
  assert.equal(existsSync(token), false)
  // Deleting rows alone leaves free pages in an SQLite file. The difference of more than 4,000,000
  // bytes shows that the file has really shrunk.
  assert.ok(statSync(join(shop.folder, 'quillmart.db')).size < statSync(backupPath).size - 4_000_000)
  await refuses(shop.asOwner('settings', 'get'), /Session expired/)
  await shop.stop()
})

async function shopWithSale(folder?: string): Promise<TestShop> {
  const shop = await openShop({ folder })
  const rice = await shop.asOwner('products', 'create', { name: 'Rice', sellingPrice: 1000, openingStock: 20 })
  await shop.asOwner('sales', 'complete', { items: [{ productId: rice.id, quantity: 1 }] })
  return shop
}

test('the emptied business is set up and sells anew, and the safety backup brings the old one back', async () => {
  const old = await shopWithSale()
  const { backupPath } = await reset(old, { password, confirmation: 'Gutangira bundi bushya' })
  await old.stop()
  // Opening the same folder goes through setup again, which works only because the reset has left
  // no configured business.
  const shop = await shopWithSale(old.folder)
  assert.equal(count(shop, 'v24_business_name_sync'), 1)
  await shop.asOwner('backup', 'restoreFile', { name: basename(backupPath), password })
  // Both businesses have made one sale, so the sale alone proves little. Epoch 1 tells the old one
  // from its successor, which had epoch 2.
  assert.deepEqual(
    shop.sql('SELECT data_epoch, (SELECT group_concat(id) FROM sales) AS sales FROM business_identity'),
    [{ data_epoch: 1, sales: '1' }],
  )
  await shop.stop()
})

test('during a sync pass the owner is asked to wait, after it the connection itself refuses', async () => {
  const { cloud, desktop } = await connect(await openShop())
  await settle(desktop)
  let refusal = ''
  // The message is caught here so that the refused reset does not reject within the sync pass. If
  // the reset went through, `refusal` would stay empty.
  const tryReset = () => reset(desktop).catch(({ message }) => (refusal = message))
  cloud.failNext('/sync/pull', faults.meanwhile(tryReset))
  await desktop.sync()
  assert.equal(refusal, 'Wait for synchronization/recovery to finish before resetting this business')
  await refuses(reset(desktop), /has been connected to Velkor/)
  await desktop.stop()
})

test('a reset that is refused, fails or is killed leaves the business whole', async () => {
  const shop = await shopWithSale()
  const guards = triggers(shop)
  // The confirmation is wrong as well, but the password is what gets reported.
  await refuses(reset(shop, { password: 'wrong', confirmation: '' }), 'Owner password is incorrect')
  await refuses(reset(shop, { password, confirmation: 'RESET  BUSINESS' }), 'Confirmation phrase does not match')
  // A connection that has since been revoked still counts. Clearing only `enrolled_at` afterwards
  // lifts this refusal, even with `revoked_at` set.
  shop.sql("UPDATE v2_sync_enrollment SET enrolled_at = '2026-01-01', revoked_at = '2026-02-01'")
  await refuses(reset(shop), /has been connected to Velkor/)
  shop.sql('UPDATE v2_sync_enrollment SET enrolled_at = NULL')
  assert.equal(readdirSync(shop.folder).includes('Documents'), false)

  // This table is in neither list and refers to sale 1. Emptying the sales would leave its row
  // dangling, so the reset has to fail and name the table.
  shop.sql('CREATE TABLE forgotten (sale_id REFERENCES sales(id))')
  shop.sql('INSERT INTO forgotten VALUES (1)')
  await refuses(reset(shop), 'The reset would leave inconsistent linked records (forgotten)')
  shop.sql('DROP TABLE forgotten')
  await shop.stop()

  const source = (file: string) => JSON.stringify(new URL(`../../src/${file}`, import.meta.url))
  // The trigger fires when the reset updates the identity row and kills the process on the spot,
  // so no handler can roll back. Being temporary, it belongs to this connection and never enters
  // the file, where it would upset the comparison of guards. Each reading of the clock is a minute
  // later than the last.
  const killedAtTheNewEpoch = `
    import { chain } from ${source('app/migrations.ts')}
    import { resetOperations } from ${source('app/reset.ts')}
    import { initDatabase } from ${source('db/open.ts')}
    import { installPlatform } from ${source('platform/platform.ts')}
    installPlatform({ folders: { documents: process.argv[1], dataRoot: process.argv[1] } })
    // Its backup takes long, as on a slow computer.
    let time = 0
    performance.now = () => (time += 60_000)
    const db = initDatabase(process.argv[1], chain)
    db.function('die', () => process.kill(process.pid, 'SIGKILL'))
    db.exec('CREATE TEMP TRIGGER die AFTER UPDATE ON business_identity BEGIN SELECT die(); END')
    resetOperations.resetBusiness.run({ db, session: { userId: 1 }, hold: () => () => {} }, ${JSON.stringify(confirmed)})`
  const killed = spawnSync(process.execPath, ['--input-type=module', '-e', killedAtTheNewEpoch, shop.folder])
  // A killed process has no status of 0, and the empty error output rules out that the script
  // merely threw.
  assert.deepEqual([killed.status === 0, String(killed.stderr)], [false, ''])

  const app = await startApp({ folder: shop.folder })
  // Opening the file again discards what was not committed: epoch 1, the sale, the user and the
  // triggers are as before.
  assert.deepEqual(app.sql('SELECT data_epoch FROM business_identity'), [{ data_epoch: 1 }])
  assert.deepEqual([count(app, 'sales'), count(app, 'users'), triggers(app)], [1, 1, guards])
  await app.stop()
})
