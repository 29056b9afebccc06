/*
 * Lets owners and housekeepers page through the stock ledger, newest line first, and pass on stock
 * adjustments. A list request is counted and then read with the same search condition, so the
 * total and the pages agree. The adjustment itself is left to adjustInventoryLocal.
 */
import { all, value } from '../db/sql.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { type Page, type PageInput, readPage } from '../shared/paging.ts'
import { type AdjustmentInput, adjustInventoryLocal } from './adjustments.ts'
import type { InventoryMovementType } from './ledger.ts'

export interface MovementRow {
  readonly id: number
  readonly productName: string
  /** The unit in which the quantity was entered. */
  readonly unit: string
  /** Ingredients that left the stock for a prepared batch are shown as what they are. */
  readonly movementType: InventoryMovementType | 'PREPARATION'
  /**
   * Has the sign of the movement. Three boxes of 12 received show 3 here and 36 in
   * baseQuantityDelta; a line without a display quantity shows the base figure in both.
   */
  readonly quantityDelta: number
  readonly baseQuantityDelta: number
  readonly reason: string | null
  readonly reference: string | null
  readonly note: string | null
  readonly supplierName: string | null
  readonly supplierReference: string | null
  /** Owners only. */
  readonly purchaseUnitCost?: number | null
  readonly userName: string
  readonly createdAt: string
}

/** Nobody types the reason of a sale or an opening stock, and most movements are such. */
const matching = `
  WHERE m.product_id IN (SELECT id FROM products WHERE holds_typed(?2, name))
    OR m.movement_type LIKE ?1 OR m.reason LIKE ?1 OR m.reference LIKE ?1
    OR (m.movement_type NOT IN ('SALE', 'OPENING_STOCK') AND holds_typed(?2, m.reason))
    OR m.user_id IN (SELECT id FROM users WHERE holds_typed(?2, full_name))`

function listMovements({ db, session }: Request, input: Untrusted<PageInput>): Page<MovementRow> {
  const { search, page, pageSize, offset } = readPage(input)
  const filter = search ? matching : ''
  // The order is fixed by the placeholders: ?1 is the LIKE pattern, ?2 the bare text for
  // holds_typed.
  const sought = [`%${search}%`, search]
  // Without a search the count has no placeholders, so nothing may be bound to it.
  const total = value<number>(db, `SELECT COUNT(*) FROM inventory_movements m ${filter}`, ...(search ? sought : []))
  // The page is cut before products and users are joined, so names are looked up for its rows
  // only. Both search values are bound even without a filter, because the limit and offset are ?3
  // and ?4.
  const rows = all<MovementRow>(
    db,
    `SELECT m.id, p.name AS productName, COALESCE(m.display_unit_snapshot, p.unit) AS unit,
       CASE WHEN m.movement_type = 'SALE' AND m.reference LIKE 'PREP-%' THEN 'PREPARATION'
         ELSE m.movement_type END AS movementType,
       COALESCE(m.display_quantity, m.quantity_delta) AS quantityDelta, m.quantity_delta AS baseQuantityDelta,
       m.reason, m.reference, m.note, m.supplier_name_snapshot AS supplierName,
       m.supplier_reference AS supplierReference,
       ${session.role === 'owner' ? 'm.purchase_unit_cost AS purchaseUnitCost,' : ''}
       u.full_name AS userName, m.created_at AS createdAt
     FROM (SELECT * FROM inventory_movements m ${filter} ORDER BY m.id DESC LIMIT ?3 OFFSET ?4) m
     JOIN products p ON p.id = m.product_id JOIN users u ON u.id = m.user_id
     ORDER BY m.id DESC`,
    ...sought,
    pageSize,
    offset,
  )
  return { rows, total: total ?? 0, page, pageSize }
}

function adjust({ db, session }: Request, input: Untrusted<AdjustmentInput>): { id: number } {
  return adjustInventoryLocal(db, session, input)
}

export const inventory = {
  adjust: operation({ roles: ['owner', 'housekeeper'] }, adjust),
  movements: operation({ roles: ['owner', 'housekeeper'] }, listMovements),
}
