/** Saving an order's papers, and a copy of the customer's own. Each is read again after the dialog: much may change meanwhile. */
import { assertTenderCapabilityV24 } from '../business/tenderPolicy.ts'
import { commercialFile, formatNames } from '../documents/commercial.ts'
import { exportFile, type OfficeFormat, readOfficeFormat } from '../documents/export.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import type { DocumentFormat } from '../shared/format/documentFormat.ts'
import { buildCustomerOrderCommercialDocumentV24, type PaperRequest } from './billing/documents.ts'
import { readCustomerOrderOriginalV24 } from './capture/originals.ts'
import type { OrderRequest } from './commands.ts'
import { getCustomerOrderV24 } from './orders.ts'

/**
 * Exports run through exportFile, which gets a proposed name and a build function that yields the
 * content. A read closure serves both: its first call supplies the name, and its second, inside
 * build, supplies what is written. Generated papers go through savePaper in any format, while the
 * customer's original is passed on as stored bytes.
 */
const CHANGED = 'Business changed while exporting. Reopen the Customer PO.'

export const readFormat = (value: unknown) => readOfficeFormat(value, 'Unsupported Customer PO document format')

async function savePaper(request: Request, input: Untrusted<PaperRequest>, format: DocumentFormat) {
  const read = () => buildCustomerOrderCommercialDocumentV24(request.db, input)
  const { orderId, documentType, title, fileName: proposed } = read()
  const isPdf = format === 'pdf'
  // Only an ending "pdf" is swapped, so "PO-7.pdf" becomes "PO-7.docx" for the format docx, and
  // stays as it is for pdf.
  const result = await exportFile(request, {
    fileName: proposed.replace(/pdf$/, format),
    filter: { name: formatNames[format], extension: format, append: !isPdf },
    changed: CHANGED,
    build: () => commercialFile(read(), format, 'Company logo could not be read'),
    // Logs the name that exportFile hands back, which may differ from the proposed one. An entry
    // without a format stands for a PDF.
    audit: ({ name: fileName }) => ({
      action: 'CUSTOMER_PO_DOCUMENT_EXPORTED',
      type: 'customer_order',
      id: orderId,
      details: isPdf ? { documentType, fileName } : { documentType, format, fileName },
    }),
  })
  return result.canceled ? result : { ...result, title }
}

export const exportPdf = (request: Request, input: Untrusted<PaperRequest>) => savePaper(request, input, 'pdf')

/**
 * The format is read before savePaper starts, so an unsupported one is refused before any paper is
 * built.
 */
export const exportDocument = (request: Request, input: Untrusted<PaperRequest & { format: OfficeFormat }>) =>
  savePaper(request, input, readFormat(input.format))

export function exportOriginal(request: Request, input: Untrusted<OrderRequest & { attachmentId: number }>) {
  const { db } = request
  // The capability check sits inside the closure, so it runs again with the second read: a right
  // withdrawn in the meantime stops the export.
  const read = () => {
    const actor = assertTenderCapabilityV24(db, request.session.userId, 'view')
    return readCustomerOrderOriginalV24(
      { db, actor, order: getCustomerOrderV24(db, input.orderId) },
      input.attachmentId,
    )
  }
  return exportFile(request, { fileName: read().name, changed: CHANGED, ownerOnly: true, build: () => read().bytes })
}
