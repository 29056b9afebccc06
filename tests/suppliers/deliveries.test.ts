/*
 * Sends supplier deliveries through the shop's own calls and checks the answer against the tables
 * and the outbox of events. The first test follows one delivery on debt through its costs, stock,
 * till and events. The others hold the rule for a product's cost, what counts as paid at once, and
 * what is refused. Each test opens a shop of its own, but inside a test the steps build on the
 * stock, settings and receipts left by the earlier ones, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { openBuyingShop, rowsOf } from '../support/purchases.ts'

// Kigali is two hours ahead of UTC all year, so 22:30 UTC on the 14th is 00:30 on the 15th there.
// The dates below depend on this, and on a machine in another zone they would differ without it.
process.env.TZ = 'Africa/Kigali'
// Already the 15th in the shop.
const now = new Date('2026-03-14T22:30:00Z')

test('a delivery on debt spreads its transport, raises the stock and is partly paid from a till', async () => {
  const shop = await openBuyingShop({ now })
  const { supplierId, oil, box, sugar } = shop
  const cashier = await shop.staff('salesperson')
  await shop.call('control', 'openShift', cashier, { openingFloat: 30_000 })
  const [[shiftId]] = rowsOf(shop, 'SELECT id FROM shifts') as [[number]]
  // Marks where the outbox stands before the delivery, so that events of the setup stay out of the
  // list below. The outbox must already hold a row: MAX of none is NULL, and no rowid is greater
  // than NULL.
  const [[before]] = rowsOf(shop, 'SELECT MAX(rowid) FROM v2_sync_outbox') as [[number]]
  // The goods come to 3 × 10800 + 12.5 × 1240 + 2 × 1950 = 51800. Oil stands on two lines, once by
  // the box and once by the piece, to show that both end in one stock and one cost.
  const answer = await shop.asOwner('control', 'createReceipt', {
    supplierId,
    supplierReference: 'INV-7',
    paymentMode: 'debt',
    initialPaymentAmount: '20000.9',
    fromTill: true,
    shiftId,
    acquisitionCosts: [{ type: 'TRANSPORT', amount: '2500' }],
    items: [
      { productId: oil, unitId: box, quantity: 3, unitCost: '10800' },
      { productId: sugar, quantity: '12.5', unitCost: '1240' },
      { productId: oil, quantity: 2, unitCost: '1950' },
    ],
  })
  const receiptNumber = 'GRN-20260314-00001'
  // The fraction of '20000.9' is dropped, so 51800 - 20000 = 31800 stays owed. Transport raises
  // only the landed total, 51800 + 2500 = 54300, and not the debt to the supplier. The due date is
  // the shop's day, while the receipt number carries the UTC day.
  assert.partialDeepStrictEqual(answer, {
    receiptNumber,
    total: 51_800,
    paidAmount: 20_000,
    outstanding: 31_800,
    landedTotal: 54_300,
    paymentStatus: 'credit',
    dueDate: '2026-03-15',
  })
  // Transport is shared by value and rounded down, and the last line takes what is left: 2500 ×
  // 32400 / 51800 gives 1563, the sugar gets 748, and 2500 - 1563 - 748 = 189. Each unit cost is
  // then rounded from the landed amount, as in (32400 + 1563) / 18 pieces = 1887.
  assert.deepEqual(
    rowsOf(shop, 'SELECT acquisition_cost_allocated_minor, landed_unit_cost_base FROM stock_receipt_landed_costs'),
    [
      [1563, 1887],
      [748, 1300],
      [189, 2045],
    ],
  )
  // Oil had 7 pieces and gains 18 + 2. Its new cost is the average of this delivery alone, (33963
  // + 4089) / 20 = 1903; the old 7 at 1700 don't weigh in.
  assert.deepEqual(rowsOf(shop, 'SELECT stock_quantity, cost_price, preferred_supplier_id FROM products'), [
    [27, 1903, supplierId],
    [12.5, 1300, supplierId],
  ])
  // Two oil lines still leave one step in the history, straight from 1700 to the final 1903, with
  // no cost in between.
  assert.deepEqual(rowsOf(shop, 'SELECT product_id, old_cost, new_cost FROM cost_history'), [[oil, 1700, 1903]])
  assert.deepEqual(rowsOf(shop, 'SELECT amount, shift_id, reference, note FROM supplier_credit_payments'), [
    [20_000, shiftId, 'INV-7', 'Initial payment at receipt'],
  ])
  // The opening float of 30000 less the 20000 handed to the supplier.
  assert.equal((await shop.call('control', 'activeShift', cashier)).expectedCash, 10_000)

  const events = shop.sql('SELECT event_type, payload_json FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', before)
  const line = ['product.updated', 'inventory.received']
  // The order is part of the contract: the debt comes first, then a pair for each line, then the
  // valuation of the whole purchase, and the payment last. The payloads below are picked by their
  // place in this list, so 2 is the first line's stock and 7 the valuation.
  assert.deepEqual(
    events.map(({ event_type }) => event_type),
    [
      'payable.created',
      ...line,
      ...line,
      ...line,
      'purchase.valued',
      'payable.payment_posted',
      'payable.payment_valued',
    ],
  )
  const payloads = events.map(({ payload_json }) => JSON.parse(payload_json))
  assert.partialDeepStrictEqual(payloads[0], { receipt_number: receiptNumber, amount: 51_800 })
  assert.partialDeepStrictEqual(payloads[2], { receipt_number: receiptNumber, quantity_delta: 18, display_quantity: 3 })
  assert.partialDeepStrictEqual(payloads[7], {
    receipt_id: payloads[0].receipt_id,
    acquisition_costs: [{ cost_type: 'TRANSPORT', amount_minor: 2500 }],
    lines: [33_963, 16_248, 4089].map((landed) => ({ landed_cost: { landed_base_amount_minor: landed } })),
  })
  assert.partialDeepStrictEqual(await shop.asOwner('control', 'listReceipts'), [
    { lineCount: 3, paidAmount: 20_000, settlementStatus: 'part_paid', acquisitionCost: 2500, landedTotal: 54_300 },
  ])
})

test('all lines of a delivery give a product one cost, which goods that came free leave as it is', async () => {
  const shop = await openBuyingShop({ now })
  // The cost stays text, as a form would send it. Twelve pieces equal one crate below, so free
  // goods weigh the same in either unit.
  const twelve = (unitCost: string) => ({ quantity: 12, unitCost })
  const crate = { quantity: 1, unitCost: '0', byCrate: true }
  const [heap, rest] = [
    { quantity: 1000, unitCost: '415' },
    { quantity: 20, unitCost: '200' },
  ]
  // Paid lines are averaged by quantity, whatever their order: (1000 × 415 + 20 × 200) / 1020 =
  // 411. Free goods are left out of the average, so 350 and 360 with a free crate between them
  // give 355, and transport falls on the paid pieces: (12 × 350 + 1200) / 12 = 450. Only a product
  // that has neither a cost nor a paid line takes its cost from the transport, 1200 / 12 = 100.
  const cases: [story: string, before: number, lines: (typeof crate | object)[], transport: string, after: number][] = [
    ['a little cheaper behind the heap', 340, [heap, rest], '0', 411],
    ['a little cheaper before the heap', 340, [rest, heap], '0', 411],
    ['after the paid ones', 340, [twelve('350'), twelve('0')], '0', 350],
    ['before the paid ones', 340, [twelve('0'), twelve('350')], '0', 350],
    ['between them, by the crate', 340, [twelve('350'), crate, twelve('360')], '0', 355],
    ['alone', 350, [crate], '0', 350],
    ['with transport to pay', 350, [twelve('0')], '1200', 350],
    ['beside paid ones that bear the transport', 340, [twelve('350'), twelve('0')], '1200', 450],
    ['without a cost so far', 0, [twelve('0')], '1200', 100],
    ['without a cost, before the first paid ones', 0, [twelve('0'), twelve('350')], '0', 350],
  ]
  for (const [name, costPrice, lines, amount, expected] of cases) {
    const { id: productId } = await shop.asOwner('products', 'create', { name, costPrice, sellingPrice: 500 })
    const units = { productId, displayUnit: 'crate', factorToBase: 12 }
    const { unitId } = (await shop.asOwner('products', 'saveUnitConversion', units)).at(-1)
    await shop.asOwner('control', 'createReceipt', {
      acquisitionCosts: [{ type: 'TRANSPORT', amount }],
      items: lines.map((line) => ({ productId, ...line, unitId: 'byCrate' in line ? unitId : null })),
    })
    // The product, the last line of the receipt and the last stock movement must agree on the
    // cost, even where the last line was a free one.
    const stored = `SELECT cost_price, (SELECT new_cost FROM stock_receipt_items ORDER BY id DESC LIMIT 1),
      (SELECT unit_cost FROM inventory_movements ORDER BY id DESC LIMIT 1) FROM products WHERE id = ${productId}`
    assert.deepEqual(rowsOf(shop, stored), [[expected, expected, expected]], name)
    // Each case brings at least 12 pieces, enough for this sale of 10. The profit shows that the
    // sale was valued at the same cost, for example 10 × (500 - 411) = 890.
    await shop.asOwner('sales', 'complete', { items: [{ productId, quantity: 10 }] })
    const { products } = await shop.asOwner('reports', 'get', { from: '2026-03-15', to: '2026-03-15' })
    const { grossProfit } = products.find(({ productName }: { productName: string }) => productName === name)
    assert.equal(grossProfit, 10 * (500 - expected), name)
  }
})

test('what is paid at the door opens no debt, whatever the currency', async () => {
  const shop = await openBuyingShop()
  const manager = await shop.staff('housekeeper')
  const deliver = (unitCost: string, terms: object) =>
    shop.call('control', 'createReceipt', manager, {
      items: [{ productId: shop.oil, quantity: 1, unitCost }],
      ...terms,
    })
  // Only cash can come from a till, so the wish is passed over and not refused.
  await deliver('25.95', { currency: 'usd', exchangeRate: '1300.5', paymentMethod: 'momo', fromTill: true })
  // Free goods need no payment, so the wish for a till is passed over here too, though no shift is
  // open and a manager may not use one.
  await deliver('0', { fromTill: true })
  // A debt that is paid in full at once is still opened as a debt, unlike the two deliveries
  // before it.
  await deliver('900', { supplierId: shop.supplierId, paymentStatus: 'credit', initialPaymentAmount: 900 })
  const paid = { paymentStatus: 'paid', settlementStatus: 'paid', outstanding: 0 }
  // The newest comes first. The dollars are turned into francs once and rounded: 25.95 × 1300.5 =
  // 33747.975, so 33748.
  assert.partialDeepStrictEqual(await shop.call('control', 'listReceipts', manager), [
    { ...paid, creditOpened: 1, paidAmount: 900, paymentMethodLabel: null },
    { ...paid, creditOpened: 0, totalPurchaseValue: 0, paymentMethodLabel: null },
    { ...paid, creditOpened: 0, paidAmount: 33_748, originalTotal: '25.95', originalCurrency: 'USD', shiftId: null },
  ])
  // Only the third receipt was announced as a debt.
  assert.deepEqual(rowsOf(shop, "SELECT local_id FROM sync_entity_map WHERE entity_type = 'payable'"), [['3']])
})

test('a refused delivery leaves nothing behind', async () => {
  const shop = await openBuyingShop()
  const manager = await shop.staff('housekeeper')
  const item = { productId: shop.oil, quantity: 2, unitCost: '1500' }
  const good = { supplierId: shop.supplierId, items: [item] }
  // Switched off beforehand for the case below in which the method of the first payment is card.
  // That method is the one checked, although paymentMethod names cash.
  await shop.asOwner('payments', 'update', { code: 'card', label: 'Card', isActive: false })
  // Each case changes one thing about a delivery that is otherwise good, worth 2 × 1500 = 3000, so
  // 3001 is the smallest excess. A blank cost is refused and not read as 0, which would pass for
  // free goods. A huge quantity is refused even at a cost of 0.
  const refused: [changes: object, message: string][] = [
    [{ supplierId: 99 }, 'Supplier is unavailable'],
    [{ items: [] }, 'Add at least one item to the supplier delivery'],
    [{ paymentMode: 'debt', supplierId: null }, 'Choose the supplier before recording a supplier debt'],
    [{ items: [item, null] }, 'A selected inventory item is unavailable'],
    [{ items: [{ ...item, quantity: 1.5 }] }, 'Oil quantity must be a whole number for pcs'],
    [{ items: [{ ...item, unitCost: ' ' }] }, 'Oil: purchase unit cost is required'],
    // A barcode that was scanned into the wrong field.
    [{ items: [{ ...item, unitCost: '6001234567890' }] }, 'Amount is too large'],
    [{ items: [{ ...item, quantity: '6001234567890', unitCost: '0' }] }, 'Amount is too large'],
    [{ currency: 'USD' }, 'Exchange rate must be a non-negative decimal amount'],
    [
      { paymentMode: 'debt', initialPaymentAmount: 3001 },
      'Amount paid now cannot exceed the supplier purchase total of 3000 RWF',
    ],
    [{ paymentMethod: 'cash', initialPaymentMethod: 'card' }, 'Selected payment method is disabled'],
    [{ fromTill: true, shiftId: 5 }, 'Choose an open cashier till for this supplier payment'],
  ]
  const deliver = (changes: object, token = shop.owner) =>
    shop.call('control', 'createReceipt', token, { ...good, ...changes })
  for (const [changes, message] of refused) await refuses(deliver(changes), message, message)
  await refuses(deliver({ fromTill: true }, manager), 'Only the Owner can link a supplier payment to a cashier till')
  await refuses(deliver({}, await shop.staff('salesperson')), 'Access denied')
  shop.sql('UPDATE business_settings SET debts_enabled = 0')
  await refuses(deliver({ paymentMode: 'debt' }), 'Supplier credit is disabled by the Owner in Settings')
  // Also when it fails after its stock has moved.
  shop.sql("CREATE TRIGGER full BEFORE INSERT ON cost_history BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  // The cost goes from 1700 to 1500, so a history row is due and the trigger fires. This delivery
  // is not on debt, so the setting switched off above doesn't stop it earlier.
  await refuses(deliver({}), 'disk full')
  // The one check covers the whole test: stock, cost and receipts are as they were at the start,
  // after the refusals and the broken write alike.
  assert.deepEqual(
    rowsOf(shop, 'SELECT stock_quantity, cost_price, (SELECT COUNT(*) FROM stock_receipts) FROM products LIMIT 1'),
    [[7, 1700, 0]],
  )
})
