/*
 * Checks how events from another desktop become rows here when they report something that
 * happened, such as a sale, a payment, a delivery, an expense or a valuation. Each test builds a
 * receiver, passes it events through arrive as an entity, a type and a payload, and compares the
 * tables by SQL. Many events are sent twice or in another order, because the end state must depend
 * on neither. Refusals are provoked by spoiling one part of a payload that is otherwise accepted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readSqlTime } from '../../src/db/clock.ts'
import { insert } from '../../src/db/sql.ts'
import { purchasingAdvances } from '../../src/finance/advances/commands.ts'
import { identity } from '../../src/journal/outbox.ts'
import { giveNumber } from '../../src/sales/numbers.ts'
import { type Receiver, receiver } from '../support/arrivals.ts'

// Kigali is two hours ahead of UTC all year, so a time read in the wrong zone shows up as a
// difference of two hours. On a machine set to UTC such a mix-up would go unnoticed.
process.env.TZ = 'Africa/Kigali'

/**
 * The product must arrive first, because a sale line that refers to an unknown product is refused.
 * It starts with no stock, which the stock figures further down count from.
 */
function shopWithSoda(): Receiver {
  const shop = receiver()
  shop.arrive('product:soda', 'product.created', { name: 'Soda', cost_price: 350, selling_price: 500 })
  return shop
}

const line = { sale_item_id: 'line', product_id: 'soda', quantity: 1, unit_price: 100, line_total: 100 }

// Sale a comes twice and makes one row. Sales b and c carry the same number as a, so b gets a
// suffix for its sender and c the same suffix with a counter.
test('a sale is written once, under a number that is free, with what a brief sender left out', () => {
  const { db, arrive, rows, one } = shopWithSoda()
  const sale = { sale_number: 'S-20260301-000005', lines: [{ product_id: 'soda', quantity: 1.5, unit_price: 333 }] }
  for (const id of ['a', 'a', 'b', 'c']) arrive(`sale:${id}`, 'sale.posted', sale)
  // With an empty payload the number is made from the first eight characters of the sale's id.
  arrive('sale:0123456789', 'sale.posted', {})
  // This is the fifth sale in the table, and the number it would get, S-20260301-000005, already
  // belongs to sale a. It therefore takes the first six characters of this device's id as its
  // suffix.
  const own = insert(db, 'sales', { salesperson_id: 1, subtotal: 0, total: 0, payment_method: 'cash' })
  giveNumber(db, 'sales', own, '2026-03-01')
  assert.deepEqual(rows('SELECT sale_number FROM sales ORDER BY id').flat(), [
    'S-20260301-000005',
    'S-20260301-000005-peer-d',
    'S-20260301-000005-peer-d-2',
    'SYNC-01234567',
    `S-20260301-000005-${identity(db).deviceId.slice(0, 6)}`,
  ])
  // The sender left out the line total: 1.5 × 333 = 499.5, which is rounded to 500. DISTINCT
  // leaves one row only if the lines of a, b and c came out alike.
  assert.deepEqual(rows('SELECT DISTINCT line_total, tax_gross_total, base_quantity, unit_snapshot FROM sale_items'), [
    [500, 500, 1.5, 'pcs'],
  ])
  // The sale is dated by when it occurred at the sender, not by when it arrived here.
  assert.deepEqual(readSqlTime(one('SELECT created_at FROM sales')), new Date('2026-03-01T08:15:00Z'))
})

test('collections and returns settle a credit sale whose debt was never announced, but not a voided one', () => {
  const { arrive, rows } = shopWithSoda()
  const onCredit = { total: 10_000, settlement_status: 'credit', credit_customer_name: 'Jean' }
  arrive('sale:s', 'sale.posted', { ...onCredit, lines: [line] })
  arrive('sale:v', 'sale.posted', onCredit)
  // The second void must not replace the reason given by the first, as the last assertion of this
  // test checks.
  for (const reason of ['Entered twice', 'Again']) arrive('sale:v', 'sale.void_posted', { reason })
  const states = () => rows('SELECT status, settlement_status FROM sales ORDER BY id').flat()
  // The payment on s is sent twice but may count once: 6000 of 10,000 leaves the sale part paid,
  // while 12,000 would have settled it. The payment on the voided sale changes nothing.
  for (const sale_id of ['s', 's', 'v'])
    arrive(`receivable_payment:of-${sale_id}`, 'receivable.payment_posted', { sale_id, amount: 6000 })
  assert.deepEqual(states(), ['completed', 'part_paid', 'voided', 'credit'])

  const back = (sale_item_id: string) =>
    arrive('sale_return:r', 'sale.return_posted', {
      sale_id: 's',
      credit_adjustment_amount: 4000,
      lines: [{ sale_item_id, quantity: 1 }],
    })
  // The refused return must leave nothing behind, because the same return is sent again with a
  // known line and has to be applied in full.
  assert.throws(() => back('unknown'), { message: 'MISSING_SALE_ITEM' })
  // The credit adjustment of 4000 and the 6000 collected make up the 10,000, so the sale is now
  // paid.
  back('line')
  // The debt is announced only after it has been settled. It must not reopen the sale, not even
  // when a second debt names the same sale.
  for (const id of ['first', 'second']) arrive(`receivable:${id}`, 'receivable.created', { sale_id: 's' })
  assert.deepEqual(states(), ['completed', 'paid', 'voided', 'credit'])
  assert.deepEqual(rows('SELECT reason FROM sale_voids'), [['Entered twice']])
})

test('a debt that came without a customer’s name is settled, too, and a cash sale stays paid', () => {
  const { arrive, rows } = shopWithSoda()
  // The rows are written in the order of these keys, and states() lists them in that order:
  // collected, returned, cash.
  for (const [sale, settlement_status] of Object.entries({ collected: 'credit', returned: 'credit', cash: 'paid' }))
    arrive(`sale:${sale}`, 'sale.posted', { total: 10_000, settlement_status })
  const states = () => rows('SELECT settlement_status FROM sales ORDER BY id').flat()
  // The amount doubles as the payment's id, so 4000 and 6000 are two payments and not one sent
  // twice.
  const collect = (amount: number) =>
    arrive(`receivable_payment:${amount}`, 'receivable.payment_posted', { sale_id: 'collected', amount })
  collect(4000)
  assert.deepEqual(states(), ['part_paid', 'credit', 'paid'])
  collect(6000)
  // A return can settle a debt with no payment at all, as its adjustment covers the full 10,000.
  // The cash refund that follows leaves its sale as paid.
  arrive('sale_return:r', 'sale.return_posted', { sale_id: 'returned', credit_adjustment_amount: 10_000 })
  arrive('sale_return:c', 'sale.return_posted', { sale_id: 'cash', cash_refund_amount: 500 })
  assert.deepEqual(states(), ['paid', 'paid', 'paid'])
})

/**
 * The figures fit together: 10 pieces at 440 make the receipt total of 4400, and old_cost is the
 * price at which soda arrived. A test that overrides one of them has to mind the others.
 */
const received = (fields: object = {}) => ({
  product_id: 'soda',
  movement_type: 'RECEIVE',
  quantity_delta: 10,
  unit_cost: 440,
  receipt_id: 'delivery',
  receipt_item_id: 'delivery-line',
  receipt_number: 'GRN-1',
  receipt_total: 4400,
  receipt_payment_status: 'credit',
  receipt_credit_opened: 1,
  old_cost: 350,
  ...fields,
})

test('a delivery on debt comes out the same in whichever order its debt, its goods and its payment arrive', () => {
  const events = {
    debt: ['payable:debt', 'payable.created', { receipt_id: 'delivery', receipt_number: 'GRN-1', amount: 4400 }],
    goods: ['inventory_movement:m', 'inventory.received', received()],
    paid: ['payable_payment:p', 'payable.payment_posted', { payable_id: 'debt', receipt_id: 'delivery', amount: 4400 }],
  } as const
  // These are the three orders in which the debt comes before its payment.
  for (const order of [
    ['debt', 'goods', 'paid'],
    ['debt', 'paid', 'goods'],
    ['goods', 'debt', 'paid'],
  ] as const) {
    const { db, arrive, rows } = shopWithSoda()
    // A receipt of this desktop already has the number GRN-1, so the delivery is stored as
    // GRN-1-peer-d. The debt and the goods must still find each other, by the receipt's id and not
    // by its number.
    insert(db, 'stock_receipts', { receipt_number: 'GRN-1', received_by: 1 })
    // The whole order is played twice. Repeated goods must not raise the stock to 20, and a
    // repeated debt must not undo the payment.
    for (const [entity, type, payload] of [...order, ...order].map((name) => events[name]))
      arrive(entity, type, payload)
    // The join to cost_history has no condition, so a second cost entry would double the result
    // and fail the test. The desktop's own receipt has no items and drops out.
    assert.deepEqual(
      rows(`SELECT r.receipt_number, r.total_purchase_value, r.payment_status, r.credit_opened, i.line_total, c.new_cost,
          (SELECT stock_quantity FROM products)
        FROM stock_receipts r JOIN stock_receipt_items i ON i.receipt_id = r.id JOIN cost_history c`),
      [['GRN-1-peer-d', 4400, 'paid', 1, 4400, 440, 10]],
      order.join(),
    )
  }
})

test('goods received set the cost only when nobody has edited the product since', () => {
  const { db, arrive, one } = shopWithSoda()
  // The unit cost serves as the movement's id, so every call needs a cost of its own to count as a
  // new delivery.
  const receive = (unit_cost: number, occurred_at: string, more: object = {}) => {
    arrive(`inventory_movement:${unit_cost}`, 'inventory.received', received({ unit_cost, ...more }), { occurred_at })
    return one('SELECT cost_price FROM products')
  }
  // The product itself arrived with this very time. A delivery must be later than the last edit to
  // set the cost, so 350 stays; one second later 440 is taken.
  assert.equal(receive(400, '2026-03-01T08:15:00.000Z'), 350)
  assert.equal(receive(440, '2026-03-01T08:15:01.000Z'), 440)
  // Free goods, also of a desktop that hasn't heard of the newest cost.
  assert.equal(receive(0, '2026-03-01T08:15:02.000Z'), 440)
  // The goods were free, but the sender still had 350 as its cost. The purchase cost of 0 shows
  // that this 350 is no new price.
  assert.equal(receive(350, '2026-03-01T08:15:03.000Z', { purchase_unit_cost: 0 }), 440)
  // The update counts as an edit made here, and its outbox row is dated a day after the delivery
  // that follows. That delivery therefore leaves 475 alone.
  db.exec("UPDATE products SET cost_price = 475; UPDATE v2_sync_outbox SET occurred_at = '2026-03-02T00:00:00.000Z'")
  assert.equal(receive(460, '2026-03-01T09:00:00.000Z'), 475)
})

test('observations and shift summaries are kept once and change nothing else', () => {
  const { arrive, rows } = shopWithSoda()
  const seen = {
    product_id: 'soda',
    recorded_quantity: 4,
    observed_quantity: 3,
    confidence: 0.9,
    human_confirmed: true,
  }
  const observe = (fields: object) =>
    arrive('stock_observation:o', 'stock_observation.confirmed', { ...seen, ...fields })
  // The observation must be confirmed by a person, have a numeric confidence within range, and
  // declare no change to the stock.
  for (const fault of [
    { confidence: 1.5 },
    { confidence: 'x' },
    { human_confirmed: 0 },
    { stock_mutation_performed: 1 },
  ])
    assert.throws(() => observe(fault), { message: 'INVALID_STOCK_OBSERVATION' })
  // The first round sends 3 + 200 = 203 and the second 3, both under the same ids. The first
  // values have to stay.
  for (const variance of [-200, 0]) {
    observe({ observed_quantity: 3 - variance })
    arrive('shift_summary:s', 'shift.summary_posted', { variance })
  }
  // The three tables are joined without a condition, so a single row proves that each holds
  // exactly one. The stock is still 0, although 203 were observed.
  assert.deepEqual(
    rows(`SELECT observed_quantity, source, stock_quantity, payload_json
      FROM v2_stock_observations, products, v2_remote_shift_summaries`),
    [[203, 'unknown', 0, '{"variance":-200}']],
  )
})

test('an expense is filed under the category of its name in any case, or a new one', () => {
  const { arrive, rows } = receiver()
  arrive('expense:a', 'expense.posted', { category_name: 'RENT', amount: 900 })
  // The correction names the other expense by its global id, which is stored as the local row id,
  // 1.
  arrive('expense:b', 'expense.posted', { category_name: 'Fuel', amount: 800, correction_of_expense_id: 'a' })
  // The reversal gives no reason, so a standard text is filled in.
  arrive('expense:a', 'expense.reversed', {})
  // SQLite by itself ignores case only for ASCII letters. É and é would make two categories if the
  // names were compared with NOCASE alone.
  for (const category_name of ['Électricité', 'ÉLECTRICITÉ'])
    arrive(`expense:${category_name}`, 'expense.posted', { category_name, amount: 700 })
  assert.deepEqual(
    rows(`SELECT c.name, expense_date, status, void_reason, correction_of_expense_id
      FROM expenses e JOIN expense_categories c ON c.id = e.category_id ORDER BY e.id`),
    [
      ['Rent', '2026-03-01', 'voided', 'Synchronized reversal', null],
      ['Fuel', '2026-03-01', 'posted', null, 1],
      ['Électricité', '2026-03-01', 'posted', null, null],
      ['Électricité', '2026-03-01', 'posted', null, null],
    ],
  )
})

test('an expense is frozen only for an advance of this desktop, and one that can’t be is booked all the same', () => {
  const { db, arrive, rows } = receiver()
  // This expense arrives before any advance exists, so it is booked without a money snapshot.
  arrive('expense:a', 'expense.posted', { amount: 900 })
  const advance = { employeeId: 1, amountMinor: 5000, purpose: 'Food', method: 'bank', reference: 'MM-1' }
  const session = { userId: 1, role: 'owner' }
  // The command is run directly with just a database and a session; the casts let this reduced
  // context and input pass the type check.
  purchasingAdvances.issue.run({ db, session } as never, { ...advance, requestId: 'one', confirmed: true } as never)
  // 800 is a whole amount and gets its snapshot. 12.5 cannot be expressed in whole minor units, so
  // it is booked but not frozen.
  for (const amount of [800, 12.5]) arrive(`expense:${amount}`, 'expense.posted', { amount })
  assert.deepEqual(rows('SELECT amount FROM expenses').flat(), [900, 800, 12.5])
  assert.deepEqual(rows('SELECT base_amount_minor FROM transaction_money_snapshots').flat(), [800])
})

/**
 * The spaces, the small letters and the amount given as text are deliberate: they must be stored
 * as EUR, BANK and the number 7. The base amount is passed in by the caller and does not follow
 * from the rate, so the same 7 goes with different base amounts.
 */
const money = (base_amount_minor: unknown, fields: object = {}) => ({
  original_currency: ' eur',
  original_amount_minor: '7',
  original_precision: 2,
  exchange_rate_scaled: 1_400_000_000,
  base_currency: 'RWF',
  base_amount_minor,
  base_precision: 0,
  rate_effective_at: '2026-03-01 08:00:00',
  rate_source: ' bank ',
  ...fields,
})

test('the valuation of a sale must agree with the sale, and with itself when it comes again', () => {
  const { arrive, rows } = shopWithSoda()
  const taxed = { tax_net_total: 85, tax_amount: 15 }
  // The amounts add up on the sale and on its line alike: 85 net and 15 tax make 100 gross.
  arrive('sale:s', 'sale.posted', { total: 100, ...taxed, lines: [{ ...line, ...taxed }] })
  // Its line exists but belongs to another sale, which is what the case with the foreign line
  // needs.
  arrive('sale:other', 'sale.posted', { lines: [{ ...line, sale_item_id: 'foreign' }] })
  const amounts = { net_money_snapshot: money(85), tax_money_snapshot: money(15), gross_money_snapshot: money(100) }
  const value = (fields: object = {}) =>
    arrive('sale:s', 'sale.valued', { ...amounts, lines: [{ sale_item_id: 'line', ...amounts }], ...fields })
  value()
  // An identical valuation is accepted again without adding anything. The cases below are then
  // measured against the sale and against the snapshots already stored.
  value()
  const gross = (fields: object) => ({ gross_money_snapshot: money(100, fields) })
  for (const [fields, message] of [
    [gross({ base_amount_minor: 101 }), 'SYNC_SALE_VALUATION_MISMATCH'],
    [gross({ base_amount_minor: 12.5 }), 'INVALID_SYNC_MONEY_SALE_GROSS_BASE'],
    [gross({ original_amount_minor: -1 }), 'INVALID_SYNC_MONEY_ORIGINAL_AMOUNT'],
    [gross({ original_currency: 'EURO' }), 'INVALID_SYNC_CURRENCY'],
    [gross({ original_precision: 3 }), 'SYNC_CURRENCY_PRECISION_MISMATCH'],
    [gross({ base_currency: 'USD', base_precision: 2 }), 'SYNC_BASE_CURRENCY_MISMATCH'],
    [gross({ exchange_rate_scale: 1000 }), 'INVALID_SYNC_MONEY_SNAPSHOT'],
    [gross({ exchange_rate_scaled: 1 }), 'SYNC_MONEY_SNAPSHOT_MISMATCH'],
    [{ outstanding_money_snapshot: 'all' }, 'MISSING_SYNC_MONEY_SNAPSHOT'],
    [{ lines: [{ sale_item_id: 'foreign' }] }, 'SYNC_SALE_LINE_MISMATCH'],
    [{ lines: [{ sale_item_id: 'line', ...amounts, tax_money_snapshot: money(1) }] }, /LINE_VALUATION_MISMATCH/],
  ] as const)
    assert.throws(() => value(fields), { message })
  // Six snapshots are three for the sale and three for its line. The single group shows that no
  // refused valuation changed or added one. The scale of 1,000,000 was not sent and is filled in.
  assert.deepEqual(
    rows(`SELECT COUNT(*), original_currency, original_amount_minor, rate_source, exchange_rate_scale
      FROM transaction_money_snapshots GROUP BY 2, 3, 4, 5`),
    [[6, 'EUR', 7, 'BANK', 1_000_000]],
  )
})

test('so must the valuations of a delivery and of its payments', () => {
  const { arrive, rows } = shopWithSoda()
  arrive('inventory_movement:m', 'inventory.received', received())
  arrive('inventory_movement:n', 'inventory.received', received({ receipt_id: 'other', receipt_item_id: 'foreign' }))
  // The 4400 paid and 600 of further costs make 5000, which over 10 pieces is 500 each. The 600 is
  // the sum of the two costs of 300 below.
  const landed = (fields: object = {}) => ({
    receipt_item_id: 'delivery-line',
    money_snapshot: money(4400),
    landed_cost: {
      purchase_base_amount_minor: 4400,
      acquisition_cost_allocated_minor: 600,
      landed_base_amount_minor: 5000,
      landed_unit_cost_base: 500,
      base_currency: 'RWF',
      ...fields,
    },
  })
  const costs = ['freight', 'HANDLING'].map((cost_type) => ({ cost_type, amount_minor: 300, base_currency: 'RWF' }))
  const valuation = { money_snapshot: money(4400), lines: [landed()], acquisition_costs: costs }
  const value = (fields: object = {}) =>
    arrive('stock_receipt:delivery', 'purchase.valued', { ...valuation, ...fields })
  value()
  value()
  // A mismatch is a payload at odds with itself or the receipt: 4400 + 600 is not 4400. A conflict
  // is one that differs from what is stored, such as 501 against 500, and here even the same costs
  // in another order count as different.
  for (const [fields, message] of [
    [{ lines: [] }, 'INVALID_PURCHASE_VALUATION_LINES'],
    [{ lines: [{ receipt_item_id: 'late' }] }, 'MISSING_STOCK_RECEIPT_ITEM'],
    [{ lines: [{ receipt_item_id: 'foreign' }] }, 'SYNC_PURCHASE_LINE_RECEIPT_MISMATCH'],
    [{ lines: [{ ...landed(), landed_cost: null }] }, 'MISSING_SYNC_LANDED_COST'],
    [{ lines: [landed({ landed_base_amount_minor: 4400 })] }, 'SYNC_LANDED_COST_MISMATCH'],
    [{ lines: [landed({ landed_unit_cost_base: 501 })] }, 'SYNC_LANDED_COST_CONFLICT'],
    [{ acquisition_costs: costs.toReversed() }, 'SYNC_ACQUISITION_COST_CONFLICT'],
    [{ acquisition_costs: [] }, 'SYNC_ACQUISITION_COST_CONFLICT'],
  ] as const)
    assert.throws(() => value(fields), { message })
  assert.deepEqual(rows('SELECT cost_type FROM purchase_acquisition_costs').flat(), ['FREIGHT', 'HANDLING'])

  // No debt was announced for this delivery; the payment is booked through the receipt alone. Its
  // valuation must then reduce the debt by the 1000 paid, so 999 is refused.
  arrive('payable_payment:p', 'payable.payment_posted', { receipt_id: 'delivery', amount: 1000 })
  const paid = { payable_reduction_base_minor: 999, money_snapshot: money(1000) }
  assert.throws(() => arrive('payable_payment:p', 'payable.payment_valued', paid), /SYNC_PAYABLE_REDUCTION_MISMATCH/)
})
