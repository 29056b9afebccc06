/** Word files. Lengths are twips, twentieths of a point; sizes of type are half points. */
import {
  contentTypes,
  escapeXml,
  OFFICE_TYPE,
  RELATIONSHIPS,
  relationshipsOf,
  SCHEMAS,
  xmlPart,
} from '../shared/format/ooxml.ts'
import { type ZipEntry, zipStore } from '../shared/format/zip.ts'
import { type Block, type Cell, cellWidths, type Rows, TABLE_WIDTH, tableWidths, unbrokenWidths } from './blocks.ts'
import { type Logo, logoFor } from './logo.ts'
import { DRAWING, extentOf, type Frame, pictureXml } from './picture.ts'

interface Type {
  readonly size?: number
  readonly bold?: boolean
  readonly font?: string | undefined
  readonly atRight?: boolean | undefined
  /** Room above, which sets a section apart; such a paragraph also stays on the sheet of what follows. */
  readonly before?: number
  readonly withNext?: boolean
  /** The colour of a heavy line under it. */
  readonly rule?: string
}

export function paragraph(text: string, { size = 22, bold, font, atRight, before, withNext, rule }: Type = {}): string {
  const form = [
    before || withNext ? '<w:keepNext/>' : '',
    rule ? `<w:pBdr><w:bottom w:val="single" w:sz="24" w:color="${rule}"/></w:pBdr>` : '',
    `<w:spacing${before ? ` w:before="${before}"` : ''} w:after="100"/>`,
    atRight ? '<w:jc w:val="right"/>' : '',
  ]
  const type = [font ? `<w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>` : '', bold ? '<w:b/>' : '']
  const lines = text.split(/ ?\n ?/).map((line) => `<w:t xml:space="preserve">${escapeXml(line)}</w:t>`)
  const run = `<w:r><w:rPr>${type.join('')}<w:sz w:val="${size}"/></w:rPr>${lines.join('<w:br/>')}</w:r>`
  return `<w:p><w:pPr>${form.join('')}</w:pPr>${run}</w:p>`
}

interface TableForm {
  readonly widths: readonly number[]
  readonly width?: number
  /** The colour behind the first row, which is repeated on every sheet. */
  readonly shade: string
  readonly size: number
  readonly font?: string
}

const tableLook =
  '<w:tblBorders><w:bottom w:val="single" w:sz="4" w:color="94A3B8"/>' +
  '<w:insideH w:val="single" w:sz="3" w:color="CBD5E1"/></w:tblBorders><w:tblLayout w:type="fixed"/>' +
  '<w:tblCellMar><w:top w:w="80" w:type="dxa"/><w:left w:w="70" w:type="dxa"/><w:right w:w="70" w:type="dxa"/></w:tblCellMar>'

function table(rows: Rows, form: TableForm): string {
  const { width = form.widths.reduce((sum, column) => sum + column, 0) } = form
  const widths = unbrokenWidths(form.widths, rows, form.size)
  const grid = widths.map((column) => `<w:gridCol w:w="${column}"/>`).join('')
  // Word refuses the whole file for a row without cells, or a table without rows.
  const filled = rows.filter((row) => row.length > 0)
  const lines = filled.map((row, at) => tableRow(row, at === 0, at === filled.length - 1, { ...form, widths }))
  if (lines.length === 0) return ''
  const look = `<w:tblPr><w:tblW w:w="${width}" w:type="dxa"/>${tableLook}</w:tblPr>`
  return `<w:tbl>${look}<w:tblGrid>${grid}</w:tblGrid>${lines.join('')}</w:tbl>`
}

/** The last row stays on the sheet of the totals under it. */
function tableRow(
  row: readonly Cell[],
  isHead: boolean,
  isLast: boolean,
  { widths, shade, size, font }: TableForm,
): string {
  const own = cellWidths(row, widths)
  const span = row.length === 1 && widths.length > 1 ? `<w:gridSpan w:val="${widths.length}"/>` : ''
  const fill = isHead ? `<w:shd w:val="clear" w:color="auto" w:fill="${shade}"/>` : ''
  const cells = row.map(({ text, atRight }, at) => {
    const form = `<w:tcPr><w:tcW w:w="${own[at]}" w:type="dxa"/>${span}${fill}</w:tcPr>`
    return `<w:tc>${form}${paragraph(text, { size, font, bold: isHead, atRight, withNext: isLast })}</w:tc>`
  })
  return `<w:tr><w:trPr><w:cantSplit/>${isHead ? '<w:tblHeader/>' : ''}</w:trPr>${cells.join('')}</w:tr>`
}

export type RecordColumn = readonly [title: string, width: number, side?: 'right']

/** A table of texts under the titles of its columns. */
export function recordTable(
  columns: readonly RecordColumn[],
  rows: readonly (readonly string[])[],
  form: Pick<TableForm, 'shade' | 'size'>,
): string {
  const cells = (row: readonly string[]) => row.map((text, at) => ({ text, atRight: columns[at]?.[2] === 'right' }))
  return table([columns.map(([title]) => title), ...rows].map(cells), {
    ...form,
    widths: columns.map(([, width]) => width),
  })
}

interface Sheet {
  readonly landscape?: boolean
  /** At the top and at the bottom. */
  readonly margin: number
}

/** The ids under which a package knows its document and its logo, the logo's file name, and its frame. */
interface Naming {
  readonly documentId: string
  readonly logoId: string
  readonly logoName: string
  readonly frame?: Frame
}

const DOCUMENT = 'word/document.xml'
const namespaces =
  `xmlns:w="${SCHEMAS}/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}" ` +
  `xmlns:wp="${DRAWING}/wordprocessingDrawing" xmlns:a="${DRAWING}/main" xmlns:pic="${DRAWING}/picture"`

function section({ landscape, margin }: Sheet): string {
  const size = landscape ? 'w:w="16838" w:h="11906" w:orient="landscape"' : 'w:w="11906" w:h="16838"'
  const margins = `w:top="${margin}" w:right="900" w:bottom="${margin}" w:left="900" w:header="0" w:footer="0" w:gutter="0"`
  return `<w:sectPr><w:pgSz ${size}/><w:pgMar ${margins}/></w:sectPr>`
}

function logoParagraph(logo: Logo, { logoId, frame = logo }: Naming): string {
  const picture = `<a:graphicData uri="${DRAWING}/picture">${pictureXml('pic', logoId, logo, frame)}</a:graphicData>`
  const inline = `<wp:extent ${extentOf(frame)}/><wp:docPr id="1" name="Company logo"/><a:graphic>${picture}</a:graphic>`
  const drawing = `<w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0">${inline}</wp:inline></w:drawing>`
  return `<w:p><w:pPr><w:spacing w:after="100"/></w:pPr><w:r>${drawing}</w:r></w:p>`
}

function partsOf(body: readonly string[], sheet: Sheet, logo: Logo | undefined, naming: Naming) {
  const content = (logo ? logoParagraph(logo, naming) : '') + body.join('') + section(sheet)
  const media = `media/${naming.logoName}.${logo?.extension}`
  return {
    document: `<w:document ${namespaces}><w:body>${content}</w:body></w:document>`,
    index: [
      contentTypes({
        ...(logo && { [logo.extension]: logo.mediaType }),
        [`/${DOCUMENT}`]: `${OFFICE_TYPE}.wordprocessingml.document.main+xml`,
      }),
      relationshipsOf('', [[naming.documentId, `${RELATIONSHIPS}/officeDocument`, DOCUMENT]]),
    ],
    image: (logo ? [{ name: `word/${media}`, data: logo.bytes }] : []) satisfies ZipEntry[],
    link: logo ? [relationshipsOf(DOCUMENT, [[naming.logoId, `${RELATIONSHIPS}/image`, media]])] : [],
  }
}

/** The Word file of a quotation or a statement, whose paragraphs and tables are written straight from the record. */
export function recordDocx(body: readonly string[], sheet: Sheet, logoDataUrl: string): Uint8Array {
  const naming = { documentId: 'rId1', logoId: 'rId1', logoName: 'logo', frame: { width: 144, height: 72 } }
  const { document, index, image, link } = partsOf(body, sheet, logoFor(logoDataUrl), naming)
  return zipStore([...index, xmlPart(DOCUMENT, document, true), ...image, ...link])
}

const sizeOfLevel = [19, 32, 24, 24]

function blockXml(block: Block): string {
  const font = 'Arial'
  // Sheets break only between a table's rows: neither a heading nor a sum is left alone.
  if ('text' in block) {
    const { text, level } = block
    return paragraph(text, { font, size: sizeOfLevel[level] as number, bold: level > 0, withNext: true })
  }
  const form = { widths: tableWidths(block.rows), width: TABLE_WIDTH, shade: 'EEF2F6', size: 18, font }
  return `${table(block.rows, form)}<w:p><w:pPr><w:keepNext/></w:pPr></w:p>`
}

/** The Word file of a printed page. */
export function docxFor(blocks: readonly Block[], logo: Logo | undefined): Uint8Array {
  const naming = { documentId: 'document', logoId: 'logo', logoName: 'company' }
  const { document, index, image, link } = partsOf(blocks.map(blockXml), { margin: 720 }, logo, naming)
  return zipStore([...image, xmlPart(DOCUMENT, document), ...index, ...link])
}
