/*
 * Lets the owner hand out purchasing advances, and lets the owner or the employee concerned settle
 * them by evidence of a purchase or, for the owner, by returned money. A command reads its
 * untrusted input, looks for an earlier writing of the same request, tests the rest against the
 * database, and then writes a row and an audit entry. Till money also gets a movement on an open
 * shift. Command and answer share one transaction, so a late failure also undoes what was written
 * before it.
 */
import { activeRoleOf } from '../../auth/activeRole.ts'
import { scopeColumns } from '../../business/scope.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, insert, tx, unlessTaken } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { fingerprintOf, writtenBefore } from '../../gateway/fingerprint.ts'
import { asText, isAmong, plausibleAmount } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { openShiftById, recordTillMovement } from '../../sales/till.ts'
import { ledgerCurrency } from '../ledger.ts'
import { advancesOf, localScope, transferMethods } from './balances.ts'
import { checkEvidence, type Evidence, evidenceCandidates, evidenceKinds } from './evidence.ts'
import { remotePurchasingAdvancesV12 } from './received.ts'

/* Money handed to an employee to buy with is no expense: it stays unsettled until it is shown spent, or comes back. */

function requiredText(input: unknown, name: string, max = 240): string {
  // Anything but a string counts as empty. The limit applies after trimming, and a text that is
  // too long gets the same message as a missing one.
  const text = typeof input === 'string' ? input.trim() : ''
  if (!text || text.length > max) throw new Error(`${name} is required`)
  return text
}

/** Amounts and ids alike: a number, never a text. */
function positiveInteger(input: unknown): number {
  if (typeof input !== 'number' || !Number.isSafeInteger(input) || input <= 0)
    throw new Error('Amount must be positive integer minor units')
  return input
}

/**
 * Throws for a user without an active role. It is used for the caller, and in issue also for the
 * employee who is to receive the money.
 */
function activeRole(db: Db, userId: number): string {
  const role = activeRoleOf(db, userId)
  if (!role) throw new Error('Active business employee required')
  return role
}

/** The employee to whose own advances and records the caller is kept. The owner is kept to none. */
function ownOnly({ db, session }: Request): number | undefined {
  // The result serves twice: as the filter for advancesOf, where undefined means everybody, and as
  // the test for the owner.
  return activeRole(db, session.userId) === 'owner' ? undefined : session.userId
}

function view(request: Request) {
  const { db, session } = request
  const employeeId = ownOnly(request)
  const base = ledgerCurrency(db)
  // The lists of employees and open shifts only serve to fill in the owner's forms; others get
  // them empty, without a query.
  const forOwner = (sql: string) => (employeeId === undefined ? all<{ id: number; name: string }>(db, sql) : [])
  return {
    localOnly: true,
    rows: [...advancesOf(db, localScope(db), { employeeId }), ...remotePurchasingAdvancesV12(db, session.userId)],
    currencyCode: base.code,
    currencyPrecision: base.decimalPrecision,
    employees: forOwner('SELECT id, full_name AS name FROM users WHERE is_active = 1 ORDER BY full_name'),
    shifts: forOwner(
      "SELECT s.id, u.full_name AS name FROM shifts s JOIN users u ON u.id = s.user_id WHERE s.status = 'open'",
    ),
    ...evidenceCandidates(db, employeeId),
  }
}

interface Transfer {
  readonly method: string
  readonly shiftId: unknown
  readonly amount: number
  readonly reference: string
}

/** Money changes hands. Only a till keeps a record of that here: answers its movement. */
function transfer({ db, session }: Request, type: 'IN' | 'OUT', { method, amount, ...rest }: Transfer): number | null {
  // The method is tested before anything else, so an unknown one never passes as a transfer
  // without a till.
  if (!isAmong(transferMethods, method)) throw new Error('Choose the actual transfer method')
  // For the other methods null is stored as the cash movement, and the shift is not looked at.
  if (method !== 'till') return null
  const shiftId = positiveInteger(rest.shiftId)
  // A shift can close between the drawing of the form and its sending, so it is looked up again
  // here.
  if (!openShiftById(db, shiftId)) throw new Error('Choose an open cashier till')
  const reason = `Purchasing advance custody · ${rest.reference}`
  return recordTillMovement(db, { shiftId, userId: session.userId, type, amount, reason })
}

interface CommandInput {
  readonly amountMinor: number
  readonly reference: string
  readonly requestId: string
  readonly method?: string
  readonly shiftId?: number
  readonly confirmed: boolean
}

type IssueInput = Untrusted<CommandInput & { employeeId: number; purpose: string }>

function issue(request: Request, input: IssueInput): void {
  const { db, session } = request
  // The role is read from the database at this moment, besides the list of roles on the operation.
  if (ownOnly(request)) throw new Error('Only the Owner can issue purchasing advances')
  const scope = localScope(db)
  const base = ledgerCurrency(db)
  const employeeId = positiveInteger(input.employeeId)
  const amount = plausibleAmount(positiveInteger(input.amountMinor))
  const purpose = requiredText(input.purpose, 'Purpose', 500)
  const reference = requiredText(input.reference, 'Transfer reference')
  const requestId = requiredText(input.requestId, 'Request ID')
  const method = requiredText(input.method, 'Transfer method')
  const shiftId = input.shiftId ?? null
  if (input.confirmed !== true) throw new Error('Confirm money was handed to this employee')
  // Called only for its error: nobody without an active role can be given an advance.
  activeRole(db, employeeId)

  const sent = { ...scopeColumns(scope), request_id: requestId }
  // The fingerprint covers what the request asks for, so that one request id sent with another
  // amount or employee can be told from a plain repetition.
  const content = { fingerprint: fingerprintOf({ employeeId, value: amount, purpose, reference, method, shiftId }) }
  // This must come before the row is built, because building it already moves the till money. A
  // repetition ends here, and the caller just gets the current view.
  if (writtenBefore(db, 'purchasing_advances_v24', sent, content, 'Advance request replay differs')) return

  // The currency and its precision are copied from the ledger, so the advance keeps them if the
  // ledger's currency changes later. For a till, transfer writes its movement while this row is
  // being built, ahead of the insert.
  const row = {
    ...sent,
    ...content,
    employee_id: employeeId,
    amount_minor: amount,
    currency_code: base.code,
    currency_precision: base.decimalPrecision,
    purpose,
    method,
    reference,
    issued_by: session.userId,
    cash_movement_id: transfer(request, 'OUT', { method, shiftId, amount, reference }),
    created_at: sqlTime(),
  }
  // If the insert fails on a reference already in use, the error leaves the transaction and takes
  // the till movement with it.
  unlessTaken('That transfer reference is already used by another advance', () =>
    insert(db, 'purchasing_advances_v24', row),
  )
  audit(db, {
    user: session.userId,
    action: 'PURCHASING_ADVANCE_ISSUED',
    type: 'employee',
    id: employeeId,
    details: { reference, amountMinor: amount, currency: base.code, expensePosted: false },
  })
}

type ReconcileInput = Untrusted<
  CommandInput & {
    advanceId: number
    kind: 'purchase' | 'return'
    expenseId?: number
    paymentId?: number
    receiptId?: number
  }
>

type Sources = Readonly<Record<'receiptId' | 'paymentId' | 'expenseId', number | null>>

const noSources: Sources = { receiptId: null, paymentId: null, expenseId: null }
const isNamed = (id: unknown) => id !== undefined && id !== null

/** What a purchase is shown by. A payment goes before the delivery that is named beside it. */
function readSources(input: ReconcileInput): Sources {
  // Null and undefined both mean that a source is not named. The delivery is read only if neither
  // an expense nor a payment is, and then it must be a valid id, so a purchase without any source
  // is refused here.
  const expenseId = isNamed(input.expenseId) ? positiveInteger(input.expenseId) : null
  const paymentId = isNamed(input.paymentId) ? positiveInteger(input.paymentId) : null
  return { receiptId: expenseId || paymentId ? null : positiveInteger(input.receiptId), paymentId, expenseId }
}

/**
 * Answers undefined for a return, which has no sources. By that reconcile knows that money really
 * changes hands.
 */
function evidenceOf({ expenseId, paymentId, receiptId }: Sources): Evidence | undefined {
  if (expenseId) return { kind: evidenceKinds.expense, id: expenseId }
  if (paymentId) return { kind: evidenceKinds.payment, id: paymentId }
  return receiptId ? { kind: evidenceKinds.receipt, id: receiptId } : undefined
}

function readReconciliation(input: ReconcileInput, isOwner: boolean) {
  const amount = positiveInteger(input.amountMinor)
  const kind = asText(input.kind)
  const reference = requiredText(input.reference, 'Evidence reference')
  const requestId = requiredText(input.requestId, 'Request ID')
  const sources = kind === 'purchase' ? readSources(input) : noSources
  // A purchase moves no money now, so its method is fixed and any method sent along is ignored.
  const method = kind === 'purchase' ? 'existing_receipt' : requiredText(input.method, 'Return method')
  const shiftId = input.shiftId ?? null
  // Until here an unknown kind has been read as if it were a return. This test stops it, and from
  // here on the kind is one of the two.
  if ((kind !== 'purchase' && kind !== 'return') || input.confirmed !== true)
    throw new Error('Confirm paid-from-advance evidence or actual money received')
  if (kind === 'return' && !isOwner) throw new Error('Only the Owner can confirm returned money')
  const { expenseId, paymentId, receiptId } = sources
  // This looks at the delivery as it was sent, because readSources has already turned it into null
  // beside an expense.
  if (expenseId && (paymentId || isNamed(input.receiptId)))
    throw new Error('Choose one expense or purchase evidence source')
  // Only the sources that matter enter the fingerprint. It is compared with stored ones, so other
  // names or another set of keys would make a repeated request look like a different one. Beside a
  // payment receiptId is null, so a delivery sent along makes no difference.
  const named = expenseId ? { expenseId } : paymentId ? { receiptId, paymentId } : { receiptId }
  const fingerprint = fingerprintOf({ value: amount, kind, reference, ...named, method, shiftId })
  return { amount, kind, reference, requestId, sources, method, shiftId, fingerprint }
}

function reconcile(request: Request, input: ReconcileInput): void {
  const { db, session } = request
  const employeeId = ownOnly(request)
  // An unusable id becomes 0 and must not become undefined: advancesOf would then leave out the
  // condition, and the newest advance would be taken instead.
  const id = Number.isSafeInteger(input.advanceId) ? (input.advanceId as number) : 0
  // The filter by employee makes another person's advance look just like one that does not exist.
  const [advance] = advancesOf(db, localScope(db), { id, employeeId })
  if (!advance) throw new Error('Advance is unavailable in this business or assigned to another employee')
  const asked = readReconciliation(input, employeeId === undefined)
  const { amount, kind, reference, requestId, sources, method, fingerprint } = asked

  // Repetitions are recognised before the balance is tested. Otherwise repeating the request that
  // settled the advance would fail, as nothing is left unsettled.
  const earlier = advance.events.find((event) => event.request_id === requestId)
  // The same content from another user is no repetition, and ends in the error below.
  if (earlier?.fingerprint === fingerprint && earlier.recorded_by === session.userId) return
  if (earlier) throw new Error('Reconciliation request replay differs')

  // With 100,000 issued and 70,000 accounted for, 30,000 is accepted and 30,001 refused.
  if (amount > advance.unsettledMinor) throw new Error('Amount exceeds the unsettled advance')
  const evidence = evidenceOf(sources)
  // A purchase is tested against its evidence. A return into a till needs the ledger still to have
  // the currency of the advance, as the movement is recorded as a bare amount; returns by other
  // methods are not held to that.
  if (evidence) checkEvidence(db, evidence, { advance, amount, employeeId })
  else if (method === 'till' && ledgerCurrency(db).code !== advance.currency_code)
    throw new Error('Till currency no longer matches the advance historical currency')

  // Only a return can have a cash movement, as transfer is not called when there is evidence.
  const row = {
    advance_id: id,
    kind,
    amount_minor: amount,
    receipt_id: sources.receiptId,
    payment_id: sources.paymentId,
    expense_id: sources.expenseId,
    method,
    reference,
    request_id: requestId,
    fingerprint,
    recorded_by: session.userId,
    cash_movement_id: evidence ? null : transfer(request, 'IN', asked),
    created_at: sqlTime(),
  }
  unlessTaken('That evidence reference is already used on this advance', () =>
    insert(db, 'purchasing_advance_events_v24', row),
  )
  // The audit entry states that neither an expense nor stock is posted by this; it only ties the
  // advance to evidence that exists already.
  audit(db, {
    user: session.userId,
    action: 'PURCHASING_ADVANCE_RECONCILED',
    type: 'purchasing_advance',
    id,
    details: {
      kind,
      amountMinor: amount,
      currency: advance.currency_code,
      ...sources,
      reference,
      expensePosted: false,
      stockPosted: false,
    },
  })
}

/** A command tests and writes in one transaction, so that no money is spent twice, and answers the new state. */
function answeringView<Input>(command: (request: Request, input: Input) => void) {
  // The view is read inside the transaction, so it includes what the command has just written. It
  // narrows itself to the caller, so an employee gets back only their own local advances.
  return (request: Request, input: Input) =>
    tx(request.db, () => {
      command(request, input)
      return view(request)
    })
}

const everybody = ['owner', 'housekeeper', 'salesperson'] as const

/**
 * The roles are the outer gate. Reconciling is open to all three, but a return is refused inside
 * to anyone but the owner.
 */
export const purchasingAdvances = {
  list: operation({ roles: everybody }, view),
  issue: operation({ roles: ['owner'] }, answeringView(issue)),
  reconcile: operation({ roles: everybody }, answeringView(reconcile)),
}
