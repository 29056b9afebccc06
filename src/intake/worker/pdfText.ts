/** The text that a PDF page holds, and what was typed into it, as lines. */
import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import type { StructTreeNode, TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { refuseDamaged } from '../damaged.ts'
import { type LinePart, lineOf, type SourceLine } from './lines.ts'

const MOST_ITEMS = 50_000
/** A page with fewer characters is a scan, perhaps with a stamp or a page number as text. */
const LEAST_TEXT = 80
/** In points. Two rows of a table stand further apart. */
const SAME_ROW = 10

const damaged = refuseDamaged('PDF')

/** Some text, and its place on the page as it is held for reading. */
interface Piece {
  readonly text: string
  readonly from: number
  readonly to: number
  /** How high up it stands. */
  readonly level: number
  /** Of its letters; 0 for what was typed in, which is never joined to its neighbours. */
  readonly height: number
  /** Of a table, where the file tells. */
  readonly cell: StructTreeNode | undefined
}

/** Row by row from the top; nothing for a scan. */
export async function writtenLines(page: PDFPageProxy): Promise<SourceLine[] | undefined> {
  const items = await textsOf(page)
  if (items.length > MOST_ITEMS) throw new Error('PDF text resource limit exceeded')
  if (items.reduce((length, { str }) => length + str.trim().length, 0) < LEAST_TEXT) return undefined
  const place = placesFor(items)
  const pieces = items.map(({ str, transform, width, height, cell }): Piece => {
    const { across, level } = place(transform[4], transform[5])
    // What the file's font lacks comes as NUL, often the blank in a French 1 500. The review refuses a text with one.
    const text = str.replaceAll('\0', '\ufffd').trim()
    return { text, from: across, to: across + width, level, height, cell }
  })
  for (const typed of await typedInto(page)) pieces.push(typedPiece(typed, place, pieces))
  return [...Map.groupBy(pieces, ({ level }) => Math.round(level * 2))]
    .sort(([one], [other]) => other - one)
    .map(([, row]) => row.sort((one, other) => one.from - other.from))
    .map((row) => row.map((piece, index) => ({ ...piece, blanks: blanksBetween(row[index - 1], piece) })))
    .map((parts) => lineOf(parts, page.pageNumber))
}

/** Browsers and office programs name the cell of each text: figures of two cells may stand as near as two words. */
async function textsOf(page: PDFPageProxy): Promise<(TextItem & Pick<Piece, 'cell'>)[]> {
  const { items } = await page.getTextContent({ includeMarkedContent: true }).catch(damaged)
  const tree: StructTreeNode | null = await page.getStructTree()
  const cells = new Map(tree && cellsBelow(tree))
  const texts: Awaited<ReturnType<typeof textsOf>> = []
  const marks: Piece['cell'][] = []
  for (const item of items) {
    if ('str' in item) {
      if (item.str.trim()) texts.push({ ...item, cell: marks.at(-1) })
    } else if (item.type === 'endMarkedContent') marks.pop()
    // A mark without a name, such as that of a hard blank, stands within a cell.
    else marks.push(item.id ? cells.get(item.id) : marks.at(-1))
  }
  return texts
}

/** With the names of the marks around their texts. */
function cellsBelow({ children }: StructTreeNode, cell?: StructTreeNode): [mark: string, Piece['cell']][] {
  return children.flatMap((child) =>
    'id' in child ? [[child.id, cell]] : cellsBelow(child, /^T[DH]$/.test(child.role) ? child : cell),
  )
}

const directions = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
] as const

type Places = (x: number, y: number) => { readonly across: number; readonly level: number }

/** A wide table often lies on its side, whether or not the page says so: it is read as most of the text runs. */
function placesFor(items: readonly TextItem[]): Places {
  const lettersAlong = ([cos, sin]: (typeof directions)[number]) =>
    items
      .filter(({ transform: [x, y] }) => x * cos + y * sin > Math.abs(x * sin - y * cos))
      .reduce((letters, { str }) => letters + str.length, 0)
  const [[cos, sin] = directions[0]] = directions.toSorted((one, other) => lettersAlong(other) - lettersAlong(one))
  return (x, y) => ({ across: x * cos + y * sin, level: y * cos - x * sin })
}

/** A cell's text is broken apart by links and hard blanks, and by changes of the font even within a word. */
function blanksBetween(before: Piece | undefined, { from, height, cell }: Piece): LinePart['blanks'] {
  if (!before || before.cell !== cell) return '  '
  // In shares of the letters' height. A blank is 0.35 wide at most, and the columns of a web page may stand 0.37 apart.
  const gap = (from - before.to) / Math.min(before.height, height)
  if (!cell && !(gap >= -0.2 && gap <= 0.36)) return '  '
  return gap > 0.1 ? ' ' : ''
}

interface Annotation {
  readonly subtype: string
  readonly annotationFlags: number
  readonly rect: readonly [number, number, number, number]
  /** Where its text begins, from the first corner. */
  readonly textPosition?: readonly [number, number]
  readonly contentsObj?: { readonly str: string }
  readonly fieldType?: string
  readonly fieldValue?: string | readonly string[] | null
  readonly options?: readonly { readonly exportValue: string; readonly displayValue: string }[]
}

/** "Hidden" and "no view". */
const UNSEEN = 2 | 32

/** What was typed or chosen on the computer, in the fields of a form or anywhere on the page. */
async function typedInto(page: PDFPageProxy): Promise<(Annotation & { text: string })[]> {
  const annotations: Annotation[] = await page.getAnnotations().catch(damaged)
  return annotations
    .filter(({ annotationFlags }) => !(annotationFlags & UNSEEN))
    .map((annotation) => ({ ...annotation, text: textIn(annotation).trim().replace(/\s+/g, ' ') }))
    .filter(({ text }) => text)
}

function textIn({ subtype, contentsObj, fieldType, fieldValue, options }: Annotation): string {
  if (subtype === 'FreeText') return contentsObj?.str ?? ''
  if (fieldType !== 'Tx' && fieldType !== 'Ch') return ''
  const shown = (value: string) => options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value
  return [fieldValue ?? []].flat().map(shown).join(', ')
}

/** It joins the nearest line that runs through its field, or what was typed beside it, or makes a line of its own. */
function typedPiece(
  { text, rect: [x0, y0, x1, y1], textPosition }: Annotation & { text: string },
  place: Places,
  others: readonly Piece[],
): Piece {
  const [one, other] = [place(x0, y0), place(x1, y1)]
  const [bottom, top] = [Math.min(one.level, other.level), Math.max(one.level, other.level)]
  // A field may be higher than several lines, with its text at the top.
  const own = textPosition ? place(x0 + textPosition[0], y0 + textPosition[1]).level : bottom + (top - bottom) / 3
  const distance = (level: number) => Math.abs(level - own)
  const [level = own] = others
    .filter(({ level, height }) => level > bottom && level < top && (height > 0 || distance(level) < SAME_ROW))
    .map(({ level }) => level)
    .sort((one, other) => distance(one) - distance(other))
  const [from, to] = [Math.min(one.across, other.across), Math.max(one.across, other.across)]
  return { text, from, to, level, height: 0, cell: undefined }
}
