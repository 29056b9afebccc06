/*
 * Defines the document that carries one advance between devices, and the tests it must pass.
 * Validation goes from the outside in: identifiers, hash, fields and size, evidence, and last the
 * balances, which are worked out again from the evidence and compared with those stated. A second
 * test compares a stored version with a later one and refuses changes to what is already recorded.
 * Each failure throws its own code.
 */
import { isUuid } from '../../db/identity.ts'
import { contentHash } from '../../gateway/fingerprint.ts'
import { isAmong, isRecord } from '../../gateway/input.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { balancesOf, type TransferMethod, transferMethods } from './balances.ts'
import { evidenceKinds } from './evidence.ts'

/* An advance as other devices learn of it: the whole of it at every change. Sender and receiver test it alike. */

export type ProjectedEvidence = {
  readonly event_id: string
  readonly kind: 'purchase' | 'return'
  readonly amount_minor: number
  readonly active: boolean
  readonly reference: string
  readonly created_at: string
  readonly recorded_by: string
  readonly source_type: 'expense' | 'supplier_payment' | 'purchase_receipt' | 'return'
  /**
   * Null for a return, which has no record to point to; for the other types it must be a UUID.
   */
  readonly source_id: string | null
}

export type ProjectionBody = {
  readonly advance_id: string
  readonly business_id: string
  readonly branch_id: string
  readonly data_epoch: number
  /** The device that issued it, and alone may publish it. */
  readonly authority_device_id: string
  readonly issue: {
    readonly employee_id: string
    readonly employee_name: string
    readonly issuer_id: string
    readonly amount_minor: number
    readonly currency_code: string
    readonly currency_precision: number
    readonly purpose: string
    readonly method: TransferMethod
    readonly reference: string
    readonly created_at: string
  }
  readonly evidence: readonly ProjectedEvidence[]
  readonly purchase_minor: number
  readonly returned_minor: number
  readonly unsettled_minor: number
}

/**
 * The hash covers the body alone, so the same content has the same hash at any revision.
 */
export type PurchasingAdvanceProjection = ProjectionBody & {
  readonly revision: number
  readonly projection_hash: string
}

const MOST_EVIDENCE = 128
const MOST_BYTES = 55_000

type Rule = (value: unknown) => boolean

const isPositive: Rule = (value) => isMinorAmount(value) && value > 0
/**
 * Measured in bytes of UTF-8 and not in characters: an é takes two. The empty text is refused, but
 * one of spaces passes.
 */
const textOfBytes = (most: number) => (value: unknown) =>
  typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= most
const sourceTypes: unknown[] = ['return', ...Object.values(evidenceKinds).map((kind) => kind.sourceType)]

const scopeRules = {
  advance_id: isUuid,
  business_id: isUuid,
  branch_id: isUuid,
  authority_device_id: isUuid,
  data_epoch: isPositive,
  revision: isPositive,
}

/**
 * The key type demands a rule for each field of the issue, so a field added to the type without
 * one does not compile.
 */
const issueRules: Record<keyof ProjectionBody['issue'], Rule> = {
  employee_id: isUuid,
  employee_name: textOfBytes(1000),
  issuer_id: isUuid,
  amount_minor: isPositive,
  currency_code: (code) => typeof code === 'string' && /^[A-Z]{3}$/.test(code),
  currency_precision: (places) => isMinorAmount(places) && places <= 6,
  purpose: textOfBytes(2000),
  method: (method) => isAmong(transferMethods, method),
  reference: textOfBytes(1000),
  created_at: textOfBytes(80),
}

/**
 * source_id is left out because its rule depends on source_type; isEvidence tests it.
 */
const evidenceRules: Record<Exclude<keyof ProjectedEvidence, 'source_id'>, Rule> = {
  event_id: isUuid,
  kind: (kind) => kind === 'purchase' || kind === 'return',
  amount_minor: isPositive,
  active: (active) => typeof active === 'boolean',
  reference: textOfBytes(1000),
  created_at: textOfBytes(80),
  recorded_by: isUuid,
  source_type: (type) => sourceTypes.includes(type),
}

/**
 * A missing field reaches its rule as undefined. Fields without a rule are not looked at, so extra
 * ones pass here.
 */
function follows(value: unknown, rules: Record<string, Rule>): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && Object.entries(rules).every(([name, holds]) => holds(value[name]))
}

function isEvidence(entry: unknown): entry is ProjectedEvidence {
  if (!follows(entry, evidenceRules)) return false
  // A return must be one in both kind and source type, and anything else needs a UUID as its
  // source. Only evidence by an expense may be inactive, since payments, deliveries and returns do
  // not stop counting.
  const isReturn = entry.source_type === 'return'
  return (
    isReturn === (entry.kind === 'return') &&
    (isReturn || isUuid(entry.source_id)) &&
    (entry.active === true || entry.source_type === 'expense')
  )
}

export function validatePurchasingAdvanceProjectionV12(
  payload: unknown,
): asserts payload is PurchasingAdvanceProjection {
  if (!follows(payload, scopeRules)) throw new Error('ADVANCE_SCOPE_INVALID')
  // Whatever remains after these two are taken off is hashed, unknown fields included, so a field
  // cannot be added without changing the hash.
  const { revision: _, projection_hash, ...body } = payload
  if (contentHash(body) !== projection_hash) throw new Error('ADVANCE_HASH_CONFLICT')
  const { issue, evidence } = body
  // The whole payload is measured, revision and hash included, as JSON in bytes.
  const isTooLong = Buffer.byteLength(JSON.stringify(payload)) > MOST_BYTES
  if (!follows(issue, issueRules) || !Array.isArray(evidence) || evidence.length > MOST_EVIDENCE || isTooLong)
    throw new Error('ADVANCE_DOCUMENT_INVALID')
  // An event listed twice would be summed twice. The set keeps each id once, so it is smaller than
  // the list if one repeats.
  if (!evidence.every(isEvidence) || new Set(evidence.map((entry) => entry.event_id)).size < evidence.length)
    throw new Error('ADVANCE_EVIDENCE_INVALID')
  // Sums with the same function as the local advances. The amount has passed its rule, but its
  // type is still unknown here, hence Number.
  const { purchaseMinor, returnedMinor, unsettledMinor } = balancesOf(Number(issue.amount_minor), evidence)
  const addsUp =
    body.purchase_minor === purchaseMinor &&
    body.returned_minor === returnedMinor &&
    body.unsettled_minor === unsettledMinor
  // The stated totals must match exactly, and more may not be accounted for than was issued.
  if (!addsUp || unsettledMinor < 0) throw new Error('ADVANCE_BALANCE_CONFLICT')
}

/**
 * Compares canonical JSON, so that the order of keys makes no difference.
 */
const differ = (one: object, other: object) => canonicalJson(one) !== canonicalJson(other)

/** A later revision may add evidence, rename the employee and stop counting an expense. All else is history. */
export function assertAdvanceTransitionV12(stored: ProjectionBody, next: ProjectionBody): void {
  // The stored name is put in place of the new one before comparing, so a renamed employee is no
  // conflict while any other change is.
  if (differ(stored.issue, { ...next.issue, employee_name: stored.issue.employee_name }))
    throw new Error('ADVANCE_IMMUTABLE_ISSUE_CONFLICT')
  // Walks the stored evidence only, so entries that are new in the next document pass. The active
  // flag is evened out before comparing and then tested by itself: true may become false, but
  // false may not become true again.
  for (const before of stored.evidence) {
    const after = next.evidence.find((entry) => entry.event_id === before.event_id)
    if (!after) throw new Error('ADVANCE_IMMUTABLE_EVIDENCE_REMOVAL')
    // In a valid document only an expense is ever inactive.
    if (differ(before, { ...after, active: before.active }) || (after.active && !before.active))
      throw new Error('ADVANCE_IMMUTABLE_EVIDENCE_CONFLICT')
  }
}
