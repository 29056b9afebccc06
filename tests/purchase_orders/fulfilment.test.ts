/*
 * Takes customer orders through delivery, billing and returns, in a firm that is opened afresh for
 * each test and starts with 100 papers. The handle from ordered() sends its calls for the order's
 * first line unless a change names another. Steps within a test share one database, so ids such as
 * 1 and the expected stock follow from the calls before them. Refused calls stand between
 * successful ones, and the later figures show that they left nothing behind.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { from, openOrderingFirm, refusesEach } from '../support/customerOrders.ts'

test('a tender keeps its goods from a direct order, and its own order only names what the tender did', async () => {
  const { shop, ordered, wonTender, ask, stock, grace, eric } = await openOrderingFirm()
  const tenders = (method: string, input: object) => shop.asOwner('tenders', method, input)
  const won = await wonTender({ quantity: 95, unit: 'Reams' })
  const [tenderId, lineId] = [won.id, won.lines[0].id]
  const direct = await ordered()
  // The tender reserves 95 of the 100 papers, so five are free: six are refused and five leave.
  await refuses(direct.dispatch(6), 'Insufficient free warehouse stock after Tender reservations')
  await direct.dispatch(5)

  const [po, second] = [await ordered(from('tender', won, lineId, 10)), await ordered(from('tender', won, lineId, 10))]
  assert.partialDeepStrictEqual(po.order, { netMinor: 55_000, origin: { submissionDigest: won.submissions[0].digest } })
  // The second parameter takes another order's handle and falls back to po. Its lineId is the
  // customer order's line and hides the tender's lineId from above.
  const allocate = (quantity: number, { orderId, lineId } = po) =>
    ask('allocateDelivery', { orderId, lineId, deliveryLineId: 1, quantity }, eric)
  // Ten leave with the tender and two are lost on the road. The other eight prove nothing until
  // the recipient has accepted them.
  await tenders('dispatch', { tenderId, lines: [{ lineId, quantity: 10 }] })
  const loss = { requestId: 'loss', deliveryLineId: 1, quantity: 2, reason: 'Rain on the road', reference: 'R-1' }
  await tenders('transitLoss', loss)
  await refuses(allocate(8), 'Choose accepted delivery evidence for this exact source Tender line')
  await tenders('deliveryStatus', { deliveryId: 1, status: 'accepted', recipientName: 'Bursar' })
  assert.partialDeepStrictEqual((await po.read('links')).availableDeliveries, [{ id: 1, availableQuantity: 8 }])
  assert.deepEqual((await po.read('links', grace)).availableDeliveries, [])

  const links = await allocate(8)
  // Stock is 100 - 5 - 10 = 85: allocating moves no goods, since the tender's own dispatch has
  // already taken them out.
  assert.deepEqual([links.lines[0].remainingQuantity, links.availableDeliveries, stock()], [2, [], 85])
  // The same quantity sent again returns the recorded links, while another quantity for that
  // delivery line is a conflict and not a correction.
  assert.deepEqual(await allocate(8), links)
  await refuses(allocate(7), 'Delivery already allocated with a different quantity')
  await refuses(allocate(1, second), 'Delivery evidence quantity is already allocated or unavailable')
  await refuses(allocate(1, direct), /^Existing Tender evidence can only be linked/)
  await refuses(po.invoice(8), 'Use existing Tender invoices for Tender-backed POs')
  await refuses(po.dispatch(1), 'Use authoritative Tender dispatch for Tender-backed POs')
  const sale = { orderId: po.orderId, saleId: 1, dedicatedSaleConfirmed: true }
  await refuses(ask('linkSale', sale), 'Use Tender invoices for Tender-backed POs')
  // The buyer's reams come back as the pieces that had left. A dozen of them, in an old tender, would come back as one.
  await po.takeBack(2, { sourceKind: 'tender' })
  assert.equal(stock(), 87)
  shop.sql("UPDATE customer_order_lines_v24 SET unit = 'dozen' WHERE id = ?", po.lineId)
  await refuses(po.takeBack(1, { sourceKind: 'tender' }), /the same inventory unit is required$/)

  await tenders('invoice', { tenderId })
  await tenders('collection', { invoiceId: 1, amountMinor: 4000 })
  const link = ({ orderId } = po) => ask('linkInvoice', { orderId, invoiceId: 1 }, grace)
  assert.equal((await po.read('links')).availableInvoices.length, 1)
  assert.partialDeepStrictEqual((await link()).invoices, [{ id: 1, status: 'part_paid', paidBase: 4000 }])
  assert.deepEqual((await po.read('links', eric)).invoices, [])
  await refuses(link(second), 'Invoice is already linked to another Customer PO')
  // The invoice is already linked to po, yet even repeating that link is refused once the tender
  // names another customer.
  shop.sql("UPDATE tenders SET procuring_entity = 'Somebody else'")
  await refuses(link(), 'Source Tender customer changed; review its Customer PO before linking')
})

test('a sale at the till stands as an order’s billing, and nobody takes its stock again', async () => {
  const { shop, ordered, ask, tenPaper, customerId, eric } = await openOrderingFirm()
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  const debt = {
    customerCredit: true,
    creditCustomerName: 'Umucyo School',
    payments: [{ method: 'cash', amount: 20_000 }],
  }
  const { saleId } = await shop.asOwner('sales', 'complete', { items: [tenPaper], ...debt })
  const [po, other] = [await ordered(), await ordered()]
  const link = ({ orderId } = po) => ask('linkSale', { orderId, saleId, dedicatedSaleConfirmed: true })
  const figures = async () => {
    const [{ invoiced, collected, outstanding, currencyCode }] = (await po.read('links')).postedSales
    return [invoiced, collected, outstanding, currencyCode]
  }
  // The sale carries a typed customer name but not this customer account, so it cannot be linked
  // until the account is set on its row.
  await refuses(link(), 'Choose a completed posted sale for this exact customer account')
  shop.sql('UPDATE sales SET customer_id = ?', customerId)
  const found = async (search: string) => (await ask('eligibleSales', { orderId: po.orderId, search })).length
  assert.deepEqual([await found(' s-'), await found('%')], [1, 0])

  assert.deepEqual((await link()).availableSales, [])
  assert.deepEqual(await figures(), [59_000, 20_000, 39_000, 'RWF'])
  // The payment goes to the sale and not to the order, whose figures follow: 20,000 + 9000 =
  // 29,000 collected.
  await shop.asOwner('credit', 'recordPayment', { saleId, amount: 9000 })
  assert.deepEqual(await figures(), [59_000, 29_000, 30_000, 'RWF'])

  assert.deepEqual((await po.read('links', eric)).postedSales, [])
  await refuses(po.dispatch(1, {}, eric), /^This PO already references a posted POS sale/)
  await refuses(po.invoice(1), 'This PO already links a POS sale; do not invoice its revenue again')
  await refuses(link(other), 'Sale already belongs to another PO')
  // One dispatched paper bars a till sale from this order, and that reason is now given before the
  // sale's belonging to po.
  await other.dispatch(1)
  await refuses(link(other), /^Warehouse stock was already dispatched/)
  const billed = await ordered()
  await billed.accept(1)
  await billed.invoice(1)
  await refuses(link(billed), /^This PO already has commercial invoices/)

  // A second sale may join the same order. Voiding it brings its figures to zero but leaves it
  // listed, at index 1.
  const { saleId: paidAtOnce } = await shop.asOwner('sales', 'complete', { items: [tenPaper] })
  shop.sql('UPDATE sales SET customer_id = ?', customerId)
  await ask('linkSale', { orderId: po.orderId, saleId: paidAtOnce, dedicatedSaleConfirmed: true })
  await shop.asOwner('control', 'voidSale', { saleId: paidAtOnce, reason: 'Rung up twice', password })
  assert.partialDeepStrictEqual((await po.read('links')).postedSales[1], {
    status: 'voided',
    invoiced: 0,
    collected: 0,
  })
})

test('a signed line proves one delivery, and the slack of a millionth serves once', async () => {
  const { shop, ordered, paperLine, supplierId, eric } = await openOrderingFirm()
  const training = { kind: 'service', description: 'Training', unit: 'day', quantity: 2, unitPriceMinor: 100 }
  const po = await ordered({ lines: [{ ...paperLine, unit: 'Pièces' }, training, paperLine] })
  // Shaped as changes, these can be spread into a call to send it to another line than the first.
  const [, service, reams] = po.order.lines.map(({ id }) => ({ lineId: id }))
  // As orders were stored when any unit was taken.
  shop.sql("UPDATE customer_order_lines_v24 SET unit = 'ream' WHERE id = ?", reams?.lineId)
  await po.dispatch(4, { proofReference: 'OURS' })
  const accepted = await po.accept(6, { proofReference: 'Theirs' })
  assert.deepEqual(await po.accept(6, { proofReference: 'THEIRS' }), accepted)
  await refuses(po.accept(6, { proofReference: 'Theirs' }, eric), 'Acceptance replay has different content')
  // 4 + 6 fill the line's ten, but a millionth over is tolerated. The slack is measured on the
  // running total, so 10.000001 passes and the next millionth is refused.
  await po.accept(0.000001)
  // The service and the third line still have their full quantity open, so their refusals come
  // from the change and not from the amount. Proof references are compared without regard to case.
  await refusesEach(
    (change) => po.accept(0.000001, change),
    [
      [{}, 'Acceptance exceeds Customer PO remaining quantity'],
      [{ ...reams, proofReference: 'theirs' }, 'Acceptance proof line is already assigned to another PO requirement'],
      [{ proofReference: 'ours' }, 'This proof was already recorded as warehouse delivery'],
      [{ ...service }, /^Delivery kind must match goods or service/],
      [{ ...service, kind: 'service' }, 'Service completion does not use supplier-delivery evidence'],
      [{ accepted: 'yes' }, 'Record only customer-confirmed acceptance'],
      [{ acceptedDate: '2026-11-30' }, 'Choose a valid acceptance date on or after the PO date'],
      [{ supplierId: 99 }, 'Choose an active supplier for direct delivery'],
    ],
  )
  await refusesEach(
    (change) => po.dispatch(0.000001, change),
    [
      [{}, 'Warehouse delivery exceeds PO remaining quantity'],
      [{ proofReference: 'ours' }, 'Warehouse proof replay has different content or belongs to another PO'],
      [{ proofReference: 'theirs' }, 'This proof was already recorded as supplier-direct acceptance'],
      [{ ...service }, 'Warehouse delivery requires an existing mapped goods product'],
      [{ ...reams }, 'PO unit must match an active retail inventory base unit'],
      [{ proofLineNumber: 5001 }, 'Valid acceptance date and proof line are required'],
      [{ accepted: false }, /^Confirm dispatch and recipient acceptance/],
    ],
  )
  // The reference already served for paper, but this entry is a service without a supplier and
  // counts as another proof. The overfilled first line shows 0 remaining, not a negative
  // millionth.
  const { lines } = await po.accept(2, { ...service, kind: 'service', supplierId: null, proofReference: 'Theirs' })
  assert.partialDeepStrictEqual(lines, [{ remainingQuantity: 0 }, { remainingQuantity: 0 }, { remainingQuantity: 10 }])
  await refuses(shop.asOwner('suppliers', 'deleteUnused', { id: supplierId }), /already has business history/)
})

test('a delivery that is sent again is recorded once, and a second trip with its paper is refused', async () => {
  const { shop, ordered, stock } = await openOrderingFirm()
  const po = await ordered()
  const signed = '"recipient":"Bursar","date":"2026-12-01","userId":1}'
  // The stored text is compared to the letter, including its order of keys: quantity stands before
  // the reference for a dispatch, but after the proof line for an acceptance.
  for (const [send, table, refusal, stored] of [
    [
      po.dispatch,
      'customer_po_warehouse_v24',
      /^Warehouse proof replay has different content/,
      `{"orderId":1,"lineId":1,"quantity":1,"reference":"DN","proofLine":1,${signed}`,
    ],
    [
      po.accept,
      'customer_po_acceptances_v24',
      'Acceptance replay has different content',
      `{"orderId":1,"lineId":1,"kind":"direct_supplier","supplierId":1,"reference":"LP","proofLine":1,"quantity":1,${signed}`,
    ],
  ] as const) {
    const delivery = { requestId: 'first', proofReference: table }
    const recorded = await send(2, delivery)
    assert.deepEqual(await send(2, delivery), recorded)
    // A new request id does not make a new delivery while the paper is the same. The refusal does
    // not use up the id, which then serves for another paper.
    await refuses(send(2, { ...delivery, requestId: 'second' }), refusal)
    await send(2, { requestId: 'second' })
    // Without an id, it is known by what the businesses have stored since there are orders.
    await send(1, { proofReference: JSON.parse(stored).reference })
    assert.deepEqual(shop.sql(`SELECT fingerprint FROM ${table} ORDER BY id DESC LIMIT 1`), [{ fingerprint: stored }])
  }
  // Each way delivers 2 + 2 + 1 = 5. Goods direct from the supplier do not pass through the stock,
  // so 95 are left.
  assert.deepEqual([stock(), (await po.read('links')).lines[0].remainingQuantity], [95, 0])
})

test('damaged goods wait outside the stock, and are not billed until they are replaced', async () => {
  const { ordered, wonTender, stock, eric } = await openOrderingFirm()
  const po = await ordered()
  const billable = async () => (await po.read('billing')).lines[0].billableQuantity
  await po.dispatch(6)
  const damaged = { requestId: 'back', reference: 'RT-A', condition: 'damaged' }
  // Six went out and five come back damaged: stock stays at 94, and one is left to bill.
  const taken = await po.takeBack(5, damaged)
  assert.deepEqual(await po.takeBack(5, damaged), taken)
  // The customer still has one of the six. Returns lack the slack of acceptances, so 1.000001 is
  // too much, and goods from the warehouse cannot come back as the supplier's.
  await refusesEach(
    (change) => po.takeBack(1, change),
    [
      [damaged, 'Return request replay differs'],
      [{ reference: 'RT-A' }, 'This reference is already recorded'],
      [{ quantity: 1.000001 }, 'Return quantity exceeds delivered quantity not yet returned'],
      [{ sourceKind: 'supplier' }, 'Return must reference this PO line’s accepted delivery'],
      [{ received: false }, 'Confirm actual receipt and inspection before recording returned goods'],
      [{ eventDate: '2026-11-30' }, 'Valid inspected condition and date are required'],
    ],
  )
  assert.deepEqual([stock(), await billable()], [94, 1])

  // The new tender reserves 92 of the 94, so two are free and three cannot be replaced.
  await wonTender({ quantity: 92 })
  await refuses(po.act(3, { kind: 'replacement' }), 'Insufficient free stock for replacement after reservations')
  await refuses(po.act(2, { kind: 'writeoff' }, eric), 'Owner disposition of damaged quarantine is required')
  // Writing off two leaves three in quarantine, so repairing four is refused. The three repaired
  // ones raise the stock to 97, which frees five above the reservation. The replacement needs just
  // those five and therefore comes last.
  await po.act(2, { kind: 'writeoff' })
  await refuses(po.act(4, { kind: 'repair_usable' }), /^Action quantity exceeds the remaining/)
  await po.act(3, { kind: 'repair_usable' })
  const { returns } = await po.act(5, { kind: 'replacement' }, eric)
  // The return has no movement of its own, because damaged goods were not booked into stock.
  assert.partialDeepStrictEqual(returns, [{ replacedQuantity: 5, quarantinedQuantity: 0, movementId: null }])
  await refuses(po.act(1, { kind: 'replacement' }), /^Action quantity exceeds the remaining/)
  assert.deepEqual([stock(), await billable()], [92, 6])

  // The customer has six again, and all of them can come back.
  await refuses(po.takeBack(6.000001), 'Return quantity exceeds delivered quantity not yet returned')
  await po.takeBack(6)
  assert.deepEqual([stock(), await billable()], [98, 0])
})

test('goods outside the catalogue are replaced without stock, but never become any', async () => {
  const { ordered } = await openOrderingFirm()
  const ink = { kind: 'goods', description: 'Ink', unit: 'litre', quantity: 5, unitPriceMinor: 900 }
  const po = await ordered({ lines: [ink] })
  await po.accept(5)
  const unstocked = 'An active mapped product with the same inventory unit is required'
  // Usable ink would need a product to be booked on. Damaged ink can wait in quarantine, but
  // repairing it into stock meets the same refusal, which leaves a replacement without a movement.
  await refuses(po.takeBack(2, { sourceKind: 'supplier' }), unstocked)
  await po.takeBack(2, { sourceKind: 'supplier', condition: 'damaged' })
  await refuses(po.act(2, { kind: 'repair_usable' }), unstocked)
  const { returns } = await po.act(2, { kind: 'replacement' })
  assert.partialDeepStrictEqual(returns, [{ replacedQuantity: 2, actions: [{ movementId: null }] }])
  assert.equal((await po.read('billing')).lines[0].billableQuantity, 5)
})
