import { sqlTime } from '../../db/clock.ts'
import { type Db, update } from '../../db/sql.ts'
import type { AskedLine } from '../lines.ts'
import { auditOrder, type ServiceOrder, type ServiceOrderDetail, serviceOrderDetail } from './detail.ts'

/** Any open order can be paid, served or not. */
export function orderToCheckOut(db: Db, orderId: unknown): ServiceOrderDetail {
  const order = serviceOrderDetail(db, orderId)
  if (order.status === 'cancelled') throw new Error('This Commande was cancelled')
  if (order.status === 'checked_out' || order.saleId !== null)
    throw new Error('This Commande has already been checked out')
  return order
}

/** The cart of the order's sale. Its changed prices are judged once more, for whoever sells now. */
export function orderedLines(order: ServiceOrderDetail): AskedLine[] {
  return order.items.map((line) => ({
    asked: line,
    frozen: {
      name: line.productName,
      unit: line.unit,
      standardPrice: line.standardUnitPrice,
      unitChanged: 'selling unit changed after this Commande was sent; cancel it and create a new Commande',
    },
  }))
}

/** Inside the sale's transaction. The lines keep their statuses. */
export function markCheckedOut(
  db: Db,
  order: ServiceOrder,
  sale: { readonly id: number; readonly number: string; readonly userId: number },
): void {
  update(db, 'service_orders', order.id, { sale_id: sale.id, status: 'checked_out', checked_out_at: sqlTime() })
  auditOrder(db, sale.userId, 'SERVICE_ORDER_CHECKED_OUT', order, { saleId: sale.id, saleNumber: sale.number })
}
