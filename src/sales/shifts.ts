/*
 * Runs cashier shifts from opening to the owner's approval and works out the cash that a till
 * should hold. While a shift is open, its figures are summed from payments, returns and till
 * movements each time they are asked for. Closing stores them as JSON in the shift's row, and
 * later readings take them from there. Opening, cash movements and closing each act on the
 * caller's own open shift, write an audit entry in the same transaction and answer with a fresh
 * summary.
 */
import type { PaymentMethodCode } from '../business/paymentMethods.ts'
import { sqlTime } from '../db/clock.ts'
import { isDateText, onLocalDays } from '../db/localDay.ts'
import { all, type Db, get, insert, tx, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { bookedAmount, idOf, jsonRecord, oneOf, optionalText, safeText, wholeAmount } from '../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { isCreditSale } from './balance.ts'
import { labelOf } from './figures/sums.ts'
import { activeShiftFor, recordTillMovement } from './till.ts'

interface ShiftListRow {
  readonly id: number
  readonly userName: string
  readonly openingFloat: number
  readonly countedCash: number | null
  readonly expectedCash: number | null
  /** Counted less expected: below zero is a shortage. */
  readonly variance: number | null
  readonly closeReason: string | null
  /** A closed shift without one waits for the owner. */
  readonly approvedBy: number | null
  readonly startedAt: string
  readonly endedAt: string | null
  readonly status: 'open' | 'closed'
}

interface Shift extends ShiftListRow {
  readonly userId: number
  readonly closingNote: string | null
  /**
   * The frozen money as JSON, written by closeShift.
   */
  readonly summaryJson: string | null
}

interface TillReceipts {
  readonly method: PaymentMethodCode
  readonly label: string
  readonly total: number
  readonly transactions: number
}

/** What a closing freezes. Other devices read it: the names and their order stay. */
interface FrozenMoney {
  /**
   * Without the cash of credit sales, which is counted under creditCashCollections.
   */
  readonly cashSales: number
  readonly cashTransactions: number
  readonly cashRefunds: number
  readonly cashIn: number
  readonly cashOut: number
  readonly expectedCash: number
  readonly paymentBreakdown: readonly TillReceipts[]
}

/** Cash that was put into the till or taken out of it is 0 until the shift is closed, and where no closing kept it. */
type ListedShift = ShiftListRow & Pick<FrozenMoney, 'cashIn' | 'cashOut'>

/**
 * The collections aren't part of what a closing stores: they are summed for a live shift and
 * derived for a frozen one.
 */
type TillMoney = FrozenMoney & { readonly creditCashCollections: number }
/**
 * The row's expectedCash can be null before closing, so the type drops it in favour of the number
 * from the money figures.
 */
export type ShiftMoneySummary = Omit<Shift, 'expectedCash'> & TillMoney

const listed = `s.id, u.full_name AS userName, s.opening_float AS openingFloat, s.counted_cash AS countedCash,
  s.expected_cash AS expectedCash, s.variance, s.close_reason AS closeReason, s.approved_by AS approvedBy,
  s.started_at AS startedAt, s.ended_at AS endedAt, s.status`

/** A shift with the cash that its till should hold: as the ledgers have it now, or as it was when it was closed. */
export function shiftMoneySummary(db: Db, shiftId: number): ShiftMoneySummary {
  const shift = get<Shift>(
    db,
    `SELECT ${listed}, s.user_id AS userId, s.closing_note AS closingNote, s.summary_json AS summaryJson
     FROM shifts s JOIN users u ON u.id = s.user_id WHERE s.id = ?`,
    shiftId,
  )
  if (!shift) throw new Error('Shift not found')
  // The money is spread last so that its expectedCash replaces the column's. A closed shift whose
  // summary can't be read falls back to live sums.
  return { ...shift, ...(frozenMoney(shift) ?? liveMoney(db, shift)) }
}

/** A stored summary that can be read; one that can't counts as none. */
export function storedSummary<Summary>(json: string | null | undefined): Summary | undefined {
  // The cast checks nothing: a field may be missing even when the JSON is readable, which is why
  // the readers here ask for a Partial and give defaults.
  return jsonRecord(json ?? '') as Summary | undefined
}

function frozenMoney(shift: Shift): TillMoney | undefined {
  const frozen = shift.status === 'closed' ? storedSummary<Partial<FrozenMoney>>(shift.summaryJson) : undefined
  if (!frozen) return undefined
  const { cashSales = 0, cashTransactions = 0, cashRefunds = 0, cashIn = 0, cashOut = 0 } = frozen
  // The column takes precedence over the copy in the JSON, and 0 stands in when neither has a
  // value.
  const expectedCash = shift.expectedCash ?? frozen.expectedCash ?? 0
  // The collections come from turning liveMoney's sum around. Take a float of 100, sales of 500,
  // refunds of 50, 30 put in, 80 taken out and 700 expected: 700 - 100 - 500 + 50 - 30 + 80 leaves
  // 200 collected. A change to the formula for expected cash has to be made in both places.
  return {
    cashSales,
    cashTransactions,
    // Not among the frozen figures, but what the others leave of the expected cash.
    creditCashCollections: expectedCash - shift.openingFloat - cashSales + cashRefunds - cashIn + cashOut,
    cashRefunds,
    cashIn,
    cashOut,
    expectedCash,
    paymentBreakdown: frozen.paymentBreakdown ?? [],
  }
}

/** A credit sale's cash stands in both tables of payments, and counts as a collection only. */
const salePayments = `sale_payments p CROSS JOIN sales s ON s.id = p.sale_id
  WHERE p.shift_id = ?1 AND s.status = 'completed' AND NOT ${isCreditSale('s')}`
/**
 * Left open at the end: the query appends 'IN' or 'OUT'. Like salePayments it takes the shift's id
 * as ?1, so one bound value serves the whole statement.
 */
const movements = 'SELECT COALESCE(SUM(amount), 0) FROM shift_cash_movements WHERE shift_id = ?1 AND movement_type ='

/**
 * Sums the ledgers as they are now. Voiding a sale takes it out of "completed", so its cash leaves
 * these figures at the next reading, while a shift with a readable frozen summary keeps what it
 * was closed with.
 */
function liveMoney(db: Db, shift: Shift): TillMoney {
  // An aggregate without GROUP BY gives one row even for a shift without payments, which the cast
  // relies on; COALESCE makes its empty sums 0. Sales are counted DISTINCT because one sale can
  // have several payment rows.
  const cash = get(
    db,
    `SELECT COALESCE(SUM(p.amount), 0) AS cashSales, COUNT(DISTINCT p.sale_id) AS cashTransactions,
       (SELECT COALESCE(SUM(amount), 0) FROM customer_credit_payments
         WHERE shift_id = ?1 AND payment_method = 'cash') AS creditCashCollections,
       (SELECT COALESCE(SUM(cash_refund_amount), 0) FROM sale_returns
         WHERE shift_id = ?1 AND refund_method = 'cash') AS cashRefunds,
       (${movements} 'IN') AS cashIn, (${movements} 'OUT') AS cashOut
     FROM ${salePayments} AND p.payment_method = 'cash'`,
    shift.id,
  ) as Omit<TillMoney, 'expectedCash' | 'paymentBreakdown'>
  // What came in on top of the opening float. With 500 of sales, 200 collected and 30 put in, this
  // is 730; a float of 100 less 50 refunded and 80 taken out then makes 700 expected.
  const taken = cash.cashSales + cash.creditCashCollections + cash.cashIn
  return {
    ...cash,
    expectedCash: shift.openingFloat + taken - cash.cashRefunds - cash.cashOut,
    paymentBreakdown: tillReceipts(db, shift.id),
  }
}

/**
 * Takes in all payment methods, and deducts neither refunds nor till movements. Sales and credit
 * collections are grouped apart and then merged by method and label: cash sales of 300 and 200
 * with one collection of 100 become 600 in 3 transactions. A sale counts once per method and
 * label, a collection once per payment. On equal totals, a group with ordinary sales comes before
 * one with collections alone.
 */
function tillReceipts(db: Db, shiftId: number): TillReceipts[] {
  const label = `${labelOf('p.payment_method')} AS label`
  return all(
    db,
    `SELECT method, label, SUM(total) AS total, SUM(transactions) AS transactions FROM (
       SELECT p.payment_method AS method, ${label}, SUM(p.amount) AS total, COUNT(DISTINCT p.sale_id) AS transactions,
         0 AS isCredit FROM ${salePayments} GROUP BY 1, 2
       UNION ALL
       SELECT p.payment_method, ${label}, SUM(p.amount), COUNT(*), 1 FROM customer_credit_payments p
         WHERE p.shift_id = ?1 GROUP BY 1, 2)
     GROUP BY method, label ORDER BY SUM(total) DESC, MIN(isCredit)`,
    shiftId,
  )
}

function activeShift({ db, session }: Request): ShiftMoneySummary | null {
  const shift = activeShiftFor(db, session.userId)
  return shift ? shiftMoneySummary(db, shift.id) : null
}

function openShift({ db, session }: Request, input: Untrusted<{ openingFloat?: number }>): ShiftMoneySummary {
  return tx(db, () => {
    // Checked inside the transaction that inserts the shift. The other operations look a shift up
    // by its user alone, so they rely on there being one open shift for each.
    if (activeShiftFor(db, session.userId)) throw new Error('You already have an open cashier shift')
    const openingFloat = bookedAmount(input.openingFloat)
    const id = insert(db, 'shifts', { user_id: session.userId, opening_float: openingFloat, started_at: sqlTime() })
    audit(db, { user: session.userId, action: 'SHIFT_OPENED', type: 'shift', id, details: { openingFloat } })
    return shiftMoneySummary(db, id)
  })
}

function cashMovement(
  { db, session }: Request,
  input: Untrusted<{ movementType: 'IN' | 'OUT'; amount: number; reason: string }>,
): ShiftMoneySummary {
  const { userId } = session
  // The shift is found through the session and not taken from the input, so cash is booked on the
  // caller's own till.
  const shiftId = activeShiftFor(db, userId)?.id
  if (!shiftId) throw new Error('Open a cashier shift before recording till cash movement')
  const { movementType } = input
  // A wrong type is refused and not replaced by a default, since a guess could turn the direction
  // of the cash around.
  if (movementType !== 'IN' && movementType !== 'OUT') throw new Error('Choose Cash In or Cash Out')
  const amount = bookedAmount(input.amount)
  // The amount carries no sign: the type says the direction, and liveMoney adds IN and subtracts
  // OUT.
  if (amount <= 0) throw new Error('Cash movement amount must be greater than zero')
  const reason = safeText(input.reason, 'Cash movement reason', 250)
  return tx(db, () => {
    const id = recordTillMovement(db, { shiftId, userId, type: movementType, amount, reason })
    const details = { shiftId, movementType, amount, reason }
    audit(db, { user: userId, action: 'SHIFT_CASH_MOVEMENT', type: 'shift_cash_movement', id, details })
    return shiftMoneySummary(db, shiftId)
  })
}

function closeShift(
  { db, session }: Request,
  input: Untrusted<{ countedCash: number; reason?: string; note?: string }>,
): ShiftMoneySummary {
  // Reading the figures, freezing them and changing the status belong to one transaction, so that
  // the stored summary describes the till at the moment of closing.
  return tx(db, () => {
    const id = activeShiftFor(db, session.userId)?.id
    if (!id) throw new Error('No open cashier shift was found')
    const { cashSales, cashTransactions, cashRefunds, cashIn, cashOut, expectedCash, paymentBreakdown } =
      shiftMoneySummary(db, id)
    // Picked field by field, because the summary also holds the shift's own columns and the
    // derived collections, which don't belong in the stored JSON. JSON.stringify writes the keys
    // in the order given here.
    const frozen: FrozenMoney = {
      cashSales,
      cashTransactions,
      cashRefunds,
      cashIn,
      cashOut,
      expectedCash,
      paymentBreakdown,
    }
    const countedCash = bookedAmount(input.countedCash)
    // With 700 expected and 680 counted this is -20. A tolerance of 50 lets the shift close as
    // approved by the cashier, with the reason optional. A tolerance of 10 demands a reason and
    // leaves approved_by null, so the shift waits for the owner. A surplus is measured in the same
    // way as a shortage.
    const variance = countedCash - expectedCash
    const tolerance = wholeAmount(value(db, 'SELECT cash_variance_tolerance FROM business_settings WHERE id = 1'))
    const tolerated = Math.abs(variance) <= tolerance
    const reason = tolerated ? optionalText(input.reason, 250) : safeText(input.reason, 'Cash variance reason', 250)
    const note = optionalText(input.note, 500)
    // In one update: the event for other devices is made from the row at the moment that its status changes.
    update(db, 'shifts', id, {
      counted_cash: countedCash,
      expected_cash: expectedCash,
      variance,
      close_reason: reason,
      closing_note: note,
      closed_by: session.userId,
      approved_by: tolerated ? session.userId : null,
      summary_json: JSON.stringify(frozen),
      ended_at: sqlTime(),
      status: 'closed',
    })
    const details = { expectedCash, countedCash, variance, tolerance, reason, note, cashIn, cashOut }
    audit(db, { user: session.userId, action: 'SHIFT_CLOSED', type: 'shift', id, details })
    // The row is closed by now, so this answer is read back from the summary just stored.
    return shiftMoneySummary(db, id)
  })
}

/** The newest, and whatever still waits for the owner. */
function listShifts(
  { db, session }: Request,
  input: Untrusted<{ status?: 'open' | 'closed' | 'all'; from?: string; to?: string }>,
): ListedShift[] {
  // A date that isn't valid counts as not given and is not refused.
  const day = (text: unknown) => (isDateText(text) ? text : undefined)
  // Owners see the shifts of all users, others their own. The limit of 200 applies to the newest
  // shifts; closed ones without approval are added however old they are, and UNION lists a shift
  // found by both parts once. Status and dates filter both parts, so asking for open shifts shows
  // none that wait.
  const shifts = all<ShiftListRow & Pick<Shift, 'summaryJson'>>(
    db,
    `WITH asked AS NOT MATERIALIZED (
       SELECT ${listed}, s.summary_json AS summaryJson FROM shifts s JOIN users u ON u.id = s.user_id
       WHERE (?1 OR s.user_id = ?2) AND ?3 IN ('all', s.status)
         AND ${onLocalDays('s.started_at', { from: day(input.from), to: day(input.to) })}
     )
     SELECT * FROM (SELECT * FROM asked ORDER BY id DESC LIMIT 200)
     UNION SELECT * FROM asked WHERE status = 'closed' AND approvedBy IS NULL
     ORDER BY id DESC`,
    session.role === 'owner',
    session.userId,
    oneOf(['open', 'closed'], input.status, 'all'),
  )
  return shifts.map(({ summaryJson, ...shift }) => {
    const { cashIn = 0, cashOut = 0 } = storedSummary<Partial<FrozenMoney>>(summaryJson) ?? {}
    return { ...shift, cashIn, cashOut }
  })
}

function approveShift({ db, session }: Request, input: Untrusted<{ shiftId: number }>): { ok: true } {
  const id = idOf(input.shiftId)
  const status = value(db, 'SELECT status FROM shifts WHERE id = ?', id)
  if (!status) throw new Error('Shift not found')
  if (status !== 'closed') throw new Error('Close the shift before approval')
  tx(db, () => {
    // Filling approved_by is what ends the wait in listShifts; the counted cash, variance and
    // frozen figures stay as they were.
    update(db, 'shifts', id, { approved_by: session.userId })
    audit(db, { user: session.userId, action: 'SHIFT_APPROVED', type: 'shift', id })
  })
  return { ok: true }
}

/**
 * Access by role alone. Which shifts a salesperson reaches is settled inside the operations,
 * through the session's user.
 */
const cashiers: Access = { roles: ['owner', 'salesperson'] }

export const shiftOperations = {
  activeShift: operation(cashiers, activeShift),
  openShift: operation(cashiers, openShift),
  cashMovement: operation(cashiers, cashMovement),
  closeShift: operation(cashiers, closeShift),
  listShifts: operation(cashiers, listShifts),
  approveShift: operation({ roles: ['owner'] }, approveShift),
}
