/*
 * Connects shops to a test cloud by account sign-in or by enrolment, and looks at what a success
 * or a failure leaves on both sides. A fault is planted with `cloud.failNext` for one path before
 * the call that is to meet it; afterwards the tests read the cloud's recorded calls, its open
 * tokens and the desktop's status. The tests share no shop or cloud, and each stops its own as its
 * last step.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { openShop, refuses } from '../support/business.ts'
import { asDesktop, cloudFor, connect, enrol, enrolByAccount } from '../support/cloud/desktops.ts'
import type { Fault } from '../support/cloud/faults.ts'
import { openSharedShop, signInAt } from '../support/cloud/sharedShop.ts'
import { faults, type TestCloud } from '../support/cloud.ts'
import { assignTax, openQuotingFirm } from '../support/quotations.ts'

/** The calls since the last look, by the last word of their path. */
const stepsAt = (cloud: TestCloud) => cloud.calls.splice(0).map(({ path }) => path.split('/').at(-1))

test('an account that must not connect this business leaves no session, no device and no token behind', async () => {
  const shop = await openShop()
  const cloud = await cloudFor(shop)
  // The change is made to the answer of a sign-in that has succeeded. By then the cloud has given
  // out a token, which is why these cases must end with a logout.
  const signIn = (changes: object): [string, Fault] => [
    '/account-auth/login',
    { after: (body) => Object.assign(body.business, changes) },
  ]
  // The steps show how far connecting got and what was undone. After a successful login there is
  // always a logout, and once the device is registered a revoke comes before it, because that call
  // still needs the session. A blank email is refused without a call.
  const cases: [message: RegExp, steps: string, input: object, fault?: [string, Fault]][] = [
    [/email and password are required/, '', { email: '  ' }],
    [/^Invalid Orvanta account email or password$/, 'login', { password: 'guess' }],
    [/sign-in failed \(403\): locked/, 'login', {}, ['/account-auth/login', faults.answer(403, { error: 'locked' })]],
    [/belongs to a different business/, 'login logout', {}, signIn({ business_id: randomUUID() })],
    [/belongs to a different business/, 'login logout', {}, signIn({ data_epoch: 7 })],
    [
      /not authorized for this Orvanta account/,
      'login branches logout',
      { mode: 'fresh_peer', branchId: randomUUID() },
    ],
    [
      /does not match the authenticated Orvanta account/,
      'login devices revoke logout',
      {},
      ['/account-auth/devices', { after: (body) => Object.assign(body, { data_epoch: 7 }) }],
    ],
    [
      /compatible Orvanta contract \(revision 13\)/,
      'login devices bootstrap revoke logout',
      {},
      ['/bootstrap', { after: (body) => Object.assign(body, { required_contract_revision: 13 }) }],
    ],
    // The page knows an unreachable cloud by such a word.
    [/network/i, 'login devices bootstrap revoke logout', {}, ['/bootstrap', faults.noConnection]],
  ]
  for (const [message, steps, input, fault] of cases) {
    if (fault) cloud.failNext(...fault)
    await refuses(enrolByAccount(cloud, shop, input), message)
    assert.equal(stepsAt(cloud).join(' '), steps, String(message))
    // The count includes the token of a login that went well before a later step failed.
    assert.equal(cloud.account.tokens.size, 0)
    assert.equal((await shop.asOwner('syncV201', 'status')).enrolled, false)
  }
  // An epoch of 1.5 is no whole number, so the answer is refused as malformed. The 7 above was
  // well formed and merely belonged to something else.
  cloud.failNext(...signIn({ data_epoch: 1.5 }))
  await refuses(enrolByAccount(cloud, shop), 'Orvanta account sign-in response is incomplete')
  await Promise.all([shop.stop(), cloud.stop()])
})

test('the account enrols the business and a fresh peer, and each sees the devices', async () => {
  const [shop, peer] = await Promise.all([openShop(), openShop()])
  const cloud = await cloudFor(shop)
  const { businessId, branchId } = cloud.business
  const { password } = cloud.account
  // Spaces around the email and capitals in it must not matter.
  const account = { serverUrl: cloud.url, email: ' Aline@Example.com ', password }
  await refuses(shop.asOwner('syncV201', 'devices'), /^Connect this device/)
  const offered = await shop.asOwner('syncV201', 'accountBranches', account)
  assert.deepEqual([offered.businessCode, offered.branches[0].branchId], ['ZELQ-7K4M', branchId])

  assert.equal((await enrolByAccount(cloud, shop, account)).enrolled, true)
  await enrolByAccount(cloud, peer, { mode: 'fresh_peer', branchId, name: 'Back office' })
  // The search goes through the bytes of all recorded calls, so the password would be found in
  // other places than the login too. The two sign-ins from the shop name its business; the fresh
  // peer has none to name yet, hence the undefined.
  const withPassword = cloud.calls.filter(({ bytes }) => bytes.includes(password))
  assert.deepEqual(
    withPassword.map(({ path, body }) => [path, body.business_id]),
    [businessId, businessId, undefined].map((named) => ['/account-auth/login', named]),
  )
  assert.equal(cloud.account.tokens.size, 0)
  assert.equal((await asDesktop(peer).sync()).lastError, null)
  // The list is read from the peer, so the peer is the current device and the shop's laptop is
  // not.
  const devices: { name: string; current: boolean }[] = await peer.asOwner('syncV201', 'devices')
  assert.deepEqual(
    devices.map(({ name, current }) => `${name} ${current}`),
    ['Shop Laptop false', 'Back office true'],
  )
  await Promise.all([shop.stop(), peer.stop(), cloud.stop()])
})

test('a business with tax groups, which could not sell connected, is told so before anything is sent', async () => {
  const { shop } = await openQuotingFirm()
  const cloud = await cloudFor(shop)
  await assignTax(shop)
  for (const connecting of [enrol, enrolByAccount]) await refuses(connecting(cloud, shop), /tax groups/)
  assert.deepEqual(stepsAt(cloud), [])

  // Taking the assignments away is enough to connect; the tax group itself may stay.
  shop.sql('DELETE FROM v24_tax_assignments')
  await enrol(cloud, shop)
  // Having been connected before gives no exemption: after forgetting the cloud, a business with
  // an assigned group is refused again.
  await shop.asOwner('syncV201', 'forgetLocal')
  await assignTax(shop, 1)
  await refuses(enrol(cloud, shop), /tax groups/)

  // Where the staff are the cloud's the desktop must come back: there it is the group that is refused.
  const shared = await openSharedShop()
  await shared.desktop.asOwner('syncV201', 'forgetLocal')
  await refuses(assignTax(shared.desktop), /^Tax groups cannot be used/)
  await enrol(shared.cloud, shared.desktop)
  // The sale proves that the desktop works again after coming back, beyond merely being enrolled.
  await shared.sellSoda(await signInAt(shared.desktop, 'till'))
  await Promise.all([shop.stop(), cloud.stop(), shared.stop()])
})

test('the directory makes do with little, and a refused token pauses the device', async () => {
  const { cloud, desktop } = await connect(await openShop())
  // The answer is planted for the very next request to the directory, so the call must follow at
  // once.
  const listed = (status: number, body: object) => {
    cloud.failNext('/sync/devices', faults.answer(status, body))
    return desktop.asOwner('syncV201', 'devices')
  }
  // Entries that are null or have no branch are dropped, which leaves only 'b'. Its missing name
  // and status get defaults, and its empty version becomes null.
  const sparse = await listed(200, {
    devices: [{ device_id: 'a' }, null, { device_id: 'b', branch_id: 'c', app_version: '' }],
  })
  assert.partialDeepStrictEqual(sparse, [
    { deviceId: 'b', name: 'Quillmart device', status: 'offline', appVersion: null },
  ])
  assert.equal(sparse.length, 1)
  // A server error says nothing about the device's rights, so work goes on. Only the 403 pauses
  // it, and the pause stays in the status afterwards.
  await refuses(listed(500, {}), 'Device directory failed (500): request_failed')
  assert.equal((await desktop.status()).authPaused, false)
  await refuses(listed(403, {}), 'AUTH_PAUSED')
  assert.equal((await desktop.status()).authPaused, true)
  await Promise.all([desktop.stop(), cloud.stop()])
})
