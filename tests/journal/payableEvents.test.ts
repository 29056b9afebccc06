/*
 * Checks that ensurePayablePaymentPostedV24 rebuilds from stored rows the two events that the
 * database's triggers write for a credit receipt and its payment. The trigger run comes first and
 * gives the expected value; the outbox is then emptied, and the function has to fill it again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Db, insert, run } from '../../src/db/sql.ts'
import { ensurePayablePaymentPostedV24 } from '../../src/journal/payableEvents.ts'
import { type JournalEvent, journalDatabase, told } from '../support/journal.ts'

function paidDelivery(db: Db, creditOpened: boolean): number {
  const receiptId = insert(db, 'stock_receipts', {
    receipt_number: `GRN-${creditOpened}`,
    supplier_name_snapshot: 'Lake Farms',
    total_purchase_value: 5000,
    credit_opened: creditOpened,
    credit_due_date: '2026-04-01',
    received_by: 1,
  })
  const method = { payment_method: 'cash', payment_method_label: 'Cash' }
  return insert(db, 'supplier_credit_payments', { receipt_id: receiptId, amount: 2000, ...method, paid_by: 1 })
}

test('a debt and a payment that no trigger saw are told once, just as the triggers tell them', () => {
  const { db } = journalDatabase()
  // Compared as JSON text, so the order of the keys in a payload counts too.
  const wire = (events: JournalEvent[]) =>
    events.map(({ event, entity, actor, occurred_at, payload }) =>
      JSON.stringify([event, entity, actor, occurred_at, payload]),
    )
  const captured = told(db, () => paidDelivery(db, true))
  assert.deepEqual(
    captured.map(({ event, entity, payload }) => [event, entity, payload.receipt_id]),
    [
      ['payable.created', 'payable:1', 'stock_receipt:1'],
      ['payable.payment_posted', 'payable_payment:1', 'stock_receipt:1'],
    ],
  )
  run(db, 'DELETE FROM v2_sync_outbox')
  // Payment 1 is asked for twice. If the second call told anything, ensured would be longer than
  // captured.
  const ensured = told(db, () => [1, 1].map((id) => ensurePayablePaymentPostedV24(db, id)))
  assert.deepEqual(wire(ensured), wire(captured))

  // With no credit opened there is no debt that the payment could belong to, so the call throws.
  const stray = paidDelivery(db, false)
  assert.throws(() => ensurePayablePaymentPostedV24(db, stray), /references a non-credit receipt/)
})
