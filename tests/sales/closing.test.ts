/*
 * Checks the daily closing: which figures it adds up, what blocks it, what it freezes and how it
 * is exported. Every test opens a counter of its own at a chosen moment, so none depends on
 * another, and moves the clock when a day has to change. Staff sell, return and count tills
 * through the program's own calls, while rows that would come from other devices or earlier days
 * are written straight into the database. The preview is computed live until the day is closed and
 * afterwards answers from the stored summary.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { type Counter, cash, openCounter } from '../support/counter.ts'
import { temporaryFolder } from '../support/folder.ts'

// Kigali is two hours ahead of UTC, so a business day runs from 22:00 to 22:00 UTC. The times
// written into the database below are UTC, and without this line the results would depend on the
// machine.
process.env.TZ = 'Africa/Kigali'

/** Grace's day, up to the count of her till, which is 700 short. */
async function workTheDay({ asGrace, morningSales }: Counter) {
  // The till should end at 20,000 float + 10,200 cash sales + 2,500 collected debt - 2,700 refunds
  // - 4,000 taken out = 26,000. Grace counts 25,300.
  await asGrace('openShift', { openingFloat: 20_000 })
  const sales = await morningSales()
  await asGrace('cashMovement', { movementType: 'OUT', amount: 4000, reason: 'To the bank' })
  await asGrace('returnSale', sales.inCash.back(2))
  // Damaged goods are refunded like the other two pieces but count as a loss at cost, the 600 in
  // the closing.
  await asGrace('returnSale', sales.inCash.back(1, {}, 'damaged'))
  // The count is handed back uncalled, so that a test can first look at the day while the till is
  // still open.
  return { ...sales, count: () => asGrace('closeShift', { countedCash: 25_300, reason: 'Wrong change' }) }
}

test('a day is closed once, when nothing of it is open, and then stays as it was', async (t) => {
  const counter = await openCounter(new Date('2026-03-09T10:00:00Z'))
  const { shop, asGrace, asOwner } = counter
  t.after(shop.stop)
  const { onCredit, count } = await workTheDay(counter)
  await refuses(asGrace('closeDay'), 'Access denied')
  await refuses(asOwner('closeDay'), 'The business day cannot be closed while 1 cashier shift(s) remain open')
  await count()
  // 09:00 UTC lies within the business day, so this count blocks the closing until it is moved to
  // the day before.
  shop.sql("INSERT INTO stock_counts (status, started_by, created_at) VALUES ('submitted', 1, '2026-03-09 09:00:00')")
  await refuses(asOwner('closeDay'), 'Resolve 1 submitted stock count(s) before closing the business day')
  // What is left over from the day before holds up only that day.
  shop.sql("UPDATE stock_counts SET created_at = '2026-03-08 21:59:00'")
  // 21:59 UTC is 23:59 in Kigali on 8 March, one minute before the day being closed.
  shop.sql("INSERT INTO shifts (user_id, started_at) VALUES (1, '2026-03-08 21:59:00')")

  // The id is set apart because the preview later returns it under closing, not among the figures.
  const { id, ...day } = await asOwner('closeDay', { date: '2026-03-09' })
  // Sales of 10,200 in cash, 5,000 by phone and 9,000 on credit make 24,200; less 2,700 refunded,
  // revenue is 21,500. Cash gross is 12,700 because it includes the 2,500 collected on the debt,
  // which leaves 6,500 owed. The employee's sales stay before refunds. Fields that are not listed
  // are not compared.
  assert.partialDeepStrictEqual(day, {
    revenue: 21_500,
    cogs: 15_100,
    grossProfit: 6400,
    transactions: 3,
    refundsTotal: 2700,
    lossesTotal: 600,
    cashExpected: 26_000,
    cashCounted: 25_300,
    cashVariance: -700,
    paymentBreakdown: [
      { method: 'cash', gross: 12_700, refunds: 2700, net: 10_000 },
      { method: 'momo', gross: 5000, refunds: 0, net: 5000 },
    ],
    creditSalesCreated: 9000,
    creditCollections: 2500,
    outstandingReceivables: 6500,
    outstandingCreditAccounts: 1,
    overdueReceivables: 0,
    closingStockValue: 108_900,
    employeeAccountability: [{ employee: 'grace', transactions: 3, sales: 24_200, refunds: 2700, cashShortage: 700 }],
  })
  // A return after the closing would lower revenue and debt if the preview were still computed
  // live.
  await asOwner('returnSale', onCredit.back(8))
  assert.deepEqual(await asOwner('closingPreview'), {
    ...day,
    closed: true,
    closing: { id, closedAt: '2026-03-09 10:00:00' },
  })
  await refuses(asOwner('closeDay'), 'This business day is already closed')
})

test('the closing tells what staff took in cash without a shift, once a till was counted', async (t) => {
  const { shop, asGrace, asOwner, sell, bread } = await openCounter(new Date('2026-03-09T10:00:00Z'))
  t.after(shop.stop)
  const eric = await shop.staff('salesperson', 'eric')
  // Asked without a date, the preview takes the day of the shop's clock.
  const past = async () => (await asOwner('closingPreview')).cashOutsideShifts
  // One bread costs 900. This sale stays unreported until a till is counted, and then it is
  // included after all.
  await sell(bread, 1)
  assert.deepEqual(await past(), [], 'a shop that counts no till is not told')

  await asGrace('openShift', { openingFloat: 1000 })
  await sell(bread, 2)
  // The float of 1000 plus two breads at 900: the till balances, so being counted is enough to
  // start the list, without any shortage.
  await asGrace('closeShift', { countedCash: 2800 })
  // Only the 500 paid at once is cash in Grace's hands; the other 8,500 are owed.
  const debt = await sell(bread, 10, { customerCredit: true, creditCustomerName: 'Jean', payments: [cash(500)] })
  await shop.call('credit', 'recordPayment', eric, { saleId: debt.saleId, amount: 7000 })
  // None of these counts: no cash, voided, the owner's own, and from another computer.
  await sell(bread, 1, { paymentMethod: 'momo' })
  const mistake = await sell(bread, 1)
  await asOwner('voidSale', { saleId: mistake.saleId, reason: 'Rung up twice', password })
  await shop.asOwner('sales', 'complete', { items: [{ productId: bread, quantity: 1 }] })
  await sell(bread, 3)
  // Takes the newest payment, so it has to follow the sale directly.
  shop.sql("UPDATE sale_payments SET source_key = 'sync:1' WHERE id = (SELECT MAX(id) FROM sale_payments)")
  // Eric has the 7000 that he collected on the debt. Grace has 900 from before the shift and the
  // 500 paid down.
  const expected = [
    { employee: 'eric', amount: 7000 },
    { employee: 'grace', amount: 1400 },
  ]
  assert.deepEqual(await past(), expected)

  await asOwner('closeDay')
  // Sold after the closing, so it must not enter the stored list.
  await sell(bread, 1)
  assert.deepEqual(await past(), expected)
  // As versions closed a day that kept no such list.
  shop.sql("UPDATE business_day_closings SET summary_json = json_remove(summary_json, '$.cashOutsideShifts')")
  // Without a stored list the amount is worked out from the payments, so the late sale of 900 now
  // counts as well: 1400 + 900.
  assert.equal((await past())[1].amount, 2300)
  shop.platform.chooseFile(join(temporaryFolder(), 'closing'))
  await asOwner('exportClosing', { format: 'pdf' })
  assert.match(
    shop.platform.printed[0] ?? '',
    /cash without a shift, which no count covers: eric 7,000 RWF, grace 2,300 RWF.*Without the owner’s own sales/s,
  )
})

test('the closing names the tills that its cash leaves out, and keeps their names', async (t) => {
  // 23:30 in Kigali on 8 March. Grace's till belongs to that day, while Eric's, opened an hour
  // later, belongs to 9 March.
  const { shop, asGrace, asOwner } = await openCounter(new Date('2026-03-08T21:30:00Z'))
  t.after(shop.stop)
  await asGrace('openShift', { openingFloat: 1000 })
  const eric = await shop.staff('salesperson', 'eric')
  shop.at(new Date('2026-03-08T22:30:00Z'))
  await shop.call('control', 'openShift', eric, { openingFloat: 1500 })
  await shop.call('control', 'closeShift', eric, { countedCash: 1500 })
  // A piece of SQL, not a value. It is placed in the statement unbound, so that another call can
  // pass NULL in its stead.
  const staffId = "(SELECT global_id FROM sync_entity_map WHERE entity_type = 'staff' AND local_id = '1')"
  // Every row arrives at the same moment on 10 March, so it is the start time inside the payload
  // that decides the day.
  const countedElsewhere = (till: string, day: string, variance: number, actor = staffId) =>
    shop.sql(
      `INSERT INTO v2_remote_shift_summaries (entity_id, branch_id, actor_id, payload_json, occurred_at)
       VALUES (?, 'branch', ${actor}, ?, '2026-03-10T06:00:00.000Z')`,
      till,
      JSON.stringify({ variance, started_at: `${day} 08:00:00` }),
    )
  countedElsewhere('short', '2026-03-09', -3000)
  // A till without a difference is left out of the list.
  countedElsewhere('balanced', '2026-03-09', 0)
  countedElsewhere('other day', '2026-03-08', -400)
  countedElsewhere('by a stranger', '2026-03-09', 200, 'NULL')
  // After a restore, the cloud gives back what this computer had counted itself.
  countedElsewhere('own', '2026-03-09', -700)
  // Records that the row came from this very device, so that the till is not listed as one counted
  // elsewhere.
  shop.sql(`INSERT INTO v2_remote_event_provenance
    (event_id, business_id, branch_id, device_id, entity_type, entity_id, event_type, occurred_at)
    SELECT 'event', business_id, branch_id, device_id, 'shift_summary', 'own', 'shift.summary_posted', '' FROM v2_foundation`)
  // The variance stays 0 because Eric's till balanced; the differences counted elsewhere are named
  // but not added in.
  const leftOut = {
    cashVariance: 0,
    openSinceEarlier: ['grace'],
    tillsElsewhere: [
      { employee: 'Aline Uwase', amount: -3000 },
      { employee: 'Remote staff (unresolved)', amount: 200 },
    ],
  }
  // Grace's open till does not block this closing, since it was opened on the day before, but she
  // is named as not yet counted.
  assert.partialDeepStrictEqual(await asOwner('closeDay'), leftOut)
  // Her count comes 500 short, but too late to alter the closed day.
  await asGrace('closeShift', { countedCash: 500, reason: 'Wrong change' })
  assert.partialDeepStrictEqual(await asOwner('closingPreview'), leftOut)

  const path = join(temporaryFolder(), 'closing')
  shop.platform.chooseFile(path)
  await asOwner('exportClosing', { format: 'pdf' })
  await asOwner('exportClosing', { format: 'csv' })
  // The page goes to the printer and the table to the file, and both have to name the tills.
  for (const file of [shop.platform.printed[0], readFileSync(path, 'utf8')])
    assert.match(file ?? '', /not counted yet: grace\..*differ: Aline Uwase -3,000 RWF, Remote staff/s)
  // As versions closed a day that knew of no such tills.
  shop.sql("UPDATE business_day_closings SET summary_json = json_remove(summary_json, '$.openSinceEarlier')")
  // A stored summary without the list reads as an empty one.
  assert.deepEqual((await asOwner('closingPreview')).openSinceEarlier, [])
})

test('what happens after local midnight belongs to the new day', async (t) => {
  // 23:30 in Kigali, half an hour before the day changes. The clock is later moved on by an hour,
  // into 10 March.
  const { shop, asGrace, asOwner, sell, bread, morningSales } = await openCounter(new Date('2026-03-09T21:30:00Z'))
  t.after(shop.stop)
  await asGrace('openShift', { openingFloat: 0 })
  const { inCash } = await morningSales()
  const mistake = await sell(bread, 1)
  shop.at(new Date('2026-03-09T22:30:00Z'))
  await asOwner('voidSale', { saleId: mistake.saleId, reason: 'Rung up twice', password })
  const late = await sell(bread, 1)
  const { returnNumber } = await asGrace('returnSale', late.back(1))
  // At 22:30 UTC the sale number bears the new local day, while the return number bears the UTC
  // date. The count of sales runs on over midnight: three in the morning, the mistake and this one
  // make five.
  assert.deepEqual([late.saleNumber, returnNumber], ['S-20260310-000005', 'R-20260309-000001'])
  // Two pieces are refunded by card, so 1800 leaves no trace in the till; at a cost of 600 each
  // they make the loss of 1200.
  await asOwner('returnSale', inCash.back(2, { refundMethod: 'card' }, 'damaged'))
  // The till should hold 12,700: the void and the late return each cancel their sale of 900. The
  // count is 300 short.
  await asGrace('closeShift', { countedCash: 12_400 })
  await shop.asOwner('inventory', 'adjust', {
    productId: bread,
    type: 'CORRECTION',
    direction: 1,
    quantity: 3,
    reason: 'Found',
  })

  // The till's cash is of the day on which it was opened, its shortage of the day on which it was counted.
  assert.partialDeepStrictEqual(await asOwner('closingPreview', { date: '2026-03-09' }), {
    revenue: 24_200,
    voids: 0,
    cashVariance: -300,
    employeeAccountability: [{ refunds: 0, cashShortage: 0 }],
  })
  // An empty date means today. The void counts on the day it was made, and the refunds are 900 for
  // the late sale plus 1800 by card. The morning's debt is overdue by now.
  assert.partialDeepStrictEqual(await asOwner('closingPreview', { date: '' }), {
    businessDate: '2026-03-10',
    transactions: 1,
    revenue: 0,
    voids: 1,
    lossesTotal: 1200,
    cashVariance: 0,
    overdueReceivables: 1,
    paymentBreakdown: [{ method: 'card', label: 'Card / Bank', gross: 0, net: -1800 }],
    employeeAccountability: [{ refunds: 2700, cashShortage: 300 }],
  })
  // Three found pieces at cost are a correction of 1800. It is listed here but was not part of the
  // 1200 in losses above.
  assert.deepEqual(await asOwner('lossSummary'), {
    from: '2026-03-10',
    to: '2026-03-10',
    inventory: [
      { type: 'CORRECTION', amount: 1800, events: 1 },
      { type: 'DAMAGE', amount: 1200, events: 1 },
    ],
    refunds: { amount: 2700, events: 2 },
    voids: { events: 1 },
    cash: { shortages: 300, overages: 0 },
  })
  await sell(bread, 1)
  const { cashOutsideShifts } = await asOwner('closingPreview')
  // The till was opened yesterday, yet its count today is what makes today's closing report cash
  // without a shift.
  assert.deepEqual(cashOutsideShifts, [{ employee: 'grace', amount: 900 }], 'a till was counted today')
  await refuses(asOwner('closeDay', { date: '2026-03-11' }), 'A business day cannot be closed before it has begun')
  assert.equal((await asOwner('closeDay')).businessDate, '2026-03-10')
})

test('each method has one line for all that it took in and paid out', async (t) => {
  const { shop, asOwner, sell, bread } = await openCounter(new Date('2026-03-09T10:00:00Z'))
  t.after(shop.stop)
  await sell(bread, 1, { paymentMethod: 'momo' })
  // Renamed between two sales, so the payments of one method now carry two different labels.
  await shop.asOwner('payments', 'update', { code: 'momo', label: 'Phone', isActive: true })
  await sell(bread, 2, { paymentMethod: 'momo' })
  const today = "'2026-03-09 08:00:00'"
  // The order matters: the items and the supplier payments refer to receipts 1 and 2, the first
  // ids in a fresh table.
  const rows = [
    `stock_receipts (total_purchase_value, payment_method, payment_method_label, received_by, created_at)
       VALUES (1000, 'momo', 'Phone', 1, ${today})`,
    `stock_receipts (total_purchase_value, payment_status, credit_opened, credit_due_date, received_by, created_at)
       VALUES (5000, 'credit', 1, '2026-03-08', 1, ${today})`,
    `stock_receipt_items (receipt_id, product_id, item_type_snapshot, quantity, unit_cost, line_total)
       VALUES (1, 1, 'retail', 1, 1000, 1000), (2, 2, 'stock', 5, 1000, 5000)`,
    `supplier_credit_payments (receipt_id, amount, payment_method, payment_method_label, paid_by, created_at)
       VALUES (2, 1000, 'momo', 'Phone', 1, ${today}), (2, 1000, 'momo', 'Phone', 1, ${today})`,
    `expenses (expense_date, category_id, amount, payment_method, status, recorded_by)
       VALUES ('2026-03-09', 1, 400, 'cash', 'posted', 1), ('2026-03-09', 1, 9000, 'cash', 'voided', 1)`,
  ]
  for (const row of rows) shop.sql(`INSERT INTO ${row}`)
  const day = await asOwner('closingPreview')
  // Three breads earn 300 each, 900 together, less the posted expense of 400; the voided 9000 does
  // not count. Of the 5000 bought on credit two payments of 1000 are settled, leaving 3000, due
  // since the day before.
  assert.partialDeepStrictEqual(day, {
    netOperatingProfit: 500,
    stockPurchases: 6000,
    paidSupplierPurchases: 1000,
    supplierCreditPurchases: 5000,
    ingredientPurchases: 5000,
    retailPurchases: 1000,
    supplierDebtPayments: 2000,
    outstandingPayables: 3000,
    overduePayables: 1,
  })
  // Takes the fields by position, so their order in the answer matters. Both labels fall into one
  // line: 2700 came in, 1000 for goods and 2000 for supplier debt went out. Cash appears although
  // nothing was sold for it.
  assert.deepEqual(day.cashFlowBreakdown.map(Object.values), [
    ['momo', 'Mobile Money', 2700, 3000, 0, -300],
    ['cash', 'cash', 0, 0, 400, -400],
  ])
})

test('the closing is saved with the chosen sections, and no name in it can act', async (t) => {
  const counter = await openCounter(new Date('2026-03-09T10:00:00Z'))
  const { shop, asOwner, setRules } = counter
  t.after(shop.stop)
  await (await workTheDay(counter)).count()
  const exported = () => shop.sql("SELECT entity_id, details FROM audit_logs WHERE action = 'DAILY_CLOSING_EXPORTED'")
  // No file has been chosen yet, which counts as a cancelled export and must not be logged as one.
  assert.deepEqual([await asOwner('exportClosing'), exported()], [{ canceled: true }, []])

  const path = join(temporaryFolder(), 'closing')
  shop.platform.chooseFile(path)
  // The name starts like a spreadsheet formula and contains quotes and a tag, one trap for the
  // table and one for the page.
  setRules(`shop_name = '=Corner "<b>"', closing_report_sections = '["staff", "cash"]'`)
  assert.deepEqual(await asOwner('exportClosing'), { canceled: false, path })
  const lines = readFileSync(path, 'utf8').split('\r\n')
  // The apostrophe makes a spreadsheet read the name as text, and its quotes are doubled for CSV.
  // The operating performance appears although it was not among the chosen sections.
  assert.deepEqual(lines.slice(0, 5), [
    `\uFEFF"Orvanta Daily Closing","'=Corner ""<b>"""`,
    '"Date","2026-03-09"',
    '',
    '"OPERATING PERFORMANCE",""',
    '"Revenue","21500"',
  ])
  // Cash comes before staff although it was chosen after it. The comparison runs to the end, so no
  // section that was not chosen can follow.
  assert.deepEqual(lines.slice(14), [
    '"Till cash variance","-700"',
    '',
    '"Payment method","Net sales inflow","Supplier payments","Operating expenses","Net cash movement"',
    '"Cash","10000","0","0","10000"',
    '"Mobile Money","5000","0","0","5000"',
    '',
    '"EMPLOYEE ACCOUNTABILITY",""',
    '"Employee","Transactions","Sales","Refunds","Price variance","Cash shortage","Cash overage"',
    '"grace","3","24200","2700","0","700","0"',
  ])
  assert.deepEqual(exported(), [
    { entity_id: '2026-03-09', details: '{"format":"csv","sections":["performance","staff","cash"]}' },
  ])

  await asOwner('exportClosing', { format: 'pdf' })
  // With debts off and a single section chosen, the second page has to leave out credit sales and
  // the till.
  setRules(`debts_enabled = 0, closing_report_sections = '["control"]'`)
  await asOwner('exportClosing', { format: 'pdf' })
  const [paper = '', page = ''] = shop.platform.printed
  // The page spells out how the expected cash comes about, and the parts have to add up to 26,000.
  assert.match(
    paper,
    /opening float 20,000 RWF, cash sales 10,200 RWF, customer collections in cash 2,500 RWF, cash refunds -2,700 RWF, cash out -4,000 RWF\..*26,000 RWF/s,
  )
  assert.doesNotMatch(paper, /owner’s own sales/)
  // Quotes and angle brackets arrive escaped, so the shop name stays text on the page.
  assert.match(page, /Corner &quot;&lt;b&gt;.*21,500 RWF.*Inventory losses<\/td><td>600 RWF/s)
  assert.doesNotMatch(page, /<img|Credit sales|Expected till cash/)
})

test('no closing is saved once its business or its session is gone', async (t) => {
  const { shop, asOwner } = await openCounter()
  t.after(shop.stop)
  const folder = temporaryFolder()
  shop.platform.chooseFile(join(folder, 'closing'))
  // Each change happens while the export is being saved, after it was allowed to start. Signing
  // out has to come last, because it ends the owner's session that the other case needs.
  const overtaken: [format: string, meanwhile: () => unknown, message: string][] = [
    [
      'csv',
      () => shop.sql('UPDATE business_identity SET data_epoch = data_epoch + 1'),
      'Business changed while exporting. Reopen the daily closing.',
    ],
    ['pdf', () => shop.call('auth', 'logout', shop.owner), 'Session expired. Please sign in again.'],
  ]
  // One after the other, as both cases use the same shop and the same folder.
  for (const [format, meanwhile, message] of overtaken)
    await refuses(
      shop.platform.whileSaving(() => asOwner('exportClosing', { format }), meanwhile),
      message,
    )
  const logged = shop.sql("SELECT 1 FROM audit_logs WHERE action = 'DAILY_CLOSING_EXPORTED'")
  // Neither a file, not even a partial one, nor a log entry may remain.
  assert.deepEqual([readdirSync(folder), logged], [[], []])
})
