/*
 * Reads purchasing advances with their events and works out how much of each is spent, returned or
 * still open. Two queries fetch the advances and the events of the same selection; the events are
 * then grouped by advance and summed. Whether an event counts is decided in SQL at each read, so
 * voiding an expense reopens the advance without any write to it. The sums themselves need no
 * database, so the check of a received document can use them too.
 */
import { inScope, type Scope, scopeValues } from '../../business/scope.ts'
import { readIdentity } from '../../db/identity.ts'
import { all, type Db } from '../../db/sql.ts'

/* What is spent, returned and unsettled of an advance follows from its facts at every read. It is never stored. */

export const transferMethods = ['bank', 'momo', 'outside_cash', 'till'] as const
export type TransferMethod = (typeof transferMethods)[number]

/**
 * The scope of this installation. Without a business, a branch and a whole-number epoch it throws,
 * so no advance is read or written under a partial identity.
 */
export function localScope(db: Db): Scope {
  const identity = readIdentity(db)
  if (!identity?.businessId || !identity.branchId || !Number.isInteger(identity.dataEpoch))
    throw new Error('Business identity unavailable')
  return identity
}

/**
 * A purchase names its evidence in one of the three source ids. A return leaves them null, and has
 * a cash movement if the money went into a till.
 */
export interface AdvanceEvent {
  readonly id: number
  readonly advance_id: number
  readonly kind: 'purchase' | 'return'
  readonly amount_minor: number
  readonly receipt_id: number | null
  readonly payment_id: number | null
  readonly expense_id: number | null
  readonly method: TransferMethod | 'existing_receipt'
  readonly reference: string
  readonly request_id: string
  readonly fingerprint: string
  readonly recorded_by: number
  readonly cash_movement_id: number | null
  readonly created_at: string
  /** An expense stops counting as evidence once it is voided or corrected. */
  readonly active: boolean
}

interface IssuedAdvance {
  readonly id: number
  readonly business_id: string
  readonly branch_id: string
  readonly data_epoch: number
  readonly employee_id: number
  readonly employee_name: string
  readonly amount_minor: number
  readonly currency_code: string
  readonly currency_precision: number
  readonly purpose: string
  readonly method: TransferMethod
  readonly reference: string
  readonly request_id: string
  readonly fingerprint: string
  readonly issued_by: number
  readonly cash_movement_id: number | null
  readonly created_at: string
}

interface Balances {
  readonly purchaseMinor: number
  readonly returnedMinor: number
  readonly unsettledMinor: number
  readonly status: 'settled' | 'unsettled'
}

export interface PurchasingAdvanceRow extends IssuedAdvance, Balances {
  readonly events: readonly AdvanceEvent[]
}

/**
 * Inactive events are left out of both sums. Of 100,000 issued, an active purchase of 60,000 and a
 * return of 10,000 leave 30,000 unsettled; if the purchase's expense is voided, 90,000 is open
 * again.
 */
export function balancesOf(
  issuedMinor: number,
  events: readonly Pick<AdvanceEvent, 'kind' | 'amount_minor' | 'active'>[],
): Balances {
  const sumOf = (kind: AdvanceEvent['kind']) =>
    events.reduce((sum, event) => (event.kind === kind && event.active ? sum + event.amount_minor : sum), 0)
  const purchaseMinor = sumOf('purchase')
  const returnedMinor = sumOf('return')
  const unsettledMinor = issuedMinor - purchaseMinor - returnedMinor
  // Only exactly zero is settled; a negative rest would count as unsettled too.
  return { purchaseMinor, returnedMinor, unsettledMinor, status: unsettledMinor === 0 ? 'settled' : 'unsettled' }
}

/**
 * Events without an expense always count. One with an expense counts while that is posted and its
 * recorded total still equals its amount, in the currency and precision of the advance. The
 * aliases v and a must be those of the query around it.
 */
const stillCounts = `v.expense_id IS NULL OR EXISTS (
  SELECT 1 FROM expenses e
  JOIN transaction_money_snapshots m
    ON m.owner_type = 'expense' AND m.owner_id = CAST(e.id AS TEXT) AND m.component_key = 'total'
  WHERE e.id = v.expense_id AND e.status = 'posted' AND m.base_amount_minor = e.amount
    AND m.base_currency = a.currency_code AND m.base_precision = a.currency_precision)`

/** The advances of a scope, newest first: all of them, one employee's, or a single one. */
export function advancesOf(
  db: Db,
  scope: Scope,
  only: { readonly id?: number; readonly employeeId?: number } = {},
): PurchasingAdvanceRow[] {
  // Both forms of the last condition mention ?5, so the same list of values fits whether or not an
  // id is given. The text goes into both queries below, which must therefore call the advances a.
  const chosen = `${inScope} AND (?4 IS NULL OR a.employee_id = ?4) AND ${only.id === undefined ? '?5 IS NULL' : 'a.id = ?5'}`
  const values = [...scopeValues(scope), only.employeeId, only.id]
  const advances = all<IssuedAdvance>(
    db,
    `SELECT a.*, (SELECT full_name FROM users WHERE id = a.employee_id) AS employee_name
     FROM purchasing_advances_v24 a WHERE ${chosen} ORDER BY a.id DESC`,
    ...values,
  )
  // One query fetches the events of all chosen advances, oldest first. SQL answers 0 or 1 for
  // active, which becomes a boolean before anything is summed.
  const allEvents = all<Omit<AdvanceEvent, 'active'> & { active: 0 | 1 }>(
    db,
    `SELECT v.*, (${stillCounts}) AS active
     FROM purchasing_advances_v24 a JOIN purchasing_advance_events_v24 v ON v.advance_id = a.id
     WHERE ${chosen} ORDER BY v.id`,
    ...values,
  ).map((event) => ({ ...event, active: event.active === 1 }))
  const eventsByAdvance = Map.groupBy(allEvents, (event) => event.advance_id)
  return advances.map((advance) => {
    // An advance without events is missing from the map; with an empty list its whole amount is
    // unsettled.
    const events = eventsByAdvance.get(advance.id) ?? []
    return { ...advance, events, ...balancesOf(advance.amount_minor, events) }
  })
}
