/*
 * Follows one cashier through customer credit: collecting on an account, printing the receipt and
 * statement, and settling the last sale in Kinyarwanda. The steps share one debt that shrinks from
 * 11,300 RWF to nothing, so each amount depends on the payments before it. The screen is checked
 * against the database and against real PDFs made from what was printed.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { hillBakery, openCreditShop } from '../support/credit.ts'
import { temporaryFolder } from '../support/folder.ts'
import { faultsInSight } from '../support/look.ts'
import { readPdf } from '../support/readers.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('a cashier collects on an account, prints its papers, and takes the rest on one sale', async (t) => {
  const shop = await openCreditShop()
  await hillBakery(shop)
  await shop.staff('salesperson', 'eric')
  shop.platform.chooseFile(join(temporaryFolder(), 'paper'))
  let losesAnswer = false
  const { page, close } = await openWindow(
    {
      async call(group, method, ...args) {
        // The call is carried out in the shop before the error is thrown, so the payment is booked
        // although the page sees a failure.
        const answer = await shop.call(group, method, ...args)
        if (losesAnswer && method === 'collectAccount') throw new Error('The answer was lost')
        return answer
      },
    },
    { width: 1100, height: 700 },
  )
  t.after(() => Promise.all([close(), endPrinting(), shop.stop()]))
  const dialog = page.getByRole('dialog')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)
  const collected = () => shop.sql('SELECT amount FROM customer_account_allocations_v24').map(({ amount }) => amount)
  // Turns the latest printed page into a PDF and reads it back, so the checks see the paper's size
  // and number of sheets as well as its text.
  const lastPrinted = async () => readPdf(await printToPdf(shop.platform.printed.at(-1) ?? ''))

  await signIn(page, 'eric')
  await button('Control').click()
  await page.getByRole('tab', { name: 'Customer credit' }).click()
  // A small screen with large writing: what stands above the list must not take all of its height.
  await page.setViewportSize({ width: 911, height: 433 })
  await button('Open account').click()
  await page.setViewportSize({ width: 1100, height: 700 })
  await dialog.getByText('0722 555 010 · 2 open debts').waitFor()
  await dialog.getByText('Son pays on Friday').waitFor()
  // Nothing was clicked, so the amount must have the focus when the account opens. The debts come
  // to 11,300, and one franc more is refused.
  await page.keyboard.type('11301')
  assert.ok(await button('Record customer payment').isDisabled())

  // Enter books nothing: it leads on.
  await dialog.getByLabel('Amount').fill('6000')
  for (const typed of ['MP260610.1234.A56789', 'Son paid']) {
    await page.keyboard.press('Enter')
    await page.keyboard.type(typed)
  }
  await page.keyboard.press('Enter')
  // The first try is booked, but the cashier doesn't learn of it and presses again.
  losesAnswer = true
  await button('Record customer payment').click()
  await dialog.getByText('The answer was lost').waitFor()
  losesAnswer = false
  await button('Record customer payment').click()
  await dialog.getByText('Collection recorded #1 · 6,000 RWF · Cash.').waitFor()
  // Two presses booked 6,000 once. It clears the first debt of 4,800 and puts the other 1,200
  // towards the second.
  assert.deepEqual(collected(), [4800, 1200])
  assert.equal(await button('Print payment receipt CP-1').count(), 1)
  const noted = 'SELECT note FROM customer_credit_payments WHERE reference = ?'
  assert.equal(shop.sql(noted, 'MP260610.1234.A56789')[0]?.note, 'Son paid')
  await sound('account')

  await button('Print payment receipt').click()
  await page.getByText('Collection receipt saved.').waitFor()
  assert.match((await lastPrinted())[0]?.text ?? '', /Receipt: CP-1 .* Total received 6,000 RWF/)
  await button('Print statement').click()
  await page.getByText('Customer statement downloaded. (PDF)').waitFor()
  const [sheet, ...more] = await lastPrinted()
  // One sheet, wider than it is high.
  assert.ok(sheet && sheet.width > sheet.height && more.length === 0)
  // 11,300 less the 6,000 just paid. The note about the son is for the staff and must not reach
  // the customer's paper.
  assert.match(sheet.text, /Outstanding 5,300 RWF .* Historical/)
  assert.doesNotMatch(sheet.text, /Son pays/)

  const method = dialog.getByLabel('Uburyo bwo kwishyura')
  const methodAtFirst = async () => {
    // Reading too early would return the value of a list that is still empty, so this waits for
    // the options first.
    await method.locator('option[value=cash]').waitFor({ state: 'attached' })
    return method.inputValue()
  }
  // Leaves a choice behind on purpose, so that the next opening can show that it was forgotten.
  const leaveWithMobileMoney = async () => {
    await method.selectOption('momo')
    await dialog.getByRole('button', { name: 'Funga' }).last().click()
  }

  // The page learns of the new language after a reload, which also means signing in again.
  shop.sql("UPDATE business_settings SET language = 'rw'")
  await page.reload()
  await signIn(page, 'eric')
  await button('Igenzura').click()
  await page.locator('[data-tab="credit"]').click()
  await button('Fungura konti').click()
  await dialog.getByLabel('Amafaranga', { exact: true }).fill('300')
  await dialog.getByLabel('Uko ubwishyu bugabanywa').selectOption('selected')
  // The parts given to the sales must add up to the payment: 200 of 300 blocks the button, and 300
  // frees it.
  await dialog.getByLabel('Gena amafaranga').fill('200')
  assert.ok(await button('Andika ubwishyu').isDisabled())
  await sound('account in Kinyarwanda')
  assert.equal(await dialog.getByText('Initial payment').count(), 0, 'the system’s own note is English')
  await dialog.getByLabel('Gena amafaranga').fill('300')
  await button('Andika ubwishyu').click()
  await dialog.getByText('Ubwishyu bwanditswe #2 · 300 RWF · Cash.').waitFor()
  // The same amount again is another payment.
  await dialog.getByLabel('Amafaranga', { exact: true }).fill('300')
  // The lost answer earlier led to one payment, but here the account gets number 3. An equal
  // amount alone must not count as a repeat once the earlier payment was confirmed.
  await button('Andika ubwishyu').click()
  await dialog.getByText('Ubwishyu bwanditswe #3 · 300 RWF · Cash.').waitFor()
  await leaveWithMobileMoney()

  // Whoever is served next pays in cash, unless told otherwise.
  await button('Fungura konti').click()
  assert.equal(await methodAtFirst(), 'cash')
  await dialog.getByRole('button', { name: 'Funga' }).last().click()

  // The paid sale stays open above a list that no longer has it.
  await button('Ideni ku igurisha').click()
  await button('Reba').click()
  await leaveWithMobileMoney()
  await button('Reba').click()
  await dialog.getByText('Son pays on Friday').waitFor()
  assert.equal(await methodAtFirst(), 'cash')
  const place = () => dialog.getByLabel('Ibisobanuro').boundingBox()
  const atRest = await place()
  const repeated = dialog.getByText('Ubwishyu bufite iyi nimero bwaranditswe.').filter({ visible: true })
  // All that is left: 5,300 less the two payments of 300.
  await dialog.getByLabel('Amafaranga', { exact: true }).fill('4700')
  await page.keyboard.press('Enter')
  // The same reference as the first payment, in small letters and with a space. It must still be
  // recognised.
  await page.keyboard.type('mp 260610.1234.a56789')
  await repeated.waitFor()
  // The message appears without pushing the field below it, so nothing jumps under the cashier's
  // hand.
  assert.deepEqual(await place(), atRest)
  await sound('sale in Kinyarwanda')
  // The repeated reference is a warning and not a refusal: the payment is booked all the same.
  await button('Andika ubwishyu').click()
  await dialog.getByRole('cell', { name: '4,700 RWF' }).waitFor()
  await page.getByText('Nta madeni y’abakiriya abonetse').waitFor()
  // With nothing left to pay, the dialog no longer offers a field for an amount.
  assert.equal(await dialog.getByRole('spinbutton').count(), 0)
})
