/*
 * Checks how the owner finds and reads past sales, with a clock moved over local midnight. Eleven
 * single loaves are sold before midnight and three morning sales after it, so ids 1 to 11 and 12
 * to 14 belong to different local days. Dates, words and pages are tried on these. The credit
 * sale, id 14, then gets a later payment and two returns, which the list, the detail and the
 * receipt copy must reflect.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { paymentsAtSale } from '../../src/ui/selling/checkout/receipt.ts'
import { refuses } from '../support/business.ts'
import { openCounter } from '../support/counter.ts'

// Kigali is two hours ahead of UTC, so 21:30Z is 23:30 on one local day and 22:30Z is 00:30 on the
// next.
process.env.TZ = 'Africa/Kigali'

test('the owner finds past sales by their local day, by words and by page', async (t) => {
  const { shop, grace, sell, bread, morningSales } = await openCounter(new Date('2026-03-09T21:30:00Z'))
  t.after(shop.stop)
  for (let sale = 0; sale < 11; sale++) await sell(bread, 1)
  shop.at(new Date('2026-03-09T22:30:00Z'))
  const { onCredit } = await morningSales()
  shop.sql("UPDATE sales SET credit_customer_phone = '+250 788 123 456' WHERE id = 14")
  const both = { from: '2026-03-09', to: '2026-03-10' }
  // With no dates the list covers the current local day. A page size of 5 acts as 10: page two of
  // 11 sales holds just id 1.
  const cases: [query: object, total: number, ids: number[]][] = [
    [{}, 3, [14, 13, 12]],
    [{ from: '2026-03-09', to: '2026-03-09', page: 2, pageSize: 5 }, 11, [1]],
    [{ ...both, search: ' CREDIT ' }, 1, [14]],
    [{ ...both, search: 'jean' }, 1, [14]],
    [{ ...both, search: '0788123456' }, 1, [14]],
    // Read on another thread, as every period of more than a week.
    [{ ...both, from: '2026-01-01', search: '788123' }, 1, [14]],
    [{ ...both, search: '0309-000003' }, 1, [3]],
    [{ ...both, search: 'grac', page: 2, pageSize: 10 }, 14, [4, 3, 2, 1]],
    [{ ...both, search: "' OR 1 = 1 --" }, 0, []],
  ]
  for (const [query, total, ids] of cases) {
    const page = await shop.asOwner('sales', 'list', query)
    assert.deepEqual([page.total, page.rows.map(({ id }: { id: number }) => id)], [total, ids], JSON.stringify(query))
  }
  // The end defaults to the current day, which is before this start.
  await refuses(shop.asOwner('sales', 'list', { from: '2026-03-11' }), 'Start date cannot be after end date')
  await refuses(shop.asOwner('sales', 'get', 99), 'Sale not found')
  for (const method of ['list', 'get']) await refuses(shop.call('sales', method, grace, 1), 'Access denied')

  await shop.asOwner('credit', 'recordPayment', { saleId: onCredit.saleId, amount: 3000, paymentMethod: 'cash' })
  // Of 9,000, 2,500 was paid at the sale and 3,000 now, so 3,500 is due, while customerMoney keeps
  // the 6,500 due at the sale.
  const head = { paymentMethod: 'credit', salesperson: 'grace', total: 9000, outstanding: 3500 }
  const { rows } = await shop.asOwner('sales', 'list')
  assert.partialDeepStrictEqual(rows[0], { ...head, itemsSold: 10, lineCount: 1 })
  const sale = await shop.asOwner('sales', 'get', onCredit.saleId)
  assert.partialDeepStrictEqual(sale, {
    ...head,
    initialPayment: 5500,
    receiptBusinessHeader: { shopName: 'Kigali Corner Shop' },
    customerMoney: { outstanding: { baseAmountMinor: 6500 } },
    items: [{ productName: 'Bread', unitCost: 600, customerMoney: { gross: { originalAmountMinor: 9000 } } }],
  })
  // The copy adds up as the first receipt did: 2,500 paid, 6,500 due.
  assert.deepEqual(
    paymentsAtSale(sale).map(({ amount }) => amount),
    [2500],
  )

  for (const quantity of [1, 2]) await shop.asOwner('control', 'returnSale', onCredit.back(quantity))
  // Returns of 1 and 2 loaves at 900 each add up to 2,700.
  const [returned, untouched] = (await shop.asOwner('sales', 'list')).rows
  assert.deepEqual([returned.returned, untouched.returned], [2700, 0])
})
