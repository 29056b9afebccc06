/*
 * The tests drive categories and subcategories through service calls made as the owner or as a
 * housekeeper, and look into the database where the calls show too little. One shop is opened
 * before the first test and shared by all three, so rows pile up from test to test. The first test
 * compares whole category lists and therefore has to run while the shop holds no other categories.
 * SQL also plants a state the calls refuse, such as two names that differ only in case.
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

test('categories are named once, counted, set aside and deleted only while unused', async () => {
  // The name goes in with outer blanks and a full-width D and must come out as plain "Drinks".
  const { id } = await shop.call('categories', 'create', keeper, { name: '  Ｄrinks ' })
  assert.deepEqual(await shop.asOwner('categories', 'list'), [
    { id, name: 'Drinks', isActive: 1, productCount: 0, inventoryCount: 0, menuCount: 0 },
  ])
  const bakery = (await shop.asOwner('categories', 'create', { name: 'Bakery' })).id
  // The lower-case name must find the existing row; a second category would upset the lists
  // compared below.
  await shop.asOwner('products', 'create', { name: 'Soda', category: 'drinks' })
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
  // Counting before and after the loop covers all eight refusals at once: one audit row written by
  // any of them makes the numbers differ.
  const entries = () => shop.sql('SELECT COUNT(*) AS count FROM audit_logs')[0].count
  const written = entries()
  for (const [method, input, message] of refusals)
    await refuses(shop.asOwner('categories', method, input), message, `${method} ${JSON.stringify(input)}`)
  assert.equal(entries(), written, 'a refusal leaves no trace')

  await shop.asOwner('categories', 'update', { id: bakery, name: 'Bread' })
  // Switching Drinks off hides it from the housekeeper's list but not from the owner's, and its
  // products stay attached.
  await shop.asOwner('categories', 'setActive', { id, isActive: false })
  assert.deepEqual(
    (await shop.asOwner('categories', 'list')).map((row: { name: string }) => row.name),
    ['Bread', 'Drinks'],
  )
  assert.deepEqual(await shop.call('categories', 'list', keeper), [
    { id: bakery, name: 'Bread', isActive: 1, productCount: 0, inventoryCount: 0, menuCount: 0 },
  ])
  await shop.asOwner('products', 'create', { name: 'Juice', category: 'DRINKS' })
  // Soda and Juice are the inventory items and Tea the menu item, hence 3 = 2 + 1. No setActive
  // call brought isActive back to 1; creating Juice did.
  assert.deepEqual(
    (await shop.asOwner('categories', 'list'))[1],
    { id, name: 'Drinks', isActive: 1, productCount: 3, inventoryCount: 2, menuCount: 1 },
    'a product that names a category puts it back in use',
  )
  await shop.asOwner('categories', 'deleteUnused', { id: bakery })
  assert.equal((await shop.asOwner('categories', 'list')).length, 1)
  // The history outlives the deleted row. The id is passed as text to match entity_id.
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
  // The input has neither a name nor isActive, yet the answer must be about access, so the role
  // counts before the input does.
  for (const method of ['update', 'setActive', 'deleteUnused'])
    await refuses(shop.call('categories', method, keeper, { id }), 'Access denied')
})

test('letter case doesn’t count in a category’s name, also beyond A to Z', async () => {
  // Gives the id of the category a product landed in, and throws if the product is missing or has
  // no category, as the join then finds no row.
  const named = (name: string): number =>
    shop.sql('SELECT c.id FROM products p JOIN categories c ON c.id = p.category_id WHERE p.name = ?', name)[0].id
  const { id } = await shop.asOwner('categories', 'create', { name: 'Légumes' })
  const other = (await shop.asOwner('categories', 'create', { name: 'Épices' })).id
  await shop.asOwner('products', 'create', { name: 'Leek', category: 'LÉGUMES' })
  await shop.asOwner('products', 'importCsv', { rows: [{ name: 'Carrot', category: 'lÉgumes' }] })
  // Folding only A to Z would keep É and é apart, and these two products would miss the existing
  // category.
  assert.deepEqual(['Leek', 'Carrot'].map(named), [id, id])
  const taken = 'That category already exists'
  await refuses(shop.asOwner('categories', 'create', { name: 'LÉGUMES' }), taken)
  await refuses(shop.asOwner('categories', 'update', { id: other, name: 'LÉGUMES' }), taken)
  // A category may change the case of its own name, so the duplicate check has to skip the row
  // being saved.
  await shop.asOwner('categories', 'update', { id, name: 'LÉGUMES' })

  // An earlier version let both stand: each can still be saved, and named.
  shop.sql("UPDATE categories SET name = 'Légumes' WHERE id = ?", other)
  // This name is already the stored one. It still clashes with LÉGUMES once case is ignored, but
  // an unchanged name must not be refused for that.
  await shop.asOwner('categories', 'update', { id: other, name: 'Légumes' })
  await shop.asOwner('products', 'create', { name: 'Onion', category: 'légumes' })
  await shop.asOwner('products', 'create', { name: 'Cabbage', category: 'LÉGUMES' })
  // Cabbage has the exact spelling of the first category. Onion's "légumes" equals neither name,
  // but differs from "Légumes" in the plain letter L alone, and goes there.
  assert.deepEqual(['Onion', 'Cabbage'].map(named), [other, id])
})

test('products follow their subcategory into another category', async () => {
  const food = (await shop.asOwner('categories', 'create', { name: 'Food' })).id
  const home = (await shop.asOwner('categories', 'create', { name: 'Home' })).id
  const { id } = await shop.call('subcategories', 'create', keeper, { categoryId: food, name: 'Basics' })
  // A subcategory's name has to be unique within its category only. This one also sets up the
  // clash when Basics tries to move to Home.
  await shop.asOwner('subcategories', 'create', { categoryId: home, name: 'BASICS' })
  await refuses(
    shop.asOwner('categories', 'deleteUnused', { id: home }),
    'This category has subcategories. Archive it instead.',
  )
  const soap = (await shop.asOwner('products', 'create', { name: 'Soap', subcategoryId: id })).id

  const taken = 'That subcategory already exists in this category'
  const refusals: [string, unknown, string][] = [
    ['create', { categoryId: food, name: 'basics' }, taken],
    ['create', { categoryId: 999, name: 'Rice' }, 'Category not found or inactive'],
    ['update', { id, categoryId: home, name: 'Basics' }, taken],
    ['update', { id: 999, categoryId: home, name: 'Basics' }, 'Subcategory not found'],
    ['setActive', { id: 999, isActive: true }, 'Subcategory not found'],
  ]
  for (const [method, input, message] of refusals)
    await refuses(shop.asOwner('subcategories', method, input), message, `${method} ${JSON.stringify(input)}`)

  // Name and category change in one call; with the old name the move would be refused, as in the
  // list above.
  await shop.asOwner('subcategories', 'update', { id, categoryId: home, name: 'Cleaning' })
  const [product] = await shop.asOwner('products', 'list', { productIds: [soap] })
  assert.deepEqual([product.category, product.subcategory], ['Home', 'Cleaning'])
  // The move changes the soap's category too, so the newest outbox row must be about the product.
  assert.equal(
    shop.sql('SELECT event_type FROM v2_sync_outbox ORDER BY rowid DESC LIMIT 1')[0].event_type,
    'product.updated',
  )

  await shop.asOwner('subcategories', 'setActive', { id, isActive: false })
  await refuses(
    shop.asOwner('products', 'create', { name: 'Mop', subcategoryId: id }),
    'Selected subcategory is unavailable',
  )
  // Switching off bars new products but keeps the soap, counted as 1. The id + 1 holds because
  // BASICS was created right after Basics.
  assert.deepEqual(await shop.asOwner('subcategories', 'list', { categoryId: home }), [
    { id: id + 1, categoryId: home, category: 'Home', name: 'BASICS', isActive: 1, productCount: 0 },
    { id, categoryId: home, category: 'Home', name: 'Cleaning', isActive: 0, productCount: 1 },
  ])
  // Food has been empty since the move and Cleaning is inactive, so BASICS is the one left for the
  // housekeeper.
  assert.equal((await shop.call('subcategories', 'list', keeper)).length, 1)
})
