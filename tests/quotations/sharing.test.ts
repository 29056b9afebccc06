import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { connect, joinCloud, settle } from '../support/cloud/desktops.ts'
import { openQuotingFirm } from '../support/quotations.ts'

test('another desktop follows a quotation from its draft to its sale', async () => {
  const { shop, draft, move, asOwner } = await openQuotingFirm()
  const { id: quotationId, entityId } = await draft({ customerCurrency: 'USD', exchangeRate: '1300' })
  const { cloud, desktop } = await connect(shop)
  after(desktop.stop)
  await settle(desktop)
  const other = await joinCloud(cloud, {
    setup: { businessCategory: 'Trading & Distribution', businessSubcategory: 'Supplies and tenders' },
  })
  after(other.stop)
  const agree = async (status: string) => {
    const reports = await settle(desktop, other)
    assert.deepEqual(
      reports.map((report) => report.status),
      ['up_to_date', 'up_to_date'],
    )
    const { payload } = await asOwner('get', { quotationId })
    const [seen, ...twins] = await other.asOwner('quotations', 'list')
    assert.partialDeepStrictEqual(seen, { id: null, entityId, status, editable: false, payload })
    assert.deepEqual(twins, [])
  }
  await agree('draft')

  await move(quotationId, 'presented')
  await move(quotationId, 'accepted')
  await shop.asOwner('sales', 'complete', { quoteId: quotationId })
  await agree('converted')
  assert.deepEqual(other.sql('SELECT total, stock_quantity FROM sales, products').map(Object.values), [[59_000, 90]])
  assert.equal((await asOwner('list')).length, 1)
})
