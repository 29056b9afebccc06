/** An order's fulfilment as one person may see it, with what they could link to it next. */
import { hasTenderCapability } from '../../business/tenderPolicy.ts'
import type { AtOrder } from '../commands.ts'
import { type EligibleSale, eligibleCustomerOrderSalesV24 } from './postedSales.ts'
import { type Fulfilment, fulfilmentOf, type TenderInvoiceRow } from './progress.ts'
import { type AvailableDelivery, availableDeliveries, availableInvoices, followsTender } from './tenderLinks.ts'

/**
 * Takes the full fulfilment of an order and blanks the lists that the actor may not see. Sales are
 * for the owner, invoices need the financial capability, and tender deliveries on offer need the
 * source capability.
 */
interface CustomerOrderLinks extends Fulfilment {
  readonly orderId: number
  readonly localOnly: true
  readonly availableSales: readonly EligibleSale[]
  readonly availableDeliveries: readonly AvailableDelivery[]
  readonly availableInvoices: readonly TenderInvoiceRow[]
}

export function readCustomerOrderLinksV24(at: AtOrder): CustomerOrderLinks {
  const { db, order, actor } = at
  const done = fulfilmentOf(db, order)
  const isOwner = actor.role === 'owner'
  const seesMoney = hasTenderCapability(db, actor.role, 'financial')
  const sources = hasTenderCapability(db, actor.role, 'source')
  // The spread must stay ahead of postedSales and invoices, since later members replace earlier
  // ones; moved down, it would bring the hidden lists back. An empty list may thus mean hidden or
  // none, while hasCommercialInvoices stays visible to everyone.
  return {
    orderId: order.id,
    localOnly: true,
    ...done,
    postedSales: isOwner ? done.postedSales : [],
    availableSales: isOwner ? eligibleCustomerOrderSalesV24(at, done) : [],
    invoices: seesMoney ? done.invoices : [],
    availableDeliveries: sources && followsTender(order) ? availableDeliveries(db, order) : [],
    availableInvoices: seesMoney && followsTender(order) ? availableInvoices(db, order) : [],
  }
}
