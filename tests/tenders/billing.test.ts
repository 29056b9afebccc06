/*
 * Checks the money side of a won tender: invoices, collections, credits and refunds in francs and
 * dollars, and the sums that the register, the dashboard and the finance summary draw from them.
 * Amounts are given in minor units of their own currency and kept beside their value in francs, so
 * much here turns on where a value is rounded. An invoice must exist before it can be collected or
 * corrected, and a refund needs money to give back. Many calls name invoice 1, which is the first
 * one made in a fresh shop.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { dollars, openTradingShop, service } from '../support/tenders.ts'

process.env.TZ = 'Africa/Kigali'
// Already the 15th in the shop.
const now = new Date('2026-03-14T22:30:00Z')

/**
 * The requestId is built from kind and reference, so the same pair counts as the same request
 * again. The invoice is fixed, so the caller's shop must have made one before.
 */
const correction = (kind: string, amountMinor: number, reference: string) => ({
  invoiceId: 1,
  kind,
  amountMinor,
  reason: 'Agreed',
  reference,
  requestId: `${kind} ${reference}`,
})

test('dollars, a credit and a refund', async () => {
  const shop = await openTradingShop({ now })
  const { change } = shop
  // 10 000 cents at 13 francs are 130 000 net. Tax of 1800 cents adds 23 400, which makes 153 400
  // gross.
  const won = await shop.won([{ ...service, quotedUnitPriceMinor: 10_000 }], dollars)
  const { id: tenderId } = await shop.dispatchAll(won)
  await change('deliveryStatus', { deliveryId: 1, status: 'accepted' })
  assert.partialDeepStrictEqual((await change('invoice', { tenderId })).invoices, [
    { gross_minor: 11_800, net_base: 130_000, tax_base: 23_400, gross_base: 153_400, status: 'unpaid' },
  ])
  // Nothing has been collected yet, so not even 1 can be refunded.
  await refuses(change('correctInvoice', correction('refund', 1, 'B-1')), /^Refund exceeds/)
  assert.equal((await change('collection', { invoiceId: 1, amountMinor: 1800 })).invoices[0]?.status, 'part_paid')
  const francs = { invoiceId: 1, currencyCode: 'RWF' }
  // The 1800 cents paid off 23 400 of 153 400 francs. Exactly 130 000 are left, and a franc more
  // is refused.
  await refuses(change('collection', { ...francs, amountMinor: 130_001 }), /^Collection exceeds invoice outstanding/)
  await change('collection', { ...francs, amountMinor: 130_000 })

  const credit = correction('credit', 5900, 'CN-7')
  const credited = await change('correctInvoice', credit)
  // Sent again with the same requestId and values, the credit answers as before and isn't booked
  // twice.
  assert.deepEqual(await change('correctInvoice', credit), credited)
  // The credit is 5900 cents, or 76 700 francs. The invoice was paid in full, so that sum is owed
  // back to the customer. Of it 5000 cents are net, which takes the invoiced net from 130 000 to
  // 65 000.
  assert.partialDeepStrictEqual(credited.financials, { refundDueBase: 76_700, invoicedNetBase: 65_000 })
  // The first keeps the old requestId with another amount. The second has a new requestId, but its
  // reference differs from a recorded one by case alone. The third asks for 5901 cents when 11 800
  // − 5900 = 5900 are left.
  for (const [input, message] of [
    [{ ...credit, amountMinor: 1 }, 'Request already used with different correction values'],
    [correction('credit', 1, 'cn-7'), 'This reference is already recorded'],
    [correction('credit', 5901, 'CN-8'), 'Credit exceeds remaining invoice amount'],
  ] as const)
    await refuses(change('correctInvoice', input), message)
  const close = () => change('setStatus', { tenderId, status: 'closed' })
  await refuses(close(), 'Collect or settle the outstanding tender balance before closing')
  // The refund is given in francs, unlike the credit, which was in the invoice's cents. It may
  // carry the credit's reference, since the two are of different kinds.
  await change('correctInvoice', correction('refund', 76_700, 'CN-7'))
  await close()

  // Finance goes by the shop's day, so money taken at this moment belongs to the 15th, although
  // the documents are numbered by the 14th. A day without payments still answers with a row of
  // zeros.
  const payments = async (day: string) =>
    (await shop.asOwner('finance', 'summary', { from: day, to: day })).tenderPayments
  const today = await payments('2026-03-15')
  const settled = { currencyCode: 'RWF', precision: 0, outstandingBase: 0, refundDueBase: 0 }
  assert.deepEqual(today.balances, [
    { ...settled, receivedBase: 153_400, collectionCount: 2, refundedBase: 76_700, netReceivedBase: 76_700 },
  ])
  assert.partialDeepStrictEqual(today.recentCollections, [
    { baseAmount: 130_000, customerName: 'Huye District' },
    { originalAmountMinor: 1800, currencyCode: 'USD' },
  ])
  assert.deepEqual((await shop.asOwner('dashboard', 'get')).tenderPayments, today)
  assert.deepEqual((await payments('2026-03-14')).balances, [
    { ...settled, receivedBase: 0, collectionCount: 0, refundedBase: 0, netReceivedBase: 0 },
  ])
})

test("another currency never takes the tender's or the invoice's rate", async () => {
  const shop = await openTradingShop()
  const { id: tenderId } = await shop.won([service])
  await shop.change('invoice', { tenderId })
  // The last case sets a dollar at 0.4 francs, so one cent comes to no whole franc, and that is
  // refused too. With expectedInvoices a caller says how many invoices it has seen, and 0 is out
  // of date here.
  for (const [method, input, message] of [
    ['invoice', { tenderId, currencyCode: 'USD', grossMinor: 10_000 }, 'Exchange rate must be greater than zero'],
    ['invoice', { tenderId, ...dollars }, 'Invoice gross amount must be zero or greater'],
    ['invoice', { tenderId, grossMinor: 10, netMinor: 8, taxMinor: 1 }, 'Invoice net plus tax must equal gross'],
    ['invoice', { tenderId, expectedInvoices: 0 }, /^This tender has been billed meanwhile/],
    ['collection', { invoiceId: 1, currencyCode: 'USD', amountMinor: 100 }, 'Exchange rate must be greater than zero'],
    ['collection', { invoiceId: 1, ...dollars, exchangeRateScaled: 400_000, amountMinor: 1 }, /^Collection exceeds/],
  ] as const)
    await refuses(shop.change(method, input), message)
  // An invoice keeps the base currency it was made in. Once that differs from the shop's, its
  // francs can't be compared with new money, so the collection is refused.
  shop.sql("UPDATE tender_invoices SET base_currency = 'KES'")
  await refuses(shop.change('collection', { invoiceId: 1, amountMinor: 1 }), /invoice historical base currency/)

  // Each lesson's tax was rounded in the bid: only an invoice over all of it, in its currency, has their sum.
  const lessons = await shop.won(Array(7).fill({ ...service, quotedUnitPriceMinor: 703 }))
  for (const [terms, tax] of [
    [{}, 889],
    [{ grossMinor: 5810 }, 889],
    [{ grossMinor: 5810, ...dollars }, 886],
  ] as const)
    assert.equal((await shop.change('invoice', { tenderId: lessons.id, ...terms })).invoices[0]?.tax_minor, tax)
})

test('credits and payments in parts come to the invoice exactly', async () => {
  const shop = await openTradingShop()
  const { id: tenderId } = await shop.won([service])
  const rate = { currencyCode: 'USD', exchangeRateScaled: 333_333_333 }
  await shop.change('invoice', { tenderId, ...rate, grossMinor: 3, netMinor: 2, taxMinor: 1, expectedInvoices: 0 })
  // A cent is 3.33 francs and the invoice 10. Each credit takes the rounded running total less
  // what was credited before: 3, then 7 − 3 = 4, then 10 − 7 = 3. Rounded one by one they would
  // make 9 and leave a franc open for good.
  for (const reference of ['A', 'B', 'C']) await shop.change('correctInvoice', correction('credit', 1, reference))
  const { invoiceCorrections, invoices } = await shop.change('get', { tenderId })
  assert.deepEqual(
    invoiceCorrections.map((credit) => [credit.net_base, credit.tax_base, credit.gross_base]),
    [
      [2, 1, 3],
      [3, 1, 4],
      [2, 1, 3],
    ],
  )
  assert.partialDeepStrictEqual(invoices, [{ net_gross_base: 0, net_net_base: 0, net_tax_base: 0, status: 'paid' }])

  const terms = { currencyCode: 'USD', exchangeRateScaled: 1_302_500_000 }
  // Makes an invoice, pays it in parts and returns the francs still open. The new invoice is read
  // at index 0, as the latest comes first. lastRate applies to the last part alone, and undefined
  // leaves the invoice's own rate.
  const left = async (grossMinor: number, parts: readonly number[], lastRate?: number) => {
    let tender = await shop.change('invoice', { tenderId, ...terms, grossMinor })
    const invoiceId = tender.invoices[0]?.id
    for (const [part, amountMinor] of parts.entries()) {
      const exchangeRateScaled = part === parts.length - 1 ? lastRate : undefined
      tender = await shop.change('collection', { invoiceId, amountMinor, exchangeRateScaled })
    }
    return tender.invoices[0]?.outstanding_base
  }
  // Their francs come to one more than the invoice's, and to one less.
  assert.equal(await left(678_756, [203_626, 271_502, 203_628]), 0)
  // 48 cents at 13.025 are 625 francs, while each 16 cents round to 208, together 624. The last
  // part settles the invoice in cents, so it takes the odd franc with it.
  assert.equal(await left(48, [16, 16, 16]), 0)
  // 208 + 208 + 195 = 611, and 625 − 611 = 14 stay open, because the cents don't add up to the
  // invoice.
  assert.equal(await left(48, [16, 16, 15]), 14, 'a cent is owed')
  assert.equal(await left(48, [16, 16, 16], 1_302_400_000), 1, 'another day’s rate')
})

test('the register and the dashboard put first what needs work, and count no cancelled invoice', async () => {
  const shop = await openTradingShop()
  await shop.draft([], { title: 'No deadline' })
  await shop.draft([], { title: 'Overdue', deadline: '2020-01-01' })
  const lost = await shop.won([service], { title: 'Cancelled' })
  const { id: tenderId } = await shop.won([{ quantity: 10 }, service], { title: 'Won', deadline: '2030-01-01' })
  await shop.change('invoice', { tenderId, grossMinor: 11_800 })
  await shop.change('collection', { invoiceId: 1, amountMinor: 10_000 })
  await shop.change('cost', { tenderId, amountBase: 2500, costType: 'Transport' })
  await shop.change('invoice', { tenderId })
  // Cancelled by SQL, the second invoice must drop out of the sums. Otherwise more than 11 800
  // would show as invoiced.
  shop.sql("UPDATE tender_invoices SET status = 'cancelled' WHERE id = 2")
  await shop.change('invoice', { tenderId: lost.id })
  await shop.change('setStatus', { tenderId: lost.id, status: 'cancelled' })

  // Won work comes before drafts, though its deadline is years later. Among the drafts a deadline
  // comes before none, and the cancelled tender is last. Its invoice still stands, so its 6490
  // stay owed.
  assert.partialDeepStrictEqual(await shop.asOwner('tenders', 'list'), [
    { title: 'Won', lineCount: 2, readyLines: 1, invoicedGrossBase: 11_800, outstandingReceivableBase: 1800 },
    { title: 'Overdue', lineCount: 0, collectedBase: 0 },
    { title: 'No deadline' },
    { title: 'Cancelled', outstandingReceivableBase: 6490 },
  ])
  const { updatedAt: _, ...dashboard } = await shop.asOwner('tenders', 'dashboard')
  // Joins the values of each row in the order of their columns and leaves out the first two,
  // except in the pipeline. A column added or moved in these lists changes the texts below.
  const rows = Object.entries<object[]>(dashboard).map(([name, list]) => [
    name,
    list.map((row) =>
      Object.values(row)
        .slice(name === 'pipeline' ? 0 : 2)
        .join(' '),
    ),
  ])
  // The won tender is 60 500 net, 71 390 with tax. Its expected margin is 60 500 less 10 pieces at
  // 4000, so 20 500. The actual one is 10 000 net invoiced less 2500 for transport, so 7500.
  assert.deepEqual(Object.fromEntries(rows), {
    pipeline: ['cancelled 1 6490', 'draft 2 0', 'won 1 71390'],
    dueSoon: ['Overdue Huye District 2020-01-01 draft'],
    deliveries: ['Won 1 2'],
    receivables: ['Cancelled 6490', 'Won 1800'],
    profitability: ['Won 20500 7500'],
  })
})
