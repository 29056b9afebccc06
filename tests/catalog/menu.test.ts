/*
 * One café, with its dishes, ingredients and a salesperson, serves all the tests: the owner edits
 * dishes and recipes, the salesperson sells them, and the results are read from the menu list and
 * the database. Stock, costs, prices and tax settings carry over, so the expected figures depend
 * on the order of the tests. The last test ends with the menu switched off for the business, so
 * nothing that needs the menu can follow it.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { refuses, type TestShop } from '../support/business.ts'
import { itemsOf, type Kitchen, openCafe } from '../support/cafe.ts'

let shop: TestShop
let ids: Kitchen
let seller: string

before(async () => {
  ;[shop, ids] = await openCafe()
  seller = await shop.staff('salesperson')
})
after(() => shop.stop())

const menu = (method: string, input?: unknown) => shop.asOwner('menu', method, input)
/**
 * Searches the whole list; a dish that is not on it gives undefined, and callers that destructure
 * the result then throw.
 */
const listed = async (id: number) => (await menu('list')).find((item: { id: number }) => item.id === id)
const sell = (...lines: [number, number][]) => shop.call('sales', 'complete', seller, { items: itemsOf(...lines) })
/**
 * Each line is an ingredient id, a quantity and a unit. Without lines an empty list is sent, which
 * is one of the refusals tested below.
 */
const recipe = (menuItemId: number, ...lines: unknown[][]) =>
  menu('setRecipe', {
    menuItemId,
    components: lines.map(([ingredientProductId, quantity, unit]) => ({ ingredientProductId, quantity, unit })),
  })

test('dishes and goods that share an ingredient take it from one stock', async () => {
  const { tea, shake, milk } = ids
  const figures = async (id: number) => {
    const { costPrice, margin, maxServings } = await listed(id)
    return [costPrice, margin, maxServings]
  }
  // Servings are rounded down from the shared milk: 3 litres give 3 / 0.2 = 15 teas, or 3 / 0.35 =
  // 8.57 and so 8 shakes. Each figure counts the whole stock and sets nothing aside for the other
  // dish.
  assert.deepEqual([...(await figures(tea)), ...(await figures(shake))], [202, 698, 15, 280, 1920, 8])

  const sale = await sell([tea, 3], [shake, 2], [milk, 0.5])
  // Cost plus margin gives the dish prices: 3 × 900 + 2 × 2200 + 500 for the half litre of milk.
  assert.equal(sale.total, 7600)
  const taken = (saleId: number) =>
    shop.sql('SELECT quantity_delta AS delta, note FROM inventory_movements WHERE sale_id = ? ORDER BY id', saleId)
  // There is one movement per ingredient, not per line sold: 3 × 0.2 + 2 × 0.35 + 0.5 = 1.8 litres
  // of milk, with the reasons joined in its note.
  assert.deepEqual(taken(sale.saleId), [
    { delta: -1.8, note: 'Milk tea recipe; Milkshake recipe; Milk retail sale' },
    { delta: -0.021, note: 'Milk tea recipe' },
  ])
  assert.deepEqual(
    shop.sql('SELECT unit_cost AS cost, base_unit_snapshot AS unit FROM sale_items WHERE product_id = ?', tea),
    [{ cost: 202, unit: 'cup' }],
  )

  await sell([tea, 1])
  const left = async (token: string) =>
    (await shop.call('catalog', 'listSellable', token, { productIds: [tea] })).map(
      (item: Record<string, unknown>) => `${item.name}: ${item.maxSellQuantity} ${item.available}`,
    )
  // After 1.8 and 0.2 litres, 1 litre is left: enough for 5 teas, 2 shakes or the litre itself.
  // The call names the tea alone, yet all four items are expected.
  assert.deepEqual(await left(shop.owner), ['Milk tea: 5 true', 'Milkshake: 2 true', 'Samosa: 0 false', 'Milk: 1 true'])
  // With this setting off the salesperson gets null for the quantity but still learns whether the
  // item can be sold.
  shop.sql('UPDATE business_settings SET salesperson_show_stock = 0')
  assert.equal((await left(seller))[0], 'Milk tea: null true')
  // Later tests use the same shop, so the setting is put back.
  shop.sql('UPDATE business_settings SET salesperson_show_stock = 1')

  // Either line would fit by itself, with 0.8 and 0.35 litres. Together they need 1.15, so needs
  // must be added up over the sale before they are compared with stock.
  await refuses(sell([tea, 4], [shake, 1]), 'Milk: only 1 litre available after tender commitments')
  await refuses(sell([tea, 1.5]), 'Milk tea quantity must be a whole number for pcs')
  // 3 × 0.2 is 0.6000000000000001.
  assert.equal(taken((await sell([tea, 3])).saleId)[0].delta, -0.6)
})

test('an item is read as people type it, and an edit replaces all but its price', async () => {
  const valid = { name: 'Soup', sellingPrice: 12.9 }
  // The second case breaks two rules and expects the message about the unit, so the unit is
  // checked before the price.
  for (const [change, message] of [
    [{ name: ' ' }, 'Menu item name is required'],
    [{ servingUnit: 'bowl2', sellingPrice: 0 }, 'Invalid serving unit'],
    [{ preparationStation: 'x'.repeat(81) }, 'Preparation station is required and must be 80 characters or fewer'],
    [{ sellingPrice: 'dear', category: 'Never made' }, 'Selling price must be greater than zero'],
  ] as const)
    await refuses(menu('create', { ...valid, ...change }), message)

  const category = await shop.asOwner('categories', 'create', { name: 'Winter' })
  await shop.asOwner('categories', 'setActive', { id: category.id, isActive: false })
  const inUse = () => shop.sql('SELECT is_active AS yes FROM categories WHERE id = ?', category.id)[0].yes
  const typed = { category: 'winter', servingUnit: 'Big Bowl', preparationStation: ' Bar   /  Barista ' }
  const { id } = await menu('create', { ...valid, ...typed })
  const stored = async () => {
    const { unit, preparationStation, sellingPrice, category, available } = await listed(id)
    return [unit, preparationStation, sellingPrice, category, available, inUse()]
  }
  // Names are tidied and 12.9 becomes 12. The dish is unavailable for want of a recipe, and
  // creating it leaves the inactive category switched off.
  assert.deepEqual(await stored(), ['big bowl', 'Bar / Barista', 12, 'Winter', false, 0])
  await refuses(sell([id, 1]), 'Soup: recipe is not configured')
  // The price of 99 is ignored and stays 12. The station is left out here, and falls back to
  // Kitchen / Chef instead of keeping its earlier value. Unlike the creation, this edit switches
  // Winter back on.
  await menu('update', { ...valid, menuItemId: id, category: 'Winter', servingUnit: '', sellingPrice: 99 })
  assert.deepEqual(await stored(), ['serving', 'Kitchen / Chef', 12, 'Winter', false, 1])
  // Milk is a product but no dish, so its id is not found here.
  await refuses(menu('update', { ...valid, menuItemId: ids.milk }), 'Menu item not found')
})

test('a recipe is replaced whole or not at all, and an archived ingredient drops out of it', async () => {
  const { flour, tea } = ids
  const { id } = await menu('create', { name: 'Pancake', sellingPrice: 1500 })
  const eggs = (
    await shop.asOwner('products', 'create', { name: 'Eggs', itemType: 'stock', costPrice: 150, openingStock: 5 })
  ).id
  shop.sql('UPDATE products SET stock_quantity = 0.3 WHERE id = ?', flour)
  // Two eggs at 150 and 0.1 kg of flour at 1100 a kilo make 410. The scarcer ingredient sets the
  // servings: 5 / 2 gives 2 for the eggs, while the flour would do for 3.
  assert.deepEqual(await recipe(id, [flour, 100, 'g'], [eggs, 2, 'pcs']), {
    menuItemId: id,
    unitCost: 410,
    available: true,
    maxServings: 2,
  })
  // Each entry is a message followed by recipe lines. The 51 lines are duplicates as well, so
  // their number is checked before uniqueness. And 0.0004 g is above zero as typed, but as
  // 0.0000004 kg it is refused like zero.
  const refusals: [string, ...unknown[][]][] = [
    ['A menu item must have at least one recipe ingredient'],
    ['A recipe cannot contain more than 50 ingredients', ...Array(51).fill([eggs, 1, 'pcs'])],
    ['Recipe ingredients must be unique', [eggs, 1, 'pcs'], [eggs, 2, 'pcs']],
    ['Recipe ingredients must be inventory items', [tea, 1, 'cup']],
    ['Recipe unit ml cannot be converted to inventory unit pcs', [eggs, 2, 'ml']],
    ['Eggs recipe quantity must be a whole number for pcs', [flour, 1, 'kg'], [eggs, 1.5, 'pcs']],
    ['Flour recipe quantity must be greater than zero', [flour, 0.0004, 'g']],
  ]
  for (const [message, ...lines] of refusals) await refuses(recipe(id, ...lines), message)

  await menu('setActive', { menuItemId: id, isActive: false })
  await refuses(recipe(id, [flour, 1, 'g']), 'Menu item not found')
  await shop.asOwner('products', 'setActive', { productId: eggs, isActive: false })
  await menu('setActive', { menuItemId: id, isActive: true })
  const { components } = await menu('getRecipe', id)
  // The archived eggs stay in the recipe, marked 0. Flour still at 0.1 shows that no refused
  // recipe was partly saved, though one had a valid line of 1 kg.
  assert.deepEqual(
    components.map((line: Record<string, unknown>) => [
      line.ingredientName,
      line.stockQuantityPerServing,
      line.isActive,
    ]),
    [
      ['Eggs', 2, 0],
      ['Flour', 0.1, 1],
    ],
  )
  // 0.3 / 0.1 is 2.9999999999999996.
  assert.equal((await listed(id)).maxServings, 3)
  // Without the eggs a pancake costs 110, the flour alone, and three of them use up the 0.3 kg.
  const { saleId } = await sell([id, 3])
  assert.deepEqual(shop.sql('SELECT unit_cost AS cost FROM sale_items WHERE sale_id = ?', saleId), [{ cost: 110 }])
})

test('the menu reckons with what its ingredients cost now', async () => {
  const { milk, oil, tea, samosa } = ids
  const { id: fromElsewhere } = await menu('create', { name: 'Chips', sellingPrice: 1000 })
  // Chips has no recipe to reckon from, so the cost on its own row must count.
  shop.sql('UPDATE products SET cost_price = 700 WHERE id = ?', fromElsewhere)
  shop.sql('UPDATE products SET cost_price = cost_price * 2 WHERE id IN (?, ?)', milk, oil)
  const figures = async (id: number) => {
    const { costPrice, margin } = await listed(id)
    return [costPrice, margin]
  }
  // No recipe was saved again after the prices doubled, so the cost has to be worked out on
  // reading. Tea holds 0.2 litre at 800, which adds 160 to 202.
  assert.deepEqual(
    [await figures(tea), await figures(samosa), await figures(fromElsewhere)],
    [
      [362, 538],
      [122, 178],
      [700, 300],
    ],
  )

  // The state's part of the price is no margin, and a loss must show. Without a group, nobody knows a dish's tax yet.
  await shop.asOwner('tenders', 'saveTaxProfile', {
    name: 'VAT',
    ratePercent: 18,
    priceMode: 'inclusive',
    isDefault: true,
  })
  shop.sql('UPDATE products SET selling_price = 800 WHERE id = ?', fromElsewhere)
  // The tax inside 900 is 900 × 18 / 118, about 137, so 900 − 137 − 362 = 401. Chips has about 122
  // in 800, which leaves −22, and this is not cut off at zero.
  assert.deepEqual(
    [await figures(tea), await figures(fromElsewhere)],
    [
      [362, 401],
      [700, -22],
    ],
  )
  const { id: groupId } = await shop.asOwner('taxPolicy', 'saveGroup', {
    name: 'Less VAT',
    treatment: 'STANDARD_RATED',
    priceMode: 'inclusive',
    effectiveFrom: '2026-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps: 500 }],
  })
  await shop.asOwner('taxPolicy', 'assign', { scope: 'product', scopeId: tea, groupId })
  // The tea's own group, 500 basis points or 5 percent, replaces the default 18: 900 × 5 / 105 is
  // about 43, leaving 495. Chips has no group, so no tax is taken off: 800 − 700 = 100.
  assert.deepEqual(
    [await figures(tea), await figures(fromElsewhere)],
    [
      [362, 495],
      [700, 100],
    ],
  )
})

test('a café sells only its menu, a shop has none, and only the owner keeps it', async () => {
  await refuses(shop.call('menu', 'list', seller), 'Access denied')
  shop.sql("UPDATE business_settings SET business_type = 'cafe'")
  const sellable: { itemType: string }[] = await shop.asOwner('catalog', 'listSellable')
  // Milk was sellable by itself in the first test; under this business type no such goods may
  // remain in the list.
  assert.deepEqual([...new Set(sellable.map(({ itemType }) => itemType))], ['menu'])
  shop.sql("UPDATE business_settings SET business_type = 'retail'")
  // Here even the owner is refused, so the business type decides and not the role.
  for (const group of ['menu', 'preparedMenu', 'orders'])
    await refuses(shop.asOwner(group, 'list'), 'Menu is not enabled for the current business mode')
})
