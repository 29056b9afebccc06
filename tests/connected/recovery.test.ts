/*
 * Gives up a computer, has the test cloud approve its recovery, and brings the shop back on a new
 * installation. The usual order is backup, approval, import of the key, claim; where a claim stops
 * short, resume goes on from the recorded stage, "claimed" before the restore and "restored" after
 * it. The backup brings the books as they were when it was made, and syncing adds what the cloud
 * has received since. The tests differ in where that path is disturbed and in what the lost
 * computer, or another desktop, did after the backup.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { copyFileSync, globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openShop, password, refuses } from '../support/business.ts'
import { addProduct, openBranches, stockAt } from '../support/cloud/branches.ts'
import { asDesktop, connect, joinCloud, settle } from '../support/cloud/desktops.ts'
import type { Json } from '../support/cloud/model.ts'
import { approveRecovery } from '../support/cloud/recovery.ts'
import { joinSharedShop, openEnrolledShop, openSharedShop, signInAt } from '../support/cloud/sharedShop.ts'
import { faults, type TestCloud } from '../support/cloud.ts'
import { temporaryFolder } from '../support/folder.ts'
import { rowsOf } from '../support/purchases.ts'
import { openTradingShop } from '../support/tenders.ts'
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
    // The password is that of the new installation's owner, since the lost shop's books aren't
    // there yet. The input is spread last, so a case can replace any one of the fields.
    claim: (claimToken: string, input: object = {}) =>
      computer.asOwner('recoveryV24', 'claim', { serverUrl: cloud.url, claimToken, password, ...input }),
    resume: () => computer.asOwner('recoveryV24', 'resume', { password }),
    // Gives undefined when no recovery is under way, because the status then says no more than
    // that it isn't active.
    stage: async () => (await computer.asOwner('recoveryV24', 'status')).stage,
    fileNamed: (name: string) => join(computer.folder, globSync(`**/${name}`, { cwd: computer.folder })[0] ?? ''),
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
  // The backup is made after the second sale and before any sync, so it holds 24 - 2 - 1 = 21 Soda
  // and one sale that the cloud doesn't know.
  const keyFile = await backUpToVault(lost)
  await lost.stop()
  return {
    cloud,
    // A function and not a value, because a claim that reaches the cloud uses up its grant. Each
    // further claim needs a new approval.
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
  const nadia = { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password }
  await lost.asOwner('users', 'create', nadia)
  // The order matters from here on. The expense and Nadia are in the backup, while the sale of 2
  // and the new password come after it and can reach the new computer only through the cloud.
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
  // The lost computer still has its books, and a claim must not overwrite them, so it is refused
  // there.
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
  // The backup holds 24 Soda. The 22 show that the claim has also fetched the later sale from the
  // cloud.
  assert.deepEqual([stockAt(computer), approved.completed], [{ Soda: 22 }, true])
  assert.deepEqual(rowsOf(computer, 'SELECT local_device_id FROM mobile_sync_state'), [[replacementId]])
  // The session belonged to the books that were replaced and ends with them.
  await refuses(computer.call('recoveryV24', 'status', computer.owner), /^Session expired/)
  // The backup brings the old passwords along, but nobody may use them. Until the cloud's staff
  // package arrives, even the owner is kept out.
  for (const username of ['owner', 'till'])
    await refuses(signInAt(computer, username), /^Shared staff marker is missing/)

  // The server releases the package. Another desktop has published its own Nadia meanwhile.
  const [[ownerId, owner] = []] = cloud.staff.members
  const staff_id = randomUUID()
  cloud.staff.members.set(staff_id, { ...owner, staff_id, username: 'nadia' })
  cloud.staff.passwords.set(staff_id, cloud.staff.passwords.get(ownerId ?? '') ?? assert.fail())
  cloud.staff.packages.set(replacementId, {})
  await computer.runJob('sync')
  // The password from the backup is refused and the one set after it is accepted, so the cloud's
  // package has decided and not the restored books.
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
  // The next theft finds a backup of the replacement, under the same key.
  await computer.asOwner('continuity', 'backupNow')
  const [{ logged }] = computer.sql('SELECT group_concat(details) AS logged FROM audit_logs')
  assert.ok(!logged.includes(cloud.devices.get(replacementId)?.token))
})

test('no grant is spent where the recovery could not go on, and no odd answer is kept', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  const { grant } = approve()
  // Each of these must fail on the computer itself, which is why one grant serves them all. The 39
  // characters are padded to 41, so the length has to be taken after trimming. "10.example.com"
  // begins like a private address but is a public kind of name, so plain HTTP to it is refused.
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
  // Proves that the grant was spared: the cloud was not asked to claim anything.
  assert.ok(cloud.calls.every(({ path }) => path !== '/recovery/claim'))

  await refuses(computer.claim('x'.repeat(40)), 'recovery_grant_invalid')
  // These claims do reach the cloud, so each needs a new grant. "1e3" would pass as the number
  // 1000 in a loose conversion, but isn't written in plain digits.
  for (const odd of [{ data_epoch: 0 }, { backup_download_path: '/api/v2/elsewhere' }, { resume_after: '1e3' }]) {
    cloud.failNext('/recovery/claim', { after: (answer: Json) => Object.assign(answer, odd) })
    await refuses(computer.claim(approve().grant), 'Recovery claim response is incomplete')
  }
  // Had one of the odd answers been kept, there would be a session to resume.
  await refuses(computer.resume(), 'No pending Orvanta recovery session was found')
})

test('a backup that is not the approved one is taken back', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  await computer.importKey()
  // Both answers are accepted as a claim and fail only when the restored books are to take on the
  // new identity. By then the backup is in place and has to be removed again.
  const oddities: [odd: object, refusal: string][] = [
    [{ data_epoch: 2 }, 'Recovered backup identity does not match the approved recovery case'],
    [{ device_id: 'no id' }, 'Replacement device identity is invalid'],
  ]
  for (const [odd, refusal] of oddities) {
    cloud.failNext('/recovery/claim', { after: (answer: Json) => Object.assign(answer, odd) })
    await refuses(computer.claim(approve().grant), refusal)
    // The computer has its own books, name and device id back, while the session stays at
    // "claimed". A further claim is allowed from there, as the second round shows.
    assert.deepEqual([computer.shopName(), await computer.stage()], ['Stand-in', 'claimed'])
    assert.partialDeepStrictEqual(await computer.status(), { enrolled: false, deviceId: computer.deviceId })
  }
  // The entries are in the computer's own books, so they were written after these had been put
  // back, one for each round.
  assert.equal(computer.sql("SELECT 1 FROM audit_logs WHERE action LIKE '%ADOPTION_ROLLED_BACK'").length, 2)
})

test('a recovery goes on from wherever it was interrupted, and sends what the lost computer had not', async (context) => {
  const { cloud, approve, computer } = await loseShop(context)
  const approved = approve()
  const downloads = () => cloud.calls.filter(({ path }) => path.endsWith('/download')).length
  // Calls resume while the claim is waiting for the cloud's answer. A second recovery beside it
  // would work on the same files, so it is turned away.
  cloud.failNext(
    '/recovery/claim',
    faults.meanwhile(() => refuses(computer.resume(), /^A recovery is already running/)),
  )
  // The key hasn't been imported, so the backup can't be opened. The grant is used up by now, and
  // the session has to be kept or the recovery could not go on.
  await assert.rejects(computer.claim(approved.grant), /key|vault/i)
  assert.deepEqual([computer.shopName(), await computer.stage()], ['Stand-in', 'claimed'])

  const sessionFile = computer.fileNamed('v2-recovery-session.bin')
  // Keeps the session file as it is before the restore, to be put back later.
  const asClaimed = readFileSync(sessionFile)

  await computer.importKey()
  // Taken before resume, because this session belongs to the books that are about to be replaced.
  const { owner } = computer
  // This failure comes after the restore. The old session is already void, and the stage must say
  // "restored", so that the next attempt doesn't start over.
  cloud.failNext('/bootstrap', faults.answer(503))
  await refuses(computer.resume(), 'recovery_http_503')
  await refuses(computer.call('recoveryV24', 'status', owner), /^Session expired/)
  await computer.restart()
  assert.deepEqual([computer.shopName(), await computer.stage()], ['Kigali Corner Shop', 'restored'])

  // As if it had been killed before it could note the restore: there must be no second one.
  writeFileSync(sessionFile, asClaimed)
  // The sale that the lost computer hadn't sent can't go out now, so the recovery isn't complete.
  // databaseReplaced is false although the session file says "claimed": the books in place were
  // recognised.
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
  // 24 - 2 - 1 = 21, so the unsent sale is neither lost nor counted twice. The two downloads
  // belong to the claim without a key and to the first resume; the later ones fetched nothing.
  assert.deepEqual([stockAt(computer), downloads(), await computer.stage()], [{ Soda: 21 }, 2, undefined])
  // One sale was sent by the lost computer and one by its replacement. No event counts as a
  // stranger's: the replacement knows the lost computer's work as its own.
  assert.equal(cloud.journal.filter(({ event_type }) => event_type === 'sale.posted').length, 2)
  assert.deepEqual(rowsOf(computer, 'SELECT COUNT(*) FROM v2_remote_event_provenance'), [[0]])
})

test('a computer that dies with the backup in place, but still under the lost identity, goes on when it starts again', async (context) => {
  const shared = await openSharedShop()
  context.after(shared.stop)
  const { cloud, desktop: lost } = shared
  await settle(lost)
  const computer = await newComputer(context, cloud, await backUpToVault(lost))
  const backup = join(temporaryFolder(), 'backup.db')
  // Writes the whole database into a single file, including what still stands in its write-ahead
  // log, so that copying this file is enough.
  lost.sql('VACUUM INTO ?', backup)
  await shared.sellSoda(await signInAt(lost, 'till'), 2)
  await settle(lost)

  // Without the key the restore begins and fails. The file is put in place by hand, as if it had come that far.
  const approved = approveRecovery(cloud, lost.deviceId)
  await assert.rejects(computer.claim(approved.grant), /key|vault/i)
  // The path has to be asked for while the database is open; the computer is stopped right after.
  const [{ file }] = computer.sql('PRAGMA database_list')
  await computer.stop()
  // These logs belong to the database that is being replaced. If they stayed, SQLite could apply
  // them to the backup.
  for (const log of ['-wal', '-shm']) rmSync(file + log, { force: true })
  copyFileSync(backup, file)
  await computer.restart()

  cloud.staff.packages.set(approved.replacementId ?? '', {})
  await computer.runJob('sync')
  // The key was never imported here, so another restore would fail. Completing without one shows
  // that the backup in place is taken over as it is.
  assert.partialDeepStrictEqual(await computer.resume(), { completed: true, databaseReplaced: false })
  assert.deepEqual(stockAt(computer), { Soda: 22 })
})

test('a replacement whose pull stops at a conflict still fetches its staff, so that the owner can settle it', async (context) => {
  const shared = await openSharedShop()
  context.after(shared.stop)
  const { cloud, desktop: lost } = shared
  await settle(lost)
  const other = await joinSharedShop(shared)
  const soda = { productId: shared.soda, name: 'Soda', category: 'Drinks', costPrice: 300 }
  // Not sent, but in the backup made next. The other desktop then changes the same product to 600
  // from the same version and publishes it, so the replacement's pull must run into a conflict.
  await lost.asOwner('products', 'update', { ...soda, sellingPrice: 550 })
  const computer = await newComputer(context, cloud, await backUpToVault(lost))
  await other.call('products', 'update', await signInAt(other, 'owner'), { ...soda, sellingPrice: 600 })
  await other.runJob('sync')

  await computer.importKey()
  const approved = approveRecovery(cloud, lost.deviceId)
  assert.equal((await computer.claim(approved.grant)).completed, false)
  cloud.staff.packages.set(approved.replacementId ?? '', {})
  // The pull stops at the conflict, yet the same job has to fetch the staff. Without the package
  // the owner couldn't sign in to settle it, and the recovery would be stuck.
  await computer.runJob('sync')
  assert.equal((await computer.status()).lastErrorCode, 'stale_entity_version')
  await computer.asOwner('syncV201', 'resolveMasterConflictUseRemote')
  assert.equal((await computer.resume()).completed, true)
})

test('beside a busier branch, a replacement catches up with its own sales and transfers and with no other', async (context) => {
  const { cloud, a, b, branchB, soda, cola } = await openBranches()
  context.after(() => Promise.all([cloud.stop(), a.stop(), b.stop()]))
  const items = [{ productId: soda, quantity: 10 }]
  const { transferId } = await a.asOwner('transfers', 'create', { destinationBranchId: branchB, items })
  // The backup knows the transfer as created but not yet dispatched. The dispatch and the receipt
  // at the other branch have to come from the cloud.
  const computer = await newComputer(context, cloud, await backUpToVault(a))
  await a.asOwner('transfers', 'dispatch', { transferId })
  await settle(a, b)
  await b.asOwner('transfers', 'linkItem', { transferId, lineNo: 1, productId: cola })
  await b.asOwner('transfers', 'receive', { transferId })
  await b.asOwner('sales', 'complete', { items: [{ productId: cola, quantity: 3 }] })
  await settle(b)

  await computer.importKey()
  assert.equal((await computer.claim(approveRecovery(cloud, a.deviceId).grant)).completed, true)
  // The dispatch of 10 leaves 14 of 24. The other branch's sale of 3 Cola must not appear in this
  // stock, though its receipt of the transfer must show in the status.
  assert.deepEqual(stockAt(computer), { Soda: 14 })
  assert.deepEqual(rowsOf(computer, 'SELECT status FROM v2_stock_transfers'), [['received']])
})

test('a tender that the lost computer changed after its backup stops no other desktop when it is changed again', async (context) => {
  const firm = await openTradingShop()
  const { id: tenderId } = await firm.draft([{ quantity: 1 }])
  const { cloud, desktop: lost } = await connect(firm)
  await settle(lost)
  const other = await joinCloud(cloud)
  context.after(() => Promise.all([cloud.stop(), lost.stop(), other.stop()]))
  const computer = await newComputer(context, cloud, await backUpToVault(lost))
  const line = (quantity: number) => ({ tenderId, productId: firm.paper, quotedUnitPriceMinor: 5500, quantity })
  // Published after the backup, so the other desktop has a newer state of the tender than the
  // books that the replacement starts from.
  await lost.asOwner('tenders', 'saveLine', line(2))
  await settle(lost, other)

  await computer.importKey()
  await computer.claim(approveRecovery(cloud, lost.deviceId).grant)
  // Changes the tender twice, because the second change builds on the first. After each one both
  // desktops must be up to date, so none stops at a conflict.
  for (const quantity of [3, 4]) {
    await computer.asOwner('tenders', 'saveLine', line(quantity))
    for (const { status } of await settle(computer, other)) assert.equal(status, 'up_to_date')
  }
  // The three are the drafted line and the two saved on the replacement. The line of quantity 2
  // from the lost computer isn't among them.
  assert.deepEqual(rowsOf(other, "SELECT json_array_length(payload_json, '$.lines') FROM v2_tender_snapshots"), [[3]])
})
