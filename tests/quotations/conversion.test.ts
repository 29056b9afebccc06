/*
 * Turns accepted quotations into sales and checks that the sale follows the quotation and not the
 * present catalogue. A quotation is created, presented and accepted, each step raising its
 * revision, and then handed to the ordinary sale call by its id. Prices, names, units or taxes are
 * changed in between to show which of them the sale disregards and which make it fail.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { amountsOf, openQuotingFirm } from '../support/quotations.ts'

const mismatch = 'accepted quotation price facts no longer match the conversion input'

test('an accepted quotation is sold once, at its own price and tax', async () => {
  const { shop, asGrace, asOwner, move, paper, tenPaper, customerId, setVat } = await openQuotingFirm()
  const { id: quotationId, entityId, quoteNumber } = await asGrace('create', { customerId, lines: [tenPaper] })
  await asGrace('transition', { quotationId, status: 'presented' })
  await refuses(
    asGrace('transition', { quotationId, status: 'accepted' }),
    'Owner approval is required to accept or convert a quotation',
  )
  // Creating, presenting and accepting make revision 3; Grace's refused attempt did not count.
  assert.equal((await move(quotationId, 'accepted')).revision, 3)
  // Price and VAT change after acceptance, and the sale call also brings other items, another tax
  // profile and another currency. The result must still be 50,000 plus 18% = 59,000.
  await shop.asOwner('pricing', 'update', { productId: paper, newPrice: 6000, reason: 'Dearer' })
  await setVat(10)

  const [{ last }] = shop.sql('SELECT MAX(rowid) AS last FROM v2_sync_outbox')
  const ignored = { items: [{ productId: paper, quantity: 1 }], taxProfileId: 0, customerCurrency: 'USD' }
  const convert = () => shop.asOwner('sales', 'complete', { quoteId: quotationId, paymentMethod: 'cash', ...ignored })
  assert.partialDeepStrictEqual(await convert(), {
    total: 59_000,
    taxAmount: 9000,
    priceVarianceTotal: 0,
    taxName: 'VAT',
    taxRateBps: 1800,
    sourceQuoteNumber: quoteNumber,
  })
  const events = shop.sql('SELECT * FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', last)
  assert.deepEqual(
    events.map(({ event_type }) => event_type),
    ['quotation.snapshot', 'sale.posted', 'inventory.movement.posted', 'sale_payment.posted'],
  )
  // The sale names revision 4, which its own conversion makes, and the quotation's snapshot goes
  // out ahead of it.
  assert.partialDeepStrictEqual(JSON.parse(events[1].payload_json), {
    source_quote_id: entityId,
    source_quote_revision: 4,
  })
  // The local record refers to the sale by its number, the published payload by its entity id.
  assert.partialDeepStrictEqual(await asOwner('get', { quotationId }), {
    status: 'converted',
    revision: 4,
    convertedSaleId: 1,
    payload: { status: 'converted', revision: 4, converted_sale_id: events[1].entity_id },
  })
  assert.equal(shop.sql('SELECT stock_quantity FROM products')[0].stock_quantity, 90)
  await refuses(convert(), 'Only an accepted quotation can be converted to a sale')
})

test('each line keeps its own name, price and policy, in the quoted currency, whoever sells', async () => {
  const { shop, accepted, assignTax, tenPaper, grace } = await openQuotingFirm()
  await assignTax()
  const { id, payload } = await accepted({
    customerCurrency: 'USD',
    exchangeRate: '1300.5',
    lines: [tenPaper, { ...tenPaper, quantity: 2, unitPrice: 1180, priceOverrideReason: 'Damp' }],
  })
  shop.sql("UPDATE products SET name = 'A4 paper'")
  shop.sql('DELETE FROM v24_tax_assignments')
  const sale = await shop.call('sales', 'complete', grace, { quoteId: id })
  // 10 × 5000 + 2 × 1180 = 52,360, against 12 × 5000 = 60,000 at the standard price. The tax is
  // inside the price: 50,000 × 18 / 118 gives 7627, and 2360 splits into 2000 and 360.
  assert.partialDeepStrictEqual(sale, {
    total: 52_360,
    standardTotal: 60_000,
    customerMoney: { gross: { originalAmountMinor: amountsOf(payload)[2], exchangeRateScaled: 1_300_500_000 } },
    items: [
      { productName: 'Paper', taxAmount: 7627, taxPolicySnapshot: payload.lines[0].tax_policy_snapshot },
      { unitPrice: 1180, standardUnitPrice: 5000, priceOverrideReason: 'Damp', taxNetTotal: 2000, taxAmount: 360 },
    ],
  })
})

test('what cannot be sold as it was accepted is refused, and the quotation stays accepted', async () => {
  const { shop, accepted, product, tenPaper, paper } = await openQuotingFirm()
  const glue = await product('Glue', { unit: 'g', costPrice: 1, sellingPrice: 2000 })
  const rope = await product('Rope', { unit: 'kg', costPrice: 1, sellingPrice: 9000, openingStock: 5 })
  // The SQL of a case runs between acceptance and sale and stays in effect for later cases, so the
  // trigger that breaks payments has to come last. For the rope, 0.3335 × 9000 = 3001.5 falls
  // between two whole amounts.
  const cases: [line: object, refusal: string | RegExp, meanwhile?: string, input?: object][] = [
    [{ productId: glue, quantity: 500 }, `Glue: ${mismatch}`, "UPDATE products SET unit = 'kg' WHERE name = 'Glue'"],
    [{ productId: rope, quantity: 0.3335 }, `Rope: ${mismatch}`],
    [{ productId: paper, quantity: 2.5 }, 'Paper quantity must be a whole number for pcs'],
    [{ productId: paper, quantity: 101 }, /^Paper: only 100 pcs available/],
    [{ description: 'Toner', unit: 'pcs', quantity: 1, unitPrice: 9 }, /has non-catalog requirements/],
    [tenPaper, 'A quotation conversion cannot also be a Commande checkout', '', { serviceOrderId: 1 }],
    [tenPaper, /only be converted on its authority device/, "UPDATE quotations_v24 SET authority_device_id = 'former'"],
    // This one fails after the quotation was marked.
    [
      tenPaper,
      /Full/,
      "CREATE TEMP TRIGGER full BEFORE INSERT ON sale_payments BEGIN SELECT RAISE(ABORT, 'Full'); END",
    ],
  ]
  for (const [line, refusal, meanwhile, input] of cases) {
    const { id } = await accepted({ lines: [line] })
    if (meanwhile) shop.sql(meanwhile)
    await refuses(shop.asOwner('sales', 'complete', { quoteId: id, ...input }), refusal, String(refusal))
  }
  // This covers the failed payment too: the quotation had been marked by then, so the mark has to
  // be undone together with the sale.
  assert.deepEqual(shop.sql("SELECT id FROM quotations_v24 WHERE status <> 'accepted' OR revision <> 3"), [])
  assert.deepEqual(shop.sql('SELECT id FROM sales'), [])
})
