/*
 * Drives one browser window through the life of tenders, from first requirement to closing, and
 * compares what the page shows with what the shop has stored. The tests share one shop, one window
 * and the variables lang, losesAnswerOf and late, so they run in order and what one leaves behind
 * meets the next. Most begin by making tenders directly in the shop, then sign in through enter,
 * which reloads the page, and work by visible labels. Calls made in the shop while the page is
 * open play a second window, whose changes the page hasn't seen yet. The window's own calls pass
 * through a wrapper that can lose or hold back an answer after the shop has done the work.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { Locator } from 'playwright-core'
import { type TextKey, translator } from '../../src/ui/text/index.ts'
import { type TenderText, tenderText } from '../../src/ui/trading/tenders/texts.ts'
import { temporaryFolder } from '../support/folder.ts'
import { fixturePath } from '../support/intake.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { dollars, openTradingShop, service } from '../support/tenders.ts'
import { openWindow } from '../support/window.ts'

const shop = await openTradingShop()
// These two user names are what enter signs in with later. Both accounts live in the one shop, so
// a policy changed for a role in one test still holds in the tests after it.
await shop.staff('salesperson', 'seller')
await shop.staff('housekeeper', 'keeper')
/**
 * Name of the method whose answer is thrown away. A test sets it just before the click and clears
 * it before the retry, or the retry would fail the same way.
 */
let losesAnswerOf: string | undefined
/** A requirement whose answer comes after those of the next ones. */
let late: { readonly description: string; readonly answer: Promise<void> } | undefined
const { page, close, fail } = await openWindow(
  {
    async call(group, method, ...args) {
      // The shop does the work first, and the answer is lost or held back only afterwards. So the
      // page sees an error or a delay although the change is already stored, which is the case a
      // retry must survive.
      const answer = await shop.call(group, method, ...args)
      if (method === losesAnswerOf) throw new Error('The answer was lost')
      // The description is sought anywhere in the arguments, so it must be a word that no other
      // saved line of the test contains. With late unset there is no answer to wait for and the
      // call goes straight through. A late that stays set after its test does no harm, as its
      // promise is already resolved.
      if (method === 'saveLine' && JSON.stringify(args).includes(String(late?.description))) await late?.answer
      return answer
    },
  },
  { width: 1100, height: 700 },
)
// The window is closed before the shop, so that the page has no shop to call that is already
// stopped.
after(async () => {
  await close()
  await shop.stop()
})

/**
 * Set by enter alone and read by l, t and say at each call. A label must therefore be built after
 * enter has run, or it comes out in the language of the test before.
 */
let lang = 'en'
const l = (english: string, kinyarwanda: string) => (lang === 'rw' ? kinyarwanda : english)
const t = (key: TextKey) => translator(lang)(key)
const say = (text: TenderText) => tenderText(text, lang === 'rw')

const main = page.getByRole('main')
const button = (name: string | RegExp, within: Locator = main) => within.getByRole('button', { name, exact: true })
/**
 * Takes an exact label, and only inputs and selects that are visible. A textarea is never matched,
 * and a field in a folded section counts as absent, which some tests use to prove that it is in
 * sight.
 */
const field = (label: string, within: Locator = main) =>
  within.getByLabel(label, { exact: true }).and(page.locator('input, select')).filter({ visible: true })
/**
 * Finds the text as part of a longer one and without regard to case. Text that already stands on
 * the page passes at once, so wait for words or sums that only the step just taken can bring.
 */
const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor()
const visit = (name: string) => button(name, page.getByRole('navigation')).click()

async function enter(username: string, language = 'en'): Promise<void> {
  lang = language
  // The language is written to the database before the reload, so that the page starts with it.
  // The reload also drops what the page held in memory, and some tests enter a second time for
  // just that reason: to see what the shop did meanwhile.
  shop.sql('UPDATE business_settings SET language = ?', language)
  await page.reload()
  await signIn(page, username)
}

async function openTender(title: string): Promise<void> {
  await visit(t('tenders'))
  // The title is matched as part of the row's name, so a tender's title must not occur in another
  // row of the list, or the click finds two rows and fails.
  await main.getByRole('row', { name: title }).click()
  await main.getByRole('heading', { name: title }).waitFor()
}

/**
 * Waits for the heading of the guided step and then looks over the whole page for visible faults,
 * so each step of a test is also a check of its layout. The English heading serves as the message
 * when faults are found.
 */
async function taskIs(english: string, kinyarwanda = english): Promise<void> {
  const task = main.getByRole('region', { name: l('Current task', 'Igikorwa gikurikira') })
  await task.getByRole('heading', { name: l(english, kinyarwanda) }).waitFor()
  assert.deepEqual(await faultsInSight(page), [], english)
}

/**
 * The section must be given in the language that is shown. The menu has to be opened first, since
 * the section's button is reached through it.
 */
async function goTo(section: string): Promise<void> {
  await button(l('Other actions', 'Ibindi bikorwa')).click()
  await button(section).click()
}

async function pick(label: string, product: string): Promise<void> {
  await field(label).fill(product)
  // Enter takes the highlighted entry, so one must be highlighted first. Pressed sooner, it would
  // choose nothing.
  await page.locator('.picker-list .active').waitFor()
  await page.keyboard.press('Enter')
}

async function print(paper: string | RegExp, format = 'pdf'): Promise<void> {
  const path = join(temporaryFolder(), `paper.${format}`)
  // The target path is set before the click that saves. The message must then name this very path
  // and the file must exist, so a message without a file fails, and so does a file saved
  // elsewhere.
  shop.platform.chooseFile(path)
  await field(l('Document format', 'Uburyo bw’inyandiko')).selectOption(format)
  await button(l('Print / Download', 'Sohora')).click()
  await button(paper, main.getByRole('group', { name: l('Available documents', 'Inyandiko zihari') })).click()
  await sees(`${say('Document saved')} · ${path}`)
  assert.ok(existsSync(path))
}

/** Each language takes one of the two forms that receive goods. */
async function receiveForTender(product: string): Promise<void> {
  if (lang === 'en') {
    await visit(t('inventory'))
    await main.getByRole('tab', { name: t('receiveStock') }).click()
    await pick(t('products'), product)
    await field('Tender sourcing (optional)').selectOption({ index: 1 })
    await field('Quantity (pcs)').fill('40')
    await field('Purchase unit cost (RWF)').fill('4200')
    // Nothing here has chosen a supplier, so the value must have come with the choices above. It
    // is then emptied on purpose: the form must refuse a tender purchase without a supplier and
    // accept it once one is chosen again.
    assert.equal(await field(t('supplier')).inputValue(), String(shop.supplierId))
    await field(t('supplier')).selectOption('')
    await button(t('receiveStock')).click()
    await sees('Choose the supplier of this tender purchase.')
    await field(t('supplier')).selectOption(String(shop.supplierId))
    await button(t('receiveStock')).click()
    return sees(t('stockReceived'))
  }
  await visit(t('control'))
  // This form is the other way in: the delivery is a list of lines, so a line is added before the
  // product can be picked. The figures are the same 40 pieces at 4,200, so that both languages
  // reach the same sums later.
  await main.locator('[data-tab="receiving"]').click()
  await button(t('addLine')).click()
  await pick(t('productName'), product)
  await field('Tender iri kwakira ibi bicuruzwa').selectOption({ index: 1 })
  await field(t('quantity')).fill('40')
  await field(`${t('purchaseUnitCost')} · RWF`).fill('4200')
  await button(t('receiveDelivery')).click()
  return sees(t('deliveryRecorded'))
}

for (const language of ['en', 'rw'])
  test(`a tender is guided from its first requirement to its closing (${language})`, async () => {
    // Both languages run in the same shop, so product and title carry the language to stay apart.
    // The stock of 60 against the 100 asked for below leaves 40 to buy, and most sums of this test
    // follow from that.
    const product = { name: `Ream ${language}`, costPrice: 4000, sellingPrice: 6000, openingStock: 60 }
    await shop.asOwner('products', 'create', product)
    const title = `Stationery ${language}`
    await enter('owner', language)
    await visit(t('tenders'))
    await button(l('New tender', 'Isoko rishya')).click()
    const dialog = page.getByRole('dialog')
    await field(l('Title', 'Umutwe w’isoko'), dialog).fill(title)
    await field(l('Procuring entity', 'Urwego rutanga isoko'), dialog).fill('Huye District')
    await field(l('Tax profile', 'Uburyo bw’umusoro'), dialog).selectOption('VAT · 18.00%')
    // The stray commas and spaces must not become documents of their own. Ticking Tax clearance
    // alone completes the checklist below, which an empty entry would prevent.
    await field(l('Submission checklist', 'Urutonde rw’ibyangombwa'), dialog).fill(', Tax clearance , ')
    const currency = field(l('Quotation currency', 'Ifaranga rya devis'), dialog)
    // Dollars need an exchange rate and none is typed, so the dialog must refuse and stay open.
    // Back in francs, the same entries are accepted.
    await currency.selectOption('USD')
    await button(l('Create tender', 'Kora isoko'), dialog).click()
    await sees(say('Enter a valid exchange rate'))
    await currency.selectOption('RWF')
    await button(l('Create tender', 'Kora isoko'), dialog).click()

    await taskIs('Add requirements', 'Ongeraho ibikenewe')
    await pick(say('Product'), product.name)
    // The next field takes the quantity: in a description it would stand unnoticed, and one ream be offered.
    await page.keyboard.press('Tab')
    await page.keyboard.type('100')
    await field(`${say('Quoted unit price (')}RWF)`).fill('5500')
    await button(say('Save requirement')).click()
    await taskIs('Complete documents', 'Uzuza inyandiko')
    await main.getByRole('checkbox', { name: 'Tax clearance' }).click()
    await taskIs('Review & submit', 'Suzuma devis n’itangwa ryayo')
    await sees(l('Too high', 'Irenze iy’ukuri'))

    await goTo(l('Sourcing', 'Gushaka ibikenewe'))
    // The form proposes what the stock can't cover: 100 asked for less 60 in stock is 40.
    assert.equal(await field(say('Quantity')).inputValue(), '40')
    await field(say('Supplier')).selectOption(String(shop.supplierId))
    await field(say('Unit cost')).fill('4200')
    await field(`${say('Logistics (')}RWF)`).fill('10000')
    await button(say('Record supplier option')).click()
    // 40 reams at 4,200 are 168,000, and the logistics of 10,000 make 178,000.
    await sees('178,000 RWF')
    await button(l('Return to current task', 'Subira ku gikorwa gikurikira')).click()
    // The offer without tax is 100 × 5,500 = 550,000. Its cost is 60 × 4,000 = 240,000 from stock
    // and 178,000 for the purchase, together 418,000, which leaves a margin of 132,000.
    await sees('132,000 RWF')
    for (const format of ['csv', 'xlsx', 'docx', 'doc', 'pdf']) await print(l('Quotation / Devis', 'Devis'), format)
    await print('Proforma invoice')
    await button(l('Mark submitted', 'Andika ko ryatanzwe')).click()
    await taskIs('Record result', 'Andika ibyavuye mu isuzuma')
    await page.mouse.move(0, 0)
    await button(l('Mark as won', 'Andika ko ryatsindiwe')).click()
    await taskIs('Record delivery', 'Andika itangwa')

    await receiveForTender(product.name)
    // Receiving the goods has led away from the tenders, so the tender is opened again. All 100
    // reams are on hand now, and the delivery can be recorded in one go.
    await openTender(title)
    await button(say('Record delivery')).click()
    await taskIs('Confirm delivery', 'Emeza ibyatanzwe')
    await button(say('Accept')).click()
    await taskIs('Create invoice', 'Kora fagitire')
    // An emptied amount must be refused, not taken as the sum proposed before. The full sum is
    // 550,000 and 18% tax, 649,000.
    await field(say('Gross amount')).fill('')
    await button(say('Create invoice')).click()
    await sees(say('Enter a valid amount'))
    await field(say('Gross amount')).fill('649000')
    await button(say('Create invoice')).click()
    await taskIs('Record payment', 'Andika ubwishyu')
    await field(say('Amount')).fill('49000')
    // The second click must not pay again. Once the first payment is recorded the field is empty,
    // as the refused Enter below shows. Had 49,000 counted twice, the 600,000 typed next would be
    // more than the 551,000 left.
    await button(say('Record payment')).dblclick({ delay: 200 })
    await sees(l('Partly paid', 'Byishyuwe igice'))
    await field(say('Amount')).press('Enter')
    await sees(l('Fill this in.', 'Uzuza hano.'))
    // The comma between the thousands is accepted as typed, and 49,000 + 600,000 settle the
    // 649,000 exactly.
    await field(say('Amount')).fill('600,000')
    await button(say('Record payment')).click()
    await taskIs('Review & close', 'Suzuma maze usoze')
    await button(l('Close tender', 'Soza isoko')).click()
    await taskIs('Completed record', 'Isoko ryarangiye')

    const [{ id: tenderId }] = shop.sql('SELECT id FROM tenders WHERE title = ?', title)
    // The result is read from the shop and not from the page. All 649,000 are collected, and the
    // actual margin of 130,000 is what 550,000 leave after 100 reams at 4,200. The estimate before
    // was 132,000.
    const { financials, collections, requirements } = await shop.change('get', { tenderId })
    assert.deepEqual(
      [financials?.collectedBase, financials?.actualMarginBase, requirements[0]?.status],
      [649_000, 130_000, 'received'],
    )
    // The names of these papers go on after the words given, so a pattern is used that fits only
    // the beginning, in either language. With a pattern the button's exact matching has no effect.
    for (const paper of [/^(Invoice|Fagitire) /, /^(Delivery note|Inyandiko y’itangwa) /]) await print(paper)
    await print(`${l('Payment receipt', 'Resi y’ubwishyu')} #${collections[0]?.id}`)
    await print(l('Customer statement', 'Inyandiko ya konti y’umukiriya'))
    await print(l('Tender summary', 'Incamake y’isoko'))
  })

test('a dispatch whose answer is lost leaves once; what is lost stays out and what comes back is stock', async () => {
  await shop.won([{ quantity: 10 }], { title: 'Exam paper' })
  // Reads the stock anew at each call. The tests before this one trade in products of their own,
  // so the count here moves only with this test's goods.
  const stock = () => shop.sql('SELECT stock_quantity AS stock FROM products WHERE id = ?', shop.paper)[0].stock
  await enter('keeper')
  await openTender('Exam paper')
  await field('Quantity').fill('4')
  losesAnswerOf = 'dispatch'
  await button('Record delivery').click()
  await sees('The answer was lost')
  losesAnswerOf = undefined
  // While it isn't known whether the dispatch arrived, the quantity is locked, so that the retry
  // can only repeat the same delivery of four.
  assert.equal(await field('Quantity').isDisabled(), true)
  await button('Retry delivery').click()
  await taskIs('Confirm delivery')
  // 60 less the 4 dispatched. If the retry had counted as a second dispatch, 52 would be left.
  assert.equal(stock(), 56)

  await goTo('Deliveries & returns')
  assert.equal(await field('Quantity').inputValue(), '')
  await main.getByText('Report loss in transit').click()
  await field('Dispatched goods').selectOption({ index: 1 })
  await field('Lost quantity').fill('1')
  await field('Reason').fill('Rain')
  // All four would count as accepted, for good. A hurried Enter goes back.
  await button('Accept').click()
  await sees('Something typed in this tender isn’t saved.')
  await page.keyboard.press('Enter')
  // Going back has kept the quantity and the reason typed above, so only the reference is still
  // wanting before the loss can be recorded.
  await field('Incident reference').fill('INC-1')
  await button('Record loss').click()
  await sees('1 lost · INC-1 · Rain')
  await button('Return to current task').click()
  await main.getByLabel('All that isn’t recorded as lost is back and inspected usable').check()
  await button('Record usable return').click()
  await taskIs('Record delivery')
  // Of the four dispatched one is lost, so three come back: 56 + 3 = 59. The lost one must not
  // return to stock.
  assert.equal(stock(), 59)
  // The tender still owes all ten: three of the four came back and the lost one never arrived.
  // That is why the quantity offered below is 10 and not 9 or 6.
  await button('Back to tenders').click()
  await openTender('Exam paper')
  // Opened anew, the tender offers what is left.
  await main.locator('input[value="10"]').waitFor()
})

test('a delivery is rejected and a tender ends unbilled, or billed in part, only after a question', async () => {
  const { id: wonId } = await shop.dispatchAll(await shop.won([service], { title: 'Workshop' }))
  const { id: sentId } = await shop.dispatchAll(await shop.won([service], { title: 'Retreat' }))
  const { id: partId, deliveries } = await shop.dispatchAll(await shop.won([service], { title: 'Audit' }))
  // The three dispatched tenders differ in what follows: Audit is accepted, billed for only a part
  // and paid, while Workshop and Retreat stay dispatched. Each state brings its own advice in the
  // question asked before the end.
  await shop.change('deliveryStatus', { deliveryId: deliveries[0]?.id, status: 'accepted' })
  const { invoices } = await shop.change('invoice', { tenderId: partId, grossMinor: 3000 })
  await shop.change('collection', { invoiceId: invoices[0]?.id, amountMinor: 3000 })
  const { id: bidId } = await shop.draft([service], { title: 'Seminar' })
  await shop.change('setStatus', { tenderId: bidId, status: 'submitted' })
  const question = page.getByRole('alertdialog')
  await enter('owner')
  const ends = 'Summary / result'
  // The order of the rows matters for Workshop: its delivery is rejected first, and only then is
  // it closed, with advice that speaks of the rejected work. The other tenders appear once each.
  for (const [title, tenderId, section, step, advice, outcome] of [
    ['Workshop', wonId, 'Deliveries & returns', 'Reject without restocking', 'If the work will', 'Delivery rejected'],
    ['Workshop', wonId, ends, 'Close tender', 'If it was accepted after all, invoice it', 'Tender moved to Closed'],
    ['Audit', partId, ends, 'Close tender', 'Less is billed than was delivered', 'Tender moved to Closed'],
    ['Retreat', sentId, ends, 'Cancel tender', 'First invoice what was delivered', 'Tender moved to Cancelled'],
    ['Seminar', bidId, ends, 'Mark as lost', 'Seminar', 'Tender moved to Lost'],
  ] as const) {
    const before = await shop.change('get', { tenderId })
    await openTender(title)
    await goTo(section)
    await button(step).click()
    await question.getByText(advice).waitFor()
    // A hurried Enter goes back.
    await page.keyboard.press('Enter')
    await button(step).click()
    // The step has been asked for twice and confirmed not once, so the stored tender must be just
    // what it was. The question is open again at this point, and the click below, inside it, is
    // the one that counts.
    assert.deepEqual(await shop.change('get', { tenderId }), before, step)
    await button(step, question).click()
    await sees(outcome)
    await button('Back to tenders').click()
  }
})

test('staff see no cost, margin or supplier price in any section', async () => {
  const { lines } = await shop.draft([{ quantity: 100, fulfilmentMode: 'buy_for_tender' }], { title: 'Forms' })
  // 100 pieces at 4,321 are 432,100, a sum that comes up nowhere else and so gives away the
  // supplier's price wherever it is shown.
  await shop.change('supplierQuote', { lineId: lines[0]?.id, supplierId: shop.supplierId, unitCostMinor: 4321 })
  for (const username of ['owner', 'seller', 'keeper']) {
    await enter(username)
    await openTender('Forms')
    let seen = ''
    for (const section of [
      'Summary / result',
      'Requirements',
      'Deliveries & returns',
      'Invoices & payments',
      'Sourcing',
    ]) {
      await goTo(section)
      // Gathers the rendered text of the sections into one string. Values inside input fields are
      // not part of innerText, so this checks what is written on the page and not what stands in
      // its forms.
      seen += await main.innerText()
    }
    // The supplier's name may be seen by everyone. Finding it proves that the sourcing section was
    // really read, so that the missing prices mean something.
    assert.match(seen, /Lake Paper/)
    // Works both ways: the owner must see at least one of these words or sums, and the others none
    // of them.
    assert.equal(/432,100|Expected (cost|margin)|Base cost|Original quote/.test(seen), username === 'owner', username)
    assert.equal(await main.getByRole('alert').count(), 0)
  }
})

test('an offer is revised, a won line amended, and dollars are credited and refunded in francs', async () => {
  const { id: tenderId } = await shop.draft([{ ...service, quotedUnitPriceMinor: 9000 }], {
    title: 'Course',
    ...dollars,
  })
  await shop.change('setStatus', { tenderId, status: 'submitted' })
  await enter('owner')
  await openTender('Course')
  await goTo('Summary / result')
  await field('Revision reason').fill('New scope')
  await button('Create draft revision').click()
  await taskIs('Review & submit')
  // The revision is a draft again, so it is submitted before it is won. Both happen in the shop
  // behind the page, which still shows the draft. That is what makes the first save below fail as
  // out of date.
  for (const status of ['submitted', 'won']) await shop.change('setStatus', { tenderId, status })

  // A new line keeps the costs of the last, so they stay in sight.
  await button('Edit').click()
  await field('Expected service cost (RWF)').fill('500')
  await button('New line').click()
  await main.getByRole('form', { name: 'Add requirement' }).waitFor()
  // The field helper finds only what is visible, so a count of one means that the cost section
  // stayed open for the new line. The price isn't carried over and starts at 0.
  assert.equal(await field('Expected service cost (RWF)').count(), 1)
  assert.equal(await field('Quoted unit price (USD)').inputValue(), '0')

  await button('Edit').click()
  await field('Quoted unit price (USD)').fill('100.00')
  // A refused figure holds up the form, and comes into sight when its section is folded away.
  await field('Expected service cost (RWF)').fill('500 F')
  await main.getByText('Supply plan & optional costs').click()
  await button('Save requirement').click()
  await sees('Enter a number.')
  await field('Expected service cost (RWF)').fill('500')
  await button('Save requirement').click()
  await sees('Tender changed; reload')
  // Trying again brings in the tender as it now is, a won contract. Only then does the form ask
  // for a reason, and without one the next save is refused.
  await button('Try again').click()
  await field('Reason for awarded contract amendment').waitFor()
  await button('Save requirement').click()
  await sees('Explain the awarded contract amendment before saving')
  await field('Reason for awarded contract amendment').fill('Agreed by letter')
  await button('Save requirement').click()
  // The new price of 100.00 with 18% tax.
  await sees('118.00 USD')

  // A price that was given up holds up no delivery.
  await button('Edit').click()
  await field('Quoted unit price (USD)').fill('90')
  await goTo('Deliveries & returns')
  await button('Record delivery').click()
  await button('Accept').click()
  await sees('Delivery accepted')
  await goTo('Invoices & payments')
  await button('Create invoice').click()
  // Paid exactly, at the invoice's own rate, it is settled.
  const payment = main.getByRole('form', { name: 'Record collection' })
  await field('Currency', payment).selectOption('USD')
  await field('Amount', payment).fill('118')
  await button('Record payment').click()
  const correction = main.getByRole('form', { name: 'Credit note or refund' })
  // The order matters, as the refund arises from the credit note. The invoice of 118 USD is paid,
  // so a credit of 59 USD makes that half due back, 76,700 francs at 1,300 a dollar. Paid back in
  // francs, nothing is left to settle.
  for (const [kind, amount, outcome] of [
    ['credit', '59', 'Refund due: 76,700 RWF'],
    ['refund', '76700', 'Next: Review & close'],
  ] as const) {
    await field('Invoice', correction).selectOption({ index: 1 })
    // Entered as a second credit note, the money paid back would make more of it due.
    assert.equal(await field('Action', correction).inputValue(), kind)
    await field('Amount', correction).fill(amount)
    await field('Reason', correction).fill('Half the days')
    await field('Credit note / bank refund reference').fill(`REF-${kind}`)
    await button('Record correction').click()
    await sees(outcome)
  }

  for (const name of ['Finance', 'Dashboard']) {
    await visit(name)
    // No test before this one refunds anything, so the sum of the period is exactly this refund. A
    // new test with a refund belongs after it.
    await main.locator('.metric', { hasText: 'Refunds paid in period' }).getByText('76,700 RWF').waitFor()
  }
  await sees('Won contracts')
  // Makes the list of tenders fail with this message. The page must then keep the last list and
  // say so. The call without a message further down lifts the failure again, which the later tests
  // need in order to open a tender.
  fail('tenders', 'list', 'Busy')
  await button('Refresh').click()
  await sees('Busy · Showing the previous local snapshot.')
  fail('tenders', 'list')
})

test('a corrected requirement is planned anew, a plan that is typed after it stays, and a price that isn’t saved is asked about', async () => {
  const { id: tenderId } = await shop.draft([{ quantity: 3 }], { title: 'Registers' })
  await enter('owner')
  await openTender('Registers')
  await goTo('Requirements')
  // Edits the line, applies one correction, saves, and returns the plan the shop has stored, as
  // quantity from stock and quantity to buy. The correction is passed as a function because it
  // must run between Edit and the save. The empty form for a new requirement is the sign that the
  // save has ended.
  const planAfter = async (correct: () => Promise<unknown>) => {
    await button('Edit').click()
    await correct()
    await button('Save requirement').click()
    await main.getByRole('form', { name: 'Add requirement' }).waitFor()
    const [line] = (await shop.change('get', { tenderId })).lines
    return [line?.expectedStockQty, line?.expectedPurchaseQty]
  }
  // A changed quantity or way of supply replaces the old plan: 30 wholly from stock, then 30
  // wholly to buy.
  assert.deepEqual(await planAfter(() => field('Quantity').fill('30')), [30, 0])
  assert.deepEqual(await planAfter(() => field('Fulfilment').selectOption('buy_for_tender')), [0, 30])
  const typed = async () => {
    await field('Quantity').fill('20')
    await field('What we already have').fill('5')
  }
  // Here the plan is typed after the quantity, so it stays: 5 on hand leave 15 of 20 to buy. The
  // unit changed next has no bearing on the plan and must not reset it.
  assert.deepEqual(await planAfter(typed), [5, 15])
  assert.deepEqual(await planAfter(() => field('Unit').fill('box')), [5, 15])

  // Another window has changed its price meanwhile.
  await button('Edit').click()
  await field('Quantity').fill('25')
  const [line] = (await shop.change('get', { tenderId })).lines
  // The shop saves the line with another price while the page holds an unsaved quantity of 25.
  // After the refused save the form must take over the new price and still keep that quantity.
  await shop.change('saveLine', { ...line, tenderId, lineId: line?.id, quotedUnitPriceMinor: 6100 })
  await button('Save requirement').click()
  await sees('Tender changed; reload')
  await button('Try again').click()
  await main.locator('input[value="6100"]').waitFor()
  await button('Save requirement').click()
  // Proves that both changes survived: 25 × 6,100 = 152,500, and with 18% tax 179,950.
  await sees('179,950 RWF')

  await button('Edit').click()
  await field('Quoted unit price (RWF)').fill('6500')
  // Leaving for another part of the program must not make the page forget the typed price. It is
  // still asked about when the tender is to be submitted.
  await visit('Inventory')
  await visit('Tenders')
  await button('Return to current task').click()
  await button('Mark submitted').click()
  await sees('Something typed in this tender isn’t saved.')
  await button('Continue', page.getByRole('alertdialog')).click()
  await taskIs('Record result')
})

test('a reserved line shrinks once it is released, and a closed tender can be billed for the rest', async () => {
  const { id: tenderId } = await shop.won([{ quantity: 50 }], { title: 'Notebooks' })
  await enter('owner')
  await openTender('Notebooks')
  await goTo('Requirements')
  await button('Edit').click()
  await field('Quantity').fill('40')
  await field('Reason for awarded contract amendment').fill('Fewer pupils')
  await button('Save requirement').click()
  await sees('Release this reservation before changing')
  await goTo('Summary / result')
  // The line can't shrink while its 50 pieces are reserved. The typed correction must outlast the
  // way to the summary and back, as it is saved below without being typed again.
  await button('Release reservations').click()
  await field('Reason', page.getByRole('alertdialog')).fill('Fewer pupils')
  // With a reason typed, Enter confirms this question and doesn't go back.
  await page.keyboard.press('Enter')
  await sees('Reservations released')
  await goTo('Requirements')
  await button('Save requirement').click()
  await sees('40 pcs')

  const { deliveries } = await shop.dispatchAll(await shop.change('get', { tenderId }))
  await shop.change('deliveryStatus', { deliveryId: deliveries[0]?.id, status: 'accepted' })
  const { invoices } = await shop.change('invoice', { tenderId, grossMinor: 64_900 })
  await shop.change('collection', { invoiceId: invoices[0]?.id, amountMinor: 64_900, paymentMethod: 'bank' })
  await shop.change('setStatus', { tenderId, status: 'closed' })
  // The delivery, the invoice, its payment and the closing were all done in the shop, so the page
  // is loaded anew to show them.
  await enter('owner')
  await openTender('Notebooks')
  await goTo('Invoices & payments')
  // 40 pieces at 5,500 with 18% tax are 259,600. Less the 64,900 already billed, 194,700 remain,
  // and this is what the form proposes although the tender is closed.
  assert.equal(await field('Gross amount').inputValue(), '194700')
  await field('Gross amount').fill('100000')
  await button('Create invoice').click()
  await sees('100,000 RWF')
  await field('Gross amount').fill('94700')
  await button('Create invoice').click()
  await sees('94,700 RWF')
  // 100,000 + 94,700 use up the rest, so there is nothing left to bill and the button is gone.
  assert.equal(await button('Create invoice').count(), 0)

  // With two unpaid invoices, the next payment must say for which one it is.
  const payment = page.getByRole('form', { name: 'Record collection' })
  for (const [amount, invoice, rest] of [
    ['700', 1, '94,000 RWF'],
    ['300', 2, '99,700 RWF'],
  ] as const) {
    await field('Amount', payment).fill(amount)
    await field('Reference', payment).fill(`Bank ${invoice}`)
    await field('Invoice', payment).selectOption({ index: invoice })
    await button('Record payment').click()
    // Each remainder shows which invoice was paid: 94,700 − 700 = 94,000 for the first choice and
    // 100,000 − 300 = 99,700 for the second.
    await sees(rest)
    // The choice is cleared after each payment, so that the next one can't fall on the same
    // invoice by habit.
    assert.equal(await field('Invoice', payment).inputValue(), '')
  }
})

test('requirements and papers that are typed without waiting are all saved, and a begun one waits', async () => {
  await shop.draft([], { title: 'Furniture' })
  const { id: tenderId } = await shop.draft([service], { title: 'Curtains' })
  await enter('owner')
  await openTender('Furniture')
  await goTo('Requirements')
  const begun = main.getByLabel('Description', { exact: true }).filter({ visible: true })
  // Enters a requirement as a hurried typist would, with a second Enter straight after the first
  // and no wait for the answer. The rows are counted later to show that nothing was entered twice.
  const type = async (description: string, fulfilment: string) => {
    await field('Fulfilment').selectOption(fulfilment)
    await begun.fill(description)
    await field('Unit').press('Enter')
    await page.keyboard.press('Enter')
  }
  // Once it has its name, nothing calls it missing any more: it would be entered twice.
  await field('Quantity').fill('5')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await sees('Not recorded: 5 pcs')
  await type('Tables', 'buy_for_tender')
  await main.getByRole('row', { name: 'Tables' }).waitFor()
  assert.equal(await main.getByText('Not recorded').count(), 0)

  const { promise: answer, resolve } = Promise.withResolvers<void>()
  // Set before the line is typed, or its answer would slip through. The shop stores the chairs at
  // once, but the page doesn't learn of it until resolve is called.
  late = { description: 'Chairs', answer }
  await type('Chairs', 'buy_for_tender')
  await type('Stools', 'from_stock')
  await type('Desks', 'buy_for_tender')
  await begun.fill('Shel')
  // Of the lines typed in a row, only the stools are refused, as goods from stock need a product.
  // The notice must name them, since the form already holds the text of another line.
  await sees('Not recorded: Stools · 1 pcs. Choose an inventory product')
  const line = (name: string) => main.getByRole('row', { name })
  // The desks must appear while the answer for the chairs is still held back, so one slow line
  // doesn't stop the others.
  await line('Desks').waitFor()
  resolve()
  // Commands wait for it.
  await button('Edit').first().click({ trial: true })
  assert.deepEqual([await line('Chairs').count(), await line('Desks').count()], [1, 1])

  await visit('Inventory')
  await visit('Tenders')
  const waits = async (text: string) => assert.equal(await begun.inputValue(), text)
  // The begun text is kept for each tender by itself. It survives a visit to the inventory,
  // doesn't turn up in Curtains, and is there again when Furniture is opened.
  await waits('Shel')
  for (const [title, text] of [
    ['Curtains', ''],
    ['Furniture', 'Shel'],
  ] as const) {
    await button('Back to tenders').click()
    await openTender(title)
    await goTo('Requirements')
    await waits(text)
  }

  await button('Documents & history').click()
  for (const paper of ['Licence', 'Bank letter']) {
    await field('Document').fill(paper)
    await field('Document').press('Enter')
  }
  for (const paper of ['Licence', 'Bank letter']) await line(paper).waitFor()

  // Won in another window, a tender is a contract: one more line would change it unseen.
  await button('Back to tenders').click()
  await openTender('Curtains')
  await goTo('Requirements')
  for (const status of ['submitted', 'won']) await shop.change('setStatus', { tenderId, status })
  await type('Rails', 'buy_for_tender')
  await sees('Not recorded: Rails · 1 pcs. Tender changed; reload')
  // Curtains had one line when it was drafted and must still have one. The refused line is
  // reported by name and not quietly added to the contract.
  assert.equal((await shop.change('get', { tenderId })).lines.length, 1)
})

test('whoever types the next requirement before the last one is saved is not led on to the tender’s submission', async () => {
  await shop.draft([], { title: 'Lessons' })
  await enter('owner')
  await openTender('Lessons')
  const description = main.getByLabel('Description', { exact: true }).filter({ visible: true })
  const type = async (text: string) => {
    await field('Fulfilment').selectOption('service_non_stock')
    await description.fill(text)
    await field('Quoted unit price (RWF)').fill('300000')
    await page.keyboard.press('Enter')
  }
  const { promise: answer, resolve } = Promise.withResolvers<void>()
  late = { description: 'Training', answer }
  await type('Training')
  // The list is opened before the answer for the first line arrives. That marks the next
  // requirement as begun, so when the guide moves on, the form must stay where it is with the list
  // still open.
  await field('Fulfilment').click()
  resolve()
  await taskIs('Review & submit')
  await page.getByRole('option', { name: 'Service / non-stock' }).filter({ visible: true }).click()
  await page.keyboard.press('Tab')
  await page.keyboard.type('2')
  // The key strokes went to whatever had the focus. Had the arriving answer redrawn the form or
  // moved the focus, the 2 would not have landed in the quantity.
  assert.equal(await field('Quantity').inputValue(), '2')
  await type('Setup')
  await main.getByRole('row', { name: 'Setup' }).waitFor()
  await button('Return to current task').click()
  await button('Mark submitted').waitFor()
})

test('the next delivery and the next supplier option say what they are for, and an emptied price is needed', async () => {
  const { id: tenderId } = await shop.won([{ quantity: 20 }, { quantity: 7 }], { title: 'Two lines' })
  await shop.asOwner('suppliers', 'create', { name: 'Ohio Mill', preferredCurrency: 'USD' })
  await enter('owner')
  await openTender('Two lines')
  await goTo('Deliveries & returns')
  await field('Quantity').fill('6')
  await button('Record delivery').click()
  await sees('Delivery dispatched')
  // The first delivery went to the requirement that the form proposed. For the next one nothing is
  // chosen, so a quantity alone must be refused and not counted for the line used before.
  await field('Quantity').fill('4')
  await button('Record delivery').click()
  await sees('Choose a requirement to deliver')
  await field('Requirement').selectOption({ index: 2 })
  await button('Record delivery').click()
  // The option of a closed list doesn't count as visible, so the wait is only for its presence. 7
  // less the 4 delivered are 3.
  await main.locator('option', { hasText: 'remaining 3' }).waitFor({ state: 'attached' })
  const { lines } = await shop.change('get', { tenderId })
  assert.deepEqual(
    lines.map(({ deliveredQuantity }) => deliveredQuantity),
    [6, 4],
  )

  await goTo('Sourcing')
  await field('Requirement').selectOption({ index: 1 })
  await field('Supplier').selectOption(String(shop.supplierId))
  // The cents come before the currency that has them.
  await field('Unit cost').fill('4.20')
  for (const [currency, isRight] of Object.entries({ USD: true, RWF: false })) {
    await field('Currency').selectOption(currency)
    assert.equal(await field('Unit cost').evaluate((cost: HTMLInputElement) => cost.validity.valid), isRight, currency)
  }
  await field('Currency').selectOption('USD')
  // Could mean one or one thousand, depending on how the dot is read, so the form asks for a
  // spelling that leaves no doubt.
  await field('FX rate').fill('1.000')
  await field('FX rate').press('Enter')
  await sees('Write 1000 or 1.0000.')
  await field('FX rate').fill('1000')
  await field('Logistics (RWF)').fill('50000')
  await button('Record supplier option').click()
  await sees('Supplier option recorded')
  // After saving, the requirement and its logistics are cleared, as they belong to that one
  // purchase. The supplier stays for the next option.
  assert.deepEqual(
    await Promise.all(['Requirement', 'Supplier', 'Logistics (RWF)'].map((label) => field(label).inputValue())),
    ['', String(shop.supplierId), '0'],
  )
  await field('Unit cost').press('Enter')
  await sees('Fill this in.')
  // A currency goes with the supplier that brought it: the next one's francs would count as dollars.
  for (const [label, choice, currency] of [
    ['Supplier', 'Lake Paper', 'USD'],
    ['Currency', 'RWF', 'RWF'],
    ['Supplier', 'Ohio Mill · USD', 'USD'],
    ['Supplier', 'Lake Paper', 'RWF'],
  ] as const) {
    await field(label).selectOption(choice)
    // Traces when the currency changes by itself. Dollars chosen by hand stay when Lake Paper is
    // picked. Ohio Mill brings its dollars along, and going back to Lake Paper takes them away
    // again, so francs return.
    assert.equal(await field('Currency').inputValue(), currency, choice)
  }
})

test('goods for which a tender waits are typed into their delivery by keyboard', async () => {
  await shop.won([{ quantity: 7, fulfilmentMode: 'buy_for_tender' }], { title: 'Reams' })
  await enter('owner')
  await visit('Control')
  await page.getByRole('tab', { name: 'Supplier deliveries' }).press('Enter')
  await button('Add line').click()
  await page.keyboard.type('Paper')
  await page.keyboard.press('Enter')
  // The field appears once the product is picked, and the Tab keys may only follow then. They must
  // lead to the quantity and then to the unit cost, so a change in the order of the fields shows
  // up here.
  await field('Tender sourcing requirement').waitFor()
  for (const figure of ['7', '4200']) {
    await page.keyboard.press('Tab')
    await page.keyboard.type(figure)
  }
  await button('Receive delivery').click()
  // 7 pieces at 4,200.
  await sees('29,400 RWF')
  assert.equal(shop.sql('SELECT quantity FROM stock_receipt_items ORDER BY id DESC')[0]?.quantity, 7)
})

test('what another window has billed is not billed again from the old picture', async () => {
  const { id: tenderId } = await shop.won([{ quantity: 10 }], { title: 'Envelopes' })
  await enter('owner', 'rw')
  await openTender('Envelopes')
  await goTo('Fagitire & ubwishyu')
  // 10 pieces at 5,500 are 55,000, with 18% tax 64,900. The shop then bills 60,000 behind the
  // page, so the sum still proposed is too high by that much.
  assert.equal(await field(say('Gross amount')).inputValue(), '64900')
  await shop.change('invoice', { tenderId, grossMinor: 60_000 })
  await button(say('Create invoice')).click()
  await sees('Iri soko ryakorewe fagitire hagati aho.')
  await button('Ongera ugerageze').click()
  // After trying again the form proposes only what is left, 64,900 − 60,000 = 4,900.
  await main.locator('input[value="4900"]').waitFor()
  await button(say('Create invoice')).click()
  await sees('4,900 RWF')
  // The form may propose it, and an invoice can't be taken back.
  await field(say('Gross amount')).fill('0')
  await button(say('Create invoice')).click()
  await sees('Andika amafaranga yemewe')
  // One invoice was made in the shop and one in the page. The stale sum and the zero have left
  // nothing behind.
  assert.equal((await shop.change('get', { tenderId })).invoices.length, 2)

  // Dollars that it switches on have their cents in this one, too.
  const projector = { quantity: 1, fulfilmentMode: 'buy_for_tender', quotedUnitPriceMinor: 49_980 }
  await shop.won([projector], { title: 'Projector', ...dollars })
  const enable = (enabledCurrencies: object[]) =>
    shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies })
  // Dollars are switched off before the page is loaded and on again only after the cost is typed,
  // so the page learns of them while its form is already open.
  await enable([])
  await enter('owner')
  await openTender('Projector')
  await goTo('Sourcing')
  await field('Supplier').selectOption(String(shop.supplierId))
  await field('Unit cost').fill('4.20')
  await enable([{ code: 'USD' }])
  await button('Record supplier option').click()
  await sees('4.20 USD')
  await goTo('Invoices & payments')
  await button('Create invoice').click()
  // The price is given in cents: 49,980 with 18% tax are 58,976.4, rounded to 589.76 dollars.
  await sees('589.76 USD')
})

test('a tax profile saved in a tender is offered for the next one, and an inactive one is not', async () => {
  await shop.change('saveTaxProfile', { name: 'Old levy', ratePercent: 3, isActive: false })
  await shop.draft([], { title: 'Toner' })
  await enter('owner')
  await openTender('Toner')
  await goTo('Tax settings')
  await field('Name').fill('Reduced')
  await button('Save tax profile').click()
  await sees('Enter the applicable tax rate.')
  await field('Rate (%)').fill('7.5')
  await field('Use as default for new tenders').check()
  await button('Save tax profile').click()
  await sees('Tax profile saved')
  await button('Back to tenders').click()
  await button('New tender').click()
  const dialog = page.getByRole('dialog')
  const profiles = field('Tax profile', dialog)
  // The saved profile is chosen without a click because it was made the default, and the typed 7.5
  // is shown with two decimals.
  assert.equal(await profiles.locator(':checked').textContent(), 'Reduced · 7.50%')
  assert.doesNotMatch(await profiles.innerText(), /Old levy/)

  // An exemption is one buyer's, as is the link to him. The next tender has neither, but keeps a chosen VAT.
  await shop.change('saveTaxProfile', { name: 'Exempt', ratePercent: 0 })
  await shop.asOwner('customers', 'create', { name: 'Ministry' })
  // The profile and the customer were made in the shop, so the page is loaded anew before the
  // dialog can offer them.
  await enter('owner')
  await visit('Tenders')
  for (const [profile, next] of [
    ['Exempt · 0.00%', 'Reduced · 7.50%'],
    ['VAT · 18.00%', 'VAT · 18.00%'],
  ] as const) {
    await button('New tender').click()
    await field('Title', dialog).fill(`For ${profile}`)
    await field('Customer / entity', dialog).selectOption('Ministry')
    await profiles.selectOption(profile)
    await button('Create tender', dialog).click()
    await taskIs('Add requirements')
    await button('Back to tenders').click()
    await button('New tender').click()
    assert.equal(await field('Customer / entity', dialog).inputValue(), '')
    // After the exemption the dialog falls back to the default profile, while a chosen VAT is
    // carried over to the next tender. The customer is cleared in both cases.
    assert.equal(await profiles.locator(':checked').textContent(), next)
    await button('Cancel', dialog).click()
  }
})

test('a scan becomes the lines of a tender, once, and its original is given back', async () => {
  const { id: tenderId } = await shop.draft([], { title: 'Scanned list', mandatoryDocuments: ['Tax clearance'] })
  // Whoever may not price imports a list without its prices.
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  const salesperson = { ...policy.salesperson, price: false }
  // The save names the revision it is based on. The changed policy stays in the shared shop, so a
  // test added below would meet a seller who may not price.
  await shop.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, salesperson })
  await enter('seller')
  await openTender('Scanned list')
  await button('Upload document / enter requirements').click()
  await main.getByLabel('Choose original document').setInputFiles(fixturePath('scan.jpg'))
  await field('Source table / sheet').selectOption('Detected table — verify against complete source')
  await field('Quantity row 3').fill('9')
  // The tender's revision rises while its rows are under review.
  await button('Documents & history').click()
  await main.getByRole('checkbox', { name: 'Tax clearance' }).click()
  await sees('Document marked complete')
  await button('Current task').click()
  await main.getByLabel('I reviewed the descriptions').check()
  losesAnswerOf = 'importRequirements'
  await button('Import reviewed requirements').click()
  await sees('The answer was lost')
  losesAnswerOf = undefined
  await button('Import reviewed requirements').click()
  await sees('Requirements and original saved locally')
  const { lines } = await shop.change('get', { tenderId })
  // The import was sent twice but its five lines are there once. The third has the corrected
  // quantity of 9, and the price is 0 because this seller may not set one.
  assert.deepEqual([lines.length, lines[2]?.quantity, lines[2]?.quotedUnitPriceMinor], [5, 9, 0])

  // Corrected and imported again, the list would double them.
  await goTo('Requirements')
  await button('Upload document / enter requirements').click()
  await button('Enter manually / paste table').click()
  await main.getByLabel('Paste a table').fill('Product,Unit,Quantity\nEraser,pcs,5\n TONER  cartridge,pcs,8')
  await button('Build editable preview').click()
  await main.getByLabel('I reviewed the descriptions').check()
  await button('Import reviewed requirements').click()
  // Two rows are pasted and one of them is found to be in the tender already, so the page asks
  // before it doubles the line. Cancelling must import neither row, not even the new one.
  await sees('Already in this tender: 1 / 2.')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  assert.equal((await shop.change('get', { tenderId })).lines.length, 5)
  await button('Cancel').click()

  const path = join(temporaryFolder(), 'copy.jpg')
  shop.platform.chooseFile(path)
  await button('Documents & history').click()
  await button('Save original copy').click()
  // The next command waits until this one has ended.
  await button('Back to tenders').click()
  // The copy must match the uploaded file byte for byte.
  assert.deepEqual(readFileSync(path), readFileSync(fixturePath('scan.jpg')))
})
