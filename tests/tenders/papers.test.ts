/*
 * Exports the papers of a tender and reads them back to check their text, file names and audit
 * entries, and who may save them. The helper below sets the save dialog's answer, runs the export
 * and turns the written file into plain text. PDFs go by another command, and there the printed
 * page is looked at instead. The tender must have its deliveries, invoices and collections before
 * the papers about them can be made.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { defaultTenderPolicyV24 } from '../../src/shared/tenders/access.ts'
import { commercialDateV24 } from '../../src/tenders/papers/parts.ts'
import { refuses } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { officeText, readRows } from '../support/readers.ts'
import { dollars, openTradingShop, service, type TradingShop } from '../support/tenders.ts'

process.env.TZ = 'Africa/Kigali'
/**
 * In Kigali it is already 00:30 on the 15th, yet the papers are expected to say 14 Mar 2026, like
 * their numbers.
 */
const now = new Date('2026-03-14T22:30:00Z')

/**
 * The chosen path has no extension, as the export adds the one of the format, so the file is read
 * from the path it returns. proposed is the name that the dialog offered, which the chosen path
 * replaces. The format is spread last and wins over one in the input.
 */
async function saved(shop: TradingShop, input: object, format: 'csv' | 'xlsx' | 'docx' | 'doc' = 'csv') {
  shop.platform.chooseFile(join(temporaryFolder(), 'paper'))
  const { path, title } = await shop.asOwner('tenders', 'exportDocument', { ...input, format })
  const bytes = readFileSync(path)
  const proposed = basename(shop.platform.saveDialogs.at(-1)?.path ?? '')
  return { title, bytes, proposed, text: await officeText(bytes, format) }
}

test('each of the seven papers says what is stored, and none a cost', async () => {
  const shop = await openTradingShop({ now })
  const { id: tenderId } = await shop.dispatchAll(
    await shop.won([{ quantity: 10, quotedUnitPriceMinor: 1000 }], dollars),
  )
  // The transit loss and the credit share requestId 1, which is accepted because repeats are
  // looked for within each kind of record.
  const incident = { reason: 'Rain', reference: 'R-1', requestId: '1' }
  await shop.change('transitLoss', { deliveryLineId: 1, quantity: 2.5, ...incident })
  await shop.change('invoice', { tenderId, grossMinor: 5900, dueDate: '2026-04-01' })
  await shop.change('invoice', { tenderId, grossMinor: 1180 })
  await shop.change('collection', { invoiceId: 1, amountMinor: 1000, paymentMethod: 'bank' })
  await shop.change('correctInvoice', { invoiceId: 1, kind: 'credit', amountMinor: 100, ...incident })
  const number = 'TND-20260314-0001'
  // Without a recordId the latest record is taken, here invoice 2. Invoice 1 has 5900 − 1000 − 100
  // = 4800 cents open, or 62 400 francs at 13 each. The statement adds the 1180 of the second:
  // 5980 cents, or 77 740 francs.
  for (const [documentType, recordId, name, ...texts] of [
    ['quotation', null, `Quotation-${number}`, 'VAT · 18.00% · exclusive pricing', '10 pcs 10.00 USD 100.00 USD'],
    ['proforma', null, `Proforma-Invoice-${number}-PROFORMA`, 'Not a posted invoice', 'Total 118.00 USD'],
    ['invoice', null, 'Commercial-Invoice-INV-T-20260314-00002', 'Total 11.80 USD Payment status unpaid'],
    ['invoice', 1, 'Commercial-Invoice-INV-T-20260314-00001', 'part paid Outstanding (base) 62,400 RWF', '01 Apr 2026'],
    ['payment_acknowledgment', 1, 'Payment-Acknowledgment-Collection__1', '10.00 USD Base equivalent 13,000 RWF'],
    ['tender_summary', null, `Tender-Summary-${number}`, 'Status won Deadline —', 'Paper from_stock 10 pcs'],
    ['delivery_note', null, 'Delivery-Note-TD-20260314-00001', '10 pcs 2.5 pcs 7.5 pcs', 'R-1 · Rain · lost 2.5'],
    ['customer_statement', null, `Customer-Statement-${number}-STATEMENT`, 'Outstanding 77,740', 'Rain · 1,300 RWF'],
  ] as const) {
    const { proposed, text } = await saved(shop, { tenderId, documentType, recordId })
    assert.equal(proposed, `${name}.csv`)
    for (const part of ['Huye District', '14 Mar 2026', ...texts]) assert.ok(text.includes(part), `${part} in ${text}`)
    // A piece costs 4000 and the ten of them 40 000, so the pattern looks for both figures as well
    // as for the words.
    assert.doesNotMatch(text, /\b40?,000|cost|margin/i)
  }
  const other = await shop.won([service])
  // Invoice 1 exists but belongs to the first tender, so a record is looked up together with its
  // tender. Document types are matched by case.
  for (const [input, message] of [
    [{ tenderId: other.id, documentType: 'invoice', recordId: 1 }, 'Tender invoice not found'],
    [{ tenderId: other.id, documentType: 'delivery_note' }, 'Tender delivery not found'],
    [{ tenderId, documentType: 'payment_acknowledgment' }, 'Tender collection not found'],
    [{ tenderId, documentType: 'Invoice' }, 'Unsupported tender document type'],
    [{}, 'Tender is required'],
  ] as const)
    await refuses(saved(shop, input), message)
})

test('a draft quotation says so in all five formats, whatever was pasted into it', async () => {
  const shop = await openTradingShop()
  const unit = 'packet of 500 sheets, A4, 80 g, white'
  // The vertical tab may not stand in XML and has to go, while the angle brackets and the
  // ampersand must come through as text. The commas in the unit would split a CSV field that isn't
  // quoted.
  const pasted = { ...service, description: 'Pens <red>\u000b & blue', unit, quotedUnitPriceMinor: 0 }
  const { id: tenderId } = await shop.draft([{ quantity: 3 }, pasted])
  for (const format of ['csv', 'xlsx', 'docx', 'doc'] as const) {
    const { title, text, bytes } = await saved(shop, { tenderId }, format)
    assert.equal(title, 'Draft Quotation')
    assert.ok(text.includes('Pens <red> & blue') && text.includes(`1 ${unit}`), format)
    // 3 × 5500 = 16 500, and 18 % tax makes 19 470. The cell has to hold a number, as text would
    // not be equal to it.
    if (format === 'xlsx') assert.ok(readRows(bytes).flat().includes(19_470))
    // The newest audit entry belongs to the export just made. Its hash is taken over the bytes of
    // the file as written, so a saved paper can be matched to its entry.
    const [{ details }] = shop.sql('SELECT details FROM audit_logs ORDER BY id DESC LIMIT 1')
    assert.partialDeepStrictEqual(JSON.parse(details), {
      documentType: 'quotation',
      fileName: `paper.${format}`,
      documentHash: hash('sha256', bytes),
    })
  }
  await shop.asOwner('tenders', 'exportPdf', { tenderId })
  const [page = ''] = shop.platform.printed
  assert.match(page, /not submitted\.<\/b> Pricing is incomplete\./)
  assert.ok(page.includes(`1<small class="unit">${unit}<`), 'beside its number it would break the words of the item')

  shop.sql("UPDATE business_settings SET business_logo_data_url = 'data:image/webp;base64,AAAA'")
  // A logo that can't be read stops the export, instead of giving a paper without it.
  await refuses(saved(shop, { tenderId }, 'docx'), 'Company logo could not be read')
})

test('a paper is saved only by whoever may, also after the dialog', async () => {
  const shop = await openTradingShop()
  const { id: tenderId } = await shop.draft([service])
  const keeper = await shop.staff('housekeeper')
  // The token is empty, but the format is what gets refused, so it is checked before the login.
  await refuses(shop.call('tenders', 'exportDocument', '', { format: 'pdf' }), 'Unsupported tender document format')
  // Without a documentType the paper is a quotation, and that needs the right to prices. The
  // summary below doesn't, and ends as canceled because no file was chosen.
  await refuses(shop.call('tenders', 'exportPdf', keeper, { tenderId }), 'Owner Tender permission required: price')
  const summary = () => shop.call('tenders', 'exportPdf', keeper, { tenderId, documentType: 'tender_summary' })
  assert.deepEqual(await summary(), { canceled: true })

  const path = join(temporaryFolder(), 'summary.pdf')
  shop.platform.chooseFile(path)
  const off = { ...defaultTenderPolicyV24(), enabled: false, expectedRevision: 0 }
  // The owner turns the module off while the dialog is open. The right was there when the export
  // began, so it has to be checked once more before writing, and no file may be left behind.
  await refuses(
    shop.platform.whileSaving(summary, () => shop.asOwner('tenderPolicy', 'save', off)),
    'Tender module is disabled by Owner Settings',
  )
  assert.equal(existsSync(path), false)
})

// A text without a zone keeps the day it names. With a Z it is moved to the shop's time, so 23:30
// on the 5th becomes 01:30 on the 6th. A day that doesn't exist or a plain word comes back
// unchanged, and a blank gives a dash.
test('a date on a paper is the day that its text names', () => {
  const texts = ['2025-01-05', '2025-01-05 23:30:00', '2025-01-05T23:30:00Z', '2025-02-30', 'soon', ' ']
  // map also hands over the index and the list, so an optional second parameter added to the
  // function would be filled here by accident.
  assert.deepEqual(texts.map(commercialDateV24), [
    '05 Jan 2025',
    '05 Jan 2025',
    '06 Jan 2025',
    '2025-02-30',
    'soon',
    '—',
  ])
})
