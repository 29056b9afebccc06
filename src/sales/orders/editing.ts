/*
 * Creates, edits and cancels orders, each in one transaction that writes the rows, adds an audit
 * entry and answers with the order read back. Every asked line goes through the line reader before
 * the first write of its order. An edit takes the whole list of lines wanted and compares it with
 * the stored one; the row updates, the audit details and the list of stations to reprint all come
 * from that one comparison. Lines are cancelled, not deleted, and a changed line starts again as
 * 'sent'.
 */
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, tx, update } from '../../db/sql.ts'
import { idOf, isGiven, optionalText, safeText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { isOrderEditable } from '../../shared/orderStatus.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import { sumOf } from '../../shared/sumOf.ts'
import {
  auditOrder,
  inOrderOfSending,
  type ServiceOrderDetail,
  type ServiceOrderLine,
  serviceOrderDetail,
} from './detail.ts'
import { lineReader, type OrderedLine, type OrderLineInput, readItems } from './lines.ts'
import { refreshServiceOrderStatus } from './stations.ts'

export function createOrder(
  request: Request,
  input: Untrusted<{ note?: string; items: readonly OrderLineInput[] }>,
): ServiceOrderDetail {
  const { db, session } = request
  const items = readItems<OrderLineInput>(input.items, 'Add at least one item before sending a Commande')
  const note = optionalText(input.note, 500)
  return tx(db, () => {
    const readLine = lineReader(request)
    const lines = items.map((item) => readLine(item))
    const time = sqlTime()
    const id = insert(db, 'service_orders', {
      note,
      created_by: session.userId,
      created_at: time,
      sent_at: time,
      updated_at: time,
    })
    // The number is built from the row's id, so it can be set only after the insert: id 42 gives
    // CMD-000042. An id above 999999 isn't cut, the number just grows longer.
    const order = { id, orderNumber: `CMD-${String(id).padStart(6, '0')}` }
    update(db, 'service_orders', id, { order_number: order.orderNumber })
    for (const line of lines) insertLine(db, id, line)
    auditOrder(db, session.userId, 'SERVICE_ORDER_SENT', order, {
      note,
      stations: stationsOf(lines),
      items: lines.map((line) => ({ ...inBrief(line), note: line.note })),
    })
    return serviceOrderDetail(db, id)
  })
}

/**
 * Names each station once, in the order of its first line: lines for A, B and A give A, B.
 */
function stationsOf(lines: readonly OrderedLine[]): string[] {
  return [...new Set(lines.map(({ preparationStation }) => preparationStation))]
}

function inBrief({ productId, productName, quantity, preparationStation }: OrderedLine) {
  return { productId, productName, quantity, station: preparationStation }
}

/** What an edit may change of a line. With it the line goes to its station anew. */
function asSent(line: OrderedLine) {
  // ticket_printed_at has to be cleared together with the step times: outdatedStations takes a
  // 'sent' line without a print time as one that no station has seen yet.
  const time = sqlTime()
  return {
    quantity: line.quantity,
    actual_unit_price: line.actualUnitPrice,
    price_override_reason: line.priceOverrideReason,
    note: line.note,
    status: 'sent',
    sent_at: time,
    preparing_at: null,
    ready_at: null,
    served_at: null,
    ticket_printed_at: null,
    updated_at: time,
  }
}

/**
 * Product, name, unit, standard price and station are written here alone. asSent leaves them out,
 * so a later edit doesn't touch them in the row.
 */
function insertLine(db: Db, orderId: number, line: OrderedLine): void {
  insert(db, 'service_order_items', {
    order_id: orderId,
    product_id: line.productId,
    product_name: line.productName,
    unit_snapshot: line.unit,
    standard_unit_price: line.standardUnitPrice,
    preparation_station: line.preparationStation,
    ...asSent(line),
  })
}

/** The same columns for an order and for its lines. */
function asCancelled(reason: string, userId: number) {
  // One reading of the clock fills both times. cancelOrder writes the same object to the order and
  // to its lines, so they agree to the moment.
  const time = sqlTime()
  return { status: 'cancelled', cancel_reason: reason, cancelled_by: userId, cancelled_at: time, updated_at: time }
}

/**
 * Thrown for an outdated revision and for a lineId that the order doesn't have.
 */
const CHANGED_ELSEWHERE = 'A Commande line was changed elsewhere. Refresh and try again.'

interface EditedLineInput extends OrderLineInput {
  /** None for a line that the edit adds. */
  readonly lineId?: number | null
}

interface ServiceOrderEditRequest {
  readonly orderId: number
  /** The one that the edit began from. What another edit has added since is not in its list, and would be removed. */
  readonly revision?: number
  /**
   * The whole new note, not an addition: updateOrder writes what it reads here and doesn't fall
   * back to the stored one.
   */
  readonly note?: string
  readonly reason: string
  /** All the lines that the order is to have. */
  readonly items: readonly EditedLineInput[]
}

/**
 * The difference between the stored order and the asked list. A line that stays as it is appears
 * in none of the three. Changed lines keep both states, because the audit needs old and new values
 * and outdatedStations needs the old status.
 */
interface Edit {
  readonly removed: readonly ServiceOrderLine[]
  readonly changed: readonly { readonly before: ServiceOrderLine; readonly after: OrderedLine }[]
  readonly added: readonly OrderedLine[]
}

/**
 * Pairs each asked item with a stored line by lineId. Stored lines without a partner are removed,
 * pairs that differ are changed, and items without a partner are added.
 */
function readEdit(request: Request, order: ServiceOrderDetail, items: readonly Untrusted<EditedLineInput>[]): Edit {
  const readLine = lineReader(request, order)
  const products = new Set<number>()
  const lines = items.map((item) => {
    const before = order.items.find(({ id }) => id === idOf(item.lineId))
    // An id that matches nothing is refused instead of being taken for a new line. A lineId that
    // is missing, null or 0 passes, as the item is meant to be added.
    if (item.lineId && !before) throw new Error(CHANGED_ELSEWHERE)
    // The stored product wins over the asked one, so an edit can't turn a line into another
    // product. The check for duplicates covers kept and added lines alike, and it also stops one
    // lineId from being listed twice, which would update the same row twice.
    const productId = before?.productId ?? idOf(item.productId)
    if (products.has(productId)) throw new Error('Combine duplicate items into one Commande line')
    products.add(productId)
    return { before, after: readLine(item, before) }
  })
  // Comparing by identity works because each before is an element of order.items itself. filter
  // makes a new array, so the sort leaves the order's own list alone.
  return {
    removed: order.items.filter((line) => !lines.some(({ before }) => before === line)).sort(inOrderOfSending),
    changed: lines.flatMap(({ before, after }) => (before && differs(before, after) ? { before, after } : [])),
    added: lines.flatMap(({ before, after }) => (before ? [] : after)),
  }
}

/**
 * A quantity that differs by no more than FRACTION_NOISE counts as unchanged, otherwise a rounding
 * remainder would send the line to its station again. Stored empty texts are read as null, so ''
 * against null is no change either.
 */
function differs(before: OrderedLine, after: OrderedLine): boolean {
  return (
    Math.abs(before.quantity - after.quantity) > FRACTION_NOISE ||
    before.actualUnitPrice !== after.actualUnitPrice ||
    (before.priceOverrideReason || null) !== after.priceOverrideReason ||
    (before.note || null) !== after.note
  )
}

/** The stations that already work on a line which no longer holds, or have it on paper. */
function outdatedStations({ removed, changed }: Edit): string[] {
  // Changed lines are judged by their state before the edit, since asSent resets the very columns
  // that tell. Added lines were never at a station and don't count.
  const lines = [...removed, ...changed.map(({ before }) => before)]
  return stationsOf(lines.filter(({ status, ticketPrintedAt }) => status !== 'sent' || ticketPrintedAt !== null))
}

function editDetails({ removed, changed, added }: Edit) {
  return {
    removed: removed.map(({ id, productName, quantity, status }) => ({ lineId: id, productName, quantity, status })),
    changed: changed.map(({ before, after }) => ({
      lineId: before.id,
      productName: before.productName,
      fromQuantity: before.quantity,
      toQuantity: after.quantity,
      fromPrice: before.actualUnitPrice,
      toPrice: after.actualUnitPrice,
      fromNote: before.note,
      toNote: after.note,
    })),
    added: added.map(inBrief),
  }
}

/** An edit that changes nothing leaves no trace. */
export function updateOrder(
  request: Request,
  input: Untrusted<ServiceOrderEditRequest>,
): ServiceOrderDetail & { readonly stationsToReprint?: readonly string[] } {
  const { db, session } = request
  const reason = safeText(input.reason, 'Reason for Commande change', 250)
  return tx(db, () => {
    // Read inside the transaction, so the status, revision and lines checked here are those that
    // the writes below build on.
    const order = serviceOrderDetail(db, input.orderId)
    if (!isOrderEditable(order.status))
      throw new Error(
        'This Commande can no longer be edited. Use checkout, return or cancellation controls as appropriate.',
      )
    // A request that gives no revision skips this check.
    if (isGiven(input.revision) && input.revision !== order.revision) throw new Error(CHANGED_ELSEWHERE)
    const items = readItems<EditedLineInput>(
      input.items,
      'A Commande must keep at least one item. Cancel the Commande if the customer no longer wants anything.',
    )
    const note = optionalText(input.note, 500)
    const edit = readEdit(request, order, items)
    const { removed, changed, added } = edit
    // Answers with the order as read, with the revision unchanged and without stationsToReprint.
    if (removed.length + changed.length + added.length === 0 && note === (order.note || null)) return order

    // The reason for the edit becomes the cancel reason of each line that it removes.
    for (const { id } of removed) update(db, 'service_order_items', id, asCancelled(reason, session.userId))
    for (const { before, after } of changed) update(db, 'service_order_items', before.id, asSent(after))
    for (const line of added) insertLine(db, order.id, line)
    const revision = order.revision + 1
    // Both times are cleared ahead of the refresh, which would keep a time that it finds. If the
    // remaining lines still add up to 'ready', ready_at becomes the time of this edit. The refresh
    // has to follow the line writes too, as it reads the lines again.
    update(db, 'service_orders', order.id, { note, revision, ready_at: null, served_at: null })
    refreshServiceOrderStatus(db, order.id)
    const stationsToReprint = outdatedStations(edit)
    const details = { reason, revision, ...editDetails(edit), stationsToReprint }
    auditOrder(db, session.userId, 'SERVICE_ORDER_UPDATED', order, details)
    return { ...serviceOrderDetail(db, order.id), stationsToReprint }
  })
}

export function cancelOrder(
  { db, session }: Request,
  input: Untrusted<{ orderId: number; reason: string }>,
): ServiceOrderDetail {
  const reason = safeText(input.reason, 'Cancellation reason', 250)
  return tx(db, () => {
    const order = serviceOrderDetail(db, input.orderId)
    if (order.status === 'checked_out')
      throw new Error('A checked-out Commande must be handled through sale void/return controls')
    // Cancelling again changes nothing: the first reason, user and time stay, and no second audit
    // entry is written.
    if (order.status === 'cancelled') return order
    const cancelled = asCancelled(reason, session.userId)
    update(db, 'service_orders', order.id, cancelled)
    for (const { id } of order.items) update(db, 'service_order_items', id, cancelled)
    // The list of old orders shows 0 for it.
    const total = sumOf(order.items, ({ actualUnitPrice, quantity }) => lineTotal(actualUnitPrice, quantity))
    auditOrder(db, session.userId, 'SERVICE_ORDER_CANCELLED', order, { total, reason })
    return serviceOrderDetail(db, order.id)
  })
}
