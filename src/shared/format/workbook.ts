/** A spreadsheet file. The page writes plain ones; the back end's documents add styles and a logo. */
import {
  contentTypes,
  escapeXml,
  OFFICE_TYPE,
  RELATIONSHIPS,
  type Relationship,
  relationshipsOf,
  SCHEMAS,
  xmlPart,
} from './ooxml.ts'
import { FIRST_ZIP_DAY, type ZipEntry, zipStore } from './zip.ts'

export const SPREADSHEET = `${SCHEMAS}/spreadsheetml/2006/main`

export type CellValue = string | number | null | undefined

/** A name that spreadsheets accept for a sheet. */
export function sheetName(name: string): string {
  return name.replace(/[\\/*?:[\]]/g, ' ').slice(0, 31) || 'Report'
}

/** The column's letters, counted from 0: "A", "Z", "AA". */
export function columnLetter(index: number): string {
  let name = ''
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26))
    name = String.fromCharCode(65 + ((rest - 1) % 26)) + name
  return name
}

/** Column and row are counted from 0. Whatever is no number is an inline text, so nothing can become a formula. */
export function cellXml(value: CellValue, column: number, row: number, style = 0): string {
  const start = `<c r="${columnLetter(column)}${row + 1}"${style ? ` s="${style}"` : ''}`
  if (Number.isFinite(value)) return `${start}><v>${value}</v></c>`
  return `${start} t="inlineStr"><is><t xml:space="preserve">${escapeXml(value)}</t></is></c>`
}

function sheetDataXml(rows: readonly (readonly CellValue[])[]): string {
  const lines = rows.map(
    (cells, row) => `<row r="${row + 1}">${cells.map((value, column) => cellXml(value, column, row)).join('')}</row>`,
  )
  return `<sheetData>${lines.join('')}</sheetData>`
}

/** What a workbook holds beside its sheets, and who refers to it. */
export interface WorkbookExtras {
  readonly parts?: readonly ZipEntry[]
  readonly types?: Readonly<Record<string, string>>
  readonly ofPackage?: readonly Relationship[]
  readonly ofWorkbook?: readonly Relationship[]
}

/** The file of these sheets, each given as its `worksheet` element. The first is "xl/worksheets/sheet1.xml". */
export function packWorkbook(
  sheets: readonly { readonly name: string; readonly xml: string }[],
  { parts = [], types = {}, ofPackage = [], ofWorkbook = [] }: WorkbookExtras = {},
): Uint8Array {
  const placed = sheets.map((sheet, at) => ({ ...sheet, id: at + 1, path: `worksheets/sheet${at + 1}.xml` }))
  const names = placed.map(({ name, id }) => `<sheet name="${escapeXml(name)}" sheetId="${id}" r:id="rId${id}"/>`)
  const entries = [
    contentTypes({
      '/xl/workbook.xml': `${OFFICE_TYPE}.spreadsheetml.sheet.main+xml`,
      ...Object.fromEntries(placed.map(({ path }) => [`/xl/${path}`, `${OFFICE_TYPE}.spreadsheetml.worksheet+xml`])),
      ...types,
    }),
    relationshipsOf('', [['rId1', `${RELATIONSHIPS}/officeDocument`, 'xl/workbook.xml'], ...ofPackage]),
    xmlPart(
      'xl/workbook.xml',
      `<workbook xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}"><bookViews><workbookView/></bookViews>` +
        `<sheets>${names.join('')}</sheets></workbook>`,
      true,
    ),
    relationshipsOf('xl/workbook.xml', [
      ...placed.map(({ id, path }): Relationship => [`rId${id}`, `${RELATIONSHIPS}/worksheet`, path]),
      ...ofWorkbook,
    ]),
    ...placed.map(({ path, xml }) => xmlPart(`xl/${path}`, xml, true)),
    ...parts,
  ]
  return zipStore(entries, FIRST_ZIP_DAY)
}

/** Widths are in characters. */
export function columnsXml(widths: readonly number[]): string {
  const columns = widths.map((width, at) => `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`)
  // Excel takes an empty list for damage.
  return columns.length > 0 ? `<cols>${columns.join('')}</cols>` : ''
}

const [NARROWEST_COLUMN, WIDEST_COLUMN] = [9, 60]
/** Leaves a gap to the next column, and a figure that just fits would read "####". */
const MARGIN = 2

/** A column is measured in digits, and a capital takes more room than one: many names are typed in capitals. */
function roomFor(value: CellValue): number {
  const text = String(value ?? '')
  return text.length + (text.match(/[A-Z]/g)?.length ?? 0) / 4 + MARGIN
}

/** Each column is as wide as its longest cell. A title or note alone in its row runs on over the empty ones beside it. */
function widthsOf(rows: readonly (readonly CellValue[])[]): number[] {
  const widths: number[] = []
  for (const row of rows)
    if (row.length > 1)
      for (const [column, value] of row.entries())
        widths[column] = Math.max(widths[column] ?? NARROWEST_COLUMN, roomFor(value))
  return widths.map((width) => Math.min(width, WIDEST_COLUMN))
}

/** A workbook of bare tables, one a sheet. */
export function plainWorkbook(
  sheets: readonly { readonly name: string; readonly rows: readonly (readonly CellValue[])[] }[],
): Uint8Array {
  const views = '<sheetViews><sheetView workbookViewId="0"/></sheetViews>'
  return packWorkbook(
    sheets.map(({ name, rows }) => ({
      name: sheetName(name),
      xml: `<worksheet xmlns="${SPREADSHEET}">${views}${columnsXml(widthsOf(rows))}${sheetDataXml(rows)}</worksheet>`,
    })),
  )
}
