/*
 * Takes customer orders through delivery, invoice, payment, credit and refund, and checks amounts,
 * stock and refusals along the way. Each test opens its own firm and acts through the object that
 * ordered returns, so a step sets the limits for the next: what was accepted bounds the invoice,
 * what is outstanding bounds the payment, and what was overpaid bounds the refund. Much of it is
 * about rounding, where parts must add up to the whole in cents and in francs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { apportion, type Measured } from '../../src/purchase_orders/amounts.ts'
import { password, refuses } from '../support/business.ts'
import { openOrderingFirm, refusesEach } from '../support/customerOrders.ts'
import { rowsOf } from '../support/purchases.ts'

const notBillable = 'Invoice quantity exceeds accepted delivered quantity or was already invoiced'

test('ten paper are ordered, delivered in two parts, invoiced, paid, and one of them taken back', async () => {
  const { shop, ordered, ask, stock, grace, eric } = await openOrderingFirm()
  const po = await ordered({}, grace)
  assert.partialDeepStrictEqual(po.order, { netMinor: 50_000, taxMinor: 9000, grossMinor: 59_000 })
  assert.equal(stock(), 100)

  const sent = await po.dispatch(6, { proofReference: 'DN-A' }, eric)
  // The same delivery reference in other letters counts as a repeat: it returns the first result,
  // and the stock below falls by 6 once, not twice.
  assert.deepEqual(await po.dispatch(6, { proofReference: 'dn-a' }, eric), sent)
  await refuses(po.dispatch(5, {}, eric), 'Warehouse delivery exceeds PO remaining quantity')
  const corrections =
    "SELECT quantity_delta, unit_cost, reference, note FROM inventory_movements WHERE movement_type = 'CORRECTION'"
  assert.deepEqual(rowsOf(shop, corrections), [
    [-6, 3000, po.order.orderNumber, 'Signed delivery DN-A line 1 to Bursar'],
  ])
  assert.equal(stock(), 94)

  await refuses(po.invoice(7), notBillable)
  assert.partialDeepStrictEqual(await po.invoice(6, {}, grace), { grossMinor: 35_400, status: 'unpaid' })
  assert.equal((await po.pay(35_400, {}, grace)).status, 'paid')
  await po.takeBack(1, {}, eric)
  assert.equal(stock(), 95)
  // One piece is 5000 and 900 tax. The invoice was paid in full, so the whole credit of 5900 is
  // owed back, and the refund turns the status to paid again.
  assert.partialDeepStrictEqual(await po.credit(1), { creditedMinor: 5900, refundDueMinor: 5900, status: 'refund_due' })
  assert.equal((await po.refund(5900)).status, 'paid')

  await po.dispatch(4, {}, eric)
  assert.equal(stock(), 91)
  // The piece taken back doesn't lower the delivered quantity: 6 and 4 make 10, of which 6 are
  // invoiced and 4 can be. The stock does count it: 100 - 6 + 1 - 4 = 91.
  assert.partialDeepStrictEqual((await po.read('billing')).lines, [
    { deliveredQuantity: 10, invoicedQuantity: 6, returnedAwaitingReplacement: 1, billableQuantity: 4 },
  ])
  assert.equal((await po.invoice(4)).grossMinor, 23_600)
  // The credit and the refund are both taken off: 35,400 - 5900 + 23,600 = 53,100 invoiced, and
  // 35,400 - 5900 = 29,500 paid.
  assert.partialDeepStrictEqual(await ask('billingSummary'), {
    invoiceCount: 2,
    balances: [{ currencyCode: 'RWF', invoicedBase: 53_100, paidBase: 29_500, outstandingBase: 23_600, orderCount: 1 }],
  })
  await refuses(po.cancel(1), /^This PO has operational delivery, invoice or posted sale records/)

  assert.throws(() => shop.sql('DELETE FROM customer_po_billing_refunds_v24'), /billing facts are immutable/)
  // Billing rows can't be deleted one by one, but the owner's reset must still get past that and
  // clear the orders.
  await shop.asOwner('settings', 'resetBusiness', { password, confirmation: 'RESET BUSINESS' })
  assert.deepEqual(rowsOf(shop, 'SELECT COUNT(*) FROM customer_orders_v24'), [[0]])
})

test('a barcode in the exchange rate is not invoiced, where it would stop the sum of all receivables', async () => {
  const { ordered, ask, paperLine } = await openOrderingFirm()
  const lines = [{ ...paperLine, unitPriceMinor: 5_000_000 }]
  const po = await ordered({ currencyCode: 'USD', exchangeRateScaled: 6161100123456, lines })
  await po.accept(10)
  // The order itself is captured with this rate; the limit is met when 59,000,000 cents are turned
  // into francs. The summary must still answer afterwards, and must count no invoice.
  await refuses(po.invoice(10), 'Amount is too large')
  assert.equal((await ask('billingSummary')).invoiceCount, 0)
})

test('parts of a line, and parts of a payment in dollars, add up to the whole', async () => {
  const { ordered, ask } = await openOrderingFirm()
  const line = { kind: 'goods', description: 'Ink', unit: 'litre', quantity: 0.3, unitPriceMinor: 333 }
  const dollars = { currencyCode: 'USD', exchangeRateScaled: 1_350_000_000, lines: [line] }
  const po = await ordered(dollars)
  await po.accept(0.3)
  const invoices = [await po.invoice(0.1), await po.invoice(0.1), await po.invoice(0.1)]
  // The whole is 0.3 × 333 = 99.9, so 100 net, 18 tax and 118 gross. The three gross parts are 39,
  // 40 and 39 cents, and at 13.5 francs a cent 526.5 is rounded up to 527.
  assert.deepEqual(
    invoices.map(({ netMinor, taxMinor, grossBase }) => [netMinor, taxMinor, grossBase]),
    [
      [33, 6, 527],
      [34, 6, 540],
      [33, 6, 527],
    ],
  )
  // All of the 0.3 is invoiced by now. One millionth more still passes, a second one doesn't.
  await po.invoice(0.000001)
  await refuses(po.invoice(0.000001), notBillable)

  // Each cent is 13.5 francs: rounded apart, three parts would come to 528.
  assert.partialDeepStrictEqual(await po.pay(13), { status: 'part_paid', paidBase: 176 })
  await po.pay(13)
  assert.partialDeepStrictEqual(await po.pay(13), { status: 'paid', paidBase: 527, outstandingBase: 0 })
  // Two halves of 0.05 must clear the 40 cents of the second invoice exactly, in francs as well.
  // What was credited doesn't become billable again, as the next check shows.
  await po.credit(0.05, { invoiceId: 2 })
  assert.partialDeepStrictEqual(await po.credit(0.05, { invoiceId: 2 }), { status: 'credited', netBilledBase: 0 })
  assert.equal((await po.read('billing')).lines[0].billableQuantity, 0)

  // 118 cents less 39 less 79 are nothing; their francs are one too many.
  const credited = await ordered(dollars)
  await credited.accept(0.3)
  const { id: invoiceId } = await credited.invoice(0.3)
  await credited.credit(0.1, { invoiceId })
  assert.partialDeepStrictEqual(await credited.pay(79, { invoiceId }), { status: 'paid', paidBase: 1067 })
  // The 527 francs are the first order's third invoice, which nobody paid. The odd franc of the
  // second order shows up neither as a refund due nor as a lower balance.
  assert.partialDeepStrictEqual((await ask('billingSummary')).balances, [{ outstandingBase: 527, refundDueBase: 0 }])
})

test('half an order costs half, and no part is taxed below nothing', async () => {
  const { ordered, assignTax } = await openOrderingFirm()
  await assignTax()
  const po = await ordered()
  const lines = [{ lineId: po.lineId, quantity: 5 }]
  // Here the tax lies within the price: 50,000 is 42,373 net and 7627 tax. Half of each ends in
  // .5, and rounding both up would give 25,001, so the gross has to be kept at 25,000.
  assert.equal((await po.amend(1, { lines })).grossMinor, 25_000)
  const whole = await ordered()
  await whole.accept(10)
  assert.equal((await whole.invoice(5)).grossMinor, 25_000)
  assert.equal((await whole.invoice(5)).grossMinor, 25_000)
  assert.equal((await whole.credit(2.5)).creditedMinor, 12_500)

  const amounts = (quantity: number, netMinor: number, taxMinor: number): Measured => {
    return { quantity, netMinor, taxMinor, grossMinor: netMinor + taxMinor }
  }
  // Older versions took a franc too much for the first half.
  assert.deepEqual(apportion(amounts(10, 42_373, 7627), 5, [amounts(5, 21_187, 3814)]), {
    netMinor: 21_186,
    taxMinor: 3813,
    grossMinor: 24_999,
  })
  const parts: Measured[] = []
  // The share is worked out before push runs, so parts holds only the earlier ones. Rounding
  // running totals of net and gross apart would give 33, 34, 33 and 34, 33, 34, and so a tax of -1
  // in the middle. The expected taxes are 0, 1 and 0, and the sums stay 100 and 1.
  for (const quantity of [1, 1, 1]) parts.push({ quantity, ...apportion(amounts(3, 100, 1), quantity, parts) })
  assert.deepEqual(parts, [amounts(1, 34, 0), amounts(1, 32, 1), amounts(1, 34, 0)])
})

test('each fact of an invoice is checked, and recorded once', async () => {
  const { ordered, grace, eric } = await openOrderingFirm()
  const [po, other] = [await ordered(), await ordered()]
  const one = { lineId: po.lineId, quantity: 1 }
  await po.dispatch(4)
  await po.invoice(2, { requestId: 'i' })
  await po.pay(10_000, { requestId: 'p', reference: 'BK-A' })
  await po.credit(1, { requestId: 'c', creditDate: '2026-12-05' })
  // The refund carries the reference of the payment above: payments and refunds don't clash with
  // each other, only with their own kind.
  const refund = { requestId: 'r', paymentDate: '2026-12-05', reference: 'BK-A' }
  const state = await po.refund(100, refund)
  // A repeated request records nothing and answers with the present state, after the refund, not
  // with the state in which it was first answered.
  for (const repeat of [
    po.invoice(2, { requestId: 'i' }),
    po.pay(10_000, { requestId: 'p', reference: 'BK-A' }),
    po.credit(1, { requestId: 'c', creditDate: '2026-12-05' }),
    po.refund(100, refund),
  ])
    assert.deepEqual(await repeat, state)

  await refuses(po.read('billing', eric), 'Owner Tender permission required: financial')
  await refuses(po.credit(1, {}, grace), 'Access denied')
  // A request ID belongs to whoever sent it first, so the same content from grace is no repeat.
  await refuses(po.invoice(2, { requestId: 'i' }, grace), 'Invoice request replay mismatch')
  await refusesEach(
    (change) => po.invoice(1, change),
    [
      [{ orderId: '1' }, 'A valid record ID is required'],
      [{ dueDate: '2026-11-30' }, 'Invoice dates precede the order or issue date'],
      [{ issueDate: '2027-02-29' }, 'A valid date is required'],
      [{ lines: [one, one] }, 'Invoice line is missing, repeated or belongs to another PO'],
      [{ lines: [{ ...one, lineId: other.lineId }] }, 'Invoice line is missing, repeated or belongs to another PO'],
    ],
  )
  await refusesEach(
    (change) => po.credit(1, change),
    [
      [{ creditDate: '2026-11-30' }, 'Credit date precedes invoice'],
      [{ lines: [one, one] }, 'Credit line does not belong to this invoice or is repeated'],
      [{ lines: [{ ...one, quantity: 1.000001 }] }, 'Credit quantity exceeds invoiced quantity not yet credited'],
    ],
  )
  // Two pieces cost 11,800 and one was credited, which leaves 5900. Of the 10,000 paid, 4100 were
  // too much, and 100 went back already, so 4000 is the most that can be refunded.
  await refusesEach(
    (change) => po.refund(4000, { paymentDate: '2026-12-05', ...change }),
    [
      [{ amountMinor: 4001 }, 'Refund amount exceeds the credited customer overpayment'],
      [{ paymentDate: '2026-12-04' }, 'Refund date precedes the invoice or credit'],
      [{ reference: 'bk-a' }, 'Refund reference was already recorded'],
    ],
  )
  await po.invoice(1)
  // The same payment reference is allowed on another invoice. It leaves 5000 of 5900 open, the
  // limit that 5001 breaks below.
  await po.pay(900, { invoiceId: 2, reference: 'BK-A' })
  await refusesEach(
    (change) => po.pay(5000, { invoiceId: 2, ...change }),
    [
      [{ orderId: other.orderId }, 'Invoice does not belong to this Customer PO'],
      [{ amountMinor: 5001 }, 'Collection amount exceeds invoice outstanding balance'],
      [{ paymentDate: '2026-11-30' }, 'Payment date precedes invoice date'],
      [{ paymentMethod: 'Bank' }, 'Unsupported payment method'],
      [{ reference: 'bk-a' }, 'This payment reference was already recorded for this invoice'],
    ],
  )
})
