/*
 * Runs staff Join from a new computer's first sign-in to its first sale, against a cloud held in
 * the test process. A join is one call made again and again: it returns a stage, or fails with the
 * stage in its message, and the next call resumes from there. Between calls the tests change the
 * cloud's state directly (approvals, packages, branches, shared domains, one-off faults) and then
 * inspect the computer through its calls and its database. Each test opens a shop of its own, so
 * nothing carries over between tests, and stops it at the end.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { openShop, password, refuses } from '../../support/business.ts'
import { joinCloud, settle } from '../../support/cloud/desktops.ts'
import {
  approveJoins,
  attemptJoin,
  joinSharedShop,
  openEnrolledShop,
  openSharedShop,
  type SharedShop,
  signInAt,
} from '../../support/cloud/sharedShop.ts'
import { sharedDomains } from '../../support/cloud/sharing.ts'
import { faults } from '../../support/cloud.ts'

/**
 * Input for setting up a new owner. It must be refused while a join is under way, both before the
 * approval and after the business's token has arrived.
 */
const intruder = { fullName: 'Mallory', username: 'mallory', password, shopName: 'Mine now' }
/**
 * Expected from a computer that has finished joining as well as from one that already runs its own
 * shop.
 */
const NOT_NEW = 'Staff Join requires a new or unfinished business workspace'
/**
 * Adds 18 percent to the price: a Soda at 500 sells for 590, and one at 1000 for 1180.
 */
const vat = { name: 'VAT', ratePercent: 18, effectiveFrom: '2026-01-01', isDefault: true }

/** A new computer whose join the owner has approved, but which has not got its receipt yet. */
async function approvedJoin({ cloud, newComputer }: Pick<SharedShop, 'cloud' | 'newComputer'>, branchId?: string) {
  // The first attempt has to come before approveJoins, because it files the request that is
  // approved. The returned attempt keeps the same computer and branch, so calling it again resumes
  // this join instead of starting another.
  const computer = await newComputer()
  const attempt = async () => (await attemptJoin(cloud, computer, { branchId })).stage
  assert.equal(await attempt(), 'approval_pending')
  approveJoins(cloud)
  return { computer, attempt }
}

test('a cashier brings a new computer into the business, once the owner has approved', async () => {
  const { cloud, newComputer, stop } = await openSharedShop()
  const computer = await newComputer()
  const mode = async () => (await computer.call('bootstrap', 'get')).workspace.mode
  await computer.call('workspace', 'beginFirst', { mode: 'join' })
  // Choosing to join does not bind the computer yet. The mode becomes 'join' only after an attempt
  // has reached the wait for approval, as checked further down.
  assert.equal(await mode(), 'existing', 'after a wrong click the next start offers the choice again')
  // The spaces around the business code must not matter: the preview returns it without them.
  const signIn = { businessCode: ' ZELQ-7K4M ', username: 'till', password }
  assert.deepEqual(await computer.call('join', 'onlinePreview', signIn), {
    businessCode: 'ZELQ-7K4M',
    accountDisplayName: 'till',
    username: 'till',
    role: 'salesperson',
    branches: [{ branchId: cloud.business.branchId, name: 'Main branch' }],
  })
  // Not awaited, so the next attempt overlaps with this one. The overlapping call is refused
  // instead of queued, and the first still ends normally.
  const first = attemptJoin(cloud, computer)
  await refuses(attemptJoin(cloud, computer), /^Business Join is already in progress/)
  assert.partialDeepStrictEqual(await first, { ready: false, stage: 'approval_pending' })
  assert.equal(await mode(), 'join', 'a join that waits is resumed')
  await refuses(computer.call('setup', 'createOwner', intruder), /^This workspace is joining a business/)

  approveJoins(cloud)
  assert.partialDeepStrictEqual(await attemptJoin(cloud, computer), { ready: true, stage: 'ready' })
  // Once ready, the join cannot be repeated: the computer now counts as one in use.
  await refuses(attemptJoin(cloud, computer), NOT_NEW)
  // The join must leave no staff session open in the cloud, and the password must not appear in
  // the bytes of a recorded call.
  assert.equal(cloud.staff.sessions.size, 0)
  assert.ok(!cloud.calls.some(({ bytes }) => bytes.includes(password)))

  // With the known devices cut off and the computer restarted, everything below has to work from
  // the local copy: settings, accounts, sign-in, stock and a sale.
  for (const id of cloud.devices.keys()) cloud.cutOff.add(id)
  await computer.restart()
  const start = await computer.call('bootstrap', 'get')
  assert.deepEqual([start.needsSetup, start.settings.shopName], [false, 'Kigali Corner Shop'])
  const accounts = await computer.call('users', 'list', await signInAt(computer, 'owner'))
  assert.deepEqual(accounts.map(({ username }: { username: string }) => username).sort(), ['owner', 'stock', 'till'])
  assert.deepEqual(computer.sql('SELECT name, stock_quantity AS stock FROM products'), [{ name: 'Soda', stock: 24 }])
  // The product id is read from this computer's own database, not taken from the first desktop.
  const items = [{ productId: computer.sql('SELECT id FROM products')[0].id, quantity: 1 }]
  assert.equal((await computer.call('sales', 'complete', await signInAt(computer, 'till'), { items })).total, 500)
  await stop()
})

test('each failure names its stage, and the next attempt goes on from there', async () => {
  const { cloud, newComputer, stop } = await openSharedShop()
  // The second computer already has a shop of its own, so its attempt is refused before any stage
  // is named.
  const [computer, used] = await Promise.all([newComputer(), openShop({ cloudOrigin: cloud.url })])
  await refuses(attemptJoin(cloud, used), NOT_NEW)
  const [main, annex] = [cloud.business.branchId, randomUUID()]
  cloud.branches.push({ branch_id: annex, name: 'Annex' })
  // The input is spread last, so one attempt can replace the password or the branch while the
  // others keep the main branch.
  const attempt = (input = {}) => attemptJoin(cloud, computer, { branchId: main, ...input })
  await refuses(attempt({ password: 'a guess' }), 'ORV_JOIN_STAGE_AUTH: Staff sign-in failed: invalid_credentials')
  await refuses(attempt({ branchId: '' }), 'Choose an authorized business location')
  // Asking for the annex does not tie the computer to it. The next attempt is for the main branch,
  // and its requestId gives the path on which the receipt is spoiled below.
  await attempt({ branchId: annex })
  const { requestId } = await attempt()
  approveJoins(cloud)

  // Overwrites a few fields in the cloud's answer and leaves the others as they were, so a refusal
  // can be put down to the changed field.
  const changed = (change: object) => ({ after: (body: object) => Object.assign(body, change) })
  // A staff recipient's key, served below in the place of the signing key, where it must not be
  // accepted.
  const otherKey = cloud.staff.recipients.values().next().value
  const delivery = `/staff-auth/device-requests/${requestId}`
  // The order matters, because one computer goes through all the cases: the failing stage moves
  // from sign-in over trust, request and receipt to the bootstrap, so the attempts must get past
  // what failed before.
  const cases = [
    ['/staff-auth/challenge', changed({ challenge_id: 'other' }), 'AUTH: Invalid staff sign-in challenge'],
    ['/staff-auth/provisioning-key', changed({ publicKey: otherKey }), 'TRUST: Offline staff signing key is invalid'],
    ['/staff-auth/device-requests', faults.answer(429), 'REQUEST: Business Join: 429'],
    [delivery, changed({ sealed: {} }), 'RECEIPT: Offline staff Join receipt is invalid'],
    [
      '/bootstrap',
      changed({ protocol_version: 3 }),
      'BOOTSTRAP: Bootstrap identity does not match the approved device',
    ],
    ['/bootstrap', changed({ required_event_types: ['new'] }), 'BOOTSTRAP: Update Orvanta to download this business'],
  ] as const
  for (const [path, fault, failure] of cases) {
    cloud.failNext(path, fault)
    await refuses(attempt(), `ORV_JOIN_STAGE_${failure}`)
  }
  // Only the signatures are replaced. The staff stage has to refuse the packages although their
  // contents are unchanged.
  for (const held of cloud.staff.packages.values()) held.signed.signature = 'A'.repeat(86)
  await refuses(attempt(), 'ORV_JOIN_STAGE_STAFF: ORV_JOIN_STAFF_CAUSE_SIGNED_AUTHORITY_INVALID')
  // It holds the business's token now, and no user.
  await refuses(computer.call('setup', 'createOwner', intruder), /^This workspace is joining a business/)
  // By now the join is bound to the main branch, so the annex, which could be asked for earlier,
  // is refused.
  await refuses(attempt({ branchId: annex }), 'ORV_JOIN_STAGE_TRUST: Offline staff scope mismatch')

  // Clearing the spoiled packages lets the next attempt get past the staff stage. There a 404 that
  // says the configuration is pending counts as waiting: a stage is returned, nothing is thrown,
  // and the computer still needs setup.
  cloud.staff.packages.clear()
  cloud.failNext('/business-configuration', faults.answer(404, { error: 'business_configuration_pending' }))
  assert.equal((await attempt()).stage, 'configuration_pending')
  assert.equal((await computer.call('bootstrap', 'get')).needsSetup, true)
  // The settings have not come either, but the first desktop can do nothing about a line that breaks here.
  const breaksAfterRecords = faults.meanwhile(() => cloud.failNext('/business-configuration', faults.noConnection))
  // Trouble during the download is returned as a stage too, not thrown. The third fault leaves the
  // pull alone and breaks the settings request that follows it.
  for (const fault of [faults.answer(500), faults.noConnection, breaksAfterRecords]) {
    cloud.failNext('/sync/pull', fault)
    assert.equal((await attempt()).stage, 'sync_attention')
  }
  cloud.sharing.domains = sharedDomains('inventory')
  // After all these failures the same computer still ends its join, with no new request or
  // approval.
  assert.equal((await attempt()).stage, 'ready')
  await Promise.all([stop(), used.stop()])
})

test('while the first computer sends its history, another is let in only at a second press', async () => {
  const shared = await openEnrolledShop()
  const { cloud, desktop, soda, later, stop } = shared
  // These sixty customers exist only on the first computer: the journal is still empty when the
  // next computer asks to join.
  for (let number = 0; number < 60; number++)
    await desktop.asOwner('customers', 'create', { name: `Customer ${number}` })
  await desktop.status()
  assert.equal(cloud.journal.length, 0, 'staff may join before anything is sent')
  const annex = randomUUID()
  cloud.branches.push({ branch_id: annex, name: 'Annex' })
  // The staff are assigned to the annex as well, since a join is only possible at a location they
  // are authorized for.
  for (const member of cloud.staff.members.values()) member.branch_ids.push(annex)

  const second = await approvedJoin(shared, cloud.business.branchId)
  assert.equal(await second.attempt(), 'history_pending')
  // An attempt made long after the warning counts as a first look and warns again. Only the one
  // that follows it directly, with no later() in between, goes on without the history.
  later(60)
  assert.equal(await second.attempt(), 'history_pending', 'whoever looks again later has not chosen to go on')
  assert.equal((await second.computer.call('bootstrap', 'get')).needsSetup, true)
  assert.equal(await second.attempt(), 'ready')

  // The warning is kept per computer: the second one going ahead does not spare the third its own.
  const third = await approvedJoin(shared, cloud.business.branchId)
  assert.equal(await third.attempt(), 'history_pending', 'the second computer had no history to send')
  await settle(desktop)
  // After this jump a repeated press would only warn again, as it did for the second computer. So
  // 'ready' here shows that the history has arrived, not that the user insisted.
  later(60)
  assert.equal(await third.attempt(), 'ready')
  assert.deepEqual(third.computer.sql('SELECT COUNT(*) AS customers FROM customers'), [{ customers: 60 }])

  // Puts a dispatched transfer for the annex into the journal, so that its first computer has
  // something to download from another branch.
  const sent = { destinationBranchId: annex, items: [{ productId: soda, quantity: 6 }] }
  const { transferId } = await desktop.asOwner('transfers', 'create', sent)
  await desktop.asOwner('transfers', 'dispatch', { transferId })
  await settle(desktop)
  const first = await approvedJoin(shared, annex)
  assert.equal(await first.attempt(), 'ready', 'the first computer of a branch waits for nobody')
  await stop()
})

test('a new computer is told to wait for products and taxes that are not shared, and has them once they are', async () => {
  const shared = await openEnrolledShop()
  const { cloud, desktop, stop } = shared
  await desktop.asOwner('tenders', 'saveTaxProfile', vat)
  // With settings not shared, the tax profile and the shop's settings stay on the first desktop
  // when it settles.
  cloud.sharing.domains = { ...sharedDomains(), settings: false }
  await settle(desktop)
  const second = await approvedJoin(shared)
  // Missing settings hold up a join just as missing history does, and a second press in a row goes
  // on without them.
  assert.deepEqual([await second.attempt(), await second.attempt()], ['history_pending', 'ready'])

  const third = await approvedJoin(shared)
  assert.equal(await third.attempt(), 'history_pending')
  const everything = { enabled: true, domains: sharedDomains(), expectedRevision: 1 }
  // The first upload of the settings loses its connection. That must not come back as a setup
  // warning, and the settle that follows has to get the settings to the cloud.
  cloud.failNext('/owner/business-configuration', faults.noConnection)
  assert.equal((await desktop.asOwner('syncV201', 'updateCloudSharing', everything)).setupWarning, null)
  await settle(desktop)
  assert.equal(await third.attempt(), 'ready')
  // This computer joined without the settings, so it needs a sync to catch up. The third one got
  // them during its join.
  await second.computer.runJob('sync')
  for (const { computer } of [second, third]) {
    assert.equal((await computer.call('bootstrap', 'get')).settings.shopName, 'Kigali Corner Shop')
    const items = [{ productId: computer.sql('SELECT id FROM products')[0].id, quantity: 1 }]
    // 590 is 500 plus 18 percent, so both the price and the tax have come from the first desktop.
    assert.equal((await computer.call('sales', 'complete', await signInAt(computer, 'till'), { items })).total, 590)
  }
  const profiles = await third.computer.call('tenders', 'taxProfiles', await signInAt(third.computer, 'till'))
  assert.deepEqual(
    profiles.map(({ name }: { name: string }) => name),
    ['VAT', 'No tax'],
  )

  // Leaving out the products alone is enough to hold up a new computer.
  cloud.sharing.domains = { ...sharedDomains(), inventory: false }
  assert.equal(await (await approvedJoin(shared)).attempt(), 'history_pending')
  await stop()
})

test('nobody waits for the records of a first computer that was taken off the business', async () => {
  const { cloud, desktop, newComputer, stop } = await openEnrolledShop()
  await desktop.status()
  const computer = await newComputer()
  await attemptJoin(cloud, computer)
  approveJoins(cloud)
  // A computer taken off the business will send no more history, so waiting for it could go on
  // forever. One attempt after the approval is enough here, with no second press.
  for (const device of cloud.devices.values()) device.revoked = true
  assert.equal((await attemptJoin(cloud, computer)).stage, 'ready')
  await stop()
})

test('a join ends before a transfer is linked by hand, but the new computer sells only once all has arrived', async () => {
  const { cloud, desktop, soda, newComputer, stop } = await openSharedShop()
  const branchId = randomUUID()
  cloud.branches.push({ branch_id: branchId, name: 'Annex' })
  const annex = await joinCloud(cloud, { branchId, now: new Date('2026-03-02T08:00:00Z') })
  // Cola is known only at the annex, so the main branch has to link the transfer line to a product
  // by hand.
  const { id: cola } = await annex.asOwner('products', 'create', { name: 'Cola', openingStock: 9 })
  const sent = { destinationBranchId: cloud.business.branchId, items: [{ productId: cola, quantity: 6 }] }
  const { transferId } = await annex.asOwner('transfers', 'create', sent)
  await annex.asOwner('transfers', 'dispatch', { transferId })
  await settle(annex, desktop)
  const link = { transferId, lineNo: 1, productId: soda }
  await desktop.asOwner('transfers', 'linkItem', link)
  await desktop.asOwner('transfers', 'receive', { transferId })
  // The new price and the tax come after the receipt in the history. A new computer that is held
  // up at the receipt still has the old price and no tax.
  await desktop.asOwner('pricing', 'update', { productId: soda, newPrice: 1000, reason: 'Dearer' })
  await desktop.asOwner('tenders', 'saveTaxProfile', vat)
  await settle(desktop)

  const computer = await newComputer()
  const attempt = () => attemptJoin(cloud, computer, { branchId: cloud.business.branchId })
  await attempt()
  approveJoins(cloud)
  // The result is ready although the stage names open work: the join itself is over, and what
  // remains is done from within the business.
  assert.partialDeepStrictEqual(await attempt(), { ready: true, stage: 'transfer_link_pending' })
  assert.equal((await computer.call('bootstrap', 'get')).settings.shopName, 'Kigali Corner Shop')
  const productId = computer.sql('SELECT id FROM products')[0].id
  const sell = async () =>
    computer.call('sales', 'complete', await signInAt(computer, 'till'), { items: [{ productId, quantity: 1 }] })
  // Both calls would act on a half-downloaded copy: a sale could use the old price, and publishing
  // could send out incomplete settings.
  const unfinished = 'The first download of this business is not finished'
  await refuses(sell(), unfinished)
  await refuses(computer.call('syncV201', 'publishConfiguration', await signInAt(computer, 'owner'), {}), unfinished)
  // The link made on the first desktop did not come along. It is repeated here with this
  // computer's own product id, and the next sync can then go past the receipt.
  await computer.call('transfers', 'linkItem', await signInAt(computer, 'stock'), { ...link, productId })
  await computer.runJob('sync')
  // The new price of 1000 plus 18 percent.
  assert.equal((await sell()).total, 1180)
  await Promise.all([stop(), annex.stop()])
})

test('whoever began while a computer was off is known there with her first sale', async () => {
  const shared = await openSharedShop()
  const { desktop, account, sellSoda, later } = shared
  const second = await joinSharedShop(shared)
  // The account is created and published while the second computer is not syncing, so it hears of
  // the employee and of her sale in the same sync.
  await desktop.asOwner('users', 'create', { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password })
  await desktop.asOwner('users', 'publishDirectory', account)
  await sellSoda(await signInAt(desktop, 'nadia'))
  await desktop.runJob('sync')
  later(2)
  await second.runJob('sync')
  const day = { from: '2026-03-02', to: '2026-03-02' }
  const { byEmployee } = await second.call('reports', 'get', await signInAt(second, 'owner'), day)
  // The sale has to stand under her name from the start. The other salesperson is listed too, with
  // 0.
  assert.deepEqual(
    byEmployee.map(({ fullName, sales }: { fullName: string; sales: number }) => [fullName, sales]),
    [
      ['Nadia', 500],
      ['till', 0],
    ],
  )
  await shared.stop()
})
