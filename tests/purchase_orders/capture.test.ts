/*
 * Checks how customer orders come into being, directly or from an accepted quotation, and how they
 * are amended and cancelled afterwards. Each test opens its own firm. Captures, amendments and
 * cancellations carry a request ID, so that a repeat returns the stored result and a different
 * request under the same ID is refused. Amendments and cancellations also name the revision they
 * expect, which starts at 1 and rises with each change. Amounts are whole minor units in the order
 * net, tax, gross.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { from, openOrderingFirm, refusesEach } from '../support/customerOrders.ts'
import { rowsOf } from '../support/purchases.ts'

const amountsOf = (of: { netMinor: number; taxMinor: number; grossMinor: number }) => [
  of.netMinor,
  of.taxMinor,
  of.grossMinor,
]

// Starts with one good order by grace and then changes one thing at a time, so that each refusal
// has a single cause. At the end the list and the audit log must still show that one order.
test('a direct order is checked whole, and captured once', async () => {
  const { shop, capture, ask, paper, paperLine, grace, eric } = await openOrderingFirm()
  await shop.asOwner('products', 'saveUnitConversion', { productId: paper, displayUnit: 'box', factorToBase: 10 })
  const unitOptions = [{ displayUnit: 'box', factorToBase: 10 }]
  assert.deepEqual((await ask('sources', {}, grace)).products, [{ id: paper, name: 'Paper', unit: 'pcs', unitOptions }])
  const line = (change: object) => ({ lines: [{ ...paperLine, ...change }] })
  const first = { requestId: 'first', customerReference: ' PO-A ' }
  const order = await capture(first, grace)
  const { lines, ...head } = { ...first, customerId: order.customerId, orderDate: order.orderDate, lines: [paperLine] }
  // The same content, sent straight to create with its lines put first, counts as a repeat and
  // returns the stored order.
  assert.deepEqual(await ask('create', { lines, ...head }, grace), order)
  await refuses(capture({}, eric), 'Owner Tender permission required: captureCustomerPo')
  // The first row is grace's request without her token, so the actor differs. The second shows
  // that spaces around a reference don't count. 'constructor' is a name that plain objects
  // inherit, so a careless lookup of origins would find it. 'usd' passes as a currency and fails
  // only for its missing rate. 2 ** 52 is a safe integer by itself, but ten times that is not.
  await refusesEach(capture, [
    [first, 'Customer PO request replay content or actor mismatch'],
    [{ customerReference: 'PO-A' }, 'Customer PO reference already exists for this customer'],
    [{ customerId: '1' }, 'Customer must be a positive integer'],
    [{ customerId: 99 }, 'Choose an active customer'],
    [{ orderDate: '2026-02-30' }, 'Customer PO date must be a valid date'],
    [{ orderDate: '2026-13-01' }, 'Customer PO date must be a valid date'],
    [{ deliveryDeadline: '2026-11-30' }, 'Delivery deadline cannot precede order date'],
    [{ responsibleUserId: 99 }, 'Responsible employee is unavailable'],
    [{ lines: Array(501).fill(paperLine) }, 'Customer PO requires 1–500 reviewed lines'],
    [{ originKind: 'constructor' }, 'Invalid Customer PO origin'],
    [{ currencyCode: 'EUR' }, 'Customer PO currency is not enabled'],
    [{ currencyCode: 'usd' }, 'Historical exchange rate must be a positive integer'],
    [{ rateSource: 'bank' }, 'Invalid Customer PO exchange-rate source'],
    [{ rateEffectiveAt: 'soon' }, 'Invalid Customer PO exchange-rate effective date'],
    [{ notes: ' ' }, 'Customer PO text is required'],
    [line({ quantity: 0.00000000001 }), 'Order quantity must be positive with at most six decimals'],
    [line({ quantity: 1.0000005 }), 'Order quantity must be positive with at most six decimals'],
    [line({ kind: 'service' }), 'Service lines cannot create inventory products'],
    [line({ productId: null }), 'Line description is required'],
    [line({ sourceLineId: '1' }), 'Direct Customer PO cannot mix source lines'],
    [line({ unit: 'Boxes' }), 'Paper is counted in pcs, and 1 box = 10 pcs. Enter the quantity and the price in pcs'],
    [line({ unit: 'Reams' }), 'Paper is counted in pcs. Enter the quantity and the price in pcs'],
    [line({ unitPriceMinor: 0.5 }), 'Customer PO price must be safe nonnegative integer minor units'],
    [line({ unitPriceMinor: 6161100123456 }), 'Amount is too large'],
    [line({ unitPriceMinor: 2 ** 52 }), 'Customer PO line amount exceeds safe monetary precision'],
  ])
  // The list carries no originalDocuments. Going through JSON drops the undefined key, which
  // deepEqual would otherwise count as a difference.
  assert.deepEqual(
    await ask('list'),
    [{ ...order, originalDocuments: undefined }].map((kept) => JSON.parse(JSON.stringify(kept))),
  )
  // Neither the repeat nor any of the refusals may leave an entry.
  assert.deepEqual(rowsOf(shop, "SELECT COUNT(*) FROM audit_logs WHERE entity_type = 'customer_order'"), [[1]])

  assert.deepEqual(await ask('get', { orderId: '1' }, grace), order)
  // The row is still there, but an order of another data epoch is no longer part of this business,
  // neither in the list nor by its ID.
  shop.sql('UPDATE customer_orders_v24 SET data_epoch = 7')
  assert.deepEqual(await ask('list'), [])
  await refuses(ask('get', { orderId: 1 }), 'Customer PO not found in this business')
})

test('a product’s own tax comes before the order’s, and a half is rounded up exactly', async () => {
  const { capture, assignTax, paper, paperLine } = await openOrderingFirm()
  // As fractions, 1.005 × 100 is a little under 100.5.
  const training = { kind: 'service', description: 'Training', unit: 'hour', quantity: 1.005, unitPriceMinor: 100 }
  await assignTax(paper)
  // Tax profile 0 means no tax for the order. It holds for the training, while the paper keeps the
  // tax of its own group within its price: 42,373 + 7627 = 50,000.
  const order = await capture({ taxProfileId: 0, exchangeRateScaled: 5, lines: [paperLine, training] })
  assert.deepEqual(order.lines.map(amountsOf), [
    [42_373, 7627, 50_000],
    [101, 0, 101],
  ])
  // The given rate of 5 is ignored, because an order in francs has the rate 1, which is 1,000,000
  // when scaled.
  assert.partialDeepStrictEqual(order.terms, { taxName: 'No tax', taxRateBps: 0, exchangeRateScaled: 1_000_000 })
})

test('an older order is taxed as of its capture, one that is dated ahead as of its own day', async () => {
  const { shop, capture, assignTax, paperLine } = await openOrderingFirm()
  const cleaning = { kind: 'service', description: 'Cleaning', unit: 'month', quantity: 1, unitPriceMinor: 300_000 }
  const taxes = async (fields: object) =>
    (await capture({ lines: [paperLine, cleaning], ...fields })).lines.map(({ taxMinor }) => taxMinor)
  const running = { orderDate: '2019-06-01' }
  // 18 percent of 50,000 and of 300,000, for an order dated 2019.
  assert.deepEqual(await taxes(running), [9000, 54_000])
  const next = { name: 'VAT', ratePercent: 20, effectiveFrom: '2099-01-01', isDefault: true }
  await shop.asOwner('tenders', 'saveTaxProfile', next)
  // Only the order dated 2099 meets the profile of 20 percent; the older date is still taxed at 18
  // percent below.
  assert.deepEqual(await taxes({ orderDate: '2099-01-01' }), [10_000, 60_000])

  // Within the price. An embassy's cleaning goes without tax, but its paper has a group.
  await assignTax()
  // Once the tax lies within the price it is 18/118 of it: 300,000 × 18 / 118 = 45,762.7, rounded
  // to 45,763.
  assert.deepEqual(await taxes(running), [7627, 45_763])
  assert.deepEqual(await taxes({ taxProfileId: 0 }), [7627, 0])
})

test('three orders share a quotation in dollars to the cent, and then it can’t be sold again', async () => {
  const { shop, capture, ordered, accepted, product, ask } = await openOrderingFirm()
  const chair = await product('Chair', { costPrice: 6000, sellingPrice: 10_000, openingStock: 5 })
  const quote = await accepted({
    customerCurrency: 'USD',
    exchangeRate: '1300',
    lines: [{ productId: chair, quantity: 3 }],
  })
  const [offer] = (await ask('sources')).quotations
  // One of the three chairs, with the currency, price and revision of the offer. The rows below
  // each break one of these frozen terms.
  const one = from('quotation', offer, offer.lines[0].sourceLineId, 1)
  const line = (change: object) => ({ lines: [{ ...one.lines[0], ...change }] })
  await refusesEach(
    (change) => capture({ ...one, ...change }),
    [
      [{ expectedOriginRevision: 1 }, 'Quotation revision changed; reload before capture'],
      [{ currencyCode: 'RWF' }, 'Customer PO currency must preserve source terms'],
      [line({ unitPriceMinor: 1 }), 'Customer PO cannot override frozen source price'],
      [line({ sourceLineId: 'other' }), 'Source line does not belong to selected quotation'],
      [{ lines: [...one.lines, ...one.lines] }, 'Source line is missing or repeated'],
    ],
  )
  const orders = [
    await ordered({ ...one, lines: [{ ...offer.lines[0], quantity: 1 }] }),
    await ordered(one),
    await ordered(one),
  ]
  // Three chairs are 30,000 francs, at 1300 that is 2308 cents net, 415 tax and 2723 gross. The
  // running net is 769.33, 1538.67 and 2308, the running gross 907.67, 1815.33 and 2723. Rounded
  // and subtracted, they give these parts, and the tax is what lies between them.
  assert.deepEqual(
    orders.map(({ order }) => amountsOf(order)),
    [
      [769, 139, 908],
      [770, 137, 907],
      [769, 139, 908],
    ],
  )
  await refuses(capture(one), /^Ordered quantity exceeds the remaining accepted Devis line quantity/)
  const sell = () => shop.asOwner('sales', 'complete', { quoteId: quote.id })
  await refuses(sell(), /^This accepted quotation already has a Customer PO/)

  // Cancelling gives the quantity back: all three chairs can be ordered again, and once that order
  // is cancelled too, the quotation can be sold. The sale converts it, which ends further orders.
  for (const { cancel } of orders) await cancel(1)
  await (await ordered({ ...one, ...line({ quantity: 3 }) })).cancel(1)
  await sell()
  await refuses(capture(one), 'An accepted unconverted Devis is required')
})

test('a product that was deleted since it was quoted is ordered as unknown, and one that is ordered stays', async () => {
  const { shop, capture, accepted, product, paperLine } = await openOrderingFirm()
  const [desk, lamp] = [await product('Desk', { sellingPrice: 900 }), await product('Lamp', { sellingPrice: 900 })]
  const quote = await accepted({ lines: [{ productId: desk, quantity: 1 }] })
  const [{ line_id, product_id }] = quote.payload.lines
  // Earlier versions let it go.
  shop.sql('DELETE FROM products WHERE id = ?', desk)
  // The quotation still knows the product by its entity ID and its name. The order keeps both, and
  // leaves productId empty, as there is no row to point to.
  const { lines } = await capture(from('quotation', quote, line_id, 1))
  assert.partialDeepStrictEqual(lines, [{ productId: null, productEntityId: product_id, description: 'Desk' }])
  await capture({ lines: [{ ...paperLine, productId: lamp }] })
  // An ordered product counts as used even though none of it was delivered or sold.
  await refuses(shop.asOwner('products', 'deleteUnused', { productId: lamp }), /already has business history/)
})

test('an amendment only lowers what is still open, and the latest one tells the whole state', async () => {
  const { ordered, ask, paperLine, grace } = await openOrderingFirm()
  const po = await ordered({
    destination: 'Store room',
    notes: 'Ring first',
    lines: [{ ...paperLine, quantity: 3, unitPriceMinor: 333 }],
  })
  const to = (quantity: number) => ({ lines: [{ lineId: po.lineId, quantity }] })
  await po.dispatch(1)
  // A null destination clears the field, while a field that isn't named, such as the notes, keeps
  // its value.
  const first = { requestId: 'a', ...to(2), destination: null }
  const amended = await po.amend(1, first)
  assert.deepEqual(await po.amend(1, first), amended)
  await refuses(po.amend(2, {}, grace), 'Access denied')
  // The order stands at 2 pieces, 1 of them delivered. Going back to 3 is refused although 3 were
  // ordered at first, and so is anything below the delivered 1.
  await refusesEach(
    (change) => po.amend(2, change),
    [
      [first, 'Amendment request replay differs'],
      [{ orderId: '1' }, 'Customer PO must be a positive integer'],
      [{ expectedRevision: 1 }, 'PO status or revision changed; reload before amendment'],
      [{ reason: ' oops ' }, 'Stable request ID and amendment reason are required'],
      [{ destination: 'x'.repeat(501) }, 'Invalid amended text'],
      [{ deliveryDeadline: '' }, 'Valid amended delivery date is required'],
      [{ responsibleUserId: 99 }, 'Choose an active responsible employee'],
      [to(3), 'Amendment quantity must be a reviewed reduction of this PO line'],
      [to(0.999999), 'Amended quantity cannot be below accepted delivered quantity'],
    ],
  )
  assert.equal((await po.invoice(1)).netMinor, 333)
  await refuses(po.amend(2, to(1)), /^Invoiced quantities are frozen/)
  // With an invoice present the quantity must stay at 2, but the deadline may still move. The
  // destination is still null from the first amendment, so the latest state includes the earlier
  // changes.
  const { lines, ...head } = await po.amend(2, { ...to(2), deliveryDeadline: '2027-01-15' })
  assert.partialDeepStrictEqual(head, {
    revision: 3,
    destination: null,
    notes: 'Ring first',
    deliveryDeadline: '2027-01-15',
  })
  // The line is priced anew for 2 pieces: 2 × 333 = 666 and 18 percent of that is 119.88, so 120.
  // The original 3 pieces and their 1179 stay readable beside it.
  assert.partialDeepStrictEqual(lines, [
    { quantity: 2, netMinor: 666, taxMinor: 120, originalQuantity: 3, originalGrossMinor: 1179 },
  ])

  await ordered()
  // The newer order comes first. A summary is the whole order, as amended, without its lines.
  const [other, summary] = await ask('list', { summary: true })
  assert.deepEqual([summary, other.grossMinor, other.lines], [head, 59_000, undefined])
})

test('orders stay open when the business’s subcategory no longer names tenders, until the owner closes them', async () => {
  const { shop, ordered, ask } = await openOrderingFirm()
  const { order } = await ordered()
  // This stops new tenders only. Existing orders stay readable until the policy itself is switched
  // off below.
  shop.sql("UPDATE business_settings SET business_subcategory = 'Wholesale & distribution'")
  assert.equal((await ask('get', { orderId: order.id })).id, order.id)
  const tender = { title: 'Desks', procuringEntity: 'School' }
  await refuses(shop.asOwner('tenders', 'create', tender), 'New tenders are not enabled for this business profile')
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  await shop.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, enabled: false })
  await refuses(ask('list'), 'Tender module is disabled by Owner Settings')
})

test('a cancellation is final, and only its own repeat is answered', async () => {
  const po = await (await openOrderingFirm()).ordered()
  await refuses(po.cancel(2), 'Customer PO revision changed; reload before cancelling')
  await refuses(po.cancel(0), 'Expected PO revision is required')
  const cancelled = await po.cancel(1, { requestId: 'c' })
  assert.partialDeepStrictEqual(cancelled, { status: 'cancelled', revision: 2 })
  // The repeat still names revision 1 although the order is at 2 by now, so the request ID has to
  // be looked up before the revision is compared.
  assert.deepEqual(await po.cancel(1, { requestId: 'c' }), cancelled)
  await refuses(po.cancel(1), 'Customer PO is already cancelled; cancellation replay differs')
  await refuses(po.amend(2), 'PO status or revision changed; reload before amendment')
  await refuses(po.dispatch(1), 'Use authoritative Tender dispatch for Tender-backed POs')
  await refuses(po.accept(1), 'Only confirmed Customer POs can record acceptance')
  await refuses(po.assign(1), 'Choose a confirmed PO line')
})
