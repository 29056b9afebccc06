/** The server takes no event above 65,536 bytes, so a long order travels in pieces. */
import { hash } from 'node:crypto'
import { fingerprintOf } from '../../gateway/fingerprint.ts'
import { asNumber, asText, isAmong, isBase64, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { originKinds } from '../orders.ts'
import type { CustomerOrderProjection } from './projection.ts'
import {
  addsUp,
  deliveredByLine,
  demand,
  evidenceLists,
  immutableCustomerOrderHashV11,
  isDigest,
  isPositive,
} from './validation.ts'

/**
 * A multiple of three, so a full piece becomes exactly 16,000 base64 characters without padding;
 * the length limit in received.ts divides by three and relies on that.
 */
export const PO_CHUNK_BYTES_V11 = 12_000
export const PO_DOCUMENT_MAX_BYTES_V11 = 2_000_000
/**
 * The byte limit is reached first: 2,000,000 bytes make 167 pieces of 12,000. Raising that limit
 * beyond 3,072,000 would need a higher count here too.
 */
export const PO_MAX_CHUNKS_V11 = 256
/** The most that goes as one event. */
export const PO_SNAPSHOT_BYTES = 55_000

/**
 * Seven members are the same in each piece of a revision (see manifest); chunk_index, chunk_bytes
 * and chunk_base64 are the piece's own.
 */
export type CustomerOrderChunk = {
  readonly document_id: string
  readonly authority_device_id: string
  readonly document_revision: number
  readonly document_hash: string
  readonly immutable_hash: string
  readonly chunk_index: number
  readonly chunk_count: number
  readonly chunk_bytes: number
  readonly total_bytes: number
  readonly chunk_base64: string
}

/**
 * Both ends count as within. Numeric strings, fractions, NaN and undefined give false, so callers
 * can pass unchecked input and use it as a number afterwards.
 */
export const isWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most

/** The cuts fall between bytes, also inside a character: only the joined pieces are text. */
export function splitCustomerOrderSnapshotV11(projection: CustomerOrderProjection): CustomerOrderChunk[] {
  const text = Buffer.from(JSON.stringify(projection))
  // Counted in UTF-8 bytes, not characters. Up to 55,000 bytes an order goes as one event and is
  // refused here, so a split yields at least five pieces.
  demand(isWithin(text.length, PO_SNAPSHOT_BYTES + 1, PO_DOCUMENT_MAX_BYTES_V11), 'INVALID_CUSTOMER_PO_SEGMENTED_SIZE')
  // 60,000 bytes make 5 pieces and 60,001 make 6; subarray stops at the end of the text, so the
  // last chunk_bytes is then 1.
  const count = Math.ceil(text.length / PO_CHUNK_BYTES_V11)
  const document = {
    document_id: projection.order_id,
    authority_device_id: projection.authority_device_id,
    document_revision: projection.revision,
    document_hash: hash('sha256', text),
    immutable_hash: immutableCustomerOrderHashV11(projection),
  }
  return Array.from({ length: count }, (_, index) => {
    const bytes = text.subarray(index * PO_CHUNK_BYTES_V11, (index + 1) * PO_CHUNK_BYTES_V11)
    const place = { chunk_index: index, chunk_count: count, chunk_bytes: bytes.length, total_bytes: text.length }
    return { ...document, ...place, chunk_base64: bytes.toString('base64') }
  })
}

const manifest = [
  'document_id',
  'authority_device_id',
  'document_revision',
  'document_hash',
  'immutable_hash',
  'chunk_count',
  'total_bytes',
] as const

/**
 * Sorts a copy by index and demands 0, 1, 2 and so on: with 0, 1, 1 the third piece fails. Gaps
 * and duplicates are caught that way, along with pieces of another document.
 */
function join(first: CustomerOrderChunk, chunks: readonly CustomerOrderChunk[]): Buffer {
  const inOrder = chunks.toSorted((one, other) => one.chunk_index - other.chunk_index)
  const pieces = inOrder.map((chunk, index) => {
    const agrees = manifest.every((member) => chunk[member] === first[member])
    demand(agrees && chunk.chunk_index === index, 'CUSTOMER_PO_CHUNK_MANIFEST_CONFLICT')
    // Buffer.from skips characters that aren't base64 instead of throwing, so the encoding is
    // tested before decoding.
    demand(isBase64(chunk.chunk_base64), 'INVALID_CUSTOMER_PO_CHUNK_ENCODING')
    const bytes = Buffer.from(chunk.chunk_base64, 'base64')
    const isWhole = isWithin(bytes.length, 1, PO_CHUNK_BYTES_V11) && bytes.length === chunk.chunk_bytes
    demand(isWhole, 'INVALID_CUSTOMER_PO_CHUNK_BYTES')
    return bytes
  })
  const text = Buffer.concat(pieces)
  const fits = text.length === first.total_bytes && text.length <= PO_DOCUMENT_MAX_BYTES_V11
  demand(fits && hash('sha256', text) === first.document_hash, 'CUSTOMER_PO_CHUNK_CORRUPTION')
  return text
}

function checkDeliveries(projection: Untrusted): void {
  const hasLists = evidenceLists.every((list) => Array.isArray(projection[list]))
  demand(isAmong(originKinds, projection.origin_kind) && hasLists, 'INVALID_CUSTOMER_PO_CHUNK_DOCUMENT')
  // Sums the delivered quantities per line id; the callback refuses a repeated event, so one
  // delivery can't count twice.
  const totals = deliveredByLine(projection, (entry, isRepeated) => {
    demand(typeof entry.event_id === 'string' && !isRepeated, 'CUSTOMER_PO_DUPLICATE_DELIVERY')
    const quantity = asNumber(entry.quantity)
    demand(isPositive(quantity), 'INVALID_CUSTOMER_PO_DELIVERY')
    return quantity
  })
  const seen = new Set<string>()
  for (const line of (projection.lines as unknown[]).map(recordOf)) {
    const id = asText(line.line_id)
    demand(!seen.has(id), 'CUSTOMER_PO_DUPLICATE_LINE')
    seen.add(id)
    const [ordered, delivered] = [line.ordered_quantity, line.delivered_quantity].map(asNumber)
    demand(addsUp(ordered, delivered, totals.get(id)), 'CUSTOMER_PO_QUANTITY_CONFLICT')
  }
  // The loop above looks up totals by the order's own lines, so a delivery for an unknown line
  // shows up only here.
  for (const id of totals.keys()) demand(seen.has(id), 'CUSTOMER_PO_UNKNOWN_DELIVERY_LINE')
}

/** Puts all the pieces of one revision together again, in memory. */
export function assembleCustomerOrderSnapshotV11(chunks: readonly CustomerOrderChunk[]): Untrusted {
  const [first] = chunks
  const isComplete = isWithin(first?.chunk_count, 2, PO_MAX_CHUNKS_V11) && first?.chunk_count === chunks.length
  demand(first && isComplete, 'INCOMPLETE_CUSTOMER_PO_CHUNKS')
  const projection = recordOf(JSON.parse(join(first, chunks).toString()))
  // The publisher hashed the body with its projection_hash before it added content_hash and
  // revision, so these two come off before the same hash is taken.
  const { content_hash, revision, ...hashed } = projection
  demand(
    projection.order_id === first.document_id &&
      projection.authority_device_id === first.authority_device_id &&
      asNumber(revision) === first.document_revision &&
      immutableCustomerOrderHashV11(projection) === first.immutable_hash,
    'CUSTOMER_PO_CHUNK_DOCUMENT_MISMATCH',
  )
  demand(isDigest(content_hash) && content_hash === fingerprintOf(hashed), 'CUSTOMER_PO_CHUNK_CONTENT_HASH_CONFLICT')
  checkDeliveries(projection)
  return projection
}
