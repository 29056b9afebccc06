/*
 * Checks the figures of the dashboard, the finance summary, the reports, the closing preview and
 * the mailed report against each other and against sums done by hand. Most tests open a trading
 * shop, trade in it at chosen moments by moving its clock, and then ask several views about the
 * same period. Where two views use one name for different things, the difference is written down
 * as expected. The activity log and readings that run during a restore are covered at the end.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { percentChange, periodFor } from '../../src/reports/periods.ts'
import { password, refuses } from '../support/business.ts'
import { openOrderingFirm } from '../support/customerOrders.ts'
import { at, openTradingShop, takeBack, tradeForADay } from '../support/tradingDay.ts'

// Days begin at local midnight, two hours before the UTC date changes. The sales near midnight
// below depend on this.
process.env.TZ = 'Africa/Kigali'

type Row = Record<string, unknown>
/**
 * Picks the named fields out of each row, in order, so that tables can be compared without their
 * other fields.
 */
const columns = (rows: readonly object[], ...names: string[]) =>
  rows.map((row) => names.map((name) => (row as Row)[name]))

test('one day’s money reads the same wherever it is shown', async () => {
  const shop = await openTradingShop()
  await tradeForADay(shop)
  const dashboard = await shop.asOwner('dashboard', 'get')
  const finance = await shop.asOwner('finance', 'summary')
  const report = await shop.asOwner('reports', 'get')
  const closing = await shop.asOwner('control', 'closingPreview')
  const mail = shop.reportData()

  // Shared by all five views: sales of 13,000 less cost of 9000 leave 4000, and the transport
  // expense of 1500 brings that to 2500.
  const earned = { cogs: 9000, grossProfit: 4000, netOperatingProfit: 2500, transactions: 2 }
  const owed = { creditCollections: 2000, outstandingReceivables: 5000 }
  assert.partialDeepStrictEqual(dashboard, { ...earned, sales: 13_000, grossSales: 13_000, voids: 1, openShifts: 1 })
  assert.partialDeepStrictEqual(finance, { ...earned, revenue: 13_000 })
  assert.partialDeepStrictEqual(report.summary, { ...earned, ...owed, sales: 13_000, creditSales: 7000 })
  assert.partialDeepStrictEqual(closing, { ...earned, ...owed, revenue: 13_000, creditSalesCreated: 7000 })
  // Gross sales differ by view: the mail counts 16,000 before the refund of 3000, the dashboard
  // 13,000 after it.
  assert.partialDeepStrictEqual(mail, { ...earned, ...owed, netSales: 13_000, grossSales: 16_000, creditSales: 7000 })

  // The report's cash is 9000 from the cash sale and 2000 collected on credit, and it shows the
  // refund separately. The mail gives the 11,000 before refunds.
  assert.deepEqual(report.payments, [
    { method: 'cash', label: 'Cash', gross: 11_000, refunds: 3000, net: 8000, transactions: 2 },
  ])
  assert.deepEqual(mail.payments, [{ label: 'Cash', amount: 11_000 }])
  assert.equal((await shop.asOwner('control', 'activeShift')).expectedCash, 11_500)

  // Stock is valued at cost: 38 oils at 2000 and 95 sugars at 1000.
  assert.partialDeepStrictEqual(dashboard, {
    customerAccounts: { outstanding: 5000 },
    products: 2,
    stockValue: 38 * 2000 + 95 * 1000,
    performance: [{ fullName: 'Aline Uwase', sales: 16_000, refunds: 3000 }],
  })
  assert.deepEqual(columns(report.sales, 'paymentMethod', 'outstanding', 'itemsSold', 'grossProfit'), [
    ['credit', 5000, 5, 2000],
    ['cash', 0, 3, 3000],
  ])
  assert.deepEqual(columns(report.returns, 'refundAmount', 'performedBy'), [[3000, 'Aline Uwase']])
  assert.deepEqual(columns(report.expenses, 'category', 'amount'), [['Transport', 1500]])
  assert.deepEqual(columns(mail.receivables, 'customerName', 'paid', 'outstanding'), [['Jean', 2000, 5000]])

  const cashier = await shop.staff('salesperson')
  // The calls carry no input, so the role has to be checked before anything else is.
  for (const name of ['dashboard.get', 'reports.get', 'audit.list', 'online.pulse', 'intelligence.dismiss']) {
    const [group = '', method = ''] = name.split('.')
    await refuses(shop.call(group, method, cashier), 'Access denied', name)
  }

  // Whoever sold answers for it, in whichever role since, and for a till that was counted after midnight.
  await shop.call('control', 'openShift', cashier, { openingFloat: 9000 })
  // One oil at 3000 on top of the float of 9000 makes 12,000 expected in the till. Counting 3000
  // then leaves a shortage of 9000.
  await shop.call('sales', 'complete', cashier, { items: [{ productId: shop.oil, quantity: 1 }] })
  await shop.later(at('05-16 00:10'))
  const { token } = await shop.call('auth', 'login', { username: 'salesperson', password })
  await shop.call('control', 'closeShift', token, { countedCash: 3000, reason: 'Stolen' })
  const [{ id: userId }] = shop.sql("SELECT id FROM users WHERE username = 'salesperson'")
  // The name and role change after the sale. The figures of 15 May must still find the seller, and
  // under the new name from now on.
  await shop.asOwner('users', 'update', { userId, fullName: 'Grace', role: 'housekeeper' })
  const { byEmployee } = await shop.asOwner('reports', 'get', { from: '2026-05-15', to: '2026-05-15' })
  const { employeeAccountability } = await shop.asOwner('control', 'closingPreview', { date: '2026-05-15' })
  const sold = [byEmployee, employeeAccountability].map((rows) => columns(rows, 'sales').flat())
  assert.deepEqual(sold, [[16_000, 3000], [3000]])
  // This is the dashboard of 16 May, the day the till was counted. Grace sold nothing that day but
  // is listed for the shortage.
  const { performance } = await shop.asOwner('dashboard', 'get')
  assert.deepEqual(columns(performance, 'fullName', 'cashShortage'), [['Grace', 9000]])
  await shop.stop()
})

test('a box sold after local midnight counts on that day, and by its pieces', async (t) => {
  if (process.platform === 'win32') return t.skip('There SQLite knows no zone by its name')
  const shop = await openTradingShop({ now: at('05-04 12:00') })
  const water = await shop.product('Water', 200, 300, { openingStock: 100 })
  const box = { productId: water, displayUnit: 'box', factorToBase: 12, sellingPrice: 3400 }
  // The answer lists the product's units, and the box is the second of them.
  const [, { unitId }] = await shop.asOwner('products', 'saveUnitConversion', box)
  // 22:30 UTC on 4 May is 00:30 on 5 May in the shop.
  await shop.later(new Date('2026-05-04T22:30:00Z'))
  await shop.sell(water, 1, {}, { unitId })
  // What the kitchen takes leaves the shelf without being sold.
  await shop.product('Flour', 500, 0, { itemType: 'stock', openingStock: 9 })
  const salt = await shop.product('Salt', 300, 400, { openingStock: 9 })
  // The recipe makes the salt an ingredient, here of itself, which is enough to mark it as used by
  // the kitchen.
  shop.sql(
    `INSERT INTO menu_recipes (menu_item_id, ingredient_product_id, quantity, unit, stock_quantity_per_serving)
     VALUES (?1, ?1, 1, 'pcs', 1)`,
    salt,
  )

  const report = (from: string, to = from) => shop.asOwner('reports', 'get', { from, to })
  const { trend, summary, products } = await report('2026-05-05')
  // A single day is divided into 24 hours, and the sale falls into the first. The summary counts
  // one item, the box, while the product table counts its 12 pieces; the profit is 3400 less 12
  // times 200.
  assert.deepEqual([trend.length, trend[0], summary.itemsSold], [24, { label: '00:00', sales: 3400 }, 1])
  assert.deepEqual(products, [{ productName: 'Water', quantity: 12, sales: 3400, grossProfit: 1000 }])
  assert.equal((await report('2026-05-04')).summary.sales, 0)
  const { topProducts, slowProducts } = shop.reportData()
  // With no sales in the period before, any sale counts as growth of 100.
  assert.deepEqual(columns(topProducts, 'quantity', 'growth'), [[12, 100]])
  // Flour and salt are missing although neither was sold, because they are kitchen stock.
  assert.deepEqual(columns(slowProducts, 'name').flat(), ['Sugar', 'Oil'])

  // A bound that the calendar lacks is taken as written.
  assert.deepEqual(columns((await report('2026-04-31', '2026-05-05')).trend, 'label', 'sales').slice(0, 5), [
    ...['01', '02', '03', '04'].map((day) => [`2026-05-${day}`, 0]),
    ['2026-05-05', 3400],
  ])
  // The day after this period has a five-digit year, which would sort wrongly as text. The trend
  // must still end after two days.
  assert.equal((await report('9999-12-30', '9999-12-31')).trend.length, 2)
  await refuses(report('2026-05-05', '2026-05-04'), 'Start date cannot be after end date')
  await shop.stop()
})

test('figures that are alike by name differ where they should', async () => {
  const shop = await openTradingShop()
  const { asOwner, oil, sugar } = shop
  // Sugar costs 1000, so the three adjustments are worth 1000, 2000 and 4000.
  for (const [type, quantity] of Object.entries({ DAMAGE: 1, LOST: 2, INTERNAL_USE: 4 }))
    await asOwner('inventory', 'adjust', { productId: sugar, type, quantity, reason: 'Seen' })
  const payments = [
    { method: 'cash', amount: 5000 },
    { method: 'momo', amount: 100_000 },
  ]
  // 35 oils at 3000 are 105,000, paid in two ways within one sale.
  await shop.sell(oil, 35, { payments })
  const [dashboard, report, mail] = [
    await asOwner('dashboard', 'get'),
    await asOwner('reports', 'get'),
    shop.reportData(),
  ]

  // The dashboard counts damage alone, the mail adds what was lost, and the report adds internal
  // use as well: 1000, 3000 and 7000.
  assert.deepEqual([dashboard.damagedValue, mail.lossValue, report.summary.lossValue], [1000, 3000, 7000])
  assert.deepEqual(columns(mail.lossItems, 'type', 'value').flat(), ['LOST', 2000, 'DAMAGE', 1000])
  assert.deepEqual(columns(report.adjustments, 'quantity').flat(), [4, 2, 1])
  // The mail shows a sale paid in two ways as one split payment, while the report divides it by
  // method.
  assert.deepEqual(mail.payments, [{ label: 'Split payment', amount: 105_000 }])
  assert.deepEqual(columns(report.payments, 'method', 'gross').flat(), ['cash', 5000, 'momo', 100_000])
  // Exactly at its threshold.
  assert.deepEqual(columns(mail.stockAlerts, 'name', 'avgDailyUsage', 'daysCover', 'status'), [['Oil', 2.5, 2, 'low']])
  assert.deepEqual([dashboard.lowStock, dashboard.outOfStock, report.lowStock.length], [1, 0, 1])

  // Under tax groups a sale has no rate of its own.
  shop.sql(`INSERT INTO sales (salesperson_id, subtotal, total, standard_total, tax_net_total, tax_amount, payment_method,
    created_at) VALUES (1, 1180, 1180, 1180, 1000, 180, 'cash', '2026-05-01 10:00:00')`)
  const taxed = await asOwner('reports', 'get', { from: '2026-05-01', to: '2026-05-01' })
  // The employee's figure is net of tax, 1000, and the summary's includes it, 1180.
  assert.deepEqual([taxed.byEmployee[0].standardSales, taxed.summary.standardSales], [1000, 1180])
  await shop.stop()
})

test('invoices that are in none of the figures belong to the days on which they were issued', async () => {
  const { shop, ordered, wonTender } = await openOrderingFirm(at('05-04 23:30'))
  const order = await ordered({ orderDate: '2026-05-01' })
  await order.accept(1, { acceptedDate: '2026-05-01' })
  await order.invoice(1, { issueDate: '2026-05-02' })
  const { id: tenderId } = await wonTender({ quantity: 1 })
  // The clock passes midnight between winning the tender and invoicing it, so the invoice belongs
  // to 5 May and not to the day of the tender.
  shop.at(at('05-05 00:30'))
  await shop.asOwner('tenders', 'invoice', { tenderId, grossMinor: 5500 })
  const leftOut = async (day: string) =>
    (await shop.asOwner('reports', 'get', { from: `2026-05-${day}`, to: `2026-05-${day}` })).invoicesLeftOut
  // 1 May had an order and 4 May a tender, but neither had an invoice, and so they stay false.
  assert.deepEqual(await Promise.all(['01', '02', '03', '04', '05'].map(leftOut)), [false, true, false, false, true])
  await shop.stop()
})

test('a debt is listed while it is open, and in the period in which it was touched', async () => {
  const shop = await openTradingShop({ now: at('05-01 12:00') })
  const { asOwner, oil } = shop
  // One oil on credit, 3000, with nothing paid.
  const lend = (creditCustomerName: string, creditDueDate?: string) =>
    shop.sell(oil, 1, { customerCredit: true, creditCustomerName, creditDueDate, payments: [] })
  const settle = ({ saleId }: { saleId: number }) =>
    asOwner('credit', 'recordPayment', { saleId, amount: 3000, paymentMethod: 'momo' })
  await lend('Undated')
  // This clears the due date of every sale so far, so it has to run while Undated is the only one.
  shop.sql('UPDATE sales SET credit_due_date = NULL')
  await lend('Later', '2026-06-01')
  await lend('Late', '2026-05-10')
  await lend('Late', '2026-05-09')
  // Settled on 1 May, before the period that is read later, so this debt must not appear there.
  // Nor must the voided one.
  await settle(await lend('Long settled'))
  await asOwner('control', 'voidSale', { saleId: (await lend('Voided')).saleId, reason: 'Mistake', password })
  const [paid, returned] = [await lend('Paid', '2026-05-02'), await lend('Returned', '2026-05-03')]

  await asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  const { id: supplierId } = await asOwner('suppliers', 'create', { name: 'Lake Farms' })
  // 50 oils at 2 dollars make a debt of 100 dollars, booked at 1420 as 142,000 francs.
  const items = [{ productId: oil, quantity: 50, unitCost: '2' }]
  const invoice = { supplierId, items, paymentMode: 'debt', currency: 'USD', exchangeRate: '1420' }
  const { receiptId } = await asOwner('control', 'createReceipt', invoice)
  const pay = (amount: string, paymentExchangeRate: string) =>
    asOwner('payables', 'recordPayment', { receiptId, amount, paymentCurrency: 'USD', paymentExchangeRate })
  // Paid on 1 May at 80 francs above the invoice rate: a loss of 800 that must stay out of the
  // figures for 15 May.
  await pay('10', '1500')
  assert.deepEqual(columns(shop.reportData().supplierPriceChanges, 'supplier', 'previousCost'), [['Lake Farms', 2000]])

  await shop.later(at('05-15 12:00'))
  await settle(paid)
  await takeBack(shop, returned.saleNumber, 1)
  // Against 1420, the first payment loses 40 times 30, or 1200, the second gains 20 times 20, or
  // 400, and the third makes no difference. 20 dollars, or 28,400 francs, stay open.
  await pay('40', '1450')
  await pay('20', '1400')
  await pay('10', '1420')
  const report = await asOwner('reports', 'get')
  const mail = shop.reportData()
  // Open debts that are overdue come first. Paid is listed with nothing outstanding because it was
  // settled in the period, and Returned because its goods came back in it.
  assert.deepEqual(columns(report.receivables, 'customerName', 'dueDate', 'outstanding', 'periodPayments'), [
    ['Late', '2026-05-09', 3000, 0],
    ['Late', '2026-05-10', 3000, 0],
    ['Undated', null, 3000, 0],
    ['Paid', '2026-05-02', 0, 3000],
    ['Returned', '2026-05-03', 0, 0],
    ['Later', '2026-06-01', 3000, 0],
  ])
  // The mail leaves out Returned, for which no money came in.
  assert.deepEqual(columns(mail.receivables, 'customerName').flat(), ['Late', 'Late', 'Undated', 'Paid', 'Later'])
  // Late owes two debts, which are added up to 6000. The outflow is 70 dollars at the invoice rate
  // of 1420, not at the rates actually paid.
  assert.partialDeepStrictEqual(mail, {
    customerCreditFocus: { customerName: 'Late', overdue: 6000 },
    recordedInflows: 3000,
    recordedOutflows: 99_400,
    payables: [{ outstanding: 28_400, periodPayments: 99_400 }],
  })
  // Thirty more debts, settled today and due before Later's, must not push that open one out of
  // the mail.
  for (let paidToday = 0; paidToday < 30; paidToday++) await settle(await lend('Paid', '2026-05-02'))
  assert.equal(shop.reportData().receivables.at(-1)?.customerName, 'Later', 'a settled debt took its place')
  // Two settlements are counted although three were made, since the one at the invoice rate has no
  // difference. It is still listed, with 0.
  const fx = { supplierFxLoss: 1200, supplierFxGain: 400, supplierFxDifference: 800, supplierFxSettlements: 2 }
  // Paid is 80 dollars at 1420. The actual payments of the period are 58,000, 28,000 and 14,200,
  // together 100,200.
  assert.partialDeepStrictEqual(report, {
    summary: { ...fx, overdueCreditAccounts: 2, outstandingPayables: 28_400, supplierCreditPurchases: 0 },
    payables: [{ invoiceCurrency: 'USD', paid: 113_600, periodFxDifference: 800, periodActualBasePayments: 100_200 }],
  })
  assert.deepEqual(columns(report.supplierFxSettlements, 'fxDifference').flat(), [0, -400, 1200])

  shop.sql('UPDATE business_settings SET debts_enabled = 0')
  const off = await asOwner('reports', 'get', { from: '2026-05-01' })
  assert.deepEqual([off.customerAccounts, off.receivables, off.payables, off.supplierFxSettlements], [null, [], [], []])
  // Switching debts off empties the debt lists, but exchange losses already suffered remain: 800
  // from 1 May and 1200 from 15 May.
  assert.deepEqual([off.summary.creditSales, off.summary.supplierFxLoss, off.supplierPurchases.length], [0, 2000, 1])
  const { payments, recordedOutflows, outstandingReceivables } = shop.reportData('monthly')
  // The outflow now equals the whole receipt, 100 dollars at 1420.
  assert.deepEqual([payments, recordedOutflows, outstandingReceivables], [[], 142_000, 0])
  await shop.stop()
})

test('a period is compared with as many days before it', () => {
  // A week starts on Monday and is compared with the full week before. A month is compared up to
  // the same day of the month before, cut short where that month ends: 31 March goes against 28
  // February.
  const cases = [
    ['update', '2026-03-01', '2026-03-01 2026-02-28 2026-02-28 daily:2026-03-01'],
    ['weekly', '2026-01-04', '2025-12-29 2025-12-22 2025-12-28 weekly:2025-12-29:2026-01-04'],
    ['monthly', '2026-03-31', '2026-03-01 2026-02-01 2026-02-28 monthly:2026-03'],
    ['monthly', '2026-01-15', '2026-01-01 2025-12-01 2025-12-15 monthly:2026-01'],
  ] as const
  for (const [kind, anchor, expected] of cases) {
    const { from, previousFrom, previousTo, key } = periodFor(kind, anchor)
    assert.equal([from, previousFrom, previousTo, key].join(' '), expected)
  }
  // A loss after a day without trade is no growth.
  assert.deepEqual([percentChange(-5, 0), percentChange(5, 0), percentChange(-5, -10)], [-100, 100, 50])
})

test('the activity log hides the backups that failed by themselves', async () => {
  const shop = await openTradingShop()
  // Opening the shop writes entries of its own, so the test counts from here.
  const before = (await shop.asOwner('audit', 'list')).total
  // The reasons automatic and retry mark the failures to hide. One without any details is shown.
  const failures = [
    ['CONTINUITY', '{"reason":"manual"}'],
    ['OFFSITE', null],
    ['CONTINUITY', '{"reason":"automatic"}'],
    ['OFFSITE', '{"reason":"retry"}'],
  ]
  for (const [kind, details] of failures)
    shop.sql(
      "INSERT INTO audit_logs (action, entity_type, details) VALUES (?, 'backup', ?)",
      `${kind}_BACKUP_FAILED`,
      details,
    )
  // Latest first. The entries have no user and are shown under the name System.
  const shown = [
    [null, 'System'],
    [{ reason: 'manual' }, 'System'],
  ]
  const { rows, total } = await shop.asOwner('audit', 'list')
  assert.deepEqual([total, rows.length], [before + 2, before + 2])
  // The search ignores the blanks around it and capitals, and it finds the name shown in place of
  // a missing user.
  const found = await shop.asOwner('audit', 'list', { search: ' system ' })
  const { activity } = await shop.asOwner('dashboard', 'get')
  for (const list of [rows.slice(0, 2), found.rows, activity.slice(0, 2)])
    assert.deepEqual(columns(list, 'details', 'userName'), shown)
  // A page size of 5 is raised to 10. A page beyond the end is empty but still tells the total.
  assert.deepEqual(await shop.asOwner('audit', 'list', { search: 'sugar', page: 2, pageSize: 5 }), {
    rows: [],
    total: 1,
    page: 2,
    pageSize: 10,
  })
  await shop.stop()
})

test('an entry of the activity log is found by its title, as by its code', async () => {
  const shop = await openTradingShop()
  for (const action of ['RECEIPT_REPRINTED', 'CUSTOMER_CREDIT_PAYMENT_RECORDED', 'SERVICE_ORDER_CANCELLED'])
    shop.sql("INSERT INTO audit_logs (action, entity_type) VALUES (?, 'thing')", action)
  // A title is found in English and in Kinyarwanda, with a straight or a curly apostrophe, and
  // part of a code is enough.
  const cases = {
    'receipt reprinted': 'RECEIPT_REPRINTED',
    'Inyemezabuguzi yongeye': 'RECEIPT_REPRINTED',
    "bw'umukiriya": 'CUSTOMER_CREDIT_PAYMENT_RECORDED',
    'bw’umukiriya': 'CUSTOMER_CREDIT_PAYMENT_RECORDED',
    CREDIT_PAYMENT: 'CUSTOMER_CREDIT_PAYMENT_RECORDED',
    'Service Order Cancelled': 'SERVICE_ORDER_CANCELLED',
  }
  for (const [search, action] of Object.entries(cases))
    assert.deepEqual(columns((await shop.asOwner('audit', 'list', { search })).rows, 'action'), [[action]], search)
  await shop.stop()
})

test('a failed reading spoils no later one, and a restore takes its turn among them', async () => {
  const shop = await openTradingShop()
  // Made before the sale, so the restored shop has sold nothing.
  const { path } = await shop.asOwner('backup', 'create')
  await shop.sell(shop.oil, 1)
  // Taking a table away makes one reading fail in the middle. The list of sales straight after it
  // must not suffer.
  shop.sql('ALTER TABLE v2_insight_dismissals RENAME TO mislaid')
  await refuses(shop.asOwner('online', 'pulse'), /no such table/)
  assert.equal((await shop.asOwner('sales', 'list', { from: '2026-01-01' })).total, 1)
  // After an answer as long as this one, the thread ends.
  shop.sql("UPDATE products SET sku = printf('%.*c', 11000000, 'x') WHERE id = ?", shop.oil)
  // Three long answers are asked for at once, so two are still waiting when the first is done.
  // They must be answered all the same.
  const reports = await Promise.all([1, 2, 3].map(() => shop.asOwner('reports', 'get')))
  assert.deepEqual(
    reports.map(({ inventory }) => inventory.length),
    [2, 2, 2],
  )

  shop.platform.chooseFile(path)
  // The readings are started but not awaited, so that the restore comes in among them. Collecting
  // them as settled also keeps an early rejection from ending the test.
  const readings = Promise.allSettled(Array.from({ length: 6 }, () => shop.asOwner('dashboard', 'get')))
  await shop.asOwner('backup', 'restore', { password })
  // Whoever asked before the restore is never shown the business after it.
  for (const reading of await readings)
    if (reading.status === 'fulfilled') assert.equal(reading.value.sales, 3000)
    else assert.match(reading.reason.message, /Business changed/)
  await shop.later(at('05-15 13:00'))
  assert.equal((await shop.asOwner('dashboard', 'get')).sales, 0)
  await shop.stop()
})
