/*
 * Takes tenders through the shop's commands, from a first draft line over quotes, submission and
 * award to delivery, invoice, payment and closing. Each test opens its own shop, so ids and
 * document numbers start afresh. shop.change answers with the tender as it then stands, and later
 * steps read ids, lines and revisions from that answer. shop.sql reads or alters stored rows
 * directly, such as the outbox, the history and the id map. Steps build on each other: winning
 * reserves stock, and closing waits for delivery, acceptance, invoice and payment. A refused
 * command must change nothing, since the steps after it go on from the same state.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { rowsOf } from '../support/purchases.ts'
import { dollars, openTradingShop, service } from '../support/tenders.ts'

// Kigali is two hours ahead of UTC all year, so 22:30 UTC is 00:30 on the next day there. That
// keeps apart what goes by the UTC day and what goes by the shop's day.
process.env.TZ = 'Africa/Kigali'
// Already the 15th in the shop.
const now = new Date('2026-03-14T22:30:00Z')

// The numbers of the tender, delivery and invoice carry 20260314, the UTC day, and closedAt is UTC
// text as well. 100 pieces at 5500 make 550 000 net, 18 % tax adds 99 000, and the 60 pieces in
// stock leave 40 to buy.
test('one whole tender, from its first line to its closing', async () => {
  const shop = await openTradingShop({ now })
  const { change, paper, supplierId } = shop
  let tender = await shop.draft([{ quantity: 100 }])
  const { id: tenderId } = tender
  assert.partialDeepStrictEqual(tender, {
    tenderNumber: 'TND-20260314-0001',
    quotedNetMinor: 550_000,
    quotedTaxMinor: 99_000,
    quotedGrossMinor: 649_000,
    lines: [{ description: 'Paper', expectedStockQty: 60, expectedPurchaseQty: 40, readiness: 'awaiting_supplier' }],
  })
  const quote = { lineId: tender.lines[0]?.id, supplierId, isSelected: true }
  // The quote covers the 40 pieces to buy: 40 × 4200 + 10 000 for logistics = 178 000. The 60 from
  // stock bring the cost to 418 000, which is 4000 apiece. The margin is 550 000 − 418 000 = 132
  // 000, or 24 % of net, written as 2400 basis points.
  tender = await change('supplierQuote', { ...quote, unitCostMinor: 4200, logisticsBase: 10_000 })
  assert.partialDeepStrictEqual(tender, {
    expectedCostBase: 418_000,
    expectedMarginBase: 132_000,
    expectedMarginBps: 2400,
  })

  // Draft, line and quote have brought the revision to 3. Submitting makes it 4, and winning takes
  // it to 6 in one command, because the award and its reservation each count.
  await change('setStatus', { tenderId, status: 'submitted', expectedRevision: 3 })
  tender = await change('setStatus', { tenderId, status: 'won', expectedRevision: 4 })
  assert.partialDeepStrictEqual(tender, { revision: 6, reservations: [{ quantity_reserved: 60 }] })
  // The 60 pieces are still in the warehouse, but the tender holds them, so an ordinary sale may
  // not take even one.
  await refuses(
    shop.asOwner('sales', 'complete', { items: [{ productId: paper, quantity: 1 }] }),
    'Paper: only 0 pcs available after tender commitments',
  )
  const [open] = await shop.asOwner('tenders', 'purchaseRequirements')
  assert.partialDeepStrictEqual(open, { remainingQuantity: 40, selectedSupplierName: 'Lake Paper' })
  // The 40 received pieces go straight to the tender that asked for them, which makes its line
  // ready for delivery without a new reserve command.
  const { tenderLinks } = await shop.receive(open.requirementId, 40)
  assert.partialDeepStrictEqual(tenderLinks, [{ committedQuantity: 40, readiness: 'ready_for_delivery' }])

  // Sends no expectedRevision, so the same call can be repeated after each step. Every refusal
  // names the next thing missing: deliveries, then their acceptance, then the invoice, then the
  // money.
  const close = () => change('setStatus', { tenderId, status: 'closed' })
  await refuses(close(), 'Complete all tender deliveries before closing')
  const [delivery] = (await shop.dispatchAll(tender)).deliveries
  await refuses(close(), 'Accept or reject all dispatched deliveries before closing')
  await change('deliveryStatus', { deliveryId: delivery?.id, status: 'accepted' })
  await refuses(close(), 'Create the tender invoice before closing')
  const [invoice] = (await change('invoice', { tenderId })).invoices
  await refuses(close(), 'Collect or settle the outstanding tender balance before closing')
  await change('collection', { invoiceId: invoice?.id, amountMinor: 649_000 })
  // The actual margin is 550 000 − 420 000 = 130 000, and 130 000 / 550 000 = 23.636 %, rounded to
  // 2364 basis points. Nothing is left on hand, as 60 + 40 pieces came in and 100 went out.
  assert.partialDeepStrictEqual(await close(), {
    status: 'closed',
    closedAt: '2026-03-14 22:30:00',
    lines: [{ readiness: 'fulfilled', onHandQuantity: 0 }],
    reservations: [{ status: 'fulfilled' }],
    deliveries: [{ delivery_number: 'TD-20260314-00001' }],
    invoices: [{ invoice_number: 'INV-T-20260314-00001', status: 'paid' }],
    financials: { actualCostBase: 420_000, actualMarginBase: 130_000, actualMarginBps: 2364 },
  })

  // Other devices got each state once, and know the line and its product by their global ids.
  const sent = shop
    .sql("SELECT payload_json FROM v2_sync_outbox WHERE event_type = 'tender.snapshot' ORDER BY rowid")
    .map((row) => JSON.parse(row.payload_json))
  // Revision 5 is missing because winning raises the revision twice but queues one snapshot, with
  // the final state. Receipt, dispatch, acceptance, invoice, collection and closing follow as 7 to
  // 12. The refused attempts to close queued nothing.
  assert.deepEqual(
    sent.map(({ revision }) => revision),
    [1, 2, 3, 4, 6, 7, 8, 9, 10, 11, 12],
  )
  // Takes the first row of a type, which is enough while the shop holds a single tender with a
  // single line. With more of them the order of the rows would decide.
  const globalId = (type: string) => shop.sql('SELECT global_id FROM sync_entity_map WHERE entity_type = ?', type)[0]
  const line_id = globalId('tender_line').global_id
  assert.partialDeepStrictEqual(sent.at(-1), {
    tender_id: globalId('tender').global_id,
    lines: [{ line_id, product_id: globalId('product').global_id, delivered_quantity: 100 }],
    sourcing: [{ line_id, description: 'Paper', supplier_name: 'Lake Paper', base_cost: 168_000 }],
    purchase_receipts: [{ line_id, quantity_received: 40, currency_code: 'RWF', base_amount_minor: 168_000 }],
    collections: [{ invoice_number: invoice?.invoice_number, base_amount: 649_000 }],
    actual_margin_base: 130_000,
  })
})

// The history keeps what was offered: a submission stores the terms as sent, and an edit after the
// award stores the terms as they were before it. The price goes 5500, 5400, 5300, and the last one
// stands in the tender but in no entry.
test('the offer stays as it was through revisions and amendments', async () => {
  const shop = await openTradingShop()
  const { change } = shop
  const { id: tenderId, lines } = await shop.draft([{ quantity: 10 }])
  const line = { tenderId, lineId: lines[0]?.id, productId: shop.paper, quantity: 10 }
  const price = (quotedUnitPriceMinor: number) => change('saveLine', { ...line, quotedUnitPriceMinor })
  const move = (status: string, more = {}) => change('setStatus', { tenderId, status, ...more })
  await move('submitted')
  // Submitting again is accepted but adds no second entry, as the list at the end shows.
  const { revision } = await move('submitted')
  await refuses(price(5400), 'Begin a tender revision before editing submitted commercial lines')
  // The revision is the right one, but given as text. setStatus wants a number and treats text as
  // a mismatch, while beginRevision below accepts the same text.
  await refuses(move('won', { expectedRevision: String(revision) }), 'Tender changed; reload before changing status')
  const revise = (expectedRevision: unknown) => change('beginRevision', { tenderId, reason: 'Rival', expectedRevision })
  await refuses(revise(revision - 1), 'Tender changed; reload before starting a revision')
  await revise(String(revision))
  await price(5400)
  await move('submitted')
  await move('won', { contractReference: 'C-1' })
  await refuses(move('lost'), 'Tender cannot move from won to lost')
  // The won line has stock reserved for its 10 pieces, so its quantity is locked until that is
  // released. Its price is not, and may still be amended.
  await refuses(change('saveLine', { ...line, quantity: 9 }), /^Release this reservation before changing/)
  await price(5300)
  // The reference is trimmed before it is compared, so this equals the stored C-1 and records no
  // amendment. The next call changes it and gives its reason.
  await move('won', { contractReference: ' C-1 ' })
  const { submissions } = await move('won', { contractReference: 'C-2', amendmentReason: 'Renumbered' })
  // Oldest entry first. The third row was written by the change to 5300 and so holds 5400, and the
  // fourth by the change to C-2 and so holds C-1. An edit that brings no reason gets the standard
  // sentence.
  assert.deepEqual(
    submissions.map(({ recordType, reason, payload }) => [
      recordType,
      payload.lines[0]?.quotedUnitPriceMinor,
      payload.tender.contractReference,
      reason,
    ]),
    [
      ['submission', 5500, null, null],
      ['submission', 5400, null, null],
      ['awarded_amendment', 5400, 'C-1', 'Recorded awarded commercial line edit; prior terms retained'],
      ['awarded_amendment', 5300, 'C-1', 'Renumbered'],
    ],
  )
  // The digest is the SHA-256 of the stored text itself, in hex. Parsing the payload and writing
  // it out again could change the text and break the match.
  for (const { digest, payload_json } of shop.sql('SELECT * FROM v24_tender_submissions'))
    assert.equal(digest, hash('sha256', payload_json))
  // Plain SQL is refused too, so the history doesn't depend on the commands to stay as it is.
  assert.throws(() => shop.sql('DELETE FROM v24_tender_submissions'), /history is immutable/)
})

test('fifteen crates are no fifteen bottles, and a line that was saved so stays open to other changes', async () => {
  const shop = await openTradingShop()
  const { id: productId } = await shop.asOwner('products', 'create', {
    name: 'Soda',
    unit: 'bottle',
    openingStock: 400,
  })
  // The line has to be saved before the conversion exists. Afterwards the same crates would be
  // refused, as the next calls show.
  const { id: tenderId, lines } = await shop.draft([{ productId, unit: 'Crate', quantity: 15 }])
  await shop.asOwner('products', 'saveUnitConversion', { productId, displayUnit: 'crate', factorToBase: 24 })
  const line = { tenderId, productId, unit: 'Crate', quantity: 15, quotedUnitPriceMinor: 12_000 }
  const stored = { ...line, lineId: lines[0]?.id }
  const refusal = 'Soda is counted in bottle, and 1 crate = 24 bottle. Enter the quantity and the price in bottle'
  await refuses(shop.change('saveLine', line), refusal)
  // Upper case and a plural still find the crate conversion. Only the unit exactly as stored
  // counts as unchanged, so rewriting it brings the check back.
  await refuses(shop.change('saveLine', { ...stored, unit: 'CRATES' }), refusal)
  await shop.change('saveLine', stored)
  const bought = { ...stored, productId: null, fulfilmentMode: 'buy_for_tender', description: 'Soda' }
  // Turning the line into a bought one drops its product, and with it the exemption. Going back to
  // the product in crates is then a new choice and is refused.
  await shop.change('saveLine', bought)
  await refuses(shop.change('saveLine', stored), refusal)
  // The same goods in the product's own unit: 15 × 24 = 360 bottles, at 12 000 / 24 = 500 each.
  await shop.change('saveLine', { ...stored, unit: 'bottle', quantity: 360, quotedUnitPriceMinor: 500 })
})

test('a line keeps its product once that is archived, and no other line takes it', async () => {
  const shop = await openTradingShop()
  const { id: tenderId, lines } = await shop.won([
    { quantity: 10 },
    { productId: null, fulfilmentMode: 'buy_for_tender', description: 'Ink', quantity: 1 },
  ])
  const [paper, ink] = lines
  await shop.change('dispatch', { tenderId, lines: [{ lineId: paper?.id, quantity: 6 }] })
  // A quantity can't be changed while stock is reserved for the line, so the 4 pieces not
  // dispatched are released before the line goes from 10 to 6.
  await shop.change('releaseReservations', { tenderId, reason: 'The buyer takes no more' })
  await shop.asOwner('products', 'setActive', { productId: shop.paper, isActive: false })
  const line = { tenderId, productId: shop.paper, quotedUnitPriceMinor: 5500, quantity: 6 }
  await refuses(shop.change('saveLine', line), 'Product not found')
  // The ink line exists already, but it doesn't hold this product yet. Being an old line is not
  // enough to take an archived one.
  await refuses(shop.change('saveLine', { ...line, lineId: ink?.id }), 'Product not found')
  // The line may keep the product it has. With 6 ordered and 6 dispatched nothing is left to
  // deliver, so it becomes fulfilled at once.
  const saved = await shop.change('saveLine', { ...line, lineId: paper?.id })
  assert.partialDeepStrictEqual(saved.lines[0], { quantity: 6, productId: shop.paper, readiness: 'fulfilled' })
})

test('a tender that was won before there was a history gets one entry, once', async () => {
  const shop = await openTradingShop({ now })
  await shop.draft([{ quantity: 1 }])
  await shop.draft([{ quantity: 2 }])
  // Setting the status by SQL goes round setStatus, so the tender is won without any history
  // entry.
  shop.sql("UPDATE tenders SET status = 'won' WHERE id = 2")
  await shop.restart()
  // The missing entry is added at the start of the shop. A second start must find it there and add
  // no other, and tender 1, still a draft, gets none.
  await shop.restart()
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  assert.deepEqual(rowsOf(shop, 'SELECT tender_id, submitted_at FROM v24_tender_submissions'), [
    [2, '2026-03-14 22:30:00'],
  ])
  const { submissions } = await shop.call('tenders', 'get', token, { tenderId: 2 })
  assert.partialDeepStrictEqual(submissions, [{ legacy: true, payload: { lines: [{ quantity: 2 }] } }])
})

test('a bid goes out only with every line priced and every required document ticked', async () => {
  const shop = await openTradingShop()
  const label = 'A certificate with a very long name. '.repeat(6).trim()
  // The label has 6 × 37 − 1 = 221 characters. The blank entry makes no document, so the refusal
  // below counts 1 and documents[0] is the certificate.
  const { id: tenderId, documents } = await shop.draft([], { mandatoryDocuments: [' ', label] })
  const submit = () => shop.change('setStatus', { tenderId, status: 'submitted' })
  await refuses(submit(), 'Add at least one tender line before submission')
  const { lines } = await shop.change('saveLine', { tenderId, ...service })
  await refuses(submit(), /^1 tender line\(s\) need a bid price/)
  // A line without a price passes once it gives a reason for being free.
  await shop.change('saveLine', { tenderId, ...service, lineId: lines[0]?.id, zeroPriceReason: 'With the goods' })
  await shop.change('document', { tenderId, label: 'Brochure', isRequired: false })
  await refuses(submit(), '1 required submission document(s) are incomplete')
  const tick = { tenderId, id: documents[0]?.id, isComplete: true }
  // A long label that came with the tender is accepted when sent back unchanged, but one character
  // more makes it a new label, and that is refused.
  await refuses(shop.change('document', { ...tick, label: `${label}!` }), 'Document label is required')
  await refuses(shop.change('document', { ...tick, id: 99, label: 'Other' }), 'Tender document not found')
  await shop.change('document', { ...tick, label })
  assert.equal((await submit()).status, 'submitted')
})

test('a bid in dollars is priced line by line, and a quote brings its own rate', async () => {
  const shop = await openTradingShop()
  const { id: taxProfileId } = await shop.change('saveTaxProfile', {
    name: 'In',
    ratePercent: 18,
    priceMode: 'inclusive',
  })
  // 2.5 × 1001 = 2502.5 is rounded to 2503 cents with tax inside. The net is 2503 / 1.18 = 2121
  // and the tax the remaining 382. A cent is 13 francs, so the gross is 32 539, and the margin
  // 2121 × 13 − 30 000 = −2427.
  const line = { ...service, quantity: 2.5, quotedUnitPriceMinor: 1001, expectedServiceCostBase: 30_000 }
  const tender = await shop.draft([line], { ...dollars, taxProfileId })
  assert.partialDeepStrictEqual(tender, {
    quotedNetMinor: 2121,
    quotedTaxMinor: 382,
    quotedGrossMinor: 2503,
    quotedGrossBase: 32_539,
    expectedMarginBase: -2427,
    lines: [{ unit: 'service', readiness: 'ready_for_delivery' }],
  })
  const quote = { lineId: tender.lines[0]?.id, supplierName: 'Trainer', quantity: 2, unitCostMinor: 100 }
  // The tender's own rate is not lent to the quote, which has to bring one.
  await refuses(shop.change('supplierQuote', quote), 'Exchange rate must be greater than zero')
  await shop.change('supplierQuote', { ...quote, ...dollars, isSelected: true, leadTimeDays: -3 })
  await shop.change('supplierQuote', { ...quote, currencyCode: 'rwf', isSelected: true, leadTimeDays: 2.7 })
  const after = await shop.change('supplierQuote', { ...quote, ...dollars, unitCostMinor: 1 })
  // The selected quote comes first, and selecting the second took the mark from the first. The
  // costs are 2 × 100 francs, 2 × 1 cent × 13 and 2 × 100 cents × 13. A lead time of −3 becomes 0,
  // 2.7 becomes 2, and a missing one stays null.
  assert.deepEqual(
    after.supplierQuotes.map((one) => [one.base_cost, one.is_selected, one.lead_time_days]),
    [
      [200, 1, 2],
      [26, 0, null],
      [2600, 0, 0],
    ],
  )
  assert.equal(after.expectedCostBase, 30_200)
})

test('what is refused leaves nothing behind', async () => {
  const shop = await openTradingShop()
  // This line comes to 4e15. Another of the same size fits by itself, but together they make 8e15,
  // and with 18 % tax 9.44e15, more than the 9.007e15 up to which a number is exact.
  const { id: tenderId } = await shop.draft([{ ...service, quantity: 1e6, quotedUnitPriceMinor: 4e9 }])
  const other = await shop.draft([{ quantity: 1 }])
  const head = { title: 'Desks', procuringEntity: 'School' }
  const line = { tenderId, productId: shop.paper, quantity: 10 }
  const bought = { ...line, productId: null, fulfilmentMode: 'buy_for_tender', description: 'Desk' }
  // Whole rows are compared, so a raised revision, a stray audit entry or a queued event would
  // show as well as a new line.
  const state = () =>
    ['tenders', 'tender_lines', 'audit_logs', 'v2_sync_outbox'].map((t) => shop.sql(`SELECT * FROM ${t}`))
  const before = state()
  // Each row breaks one rule. A quantity of 0.0000004 is above zero but is rounded to nothing
  // first, and the status constructor is a name that every plain object inherits, so a careless
  // lookup would find it.
  for (const [method, input, message] of [
    ['create', { ...head, title: 'x'.repeat(181) }, 'Tender title is required'],
    ['create', { ...head, currencyCode: 'US' }, 'Currency must be a 3-letter ISO code'],
    ['create', { ...head, currencyCode: 'CNY' }, 'Currency CNY is not enabled for this business'],
    ['create', { ...head, currencyCode: 'USD' }, 'Exchange rate must be greater than zero'],
    ['create', { ...head, customerId: 7 }, 'Customer not found'],
    ['create', { ...head, deadline: '2026-1-5' }, 'Date must use YYYY-MM-DD'],
    ['create', { ...head, rateSource: '' }, 'Invalid FX rate source'],
    ['create', { ...head, rateEffectiveAt: 'soon' }, 'Invalid effective time'],
    ['saveLine', { ...line, tenderId: 99 }, 'Tender not found'],
    ['saveLine', { ...line, lineId: other.lines[0]?.id }, 'Tender line mismatch'],
    ['saveLine', { ...line, expectedRevision: 1 }, 'Tender changed; reload before editing the draft'],
    ['saveLine', { ...line, fulfilmentMode: 'service_non_stock' }, /must not create fake inventory/],
    ['saveLine', { ...line, productId: null }, /^Choose an inventory product/],
    ['saveLine', { ...line, quantity: 0.0000004 }, 'Quantity must be greater than zero'],
    ['saveLine', { ...line, quotedUnitPriceMinor: 1.5 }, 'Quoted unit price must be zero or greater'],
    ['saveLine', { ...line, expectedStockQty: 11 }, 'Stock fulfilment cannot exceed line quantity'],
    ['saveLine', { ...line, expectedPurchaseQty: 1 }, 'Stock plus purchase quantity cannot exceed line quantity'],
    ['saveLine', { ...bought, expectedStockQty: 1 }, 'Non-catalog requirements cannot reserve warehouse stock'],
    ['saveLine', { ...line, quantity: 1e6, quotedUnitPriceMinor: 1e10 }, 'Amount is too large'],
    // The line itself fits, but not the tender's total.
    ['saveLine', { ...line, quantity: 1e6, quotedUnitPriceMinor: 4e9 }, 'Amount is too large'],
    ['setStatus', { tenderId, status: 'constructor' }, 'Invalid tender status'],
    ['reserve', { tenderId }, 'Stock can be committed only after the tender is Won'],
    ['invoice', { tenderId }, 'Invoice can be created after the tender is Won'],
  ] as const)
    await refuses(shop.change(method, input), message, JSON.stringify(input))
  // Nor does a change stand whose event can't be queued.
  shop.sql("CREATE TRIGGER full BEFORE INSERT ON v2_sync_outbox BEGIN SELECT RAISE(ABORT, 'Disk full'); END")
  // The trigger fails the insert into the outbox, so the line and its event must share one
  // transaction for the state to come out unchanged.
  await refuses(shop.change('saveLine', line), 'Disk full')
  assert.deepEqual(state(), before)
})
