/*
 * Runs the tender services as owner, salesperson and housekeeper, and checks who may do, see and
 * switch on what. Every test opens a shop of its own and prepares it as the owner, then repeats
 * calls with staff tokens and compares the refusals word for word. The policy is shared state
 * within a test: it is saved again between steps, and what is granted or withdrawn there decides
 * the outcome of the calls that follow. The order of the steps therefore matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultTenderPolicyV24 } from '../../src/shared/tenders/access.ts'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { openTradingShop } from '../support/tenders.ts'

const lacks = (right: string) => `Owner Tender permission required: ${right}`
const standard = defaultTenderPolicyV24()

/**
 * Reads the policy first, so that expectedRevision fits whatever was saved before. The changes are
 * spread last and can therefore replace any field, expectedRevision included, which the test of a
 * stale save uses.
 */
async function savePolicy(shop: TestShop, changes: object) {
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  return shop.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, ...changes })
}

test('staff get no cost, margin or supplier price, in any answer', async () => {
  const shop = await openTradingShop()
  const won = await shop.won([{ quantity: 100 }])
  // The odd amounts 4321, 7777 and 9999 occur nowhere else, so that finding one in an answer shows
  // which input has leaked.
  const quote = { lineId: won.lines[0]?.id, supplierName: 'Hill Mills', unitCostMinor: 4321, logisticsBase: 7777 }
  await shop.change('supplierQuote', { ...quote, isSelected: true })
  await shop.receive(won.requirements[0]?.id, 40)
  const { id: tenderId } = await shop.dispatchAll(won)
  await shop.change('cost', { tenderId, amountBase: 9999, costType: 'Fees' })
  await shop.change('invoice', { tenderId })
  const seller = await shop.staff('salesperson')
  const keeper = await shop.staff('housekeeper')
  const collected = await shop.call('tenders', 'collection', seller, { invoiceId: 1, amountMinor: 500 })
  // Shows first that the answer really contains quotes, receipts and invoices; without this the
  // search below could pass on an empty answer. The 648,500 is what is left of 649,000 after the
  // 500 just collected.
  assert.partialDeepStrictEqual(collected, {
    supplierQuotes: [{ supplier_name: 'Hill Mills' }],
    purchaseReceipts: [{ quantity_received: 40 }],
    invoices: [{ outstanding_base: 648_500 }],
    collections: [{ original_amount_minor: 500 }],
  })
  const answers = ['get', 'list', 'dashboard'].map((method) => shop.call('tenders', method, keeper, { tenderId }))
  // The words catch telling field names, the numbers catch costs under a harmless name. Products
  // are listed too: 40 received at 4321 make 172,840, and the 60 others at the shelf's 4000 make
  // 240,000. The colon and the word boundary keep a number from matching inside a longer one.
  assert.doesNotMatch(
    JSON.stringify([collected, ...(await Promise.all(answers))]),
    /cost|margin|profit|financials|:(4000|4200|4321|7777|9999|168000|172840|240000|420000)\b/i,
  )
})

test('each role does what the policy grants, and no more', async () => {
  const shop = await openTradingShop()
  const seller = await shop.staff('salesperson')
  const keeper = await shop.staff('housekeeper')
  const { id: tenderId, lines } = await shop.draft([{ quantity: 10, expectedOtherCostBase: 500 }])
  const { documents } = await shop.change('document', { tenderId, label: 'PO', documentType: 'Customer_PO' })
  const line = { tenderId, lineId: lines[0]?.id, productId: shop.paper, quantity: 10, quotedUnitPriceMinor: 5500 }
  // The standard rights are spread in, so that only these two are withdrawn and a refusal can be
  // traced to them.
  await savePolicy(shop, { salesperson: { ...standard.salesperson, price: false, captureCustomerPo: false } })
  // Each row misses one right. The line rows differ from the stored line in a single point, such
  // as 5499 for 5500, and the new line needs the price right even at a price of zero with a
  // reason.
  for (const [token, method, input, message] of [
    [keeper, 'customers', {}, lacks('draft')],
    [keeper, 'document', { tenderId, label: 'Licence' }, lacks('draft')],
    [keeper, 'invoice', { tenderId }, lacks('financial')],
    [seller, 'dispatch', { tenderId }, lacks('source')],
    [seller, 'cost', { tenderId }, lacks('cost')],
    [seller, 'correctInvoice', {}, 'Access denied'],
    [seller, 'setStatus', { tenderId, status: 'cancelled' }, lacks('editContract')],
    [seller, 'setStatus', { tenderId, status: 'submitted', awardDate: '2026-01-01' }, lacks('editContract')],
    [seller, 'document', { tenderId, id: documents[0]?.id, label: 'PO' }, lacks('captureCustomerPo')],
    [seller, 'saveLine', { ...line, quotedUnitPriceMinor: 5499 }, lacks('price')],
    [seller, 'saveLine', { ...line, lineId: null, quotedUnitPriceMinor: 0, zeroPriceReason: 'Gift' }, lacks('price')],
    [seller, 'saveLine', { ...line, quantity: 11 }, /^Owner approval is required to change fulfilment or quantity/],
  ] as const)
    await refuses(shop.call('tenders', method, token, input), message, method)

  // Costs that staff send are not taken, and those that are stored stay.
  await shop.call('tenders', 'saveLine', seller, { ...line, description: 'A4 paper', expectedOtherCostBase: 1 })
  // Ten sheets of stock at 4000 plus the stored 500 make 40,500. Had the 1 sent by the salesperson
  // been taken, it would be 40,001.
  assert.partialDeepStrictEqual((await shop.change('get', { tenderId })).lines, [
    { description: 'A4 paper', expectedCostBase: 40_500 },
  ])

  // The shelf's own cost follows a corrected quantity. What a chosen supplier asks is for the old one.
  const mistyped = await shop.draft([{ quantity: 100 }])
  const corrected = { ...line, tenderId: mistyped.id, lineId: mistyped.lines[0]?.id }
  // Going from 100 to 10 is accepted here, while the first tender's line, which carries 500 of
  // other cost, refuses a change from 10 to 11.
  await shop.call('tenders', 'saveLine', seller, corrected)
  const offer = {
    lineId: corrected.lineId,
    supplierName: 'Hill Mills',
    quantity: 1,
    unitCostMinor: 4200,
    isSelected: true,
  }
  // The quote covers one unit at 4200 and the stock cost stays at 10 × 4000. From here on the
  // quantity is locked for the salesperson, as the next call shows.
  assert.partialDeepStrictEqual((await shop.change('supplierQuote', offer)).lines, [
    { quantity: 10, expectedStockCostBase: 40_000, expectedPurchaseCostBase: 4200 },
  ])
  await refuses(shop.call('tenders', 'saveLine', seller, { ...corrected, quantity: 11 }), /^Owner approval is required/)

  // Starting from the standard rights again also gives back price and captureCustomerPo, which
  // were withdrawn above.
  await savePolicy(shop, { salesperson: { ...standard.salesperson, editContract: true } })
  await shop.change('document', { tenderId, id: documents[0]?.id, label: 'PO', isComplete: true })
  await shop.call('tenders', 'setStatus', seller, { tenderId, status: 'submitted' })
  // The right to edit the contract is enough to submit but not to win, which asks for the source
  // right as well.
  await refuses(shop.call('tenders', 'setStatus', seller, { tenderId, status: 'won' }), lacks('source'))
  await shop.change('setStatus', { tenderId, status: 'won' })
  await refuses(
    shop.call('tenders', 'saveLine', seller, line),
    'A reason is required for an awarded contract amendment',
  )

  await savePolicy(shop, { inventoryManager: { ...standard.inventoryManager, source: false } })
  const items = [{ productId: shop.paper, quantity: 1, unitCost: '1', tenderRequirementId: 1 }]
  // The ordinary purchasing service asks for the tender right too, because the item names a tender
  // requirement.
  await refuses(shop.call('control', 'createReceipt', keeper, { items }), lacks('source'))
})

test('the owner switches tenders on and off, and a joined device only inherits', async () => {
  const shop = await openShop()
  const create = () => shop.asOwner('tenders', 'create', { title: 'Desks', procuringEntity: 'School' })
  await refuses(shop.asOwner('tenders', 'list'), 'Tenders are not enabled for this business profile')
  // The finance summary must keep working where tenders are off; it answers null instead of
  // refusing.
  assert.equal((await shop.asOwner('finance', 'summary')).tenderPayments, null)
  assert.partialDeepStrictEqual(await savePolicy(shop, { enabled: true }), {
    policy: { revision: 1 },
    settings: { tendersCreateEnabled: true },
    authority: { scope: 'standalone' },
  })
  await create()
  await savePolicy(shop, { enabled: false })
  await refuses(shop.asOwner('tenders', 'list'), 'Tender module is disabled by Owner Settings')
  // Null hands the decision back to the business profile, which has tenders off. The tender made
  // meanwhile stays readable, but no new one can be added.
  await savePolicy(shop, { enabled: null })
  assert.equal((await shop.asOwner('tenders', 'list')).length, 1)
  await refuses(create(), 'New tenders are not enabled for this business profile')

  // Three saves have brought the policy to revision 3, so 2 is stale. An undefined value
  // overwrites the one just read and is refused, since only null means inherit, and 1 does not
  // pass for true.
  for (const [changes, message] of [
    [{ expectedRevision: 2 }, 'Tender permissions changed; reload before saving'],
    [{ enabled: undefined }, 'Tender module enabled must be a boolean or null'],
    [{ salesperson: { ...standard.salesperson, price: 1 } }, 'Tender permission price must be a boolean'],
  ] as const)
    await refuses(savePolicy(shop, changes), message)
  // A row in this table makes the shop count as a joined device. The table is dropped first
  // because creating it would fail if it existed; after that even a save without changes is
  // refused.
  shop.sql('DROP TABLE IF EXISTS staff_join_progress_v24')
  shop.sql('CREATE TABLE staff_join_progress_v24 AS SELECT 1 AS id')
  await refuses(savePolicy(shop, {}), /This joined device inherits the approved configuration\.$/)
})
