/*
 * Takes order drafts from typed text to a checked order, and parses the amount of a payment. What
 * the with… functions return is spread over the draft or line, and the next step works on the
 * result, so the order of steps matters wherever a choice is made, undone or replaced. Refusals
 * start from one complete dollar draft in which a single part is changed, so the message can be
 * traced to that part.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseInvoiceAmountMinor } from '../../src/ui/trading/orders/amounts.ts'
import {
  type CustomerOrderDraft,
  type CustomerOrderDraftLine,
  emptyOrderLine,
  linesFromImport,
  newOrderDraft,
  taxProfileOf,
  validateCustomerOrderDraft,
  withCurrency,
  withCustomer,
  withOffer,
  withOrigin,
  withProduct,
} from '../../src/ui/trading/orders/draft.ts'

const line = { description: ' Paper ', specification: ' ', unit: 'pcs', quantity: '10', unitPrice: '4.5' }
/**
 * Spread over a draft, the result replaces the whole list, so a case built with it has exactly one
 * line.
 */
const withLine = (changes: Partial<CustomerOrderDraftLine>) =>
  ({ lines: [{ ...line, kind: 'goods', ...changes }] }) as const
const soda = { id: 5, name: 'Soda', unit: 'bottle', unitOptions: [{ displayUnit: 'crate', factorToBase: 24 }] }
const inDollars: CustomerOrderDraft = {
  ...newOrderDraft('request', 'USD'),
  ...withLine({}),
  customerId: '7',
  customerReference: ' PO-1 ',
  exchangeRate: '1300.5',
}
/**
 * Prices are read with 2 decimals, RWF is the base currency, and soda is the one product known.
 * The changes come last and win over the complete draft.
 */
const checked = (changes: Partial<CustomerOrderDraft>) =>
  validateCustomerOrderDraft({ ...inDollars, ...changes }, 2, 'RWF', [soda])

test('a draft is sent in exact minor units, and a rate belongs to the currency that it was typed for', () => {
  // Six decimals of quantity pass, and 1.15 must give 115 although 1.15 * 100 is
  // 114.99999999999999 in floating point.
  const { exchangeRateScaled, lines } = checked(withLine({ quantity: '0.000001', unitPrice: '1.15' }))
  // The rate is an integer in millionths: 1300.5 becomes 1,300,500,000.
  assert.equal(exchangeRateScaled, 1_300_500_000)
  assert.deepEqual(lines, [
    { description: 'Paper', specification: '', unit: 'pcs', kind: 'goods', quantity: 0.000001, unitPriceMinor: 115 },
  ])
  assert.equal(checked(withLine({ unitPrice: '0' })).lines[0]?.unitPriceMinor, 0)
  // In the base currency the rate is 1, whatever is still typed in the draft.
  assert.equal(checked({ currencyCode: 'RWF' }).exchangeRateScaled, 1_000_000)
  // A new currency empties both price and rate. The price is refused first, so the line must be
  // put back before the missing rate shows.
  const inEuros = withCurrency(inDollars, 'EUR')
  assert.throws(() => checked(inEuros), /valid unit price/)
  assert.throws(() => checked({ ...inEuros, ...withLine({}) }), /valid exchange rate/)
})

test('a direct order is there again after a look at the offers', () => {
  const terms = { revision: 1, customerId: 9, currencyCode: 'RWF', lines: [] }
  const offer = { ...terms, id: 3, quotationNumber: 'Q-3' } as unknown as Parameters<typeof withOffer>[0]
  let draft: CustomerOrderDraft = inDollars
  // Two origins in a row, because the second switch must not overwrite the direct order set aside
  // by the first.
  for (const origin of ['tender', 'quotation'] as const) {
    draft = { ...draft, ...withOrigin(draft, origin) }
    draft = { ...draft, ...withOffer(offer, { currencies: [] }) }
  }
  assert.deepEqual([draft.customerId, draft.currencyCode, draft.lines], ['9', 'RWF', []])
  const back = { ...draft, notes: 'Call first', ...withOrigin(draft, 'direct') }
  // The round trip through JSON drops keys that hold undefined, which a strict deep comparison
  // would count as a difference.
  assert.deepEqual(JSON.parse(JSON.stringify(back)), { ...inDollars, notes: 'Call first' })
  const looking = { ...back, ...withOrigin(back, 'tender') }
  const corrected = { ...looking, ...withCustomer(looking, '7') }
  assert.equal(withOrigin(corrected, 'direct').customerId, '7')
})

const IN_BOTTLES = 'Soda is counted in bottle, and 1 crate = 24 bottle. Enter the quantity and the price in bottle'

test('what is missing from a draft is refused before anything is sent', () => {
  // Quantities take up to six decimals, so 0.0000001 fails, as do leading zeros and exponents.
  // 90071992547409.92 is 2^53 in minor units, one more than the largest safe integer. Crates is
  // recognised as the product's crate and the message gives the conversion; Cartons is unknown, so
  // that clause is missing.
  const cases: [Partial<CustomerOrderDraft>, string][] = [
    [{ customerId: '' }, 'Choose a customer'],
    [{ customerReference: ' ' }, 'Enter the customer PO reference'],
    [{ deliveryDeadline: '2027-02-30' }, 'Enter valid order and delivery dates'],
    [{ originKind: 'tender' }, 'Choose a source offer'],
    [{ lines: [] }, 'Enter between 1 and 500 order lines'],
    [{ lines: [...inDollars.lines, ...withLine({ unit: ' ' }).lines] }, 'Complete description and unit on line 2'],
    ...['0', '01', '-1', '1e3', '0.0000001'].map((quantity): (typeof cases)[number] => [
      withLine({ quantity }),
      'Enter a positive quantity on line 1',
    ]),
    [withLine({ unitPrice: '1,000' }), 'Enter a valid unit price on line 1'],
    [withLine({ unitPrice: '1.005' }), 'Unit price has too many decimal places'],
    [withLine({ unitPrice: '90071992547409.92' }), 'Unit price is too large'],
    [withLine({ productId: soda.id, unit: 'Crates' }), IN_BOTTLES],
    [withLine({ productId: soda.id, unit: 'Cartons' }), IN_BOTTLES.replace(', and 1 crate = 24 bottle', '')],
    [{ exchangeRate: '' }, 'Enter a valid exchange rate'],
    [{ exchangeRate: '0' }, 'Enter a valid exchange rate'],
  ]
  // An object as the expectation compares the entire message, not a part of it.
  for (const [changes, message] of cases) assert.throws(() => checked(changes), { message }, JSON.stringify(changes))
})

test('an order is taxed from the day on which its tax begins, and not before', () => {
  const profile = { rateBps: 1800, priceMode: 'exclusive', effectiveTo: null, isActive: 1 } as const
  const profiles = [
    { ...profile, id: 1, name: 'VAT', effectiveFrom: '2999-01-01', isDefault: 1 },
    { ...profile, id: 2, name: 'Old VAT', effectiveFrom: '2020-01-01', isDefault: 0 },
  ]
  const idFor = (changes: Partial<CustomerOrderDraft>) => taxProfileOf({ ...inDollars, ...changes }, profiles)?.id
  // The first day of a tax counts. Choosing profile 1 by hand does not bring it forward, while
  // profile 2, already begun by today, is kept on an order dated the day before its start.
  assert.deepEqual(
    [{}, { orderDate: '2999-01-01' }, { taxProfileId: '1' }, { taxProfileId: '2', orderDate: '2019-12-31' }].map(idFor),
    [undefined, 1, undefined, 2],
  )
})

test('the customer’s unit stays whatever product is chosen, and only the product’s own can be saved', () => {
  const rice: typeof soda = { id: 6, name: 'Rice', unit: 'kg', unitOptions: [] }
  const withUnit = (unit: string, ...products: (typeof rice)[]) => {
    let line: CustomerOrderDraftLine = { ...emptyOrderLine(), unit }
    for (const product of products) line = { ...line, ...withProduct(line, product) }
    return line.unit
  }
  assert.deepEqual([withUnit('Cartons', soda), withUnit('pcs', soda, rice)], ['Cartons', 'pcs'])
  // The empty unit is filled with bottle by soda. Since no person typed it, rice may replace it
  // with kg.
  assert.equal(withUnit('', soda, rice), 'kg')
  // No assertion is needed, because a refused unit would throw. The plural and the capital are
  // accepted.
  for (const unit of ['bottle', 'Bottles']) checked(withLine({ productId: soda.id, unit }))
})

test('imported goods are tied to the only product of their name, in the customer’s unit', () => {
  const row = { specification: '', unit: 'Sacs', quantity: 3, quotedUnitPriceMinor: 30_000, productId: null }
  const source = { sourceRow: 1, sourceColumns: [], sourceSku: 'SODA' }
  // Each row carries the source code SODA, yet Fizzy drink stays untied: the code is not compared
  // with product names. A service is not tied even where its name fits.
  const imported = (description: string, fulfilmentMode: 'physical' | 'service_non_stock' = 'physical') =>
    linesFromImport([{ ...row, ...source, description, fulfilmentMode }], 0, [soda, { ...soda, id: 6, name: 'Thé' }])[0]
  assert.partialDeepStrictEqual(imported('  the '), { productId: 6, unit: 'Sacs', quantity: '3', unitPrice: '30000' })
  assert.equal(imported('Fizzy drink')?.productId, undefined)
  assert.equal(imported('Soda', 'service_non_stock')?.productId, undefined)
})

test('a line is named after the product that leaves the stock, unless the customer’s own words stand there', () => {
  const water = { ...soda, id: 6, name: 'Water' }
  const nameAfter = (description: string, ...products: (typeof soda | undefined)[]) => {
    let line: CustomerOrderDraftLine = { ...emptyOrderLine(), description }
    for (const product of products) line = { ...line, ...withProduct(line, product) }
    return line.description
  }
  // Taking the product off leaves its name standing, but still as the product's name, so water can
  // replace it afterwards.
  const names = [nameAfter('', soda, undefined), nameAfter('', soda, water), nameAfter('', soda, undefined, water)]
  assert.deepEqual(names, ['Soda', 'Water', 'Water'])
  assert.equal(nameAfter('Fizzy drink', soda, water), 'Fizzy drink')
  // The third argument is text for which no product was found. It becomes the description until a
  // product is chosen, unless it is all digits like the number below.
  const unlisted = { ...emptyOrderLine(), ...withProduct(emptyOrderLine(), undefined, 'Sdoa') }
  assert.deepEqual([unlisted.description, withProduct(unlisted, soda).description], ['Sdoa', 'Soda'])
  assert.equal(withProduct(emptyOrderLine(), undefined, '6161100420011').description, '')
})

test('a payment is never rounded, and never nothing', () => {
  assert.equal(parseInvoiceAmountMinor(' 12.5 ', 2), 1250)
  // Too many decimals are refused even when they are zero, as 12.0 is at precision 0. The last
  // amount is 2^53, just beyond the safe integers.
  const cases = [
    ['12.505', 2, 'Enter a valid amount in invoice currency'],
    ['12.0', 0, 'Enter a valid amount in invoice currency'],
    ['0.00', 2, 'Enter a positive safe amount'],
    ['9007199254740992', 0, 'Enter a positive safe amount'],
  ] as const
  for (const [text, precision, message] of cases)
    assert.throws(() => parseInvoiceAmountMinor(text, precision), { message }, text)
})
