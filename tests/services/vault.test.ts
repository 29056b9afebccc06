/*
 * Runs a shop against a test vault server and checks which backups leave, which are refused and
 * what a restore brings back. A test starts the vault, opens a shop with its certificate, then
 * gives the shop a place to send to, either by an enrolment file or through the connected mode
 * that connect() imitates. A backup needs that place enabled and a recovery key that has been
 * exported, so the order of these calls matters. Time comes from openShop and shop.at, which makes
 * intervals and stored times exact.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { protectedStorage } from '../../src/platform/secrets.ts'
import { pack } from '../../src/services/backups/container.ts'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'
import { enrollInVault, exportRecoveryKey, importRecord, sha256, startVault, vaultToken } from '../support/vault.ts'

const morning = new Date('2026-05-04T08:00:00Z')
const later = (minutes: number) => new Date(morning.getTime() + minutes * 60_000)
const status = (shop: TestShop) => shop.asOwner('continuity', 'status')
const backupNow = (shop: TestShop) => shop.asOwner('continuity', 'backupNow')
const leftovers = (shop: TestShop) => readdirSync(shop.folder).filter((name) => name.includes('.tmp-'))
const entries = (shop: TestShop, like: string) =>
  shop.sql('SELECT action, user_id AS user FROM audit_logs WHERE action LIKE ? ORDER BY id', like)
const exportFirst = /Export the recovery key to separate media/

/**
 * The vault has to start first, because the shop is opened with its certificate. The hook stops
 * the shop even when an assertion throws midway.
 */
async function shopAndVault(t: TestContext) {
  const vault = await startVault()
  const shop = await openShop({ now: morning, trust: vault.cert })
  t.after(() => shop.stop())
  return { shop, vault }
}

/** What an enrolment in the connected mode leaves behind. */
function connect(shop: TestShop, serverUrl: string): void {
  // The key of this test computer's keyring.
  const keyring = { getPassword: () => hash('sha256', shop.folder, 'base64'), setPassword() {} }
  // The sealing key is derived from the folder path, so repeated calls for one shop use the same
  // key. A second call replaces the file.
  writeFileSync(join(shop.folder, 'v2-sync-device-token.bin'), protectedStorage(() => keyring).seal(vaultToken))
  // This is only an UPDATE: the enrolment row must exist already, or the address would be dropped
  // without an error.
  shop.sql('UPDATE v2_sync_enrollment SET server_url = ?', serverUrl)
}

test('nothing leaves under a key that exists on this computer alone', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  await refuses(backupNow(shop), 'Business Continuity is not enabled')
  await enrollInVault(shop, vault.url)
  await refuses(backupNow(shop), exportFirst)
  const path = await exportRecoveryKey(shop)
  const file = JSON.parse(readFileSync(path, 'utf8'))
  assert.deepEqual(Object.keys(file), ['format', 'version', 'vaultId', 'storeId', 'key', 'fingerprint', 'createdAt'])
  // The mask drops the file type bits. 0o600 lets only the file's owner read and write it; Windows
  // has no such permission bits, so the check is skipped there.
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600)
  await backupNow(shop)
  for (const group of ['continuity', 'online'])
    assert.ok(!('recoveryKeyLost' in (await shop.asOwner(group, 'status'))), 'it is told only where it is true')

  // Deleting the secrets file plays a computer that has lost its key. The next enrolment makes a
  // new one, while the exported file still holds the old.
  rmSync(join(shop.folder, 'continuity-secrets.bin'))
  assert.equal((await status(shop)).recoveryKeyExportedAt, '')
  await enrollInVault(shop, vault.url)
  shop.platform.chooseFile()
  assert.deepEqual(await shop.asOwner('continuity', 'exportRecoveryKey'), { canceled: true })
  // This is the path of the earlier export. Writing the new key over it would destroy the old one,
  // which the backup made above was sealed with.
  shop.platform.chooseFile(path)
  await refuses(shop.asOwner('continuity', 'exportRecoveryKey'), /^This file holds another recovery key/)
  const lost = await status(shop)
  assert.deepEqual([lost.recoveryKeyReady, lost.recoveryKeyExportedAt], [true, ''])
  await refuses(backupNow(shop), /Import the recovery key file that was exported earlier/)
  // A first enrolment of an old business is silent about it too.
  shop.sql("UPDATE cloud_continuity SET store_id = ''")
  await enrollInVault(shop, vault.url)
  assert.equal((await status(shop)).recoveryKeyLost, true)

  // Each change spoils a file that is otherwise good, so the message points to one check. In the
  // last, vaultId is blank and the foreign storeId is enough for a refusal.
  const wrongFiles = [
    [{ format: 'other' }, 'Invalid Orvanta recovery key file'],
    [{ key: file.key.slice(2) }, 'Recovery key is invalid'],
    [{ fingerprint: 'x' }, 'Recovery key fingerprint is invalid'],
    [{ vaultId: '', storeId: 'store_2' }, 'Recovery key belongs to a different Orvanta continuity vault'],
  ] as const
  for (const [change, message] of wrongFiles)
    await refuses(importRecord(shop, 'importRecoveryKey', { ...file, ...change }), message)
  assert.equal((await status(shop)).recoveryKeyFingerprint, lost.recoveryKeyFingerprint)
  shop.at(later(60))
  // The first 12 characters of the fingerprint are enough in the file, and the status then gives
  // it in full. The clock stands at 09:00, yet the export time reads 08:00: importing does not
  // count as a new export.
  const back = await importRecord(shop, 'importRecoveryKey', { ...file, fingerprint: file.fingerprint.slice(0, 12) })
  assert.equal(back.status.recoveryKeyFingerprint, file.fingerprint)
  assert.equal(back.status.recoveryKeyExportedAt, '2026-05-04 08:00:00')
  await backupNow(shop)

  shop.platform.protectSecrets(false)
  await shop.restart()
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  await refuses(shop.call('continuity', 'exportRecoveryKey', token), /secrets cannot be stored safely/)
})

test('an enrolment keeps vault and key, unless it is into another store', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  const wrongFiles = [
    [{ version: 2 }, 'Invalid Orvanta Cloud enrollment file'],
    [{ endpoint: 'ftp://vault.invalid' }, 'Tessaran URL must use http or https'],
    [{ endpoint: 'http://vault.invalid' }, /must use https/],
    [{ deviceToken: ' ' }, 'Enrollment file is incomplete'],
  ] as const
  for (const [change, message] of wrongFiles) await refuses(enrollInVault(shop, vault.url, change), message)
  await exportRecoveryKey(shop)
  const before = await status(shop)
  // The address goes in with a slash at its end and comes back without it. The last two values
  // tell whether the key is unchanged and whether it counts as exported.
  const enroll = async (fields: object) => {
    const after = await enrollInVault(shop, `${vault.url}/`, fields)
    const sameKey = after.recoveryKeyFingerprint === before.recoveryKeyFingerprint
    return [after.endpoint, after.vaultId, sameKey, after.recoveryKeyExportedAt !== '']
  }
  // The first enrolment keeps the key but forgets the export made before it, hence the final
  // false. After another export, enrolling again keeps that mark as well.
  assert.deepEqual(await enroll({ version: '1' }), [vault.url, before.vaultId, true, false])
  assert.equal(String(vault.calls[0]?.body), '{"appVersion":"2.4.0","installationId":"till_1"}')
  await exportRecoveryKey(shop)
  assert.deepEqual(await enroll({}), [vault.url, before.vaultId, true, true])
  // The enrolment goes through with the server stopped, so it does not depend on an answer.
  // Another store brings a new key, not yet exported.
  await vault.stop()
  assert.deepEqual(await enroll({ storeId: 'store_2' }), [vault.url, 'store_2', false, false])
})

test('an owner younger than the backup restores it, and the enrolment stays as it is now', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  await enrollInVault(shop, vault.url)
  const { key } = JSON.parse(readFileSync(await exportRecoveryKey(shop), 'utf8'))
  const { id: backupId } = (await backupNow(shop)).backup
  assert.equal((await shop.asOwner('continuity', 'listBackups')).backups[0].id, backupId)
  // Set after the backup was made, so the copy cannot contain it. Finding 7, rounded up from 6.5,
  // after the restore proves that the present settings were kept.
  await shop.asOwner('continuity', 'setPolicy', { enabled: true, intervalHours: 6.5 })
  // The backup does not know this owner, which is why the restore's audit row has no user.
  const newOwner = await shop.staff('owner', 'eric')
  const restore = (backupId: string) => shop.call('continuity', 'restore', newOwner, { backupId, password })

  // Capital letters fail the check of the form. 'backup_ab' passes it and is refused only because
  // no such copy exists.
  await refuses(restore('backup_AB'), 'Invalid backup selection')
  await refuses(restore('backup_ab'), 'backup_not_found')
  const calls = vault.calls.length
  const secondWindow = new DatabaseSync(join(shop.folder, 'quillmart.db'))
  // SQLite puts off reading the file until a statement runs, so the SELECT makes this connection a
  // real user of the database.
  secondWindow.exec('SELECT 1 FROM users')
  await refuses(restore(backupId), /^Another program is using the business database/)
  secondWindow.close()
  assert.equal(vault.calls.length, calls, 'nothing is downloaded in vain')
  const [stored] = vault.backups
  assert.ok(stored)
  const { bytes } = stored
  stored.bytes = bytes.subarray(1)
  await refuses(restore(backupId), 'Downloaded backup checksum failed')
  stored.bytes = bytes
  const { path } = await shop.asOwner('backup', 'create')
  // Key and checksum are right in this copy, so only the position can fail: the container says '5'
  // while the snapshot inside stands at '0'.
  const facts = { appVersion: '2.4.0', vaultId: 'store_1', checkpointPosition: '5', dataEpoch: 1 }
  const { cipherSha256 } = await pack(path, `${path}.sealed`, Buffer.from(key, 'base64url'), facts)
  vault.backups.push({ id: 'backup_5', bytes: readFileSync(`${path}.sealed`), metadata: { cipherSha256 } })
  await refuses(restore('backup_5'), 'Backup checkpoint does not match the protected SQLite snapshot')

  const restored = await restore(` ${backupId} `)
  assert.deepEqual([restored.sourceCreatedAt, restored.checkpointPosition], [morning.toISOString(), '0'])
  await refuses(status(shop), /Session expired/)
  assert.deepEqual(entries(shop, 'CONTINUITY_RESTORE%'), [{ action: 'CONTINUITY_RESTORE_COMPLETED', user: null }])
  assert.deepEqual(shop.sql('SELECT auto_backup, interval_hours, last_success_at FROM cloud_continuity'), [
    { auto_backup: 0, interval_hours: 7, last_success_at: '2026-05-04 08:00:00' },
  ])
  assert.deepEqual(leftovers(shop), [])
})

test('a connected desktop uses the connected vault', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  connect(shop, 'http://vault.invalid')
  assert.equal((await status(shop)).connectedProvider, 'none')
  connect(shop, `${vault.url}/`)
  await exportRecoveryKey(shop)
  await refuses(backupNow(shop), 'Business Continuity is not enabled')
  await shop.asOwner('continuity', 'setPolicy', { enabled: true })
  shop.sql("UPDATE v2_sync_cursor SET cursor = '12a'")
  await refuses(backupNow(shop), 'Snapshot contains an invalid V2 recovery checkpoint')
  // The position is text: '12a' is refused, and the leading zeros here must reach the metadata
  // unchanged.
  shop.sql("UPDATE v2_sync_cursor SET cursor = '000123'")
  const answer = await backupNow(shop)
  const [stored] = vault.backups
  assert.ok(stored)
  const { id, bytes, metadata } = stored
  assert.deepEqual(answer, { provider: 'velkor-v2', backup: { backup_id: id } })
  assert.deepEqual(metadata, {
    data_epoch: 1,
    checkpoint_position: '000123',
    app_version: '2.4.0',
    schema_version: 2,
    protocol_version: 2,
    domain_contract_revision: 4,
    backup_format_version: 2,
    cipher_sha256: sha256(bytes),
    size_bytes: bytes.length,
    created_at: morning.toISOString(),
  })
  const { backups, retentionCount } = await shop.asOwner('continuity', 'listBackups')
  assert.deepEqual([backups[0].id, backups[0].sizeBytes, retentionCount], [id, bytes.length, 100])

  // A failure whose body is not JSON is told by its status code, a 200 with a web page counts as
  // unreadable, and a JSON error passes on its own code.
  const refusals = [
    [{ status: 503, body: Buffer.from('Busy') }, 'Velkor V2 request failed (503)'],
    [{ status: 200, body: Buffer.from('<h1>Buy more data</h1>') }, 'Velkor V2 gave an answer that could not be read'],
    [{ status: 413, body: { error: 'too_large' } }, 'too_large'],
  ] as const
  for (const [refusal, message] of refusals) {
    vault.refusal = refusal
    await refuses(backupNow(shop), message)
    assert.equal((await status(shop)).lastError, message)
  }
  // The three refusals and the bad cursor make four. The attempt made before the policy was
  // enabled left no entry.
  assert.equal(entries(shop, 'V2_CONTINUITY_BACKUP_FAILED').length, 4)
  vault.refusal = undefined

  const restore = (backupId: string) => shop.asOwner('continuity', 'restore', { backupId, password })
  await refuses(restore('backup_ab'), 'Invalid V2 backup selection')
  await restore(id)
  assert.deepEqual(entries(shop, '%RESTORE%'), [
    { action: 'CONTINUITY_RESTORE_COMPLETED', user: 1 },
    { action: 'V2_CONTINUITY_RESTORE_COMPLETED', user: 1 },
  ])
  assert.deepEqual(leftovers(shop), [])
})

test('the scheduler uploads when the interval has passed, and makes no copy for a server that is away', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  await enrollInVault(shop, vault.url)
  await exportRecoveryKey(shop)
  const check = async (minutes: number) => {
    shop.at(later(minutes))
    await shop.runJob('continuity')
    return vault.backups.length
  }
  // One minute short of 24 hours adds no copy; at 24 hours exactly the second one goes up.
  assert.deepEqual([await check(0), await check(24 * 60 - 1), await check(24 * 60)], [1, 1, 2])

  vault.refusal = { status: 413, body: { error: 'too_large' } }
  const tried: number[] = []
  // The last success was at 24 hours, so a copy is due at 48. Four tries follow at steps of 30
  // minutes, then the run at 120 is passed over and the one at 150 tries again.
  for (let minute = 0; minute <= 150; minute += 30) {
    const before = vault.calls.length
    await check(48 * 60 + minute)
    if (vault.calls.length > before) tried.push(minute)
  }
  assert.deepEqual(tried, [0, 30, 60, 90, 150], 'each try sends the whole business')

  await vault.stop()
  // A copy would fail for this.
  shop.sql("UPDATE v2_sync_cursor SET cursor = '12a'")
  const lastError = () => shop.sql('SELECT last_error FROM cloud_continuity')[0].last_error
  // Had a copy been made first, the bad cursor would have given the error. ECONNREFUSED shows that
  // the server is contacted before the copying.
  await check(72 * 60)
  assert.match(lastError(), /ECONNREFUSED/)
  shop.sql("UPDATE cloud_continuity SET endpoint = 'http://localhost:1'")
  await check(73 * 60)
  assert.equal(lastError(), null)
})

test('the dashboard counts on a vault that takes copies, and tells when none has left for long', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  // Folds two fields into one value: the day since which no copy has left, or else whether backup
  // is on. Each call logs in afresh, as the clock jumps by days in between.
  const badge = async () => {
    const { token } = await shop.call('auth', 'login', { username: 'owner', password })
    const { isBackupOn, noVaultBackupSince } = await shop.call('dashboard', 'get', token)
    return noVaultBackupSince ?? isBackupOn
  }
  await enrollInVault(shop, vault.url)
  assert.equal(await badge(), false, 'the key exists on this computer alone')
  await exportRecoveryKey(shop)
  assert.equal(await badge(), true)
  const days = 24 * 60
  shop.at(later(4 * days))
  assert.equal(await badge(), '2026-05-04', 'none has ever left')

  shop.sql("UPDATE cloud_continuity SET endpoint = ''")
  assert.equal(await badge(), false)
  connect(shop, vault.url)
  await shop.runJob('continuity')
  // The job ran on day 4, 8 May. This is one minute short of four days after it; the full four
  // days bring the warning.
  shop.at(later(8 * days - 1))
  assert.equal(await badge(), true)
  shop.at(later(8 * days))
  assert.equal(await badge(), '2026-05-08')
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  await shop.call('syncV201', 'forgetLocal', token)
  assert.equal(await badge(), false, 'no server is left to send to')
})

test('an upload that outlives a reset leaves no trace in the new business', async (t) => {
  const { shop, vault } = await shopAndVault(t)
  await enrollInVault(shop, vault.url)
  await exportRecoveryKey(shop)
  vault.beforeAnswer = () => shop.asOwner('settings', 'resetBusiness', { password, confirmation: 'RESET BUSINESS' })
  // The reset ran while the upload waited for its answer. The caller still gets the backup id, but
  // neither a success time nor an audit row may reach the new business; '%' matches any action, so
  // the log must be empty.
  assert.ok((await backupNow(shop)).backup.id)
  assert.deepEqual(shop.sql('SELECT last_success_at, last_error FROM cloud_continuity'), [
    { last_success_at: null, last_error: 'Business reset; configure continuity again' },
  ])
  assert.deepEqual(entries(shop, '%'), [])
})
