/*
 * Checks the cash a shift should hold and who may open, close, approve or see one. The first test
 * runs a whole shift with sales, refunds, till movements and voids, closes it, and then changes
 * the ledgers to see which figures stay. The second opens a till for the owner and one for grace
 * and tries the limits between them. Each test opens a counter of its own, so neither depends on
 * the other.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { openCounter } from '../support/counter.ts'

test('a till holds what came in less what went out, and its closing freezes that', async (t) => {
  const { shop, asGrace, asOwner, setRules, morningSales, sell, bread, told } = await openCounter()
  t.after(shop.stop)
  setRules('require_shift_before_sale = 1')
  assert.equal(await asGrace('activeShift'), null)
  // Amounts are cut to whole units, also when sent as text: this counts as 20,000, and the 12.7
  // below as 12.
  const { id } = await asGrace('openShift', { openingFloat: '20000.9' })
  const { inCash } = await morningSales()
  await sell(bread, 1, { paymentMethod: 'momo' })
  const mistake = await sell(bread, 4)
  await asGrace('cashMovement', { movementType: 'OUT', amount: 4000, reason: 'To the bank' })
  await asGrace('cashMovement', { movementType: 'IN', amount: 12.7, reason: 'Coins' })
  await asGrace('returnSale', inCash.back(3))
  // A refund by momo takes nothing from the till, just as the momo sale added nothing.
  await asGrace('returnSale', inCash.back(1, { refundMethod: 'momo' }))
  assert.equal((await asGrace('activeShift')).expectedCash, 29_612)
  // Takes the 3,600 of the mistaken sale out again. With the 900 of the next sale, 29,612 becomes
  // 26,912.
  await asOwner('voidSale', { saleId: mistake.saleId, reason: 'Rung up twice', password })
  const late = await sell(bread, 1)
  // The order of the keys matters, since the event below is compared with this object as JSON
  // text. Expected cash is 20,000 + 11,100 + 2,500 collected on credit + 12 - 4,000 - 2,700.
  const money = {
    cashSales: 11_100,
    cashTransactions: 3,
    cashRefunds: 2700,
    cashIn: 12,
    cashOut: 4000,
    expectedCash: 26_912,
    paymentBreakdown: [{ method: 'cash', label: 'Cash', total: 13_600, transactions: 4 }],
  }
  assert.partialDeepStrictEqual(await asGrace('activeShift'), { ...money, creditCashCollections: 2500 })

  // 501 short is one more than the tolerance of 500, so a reason is required.
  await refuses(asGrace('closeShift', { countedCash: 26_411 }), 'Cash variance reason is required')
  const closing = await told(() => asGrace('closeShift', { countedCash: 26_411, reason: 'Wrong change' }))
  assert.partialDeepStrictEqual(closing, [
    { type: 'shift.summary_posted', payload: { variance: -501, summary_json: JSON.stringify(money) } },
  ])
  const listed = async () => (await asOwner('listShifts'))[0]
  assert.partialDeepStrictEqual(await listed(), { approvedBy: null, cashIn: 12, cashOut: 4000 })
  assert.deepEqual(await told(() => asOwner('approveShift', { shiftId: id })), [])

  // Takes 900 out of the ledgers after closing. The stored summary must not follow.
  await asOwner('voidSale', { saleId: late.saleId, reason: 'Found later', password })
  const [closed] = (await asOwner('closingPreview')).shiftSummaries
  assert.partialDeepStrictEqual(closed, { ...money, creditCashCollections: 2500, countedCash: 26_411, approvedBy: 1 })
  // A summary that can't be read is worked out from the ledgers.
  shop.sql("UPDATE shifts SET summary_json = '{broken'")
  // Worked out afresh, the figure misses the voided 900: 26,912 - 900 = 26,012.
  assert.equal((await asOwner('closingPreview')).shiftSummaries[0].expectedCash, 26_012)
  // The list takes expected cash from elsewhere and keeps it, but its cash in and out came from
  // the summary and fall to 0.
  assert.partialDeepStrictEqual(await listed(), { expectedCash: 26_912, cashIn: 0, cashOut: 0 })
})

test('everybody opens and closes their own till, and a salesperson sees no other', async (t) => {
  const { shop, asGrace, asOwner } = await openCounter(new Date(2026, 2, 5, 12))
  t.after(shop.stop)
  const out = { movementType: 'OUT', amount: 100, reason: 'Tea' }
  const { id: owners } = await asOwner('openShift', { openingFloat: 'none' })
  // The owner's open till is of no use to grace, who needs her own.
  await refuses(asGrace('cashMovement', out), 'Open a cashier shift before recording till cash movement')
  await refuses(asGrace('closeShift', { countedCash: 0 }), 'No open cashier shift was found')
  await refuses(asGrace('openShift', { openingFloat: 1e308 }), 'Amount is too large')
  const { id: hers } = await asGrace('openShift', { openingFloat: 5000 })
  // An amount of 0.9 is cut to 0 and refused as such. The owner too has to wait until a shift is
  // closed to approve it.
  const cases: [call: typeof asGrace, method: string, input: object, message: string][] = [
    [asGrace, 'openShift', {}, 'You already have an open cashier shift'],
    [asGrace, 'cashMovement', { ...out, movementType: 'out' }, 'Choose Cash In or Cash Out'],
    [asGrace, 'cashMovement', { ...out, amount: 0.9 }, 'Cash movement amount must be greater than zero'],
    [asGrace, 'cashMovement', { ...out, reason: ' ' }, 'Cash movement reason is required'],
    [asGrace, 'cashMovement', { ...out, amount: 9780201379624 }, 'Amount is too large'],
    [asGrace, 'closeShift', { countedCash: 9780201379624, reason: 'Scanned' }, 'Amount is too large'],
    [asGrace, 'closeShift', { countedCash: 5000, note: 'x'.repeat(501) }, 'Text is too long'],
    [asGrace, 'approveShift', { shiftId: hers }, 'Access denied'],
    [asOwner, 'approveShift', { shiftId: hers }, 'Close the shift before approval'],
    [asOwner, 'approveShift', { shiftId: 99 }, 'Shift not found'],
  ]
  for (const [call, method, input, message] of cases) await refuses(call(method, input), message)
  // Exactly the tolerance needs neither a reason nor the owner.
  assert.partialDeepStrictEqual(await asGrace('closeShift', { countedCash: 4500 }), { variance: -500, approvedBy: 2 })

  const listed = async (call: typeof asGrace, filter: object) =>
    (await call('listShifts', filter)).map(({ id }: { id: number }) => id)
  // Asking for all still gives a salesperson just her own shift.
  assert.deepEqual(await listed(asGrace, { status: 'all' }), [hers])
  // A start date that can't be read does not cause a refusal, and the newest shift comes first.
  assert.deepEqual(await listed(asOwner, { from: 'soon', to: '2026-03-05' }), [hers, owners])
  assert.deepEqual(await listed(asOwner, { status: 'open' }), [owners])
  assert.deepEqual(await listed(asOwner, { from: '2026-03-06' }), [])

  // Behind more newer ones than are listed, a shortage still waits for the owner.
  const { id: short } = await asGrace('openShift', { openingFloat: 9000 })
  await asGrace('closeShift', { countedCash: 0, reason: 'Stolen' })
  // These are newer and already approved, enough to push older shifts off the list.
  for (let i = 0; i < 200; i++) shop.sql("INSERT INTO shifts (user_id, status, approved_by) VALUES (1, 'closed', 1)")
  const all = await listed(asOwner, {})
  // The 200 newest plus the unapproved shortage make 201, with the shortage last.
  assert.deepEqual([all.length, all.at(-1)], [201, short])
})
