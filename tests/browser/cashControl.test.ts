/*
 * Drives the cash control screens in a browser page against one shop: tills, returns, voids,
 * reprints, the daily closing and its files. The tests form a chain and need their written order:
 * the first fills `sales`, the second turns the shop and `t` to Kinyarwanda for the rest, and the
 * last goes on from the screen where the one before it stopped. Small helpers find things by their
 * label on the shared page and wait for results to show. Beside the screen, the tests read the
 * database and the saved files to learn what was really booked.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { type TextKey, translator } from '../../src/ui/text/index.ts'
import { password } from '../support/business.ts'
import { type Counter, cash, openCounter } from '../support/counter.ts'
import { temporaryFolder } from '../support/folder.ts'
import { faultsInSight } from '../support/look.ts'
import { readRows } from '../support/readers.ts'
import { typeByHand } from '../support/scanner.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

let counter: Counter
let window: TestWindow
let page: Page
let t = translator('en')
let sales: Awaited<ReturnType<Counter['morningSales']>>

before(async () => {
  // Months count from 0, so this is noon on 9 March 2026. The counter and the page's clock both
  // get it, since dates are compared on screen, in the files and in the database.
  const now = new Date(2026, 2, 9, 12)
  counter = await openCounter(now)
  // With bread at 900 RWF, a return of 2 comes to 1,800 and lies over this limit, while a return
  // of 1 lies under it. The first test uses both sides.
  counter.setRules('refund_approval_threshold = 1000')
  window = await openWindow(counter.shop, { width: 1100, height: 700 })
  page = window.page
  await page.clock.setFixedTime(now)
})
after(async () => {
  await window.close()
  await counter.shop.stop()
})

/**
 * The label is looked up at the moment of the call, so assigning another translator to `t` moves
 * these helpers to the other language.
 */
const button = (key: TextKey) => page.getByRole('button', { name: t(key), exact: true })
const field = (key: TextKey) => page.getByLabel(t(key), { exact: true })
const openTab = (key: TextKey) => page.getByRole('tab', { name: t(key) }).click()
const sees = (text: string) => page.getByText(text).first().waitFor()
/**
 * The match has to be exact: a loose one would find “700 RWF” inside “2,700 RWF” and “0 RWF”
 * inside “20,000 RWF”.
 */
const figure = (key: TextKey, value: string) =>
  page
    .locator('.metric', { hasText: t(key) })
    .getByText(value, { exact: true })
    .first()
    .waitFor()
const looksRight = async () => assert.deepEqual(await faultsInSight(page), [])

async function enter(username: string, screen: TextKey): Promise<void> {
  await page.reload()
  await signIn(page, username)
  await page
    .locator('.sidebar')
    .getByRole('button', { name: t(screen), exact: true })
    .click()
  // A reload throws this replacement away, so it is put back on each entry. It sends the text of
  // the print area to the console, where `reprinted` picks it up instead of a print dialog
  // opening.
  await page.evaluate(() => {
    globalThis.print = () => console.log(document.getElementById('print')?.textContent)
  })
}

/** The number takes the place of the last one. */
async function find(saleNumber: string): Promise<void> {
  // Nothing empties the box first. The check on its value proves that a click is enough for the
  // new number to replace the old one.
  await page.getByRole('searchbox').click()
  await typeByHand(page, saleNumber)
  assert.equal(await page.getByRole('searchbox').inputValue(), saleNumber)
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: saleNumber }).waitFor()
}

/** Types on without a look. */
async function goOn(...texts: string[]): Promise<void> {
  // Focus must have moved by the time Enter has been handled, or the text lands in the wrong
  // field. An empty last text means a final Enter with nothing typed, which is how callers submit:
  // ('To the bank', '') gives Enter, the text, Enter.
  for (const text of texts) {
    await page.keyboard.press('Enter')
    await page.keyboard.type(text)
  }
}

async function reprinted(): Promise<string> {
  // Listening starts before the click, because a message that came earlier would be missed. The
  // next console message of any kind counts as the receipt.
  const printing = page.waitForEvent('console')
  await button('reprintReceipt').click()
  return (await printing).text()
}

const folder = temporaryFolder()

async function saveClosing(): Promise<void> {
  for (const key of ['exportCsv', 'exportExcel', 'exportPdf'] as const) {
    // The file is named after the text key, without an extension, and the tests read it back under
    // that name. A later call writes to the same three paths.
    counter.shop.platform.chooseFile(join(folder, key))
    await button(key).click()
    // A trial click waits until the button can be pressed again but doesn't press it, so the next
    // export starts after this one has finished.
    await button(key).click({ trial: true })
  }
}

/**
 * Keeps the cells that are whole numbers, in reading order. Dates, labels and amounts with
 * separators drop out, which makes the spreadsheet and the CSV comparable.
 */
const amountsIn = (file: string) =>
  readRows(readFileSync(join(folder, file)))
    .flat()
    .map(String)
    .filter((cell) => /^-?\d+$/.test(cell))

test('a salesperson opens her till, takes goods back and counts it', async () => {
  await enter('grace', 'control')
  await field('openingFloat').fill('20000')
  await button('openShift').click()
  await figure('expectedCash', '20,000 RWF')
  // The sales come after the shift was opened, so that their cash belongs to this till.
  sales = await counter.morningSales()
  const warning = page.getByText('Not for returns that you recorded')
  // The heading below the form serves as a marker: if a message pushed the layout down, its box
  // would move.
  const below = () => page.getByRole('heading', { name: t('recentShifts') }).boundingBox()
  const place = await below()
  assert.equal(await warning.count(), 0)
  await field('amount').fill('4000')
  await warning.waitFor()
  assert.deepEqual(await below(), place, 'the warning moves nothing')
  await field('countedCash').fill('28700')
  await goOn('To the bank')
  await sees('First record the typed cash movement, or clear it.')
  assert.ok(await button('closeShift').isDisabled(), 'the movement would be booked as a difference')
  assert.deepEqual(await below(), place, 'nor does what “Close shift” waits for')
  // Back in the amount, Enter leads to the reason and the second Enter books the movement. That
  // frees the closing, which was held up by the unrecorded amount.
  await field('amount').focus()
  await goOn('To the bank', '')
  // 20,000 float and 12,700 taken in cash, less the 4,000 that went to the bank.
  await figure('expectedCash', '28,700 RWF')
  await looksRight()

  await openTab('returnsRefunds')
  await find(sales.inCash.saleNumber)
  const quantity = page.getByLabel('Return quantity: Bread')
  await field('reason').fill('Too many')
  await quantity.fill('9')
  await sees('Refund quantity exceeds the original sale')
  assert.ok(await button('processReturn').isDisabled())
  await quantity.fill('2')
  await sees('1,800 RWF')
  await field('ownerUsername').click()
  await page.keyboard.type('owner')
  await goOn('a guess')
  await button('processReturn').click()
  await sees('Owner approval credentials are invalid')
  await field('ownerPassword').fill(password)
  await looksRight()
  await button('processReturn').click()
  // This is what can still come back, 2 having been returned. The single damaged bread further
  // down brings it to 5.
  await sees('6 pcs')
  await field('ownerPassword').click()
  // A browser keeps an undo history for a field even after a script has emptied it, so the
  // approved password could come back this way.
  for (const keys of ['Control+z', 'Control+z', 'Control+y', 'Control+y']) await page.keyboard.press(keys)
  assert.equal(await field('ownerPassword').inputValue(), '', 'nor does redo bring it back')
  await quantity.fill('1')
  await page.getByLabel('Condition: Bread').selectOption('damaged')
  await field('reason').fill('Mouldy')
  await button('processReturn').click()
  await sees('5 pcs')

  // The reprint call fails with this message until `fail` is called again without one.
  window.fail('control', 'recordReprint', 'The disk is full')
  const printed: string[] = []
  page.on('console', (message) => printed.push(message.text()))
  await button('reprintReceipt').click()
  await sees('The disk is full')
  assert.equal(await page.locator('.toast').count(), 0, 'no earlier success lies over a refusal')
  window.fail('control', 'recordReprint')
  assert.match(await reprinted(), /^Kigali Corner Shop.*COPY \/ REPRINT.*Bread.*ORVANTA$/)
  // One print and one row after two attempts: the refused reprint neither printed nor left a
  // record.
  assert.deepEqual([printed.length, counter.shop.sql('SELECT * FROM receipt_reprints').length], [1, 1])

  await field('ownerPassword').fill(password)
  assert.equal(await button('showPassword').count(), 0)
  // Approval holds for the return as it stood. Changing the quantity, or looking up another sale,
  // empties the password, so the owner has to approve anew.
  await quantity.fill('5')
  assert.equal(await field('ownerPassword').inputValue(), '', 'what the owner approved was less')
  await field('ownerPassword').fill(password)
  await find(sales.onCredit.saleNumber)
  assert.equal(await field('ownerPassword').inputValue(), '', 'what the owner approved was another sale')

  await openTab('cashierShifts')
  // The two returns, 1,800 and 900, were paid out of the till: 28,700 − 2,700 = 26,000. Counting
  // 25,300 then leaves it 700 short.
  await figure('expectedCash', '26,000 RWF')
  await field('countedCash').fill('25300')
  await goOn('Wrong change', '')
  await sees(t('noOpenShift'))
  // The shortage waits for approval, but the salesperson isn't offered the button. The owner
  // presses it in the next test.
  assert.equal(await button('approve').count(), 0)
})

test('the owner approves, voids, and closes and saves only the day that is in sight', async () => {
  const { shop, sell, bread, setRules } = counter
  const mistake = await sell(bread, 4, { customerCredit: true, creditCustomerName: 'Eric', payments: [] })
  setRules("language = 'rw'")
  // From here on the helpers look for Kinyarwanda labels, to match the language just set in the
  // shop. It stays so for the remaining tests.
  t = translator('rw')
  await enter('owner', 'control')
  await looksRight()
  await sees('Wrong change')
  await sees(`${t('cashOut')} 4,000 RWF`)
  await button('approve').click()
  await sees(t('shiftApproved'))

  await openTab('returnsRefunds')
  // It was sold at another till, which gave it a number that was taken here. The customer knows no ending.
  const { saleNumber } = sales.inCash
  shop.sql('UPDATE sales SET sale_number = ? WHERE id = ?', `${saleNumber}-4f9c1a`, mistake.saleId)
  // She has it from a chat, with a mark that nobody sees.
  await page.getByRole('searchbox').fill(`${saleNumber}\u200b`)
  await page.keyboard.press('Enter')
  // The number without its ending fits two sales, so the choice is made by amount and day: 4
  // breads at 900 are 3,600.
  await page.getByRole('button', { name: '3,600 RWF · 09/03/2026' }).click()
  await page.getByRole('heading', { name: `${saleNumber}-4f9c1a` }).waitFor()
  await button('voidSale').click()
  await page.getByRole('dialog').getByLabel(t('reason')).fill('Rung up twice')
  // Enter leads from the reason to the password, and the last Enter confirms the void.
  await goOn(password, '')
  await page.locator('.badge', { hasText: t('voided') }).waitFor()
  assert.equal(await button('voidSale').count(), 0)
  // The copy is marked as voided, and the lookahead makes sure that no amount due is asked for
  // after that mark.
  assert.match(await reprinted(), /COPY \/ REPRINTVoided(?!.*Amount due)/)

  await openTab('lossControl')
  await figure('cashShortages', '700 RWF')
  assert.equal(await page.getByText('Ikosora ry’ububiko ribarwa').count(), 0)
  const found = { productId: bread, type: 'CORRECTION', direction: 1, quantity: 3, reason: 'Found' }
  await shop.asOwner('inventory', 'adjust', found)
  await button('apply').click()
  await sees('Ikosora ry’ububiko ribarwa')
  await looksRight()

  await openTab('dailyClosing')
  await figure('revenue', '21,500 RWF')
  await looksRight()
  const till = page.locator('.panel', { has: page.getByRole('heading', { name: t('cashReconciliation') }) })
  // Read as a sum: 20,000 + 10,200 + 2,500 − 2,700 − 4,000 = 26,000 expected; 25,300 counted gives
  // −700. Money going out carries a true minus sign and a space, the difference a plain hyphen.
  const sum = '20,000 10,200 2,500 − 2,700 − 4,000 26,000 25,300 -700'
  assert.equal((await till.locator('dd').allInnerTexts()).join(' ').replaceAll(' RWF', ''), sum)
  // While the figures can't be loaded, the day may be neither closed nor exported, or the numbers
  // of the day shown before could pass for this one.
  window.fail('control', 'closingPreview', 'The disk is busy')
  await field('date').fill('08/03/2026')
  await sees('The disk is busy')
  for (const key of ['closeBusinessDay', 'exportExcel'] as const) assert.ok(await button(key).isDisabled())
  window.fail('control', 'closingPreview')
  // This is the day after the page's today, and a day that hasn't come can't be closed.
  await field('date').fill('10/03/2026')
  await figure('revenue', '0 RWF')
  assert.ok(await button('closeBusinessDay').isDisabled())
  await field('date').fill('09/03/2026')
  await figure('revenue', '21,500 RWF')
  // The date isn't in the form the field takes. Enter comes twice, since a second one would
  // confirm a dialog that the first had opened.
  await field('date').fill('8/3/26')
  await button('closeBusinessDay').press('Enter')
  await sees('Umunsi/ukwezi/umwaka')
  await page.keyboard.press('Enter')
  // A trial click fails when something lies over the button, so this shows that no dialog is open.
  await button('exportCsv').click({ trial: true })
  assert.deepEqual(shop.sql('SELECT business_date FROM business_day_closings'), [])
  // An empty date stands for today, as the title of the dialog shows.
  await field('date').fill('')
  await button('closeBusinessDay').click()
  await sees(`${t('closeBusinessDay')} · 09/03/2026`)
  assert.equal(await page.getByText('Nta cyagurishijwe').count(), 0)
  await button('cancel').click()
  await field('date').fill('08/03/2026')
  await figure('revenue', '0 RWF')
  await button('closeBusinessDay').click()
  await sees('Nta cyagurishijwe kuri uyu munsi')
  await button('cancel').click()
  await field('date').fill('')
  assert.deepEqual(shop.sql('SELECT business_date FROM business_day_closings'), [])
  // Moves the clock of the page alone. Closing at ten past one in the morning brings a warning
  // that the day has barely begun.
  await page.clock.setFixedTime(new Date(2026, 2, 9, 1, 10))
  await button('closeBusinessDay').click()
  await sees('Uyu munsi ugitangira')
  await button('cancel').click()
  await page.clock.setFixedTime(new Date(2026, 2, 9, 12))
  await button('closeBusinessDay').click()
  await button('confirm').click()
  await sees(t('businessDayAlreadyClosed'))
  assert.deepEqual(shop.sql('SELECT business_date FROM business_day_closings'), [{ business_date: '2026-03-09' }])

  await saveClosing()
  // The third amount is the first less the second: 21,500 − 15,100 = 6,400.
  assert.deepEqual(amountsIn('exportExcel').slice(0, 3), ['21500', '15100', '6400'])
  assert.deepEqual(amountsIn('exportExcel'), amountsIn('exportCsv'))
  assert.match(shop.platform.printed[0] ?? '', /21,500 RWF.*15,100 RWF.*6,400 RWF/)
})

test('a past sale is found, and its copy reads as on its day', async () => {
  const { saleId } = sales.onCredit
  await counter.shop.asOwner('credit', 'recordPayment', { saleId, amount: 3000 })
  counter.shop.sql("UPDATE sales SET credit_note = 'Son pays on Friday' WHERE id = ?", saleId)
  await enter('owner', 'sales')
  await sees(`Eric · ${t('voided')}`)
  await looksRight()
  // A search goes by the days in sight, also those that were not applied. A page is one of the list that is shown.
  await field('from').fill('01/01/2020')
  await field('to').fill('02/01/2020')
  await page.getByRole('searchbox').fill('jea')
  await sees(t('noMatchingRows'))
  await field('to').fill('09/03/2026')
  await page.getByRole('searchbox').fill('jean')
  await sees(`Jean · ${t('outstanding')}: 3,500 RWF`)
  // These days are typed but not applied. Changing the page size must keep the list that was
  // found, so Jean's sale is still there to open.
  await field('to').fill('02/01/2020')
  await page.getByLabel(t('rowsPerPage')).selectOption('50')
  await page.locator('[data-outdated]').waitFor({ state: 'detached' })
  await button('view').click()
  await sees('Son pays on Friday')
  // Closed before the answer, it is on record all the same.
  const recorded = window.hold('control', 'recordReprint')
  const copy = reprinted()
  // The call has to be under way and held back before Escape closes the view. Otherwise this
  // wouldn't show that a late answer still prints.
  await page.locator('[aria-busy]', { hasText: t('reprintReceipt') }).waitFor()
  await page.keyboard.press('Escape')
  recorded()
  // The later payment of 3,000 brought the debt down to 3,500, yet the copy shows the 6,500 owed
  // on the day of sale. The private note stays off it.
  assert.match(await copy, /Amount paid nowRWF 2,500Amount dueRWF 6,500(?!.*Son pays)/)
})

test('a return on a debt says what is really paid back', async () => {
  // 10 breads cost 9,000, so 3,000 stays owed. Returning 4 is worth 3,600: 3,000 clears the debt
  // and 600 is handed back.
  const owing = { customerCredit: true, creditCustomerName: 'Jean', payments: [cash(6000)] }
  const { saleNumber } = await counter.sell(counter.bread, 10, owing)
  await enter('owner', 'control')
  await openTab('returnsRefunds')
  await find(saleNumber)
  await page.getByLabel(`${t('returnQuantity')}: Bread`).fill('4')
  for (const [key, amount] of [
    ['offDebt', '3,000 RWF'],
    ['paidBack', '600 RWF'],
  ] as const)
    await page
      .locator('.facts > div', { hasText: t(key) })
      .getByText(amount)
      .waitFor()
  await sees(`“${t('cashOut')}”`)
  await field('refundMethod').selectOption('momo')
  assert.equal(await page.getByText(`“${t('cashOut')}”`).count(), 0)
  // Only the lookup that follows the return fails. The return itself is booked, so the message
  // about what was paid back must appear beside the error.
  window.fail('control', 'saleLookup', 'The disk is busy')
  await field('reason').fill('Mouldy')
  await button('processReturn').click()
  await sees('The disk is busy')
  await page.locator('.toast', { hasText: `${t('paidBack')}: 600 RWF` }).waitFor()
  window.fail('control', 'saleLookup')
  const next = await counter.sell(counter.bread, 1)
  await find(next.saleNumber)
  assert.equal(await field('refundMethod').inputValue(), 'cash', 'the next customer is not paid back as the last one')
})

test('a till is not called balanced while it is open, nor when cash went past it', async () => {
  const { shop } = counter
  shop.sql("INSERT INTO shifts (user_id, started_at) VALUES (2, '2026-03-08 08:00:00')")
  await enter('owner', 'control')
  const choose = async (date: string) => {
    await openTab('dailyClosing')
    await field('date').fill(date)
  }
  await choose('08/03/2026')
  await sees(`1 ${t('openShiftsBlockClosing')} Zifungwa na grace.`)
  assert.equal(await page.getByText(t('balanced'), { exact: true }).count(), 0)
  await looksRight()
  shop.sql(`UPDATE shifts SET ended_at = '2026-03-08 18:00:00', status = 'closed', expected_cash = 20000,
    counted_cash = 20000, variance = 0 WHERE status = 'open'`)
  // Leaving the tab and coming back loads the day again, as the database was changed behind the
  // page.
  await openTab('lossControl')
  await choose('08/03/2026')
  await sees(t('balanced'))
  // This till was opened the day before and never counted, so it stands in the way of calling 8
  // March balanced too.
  shop.sql("INSERT INTO shifts (user_id, started_at) VALUES (2, '2026-03-07 08:00:00')")
  await openTab('lossControl')
  await choose('08/03/2026')
  await sees('Shift iracyafunguye kuva ku munsi wabanje, itarabaruwe: grace.')
  assert.equal(await page.getByText(t('balanced'), { exact: true }).count(), 0)
  await looksRight()
  await saveClosing()
  assert.match(JSON.stringify(readRows(readFileSync(join(folder, 'exportExcel')))), /itarabaruwe: grace\./)
  shop.sql("DELETE FROM shifts WHERE status = 'open'")
  // Turns a payment of 7,200 into cash that belongs to no shift, half an hour after the till was
  // counted. The count agrees, but this money went past it.
  shop.sql("UPDATE sale_payments SET shift_id = NULL, created_at = '2026-03-08 18:30:00' WHERE id = 1")
  await openTab('lossControl')
  await choose('08/03/2026')
  await sees('grace 7,200 RWF')
  assert.equal(await page.getByText(t('balanced'), { exact: true }).count(), 0)
  await looksRight()
  // Nor on a day on which none was counted.
  await choose('09/03/2026')
  // Counting doesn't wait, so the sections must have finished loading before the absence of a word
  // means anything.
  await page.locator('.closing-sections[aria-busy="false"]').waitFor()
  assert.equal(await page.getByText(t('balanced'), { exact: true }).count(), 0)
})

test('the files of a day hold what another till has sold since the day was opened here', async () => {
  // There is no sign-in here: the page is still on the daily closing, where the previous test left
  // it.
  await field('date').fill('07/03/2026')
  await page.locator('.closing-sections[aria-busy="false"]').waitFor()
  await figure('revenue', '0 RWF')
  counter.shop.at(new Date(2026, 2, 7, 12))
  // Sold after the page had loaded this day with 0 RWF. The date isn't touched again, so the files
  // must fetch their own figures.
  await counter.sell(counter.bread, 20)
  counter.shop.at(new Date(2026, 2, 9, 12))
  await saveClosing()
  // 20 breads at 900 are 18,000; they cost 600 each, 12,000 in all, which leaves 6,000.
  assert.deepEqual(amountsIn('exportExcel').slice(0, 3), ['18000', '12000', '6000'])
  assert.deepEqual(amountsIn('exportExcel'), amountsIn('exportCsv'))
})
