/*
 * Takes customer orders through their whole life in a browser window: capture, delivery, invoice,
 * payment, return, credit, amendment and cancellation, under three different users. The helpers
 * work the page mostly by keyboard, and the results are read from the page, from the shop's
 * database and from saved documents. Calls from the page pass through a wrapper that can lose one
 * answer after the work is done, which shows whether a retry books twice. Stock, orders and
 * reference numbers carry over from test to test, so a changed quantity in one moves the figures
 * expected in later ones.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { after, test } from 'node:test'
import type { Locator } from 'playwright-core'
import { registerSqlFunctions } from '../../src/db/functions.ts'
import { buildCustomerOrderProjectionV11 } from '../../src/purchase_orders/peers/projection.ts'
import { faultsInSight } from '../support/look.ts'
import { openQuotingFirm } from '../support/quotations.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// One firm: each test goes on where the last one ended.
const { shop, paper, tenPaper, customerId, accepted, product } = await openQuotingFirm()
await shop.staff('housekeeper', 'keeper')
const { id: supplierId } = await shop.asOwner('suppliers', 'create', { name: 'Lake Paper' })
/**
 * Name of the method whose next answer gets lost, or undefined for none. A test sets it right
 * before the press that makes the call.
 */
let losesAnswerOf: string | undefined
const { page, hold, close } = await openWindow(
  {
    async call(group, method, ...args) {
      // The shop does its work first and only then is the answer dropped, so the page sees a
      // failure for something that was stored. A call that the shop itself refuses throws here and
      // leaves the name set for the next one.
      const answer = await shop.call(group, method, ...args)
      if (method !== losesAnswerOf) return answer
      // Cleared before the throw, so that the retry gets its answer.
      losesAnswerOf = undefined
      throw new Error('The answer was lost')
    },
  },
  { width: 1100, height: 700 },
)
after(async () => {
  await close()
  await shop.stop()
})

const main = page.getByRole('main')
const button = (name: string) => main.getByRole('button', { name, exact: true })
// By keyboard: a toast may lie over the button.
const press = (name: string) => button(name).and(page.locator(':enabled')).press('Enter')
/**
 * Folded sections hold fields with the same labels, such as Quantity, Reason or Supplier. Only the
 * visible ones count, so a section has to be unfolded before its fields can be found.
 */
const field = (label: string, within: Locator = main) =>
  within.getByLabel(label, { exact: true }).filter({ visible: true })
/**
 * Takes the first match, as the same text may stand in several places. Like `row`, it waits, and
 * fails by running out of time.
 */
const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor()
const row = (cells: RegExp) => main.getByRole('row', { name: cells }).waitFor()
/**
 * Read from the database and not from the page, so it tells what was really booked for the paper.
 */
const stock = () => shop.sql('SELECT stock_quantity FROM products WHERE id = ?', paper)[0]?.stock_quantity

/**
 * Waits with allSettled because the promise of a cancelled animation rejects, which must not end
 * the wait. An endless animation on the screen would keep it waiting.
 */
async function sound(): Promise<void> {
  // A button that changes its look is pale on the way.
  await page.evaluate(() => Promise.allSettled(document.getAnimations().map(({ finished }) => finished)))
  assert.deepEqual(await faultsInSight(page), [])
}

const open = (place: string) => page.locator('.sidebar').getByRole('button', { name: place }).click()

/**
 * The reload drops the page's state, unfolded sections and half-typed forms included, so each user
 * starts from a fresh page.
 */
async function enter(username: string, place = 'Tenders'): Promise<void> {
  await page.reload()
  await signIn(page, username)
  await open(place)
  if (place === 'Tenders') await main.getByRole('tab', { name: 'Customer POs' }).click()
}

async function pick(reference: string): Promise<void> {
  // The whole cell: a random order number may begin with "CPO-17".
  const cell = page.getByRole('cell', { name: reference, exact: true })
  await main.getByRole('row').filter({ has: cell }).focus()
  // By a slow hand: the key repeats.
  await page.keyboard.down('Enter')
  // The key is still down, so this sends a repeated keydown and then the release. The order that
  // the first keydown opens may get the repeat, and has to stay open.
  await page.keyboard.press('Enter')
}

async function openOrder(username: string, reference: string): Promise<void> {
  await enter(username)
  await pick(reference)
  await sees('Accepted delivery')
}

/** Unfolds one piece of the order's work, if it isn't open already. */
async function task(title: string): Promise<Locator> {
  // A Locator is looked up anew at each use, so a section returned here can still be used after a
  // reload, once it is unfolded again.
  const section = main.locator('details', { has: page.locator('summary', { hasText: title }) })
  // The attribute is an empty string when the section is open and null when it is folded. Pressing
  // Enter without this check would fold an open one.
  if ((await section.getAttribute('open')) === null) await section.locator('summary').press('Enter')
  return section
}

/** A text is typed or chosen by its value, a number is a choice's place, true ticks. */
async function fill(within: Locator, values: Record<string, string | number | true>): Promise<void> {
  // Fields are filled in the order they are written, and that matters: an Action decides which
  // fields follow, and choosing an invoice changes the label of the amount.
  for (const [label, value] of Object.entries(values)) {
    // A box that is to be ticked must be enabled and still empty, or the press runs out of time.
    // Ticking the same box in a second round therefore also shows that the form cleared it after
    // the first.
    const control = field(label, within)
    // By key: two quick presses at one place are a double click.
    if (value === true) await control.and(page.locator(':enabled:not(:checked)')).press('Space')
    else if (typeof value === 'number') await control.selectOption({ index: value })
    else if (await control.evaluate((element) => element.matches('select'))) await control.selectOption(value)
    else await control.fill(value)
  }
}

/**
 * Fills in and sends one delivery, but doesn't wait for the outcome, as some callers expect a
 * refusal. What `route` holds overrides the defaults: { 'PO requirement': 3 } replaces the 1 but
 * is still filled in first, since a key keeps its place.
 */
async function deliver(quantity: string, reference: string, route: object = { 'Goods delivery route': 'warehouse' }) {
  await fill(await task('Record accepted delivery'), {
    'PO requirement': 1,
    ...route,
    'Accepted quantity': quantity,
    'Receiving person': 'Alice',
    'Acceptance document reference': reference,
    'Goods dispatched / service completed and recipient accepted': true,
  })
  await press('Record acceptance')
}

test('a salesperson captures an order once, though its answer is lost, and no stock moves', async () => {
  await enter('grace')
  await sees('No customer orders captured on this device.')
  // With no active customer the form has nobody to offer and has to say where customers come from.
  shop.sql('UPDATE customers SET is_active = 0')
  await press('Capture customer PO')
  await sees('Customers are entered in a quotation.')
  await fill(main, { 'Customer PO reference': 'PO-17' })
  // Leaving and coming back lets the form find the customer again. The reference typed above must
  // outlive this: it isn't typed again, yet the order is opened as PO-17 later on.
  await open('Quotations')
  shop.sql('UPDATE customers SET is_active = 1')
  await open('Tenders')
  await fill(main, { Customer: 1, Currency: 'USD' })
  await field('Inventory product line 1').fill('Pap')
  await page.keyboard.press('Enter')
  await fill(main, { 'Actual quantity line 1': '10' })
  // Enter has to carry the focus on to another field. If it stayed, the 4 would land in the
  // quantity, and the saved row would no longer read 10 pcs.
  await page.keyboard.press('Enter')
  await page.keyboard.type('4')
  // Dollars need an exchange rate and none was given, so nothing is saved. The next step goes back
  // to francs, which need none.
  await press('Save customer PO locally')
  await sees('Enter a valid exchange rate')
  await fill(main, { Currency: 'RWF', 'Unit price line 1': '5000' })
  await press('Upload / paste order lines')
  const order = {
    name: 'order.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from('Description,Unit,Quantity\nPaper,pcs,10'),
  }
  await page.locator('input[type=file]').setInputFiles(order)
  // The file is kept as evidence only. Its paper line isn't added to the one typed by hand.
  await press('Save original only; enter requirements later')
  await sees('Original staged with this draft: order.csv')
  await sound()

  losesAnswerOf = 'create'
  await press('Save customer PO locally')
  await sees('The save result is uncertain or failed.')
  // While nobody knows whether the order was saved, its fields are locked, so the retry sends the
  // very same request.
  assert.equal(await field('Actual quantity line 1').isDisabled(), true)
  await press('Retry same request')
  // 10 × 5,000 is 50,000. The tax of 9,000 is 18% of that, which makes 59,000.
  await row(/Paper 10 pcs 5,000 RWF 9,000 RWF 59,000 RWF/)
  await sees('PO invoices & payments')
  // One order in spite of two requests, and the stock is still the 100 it began with: capturing an
  // order reserves or moves nothing.
  assert.deepEqual([shop.sql('SELECT id FROM customer_orders_v24').length, stock()], [1, 100])
  // These two sections are all that a salesperson can unfold. Deliveries, returns and the owner's
  // corrections aren't offered.
  assert.deepEqual(await main.locator('summary').allInnerTexts(), [
    'Issue commercial invoice',
    'Record invoice payment',
  ])
})

test('the inventory manager dispatches six, not eleven, and sees no billing', async () => {
  await openOrder('keeper', 'PO-17')
  losesAnswerOf = 'dispatchWarehouse'
  await deliver('6', 'DN-1')
  await sees('The answer was lost')
  // The same form goes out again under the same document reference. The first one was booked, so
  // the row must read 6 delivered and 4 left, not 12.
  await press('Record acceptance')
  await row(/Paper 10 pcs 6 pcs 4 pcs/)
  // Only 4 are left, so 5 are refused and the stock stays at 100 − 6 = 94.
  await deliver('5', 'DN-2')
  await sees('Record only what is left here.')
  assert.equal(stock(), 94)
  assert.equal(await main.getByText('PO invoices & payments').count(), 0)
  await sound()
})

test('the owner bills what was delivered, takes one back, credits and refunds it, and bills the rest', async () => {
  await openOrder('owner', 'PO-17')
  const whole = main.getByLabel('Invoice all accepted quantities')
  await whole.uncheck()
  // Six were delivered, so seven can't be billed, although ten were ordered.
  await fill(main, { 'Delivered line': 1, 'Invoice quantity': '7' })
  await press('Issue invoice')
  await sees('Invoice quantity exceeds accepted delivered quantity')
  await press('Check invoices before editing')
  // Its year is mistyped: it is credited and refunded all the same.
  await fill(main, { 'Invoice quantity': '6', 'Issue date': '01/12/2099' })
  await press('Issue invoice')
  // 6 × 5,000 is 30,000, and with 18% tax 35,400.
  await row(/35,400 RWF 0 RWF 35,400 RWF Unpaid/)

  const payment = await task('Record invoice payment')
  // The amount comes before the invoice because its label gains the currency once an invoice is
  // chosen, and labels are matched exactly. It also shows that choosing the invoice leaves a typed
  // amount alone.
  const inPart = { 'Amount in invoice currency': '400', Invoice: 1, 'Unique receipt / bank reference': 'BK-0' }
  await fill(payment, { ...inPart, 'Payment date': '01/12/2099' })
  await press('Record payment')
  await row(/35,400 RWF 400 RWF 35,000 RWF/)
  // The only invoice stays chosen.
  await fill(payment, { 'Amount in invoice currency · RWF': '35000', 'Unique receipt / bank reference': 'BK-1' })
  losesAnswerOf = 'collectInvoice'
  await press('Record payment')
  await sees('The answer was lost')
  // Read meanwhile, the invoice is paid: the held request must still be in reach.
  await press('Refresh balances')
  // 400 and 35,000 make up the whole 35,400, though the page was never told that the second
  // payment went through.
  await row(/35,400 RWF 35,400 RWF 0 RWF Paid/)
  await press('Retry same payment request')
  await sees('Payment recorded once.')

  await fill(await task('Returns, quarantine'), {
    'Accepted delivery': 1,
    Quantity: '1',
    'Evidence reference': 'RT-1',
    Reason: 'One too many',
    'Receiving inspector': 'Eric',
    'Physical action completed and evidence verified': true,
  })
  await press('Record completed action')
  await sees('RT-1 · 1')
  // The returned piece goes back on the shelf: 94 + 1.
  assert.equal(stock(), 95)

  const corrections = await task('Owner: credit notes')
  await fill(corrections, { Invoice: 1, 'Credit line': 1, 'Credit quantity': '1', Reason: 'Came back' })
  // The refund is typed before the credit note that makes it due, and has to be still there when
  // its own button is pressed below.
  await fill(corrections, { 'Actual bank refund amount · RWF': '5900', 'Bank transfer reference': 'BK-2' })
  await press('Record credit note')
  // One piece is 5,000 and 900 tax, so 35,400 − 5,900 leaves 29,500. All 35,400 was paid, hence
  // 5,900 to give back.
  await row(/29,500 RWF Credited: 5,900 RWF Refund due: 5,900 RWF 35,400 RWF 0 RWF Refund due/)
  await sound()
  await press('Record bank refund')
  await row(/29,500 RWF 0 RWF Paid/)

  // DN-2 was refused in the test before, so the reference is still free. These are the 4 that were
  // left.
  await deliver('4', 'DN-2')
  await sees('Paper 4 pcs')
  await whole.check()
  await press('Issue invoice')
  // Only what isn't billed yet is invoiced: 4 × 5,900 is 23,600.
  await row(/23,600 RWF 0 RWF 23,600 RWF Unpaid/)
  // 95 − 4. Later tests that deliver straight from a supplier expect this 91 to stand.
  assert.equal(stock(), 91)

  shop.platform.chooseFile(join(shop.folder, 'statement.pdf'))
  await press('Download statement PDF')
  await sees('Document saved.')
  // The s flag lets the pattern run over line ends. It also fixes the order: the refund BK-2 is
  // printed before the payment BK-1.
  assert.match(shop.platform.printed.at(-1) ?? '', /Customer PO statement.*RWF 29500.*RWF 23600.*BK-2.*BK-1/s)
  await fill(await task('Cancel an unstarted PO'), { 'Cancellation reason': 'Changed their mind' })
  await press('Cancel this PO')
  // Six pieces and then four have left the shop, so the order can no longer be cancelled.
  await sees('Part of this PO has been delivered, invoiced or sold')
  await sound()
})

test('an order read from the customer’s file is sourced, amended and cancelled, and keeps its original', async () => {
  await enter('owner')
  await press('Capture customer PO')
  // Written otherwise, but the same reference: neither the small letters nor the space in place of
  // the hyphen may hide that PO-17 exists.
  await fill(main, { Customer: 1, 'Customer PO reference': 'po 17' })
  await sees('Captured already: PO-17, ')
  await fill(main, { 'Customer PO reference': 'PO-18', 'Delivery deadline': '01/01/2099' })
  await press('Upload / paste order lines')
  const list = Buffer.from('Description,Unit,Quantity,Unit price\nToner,pcs,2,30.50\n')
  await page.locator('input[type=file]').setInputFiles({ name: 'order.csv', mimeType: 'text/csv', buffer: list })
  await sees('In the list: 30.50')
  // The list's price is there again once its currency is chosen, and no figure of dollars is left among francs.
  for (const [Currency, price] of Object.entries({ USD: '30.50', RWF: '' })) {
    await fill(main, { Currency })
    assert.equal(await field('Unit price row 1').inputValue(), price)
  }
  await fill(main, { 'Unit price row 1': '40000' })
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Import reviewed requirements')
  await press('Save customer PO locally')
  // 2 × 40,000 is 80,000, and 14,400 is 18% of it.
  await row(/Toner 2 pcs 40,000 RWF 14,400 RWF 94,400 RWF/)

  const sourcing = await task('Staff sourcing')
  await fill(sourcing, {
    Action: 'assignSourcing',
    'PO requirement': 1,
    'Assigned staff': 1,
    Quantity: '1',
    Supplier: 1,
    Notes: 'Ask',
  })
  await press('Save sourcing record')
  await sees('Needed')
  // Whoever reports on it later keeps its supplier.
  await openOrder('owner', 'PO-18')
  // Reopening the order folded the section. `sourcing` finds the new one by itself, so the result
  // isn't needed.
  await task('Staff sourcing')
  await fill(sourcing, { Action: 'updateSourcing', Assignment: 1, Progress: 'ordered', 'Evidence reference': 'S-1' })
  await fill(sourcing, { Notes: 'Comes on Monday' })
  await press('Save sourcing record')
  await sourcing.locator('.badge', { hasText: 'Order agreed' }).waitFor()
  await fill(sourcing, { Action: 'assignSourcing' })
  // The supplier belongs to the assignment that was saved. A new one must not start out with it.
  assert.equal(await field('Supplier', sourcing).inputValue(), '')

  // Neither a delivery nor the deadline may come before the order.
  for (const [title, date] of [
    ['Record accepted delivery', 'Acceptance date'],
    ['Owner: amend PO terms', 'Delivery deadline'],
  ] as const) {
    const section = await task(title)
    await field(date, section).fill('01/01/2020')
    await field(date, section).blur()
    await section.getByText('Not before').waitFor()
  }
  // The empty deadline takes away the one of 2099, and with it the 2020 date typed in the loop
  // above, which would be refused.
  await fill(await task('Owner: amend PO terms'), {
    'Delivery deadline': '',
    'Optional quantity reduction': 1,
    'New quantity': '1',
    'Amendment reason': 'One is enough',
  })
  await press('Save amendment')
  // Half the quantity, so half of everything: 40,000 + 7,200 tax.
  await row(/Toner 1 pcs 40,000 RWF 7,200 RWF 47,200 RWF/)
  await sees('1 · Actual PO quantity: 1 · Received: 0 · Lake Paper · Ask · Comes on Monday')
  assert.equal(await main.getByText('01/01/2099').count(), 0)
  await fill(await task('Cancel an unstarted PO'), { 'Cancellation reason': 'Bought elsewhere' })
  // Sourcing alone is no obstacle. Nothing was delivered or billed, so this order can be
  // cancelled, and afterwards it has no section left to work in.
  await press('Cancel this PO')
  await sees('Cancelled')
  assert.equal(await main.locator('summary').count(), 0)

  const copy = join(shop.folder, 'copy.csv')
  shop.platform.chooseFile(copy)
  await press('Save original copy')
  await sees('Original downloaded')
  // Compared byte by byte, so the original must not be re-encoded or rebuilt from the imported
  // lines.
  assert.deepEqual(readFileSync(copy), list)
  await press('All customer POs')
  await row(/Cancelled Umucyo School PO-18/)
  await sound()
})

test('goods of a pasted order are tied to the stock, and each unit that it isn’t kept in is marked', async () => {
  const soda = await product('Soda', { costPrice: 300, sellingPrice: 500, unit: 'bottle', openingStock: 240 })
  await shop.asOwner('products', 'saveUnitConversion', { productId: soda, displayUnit: 'crate', factorToBase: 24 })
  for (const _ of [1, 2]) await accepted({ lines: Array(26).fill(tenPaper) })
  await enter('owner')
  await press('Capture customer PO')
  await fill(main, { Customer: 1, 'Customer PO reference': 'PO-27' })
  // The customer's file comes first, alone, and is still there behind a look at the offers and the pasted lines.
  await press('Upload / paste order lines')
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'order.txt', mimeType: '', buffer: Buffer.from('Paper') })
  await press('Save original only; enter requirements later')
  await press('Upload / paste order lines')
  await press('Enter manually / paste table')
  const list = ['Product,Unit,Quantity,Unit price', 'paper,Cartons,3,60000', 'Soda,Crate,2,12000', 'Flags,pcs,1,900']
  // Tabs in place of the commas, as in cells copied from a spreadsheet.
  await field('Paste a table or source text').fill(list.join('\n').replaceAll(',', '\t'))
  await press('Build editable preview')
  // So is the list under review. Each offer begins on its first page.
  await fill(main, { Origin: 'quotation', 'Source offer': 1 })
  await press('Next')
  await field('Actual quantity line 26').waitFor()
  await fill(main, { 'Source offer': 2 })
  await field('Actual quantity line 1').waitFor()
  await fill(main, { Origin: 'direct' })
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Import reviewed requirements')
  // The flags match no product. The paper does, though it is written with a small letter.
  await sees('Goods without a product')
  const staged = main.getByRole('status').filter({ hasText: 'order.txt' })
  await staged.getByRole('button', { name: 'Remove' }).press('Enter')
  await staged.waitFor({ state: 'detached' })
  // Cartons of paper have no known size, so only the stock unit is named. A crate of soda was set
  // up above as 24 bottles, so its hint can say so. The flags have no stock unit to differ from.
  assert.deepEqual(await main.locator('.field-error').allInnerTexts(), ['Stock: pcs', '1 crate = 24 bottle'])
  await press('Save customer PO locally')
  await sees('Paper is counted in pcs. Enter the quantity and the price in pcs')
  await sound()
  // 500 kilograms of rice are no 500 bags, and three dozen are no three pieces.
  for (const [unit, buttons] of Object.entries({ Kgs: 0, Litres: 0, ibiro: 0, dz: 0, Reams: 1 })) {
    await fill(main, { 'Unit line 1': unit })
    assert.equal(await button('→ 3 pcs').count(), buttons, unit)
  }
  // The button below the unit isn't on the way to the quantity.
  await field('Unit line 1').press('Tab')
  // Tab lands in the quantity with its old value selected, so 30 takes the place of the 3 and the
  // button then offers 30 pcs.
  await page.keyboard.type('30')
  await press('→ 30 pcs')
  // The line keeps its worth: 3 cartons at 60,000 are 180,000, and so are 30 pieces at 6,000.
  await fill(main, { 'Unit price line 1': '6000' })
  // 2 crates × 24 are 48 bottles, and 12,000 / 24 is 500. The plural is taken for the stock unit,
  // as the saved row reads bottle.
  await fill(main, { 'Unit line 2': 'Bottles', 'Actual quantity line 2': '48', 'Unit price line 2': '500' })
  await press('Save customer PO locally')
  await row(/Soda 48 bottle 500 RWF/)
  // Requirement 3 is the flags, which aren't in stock and so can't leave by the warehouse.
  await deliver('1', 'DN-27', { 'PO requirement': 3, 'Goods delivery route': 'warehouse' })
  await sees('Enter the goods in a new “Direct customer PO”')
  await sound()
})

test('an accepted quotation becomes an order, is then not sold again, and its supplier delivers', async () => {
  await accepted()
  await enter('owner', 'Quotations')
  await field('Customer PO reference').fill('PO-19')
  await sound()
  await press('Create Customer PO')
  await sees('under Tenders → Customer POs.')
  // Once it has become an order, the quotation offers neither way on, or the same goods could be
  // sold twice.
  assert.equal(await button('Create Customer PO').or(button('Convert accepted quote to sale')).count(), 0)

  await openOrder('owner', 'PO-19')
  // The id is passed as a string because `fill` takes a number for a place in the list, not for a
  // value.
  await deliver('4', 'LP-1', { 'Goods delivery route': 'direct_supplier', Supplier: String(supplierId) })
  await row(/Paper 10 pcs 4 pcs 6 pcs/)
  // A second trip with the same paper isn't recorded, and that is said. Another supplier's paper may be called the same.
  const { id: otherId } = await shop.asOwner('suppliers', 'create', { name: 'Hill Mill' })
  await deliver('4', 'LP-1', { 'Goods delivery route': 'direct_supplier', Supplier: String(supplierId) })
  await sees('A delivery is already recorded with this document and line.')
  await open('Management')
  await open('Tenders')
  // Only the supplier is chosen anew. The quantity, the reference and the tick must have outlived
  // the walk to Management and back.
  await fill(main, { Supplier: String(otherId) })
  losesAnswerOf = 'recordAcceptance'
  await press('Record acceptance')
  await sees('The answer was lost')
  await press('Refresh')
  await row(/Paper 10 pcs 8 pcs 2 pcs/)
  // It was recorded, and sent again it is told so.
  await press('Record acceptance')
  await main.locator('input[value="LP-1"]').waitFor({ state: 'detached' })
  // Still 4 + 4. A second booking would have come to 12, more than was ordered.
  await row(/Paper 10 pcs 8 pcs 2 pcs/)
  // Goods that go straight from a supplier to the customer never touch the shop's own stock.
  assert.equal(stock(), 91)
  // The rest may come from our own shelves.
  assert.equal(await field('Goods delivery route').inputValue(), '')
})

test('a won tender’s order takes its prices, its deliveries and its invoices from the tender', async () => {
  const change = (method: string, input: object) => shop.asOwner('tenders', method, input)
  const { id: tenderId } = await change('create', { title: 'Term supplies', procuringEntity: 'The school', customerId })
  const { lines } = await change('saveLine', { tenderId, productId: paper, quantity: 10, quotedUnitPriceMinor: 5500 })
  // Taken one after the other, as a tender is submitted before it is won.
  for (const status of ['submitted', 'won']) await change('setStatus', { tenderId, status })
  const { deliveries } = await change('dispatch', { tenderId, lines: [{ lineId: lines[0].id, quantity: 8 }] })
  await change('deliveryStatus', { deliveryId: deliveries[0].id, status: 'accepted' })
  // The amount is not what 8 × 5,500 would give, so the row of 20,000 further down can only come
  // from this invoice and not from a calculation on the order.
  await change('invoice', { tenderId, grossMinor: 20_000 })

  await enter('owner')
  await press('Capture customer PO')
  await fill(main, { Origin: 'tender', 'Source offer': 1, 'Customer PO reference': 'PO-20' })
  // These come from the tender, so the order can't set them to something else.
  for (const fixed of ['Customer', 'Unit price line 1']) assert.equal(await field(fixed).isDisabled(), true, fixed)
  await press('Save customer PO locally')
  await fill(await task('Allocate accepted delivery'), {
    'PO requirement': 1,
    'Accepted delivery note': 1,
    'Quantity allocated to this PO': '8',
  })
  await press('Link delivery')
  await row(/Paper 10 pcs 8 pcs 2 pcs/)
  await fill(main, { 'Existing source Tender invoice': 1 })
  await press('Link invoice')
  await row(/20,000 RWF 0 RWF 20,000 RWF Unpaid/)
  // Billing stays with the tender: its invoice is linked, and the order offers none of its own.
  assert.equal(await main.getByText('PO invoices & payments').count(), 0)
  await sound()
  await press('Open Tender deliveries')
  await main.getByRole('heading', { name: 'Term supplies' }).waitFor()
})

test('a sale that is linked to an order closes the warehouse route', async () => {
  const lines = [{ kind: 'goods', productId: paper, quantity: 1, unitPriceMinor: 5000 }]
  const order = { requestId: 'r', customerId, customerReference: 'PO-21', orderDate: '2024-01-01', lines }
  await shop.asOwner('customerOrders', 'create', order)
  const { saleNumber } = await shop.asOwner('sales', 'complete', {
    quoteId: (await accepted()).id,
    paymentMethod: 'cash',
  })
  // Only completed sales of the order's own customer can be linked, so the sale is put down to
  // that customer.
  shop.sql('UPDATE sales SET customer_id = ?', customerId)

  await openOrder('owner', 'PO-21')
  const link = await task('Link an existing dedicated POS sale')
  await field('Find sale number (up to 100 matches)').fill('no such sale')
  await press('Search sales')
  // The search has to empty the list first. Refresh then brings the sale back, so that it can be
  // chosen.
  await link.getByRole('option', { name: saleNumber }).waitFor({ state: 'detached' })
  await press('Refresh')
  await fill(link, { 'Completed sale for this customer': 1 })
  await link.getByRole('checkbox').check()
  await press('Link posted sale')
  await row(/59,000 RWF 59,000 RWF 0 RWF Completed/)
  // The linked sale has already handed over the goods. The option is still listed but can't be
  // chosen, so the stock can't go down a second time.
  assert.equal(await main.locator('option[value="warehouse"]:disabled').count(), 1)
})

test('another device’s order shows its evidence, and nothing that would change it', async () => {
  // `using` closes this second connection when the test ends, even if it fails.
  using db = new DatabaseSync(join(shop.folder, 'quillmart.db'))
  // SQL functions belong to one connection, so the ones that the shop registered for itself aren't
  // known here.
  registerSqlFunctions(db)
  // Order 1 is PO-17, with its payments and its return. The copy gets an id and a reference of its
  // own, so that the list shows both.
  const order = await shop.asOwner('customerOrders', 'get', { orderId: 1 })
  const copy = { ...buildCustomerOrderProjectionV11(db, order, 'peer'), order_id: 'far', customer_reference: 'PO-FAR' }
  shop.sql(
    "INSERT INTO v2_customer_order_snapshots VALUES ('far', ?, ?, ?, 'peer', 1, ?, 'event', '2024-01-01')",
    order.businessId,
    order.branchId,
    order.dataEpoch,
    JSON.stringify(copy),
  )
  await openOrder('owner', 'PO-FAR')
  // 29,500 and 23,600 are the two invoices of PO-17: the first is paid, the second is still owed.
  await row(/53,100 RWF 29,500 RWF 23,600 RWF/)
  await sees('Inspected return · RT-1')
  // The way back is the only button, so nothing on this screen can write to an order that belongs
  // elsewhere.
  assert.deepEqual(await main.getByRole('tabpanel').getByRole('button').allInnerTexts(), ['All customer POs'])
  await sound()
})

test('the dashboard shows the owner what the orders still owe', async () => {
  await enter('owner', 'Dashboard')
  // This is the second invoice of PO-17 alone. The tender's unpaid 20,000 isn't in it, nor are the
  // 23,600 of the other device's copy, which would count the same debt twice.
  await main.locator('.metric', { hasText: /Customer PO receivables · RWF\s*23,600 RWF/ }).waitFor()
})

test('a refused draft is edited with all its lines, and one that was saved unseen is not saved twice', async () => {
  await enter('owner')
  await press('Capture customer PO')
  // The reference is taken, so the save further down is refused, with 27 lines at stake.
  await fill(main, { Customer: 1, 'Customer PO reference': 'PO-17' })
  await press('Upload / paste order lines')
  const rows = Array.from({ length: 26 }, (_, at) => `Item ${at + 1},pcs,1,100`)
  const buffer = Buffer.from(['Description,Unit,Quantity,Unit price', ...rows].join('\n'))
  await page.locator('input[type=file]').setInputFiles({ name: 'long.csv', mimeType: 'text/csv', buffer })
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Import reviewed requirements')
  await press('Add line')
  // No product is called so: it is the description.
  await page.keyboard.type('Last')
  await page.keyboard.press('Tab')
  await fill(main, {
    'Unit line 27': 'box',
    'Actual quantity line 27': '2',
    'Unit price line 27': '50',
  })
  await press('Save customer PO locally')
  await sees('If that order was cancelled, or isn’t this one, add “/2” to the reference')
  await sound()

  // Only now, after the refusal, so that it hits the save of PO-22. That order is stored unseen,
  // and the same draft sent again as PO-23 has to be recognised.
  losesAnswerOf = 'create'
  for (const [reference, outcome] of [
    ['PO-22', 'The answer was lost'],
    ['PO-23', 'This order was already saved'],
  ] as const) {
    await press('Edit draft')
    await fill(main, { 'Customer PO reference': reference })
    await press('Save customer PO locally')
    await sees(outcome)
  }
  await press('Cancel draft')
  await page.getByRole('alertdialog', { name: 'Close without saving?' }).getByRole('button', { name: 'Close' }).click()
  await pick('PO-22')
  // 26 × 100 and 2 × 50 are 2,700, and with 18% tax 3,186. One lost line would change the sum.
  await sees('3,186 RWF')
  assert.deepEqual(shop.sql("SELECT id FROM customer_orders_v24 WHERE customer_reference = 'PO-23'"), [])
})

test('a quotation’s goods are bought, delivered, come back damaged and are replaced, and its service is accepted', async () => {
  const toner = await product('Toner', { costPrice: 20_000, sellingPrice: 40_000 })
  const fitting = { kind: 'service', description: 'Fitting', unit: 'job', quantity: 1, unitPrice: 9000 }
  await accepted({ lines: [{ productId: toner, quantity: 5 }, { productId: paper, quantity: 1 }, fitting] })
  // The toner has no opening stock, so these 6 are all there is: 4 go to the customer and 2 stay
  // for the replacement.
  const items = [toner, paper].map((productId) => ({ productId, quantity: 6, unitCost: '900' }))
  await shop.asOwner('control', 'createReceipt', { supplierId, items })
  await enter('owner')
  await press('Capture customer PO')
  await fill(main, { Origin: 'quotation', 'Source offer': 1, 'Customer PO reference': 'PO-24' })
  await fill(main, { 'Actual quantity line 1': '4' })
  await press('Save customer PO locally')

  const sourcing = await task('Staff sourcing')
  await fill(sourcing, { Action: 'assignSourcing', 'PO requirement': 1, 'Assigned staff': 1, Quantity: '4' })
  await press('Save sourcing record')
  await sees('Needed')
  // The receipt's paper, which is listed first, is not offered for the toner.
  await fill(sourcing, { Action: 'linkReceipt', Assignment: 1, Quantity: '4', 'Posted warehouse receipt': 1 })
  await press('Save sourcing record')
  await sees('Received: 4')

  await deliver('4', 'DN-7')
  await row(/Toner 4 pcs 4 pcs 0 pcs/)
  // The toner is fully delivered and no longer offered, so place 2 is the fitting and not the
  // paper. A service needs no route, and the receiving person is still filled in from the delivery
  // before.
  await fill(await task('Record accepted delivery'), {
    'PO requirement': 2,
    'Accepted quantity': '1',
    'Acceptance document reference': 'JOB-1',
    'Goods dispatched / service completed and recipient accepted': true,
  })
  await press('Record acceptance')
  await row(/Fitting 1 job 1 job 0 job/)

  const returns = await task('Returns, quarantine')
  const damaged = { 'Accepted delivery': 1, 'Receiving inspector': 'Eric', 'Inspected condition': 'damaged' }
  // Each round builds on the one before. Two damaged pieces go into quarantine and leave the stock
  // at 2, and their replacements take it to 0. Writing one off changes only the quarantine, and
  // the repaired one goes back on the shelf.
  for (const [Action, Quantity, outcome, inStock] of [
    ['return', '2', 'Replaced: 0 · Still quarantined: 2', 2],
    ['replacement', '2', 'Replaced: 2 · Still quarantined: 2', 0],
    ['writeoff', '1', 'Still quarantined: 1', 0],
    ['repair_usable', '1', 'Still quarantined: 0', 1],
  ] as const) {
    await fill(returns, {
      Action,
      ...(Action === 'return' ? damaged : { 'Return receipt': 1 }),
      Quantity,
      'Evidence reference': Action,
      Reason: 'Cracked',
      'Physical action completed and evidence verified': true,
    })
    await press('Record completed action')
    await sees(outcome)
    assert.deepEqual(shop.sql('SELECT stock_quantity AS inStock FROM products WHERE id = ?', toner), [{ inStock }])
  }

  await press('Issue invoice')
  // 4 × 40,000 + 9,000 is 169,000, and 18% more is 199,420. The paper wasn't delivered, so it
  // isn't billed, and replaced pieces are billed once.
  await row(/199,420 RWF 0 RWF 199,420 RWF Unpaid/)
  await fill(main, { 'Document format': 'csv' })
  shop.platform.chooseFile(join(shop.folder, 'invoice'))
  await press('Download CSV')
  await sees('Document saved.')
  // The chosen name had no ending, so the saved file gets its .csv from the format.
  assert.match(readFileSync(join(shop.folder, 'invoice.csv'), 'utf8'), /Toner.*Fitting.*RWF 199420/s)
})

test('of several lines, each entry’s own has to be chosen: the next quantity is never booked on the last one', async () => {
  const ink = await product('Ink', { costPrice: 900, sellingPrice: 2000, openingStock: 9 })
  const lines = [paper, ink].map((productId) => ({ kind: 'goods', productId, quantity: 3, unitPriceMinor: 2000 }))
  const order = { requestId: 'several', customerId, customerReference: 'PO-25', orderDate: '2024-01-01', lines }
  await shop.asOwner('customerOrders', 'create', order)
  await enter('owner')
  // Keeps the answer that the new order form waits for, so that another order can be opened in the
  // meantime.
  const answer = hold('customerOrders', 'sources')
  await press('Capture customer PO')
  await pick('PO-25')
  // The form for a new order comes too late, and stays away.
  answer()
  await deliver('1', 'DN-8')
  await row(/Paper 3 pcs 1 pcs 2 pcs/)
  const delivery = await task('Record accepted delivery')
  await fill(delivery, { 'Accepted quantity': '2', 'Acceptance document reference': 'DN-9' })
  await delivery.getByRole('checkbox').check()
  // Everything is filled in but the line. With two lines still open the form may not guess, or
  // these 2 would be booked on the paper.
  assert.equal(await button('Record acceptance').isDisabled(), true)
  await fill(delivery, { 'PO requirement': 2 })
  await press('Record acceptance')
  await row(/Ink 3 pcs 2 pcs 1 pcs/)

  await main.getByLabel('Invoice all accepted quantities').uncheck()
  const proof = { 'Evidence reference': 'RT-2', Reason: 'Torn', 'Receiving inspector': 'Eric' }
  const checked = { 'Physical action completed and evidence verified': true } as const
  const sourced = { Action: 'assignSourcing', 'Assigned staff': 1, Quantity: '1', Notes: 'Ask' }
  for (const [title, subject, values, command, outcome] of [
    ['Issue commercial', 'Delivered line', { 'Invoice quantity': '1' }, 'Issue invoice', '2,360 RWF'],
    ['Returns', 'Accepted delivery', { Quantity: '1', ...proof, ...checked }, 'Record completed action', 'RT-2 · 1'],
    ['Staff sourcing', 'PO requirement', sourced, 'Save sourcing record', 'Needed'],
  ] as const) {
    const section = await task(title)
    // The line is chosen last, so this also shows that choosing it doesn't wipe what was typed
    // before.
    await fill(section, values)
    await fill(section, { [subject]: 2 })
    await press(command)
    // The outcome may show up in the section itself or in a table outside it, and perhaps in both.
    await section.or(main.getByRole('table')).getByText(outcome).first().waitFor()
    assert.equal(await field(subject, section).inputValue(), '', title)
  }

  // The invoice stays for its refund. It has but one line, and the next credit may be for the other invoice.
  await main.getByLabel('Invoice all accepted quantities').check()
  await press('Issue invoice')
  const credit = await task('Owner: credit notes')
  await fill(credit, { Invoice: 2, 'Credit line': 1, 'Credit quantity': '1', Reason: 'Torn' })
  await press('Record credit note')
  await row(/Credited: 2,360 RWF/)
  assert.equal(await field('Credit line', credit).inputValue(), '')
})

test('a typed delivery waits while its supplier is added, and an order that was only read gives way to the list', async () => {
  const lines = [{ kind: 'goods', productId: paper, quantity: 9, unitPriceMinor: 5000 }]
  const order = { requestId: 'waits', customerId, customerReference: 'PO-26', orderDate: '2024-01-01', lines }
  const { id: orderId } = await shop.asOwner('customerOrders', 'create', order)
  await openOrder('owner', 'PO-26')
  const lookElsewhere = async () => {
    for (const place of ['Management', 'Tenders'])
      await page.locator('.sidebar').getByRole('button', { name: place }).click()
  }
  await fill(await task('Record accepted delivery'), {
    'Goods delivery route': 'direct_supplier',
    'PO requirement': 1,
    'Accepted quantity': '3',
    'Receiving person': 'Alice',
    'Acceptance document reference': 'NM-1',
  })
  // Supplier and amendment come from outside the page while the delivery lies there half typed. It
  // has to pick up both and still keep what was typed.
  await shop.asOwner('suppliers', 'create', { name: 'New Mill' })
  const amendment = { orderId, expectedRevision: 1, requestId: 'less', reason: 'Fewer pupils', destination: 'Musanze' }
  await shop.asOwner('customerOrders', 'amend', amendment)
  await lookElsewhere()
  await sees('Musanze')
  const delivery = await task('Record accepted delivery')
  // Chosen by its visible name. Only this and the tick were missing, so the press sends the typed
  // quantity and reference as well.
  await field('Supplier', delivery).selectOption('New Mill')
  await delivery.getByRole('checkbox').check()
  await press('Record acceptance')
  await row(/Paper 9 pcs 3 pcs 6 pcs/)
  await sees('Delivery accepted')
  // The delivery is recorded and nothing typed is waiting any more, so coming back leads to the
  // start of Tenders and not to the order.
  await lookElsewhere()
  await main.getByRole('tab', { name: 'Overview', selected: true }).waitFor()
})

test('another invoice brings its own amount, but not over a typed one', async () => {
  const [{ id: orderId, lineId }] = shop.sql(
    `SELECT o.id, l.id AS lineId FROM customer_orders_v24 o JOIN customer_order_lines_v24 l ON l.order_id = o.id
     WHERE o.customer_reference = 'PO-26'`,
  )
  // Together these bill the 3 pieces that were delivered: 5,900 for one and 11,800 for two.
  for (const quantity of [1, 2]) {
    const invoice = { orderId, requestId: `of ${quantity}`, issueDate: '2024-01-02', lines: [{ lineId, quantity }] }
    await shop.asOwner('customerOrders', 'issueInvoice', invoice)
  }
  await openOrder('owner', 'PO-26')
  const payment = await task('Record invoice payment')
  const amount = field('Amount in invoice currency · RWF', payment)
  // The rows depend on each other. In the third, the typed amount happens to equal what invoice 1
  // would bring, so only the fourth shows that it counts as typed: invoice 2 doesn't replace it
  // with 11,800. Emptying the field lets the invoice fill it again.
  for (const [typed, invoice, shown] of [
    [undefined, 1, '5900'],
    [undefined, 2, '11800'],
    ['5900', 1, '5900'],
    [undefined, 2, '5900'],
    ['', 1, '5900'],
  ] as const) {
    if (typed !== undefined) await amount.fill(typed)
    await fill(payment, { Invoice: invoice })
    assert.equal(await amount.inputValue(), shown)
  }
})
