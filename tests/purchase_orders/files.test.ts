/*
 * Covers the files that go into an order and the documents that come out of it. A customer's
 * upload is stored together with the order and shown only to some users; invoices and statements
 * are written in several formats and read back as text. The platform object stands for the save
 * dialog: chooseFile sets its answer, and whileSaving lets something happen while it is open.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { from, openOrderingFirm, refusesEach } from '../support/customerOrders.ts'
import { upload } from '../support/intake.ts'
import { rowsOf } from '../support/purchases.ts'
import { officeText } from '../support/readers.ts'

test('the customer’s file is kept with its order or not at all, for the owner and whoever brought it', async () => {
  const { shop, capture, ask, grace, eric } = await openOrderingFirm()
  const sourceDocument = upload('order.csv', 'Description,Quantity\nPaper,10\n')
  const sent = { requestId: 'one', customerReference: 'PO-A', sourceDocument }
  await refuses(capture({ sourceDocument: { ...sourceDocument, sha256: '0'.repeat(64) } }), 'Attachment hash mismatch')
  // The refused file must take its order with it, otherwise an order without its document would
  // remain.
  assert.deepEqual(await ask('list'), [])
  const { id: orderId } = await capture(sent, grace)
  await capture(sent, grace)
  await refuses(
    capture({ ...sent, sourceDocument: upload('order.csv', 'Other') }, grace),
    /replay content or actor mismatch/,
  )
  const seen = async (token: string) => (await ask('get', { orderId }, token)).originalDocuments.length
  // The owner and grace see one document, so the repeated capture added no second. Eric may open
  // the order, but finds none in it.
  assert.deepEqual(await Promise.all([shop.owner, grace, eric].map(seen)), [1, 1, 0])

  const path = join(shop.folder, 'copy.csv')
  shop.platform.chooseFile(path)
  const save = (token: string) => ask('exportOriginal', { orderId, attachmentId: 1 }, token)
  await refuses(save(eric), 'Original document is unavailable to this actor')
  assert.deepEqual(await save(grace), { canceled: false, path })
  // Compared as base64, which shows that the saved copy has exactly the bytes that were uploaded.
  assert.equal(readFileSync(path, 'base64'), sourceDocument.contentBase64)
})

test('an invoice that charges the tax of its products’ groups does not say "No tax", nor that it is in the price', async () => {
  const { shop, ordered, ask, accepted, assignTax } = await openOrderingFirm()
  await assignTax()
  const quote = await accepted()
  // The first order has the profile without tax, the second takes its terms from a quotation. Both
  // must name the assigned components instead, since 7627 of the 50,000 is tax.
  for (const fields of [{ taxProfileId: 0 }, from('quotation', quote, quote.payload.lines[0].line_id, 10)]) {
    const po = await ordered(fields)
    await po.dispatch(10)
    const { id: invoiceId } = await po.invoice(10)
    shop.platform.chooseFile(join(shop.folder, 'paper'))
    const { path } = await ask('exportDocument', { orderId: po.orderId, invoiceId, format: 'csv' })
    const text = await officeText(readFileSync(path), 'csv')
    assert.match(text, /Tax: RWF 7627 .* Tax terms: Assigned tax components Base/)
  }
})

test('an invoice shows what was issued and a statement what is left of it, in every format', async () => {
  const { shop, ordered, ask, paperLine, grace } = await openOrderingFirm()
  const po = await ordered({ lines: [{ ...paperLine, specification: '80 g <b>white</b>' }] })
  const path = join(shop.folder, 'paper')
  shop.platform.chooseFile(path)
  const save = (fields: object, token?: string) =>
    ask('exportDocument', { orderId: po.orderId, format: 'csv', ...fields }, token)
  const textOf = async (fields: object, format: Parameters<typeof officeText>[1] = 'csv') =>
    officeText(readFileSync((await save({ ...fields, format: format.toUpperCase() })).path), format)
  const statement = { documentType: 'customer_statement' }
  assert.match(await textOf(statement), /No commercial invoices recorded Commercial document\./)

  await po.dispatch(6)
  const { invoiceNumber } = await po.invoice(6)
  await po.pay(35_400)
  await po.credit(1)
  for (const format of ['csv', 'xlsx', 'docx'] as const) {
    // The invoice keeps its issued total of 35,400 after the credit and shows the 5900 as due
    // back. The tags in the specification have to come out as plain text in each format.
    const text = await textOf({ invoiceId: 1 }, format)
    for (const shown of ['80 g <b>white</b>', 'Total: RWF 35400', 'Refund due: RWF 5900', 'Tax terms: VAT · exclusive'])
      assert.ok(text.includes(shown), `${format} lacks ${shown}: ${text}`)
  }
  assert.equal(basename(shop.platform.saveDialogs.at(-1)?.path ?? ''), `${invoiceNumber}.docx`)
  // The statement shows what is left: 35,400 - 5900 = 29,500 invoiced, 35,400 paid and nothing
  // outstanding.
  assert.match(await textOf(statement, 'doc'), /RWF 29500 RWF 35400 RWF 0/)
  await refusesEach(save, [
    [{ format: 'pdf' }, 'Unsupported Customer PO document format'],
    [{ documentType: 'receipt' }, 'Unsupported Customer PO document'],
    [{ invoiceId: '1' }, 'Invoice does not belong to this Customer PO'],
  ])

  const print = (token?: string) => ask('exportPdf', { orderId: po.orderId, ...statement }, token)
  // Grace loses her access while the dialog is open, so her right must be checked again before the
  // file is written.
  const dismissed = shop.platform.whileSaving(
    () => print(grace),
    () => shop.sql("UPDATE users SET is_active = 0 WHERE username = 'grace'"),
  )
  await assert.rejects(dismissed)
  assert.equal(existsSync(path), false)
  shop.sql("UPDATE business_settings SET language = 'rw'")
  // The refund is recorded while the dialog is open and still has to be printed, so the figures
  // must be read after the dialog closes.
  const printed = await shop.platform.whileSaving(print, () => po.refund(5900, { reference: 'LATE' }))
  assert.deepEqual(printed, { canceled: false, path, title: 'Incamake y’amafaranga ya komande' })
  assert.match(shop.platform.printed.at(-1) ?? '', /Gusubiza · 2026-12-01 · LATE · RWF 5900/)
  // One empty statement, three invoices, one statement as doc and one print make six. The refused
  // and the failed exports are not counted.
  assert.deepEqual(rowsOf(shop, "SELECT COUNT(*) FROM audit_logs WHERE action = 'CUSTOMER_PO_DOCUMENT_EXPORTED'"), [
    [6],
  ])
})
