import { normalizeUtcTimestamp, sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, run } from '../../db/sql.ts'
import { asNumber, asText, isAbsent } from '../../gateway/input.ts'
import type { movementPosted } from '../../journal/changes.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import { type HandOver, handOvers, takeCost } from '../../stock/ledger.ts'
import { completeDelivery } from './deliveries.ts'
import { isProductEditedSince } from './history.ts'
import { actorLocal, hasArrived, insertArrived, named } from './mapping.ts'
import { referredTo } from './masterData.ts'
import { eventTime, optionalNumber, sent, sentFields } from './payload.ts'

type Movement = typeof movementPosted.payload

/** Goods that were handed over arrive as a correction. Of one that a person typed, the cost was noted as well. */
function movedFor({ reason, purchase_unit_cost }: Arrived<Movement>): string | null {
  const isHandOver = isAbsent(purchase_unit_cost) && Object.hasOwn(handOvers, asText(reason))
  return isHandOver ? handOvers[reason as HandOver] : null
}

/** The same line of the ledger, and the same change of stock: also below zero, for the goods have left. */
export function applyMovement(db: Db, event: SyncEventEnvelope<Movement>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  const productId = referredTo(db, 'product', payload.product_id)
  const supplierId = payload.supplier_id ? referredTo(db, 'supplier', payload.supplier_id) : null
  const userId = actorLocal(db, event.actor_id)
  const received = payload.movement_type === 'RECEIVE'
  if (received && payload.receipt_id) completeDelivery(db, event, { productId, supplierId, userId })

  const saleId = named(db, 'sale', payload.sale_id)
  const delta = asNumber(payload.quantity_delta)
  const unitCost = optionalNumber(payload.unit_cost)
  insertArrived(db, event, 'inventory_movements', {
    product_id: productId,
    movement_type: asText(payload.movement_type),
    quantity_delta: delta,
    unit_cost: unitCost,
    ...sentFields(payload, 'reason', 'reference', 'note', 'supplier_reference'),
    user_id: userId,
    // The owner may share the stock and not the sales, or these later.
    sale_id: saleId,
    awaited_sale: saleId === undefined ? sent(payload.sale_id || null) : null,
    supplier_id: supplierId,
    supplier_name_snapshot: sent(payload.supplier_name),
    purchase_unit_cost: optionalNumber(payload.purchase_unit_cost),
    ...sentFields(payload, 'display_unit_snapshot', 'base_unit_snapshot'),
    conversion_factor_snapshot: optionalNumber(payload.conversion_factor_snapshot),
    display_quantity: optionalNumber(payload.display_quantity),
    base_quantity: asNumber(payload.base_quantity ?? delta),
    moved_for: movedFor(payload),
    created_at: eventTime(event),
  })
  run(
    db,
    `UPDATE products SET stock_quantity = ROUND(stock_quantity + ?, 6),
       preferred_supplier_id = COALESCE(?, preferred_supplier_id), updated_at = ? WHERE id = ?`,
    delta,
    received ? supplierId : null,
    sqlTime(),
    productId,
  )
  // Products leave before movements, so an edit of the cost may be here before the delivery that it corrects.
  if (received && !isProductEditedSince(db, asText(payload.product_id), event.occurred_at))
    takeCost(db, productId, unitCost, optionalNumber(payload.purchase_unit_cost) ?? unitCost)
}

/** What somebody saw on the shelf, kept for the owner to review. It never changes the stock. */
export function applyObservation(db: Db, event: SyncEventEnvelope): void {
  if (get(db, 'SELECT 1 FROM v2_stock_observations WHERE entity_id = ?', event.entity_id)) return
  const { payload } = event
  const productId = referredTo(db, 'product', payload.product_id)
  const confidence = asNumber(payload.confidence)
  const isOnlySeen = asNumber(payload.human_confirmed) === 1 && asNumber(payload.stock_mutation_performed) !== 1
  if (!isOnlySeen || !(confidence >= 0 && confidence <= 1)) throw new Error('INVALID_STOCK_OBSERVATION')
  insert(db, 'v2_stock_observations', {
    entity_id: event.entity_id,
    event_id: event.event_id,
    product_gid: asText(payload.product_id),
    local_product_id: productId,
    product_name_snapshot: sent(payload.product_name),
    unit: asText(payload.unit || 'pcs'),
    recorded_quantity: asNumber(payload.recorded_quantity),
    observed_quantity: asNumber(payload.observed_quantity),
    confidence,
    source: asText(payload.source || 'unknown'),
    runtime: asText(payload.runtime || 'unknown'),
    model_version: asText(payload.model_version || 'unknown'),
    captured_at: normalizeUtcTimestamp(payload.captured_at || event.occurred_at),
    human_confirmed: 1,
    confirmation_state: asText(payload.confirmation_state || 'confirmed'),
    stock_mutation_performed: 0,
    branch_id: event.branch_id,
    device_id: event.device_id,
    actor_id: event.actor_id,
    received_at: sqlTime(),
  })
}
