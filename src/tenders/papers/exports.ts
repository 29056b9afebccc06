/** Saving a tender's papers. It changes nothing of the tender: each leaves a file and an entry in the log. */
import { tendersOn } from '../../business/settings/guards.ts'
import { assertTenderCapabilityV24, tenderAccess } from '../../business/tenderPolicy.ts'
import { commercialFile, formatNames } from '../../documents/commercial.ts'
import { exportFile, type OfficeFormat, readOfficeFormat } from '../../documents/export.ts'
import { idOf } from '../../gateway/input.ts'
import { type Check, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { readTenderOriginalV24 } from '../../intake/evidence.ts'
import type { DocumentFormat } from '../../shared/format/documentFormat.ts'
import { tenderDocumentRights } from '../../shared/tenders/vocabulary.ts'
import { pick } from '../rows.ts'
import { buildTenderCommercialDocumentV24, type PaperRequest, readDocumentType } from './documents.ts'

const CHANGED = 'Business changed while exporting. Reopen the tender.'

const readFormat = (value: unknown) => readOfficeFormat(value, 'Unsupported tender document format')

/**
 * The right needed depends on the kind of paper, so the type is read from the input first. The
 * check refuses by throwing; its result is dropped.
 */
const mayExport: Check = ({ db, session }, input) =>
  void assertTenderCapabilityV24(db, session.userId, tenderDocumentRights[readDocumentType(input.documentType)])

async function save(request: Request, input: Untrusted<PaperRequest>, format: DocumentFormat) {
  const { db, session } = request
  // This first build supplies the proposed file name, and a paper that can't be built fails before
  // the dialog opens. The variable is replaced in build, so that the file, the log entry and the
  // title all speak of the same state.
  let paper = buildTenderCommercialDocumentV24(db, input)
  // Only the ending is swapped and the dot stays; for a PDF the name comes out unchanged.
  const result = await exportFile(request, {
    fileName: paper.fileName.replace(/pdf$/, format),
    filter: { name: formatNames[format], extension: format, append: true },
    changed: CHANGED,
    build() {
      // The tender may have changed while the dialog was open.
      paper = buildTenderCommercialDocumentV24(db, input)
      return commercialFile(paper, format, 'Company logo could not be read')
    },
    // Runs once the file exists, since it logs the name it was given and its hash. By then the
    // paper is the one that was rebuilt.
    audit: (file) => ({
      action: 'TENDER_DOCUMENT_EXPORTED',
      type: 'tender',
      id: idOf(input.tenderId),
      details: {
        ...pick(paper, ['documentType', 'recordId', 'documentNumber', 'tenderNumber', 'customerName']),
        format,
        fileName: file.name,
        documentHash: file.sha256,
        actorRole: session.role,
      },
    }),
  })
  // A cancelled export is handed back as it is, without a title, as nothing was saved.
  return result.canceled ? result : { ...result, title: paper.title }
}

function saveOriginal(request: Request, input: Untrusted<{ tenderId: number; attachmentId: number }>) {
  const tenderId = idOf(input.tenderId)
  const attachmentId = idOf(input.attachmentId)
  // Called twice: before the dialog for the name and again in build for the bytes. Whatever it
  // refuses for this user is thus refused at both moments.
  const read = () => readTenderOriginalV24(request.db, tenderId, attachmentId, request.session.userId)
  const { name } = read()
  return exportFile(request, {
    fileName: name,
    changed: CHANGED,
    ownerOnly: true,
    build: () => read().bytes,
    audit: () => ({
      action: 'TENDER_ORIGINAL_EXPORTED',
      type: 'tender',
      id: tenderId,
      details: { attachmentId, name },
    }),
  })
}

/**
 * For papers only. An original has no document type, so mayExport would have nothing to go by, and
 * exportOriginal is declared without it.
 */
const access = tenderAccess('view', [tendersOn, mayExport])

/**
 * exportPdf fixes the format itself and ignores one in the input. exportDocument reads it twice:
 * in first to turn down an unsupported one, and in the handler to get the checked value.
 */
export const exportOperations = {
  exportOriginal: operation(tenderAccess('view', [tendersOn]), saveOriginal),
  exportPdf: operation(access, (request: Request, input: Untrusted<PaperRequest>) => save(request, input, 'pdf')),
  exportDocument: operation(
    { ...access, first: ({ format }) => readFormat(format) },
    (request: Request, input: Untrusted<PaperRequest & { format: OfficeFormat }>) =>
      save(request, input, readFormat(input.format)),
  ),
}
