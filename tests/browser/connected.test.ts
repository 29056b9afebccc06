import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { TestApp } from '../support/app.ts'
import { openShop, password } from '../support/business.ts'
import { cloudFor } from '../support/cloud/desktops.ts'
import { approveJoins, openSharedShop } from '../support/cloud/sharedShop.ts'
import { faults } from '../support/cloud.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

const shared = await openSharedShop()
let computer: TestApp = shared.desktop
/**
 * The closure reads `computer` on each call, so assigning another one redirects the open window
 * without building a new one.
 */
const window = await openWindow({ call: (...request) => computer.call(...request) }, { width: 1100, height: 700 })
const { page } = window
after(() => Promise.all([window.close(), shared.stop()]))

async function sitAt(next: TestApp): Promise<void> {
  // What the page stored belongs to the computer before. It is cleared first, and the reload comes
  // last, so that the page starts afresh on the new one.
  await page.evaluate(() => localStorage.clear())
  computer = next
  await page.reload()
}

/**
 * Takes the last match, as the same name can occur more than once on the page. With a pattern for
 * a name, `exact` has no effect.
 */
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click()
const shows = (text: string | RegExp) => page.getByText(text).first().waitFor()

const wizards = [
  {
    language: 'English',
    code: 'Business Code',
    next: 'Continue',
    check: 'Check and continue',
    offline: 'cannot be reached',
    waiting: 'approval is being secured',
  },
  {
    language: 'Kinyarwanda',
    code: 'Kode y’ubucuruzi',
    next: 'Komeza',
    check: 'Genzura ukomeze',
    offline: 'Internet ntiyabonetse',
    waiting: 'Kwemeza iyi mudasobwa',
  },
]

// Registers one test for each language. Each joins with a new computer, so the second doesn't
// depend on what the first one stored there.
for (const { language, code, next, check, offline, waiting } of wizards)
  test(`a cashier brings a new computer into the business, and signs in there without the cloud (${language})`, async () => {
    const { cloud } = shared
    await sitAt(await shared.newComputer())
    await press(/^Join an existing business/)
    await press(language)
    // Typed in small letters on purpose: the code has to be accepted as people write it.
    await page.getByLabel(code).fill('zelq-7k4m')
    await page.keyboard.press('Enter')
    await page.keyboard.type('till')
    await page.keyboard.press('Enter')
    await page.keyboard.type('not the password')
    await press(next)
    await shows('(ORV-JOIN-102)')
    const typed = page.locator('[autocomplete="current-password"]')
    // The wrong password is not cleared by hand. If it stayed in front of the new text, the join
    // could not go on.
    await typed.click()
    await page.keyboard.type(password)
    cloud.failNext('/staff-auth/challenge', faults.noConnection)
    await typed.press('Enter')
    await shows(offline)
    // After the lost connection the cursor is back in the password field with the text kept, so a
    // bare Enter is enough to try again.
    await typed.and(page.locator(':focus')).waitFor()
    await page.keyboard.press('Enter')
    await shows(waiting)
    await shows('Main branch')
    assert.deepEqual(await faultsInSight(page), [])

    approveJoins(cloud)
    // The join is approved, but the business doesn't share its settings yet. The wizard must stop
    // with advice, and go on once sharing is turned on.
    cloud.sharing.domains.settings = false
    await press(check)
    const advice = page.locator('.notice.warning > div')
    // Text that is taller than its box would be cut off or need scrolling.
    assert.ok(await advice.evaluate(({ scrollHeight, clientHeight }) => scrollHeight <= clientHeight))
    cloud.sharing.domains.settings = true
    await press(check)
    await page.getByRole('heading', { name: 'Kigali Corner Shop' }).waitFor()
    // From here the cloud is out of reach for this one device, so signing in and showing the
    // products must work from what it already holds.
    cloud.cutOff.add(computer.sql('SELECT device_id FROM v2_sync_enrollment')[0].device_id)
    await signIn(page, 'till')
    await shows('Soda')
    // The single row expected also shows that there is exactly one product, with the stock and the
    // three active staff brought over.
    const held = 'SELECT (SELECT COUNT(*) FROM users WHERE is_active) AS staff, stock_quantity AS soda FROM products'
    assert.deepEqual(computer.sql(held), [{ staff: 3, soda: 24 }])
  })

async function openPanel(): Promise<void> {
  await signIn(page, 'owner')
  await page.locator('.sidebar').getByText('Settings').click()
  await page.locator('[data-section="sync"] > details > summary').click()
}

test('the owner is led to settings that differ, and the form takes those that were accepted', async () => {
  const { cloud, desktop } = shared
  const [held = ''] = cloud.configurations
  // Makes a second revision in the cloud with 900 while the desktop gets 700, so that the next
  // sync finds two different values. The replacement relies on the first revision holding exactly
  // this text.
  cloud.configurations.push(held.replace('"cash_variance_tolerance":500', '"cash_variance_tolerance":900'))
  desktop.sql('UPDATE business_settings SET cash_variance_tolerance = 700')
  await desktop.runJob('sync')
  await sitAt(desktop)
  await openPanel()
  await press('Review the shared settings')
  await press('Compare with Cloud')
  await page.getByRole('row', { name: /cash variance tolerance 700 900/i }).waitFor()
  assert.deepEqual(await faultsInSight(page), [])
  await press('Use reviewed Cloud settings')
  // The button in the confirmation has the same name as the one that opened it, so the search is
  // limited to the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Use reviewed Cloud settings' }).click()
  await shows('Shared settings saved.')
  // Saving the form straight away shows whether it took over the accepted value. A form that still
  // held 700 would send that back as revision 3, which is index 2 in the list.
  await page.locator('.settings-save button').click()
  await page.waitForFunction(() => document.querySelector('.connected')?.textContent?.includes('Revision: 3'))
  assert.equal(JSON.parse(cloud.configurations[2] ?? '').profile.cash_variance_tolerance, 900)
})

test('the owner connects a business and chooses what to share; a choice that failed is taken back', async (context) => {
  const shop = await openShop()
  const cloud = await cloudFor(shop)
  // This shop and cloud are not part of the shared ones, so the test has to stop them itself.
  context.after(() => Promise.all([shop.stop(), cloud.stop()]))
  await sitAt(shop)
  await openPanel()
  await shows('Working offline — Cloud not connected')
  await press('Set up the connection')
  // Nothing would take the other business off this computer again: a second Enter means no.
  for (const name of ['Start another business', 'Join another business']) {
    await page.getByRole('button', { name }).focus()
    await page.keyboard.press('Enter')
    await page.getByRole('alertdialog', { name: 'Put another business on this computer?' }).waitFor()
    await page.keyboard.press('Enter')
    await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  }
  assert.equal((await shop.call('workspace', 'list')).workspaces.length, 1)
  await page.getByText('Advanced / support').click()
  await page.getByLabel('Server URL').fill(cloud.url)
  await page.getByLabel('Orvanta account email').fill(cloud.account.email)
  await page.keyboard.press('Enter')
  await page.keyboard.type(cloud.account.password)
  // The failure meets the next request alone. Pressing the button again without retyping anything
  // then succeeds, so the form has kept its input.
  cloud.failNext('/account-auth/devices', faults.answer(409, { error: 'invalid_or_archived_branch' }))
  await press('Connect this business')
  await shows('Do not reset the database')
  await press('Connect this business')
  await page.getByRole('row', { name: /Shop Laptop/ }).waitFor()
  await press('Sync now')

  const sales = page.getByRole('switch', { name: /^Sales and receipts/ })
  cloud.failNext('/owner/cloud-sharing', faults.answer(503))
  await sales.click()
  await shows('Cloud sharing save failed: 503')
  // The switch shows what the cloud has accepted, so after the refusal it stands at on again.
  assert.equal(await sales.isChecked(), true)
  await sales.click()
  // Waits until the switch is off and can be used again, which means the save is done and the
  // cloud's own state can be read.
  await page.getByRole('switch', { name: /^Sales and receipts/, checked: false, disabled: false }).waitFor()
  assert.deepEqual([cloud.sharing.enabled, cloud.sharing.domains.sales], [true, false])
  await shows('Share sales and customers together')

  // Once its staff is published the desktop is managed, and everybody signs in again.
  Object.assign(cloud.staff, { offered: true, clock: new Date() })
  await shop.asOwner('syncV201', 'status')
  // The panel's own poll may have found out first.
  await page.getByText('Refresh status').evaluateAll((buttons: HTMLElement[]) => buttons[0]?.click())
  await page.locator('.entry-card').waitFor()
  await signIn(page, 'owner')
})
