/*
 * Follows money handed to an employee until it is accounted for by purchases or brought back. Each
 * test opens its own shop, sends commands through the same calls a user would make, and then
 * compares the advance, the till and the stored rows. Advances, expenses and receipts are referred
 * to by ids in order of creation, so the order of the setup calls matters. The clock is moved by
 * hand where evidence has to be later than the advance.
 */
import assert from 'node:assert/strict'
import { createHash, randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { openTill, TRANSPORT } from '../support/finance.ts'
import { openBuyingShop, rowsOf } from '../support/purchases.ts'

const now = new Date('2026-05-04T08:00:00Z')
const later = new Date('2026-05-04T08:05:00Z')

/** The commands with a fresh request id and reference each. The employee is the first one after the owner. */
function commandsOf(shop: TestShop, token = shop.owner) {
  const send = (method: string, input: object) => {
    // Fresh ids keep two sends from counting as a replay or a reused reference. The input is
    // spread last, so a test can fix either one on purpose.
    const usual = { requestId: randomUUID(), reference: randomUUID(), confirmed: true }
    return shop.call('purchasingAdvances', method, token, { ...usual, ...input })
  }
  return {
    issue: (amountMinor: unknown, changes?: object) =>
      send('issue', { employeeId: 2, amountMinor, purpose: 'Market', method: 'bank', ...changes }),
    reconcile: (advanceId: unknown, amountMinor: number, changes: object) =>
      send('reconcile', { advanceId, amountMinor, kind: 'purchase', ...changes }),
    spend: async (amount: number, changes?: object): Promise<number> =>
      (await shop.asOwner('finance', 'createExpense', { categoryId: TRANSPORT, amount, ...changes })).id,
  }
}

test('an advance is settled by an expense and returned money, and opens again when the expense is corrected', async () => {
  const shop = await openShop({ now })
  const till = await openTill(shop, await shop.staff('salesperson'), 0)
  const { issue, reconcile, spend } = commandsOf(shop)
  await issue(30_000)
  // Handing out an advance is not yet a cost. Only the expense that later accounts for it is.
  assert.equal((await shop.asOwner('finance', 'summary')).operatingExpenses, 0)
  const expenseId = await spend(12_000, { paymentMethod: 'momo' })
  await reconcile(1, 12_000, { expenseId, reference: 'Taxi' })
  const back = { kind: 'return', method: 'till', shiftId: till.id, requestId: 'again', reference: 'Change' }
  // 30,000 less the taxi's 12,000 leaves 18,000, so this is one unit too much. The refusal does
  // not use up the request id 'again', which the next call sends successfully.
  await refuses(reconcile(1, 18_001, back), 'Amount exceeds the unsettled advance')
  await reconcile(1, 18_000, back)
  // The same request id with the same content answers with the current rows and books nothing, so
  // the till below holds 18,000 and not 36,000. With another amount, the same id is refused.
  const { rows } = await reconcile(1, 18_000, back)
  await refuses(reconcile(1, 17_000, back), 'Reconciliation request replay differs')
  assert.deepEqual([rows[0].status, await till.expected()], ['settled', 18_000])

  const correction = { id: expenseId, categoryId: TRANSPORT, amount: 11_000, paymentMethod: 'momo', reason: 'Typo' }
  const { id: replacement } = await shop.asOwner('finance', 'updateExpense', correction)
  const view = await shop.asOwner('purchasingAdvances', 'list')
  // The correction replaces the expense by a new one, which makes the event that pointed at the
  // old one inactive. Its 12,000 are open again, while the returned 18,000 still count.
  assert.partialDeepStrictEqual(view.rows, [{ unsettledMinor: 12_000, events: [{ active: false }, { active: true }] }])
  assert.equal(view.expenses.length, 1)
  // An inactive event keeps its reference, so 'Taxi' stays taken. With a fresh reference the
  // replacement covers 11,000 of the 12,000 and leaves 1000.
  await refuses(reconcile(1, 11_000, { expenseId: replacement, reference: 'Taxi' }), /reference is already used/)
  assert.equal((await reconcile(1, 11_000, { expenseId: replacement })).rows[0].unsettledMinor, 1000)
  assert.throws(() => shop.sql('DELETE FROM purchasing_advance_events_v24'), /facts are immutable/)
})

test('money leaves a till once, however often the command is sent, and not at all when it is refused', async () => {
  const shop = await openShop({ now })
  const till = await openTill(shop, await shop.staff('salesperson'), 9000)
  const { issue } = commandsOf(shop)
  const fromTill = { method: 'till', shiftId: till.id, reference: 'A-1' }
  await issue(4000, { ...fromTill, requestId: 'one' })
  await issue(4000, { ...fromTill, requestId: 'one' })
  // The first case repeats request 'one' with another amount, and the second is a new request
  // under the used reference A-1. The others each spoil one part of a command that would otherwise
  // pass.
  const cases: [amount: unknown, changes: object, message: string | RegExp][] = [
    [4001, { ...fromTill, requestId: 'one' }, 'Advance request replay differs'],
    [4000, fromTill, /reference is already used/],
    ['12', {}, 'Amount must be positive integer minor units'],
    [12, { purpose: 'x'.repeat(501) }, 'Purpose is required'],
    [12, { confirmed: 1 }, 'Confirm money was handed to this employee'],
    [12, { employeeId: 9 }, 'Active business employee required'],
    [6161100420017, { ...fromTill, reference: 'A-2' }, 'Amount is too large'],
    [12, { method: 'pigeon' }, 'Choose the actual transfer method'],
    [12, { method: 'till', shiftId: 9 }, 'Choose an open cashier till'],
  ]
  for (const [amount, changes, message] of cases) await refuses(issue(amount, changes), message, String(message))
  // 9000 less a single 4000: neither the replay nor a refused command moved cash.
  assert.equal(await till.expected(), 5000)
  // The fingerprint is a hash of exactly this text, so key names and key order belong to the
  // stored format. Reordering them would give the same command a different fingerprint.
  const stored = '{"employeeId":2,"value":4000,"purpose":"Market","reference":"A-1","method":"till","shiftId":1}'
  assert.deepEqual(rowsOf(shop, 'SELECT fingerprint FROM purchasing_advances_v24'), [
    [createHash('sha256').update(stored).digest('hex')],
  ])
})

test('evidence is later than the advance, paid outside a till, and counts for what it cost, once', async () => {
  const shop = await openBuyingShop({ now })
  const manager = await shop.staff('housekeeper')
  const { issue, reconcile, spend } = commandsOf(shop)
  // Posted before the clock moves on and the advances are issued, which is why it cannot serve as
  // evidence below.
  const early = await spend(500)
  shop.at(later)
  // Advance 1 goes to the manager, who is user 2, and advance 2 to the owner, who is user 1.
  for (const employeeId of [2, 1]) await issue(100_000, { employeeId })
  const till = await openTill(shop, shop.owner, 0)
  const [fromTill, expenseId] = [await spend(500, { fromTill: true }), await spend(10_000)]
  const receive = async (unitCost: string, terms: object, token = manager): Promise<number> => {
    const delivery = { supplierId: shop.supplierId, items: [{ productId: shop.oil, quantity: 1, unitCost }], ...terms }
    return (await shop.call('control', 'createReceipt', token, delivery)).receiptId
  }
  const receiptId = await receive('3000', { paymentMode: 'paid', paymentMethod: 'momo' })
  const owed = await receive('10', { paymentMode: 'debt', currency: 'USD', exchangeRate: '1300' })
  const cash = { paymentMode: 'paid', paymentMethod: 'cash', fromTill: true, shiftId: till.id }
  const paidByTill = await receive('500', cash, shop.owner)
  // Settles a debt of 13,000, and costs 14,000.
  const payment = { receiptId: owed, amount: '10', paymentCurrency: 'USD', paymentExchangeRate: '1400' }
  await shop.call('payables', 'recordPayment', manager, { ...payment, paymentMethod: 'momo' })

  // The receipt bought on debt is refused although its payment has been recorded by now: the
  // payment is the evidence for it, not the receipt. Anything paid by a till is refused too, since
  // that cash has already left the till on its own account.
  const unfit: [evidence: object, message: RegExp][] = [
    [{ expenseId: early }, /^Choose an already posted expense/],
    [{ expenseId: fromTill }, /^Choose an already posted expense/],
    [{ receiptId: owed }, /^Choose a fully paid receipt/],
    [{ receiptId: paidByTill }, /^Choose a fully paid receipt/],
    [{ paymentId: 9, receiptId }, /^Choose a recorded supplier payment/],
    [{ expenseId, receiptId }, /^Choose one expense or purchase evidence source/],
  ]
  for (const [evidence, message] of unfit) await refuses(reconcile(1, 1, evidence), message, JSON.stringify(evidence))

  const own = commandsOf(shop, manager)
  const seen = await shop.call('purchasingAdvances', 'list', manager)
  const counts = ['rows', 'employees', 'shifts', 'expenses', 'payments', 'receipts'].map((list) => seen[list].length)
  // The manager sees the one advance that is theirs, and no employees, tills or expenses to choose
  // from.
  assert.deepEqual(counts, [1, 0, 0, 0, 1, 1])
  await refuses(own.reconcile(2, 1, { receiptId }), /assigned to another employee/)
  await refuses(own.reconcile(1, 1, { expenseId }), /^Choose an already posted expense/)
  await refuses(own.reconcile(1, 1, { kind: 'return', method: 'bank' }), 'Only the Owner can confirm returned money')
  // Uses 1000 of the 3000 receipt, so 2000 of it remain for the table below.
  await own.reconcile(1, 1000, { receiptId })

  const worth: [evidence: object, left: number, message: string][] = [
    [{ expenseId, paymentId: null }, 10_000, 'Expense amount is already allocated'],
    [{ paymentId: 1 }, 14_000, 'Supplier payment actual cash amount is already allocated'],
    [{ receiptId }, 2000, 'Receipt paid amount is already allocated'],
  ]
  // Each source is used up by advance 2 and then refused to advance 1, even for one unit, so what
  // is left of a source is shared by all advances.
  for (const [evidence, left, message] of worth) {
    await reconcile(2, left, evidence)
    await refuses(reconcile(1, 1, evidence), message)
  }

  // From here the base currency differs from the one in which the advances and the till were
  // opened. Neither a new expense nor a return to that till can settle them any more.
  shop.sql('UPDATE business_currencies SET is_base = 0')
  shop.sql("UPDATE business_currencies SET is_base = 1 WHERE currency_code = 'USD'")
  await refuses(reconcile(1, 1, { expenseId: await spend(500) }), /^Choose an already posted expense/)
  await refuses(reconcile(1, 1, { kind: 'return', method: 'till', shiftId: 1 }), /^Till currency no longer matches/)
})
