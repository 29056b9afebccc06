/*
 * Plays a shop's stock work in the browser: receiving, supplier debts, import, counts, invoices
 * and product taxes. All tests share one shop, one window and one page, so stock, costs, open tabs
 * and half-filled forms pass from each test to the next, and the order can't be changed. The page
 * is driven as a user would, while direct calls and SQL play another computer or check what was
 * booked. Failed, held or delayed back-end answers bring out what happens when a reply is bad or
 * late.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { faultsInSight } from '../support/look.ts'
import { openBuyingShop, rowsOf } from '../support/purchases.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// One day in one shop: each test goes on where the last one ended.
const shop = await openBuyingShop()
await shop.staff('housekeeper')
/**
 * One window serves all tests and is closed only after the last. A test that leaves a field, a
 * supplier or a failing call behind hands it on to the next, so each must tidy up what the
 * following ones don't expect.
 */
const window = await openWindow(shop, { width: 1100, height: 700 })
after(() => window.close())
const { page } = window

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (label: string) => page.getByLabel(label, { exact: true })
// By keyboard: a toast may lie over the tabs.
const openTab = (name: string) => page.getByRole('tab', { name }).press('Enter')
const sees = (text: string) => page.getByText(text).first().waitFor()
const sound = async () => assert.deepEqual(await faultsInSight(page), [])
/**
 * Gives quantity and unit cost as one pair, read from the database, so that a wrong figure can't
 * hide behind a right display.
 */
const stock = (id: number) => rowsOf(shop, `SELECT stock_quantity, cost_price FROM products WHERE id = ${id}`)[0]

async function goTo(screen: string, tab: string): Promise<void> {
  await page.locator('.sidebar').getByRole('button', { name: screen }).click()
  await openTab(tab)
}

/**
 * The reload brings back the sign-in form and drops whatever the forms still held, while the
 * shop's data stays. That makes it the way to change the user and also to begin with empty forms.
 */
async function enter(username: string): Promise<void> {
  await page.reload()
  await signIn(page, username)
}

async function pick(name: string): Promise<void> {
  // A delivery has one picker for each line, and the last belongs to the line just added. On a
  // screen with a single picker, last and first are the same.
  const picker = page.locator('.picker input').last()
  await picker.fill(name)
  await page.getByRole('listbox').getByRole('option', { name }).first().click()
}

test('the inventory manager receives goods, but never as a gift by mistake', async () => {
  await signIn(page, 'housekeeper')
  await goTo('Inventory', 'Receive stock')
  // What has no cost yet needs its first one, though it may be 0.
  shop.sql('UPDATE products SET cost_price = 0 WHERE id = ?', shop.sugar)
  await pick('Sugar')
  await field('Quantity (kg)').fill('5')
  await sees('Enter the purchase unit cost in the selected currency.')
  await field('Purchase unit cost (RWF)').fill('0')
  await sees('Without a supplier, no payment is recorded.')
  // Sugar gets its cost back, since it was 0 only to bring up the question. Later tests rely on it
  // having one.
  shop.sql('UPDATE products SET cost_price = 1300 WHERE id = ?', shop.sugar)
  await pick('Oil')
  await field('Unit').selectOption(String(shop.box))
  await field('Quantity (box)').fill('2')
  await field('Purchase unit cost (RWF / box)').waitFor()
  // The same empty cost is accepted without a supplier but asked for as soon as one is chosen,
  // because then it decides what is owed or paid.
  await field('Supplier').selectOption('Lake Farms')
  await sees('Enter the purchase unit cost in the selected currency.')

  // Without its supplier the currency is gone too, and an empty cost keeps the product's.
  await field('Purchase currency').selectOption('USD')
  await field('Supplier').selectOption('')
  assert.equal(await field('Purchase currency').count(), 0)
  await button('Receive stock').click()
  await sees('Stock received')
  // Two boxes of 6 add 12 pieces to the 7 that were there, which makes 19. The cost stays at
  // 1,700, as its field was left empty.
  assert.deepEqual(stock(shop.oil), [19, 1700])

  await goTo('Control', 'Supplier deliveries')
  await field('Supplier').selectOption('Lake Farms')
  await field('Purchase currency').selectOption('USD')
  const rate = field('Exchange rate: 1 USD = ? RWF')
  await rate.fill('1.0850')
  await rate.blur()
  // Undo brings back the rate as the page wrote it.
  for (const key of ['7', 'Control+Z']) await rate.press(key)
  assert.ok(await rate.evaluate((input: HTMLInputElement) => input.validity.valid))
  await rate.fill('1420')
  await button('Add line').click()
  await pick('Oil')
  await field('Quantity').fill('8')
  await field('Purchase unit cost · USD').fill('1250.50')
  // The bank fees lie in a folded section, which must be opened before they can be typed.
  await page.locator('summary').click()
  await field('Bank fees (RWF)').fill('3000')
  await field('Payment arrangement').selectOption('debt')
  // This form has two notes. The first goes with the goods and is seen on the delivery, the last
  // goes with the debt and is looked for in a later test.
  await field('Note').first().fill('1 of 8 missing')
  await field('Note').last().fill('Half when the truck is back')
  await sound()
  await button('Receive delivery').click()
  await sees('10,004.00 USD · 14,205,680 RWF')
  await sees('1 of 8 missing')
  // Eight pieces join the 19. Each cost 1,250.50 USD at 1,420, which is 1,775,710 RWF, and the
  // 3,000 RWF of fees add 375 to each, giving 1,776,085. The new cost replaces the old 1,700 and
  // isn't averaged with it.
  assert.deepEqual(stock(shop.oil), [27, 1_776_085])
})

test('before goods are received, their own case is told beside the button, which stays where it is', async () => {
  const advice = page.locator('.delivery-foot p')
  // The box of the button is measured before and after the advice appears. If the text pushed it
  // away, a click already on its way would miss it.
  const place = () => page.locator('.delivery-foot .button').boundingBox()
  const till = 'If a till pays directly, its cashier records “Cash out”.'
  const later =
    'Goods already received without a supplier: take them back once in Inventory (“Returned to supplier”), and leave the debt.'
  await goTo('Inventory', 'Receive stock')
  const atRest = await place()
  await pick('Oil')
  await field('Quantity (pcs)').fill('2')
  assert.equal(await advice.textContent(), `Without a supplier, no payment is recorded. ${till}`)
  assert.deepEqual(await place(), atRest)

  await goTo('Control', 'Supplier deliveries')
  const whileEmpty = await place()
  await button('Add line').click()
  await pick('Oil')
  await field('Quantity').fill('2')
  await field('Purchase unit cost · RWF').fill('1700')
  await field('Supplier').selectOption('Lake Farms')
  for (const [label, choice, words] of [
    ['Payment method', 'cash', `Paid now: this can’t become a debt later. ${till}`],
    ['Payment method', 'momo', 'Paid now: this can’t become a debt later.'],
    ['Payment arrangement', 'debt', later],
  ] as const) {
    await field(label).selectOption(choice)
    assert.equal(await advice.textContent(), words)
    assert.deepEqual(await place(), whileEmpty)
  }
  // With a part paid at once, both cases apply: the rest is a debt, and cash for the part may come
  // from a till. So both sentences must stand there, one after the other.
  await field('Amount paid now (RWF)').fill('400')
  await field('Payment method').selectOption('cash')
  assert.equal(await advice.textContent(), `${later} ${till}`)
  assert.deepEqual(await place(), whileEmpty)
  await sound()
  // Signing in anew throws away the delivery typed above, which was never meant to be received.
  // The next test counts its lines from an empty form.
  await enter('housekeeper')
  await goTo('Control', 'Supplier deliveries')
})

test('figures are booked in the unit for which they were typed, also where their product is corrected', async () => {
  // Sugar is kept in kg and gets unit names that oil has too, but with other factors: a box is 6
  // pieces of oil and 10 kg of sugar. A unit carried over by name with the wrong factor would
  // therefore show in the booked quantity.
  for (const [displayUnit, factorToBase] of [
    ['box', 10],
    ['pcs', 2],
    ['sack', 25],
  ] as const)
    await shop.asOwner('products', 'saveUnitConversion', { productId: shop.sugar, displayUnit, factorToBase })
  // The tab learns of the new units when it is opened again.
  await openTab('Supplier payables')
  await openTab('Supplier deliveries')
  const type = async (...entries: string[]) => {
    // The names of the three keys are pressed, and any other entry is typed as text. The pattern
    // is anchored at both ends, so a product name can't be taken for a key.
    for (const entry of entries) await page.keyboard[/^(Tab|Enter|Backspace)$/.test(entry) ? 'press' : 'type'](entry)
  }
  await button('Add line').click()
  // The quantity is typed and erased again, so the line counts as empty when oil becomes sugar.
  // Its unit must then start afresh as kg: 7 kg is booked as 7, whereas a kept "pcs" would make it
  // 14.
  await type('oil', 'Enter', 'Tab', '5', 'Backspace')
  await page.locator('.picker input').last().click()
  await type('sugar', 'Enter', 'Tab', '7', 'Tab', '650')
  for (const [first, unit] of [
    ['oil', 'pcs · 1 = 1 pcs'],
    ['oil', 'box · 1 = 6 pcs'],
    ['sugar', 'sack · 1 = 25 kg'],
  ] as const) {
    // Tab and Enter start the next line from the cost field of the last one, so each round must
    // end with the focus there. The two Tabs that close the round see to that.
    await type('Tab', 'Enter', first, 'Enter', 'Tab', '5', 'Tab', '9700')
    await field('Unit').last().selectOption(unit)
    await page.locator('.picker input').last().click()
    // Oil comes in no sacks.
    await type('oil', 'Enter', 'sugar', 'Enter', 'Tab', 'Tab')
  }
  // A "pcs" of sugar is 2 kg, so 3,200 RWF means 1,600 a kilogram. By that, a box sells for 16,000
  // and a sack for 40,000, both above the cost of 9,700. Only the "pcs" line costs more than it
  // sells for, so only there is the question put.
  assert.deepEqual(await page.getByText('another unit?').allTextContents(), [
    '1 pcs sells for 3,200 RWF. Is the cost for another unit?',
  ])
  assert.deepEqual(await page.getByText(/^RWF \//).allTextContents(), ['RWF / box', 'RWF / sack'])
  await sound()
  await button('Receive delivery').click()
  await sees('-00002')
  const booked = 'SELECT display_quantity, display_unit_snapshot, base_quantity, unit_cost FROM stock_receipt_items'
  // Each quantity is multiplied by sugar's own factor: 5 × 2, 5 × 10 and 5 × 25. The cost stays
  // the one that was typed for the unit, not for the kilogram.
  assert.deepEqual(rowsOf(shop, `${booked} WHERE product_id = ${shop.sugar}`), [
    [7, 'kg', 7, 650],
    [5, 'pcs', 10, 9700],
    [5, 'box', 50, 9700],
    [5, 'sack', 125, 9700],
  ])

  await goTo('Inventory', 'Receive stock')
  const shown = () => field('Unit').locator('option:checked').textContent()
  // Each row picks a product, perhaps a unit, then another product, and names the unit that must
  // be shown at the end. The unit is carried over by name and takes the new product's factor, or
  // falls back to the base unit if that product hasn't got it.
  for (const [first, unit, last, kept] of [
    ['Oil', 'box · 1 = 6 pcs', 'Sugar', 'box · 1 = 10 kg'],
    ['Oil', 'pcs · 1 = 1 pcs', 'Sugar', 'pcs · 1 = 2 kg'],
    // Oil comes in no sacks, and stood there by mistake.
    ['Sugar', 'sack · 1 = 25 kg', 'Oil', 'pcs · 1 = 1 pcs'],
    ['Oil', undefined, 'Sugar', 'sack · 1 = 25 kg'],
  ] as const) {
    await pick(first)
    // The last row chooses nothing itself. It goes on with the 5 sacks of the row before, so sugar
    // must get back the unit that oil couldn't have.
    if (unit) {
      await field('Unit').selectOption(unit)
      await page.getByLabel(/^Quantity/).fill('5')
    }
    await pick(last)
    assert.equal(await shown(), kept)
  }
  await page.getByLabel(/^Quantity/).fill('')
  await pick('Oil')
  assert.equal(await shown(), 'pcs · 1 = 1 pcs', 'without a quantity, the next product begins anew')
  await field('Unit').selectOption('box · 1 = 6 pcs')
  await page.getByLabel(/^Quantity/).fill('2')
  // From here the call is refused with this message, until fail is called again without one.
  window.fail('inventory', 'adjust', 'The disk is full')
  await button('Receive stock').click()
  await sees('Not recorded: Oil · 2 box')
  window.fail('inventory', 'adjust')
  // In the rows above, a typed quantity took its unit along to the next product. After a refusal
  // the two boxes belong to oil, so changing to sugar must bring along neither the unit nor the
  // figure.
  await pick('Sugar')
  assert.equal(await shown(), 'kg · 1 = 1 kg', 'the refused boxes were oil')
  assert.equal(await field('Quantity (kg)').inputValue(), '', 'and no kilograms')
  // The next test begins by opening a tab of this screen, which it couldn't find from Inventory.
  await goTo('Control', 'Supplier payables')
})

test('a part of a debt is paid once, by its button alone', async () => {
  await openTab('Supplier payables')
  await button('View').click()
  await sees('Half when the truck is back')
  // A typed part becomes no whole debt in another currency.
  for (const [currency, offered] of [
    ['RWF', '14205680'],
    ['USD', '10004.00'],
  ] as const) {
    await field('Payment currency').selectOption(currency)
    assert.equal(await field(`Amount (${currency})`).inputValue(), offered)
  }
  // The offered amount follows the currency only while it is the whole debt. Once a part was
  // typed, changing the currency empties the field, because the same digits would be another sum.
  await field('Amount (USD)').fill('300000')
  await field('Payment currency').selectOption('RWF')
  assert.equal(await field('Amount (RWF)').inputValue(), '')
  await field('Payment currency').selectOption('USD')
  await field('Amount (USD)').fill('4004')
  await field('Payment FX: 1 USD = ? RWF').fill('1450')
  await field('Payment method').selectOption('other')
  await field('Payment note').fill('Eric took it there')
  // Enter in the note must not pay. If it did, the click would pay a second 4,004, only 1,996 USD
  // would be left, and the 6,000 below would be too much.
  await page.keyboard.press('Enter')
  await button('Record payment').click()
  // The remaining 6,000 USD are what the next payment settles. This one is worth 4,004 × 1,450 =
  // 5,805,800 RWF at its own rate, not at the 1,420 of the delivery.
  await sees('Supplier payment recorded · 4,004.00 USD')
  await sees('5,805,800 RWF actual')
  await sees('Eric took it there')
  assert.equal(await field('Amount (USD)').inputValue(), '')
  assert.equal(await field('Payment method').inputValue(), 'cash', 'else no till would be offered')
  await field('Amount (USD)').fill('6000')
  // The second click of a slow hand comes when the form stands ready again.
  await button('Record payment').hover()
  // The count of 2 marks this as the second half of a double click, and it must pay nothing. Only
  // the later click, at the rate of 1,400, may give 8,400,000 RWF.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await field('Payment FX: 1 USD = ? RWF').fill('1400')
  await sound()
  await button('Record payment').click()
  await sees('8,400,000 RWF actual')
  // Not Escape: the toast comes while the dialog is still busy, and a key doesn't wait.
  await page.locator('.dialog-head button').click()
  // 4,004 and 6,000 make up the whole 10,004 USD, so the list of open debts is empty.
  await sees('No supplier-payable records found')
})

test('a file is imported, and an item of it written off', async () => {
  const file = join(shop.folder, 'drinks.csv')
  const rows = Array.from({ length: 30 }, (_, index) => `Drink ${index + 10},Drinks,3`)
  const write = (...lines: string[]) => writeFileSync(file, ['name,category,opening_stock', ...lines].join('\n'))
  write(...rows, 'Drink 40,Drinks,2.5')
  // The path is set once, and every later press of "Choose CSV file" finds whatever was last
  // written to it.
  shop.platform.chooseFile(file)
  await goTo('Inventory', 'Import CSV')
  await button('Choose CSV file').click()
  // The heading is row 1 and the 30 drinks are rows 2 to 31, so Drink 40 is #32. One bad amount
  // holds back the whole import, not just its own row.
  await sees('Rows with an amount that is no plain number: 1 (#32 Drink 40')
  assert.ok(await button('Import products (31)').isDisabled())
  write(...rows)
  await button('Choose CSV file').click()
  await button('Import products (30)').click()
  await sees('30 Products imported')

  await openTab('Adjust stock')
  await pick('Drink 38')
  // The right one is typed over it, and the field left as any other.
  await page.locator('.picker input').click()
  await page.keyboard.type('Drink 39')
  await page.keyboard.press('Tab')
  await field('Adjustment type').selectOption('CORRECTION')
  // A correction takes the quantity that is there, not the difference. One counted out of three is
  // booked as -2, on Drink 39, although Drink 38 was picked first.
  await field('Counted stock (pcs)').fill('1')
  await field('Note').fill('Two fell down')
  await button('Adjust stock').click()
  await button('Confirm').click()
  await sees('Stock adjustment recorded')
  const { saleNumber } = await shop.asOwner('sales', 'complete', { items: [{ productId: shop.oil, quantity: 1 }] })
  await openTab('Stock movements')
  await page.getByRole('row', { name: /Drink 39 Stock correction -2 pcs — CORRECTION Two fell down/ }).waitFor()
  await page.getByRole('row', { name: `Oil Sale -1 pcs — Sale ${saleNumber} · Oil retail sale Aline` }).waitFor()

  // The same file once more: what was archived since isn't there twice.
  const setActive = (isActive: boolean) => shop.asOwner('products', 'setActive', { productId: 3, isActive })
  // Product 3 is Drink 10, the first one imported. Once archived it is no longer among the known
  // names, so 29 are left and the first of them is Drink 11 in row 3.
  await setActive(false)
  await page.locator('.sidebar').getByRole('button', { name: 'Control' }).click()
  await goTo('Inventory', 'Import CSV')
  await button('Choose CSV file').click()
  await sees('or further up in the file: 29 (#3 Drink 11, #')
  await sound()

  // A list that is corrected and chosen again doubles nothing without a question.
  write('DRINK  12,Drinks,3', 'Drink 10,Drinks,3', 'Drínk 13,Drinks,3')
  await button('Choose CSV file').click()
  // Only the first row is named. Capitals and a double space don't make "DRINK  12" a new product,
  // but the accent in row 4 does. Drink 10 is still archived at this point.
  await sees('or further up in the file: 1 (#2')
  // Drink 10 comes back behind the page's back, so the page still warns of one name while the back
  // end finds two and asks.
  await setActive(true)
  await button('Import products (3)').click()
  await sees('Already in the product list: 2 / 3.')
  // Enter takes the answer that the question offers first, which must be to import nothing. The 32
  // products are still the 30 drinks, oil and sugar.
  await page.keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  assert.deepEqual(rowsOf(shop, 'SELECT COUNT(*) FROM products'), [[32]])
})

test('no figure of a count is lost to a slow back end, and none that was refused is passed over', async () => {
  await goTo('Control', 'Stocktaking')
  await button('Start stock count').click()
  const first = field('Physical count: Drink 10')
  await first.click()
  assert.equal(await page.getByText('Cost value').count(), 0)
  // Each save is slowed down while the typing goes on, so several are under way at once. No answer
  // that comes late may overwrite a figure or move the focus.
  window.delay('control', 'updateStockCountItem', 40)
  // There are 32 lines on two pages, the first of them holding 25. The loop fills 31 and leaves
  // out the last one, which the submit further down must discover.
  for (let line = 0; line < 31; line++) {
    if (line === 25) {
      await button('Next').click()
      await page.locator('tbody input').first().click()
    }
    await page.keyboard.type('3')
    await page.keyboard.press('Tab')
  }
  await button('Previous').click()
  // Drinks are counted in whole pieces, so 2.5 is refused. The message must outlive the walk to
  // the list and back, or the count could be submitted with the figure unnoticed.
  await first.fill('2.5')
  await button('Submit count').click()
  await sees('Drink 10: Correct this count first.')
  await sound()
  await button('Stock counts').click()
  await button('Open active count').waitFor()
  await sees('Drink 10: Correct this count first.')
  await button('Open active count').click()
  await first.fill('2')
  await button('Submit count').click()
  // The line that was left out stands on another page.
  const unfinished = page.getByText('1 products still need a physical count')
  await unfinished.waitFor()
  await button('Stock counts').click()
  await button('Open active count').waitFor()
  assert.equal(await unfinished.count(), 0, 'it went with the count')
  await button('Open active count').click()
  await button('Submit count').click()
  await unfinished.waitFor()
  // Without first or last, fill fails if it finds more than one field. So this line also proves
  // that submitting has narrowed the table down to the one unfinished product.
  await page.locator('tbody input').fill('3')
  await sound()
  await button('Submit count').click()
  await sees('Stock count submitted for approval')
  assert.deepEqual(rowsOf(shop, 'SELECT counted_qty, COUNT(*) FROM stock_count_items GROUP BY 1'), [
    [2, 1],
    [3, 31],
  ])

  await enter('owner')
  await goTo('Control', 'Stocktaking')
  await button('Open active count').click()
  // The second click of the pair comes when the question may already be open. It must not confirm
  // it, so the count is still "submitted" after Cancel.
  await button('Approve & reconcile').dblclick()
  await button('Cancel').click()
  assert.deepEqual(rowsOf(shop, 'SELECT status FROM stock_counts'), [['submitted']])
  await button('Approve & reconcile').click()
  await button('Confirm').click()
  await sees('Stock count reconciled')
  // The count of 3 replaces the quantity, while the cost of a piece stays untouched.
  assert.deepEqual(stock(shop.oil), [3, 1_776_085])
})

test('goods that a count brings in without a cost are named first, until they have one', async () => {
  const drinks = [12, 13, 14, 15].map((number) => `Drink ${number}`)
  shop.sql(`UPDATE products SET stock_quantity = 0 WHERE name IN ('${drinks.join("', '")}')`)
  // Opens the question, reads it, cancels and returns the products named in it, or undefined if it
  // names none. Because of the Cancel, it can be asked again and again without booking anything.
  const asked = async (name: string) => {
    await button(name).click()
    const words = await page.getByRole('alertdialog').innerText()
    await button('Cancel').click()
    return /Without a cost: (.*?)\. Unless/.exec(words)?.[1]
  }
  await goTo('Inventory', 'Adjust stock')
  await field('Adjustment type').selectOption('CORRECTION')
  // A haircut has no cost either, and is counted each month.
  for (const [name, counted, named] of [
    ['Drink 12', '40', 'Drink 12'],
    ['Drink 16', '40', undefined],
    ['Sugar', '40', undefined],
  ] as const) {
    await pick(name)
    await page.getByLabel('Counted stock').fill(counted)
    assert.equal(await asked('Adjust stock'), named)
  }
  await field('Adjustment type').selectOption('DAMAGE')

  const control = (method: string, input?: unknown) => shop.asOwner('control', method, input)
  const { id: countId } = await control('createStockCount')
  // Only the four drinks differ from what is expected. All other lines repeat the expected
  // quantity, so reconciling moves nothing else.
  for (const { id, productName, expectedQty } of (await control('getStockCount', countId)).items)
    await control('updateStockCountItem', { itemId: id, countedQty: drinks.includes(productName) ? 40 : expectedQty })
  await control('submitStockCount', { countId })
  const openCount = async () => {
    await goTo('Control', 'Stocktaking')
    await button('Open active count').click()
  }
  await openCount()
  // Four drinks lack a cost, but at most three are named. Drink 15 moves up below, once Drink 12
  // has a cost.
  assert.equal(await asked('Approve & reconcile'), 'Drink 12, Drink 13, Drink 14')
  await sound()
  const [{ productId }] = shop.sql("SELECT id AS productId FROM products WHERE name = 'Drink 12'")
  await shop.asOwner('products', 'update', {
    productId,
    name: 'Drink 12',
    category: 'Drinks',
    unit: 'pcs',
    costPrice: 350,
    sellingPrice: 500,
  })
  // Leaving the screen makes the count load again. Without that it would still go by the costs it
  // read before.
  await page.locator('.sidebar').getByRole('button', { name: 'Dashboard' }).click()
  await openCount()
  assert.equal(await asked('Approve & reconcile'), 'Drink 13, Drink 14, Drink 15')
  await button('Approve & reconcile').click()
  await button('Confirm').click()
  await sees('Stock count reconciled')
  const booked = 'SELECT quantity_delta, unit_cost FROM inventory_movements ORDER BY id DESC LIMIT 4'
  // Reconciling books four movements, one for each drink. Sorted from the newest, the last of them
  // is Drink 12, with 40 pieces at the cost of 350 that it was given in time.
  assert.deepEqual(rowsOf(shop, booked).at(-1), [40, 350])
})

test('a supplier’s delivery takes no cost and no way to pay from the last one', async () => {
  const method = field('Payment method')
  await goTo('Inventory', 'Receive stock')
  await pick('Oil')
  await field('Quantity (pcs)').fill('24')
  await field('Supplier').selectOption('Lake Farms')
  await sees('Enter the purchase unit cost in the selected currency.')
  // A gift.
  await field('Purchase unit cost (RWF)').fill('0')
  await method.selectOption('momo')
  // With a supplier chosen, the same button goes through createReceipt instead of adjust, so this
  // is the call that must fail here.
  window.fail('control', 'createReceipt', 'The disk is full')
  await button('Receive stock').click()
  await sees('Not recorded: Oil · 24 pcs')
  // A refused delivery keeps its way of paying, as it will be sent again. Only after success does
  // the next one start with cash.
  assert.equal(await method.inputValue(), 'momo')
  window.fail('control', 'createReceipt')
  await button('Receive stock').click()
  await page.getByText(/^Stock received · GRN-[\d-]+ · 0 RWF$/).waitFor()
  await field('Supplier').selectOption('Lake Farms')
  assert.equal(await method.inputValue(), 'cash')
  await field('Supplier').selectOption('')
})

test('an invoice that somebody else has entered meanwhile is named beneath its field, and moves nothing', async () => {
  await page.setViewportSize({ width: 1093, height: 540 })
  await goTo('Control', 'Supplier deliveries')
  await sees('Recent supplier deliveries')
  const place = () => button('Add line').boundingBox()
  const atRest = await place()
  const { id: mill } = await shop.asOwner('suppliers', 'create', { name: 'Hill Mill' })
  const items = [{ productId: shop.oil, quantity: 1, unitCost: '1700' }]
  const receive = (supplierId: number, supplierReference: string) =>
    shop.asOwner('control', 'createReceipt', { supplierId, supplierReference, items })
  const { receiptNumber } = await receive(shop.supplierId, 'INV-1207')
  await receive(mill, 'INV-88')
  // The list is shared by all calls of receive, so sugar goes only into the delivery that follows.
  // INV-1207 and INV-88 have one product each, INV-1208 has two.
  items.push({ productId: shop.sugar, quantity: 1, unitCost: '1300' })
  const { receiptNumber: ofSeveral } = await receive(shop.supplierId, 'INV-1208')

  const invoice = field('Supplier invoice / reference')
  // Small letters, a space for the hyphen and another one at the end must still lead to INV-1207.
  await invoice.fill('inv 1207 ')
  await field('Supplier').selectOption('Lake Farms')
  const named = page.getByText(`Entered already: ${receiptNumber}`)
  await named.waitFor()
  assert.deepEqual(await place(), atRest)
  await sound()
  // A beginning of the number is no match, INV-88 belongs to the other supplier, and an empty
  // field names nothing.
  for (const other of ['INV-120', 'INV-88', '']) {
    await invoice.fill(other)
    assert.equal(await page.getByText('Entered already').count(), 0, other)
  }
  await field('Supplier').selectOption('')
  await page.setViewportSize({ width: 1100, height: 700 })

  // Here, many enter an invoice product by product.
  await goTo('Inventory', 'Receive stock')
  await field('Supplier').selectOption('Lake Farms')
  await invoice.fill('INV1208')
  // An invoice with several products was entered as a whole, so it is named here too. INV-1207 has
  // just one product and may be about to get its next, so it isn't.
  await sees(`Entered already: ${ofSeveral}`)
  await invoice.fill('INV-1207')
  assert.equal(await page.getByText('Entered already').count(), 0)
  await invoice.fill('')
  await field('Supplier').selectOption('')
})

test('a refused delivery is named once until it is recorded, and no other one is begun as a loss', async () => {
  const sidebar = page.locator('.sidebar')
  const isOn = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor()
  const receive = async () => {
    await openTab('Receive stock')
    await button('Receive stock').click()
  }
  await goTo('Inventory', 'Receive stock')
  await pick('Drink 10')
  await field('Quantity (pcs)').fill('2')
  // The list that it came from had none.
  await sees('Enter the purchase unit cost')
  await field('Purchase unit cost (RWF)').fill('0')
  window.fail('inventory', 'adjust', 'The disk is full')
  // The failing answer is held until another tab is open. The refusal must be told there as well,
  // and the form must still have its entries when receive is called again.
  const answer = window.hold('inventory', 'adjust')
  await receive()
  await openTab('Products')
  answer()
  await sees('Not recorded: Drink 10 · 2 pcs')
  assert.equal(await page.getByText('Not recorded').count(), 1)
  window.fail('inventory', 'adjust')
  await receive()
  await page.getByText('Stock received', { exact: true }).waitFor()
  assert.equal(await page.getByText('Not recorded').count(), 0)

  const product = page.locator('.picker input')
  await openTab('Adjust stock')
  await pick('Drink 10')
  await field('Quantity (pcs)').fill('3')
  await sidebar.getByRole('button', { name: 'Dashboard' }).click()
  await sidebar.getByRole('button', { name: 'Inventory' }).click()
  await isOn('Adjust stock')
  await sidebar.getByRole('button', { name: 'Dashboard' }).click()
  // The button on the dashboard means a new delivery, so it opens its own tab and leaves the
  // product empty. The 3 pieces begun under "Adjust stock" must not be taken along.
  await button('Receive stock').click()
  await isOn('Receive stock')
  assert.equal(await product.inputValue(), '')
  await pick('Drink 11')
  // Neither is lost through a look at the other.
  for (const [tab, name, quantity] of [
    ['Adjust stock', 'Drink 10', '3'],
    ['Receive stock', 'Drink 11', ''],
  ] as const) {
    await openTab(tab)
    assert.match(await product.inputValue(), new RegExp(name))
    assert.equal(await field('Quantity (pcs)').inputValue(), quantity)
  }
})

test('a bulk change of tax spares a product with a group of its own, and is reversed', async () => {
  const free = { treatment: 'EXEMPT', priceMode: 'inclusive', effectiveFrom: '2020-01-01', isActive: true }
  const { id: groupId } = await shop.asOwner('taxPolicy', 'saveGroup', { ...free, name: 'Water', components: [] })
  await goTo('Inventory', 'Product taxes')
  const noSecondTill = page.getByText('this business can have no second till')
  await noSecondTill.waitFor()
  await openTab('Products')
  await button('Edit').first().click()
  await sees('First, under “Product taxes”')
  assert.equal(await field('Use approved tax group').locator('option').count(), 1, 'no other goods could be sold')
  await button('Cancel').click()
  // With a tax for the whole business, every product has one, and a single product can be given
  // its own. Before this, the dialog offered no group to choose.
  await shop.asOwner('taxPolicy', 'assign', { scope: 'business', scopeId: 0, groupId })
  await button('Edit').first().click()
  await field('Use approved tax group').selectOption('Water · EXEMPT')
  await button('Assign product tax').click()
  await sees('Water · product · EXEMPT')
  await field('Preferred supplier').selectOption('')
  await button('Save changes').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('row', { name: /Drink 10.*—/ }).waitFor()

  await openTab('Product taxes')
  await field('Choose approved tax group').first().selectOption('Water · EXEMPT')
  assert.equal(await noSecondTill.count(), 0, 'it is too late to say so')
  await field('Group name').fill('VAT')
  await field('Rate (%)').fill('18')
  await field('Effective from').fill('01/01/2099')
  await sees('can’t be sold before 01/01/2099')
  await sound()
  await field('Effective from').fill('01/01/2020')
  assert.equal(await page.getByText('can’t be sold before').count(), 0)
  // Held a little too long, Enter still saves one group.
  await page.keyboard.down('Enter')
  await sees('Tax policy saved')
  // The key hasn't been let go, so this counts as its automatic repetition. The list of groups at
  // the end shows "VAT 1", which means that only one group and one revision were saved.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await field('Choose approved tax group').last().selectOption('VAT · STANDARD RATED')
  // By keyboard: it lies where “Save changes” was pressed, and the mouse would come before the page's next picture.
  await button('Preview bulk change').press('Enter')
  await sees('31 of 32 products affected')
  await field('Category').selectOption('Drinks')
  // A changed filter must discard the preview, or a number that was worked out for other products
  // could be confirmed.
  assert.equal(await page.getByText('products affected').count(), 0)
  await button('Preview bulk change').click()
  await sees('1 exceptions preserved')
  await sound()
  const names = field('Filter product names')
  const group = field('Choose approved tax group').last()
  // Returns how often the advice is shown, so 0 means that it is withheld. The wait for the
  // preview comes first, as the count itself doesn't wait.
  const adviceFor = async (name: string, wanted: string) => {
    await names.fill(name)
    await group.selectOption(wanted)
    await button('Preview bulk change').click()
    await sees('products affected')
    return page.getByText('products that are added later').count()
  }
  assert.equal(await adviceFor('Drink 1', 'VAT · STANDARD RATED'), 0, 'other names of the category would be taxed, too')
  assert.equal(await adviceFor('', 'Water · EXEMPT'), 0, 'the business gives it to them')
  assert.equal(await adviceFor('', 'VAT · STANDARD RATED'), 1)
  // Of the 30 drinks, Drink 10 has its own group and is left out.
  await button('Confirm and apply (29)').click()
  await sees('Updated 29 products')
  await button('Reverse this batch').click()
  await sees('Bulk assignment reversed')
  // Reversing takes back just the 29. The tax of the business and the one of Drink 10 remain.
  assert.equal((await shop.asOwner('taxPolicy', 'assignments')).length, 2)
  shop.sql("UPDATE products SET item_type = 'menu' WHERE name = 'Drink 20'")
  await goTo('Control', 'Supplier payables')
  await goTo('Inventory', 'Product taxes')
  await field('Category').selectOption('Drinks')
  assert.equal(await adviceFor('', 'VAT · STANDARD RATED'), 0, 'the category’s menu items would be taxed, too')

  // What is typed behind a saved revision is a new group.
  await field('Edit existing group or create new').selectOption('Water · v1')
  await button('Save new group revision').dblclick()
  // An option in a closed list isn't visible, so the wait is for its presence. "Water 2" at the
  // end proves that the double click saved one revision, not two.
  await page.getByRole('option', { name: 'Water · v2' }).waitFor({ state: 'attached' })
  await field('Group name').fill('Medicines')
  await field('Treatment').first().selectOption('EXEMPT')
  await button('Create tax group').click()
  await page.getByRole('option', { name: 'Medicines · v1' }).waitFor({ state: 'attached' })

  await field('Inventory manager').selectOption('housekeeper')
  await field('Assign approved product tax groups').check()
  await button('Save employee permissions').click()
  await sees('Employee permission saved')
  // Ticking one right must not grant the other, so bulk changes remain forbidden.
  assert.partialDeepStrictEqual(await shop.asOwner('taxPolicy', 'delegations'), [{ productAssign: 1, bulkAssign: 0 }])
  const groups: { name: string; revision: number }[] = await shop.asOwner('taxPolicy', 'groups')
  assert.deepEqual(groups.map(({ name, revision }) => `${name} ${revision}`).sort(), [
    'Medicines 1',
    'VAT 1',
    'Water 2',
  ])
})
