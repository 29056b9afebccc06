/*
 * Exports the encrypted snapshot that a phone starts from, opens it with the key file written
 * beside it, and checks who may export and what the snapshot holds. The first test walks through
 * the refusals in order: no UAT mode, no verified owner, a closed dialog, a protected word. The
 * second builds books with sales, debts and closings on both sides of the one-year border and
 * compares the decrypted rows. The UAT switch is an environment variable shared by the whole
 * process, so each test sets it before opening its shop.
 */
import assert from 'node:assert/strict'
import { createDecipheriv } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { test } from 'node:test'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'
import { cash, openCounter } from '../support/counter.ts'
import { temporaryFolder } from '../support/folder.ts'

// Sale times are written below as bare text and the border is expected at midnight, so local time
// has to be UTC on whatever machine the tests run.
process.env.TZ = 'UTC'

const verifyOwner = (shop: TestShop) =>
  shop.sql("UPDATE online_services SET report_verified_email = 'aline@example.com', report_verified_at = '2026-01-01'")

/** Exports, and opens the envelope as a phone would. */
async function exported(shop: TestShop) {
  shop.platform.chooseFile(temporaryFolder())
  const answer = await shop.asOwner('mobile', 'exportBootstrapUat')
  // The export writes two files, the envelope and the key, and answers with both paths. Both hold
  // JSON with their binary values in base64.
  const [envelope, { key }] = [answer.path, answer.keyPath].map((path) => JSON.parse(readFileSync(path, 'utf8')))
  const bytes = (base64: string) => Buffer.from(base64, 'base64')
  // The tag has to be set before final(), which throws if key, nonce, ciphertext and tag don't
  // belong together. A snapshot that is returned has therefore passed authentication.
  const decipher = createDecipheriv('aes-256-gcm', bytes(key), bytes(envelope.nonce)).setAuthTag(bytes(envelope.tag))
  const plain = Buffer.concat([decipher.update(bytes(envelope.ciphertext)), decipher.final()])
  return { answer, key, snapshot: JSON.parse(plain.toString()) }
}

test('only a test installation exports, for a verified owner, and never a protected word', async () => {
  // The run may have inherited the variable, so the ordinary installation starts by removing it.
  delete process.env.QUILLMART_MOBILE_BOOTSTRAP_UAT
  const ordinary = await openShop()
  assert.partialDeepStrictEqual(await ordinary.asOwner('mobile', 'status'), {
    bootstrapUatEnabled: false,
    ownerVerified: false,
  })
  await refuses(exported(ordinary), 'Local Mobile bootstrap export is available only in UAT mode')
  await ordinary.stop()

  process.env.QUILLMART_MOBILE_BOOTSTRAP_UAT = '1'
  const shop = await openShop({ setup: { shopName: 'Café Bon Goût!' } })
  await refuses(exported(shop), 'Verify the Owner email before preparing Mobile Access')
  verifyOwner(shop)
  // No folder stands for an owner who closes the dialog. That is an answer and not an error, and
  // it must not count as an export, so latestBootstrapAt stays null.
  shop.platform.chooseFile()
  assert.deepEqual(await shop.asOwner('mobile', 'exportBootstrapUat'), { canceled: true })
  assert.equal((await shop.asOwner('mobile', 'status')).latestBootstrapAt, null)

  const { answer } = await exported(shop)
  // Characters outside plain letters turn into hyphens in the file name: "é" and the space after
  // it give a single one, "û" gives one, and the final "!" leaves none.
  assert.equal(basename(answer.keyPath), 'Caf-Bon-Go-t-Mobile-Bootstrap-v1.orvabootstrapkey')
  // Windows doesn't keep these permission bits. Elsewhere the mask strips the file type, and 0o600
  // leaves reading and writing to the file's owner alone.
  if (process.platform !== 'win32')
    for (const path of [answer.path, answer.keyPath]) assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.ok((await shop.asOwner('mobile', 'status')).latestBootstrapAt)

  // The word stands in a value here, a product's name, and not in a field's name. It stops the
  // export all the same, and before either file is written, as the empty folder shows.
  await shop.asOwner('products', 'create', { name: 'password_hash', sellingPrice: 1 })
  const folder = temporaryFolder()
  shop.platform.chooseFile(folder)
  await refuses(shop.asOwner('mobile', 'exportBootstrapUat'), 'Unsafe Mobile bootstrap field detected: password_hash')
  assert.deepEqual(readdirSync(folder), [])
  await shop.stop()
})

test('a phone gets a year of the books from its first minute on, and every older debt that is open', async () => {
  process.env.QUILLMART_MOBILE_BOOTSTRAP_UAT = '1'
  const { shop, product, sell } = await openCounter(new Date('2026-03-02T08:00:00Z'))
  verifyOwner(shop)
  const radio = await product('Radio', { costPrice: 6000, sellingPrice: 10_000, openingStock: 9 })
  const onCredit = (paid: number) => ({
    customerCredit: true,
    creditCustomerName: 'Jean',
    payments: paid ? [cash(paid)] : [],
  })
  // The sale is made at the test's clock and moved afterwards, so its number follows the order of
  // selling and not the date it is given.
  async function sold(time: string, terms?: object) {
    const sale = await sell(radio, 1, terms)
    shop.sql('UPDATE sales SET created_at = ? WHERE id = ?', time, sale.saleId)
    return sale
  }
  // The export is made on 2026-03-02, so 365 days back is 2025-03-02, counted from midnight. This
  // sale is a year too old but still owes 10,000 - 3000 = 7000, which keeps it in. The next one
  // has no credit terms and misses the border by one second, so it is left out.
  const old = await sold('2024-03-02 08:00:00', onCredit(3000))
  await sold('2025-03-01 23:59:59')
  const first = await sold('2025-03-02 00:00:00')
  const voided = await sold('2026-03-02 08:00:00', onCredit(0))
  await shop.asOwner('control', 'voidSale', { saleId: voided.saleId, reason: 'Mistake', password })
  const supplierId = (await shop.asOwner('suppliers', 'create', { name: 'Lake Farms' })).id
  const items = [{ productId: radio, quantity: 2, unitCost: 6000 }]
  await shop.asOwner('control', 'createReceipt', { supplierId, items, paymentMode: 'debt' })
  // The receipt is dated before the border too, yet its debt of 2 x 6000 = 12,000 is unpaid and
  // must still appear among the payables.
  shop.sql("UPDATE stock_receipts SET created_at = '2024-01-01 00:00:00'")
  await shop.asOwner('finance', 'createExpense', {
    categoryId: 2,
    amount: 700,
    paymentMethod: 'momo',
    expenseDate: '2026-03-02',
  })
  // Both days lie within the year, but the snapshot is expected to carry the closing of the later
  // one alone.
  for (const day of ['2025-12-01', '2025-12-02'])
    shop.sql(
      `INSERT INTO business_day_closings (business_date, summary_json, closed_by) VALUES (?, '{"revenue":9}', 1)`,
      day,
    )

  const { snapshot, key, answer } = await exported(shop)
  assert.deepEqual(
    snapshot.sales.map(({ saleNumber }: { saleNumber: string }) => saleNumber),
    [old, first, voided].map(({ saleNumber }) => saleNumber),
  )
  // The rows come oldest first, so these are the ids of the old credit sale and its debt. The
  // comparison below uses them to prove that items, debts and payments point at one another.
  const [{ id: saleId }] = snapshot.sales
  const [{ id: receivableId }] = snapshot.customerReceivables
  assert.partialDeepStrictEqual(snapshot, {
    historyDays: 365,
    owner: { fullName: 'Aline Uwase', verifiedEmail: 'aline@example.com' },
    saleItems: [{ saleId, itemName: 'Radio', unit: 'pcs', lineTotal: 10_000 }],
    expenses: [
      { amount: 700, paymentMethodCode: 'momo', isVoided: false, categoryId: snapshot.expenseCategories[1].id },
    ],
    customerReceivables: [
      { saleId, originalAmount: 10_000, paidAmount: 3000, outstanding: 7000, settlementStatus: 'part_paid' },
      { originalAmount: 10_000, outstanding: 0 },
    ],
    customerCreditPayments: [{ receivableId, saleId, amount: 3000, receivedByName: 'grace' }],
    stockReceiptItems: [{ productName: 'Radio', quantity: 2 }],
    supplierPayables: [{ supplierName: 'Lake Farms', outstanding: 12_000, settlementStatus: 'credit' }],
    reportSnapshots: [
      { reportType: 'business_update', periodStart: '2026-03-02' },
      { reportType: 'daily_closing', periodEnd: '2025-12-02', payload: { revenue: 9 } },
    ],
    activityFeed: [{ actionLabel: 'Sale Completed', actorRole: 'salesperson' }],
  })
  // The partial comparison lets extra elements pass, so the number of reports is checked apart.
  assert.equal(snapshot.reportSnapshots.length, 2)
  assert.partialDeepStrictEqual(answer.counts, { staff: 2, products: 3, sales: 3, receivables: 2, payables: 1 })

  // The same rows under the same ids, but under a new key.
  const second = await exported(shop)
  assert.deepEqual(second.snapshot, snapshot)
  assert.notEqual(second.key, key)
  await shop.stop()
})
