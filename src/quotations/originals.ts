/** The customer's own request, kept as evidence. Its bytes lie in the database, so that every backup carries them. */
import { hash } from 'node:crypto'
import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, value } from '../db/sql.ts'
import { exportFile } from '../documents/export.ts'
import { audit } from '../gateway/audit.ts'
import { idOf } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { currentBusinessId } from '../intake/originals.ts'
import { original, type UploadRefusals } from '../intake/upload.ts'
import type { QuotationOriginalRecord } from './content.ts'
import { getQuotationV24, type Quotation, revised, writeRevision } from './store.ts'

/**
 * Counted per quotation. The error text in attachQuotationOriginalV24 spells this number out in
 * words, so the two have to change together.
 */
const MOST_ORIGINALS = 8

const refusals: UploadRefusals = {
  encoding: 'Invalid attachment encoding',
  size: 'Original attachment size or encoding mismatch',
  empty: 'Original attachment size or encoding mismatch',
  hash: 'Original attachment checksum mismatch',
  type: 'Original attachment media type mismatch',
}

export type QuotationView = Quotation & { readonly originalDocuments: readonly QuotationOriginalRecord[] }

/** By quotation. What was attached while the database belonged to another business is left out. */
export function originalsOf(db: Db, quotationIds: readonly number[]): Map<number, QuotationOriginalRecord[]> {
  // Each asked id gets its empty list before the query, so a quotation without files comes back as
  // an empty list and not as a gap in the map.
  const found = new Map(quotationIds.map((id) => [id, [] as QuotationOriginalRecord[]]))
  // The ids travel as one JSON array that json_each unpacks, so a single statement serves a whole
  // page of quotations. The bytes are not selected, because these records go into lists and
  // payloads.
  const rows = all<QuotationOriginalRecord & { quotationId: number }>(
    db,
    `SELECT quotation_id AS quotationId, id, name, mime_type AS mimeType, size, sha256, created_at AS createdAt,
       'local_only' AS availability
     FROM quotation_originals_v24 WHERE quotation_id IN (SELECT value FROM json_each(?)) AND business_id = ? ORDER BY id`,
    JSON.stringify(quotationIds),
    currentBusinessId(db),
  )
  // quotationId only sorts the rows into their lists. It is split off here so that it doesn't end
  // up in the record that a payload keeps.
  for (const { quotationId, ...record } of rows) found.get(quotationId)?.push(record)
  return found
}

const quotationOriginalsV24 = (db: Db, id: number) => originalsOf(db, [id]).get(id) ?? []

export function withQuoteOriginals(db: Db, quotation: Quotation): QuotationView {
  return { ...quotation, originalDocuments: quotationOriginalsV24(db, quotation.id) }
}

/** Makes a revision of its own, inside the transaction that saves the draft. The same file again changes nothing. */
export function attachQuotationOriginalV24(db: Db, draft: Quotation, source: unknown, userId: number): Quotation {
  if (!draft.editable) throw new Error('Only an editable local Devis draft may receive original documents')
  const { name, mimeType, size, sha256, bytes } = original(source, refusals)
  // Comes before the limit, so sending a file again succeeds even where eight are already kept.
  // Both checksum and name must match: the same bytes under another name count as a further file.
  // The draft goes back untouched, without a new revision.
  if (quotationOriginalsV24(db, draft.id).some((kept) => kept.sha256 === sha256 && kept.name === name)) return draft
  // Unlike originalsOf, this counts the rows of every business. With seven rows the file becomes
  // the eighth; with eight it is refused.
  const count = value<number>(db, 'SELECT COUNT(*) FROM quotation_originals_v24 WHERE quotation_id = ?', draft.id) ?? 0
  if (count >= MOST_ORIGINALS) throw new Error('Maximum eight original files per quotation')
  const id = insert(db, 'quotation_originals_v24', {
    quotation_id: draft.id,
    business_id: currentBusinessId(db),
    name,
    mime_type: mimeType,
    size,
    sha256,
    original_bytes: bytes,
    created_by: userId,
    created_at: sqlTime(),
  })
  const details = { id, name, size, sha256 }
  audit(db, { user: userId, action: 'QUOTATION_ORIGINAL_ATTACHED', type: 'quotation', id: draft.id, details })
  // The list is read again after the insert, so that the payload names the new file too. A draft
  // that came in as revision 3 leaves as revision 4, unless writeRevision has to lift the number
  // further.
  const payload = revised(draft, { original_documents: quotationOriginalsV24(db, draft.id) })
  return writeRevision(db, draft.id, payload, userId)
}

function readQuotationOriginalV24(db: Db, quotationId: number, attachmentId: number) {
  const stored = get<{ name: string; size: number; sha256: string; bytes: unknown }>(
    db,
    `SELECT name, size, sha256, original_bytes AS bytes FROM quotation_originals_v24
     WHERE id = ? AND quotation_id = ? AND business_id = ?`,
    attachmentId,
    quotationId,
    currentBusinessId(db),
  )
  if (!stored) throw new Error('Original document not found on this device')
  const { name, size, sha256, bytes } = stored
  // A wrong type, a wrong length or a wrong checksum all end in the same refusal. The length is
  // compared first, which spares hashing bytes that can't match.
  if (!(bytes instanceof Uint8Array) || bytes.length !== size || hash('sha256', bytes) !== sha256)
    throw new Error('Original document checksum failed; do not export corrupted evidence')
  return { name, bytes }
}

export const changedWhileExporting = 'Business changed while exporting. Reopen the quotation.'

export function exportOriginal(request: Request, input: Untrusted<{ quotationId: number; attachmentId: number }>) {
  const { db } = request
  const attachmentId = idOf(input.attachmentId)
  if (!idOf(input.quotationId) || !attachmentId) throw new Error('Select a saved quotation original')
  const { id } = getQuotationV24(db, input.quotationId)
  // Runs once right away, for the name and so that a missing or damaged file fails before
  // exportFile is called, and again in build, so that the bytes handed over are themselves checked
  // against their checksum.
  const read = () => readQuotationOriginalV24(db, id, attachmentId)
  const fileName = read().name
  return exportFile(request, {
    fileName,
    changed: changedWhileExporting,
    build: () => read().bytes,
    audit: () => ({
      action: 'QUOTATION_ORIGINAL_EXPORTED',
      type: 'quotation',
      id,
      details: { attachmentId, fileName },
    }),
  })
}
