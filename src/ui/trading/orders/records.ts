/*
 * Derives the record types of the order panels from the answers of the customerOrders operations,
 * so a changed answer reaches the panels as a type error.
 */
import type { Answer } from '../../bridge.ts'

export type ListedOrder = Answer<'customerOrders', 'list'>[number]
export type ShownOrder = Answer<'customerOrders', 'get'>
/** Another device's order, which can only be read here. */
export type PeerOrder = Extract<ShownOrder, { readonly readOnlyProjection: true }>
/**
 * What remains of the union without the peer's orders, so the two can't overlap.
 */
export type OwnOrder = Exclude<ShownOrder, PeerOrder>

export type OrderSources = Answer<'customerOrders', 'sources'>
export type OrderLinks = Answer<'customerOrders', 'links'>
export type OrderSourcing = Answer<'customerOrders', 'sourcing'>
export type OrderReturns = Answer<'customerOrders', 'returns'>
export type OrderBilling = Answer<'customerOrders', 'billing'>
export type OrderInvoice = OrderBilling['invoices'][number]

/**
 * Narrows both ways: where it returns false, TypeScript treats the order as an own one.
 */
export const isPeers = (order: ShownOrder): order is PeerOrder => order.readOnlyProjection === true
