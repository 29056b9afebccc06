/*
 * Drives complete sales through one real shop and checks both the answer and the rows that each
 * sale writes or must not write. The shop and its salesperson are opened once and shared, so
 * products, sales, settings and currencies pile up from test to test, and the order of the tests
 * matters. Before each test three settings go back to their defaults; a test that changes another
 * one has to restore it or leave it to its successors. Helpers create products, sell as the
 * salesperson and read the database directly, while journal checks first note the last row and
 * then read what came after it.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'

let shop: TestShop
let seller: string

before(async () => {
  // Months count from zero here, so this is noon on 5 March 2026, the day that the sale number and
  // the fallback due date below are built from.
  shop = await openShop({ now: new Date(2026, 2, 5, 12) })
  seller = await shop.staff('salesperson', 'eric')
})
after(() => shop.stop())
// Just these three settings are reset. Stock display, the shift requirement, the logo and the
// enabled currencies keep whatever the previous test left.
beforeEach(() => setRules("business_type = 'retail', salesperson_price_override_policy = 'none', debts_enabled = 0"))

/**
 * The text goes into the statement as it is, so string values need their own SQL quotes. There is
 * no WHERE, as the settings are treated as a single row.
 */
const setRules = (assignments: string) => shop.sql(`UPDATE business_settings SET ${assignments}`)
/**
 * Gives the first row, or undefined when nothing matches, in which case reading a column from it
 * throws and fails the test.
 */
const row = (sql: string, ...args: unknown[]) => shop.sql(sql, ...args)[0]
const stockOf = (id: number) => row('SELECT stock_quantity AS stock FROM products WHERE id = ?', id).stock
/**
 * A mark to take just before the action under test. On an empty journal MAX gives null, and since
 * no rowid compares as greater than null, eventsSince would then find nothing.
 */
const journalEnd = () => row('SELECT MAX(rowid) AS last FROM v2_sync_outbox').last
const eventsSince = (last: number) =>
  shop.sql('SELECT event_type AS type FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', last).map(({ type }) => type)

let products = 0
/**
 * Makes a product as the owner and returns its id. The counter gives each one a new name unless
 * the test passes its own.
 */
async function product(fields: Record<string, unknown> = {}): Promise<number> {
  const name = `Product ${++products}`
  // The given fields come last and so win over the defaults: cost 350, price 500, 100 in stock.
  // Tests that name no price rely on the 500.
  const made = { name, category: 'Shelf', costPrice: 350, sellingPrice: 500, openingStock: 100, ...fields }
  return (await shop.asOwner('products', 'create', made)).id
}
/**
 * The default token is read at each call, not when the helper is defined, so it finds the seller
 * that the before hook has set by then.
 */
const sell = (sale: Record<string, unknown>, token = seller) => shop.call('sales', 'complete', token, sale)
/**
 * Returns a list, not a single payment, so that it can serve as the whole payments field or be
 * spread into a split.
 */
const cash = (amount: number) => [{ method: 'cash', amount }]
/**
 * Nothing turns dollars off again. The case that expects USD to be refused therefore has to run
 * before the first test that calls this.
 */
const takeDollars = () =>
  shop.asOwner('trading', 'configureCurrencies', {
    baseCurrency: 'RWF',
    enabledCurrencies: [{ code: 'RWF' }, { code: 'USD' }],
  })

// Has to stay the first test that sells: it expects sale number 000001 and counts whole tables,
// not just the rows of its own sale.
test('the first sale tells one story in stock, money, activity and sync journal', async () => {
  const soda = await product({ name: 'Soda', openingStock: 24 })
  // Taken after the product is made, so that events from its creation are not mistaken for events
  // of the sale.
  const before = journalEnd()
  const sale = await sell({ items: [{ productId: soda, quantity: 2 }], payments: cash(1000) })
  assert.deepEqual(
    [sale.saleNumber, sale.total, sale.taxName, sale.payments, sale.outstanding, sale.salesperson],
    ['S-20260305-000001', 1000, 'No tax', [{ ...cash(1000)[0], methodLabel: 'Cash', reference: null }], 0, 'eric'],
  )
  // 24 in stock less 2 sold.
  assert.equal(stockOf(soda), 22)
  assert.deepEqual(
    row(`SELECT (SELECT COUNT(*) FROM sales) AS sales, (SELECT COUNT(*) FROM sale_items) AS lines,
      (SELECT COUNT(*) FROM transaction_money_snapshots) AS money, (SELECT COUNT(*) FROM v24_sale_business_headers) AS headers,
      (SELECT COUNT(*) FROM sale_payments) AS payments, (SELECT COUNT(*) FROM audit_logs WHERE action = 'SALE_COMPLETED') AS audits`),
    { sales: 1, lines: 1, money: 6, headers: 1, payments: 1, audits: 1 },
  )
  assert.deepEqual(shop.sql("SELECT quantity_delta, reason FROM inventory_movements WHERE movement_type = 'SALE'"), [
    { quantity_delta: -2, reason: 'Sale S-20260305-000001 · Soda retail sale' },
  ])
  // The order is part of the check: the sale is announced before the movement and the payment that
  // belong to it.
  assert.deepEqual(eventsSince(before), ['sale.posted', 'inventory.movement.posted', 'sale_payment.posted'])
})

test('a refused sale leaves nothing behind', async () => {
  // Sold by the kilogram, so fractions are allowed and 3.001 fails for exceeding the stock of 3,
  // not for being a fraction.
  const id = await product({ name: 'Rice', unit: 'kg', openingStock: 3 })
  const archived = await product()
  shop.sql('UPDATE products SET is_active = 0 WHERE id = ?', archived)
  const prepared = await product()
  shop.sql("UPDATE products SET item_type = 'menu' WHERE id = ?", prepared)
  // One kilogram for 500, valid by itself; the fields passed in spoil one thing at a time.
  const item = (fields: object = {}) => ({ items: [{ productId: id, quantity: 1, ...fields }] })
  // The audit log has to stay last, because the final comparison treats the last count differently
  // from the others.
  const tables = ['sales', 'sale_items', 'sale_payments', 'inventory_movements', 'v2_sync_outbox', 'audit_logs']
  const counts = () => tables.map((table) => row(`SELECT COUNT(*) AS rows FROM ${table}`).rows)
  const before = counts()
  // The two parts add up to the exact total of 500, so the repeated method is the one thing left
  // to refuse.
  const twice = [...cash(200), ...cash(300)]
  // Each message also shows which check speaks first. USD is not enabled in either dollar case,
  // yet a rate of 0 is reported as a bad rate, so the rate is checked before the currency.
  // Payments have to meet the total of 500: 501 is too much, and none at all is refused because
  // credit is off. Asking for credit is refused even when the sale is paid in full.
  const cases: [sale: Record<string, unknown>, message: string][] = [
    [{}, 'Cart is empty'],
    [{ items: 'rice' }, 'Cart is empty'],
    [{ items: [{ productId: archived, quantity: 1 }] }, 'An item in this sale is no longer sellable'],
    [{ items: [{ productId: prepared, quantity: 1 }] }, 'Prepared menu items are not enabled in Retail mode'],
    [{ items: [null] }, 'An item in this sale is no longer sellable'],
    [item({ quantity: 0 }), 'Rice quantity must be greater than zero'],
    [item({ unitId: 999 }), 'Selected product unit is unavailable'],
    [item({ quantity: 3.001 }), 'Rice: only 3 kg available after tender commitments'],
    [
      { ...item(), payments: [] },
      'Payment allocations must equal the sale total. Enable customer credit for a balance due.',
    ],
    [{ ...item(), payments: cash(501) }, 'Total paid now cannot exceed the sale total of 500 RWF'],
    [{ ...item(), payments: cash(0) }, 'Each payment must be a positive whole base-currency amount'],
    [{ ...item(), payments: cash(499.5) }, 'Each payment must be a positive whole base-currency amount'],
    [{ ...item(), payments: twice }, 'Use each payment method only once in the same sale'],
    [{ ...item(), payments: [{ method: 'credit', amount: 500 }] }, 'Choose only active payment methods'],
    [{ ...item(), customerCredit: true, payments: cash(500) }, 'Customer credit is disabled by the Owner in Settings'],
    [{ ...item(), taxProfileId: 99 }, 'Selected tax profile is inactive or outside its effective period'],
    [{ ...item(), customerCurrency: 'USD', exchangeRate: '0' }, 'Exchange rate must be greater than zero'],
    [{ ...item(), customerCurrency: 'USD', exchangeRate: '1300' }, 'Currency USD is not enabled'],
    [{ ...item(), rateSource: 'friend' }, 'Unsupported customer exchange-rate source'],
    [{ ...item(), rateEffectiveAt: 'soon' }, 'Customer exchange-rate effective time is required'],
  ]
  for (const [sale, message] of cases) await refuses(sell(sale), message)
  // Hiding the stock has no effect on the shift refusal; it is set here for the sale of 4 kg
  // below.
  setRules('salesperson_show_stock = 0, require_shift_before_sale = 1')
  await refuses(sell(item()), 'Open a cashier shift before starting a sale')
  setRules('require_shift_before_sale = 0')
  // The seller may not see stock now, so the message no longer tells how many kilograms are left,
  // as it did for 3.001.
  await refuses(sell(item({ quantity: 4 })), 'Rice: insufficient stock for this sale')
  // Stock display has to be restored by hand, while the business type is put back before the next
  // test.
  setRules("salesperson_show_stock = 1, business_type = 'cafe'")
  await refuses(sell(item()), 'Direct retail items are not enabled in Café / Restaurant mode')
  await refuses(sell(item(), await shop.staff('housekeeper')), 'Access denied')
  // Creating the housekeeper and signing in add two audit entries. Every other count must equal
  // the one taken before the first refusal.
  assert.deepEqual(counts(), [...before.slice(0, -1), (before.at(-1) ?? 0) + 2], 'only the new account and its sign-in')
  assert.equal(stockOf(id), 3)
})

test('a salesperson changes prices only as far as the business allows, with a reason', async () => {
  const ranged = await product({ name: 'Soap', sellingPrice: 1000 })
  // The bounds are written straight to the table. The second product gets none, so its range
  // shrinks to its own price of 1000.
  shop.sql('UPDATE products SET min_sell_price = 900, max_sell_price = 1100 WHERE id = ?', ranged)
  const fixed = await product({ name: 'Salt', sellingPrice: 1000 })
  // The reason is given in each case, so a refusal is about the price or the approval. Extra
  // fields such as the approval land on the sale, not on the item.
  const at = (productId: number, price: unknown, more: object = {}) => ({
    items: [{ productId, quantity: 1, actualUnitPrice: price, priceOverrideReason: 'Regular customer' }],
    ...more,
  })
  const owner = { username: 'owner', password }
  // A price equal to the standard one, or a blank one, is no override and passes even under the
  // strictest policy. Approval by the owner frees the price of a product without bounds, 1500
  // instead of 1000, but does not lift configured bounds: 1101 and 899 stay refused with valid
  // credentials.
  const cases: [policy: string, sale: Record<string, unknown>, refusal?: string][] = [
    ['none', at(ranged, 1000)],
    ['none', at(ranged, ' ')],
    ['none', at(ranged, 950), 'Soap: price override is not allowed for salespeople'],
    ['within_range', at(ranged, 900.9)],
    ['within_range', at(ranged, 899), 'Soap: price must be between 900 and 1100 RWF'],
    ['within_range', at(fixed, 1001), 'Salt: price must be between 1000 and 1000 RWF'],
    ['within_range', at(ranged, -1), 'Soap: selling price must be zero or greater'],
    ['owner_approval', at(fixed, 1500, { ownerApproval: owner })],
    ['owner_approval', at(fixed, 1500), 'Username is required'],
    [
      'owner_approval',
      at(fixed, 1500, { ownerApproval: { username: 'owner' } }),
      'Owner approval is required for this price override',
    ],
    [
      'owner_approval',
      at(fixed, 1500, { ownerApproval: { ...owner, password: 'guess' } }),
      'Owner approval credentials are invalid',
    ],
    ['owner_approval', at(ranged, 950, { ownerApproval: owner })],
    ['owner_approval', at(ranged, 1101, { ownerApproval: owner }), 'Soap: price is above the configured maximum'],
    ['owner_approval', at(ranged, 899, { ownerApproval: owner }), 'Soap: price is below the configured minimum'],
  ]
  for (const [policy, sale, refusal] of cases) {
    setRules(`salesperson_price_override_policy = '${policy}'`)
    // Without a refusal the sale has to go through; an error from it fails the test.
    if (refusal) await refuses(sell(sale), refusal)
    else await sell(sale)
  }
  // The owner needs no approval but still has to give a reason.
  await refuses(
    sell({ items: [{ productId: fixed, quantity: 1, actualUnitPrice: 1 }] }, shop.owner),
    'Salt price override reason is required',
  )
  const sale = await sell({
    items: [
      { productId: ranged, quantity: 2 },
      { productId: fixed, quantity: 1, actualUnitPrice: 1200, priceOverrideReason: 'Delivered' },
    ],
    ownerApproval: owner,
  })
  // Two at 1000 plus one at 1200 make 3200, against 3000 at standard prices, so the variance is
  // 200.
  assert.deepEqual([sale.total, sale.standardTotal, sale.priceVarianceTotal], [3200, 3000, 200])
  // The approval is given once for the sale and is recorded on both lines, even on the one that
  // kept its price. The reason stays with the changed line.
  assert.deepEqual(
    shop.sql(
      'SELECT price_variance, price_override_reason, price_approved_by FROM sale_items WHERE sale_id = ?',
      sale.saleId,
    ),
    [
      { price_variance: 0, price_override_reason: null, price_approved_by: 1 },
      { price_variance: 200, price_override_reason: 'Delivered', price_approved_by: 1 },
    ],
  )
})

test('one product sold in several units leaves stock once, in its own unit', async () => {
  const id = await product({ name: 'Beer', unit: 'bottle', openingStock: 60 })
  // A crate of 24 has its own price of 11000, less than 24 bottles at 500, so a total worked out
  // from bottles would come out wrong.
  const units = await shop.asOwner('products', 'saveUnitConversion', {
    productId: id,
    displayUnit: 'crate',
    factorToBase: 24,
    sellingPrice: 11000,
  })
  const crate = units.find((unit: { displayUnit: string }) => unit.displayUnit === 'crate').unitId
  // One and a half crates would be 36 whole bottles, but the quantity is judged in the unit sold,
  // not in the base unit.
  await refuses(
    sell({ items: [{ productId: id, unitId: crate, quantity: 1.5 }] }),
    'Beer quantity must be a whole number for crate',
  )
  const sale = await sell({
    items: [
      { productId: id, unitId: crate, quantity: 1 },
      { productId: id, quantity: 3 },
      { productId: id, unitId: crate, quantity: 1 },
    ],
  })
  // Two crates and three bottles cost 11000 + 1500 + 11000 = 23500 and take 24 + 3 + 24 = 51 from
  // 60, leaving 9.
  assert.deepEqual([sale.total, stockOf(id)], [23500, 9])
  const moved = 'quantity_delta, display_unit_snapshot AS unit, display_quantity AS counted, base_quantity AS base'
  const movements = (sale: number) => shop.sql(`SELECT ${moved} FROM inventory_movements WHERE sale_id = ?`, sale)
  // Three lines of one product become one movement. As they mix units, it is counted in bottles.
  assert.deepEqual(movements(sale.saleId), [{ quantity_delta: -51, unit: 'bottle', counted: -51, base: -51 }])
  // The lines stay separate and keep the unit in which they were sold; the cost of a crate is 24
  // times 350, or 8400.
  assert.deepEqual(
    shop.sql('SELECT unit_cost, display_quantity, base_quantity FROM sale_items WHERE sale_id = ?', sale.saleId),
    [
      { unit_cost: 8400, display_quantity: 1, base_quantity: 24 },
      { unit_cost: 350, display_quantity: 3, base_quantity: 3 },
      { unit_cost: 8400, display_quantity: 1, base_quantity: 24 },
    ],
  )
  // Exactly two crates, so the next sale has to be allowed to empty the stock.
  shop.sql('UPDATE products SET stock_quantity = 48 WHERE id = ?', id)
  const crates = await sell({ items: [1, 1].map((quantity) => ({ productId: id, unitId: crate, quantity })) })
  // When the lines share one unit, the movement is counted in that unit: 2 crates, 48 bottles.
  assert.deepEqual(movements(crates.saleId), [{ quantity_delta: -48, unit: 'crate', counted: -2, base: -48 }])
})

test('money taken by several methods, a debt and a free item each settle in their own way', async () => {
  const id = await product({ sellingPrice: 12500 })
  const free = await product({ sellingPrice: 0 })
  // The request for a customer name is not reset before later tests, unlike the debt setting.
  setRules('debts_enabled = 1, ask_customer_name_on_receipt = 1')
  // An open shift for the seller, the first in this database, so that cash payments can be tied to
  // shift 1.
  await shop.sql("INSERT INTO shifts (user_id) SELECT id FROM users WHERE username = 'eric'")
  const items = [{ productId: id, quantity: 1 }]
  // The blanks around the name have to disappear from the receipt, and the due date is
  // deliberately no date; the end of the test shows what becomes of it.
  const debtor = { customerCredit: true, creditCustomerName: ' Jean Mugabo ', creditDueDate: 'tomorrow' }
  const split = [...cash(5000), { method: 'momo', amount: 7500, reference: ' TX-9 ' }]
  // The expected values are method, label, status, amount owed and receipt name. An initial
  // payment of 4000.9 counts as 4000, which leaves 8500 of 12500. Credit that is asked for but
  // paid in full opens no debt and drops the debtor's name. A free item settles with no payment or
  // with a payment of 0, which is refused for a sale that costs something.
  const cases: [sale: Record<string, unknown>, settled: unknown[]][] = [
    [{ items, payments: split, receiptCustomerName: 'Aline' }, ['other', 'Split payment', 'paid', 0, 'Aline']],
    [{ items, paymentMethod: 'momo' }, ['momo', 'Mobile Money', 'paid', 0, null]],
    [{ items, ...debtor, payments: [] }, ['credit', 'Customer credit', 'credit', 12500, 'Jean Mugabo']],
    [
      { items, ...debtor, creditInitialPaymentAmount: '4000.9', creditInitialPaymentMethod: 'momo' },
      ['credit', 'Customer credit • Mobile Money', 'part_paid', 8500, 'Jean Mugabo'],
    ],
    [{ items, ...debtor, payments: split }, ['other', 'Split payment', 'paid', 0, null]],
    [{ items: [{ productId: free, quantity: 1 }], payments: [] }, ['other', 'Split payment', 'paid', 0, null]],
    [{ items: [{ productId: free, quantity: 1 }], payments: cash(0) }, ['other', 'Split payment', 'paid', 0, null]],
  ]
  for (const [request, settled] of cases) {
    const sale = await sell(request)
    const { paymentMethod, paymentMethodLabel, settlementStatus, outstanding, receiptCustomerName } = sale
    assert.deepEqual([paymentMethod, paymentMethodLabel, settlementStatus, outstanding, receiptCustomerName], settled)
    // The money snapshot has no outstanding part when nothing is owed. RWF has no smaller unit
    // here, so its minor amount equals the plain one.
    assert.equal(sale.customerMoney.outstanding?.baseAmountMinor ?? 0, outstanding)
  }
  await refuses(sell({ items, customerCredit: true, payments: [] }), 'Customer name is required for a credit sale')
  // Two sales used this split, so the limit keeps one pair. The blanks around the reference are
  // gone.
  assert.deepEqual(
    shop.sql('SELECT payment_method, reference, shift_id FROM sale_payments WHERE amount IN (5000, 7500) LIMIT 2'),
    [
      { payment_method: 'cash', reference: null, shift_id: 1 },
      { payment_method: 'momo', reference: 'TX-9', shift_id: null },
    ],
    'only cash belongs to the shift',
  )
  // The word was not usable as a day, so the debt falls due on the day of the sale.
  assert.equal(row('SELECT credit_due_date AS due FROM sales WHERE credit_due_date IS NOT NULL').due, '2026-03-05')
})

test('a receipt names its seller as the record does, also after a change of the own name', async () => {
  const { id } = row("SELECT id FROM users WHERE username = 'owner'")
  await shop.asOwner('users', 'update', { userId: id, fullName: 'Aline Mutesi', role: 'owner' })
  // The owner sells with a token that was already in use before the renaming, so the name cannot
  // come from what was known at sign-in.
  const sale = await sell({ items: [{ productId: await product(), quantity: 1 }] }, shop.owner)
  assert.equal(sale.salesperson, 'Aline Mutesi')
})

test('blanks around a method or a day change nothing, and the logo stays out of the answer', async () => {
  setRules("debts_enabled = 1, business_logo_data_url = 'data:image/png;base64,AAAA'")
  const items = [{ productId: await product(), quantity: 1 }]
  const paid = await sell({ items, paymentMethod: ' momo' })
  // The method credit opens a debt by itself, without the customerCredit flag. The trailing blank
  // must not hide it.
  const owed = await sell({
    items,
    paymentMethod: 'credit ',
    creditCustomerName: 'Jean',
    creditDueDate: ' 2026-04-01 ',
    creditInitialPaymentAmount: 100,
    creditInitialPaymentMethod: 'momo ',
  })
  assert.deepEqual([paid.paymentMethod, owed.initialPaymentMethod, owed.creditDueDate], ['momo', 'momo', '2026-04-01'])
  // The logo is stored as a data URL, so this word in the answer would give it away.
  assert.doesNotMatch(JSON.stringify(paid), /base64/)
  // The logo is not among the settings that are reset before each test.
  setRules('business_logo_data_url = NULL')
})

test('other devices hear of a debt in dollars in an order that they can follow', async () => {
  // Two at 6500 and a gift at 0. The gift still needs a line and a stock movement of its own,
  // which shows in the lists below.
  const items = [
    { productId: await product({ sellingPrice: 6500 }), quantity: 2 },
    { productId: await product(), quantity: 1, actualUnitPrice: 0, priceOverrideReason: 'Gift' },
  ]
  setRules('debts_enabled = 1')
  await takeDollars()
  const before = journalEnd()
  const { saleId, saleNumber } = await sell(
    {
      items,
      customerCredit: true,
      creditCustomerName: 'Jean',
      payments: [{ method: 'cash', amount: 2600, reference: 'B-7' }],
      customerCurrency: 'USD',
      exchangeRate: '1300',
      rateSource: 'bank',
      rateEffectiveAt: '2026-03-05 08:00:00',
    },
    shop.owner,
  )
  // Read by rowid, the order in which the events were written.
  const told = shop.sql('SELECT event_type, payload_json FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', before)
  // The debt is created before the payment on it is posted. Two products give two movements.
  assert.deepEqual(
    told.map((event) => event.event_type),
    [
      'sale.posted',
      'receivable.created',
      'sale.valued',
      'receivable.payment_posted',
      'inventory.movement.posted',
      'inventory.movement.posted',
      'sale_payment.posted',
    ],
  )
  // Payloads carry global ids in place of local row numbers. The map stores the local id as text,
  // hence the conversion.
  const globalId = (type: string, id: number) =>
    row('SELECT global_id AS id FROM sync_entity_map WHERE entity_type = ? AND local_id = ?', type, String(id)).id
  // The rate of 1300 is kept as a whole number, multiplied by a million. Dollars count in cents
  // and francs in whole units. The given time is read as UTC and the source is told in capitals.
  const dollars = (cents: number, francs: number) => ({
    original_currency: 'USD',
    original_amount_minor: cents,
    original_precision: 2,
    exchange_rate_scaled: 1300000000,
    exchange_rate_scale: 1000000,
    base_currency: 'RWF',
    base_amount_minor: francs,
    base_precision: 0,
    rate_effective_at: '2026-03-05T08:00:00.000Z',
    rate_source: 'BANK',
  })
  // No tax applies to this sale, so net and gross are the same.
  const money = (cents: number, francs: number) => ({
    net_money_snapshot: dollars(cents, francs),
    tax_money_snapshot: dollars(0, 0),
    gross_money_snapshot: dollars(cents, francs),
  })
  const lines = shop.sql('SELECT id FROM sale_items WHERE sale_id = ? ORDER BY id', saleId)
  // The texts are compared, so the order of the keys counts too. At 1300 francs to the dollar,
  // 13000 francs are 1000 cents; after 2600 paid, 10400 francs or 800 cents stay owed.
  assert.equal(
    told[2].payload_json,
    JSON.stringify({
      sale_id: globalId('sale', saleId),
      sale_number: saleNumber,
      settlement_status: 'part_paid',
      ...money(1000, 13000),
      outstanding_money_snapshot: dollars(800, 10400),
      lines: [
        { sale_item_id: globalId('sale_item', lines[0].id), ...money(1000, 13000) },
        { sale_item_id: globalId('sale_item', lines[1].id), ...money(0, 0) },
      ],
    }),
  )
  // The receivable is mapped under the local id of its sale. The amount is in francs, although the
  // customer dealt in dollars.
  assert.equal(
    told[3].payload_json,
    JSON.stringify({
      receivable_id: globalId('receivable', saleId),
      sale_id: globalId('sale', saleId),
      amount: 2600,
      payment_method: 'cash',
      payment_method_label: 'Cash',
      reference: 'B-7',
      note: 'Initial payment at sale',
    }),
  )
})

test('a sale keeps its tax and the customer currency as they were', async () => {
  const id = await product({ sellingPrice: 6500 })
  const { id: vat } = await shop.asOwner('tenders', 'saveTaxProfile', { name: 'VAT', ratePercent: 18 })
  await takeDollars()
  const items = [{ productId: id, quantity: 2 }]
  const sale = await sell({ items, taxProfileId: vat, customerCurrency: ' usd', exchangeRate: '1300' })
  // The tax is added on top of the price: 18% of 13000 is 2340, together 15340.
  assert.deepEqual(
    [sale.taxNetTotal, sale.taxAmount, sale.total, sale.taxName, sale.taxRateBps, sale.taxPriceMode],
    [13000, 2340, 15340, 'VAT', 1800, 'exclusive'],
  )
  const { originalCurrency, originalAmountMinor, exchangeRateScaled } = sale.customerMoney.gross
  // 15340 francs at 1300 are 11.80 dollars. The currency was given in small letters with a blank
  // before it.
  assert.deepEqual([originalCurrency, originalAmountMinor, exchangeRateScaled], ['USD', 1180, 1300000000])
  assert.equal(sale.items[0].customerMoney.net.originalAmountMinor, 1000)
  // Profile 0 leaves the tax name null, whereas the very first sale, which gave no profile at all,
  // was named No tax.
  assert.equal((await sell({ items, taxProfileId: 0 })).taxName, null)

  // From here on the product is taxed by a policy whose price already contains the tax, not by the
  // profile above.
  const group = await shop.asOwner('taxPolicy', 'saveGroup', {
    name: 'Standard',
    treatment: 'STANDARD_RATED',
    priceMode: 'inclusive',
    effectiveFrom: '2026-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps: 1800 }],
  })
  await shop.asOwner('taxPolicy', 'assign', { scope: 'product', scopeId: id, groupId: group.id })
  // The digest stands for this cart and this policy, and the sale has to hand it back. The amount
  // is that of two pieces at 6500.
  const preview = await shop.call('taxPolicy', 'previewCart', seller, {
    lines: [{ productId: id, amountMinor: 13000 }],
  })
  const changed = 'The tax policy or cart changed after preview. Review the checkout and retry.'
  // One piece is not the cart that was previewed.
  await refuses(sell({ items: [{ productId: id, quantity: 1 }], structuredTaxDigest: preview.digest }), changed)
  // Leaving the digest out is refused in the same way, so the preview cannot be skipped.
  await refuses(sell({ items }), changed)
  const taxed = await sell({ items, structuredTaxDigest: preview.digest })
  // The total stays 13000; the net is 13000 / 1.18, rounded to 11017, and the remaining 1983 is
  // tax.
  assert.deepEqual(
    [taxed.taxName, taxed.taxNetTotal, taxed.taxAmount, taxed.total],
    ['Product-level tax policies', 11017, 1983, 13000],
  )
  assert.equal(taxed.items[0].taxPolicySnapshot.policy.name, 'Standard')
  // Once a policy is in force, a product without one can no longer be sold, though such products
  // sold freely until now.
  const other = await product({ name: 'Untaxed' })
  await refuses(
    sell({ items: [{ productId: other, quantity: 1 }] }),
    'Untaxed: tax treatment must be confirmed by the Owner',
  )
})
