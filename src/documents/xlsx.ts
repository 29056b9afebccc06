/** The workbook of a printed page. Excel holds every part to the order of its schema: don't move an element. */
import { escapeXml, OFFICE_TYPE, RELATIONSHIPS, relationshipsOf, SCHEMAS, xmlPart } from '../shared/format/ooxml.ts'
import { cellXml, columnsXml, packWorkbook, SPREADSHEET, type WorkbookExtras } from '../shared/format/workbook.ts'
import { sumOf } from '../shared/sumOf.ts'
import type { Block, Cell } from './blocks.ts'
import type { Logo } from './logo.ts'
import { DRAWING, extentOf, pictureXml } from './picture.ts'

export interface SheetCell {
  readonly value: string | number
  readonly numberFormat?: string
  /** Stands in a column of amounts. */
  readonly numeric?: boolean | undefined
}

/**
 * A row without a kind is ordinary. One without cells is a gap, and one with a single cell is
 * merged across the sheet by xlsxFor.
 */
export interface SheetRow {
  readonly cells: readonly SheetCell[]
  readonly kind?: 'heading' | 'tableHead' | undefined
}

/**
 * A spreadsheet number holds 15 significant digits; further ones would turn into zeros.
 */
const MOST_DIGITS = 15
/**
 * Excel's limit for the height of a row, in points.
 */
const TALLEST_ROW = 409
/**
 * Lower numbers belong to the formats built into Excel.
 */
const FIRST_OWN_FORMAT = 164
/** Places in the list of cell formats; one for each number format follows. */
const styles = { wrapped: 1, heading: 2, tableHead: 3, headOfNumbers: 4, firstNumber: 5 }

export function xlsxFor(blocks: readonly Block[], logo: Logo | undefined, title: string): Uint8Array {
  const rows = blocks.flatMap(rowsOf)
  // Only the first table is asked. If its first head cell is "#", column A holds row numbers and
  // can be narrow, and the text column B gets the width instead.
  const isNumbered = blocks.find((block) => 'rows' in block)?.rows[0]?.[0]?.text === '#'
  const widths = isNumbered ? [7, 44, 18, 20, 20, 20, 20, 12, 12] : [28, 24, 22, 22, 22, 22, 22, 12, 12]
  const drawing = logo && drawingOf(logo)
  // A row of one cell spans A to G, which leaves H free for the logo. The empty rows around a
  // table have no cells and are not merged.
  const merges = rows.flatMap(({ cells }, at) => (cells.length === 1 ? `A${at + 1}:G${at + 1}` : []))
  // The first cell of the first row also serves as the author in the file's properties.
  return wrappedWorkbook('Document', rows, widths, merges, {
    parts: [propertiesPart(title, rows[0]?.cells[0]?.value), ...(drawing?.parts ?? [])],
    types: { '/docProps/core.xml': 'application/vnd.openxmlformats-package.core-properties+xml', ...drawing?.types },
    ofPackage: [['properties', `${SCHEMAS}/package/2006/relationships/metadata/core-properties`, 'docProps/core.xml']],
    hasLogo: logo !== undefined,
  })
}

/** A sheet whose rows and merges are given. Its texts wrap, so that none is cut off in print. Widths are in characters. */
export function wrappedWorkbook(
  name: string,
  rows: readonly SheetRow[],
  widths: readonly number[],
  merges: readonly string[],
  { hasLogo = false, ...extras }: WorkbookExtras & { readonly hasLogo?: boolean } = {},
): Uint8Array {
  // Each number format once, in order of first use. A format's place in this list decides its
  // style number, so sheetXml and stylesPart must be given the same list.
  const formats = [...new Set(rows.flatMap(({ cells }) => cells.flatMap(({ numberFormat }) => numberFormat ?? [])))]
  // The parts and types of the caller are joined with those of the styles. The relationship to the
  // styles comes after the spread, so it replaces an ofWorkbook that the caller passes.
  return packWorkbook([{ name, xml: sheetXml(rows, widths, merges, formats, hasLogo) }], {
    ...extras,
    parts: [stylesPart(formats), ...(extras.parts ?? [])],
    types: { '/xl/styles.xml': `${OFFICE_TYPE}.spreadsheetml.styles+xml`, ...extras.types },
    ofWorkbook: [['styles', `${RELATIONSHIPS}/styles`, 'styles.xml']],
  })
}

/**
 * A text becomes a row of one cell. A table becomes its rows between two empty ones, and its first
 * row is taken for the head.
 */
function rowsOf(block: Block): SheetRow[] {
  if ('text' in block) return [{ cells: [sheetCell(block)], kind: block.level ? 'heading' : undefined }]
  const rows = block.rows.map(
    (row, at): SheetRow => ({ cells: row.map(sheetCell), kind: at === 0 ? 'tableHead' : undefined }),
  )
  return [{ cells: [] }, ...rows, { cells: [] }]
}

/** Thousands apart, and this many decimals. */
export const groupedFormat = (decimals: number) => `#,##0${decimals ? `.${'0'.repeat(decimals)}` : ''}`

/**
 * Takes 1,234.50 and 1234 and -5, but not 12,34, as commas must part groups of three. The one
 * captured group is the decimals, whose count sets the number format.
 */
const amount = /^-?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d+))?$/
const currency = /^[A-Z]{3}$/

/** An amount with its currency becomes a number that still shows it, unless a spreadsheet would lose digits of it. */
function sheetCell({ text, numeric }: Cell): SheetCell {
  // Only cells marked numeric are split, so a plain text that happens to read like an amount stays
  // a text. "UGX 1,234.50" gives the code UGX, the figure 1,234.50 and the decimals 50.
  const words = numeric ? text.split(/\s+/) : []
  const code = words.find((word) => currency.test(word))
  const [figure, decimals] = amount.exec(words.find((word) => word !== code) ?? '') ?? []
  // Anything but one code and one figure stays text, and so does a figure of 16 digits or more,
  // decimals and leading zeros included. Spaces around line breaks are dropped, since heightOf
  // counts the lines as they stand.
  if (words.length !== 2 || !code || !figure || figure.replace(/\D/g, '').length > MOST_DIGITS)
    return { value: text.replace(/ ?\n ?/g, '\n'), numeric }
  // "UGX 1,234.50" becomes 1234.5 with the format "UGX" #,##0.00, so the last zero is still shown.
  // The code stands in front, wherever it stood in the text.
  return {
    value: Number(figure.replaceAll(',', '')),
    numberFormat: `"${code}" ${groupedFormat(decimals?.length ?? 0)}`,
  }
}

/** Spreadsheets don't fit a merged cell's row to its text, so every height is estimated here, in points. */
function heightOf({ cells, kind }: SheetRow, widths: readonly number[]): number {
  if (kind === 'heading') return 24
  const heights = cells.map(({ value }, column) => {
    // How many characters fit on a line. A lone cell is merged over A to G and gets 110; any other
    // gets 0.65 of its column's width, so 13 in a column of 20.
    const capacity = cells.length === 1 ? 110 : 0.65 * (widths[column] ?? 20)
    const lines = String(value).split('\n')
    // Each line takes 15 points and the cell 6 more. A text of 30 characters in a column of 20
    // needs three lines, hence 51 points. An empty line still counts as one.
    return 6 + 15 * sumOf(lines, (line) => Math.max(1, Math.ceil(line.length / capacity)))
  })
  // The tallest cell decides. The 20 is also the height of a row without cells, where the list of
  // heights is empty.
  return Math.min(TALLEST_ROW, Math.max(20, ...heights))
}

/** Excel takes an empty list for damage. */
function mergesXml(ranges: readonly string[]): string {
  const merges = ranges.map((range) => `<mergeCell ref="${range}"/>`)
  return merges.length > 0 ? `<mergeCells count="${merges.length}">${merges.join('')}</mergeCells>` : ''
}

function sheetXml(
  rows: readonly SheetRow[],
  widths: readonly number[],
  merges: readonly string[],
  formats: readonly string[],
  hasLogo: boolean,
): string {
  // The order of the tests matters: a numeric head cell must be caught before the kind is looked
  // up, or it would lose its right alignment. The kinds double as keys of styles. With two number
  // formats, the cells of the second get style 5 + 1 = 6.
  const styleOf = ({ kind }: SheetRow, { numberFormat, numeric }: SheetCell) => {
    if (kind === 'tableHead' && numeric) return styles.headOfNumbers
    if (kind) return styles[kind]
    return numberFormat ? styles.firstNumber + formats.indexOf(numberFormat) : styles.wrapped
  }
  const lines = rows.map((row, at) => {
    const cells = row.cells.map((cell, column) => cellXml(cell.value, column, at, styleOf(row, cell)))
    return `<row r="${at + 1}" ht="${heightOf(row, widths)}" customHeight="1">${cells.join('')}</row>`
  })
  // The page setup fits the sheet to one page in width and lets it run to as many pages as it
  // needs in height, which works only with fitToPage switched on. The id companyLogo must equal
  // the one that drawingOf gives its relationship.
  return [
    `<worksheet xmlns="${SPREADSHEET}" xmlns:r="${RELATIONSHIPS}">`,
    '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>',
    columnsXml(widths),
    `<sheetData>${lines.join('')}</sheetData>`,
    mergesXml(merges),
    '<printOptions horizontalCentered="1"/>',
    '<pageMargins left="0.3" right="0.3" top="0.4" bottom="0.4" header="0.2" footer="0.2"/>',
    '<pageSetup paperSize="9" orientation="landscape" fitToWidth="1" fitToHeight="0"/>',
    hasLogo ? '<drawing r:id="companyLogo"/>' : '',
    '</worksheet>',
  ].join('')
}

function stylesPart(formats: readonly string[]) {
  // Leaves an empty list out altogether, as happens to numFmts when no cell has a number format.
  const list = (name: string, items: readonly string[]) =>
    items.length > 0 ? `<${name} count="${items.length}">${items.join('')}</${name}>` : ''
  const font = (size: number, bold = '') => `<font>${bold}<sz val="${size}"/><name val="Arial"/></font>`
  const fill = (pattern: string, colours = '') =>
    `<fill><patternFill patternType="${pattern}">${colours}</patternFill></fill>`
  const plain = '<xf numFmtId="0" fontId="0" fillId="0" borderId="0"'
  // Font and fill are places in the lists below: font 1 is the large bold one, font 2 the small
  // bold one, and fill 2 the tint of table heads.
  const wrapped = (format: number, font = 0, fill = 0, side = 'general') =>
    `<xf numFmtId="${format}" fontId="${font}" fillId="${fill}" borderId="0" xfId="0" applyNumberFormat="1" ` +
    `applyFont="1" applyFill="1" applyAlignment="1"><alignment horizontal="${side}" vertical="top" wrapText="1"/></xf>`
  // The first format gets id 164, the next 165. The cell formats at the end of cellXfs refer to
  // these ids.
  const own = formats.map((code, at) => ({ id: FIRST_OWN_FORMAT + at, code }))
  // Cells name their format by its place in cellXfs, so the order there must match styles: plain,
  // wrapped, heading, table head, head of numbers, then one for each number format. An entry put
  // in between would shift the look of every cell after it.
  const xml = [
    list(
      'numFmts',
      own.map(({ id, code }) => `<numFmt numFmtId="${id}" formatCode="${escapeXml(code)}"/>`),
    ),
    list('fonts', [font(10), font(14, '<b/>'), font(10, '<b/>')]),
    // The first two fills are reserved, whether used or not.
    list('fills', [fill('none'), fill('gray125'), fill('solid', '<fgColor rgb="FFEEF2F6"/><bgColor indexed="64"/>')]),
    list('borders', ['<border><left/><right/><top/><bottom/><diagonal/></border>']),
    list('cellStyleXfs', [`${plain}/>`]),
    list('cellXfs', [
      `${plain} xfId="0"/>`,
      wrapped(0),
      wrapped(0, 1),
      wrapped(0, 2, 2),
      wrapped(0, 2, 2, 'right'),
      ...own.map(({ id }) => wrapped(id)),
    ]),
    list('cellStyles', ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
  ]
  return xmlPart('xl/styles.xml', `<styleSheet xmlns="${SPREADSHEET}">${xml.join('')}</styleSheet>`, true)
}

function propertiesPart(title: string, author: unknown) {
  const namespaces = `xmlns:cp="${SCHEMAS}/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"`
  const facts = `<dc:title>${escapeXml(title)}</dc:title><dc:creator>${escapeXml(author)}</dc:creator>`
  return xmlPart('docProps/core.xml', `<cp:coreProperties ${namespaces}>${facts}</cp:coreProperties>`, true)
}

/** The logo stands in column H, beside the merged rows of the letterhead. */
function drawingOf(logo: Logo): WorkbookExtras {
  // Both paths are relative to the xl folder. The relationships below reach them through "../", as
  // they start from folders one level further down.
  const [drawing, media] = ['drawings/company.xml', `media/company.${logo.extension}`]
  const namespaces = `xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${RELATIONSHIPS}"`
  // Columns and rows count from 0 here, so column 7 is H and row 0 the first. Only this corner is
  // tied to a cell; the size is given apart, so column widths do not stretch the logo.
  const corner = '<xdr:col>7</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>0</xdr:row><xdr:rowOff>0</xdr:rowOff>'
  const anchor = `<xdr:from>${corner}</xdr:from><xdr:ext ${extentOf(logo)}/>${pictureXml('xdr', 'logo', logo)}<xdr:clientData/>`
  // The sheet points to the drawing and the drawing to the image, each by a relationship of its
  // own. If one link is lost, the logo is not shown.
  return {
    parts: [
      relationshipsOf('xl/worksheets/sheet1.xml', [['companyLogo', `${RELATIONSHIPS}/drawing`, `../${drawing}`]]),
      xmlPart(`xl/${drawing}`, `<xdr:wsDr ${namespaces}><xdr:oneCellAnchor>${anchor}</xdr:oneCellAnchor></xdr:wsDr>`),
      relationshipsOf(`xl/${drawing}`, [['logo', `${RELATIONSHIPS}/image`, `../${media}`]]),
      { name: `xl/${media}`, data: logo.bytes },
    ],
    types: { [logo.extension]: logo.mediaType, [`/xl/${drawing}`]: `${OFFICE_TYPE}.drawing+xml` },
  }
}
