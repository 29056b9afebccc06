/*
 * Starts the application inside the test process and checks what a start makes of the data it
 * finds. It follows a business from first setup to a second one and back, and lets two running
 * copies share a folder. Broken registries and databases must stop the start with a message that
 * explains itself. The last test changes stored settings directly and reads back which workflows
 * they open. Most steps depend on those before them in the same test, so their order matters.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { databaseName } from '../../src/db/files.ts'
import { initDatabase } from '../../src/db/open.ts'
import { startApp, type TestApp } from '../support/app.ts'
import { openShop, password, refuses } from '../support/business.ts'
import { damage } from '../support/damage.ts'
import { temporaryFolder } from '../support/folder.ts'

/**
 * The least that `createOwner` is given here; tests spread it and override or add fields.
 */
const setup = { fullName: 'Aline Uwase', username: 'aline', password, shopName: 'Ikaze Café' }

test('a first start, the owner’s setup, a second business and the way back', async () => {
  const app = await startApp()
  const first = await app.call('bootstrap', 'get')
  assert.deepEqual(
    [first.needsSetup, first.settings, first.workspace.mode, first.workspace.businessName],
    [true, null, 'existing', 'Current business'],
  )
  // A mode that is not known is taken as `start` and not refused.
  const begun = await app.call('workspace', 'beginFirst', { mode: 'anything' })
  assert.equal(begun.current.mode, 'start')

  await refuses(
    app.call('setup', 'createOwner', { ...setup, password: 'short' }),
    'Password must be at least 8 characters',
  )
  // The refused password must not leave a half-made owner behind, or the setup that follows would
  // be turned away as completed.
  assert.deepEqual(app.sql('SELECT COUNT(*) AS users FROM users'), [{ users: 0 }])
  // The colour has five digits where six are needed. It does not stop the setup: the settings read
  // after the login show `#1D4ED8` in its place.
  await app.call('setup', 'createOwner', {
    ...setup,
    language: 'rw',
    primaryColor: '#12345',
    businessType: 'hybrid',
    workspacePreset: 'fast_cashier',
    seedStarterData: true,
  })
  await refuses(app.call('setup', 'createOwner', setup), 'Initial setup has already been completed')
  await refuses(app.call('workspace', 'beginFirst', { mode: 'join' }), 'This business is already configured')
  // The owner was created as `aline`, so this also shows that the case of a user name does not
  // matter at login.
  const { token, settings } = await app.call('auth', 'login', { username: 'ALINE', password })
  assert.deepEqual(
    [settings.language, settings.primaryColor, settings.starterDataProfile, settings.closingReportSections],
    ['rw', '#1D4ED8', 'hybrid', ['performance', 'cash', 'control']],
  )
  // The starter data brings ten units and one example product, which is inactive until somebody
  // takes it up.
  assert.deepEqual(app.sql('SELECT (SELECT COUNT(*) FROM units) AS units, name, is_active FROM products'), [
    { units: 10, name: '[Example] Product — edit or archive', is_active: 0 },
  ])

  await refuses(app.call('workspace', 'create', { mode: 'start', label: 'x'.repeat(121) }), 'Text is too long')
  // A label of nothing but spaces counts as none, and the business is then listed as `New
  // business`.
  const second = await app.call('workspace', 'create', { mode: 'start', label: '  ' })
  assert.equal(second.label, undefined)
  const reopened = await app.call('bootstrap', 'get')
  // Only the successful creation has relaunched the application; the refused calls before it have
  // not.
  assert.equal(app.platform.relaunches, 1)
  assert.deepEqual([reopened.needsSetup, reopened.workspace.id], [true, second.id])
  assert.deepEqual(
    reopened.workspaces.map((workspace: { businessName: string }) => workspace.businessName),
    ['Ikaze Café', 'New business'],
  )
  // The token was issued by the first business and is worth nothing in the second, which is now
  // open.
  await refuses(app.call('settings', 'get', token), /^Session expired/)

  await refuses(
    app.call('workspace', 'switch', { id: 'nowhere' }),
    'Selected Orvanta business workspace does not exist',
  )
  await app.call('workspace', 'switch', { id: 'legacy' })
  assert.equal((await app.call('bootstrap', 'get')).settings.shopName, 'Ikaze Café')
  await app.call('workspace', 'switch', { id: 'legacy' })
  // One relaunch for the creation and one for the first switch. Switching to the business that is
  // already open adds none.
  assert.equal(app.platform.relaunches, 2)
  await app.stop()
})

test('a window goes by the business that it has open, whatever another has chosen since', async () => {
  const first = await startApp()
  const second = await startApp({ folder: first.folder })
  await second.call('setup', 'createOwner', setup)
  const { id } = await second.call('workspace', 'create', { mode: 'start' })
  // The second copy has moved on to a new, empty business, but the first still has the old one
  // open, which has been set up meanwhile. Judged by the latest choice, this call would have been
  // accepted.
  await refuses(first.call('workspace', 'beginFirst', { mode: 'join' }), 'This business is already configured')
  assert.equal((await second.call('bootstrap', 'get')).workspace.mode, 'start')

  // Asks anew at each call, since the answer has to change after the switch and not before it.
  const open = async () => (await first.call('bootstrap', 'get')).workspace.id
  assert.equal(await open(), 'legacy')
  await first.call('workspace', 'switch', { id })
  assert.equal(await open(), id)
  await Promise.all([first.stop(), second.stop()])
})

test('a registry that can’t be trusted stops the start and stays as it is', async () => {
  const folder = temporaryFolder()
  const file = join(folder, 'orvanta-workspaces.json')
  const outside = temporaryFolder()
  mkdirSync(join(folder, 'workspaces'))
  // The link lies within the data folder but leads out of it. The `junction` type matters only on
  // Windows, where such a link needs no special rights.
  symlinkSync(outside, join(folder, 'workspaces', 'link'), 'junction')
  const entry = { id: 'a', mode: 'start', relativePath: 'workspaces/a', createdAt: '2026-01-01T00:00:00.000Z' }
  // `activeId` is always `a`, so a single entry with the id `b` leaves the active workspace
  // without a match.
  const registry = (...workspaces: object[]) => JSON.stringify({ schema: 1, activeId: 'a', workspaces })
  // Each case spoils one thing about a registry that would otherwise do, and names the start of
  // the expected message. The path through `link` looks harmless as text, so it is refused only
  // once the link is followed. In the duplicate case the ids differ but the path is the same.
  const cases: [string, string][] = [
    ['{', 'Expected property name'],
    ['{"schema":2}', 'Orvanta workspace registry is invalid'],
    [registry(), 'Orvanta workspace registry is invalid'],
    [registry({ ...entry, mode: 'x' }), 'Orvanta workspace registry contains an invalid workspace'],
    [registry({ ...entry, relativePath: 'a\\..\\b' }), 'Orvanta workspace path is invalid'],
    [registry({ ...entry, relativePath: '/etc' }), 'Orvanta workspace path is invalid'],
    [
      registry({ ...entry, relativePath: 'workspaces/link/deeper' }),
      'Orvanta workspace path points outside the installation data root',
    ],
    [registry(entry, { ...entry, id: 'b' }), 'Orvanta workspace registry contains a duplicate identity or path alias'],
    [registry({ ...entry, id: 'b' }), 'Orvanta active workspace is invalid'],
  ]
  for (const [content, message] of cases) {
    writeFileSync(file, content)
    // `assert.rejects` takes a validation function as passed only if it returns true. The
    // comparison uses the start of the message because the text may go on after it.
    await assert.rejects(startApp({ folder }), (error: Error) => {
      assert.ok(
        error.message.startsWith(`Cannot safely open the Orvanta workspace registry: ${message}`),
        error.message,
      )
      return true
    })
    // A registry that was refused is not repaired or replaced, so whatever it still holds can be
    // recovered by hand.
    assert.equal(readFileSync(file, 'utf8'), content)
  }
})

test('a database that SQLite refuses stops the start in words that lead on', async () => {
  const shop = await openShop()
  const file = join(shop.folder, databaseName)
  // Moves all changes from the write-ahead log into the main file and empties the log. Otherwise
  // the damage could miss pages that SQLite would read from the log.
  shop.sql('PRAGMA wal_checkpoint(TRUNCATE)')
  await shop.stop()
  damage(file, 'business_settings')
  // The `s` flag lets the dots run across line breaks in the message.
  const wayOut = /^The business database ".+quillmart\.db" is damaged.*Copy the newest backup/s
  await assert.rejects(shop.restart(), { message: wayOut })
  // 8,400 bytes of text without the header of an SQLite file. It must lead to the same advice as a
  // damaged table.
  writeFileSync(file, 'This is no database. '.repeat(400))
  await assert.rejects(shop.restart(), { message: wayOut })

  // Error code 5 is SQLite's "busy". Throwing it from a migration brings about the case of a
  // locked file without a second program.
  const locked = () => {
    throw Object.assign(new Error('database is locked'), { errcode: 5 })
  }
  const start = () => initDatabase(temporaryFolder(), { migrations: [locked], lateMigrations: [] })
  assert.throws(start, { message: /^Another program is using the business database/ })
})

test('two copies of the application sell side by side', async () => {
  const shop = await openShop()
  const second = await startApp({ folder: shop.folder })
  const { token } = await second.call('auth', 'login', { username: 'owner', password })
  await shop.asOwner('categories', 'create', { name: 'Food' })
  const product = { name: 'Soda', category: 'Food', costPrice: 300, sellingPrice: 500, openingStock: 100 }
  const { id: productId } = await shop.asOwner('products', 'create', product)
  const sale = { items: [{ productId, quantity: 1 }] }
  // Each copy sells one at a time, but the two loops run together and compete for the same stock
  // row.
  const sell = async ({ call }: TestApp, token: string) => {
    for (let time = 0; time < 20; time++) await call('sales', 'complete', token, sale)
  }
  await Promise.all([sell(shop, shop.owner), sell(second, token)])
  // Twenty sales by each copy take 40 from 100. If one copy overwrote the other's deduction, more
  // than 60 would be left.
  assert.deepEqual(second.sql('SELECT stock_quantity FROM products WHERE id = ?', productId), [{ stock_quantity: 60 }])
  await Promise.all([shop.stop(), second.stop()])
})

test('the business profile decides which workflows are open', async () => {
  const shop = await openShop()
  // Writes the profile past the application and returns four flags: quotations open, quotations
  // may be created, then the same two for tenders.
  const profile = async (category: string, subcategory: string | null) => {
    shop.sql('UPDATE business_settings SET business_category = ?, business_subcategory = ?', category, subcategory)
    const settings = await shop.asOwner('settings', 'get')
    return [
      settings.quotationsEnabled,
      settings.quotationsCreateEnabled,
      settings.tendersEnabled,
      settings.tendersCreateEnabled,
    ]
  }
  assert.deepEqual(await profile('General', null), [false, false, false, false])
  // Case and surplus spaces make no difference to the category.
  assert.deepEqual(await profile('  TRADING  &   Distribution ', 'Wholesale'), [true, true, false, false])
  // The subcategory alone can open quotations, here with an accent in the word.
  assert.deepEqual(await profile('General', 'Dévis'), [true, true, false, false])
  // A Kinyarwanda subcategory opens tenders and leaves quotations closed.
  assert.deepEqual(await profile('General', 'Ubucuruzi rusange & amasoko'), [false, false, true, true])
  // From here on a stored policy has `enabled` set to false, and the tender flags stay false for a
  // subcategory that names tenders.
  const policy = { enabled: false, inventoryManager: {}, salesperson: {} }
  shop.sql(
    'INSERT INTO v24_tender_policies (business_id, revision, policy_json, changed_by) SELECT business_id, 1, ?, 1 FROM business_identity',
    JSON.stringify(policy),
  )
  assert.deepEqual(await profile('General', 'tenders'), [false, false, false, false])
  // The unknown section is dropped and the repeated one appears once. `performance` is there
  // although it was not stored.
  shop.sql('UPDATE business_settings SET closing_report_sections = \'["cash","x","cash"]\'')
  assert.deepEqual((await shop.asOwner('settings', 'get')).closingReportSections, ['performance', 'cash'])
  await shop.stop()
})
