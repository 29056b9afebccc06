/*
 * Checks what a sale freezes when it is posted: the tax of each line, from which later refunds are
 * worked out, and the business details on its receipt. The helper opens a database and returns
 * functions that sell, post a line and refund part of it. Each refund is written down as a return,
 * because the next share depends on what was given back before.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { recordSaleReceiptHeaderV24, saleReceiptHeaderV24 } from '../../src/business/tax/receiptHeader.ts'
import {
  originalTaxRefundV24,
  recordSaleLineTaxV24,
  saleItemTaxSnapshotV24,
} from '../../src/business/tax/saleSnapshots.ts'
import { run, value } from '../../src/db/sql.ts'
import type { ProductTaxPolicy } from '../../src/shared/tax/policy.ts'
import { memoryDatabase } from '../support/database.ts'

const policy: ProductTaxPolicy = {
  status: 'assigned',
  source: 'business',
  scopeId: 0,
  groupId: 'vat',
  groupRevision: 3,
  treatment: 'STANDARD_RATED',
  priceMode: 'inclusive',
  name: 'VAT',
  components: [{ id: 'c', revision: 1, name: 'VAT', rateBps: 1800, base: 'NET' }],
  reason: null,
}

function openSales() {
  const db = memoryDatabase()
  run(db, "INSERT INTO products (name, selling_price, created_by) VALUES ('Tea', 100, 1)")
  // The totals stay zero, here and in the line below, so refunds can draw on nothing but the
  // frozen tax.
  const sell = () =>
    run(db, "INSERT INTO sales (salesperson_id, subtotal, total, payment_method) VALUES (1, 0, 0, 'cash')").id
  /** Posts a line with its frozen tax. */
  const post = (quantity: number, net: number, tax: number) => {
    const saleId = sell()
    const saleItemId = run(
      db,
      `INSERT INTO sale_items (sale_id, product_id, product_name, quantity, unit_price, unit_cost, line_total)
       VALUES (?, 1, 'Tea', ?, 0, 0, 0)`,
      saleId,
      quantity,
    ).id
    const line = { net, tax, gross: net + tax, components: [] }
    recordSaleLineTaxV24(db, { saleId, saleItemId, policy, tax: line, currencyCode: 'RWF', fxRate: '1' })
    return { saleId, saleItemId }
  }
  // Works out the share for a quantity and records it as a return. A caller may pass a share of
  // its own instead, to put a return on record that would not have been worked out this way. The
  // result is text such as '333+60', net and tax.
  const refund = (
    { saleId, saleItemId }: ReturnType<typeof post>,
    quantity: number,
    share = originalTaxRefundV24(db, saleItemId, quantity),
  ) => {
    assert(share)
    assert.equal(share.net + share.tax, share.gross)
    const { id } = run(
      db,
      "INSERT INTO sale_returns (sale_id, created_by, refund_method, total_refund, reason) VALUES (?, 1, 'cash', 0, '')",
      saleId,
    )
    run(
      db,
      `INSERT INTO sale_return_items (return_id, sale_item_id, quantity, refund_unit_price, line_total, tax_net_total, tax_amount)
       VALUES (?, ?, ?, 0, 0, ?, ?)`,
      id,
      saleItemId,
      quantity,
      share.net,
      share.tax,
    )
    return `${share.net}+${share.tax}`
  }
  return { db, sell, post, refund }
}

test('returns give back exactly what a line charged, however it is split', () => {
  const { post, refund } = openSales()
  // In the fifth case 503 for 5 pieces is 100.6 each, so 101, split into 100 and 1. After three
  // returns the tax of 3 is used up, the fourth gives 101+0, and the last gets the 99 that are
  // left. In the sixth, three times 0.1 is slightly more than 0.3 in floating point, yet the third
  // return must pass.
  const cases: [quantity: number, net: number, tax: number, returns: number[], refunds: string][] = [
    [3, 1000, 180, [1, 1, 1], '333+60 333+60 334+60'],
    [3, 1000, 180, [2, 1], '667+120 333+60'],
    // Half of what was paid, although both halves of its parts are rounded up.
    [2, 8475, 1525, [1, 1], '4238+762 4237+763'],
    // Rounded one by one, these shares come to more than the line: the last ones make do with what is left.
    [10, 85, 15, Array(10).fill(1), '9+1 9+1 9+1 9+1 9+1 9+1 9+1 9+1 9+1 4+6'],
    [5, 500, 3, [1, 1, 1, 1, 1], '100+1 100+1 100+1 101+0 99+0'],
    [0.3, 100, 18, [0.1, 0.1, 0.1], '33+6 33+6 34+6'],
  ]
  for (const [quantity, net, tax, returns, refunds] of cases) {
    const line = post(quantity, net, tax)
    assert.equal(returns.map((returned) => refund(line, returned)).join(' '), refunds)
    // After the listed returns nothing is left, so even a tenth of a piece is refused.
    assert.throws(() => refund(line, 0.1), { message: 'Return quantity exceeds original posted line' })
  }
  const halfReturned = post(2, 8475, 1525)
  // The line came to 10000, and 5001 are recorded for the first half. The second then gets the
  // remaining 4999, where an equal split would have paid 5000.
  refund(halfReturned, 1, { net: 4238, tax: 763, gross: 5001 })
  assert.equal(refund(halfReturned, 1), '4237+762', 'after a franc too much, as older versions paid it')
  const line = post(2, 10, 0)
  // Nothing has been returned on this line yet, so each refusal is due to the quantity itself;
  // 2.001 is barely more than the 2 that were sold.
  for (const quantity of [0, -1, Number.NaN, 2.001])
    assert.throws(() => refund(line, quantity), { message: 'Return quantity exceeds original posted line' })
})

test('a posted line keeps its policy, and only an approved and exact one is posted', () => {
  const { db, post } = openSales()
  const { saleId, saleItemId } = post(1, 1000, 180)
  assert.deepEqual(saleItemTaxSnapshotV24(db, saleItemId), {
    policy,
    tax: { net: 1000, tax: 180, gross: 1180, components: [] },
  })
  assert.equal(saleItemTaxSnapshotV24(db, 99), undefined)
  // A line without a snapshot gives undefined instead of an error, which leaves the decision to
  // the caller.
  assert.equal(originalTaxRefundV24(db, 99, 1), undefined)
  // Plain SQL goes past the functions, so it is the database itself that refuses to change or
  // delete the row.
  for (const change of [
    'UPDATE v24_sale_line_tax_snapshots SET tax_minor = 0',
    'DELETE FROM v24_sale_line_tax_snapshots',
  ])
    assert.throws(() => db.exec(change), { message: 'Posted tax snapshot is immutable' })

  const line = {
    saleId,
    saleItemId,
    policy,
    tax: { net: 1, tax: 1, gross: 2, components: [] },
    currencyCode: 'RWF',
    fxRate: '1',
  }
  const invalid = {
    ...policy,
    status: 'invalid',
    treatment: null,
    priceMode: null,
    components: [],
    reason: '',
  } as const
  assert.throws(() => recordSaleLineTaxV24(db, { ...line, policy: invalid }), {
    message: 'Approved tax policy is required',
  })
  // Net 1 and tax 1 make 2, not 3: a gross that is not their sum is refused.
  assert.throws(() => recordSaleLineTaxV24(db, { ...line, tax: { ...line.tax, gross: 3 } }), {
    message: 'Tax line does not reconcile',
  })
})

test('a receipt prints the business as it was at the sale', () => {
  const { db, sell } = openSales()
  // There is no settings row yet, which has its own message; an empty shop name, at the end, has
  // another.
  assert.throws(() => recordSaleReceiptHeaderV24(db, sell()), {
    message: 'Business identity unavailable for receipt snapshot',
  })
  // Long enough that a header with the logo inside could not stay under the 500 characters checked
  // below.
  const logo = `data:image/png;base64,${'A'.repeat(1000)}`
  run(
    db,
    "INSERT INTO business_settings (id, shop_name, tin, business_logo_data_url) VALUES (1, 'Duka', '123', ?)",
    logo,
  )
  const header = {
    shopName: 'Duka',
    tin: '123',
    address: null,
    contactPhone: null,
    contactEmail: null,
    receiptLogoEnabled: false,
    businessLogoDataUrl: logo,
    language: 'en',
  }
  const sales = [sell(), sell()]
  for (const sale of sales) assert.deepEqual(recordSaleReceiptHeaderV24(db, sale), header)
  run(db, "UPDATE business_settings SET shop_name = 'Isoko', business_logo_data_url = NULL")
  for (const sale of sales) assert.deepEqual(saleReceiptHeaderV24(db, sale), header)
  // Two sales with the same logo share one stored copy, and it outlives the removal of the logo
  // from the settings.
  assert.equal(value(db, 'SELECT COUNT(*) FROM receipt_logos'), 1)
  assert(Number(value(db, 'SELECT MAX(LENGTH(header_json)) FROM v24_sale_business_headers')) < 500)

  const older = sell()
  // A header may also hold the logo within its own text; reading it must give the same result as
  // one that refers to the shared copy.
  run(db, 'INSERT INTO v24_sale_business_headers (sale_id, header_json) VALUES (?, ?)', older, JSON.stringify(header))
  assert.deepEqual(saleReceiptHeaderV24(db, older), header)
  assert.equal(saleReceiptHeaderV24(db, sell()), undefined)

  run(db, "UPDATE business_settings SET shop_name = ''")
  assert.throws(() => recordSaleReceiptHeaderV24(db, sell()), { message: 'Business name required for frozen receipt' })
})
