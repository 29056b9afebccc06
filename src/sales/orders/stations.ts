/*
 * Moves the lines of an order through preparation and keeps the order's own status in step. A
 * station's step writes its lines first and then has the order's status worked out from them,
 * while serving sets lines and order directly. Noting a ticket changes only the print time, which
 * later edits consult. These three each run in a transaction that checks, writes, audits and
 * answers with the order read back.
 */
import { normalizePreparationStation } from '../../catalog/menu/items.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, run, tx, update } from '../../db/sql.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { isOrderEditable, isOrderOpen, rolledUpStatus } from '../../shared/orderStatus.ts'
import { auditOrder, type ServiceOrderDetail, serviceOrderDetail } from './detail.ts'

interface StationInput {
  readonly orderId: number
  readonly station: string
}

const closed = 'This Commande can no longer be changed'
const noSuchStation = 'Preparation station not found on this Commande'

/** Gives an order that is being prepared the status of its lines. */
export function refreshServiceOrderStatus(db: Db, orderId: number): void {
  // Reads the lines afresh, so it must be called after they are written. An order that stays ready
  // keeps its first ready_at; one that steps back loses it and gets a new one the next time.
  const { items, readyAt, servedAt } = serviceOrderDetail(db, orderId)
  const status = rolledUpStatus(items)
  const time = sqlTime()
  update(db, 'service_orders', orderId, {
    status,
    ready_at: status === 'ready' ? (readyAt ?? time) : null,
    served_at: status === 'served' ? (servedAt ?? time) : null,
    updated_at: time,
  })
}

/** What a station can say, with the column that keeps when it first did. It may step back from ready. */
const stationSteps = {
  preparing: { since: 'preparing_at', action: 'SERVICE_ORDER_PREPARING' },
  ready: { since: 'ready_at', action: 'SERVICE_ORDER_STATION_READY' },
} as const

export function updateStationStatus(
  { db, session }: Request,
  input: Untrusted<StationInput & { status: keyof typeof stationSteps }>,
): ServiceOrderDetail {
  const station = normalizePreparationStation(input.station)
  const { status } = input
  // Has to come before the lookup, as the declared type doesn't bind what a request holds. It also
  // limits the column name put into the SQL below to the two in stationSteps.
  if (status !== 'preparing' && status !== 'ready') throw new Error('Invalid preparation status')
  const { since, action } = stationSteps[status]
  return tx(db, () => {
    const order = serviceOrderDetail(db, input.orderId)
    if (!isOrderEditable(order.status)) throw new Error(closed)
    // COALESCE keeps the first time on the lines: ready, back to preparing and ready again leaves
    // their ready_at as it was, though the order's is set anew.
    const { changes } = run(
      db,
      `UPDATE service_order_items SET status = ?, ${since} = COALESCE(${since}, ?)
       WHERE order_id = ? AND preparation_station = ? AND status <> 'cancelled'`,
      status,
      sqlTime(),
      order.id,
      station,
    )
    // SQLite counts matched rows even if their values stay the same, so repeating a status is no
    // error. Zero means that the station has no line here, or only cancelled ones.
    if (changes === 0) throw new Error(noSuchStation)
    refreshServiceOrderStatus(db, order.id)
    auditOrder(db, session.userId, action, order, { station })
    return serviceOrderDetail(db, order.id)
  })
}

export function markServed({ db, session }: Request, input: Untrusted<{ orderId: number }>): ServiceOrderDetail {
  return tx(db, () => {
    const order = serviceOrderDetail(db, input.orderId)
    if (!isOrderOpen(order.status)) throw new Error(closed)
    // One line that isn't ready holds up the whole order, whichever station it belongs to.
    if (order.items.some(({ status }) => status === 'sent' || status === 'preparing'))
      throw new Error('All preparation stations must be ready before marking the Commande served')
    const time = sqlTime()
    for (const { id, servedAt } of order.items)
      update(db, 'service_order_items', id, { status: 'served', served_at: servedAt ?? time })
    // No refresh is needed, since the loop has just given every line read above the same status.
    update(db, 'service_orders', order.id, { status: 'served', served_at: order.servedAt ?? time })
    auditOrder(db, session.userId, 'SERVICE_ORDER_SERVED', order)
    return serviceOrderDetail(db, order.id)
  })
}

/**
 * The page prints the ticket from what is answered: another window may have changed the order since the page read it. The
 * print is noted here, so that an edit can say whose paper is out of date.
 */
export function recordTicketPrint(
  { db, session }: Request,
  input: Untrusted<StationInput>,
): { ok: true; order: ServiceOrderDetail } {
  const station = normalizePreparationStation(input.station)
  return tx(db, () => {
    const order = serviceOrderDetail(db, input.orderId)
    // Unlike a station's step, this takes in cancelled lines too and replaces an earlier print
    // time, so the latest print counts.
    const { changes } = run(
      db,
      'UPDATE service_order_items SET ticket_printed_at = ? WHERE order_id = ? AND preparation_station = ?',
      sqlTime(),
      order.id,
      station,
    )
    if (changes === 0) throw new Error(noSuchStation)
    auditOrder(db, session.userId, 'SERVICE_ORDER_TICKET_PRINTED', order, { station })
    return { ok: true, order: serviceOrderDetail(db, order.id) }
  })
}
