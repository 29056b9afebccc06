/** Finds the tables in a buyer's document, for review. It keeps nothing and writes nothing. */

import { hash } from 'node:crypto'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { activeRoleOf } from '../auth/activeRole.ts'
import { requireBusinessWorkflow } from '../business/settings/guards.ts'
import { assertTenderCapabilityV24, type TenderCapability } from '../business/tenderPolicy.ts'
import type { Db } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { askChild, type ChildFailure, type ChildLimits } from '../platform/child.ts'
import {
  extensionOf,
  hasSignature,
  mimeTypeOf,
  type OriginalSource,
  TENDER_DOCUMENT_LIMIT_V24,
} from '../shared/intake/files.ts'
import type { ExtractionResult } from '../shared/intake/parse.ts'
import type { Session } from '../shared/session.ts'
import { LONGEST_BASE64 } from './upload.ts'
import { readWord } from './word.ts'
import { readWorkbook } from './workbook.ts'
import type { ExtractionWorkerReply, ExtractionWorkerRequest } from './worker/main.ts'

/** Times are in milliseconds. */
interface Extractor extends ChildLimits {
  readonly script: string
  /**
   * The time given to OfficePackage.open; the child process has its own limits.
   */
  readonly packageTime: number
}

/**
 * The message for timedOut names 120 seconds in words, so a change of runTime must be made there
 * too.
 */
const usualExtractor: Extractor = {
  script: join(import.meta.dirname, 'worker/main.ts'),
  heapMegabytes: 192,
  runTime: 120_000,
  exitTime: 10_000,
  packageTime: 5000,
}

/** Their readers are large, partly native, and not ours. */
const workerFormats: ReadonlySet<string> = new Set(['pdf', 'png', 'jpg', 'jpeg', 'doc', 'xls'])
/**
 * Counted in characters of base64, not in bytes: a file of 5 MiB, 5,242,880 bytes, takes 6,990,508
 * characters and so still fits.
 */
const LONGEST_FOR_WORKER = 7 * 1024 * 1024

/**
 * Keyed by the failures of ChildFailure, so a new kind there does not compile until it has a
 * message here.
 */
const workerFailures: Readonly<Record<ChildFailure['failure'], (detail?: string) => string>> = {
  unsent: (reason) => `Unable to start local document extractor: ${reason}`,
  timedOut: () => 'Document extraction timed out after 120 seconds; enter requirements manually',
  lingered: () => 'Document extraction process did not exit cleanly; enter requirements manually',
  silent: (end) => `Document extraction process exited without a result (${end}); enter requirements manually`,
  crashed: (end) => `Document extraction process failed during shutdown (${end}); enter requirements manually`,
}

/**
 * The extension of the name decides the way: the worker formats go to a child process, docx and
 * xlsx are read in this one, and the rest is refused before its content is looked at. Members of
 * `changes` replace the usual limits one by one.
 */
export async function extractDocumentV24(
  given: Untrusted<OriginalSource>,
  changes: Partial<Extractor> = {},
): Promise<ExtractionResult> {
  const extractor = { ...usualExtractor, ...changes }
  const extension = extensionOf(asText(given.name))
  if (workerFormats.has(extension))
    return inWorker(sourceOf(given, LONGEST_FOR_WORKER, 'Invalid document source'), extractor)
  if (extension !== 'docx' && extension !== 'xlsx')
    throw new Error('This format requires manual entry; automatic extraction is unsupported')
  const bytes = packageBytes(sourceOf(given, LONGEST_BASE64, 'Invalid Office source'))
  // Loaded only once an Office file has passed its checks, so other formats never pay for it.
  const { OfficePackage } = await import('./officePackage.ts')
  const file = await OfficePackage.open(bytes, extractor.packageTime)
  // Both readers leave their tables in file.found; what they return is not used.
  await (extension === 'docx' ? readWord(file) : readWorkbook(file))
  if (file.found.isEmpty) throw new Error('No text tables found; enter requirements manually')
  return file.found.result
}

/**
 * Tests the declared facts without decoding anything, so an overlong text is refused before it
 * costs memory. The hash is only carried along; packageBytes compares it for Office files. The
 * type must be the one that belongs to the name's extension.
 */
function sourceOf(given: Untrusted<OriginalSource>, longest: number, invalid: string): OriginalSource {
  const { mimeType, size, contentBase64 } = given
  const name = asText(given.name)
  const isSized = typeof size === 'number' && Number.isInteger(size) && size >= 1 && size <= TENDER_DOCUMENT_LIMIT_V24
  const isTyped = typeof mimeType === 'string' && mimeType === mimeTypeOf(extensionOf(name))
  if (!isSized || !isTyped || typeof contentBase64 !== 'string' || contentBase64.length > longest)
    throw new Error(`${invalid} or 5 MiB attachment limit exceeded`)
  return { name, mimeType, size, sha256: asText(given.sha256), contentBase64 }
}

function packageBytes({ size, sha256, contentBase64 }: OriginalSource): Buffer {
  const bytes = Buffer.from(contentBase64, 'base64')
  // Buffer.from skips what is not base64 instead of throwing, so the bytes are encoded again and
  // compared. "QUI" decodes to the two bytes of "AB", which encode to "QUI=", and is refused. One
  // signature serves both formats, as docx and xlsx are ZIP packages.
  if (bytes.length !== size || bytes.toString('base64') !== contentBase64 || !hasSignature(bytes, 'zip'))
    throw new Error('Invalid Office ZIP signature or encoding')
  if (hash('sha256', bytes) !== sha256) throw new Error('Original document hash mismatch')
  return bytes
}

async function inWorker(source: OriginalSource, extractor: Extractor): Promise<ExtractionResult> {
  // Resolves to the entry beside the package's own entry file, wherever the package is installed.
  const languagePath = fileURLToPath(new URL('4.0.0_best_int', import.meta.resolve('@tesseract.js-data/eng')))
  const request: ExtractionWorkerRequest = { source, languagePath }
  const end = await askChild<ExtractionWorkerReply>(extractor.script, request, extractor)
  // A failure is about the process and gets its words from workerFailures; an error is the
  // worker's own message and is passed on unchanged.
  if ('failure' in end) throw new Error(workerFailures[end.failure](end.detail))
  if ('error' in end.reply) throw new Error(end.reply.error)
  return end.reply.result
}

/** Whoever may bring lines into a tender, a customer's order or a quotation. */
function mayExtract({ db, session }: Request): Session {
  const { userId } = session
  const role = activeRoleOf(db, userId)
  if (!role) throw new Error('An active business user is required')
  // Either tender right is enough. Without one, the user needs the quotations workflow and the
  // role of owner or salesperson, so a salesperson can still extract where the tenders workflow is
  // off.
  if (hasTenderRight(db, userId, 'draft') || hasTenderRight(db, userId, 'captureCustomerPo')) return session
  requireBusinessWorkflow(db, 'quotations')
  if (role !== 'owner' && role !== 'salesperson') throw new Error('Quotation access denied')
  return session
}

/**
 * Turns guards that refuse by throwing into a yes or no, so that mayExtract can try the next way
 * in.
 */
function hasTenderRight(db: Db, userId: number, capability: TenderCapability): boolean {
  try {
    requireBusinessWorkflow(db, 'tenders')
    assertTenderCapabilityV24(db, userId, capability)
    return true
  } catch {
    return false
  }
}

/** One scan can take half a gigabyte, and the till runs on the same small computer. */
let documentExtractionInFlight = false

async function extract(request: Request, source: Untrusted<OriginalSource>): Promise<ExtractionResult> {
  // A second caller is refused, not queued. Nothing is awaited between this test and setting the
  // flag, so two calls can't both get through.
  if (documentExtractionInFlight) throw new Error('Another document extraction is already running')
  documentExtractionInFlight = true
  try {
    const again = request.hold('Business changed while the document was read. Choose the file again.')
    const result = await extractDocumentV24(source)
    // Throws if the access or the business changed during the reading; the result is then dropped.
    again()
    return result
  } finally {
    // Runs after a failure too; otherwise one bad document would block every later extraction
    // until a restart.
    documentExtractionInFlight = false
  }
}

export const documentIntake = { extract: operation({ authorize: mayExtract }, extract) }
