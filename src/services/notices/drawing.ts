/** Draws any layout as the HTML inside the mail's frame. Every text is escaped here, and nowhere before. */
import { asText } from '../../gateway/input.ts'
import { escapeHtml } from '../../shared/format/html.ts'
import { INK, layoutTable, textBlock } from '../mail/frame.ts'
import type { Fact, Hero, Items, Layout } from './notice.ts'

/**
 * Turns a Layout into one HTML string with inline styles. drawLayout stacks the hero panel, the
 * table of details and the table of items, and the tables end in layoutTable. A table with no rows
 * comes back as an empty string, which section takes as the sign to leave out its heading too.
 */
const GREY = '#667085'
const tones = { good: 'color:#067647;background:#ecfdf3', attention: 'color:#b45309;background:#fff7ed' }
const box = 'table-layout:fixed;border-radius:12px;overflow:hidden'

/**
 * Only the text is escaped. The style goes into the attribute as it is, so it must be built from
 * constants here and never from recorded data.
 */
const cell = (text: unknown, style: string, tag: 'td' | 'th' = 'td') =>
  `<${tag} style="vertical-align:top;overflow-wrap:anywhere;${style}">${escapeHtml(text)}</${tag}>`
const ruleAbove = (row: number) => (row > 0 ? 'border-top:1px solid #eef2f6' : '')

export function drawLayout({ hero, rows, items }: Layout, detailsHeading: string): string {
  return [
    hero ? heroPanel(hero) : '',
    section(detailsHeading, detailsTable(rows)),
    items ? section(items.heading, itemTable(items)) : '',
  ].join('\n')
}

/**
 * An empty body is returned as it is, so no heading stands above nothing.
 */
function section(heading: string, body: string): string {
  const style = 'margin:22px 0 8px;font-size:12px;font-weight:800;letter-spacing:0.8px;text-transform:uppercase'
  return body && textBlock(heading, `${style};color:#98a2b3`) + body
}

export function heroPanel(hero: Hero): string {
  return layoutTable(
    `<tr><td style="padding:15px 18px">${'figures' in hero ? sideBySide(hero.figures, hero.size) : oneFigure(hero)}</td></tr>`,
    'margin-bottom:20px;background:#F3F7F5;border:1px solid #E3ECE7;border-radius:12px',
  )
}

function bigFigure(figure: unknown, size: number): string {
  const type = `font-size:${size}px;line-height:1.2;font-weight:850;color:${INK}`
  return textBlock(asText(figure), `margin-top:4px;${type};overflow-wrap:anywhere`)
}

/** The badge shares its line with the reference: on a phone the figure needs the whole width. */
function oneFigure({ reference, figure, size, badge }: Extract<Hero, { figure: string }>): string {
  const pill = 'display:inline-block;padding:4px 10px;border:1px solid;border-radius:999px;white-space:nowrap'
  const mark = badge ? textBlock(badge.text, `${pill};font-size:11px;font-weight:800;${tones[badge.tone]}`) : ''
  const above = textBlock(reference, `font-size:12px;line-height:18px;color:${GREY};overflow-wrap:anywhere`)
  return layoutTable(`<tr><td>${above}</td><td align="right">${mark}</td></tr>`) + bigFigure(figure, size)
}

/** No table: a figure without room moves to the next line whole, where a cell would break it between two digits. */
function sideBySide(figures: readonly Fact[], size: number): string {
  // Rounded down so that the columns never add up to more than the line: three figures get 33%
  // each, four get 25%. The padding counts inside that width, and the blocks are joined without a
  // space, which would take up room of its own.
  const column = `display:inline-block;box-sizing:border-box;min-width:${Math.floor(100 / figures.length)}%`
  const drawn = figures.map(([label, figure]) => {
    const inside = textBlock(label, `font-size:10px;color:${GREY}`) + bigFigure(figure, size)
    return `<div class="mail-figure" style="${column};padding:4px 10px 4px 0;vertical-align:top">${inside}</div>`
  })
  return drawn.join('')
}

function detailsTable(facts: readonly Fact[]): string {
  // Empty facts go before the rows are numbered. Row 0 is thus the first one shown, and it gets no
  // rule under the box's own border.
  const rows = facts
    .filter(([, value]) => asText(value) !== '')
    .map(([label, value], row) => {
      const style = `padding:10px 14px;font-size:13px;line-height:19px;${ruleAbove(row)}`
      return `<tr>${cell(label, `width:42%;box-sizing:border-box;color:${GREY};${style}`)}${cell(value, `font-weight:700;color:${INK};${style}`)}</tr>`
    })
  return rows.length > 0 ? layoutTable(rows.join('\n'), `${box};background:#fbfcfe;border:1px solid #eef2f6`) : ''
}

function itemTable({ columns, rows }: Items): string {
  if (rows.length === 0) return ''
  // The outer edges get 14px, the inner ones 6px on the left and none on the right. Of four
  // columns, the first is padded 10 0 10 14 and the last 10 14 10 6. A column of either kind is
  // set to the right, one without a kind to the left.
  const placed = (column: number) =>
    `padding:10px ${column === columns.length - 1 ? 14 : 0}px 10px ${column === 0 ? 14 : 6}px;text-align:${columns[column]?.kind ? 'right' : 'left'}`
  const head = columns.map(({ label, percent }, column) => {
    const type = `font-size:10px;letter-spacing:0.4px;text-transform:uppercase;color:${GREY};background:#f8fafc`
    // The table's layout is fixed, so the widths in this first row hold for the rows below. A
    // column without a percentage takes what is left.
    return cell(label, `${percent ? `width:${percent}%;box-sizing:border-box;` : ''}${placed(column)};${type}`, 'th')
  })
  const body = rows.map((texts) =>
    texts.map((text, column) => {
      const weight = columns[column]?.kind === 'sum' ? 700 : 400
      return cell(
        text,
        `${placed(column)};font-size:12px;line-height:17px;font-weight:${weight};color:${INK};${ruleAbove(1)}`,
      )
    }),
  )
  const html = [head, ...body].map((cells) => `<tr>${cells.join('')}</tr>`).join('\n')
  return layoutTable(html, `${box};border:1px solid #e4e7ec`)
}
