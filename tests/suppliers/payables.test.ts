/*
 * Follows supplier debts from the receipt that opens them to the payment that settles them. A debt
 * is opened through createReceipt, paid through recordPayment and read back through get or list,
 * so the tests hold these calls to one another. Between them they cover foreign currency,
 * rounding, tills, the owner's settings and the order of the list. The amounts owed carry over
 * from one step to the next within a test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { type BuyingShop, openBuyingShop, rowsOf } from '../support/purchases.ts'

// Whether a debt is overdue depends on the local day, so the zone is fixed for whatever machine
// runs this.
process.env.TZ = 'Africa/Kigali'

/**
 * Opens a debt for oil, one item for each pair of quantity and cost. The terms are spread last and
 * can replace the defaults, even the payment mode, which is how a receipt without a debt is made
 * below.
 */
function owe(shop: BuyingShop, lines: readonly (readonly [quantity: number, unitCost: string])[], terms: object = {}) {
  const items = lines.map(([quantity, unitCost]) => ({ productId: shop.oil, quantity, unitCost }))
  return shop.asOwner('control', 'createReceipt', { supplierId: shop.supplierId, paymentMode: 'debt', items, ...terms })
}

test('a debt in dollars falls at the rate of its invoice, whatever the dollars cost', async () => {
  const shop = await openBuyingShop()
  const { receiptId, receiptNumber, total } = await owe(shop, [[8, '12.50']], {
    currency: 'USD',
    exchangeRate: '1420',
    acquisitionCosts: [{ type: 'BANK_FEE', amount: '3000' }],
  })
  // The debt is 8 × 12.50 × 1420 = 142000. The bank fee belongs to the cost of the goods, (142000
  // + 3000) / 8 = 18125, but is not owed to the supplier.
  assert.deepEqual([total, rowsOf(shop, 'SELECT cost_price FROM products')[0]], [142_000, [18_125]])
  const pay = (amount: string, changes: object) =>
    shop.asOwner('payables', 'recordPayment', { receiptNumber, amount, paymentCurrency: 'USD', ...changes })

  // These run before any payment, while 100.00 dollars are still owed, so 100.01 is one cent too
  // much.
  const refused: [amount: string, changes: object, message: string][] = [
    ['40', {}, 'Exchange rate must be a non-negative decimal amount'],
    ['100.01', { paymentExchangeRate: '1400' }, 'Payment exceeds the outstanding supplier balance'],
    [
      '40',
      { paymentExchangeRate: '1400', fromTill: true },
      'Only base-currency cash payments can be linked to a cashier till',
    ],
    ['40', { receiptNumber: 'GRN-0' }, 'Supplier receipt GRN-0 not found'],
  ]
  for (const [amount, changes, message] of refused) await refuses(pay(amount, changes), message, message)

  // The debt falls by 40 × 1420 = 56800 to 85200, though the dollars cost 40 × 1450 = 58000. Both
  // figures are kept, and the balance follows only the first.
  assert.partialDeepStrictEqual(await pay('40', { paymentExchangeRate: '1450' }), {
    originalAmount: '40.00',
    actualBaseAmount: 58_000,
    outstanding: 85_200,
    settlementStatus: 'part_paid',
  })
  await pay('60.00', { paymentExchangeRate: '1400' })
  // The newest payment comes first. It clears 60 × 1420 = 85200 for 84000 actually paid, and
  // nothing is left of the debt although the two rates differ.
  assert.partialDeepStrictEqual(await shop.asOwner('payables', 'get', receiptId), {
    paymentStatus: 'paid',
    outstanding: 0,
    originalTotal: '100.00',
    payments: [
      { amount: 85_200, actualBaseAmountMinor: 84_000, originalPaymentAmount: '60.00' },
      { amount: 56_800, actualBaseAmountMinor: 58_000, paidBy: 'Aline Uwase' },
    ],
  })
  await refuses(pay('1', { paymentExchangeRate: '1400' }), 'Supplier outstanding balance is invalid')
})

test('paying the invoiced amount settles a debt of rounded lines, at once or in parts', async () => {
  const shop = await openBuyingShop()
  // Five lines of 10.01 make 50.05, but rounding line by line and rounding the sum give different
  // francs, which is what the cases turn on.
  const lines = Array.from({ length: 5 }, () => [1, '10.01'] as const)
  // At 180.35 the lines make 5 × 1805 = 9025 and the sum 9027; at 180.40 they make 5 × 1806 = 9030
  // and the sum 9029. A plain conversion would thus be too much once and too little once. The last
  // case pays line by line.
  const cases: [exchangeRate: string, amounts: string[]][] = [
    ['180.35', ['50.05']],
    ['180.40', ['50.05']],
    ['180.35', ['10.01', '10.01', '10.01', '10.01', '10.01']],
  ]
  for (const [exchangeRate, amounts] of cases) {
    const { receiptId } = await owe(shop, lines, { currency: 'CNY', exchangeRate })
    // The rate of the payment differs from both invoice rates, so that it can't help the balance
    // to reach 0.
    const terms = { receiptId, paymentCurrency: 'CNY', paymentExchangeRate: '181' }
    for (const amount of amounts) await shop.asOwner('payables', 'recordPayment', { ...terms, amount })
    assert.equal((await shop.asOwner('payables', 'get', { receiptId })).outstanding, 0, `${exchangeRate} ${amounts}`)
  }
})

test('only the owner pays a debt from a till, and only while debts are on', async () => {
  const shop = await openBuyingShop()
  const manager = await shop.staff('housekeeper')
  await shop.asOwner('control', 'openShift', { openingFloat: 9000 })
  const { receiptId, receiptNumber } = await owe(shop, [[2, '1500']])
  // Shift 1 is the one opened above, the first in this shop. The changes come last, so another
  // receipt can be put in place of this one.
  const pay = (token: string, changes: object) =>
    shop.call('payables', 'recordPayment', token, { receiptId, amount: '1000', fromTill: true, shiftId: 1, ...changes })
  await refuses(pay(manager, {}), 'Only the Owner can link a supplier payment to a cashier till')
  // With momo the till is passed over, so the manager may pay, and the reference is kept.
  await pay(manager, { paymentMethod: 'momo', reference: 'MM-7' })
  // Whoever opens the supplier's next debt learns of it, too.
  const next = await owe(shop, [[1, '500']])
  assert.deepEqual((await shop.asOwner('payables', 'get', next)).supplierReferences, ['MM-7'])
  // Together with the 1000 by momo this settles the 3000. Only these 2000 left the drawer, so the
  // till shows a single movement.
  await pay(shop.owner, { amount: '2000' })
  assert.deepEqual(rowsOf(shop, 'SELECT movement_type, amount, reason, stock_receipt_id FROM shift_cash_movements'), [
    ['OUT', 2000, `Supplier debt payment ${receiptNumber}`, receiptId],
  ])

  // The answer of this receipt is passed on whole: its receiptId replaces the one in pay, and get
  // reads it from there as well.
  const paid = await owe(shop, [[1, '500']], { paymentMode: 'paid' })
  await refuses(pay(shop.owner, paid), 'This supplier receipt was not opened as debt')
  await refuses(shop.asOwner('payables', 'get', paid), 'This supplier receipt was not opened as debt')
  shop.sql('UPDATE business_settings SET debts_enabled = 0')
  await refuses(shop.asOwner('payables', 'list'), 'Debts / Amadeni are disabled by the Owner in Settings')
})

test('debts are listed overdue first, by the calendar of the shop', async () => {
  const shop = await openBuyingShop({ now: new Date('2026-03-14T22:30:00Z') })
  // In UTC it is still the 14th, and a list by that calendar would find nothing overdue. The debt
  // called settled has the earliest date but is paid in full, 500 of 500, so it must not count as
  // overdue.
  const debts: [supplierReference: string, dueDate: string, initialPaymentAmount: number][] = [
    ['today', '2026-03-15', 0],
    ['settled', '2026-03-01', 500],
    ['yesterday', '2026-03-14', 100],
    ['later', '2026-04-01', 0],
  ]
  for (const [supplierReference, dueDate, initialPaymentAmount] of debts)
    await owe(shop, [[1, '500']], { supplierReference, dueDate, initialPaymentAmount })
  await owe(shop, [[1, '500']], { paymentMode: 'paid' })
  // The receipts were made out under the old name. A search has to find them by that one and by
  // the new one.
  shop.sql("UPDATE suppliers SET name = 'Hill Traders'")
  // Without a scope only open debts are listed. With all, the overdue one leads and the rest
  // follow by due date, the settled one among them. The receipt paid at once appears in none of
  // the lists, and 00004 is the end of the fourth receipt's number.
  const lists: [filter: object, references: string[]][] = [
    [{}, ['yesterday', 'today', 'later']],
    [{ scope: 'overdue' }, ['yesterday']],
    [{ scope: 'paid' }, ['settled']],
    [{ scope: 'all', search: 'lake' }, ['yesterday', 'settled', 'today', 'later']],
    [{ search: 'hill' }, ['yesterday', 'today', 'later']],
    [{ search: '00004' }, ['later']],
  ]
  for (const [filter, references] of lists) {
    const { rows, total } = await shop.asOwner('payables', 'list', filter)
    const listed = rows.map(({ supplierReference }: { supplierReference: string }) => supplierReference)
    assert.deepEqual([listed, total], [references, references.length], JSON.stringify(filter))
  }
})
