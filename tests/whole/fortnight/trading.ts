/** Quotations, tenders and customers' orders. Each pauses where days may pass. */
import { randomUUID } from 'node:crypto'
import type { Firm } from './firm.ts'
import { checkOut, plainLine } from './selling.ts'
import { ensureStock, receive } from './stock.ts'
import { gross, type Invoice, move, taxed } from './tally.ts'

/** Prices and taxes stay as they were quoted. */
export async function* quote(firm: Firm) {
  const { ask, upTo } = firm
  // The rule is copied now, so that neither a new price nor a new tax during the pauses changes
  // what is paid. Rice goes in quarters: upTo(40) giving 7 makes 3.75.
  const cart = [plainLine(firm.paper, 1 + upTo(6)), plainLine(firm.rice, 2 + upTo(40) / 4)].map((line) => ({
    ...line,
    rule: line.item.tax,
  }))
  const lines = cart.map(({ item, quantity }) => ({ productId: item.id, quantity }))
  const { id: quotationId } = await ask('grace', 'quotations.create', { customerId: firm.schoolId, lines })
  await ask('grace', 'quotations.transition', { quotationId, status: 'presented' })
  yield
  await ask('owner', 'quotations.transition', { quotationId, status: 'accepted' })
  yield
  // The quotation supplies the lines, so only its id is sent. If goods have run short meanwhile,
  // the sale is refused and the quotation stays unsold.
  await checkOut(firm, cart, { quoteId: quotationId })
}

/** Paper, from the shelf or bought for it, in two deliveries, of which the first may lose a ream or be sent back. */
export async function* supplyATender(firm: Firm) {
  const { ask, paper, pick, upTo, oneIn } = firm
  const quantity = 8 + upTo(20)
  const { id: tenderId } = await ask('owner', 'tenders.create', {
    title: pick(['Office paper for the term', 'Examination paper', 'Stationery for the registry']),
    procuringEntity: pick(['Huye District', 'Rubavu Hospital', 'Umucyo School']),
    taxProfileId: firm.vatId,
  })
  const change = (method: string, input: object) => ask('owner', `tenders.${method}`, { tenderId, ...input })
  // A line plans to take from stock only what is there when it is written.
  await ensureStock(firm, paper, quantity)
  const fulfilmentMode = tenderId % 2 ? 'from_stock' : 'buy_for_tender'
  const line = { productId: paper.id, quantity, quotedUnitPriceMinor: 5600, fulfilmentMode }
  const { lines } = await change('saveLine', line)
  await change('setStatus', { status: 'submitted' })
  yield
  // Repeated, because the paper may have been sold during the pause.
  await ensureStock(firm, paper, quantity)
  const [toBuy] = (await change('setStatus', { status: 'won' })).requirements
  // Bought on top of what is there: with 30 on the shelf and 12 promised, deliveries go on until
  // 42, although the shelf alone would do.
  const enough = paper.stock + quantity
  while (fulfilmentMode === 'buy_for_tender' && paper.stock < enough) await receive(firm, [paper], toBuy.id)
  // From now on free leaves this paper out, so the counter cannot sell it while the tender waits.
  paper.held = quantity

  let lacking = quantity
  // Two rounds at most, as only the first can lose or be rejected. Of 20 reams, 12 sent with 1
  // lost leave 20 - 11 = 9 for the second; if the first is rejected, the second sends all 20.
  for (let part = upTo(quantity - 2) + 1, isFirst = true; lacking > 0; part = lacking, isFirst = false) {
    yield
    // ensureStock takes off what is held, so taking it off here as well leaves the plain question
    // whether the whole stock covers this part.
    await ensureStock(firm, paper, part - paper.held)
    const request = { tenderId, requestId: randomUUID(), lines: [{ lineId: lines[0].id, quantity: part }] }
    const sent = await ask('eric', 'tenders.dispatch', request)
    // The answer lists rows of earlier deliveries too, and the highest id belongs to the one just
    // sent.
    const newest = (rows: { id: number }[]) => Math.max(...rows.map(({ id }) => id))
    move(paper, -part)
    // A lost ream is sent again without having been held: with 20 held and 12 sent, 8 stay, and
    // the next 9 would give -1.
    paper.held = Math.max(0, paper.held - part)
    const lost = isFirst && oneIn(3) ? 1 : 0
    const loss = { deliveryLineId: newest(sent.deliveryLines), quantity: lost, reason: 'Soaked by rain' }
    if (lost) await change('transitLoss', { ...loss, reference: firm.fresh('LOSS'), requestId: randomUUID() })
    const outcome = (fields: object) => change('deliveryStatus', { deliveryId: newest(sent.deliveries), ...fields })
    if (isFirst && oneIn(3)) {
      const inspected = { returnToStock: true, actualReceiptConfirmed: true, inspectionPassed: true }
      await outcome({ status: 'rejected', note: 'Wrong weight', ...inspected })
      // What came back is on the shelf again but still promised, so stock and held rise together.
      // The lost ream returns to neither.
      move(paper, part - lost)
      paper.held += part - lost
    } else {
      await outcome({ status: 'accepted', recipientName: 'The storekeeper' })
      lacking -= part - lost
    }
  }

  // Uses the unit price of the quoted line above; both must be changed together. Lost reams do not
  // lower it, since they are replaced.
  const billed = quantity * 5600
  const [{ id: invoiceId }] = (await change('invoice', { grossMinor: billed, dueDate: firm.day(7) })).invoices
  const correct = (kind: string, amountMinor: number) => {
    const proof = { reason: 'Late delivery', reference: firm.fresh('CN'), requestId: randomUUID() }
    return change('correctInvoice', { invoiceId, kind, amountMinor, ...proof })
  }
  // The kinds of invoice differ only in these three calls. settle decides when they happen and
  // keeps the tally.
  yield* settle(firm, firm.tally.tenderInvoices, billed, 100 * upTo(50), {
    pay: (amountMinor) => change('collection', { invoiceId, amountMinor, paymentMethod: 'bank' }),
    credit: (amount) => correct('credit', amount),
    refund: (amount) => correct('refund', amount),
  })
  await change('setStatus', { status: 'closed' })
}

/** From the warehouse, against a signed note. One ream may come back. */
export async function* deliverAnOrder(firm: Firm) {
  const { ask, paper, fresh, day } = firm
  const quantity = 3 + firm.upTo(9)
  const line = taxed(quantity * 5450, paper.tax)
  const { id: orderId, lines } = await ask('grace', 'customerOrders.create', {
    requestId: randomUUID(),
    customerId: firm.schoolId,
    customerReference: fresh('PO'),
    orderDate: day(),
    taxProfileId: firm.vatId,
    lines: [{ kind: 'goods', productId: paper.id, quantity, unitPriceMinor: 5450 }],
  })
  const lineId = lines[0].id
  const command = (method: string, input: object) =>
    ask('owner', `customerOrders.${method}`, { orderId, requestId: randomUUID(), ...input })
  yield
  // After the pause, so that sales made meanwhile cannot leave too little to dispatch.
  await ensureStock(firm, paper, quantity)
  const proof = { proofReference: fresh('DN'), proofLineNumber: 1, recipientName: 'The bursar', acceptedDate: day() }
  const dispatch = { orderId, lineId, quantity, ...proof, accepted: true }
  const links = await ask('eric', 'customerOrders.dispatchWarehouse', dispatch)
  move(paper, -quantity)
  const { id: invoiceId } = await command('issueInvoice', { issueDate: day(), lines: [{ lineId, quantity }] })

  const money = (amountMinor: number) => {
    return { invoiceId, amountMinor, paymentDate: day(), paymentMethod: 'bank', reference: fresh('BK') }
  }
  // Net and tax are divided and rounded separately. For 7 reams with 18 percent on top, 38150 and
  // 6867 give 5450 + 981 = 6431.
  const oneReam = Math.round(line.net / quantity) + Math.round(line.tax / quantity)
  yield* settle(firm, firm.tally.orderInvoices, gross(line), oneReam, {
    pay: (amount) => command('collectInvoice', money(amount)),
    refund: (amount) => command('refundInvoice', money(amount)),
    // Takes no amount, because the credit follows from the ream returned. settle counts oneReam
    // for it, so the two must agree. The return is recorded first and puts the ream back on the
    // shelf.
    async credit() {
      const reason = 'One too many'
      const source = { sourceKind: 'warehouse', sourceId: links.warehouseDeliveries[0].id }
      const receipt = { reference: fresh('RT'), eventDate: day(), recipientName: 'Eric', received: true }
      await command('recordReturn', { lineId, quantity: 1, reason, condition: 'usable', ...source, ...receipt })
      move(paper, 1)
      await command('creditInvoice', { invoiceId, creditDate: day(), reason, lines: [{ lineId, quantity: 1 }] })
    },
  })
}

/**
 * Each call gets the amount that settle writes down for it.
 */
type Billing = Record<'pay' | 'credit' | 'refund', (amount: number) => Promise<unknown>>

/** Paid in two parts. Every other invoice is then credited, and that much paid back. */
async function* settle(firm: Firm, invoices: Invoice[], billed: number, credit: number, billing: Billing) {
  const invoice: Invoice = { billed, payments: [], refunds: [] }
  // Listed before the first payment, so that the tally shows it as unpaid during the pauses. The
  // later pushes change this same object.
  invoices.push(invoice)
  // Less than the whole, so that something is left for the second payment.
  const first = firm.upTo(billed - 1)
  for (const amount of [first, billed - first]) {
    yield
    await billing.pay(amount)
    invoice.payments.push({ day: firm.day(), amount })
  }
  if (firm.oneIn(2)) return
  await billing.credit(credit)
  // Lowered before the money goes back. With 50000 paid and 3000 credited, the invoice stands at
  // 47000 and is overpaid until the refund after the pause.
  invoice.billed -= credit
  yield
  await billing.refund(credit)
  invoice.refunds.push({ day: firm.day(), amount: credit })
}
