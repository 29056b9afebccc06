import { applyTransferEventV4 } from '../../connected/transfers/apply.ts'
import { type Db, get } from '../../db/sql.ts'
import { applyPurchasingAdvanceProjectionV12 } from '../../finance/advances/received.ts'
import { recordOf } from '../../gateway/input.ts'
import type { SyncEntityType, SyncEventEnvelope, SyncEventType } from '../../journal/events.ts'
import { identity } from '../../journal/outbox.ts'
import { applyCustomerOrderProjectionV11 } from '../../purchase_orders/peers/received.ts'
import { applyPayable, applySupplierPayment } from './deliveries.ts'
import { applyExpense, applyExpenseReversal } from './expenses.ts'
import { recordRemoteProvenance } from './history.ts'
import { applyMasterRecord } from './masterData.ts'
import { applyCollection, applyReceivable, applyReturn, applySale, applySalePayment, applyVoid } from './sales.ts'
import { applyQuotationSnapshot, applyShiftSummary, applyTaxProfileSnapshot, applyTenderSnapshot } from './snapshots.ts'
import { applyMovement, applyObservation } from './stock.ts'
import { applyUnitEventV3 } from './units.ts'
import {
  applyPayablePaymentValuationEventV5,
  applyPurchaseValuationEventV5,
  applySaleValuationEventV8,
} from './valuations.ts'

type Handler = (db: Db, event: SyncEventEnvelope) => void

const ANY = '*'

/** For the handlers that check whose books a copy belongs to. */
const inThisBranch =
  (apply: (db: Db, event: SyncEventEnvelope, scope: ReturnType<typeof identity>) => void): Handler =>
  (db, event) =>
    apply(db, event, identity(db))

/** Says only that a branch begins with nothing. */
function checkEmptyMarker(_db: Db, { payload }: SyncEventEnvelope): void {
  if (payload.empty !== true) throw new Error('INVALID_BOOTSTRAP_EMPTY')
}

/** Who applies what. The first line that fits counts. */
const handlers: readonly (readonly [SyncEntityType | typeof ANY, SyncEventType | typeof ANY, Handler])[] = [
  ['unit', ANY, applyUnitEventV3],
  ['product_unit_conversion', ANY, applyUnitEventV3],
  [ANY, 'customer_order.snapshot', inThisBranch(applyCustomerOrderProjectionV11)],
  [ANY, 'customer_order.chunk', inThisBranch(applyCustomerOrderProjectionV11)],
  [ANY, 'purchasing_advance.snapshot', inThisBranch(applyPurchasingAdvanceProjectionV12)],
  ['bootstrap', 'bootstrap.empty', checkEmptyMarker],
  ['tax_profile', 'tax_profile.snapshot', applyTaxProfileSnapshot],
  ['tender', 'tender.snapshot', applyTenderSnapshot],
  ['quotation', 'quotation.snapshot', applyQuotationSnapshot],
  ['stock_transfer', ANY, applyTransferEventV4],
  ['shift_summary', ANY, applyShiftSummary],
  ['category', ANY, applyMasterRecord],
  ['subcategory', ANY, applyMasterRecord],
  ['customer', ANY, applyMasterRecord],
  ['supplier', ANY, applyMasterRecord],
  ['product', ANY, applyMasterRecord],
  ['sale', 'sale.valued', applySaleValuationEventV8],
  ['sale', 'sale.void_posted', applyVoid],
  ['sale', ANY, applySale],
  ['sale_payment', ANY, applySalePayment],
  ['sale_return', ANY, applyReturn],
  ['receivable', ANY, applyReceivable],
  ['receivable_payment', ANY, applyCollection],
  ['inventory_movement', ANY, applyMovement],
  ['stock_observation', ANY, applyObservation],
  ['stock_receipt', 'purchase.valued', applyPurchaseValuationEventV5],
  ['payable', ANY, applyPayable],
  ['payable_payment', 'payable.payment_valued', applyPayablePaymentValuationEventV5],
  ['payable_payment', ANY, applySupplierPayment],
  ['expense', 'expense.reversed', applyExpenseReversal],
  ['expense', ANY, applyExpense],
]

/** Elsewhere these become copies to read. A desktop has no use for a copy of its own document. */
const copies: ReadonlySet<string> = new Set<SyncEventType>([
  'tender.snapshot',
  'quotation.snapshot',
  'customer_order.snapshot',
  'customer_order.chunk',
  'purchasing_advance.snapshot',
])

/**
 * The server returns a device's own events too, and to a replacement those of the lost device. One that isn't in the
 * outbox was lost by a restore, and is wanted.
 */
function isOwnAndHeld(db: Db, event: SyncEventEnvelope): boolean {
  if (copies.has(event.event_type) && event.device_id === identity(db).deviceId) return true
  return get(db, 'SELECT 1 FROM v2_sync_outbox WHERE event_id = ?', event.event_id) !== undefined
}

/**
 * Turns one event of the server's journal into rows of this desktop, or fails with a code. Whoever calls holds the
 * transaction, has capture switched off, and has put the event into the inbox: its position there settles who keeps a
 * name that two records were given.
 */
export function applyEvent(db: Db, event: SyncEventEnvelope): void {
  if (isOwnAndHeld(db, event)) return
  recordRemoteProvenance(db, event)
  const [, , apply] =
    handlers.find(
      ([entity, type]) =>
        (entity === ANY || entity === event.entity_type) && (type === ANY || type === event.event_type),
    ) ?? []
  if (!apply) throw new Error('UNSUPPORTED_EVENT')
  apply(db, { ...event, payload: recordOf(event.payload) })
}
