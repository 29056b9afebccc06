import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, update, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { expensePosted, expenseReversed } from '../../journal/changes.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { actorLocal, awaited, hasArrived, insertArrived } from './mapping.ts'
import { eventTime, sent, sentFields } from './payload.ts'

/** Each desktop keeps its own list of expense categories: an expense names its category in words. */
function categoryCalled(db: Db, name: string, userId: number): number {
  return (
    value<number>(db, 'SELECT id FROM expense_categories WHERE name = ?', name) ??
    insert(db, 'expense_categories', { name, is_active: 1, created_by: userId, created_at: sqlTime() })
  )
}

export function applyExpense(db: Db, event: SyncEventEnvelope<typeof expensePosted.payload>): void {
  if (hasArrived(db, event)) return
  const { payload } = event
  const userId = actorLocal(db, event.actor_id)
  const corrected = payload.correction_of_expense_id
  insertArrived(db, event, 'expenses', {
    expense_date: asText(payload.expense_date || event.occurred_at.slice(0, 10)),
    category_id: categoryCalled(db, asText(payload.category_name || 'Other'), userId),
    amount: asNumber(payload.amount || 0),
    payment_method: asText(payload.payment_method || 'other'),
    payment_method_label: sent(payload.payment_method_label ?? 'Other'),
    ...sentFields(payload, 'reference', 'description'),
    recorded_by: userId,
    status: 'posted',
    from_till: asNumber(payload.from_till ?? 0),
    correction_of_expense_id: corrected ? awaited(db, 'expense', corrected) : null,
    created_at: eventTime(event),
    updated_at: eventTime(event),
  })
}

export function applyExpenseReversal(db: Db, event: SyncEventEnvelope<typeof expenseReversed.payload>): void {
  update(db, 'expenses', awaited(db, 'expense', event.entity_id), {
    status: 'voided',
    void_reason: sent(event.payload.reason ?? 'Synchronized reversal'),
    voided_by: actorLocal(db, event.actor_id),
    voided_at: eventTime(event),
    updated_at: sqlTime(),
  })
}
