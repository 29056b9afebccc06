/** Reviewed rows become lines of a draft tender, exactly once for each import id. */
import { assertTenderCapabilityV24 } from '../business/tenderPolicy.ts'
import { sqlTime } from '../db/clock.ts'
import { type Db, get, insert, tx } from '../db/sql.ts'
import { fingerprintOf } from '../gateway/fingerprint.ts'
import { recordOf } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import type { OriginalSource } from '../shared/intake/files.ts'
import { isRequirementQuantity, longestTexts, MOST_REQUIREMENTS, type TenderImportLine } from '../shared/intake/rows.ts'
import { isMinorAmount } from '../shared/money.ts'
import type { FullTenderHead, TenderDetail } from '../shared/tenders/records.ts'
import type { TenderLineDraft } from '../tenders/bid/lineInput.ts'
import { writeLine } from '../tenders/bid/lines.ts'
import { recalcTender } from '../tenders/derived.ts'
import { type Actor, tenderRow, touch } from '../tenders/rows.ts'
import { ensureTenderSnapshotSyncedV24 } from '../tenders/snapshot.ts'
import { getTenderV24, staffView } from '../tenders/views.ts'
import { currentBusinessId, discardOriginal, keepOriginal, type StoredOriginal } from './originals.ts'
import { type CheckedOriginal, original } from './upload.ts'

export interface RequirementImportRequest {
  readonly tenderId: number
  /**
   * The tender's revision as the page knew it; any other current revision refuses a new import.
   */
  readonly expectedRevision: number
  /** Made when the panel opens, and kept after a failure. */
  readonly importId: string
  /** None when the original is saved alone. */
  readonly rows: readonly TenderImportLine[]
  /**
   * Left out of the 4 MiB limit; the checks in upload.ts apply to it instead.
   */
  readonly sourceDocument?: OriginalSource | undefined
}

interface RequirementImportResult {
  /** As it stood right after the import. */
  readonly tender: TenderDetail
  readonly importId: string
  /**
   * True when the answer comes from the stored record and nothing was written.
   */
  readonly replayed: boolean
  readonly attachmentId?: number
}

/**
 * The request after its checks. Each line stays paired with its evidence, because the line's id is
 * known only once it is written.
 */
interface ReadImport extends Pick<RequirementImportRequest, 'tenderId' | 'expectedRevision' | 'importId'> {
  readonly fingerprint: string
  readonly document: CheckedOriginal | undefined
  readonly rows: readonly { readonly line: TenderLineDraft; readonly evidence: string }[]
}

const LARGEST_REQUEST = 4 * 1024 * 1024

/** A buyer's list names no product of ours, so goods are bought for the tender until somebody says otherwise. */
const lineModes = new Map<unknown, TenderLineDraft['fulfilmentMode']>([
  ['physical', 'buy_for_tender'],
  ['buy_for_tender', 'buy_for_tender'],
  ['service_non_stock', 'service_non_stock'],
])

/**
 * Rights and input are tested before the transaction opens; whatever depends on the tender's
 * present state is tested inside it.
 */
export function importTenderRequirementsV24(
  db: Db,
  input: Untrusted<RequirementImportRequest>,
  userId: number,
): RequirementImportResult {
  const actor = assertTenderCapabilityV24(db, userId, 'draft')
  const read = readImport(db, input, userId)
  // Declared outside the transaction so that the catch below can still reach it.
  let stored: StoredOriginal | undefined
  try {
    return tx(db, () => {
      // Must come before the tests of status and revision. The first import raised the revision
      // itself, so a repeat after a lost answer still carries the old number and would be refused
      // as a conflict instead of getting its result.
      const earlier = earlierResult(db, read, actor)
      if (earlier) return earlier
      const tender = tenderRow(db, read.tenderId)
      if (tender.status !== 'draft') throw new Error('Requirements can only be imported into a draft tender')
      if (tender.revision !== read.expectedRevision)
        throw new Error('Tender revision conflict; reload before importing')
      // Kept only after every refusal above, so a replay or a conflict stores no document.
      stored = read.document && keepOriginal(db, read.document)
      return write(db, tender, read, actor)
    })
  } catch (error) {
    // The failed transaction takes back rows, not the kept original, so that is discarded
    // separately. It is unset when the failure came before keepOriginal answered.
    if (stored) discardOriginal(stored)
    throw error
  }
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)

function readImport(db: Db, input: Untrusted<RequirementImportRequest>, userId: number): ReadImport {
  // The document is set apart so that its base64 text counts neither towards the size limit nor in
  // the fingerprint, where its name, type, size and hash stand for it.
  const { sourceDocument, ...asReceived } = input
  const { tenderId, expectedRevision, importId, rows } = input
  if (!Array.isArray(rows) || rows.length > MOST_REQUIREMENTS)
    throw new Error('Import at most 500 reviewed requirements')
  if (Buffer.byteLength(JSON.stringify(asReceived)) > LARGEST_REQUEST)
    throw new Error('Import JSON is limited to 4 MiB')
  const isNamed = typeof importId === 'string' && /^[\w-]{8,100}$/.test(importId)
  if (!isNamed || !isWhole(tenderId) || !isWhole(expectedRevision) || expectedRevision < 1)
    throw new Error('Invalid import identity or revision')
  if (rows.length === 0 && !sourceDocument) throw new Error('Add reviewed requirements or an original document')
  const document = sourceDocument ? original(sourceDocument) : undefined
  const named = document && {
    name: document.name,
    mimeType: document.mimeType,
    size: document.size,
    sha: document.sha256,
  }
  // The price right is tested once, at the first row with a price. Null and 0 do not count as one:
  // for prices null, 0, 250 it is tested at index 2. Without any price the index is -1, which no
  // row has. The rows are still unread here and may be null, hence the `?.`.
  const firstPriced = rows.findIndex((row) => row?.quotedUnitPriceMinor)
  return {
    tenderId,
    expectedRevision,
    importId,
    document,
    fingerprint: fingerprintOf({ input: asReceived, document: named ?? null }),
    rows: rows.map((row, at) => {
      const line = readRow(recordOf(row), tenderId)
      if (at === firstPriced) assertTenderCapabilityV24(db, userId, 'price')
      // Stored as received, apart from priceUnreviewed, which comes last and so overrides what the
      // page may have sent. It keeps apart two cases that the line can't: an unreviewed null and a
      // reviewed 0 both become a price of 0.
      return { line, evidence: JSON.stringify({ ...row, priceUnreviewed: row.quotedUnitPriceMinor === null }) }
    }),
  }
}

function readRow(row: Untrusted<TenderImportLine>, tenderId: number): TenderLineDraft {
  const { quantity, quotedUnitPriceMinor: price } = row
  const text = (field: keyof typeof longestTexts) => {
    const given = row[field]
    // Only the specification may be blank. Trimming serves the test alone; the text is returned as
    // it was given.
    if (typeof given !== 'string' || given.length > longestTexts[field] || (field !== 'specification' && !given.trim()))
      throw new Error('Requirement description, specification and unit must be reviewed')
    return given
  }
  const texts = { description: text('description'), specification: text('specification'), unit: text('unit') }
  // Tested as text, because decimal places can be counted there and not on a binary fraction.
  if (typeof quantity !== 'number' || !isRequirementQuantity(String(quantity)))
    throw new Error('Requirement quantity must be positive with at most six decimals')
  if (price !== null && !isMinorAmount(price)) throw new Error('Invalid reviewed price')
  // A missing or null place counts as 1 and passes, since a row need not have a source page or
  // row; only a given one can fail.
  if (!isPlace(row.sourcePage ?? 1, 50)) throw new Error('Invalid source page')
  if (!isPlace(row.sourceRow ?? 1, 1_000_000_000)) throw new Error('Invalid source row')
  const fulfilmentMode = lineModes.get(row.fulfilmentMode)
  if (!fulfilmentMode) throw new Error('Choose physical item or service fulfilment')
  return { tenderId, ...texts, quantity, quotedUnitPriceMinor: price ?? 0, fulfilmentMode }
}

const isPlace = (value: unknown, last: number) => isWhole(value) && value >= 1 && value <= last

/**
 * Answers nothing when this import id is new to the business.
 */
function earlierResult(
  db: Db,
  { importId, fingerprint }: ReadImport,
  actor: Actor,
): RequirementImportResult | undefined {
  const earlier = get<{ fingerprint: string; userId: number; role: string; result: string }>(
    db,
    `SELECT fingerprint, created_by AS userId, actor_role AS role, result_json AS result
     FROM v24_tender_intake_imports WHERE business_id = ? AND import_id = ?`,
    currentBusinessId(db),
    importId,
  )
  if (!earlier) return undefined
  // The role must match too, because the stored result was shaped for it: an owner's holds the
  // full tender, anybody else's the staff view.
  if (earlier.fingerprint !== fingerprint || earlier.userId !== actor.userId || earlier.role !== actor.role)
    throw new Error('Import replay content or actor mismatch')
  // The stored text says replayed: false, so the new value must follow the spread. The tender is
  // the one of that time, not the present one.
  return { ...JSON.parse(earlier.result), replayed: true }
}

/** The import raises the revision, and so does each line. Totals, view and event are made once for all of them. */
function write(db: Db, head: FullTenderHead, read: ReadImport, actor: Actor): RequirementImportResult {
  const { importId, document } = read
  const { userId, role } = actor
  const scope = { business_id: currentBusinessId(db), tender_id: head.id, import_id: importId }
  const author = { created_by: userId, created_at: sqlTime() }
  // One step for the import and one for each line: three rows raise the revision by 4.
  touch(db, head.id, userId, 1 + read.rows.length)
  const attachmentId =
    document &&
    insert(db, 'v24_tender_originals', {
      ...scope,
      name: document.name,
      mime_type: document.mimeType,
      size: document.size,
      sha256: document.sha256,
      extension: document.extension,
      ...author,
    })
  // The line is written first, as its evidence row refers to it by id.
  for (const { line, evidence } of read.rows) {
    const origin = { line_id: writeLine(db, head, line, actor), attachment_id: attachmentId, evidence_json: evidence }
    insert(db, 'v24_tender_intake_rows', { ...scope, ...origin })
  }
  // The order matters: the view is read after the totals are made, and both the snapshot and the
  // stored result are taken from that view.
  recalcTender(db, head.id)
  const tender = getTenderV24(db, head.id)
  ensureTenderSnapshotSyncedV24(db, head.id, userId, tender)
  const result = { tender: role === 'owner' ? tender : staffView(tender), importId, replayed: false, attachmentId }
  // Written last and in the same transaction, so an import id is on record only when all its lines
  // are. From then on earlierResult answers for it.
  insert(db, 'v24_tender_intake_imports', {
    ...scope,
    fingerprint: read.fingerprint,
    actor_role: role,
    result_json: JSON.stringify(result),
    ...author,
  })
  return result
}
