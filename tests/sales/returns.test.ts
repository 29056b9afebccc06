/*
 * Covers what happens to stock, money and records when goods come back, a sale is voided or a
 * receipt is looked up. One counter is opened for all the tests, which run in order, so rules that
 * a test changes are set back at its end and stock is compared with a reading taken earlier in the
 * same test. Most tests sell something, use the back helper that comes with the sale to build a
 * return, then read the ledger, the events or the refund. The last one restarts the shop to see
 * that stored refunds survive.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { password, refuses } from '../support/business.ts'
import { lastAudit } from '../support/cafe.ts'
import { type Counter, cash, openCounter } from '../support/counter.ts'

/**
 * Filled before the first test, so tests take what they need from it inside their bodies, not at
 * the top of the file.
 */
let counter: Counter
before(async () => {
  counter = await openCounter(new Date('2026-03-05T12:00:00Z'))
})
after(() => counter.shop.stop())

const onCredit = (...payments: object[]) => ({ customerCredit: true, creditCustomerName: 'Jean', payments })
const typesOf = (events: { type: string }[]) => events.map(({ type }) => type)
/**
 * Leaves out the sale's own movements, so an empty list means that nothing has come back.
 * Quantities are in the base unit, then in the unit sold.
 */
const ledgerOf = (saleId: number) =>
  counter.shop
    .sql("SELECT * FROM inventory_movements WHERE sale_id = ? AND movement_type <> 'SALE' ORDER BY id", saleId)
    .map((row) => [row.movement_type, row.quantity_delta, row.display_quantity, row.unit_cost, row.reason])

test('goods go back to the shelf in their own unit, are written off, or leave the stock alone', async () => {
  const { shop, product, sell, beans, asGrace, asOwner, stockOf } = counter
  const water = await product('Water', { costPrice: 200, sellingPrice: 300, openingStock: 100 })
  // Saving a conversion returns the product's list of units, from which the new one is picked by
  // name.
  const soldIn = async (displayUnit: string, conversion: object) =>
    (await shop.asOwner('products', 'saveUnitConversion', { displayUnit, ...conversion })).find(
      (unit: { displayUnit: string }) => unit.displayUnit === displayUnit,
    )
  const box = await soldIn('box', { productId: water, factorToBase: 12, sellingPrice: 3400 })
  // Four boxes of 12 take 48 of the 100 bottles and leave 52.
  const { saleId, saleNumber, back } = await sell(water, 4, {}, box)
  await refuses(asGrace('returnSale', back(0.5)), 'Water return quantity must be a whole number for box')
  // An unknown condition counts as fit for the shelf and adds 12, which gives 64. Damaged goods
  // come in and go out again, so the loss is on record with no change in stock. With no_restock
  // there is no movement at all, yet the box is refunded like the others.
  for (const condition of ['whatever', 'damaged', 'no_restock']) await asGrace('returnSale', back(1, {}, condition))
  assert.equal(stockOf(water), 64)
  assert.deepEqual(ledgerOf(saleId), [
    ['CUSTOMER_RETURN', 12, 1, 200, 'Customer return R-20260305-000001'],
    ['CUSTOMER_RETURN', 12, 1, 200, 'Damaged customer return R-20260305-000002'],
    ['DAMAGE', -12, -1, 200, 'Damaged customer return R-20260305-000002'],
  ])
  // Spaces around a typed number are ignored, but its case is not, as the lower-case lookup below
  // shows.
  const found = await asGrace('saleLookup', { saleNumber: ` ${saleNumber} ` })
  assert.partialDeepStrictEqual(found, {
    status: 'completed',
    items: [{ unit: 'box', returnedQuantity: 3, returnableQuantity: 1 }],
    returns: [{ returnNumber: 'R-20260305-000003', totalRefund: 3400, createdBy: 'grace' }],
  })
  // Searches the whole reply, names of fields included, so that no cost reaches a salesperson. The
  // owner does see it: 12 bottles at 200 are 2,400 a box.
  assert.doesNotMatch(JSON.stringify(found), /cost/i)
  assert.equal((await asOwner('saleLookup', { saleNumber })).items[0].unitCost, 2400)
  await refuses(asGrace('saleLookup', { saleNumber: saleNumber.toLowerCase() }), 'Sale not found')

  // Once the product is a menu item, even a return marked restock pays back without touching stock
  // or ledger.
  shop.sql("UPDATE products SET item_type = 'menu' WHERE id = ?", water)
  await asGrace('returnSale', back(1, {}, 'restock'))
  assert.deepEqual([stockOf(water), ledgerOf(saleId).length], [64, 3])

  // Sold as 0.333 kg, and written off as 0.333333.
  const third = await sell(beans, 1, {}, await soldIn('cup', { productId: beans, factorToBase: 0.333333 }))
  // Read after the sale, so the goods coming in and their write-off must cancel out exactly. A
  // different rounding of the two would leave a trace of beans here.
  const left = stockOf(beans)
  await asGrace('returnSale', third.back(1, {}, 'damaged'))
  assert.equal(stockOf(beans), left)
})

test('an egg of a tray comes back whole, however its part of the tray is typed, and is sold again', async () => {
  const { shop, product, sell, asGrace, stockOf } = counter
  const eggs = await product('Eggs', { costPrice: 100, sellingPrice: 150, openingStock: 30 })
  const conversion = { productId: eggs, displayUnit: 'tray', factorToBase: 30, sellingPrice: 4200 }
  const { back } = await sell(eggs, 1, {}, (await shop.asOwner('products', 'saveUnitConversion', conversion)).at(-1))
  // The stock after each return is in eggs. 0.033 of 30 is 0.99 and counts as one, and even 0.01,
  // a third of an egg, brings back a whole one. The last part is 24.81 but brings 24, all that is
  // left of the tray. Rounding it to 25 would return 31 eggs.
  for (const [part, stock] of [
    [0.033, 1],
    [0.03, 2],
    [0.01, 3],
    [0.1, 6],
    [0.827, 30],
  ] as const) {
    await asGrace('returnSale', back(part))
    assert.equal(stockOf(eggs), stock, String(part))
  }
  // Selling all 30 shows that no fraction was lost on the way.
  await sell(eggs, 30)
  assert.equal(stockOf(eggs), 0)
})

test('the number on a receipt leads to each sale that bears it, at whichever computer it was printed', async () => {
  const { shop, sell, bread, asGrace } = counter
  // One to four loaves at 900 give each sale a total of its own, by which the cases below tell
  // them apart.
  const [own, arrived, third, longer] = [
    await sell(bread, 1),
    await sell(bread, 2),
    await sell(bread, 3),
    await sell(bread, 4),
  ]
  const number = own.saleNumber
  // Two sales get the number with a device ending, the second with a counter as well. The last
  // gets a longer number that merely begins the same and must not count as a namesake.
  for (const [{ saleId }, ending] of [
    [arrived, '-4f9c1a'],
    [third, '-4f9c1a-2'],
    [longer, '1'],
  ] as const)
    shop.sql('UPDATE sales SET sale_number = ? WHERE id = ?', number + ending, saleId)
  // This computer's own ending is the first six characters of its device id.
  const [{ device }] = shop.sql('SELECT substr(local_device_id, 1, 6) AS device FROM mobile_sync_state')
  const cases: [typed: string, total: number, others: number[]][] = [
    [number, 900, [1800, 2700]],
    [`${number}-4f9c1a`, 1800, [900, 2700]],
    [`${number}-${device}`, 900, [1800, 2700]], // a copy that was printed where another sale had the number
    [`${number}1`, 3600, []],
  ]
  for (const [saleNumber, total, others] of cases) {
    const found = await asGrace('saleLookup', { saleNumber })
    const totals = found.namesakes.map((sale: { total: number }) => sale.total)
    assert.deepEqual([found.total, totals], [total, others], saleNumber)
  }
  // An unknown device, an ending left empty and a number cut short find nothing, so a lookup never
  // settles for a near match.
  for (const saleNumber of [`${number}-000000`, `${number}-`, number.slice(0, 10)])
    await refuses(asGrace('saleLookup', { saleNumber }), 'Sale not found')
})

test('a refused return leaves nothing behind', async () => {
  const { shop, sell, beans, asGrace, setRules, told } = counter
  const { saleId, back } = await sell(beans, 0.3)
  const other = await sell(beans, 1)
  // Leaves 0.2 of the 0.3 kg to return, the limit that 0.201 goes just beyond.
  await asGrace('returnSale', back(0.1))
  // Names the same line twice. Each 0.1 would fit by itself, so the duplicate has to be noticed as
  // such.
  const twice = { items: [...back(0.1).items, ...back(0.1).items] }
  // Carries a line of the other sale under this sale's id.
  const strangers = { items: other.back(0.1).items }
  const cases: [method: string, input: object, message: string][] = [
    ['previewReturn', { saleId: 'first' }, 'Choose a sale'],
    ['previewReturn', { saleId: 999 }, 'Only completed sales can be returned'],
    ['previewReturn', { saleId, items: Array(201).fill({}) }, 'Too many refund lines'],
    ['previewReturn', back(0.1, twice), 'Invalid or duplicate refund line'],
    ['previewReturn', back(0.1, strangers), 'Refund quantity exceeds the original sale'],
    ['previewReturn', back(0.201), 'Refund quantity exceeds the original sale'],
    ['returnSale', back(0.1, { saleId: 999 }), 'Sale not found'],
    ['returnSale', back(0.1, { items: [] }), 'Choose at least one item to return'],
    ['returnSale', back(0.1, { refundMethod: 'card' }), 'Selected payment method is disabled'],
    ['returnSale', back(0.1, { reason: '' }), 'Return reason is required'],
    ['returnSale', back(0.1, strangers), 'A selected sale item was not found'],
    ['returnSale', back(0.1, twice), 'Invalid or duplicate refund line'],
    ['returnSale', back(-1), 'Beans return quantity must be greater than zero'],
    ['returnSale', back(0.201), 'Beans: only 0.2 can still be returned'],
    ['returnSale', back(0.1), 'Open a cashier shift before paying a cash refund'],
    ['returnSale', back(0.2), 'Username is required'],
    [
      'returnSale',
      back(0.2, { ownerApproval: { username: 'grace', password } }),
      'Owner approval credentials are invalid',
    ],
  ]
  shop.sql("UPDATE payment_methods SET is_active = 0 WHERE code = 'card'")
  // Beans cost 1,600 a kilo, so returning 0.1 refunds exactly 160. That needs no approval and gets
  // as far as the missing shift, while 0.2 refunds 320 and is stopped for the owner's credentials
  // first.
  setRules('require_shift_before_sale = 1, refund_approval_threshold = 160')
  // Collects the events sent meanwhile. There must be none, or other devices would hear of returns
  // that never happened.
  const events = await told(async () => {
    for (const [method, input, message] of cases) await refuses(asGrace(method, input), message)
  })
  assert.deepEqual(events, [])
  // Only cash needs a till.
  await asGrace('returnSale', back(0.2, { refundMethod: 'momo', ownerApproval: { username: 'owner', password } }))
  // The first return and the approved one are the only rows, so no refusal left a return behind.
  assert.deepEqual(shop.sql('SELECT total_refund, approved_by FROM sale_returns WHERE sale_id = ?', saleId), [
    { total_refund: 160, approved_by: null },
    { total_refund: 320, approved_by: 1 },
  ])
  // The shared counter needs its usual rules again, or the cash refunds in the next tests would
  // ask for a shift.
  setRules('require_shift_before_sale = 0, refund_approval_threshold = 50000')
})

test('a refund ends the debt first, and other devices hear of it after its stock', async () => {
  const { shop, sell, bread, asOwner, told } = counter
  // Ten loaves cost 9,000, of which 2,500 is paid and 6,500 owed. Returning eight is worth 7,200:
  // the debt goes first and 700 is left to hand out.
  const { saleId, back } = await sell(bread, 10, onCredit(cash(2500)))
  let made: unknown
  // The wrapper returns the events, so the result of the return is kept through an assignment.
  const events = await told(async () => (made = await asOwner('returnSale', back(8))))
  assert.partialDeepStrictEqual(made, {
    totalRefund: 7200,
    creditAdjustment: 6500,
    cashRefundAmount: 700,
    outstanding: 0,
  })
  assert.deepEqual(typesOf(events), ['inventory.adjustment_posted', 'sale.return_posted'])
  const paidAtOnce = await sell(bread, 2)
  await asOwner('returnSale', paidAtOnce.back(1))
  // A partly returned sale counts as paid, whether its debt was ended by the return or it never
  // had one.
  for (const id of [saleId, paidAtOnce.saleId])
    assert.equal((await shop.asOwner('sales', 'get', id)).settlementStatus, 'paid')
})

test('a void puts back what the sale took, while nothing hangs on the sale', async () => {
  const { shop, sell, bread, asGrace, asOwner, stockOf, told } = counter
  const voiding = (saleId: number, fields = {}) => ({ saleId, reason: 'Rung up twice', password, ...fields })
  const returned = await sell(bread, 2)
  await asGrace('returnSale', returned.back(1))
  const deposited = await sell(bread, 1, onCredit(cash(100)))
  // Read after the two helper sales and before the one to be voided, so the void must lead back to
  // exactly this figure.
  const stock = stockOf(bread)
  // Sold on credit with no payment at all, since one deposit would already block the void.
  const { saleId, saleNumber, back } = await sell(bread, 4, onCredit())
  await refuses(asGrace('voidSale', voiding(saleId)), 'Access denied')
  const cases: [input: object, message: string | RegExp][] = [
    [voiding(saleId, { reason: '' }), 'Void reason is required'],
    [voiding(saleId, { password: 'guess' }), 'Owner password is incorrect'],
    [voiding(999), 'Sale not found'],
    [voiding(returned.saleId), /^A sale with returns cannot be voided/],
    [voiding(deposited.saleId), /^A customer-credit sale with payments cannot be voided/],
  ]
  for (const [input, message] of cases) await refuses(asOwner('voidSale', input), message)

  const events = await told(() => asOwner('voidSale', voiding(saleId)))
  assert.deepEqual(typesOf(events), ['inventory.adjustment_posted', 'sale.void_posted'])
  // Local ids differ between devices, so the event must carry the global id. The map stores local
  // ids as text, hence the conversion.
  const [{ global_id }] = shop.sql(
    "SELECT global_id FROM sync_entity_map WHERE entity_type = 'sale' AND local_id = ?",
    String(saleId),
  )
  assert.deepEqual(events[1]?.payload, { sale_id: global_id, reason: 'Rung up twice' })
  assert.deepEqual([stockOf(bread), ledgerOf(saleId)], [stock, [['CUSTOMER_RETURN', 4, 4, 600, `Void ${saleNumber}`]]])
  assert.partialDeepStrictEqual(await asGrace('saleLookup', { saleNumber }), { status: 'voided', outstanding: 0 })
  // A void is final: a second one would put the four loaves back twice, and a return would refund
  // goods already given back.
  await refuses(asOwner('voidSale', voiding(saleId)), 'Sale is not eligible for voiding')
  await refuses(asOwner('returnSale', back(1)), 'Only completed sales can be returned')
  // The receipt of a voided sale can still be reprinted, and the reprint is logged.
  assert.deepEqual(await asGrace('recordReprint', { saleId }), { id: 1 })
  assert.deepEqual(lastAudit(shop, 'RECEIPT_REPRINTED'), { saleNumber })
  await refuses(asGrace('recordReprint', { saleId: 999 }), 'Sale not found')
})

test('piece by piece a line pays back exactly what it cost, as previewed, and a restart leaves it so', async () => {
  const { shop, product, sell, asGrace, grace } = counter
  // Returns a line one piece at a time and gives gross and tax for each. It ends by trying one
  // piece too many, so the count passed in must be the whole line.
  async function singly({ back }: Awaited<ReturnType<typeof sell>>, pieces: number): Promise<number[][]> {
    const refunds = []
    for (let piece = 0; piece < pieces; piece++) {
      // The preview has to come first, because the return changes what is left to refund.
      const preview = await asGrace('previewReturn', back(1))
      const { taxNetRefund: net, taxRefund: tax, totalRefund: gross } = await asGrace('returnSale', back(1))
      assert.deepEqual({ net, tax, gross }, preview)
      refunds.push([gross, tax])
    }
    await refuses(asGrace('returnSale', back(1)), /only 0 can still be returned$/)
    return refunds
  }
  const profile = async (ratePercent: number) => ({
    taxProfileId: (await shop.asOwner('tenders', 'saveTaxProfile', { name: `${ratePercent}%`, ratePercent })).id,
  })
  const cheap = (name: string, sellingPrice: number) => product(name, { costPrice: 0, sellingPrice, openingStock: 9 })
  const sweet = await cheap('Sweet', 75)
  const vat = await profile(18)
  const flat = await singly(await sell(sweet, 4, vat), 4)
  // Four at 75 plus 18% cost 300 + 54 = 354. A piece is 75 + 13.5, rounded to 89 with 14 tax.
  // Three take 267 and 42, and the last gets the remaining 87 and 12.
  assert.deepEqual(flat, [...Array(3).fill([89, 14]), [87, 12]])
  const rest = await singly(await sell(await cheap('Gum', 7), 4, vat), 4)
  // Here rounding goes the other way: 28 + 5 = 33, less three times 8, leaves 9 with 2 tax.
  assert.deepEqual(rest, [...Array(3).fill([8, 1]), [9, 2]], 'the last one pays back what the others left')
  // Each 1 + 0.5 is rounded to 2, so nothing is left for the last.
  const tiny = await singly(await sell(await cheap('Match', 1), 4, await profile(50)), 4)
  assert.deepEqual(tiny.flat(), [2, 1, 2, 1, 2, 0, 0, 0])

  // With an inclusive price the tax is part of the 75, so nothing is added on top.
  const { id: groupId } = await shop.asOwner('taxPolicy', 'saveGroup', {
    name: 'Standard',
    treatment: 'STANDARD_RATED',
    priceMode: 'inclusive',
    effectiveFrom: '2026-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps: 1800 }],
  })
  await shop.asOwner('taxPolicy', 'assign', { scope: 'product', scopeId: sweet, groupId })
  // The amount is that of the three sweets sold next, and the sale passes on the digest of this
  // preview.
  const { digest } = await shop.call('taxPolicy', 'previewCart', grace, {
    lines: [{ productId: sweet, amountMinor: 225 }],
  })
  const frozen = await singly(await sell(sweet, 3, { structuredTaxDigest: digest }), 3)
  // The tax within 225 is 34. Each piece rounds to 11, and the last takes the other 12.
  assert.deepEqual(frozen.flat(), [75, 11, 75, 11, 75, 12])

  // Beside them a return as versions before taxes wrote it, which a start completes.
  const lines = () => shop.sql('SELECT * FROM sale_return_items')
  const written = lines()
  shop.sql('UPDATE sale_returns SET tax_net_refund = 0, tax_gross_refund = 0 WHERE id = 1')
  shop.sql('UPDATE sale_return_items SET tax_net_total = 0, tax_gross_total = 0 WHERE return_id = 1')
  await shop.restart()
  // Compares all the lines, so the emptied ones must be filled with the same amounts and the
  // others left alone.
  assert.deepEqual(lines(), written)
})
