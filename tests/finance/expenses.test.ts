/*
 * Covers the life of an expense and the figures that depend on it. Expenses are created, corrected
 * and voided through the shop's own calls, then the cash movements, the sync outbox, the lists and
 * the profit summary are compared with worked amounts. A correction never edits an expense in
 * place: it voids the old row and posts a new one, so tests must carry on with the new id. Most
 * tests stand at a fixed moment, because the default day and period come from the clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openShop, password, refuses } from '../support/business.ts'
import { CLEANING, openTill, TRANSPORT, UTILITIES } from '../support/finance.ts'
import { rowsOf } from '../support/purchases.ts'

// At the moment below UTC is still on 4 May, so a day taken from UTC instead of local time would
// show up as a wrong expense date.
process.env.TZ = 'Africa/Kigali'

/** 01:00 on 5 May in the shop. */
const now = new Date('2026-05-04T23:00:00Z')

test('an expense from a till is paid, corrected and voided, and till, journal and profit follow', async () => {
  const shop = await openShop({ now })
  const till = await openTill(shop, await shop.staff('salesperson'), 10_000)
  const values = { categoryId: CLEANING, amount: 2500, description: 'Soap' }
  const first = await shop.asOwner('finance', 'createExpense', { ...values, fromTill: true, shiftId: till.id })
  assert.equal(await till.expected(), 7500)

  // Aims at the first expense each time, so once a correction has succeeded the next call meets a
  // voided row.
  const correct = (changes: object) =>
    shop.asOwner('finance', 'updateExpense', { ...values, id: first.id, reason: 'Typo', ...changes })
  await refuses(correct({ paymentMethod: 'momo' }), 'An expense paid from the till must remain a cash expense')
  const second = await correct({ amount: 2000 })
  // The reversal puts 2500 back and the replacement takes 2000: 7500 + 2500 - 2000 = 8000.
  assert.equal(await till.expected(), 8000)
  await refuses(correct({}), 'Voided expenses cannot be corrected')
  const [revision, ...more] = await shop.asOwner('finance', 'revisions', first.id)
  assert.deepEqual([revision.oldValues.amount, revision.newValues.amount, more], [2500, 2000, []])
  assert.deepEqual((await shop.asOwner('finance', 'summary')).byCategory, [{ category: 'Cleaning', amount: 2000 }])

  const cancel = (typed: string) =>
    shop.asOwner('finance', 'voidExpense', { id: second.id, reason: 'Not ours', password: typed })
  await refuses(cancel('wrong'), 'Owner password is incorrect')
  await cancel(password)
  await refuses(cancel(password), 'Expense is already voided')
  assert.equal(await till.expected(), 10_000)
  assert.equal((await shop.asOwner('finance', 'summary')).operatingExpenses, 0)
  assert.deepEqual(rowsOf(shop, 'SELECT expense_date, status, void_reason FROM expenses'), [
    ['2026-05-05', 'voided', 'Correction · Typo'],
    ['2026-05-05', 'voided', 'Not ours'],
  ])
  // Cash rows are added and never changed. Each reversal carries the id of the expense it undoes,
  // and the four amounts cancel out, which brings the till back to 10,000.
  assert.deepEqual(rowsOf(shop, 'SELECT movement_type, amount, reason, expense_id FROM shift_cash_movements'), [
    ['OUT', 2500, 'Expense · Cleaning · Soap', first.id],
    ['IN', 2500, 'Expense correction reversal · Typo', first.id],
    ['OUT', 2000, 'Corrected expense · Cleaning · Typo', second.id],
    ['IN', 2000, 'Voided expense reversal · Not ours', second.id],
  ])
  // A correction sends two events: a reversal that knows the new amount and the reason, then a
  // posting that points back at the expense it replaces. That pointer is a global id, so it is
  // looked up in the entity map to compare it with the local one. A plain void has no new amount.
  assert.deepEqual(
    rowsOf(
      shop,
      `SELECT event_type, payload_json ->> 'amount', payload_json ->> 'new_amount', payload_json ->> 'correction_reason',
         (SELECT local_id FROM sync_entity_map WHERE global_id = payload_json ->> 'correction_of_expense_id')
       FROM v2_sync_outbox WHERE entity_type = 'expense' ORDER BY rowid`,
    ),
    [
      ['expense.posted', 2500, null, null, null],
      ['expense.reversed', 2500, 2000, 'Typo', null],
      ['expense.posted', 2000, null, null, String(first.id)],
      ['expense.reversed', 2000, null, null, null],
    ],
  )
})

test('the owner may overdraw a till; once it is closed a correction still moves its cash, a void does not', async () => {
  const shop = await openShop({ now })
  const till = await openTill(shop, shop.owner, 100)
  const values = { categoryId: TRANSPORT, amount: 500.9, expenseDate: '2026-05-01' }
  const { id } = await shop.asOwner('finance', 'createExpense', { ...values, fromTill: true })
  // The fraction of 500.9 is dropped: 100 - 500 = -400.
  assert.equal(await till.expected(), -400)
  await shop.asOwner('control', 'closeShift', { countedCash: 0, reason: 'Overdrawn' })
  // The text '1/5' does not count as a date here, and the replacement keeps the day of the expense
  // it corrects.
  const next = await shop.asOwner('finance', 'updateExpense', { ...values, id, expenseDate: '1/5', reason: 'Again' })
  await shop.asOwner('finance', 'voidExpense', { id: next.id, reason: 'No', password })
  // The first OUT is the payment, and IN and OUT are the correction made after closing. The void
  // adds no fourth row.
  assert.deepEqual(rowsOf(shop, 'SELECT movement_type FROM shift_cash_movements').flat(), ['OUT', 'IN', 'OUT'])
  assert.deepEqual(rowsOf(shop, 'SELECT DISTINCT expense_date FROM expenses'), [['2026-05-01']])
})

test('a refused expense writes nothing', async () => {
  const shop = await openShop()
  await shop.asOwner('finance', 'setCategoryActive', { id: UTILITIES, isActive: false })
  await shop.asOwner('payments', 'update', { code: 'card', label: 'Card', isActive: false })
  const create = (changes: object, token = shop.owner) =>
    shop.call('finance', 'createExpense', token, { categoryId: TRANSPORT, amount: '12', ...changes })
  // 0.4 is refused because nothing is left once its fraction is dropped. The category and the card
  // are refused only because they were switched off above.
  const cases: [changes: object, message: string][] = [
    [{ amount: 0.4 }, 'Expense amount must be greater than zero'],
    [{ amount: 'many' }, 'Expense amount must be greater than zero'],
    [{ amount: '6161100420017' }, 'Amount is too large'],
    [{ categoryId: UTILITIES }, 'Expense category is required'],
    [{ paymentMethod: 'card' }, 'Selected payment method is disabled'],
    [{ reference: 'x'.repeat(101) }, 'Text is too long'],
    [{ fromTill: true, paymentMethod: 'momo' }, 'Only a cash expense can be paid from the till'],
    [{ fromTill: true, shiftId: 7 }, 'Choose an open cashier till before paying this expense from cash'],
  ]
  for (const [changes, message] of cases) await refuses(create(changes), message, JSON.stringify(changes))
  await refuses(create({}, await shop.staff('housekeeper')), 'Access denied')
  // Has to come after the other cases, since without a base currency even a correct expense is
  // refused.
  shop.sql('DELETE FROM business_currencies')
  await refuses(create({}), 'Configure the business base currency')
  assert.deepEqual(rowsOf(shop, 'SELECT id FROM expenses'), [])
})

test('categories: names are unique, a used one stays, an unknown one is not found', async () => {
  const shop = await openShop()
  const call = (method: string, input?: object) => shop.asOwner('finance', method, input)
  const { id } = await call('createCategory', { name: ' Security ' })
  await refuses(call('updateCategory', { id, name: 'RENT' }), 'That expense category already exists')
  // SQLite by itself folds case only for ASCII letters, so accented names show whether the
  // comparison goes further. A category may still change the case of its own name.
  const { id: power } = await call('createCategory', { name: 'électricité' })
  await call('updateCategory', { id: power, name: 'Électricité' })
  for (const [method, input] of [
    ['createCategory', { name: 'électricité' }],
    ['updateCategory', { id, name: 'ÉLECTRICITÉ' }],
  ] as const)
    await refuses(call(method, input), 'That expense category already exists', method)
  for (const method of ['updateCategory', 'setCategoryActive', 'deleteCategory'])
    await refuses(call(method, { id: 99, name: 'X' }), 'Expense category not found', method)
  await call('createExpense', { categoryId: id, amount: 1 })
  await refuses(call('deleteCategory', { id }), 'This expense category is already used. Deactivate it instead.')
  await call('setCategoryActive', { id, isActive: false })
  await call('deleteCategory', { id: UTILITIES })
  // The plain list leaves out Security, which is inactive, while the full list still ends with it
  // and counts its one expense. Its name was stored without the surrounding spaces.
  assert.equal((await call('categories')).length, 14)
  assert.deepEqual((await call('allCategories')).at(-1), { id, name: 'Security', isActive: 0, usageCount: 1 })
})

test('the list finds by period, category and text, newest day first', async () => {
  const shop = await openShop({ now })
  // Entered from the latest day to the earliest, so that sorting by id could not pass for sorting
  // by date.
  for (let day = 12; day >= 1; day--)
    await shop.asOwner('finance', 'createExpense', {
      expenseDate: `2026-05-${String(day).padStart(2, '0')}`,
      categoryId: day % 2 ? TRANSPORT : CLEANING,
      amount: day,
      reference: `R${day}`,
    })
  const may = { from: '2026-05-01', to: '2026-05-31' }
  // Without a period only today, 5 May, is searched. A page size of 5 is raised to 10: page 2
  // holds days 2 and 1, where pages of five would give 7 to 3. The text 'r1' fits R12, R11, R10
  // and R1, and the category keeps the even days. 'transp' is found in the category's name.
  const cases: [asked: object, total: number, amounts: number[]][] = [
    [{}, 1, [5]],
    [{ ...may, page: 2, pageSize: 5 }, 12, [2, 1]],
    [{ ...may, search: 'r1', categoryId: String(CLEANING) }, 2, [12, 10]],
    [{ ...may, to: '2026-05-03', search: 'transp' }, 2, [3, 1]],
    [{ search: 'aline' }, 1, [5]],
  ]
  for (const [asked, total, amounts] of cases) {
    const page = await shop.asOwner('finance', 'listExpenses', asked)
    assert.deepEqual([page.total, page.rows.map((row: { amount: number }) => row.amount)], [total, amounts])
  }
})

test('the summary takes returns off revenue and cost, and expenses off the profit', async () => {
  const shop = await openShop({ now })
  const product = { name: 'Oil', costPrice: 2000, sellingPrice: 3000, openingStock: 40 }
  const { id: productId } = await shop.asOwner('products', 'create', product)
  await shop.asOwner('sales', 'complete', { items: [{ productId, quantity: 3 }] })
  const items = [{ saleItemId: 1, quantity: 1, disposition: 'restock' }]
  await shop.asOwner('control', 'returnSale', { saleId: 1, items, refundMethod: 'cash', reason: 'Too many' })
  const spend = (categoryId: number, amount: number, expenseDate?: string) =>
    shop.asOwner('finance', 'createExpense', { categoryId, amount, expenseDate })
  await Promise.all([spend(TRANSPORT, 700), spend(CLEANING, 1500), spend(TRANSPORT, 9000, '2026-05-04')])
  // Three sold at 3000 make 9000, and one returned leaves 6000. Two remain sold at a cost of 2000
  // each, so the gross profit is 2000. Today's expenses of 700 and 1500 turn that into -200, while
  // the 9000 spent on 4 May falls outside the period.
  assert.partialDeepStrictEqual(await shop.asOwner('finance', 'summary'), {
    from: '2026-05-05',
    taxNetRevenue: 9000,
    grossRevenueWithTax: 6000,
    returnCount: 1,
    revenue: 6000,
    cogs: 4000,
    grossProfit: 2000,
    netOperatingProfit: -200,
    byCategory: [
      { category: 'Cleaning', amount: 1500 },
      { category: 'Transport', amount: 700 },
    ],
  })
  // The end defaults to today, 5 May, so a start on the 6th lies after it.
  await refuses(shop.asOwner('finance', 'summary', { from: '2026-05-06' }), 'Start date cannot be after end date')
})
