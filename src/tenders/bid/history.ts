/** A bid that was handed in must not change behind the firm's back: each offer is kept as it was, with its digest. */
import { hash, randomUUID } from 'node:crypto'
import { now } from '../../db/clock.ts'
import { readIdentity } from '../../db/identity.ts'
import { addColumns, immutable } from '../../db/schema.ts'
import { all, type Db, insert, value } from '../../db/sql.ts'
import type { TenderDocument } from '../../shared/tenders/records.ts'
import {
  offeredHeadKeys,
  offeredLineKeys,
  type TenderSubmissionRecord,
  type TenderSubmissionSnapshot,
} from '../../shared/tenders/submissions.ts'
import { inCamelCase, linesOf, pick, tenderRow } from '../rows.ts'

/**
 * The order matters: the table must exist before it is made immutable and filled. A repeated run
 * keeps the existing table and adds no second entry for a tender that already has one.
 */
export function migrateTenderBidSafeguardsV24(db: Db): void {
  addColumns(db, 'tender_lines', [
    'zero_price_reason TEXT',
    'price_reviewed_by INTEGER REFERENCES users(id)',
    'price_reviewed_at TEXT',
  ])
  // The unique pair keeps two entries of one tender from sharing a number, and the length check
  // fits a SHA-256 digest written as 64 hexadecimal characters.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tender_submissions (
      id TEXT PRIMARY KEY,
      tender_id INTEGER NOT NULL REFERENCES tenders(id) ON DELETE RESTRICT,
      submission_number INTEGER NOT NULL CHECK (submission_number > 0),
      tender_revision INTEGER NOT NULL,
      record_type TEXT NOT NULL CHECK (record_type IN ('submission', 'legacy_submission', 'awarded_amendment')),
      digest TEXT NOT NULL CHECK (length(digest) = 64),
      payload_json TEXT NOT NULL,
      reason TEXT,
      submitted_by INTEGER REFERENCES users(id),
      submitted_at TEXT NOT NULL,
      UNIQUE (tender_id, submission_number)
    )`)
  // Entries are added after this point, by the next call and by each later submission, so the
  // protection has to leave inserts open.
  immutable(db, 'v24_tender_submissions', 'Tender submission history is immutable')
  preserveOlderOffers(db)
}

/** Tenders that were submitted before there was a history get one entry, of the state in which they are found. */
function preserveOlderOffers(db: Db): void {
  // A `submitted_at` is enough, even for a tender cancelled since. Without one, drafts and
  // cancelled tenders are passed over, and any other status counts as submitted, with `updated_at`
  // standing in for the time. The user is whoever last updated the tender, who need not be the one
  // who handed it in.
  const older = all<{ id: number; userId: number; at: string }>(
    db,
    `SELECT id, updated_by AS userId, COALESCE(submitted_at, updated_at) AS at FROM tenders t
     WHERE (submitted_at IS NOT NULL OR status NOT IN ('draft', 'cancelled'))
       AND NOT EXISTS (SELECT 1 FROM v24_tender_submissions WHERE tender_id = t.id) ORDER BY id`,
  )
  // Stored with each such entry, so that a reader doesn't take the state found now for the exact
  // offer of that time.
  const reason = 'Historical offer preserved at upgrade; the exact original submission was not previously snapshotted'
  for (const { id, userId, at } of older) appendTenderSubmissionV24(db, id, userId, 'legacy_submission', reason, at)
}

/**
 * Collects what the snapshot holds: the chosen keys of the tender and its lines, and every
 * checklist document. The order of the properties is part of the serialized text and so of the
 * digest; moving them changes the digest of an otherwise equal offer.
 */
function tenderCommercialPayloadV24(db: Db, tenderId: number): TenderSubmissionSnapshot {
  const identity = readIdentity(db)
  // Sorted by id, because without a fixed order the same documents could give a different text and
  // digest.
  const documents = all<TenderDocument>(db, 'SELECT * FROM tender_documents WHERE tender_id = ? ORDER BY id', tenderId)
  return {
    schemaVersion: 1,
    businessId: identity?.businessId ?? '',
    branchId: identity?.branchId ?? '',
    tender: pick(tenderRow(db, tenderId), offeredHeadKeys),
    lines: linesOf(db, tenderId).map((line) => pick(line, offeredLineKeys)),
    documents: documents.map((document) => ({
      id: document.id,
      documentType: document.document_type,
      label: document.label,
      uri: document.uri,
      isRequired: document.is_required === 1,
      isComplete: document.is_complete === 1,
      notes: document.notes,
    })),
  }
}

/**
 * Counts entries of all record types, legacy ones and amendments included, since they share one
 * numbering.
 */
export function submissionCount(db: Db, tenderId: number): number {
  return value<number>(db, 'SELECT COUNT(*) FROM v24_tender_submissions WHERE tender_id = ?', tenderId) ?? 0
}

/** Freezes the tender as it stands: a submission after its change, an amendment before. */
export function appendTenderSubmissionV24(
  db: Db,
  tenderId: number,
  userId: number,
  recordType: TenderSubmissionRecord['recordType'],
  reason?: string,
  at = now().toISOString(),
): void {
  // The revision column below is taken from this same payload, so the two cannot disagree.
  const payload = tenderCommercialPayloadV24(db, tenderId)
  // Serialized once: the digest is computed over exactly the text that is stored, and can be
  // recomputed from `payload_json` without building the JSON again.
  const text = JSON.stringify(payload)
  // The next number is the count plus one: after two entries the new one is 3. This holds only
  // while no entry is removed, as a gap would make the count run into a number in use, which the
  // unique pair refuses.
  insert(db, 'v24_tender_submissions', {
    id: randomUUID(),
    tender_id: tenderId,
    submission_number: submissionCount(db, tenderId) + 1,
    tender_revision: payload.tender.revision,
    record_type: recordType,
    digest: hash('sha256', text),
    payload_json: text,
    reason,
    submitted_by: userId,
    submitted_at: at,
  })
}

/**
 * The 's' has to match the table's alias in the query below. `payload_json` is left out because it
 * is selected separately and parsed.
 */
const entryColumns = inCamelCase(
  's',
  'id, submission_number, tender_revision, record_type, digest, reason, submitted_by, submitted_at',
)

/**
 * Returns the entries from the first submission to the latest, or an empty array for a tender
 * without any.
 */
export function listTenderSubmissionsV24(db: Db, tenderId: number): TenderSubmissionRecord[] {
  // `text` is split off so that the raw JSON is not handed out beside the parsed payload. `legacy`
  // is no column but follows from the record type. A payload that can't be parsed makes the whole
  // list fail, not just its own entry.
  return all<Omit<TenderSubmissionRecord, 'legacy' | 'payload'> & { text: string }>(
    db,
    `SELECT ${entryColumns}, payload_json AS text FROM v24_tender_submissions s
     WHERE tender_id = ? ORDER BY submission_number`,
    tenderId,
  ).map(({ text, ...entry }) => ({
    ...entry,
    legacy: entry.recordType === 'legacy_submission',
    payload: JSON.parse(text),
  }))
}
