/*
 * Checks the rows of a product CSV against each other and against the existing products, and puts
 * the findings into bilingual notices. Each check looks at one row and returns undefined if it is
 * fine, or else the text to quote, which may be empty. `importNotices` pairs the checks with their
 * texts in two groups, refused and doubtful, and `noticesOf` runs each pair over the rows and
 * fills the result into the text. Checks that compare rows are built first from the whole list, so
 * that each row then needs only a lookup.
 */
import type { ProductCsv, ProductCsvRow } from '../../../catalog/productImport.ts'
import { joined } from '../../../shared/format/joined.ts'
import { formatQuantity, groupedByPoints, shortenedCode } from '../../../shared/format/numbers.ts'
import { countsWholePieces, offeredUnits, stockUnits } from '../../../shared/units.ts'
import type { Bilingual } from '../../text/texts.ts'
import { isAbovePrice, namesInUse, type Product, plainName } from './products.ts'

/** What is wrong in the row, empty where something is missing; nothing in a good one. */
type Check = (row: ProductCsvRow) => string | undefined

/**
 * With five rows found, a notice gives the number 5, names the first three and ends in an
 * ellipsis.
 */
const SHOWN_ROWS = 3
const LONGEST_NAME = 30
const units = offeredUnits.join(', ')

/**
 * Letter case doesn't matter. Any type other than stock, even an unknown one, is treated as goods
 * for sale by the checks that use this.
 */
const isIngredient = ({ itemType }: ProductCsvRow) => itemType.toLowerCase() === 'stock'
/** The import cuts fractions off. */
const isNothing = (amount: string) => Math.trunc(Number(amount)) === 0
/**
 * An empty figure passes, as `Number('')` is 0. "1,500" becomes NaN, which fails both comparisons,
 * and negative figures fail the first.
 */
const isNumber = (figure: string) => Number(figure) >= 0 && Number(figure) < 1e12
/**
 * `Number` would read "1.500" as 1.5 without complaint, so the pattern has to be tested as well.
 */
const isAmount = (figure: string) => isNumber(figure) && !groupedByPoints.test(figure)
/**
 * Where whole pieces are counted, "2.5" is refused. For other units it passes, and so may "1.500",
 * as three decimals are plausible in a weight.
 */
const isQuantity = (figure: string, unit: string) =>
  countsWholePieces(unit) ? isAmount(figure) && Number.isInteger(Number(figure)) : isNumber(figure)

function wrongFigure(row: ProductCsvRow): string | undefined {
  const { costPrice, sellingPrice, openingStock, lowStockThreshold, unit } = row
  // The selling price of an ingredient isn't checked here; one that holds a digit from 1 to 9 gets
  // a doubtful notice further down.
  const amounts = isIngredient(row) ? [costPrice] : [costPrice, sellingPrice]
  return (
    amounts.find((figure) => !isAmount(figure)) ??
    [openingStock, lowStockThreshold].find((figure) => !isQuantity(figure, unit))
  )
}

type Coded = Pick<Product, 'sku' | 'barcode'>

/** The code that another row or product has too. Letter case makes no other SKU, but another barcode. */
function takenCode(rows: readonly ProductCsvRow[], products: readonly Product[]): Check {
  // The prefixes keep the two kinds apart, so SKU 123 and barcode 123 don't clash. An empty code
  // gives a falsy key, which is never counted. The order, SKU before barcode, must match the array
  // that the check below picks from.
  const keysOf = ({ sku, barcode }: Coded) => [sku && `sku ${sku.toLowerCase()}`, barcode && `barcode ${barcode}`]
  const times = new Map<string, number>()
  // Rows and products are counted together. A row counts itself once, so only a count above 1
  // means that something else has the code.
  for (const key of [...rows, ...products].flatMap(keysOf)) if (key) times.set(key, (times.get(key) ?? 0) + 1)
  return (row) => {
    // The place is 0 for the SKU, 1 for the barcode and -1 if neither is taken. Index -1 of the
    // array is undefined, which is just what a good row has to return.
    const place = keysOf(row).findIndex((key) => key && (times.get(key) ?? 0) > 1)
    return [row.sku, row.barcode][place]
  }
}

/** Whether the row makes a second product of a name, which the product list has or a row further up. */
function repeatedName(rows: readonly ProductCsvRow[], products: readonly Product[]): Check {
  const isInUse = namesInUse(products)
  // A later entry replaces an earlier one in a Map, so the rows go in from the bottom up and the
  // topmost of each name stays. With Sugar in rows 2 and 9, the map holds row 2, and only row 9 is
  // reported. Rows without a name are passed over here, as they are refused for that already.
  const first = new Map(rows.toReversed().map((row) => [plainName(row.name), row]))
  return (row) => (row.name && (isInUse(row.name) || first.get(plainName(row.name)) !== row) ? '' : undefined)
}

/** Concerns the whole list: its stock stands under a heading that the import doesn't know. */
function noStock(rows: readonly ProductCsvRow[]): Check {
  // One row with a figure other than 0 is enough to silence the notice. Otherwise every row is
  // marked, and the text, having no `{rows}`, appears once.
  const isStocked = rows.some(({ openingStock }) => Number(openingStock) !== 0)
  return () => (isStocked ? undefined : '')
}

/** For `{rows}`: "4 (#12 Sugar: sachet, #15 Rice: bag, #90 Oil: tin …)". */
function noticesOf(rows: readonly ProductCsvRow[], checks: readonly (readonly [Check, Bilingual])[]): Bilingual[] {
  return checks.flatMap(([check, texts]) => {
    // The comparison must be with undefined: an empty string also marks a row, one with nothing to
    // quote.
    const found = rows.filter((row) => check(row) !== undefined)
    if (found.length === 0) return []
    const first = found.slice(0, SHOWN_ROWS).map((row) => {
      const name = row.name.length > LONGEST_NAME ? `${row.name.slice(0, LONGEST_NAME)}…` : row.name
      return joined(' ', `#${row.row}`, joined(': ', name, check(row)))
    })
    const inWords = `${formatQuantity(found.length)} (${first.join(', ')}${found.length > SHOWN_ROWS ? ' …' : ''})`
    // The replacement is a function because a plain string would have sequences such as `$&`
    // interpreted, and product names from the file may contain them.
    const [english, kinyarwanda] = texts.map((text) => text.replace('{rows}', () => inWords)) as [string, string]
    return [[english, kinyarwanda]]
  })
}

/** The import names no row that it refuses, and takes what is missing for nothing: both are told before it. */
export function importNotices({ rows, leftOut, hasUnits }: ProductCsv, products: readonly Product[]) {
  // The checks are independent, so one row can turn up in several notices. Those on `leftOut` and
  // `hasUnits` ignore the row and mark all of them, which yields one notice for the file, or none
  // if it has no rows.
  return {
    refused: noticesOf(rows, [
      [
        ({ name }) => (/^\P{Cc}{1,120}$/u.test(name) ? undefined : ''),
        [
          'Rows without a name, or with one that is too long or has a line break: {rows}.',
          'Imirongo idafite izina, cyangwa ifite irirerire cyane cyangwa iririmo umurongo mushya: {rows}.',
        ],
      ],
      [
        ({ itemType }) => (/^(retail|stock)$/i.test(itemType) ? undefined : itemType),
        [
          'Rows whose item_type is neither retail nor stock: {rows}.',
          'Imirongo ifite item_type itari retail cyangwa stock: {rows}.',
        ],
      ],
      [
        ({ unit }) => (stockUnits.includes(unit.toLowerCase()) ? undefined : unit),
        [
          `Rows with an unknown unit: {rows}. The units are ${units}.`,
          `Imirongo ifite igipimo kitazwi: {rows}. Ibipimo ni ${units}.`,
        ],
      ],
      [
        wrongFigure,
        [
          'Rows with an amount that is no plain number: {rows}. Write 1500, not 1,500 or 1.500. Pieces are whole.',
          'Imirongo ifite umubare utanditse neza: {rows}. Andika 1500, atari 1,500 cyangwa 1.500. Ibibarwa byuzuye ntibigira igice.',
        ],
      ],
      [
        ({ sku, barcode }) => [sku, barcode].find((code) => shortenedCode.test(code)),
        [
          'Rows whose SKU or barcode the spreadsheet has shortened: {rows}. In the original list, format that column as a number without decimals, and save it as CSV again.',
          'Imirongo ifite SKU cyangwa barcode yagabanyijwe na porogaramu y’imbonerahamwe: {rows}. Mu rutonde rw’umwimerere, shyira iyo nkingi mu mibare idafite ibice, wongere urubike nka CSV.',
        ],
      ],
      [
        takenCode(rows, products),
        [
          'Rows whose SKU or barcode another row or product has: {rows}.',
          'Imirongo ifite SKU cyangwa barcode isanzwe ku wundi murongo cyangwa igicuruzwa: {rows}.',
        ],
      ],
    ]),
    doubtful: noticesOf(rows, [
      [
        () => (leftOut.length > 0 ? '' : undefined),
        [
          `Columns that are left out: ${leftOut.join(', ')}. Where one matters, give it one of the names above, and choose the file again.`,
          `Inkingi zitinjizwa: ${leftOut.join(', ')}. Niba hari ikenewe, yite rimwe mu mazina yo haruguru, wongere uhitemo dosiye.`,
        ],
      ],
      [
        () => (hasUnits ? undefined : ''),
        [
          'Without a column “unit”, everything is counted in pcs. For what you sell by weight or volume, write kg or litre there: goods with a stock keep their unit.',
          'Iyo nta nkingi “unit” ihari, byose bibarwa muri pcs. Ibyo ugurisha ku bipimo, handike kg cyangwa litre: ibifite stock ntibihindurirwa igipimo.',
        ],
      ],
      [noStock(rows), ['No product on this list gets any stock.', 'Nta gicuruzwa cyo kuri uru rutonde gihabwa stock.']],
      [
        // "1,500" is a price, too.
        (row) => (isIngredient(row) && /[1-9]/.test(row.sellingPrice) ? '' : undefined),
        [
          'Ingredients with a selling price: {rows}. They can’t be sold. For goods, write “retail” as item_type.',
          'Ibikoresho by’ibanze bifite igiciro cyo kugurisha: {rows}. Ntibigurishwa. Ku bicuruzwa, andika “retail” muri item_type.',
        ],
      ],
      [
        (row) => (!isIngredient(row) && isNothing(row.sellingPrice) ? '' : undefined),
        [
          'Rows without a selling price: {rows}. They would be sold for nothing.',
          'Imirongo idafite igiciro cyo kugurisha: {rows}. Byagurishwa ku busa.',
        ],
      ],
      [
        ({ costPrice }) => (isNothing(costPrice) ? '' : undefined),
        [
          'Rows without a cost: {rows}. All that they bring in would count as profit.',
          'Imirongo idafite igiciro cyo kurangura: {rows}. Ibyo yinjiza byose byabarwa nk’inyungu.',
        ],
      ],
      [
        (row) =>
          !isIngredient(row) &&
          isAmount(row.sellingPrice) &&
          isAbovePrice(Number(row.costPrice), Number(row.sellingPrice))
            ? ''
            : undefined,
        [
          'Rows that cost more than they sell for: {rows}. Is the cost for another unit, such as a carton?',
          'Imirongo ifite igiciro cyo kurangura kirenze icyo kugurisha: {rows}. Ese ni icy’ikindi gipimo, nka carton?',
        ],
      ],
      [
        repeatedName(rows, products),
        [
          'Rows whose name is already in the product list, or further up in the file: {rows}. They are added once more, with their stock.',
          'Imirongo ifite izina risanzwe ku rutonde rw’ibicuruzwa, cyangwa hejuru muri dosiye: {rows}. Yongera kwinjizwa, hamwe na stock yayo.',
        ],
      ],
    ]),
  }
}
