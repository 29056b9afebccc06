/** A supplier's delivery that was bought for a tender: the goods count as received and are promised to their line. */
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, unlessTaken, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import type { TenderReadiness } from '../../shared/tenders/vocabulary.ts'
import { refreshReadiness } from '../derived.ts'
import { lineRow, tenderRow, touch } from '../rows.ts'
import { leftOf, qty } from '../values.ts'
import { stillNeeded } from './requirements.ts'
import { commitStock, undelivered } from './reservations.ts'

/**
 * Ties an item of a supplier's receipt to the purchase requirement of a won tender's line. Both
 * are read with what is still open on them, and the smallest of the asked, left and needed
 * quantities is linked. The link is written first, then the requirement's progress, then the
 * promise of stock to the line, and readiness follows from these. No stock is moved here: a
 * surplus is merely reported in the answer.
 */
interface LinkRequest {
  readonly requirementId: number
  readonly stockReceiptId: number
  readonly stockReceiptItemId: number
  /** In the product's own unit. */
  readonly quantityReceived: number
}

/**
 * The caller's answer, and without `tenderId` also the core of the audit details. Here
 * `quantityReceived` is what was linked, and `requestedQuantity` is what was asked for.
 */
export interface TenderPurchaseReceiptLink extends LinkRequest {
  readonly tenderId: number
  readonly tenderLineId: number
  readonly requestedQuantity: number
  /** Beyond what the requirement needs: it stays ordinary stock. */
  readonly unallocatedQuantity: number
  /** Less than was received where others hold the stock already. */
  readonly committedQuantity: number
  readonly requirementStatus: 'part_received' | 'received'
  readonly readiness: TenderReadiness
}

function readRequirement(db: Db, id: number) {
  // The aliases r and l are fixed by `stillNeeded`. Its result can be less than required minus
  // received: with 10 required and 2 received, a line that has just 5 neither delivered nor
  // promised needs 5, not 8.
  const requirement = get<Record<'lineId' | 'required' | 'received' | 'needed', number> & { productId: number | null }>(
    db,
    `SELECT r.tender_line_id AS lineId, r.product_id AS productId, r.required_quantity AS required,
       r.received_quantity AS received, ${stillNeeded} AS needed
     FROM tender_purchase_requirements r JOIN tender_lines l ON l.id = r.tender_line_id WHERE r.id = ?`,
    id,
  )
  if (!requirement) throw new Error('Tender purchase requirement not found')
  const { productId } = requirement
  const line = lineRow(db, requirement.lineId)
  if (tenderRow(db, line.tenderId).status !== 'won')
    throw new Error('Only a Won tender can receive tender-specific purchases')
  if (line.lineKind === 'service' || !productId)
    throw new Error('Service / non-stock requirements cannot receive inventory')
  // The check above has ruled out a null product, so callers get `productId` as a plain number.
  return { ...requirement, productId, line }
}

function readItem(db: Db, { stockReceiptId, stockReceiptItemId }: LinkRequest) {
  // Both ids must fit together: an item of another receipt is not found. The sum of earlier links
  // covers all tenders, and TOTAL makes it 0 where there are none.
  const item = get<{ productId: number; receiptNumber: string; quantity: number; linked: number }>(
    db,
    `SELECT i.product_id AS productId, r.receipt_number AS receiptNumber,
       COALESCE(i.base_quantity, i.quantity) AS quantity,
       (SELECT TOTAL(quantity_received) FROM tender_purchase_receipts
        WHERE stock_receipt_id = r.id AND stock_receipt_item_id = i.id) AS linked
     FROM stock_receipt_items i JOIN stock_receipts r ON r.id = i.receipt_id WHERE i.id = ? AND r.id = ?`,
    stockReceiptItemId,
    stockReceiptId,
  )
  if (!item) throw new Error('Supplier receipt item not found')
  // Of 20 received, with 8 linked to tenders and 5 given to customer orders, 7 are left.
  return { ...item, left: leftOf(item.quantity, item.linked + givenToOrders(db, stockReceiptItemId)) }
}

function givenToOrders(db: Db, itemId: number): number {
  const sum = `SELECT TOTAL(quantity) FROM customer_po_receipts_v24
    WHERE receipt_item_id = ? AND allocation_kind = 'independent'`
  return value<number>(db, sum, itemId) ?? 0
}

/** Runs inside the delivery's transaction, once the stock has risen. The delivery has checked the right to source. */
export function linkTenderPurchaseReceiptV24(db: Db, asked: LinkRequest, userId: number): TenderPurchaseReceiptLink {
  const { line, productId, required, received: before, needed } = readRequirement(db, asked.requirementId)
  const { tenderId } = line
  const item = readItem(db, asked)
  // The line is compared too, because its product may have changed since the requirement was made.
  if (item.productId !== productId || line.productId !== productId)
    throw new Error('Received product does not match the tender requirement')
  const requestedQuantity = qty(asked.quantityReceived, 'Tender received quantity')
  // This check and the next refuse what would otherwise become a link of nothing.
  if (needed <= FRACTION_NOISE) throw new Error('Tender purchase requirement is already fulfilled')
  if (item.left <= FRACTION_NOISE) throw new Error('Supplier receipt item is already fully allocated')
  // Asked for 10 with 8 left on the item and 6 needed, it links 6 and reports 4 as unallocated.
  const quantityReceived = Math.min(requestedQuantity, item.left, needed)

  unlessTaken('This supplier receipt item is already linked to the tender requirement', () =>
    insert(db, 'tender_purchase_receipts', {
      tender_id: tenderId,
      tender_line_id: line.id,
      purchase_requirement_id: asked.requirementId,
      stock_receipt_id: asked.stockReceiptId,
      stock_receipt_item_id: asked.stockReceiptItemId,
      product_id: productId,
      quantity_received: quantityReceived,
      created_by: userId,
      created_at: sqlTime(),
    }),
  )
  // Measured against the full requirement, not against `needed`. With 10 required and 2 received
  // before, linking the 5 that the line still needs makes 7 and stays "part_received".
  const requirementStatus = before + quantityReceived + FRACTION_NOISE >= required ? 'received' : 'part_received'
  update(db, 'tender_purchase_requirements', asked.requirementId, {
    received_quantity: roundBaseQuantityV3(before + quantityReceived),
    status: requirementStatus,
    updated_by: userId,
    updated_at: sqlTime(),
  })
  // Adds the new goods to the present promise, up to what is undelivered: 3 promised and 6
  // received make 8 when 8 are undelivered. commitStock lowers this further to what is available.
  const wanted = (promised: number) => Math.min(promised + quantityReceived, undelivered(line))
  // The order of the properties matters. `quantityReceived` has to follow the spread to replace
  // the asked amount, and commitStock has to run before refreshReadiness so that readiness is
  // worked out after the promise is stored.
  const link = {
    ...asked,
    tenderLineId: line.id,
    requestedQuantity,
    quantityReceived,
    unallocatedQuantity: leftOf(requestedQuantity, quantityReceived),
    committedQuantity: commitStock(db, { ...line, productId }, wanted, userId).added,
    requirementStatus,
    readiness: refreshReadiness(db, line.id),
  } as const
  touch(db, tenderId, userId)
  const details = { ...link, receiptNumber: item.receiptNumber, productId }
  audit(db, { user: userId, action: 'TENDER_PURCHASE_RECEIVED', type: 'tender', id: tenderId, details })
  return { tenderId, ...link }
}
