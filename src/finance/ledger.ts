import { noteOwnerExpenseReversalV24 } from '../auth/managed/proofs.ts'
import { baseCurrency, type CurrencyUnit } from '../business/money/currencies.ts'
import { recordMoneySnapshotV24 } from '../business/money/snapshots.ts'
import type { PaymentMethodCode } from '../business/paymentMethods.ts'
import { now, sqlTime } from '../db/clock.ts'
import { type Db, get, insert, update } from '../db/sql.ts'
import { recordTillMovement } from '../sales/till.ts'
import { minorToDecimalStringV24 } from '../shared/money.ts'
import type { Session } from '../shared/session.ts'

/* An expense is posted once and can only be reversed. Every road into the ledger leads through here. */

/** Revisions keep these as JSON, in this order. */
export interface ExpenseValues {
  readonly expenseDate: string
  readonly categoryId: number
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly description: string | null
}

interface Expense {
  readonly id: number
  readonly values: ExpenseValues
  readonly status: 'posted' | 'voided'
  readonly fromTill: boolean
  /** The till of this computer that paid it. An expense from another computer's till has none here. */
  readonly shiftId: number | null
}

export function findExpense(db: Db, id: number): Expense {
  const row = get<ExpenseValues & Pick<Expense, 'status' | 'shiftId'> & { fromTill: 0 | 1 }>(
    db,
    `SELECT expense_date AS expenseDate, category_id AS categoryId, amount, payment_method AS paymentMethod,
       COALESCE(payment_method_label, payment_method) AS paymentMethodLabel, reference, description, status,
       from_till AS fromTill, shift_id AS shiftId
     FROM expenses WHERE id = ?`,
    id,
  )
  if (!row) throw new Error('Expense not found')
  const { status, fromTill, shiftId, ...values } = row
  return { id, values, status, fromTill: fromTill === 1, shiftId }
}

/** The currency in which expenses and advances are frozen. */
export function ledgerCurrency(db: Db): CurrencyUnit {
  return baseCurrency(db, 'Configure the business base currency')
}

/** What the till's list says of a new expense. */
export function expenseTillReason(category: string, description: string | null): string {
  return `Expense · ${category}${description ? ` · ${description}` : ''}`
}

interface Posting {
  readonly userId: number
  /** The till that pays, if one does. */
  readonly shiftId: number | null
  readonly tillReason: string
  /** The reversed expense whose place it takes. */
  readonly corrects?: Expense
}

/** Writes the expense, the cash that leaves its till and its frozen value, inside the caller's transaction. */
export function postExpense(db: Db, values: ExpenseValues, { userId, shiftId, tillReason, corrects }: Posting): number {
  const { amount } = values
  const fromTill = corrects?.fromTill ?? shiftId !== null
  const time = sqlTime()
  const id = insert(db, 'expenses', {
    expense_date: values.expenseDate,
    category_id: values.categoryId,
    amount,
    payment_method: values.paymentMethod,
    payment_method_label: values.paymentMethodLabel,
    reference: values.reference,
    description: values.description,
    recorded_by: userId,
    status: 'posted',
    shift_id: shiftId,
    from_till: fromTill,
    correction_of_expense_id: corrects?.id,
    updated_at: time,
    created_at: time,
  })
  if (fromTill && shiftId !== null)
    recordTillMovement(db, { shiftId, userId, type: 'OUT', amount, reason: tillReason, expenseId: id })
  freezeMoney(db, id, amount)
  return id
}

/** An advance takes an expense as evidence only with this record of its currency. */
export function freezeMoney(db: Db, expenseId: number, amount: number): void {
  const base = ledgerCurrency(db)
  recordMoneySnapshotV24(db, {
    ownerType: 'expense',
    ownerId: expenseId,
    componentKey: 'total',
    originalCurrency: base.code,
    originalAmount: minorToDecimalStringV24(amount, base.decimalPrecision),
    rateEffectiveAt: now().toISOString(),
    rateSource: 'MANUAL',
  })
}

interface Reversal {
  /** The owner's. */
  readonly session: Session
  readonly reason: string
  /** The words under which the cash goes back into its till; without them it stays out. */
  readonly tillReason: string | undefined
}

/** Takes an expense out of the books, for a void or a correction, inside the caller's transaction. */
export function reverseExpense(db: Db, expense: Expense, { session, reason, tillReason }: Reversal): void {
  const { id, fromTill, shiftId, values } = expense
  const { userId } = session
  const time = sqlTime()
  noteOwnerExpenseReversalV24(db, session, id, reason)
  update(db, 'expenses', id, {
    status: 'voided',
    void_reason: reason,
    voided_by: userId,
    voided_at: time,
    updated_at: time,
  })
  if (fromTill && shiftId !== null && tillReason !== undefined)
    recordTillMovement(db, { shiftId, userId, type: 'IN', amount: values.amount, reason: tillReason, expenseId: id })
}
