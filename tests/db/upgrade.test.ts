/*
 * Starts the app on databases of several ages and states and compares what it finds before and
 * after. Old files are built by cutting columns from today's table texts or by unpacking the
 * stored tables of a release, then upgraded by a normal start or by openDatabase. Schemas are
 * compared as text from sqlite_master, rows through SQL. Other tests change a file from outside,
 * so that a start must either repair it or refuse it. Such outside connections skip the app's own
 * opening and its checks.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import { chain } from '../../src/app/migrations.ts'
import { hashPassword } from '../../src/auth/passwords.ts'
import { baseTables } from '../../src/db/baseTables.ts'
import { registerSqlFunctions } from '../../src/db/functions.ts'
import { openDatabase } from '../../src/db/open.ts'
import { all } from '../../src/db/sql.ts'
import { startApp } from '../support/app.ts'
import { openShop, password, refuses } from '../support/business.ts'
import { memoryDatabase } from '../support/database.ts'
import { temporaryFolder } from '../support/folder.ts'

/** Everything that a file holds, as text. */
function dump(path: string): string {
  const db = new DatabaseSync(join(path, 'quillmart.db'), { readOnly: true })
  // The fixed order keeps two dumps comparable. Since the rows of all tables are in the text as
  // well, a start that only refreshed a time stamp would show.
  const objects = db.prepare('SELECT type, name, sql FROM sqlite_master ORDER BY type, name').all() as {
    type: string
    name: string
    sql: string
  }[]
  const rows = objects
    .filter(({ type }) => type === 'table')
    .map(({ name }) => [name, db.prepare(`SELECT * FROM "${name}"`).all()])
  db.close()
  return JSON.stringify([objects, rows])
}

test('an idle business is the same after any number of starts', async () => {
  const path = temporaryFolder()
  const shop = await openShop({ folder: path, setup: { seedStarterData: true, businessType: 'hybrid' } })
  // The reference is taken after one restart, so anything that the first start after the setup may
  // still settle does not count as a change.
  await shop.restart()
  const first = dump(path)
  await shop.restart()
  await shop.restart()
  await shop.stop()
  assert.equal(dump(path), first)
})

test('an index of an older form is made anew at the next start, and the others are left alone', async () => {
  const shop = await openShop()
  const indexes = () => shop.sql("SELECT name, sql FROM sqlite_master WHERE type = 'index' ORDER BY rowid")
  const name = 'idx_supplier_payments_receipt'
  // Object.groupBy makes its keys from text, so the two groups are called 'true' and 'false'.
  const { true: changed = [], false: others = [] } = Object.groupBy(indexes(), (index) => `${index.name === name}`)
  shop.sql(`DROP INDEX ${name}`)
  // Same name but a plain form, so a start that only looked whether the index exists would leave
  // it like this.
  shop.sql(`CREATE INDEX ${name} ON supplier_credit_payments (receipt_id)`)
  await shop.restart()
  // A new index goes to the end of sqlite_master. With indexes a, b and c, of which b is remade,
  // the order by rowid becomes a, c, b. Another index that was dropped and made again would lose
  // its place too.
  assert.deepEqual(indexes(), [...others, ...changed])
  await shop.stop()
})

test('a database of an early version gets its copies, its columns and its figures', async () => {
  const path = temporaryFolder()
  const db = new DatabaseSync(join(path, 'quillmart.db'))
  // Builds an old table from today's text by dropping the lines that start with one of the later
  // names. The names are prefixes, so 'tax_' takes out every column that begins that way. This
  // relies on each column standing on a line of its own.
  const early = (table: string, ...later: string[]) => {
    const columns = (baseTables[table] ?? '')
      .split('\n')
      .filter((line) => !later.some((name) => line.trim().startsWith(name)))
    // If the last line was dropped, the one before it ends in a comma, which SQLite does not
    // accept before the closing bracket.
    db.exec(`CREATE TABLE ${table} (${columns.join('\n').replace(/,\s*$/, '')})`)
  }
  early('users', 'last_login_at', 'deactivated_at', 'updated_by')
  early('business_settings', 'debts_enabled', 'background_theme', 'closing_report_sections')
  early('categories')
  early('suppliers')
  early('products', 'menu_production_mode', 'preparation_station', 'archived_at')
  early('shifts')
  early('sales', 'standard_total', 'tax_', 'payment_method_label', 'settlement_status', 'price_variance_total')
  early('sale_items', 'unit_snapshot', 'standard_unit_price', 'price_variance', 'tax_')
  // A real hash of the test password, because the upgraded business is logged into further down.
  const { hash, salt } = hashPassword(password)
  db.exec(`
    INSERT INTO users (id, full_name, username, password_hash, password_salt, role)
      VALUES (1, 'A', 'a', '${hash}', '${salt}', 'owner');
    INSERT INTO business_settings (id, shop_name, business_type, cash_variance_tolerance) VALUES (1, 'Old shop', 'bar', -5);
    INSERT INTO products (id, name, unit, selling_price, created_by) VALUES (1, 'Soda', 'bottle', 300, 1);
    INSERT INTO sales (id, salesperson_id, subtotal, total, payment_method, credit_customer_name)
      VALUES (1, 1, 900, 900, 'momo', 'Jean');
    INSERT INTO shifts (id, user_id, opening_float) VALUES (1, 1, 10000);
    INSERT INTO sales (id, salesperson_id, subtotal, total, payment_method, shift_id, created_at) VALUES
      (2, 1, 15000, 15000, 'cash', 1, '2024-05-06 10:00:00'), (3, 1, 4000, 4000, 'card', 1, '2024-05-06 10:00:00');
    INSERT INTO sale_items (id, sale_id, product_id, product_name, quantity, unit_price, unit_cost, line_total)
      VALUES (1, 1, 1, 'Soda', 3, 300, 200, 900);`)
  db.close()

  const app = await startApp({ folder: path })
  // A time of 13 digits in a name would become TIME. The expected names have none, so these copies
  // carry only the version they were made for.
  assert.deepEqual(
    readdirSync(path)
      .filter((name) => name.includes('before-'))
      .map((name) => name.replace(/\d{13}/, 'TIME')),
    ['quillmart.db.before-1.6.6.db', 'quillmart.db.before-1.6.7.db', 'quillmart.db.before-1.9.1.db'],
  )
  // Only sale 1 has an item and the settings have one row, so the join gives exactly one row.
  const sale = `SELECT s.standard_total, s.tax_gross_total, s.payment_method_label, s.settlement_status,
      i.unit_snapshot, i.standard_unit_price, i.price_variance, i.tax_net_total, b.business_type, b.debts_enabled,
      b.cash_variance_tolerance
    FROM sales s JOIN sale_items i ON i.sale_id = s.id, business_settings b`
  // The totals follow from 3 x 300 = 900, with nothing taken off for tax. Values that no longer
  // fit are replaced: the type 'bar' becomes 'retail' and the tolerance of -5 becomes 0. The sale
  // counts as paid although it names a credit customer.
  const upgraded = {
    standard_total: 900,
    tax_gross_total: 900,
    payment_method_label: 'Mobile Money',
    settlement_status: 'paid',
    unit_snapshot: 'bottle',
    standard_unit_price: 300,
    price_variance: 0,
    tax_net_total: 900,
    business_type: 'retail',
    debts_enabled: 1,
    cash_variance_tolerance: 0,
  }
  assert.deepEqual(app.sql(sale), [upgraded])

  // Its sales were paid, though it kept no payments.
  const { token } = await app.call('auth', 'login', { username: 'a', password })
  const till = () => app.call('control', 'activeShift', token)
  // The opening float of 10000 and the cash sale of 15000 make 25000. The card sale of 4000
  // belongs to the same shift but puts no cash in the till.
  assert.partialDeepStrictEqual(await till(), { expectedCash: 25000, paymentBreakdown: [{ total: 15000 }] })
  // Both dated sales fall on 6 May. The day on either side keeps them in range in any time zone,
  // and sale 1 was given no date there, so no mobile money appears.
  const report = await app.call('reports', 'get', token, { from: '2024-05-05', to: '2024-05-07' })
  assert.partialDeepStrictEqual(report.payments, [
    { label: 'Card / Bank', net: 4000 },
    { label: 'Cash', net: 15000 },
  ])

  // What the owner decides afterwards stands, and a free item that was sold at a price keeps its variance.
  app.sql('UPDATE business_settings SET debts_enabled = 0')
  app.sql("UPDATE expense_categories SET name = 'House' WHERE name = 'Rent'")
  app.sql("UPDATE payment_methods SET label = 'MoMo Pay' WHERE code = 'momo'")
  // Sold at 300 against a standard price of 0, the variance is 300. An upgrade that took 0 for a
  // missing price would set them back to 300 and 0.
  app.sql('UPDATE sale_items SET standard_unit_price = 0, price_variance = 300')
  await app.restart()
  assert.deepEqual(app.sql(sale), [{ ...upgraded, debts_enabled: 0, standard_unit_price: 0, price_variance: 300 }])
  // The renamed category stays, and 'Rent' comes back beside it as a row of its own. The payment
  // method is not doubled or reset: its code still finds it under the new label.
  assert.deepEqual(app.sql("SELECT name FROM expense_categories WHERE name IN ('Rent', 'House') ORDER BY name"), [
    { name: 'House' },
    { name: 'Rent' },
  ])
  assert.deepEqual(app.sql("SELECT label FROM payment_methods WHERE code = 'momo'"), [{ label: 'MoMo Pay' }])

  // The same columns as a new database, whatever the order in which they came.
  const shape = (source: typeof app) =>
    source.sql(`SELECT m.name || '.' || c.name AS name FROM sqlite_master m, pragma_table_info(m.name) c
      WHERE m.type = 'table' ORDER BY 1`)
  const fresh = await startApp()
  // Names alone are compared here, not types or checks.
  assert.deepEqual(shape(app), shape(fresh))
  await app.stop()
  await fresh.stop()
})

/** The columns and rules of each table, as they were written. */
function rulesByTable(tables: readonly { readonly sql: string }[]): Map<string, string[]> {
  return new Map(
    tables.map(({ sql }) => {
      // Starts with one empty rule, so that the first piece inside the brackets has something to
      // be added to.
      const rules = ['']
      let depth = 0
      // The split keeps brackets and commas as pieces and drops the spaces around them. From "t (a
      // INTEGER, b TEXT CHECK (b IN ('x', 'y')))" come the rules "a INTEGER" and "b TEXT CHECK(b
      // IN('x','y'))". Only a comma at depth 1 starts a new rule; the one between 'x' and 'y' is
      // at depth 3 and stays in the text.
      for (const piece of sql.replace(/\s+/g, ' ').split(/ ?([(),]) ?/)) {
        // A closing bracket lowers the depth before the piece is added, and an opening one raises
        // it afterwards. So the table's own brackets are left out and the inner ones are kept.
        if (piece === ')') depth -= 1
        if (piece === ',' && depth === 1) rules.push('')
        else if (depth > 0) rules.push(`${rules.pop()}${piece}`)
        if (piece === '(') depth += 1
      }
      return [/^CREATE TABLE "?(\w+)/.exec(sql)?.[1] ?? sql, rules]
    }),
  )
}

test('a business of the last release gets every new column, and is refused nothing that a new one takes', () => {
  const path = join(temporaryFolder(), 'quillmart.db')
  const db = new DatabaseSync(path)
  // What `sqlite_master` held of its tables. Those that a later release brings belong here too.
  db.exec(gunzipSync(readFileSync(join(import.meta.dirname, 'tables-2.4.0.sql.gz'))).toString())
  // The ids agree across the three tables, because a foundation whose identity does not match is
  // refused on opening.
  db.exec(`
    INSERT INTO business_identity (id, business_id, store_id) VALUES (1, 'business', 'branch');
    INSERT INTO mobile_sync_state (id, local_device_id) VALUES (1, 'device');
    INSERT INTO v2_foundation VALUES (1, '2.4.0', 1, 1, 1, 1, 'business', 'branch', 'device', 0, '2026-12-24 08:00:00');`)
  const tables = "SELECT sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"
  // Has to be read before openDatabase, which changes this same file.
  const released = rulesByTable(all(db, tables))
  db.close()
  const upgraded = openDatabase(path, chain)
  const today = rulesByTable(all(upgraded, tables))
  upgraded.close()

  const lacking: string[] = []
  for (const [table, rules] of rulesByTable(all(memoryDatabase(), tables))) {
    // A table that the release did not have gives an empty old list, so its columns count as new.
    // One that the upgrade failed to make gives an empty present list, and all its rules are
    // reported.
    const [old = [], present = []] = [released.get(table), today.get(table)]
    // A column that came later may lack its check. An old one keeps its own, unless its table is made anew.
    const stands = (rule: string) =>
      present.some((own) => own === rule || (!old.includes(own) && own === rule.replace(/ CHECK\(.*/, '')))
    // For a new "b TEXT CHECK(b IN('x','y'))" a plain "b TEXT" is enough if the release had no
    // such rule. If the release already had "b TEXT", the missing check is reported.
    lacking.push(...rules.filter((rule) => !stands(rule)).map((rule) => `${table}: ${rule}`))
  }
  assert.deepEqual(lacking, [])

  // SQLite adds some columns only to an empty table, as all are here.
  for (const [table, old] of released) {
    const present = today.get(table) ?? []
    // Columns added to a standing table come after its old rules. If the old rules are not all in
    // their places, the table was made anew and there is nothing to try by ALTER TABLE.
    const added = old.every((rule, place) => rule === present[place]) ? present.slice(old.length) : []
    const filled = new DatabaseSync(':memory:')
    // One row is enough to make SQLite refuse what it would let pass on an empty table, such as a
    // NOT NULL column without a default.
    filled.exec('CREATE TABLE filled (first); INSERT INTO filled VALUES (1)')
    for (const column of added)
      assert.doesNotThrow(() => filled.exec(`ALTER TABLE filled ADD COLUMN ${column}`), `${table}: ${column}`)
  }
})

test('identities stay, global ids come with their rows, and a foreign version is refused untouched', async () => {
  const path = temporaryFolder()
  const shop = await openShop({ folder: path })
  const refused: [string, RegExp][] = [
    ["UPDATE business_identity SET store_id = 'x'", /V2 business\/branch identity is immutable/],
    ["UPDATE mobile_sync_state SET local_device_id = 'x'", /V2 device identity is immutable/],
    ["UPDATE v2_foundation SET branch_id = 'x'", /V2 foundation identity is immutable/],
    ["UPDATE sync_entity_map SET global_id = 'x'", /V2 entity identity is immutable/],
    ['UPDATE users SET id = 99', /V2 local entity key is immutable/],
  ]
  for (const [sql, message] of refused) assert.throws(() => shop.sql(sql), { message })
  // Setting store_id to itself is no change and must pass, and data_epoch is free to move. The
  // rule guards the values, not the statement.
  shop.sql('UPDATE business_identity SET data_epoch = data_epoch + 1, store_id = store_id')
  const [mapped] = shop.sql("SELECT global_id FROM sync_entity_map WHERE entity_type = 'staff' AND local_id = '1'")
  // The form of a random UUID: the third group starts with 4, the fourth with 8, 9, a or b.
  assert.match(mapped.global_id, /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)

  shop.sql('UPDATE v2_foundation SET contract_version = 2')
  await refuses(shop.restart(), /^Unsupported or newer Quillmart foundation/)
  // The app refuses this version, so the number can only be set back through a connection of its
  // own. The staff id is removed on the same occasion.
  const db = new DatabaseSync(join(path, 'quillmart.db'))
  db.exec("UPDATE v2_foundation SET contract_version = 1; DELETE FROM sync_entity_map WHERE entity_type = 'staff'")
  db.close()
  await shop.restart()
  assert.equal(shop.sql("SELECT * FROM sync_entity_map WHERE entity_type = 'staff'").length, 1, 'a lost id is replaced')
  assert.equal((await shop.call('auth', 'login', { username: 'OWNER', password })).user.fullName, 'Aline Uwase')
  await shop.stop()
})

test('a database in which another program broke a reference stays closed until it is repaired', async () => {
  const path = temporaryFolder()
  const shop = await openShop({ folder: path })
  await shop.asOwner('categories', 'create', { name: 'Drinks' })
  await shop.asOwner('products', 'create', { name: 'Soda', category: 'Drinks', costPrice: 1, sellingPrice: 2 })
  await shop.restart()
  await shop.stop()
  // node:sqlite enforces foreign keys unless told otherwise, and the delete below could then not
  // leave a product pointing at a missing category.
  const foreign = new DatabaseSync(join(path, 'quillmart.db'), { enableForeignKeyConstraints: false })
  registerSqlFunctions(foreign)
  // The temporary table lives only as long as this connection, so it has to stay open until the
  // rows are put back.
  foreign.exec('CREATE TEMP TABLE gone AS SELECT * FROM categories; DELETE FROM categories')
  await refuses(startApp({ folder: path }), 'V2 migration rejected inconsistent linked records')
  // The second attempt shows that the first refusal left nothing behind that would let the broken
  // file through.
  await refuses(startApp({ folder: path }), 'V2 migration rejected inconsistent linked records')
  // The rows return with their old ids, so the product's reference fits again.
  foreign.exec('INSERT INTO categories SELECT * FROM gone')
  foreign.close()
  await (await startApp({ folder: path })).stop()
})
