/*
 * Keeps the owner's rules for staff expenses in one database row and works out what a person may
 * do under them. Saving replaces the whole row and raises its revision, so a save based on older
 * settings is refused. Two readers share the same admission test: one throws for whoever is not
 * admitted, the other reports it as a flag beside the choices open to that person. The daily
 * remainder and the till's cash are computed on each call from posted expenses and the open shift,
 * so nothing here has to be reset at midnight.
 */
import { activeRoleOf } from '../../auth/activeRole.ts'
import { type PaymentMethodCode, paymentMethodCodes } from '../../business/paymentMethods.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { type Db, get, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, isAmong } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { shiftMoneySummary } from '../../sales/shifts.ts'
import { activeShiftFor } from '../../sales/till.ts'
import type { Session } from '../../shared/session.ts'
import { activeCategories } from '../categories.ts'
import { positiveWhole } from './input.ts'

/** Whether an employee asks first, posts at once within limits, or posts at once whatever the amount. */
export const expenseModes = ['approval', 'limit', 'unrestricted'] as const
export type StaffExpenseMode = (typeof expenseModes)[number]

export interface StaffOperatingPolicy {
  readonly enabled: boolean
  readonly salespersonEnabled: boolean
  readonly housekeeperEnabled: boolean
  readonly staffCanCreateCategory: boolean
  readonly requireReference: boolean
  readonly mode: StaffExpenseMode
  /**
   * Same minor units as an expense's amount, so the two compare directly. Both limits are stored
   * as 0 unless the policy is enabled in 'limit' mode.
   */
  readonly maxPerExpense: number
  readonly maxPerDay: number
  readonly allowedPaymentMethods: readonly PaymentMethodCode[]
  /**
   * Rises by one with each save. A staff request stores the revision under which it was recorded.
   */
  readonly revision: number
  readonly updatedAt: string
}

export const staffExpenseEntity = 'staff_operating_expense'

export function staffOperatingPolicyV24(db: Db): StaffOperatingPolicy {
  const row = get(db, 'SELECT * FROM staff_operating_policy_v24 WHERE id = 1')
  if (!row) throw new Error('Expense policy not initialized')
  return {
    enabled: row.enabled === 1,
    salespersonEnabled: row.salesperson_enabled === 1,
    housekeeperEnabled: row.housekeeper_enabled === 1,
    staffCanCreateCategory: row.staff_can_create_category === 1,
    requireReference: row.require_reference === 1,
    mode: row.mode as StaffExpenseMode,
    maxPerExpense: Number(row.max_per_expense),
    maxPerDay: Number(row.max_per_day),
    allowedPaymentMethods: storedMethods(asText(row.methods_json)),
    revision: Number(row.revision),
    updatedAt: asText(row.updated_at),
  }
}

/** A list that can't be read permits nothing. */
function storedMethods(json: string): PaymentMethodCode[] {
  try {
    const methods: unknown = JSON.parse(json)
    // Text such as {} or null parses without an error, so the catch alone would not do.
    return Array.isArray(methods) ? methods : []
  } catch {
    return []
  }
}

/**
 * Anything but an array means cash alone. Duplicates are dropped, so ['cash', 'cash'] becomes
 * ['cash']; an empty array or a single unknown code refuses the whole choice.
 */
function readMethods(chosen: unknown): unknown[] {
  const methods = Array.isArray(chosen) ? [...new Set(chosen)] : ['cash']
  if (methods.length === 0 || !methods.every((code) => isAmong(paymentMethodCodes, code)))
    throw new Error('Select at least one permitted payment method')
  return methods
}

type PolicyInput = Omit<StaffOperatingPolicy, 'revision' | 'updatedAt' | 'maxPerExpense' | 'maxPerDay'> & {
  readonly expectedRevision: number
  readonly maxPerExpense: number | string
  readonly maxPerDay: number | string
}

/**
 * Writes every setting, not just those sent: a switch missing from the input is turned off, not
 * left as it was.
 */
export function savePolicy({ db, session }: Request, input: Untrusted<PolicyInput>): StaffOperatingPolicy {
  return tx(db, () => {
    const { revision } = staffOperatingPolicyV24(db)
    // With revision 7 open in two windows, the first save makes it 8 and the second, still sending
    // 7, is refused instead of overwriting the first.
    if (input.expectedRevision !== revision) throw new Error('Settings changed; reload and try again')
    const mode = input.mode || 'limit'
    if (!isAmong(expenseModes, mode)) throw new Error('Invalid expense policy')
    const enabled = input.enabled === true
    const hasLimits = enabled && mode === 'limit'
    // Limits are read only where they apply. Otherwise both become 0, which passes the comparison
    // below, and the earlier figures are gone when 'limit' is chosen again.
    const maxPerExpense = hasLimits ? positiveWhole(input.maxPerExpense, 'Per-expense limit') : 0
    const maxPerDay = hasLimits ? positiveWhole(input.maxPerDay, 'Daily limit') : 0
    if (maxPerDay < maxPerExpense) throw new Error('Daily limit must be at least the per-expense limit')
    const methods = readMethods(input.allowedPaymentMethods)
    const salesperson = input.salespersonEnabled === true
    const housekeeper = input.housekeeperEnabled === true
    const staffCanCreateCategory = input.staffCanCreateCategory === true
    update(db, 'staff_operating_policy_v24', 1, {
      enabled,
      salesperson_enabled: salesperson,
      housekeeper_enabled: housekeeper,
      mode,
      max_per_expense: maxPerExpense,
      max_per_day: maxPerDay,
      staff_can_create_category: staffCanCreateCategory,
      require_reference: input.requireReference === true,
      methods_json: JSON.stringify(methods),
      revision: revision + 1,
      updated_by: session.userId,
      updated_at: sqlTime(),
    })
    audit(db, {
      user: session.userId,
      action: 'STAFF_EXPENSE_POLICY_CHANGED',
      type: staffExpenseEntity,
      id: 1,
      details: { enabled, mode, salesperson, housekeeper, maxPerExpense, maxPerDay, methods, staffCanCreateCategory },
    })
    // Read back so that the caller holds the new revision, which its next save must send.
    return staffOperatingPolicyV24(db)
  })
}

/** Why the person may not record expenses now, if there is a reason. */
function objection(db: Db, { userId, role }: Session, policy: StaffOperatingPolicy): string | undefined {
  // The owner passes even while the policy is disabled.
  if (role === 'owner') return undefined
  // The session's role must still be the one the database gives, so a change of role takes effect
  // before the person signs in again.
  if (activeRoleOf(db, userId) !== role) return 'Inactive or invalid staff session'
  const roleIsOn = role === 'salesperson' ? policy.salespersonEnabled : policy.housekeeperEnabled
  return policy.enabled && roleIsOn ? undefined : 'Owner has not enabled operating expenses for this role'
}

/** The policy, for someone whom it admits. */
export function policyFor(db: Db, session: Session): StaffOperatingPolicy {
  const policy = staffOperatingPolicyV24(db)
  const refusal = objection(db, session, policy)
  if (refusal) throw new Error(refusal)
  return policy
}

/**
 * The policy lists what staff may use; this tells whether the business uses the method at present.
 * A payment needs both.
 */
export function isMethodEnabled(db: Db, code: string): boolean {
  return get(db, 'SELECT 1 FROM payment_methods WHERE code = ? AND is_active = 1', code) !== undefined
}

/** What the daily limit leaves the person. It counts what this database holds, not what other devices do. */
export function remainingToday(db: Db, userId: number, policy: StaffOperatingPolicy): number {
  // Voided expenses don't count: with a limit of 10000, 4000 posted and 3000 voided leave 6000.
  // SUM over no rows is null, hence the fallback to 0 below.
  const spent = value<number>(
    db,
    "SELECT SUM(amount) FROM expenses WHERE expense_date = ? AND recorded_by = ? AND status = 'posted'",
    localDateIso(),
    userId,
  )
  // Spending can exceed the limit, for instance after the owner lowers it. The floor matters
  // because canPost tests for exactly 0, and a negative remainder would pass.
  return Math.max(0, policy.maxPerDay - (spent ?? 0))
}

/** The person's own open till and the cash that it should hold. */
export function ownTill(db: Db, userId: number): { readonly shiftId: number | null; readonly cash: number } {
  const shift = activeShiftFor(db, userId)
  // Zero cash makes the missing till fail the same test as an empty one, since amounts are at
  // least 1.
  if (!shift) return { shiftId: null, cash: 0 }
  return { shiftId: shift.id, cash: Math.max(0, shiftMoneySummary(db, shift.id).expectedCash) }
}

/** What the signed-in person may do right now. */
export function staffOptions({ db, session }: Request) {
  const policy = staffOperatingPolicyV24(db)
  const { mode } = policy
  // Asks for the objection without throwing, so a refused person still gets the full answer with
  // allowed set to false.
  const allowed = objection(db, session, policy) === undefined
  const categories = activeCategories(db).map(({ id, name }) => ({ id, name }))
  const till = ownTill(db, session.userId)
  // Asking for approval takes no cash yet. An inventory manager can't open a till to pay from later.
  const mayUseCash = till.cash > 0 || (mode === 'approval' && session.role !== 'housekeeper')
  const paymentMethods = policy.allowedPaymentMethods.filter(
    (code) => isMethodEnabled(db, code) && (code !== 'cash' || mayUseCash),
  )
  const hasLimits = mode === 'limit'
  // Null means that no limit applies, while 0 means that today's is used up; only 0 blocks
  // canPost.
  const remaining = hasLimits ? remainingToday(db, session.userId, policy) : null
  const waiting = value<number>(
    db,
    "SELECT COUNT(*) FROM staff_operating_requests_v24 WHERE user_id = ? AND status IN ('pending', 'approved')",
    session.userId,
  )
  return {
    allowed,
    mode,
    categories,
    paymentMethods,
    staffCanCreateCategory: allowed && policy.staffCanCreateCategory,
    requireReference: policy.requireReference,
    maxPerExpense: hasLimits ? policy.maxPerExpense : null,
    dailyLimit: hasLimits ? policy.maxPerDay : null,
    remainingToday: remaining,
    availableTillCash: till.cash,
    shiftId: till.shiftId,
    revision: policy.revision,
    canPost: allowed && categories.length > 0 && paymentMethods.length > 0 && remaining !== 0,
    policyScope: 'this-workstation',
    pendingApprovalCount: waiting ?? 0,
  }
}
