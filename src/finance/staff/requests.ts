/*
 * Takes a staff expense from the employee's entry to a posted expense in the ledger. Depending on
 * the policy's mode, an entry is posted at once or waits as pending until the owner decides; an
 * approved one is posted only when the employee reports it paid. Both roads end in the same
 * payment step, which checks the till, posts to the ledger and links the request to its expense.
 * Status changes run in a transaction with their audit entry, and repeated calls are answered from
 * the stored request. The history shows requests together with later corrections of their
 * expenses.
 */
import { activePaymentMethod, type PaymentMethodCode, paymentMethodCodes } from '../../business/paymentMethods.ts'
import { idInAnyCase } from '../../db/anyCase.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText, isAmong, plausibleAmount } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { activeShiftFor } from '../../sales/till.ts'
import { isStillValid } from '../../shared/expenseRequests.ts'
import { activeCategory, insertCategory } from '../categories.ts'
import { expenseTillReason, postExpense } from '../ledger.ts'
import { checkedText, normalized, positiveWhole } from './input.ts'
import {
  isMethodEnabled,
  ownTill,
  policyFor,
  remainingToday,
  type StaffExpenseMode,
  type StaffOperatingPolicy,
  savePolicy,
  staffOperatingPolicyV24,
  staffOptions,
  staffExpenseEntity as type,
} from './policy.ts'

/** What an employee spends, or asks to. */
interface Spending {
  readonly categoryId: number
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly description: string | null
  readonly reference: string | null
}

interface StaffExpenseRequest extends Spending {
  readonly id: number
  readonly userId: number
  /**
   * The day of the request until it is paid; then pay overwrites it with the day of posting.
   */
  readonly expenseDate: string
  /**
   * The policy's mode when the request was recorded. A later change of policy doesn't alter it.
   */
  readonly mode: StaffExpenseMode
  /**
   * A pending request becomes approved or rejected, and only an approved one becomes posted.
   * Outside approval mode the row starts as posted.
   */
  readonly status: 'pending' | 'approved' | 'rejected' | 'posted'
  readonly expenseId: number | null
  readonly createdAt: string
  readonly decisionNote: string | null
}

/**
 * The flag is present only when the call found the request already stored and wrote nothing.
 */
type Outcome = Pick<StaffExpenseRequest, 'id' | 'status' | 'expenseId'> & { readonly alreadyRecorded?: true }

/**
 * Each name carries the prefix r, so a query that uses this list must give the requests table that
 * alias.
 */
const columns = `r.id, r.user_id AS userId, r.category_id AS categoryId, r.amount, r.expense_date AS expenseDate,
  r.payment_method AS paymentMethod, r.description, r.reference, r.mode, r.status, r.expense_id AS expenseId,
  r.created_at AS createdAt, r.decision_note AS decisionNote`

/**
 * The column name goes into the SQL text itself, so its type must stay a fixed set of names; the
 * key is bound as a parameter.
 */
function findRequest(db: Db, by: 'id' | 'request_key', key: number | string) {
  return get<StaffExpenseRequest & { decidedBy: number | null }>(
    db,
    `SELECT ${columns}, r.decided_by AS decidedBy FROM staff_operating_requests_v24 r WHERE r.${by} = ?`,
    key,
  )
}

function repeated({ id, expenseId, status }: StaffExpenseRequest): Outcome {
  return { id, expenseId, status, alreadyRecorded: true }
}

interface RecordInput {
  /**
   * The caller picks one per expense and sends the same one when it retries. A retry then returns
   * the first outcome instead of spending twice.
   */
  readonly requestKey: string
  readonly categoryId: number
  readonly amount: number
  readonly paymentMethod?: string
  readonly description?: string
  readonly reference?: string
}

/**
 * Shared by the first recording and the replay, so an omitted method matches the 'cash' that was
 * stored for it.
 */
const methodOf = (input: Untrusted<RecordInput>) => asText(input.paymentMethod) || 'cash'

/**
 * Answers a key that is already in use. Texts are normalized before comparing because they were
 * stored that way: ' taxi ' repeats 'taxi'. The status returned is the present one, so a retry may
 * find its request approved meanwhile.
 */
function replay(earlier: StaffExpenseRequest, userId: number, input: Untrusted<RecordInput>): Outcome {
  if (earlier.userId !== userId) throw new Error('Expense request belongs to another employee')
  const isSame =
    earlier.categoryId === asNumber(input.categoryId) &&
    earlier.amount === asNumber(input.amount) &&
    earlier.paymentMethod === methodOf(input) &&
    earlier.description === normalized(input.description) &&
    earlier.reference === normalized(input.reference)
  if (!isSame) throw new Error('This request identifier was already used for different expense details')
  return repeated(earlier)
}

/**
 * Makes its checks before anything is written. In approval mode it asks for neither an open till
 * nor the limits, since no money moves yet.
 */
function readSpending(db: Db, userId: number, policy: StaffOperatingPolicy, input: Untrusted<RecordInput>): Spending {
  const categoryId = positiveWhole(input.categoryId, 'Category')
  const amount = positiveWhole(input.amount, 'Expense amount')
  activeCategory(db, categoryId, 'Select an active category')
  const paymentMethod = methodOf(input)
  if (!isAmong(policy.allowedPaymentMethods, paymentMethod))
    throw new Error('Payment method is not authorized by Owner')
  if (!isMethodEnabled(db, paymentMethod)) throw new Error('Company payment method is currently unavailable')
  // Asks only that a till be open; whether it holds enough is checked in pay.
  if (paymentMethod === 'cash' && policy.mode !== 'approval' && !activeShiftFor(db, userId))
    throw new Error('Open your own cash till before recording a cash expense')
  const description = checkedText(input.description, 'Explanation', 500)
  const reference = checkedText(input.reference, 'Payment reference', 100)
  if (policy.requireReference && !reference) throw new Error('Receipt or payment reference is required')
  // With limits of 5000 per expense and 10000 per day, and 8000 already spent, 3000 fails on the
  // day's remainder of 2000, while exactly 2000 passes. The request being recorded isn't in that
  // sum yet.
  if (policy.mode === 'limit') {
    if (amount > policy.maxPerExpense) throw new Error('Amount exceeds the per-expense limit')
    if (amount > remainingToday(db, userId, policy)) throw new Error('Daily expense limit reached on this workstation')
  }
  return { categoryId, amount: plausibleAmount(amount), paymentMethod, description, reference }
}

function record({ db, session }: Request, input: Untrusted<RecordInput>): Outcome {
  const { userId } = session
  const requestKey = asText(input.requestKey)
  // A UUID of 36 characters fits.
  if (!/^[A-Za-z0-9-]{16,90}$/.test(requestKey)) throw new Error('Invalid expense request identifier')
  return tx(db, () => {
    // Before the policy is asked: what was recorded stays recorded, whatever the owner has changed since.
    const earlier = findRequest(db, 'request_key', requestKey)
    if (earlier) return replay(earlier, userId, input)
    const policy = policyFor(db, session)
    const spending = readSpending(db, userId, policy, input)
    const { categoryId, amount } = spending
    const status = policy.mode === 'approval' ? 'pending' : 'posted'
    // The row goes in before the expense exists, because pay needs its id for the audit entry and
    // for the link back. Both belong to one transaction, so a row marked posted doesn't remain if
    // pay throws.
    const id = insert(db, 'staff_operating_requests_v24', {
      request_key: requestKey,
      user_id: userId,
      category_id: categoryId,
      amount,
      expense_date: localDateIso(),
      payment_method: spending.paymentMethod,
      description: spending.description,
      reference: spending.reference,
      mode: policy.mode,
      policy_revision: policy.revision,
      status,
      created_at: sqlTime(),
    })
    if (status === 'posted') return pay(db, { id, userId, ...spending })
    audit(db, { user: userId, action: 'STAFF_EXPENSE_APPROVAL_REQUESTED', type, id, details: { amount, categoryId } })
    return { id, status, expenseId: null }
  })
}

/** Posts a request as today's expense. Cash leaves the employee's own till, and never more than that holds. */
function pay(db: Db, request: Spending & { id: number; userId: number }): Outcome {
  const { id, userId, categoryId, amount, paymentMethod, reference, description } = request
  // Checked again although recording did so: between a request and its payment the owner may have
  // retired the category.
  const category = activeCategory(db, categoryId, 'Select an active expense category').name
  if (!isAmong(paymentMethodCodes, paymentMethod)) throw new Error('Invalid company payment method')
  // Only cash involves the till. For other methods shiftId stays null, and postExpense then
  // records no till movement.
  const till = paymentMethod === 'cash' ? ownTill(db, userId) : undefined
  // A till holding 1000 can pay 1000 but not 1001. Without an open till the cash is 0, so any
  // amount is refused here.
  if (till && till.cash < amount) throw new Error('Insufficient cash or no open till belonging to this employee')
  const shiftId = till?.shiftId ?? null
  const paymentMethodLabel = activePaymentMethod(db, paymentMethod).label
  const expenseDate = localDateIso()
  const expenseId = postExpense(
    db,
    { expenseDate, categoryId, amount, paymentMethod, paymentMethodLabel, reference, description },
    { userId, shiftId, tillReason: expenseTillReason(category, description) },
  )
  const details = { requestId: id, category, amount, paymentMethod, shiftId }
  // The audit id here is the expense's, whereas the entries for asking and deciding carry the
  // request's. The requestId in the details joins them.
  audit(db, { user: userId, action: 'STAFF_OPERATING_EXPENSE_POSTED', type, id: expenseId, details })
  update(db, 'staff_operating_requests_v24', id, {
    status: 'posted',
    expense_id: expenseId,
    expense_date: expenseDate,
    posted_at: sqlTime(),
  })
  return { id, status: 'posted', expenseId }
}

/**
 * Only records the owner's answer. Approval posts no expense and takes no cash; that waits for
 * finalize.
 */
function decide(
  { db, session }: Request,
  input: Untrusted<{ requestId: number; decision: 'approve' | 'reject'; note?: string }>,
): Pick<Outcome, 'id' | 'status'> {
  const id = positiveWhole(input.requestId, 'Request')
  if (input.decision !== 'approve' && input.decision !== 'reject') throw new Error('Invalid approval action')
  const status = input.decision === 'approve' ? 'approved' : 'rejected'
  const note = checkedText(input.note, 'Decision note', 300)
  return tx(db, () => {
    const request = findRequest(db, 'id', id)
    // Read inside the transaction, so a second decision on the same request finds it no longer
    // pending. An unknown id gives undefined and ends in the same error.
    if (request?.status !== 'pending') throw new Error('Expense is no longer awaiting approval')
    update(db, 'staff_operating_requests_v24', id, {
      status,
      decided_by: session.userId,
      decided_at: sqlTime(),
      decision_note: note,
    })
    const action = status === 'approved' ? 'STAFF_EXPENSE_APPROVED' : 'STAFF_EXPENSE_REJECTED'
    const details = { employeeId: request.userId, amount: request.amount, note }
    audit(db, { user: session.userId, action, type, id, details })
    return { id, status }
  })
}

/** The employee has paid what the owner approved. The approval stands in the place of the limits. */
function finalize({ db, session }: Request, input: Untrusted<{ requestId: number }>): Outcome {
  const id = positiveWhole(input.requestId, 'Expense request')
  return tx(db, () => {
    // The policy is asked as it stands now: an employee whose role has been switched off can't pay
    // even an approved request.
    const policy = policyFor(db, session)
    const request = findRequest(db, 'id', id)
    // Another employee's request gets the same answer as one that doesn't exist.
    if (request?.userId !== session.userId) throw new Error('Expense request not found')
    // Must come before the test for approval, which a posted request would fail; a repeated call
    // gets its expense back instead of an error.
    if (request.status === 'posted') return repeated(request)
    if (request.status !== 'approved' || !request.decidedBy) throw new Error('Owner approval is required before paying')
    if (!policy.allowedPaymentMethods.includes(request.paymentMethod))
      throw new Error('Payment method no longer permitted')
    // The date is still that of the request, because pay has not yet replaced it.
    if (!isStillValid(request.expenseDate, localDateIso()))
      throw new Error('This approval has expired; request approval again')
    return pay(db, request)
  })
}

/**
 * How expenses stand after the owner's last correction, by the first of each. A correction voids one and posts another:
 * to whoever spent the money that is no void, and he would record it again.
 */
function latestVersions(db: Db, expenseIds: readonly (number | null)[]) {
  // Each id starts as its own first version and the recursion follows the corrections: if 15
  // corrects 12 and 19 corrects 15, then 12 yields rows for 12, 15 and 19. Null ids match no
  // expense and drop out.
  const versions = all<{ first: number; status: 'posted' | 'voided'; amount: number; voidReason: string | null }>(
    db,
    `WITH RECURSIVE corrections AS MATERIALIZED (
       SELECT id, correction_of_expense_id AS corrected FROM expenses WHERE correction_of_expense_id IS NOT NULL
     ), versions (first, id) AS (
       SELECT value, value FROM json_each(?)
       UNION ALL SELECT v.first, c.id FROM versions v JOIN corrections c ON c.corrected = v.id
     )
     SELECT v.first, e.status, e.amount, e.void_reason AS voidReason FROM versions v JOIN expenses e ON e.id = v.id
     ORDER BY e.status = 'posted', e.id`,
    JSON.stringify(expenseIds),
  )
  // A Map keeps the last entry for a repeated key, so the query's order decides: voided rows come
  // first and posted ones last, then by id. If all versions are voided, the one with the highest
  // id stands.
  return new Map(versions.map(({ first, ...latest }) => [first, latest]))
}

/** The newest, and whatever still waits for a decision or to be paid. */
function history({ db, session }: Request) {
  // The owner sees everyone's requests, others only their own. UNION also removes the duplicates
  // when an open request is among the newest 300.
  const requests = all<StaffExpenseRequest & { staffName: string; category: string }>(
    db,
    `WITH asked AS NOT MATERIALIZED (
       SELECT ${columns}, u.full_name AS staffName, c.name AS category
       FROM staff_operating_requests_v24 r
       JOIN users u ON u.id = r.user_id
       JOIN expense_categories c ON c.id = r.category_id
       WHERE ?1 OR r.user_id = ?2
     )
     SELECT * FROM (SELECT * FROM asked ORDER BY id DESC LIMIT 300)
     UNION SELECT * FROM asked WHERE status IN ('pending', 'approved')
     ORDER BY id DESC`,
    session.role === 'owner',
    session.userId,
  )
  const latest = latestVersions(
    db,
    requests.map(({ expenseId }) => expenseId),
  )
  // The order of the spreads matters: the expense's status, amount and void reason replace the
  // request's. A request for 500 corrected to 450 shows as posted with 450, and one voided
  // outright shows as voided, a status the request's own row doesn't take. Without an expense
  // nothing is replaced.
  return requests.map((request) => ({ ...request, voidReason: null, ...latest.get(request.expenseId ?? 0) }))
}

function createCategory({ db, session }: Request, input: Untrusted<{ name: string }>): { id: number; name: string } {
  if (!policyFor(db, session).staffCanCreateCategory) throw new Error('Only the Owner may create expense categories')
  const name = checkedText(input.name, 'Category name', 100)
  if (!name) throw new Error('Category name is required')
  return tx(db, () => {
    // Looked up in the same transaction as the insert. The message quotes the name as stored,
    // which may differ from what was typed.
    const twin = idInAnyCase(db, 'expense_categories', name)
    if (twin !== undefined)
      throw new Error(`Category already exists: ${value(db, 'SELECT name FROM expense_categories WHERE id = ?', twin)}`)
    const id = insertCategory(db, name, session.userId)
    audit(db, { user: session.userId, action: 'STAFF_EXPENSE_CATEGORY_CREATED', type, id, details: { name } })
    return { id, name }
  })
}

const staff = ['salesperson', 'housekeeper'] as const

/**
 * The owner sets the policy and decides, while only staff record and finalize, so the owner's free
 * pass in the policy check never leads to posting here.
 */
export const staffOperating = {
  policy: operation({ roles: ['owner'] }, ({ db }) => staffOperatingPolicyV24(db)),
  savePolicy: operation({ roles: ['owner'] }, savePolicy),
  options: operation({ roles: ['owner', ...staff] }, staffOptions),
  createCategory: operation({ roles: staff }, createCategory),
  record: operation({ roles: staff }, record),
  finalize: operation({ roles: staff }, finalize),
  history: operation({ roles: ['owner', ...staff] }, history),
  decide: operation({ roles: ['owner'] }, decide),
}
