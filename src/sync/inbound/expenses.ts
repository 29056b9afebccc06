import { idInAnyCase } from '../../db/anyCase.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, update } from '../../db/sql.ts'
import { hasAdvances } from '../../finance/advances/projection.ts'
import { findExpense, freezeMoney } from '../../finance/ledger.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { expensePosted, expenseReversed } from '../../journal/changes.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { openShiftById, recordTillMovement } from '../../sales/till.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { actorLocal, awaited, hasArrived, insertArrived } from './mapping.ts'
import { eventTime, sent, sentFields } from './payload.ts'

/** Each desktop keeps its own list of expense categories: an expense names its category in words. */
function categoryCalled(db: Db, name: string, userId: number): number {
  return (
    idInAnyCase(db, 'expense_categories', name) ??
    insert(db, 'expense_categories', { name, is_active: 1, created_by: userId, created_at: sqlTime() })
  )
}

/** A till of this computer moves with the expense that it paid, wherever that is corrected, until it is counted. */
function moveTill(db: Db, shiftId: number | null, movement: Omit<Parameters<typeof recordTillMovement>[1], 'shiftId'>) {
  if (shiftId !== null && openShiftById(db, shiftId)) recordTillMovement(db, { shiftId, ...movement })
}

export function applyExpense(db: Db, event: SyncEventEnvelope<typeof expensePosted.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  const userId = actorLocal(db, event.actor_id)
  const amount = asNumber(payload.amount || 0)
  const category = asText(payload.category_name || 'Other')
  const correctedId = payload.correction_of_expense_id
  const corrected = correctedId ? findExpense(db, awaited(db, 'expense', correctedId)) : undefined
  const shiftId = corrected?.shiftId ?? null
  const id = insertArrived(db, event, 'expenses', {
    expense_date: asText(payload.expense_date || event.occurred_at.slice(0, 10)),
    category_id: categoryCalled(db, category, userId),
    amount,
    payment_method: asText(payload.payment_method || 'other'),
    payment_method_label: sent(payload.payment_method_label ?? 'Other'),
    ...sentFields(payload, 'reference', 'description'),
    recorded_by: userId,
    status: 'posted',
    shift_id: shiftId,
    from_till: asNumber(payload.from_till ?? 0),
    correction_of_expense_id: corrected?.id,
    created_at: eventTime(event),
    updated_at: eventTime(event),
  })
  moveTill(db, shiftId, { userId, type: 'OUT', amount, reason: `Corrected expense · ${category}`, expenseId: id })
  // Only for an advance of this computer: frozen money counts as books, and keeps the base currency from changing.
  if (hasAdvances(db) && isMinorAmount(amount)) freezeMoney(db, id, amount)
}

export function applyExpenseReversal(db: Db, event: SyncEventEnvelope<typeof expenseReversed.payload>): void {
  const { id, status, shiftId, values } = findExpense(db, awaited(db, 'expense', event.entity_id))
  const userId = actorLocal(db, event.actor_id)
  const reason = sent(event.payload.reason ?? 'Synchronized reversal')
  update(db, 'expenses', id, {
    status: 'voided',
    void_reason: reason,
    voided_by: userId,
    voided_at: eventTime(event),
    updated_at: sqlTime(),
  })
  // One that was reversed here, too, has given its cash back.
  if (status === 'posted') {
    const tillReason = `Voided expense reversal · ${reason}`
    moveTill(db, shiftId, { userId, type: 'IN', amount: values.amount, reason: tillReason, expenseId: id })
  }
}
