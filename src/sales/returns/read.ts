/*
 * Checks a request to return goods and works out everything that postReturn writes. readReturn
 * loads the sale and its sold lines, and readLines matches each asked item to one of them and
 * prices it. The order of steps matters: only the total refund tells whether an owner must
 * approve, how much goes against the customer's debt and whether cash leaves the till. Any check
 * that fails throws, so the caller never gets a partly checked return.
 */
import { type OwnerApproval, verifyOwnerApproval } from '../../auth/approval.ts'
import {
  activePaymentMethod,
  type PaymentMethod,
  type PaymentMethodCode,
  paymentMethodCodes,
} from '../../business/paymentMethods.ts'
import { quantityForDisplayUnitV3 } from '../../business/units/quantities.ts'
import { type Db, value } from '../../db/sql.ts'
import { idOf, oneOf, quantityForUnit, recordOf, safeText, wholeAmount } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { Session } from '../../shared/session.ts'
import type { TaxParts } from '../../shared/tax/policy.ts'
import type { SaleHead } from '../history/head.ts'
import { requireSale, type SoldLine, soldLines } from '../history/view.ts'
import { shiftForCash } from '../till.ts'
import { askedLines, isReturnable, lineRefund, type RefundLine, totalRefund } from './refund.ts'

/**
 * Serves both as the run-time list for checking input and as the source of the type. In
 * postReturn, 'restock' adds to stock, 'damaged' adds and takes off again, and 'no_restock' moves
 * nothing.
 */
const conditions = ['restock', 'damaged', 'no_restock'] as const
export type SaleReturnCondition = (typeof conditions)[number]

interface ReturnLine extends RefundLine {
  readonly conditionType?: SaleReturnCondition
}

export interface SaleReturnRequest {
  readonly saleId: number
  readonly items: readonly ReturnLine[]
  readonly refundMethod?: PaymentMethodCode
  readonly reason: string
  /** For a salesperson's refund above the business's threshold. */
  readonly ownerApproval?: OwnerApproval
}

export interface ReturnedLine {
  readonly line: SoldLine
  readonly quantity: number
  readonly condition: SaleReturnCondition
  readonly refund: TaxParts
}

/** A return that has passed every check and waits to be written. */
export interface CheckedReturn {
  readonly sale: SaleHead
  /** All that was sold, of which `lines` come back. */
  readonly sold: readonly SoldLine[]
  readonly lines: readonly ReturnedLine[]
  readonly refund: TaxParts
  readonly method: PaymentMethod
  readonly reason: string
  readonly userId: number
  readonly approvedBy: number | null
  /** What is taken off the customer's debt; the rest is paid back. */
  readonly creditAdjustment: number
  readonly paidBack: number
  readonly shiftId: number | null
}

export function readReturn(db: Db, session: Session, input: Untrusted<SaleReturnRequest>): CheckedReturn {
  const { userId } = session
  const sale = requireSale(db, idOf(input.saleId))
  if (sale.status !== 'completed') throw new Error('Only completed sales can be returned')
  const asked = askedLines<ReturnLine>(input.items)
  if (asked.length === 0) throw new Error('Choose at least one item to return')
  const method = activePaymentMethod(db, oneOf(paymentMethodCodes, input.refundMethod, 'cash'))
  const reason = safeText(input.reason, 'Return reason', 250)
  const sold = soldLines(db, sale.id)
  const lines = readLines(db, sale, sold, asked)
  const refund = totalRefund(lines.map((line) => line.refund))
  const approvedBy = approver(db, session, refund.gross, input.ownerApproval)
  // Debt is reduced before any money is paid back. With 300 owed, a refund of 1000 takes off 300
  // and pays back 700; with 1500 owed, all 1000 goes against the debt.
  const creditAdjustment = Math.min(refund.gross, sale.outstanding)
  const paidBack = refund.gross - creditAdjustment
  // A cash refund that is wholly set against debt moves no cash, so it needs no open shift and
  // shiftId is null.
  const fromTill = method.code === 'cash' && paidBack > 0
  const shiftId = fromTill ? shiftForCash(db, userId, 'Open a cashier shift before paying a cash refund') : null
  return { sale, sold, lines, refund, method, reason, userId, approvedBy, creditAdjustment, paidBack, shiftId }
}

function readLines(
  db: Db,
  sale: SaleHead,
  sold: readonly SoldLine[],
  asked: readonly Untrusted<ReturnLine>[],
): ReturnedLine[] {
  // Each item is checked alone against what is still returnable, so a line named twice must be
  // refused: with 3 left, two items of 2 would both pass. Comparing objects works because all of
  // them come from the one sold array.
  const seen = new Set<SoldLine>()
  return asked.map((item) => {
    const lineId = idOf(item.saleItemId)
    const line = sold.find(({ id }) => id === lineId)
    if (!line) throw new Error('A selected sale item was not found')
    if (seen.has(line)) throw new Error('Invalid or duplicate refund line')
    seen.add(line)
    const name = `${line.productName} return quantity`
    // A dish comes back whole or not at all, and never to the shelf.
    const isDish = line.itemType === 'menu'
    const quantity = isDish
      ? quantityForUnit(item.quantity, 'pcs', name)
      : quantityForDisplayUnitV3(item.quantity, line.unit, name)
    if (!isReturnable(line, quantity))
      throw new Error(`${line.productName}: only ${line.returnableQuantity} can still be returned`)
    // Whatever condition was asked for a dish is ignored, so postReturn makes no stock movement
    // for it.
    const condition = isDish ? 'no_restock' : oneOf(conditions, item.conditionType, 'restock')
    return { line, quantity, condition, refund: lineRefund(db, sale, line, quantity) }
  })
}

function approver(db: Db, session: Session, refund: number, approval: unknown): number | null {
  if (session.role === 'owner') return session.userId
  // Only a refund above the threshold needs approval: at a threshold of 5000, a refund of 5000
  // passes with null and 5001 must be approved. An owner is recorded as their own approver,
  // whatever the amount.
  const threshold = wholeAmount(value(db, 'SELECT refund_approval_threshold FROM business_settings WHERE id = 1'))
  return refund > threshold ? verifyOwnerApproval(db, recordOf(approval)).id : null
}
