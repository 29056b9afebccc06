/*
 * Checks how a desktop joins the cloud and what it lets out afterwards. Enrolment takes two
 * requests: /owner/devices hands out a device token, then /bootstrap verifies it. A call to
 * failNext spoils the next answer on one path, so a test can break the sequence at a chosen step.
 * Results are read on both sides, from the shop's token file and status and from the cloud's
 * calls, devices and journal. Shop and cloud live on from step to step within a test, so the order
 * of the steps matters.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openShop, refuses } from '../support/business.ts'
import { cloudFor, connect, enrol } from '../support/cloud/desktops.ts'
import type { Fault } from '../support/cloud/faults.ts'
import { sharedDomains } from '../support/cloud/sharing.ts'
import { faults, startCloud } from '../support/cloud.ts'

/**
 * Edits the cloud's own answer in place, so the rest of the body stays genuine and only the named
 * members can cause the refusal.
 */
const changed = (members: object): Fault => ({ after: (body) => Object.assign(body, members) })
const hasToken = ({ folder }: { folder: string }) => existsSync(join(folder, 'v2-sync-device-token.bin'))

test('an enrolment that fails leaves nothing here, and no token that still works', async () => {
  const shop = await openShop()
  const cloud = await cloudFor(shop)
  const [devices, bootstrap] = ['/owner/devices', '/bootstrap']
  function loseKeyring(): void {
    shop.platform.protectSecrets(false)
    // Its answer shows that the back end has heard, before the server's can overtake.
    shop.sql('SELECT 1')
  }
  // The last column says whether a revocation must follow. While no token has come (a 409, an
  // answer without one, a web page) there is nothing to revoke. Once an answer has carried a
  // token, a failure must end in a revocation, or the cloud would keep a valid device that nobody
  // holds. The keyring case stands last because it leaves the protection of secrets switched off.
  const cases: [path: string, Fault, message: string | RegExp, revokes: boolean][] = [
    [devices, faults.answer(409, { error: 'device_limit' }), 'Enrollment failed (409): device_limit', false],
    [devices, faults.answer(200), 'Enrollment response did not contain a device token', false],
    [devices, faults.webPage(403), /^Network failure: /, false],
    [devices, changed({ data_epoch: undefined }), /identity is incomplete/, true],
    [devices, changed({ business_id: randomUUID() }), /does not match this populated/, true],
    [bootstrap, faults.answer(500), 'Enrollment verification failed (500): bootstrap_failed', true],
    [bootstrap, faults.redirect, /redirect/, true],
    [bootstrap, changed({ identity: null }), /Server-authorized identity does not match/, true],
    [bootstrap, changed({ protocol_version: 3 }), /protocol is not compatible/, true],
    [bootstrap, changed({ required_contract_revision: 13 }), /contract \(revision 13\)/, true],
    [bootstrap, changed({ required_event_types: ['a.b', 'sale.posted'] }), 'Missing required events: a.b', true],
    [bootstrap, changed({ compatibility: { state: 'blocked' } }), /contract \(revision 12\)/, true],
    [bootstrap, faults.meanwhile(loseKeyring), /enrollment was not stored/, true],
  ]
  for (const [path, fault, message, revokes] of cases) {
    cloud.failNext(path, fault)
    await refuses(enrol(cloud, shop), message)
    // The revocation has to be the last call, so nothing may use the token after it.
    assert.equal(cloud.calls.at(-1)?.path.endsWith('/revoke'), revokes, String(message))
    assert.deepEqual([hasToken(shop), (await shop.asOwner('syncV201', 'status')).serverUrl], [false, null])
  }
  // Undoes loseKeyring, as the successful enrolment below has to store its token.
  shop.platform.protectSecrets(true)
  await refuses(enrol(cloud, shop, { ownerToken: ' ' }), 'Owner enrollment token is required')
  await refuses(shop.call('syncV201', 'enroll', await shop.staff('salesperson'), {}), 'Access denied')
  assert.partialDeepStrictEqual(await enrol(cloud, shop), { enrolled: true, status: 'offline', serverUrl: cloud.url })
  assert.partialDeepStrictEqual([...cloud.devices.values()][0]?.enrolment, { name: 'Shop Laptop', protocol_version: 2 })
})

test('a fresh peer takes the business of the cloud, but never in place of trade of its own', async () => {
  const business = { businessId: randomUUID(), branchId: randomUUID(), dataEpoch: 3 }
  const cloud = await startCloud(business)
  const closed = randomUUID()
  // One branch is closed and the other has a malformed id, so the list offered to the owner holds
  // only the main branch.
  cloud.branches.push({ branch_id: closed, name: 'Old', status: 'closed' }, { branch_id: 'x', name: 'Broken' })
  const shop = await openShop()
  const access = { serverUrl: cloud.url, ownerToken: cloud.ownerToken }
  assert.deepEqual((await shop.asOwner('syncV201', 'enrollmentBranches', access)).branches, [
    {
      branchId: business.branchId,
      name: 'Main branch',
      deviceCount: 0,
      activeDeviceCount: 0,
      requiredContractRevision: 1,
    },
  ])
  // Hides the join of node:path within this test; hasToken still uses the path function.
  const join = (peer = shop, branchId: string = business.branchId) =>
    enrol(cloud, peer, { mode: 'fresh_peer', branchId })
  await refuses(join(shop, 'x'), 'Choose an authorized branch before joining as a fresh peer')
  await refuses(join(shop, closed), /not active or is not authorized/)
  assert.partialDeepStrictEqual(await join(), { enrolled: true, pending: 0, notShared: 0 })
  assert.deepEqual((await cloudFor(shop)).business, business)
  await refuses(join(), /\(this installation is already connected\)/)

  const busy = await openShop()
  const addCustomer = () => busy.sql("INSERT INTO customers (name, created_by) VALUES ('Jean', 1)")
  // The customer appears during the second request, after the first check for business facts has
  // passed. The check must therefore be repeated before the identity is taken over, and the token
  // already issued is revoked.
  cloud.failNext('/bootstrap', faults.meanwhile(addCustomer))
  await refuses(join(busy), /allowed only before business facts exist \(customers, v2_sync_outbox\)/)
  assert.deepEqual([hasToken(busy), [...cloud.devices.values()].at(-1)?.revoked], [false, true])
  // Now the customer is there from the start, so the earlier check refuses, in its own wording.
  await refuses(join(busy), /only available before business facts exist \(customers, v2_sync_outbox\)/)
})

test('the owner decides what leaves, and what is held back goes once it is shared', async () => {
  const shop = await openShop()
  const share = (expectedRevision: number, ...domains: string[]) =>
    shop.asOwner('syncV201', 'updateCloudSharing', {
      enabled: true,
      domains: sharedDomains(...domains),
      expectedRevision,
    })
  await refuses(share(1), 'Connect this business before editing Cloud sharing')
  const { cloud, desktop } = await connect(shop)
  // The policy is saved as revision 2 although publishing the staff failed; that failure comes
  // back only as a warning.
  assert.partialDeepStrictEqual(await share(1, 'sales'), {
    revision: 2,
    setupWarning: 'Staff publication failed (404): not_found',
  })
  // Revision 1 is out of date by now. The refused save must not reach the audit log, which holds
  // one row below.
  await refuses(share(1), 'Cloud sharing save failed: sharing_revision_conflict')
  assert.deepEqual(shop.sql("SELECT details FROM audit_logs WHERE action = 'CLOUD_SHARING_POLICY_UPDATED'"), [
    { details: '{"revision":2,"enabled":true}' },
  ])
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', pending: 0, notShared: 10 })
  assert.deepEqual([cloud.journal.map((event) => event.event_type), cloud.seeded.size], [['bootstrap.empty'], 1])

  // A policy that the desktop finds invalid must not replace the one it holds, so revision 2 stays
  // and 9 is not adopted.
  cloud.failNext('/cloud-sharing', faults.answer(200, { enabled: true, revision: 9, domains: { sales: true } }))
  assert.partialDeepStrictEqual(await desktop.sync(), {
    lastError: 'ORV-CN-SHARING-POLICY-INVALID',
    cloudSharing: { revision: 2 },
  })
  await share(2)
  // Sharing ends just as the push reaches the server. The desktop must take this as a change of
  // policy: it neither pauses its access nor quarantines the events, and the ten stay held back.
  cloud.failNext('/sync/push', { before: () => (cloud.sharing.enabled = false) })
  assert.partialDeepStrictEqual(await desktop.sync(), { authPaused: false, quarantined: 0, notShared: 10 })
  cloud.sharing.enabled = true
  // The cursor adds up: bootstrap.empty was the first event in the journal, and the ten held back
  // make it 11.
  assert.partialDeepStrictEqual(await desktop.sync(), { status: 'up_to_date', notShared: 0, cursor: '11' })
})
