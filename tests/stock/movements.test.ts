/*
 * Checks how stock movements change quantity and cost, what the ledger records about them, and who
 * may see purchase costs. One shop serves the whole file: before() opens it and after() stops it.
 * The tests run in order and build on each other, since the ledger test counts the rows that the
 * earlier ones have written. Adjustments are made with the housekeeper's token, while products are
 * created by the owner.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openShop, refuses, type TestShop } from '../support/business.ts'

let shop: TestShop
let keeper: string
before(async () => {
  shop = await openShop()
  keeper = await shop.staff('housekeeper')
})
after(() => shop.stop())

const adjust = (input: Record<string, unknown>) => shop.call('inventory', 'adjust', keeper, input)
const product = async (input: Record<string, unknown>): Promise<number> =>
  (await shop.asOwner('products', 'create', input)).id
const stock = (id: number) =>
  shop.sql('SELECT stock_quantity AS stock, cost_price AS cost FROM products WHERE id = ?', id)[0]

test('each kind of movement changes the stock its own way', async () => {
  const productId = await product({ name: 'Soda', costPrice: 100, openingStock: 24 })
  // The numbers run on from one case to the next, starting at 24, so the order matters. A
  // CORRECTION by quantity takes away unless direction is 1. With countedStock the stock is set
  // outright: 30 becomes 7, a movement of -23, and the unknown unit is ignored.
  const cases: [Record<string, unknown>, number][] = [
    [{ type: 'RECEIVE', quantity: 6 }, 30],
    [{ type: 'CUSTOMER_RETURN', quantity: '2' }, 32],
    [{ type: 'DAMAGE', quantity: 1 }, 31],
    [{ type: 'EXPIRED', quantity: 1 }, 30],
    [{ type: 'LOST', quantity: 1 }, 29],
    [{ type: 'INTERNAL_USE', quantity: 1 }, 28],
    [{ type: 'RETURN_SUPPLIER', quantity: 1 }, 27],
    [{ type: 'CORRECTION', quantity: 2 }, 25],
    [{ type: 'CORRECTION', quantity: 3, direction: 1 }, 28],
    [{ type: 'RECEIVE', quantity: 2, purchaseUnitCost: '0' }, 30],
    [{ type: 'CORRECTION', countedStock: '7', unitId: 999 }, 7],
    [{ type: 'CORRECTION', countedStock: 0 }, 0],
    [{ type: 'CORRECTION', countedStock: 5 }, 5],
  ]
  for (const [input, expected] of cases) {
    await adjust({ productId, ...input })
    assert.equal(stock(productId).stock, expected, JSON.stringify(input))
  }
  // The cases add up to 5 - 24 = -19, so the sum is 5 only if the opening stock is in the ledger
  // as well.
  const [{ total }] = shop.sql(
    'SELECT SUM(quantity_delta) AS total FROM inventory_movements WHERE product_id = ?',
    productId,
  )
  assert.equal(total, 5, 'the ledger adds up to the stock')
  assert.equal(stock(productId).cost, 100, 'what came free too')
  assert.equal(
    shop.sql("SELECT reason FROM inventory_movements WHERE movement_type = 'INTERNAL_USE'")[0].reason,
    'INTERNAL USE',
  )

  // These rely on the stock of 5 left by the cases above: losing 6 is more than there is, and a
  // count of 5 changes nothing.
  const refusals: [Record<string, unknown>, string][] = [
    [{ type: 'SALE', quantity: 1 }, 'Invalid inventory adjustment'],
    [{ type: 'LOST', quantity: 1, reason: 'x'.repeat(121) }, 'Reason must be 120 characters or fewer'],
    [{ type: 'LOST', quantity: 1, reference: 'x'.repeat(101) }, 'Text is too long'],
    [{ type: 'RECEIVE', quantity: 1, purchaseUnitCost: -1 }, 'Purchase cost must be zero or greater'],
    [{ type: 'RECEIVE', quantity: 1, supplierId: 9 }, 'Supplier is unavailable'],
    [{ type: 'LOST', quantity: 1, productId: 999 }, 'Product not found'],
    [{ type: 'LOST', quantity: 1, unitId: 999 }, 'Selected product unit is unavailable'],
    [{ type: 'LOST', quantity: 0 }, 'Quantity must be greater than zero'],
    [{ type: 'LOST', quantity: 1.5 }, 'Quantity must be a whole number for pcs'],
    [{ type: 'LOST', quantity: 6 }, 'Insufficient stock. Available: 5 pcs'],
    [{ type: 'CORRECTION', countedStock: 5 }, 'Counted stock is already equal to system stock'],
    [{ type: 'CORRECTION', countedStock: 2.5 }, 'Counted stock must be a whole number for pcs'],
  ]
  for (const [input, message] of refusals)
    await refuses(adjust({ productId, ...input }), message, JSON.stringify(input))
  assert.equal(stock(productId).stock, 5)
})

test('a delivery by the box sets the cost of a piece and remembers who brought it', async () => {
  const productId = await product({ name: 'Soap', costPrice: 100, openingStock: 12 })
  const [, box] = await shop.asOwner('products', 'saveUnitConversion', {
    productId,
    displayUnit: 'box',
    factorToBase: 12,
  })
  const { unitId } = box
  const [{ id: supplierId }] = shop.sql("INSERT INTO suppliers (name) VALUES ('Lake Farms') RETURNING id")
  await adjust({
    productId,
    unitId,
    type: 'RECEIVE',
    quantity: 1,
    purchaseUnitCost: '1500',
    supplierId,
    supplierReference: 'F-1',
    note: '1 of 12 torn',
  })
  // One box of 12 for 1500 gives 1500 / 12 = 125 a piece. The new cost replaces the old 100; an
  // average over 24 pieces would be 112.5.
  assert.deepEqual(stock(productId), { stock: 24, cost: 125 })
  const [listed] = await shop.asOwner('products', 'list', { productIds: [productId] })
  assert.equal(listed.preferredSupplier, 'Lake Farms')
  // A supplier is ignored for damage, so the unknown id 999 neither fails nor is stored. Two boxes
  // take away the remaining 24 pieces.
  const { id } = await adjust({ productId, unitId, type: 'DAMAGE', quantity: 2, supplierId: 999, note: ' fell ' })
  // unit_cost is for one piece and purchase_unit_cost for the box: no price was given here, and
  // 125 × 12 = 1500.
  assert.deepEqual(
    shop.sql('SELECT * FROM inventory_movements WHERE id = ?', id).map(({ created_at: _, ...row }) => row),
    [
      {
        id,
        product_id: productId,
        movement_type: 'DAMAGE',
        quantity_delta: -24,
        unit_cost: 125,
        reason: 'DAMAGE',
        reference: null,
        note: 'fell',
        user_id: 2,
        sale_id: null,
        supplier_id: null,
        supplier_name_snapshot: null,
        supplier_reference: null,
        purchase_unit_cost: 1500,
        display_unit_snapshot: 'box',
        base_unit_snapshot: 'pcs',
        conversion_factor_snapshot: 12,
        display_quantity: -2,
        base_quantity: -24,
        moved_for: null,
        awaited_sale: null,
        moved_before: null,
      },
    ],
  )
  const [receipt] = await shop.asOwner('products', 'receipts', productId)
  // Id and time are dropped, because they depend on the run and not on the delivery.
  const { id: _, createdAt: __, ...facts } = receipt
  const seen = {
    quantity: 1,
    unit: 'box',
    supplierName: 'Lake Farms',
    supplierReference: 'F-1',
    note: '1 of 12 torn',
    receivedBy: 'housekeeper',
  }
  assert.deepEqual(facts, { ...seen, purchaseUnitCost: 1500 })
  assert.equal('purchaseUnitCost' in (await shop.call('products', 'receipts', keeper, productId))[0], false)
})

test('the ledger is read in pages and searched by product, kind, reason, reference and person', async () => {
  // Written straight into the table with type SALE. The list shows it as PREPARATION, which goes
  // with its PREP- reference.
  shop.sql(
    "INSERT INTO inventory_movements (product_id, movement_type, quantity_delta, reason, reference, user_id) VALUES (1, 'SALE', -1, 'Batch', 'PREP-20260101-000001', 1)",
  )
  const list = (input: unknown, token = shop.owner) => shop.call('inventory', 'movements', token, input)
  // A page size of 5 is raised to 10, 500 is cut to 100, and 25 applies when none is given.
  const first = await list({ pageSize: 5 })
  const [{ total }] = shop.sql('SELECT COUNT(*) AS total FROM inventory_movements')
  assert.deepEqual([first.total, first.page, first.pageSize, first.rows.length], [total, 1, 10, 10])
  assert.deepEqual([first.rows[0].movementType, first.rows[0].quantityDelta], ['PREPARATION', -1])
  // Rows come newest first. The next page must go on exactly one id lower, which holds because the
  // ledger has no gaps in its ids.
  assert.equal((await list({ pageSize: 5, page: 2 })).rows[0].id, first.rows[9].id - 1)
  assert.deepEqual([(await list({ pageSize: 500 })).pageSize, (await list({})).pageSize], [100, 25])

  // 'soap' finds its opening stock, delivery and damage. 'sale' still finds the row that is shown
  // as PREPARATION, and the owner's name finds two opening stocks and that same row.
  const found = async (search: string) => (await list({ search })).total
  assert.deepEqual(
    await Promise.all(['soap', 'sale', 'prep-2026', 'aline', 'opening stock', '%', 'nowhere'].map(found)),
    [3, 1, 1, 3, 2, total, 0],
  )
  assert.ok((await list({}, keeper)).rows.every((row: object) => !('purchaseUnitCost' in row)))
})

test('a cost that no row could give back is refused, and the lists still answer', async () => {
  const productId = await product({ name: 'Rice', unit: 'kg', costPrice: 900, sellingPrice: 1200, openingStock: 5 })
  const gram = { productId, displayUnit: 'g', factorToBase: 0.001 }
  const { unitId } = (await shop.asOwner('products', 'saveUnitConversion', gram)).at(-1)
  const receipt = { productId, type: 'RECEIVE', quantity: 500, unitId, reason: '  ' }
  // The price is for a gram, so a kilogram would cost 9780201379624 / 0.001, about 9.78e15. That
  // is above Number.MAX_SAFE_INTEGER, about 9.007e15, and node:sqlite throws by default when it
  // reads such an integer. Stored once, it would break the lists read below.
  await refuses(adjust({ ...receipt, purchaseUnitCost: 9780201379624 }), 'Amount is too large')
  assert.deepEqual(stock(productId), { stock: 5, cost: 900 })
  for (const [group, method] of [
    ['catalog', 'listSellable'],
    ['products', 'list'],
  ] as const)
    assert.ok((await shop.asOwner(group, method)).some(({ id }: { id: number }) => id === productId))

  // The same receipt passes at a price of 1. Its reason is only spaces, so the movement type takes
  // its place.
  const { id } = await adjust({ ...receipt, purchaseUnitCost: 1 })
  assert.deepEqual(shop.sql('SELECT reason FROM inventory_movements WHERE id = ?', id), [{ reason: 'RECEIVE' }])
})
