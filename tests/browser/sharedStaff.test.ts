/*
 * Drives one shared business through its window, against a cloud the test can change, interrupt
 * and cut off. A staff change made on the device is published by the owner, then a password is
 * reset while the cloud gives no connection, and finally a cashier signs in on a device whose
 * staff access has run out. The steps build on one another: the cloud's state, the device's
 * passwords and its clock carry over from each to the next.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openSharedShop, signInAt } from '../support/cloud/sharedShop.ts'
import { faults } from '../support/cloud.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('the owner reviews and publishes the staff, resets a shared password, and a cashier is told when the lease is over', async () => {
  const { cloud, desktop, account, userId, later, stop } = await openSharedShop()
  await desktop.asOwner('users', 'update', { userId: userId('stock'), fullName: 'Eric Mugisha', role: 'salesperson' })
  // The cloud moves on by one revision after the local edit, so the publishing below meets a staff
  // list newer than the one the device knew.
  cloud.staff.revision++
  const { page, close } = await openWindow(desktop)
  const dialog = page.getByRole('dialog')
  await signIn(page, 'owner')
  await page.locator('.sidebar').getByRole('button', { name: 'Staff', exact: true }).click()

  await page.getByRole('button', { name: 'Add staff member' }).click()
  await dialog.getByText('counts once you choose “Publish staff to business”').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Publish staff to business' }).click()
  await dialog.getByLabel('Owner portal email').fill(account.email)
  // Both steps ask for the password afresh. Waiting for the disabled button of that name shows
  // that the step has come with its field still empty; without it the second password could be
  // typed into the first step.
  for (const button of ['Confirm', 'Approve these changes and publish']) {
    const submit = dialog.getByRole('button', { name: button, disabled: true })
    await submit.waitFor()
    await dialog.getByLabel('Password', { exact: true }).fill(account.password)
    await page.keyboard.press('Enter')
  }
  await page.getByText('3 employees published').waitFor()
  assert.ok([...cloud.staff.members.values()].some(({ full_name }) => full_name === 'Eric Mugisha'))

  // Only the sending is interrupted: the new password must already work on this device, which the
  // sign-in as till confirms.
  cloud.failNext('/staff-provisioning', faults.noConnection)
  await page.getByRole('row', { name: '@till' }).getByRole('button', { name: 'Reset password' }).click()
  await dialog.getByLabel('New password').fill('a new secret')
  await dialog.getByLabel('Owner email').fill(account.email)
  await dialog.getByLabel('Owner account password').fill(account.password)
  await page.keyboard.press('Enter')
  await page.getByText('Password changed. Connect to renew staff access on this device.').waitFor()
  await signInAt(desktop, 'till', 'a new secret')

  // The device is cut off before time moves on, otherwise it could renew its staff access in
  // between.
  cloud.cutOff.add(desktop.deviceId)
  later(25 * 60)
  await page.reload()
  await signIn(page, 'stock')
  await page.getByText('Staff access on this device needs renewal').first().waitFor()
  await close()
  await stop()
})
