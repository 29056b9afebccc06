/*
 * Turns arriving sale events into rows of the local business tables. A sale comes first and binds
 * its own global id and those of its lines to local ids. Debts, payments, collections, returns and
 * voids then look the sale up through that mapping, and throw MISSING_SALE while it isn't there.
 * Sales, payments, collections and returns stop at once when their own id is already mapped, so a
 * repeat writes nothing. Collections and returns end by refreshing the sale's credit settlement.
 */
import { type Db, get, insert, run, update, value } from '../../db/sql.ts'
import { asNumber, asText, recordsOf } from '../../gateway/input.ts'
import type { collectionPosted, salePaymentPosted, saleVoided } from '../../journal/changes.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import type { DebtPayload, ReturnedLine, ReturnPayload, SalePayload, SoldLine } from '../../journal/saleEvents.ts'
import { refreshCreditSettlement } from '../../sales/balance.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { actorLocal, awaited, ensureMappedLocal, hasArrived, insertArrived, linkUnlessMapped } from './mapping.ts'
import { productSold } from './masterData.ts'
import { arrivingNumber } from './numbers.ts'
import { eventTime, paymentMethodOf, sent, sentFields } from './payload.ts'

/* None of these moves stock or touches a till: the stock comes with its own movements, and the cash lies elsewhere. */

export function applySale(db: Db, event: SyncEventEnvelope<SalePayload>): void {
  // A repeat must stop here, since the lines below would otherwise be inserted a second time.
  if (hasArrived(db, event)) return
  const { payload: sale, entity_id: globalId, device_id: deviceId } = event
  // Only a missing field passes to the next one, and a net of 0 that was sent stays 0. A sale with
  // total 500 and neither tax_net_total nor subtotal gets 500 as its net, in both subtotal and
  // tax_net_total.
  const net = asNumber(sale.tax_net_total ?? sale.subtotal ?? sale.total ?? 0)
  const saleId = insertArrived(db, event, 'sales', {
    sale_number: arrivingNumber(db, 'sales', { number: sale.sale_number, globalId, deviceId }),
    salesperson_id: actorLocal(db, event.actor_id),
    subtotal: net,
    total: asNumber(sale.total || 0),
    ...paymentMethodOf(sale.payment_method, sale.payment_method_label),
    settlement_status: asText(sale.settlement_status || 'paid'),
    ...sentFields(sale, 'credit_customer_name', 'receipt_customer_name', 'credit_customer_phone', 'credit_due_date'),
    standard_total: asNumber(sale.standard_total ?? sale.total ?? 0),
    price_variance_total: asNumber(sale.price_variance_total || 0),
    tax_name_snapshot: sent(sale.tax_name),
    tax_rate_bps_snapshot: asNumber(sale.tax_rate_bps || 0),
    tax_price_mode_snapshot: asText(sale.tax_price_mode || 'inclusive'),
    tax_net_total: net,
    tax_amount: asNumber(sale.tax_amount || 0),
    tax_gross_total: asNumber(sale.tax_gross_total ?? sale.total ?? 0),
    status: asText(sale.status || 'completed'),
    // A quotation whose sale a restore had lost must not be sold again.
    source_quote_entity_id: sent(sale.source_quote_id),
    source_quote_revision: sent(sale.source_quote_revision),
    created_at: eventTime(event),
  })
  // The lines need the sale's local id, so they follow its row. productSold may write a product on
  // the way, or throw MISSING_PRODUCT.
  for (const line of recordsOf(sale.lines)) insertSaleLine(db, saleId, productSold(db, event, line), line)
  // A void restores what the sale's movements took.
  run(db, 'UPDATE inventory_movements SET sale_id = ?, awaited_sale = NULL WHERE awaited_sale = ?', saleId, globalId)
}

/**
 * A line has two measures: quantity and display_quantity hold what was shown to the buyer,
 * base_quantity what it makes in the base unit. Sent with quantity 24, display_quantity 2 and no
 * base_quantity, it is stored as 2, 2 and 24.
 */
function insertSaleLine(db: Db, saleId: number, productId: number, line: Arrived<SoldLine>): void {
  const unit = asText(line.display_unit_snapshot || line.unit || 'pcs')
  const quantity = asNumber(line.display_quantity ?? line.quantity)
  // Priced by the sent quantity, not by the displayed one. It stands in for line_total where that
  // is missing or zero, and for the net and gross totals only where both their own field and
  // line_total are missing.
  const worth = lineTotal(asNumber(line.unit_price), asNumber(line.quantity))
  // A sale_item_id is bound to the new row here, and applyReturn later finds the line by it.
  // Without one no mapping is made in this step.
  insert(db, 'sale_items', {
    id: line.sale_item_id ? ensureMappedLocal(db, 'sale_item', asText(line.sale_item_id), 'sale_items') : null,
    sale_id: saleId,
    product_id: productId,
    product_name: asText(line.product_name || 'Product'),
    unit_snapshot: unit,
    quantity,
    unit_price: asNumber(line.unit_price),
    unit_cost: asNumber(line.unit_cost || 0),
    standard_unit_price: asNumber(line.standard_unit_price ?? line.unit_price),
    price_variance: asNumber(line.price_variance || 0),
    price_override_reason: sent(line.price_override_reason),
    price_approved_by: line.price_approved_by ? actorLocal(db, line.price_approved_by) : null,
    line_total: asNumber(line.line_total || worth),
    tax_net_total: asNumber(line.tax_net_total ?? line.line_total ?? worth),
    tax_amount: asNumber(line.tax_amount || 0),
    tax_gross_total: asNumber(line.tax_gross_total ?? line.line_total ?? worth),
    display_unit_snapshot: unit,
    base_unit_snapshot: asText(line.base_unit_snapshot || line.unit || 'pcs'),
    conversion_factor_snapshot: asNumber(line.conversion_factor_snapshot || 1),
    display_quantity: quantity,
    base_quantity: asNumber(line.base_quantity ?? line.quantity),
  })
}

/** A credit sale is its own debt: the event only brings the id by which others call that. */
export function applyReceivable(db: Db, event: SyncEventEnvelope<DebtPayload>): void {
  // The sale's local id gets a second mapping, of type receivable. A repeat needs no check,
  // because linkUnlessMapped ignores conflicts.
  linkUnlessMapped(db, 'receivable', awaited(db, 'sale', event.payload.sale_id), event.entity_id)
}

/**
 * Unlike a collection, a payment doesn't refresh the sale's settlement.
 */
export function applySalePayment(db: Db, event: SyncEventEnvelope<typeof salePaymentPosted.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  // The row is built before insertArrived runs, so a missing sale throws before the payment's id
  // is mapped. A mapping left behind would make hasArrived skip the event on its next try.
  insertArrived(db, event, 'sale_payments', {
    sale_id: awaited(db, 'sale', payload.sale_id),
    ...paymentMethodOf(payload.payment_method, payload.payment_method_label),
    amount: asNumber(payload.amount),
    reference: sent(payload.reference),
    received_by: actorLocal(db, event.actor_id),
    source_key: `sync:${event.event_id}`,
    created_at: eventTime(event),
  })
}

/** Also one beyond what is owed is kept: the money was taken, and the owner is shown the excess. */
export function applyCollection(db: Db, event: SyncEventEnvelope<typeof collectionPosted.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  // Looked up ahead of the insert because settle needs the same id afterwards.
  const saleId = awaited(db, 'sale', payload.sale_id)
  insertArrived(db, event, 'customer_credit_payments', {
    sale_id: saleId,
    amount: asNumber(payload.amount || 0),
    ...paymentMethodOf(payload.payment_method, payload.payment_method_label),
    received_by: actorLocal(db, event.actor_id),
    ...sentFields(payload, 'reference', 'note'),
    created_at: eventTime(event),
  })
  // Comes after the insert, so that the refresh finds the new collection in its table.
  settle(db, saleId)
}

/** A voided sale keeps the settlement that it had. */
function settle(db: Db, saleId: number): void {
  // The test is for completed, so a sale in any other status is passed over too, not just a voided
  // one.
  if (value(db, 'SELECT status FROM sales WHERE id = ?', saleId) === 'completed') refreshCreditSettlement(db, saleId)
}

/**
 * All references are resolved first, then the return is written, then its lines, and the
 * settlement comes last.
 */
export function applyReturn(db: Db, event: SyncEventEnvelope<ReturnPayload>): void {
  if (hasArrived(db, event)) return
  const { payload, entity_id: globalId, device_id: deviceId } = event
  const saleId = awaited(db, 'sale', payload.sale_id)
  // Every line is matched to its sale line before anything of the return is written. If one of
  // three is unknown, MISSING_SALE_ITEM is thrown and there is no return with two lines.
  const lines = recordsOf(payload.lines).map((line: Arrived<ReturnedLine>) => ({
    line,
    saleItemId: awaited(db, 'sale_item', line.sale_item_id),
  }))
  // Also stands as the approver where the event names none.
  const creator = actorLocal(db, event.actor_id)
  // Missing net and gross refunds take the total: a total_refund of 80 without tax fields is
  // stored as 80 net, 80 gross and 0 tax.
  const returnId = insertArrived(db, event, 'sale_returns', {
    sale_id: saleId,
    return_number: arrivingNumber(db, 'sale_returns', { number: payload.return_number, globalId, deviceId }),
    created_by: creator,
    approved_by: payload.approved_by ? actorLocal(db, payload.approved_by) : creator,
    refund_method: asText(payload.refund_method || 'other'),
    refund_method_label: sent(payload.refund_method_label ?? 'Other'),
    total_refund: asNumber(payload.total_refund || 0),
    tax_net_refund: asNumber(payload.tax_net_refund ?? payload.total_refund ?? 0),
    tax_refund: asNumber(payload.tax_refund || 0),
    tax_gross_refund: asNumber(payload.tax_gross_refund ?? payload.total_refund ?? 0),
    cash_refund_amount: asNumber(payload.cash_refund_amount || 0),
    credit_adjustment_amount: asNumber(payload.credit_adjustment_amount || 0),
    reason: asText(payload.reason || 'Synchronized return'),
    created_at: eventTime(event),
  })
  // Each line carries the return's local id, so the return must exist by now. A line that doesn't
  // tell its condition counts as no_restock.
  for (const { line, saleItemId } of lines)
    insert(db, 'sale_return_items', {
      return_id: returnId,
      sale_item_id: saleItemId,
      quantity: asNumber(line.quantity),
      refund_unit_price: asNumber(line.refund_unit_price || 0),
      line_total: asNumber(line.line_total || 0),
      tax_net_total: asNumber(line.tax_net_total ?? line.line_total ?? 0),
      tax_amount: asNumber(line.tax_amount || 0),
      tax_gross_total: asNumber(line.tax_gross_total ?? line.line_total ?? 0),
      condition_type: asText(line.condition_type || 'no_restock'),
    })
  settle(db, saleId)
}

/**
 * The event carries the global id of the sale itself, not one of its own, so hasArrived can't tell
 * a repeat here.
 */
export function applyVoid(db: Db, event: SyncEventEnvelope<typeof saleVoided.payload>): void {
  const saleId = awaited(db, 'sale', event.entity_id)
  // The row in sale_voids marks a void as done, and the first one keeps its reason, user and time.
  if (!get(db, 'SELECT 1 FROM sale_voids WHERE sale_id = ?', saleId))
    insert(db, 'sale_voids', {
      sale_id: saleId,
      reason: asText(event.payload.reason || 'Synchronized void'),
      voided_by: actorLocal(db, event.actor_id),
      created_at: eventTime(event),
    })
  // Runs for a repeat as well, where it changes nothing. From here on settle leaves the sale
  // alone.
  update(db, 'sales', saleId, { status: 'voided' })
}
