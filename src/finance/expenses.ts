/*
 * Records, corrects, voids and lists expenses, for the owner alone. Input is first read into
 * checked values; the ledger functions then post or reverse them inside a transaction that also
 * writes the audit entry. A posted expense is not edited: a correction keeps both sets of values
 * as a revision, reverses the old expense and posts a new one with its own id. Cash from a till is
 * tied to a shift, which is chosen when the expense is created and carried over by a correction.
 */
import { verifyCurrentOwner } from '../auth/approval.ts'
import { activePaymentMethod, type PaymentMethodCode, paymentMethodCodes } from '../business/paymentMethods.ts'
import { localDateIso, sqlTime } from '../db/clock.ts'
import { type DayRange, isDateText } from '../db/localDay.ts'
import { all, type Db, insert, tx, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asNumber, idOf, oneOf, optionalText, plausibleAmount, reportRange, safeText } from '../gateway/input.ts'
import { onValue, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { activeShiftFor, openShiftById } from '../sales/till.ts'
import { type Page, type PageInput, readPage } from '../shared/paging.ts'
import { activeCategory } from './categories.ts'
import { type ExpenseValues, expenseTillReason, findExpense, postExpense, reverseExpense } from './ledger.ts'

/**
 * As it arrives from the caller: numbers may be text, and the optional fields are settled while
 * reading.
 */
interface ExpenseInput {
  readonly expenseDate?: string
  readonly categoryId: number | string
  readonly amount: number | string
  readonly paymentMethod?: string
  readonly reference?: string
  readonly description?: string
}

/** The values of a new or corrected expense, and the name of its category. */
function readExpense(db: Db, input: Untrusted<ExpenseInput>, usualDate: string): [ExpenseValues, category: string] {
  // Fractions are cut off, not rounded: 12.9 becomes 12, and 0.5 becomes 0 and is refused.
  const amount = Math.trunc(asNumber(input.amount))
  if (!Number.isFinite(amount) || amount <= 0) throw new Error('Expense amount must be greater than zero')
  // This holds for corrections too: if the old category has been disabled since, the corrected
  // expense needs an active one.
  const category = activeCategory(db, idOf(input.categoryId), 'Expense category is required')
  const method = activePaymentMethod(db, oneOf(paymentMethodCodes, input.paymentMethod, 'cash'))
  // The label of the payment method is kept with the expense beside its code, so the list can show
  // it without looking the method up. A date that is missing or malformed gives way to the usual
  // one: today for a new expense, the old date for a correction.
  const values = {
    expenseDate: isDateText(input.expenseDate) ? input.expenseDate : usualDate,
    categoryId: category.id,
    amount: plausibleAmount(amount),
    paymentMethod: method.code,
    paymentMethodLabel: method.label,
    reference: optionalText(input.reference, 100),
    description: optionalText(input.description, 500),
  }
  return [values, category.name]
}

/** Any cashier's open till, else the owner's own. What it holds is not asked: the owner may take it below zero. */
function payingTill(db: Db, userId: number, asked: unknown): number {
  // No id, or one that is not above zero, means the owner's own till. An id that is given but
  // names no open till is refused; the owner's till doesn't step in for it.
  const shiftId = asNumber(asked)
  const shift = shiftId > 0 ? openShiftById(db, idOf(shiftId)) : activeShiftFor(db, userId)
  if (!shift) throw new Error('Choose an open cashier till before paying this expense from cash')
  return shift.id
}

function createExpense(
  { db, session: { userId } }: Request,
  input: Untrusted<ExpenseInput & { fromTill?: boolean; shiftId?: number | string }>,
): { id: number } {
  const [values, category] = readExpense(db, input, localDateIso())
  const fromTill = Boolean(input.fromTill)
  // Checked before a till is looked up, so that another payment method can't be booked against a
  // till's cash.
  if (fromTill && values.paymentMethod !== 'cash') throw new Error('Only a cash expense can be paid from the till')
  // Null marks an expense that no till paid, even if its method is cash.
  const shiftId = fromTill ? payingTill(db, userId, input.shiftId) : null
  return tx(db, () => {
    const id = postExpense(db, values, { userId, shiftId, tillReason: expenseTillReason(category, values.description) })
    const { amount, paymentMethod, paymentMethodLabel, expenseDate, reference, description } = values
    const paid = { amount, paymentMethod, paymentMethodLabel }
    // Records the category by name, so the audit entry stays readable after a later rename.
    const details = { category, ...paid, expenseDate, reference, description, fromTill, shiftId }
    audit(db, { user: userId, action: 'EXPENSE_RECORDED', type: 'expense', id, details })
    return { id }
  })
}

/** Reverses the expense and posts another in its place, through the same till, be it open or closed. */
function correctExpense(
  { db, session }: Request,
  input: Untrusted<ExpenseInput & { id: number; reason: string }>,
): { ok: true; id: number; replaces: number } {
  const { userId } = session
  const reason = safeText(input.reason, 'Correction reason', 250)
  const expense = findExpense(db, idOf(input.id))
  if (expense.status === 'voided') throw new Error('Voided expenses cannot be corrected')
  const before = expense.values
  // Unless a valid date is given, the expense keeps its old one and so stays in its period.
  const [after, category] = readExpense(db, input, before.expenseDate)
  // The replacement goes through the same till, and only cash can do that.
  if (expense.fromTill && after.paymentMethod !== 'cash')
    throw new Error('An expense paid from the till must remain a cash expense')
  return tx(db, () => {
    // First, because the journal's event of the reversal reads the new amount from it.
    insert(db, 'expense_revisions', {
      expense_id: expense.id,
      old_values: JSON.stringify(before),
      new_values: JSON.stringify(after),
      reason,
      changed_by: userId,
      created_at: sqlTime(),
    })
    // Old and new amounts are booked in full, not as a difference: an expense of 500 corrected to
    // 300 puts 500 back and then takes 300.
    reverseExpense(db, expense, {
      session,
      reason: `Correction · ${reason}`,
      tillReason: `Expense correction reversal · ${reason}`,
    })
    // The shift comes from the old expense and not from the input, so a correction can't move an
    // expense into or out of a till.
    const id = postExpense(db, after, {
      userId,
      shiftId: expense.shiftId,
      corrects: expense,
      tillReason: `Corrected expense · ${category} · ${reason}`,
    })
    const details = { reason, before, after, replacementExpenseId: id, accountingTreatment: 'reversal_and_replacement' }
    // Filed under the corrected expense, as its revision is; the details lead to the replacement.
    audit(db, { user: userId, action: 'EXPENSE_CORRECTED', type: 'expense', id: expense.id, details })
    // The id is that of the replacement, so a caller that goes on working with the expense must
    // switch to it.
    return { ok: true, id, replaces: expense.id }
  })
}

/**
 * Asks for the owner's password again, which a correction doesn't, and posts nothing in place of
 * the expense.
 */
function voidExpense(
  { db, session }: Request,
  input: Untrusted<{ id: number; reason: string; password: string }>,
): { ok: true } {
  const { userId } = session
  const reason = safeText(input.reason, 'Void reason', 250)
  verifyCurrentOwner(db, userId, input.password)
  const expense = findExpense(db, idOf(input.id))
  if (expense.status === 'voided') throw new Error('Expense is already voided')
  return tx(db, () => {
    // A till that is counted and closed takes no cash back.
    const tillIsOpen = expense.shiftId !== null && openShiftById(db, expense.shiftId) !== undefined
    // Without a till reason the reversal is made with no cash going back to a till. That is so for
    // a closed till and for an expense that no till paid.
    const tillReason = tillIsOpen ? `Voided expense reversal · ${reason}` : undefined
    reverseExpense(db, expense, { session, reason, tillReason })
    // Here fromTill tells how the expense was paid, not whether the cash went back.
    const details = { reason, amount: expense.values.amount, fromTill: expense.fromTill }
    audit(db, { user: userId, action: 'EXPENSE_VOIDED', type: 'expense', id: expense.id, details })
    return { ok: true }
  })
}

interface ExpenseRevision {
  readonly id: number
  readonly oldValues: ExpenseValues
  readonly newValues: ExpenseValues
  readonly reason: string
  readonly changedBy: string
  readonly createdAt: string
}

/** A revision belongs to the expense that was corrected, not to its replacement. */
function listRevisions({ db }: Request, expenseId: unknown): ExpenseRevision[] {
  // Both sets of values are stored as JSON text and parsed for each row. The highest id comes
  // first, so the latest correction leads.
  return all<Omit<ExpenseRevision, 'oldValues' | 'newValues'> & { oldValues: string; newValues: string }>(
    db,
    `SELECT r.id, r.old_values AS oldValues, r.new_values AS newValues, r.reason, u.full_name AS changedBy,
       r.created_at AS createdAt
     FROM expense_revisions r JOIN users u ON u.id = r.changed_by WHERE r.expense_id = ? ORDER BY r.id DESC`,
    idOf(expenseId),
  ).map((row) => ({ ...row, oldValues: JSON.parse(row.oldValues), newValues: JSON.parse(row.newValues) }))
}

/**
 * Voided expenses stay in the list with their status, reason and time. The label falls back to the
 * method's code where none was stored.
 */
interface ExpenseListRow {
  readonly id: number
  readonly expenseDate: string
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly reference: string | null
  readonly description: string | null
  readonly status: 'posted' | 'voided'
  readonly fromTill: 0 | 1
  readonly shiftId: number | null
  readonly voidReason: string | null
  readonly voidedAt: string | null
  readonly createdAt: string
  readonly category: string
  readonly recordedBy: string
  readonly voidedBy: string | null
}

/** The expenses come first: their dates' index gives both the period and the order. */
const matching = `FROM expenses e
  CROSS JOIN expense_categories c ON c.id = e.category_id
  CROSS JOIN users u ON u.id = e.recorded_by
  WHERE e.expense_date BETWEEN ?1 AND ?2 AND (?3 = 0 OR e.category_id = ?3)
    AND (?4 = '' OR holds_typed(?4, c.name, e.description, e.reference, u.full_name))`

function listExpenses(
  { db }: Request,
  input: Untrusted<PageInput & Partial<DayRange> & { categoryId?: number | string }>,
): Page<ExpenseListRow> {
  const { from, to } = reportRange(input)
  const { search, page, pageSize, offset } = readPage(input)
  // The order must match ?1 to ?4 in the shared condition. A category of 0 or an empty search
  // switches that filter off.
  const filters = [from, to, idOf(input.categoryId), search]
  // The id settles the order among expenses of one date; without it, a row could show up on two
  // pages or on none.
  const rows = all<ExpenseListRow>(
    db,
    `SELECT e.id, e.expense_date AS expenseDate, e.amount, e.payment_method AS paymentMethod,
       COALESCE(e.payment_method_label, e.payment_method) AS paymentMethodLabel, e.reference, e.description, e.status,
       e.from_till AS fromTill, e.shift_id AS shiftId, e.void_reason AS voidReason, e.voided_at AS voidedAt,
       e.created_at AS createdAt, c.name AS category, u.full_name AS recordedBy,
       (SELECT full_name FROM users WHERE id = e.voided_by) AS voidedBy
     ${matching} ORDER BY e.expense_date DESC, e.id DESC LIMIT ?5 OFFSET ?6`,
    ...filters,
    pageSize,
    offset,
  )
  // Counts with the same filters but without the page limit: with 45 matches and pages of 20, the
  // third page has 5 rows and the total is still 45.
  return { rows, total: value<number>(db, `SELECT COUNT(*) ${matching}`, ...filters) ?? 0, page, pageSize }
}

/**
 * Updating runs the correction, so it answers with a new id. The revisions take a bare expense id
 * instead of an object.
 */
export const expenseOperations = {
  createExpense: operation({ roles: ['owner'] }, createExpense),
  updateExpense: operation({ roles: ['owner'] }, correctExpense),
  voidExpense: operation({ roles: ['owner'] }, voidExpense),
  revisions: onValue<number>()({ roles: ['owner'] }, listRevisions),
  listExpenses: operation({ roles: ['owner'] }, listExpenses),
}
