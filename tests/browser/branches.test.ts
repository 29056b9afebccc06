/*
 * Drives the app's pages in a browser while the requests are answered by shops running in the
 * test. One window serves them all: the computer variable says which shop it talks to, and sitAt
 * switches it and signs in again. Branches a and b exchange goods through one cloud, and settle
 * carries the changes across. The tests build on each other, since the stock left by the first is
 * still counted in the last.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openShop, password, type TestShop } from '../support/business.ts'
import { testCertificate } from '../support/certificate.ts'
import { openBranches, stockAt } from '../support/cloud/branches.ts'
import { connect, settle } from '../support/cloud/desktops.ts'
import { issueCommand } from '../support/cloud/ownerCommands.ts'
import { approveRecovery } from '../support/cloud/recovery.ts'
import { faults } from '../support/cloud.ts'
import { faultsInSight } from '../support/look.ts'
import { scan, typeByHand } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { backUpToVault } from '../support/vault.ts'
import { openWindow } from '../support/window.ts'

const { cloud, a, b } = await openBranches()
let computer: TestShop = a
/**
 * The variable is read at each request, so assigning another shop redirects the open page.
 */
const window = await openWindow({ call: (...request) => computer.call(...request) }, { width: 1100, height: 700 })
after(() => Promise.all([window.close(), cloud.stop(), a.stop(), b.stop()]))
const { page } = window

/**
 * The exact name keeps 'Cancel' from matching 'Cancel transfer'. Where several elements share a
 * name, the last one in the page is taken.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true }).last()
const field = (label: string) => page.getByLabel(label, { exact: true }).last()
const sees = (text: string) => page.getByText(text).first().waitFor()
const sound = async () => assert.deepEqual(await faultsInSight(page), [])

async function sitAt(next: TestShop, screen: string): Promise<void> {
  // Must come before the reload, so that the page starts and signs in at the next shop. Clearing
  // the storage keeps the previous shop's page state from coming along.
  computer = next
  await page.evaluate(() => localStorage.clear())
  await page.reload()
  await signIn(page, 'owner')
  await page.locator('.sidebar').getByRole('button', { name: screen }).click()
}

async function pick(label: string, name: string): Promise<void> {
  await field(label).fill(name)
  await page.getByRole('listbox').getByRole('option', { name }).click()
}

async function openConnection(shop: TestShop): Promise<void> {
  await sitAt(shop, 'Settings')
  await page.getByText('Corvanet & devices').last().click()
}

test('one branch sends Soda, and the other takes it in as its Cola, after a wrong choice', async () => {
  await sitAt(a, 'Inventory')
  await page.getByRole('tab', { name: 'Transfers' }).click()
  // A transfer of 30 can be created, but its dispatch is refused for lack of stock, so it is
  // cancelled with a reason. The one of 10 is dispatched and ends the loop.
  for (const quantity of ['30', '10']) {
    await button('New transfer').click()
    await field('Destination branch').selectOption('Huye')
    await pick('Product', 'Soda')
    await field('Quantity').fill(quantity)
    await button('+ Add product').click()
    await sound()
    await button('Create transfer').click()
    await button('Dispatch').click()
    if (quantity === '10') break
    await sees('Soda: insufficient stock for transfer')
    await button('Cancel').click()
    await field('Reason for cancelling this transfer?').fill('Too many')
    await button('Cancel transfer').click()
    await sees('Transfer cancelled')
  }
  await sees('Transfer dispatched')
  await settle(a, b)

  await sitAt(b, 'Inventory')
  await page.getByRole('tab', { name: 'Transfers' }).click()
  // Nothing can be received until the incoming product is linked to one of this branch's own.
  assert.ok(await button('Receive').isDisabled())
  await pick('Link destination product: Soda', 'Soap')
  // Waiting for the title makes sure that the wrong choice was really taken before it is replaced.
  await page.getByTitle('Soap · pcs').waitFor()
  await pick('Link destination product: Soda', 'Cola')
  await page.getByTitle('Cola · pcs').waitFor()
  await sound()
  await button('Receive').click()
  await sees('Transfer received')
  // The 10 pieces landed on Cola alone; the first choice, Soap, got none.
  assert.deepEqual([a, b].map(stockAt), [{ Soda: 14 }, { Soap: 0, Cola: 15 }])
})

test('a transfer waits for the goods that were scanned and not found', async () => {
  a.sql("UPDATE products SET barcode = '6001001000008' WHERE name = 'Soda'")
  await sitAt(a, 'Inventory')
  await page.getByRole('tab', { name: 'Transfers' }).click()
  await button('New transfer').click()
  await field('Destination branch').selectOption('Huye')
  // The first code was just given to Soda, and the second belongs to no product. The quantity is
  // typed by hand after each scan.
  for (const [code, quantity] of [
    ['6001001000008', '3'],
    ['4006381333931', '5'],
  ] as const) {
    await scan(page, code)
    await typeByHand(page, quantity)
    await page.keyboard.press('Enter')
  }
  await button('Create transfer').click()
  await button('Cancel').click()
  // The form was closed without creating the transfer, yet it opens again with the unknown line
  // still in it.
  await button('New transfer').click()
  await sees('No product in use has this name or code.')
  await sound()
  await button('Create transfer').click()
  // The refused form leads to the line at fault: its product field has the focus and still holds
  // the scanned code.
  assert.equal(await field('Product').and(page.locator(':focus')).inputValue(), '4006381333931')
  // Counting starts at zero, so this removes the second line and leaves the 3 pieces of Soda.
  await page.getByRole('button', { name: 'Remove line' }).nth(1).click()
  await button('Create transfer').click()
  await sees('Stock transfer created')
  await page.getByRole('row', { name: /Soda · 3 pcs/ }).waitFor()
})

test('the owner finds a request without asking for it, approves it, and forgets the connection', async (context) => {
  const now = new Date('2026-03-02T08:00:00Z')
  const secure = await connect(await openShop({ now, trust: (await testCertificate()).cert }), { secure: true })
  context.after(() => Promise.all([secure.cloud.stop(), secure.desktop.stop()]))
  // The cloud's commands get the same time as the shop's clock.
  secure.cloud.ownerCommands.time = now
  const ask = (message: string) => issueCommand(secure.cloud, secure.desktop.deviceId, 'operational_ack', { message })
  const first = ask('Count the crates')
  await secure.desktop.sync()
  await openConnection(secure.desktop)
  await button('Review the Owner requests').click()
  await sees('Count the crates')
  await sound()
  await button('Approve on this device').click()
  // The confirmation repeats the name of the button behind it, so the search is limited to the
  // dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Approve on this device' }).click()
  await sees('Applied and confirmed by this device.')
  // Applied on the device isn't enough: the cloud must have got the receipt as well.
  assert.equal(first.receipt?.state, 'applied')
  await sees('No received requests await approval.')

  ask('Lock the back door')
  // This time a sync alone brings the request into view, without opening the review again.
  await button('Sync now').press('Enter')
  await sees('Lock the back door')
  await button('Forget this PC connection').press('Enter')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Forget this PC connection' }).click()
  await sees('Working offline — Cloud not connected')
})

test('a recovery takes another grant until a backup is in place, and is resumed from then on', async (context) => {
  await settle(a)
  const keyFile = await backUpToVault(a)
  const replacement = await openShop({ setup: { shopName: 'Stand-in' } })
  context.after(() => replacement.stop())
  replacement.platform.chooseFile(keyFile)
  await replacement.asOwner('continuity', 'importRecoveryKey')
  // The first try fails while downloading the backup, before anything of the old shop is in place.
  cloud.failNext(`/continuity/backups/${cloud.backups.at(-1)?.id}/download`, faults.answer(410))
  await openConnection(replacement)
  await button('Set up the connection').click()
  for (const fold of ['Advanced / support', 'Advanced recovery / support'])
    await page.getByText(fold, { exact: true }).click()
  await field('Server URL').fill(cloud.url)
  await field('Owner password').fill(password)
  const claim = async ({ grant }: { grant: string }) => {
    await field('One-time recovery grant').fill(grant)
    await button('Recover onto this device').click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Recover onto this device' }).click()
  }
  await claim(approveRecovery(cloud, a.deviceId))
  await sees('backup_download_http_410')
  await sees('A recovery is already active.')
  await sound()
  // The first grant went into the failed try. Another is accepted, although a recovery is shown as
  // active.
  const approved = approveRecovery(cloud, a.deviceId)
  // Now the failure comes at a later step, after which the recovery must be resumed and not
  // claimed again.
  cloud.failNext('/bootstrap', faults.answer(503))
  await claim(approved)
  // Or the panel's poll has found everybody signed out already.
  await page.getByText('recovery_http_503').or(page.locator('input[autocomplete="username"]')).waitFor()
  // The button may have gone with the session. This clicks it if it is there and, unlike a normal
  // click, doesn't wait for it.
  await page.getByText('Refresh status').evaluateAll((buttons: HTMLElement[]) => buttons[0]?.click())
  await page.getByRole('heading', { name: 'Kigali Corner Shop' }).waitFor()
  assert.equal(await page.getByText('Your session has expired').count(), 0)

  await openConnection(replacement)
  await button('Finish the recovery').click()
  // Resuming needs the owner's password but no further grant.
  assert.ok(await field('One-time recovery grant').isDisabled())
  await field('Owner password').fill(password)
  await button('Resume recovery').click()
  await sees('Replacement-device recovery completed.')
  // Soda is still 14, because the transfer of 3 was created but never dispatched. It is the second
  // grant that ends up completed.
  assert.deepEqual([stockAt(replacement), approved.completed], [{ Soda: 14 }, true])
})
