/*
 * Types entries into four forms faster than the shop answers, and compares what is stored with
 * what was typed. A Form describes where a form is, how its fields are labelled, which call it
 * makes and which query reads its rows back, so the same helpers open, fill and send any of them.
 * Calls are held, refused or robbed of their answer between the page and the shop. The tests share
 * one shop and one page and run in order: each takes over the signed-in user, and some also the
 * open form, from the one before.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { TestShop } from '../support/business.ts'
import { type Kitchen, openCafe } from '../support/cafe.ts'
import { allowStaffExpenses, openTill } from '../support/finance.ts'
import { faultsInSight } from '../support/look.ts'
import { rowsOf } from '../support/purchases.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

/**
 * The figure is text because it is typed as it stands. It becomes a number only for the comparison
 * with stored rows.
 */
type Entry = readonly [what: string, figure: string, words: string]

interface Form {
  /**
   * Spread into the window's hold and fail, so it must be the very call that the form sends.
   */
  readonly operation: readonly [group: string, method: string]
  readonly place: string
  readonly what: string
  readonly figure: string
  readonly words: string
  /**
   * Must give three columns in the order of an Entry, oldest row first. The tests rely on this
   * when they slice off the earlier rows or look at the last one.
   */
  readonly stored: string
}

/**
 * Months count from zero, so 4 is May. The shop and the page's clock both start from this moment.
 */
const now = new Date(2026, 4, 14, 9)
let shop: TestShop
let ids: Kitchen
let window: TestWindow
let page: Page
/** An answer that gets lost on its way to the page. */
let loses: string | undefined

// The order matters: the dish needs the café's flour, and the till and the expense policy must be
// in place before the page opens and asks for them.
before(async () => {
  ;[shop, ids] = await openCafe({ now })
  const dish = { category: 'Snacks', servingUnit: 'piece', productionMode: 'batch_prepared', sellingPrice: 200 }
  const { id: menuItemId } = await shop.asOwner('menu', 'create', { ...dish, name: 'Mandazi' })
  const components = [{ ingredientProductId: ids.flour, quantity: 10, unit: 'g' }]
  await shop.asOwner('menu', 'setRecipe', { menuItemId, components })
  await openTill(shop, await shop.staff('salesperson', 'grace'), 50_000)
  await allowStaffExpenses(shop, { mode: 'unrestricted', allowedPaymentMethods: ['cash', 'momo'] })
  // The shop has done its work before the error is thrown. The entry is therefore stored although
  // the page hears of a failure, which differs from a refusal by the window's fail, where nothing
  // is recorded.
  const call = async (group: string, method: string, ...args: unknown[]) => {
    const answer = await shop.call(group, method, ...args)
    if (loses === method) throw new Error('No answer came')
    return answer
  }
  window = await openWindow({ call }, { width: 1100, height: 700 })
  page = window.page
  await page.clock.setFixedTime(now)
})
after(async () => {
  await window.close()
  await shop.stop()
})

const staffExpense: Form = {
  operation: ['staffOperating', 'record'],
  place: 'Expenses',
  what: 'Expense category *',
  figure: 'Amount (RWF) *',
  words: 'Reason / description',
  stored: `SELECT c.name, r.amount, r.description FROM staff_operating_requests_v24 r
    JOIN expense_categories c ON c.id = r.category_id ORDER BY r.id`,
}
/**
 * The query turns the stored type into the words of the select, so that rows compare directly with
 * what was chosen. Movements that carry an expense are left out, because paying an expense from
 * the till adds such rows too.
 */
const cashMovement: Form = {
  operation: ['control', 'cashMovement'],
  place: 'Cashier shifts',
  what: 'Type',
  figure: 'Amount',
  words: 'Reason',
  stored: `SELECT iif(movement_type = 'IN', 'Cash in', 'Cash out'), amount, reason FROM shift_cash_movements
    WHERE expense_id IS NULL ORDER BY id`,
}
const batch: Form = {
  operation: ['preparedMenu', 'produce'],
  place: 'Prepared menu closing',
  what: 'Batch-prepared item',
  figure: 'Quantity made',
  words: 'Production note',
  stored: 'SELECT menu_item_name, quantity_prepared, note FROM prepared_menu_productions ORDER BY id',
}
/**
 * Keeps to what user 1 recorded. Expenses that the staff form brings into the same table would
 * otherwise be counted here.
 */
const expense: Form = {
  operation: ['finance', 'createExpense'],
  place: 'Finance',
  what: 'Expense category',
  figure: 'Amount',
  words: 'Description',
  stored: `SELECT c.name, e.amount, e.description FROM expenses e JOIN expense_categories c ON c.id = e.category_id
    WHERE e.recorded_by = 1 ORDER BY e.id`,
}

/**
 * Exact, since labels contain one another: "Amount" is also the beginning of "Amount (RWF) *", and
 * "Reason" that of "Reason / description".
 */
const field = (label: string) => page.getByLabel(label, { exact: true })
const refusals = () => page.locator('form .notice')

/**
 * Finance is a screen of its own, while the other forms are tabs of Control.
 */
async function open({ place }: Form): Promise<void> {
  const screen = place === 'Finance' ? place : 'Control'
  await page.getByRole('navigation').getByRole('button', { name: screen, exact: true }).click()
  if (screen === 'Control') await page.getByRole('tab', { name: place }).click()
}
/**
 * The words come last on purpose: filling a field focuses it, so the Enter that follows in enter()
 * is pressed inside the form.
 */
async function fill(form: Form, [what, figure, words]: Entry): Promise<void> {
  await field(form.what).selectOption(what)
  await field(form.figure).fill(figure)
  await field(form.words).fill(words)
}
async function enter(form: Form, entry: Entry): Promise<void> {
  await fill(form, entry)
  await page.keyboard.press('Enter')
}
/** All that is stored, once there is so much, or after a minute. */
async function stored(form: Form, count: number): Promise<unknown[][]> {
  // Looks 3,000 times at most, 20 ms apart. Running out of time is no error here: the rows are
  // returned as they are, and the caller's comparison has to notice that some are missing. Callers
  // that ignore the result only use this to wait.
  for (let look = 0; look < 3000 && shop.sql(form.stored).length < count; look++) await page.waitForTimeout(20)
  return rowsOf(shop, form.stored)
}

/**
 * One category comes twice, with other figures between, so a row that is lost, doubled or out of
 * order shows in the comparison.
 */
const spent: Entry[] = [
  ['Transport', '3500', 'To Nyamata'],
  ['Cleaning', '800', 'Soap'],
  ['Transport', '20500', 'Lorry'],
]
const moved: Entry[] = [
  ['Cash out', '100', 'Taxi'],
  ['Cash in', '200', 'Change'],
  ['Cash out', '300', 'Water'],
]
const made: Entry[] = [
  ['Mandazi', '60', 'Morning'],
  ['Samosa', '20', 'Morning'],
  ['Mandazi', '15', 'Noon'],
]

// The order of the forms is part of the set-up: grace signs in for the first one and stays for the
// next two, and only the last one changes to the owner.
for (const [form, typed] of [
  [staffExpense, spent],
  [cashMovement, moved],
  [batch, made],
  [expense, spent],
] as const)
  test(`entries that are typed before any answer comes are each recorded once: ${form.place}`, async () => {
    // Set before the first entry, so that all of them are typed and sent while no answer has come.
    const release = window.hold(...form.operation)
    if (form === staffExpense) await signIn(page, 'grace')
    if (form === expense) {
      await page.locator('.sidebar-user').getByRole('button').click()
      await signIn(page, 'owner')
    }
    await open(form)
    for (const entry of typed) {
      await enter(form, entry)
      // Once too often.
      for (const key of ['Enter', 'Enter']) await page.keyboard.press(key)
    }
    // The extra presses of Enter meet a form that was just emptied. They must neither send
    // anything nor complain about empty fields.
    assert.equal(await page.locator('.field-error').count(), 0)
    release()
    const figures = typed.map(([what, figure, words]) => [what, Number(figure), words])
    assert.deepEqual(await stored(form, typed.length), figures)
  })

test('a refused entry comes back, or is named beside the next one until it is entered again', async () => {
  const [group, method] = expense.operation
  // Passing undefined as the message lifts the failure again.
  const refuse = (isRefusing: boolean) => window.fail(group, method, isRefusing ? 'The disk is full' : undefined)
  // The text is compared as a whole, so this also proves that no other entry is named and that the
  // names stand in the order of their refusal.
  const told = (...names: string[]) =>
    refusals()
      .getByText(`Not recorded: ${names.join('; ')}. The disk is full`, { exact: true })
      .waitFor()
  // For the category this gives the option's value, which need not be the word that was chosen. So
  // it is compared with an earlier reading and not with the typed entry.
  const inForm = () =>
    Promise.all([expense.what, expense.figure, expense.words].map((label) => field(label).inputValue()))
  const before = shop.sql(expense.stored).length

  // The first entry is still on its way when the second one is filled in. As the form is taken by
  // then, the refused entry can't return to it and is named instead.
  const release = window.hold(group, method)
  refuse(true)
  await enter(expense, ['Transport', '7000', 'Lorry'])
  await fill(expense, ['Utilities', '900', 'Water'])
  const begun = await inForm()
  release()
  const lorry = 'Transport · Lorry · 7,000 RWF'
  await told(lorry)
  assert.deepEqual(await inForm(), begun, 'the next entry stays as it is')
  refuse(false)
  // Sends the second entry, which was left untouched in the form. The refused one stays out of the
  // table.
  await page.keyboard.press('Enter')
  await stored(expense, before + 1)

  refuse(true)
  // Nothing is filled in for the description, so the name that is told has two parts instead of
  // three. The form is empty this time, and the refused entry comes back into it.
  await field(expense.what).selectOption('Cleaning')
  await field(expense.figure).fill('5000')
  await page.keyboard.press('Enter')
  await told(lorry, 'Cleaning · 5,000 RWF')
  refuse(false)
  // The cursor was in the figure when Enter was pressed. The 5000 that returns there must be
  // replaced by what is typed, giving 600 and not 5000600.
  await page.keyboard.type('600')
  assert.equal((await inForm())[1], '600', 'a figure that comes back under the cursor is replaced')
  await page.keyboard.press('Enter')
  await stored(expense, before + 2)
  // The entry that came back counts as entered again although its figure was corrected, so only
  // the older one is still named.
  await told(lorry)

  refuse(true)
  await enter(expense, ['Rent', '4000', 'May'])
  const rent = 'Rent · May · 4,000 RWF'
  await told(lorry, rent)
  refuse(false)
  // Here category and description are both changed and only the figure stays 4000. That is another
  // expense, so the refused rent must remain named after this one is stored.
  await field(expense.what).selectOption('Utilities')
  for (const [label, text] of [
    [expense.figure, '4000'],
    [expense.words, 'Light'],
  ] as const) {
    await field(label).click()
    await page.keyboard.type(text)
  }
  await page.keyboard.press('Enter')
  assert.deepEqual((await stored(expense, before + 3)).at(-1), ['Utilities', 4000, 'Light'])
  await told(lorry, rent)
  assert.deepEqual(await faultsInSight(page), [])
  // The same three values as the first refused entry, typed anew. That settles it, and its name
  // goes.
  await enter(expense, ['Transport', '7000', 'Lorry'])
  await told(rent)
  // Closing the notice gives up what is still named, without recording it.
  await refusals().getByRole('button', { name: 'Close' }).click()
  assert.equal(await refusals().count(), 0)
})

// The row is counted before the answer is lost. The first Enter already stores it, the second
// sends the entry that came back to the form, and the total may still grow by one only.
test('an entry whose answer was lost is recorded once, however often it is sent', async () => {
  await page.locator('.sidebar-user').getByRole('button').click()
  await signIn(page, 'grace')
  await open(staffExpense)
  const before = shop.sql(staffExpense.stored).length
  loses = 'record'
  await enter(staffExpense, ['Transport', '1200', 'Moto'])
  await refusals().filter({ hasText: 'No answer came' }).waitFor()
  loses = undefined
  // Nothing is typed in between: the entry has to be in the form again, unchanged, for this press
  // to record it.
  await page.keyboard.press('Enter')
  await page.getByText('Expense recorded in Finance.').waitFor()
  assert.equal(shop.sql(staffExpense.stored).length, before + 1)
})

test('an entry whose page or session ends before its answer waits in its form if it is refused', async () => {
  const navigation = page.getByRole('navigation')
  const before = shop.sql(staffExpense.stored).length
  // Both entries are under way when the page is left. The failure is set only after that, and
  // release() then lets both run into it.
  const release = window.hold(...staffExpense.operation)
  await enter(staffExpense, ['Transport', '1500', 'Bus'])
  await enter(staffExpense, ['Cleaning', '400', 'Soap'])
  await navigation.getByRole('button', { name: 'Point of Sale' }).click()
  window.fail(...staffExpense.operation, 'The disk is full')
  release()
  // The form is gone, so the refusal is told in a toast on whichever screen is open.
  const told = page.locator('.toast', { hasText: 'Not recorded: Transport · Bus · 1,500 RWF. The disk is full' })
  await told.waitFor()
  await navigation.getByRole('button', { name: 'Control' }).click()
  // Back on the form, both refused entries are named and the first one is filled in again.
  // Recording it must leave the second still named.
  await refusals().filter({ hasText: '1,500 RWF; Cleaning · Soap · 400 RWF' }).waitFor()
  assert.equal(await field(staffExpense.figure).inputValue(), '1500')
  window.fail(...staffExpense.operation)
  await page.getByRole('button', { name: 'Record expense' }).click()
  await refusals().getByText('Not recorded: Cleaning').waitFor()
  await stored(staffExpense, before + 1)

  const goOn = window.hold(...staffExpense.operation)
  await enter(staffExpense, ['Cleaning', '400', 'Soap'])
  // Thirteen hours pass for the shop while the call is held, so the session is over by the time it
  // is answered. The page's own clock isn't moved.
  shop.at(new Date(2026, 4, 14, 22))
  goOn()
  await signIn(page, 'grace')
  // Exact, because no reason is given this time. The entry outlives the new sign-in and waits in
  // the form, so pressing the button is enough.
  await refusals().getByText('Not recorded: Cleaning · Soap · 400 RWF', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Record expense' }).click()
  // Cutting off the earlier rows shows that both entries were stored once, whichever attempt
  // succeeded.
  assert.deepEqual((await stored(staffExpense, before + 2)).slice(before), [
    ['Transport', 1500, 'Bus'],
    ['Cleaning', 400, 'Soap'],
  ])
})

test('a deposit by Enter says which way the cash went, and a refused movement stays named when its till is closed', async () => {
  await open(cashMovement)
  // The type goes back to "Cash out" after each.
  await enter(cashMovement, ['Cash in', '2000', 'Deposit'])
  await page.getByText('Till cash movement recorded · Cash in · 2,000 RWF').first().waitFor()
  window.fail(...cashMovement.operation, 'The disk is full')
  await enter(cashMovement, ['Cash out', '100', 'Taxi'])
  const told = page.getByText('Not recorded: Cash out · Taxi · 100 RWF. The disk is full', { exact: true })
  await told.waitFor()
  // The shift is closed after the refusal. That takes the open till away, and the notice is then
  // looked for a second time.
  await field('Counted cash').fill('100')
  await field('Variance reason').fill('Taxi')
  await page.getByRole('button', { name: 'Close shift' }).click()
  await page.getByText('No open cashier shift').waitFor()
  await told.waitFor()
})

// After the Samosa batch the select must be empty again. The 25 is entered without choosing a
// dish, so it has to end in a field error and not in a batch of the first or the last dish.
test('no batch is taken for the first dish of the list, nor for that of the last batch', async () => {
  await open(batch)
  const before = shop.sql(batch.stored).length
  await enter(batch, ['Samosa', '5', 'Evening'])
  await stored(batch, before + 1)
  await field(batch.figure).fill('25')
  await page.keyboard.press('Enter')
  await page.locator('.field-error').waitFor()
  assert.equal(shop.sql(batch.stored).length, before + 1)
})
