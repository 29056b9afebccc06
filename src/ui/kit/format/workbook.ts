import { plainWorkbook } from '../../../shared/format/workbook.ts'
import { checkedReportContent } from '../../../shared/reportExports.ts'

/** As many bytes as one call takes as its arguments. */
const PIECE = 0x8000

/** A spreadsheet file of these tables, as the text that `reports.exportExcel` saves. */
export function workbookBase64(sheets: Parameters<typeof plainWorkbook>[0]): string {
  const bytes = plainWorkbook(sheets)
  let text = ''
  for (let at = 0; at < bytes.length; at += PIECE) text += String.fromCharCode(...bytes.subarray(at, at + PIECE))
  return checkedReportContent('xlsx', btoa(text))
}
