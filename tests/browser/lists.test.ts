/*
 * Checks in a browser how the shop's lists behave while an answer is late or has failed, and where
 * they stand after a change of page or record. The setup gives the lists an Alice and a Bosco, so
 * a search for Bosco makes Alice's row the outdated one. A table of lists then yields one test for
 * each, and further tests reuse its entries to open a list. Calls are steered by group and method:
 * hold keeps answers back until the function it returns is called, and fail makes calls fail until
 * it is called again without a message. The tests share one page and run in order, so they close
 * what they opened.
 */
import assert from 'node:assert/strict'
import { copyFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { TOAST_EVENT } from '../../src/ui/kit/toast.ts'
import { password } from '../support/business.ts'
import { itemsOf, openCafe } from '../support/cafe.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// In every list Alice stands above Bosco.
const now = new Date(2026, 4, 14, 12)
const [shop, { milk, tea }] = await openCafe({ now, setup: { businessCategory: 'Trading & Distribution' } })
shop.sql('UPDATE business_settings SET debts_enabled = 1')
// Bosco is recorded first and with the smaller quantity. Alice then comes out on top whether a
// list goes by name, by the newest or by the largest debt: her supplier is owed 2 x 800 = 1600,
// his 800.
for (const [name, quantity] of [
  ['Bosco', 1],
  ['Alice', 2],
] as const) {
  const debt = { customerCredit: true, creditCustomerName: name, payments: [] }
  await shop.asOwner('sales', 'complete', { items: itemsOf([milk, quantity / 10]), ...debt })
  const { id: supplierId } = await shop.asOwner('suppliers', 'create', { name })
  const items = [{ productId: milk, quantity, unitCost: 800 }]
  await shop.asOwner('control', 'createReceipt', { supplierId, items, paymentMode: 'debt' })
  const expense = { categoryId: 2, amount: 900, paymentMethod: 'cash', description: name }
  await shop.asOwner('finance', 'createExpense', expense)
  await shop.asOwner('orders', 'create', { note: name, items: itemsOf([tea, 1]) })
}
await shop.asOwner('backup', 'create')
const { folder, rows } = await shop.asOwner('backup', 'list', {})
// Backups carry no person's name, so one is copied under two, as in x.db to x-Alice.db. The
// changed times, 20 and 10 April, make Alice's the newer copy.
for (const [name, day] of [
  ['Alice', 20],
  ['Bosco', 10],
] as const) {
  const copy = join(folder, rows[0].name.replace('.db', `-${name}.db`))
  copyFileSync(join(folder, rows[0].name), copy)
  utimesSync(copy, now, new Date(2026, 3, day))
}

const { page, hold, fail, close } = await openWindow(shop, { width: 1100, height: 700 })
// The page goes first, so that it does not ask a shop that has already stopped.
after(async () => {
  await close()
  await shop.stop()
})
await page.clock.setFixedTime(now)
await signIn(page, 'owner')

/**
 * The first match counts: for a button that rows share, such as View, that is the top row's. The
 * exact name keeps longer names out.
 */
const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
const tab = (name: string) => page.getByRole('tab', { name }).click()
/**
 * Looked up anew at each use, so it also holds after a change of page. The last field is taken
 * because a page may show more than one.
 */
const search = page.getByRole('searchbox').last()
const layers = page.locator('[aria-modal]')
/** What lies on top, with what stands in its fields. */
const opened = () =>
  layers
    .last()
    .evaluate((layer) => [layer.textContent, ...[...layer.querySelectorAll('input')].map((i) => i.value)].join(' '))

const row = (name: string) => page.getByRole('row', { name }).first()

interface List {
  readonly open: () => Promise<void>
  /**
   * Names the call that fetches the list, in the form that hold and fail take.
   */
  readonly asks: readonly [group: string, method: string]
  readonly action: string
  /** What reads a record before it is shown. */
  readonly reads?: string
}
async function openControl(name: string) {
  await press('Control')
  await tab(name)
}
/**
 * The keys become test names, and later tests open some of these lists by key.
 */
const lists: Record<string, List> = {
  'customer accounts': {
    open: () => openControl('Customer credit'),
    asks: ['credit', 'accounts'],
    action: 'Open account',
    reads: 'account',
  },
  'credit sales': {
    async open() {
      await openControl('Customer credit')
      await press('Individual credit sales')
    },
    asks: ['credit', 'list'],
    action: 'View',
    reads: 'get',
  },
  'supplier payables': {
    open: () => openControl('Supplier payables'),
    asks: ['payables', 'list'],
    action: 'View',
    reads: 'get',
  },
  sales: { open: () => press('Sales'), asks: ['sales', 'list'], action: 'View', reads: 'get' },
  expenses: { open: () => press('Finance'), asks: ['finance', 'listExpenses'], action: 'Correct' },
  suppliers: { open: () => press('Management'), asks: ['suppliers', 'list'], action: 'Edit' },
  activities: {
    async open() {
      await press('Management')
      await tab('Business activity')
    },
    asks: ['audit', 'list'],
    action: 'View',
  },
  'local backups': {
    async open() {
      await press('Settings')
      await search.fill('continuity')
      await page.getByRole('region', { name: 'Local backups' }).getByRole('button', { name: 'Manage' }).click()
      await page.getByLabel('Owner password').fill(password)
    },
    asks: ['backup', 'list'],
    action: 'Delete',
  },
}

for (const [name, { open, asks, action, reads }] of Object.entries(lists))
  test(`${name}: a press on the old rows opens nothing, and the next one counts`, async () => {
    await open()
    await row('Alice').waitFor()
    // A list may itself stand in a layer, so the checks below count from what is open already and
    // not from zero.
    const present = await layers.count()
    const pressAt = (name: string) => row(name).getByRole('button', { name: action, exact: true }).click()
    if (reads) {
      // Both reads are kept back and then let go together, so the two records compete. Only
      // Bosco's may open; a second layer would also fail the wait, which accepts a single match.
      const answer = hold(asks[0], reads)
      await pressAt('Alice')
      await pressAt('Bosco')
      answer()
      await layers.waitFor()
      assert.match(await opened(), /Bosco/, 'the last press counts')
      await page.keyboard.press('Escape')
    }

    // The failed search leaves the old rows standing under the new words, Alice's among them.
    fail(...asks, 'The disk is busy')
    await search.fill('bosc')
    await page.getByText('The disk is busy').first().waitFor()
    // Held first, for the list asks again by itself.
    const answer = hold(...asks)
    // Ends the failing, but the hold above still keeps the good answer back, so the rows stay
    // outdated during the presses that follow.
    fail(...asks)
    await search.fill('bosco')
    // Tries the outdated row in three ways: by mouse, by Enter on its button and by Enter on the
    // row. None may add a layer, and the click may not take the focus from the search field.
    await pressAt('Alice')
    assert.ok(await search.evaluate((field) => field === document.activeElement), 'the focus stays')
    await row('Alice').getByRole('button', { name: action }).press('Enter')
    await row('Alice').press('Enter')
    assert.equal(await layers.count(), present)
    answer()
    await row('Alice').waitFor({ state: 'detached' })
    assert.equal(await page.locator('.notice.error').count(), 0, 'that is over')
    await page.getByRole('button', { name: action, exact: true }).first().hover()
    // So soon that the engine takes it for the second half of a double click, but later than a worn switch would.
    await page.clock.runFor(100)
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
    // Counting from zero, the index equal to the former number of layers is the new one: with one
    // open before, index 1 is the second.
    await layers.nth(present).waitFor()
    assert.match(await opened(), /Bosco/)
    await page.keyboard.press('Escape')
  })

test('a filter that is still unanswered holds the rows, too, and takes back what was pressed before', async () => {
  // Begins on a fresh page, for the test ends by asking for no layer at all.
  await page.reload()
  await signIn(page, 'owner')
  await lists['supplier payables']?.open()
  await row('Alice').waitFor()
  // Both calls are held before the first press. The first View then waits for its record, All
  // makes the rows outdated, and the second View meets those rows. Even though the record is
  // answered before the list, neither press may open anything.
  const [list, record] = [hold('payables', 'list'), hold('payables', 'get')]
  await press('View')
  await press('All')
  await press('View')
  record()
  list()
  // The mark goes when the new rows are in, so the layers are not counted too early.
  await page.locator('[data-outdated]').waitFor({ state: 'detached' })
  assert.equal(await layers.count(), 0)
})

test('a list comes back by itself after failures, and tells only the first one of each search', async () => {
  await lists.expenses?.open()
  await row('Alice').waitFor()
  // The page's title serves as a counter: it gains one exclamation mark for each message shown,
  // and can be read from outside.
  await page.evaluate((event) => {
    document.title = ''
    window.addEventListener(event, () => {
      document.title += '!'
    })
  }, TOAST_EVENT)
  fail('finance', 'listExpenses', 'The disk is busy')
  for (const [typed, told] of [
    ['bos', '!'],
    ['bosco', '!!'],
  ] as const) {
    await search.fill(typed)
    // In real time: a jump would bring the list's next try, whose failure isn't told, together with the next search.
    await page.waitForFunction((title) => document.title === title, told)
  }
  // Gives the list ten seconds of the page's time to try again and fail. The title is compared at
  // the end, where a third mark would show that one of these failures was told.
  await page.clock.runFor(10_000)
  fail('finance', 'listExpenses')
  // Moves on second by second until a new try has brought the searched rows, so the test need not
  // know how long the list waits between tries.
  while ((await row('Alice').count()) > 0) await page.clock.runFor(1000)
  await row('Bosco').getByRole('button', { name: 'Correct' }).click()
  await layers.waitFor()
  assert.equal(await page.title(), '!!')
  await page.keyboard.press('Escape')
})

test('a record that opens late gets no end of a figure that was begun before', async () => {
  await lists['customer accounts']?.open()
  // The next key comes at once, however slow this machine is.
  await page.clock.pauseAt(new Date(2026, 4, 14, 13))
  // Someone types 250 while the record is still on its way: the 2 is gone before the field exists.
  // If the field took the rest, it would hold 50, a wrong but believable amount, so it must stay
  // empty.
  const answer = hold('credit', 'account')
  await press('Open account')
  await page.keyboard.press('2')
  answer()
  await layers.waitFor()
  await page.keyboard.type('50')
  assert.equal(await page.getByLabel('Amount').inputValue(), '')
  await page.keyboard.press('Escape')
  // Later tests need the page's time to run again.
  await page.clock.resume()
})

test('the order beside the list waits for the search as well', async () => {
  await press('Commandes')
  const checkout = 'Checkout Commande'
  await page.getByText('Alice').first().waitFor()
  // While the search is held, the order shown is still the old one, so the first press must not
  // check it out. After the answer the same press opens CMD-000001, which is Bosco's because his
  // order was made first.
  const answer = hold('orders', 'list')
  await search.fill('bosco')
  await press(checkout)
  answer()
  await page.getByText('Alice').first().waitFor({ state: 'detached' })
  await press(checkout)
  await page.getByText(new RegExp(`${checkout}: .*CMD-000001`)).waitFor()
})

test('pages, their next rows, what is found and other records are read from their top', async () => {
  // Sixty more of both, enough to fill a page and leave a next one.
  for (let more = 10; more < 70; more++) {
    const product = { name: `Soap ${more}`, costPrice: 100, sellingPrice: 200 }
    await shop.asOwner('products', 'create', product)
    await shop.asOwner('finance', 'createExpense', { categoryId: 2, amount: more, paymentMethod: 'cash' })
  }
  // Also makes sure that the box did move. Where nothing can scroll, a later check for 0 would
  // pass without proving anything.
  const toEnd = async (scroller: string) => {
    await page.locator(scroller).evaluate((element) => element.scrollTo(0, element.scrollHeight))
    assert.notEqual(await place(scroller), 0, scroller)
  }
  const place = (scroller: string) => page.locator(scroller).evaluate((element) => element.scrollTop)
  const outdated = page.locator('[data-outdated]')

  await press('Dashboard')
  await page.getByText('Operating expense watch').waitFor()
  await toEnd('main')
  await press('Finance')
  assert.equal(await place('main'), 0)
  // Sixty newer expenses push Alice off the first page, so her going shows that the fresh list is
  // drawn.
  await row('Alice').waitFor({ state: 'detached' })
  await toEnd('main')
  const next = page.getByRole('button', { name: 'Next' })
  const before = await next.boundingBox()
  await next.click()
  await outdated.waitFor({ state: 'detached' })
  assert.deepEqual(await next.boundingBox(), before, 'the next press hits no row')
  await page.getByRole('button', { name: 'Previous' }).press('Enter')
  await outdated.waitFor({ state: 'detached' })
  // The table's head now lies at the window's upper edge. A missing box gives -1 and fails instead
  // of passing for 0.
  assert.equal(Math.round((await page.locator('thead').last().boundingBox())?.y ?? -1), 0)

  await press('Inventory')
  await page.getByText('Soap 10').waitFor()
  await toEnd('.table-scroll')
  await press('Next')
  assert.equal(await place('.table-scroll'), 0)
  // Down again, since the change of page has just reset the place that the search is to reset now.
  await toEnd('.table-scroll')
  await search.pressSequentially('soap')
  assert.equal(await place('.table-scroll'), 0)

  await press('Menu')
  await page.getByRole('button', { name: /^Milk tea/ }).click()
  await page.getByRole('button', { name: 'Save recipe' }).waitFor()
  await toEnd('.register-record')
  // Another recipe in the same box: it must not take over how far the last one was scrolled.
  await page.getByRole('button', { name: /^Milkshake/ }).click()
  assert.equal(await place('.register-record'), 0)

  // Fifty lines give a quotation pages of its own, and 26 quotations give the list a second page.
  // That makes two Next buttons, so the record's is looked up within its box.
  const lines = Array(50).fill({ productId: milk, quantity: 1 })
  for (let count = 0; count < 26; count++) await shop.asOwner('quotations', 'create', { lines })
  await press('Quotations')
  await page.getByText('Quote lines').waitFor()
  await toEnd('.register-record')
  const end = await place('.register-record')
  await page.locator('.register-record').getByRole('button', { name: 'Next' }).click()
  // Turning the lines leaves the record the same, so the place is kept; only the other quotation,
  // opened by the list's Next, starts from the top.
  assert.equal(await place('.register-record'), end, 'the same record')
  await press('Next')
  await page.locator('.record-head', { hasText: '000001' }).waitFor()
  assert.equal(await place('.register-record'), 0)
})
