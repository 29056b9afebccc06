/*
 * Builds the one style sheet that documentPage sets into the head of a printed page, as a text
 * filled in from two inputs: the direction of the sheet and the brand's colour. The shared
 * SHEET_STYLE comes near the top, so a rule of equal weight further down wins over it. The rest
 * leans on the markup of page.ts: its classes, such as pair, grand, num and unit, are matched by
 * name, so one renamed there loses its look here without any error. The last rules decide where a
 * sheet may break.
 */
import { SHEET_STYLE } from '../shared/format/html.ts'

/**
 * The page's policy in page.ts lets no font be loaded, so these names only choose among the fonts
 * that the computer has: the first one found is used.
 */
const fonts = '"Segoe UI", Inter, Arial, sans-serif'

/** The brand's colour draws only a rule: any colour may be chosen, and most papers are printed in grey. */
export function pageStyle(landscape: boolean, accent: string): string {
  // Landscape changes the sheet, the logo's box and the narrowest fact. An upright page leaves 210
  // − 24 = 186 mm, about 703px: three facts of 200px with two gaps of 16px take 632px, and a
  // fourth wouldn't fit. The dots and line breaks that labelled writes are hidden, since the
  // layout itself parts the pairs. The table's head repeats on each sheet, while tfoot is shown as
  // plain rows, so the total comes once. In the last rule nth-child counts within tbody, so the
  // head's row isn't among the 32.
  return `
@page { size: A4${landscape ? ' landscape' : ''}; margin: 12mm; }
${SHEET_STYLE}
* { box-sizing: border-box; margin: 0; }
body { font: 12px/1.45 ${fonts}; color: #0f172a; font-variant-numeric: tabular-nums; overflow-wrap: anywhere; }
body > * + * { margin-top: 14px; }
b, h1, h2, h3, th { font-weight: 600; }
small { display: block; font-size: 10.5px; font-weight: 400; color: #475569; }
.muted { color: #475569; }
.lines { white-space: pre-line; }

header { display: flex; align-items: center; gap: 14px; padding-bottom: 14px; margin-bottom: 20px; border-bottom: 3px solid ${accent}; }
header img { flex: none; max-width: ${landscape ? 92 : 110}px; max-height: ${landscape ? 76 : 60}px; }
header h1 { font-size: 20px; line-height: 1.25; letter-spacing: -0.01em; }
header p { margin-top: 3px; font-size: 10.5px; color: #475569; }
.company { flex: 1; }
.heading { max-width: 48%; text-align: right; }
.heading h2 { font-size: 17px; line-height: 1.25; }
body > h2, body > h3 { margin-top: 22px; font-size: 13.5px; break-after: avoid; }
body > :is(h2, h3) + * { margin-top: 8px; }

:is(.facts, .grid, .figures, .totals) > :is(i, br) { display: none; }
.facts, .figures { display: grid; grid-template-columns: repeat(auto-fill, minmax(${landscape ? 300 : 200}px, 1fr)); gap: 10px 16px; }
.grid { display: grid; grid-template-columns: 1fr 1fr; gap: 10px 16px; break-inside: avoid; }
p.grid { grid-template-columns: calc(50% - 8px); grid-auto-flow: column; grid-auto-columns: 1fr; }
.party { padding: 11px 14px; border-radius: 6px; background: #f1f5f9; }
.party .muted { font-size: 10.5px; }
.party b { font-size: 14px; }
.facts > .pair:only-child { grid-column: 1 / -1; }
.facts + .facts { margin-top: 10px; }
:is(.facts, .grid, .figures) .pair > * { display: block; }
:is(.facts, .grid, .figures) .pair > span { font-size: 10.5px; color: #475569; }
:is(.facts, .grid) .pair > b { font-size: 12.5px; }
.figures .pair { padding: 9px 14px; border-radius: 6px; background: #f1f5f9; }
.figures .pair > b { font-size: 17px; }
.totals { width: 340px; margin-left: auto; break-inside: avoid; }
.totals + .totals { margin-top: 6px; }
.totals .pair { display: flex; align-items: baseline; justify-content: space-between; gap: 16px; padding: 4px 8px; }
.totals .pair > span { color: #475569; }
.totals .pair > b { white-space: nowrap; }
.totals .grand { margin-top: 4px; padding: 8px; border-block: 2px solid #0f172a; font-size: 14.5px; }
.totals .grand > span { font-weight: 600; color: inherit; }

table { width: 100%; margin-top: 20px; border-collapse: collapse; font-size: 11.5px; }
thead { display: table-header-group; }
tfoot { display: table-row-group; }
tr { break-inside: avoid; }
th, td { padding: 7px 8px; text-align: left; vertical-align: top; }
th { background: #f1f5f9; font-size: 10.5px; color: #334155; vertical-align: bottom; overflow-wrap: normal; }
td { border-bottom: 1px solid #e2e8f0; }
tfoot td { border-block: 2px solid #0f172a; font-size: 13.5px; font-weight: 600; }
.num, .amount { text-align: right; }
:is(.num, .amount) + :not(.num, .amount) { padding-left: 24px; }
td:is(.num, .amount, .code) { white-space: nowrap; }
.unit { max-width: 110px; white-space: normal; }
.amount > .unit { margin-left: auto; }

.entries { font-size: 10.5px; color: #475569; }
.entries > p:first-child { color: #0f172a; break-after: avoid; }
.entries > p + p { margin-top: 3px; padding-left: 14px; }
.banner { padding: 9px 14px; border: 1.5px solid #b91c1c; border-radius: 6px; color: #991b1b; }
.footer { margin-top: 26px; padding-top: 9px; border-top: 1px solid #cbd5e1; font-size: 10px; color: #475569; break-inside: avoid; }
.footer p + p { margin-top: 4px; }

/*
 * What closes a table never opens a sheet: sums, remarks and small print take the last line along. The engine would rather
 * break between two sums than before them, so each says it too.
 */
:is(table, .totals, .grid) + :not(h2, h3, table), .totals > .pair ~ .pair, tfoot, body > small, .footer { break-before: avoid; }
/*
 * It takes no line out of a table that began on an earlier sheet, as one of 32 lines always did. There, all that closes the
 * table goes on together.
 */
table:has(tr:nth-child(32)) + * { break-before: auto; }
`
}
