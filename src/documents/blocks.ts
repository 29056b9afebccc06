import { SaxesParser } from 'saxes'
import { xmlCharacters } from '../shared/format/ooxml.ts'
import { sumOf } from '../shared/sumOf.ts'

export interface Cell {
  readonly text: string
  /** May become a number in a workbook. */
  readonly numeric?: boolean
  readonly atRight?: boolean
}

export type Rows = readonly (readonly Cell[])[]

/** What an office file shows of a page. A level above 0 is a heading's. */
export type Block = { readonly text: string; readonly level: number } | { readonly rows: Rows }

interface Element {
  readonly name: string
  readonly classes: readonly string[]
  readonly children: (Element | string)[]
}

const LONGEST_BODY = 12_000_000
const DEEPEST = 63
const forbidden: ReadonlySet<string> = new Set(['script', 'iframe', 'object'])
const levels = new Map(['p', 'h1', 'h2', 'h3'].map((name, level) => [name, level]))
const blockNames: ReadonlySet<string> = new Set(['div', 'header', 'section', 'table', ...levels.keys()])

/** The paragraphs and tables of a page's body, with the very words and figures that its PDF shows. */
export function blocksFor(html: string): Block[] {
  return elementsOf(treeOf(bodyOf(html))).flatMap(blocksOf)
}

function bodyOf(html: string): string {
  const body = /<body\b[^>]*>(.*?)<\/body>/is.exec(html)?.[1]
  if (body === undefined || body.length > LONGEST_BODY) throw new Error('Invalid commercial document')
  if (/<!doctype/i.test(body)) throw new Error('Document declarations are not allowed')
  return xmlCharacters(body).replace(
    /<(br|img|hr)((?:\s[^>]*?)?)\/?>/gi,
    (_, name: string, attributes: string) => `<${name.toLowerCase()}${attributes}/>`,
  )
}

function treeOf(body: string): Element {
  const top: Element = { name: '', classes: [], children: [] }
  const open = [top]
  const reader = new SaxesParser()
  reader.on('opentag', ({ name, attributes }) => {
    // The first two of those open are ours, not the page's.
    if (forbidden.has(name.toLowerCase()) || open.length - 2 >= DEEPEST)
      throw new Error('Invalid commercial document markup')
    const element: Element = { name, classes: attributes.class?.split(' ') ?? [], children: [] }
    open.at(-1)?.children.push(element)
    open.push(element)
  })
  reader.on('text', (text) => open.at(-1)?.children.push(text))
  reader.on('closetag', () => open.pop())
  reader.write(`<body>${body}</body>`).close()
  return top.children[0] as Element
}

function elementsOf({ children }: Element): Element[] {
  return children.filter((child) => typeof child !== 'string')
}

function textOf(node: Element | string): string {
  if (typeof node === 'string') return node
  if (node.name === 'br') return '\n'
  return node.children
    .map(textOf)
    .join(' ')
    .replace(/[ \t]+/g, ' ')
    .trim()
}

function blocksOf(element: Element): Block[] {
  if (element.name === 'table') return [{ rows: rowsOf(element) }]
  const level = levels.get(element.name)
  const inner = elementsOf(element)
  if (level === undefined && inner.some(({ name }) => blockNames.has(name))) return inner.flatMap(blocksOf)
  const text = textOf(element)
  return text ? [{ text, level: level ?? 0 }] : []
}

function rowsOf(element: Element): Rows {
  const inner = elementsOf(element)
  const deeper = inner.flatMap(rowsOf)
  if (element.name !== 'tr') return deeper
  return [inner.filter(({ name }) => name === 'td' || name === 'th').map(cellOf), ...deeper]
}

function cellOf(element: Element): Cell {
  const numeric = element.classes.includes('num')
  return { text: textOf(element), numeric, atRight: numeric || element.classes.includes('amount') }
}

/** In twips, twentieths of a point: the width between the margins of an upright sheet. */
export const TABLE_WIDTH = 9400

/** The columns of a table in a Word file, guessed from its head: the description gets the room. */
export function tableWidths([head = []]: Rows): number[] {
  const count = Math.max(1, head.length)
  const leading = count < 4 ? [] : leadingWidths(head[0]?.text ?? '')
  const rest = count - leading.length
  const share = Math.floor(leading.reduce((left, width) => left - width, TABLE_WIDTH) / rest)
  return [...leading, ...Array<number>(rest).fill(share)]
}

function leadingWidths(firstTitle: string): number[] {
  if (firstTitle === '#') return [550, 2650]
  return /description|ibisobanuro/i.test(firstTitle) ? [3400, 1000, 900] : [2800]
}

/** An average sign of a table, in twips for each half point of its type, and the margins of a cell. */
const SIGN = 5.9
const CELL_MARGINS = 160
/** "12 pcs" and "RWF 5,500" are one piece. */
const pieceEnd = /(?<!^(?:[A-Z]{3}|[-\d.,]+))\s/

/**
 * What is to stay whole, the most important first. Of a longer word, only so many signs count at first. Some need more
 * room: readers have other fonts, and a short word may be made of wide letters.
 */
const wants = [
  { end: /\s/, longest: 20, more: 0 },
  { end: pieceEnd, longest: 20, more: 0 },
  { end: pieceEnd, longest: 20, more: 1 },
  { end: pieceEnd, longest: Number.POSITIVE_INFINITY, more: 1 },
]

/**
 * The same columns, but one that would break a figure or a word takes room from those that have some to spare. The table
 * stays as wide as it was. `size` is that of its type, in half points.
 */
export function unbrokenWidths(widths: readonly number[], rows: Rows, size: number): readonly number[] {
  return wants.reduce((given, { end, longest, more }) => {
    const signsIn = (cell?: Cell) =>
      (cell?.text.split(end) ?? []).reduce(
        (most, piece) => Math.max(most, piece.includes(' ') ? piece.length : Math.min(piece.length, longest)),
        0,
      )
    const lacking = given.map((width, column) => {
      const signs = rows.reduce((most, row) => Math.max(most, row.length > 1 ? signsIn(row[column]) : 0), 0)
      return (signs + more) * size * SIGN + CELL_MARGINS - width
    })
    const lacked = sumOf(lacking, (lack) => Math.max(0, lack))
    const spare = sumOf(lacking, (lack) => Math.max(0, -lack))
    const moved = Math.min(lacked, spare)
    if (moved === 0) return given
    return lacking.map((lack, at) => (given[at] as number) + Math.floor((lack * moved) / (lack > 0 ? lacked : spare)))
  }, widths)
}

/** The only cell of a row takes the whole table. */
export function cellWidths(row: readonly Cell[], widths: readonly number[]): number[] {
  return row.length === 1 ? [TABLE_WIDTH] : row.map((_, at) => widths[at] ?? 1000)
}
