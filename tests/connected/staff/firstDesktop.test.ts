/*
 * Tests a desktop that publishes its staff to the cloud for the first time and from then on
 * depends on the package it gets back, whether it is offline, restored from a backup, edited by
 * hand or set to a wrong time. After openEnrolledShop the staff are still to be published, which a
 * sync or a status call does; after openSharedShop they are shared already. cloud.cutOff takes the
 * network from one device, later moves time on in minutes, and desktop.at sets the desktop's clock
 * apart from the cloud's. Many refusals are checked just before the step that lifts them, so the
 * order of the steps matters.
 */
import assert from 'node:assert/strict'
import { cpSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { SESSION_EXPIRED } from '../../../src/shared/session.ts'
import { startApp } from '../../support/app.ts'
import { password, refuses } from '../../support/business.ts'
import { openEnrolledShop, openSharedShop, renewPackages, signInAt } from '../../support/cloud/sharedShop.ts'
import { sharedDomains } from '../../support/cloud/sharing.ts'
import { faults } from '../../support/cloud.ts'
import { temporaryFolder } from '../../support/folder.ts'

test('the first desktop publishes its staff unasked, sells without a network, and needs a renewal each day', async () => {
  const { cloud, desktop, tokens, sellSoda, later, stop } = await openEnrolledShop()
  // Read before anything is shared, to check below that neither these hashes nor the plain
  // password occur in what the cloud received.
  const secrets = desktop.sql('SELECT password_hash AS hash FROM users').map(({ hash }) => hash)
  await desktop.runJob('sync')
  // Both calls are under way before either is awaited. Three members, revision 1 and a single
  // configuration show that nothing was published twice.
  const asked = [desktop.owner, desktop.owner].map((token) => desktop.call('syncV201', 'status', token))
  for (const status of await Promise.all(asked)) assert.equal(status.staffSetupWarning, null)
  assert.deepEqual([cloud.staff.members.size, cloud.staff.revision, cloud.configurations.length], [3, 1, 1])
  const sent = cloud.calls.map(({ bytes }) => bytes.toString()).join()
  for (const secret of [password, ...secrets]) assert.ok(!sent.includes(secret))
  for (const token of [desktop.owner, tokens.till])
    await refuses(desktop.call('settings', 'get', token), SESSION_EXPIRED)

  cloud.cutOff.add(desktop.deviceId)
  await desktop.restart()
  assert.equal((await sellSoda(await signInAt(desktop, 'till'), 2)).total, 1000)
  // After 25 hours the day of the package is over. The sign-in within the argument must still
  // succeed, or the test would fail there; it is the sale that is refused, and the owner may go on
  // selling.
  later(25 * 60)
  await refuses(sellSoda(await signInAt(desktop, 'till')), 'Offline staff authority expired or invalid')
  await sellSoda(await signInAt(desktop, 'owner'))

  cloud.cutOff.clear()
  await desktop.runJob('sync')
  // An issue time equal to the present one shows that this pass fetched a new package.
  assert.equal(cloud.staff.packages.get(desktop.deviceId)?.issuedAt, cloud.staff.clock?.getTime())
  await sellSoda(await signInAt(desktop, 'till'))
  // No pass gets as far as the renewal while an event is stuck.
  later(25 * 60)
  // No job has run since the clock moved, so the sign-in itself has to bring the renewal.
  await sellSoda(await signInAt(desktop, 'till'))
  await stop()
})

test('a publication that stops half-way is told, and finished by the next', async () => {
  const { cloud, desktop, userId, stop } = await openEnrolledShop()
  // Each fault hits one request, so the next status call gets past that step and stops at a later
  // one. The fifth row shows that status 200 isn't enough: the content of the answer has to fit
  // too.
  const cases = [
    ['/owner/staff-directory', faults.answer(500), 'Staff publication failed (500): request_failed'],
    ['/owner/staff-auth/key', faults.answer(503), 'Staff authentication publication is unavailable: 503'],
    ['/owner/staff-auth/credentials', faults.lostAnswer, 'Network failure: socket hang up'],
    ['/owner/business-configuration', faults.answer(413), 'Business configuration publication failed: 413'],
    ['/staff-provisioning/key', faults.answer(200), 'Shared staff recipient could not be securely registered'],
    ['/owner/staff-provisioning', faults.answer(403), 'Original Desktop staff authority needs Owner review'],
  ] as const
  for (const [path, fault, warning] of cases) {
    cloud.failNext(path, fault)
    assert.equal((await desktop.asOwner('syncV201', 'status')).staffSetupWarning, warning)
  }
  // The cloud has the passwords already, though this desktop is not managed yet.
  const reset = desktop.asOwner('users', 'resetPassword', { userId: userId('till'), password: 'only here' })
  await refuses(reset, 'Orvanta account email and password are required')

  const sharing = { enabled: true, domains: sharedDomains('sales'), expectedRevision: 1 }
  // Changing what is shared takes the publication up again. That it is finished shows in the
  // missing warning and in the end of the owner's old session.
  assert.equal((await desktop.asOwner('syncV201', 'updateCloudSharing', sharing)).setupWarning, null)
  await refuses(desktop.call('settings', 'get', desktop.owner), SESSION_EXPIRED)
  const account = { email: ' Aline@example.com ', password: 'a new account' }
  const made = await desktop.asOwner('syncV201', 'setupOwnerCloudAccount', account)
  assert.deepEqual(made, { ready: true, email: 'aline@example.com' })
  await stop()
})

test('on a managed desktop no edit of the database and no older copy gives anybody more', async () => {
  const shared = await openEnrolledShop()
  const { cloud, desktop, userId, later, sellSoda } = shared
  const backup = async () => (await desktop.asOwner('backup', 'create')).path
  // The file dialog is answered in advance, so chooseFile has to come before the call that opens
  // it.
  function restore(path: string) {
    desktop.platform.chooseFile(path)
    return desktop.asOwner('backup', 'restore', { password })
  }
  const beforeSharing = await backup()
  await desktop.sync()
  await refuses(restore(beforeSharing), /made before shared staff access was set up/)
  const approval = join(desktop.folder, 'approval.txt')
  writeFileSync(approval, '')
  desktop.platform.chooseFile(approval)
  for (const method of ['exportAccessRecovery', 'importAccessRecovery'])
    await refuses(desktop.call('auth', method), /kept in the Cloud/, method)
  assert.deepEqual(desktop.platform.saveDialogs, [])

  // Neither the role nor the hash in this row counts any more: till signs in with the usual
  // password, in capitals too, and gets none of the owner's rights.
  desktop.sql("UPDATE users SET role = 'owner', password_hash = '' WHERE username = 'till'")
  desktop.sql(
    `INSERT INTO v24_tax_delegations (business_id, branch_id, user_id, product_assign, approved_by)
     SELECT business_id, store_id, ?, 1, 1 FROM business_identity`,
    userId('stock'),
  )
  const till = await signInAt(desktop, 'TILL')
  await refuses(desktop.call('users', 'list', till), 'Access denied')
  await refuses(desktop.call('tenders', 'cost', till), 'Owner Tender permission required: cost')
  // The row written by hand gives stock nothing at first. It counts once the owner has published
  // the configuration and a sync has run.
  const taxRights = async () => desktop.call('taxPolicy', 'myPermissions', await signInAt(desktop, 'stock'))
  assert.deepEqual(await taxRights(), { productAssign: false, bulkAssign: false })
  await desktop.asOwner('syncV201', 'publishConfiguration', shared.account)
  await desktop.runJob('sync')
  assert.deepEqual(await taxRights(), { productAssign: true, bulkAssign: false })

  // Without this file beside the database even the owner is refused, so removing it doesn't bring
  // back local accounts.
  const marker = join(desktop.folder, 'quillmart.db.shared-staff.bin')
  renameSync(marker, `${marker}.aside`)
  await refuses(signInAt(desktop, 'owner'), 'Shared staff marker is missing; recover protected access')
  renameSync(`${marker}.aside`, marker)
  // The sale at minute 10 sets the latest time seen. Going back 3 gives minute 7, which is
  // refused; 1.5 more gives 8.5, and being 1.5 behind is still accepted.
  later(10)
  await sellSoda(till)
  later(-3)
  await refuses(sellSoda(till), 'Shared staff clock rollback')
  later(1.5)
  await sellSoda(till)

  // Yesterday's staff are put back by hand, and a pass brings the settings but no package.
  const vault = ['offline_staff_recipient_v24', 'offline_staff_vault_v24']
  for (const table of vault) desktop.sql(`CREATE TABLE older_${table} AS SELECT * FROM ${table}`)
  renewPackages(cloud)
  await desktop.asOwner('users', 'refreshSharedAccess')
  for (const table of vault) desktop.sql(`INSERT OR REPLACE INTO ${table} SELECT * FROM older_${table}`)
  cloud.failNext('/staff-provisioning', faults.noConnection)
  await desktop.runJob('sync')
  cloud.cutOff.add(desktop.deviceId)
  await refuses(signInAt(desktop, 'owner'), /watermark mismatch/)
  cloud.cutOff.clear()
  cloud.clearFaults()
  await signInAt(desktop, 'owner')
  await shared.stop()

  // On another computer, whose system has no key for it.
  const folder = temporaryFolder()
  // Copied after the stop, so the files are at rest. The second try must fail like the first,
  // which shows that a failed start of this kind leaves nothing behind that would open.
  cpSync(desktop.folder, folder, { recursive: true })
  const elsewhere = await startApp({ folder })
  for (let tries = 0; tries < 2; tries++) await refuses(signInAt(elsewhere, 'owner'), /rename the folder/)
  await elsewhere.stop()
})

test('last week’s backup opens without a network, and to the staff of today', async () => {
  const { cloud, desktop, account, userId, sellSoda, later, stop } = await openSharedShop()
  await desktop.runJob('sync')
  // This backup has till active and no nadia. Both change after it, and so do the settings.
  const { path } = await desktop.asOwner('backup', 'create')
  later(7 * 24 * 60)
  await desktop.asOwner('users', 'create', { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password })
  await desktop.asOwner('users', 'setActive', { userId: userId('till'), isActive: false })
  await desktop.asOwner('users', 'publishDirectory', account)
  desktop.sql('UPDATE business_settings SET cash_variance_tolerance = 300')
  await desktop.asOwner('syncV201', 'publishConfiguration', {})
  await desktop.runJob('sync')

  cloud.cutOff.add(desktop.deviceId)
  // The hours add up: the second round is 26 hours after the last sync, when the package has run
  // out and the owner can still sell. Both rounds restore the old backup again, and till must stay
  // out each time.
  for (const [hours, seller] of [
    [1, 'nadia'],
    [25, 'owner'],
  ] as const) {
    later(hours * 60)
    desktop.platform.chooseFile(path)
    await desktop.asOwner('backup', 'restore', { password })
    await refuses(signInAt(desktop, 'till'), 'Invalid username or password')
    await sellSoda(await signInAt(desktop, seller))
  }
  cloud.cutOff.clear()
  assert.partialDeepStrictEqual((await desktop.sync()).businessConfiguration, { revision: 2, last_error: null })
  assert.equal((await desktop.asOwner('settings', 'get')).cashVarianceTolerance, 300)
  await stop()
})

test('a clock that stood in the future is forgiven once the cloud shows the same time, and only then', async () => {
  const { cloud, desktop, sellSoda, later, stop } = await openEnrolledShop()
  // Days ahead, no package could be installed here.
  desktop.at(new Date('2026-03-05T08:00:00Z'))
  // Credential revision 0 shows that the publication stopped before the cloud had taken any
  // passwords.
  assert.match((await desktop.asOwner('syncV201', 'status')).staffSetupWarning, /expired or invalid/)
  assert.equal(cloud.staff.credentialRevision, 0)
  // Nine hours ahead while the staff were published.
  desktop.at(new Date('2026-03-02T17:00:00Z'))
  assert.equal((await desktop.asOwner('syncV201', 'status')).staffSetupWarning, null)
  desktop.at(new Date('2026-03-02T08:00:00Z'))
  await sellSoda(await signInAt(desktop, 'till'))

  // Failed sign-ins are enough for the desktop to remember the year 2036, as the refusals below
  // show.
  desktop.at(new Date('2036-03-02T08:00:00Z'))
  for (let guess = 0; guess < 5; guess++) await refuses(signInAt(desktop, 'owner', 'a guess'), /^Invalid username/)

  desktop.at(new Date('2026-03-02T09:00:00Z'))
  await refuses(signInAt(desktop, 'owner'), 'Shared staff clock rollback')
  later(60)
  // The times agree after later(60), but a desktop that is cut off has nothing to compare its
  // clock with, and goes on refusing.
  cloud.cutOff.add(desktop.deviceId)
  await refuses(signInAt(desktop, 'owner'), 'Shared staff clock rollback')
  cloud.cutOff.clear()
  // Nor does the time of just anybody count, be it that his answer is no package or that he only passes one on.
  cloud.failNext('/staff-provisioning', faults.answer(200, { data_epoch: 1 }))
  await refuses(signInAt(desktop, 'owner'), 'Shared staff clock rollback')
  // The same server answers under localhost, yet its time counts only after the enrolled address
  // is put back.
  const address = (url: string) => desktop.sql('UPDATE v2_sync_enrollment SET server_url = ?', url)
  address(cloud.url.replace('127.0.0.1', 'localhost'))
  await refuses(signInAt(desktop, 'owner'), 'Shared staff clock rollback')
  address(cloud.url)
  await sellSoda(await signInAt(desktop, 'owner'))
  await stop()
})

test('guessing is slowed, and a package that the cloud has withdrawn lets nobody in until the next', async () => {
  const { cloud, desktop, soda, later, stop } = await openSharedShop()
  // Five failed attempts are the limit, and Till and till share one count. Half a minute later the
  // right password works again.
  for (let guess = 0; guess < 5; guess++)
    await refuses(signInAt(desktop, 'Till', 'a guess'), 'Invalid username or password')
  await refuses(signInAt(desktop, 'till'), 'Offline staff too many attempts; try again later')
  later(0.5)
  const till = await signInAt(desktop, 'till')
  // So it is where the owner approves a price: that refusal undoes the sale, but not the count.
  desktop.sql("UPDATE business_settings SET salesperson_price_override_policy = 'owner_approval'")
  // The price of 400 is below the usual one, so under this policy the sale needs the owner's
  // password, typed within till's session.
  const sellCheaper = (typed: string) => {
    const item = { productId: soda, quantity: 1, actualUnitPrice: 400, priceOverrideReason: 'Regular customer' }
    const ownerApproval = { username: 'owner', password: typed }
    return desktop.call('sales', 'complete', till, { items: [item], ownerApproval })
  }
  for (let guess = 0; guess < 5; guess++) await refuses(sellCheaper('a guess'), 'Invalid username or password')
  await refuses(sellCheaper(password), 'Offline staff too many attempts; try again later')
  // Whoever guesses there doesn't keep the owner out.
  await signInAt(desktop, 'owner')
  later(0.5)

  // This answer tells the desktop that its package no longer holds. Open sessions and new sign-ins
  // are then refused although the cloud can be reached, until renewPackages provides another;
  // till's older session stays ended even so.
  cloud.failNext('/staff-provisioning', faults.answer(409, { error: 'staff_provisioning_refresh_required' }))
  await refuses(desktop.asOwner('users', 'refreshSharedAccess'), /needs attention: staff_provisioning_refresh_required/)
  await refuses(desktop.call('settings', 'get', till), 'Offline staff authority requires connected refresh')
  await refuses(signInAt(desktop, 'till'), 'SHARED_STAFF_REFRESH_REQUIRED')
  renewPackages(cloud)
  await signInAt(desktop, 'till')
  await refuses(desktop.call('settings', 'get', till), SESSION_EXPIRED)
  await stop()
})
