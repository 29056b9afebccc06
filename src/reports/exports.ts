/*
 * Turns finished report content into a CSV, Excel or PDF file along one shared path. For each
 * format exportOf makes an operation for owners that checks the content, settles the file name and
 * hands exportFile a build step and an audit entry.
 */
import { type ExportResult, exportFile, safeFileName, withExtension } from '../documents/export.ts'
import { asText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import { checkedReportContent } from '../shared/reportExports.ts'

/** The page makes a report's content from the figures that it shows; here it only becomes a file. */
const formats = {
  csv: { name: 'CSV report', action: 'REPORT_EXPORTED_CSV', build: (text: string) => `\uFEFF${text}` },
  xlsx: {
    name: 'Excel workbook',
    action: 'REPORT_EXPORTED_EXCEL',
    // A workbook is binary, so it arrives as base64 text and is decoded to bytes.
    build: (text: string) => Buffer.from(text, 'base64'),
  },
  pdf: {
    name: 'PDF report',
    action: 'REPORT_EXPORTED_PDF',
    build: (html: string) => platform().printToPdf(html, { tagged: false }),
  },
} as const

/**
 * The type parameter ties the declared input to the field that is read, which differs by format.
 */
function exportOf<Field extends string>(extension: keyof typeof formats, field: Field) {
  const { name, action, build } = formats[extension]
  return operation(
    { roles: ['owner'] },
    (request: Request, input: Untrusted<{ fileName?: string } & Record<Field, string>>): Promise<ExportResult> => {
      const content = checkedReportContent(extension, asText(input[field]))
      return exportFile(request, {
        fileName: withExtension(safeFileName(asText(input.fileName) || 'Orvanta_Report'), extension),
        filter: { name, extension },
        changed: 'Business changed while exporting. Reopen the report.',
        // Passed as a function, so nothing is built or printed until exportFile asks for it.
        build: () => build(content),
        audit: (file) => ({ action, type: 'report', id: file.name }),
      })
    },
  )
}

export const reportExportOperations = {
  exportCsv: exportOf('csv', 'content'),
  exportExcel: exportOf('xlsx', 'base64'),
  exportPdf: exportOf('pdf', 'html'),
}
