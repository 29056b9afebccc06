/** Rich text, saved as ".doc". Lengths are twips, twentieths of a point; sizes of type are half points. */
import { type Block, type Cell, cellWidths, tableWidths, unbrokenWidths } from './blocks.ts'
import type { Logo } from './logo.ts'

/**
 * An inch is 1440 twips and 96 pixels, which makes 15 twips to a pixel.
 */
const TWIPS_PER_PIXEL = 15
/**
 * Indexed by a block's level, in half points: level 0 is body text at 10 points, level 1 a heading
 * at 16.
 */
const sizeOfLevel = [20, 32, 24, 24]
const TABLE_SIZE = 16
const opening =
  '{\\rtf1\\ansi\\deff0{\\fonttbl{\\f0 Arial;}}' +
  '\\paperw11906\\paperh16838\\margl900\\margr900\\margt720\\margb720\\uc1\\f0\\fs20'

export function rtfFor(blocks: readonly Block[], logo: Logo | undefined): Uint8Array {
  const lines = [opening, ...(logo ? [picture(logo)] : []), ...blocks.flatMap(linesOf), '}']
  // Plain ASCII is enough, because block texts pass through escaped() and the picture is written
  // as hex digits.
  return Buffer.from(lines.join('\n'), 'ascii')
}

/** Unit by unit of UTF-16, each as a signed number with a question mark for readers that know no Unicode. */
function escaped(text: string): string {
  return text.replace(/[\\{}]|[^ -~]/g, (sign) => {
    const unit = sign.charCodeAt(0)
    if (unit > 127) return `\\u${unit > 32_767 ? unit - 65_536 : unit}?`
    if (sign === '\n') return '\\line '
    return unit < 32 || unit === 127 ? ' ' : `\\${sign}`
  })
}

function picture({ bytes, extension, width, height }: Logo): string {
  const size = `\\picwgoal${Math.round(width * TWIPS_PER_PIXEL)}\\pichgoal${Math.round(height * TWIPS_PER_PIXEL)}`
  return `\\pard\\sa120{\\pict\\${extension === 'png' ? 'png' : 'jpeg'}blip${size} ${bytes.toString('hex')}}\\par`
}

function linesOf(block: Block): string[] {
  if ('text' in block) {
    const type = `\\b${block.level ? '' : 0}\\fs${sizeOfLevel[block.level]}`
    return [`\\pard${block.level ? '\\keepn' : ''}\\sa120${type} ${escaped(block.text)}\\b0\\par`]
  }
  // Measured once over the whole table, so that its rows share the same columns.
  const widths = unbrokenWidths(tableWidths(block.rows), block.rows, TABLE_SIZE)
  return [...block.rows.map((row, at) => tableRow(row, at === 0, widths)), '\\pard\\par']
}

function tableRow(row: readonly Cell[], isHead: boolean, widths: readonly number[]): string {
  // \cellx takes a cell's right edge and not its width, so widths of 1000 and 2000 are written as
  // 1000 and 3000.
  let edge = 0
  const edges = cellWidths(row, widths).map((width) => {
    edge += width
    return `\\clbrdrb\\brdrs\\brdrw${isHead ? 15 : 5}\\cellx${edge}`
  })
  const cells = row.map(
    ({ text, atRight }) =>
      `\\pard\\intbl\\sb60\\sa60${atRight ? '\\qr' : ''}\\fs${TABLE_SIZE}\\b${isHead ? '' : 0} ${escaped(text)}\\cell`,
  )
  return `\\trowd\\trgaph80\\trkeep${isHead ? '\\trhdr' : ''}${edges.join('')}${cells.join('')}\\row`
}
