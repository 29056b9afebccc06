/*
 * Builds supplier deliveries, their lines, cost changes and payments out of arriving events that
 * may come in either order. Global ids are looked up first, so a second event about one delivery
 * finds the row of the first instead of making another. A movement fills in or overwrites the
 * head, while a debt that finds its delivery present only adds its own id to it. Payments reach
 * the row through either id, and the settlement is refreshed after each one is stored.
 */
import { type Db, get, insert, update } from '../../db/sql.ts'
import { asNumber, asText, isAbsent } from '../../gateway/input.ts'
import type { movementPosted, payableCreated, payablePaymentPosted } from '../../journal/changes.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { freeNumber } from '../../journal/numbers.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { refreshSupplierSettlement } from '../../suppliers/payables.ts'
import {
  actorLocal,
  addMapping,
  ensureMappedLocal,
  hasArrived,
  insertArrived,
  linkUnlessMapped,
  named,
} from './mapping.ts'
import { referredTo } from './masterData.ts'
import { arrivingNumber } from './numbers.ts'
import { eventTime, optionalNumber, paymentMethodOf, type Row, sent, sentFields } from './payload.ts'

/*
 * A delivery has no event of its own. Its debt and each of its movements carry its head, whichever comes first makes
 * the row, and every movement adds its line.
 */

type Movement = SyncEventEnvelope<typeof movementPosted.payload>

/** The local rows that a movement names. */
interface Parties {
  readonly productId: number
  /**
   * Null leaves a new head without a supplier, but in a merge it keeps the one already stored.
   */
  readonly supplierId: number | null
  readonly userId: number
}

/** Makes or completes the delivery that a RECEIVE movement belongs to. */
export function completeDelivery(db: Db, event: Movement, parties: Parties): void {
  const { payload } = event
  const known = named(db, 'stock_receipt', payload.receipt_id)
  if (known !== undefined) mergeHead(db, known, event, parties)
  const receiptId = known ?? insertHead(db, event, parties)
  const lineId = payload.receipt_item_id
  // The line's global id guards against doubles: a second movement naming the same line still
  // merges the head but adds no line. The check has to come before ensureMappedLocal, which gives
  // the line its local id. A movement without a line id touches the head only.
  if (typeof lineId === 'string' && lineId && named(db, 'stock_receipt_item', lineId) === undefined)
    insertLine(
      db,
      ensureMappedLocal(db, 'stock_receipt_item', lineId, 'stock_receipt_items'),
      receiptId,
      event,
      parties,
    )
}

/** No value where the movement says nothing. */
function headOf({ payload }: Movement, { supplierId }: Parties): Row {
  // Used for new and known heads alike. In a merge, a null here means that the stored value stays.
  return {
    supplier_id: supplierId,
    supplier_name_snapshot: sent(payload.supplier_name),
    supplier_reference: sent(payload.supplier_reference),
    payment_method: sent(payload.receipt_payment_method),
    payment_method_label: sent(payload.receipt_payment_method_label),
    credit_due_date: sent(payload.receipt_due_date),
    credit_note: sent(payload.receipt_credit_note),
    notes: sent(payload.receipt_notes ?? payload.note),
  }
}

function insertHead(db: Db, event: Movement, parties: Parties): number {
  const { payload, device_id: deviceId } = event
  const globalId = asText(payload.receipt_id)
  // An empty receipt number falls through to the reference as well, not just a missing one.
  const number = payload.receipt_number || payload.reference
  return insert(db, 'stock_receipts', {
    id: ensureMappedLocal(db, 'stock_receipt', globalId, 'stock_receipts'),
    receipt_number: arrivingNumber(db, 'stock_receipts', { number, globalId, deviceId }),
    ...headOf(event, parties),
    total_purchase_value: asNumber(payload.receipt_total || 0),
    payment_status: payload.receipt_payment_status === 'credit' ? 'credit' : 'paid',
    credit_opened: asNumber(payload.receipt_credit_opened || 0) !== 0,
    received_by: parties.userId,
    created_at: eventTime(event),
  })
}

function mergeHead(db: Db, id: number, event: Movement, parties: Parties): void {
  const { payload } = event
  // The sum is null, not 0, when no payment exists. That keeps a credit delivery with a total of 0
  // and no payments from counting as paid below.
  const stored = get<{ number: string | null; total: number; paid: number | null }>(
    db,
    `SELECT receipt_number AS number, total_purchase_value AS total,
       (SELECT SUM(amount) FROM supplier_credit_payments WHERE receipt_id = r.id) AS paid
     FROM stock_receipts r WHERE id = ?`,
    id,
  )
  if (!stored) throw new Error('MISSING_STOCK_RECEIPT')
  const { receipt_payment_status: status, receipt_credit_opened: opened } = payload
  const number = payload.receipt_number ?? payload.reference
  // A missing total keeps the stored one, and the payments are measured against the result. With a
  // total of 500 and payments of 200 and 300, a movement that says credit still leaves the
  // delivery paid; with only the 200 it stays on credit.
  const total = optionalNumber(payload.receipt_total) ?? stored.total
  // The movement tells how the debt stood on the day of delivery; it may have been paid since.
  const isPaid = status === 'paid' || (stored.paid !== null && stored.paid >= total)
  const told: Row = {
    ...headOf(event, parties),
    // A number that stands may bear an ending, and may be on paper by now.
    receipt_number: stored.number ?? sentNumber(db, number, event),
    total_purchase_value: total,
    payment_status: isPaid ? 'paid' : status === 'credit' ? status : null,
    credit_opened: isAbsent(opened) ? null : asNumber(opened) !== 0,
  }
  // Only nulls are dropped. A total of 0 or a false credit_opened was really sent, and overwrites
  // what is stored.
  update(db, 'stock_receipts', id, Object.fromEntries(Object.entries(told).filter(([, field]) => field !== null)))
}

/**
 * Null leaves the delivery without a number, which a later movement can still supply through
 * mergeHead.
 */
const sentNumber = (db: Db, number: unknown, event: SyncEventEnvelope) =>
  isAbsent(number) ? null : freeNumber(db, 'stock_receipts', asText(number), event.device_id)

function insertLine(db: Db, id: number, receiptId: number, event: Movement, parties: Parties): void {
  const { payload } = event
  // Counted in the unit of the delivery, with the stock change as fallback. A display_quantity of
  // 2 with a quantity_delta of 24 stores a quantity of 2 and, if no base_quantity was sent, a base
  // quantity of 24.
  const quantity = asNumber(payload.display_quantity ?? payload.quantity_delta)
  const unitCost = asNumber(payload.purchase_unit_cost ?? payload.unit_cost ?? 0)
  // The new cost never falls back to purchase_unit_cost, which may be for another unit than
  // unit_cost. Sent as 120 and 10 without a new_cost, they give a line cost of 120 and a new cost
  // of 10.
  const costs = {
    product_id: parties.productId,
    old_cost: asNumber(payload.old_cost ?? 0),
    new_cost: asNumber(payload.new_cost ?? payload.unit_cost ?? 0),
  }
  insert(db, 'stock_receipt_items', {
    id,
    receipt_id: receiptId,
    ...costs,
    item_type_snapshot: asText(payload.item_type_snapshot || 'retail'),
    quantity,
    unit_cost: unitCost,
    line_total: asNumber(payload.line_total ?? lineTotal(unitCost, quantity)),
    ...sentFields(payload, 'display_unit_snapshot', 'base_unit_snapshot'),
    conversion_factor_snapshot: optionalNumber(payload.conversion_factor_snapshot),
    display_quantity: quantity,
    base_quantity: asNumber(payload.base_quantity ?? payload.quantity_delta),
  })
  // Compares the two costs that the movement carries, not the product's present cost. A missing
  // old cost counts as 0, so a new cost of 10 is recorded as a change from 0.
  if (costs.old_cost !== costs.new_cost)
    insert(db, 'cost_history', {
      ...costs,
      supplier_id: parties.supplierId,
      stock_receipt_id: receiptId,
      changed_by: parties.userId,
      created_at: eventTime(event),
    })
}

/** A debt is a delivery on credit, under a second global id. */
export function applyPayable(db: Db, event: SyncEventEnvelope<typeof payableCreated.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  const receiptGlobalId = typeof payload.receipt_id === 'string' ? payload.receipt_id : ''
  const known = named(db, 'stock_receipt', receiptGlobalId)
  // A delivery that its movements made has been given an id for its debt here. Payments name the delivery too.
  if (known !== undefined) {
    linkUnlessMapped(db, 'payable', known, event.entity_id)
    return
  }
  const id = ensureMappedLocal(db, 'payable', event.entity_id, 'stock_receipts')
  // Lets a later movement find this row by the receipt's id and complete it. Without this second
  // id, insertHead would make another delivery.
  if (receiptGlobalId) addMapping(db, 'stock_receipt', id, receiptGlobalId)
  // An unknown supplier doesn't stop the debt: the row keeps the name as sent, and a later
  // movement can fill in the supplier.
  const knowsSupplier = named(db, 'supplier', payload.supplier_id) !== undefined
  insert(db, 'stock_receipts', {
    id,
    receipt_number: sentNumber(db, payload.receipt_number, event),
    supplier_id: knowsSupplier ? referredTo(db, 'supplier', payload.supplier_id) : null,
    supplier_name_snapshot: sent(payload.supplier_name),
    supplier_reference: sent(payload.supplier_reference),
    total_purchase_value: asNumber(payload.amount || 0),
    payment_status: 'credit',
    credit_opened: 1,
    credit_due_date: sent(payload.due_date),
    credit_note: sent(payload.note),
    notes: sent(payload.note),
    received_by: actorLocal(db, event.actor_id),
    created_at: eventTime(event),
  })
}

export function applySupplierPayment(db: Db, event: SyncEventEnvelope<typeof payablePaymentPosted.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  const receiptId = named(db, 'payable', payload.payable_id) ?? named(db, 'stock_receipt', payload.receipt_id)
  // A payment whose debt and delivery are both unknown fails here, before anything is stored.
  if (receiptId === undefined) throw new Error('MISSING_PAYABLE')
  insertArrived(db, event, 'supplier_credit_payments', {
    receipt_id: receiptId,
    amount: asNumber(payload.amount || 0),
    ...paymentMethodOf(payload.payment_method, payload.payment_method_label),
    paid_by: actorLocal(db, event.actor_id),
    ...sentFields(payload, 'reference', 'note'),
    created_at: eventTime(event),
  })
  // Comes after the insert, so that the new payment is among the delivery's payments by then.
  refreshSupplierSettlement(db, receiptId)
}
