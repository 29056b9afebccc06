/*
 * Follows requested items from an imported list into the lines of a quotation, and drafts into the
 * form that edits them. Matching comes first and ties a row to a product, with a flag telling
 * whether the units agree; only then are rows turned into lines, which converts units and prices
 * or throws with the row's number. The tests on drafts pass lines from one product to another,
 * because a line has to remember whether its price came from a product or a person. Two tests save
 * drafts through an opened firm, the others work on literals.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TenderImportLine } from '../../src/shared/intake/rows.ts'
import {
  type DraftChoices,
  newDraftForm,
  savedDraftForm,
  withLineAdded,
  withProduct,
} from '../../src/ui/trading/quotations/draft.ts'
import { toQuotationLines, validateMatchedRows } from '../../src/ui/trading/quotations/matching.ts'
import { openQuotingFirm } from '../support/quotations.ts'

/**
 * The names and codes are close to one another on purpose: two codes differ only in case, two
 * products are both called Pen, Pâte and Pâté are alike without accents, and the code 2 looks like
 * a line number.
 */
const products = [
  { id: 1, name: 'Copy  Paper', sku: 'P-1', unit: 'pcs', sellingPrice: 5000, unitOptions: [] },
  { id: 2, name: 'Rope', sku: 'twin', unit: 'kg', sellingPrice: 900, unitOptions: [] },
  { id: 3, name: 'Pen', sku: 'TWIN', unit: 'pcs', sellingPrice: 200, unitOptions: [] },
  { id: 4, name: 'Pen', sku: null, unit: 'box', sellingPrice: 2000, unitOptions: [] },
  { id: 5, name: 'Pâte', sku: null, unit: 'pcs', sellingPrice: 700, unitOptions: [] },
  { id: 6, name: 'Pâté', sku: null, unit: 'pcs', sellingPrice: 3000, unitOptions: [] },
  { id: 7, name: 'Milk 1 L', sku: '2', unit: 'pcs', sellingPrice: 1200, unitOptions: [] },
  { id: 8, name: 'Rope — blue', sku: null, unit: 'kg', sellingPrice: 1000, unitOptions: [] },
  { id: 9, name: 'Rope 5 mm', sku: null, unit: 'kg', sellingPrice: 1500, unitOptions: [] },
]

/**
 * Without changes this is a row that matches product 1, Pieces being read as pcs. Row number 7
 * returns in the messages expected further down.
 */
const asked = (fields: Partial<TenderImportLine>): TenderImportLine => ({
  sourceRow: 7,
  description: 'copy paper',
  specification: '',
  unit: 'Pieces',
  quantity: 2,
  quotedUnitPriceMinor: null,
  fulfilmentMode: 'physical',
  productId: null,
  sourceColumns: [],
  sourceSku: null,
  ...fields,
})

test('a requested item is matched only where exactly one product fits', () => {
  // A code that fits one product wins over the description, so p-1 gives paper to a row that says
  // Rope. Twin fits two codes, and the row is then left open instead of falling back on the name.
  // PÂTÉ is settled by its accents, while pate fits two products and gets none. With the unit roll
  // the product is found, but its unit remains to be confirmed.
  const cases: [Partial<TenderImportLine>, kind: string, productId: number | undefined, confirmed: boolean][] = [
    [{}, 'catalog', 1, true],
    [{ description: 'Copy\nPaper', sourceSku: 'unknown' }, 'catalog', 1, true],
    [{ description: 'Rope', sourceSku: ' p-1' }, 'catalog', 1, true],
    [{ description: 'Rope', unit: 'Kgs.' }, 'catalog', 2, true],
    // The customer numbers the lines.
    [{ description: 'Rope', unit: 'kg', sourceSku: '2' }, 'catalog', 2, true],
    [{ description: 'rôpe', unit: 'roll' }, 'catalog', 2, false],
    [{ description: 'Rope', sourceSku: 'Twin' }, 'non_catalog_good', undefined, false],
    [{ description: 'Pen' }, 'non_catalog_good', undefined, false],
    [{ description: 'PÂTÉ' }, 'catalog', 6, true],
    [{ description: 'MILK 1l' }, 'catalog', 7, true],
    [{ description: 'pate' }, 'non_catalog_good', undefined, false],
    // As our own quotations write them, with details and tax.
    [{ description: 'Copy paper — A4 —\nVAT' }, 'catalog', 1, true],
    [{ description: 'Rope — blue — VAT', unit: 'kg' }, 'catalog', 8, true],
    [{ description: 'Rope — thick [Non-catalog goods] — VAT' }, 'non_catalog_good', undefined, false],
    // A customer may write so, too.
    [{ description: 'Rope — 5 mm', unit: 'kg' }, 'catalog', 9, true],
    [{ fulfilmentMode: 'service_non_stock' }, 'service', undefined, false],
  ]
  const rows = validateMatchedRows(
    cases.map(([fields]) => asked(fields)),
    products,
    0,
  )
  // The first element of a case is the request; the rest is the outcome, in the order of the three
  // values picked from each row.
  assert.deepEqual(
    rows.map(({ kind, product, unitConfirmed }) => [kind, product?.id, unitConfirmed]),
    cases.map(([, ...outcome]) => outcome),
  )
})

test('what our own quotation says of a product stands in the next one, and its tax only once', async () => {
  const { paper, draft, assignTax } = await openQuotingFirm()
  await assignTax()
  const own = { id: paper, name: 'Paper', sku: null, unit: 'pcs', sellingPrice: 5000, unitOptions: [] }
  const texts = [
    { description: 'Paper — A4, white — Standard business' },
    // Somebody's own words, though they are the tax's.
    { description: 'Paper', specification: 'Standard business' },
  ]
  const rows = validateMatchedRows(texts.map(asked), [own], 0)
  const lines = toQuotationLines(rows, { isBase: true, precision: 0 }, () => true)
  const { payload } = await draft({ lines })
  // The tax's name is dropped from the end of a description written in the quotation's own style,
  // but kept where it stands in the specification.
  assert.deepEqual(
    payload.lines.map(({ specification }: { specification: string }) => specification),
    ['A4, white', 'Standard business'],
  )
})

test('a price read under another currency stays the figure that was written', () => {
  const francs = { isBase: true, precision: 0 }
  const anyPrice = () => true
  // Prices are read as if the list had 2 decimals, so 500,000 stands for 5000.00.
  const read = (cents: number) => validateMatchedRows([asked({ quotedUnitPriceMinor: cents })], products, 2)
  assert.throws(
    () => toQuotationLines(read(500_000), { isBase: false, precision: 2 }, anyPrice),
    /not converted from foreign/,
  )
  assert.equal(toQuotationLines(read(500_000), francs, anyPrice)[0]?.unitPrice, '5000')
  // Unit prices are given in minor units of the quotation's currency: 1250 hundredths are 12.50,
  // which is 125 at one decimal.
  assert.equal(toQuotationLines(read(1250), { isBase: true, precision: 1 }, anyPrice)[0]?.unitPrice, '125')
  const [row] = read(0)
  assert.ok(row)
  const faults = [
    [{ sourcePrice: '12.5' }, 'invalid price'],
    [{ product: undefined }, 'choose a catalog item'],
    [{ unitConfirmed: false }, 'confirm the requested unit matches the selected catalog product'],
    [{ quantity: '' }, 'valid quantity required'],
  ] as const
  // The untouched row goes first and passes, even at price zero. One faulty row is enough to
  // refuse the whole list.
  for (const [fault, message] of faults)
    assert.throws(() => toQuotationLines([row, { ...row, ...fault }], francs, anyPrice), {
      message: `Row 7: ${message}`,
    })
})

test('another unit of the product is quoted in its own one, where that comes out whole', () => {
  const goods = (
    id: number,
    name: string,
    unit: string,
    sellingPrice: number,
    displayUnit: string,
    factorToBase: number,
  ) => ({
    ...{ id, name, sku: null, unit, sellingPrice },
    unitOptions: [{ displayUnit, factorToBase }],
  })
  const kept = [
    goods(1, 'Fanta', 'bottle', 500, 'crate', 24),
    goods(2, 'Maize', 'kg', 470, 'tonne', 1000),
    goods(3, 'Cinnamon', 'g', 2, 'kg', 1000),
    goods(4, 'Water', 'bottle', 300, 'crate', 25),
  ]
  const quoted = (fields: Partial<TenderImportLine>, mayQuote = true) => {
    const [row] = validateMatchedRows([asked(fields)], kept, 0)
    assert.ok(row)
    // The unit is confirmed by hand so that Cartons gets through as well. What the matching itself
    // decided is returned beside the line.
    const [line] = toQuotationLines([{ ...row, unitConfirmed: true }], { isBase: true, precision: 0 }, () => mayQuote)
    return [row.unitConfirmed, Number(line?.quantity), line?.unitPrice, line?.unit]
  }
  // The quantity is multiplied by the factor and the price divided by it: 10 crates at 12,000 are
  // 240 bottles at 500. A price of 10,000 gives 416.67 and is rounded to 417. Cartons has no known
  // factor, so its figures stay as they are. Dozens and grams work without being listed among the
  // product's units: 500 g at 2 become 0.5 kg at 2000.
  const cases: [string, number, string, number | null, ReturnType<typeof quoted>][] = [
    ['Fanta', 10, 'Crates', 12_000, [true, 240, '500', 'bottle']],
    ['Fanta', 10, 'crate', 10_000, [true, 240, '417', 'bottle']],
    ['Fanta', 0.5, 'crate', null, [true, 12, '', 'bottle']],
    ['Fanta', 3, 'Cartons', 9000, [false, 3, '9000', 'bottle']],
    ['Maize', 1.2, 'Tonnes', 455_000, [true, 1200, '455', 'kg']],
    ['Cinnamon', 5, 'kg', null, [true, 5000, '', 'g']],
    // So it is in every shop.
    ['Water', 2, 'Dozens', 3600, [true, 24, '300', 'bottle']],
    ['Maize', 500, 'g', 2, [true, 0.5, '2000', 'kg']],
  ]
  for (const [description, quantity, unit, quotedUnitPriceMinor, expected] of cases)
    assert.deepEqual(quoted({ description, quantity, unit, quotedUnitPriceMinor }), expected, `${quantity} ${unit}`)

  // 1400 a kilogram is 1.4 a gram. Francs have no decimals, and rounding to 1 would lose more than
  // a quarter of the price, so the row is refused.
  const cinnamon = { description: 'Cinnamon', unit: 'kg', quotedUnitPriceMinor: 1400 }
  assert.throws(() => quoted(cinnamon), { message: 'Row 7: invalid price' })
  // The catalogue's price is quoted in its place.
  assert.deepEqual(quoted(cinnamon, false), [true, 2000, '', 'g'])
  // Half a crate of 25 is 12.5 bottles, and bottles are not split. Half a crate of 24 passed
  // above, as 12.
  const halfCrate = { description: 'Water', unit: 'crate', quantity: 0.5 }
  assert.throws(() => quoted(halfCrate), { message: 'Row 7: valid quantity required' })
})

test('a list’s price is quoted for a product only by whoever may, and for other goods by anybody', () => {
  const rows = validateMatchedRows(
    [{}, { description: 'Stool' }].map((fields) => asked({ ...fields, quotedUnitPriceMinor: 4500 })),
    products,
    0,
  )
  const prices = (mayQuote: boolean) =>
    toQuotationLines(rows, { isBase: true, precision: 0 }, () => mayQuote).map(({ unitPrice }) => unitPrice)
  // Without the right to quote a price, the matched paper gets an empty one, while the stool, tied
  // to no product, keeps the list's 4500.
  assert.deepEqual(
    [prices(true), prices(false)],
    [
      ['4500', '4500'],
      ['', '4500'],
    ],
  )
})

test('a price goes with the product that brought it, and stays where a person typed it', () => {
  const [paper, rope] = products
  const [line] = withLineAdded([], 'catalog')
  assert.ok(line && rope)
  const chosen = withProduct(line, paper)
  assert.deepEqual([chosen.unitPrice, withProduct(chosen, rope).unitPrice], ['5000', '900'])
  assert.equal(withProduct(withProduct(chosen, undefined), rope).unitPrice, '900')
  // 4500 is not the price that paper brought, so it counts as typed and outlives the change of
  // product.
  assert.equal(withProduct({ ...chosen, unitPrice: '4500' }, rope).unitPrice, '4500')
  // A product without a price leaves the field empty, not at 0, and an empty field is filled by
  // the next product.
  const unpriced = withProduct(chosen, { ...rope, id: 5, name: 'Tent', sellingPrice: 0 })
  assert.deepEqual([unpriced.unitPrice, withProduct(unpriced, rope).unitPrice], ['', '900'])
})

test('a draft that is opened again changes neither its product nor its tax unseen', async () => {
  const { shop, draft, paper, setVat } = await openQuotingFirm()
  const [taxed, untaxed] = [await draft(), await draft({ taxProfileId: 0 })]
  // The tax is set after both drafts were saved, so opening them has to deal with a tax that
  // changed in between.
  const vat = await setVat(10)
  // Dearer by now.
  const own = { id: paper, name: 'Paper', sku: null, unit: 'pcs', sellingPrice: 5500, unitOptions: [] }
  const taxProfiles = await shop.asOwner('tenders', 'taxProfiles')
  const taxes = { taxProfiles, hasTaxGroups: false }
  const choices: DraftChoices = { customers: [], products: [own], currencies: [], baseCurrency: 'RWF', ...taxes }
  const opened = savedDraftForm(taxed, choices)
  assert.partialDeepStrictEqual(opened, {
    taxProfileId: String(vat.id),
    lines: [{ productId: String(paper), unitPrice: '5000' }],
  })
  const [line] = opened.lines
  // The saved 5000 is no longer the catalogue's 5500, yet it still counts as the product's price
  // and gives way to that of another product.
  assert.equal(line && withProduct(line, { ...own, id: 9, sellingPrice: 900 }).unitPrice, '900')
  // With two products called Paper the line is tied to neither, and the choice is left to the
  // user. The draft saved without tax stays without it, although a tax is available.
  assert.partialDeepStrictEqual(savedDraftForm(untaxed, { ...choices, products: [{ ...own, id: 9 }, own] }), {
    taxProfileId: '',
    lines: [{ productId: '' }],
  })
})

test('a business quotes without tax until its first one begins, and never loses one unseen', () => {
  // Each period becomes one profile, numbered from 1 in the order given, and the first is the
  // default.
  const chosen = (...periods: (readonly [string, string | null])[]) => {
    const taxProfiles = periods.map(([effectiveFrom, effectiveTo], at) => ({
      ...{ id: at + 1, name: 'VAT', rateBps: 1800, priceMode: 'exclusive', effectiveFrom, effectiveTo },
      ...{ isDefault: at === 0 ? 1 : 0, isActive: 1 },
    })) as DraftChoices['taxProfiles']
    const none = { customers: [], products: [], currencies: [], hasTaxGroups: false }
    return newDraftForm({ ...none, baseCurrency: 'RWF', taxProfiles }).taxProfileId
  }
  assert.equal(chosen(['2999-01-15', null]), '')
  assert.equal(chosen(['2020-01-01', null]), '1')
  // An ended default is still filled in, so the tax does not vanish silently.
  assert.equal(chosen(['2020-01-01', '2020-12-31']), '1')
  // The default has not begun here either, but unlike in the first case an earlier tax shows that
  // the business has charged one before, so the field is not left empty.
  assert.equal(chosen(['2999-01-15', null], ['2020-01-01', '2020-12-31']), '1')
})
