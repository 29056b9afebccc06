import { plainWorkbook } from '../../../shared/format/workbook.ts'
import { checkedReportContent, checkReportLength } from '../../../shared/reportExports.ts'

/** As many bytes as one call takes as its arguments. */
const PIECE = 0x8000
/** No cell takes fewer characters of the file's text. */
const SHORTEST_CELL = 29

/** A spreadsheet file of these tables, as the text that `reports.exportExcel` saves. */
export function workbookBase64(sheets: Parameters<typeof plainWorkbook>[0]): string {
  // A large shop's year would stop the page for a minute, and then exhaust its memory, only to be refused.
  const cells = sheets.reduce((sum, { rows }) => rows.reduce((count, row) => count + row.length, sum), 0)
  checkReportLength('xlsx', cells * SHORTEST_CELL)
  const bytes = plainWorkbook(sheets)
  let text = ''
  for (let at = 0; at < bytes.length; at += PIECE) text += String.fromCharCode(...bytes.subarray(at, at + PIECE))
  return checkedReportContent('xlsx', btoa(text))
}
