/*
 * Takes a shop through setting up its mailbox, confirming the owner's address and switching on
 * deliveries, against one local mail server that the tests share. The usual path is a provisioning
 * file, then a mailed code, then a saved policy, and the helpers provisionMailer and
 * confirmOwnerAddress shorten the first two steps. The results are read from the returned status,
 * the audit log and the mails that arrived. The last test needs no server and checks how report
 * attempts are recorded in a bare database.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { existsSync, globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { markReportAttempt, markReportSuccess, reportSettings } from '../../src/services/mail/record.ts'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { memoryDatabase } from '../support/database.ts'
import {
  codeIn,
  confirmOwnerAddress,
  mailbox,
  provisioningFile,
  provisionMailer,
  startMailServer,
} from '../support/mailServer.ts'
import { exportRecoveryKey } from '../support/vault.ts'

const server = await startMailServer()
// The server is shared by the tests of this file, so it is stopped once, after the last of them.
// Hooks set on it outlive a test unless they are cleared.
after(server.stop)

const start = new Date('2026-05-04T08:00:00Z')
const email = 'owner@shop.rw'
const notProvisioned = 'Orvanta online delivery is not provisioned'

/**
 * The shop trusts the server's certificate, without which encrypted connections to it would fail.
 * Its clock starts at a fixed time, so expiry times can be written out.
 */
async function shopFor(t: TestContext): Promise<TestShop> {
  const shop = await openShop({ trust: server.cert, now: start })
  t.after(shop.stop)
  return shop
}

/**
 * Leaves out audit entries about anything but the mailer, so sales or logins do not disturb the
 * comparisons.
 */
const logged = (shop: TestShop) =>
  shop
    .sql("SELECT action, details FROM audit_logs WHERE entity_type = 'online_service' AND entity_id = 'mailer'")
    .map(({ action, details }) => [action, JSON.parse(details)])

/** The members of the status that the expectation names. */
function assertShows(status: Record<string, unknown>, expected: Record<string, unknown>): void {
  // Members that the status lacks come out as undefined. Expecting undefined is thus a way to
  // assert that a member is absent.
  assert.deepEqual(Object.fromEntries(Object.keys(expected).map((key) => [key, status[key]])), expected)
}

test('the owner imports the mailbox, and confirms an address with the mailed code', async (t) => {
  const shop = await shopFor(t)
  const logo = randomBytes(5000)
  // The contact address has a leading space and a capital. It must turn up as the proposed
  // recipient in clean form, but not yet as a confirmed one.
  shop.sql(
    "UPDATE business_settings SET business_logo_data_url = ?, tin = '123456789', contact_email = ' Info@Shop.rw'",
    `data:image/png;base64,${logo.toString('base64')}`,
  )
  await refuses(shop.asOwner('online', 'sendVerification', { email }), notProvisioned)
  const file = provisioningFile(server, { senderEmail: ' Shop@Example.com', appPassword: 'abcd efgh ijkl mnop' })
  shop.platform.chooseFile(file)
  const { status } = await shop.asOwner('online', 'importProvisioning')
  const { senderEmail } = mailbox
  assertShows(status, { mailerConfigured: true, senderEmail, custodyEmail: senderEmail, senderName: 'Orvanta' })
  assertShows(status, { reportRecipient: 'info@shop.rw', reportVerified: false })
  assert.match(status.deviceId, /^maildev_[0-9a-f]{24}$/)
  // The file holds the app password in plain text, so a successful import removes it.
  assert.equal(existsSync(file), false)

  const asked = await shop.asOwner('online', 'sendVerification', { email: ' Owner@Shop.rw ' })
  assert.deepEqual(asked, { ok: true, email, expiresAt: '2026-05-04T08:10:00.000Z' })
  // Taking the mail off the list lets the next pop give the mail that follows.
  const mail = server.mails.pop()
  assert.deepEqual(
    [mail?.envelope, mail?.from?.name, mail?.subject],
    [{ from: senderEmail, to: email }, 'Kigali Corner Shop', 'Confirm your Orvanta report email'],
  )
  assert.deepEqual(
    mail?.attachments.map((part) => [part.contentId, part.disposition, Buffer.from(part.content as ArrayBuffer)]),
    [['<quillmart-business-logo>', 'inline', logo]],
  )
  const code = codeIn(mail)
  // The code must stand alone between tags and the logo must be referred to by its content id. The
  // tax number set above must not be in the mail.
  const shown = [`>${code}<`, 'cid:quillmart-business-logo', '123456789'].map((text) => mail?.html?.includes(text))
  assert.deepEqual(shown, [true, true, false])

  // Fills in the right address and code, so a call names just what it wants to be wrong.
  const confirm = (input: object) => shop.asOwner('online', 'confirmVerification', { email, code, ...input })
  await refuses(confirm({ code: '000000' }), 'Confirmation code is incorrect')
  await refuses(confirm({ email: 'other@shop.rw' }), 'Request a new confirmation code')
  // One millisecond past the ten minutes the code is refused. The clock then goes back to the
  // exact expiry time, where it still holds. That it does also shows that the refusals before did
  // not use it up.
  shop.at(new Date('2026-05-04T08:10:00.001Z'))
  await refuses(confirm({}), 'Confirmation code expired; request a new one')
  shop.at(new Date(asked.expiresAt))
  const confirmed = await confirm({ email: 'OWNER@shop.rw ', code: ` ${code} ` })
  assertShows(confirmed, { reportRecipient: email, reportVerified: true, deviceId: status.deviceId })
  // A code works once: the same input that has just succeeded now asks for a new one.
  await refuses(confirm({}), 'Request a new confirmation code')
  // The refused confirmations left no entries, and neither the code nor the password is in the
  // details.
  assert.deepEqual(logged(shop), [
    [
      'MAILER_PROVISIONING_IMPORTED',
      { senderEmail, custodyEmail: senderEmail, smtpHost: 'localhost', smtpPort: server.port },
    ],
    ['REPORT_EMAIL_VERIFICATION_SENT', { email }],
    ['REPORT_EMAIL_VERIFIED', { email }],
  ])

  await shop.asOwner('online', 'setPolicy', { reportLanguage: 'rw' })
  await shop.asOwner('online', 'sendVerification', { email })
  assert.equal(server.mails.pop()?.subject, 'Emeza email yakira raporo za Orvanta')

  const [secrets = ''] = globSync('**/online-services-secrets.bin', { cwd: shop.folder })
  // The password must not be readable in the stored file. Once that file is gone, the shop counts
  // as not provisioned, whatever the database still says.
  assert.equal(readFileSync(join(shop.folder, secrets)).includes(mailbox.appPassword), false)
  rmSync(join(shop.folder, secrets))
  await refuses(shop.asOwner('online', 'sendVerification', { email }), notProvisioned)
})

test('a file that is refused changes nothing and stays where it is', async (t) => {
  const shop = await shopFor(t)
  const invalid = 'Invalid Quillmart mailer provisioning file'
  const incomplete = 'Mailer provisioning file is incomplete'
  // In contrast to a successful import, a refused one must leave the file for the owner to
  // correct.
  const refused = async (file: string, message: string | RegExp, about?: string) => {
    shop.platform.chooseFile(file)
    await refuses(shop.asOwner('online', 'importProvisioning'), message, about)
    assert.ok(existsSync(file))
  }
  // Ports 0 and 65536 lie just outside the valid range. The line break in the sender address could
  // otherwise begin an SMTP command of its own. Port 587 is given as text and must still be
  // recognized as a number.
  const cases = [
    [{ format: 'Other' }, invalid],
    [{ version: 2 }, invalid],
    [{ smtpPort: 0 }, incomplete],
    [{ smtpPort: 65536 }, incomplete],
    [{ smtpPort: 465.5 }, incomplete],
    [{ senderEmail: 'shop@example.com>\r\nRCPT TO:<x' }, incomplete],
    [{ custodyEmail: 'keep@nowhere' }, incomplete],
    [{ appPassword: 'abcd efgh ijk' }, incomplete],
    [{ smtpPort: 25 }, /port 25, which begins without encryption/],
    [{ smtpPort: '587' }, /port 587, which begins without encryption/],
  ] as const
  for (const [fields, message] of cases)
    await refused(provisioningFile(server, fields), message, JSON.stringify(fields))
  const broken = provisioningFile(server)
  // The password lacks its quotes, so the JSON cannot be parsed. The fixed message is expected
  // because a parser's own error may quote the text around the fault, and here that is the
  // password.
  writeFileSync(broken, '{"appPassword": abcdefghijklmnop}')
  await refused(broken, invalid)
  shop.platform.protectSecrets(false)
  await refused(
    provisioningFile(server),
    'Windows protected storage is unavailable; mail credentials cannot be stored safely',
  )
  shop.platform.protectSecrets(true)
  shop.platform.chooseFile()
  const { canceled, status } = await shop.asOwner('online', 'importProvisioning')
  // Canceling returns a status too. The empty sender and log show that none of the refusals above
  // stored or logged anything.
  assert.deepEqual([canceled, status.senderEmail, logged(shop)], [true, '', []])

  // A version given as text is accepted, and a host and port left unfilled are replaced by
  // defaults.
  await provisionMailer(shop, server, { version: '1', smtpHost: '', smtpPort: null })
  assert.deepEqual(shop.sql('SELECT smtp_host, smtp_port FROM online_services'), [
    { smtp_host: 'smtp.example.com', smtp_port: 465 },
  ])
})

test('asking for a code ends the former confirmation, even when the mail fails', async (t) => {
  const shop = await shopFor(t)
  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  await refuses(
    shop.asOwner('online', 'sendVerification', { email: 'a b@shop.rw' }),
    'Enter a valid report email address',
  )
  // This import succeeds although the password is wrong, as nothing logs in to the server yet. The
  // confirmation outlasts both the import and the invalid address refused before it.
  assert.equal((await provisionMailer(shop, server, { appPassword: 'not the right one' })).reportVerified, true)
  await refuses(
    shop.asOwner('online', 'sendVerification', { email: 'new@shop.rw' }),
    'SMTP rejected request: 535 Username and password not accepted',
  )
  // The new address was stored as unconfirmed before the mail was tried, so the failure does not
  // bring the former one back. Nor is the failed send logged: the last entry is still the import.
  assertShows(await shop.asOwner('online', 'status'), { reportRecipient: 'new@shop.rw', reportVerified: false })
  assert.equal(logged(shop).at(-1)?.[0], 'MAILER_PROVISIONING_IMPORTED')
})

test('a send is logged also when its owner has left, but not in a business that was replaced meanwhile', async (t) => {
  const shop = await shopFor(t)
  // The hook sits on the shared server and would otherwise run in the tests that follow.
  t.after(() => (server.beforeAnswer = undefined))
  await provisionMailer(shop, server)
  // Pairs a change with the number of entries expected after it. The mail goes out both times, but
  // after the epoch has moved on the entry would land in another business, so the count stays 0.
  // The logout comes last because it ends the session that the calls need.
  const meanwhile = [
    [() => shop.sql('UPDATE business_identity SET data_epoch = data_epoch + 1'), 0],
    [() => shop.asOwner('auth', 'logout'), 1],
  ] as const
  for (const [change, entries] of meanwhile) {
    server.beforeAnswer = change
    assert.equal((await shop.asOwner('online', 'sendVerification', { email })).ok, true)
    assert.equal(logged(shop).filter(([action]) => action === 'REPORT_EMAIL_VERIFICATION_SENT').length, entries)
  }
})

test('nothing is switched on that could not be delivered', async (t) => {
  const shop = await shopFor(t)
  const save = (policy: object) => shop.asOwner('online', 'setPolicy', policy)
  const seller = await shop.staff('salesperson')
  for (const method of ['status', 'setPolicy', 'importProvisioning', 'sendVerification', 'confirmVerification'])
    await refuses(shop.call('online', method, seller), 'Access denied')

  const unprovisioned = 'Online delivery must be provisioned before enabling this feature'
  const unconfirmed = 'Confirm the report email before enabling automated reports'
  // A malformed address is reported ahead of the missing confirmation.
  await refuses(save({ reportRecipient: 'owner@shop', reportsEnabled: true }), 'Enter a valid report recipient email')
  await refuses(save({ reportsEnabled: true }), unconfirmed)
  await refuses(save({ backupEnabled: true }), unprovisioned)
  await refuses(save({ transactionEmailsEnabled: true }), unprovisioned)
  assert.deepEqual(logged(shop), [])

  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  const other = { reportRecipient: 'other@shop.rw' }
  // The address confirmed above does not vouch for another one given in the same save.
  await refuses(save({ ...other, reportsEnabled: true }), unconfirmed)
  await refuses(
    save({ ...other, transactionEmailsEnabled: true }),
    'Confirm the Owner email before enabling transaction alerts',
  )
  await refuses(
    save({ backupEnabled: true }),
    'Export the recovery key to separate media before enabling automatic off-device backup',
  )
  assertShows(await save({ reportsEnabled: true }), { reportsEnabled: true, reportVerified: true })
  // Without a request for reports, another recipient can be saved, but reports are then off and
  // the new address is unconfirmed.
  assertShows(await save(other), { reportsEnabled: false, reportVerified: false })
})

test('a mistyped address and a lost key lock no other setting', async (t) => {
  const shop = await shopFor(t)
  // Sends the whole status back with one change, as a settings form would. Features already on are
  // therefore asked for again in a save that is about something else.
  const save = async (change: object) =>
    shop.asOwner('online', 'setPolicy', { ...(await shop.asOwner('online', 'status')), ...change })
  await provisionMailer(shop, server)
  // Two addresses in one field are not a valid recipient. The recipient stays empty, and this must
  // not stop the backup from being switched on.
  shop.sql("UPDATE business_settings SET contact_email = 'info@shop.rw, sales@shop.rw'")
  await exportRecoveryKey(shop)
  assertShows(await save({ backupEnabled: true }), { backupEnabled: true, reportRecipient: '' })

  await confirmOwnerAddress(shop, server)
  await save({ reportsEnabled: true, transactionEmailsEnabled: true })
  // This ends the confirmation while reports and alerts are on. Together with the lost secrets,
  // none of the features that are on could now be switched on afresh, yet the saves below must go
  // through.
  await shop.asOwner('online', 'sendVerification', { email: 'onwer@shop.rw' })
  for (const secrets of ['online-services-secrets.bin', 'continuity-secrets.bin']) rmSync(join(shop.folder, secrets))
  assertShows(await save({ backupIntervalHours: 168 }), { backupIntervalHours: 168, reportVerified: false })
  assertShows(await save({ transactionEmailsEnabled: false }), {
    transactionEmailsEnabled: false,
    reportsEnabled: true,
  })

  // With the mailbox back, the checks apply to what a save newly asks for: alerts that were off,
  // another recipient for running reports, and a backup whose recovery key is lost.
  await provisionMailer(shop, server)
  const alerts = { transactionEmailsEnabled: true }
  await refuses(save(alerts), 'Confirm the Owner email before enabling transaction alerts')
  await refuses(save({ reportRecipient: email }), 'Confirm the report email before enabling automated reports')
  await save({ backupEnabled: false })
  await refuses(save({ backupEnabled: true }), /^Import the recovery key/)
})

test('a save keeps, resets or mends what it is not given', async (t) => {
  const shop = await shopFor(t)
  const save = (policy?: object) => shop.asOwner('online', 'setPolicy', policy)
  // These members must survive a save that does not mention them, unlike the next group, which
  // then falls back to its usual values.
  const kept = {
    reportRecipient: email,
    reportLanguage: 'rw',
    businessPulseMode: 'full',
    businessPulsePdf: false,
    reportDailyEnabled: false,
    reportWeeklyEnabled: true,
    reportWeeklyDay: 5,
    reportTime: '07:30',
    reportWeeklyTime: '23:59',
  }
  const reset = {
    reportSendOnClosing: true,
    backupSendOnClosing: true,
    backupIntervalHours: 168,
    localBackupRetention: 90,
  }
  // Spread last, so these replace the plain forms above: the day as text and the time with spaces
  // must be stored as 5 and 07:30. The unknown member of the alert policy is to be dropped.
  const typed = {
    reportWeeklyDay: '5',
    reportTime: ' 07:30 ',
    transactionEmailPolicy: { saleVoided: true, other: true },
  }
  assertShows(await save({ ...kept, ...reset, ...typed }), { ...kept, ...reset })
  assertShows(logged(shop)[0]?.[1], { ...kept, backupInterval: 168, localRetention: 90 })

  const usual = {
    reportSendOnClosing: false,
    backupSendOnClosing: false,
    backupIntervalHours: 24,
    localBackupRetention: 30,
  }
  const status = await save()
  assertShows(status, { ...kept, ...usual })
  assertShows(status.transactionEmailPolicy, { saleVoided: true, saleCompleted: false, other: undefined })

  const nonsense = {
    reportLanguage: 'fr',
    businessPulseMode: {},
    reportWeeklyDay: 7,
    reportTime: '7:30',
    reportWeeklyTime: '24:00',
  }
  // An unknown language, mode or weekday leaves the stored value. A malformed time becomes 20:00
  // instead of the stored one, and 24:00 is just past the latest time accepted above, 23:59. An
  // interval of 48 and a retention of 45 become 24 and 30.
  const mended = await save({ ...nonsense, backupIntervalHours: 48, localBackupRetention: 45 })
  assertShows(mended, { ...kept, ...usual, reportTime: '20:00', reportWeeklyTime: '20:00' })
})

test("a report's failure stands until the next attempt or success", () => {
  const db = memoryDatabase()
  // The steps build on one another. The second attempt clears the first error and leaves the date
  // unset, and the success clears the next error and sets the date.
  const steps = [
    [() => markReportAttempt(db, 'No line'), 'No line', null],
    [() => markReportAttempt(db, ''), null, null],
    [() => markReportAttempt(db, 'Refused'), 'Refused', null],
    [() => markReportSuccess(db, '2026-05-04'), null, '2026-05-04'],
  ] as const
  for (const [step, error, day] of steps) {
    step()
    assertShows(reportSettings(db), { report_last_error: error, report_last_business_date: day })
  }
})
