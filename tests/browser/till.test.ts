/*
 * Plays a cashier's day at the till of a test shop: scans, key strokes and mouse presses go to a
 * browser page, and the results are read from what the page shows and from the shop's database.
 * One shop, one window and one page serve all tests. The page is loaded anew before each test, but
 * the database is not, so prices, stock, tax settings and products that one test leaves behind are
 * what the next ones find, and the order of the tests matters. Answers of the shop can be held,
 * delayed or made to fail, which lets a test put a scan or a press exactly between a question and
 * its answer.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import { openShop, password, type TestShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { scan as scanInto, typeByHand } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { standStill } from '../support/still.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

/**
 * Filled once by the hook below. What a test sets on `window`, such as a delay or a failure,
 * outlasts a reload of the page, so it has to be lifted again by the test that set it.
 */
let shop: TestShop
let window: TestWindow
let page: Page
const soda = '6001234567890'
const oil = '6009876543210'
const milk = '6005550001119'

before(async () => {
  shop = await openShop()
  // The figures are chosen for the tests. Milk ends in the middle of its third litre, Bread and
  // Sample have no barcode and can't be scanned, and Sample costs nothing, so its sale has a total
  // of zero.
  for (const [name, barcode, sellingPrice, openingStock, unit] of [
    ['Soda', soda, 500, 240, 'pcs'],
    ['Oil', oil, 15000, 50, 'pcs'],
    ['Milk', milk, 1200, 2.5, 'litre'],
    ['Bread', '', 800, 50, 'pcs'],
    ['Sample', '', 0, 5, 'pcs'],
  ])
    await shop.asOwner('products', 'create', {
      name,
      barcode,
      sellingPrice,
      openingStock,
      unit,
      costPrice: 0,
      category: 'Food',
    })
  const [{ id: productId }] = shop.sql("SELECT id FROM products WHERE name = 'Oil'")
  // Six single ones would cost 6 × 15,000 = 90,000. As the carton has a price of its own, a line
  // that reads 80,000 proves that the pack was chosen, and one that reads 15,000 that it was not.
  const carton = { productId, displayUnit: '6-pack', factorToBase: 6, sellingPrice: 80000 }
  await shop.asOwner('products', 'saveUnitConversion', carton)
  // Customer credit and the owner's approval of a changed price are used further down. They are
  // switched on before the window opens, as are the products.
  shop.sql("UPDATE business_settings SET debts_enabled = 1, salesperson_price_override_policy = 'owner_approval'")
  // The prices that the tests agree on, 450 for Soda and 700 for Bread, both stay above this
  // floor.
  shop.sql('UPDATE products SET min_sell_price = 400')
  await shop.staff('salesperson', 'eric')
  window = await openWindow(shop, { width: 1100, height: 700 })
  page = window.page
})
after(async () => {
  await window.close()
  await shop.stop()
})

/** A fresh till, as after a break: nothing is left of the last customer. */
const openTill = async () => {
  // The reload also drops what a test has replaced in the page itself, such as `print`, `Date.now`
  // or `performance.now`. The emulated media and the size of the window survive it, so tests that
  // change those put them back themselves.
  await page.reload()
  await signIn(page, 'eric')
  await page.getByRole('searchbox').waitFor()
}
beforeEach(openTill)

/** Times presses by the page's own clock, which a test may stop. */
const timePresses = () =>
  page.evaluate(() => {
    // `timeStamp` belongs to `Event`. Defined here on `MouseEvent`, it is covered for mouse
    // presses, while key events keep their own. The getter asks `performance.now` at each reading,
    // so a clock that is replaced later counts for the presses after it.
    Object.defineProperty(MouseEvent.prototype, 'timeStamp', { get: () => performance.now() })
  })

/** The page counts its last picture as seen in a task behind it. An earlier press on what is new there wouldn't count. */
const showPicture = () =>
  page.evaluate(() => new Promise<void>((seen) => requestAnimationFrame(() => scheduler.postTask(() => seen()))))

const scan = (code: string) => scanInto(page, code)
const cart = () => page.getByRole('region', { name: 'Current sale' })
/**
 * One row with the number of sales and the total of the newest. The inner query gives its first
 * row, which the descending ids make the latest sale. Without any sale, `last` is null.
 */
const salesSoFar = () =>
  shop.sql('SELECT COUNT(*) AS sales, (SELECT total FROM sales ORDER BY id DESC) AS last FROM sales')[0]

test('a sale from the first scan to the printed receipt takes no mouse', async () => {
  const { keyboard } = page
  // Compared with a single "printed" at the end. Another console message, an uncaught error or a
  // second print, from the reload below up to the last line, makes the test fail.
  const noise: string[] = []
  page.on('console', (message) => noise.push(message.text()))
  page.on('pageerror', (error) => noise.push(error.message))
  // The first customer is served before the products are there.
  window.delay('catalog', 'listSellable', 400)
  // The till is already open from the hook, with its products loaded. It must load again for the
  // delay to have an effect, and the three scans then fall into the 400 ms before the list is
  // there.
  await openTill()
  for (const code of [soda, soda, milk]) await scan(code)
  window.delay('catalog', 'listSellable', 0)
  await scan('123')
  await page.getByText('No item matches that barcode or SKU.').waitFor()
  // The code that was not found is overwritten, not prolonged. A carton is one litre, not a tenth more.
  await scan(milk)
  await cart().getByText('1,200 RWF × 2 litres').waitFor()
  // Two litres are in the cart and 2.5 in stock, so a whole third one is too much. The till says
  // so and takes the half litre that is left, as the sum further down shows.
  await scan(milk)
  await page.getByText('Quantity cannot exceed the available limit (2.5).').waitFor()

  await keyboard.type('brea')
  // The search must have narrowed the cards before the Tabs are counted. As long as Soda's card
  // stands there, the third stop might not be Bread.
  await page.getByRole('button', { name: 'Soda' }).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Bread' }).waitFor()
  // The words name the stops in the order in which they get the focus; the loop uses just their
  // number. Another control between the search and the cards would change the count.
  for (const _ of ['All categories', 'Food', 'Bread']) await keyboard.press('Tab')
  await keyboard.press('Enter')
  // 2 × 500 for Soda, 2.5 × 1,200 = 3,000 for Milk and 800 for Bread. Had the third scan of Milk
  // been dropped altogether, it would be 4,200.
  await cart().getByText('4,800 RWF').waitFor()
  assert.deepEqual(await faultsInSight(page), [])

  // One step back from where the sale goes on has to lead to the button for the payment, and one
  // more step back, further down, to the one that records it. The order of the focus is thus part
  // of what is tested.
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Complete sale' }).waitFor()
  assert.deepEqual(await faultsInSight(page), [])
  assert.equal(await cart().getByText('No default tax applies').count(), 0, 'a shop without taxes is no riddle')
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  const receipt = page.getByRole('dialog', { name: 'Sales receipt' })
  await receipt.waitFor()
  // The next customer's first items must not press a button of this one, and the cashier must know that they aren't sold.
  await scan(soda)
  await receipt.getByText('Not added. Scan again after “New sale”: Soda').waitFor()

  // What the printer would get: the sheet is taken away again once it is printed.
  await page.evaluate(() => {
    // The copy is made at once, while the sheet is there, and put into the page by a later task,
    // after the caller of `print` has removed its own. If there was no sheet, nothing is added and
    // the wait for `#print` runs out.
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
  // Read as latin1, each byte of the file is one character. The word boundary keeps `/Pages`, the
  // list of pages, from being counted with the pages. Without any match the value is undefined,
  // which isn't 1 either.
  assert.equal(pdf.toString('latin1').match(/\/Type\s*\/Page\b/g)?.length, 1)
  // Under the print styles `innerText` leaves out what they hide, so the text compared is that of
  // the paper. It is switched back below, because a reload wouldn't do it.
  await page.emulateMedia({ media: 'print' })
  // biome-ignore lint/performance/useDomNodeTextContent: only what is drawn gets onto paper
  const printed = await page.evaluate(() => document.body.innerText.replace(/\s+/g, ' '))
  assert.match(printed, /^Kigali Corner Shop Sales .* Soda RWF 1,000 .* Total RWF 4,800 .* ORVANTA$/)
  await page.emulateMedia({ media: 'screen' })

  // Nor must it print once more, or close the receipt.
  await scan(oil)
  await scan('5449000000996')
  await receipt.getByText('No item matches that barcode or SKU.').waitFor()
  // The focus moves on to "New sale" and must stay there through the three scans that follow, for
  // the Enter after them is meant to press it.
  await keyboard.press('Tab')
  // By the books the last customer took all of the milk.
  for (const code of [soda, soda, milk]) await scan(code)
  // One Soda was scanned before the printing and two after it. They are counted together, in the
  // place of the first.
  await receipt.getByText('“New sale”: 3 × Soda, Oil, Milk').waitFor()
  await keyboard.press('Enter')
  await cart().getByText('Cart is empty').waitFor()
  // The card tells 240 − 2 = 238: the stock shown has followed the sale without a reload.
  await page.getByRole('button', { name: 'Soda Food · 238 pcs' }).waitFor()
  // Each is named until the cart has it.
  await scan(soda)
  await cart().getByText('500 RWF × 1').waitFor()
  await cart().getByText('Not added yet. Scan again: Oil, 2 × Soda, Milk').waitFor()
  for (const code of [milk, oil]) await scan(code)
  // Three Sodas were left out. The scan above has settled one, and each press of the plus settles
  // another, so it is the quantity in the cart that counts, not the way it got there.
  await cart().getByRole('button', { name: '+' }).first().click()
  await cart().getByText('Not added yet. Scan again: Soda').waitFor()
  await cart().getByRole('button', { name: '+' }).first().click()
  await cart().getByText('Not added yet').waitFor({ state: 'hidden' })
  // Milk is no longer among what should be scanned again, since it was. But the first customer
  // took the last 2.5 litres, so it is now named with its reason.
  await cart().getByText('Out of stock Milk').waitFor()
  assert.deepEqual(noise, ['printed'])
})

test('a look at another page leaves the cart as it was, for its own cashier only', async () => {
  const goTo = async (name: string) => {
    await page.getByRole('navigation').getByRole('button', { name }).click()
    await page.getByRole('heading', { name, level: 1 }).waitFor()
  }
  const lookAway = async () => {
    await goTo('Control')
    await goTo('Point of Sale')
  }
  const setPrice = (price: number) => shop.sql("UPDATE products SET selling_price = ? WHERE name = 'Bread'", price)
  const [{ id: productId }] = shop.sql("SELECT id FROM products WHERE name = 'Soda'")
  // Orders are reached by the "Commandes" page in this kind of business. The type is set before
  // the till is opened again below, and put back to retail at the end of the test, as is the price
  // of Bread.
  shop.sql("UPDATE business_settings SET business_type = 'hybrid'")
  // The same name serves twice: on the page of the order it brings the order to the till, and at
  // the till, after the review, it records the payment.
  const payOrder = page.getByRole('button', { name: 'Checkout Commande' })
  // The note makes the order recognisable, both in the list and in the heading at the till.
  // Waiting for that heading makes sure that the presses after it hit the order and not the
  // cashier's own cart.
  const openOrder = async (note: string, quantity: number) => {
    await shop.asOwner('orders', 'create', { note, items: [{ productId, quantity }] })
    await goTo('Commandes')
    await page.getByRole('button', { name: note }).click()
    await payOrder.click()
    await cart()
      .getByRole('heading', { name: new RegExp(`^Commande CMD-\\d+ · ${note}$`) })
      .waitFor()
  }
  const review = page.getByRole('button', { name: 'Review & complete sale' })
  const debtor = page.getByLabel('Customer name')
  const empty = cart().getByText('Cart is empty')
  await openTill()
  await page.getByRole('button', { name: 'Bread' }).click()
  await scan(oil)
  await scan('5449000000996')
  await review.click()
  await page.getByLabel('Customer credit').check()
  await debtor.fill('Jean')
  setPrice(900)
  // On the way back the cart gets its prices anew: Bread went in at 800 and now stands at 900. The
  // code that no product has is kept as well.
  await lookAway()
  assert.ok(await page.getByRole('searchbox').evaluate((field) => field === document.activeElement))
  await cart().getByText('900 RWF × 1').waitFor()
  await cart().getByText('5449000000996').waitFor()

  // Another customer's order is paid first. It must not become Jean's debt.
  await openOrder('Table 12', 3)
  await review.click()
  // The credit was ticked for Jean's cart. The order has a payment of its own, which begins
  // without it, and the receipt doesn't name the unknown code of the other cart either.
  assert.equal(await page.getByLabel('Customer credit').isChecked(), false)
  await payOrder.click()
  const receipt = page.getByRole('dialog', { name: 'Sales receipt' })
  await receipt.waitFor()
  assert.equal(await receipt.getByText('5449000000996').count(), 0)
  await page.getByRole('button', { name: 'New sale' }).click()
  // Three Sodas at 500. Bread and Oil in the waiting cart are not part of it.
  assert.equal(salesSoFar().last, 1500)
  // Where an order is answered late, the press that is meant for it must not record the cart in its place.
  await openOrder('Table 4', 1)
  await review.click()
  // `hold` keeps the answer back until the function it returns is called. The order is sent, the
  // cashier leaves the page and returns, and the till still knows that this payment is under way.
  const paid = window.hold('sales', 'complete')
  await payOrder.click()
  await lookAway()
  await review.click()
  // If she pays it once more, the cart is still not what is being recorded.
  const refused = window.hold('sales', 'complete')
  await payOrder.click()
  paid()
  await cart().getByText('15,000 RWF × 1').waitFor()
  await lookAway()
  refused()
  await page.getByText('This Commande has already been checked out').waitFor()
  await review.click()
  // Nor does such an answer take the next order off the till.
  await openOrder('Table 5', 4)
  await review.click()
  const paidLate = window.hold('sales', 'complete')
  await payOrder.click()
  // Table 5 is still being recorded when Table 6 takes its place. The late answer tells of 4 × 500
  // = 2,000, yet the heading stays with Table 6.
  await openOrder('Table 6', 1)
  paidLate()
  await page.getByText(/Sale completed .* 2,000 RWF/).waitFor()
  await page.getByText(/^Checkout Commande: CMD-\d+ · Table 6$/).waitFor()
  await page.getByRole('button', { name: 'New sale' }).click()
  // Leaving the order brings back the cart from before, and with it the name that was typed for
  // its payment.
  await review.click()
  assert.equal(await debtor.inputValue(), 'Jean')

  // It is recorded at the prices of now. Where the books don't tell them, it goes on all the same.
  const prices = window.hold('catalog', 'listSellable')
  // Both apply to the same question: it is answered late, and then with an error. Until then the
  // review waits with "Looking up an item…".
  window.fail('catalog', 'listSellable', 'database is locked')
  await lookAway()
  await review.click()
  await cart().getByText('Looking up an item…').waitFor()
  prices()
  // A trial waits until the button could be pressed, but doesn't press it. It shows here that the
  // failed reading of the prices has not blocked the sale.
  await page.getByRole('button', { name: 'Record sale' }).click({ trial: true })
  window.fail('catalog', 'listSellable')

  // What is being recorded would be paid twice.
  const recorded = window.hold('sales', 'complete')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await lookAway()
  // The answer is still held back, so the cart is empty because the sale was sent, not because it
  // was confirmed. What follows is its total, 900 + 15,000.
  await empty.waitFor()
  recorded()
  await page.getByText('15,900 RWF').waitFor()
  // What is still being looked up would be taken along unpaid.
  await scan(soda)
  // The books now have more than the till has read. 300 is beyond what it knows, so it must ask,
  // and the scan of another Soda comes while it waits: 300 + 1 = 301, also when the cashier looks
  // at another page meanwhile.
  shop.sql("UPDATE products SET stock_quantity = 400 WHERE name = 'Soda'")
  const answer = window.hold('catalog', 'listSellable')
  await cart().getByLabel('Quantity: Soda').fill('300')
  for (const code of [soda, '5449000000997']) await scan(code)
  await lookAway()
  answer()
  await cart().getByText('500 RWF × 301').waitFor()
  await lookAway()
  for (const line of ['500 RWF × 301', '5449000000997']) await cart().getByText(line).waitFor()

  await page.getByRole('button', { name: 'Logout' }).click()
  // It is the same name, but signing out has ended the cart. The looks at other pages above kept
  // it because the cashier stayed signed in.
  await signIn(page, 'eric')
  await empty.waitFor()
  setPrice(800)
  shop.sql("UPDATE business_settings SET business_type = 'retail'")
})

test('a cart is emptied by one press and an answer, without what is scanned meanwhile', async () => {
  const removeAll = page.getByRole('button', { name: 'Remove all' })
  await scan(soda)
  await scan(soda)
  await cart().getByText('500 RWF × 2').waitFor()
  // For a single line, whatever its quantity, there is no such button. The Oil below makes a
  // second line and brings it.
  assert.equal(await removeAll.count(), 0)
  await scan(oil)
  await removeAll.click()
  const question = page.getByRole('alertdialog', { name: 'Remove all' })
  // Lines are counted, not pieces: 2 × 500 + 15,000 for two Sodas and one Oil.
  await question.getByText('2 items · 16,000 RWF').waitFor()
  for (const code of [soda, '5449000000996']) await scan(code)
  await cart().getByText('5449000000996').waitFor()
  await question.getByRole('button', { name: 'Remove all' }).click()
  await cart().getByText('Oil').waitFor({ state: 'hidden' })
  // The answer removes what the question was about. One Soda remains, the one scanned while the
  // question stood there, and not three or none.
  for (const line of ['500 RWF × 1', '5449000000996']) await cart().getByText(line).waitFor()
  assert.ok(await page.getByRole('searchbox').evaluate((field) => field === document.activeElement))
})

test('a scan finds its way into the cart wherever the cursor stands, and leaves what was typed there', async () => {
  const { keyboard } = page
  await scan(soda)
  // The focus is now on the plus. If the Enter of the next scan pressed it, there would be four
  // Sodas and not three.
  await cart().getByRole('button', { name: '+' }).click()
  await scan(soda)
  await cart().getByText('500 RWF × 3').waitFor()
  await cart().getByLabel('Quantity: Soda').click()
  await typeByHand(page, '5')
  // The scanner may send a zero that the product list has dropped: it would make fifty of the five.
  await scan(`0${soda}`)
  await cart().getByText('500 RWF × 6').waitFor()
  // A quantity that is refused must not go unnoticed behind the next item.
  await cart().getByLabel('Quantity: Soda').click()
  await typeByHand(page, '999')
  await scan(soda)
  // The 999 was refused, so the scan adds to the six that were there before it.
  await cart().getByText('500 RWF × 7').waitFor()
  await page.getByText('Quantity cannot exceed the available limit').waitFor()
  // Nor behind the press that leaves the field. Another product's card gets that press, and the next one goes on.
  const leaveWrongQuantity = async (control: string) => {
    await cart().getByLabel('Quantity: Soda').click()
    await keyboard.type('999')
    await page.getByRole('button', { name: control }).dblclick({ delay: 50 })
  }
  await leaveWrongQuantity('Review & complete sale')
  await keyboard.press('Enter')
  // Neither the double click nor the Enter may open the payment while the refused quantity hasn't
  // been noticed.
  assert.equal(await page.getByRole('heading', { name: 'Complete sale' }).count(), 0)
  await leaveWrongQuantity('Review & complete sale')
  await scan(soda)
  await cart().getByText('500 RWF × 8').waitFor()
  // The scan behind it adds one to seven and leaves the message standing, once and not twice.
  assert.equal(await page.getByText('Quantity cannot exceed the available limit').count(), 1)
  await leaveWrongQuantity('Bread')
  // Both presses count on a card, unlike those on the review: two Breads.
  await cart().getByText('800 RWF × 2').waitFor()
  await leaveWrongQuantity('Collapse sidebar')
  // A double click that counted twice would have opened the sidebar again, and there would be no
  // button of this name.
  await page.getByRole('button', { name: 'Expand sidebar' }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Back to sale' }).click()
  await page.getByRole('button', { name: 'Food', exact: true }).click()
  await scan(soda)
  await cart().getByText('500 RWF × 9').waitFor()
  await page.getByRole('button', { name: 'Change sale price' }).first().click()
  // The code must not get into the price field, but the Oil does go into the cart behind the
  // dialog. It is the first of the three that are counted further down.
  await scan(oil)
  assert.equal(await page.getByLabel('Actual selling price').inputValue(), '500')
  await keyboard.press('Escape')
  // The code's first digit chooses the pack.
  await page.getByLabel('Unit: Oil').focus()
  // The code begins with a 6, and a focused list jumps to the entry that starts with the typed
  // character, here the "6-pack". The 15,000 per piece below shows that it didn't.
  await scan(soda)

  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByLabel('Customer credit').check()
  const debtor = page.getByLabel('Customer name')
  await debtor.fill('Jean Mugabo')
  // Once the cursor stands behind "Jean" and once the four letters are selected. After the second
  // scan they must be selected still, for "Anne" has to replace them and not stand beside them.
  for (const [start, end] of [
    [4, 4],
    [0, 4],
  ] as const) {
    await debtor.evaluate((field: HTMLInputElement, range) => field.setSelectionRange(...range), [start, end] as const)
    await scan(oil)
  }
  await cart().getByText('15,000 RWF × 3').waitFor()
  await keyboard.type('Anne')
  assert.equal(await debtor.inputValue(), 'Anne Mugabo')

  // Behind a choice by the arrow, a scan goes on as a press elsewhere does.
  await page.getByRole('button', { name: 'Back to sale' }).click()
  await page.getByLabel('Unit: Oil').focus()
  // The arrow chooses the carton without closing the choice. The scan of something else must take
  // it over, so the three Oils now cost 80,000 each.
  await keyboard.press('ArrowDown')
  await scan(milk)
  await cart().getByText('80,000 RWF × 3').waitFor()
  await cart().getByText('Milk').waitFor()
})

test('a scanner sells with any ending or none, and its user’s Enter sells nothing twice', async () => {
  const create = (name: string, barcode: string) =>
    shop.asOwner('products', 'create', { name, barcode, costPrice: 0, sellingPrice: 100, openingStock: 50 })
  await create('Soap', '5010')
  await create('Eggs', 'EG-12')
  const search = page.getByRole('searchbox')
  const sold = (name: string, quantity: number) =>
    cart().getByRole('listitem').filter({ hasText: name }).getByText(`× ${quantity} `).waitFor()
  // A code without an ending key can't be waited for by its effect. The sign that the till has
  // taken it as complete is that the text is selected, ready to be overwritten by the next one.
  const isHeard = () => page.waitForFunction(() => getSelection()?.type === 'Range')
  await openTill()
  await page.getByRole('button', { name: /^Soap/ }).waitFor()
  // Four codes with three endings make three of each product. Among them are a short code and one
  // with letters and a hyphen, so neither length nor digits may decide what counts as a scan.
  for (const ending of ['Tab', '', 'Enter Tab'] as const)
    for (const code of ['5010', soda, 'EG-12', oil]) await scanInto(page, code, ending)
  for (const name of ['Soap', 'Soda', 'Eggs', 'Oil']) await sold(name, 3)

  // What no product has stays until the next code comes, also when an earlier one is answered late.
  await create('Juice', '6003334445557')
  // Juice was created after the till had read its list, so its code has to be asked for. The
  // answer is held until a second code, which no product has, stands in the search.
  const answer = window.hold('catalog', 'listSellable')
  await scanInto(page, '6003334445557', '')
  await isHeard()
  // By habit, a second later.
  await scanInto(page, '', 'Enter')
  await scanInto(page, '4000000000002', '')
  await isHeard()
  answer()
  // The Enter that came by habit must not have sold a second one. The late answer must also leave
  // the newer code in the search, which belongs to another scan.
  await sold('Juice', 1)
  await cart().getByText('4000000000002').waitFor()
  assert.equal(await search.inputValue(), '4000000000002')
  await scanInto(page, soda, '')
  // By a quick hand, before the scan can be told by the pause behind it.
  await page.keyboard.press('F2')
  await scanInto(page, oil, '')
  for (const name of ['Soda', 'Oil']) await sold(name, 4)

  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByLabel('Customer credit').check()
  const paidNow = page.getByLabel('Amount paid now')
  await paidNow.click()
  await typeByHand(page, '200')
  await scanInto(page, soda, '')
  await sold('Soda', 5)
  // The digits of the scan went through the amount field, yet the 200 typed before them is left as
  // it was.
  assert.equal(await paidNow.inputValue(), '200')
})

test('every one of a cashier’s quick presses counts', async () => {
  // Of what is weighed or poured, each adds a whole one, or what is left.
  shop.sql("UPDATE products SET stock_quantity = 2.4 WHERE name = 'Milk'")
  await openTill()
  // Three presses add 1, 1 and the remaining 0.4.
  await page.getByRole('button', { name: /^Milk/ }).click({ clickCount: 3, delay: 50 })
  await cart().getByText('1,200 RWF × 2.4 litres').waitFor()
  // A quantity of zero takes the line away. It must be gone, since the plus and minus below are
  // looked for in the whole cart and may exist just once.
  await cart().getByLabel('Quantity: Milk').fill('0')
  await page.keyboard.press('Enter')
  // The quantity goes from 0 to 3, to 6 and back to 3. Each step starts from the figure that the
  // one before has left.
  for (const [control, quantity] of [
    [page.getByRole('button', { name: /^Soda/ }), '3'],
    [cart().getByRole('button', { name: '+' }), '6'],
    [cart().getByRole('button', { name: '−' }), '3'],
  ] as const) {
    await control.click({ clickCount: 3, delay: 50 })
    // An Enter behind them changes nothing more.
    await page.keyboard.press('Enter')
    assert.equal(await cart().getByLabel('Quantity: Soda').inputValue(), quantity)
  }

  // Nor does one between two cards cost those that follow.
  const soda = page.getByRole('button', { name: /^Soda/ })
  const { x, y } = (await soda.boundingBox()) ?? assert.fail('The card is away')
  // The first press lands two pixels left of the card, in the gap, and the other two just inside.
  // They carry the counts 2 and 3, as parts of one quick series, and must count all the same: 3 +
  // 2 = 5.
  for (const [clickCount, way] of [
    [1, -2],
    [2, 1],
    [3, 1],
  ] as const) {
    await page.mouse.move(x + way, y + 30)
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
    // Sooner, it would be the spring of a worn mouse.
    await page.waitForTimeout(50)
  }
  assert.equal(await cart().getByLabel('Quantity: Soda').inputValue(), '5')
  await cart().getByRole('button', { name: '−' }).click({ clickCount: 2, delay: 50 })

  // But not on what has moved under the mouse since: another card, or the next line of the cart. Time stands still here.
  await timePresses()
  // With the clock at zero, whatever appears from now on has been there for no time when it is
  // pressed.
  await page.evaluate(() => {
    performance.now = () => 0
  })
  const press = async () => {
    await page.mouse.down()
    await page.mouse.up()
  }
  await page.keyboard.type('oil')
  await page.getByRole('button', { name: 'Bread' }).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: /^Oil/ }).hover()
  await press()
  await page.getByRole('button', { name: 'Bread' }).waitFor()
  // The first press has sold the Oil and ended the search, so another card lies under the mouse. A
  // press on it would put a second product into the cart.
  await press()
  await page.keyboard.press('Enter')
  await cart().getByRole('button', { name: '−' }).first().hover()
  // Three presses take the three Sodas away. Then the line of the Oil moves under the mouse, and
  // the fourth press must not take it. The scan after it makes two; had the Oil been removed, it
  // would make one.
  for (const _ of ['two', 'one', 'none', 'an oil']) await press()
  await scan(oil)
  await cart().getByText('15,000 RWF × 2').waitFor()
  assert.equal(await cart().getByRole('listitem').count(), 1)
})

test('while the page stands still, presses on goods count, and none on a payment that nobody sees yet', async () => {
  // Presses sent through this session carry a time of their own. That way they can arrive
  // together, when the page goes on, and still tell when the hand made them.
  const driver = await page.context().newCDPSession(page)
  let isFinger = false
  const pressMeanwhile = async (
    ...presses: readonly [at: number, control: Locator, clickCount?: number, aside?: number][]
  ) => {
    // The places are measured first, because a page that stands still wouldn't answer.
    const boxes = await Promise.all(presses.map(([, control]) => control.boundingBox()))
    // The protocol wants seconds, not milliseconds. The offsets in the list of presses are seconds
    // after this moment too.
    const start = Date.now() / 1000
    const goesOn = await standStill(page, 2000)
    const sent = presses.flatMap(([at, , clickCount = 1, aside = 0], index) => {
      const { x, y, width, height } = boxes[index] ?? assert.fail('The control is away')
      const spot = { x: x + width / 2 + aside, y: y + height / 2 }
      const timestamp = start + at
      if (isFinger)
        return (['touchStart', 'touchEnd'] as const).map((type) =>
          driver.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [spot], timestamp }),
        )
      return (['mouseMoved', 'mousePressed', 'mouseReleased'] as const).map((type) =>
        driver.send('Input.dispatchMouseEvent', { type, ...spot, timestamp, clickCount, button: 'left' }),
      )
    })
    // The sends are started one after the other without waiting for any of them. Waiting for the
    // first would block, as the page can confirm it once it goes on and not before.
    await Promise.all([goesOn(), ...sent])
  }
  const card = page.getByRole('button', { name: /^Soda/ })
  const more = cart().getByRole('button', { name: '+' })
  const review = page.getByRole('button', { name: 'Review & complete sale' })
  const record = page.getByRole('button', { name: 'Record sale' })
  // The loop assigns the outer variable, which `pressMeanwhile` reads. The whole course is thus
  // played once with the mouse and once with touches.
  for (isFinger of [false, true]) {
    await openTill()
    await scan(soda)
    // One Soda is scanned, two presses go to its card and two to the plus. That makes five, and 5
    // × 500 = 2,500 at the end, if none of them is lost.
    await pressMeanwhile([0, card], [0.2, card, 2], [0.6, more], [0.8, more, 2])
    // Once its taxes are known, the sale can be recorded at once.
    await review.click()
    await record.click({ trial: true })
    await page.getByRole('button', { name: 'Back to sale' }).click()
    const { sales } = salesSoFar()
    // The first press opens the payment, but no picture of it is drawn before the page goes on.
    // The later two, one of them 40 pixels aside, were made without seeing it and must not record
    // anything: "Record sale" has to be there for the click below.
    await pressMeanwhile([0, review], [0.7, review], [1.4, review, 1, 40])
    await record.click()
    await page.getByRole('dialog', { name: 'Sales receipt' }).waitFor()
    assert.deepEqual(salesSoFar(), { sales: sales + 1, last: 2500 })
  }
})

test('impatience, typing errors and free items each make one right sale', async () => {
  const { sales } = salesSoFar()
  let answer = window.hold('taxPolicy', 'previewCart')
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  // The taxes come while the mouse is down for the second half of a double click.
  const record = page.getByRole('button', { name: 'Record sale' })
  // The mouse still stands where it pressed the review. Count 2 marks this as the second half of a
  // double click, and it goes down while the taxes are unknown and the button is disabled.
  await page.mouse.down({ clickCount: 2 })
  assert.ok(await record.isDisabled())
  answer()
  // The release has to come after the button has been enabled, so that the press spans the change.
  await page.locator('.cart button:enabled', { hasText: 'Record sale' }).waitFor()
  answer = window.hold('sales', 'complete')
  await page.mouse.up({ clickCount: 2 })
  assert.equal(await record.count(), 1, 'nobody has seen yet how it is paid')
  // The answer is held, so both clicks arrive while the sale is under way. The number of sales
  // below shows that one was made.
  await record.dblclick()
  // Scanned too early: it must not vanish into the sale that is being recorded, nor without a word.
  await scan(oil)
  await cart().getByText('Not added. Scan again after “New sale”: Oil').waitFor()
  // What is being recorded can be looked at, but no longer changed.
  await page.keyboard.press('Escape')
  await cart().getByRole('heading', { name: 'Current sale' }).waitFor()
  assert.equal(await cart().getByRole('button', { name: '−' }).count(), 0)
  answer()
  await page.getByRole('dialog').getByText('“New sale”: Oil').waitFor()
  await page.getByRole('button', { name: 'New sale' }).click()
  // One Soda alone. The Oil came too late for this sale and is not in its total.
  assert.deepEqual(salesSoFar(), { sales: sales + 1, last: 500 })
  await cart().getByText('Scan again: Oil').waitFor()

  await page.getByRole('button', { name: 'Sample' }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('button', { name: 'New sale' }).click()
  assert.equal(salesSoFar().sales, sales + 2)
  assert.equal(await cart().getByText('Not added yet').count(), 0, 'the customer who left it behind has gone')

  await page.getByRole('button', { name: 'Bread' }).click()
  await cart().getByLabel('Quantity: Bread').fill('3')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByLabel('Customer credit').check()
  const paidNow = page.getByLabel('Amount paid now')
  // A nought too many: 24,000 against 3 × 800 = 2,400. The button stays disabled until the figure
  // is corrected.
  await paidNow.fill('24000')
  await page.getByText('Payments cannot exceed the sale total.').waitFor()
  assert.ok(await page.getByRole('button', { name: 'Record sale' }).isDisabled())
  await paidNow.fill('400')
  const debtor = page.getByLabel('Customer name')
  await debtor.fill('Jean')
  // Enter leads on from the name to the telephone number, which is typed without a click. The row
  // read at the end proves that it arrived in its field.
  await page.keyboard.press('Enter')
  await page.keyboard.type('0788555100')
  window.fail('sales', 'complete', 'Bread: only 1 pcs available after tender commitments')
  answer = window.hold('sales', 'complete')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await scan(oil)
  // She corrects the name while the sale is being refused. The focus and the cursor must outlast
  // the answer, or " Mugabo" would be typed elsewhere.
  await debtor.press('End')
  answer()
  await page.getByText('Bread: only 1 pcs available').waitFor()
  // The refusal takes nobody's letters.
  await page.keyboard.type(' Mugabo')
  await cart().getByText('Scan again after “New sale”: Oil').waitFor()
  window.fail('sales', 'complete')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('dialog').getByText('Amount due').waitFor()
  // It came while the sale was sent for the first time, and lies there for the next customer.
  await page.getByRole('dialog').getByText('“New sale”: Oil').waitFor()
  // Of 2,400 she has paid 400, therefore "part_paid". The name is the corrected one, so the second
  // attempt sent what stood in the fields by then.
  assert.deepEqual(
    shop.sql(
      `SELECT credit_customer_name AS debtor, credit_customer_phone AS phone, total, settlement_status AS status
        FROM sales ORDER BY id DESC LIMIT 1`,
    ),
    [{ debtor: 'Jean Mugabo', phone: '0788555100', total: 2400, status: 'part_paid' }],
  )
})

test('the owner’s password is never shown at the till, and goes with the prices that it was typed for', async () => {
  // Hides the imported constant of the same name within this test: here it is the field.
  const password = page.getByLabel('Password', { exact: true })
  const changePrice = () => page.getByRole('button', { name: 'Change sale price' }).first().click()
  await scan(soda)
  await changePrice()
  await page.getByLabel('Actual selling price').fill('450')
  await page.getByLabel('Reason').fill('Regular customer')
  // The owner who stands by types on.
  const approve = async () => {
    for (const text of ['owner', 'correct horse']) {
      await page.keyboard.press('Enter')
      await page.keyboard.type(text)
    }
    await page.keyboard.press('Enter')
  }
  await approve()
  await changePrice()
  // The same customer is still at the till, so the password stays in its field for another change
  // of price.
  assert.equal(await password.inputValue(), 'correct horse')
  assert.equal(await page.getByRole('button', { name: 'Show' }).count(), 0)
  await page.getByLabel('Reason').focus()
  await approve()
  assert.equal(await page.getByRole('searchbox').inputValue(), '', 'she types it again where it still stands')
  // The next customer's first item comes before the last one's goes, so the cart is never empty.
  await page.getByRole('button', { name: 'Bread' }).click()
  // Soda goes and Bread remains. The approval belonged to the first customer's items and must go
  // with the last of them, even though the cart has had a line throughout.
  await cart().getByRole('button', { name: '−' }).first().click()
  await changePrice()
  assert.equal(await password.inputValue(), '')

  // Nor does a quantity that the books are still asked about take away what the owner is typing.
  await password.fill('correct')
  await page.getByRole('button', { name: 'Cancel' }).click()
  // More than the till has read, so that 300 has to be asked about. The answer is held until the
  // dialog is open and half of the password has been typed.
  shop.sql("UPDATE products SET stock_quantity = 400 WHERE name = 'Bread'")
  const answer = window.hold('catalog', 'listSellable')
  await cart().getByLabel('Quantity: Bread').fill('300')
  await page.keyboard.press('Enter')
  await changePrice()
  await password.fill('correct')
  answer()
  await cart().getByText('800 RWF × 300').waitFor()
  assert.equal(await password.inputValue(), 'correct')

  await page.getByLabel('Actual selling price').fill('700')
  await page.getByLabel('Reason').fill('Day-old')
  await page.getByLabel('Username').fill('owner')
  // As at the sign-in.
  await page.keyboard.press('Enter')
  // The field still holds the beginning that was typed before. The Enter must have selected it, or
  // the two would stand there one behind the other.
  await page.keyboard.type('correct horse')
  assert.equal(await password.inputValue(), 'correct horse')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('button', { name: 'New sale' }).click()
  await scan(soda)
  await changePrice()
  assert.equal(await password.inputValue(), '')
})

/**
 * Shared by the tests on taxes, which override single values of it. Taken as it is, it adds 18% to
 * the price from a date long past, with no end.
 */
const vatProfile = { name: 'VAT', ratePercent: 18, effectiveFrom: '2020-01-01', isDefault: true }

test('a default tax that has run out is missed until the cashier has chosen', async () => {
  await shop.asOwner('tenders', 'saveTaxProfile', { ...vatProfile, effectiveTo: '2020-12-31' })
  await openTill()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const notice = cart().getByText('No default tax applies today.')
  await notice.waitFor()
  await cart().getByRole('button', { name: 'Currency & tax' }).click()
  await page.getByLabel('Tax treatment').selectOption('No tax')
  await notice.waitFor({ state: 'hidden' })

  // The till stays open while the owner sets a new one: the customer at hand keeps what was chosen, the next one pays.
  await page.getByRole('button', { name: 'Back to sale' }).click()
  // There is no reload after this. The till has to learn of the new profile by itself, but not for
  // the sale that has already begun.
  await shop.asOwner('tenders', 'saveTaxProfile', vatProfile)
  // The first round sells the Soda that is already in the cart, untaxed as chosen. The scan at its
  // end is the next customer's, who pays 500 + 90 = 590.
  for (const [tax, total] of [
    ['No tax', 500],
    ['VAT 18%', 590],
  ] as const) {
    await page.getByRole('button', { name: 'Review & complete sale' }).click()
    await cart().getByText(tax).first().waitFor()
    await page.getByRole('button', { name: 'Record sale' }).click()
    await page.getByRole('button', { name: 'New sale' }).click()
    assert.equal(salesSoFar().last, total)
    await scan(soda)
  }
})

test('what one customer chose holds for no other, also when he leaves without buying', async () => {
  // The business charges no tax, but has a VAT for some tenders.
  await shop.asOwner('tenders', 'saveTaxProfile', { ...vatProfile, name: 'No tax', ratePercent: 0 })
  await openTill()
  // The first round chooses the VAT and then empties the cart by the minus. The second one begins
  // with a new item and checks that the choice is back at the default before it chooses for
  // itself.
  for (const tax of ['VAT · 18% · excl.', 'No tax']) {
    await scan(soda)
    await page.getByRole('button', { name: 'Review & complete sale' }).click()
    await cart().getByRole('button', { name: 'Currency & tax' }).click()
    const treatment = page.getByLabel('Tax treatment')
    if (tax === 'No tax') assert.equal(await treatment.locator(':checked').innerText(), tax)
    await treatment.selectOption(tax)
    await page.getByRole('button', { name: 'Back to sale' }).click()
    await cart().getByRole('button', { name: '−' }).click()
  }

  await shop.asOwner('tenders', 'saveTaxProfile', vatProfile)
  await openTill()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByRole('button', { name: 'Mobile Money' }).click()
  await cart().getByRole('button', { name: 'Currency & tax' }).click()
  await page.getByLabel('Tax treatment').selectOption('No tax')
  // The sale fails, but late, so that an item of the next customer can be scanned while it is
  // being sent.
  const answer = window.hold('sales', 'complete')
  window.fail('sales', 'complete', 'The disk is busy')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await scan(oil)
  answer()
  await cart().getByText('“New sale”: Oil').waitFor()
  await page.getByText('The disk is busy').waitFor()
  window.fail('sales', 'complete')
  await page.getByRole('button', { name: 'Back to sale' }).click()
  // With the last line the customer leaves. Now the Oil may be called "Not added yet", and neither
  // "Mobile Money" nor "No tax" may remain for whoever comes next.
  await cart().getByRole('button', { name: '−' }).click()
  await cart().getByText('Not added yet. Scan again: Oil').waitFor()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByText('VAT 18%').waitFor()
  await page.getByRole('button', { name: 'Cash', pressed: true }).waitFor()
})

test('a customer who pays in dollars leaves a deposit in francs, and the field says so', async () => {
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  await openTill()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByRole('button', { name: 'Currency & tax' }).click()
  await page.getByLabel('Customer currency').selectOption('USD')
  // No field is clicked first: the choice of the currency must have put the cursor where its
  // figure belongs.
  await page.keyboard.type('1300')
  await page.getByLabel('Customer credit').click()
  // The deposit is kept in francs whatever the customer pays with, so the label names the currency
  // as soon as the two differ. When they are the same again, at the end of the test, it reads just
  // "Amount".
  await page.getByLabel('Amount paid now (RWF)').waitFor()
  await page.getByLabel('Split payment').click()
  await page.getByLabel('Amount (RWF)').waitFor()
  // Nothing is paid by then. An amount must not be asked for, or one that never arrived is booked.
  await page.keyboard.press('Tab')
  await page.getByText('or press “Remove”: the rest is owed.').waitFor()
  assert.equal(await page.getByText('At least 1').count(), 0)
  // After a look at another page, they are there before the currencies are.
  const currencies = window.hold('trading', 'currencies')
  for (const name of ['Control', 'Point of Sale'])
    await page.getByRole('navigation').getByRole('button', { name }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await page.getByLabel('Customer credit').click()
  currencies()
  await cart().getByRole('button', { name: /USD ·/ }).click()
  await page.getByLabel('Customer currency').selectOption('RWF')
  await page.getByLabel('Amount', { exact: true }).waitFor()
})

test('a refused sale can be tried again at once, at the taxes and prices of now', async () => {
  // A rate in hundredths of a percent: 1,800 stands for 18%, and 1,000, used later, for 10%.
  // "exclusive" puts the tax on top of the price.
  const vat = (rateBps: number) => ({
    name: 'VAT',
    treatment: 'STANDARD_RATED',
    priceMode: 'exclusive',
    effectiveFrom: '2020-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps }],
  })
  const { id, revision } = await shop.asOwner('taxPolicy', 'saveGroup', vat(1800))
  const assign = (scope: string, scopeId: number, groupId: string) =>
    shop.asOwner('taxPolicy', 'assign', { scope, scopeId, groupId })
  /** Whoever agrees on a price in all must know that it grows. */
  const isTold = async (name: string, told: boolean) => {
    await cart()
      .getByRole('listitem')
      .filter({ hasText: name })
      .getByRole('button', { name: 'Change sale price' })
      .click()
    await page.getByLabel('Actual selling price').waitFor()
    await page.getByText('Tax is added to it.').waitFor({ state: told ? 'visible' : 'hidden' })
    await page.getByRole('button', { name: 'Cancel' }).click()
  }
  await scan(soda)
  await isTold('Soda', true)
  await assign('business', 0, id)
  const within = { ...vat(1800), name: 'VAT within', priceMode: 'inclusive' }
  const [{ id: oilId }] = shop.sql("SELECT id FROM products WHERE name = 'Oil'")
  await assign('product', oilId, (await shop.asOwner('taxPolicy', 'saveGroup', within)).id)
  await scan(oil)
  // Soda with its tax on top is 500 + 90 = 590. The tax of the Oil is within its price, so it adds
  // 15,000 and no more.
  await cart().getByText('15,590 RWF').waitFor()
  await isTold('Soda', true)
  await isTold('Oil', false)
  await cart().getByRole('button', { name: '−' }).last().click()
  await page.getByRole('button', { name: 'Sample' }).click()
  // It costs what is agreed on.
  await isTold('Sample', true)
  await cart().getByRole('button', { name: '−' }).last().click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByText('590 RWF').waitFor()
  const record = page.getByRole('button', { name: 'Record sale' })
  // The flat VAT comes to the same, and stands there until the group's is confirmed.
  await record.and(page.locator(':enabled')).waitFor()
  // The rate changes after the till has shown its total. The sale is refused, and 500 + 10% = 550
  // appears without anything being entered again. Each save also raises the revision by one, which
  // the later saves count on.
  await shop.asOwner('taxPolicy', 'saveGroup', { ...vat(1000), id, expectedRevision: revision })
  await record.click()
  await page.getByText('The tax policy or cart changed after preview. Review the checkout and retry.').waitFor()
  await cart().getByText('550 RWF').waitFor()
  // The second change between showing and recording, this time of the price: 600 + 60 = 660. It
  // stays at 600, and the tests after this one expect it.
  shop.sql("UPDATE products SET selling_price = 600 WHERE name = 'Soda'")
  await record.click()
  await page.getByText('New price: Soda 600 RWF.').waitFor()
  await cart().getByText('660 RWF').waitFor()
  // Had the second half of the double click agreed to it, there would be nothing left to record.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  // What was archived meanwhile is named: among eight lines nobody would find it.
  await page.getByRole('button', { name: 'Back to sale' }).click()
  await page.getByRole('button', { name: 'Bread' }).click()
  shop.sql("UPDATE products SET is_active = 0 WHERE name = 'Bread'")
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await record.click()
  const reason = page.getByText('No longer sellable: Bread.')
  await reason.waitFor()
  // The next item is often scanned in the same breath.
  await scan(soda)
  await cart().getByText('600 RWF × 2').waitFor()
  // The scan made a good line of two Sodas. The reason for the refusal has nothing to do with it
  // and must not be cleared by it.
  assert.equal(await reason.isVisible(), true)
  shop.sql("UPDATE products SET is_active = 1 WHERE name = 'Bread'")
  await page.getByRole('button', { name: 'Back to sale' }).click()
  await cart().getByRole('button', { name: '−' }).last().click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await record.click()
  // 2 × 600 = 1,200 and 10% on top, once the Bread has been taken off.
  await page.getByRole('dialog').getByText('RWF 1,320').first().waitFor()

  const saveAgain = (expectedRevision: number, isActive: boolean) =>
    shop.asOwner('taxPolicy', 'saveGroup', { ...vat(1000), id, expectedRevision, isActive })
  // The change above has taken the group to `revision + 1`. Switching it off makes the next one,
  // so the last save expects `revision + 2` and leaves the group active for the tests that follow.
  await saveAgain(revision + 1, false)
  await page.getByRole('button', { name: 'New sale' }).click()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByText('Tax policy for Soda needs owner review').waitFor()
  await saveAgain(revision + 2, true)
})

test('what other computers have added and received meanwhile is sold without a second scan', async () => {
  const setStock = (name: string, stock: number) =>
    shop.sql('UPDATE products SET stock_quantity = ? WHERE name = ?', stock, name)
  const create = (name: string, barcode = '') =>
    shop.asOwner('products', 'create', {
      name,
      barcode,
      category: 'Food',
      costPrice: 0,
      sellingPrice: 300,
      openingStock: 9,
    })
  setStock('Milk', 2)
  setStock('Sample', 0)
  await openTill()
  // What is scanned before the list has come is looked up one by one.
  await page.getByRole('button', { name: 'Bread' }).waitFor()
  for (const code of [milk, milk]) await scan(code)
  await cart().getByText('1,200 RWF × 2 litres').waitFor()
  // What could not be looked up must not go unnoticed behind the next item.
  window.fail('catalog', 'listSellable', 'database is locked')
  await scan(milk)
  await page.getByText('database is locked').waitFor()
  await scan(oil)
  await cart().getByText('15,000 RWF × 1').waitFor()
  assert.equal(await page.getByText('database is locked').count(), 1)
  window.fail('catalog', 'listSellable')

  setStock('Milk', 50)
  shop.sql("UPDATE products SET selling_price = 1300 WHERE name = 'Milk'")
  await create('Roll', '6002223334448')
  await create('Honey')
  const answer = window.hold('catalog', 'listSellable')
  await cart().getByLabel('Quantity: Milk').click()
  await typeByHand(page, '3.5')
  // The typed 3.5 and the scan of Milk make 4.5, more than the two litres on the list. Roll isn't
  // known at all. Both wait for the held answer, while Soda goes into the cart at once.
  for (const code of [milk, '6002223334448', '6002223334448', soda]) await scan(code)
  // What the till knows waits for none of them.
  await cart().getByText('600 RWF × 1').waitFor()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const record = page.getByRole('button', { name: 'Record sale' })
  assert.ok(await record.isDisabled(), 'the sale would leave out what was scanned')
  await page.getByRole('button', { name: 'Back to sale' }).click()
  await page.keyboard.type('hon')
  answer()
  // Nor does a price change unseen.
  for (const line of ['1,200 RWF × 4.5 litres', '300 RWF × 2', '600 RWF × 1']) await cart().getByText(line).waitFor()
  assert.equal(await page.getByRole('searchbox').inputValue(), 'hon')

  // What has no code is found once the list is some minutes old.
  await page.getByText('No data').waitFor()
  await page.evaluate(() => {
    // The old function is kept under its own name. Without that, the new one would call itself
    // without end. The six minutes make the list old enough for the next letter to have it read
    // again.
    const { now } = Date
    Date.now = () => now() + 6 * 60_000
  })
  await page.keyboard.type('e')
  await page.getByRole('button', { name: 'Honey' }).click()
  await cart().getByText('Honey').waitFor()
  await page.keyboard.type('samp')
  const sample = page.getByRole('button', { name: /^Sample/ })
  // A forced press doesn't wait for the cards to stand still.
  await page.locator('.cards button', { hasNotText: 'Sample' }).first().waitFor({ state: 'detached' })
  await showPicture()
  await sample.click({ force: true })
  await page.getByText('Out of stock Sample').waitFor()
  // The first press was refused with the stock on the list. The second has to ask again, and must
  // find the five that have come in since.
  setStock('Sample', 5)
  await sample.press('Enter')
  await cart().getByText('Sample').waitFor()
  await page.getByText('Out of stock Sample').waitFor({ state: 'hidden' })
  // The cashier has scrolled to the card that she looks for.
  const cards = page.locator('.cards')
  await cards.evaluate((list: HTMLElement) => {
    list.style.maxHeight = '150px'
    list.scrollTop = 90
  })
  await cart().getByLabel('Quantity: Milk').fill('51')
  await page.keyboard.press('Enter')
  await page.getByText('Quantity cannot exceed the available limit (50).').waitFor()
  // The answer draws the list anew. The position was set by hand above, in a list made low enough
  // to scroll, and must be the same afterwards.
  assert.equal(await cards.evaluate((list) => list.scrollTop), 90)
  // The right figure answers it, and takes nothing from what is being looked up.
  await cart().getByLabel('Quantity: Milk').fill('50')
  await page.keyboard.press('Enter')
  await cart().getByText('1,200 RWF × 50').waitFor()
  setStock('Milk', 60)
  const more = window.hold('catalog', 'listSellable')
  await scan(milk)
  // Enter confirms the 50 that already stand there. It is no new figure, so it must not cancel the
  // scan that is still waiting: 50 + 1 = 51.
  await cart().getByLabel('Quantity: Milk').press('Enter')
  more()
  await cart().getByText('1,200 RWF × 51').waitFor()
  // What was typed last counts, whatever the books still answer about another figure, and takes its place.
  setStock('Milk', 9000)
  const quantity = cart().getByLabel('Quantity: Milk')
  const enough = window.hold('catalog', 'listSellable')
  // 600 has to be asked about, 51 does not. When the answer for 600 arrives, the newer figure is
  // in place, and the scan counts on from it to 52.
  await quantity.fill('600')
  await page.keyboard.press('Enter')
  await quantity.fill('51')
  await page.getByRole('searchbox').click()
  enough()
  await scan(milk)
  await cart().getByText('1,200 RWF × 52').waitFor()
  const late = window.hold('catalog', 'listSellable')
  await quantity.fill('9001')
  await page.keyboard.press('Enter')
  setStock('Milk', 9002)
  // The field is clicked before the answer writes 9,001 into it. The new figure must be selected
  // there as the old one was, so that the 5 replaces it and isn't added to its digits.
  await quantity.click()
  late()
  await cart().getByText('1,200 RWF × 9,001').waitFor()
  await page.keyboard.type('5')
  await page.keyboard.press('Enter')
  await cart().getByText('1,200 RWF × 5 litres').waitFor()
})

test('whatever stays out of the cart is named until the cart has it or its customer has gone', async () => {
  const { keyboard } = page
  const setStock = (name: string, stock: number) =>
    shop.sql('UPDATE products SET stock_quantity = ? WHERE name = ?', stock, name)
  // It waits for each line first, since they come with late answers, and then compares the whole
  // list, so order and surplus lines count as well. Called without arguments, it demands an empty
  // list.
  const leftOut = async (...expected: string[]) => {
    const lines = cart().locator('.left-out p')
    for (const line of expected) await lines.filter({ hasText: line }).waitFor()
    assert.deepEqual(await lines.allTextContents(), expected)
  }
  const typeQuantity = async (name: string, quantity: string) => {
    await cart().getByLabel(`Quantity: ${name}`).fill(quantity)
    await keyboard.press('Enter')
  }
  for (const [name, stock] of [
    ['Soda', 40],
    ['Oil', 30],
    ['Milk', 0],
    ['Bread', 20],
  ] as const)
    setStock(name, stock)
  await openTill()
  for (const code of ['5449000000996', milk, oil]) await scan(code)
  // A wrong item is taken off, and her customer is still there.
  await cart().getByRole('button', { name: '−' }).click()
  await cart().getByText('Cart is empty').waitFor()
  for (const code of [soda, oil]) await scan(code)
  // Nobody has read yet what the books refuse behind the next press.
  const answer = window.hold('catalog', 'listSellable')
  // 999 is beyond the 40 in stock, but the plus is pressed before the books have said so. The
  // refused figure leaves the one before it in force: 1 + 1 = 2.
  await typeQuantity('Soda', '999')
  await cart().getByRole('button', { name: '+' }).first().click()
  answer()
  await cart().getByText('600 RWF × 2').waitFor()
  await typeQuantity('Oil', '999')
  const refused = [
    'No item matches that barcode or SKU. 5449000000996',
    'Out of stock Milk',
    'Quantity cannot exceed the available limit (40). Soda',
    'Quantity cannot exceed the available limit (30). Oil',
  ]
  await leftOut(...refused)
  // One more is not what was typed, and a price no quantity.
  await scan(soda)
  await page.getByRole('button', { name: 'Change sale price' }).first().click()
  await page.getByRole('button', { name: 'Apply price' }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await cart().getByText('600 RWF × 3').waitFor()
  await leftOut(...refused)
  await page.getByRole('button', { name: 'Back to sale' }).click()

  // The figure that stands there is the right one.
  await typeQuantity('Soda', '3')
  await cart().getByRole('button', { name: '−' }).last().click()
  setStock('Milk', 5)
  await scan(milk)
  await cart().getByText('1 litre').waitFor()
  // A name is no code. Its card ends the search, also behind a typing error and before the books have answered.
  for (const text of ['braed', 'brea']) {
    await keyboard.type(text)
    await keyboard.press('Enter')
    await cart().getByText(text).waitFor()
  }
  await cart().getByText('No code. Press the product: brea').waitFor()
  // The name is looked up as if it were a code, and the answer is still out when the card is
  // pressed. By the time it comes the Bread is in the cart, so no notice about "bre" may appear.
  const late = window.hold('catalog', 'listSellable')
  await keyboard.type('bre')
  await keyboard.press('Enter')
  await page.getByRole('button', { name: 'Bread' }).click()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  late()
  const record = page.getByRole('button', { name: 'Record sale' })
  await record.click({ trial: true })
  await cart().getByText('800 RWF × 1').waitFor()
  // Nothing in the cart can answer the unknown code, so it stays up to the sale and goes with the
  // customer.
  await leftOut('No item matches that barcode or SKU. 5449000000996')
  await record.click()
  await page.getByRole('button', { name: 'New sale' }).click()
  await leftOut()
})

test('what the cashier has seen to is struck off by one press each, and nothing before it can have been read', async () => {
  shop.sql("UPDATE products SET stock_quantity = 0 WHERE name IN ('Milk', 'Oil')")
  await openTill()
  await page.getByRole('button', { name: 'Bread' }).waitFor()
  // Sets the clock of the page to a fixed time, which the presses carry too. A name and a press on
  // it then have exactly the distance in time that the test gives them.
  const setTime = (ms: number) =>
    page.evaluate((time) => {
      performance.now = () => time
    }, ms)
  await timePresses()
  const cross = (name: string) => cart().getByRole('button', { name: `Remove: ${name}` })
  const names = () => cart().locator('.left-out span').allTextContents()
  await setTime(1e6)
  for (const code of [milk, oil, '5449000000996', '5449000000997']) await scan(code)
  // Pressed at the very time at which the name appeared, so it must have no effect.
  await cross('5449000000997').click()
  // The hand is on its way to a name when another one moves them all.
  const answer = window.hold('catalog', 'listSellable')
  await scan('5449000000998')
  await setTime(1e6 + 1000)
  answer()
  await cross('5449000000998').waitFor()
  // A second has gone by since these names came, but the new one has just moved them, and the
  // clock hasn't gone on since. The list below is complete: neither of the two presses has
  // counted.
  await cross('Milk').click()
  // Names that share a reason stand together, with a comma behind each but the last. Milk and Oil
  // are out of stock, and the three codes belong to no product.
  assert.deepEqual(await names(), ['Milk,', 'Oil', '5449000000996,', '5449000000997,', '5449000000998'])

  await setTime(1e6 + 2000)
  // Held as an element and not as a locator, which would find a new button of the same name too.
  // It shows whether this very button has stayed in the page.
  const next = await cross('5449000000997').elementHandle()
  for (const code of ['5449000000998', '5449000000996']) {
    await cross(code).click()
    await showPicture()
  }
  assert.ok(await next?.evaluate((button) => button.isConnected), 'drawn anew, it would be unseen for a moment')
  // The next one has come under the hand. Both were read long ago.
  await page.mouse.down()
  await page.mouse.up()
  assert.deepEqual(await names(), ['Milk,', 'Oil'])
  await cross('Oil').focus()
  // The focus must pass from the removed name to the one before it, for the second Enter comes
  // without a click. When none is left, it returns to the search.
  for (const _ of ['this one', 'the one before']) await page.keyboard.press('Enter')
  assert.deepEqual(await names(), [])
  assert.ok(await page.getByRole('searchbox').evaluate((field) => field === document.activeElement))
})

test('however much was left out can be read beside the payment, which stays in sight', async () => {
  await page.setViewportSize({ width: 1366, height: 690 })
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const search = page.getByRole('searchbox')
  for (let size = 1; size <= 8; size++) {
    await search.fill(`Sunflower cooking oil, refined, jerrycan of ${size} L`)
    await search.press('Enter')
    await cart().getByText(`${size} L`).waitFor()
  }
  // Looks near the upper and the lower edge of each element, at half its width, for what is really
  // on top there. Beyond the edge of the window nothing is found, so cut off and covered elements
  // are both reported, by their text.
  const hidden = await cart().evaluate((panel) =>
    [...panel.querySelectorAll('.left-out span, .pay-tiles button, footer .primary')]
      .filter((element) => {
        const { left, right, top, bottom } = element.getBoundingClientRect()
        const isSeen = (y: number) => element.contains(document.elementFromPoint((left + right) / 2, y))
        return !isSeen(top + 2) || !isSeen(bottom - 2)
      })
      .map((element) => element.textContent),
  )
  // Before the comparison, so that the window has its usual size again for the next tests even if
  // this one fails.
  await page.setViewportSize({ width: 1100, height: 700 })
  assert.deepEqual(hidden, [])
})

test('a database that is locked for a moment costs nobody an item, and no good sale tells of it', async () => {
  const code = '6003334445556'
  const juice = { name: 'Juice', barcode: code, category: 'Food', costPrice: 0, sellingPrice: 700, openingStock: 9 }
  window.fail('catalog', 'listSellable', 'database is locked')
  await openTill()
  await page.getByRole('alert').getByText('database is locked').waitFor()
  window.fail('catalog', 'listSellable')
  // The list is missing since the failed start. A scan must bring it back as well as its own item,
  // after which the cards appear and the message goes.
  await scan(soda)
  await page.getByRole('button', { name: 'Bread' }).waitFor()
  await page.getByText('database is locked').waitFor({ state: 'hidden' })

  await shop.asOwner('products', 'create', juice)
  window.fail('catalog', 'listSellable', 'database is locked')
  // Two scans fail and leave one notice. The third, below, is answered and makes a quantity of
  // one: failed scans are not made up for later.
  for (const _ of ['once', 'twice']) await scan(code)
  await cart().getByText(`database is locked ${code}`).waitFor()
  window.fail('catalog', 'listSellable')
  const answer = window.hold('catalog', 'listSellable')
  await scan(code)
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  // It is faded in, but where Windows shows no animations it must be seen all the same.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const waiting = cart().getByText('Looking up an item…')
  await waiting.evaluate((line) => line.getAnimations().map((animation) => animation.finish()))
  assert.equal(await waiting.evaluate((line) => getComputedStyle(line).opacity), '1')
  await page.emulateMedia({ reducedMotion: null })
  answer()
  await cart().getByText('700 RWF × 1').waitFor()
  // The list is old enough to be read again.
  await page.evaluate(() => {
    const { now } = Date
    Date.now = () => now() + 6 * 60_000
  })
  // The list is due to be read again, and that fails during a sale which needs nothing from it.
  // The cashier must not hear of it, neither then nor with the next customer's first item.
  window.fail('catalog', 'listSellable', 'database is locked')
  await page.getByRole('button', { name: 'Record sale' }).click()
  await page.getByRole('dialog', { name: 'Sales receipt' }).waitFor()
  await page.getByRole('button', { name: 'New sale' }).click()
  await scan(soda)
  await cart().getByText('600 RWF × 1').waitFor()
  assert.equal(await page.getByText('database is locked').count(), 0)
  window.fail('catalog', 'listSellable')
})

test('who presses on and on while the books are asked must pause before a refused item is left out', async () => {
  shop.sql("UPDATE products SET stock_quantity = 0 WHERE name = 'Milk'")
  await openTill()
  await scan(soda)
  await cart().getByText('Soda').waitFor()
  const answer = window.hold('catalog', 'listSellable')
  await scan(milk)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const record = page.getByRole('button', { name: 'Record sale' })
  await record.hover()
  // The count tells the page the place of this press in a quick series. A 1 begins a new one.
  const press = async (clickCount: number) => {
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
  }
  // The presses come while Milk is still being looked up. None of them may record the sale, for
  // she can't have known that it would be left out.
  for (const count of [1, 2, 3]) await press(count)
  answer()
  await cart().getByText('Out of stock Milk').waitFor()
  await record.click({ trial: true })
  // Long after the last press that counted.
  await timePresses()
  await page.evaluate(() => {
    // The native function needs its own object as receiver and throws without it, hence the
    // `call`. The clock goes on running, five seconds ahead.
    const { now } = performance
    performance.now = () => now.call(performance) + 5000
  })
  const recorded = window.hold('sales', 'complete')
  // By the clock there was a long pause, but count 4 says that the hand hasn't stopped. With the
  // answer held, a sale begun by it would still show as busy. The press after it starts anew and
  // does record.
  await press(4)
  assert.equal(await record.getAttribute('aria-busy'), null)
  await press(1)
  recorded()
  await page.getByRole('dialog', { name: 'Sales receipt' }).waitFor()
})

test('without its tax profiles the till says what to do, however often they fail', async () => {
  window.fail('tenders', 'taxProfiles', 'database is locked')
  await openTill()
  await page.getByRole('alert').getByText('database is locked').waitFor()
  await scan(soda)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  const record = page.getByRole('button', { name: 'Record sale' })
  await record.click()
  await page.getByText('Tax configuration did not load. Retry before posting a sale.').waitFor()
  window.fail('tenders', 'taxProfiles')
  // The first press after the trouble has passed gets the missing taxes and leaves the button in
  // place. The second one records the sale.
  await record.click()
  await record.click()
  await page.getByRole('dialog', { name: 'Sales receipt' }).waitFor()
})

test('a long catalogue shows its first cards ahead, and a code from its end is still found', async () => {
  const create = (name: string, category: string, barcode = '') =>
    shop.asOwner('products', 'create', { name, category, barcode, costPrice: 0, sellingPrice: 100, openingStock: 5 })
  // Two digits throughout keep "Apple 10" from being part of another name. With these 65 and Zinc
  // there are more products than the 60 cards that are shown.
  for (let number = 10; number < 75; number++) await create(`Apple ${number}`, 'Apples')
  await create('Zinc', 'Tools', '6005550001112')
  window.delay('catalog', 'listSellable', 400)
  await openTill()
  await page.getByRole('button', { name: 'Apple 10' }).click()
  await scan('6005550001112')
  for (const name of ['Apple 10', 'Zinc']) await cart().getByText(name).waitFor()
  const [{ all }] = shop.sql('SELECT COUNT(*) AS "all" FROM products')
  // The number counts the whole catalogue, including what the tests before have created, so it is
  // taken from the database and not written down.
  await page.getByText(`${all - 60} more. Search, or choose a category.`).waitFor()
  assert.equal(await page.locator('.cards button').count(), 60)
  // What is unknown stays in the search until the next code comes. No category may be empty for it.
  await scan('5449000000996')
  await page.getByText('No data').waitFor()
  // The unknown code in the search matches nothing. Choosing a category must clear it, or Zinc's
  // card would be hidden by a code that has nothing to do with it.
  await page.getByRole('button', { name: 'Tools', exact: true }).click()
  await page.getByRole('button', { name: 'Zinc' }).waitFor()

  // A sale that comes before the rest must not leave its own card alone.
  window.delay('catalog', 'listSellable', 3000)
  await openTill()
  await page.getByRole('button', { name: 'Apple 10' }).click()
  window.delay('catalog', 'listSellable', 0)
  for (const name of ['Review & complete sale', 'Record sale', 'New sale'])
    await page.getByRole('button', { name, exact: true }).click()
  assert.ok(await page.getByRole('button', { name: 'Apple 11' }).isVisible())
})

test('an ordinary mouse finds every one of many categories', async () => {
  for (let number = 10; number < 22; number++)
    await shop.asOwner('products', 'create', {
      name: 'Any',
      category: `Kind of ${number}`,
      costPrice: 0,
      sellingPrice: 1,
    })
  await openTill()
  const categories = page.getByRole('group', { name: 'Category' })
  const inSight = () =>
    categories.evaluate((group) => {
      // A chip counts if it lies wholly within the visible part of the group; one that is cut in
      // half doesn't.
      const { top, bottom } = group.getBoundingClientRect()
      const isIn = (box: DOMRect) => box.top >= top && box.bottom <= bottom
      return [...group.children].filter((chip) => isIn(chip.getBoundingClientRect())).map((chip) => chip.textContent)
    })
  await page.getByRole('button', { name: 'Kind of 10' }).hover()
  const first = await inSight()
  // Tools comes from the test before. As it is out of sight, there is something to scroll to;
  // without this the rest would prove nothing.
  assert.ok(!first.includes('Tools'))
  assert.deepEqual(await faultsInSight(page), [])
  await page.mouse.wheel(0, 100)
  await page.waitForFunction(
    (group) => group && group.scrollTop + group.clientHeight === group.scrollHeight,
    await categories.elementHandle(),
  )
  // What was visible before and after one turn of the wheel, taken together, must be all the
  // categories. A row skipped in between would be missing from the set.
  const found = new Set([...first, ...(await inSight())])
  assert.equal(found.size, await categories.getByRole('button').count())
})

test('a café’s till says who sells bottled drinks, and a mixed one without a menu begins with them', async () => {
  for (const [type, inSight] of [
    ['cafe', page.getByText('the owner chooses “Mixed retail + food service” in the settings')],
    ['hybrid', page.locator('.cards').getByRole('button').first()],
  ] as const) {
    shop.sql('UPDATE business_settings SET business_type = ?', type)
    await openTill()
    await inSight.waitFor()
  }
})

test('a shop’s till asks for the required shift before the first scan, and a waiter’s once she takes the payment', async () => {
  // Returns the locator without waiting for it, since its callers want different things: with
  // "hybrid" the request must not be there yet, with "retail" it must.
  const till = async (type: string) => {
    shop.sql('UPDATE business_settings SET require_shift_before_sale = 1, business_type = ?', type)
    await openTill()
    await scan(soda)
    await cart().getByText('Soda').waitFor()
    return page.getByText('Open a cashier shift first: go to Control → Cashier shifts.')
  }
  const asked = await till('hybrid')
  assert.equal(await asked.count(), 0)
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await asked.waitFor()
  await (await till('retail')).waitFor()
  shop.sql('UPDATE business_settings SET require_shift_before_sale = 0')

  // Where none is required, whoever has used them lately may have forgotten to open one.
  const forgotten = page.getByText('No open cashier shift')
  const ready = page.getByText('Scanner ready')
  await openTill()
  await ready.waitFor()
  // Signed in a second time, beside the page, to get a token for the shifts. The till itself is
  // opened again after each change, so that it reads the state anew.
  const eric = (await shop.call('auth', 'login', { username: 'eric', password })).token
  await shop.call('control', 'openShift', eric, { openingFloat: 0 })
  await openTill()
  await ready.waitFor()
  await shop.call('control', 'closeShift', eric, { countedCash: 0 })
  await openTill()
  // The difference from the first opening is the shift that was closed a moment ago: someone who
  // has never had one is not reminded. In a mixed business the reminder waits for the review, as
  // the request did.
  await forgotten.waitFor()
  shop.sql("UPDATE business_settings SET business_type = 'hybrid'")
  await openTill()
  await scan(soda)
  await ready.waitFor()
  await page.getByRole('button', { name: 'Review & complete sale' }).click()
  await forgotten.waitFor()
  shop.sql("UPDATE business_settings SET business_type = 'retail'")
})

test('away from the till no scan counts as a figure, whatever it ends with', async () => {
  await page.getByRole('navigation').getByRole('button', { name: 'Control' }).click()
  await page.getByLabel('Opening float').focus()
  // The same eight digits are scanned into another field below. By hand they are a valid amount,
  // so it can't be the digits alone that tell a barcode from a figure.
  await typeByHand(page, '96385074')
  await page.getByRole('button', { name: 'Open shift' }).click()
  await page.getByText('96,385,074 RWF').first().waitFor()
  for (const [label, code, ending] of [
    ['Counted cash', '96385074', 'Enter'],
    ['Amount', '036000291452', 'Tab'],
    ['Counted cash', soda, ''],
  ] as const) {
    const field = page.getByLabel(label, { exact: true })
    // There is a figure in the field before the scan, and it must be there again afterwards, with
    // the cursor still in the field. A code that was merely refused could have wiped it out.
    await field.fill('700')
    await scanInto(page, code, ending)
    assert.ok(await field.evaluate((element) => element === document.activeElement))
    const word = page.locator('.toast', { hasText: 'That was a scanned barcode, not a figure.' })
    await word.getByRole('button', { name: 'Close' }).click()
    assert.equal(await field.inputValue(), '700')
  }
  // An Enter that got through from the first scan would have handed in the counted cash and closed
  // the shift.
  assert.deepEqual(shop.sql('SELECT status FROM shifts ORDER BY id DESC LIMIT 1'), [{ status: 'open' }])
})
