/*
 * Takes one employee through the owner's staff screen in a browser: adding, a new role, a new
 * password, switching off and finding again, after the owner's own name has been changed. The
 * steps build on one another, because the employee added midway is the one that all later steps
 * look for. Most steps wait for a text or row before going on, so that the next click meets a
 * settled page. Whatever fails, the window is closed before the shop is stopped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('the owner keeps the staff in Kinyarwanda, on the smallest window', async () => {
  // Date counts months from 0, so 10 is November. Day 5 and month 11 differ, so a page that puts
  // the month first would show 11/05/2026 and fail below.
  const shop = await openShop({ now: new Date(2026, 10, 5, 12, 5, 9), setup: { language: 'rw' } })
  await shop.staff('salesperson', 'eric')
  const { page, close } = await openWindow(shop, { width: 1100, height: 700 })
  const dialog = page.getByRole('dialog')
  const row = (name: string) => page.getByRole('row', { name })
  const names = () => page.locator('tbody b').allTextContents()
  const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)
  try {
    await signIn(page, 'owner')
    await page.getByRole('navigation').getByRole('button', { name: 'Abakozi' }).click()

    // The 5th of November, though the engine speaks American English and knows no Kinyarwanda.
    assert.match(await row('eric').innerText(), /05\/11\/2026/)
    assert.equal(await row('owner').getByRole('button', { name: 'Zimya' }).isDisabled(), true)
    await sound('list')

    await row('owner').getByRole('button', { name: 'Hindura', exact: true }).click()
    await dialog.getByLabel('Amazina yombi').fill('Aline Ingabire')
    await page.keyboard.press('Enter')
    await page.locator('.sidebar-user').getByText('Aline Ingabire').waitFor()

    await page.getByRole('button', { name: 'Ongeraho umukozi' }).click()
    await dialog.getByLabel('Amazina yombi').fill('Diane Mukamana')
    // The shop already has "eric", so the capitals show that login names are compared without
    // regard to case. The dialog stays open after the refusal, and only this field has to be typed
    // again.
    await dialog.getByLabel('Izina ryo kwinjira').fill('ERIC')
    await dialog.getByLabel("Ijambo ry'ibanga").fill('first secret')
    await dialog.getByRole('button', { name: 'Ongeraho umukozi' }).click()
    await dialog.getByText('Iryo zina ryo kwinjira risanzweho').waitFor()
    await sound('add')
    await dialog.getByLabel('Izina ryo kwinjira').fill('diane')
    await page.keyboard.press('Enter')
    await row('Diane Mukamana').waitFor()

    await row('Diane').getByRole('button', { name: 'Hindura', exact: true }).click()
    await dialog.getByLabel('Inshingano').selectOption('housekeeper')
    await dialog.getByText('Nta wundi ushobora gufunga shift ye').waitFor()
    await page.keyboard.press('Enter')
    await row('Diane').getByText('Ushinzwe ububiko').waitFor()

    await row('Diane').getByRole('button', { name: 'Hindura ijambo ry’ibanga' }).click()
    const reset = dialog.getByRole('button', { name: 'Hindura ijambo ry’ibanga' })
    // Seven characters, counting the space, are too few, and the button stays disabled.
    await dialog.getByLabel('Ijambo ry’ibanga rishya').fill('7 signs')
    assert.equal(await reset.isDisabled(), true)
    await dialog.getByLabel('Ijambo ry’ibanga rishya').fill('second secret')
    await reset.click()
    await dialog.waitFor({ state: 'detached' })
    // Signing in directly at the back end proves that the new password and the role chosen earlier
    // were both stored, not merely shown.
    const signedIn = await shop.call('auth', 'login', { username: 'diane', password: 'second secret' })
    assert.equal(signedIn.user.role, 'housekeeper')

    await row('Diane').getByRole('button', { name: 'Zimya' }).click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Zimya' }).click()
    await row('Diane').getByText('Yahagaritswe').waitFor()
    await page.getByLabel('Imiterere').selectOption('disabled')
    assert.deepEqual(await names(), ['Diane Mukamana'])
    await page.getByLabel('Imiterere').selectOption('')
    await page.getByPlaceholder('Shaka umukozi…').fill('mukamana DIANE')
    assert.deepEqual(await names(), ['Diane Mukamana'])
  } finally {
    await close()
    await shop.stop()
  }
})
