// Early in the morning the business day is ahead of the stored UTC day.
process.env.TZ = 'Africa/Kigali'

import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { password, refuses, type TestShop } from '../support/business.ts'
import { itemsOf, type Kitchen, lastAudit, openCafe } from '../support/cafe.ts'

/**
 * The tests share this shop and build on each other: the second starts from the 48 pieces made and
 * the 39 sold in the first, and the clock moves on from there. Run alone or in another order they
 * would find other figures.
 */
let shop: TestShop
let ids: Kitchen
let seller: string
let owner: string

// Half past midnight on 5 March in Kigali is 22:30 UTC on 4 March, so a date taken from the UTC
// day would show up as the wrong one.
before(async () => {
  ;[shop, ids] = await openCafe({ now: new Date(2026, 2, 5, 0, 30) })
  seller = await shop.staff('salesperson', 'eric')
  owner = shop.owner
})
after(() => shop.stop())

const prepared = (method: string, input?: unknown, token = seller) => shop.call('preparedMenu', method, token, input)
const produce = (quantity: number, more = {}) => prepared('produce', { menuItemId: ids.samosa, quantity, ...more })
/**
 * A quantity becomes a sale line of its own, so one sale can ask for the dish twice.
 */
const sell = (...quantities: number[]) =>
  shop.call('sales', 'complete', seller, { items: quantities.flatMap((quantity) => itemsOf([ids.samosa, quantity])) })
const onlyLeft = (servings: number) =>
  `Samosa: only ${servings} prepared piece available. Record preparation before selling more.`
const stocks = () =>
  shop
    .sql('SELECT stock_quantity AS stock FROM products WHERE id IN (?, ?)', ids.flour, ids.oil)
    .map(({ stock }) => stock)

test('a batch takes its ingredients at once, and the sales of the day take from the batch', async () => {
  await refuses(sell(1), onlyLeft(0))
  const first = await produce(30, { note: 'Morning' })
  assert.deepEqual([first.productionNumber, (await produce(18)).available], ['PREP-20260305-000001', 48])
  // 30 pieces take 1.2 of flour and 0.45 of oil, so one takes 0.04 and 0.015.
  assert.deepEqual(
    shop.sql(
      'SELECT quantity_delta AS delta, reason, note FROM inventory_movements WHERE reference = ?',
      first.productionNumber,
    ),
    [-1.2, -0.45].map((delta) => ({ delta, reason: 'Prepared menu batch Samosa × 30', note: 'Morning' })),
  )
  // Another 20 pieces need 20 × 0.015 = 0.3 litre of oil, and 0.28 is left. 4 March is refused
  // although the UTC date is still that day.
  for (const [quantity, more, message] of [
    [20, {}, 'Oil: only 0.28 litre available; 0.3 litre required to prepare 20 piece of Samosa'],
    [2.5, {}, 'Prepared quantity must be a whole number for pcs'],
    [1, { businessDate: '2026-03-04' }, /only be recorded for the current business day/],
    [1, { businessDate: 'today' }, 'Invalid business date'],
    [1, { menuItemId: ids.tea }, /^Milk tea is configured as made-to-order/],
  ] as const)
    await refuses(produce(quantity, more), message)

  const { saleId } = await sell(39)
  assert.deepEqual(shop.sql('SELECT unit_cost AS cost FROM sale_items WHERE sale_id = ?', saleId), [{ cost: 83 }])
  // The stock is as the two batches left it. Taking ingredients again at the sale would count them
  // twice.
  assert.deepEqual(stocks(), [1.08, 0.28])
  // The lines of a sale are added up: 5 would fit into 9, but 5 + 5 does not.
  await refuses(sell(5, 5), onlyLeft(9))
  const voided = await sell(4, 5)
  await refuses(sell(1), onlyLeft(0))
  // Voiding the sale gives its 9 pieces back, and the dish cannot be updated like this while
  // prepared pieces are left.
  shop.sql("UPDATE sales SET status = 'voided' WHERE id = ?", voided.saleId)
  await refuses(shop.asOwner('menu', 'update', { menuItemId: ids.samosa, name: 'Samosa' }), /still has 9 prepared unit/)
})

test('the closing count is saved whole, and carries leftovers into the next day only while it is submitted', async () => {
  // 9 pieces should be there. 6 left and 2 thrown away make 8, hence the variance of −1 below.
  const count = { menuItemId: ids.samosa, physicalRemaining: 6, wasteQuantity: 2, disposition: 'carry_forward' }
  for (const [lines, message] of [
    [[], /^No batch-prepared menu items are configured/],
    [[{ ...count, wasteQuantity: -1 }], 'Waste quantity must be zero or greater'],
    [[{ ...count, physicalRemaining: 6001234567890 }], 'Amount is too large'],
    [[count, { menuItemId: ids.tea }], 'Milk tea is no longer configured as batch-prepared'],
  ] as const)
    await refuses(prepared('save', { lines }), message)
  // The last refused report had a good line beside a bad one. Had the good one been kept, there
  // would be something to submit.
  await refuses(prepared('submit'), 'Save the prepared-menu report before submitting it')

  // Quantities are kept to three decimals, and an unknown choice for leftovers becomes
  // expires_today. The next save replaces this draft.
  const [draft] = (await prepared('save', { lines: [{ ...count, physicalRemaining: 0.3334, disposition: 'eat' }] }))
    .lines
  assert.deepEqual([draft.physicalRemaining, draft.disposition], [0.333, 'expires_today'])
  const { id, lines } = await prepared('save', { lines: [count], notes: 'Quiet day' })
  assert.deepEqual([lines[0].expectedRemaining, lines[0].varianceQuantity], [9, -1])
  await refuses(prepared('reopen', { reportId: id, reason: 'Early' }, owner), 'Only a submitted report can be reopened')
  await prepared('submit')
  // The audit entry gives the variance without its sign, and the 9 voided pieces are not among
  // those sold.
  assert.deepEqual(lastAudit(shop, 'PREPARED_MENU_REPORT_SUBMITTED'), {
    businessDate: '2026-03-05',
    carriedIn: 0,
    prepared: 48,
    sold: 39,
    remaining: 6,
    waste: 2,
    variance: 1,
    topWaste: [{ name: 'Samosa', waste: 2 }],
  })
  await refuses(prepared('save', { lines: [count] }), /already submitted. Ask the Owner/)

  // On the next day both sign in again, and the shared tokens are replaced for the tests that
  // follow.
  shop.at(new Date(2026, 2, 6, 0, 30))
  const signIn = async (username: string) => (await shop.call('auth', 'login', { username, password })).token
  seller = await signIn('eric')
  owner = await signIn('owner')
  const yesterday = { businessDate: '2026-03-05', lines: [count] }
  await refuses(sell(7), onlyLeft(6))
  await refuses(prepared('reopen', { reportId: id, reason: 'Recount' }), 'Access denied')
  await prepared('reopen', { reportId: id, reason: 'Recount' }, owner)
  // While the report of yesterday is open again, its 6 leftovers do not count for today. They can
  // be sold once the owner has submitted it.
  await refuses(sell(1), onlyLeft(0))
  await refuses(prepared('save', yesterday), 'Salespersons can only report the current business day')
  await refuses(prepared('submit', yesterday), 'Salespersons can only submit the current business day')
  await prepared('submit', yesterday, owner)
  await sell(6)

  const figures = async (date?: string) => {
    const { status, lines, productions } = await prepared('get', { date })
    const [{ carriedInQuantity, preparedQuantity, soldQuantity, physicalRemaining }] = lines
    return [status, carriedInQuantity, preparedQuantity, soldQuantity, physicalRemaining, productions.length]
  }
  assert.deepEqual(await figures(), ['new', 6, 0, 6, 0, 0])
  assert.deepEqual(await figures('2026-03-05'), ['submitted', 0, 48, 39, 6, 2])
  // A date that does not exist gives an empty report and no error.
  assert.deepEqual(await figures('2026-13-45'), ['new', 0, 0, 0, 0, 0])
  // Without a range the list does not reach back to yesterday, and today has no saved report yet.
  assert.deepEqual(await prepared('list', {}, owner), [])
  const [line] = await prepared('list', { from: '2026-03-01' }, owner)
  assert.deepEqual([line.businessDate, line.submittedBy, line.varianceQuantity], ['2026-03-05', 'Aline Uwase', -1])
})

test('a count holds for its moment: what is made, ordered, split or paid after it is reckoned in, past midnight too', async () => {
  const at = async (day: number, hour: number) => {
    shop.at(new Date(2026, 2, day, hour))
    owner = (await shop.call('auth', 'login', { username: 'owner', password })).token
  }
  const ask = (group: string, method: string, input: unknown) => shop.call(group, method, owner, input)
  const order = async (quantity: number) =>
    (await ask('orders', 'create', { items: itemsOf([ids.samosa, quantity]) })).id
  const pay = (serviceOrderId: number) => ask('sales', 'complete', { serviceOrderId })
  // The line is sent back under its own id with the new quantity. A tea is added each time, so the
  // order changes in more than the samosas.
  const edit = async (orderId: number, quantity: number) => {
    const [line] = (await ask('orders', 'get', orderId)).items
    const items = [{ lineId: line.id, quantity }, ...itemsOf([ids.tea, 1])]
    return ask('orders', 'update', { orderId, reason: 'Asked', items })
  }
  const date = '2026-03-07'
  // As the page does: what it read, with what was typed. Answers the variance.
  const count = async (typed = {}) => {
    // The line goes back as it was read, with the typed fields laid over it. With nothing typed,
    // the earlier count must keep its meaning.
    const { lines } = await ask('preparedMenu', 'get', { date })
    const saved = { businessDate: date, lines: [{ ...lines[0], ...typed }] }
    return (await ask('preparedMenu', 'save', saved)).lines[0].varianceQuantity
  }
  const submit = () => ask('preparedMenu', 'submit', { businessDate: date })
  const reopen = async () => {
    const { reportId } = await ask('preparedMenu', 'get', { date })
    await ask('preparedMenu', 'reopen', { reportId, reason: 'A note' })
  }
  const figures = async () => {
    const [line] = (await ask('preparedMenu', 'get', { date })).lines
    return [line.preparedQuantity, line.soldQuantity, line.expectedRemaining, line.physicalRemaining]
  }
  const carriedIn = async () => (await ask('preparedMenu', 'get', {})).lines[0].carriedInQuantity

  await at(7, 21)
  await ask('preparedMenu', 'produce', { menuItemId: ids.samosa, quantity: 10 })
  const early = await order(4)
  // The open order of 4 counts as taken: 10 − 4 = 6 are expected, and 5 were counted.
  assert.equal(await count({ physicalRemaining: 5, disposition: 'carry_forward' }), -1)
  await submit()
  const late = await ask('preparedMenu', 'produce', { menuItemId: ids.samosa, quantity: 5 })
  assert.equal(late.available, 15, 'an order reserves nothing')
  await edit(early, 3)
  await ask('sales', 'complete', { items: itemsOf([ids.samosa, 1]) })
  const { saleId } = await ask('sales', 'complete', { items: itemsOf([ids.samosa, 2]) })
  const served = await order(3)
  // The count of 5 moves with what came after it: 5 more made, 1 given back by the smaller order,
  // then 1, 2 and 3 taken, which makes 5 again. The 4 sold are the 3 of the early order and the
  // single sale.
  assert.deepEqual(await figures(), [15, 4 + 2 + 3, 6, 5])

  await at(8, 1)
  assert.equal(await carriedIn(), 5)
  await pay(early)
  // After midnight an order may shrink but not grow. Going from 3 to 2 gives one piece back to the
  // day it came from, so 6 are carried in.
  await refuses(edit(served, 4), /^Samosa: this Commande was sent on an earlier day .* Send a new Commande for it\.$/)
  await edit(served, 2)
  assert.equal(await carriedIn(), 6)
  await pay(served)
  await reopen()
  // Saving the unchanged line again must not treat the corrected figure as a new count, or the
  // later changes would be reckoned in twice.
  assert.equal(await count(), -1, 'as it stood')
  await submit()
  assert.equal(await carriedIn(), 6)
  await ask('control', 'voidSale', { saleId, reason: 'Entered twice', password })
  // Voiding the sale of 2 raises the leftovers from 6 to 8. The sold figure falls to 6, so 15 − 6
  // = 9 are expected, and the variance stays at −1.
  assert.deepEqual([await carriedIn(), ...(await figures())], [8, 15, 4 + 2, 9, 8])

  await reopen()
  // A newly typed number is a new count: it is taken as it stands, and the 9 found match the 9
  // expected.
  assert.equal(await count({ physicalRemaining: 9 }), 0)
  await submit()
  assert.equal(await carriedIn(), 9)
})

test('what was chosen for leftovers is proposed at the next count, and nothing is before the first', async () => {
  const ask = (method: string, input: object) => shop.call('preparedMenu', method, owner, input)
  // The days are saved out of order, so the proposal has to go by the business date and not by
  // which report was saved last.
  for (const [businessDate, disposition] of [
    ['2026-04-01', 'carry_forward'],
    ['2026-04-05', 'manual'],
    ['2026-04-03', 'expires_today'],
  ])
    await ask('save', { businessDate, lines: [{ menuItemId: ids.samosa, disposition }] })
  const days = ['2026-03-01', '2026-04-01', '2026-04-02', '2026-04-04', '2026-04-09']
  // A day with a saved choice shows its own, and another takes the nearest earlier one: 2 April
  // follows the 1st, 4 April the 3rd. 1 March lies before the first count and gets the default.
  const proposed = days.map(async (date) => (await ask('get', { date })).lines[0].disposition)
  assert.deepEqual(await Promise.all(proposed), [
    'expires_today',
    'carry_forward',
    'carry_forward',
    'expires_today',
    'manual',
  ])
})
