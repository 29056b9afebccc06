/*
 * Takes a salesperson and the owner through the life of quotations: typed, pasted or uploaded
 * lines become a draft, which is presented, accepted and converted to a sale, or cancelled. Most
 * steps go through the keyboard, and the result is then read back from the shop, so screen and
 * stored amounts are compared. The tests share one firm and one page; some go on with the user and
 * the form that the test before them left, while others begin with enter, which reloads and signs
 * in. Held or failing calls stage the moments when answers come late or not at all.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { faultsInSight } from '../support/look.ts'
import { amountsOf, openQuotingFirm } from '../support/quotations.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

// One day in one firm: each test goes on where the last one ended.
const { shop, asOwner, product, paper, tenPaper, draft, accepted, move, assignTax } = await openQuotingFirm()
const window = await openWindow(shop, { width: 1100, height: 700 })
after(() => window.close())
const { page } = window

const button = (name: string) => page.getByRole('button', { name, exact: true })
// By keyboard: a toast may lie over the button.
const press = async (name: string) => {
  // A key press doesn't wait for a button to be enabled, so the locator itself matches an enabled
  // one only; otherwise the Enter could be lost on a disabled button.
  await button(name).and(page.locator(':enabled')).press('Enter')
}
const field = (label: string) => page.getByLabel(label, { exact: true })
/**
 * The same words may stand in a toast and on the page, and waiting on two matches would throw; the
 * first is enough.
 */
const sees = (text: string) => page.getByText(text).first().waitFor()
const sound = async () => assert.deepEqual(await faultsInSight(page), [])
const saved = (quotationId: number) => asOwner('get', { quotationId })

async function enter(username: string): Promise<void> {
  // Drops the form that the last test left open, together with what was unsaved in it, and ends at
  // the sign-in.
  await page.reload()
  await signIn(page, username)
  await page.locator('.sidebar').getByRole('button', { name: 'Quotations' }).click()
}

test('a salesperson makes a draft of the customer’s own list, types on while it is saved, and gets the list back', async () => {
  await enter('grace')
  await sees('No quotations yet')
  await press('New quotation')
  await button('No customer yet').and(page.locator(':focus')).waitFor()
  await press('Create customer')
  await field('Customer name *').fill('UMUCYO SCHOOL LTD')
  // Enter in the name leads on to the phone field instead of submitting the form, as the focus
  // awaited next shows.
  await page.keyboard.press('Enter')
  await field('Phone (optional)').and(page.locator(':focus')).waitFor()
  await press('Create draft')
  // A customer who is typed but not yet created would be missing from the draft, so saving is
  // refused.
  await sees('Create the customer or select No customer yet before saving')
  await press('Create and select customer')
  // The typed name differs from the stored "Umucyo School" in its capitals and "LTD", yet the
  // known customer is offered. The payload below carries the stored name.
  await press('Use existing customer')

  // Paper comes without a price and in "pieces", so the catalogue has to supply both price and
  // unit; Toner brings its own price.
  const list = Buffer.from('Description,Unit,Quantity,Unit price\nPaper,pieces,10,\nToner,pcs,2,40000\n')
  await press('Upload / paste quote lines')
  await page.locator('input[type=file]').setInputFiles({ name: 'request.csv', mimeType: 'text/csv', buffer: list })
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Continue to product matching')
  assert.equal(await field('10 pieces → 10 pcs').isChecked(), true)
  assert.equal(await button('Create draft').isDisabled(), true)
  await sound()
  await press('Add reviewed lines to draft')
  await sound()
  // Keeps back the answer to "create" until answer() is called, so the quantity can be changed
  // while the draft is being saved.
  const answer = window.hold('quotations', 'create')
  await press('Create draft')
  await field('Qty').last().fill('3')
  answer()
  await sees('Saved as it was when you pressed.')
  // The store holds the 2 that was on screen at the press; the 3 typed meanwhile stays in the form
  // and goes along with the next save.
  assert.equal((await saved(1)).payload.lines[1].quantity, 2)
  await press('Save draft')
  await sees('Draft quotation updated')
  const { revision, payload, originalDocuments } = await saved(1)
  // Paper is 10 × 5,000 and Toner 3 × 40,000, together 170,000. The tax of 18% adds 30,600, which
  // makes 200,600.
  assert.deepEqual(
    [revision, originalDocuments.length, payload.customer_name, amountsOf(payload)],
    [3, 1, 'Umucyo School', [170_000, 30_600, 200_600]],
  )

  const copy = join(shop.folder, 'copy.csv')
  shop.platform.chooseFile(copy)
  await press('Download original')
  await sees('Original downloaded')
  assert.deepEqual(readFileSync(copy), list)
  await sound()
})

test('a quotation that holds something unsaved is closed only after a question', async () => {
  const question = page.getByRole('alertdialog', { name: 'Close without saving?' })
  const close = page.locator('.line-form').getByRole('button', { name: 'Close' })
  await press('New quotation')
  // Nothing has been entered yet, so the form closes without a question and "New quotation" can be
  // pressed again at once.
  await close.press('Enter')
  await press('New quotation')
  await press('Upload / paste quote lines')
  const list = {
    name: 'list.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from('Description,Unit,Quantity\nChalk,box,10\n'),
  }
  await page.locator('input[type=file]').setInputFiles(list)
  await page.getByLabel('I reviewed the descriptions').waitFor()
  // An uploaded list counts as unsaved even before it is reviewed, and "Back" must leave it as it
  // was, for the next steps go on with it.
  await close.press('Enter')
  await question.getByRole('button', { name: 'Back' }).click()
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Continue to product matching')
  await press('Add reviewed lines to draft')
  await close.press('Enter')
  await question.getByRole('button', { name: 'Close' }).click()
  await button('New quotation').waitFor()
})

test('pasted terms stay whole, and are refused until they fit', async () => {
  await press('Edit draft')
  const account = 'Our account: 00040-012345678'
  // 80 lines of 21 characters, breaks included, make 1,680; the 28 of the account bring it to
  // 1,708. Cutting the text to fit would lose the account number at its end.
  const terms = `${'Delivery in 14 days.\n'.repeat(80)}${account}`
  await field('Notes').fill(terms)
  await sees('1,708 characters. At most 1,200 fit.')
  await press('Save draft')
  // The refused save puts the cursor into the field that is to blame.
  await page.locator('textarea:focus').waitFor()
  assert.equal(await field('Notes').inputValue(), terms)
  // The last 1,200 characters begin with "very in 14 days.", so trimStart takes nothing off and a
  // text of exactly the limit is saved.
  const fitting = terms.slice(-1200).trimStart()
  await field('Notes').fill(fitting)
  await press('Save draft')
  await button('Edit draft').waitFor()
  assert.equal((await saved(1)).payload.notes, fitting)
})

test('she takes the tax off, prints and presents it, but may not accept it', async () => {
  await press('Edit draft')
  await field('Customer currency').selectOption('USD')
  await press('Save draft')
  // Choosing dollars leaves something to fill in, and the draft isn't saved until that is done or
  // francs are chosen again.
  await sees('Fill this in.')
  await field('Customer currency').selectOption('RWF')
  await field('Tax profile').selectOption({ label: 'No tax' })
  await press('Save draft')
  await button('Edit draft').waitFor()
  // The same lines without tax: the net sum stays 170,000 and is now the total as well.
  assert.deepEqual(amountsOf((await saved(1)).payload), [170_000, 0, 170_000])
  await press('Download quotation')
  await press('PDF (.pdf)')
  await sees('Quotation downloaded (PDF)')
  assert.match(shop.platform.printed.at(-1) ?? '', /Total<\/span><b>RWF 170,000/)
  await press('Presented')
  await sees('Owner approval required')
  // Presenting is open to her, but the next step waits for the owner, who takes it in the test
  // that follows.
  assert.equal(await button('Accepted').isDisabled(), true)
})

test('a new quotation never overwrites the draft that stands chosen, and the owner sells only catalogue goods', async () => {
  // Becomes quotation 2 and stands chosen when the form for a new one is opened.
  await asOwner('create', { lines: [{ description: 'Desk', unit: 'pcs', quantity: 1, unitPrice: 9 }] })
  // Needed for the settlement on credit below.
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await enter('owner')
  await press('New quotation')
  await press('Select existing')
  await field('Existing customer').selectOption({ label: 'Umucyo School · 0788123456' })
  await field('Choose product').fill('Pap')
  await page.keyboard.press('Enter')
  await field('Valid until').fill('31/01/2024')
  await press('Create draft')
  await sees('Quotation created')
  // Revision 1 means that the desk was left alone. Had the new form saved into the chosen draft,
  // its revision would have gone up.
  assert.equal((await saved(2)).revision, 1)
  await press('Presented')
  await sees('This offer ended on 31/01/2024.')
  await press('Accepted')
  // An accepted quotation becomes a sale only once the way of settlement is chosen.
  assert.equal(await button('Convert accepted quote to sale').isDisabled(), true)
  await field('Settlement').selectOption('credit')
  await sound()
  await press('Convert accepted quote to sale')
  await sees('created from Q-')
  // The offer has expired, and its debt is not overdue from the start.
  const debts = shop.sql("SELECT total, credit_customer_name, credit_due_date > '2024-01-31' FROM sales")
  // One Paper at 5,000 with 18% tax gives 5,900, and the 1 says that the debt falls due after the
  // day on which the offer ended.
  assert.deepEqual(debts.map(Object.values), [[5900, 'Umucyo School', 1]])

  // Back to the first quotation, whose Toner is not a product of the catalogue: it can be accepted
  // but offers no conversion.
  await page.getByRole('button', { name: /-000001/ }).press('Enter')
  await press('Accepted')
  await sees('This Devis contains non-catalog goods/services')
  assert.equal(await button('Convert accepted quote to sale').count(), 0)
})

test('lines are typed by the keys alone, also with an Enter too many, and a double click adds one', async () => {
  // Words with a capital first letter are pressed as keys, such as "Tab"; the rest is typed as
  // text. Product names must therefore be given in small letters here.
  const type = async (...keys: string[]) => {
    for (const key of keys) await (/^[A-Z]/.test(key) ? page.keyboard.press(key) : page.keyboard.type(key))
  }
  await enter('owner')
  await press('New quotation')
  await field('Choose product').focus()
  // Enter picks the product and leads to the quantity; three Tabs then reach the button that adds
  // the next line.
  await type('paper', 'Enter', '3', 'Tab', 'Tab', 'Tab', 'Enter')
  await type('paper', 'Enter', '2', 'Tab', 'Tab', 'Tab', 'Enter')
  // Nothing is left to type: the new line is taken out again.
  await type('Tab', 'Tab', 'Tab', 'Tab', 'Enter')
  // So is one whose description got the second Enter.
  await type('Tab', 'Tab', 'Enter', 'Enter', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter')
  // By a slow hand: the key repeats.
  await button('+ Other goods').focus()
  await page.keyboard.down('Enter')
  // Pressing a key that is already down counts as a repeat. It must neither add a second line nor
  // put a break into the new description.
  await page.keyboard.press('Enter')
  assert.equal(await field('Description').inputValue(), '')
  await type('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter')
  await button('+ Other goods').dblclick()
  await type('office chair')
  await field('Qty').last().focus()
  await type('4', 'Enter', '9000')
  await press('Create draft')
  await sees('Quotation created')
  const [{ id }] = shop.sql('SELECT max(id) AS id FROM quotations_v24')
  const lines: { product_name: string; quantity: number }[] = (await saved(id)).payload.lines
  // Three lines, though more were opened: the empty ones were taken out, and the double click
  // added one.
  assert.deepEqual(
    lines.map(({ product_name, quantity }) => [product_name, quantity]),
    [
      ['Paper', 3],
      ['Paper', 2],
      ['office chair', 4],
    ],
  )
})

test('a long draft turns to the line that is added, and small pages hide no line when it gets shorter', async () => {
  await asOwner('create', { lines: Array(26).fill({ description: 'Desk', unit: 'pcs', quantity: 1, unitPrice: 9 }) })
  await enter('owner')
  await press('Edit draft')
  await page.locator('.line-form .pagination select').selectOption('10')
  await press('+ Service')
  // The added line is the 27th, so at 10 a page the list has to turn to its third page.
  await sees('21–27')
  // A double click takes out one line, not two: 27 less this one and the next leaves the 25
  // awaited below.
  await button('Remove').first().dblclick()
  await button('Remove').last().press('Enter')
  await sees('21–25')
})

test('a quotation is cancelled only after a question, and shows its gross amounts in a small window', async () => {
  const { id } = await asOwner('create', {
    lines: [{ description: 'Desk', unit: 'pcs', quantity: 9, unitPrice: 95_000 }],
  })
  const question = page.getByRole('alertdialog')
  await enter('owner')
  await press('Cancelled')
  await question.getByRole('button', { name: 'Back' }).click()
  assert.equal((await saved(id)).status, 'draft')
  await press('Cancelled')
  await question.getByRole('button', { name: 'Cancelled' }).click()
  await sees('Quotation moved to Cancelled')
  const lines = page.locator('.register-record .table-scroll')
  // Equal widths mean that the table doesn't scroll sideways, even with the six-digit amounts of 9
  // × 95,000 in it.
  assert.equal(await lines.evaluate((table) => table.scrollWidth - table.clientWidth), 0)
})

test('a quotation that is chosen while another one’s answer is on its way stays chosen', async () => {
  const { id, quoteNumber: large } = await draft()
  await move(id, 'presented')
  const { quoteNumber: small } = await accepted({ lines: [{ productId: paper, quantity: 1 }] })
  const { id: openId, quoteNumber: open } = await draft()
  await enter('owner')
  // Starts a command on one quotation, chooses another while the answer is held back, and then
  // lets the answer in. The late answer must not pull the choice back to the first.
  const pressLate = async (operation: string, quotation: string, command: string, next: string) => {
    const answer = window.hold('quotations', operation)
    await page.getByRole('button', { name: quotation }).press('Enter')
    await press(command)
    await page.getByRole('button', { name: next }).press('Enter')
    answer()
  }
  await pressLate('get', open, 'Edit draft', large)
  await pressLate('transition', large, 'Accepted', small)
  await field('Settlement').selectOption('cash')
  await press('Convert accepted quote to sale')
  // Settlement and conversion act on the chosen quotation, so its number in the message proves
  // which one that was.
  await sees(`created from ${small}`)

  // The first one of another page is in sight without a press.
  await move(openId, 'presented')
  // With the accepted one after them, 26 newer quotations push the presented one to the second
  // page.
  for (let drafts = 0; drafts < 25; drafts++) await draft()
  const { quoteNumber: first } = await accepted()
  await enter('owner')
  await press('Next')
  await page.getByRole('button', { name: open }).press('Enter')
  const answer = window.hold('quotations', 'transition')
  await press('Accepted')
  await press('Previous')
  // Turning the page chooses its first quotation by itself, and the late answer has to respect
  // that choice like a pressed one.
  await page.getByRole('region', { name: first }).waitFor()
  answer()
  await field('Settlement').selectOption('cash')
  await press('Convert accepted quote to sale')
  await sees(`created from ${first}`)
})

test('a draft that another window has saved is read anew when it opens, and replaced only after a question', async () => {
  const line = (description: string) => ({ description, unit: 'pcs', quantity: 1, unitPrice: 9000 })
  const { id: quotationId } = await asOwner('create', { lines: [line('Desk')] })
  await enter('owner')
  await button('Edit draft').waitFor()
  // The window already shows this draft with one line, so the Chair can appear in the form only if
  // "Edit draft" reads it again.
  await asOwner('updateDraft', { quotationId, lines: [line('Desk'), line('Chair')] })
  await press('Edit draft')
  await page.locator('textarea', { hasText: 'Chair' }).waitFor()
  await field('Notes').fill('Paid within 30 days')
  const dollars = { customerCurrency: 'USD', exchangeRate: 1000 }
  await asOwner('updateDraft', { quotationId, ...dollars, lines: [line('Desk'), line('Toner'), line('Paper')] })
  const question = page.getByRole('alertdialog')
  await press('Save draft')
  const news = 'New there: Toner (1 pcs, 9,000 RWF) Paper (1 pcs, 9,000 RWF) Total: USD 31.86'
  // The Desk is on both sides and isn't named. There, 3 × 9,000 with 18% tax is 31,860 francs, or
  // 31.86 dollars at 1,000; here, 2 × 9,000 gives 21,240 francs.
  await question.getByText(`${news} No longer there: Chair (1 pcs, 9,000 RWF) Total: RWF 21,240`).waitFor()
  await sound()
  await question.getByRole('button', { name: 'Back' }).click()
  // Going back writes nothing: the other window's three lines are still stored. Replacing then
  // leaves the two of this form.
  assert.equal((await saved(quotationId)).payload.lines.length, 3)
  await press('Save draft')
  await question.getByRole('button', { name: 'Replace it' }).click()
  await sees('Draft quotation updated')
  const { payload } = await saved(quotationId)
  assert.deepEqual([payload.notes, payload.lines.length], ['Paid within 30 days', 2])
})

const newest = () => saved(shop.sql('SELECT max(id) AS id FROM quotations_v24')[0].id)

async function paste(lines: string[]): Promise<void> {
  await press('Upload / paste quote lines')
  await press('Enter manually / paste table')
  await field('Paste a table or source text').fill(
    ['Product\tUnit\tQuantity required\tUnit price in RWF', ...lines].join('\n'),
  )
  await press('Build editable preview')
  await page.getByLabel('I reviewed the descriptions').check()
  await press('Continue to product matching')
}

test('a list’s crates are quoted in bottles, a word that may mean anything waits, and no price is quoted that isn’t whole', async () => {
  const units = [
    ['Fanta', 'bottle', 500, 'crate', 24],
    ['Cinnamon', 'g', 2, 'kg', 1000],
  ] as const
  for (const [name, unit, sellingPrice, displayUnit, factorToBase] of units) {
    const productId = await product(name, { costPrice: 1, sellingPrice, unit })
    await shop.asOwner('products', 'saveUnitConversion', { productId, displayUnit, factorToBase })
  }
  await enter('owner')
  await press('New quotation')
  await paste(['Fanta\tCrates\t10\t12000', 'Cinnamon\tkg\t5\t1400', 'Paper\tCartons\t3\t'])
  // 12,000 for a crate of 24 is 500 a bottle, but 1,400 for 1,000 g would be 1.4 a gram, which
  // can't be quoted.
  await sees('these prices are no whole amounts')
  await sound()
  assert.equal(await button('Add reviewed lines to draft').isDisabled(), true)
  await press('No price')
  await press('Add reviewed lines to draft')
  // The header is row 1, so the Paper stands in row 4. "Cartons" has no known conversion and must
  // be confirmed by hand, whereas the crates were matched beforehand.
  await sees('Row 4: confirm the requested unit')
  assert.equal(await field('10 Crates → 240 bottle').isChecked(), true)
  await field('3 Cartons → 3 pcs').check()
  await press('Add reviewed lines to draft')
  await press('Create draft')
  await sees('Quotation created')
  const { lines } = (await newest()).payload
  // Quantities are stored in the product's own unit: 10 × 24 bottles and 5 × 1,000 g. The two
  // lines without a price take the catalogue's, 2 and 5,000.
  assert.deepEqual(
    lines.map((line: Record<string, unknown>) => [line.quantity, line.unit, line.quoted_unit_price_base_minor]),
    [
      [240, 'bottle', 500],
      [5000, 'g', 2],
      [3, 'pcs', 5000],
    ],
  )
})

test('a pasted list names the products that stay at the catalogue’s price, or marks every price that wants a reason', async () => {
  const products = ['Ink', 'Ruler']
  for (const name of products) await product(name, { costPrice: 100, sellingPrice: 3500 })
  const list = products.map((name) => `${name}\tpcs\t2\t3000`)
  // count() doesn't wait, so the first mark has to be in sight before they are counted.
  const marked = async () => {
    await sees('Fill this in.')
    return page.getByText('Fill this in.').count()
  }

  await enter('grace')
  await press('New quotation')
  await paste([...list, 'Desk\tpcs\t1\tN/A', 'Lamp\tpcs\t1\t0'])
  // A salesperson's draft keeps the catalogue's 3,500 for Ink and Ruler, and the message names the
  // rows where the list said 3,000.
  await sees('so the draft gets the catalogue’s: source rows 2, 3.')
  await sees('3,000 → 3,500')
  await sound()
  await press('Add reviewed lines to draft')
  await press('Create draft')
  // Desk and Lamp are in no catalogue, and neither "N/A" nor 0 is taken as a price.
  assert.equal(await marked(), 2)
  await sound()
  for (const place of [2, 3]) await field('Unit price (RWF)').nth(place).fill('500')
  await press('Create draft')
  await sees('Quotation created')
  // Four pieces at 3,500 make 14,000, and the Desk and the Lamp add 500 each.
  assert.equal(amountsOf((await newest()).payload)[0], 15_000)

  await enter('owner')
  await press('New quotation')
  await paste(list)
  // In dollars, no price of the list can be quoted.
  await field('Customer currency').selectOption('USD')
  for (const _ of list) await button('No price').first().press('Enter')
  await press('Add reviewed lines to draft')

  await enter('owner')
  await press('New quotation')
  await paste(list)
  await press('Add reviewed lines to draft')
  await press('Create draft')
  // The owner may keep the list's 3,000, but each of the two prices that differ from the catalogue
  // wants a reason.
  assert.equal(await marked(), 2)
  for (const place of [0, 1]) await field('Override reason').nth(place).fill('Agreed')
  await press('Create draft')
  await sees('Quotation created')
  // Four pieces at the list's 3,000, not at the catalogue's 3,500.
  assert.equal(amountsOf((await newest()).payload)[0], 12_000)
})

test('a salesperson sees which price of an old draft is no longer the catalogue’s, and saves today’s', async () => {
  const lines = [{ productId: await product('Box', { costPrice: 1, sellingPrice: 900 }), quantity: 1 }, tenPaper]
  const { id } = await asOwner('create', { lines })
  shop.sql('UPDATE products SET selling_price = 6500 WHERE id = ?', paper)
  await enter('grace')
  await press('Edit draft')
  await sees('In the catalogue: 6,500')
  // Just the Paper has a new price; the Box still costs 900 and must not be marked.
  assert.equal(await page.getByText('In the catalogue').count(), 1)
  await sound()
  await field('Unit price (RWF)').last().fill('6500')
  await press('Save draft')
  await sees('Draft quotation updated')
  // 900 for the Box and 10 × 6,500 for the Paper make 65,900; 18% tax adds 11,862.
  assert.deepEqual(amountsOf((await saved(id)).payload), [65_900, 11_862, 77_762])
})

test('no tax is asked for where groups decide it, and a service that was accepted leads to the tender module', async () => {
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  await shop.asOwner('tenderPolicy', 'save', { ...policy, enabled: false, expectedRevision: policy.revision })
  await assignTax()
  await accepted({ lines: [{ kind: 'service', description: 'Cleaning', unit: 'month', quantity: 1, unitPrice: 9000 }] })
  await enter('owner')
  await sees('switch it on in Settings → Tender & Institutional Trading.')
  // A form that guesses would hide the tax from a business that must choose it.
  window.fail('taxPolicy', 'previewCart', 'The disk is slow')
  await press('New quotation')
  await sees('The disk is slow')
  assert.equal(await button('Create draft').count(), 0)
  window.fail('taxPolicy', 'previewCart')
  await press('New quotation')
  // Waits for the open form, since the count of 0 below would also hold while nothing is shown
  // yet.
  await button('Create draft').waitFor()
  assert.equal(await field('Tax profile').count(), 0)
})

test('another device’s quotation can only be looked at, however little it says', async () => {
  // The "{}" leaves out everything a quotation usually says, and the record has to open
  // regardless.
  shop.sql("INSERT INTO v2_quotation_snapshots VALUES ('p', 'b', 1, 'peer', 'draft', 'Q-PEER', '{}', 'e', '2999')")
  await enter('owner')
  await sees('Corvanet view only.')
  assert.equal(await page.locator('.register-record button').count(), 0)
})
