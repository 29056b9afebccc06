/*
 * Tests what is told of sales and returns: the full payload, the actor, and that a repeated call
 * adds nothing. withSale writes the rows by plain SQL, the enqueue functions read them back by id,
 * and told hands over the events that this put in the outbox. Payloads are compared as JSON text
 * where the order of the keys matters too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Db, run } from '../../src/db/sql.ts'
import { enqueueReturnV24, enqueueSaleV201 } from '../../src/journal/saleEvents.ts'
import { journalDatabase, told } from '../support/journal.ts'

/**
 * Adds one sale of two bottles and returns its id. The product is inserted once per database and
 * shared by later sales. A paid sale has no credit customer; the other two settlements name Jean.
 */
function withSale(db: Db, settlement: 'paid' | 'credit' | 'part_paid' = 'paid'): number {
  db.exec("INSERT OR IGNORE INTO products (id, name, selling_price, created_by) VALUES (1, 'Soda', 500, 1)")
  // The random suffix keeps sale numbers apart when a test makes several sales. The parameter ?1
  // is used twice, as the settlement and to decide on the customer's name.
  const { id } = run(
    db,
    `INSERT INTO sales (sale_number, salesperson_id, subtotal, total, standard_total, payment_method, payment_method_label,
       settlement_status, credit_customer_name, credit_note, tax_net_total, tax_gross_total, created_at)
     VALUES ('S-1' || random(), 2, 1000, 1000, 1000, 'cash', 'Cash', ?1, IIF(?1 = 'paid', NULL, 'Jean'), '', 1000, 1000, '2026-03-01 08:00:00')`,
    settlement,
  )
  run(
    db,
    `INSERT INTO sale_items (sale_id, product_id, product_name, unit_snapshot, quantity, unit_price, unit_cost,
       standard_unit_price, price_override_reason, price_approved_by, line_total, tax_net_total, tax_gross_total)
     VALUES (?, 1, 'Soda', 'bottle', 2, 500, 350, 600, 'Friend', 1, 1000, 1000, 1000)`,
    id,
  )
  return id
}

test('a sale is told whole, once', () => {
  const { db } = journalDatabase()
  const sale = withSale(db)
  const [posted, ...more] = told(db, () => enqueueSaleV201(db, sale, 2))
  assert.ok(posted)
  assert.deepEqual(more, [])
  // The stored time has no zone and is told as UTC, so 08:00:00 becomes 08:00:00.000Z.
  assert.deepEqual(
    [posted.event, posted.entity, posted.operation, posted.entity_version, posted.actor, posted.occurred_at],
    ['sale.posted', 'sale:1', 'POST', 1, 'staff:2', '2026-03-01T08:00:00.000Z'],
  )
  // The sale number is random, so it is taken out before the rest is compared.
  const { sale_number, ...payload } = posted.payload
  // The sale line was stored with unit_snapshot alone, and both units come out as bottle with a
  // factor of 1. The price variance stays 0 although 600 and 500 differ, so it is not worked out
  // from the two prices.
  assert.equal(
    JSON.stringify(payload),
    JSON.stringify({
      subtotal: 1000,
      total: 1000,
      standard_total: 1000,
      tax_name: null,
      tax_rate_bps: 0,
      tax_price_mode: 'inclusive',
      tax_net_total: 1000,
      tax_amount: 0,
      tax_gross_total: 1000,
      price_variance_total: 0,
      payment_method: 'cash',
      payment_method_label: 'Cash',
      settlement_status: 'paid',
      credit_customer_name: null,
      receipt_customer_name: null,
      credit_customer_phone: null,
      credit_due_date: null,
      status: 'completed',
      source_quote_id: null,
      source_quote_revision: null,
      lines: [
        {
          sale_item_id: 'sale_item:1',
          product_id: 'product:1',
          product_name: 'Soda',
          unit: 'bottle',
          quantity: 2,
          display_unit_snapshot: 'bottle',
          base_unit_snapshot: 'bottle',
          conversion_factor_snapshot: 1,
          display_quantity: 2,
          base_quantity: 2,
          unit_price: 500,
          unit_cost: 350,
          standard_unit_price: 600,
          price_variance: 0,
          price_override_reason: 'Friend',
          price_approved_by: 'staff:1',
          line_total: 1000,
          tax_net_total: 1000,
          tax_amount: 0,
          tax_gross_total: 1000,
        },
      ],
    }),
  )
  // A sale that the server has acknowledged still counts as told: the second call must find the
  // row whatever its status.
  db.exec("UPDATE v2_sync_outbox SET status = 'acked'")
  assert.deepEqual(
    told(db, () => enqueueSaleV201(db, sale, 2)),
    [],
  )
  assert.throws(() => enqueueSaleV201(db, 99), { message: 'Sale V2 identity missing' })
})

test('a sale on credit is followed by the debt, of the whole total', () => {
  const { db } = journalDatabase()
  // Both sales live in one database, so the second has another id, and the debt's entity has to
  // follow the sale's id.
  for (const settlement of ['credit', 'part_paid'] as const) {
    const sale = withSale(db, settlement)
    // The debt comes after the sale it refers to. No staff id is passed, and the actor is then
    // null: the sale's own salesperson, 2, does not stand in.
    const [posted, debt, ...more] = told(db, () => enqueueSaleV201(db, sale))
    assert.ok(posted && debt)
    assert.deepEqual(more, [])
    assert.deepEqual([posted.event, posted.actor], ['sale.posted', null])
    assert.deepEqual([debt.event, debt.entity, debt.operation], ['receivable.created', `receivable:${sale}`, 'POST'])
    // A part-paid sale also gives 1000, the sale's total, as the amount of the debt.
    assert.deepEqual(debt.payload, {
      sale_id: `sale:${sale}`,
      amount: 1000,
      customer_name: 'Jean',
      customer_phone: null,
      due_date: null,
      note: null,
    })
  }
})

test('a return is told with its lines, in the unit of the sale and in the base unit', () => {
  const { db } = journalDatabase()
  const sale = withSale(db)
  // Each return is of 1.5 display units. With a factor of 12 that is 18 base units; with 0.333333
  // it is 0.4999995, told as 0.5, so the result is rounded; a null factor counts as 1 and leaves
  // 1.5.
  const cases: readonly (readonly [factor: number | null, base: number])[] = [
    [12, 18],
    [0.333333, 0.5],
    [null, 1.5],
  ]
  for (const [factor, base] of cases) {
    // The table holds a single line, so no WHERE is needed. The factor is changed before each
    // return, since the return is told with the sale line's units.
    run(db, "UPDATE sale_items SET display_unit_snapshot = 'crate', conversion_factor_snapshot = ?", factor)
    const { id } = run(
      db,
      `INSERT INTO sale_returns (sale_id, return_number, created_by, approved_by, refund_method, refund_method_label,
         total_refund, tax_net_refund, tax_gross_refund, cash_refund_amount, reason, created_at)
       VALUES (?, 'R' || random(), 2, 1, 'cash', 'Cash', 750, 750, 750, 750, 'Broken', '2026-03-01 09:00:00')`,
      sale,
    )
    // Tried before the line is inserted. The refusal must leave nothing behind that would keep the
    // same return from being told further down.
    assert.throws(() => enqueueReturnV24(db, id), { message: 'A posted return must contain at least one return line' })
    run(
      db,
      `INSERT INTO sale_return_items (return_id, sale_item_id, quantity, refund_unit_price, line_total, tax_net_total,
         tax_gross_total, condition_type) VALUES (?, 1, 1.5, 500, 750, 750, 750, 'damaged')`,
      id,
    )
    // Both calls run inside one told, so a second event would show up in more.
    const [returned, ...more] = told(db, () => {
      enqueueReturnV24(db, id)
      enqueueReturnV24(db, id)
    })
    assert.ok(returned)
    assert.deepEqual(more, [])
    // The actor is created_by, 2; approved_by, 1, travels in the payload.
    assert.deepEqual(
      [returned.event, returned.entity, returned.operation, returned.actor],
      ['sale.return_posted', `sale_return:${id}`, 'REVERSE', 'staff:2'],
    )
    // Random like the sale number, and left out for the same reason.
    const { return_number, ...payload } = returned.payload
    assert.equal(
      JSON.stringify(payload),
      JSON.stringify({
        sale_id: 'sale:1',
        refund_method: 'cash',
        refund_method_label: 'Cash',
        total_refund: 750,
        tax_net_refund: 750,
        tax_refund: 0,
        tax_gross_refund: 750,
        cash_refund_amount: 750,
        credit_adjustment_amount: 0,
        reason: 'Broken',
        approved_by: 'staff:1',
        lines: [
          {
            sale_item_id: 'sale_item:1',
            product_id: 'product:1',
            product_name: 'Soda',
            quantity: 1.5,
            display_unit_snapshot: 'crate',
            base_unit_snapshot: 'bottle',
            conversion_factor_snapshot: factor ?? 1,
            base_quantity: base,
            unit_cost: 350,
            refund_unit_price: 500,
            line_total: 750,
            tax_net_total: 750,
            tax_amount: 0,
            tax_gross_total: 750,
            condition_type: 'damaged',
          },
        ],
      }),
    )
  }
  assert.throws(() => enqueueReturnV24(db, 99), { message: 'Sale return missing' })
})
