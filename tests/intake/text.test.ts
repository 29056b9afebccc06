/*
 * Checks how pasted text, tables taken from documents and files become requirement rows, and how
 * those rows are validated and turned into a payload. Many tests are lists of cases that run
 * through the same few lines. Parsing keeps quantities and prices as text and leaves a field empty
 * where the columns don't settle its meaning; later steps drop unusable prices, report problems
 * and make numbers. The tests share no state, so each can run alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inCurrency, type TenderImportParse, withColumn } from '../../src/shared/intake/columns.ts'
import { decodeTenderDocumentTextV24, inspectTenderDocumentV24 } from '../../src/shared/intake/files.ts'
import { parseExtractedTable, parseTenderImportTextV24 } from '../../src/shared/intake/parse.ts'
import {
  emptyIntakeRow,
  problemsOfRow,
  tenderImportMinorV24,
  tenderImportPayloadV24,
  validateTenderImportRowsV24,
  withUsablePrice,
} from '../../src/shared/intake/rows.ts'

// Which column names the goods depends on the cells as well as on the headings. Under Item and
// Particulars, Item is taken when it holds names such as Paper A4 and Paper A3, but Particulars is
// taken when Item holds numbers, codes such as STA-001, section marks such as Bill No. 1, or
// categories that repeat, as in Tool, Tool, Garden. With an unknown heading such as Wanted beside
// a numbered Item column, the description stays empty, because a guess could put wrong goods into
// the tender.
test('a text becomes rows, each with the line where it began', () => {
  const cases: [type: string, text: string, rows: string[]][] = [
    ['paste', 'Paper\n\nPens', ['1 Paper|||', '3 Pens|||']],
    ['paste', 'Item\nPaper', ['2 Paper|||']],
    ['paste', 'Paper;20', ['1 Paper||20|']],
    ['paste', 'Paper, white\tream\t20\t5500', ['1 Paper, white|ream|20|5500']],
    ['txt', 'Paper, white, A4\nPens', ['1 Paper, white, A4|||', '2 Pens|||']],
    ['csv', '\ufeffP.U.;Qté;Désignation;U/M\r\n9;2;Stylo;pièce\r\n', ['2 Stylo|pièce|2|9']],
    ['csv', 'Item,Qty\n"Pipe 2""\r\nlong" ,3\n,\nTap', ['2 Pipe 2"\nlong||3|', '5 Tap|||']],
    ['csv', 'Item,Unit,Qty,"Unit\nprice"\nTap,"box\nof 5","5\n10","\n900"', ['3 Tap|box of 5|5 10|900']],
    ['paste', 'Item,Description,Qty\n1,Tap,3', ['2 Tap||3|']],
    ['paste', 'Item,Particulars,Qty\n1,Tap,3', ['2 Tap||3|']],
    ['paste', 'Description,Particulars,Qty\nTap,steel,3', ['2 Tap||3|']],
    ['paste', 'Item,Particulars,Qty\nPaper A4,white,3\nToner 85A,black,5', ['2 Paper A4||3|', '3 Toner 85A||5|']],
    ['paste', 'Item,Particulars,Qty\nPaper A4,white,3\nPaper A3,white,5', ['2 Paper A4||3|', '3 Paper A3||5|']],
    ['paste', 'Item,Particulars,Qty\nRice 25 kg,new,3\nRice 50 kg,new,5', ['2 Rice 25 kg||3|', '3 Rice 50 kg||5|']],
    ['paste', 'Item,Particulars,Qty\n1.Soap,blue,3\n2.SALT-5KG,fine,5', ['2 1.Soap||3|', '3 2.SALT-5KG||5|']],
    ['paste', 'Item,Particulars,Qty\nTool,Saw,3\nTool,Axe,5\nGarden,Hoe,2', ['2 Saw||3|', '3 Axe||5|', '4 Hoe||2|']],
    ['paste', 'Item,Particulars,Qty\nSTA-001,Paper A4,3', ['2 Paper A4||3|']],
    ['paste', 'Item,Particulars,Qty\nSTA 001 ,Paper A4,3\nSTA 002,Pens,5', ['2 Paper A4||3|', '3 Pens||5|']],
    ['paste', 'Item,Particulars,Qty\nBill No. 1,Trench,3\nBill No. 2,Slab,5', ['2 Trench||3|', '3 Slab||5|']],
    ['paste', 'Item,Particulars,Qty\nLot 1,Tap,3\nb),Pipe,5\niv,Nut,2', ['2 Tap||3|', '3 Pipe||5|', '4 Nut||2|']],
    ['paste', 'Item,Wanted,Unit,Qty\n1,Tap,pc,3\n2,Pipe,m,5', ['2 |pc|3|', '3 |m|5|']],
    // Titles and sums have no say, wherever their words stand. Below a category that stands once, the goods do.
    [
      'paste',
      'No,Item,Particulars,Qty\n1,,Office,\n2,Paper,white,3\n3,Toner,,5\nTotal,,,8\nVAT 18%,,,',
      ['2 |||', '3 Paper||3|', '4 Toner||5|', '5 ||8|', '6 |||'],
    ],
    ['paste', 'Item,Wanted,Unit,Qty\n1,Tap,pc,3\nTotal,,,3\nVAT 18%,,,', ['2 |pc|3|', '3 ||3|', '4 |||']],
    [
      'paste',
      'Item,Particulars,Needed\nTool,Saw,3\n,Axe,5\nGarden,Hoe,2\n,Rake,1',
      ['2 Saw|||', '3 Axe|||', '4 Hoe|||', '5 Rake|||'],
    ],
    ['paste', 'Item,Specification,Unit,Qty\n1,Tap,pc,3\n2,Pipe,m,5', ['2 1|pc|3|', '3 2|m|5|']],
    ['paste', 'Item,Unit,Qty,For\n4711,pc,3,Huye\n4712,m,5,Huye', ['2 4711|pc|3|', '3 4712|m|5|']],
    ['csv', 'No,Product,Quantity required\n1,Tap,3', ['2 Tap||3|']],
    ['csv', 'Ibicuruzwa,Ingano\nUmuceri,3', ['2 Umuceri||3|']],
    ['csv', 'Désignation,Spécifications,Unité,Quantité,Observations\nStylo,bleu,pièce,3,', ['2 Stylo|pièce|3|']],
    // Many sheets leave their first column blank.
    ['csv', ',SN,Materials,Unité,Quantités,P.U,P.T\n,1,Tap,pc,3,900,2700', ['2 |pc|3|900']],
    ['csv', 'Item,Product,Qty\nSTA-001,Paper,3\nSTA-002,Pens,5', ['2 Paper||3|', '3 Pens||5|']],
    ['csv', 'Item,Product,Qty\nPaper A4,Office,3\nSoap,Food,5', ['2 Paper A4||3|', '3 Soap||5|']],
    // A "Name" may be anybody's.
    ['csv', 'No,Name,Qty\n1,Tap,3\n2,Pipe,5', ['2 Tap||3|', '3 Pipe||5|']],
    ['csv', 'Name,Particulars,Unit,Qty\nJean,Pens,box,3\nMarie,Glue,pc,5', ['2 Pens|box|3|', '3 Glue|pc|5|']],
    ['csv', 'Wanted,Name,Unit,Qty\nPens,Jean,box,3\nGlue,Marie,pc,5', ['2 |box|3|', '3 |pc|5|']],
    ['csv', 'Name of item,Description of item,Qty\nTap,steel,3\nPipe,PVC,5', ['2 Tap||3|', '3 Pipe||5|']],
    ['csv', 'Item name,Item description,Qty\nSTA-001,Tap,3', ['2 Tap||3|']],
    ['csv', 'Désignation des articles,Emballage,Qté\nStylo,boîte,3', ['2 Stylo|boîte|3|']],
    ['csv', 'N°,Désignation de l’article,Qté\n1,Stylo,3', ['2 Stylo||3|']],
    ['csv', 'No,Izina ry’igicuruzwa,Umubare\n1,Umuceri,3', ['2 Umuceri||3|']],
    // Of several quantities, only what is to be bought or was approved is sure. "Kugurisha" is to sell.
    ['csv', 'Item,Quantity required,Quantity in stock,Quantity to purchase\nTap,50,30,20', ['2 Tap||20|']],
    ['csv', 'Article,Quantité demandée,Quantité accordée\nStylo,50,20', ['2 Stylo||20|']],
    ['csv', 'Item,Qty needed,Qty in stock,Qty to be supplied\nTap,50,30,20', ['2 Tap||20|']],
    ['csv', 'Ibicuruzwa,Umubare,Igiciro cyo kugurisha\nUmuceri,3,900', ['2 Umuceri||3|900']],
    ['csv', 'Description,Quantity,Quantity required\nTap,200,3', ['2 Tap|||']],
    ['csv', 'Item,Quantity needed,In stock,Quantity\nTap,180,100,80', ['2 Tap|||']],
    ['csv', 'Item,Quantity A,Quantity B\nTap,50,20', ['2 Tap|||']],
    ['csv', 'Item,Quantity,\n,Requested,Approved\nTap,50,20', ['2 |||', '3 Tap|||']],
    ['csv', 'Item,Qty left,Price\nTap,50,900', ['2 Tap|||900']],
    ['csv', 'Item,Approved qty,Days\nTent,4,2', ['2 Tent|||']],
    ['csv', 'Item,Qty,Days,Delivery days,Unit price\nTent,4,2,7,900', ['2 Tent|||900']],
    ['csv', 'Ibikoresho,Ingano,Umubare\nUmuceri,25 kg,3', ['2 Umuceri||3|']],
    ['paste', 'Product,Packing,Qty\nTap,box,3', ['2 Tap|box|3|']],
    // Nothing stands for an unknown heading, and a first line without figures is one of headings.
    ['paste', 'Ibicuruzwa,Ipaki,Umubare,Igiciro cyose\nIsukari,umufuka,10,650000', ['2 Isukari|umufuka|10|']],
    ['paste', 'Items,Rate,Qty,Total\nSugar,65000,10,650000', ['2 Sugar||10|']],
    ['paste', 'Wanted,Pack,Total qty,Sum\nSugar,bag,10,650000', ['1 Wanted|Pack|Total qty|', '2 Sugar|bag|10|']],
    ['paste', 'Wanted,Sum\nSugar,650000', ['1 Wanted|||', '2 Sugar|||']],
    ['paste', 'Paper,10,5500,55000\nPens,5,200,1000', ['1 Paper|||', '2 Pens|||']],
    ['paste', '1,Paper,ream,20', ['1 |||']],
    ['paste', 'Price tags\tpcs\t10', ['1 Price tags|pcs|10|']],
    ['paste', 'Paper,ream,twenty,', ['1 Paper|ream|twenty|']],
    ['paste', 'Price list,,,\nItem,Qty,Amount,Unit price\nTap,3,2700,900', ['3 Tap||3|900']],
    ['paste', 'GS Kigali\tTel. 0788\t\t\nItem\tUnit\tQty\tTotal\nTap\tpc\t3\t2700', ['3 Tap|pc|3|']],
    ['paste', 'Hello, please quote:\nItem\tQty\nTap, steel\t3', ['3 Tap, steel||3|']],
    ['paste', 'Tap,3\nItem,Qty\nPipe,5', ['1 Tap||3|', '2 Item||Qty|', '3 Pipe||5|']],
    ['csv', '"Description"\n"Cement, 50 kg"\n', ['2 Cement, 50 kg|||']],
    [
      'paste',
      'Pipe 1/2" PVC\tpcs\t20\n"Best" tap\t"\t3\n"Nut 3/4""\nlong"\t"box"\t"\nPipe 2"\tm\t4',
      ['1 Pipe 1/2" PVC|pcs|20|', '2 "Best" tap|"|3|', '3 Nut 3/4"\nlong|box|"|', '5 Pipe 2"|m|4|'],
    ],
    ['csv', 'Pipe 2"\n"Best" tap', ['1 Pipe 2"|||', '2 "Best" tap|||']],
    // An inch mark is text. Quoted cells stay as they are.
    ['csv', 'Item,Qty\nPipe 1/2",20\nTap ½",9\n"Tap, 2""",5', ['2 Pipe 1/2"||20|', '3 Tap ½"||9|', '4 Tap, 2"||5|']],
    ['paste', 'Pipe 1/2" 20pcs, elbow 3/4" 10pcs', ['1 Pipe 1/2" 20pcs, elbow 3/4" 10pcs|||']],
    // In a message, the commas of prices and of greetings part no columns.
    ['paste', 'Paper 20 reams at 5,500', ['1 Paper 20 reams at 5,500|||']],
    [
      'paste',
      'Hello, please quote:\nPipe 1/2", 20 pcs at Rwf1,250,000\nTap 2", 5 pcs at $5,500.00',
      ['1 Hello, please quote:|||', '2 Pipe 1/2", 20 pcs at Rwf1,250,000|||', '3 Tap 2", 5 pcs at $5,500.00|||'],
    ],
    // These are tables all the same.
    ['paste', 'Cement 50,100\nSand,20', ['1 Cement 50||100|', '2 Sand||20|']],
    ['paste', 'Cement 50,100 bags\nSand,20 bags', ['1 Cement 50||100 bags|', '2 Sand||20 bags|']],
    ['paste', 'Cement 50,100 pcs.\nTiles,20 m²', ['1 Cement 50||100 pcs.|', '2 Tiles||20 m²|']],
    ['paste', 'Envelope A4,500', ['1 Envelope A4||500|']],
    ['paste', 'Pipe 1/2,500', ['1 Pipe 1/2||500|']],
    ['paste', 'Paper, ream, 20\nScrews for 2,000 hinges', ['1 Paper|ream|20|', '2 Screws for 2|000 hinges||']],
    ['paste', '"Screws for 2,000 hinges","10"', ['1 Screws for 2,000 hinges||10|']],
    ['paste', '"Paper","Frw 5,500"', ['1 Paper||Frw 5,500|']],
    ['paste', '"Best" soap at 5,500, ten boxes', ['1 "Best" soap at 5,500, ten boxes|||']],
    // The price's comma would make 3 pipes at 500 of it. A size is no quantity.
    ['paste', 'Pipe 1/2", 50 pcs, 3,500\nTap 2", 24 pcs, 1,200', ['1 Pipe 1/2"|||', '2 Tap 2"|||']],
    ['paste', 'Soap, box, 5, 900\nSugar, 50 kg, 1,200', ['1 Soap|||', '2 Sugar|||']],
    ['paste', 'Rice\t25 kg\t10\t45000\nCable\t100m\t2\t900', ['1 Rice|25 kg|10|45000', '2 Cable|100m|2|900']],
    ['paste', 'Item, Quantity\nSteel bar 12,300', ['2 Steel bar 12||300|']],
    // A quantity may bring its unit, where no column has any. Sizes, misread figures and sums stay in question.
    [
      'paste',
      'Item, Quantity\nPaper, 20 reams\nHose, 50 metres\nTotal, 70 pcs',
      ['2 Paper|reams|20|', '3 Hose||50 metres|', '4 Total||70 pcs|'],
    ],
    [
      'csv',
      'Item,Unit,Qty\nTap,,3 pcs.\nPipe,m,5 pcs\nRice,,25 kg\nNut,,1OO\nPin,,1lO\nBolt,,5 pcs/box',
      ['2 Tap|pcs.|3|', '3 Pipe|m|5 pcs|', '4 Rice||25 kg|', '5 Nut||1OO|', '6 Pin||1lO|', '7 Bolt||5 pcs/box|'],
    ],
    ['paste', 'Paper\t5500 frw', ['1 Paper||5500 frw|']],
  ]
  // A figure in doubt is kept as written or left out: 1OO with two letters O stays as it is. A
  // unit is split off a quantity only where the row has none: "3 pcs." becomes 3 and "pcs.", but
  // beside a unit of m, "5 pcs" stays whole.
  for (const [type, text, expected] of cases) {
    const { rows } = parseTenderImportTextV24(text, type)
    const read = rows.map((row) => `${row.sourceRow} ${row.description}|${row.unit}|${row.quantity}|${row.unitPrice}`)
    assert.deepEqual(read, expected, text)
  }
})

// A heading's currency can settle which column is the price, and can also rule one out. Wanted in
// RWF, Unit price (USD) beside Unit price (RWF) gives the second column. Unit price ($) with its
// total gives nothing then, but gives the first column when USD is wanted.
test('a price may be headed by the currency that it is wanted in, and no cost, sum or other currency is taken for it', () => {
  // The two headings stand over 7 and 21 in a row with a quantity of 3. As 3 × 7 is 21, the second
  // figure would fit a sum in every case, and the headings must tell. So '7' means the first
  // column was taken, '21' the second, and an empty text neither.
  const cases: [headings: string, price: string | undefined, currency?: string][] = [
    ['Unit price (RWF)|Total (RWF)', '7'],
    ['P.U.(Frw)|P.T.(Frw)', '7'],
    ['Total|Igiciro kuri kimwe', '21'],
    ['Total FRW|Prix de vente FRW', '21'],
    ['Unit price (USD)|Unit price (RWF)', '21'],
    ['Unit price|Price (RWF)', '7'],
    ['Unit price in RWF|Price (RWF)', '7'],
    ['Unit cost (RWF)|Sale price (RWF)', '21'],
    ['Retail price|Unit price', '7'],
    ['Total|Prix unitaire en FRW', '21'],
    // Either may be the cost, or the sum.
    ['Unit cost (RWF)|Price (RWF)', ''],
    ['Price (RWF)|U.P (RWF)', ''],
    // The francs are what the firm pays.
    ['Unit price (RWF)|Selling price (USD)', ''],
    ['Unit price VAT incl.|Total', ''],
    ['Unit (RWF)|Unit price (USD)', ''],
    ['Unit price (Frw)|Unit price (USD)', '21', 'USD'],
    ['Unit price ($)|Total ($)', '7', 'USD'],
    ['Unit price ($)|Total ($)', ''],
    ['Rate|Total', ''],
  ]
  for (const [headings, price, currency = 'RWF'] of cases) {
    const text = `Item|Qty|${headings}\nTap|3|7|21`.replaceAll('|', '\t')
    const table = {
      source: 'Sheet: Lot 1',
      text: text.replace(/[^\t\n]+/g, '"$&"').replaceAll('\t', ','),
      sourceRows: [],
    }
    // Both ways of reading must agree. The unit must stay empty, because the word Unit in Unit
    // price or Unit (RWF) is no unit of measure.
    for (const { rows } of [parseTenderImportTextV24(text, 'paste', currency), parseExtractedTable(table, currency)])
      assert.deepEqual([rows[0]?.unit, rows[0]?.unitPrice], ['', price], headings)
  }
})

// Whether Price is a unit price or a sum is worked out from the quantity where another column
// gives a figure for one piece. With 10 pieces, a Cost of 9000 and a Price of 90000, the Price is
// the sum and is left out; at 11700 it isn't, and is taken. Tax may be in the sum: 10 × 5000 is
// 50000, and with 18 % more it is 59000, so that Price is left out too.
test('neither the firm’s cost nor a line’s sum goes out as the price', () => {
  // The lines begin with the quantity, and there is one expected price for each. Two pieces at a
  // cost of 9000 with a Price of 18000 stay undecided, as this may be the sum or a price of twice
  // the cost; the heading Selling price settles it. Under Each and Price, four of five lines
  // multiply out exactly, and 3 × 70 against 2100 instead of 210 is not enough to make a unit
  // price of the column.
  const cases: [headings: string, lines: string, prices: string[]][] = [
    ['Unit cost|Sales price', '10|12000|18000', ['18000']],
    ['Unit price|Selling price per unit', '10|12000|18000', ['18000']],
    ['Prix unitaire|Prix de vente unitaire', '10|12000|18000', ['18000']],
    ['Price to customers|Unit cost', '10|18000|12000', ['18000']],
    ['Unit price|SP', '10|12000|18000', ['18000']],
    ['Unit price|Total|Total selling', '10|12000|120000|180000', ['']],
    // A name that isn't known here does no harm.
    ['Unit cost|Our price', '10|12000|18000', ['']],
    ['Unit price|+30%', '10|12000|15 600,00 F', ['']],
    ['Unit price|Margin', '10|12000|30%', ['']],
    ['Igiciro|Ayo tugurishaho', '10|12000|18000', ['']],
    ['Sales|Price', '10|24|12000', ['']],
    ['Unit cost|Price', '10|5000|59000', ['']],
    // A form's cost is its price. Days, sums and remarks are none.
    ['Unit cost|Total cost', '1|12000|12000', ['12000']],
    ['Days|Unit cost|Extended price', '10|3|12000|360000', ['12000']],
    ['Unit cost|Amount|Barcode', '10|12000|120,000|44121701', ['12000']],
    ['Unit cost|VAT 18%|Total', '10|12000|21600|141600', ['12000']],
    ['Unit price|Price', '10|12000|120000', ['12000']],
    ['Prix unitaire|Prix', '1|12000|12000', ['12000']],
    ['Unit price|Customer', '10|12000|Jean', ['12000']],
    // The "Price" may be the sum, below titles and above totals, too.
    ['Price per carton|Price', '10|12000|120000', ['']],
    ['Unit price VAT excl.|Price', '10|12000|141600', ['']],
    ['Price|Unit cost', '10|90000|9000', ['']],
    // One slip of the pen saves no sum, nor does a figure that is missing.
    ['Cost|Price', '10|9000|90000\n3||18000\n|500|700', ['', '', '']],
    ['Cost|Price', '10 reams|9000|90000', ['']],
    ['Each|Price', '10|50|500\n4|20|80\n5|10|50\n5|30|150\n3|70|2100', ['', '', '', '', '']],
    ['Price|Price', '||\n1|500|500\n10|12000|120000\n11||120500', ['', '500', '12000', '']],
    // Nothing is proved by a quantity of 1, by two lamps at twice their cost, or by the number of a line.
    ['Cost|Price', '1|12000|13000\n1|9000|9500', ['13000', '9500']],
    ['Cost|Price', '2|9000|18000', ['']],
    ['Unit price|Price', '2|9000|18000', ['']],
    ['Cost|Selling price', '2|9000|18000', ['18000']],
    ['Cost|Price', '10|9000|11700\n2|500|1000', ['11700', '1000']],
  ]
  for (const [headings, lines, prices] of cases) {
    // The goods are called Lamp 0, Lamp 1 and so on. A line that starts with 11 is named Total
    // instead: there 11 is 1 + 10 pieces and 120500 is 500 + 120000, so the row must get no price.
    const goods = lines.split('\n').map((line, at) => `${line.startsWith('11|') ? 'Total' : `Lamp ${at}`}|${line}`)
    const text = [`Item|Qty|${headings}`, ...goods].join('\n').replaceAll('|', '\t')
    const { rows } = parseTenderImportTextV24(text)
    assert.deepEqual(
      rows.map(({ unitPrice }) => unitPrice),
      prices,
      headings,
    )
  }
  // These are whole lists, of which only the first row's price is compared. In the first, line
  // number 2 times quantity 100 happens to be the price of 200, which must not make it a sum.
  // Where Nut is marked USD, that one cell is enough to take the price from Tap, whose own
  // currency is empty.
  for (const [text, price] of [
    ['No|Item|Qty|Price\n2|Tap|100|200', '200'],
    ['Qty|Item|Unit price|Price\n10|Tap|200|2000', '200'],
    // The currency may have a column of its own, and be missing there, or be called otherwise.
    ['Item|Currency|Price\nTap|Frw|200\nNut||50\n|Total|250\n|Director|', '200'],
    ['Item|Currency|Price\nTap||200\nNut|USD|50', ''],
    ['Item|Devise|Price\nTap|Dollars|200', ''],
    ['Item|Devise|Price\nTap|No 12|200', '200'],
    // Above the goods stands nothing.
    ['|Cost|Qty|Price\nTap|200|10|2000', ''],
  ] as const) {
    const { rows } = parseTenderImportTextV24(text.replaceAll('|', '\t'))
    assert.equal(rows[0]?.unitPrice, price, text)
  }
})

// An unread column holds figures that could still be chosen by hand, as Rate beside Total does. A
// missing one means that the list offers nothing right to choose, as when its only quantity is the
// one in stock.
test('figures that may be meant otherwise are said to be unread, not missing', () => {
  const cases: [list: string, quantity: 'read' | 'unread' | 'missing', price: 'read' | 'unread' | 'missing'][] = [
    ['Item|Qty|Pages|Price\nBook|3|200|900', 'read', 'unread'],
    ['Item|Qty|Montant unitaire|Total\nBook|3|900|2700', 'read', 'unread'],
    ['Item|Qty|Unit price VAT incl.|Total\nBook|3|900|2700', 'read', 'unread'],
    ['Item|Qty|PU HTVA|PT HTVA\nBook|3|900|2700', 'read', 'unread'],
    ['Item|Qty|Rate|Total\nBook|3|900|2700', 'read', 'unread'],
    ['Item|Qty|Unit price ($)|Rate\nBook|3|2|1450', 'read', 'missing'],
    ['Item|Qty left|Price\nBook|3|900', 'unread', 'read'],
    ['Item|Needed|Price\nBook|3|900', 'unread', 'read'],
    ['Book|pc|3|900\nPens|100 pcs|3|900', 'unread', 'unread'],
    // Nothing there could be chosen, or it would be wrong: the stock, the firm's cost, a sum, dollars as francs.
    ['Item|Unit\nBook|pc', 'missing', 'missing'],
    ['Item|Qty in stock|Purchase price|Total price\nBook|3|900|2700', 'missing', 'missing'],
    ['Item|Qty|Cost|Price\nLamp|10|9000|90000', 'read', 'missing'],
    ['Item|Qty|Estimated budget\nPrinter|2|600000', 'read', 'missing'],
    ['Item|Quantity A|Quantity B|Unit price|Price\nBook||||', 'missing', 'missing'],
    ['Item|Qty|Unit price (USD)|Unit price VAT incl. (USD)\nBook|3|9|10', 'read', 'missing'],
  ]
  for (const [list, ...found] of cases) {
    const { messages } = parseTenderImportTextV24(list.replaceAll('|', '\t'))
    const said = [
      { unread: /^Quantities not read/, missing: /^No quantity column/ },
      { unread: /^Unit prices not read/, missing: /^No unit-price column/ },
    ].map(({ unread, missing }) => {
      const saysAny = (text: RegExp) => messages.some((message) => text.test(message))
      return saysAny(unread) ? 'unread' : saysAny(missing) ? 'missing' : 'read'
    })
    assert.deepEqual(said, found, list)
  }
})

test('a million blanks in a heading or a cell hold nobody up', () => {
  // Tried anew from each blank, they would take half an hour.
  const blanks = ' '.repeat(1_000_000)
  // Each text stays below the limit of 1 MiB, so the blanks do reach the parser's patterns. No
  // time is measured; a slow pattern would show as a run that drags on.
  const read = [`Item,Qty${blanks}needed\nTap,3`, `Item,Qty\nTap,3${blanks}pcs`].map(
    (text) => parseTenderImportTextV24(text, 'csv').rows[0]?.quantity.length,
  )
  // The heading is still known as a quantity, and its 3 has length 1. In the cell, 1 digit,
  // 1,000,000 blanks and 3 letters stay together as one text of 1,000,004.
  assert.deepEqual(read, [1, 1_000_004])
})

// Cells in no field are shown under their headings in extraColumns, so no figure is lost when a
// choice changes, and a wrong choice can be undone.
test('another column is read for all rows, and what somebody typed stays', () => {
  // Columns are counted from 0 in withColumn: Qty is 1, Unit price 2 and Offer 3. Unit price and
  // Offer may be cost and price, so neither is read at first.
  const list = 'Item\tQty\tUnit price\tOffer\nTap\t3\t700\t900\nPipe\t5\t200\tN/A\nNut\t7\t10\t20'
  const read = parseTenderImportTextV24(list)
  // Stands for an edit by hand: the value goes into the field and also into typed, which marks it
  // as one that a later choice of column must leave alone.
  const type = (parsed: TenderImportParse, at: number, typed: object) => {
    const rows = parsed.rows.map((row, index) => (index === at ? { ...row, ...typed, typed } : row))
    return { ...parsed, rows }
  }
  const shown = ({ rows, messages }: TenderImportParse) => [
    ...rows.map((row) => {
      const others = row.extraColumns.map(({ heading, value }) => `${heading} ${value}`)
      return [row.quantity, row.unitPrice, ...others].join('|')
    }),
    messages[1] ?? '',
  ]
  const extra = 'Additional columns preserved for review: '
  assert.deepEqual(shown(read).slice(0, 1), ['3||Unit price 700|Offer 900'])

  const typed = type(type(read, 0, { unitPrice: '0' }), 1, { quantity: '50' })
  // Row 0 keeps its typed price of 0 instead of 900 and row 1 its typed quantity of 50 instead of
  // 5. Fields that nobody typed follow the new column: row 1 gets N/A as its price, row 2 gets 20.
  const offered = withColumn(typed, 'unitPrice', 3)
  assert.deepEqual(shown(offered), [
    '3|0|Unit price 700',
    '50|N/A|Unit price 200',
    '7|20|Unit price 10',
    `${extra}Unit price`,
  ])
  // The quantity loses its column to the price, and gets it back with the next choice.
  const wrong = withColumn(offered, 'unitPrice', 1)
  // Of the quantities only the typed 50 is left. The Qty figures 5 and 7 now stand as prices,
  // except in row 0 with its typed 0.
  assert.deepEqual(shown(wrong).slice(0, 3), [
    '|0|Unit price 700|Offer 900',
    '50|5|Unit price 200|Offer N/A',
    '|7|Unit price 10|Offer 20',
  ])
  assert.deepEqual(shown(withColumn(wrong, 'unitPrice', 3)), shown(offered))
  assert.deepEqual(shown(withColumn(offered, 'unitPrice', undefined)).slice(2, 3), ['7||Unit price 10|Offer 20'])
  // A quotation in another currency takes no prices, and typed ones stay.
  assert.deepEqual(shown(inCurrency(offered, '')).slice(0, 2), [
    '3|0|Unit price 700|Offer 900',
    '50||Unit price 200|Offer N/A',
  ])
})

test('a text that cannot be read safely is refused', () => {
  const cases: [type: string, text: string, message: string][] = [
    ['paste', ' \n', 'Enter requirements or choose a text document'],
    ['csv', 'a,b\nc,d', 'Use recognizable Description and Quantity column headings, or paste the table manually'],
    ['paste', 'a,b,c,d,e,f', 'Paste 2–5 columns or add Description and Quantity headings'],
    ['paste', 'Item,Qty,Quantity\na,1,2', 'Duplicate column heading: quantity'],
    ['paste', 'Item,Article,Qty\na,b,1', 'Duplicate column heading: description'],
    ['paste', 'a, "b"', 'Malformed quotation mark near source line 1'],
    ['paste', 'a,1\n"b\nc"d,2', 'Unexpected text after quoted field near source line 3'],
    ['paste', 'a,1\n"b\nc,2', 'Unterminated quoted field at source line 2'],
    ['paste', 'Item,Qty', 'No requirement rows found'],
    ['paste', 'Paper\n'.repeat(501), 'Import at most 500 requested items at a time'],
    ['paste', 'é'.repeat(524_289), 'Text extraction is limited to 1 MiB'],
  ]
  for (const [type, text, message] of cases) assert.throws(() => parseTenderImportTextV24(text, type), { message })
})

test('rows of an extracted table keep their place in the document, past blank rows and cells of two lines', () => {
  // sourceRows and sourcePages have one entry for each record of the text, not for each line:
  // headings 4, first pipe 5, blank row 6, second pipe 9. The blank row is dropped but still uses
  // up its entry, or the second pipe would be put at 6 on page 2.
  const { rows, messages } = parseExtractedTable({
    source: 'Sheet: Lot 1',
    sheet: 'Lot 1',
    text: '"Item","Qty","Unit","Store"\n"Pipe\nlong","3","m","A"\n"","","",""\n"Pipe\nlong","3","m","B"',
    sourceRows: [4, 5, 6, 9],
    sourcePages: [0, 0, 2, 3],
  })
  const common = {
    description: 'Pipe\nlong',
    specification: '',
    unit: 'm',
    quantity: 3,
    quotedUnitPriceMinor: null,
    fulfilmentMode: 'physical',
    productId: null,
    sourceTable: 'Sheet: Lot 1',
    sourceSheet: 'Lot 1',
    sourceSku: null,
  }
  // The price is null and not 0, as nobody gave one. Where the page is 0, the row has no
  // sourcePage key at all.
  assert.deepEqual(tenderImportPayloadV24(rows, 0), [
    { ...common, sourceRow: 5, sourceColumns: [{ heading: 'Store', value: 'A' }] },
    { ...common, sourceRow: 9, sourcePage: 3, sourceColumns: [{ heading: 'Store', value: 'B' }] },
  ])
  assert.deepEqual(messages, [
    'No unit-price column: prices remain missing until supplied.',
    'Additional columns preserved for review: Store',
    'Repeated requirements retained at source rows 9. Review legitimate repeats.',
  ])
})

test('an extracted table begins at its headings, whatever title stands above them', () => {
  // Some titles have words that are headings elsewhere, such as Price, Name and Unit, so a known
  // word alone doesn't make a line the headings.
  const titles = [
    '"Requirements"',
    '"Tender 12; lot 3"',
    '"Price list","","",""',
    '"Requirements","","Price",""',
    '"Name","Jean","Unit","Finance"',
  ]
  for (const title of titles) {
    const text = `${title}\n"No","Description","Unit","Qty"\n"1","Pipe, long","m","3"`
    const { rows, messages } = parseExtractedTable({ source: 'Sheet: Lot 1', text, sourceRows: [2, 4, 5] })
    assert.deepEqual(
      rows.map((row) => [row.sourceRow, row.description, row.unit, row.quantity]),
      [[5, 'Pipe, long', 'm', '3']],
      title,
    )
    assert.equal(messages[0], 'Text above the column headings left out: source rows 2.')
  }
  // The heading of the first table's quantities isn't known, that of the second's is.
  const text = '"Requirements"\n"Item","Unit","Required"\n"Pipe","m","3"\n"Item","Unit","Qty"\n"Tap","pc","2"'
  // Starting at the lower, better known headings would lose the Pipe above them. So the table
  // begins at the first headings, and the second ones come through as a row named Item.
  const both = parseExtractedTable({ source: 'Sheet: Lots', text, sourceRows: [1, 2, 3, 4, 5] })
  assert.deepEqual(
    both.rows.map(({ description }) => description),
    ['Pipe', 'Item', 'Tap'],
  )
  const list = parseExtractedTable({ source: 'Word body paragraphs', text: '"Pipe, long"\n"Tap"', sourceRows: [1, 2] })
  assert.deepEqual(
    list.rows.map(({ description }) => description),
    ['Pipe, long', 'Tap'],
  )
})

test('a figure is taken exactly or not at all', () => {
  const typed = ['12.50', '12.5', '12', '0.07', '0', ' ', '90071992547409.91']
  // With two decimals the result is in hundredths: 12.5 gives 1250. In floating point 0.07 × 100
  // isn't exactly 7, so a plain multiplication would fail here. A blank is null, meaning no price,
  // while 0 is a price. The last figure gives the largest integer that a number holds exactly, and
  // one hundredth more is refused.
  const prices = typed.map((price) => tenderImportMinorV24(price, 2))
  assert.deepEqual(prices, [1250, 1250, 1200, 7, 0, null, Number.MAX_SAFE_INTEGER])
  assert.throws(() => tenderImportMinorV24('90071992547409.92', 2), /exceeds safe currency range/)
  for (const price of ['12.5', '5,500', '012', '-1', '1e3', '5.'])
    assert.throws(() => tenderImportMinorV24(price, 0), { message: 'Unit price must fit 0 currency decimals' }, price)

  const row = { ...emptyIntakeRow(7), description: 'Paper', unit: 'ream' }
  // The first two are the limits of a quantity, one billion and one millionth. 0.250 can only be a
  // decimal, while 1.200 may be meant as 1200 and is asked about.
  const right = ['1000000000', '0.000001', '0.250', '2.375']
  const wrong = ['0', '0.1234567', '1000000000.5', '1.200', '1,200', '12,5', '1 200']
  const rows = [...right, ...wrong].map((quantity) => ({ ...row, quantity }))
  // "Row" is the place in the checked list, "source" the line in the document, here 7 for all. The
  // four right ones are rows 1 to 4 and give no message, the seven wrong ones are 5 to 11, and row
  // 12 has two faults and gets two messages.
  assert.deepEqual(validateTenderImportRowsV24([...rows, { ...row, quantity: '1', unit: ' ', unitPrice: 'x' }], 0), [
    ...[5, 6, 7].map((place) => `Row ${place} (source 7): quantity must be positive, max six decimal places`),
    'Row 8 (source 7): write the quantity in plain digits: 1200 or 1.2, not 1.200',
    'Row 9 (source 7): write the quantity in plain digits: 1200 or 1.2, not 1,200',
    'Row 10 (source 7): write the quantity in plain digits: 12.5, not 12,5',
    'Row 11 (source 7): write the quantity in plain digits: 1200, not 1 200',
    'Row 12 (source 7): unit is required (max 40)',
    'Row 12 (source 7): Unit price must fit 0 currency decimals',
  ])
  // Only the first problem of each is compared. A plain spelling is offered where it would be
  // accepted: 5,500.00 is 5500, but 5,500.50 needs decimals that the currency doesn't have, and
  // 5,50 groups no thousands.
  const said = ['5,500', '5,500.00', '1 234 500', '5,500.50', '5,50'].map(
    (unitPrice) => problemsOfRow({ ...row, quantity: '1', unitPrice }, 0)[0]?.message,
  )
  assert.deepEqual(said, [
    'write the price in plain digits: 5500, not 5,500',
    'write the price in plain digits: 5500, not 5,500.00',
    'write the price in plain digits: 1234500, not 1 234 500',
    'Unit price must fit 0 currency decimals',
    'Unit price must fit 0 currency decimals',
  ])
})

test('what a list has in place of a price is left out, and said', () => {
  const row = { ...emptyIntakeRow(7), description: 'Paper', unit: 'ream', quantity: '1' }
  // A price of 0 or 0.00 goes the way of N/A, while 0.05 stays. The text moves to leftOutPrice, so
  // it can still be shown, and the row without a price is valid.
  const read = ['-', 'N/A', '=Prices!B2', 'RWF 3.500', '5,500', '012', '0', '0.00'].map((unitPrice) =>
    withUsablePrice({ ...row, unitPrice }, 2),
  )
  assert.deepEqual(validateTenderImportRowsV24(read, 2), [])
  assert.deepEqual(
    read.map(({ unitPrice, leftOutPrice }) => [unitPrice, leftOutPrice]),
    ['-', 'N/A', '=Prices!B2', 'RWF 3.500', '5,500', '012', '0', '0.00'].map((text) => ['', text]),
  )
  for (const unitPrice of ['', '5500', '0.05'])
    assert.equal(withUsablePrice({ ...row, unitPrice }, 2).unitPrice, unitPrice)
})

test('a formula is no name and no unit, but an arrow may begin one', () => {
  const row = { ...emptyIntakeRow(7), description: '=> Laptop', specification: '=> 16 GB', unit: 'pc', quantity: '1' }
  // Each fault is laid over the good row, and the empty one checks that row itself. A lone = is
  // refused like a formula.
  const faults = [{}, { description: '=Goods!B2' }, { description: '=' }, { unit: '=' }]
  const problems = faults.map((fault) => problemsOfRow({ ...row, ...fault }, 0).map(({ field }) => field))
  assert.deepEqual(problems, [[], ['description'], ['description'], ['unit']])
})

test('a file must be what its name says', () => {
  const marked = Buffer.from('\ufeffQté', 'utf16le')
  assert.equal(decodeTenderDocumentTextV24(marked), 'Qté')
  assert.equal(decodeTenderDocumentTextV24(Buffer.from(marked).swap16()), 'Qté')
  // Name and bytes are checked together. The list.xlsx holds the parts of a Word document, and the
  // cut PDF begins rightly but has no end mark.
  const cases: [name: string, content: string, message: RegExp][] = [
    ['list.txt', 'Q\0t\0y\0', /binary content/],
    ['list.csv', 'Qt\xe9', /Unsupported text encoding/],
    ['list.exe', 'MZ', /not supported for tender attachments/],
    ['list.pdf', '', /file is empty/],
    ['list.pdf', '%PDF-1.7 cut short', /selected PDF format/],
    ['photo.JPEG', '\xff\xd8\xff cut short', /selected JPEG format/],
    ['list.xlsx', 'PK\x03\x04 [Content_Types].xml word/document.xml', /selected XLSX format/],
    ['list.docx', 'PK\x03\x04 word/VBAproject.bin', /Macro-enabled/],
  ]
  // latin1 writes each character as one byte, so \xe9 becomes a lone E9, which is no valid UTF-8.
  for (const [name, content, message] of cases)
    assert.throws(() => inspectTenderDocumentV24(name, Buffer.from(content, 'latin1')), message, name)
})

test('a photo is taken with whatever the phone wrote behind it, and refused where it was cut', () => {
  // As cameras do, with a small copy before the picture.
  const photo = '\xff\xd8\xff\xe1\x00\x0eExif\xff\xd8\xff\xda..\xff\xd9\xff\xdb\x00\x03.\xff\xda\x00\x02data\xff\xd9'
  const inspect = (content: string) => inspectTenderDocumentV24('photo.jpg', Buffer.from(content, 'latin1'))
  for (const behind of ['', '\0', 'a short film']) assert.equal(inspect(photo + behind).mimeType, 'image/jpeg')
  // Of 33 bytes, 32 lack half of the end mark, 28 stop inside the picture data, 22 inside the
  // segment before it, and 19 between the two bytes of a marker. All four still hold the small
  // picture with its own end mark, which must not count.
  for (const left of [photo.length - 1, photo.length - 5, 22, 19])
    assert.throws(() => inspect(photo.slice(0, left)), /or the document is incomplete$/, `${left} bytes`)
})
