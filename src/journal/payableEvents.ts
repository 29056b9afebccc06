import { actorId, ensureEntityGlobalIdV24, joinGlobalId, mapId } from '../db/globalIds.ts'
import { all, type Db, get } from '../db/sql.ts'
import { capturedPayload } from './capture.ts'
import { onCredit, payableCreated, payablePaymentPosted } from './changes.ts'
import { entityOf, type SyncEventType } from './events.ts'
import { hasOutboxEvent, insertOutbox } from './outbox.ts'
import { type SyncedMoneyPayload, syncedMoneyPayloadV5 } from './valuations.ts'

/*
 * What other devices learn of a delivery's money. Triggers tell of a debt and of its payments; the same events are
 * queued here for rows that no trigger saw. Every function may be called again, and queues nothing twice.
 */

/** Who wrote a row, and when. */
interface Written {
  readonly userId: number
  readonly at: string
}

function receiptOf(db: Db, id: number, userId: number | null | undefined) {
  const receipt = get<Written & { number: string | null; supplierId: number | null; isCredit: number }>(
    db,
    `SELECT receipt_number AS number, supplier_id AS supplierId, ${onCredit} AS isCredit,
       COALESCE(?, received_by) AS userId, created_at AS at
     FROM stock_receipts AS NEW WHERE id = ?`,
    userId,
    id,
  )
  if (!receipt) throw new Error('Supplier receipt missing')
  return receipt
}

function paymentOf(db: Db, id: number, userId: number | null | undefined) {
  const payment = get<Written & { receiptId: number; amount: number }>(
    db,
    `SELECT receipt_id AS receiptId, amount, COALESCE(?, paid_by) AS userId, created_at AS at
     FROM supplier_credit_payments WHERE id = ?`,
    userId,
    id,
  )
  if (!payment) throw new Error('Supplier payable payment missing')
  return payment
}

/** Queues a fact unless it was told before, and answers the global id of what it tells of. */
function tellOnce(
  db: Db,
  eventType: SyncEventType,
  localId: number,
  written: Written,
  payload: (entityId: string) => Record<string, unknown>,
): string {
  const entityId = ensureEntityGlobalIdV24(db, entityOf(eventType), localId)
  if (!hasOutboxEvent(db, entityId, eventType))
    insertOutbox(db, {
      entityId,
      eventType,
      operation: 'POST',
      entityVersion: 1,
      actorId: actorId(db, written.userId),
      occurredAt: written.at,
      payload: payload(entityId),
    })
  return entityId
}

/** Answers the debt's global id, or nothing for a delivery that was paid at the door. */
export function ensurePayableCreatedV24(db: Db, receiptId: number, userId?: number | null): string | undefined {
  const receipt = receiptOf(db, receiptId, userId)
  if (!receipt.isCredit) return undefined
  ensureEntityGlobalIdV24(db, 'stock_receipt', receiptId)
  return tellOnce(db, 'payable.created', receiptId, receipt, () => capturedPayload(db, payableCreated, receiptId))
}

export function ensurePayablePaymentPostedV24(db: Db, paymentId: number, userId?: number | null): string {
  const payment = paymentOf(db, paymentId, userId)
  if (!ensurePayableCreatedV24(db, payment.receiptId, payment.userId))
    throw new Error('Supplier payment references a non-credit receipt')
  return tellOnce(db, 'payable.payment_posted', paymentId, payment, () =>
    capturedPayload(db, payablePaymentPosted, paymentId),
  )
}

export type PayablePaymentValuation = ReturnType<typeof paymentValuation>

const paymentValuation = (db: Db, id: string, payment: ReturnType<typeof paymentOf>, money: SyncedMoneyPayload) => ({
  payable_id: mapId(db, 'payable', payment.receiptId),
  receipt_id: mapId(db, 'stock_receipt', payment.receiptId),
  payment_id: id,
  payable_reduction_base_minor: payment.amount,
  money_snapshot: money,
})

/** Tells of the payment itself first, where that is still due. Answers nothing for one whose money was not frozen. */
export function ensurePayablePaymentValuationSyncedV24(
  db: Db,
  paymentId: number,
  userId?: number | null,
): string | undefined {
  const payment = paymentOf(db, paymentId, userId)
  const money = syncedMoneyPayloadV5(db, 'supplier_credit_payment', paymentId, 'payment')
  if (!money) return undefined
  ensurePayablePaymentPostedV24(db, paymentId, payment.userId)
  return tellOnce(db, 'payable.payment_valued', paymentId, payment, (id) => paymentValuation(db, id, payment, money))
}

const landedCost = [
  'purchase_base_amount_minor',
  'acquisition_cost_allocated_minor',
  'landed_base_amount_minor',
  'landed_unit_cost_base',
  'base_currency',
] as const
const acquisitionCost = ['cost_type', 'amount_minor', 'base_currency', 'note'] as const

function valuedLines(db: Db, receiptId: number) {
  return all<{ id: number; productId: string }>(
    db,
    `SELECT i.id, product.global_id AS productId FROM stock_receipt_items i ${joinGlobalId('product', 'i.product_id')}
     WHERE i.receipt_id = ? ORDER BY i.id`,
    receiptId,
  ).map(({ id, productId }) => {
    const money = syncedMoneyPayloadV5(db, 'stock_receipt_item', id, 'supplier_line')
    if (!money) throw new Error('Purchase line money snapshot missing')
    const landed = get<Record<(typeof landedCost)[number], unknown>>(
      db,
      `SELECT ${landedCost.join(', ')} FROM stock_receipt_landed_costs WHERE receipt_item_id = ?`,
      id,
    )
    if (!landed) throw new Error('Purchase landed-cost snapshot missing')
    return {
      receipt_item_id: ensureEntityGlobalIdV24(db, 'stock_receipt_item', id),
      product_id: productId,
      money_snapshot: money,
      landed_cost: landed,
    }
  })
}

export type PurchaseValuation = ReturnType<typeof purchaseValuation>

const purchaseValuation = (
  db: Db,
  receiptId: number,
  receipt: ReturnType<typeof receiptOf>,
  money: SyncedMoneyPayload,
) => ({
  receipt_id: mapId(db, 'stock_receipt', receiptId),
  receipt_number: receipt.number,
  supplier_id: mapId(db, 'supplier', receipt.supplierId) ?? null,
  money_snapshot: money,
  acquisition_costs: all<Record<(typeof acquisitionCost)[number], unknown>>(
    db,
    `SELECT ${acquisitionCost.join(', ')} FROM purchase_acquisition_costs WHERE receipt_id = ? ORDER BY id`,
    receiptId,
  ),
  lines: valuedLines(db, receiptId),
})

/**
 * Other devices know a delivery and its lines from their stock movements: call it after those. Answers the delivery's
 * global id, or nothing for one from before its money was frozen.
 */
export function ensurePurchaseValuationSyncedV24(
  db: Db,
  receiptId: number,
  userId?: number | null,
): string | undefined {
  const receipt = receiptOf(db, receiptId, userId)
  const money = syncedMoneyPayloadV5(db, 'stock_receipt', receiptId, 'supplier_total')
  if (!money) return undefined
  return tellOnce(db, 'purchase.valued', receiptId, receipt, () => purchaseValuation(db, receiptId, receipt, money))
}
