/*
 * Voids a completed sale by reversing its effect on stock and changing its status. The owner's
 * password is checked first. Then, in one transaction, the sale is tested for eligibility, the
 * approval is noted, the stock is put back, and the status, a void record and an audit entry are
 * written. What goes back is read from the sale's inventory movements, so a check that these
 * movements are present comes before the restoring.
 */
import { verifyCurrentOwner } from '../../auth/approval.ts'
import { noteOwnerSaleVoidApprovalV24 } from '../../auth/managed/proofs.ts'
import { sqlTime } from '../../db/clock.ts'
import { mapId } from '../../db/globalIds.ts'
import { all, type Db, get, insert, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { idOf, safeText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import type { MovementUnit } from '../../stock/ledger.ts'
import type { SaleHead } from '../history/head.ts'
import { requireSale } from '../history/view.ts'
import { type Goods, takingBack } from './goods.ts'

/**
 * Cancels a sale that should never have been posted. Its lines and payments stay as they are: every figure counts
 * completed sales only.
 */
export function voidSale(
  { db, session }: Request,
  input: Untrusted<{ saleId: number; reason: string; password: string }>,
): { ok: true } {
  const { userId } = session
  const reason = safeText(input.reason, 'Void reason', 250)
  // Outside the transaction and before it: a wrong password has to throw here, as no result is
  // looked at, and then nothing of the void has begun.
  verifyCurrentOwner(db, userId, input.password)
  tx(db, () => {
    const sale = voidableSale(db, idOf(input.saleId))
    const { id, saleNumber } = sale
    noteOwnerSaleVoidApprovalV24(db, session, id, reason)
    restoreStock(db, sale, userId)
    update(db, 'sales', id, { status: 'voided' })
    insert(db, 'sale_voids', { sale_id: id, reason, voided_by: userId, created_at: sqlTime() })
    audit(db, { user: userId, action: 'SALE_VOIDED', type: 'sale', id, details: { saleNumber, reason } })
  })
  return { ok: true }
}

/**
 * Each refusal protects the restoring that follows. A voided sale is no longer "completed", so a
 * second void stops here and can't put the stock back twice.
 */
function voidableSale(db: Db, saleId: number): SaleHead {
  const sale = requireSale(db, saleId)
  if (sale.status !== 'completed') throw new Error('Sale is not eligible for voiding')
  // The void reads the full quantities of the SALE movements and subtracts no returns. With 5 sold
  // and 2 already returned, it would still ask for all 5 to come back.
  if (get(db, 'SELECT 1 FROM sale_returns WHERE sale_id = ?', saleId))
    throw new Error('A sale with returns cannot be voided. Use the return history instead.')
  if (get(db, 'SELECT 1 FROM customer_credit_payments WHERE sale_id = ?', saleId))
    throw new Error(
      'A customer-credit sale with payments cannot be voided. Use the return workflow so the customer balance remains auditable.',
    )
  return sale
}

/** By the ledger, not by the lines: a dish took the ingredients of its recipe as it was then. */
function restoreStock(db: Db, { id: saleId, saleNumber }: SaleHead, userId: number): void {
  // Must come first: a movement that isn't here is simply absent from the list below, and its
  // goods would be skipped without an error.
  refuseWithoutStock(db, saleId)
  // Movements without unit snapshots fall back to the product's present unit and a factor of 1. A
  // sale's movement is negative, so ABS turns a quantity_delta of -3 into a baseQuantity of 3,
  // which is then booked as a delta of +3.
  const taken = all<MovementUnit & Goods & { unitCost: number | null }>(
    db,
    `SELECT m.product_id AS productId, ABS(COALESCE(m.base_quantity, m.quantity_delta)) AS baseQuantity,
       m.unit_cost AS unitCost, COALESCE(m.display_unit_snapshot, p.unit) AS displayUnit,
       COALESCE(m.base_unit_snapshot, p.unit) AS baseUnit, COALESCE(m.conversion_factor_snapshot, 1) AS factorToBase,
       ABS(COALESCE(m.display_quantity, m.quantity_delta)) AS displayQuantity
     FROM inventory_movements m JOIN products p ON p.id = m.product_id
     WHERE m.sale_id = ? AND m.movement_type = 'SALE' ORDER BY m.id`,
    saleId,
  )
  const takeBack = takingBack(db, saleId, taken)
  const origin = { reason: `Void ${saleNumber}`, reference: saleNumber, userId, saleId }
  for (const { productId, baseQuantity, unitCost, ...unit } of taken)
    takeBack({ ...origin, productId, type: 'CUSTOMER_RETURN', delta: baseQuantity, unitCost, unit })
}

/**
 * Another desktop's sale may be here before its stock, or without it: what a void left out would come back on none of
 * them. The ingredients of its dishes can't be told from its lines.
 */
function refuseWithoutStock(db: Db, saleId: number): void {
  // Looks for a retail product whose movements cover less than its lines sold. With 5 sold and
  // movements of -3, 5 exceeds 3 plus the tolerance, so stock is lacking. TOTAL gives 0 where
  // there are no movements; SUM would give NULL and the comparison would not hold. A sale without
  // a mapped id or a received "sale.posted" event matches nothing and passes.
  const lacking = get(
    db,
    `SELECT 1 FROM sale_items i JOIN products p ON p.id = i.product_id
     WHERE i.sale_id = ?1 AND p.item_type = 'retail' AND EXISTS (SELECT 1 FROM v2_remote_event_provenance
       WHERE entity_type = 'sale' AND entity_id = ?2 AND event_type = 'sale.posted')
     GROUP BY i.product_id
     HAVING SUM(COALESCE(i.base_quantity, i.quantity)) > ?3 - (SELECT TOTAL(quantity_delta) FROM inventory_movements
       WHERE sale_id = ?1 AND movement_type = 'SALE' AND product_id = i.product_id)`,
    saleId,
    mapId(db, 'sale', saleId) ?? null,
    QUANTITY_TOLERANCE,
  )
  if (!lacking) return
  // This picks the message and nothing else: the void is refused either way.
  const isComing = value(
    db,
    "SELECT policy_json ->> '$.enabled' AND policy_json ->> '$.domains.inventory' FROM v2_cloud_sharing_local",
  )
  throw new Error(
    isComing
      ? 'The stock of this sale has not arrived from the other desktop yet'
      : 'This item is kept on another desktop',
  )
}
