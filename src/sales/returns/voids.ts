import { verifyCurrentOwner } from '../../auth/approval.ts'
import { noteOwnerSaleVoidApprovalV24 } from '../../auth/managed/proofs.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { idOf, safeText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { type MovementUnit, moveStock } from '../../stock/ledger.ts'
import type { SaleHead } from '../history/head.ts'
import { requireSale } from '../history/view.ts'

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

function voidableSale(db: Db, saleId: number): SaleHead {
  const sale = requireSale(db, saleId)
  if (sale.status !== 'completed') throw new Error('Sale is not eligible for voiding')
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
  const taken = all<MovementUnit & { productId: number; delta: number; unitCost: number | null }>(
    db,
    `SELECT m.product_id AS productId, ABS(COALESCE(m.base_quantity, m.quantity_delta)) AS delta, m.unit_cost AS unitCost,
       COALESCE(m.display_unit_snapshot, p.unit) AS displayUnit, COALESCE(m.base_unit_snapshot, p.unit) AS baseUnit,
       COALESCE(m.conversion_factor_snapshot, 1) AS factorToBase,
       ABS(COALESCE(m.display_quantity, m.quantity_delta)) AS displayQuantity
     FROM inventory_movements m JOIN products p ON p.id = m.product_id
     WHERE m.sale_id = ? AND m.movement_type = 'SALE' ORDER BY m.id`,
    saleId,
  )
  const goods = `SELECT 1 FROM sale_items i JOIN products p ON p.id = i.product_id
    WHERE i.sale_id = ? AND p.item_type = 'retail'`
  // Another desktop's sale may be here without its stock: the void would bring nothing back, on any of them.
  if (taken.length === 0 && get(db, goods, saleId)) throw new Error('This item is kept on another desktop')
  const origin = { reason: `Void ${saleNumber}`, reference: saleNumber, userId, saleId }
  for (const { productId, delta, unitCost, ...unit } of taken)
    moveStock(db, { ...origin, productId, type: 'CUSTOMER_RETURN', delta, unitCost, unit })
}
