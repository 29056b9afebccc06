/** Forms of a page that stands open while another window or computer changes what they show. */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openCafe } from '../support/cafe.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('a save changes what was typed, and all else stays as another window has left it', async () => {
  const [shop, ids] = await openCafe()
  await shop.staff('owner', 'eric')
  const vat = { name: 'VAT', ratePercent: 16, isDefault: true }
  // The id is kept so that the other window can later change this very profile instead of adding a
  // second one.
  const { id: vatId } = await shop.asOwner('tenders', 'saveTaxProfile', vat)
  const window = await openWindow(shop, { width: 1100, height: 700 })
  const { page } = window
  const body = page.locator('body')
  const dialog = page.getByRole('dialog')
  const row = (name: string) => page.getByRole('row', { name })
  const press = (name: string, within = body) => within.getByRole('button', { name, exact: true }).first().click()
  const fill = (label: string, text: string) => page.getByLabel(label, { exact: true }).first().fill(text)
  const sees = (text: string) => page.getByText(text).first().waitFor()
  // Writes straight to the database, so the open page gets no answer from which it could learn the
  // new prices.
  const setPrices = (id: number, cost: number, price: number) =>
    shop.sql(
      'UPDATE products SET cost_price = ?, selling_price = ?, max_sell_price = 9000 WHERE id = ?',
      cost,
      price,
      id,
    )
  const pricesOf = (id: number) =>
    Object.values(
      shop.sql('SELECT cost_price, selling_price, min_sell_price, max_sell_price FROM products WHERE id = ?', id)[0],
    )
  try {
    await signIn(page, 'owner')

    await press('Inventory')
    await row('Milk').waitFor()
    setPrices(ids.milk, 880, 1100)
    await press('Edit', row('Milk'))
    // The dialog must have read 1,100 before the next line makes it 1,200. Otherwise it would open
    // with the new price, and nothing in it would be stale.
    await dialog.locator('input[value="1100"]').waitFor()
    setPrices(ids.milk, 900, 1200)
    await fill('Low-stock threshold', '2')
    await press('Save changes')
    await sees('Product updated')
    // Only the threshold was typed. A form that sent back all it had shown would have put 880 and
    // 1,100 here again.
    assert.deepEqual(pricesOf(ids.milk), [900, 1200, null, 9000])

    // Whoever types on at once neither loses a digit nor types behind the price that comes late.
    await page.getByRole('button', { name: 'Update price: 1,200 RWF' }).waitFor()
    setPrices(ids.milk, 900, 1300)
    const answer = window.hold('products', 'list')
    await press('Update price: 1,200 RWF')
    await fill('Minimum price', '1000')
    await fill('Reason', 'Season')
    // The field has the focus before the held list is let go. The late 1,300 must then arrive in
    // it without taking the focus, and 1350 must replace it rather than be added behind it.
    await page.getByLabel('New price').focus()
    answer()
    await dialog.locator('input[value="1300"]:focus').waitFor()
    await page.keyboard.type('1350')
    await sees('Current price: 1,300 RWF')
    await press('Update price', dialog)
    await sees('Price updated')
    assert.deepEqual(pricesOf(ids.milk), [900, 1350, 1000, 9000])

    await press('Menu')
    await page.getByRole('button', { name: /Milkshake/ }).click()
    await row('Milk 350 ml').waitFor()
    setPrices(ids.shake, 280, 2600)
    const components = [{ ingredientProductId: ids.milk, quantity: 300, unit: 'ml' }]
    const leaves = { ingredientProductId: ids.leaves, quantity: 2, unit: 'g' }
    // The page still shows 350 ml of milk and no tea leaves. Its save adds only oil, so the result
    // must be the other window's 300 and 2, followed by the page's own 5.
    await shop.asOwner('menu', 'setRecipe', { menuItemId: ids.shake, components: [...components, leaves] })
    await fill('Minimum price', '2000')
    await fill('Reason', 'Season')
    await press('Update price')
    await sees('Current price: 2,600 RWF')
    assert.deepEqual(pricesOf(ids.shake).slice(1), [2600, 2000, 9000])
    await fill('Ingredient / raw material', 'Oil')
    await page.keyboard.press('Enter')
    await fill('Quantity', '5')
    await press('Add')
    await press('Save recipe')
    await row('Tea leaves 2 g').waitFor()
    assert.deepEqual(
      shop.sql('SELECT quantity FROM menu_recipes WHERE menu_item_id = ? ORDER BY id', ids.shake).map(Object.values),
      [[300], [2], [5]],
    )
    // What was taken out once is not taken out again with the next change, also if that one was made too early.
    const saved = window.hold('menu', 'setRecipe')
    // The first save carries the removal of the leaves and is held while the oil is taken out too.
    // Then the other window brings the leaves back. The second save may remove only the oil, so
    // the leaves must still be there at the end.
    await press('Remove', row('Tea leaves 2 g'))
    await press('Save recipe')
    await press('Remove', row('Oil 5'))
    saved()
    // The save button must be idle again first, or the next press could fall into the save that is
    // still running.
    await page.locator('.panel-foot [aria-busy]').waitFor({ state: 'detached' })
    await shop.asOwner('menu', 'setRecipe', { menuItemId: ids.shake, components: [...components, leaves] })
    await press('Save recipe')
    await row('Tea leaves 2 g').waitFor()

    await press('Staff')
    await row('eric').waitFor()
    // The open list still knows eric as an owner. Saving just a new name must not make him one
    // again.
    shop.sql("UPDATE users SET role = 'salesperson' WHERE username = 'eric'")
    await press('Edit', row('eric'))
    await fill('Full name', 'Eric Mugabo')
    await press('Save changes')
    await row('Eric Mugabo @eric · Salesperson').waitFor()

    await press('Management')
    await page.getByRole('tab', { name: 'Payment methods' }).click()
    const momo = page.getByRole('form', { name: 'MOMO' })
    // Waiting for "Active" makes sure that the form has loaded the old state before the database
    // switches the method off.
    await momo.getByText('Active').waitFor()
    shop.sql("UPDATE payment_methods SET is_active = 0 WHERE code = 'momo'")
    await momo.getByRole('textbox').fill('Phone money')
    await press('Save', momo)
    await momo.getByText('Disabled').waitFor()

    await press('Settings')
    await fill('Search settings', 'tax')
    await press('Edit', row('VAT 16%'))
    await page.locator('input[value="16"]').waitFor()
    // The form shows 16 while the other window saves 18. As only the name is typed, the row must
    // end with the new name and the other window's rate.
    await shop.asOwner('tenders', 'saveTaxProfile', { ...vat, id: vatId, ratePercent: 18 })
    await fill('Tax name', 'Standard VAT')
    await press('Save tax profile')
    await row('Standard VAT 18%').waitFor()
  } finally {
    await window.close()
    await shop.stop()
  }
})
