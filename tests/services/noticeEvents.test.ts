/** A layout reads the names that another subject wrote into the activity log: only a real event shows that they agree. */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TRANSACTION_EMAIL_KEYS } from '../../src/gateway/noticeQueue.ts'
import { password, type TestShop } from '../support/business.ts'
import { itemsOf, type Kitchen, openCafe } from '../support/cafe.ts'
import { TRANSPORT } from '../support/finance.ts'
import { confirmOwnerAddress, provisionMailer, startMailServer } from '../support/mailServer.ts'

// Rwanda is two hours ahead of UTC all year, so the day that starts at 08:00Z starts at 10:00
// local time, on the 2026-05-04 that the document numbers carry.
process.env.TZ = 'Africa/Kigali'

/**
 * Causes the first five notices, in the order in which `told` lists them. The delivery costs 20 ×
 * 800 = 16,000, of which 6,000 is paid at once; 10,000 stays open, and the 3,000 paid next leaves
 * 7,000.
 */
async function buyAndCook({ asOwner }: TestShop, { milk, flour, tea, samosa }: Kitchen): Promise<void> {
  const { id: supplierId } = await asOwner('suppliers', 'create', { name: 'Lake Farms' })
  const { receiptId } = await asOwner('control', 'createReceipt', {
    supplierId,
    paymentMode: 'debt',
    initialPaymentAmount: '6000',
    paymentMethod: 'momo',
    items: [{ productId: milk, quantity: 20, unitCost: '800' }],
  })
  await asOwner('payables', 'recordPayment', { receiptId, amount: '3000', paymentMethod: 'momo' })
  await asOwner('inventory', 'adjust', { productId: flour, type: 'DAMAGE', quantity: 0.5, reason: 'Wet sack' })
  await asOwner('preparedMenu', 'produce', { menuItemId: samosa, quantity: 20 })
  await asOwner('orders', 'create', { items: itemsOf([tea, 2]), note: 'Table 4' })
}

/**
 * Causes ten notices, as many as one run of the job sends. The first sale is 2,500 for milk plus
 * 3,900 for 13 samosas, 6,400 in all. With 1,000 paid in cash the debt is 5,400, and the two
 * payments below bring it to 3,900 and then 3,000.
 */
async function sellAndSpend({ asOwner }: TestShop, { milk, samosa }: Kitchen): Promise<void> {
  const debt = { customerCredit: true, creditCustomerName: 'Jean', payments: [{ method: 'cash', amount: 1000 }] }
  const { saleId, saleNumber } = await asOwner('sales', 'complete', {
    items: itemsOf([milk, 2.5], [samosa, 13]),
    ...debt,
  })
  await asOwner('credit', 'recordPayment', { saleId, amount: 1500 })
  const [{ accountId }] = (await asOwner('credit', 'accounts', {})).rows
  const collection = { requestId: 'collection-000001', accountId, amount: 900, paymentMethod: 'momo' }
  // Both calls carry the same `requestId`, and the second must change nothing: `told` has one
  // account payment, after which the debt is 3,000 and not 2,100.
  for (const _ of ['a request', 'the same again']) await asOwner('credit', 'collectAccount', collection)
  // The first line of that sale is the milk, so one returned unit is worth 1,000.
  const [{ saleItemId }] = (await asOwner('control', 'saleLookup', { saleNumber })).items
  await asOwner('control', 'returnSale', { saleId, items: [{ saleItemId, quantity: 1 }], reason: 'Sour' })
  const mistake = await asOwner('sales', 'complete', { items: itemsOf([milk, 1]) })
  await asOwner('control', 'voidSale', { saleId: mistake.saleId, reason: 'Entered twice', password })

  const ride = { categoryId: TRANSPORT, paymentMethod: 'cash' }
  // The correction below counts as a further movement of the till: the shift shows 2,700 of cash
  // out, which is 1,500 plus 1,200, while the net cost is 1,200.
  const { id } = await asOwner('finance', 'createExpense', { ...ride, amount: 1500, fromTill: true })
  await asOwner('finance', 'updateExpense', { ...ride, id, amount: 1200, reason: 'Typo' })
  const foreign = await asOwner('finance', 'createExpense', { ...ride, amount: 700 })
  await asOwner('finance', 'voidExpense', { id: foreign.id, reason: 'Not ours', password })
}

/**
 * Causes the last five notices. Of 20 samosas made, 13 are sold, 4 remain and 2 are waste, which
 * leaves a variance of 1.
 */
async function countAndClose({ asOwner }: TestShop, { flour, samosa }: Kitchen): Promise<void> {
  const left = { menuItemId: samosa, physicalRemaining: 4, wasteQuantity: 2 }
  await asOwner('preparedMenu', 'save', { lines: [left] })
  await asOwner('preparedMenu', 'submit')
  const { id: countId } = await asOwner('control', 'createStockCount')
  // Only the flour is counted differently from what the books expect, so the approval reports
  // exactly one adjustment.
  for (const { id: itemId, productId, expectedQty } of (await asOwner('control', 'getStockCount', countId)).items)
    await asOwner('control', 'updateStockCountItem', { itemId, countedQty: productId === flour ? 1 : expectedQty })
  await asOwner('control', 'submitStockCount', { countId })
  await asOwner('control', 'reconcileStockCount', { countId })
  // The drawer should hold 5,000 of float + 1,000 from the sale + 1,500 from the debt − 1,200 for
  // the ride = 6,300. Mobile money and the voided sale do not enter it. Counting 6,000 gives the
  // −300 that the mails of the shift and the day both show.
  await asOwner('control', 'closeShift', { countedCash: 6000, reason: 'Wrong change' })
  await asOwner('control', 'closeDay')
}

/** The subject after the shop's name, then texts that the mail shows. */
const told: readonly (readonly string[])[] = [
  [
    'Supplier delivery received • 16,000 RWF • GRN-20260504-00001',
    'Lake Farms|Paid now|6,000 RWF|Outstanding|10,000 RWF',
  ],
  [
    'Supplier payment recorded • 3,000 RWF • GRN-20260504-00001',
    'Lake Farms',
    'Mobile Money',
    'after payment|7,000 RWF',
  ],
  ['Inventory adjustment', 'DAMAGE|Flour · -0.5', 'Wet sack'],
  ['Prepared-food batch recorded • PREP-20260504-000001', '20 piece Samosa', 'Flour|0.8 kg|Oil|0.3 litre'],
  ['Commande sent to preparation • CMD-000001', 'station|Bar / Barista|Note|Table 4', 'Milk tea|2|Bar / Barista'],
  ['Sale completed • 6,400 RWF • S-20260504-000001', 'Part paid|Customer|Jean', 'Milk|2.5|1,000 RWF|2,500 RWF'],
  ['Customer payment received • 1,500 RWF • S-20260504-000001', 'Jean', 'Cash|Outstanding after payment|3,900 RWF'],
  [
    'Customer account payment received • 900 RWF',
    'Customer|Jean|Payment method|Mobile Money|Outstanding after payment|3,000 RWF',
  ],
  [
    'Return / refund recorded • S-20260504-000001',
    'Reason|Sour|Total Refund|1000|Refund Method|cash',
    'Credit Adjustment|1000',
  ],
  ['Sale completed • 1,000 RWF • S-20260504-000002', 'Cash|Payment status|Paid'],
  ['Sale voided • S-20260504-000002', 'Reason|Entered twice'],
  ['Expense recorded • 1,500 RWF', 'Transport|Recorded|1,500 RWF', 'Date|2026-05-04|Payment method|Cash'],
  ['Expense corrected • 1,200 RWF', '1,200 RWF', 'Reason|Typo'],
  ['Expense recorded • 700 RWF'],
  ['Expense voided • 700 RWF', 'Voided|700 RWF', 'Not ours'],
  ['Prepared-food closing submitted', 'Prepared|20|Sold|13|Remaining|4|Waste|2', 'Variance|1', 'Samosa|2'],
  ['Stock count submitted', 'SC-20260504-0001'],
  ['Stock count approved', 'SC-20260504-0001|Adjustments|1'],
  [
    'Cashier shift closed',
    'Expected|6,300 RWF|Counted|6,000 RWF|Variance|-300 RWF',
    'Cash in|1,500 RWF|Cash out|2,700 RWF|Reason|Wrong change',
  ],
  [
    'Business day closed',
    'Revenue|5,400 RWF|Transactions|1|Net profit|1,921 RWF',
    'expenses|1,200 RWF|Expected cash|6,300 RWF|Counted cash|6,000 RWF|Cash variance|-300 RWF',
  ],
]

// Mails are matched with `told` by position, so a new event in one of the three steps needs its
// row at the same place in the list.
test("every kind of event of a café's day reaches the owner with its own figures", async (t) => {
  const server = await startMailServer()
  const [shop, kitchen] = await openCafe({ trust: server.cert, now: new Date('2026-05-04T08:00:00Z') })
  t.after(() => Promise.all([shop.stop(), server.stop()]))
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  // Built from the queue's own list of keys, so a kind added there is switched on here too.
  const transactionEmailPolicy = Object.fromEntries(TRANSACTION_EMAIL_KEYS.map((kind) => [kind, true]))
  await shop.asOwner('online', 'setPolicy', { transactionEmailsEnabled: true, transactionEmailPolicy })

  await shop.asOwner('control', 'openShift', { openingFloat: 5000 })
  // The job runs after each part of the day because one run sends ten notices at most and prefers
  // the newest. A single run at the end would face twenty and break the order.
  for (const work of [buyAndCook, sellAndSpend, countAndClose]) {
    await work(shop, kitchen)
    await shop.runJob('notices')
  }

  // Comparing the whole list shows that no event is lost, mailed twice or out of order, and that
  // the setup left no mail of its own behind.
  assert.deepEqual(
    server.mails.map(({ subject }) => subject),
    told.map(([subject]) => `Kigali Corner Shop • ${subject}`),
  )
  for (const [index, [, ...texts]] of told.entries()) {
    // Cuts everything up to the heading and turns each run of tags into one bar, so neighbouring
    // cells read as `Paid now|6,000 RWF`.
    const shown = server.mails[index]?.html?.replace(/.*<\/h1>/s, '').replace(/\s*(<[^>]*>\s*)+/g, '|') ?? ''
    // The added bar makes a text end where its cell ends: `Variance|1` does not match a variance
    // of 10. The start is open, so `after payment|7,000 RWF` may begin inside a label.
    for (const text of texts) assert.ok(shown.includes(`${text}|`), `"${text}" is not in ${shown}`)
  }
})
