/** What imports leave with a tender: the buyer's documents, and where each line came from. */
import { assertTenderCapabilityV24 } from '../business/tenderPolicy.ts'
import { all, type Db, get } from '../db/sql.ts'
import { asText, jsonRecord } from '../gateway/input.ts'
import type { IntakeEvidence, TenderOriginalEntry } from '../shared/intake/evidence.ts'
import { currentBusinessId, readVerifiedOriginalBlobV24 } from './originals.ts'
import { safeOriginalName } from './upload.ts'

/**
 * Each statement says IF NOT EXISTS, so a second run changes nothing, and an edited column here
 * does not reach a database that already has the table. The key of business_id and import_id lets
 * an import id be recorded once in each business. A row's attachment_id may be null, for rows that
 * came without a document.
 */
export function migrateTenderIntakeV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tender_intake_imports (
      business_id TEXT NOT NULL,
      import_id TEXT NOT NULL,
      tender_id INTEGER NOT NULL REFERENCES tenders(id),
      fingerprint TEXT NOT NULL,
      created_by INTEGER NOT NULL,
      actor_role TEXT NOT NULL,
      result_json TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (business_id, import_id)
    );
    CREATE TABLE IF NOT EXISTS v24_tender_originals (
      id INTEGER PRIMARY KEY,
      business_id TEXT NOT NULL,
      tender_id INTEGER NOT NULL REFERENCES tenders(id),
      import_id TEXT NOT NULL,
      name TEXT NOT NULL,
      mime_type TEXT NOT NULL,
      size INTEGER NOT NULL,
      sha256 TEXT NOT NULL,
      extension TEXT NOT NULL,
      created_by INTEGER NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS v24_tender_intake_rows (
      id INTEGER PRIMARY KEY,
      business_id TEXT NOT NULL,
      tender_id INTEGER NOT NULL REFERENCES tenders(id),
      line_id INTEGER NOT NULL REFERENCES tender_lines(id),
      import_id TEXT NOT NULL,
      attachment_id INTEGER REFERENCES v24_tender_originals(id),
      evidence_json TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_tender_originals_tender ON v24_tender_originals (tender_id);
    CREATE INDEX IF NOT EXISTS idx_tender_intake_rows_tender ON v24_tender_intake_rows (tender_id, line_id)`)
}

/** The owner sees every original, anybody else those that he brought in. */
const seenByUser = 'business_id = ? AND tender_id = ? AND (? OR created_by = ?)'

/**
 * Answers the four values for the placeholders of seenByUser, in their order, so the two must
 * change together. A user without the view right is stopped here, before the query runs. For an
 * owner the third value is true, which settles the OR whoever created the row.
 */
function viewer(db: Db, tenderId: number, userId: number) {
  const { role } = assertTenderCapabilityV24(db, userId, 'view')
  return [currentBusinessId(db), tenderId, role === 'owner', userId] as const
}

/**
 * Availability is a constant of the query, not a stored column.
 */
export function listTenderOriginalsV24(db: Db, tenderId: number, userId: number): TenderOriginalEntry[] {
  return all<TenderOriginalEntry>(
    db,
    `SELECT id, tender_id AS tenderId, name, mime_type AS mimeType, size, sha256, import_id AS importId,
            created_at AS createdAt, 'local_only' AS availability
     FROM v24_tender_originals WHERE ${seenByUser} ORDER BY id`,
    ...viewer(db, tenderId, userId),
  ).map((entry) => ({ ...entry, name: safeOriginalName(entry.name) }))
}

export function readTenderOriginalV24(db: Db, tenderId: number, attachmentId: number, userId: number) {
  const row = get<{ name: string; sha256: string; extension: string; size: number }>(
    db,
    `SELECT name, sha256, extension, size FROM v24_tender_originals WHERE ${seenByUser} AND id = ?`,
    ...viewer(db, tenderId, userId),
    attachmentId,
  )
  // An unknown id, an original of another tender and one that somebody else brought in all end
  // here with the same words, so the caller can't tell which it was.
  if (!row) throw new Error('Original attachment not found for this tender or actor')
  return {
    name: safeOriginalName(row.name),
    bytes: readVerifiedOriginalBlobV24(db, row.sha256, row.extension, row.size),
  }
}

/**
 * Whoever may view the tender gets the source place of each row, but its texts and columns go to
 * the owner and the importer alone. With importer 7, user 9 gets page and row but no description.
 * The left join keeps a row whose import has no record; its importer is then null and matches no
 * user.
 */
export function getTenderIntakeEvidenceV24(db: Db, tenderId: number, userId: number): IntakeEvidence[] {
  const { role } = assertTenderCapabilityV24(db, userId, 'view')
  return all<{ lineId: number; json: string; importer: number | null }>(
    db,
    `SELECT r.line_id AS lineId, r.evidence_json AS json, i.created_by AS importer
     FROM v24_tender_intake_rows r LEFT JOIN v24_tender_intake_imports i USING (business_id, import_id, tender_id)
     WHERE r.business_id = ? AND r.tender_id = ? ORDER BY r.line_id, r.id`,
    currentBusinessId(db),
    tenderId,
  ).map(({ lineId, json, importer }) => evidenceOf(lineId, json, role === 'owner' || importer === userId))
}

/** The row was stored as the page sent it. */
function evidenceOf(lineId: number, json: string, withDetail: boolean): IntakeEvidence {
  const row = jsonRecord(json) ?? {}
  // 12 stays 12, while "12", 12.5 and a missing member become null.
  const whole = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : null)
  // Without the detail its three members are absent, not empty, as spreading false adds nothing.
  return {
    lineId,
    sourceRow: whole(row.sourceRow),
    sourcePage: whole(row.sourcePage),
    sourceTable: typeof row.sourceTable === 'string' ? row.sourceTable.slice(0, 240) : null,
    priceUnreviewed: row.priceUnreviewed === true,
    ...(withDetail && {
      sourceColumns: Array.isArray(row.sourceColumns) ? row.sourceColumns : [],
      description: asText(row.description),
      specification: asText(row.specification),
    }),
  }
}
