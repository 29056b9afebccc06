import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openShop, type TestShop } from '../support/business.ts'

let shop: TestShop
let keeper: string
before(async () => {
  shop = await openShop()
  keeper = await shop.staff('housekeeper')
})
after(() => shop.stop())

const owner = (group: string, method: string, input?: unknown) => shop.call(group, method, shop.owner, input)

test('categories are named once, counted, set aside and deleted only while unused', async () => {
  const { id } = await shop.call('categories', 'create', keeper, { name: '  Ｄrinks ' })
  assert.deepEqual(await owner('categories', 'list'), [
    { id, name: 'Drinks', isActive: 1, productCount: 0, inventoryCount: 0, menuCount: 0 },
  ])
  const bakery = (await owner('categories', 'create', { name: 'Bakery' })).id
  await owner('products', 'create', { name: 'Soda', category: 'drinks' })
  shop.sql(
    "INSERT INTO products (name, category_id, item_type, selling_price, created_by) VALUES ('Tea', ?, 'menu', 1, 1)",
    id,
  )

  const refusals: [string, unknown, string][] = [
    ['create', { name: 'dRINKS' }, 'That category already exists'],
    ['create', { name: ' ' }, 'Category is required'],
    ['create', { name: 'x'.repeat(101) }, 'Category must be 100 characters or fewer'],
    ['update', { id: bakery, name: 'drinks' }, 'That category already exists'],
    ['update', { id: 999, name: 'Tea' }, 'Category not found'],
    ['setActive', { id: 999, isActive: false }, 'Category not found'],
    ['deleteUnused', { id: 999 }, 'Category not found'],
    ['deleteUnused', { id }, 'This category is already used. Deactivate it instead.'],
  ]
  const entries = () => shop.sql('SELECT COUNT(*) AS count FROM audit_logs')[0].count
  const written = entries()
  for (const [method, input, message] of refusals)
    await assert.rejects(owner('categories', method, input), { message }, `${method} ${JSON.stringify(input)}`)
  assert.equal(entries(), written, 'a refusal leaves no trace')

  await owner('categories', 'update', { id: bakery, name: 'Bread' })
  await owner('categories', 'setActive', { id, isActive: false })
  assert.deepEqual(
    (await owner('categories', 'list')).map((row: { name: string }) => row.name),
    ['Bread', 'Drinks'],
  )
  assert.deepEqual(await shop.call('categories', 'list', keeper), [
    { id: bakery, name: 'Bread', isActive: 1, productCount: 0, inventoryCount: 0, menuCount: 0 },
  ])
  await owner('products', 'create', { name: 'Juice', category: 'DRINKS' })
  assert.deepEqual(
    (await owner('categories', 'list'))[1],
    { id, name: 'Drinks', isActive: 1, productCount: 3, inventoryCount: 2, menuCount: 1 },
    'a product that names a category puts it back in use',
  )
  await owner('categories', 'deleteUnused', { id: bakery })
  assert.equal((await owner('categories', 'list')).length, 1)
  assert.deepEqual(
    shop.sql(
      "SELECT action, details FROM audit_logs WHERE entity_type = 'category' AND entity_id = ? ORDER BY id",
      `${bakery}`,
    ),
    [
      { action: 'CATEGORY_CREATED', details: '{"name":"Bakery"}' },
      { action: 'CATEGORY_UPDATED', details: '{"before":{"name":"Bakery"},"after":{"name":"Bread"}}' },
      { action: 'CATEGORY_DELETED', details: null },
    ],
  )
  for (const method of ['update', 'setActive', 'deleteUnused'])
    await assert.rejects(shop.call('categories', method, keeper, { id }), { message: 'Access denied' })
})

test('products follow their subcategory into another category', async () => {
  const food = (await owner('categories', 'create', { name: 'Food' })).id
  const home = (await owner('categories', 'create', { name: 'Home' })).id
  const { id } = await shop.call('subcategories', 'create', keeper, { categoryId: food, name: 'Basics' })
  await owner('subcategories', 'create', { categoryId: home, name: 'BASICS' })
  const soap = (await owner('products', 'create', { name: 'Soap', subcategoryId: id })).id

  const taken = 'That subcategory already exists in this category'
  const refusals: [string, unknown, string][] = [
    ['create', { categoryId: food, name: 'basics' }, taken],
    ['create', { categoryId: 999, name: 'Rice' }, 'Category not found or inactive'],
    ['update', { id, categoryId: home, name: 'Basics' }, taken],
    ['update', { id: 999, categoryId: home, name: 'Basics' }, 'Subcategory not found'],
    ['setActive', { id: 999, isActive: true }, 'Subcategory not found'],
  ]
  for (const [method, input, message] of refusals)
    await assert.rejects(owner('subcategories', method, input), { message }, `${method} ${JSON.stringify(input)}`)

  await owner('subcategories', 'update', { id, categoryId: home, name: 'Cleaning' })
  const [product] = await owner('products', 'list', { productIds: [soap] })
  assert.deepEqual([product.category, product.subcategory], ['Home', 'Cleaning'])
  assert.equal(
    shop.sql('SELECT event_type FROM v2_sync_outbox ORDER BY rowid DESC LIMIT 1')[0].event_type,
    'product.updated',
  )

  await owner('subcategories', 'setActive', { id, isActive: false })
  await assert.rejects(owner('products', 'create', { name: 'Mop', subcategoryId: id }), {
    message: 'Selected subcategory is unavailable',
  })
  assert.deepEqual(await owner('subcategories', 'list', { categoryId: home }), [
    { id: id + 1, categoryId: home, category: 'Home', name: 'BASICS', isActive: 1, productCount: 0 },
    { id, categoryId: home, category: 'Home', name: 'Cleaning', isActive: 0, productCount: 1 },
  ])
  assert.equal((await shop.call('subcategories', 'list', keeper)).length, 1)
})
