/*
 * Works through the shop's supplier, activity and payment method screens in one browser window,
 * against one shop that runs for the whole run. Data is arranged through the page or by calls to
 * the shop as its owner, then checked in what the page shows. The tests share that window and a
 * single sign-in, made in the first test, so they only work together and in order: the third still
 * expects the search text that the first one typed.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { faultsInSight } from '../support/look.ts'
import { openBuyingShop } from '../support/purchases.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

const shop = await openBuyingShop()
const window = await openWindow(shop, { width: 1100, height: 700 })
const { page } = window
after(async () => {
  await window.close()
  await shop.stop()
})

const drawer = page.getByRole('dialog')
const row = (name: string) => page.getByRole('row', { name })
/**
 * A click needs exactly one match, so a bare press('Edit') also tells that a single supplier is
 * listed.
 */
const press = (name: string, within = page.locator('body')) => within.getByRole('button', { name, exact: true }).click()
const openTab = (name: string) => page.getByRole('tab', { name }).click()
const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)

test('a supplier is added, archived and deleted, and the activity tab tells of each', async () => {
  await signIn(page, 'owner')
  await press('Management')
  await press('Add supplier')
  await page.keyboard.type('Huye Grain')
  // Sixty-one characters are refused and the drawer stays open, so only the phone has to be put
  // right.
  await drawer.getByLabel('Phone').fill('0'.repeat(61))
  await drawer.getByLabel('Supplier preferred currency').selectOption('USD')
  await press('Add supplier', drawer)
  await drawer.getByText('Text is too long').waitFor()
  await sound('drawer')
  await drawer.getByLabel('Phone').fill('0788 000 111')
  await page.keyboard.press('Enter')
  await row('Huye Grain').getByText('USD').waitFor()
  await press('Archive', row('Huye Grain'))
  await row('Huye Grain').getByText('Disabled').waitFor()
  await sound('suppliers')
  await press('Delete', row('Huye Grain'))
  await row('Huye Grain').waitFor({ state: 'detached' })

  await openTab('Business activity')
  await row('Supplier Deleted').waitFor()
  // The latest entry stands first, so the three steps above read backwards.
  assert.deepEqual((await page.locator('tbody b').allTextContents()).slice(0, 3), [
    'Supplier Deleted',
    'Supplier Disabled',
    'Supplier Created',
  ])
  await sound('activities')
  await page.getByRole('searchbox').fill('huye')
  await row('Supplier Deleted').waitFor({ state: 'detached' })
  await row('Supplier Created').dblclick({ position: { x: 20, y: 20 } })
  await drawer.getByText('Technical details').click()
  await drawer.getByText('"preferredCurrency": "USD"').waitFor()
  await sound('activity')
  await page.keyboard.press('Escape')
})

test('a supplier who has delivered shows the deliveries and can’t be deleted', async () => {
  const items = [{ productId: shop.sugar, quantity: 2.5, unitCost: 1300 }]
  await shop.asOwner('control', 'createReceipt', { supplierId: shop.supplierId, items })
  await openTab('Suppliers')
  await press('Edit')
  await drawer.getByText('2.5 kg · 1,300 RWF/kg').waitFor()
  await press('Cancel')
  // count() doesn't wait. The drawer had to open and close first, so the list is loaded by now.
  assert.equal(await page.getByRole('button', { name: 'Delete' }).count(), 0)
})

test('deleting the only supplier of the last page shows the page before', async () => {
  // One supplier is there already, so 25 more leave a single one behind the first page, and its
  // Delete is the only one in sight.
  for (let number = 1; number <= 25; number++) await shop.asOwner('suppliers', 'create', { name: `Zone ${number}` })
  await openTab('Business activity')
  assert.equal(await page.getByRole('searchbox').inputValue(), 'huye')
  await openTab('Suppliers')
  await press('Next')
  await row('Zone 10').waitFor({ state: 'detached' })
  await press('Delete')
  await row('Zone 10').waitFor()
})

test('payment methods are renamed and switched off, but never the last one', async () => {
  const method = (code: string) => page.getByRole('form', { name: code })
  await openTab('Payment methods')
  await method('MOMO').getByRole('textbox').fill('Phone money')
  await method('CARD').getByRole('textbox').fill('Bank card')
  // A press doesn't wait for the answer to the one before it.
  const answer = window.hold('payments', 'update')
  for (const code of ['MOMO', 'CARD', 'OTHER']) await method(code).getByRole('switch').click()
  answer()
  for (const code of ['MOMO', 'CARD', 'OTHER']) await method(code).getByText('Disabled').waitFor()
  // The other three are off by now, so this press is refused and the switch has to stay on.
  await method('CASH').getByRole('switch').click()
  await page.getByText('At least one payment method must remain enabled').waitFor()
  assert.equal(await method('CASH').getByRole('switch').isChecked(), true)
  // No save button was pressed for the two names: they must be stored along with the switches.
  assert.deepEqual((await shop.asOwner('payments', 'list', true)).slice(1, 3), [
    { code: 'momo', label: 'Phone money', isActive: 0 },
    { code: 'card', label: 'Bank card', isActive: 0 },
  ])
  await sound('payment methods')
})
