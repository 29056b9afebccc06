import assert from 'node:assert/strict'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openShop, password, refuses } from '../support/business.ts'
import { addProduct, stockAt } from '../support/cloud/branches.ts'
import { asDesktop, connect, settle } from '../support/cloud/desktops.ts'
import type { Json } from '../support/cloud/model.ts'
import { approveRecovery } from '../support/cloud/recovery.ts'
import { openEnrolledShop, signInAt } from '../support/cloud/sharedShop.ts'
import { faults, type TestCloud } from '../support/cloud.ts'
import { rowsOf } from '../support/purchases.ts'
import { backUpToVault } from '../support/vault.ts'

/** A new installation with an owner of its own. Its clock stands in the middle of a second. */
async function newComputer(context: TestContext, cloud: TestCloud, keyFile: string) {
  const computer = asDesktop(
    await openShop({ now: new Date('2026-03-02T08:00:00.400Z'), setup: { shopName: 'Stand-in' } }),
  )
  context.after(() => computer.stop())
  return Object.assign(computer, {
    importKey() {
      computer.platform.chooseFile(keyFile)
      return computer.asOwner('continuity', 'importRecoveryKey')
    },
    claim: (claimToken: string, input: object = {}) =>
      computer.asOwner('recoveryV24', 'claim', { serverUrl: cloud.url, claimToken, password, ...input }),
    resume: () => computer.asOwner('recoveryV24', 'resume', { password }),
    stage: async () => (await computer.asOwner('recoveryV24', 'status')).stage,
    shopName: (): string => computer.sql('SELECT shop_name FROM business_settings')[0].shop_name,
  })
}

/** A shop with local passwords that has sold 2 of 24 Soda and sent that, but not yet the sale of 1 more in its backup. */
async function loseShop(context: TestContext) {
  const { cloud, desktop: lost } = await connect(await openShop())
  context.after(() => cloud.stop())
  const productId = await addProduct(lost, 'Soda', { openingStock: 24 })
  const sell = (quantity: number) => lost.asOwner('sales', 'complete', { items: [{ productId, quantity }] })
  await sell(2)
  await settle(lost)
  await sell(1)
  const keyFile = await backUpToVault(lost)
  await lost.stop()
  return {
    cloud,
    approve: () => approveRecovery(cloud, lost.deviceId),
    computer: await newComputer(context, cloud, keyFile),
  }
}

test('a managed shop comes back on a new computer with what was sold since its backup, and only today’s passwords', async (context) => {
  const shared = await openEnrolledShop()
  context.after(shared.stop)
  const { cloud, desktop: lost, account, soda, sellSoda } = shared
  cloud.sharing.domains.finance = false
  await lost.sync()
  const expense = { categoryId: 2, amount: 700, paymentMethod: 'momo', expenseDate: '2026-03-02' }
  await lost.asOwner('finance', 'createExpense', expense)
  const keyFile = await backUpToVault(lost)
  await sellSoda(await signInAt(lost, 'till'), 2)
  await settle(lost)
  await lost.asOwner('users', 'resetPassword', {
    userId: shared.userId('till'),
    password: 'a new password',
    email: account.email,
    ownerPassword: account.password,
  })
  const approved = approveRecovery(cloud, lost.deviceId)
  const claim = { serverUrl: cloud.url, claimToken: approved.grant, password }
  await refuses(lost.asOwner('recoveryV24', 'claim', claim), /recovery needs a new workspace/)

  const computer = await newComputer(context, cloud, keyFile)
  await computer.importKey()
  const outcome = await computer.claim(approved.grant)
  const { replacementId = '' } = approved
  assert.partialDeepStrictEqual(outcome, {
    databaseReplaced: true,
    completed: true,
    replacementDeviceId: replacementId,
  })
  assert.deepEqual([stockAt(computer), approved.completed], [{ Soda: 22 }, true])
  assert.deepEqual(rowsOf(computer, 'SELECT local_device_id FROM mobile_sync_state'), [[replacementId]])
  await refuses(computer.call('recoveryV24', 'status', computer.owner), /^Session expired/)
  for (const username of ['owner', 'till'])
    await refuses(signInAt(computer, username), /^Shared staff marker is missing/)

  // The server releases the package.
  cloud.staff.packages.set(replacementId, {})
  await computer.runJob('sync')
  await refuses(signInAt(computer, 'till'), 'Invalid username or password')
  const till = await signInAt(computer, 'till', 'a new password')
  await computer.call('sales', 'complete', till, { items: [{ productId: soda, quantity: 2 }] })
  assert.deepEqual(stockAt(computer), { Soda: 20 })
  assert.partialDeepStrictEqual(await computer.sync(), {
    status: 'up_to_date',
    notShared: 1,
    businessConfiguration: { last_error: null },
  })
  assert.deepEqual(await computer.asOwner('recoveryV24', 'status'), { active: false })
  const [{ logged }] = computer.sql('SELECT group_concat(details) AS logged FROM audit_logs')
  assert.ok(!logged.includes(cloud.devices.get(replacementId)?.token))
})

test('no grant is spent where the recovery could not go on, and no odd answer is kept', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  const { grant } = approve()
  const cases: [input: object, refusal: string][] = [
    [{ password: 'wrong' }, 'Owner password is incorrect'],
    [{ serverUrl: 'cloud' }, 'Orvanta Sync recovery server URL is invalid'],
    [{ serverUrl: 'ftp://127.0.0.1' }, 'Orvanta Sync recovery requires HTTPS'],
    [
      { serverUrl: 'http://10.example.com' },
      'Development HTTP recovery is restricted to loopback/private test endpoints',
    ],
    [{ claimToken: ` ${'x'.repeat(39)} ` }, 'Recovery grant is incomplete'],
  ]
  for (const [input, refusal] of cases) await refuses(computer.claim(grant, input), refusal)
  computer.platform.protectSecrets(false)
  await refuses(computer.claim(grant), /^Windows protected storage is unavailable/)
  computer.platform.protectSecrets(true)
  assert.ok(cloud.calls.every(({ path }) => path !== '/recovery/claim'))

  await refuses(computer.claim('x'.repeat(40)), 'recovery_grant_invalid')
  for (const odd of [{ data_epoch: 0 }, { backup_download_path: '/api/v2/elsewhere' }, { resume_after: '1e3' }]) {
    cloud.failNext('/recovery/claim', { after: (answer: Json) => Object.assign(answer, odd) })
    await refuses(computer.claim(approve().grant), 'Recovery claim response is incomplete')
  }
  await refuses(computer.resume(), 'No pending Orvanta recovery session was found')
})

test('a backup that is not the approved one is taken back', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  await computer.importKey()
  const oddities: [odd: object, refusal: string][] = [
    [{ data_epoch: 2 }, 'Recovered backup identity does not match the approved recovery case'],
    [{ device_id: 'no id' }, 'Replacement device identity is invalid'],
  ]
  for (const [odd, refusal] of oddities) {
    cloud.failNext('/recovery/claim', { after: (answer: Json) => Object.assign(answer, odd) })
    await refuses(computer.claim(approve().grant), refusal)
    assert.deepEqual([computer.shopName(), await computer.stage()], ['Stand-in', 'claimed'])
    assert.partialDeepStrictEqual(await computer.status(), { enrolled: false, deviceId: computer.deviceId })
  }
  assert.equal(computer.sql("SELECT 1 FROM audit_logs WHERE action LIKE '%ADOPTION_ROLLED_BACK'").length, 2)
})

test('a recovery goes on from wherever it was interrupted, and sends what the lost computer had not', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  const approved = approve()
  const downloads = () => cloud.calls.filter(({ path }) => path.endsWith('/download')).length
  cloud.failNext(
    '/recovery/claim',
    faults.meanwhile(() => refuses(computer.resume(), /^A recovery is already running/)),
  )
  await assert.rejects(computer.claim(approved.grant), /key|vault/i)
  assert.deepEqual([computer.shopName(), await computer.stage()], ['Stand-in', 'claimed'])

  const sessionFile = join(computer.folder, globSync('**/v2-recovery-session.bin', { cwd: computer.folder })[0] ?? '')
  const asClaimed = readFileSync(sessionFile)

  await computer.importKey()
  const { owner } = computer
  cloud.failNext('/bootstrap', faults.answer(503))
  await refuses(computer.resume(), 'recovery_http_503')
  await refuses(computer.call('recoveryV24', 'status', owner), /^Session expired/)
  await computer.restart()
  assert.deepEqual([computer.shopName(), await computer.stage()], ['Kigali Corner Shop', 'restored'])

  // As if it had been killed before it could note the restore: there must be no second one.
  writeFileSync(sessionFile, asClaimed)
  cloud.failNext('/sync/push', faults.answer(503))
  const waiting = await computer.resume()
  assert.partialDeepStrictEqual(waiting, {
    completed: false,
    databaseReplaced: false,
    ready: false,
    successAfterRestore: false,
  })
  assert.partialDeepStrictEqual(await computer.resume(), { completed: true, server: { status: 'completed' } })
  await settle(computer)
  assert.deepEqual([stockAt(computer), downloads(), await computer.stage()], [{ Soda: 21 }, 2, undefined])
  assert.equal(cloud.journal.filter(({ event_type }) => event_type === 'sale.posted').length, 2)
  assert.deepEqual(rowsOf(computer, 'SELECT COUNT(*) FROM v2_remote_event_provenance'), [[0]])
})
