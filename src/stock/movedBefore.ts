/**
 * A restore loses the deliveries and returns that were entered since the backup, but the cloud gives back what they did
 * to the stock. People enter them again, and the same goods must not move twice.
 */
import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { joinGlobalId } from '../db/globalIds.ts'
import { corrections } from '../db/indexes.ts'
import { all, type Db, value } from '../db/sql.ts'
import { withoutCapture } from '../journal/capture.ts'
import { sumOf } from '../shared/sumOf.ts'
import { type MovementUnit, moveStock, recordMovement, type StockMovement } from './ledger.ts'

export interface EarlierMove {
  readonly reference: string | null
  readonly note: string | null
  readonly createdAt: string
  readonly delta: number
  /** The delivery was entered again: a later line of this device has taken so much of the moves as its own. */
  readonly isClaim: 0 | 1
  /** Who moved the goods; nobody where it is a claim. */
  readonly deviceId: string | null
}

/** A product's moves that came from the cloud, and the claims on them, oldest first. Most products have none. */
export function earlierMoves(db: Db, productId: number): EarlierMove[] {
  // A business that was never connected needn't read through all its corrections at each delivery.
  const arrived = "SELECT 1 FROM v2_remote_event_provenance WHERE entity_type = 'inventory_movement' LIMIT 1"
  if (value(db, arrived) === undefined) return []
  return all(
    db,
    `SELECT m.reference, m.note, m.created_at AS createdAt, COALESCE(m.moved_before, m.quantity_delta) AS delta,
       p.device_id IS NULL AS isClaim, p.device_id AS deviceId
     FROM inventory_movements m ${joinGlobalId('inventory_movement', 'm.id')}
       LEFT JOIN v2_remote_event_provenance p
         ON p.entity_type = 'inventory_movement' AND p.entity_id = inventory_movement.global_id
     WHERE m.product_id = ? AND ${corrections} AND m.purchase_unit_cost IS NULL
       AND COALESCE(p.device_id, m.moved_before) IS NOT NULL
     ORDER BY m.id`,
    productId,
  )
}

/** The quantity whose moves no delivery or return explains yet. Below zero, it went out. */
function unclaimed(moves: readonly EarlierMove[]): number {
  return roundBaseQuantityV3(sumOf(moves, ({ delta, isClaim }) => (isClaim ? -delta : delta)))
}

/** What needn't lie on the shelf to be delivered. A return may have brought it back since, and be entered later. */
export const goneBefore = (moves: readonly EarlierMove[]) => -unclaimed(moves.filter(({ delta }) => delta < 0))

/**
 * Moves only what hasn't moved before; the ledger gets its line also where that is nothing. Goods that went out and came
 * back cancel out, for people may not enter them again.
 */
export function moveOnce(
  db: Db,
  movement: StockMovement & { readonly unit: MovementUnit },
  earlier: readonly EarlierMove[],
): number {
  const { delta, unit } = movement
  const before = unclaimed(earlier)
  const [wentOut, cameIn] = [Math.min(0, before), Math.max(0, before)]
  const movedBefore = delta < 0 ? Math.max(delta, wentOut) : Math.min(delta, cameIn)
  if (movedBefore === 0) return moveStock(db, movement)
  const rest = roundBaseQuantityV3(delta - movedBefore)
  const line = { ...movement, delta: rest, movedBefore, unit: { ...unit, displayQuantity: rest } }
  // To move nothing is no news for other devices.
  return rest === 0 ? withoutCapture(db, () => recordMovement(db, line)) : moveStock(db, line)
}
