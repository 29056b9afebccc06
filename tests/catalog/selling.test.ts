/*
 * Checks prices, extra units and the till's list against one shop that is opened before the tests
 * and stopped after them. The tests act through `shop.asOwner` or `shop.call` and look at or alter
 * the rows behind them with `shop.sql`. They share the shop's data and so depend on their order:
 * the last test expects the Soda of the first and the Beer of the second in its list. A new item
 * or a changed setting in an early test therefore shows up in the later ones.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openShop, refuses, type TestShop } from '../support/business.ts'

let shop: TestShop
before(async () => {
  shop = await openShop()
})
after(() => shop.stop())

const create = async (input: Record<string, unknown>): Promise<number> =>
  (await shop.asOwner('products', 'create', input)).id

test('a price changes with its reason, and the range of salespeople beside it', async () => {
  const productId = await create({ name: 'Soda', sellingPrice: 500 })
  const flour = await create({ name: 'Flour', itemType: 'stock' })
  // By itself this call changes nothing, as 500 is already the price and no range is set. A case
  // overrides only what it is about, and the last refusal below relies on the rest being
  // unchanged.
  const change = (input: Record<string, unknown>) =>
    shop.asOwner('pricing', 'update', { productId, newPrice: 500, reason: 'Season', ...input })
  // Rows with two mistakes fix the order of the checks: the price comes before the reason, and the
  // kind of item before its range. An empty minimum counts as no minimum, which is what is stored
  // already, so that row is refused as no change.
  const refusals: [Record<string, unknown>, string][] = [
    [{ newPrice: -5, reason: '' }, 'New price must be zero or greater'],
    [{ newPrice: undefined }, 'New price must be zero or greater'],
    [{ reason: ' ' }, 'Price change reason is required'],
    [{ productId: flour, minSellPrice: -1 }, 'Only sellable items can have a selling price'],
    [{ minSellPrice: 'low' }, 'Minimum selling price must be zero or greater'],
    [{ maxSellPrice: -1 }, 'Maximum selling price must be zero or greater'],
    [{ minSellPrice: 500, maxSellPrice: 400 }, 'Minimum selling price cannot be above maximum selling price'],
    [{ minSellPrice: '' }, 'No pricing changes were made'],
  ]
  for (const [input, message] of refusals) await refuses(change(input), message, JSON.stringify(input))

  // The fraction is cut off, not rounded: '650.9' becomes 650. The minimum of 700 is above the new
  // price and is still accepted, so the range does not bind the price that is set beside it.
  assert.deepEqual(await change({ newPrice: '650.9', minSellPrice: 700 }), {
    productId,
    oldPrice: 500,
    newPrice: 650,
    minSellPrice: 700,
    maxSellPrice: null,
  })
  const readBack = [
    (await shop.asOwner('products', 'list')).find(({ id }: { id: number }) => id === productId),
    (await shop.asOwner('catalog', 'listSellable', { productIds: [productId] }))[0],
  ]
  for (const { minSellPrice, maxSellPrice } of readBack) assert.deepEqual([minSellPrice, maxSellPrice], [700, null])
  // A minimum of 0 is a bound and not the same as none: the next call leaves it out, which clears
  // it, and that counts as a change or it would be refused. The empty price after that is taken as
  // 0, though an undefined one was refused above.
  await change({ newPrice: 650, minSellPrice: '0' })
  await change({ newPrice: 650 })
  await change({ newPrice: '' })
  assert.deepEqual(
    (await shop.asOwner('pricing', 'history', { productId })).map((row: Record<string, unknown>) => [
      row.productName,
      row.oldPrice,
      row.newPrice,
      row.changedBy,
    ]),
    [
      ['Soda', 650, 0, 'Aline Uwase'],
      ['Soda', 500, 650, 'Aline Uwase'],
    ],
    'a changed range alone is no price change',
  )
  // Four calls were accepted, two for the price and two for the range alone. The refused ones left
  // no entry.
  assert.equal(shop.sql("SELECT COUNT(*) AS count FROM audit_logs WHERE action = 'PRICE_UPDATED'")[0].count, 4)
  await refuses(
    shop.asOwner('products', 'deleteUnused', { productId }),
    'This item already has business history. Archive it instead.',
  )
})

test('a product is also sold in other units', async () => {
  const productId = await create({ name: 'Beer', sellingPrice: 250, costPrice: 200 })
  const save = (input: Record<string, unknown>) =>
    shop.asOwner('products', 'saveUnitConversion', { productId, displayUnit: 'Crate', factorToBase: '24', ...input })
  // 'PCS' is recognised as the base unit in capitals too, and before its factor of 0 is looked at.
  // The factor in turn is checked before the selling price.
  const refusals: [Record<string, unknown>, string][] = [
    [{ productId: 999 }, 'Product not found'],
    [{ displayUnit: '' }, 'Display unit is required'],
    [{ displayUnit: 'PCS', factorToBase: 0 }, 'The base unit is already available for this product'],
    [{ factorToBase: 0, sellingPrice: -1 }, 'Conversion factor must be greater than zero'],
    [{ sellingPrice: -1 }, 'Selling price must be zero or greater'],
    [{ symbol: 'x'.repeat(21) }, 'Text is too long'],
  ]
  for (const [input, message] of refusals) await refuses(save(input), message, JSON.stringify(input))

  // The first entry is the base unit, so the crate is the second. Its cost is worked out from the
  // product's: 24 × 200 = 4800.
  const [, crate] = await save({ sellingPrice: 5500, symbol: 'cr' })
  const { unitId } = crate
  const priced = { unitId, displayUnit: 'crate', baseUnit: 'pcs', factorToBase: 24, isBase: false }
  assert.deepEqual(crate, { ...priced, sellingPrice: 5500, purchaseCost: 4800 })
  // Disabling a second time is no error and gives the same answer, the base unit alone.
  for (let time = 0; time < 2; time++)
    assert.equal((await shop.asOwner('products', 'disableUnitConversion', { productId, unitId })).length, 1)
  // Saving must find the unit again by name although its letter case differs and it is inactive,
  // and must keep its id. Without a price of its own the crate costs 20 × 250 = 5000; the earlier
  // 5500 is not carried over.
  shop.sql("UPDATE units SET name = 'Crate', is_active = 0 WHERE id = ?", unitId)
  assert.deepEqual((await save({ factorToBase: 20 }))[1], {
    ...priced,
    displayUnit: 'Crate',
    factorToBase: 20,
    sellingPrice: 5000,
    purchaseCost: 4000,
  })
  // The second save named no symbol, which leaves the stored one as it was.
  assert.equal(shop.sql('SELECT symbol FROM units WHERE id = ?', unitId)[0].symbol, 'cr')
  // The factor is kept to six decimals.
  const [, rounded] = await save({ factorToBase: '12.12345678' })
  const [saved] = shop.sql(
    "SELECT details FROM audit_logs WHERE action = 'PRODUCT_UNIT_CONVERSION_SAVED' ORDER BY id DESC",
  )
  const logged = JSON.parse(saved.details)
  assert.deepEqual([rounded.factorToBase, logged.factorToBase], [12.123457, 12.12345678], 'the log has what was typed')
  await refuses(shop.asOwner('products', 'disableUnitConversion', { productId, unitId: 'x' }), 'Invalid unit')
  await refuses(
    shop.asOwner('products', 'disableUnitConversion', { productId, unitId: 999 }),
    'Product unit conversion not found',
  )
  await refuses(shop.asOwner('products', 'deleteUnused', { productId }), /another unit .* Archive it instead/)
})

test('the till gets what it may sell, and a salesperson only what he may see', async () => {
  const seller = await shop.staff('salesperson')
  const names = async (token: string, input?: unknown) =>
    (await shop.call('catalog', 'listSellable', token, input)).map((item: { name: string }) => item.name)
  await create({ name: 'bread', category: 'bakery', sellingPrice: 300, openingStock: 2 })
  const cake = await create({ name: 'Cake', category: 'Bakery', sellingPrice: 900 })
  await create({ name: 'Apples', category: 'Fruit', unit: 'kg', sellingPrice: 800, openingStock: 1.5 })
  const gone = await create({ name: 'Gone', sellingPrice: 1 })
  await shop.asOwner('products', 'setActive', { productId: gone, isActive: false })
  // Without a category first, then by category in any letter case, then by name with capitals first.
  assert.deepEqual(await names(shop.owner), ['Beer', 'Soda', 'Cake', 'bread', 'Apples'])
  // Asking for an inactive product by its id does not bring it back into the list.
  assert.deepEqual(await names(seller, { productIds: [cake, gone] }), ['Cake'])
  shop.sql("UPDATE products SET sku = 'CAKE-1', barcode = '6001' WHERE id = ?", cake)
  shop.sql("UPDATE products SET barcode = '6002' WHERE id = ?", gone)
  // Spaces, a leading zero and an invisible direction mark are overlooked in a code, and so is
  // letter case. A blank code finds nothing rather than everything, part of a barcode is no match,
  // and an inactive product isn't found by its code either.
  for (const [code, found] of [
    ['6001', ['Cake']],
    ['6 001', ['Cake']],
    ['0\u200e6001', ['Cake']],
    [' ', []],
    ['cake-1', ['Cake']],
    ['6002', []],
    ['600', []],
  ] as const)
    assert.deepEqual(await names(seller, { code }), found, code)

  const item = async (token: string, productId: number) =>
    (await shop.call('catalog', 'listSellable', token, { productIds: [productId] }))[0]
  // The cake was created without cost or stock: the owner sees zeros, and with nothing in stock it
  // is not available.
  const whole = await item(shop.owner, cake)
  assert.deepEqual([whole.costPrice, whole.lowStockThreshold, whole.maxSellQuantity, whole.available], [0, 0, 0, false])
  // Apples were created right after the cake, hence its id plus one. What the salesperson may not
  // see is null, so that it can't be mistaken for a real zero.
  const shown = await item(seller, cake + 1)
  assert.deepEqual(
    [shown.costPrice, shown.lowStockThreshold, shown.stockQuantity, shown.maxSellQuantity, shown.available],
    [null, null, 1.5, 1.5, true],
  )
  assert.equal('purchaseCost' in shown.unitOptions[0], false)
  // With stock hidden both quantities go, but `available` still tells the till that the item can
  // be sold.
  shop.sql('UPDATE business_settings SET salesperson_show_stock = 0')
  const hidden = await item(seller, cake + 1)
  assert.deepEqual([hidden.stockQuantity, hidden.maxSellQuantity, hidden.available], [null, null, true])
  // The salesperson gets an empty list here and no error, whereas the housekeeper is refused the
  // call itself.
  shop.sql("UPDATE business_settings SET business_type = 'cafe'")
  assert.deepEqual(await names(seller), [])
  await refuses(names(await shop.staff('housekeeper')), 'Access denied')
})
