/*
 * Opens the settings page of one shop in one browser window and checks, after each step, what the
 * page shows or what the shop has stored. The tests share this window, the shop and its data, and
 * run in the order written: a later one starts from the layout, the typed values and the stored
 * settings that its predecessors left. Changes from elsewhere are played by writing to the shop
 * directly while the page stays open. Slow answers are played by holding a call back until the
 * test has typed on. The last test wipes the business, so nothing that needs its data can follow.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openShop, password } from '../support/business.ts'
import { logoDataUrl } from '../support/logo.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

const shop = await openShop()
const window = await openWindow(shop, { width: 1100, height: 700 })
const { page } = window
// The window goes first, so that the page isn't left open on a shop that has stopped.
after(async () => {
  await window.close()
  await shop.stop()
})

/**
 * Exact, because “Save” would otherwise also match “Save Tender permissions” and “Save expense
 * settings”.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const section = (key: string) => page.locator(`[data-section="${key}"]`)
/**
 * It only flips a section, so the caller has to know whether that stands open or closed.
 */
const toggle = (key: string) => section(key).locator('summary').first().click()
/**
 * Counts a section by its own direct child being open, not by something open deeper inside it. It
 * reads at once without waiting, so what it is to see must be on the page before.
 */
const openSections = () =>
  page.locator('[data-section]:has(> [open])').evaluateAll((open) => open.map((row) => row.dataset.section))
const stored = () => shop.asOwner('settings', 'get')
const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)

/**
 * Needed again after every reload, which ends the sign-in. Waiting for the first section keeps the
 * next step from acting on a page that isn't drawn yet.
 */
async function openSettings() {
  await signIn(page, 'owner')
  await button('Settings').click()
  await section('business').waitFor()
}

test('a search finds sections in both layouts, and the page remembers its layout and what was open', async () => {
  await openSettings()
  await toggle('returns')
  await page.getByLabel('Refund approval threshold').waitFor()
  await page.getByLabel('Search settings').fill('cash')
  await page.getByText('3 matching sections').waitFor()
  assert.deepEqual(await openSections(), ['pos', 'cash', 'closing'])
  await button('Collapse all').click()
  assert.deepEqual(await openSections(), [])

  await button('Classic').click()
  // The search for “cash” found pos, cash and closing; Enter leads the focus to the first of them.
  await page.getByLabel('Search settings').press('Enter')
  await page.locator('#settings-classic-pos:focus').waitFor()
  await page.getByRole('region', { name: 'Local backups' }).waitFor()
  await sound('classic')

  // No layout is chosen between the reload and the wait below, so what appears there is the
  // remembered one.
  await page.reload()
  await openSettings()
  await page.getByText('Operational controls').waitFor()
  await button('Grouped').click()
  // “returns” was opened by hand before the search. What the search opened, and “Collapse all”
  // during it, leave no trace in what is remembered.
  assert.deepEqual(await openSections(), ['business', 'returns'])
})

test('a save keeps what has changed since the sign-in, and a refused one shows what is stored', async () => {
  await button('Management').click()
  // Written while another page is shown: Settings has to read the stored values when it opens, not
  // reuse those from the sign-in.
  shop.sql('UPDATE business_settings SET refund_approval_threshold = 20000')
  await button('Settings').click()
  assert.equal(await page.getByLabel('Refund approval threshold').inputValue(), '20000')

  const name = page.getByRole('textbox', { name: 'Business name' })
  await name.fill('')
  await toggle('business')
  // A closed section takes its fields out of the page, yet the emptied name must still reach the
  // save and be refused.
  await name.waitFor({ state: 'detached' })
  await button('Save').click()
  await page.getByRole('alert').getByText('Shop name is required').waitFor()
  await button('Expand all').click()
  assert.equal(await name.inputValue(), 'Kigali Corner Shop')

  // Read before anything is typed, to show below that the unreadable “12,500 F” changed nothing.
  const { stockVarianceApprovalThreshold } = await stored()
  // A space between the thousands is accepted: “45 000” is stored as 45000.
  await page.getByLabel('Cash variance tolerance').fill('45 000')
  // What can't be read holds up the whole form, and once its section is closed it was never typed.
  await page.getByLabel('Stock variance alert threshold').fill('12,500 F')
  await button('Save').click()
  await page.getByText('Enter a number.').waitFor()
  await toggle('inventory')
  // Off and on again, so the choice of sections ends as it was but their order may not.
  for (const _ of ['off', 'on']) await button('Cash & payments').click()
  // Arrives from another desktop while the page is open.
  shop.sql('UPDATE business_settings SET refund_approval_threshold = 15000')
  await button('Save').click()
  await page.getByText('Settings saved').waitFor()
  const now = await stored()
  // The page still showed 20000 for the refunds when it saved. That 15000 survives means the save
  // carries what was changed here, not the whole form.
  assert.deepEqual(
    [now.refundApprovalThreshold, now.stockVarianceApprovalThreshold, now.cashVarianceTolerance],
    [15000, stockVarianceApprovalThreshold, 45000],
  )
  // The order counts too: switched off and on again, cash stands last.
  assert.deepEqual(now.closingReportSections, ['performance', 'purchases', 'control', 'staff', 'cash'])
})

test('what is typed during a slow save is neither lost nor saved unasked', async () => {
  const { refundApprovalThreshold } = await stored()
  const threshold = page.getByLabel('Refund approval threshold')
  const unsent = page.getByText('What you changed during the save is not saved yet.')
  // From here the save stays unanswered until goOn() is called, which gives the test time to type
  // into a form that is being saved.
  const goOn = window.hold('settings', 'update')
  const dollar = button('USD · US Dollar')
  await page.getByLabel('Cash variance tolerance').fill('700')
  await dollar.click()
  await button('Save').click()
  await threshold.fill('9000')
  // On before the save and off during it: the answer brings the dollar as chosen, and the page
  // must keep the later click as an unsent change.
  await dollar.click()
  goOn()
  await unsent.waitFor()
  // Leaving the field is one more moment at which the typed 9000 could give way to the stored
  // value.
  await threshold.blur()
  assert.equal(await threshold.inputValue(), '9000')
  const saved = await stored()
  // The 700 was there when the save was sent, the 9000 was not, so the refund threshold is still
  // the one read at the start.
  assert.deepEqual([saved.cashVarianceTolerance, saved.refundApprovalThreshold], [700, refundApprovalThreshold])
  await button('Save').click()
  // The notice goes once the second save is through; reading the shop earlier could still find the
  // old threshold.
  await unsent.waitFor({ state: 'detached' })
  assert.equal((await stored()).refundApprovalThreshold, 9000)
  assert.equal(await dollar.getAttribute('aria-pressed'), 'false')
})

test('tender permissions save twice in a row, and never over a change made elsewhere', async () => {
  const save = async (outcome: string) => {
    await button('Save Tender permissions').click()
    await section('tenders').getByText(outcome).waitFor()
  }
  // Typed into the main form and left unsaved, to show that saving the permissions doesn't draw
  // that form anew.
  await page.getByLabel('Phone').fill('0788 000 111')
  await page.getByLabel('Tender module').selectOption('enabled')
  await save('saved on this computer')
  await page.getByLabel('Inventory Manager: Manage Tenders').check()
  await save('saved on this computer')
  const { tenderPolicy } = await stored()
  // Two saves make revision 2. The second is accepted only if the page took over the revision that
  // the first one produced.
  assert.deepEqual([tenderPolicy.revision, tenderPolicy.inventoryManager.manage], [2, true])
  assert.equal(await page.getByLabel('Phone').inputValue(), '0788 000 111')

  // This save uses up revision 2, which the page still holds, so the page's own next save must be
  // refused instead of overwriting it.
  await shop.asOwner('tenderPolicy', 'save', { ...tenderPolicy, enabled: null, expectedRevision: 2 })
  await save('reload before saving')
  await button('Reload current permissions').click()
  // An option inside a closed list doesn't count as visible, so the wait asks for its presence
  // only. “profile” is how the page shows the null saved above.
  await page.getByLabel('Tender module').locator('[value="profile"]:checked').waitFor({ state: 'attached' })
})

test('whoever leaves with something unsaved is told so, and “Save” waits for a tax that is typed', async () => {
  const phone = page.getByLabel('Phone')
  const rate = page.getByLabel('Rate (%)')
  const held = page.getByText('The tax typed below isn’t saved yet.')
  const leave = async () => {
    await button('Management').click()
    await button('Settings').click()
  }
  // Empty is what is stored, so clearing the number left by the test before means that nothing is
  // unsaved, and leaving gives no notice.
  await phone.fill('')
  await leave()
  await phone.fill('0788 000 222')
  await leave()
  const lost = page.getByText('What you changed in Settings was not saved')
  await lost.waitFor()
  assert.equal(await lost.count(), 1, 'the first time, nothing was changed')
  // What was typed is dropped on leaving, not kept for the return.
  assert.equal(await phone.inputValue(), '')

  // What another panel holds is not the tax.
  await page.getByLabel('Allow staff to record operating expenses').check()
  await rate.fill('18')
  await button('Save').click()
  await held.waitFor()
  // Unlike the unreadable threshold earlier, a typed rate outlives the closing of its section, and
  // it goes on holding up the save, here one sent by Enter from another field.
  await toggle('taxes')
  await page.getByLabel('Search settings').fill('phone')
  await phone.press('Enter')
  await held.waitFor()
  await page.getByLabel('Search settings').fill('')
  await toggle('taxes')
  assert.equal(await rate.inputValue(), '18')
  await button('Clear editor').click()
  await button('Save').click()
  await page.getByText('Settings saved').waitFor()
})

test('the expense policy and the tax profiles save on their own, also in the classic layout', async () => {
  await button('Classic').click()
  await page.getByLabel('Allow staff to record operating expenses').check()
  await page.getByLabel('Maximum per expense (').fill('5000')
  await page.getByLabel('Daily spending limit').fill('4000')
  // A day's limit of 4000 can't hold a single expense of 5000. An equal limit is enough, as the
  // next value shows.
  assert.equal(await button('Save expense settings').isDisabled(), true)
  await page.getByLabel('Daily spending limit').fill('5000')
  await page.keyboard.press('Enter')
  await page.getByLabel('Company Mobile Money').check()
  const answer = window.hold('staffOperating', 'savePolicy')
  await button('Save expense settings').click()
  const late = page.getByLabel('Require receipt')
  // Ticked after the save was sent: the answer, which knows nothing of it, must not clear it.
  await late.check()
  answer()
  await page.getByText('Expense policy saved').waitFor()
  assert.ok(await late.isChecked())
  const policy = await shop.asOwner('staffOperating', 'policy')
  assert.deepEqual([policy.maxPerDay, policy.allowedPaymentMethods], [5000, ['cash', 'momo']])
  // Whoever stops it may take the sources away first.
  const [cash, allow] = ['Cash from employee', 'Allow staff to record'].map((label) => page.getByLabel(label))
  for (const box of [cash, page.getByLabel('Company Mobile Money'), allow]) await box?.uncheck()
  await button('Save expense settings').click()
  await allow?.check()
  // Allowing it again finds cash ticked, though it was taken away before the save. The stored
  // policy stays off, since this last tick isn't saved.
  await cash?.and(page.locator(':checked')).waitFor()
  assert.equal((await shop.asOwner('staffOperating', 'policy')).enabled, false)

  await page.getByLabel('Treatment naming shortcut').selectOption('Standard-rated VAT')
  await page.getByLabel('Rate (%)').fill('18')
  // Added on top, 18% of 1,000 is 180, hence 1,180. Contained in the price it is 1,000 × 18 / 118
  // = 152.54, rounded to 153.
  await page.getByText('A price of 1,000 RWF becomes 1,180 RWF.').waitFor()
  await page.getByLabel('Price mode').selectOption('inclusive')
  await page.getByText('A price of 1,000 RWF stays; 153 RWF of it is tax.').waitFor()
  await page.getByLabel('Rate (%)').press('Enter')
  const vat = page.getByRole('row', { name: /Standard-rated VAT 18% .* Yes/ })
  await vat.waitFor()
  assert.equal(await page.getByLabel('Default for new work').isChecked(), false, 'the next rate is for some sales')
  await vat.getByRole('button').click()
  await page.getByLabel('Rate (%)').fill('0.5')
  await page.getByLabel('Effective from').fill('01/01/2020')
  // The 31 can only be a day, so dates are read day first. The period lies in the past, which
  // leaves no default for today.
  await page.getByLabel('Effective to').fill('31/12/2020')
  await page.keyboard.press('Enter')
  await page.getByRole('row', { name: 'Standard-rated VAT 0.5%' }).waitFor()
  const lacksDefault = section('taxes').getByText('No default profile is effective today')
  await lacksDefault.waitFor()
  // Still two rows: the edit changed the 18% profile in place and added none.
  assert.equal(await section('taxes').locator('tbody tr').count(), 2)

  const exempt = { name: 'Exempt', treatment: 'EXEMPT', priceMode: 'inclusive', effectiveFrom: '2020-01-01' }
  const { id: groupId } = await shop.asOwner('taxPolicy', 'saveGroup', { ...exempt, isActive: true, components: [] })
  // With a group assigned to the whole business, sales no longer need a default profile, so the
  // warning has to go.
  await shop.asOwner('taxPolicy', 'assign', { scope: 'business', scopeId: 0, groupId })
  await section('taxes').getByRole('row', { name: 'No tax' }).getByRole('button').click()
  await section('taxes').getByText('Sales take their taxes from Inventory').waitFor()
  assert.equal(await lacksDefault.count(), 0)
  // The phone number typed and abandoned in the test before was not carried along by the panels'
  // own saves.
  assert.equal((await stored()).contactPhone, null)
})

test('the default tax is handed over to an active profile, never dropped', async () => {
  const [active, isDefault] = [page.getByLabel('Active for new work'), page.getByLabel('Default for new work')]
  const vat = 'Standard-rated VAT'
  const edit = async (name: string, status = 'Active') => {
    const row = section('taxes').getByRole('row', { name })
    await row.getByRole('button').click()
    // Exact, because “Inactive” contains “active” and would match as well. The wait for the name
    // shows that the editor holds this profile before a box is touched.
    await row.getByText(status, { exact: true }).waitFor()
    await page.locator(`input[value="${name}"]`).waitFor()
  }
  const save = async () => {
    await button('Save tax profile').click()
    await page.getByText('Tax profile saved for new work.').waitFor()
    const profiles = await shop.asOwner('tenders', 'taxProfiles')
    return profiles.map((profile: { name: string; isActive: number; isDefault: number }) =>
      [profile.name, profile.isActive, profile.isDefault].join(' '),
    )
  }
  await edit(vat)
  // The default can be neither retired nor unticked on its own profile; it moves only when another
  // one takes it.
  for (const tick of [active, isDefault]) assert.ok((await tick.isChecked()) && (await tick.isDisabled()))
  await edit('No tax')
  await active.uncheck()
  assert.ok(await isDefault.isDisabled())
  // Another window makes it the default meanwhile.
  const [{ id }] = shop.sql("SELECT id FROM tender_tax_profiles WHERE name = 'No tax'")
  await shop.asOwner('tenders', 'saveTaxProfile', { id, name: 'No tax', ratePercent: 0, isDefault: true })
  // The page sent “No tax” as inactive, but it had become the default meanwhile, so it stays
  // active.
  assert.deepEqual(await save(), ['No tax 1 1', `${vat} 1 0`])

  await edit(vat)
  await isDefault.check()
  await save()
  // Possible now, since the default was handed to the other profile first.
  await edit('No tax')
  await active.uncheck()
  assert.deepEqual(await save(), [`${vat} 1 1`, 'No tax 0 0'])

  // Another desktop has retired its default.
  shop.sql('UPDATE tender_tax_profiles SET is_active = 0')
  await edit(vat, 'Inactive')
  assert.ok(!(await isDefault.isChecked()))
  await active.check()
  // The profile that is made active also becomes the default, without its box being ticked by
  // hand, as no active one was left to hold it. The retired “No tax” stays beside an active one of
  // the same name.
  assert.deepEqual(await save(), [`${vat} 1 1`, 'No tax 1 0', 'No tax 0 0'])
})

test('a sale that waits on credit can be paid once the owner has switched debts off', async () => {
  await shop.asOwner('products', 'create', { name: 'Soap', costPrice: 600, sellingPrice: 900, openingStock: 5 })
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  // The switch was set behind the page's back; the reload makes it start with debts allowed, so
  // that credit can be chosen.
  await page.reload()
  await signIn(page, 'owner')
  await button('Point of Sale').click()
  await page.getByRole('button', { name: 'Soap' }).click()
  await button('Review & complete sale').click()
  await page.getByLabel('Customer credit').check()
  await button('Settings').click()
  await page.getByLabel('Amadeni / Debts').uncheck()
  await button('Save').click()
  await page.getByText('Settings saved').waitFor()
  await button('Point of Sale').click()
  // The sale was left with credit chosen, a way to pay that is gone by now. The review must offer
  // cash instead of holding on to it.
  await button('Review & complete sale').click()
  await button('Cash').waitFor()
  await button('Settings').click()
})

test('a currency, a logo and Kinyarwanda hold as soon as they are saved', async () => {
  const chooseLogo = (mimeType: string, buffer: Buffer) =>
    page.locator('input[type="file"]').setInputFiles({ name: 'logo', mimeType, buffer })
  // One byte over the limit. The size is refused before the type, so the small file below is what
  // brings up the complaint about GIF.
  await chooseLogo('image/gif', Buffer.alloc(2_000_001))
  await page.getByText('must be smaller than 2 MB').waitFor()
  await chooseLogo('image/gif', Buffer.alloc(9))
  await page.getByText('Use a PNG, JPG or WebP image.').waitFor()
  // The slice starts at the comma of the data URL, which the base64 decoder skips.
  const bytesOf = (address: string) => Buffer.from(address.slice(address.indexOf(',')), 'base64')
  // What follows a picture isn't seen, but makes the file too long for the other desktops.
  await chooseLogo('image/jpeg', Buffer.concat([bytesOf(logoDataUrl('jpeg')), Buffer.alloc(400_000)]))
  const drawnAnew = page.locator('.settings-box img[src^="data:image/jpeg"]').first()
  const [length = 0, width] = await drawnAnew.evaluate(async (picture: HTMLImageElement) => {
    await picture.decode()
    return [picture.src.length, picture.naturalWidth]
  })
  // In base64 the 400,000 added bytes alone would take over 533,000 characters, so only a picture
  // drawn anew, without them, fits.
  assert.ok(length <= 500_000)
  assert.equal(width, 60)
  const logo = logoDataUrl('png')
  await chooseLogo('image/png', bytesOf(logo))
  await page.getByLabel('Print logo on receipts').check()
  await page.getByRole('button', { name: /^USD/ }).click()
  // Another desktop deals in yuan meanwhile.
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'CNY' }] })
  // Prices and tills count whole units: a dollar of 100 cents can't be their base.
  assert.deepEqual(await page.getByLabel('Base / reporting currency').locator('option').allTextContents(), [
    'RWF · Rwandan Franc',
  ])
  await toggle('tenders')
  await page.getByLabel('Salesperson: Manage sourcing').check()
  await page.getByLabel('Language').selectOption('rw')
  await button('Save').click()

  await page.getByRole('heading', { level: 1, name: 'Igenamiterere' }).waitFor()
  assert.ok(await page.getByLabel('Umugurisha: Gushaka ibicuruzwa').isChecked(), 'what a panel holds stays in it')
  // The small PNG is kept exactly as it was chosen.
  assert.equal(await page.locator('.sidebar-logo').getAttribute('src'), logo)
  assert.equal((await stored()).receiptLogoEnabled, true)
  const enabled = 'SELECT currency_code AS code FROM business_currencies WHERE is_enabled = 1 ORDER BY 1'
  // The save adds the dollar and leaves the yuan on, though this page never chose it.
  assert.deepEqual(shop.sql(enabled), [{ code: 'CNY' }, { code: 'RWF' }, { code: 'USD' }])
  await sound('classic in Kinyarwanda')
  await button('Mu matsinda').click()
  await page.getByRole('region', { name: 'Local backups' }).waitFor()
  await sound('grouped in Kinyarwanda')

  const titles = page.locator('[data-section] > details > summary b')
  // The titles are read once, before the first search narrows the list. Each must find its own
  // section in the language of the page.
  for (const title of await titles.allInnerTexts()) {
    await page.getByRole('searchbox').fill(title)
    await titles.getByText(title, { exact: true }).waitFor()
  }
  // Emptied so that the next test finds the whole page again.
  await page.getByRole('searchbox').fill('')
})

test('a fresh start needs the password and the phrase of the page’s language, and leads to the setup', async () => {
  const dialog = page.getByRole('dialog')
  const reset = dialog.locator('[type="submit"]')
  await button('Tangira amakuru bundi bushya').click()
  await dialog.locator('[type="password"]').fill('a wrong one')
  await dialog.getByLabel('Andika GUTANGIRA').fill('RESET BUSINESS')
  // The English phrase doesn't count on a page in Kinyarwanda. The right one does, whatever its
  // case and the spaces around it.
  assert.equal(await reset.isDisabled(), true)
  await dialog.getByLabel('Andika GUTANGIRA').fill(' gutangira bundi bushya ')
  // The button opens with a wrong password too: that is judged only once it is sent.
  await reset.click()
  await dialog.getByText('Ijambo ry’ibanga rya nyir’ubucuruzi si ryo.').waitFor()
  await sound('reset')
  await dialog.locator('[type="password"]').fill(password)
  // The phrase typed before the refusal still stands, so only the password had to be typed again.
  await reset.click()
  // Whether to start or to join is asked again only where nobody was ever set up: a reset raises the data's epoch.
  await page.getByRole('heading', { name: 'Set up your business', exact: true }).waitFor()
})
