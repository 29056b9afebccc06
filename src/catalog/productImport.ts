import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { type Db, tx, unlessTaken } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, optionalAmount, recordOf } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import { groupedByPoints, shortenedCode } from '../shared/format/numbers.ts'
import { columnLetter } from '../shared/format/workbook.ts'
import { countsWholePieces } from '../shared/units.ts'
import { insertProduct } from './productCreation.ts'
import {
  type ProductInput,
  type ProductValues,
  parseProductInput,
  readItemType,
  readProductName,
} from './productInput.ts'

const MOST_ROWS = 10_000

/** Each field of a product with its column in the file, and what an empty cell means. */
const columns = {
  name: ['name', ''],
  sku: ['sku', ''],
  barcode: ['barcode', ''],
  category: ['category', ''],
  itemType: ['item_type', 'retail'],
  unit: ['unit', 'pcs'],
  costPrice: ['cost_price', '0'],
  sellingPrice: ['selling_price', '0'],
  openingStock: ['opening_stock', '0'],
  lowStockThreshold: ['low_stock_threshold', '5'],
} as const

/** What the exported inventory report calls them, in English and Kinyarwanda, where it has words of its own. */
const reportHeads = new Map([
  ['product_name', 'name'],
  ["izina_ry'igicuruzwa", 'name'],
  ['icyiciro', 'category'],
  ['igipimo', 'unit'],
  ['igiciro_cyo_kurangura', 'cost_price'],
  ['igiciro_cyo_kugurisha', 'selling_price'],
  ['current_stock', 'opening_stock'],
  ['stock_iriho', 'opening_stock'],
  ['burira_igihe_hasigaye', 'low_stock_threshold'],
])

/** A line of the file as it was read, unchecked. The header is row 1, and blank lines are not counted. */
export type ProductCsvRow = { readonly row: number } & Readonly<Record<keyof typeof columns, string>>

export interface ProductCsv {
  readonly rows: readonly ProductCsvRow[]
  /** The headings of columns that hold something, and go nowhere; a letter where there is none. */
  readonly leftOut: readonly string[]
  /** Whether any row names its unit. */
  readonly hasUnits: boolean
}

/** Forgiving, as files from spreadsheets need it: a quote may open anywhere, and one left open runs to the end. */
function parseCsv(text: string): string[][] {
  const records: string[][] = []
  let record: string[] = []
  let field = ''
  let quoted = false
  const endField = () => {
    record.push(field.trim())
    field = ''
  }
  const endRecord = () => {
    endField()
    if (record.some(Boolean)) records.push(record)
    record = []
  }
  for (let at = 0; at < text.length; at++) {
    const character = text[at]
    if (character === '"') {
      if (quoted && text[at + 1] === '"') field += text[++at]
      else quoted = !quoted
    } else if (quoted) field += character
    else if (character === ',') endField()
    else if (character === '\n') endRecord()
    else if (character !== '\r') field += character
  }
  endRecord()
  return records
}

/** Also drops the mark that spreadsheets put before the text. */
function decoded(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw new Error('Unsupported text encoding; save the file as "CSV UTF-8" and choose it again')
  }
}

function readProducts(text: string): ProductCsv {
  const [header = [], ...records] = parseCsv(text)
  if (records.length === 0) throw new Error('CSV must contain a header row and at least one product')
  const written = header.map((head) => head.toLowerCase())
  const plain = written.map((head) => head.replace(/[\s-]+/g, '_'))
  // No other report says what is in stock. A list with a "name" is somebody's own, and "Igipimo" may be anything there.
  const isReport = !plain.includes('name') && plain.some((head) => reportHeads.get(head) === 'opening_stock')
  const heads = isReport ? plain.map((head) => reportHeads.get(head) ?? head) : plain
  // Beside "selling_price", people keep a "Selling price" of their own.
  const placeOf = (head: string) => (written.includes(head) ? written : heads).indexOf(head)
  if (!heads.includes('name')) throw new Error('CSV is missing required column: name')
  const width = heads.findLastIndex(Boolean) + 1
  const wider = records.findIndex((record) => record.slice(width).some(Boolean))
  if (wider >= 0)
    throw new Error(
      `Row ${wider + 2} (${records[wider]?.[heads.indexOf('name')]}) has more cells than the heading. Write amounts without commas, as 1500, and give every column a heading`,
    )
  const fields = Object.entries(columns).map(([field, [head, empty]]) => ({ field, place: placeOf(head), empty }))
  const rows = records.map((record, index) => ({
    row: index + 2,
    ...Object.fromEntries(fields.map(({ field, place, empty }) => [field, record[place] || empty])),
  })) as ProductCsvRow[]
  const isLeftOut = (at: number) => fields.every(({ place }) => place !== at) && records.some((record) => record[at])
  return {
    rows,
    leftOut: header.flatMap((head, at) => (isLeftOut(at) ? [head || columnLetter(at)] : [])),
    hasUnits: records.some((record) => record[placeOf('unit')]),
  }
}

export async function selectCsv(
  request: Request,
): Promise<{ canceled: true; rows: [] } | ({ canceled: false; fileName: string } & ProductCsv)> {
  const again = request.hold('Business changed while choosing the file. Try again.')
  const path = await platform().chooseFile({ types: [{ name: 'CSV files', extensions: ['csv'] }] })
  if (!path) return { canceled: true, rows: [] }
  again()
  return { canceled: false, fileName: basename(path), ...readProducts(decoded(readFileSync(path))) }
}

function refuseShortened({ name, sku, barcode }: ProductValues): void {
  if ([barcode, sku].some((code) => code && shortenedCode.test(code)))
    throw new Error(
      `${name}: the spreadsheet has shortened its barcode or SKU. In the original list, format that column as a number without decimals, and save it as CSV again`,
    )
}

/** Read as a fraction, a price of "1.500" would be cut to 1. */
function refuseGrouped(input: Untrusted<ProductInput>): void {
  const name = readProductName(input.name)
  const prices = readItemType(input) === 'stock' ? [input.costPrice] : [input.costPrice, input.sellingPrice]
  const isCounted = countsWholePieces(asText(input.unit ?? 'pcs'))
  const pieces = isCounted ? [input.openingStock, input.lowStockThreshold] : []
  const grouped = [...prices, ...pieces]
    .map((figure) => asText(figure).trim())
    .find((figure) => groupedByPoints.test(figure))
  if (grouped)
    throw new Error(`${name}: ${grouped} may be thousands or a fraction. Write it as a whole number, without points`)
}

function readRow(db: Db, row: unknown): ProductValues {
  const input = recordOf(row)
  refuseGrouped(input)
  const product = parseProductInput(db, input)
  refuseShortened(product)
  // A form can't hold a price such as "5,000", but a file can, and it must not pass for 0.
  optionalAmount(input.costPrice, 'Cost price')
  if (product.itemType !== 'stock') optionalAmount(input.sellingPrice, 'Selling price')
  return product
}

/** A SKU such as we give by ourselves. Its row goes in first, or a row without one would take it. */
const hasOurSku = ({ sku }: ProductValues) => /^ORVA-/i.test(sku ?? '')

/** All rows or none. */
export function importCsv(
  { db, session }: Request,
  { rows }: Untrusted<{ rows: readonly ProductCsvRow[] }>,
): { count: number } {
  if (!Array.isArray(rows) || rows.length === 0) throw new Error('There are no products to import')
  if (rows.length > MOST_ROWS) throw new Error('Import is limited to 10,000 products at a time')
  const products = rows
    .map((row) => readRow(db, row))
    .sort((one, other) => Number(hasOurSku(other)) - Number(hasOurSku(one)))
  const count = products.length
  return unlessTaken('Import stopped because a SKU or barcode is duplicated. No rows were imported.', () =>
    tx(db, () => {
      for (const product of products) insertProduct(db, product, session.userId)
      audit(db, { user: session.userId, action: 'PRODUCTS_IMPORTED', type: 'product', details: { count } })
      return { count }
    }),
  )
}
