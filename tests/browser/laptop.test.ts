import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { signIn } from '../support/signIn.ts'
import { openTradingShop } from '../support/tradingDay.ts'
import { openWindow } from '../support/window.ts'

const shop = await openTradingShop()
const oil = await shop.product('Sunflower cooking oil, refined, 5 L jerrycan', 9000, 12_000, { openingStock: 9 })
const { saleNumber } = await shop.sell(oil, 1)
// What a screen of 1366 x 768 leaves free.
const { page, close } = await openWindow(shop, { width: 1366, height: 690 })
after(() => Promise.all([close(), shop.stop()]))
await page.clock.setFixedTime(new Date(2026, 4, 15, 13))
await signIn(page, 'owner')
const goTo = (name: string) => page.getByRole('navigation').getByRole('button', { name, exact: true }).click()

test('a debtor’s long name folds no other row of the sales list', async () => {
  const height = async () => (await page.getByRole('row', { name: saleNumber }).boundingBox())?.height
  await goTo('Sales')
  const alone = await height()
  const debtor = 'Marie Claire Mukandayisenga'
  await shop.sell(oil, 3, { customerCredit: true, creditCustomerName: debtor, payments: [] })
  await page.getByRole('button', { name: 'Apply' }).click()
  await page.getByText(debtor).waitFor()
  assert.equal(await height(), alone)
  assert.equal(await page.locator('.table-scroll').evaluate((table) => table.scrollWidth - table.clientWidth), 0)
})

test('a table of one line has nothing to scroll to', async () => {
  await goTo('Control')
  await page.getByRole('tab', { name: 'Returns & refunds' }).click()
  await page.getByRole('searchbox').fill(saleNumber)
  await page.keyboard.press('Enter')
  await page.getByLabel('Return quantity: Sunflower').waitFor()
  const table = page.getByRole('region', { name: 'Products' })
  assert.equal(await table.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight), 0)
})
