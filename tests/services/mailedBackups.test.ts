/*
 * Follows a backup from the shop to a local mail server: what the mail and its attachment hold,
 * when a copy is due, how failed tries are repeated and what the owner is told. Most tests import
 * a known recovery key, switch the backup on, move the shop's clock and run the mailedBackups job
 * by hand. The outcome is read from the pending flag and last error, from the log of tries and
 * from what reached the server. Each shop has a server of its own, so refusals and hooks do not
 * reach other tests.
 */
import assert from 'node:assert/strict'
import { createDecipheriv } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { startApp } from '../support/app.ts'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'
import { provisioningFile, provisionMailer, startMailServer } from '../support/mailServer.ts'
import { importRecord, sha256 } from '../support/vault.ts'

const key = 'BwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwcHBwc'
const vaultId = 'vault_0123456789abcdef0123456789abcdef'
const importKey = (shop: TestShop) =>
  importRecord(shop, 'importRecoveryKey', { format: 'Quillmart-Recovery-Key', key, vaultId })
const state = (shop: TestShop) =>
  shop.sql('SELECT backup_pending AS pending, backup_last_error AS error FROM online_services')[0]
const log = (shop: TestShop) =>
  shop.sql("SELECT reason || ' ' || status AS line FROM offsite_backup_log ORDER BY id").map(({ line }) => line)

async function mailingShop(t: TestContext, custodyEmail = 'keep@Example.com') {
  const server = await startMailServer()
  const shop = await openShop({ now: new Date('2026-05-04T08:00:00Z'), trust: server.cert })
  t.after(() => Promise.all([shop.stop(), server.stop()]))
  await provisionMailer(shop, server, { custodyEmail })
  return { shop, server }
}

test('the mailed file opens with the recovery key and nothing else of ours', async (t) => {
  const { shop, server } = await mailingShop(t)
  // Without a recovery key the try fails and leaves its error in the state. Importing the key
  // clears it again.
  await refuses(shop.asOwner('online', 'backupNow'), /Export the recovery key .* an off-device backup/)
  assert.match(state(shop).error, /^Export the recovery key/)
  await importKey(shop)
  assert.deepEqual(state(shop), { pending: 0, error: null })
  const { sizeBytes } = await shop.asOwner('online', 'backupNow')

  const [mail] = server.mails
  const [attachment] = mail?.attachments ?? []
  assert.ok(mail && attachment)
  // The mailbox gets a tag made of the last 24 characters of the vault id, and the domain is put
  // in lower case. The file name below carries the last 12. Later tests use an address that stays
  // as given.
  assert.equal(mail.envelope.to, 'keep+backup-89abcdef0123456789abcdef@example.com')
  assert.equal(mail.subject, `[ORVANTA-BACKUP] Kigali Corner Shop | ${vaultId} | 2026-05-04T08:00:00.000Z`)
  assert.equal(attachment.filename, 'Orvanta_Kigali-Corner-Shop_456789abcdef_2026-05-04T08-00-00-000Z.orvabackup')
  const blob = Buffer.from(attachment.content as ArrayBuffer)
  const told = `Size: ${sizeBytes} bytes\nCipher SHA-256: ${sha256(blob)}\nRecovery fingerprint: 4bb06f8e4e3a7715d201d573`
  assert.ok(mail.text?.includes(told), mail.text)

  assert.equal(blob.toString('latin1', 0, 8), 'ORVABK1\n')
  const end = 12 + blob.readUInt32BE(8)
  const { iv, tag, authenticatedMetadata, ...clear } = JSON.parse(blob.toString('utf8', 12, end))
  const bytes = (text: string) => Buffer.from(text, 'base64url')
  // The authenticated bytes are the JSON of the remaining header members, in the same order.
  // Changing a clear member would make the two differ.
  assert.equal(String(bytes(authenticatedMetadata)), JSON.stringify(clear))
  const decipher = createDecipheriv('aes-256-gcm', bytes(key), bytes(iv))
  // The additional data has to be set before any ciphertext is fed in. final() throws if the tag
  // does not fit.
  decipher.setAuthTag(bytes(tag)).setAAD(bytes(authenticatedMetadata))
  const plain = Buffer.concat([decipher.update(blob.subarray(end)), decipher.final()])
  assert.equal(clear.plainSha256, sha256(plain))
  writeFileSync(join(shop.folder, 'opened.db'), plain)
  using opened = new DatabaseSync(join(shop.folder, 'opened.db'))
  assert.equal(opened.prepare('SELECT shop_name FROM business_settings').get()?.shop_name, 'Kigali Corner Shop')
})

test('a due backup is mailed once, also by two windows, again after a refusal, and waits for the owner when the key is lost', async (t) => {
  const { shop, server } = await mailingShop(t, 'keep@shop.rw')
  await importKey(shop)
  const check = (time: string) => {
    shop.at(new Date(`2026-05-${time}:00Z`))
    return shop.runJob('mailedBackups')
  }
  await check('04T08:00')
  assert.deepEqual(log(shop), [])
  await shop.asOwner('online', 'setPolicy', { backupEnabled: true })
  // Runs the job while the manual send is still waiting for its answer. The log at the end has no
  // entry for it, so a send under way keeps the job from starting another.
  server.beforeAnswer = () => shop.runJob('mailedBackups')
  await shop.asOwner('online', 'backupNow')
  server.beforeAnswer = undefined

  // The last success was on the 4th at 08:00, so with an interval of 24 hours this check is one
  // minute early and sends nothing.
  await check('05T07:59')
  server.refusal = 'Mailbox full'
  await check('05T08:00')
  assert.deepEqual(state(shop), { pending: 1, error: 'SMTP rejected request: 550 Mailbox full' })
  server.refusal = undefined
  // A second app on the same data folder stands for the other window.
  const second = await startApp({ folder: shop.folder, now: new Date('2026-05-05T08:06:00Z'), trust: server.cert })
  t.after(second.stop)
  // The hook removes itself first, so it runs once even if the other app's job were to send a mail
  // as well.
  server.beforeAnswer = () => {
    server.beforeAnswer = undefined
    return second.runJob('mailedBackups')
  }
  // Two checks at once in one window and a third from the other must end in a single retry.
  await Promise.all([check('05T08:05'), check('05T08:05')])
  await check('05T08:20')
  assert.deepEqual(state(shop), { pending: 0, error: null })

  rmSync(join(shop.folder, 'continuity-secrets.bin'))
  await check('06T09:00')
  assert.match(state(shop).error, /Import the recovery key/)
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  await refuses(shop.call('online', 'backupNow', token), /Import the recovery key/)
  assert.equal(state(shop).pending, 0, 'no second try can mend that')
  // The automatic check on the 6th found no key and left an error but no entry here. The refused
  // mail counts as failed, so two mails arrived in all.
  assert.deepEqual(log(shop), ['manual sent', 'automatic failed', 'retry sent', 'manual failed'])
  assert.deepEqual(
    server.mails.map(({ envelope }) => envelope.to),
    ['keep@shop.rw', 'keep@shop.rw'],
  )
})

test('a refused backup is sent ever more seldom, and one that met no server as soon as there is one', async (t) => {
  const { shop, server } = await mailingShop(t)
  await importKey(shop)
  await shop.asOwner('online', 'setPolicy', { backupEnabled: true })
  let arrived = 0
  // Counts the mails that reach the server, refused ones included.
  server.beforeAnswer = () => arrived++
  server.refusal = 'Message too large'
  /** The minutes of the checks that sent the business. */
  const sentAt = async (...minutes: number[]) => {
    const sent: number[] = []
    for (const minute of minutes) {
      const before = arrived
      shop.at(new Date(Date.UTC(2026, 4, 4, 8, minute)))
      await shop.runJob('mailedBackups')
      if (arrived > before) sent.push(minute)
    }
    return sent
  }
  const everyTen = Array.from({ length: 30 }, (_, check) => check * 10)
  // The gaps fit a wait that doubles from 4 minutes, seen by a check every ten: 4 and 8 become 10,
  // 16 becomes 20, 32 becomes 40, 64 becomes 70 and 128 becomes 130.
  assert.deepEqual(await sentAt(...everyTen), [0, 10, 20, 40, 80, 150, 280])
  await shop.restart()
  // The next wait of 256 minutes from 280 ends at 536, so 530 is too early and 540 sends. The
  // restart in between shows that the count of tries is kept on disk.
  assert.deepEqual(await sentAt(530, 540), [540])
  shop.sql('UPDATE backup_tries SET tries = 50')
  // After 50 tries a doubled wait would never end in practice. It is limited to one day.
  const nextDay = 540 + 24 * 60
  assert.deepEqual(await sentAt(nextDay - 10, nextDay), [nextDay])

  // A new mailbox may mend it.
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  shop.platform.chooseFile(provisioningFile(server))
  await shop.call('online', 'importProvisioning', token)
  shop.sql('UPDATE online_services SET smtp_port = 1')
  // A copy would fail for this.
  shop.sql("UPDATE v2_sync_cursor SET cursor = '12a'")
  for (const minutes of [10, 20, 30, 40]) await sentAt(nextDay + minutes)
  // The broken cursor would have given another error, so the server is tried before a copy is
  // made.
  assert.match(state(shop).error, /ECONNREFUSED/)
  shop.sql('UPDATE online_services SET smtp_port = ?', server.port)
  shop.sql("UPDATE v2_sync_cursor SET cursor = '12'")
  // Four checks that met no server did not lengthen the wait: the first check with a server sends
  // at once.
  assert.deepEqual(await sentAt(nextDay + 50), [nextDay + 50])
})

test('a backup that a wrong clock dated years ahead does not stop the next ones', async (t) => {
  const { shop } = await mailingShop(t, 'keep@shop.rw')
  await importKey(shop)
  await shop.asOwner('online', 'setPolicy', { backupEnabled: true })
  // Taken at its word, this date would put off the next backup for ten years. The first job must
  // send, and the second must find the date corrected and send nothing.
  shop.sql("UPDATE online_services SET backup_last_success_at = '2036-05-04 08:00:00'")
  await shop.runJob('mailedBackups')
  await shop.runJob('mailedBackups')
  assert.deepEqual(log(shop), ['automatic sent'])
})

test('the dashboard tells when none has left for three days more than the interval', async (t) => {
  const { shop } = await mailingShop(t)
  await importKey(shop)
  await shop.asOwner('online', 'setPolicy', { backupEnabled: true })
  // Signs in anew at each time, then reads the figure from the dashboard.
  const missingSince = async (time: string) => {
    shop.at(new Date(`2026-05-${time}:00Z`))
    const { token } = await shop.call('auth', 'login', { username: 'owner', password })
    return (await shop.call('dashboard', 'get', token)).noBackupMailedSince
  }
  // One day of interval and three more make four. Nothing has been mailed since the 4th at 08:00,
  // so the notice appears on the 8th at 08:00 and not a minute before. The backup sent on the 8th
  // moves it to the 12th.
  assert.deepEqual([await missingSince('08T07:59'), await missingSince('08T08:00')], [undefined, '2026-05-04'])
  await shop.runJob('mailedBackups')
  assert.deepEqual([await missingSince('12T07:59'), await missingSince('12T08:00')], [undefined, '2026-05-08'])
  shop.sql('UPDATE online_services SET backup_enabled = 0')
  assert.equal(await missingSince('12T08:00'), undefined)
})

test('the closing of a day mails its books, where the owner asked for that', async (t) => {
  const { shop, server } = await mailingShop(t)
  await importKey(shop)
  await shop.asOwner('online', 'setPolicy', { backupEnabled: true })
  await shop.asOwner('control', 'closeDay', { date: '2026-05-01' })
  // The backup is on but not for closings, and no attempt was even begun.
  assert.equal(shop.sql('SELECT backup_last_attempt_at AS attempt FROM online_services')[0].attempt, null)

  await shop.asOwner('online', 'setPolicy', { backupEnabled: true, backupSendOnClosing: true })
  await shop.asOwner('control', 'closeDay', { date: '2026-05-02' })
  // closeDay does not wait for the mail, so the test waits until the try has been logged.
  while (log(shop).length === 0) await setImmediate()
  assert.deepEqual([log(shop), server.mails.length], [['closing sent'], 1])
})

test('a business that has outgrown the mail is told so before any copy', async (t) => {
  const { shop } = await mailingShop(t)
  await importKey(shop)
  // Makes the database larger than what the mail takes, without having to record any business.
  shop.sql('CREATE TABLE filler AS SELECT zeroblob(17 * 1024 * 1024)')
  // A copy would fail for this.
  shop.sql("UPDATE v2_sync_cursor SET cursor = '12a'")
  await refuses(shop.asOwner('online', 'backupNow'), /too large for email custody/)
  // Importing the key cleared the error in the first test, where the key was what was missing.
  // Here the size is the cause, so the error and the pending flag must stay.
  await importKey(shop)
  const { pending, error } = state(shop)
  assert.equal(pending, 1)
  assert.match(error, /too large/, 'a key doesn’t mend that')
})
