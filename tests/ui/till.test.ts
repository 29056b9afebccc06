/*
 * Exercises the rules of the till on plain values: filling a cart, finding goods, settling a sale,
 * and showing taxes and foreign money. Products come from one builder, become cart lines through
 * the cart functions, and those lines or whole carts go on to the price and tax checks. Payment
 * forms are built the same way, each function taking a form and returning the next one. Many cases
 * start from the same cart or form, so the functions must return new values and leave what they
 * were given unchanged.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { lacksDefaultTax } from '../../src/shared/tax/flat.ts'
import { findByCode } from '../../src/ui/kit/productSearch.ts'
import {
  type CartLine,
  checkPrice,
  decimalsOf,
  quantityStep,
  type SellableProduct,
  sellableLimit,
  settingQuantity,
  settingUnit,
  typedQuantity,
  withNews,
  withPrice,
  withProduct,
  withQuantity,
  withUnit,
} from '../../src/ui/selling/checkout/cart.ts'
import { categoriesOf, isNameOfGoods, matching, refreshed } from '../../src/ui/selling/checkout/catalogue.ts'
import { withoutNames, withoutOne } from '../../src/ui/selling/checkout/leftOut.ts'
import { formatLineUnitPrice, formatOriginalMoney, netMoney } from '../../src/ui/selling/checkout/receipt.ts'
import {
  customerTotal,
  emptySettlement,
  flatTaxTotals,
  paymentsOf,
  profilesInForce,
  type SettlementForm,
  settlementCheck,
  taxingProfiles,
  withCredit,
  withNextPayment,
  withSplit,
} from '../../src/ui/selling/checkout/settlement.ts'

/**
 * Builds a product of which 30 pieces are in stock, sold singly or in crates of 12. The unit and
 * price in the fields also reach the base option, but the crate stays at 11000. The fields are
 * spread last, so unit options passed in replace both of these.
 */
function product(fields: Partial<SellableProduct> = {}): SellableProduct {
  const { unit = 'pcs', sellingPrice = 1000 } = fields
  const base = { unitId: null, displayUnit: unit, baseUnit: unit, factorToBase: 1, sellingPrice, isBase: true }
  const crate = { ...base, unitId: 7, displayUnit: 'crate', factorToBase: 12, sellingPrice: 11000, isBase: false }
  // The sellable maximum follows the stock that was passed. The test is for undefined, because a
  // null stock has to stay null and not become 30.
  return {
    id: 1,
    name: 'Soap',
    sku: null,
    barcode: null,
    itemType: 'retail',
    preparationStation: 'Kitchen / Chef',
    unit,
    costPrice: null,
    sellingPrice,
    stockQuantity: 30,
    lowStockThreshold: null,
    minSellPrice: null,
    maxSellPrice: null,
    productionMode: 'made_to_order',
    isActive: 1,
    category: null,
    unitOptions: [base, crate],
    maxSellQuantity: fields.stockQuantity === undefined ? 30 : fields.stockQuantity,
    available: true,
    ...fields,
  }
}
/**
 * Looks at the first line only, and gives undefined for an empty cart.
 */
const quantity = (cart: readonly CartLine[]) => cart[0]?.quantity

test('quantities move in steps of what can be sold, and never beyond the stock', () => {
  // A product that is added for the first time starts at 1, which the steps below build on. The
  // second argument of the cart functions is the product's id, not a place in the cart.
  const soap = withProduct([], product())
  assert.equal(quantity(withProduct(soap, product())), 2)
  // Pieces are cut to whole ones, so 2.5 becomes 2, and 31 is held at the stock of 30. A quantity
  // of 0 removes the line.
  assert.equal(quantity(withQuantity(soap, 1, 2.5)), 2)
  assert.equal(quantity(withQuantity(soap, 1, 31)), 30)
  assert.deepEqual(withQuantity(soap, 1, 0), [])

  const milk = withProduct([], product({ unit: 'litre' }))
  // Litres move by a tenth, from 1 to 1.1, unless the amount to add is given, as the 1 that leads
  // to 2. The product added here is counted in pieces, so the step comes from the line already in
  // the cart.
  assert.deepEqual([quantity(withProduct(milk, product())), quantity(withProduct(milk, product(), 1))], [1.1, 2])

  const sand = withProduct([], product({ unit: 'ton' }))
  // A press adds a whole ton, yet a part of one can still be typed.
  assert.deepEqual([quantity(withProduct(sand, product())), quantity(withQuantity(sand, 1, 1.5))], [2, 1.5])

  // The usual first quantity of 1 gives way to the 0.4 in stock. Adding 0.1 to 0.2 in binary
  // floating point leaves a tail, so the sum has to be rounded.
  const flour = withProduct([], product({ unit: 'kg', stockQuantity: 0.4 }))
  assert.equal(quantity(flour), 0.4, 'less than one kilo is left')
  assert.equal(quantity(withProduct(withQuantity(flour, 1, 0.2), product())), 0.3, 'not 0.30000000000000004')

  // The number 5 is carried over to the new unit and then limited: 30 / 12 is 2.5, hence 2 crates.
  // The price is the crate's own 11000, not 12 times 1000.
  const crates = withUnit(withQuantity(soap, 1, 5), 1, 7)
  assert.equal(quantity(crates), 2, 'thirty pieces are two whole crates')
  assert.deepEqual([crates[0]?.actualUnitPrice, crates[0]?.standardUnitPrice], [11000, 11000])

  // With 100 eggs and 30 to a tray, three trays take 90 and a fourth would need 120, so adding at
  // 3 changes nothing. Half a tray is 15 whole eggs and may be typed, although a press moves by a
  // full tray.
  const tray = { unitId: 8, displayUnit: 'tray', baseUnit: 'pcs', factorToBase: 30, sellingPrice: 5000, isBase: false }
  const eggs = product({ unitOptions: [tray], stockQuantity: 100 })
  const trays = withUnit(withProduct([], eggs), 1, 8)
  assert.equal(quantity(withProduct(trays, eggs)), 2, 'another tray, not a tenth of one')
  assert.equal(quantity(withProduct(withQuantity(trays, 1, 3), eggs)), 3, 'the last ten eggs are no tray')
  assert.equal(quantity(withQuantity(trays, 1, 0.5)), 0.5, 'half a tray was typed')
  const maize = product({ unit: 'kg', stockQuantity: 1264.2 })
  // The limit of 1.2642 tonnes is cut to three decimals.
  assert.equal(sellableLimit(maize, { displayUnit: 'tonne', factorToBase: 1000 }), 1.264, 'tonnes are weighed')

  // Changing the unit gives back the new cart together with a reason if the quantity had to be
  // cut. Three pieces would become three crates, one more than the stock allows; two fit, so there
  // is no reason.
  const [cut, reason] = settingUnit(1, 7)(withQuantity(soap, 1, 3))
  assert.deepEqual([quantity(cut), reason?.[0]], [2, 'Quantity cannot exceed the available limit (2).'])
  assert.equal(settingUnit(1, 7)(withQuantity(soap, 1, 2))[1], undefined)

  const two = withUnit(withProduct(soap, product({ id: 2 })), 1, 7)
  assert.deepEqual([two[0]?.displayUnit, two[1]?.displayUnit], ['crate', 'pcs'], 'another product keeps its unit')

  // Eleven pieces make no crate of 12, so the limit is 0. The old cart is kept, since a quantity
  // of 0 would drop the line.
  const few = withProduct([], product({ stockQuantity: 11 }))
  const [kept, tooFew] = settingUnit(1, 7)(few)
  assert.deepEqual(
    [kept, tooFew?.[0]],
    [few, 'Quantity cannot exceed the available limit (0).'],
    'no crate can be sold',
  )
  // A stock of null means that no limit is known, not that nothing is left.
  const hidden = product({ stockQuantity: null })
  assert.equal(sellableLimit(hidden, { displayUnit: 'pcs', factorToBase: 1 }), Number.POSITIVE_INFINITY)

  const [pieces] = soap
  const [kilos] = flour
  assert.ok(pieces && kilos)
  // A refused text ends up as NaN here, which keeps it apart from a typed 0. The strict deepEqual
  // treats NaN as equal to itself.
  const typed = (texts: string[], line: CartLine) => texts.map((text) => Number(typedQuantity(text, decimalsOf(line))))
  // For pieces a comma groups thousands, so 1,250 is 1250. A decimal point is refused even in
  // 5.000, and so are a sign, an exponent and an empty field.
  assert.deepEqual(typed([' 3 ', '1,250', '5.000', '2.5', '-1', '1e2', '0', ''], pieces), [
    3,
    1250,
    ...Array(4).fill(NaN),
    0,
    NaN,
  ])
  // Where decimals are allowed, a comma may also mark them, so 1,5 is 1.5. Then 1,250 could be
  // read in two ways and is refused.
  assert.deepEqual(typed(['0.5', '1,5', '1,250'], kilos), [0.5, 1.5, NaN])
})

test('of goods that are kept by the piece no part is sold, in whichever unit it is typed', () => {
  // The second number of a case becomes factorToBase, the pieces in one unit. What counts is the
  // product: 12 times 2.5 is 30 and passes, while 12 times 2.3 is 27.6 and doesn't. Three thirds
  // come to 0.999999 and are not rounded up to a piece.
  const cases: [unit: string, inStock: number, quantity: number, refusal?: string][] = [
    ['m', 1, 7.5, 'This is 7.5 pcs. Whole numbers only.'],
    ['tray', 12, 2.5],
    ['tray', 12, 2.3, 'This is 27.6 pcs. Whole numbers only.'],
    ['third', 0.333333, 3, 'This is 0.999999 pcs. Whole numbers only.'],
    ['kg', 1.1, 10],
  ]
  for (const [displayUnit, factorToBase, typed, refusal] of cases) {
    const other = { unitId: 8, displayUnit, baseUnit: 'pcs', factorToBase, sellingPrice: 500, isBase: false }
    const [line] = withUnit(withProduct([], product({ unitOptions: [other], stockQuantity: 99 })), 1, 8)
    assert.ok(line)
    const [cart, reason] = settingQuantity(line, typed)([line])
    // A refused quantity leaves the line at the 1 it started with; an accepted one is stored
    // exactly as typed.
    assert.deepEqual([quantity(cart), reason?.[0]], [refusal ? 1 : typed, refusal], `${typed} ${displayUnit}`)
  }
  // A tenth of a litre is one whole piece when the litre holds 10, so the step may be 0.1. With 16
  // it would be 1.6 pieces, and the step falls back to 1.
  const [sachets, eggs] = [10, 16].map((factorToBase) => {
    const litre = { unitId: 8, displayUnit: 'litre', baseUnit: 'pcs', factorToBase, sellingPrice: 500, isBase: false }
    return withUnit(withProduct([], product({ unitOptions: [litre] })), 1, 8)[0]
  })
  assert.ok(sachets && eggs)
  assert.deepEqual([quantityStep(sachets), quantityStep(eggs)], [0.1, 1])
})

test('a changed price stays in the range of the product and has a reason', () => {
  const [fixed] = withProduct([], product())
  // The limits are set per piece but the line is sold by the crate, so they are multiplied by 12:
  // 900 and 1100 become 10800 and 13200. The cases below try both edges.
  const [ranged] = withUnit(withProduct([], product({ minSellPrice: 900, maxSellPrice: 1100 })), 1, 7)
  assert.ok(fixed && ranged)
  const [dish] = withProduct([], product({ itemType: 'menu' }))
  // Only a minimum is set here. That doesn't open the range upwards: 1200 is refused against a
  // standard price of 1000.
  const [atLeast] = withProduct([], product({ minSellPrice: 900 }))
  assert.ok(dish && atLeast)
  // The standard price typed again is no change and needs no reason. Without any limits another
  // price is refused, with a message of its own for menu items. A reason made of blanks counts as
  // none.
  const cases: [line: CartLine, typed: string, reason: string, problem: string | undefined][] = [
    [fixed, '', 'x', 'invalidPrice'],
    [fixed, '-1', 'x', 'invalidPrice'],
    [fixed, '1000', '', undefined],
    [fixed, '1200', 'x', 'priceOverrideNotConfigured'],
    [dish, '900', 'x', 'menuPriceOverrideNotConfigured'],
    [atLeast, '900', 'x', undefined],
    [atLeast, '1200', 'x', 'priceOutsideRange'],
    [ranged, '10800', 'x', undefined],
    [ranged, '10799', 'x', 'priceOutsideRange'],
    [ranged, '13201', 'x', 'priceOutsideRange'],
    [ranged, '12000.9', '  ', 'priceOverrideReasonRequired'],
  ]
  for (const [line, typed, reason, problem] of cases)
    assert.equal(checkPrice(line, typed, reason).problem, problem, `${typed} of ${line.standardUnitPrice}`)
  // Once the price is back at the crate's standard 11000, the reason passed along is dropped, as
  // nothing is overridden any more.
  const back = withPrice(withPrice([ranged], 1, 12000, 'Negotiated'), 1, 11000, 'Negotiated')
  assert.equal(back[0]?.priceOverrideReason, '')

  // The new price has to be put into the unit options as well, because they replace the ones the
  // builder would have made with 1500.
  const dearer = product({
    sellingPrice: 1500,
    unitOptions: fixed.product.unitOptions.map((unit) => ({ ...unit, sellingPrice: 1500 })),
  })
  // A line at the standard price follows the news to 1500. A negotiated 900 stays with its reason,
  // and only the standard price beside it moves.
  const [standard] = withNews([fixed], [dearer])
  const [agreed] = withNews(withPrice([fixed], 1, 900, 'Negotiated'), [dearer])
  assert.deepEqual([standard?.actualUnitPrice, standard?.standardUnitPrice], [1500, 1500])
  assert.deepEqual(
    [agreed?.actualUnitPrice, agreed?.standardUnitPrice, agreed?.priceOverrideReason],
    [900, 1500, 'Negotiated'],
  )
})

test('the catalogue is searched by name, code and scanner', () => {
  const goods = [
    product({ id: 1, name: 'ABC Soap', category: 'Washing' }),
    product({ id: 2, name: 'Rice', sku: 'xABC1', category: 'Food' }),
    product({ id: 3, name: 'Oil', barcode: 'ABC123', category: 'Food' }),
    product({ id: 4, name: 'Tea', itemType: 'menu', category: 'bar' }),
  ]
  const ids = (found: readonly SellableProduct[]) => found.map(({ id }) => id)
  // The text is trimmed, its case is ignored, and it may stand anywhere in the name, the SKU or
  // the barcode.
  assert.deepEqual(ids(matching(goods, 'all', '', ' abc ')), [1, 2, 3])
  assert.deepEqual(ids(matching(goods, 'retail', 'Food', '')), [2, 3])
  // A typed text searches all goods; the chosen type and category only decide the order. Products
  // 2 and 3 are retail food and lead, and the soap follows. For the same reason the soap is found
  // below while the menu is chosen.
  assert.deepEqual(ids(matching(goods, 'retail', 'Food', 'abc')), [2, 3, 1], 'what was chosen comes first')
  assert.deepEqual(ids(matching(goods, 'menu', '', 'soap')), [1])
  // Blanks alone are no search, so the type filters again.
  assert.deepEqual(ids(matching(goods, 'menu', '', ' ')), [4])
  // Capital letters sort before small ones, which puts bar last.
  assert.deepEqual(categoriesOf(goods, 'all'), ['Food', 'Washing', 'bar'])
  // A code has to match as a whole, though in either case, so abc finds nothing here while the
  // search above finds three.
  assert.deepEqual(
    [findByCode(goods, 'ABC123')?.id, findByCode(goods, 'XABC1')?.id, findByCode(goods, 'abc')],
    [3, 2, undefined],
  )
  const printed = product({ id: 8, barcode: '6 001234 567890' })
  // Spaces are ignored on both sides, in the stored barcode as well as in the scanned one.
  assert.deepEqual([findByCode([printed], '6001234567890')?.id, findByCode(goods, 'ABC 123')?.id], [8, 3])
  const basket = product({ id: 9, name: 'Basket', sku: '6001234567890' })
  const soap = product({ id: 10, barcode: '6001234567890', sku: 'ORVA-000010' })
  assert.equal(findByCode([{ ...printed, barcode: '12345' }], '0012345')?.id, 8, 'a spreadsheet has dropped the zeros')
  // The basket stands first in the list and carries the same digits as its SKU, so taking the
  // first match of either kind would sell the wrong product.
  assert.equal(findByCode([basket, soap], '6001234567890')?.name, 'Soap', 'a barcode comes before a code of our own')
  const shelf = [...goods, product({ name: 'Salt 500 g', available: false })]
  // A word of a name is enough, but a code isn't: abc12 occurs only in a barcode. Salt is in the
  // list but not available.
  const names = ['soap', 'abc soap', 'abc12', 'salt', 'honey'].filter((text) => isNameOfGoods(shelf, text))
  assert.deepEqual(names, ['soap', 'abc soap'], 'nobody can press what is unknown or sold out')
  // Products 2 and 3 were asked for again. Product 2 didn't come back and is removed, 3 is
  // replaced, and 4 is replaced too although it wasn't asked for. Product 1 is left alone, and the
  // order stays.
  const sold = refreshed(goods, [2, 3], [product({ id: 3, stockQuantity: 2 }), product({ id: 4, available: false })])
  assert.deepEqual([ids(sold), sold[1]?.stockQuantity, sold[2]?.available], [[1, 3, 4], 2, false])
})

test('a text that led to nothing is forgotten once it has led somewhere', () => {
  const bread = product({ name: 'Brown bread 500 g', barcode: '6001234567890' })
  // The two flags say whether scanning the bread, and pressing a product found by the search,
  // clear the text. Words go once any search has led to a product, even a misspelt riec after
  // bread. Digits may be the code of something else, so they stay unless they were the search
  // itself, like 7890, or are the barcode of the product.
  const cases: [text: string, search: string, scanned: boolean, pressed: boolean][] = [
    ['6001234567890', '', true, false], // another computer has added it
    ['riec', 'bread', false, true],
    ['bread 500 g', 'bread', false, true],
    ['5449000000996', 'bread', false, false],
    ['500', 'bread', false, false], // a shop's own code
    ['7890', '7890', false, true],
  ]
  for (const [what, search, scanned, pressed] of cases) {
    const list = [{ what, reason: 'Not found', byHand: false, isNext: false }]
    // The list has one entry, so an empty result means that it was forgotten.
    const isForgotten = [withoutOne(list, bread), withoutNames(list, search)].map(({ length }) => length === 0)
    assert.deepEqual(isForgotten, [scanned, pressed], `${what}, ${search}`)
  }
})

test('a sale is settled by one payment, by several, or later', () => {
  const total = 12500
  const methods = (['cash', 'momo', 'card'] as const).map((code) => ({ code, label: code, isActive: 1 as const }))
  // The blanks around the reference are there to be trimmed, which the check of R1 below relies
  // on.
  const row = (method: 'cash' | 'momo' | 'card', amount: string) => ({ method, amount, reference: ' R1 ' })
  const form = (changes: Partial<SettlementForm>) => ({ ...emptySettlement(), ...changes })
  const split = (...rows: SettlementForm['rows']) => form({ split: true, rows })
  // What remains never falls below 0, even when 13000 is paid on 12500. A split without rows is
  // refused, but on credit it simply leaves everything owed. A row of 0 is a problem even on
  // credit, and so is a fraction, whatever the sum.
  const cases: [form: SettlementForm, problem: string | undefined, remaining: number][] = [
    [form({}), undefined, 0],
    [split(row('cash', '5000'), row('momo', '7500')), undefined, 0],
    [split(row('cash', '5000'), row('momo', '7000')), 'paymentMustMatchTotal', 500],
    [split(row('cash', '5000'), row('momo', '8000')), 'paymentExceedsTotal', 0],
    [split(row('cash', '5000'), row('cash', '5000')), 'paymentMethodDuplicate', 2500],
    [split(row('cash', '5000.5'), row('momo', '7500')), 'paymentAmountInvalid', 0],
    [split(), 'paymentAmountInvalid', 12500],
    [form({ credit: true }), undefined, 12500],
    [form({ credit: true, initialAmount: '12500' }), undefined, 0],
    [form({ credit: true, initialAmount: '12501' }), 'paymentExceedsTotal', 0],
    [{ ...split(row('cash', '4000')), credit: true }, undefined, 8500],
    [{ ...split(), credit: true }, undefined, 12500],
    [{ ...split(row('cash', '0')), credit: true }, 'unpaidIsOwed', 12500],
  ]
  for (const [typed, problem, remaining] of cases) {
    const check = settlementCheck(typed, total)
    assert.deepEqual([check.problem, check.remaining], [problem, remaining], JSON.stringify(typed))
  }
  // An unsplit form holds no amount; the full total is filled in when the payments are read. With
  // a total of 0 no payment is made at all.
  assert.deepEqual(paymentsOf(form({}), total), [{ method: 'cash', amount: total, reference: '' }])
  assert.deepEqual(paymentsOf(form({}), 0), [], 'a free item is paid with nothing')
  assert.deepEqual(paymentsOf(form({ credit: true }), total), [])
  assert.deepEqual(paymentsOf(split(row('momo', '5000')), total), [{ method: 'momo', amount: 5000, reference: 'R1' }])

  // The next payment takes the first method not yet used, here cash, and the open rest: 12500 less
  // 9000 is 3500.
  const begun = withNextPayment(
    { ...withSplit(form({ method: 'momo' }), true, methods, total), rows: [row('momo', '9000')] },
    methods,
    total,
  )
  assert.deepEqual(paymentsOf(begun, total)[1], { method: 'cash', amount: 3500, reference: '' })
  // On credit, ending the split adds the rows up, 3000 and 2000, into one first payment under the
  // method of the first row.
  const ended = withSplit({ ...split(row('cash', '3000'), row('card', '2000')), credit: true }, false, methods, total)
  assert.deepEqual([ended.initialAmount, ended.initialMethod, ended.rows], ['5000', 'cash', []])
  // Without credit the sum must not be carried over, or a later switch to credit would count 5000
  // as already received. Only the method survives.
  const undone = withSplit(split(row('momo', '3000'), row('card', '2000')), false, methods, total)
  assert.deepEqual(
    [undone.method, undone.initialAmount],
    ['momo', '0'],
    'of a debt that is chosen now, nothing is paid',
  )
})

test('credit leaves something to owe, and no payment that was taken is forgotten', () => {
  const total = 15100
  const methods = (['cash', 'momo'] as const).map((code) => ({ code, label: code, isActive: 1 as const }))
  const split = withSplit(emptySettlement(), true, methods, total)
  // Changes the row at one place and copies the rest of the form, so the forms below can share
  // their beginnings.
  const typed = (form: SettlementForm, place: number, changes: object) => ({
    ...form,
    rows: form.rows.map((row, at) => (at === place ? { ...row, ...changes } : row)),
  })
  // Clearing preset marks the amount as typed by hand. That is what tells money taken from a sum
  // the form filled in itself.
  const cash = (form: SettlementForm, amount: string) => typed(form, 0, { amount, preset: undefined })
  // The second row is filled in with the open 10100 and keeps its preset.
  const both = withNextPayment(cash(split, '5000'), methods, total)
  const owing = withCredit(split, true, total)
  const later = withNextPayment(cash(owing, '5000'), methods, total)
  const other = typed(withNextPayment(owing, methods, total), 1, { amount: '2000', preset: undefined })
  // Going on credit drops filled-in amounts and keeps typed ones, so the same 15100 is owed in the
  // first case and paid in the third. A typed reference also makes a row count as paid. With 2000
  // typed beside a filled-in 10100, the sum of 12100 already leaves 3000 open, so both stand. A
  // further row left without an amount keeps the sale from being settled.
  const cases: [story: string, form: SettlementForm, owed: number, problem?: string][] = [
    ['nothing is typed', split, 15100],
    ['the cart has grown', withSplit(emptySettlement(), true, methods, 9000), 15100],
    ['all is typed', cash(split, '15100'), 0],
    ['a reference is typed', typed(split, 0, { reference: 'MP-7' }), 0],
    ['the rest is filled in, and may have been received', both, 10100, 'unpaidIsOwed'],
    ['only that rest is left', { ...both, rows: both.rows.slice(1) }, 15100, 'unpaidIsOwed'],
    ['something is open already', cash(both, '2000'), 3000],
    ['another payment is typed', other, 13100],
    ['another one is added, and not typed', later, 10100, 'unpaidIsOwed'],
  ]
  for (const [story, form, owed, problem] of cases) {
    const onCredit = withCredit(form, true, total)
    const check = settlementCheck(onCredit, total)
    assert.deepEqual([check.remaining, check.problem], [owed, problem], story)
  }
  assert.deepEqual(paymentsOf(owing, total), [])
  // Else the till would miss what was paid by telephone.
  const byPhone = { method: 'momo', amount: 2000, reference: '' } as const
  const deposit = {
    ...withCredit(emptySettlement(), true, total),
    initialMethod: 'momo',
    initialAmount: '2000',
  } as const
  // The deposit has to become a row when the split begins and a first payment again when it ends.
  // The last form also holds an untouched cash row, which must not take over the method or add a
  // payment.
  const begun = withSplit(deposit, true, methods, total)
  for (const form of [begun, withSplit(begun, false, methods, total), withSplit(other, false, methods, total)])
    assert.deepEqual(paymentsOf(form, total), [byPhone])
  // Credit switched on and off again gives back the whole form, including the filled-in 10100 that
  // it had set aside.
  assert.deepEqual(withCredit(withCredit(both, true, total), false, total), both, 'pressed by mistake')
})

test('the screen comes to the taxes and currencies that are booked', () => {
  const cart = withProduct([], product({ sellingPrice: 999 }))
  const profile = {
    id: 1,
    name: 'VAT',
    rateBps: 1800,
    priceMode: 'inclusive',
    effectiveFrom: '2020-01-01',
    effectiveTo: null,
    isDefault: 1,
    isActive: 1,
  } as const
  // The rate of 1800 is 18 percent. Inclusive, 999 / 1.18 rounds to 847 and the tax is the rest,
  // 152, so the two add up. Exclusive, 18 percent of 999 is 179.82, rounded to 180 and put on top.
  assert.deepEqual(flatTaxTotals(cart, profile), { net: 847, tax: 152, gross: 999 })
  assert.deepEqual(flatTaxTotals(cart, { ...profile, priceMode: 'exclusive' }), { net: 999, tax: 180, gross: 1179 })
  assert.deepEqual(flatTaxTotals(cart, undefined), { net: 999, tax: 0, gross: 999 })
  // A rate of 0 is in force like any other, but is left out of the profiles that tax.
  const untaxed = { ...profile, name: ' No Tax', rateBps: 0 }
  const ended = [
    { ...profile, isActive: 0 },
    { ...profile, effectiveTo: '2020-02-01' },
  ]
  assert.deepEqual(profilesInForce([profile, untaxed, ...ended]), [profile, untaxed])
  assert.deepEqual(taxingProfiles([profile, untaxed]), [profile])
  const begins = { ...profile, effectiveFrom: '2026-01-01' }
  const old = { ...profile, isDefault: 0 }
  // The day asked about is the one before the new default begins. Alone, that profile leaves no
  // gap yet. Beside one that is in force but not the default, a default is lacking.
  const lacking = [[begins], [begins, old], [old], [profile]].map((all) => lacksDefaultTax(all, '2025-12-31'))
  assert.deepEqual(lacking, [false, true, true, false], 'nothing is missing before the first tax begins')
  // The total is divided by the rate, 13000 / 1300. Until a rate is typed, a dash stands in for
  // the amount.
  const dollars = (rate: string) =>
    customerTotal(13000, { currency: 'USD', rate }, [{ code: 'USD', decimalPrecision: 2 }])
  assert.deepEqual(['1300', ''].map(dollars), ['USD 10.00', '—'])

  // Amounts are held in minor units, so with a precision of 2 the number 1000 means 10.00.
  const frozen = (originalAmountMinor: number) => ({
    originalCurrency: 'USD',
    originalAmountMinor,
    originalPrecision: 2,
    baseCurrency: 'RWF',
    baseAmountMinor: 0,
    basePrecision: 0,
  })
  // The line's own prices are 0, so the figures expected below can only come from the customer's
  // money.
  const line = {
    productName: 'Tea',
    quantity: 3,
    unit: 'cup',
    unitPrice: 0,
    lineTotal: 0,
    customerMoney: { net: frozen(1000), gross: frozen(1180) },
  }
  assert.deepEqual([formatOriginalMoney(frozen(125000)), formatOriginalMoney(null)], ['USD 1,250.00', undefined])
  // With exclusive prices the net is divided by the quantity, 1000 / 3, otherwise the gross, 1180
  // / 3; both are rounded to whole cents.
  assert.deepEqual(
    [formatLineUnitPrice(line, { taxPriceMode: 'exclusive' }), formatLineUnitPrice(line, {})],
    ['USD 3.33', 'USD 3.93'],
  )
  // The line total was rounded from 2667.5 to 2668, and dividing it by 0.485 again gives about
  // 5501. In the base currency the stored unit price is shown instead.
  const beef = { ...frozen(2668), originalCurrency: 'RWF', originalPrecision: 0 }
  const weighed = { ...line, quantity: 0.485, unitPrice: 5500, customerMoney: { gross: beef } }
  assert.equal(formatLineUnitPrice(weighed, {}), 'RWF 5,500', 'nobody charged 5,501')
  // Rounded one by one, 359 and 65 make 424, one more than the gross. The net shown is therefore
  // 423 less 65, so that the lines of the receipt add up.
  const rounded = { net: frozen(359), tax: frozen(65), gross: frozen(423) }
  assert.equal(formatOriginalMoney(netMoney(rounded)), 'USD 3.58')
})
