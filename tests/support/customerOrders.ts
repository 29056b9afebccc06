/*
 * Prepares a firm that takes customer orders and builds the requests that carry an order from
 * capture to return. `capture` creates an order, and `about` binds its id and first line to a set
 * of senders, so that a test names only an amount and what differs. Everything goes through `ask`,
 * as the owner unless another token is given. `refusesEach` takes such a sender and checks a list
 * of faulty changes against it.
 */
import { randomUUID } from 'node:crypto'
import type { CustomerOrder } from '../../src/purchase_orders/orders.ts'
import { refuses } from './business.ts'
import { openQuotingFirm } from './quotations.ts'

export const DAY = '2026-12-01'

/** What differs from a sound request, and its refusal. */
type Fault = readonly [change: object, message: string | RegExp]

/**
 * Sends the changes one after another, each awaited before the next. The change itself, cut to 200
 * characters, labels the check, so a failure shows which one it was.
 */
export async function refusesEach(send: (change: object) => Promise<unknown>, faults: readonly Fault[]): Promise<void> {
  for (const [change, message] of faults) await refuses(send(change), message, JSON.stringify(change).slice(0, 200))
}

/** The quoting firm with a supplier and the inventory manager "eric". Every request is sound unless its fields say otherwise. */
export async function openOrderingFirm(now?: Date) {
  const firm = await openQuotingFirm(now)
  const { shop, paper, customerId } = firm
  const eric = await shop.staff('housekeeper', 'eric')
  const supplierId: number = (await shop.asOwner('suppliers', 'create', { name: 'Lake Paper' })).id
  const ask = (method: string, input?: object, token = shop.owner) => shop.call('customerOrders', method, token, input)
  const paperLine = { kind: 'goods', productId: paper, quantity: 10, unitPriceMinor: 5000 }
  let papers = 0
  // One counter serves all prefixes, so no reference repeats within a firm: PO-1 may be followed
  // by DN-2, then BK-3.
  const fresh = (prefix: string) => `${prefix}-${++papers}`

  function capture(fields: object = {}, token?: string): Promise<CustomerOrder> {
    // `fields` is spread after these, so a test can replace any of them, the lines included. To
    // send the same request twice it must pass its own `requestId`, as each call draws a new one.
    const head = { requestId: randomUUID(), customerId, customerReference: fresh('PO'), orderDate: DAY }
    return ask('create', { ...head, lines: [paperLine], ...fields }, token)
  }

  /** The requests about one order. Those that name a line take its first. */
  function about(order: CustomerOrder) {
    const orderId = order.id
    // Undefined for an order without lines; the requests that name a line then carry none.
    const lineId = order.lines[0]?.id
    // Takes a method and a maker of sound fields, and gives back a sender. The maker runs at every
    // send, so references are fresh each time, and `fields` wins over both the sound fields and
    // the order's id.
    const request =
      (method: string, sound: (amount: number) => object) =>
      (amount: number, fields: object = {}, token?: string) =>
        ask(method, { orderId, ...sound(amount), ...fields }, token)
    // A request with a new `requestId` at each send. `dispatch` and `accept` use plain `request`
    // and carry no such id.
    const command = (method: string, sound: (amount: number) => object) =>
      request(method, (amount) => ({ requestId: randomUUID(), ...sound(amount) }))
    const signed = (quantity: number) => {
      const proof = { proofReference: fresh('DN'), proofLineNumber: 1, recipientName: 'Bursar', acceptedDate: DAY }
      return { lineId, quantity, ...proof, accepted: true }
    }
    // The invoice is always number 1 here, as in `credit`; a test about another one passes
    // `invoiceId` in its fields.
    const money = (amountMinor: number) => {
      return { invoiceId: 1, amountMinor, paymentDate: DAY, paymentMethod: 'bank', reference: fresh('BK') }
    }
    const event = (quantity: number) => ({ quantity, reference: fresh('RT'), eventDate: DAY, reason: 'Torn wrapping' })
    const lines = (quantity: number) => [{ lineId, quantity }]
    const inspected = {
      sourceKind: 'warehouse',
      sourceId: 1,
      condition: 'usable',
      recipientName: 'Eric',
      received: true,
    }
    return {
      order,
      orderId,
      lineId,
      read: (method: string, token?: string) => ask(method, { orderId }, token),
      dispatch: request('dispatchWarehouse', signed),
      accept: request('recordAcceptance', (quantity) => ({ ...signed(quantity), kind: 'direct_supplier', supplierId })),
      invoice: command('issueInvoice', (quantity) => ({ issueDate: DAY, lines: lines(quantity) })),
      pay: command('collectInvoice', money),
      refund: command('refundInvoice', money),
      credit: command('creditInvoice', (quantity) => {
        return { invoiceId: 1, creditDate: DAY, reason: 'Returned', lines: lines(quantity) }
      }),
      takeBack: command('recordReturn', (quantity) => ({ lineId, ...event(quantity), ...inspected })),
      act: command('returnAction', (quantity) => ({ returnId: 1, ...event(quantity), confirmed: true })),
      assign: command('assignSourcing', (quantity) => ({ lineId, assignedUserId: 3, quantity })),
      linkReceipt: command('linkReceipt', (quantity) => ({ assignmentId: 1, receiptItemId: 1, quantity })),
      /** These two take the revision that the owner saw. */
      amend: command('amend', (expectedRevision) => ({ expectedRevision, reason: 'The customer asked' })),
      cancel: command('cancel', (expectedRevision) => ({ expectedRevision, reason: 'Budget was cut' })),
    }
  }

  /** A tender of the school for paper at 5,500, won; `line` says how much and from where. */
  async function wonTender(line: object) {
    // The steps build on each other: the line and both statuses need the id from `create`. `line`
    // is spread last, so it can also replace the product or the price.
    const change = (method: string, input: object) => shop.asOwner('tenders', method, input)
    const { id: tenderId } = await change('create', {
      title: 'Stationery',
      procuringEntity: ' umucyó\u00a0SCHOOL Ltd.',
    })
    await change('saveLine', { tenderId, productId: paper, quotedUnitPriceMinor: 5500, ...line })
    await change('setStatus', { tenderId, status: 'submitted' })
    return change('setStatus', { tenderId, status: 'won' })
  }

  return {
    ...firm,
    eric,
    supplierId,
    paperLine,
    ask,
    capture,
    wonTender,
    // Captures an order and binds its requests in one step; `fields` and `token` go to the capture
    // only, not to later requests.
    ordered: async (fields?: object, token?: string) => about(await capture(fields, token)),
    stock: (): number => shop.sql('SELECT stock_quantity AS stock FROM products WHERE id = ?', paper)[0].stock,
  }
}

/** The fields of an order for so much of a quotation's or a tender's line. */
export const from = (
  originKind: string,
  origin: { id: number; revision: number },
  sourceLineId: unknown,
  quantity: number,
) => ({
  originKind,
  originId: origin.id,
  expectedOriginRevision: origin.revision,
  lines: [{ sourceLineId, quantity }],
})
