/*
 * Brings lists of goods from files, scans and pasted text into a quotation, through the panel
 * where rows are read, corrected and confirmed. Each test opens a shop and a window of its own and
 * closes them whatever happens. The first test follows the rows through the import and into the
 * quotation, and tries what may replace them, what must ask first and what must leave them alone.
 * The second follows one price from the choice of its column to the finished draft.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { zipStore } from '../../src/shared/format/zip.ts'
import { openShop } from '../support/business.ts'
import { fixturePath } from '../support/intake.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('a scan is read, corrected and confirmed before its rows are handed over', async () => {
  const shop = await openShop({ setup: { businessSubcategory: 'Quotations' } })
  const { page, close } = await openWindow(shop, { width: 1100, height: 700 })
  const panel = page.getByRole('group', { name: 'Import quotation requirements' })
  const button = (name: string) => panel.getByRole('button', { name })
  // Locators are looked up again at each use, so these stay valid when the panel is closed and
  // opened later.
  const handOver = button('Continue to product matching')
  const reviewed = panel.getByRole('checkbox')
  const open = () => page.getByRole('button', { name: 'Upload / paste quote lines' }).click()
  const question = page.getByRole('alertdialog', { name: 'Discard what you typed into the rows?' })
  const answer = (name: string) => question.getByRole('button', { name }).click()
  const pasted = panel.getByLabel('Paste a table')
  // Presses the upload button first, because the panel may be showing the text or the rows. Takes
  // a path as well as a file made in memory, as the parameter has the type of Playwright's own
  // method.
  const choose = async (file: Parameters<typeof panel.setInputFiles>[0]) => {
    await button('Upload document').click()
    await panel.getByLabel('Choose original document').setInputFiles(file)
  }
  try {
    await signIn(page, 'owner')
    await page.getByRole('navigation').getByRole('button', { name: 'Quotations' }).click()
    await page.getByRole('button', { name: 'New quotation' }).first().click()
    await open()

    const letter = {
      '[Content_Types].xml': '<Types/>',
      'word/document.xml': '<w:document/>',
      'word/_rels/document.xml.rels':
        '<all><Relationship TargetMode="External" Target="mailto:buyer@example.rw"/></all>',
    }
    // A document with hardly any content and a link to the outside, packed here so that no fixture
    // is needed. It comes without a MIME type and holds no table, so the panel advises copying the
    // table instead.
    const packed = zipStore(Object.entries(letter).map(([name, data]) => ({ name, data })))
    await choose({ name: 'letter.docx', mimeType: '', buffer: Buffer.from(packed) })
    await panel.getByRole('alert').getByText('copy the table, and paste it below').waitFor()

    // A file that gives no rows stays attached, and its text opens for correction.
    const bare = { name: 'list.csv', mimeType: 'text/csv', buffer: Buffer.from('Paper,20') }
    // One line without headings, from which no columns can be told.
    await choose(bare)
    await panel.getByRole('alert').getByText('Use recognizable Description and Quantity').waitFor()
    assert.equal(await pasted.inputValue(), 'Paper,20')
    await panel.getByText('Original ready to save: list.csv').waitFor()
    // Corrected, it is still the file's, and gives way to the next one.
    await pasted.fill('Item,Quantity\nPaper,20')
    await button('Build editable preview').click()
    await choose({ name: 'new.csv', mimeType: 'text/csv', buffer: Buffer.from('Item,Unit,Quantity\nPaper,ream,30') })
    // The file before it had no unit, so waiting for "ream" in the field proves that the rows are
    // those of the new file.
    await panel.getByLabel('Unit row 1').and(panel.locator('[value="ream"]')).waitFor()
    // A list that is pasted over it doesn't.
    await choose(bare)
    // Waits until the file has been read and its text is shown. Filled in sooner, the pasted list
    // could be overwritten by it.
    await panel
      .getByLabel('Paste a table')
      .and(panel.getByText('Paper,20', { exact: true }))
      .waitFor()
    await pasted.fill('Paper,ream,20\n'.repeat(25))
    await button('Build editable preview').click()
    await button('Add blank requirement').click()
    // The 25 pasted rows and the blank one make 26, which takes a second page. The three fields to
    // correct are those of the blank row.
    await panel.getByText('Page 2 / 2').waitFor()
    await panel.getByText('3 fields need correction').waitFor()
    await reviewed.check()
    // Ticking the box isn't enough: rows with fields to correct hold the list back.
    assert.equal(await handOver.isDisabled(), true)

    // Beside typed rows a file is only kept, until it is chosen once more. A refused one changes nothing.
    const list = { name: 'other.csv', mimeType: 'text/csv', buffer: Buffer.from('Item,Unit,Quantity\nPens,box,5') }
    await choose(list)
    await panel.getByText('Original ready to save: other.csv').waitFor()
    await panel.getByText('Your rows were kept.').waitFor()
    // The refused file must replace neither the attached original nor the 26 rows.
    await choose({ name: 'list.exe', mimeType: '', buffer: Buffer.from('MZ') })
    await panel.getByRole('alert').getByText('not supported').waitFor()
    await panel.getByText('Original ready to save: other.csv').waitFor()
    await panel.getByText('26 requirements to review').first().waitFor()
    await choose(list)
    // Choosing the same file a second time is taken as consent, and its single row replaces the
    // 26.
    await panel.getByText('1 requirements to review').first().waitFor()
    assert.equal(await panel.getByText('Your rows were kept.').count(), 0)

    // What was read from another file gives way, though it was corrected.
    await panel.getByLabel('Quantity row 1').fill('6')
    // The 6 typed just before belongs to rows that came from a file, so the scan replaces them
    // without a question.
    await choose(fixturePath('scan.jpg'))
    await panel.getByLabel('Source table / sheet').selectOption('Detected table — verify against complete source')
    await panel.getByText('OCR result requires review').waitFor()
    await reviewed.check()
    // What is typed after a press takes the old figure's place.
    await panel.getByLabel('Quantity row 3').click()
    await page.keyboard.type('7')
    // A change after the confirmation takes it back and closes the way on, so that what is handed
    // over has been reviewed as it stands.
    assert.deepEqual([await reviewed.isChecked(), await handOver.isDisabled()], [false, true])
    await panel.getByLabel('Quantity row 5').fill('12.5')
    // Whatever else would read the list anew, or end it, asks before that is lost.
    await panel.getByLabel('Source table / sheet').selectOption({ index: 0 })
    await answer('Back')
    await button('Enter manually / paste table').click()
    // Kept for comparison: after all the questions are answered with "Back", the text must be the
    // same, without the x.
    const text = await pasted.inputValue()
    await pasted.press('x')
    await answer('Back')
    for (const name of ['Build editable preview', 'Stage original', 'Cancel']) {
      await button(name).click()
      await answer('Back')
    }
    assert.equal(await pasted.inputValue(), text)
    // The page's button leads from the text back to the rows, where the 7 has survived.
    await open()
    assert.equal(await panel.getByLabel('Quantity row 3').inputValue(), '7')
    await reviewed.check()
    assert.deepEqual(await faultsInSight(page), [])
    await handOver.click()

    await page.getByText('5 requirements from scan.jpg').waitFor()
    const toner = page.getByRole('row', { name: 'Toner cartridge' }).getByRole('textbox')
    // The third row of the scan is the toner, so the corrected 7 has arrived in the quotation and
    // not the figure that was read.
    assert.equal(await toner.inputValue(), '7')
    await toner.click()
    await page.keyboard.type('9')
    assert.equal(await toner.inputValue(), '9')
    await page.getByRole('button', { name: 'Back to import' }).click()
    await panel.getByText('Original ready to save: scan.jpg').waitFor()
    // The import keeps its own rows: it shows 7 although the quotation has 9 by now.
    assert.equal(await panel.getByLabel('Quantity row 3').inputValue(), '7')
    await panel.getByLabel('Quantity row 1').fill('100')
    await reviewed.check()
    await handOver.click()
    // Only the first row was changed in the import. Handing over again must therefore leave the 9
    // that was typed into the quotation.
    assert.equal(await toner.inputValue(), '9')
    await page.getByRole('button', { name: 'Cancel' }).click()
    await answer('Discard')
    await toner.waitFor({ state: 'detached' })
    // A key in the text discards them, and the next one still lands beside it.
    await open()
    await choose(list)
    // One typed figure is enough to make the next key in the text ask. Without it there would be
    // nothing to discard.
    await panel.getByLabel('Quantity row 1').fill('6')
    await button('Enter manually / paste table').click()
    await pasted.press('Control+Home')
    await page.keyboard.press('x')
    await answer('Discard')
    await page.keyboard.press('y')
    // Both keys are there, side by side at the start: the x that raised the question was carried
    // out, and focus and cursor came back to their place.
    assert.equal(await pasted.inputValue(), 'xyItem,Unit,Quantity\nPens,box,5')
    // Nothing was typed into the next one.
    await choose(list)
    // The rows are just as the file gave them, so the panel closes without a question.
    await button('Cancel').click()
    await panel.waitFor({ state: 'detached' })
  } finally {
    await close()
    await shop.stop()
  }
})

test('the price’s column is chosen for all rows, and a price that is no plain figure is asked for', async () => {
  const shop = await openShop({ setup: { businessSubcategory: 'Quotations' } })
  // A second currency is enabled so that the customer's can be switched away from the shop's own.
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  // Sold at 0, the product has no price to offer in place of the one left out of the list.
  await shop.asOwner('products', 'create', { name: 'Tent', category: 'Camping', costPrice: 30_000, sellingPrice: 0 })
  const { page, close } = await openWindow(shop, { width: 1100, height: 700 })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const leftOut = page.getByText('Prices left out')
  try {
    await signIn(page, 'owner')
    await page.getByRole('navigation').getByRole('button', { name: 'Quotations' }).click()
    await page.getByRole('button', { name: 'New quotation' }).first().click()
    await press('Upload / paste quote lines')
    await press('Enter manually / paste table')
    // The tabs separate the cells, so the comma stays inside the offer's figure. As 45,000 it is
    // no plain number, unlike the 30000 in the other price column.
    await page.getByLabel('Paste a table').fill('Product\tUnit\tQty\tUnit price\tOffer\nTent\tpcs\t2\t30000\t45,000')
    await press('Build editable preview')
    const source = page.getByLabel('Unit price: source column')
    const reviewed = page.getByLabel('I reviewed the descriptions')
    await reviewed.check()
    await source.selectOption('Offer')
    await leftOut.waitFor()
    // Another source column changes the prices of all rows, so the earlier confirmation no longer
    // holds.
    assert.equal(await reviewed.isChecked(), false)
    assert.deepEqual(await faultsInSight(page), [])
    // In another currency, the list's prices would only block the quotation.
    await page.getByLabel('Customer currency').selectOption('USD')
    await source.waitFor({ state: 'detached' })
    await page.getByLabel('Customer currency').selectOption('RWF')
    // The column is chosen afresh after the change of currency, and the price is then left out as
    // before.
    await source.selectOption('Offer')
    await leftOut.waitFor()
    await page.getByLabel('Unit price row 1').fill('45000')
    await leftOut.waitFor({ state: 'detached' })
    // Emptying the field brings the notice back. It follows the present state of the rows and not
    // the first reading.
    await page.getByLabel('Unit price row 1').fill('')
    await leftOut.waitFor()
    await reviewed.check()
    // A missing price doesn't hold the list back here. It is asked for only when the draft is to
    // be created.
    await press('Continue to product matching')
    await press('Add reviewed lines to draft')
    await press('Create draft')
    await page.getByText('Fill this in.').waitFor()
    const price = page.getByLabel('Unit price (RWF)')
    // The focus goes to the field that is missing, so the price can be typed at once.
    assert.equal(await price.evaluate((field) => field === document.activeElement), true)
    // A typed 0 is accepted where an empty field was not: free of charge has to be said, and isn't
    // assumed.
    await price.fill('0')
    await press('Create draft')
    await page.getByText('Quotation created').waitFor()
  } finally {
    await close()
    await shop.stop()
  }
})
