/*
 * Checks the entrance to the application: which operations need a session, which page may call at
 * all, and how texts and quantities are read. The first test walks the whole `registry`, so a new
 * operation is covered without being named here. The second depends on `trustPage`, whose setting
 * stays in force until the next call replaces it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { registry } from '../../src/app/operations.ts'
import { trustedIpcRenderer, trustPage } from '../../src/gateway/gateway.ts'
import { quantityForUnit, safeText } from '../../src/gateway/input.ts'
import { startApp } from '../support/app.ts'
import { refuses } from '../support/business.ts'

test('every operation but the ones before sign-in refuses a token that is none', async () => {
  const app = await startApp()
  const open: string[] = []
  for (const [group, methods] of Object.entries(registry))
    for (const [method, { access }] of Object.entries(methods)) {
      // An operation without `access` is only noted, and the list below then has to name it, so
      // none can become open unnoticed. The third token is an object whose `toString` is no
      // function, which would throw if it were turned into text.
      if (!access) open.push(`${group}.${method}`)
      else
        for (const token of [undefined, 'unknown', { toString: 'x' }])
          await refuses(app.call(group, method, token, { format: 'csv' }), 'Session expired. Please sign in again.')
    }
  assert.deepEqual(open.sort(), [
    'auth.accessHelp',
    'auth.exportAccessRecovery',
    'auth.importAccessRecovery',
    'auth.login',
    'bootstrap.get',
    'join.onlineComplete',
    'join.onlinePreview',
    'setup.createOwner',
    'workspace.beginFirst',
    'workspace.create',
    'workspace.list',
    'workspace.switch',
  ])
  // Plain objects inherit `constructor`, so a lookup that accepts inherited names would find
  // something here.
  await refuses(app.call('auth', 'constructor'), /^Unknown operation/)
  await app.stop()
})

test('only the application’s own page is answered', () => {
  const page = 'file:///opt/orvanta/dist/index.html'
  const sender = { window: true, mainFrame: true, address: page, pageAddress: page }
  trustPage({ address: page, byOrigin: false })
  // Query and fragment don't matter, but another file in the same folder is refused. The page's
  // address stands in only for an empty one: `nonsense` is refused although `pageAddress` fits.
  const cases: [object, boolean][] = [
    [{}, true],
    [{ address: `${page}?a=1#/till` }, true],
    [{ address: '', pageAddress: page }, true],
    [{ address: 'file:///opt/orvanta/dist/other.html' }, false],
    [{ address: 'nonsense', pageAddress: page }, false],
    [{ mainFrame: false }, false],
    [{ window: false }, false],
  ]
  for (const [changes, trusted] of cases)
    assert.equal(trustedIpcRenderer({ ...sender, ...changes }), trusted, JSON.stringify(changes))
  // By origin, any path on the same host and port will do. The file page accepted above is no
  // longer trusted after this call.
  trustPage({ address: 'http://localhost:5173/', byOrigin: true })
  assert.equal(trustedIpcRenderer({ ...sender, address: 'http://localhost:5173/deep' }), true)
  assert.equal(trustedIpcRenderer(sender), false)
})

test('texts and quantities are read in one way', () => {
  // The first letter is a full-width K, which becomes the ordinary one, and the blanks around the
  // name go.
  assert.equal(safeText(' Ｋigali ', 'Name'), 'Kigali')
  // Kilograms are rounded to three places before the check for zero: 0.0005 becomes 0.001 and
  // passes, while 0.0004 becomes 0 and is refused. A list is no number, although JavaScript would
  // convert `[3]` to 3.
  const quantities: [unknown, string, number | string][] = [
    [2.5, 'pcs', 'Quantity must be a whole number for pcs'],
    ['2.5', 'kg', 2.5],
    [0.12345, 'kg', 0.123],
    [0.0005, 'kg', 0.001],
    [0.0004, 'kg', 'Quantity must be greater than zero'],
    [null, 'kg', 'Quantity must be greater than zero'],
    [undefined, 'pcs', 'Quantity must be greater than zero'],
    [[3], 'pcs', 'Quantity must be greater than zero'],
  ]
  for (const [value, unit, expected] of quantities)
    if (typeof expected === 'number') assert.equal(quantityForUnit(value, unit, 'Quantity'), expected)
    else assert.throws(() => quantityForUnit(value, unit, 'Quantity'), { message: expected })
  // The fourth argument admits zero, and an empty text then counts as 0.
  assert.equal(quantityForUnit('', 'kg', 'Quantity', true), 0)
})
