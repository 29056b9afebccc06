/*
 * Drives staff expenses through a whole test shop: the salesperson calls `staffOperating`, the
 * owner acts through `asOwner`, and the outcome is read from answers, refusals and table rows.
 * Within a test the steps build on each other, because till balance, daily total, policy and clock
 * carry over from one call to the next. Each test opens a shop of its own, so the order of the
 * tests doesn't matter.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { openShop, password, refuses } from '../support/business.ts'
import { allowStaffExpenses, CLEANING, openTill, TRANSPORT } from '../support/finance.ts'
import { rowsOf } from '../support/purchases.ts'

// Kigali is two hours ahead of UTC, so a business day here starts at 22:00 UTC. The times near
// midnight below fall on the intended dates only in this zone.
process.env.TZ = 'Africa/Kigali'

const roleIsOff = 'Owner has not enabled operating expenses for this role'

/** A shop with a salesperson, whose calls `eric` makes, on a day of May 2026. */
async function shopWithEric(policy: object) {
  const shop = await openShop({ now: new Date('2026-05-04T08:00:00Z') })
  // Reassigned by `goTo`. `eric` reads the variable at the moment of each call and so uses the
  // newest session, while the `token` handed back below stays the first one.
  let token = await shop.staff('salesperson', 'eric')
  await allowStaffExpenses(shop, policy)
  const eric = (method: string, input?: object) => shop.call('staffOperating', method, token, input)
  return {
    shop,
    token,
    eric,
    // A fresh key makes each call a new request. `changes` is spread last, so a test can put in
    // its own key, which is how the same request is sent twice.
    record: (amount: unknown, changes?: object) =>
      eric('record', { requestKey: randomUUID(), categoryId: TRANSPORT, amount, ...changes }),
    // The clock moves before the sign-in, so the new session starts at the new time.
    async goTo(time: string) {
      shop.at(new Date(time))
      token = (await shop.call('auth', 'login', { username: 'eric', password })).token
    },
  }
}

test('within limits an employee posts at once, once, and never more than the own till holds', async () => {
  const { shop, token, eric, record, goTo } = await shopWithEric({ maxPerExpense: 4000, maxPerDay: 6000 })
  await refuses(record(10), 'Open your own cash till before recording a cash expense')
  const till = await openTill(shop, token, 5000)
  const sent = { requestKey: randomUUID(), description: ' Taxi ' }
  const first = await record(4000, sent)
  // The same key with the same details gives back the first answer, even with the amount as text,
  // and posts nothing more. The till and the rows checked below would show a second posting.
  assert.deepEqual(await record('4000', sent), { ...first, alreadyRecorded: true })

  // Each case trips one rule. After the first 4000, the day has 2000 left and the till 1000: 4001
  // is over the 4000 per expense, 2001 is over the day's rest, and 1500 fits the day but not the
  // till. The bad key has 15 characters, and 12.9 is refused rather than rounded.
  const cases: [amount: unknown, changes: object, message: string][] = [
    [3999, sent, 'This request identifier was already used for different expense details'],
    [10, { requestKey: 'fifteen-letters' }, 'Invalid expense request identifier'],
    [12.9, {}, 'Expense amount must be a positive whole amount'],
    [10, { categoryId: 99 }, 'Select an active category'],
    [10, { paymentMethod: 'momo' }, 'Payment method is not authorized by Owner'],
    [10, { description: 'a\tb' }, 'Invalid Explanation'],
    [4001, {}, 'Amount exceeds the per-expense limit'],
    [2001, {}, 'Daily expense limit reached on this workstation'],
    [1500, {}, 'Insufficient cash or no open till belonging to this employee'],
  ]
  for (const [amount, changes, message] of cases) await refuses(record(amount, changes), message, message)
  // Exactly what the till still holds: 5000 − 4000 − 1000 = 0.
  await record(1000)
  assert.equal(await till.expected(), 0)
  // Neither the refused attempts nor the repeat left a row.
  assert.deepEqual(rowsOf(shop, 'SELECT amount, expense_id FROM staff_operating_requests_v24'), [
    [4000, 1],
    [1000, 2],
  ])
  const options = await eric('options')
  // The limit still leaves 6000 − 5000 = 1000, but the till is empty, so cash isn't offered and
  // nothing can be posted.
  assert.deepEqual([options.remainingToday, options.paymentMethods, options.canPost], [1000, [], false])

  const manager = await shop.staff('housekeeper')
  // Sends the key alone, so both refusals below must come before the amount is looked at. A key
  // that belongs to somebody else is reported even though the role is off.
  const asManager = (requestKey: string) => shop.call('staffOperating', 'record', manager, { requestKey })
  await refuses(asManager(sent.requestKey), 'Expense request belongs to another employee')
  await refuses(asManager(randomUUID()), roleIsOff)
  assert.deepEqual(await shop.call('staffOperating', 'history', manager), [])

  // Past midnight in the shop, not yet in UTC.
  await goTo('2026-05-04T22:30:00Z')
  assert.equal((await eric('options')).remainingToday, 6000)
})

test('an approval is paid by its employee within seven days, while the policy still allows it', async () => {
  const policy = { mode: 'approval', allowedPaymentMethods: ['cash', 'momo'] }
  const { shop, eric, record, goTo } = await shopWithEric(policy)
  const momo = { paymentMethod: 'momo' }
  // Awaited one by one, so the ids rise in this order, which the history check at the end relies
  // on. The last two name no method and count as cash.
  const [paid, late, rejected, cash] = [await record(1, momo), await record(2, momo), await record(3), await record(4)]
  const pay = ({ id }: { id: number }) => eric('finalize', { requestId: id })
  const decide = ({ id }: { id: number }, decision: string) =>
    shop.asOwner('staffOperating', 'decide', { requestId: id, decision })
  await refuses(pay(paid), 'Owner approval is required before paying')
  for (const request of [paid, late, cash]) await decide(request, 'approve')
  await decide(rejected, 'reject')
  await refuses(decide(rejected, 'approve'), 'Expense is no longer awaiting approval')
  await refuses(pay(rejected), 'Owner approval is required before paying')
  await refuses(pay(cash), 'Insufficient cash or no open till belonging to this employee')
  const other = await shop.staff('salesperson', 'diane')
  // To another employee the request doesn't exist; she isn't told whose it is.
  await refuses(shop.call('staffOperating', 'finalize', other, { requestId: paid.id }), 'Expense request not found')
  // Nothing has been paid yet, so the requests alone must keep their category from being deleted.
  await refuses(shop.asOwner('finance', 'deleteCategory', { id: TRANSPORT }), /already used/)

  // A cashier may ask for cash before her till is open. Who can never open one isn't offered what she can't pay.
  assert.deepEqual((await eric('options')).paymentMethods, ['cash', 'momo'])
  const manager = await shop.staff('housekeeper')
  const offered = async () => {
    const { paymentMethods, canPost } = await shop.call('staffOperating', 'options', manager)
    return [paymentMethods, canPost]
  }
  await allowStaffExpenses(shop, { ...policy, housekeeperEnabled: true })
  assert.deepEqual(await offered(), [['momo'], true])
  await allowStaffExpenses(shop, { mode: 'approval', housekeeperEnabled: true, allowedPaymentMethods: ['cash'] })
  assert.deepEqual(await offered(), [[], false])

  // An approval doesn't freeze the policy. Method and role are checked again at payment, so a
  // request approved earlier can still be refused.
  await allowStaffExpenses(shop, { allowedPaymentMethods: ['cash'] })
  await refuses(pay(paid), 'Payment method no longer permitted')
  await allowStaffExpenses(shop, { salespersonEnabled: false })
  await refuses(pay(paid), roleIsOff)
  await allowStaffExpenses(shop, policy)

  // Approved on 4 May, so 11 May is the last day. 21:00 UTC is 23:00 on 11 May in the shop, over
  // 168 hours after the approval and still in time. One hour later it is 12 May and too late:
  // dates count, not hours.
  await goTo('2026-05-11T21:00:00Z')
  // The left side is evaluated first and pays; the right side repeats the call, and its answer
  // differs just by `alreadyRecorded`.
  assert.deepEqual({ ...(await pay(paid)), alreadyRecorded: true }, await pay(paid))
  await goTo('2026-05-11T22:00:00Z')
  await refuses(pay(late), 'This approval has expired; request approval again')
  // The expense carries the day it was paid, not the day it was asked for, and mobile money leaves
  // the till alone.
  assert.deepEqual(rowsOf(shop, 'SELECT expense_date, amount, from_till FROM expenses'), [['2026-05-11', 1, 0]])
  assert.partialDeepStrictEqual((await eric('history')).at(-1), { status: 'posted', expenseDate: '2026-05-11' })

  // What waits stays listed behind any number of newer requests.
  const waiting = await record(5)
  // Written straight into the table, as 300 finished requests newer than the others. They push the
  // older paid and rejected ones off the list, while the three that still wait follow behind them,
  // newest first. An expired approval counts as waiting.
  const twin = `INSERT INTO staff_operating_requests_v24 (request_key, user_id, category_id, amount, expense_date,
    payment_method, mode, policy_revision, status) VALUES (?, 2, ${TRANSPORT}, 1, '2026-05-11', 'cash', 'limit', 1, 'rejected')`
  for (let i = 0; i < 300; i++) shop.sql(twin, `${i}`)
  const listed = (await eric('history')).map(({ id }: { id: number }) => id)
  assert.deepEqual(listed.slice(300), [waiting.id, cash.id, late.id])
})

test('the list shows a recorded expense as the owner has left it, and a correction is no void', async () => {
  const { shop, eric, record } = await shopWithEric({ mode: 'unrestricted', allowedPaymentMethods: ['momo'] })
  const momo = { paymentMethod: 'momo' }
  const [mistyped] = [await record(12_000, momo), await record(1500, momo), await record(1500, momo)]
  let id = mistyped.expenseId
  // Each correction answers with the id that the next one has to name. The amount goes from 12,000
  // to 120 and then to 1200.
  for (const amount of [120, 1200]) {
    const correction = { ...momo, id, categoryId: TRANSPORT, amount, reason: 'Mistyped' }
    id = (await shop.asOwner('finance', 'updateExpense', correction)).id
  }
  await shop.asOwner('finance', 'voidExpense', { id: 3, reason: 'Entered twice', password })
  const seen = (await eric('history')).map((row: Record<string, unknown>) => [
    row.expenseId,
    row.amount,
    row.status,
    row.voidReason,
  ])
  // The first request still shows the id it was recorded under, but the amount of the last
  // correction. It stays posted, although its first version was replaced twice.
  assert.deepEqual(seen, [
    [3, 1500, 'voided', 'Entered twice'],
    [2, 1500, 'posted', null],
    [1, 1200, 'posted', null],
  ])
})

test('a policy is saved only when it is sound and was not changed meanwhile, and then it binds', async () => {
  const { shop, eric, record } = await shopWithEric({ mode: 'unrestricted', allowedPaymentMethods: ['momo', 'card'] })
  // The first case names a revision that is out of date, because the helper has already saved a
  // policy. One unknown method spoils the whole list, even beside a valid one.
  const cases: [changes: object, message: string][] = [
    [{ expectedRevision: 1 }, 'Settings changed; reload and try again'],
    [{ mode: 'free' }, 'Invalid expense policy'],
    [{ mode: 'limit' }, 'Per-expense limit must be a positive whole amount'],
    [{ mode: 'limit', maxPerExpense: 5, maxPerDay: 4 }, 'Daily limit must be at least the per-expense limit'],
    [{ allowedPaymentMethods: ['cash', 'gold'] }, 'Select at least one permitted payment method'],
  ]
  for (const [changes, message] of cases) await refuses(allowStaffExpenses(shop, changes), message, message)
  // Even without limits in the policy an amount has an upper bound.
  await refuses(record(6161100420017, { paymentMethod: 'momo' }), 'Amount is too large')
  await refuses(eric('createCategory', { name: 'Été' }), 'Only the Owner may create expense categories')

  await allowStaffExpenses(shop, { staffCanCreateCategory: true, requireReference: true })
  // The policy still permits the card, but the company has switched it off, and that is reported
  // before the absent reference.
  await shop.asOwner('payments', 'update', { code: 'card', label: 'Card', isActive: false })
  await shop.asOwner('finance', 'setCategoryActive', { id: CLEANING, isActive: false })
  await refuses(record(5, { paymentMethod: 'card' }), 'Company payment method is currently unavailable')
  await refuses(record(5, { paymentMethod: 'momo' }), 'Receipt or payment reference is required')
  await eric('createCategory', { name: 'Été' })
  await refuses(eric('createCategory', { name: 'ÉTÉ' }), 'Category already exists: Été')
  // Names are compared without regard to case, accented letters included, and a category that was
  // switched off above still holds its name.
  await refuses(eric('createCategory', { name: 'cleaning' }), 'Category already exists: Cleaning')
})
