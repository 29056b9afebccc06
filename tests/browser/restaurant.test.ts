/*
 * Takes a café through its work in one browser window: orders from the till to the stations and
 * back to be paid, the menu and its recipes, the evening count and the close of the day. The shop,
 * its window and the page are made once and shared, and tests lean on what earlier ones left: a
 * dish, a salesperson, the stock, even the screen that is open. Calls through asOwner and direct
 * SQL stand for another window or prepare the shop. hold, delay and fail act on the page's own
 * calls, to bring about moments that are otherwise over too soon.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { type TextKey, translator } from '../../src/ui/text/index.ts'
import { password, type TestShop } from '../support/business.ts'
import { itemsOf, type Kitchen, openCafe } from '../support/cafe.ts'
import { faultsInSight } from '../support/look.ts'
import { scan } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

let shop: TestShop
let ids: Kitchen
let window: TestWindow
let page: Page
let t = translator('en')

before(async () => {
  ;[shop, ids] = await openCafe()
  await shop.asOwner('preparedMenu', 'produce', { menuItemId: ids.samosa, quantity: 30 })
  await shop.asOwner('products', 'saveUnitConversion', { productId: ids.milk, displayUnit: 'jug', factorToBase: 0.5 })
  window = await openWindow(shop, { width: 1100, height: 700 })
  page = window.page
  // A button that is changing its colour would be judged half-way.
  await page.emulateMedia({ reducedMotion: 'reduce' })
})
after(async () => {
  await window.close()
  await shop.stop()
})

async function speak(language: 'en' | 'rw'): Promise<void> {
  shop.sql('UPDATE business_settings SET language = ?', language)
  t = translator(language)
  // Loaded anew after the change, the page starts in the new language. A reload also wipes what a
  // test has put into the page, such as its own print function.
  await page.reload()
  await signIn(page, 'owner')
}
/**
 * The default is worked out at each call, when before() has already set the page. A dialog, a
 * station or the navigation is passed where a button of theirs is meant, as the same words can
 * stand in more than one place.
 */
const button = (key: TextKey, within = page.locator('main')) =>
  within.getByRole('button', { name: t(key), exact: true })
const dialog = () => page.getByRole('dialog')
const open = (key: TextKey) => button(key, page.getByRole('navigation')).click()
const card = (name: string) => page.locator('.cards > button', { has: page.getByText(name, { exact: true }) })
/**
 * Anchored at the start, or a wait for 0 would be content with 3,900.
 */
const total = (amount: string) => page.locator('.cart output', { hasText: new RegExp(`^${amount}\\s`) }).waitFor()
const setTeaPrice = (price: number) => shop.sql('UPDATE products SET selling_price = ? WHERE id = ?', price, ids.tea)

/** Another window puts so much of a product on an order, in the place of what it had of it. */
async function orderElsewhere(orderId: number, productId: number, quantity: number): Promise<void> {
  const { items, note } = await shop.asOwner('orders', 'get', orderId)
  // An update carries the whole order: lines that stay go back by their id, and the product's own
  // line is left out and comes back as a new one, at the price of that moment. So 0 takes it off,
  // and 2 in the place of 3 teas makes a new line of 2.
  const others = items
    .filter((line: { productId: number }) => line.productId !== productId)
    .map((line: { id: number; quantity: number }) => ({ lineId: line.id, quantity: line.quantity }))
  const wanted = quantity ? itemsOf([productId, quantity]) : []
  await shop.asOwner('orders', 'update', { orderId, note, reason: 'Asked', items: [...others, ...wanted] })
}

// English comes last, because the tests that follow look for English words on the page this loop
// leaves behind.
for (const language of ['rw', 'en'] as const)
  test(`an order goes from the till to its stations and comes back to be paid (${language})`, async () => {
    setTeaPrice(900)
    await speak(language)
    await open('pos')
    // Two teas at 900 and four samosas at 300 make 3,000, for two stations.
    for (const name of ['Milk tea', 'Milk tea', 'Samosa', 'Samosa', 'Samosa', 'Samosa']) await card(name).click()
    await button('sendCommande').click()
    // The guest would get what the till doesn't know without paying.
    const answer = window.hold('catalog', 'listSellable')
    await scan(page, '5449000000996')
    await dialog().getByRole('status').waitFor()
    // Held back, the answer leaves the scanned code undecided, and until it comes the order can't
    // be sent.
    assert.ok(await button('sendToPreparation', dialog()).isDisabled())
    answer()
    await dialog()
      .getByRole('alert')
      .getByText(`${t('barcodeNotFound')} 5449000000996`)
      .waitFor()
    // Enter leads from the order's note to that of the first line, the tea, and from there to the
    // samosas. The bar's ticket shows below that No sugar went to the tea.
    for (const note of ['Table 3', 'No sugar']) {
      await page.keyboard.type(note)
      await page.keyboard.press('Enter')
    }
    await page.keyboard.type('Hot')
    await button('sendToPreparation', dialog()).click()
    await total('0')

    await open('commandes')
    await page.getByRole('button', { name: /^Table 3 · CMD-/ }).waitFor()
    const bar = page.getByRole('region', { name: 'Bar / Barista' })
    await button('printTicket', bar).click()
    await page.emulateMedia({ media: 'print' })
    await page.evaluate(() => {
      // Takes the place of the browser's own print dialog. It narrows the roll to 58 mm and leaves
      // the list's text and the width reached on the body, where the test can wait for them. CSS
      // counts 96 pixels to an inch of 25.4 mm, so 58 mm are about 219 pixels.
      globalThis.print = () => {
        const roll = document.getElementById('print')
        if (!roll) return
        roll.style.width = '58mm'
        const width = (roll.firstElementChild?.clientWidth ?? 0) / (96 / 25.4)
        document.body.dataset.printed = `${roll.querySelector('ul')?.textContent}, ${Math.round(width)} mm`
      }
    })
    assert.equal(Math.round(((await page.locator('.ticket').boundingBox())?.width ?? 0) / (96 / 25.4)), 80)
    // Once it is printed it can be closed, and the order shows its new state before the list does: a press on its buttons
    // must not get lost in between.
    window.delay('orders', 'list', 1000)
    await button('printTicket', dialog()).click()
    await page.locator('body[data-printed="2 × Milk teaNo sugar, 58 mm"]').waitFor()
    await page.emulateMedia({ media: 'screen' })
    await page.keyboard.press('Escape')
    await button('reprintTicket', bar).waitFor()
    await button('markReady', bar).click()
    await button('markReady', page.getByRole('region', { name: 'Kitchen / Chef' })).click()
    await button('markServed').waitFor()
    assert.deepEqual(await faultsInSight(page), [])

    await button('editCommande').click()
    window.delay('orders', 'list', 0)
    await dialog().getByRole('button', { name: '+' }).first().dblclick({ delay: 50 })
    const quantity = dialog().locator('.quantity input').first()
    // A dish goes by whole numbers. The 2,5 must give way to what stood there before, whatever the
    // double click on the plus made of it.
    const present = await quantity.inputValue()
    await quantity.fill('2,5')
    await quantity.press('Enter')
    await dialog().getByRole('alert').waitFor()
    assert.equal(await quantity.inputValue(), present, 'what is refused changes nothing, and says why')
    // Nor is the order saved around it, by the press that leaves the field or by an Enter behind that.
    await quantity.fill('2,5')
    await button('saveCommandeChanges', dialog()).dblclick()
    await page.keyboard.press('Enter')
    // One alert, in a dialog that is still open: neither the second press nor the Enter got past
    // the refusal.
    assert.equal(await dialog().getByRole('alert').count(), 1)
    // Chosen but not yet added, it would be missing from the order.
    const another = dialog().getByRole('combobox')
    await another.fill('shake')
    await another.press('Tab')
    assert.ok(await button('saveCommandeChanges', dialog()).isDisabled())
    await another.fill('')
    await another.press('Tab')
    // Where the dialog has room, it shrinks once the refusal is gone: this press would miss its button.
    await page.setViewportSize({ width: 1100, height: 900 })
    await quantity.fill('3')
    await button('saveCommandeChanges', dialog()).click()
    // Only the tea changed, from 2 to 3, so the bar alone has to print again. Its work is open
    // once more, and the order can't be served.
    await page.getByText(`${t('reprintChangedStations')}: Bar / Barista`).waitFor()
    await page.setViewportSize({ width: 1100, height: 700 })
    assert.equal(await button('markServed').count(), 0)

    // The order is left unpaid for a customer in a hurry.
    setTeaPrice(1000)
    await button('checkoutCommande').click()
    // 3 × 900 + 4 × 300: the order keeps the price at which the tea was ordered, though it now
    // costs 1,000.
    await total('3,900')
    // An order taken to the till is paid as it stands, so nothing can be added to it there. A new
    // sale lets it go, and the tea then has its new price.
    assert.ok(await card('Samosa').isDisabled())
    await button('newSale').click()
    await card('Milk tea').click()
    await total('1,000')
    await button('reviewCompleteSale').click()
    await button('completeSale').click()
    await button('newSale', dialog()).click()

    await open('commandes')
    await button('checkoutCommande').click()
    await button('reviewCompleteSale').click()
    window.fail('sales', 'complete', 'Not now')
    await button('checkoutCommande').click()
    await page.getByText('Not now').waitFor()
    await total('3,900')
    window.fail('sales', 'complete')
    // One tea less, at its new price. Nobody pays what stood there before, nor is sent to look for customer credit.
    const [{ id }] = (await shop.asOwner('orders', 'list', {})).rows
    // The two teas are a new line at 1,000, so 2 × 1,000 + 4 × 300 = 3,200. The first press pays
    // nothing and shows the new sum, the second pays it.
    await orderElsewhere(id, ids.tea, 2)
    await button('checkoutCommande').click()
    await page.getByText(/^(The total has changed|Igiteranyo cyahindutse)/).waitFor()
    await total('3,200')
    await button('checkoutCommande').click()
    await page.locator('.receipt', { hasText: /CMD-00000\d[\s\S]*3,200/ }).waitFor()
    await button('newSale', dialog()).click()
    await page.getByRole('heading', { name: t('currentSale') }).waitFor()
  })

test('an order that grows in another window keeps what was added, and its station what is made', async () => {
  const note = `Table 6 ${'by the window '.repeat(9)}`
  const { id } = await shop.asOwner('orders', 'create', { note, items: itemsOf([ids.tea, 2]) })
  await shop.asOwner('orders', 'updateStationStatus', { orderId: id, station: 'Bar / Barista', status: 'ready' })
  await open('commandes')
  await page.getByRole('button', { name: 'Table 6 by the window' }).getByText('window by t…').waitFor()
  await button('editCommande').waitFor()
  await orderElsewhere(id, ids.shake, 1)
  // It now stands first in the list.
  const table7 = await shop.asOwner('orders', 'create', { note: 'Table 7', items: itemsOf([ids.tea, 1]) })
  await button('editCommande').click()
  const change = dialog().getByRole('button', { name: '+' })
  // The second plus belongs to the milkshake, so the dialog shows what came in from the other
  // window, on Table 6 and not on the newer Table 7.
  await change.nth(1).click()
  await orderElsewhere(id, ids.samosa, 1)
  // A samosa came in after the dialog was opened. Saving is refused rather than dropping it, and
  // the order has to be opened again.
  await button('saveCommandeChanges', dialog()).click()
  await dialog().getByRole('alert').getByText('Edit Commande').waitFor()
  await button('cancel', dialog()).click()
  await orderElsewhere(id, ids.milk, 1)
  await button('editCommande').click()
  await change.nth(3).waitFor()
  const remove = dialog().getByRole('button', { name: /^Remove: / })
  // Counts afresh after each press, as the buttons go with their lines. Editing can't empty an
  // order, and leaving the dialog by its cancel button brings the lines back.
  while ((await remove.count()) > 0) await remove.first().click()
  await dialog().getByText('Nothing is left. Close this and use “Cancel Commande”.').waitFor()
  await button('cancel', dialog()).click()
  await button('editCommande').click()
  await change.nth(3).waitFor()
  await change.last().click()
  // The press that leaves a typed 0 saves the order without that line.
  await dialog().getByLabel('Quantity: Milk', { exact: true }).fill('0')
  await button('saveCommandeChanges', dialog()).click()
  await dialog().waitFor({ state: 'detached' })
  assert.equal(await page.getByRole('region', { name: 'Counter' }).count(), 0)
  const bar = page.getByRole('region', { name: 'Bar / Barista' })
  assert.deepEqual(await bar.getByRole('listitem').allInnerTexts(), ['2 cups × Milk tea ✓ Ready', '1 cup × Milkshake'])
  await button('printTicket', bar).click()
  await dialog().getByText('Replaces any earlier ticket').waitFor()
  assert.deepEqual(await dialog().getByRole('listitem').allInnerTexts(), ['2 × Milk tea ✓ Ready', '1 × Milkshake'])
  // What is taken off meanwhile is not made, and a ticket that is closed too early isn't on record without a paper.
  await orderElsewhere(id, ids.shake, 0)
  // The record of the print is held back while Escape is pressed. The dialog must stay until it is
  // made, as the next press on its button shows. The paper has the tea only, since the comma
  // follows right behind it.
  const recorded = window.hold('orders', 'recordTicketPrint')
  await button('printTicket', dialog()).click()
  await page.keyboard.press('Escape')
  recorded()
  await page.locator('body[data-printed^="2 × Milk tea ✓ Ready,"]').waitFor()
  await orderElsewhere(id, ids.tea, 0)
  await button('printTicket', dialog()).click()
  await page.getByText('Bar / Barista: nothing is left to prepare').waitFor()

  for (const orderId of [id, table7.id]) await shop.asOwner('orders', 'cancel', { orderId, reason: 'Left' })
  await button('editCommande').click()
  await page.getByText(/^CMD-\d+ · Cancelled$/).waitFor()
  await open('pos')
})

test('a line in another unit is not sent, and a cancelled order lets go of the till', async () => {
  await button('retailItems').click()
  await card('Milk').click()
  await page.getByLabel('Unit: Milk').selectOption({ index: 1 })
  await button('sendCommande').click()
  await button('sendToPreparation', dialog()).click()
  await dialog().getByText('Milk: to send it to preparation, choose “litre” and type 0.5').waitFor()
  await page.keyboard.press('Escape')
  await page.getByLabel('Unit: Milk').selectOption({ index: 0 })
  await button('sendCommande').click()
  await button('sendToPreparation', dialog()).click()
  await total('0')

  await open('commandes')
  const archived = dialog().getByText('Milk is archived. The Owner can reactivate it')
  // The product is archived while the order is open. Raising its quantity is then refused, and the
  // order stays at 1 litre, as the 1,000 at the till shows below.
  shop.sql('UPDATE products SET is_active = 0 WHERE id = ?', ids.milk)
  await button('editCommande').click()
  await dialog().getByLabel('Quantity: Milk', { exact: true }).fill('2')
  await page.keyboard.press('Tab')
  await button('saveCommandeChanges', dialog()).click()
  await archived.waitFor()
  await button('cancel', dialog()).click()
  shop.sql('UPDATE products SET is_active = 1 WHERE id = ?', ids.milk)
  await button('markReady').click()
  await button('markServed').click()
  // The second half of a double click finds the checkout in that place.
  await button('markServed').waitFor({ state: 'detached' })
  // This press is marked as the second of a pair and must do nothing. The checkout is then opened
  // by a click of its own.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await button('checkoutCommande').click()
  await total('1,000')
  await open('commandes')
  shop.sql('UPDATE products SET is_active = 0 WHERE id = ?', ids.milk)
  await button('checkoutCommande').click()
  await page.getByText('Milk is no longer available for checkout. The Owner can reactivate it').waitFor()
  shop.sql('UPDATE products SET is_active = 1 WHERE id = ?', ids.milk)
  await open('commandes')
  await button('cancelCommande').click()
  await dialog().getByLabel('Reason').fill('Left')
  await button('confirmCancellation', dialog()).click()
  await page.getByText('No Commandes found').waitFor()
  await open('pos')
  // The till still held the order from the checkout above. It says what became of it, and a new
  // sale makes it free again: one samosa is 300.
  await page.getByText('This Commande was cancelled').waitFor()
  await button('newSale').click()
  await card('Samosa').click()
  await total('300')
})

test('a new item gets its recipe, and never that of the item before', async () => {
  await open('menu')
  await button('addMenuItem').click()
  // As the samosa, which came last.
  assert.equal(await dialog().getByLabel('Category', { exact: true }).inputValue(), 'Snacks')
  await dialog().getByLabel('Menu item name').fill('Chapati')
  await dialog().getByLabel('Selling price').fill('200')
  await dialog().getByLabel('Serving unit').selectOption({ label: 'Custom…' })
  // Typed key by key, as a person does. The page tells of 30 cupfuls below, so the digit is
  // dropped, the capital made small and the plural added.
  await dialog().getByPlaceholder('e.g. tray').pressSequentially('Cup2ful')
  await button('addMenuItem', dialog()).click()
  await page.getByText('Recipe not configured').waitFor()
  await page.getByRole('combobox', { name: t('ingredient') }).fill('flo')
  await page.keyboard.press('Enter')
  await page.getByLabel('Quantity', { exact: true }).fill('60')
  // As high as a laptop's that enlarges its writing.
  await page.setViewportSize({ width: 1100, height: 540 })
  await page.keyboard.press('Enter')
  await page
    .getByRole('combobox', { name: t('ingredient') })
    .and(page.locator(':focus'))
    .waitFor()
  const { y = 0, height = 0 } = (await button('saveRecipe').boundingBox()) ?? {}
  assert.ok(y + height < 540, 'the recipe and its button are in sight')
  await page.setViewportSize({ width: 1100, height: 700 })
  // A sack's cost for a kilogram makes a chapati of 200 cost 1,500.
  shop.sql('UPDATE products SET cost_price = 25000 WHERE id = ?', ids.flour)
  await button('saveRecipe').click()
  await page.getByText('Available · 30 cupfuls').waitFor()
  await page.getByText('It costs more than it sells for.').waitFor()
  shop.sql('UPDATE products SET cost_price = 1100 WHERE id = ?', ids.flour)
  // Kept by kg, it looked like so much of one.
  await page.getByRole('combobox', { name: t('ingredient') }).fill('flo')
  await page.keyboard.press('Enter')
  // Meant as kilograms, but the recipe counts in grams, so it would be a thousandth of what is
  // wanted.
  await page.getByLabel('Quantity', { exact: true }).fill('0.06')
  await page.keyboard.press('Enter')
  await page.getByText('g, not kg').waitFor()
  // What is chosen but not yet added would be missing from the recipe without a word.
  const ingredient = page.getByRole('combobox', { name: t('ingredient') })
  await ingredient.fill('milk')
  await page.keyboard.press('Enter')
  await page.getByText(t('addChosenFirst')).waitFor()
  assert.ok(await button('saveRecipe').isDisabled())
  assert.deepEqual(await faultsInSight(page), [])
  await ingredient.fill('')
  await page.keyboard.press('Tab')
  await button('saveRecipe').and(page.locator(':enabled')).waitFor()

  // The recipe’s button is nearer than the price’s: “Recipe saved” would be taken for the new price.
  await button('saveRecipe').click()
  await button('saveRecipe').and(page.locator(':disabled:not([aria-busy])')).waitFor()
  const newPrice = page.getByLabel('New price').filter({ visible: true })
  await newPrice.fill('250')
  // Enter leads on to the reason and saves nothing, as the price is still 200 when the page comes
  // back to the dish.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Dearer flour')
  await page.getByRole('button', { name: /^Samosa/ }).click()
  await page.getByText('Current price: 300 RWF').waitFor()
  // The other dish shows its own price, not the 250 typed for the chapati. That waits with its
  // reason, and is there to be saved on return.
  assert.equal(await newPrice.inputValue(), '300')
  await page.getByRole('button', { name: /^Chapati/ }).click()
  await page.getByText('Current price: 200 RWF').waitFor()
  await button('updatePrice').click()
  await page.getByText('200 RWF → 250 RWF').waitFor()

  window.fail('menu', 'getRecipe', 'Not read')
  await page.getByRole('button', { name: /^Milkshake/ }).click()
  await page.getByText('Not read').waitFor()
  assert.ok(await ingredient.isDisabled())
})

test('the evening count survives late batches and sales, and is never saved under another day', async () => {
  await open('control')
  await page.getByRole('tab', { name: 'Prepared menu closing' }).click()
  const rule = page.getByLabel('End-of-day rule: Samosa')
  await rule.selectOption('carry_forward')
  await page.getByRole('button', { name: 'Submit closing report' }).click()
  // A count of 0 that is to be carried forward gets a question first. Escape leaves the report
  // unsubmitted.
  await page.getByText('Samosa: by this count, nothing is left.').waitFor()
  await page.keyboard.press('Escape')
  await rule.selectOption('expires_today')
  await page.getByLabel('Physical remaining: Samosa').fill('24')
  const date = page.getByLabel('Business date')
  const unsaved = page.locator('.counts').getByText('Not saved yet')
  // The other day shows zeros and nothing unsaved. Back on today, the 24 is still there and still
  // marked as unsaved.
  const today = await date.inputValue()
  await date.fill('01/01/2020')
  await page.locator('.counts input[value="0"]').first().waitFor()
  await unsaved.waitFor({ state: 'hidden' })
  await date.fill(today)
  await page.locator('.counts input[value="24"]').waitFor()
  await unsaved.waitFor()
  await page.getByLabel('Quantity made').fill('5')
  await page.getByRole('button', { name: 'Record production batch' }).click()
  // 30 made less 8 sold in the two passes of the first test leaves 22, and the new batch makes it
  // 27. The count of 24 is 3 short of that.
  await page.locator('.counts .badge', { hasText: '-3' }).waitFor()
  await page.getByLabel('Waste: Samosa').fill('2')
  assert.deepEqual(await faultsInSight(page), [])
  // The reason is typed while the draft is on its way. It has to outlast the answer, and shows up
  // in the row checked below.
  const draft = window.hold('preparedMenu', 'save')
  await page.getByRole('button', { name: 'Save draft' }).click()
  await page.getByLabel('Waste reason: Samosa').fill('Burnt')
  draft()
  await page.getByText('Prepared-menu count saved.').waitFor()
  // In another window.
  await shop.asOwner('sales', 'complete', { items: itemsOf([ids.samosa, 3]) })
  const submit = window.hold('preparedMenu', 'submit')
  await page.getByRole('button', { name: 'Submit closing report' }).click()
  await page.keyboard.press('Enter')
  await page.getByLabel('Physical remaining: Samosa').fill('12')
  submit()
  await page.getByText('Correction required?').waitFor()
  await page.locator('.counts').getByText('21', { exact: true }).waitFor()
  // The three sold since take the count from 24 to 21. By the books 27 less 3 leaves 24, and less
  // 2 wasted 22, which gives the variance of -1. The 12 typed while the report was on its way
  // counts for nothing.
  assert.deepEqual(
    shop.sql(`SELECT physical_remaining AS remaining, variance_quantity AS variance, waste_reason AS why
      FROM prepared_menu_report_lines`),
    [{ remaining: 21, variance: -1, why: 'Burnt' }],
  )
  await page.getByText('what is recorded now can’t be sold tomorrow').waitFor()
  await page.getByLabel('Quantity made').fill('4')
  await page.getByRole('button', { name: 'Record production batch' }).click()
  // Four made after the report are added to the count: 21 + 4 = 25. Reopened, the report starts
  // from that.
  await page.locator('.counts').getByText('25', { exact: true }).waitFor()
  await page.getByPlaceholder('Reason for reopening').fill('Counted twice')
  await page.keyboard.press('Enter')
  assert.equal(await page.getByLabel('Physical remaining: Samosa').inputValue(), '25')

  window.fail('preparedMenu', 'get', 'Not read')
  await page.getByLabel('Business date').fill('01/01/2020')
  await page.getByText('Not read').waitFor()
  // Without the day's figures there is no count to fill in, so none can be saved under a day that
  // wasn't read.
  assert.equal(await page.locator('.counts').count(), 0)
})

test('Enter leads down the kitchen’s count, and saves it once behind the last dish', async () => {
  const makeChapati = "UPDATE products SET menu_production_mode = ? WHERE name = 'Chapati'"
  shop.sql(makeChapati, 'batch_prepared')
  window.fail('preparedMenu', 'get')
  await page.reload()
  await signIn(page, 'owner')
  await open('control')
  await page.getByRole('tab', { name: 'Prepared menu closing' }).click()
  await page.getByLabel('Physical remaining: Chapati').click()
  // 33 goes to the chapati, 12 to the samosa, and the Enter behind that saves. The second Enter
  // and the 7 come after it and must change neither number.
  for (const keys of ['33', 'Enter', '12', 'Enter', 'Enter', '7'])
    await (keys === 'Enter' ? page.keyboard.press(keys) : page.keyboard.type(keys))
  await page.getByText('Prepared-menu count saved.').waitFor()
  assert.deepEqual(
    shop.sql('SELECT physical_remaining AS servings FROM prepared_menu_report_lines ORDER BY servings'),
    [{ servings: 12 }, { servings: 33 }],
  )
  shop.sql(makeChapati, 'made_to_order')
})

test('before a day is closed, the tables that have not paid by then are named', async () => {
  const tables: number[] = []
  for (const table of [1, 2, 3, 4, 5, 6, 7]) {
    const order = { note: `Table ${table}`, items: itemsOf([ids.tea, 1]) }
    tables.push((await shop.asOwner('orders', 'create', order)).id)
  }
  shop.sql("UPDATE service_orders SET created_at = datetime(created_at, '-1 day') WHERE note = 'Table 2'")
  await page.getByRole('tab', { name: t('dailyClosing') }).click()
  // Opens the question, reads it and leaves by Escape, so the day stays open. Order numbers become
  // # to keep the comparison free of them.
  const question = async () => {
    await button('closeBusinessDay').click()
    const words = await page.getByRole('alertdialog').innerText()
    await page.keyboard.press('Escape')
    return words.replace(/CMD-\d+/g, '#')
  }
  const named = 'figures: Table 7 · #, Table 6 · #, Table 5 · #, Table 4 · #, Table 3 · #, Table 2 · #'
  // Six orders are named, and the seventh becomes “and others”. Once Table 1 has paid there are
  // just six, and those words go.
  assert.ok((await question()).includes(`${named} and others.`))
  await shop.asOwner('sales', 'complete', { serviceOrderId: tables[0] })
  assert.ok((await question()).includes(`${named}. `), 'one has paid since the page was opened')
  window.fail('orders', 'list', 'The disk is busy')
  assert.match(await question(), /^(?!.*#).*cannot be undone/s, 'the day can be closed all the same')
  await page.getByText('The disk is busy').waitFor()
  window.fail('orders', 'list')
  await page.getByLabel(t('date'), { exact: true }).fill('01/01/2020')
  await button('closeBusinessDay').and(page.locator(':enabled')).waitFor()
  assert.ok(!(await question()).includes('#'))
  for (const orderId of tables.slice(1)) await shop.asOwner('orders', 'cancel', { orderId, reason: 'Left' })
})

test('a salesperson has the changed price of an order approved where it is paid', async () => {
  shop.sql("UPDATE business_settings SET salesperson_price_override_policy = 'owner_approval'")
  shop.sql('UPDATE products SET min_sell_price = 700 WHERE id = ?', ids.tea)
  await shop.staff('salesperson', 'eric')
  await page.reload()
  await signIn(page, 'eric')
  const mustCome = dialog().getByText('The owner must be here to approve it')
  await card('Milk tea').click()
  await button('sendCommande').click()
  // The button shows that the dialog is there. Without that wait a count of 0 would prove nothing.
  await button('sendToPreparation', dialog()).waitFor()
  assert.equal(await mustCome.count(), 0)
  await page.keyboard.press('Escape')
  const sendAtOtherPrice = async () => {
    await button('changeSalePrice').click()
    await dialog().getByLabel('Actual selling price').fill('700')
    await dialog().getByLabel('Reason').fill('Regular')
    // Enter would lead to the owner's approval, which is given here only where the order is paid.
    await dialog().getByRole('button', { name: 'Apply price' }).click()
    await button('sendCommande').click()
    await mustCome.waitFor()
    await button('sendToPreparation', dialog()).click()
  }
  await sendAtOtherPrice()
  await total('0')
  await open('commandes')
  await button('checkoutCommande').click()
  await button('reviewCompleteSale').click()
  // The salesperson stays signed in, and the owner gives name and password at the till for this
  // payment.
  await page.getByLabel('Username').fill('owner')
  await page.getByLabel('Password', { exact: true }).fill(password)
  await button('checkoutCommande').click()
  await page.locator('.receipt', { hasText: '700' }).waitFor()

  // No salesperson may take the payment of the owner's own price here.
  shop.sql("UPDATE business_settings SET salesperson_price_override_policy = 'none'")
  await page.reload()
  await signIn(page, 'owner')
  await open('pos')
  await card('Milk tea').click()
  await sendAtOtherPrice()
})

test('the prepared menu that a salesperson left open moves on to the new day, but never over an unsaved count', async () => {
  window.fail('preparedMenu', 'get')
  // Puts a batch on the day before, which then has something to count but no submitted report.
  shop.sql("UPDATE prepared_menu_productions SET business_date = '2026-05-14' WHERE id = 1")
  // Months count from 0, so 4 is May. The page starts ten minutes before midnight, and the test
  // moves it on from there.
  await page.clock.install({ time: new Date(2026, 4, 15, 23, 50) })
  await page.reload()
  await signIn(page, 'eric')
  await open('control')
  await page.getByRole('tab', { name: 'Prepared menu closing' }).click()
  const remaining = page.getByLabel('Physical remaining: Samosa')
  const note = page.getByLabel('Closing note')
  const made = page.getByLabel('Quantity made')
  const typed = () => Promise.all([remaining, note, made].map((field) => field.inputValue()))
  const forgotten = page.getByText('Yesterday’s count was not submitted')
  await forgotten.waitFor()
  await made.fill('12')
  // 20:00 is minutes and seconds, so it becomes 00:10 on 16 May. The 12 in the batch field doesn't
  // hold the page back, and it isn't lost either.
  await page.clock.fastForward('20:00')
  await page.locator('input[value="16/05/2026"]').waitFor()
  await forgotten.waitFor({ state: 'detached' })

  await remaining.fill('24')
  await note.fill('Two fell')
  // 24 hours on, it is 17 May. This time a count and a note are unsaved, so the page stays on the
  // old day until the move is confirmed in a question.
  await page.clock.fastForward('24:00:00')
  await page.getByText('The day ended before this count was saved').waitFor()
  assert.deepEqual(await typed(), ['24', 'Two fell', '12'])
  assert.deepEqual(await faultsInSight(page), [])
  await page.getByRole('button', { name: 'Go to the new day' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Go to the new day' }).click()
  await page.locator('input[value="17/05/2026"]').waitFor()
  // The count and its note belonged to the old day and are gone. The 12 was not part of them.
  assert.deepEqual(await typed(), ['0', '', '12'])
})

test('an order that is paid elsewhere stays in sight for its other ticket, but not for the next party', async () => {
  const order = (note: string) =>
    shop.asOwner('orders', 'create', { note, items: itemsOf([ids.tea, 1], [ids.milk, 1]) })
  const shown = (note: string) => page.locator('.record-head').getByText(note, { exact: true }).waitFor()
  // A changed search leaves the old list marked as outdated until the new one has come. Only then
  // does it mean something which order is in sight.
  const lookFor = async (words: string, note = words) => {
    await page.getByPlaceholder(t('searchCommandes')).fill(words)
    await page.locator('[data-outdated]').first().waitFor({ state: 'detached' })
    await shown(note)
  }
  const findNothing = async () => {
    await page.getByPlaceholder(t('searchCommandes')).fill('Table 3')
    await page.getByText(t('noCommandes')).waitFor()
  }
  const print = async (station: string, line: string) => {
    await page.getByRole('region', { name: station }).getByRole('button').first().click()
    await button('printTicket', dialog()).click()
    await page.locator(`body[data-printed="${line}"]`).waitFor()
    // The record of the print has to be made first, or Escape would leave the dialog open.
    await dialog().locator('[aria-busy]').waitFor({ state: 'detached' })
    await page.keyboard.press('Escape')
  }
  shop.sql('UPDATE products SET stock_quantity = 9 WHERE id = ?', ids.milk)
  const { id: second } = await order('Table 2')
  const { id: serviceOrderId } = await order('Table 1')
  await page.evaluate(() => {
    globalThis.print = () => {
      document.body.dataset.printed = document.querySelector('#print ul')?.textContent ?? ''
    }
  })
  // What could not be read comes by itself, as the list does.
  window.fail('orders', 'get', 'Not read')
  await open('commandes')
  await page.getByText('Not read').waitFor()
  window.fail('orders', 'get')
  // The clock of the test before still rules the page's timers, so three seconds pass at once and
  // the page reads again.
  await page.clock.fastForward(3000)
  await lookFor('Table 1')

  await shop.asOwner('sales', 'complete', { serviceOrderId })
  await button('markReady').first().click()
  await page.getByText('This Commande can no longer be changed').waitFor()
  await button('markReady').first().waitFor({ state: 'detached' })
  await print('Bar / Barista', '1 × Milk tea')
  await page.getByText(t('noCommandes')).waitFor()
  await print('Counter', '1 × Milk')
  // The list is empty, yet the paid order stayed open while the counter's ticket had still to be
  // printed.
  await shown('Table 1')

  await order('Table 1 again')
  await lookFor('Table 2')
  // Emptying the search keeps the order that was chosen, though a newer one stands first, and even
  // an empty list in between doesn't lose it.
  await lookFor('', 'Table 2')
  await findNothing()
  await lookFor('', 'Table 2')
  // Both notes begin with these words, but the paid order must not come back for them: the new
  // party's is shown.
  await lookFor('Table 1', 'Table 1 again')

  // Nor does one give way that was chosen while the list was on its way.
  await lookFor('', 'Table 1 again')
  const answer = window.hold('orders', 'list')
  // The press leads to a new list, which is held back. Meanwhile Table 2 is chosen and then paid
  // elsewhere. When the list comes without it, it must stay in sight.
  await button('markReady').first().click()
  await page.getByRole('button', { name: 'Table 2' }).click()
  await shown('Table 2')
  await shop.asOwner('sales', 'complete', { serviceOrderId: second })
  answer()
  await page.getByRole('button', { name: 'Table 2' }).waitFor({ state: 'detached' })
  await shown('Table 2')
  await findNothing()
  await lookFor('', 'Table 2')

  // A cancelled one does, and the next search doesn't bring it back.
  await order('Table 5')
  await lookFor('Table 1 again')
  await button('cancelCommande').click()
  await dialog().getByLabel('Reason').fill('Left')
  await button('confirmCancellation', dialog()).click()
  await page.getByText(t('noCommandes')).waitFor()
  await lookFor('', 'Table 5')
})
