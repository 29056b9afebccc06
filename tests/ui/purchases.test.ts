/*
 * Compares what the buying screens work out with what the shop's own services book, and checks the
 * warnings given before a delivery or a tax group is saved. The first test runs a whole chain
 * against an opened shop: preview, receipt, outstanding debt, payment. The others call the form
 * functions with literals and need no shop.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outstandingInCurrency } from '../../src/ui/selling/control/payables/payment.ts'
import { unitDoubt } from '../../src/ui/selling/inventory/products.ts'
import { deliveryRequest, emptyTerms, previewDelivery } from '../../src/ui/selling/purchases/delivery.ts'
import { groupDraft, groupFormOf } from '../../src/ui/selling/tax/groupForm.ts'
import { openBuyingShop } from '../support/purchases.ts'

const base = { code: 'RWF', name: 'Franc', decimalPrecision: 0 }
const yuan = { code: 'CNY', name: 'Yuan', decimalPrecision: 2 }
/**
 * Only francs and yuan are on offer, so a delivery in any other currency has nothing to be
 * converted with.
 */
const choices = { suppliers: [], currencies: [base, yuan], base, mayPayFromTill: true }

test('a delivery is booked as it was previewed, and the amount offered for its debt settles it', async () => {
  const shop = await openBuyingShop()
  // Five equal lines make the place of rounding visible. At 180.35 a line is 1805.3035 francs:
  // five rounded lines make 9025, the rounded sum 9027. At 180.40 the lines round up instead, to
  // 9030 against 9029.
  const lines = Array.from({ length: 5 }, () => ({ productId: shop.oil, quantity: '1', unitCost: '10.01' }))
  const cases: [exchangeRate: string, amountPaidNow: string, offered: string][] = [
    ['180.35', '0', '50.05'],
    ['180.40', '0', '50.05'],
    // Some was paid in francs. Turned back by the rate, the rest is 40.03, which leaves two francs open.
    ['180.35', '1805', '40.04'],
  ]
  for (const [exchangeRate, amountPaidNow, offered] of cases) {
    const supplierId = String(shop.supplierId)
    const terms = { ...emptyTerms(), supplierId, currency: 'CNY', exchangeRate, mode: 'debt' as const, amountPaidNow }
    const preview = previewDelivery(terms, lines, choices, 'cash')
    const receipt = await shop.asOwner('control', 'createReceipt', deliveryRequest(terms, preview, 'cash', lines))
    // The request is built from the preview, yet the totals compared here come back from the
    // booking, so the two calculations must agree to the franc.
    assert.deepEqual([preview.baseValue, preview.outstanding], [receipt.total, receipt.outstanding])
    const amount = outstandingInCurrency(await shop.asOwner('payables', 'get', receipt), yuan, base)
    assert.equal(amount, offered)
    const payment = { ...receipt, amount, paymentCurrency: 'CNY', paymentExchangeRate: exchangeRate }
    // Nothing may remain, not even a franc lost in turning the debt into yuan and back.
    assert.equal((await shop.asOwner('payables', 'recordPayment', payment)).outstanding, 0)
  }
})

test('a delivery says what keeps it from being sent', () => {
  const debt = { supplierId: '1', mode: 'debt' } as const
  // The delivery is worth 2 × 500 = 1000. Paying 1001 is more than that; paying 1000 passes this
  // check, and the till is what is lacking next.
  const cases = [
    [{}, undefined],
    [{ mode: 'debt' }, 'supplier'],
    [{ currency: 'CNY' }, 'rate'],
    // Switched off since it was chosen.
    [{ currency: 'EUR' }, 'currency'],
    [{ ...debt, amountPaidNow: '1001' }, 'smallerPayment'],
    [{ ...debt, amountPaidNow: '1000', fromTill: true }, 'till'],
    // With nothing to pay the tick is out of sight, and must not count.
    [{ ...debt, fromTill: true }, undefined],
  ] as const
  for (const [changes, lacks] of cases) {
    const preview = previewDelivery(
      { ...emptyTerms(), ...changes },
      [{ quantity: '2', unitCost: '500' }],
      choices,
      'cash',
    )
    assert.equal(preview.lacks, lacks, JSON.stringify(changes))
  }
  const unpaid = previewDelivery(emptyTerms(), [{ quantity: '2', unitCost: '500' }], choices, '')
  assert.equal(unpaid.lacks, 'method', 'where the methods fail to load, nothing is booked as cash')
})

test('a cost is doubted where it must be for another unit', () => {
  // Texts come back in English and money as bare digits, so the expected sentences can be written
  // out.
  const session = { l: (english: string) => english, money: String }
  // The retail item is judged by its selling price: 9600 is 16 times 600. The stock items, which
  // have none, are judged by the cost so far: three times 900 passes, fifty times does not.
  const cases = [
    ['retail', { sellingPrice: 600, purchaseCost: 400 }, '600', undefined],
    ['retail', { sellingPrice: 600, purchaseCost: 400 }, '9600', '1 kg sells for 600.'],
    // A dear season, and a sack of 50 kg.
    ['stock', { sellingPrice: 0, purchaseCost: 900 }, '2700', undefined],
    ['stock', { sellingPrice: 0, purchaseCost: 900 }, '45000', '1 kg has cost 900 so far.'],
    // The first delivery, and the inventory manager's, who is told no costs.
    ['stock', { sellingPrice: 0, purchaseCost: 0 }, '45000', undefined],
    ['stock', { sellingPrice: 0 }, '45000', undefined],
  ] as const
  for (const [itemType, unit, cost, fact] of cases) {
    const doubt = unitDoubt(session, { itemType }, { displayUnit: 'kg', ...unit }, cost)
    assert.equal(doubt, fact && `${fact} Is the cost for another unit?`)
  }
})

test('a tax rate has at most two decimals, and a standard-rated group some tax', () => {
  const draft = (rate: string) =>
    groupDraft({ ...groupFormOf(), components: [{ key: 0, name: 'VAT', rate, base: 'NET' }] }, undefined)
  // Rates become whole basis points, so 1.15 has to give 115 without a floating-point remainder.
  assert.deepEqual(
    ['7.5', '1.15', '100'].map((rate) => draft(rate).components[0]?.rateBps),
    [750, 115, 10_000],
  )
  for (const rate of ['7.555', '-1', '100.01', '', 'x']) assert.throws(() => draft(rate), /valid component name/, rate)
  // Zero passes as the rate of a component, hence the other message: it is the group as a whole
  // that needs a positive one.
  assert.throws(() => draft('0'), /at least one positive rate/)
})
