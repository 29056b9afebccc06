/** The steps of quotations, tenders and orders that an ordinary fortnight doesn't take. */
import { randomUUID } from 'node:crypto'
import { parseTenderImportTextV24 } from '../../../src/shared/intake/parse.ts'
import { tenderImportPayloadV24 } from '../../../src/shared/intake/rows.ts'
import { dollars, service } from '../../support/tenders.ts'
import type { Firm } from '../fortnight/firm.ts'

/**
 * One after another, because they share the stock and the clock of one firm.
 */
export async function runTradeErrands(firm: Firm): Promise<void> {
  for (const errand of [quoteInDollars, costABid, sourceAnOrder]) await errand(firm)
}

/**
 * The same draft is sent twice, first to create the quotation and then, with its id, as a full
 * update.
 */
async function quoteInDollars({ ask, paper, day }: Firm): Promise<void> {
  const { id: customerId } = await ask('owner', 'quotations.createCustomer', {
    name: 'Lakeside',
    phone: '0788 555 000',
  })
  const lines = [{ productId: paper.id, quantity: 3, unitPrice: 4, priceOverrideReason: 'Old friends' }]
  const draft = { customerId, lines, customerCurrency: 'USD', exchangeRate: '1400', validUntil: day(7), notes: 'Soon' }
  const { id: quotationId } = await ask('owner', 'quotations.create', draft)
  await ask('owner', 'quotations.updateDraft', { quotationId, ...draft })
}

/**
 * Takes a tender from its creation to a part payment. The order of the steps counts: the lines are
 * planned while it is a draft, and costs, dispatch and invoice follow once it is won.
 */
async function costABid({ ask, paper, supplierIds: [supplierId], day }: Firm): Promise<void> {
  const head = { title: 'Training', procuringEntity: 'Huye District', deadline: day(9), ...dollars }
  const { id: tenderId, revision } = await ask('owner', 'tenders.create', head)
  // Puts the tender id into every request, so that the steps below name only what is their own.
  const change = (method: string, input: object) => ask('owner', `tenders.${method}`, { tenderId, ...input })
  const { rows } = parseTenderImportTextV24('Description,Unit,Quantity,Unit price\nPens,box,4,3')
  const imported = { importId: randomUUID(), rows: tenderImportPayloadV24(rows, 2) }
  // Expects the revision that the creation answered with. The imported pens become the first line,
  // so the paper is lines[1] and the service lines[2] further down.
  await change('importRequirements', { expectedRevision: revision, ...imported })
  const priced = { quotedUnitPriceMinor: 400, expectedLogisticsCostBase: 900, expectedOtherCostBase: 100 }
  // All 5 are to be bought and none taken from stock, so the two parts add up to the quantity of
  // the line. The costs below follow the same split.
  const plan = { fulfilmentMode: 'mixed', expectedStockQty: 0, expectedPurchaseQty: 5 }
  const costs = { expectedStockCostBase: 0, expectedPurchaseCostBase: 20_000 }
  await change('saveLine', { productId: paper.id, quantity: 5, ...priced, ...plan, ...costs })
  // Only the answer to the last saved line is kept, since it holds all three lines with their ids.
  const { lines } = await change('saveLine', { ...service, ...priced, expectedServiceCostBase: 2000 })
  const offer = { supplierId, quantity: 5, unitCostMinor: 300, logisticsBase: 500, leadTimeDays: 3, ...dollars }
  await change('supplierQuote', { lineId: lines[1].id, ...offer, validityDate: day(5), isSelected: true })
  await change('document', { label: 'Brochure', isRequired: false })
  const submitted = await change('setStatus', { status: 'submitted' })
  // Needs the revision after the submission, not the one from the creation.
  await change('beginRevision', { expectedRevision: submitted.revision, reason: 'A rival is cheaper' })
  // Beginning a revision reopens the bid, so it is submitted a second time before it can be won.
  for (const status of ['submitted', 'won']) await change('setStatus', { status })
  await change('cost', { lineId: lines[2].id, amountBase: 700, costType: 'Travel', description: 'Bus' })
  await change('dispatch', { lines: [{ lineId: lines[2].id, quantity: 1, actualUnitCostBase: 1800 }] })
  // Net and tax make up the gross: 400 + 72 = 472, which is a tax of 18 percent. The payment below
  // covers 100 of it and leaves 372 owing.
  const { invoices } = await change('invoice', { grossMinor: 472, netMinor: 400, taxMinor: 72, ...dollars })
  await change('collection', { invoiceId: invoices[0].id, amountMinor: 100, ...dollars })
}

/**
 * Follows one order line through both ways of delivery. Of 9 ordered, 8 remain after the
 * amendment; 2 go directly from the supplier and 4 from the warehouse, so 6 are delivered and 2
 * stay open. One of the 4 comes back damaged and is replaced.
 */
async function sourceAnOrder(firm: Firm): Promise<void> {
  const { app, ask, paper, fresh, day } = firm
  const [supplierId] = firm.supplierIds
  const head = { customerId: firm.schoolId, customerReference: fresh('PO'), orderDate: day(), ...dollars }
  const lines = [{ kind: 'goods', productId: paper.id, quantity: 9, unitPriceMinor: 400 }]
  const order = await ask('owner', 'customerOrders.create', { ...head, requestId: randomUUID(), lines })
  // Each command gets a request id of its own, so none can pass for a repetition of another. The
  // fields are spread last and may replace the common ones.
  const command = (method: string, fields: object) => {
    const common = { orderId: order.id, requestId: randomUUID(), reason: 'As agreed' }
    return ask('owner', `customerOrders.${method}`, { ...common, ...fields })
  }
  // The order has a single line, so a quantity is enough to say what is meant.
  const of = (quantity: number) => ({ lineId: order.lines[0].id, quantity })
  // The order has just been created, so its first revision is the one expected.
  await command('amend', { expectedRevision: 1, lines: [of(8)], deliveryDeadline: day(9) })
  const { assignments } = await command('assignSourcing', { ...of(4), assignedUserId: firm.userIds.eric, supplierId })
  const assignmentId = assignments[0].id
  await command('updateSourcing', { assignmentId, status: 'ordered', reference: 'Q-7', notes: 'By phone' })
  await ask('owner', 'control.createReceipt', {
    supplierId,
    items: [{ productId: paper.id, quantity: 40, unitCost: '4100' }],
    paymentMethod: 'momo',
  })
  // The id of the receipt line is read from the table: the receipt was made just before, so its
  // only line has the highest id. Of its 40 units, 4 are linked, as many as were assigned.
  const [{ receiptItemId }] = app.sql('SELECT MAX(id) AS receiptItemId FROM stock_receipt_items')
  await command('linkReceipt', { assignmentId, receiptItemId, quantity: 4 })

  // Both deliveries are signed for alike; they differ in the quantity, the proof and, for the
  // direct one, the supplier.
  const signed = { proofLineNumber: 1, recipientName: 'The bursar', acceptedDate: day(), accepted: true }
  const direct = { kind: 'direct_supplier', supplierId, proofReference: fresh('DN') }
  await command('recordAcceptance', { ...of(2), ...signed, ...direct })
  const links = await command('dispatchWarehouse', { ...of(4), ...signed, proofReference: fresh('DN') })
  // A return names the delivery that it comes from, so the answer to the dispatch is needed first.
  const source = { sourceKind: 'warehouse', sourceId: links.warehouseDeliveries[0].id }
  const receipt = { reference: fresh('RT'), eventDate: day(), recipientName: 'Eric', received: true }
  await command('recordReturn', { ...of(1), condition: 'damaged', ...source, ...receipt })
  const [{ returnId }] = app.sql('SELECT MAX(id) AS returnId FROM customer_po_returns_v24')
  const done = { reference: fresh('RP'), eventDate: day(), confirmed: true }
  // The quantity equals the 1 that was returned, so the return is settled in full.
  await command('returnAction', { returnId, kind: 'replacement', quantity: 1, ...done })
}
