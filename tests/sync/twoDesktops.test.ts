/*
 * Lets two desktops work apart on one shop, brings them together through a cloud and checks that
 * their books agree. twoDesktops gives the common start, meet settles both and insists that
 * nothing is left to do, and onBoth runs one query on each database. Work done on both sides
 * between two meetings counts as done without knowledge of the other. Where a test needs a
 * half-finished exchange, a conflict or a refusal, it calls sync or settle itself, because meet
 * would carry on to the end or fail.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openShop, password, refuses } from '../support/business.ts'
import { connect, type Desktop, joinCloud, refuseNewest, settle } from '../support/cloud/desktops.ts'
import { sharedDomains } from '../support/cloud/sharing.ts'
import { openTill, TRANSPORT } from '../support/finance.ts'
import { rowsOf } from '../support/purchases.ts'

const now = new Date(2026, 11, 26, 12)
const SODA = 1

const sell = (desktop: Pick<Desktop, 'asOwner'>, quantity: number, terms: object = {}) =>
  desktop.asOwner('sales', 'complete', { items: [{ productId: SODA, quantity }], ...terms })

/** A has 22 Soda left of 24 (cost 350, price 500), and B has joined it. Both know debts. */
async function twoDesktops(t: TestContext) {
  const shop = await openShop({ now })
  const soda = { name: 'Soda', category: 'Drinks', costPrice: 350, sellingPrice: 500, openingStock: 24 }
  await shop.asOwner('products', 'create', soda)
  // Sold before the shop is connected, so the second desktop starts with this sale too, and the
  // next sale on either side is its second.
  await sell(shop, 2)
  const { cloud, desktop: a } = await connect(shop)
  await a.sync()
  const b = await joinCloud(cloud, { now })
  t.after(() => Promise.all([a.stop(), b.stop(), cloud.stop()]))
  for (const desktop of [a, b]) desktop.sql('UPDATE business_settings SET debts_enabled = 1')
  /** Lets both come to rest with nothing left to do, and answers their status. */
  async function meet() {
    const reports = await settle(a, b)
    for (const { status, lastError } of reports) assert.deepEqual([status, lastError], ['up_to_date', null])
    return reports
  }
  await meet()
  // flat joins the rows into one list, so expected holds the values row after row, and an extra
  // row on either desktop fails the check.
  const onBoth = (query: string, expected: unknown[]) =>
    assert.deepEqual([rowsOf(a, query).flat(), rowsOf(b, query).flat()], [expected, expected])
  return { cloud, a, b, meet, onBoth }
}

test('sales made apart both stand, also where they took the same number and more than there was', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const number = 'S-20261226-000002'
  assert.deepEqual([(await sell(a, 15)).saleNumber, (await sell(b, 10)).saleNumber], [number, number])
  for (const { negativeStock } of await meet()) assert.equal(negativeStock.count, 1)
  // 2 + 15 + 10 = 27 sold at 500 makes 13,500, and 24 - 27 = -3. Neither sale is turned down for
  // lack of stock.
  onBoth('SELECT SUM(total), (SELECT stock_quantity FROM products) FROM sales', [13_500, -3])
  // Leaves out the sale both began with. A desktop's own sale has the lower id and keeps the
  // printed number; the one that arrives gets the first six characters of the other device's id
  // behind it.
  const numbers = (desktop: Desktop) => rowsOf(desktop, 'SELECT sale_number FROM sales WHERE id > 1 ORDER BY id').flat()
  assert.deepEqual(numbers(a), [number, `${number}-${b.deviceId.slice(0, 6)}`])
  assert.deepEqual(numbers(b), [number, `${number}-${a.deviceId.slice(0, 6)}`])
})

test('a void brings the goods back, also where the stock was shared before the sales', async (t) => {
  const { cloud, a, b, meet, onBoth } = await twoDesktops(t)
  // As long as only inventory is shared, the goods leave the stock of b while the two sales are
  // still unknown there. They follow at the second meeting.
  cloud.sharing.domains = sharedDomains('inventory')
  await sell(a, 5)
  await sell(a, 6)
  await meet()
  cloud.sharing.domains = sharedDomains()
  await meet()
  const newest = Number(rowsOf(b, 'SELECT MAX(id) FROM sales').flat()[0])
  // meet runs only if the void went through. A refusal passes straight to the caller, which
  // refuses relies on below.
  const giveBack = (saleId: number) =>
    b.asOwner('control', 'voidSale', { saleId, reason: 'Entered twice', password }).then(meet)
  await giveBack(newest)
  // Earlier versions forgot to which sale such movements belong.
  b.sql('UPDATE inventory_movements SET sale_id = NULL')
  b.sql('ALTER TABLE products DROP COLUMN is_stand_in')
  // With the links cleared and the column dropped, b opens a database as an earlier version left
  // it. The next void shows that the goods still find their sale.
  await b.restart()
  await giveBack(newest - 1)
  // A sale that came without its stock has nothing to give back yet.
  cloud.sharing.domains = sharedDomains('sales')
  await sell(a, 7)
  await meet()
  await refuses(giveBack(newest + 1), 'This item is kept on another desktop')
  cloud.sharing.domains = sharedDomains()
  await meet()
  await giveBack(newest + 1)
  // 5, 6 and 7 went out, and the three voids brought back all 18.
  onBoth('SELECT stock_quantity FROM products', [22])
})

test('what a refused void or return brought back on one desktop is not brought back by another again', async (t) => {
  const { cloud, a, b, onBoth } = await twoDesktops(t)
  const returnSoda = (desktop: Desktop, saleId: number, quantity: number, conditionType = 'restock') => {
    // The line is looked up on the desktop that takes the return, so its own row number is used.
    const [{ saleItemId }] = desktop.sql('SELECT id AS saleItemId FROM sale_items WHERE sale_id = ?', saleId)
    const items = [{ saleItemId, quantity, conditionType }]
    return desktop.asOwner('control', 'returnSale', { saleId, items, reason: 'Changed her mind' })
  }
  const giveUp = (desktop: Desktop, saleId: number) =>
    desktop.asOwner('control', 'voidSale', { saleId, reason: 'Entered twice', password })
  // In each story 7 leave the 22. Where b voids after a return of 2 was refused, 7 come back in
  // total and not 9. In the last one the refused void had already brought back 7, and the damaged
  // one is taken off again: 21. That story has to stay last, since the others expect to end at 22.
  const stories: [
    left: number,
    here: (saleId: number) => unknown,
    refused: string,
    there: (saleId: number) => unknown,
  ][] = [
    [22, (sale) => giveUp(a, sale), 'sale.void_posted', (sale) => giveUp(b, sale)],
    [22, (sale) => returnSoda(a, sale, 2), 'sale.return_posted', (sale) => giveUp(b, sale)],
    [22, (sale) => giveUp(a, sale), 'sale.void_posted', (sale) => returnSoda(b, sale, 2)],
    [21, (sale) => giveUp(a, sale), 'sale.void_posted', (sale) => returnSoda(b, sale, 1, 'damaged')],
  ]
  for (const [left, here, refused, there] of stories) {
    // The id that a gives the sale is used on b as well. That holds because sales are made on a
    // alone here and arrive in the same sequence.
    const { saleId } = await sell(a, 7)
    await settle(a, b)
    await here(saleId)
    // Turns down what a has already done and booked. Only then does b act on the same sale, so the
    // goods could come back a second time.
    refuseNewest(cloud, a, refused)
    await settle(a, b)
    await there(saleId)
    await settle(a, b)
    onBoth('SELECT stock_quantity FROM products', [left])
  }
})

test('a sale is not voided elsewhere before all of its stock is there', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const products = [SODA]
  for (const name of ['Milk', 'Juice'])
    products.push((await a.asOwner('products', 'create', { name, sellingPrice: 500, openingStock: 22 })).id)
  await meet()
  const { saleId } = await a.asOwner('sales', 'complete', {
    items: products.map((productId) => ({ productId, quantity: 1 })),
  })
  // They fill a pass up to the first of its three movements.
  for (let number = 1; number <= 48; number++) await a.asOwner('customers', 'create', { name: `Customer ${number}` })
  // One pass each instead of meet, which would go on until everything had arrived. So b knows the
  // sale and has part of its stock movements.
  await a.sync()
  await b.sync()
  const giveUp = () => b.asOwner('control', 'voidSale', { saleId, reason: 'Entered twice', password })
  await refuses(giveUp(), 'The stock of this sale has not arrived from the other desktop yet')
  await meet()
  await giveUp()
  await meet()
  // A single distinct value means that all three products are back at 22, on both desktops.
  onBoth('SELECT DISTINCT stock_quantity FROM products', [22])
})

test('of two prices set apart the owner takes the first, and the till sells meanwhile', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  await a.asOwner('pricing', 'update', { productId: SODA, newPrice: 600, reason: 'Dearer' })
  await b.asOwner('pricing', 'update', { productId: SODA, newPrice: 650, reason: 'Dearer' })
  // Both edits made version 3 out of the same earlier one. Since a sends first, its 600 stands and
  // the edit from b is stale.
  await a.sync()
  const { status, lastErrorCode } = await b.sync()
  assert.deepEqual([status, lastErrorCode], ['needs_attention', 'stale_entity_version'])
  const conflict = await b.asOwner('syncV201', 'masterConflict')
  assert.deepEqual([conflict.incomingVersion, conflict.localVersion], [3, 3])
  // The open conflict does not stop the till, which sells at b's own price of 650 until the owner
  // has decided. The sale itself stands afterwards, hence the stock of 21.
  assert.equal((await sell(b, 1)).total, 650)
  await b.asOwner('syncV201', 'resolveMasterConflictUseRemote')
  await meet()
  onBoth('SELECT selling_price, stock_quantity FROM products', [600, 21])
})

test('a tax rate that was saved while the clock stood ahead gives way to the next one, on either desktop', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const vat = { name: 'VAT', priceMode: 'exclusive', effectiveFrom: '2026-01-01', isDefault: true }
  const save = (desktop: Desktop, profile: object) => desktop.asOwner('tenders', 'saveTaxProfile', profile)
  const inForce = (rate: number) => onBoth('SELECT rate_bps FROM tender_tax_profiles WHERE is_default = 1', [rate])
  // Ten hours ahead of now. A revision starts with the clock's seconds, as the seeding tests show,
  // so the clock alone would give the next save at noon a lower revision than this one, and the 8
  // percent would stay in force.
  a.at(new Date(2026, 11, 26, 22))
  const { id } = await save(a, { ...vat, ratePercent: 8 })
  await meet()
  a.at(now)
  await save(a, { ...vat, id, ratePercent: 18 })
  await meet()
  inForce(1800)
  // The clock of b stands at noon too, so its save has to rise above a revision that it merely
  // received. A single rate in the answer also shows that VAT is no longer the default.
  await save(b, { ...vat, name: 'Reduced', ratePercent: 5 })
  await meet()
  inForce(500)
})

test('edits made apart that say the same ask nobody: two products in one category, or in one unit', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const byTheTray = (desktop: Desktop, productId: number) =>
    desktop.asOwner('products', 'saveUnitConversion', { productId, displayUnit: 'tray', factorToBase: 30 })
  async function addDrink(desktop: Desktop, name: string): Promise<void> {
    await byTheTray(desktop, (await desktop.asOwner('products', 'create', { name, category: 'Drinks' })).id)
  }
  await byTheTray(a, SODA)
  await meet()
  await addDrink(a, 'Juice')
  await addDrink(b, 'Milk')
  await addDrink(b, 'Water')
  // Both sides used the same category and the same unit in the meantime. meet fails on any status
  // but up_to_date, so this shows that no conflict was raised.
  await meet()
  await b.asOwner('categories', 'update', { id: 1, name: 'Cold drinks' })
  await meet()
  // One row, so the category was not doubled, and four conversions to trays: Soda, Juice, Milk and
  // Water.
  onBoth('SELECT name, (SELECT COUNT(*) FROM product_unit_conversions) FROM categories', ['Cold drinks', 4])
})

test('a count is not approved once a sale from elsewhere has moved its stock', async (t) => {
  const { a, b, meet } = await twoDesktops(t)
  const { id: countId } = await a.asOwner('control', 'createStockCount')
  const [soda] = (await a.asOwner('control', 'getStockCount', countId)).items
  // 22 is what the stock says, so the count itself has no difference. What stands in the way later
  // is the sale on b.
  await a.asOwner('control', 'updateStockCountItem', { itemId: soda.id, countedQty: '22' })
  await a.asOwner('control', 'submitStockCount', { countId })
  await sell(b, 1)
  await meet()
  await refuses(
    a.asOwner('control', 'reconcileStockCount', { countId }),
    /Stock changed after this count started \(Soda/,
  )
})

test('a till follows its expense, wherever that is corrected or voided, until it is counted', async (t) => {
  const { a, b, meet } = await twoDesktops(t)
  const cashier = await a.staff('salesperson')
  const till = await openTill(a, cashier, 10_000)
  const spent = { categoryId: TRANSPORT, paymentMethod: 'cash' }
  const pay = async (amount: number) => {
    await a.asOwner('finance', 'createExpense', { ...spent, amount, fromTill: true, shiftId: till.id })
    await meet()
  }
  // Finds the expense by its number on the desktop in question. This works as long as no more than
  // one is posted at a time, so the test voids the first before it pays the next.
  const standing = (desktop: Desktop) => rowsOf(desktop, "SELECT id FROM expenses WHERE status = 'posted'").flat()[0]
  const cancel = (desktop: Desktop) =>
    desktop.asOwner('finance', 'voidExpense', { id: standing(desktop), reason: 'Not ours', password })
  await pay(450)
  for (const amount of [4500, 4000]) {
    await b.asOwner('finance', 'updateExpense', { ...spent, id: standing(b), amount, reason: 'Mistyped' })
    await meet()
    // The corrected amount replaces the earlier one: 10,000 - 4500 = 5500, then 10,000 - 4000 =
    // 6000, without the 450 or 4500 being taken as well.
    assert.equal(await till.expected(), 10_000 - amount)
  }
  // Both void the same expense without knowing of each other, yet the till gets its 4000 back
  // once.
  await Promise.all([a, b].map(cancel))
  await meet()
  assert.equal(await till.expected(), 10_000)

  await pay(500)
  await a.call('control', 'closeShift', cashier, { countedCash: 9500 })
  const movements = () => rowsOf(a, 'SELECT COUNT(*) FROM shift_cash_movements')
  const counted = movements()
  await cancel(b)
  // 9500 was counted after the 500 had gone out. A void that arrives later adds no cash movement,
  // so the closed till keeps the sum it was counted against.
  await meet()
  assert.deepEqual(movements(), counted)
})

test('an advance is a copy to read on the other desktop, and settled by an expense from there', async (t) => {
  const { a, b, meet } = await twoDesktops(t)
  await a.staff('housekeeper')
  await a.asOwner('purchasingAdvances', 'issue', {
    employeeId: rowsOf(a, "SELECT id FROM users WHERE role = 'housekeeper'").flat()[0],
    amountMinor: 30_000,
    purpose: 'Food',
    method: 'bank',
    reference: 'MM-1',
    confirmed: true,
    requestId: randomUUID(),
  })
  await meet()
  const advances = async (desktop: Desktop) => (await desktop.asOwner('purchasingAdvances', 'list')).rows
  const [own, copies] = [await advances(a), await advances(b)]
  assert.deepEqual([own.length, own[0].readOnlyProjection, copies.length], [1, undefined, 1])
  assert.partialDeepStrictEqual(copies, [{ amount_minor: 30_000, readOnlyProjection: true, sourceDevice: a.deviceId }])

  await b.asOwner('finance', 'createExpense', { categoryId: TRANSPORT, amount: 12_500 })
  await meet()
  // The expense was entered on b, but the advance can be settled where it was issued, so a picks
  // it from its own list under its own number. 30,000 - 12,500 leaves the 17,500 that both show.
  const [expense] = (await a.asOwner('purchasingAdvances', 'list')).expenses
  await a.asOwner('purchasingAdvances', 'reconcile', {
    advanceId: own[0].id,
    kind: 'purchase',
    expenseId: expense.id,
    amountMinor: 12_500,
    reference: 'Taxi',
    confirmed: true,
    requestId: randomUUID(),
  })
  await meet()
  for (const desktop of [a, b]) assert.equal((await advances(desktop))[0].unsettledMinor, 17_500)
})

test('a delivery on debt is booked on one desktop and paid off on the other', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const supplier = await a.asOwner('suppliers', 'create', { name: 'Lake Drinks' })
  await a.asOwner('control', 'createReceipt', {
    supplierId: supplier.id,
    items: ['400', '0', '420'].map((unitCost) => ({ productId: SODA, quantity: 10, unitCost })),
    acquisitionCosts: [{ type: 'FREIGHT', amount: '500' }],
    paymentMode: 'debt',
    initialPaymentAmount: 1000,
  })
  await meet()
  const [debt] = (await b.asOwner('payables', 'list', {})).rows
  // 10 at 400, 10 free and 10 at 420 make 8200, less the 1000 paid at once. The freight of 500 is
  // not part of this debt.
  assert.deepEqual([debt.totalPurchaseValue, debt.outstanding], [8200, 7200])
  // 435 is (4000 + 4200 + 500) / 20: the freight is in, the ten free ones are not counted, and the
  // old cost of 350 has no share in it. The stock does take all 30, so 22 becomes 52.
  onBoth('SELECT cost_price, stock_quantity FROM products', [435, 52])
  // One step from 350 to 435, not one for each of the three lines.
  onBoth('SELECT old_cost, new_cost FROM cost_history', [350, 435])
  await b.asOwner('payables', 'recordPayment', { receiptId: debt.receiptId, amount: '7200' })
  await meet()
  onBoth('SELECT payment_status FROM stock_receipts', ['paid'])
})

test('a debt that was collected twice is paid, and the owner is shown the excess', async (t) => {
  const { a, b, meet, onBoth } = await twoDesktops(t)
  const { saleId } = await sell(a, 6, { customerCredit: true, creditCustomerName: 'Jean', payments: [] })
  await meet()
  for (const desktop of [a, b]) await desktop.asOwner('credit', 'recordPayment', { saleId, amount: 2000 })
  // 6 at 500 is a debt of 3000, and 2000 was collected on each side, which is 1000 too much. Both
  // payments stand.
  for (const { customerCreditReview } of await meet())
    assert.deepEqual([customerCreditReview.count, customerCreditReview.items[0]?.excess], [1, 1000])
  onBoth(`SELECT settlement_status FROM sales WHERE id = ${saleId}`, ['paid'])
})

test('after a restore a desktop gets back from the cloud what it did itself', async (t) => {
  const { a, meet, onBoth } = await twoDesktops(t)
  const { path } = await a.asOwner('backup', 'create')
  await sell(a, 2)
  await meet()
  await a.asOwner('backup', 'restoreFile', { name: basename(path), password })
  // Read before the next pass: the backup knows nothing of the sale of 2, so the stock is 22
  // again. The pass then fetches that sale, which brings it to 20.
  assert.deepEqual(rowsOf(a, 'SELECT stock_quantity FROM products'), [[22]])
  assert.equal((await a.sync()).status, 'up_to_date')
  onBoth('SELECT COUNT(*), (SELECT stock_quantity FROM products) FROM sales', [2, 20])
})

test('of two conversions made apart the later counts, also behind a sale that waits for its product', async (t) => {
  const { cloud, a, meet, onBoth } = await twoDesktops(t)
  await a.asOwner('products', 'saveUnitConversion', { productId: SODA, displayUnit: 'box', factorToBase: 6 })
  await meet()
  const box = cloud.journal.at(-1) ?? {}
  // Writes to the cloud's journal as a third device would, with the event of the box just saved as
  // a pattern. What is spread later wins, so the arguments replace the fields of that event. Each
  // call needs another entity_id, because the event_id is made from it.
  const fromElsewhere = (event_type: string, entity_id: string, payload: object, entity_version = 1) => {
    const envelope = { event_id: `event-${entity_id}`, device_id: 'third', entity_type: event_type.split('.')[0] }
    cloud.journal.push({ ...box, ...envelope, event_type, entity_id, entity_version, payload })
  }
  // This sale comes ahead of the product it names, which is the last entry pushed, so it has to
  // wait while the conversions in between are dealt with.
  fromElsewhere('sale.posted', 'early', { lines: [{ product_id: 'late', quantity: 1, unit_price: 100 }] })
  fromElsewhere('product_unit_conversion.updated', box.entity_id, { ...box.payload, factor_to_base: 8 }, 2)
  fromElsewhere('product_unit_conversion.created', 'twin', { ...box.payload, factor_to_base: 12 })
  fromElsewhere('product.created', 'late', { name: 'Tea' })
  await meet()
  // The twin speaks of the same product and unit as the box under another id. One row with 12 is
  // left, since the twin came after the change to 8.
  onBoth('SELECT factor_to_base FROM product_unit_conversions', [12])
})
