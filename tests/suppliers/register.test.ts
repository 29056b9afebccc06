/*
 * Checks the register of suppliers: who may change and read it, how a search reads names and
 * numbers, and when a supplier can still be deleted. The tests add suppliers through the register
 * and give them a history through other calls, such as a delivery, a product or a tender quote.
 * They then look at what the register lists and refuses.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { openBuyingShop, rowsOf } from '../support/purchases.ts'
import { openTradingShop } from '../support/tenders.ts'

test('the owner keeps suppliers, and the inventory manager reads those in use', async () => {
  const shop = await openBuyingShop()
  const manager = await shop.staff('housekeeper')
  const suppliers = (method: string, input?: unknown) => shop.asOwner('suppliers', method, input)
  const { id } = await suppliers('create', { name: ' akagera Mills ', phone: '0788 111', preferredCurrency: 'usd' })
  // The name is trimmed and the currency put in capitals. Small a before capital L shows that the
  // order ignores case. The manager gets these three fields and no phone or tax number.
  assert.deepEqual(await shop.call('suppliers', 'allActive', manager), [
    { id, name: 'akagera Mills', preferredCurrency: 'USD' },
    { id: shop.supplierId, name: 'Lake Farms', preferredCurrency: null },
  ])

  // Names are compared without regard to case, on an update as on a create. Supplier 99 with an
  // empty name is reported as not found, so the id is checked before the name.
  const refused: [method: string, input: object, message: string][] = [
    ['create', { name: 'LAKE farms' }, 'That supplier already exists'],
    ['create', { name: 'Euro Foods', preferredCurrency: 'EUR' }, 'Currency EUR is not enabled'],
    ['create', { name: 'Long', phone: '7'.repeat(61) }, 'Text is too long'],
    ['update', { id, name: 'lake farms' }, 'That supplier already exists'],
    ['update', { id: 99, name: '' }, 'Supplier not found'],
    ['setActive', { id: 99, isActive: true }, 'Supplier not found'],
    ['deleteUnused', { id: 99 }, 'Supplier not found'],
  ]
  for (const [method, input, message] of refused) await refuses(suppliers(method, input), message, method)
  await refuses(shop.call('suppliers', 'list', manager), 'Access denied')

  // An update replaces the whole record: the phone and currency left out here are null further
  // down, not kept.
  await suppliers('update', { id, name: 'Akagera Mills', tin: '100200300' })
  await suppliers('setActive', { id, isActive: false })
  const found = async (filter: object) =>
    (await suppliers('list', filter)).rows.map(({ name }: { name: string }) => name)
  // Those in use come first, so Lake Farms stands before a name that is earlier in the alphabet.
  assert.deepEqual(await found({}), ['Lake Farms', 'Akagera Mills'])
  assert.deepEqual(await found({ status: 'active' }), ['Lake Farms'])
  // The search finds a piece from the middle of the tax number 100200300.
  const { rows, total } = await suppliers('list', { search: '0020', status: 'inactive' })
  assert.deepEqual([total, rows[0].phone, rows[0].preferredCurrency], [1, null, null])
  // The first entry is for the supplier that the shop was opened with. The refused calls left
  // none.
  assert.deepEqual(rowsOf(shop, "SELECT action FROM audit_logs WHERE entity_type = 'supplier'").flat(), [
    'SUPPLIER_CREATED',
    'SUPPLIER_CREATED',
    'SUPPLIER_UPDATED',
    'SUPPLIER_DISABLED',
  ])
})

test('a supplier is found by a phone or tax number, however it is written, and not by the figure behind a word', async () => {
  const shop = await openBuyingShop()
  const contact = { name: 'Akagera Mills', phone: '0788 123-456', tin: '102 345 678' }
  await shop.asOwner('suppliers', 'create', contact)
  // Spaces, dots and dashes are ignored on both sides, a part is enough, and 250 stands for the
  // leading 0.
  const found = ['0788123456', '250788123456', '788.123', '102345678', '2-3456', 'tel 0788 123456', '+250 788 123-456']
  // The 88 of Shop 88 occurs in 0788 but must not count. A lone plus has no digits, and must find
  // nothing rather than everybody.
  for (const [searches, total] of [
    [found, 1],
    [['Shop 88', '0788123457', '+'], 0],
  ] as const)
    for (const search of searches)
      assert.equal((await shop.asOwner('suppliers', 'list', { search })).total, total, search)
})

test('a supplier with history stays, and shows what it brought', async () => {
  const shop = await openBuyingShop()
  const { supplierId, oil, box, sugar } = shop
  const items = [
    { productId: oil, unitId: box, quantity: 3, unitCost: '10800' },
    { productId: sugar, quantity: 2.5, unitCost: '1240' },
  ]
  await shop.asOwner('control', 'createReceipt', { supplierId, items })
  const receipts: Record<string, unknown>[] = await shop.asOwner('suppliers', 'receipts', supplierId)
  // The last line comes first, and quantities stay as delivered: 3 boxes at 10800, not 18 pieces.
  assert.deepEqual(
    receipts.map(({ productName, quantity, unit, purchaseUnitCost }) => [
      productName,
      quantity,
      unit,
      purchaseUnitCost,
    ]),
    [
      ['Sugar', 2.5, 'kg', 1240],
      ['Oil', 3, 'box', 10800],
    ],
  )
  // One delivery counts as 2 here, because it had two lines.
  assert.equal((await shop.asOwner('suppliers', 'list')).rows[0].receiptCount, 2)

  const preferred = await shop.asOwner('suppliers', 'create', { name: 'Preferred' })
  // Being a product's preferred supplier is history enough, even without a delivery.
  await shop.asOwner('products', 'create', { name: 'Salt', preferredSupplierId: preferred.id })
  for (const id of [supplierId, preferred.id])
    await refuses(shop.asOwner('suppliers', 'deleteUnused', { id }), /already has business history/)
  // A preferred currency of its own doesn't tie a supplier down. After this one is gone, the two
  // that were refused remain.
  const unused = await shop.asOwner('suppliers', 'create', { name: 'Unused', preferredCurrency: 'USD' })
  await shop.asOwner('suppliers', 'deleteUnused', unused)
  assert.equal((await shop.asOwner('suppliers', 'list')).total, 2)
})

test('a supplier that has only quoted for a tender has history too', async () => {
  const shop = await openTradingShop()
  const { supplierId } = shop
  const { lines } = await shop.draft([{ quantity: 100 }])
  // The quote is made while the tender is still a draft, and nothing has been bought from the
  // supplier in this test. The quote alone must block the deletion.
  await shop.change('supplierQuote', { lineId: lines[0]?.id, supplierId, unitCostMinor: 4200 })
  await refuses(shop.asOwner('suppliers', 'deleteUnused', { id: supplierId }), /already has business history/)
})
