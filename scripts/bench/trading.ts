/*
 * Times requests for quotations, customer orders and branch transfers against tables that already
 * hold thousands of rows. Each function opens shops of its own, makes one real record through the
 * application, multiplies it in SQL with copyFirst and then measures. The steps build on each
 * other, since later ones name records that earlier ones made. In the copied columns n is the
 * number of the copy, from 1; for quotations and orders the real record has id 1, so copy n gets
 * id n + 1.
 */
import { openBranches } from '../../tests/support/cloud/branches.ts'
import { settle } from '../../tests/support/cloud/desktops.ts'
import { openOrderingFirm } from '../../tests/support/customerOrders.ts'
import { copyFirst, measureSteps, newUuid } from './ownShop.ts'
import { measure, TIMES } from './table.ts'

const QUOTATIONS = 10_000
const ORDERS = 3000
const TRANSFERS = 10_000

const entity_id = newUuid

/** In a firm of its own, with 10,000 quotations of ten lines. */
export async function measureQuotations(): Promise<void> {
  const { shop, customerId, tenPaper, draft } = await openOrderingFirm()
  const content = { customerId, lines: Array(10).fill(tenPaper) }
  await draft(content)
  // Copies 100, 200 and so on up to 10,000 are accepted, which makes the 100 that the sources step
  // names.
  const status = "CASE n % 100 WHEN 0 THEN 'accepted' ELSE 'expired' END"
  copyFirst(shop, 'quotations_v24', QUOTATIONS, { entity_id, quote_number: "'Q-' || n", status })
  copyFirst(shop, 'quotation_revisions_v24', QUOTATIONS, { quotation_id: 'n + 1' })
  // Id 1 is the real draft and 2 to 10,001 are the copies, so 10,002 is the first quotation that
  // the create step adds. The copies are accepted or expired, so create must run before the steps
  // that edit a draft and present it.
  const named = (time: number) => ({ quotationId: QUOTATIONS + 2 + time })
  await measureSteps(shop, [
    ['quotations.create', () => content],
    ['quotations.list', () => ({ page: 1 })],
    ['quotations.get', named],
    ['quotations.updateDraft', (time) => ({ ...named(time), ...content, notes: 'As agreed' })],
    ['quotations.transition', (time) => ({ ...named(time), status: 'presented' })],
    ['customerOrders.sources', () => ({}), '100 accepted quotations'],
  ])
  await shop.stop()
}

/** In a firm of its own, with 3,000 orders of ten lines, each with a dispatch, an invoice and its payment. */
export async function measureCustomerOrders(): Promise<void> {
  const { shop, ordered, paperLine } = await openOrderingFirm()
  shop.sql('UPDATE products SET stock_quantity = 1e6')
  const first = await ordered()
  await first.dispatch(1)
  await first.invoice(1)
  await first.pay(100)
  const [order_id, order_line_id, invoice_id] = ['n + 1', '10 * n - 8', 'n + 1']
  const numbered = "'N-' || n"
  const head = { entity_id, order_number: numbered, request_id: newUuid, customer_reference: numbered }
  copyFirst(shop, 'customer_orders_v24', ORDERS, head)
  // Integer division keeps ten lines together: n from 1 to 10 gives order 2, and 11 gives order 3.
  copyFirst(shop, 'customer_order_lines_v24', 10 * ORDERS, { entity_id, order_id: '2 + (n - 1) / 10', line_no: 'n' })
  // Read before the movements are copied, as the copies' ids follow this maximum; read later, it
  // would point past them.
  const movement_id = `n + ${shop.sql('SELECT MAX(id) AS id FROM inventory_movements')[0].id}`
  copyFirst(shop, 'inventory_movements', ORDERS, {})
  copyFirst(shop, 'customer_po_warehouse_v24', ORDERS, {
    order_id,
    order_line_id,
    movement_id,
    proof_reference: numbered,
  })
  copyFirst(shop, 'customer_po_billing_invoices_v24', ORDERS, { entity_id, order_id, invoice_number: numbered })
  copyFirst(shop, 'customer_po_billing_lines_v24', ORDERS, { invoice_id, order_line_id })
  copyFirst(shop, 'customer_po_billing_payments_v24', ORDERS, { entity_id, invoice_id })

  const orders: (typeof first)[] = []
  await measure('request', 'customerOrders.create', TIMES, async () => {
    orders.push(await ordered({ lines: Array(10).fill(paperLine) }))
  })
  // These run in the order written. dispatchWarehouse makes the dispatches from id 3,002 on that
  // recordReturn names, and issueInvoice the invoices that collectInvoice and creditInvoice name.
  const commands: Record<string, (order: typeof first, time: number) => unknown> = {
    amend: (order) => order.amend(1, { notes: 'At the gate' }),
    assignSourcing: (order) => order.assign(1),
    dispatchWarehouse: (order) => order.dispatch(2),
    recordReturn: (order, time) => order.takeBack(1, { sourceId: ORDERS + 2 + time }),
    issueInvoice: (order) => order.invoice(1),
    collectInvoice: (order, time) => order.pay(100, { invoiceId: ORDERS + 2 + time }),
    creditInvoice: (order, time) => order.credit(1, { invoiceId: ORDERS + 2 + time }),
  }
  for (const [method, command] of Object.entries(commands))
    await measure('request', `customerOrders.${method}`, TIMES, (time) => command(orders[time] ?? first, time))
  const named = (time: number) => ({ orderId: orders[time]?.orderId })
  await measureSteps(shop, [
    ['customerOrders.list', () => ({ summary: true })],
    ['customerOrders.billingSummary'],
    ...['get', 'links', 'sourcing', 'returns', 'billing'].map((part) => [`customerOrders.${part}`, named] as const),
  ])
  await shop.stop()
}

/** Between two branches of its own, each with 10,000 transfers of ten lines. */
export async function measureTransfers(): Promise<void> {
  const { cloud, a, b, branchB, soda, cola } = await openBranches()
  const transfer = { destinationBranchId: branchB, items: [{ productId: soda, quantity: 1 }] }
  await a.asOwner('transfers', 'create', transfer)
  // Brings the transfer to b as well, where the loop needs a first row to copy.
  await settle(a, b)
  for (const desktop of [a, b]) {
    const updated_at = "datetime(updated_at, -n || ' hours')"
    const old = { id: "'T-' || n", transfer_number: "'T-' || n", status: "'received'", updated_at }
    copyFirst(desktop, 'v2_stock_transfers', TRANSFERS, old)
    // The remainder deals the items out in turn: n = 1 goes to T-2 and n = 10,000 to T-1, so each
    // copy gets ten.
    const transfer_id = `'T-' || (1 + n % ${TRANSFERS})`
    copyFirst(desktop, 'v2_stock_transfer_items', 10 * TRANSFERS, { transfer_id, line_no: 'n' })
  }
  await measureSteps(a, [['transfers.create', () => transfer], ['transfers.list']])
  const { rows } = await a.asOwner('transfers', 'list')
  const named = (time: number) => ({ transferId: rows[time].transferId })
  await measureSteps(a, [['transfers.dispatch', named]])
  // Branch b has to learn of the dispatches before it can link and receive them.
  await settle(a, b)
  await measureSteps(b, [
    ['transfers.linkItem', (time) => ({ ...named(time), lineNo: 1, productId: cola })],
    ['transfers.receive', named],
  ])
  await Promise.all([cloud, a, b].map((running) => running.stop()))
}
