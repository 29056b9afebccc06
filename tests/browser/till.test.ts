import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openShop, type TestShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

let shop: TestShop
let window: TestWindow
let page: Page

before(async () => {
  shop = await openShop()
  for (const [name, barcode, sellingPrice, openingStock] of [
    ['Soda', '6001234567890', 500, 24],
    ['Milk', '6009876543210', 1200, 2],
    ['Bread', '', 800, 10],
    ['Sample', '', 0, 5],
  ])
    await shop.asOwner('products', 'create', {
      name,
      barcode,
      sellingPrice,
      openingStock,
      costPrice: 0,
      category: 'Food',
    })
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await shop.staff('salesperson', 'eric')
  window = await openWindow(shop, { width: 1100, height: 700 })
  page = window.page
  window.delay('catalog', 'listSellable', 400)
  await signIn(page, 'eric')
  await page.getByRole('searchbox').waitFor()
})
after(async () => {
  await window.close()
  await shop.stop()
})

const scan = async (code: string) => {
  await page.keyboard.type(code, { delay: 5 })
  await page.keyboard.press('Enter')
}
const cart = () => page.getByRole('region', { name: 'Current sale' })
const salesSoFar = () => shop.sql('SELECT COUNT(*) AS sales, MAX(total) AS highest FROM sales')[0]

test('a sale from the first scan to the printed receipt takes no mouse', async () => {
  const { keyboard } = page
  const noise: string[] = []
  page.on('console', (message) => noise.push(message.text()))
  page.on('pageerror', (error) => noise.push(error.message))
  // The first customer is served before the products are there.
  for (const code of ['6001234567890', '6001234567890', '6009876543210']) await scan(code)
  window.delay('catalog', 'listSellable', 0)
  await scan('123')
  await page.getByText('No item matches that barcode or SKU.').waitFor()
  // The code that was not found is overwritten, not prolonged.
  await scan('6009876543210')
  await scan('6009876543210')
  await page.getByText('Quantity cannot exceed the available limit (2).').waitFor()

  await keyboard.type('brea')
  await page.getByRole('button', { name: 'Soda' }).waitFor({ state: 'hidden' })
  for (const _ of ['All categories', 'Food', 'Bread']) await keyboard.press('Tab')
  await keyboard.press('Enter')
  await cart().getByText('4,200 RWF').waitFor()
  assert.deepEqual(await faultsInSight(page), [])

  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Complete sale' }).waitFor()
  assert.deepEqual(await faultsInSight(page), [])
  assert.equal(await cart().getByText('No default tax applies').count(), 0, 'a shop without taxes is no riddle')
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  const receipt = page.getByRole('dialog', { name: 'Sales receipt' })
  await receipt.waitFor()
  // The next customer's first item must not press a button of this one.
  await scan('6001234567890')
  await receipt.waitFor()

  // What the printer would get: the sheet is taken away again once it is printed.
  await page.evaluate(() => {
    globalThis.print = () => {
      const sheet = document.getElementById('print')?.cloneNode(true)
      if (sheet) setTimeout(() => document.body.append(sheet))
      console.log('printed')
    }
  })
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.locator('#print').waitFor({ state: 'attached' })
  const pdf = await page.pdf({ preferCSSPageSize: true })
  assert.equal(pdf.toString('latin1').match(/\/Type\s*\/Page\b/g)?.length, 1)
  await page.emulateMedia({ media: 'print' })
  // biome-ignore lint/performance/useDomNodeTextContent: only what is drawn gets onto paper
  const printed = await page.evaluate(() => document.body.innerText.replace(/\s+/g, ' '))
  assert.match(printed, /^Kigali Corner Shop Sales .* Soda RWF 1,000 .* Total RWF 4,200 .* ORVANTA$/)
  await page.emulateMedia({ media: 'screen' })

  // Nor must it print once more.
  await scan('6001234567890')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await cart().getByText('Cart is empty').waitFor()
  await page.getByRole('button', { name: 'Soda Food · 22 pcs' }).waitFor()
  await scan('6001234567890')
  await cart().getByText('500 RWF × 1').waitFor()
  assert.deepEqual(noise, ['printed'])
})

test('a scan finds its way into the cart wherever the cursor stands', async () => {
  await cart().getByRole('button', { name: '+' }).click()
  await scan('6001234567890')
  await cart().getByText('500 RWF × 3').waitFor()
  await cart().getByLabel('Quantity: Soda').click()
  await page.keyboard.type('3')
  await scan('6001234567890')
  await cart().getByText('500 RWF × 4').waitFor()
  await page.getByRole('button', { name: 'Food', exact: true }).click()
  await scan('6001234567890')
  await cart().getByText('500 RWF × 5').waitFor()
})

test('every one of a cashier’s quick presses counts', async () => {
  for (const [control, quantity] of [
    [page.getByRole('button', { name: /^Soda/ }), '8'],
    [cart().getByRole('button', { name: '−' }), '5'],
    [cart().getByRole('button', { name: '+' }), '8'],
  ] as const) {
    await control.click({ clickCount: 3 })
    assert.equal(await cart().getByLabel('Quantity: Soda').inputValue(), quantity)
  }
})

test('impatience, typing errors and free items each make one right sale', async () => {
  window.delay('sales', 'complete', 300)
  const { sales } = salesSoFar()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Record sale' }).dblclick()
  // Scanned too early: it must not vanish into the sale that is being recorded.
  await scan('6009876543210')
  await page.getByRole('button', { name: 'New sale' }).click()
  assert.deepEqual(salesSoFar(), { sales: sales + 1, highest: 4200 })
  window.delay('sales', 'complete', 0)

  await page.getByRole('button', { name: 'Sample' }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('button', { name: 'New sale' }).click()
  assert.equal(salesSoFar().sales, sales + 2)

  await page.getByRole('button', { name: 'Bread' }).click()
  await cart().getByLabel('Quantity: Bread').fill('3')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByLabel('Customer credit').check()
  const paidNow = page.getByLabel('Amount paid now')
  await paidNow.fill('24000')
  await page.getByText('Payments cannot exceed the sale total.').waitFor()
  assert.ok(await page.getByRole('button', { name: 'Record sale' }).isDisabled())
  await paidNow.fill('400')
  await page.getByLabel('Customer name').fill('Jean Mugabo')
  window.fail('sales', 'complete', 'Bread: only 1 pcs available after tender commitments')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByText('Bread: only 1 pcs available').waitFor()
  window.fail('sales', 'complete')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('dialog').getByText('Amount due').waitFor()
  assert.deepEqual(
    shop.sql(
      'SELECT credit_customer_name AS debtor, total, settlement_status AS status FROM sales ORDER BY id DESC LIMIT 1',
    ),
    [{ debtor: 'Jean Mugabo', total: 2400, status: 'part_paid' }],
  )
})

test('the owner’s password is never shown at the till, and goes with the prices that it was typed for', async () => {
  await page.getByRole('button', { name: 'New sale' }).click()
  shop.sql("UPDATE business_settings SET salesperson_price_override_policy = 'owner_approval'")
  shop.sql('UPDATE products SET min_sell_price = 400')
  await page.getByRole('button', { name: 'Logout' }).click()
  await signIn(page, 'eric')
  const password = page.getByLabel('Password', { exact: true })
  const changePrice = () => page.getByRole('button', { name: 'Change sale price' }).first().click()
  await scan('6001234567890')
  await changePrice()
  await page.getByLabel('Actual selling price').fill('450')
  await page.getByLabel('Reason').fill('Regular customer')
  await password.fill('correct horse')
  await page.getByRole('button', { name: 'Apply price' }).click()
  await changePrice()
  assert.equal(await password.inputValue(), 'correct horse')
  assert.equal(await page.getByRole('button', { name: 'Show' }).count(), 0)
  await page.getByRole('button', { name: 'Apply price' }).click()
  // The next customer's first item comes before the last one's goes, so the cart is never empty.
  await page.getByRole('button', { name: 'Bread' }).click()
  await cart().getByRole('button', { name: '−' }).first().click()
  await changePrice()
  assert.equal(await password.inputValue(), '')
  await page.keyboard.press('Escape')
})

test('a default tax that has run out is missed until the cashier has chosen', async () => {
  const ended = {
    name: 'VAT',
    ratePercent: 18,
    effectiveFrom: '2020-01-01',
    effectiveTo: '2020-12-31',
    isDefault: true,
  }
  await shop.asOwner('tenders', 'saveTaxProfile', ended)
  await page.getByRole('button', { name: 'Logout' }).click()
  await signIn(page, 'eric')
  await scan('6001234567890')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const notice = cart().getByText('No default tax applies today.')
  await notice.waitFor()
  await cart().getByRole('button', { name: 'Currency & tax' }).click()
  await page.getByLabel('Tax treatment').selectOption('No tax')
  await notice.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Record sale' }).click()
})

test('a refused sale can be tried again at once, at the taxes of now', async () => {
  await page.getByRole('button', { name: 'New sale' }).click()
  const vat = (rateBps: number) => ({
    name: 'VAT',
    treatment: 'STANDARD_RATED',
    priceMode: 'exclusive',
    effectiveFrom: '2020-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps }],
  })
  const { id, revision } = await shop.asOwner('taxPolicy', 'saveGroup', vat(1800))
  await shop.asOwner('taxPolicy', 'assign', { scope: 'business', scopeId: 0, groupId: id })
  await scan('6001234567890')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByText('590 RWF').waitFor()
  await shop.asOwner('taxPolicy', 'saveGroup', { ...vat(1000), id, expectedRevision: revision })
  const record = page.getByRole('button', { name: 'Record sale' })
  await record.click()
  await page.getByText('The tax policy or cart changed after preview. Review the checkout and retry.').waitFor()
  await cart().getByText('550 RWF').waitFor()
  await record.click()
  await page.getByRole('dialog').getByText('RWF 550').first().waitFor()
  await page.getByRole('button', { name: 'New sale' }).click()
})

test('without its tax profiles the till says what to do, however often they fail', async () => {
  window.fail('tenders', 'taxProfiles', 'database is locked')
  await page.getByRole('button', { name: 'Logout' }).click()
  await signIn(page, 'eric')
  await page.getByRole('alert').getByText('database is locked').waitFor()
  await scan('6001234567890')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const record = page.getByRole('button', { name: 'Record sale' })
  await record.click()
  await page.getByText('Tax configuration did not load. Retry before posting a sale.').waitFor()
  window.fail('tenders', 'taxProfiles')
  await record.click()
  await record.click()
  await page.getByRole('dialog', { name: 'Sales receipt' }).waitFor()
})

test('a long catalogue shows its first cards ahead, and a code from its end is still found', async () => {
  const create = (name: string, category: string, barcode = '') =>
    shop.asOwner('products', 'create', { name, category, barcode, costPrice: 0, sellingPrice: 100, openingStock: 5 })
  for (let number = 10; number < 75; number++) await create(`Apple ${number}`, 'Apples')
  await create('Zinc', 'Tools', '6005550001112')
  window.delay('catalog', 'listSellable', 400)
  await page.reload()
  await signIn(page, 'eric')
  await page.getByRole('button', { name: 'Apple 10' }).click()
  await scan('6005550001112')
  for (const name of ['Apple 10', 'Zinc']) await cart().getByText(name).waitFor()
  await page.getByRole('button', { name: 'Tools' }).waitFor()
})
