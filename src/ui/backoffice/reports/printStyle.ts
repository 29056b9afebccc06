/*
 * Builds the style sheet that `reportPrintHtml` puts into the page's `<style>`. Its class names
 * are shared with the markup written in `print.ts`, so a name has to change in both places. Tables
 * marked `wide` or `widest` get smaller type and narrow figure columns through `--figures`. The
 * widest with rows also move to landscape sheets, and a footer after such a card goes with it.
 */
import { SHEET_STYLE } from '../../../shared/format/html.ts'

/** As many columns as the widest table has. */
const columns = Array.from({ length: 16 }, (_, at) => at + 1)

/**
 * Writes one selector for each column, joined by commas so that all share one rule:
 * `cellsOf('codes', 'td')` begins `.codes-1 td:nth-child(1),.codes-2 td:nth-child(2)`. A column
 * past the 16th would get its class but no style. These selectors weigh the same as `.table
 * td[colspan]`, so that rule must stay after them to set a spanning cell back to the left and let
 * it wrap.
 */
const cellsOf = (kind: string, cell: string) =>
  columns.map((column) => `.${kind}-${column} ${cell}:nth-child(${column})`).join(',')

/** The business's colour is `--brand`. A table's frame names its columns of figures and codes: "figures-3". */
export const printStyle = `
@page { size: A4; margin: 10mm }
@page across { size: A4 landscape }
${SHEET_STYLE}
* { box-sizing: border-box; margin: 0 }
body { color: #0f172a; font: 10px/1.4 "Segoe UI", Arial, sans-serif; font-variant-numeric: tabular-nums }
header { display: flex; align-items: center; gap: 12px; padding-bottom: 10px; border-bottom: 2px solid var(--brand) }
header img { max-width: 52px; max-height: 52px }
h1 { font-size: 20px; line-height: 1.2; overflow-wrap: anywhere }
h2 { margin-bottom: 8px; font-size: 12px; break-after: avoid }
.period { margin-left: auto; text-align: right; white-space: nowrap }
.muted, .metric span, th, footer { color: #5b6b82 }
.metric span, th { font-size: 8px; font-weight: 600; letter-spacing: .03em; text-transform: uppercase }

.metrics, .charts { display: grid; gap: 8px; margin-top: 12px }
.metrics { grid-template-columns: repeat(3, minmax(0, 1fr)) }
.charts { grid-template-columns: repeat(2, minmax(0, 1fr)) }
.charts > :last-child { grid-column: 1 / -1 }
.metric, .card { padding: 9px 11px; border: 1px solid #dde2e9; border-radius: 7px; break-inside: avoid }
.metric b { display: block; font-size: 15px }
body > .card, body > .table { margin-top: 14px }
.note { margin-top: 8px; font-weight: 600 }

.bars { display: grid; grid-template-columns: fit-content(36%) 1fr auto; align-items: center; gap: 4px 8px }
.bars span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
.bars b { font-weight: 600; text-align: right }
.track { height: 7px; border-radius: 4px; background: #eef1f5 }
.track i { display: block; height: 100%; border-radius: 4px; background: var(--brand) }

table { width: 100%; border-collapse: collapse }
thead { display: table-header-group }
thead tr { border-bottom: 1px solid #8593a8 }
tbody tr { border-bottom: 1px solid #e6eaef }
tr { break-inside: avoid }
th, td { padding: 4px 5px; text-align: left; vertical-align: top }
th { vertical-align: bottom }
td { overflow-wrap: break-word; max-width: 60mm }
.wide, .widest { --figures: 1%; font-size: 8.5px }
:is(.wide, .widest) :is(th, td) { padding-inline: 4px }
:is(.wide, .widest) th { font-size: 7px; letter-spacing: 0 }
body:has(> .widest td), .card:has(.widest td), .card:has(.widest td) + footer { page: across }
/* A head without rows is not worth a sheet of its own. */
.widest:not(:has(td)) th { padding-inline: 2px; font-size: 5.5px }
${cellsOf('figures', ':is(th, td)')} { width: var(--figures, auto); text-align: right }
${cellsOf('codes', 'td')} { white-space: nowrap }
.table td[colspan] { max-width: none; font-weight: 600; text-align: left; white-space: normal }

footer { display: flex; justify-content: space-between; margin-top: 16px; padding-top: 6px; border-top: 1px solid #dde2e9; font-size: 9px; break-before: avoid }
`
