/*
 * Types, pastes, undoes and redoes figures by keyboard in the fields for counts, quantities and
 * amounts, and reads the result from the field or the database. Figure fields have an undo of
 * their own, which goes back by runs of typing and stops at the figure the field held at first;
 * plain text keeps the browser's. One shop and one window serve all tests, signed in as the owner,
 * and the last test works on the Finance screen that the second leaves open.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openCounter } from '../support/counter.ts'
import { rowsOf } from '../support/purchases.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

const { shop } = await openCounter()
const window = await openWindow(shop, { width: 1100, height: 700 })
after(() => window.close())
const { page } = window
await signIn(page, 'owner')

const undo = 'Control+Z'
const redo = 'Control+Y'
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Only visible fields count: hidden ones may bear the same label, and Playwright refuses to act on
 * two matches.
 */
const field = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true })
const goTo = (screen: string) => page.locator('.sidebar').getByRole('button', { name: screen }).click()
/** Digits are typed, all else is pressed. */
async function keys(...all: string[]): Promise<void> {
  // Goes by the first character, so '48' is typed and 'Control+Z' is pressed. A key whose name
  // begins with a digit can't be pressed this way.
  for (const key of all) await (/^\d/.test(key) ? page.keyboard.type(key) : page.keyboard.press(key))
}

test('undo brings back the figure that was typed over, and redo and the other fields change none', async () => {
  await goTo('Control')
  await page.getByRole('tab', { name: 'Stocktaking' }).click()
  await button('Start stock count').click()
  await field('Physical count: Beans').click()
  await keys('48', 'Enter', '51', 'Enter', undo, undo, redo, redo)
  await field('Physical count: Beans').click()
  // Of a slip, also once another window was looked into, and of a first figure that was wrong.
  await keys('5')
  // Sends the events of a lost and regained window focus while the element itself stays active.
  // The field must not take this for a new visit, or the 5 would become its first figure and undo
  // could not bring back 48.
  await page.evaluate(() => {
    for (const type of ['focusout', 'focusin'])
      document.activeElement?.dispatchEvent(new FocusEvent(type, { bubbles: true }))
  })
  await keys(undo, undo, 'Tab', '24', undo, '36', redo)
  await button('Submit count').click()
  await page.getByText('Stock count submitted for approval').waitFor()
  const counted = 'SELECT p.name, counted_qty FROM stock_count_items i JOIN products p ON p.id = i.product_id'
  // For Beans the 5 is taken back to 48, and the second undo has to leave that alone. For Bread 24
  // is undone and 36 typed, and as typing anew ends what could be redone, the redo changes
  // nothing.
  assert.deepEqual(rowsOf(shop, counted), [
    ['Beans', 48],
    ['Bread', 36],
  ])

  await goTo('Point of Sale')
  await page.getByRole('button', { name: 'Bread' }).click()
  await field('Quantity: Bread').click()
  await keys('20', 'Enter', undo)
  await button('−').click()
  // One less than 20, so the undo after Enter did not bring the earlier quantity back.
  assert.equal(await field('Quantity: Bread').inputValue(), '19')
})

test('an amount is one pasted cell, and comes back into no emptied form', async () => {
  await goTo('Finance')
  const [amount, words] = [field('Amount'), field('Description')]
  await field('Expense category').selectOption('Transport')
  await amount.click()
  // The rows run in order on the same field. The second and third hold several cells or lines and
  // are refused, so the field keeps the 12 500 of the first; the last is a single cell whose line
  // end is dropped.
  for (const [copied, pasted] of [
    ['12 500', '12 500'],
    ['12\t500', '12 500'],
    ['5\r\n500\r\n700\r\n', '12 500'],
    ['13500\r\n', '13500'],
  ] as const) {
    await page.evaluate((text) => navigator.clipboard.writeText(text), copied)
    // Selects all first, so that an accepted paste replaces the figure instead of adding to it.
    await keys('Control+A', 'Control+V')
    assert.equal(await amount.inputValue(), pasted, JSON.stringify(copied))
  }
  await page.getByText('Those were several cells or lines, not one figure.').first().waitFor()
  await words.click()
  // In one piece: the browser undoes a word by the runs in which it was typed.
  await page.keyboard.insertText('Bus')
  // In a text they do what they do everywhere.
  await keys(undo)
  assert.equal(await words.inputValue(), '')
  await keys(redo)
  await amount.click()
  await keys('12700', 'Enter')
  await page.getByText('Expense recorded').waitFor()
  await amount.click()
  // Recording has emptied the form. If its history survived, undo would put 12700 back and another
  // Enter could record it twice.
  await keys(undo, undo, redo, redo)
  assert.equal(await amount.inputValue(), '')
  assert.deepEqual(rowsOf(shop, 'SELECT amount, description FROM expenses'), [[12_700, 'Bus']])
})

test('undo takes back one run of typing or of deleting after the other, down to the first figure', async () => {
  const amount = field('Amount')
  await page.evaluate(() => navigator.clipboard.writeText('500'))
  // Each row holds what is typed over 10000, then the figure expected after each undo. In the
  // second, two Backspaces make one run: 1500 becomes 15, and 75 makes 1575, so undo gives 15,
  // 1500 and 10000. The repeated 10000 at the end of the first row shows that undo stops there.
  for (const [typed, ...undone] of [
    [['1500', 'Backspace'], '1500', '10000', '10000'],
    [['1500', 'Backspace', 'Backspace', '75'], '15', '1500', '10000'],
    // One stray key over all that was typed, and one in the wrong place.
    [['1500', 'Control+A', '7'], '1500', '10000'],
    [['1500', 'Home', '7'], '1500', '10000'],
    [['Control+V', 'Control+V'], '500', '10000'],
  ] as const) {
    // Set from outside, then left and entered again, so that 10000 is the first figure of a new
    // visit and no history of the previous row is left.
    await amount.fill('10000')
    await amount.blur()
    await amount.click()
    await keys(...typed)
    for (const figure of undone) {
      await keys(undo)
      assert.equal(await amount.inputValue(), figure, typed.join())
    }
    // The first figure is replaced, any other typed on.
    await keys('20', 'Backspace', undo, '5')
    // The 20 replaces 10000, Backspace leaves 2, undo restores 20, and the 5 is added behind it.
    assert.equal(await amount.inputValue(), '205')
  }
})
