import type { PaymentMethodCode } from '../../business/paymentMethods.ts'
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { now, sqlTime, utcDateIso } from '../../db/clock.ts'
import { type Db, insert } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { enqueueReturnV24 } from '../../journal/saleEvents.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { countsWholePieces } from '../../shared/units.ts'
import { type InventoryMovementType, moveStock, type StockMovement } from '../../stock/ledger.ts'
import { refreshCreditSettlement } from '../balance.ts'
import type { SoldLine } from '../history/view.ts'
import { giveNumber } from '../numbers.ts'
import { type TakeBack, takingBack } from './goods.ts'
import type { CheckedReturn, ReturnedLine } from './read.ts'

export interface SaleReturnResult {
  readonly returnId: number
  readonly returnNumber: string
  readonly totalRefund: number
  readonly taxNetRefund: number
  readonly taxRefund: number
  readonly taxGrossRefund: number
  /** What was paid back, by whichever method. */
  readonly cashRefundAmount: number
  readonly creditAdjustment: number
  readonly refundMethod: PaymentMethodCode
  readonly refundMethodLabel: string
  /** What the customer still owes for the sale. */
  readonly outstanding: number
}

/** Writes a return and all that follows from it, inside the caller's transaction. The sale itself stays completed. */
export function postReturn(db: Db, checked: CheckedReturn): SaleReturnResult {
  const { sale, lines, refund, method, reason, userId, approvedBy, creditAdjustment, paidBack } = checked
  const time = now()
  const returnId = insert(db, 'sale_returns', {
    sale_id: sale.id,
    created_by: userId,
    approved_by: approvedBy,
    shift_id: checked.shiftId,
    refund_method: method.code,
    refund_method_label: method.label,
    total_refund: refund.gross,
    tax_net_refund: refund.net,
    tax_refund: refund.tax,
    tax_gross_refund: refund.gross,
    cash_refund_amount: paidBack,
    credit_adjustment_amount: creditAdjustment,
    reason,
    created_at: sqlTime(time),
  })
  // Unlike a sale's number, a return's bears the UTC date, on every device.
  const returnNumber = giveNumber(db, 'sale_returns', returnId, utcDateIso(time))
  const sold = checked.sold.map((line) => ({ ...line, baseQuantity: inBaseUnit(line, line.quantity) }))
  const takeBack = takingBack(db, sale.id, sold)
  for (const returned of lines) {
    insertLine(db, returnId, returned)
    moveGoods(db, returned, { reference: returnNumber, userId, saleId: sale.id }, takeBack)
  }
  // Its event tells the whole return, so it comes after the lines and their stock.
  enqueueReturnV24(db, returnId, userId)
  const { outstanding } = refreshCreditSettlement(db, sale.id)
  const told = {
    totalRefund: refund.gross,
    refundMethod: method.code,
    cashRefundAmount: paidBack,
    creditAdjustment,
    returnNumber,
    taxNetRefund: refund.net,
    taxRefund: refund.tax,
    taxGrossRefund: refund.gross,
  }
  // The log and the owner's mail show only the first of these.
  const details = {
    saleId: sale.id,
    saleNumber: sale.saleNumber,
    reason,
    ...told,
    approvedBy,
    outstandingAfter: outstanding,
    items: lines.map(auditedLine),
  }
  audit(db, { user: userId, action: 'SALE_RETURNED', type: 'sale_return', id: returnId, details })
  return { returnId, ...told, refundMethodLabel: method.label, outstanding }
}

function insertLine(db: Db, returnId: number, { line, quantity, condition, refund }: ReturnedLine): void {
  insert(db, 'sale_return_items', {
    return_id: returnId,
    sale_item_id: line.id,
    quantity,
    refund_unit_price: line.unitPrice,
    line_total: lineTotal(line.unitPrice, quantity),
    tax_net_total: refund.net,
    tax_amount: refund.tax,
    tax_gross_total: refund.gross,
    condition_type: condition,
  })
}

/**
 * To six decimals. The sale's own figure has three: a third of a kilogram that came back would be more than was sold.
 * Pieces of a larger unit are whole: of a tray of 30 eggs, people return 0.03 or 0.033 for one.
 */
function inBaseUnit({ conversionFactor, baseUnit }: SoldLine, quantity: number): number {
  const exact = quantity * conversionFactor
  const isPiece = conversionFactor > 1 && countsWholePieces(baseUnit)
  return isPiece ? Math.max(1, Math.round(exact)) : roundBaseQuantityV3(exact)
}

function moveGoods(
  db: Db,
  { line, quantity, condition }: ReturnedLine,
  origin: { readonly reference: string; readonly userId: number; readonly saleId: number },
  takeBack: TakeBack,
): void {
  const factorToBase = line.conversionFactor
  const movement = (type: InventoryMovementType, sign: 1 | -1, reason: string): StockMovement => ({
    ...origin,
    productId: line.productId,
    type,
    delta: sign * inBaseUnit(line, quantity),
    unitCost: Math.max(0, Math.round(line.unitCost / factorToBase)),
    reason: `${reason} ${origin.reference}`,
    unit: { displayUnit: line.unit, baseUnit: line.baseUnit, factorToBase, displayQuantity: sign * quantity },
  })
  if (condition === 'restock') takeBack(movement('CUSTOMER_RETURN', 1, 'Customer return'))
  if (condition === 'damaged') {
    // In and out again: the stock stays, and the ledger shows the loss.
    takeBack(movement('CUSTOMER_RETURN', 1, 'Damaged customer return'))
    moveStock(db, movement('DAMAGE', -1, 'Damaged customer return'))
  }
}

function auditedLine({ line, quantity, condition, refund }: ReturnedLine) {
  return {
    saleItemId: line.id,
    productName: line.productName,
    quantity,
    conditionType: condition,
    taxNetTotal: refund.net,
    taxAmount: refund.tax,
    taxGrossTotal: refund.gross,
  }
}
