/*
 * Runs a shop's credit sales, collections, returns and customer register through its service
 * calls, and compares the answers with worked amounts and with rows read straight from the
 * database. Each test opens a shop of its own, so no test depends on another, and most fill it
 * through hillBakery, which gives one account with an open, an overdue and a voided sale. Within a
 * test the order counts, because later figures build on the payments, returns and settings above
 * them. Two tests also count the rows of the books before and after, to show that a repeated or
 * refused request adds nothing.
 */
import assert from 'node:assert/strict'
import { hash, randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { test } from 'node:test'
import { databaseName, openForReading } from '../../src/db/files.ts'
import { customerAccountOvercollectionReviewV24 } from '../../src/sales/credit/accounts.ts'
import { paymentsAtSale } from '../../src/ui/selling/checkout/receipt.ts'
import { password, refuses } from '../support/business.ts'
import { type CreditShop, hillBakery, openCreditShop } from '../support/credit.ts'

// Kigali is two hours ahead of UTC all year, so what counts as today or overdue does not depend on
// the machine's own zone. The summary at 22:30 UTC needs this: in the shop it is already 00:30 on
// the next day.
process.env.TZ = 'Africa/Kigali'

/**
 * Values come back in the order of the names asked for. A name the record lacks gives undefined,
 * which the strict comparison tells apart from null.
 */
const pick = (record: Record<string, unknown>, ...names: string[]) => names.map((name) => record[name])
const column = (rows: Record<string, unknown>[], name: string) => rows.map((row) => row[name])
/**
 * Every call gets a fresh request id, so two calls are two payments. The input is spread last, so
 * a caller that passes its own requestId can send the same payment again.
 */
const collect = (shop: CreditShop, input: object) =>
  shop.asOwner('credit', 'collectAccount', { requestId: randomUUID(), paymentMethod: 'cash', ...input })
/**
 * Counts the rows of the tables a payment writes to, with the audit log and the outbox. It notices
 * rows added or removed, not rows changed in place.
 */
const books = (shop: CreditShop) =>
  ['customer_credit_payments', 'sale_payments', 'customer_account_collections_v24', 'audit_logs', 'v2_sync_outbox'].map(
    (table) => shop.sql(`SELECT COUNT(*) AS rows FROM ${table}`)[0].rows,
  )

test('one payment settles the oldest debt first, and is booked once however often it is sent', async () => {
  const shop = await openCreditShop()
  await shop.asOwner('control', 'openShift', { openingFloat: 0 })
  const { accountId, bread, beans, voided } = await hillBakery(shop)
  // The account id is the first 32 hex digits of a hash over the lower-case name and the phone
  // reduced to its digits without the leading zero: 0722 555 010 becomes 722555010. Another way of
  // building this key would give existing customers new ids.
  assert.equal(accountId, hash('sha256', 'hill bakery|722555010').slice(0, 32))
  const account = await shop.asOwner('credit', 'account', accountId)
  const figures = ['customerName', 'customerPhone', 'outstanding', 'overdue', 'openDebts']
  // 4800 for the beans, which are overdue, and 6500 still open on the bread make 11,300. The
  // voided sale is listed among the debts below but is not counted as open.
  assert.deepEqual(pick(account, ...figures), ['Hill Bakery', '0722 555 010', 11_300, 4800, 2])
  assert.deepEqual(column(account.debts, 'saleId'), [beans, voided, bread])
  const { rows } = await shop.asOwner('credit', 'accounts')
  assert.deepEqual(
    rows.map((row: typeof account) => pick(row, ...figures)),
    [pick(account, ...figures)],
  )

  const request = { requestId: randomUUID(), accountId, amount: 6000, paymentMethod: 'cash', reference: ' R-1 ' }
  // Remembers where the outbox ended, so that the events of this collection can be read apart from
  // those of the sales before it.
  const [{ last }] = shop.sql('SELECT MAX(rowid) AS last FROM v2_sync_outbox')
  const first = await collect(shop, request)
  // The overdue 4800 is paid in full first, and the remaining 1200 of the 6000 goes to the bread.
  assert.deepEqual(first.allocations, [
    { saleId: beans, amount: 4800 },
    { saleId: bread, amount: 1200 },
  ])
  assert.deepEqual(pick(first.account, 'outstanding', 'overdue', 'openDebts'), [5300, 0, 1])
  // Both parts carry the number of the one collection. The deposit paid at the sale belongs to no
  // collection, hence null.
  assert.deepEqual(column(first.account.payments, 'collectionId'), [1, 1, null])
  assert.deepEqual(column(shop.sql('SELECT * FROM sales'), 'settlement_status'), ['part_paid', 'paid', 'credit'])
  // The float of 0, the deposit of 2500 and the collection of 6000 make 8500 in the till.
  assert.equal((await shop.asOwner('control', 'activeShift')).expectedCash, 8500)
  assert.deepEqual(
    column(shop.sql('SELECT * FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', last), 'event_type'),
    ['receivable.payment_posted', 'sale_payment.posted', 'receivable.payment_posted', 'sale_payment.posted'],
  )
  // The stored hash covers exactly this text, so the order of the keys matters. The reference is
  // trimmed before hashing, and absent fields stand as null; a resend is compared with this hash.
  const asked = `{"key":"${accountId}","amount":6000,"method":"cash","reference":"R-1","note":null,"mode":"oldest_due","selected":null}`
  assert.equal(shop.sql('SELECT * FROM customer_account_collections_v24')[0].request_hash, hash('sha256', asked))
  const summary = await shop.asOwner('credit', 'accountsSummary')
  // The deposit is reported apart from collections, so the 2500 is not part of the 6000.
  assert.deepEqual(pick(summary, 'outstanding', 'collectionsToday', 'initialDepositsToday'), [5300, 6000, 2500])

  // The amount is above the balance by now, and cash is switched off: the answer is still the first one's.
  await shop.asOwner('payments', 'update', { code: 'cash', label: 'Cash', isActive: false })
  await shop.staff('salesperson', 'eric')
  // After the restart a resend has to be recognised from what was stored with the first one.
  await shop.restart()
  const signIn = async (username: string) => (await shop.call('auth', 'login', { username, password })).token
  const [owner, eric] = [await signIn('owner'), await signIn('eric')]
  const before = books(shop)
  // Changes are spread over the original request, so the request id stays the same while one field
  // differs.
  const send = (token: string, changes = {}) => shop.call('credit', 'collectAccount', token, { ...request, ...changes })
  assert.deepEqual(pick(await send(owner), 'batchId', 'alreadyRecorded', 'received'), [1, true, 6000])
  // The same id and the same content are still refused when another employee sends them. The
  // owner's changed note is refused because it alters the hash.
  await refuses(send(eric), 'A collection reference belongs to another employee')
  await refuses(send(owner, { note: 'Again' }), 'Collection reference reused for different payment')
  assert.deepEqual(books(shop), before)
  await shop.stop()
})

test('a refused payment or collection leaves the books as they were', async () => {
  const shop = await openCreditShop()
  const { accountId, bread, beans, voided } = await hillBakery(shop)
  // The name is the same but no phone is given, so this sale belongs to another account. It serves
  // below as an invoice that Hill Bakery may not pay.
  const stranger = await shop.sellOnCredit('Hill Bakery', shop.bread, 1)
  const { saleId: paid } = await shop.asOwner('sales', 'complete', { items: [{ productId: shop.bread, quantity: 1 }] })
  await shop.asOwner('payments', 'update', { code: 'card', label: 'Card', isActive: false })
  const keeper = await shop.staff('housekeeper')
  const seller = await shop.staff('salesperson')
  // Set after the sales are made, and this test opens no shift, so cash is refused from here on.
  shop.sql('UPDATE business_settings SET require_shift_before_sale = 1')
  // Taken after all the preparation, since creating staff or changing a payment method may itself
  // add audit or outbox rows.
  const before = books(shop)
  const selected = (...shares: [number, number][]) => ({
    allocationMode: 'selected',
    allocations: shares.map(([saleId, amount]) => ({ saleId, amount })),
  })
  // Each row changes a sound request for 1000 in cash. Most selections add up to 1000 on purpose,
  // so that only the rule in question can refuse them: 1500 and -500 have the right sum but a
  // negative share. The limits are passed by one, 11,301 against a balance of 11,300 and 4801
  // against an invoice of 4800. The unchanged request in the last row fails only for want of a
  // till, so the other cash rows are stopped by checks that come before that one.
  const collections: [object, string][] = [
    [{ reference: 'a\u001db' }, 'Invalid text'],
    [{ amount: 1000.5 }, 'Invalid payment amount'],
    [{ requestId: 'short' }, 'Invalid account collection reference'],
    [{ paymentMethod: 'credit' }, 'Invalid payment method or allocation mode'],
    [{ allocations: [] }, 'Automatic allocation cannot include invoice overrides'],
    [selected(), 'Select specific invoices'],
    [{ amount: 11_301 }, 'Payment exceeds current customer balance; refresh'],
    [{ accountId: '0'.repeat(32) }, 'Payment exceeds current customer balance; refresh'],
    [{ allocationMode: 'selected', allocations: [null] }, 'Invalid sale'],
    [selected([bread, 1500], [beans, -500]), 'Invalid allocated amount'],
    [selected([bread, 400], [bread, 600]), 'Duplicate invoice selected'],
    [selected([voided, 1000]), 'Invoice balance exceeded'],
    [selected([stranger, 900], [bread, 100]), 'Invoice balance exceeded'],
    [{ amount: 4801, ...selected([beans, 4801]) }, 'Invoice balance exceeded'],
    [selected([bread, 400], [beans, 500]), 'Invoice allocation does not equal received amount'],
    [{ paymentMethod: 'card' }, 'Selected payment method is disabled'],
    [{}, 'Open your own till before receiving cash'],
  ]
  // The changed input is the assertion's message, so a failure names its row.
  for (const [input, message] of collections)
    await refuses(collect(shop, { accountId, amount: 1000, ...input }), message, JSON.stringify(input))
  // A payment on one sale has rules of its own. Fractions are dropped, so 0.9 counts as 0, and
  // text that is no number gets the same answer. The method credit is treated as cash here and
  // asks for a shift, while a collection refuses it outright.
  const payments: [object, string][] = [
    [{ paymentMethod: 'card' }, 'Selected payment method is disabled'],
    [{ note: 'x'.repeat(251) }, 'Text is too long'],
    [{ saleId: 999 }, 'Sale not found'],
    [{ saleId: paid }, 'This sale is not a customer-credit sale'],
    [{ saleId: voided }, 'This credit sale is no longer active'],
    [{ amount: 0.9 }, 'Payment amount must be greater than zero'],
    [{ amount: 'much' }, 'Payment amount must be greater than zero'],
    [{ amount: 6501 }, 'Payment exceeds the outstanding balance of 6500 RWF'],
    [{ paymentMethod: 'credit' }, 'Open a cashier shift before collecting a cash credit payment'],
  ]
  for (const [input, message] of payments) {
    const payment = shop.asOwner('credit', 'recordPayment', { saleId: bread, amount: 1000, ...input })
    await refuses(payment, message, JSON.stringify(input))
  }
  await refuses(shop.call('credit', 'accounts', keeper), 'Access denied')
  await refuses(shop.call('credit', 'accountsSummary', seller), 'Access denied')

  // A failure at the second sale takes the first one's payment back.
  shop.sql(`CREATE TEMP TRIGGER full BEFORE INSERT ON customer_account_allocations_v24 WHEN NEW.sale_id = ${bread}
    BEGIN SELECT RAISE(ABORT, 'Disk full'); END`)
  // Mobile money gets past the till check that stops cash. The 4800 for the beans is booked first,
  // then the 1200 for the bread meets the trigger, and both must be undone. A temporary trigger
  // exists only on the connection that made it, so this works because shop.sql shares the shop's
  // connection.
  await refuses(collect(shop, { accountId, amount: 6000, paymentMethod: 'momo' }), 'Disk full')
  // One comparison covers every refusal in this test, the failed write included.
  assert.deepEqual(books(shop), before)
  await shop.stop()
})

test('payments and a return end a debt, and only then can debts be switched off', async () => {
  const shop = await openCreditShop()
  const { accountId, bread, beans } = await hillBakery(shop)
  await collect(shop, { accountId, amount: 6000 })
  // The amount arrives as text with a fraction and is booked as 2000. The bread owed 5300 after
  // the collection, so 3300 remains.
  const momo = { saleId: bread, amount: '2000.9', paymentMethod: 'momo', reference: 'MM-7' }
  const payment = await shop.asOwner('credit', 'recordPayment', momo)
  assert.deepEqual(pick(payment, 'amount', 'outstanding', 'settlementStatus'), [2000, 3300, 'part_paid'])
  // The reference was given for the bread but shows on the beans sale too, so these references
  // belong to the customer and not to one sale.
  assert.ok((await shop.asOwner('credit', 'get', beans)).customerReferences.includes('MM-7'))
  // Each credit payment has a twin among the sale payments, tied to it by this source key. No
  // shift is open in this test, so its shift stays null.
  const [mirror] = shop.sql('SELECT * FROM sale_payments WHERE source_key = ?', `credit:${payment.id}`)
  assert.deepEqual(pick(mirror, 'amount', 'payment_method', 'reference', 'shift_id'), [2000, 'momo', 'MM-7', null])
  const [{ details }] = shop.sql("SELECT details FROM audit_logs WHERE action = 'CUSTOMER_CREDIT_PAYMENT_RECORDED'")
  assert.deepEqual(pick(JSON.parse(details), 'customerName', 'saleNumber', 'outstandingAfter'), [
    'Hill Bakery',
    'S-20260610-000001',
    3300,
  ])

  const [{ id: saleItemId }] = shop.sql('SELECT id FROM sale_items WHERE sale_id = ?', bread)
  const items = [{ saleItemId, quantity: 1, disposition: 'restock' }]
  await shop.asOwner('control', 'returnSale', { saleId: bread, items, refundMethod: 'cash', reason: 'Stale' })
  const sale = await shop.asOwner('credit', 'get', bread)
  // The returned loaf takes 900 off the debt although cash is named as the refund, and the amount
  // paid stays whole: 9000 less 5700 less 900 leaves 2400.
  assert.deepEqual(pick(sale, 'paid', 'creditAdjustments', 'outstanding'), [5700, 900, 2400])
  // Newest first: the mobile money, the share of the collection, the deposit.
  assert.deepEqual(column(sale.payments, 'amount'), [2000, 1200, 2500])

  // Reads the settings afresh on each call and sends them back whole with one value changed, so
  // the second try differs from the first only in what is owed.
  const switchOff = async () =>
    shop.asOwner('settings', 'update', { ...(await shop.asOwner('settings', 'get')), debtsEnabled: false })
  await refuses(switchOff(), /Customers: 2400 RWF/)
  const rest = { amount: 2400, allocationMode: 'selected', allocations: [{ saleId: bread, amount: 2400 }] }
  assert.equal((await collect(shop, { accountId, ...rest })).account.outstanding, 0)
  assert.equal((await shop.asOwner('credit', 'get', bread)).settlementStatus, 'paid')
  // The till's receipt still tells what was paid and owed on its day.
  const copy = await shop.asOwner('sales', 'get', bread)
  // 9000 less the deposit of 2500 is 6500. Neither the later payments nor the return may alter
  // this copy, though the debt itself is now 0.
  assert.deepEqual(
    [paymentsAtSale(copy).map(({ amount }) => amount), copy.customerMoney.outstanding.baseAmountMinor],
    [[2500], 6500],
  )
  await switchOff()
  await refuses(shop.asOwner('credit', 'list'), 'Debts / Amadeni are disabled by the Owner in Settings')
  await shop.stop()
})

test('both lists put what is late first, and find by what a cashier knows', async () => {
  const shop = await openCreditShop()
  const { bread, beans } = await hillBakery(shop)
  const today = await shop.sellOnCredit('Zoe', shop.bread, 20, { creditDueDate: '2026-06-10' })
  const undated = await shop.sellOnCredit('Émile', shop.bread, 1)
  shop.sql('UPDATE sales SET credit_due_date = NULL WHERE id = ?', undated)
  // The hyphen and the missing phone make this a separate account from Hill Bakery, and the next
  // line pays it in full.
  const settled = await shop.sellOnCredit('Hill-Bakery', shop.bread, 1, { creditDueDate: '2026-06-01' })
  await shop.asOwner('credit', 'recordPayment', { saleId: settled, amount: 900 })

  // Rows are compared in order: the earliest due date first, and a sale without one last. By
  // default settled sales are left out; an unknown scope brings them in, but not the voided sale.
  const sales: [object, number[]][] = [
    [{}, [beans, today, bread, undated]],
    [{ scope: 'overdue' }, [beans]],
    [{ scope: 'paid' }, [settled]],
    [{ scope: 'whatever' }, [beans, settled, today, bread, undated]],
    [{ search: '+250' }, [beans]],
    [{ search: '0722555010' }, [beans, bread]],
    [{ search: '225 55' }, [beans, bread]],
    [{ search: 'uwase', page: 2, pageSize: 10 }, []],
    [{ search: 'uwase', scope: 'overdue' }, [beans]],
  ]
  for (const [input, ids] of sales)
    assert.deepEqual(column((await shop.asOwner('credit', 'list', input)).rows, 'saleId'), ids, JSON.stringify(input))
  // Here one row stands for a whole account. A phone is found in any common spelling and by part
  // of its digits, but the 22 in "Shop 22" must not match a phone, and a lone "+" finds nobody
  // instead of everybody. The sale number in the last row is that of the voided sale, which still
  // leads to its account.
  const accounts: [object, string[]][] = [
    [{}, ['Hill Bakery', 'Zoe', 'Émile']],
    [{ scope: 'overdue' }, ['Hill Bakery']],
    [{ scope: 'paid' }, ['Hill-Bakery']],
    [{ search: 'éMILE' }, ['Émile']],
    [{ search: '555 01' }, ['Hill Bakery']],
    [{ search: '0722555010' }, ['Hill Bakery']],
    [{ search: '00250 722-555-010' }, ['Hill Bakery']],
    [{ search: 'tel 0722555010' }, ['Hill Bakery']],
    [{ search: '22555' }, ['Hill Bakery']],
    [{ search: 'Shop 22' }, []],
    [{ search: '+' }, []],
    [{ search: 's-20260610-000003', scope: 'all' }, ['Hill Bakery']],
  ]
  for (const [input, names] of accounts) {
    const { rows } = await shop.asOwner('credit', 'accounts', input)
    assert.deepEqual(column(rows, 'customerName'), names, JSON.stringify(input))
  }
  // Unlike the list of sales, the list of accounts refuses a scope it does not know.
  await refuses(shop.asOwner('credit', 'accounts', { scope: 'whatever' }), 'Invalid account filter')

  // Just after local midnight, while it is still 10 June in UTC.
  shop.at(new Date('2026-06-10T22:30:00Z'))
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const summary = await shop.call('credit', 'accountsSummary', token)
  // Zoe's 18,000 was due on 10 June and is now late, so with the 4800 it makes 22,800 in two
  // accounts. The 900 collected earlier belongs to yesterday, so today's figure is 0.
  assert.deepEqual(pick(summary, 'overdue', 'overdueAccounts', 'accounts', 'collectionsToday'), [22_800, 2, 3, 0])
  // The largest debt comes first: 18,000, then 11,300, then 900.
  assert.deepEqual(column(summary.topDebtors, 'customerName'), ['Zoe', 'Hill Bakery', 'Émile'])
  await shop.stop()
})

test('a debtor is found by the name that is read, however it was copied', async () => {
  const shop = await openCreditShop()
  // All four read as "Jean Bosco". They differ in doubled spaces, tabs, line breaks, and marks
  // that do not show, such as a soft hyphen or a byte order mark.
  const names = ['Jean Bosco', 'Jean  Bosco', '\u202aJean\ufeff\u00a0\u200dBos\u00adco\u202c', 'Jean\tBosco\u200b\n']
  const sales = []
  for (const name of names) sales.push(await shop.sellOnCredit(name, shop.bread, 1))
  // Here the invisible joiners carry meaning, in the Persian word and in the emoji, so cleaning a
  // name must keep them.
  const joined = 'می\u200cخواهم 👩\u200d🍳'
  await shop.sellOnCredit(joined, shop.bread, 1)
  // A name made only of an invisible mark counts as empty.
  await refuses(shop.sellOnCredit('\u200e', shop.bread, 1), 'Customer name is required for a credit sale')
  assert.deepEqual(
    new Set(column(shop.sql('SELECT * FROM sales'), 'credit_customer_name')),
    new Set([names[0], joined]),
  )

  // As an earlier version has stored them, or another desktop: they keep their accounts, and are found as well.
  for (const [index, id] of sales.entries())
    shop.sql('UPDATE sales SET credit_customer_name = ? WHERE id = ?', names[index], id)
  const period = { from: '2026-06-10', to: '2026-06-10' }
  for (const search of ['jean bosco', '\u200ejean\u00a0 bosco']) {
    const accounts = await shop.asOwner('credit', 'accounts', { search })
    // Four sales of 900 stand in three accounts, because two of the stored spellings still share a
    // key. The search finds all of them.
    assert.deepEqual(column(accounts.rows, 'outstanding'), [1800, 900, 900])
    // Without a phone the key ends at the bar.
    assert.equal(accounts.rows[0].accountId, hash('sha256', 'jean bosco|').slice(0, 32))
    assert.equal((await shop.asOwner('credit', 'list', { search })).total, 4)
    assert.equal((await shop.asOwner('sales', 'list', { ...period, search })).total, 4)
  }

  // Else a hotel would pay what the one account shows, and still owe what stands in the other.
  for (const [name, creditCustomerPhone] of [
    ['Hôtel Ibirunga', '0788 123 456'],
    ['HOTEL IBIRUNGA', '+250788123456'],
    ['Hotel Ibirunga', '0788 123 457'],
  ] as const)
    await shop.sellOnCredit(name, shop.bread, 1, { creditCustomerPhone })
  const { rows } = await shop.asOwner('credit', 'accounts', { search: 'hotel' })
  // Accent, capitals and the way the country code is written do not separate accounts, so two
  // sales make 1800 under the first spelling. One other digit in the phone does separate them.
  assert.deepEqual(
    rows.map((row: Record<string, unknown>) => pick(row, 'customerName', 'outstanding')),
    [
      ['Hotel Ibirunga', 900],
      ['Hôtel Ibirunga', 1800],
    ],
  )
  await shop.stop()
})

test('what two devices both collected is shown as too much, and pays no other debt', async () => {
  const shop = await openCreditShop()
  const { accountId, beans } = await hillBakery(shop)
  // Written straight into the table, past the checks that would refuse it: 5000 in all against the
  // 4800 owed for the beans.
  for (const amount of [4000, 1000])
    shop.sql(
      `INSERT INTO customer_credit_payments (sale_id, amount, payment_method, payment_method_label, received_by)
       VALUES (?, ?, 'cash', 'Cash', 1)`,
      beans,
      amount,
    )
  // The bread still owes its full 6500. Had the extra 200 spilled over, this would be 6300.
  assert.equal((await shop.asOwner('credit', 'account', accountId)).outstanding, 6500)
  await shop.stop()
  // The shop is stopped first, and the database file is then opened on its own for reading.
  const db = openForReading(join(shop.folder, databaseName))
  const { count, items } = customerAccountOvercollectionReviewV24(db)
  db.close()
  assert.deepEqual([count, items.map(({ saleId, excess }) => [saleId, excess])], [1, [[beans, 200]]])
})

test('the owner keeps the register of customers, and a salesperson reads those in use', async () => {
  const shop = await openCreditShop()
  const seller = await shop.staff('salesperson')
  const { id } = await shop.asOwner('customers', 'create', { name: ' Grace ', phone: '0788', notes: 'Pays late' })
  await shop.asOwner('customers', 'create', { name: 'zed' })
  // An update replaces the whole record: phone and notes are not sent, so they are null below.
  await shop.asOwner('customers', 'update', { id, name: 'Grace M.', email: 'grace@example.test' })
  await shop.asOwner('customers', 'setActive', { id, isActive: false })
  const listed = await shop.asOwner('customers', 'list')
  // Those in use come first, otherwise Grace would stand before zed.
  assert.deepEqual(column(listed, 'name'), ['zed', 'Grace M.'])
  assert.deepEqual(pick(listed[1], 'phone', 'email', 'notes', 'isActive'), [null, 'grace@example.test', null, 0])
  assert.deepEqual(column(await shop.call('customers', 'list', seller), 'name'), ['zed'])
  const events = shop.sql("SELECT * FROM v2_sync_outbox WHERE payload_json LIKE '%Grace%' ORDER BY rowid")
  // Switching a customer off is sent as an ordinary update, hence two of them.
  assert.deepEqual(column(events, 'event_type'), ['customer.created', 'customer.updated', 'customer.updated'])
  assert.ok(column(events, 'actor_id').every(Boolean))
  await refuses(shop.call('customers', 'create', seller, { name: 'Mine' }), 'Access denied')
  await refuses(shop.asOwner('customers', 'update', { id: 99, name: 'Nobody' }), 'Customer not found')
  await refuses(shop.asOwner('customers', 'create', { name: ' ' }), 'Customer name is required')
  await shop.stop()
})
