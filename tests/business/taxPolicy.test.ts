/*
 * Tests the taxPolicy methods of one shop with a fixed clock: groups are saved as revisions,
 * assigned to a business, category, subcategory or product, and then looked up for a product or a
 * cart. Products, assignments, delegations and linked devices are reset before each test, but tax
 * groups stay, as their revisions cannot be deleted. Calls go out as the owner unless a token is
 * given. Most writes carry the revision the caller last saw, and a stale one is refused, so the
 * order of the saves in a test decides which numbers it must send.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import { openShop, refuses, type TestShop } from '../support/business.ts'

const localOnly =
  'Structured product tax policies are local-only in v2.4.0. Corvanet and active Android peers require a verified versioned tax-policy sync contract before activation.'

let shop: TestShop
let seller: string
let keeper: string
let keeperId: number

before(async () => {
  // Months count from 0, so this is noon on 15 May 2026, the day used when a test gives no date.
  shop = await openShop({ now: new Date(2026, 4, 15, 12) })
  seller = await shop.staff('salesperson')
  keeper = await shop.staff('housekeeper')
  keeperId = shop.sql("SELECT id FROM users WHERE role = 'housekeeper'")[0].id
})
after(() => shop.stop())

/** Products 1 to 4: two of the subcategory, one of the category only, one of none; 5 can't be sold by itself. */
beforeEach(() => {
  // Rows that refer to others are deleted first: assignments before products, products before
  // subcategories, those before categories.
  for (const table of [
    'v24_tax_assignments',
    'v24_tax_delegations',
    'products',
    'subcategories',
    'categories',
    'linked_devices',
  ])
    shop.sql(`DELETE FROM ${table}`)
  shop.sql("INSERT INTO categories (id, name) VALUES (1, 'Drinks')")
  shop.sql("INSERT INTO subcategories (id, category_id, name) VALUES (1, 1, 'Hot')")
  // The ids are fixed because the tests name products by number. The percent sign in 'Tea 100%'
  // serves the search filter test, and the 'stock' item must stay out of bulk counts.
  shop.sql(`INSERT INTO products (id, name, category_id, subcategory_id, item_type, selling_price, created_by) VALUES
    (1, 'Tea 100%', 1, 1, 'retail', 100, 1), (2, 'Coffee', 1, 1, 'retail', 100, 1), (3, 'Juice', 1, NULL, 'retail', 100, 1),
    (4, 'Bread', NULL, NULL, 'retail', 100, 1), (5, 'Sugar', 1, 1, 'stock', 100, 1)`)
})

const tax = (method: string, input?: unknown, token = shop.owner) => shop.call('taxPolicy', method, token, input)

/**
 * Groups outlive the reset and a name can be used once, so the counter gives each draft a new one.
 */
let groups = 0
const draft = (changes: object = {}) => ({
  name: `Group ${++groups}`,
  treatment: 'STANDARD_RATED',
  priceMode: 'exclusive',
  effectiveFrom: '2026-01-01',
  isActive: true,
  components: [{ name: 'VAT', rateBps: 1800 }],
  ...changes,
})
const newGroup = async (changes?: object): Promise<string> => (await tax('saveGroup', draft(changes))).id
/**
 * A token left out arrives as undefined, which makes tax use the owner's. A missing
 * expectedRevision is fine for a first assignment but refused for an existing one.
 */
const assign = (scope: string, scopeId: number, groupId: string, expectedRevision?: number, token?: string) =>
  tax('assign', { scope, scopeId, groupId, expectedRevision }, token)

test('each save of a group is a whole new revision, and earlier ones stay as they were', async () => {
  // The first rate is text on purpose: it is accepted and listed later as a number. The first
  // component also has no base, which is stored as NET.
  const first = draft({
    components: [
      { name: 'VAT', rateBps: '1800' },
      { name: 'Levy', rateBps: 50, base: 'NET_PLUS_PRIOR' },
    ],
  })
  const { id, revision } = await tax('saveGroup', first)
  assert.equal(revision, 1)
  // This save names one component and an end date equal to the start, so it also shows that a
  // group may be valid for a single day.
  const revised = {
    ...first,
    id,
    expectedRevision: 1,
    components: [{ name: 'VAT', rateBps: 1600 }],
    effectiveTo: '2026-01-01',
  }
  assert.deepEqual(await tax('saveGroup', revised), { id, revision: 2 })
  // The same input still expects revision 1, but the save above made it 2.
  await refuses(tax('saveGroup', revised), 'Tax group changed; reload before editing')

  const listed = (await tax('groups')).find((group: { id: string }) => group.id === id)
  // The id is generated, so it is taken from the answer; the other fields are compared with fixed
  // values. The component is at revision 1 although its group is at 2.
  const component = listed.components[0].id
  assert.deepEqual(listed, {
    id,
    name: first.name,
    isActive: 1,
    isDefault: 0,
    revision: 2,
    treatment: 'STANDARD_RATED',
    priceMode: 'exclusive',
    effectiveFrom: '2026-01-01',
    effectiveTo: '2026-01-01',
    description: '',
    components: [{ id: component, revision: 1, name: 'VAT', rateBps: 1600, base: 'NET' }],
  })
  // Revision 1 must still have both its members after revision 2 dropped the levy.
  const members =
    'SELECT calculation_base AS base FROM v24_tax_group_revision_components WHERE group_id = ? AND group_revision = 1'
  assert.deepEqual(shop.sql(members, id), [{ base: 'NET' }, { base: 'NET_PLUS_PRIOR' }])
  assert.deepEqual(
    shop.sql(
      'SELECT action, old_revision AS old, new_revision AS new FROM v24_tax_policy_audit WHERE entity_id = ?',
      id,
    ),
    [
      { action: 'GROUP_CREATED', old: null, new: 1 },
      { action: 'GROUP_REVISED', old: 1, new: 2 },
    ],
  )
  // These deletes go straight to the tables and still fail, so the history is protected in the
  // database and not just by the taxPolicy methods.
  for (const [table, message] of [
    ['v24_tax_component_revisions', 'Tax component revisions are immutable'],
    ['v24_tax_group_revisions', 'Tax group revisions are immutable'],
    ['v24_tax_group_revision_components', 'Tax group membership revisions are immutable'],
    ['v24_tax_policy_audit', 'Tax policy audit history is immutable'],
  ])
    assert.throws(() => shop.sql(`DELETE FROM ${table}`), { message })
})

test('a group that can tax nothing soundly is refused and leaves nothing behind', async () => {
  const rates = (...list: unknown[]) => ({ components: list.map((rateBps) => ({ name: 'VAT', rateBps })) })
  const compound = { components: [{ name: 'VAT', rateBps: 1800, base: 'NET_PLUS_PRIOR' }] }
  // Each change replaces fields of an otherwise valid draft, so the message belongs to that
  // change. 2023 has no 29 February, while the same day in 2024 is accepted below. An empty
  // effectiveTo is a fault, not an open end, and the end may not come before the start of
  // 2026-01-01.
  const cases: [changes: object, message: string][] = [
    [{ name: ' ' }, 'Invalid tax group name or description'],
    [{ components: [{ name: '', rateBps: 1 }] }, 'Invalid tax component name or description'],
    [{ treatment: 'REDUCED' }, 'Unsupported tax treatment'],
    [{ priceMode: '' }, 'Unsupported tax price mode'],
    [{ effectiveFrom: '2023-02-29' }, 'Invalid tax effective dates'],
    [{ effectiveTo: '' }, 'Invalid tax effective dates'],
    [{ effectiveTo: '2025-12-31' }, 'Invalid tax effective dates'],
    [{ components: 'VAT' }, 'Invalid tax components'],
    [rates(...Array(17).fill(1)), 'Invalid tax components'],
    [{ treatment: 'EXEMPT' }, 'Non-standard tax treatment cannot carry calculated components'],
    [{ components: [] }, 'Standard-rated group requires components'],
    [rates(10.5), 'Tax component rate outside supported range'],
    [rates('much'), 'Tax component rate outside supported range'],
    [rates(10001), 'Tax component rate outside supported range'],
    [{ components: [{ name: 'VAT', rateBps: 1, base: 'GROSS' }] }, 'Unsupported tax component base'],
    [{ ...compound, priceMode: 'inclusive' }, 'Inclusive compound tax requires an approved calculation model'],
    [rates(0), 'Explicit zero-rated treatment is required for zero-only groups'],
  ]
  // Components of earlier tests are still in the table, so the count is compared with a starting
  // value and not with zero.
  const count = () => shop.sql('SELECT COUNT(*) AS n FROM v24_tax_components')[0].n
  const standing = count()
  for (const [changes, message] of cases) await refuses(tax('saveGroup', draft(changes)), message)
  const { name } = draft()
  await newGroup({ name })
  const taken = 'That tax group already exists. To change it, choose it in the list of groups.'
  await refuses(tax('saveGroup', draft({ name })), taken)
  // One component was added by the one good save. The refused saves, the taken name included, left
  // none.
  assert.equal(count(), standing + 1)
  // These three are the accepted neighbours of refused cases: 16 components, a zero-rated group
  // without components, and the compound rate with exclusive prices.
  await newGroup({ ...rates(...Array(16).fill(1)), effectiveFrom: '2024-02-29' })
  await newGroup({ treatment: 'ZERO_RATED', components: [] })
  await newGroup(compound)
})

test('the most specific assignment decides what a product is taxed by', async () => {
  // The seller's token is used, so reading a product's policy needs no owner.
  const effective = async (productId: number, atDate?: string) => {
    const policy = await tax('effective', { productId, atDate }, seller)
    return [policy.status, policy.source, policy.reason]
  }
  const invalid = 'Assigned tax policy is inactive or outside its effective dates'
  assert.deepEqual(await effective(1), ['unconfigured', null, 'No authorized tax policy is assigned'])

  // The end date is the shop's current day, so the group still applies today and stops tomorrow.
  const spring = await newGroup({ effectiveFrom: '2026-03-01', effectiveTo: '2026-05-15' })
  await assign('business', 0, await newGroup())
  await assign('category', 1, await newGroup())
  await assign('subcategory', 1, await newGroup())
  await assign('product', 1, spring)
  assert.deepEqual(await effective(1), ['assigned', 'product', null])
  assert.deepEqual(await effective(2), ['assigned', 'subcategory', null])
  assert.deepEqual(await effective(3), ['assigned', 'category', null])
  assert.deepEqual(await effective(4), ['assigned', 'business', null])
  // An unusable product assignment does not fall back to the subcategory's valid one; the product
  // is reported as invalid.
  assert.deepEqual(await effective(1, '2026-05-16'), ['invalid', 'product', invalid])
  assert.deepEqual(await effective(1, '2026-02-28'), ['invalid', 'product', invalid])
  // isActive given as the text 'true' counts as off. The draft's dates cover today, so being
  // inactive is the one reason left for the refusal below. The assignment was not touched, which
  // shows that it follows the group's newest revision.
  await tax('saveGroup', draft({ id: spring, expectedRevision: 1, isActive: 'true' }))
  assert.deepEqual(await effective(1), ['invalid', 'product', invalid])
  await refuses(effective(99), 'Product not found')
  await refuses(effective(1, '15.5.2026'), 'Invalid tax valuation date')

  // The business scope takes the id 0 and the others need an existing record. The last row relies
  // on spring having been switched off above.
  const cases: [scope: string, id: unknown, group: string, message: string][] = [
    ['branch', 1, spring, 'Invalid tax assignment scope'],
    ['business', 5, spring, 'Invalid tax assignment ID'],
    ['product', 0, spring, 'Invalid tax assignment ID'],
    ['product', 99, spring, 'Tax assignment target not found'],
    ['product', 2, ' ', 'Choose an approved tax group'],
    ['product', 2, spring, 'Tax group must be active in this branch'],
  ]
  for (const [scope, id, group, message] of cases) await refuses(assign(scope, id as number, group), message)
  const group = await newGroup()
  // No revision is sent although product 1 already has an assignment at revision 1; the next call
  // sends it and gets 2.
  await refuses(assign('product', 1, group), 'Tax assignment changed; reload before saving')
  assert.deepEqual(await assign('product', 1, group, 1), { scope: 'product', scopeId: 1, groupId: group, revision: 2 })
  assert.deepEqual(
    (await tax('assignments')).map((row: { scope: string; revision: number }) => `${row.scope} ${row.revision}`),
    ['business 1', 'category 1', 'product 2', 'subcategory 1'],
  )
})

test('the cart shows the tax of every line, or why it cannot be sold', async () => {
  const cart = (...lines: [productId: unknown, amountMinor: unknown][]) =>
    tax('previewCart', { lines: lines.map(([productId, amountMinor]) => ({ productId, amountMinor })) }, seller)
  // With no assignment at all the preview answers that it is off before looking at the lines, so
  // neither 300 of them nor their bad values matter.
  assert.deepEqual(await cart(...Array(300).fill([0, -1])), { enabled: false })

  await assign('category', 1, await newGroup())
  await assign('product', 2, await newGroup({ treatment: 'EXEMPT', components: [] }))
  // Product 1 is taxed through its category and product 2 is exempt. Tax is rounded per line: 18%
  // of 25 is 4.5, so 5, twice, which makes 10, where 18% of the joined 50 would be 9. Equal
  // products stay separate lines.
  const preview = await cart([1, 25], [2, 1000], [1, 25])
  assert.deepEqual([preview.net, preview.tax, preview.gross], [1050, 10, 1060])
  assert.deepEqual(
    preview.lines.map((line: { productId: number; treatment: string; tax: number }) => [
      line.productId,
      line.treatment,
      line.tax,
    ]),
    [
      [1, 'STANDARD_RATED', 5],
      [2, 'EXEMPT', 0],
      [1, 'STANDARD_RATED', 5],
    ],
  )
  // The same cart gives the same digest, and moving a line changes it, so a digest stands for one
  // exact cart.
  assert.equal((await cart([1, 25], [2, 1000], [1, 25])).digest, preview.digest)
  assert.notEqual((await cart([2, 1000], [1, 25], [1, 25])).digest, preview.digest)
  assert.deepEqual((await cart()).lines, [])

  // Product 4 has no category and the business has no assignment, so one such line refuses the
  // whole cart.
  const noPolicy = 'Tax policy for product 4 needs owner review: No authorized tax policy is assigned'
  await refuses(cart([1, 25], [4, 25]), noPolicy)
  await refuses(cart(...Array(201).fill([1, 1])), 'Cart is too large')
  await refuses(cart([1, 0.5]), 'Invalid cart preview line')
  // Each amount is allowed alone and product 2 carries no tax; it is their sum that leaves the
  // safe integers.
  await refuses(cart([2, Number.MAX_SAFE_INTEGER], [2, 1]), 'Cart amount exceeds supported limits')
  await refuses(cart([99, 1]), 'Product not found')
})

test('a shared business keeps its tax policy readable but unchanged', async () => {
  const group = await newGroup()
  await assign('business', 0, group)
  // One linked device is enough to make the policy read-only. The reset before the next test
  // removes it again.
  shop.sql(
    "INSERT INTO linked_devices (device_id, device_name, platform, device_role) VALUES ('a', 'Phone', 'android', 'owner_reader')",
  )
  for (const method of ['groups', 'assignments', 'myPermissions', 'delegations']) await tax(method)
  // The empty input would be invalid for several of these, yet the sharing message comes back, so
  // that check runs before the input is read. The cart preview is blocked along with the writes.
  for (const method of ['saveGroup', 'assign', 'delegate', 'previewBulk', 'applyBulk', 'reverseBulk', 'previewCart'])
    await refuses(tax(method, {}), localOnly)
})

test('an inventory manager may do what the owner granted, as long as he is one', async () => {
  const group = await newGroup()
  const single = 'Owner product-tax delegation required'
  const bulk = 'Owner bulk-tax delegation required'
  // Revision 0 stands for no delegation yet; later grants must send the current number.
  const grant = (changes: object) =>
    tax('delegate', { userId: keeperId, productAssign: true, bulkAssign: false, expectedRevision: 0, ...changes })
  await refuses(assign('product', 1, group, 0, keeper), single)
  await refuses(grant({ userId: 1 }), 'Choose an inventory manager')
  await refuses(grant({ userId: 2 }), 'Only active inventory managers can receive tax permissions')
  // The text 'true' does not count as a grant, so this asks for bulk rights without product
  // rights.
  await refuses(
    grant({ productAssign: 'true', bulkAssign: true }),
    'Bulk permission requires product assignment permission',
  )

  assert.deepEqual(await grant({}), { userId: keeperId, revision: 1, productAssign: true, bulkAssign: false })
  await refuses(grant({}), 'Delegation changed; reload before editing')
  await assign('product', 1, group, 0, keeper)
  // The product right does not reach categories, even with a correct revision.
  await refuses(assign('category', 1, group, 0, keeper), single)
  await refuses(tax('previewBulk', { groupId: group }, keeper), bulk)
  await grant({ bulkAssign: true, expectedRevision: 1 })
  await tax('previewBulk', { groupId: group }, keeper)
  // Taking a bulk run back stays closed to the keeper even with both rights granted.
  await refuses(tax('reverseBulk', { runId: 'x' }, keeper), 'Access denied')
  assert.deepEqual(await tax('myPermissions', undefined, keeper), { productAssign: true, bulkAssign: true })
  assert.deepEqual(await tax('myPermissions', undefined, seller), { productAssign: false, bulkAssign: false })
  // Both rights are now off, as bulkAssign falls back to false in grant. The next call sends the
  // right revision for product 1, so its refusal is about the permission, which is gone at once.
  await grant({ productAssign: false, expectedRevision: 2 })
  await refuses(assign('product', 1, group, 1, keeper), single)
  assert.equal((await tax('delegations'))[0].revision, 3)
})

test('a bulk change does what its preview showed, or nothing, and can be taken back whole', async () => {
  const [a, b] = [await newGroup(), await newGroup()]
  await assign('product', 1, a)
  await assign('product', 2, b)
  // The counts are, in order, examined, affected, unchanged and protected; the last three add up
  // to the first.
  const preview = async (selection: object) => {
    const { totalExamined, affected, unchanged, exceptionsProtected, digest } = await tax('previewBulk', selection)
    return { counts: [totalExamined, affected, unchanged, exceptionsProtected], digest }
  }
  const own = () => shop.sql('SELECT scope_id AS id, group_id AS g, revision AS r FROM v24_tax_assignments ORDER BY 1')
  const clear = { operation: 'clear', preserveExceptions: false }
  // Product 1 has a, product 2 has b, 3 and 4 have nothing, and 5 is never examined. Giving a to
  // all therefore affects 3 and 4, leaves 1 unchanged and protects 2; without protection 2 is
  // affected as well. The search ignores case: 'E' within products 2, 4 and 5 finds Coffee and
  // Bread. Clearing affects the two assigned products.
  const selections: [selection: object, counts: number[]][] = [
    [{ groupId: a }, [4, 2, 1, 1]],
    [{ groupId: a, preserveExceptions: false }, [4, 3, 1, 0]],
    [{ groupId: a, categoryId: 1, unassignedOnly: true }, [1, 1, 0, 0]],
    [{ groupId: a, subcategoryId: 1 }, [2, 0, 1, 1]],
    [{ groupId: a, fromGroupId: b }, [1, 0, 0, 1]],
    [{ groupId: a, search: '0%' }, [1, 0, 1, 0]],
    [{ groupId: a, search: 'E', productIds: [2, 4, 5] }, [2, 1, 0, 1]],
    [clear, [4, 2, 2, 0]],
  ]
  for (const [selection, counts] of selections)
    assert.deepEqual((await preview(selection)).counts, counts, JSON.stringify(selection))
  const refusals: [selection: object, message: string][] = [
    [{ operation: 'swap' }, 'Invalid bulk tax operation'],
    [{ groupId: 'none' }, 'Approved active tax group required'],
    [{ operation: 'clear' }, 'Clearing explicit exceptions requires an explicit override decision'],
    [{ groupId: a, categoryId: 0 }, 'Invalid category'],
    [{ groupId: a, search: 'x'.repeat(61) }, 'Invalid product name filter'],
    [{ groupId: a, productIds: Array(501).fill(1) }, 'Select 1–500 products'],
  ]
  for (const [selection, message] of refusals) await refuses(preview(selection), message)

  const moveAll = { groupId: a, preserveExceptions: false }
  const { digest } = await preview(moveAll)
  await refuses(tax('applyBulk', { ...moveAll, digest }), 'Preview confirmation required')
  // This changes product 4 after the preview, so the digest no longer matches and the confirmed
  // call is refused as well.
  await assign('product', 4, b)
  await refuses(
    tax('applyBulk', { ...moveAll, digest, confirmed: true }),
    'Tax inventory changed since preview; refresh',
  )
  const apply = async (selection: object) =>
    tax('applyBulk', { ...selection, digest: (await preview(selection)).digest, confirmed: true })
  // Kept for the reversal: 1 with a, 2 and 4 with b, all at revision 1, and no row for product 3.
  const standing = own()
  const moved = await apply(moveAll)
  assert.equal(moved.affected, 3)
  // Product 1 already had a and keeps revision 1. Products 2 and 4 go up to 2, and product 3 gets
  // its first row.
  assert.deepEqual(own(), [
    { id: 1, g: a, r: 1 },
    { id: 2, g: a, r: 2 },
    { id: 3, g: a, r: 1 },
    { id: 4, g: a, r: 2 },
  ])
  assert.deepEqual(await tax('reverseBulk', { runId: moved.runId }), { reversed: 3 })
  // Reversal restores the groups but counts revisions onward: 2 and 4 have b again at 3, not 1.
  // Product 3 loses its row because it had none before.
  assert.deepEqual(
    own(),
    standing.map((row) => (row.id === 1 ? row : { ...row, r: 3 })),
  )
  await refuses(tax('reverseBulk', { runId: moved.runId }), 'Bulk run unavailable or already reversed')

  const cleared = await apply(clear)
  assert.deepEqual(own(), [])
  // Product 1 was part of the cleared run, so the reversal further down has to cope with a product
  // that no longer exists.
  shop.sql('DELETE FROM products WHERE id = 1')
  // A new assignment on a cleared product blocks the whole reversal until it is removed, so later
  // work is not overwritten.
  await assign('product', 2, a)
  const changed = 'Assignments changed after bulk operation; reversal blocked'
  await refuses(tax('reverseBulk', { runId: cleared.runId }), changed)
  shop.sql('DELETE FROM v24_tax_assignments')
  await tax('reverseBulk', { runId: cleared.runId })
  // Product 1 is left out. The others had revision 3 when they were cleared and come back at 4, so
  // numbering goes on even though the rows were gone.
  assert.deepEqual(own(), [
    { id: 2, g: b, r: 4 },
    { id: 4, g: b, r: 4 },
  ])
})

test('a deleted record takes its own assignment along, so that the policy can be switched off again', async () => {
  await shop.asOwner('categories', 'create', { name: 'Empty' })
  // The id is read from the table, since the category was created by the shop's own method and not
  // with a fixed number.
  const [{ id }] = shop.sql("SELECT id FROM categories WHERE name = 'Empty'")
  const group = await newGroup()
  await assign('category', id, group)
  await assign('product', 4, group)
  await shop.asOwner('products', 'deleteUnused', { productId: 4 })
  // The category's assignment is still there, so the policy stays on after product 4 and its
  // assignment are gone.
  assert.equal((await tax('previewCart', { lines: [] })).enabled, true)
  await shop.asOwner('categories', 'deleteUnused', { id })
  assert.deepEqual(await tax('previewCart', { lines: [] }), { enabled: false })
  // Newest first, so the first row belongs to the category deletion. Its details keep the group
  // that was assigned, which the deleted row can no longer tell.
  const [last] = shop.sql(
    'SELECT action, entity_type AS type, details_json AS details FROM v24_tax_policy_audit ORDER BY id DESC',
  )
  assert.deepEqual(last, { action: 'ASSIGNMENT_REMOVED', type: 'category', details: `{"from":"${group}","to":null}` })
})
