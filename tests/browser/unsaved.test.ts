/*
 * Drives the app in a browser page to check which half-typed forms come back after a look
 * elsewhere, an expired session, a late answer or midnight, and which are gone for somebody else.
 * One café and one window are opened at the top and shared, and the tests must run in order: they
 * lean on the sign-ins, customers and clock that earlier ones left behind. A table of long forms
 * says how to begin each one and how to recognise it, so that one loop fills them and another
 * looks for them. The page's calls go through a small wrapper, where answers can be altered or
 * delayed.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openCafe } from '../support/cafe.ts'
import { scan } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// One day at one computer: each test goes on where the last one ended.
let now = new Date('2026-03-02T07:00:00Z')
const [shop] = await openCafe({
  now,
  setup: { businessCategory: 'Trading & Distribution', businessSubcategory: 'Supplies and tenders' },
})
shop.sql('UPDATE business_settings SET debts_enabled = 1')
await shop.staff('housekeeper')
await shop.staff('salesperson')
/**
 * The barcode is what the later scans send, and the opening stock of 24 is the count typed in the
 * stock correction.
 */
const soda = { name: 'Soda', barcode: '96385074', costPrice: 500, sellingPrice: 700, openingStock: 24 }
await shop.asOwner('products', 'create', soda)
await shop.asOwner('suppliers', 'create', { name: 'Kivu Traders' })
/**
 * Once true, each bootstrap answer names another device, which makes the same database pass for a
 * different business.
 */
let recovered = false
/** Called once a delivery is recorded; its answer takes until then. */
let delayDelivery: (() => Promise<void>) | undefined
const window = await openWindow(
  {
    async call(group, method, ...args) {
      // A second branch, without a cloud.
      if (method === 'branches') return [{ branch_id: 'huye', name: 'Huye' }]
      const answer = await shop.call(group, method, ...args)
      if (method === 'createReceipt') await delayDelivery?.()
      return group === 'bootstrap' && recovered ? { ...answer, deviceId: 'another' } : answer
    },
  },
  { width: 1100, height: 700 },
)
after(() => window.close())
const { page } = window

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Several long forms have a field labelled Quantity, and a locator that matches two elements fails
 * on use. The filter leaves the one on show.
 */
const field = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true })
const goTo = (screen: string) => page.getByRole('navigation').getByRole('button', { name: screen, exact: true }).click()
const openTab = (name: string) => page.getByRole('tab', { name, exact: true }).click()
/**
 * Enter takes the active entry of the list, so the press has to wait until there is one.
 */
async function pickMilk(form: string): Promise<void> {
  await page.locator(`${form} .picker input`).fill('Milk')
  await page.locator('.picker-list .active').waitFor()
  await page.keyboard.press('Enter')
}
async function pickSoda(): Promise<void> {
  await page.getByRole('combobox', { name: 'Products' }).fill('Soda')
  await page.keyboard.press('Enter')
}
const current = () => page.locator('.sidebar [aria-current="page"]').innerText()

/** Until the evening, when the sign-in of the morning no longer holds. */
function passDay(): void {
  // From 07:00 UTC, thirteen hours lead to 20:00, and the next call to 09:00 on the following day:
  // time moves forward through the tests. The shop's clock is set here, not the page's, so the
  // page learns of the end from an answer.
  now = new Date(now.getTime() + 13 * 3600_000)
  shop.at(now)
}

/**
 * Lets the session run out first and then presses the button, so that this very press meets the
 * refusal. The trial click waits for the button as a real click would, but does not press it.
 */
async function endSession(press: string): Promise<void> {
  // By then, what the last field has asked for is answered: it would end the session before the press.
  await button(press).click({ trial: true })
  passDay()
  await button(press).click()
  await page.getByText('Your session has expired').waitFor()
}

/**
 * Both functions expect the form's screen and tab to be open already, which show sees to. Since
 * see is called again and again, it has to leave the form as it found it: a dialog it opens is
 * closed again.
 */
interface LongForm {
  readonly screen: string
  readonly tab?: string
  /** Types something that is not saved. */
  readonly begin: () => Promise<unknown>
  /** Waits until it is there again. */
  readonly see: () => Promise<unknown>
}

/** Waits until the field is there, and holds what was typed. */
const holds = async (label: string, value: string) => assert.equal(await field(label).inputValue(), value)

const unsaved = () => page.getByText('Not saved yet').filter({ visible: true })

/**
 * Nothing here is saved by begin. Tests pick single entries by their tab, so a tab name may stand
 * in the table once.
 */
const longForms: readonly LongForm[] = [
  {
    screen: 'Menu',
    // Takes a line out of one recipe without saving, checks that the mark is gone while another
    // item is open, and ends on the first item, where see expects the mark.
    async begin() {
      await page.getByRole('button', { name: /^Milk tea/ }).click()
      await button('Remove').first().click()
      await unsaved().waitFor()
      // Another item has a recipe of its own.
      await page.getByRole('button', { name: /^Milkshake/ }).click()
      await unsaved().waitFor({ state: 'hidden' })
      await page.getByRole('button', { name: /^Milk tea/ }).click()
    },
    see: () => unsaved().waitFor(),
  },
  {
    screen: 'Inventory',
    tab: 'Import CSV',
    async begin() {
      const file = join(shop.folder, 'goods.csv')
      writeFileSync(file, 'name\nSoap')
      // Named before the click, so that the choice is ready when the page asks for a file.
      shop.platform.chooseFile(file)
      await button('Choose CSV file').click()
    },
    // The file has two lines, but the first is the heading: one product is left to import.
    see: () => button('Import products (1)').waitFor(),
  },
  {
    screen: 'Inventory',
    tab: 'Transfers',
    async begin() {
      await button('New transfer').click()
      await field('Quantity').fill('7')
      // Cancel closes the dialog without throwing the typing away: see opens it again and expects
      // the 7.
      await button('Cancel').last().click()
    },
    async see() {
      await button('New transfer').click()
      await holds('Quantity', '7')
      await button('Cancel').last().click()
    },
  },
  {
    screen: 'Inventory',
    tab: 'Receive stock',
    async begin() {
      await pickSoda()
      await field('Quantity (pcs)').fill('12')
    },
    see: () => holds('Quantity (pcs)', '12'),
  },
  {
    screen: 'Quotations',
    async begin() {
      await button('New quotation').click()
      await field('Notes').fill('By Friday')
    },
    // No press on New quotation comes first: the form itself has to be open still.
    see: () => holds('Notes', 'By Friday'),
  },
  {
    screen: 'Tenders',
    tab: 'Customer POs',
    async begin() {
      await button('Capture customer PO').click()
      await field('Customer PO reference').fill('PO-17')
      await button('Upload / paste order lines').click()
      await button('Enter manually / paste table').click()
      await field('Paste a table or source text').fill('Twelve desks')
      await button('Build editable preview').click()
    },
    // Row 1 comes from the pasted text, which has no columns and so becomes a description as a
    // whole. The preview made from it must last as well as the typed reference.
    async see() {
      await holds('Customer PO reference', 'PO-17')
      await holds('Description row 1', 'Twelve desks')
    },
  },
  {
    screen: 'Tenders',
    async begin() {
      await button('New tender').click()
      await field('Title').fill('School desks')
      await button('Cancel').last().click()
    },
    async see() {
      await button('New tender').click()
      await holds('Title', 'School desks')
      await button('Cancel').last().click()
    },
  },
  {
    screen: 'Control',
    tab: 'Prepared menu closing',
    begin: () => field('Physical remaining: Samosa').fill('7'),
    see: () => holds('Physical remaining: Samosa', '7'),
  },
  {
    screen: 'Control',
    tab: 'Supplier deliveries',
    // Expects a delivery without lines. With a second line there would be two fields called
    // Quantity, so tests remove a line, or let the form be emptied, before they begin anew.
    async begin() {
      await button('Add line').click()
      await field('Quantity').fill('7')
    },
    see: () => holds('Quantity', '7'),
  },
]

const show = async ({ screen, tab }: LongForm) => {
  await goTo(screen)
  if (tab) await openTab(tab)
}
/**
 * Each look at one form is also a departure from the one before.
 */
const seeAll = async () => {
  for (const form of longForms) {
    await show(form)
    await form.see()
  }
}
const delivery = longForms.find(({ tab }) => tab === 'Supplier deliveries') as LongForm

test('what takes long to type is there again after a look elsewhere, and so is the till’s cart', async () => {
  await signIn(page, 'owner')
  await goTo('Point of Sale')
  await page
    .getByRole('button', { name: /^Milk / })
    .first()
    .click()
  await page.locator('.cart-lines').waitFor()
  // All are begun before the first is looked at again, so each has to outlast the opening of those
  // after it.
  for (const form of longForms) {
    await show(form)
    await form.begin()
  }
  await seeAll()
  await goTo('Inventory')
  await openTab('Adjust stock')
  await pickSoda()
  await field('Adjustment type').selectOption('CORRECTION')
  await field('Counted stock (pcs)').fill('24')
  await goTo('Point of Sale')
  await page.locator('.cart-lines').getByText('Milk').waitFor()
  // By now it may be wrong.
  await goTo('Inventory')
  await holds('Counted stock (pcs)', '')
  // Also behind a look at another tab, where a delivery may have been entered.
  await field('Counted stock (pcs)').fill('24')
  await openTab('Receive stock')
  await openTab('Adjust stock')
  await holds('Counted stock (pcs)', '')
  // The type is a choice that does not grow stale, so it stays while the count beside it is
  // emptied.
  assert.equal(await field('Adjustment type').inputValue(), 'CORRECTION')
  // So may one that was refused meanwhile.
  await field('Counted stock (pcs)').fill('24')
  window.fail('inventory', 'adjust', 'Disk full')
  // Holding the answer lets the page move to the Point of Sale first. The refusal then has to be
  // told there, with the product and the count, as the form is out of sight.
  const answer = window.hold('inventory', 'adjust')
  await button('Adjust stock').click()
  await button('Confirm').click()
  await goTo('Point of Sale')
  answer()
  await page.getByText('Not recorded: Soda · 24 pcs').filter({ visible: true }).waitFor()
  await goTo('Inventory')
  await holds('Counted stock (pcs)', '')
})

test('whoever signs in again after the end of her session goes on where she was', async () => {
  // A locator searches anew at each use, so this one still fits after the sign-ins below.
  const receive = button('Receive delivery')
  await show(delivery)
  await field('Supplier').selectOption('Kivu Traders')
  await pickMilk('.delivery-lines')
  await field('Purchase unit cost · RWF').fill('900')
  await endSession('Receive delivery')
  // Nothing of the page is seen, or reached by keys.
  const controls = page.locator('a, button, input, select, summary, textarea, [tabindex]').filter({ visible: true })
  // A control outside .entry would be in the first number but not in the second, so equal counts
  // mean there is none.
  assert.equal(await controls.count(), await page.locator('.entry').locator(controls).count())
  await signIn(page, 'owner')
  assert.deepEqual([await current(), await page.getByRole('alert').count()], ['Control', 0])
  await seeAll()

  // Held until after the next sign-in, so that it comes back to a page whose session is a new one.
  const answer = window.hold('control', 'createReceipt')
  await receive.click()
  // These three changes go straight into the database, past the page. The new price has to turn up
  // in the quotation line, the customer in the list, and the supplier's choice as empty.
  shop.sql("UPDATE products SET selling_price = 1100 WHERE name = 'Milk'")
  shop.sql("UPDATE suppliers SET is_active = 0 WHERE name = 'Kivu Traders'")
  shop.sql("INSERT INTO customers (name) VALUES ('Lycée de Kigali')")
  await endSession('Quotations')
  await signIn(page, 'owner')
  // Lists are read again, and a refusal that belongs to the old session is no news.
  await button('Select existing').click()
  await field('Existing customer').selectOption('Lycée de Kigali')
  await pickMilk('.quotation-lines')
  await page.locator('input[value="1100"]').waitFor()
  await show(delivery)
  answer()
  // The button is enabled again once the late refusal has been dealt with. Counting alerts before
  // that would prove nothing.
  await receive.and(page.locator(':enabled')).waitFor()
  assert.equal(await page.getByRole('alert').count(), 0)
  // Whatever is gone by now is to be chosen anew.
  await field('Supplier').locator('option:checked', { hasText: /^$/ }).waitFor({ state: 'attached' })
  // An empty choice is not the same as No supplier: it is refused until one of the options is
  // chosen on purpose.
  await receive.click()
  await page.getByText('Supplier is unavailable').waitFor()
  await field('Supplier').selectOption('No supplier')
  await receive.click()
  await page.getByText('Supplier delivery recorded').waitFor()
})

test('what was typed is never there for anybody else, nor for the same person with another role or business', async () => {
  // Searches hidden parts of the page too, since textContent does not depend on what is on show.
  // It leaves out what is typed into fields, so their values are gathered separately. The result
  // keeps the order of the list below.
  const remains = () =>
    page.evaluate(() => {
      const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value)
      const all = [document.body.textContent, ...fields].join()
      return ['By Friday', 'PO-17', 'Twelve desks', 'Not saved yet', 'By hand'].filter((text) => all.includes(text))
    })
  // Shows that the search finds these texts while the owner is still there; without it, the empty
  // lists below would prove little.
  assert.deepEqual(await remains(), ['By Friday', 'PO-17', 'Twelve desks', 'Not saved yet'])
  await endSession('Inventory')
  await signIn(page, 'housekeeper')
  assert.deepEqual([await current(), await remains()], ['Inventory', []])

  // The note gives remains a text to look for, as the 7 typed by begin is not in its list.
  const begin = async () => {
    await show(delivery)
    await delivery.begin()
    await field('Note').fill('By hand')
  }
  await begin()
  // The name stays the same while the role changes under a running session, so keeping text by
  // name alone would fail here.
  shop.sql("UPDATE users SET role = 'salesperson' WHERE username = 'housekeeper'")
  await endSession('Inventory')
  await signIn(page, 'housekeeper')
  assert.deepEqual([await current(), await remains()], ['Point of Sale', []])

  await button('Logout').click()
  await signIn(page, 'owner')
  await begin()
  // A logout is a decision to leave: unlike the end of a session, it drops the text even for the
  // same person.
  await button('Logout').click()
  await signIn(page, 'owner')
  assert.deepEqual([await current(), await remains()], ['Dashboard', []])

  await begin()
  // Stays true from here on, so later sign-ins meet the same device again and not a further
  // change.
  recovered = true
  passDay()
  await goTo('Inventory')
  await signIn(page, 'owner')
  assert.deepEqual([await current(), await remains()], ['Dashboard', []])
})

test('a new product waits in its dialog, but a changed one would bring back yesterday’s price', async () => {
  await goTo('Inventory')
  await button('Add product').click()
  await field('Product name').fill('Honey')
  await field('Cost price').fill('900')
  await field('Selling price').fill('1200')
  await endSession('Save')
  await signIn(page, 'owner')
  // One check for two things: the dialog is back with the focus in it, and the focused field still
  // holds the name.
  assert.equal(await page.locator(':focus').inputValue(), 'Honey')
  await button('Save').click()
  await page.getByText('Product added').waitFor()

  // The import is left unsaved on purpose. After the sign-in it must still be there while the
  // dialog of the changed product is gone, which shows that the two are treated differently.
  const csv = longForms.find(({ tab }) => tab === 'Import CSV') as LongForm
  await show(csv)
  await csv.begin()
  await csv.see()
  await openTab('Products')
  await page.getByRole('row', { name: /Honey/ }).getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('dialog').getByLabel('Product name').fill('Honey 500 g')
  await endSession('Save changes')
  await signIn(page, 'owner')
  assert.deepEqual([await current(), await page.getByRole('dialog').count()], ['Inventory', 0])
  await show(csv)
  await csv.see()
})

test('an order that met the end of the session is sent once more, and can be changed before', async () => {
  await goTo('Tenders')
  await openTab('Customer POs')
  await button('Capture customer PO').click()
  // This customer was added to the database by the second test.
  await field('Customer').selectOption('Lycée de Kigali')
  await field('Customer PO reference').fill('PO-17')
  await pickMilk('.line-form')
  await field('Actual quantity line 1').fill('4')
  await field('Unit price line 1').fill('1100')
  await endSession('Save customer PO locally')
  await signIn(page, 'owner')
  // The reference alone is typed again; customer, line, quantity and price are those from before
  // the sign-in.
  await field('Customer PO reference').fill('PO-18')
  await button('Save customer PO locally').click()
  await page.getByRole('heading', { name: /PO-18/ }).waitFor()
})

test('a late answer waits for whoever asked, and the next person never hears it', async () => {
  // Sends a delivery and returns the function that lets its answer through, so each caller picks
  // the moment. One promise reports that the shop has recorded the delivery, the other keeps the
  // page waiting. Both are made anew for each call, as a resolved one would hold nothing back.
  const send = async () => {
    const recorded = Promise.withResolvers<void>()
    const answer = Promise.withResolvers<void>()
    delayDelivery = () => {
      recorded.resolve()
      return answer.promise
    }
    await show(delivery)
    await delivery.begin()
    await pickMilk('.delivery-lines')
    await field('Purchase unit cost · RWF').fill('900')
    await button('Receive delivery').click()
    // Corrected too late.
    await field('Quantity').fill('6')
    // Without this wait, the end of the session or the logout that follows could overtake the
    // request, and there would be no late answer to test.
    await recorded.promise
    return answer.resolve
  }
  const recorded = page.getByText('Supplier delivery recorded')
  let answer = await send()
  await endSession('Inventory')
  answer()
  await signIn(page, 'owner')
  await recorded.waitFor()
  await show(delivery)
  // The form is emptied although the quantity was changed to 6 after sending: the 7 was recorded,
  // and keeping the rest would invite a second delivery.
  assert.equal(await field('Quantity').count(), 0)

  // The next one may bring the same goods.
  answer = await send()
  await button('Remove').click()
  await scan(page, '96385074')
  await page.locator('input[value="Soda · pcs"]').waitFor()
  answer()
  // The busy mark goes when the answer has been handled. The scanned line must outlive that
  // moment, since it belongs to the next delivery.
  await button('Receive delivery').and(page.locator('[aria-busy]')).waitFor({ state: 'detached' })
  await holds('Product name', 'Soda · pcs')
  await button('Remove').click()

  answer = await send()
  await button('Logout').click()
  await signIn(page, 'salesperson')
  answer()
  // Opening another screen and waiting for its text gives the late answer time to show itself
  // before the count of zero.
  await goTo('Commandes')
  await page.getByText('Select a Commande').waitFor()
  assert.equal(await recorded.count(), 0)
  await button('Logout').click()
  await signIn(page, 'owner')
})

test('what waits misses no midnight, takes no scan, and lies in nobody’s way', async () => {
  await show(delivery)
  await delivery.begin()
  await goTo('Dashboard')
  // The dashboard's button must lead to its own tab although a delivery waits under another. The
  // second round checks that this still holds after the delivery was the last tab looked at.
  for (const _visit of [1, 2]) {
    await button('Customer accounts').click()
    await page.getByRole('tab', { name: 'Customer credit', selected: true }).waitFor()
    await openTab('Supplier deliveries')
    await delivery.see()
    await goTo('Dashboard')
  }
  await goTo('Point of Sale')
  await scan(page, '96385074')
  await page.getByText('Cart is empty').waitFor({ state: 'detached' })
  await show(delivery)
  // A scan that also reached the waiting delivery would have added a line to it, and Quantity
  // would no longer be a single field.
  await delivery.see()

  // Months count from zero, so 4 is May: ten minutes to midnight on the 15th. Shop and page have
  // separate clocks, and the page's is installed before the reload so that the page starts with
  // it.
  const evening = new Date(2026, 4, 15, 23, 50)
  shop.at(evening)
  await page.clock.install({ time: evening })
  await page.reload()
  await signIn(page, 'salesperson')
  const count = longForms.find(({ tab }) => tab === 'Prepared menu closing') as LongForm
  await show(count)
  await count.begin()
  await goTo('Point of Sale')
  shop.at(new Date(2026, 4, 16, 0, 10))
  // The text means minutes and seconds: 23:50 and twenty minutes make 00:10, the time the shop was
  // given just before.
  await page.clock.fastForward('20:00')
  await show(count)
  // The count belongs to the evening it was begun, so the page offers the new day instead of
  // moving the count there.
  await button('Go to the new day').waitFor()
  await count.see()

  // Only the long form itself stays as it was left.
  const day = field('Date')
  const nextEvening = new Date(2026, 4, 16, 23, 50)
  shop.at(nextEvening)
  // Sets the date without running the page's timers, so midnight is crossed by the later
  // fastForward and not here.
  await page.clock.setSystemTime(nextEvening)
  await button('Logout').click()
  await signIn(page, 'owner')
  await show(delivery)
  await delivery.begin()
  await field('Payment arrangement').selectOption('debt')
  await openTab('Daily closing')
  assert.equal(await day.inputValue(), '16/05/2026')
  await goTo('Point of Sale')
  await page.clock.fastForward('20:00')
  await goTo('Control')
  assert.equal(await day.inputValue(), '17/05/2026')
  // Nobody typed the day before, on which the debt would be overdue at once.
  await openTab('Supplier deliveries')
  await holds('Due date', '17/05/2026')
})
