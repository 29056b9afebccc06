/*
 * Exports invoices, collection receipts and statements in each format and reads the files back to
 * check their words, amounts, pictures and log entries. All tests share one shop, in which Hill
 * Bakery has already paid 6000, so what one test changes stays for the next. The saved helper
 * carries most checks: it sets the answer of the save dialog, exports, and returns the bytes, the
 * readable text and the newest log entry. The last test damages stored data on purpose and so has
 * to stay last.
 */
import assert from 'node:assert/strict'
import { hash, randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { after, before, test } from 'node:test'
import { refuses } from '../support/business.ts'
import { type CreditShop, hillBakery, openCreditShop } from '../support/credit.ts'
import { temporaryFolder } from '../support/folder.ts'
import { logoDataUrl } from '../support/logo.ts'
import { officeText, readPackage, readRows, readWorkbook } from '../support/readers.ts'

// Papers print local time, two hours ahead of the UTC times in the database.
process.env.TZ = 'Africa/Kigali'

let shop: CreditShop
let hill: Awaited<ReturnType<typeof hillBakery>>

before(async () => {
  shop = await openCreditShop()
  hill = await hillBakery(shop)
  // Pays the 4800 for the beans and 1200 of the bread, as collection 1. The expected figures below
  // rest on this.
  await collect(hill.accountId, 6000)
})
after(() => shop.stop())

const officeFormats = ['csv', 'xlsx', 'docx', 'doc'] as const
type Format = (typeof officeFormats)[number] | 'pdf'

const collect = (accountId: string, amount: number) =>
  shop.asOwner('credit', 'collectAccount', { requestId: randomUUID(), accountId, amount, paymentMethod: 'cash' })
/**
 * Sorted by id, so the last row belongs to the latest export.
 */
const exportsLogged = () => shop.sql("SELECT * FROM audit_logs WHERE action LIKE '%EXPORTED' ORDER BY id")
/**
 * Reads the last printed page in place of the PDF itself. Each tag becomes a space, or the text of
 * neighbouring cells would run together; the s flag lets the first pattern cross line breaks.
 */
const printedText = () =>
  (shop.platform.printed.at(-1) ?? '')
    .replace(/^.*<body>/s, '')
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ')

/**
 * The chosen name has no extension, so the export has to add the right one. A fresh folder for
 * each call keeps one file from being mistaken for another.
 */
async function saved(method: string, input: object, format: Format) {
  shop.platform.chooseFile(join(temporaryFolder(), 'paper'))
  const { path } = await shop.asOwner('credit', method, { ...input, format })
  assert.equal(basename(path), `paper.${format}`)
  const bytes = readFileSync(path)
  const text = format === 'pdf' ? printedText() : await officeText(bytes, format)
  return { bytes, text, logged: JSON.parse(exportsLogged().at(-1).details) }
}

function says(text: string, ...parts: string[]): void {
  for (const part of parts) assert.ok(text.includes(part), `"${part}" is not in: ${text}`)
}

test('invoice and receipt say the same in every format, and the log knows each file by its hash', async () => {
  for (const format of [...officeFormats, 'pdf'] as const) {
    const invoice = await saved('exportInvoice', { accountId: hill.accountId, saleId: hill.bread }, format)
    // Its reader sees only the tables of a ".doc".
    const sentences = format === 'doc' ? String(invoice.bytes) : invoice.text
    says(sentences, 'Sale date: 2026-06-10 12:00:00', 'As of: 2026-06-10 12:00:00')
    // The deposit of 2500 and 1200 from the collection make 3700, which leaves 5300 of 9000.
    says(sentences, 'Original invoice total: RWF 9000', 'Recorded payments: RWF 3700', 'Outstanding: RWF 5300')
    // A workbook must hold amounts as numbers with a currency format, not as text, so they can be
    // added up. Hence the cell types are checked here instead of a line of text.
    if (format === 'xlsx') {
      const cells = Object.values(readWorkbook(invoice.bytes).Sheets.Document ?? {})
      const numbers = cells.filter(({ t }) => t === 'n').map(({ v, z }) => `${v} as ${z}`)
      assert.deepEqual(
        numbers,
        [900, 9000, 0, 9000].map((amount) => `${amount} as "RWF" #,##0`),
      )
    } else says(invoice.text, 'Bread 10 pcs RWF 900 RWF 9000 RWF 0 RWF 9000')

    // The receipt lists the bread first, by sale number, although the collection settled the beans
    // first.
    const receipt = await saved('exportCollectionReceipt', { batchId: 1 }, format)
    says(receipt.text, 'S-20260610-000001 1,200 RWF S-20260610-000002 4,800 RWF Total received 6,000 RWF')
    says(format === 'doc' ? String(receipt.bytes) : receipt.text, 'Received: 2026-06-10 12:00:00')
    // The hash is taken from the bytes on disk, so the log entry can prove which file was
    // exported.
    for (const { bytes, logged } of [invoice, receipt])
      assert.deepEqual([logged.documentHash, logged.fileName], [hash('sha256', bytes), `paper.${format}`])
  }
  // CSV is the first format in the loop, so the first two dialogs are its invoice and its receipt.
  // This holds only while no earlier test saves a file.
  assert.deepEqual(
    shop.platform.saveDialogs.slice(0, 2).map(({ path = '', types }) => [basename(path), types]),
    [
      ['S-20260610-000001-invoice.csv', [{ name: 'CSV invoice', extensions: ['csv'] }]],
      ['Orvanta-Collection-CP-1.csv', [{ name: 'CSV payment acknowledgement', extensions: ['csv'] }]],
    ],
  )
})

test('the statement lists every sale and payment; the key alone asks for CSV', async () => {
  // Half an hour after midnight in the shop.
  shop.sql("UPDATE sales SET created_at = '2026-06-10 22:30:00' WHERE id = ?", hill.bread)
  for (const format of ['xlsx', 'docx', 'doc', 'pdf'] as const) {
    const { text } = await saved('exportStatement', { accountId: hill.accountId }, format)
    // 22:30 UTC on 10 June is 00:30 on the 11th in the shop, and the statement must show that day.
    says(
      text,
      '2026-06-11 Aline Uwase 9,000 RWF 3,700 RWF 0 RWF 5,300 RWF 2026-06-20',
      '1,800 RWF 0 RWF 0 RWF 0 RWF Voided',
    )
    // Collection 1 was split over two sales and shows twice. The deposit has no collection and is
    // marked Historical.
    assert.deepEqual(text.match(/#1|Historical/g), ['#1', '#1', 'Historical'], format)
  }
  // The extension is already there in capitals, so the name must stay as it is, without a second
  // ending.
  shop.platform.chooseFile(join(temporaryFolder(), 'STATEMENT.CSV'))
  const { path } = await shop.asOwner('credit', 'exportStatement', hill.accountId)
  assert.equal(basename(path), 'STATEMENT.CSV')
  const rows = readRows(readFileSync(path))
  // The original sales include the voided one: 9000, 4800 and 1800 make 15,600. Nothing is overdue
  // since the beans were paid.
  assert.deepEqual(rows.slice(8, 11), [
    ['Original credit sales', '15600'],
    ['Outstanding', '5300'],
    ['Overdue', '0'],
  ])
  // Sorted because only the times matter here, not the order of the sales.
  assert.deepEqual(column(rows.slice(13, 16), 1).sort(), [
    '2026-06-10 12:00:00',
    '2026-06-10 12:00:00',
    '2026-06-11 00:30:00',
  ])
  // Moving the sale to another time did not move its payments.
  assert.deepEqual(column(rows.slice(19, 22), 0), Array(3).fill('2026-06-10 12:00:00'))
  assert.deepEqual(column(rows.slice(19, 22), 6), ['1', '1', 'Historical'])
})

const column = (rows: unknown[][], at: number) => rows.map((row) => row[at])

test('an invoice keeps the language, name and currency of its day, and makes up no tax', async () => {
  await shop.asOwner('trading', 'configureCurrencies', {
    baseCurrency: 'RWF',
    enabledCurrencies: [{ code: 'RWF' }, { code: 'USD' }],
  })
  // Language and name are set before the sale and changed again after it, so the old ones can
  // reach the invoice only from what was kept with the sale.
  shop.sql("UPDATE business_settings SET language = 'rw', shop_name = 'Iduka'")
  // 100 loaves at 900 are RWF 90,000, which at 800 to the dollar is USD 112.50.
  const saleId = await shop.sellOnCredit('Abroad', shop.bread, 100, { customerCurrency: 'USD', exchangeRate: '800' })
  shop.sql("UPDATE business_settings SET language = 'en', shop_name = 'Renamed'")
  const [{ accountId }] = (await shop.asOwner('credit', 'accounts', { search: 'abroad' })).rows
  const { text } = await saved('exportInvoice', { accountId, saleId }, 'pdf')
  says(text, 'Iduka', 'Asigaye: RWF 90000', 'Igiteranyo mu ifaranga ry’igurisha: USD 112.50')

  // With a stored net of 0 beside a total of 1800, the invoice prints dashes and says so, instead
  // of working out a tax.
  shop.sql('UPDATE sales SET tax_net_total = 0 WHERE id = ?', hill.voided)
  const old = await saved('exportInvoice', { accountId: hill.accountId, saleId: hill.voided }, 'pdf')
  says(old.text, 'VOIDED SALE', 'Net: — · Tax: —', 'Outstanding: RWF 0', 'no tax has been reconstructed')
})

test('an odd name stays a text and a WebP logo becomes a PNG, in every office file', async () => {
  shop.sql('UPDATE business_settings SET business_logo_data_url = ?', logoDataUrl('webp'))
  // The name begins like a formula and holds a tag, a control character and an ampersand, each of
  // which can spoil one of the formats.
  const saleId = await shop.sellOnCredit('=1+2 <b>\u001d&', shop.bread, 1)
  const [{ accountId }] = (await shop.asOwner('credit', 'accounts', { search: '=1+2' })).rows
  const { batchId } = await collect(accountId, 100)
  for (const method of ['exportInvoice', 'exportCollectionReceipt', 'exportStatement'])
    for (const format of officeFormats) {
      // All three ids are sent to every method, which lets one loop serve the three papers.
      const { bytes, text } = await saved(method, { accountId, saleId, batchId }, format)
      // In the statement's CSV the name fills a cell, so an apostrophe keeps a spreadsheet from
      // running it as a formula. Elsewhere "Customer: " stands before it.
      const isOwnCsv = method === 'exportStatement' && format === 'csv'
      says(format === 'doc' ? String(bytes) : text, isOwnCsv ? "'=1+2 <b> &" : 'Customer: =1+2 <b>&')
      // RTF writes a picture as hex digits, and 89504e47 is how every PNG begins.
      if (format === 'doc') assert.match(String(bytes), /\\pngblip\S* 89504e47/)
      else if (format !== 'csv') {
        // The other office files are packages of entries. Bytes 1 to 3 of a PNG spell its name,
        // after a first byte that is not text.
        const [, picture] = [...(await readPackage(bytes))].find(([name]) => name.endsWith('.png')) ?? []
        assert.equal(picture?.toString('latin1', 1, 4), 'PNG', `${method} ${format}`)
      }
    }
})

test('an export that is refused, cancelled or overtaken leaves no file and no entry', async () => {
  const folder = temporaryFolder()
  const { accountId, bread } = hill
  const seller = await shop.staff('salesperson')
  const logged = exportsLogged().length
  const invoice = (token = shop.owner) => shop.call('credit', 'exportInvoice', token, { accountId, saleId: bread })
  // With no path given, the dialog counts as cancelled.
  shop.platform.chooseFile()
  assert.deepEqual(await invoice(), { canceled: true })
  shop.platform.chooseFile(join(folder, 'missing', 'paper'))
  await refuses(invoice(), /^The file could not be saved \(ENOENT\)/)

  // From here the dialog offers a folder that exists, so an export that slipped through would
  // leave a file to be found at the end.
  shop.platform.chooseFile(join(folder, 'paper'))
  const other = await shop.sellOnCredit('Somebody else', shop.bread, 1)
  // The shares now add up to 4801, not to the 6000 received, so the receipt must be refused.
  shop.sql('UPDATE customer_account_allocations_v24 SET amount = 1 WHERE sale_id = ?', bread)
  const refusals: [string, object, string][] = [
    ['exportInvoice', { accountId, saleId: bread, format: 'odt' }, 'Unsupported customer invoice format'],
    ['exportInvoice', { accountId }, 'Invalid credit sale invoice'],
    ['exportInvoice', { accountId, saleId: other }, 'Invoice does not belong to this customer account'],
    ['exportStatement', { accountId, format: 'odt' }, 'Choose CSV, PDF, Excel or Word'],
    ['exportStatement', { accountId: 'nobody' }, 'Customer credit account is not found'],
    ['exportCollectionReceipt', { batchId: 99 }, 'Collection receipt does not exist on this workstation'],
    ['exportCollectionReceipt', { batchId: 1 }, 'Collection receipt allocations do not reconcile'],
  ]
  for (const [method, input, message] of refusals) await refuses(shop.asOwner('credit', method, input), message)

  // Each change happens while the file is being saved, after the request was accepted, so the
  // export has to check session, invoice and business once more before it finishes. None of the
  // changes is undone.
  const overtaken: [token: string, meanwhile: () => unknown, message: string][] = [
    [seller, () => shop.call('auth', 'logout', seller), 'Session expired. Please sign in again.'],
    [
      shop.owner,
      () => shop.sql("UPDATE sales SET sale_number = 'S-other' WHERE id = ?", bread),
      'Invoice changed while exporting. Reopen the customer account.',
    ],
    [
      shop.owner,
      () => shop.sql('UPDATE business_identity SET data_epoch = data_epoch + 1'),
      'Business changed while exporting. Reopen the customer account.',
    ],
  ]
  for (const [token, meanwhile, message] of overtaken)
    await refuses(
      shop.platform.whileSaving(() => invoice(token), meanwhile),
      message,
    )
  // The folder is still empty and the log has not grown, which covers every attempt above.
  assert.deepEqual([readdirSync(folder), exportsLogged().length], [[], logged])
})
