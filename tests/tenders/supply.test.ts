/*
 * Follows goods through promise, purchase, dispatch, loss and return, and checks after each step
 * what can still be sold and what must still be bought. Winning a tender promises it the free
 * stock and leaves the rest as a purchase requirement; receipts, releases, dispatches and returns
 * then shift these amounts. Each test works on one shop whose stock carries over from step to
 * step, so the expected numbers hold only in the order written. A sale that is one unit or a
 * fraction too large is the usual probe for the free quantity.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { rowsOf } from '../support/purchases.ts'
import { openTradingShop, service, type TradingShop } from '../support/tenders.ts'

const sell = (shop: TradingShop, quantity: number, productId = shop.paper) =>
  shop.asOwner('sales', 'complete', { items: [{ productId, quantity }] })

/**
 * Gives only the open quantities, across all tenders of the shop and in the order the service
 * lists them.
 */
const toBuy = async (shop: TradingShop): Promise<number[]> =>
  (await shop.asOwner('tenders', 'purchaseRequirements')).map(
    (row: { remainingQuantity: number }) => row.remainingQuantity,
  )

/**
 * All three confirmations are needed for rejected goods to go back to stock; a test below
 * withholds one of them and is refused.
 */
const usable = {
  status: 'rejected',
  note: 'Back',
  returnToStock: true,
  actualReceiptConfirmed: true,
  inspectionPassed: true,
}

test('the till, a service order and a transfer take only what no tender is promised', async () => {
  const shop = await openTradingShop({ setup: { businessType: 'hybrid' } })
  const product = { name: 'Rice', unit: 'kg', costPrice: 900, sellingPrice: 1200, openingStock: 10 }
  const { id: rice } = await shop.asOwner('products', 'create', product)
  const { id: tenderId } = await shop.won([{ productId: rice, quantity: 4 }])
  // Of 10 kg, 4 are promised and 6 are free, so 6.01 is the smallest step too far at two decimals.
  await refuses(sell(shop, 6.01, rice), 'Rice: only 6 kg available after tender commitments')
  await refuses(
    shop.asOwner('orders', 'create', { tableLabel: '1', items: [{ productId: rice, quantity: 6.01 }] }),
    'Rice: insufficient stock for this Commande after tender commitments',
  )
  // Creates and dispatches in one go, so that a refusal at either step reaches the caller. The
  // destination is a random id, as no second branch is set up.
  const sendAway = async (quantity: number) => {
    const items = [{ productId: rice, quantity }]
    const { transferId } = await shop.asOwner('transfers', 'create', { destinationBranchId: randomUUID(), items })
    return shop.asOwner('transfers', 'dispatch', { transferId })
  }
  await refuses(sendAway(6.01), 'Rice: only 6 kg available after tender commitments')
  await sendAway(1)
  // One kilo has left by transfer, so 9 are there and 5 are free. This sale takes them all and
  // leaves just the 4 that are promised.
  await sell(shop, 5, rice)
  await shop.change('releaseReservations', { tenderId, reason: 'Postponed' })
  await sell(shop, 1, rice)
  // After the release one more kilo was sold, so only 3 can be promised again. The reservation
  // adds up over time: 4 + 3 = 7 reserved, less 4 released, leaves 3 in force and 1 to buy.
  const again = await shop.change('reserve', { tenderId })
  assert.partialDeepStrictEqual(again.reservations, [{ quantity_reserved: 7, quantity_released: 4, status: 'active' }])
  assert.deepEqual(await toBuy(shop), [1])
  // Cancelling frees the last 3 kilos and also drops the open purchase of 1.
  await shop.change('setStatus', { tenderId, status: 'cancelled' })
  await sell(shop, 3, rice)
  assert.deepEqual(await toBuy(shop), [])
})

test('the same goods are promised once, also to the lines of one tender', async () => {
  const shop = await openTradingShop()
  await shop.won([{ quantity: 50 }])
  const tender = await shop.won([{ quantity: 8 }, { quantity: 8 }])
  // The first tender holds 50 of the 60 sheets in stock. The first line here takes its full 8 and
  // the second gets the last 2, which leaves 6 to buy.
  assert.deepEqual(
    tender.reservations.map((row) => row.quantity_reserved),
    [8, 2],
  )
  assert.deepEqual(await toBuy(shop), [6])
  // Each line alone would fit into the 10 promised to this tender; together they ask for 16.
  await refuses(shop.dispatchAll(tender), 'Combined delivery lines exceed free product stock')
  const more = await shop.won([{ quantity: 1 }])
  await refuses(shop.dispatchAll(more), 'Paper: only 0 is available after other tender commitments')
  // The promise is not awaited here but handed to refuses, which expects it to fail.
  const elsewhere = shop.change('dispatch', {
    tenderId: more.id,
    lines: [{ lineId: tender.lines[0]?.id, quantity: 1 }],
  })
  await refuses(elsewhere, 'Delivery line does not belong to this tender')

  // What one line sends of the other's goods is to be bought for the other.
  const [first, second] = tender.lines.map(({ id }) => id)
  // The second line had only 2 of its own and uses 6 of the first line's. With 2 left for the
  // first line's 8, the shortage of 6 moves over to that line.
  await shop.change('dispatch', { tenderId: tender.id, lines: [{ lineId: second, quantity: 8 }] })
  assert.partialDeepStrictEqual(await shop.asOwner('tenders', 'purchaseRequirements'), [
    { lineId: first, remainingQuantity: 6 },
    { remainingQuantity: 1 },
  ])
})

test('a purchase arrives in parts, and what is left over stays ordinary stock', async () => {
  const shop = await openTradingShop()
  const line = { fulfilmentMode: 'buy_for_tender', quantity: 10 }
  // The second line has no product, so its requirement is listed to be bought but can never be
  // received into stock.
  const {
    id: tenderId,
    requirements,
    lines,
  } = await shop.won([line, { ...line, productId: null, description: 'Desk' }])
  const [paper, desk] = requirements.map(({ id }) => id)
  await shop.receive(paper, 6)
  await shop.change('reserve', { tenderId })
  assert.deepEqual(await toBuy(shop), [4, 10])
  // Only 4 are still wanted of the 7 that arrive. The other 3 are not allocated to the tender and
  // can be sold.
  const { tenderLinks } = await shop.receive(paper, 7)
  assert.partialDeepStrictEqual(tenderLinks, [
    { quantityReceived: 4, unallocatedQuantity: 3, committedQuantity: 4, requirementStatus: 'received' },
  ])
  // The cases differ in why nothing can be received: already complete, not a stock item, no such
  // requirement, and no valid id at all.
  for (const [requirement, message] of [
    [paper, 'Tender purchase requirement is already fulfilled'],
    [desk, 'Service / non-stock requirements cannot receive inventory'],
    [99, 'Tender purchase requirement not found'],
    ['first', 'Tender sourcing requirement is invalid'],
  ] as const)
    await refuses(shop.receive(requirement, 1), message)
  // The shelf holds 60 + 6 + 7 = 73 sheets, of which 10 are promised, so 63 can be sold.
  await refuses(sell(shop, 64), 'Paper: only 63 pcs available after tender commitments')

  // A late quote and a line that no longer plans to buy don't take the receipts away.
  const lineId = lines[0]?.id
  await shop.change('supplierQuote', { lineId, supplierName: 'Late', unitCostMinor: 1, isSelected: true })
  // Without a fulfilment mode the line no longer plans a purchase, yet both receipts must stay
  // attached to it.
  const saved = await shop.change('saveLine', { tenderId, lineId, productId: shop.paper, quantity: 10 })
  assert.deepEqual([saved.lines[0]?.expectedPurchaseQty, saved.purchaseReceipts.length], [0, 2])

  // Another product has to be bought anew.
  const { id: productId } = await shop.asOwner('products', 'create', { name: 'Ink', openingStock: 10 })
  // The promise has to be released before the product of a line can be changed.
  await shop.change('releaseReservations', { tenderId, reason: 'Ink instead' })
  await shop.change('saveLine', { ...line, tenderId, lineId, productId })
  // Ten of the ink are in stock, but this line is bought for the tender, so all 10 are listed. The
  // paper received earlier doesn't count towards it; the other 10 are the desks.
  assert.deepEqual(await toBuy(shop), [10, 10])
  await refuses(shop.receive(paper, 1), 'Received product does not match the tender requirement')
  await shop.change('setStatus', { tenderId, status: 'cancelled' })
  await refuses(shop.receive(paper, 1), 'Only a Won tender can receive tender-specific purchases')
})

test('what a won tender must buy follows its lines, also when they shrink after a release', async () => {
  const shop = await openTradingShop()
  const bought = { fulfilmentMode: 'buy_for_tender', quantity: 5 }
  const { id: tenderId, lines } = await shop.draft([{ quantity: 50 }, bought])
  // A draft promises nothing, so 40 can be sold from under it. Winning then finds 20 sheets for
  // the first line and leaves 30 to buy.
  await sell(shop, 40)
  for (const status of ['submitted', 'won']) await shop.change('setStatus', { tenderId, status })
  // Starts from the line as it was drafted, not as last saved, so a change must name every value
  // that is to differ from the draft.
  const save = (at: number, changes: object) =>
    shop.change('saveLine', { ...lines[at], lineId: lines[at]?.id, tenderId, ...changes })
  await save(0, { quotedUnitPriceMinor: 5400 })
  const { requirements } = await save(1, { quantity: 6 })
  // The line that is bought for the tender comes first with its new quantity of 6, then the
  // shortage of the shelf line. The two receipts below rely on this order.
  assert.deepEqual(await toBuy(shop), [6, 30])
  await shop.receive(requirements[1]?.id, 25)
  await shop.receive(requirements[0]?.id, 6)

  const fewer = { quantity: 40, expectedStockQty: 40 }
  await refuses(save(0, fewer), 'Release this reservation before changing product or quantity')
  await shop.change('releaseReservations', { tenderId, reason: 'Fewer wanted' })
  // The planned stock quantity has to shrink along with the quantity, since the drafted line is
  // sent with it.
  await save(0, fewer)
  const tender = await shop.change('reserve', { tenderId })
  assert.deepEqual(await toBuy(shop), [])
  // The shelf holds 20 + 25 + 6 = 51 and the lines now need 40 + 6 = 46, which leaves 5 free. Once
  // these are sold, the delivery below takes exactly what remains.
  await refuses(sell(shop, 6), 'Paper: only 5 pcs available after tender commitments')
  await sell(shop, 5)
  await shop.dispatchAll(tender)

  // Half was delivered, the other half lies on the shelf: only what is asked for beyond them is bought.
  const { id: productId } = await shop.asOwner('products', 'create', { name: 'Ink', openingStock: 60 })
  const half = await shop.won([{ productId, quantity: 60 }])
  const line = { tenderId: half.id, lineId: half.lines[0]?.id }
  await shop.change('dispatch', { ...line, lines: [{ ...line, quantity: 30 }] })
  await shop.change('releaseReservations', { ...line, reason: 'More wanted' })
  await shop.change('saveLine', { ...line, productId, quantity: 70 })
  // Of the 70 wanted, 30 are delivered and 30 lie released on the shelf, which leaves 10. Counting
  // only the delivery would give 40.
  assert.deepEqual(await toBuy(shop), [10])
})

test('goods that are lost keep their cost, and those that come back are promised again', async () => {
  const shop = await openTradingShop()
  const product = { name: 'Ink', costPrice: 1000, sellingPrice: 1500, openingStock: 10 }
  const { id: productId } = await shop.asOwner('products', 'create', product)
  const { id: tenderId, lines } = await shop.won([{ productId, quantity: 10 }])
  const send = (quantity: number, requestId = 'd-1') =>
    shop.change('dispatch', { tenderId, requestId, lines: [{ lineId: lines[0]?.id, quantity }] })
  // The refused request uses up neither goods nor its request id: the next call succeeds with the
  // same d-1.
  await refuses(send(11), 'Ink: delivery exceeds remaining quantity')
  const sent = await send(10)
  // The same id with the same content gives the first answer again and sends nothing twice. With
  // other content it is refused, and under a new id nothing is left to send.
  assert.deepEqual(await send(10), sent)
  await refuses(send(9), 'Tender dispatch request replay differs')
  await refuses(send(1, 'd-2'), 'Ink: delivery exceeds remaining quantity')

  const loss = {
    deliveryLineId: sent.deliveryLines[0]?.id,
    quantity: 3,
    reason: 'Rain',
    reference: 'R-1',
    requestId: 'l-1',
  }
  const lost = await shop.change('transitLoss', loss)
  assert.deepEqual(await shop.change('transitLoss', loss), lost)
  // The lost 3 no longer count as delivered, but all 10 still cost 1000 each. They must be bought
  // again to fulfil the contract, hence the 3 to buy.
  assert.partialDeepStrictEqual(lost, {
    lines: [{ deliveredQuantity: 7, actualCostBase: 10_000, onHandQuantity: 0 }],
    deliveryLines: [{ dispatched_quantity: 10, quantity: 7 }],
  })
  assert.deepEqual(await toBuy(shop), [3])
  // References are compared without regard to case. The last row repeats the used reference as
  // well, but the quantity is checked first: 8 is more than the 7 still on the way.
  for (const [other, message] of [
    [{ quantity: 2 }, 'Loss request replay differs'],
    [{ requestId: 'l-2', reference: 'r-1' }, 'This reference is already recorded'],
    [{ requestId: 'l-2', quantity: 8 }, 'Loss exceeds remaining dispatched quantity'],
  ] as const)
    await refuses(shop.change('transitLoss', { ...loss, ...other }), message)

  const mark = (outcome: object) => shop.change('deliveryStatus', { deliveryId: sent.deliveries[0]?.id, ...outcome })
  // A rejection alone doesn't bring goods back to stock. It does end the transport, so no further
  // loss can be booked.
  await mark({ status: 'rejected', note: 'Wet' })
  const late = { ...loss, requestId: 'l-2', reference: 'R-2' }
  await refuses(shop.change('transitLoss', late), 'Only dispatched warehouse goods can be lost in transit')
  await refuses(mark({ ...usable, inspectionPassed: false }), /^Confirm actual warehouse receipt/)
  // The 7 returned take their cost with them and the 3 lost keep theirs, 3000 in all. The
  // reservation counts only those 3 as dispatched, so the 7 are promised to the tender again.
  assert.partialDeepStrictEqual(await mark(usable), {
    lines: [{ deliveredQuantity: 0, actualCostBase: 3000, onHandQuantity: 7, readiness: 'partially_available' }],
    reservations: [{ quantity_reserved: 10, quantity_dispatched: 3, status: 'active' }],
  })
  await refuses(mark(usable), 'Only a dispatched delivery or an unreturned rejection can be changed')
  // The return is booked at the unit cost of the dispatch. The loss adds no third movement under
  // this reference, because the goods had already left the stock.
  assert.deepEqual(
    rowsOf(
      shop,
      "SELECT movement_type, quantity_delta, unit_cost FROM inventory_movements WHERE reference LIKE 'TD-%'",
    ),
    [
      ['CORRECTION', -10, 1000],
      ['CUSTOMER_RETURN', 7, 1000],
    ],
  )
  // No revision is queued twice, so the repeated requests above have left no second entry.
  assert.deepEqual(
    rowsOf(shop, "SELECT payload_json ->> 'revision' FROM v2_sync_outbox WHERE entity_type = 'tender'").flat(),
    [1, 2, 3, 5, 6, 7, 8, 9],
  )
})

test('goods that come back to a cancelled tender can be sold', async () => {
  const shop = await openTradingShop()
  const { id: tenderId, deliveries } = await shop.dispatchAll(await shop.won([{ quantity: 60 }]))
  await shop.change('setStatus', { tenderId, status: 'cancelled' })
  const tender = await shop.change('deliveryStatus', { deliveryId: deliveries[0]?.id, ...usable })
  // As the tender is cancelled, the returned goods are released instead of being promised again,
  // and the sale below can take all 60.
  assert.partialDeepStrictEqual(tender.reservations, [{ quantity_dispatched: 0, quantity_released: 60 }])
  await refuses(shop.dispatchAll(tender), 'Only a Won tender can be dispatched')
  await sell(shop, 60)
})

test('a tender is closed without an invoice where the buyer has rejected all that has a price', async () => {
  const shop = await openTradingShop()
  const gift = { ...service, quotedUnitPriceMinor: 0, zeroPriceReason: 'Gift' }
  const { id: tenderId, lines } = await shop.won([gift, { quantity: 2 }])
  // The index serves twice: it picks the line, and plus one it is the delivery's id, as ids count
  // from 1 in a fresh shop. The free service is accepted and the priced paper rejected, so nothing
  // is left to invoice.
  for (const [at, status] of ['accepted', 'rejected'].entries()) {
    await shop.change('dispatch', { tenderId, lines: [{ lineId: lines[at]?.id, quantity: lines[at]?.quantity }] })
    await shop.change('deliveryStatus', { deliveryId: at + 1, status, note: 'Torn' })
  }
  assert.equal((await shop.change('setStatus', { tenderId, status: 'closed' })).status, 'closed')
})

test('a delivery that is lost whole is rejected, and a service has nothing to lose', async () => {
  const shop = await openTradingShop()
  const { id: tenderId, lines } = await shop.won([{ quantity: 2 }, { ...service, quantity: 2 }])
  // Dispatches the line and loses all of it. The index also finds the delivery line, which works
  // because the lines are sent one after the other in their own order.
  const lose = async (at: number) => {
    const line = { lineId: lines[at]?.id, quantity: 2, actualUnitCostBase: 1500 }
    const deliveryLineId = (await shop.change('dispatch', { tenderId, lines: [line] })).deliveryLines[at]?.id
    return shop.change('transitLoss', {
      deliveryLineId,
      quantity: 2,
      reason: 'Theft',
      reference: 'P-9',
      requestId: `${at}`,
    })
  }
  assert.partialDeepStrictEqual((await lose(0)).deliveries, [
    { status: 'rejected', acceptance_note: 'Entire delivery lost in transit: P-9' },
  ])
  // The service is dispatched before its loss is refused, so its cost counts in the sum below.
  await refuses(lose(1), 'Only dispatched warehouse goods can be lost in transit')
  // The paper costs 2 × 4000 from the shelf, whatever unit cost was sent with it; the service has
  // no stock and takes the 1500 sent, twice.
  assert.equal((await shop.change('get', { tenderId })).financials?.actualCostBase, 8000 + 3000)
})
