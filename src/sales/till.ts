import { sqlTime } from '../db/clock.ts'
import { type Db, get, insert } from '../db/sql.ts'

/* What every subject that takes or pays cash needs of the tills. Opening and closing them: shifts.ts. */

interface OpenShift {
  readonly id: number
  readonly userId: number
  readonly userName: string
  readonly openingFloat: number
  readonly startedAt: string
}

const openShifts = `SELECT s.id, s.user_id AS userId, u.full_name AS userName, s.opening_float AS openingFloat,
  s.started_at AS startedAt FROM shifts s JOIN users u ON u.id = s.user_id WHERE s.status = 'open'`

/** The shift that answers for the cash a person takes or pays now. */
export function activeShiftFor(db: Db, userId: number): OpenShift | undefined {
  return get<OpenShift>(db, `${openShifts} AND s.user_id = ? ORDER BY s.id DESC LIMIT 1`, userId)
}

/** A till that an owner chose to pay from, while it is open. */
export function openShiftById(db: Db, shiftId: number): OpenShift | undefined {
  return get<OpenShift>(db, `${openShifts} AND s.id = ?`, shiftId)
}

/** The shift of the person who takes or refunds cash. Where the business requires one, its lack is refused. */
export function shiftForCash(db: Db, userId: number, refusal: string): number | null {
  const shift = activeShiftFor(db, userId)
  if (!shift && get(db, 'SELECT 1 FROM business_settings WHERE id = 1 AND require_shift_before_sale = 1'))
    throw new Error(refusal)
  return shift?.id ?? null
}

interface TillMovement {
  readonly shiftId: number
  readonly userId: number
  readonly type: 'IN' | 'OUT'
  readonly amount: number
  readonly reason: string
  readonly expenseId?: number
  readonly stockReceiptId?: number
}

/** Cash that enters or leaves a till without a sale. Answers the movement's id. */
export function recordTillMovement(db: Db, movement: TillMovement): number {
  return insert(db, 'shift_cash_movements', {
    shift_id: movement.shiftId,
    user_id: movement.userId,
    movement_type: movement.type,
    amount: movement.amount,
    reason: movement.reason,
    expense_id: movement.expenseId,
    stock_receipt_id: movement.stockReceiptId,
    created_at: sqlTime(),
  })
}
