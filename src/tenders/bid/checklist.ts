/** The documents that a bid needs before it can be handed in. */
import { assertTenderCapabilityV24, type TenderCapability } from '../../business/tenderPolicy.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, idOf, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { TenderDocument } from '../../shared/tenders/records.ts'
import { type Actor, tenderRow, touch } from '../rows.ts'

/**
 * These fields arrive untrusted, so the types only say what is expected; saving converts or checks
 * each value again before it is written.
 */
interface ChecklistDraft {
  readonly tenderId: number
  /** None for a new row. */
  readonly id?: number
  readonly documentType?: string
  readonly label: string
  readonly uri?: string | null
  readonly isRequired?: boolean
  readonly isComplete?: boolean
  readonly notes?: string | null
}

/**
 * The type decides the right, whatever its case: 'CUSTOMER_PO' asks for `captureCustomerPo`, while
 * a missing type or any other asks for `draft`.
 */
export function rightToEdit(documentType: unknown): TenderCapability {
  return asText(documentType).toLowerCase() === 'customer_po' ? 'captureCustomerPo' : 'draft'
}

/**
 * Both ids must match, so a document's id sent with another tender's id finds nothing.
 */
const storedRow = (db: Db, id: unknown, tenderId: unknown) =>
  get<TenderDocument>(db, 'SELECT * FROM tender_documents WHERE id = ? AND tender_id = ?', idOf(id), idOf(tenderId))

/**
 * The form in which the audit entry keeps a row before and after the change. No row stays
 * undefined, which the caller turns into null for a new document.
 */
const shown = (row: TenderDocument | undefined) =>
  row && {
    label: row.label,
    documentType: row.document_type,
    uri: row.uri,
    isRequired: row.is_required,
    isComplete: row.is_complete,
    notes: row.notes,
  }

/**
 * Adds a checklist row or overwrites a stored one, and returns the tender's id, not the
 * document's.
 */
export function saveTenderDocumentV24(db: Db, input: Untrusted<ChecklistDraft>, { userId }: Actor): number {
  // Read before any write: this copy supplies the rights check, the old label and the audit's
  // `before`.
  const stored = storedRow(db, input.id, input.tenderId)
  // The request has checked the right to the type that is sent.
  if (stored) assertTenderCapabilityV24(db, userId, rightToEdit(stored.document_type))
  const { id: tenderId } = tenderRow(db, input.tenderId)
  // A tender is created with labels of any length, and those must be ticked too.
  const label =
    stored?.label === asText(input.label).trim() ? stored.label : reqText(input.label, 'Document label', 180)
  // Without this check an id that matches no row would fall through to the insert below and
  // quietly create a second document.
  if (input.id && !stored) throw new Error('Tender document not found')
  // A missing flag means not complete, whereas a missing `isRequired` below means required.
  const isComplete = Boolean(input.isComplete)
  // An update writes all of these columns, so a field that is left out is not kept from the stored
  // row: without `documentType` the type becomes 'submission'.
  const row = {
    document_type: (asText(input.documentType) || 'submission').slice(0, 60),
    label,
    uri: optionalText(input.uri, 1000),
    is_required: input.isRequired !== false,
    is_complete: isComplete,
    notes: optionalText(input.notes, 500),
    updated_by: userId,
    updated_at: sqlTime(),
  }
  if (stored) update(db, 'tender_documents', stored.id, row)
  // Only a new row gets its tender and its creation time; an update leaves both as they were.
  const documentId =
    stored?.id ?? insert(db, 'tender_documents', { tender_id: tenderId, ...row, created_at: sqlTime() })
  touch(db, tenderId, userId)
  // Read back from the table, so the audit shows what was stored and not what was sent.
  const after = shown(storedRow(db, documentId, tenderId))
  const details = { documentId, label, isComplete, before: shown(stored) ?? null, after }
  audit(db, { user: userId, action: 'TENDER_DOCUMENT_UPDATED', type: 'tender', id: tenderId, details })
  return tenderId
}
