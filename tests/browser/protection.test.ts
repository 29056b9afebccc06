/*
 * Plays the owner who sets up mail delivery, backups and restores in the settings, and compares
 * what the screen says with the stored policy, the mails that arrived and the files on disk. The
 * servers, the shop and the window are started once and shared, so the order of the tests matters:
 * later ones build on the confirmed address, the exported key and the open page that earlier ones
 * left. A restore or a reload leads back to the sign-in, after which openProtection brings the
 * page to the settings again. Toasts are gathered in one list outside the page.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { damagedDatabase } from '../../src/shared/damagedDatabase.ts'
import { openShop, password } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { faultsInSight } from '../support/look.ts'
import { codeIn, provisioningFile, startMailServer } from '../support/mailServer.ts'
import { signIn } from '../support/signIn.ts'
import { enrollInVault, exportRecoveryKey, startVault } from '../support/vault.ts'
import { openWindow } from '../support/window.ts'

const server = await startMailServer()
const vault = await startVault()
/**
 * The mail server has to run first: its certificate is handed over when the shop opens.
 */
const shop = await openShop({ trust: server.cert })
const window = await openWindow(shop, { width: 1100, height: 700 })
const { page } = window
// The window goes first, while the services behind its page still run; the other three can stop
// side by side.
after(async () => {
  await window.close()
  await Promise.all([shop.stop(), server.stop(), vault.stop()])
})

// Heard outside the page, since a restore starts it anew.
const toasts: string[] = []
// The exposed function outlives a reload, but the listener that calls it doesn't, so
// openProtection adds it after each sign-in. Adding it twice to one loaded page would record each
// toast twice.
await page.exposeFunction('toasted', (toast: string) => toasts.push(toast))

const dialog = page.getByRole('dialog')
const card = (name: string) => page.getByRole('region', { name })
/**
 * Without "exact", "Confirm" would also match "Send confirmation code". The dialog is the default
 * place, so that buttons of the page behind it don't count.
 */
const press = (name: string, within = dialog) => within.getByRole('button', { name, exact: true }).click()
/**
 * Resolves at once when no button is busy, so it belongs after the press whose end it waits for.
 */
const idle = () => page.locator('button[aria-busy]').waitFor({ state: 'detached' })
const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)

async function openProtection() {
  await signIn(page, 'owner')
  await page.evaluate(
    "addEventListener('quillmart:toast', ({ detail }) => toasted(detail.kind + ': ' + detail.message))",
  )
  await press('Settings', page.locator('.sidebar'))
  await page.getByLabel('Search settings').fill('continuity')
}

/** Presses "Restore" and agrees: one success, no failure, then the page starts anew at the sign-in. */
async function restore(success: string) {
  // Emptied in place, because the exposed function keeps pushing to this same array.
  toasts.length = 0
  // Listening starts before the press: a load that came sooner than the listener would be missed,
  // and the wait would time out.
  const reloaded = page.waitForEvent('load')
  await press('Restore')
  await press('Restore', page.getByRole('alertdialog'))
  await reloaded
  await page.locator('input[autocomplete="username"]').waitFor()
  assert.deepEqual(toasts, [`success: ${success}`])
}

test('the owner activates delivery, proves an address and gets a report', async () => {
  await openProtection()
  shop.platform.chooseFile(provisioningFile(server))
  await press('Activate online delivery', page.locator('main'))
  await page.getByText('not provisioned yet').waitFor({ state: 'detached' })

  await press('Configure', card('Owner reports'))
  assert.equal(await dialog.getByLabel('Receive reports by email').isDisabled(), true)
  await dialog.getByLabel('Report language').selectOption('Kinyarwanda')
  await dialog.getByLabel('Report email').fill('Owner@shop.rw')
  await press('Send confirmation code')
  await page.getByText('Confirmation code sent.').waitFor()
  await idle()
  // The word before the digits is what a careless paste brings along; the code must be accepted
  // all the same.
  await dialog.getByLabel('6-digit code').fill(`code ${codeIn(server.mails.pop())}`)
  await press('Confirm')
  await dialog.getByRole('button', { name: '✓ Confirmed', disabled: true }).waitFor()
  await dialog.getByLabel('Receive reports by email').check()
  await dialog.getByLabel('Weekly performance').check()
  await dialog.getByLabel('Send day').selectOption('Friday')
  // The last "Time" is that of the weekly report: the card reads "Daily 20:00 · Weekly Friday
  // 07:30" at the end.
  const time = dialog.getByLabel('Time', { exact: true }).last()
  // Leaving the field turns the bare digits into a time: 730 becomes 07:30.
  await time.fill('730')
  await time.blur()
  // On its way it passes "2", which is a time.
  await time.pressSequentially('25:00')
  await time.blur()
  await dialog.getByText('From 00:00 to 23:59.').waitFor()
  // The refused 25:00 gives way to the last good time. Had the "2" been taken over while typing,
  // that time would be lost here.
  assert.equal(await time.inputValue(), '07:30')
  await dialog.getByLabel('Transaction email alerts').check()
  await dialog.getByLabel('Sale voided').check()
  // Another window has changed the backups and a notice since this one was opened.
  const { transactionEmailPolicy: notices, ...policy } = await shop.asOwner('online', 'status')
  const backups = { backupIntervalHours: 168, backupSendOnClosing: true }
  await shop.asOwner('online', 'setPolicy', {
    ...policy,
    ...backups,
    transactionEmailPolicy: { ...notices, expenseVoided: true },
  })
  // Save may send just what was changed in this dialog. If it sent the policy as it stood on
  // opening, the 168 hours and the expenseVoided notice set meanwhile would be overwritten.
  await press('Save')
  await page.getByText('Protection settings saved.').waitFor()
  const saved = await shop.asOwner('online', 'status')
  const { saleVoided, expenseVoided } = saved.transactionEmailPolicy
  assert.deepEqual([saved.reportLanguage, saved.reportWeeklyDay, saleVoided, expenseVoided], ['rw', 5, true, true])
  assert.deepEqual([saved.backupIntervalHours, saved.backupSendOnClosing], [168, true])
  // What was saved once is not saved again.
  await shop.asOwner('online', 'setPolicy', { ...saved, reportLanguage: 'en' })
  await idle()
  await dialog.getByLabel('Sale completed').check()
  for (const [button, done, file] of [
    ['Send test report', 'Test report sent.', 'Test-Report'],
    ['Send weekly now', 'Weekly report sent.', 'Weekly-Report'],
    ['Send monthly now', 'Monthly report sent.', 'Monthly-Report'],
    ['Send Business Update', 'Business Update sent.', 'Business-Update'],
  ] as const) {
    await press(button)
    await page.getByText(done).waitFor()
    // The toast has been awaited, so the mail is there; pop also removes it, and the next round
    // can't read it again by mistake.
    const mail = server.mails.pop()
    assert.equal(mail?.envelope.to, 'owner@shop.rw')
    assert.match(JSON.stringify(mail.attachments.map(({ filename }) => filename)), new RegExp(file))
  }
  assert.ok((await page.locator('.toast:visible').count()) <= 1, 'more would cover the first fields')
  await sound('reports')
  await idle()
  await press('Save')
  await idle()
  // The "en" set from outside survives the second Save, since the language chosen here was stored
  // by the first one and no longer counts as a change.
  const { reportLanguage, transactionEmailPolicy } = await shop.asOwner('online', 'status')
  assert.deepEqual([reportLanguage, transactionEmailPolicy.saleCompleted], ['en', true])

  // A mistyped address doesn't lock the rest.
  await dialog.getByLabel('Report email').fill('onwer@shop.rw')
  await press('Send confirmation code')
  await dialog.getByText('No report or alert is sent until this address is confirmed.').waitFor()
  await idle()
  const save = dialog.getByRole('button', { name: 'Save', exact: true })
  await dialog.getByLabel('6-digit code').fill('000000')
  // It doesn't confirm the code, and the reports would stay away.
  assert.ok(await save.isDisabled())
  await dialog.getByText('First confirm the typed code').waitFor()
  await sound('a code that waits')
  await press('Confirm')
  await page.getByText('Confirmation code is incorrect').waitFor()
  await idle()
  await dialog.getByLabel('Transaction email alerts').uncheck()
  await press('Save')
  await idle()
  // After the refused code Save works again: the alerts go off, and the reports stay switched on
  // despite the unconfirmed address.
  const { reportsEnabled, transactionEmailsEnabled } = await shop.asOwner('online', 'status')
  assert.deepEqual([reportsEnabled, transactionEmailsEnabled], [true, false])

  // Left unsaved: the next dialog's Save must not store it.
  await dialog.getByRole('switch', { name: 'Daily report' }).uncheck()
  await press('Cancel')
  // The card still names the daily report, so Cancel dropped the switch. The next test looks for
  // the same in the stored policy after another dialog's Save.
  await card('Owner reports').getByText('Daily 20:00 · Weekly Friday 07:30').waitFor()
})

test('automatic backups stay locked until the key has really been exported', async () => {
  const automatic = dialog.getByRole('switch')
  await press('Configure', card('Automatic off-device backup'))
  toasts.length = 0
  // Called without a path, this stands for an owner who closes the file dialog: no key is on file,
  // and the switch has to stay locked.
  shop.platform.chooseFile()
  await press('Export recovery key')
  await idle()
  assert.equal(await automatic.isDisabled(), true)

  // Chosen before the export and saved after it. The 720 hours found below (30 days of 24) show
  // that exporting doesn't reset a choice that is still unsaved.
  await dialog.getByLabel('Backup frequency').selectOption('Monthly')
  shop.platform.chooseFile(join(temporaryFolder(), 'shop.orvarecovery'))
  await press('Export recovery key')
  // check() waits until the switch is enabled, which the finished export brings about.
  await automatic.check()
  await press('Send test backup')
  await press('Save')
  await card('Automatic off-device backup').getByText('PROTECTED').waitFor()
  // The list was emptied before the abandoned export, so it also proves that giving up the file
  // dialog raises no toast.
  assert.deepEqual(toasts, [
    'success: Recovery key exported. Keep it away from this PC.',
    'success: Encrypted off-device backup sent.',
    'success: Protection settings saved.',
  ])
  assert.equal(server.mails.pop()?.attachments.length, 1)

  // A mailbox whose password has changed is given again.
  shop.platform.chooseFile(provisioningFile(server, { senderName: 'Second mailbox' }))
  await press('Activate online delivery')
  await idle()
  await press('Send test backup')
  await idle()
  // The new sender name shows that the second file replaced the first mailbox without a visit to
  // the reports dialog.
  assert.equal(server.mails.pop()?.from?.name, 'Second mailbox')
  const status = await shop.asOwner('online', 'status')
  assert.deepEqual([status.backupEnabled, status.backupIntervalHours], [true, 720])
  assert.deepEqual([status.reportDailyEnabled, status.transactionEmailPolicy.saleVoided], [true, true])
  await sound('off-device')
  await press('Cancel')
})

test('the vault takes a copy, can be paused, and gives the copy back', async () => {
  await enrollInVault(shop, vault.url)
  await exportRecoveryKey(shop)
  await press('Manage', card('Business Continuity'))
  await press('Back up now')
  await dialog.getByLabel('Enable Business Continuity').click()
  await dialog.getByText('Paused').waitFor()
  await sound('vault')
  await page.keyboard.press('Escape')
  await card('Business Continuity').getByText('OFF', { exact: true }).waitFor()

  await press('Manage', card('Business Continuity'))
  await dialog.getByLabel('Owner password for restore').fill(password)
  // Starts as true, so the check at the end also fails if the vault was never asked and the hook
  // didn't run.
  let closable = true
  // Runs while the restore waits for the vault's answer, the moment at which the dialog must not
  // be closable.
  vault.beforeAnswer = async () => {
    closable = await dialog.locator('.dialog-head button').isEnabled()
  }
  await restore('Continuity backup restored. ORVANTA will reload.')
  assert.equal(closable, false)
})

test('a local backup takes a later sale back, but only with the owner’s password', async () => {
  await openProtection()
  const wayOut = card('Local backups').getByText(damagedDatabase[0])
  // Makes the next backups fail with this message; the same call without a message, further down,
  // lets them through again.
  window.fail('backup', 'create', damagedDatabase[0])
  await press('Create backup', card('Local backups'))
  await wayOut.waitFor()
  await sound('damaged')
  window.fail('backup', 'create')
  await press('Create backup', card('Local backups'))
  await card('Local backups').getByText('PROTECTED').waitFor()
  // A backup that succeeds must also clear the earlier failure from the card.
  assert.equal(await wayOut.count(), 0)
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const bread = { name: 'Bread', category: 'Food', costPrice: 600, sellingPrice: 900, openingStock: 5 }
  const { id: productId } = await shop.call('products', 'create', token, bread)
  await shop.call('sales', 'complete', token, { items: [{ productId, quantity: 1 }] })

  await press('Manage', card('Local backups'))
  // Rows marked as outdated don't count: the list has to be the fresh one before a copy is
  // restored from it.
  await dialog.locator('tbody:not([data-outdated]) tr').first().waitFor()
  await press('Restore')
  await page.getByText('Enter the Owner password first.').waitFor()
  await dialog.getByLabel('Owner password').fill('a wrong one')
  await press('Restore')
  await press('Restore', page.getByRole('alertdialog'))
  // It may hold steps to follow: it stays in sight.
  await dialog.getByRole('alert').getByText('Owner password is incorrect').waitFor()
  await sound('local')
  await dialog.getByLabel('Owner password').fill(password)
  await restore('Backup restored. ORVANTA will reload.')
  // The sale of the bread was made after the copy, so restoring must leave no sale at all.
  assert.deepEqual(shop.sql('SELECT id FROM sales'), [])
})

test('backups are paged, deleted and thinned out, and the list stays on a page that exists', async () => {
  await openProtection()
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const { folder, total, rows } = await shop.call('backup', 'list', token, {})
  // Fills the folder up to 21 copies with empty files named after a real one. At 20 a page, the
  // second page then holds a single row.
  for (let copy = total; copy < 21; copy++) writeFileSync(join(folder, rows[0].name.replace('.db', `-${copy}.db`)), '')
  await press('Manage', card('Local backups'))
  await dialog.getByText('Page 1 / 2').waitFor()
  await press('Next')
  // Once the second row is gone, the page with the single copy is in sight, and "Delete" can mean
  // just that one.
  await dialog.locator('tbody tr').nth(1).waitFor({ state: 'detached' })
  await dialog.getByLabel('Owner password').fill(password)
  await press('Delete')
  await press('Delete', page.getByRole('alertdialog'))
  await dialog.getByText('Page 1 / 1').waitFor()
  // The deleted copy was the last of its page, so the list must fall back to page 1 and show its
  // 20th row.
  await dialog.locator('tbody tr').nth(19).waitFor()
  await dialog.getByLabel('Keep latest').selectOption('180')
  await dialog.getByText('retention: 180').waitFor()
  await dialog.locator('select:enabled').focus()
  // Typing "1" in the focused list picks 15, and 20 copies less 15 leaves 5 to delete, which needs
  // a question.
  await page.keyboard.press('1')
  await page.getByRole('alertdialog').getByText('Kept: 15 · Deleted: 5').waitFor()
  // Whoever types on without a look doesn't agree to it.
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key)
  // Tab and Enter end the question as a refusal: the choice returns to 180 and the 20 files stay.
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  assert.equal(await dialog.getByLabel('Keep latest').inputValue(), '180')
  assert.equal(readdirSync(folder).length, 20)
  await dialog.getByLabel('Keep latest').selectOption('15')
  await press('Delete', page.getByRole('alertdialog'))
  await dialog.getByText(/^15 backups/).waitFor()
  assert.equal(readdirSync(folder).length, 15)
})

test('on another computer, the cards say what keeps their services from working', async () => {
  // The policy stays in the database while the secrets are gone, as when the data is moved to
  // another computer.
  for (const secrets of ['online-services-secrets.bin', 'continuity-secrets.bin']) rmSync(join(shop.folder, secrets))
  await page.reload()
  await openProtection()
  for (const name of ['Automatic off-device backup', 'Owner reports'])
    await card(name).getByText('Online delivery is not provisioned yet').waitFor()
  assert.equal(await page.locator('.protection-card').getByText('PROTECTED').count(), 1, 'the local copies alone')
  shop.platform.chooseFile(provisioningFile(server))
  await press('Activate online delivery', page.locator('main'))
  const offsite = card('Automatic off-device backup')
  await offsite.getByText('The recovery key that was exported earlier must be imported').waitFor()

  // A new key must not take the place of the old one's file unasked.
  await press('Configure', offsite)
  await press('Export recovery key')
  await sound('question')
  await press('Cancel', page.getByRole('alertdialog'))
  // Cancelling must come before a key is made: a new secrets file here would mean that the
  // question was asked too late.
  assert.equal(existsSync(join(shop.folder, 'continuity-secrets.bin')), false)
})
