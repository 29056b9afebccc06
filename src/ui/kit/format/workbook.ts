import { withoutNoise } from '../../../shared/format/numbers.ts'
import { cellXml, plainWorkbook } from '../../../shared/format/workbook.ts'
import { checkedReportContent, checkReportLength } from '../../../shared/reportExports.ts'

type Sheets = Parameters<typeof plainWorkbook>[0]

/** As many bytes as one call takes as its arguments. */
const PIECE = 0x8000
/** What a cell takes beside its value and the number of its row. */
const AROUND_NUMBER = cellXml(0, 0, 0).length - 2
const AROUND_TEXT = cellXml('', 0, 0).length - 1

/** Nearly the length of the file's text, and never more. */
function leastLength(sheets: Sheets): number {
  let bytes = 0
  for (const { rows } of sheets)
    for (const [at, row] of rows.entries())
      for (const value of row) {
        const around = Number.isFinite(value) ? AROUND_NUMBER : AROUND_TEXT
        bytes += around + String(at).length + String(value ?? '').length
      }
  return (bytes * 4) / 3
}

/** A spreadsheet file of these tables, as the text that `reports.exportExcel` saves. */
export function workbookBase64(tables: Sheets): string {
  const sheets = tables.map(({ name, rows }) => ({ name, rows: rows.map((row) => row.map(withoutNoise)) }))
  // A large shop's year would stop the page for a minute, and then exhaust its memory, only to be refused.
  checkReportLength('xlsx', leastLength(sheets))
  const bytes = plainWorkbook(sheets)
  let text = ''
  for (let at = 0; at < bytes.length; at += PIECE) text += String.fromCharCode(...bytes.subarray(at, at + PIECE))
  return checkedReportContent('xlsx', btoa(text))
}
