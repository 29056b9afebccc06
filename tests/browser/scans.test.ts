import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openCounter } from '../support/counter.ts'
import { rowsOf } from '../support/purchases.ts'
import { scan, typeByHand } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// One day of somebody who holds the scanner in one hand and types with the other.
const { shop, bread, product, sell } = await openCounter()
const endings = ['Enter', 'Tab', ''] as const
const shelf = Array.from({ length: 40 }, (_, index) => ({
  name: `Item ${index}`,
  barcode: String(6001000000000 + index * 7919),
}))
const price = { costPrice: 100, sellingPrice: 150, openingStock: 50 }
for (const { name, barcode } of shelf) await product(name, { barcode, ...price })
const window = await openWindow(shop, { width: 1100, height: 700 })
after(() => window.close())
const { page } = window
await signIn(page, 'owner')

const button = (name: string) => page.getByRole('button', { name, exact: true })
// The delivery that was begun waits unseen.
const field = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true })
const sees = (text: string) => page.getByText(text).first().waitFor()
const enter = () => page.keyboard.press('Enter')
// By mouse: a key would count as a part of the last scan.
async function goTo(screen: string, tab: string): Promise<void> {
  await page.locator('.sidebar').getByRole('button', { name: screen }).click()
  await page.getByRole('tab', { name: tab }).click()
}
const stock = (...names: string[]) =>
  names.map((name) => shop.sql('SELECT stock_quantity AS stock FROM products WHERE name = ?', name)[0].stock)

test('each figure of a count stands at the product that was scanned before it', async () => {
  for (const name of ['Salt 1 kg', 'Salt fine 1 kg']) await product(name, price)
  await goTo('Control', 'Stocktaking')
  await button('Start stock count').click()
  const search = page.getByRole('searchbox')
  await search.waitFor()
  const tally: Record<string, number> = { Beans: 7, Bread: 8, 'Salt 1 kg': 9, 'Salt fine 1 kg': 10 }
  for (let turn = 0; turn < shelf.length; turn++) {
    const { name, barcode } = shelf[(turn * 23) % shelf.length] as (typeof shelf)[0]
    tally[name] = 1 + ((turn * 3701) % 14_000)
    if (turn % 4 === 1) await search.click()
    await scan(page, barcode, endings[turn % 3], turn % 14)
    await typeByHand(page, String(tally[name]), turn % 5)
    if (turn % 4 === 2) await enter()
    if (turn % 10 === 9) {
      await scan(page, `400000000000${turn % 7}`, endings[turn % 3], turn % 14)
      await typeByHand(page, '12')
      await enter()
    }
  }
  // In the search nobody means a figure, so a code may be as short as one.
  await search.click()
  await scan(page, '5010')
  await sees('not in this count: 4000000000002, 4000000000005, 4000000000001, 4000000000004, 5010')
  // What has no barcode is found by its name.
  await search.fill('')
  for (const name of ['Beans', 'Bread', 'Salt 1 kg', 'Salt fine 1 kg']) {
    await page.keyboard.type(name.toLowerCase())
    await enter()
    await page.keyboard.type(String(tally[name]))
    await enter()
  }
  await button('Submit count').click()
  await sees('Stock count submitted for approval')
  const counted = 'SELECT p.name, counted_qty FROM stock_count_items i JOIN products p ON p.id = i.product_id'
  assert.deepEqual(Object.fromEntries(rowsOf(shop, counted)), tally)
})

test('a delivery takes each scan for another line, and waits for a code that no product has', async () => {
  await product('Honey', { barcode: '6001001000008', ...price })
  await product('Rice', { barcode: '36000291452', ...price })
  const productId = await product('Old cake', { barcode: '1001', ...price })
  await shop.asOwner('products', 'setActive', { productId, isActive: false })
  await goTo('Control', 'Supplier deliveries')
  const lines = () =>
    page
      .locator('tbody tr:has(.picker)')
      .evaluateAll((rows) => rows.map((row) => [...row.querySelectorAll('input')].map(({ value }) => value)))
  // What is found by its name has its figure behind it, and keeps its line.
  await button('Add line').click()
  await page.keyboard.type('bread')
  await page.keyboard.down('Enter')
  // By a slow hand: the key repeats.
  await enter()
  await typeByHand(page, '7')
  await scan(page, '6001001000008')
  assert.deepEqual(await lines(), [
    ['Bread · pcs', '7', ''],
    ['Honey · pcs', '', ''],
  ])
  for (let line = 0; line < 2; line++) await button('Remove').first().click()
  // The cursor stays behind a chosen product. A figure leaves it, however the hand goes on, and letters look for another.
  for (const [goOn, figure = '7', name = 'Bread · pcs'] of [
    [() => page.keyboard.press('Tab')],
    [enter],
    [() => page.evaluate(() => navigator.clipboard.writeText('7')).then(() => page.keyboard.press('Control+V')), '77'],
    [() => typeByHand(page, '.'), '.7'],
    [() => page.keyboard.type('h').then(() => page.keyboard.press('Escape'))],
    [() => page.keyboard.type('honey').then(enter), '7', 'Honey · pcs'],
  ] as const) {
    await button('Add line').click()
    await page.keyboard.type('bread')
    await enter()
    await goOn()
    await typeByHand(page, '7')
    assert.deepEqual(await lines(), [[name, figure, '']])
    await button('Remove').click()
  }
  // Nor does a scanned code that begins with a letter take that product's place.
  await button('Add line').click()
  await page.keyboard.type('bread')
  await enter()
  await scan(page, 'ORVA-000001')
  assert.deepEqual(
    (await lines()).map(([name]) => name),
    ['Bread · pcs', 'Bread · pcs'],
  )
  for (let line = 0; line < 2; line++) await button('Remove').first().click()
  // Words that found nothing find their product once it is there, and no other one.
  await button('Add line').click()
  await page.keyboard.type('sulfo gel')
  await page.keyboard.press('Tab')
  const picker = page.locator('.picker input')
  for (const keys of [['Enter'], ['ArrowDown', 'Tab']]) {
    await picker.click()
    for (const key of keys) await page.keyboard.press(key)
    assert.deepEqual(await lines(), [['sulfo gel', '', '']])
  }
  await product('Sulfo gel 250 ml', price)
  for (const tab of ['Stocktaking', 'Supplier deliveries']) await page.getByRole('tab', { name: tab }).click()
  await picker.click()
  await page.getByRole('option', { name: 'Sulfo gel' }).waitFor()
  await enter()
  assert.deepEqual(await lines(), [['Sulfo gel 250 ml · pcs', '', '']])
  await button('Remove').click()
  // A text keeps what is scanned into it, until Enter ends it.
  await field('Supplier invoice / reference').click()
  await scan(page, '4006381333931')
  for (const ending of endings) {
    await scan(page, '6001001000008', ending)
    await typeByHand(page, '17')
    // Without an ending it would be as much a figure.
    await scan(page, '1001', ending || 'Enter')
    await scan(page, '036000291452', ending)
    await typeByHand(page, '5')
    assert.deepEqual(await lines(), [
      ['Honey · pcs', '17', ''],
      ['1001', '', ''],
      ['Rice · pcs', '5', ''],
    ])
    if (ending) for (let line = 0; line < 3; line++) await button('Remove').first().click()
  }
  // Enter ends a figure, and sends nothing.
  for (const [line, cost] of ['90', '80', '70'].entries()) {
    await field('Purchase unit cost · RWF').nth(line).click()
    await typeByHand(page, cost)
    await enter()
  }
  assert.ok(await button('Receive delivery').isDisabled())
  await button('Remove').nth(1).click()
  const answer = window.hold('control', 'createReceipt')
  await button('Receive delivery').click()
  await scan(page, shelf[3]?.barcode ?? '')
  await typeByHand(page, '6')
  answer()
  await sees('Supplier delivery recorded')
  assert.deepEqual(await lines(), [['Item 3 · pcs', '6', '']])
  assert.deepEqual(stock('Honey', 'Rice', 'Item 3'), [67, 55, 50])
  assert.deepEqual(rowsOf(shop, 'SELECT supplier_reference FROM stock_receipts'), [['4006381333931']])
})

test('adjustments are booked each on its own product, also while the answers are late', async () => {
  await goTo('Inventory', 'Adjust stock')
  const answer = window.hold('inventory', 'adjust')
  for (const [place, ending] of endings.entries()) {
    await scan(page, shelf[place]?.barcode ?? '', ending)
    await typeByHand(page, String(place + 1))
    await field('Note').click()
    await typeByHand(page, 'wet')
    await enter()
  }
  answer()
  await sees('Stock adjustment recorded')
  // A refused one stays named, and gives way to the next.
  await scan(page, shelf[6]?.barcode ?? '')
  await typeByHand(page, '900')
  await enter()
  await sees('Not recorded: Item 6 · 900 pcs.')
  // Until a figure is sent, nothing that comes behind the next scan may join it.
  await scan(page, shelf[4]?.barcode ?? '')
  await typeByHand(page, '9')
  await scan(page, shelf[5]?.barcode ?? '')
  await typeByHand(page, '3')
  await enter()
  await sees('Scanned, but not taken: Item 5.')
  // What comes in meanwhile has a form of its own.
  await page.getByRole('tab', { name: 'Receive stock' }).click()
  await scan(page, shelf[7]?.barcode ?? '')
  await page.getByTitle('Item 7').waitFor()
  assert.equal(await page.getByText('not taken').count(), 0)
  await page.getByRole('tab', { name: 'Adjust stock' }).click()
  await sees('Scanned, but not taken: Item 5.')
  await button('Adjust stock').click()
  await page.getByTitle('Item 4').waitFor({ state: 'detached' })
  await scan(page, shelf[5]?.barcode ?? '')
  await page.getByText('not taken').waitFor({ state: 'detached' })
  // Nor does a short code's Enter answer the question that stands above the form.
  await field('Adjustment type').selectOption('Stock count correction')
  await field('Counted stock (pcs)').fill('5')
  await button('Adjust stock').click()
  await button('Confirm').waitFor()
  await scan(page, '1001')
  await button('Cancel').click()
  assert.deepEqual(stock('Item 0', 'Item 1', 'Item 2', 'Item 4', 'Item 5'), [49, 48, 47, 41, 50])
})

test('the receipt that was scanned last is shown, though its predecessor is still looked up', async () => {
  const [first, second] = [await sell(bread, 1), await sell(bread, 2)]
  await goTo('Control', 'Returns')
  await page.getByRole('searchbox').click()
  const answer = window.hold('control', 'saleLookup')
  await scan(page, first.saleNumber)
  await scan(page, second.saleNumber)
  answer()
  await page.getByRole('heading', { name: second.saleNumber }).waitFor()
  assert.equal(await page.getByRole('searchbox').inputValue(), second.saleNumber)

  // The next one is found behind that number, in a figure, and after a return, when the cursor stands nowhere.
  await page.getByRole('searchbox').click()
  await scan(page, first.saleNumber, 'Tab')
  await page.getByRole('heading', { name: first.saleNumber }).waitFor()
  await field('Return quantity: Bread').click()
  await scan(page, second.saleNumber, '')
  await page.getByRole('heading', { name: second.saleNumber }).waitFor()
  await field('Return quantity: Bread').fill('1')
  // The goods that come back are no receipt, and leave what was typed.
  await scan(page, '6001001000008')
  await sees('Sale not found')
  await field('Reason').fill('Torn')
  await button('Process return').click()
  await sees('Return recorded')
  await scan(page, first.saleNumber)
  await page.getByRole('heading', { name: first.saleNumber }).waitFor()
  // By hand, it is typed without a capital.
  await page.getByRole('searchbox').fill(second.saleNumber.toLowerCase())
  await button('Find').click()
  await page.getByRole('heading', { name: second.saleNumber }).waitFor()
})
