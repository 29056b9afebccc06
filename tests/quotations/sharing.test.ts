/*
 * Follows quotations between desktops that share one cloud, and through a restore from backup.
 * Changes made on one side become visible on the other when settle has run, so each check comes
 * after it. The first test compares a second desktop with the first at two stages; the second goes
 * back to a state before the sale and expects the cloud to tell of it.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { after, test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { connect, joinCloud, settle } from '../support/cloud/desktops.ts'
import { sharedDomains } from '../support/cloud/sharing.ts'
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
  // Settles both desktops and then compares. The other one has the same payload but no local id
  // and no right to edit, and an empty remainder shows that the quotation came once.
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
  // The query pairs each sale with each product, so a single row also proves that there is one of
  // both. The total is the quotation's, and 90 pieces remain after ten were sold.
  assert.deepEqual(other.sql('SELECT total, stock_quantity FROM sales, products').map(Object.values), [[59_000, 90]])
  assert.equal((await asOwner('list')).length, 1)
})

test('a restored quotation is not sold or ordered again, whether its copy or its sale tells', async (t) => {
  // The conversion can be learned from the quotation's own copy or from the sale. Each round
  // shares one of the two domains, so neither can lean on the other.
  for (const telling of ['trading', 'sales']) {
    const { shop, customerId, accepted } = await openQuotingFirm()
    const { cloud, desktop } = await connect(shop)
    t.after(() => Promise.all([desktop.stop(), cloud.stop()]))
    const { id: quoteId, revision, payload } = await accepted()
    await settle(desktop)
    // The backup is made while the quotation is accepted and unsold. Restoring it later brings
    // that state back, and the settling after it has to correct it.
    const { path } = await desktop.asOwner('backup', 'create')
    cloud.sharing.domains = sharedDomains('inventory', 'customers', telling)
    const convert = () => desktop.asOwner('sales', 'complete', { quoteId })
    await convert()
    await settle(desktop)
    await desktop.asOwner('backup', 'restoreFile', { name: basename(path), password })
    await settle(desktop)

    await refuses(convert(), 'This quotation was already converted', telling)
    // The order names the right revision and a real line, so its refusal is due to the conversion
    // alone.
    const order = {
      ...{ requestId: randomUUID(), customerId, customerReference: 'PO-1', orderDate: '2026-12-01' },
      ...{ originKind: 'quotation', originId: quoteId, expectedOriginRevision: revision },
      lines: [{ sourceLineId: payload.lines[0].line_id, quantity: 10 }],
    }
    await refuses(desktop.asOwner('customerOrders', 'create', order), 'An accepted unconverted Devis is required')
    assert.deepEqual((await desktop.asOwner('customerOrders', 'sources')).quotations, [])
  }
})
