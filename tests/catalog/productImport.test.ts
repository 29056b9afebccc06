/*
 * Product lists go the whole way of an import: a text is written to a file, chosen through the
 * shop's platform and parsed by selectCsv, and the result is handed to importCsv or to the page's
 * importNotices. The parsing step refuses files of the wrong shape, such as a bad encoding, a
 * missing heading or too many cells. Amounts, units and duplicates are judged in the second step.
 * Each test opens its own shop, so the products of one do not disturb another.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { reportCsv } from '../../src/ui/backoffice/reports/tables.ts'
import { importNotices } from '../../src/ui/selling/inventory/importChecks.ts'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { rowsOf } from '../support/purchases.ts'

/**
 * Raw bytes are accepted as well, so that a test can write a file that is not UTF-8.
 */
function choose(shop: TestShop, text: string | Uint8Array) {
  const file = join(shop.folder, 'products.csv')
  writeFileSync(file, text)
  // The choice must be set before selectCsv runs; without one the call reports canceled, as the
  // first test shows.
  shop.platform.chooseFile(file)
  return shop.asOwner('products', 'selectCsv')
}

test('a file is read as spreadsheets write it', async () => {
  const shop = await openShop()
  assert.deepEqual(await shop.asOwner('products', 'selectCsv'), { canceled: true, rows: [] })
  // Headings match despite a byte order mark, blanks, capitals and hyphens. Two fields appear
  // twice: selling_price with 900 wins over Selling price, and NAME over name. The losers are
  // reported in leftOut.
  const text =
    '\ufeff Unit ,Selling price,NAME,name,Low-stock  threshold,selling_price\r\nkg,red,"Rice, 5"" bag",x,7,900,\r\n,,\r\n\r\n,,"Two\nlines",\r\n,,a"b,"c"d'
  const { fileName, rows, leftOut } = await choose(shop, text)
  assert.equal(fileName, 'products.csv')
  assert.deepEqual(leftOut, ['Selling price', 'name'])
  // Row numbers count rows with content, so neither the blank lines nor the line break inside
  // quotes shifts them. Amounts stay text. Quotes in mid-cell are dropped but still protect a
  // comma: a"b,"c"d gives ab,cd.
  assert.partialDeepStrictEqual(rows, [
    {
      row: 2,
      name: 'Rice, 5" bag',
      unit: 'kg',
      sku: '',
      itemType: 'retail',
      sellingPrice: '900',
      lowStockThreshold: '7',
    },
    { row: 3, name: 'Two\nlines', unit: 'pcs', lowStockThreshold: '5' },
    { row: 4, name: 'ab,cd' },
  ])
  await refuses(choose(shop, 'name\n,\n'), 'CSV must contain a header row and at least one product')
  // A semicolon does not separate cells, so the heading is a single cell, "name;sku".
  await refuses(choose(shop, 'name;sku\nRice;1'), 'CSV is missing required column: name')
  await refuses(choose(shop, Buffer.from('name\nCafé moulu', 'latin1')), /save the file as "CSV UTF-8"/)
  // Unquoted thousands commas split 1,500 and 2,000, which makes five cells under four headings.
  // Read on, Rice would get a cost of 1.
  await refuses(
    choose(shop, 'name,cost,price,\nTea,1,2,\nRice,1,500,2,000'),
    /^Row 3 \(Rice\) has more cells than the heading/,
  )
})

test('the inventory report is read back in both languages, and its words take no column of another list', async () => {
  const shop = await openShop()
  const rice = { name: 'Rice', sku: 'R-1', barcode: '600', category: 'Food', unit: 'kg' }
  const figures = { costPrice: 900, sellingPrice: 1200, openingStock: 2.5, lowStockThreshold: 3 }
  await shop.asOwner('products', 'create', { ...rice, ...figures })
  const report = await shop.asOwner('reports', 'get', { from: '2026-01-01', to: '2026-01-31' })
  // selectCsv hands amounts over as text, so the figures are compared as strings.
  const inWords = Object.entries(figures).map(([name, figure]) => [name, String(figure)])
  for (const language of ['en', 'rw'] as const) {
    const { rows } = await choose(
      shop,
      reportCsv(report, { language, currency: 'RWF', tendersEnabled: false }, 'inventory'),
    )
    assert.deepEqual(rows, [{ row: 2, itemType: 'retail', ...rice, ...Object.fromEntries(inWords) }], language)
  }
  // Beside a plain name column, Igipimo is taken for no product field and is merely reported as
  // left out.
  assert.deepEqual((await choose(shop, 'name,Igipimo\nRice,5')).leftOut, ['Igipimo'])
  // What was sold is reported under such words, too.
  await refuses(choose(shop, 'Product name,Category,Quantity\nRice,Food,5'), 'CSV is missing required column: name')
})

test('an import makes all its products or none, and the page says before which rows are wrong', async () => {
  const shop = await openShop()
  // Each list starts with the same valid Rice row. The line under test is therefore row 3, and its
  // fault must keep Rice out too.
  const listWith = (last: string) =>
    choose(
      shop,
      `name,barcode,category,item_type,cost_price,selling_price,opening_stock,sku,unit\nRice,600,Food,,900,1200,4\n${last}`,
    )
  const importing = (list: object) => shop.asOwner('products', 'importCsv', list)
  // Cells follow the heading order above. A point before three digits can mean 1500 or 1.5, so it
  // is refused, not guessed. The barcode 5449000000000 has no exponent, but its run of zeros is
  // treated as shortened too.
  const refused: [line: string, message: string | RegExp][] = [
    ['Oil,,,,"2,400"', 'Cost price must be zero or greater'],
    ['Oil,,,,,-5', 'Selling price must be zero or greater'],
    ['Oil,,,menu', 'Inventory item type must be retail or stock'],
    ['Oil,6.00123E+12', /^Oil: the spreadsheet has shortened its barcode or SKU/],
    ['Oil,5449000000000', /^Oil: the spreadsheet has shortened its barcode or SKU/],
    ['Oil,,,,1.500', /^Oil: 1\.500 may be thousands/],
    ['Oil,,,,1500,1.234.500', /^Oil: 1\.234\.500 may be thousands/],
    ['Oil,,,,1500,2000,2.000', /^Oil: 2\.000 may be thousands/],
    ['Oil,,,,1500,2000,2.5', 'Opening stock must be a whole number for pcs'],
    ['Oil,,,,,,,,sachet', 'Invalid product unit'],
    ['Oil,600', 'Import stopped because a SKU or barcode is duplicated. No rows were imported.'],
  ]
  for (const [line, message] of refused) {
    const list = await listWith(line)
    await refuses(importing(list), message, line)
    // The page must object to the same lines as the import does, and name the row.
    assert.match(importNotices(list, []).refused.join(), /^Rows [^.]*#3 Oil/, line)
  }
  await refuses(shop.asOwner('products', 'importCsv', { rows: [] }), 'There are no products to import')
  // The entries are zeros and not rows, yet the limit is what gets reported, so size is checked
  // before content.
  await refuses(shop.asOwner('products', 'importCsv', { rows: Array(10_001).fill(0) }), /limited to 10,000 products/)
  // The union is empty only if both tables are, so neither Rice nor its category Food was left
  // behind.
  assert.deepEqual(rowsOf(shop, 'SELECT id FROM products UNION SELECT id FROM categories'), [])

  // What is measured has decimals, and nobody pays for an ingredient. Rice gets a SKU that no other row has.
  const good = await listWith('Flour ½ kg,5449000000996,food,stock,700.00,1.500,2.500,ORVA-000001,kg')
  // A selling price on a stock item is doubtful but no ground for refusal.
  const { refused: none, doubtful: unsold } = importNotices(good, [])
  assert.deepEqual([none, unsold.length], [[], 1])
  assert.match(unsold.join(), /^Ingredients with a selling price: 1 \(#3 Flour ½ kg\)/)
  assert.deepEqual(importNotices({ ...good, rows: good.rows.slice(0, 1) }, []), { refused: [], doubtful: [] })
  assert.deepEqual(await importing(good), { count: 2 })
  // Flour claims ORVA-000001, so Rice gets the next number although it stands first in the file.
  // Flour's selling price is stored as 0, and "Food" and "food" share one category.
  assert.deepEqual(rowsOf(shop, 'SELECT sku, category_id, cost_price, selling_price, stock_quantity FROM products'), [
    ['ORVA-000001', 1, 700, 0, 2.5],
    ['ORVA-000002', 1, 900, 1200, 4],
  ])
  // The whole import writes a single entry, and the refused ones before it wrote none.
  assert.deepEqual(rowsOf(shop, "SELECT details FROM audit_logs WHERE action = 'PRODUCTS_IMPORTED'"), [['{"count":2}']])

  const products = await shop.asOwner('products', 'list')
  // The fourth heading is blank and is reported by its position, D. Note is not reported, as no
  // row has anything in it.
  const list = await choose(
    shop,
    'name,sku,selling_price,,Units,Note,cost_price\nSalt,orva-000001,5,1,12,,5\n RICE ,,0.5\nFlour ½ kg\nsalt,,5,,,,5\nBeer,,900,,,,9700\nWine,,7.500,,,,6000',
  )
  const { refused: taken, doubtful } = importNotices(list, products)
  // Only the first sentence of each notice is compared. A price of 0.5 counts as none, Salt's SKU
  // clashes with Flour's despite its lower case, and salt in row 5 repeats row 2.
  assert.deepEqual(
    [...taken, ...doubtful].map(([english]) => english.split('. ')[0]),
    [
      'Rows with an amount that is no plain number: 1 (#7 Wine: 7.500)',
      'Rows whose SKU or barcode another row or product has: 1 (#2 Salt: orva-000001).',
      'Columns that are left out: D, Units',
      'Without a column “unit”, everything is counted in pcs',
      'No product on this list gets any stock.',
      'Rows without a selling price: 2 (#3 RICE, #4 Flour ½ kg)',
      'Rows without a cost: 2 (#3 RICE, #4 Flour ½ kg)',
      'Rows that cost more than they sell for: 1 (#6 Beer)',
      'Rows whose name is already in the product list, or further up in the file: 3 (#3 RICE, #4 Flour ½ kg, #5 salt)',
    ],
  )
})
