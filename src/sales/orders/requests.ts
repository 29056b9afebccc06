/*
 * Ties each order operation to its handler and to one shared access rule.
 */
import { menuMode } from '../../business/settings/guards.ts'
import { type Access, onValue, operation } from '../../gateway/operation.ts'
import { serviceOrderDetail } from './detail.ts'
import { cancelOrder, createOrder, updateOrder } from './editing.ts'
import { markServed, recordTicketPrint, updateStationStatus } from './stations.ts'

/** Whoever sent an order, every cashier may work on it. */
export const cashiers: Access = { roles: ['owner', 'salesperson'], checks: [menuMode] }

/**
 * Reading, station steps, tickets and cancelling all stand behind cashiers, so a change to that
 * rule reaches every one of them. get takes the bare order id, where the others take an input
 * object.
 */
export const orders = {
  get: onValue<number>()(cashiers, ({ db }, orderId) => serviceOrderDetail(db, orderId)),
  create: operation(cashiers, createOrder),
  update: operation(cashiers, updateOrder),
  updateStationStatus: operation(cashiers, updateStationStatus),
  markServed: operation(cashiers, markServed),
  recordTicketPrint: operation(cashiers, recordTicketPrint),
  cancel: operation(cashiers, cancelOrder),
}
