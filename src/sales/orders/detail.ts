/*
 * Reads a service order with its lines, and holds what other steps on an order share, such as its
 * audit entry. `serviceOrderDetail` finds the order first, then loads its lines in one query and
 * parts the active from the cancelled. `orderColumns` and `orderTables` belong together, since the
 * columns rely on the aliases `o`, `u` and `s` that the tables define.
 */
import { localDateIso, readSqlTime } from '../../db/clock.ts'
import { all, type Db, get } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { idOf } from '../../gateway/input.ts'
import type { AuditAction } from '../../shared/auditActions.ts'
import type { PreparationStatus, ServiceOrderStatus } from '../../shared/orderStatus.ts'

/** Name, unit, station and standard price stay as they were when the line was first sent. It is never deleted. */
export interface ServiceOrderLine {
  readonly id: number
  readonly productId: number
  readonly productName: string
  readonly unit: string
  readonly quantity: number
  readonly standardUnitPrice: number
  /**
   * Bears the same name as in `CartLine`, as do `productId`, `quantity` and `priceOverrideReason`:
   * checkout passes the whole line on as what was asked, so a renamed price would no longer reach
   * the sale.
   */
  readonly actualUnitPrice: number
  readonly priceOverrideReason: string | null
  readonly preparationStation: string
  readonly note: string | null
  readonly status: PreparationStatus | 'cancelled'
  readonly sentAt: string
  readonly preparingAt: string | null
  readonly readyAt: string | null
  readonly servedAt: string | null
  readonly ticketPrintedAt: string | null
  readonly cancelReason: string | null
  readonly cancelledAt: string | null
  readonly updatedAt: string
  readonly cancelledBy: string | null
}

/** What a customer has ordered and not yet paid. It moves no stock and reserves none: its sale does that. */
export interface ServiceOrder {
  readonly id: number
  readonly orderNumber: string
  readonly status: ServiceOrderStatus
  readonly note: string | null
  /**
   * Null until checkout. Once set, it bars a second checkout, whatever the status says.
   */
  readonly saleId: number | null
  readonly saleNumber: string | null
  readonly cancelReason: string | null
  readonly revision: number
  readonly updatedAt: string
  readonly createdAt: string
  readonly sentAt: string
  readonly readyAt: string | null
  readonly servedAt: string | null
  readonly checkedOutAt: string | null
  readonly cancelledAt: string | null
  readonly createdBy: string
}

export interface ServiceOrderDetail extends ServiceOrder {
  /** The active lines, station by station. */
  readonly items: readonly ServiceOrderLine[]
  readonly cancelledItems: readonly ServiceOrderLine[]
}

export const orderColumns = `o.id, o.order_number AS orderNumber, o.status, o.note, o.sale_id AS saleId,
  s.sale_number AS saleNumber, o.cancel_reason AS cancelReason, o.revision, o.updated_at AS updatedAt,
  o.created_at AS createdAt, o.sent_at AS sentAt, o.ready_at AS readyAt, o.served_at AS servedAt,
  o.checked_out_at AS checkedOutAt, o.cancelled_at AS cancelledAt, u.full_name AS createdBy`

/**
 * An unpaid order has no sale, so an inner join to `sales` would hide every open order.
 */
export const orderTables = 'service_orders o JOIN users u ON u.id = o.created_by LEFT JOIN sales s ON s.id = o.sale_id'

/**
 * Answers orders of any status, cancelled and paid ones too; the caller decides which it accepts.
 */
export function serviceOrderDetail(db: Db, orderId: unknown): ServiceOrderDetail {
  const order = get<ServiceOrder>(db, `SELECT ${orderColumns} FROM ${orderTables} WHERE o.id = ?`, idOf(orderId))
  if (!order) throw new Error('Commande not found')
  const lines = all<ServiceOrderLine>(
    db,
    `SELECT i.id, i.product_id AS productId, i.product_name AS productName, i.unit_snapshot AS unit, i.quantity,
       i.standard_unit_price AS standardUnitPrice, i.actual_unit_price AS actualUnitPrice,
       i.price_override_reason AS priceOverrideReason, i.preparation_station AS preparationStation, i.note, i.status,
       i.sent_at AS sentAt, i.preparing_at AS preparingAt, i.ready_at AS readyAt, i.served_at AS servedAt,
       i.ticket_printed_at AS ticketPrintedAt, i.cancel_reason AS cancelReason, i.cancelled_at AS cancelledAt,
       i.updated_at AS updatedAt, u.full_name AS cancelledBy
     FROM service_order_items i LEFT JOIN users u ON u.id = i.cancelled_by
     WHERE i.order_id = ? ORDER BY i.preparation_station, i.id`,
    order.id,
  )
  return {
    ...order,
    items: lines.filter(({ status }) => status !== 'cancelled'),
    cancelledItems: lines.filter(({ status }) => status === 'cancelled').sort(inOrderOfSending),
  }
}

/** The prepared food of an order belongs to the day on which it was sent, however late it is changed or paid. */
export function isSentToday({ sentAt }: ServiceOrder): boolean {
  // Compares calendar days, not hours passed: an order sent at 23:50 is no longer of today at
  // 00:10.
  return localDateIso(readSqlTime(sentAt)) === localDateIso()
}

export function inOrderOfSending(one: ServiceOrderLine, other: ServiceOrderLine): number {
  return one.id - other.id
}

/** Every entry about an order begins with its number. */
export function auditOrder(
  db: Db,
  user: number,
  action: AuditAction,
  { id, orderNumber }: Pick<ServiceOrder, 'id' | 'orderNumber'>,
  details?: object,
): void {
  // Missing details add nothing. An `orderNumber` among them would replace the order's own, as
  // they are spread last.
  audit(db, { user, action, type: 'service_order', id, details: { orderNumber, ...details } })
}
