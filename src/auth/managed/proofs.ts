/*
 * Adds a keyed proof to money events as they enter the sync outbox. The check of a session puts
 * the member's key into the current request's signer, creates the trigger and arms the SQL
 * function behind it. On an insert the trigger hands the row and the sealed state to that
 * function, which checks session, grant and role again before it signs. A reversal also needs an
 * owner's approval, noted earlier in the same request. Key and approval are kept by request and
 * database, so the check, the approval and the write must share both.
 */
import { createHmac } from 'node:crypto'
import { armActorProofs, NO_REQUEST_AUTHORITY } from '../../db/functions.ts'
import { mapId } from '../../db/globalIds.ts'
import { isSameIdentity } from '../../db/identity.ts'
import { ensureTrigger } from '../../db/schema.ts'
import { type Db, value } from '../../db/sql.ts'
import { type RequestContext, requestContext } from '../../gateway/context.ts'
import type { SyncEventEnvelope, SyncEventType } from '../../journal/events.ts'
import { outboxEnvelope } from '../../journal/outbox.ts'
import type { UserRole } from '../../shared/roles.ts'
import type { Session } from '../../shared/session.ts'
import { installedHeader } from './authority.ts'
import type { EventAuthority } from './packages.ts'
import { isClockSetBack, type ManagedStaffContext, nowMs, openState, type RecipientState } from './state.ts'
import { findVerifier } from './verifiers.ts'

/*
 * The cloud wants to know who took or paid out money, and that the owner approved each reversal. Where it has given the
 * staff keys for that, a trigger signs each such event as it is queued: without its proof the sale doesn't happen.
 */

interface FinancialActorProof {
  readonly schema: 1
  readonly purpose: 'financial-event'
  readonly grant: EventAuthority['grant']
  /** The event as JSON text. */
  readonly body: string
  /**
   * Present only for events whose rule names an approval. It is the exact text that went into the
   * MAC after the body.
   */
  readonly approval_body?: string
  readonly mac: string
}

/**
 * Held in memory until the event is signed. The local user id is compared then, but isn't part of
 * the signed text.
 */
interface OwnerReversalApproval {
  readonly purpose: 'sale-void' | 'expense-reversal'
  readonly staffId: string
  readonly userId: number
  readonly entityId: string
  readonly reason: string
  readonly approvedAt: number
}

interface Rule {
  readonly roles: readonly UserRole[]
  readonly refusal: string
  readonly approval?: OwnerReversalApproval['purpose']
}

const takings: Rule = {
  roles: ['owner', 'salesperson'],
  refusal: 'Sale and customer payment require Owner or Salesperson authority',
}
/**
 * Also the strictest fallback: an event type without a rule of its own is held to the owner role.
 */
const reversal: Rule = { roles: ['owner'], refusal: 'Financial reversal requires Owner authority' }

/**
 * The keys serve twice: they fill the WHEN clause of the trigger, and they pick the rule while
 * signing. A type that isn't listed here is queued without a proof.
 */
const rules = new Map<string, Rule>([
  ['sale.posted', takings],
  ['sale_payment.posted', takings],
  ['receivable.payment_posted', takings],
  [
    'payable.payment_posted',
    { roles: ['owner', 'housekeeper'], refusal: 'Supplier payment requires Owner or Inventory Manager authority' },
  ],
  ['sale.void_posted', { ...reversal, approval: 'sale-void' }],
  ['expense.reversed', { ...reversal, approval: 'expense-reversal' }],
] satisfies [SyncEventType, Rule][])

const APPROVAL_LIFE = 120_000
const TRIGGER = 'financial_actor_capture_v24'

/**
 * Each name is both a column of the outbox and a key of the JSON that the trigger builds, so it
 * must exist in the table under exactly this name.
 */
const travelling = `event_id idempotency_key business_id branch_id device_id actor_id data_epoch entity_type entity_id
  event_type operation entity_version payload_version occurred_at recorded_at causation_id payload_json`.split(/\s+/)

/** The state comes as an argument: a function can't query the connection that runs it. */
const captureTrigger = `AFTER INSERT ON v2_sync_outbox
  WHEN NEW.event_type IN (${[...rules.keys()].map((type) => `'${type}'`).join(', ')})
BEGIN
  INSERT INTO financial_actor_proofs_v24 (event_id, proof_json) VALUES (NEW.event_id, orvanta_financial_actor_proof(
    json_object(${travelling.map((column) => `'${column}', NEW.${column}`).join(', ')}),
    (SELECT protected_state FROM offline_staff_recipient_v24 WHERE id = 1)));
END`

/** What one request may sign with, in one database. It dies with the request. */
interface Signer {
  readonly db: Db
  material?: EventAuthority & { readonly sessionGrant: string | undefined }
  approval?: OwnerReversalApproval
}

const signers = new WeakMap<RequestContext, Signer>()

/**
 * Outside a request the result is a fresh object that nobody keeps, so whatever is put there is
 * lost. Asking for another database within one request replaces the signer, and its key and
 * approval go with it.
 */
function signerIn(db: Db): Signer {
  const request = requestContext()
  const known = request && signers.get(request)
  const signer = known?.db === db ? known : { db }
  if (request) signers.set(request, signer)
  return signer
}

/**
 * The trigger itself is the record that proofs have begun. It stands in the database, so it
 * outlasts the request and the process.
 */
const financialActorCaptureEnabledV24 = (db: Db) =>
  value(db, "SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND name = ?", TRIGGER) !== undefined

/**
 * Undefined means that the entry holds no key, which the caller then has to justify. An entry or
 * grant that doesn't fit throws instead.
 */
function financialActorCredentialV24({ db, scope }: ManagedStaffContext, state: RecipientState, session: Session) {
  const { entry } = findVerifier(db, 'staff_id', session.staffId ?? '') ?? {}
  if (!entry || entry.staffId !== session.staffId) throw new Error('Offline staff financial actor authority mismatch')
  if (entry.authorityDigest !== state.digest) throw new Error('Offline staff financial actor revision mismatch')
  if (!entry.eventAuthority) return undefined
  const { grant, key } = entry.eventAuthority
  const { businessId, branchId, deviceId, dataEpoch } = scope
  const place = [businessId, branchId, deviceId, dataEpoch]
  // The grant is compared as JSON, so order and types count as well as values. Position 7 is
  // copied from the grant because the device has no value of its own for it; the other nine come
  // from scope, session and state.
  const due = [
    ...place,
    session.staffId,
    session.role,
    state.revision,
    grant?.[7],
    state.lastIssuedAt,
    state.lastExpiresAt,
  ]
  if (JSON.stringify(grant) !== JSON.stringify(due) || Buffer.from(String(key), 'base64').length !== 32)
    throw new Error('Offline staff financial actor grant mismatch')
  return { grant, key }
}

/** Proofs that have once begun end only when the cloud says so in a package. */
function admitWithoutMaterial(context: ManagedStaffContext, state: RecipientState, { role }: Session): void {
  // Whatever keeps a renewal from arriving can be mended only by an owner, who must therefore still get in.
  const rule = role === 'owner' ? 'lease may be over' : 'lease in force'
  if (installedHeader(context, state, rule).financialActorProofs === true)
    throw new Error('Financial actor authority requires protected credentials')
  // Without the trigger there is nothing to end, and the session goes on without proofs.
  if (!financialActorCaptureEnabledV24(context.db)) return
  // Only an explicit false ends the proofs; a package that says nothing is refused. Here the lease
  // must be in force even for an owner.
  if (installedHeader(context, state, 'lease in force').financialActorProofs !== false)
    throw new Error('Financial actor authority requires an explicit signed transition')
  context.db.exec(`DROP TRIGGER ${TRIGGER}`)
  armActorProofs(context.db, undefined)
}

/** At every check of a session that the guard has found in order under this state. */
export function prepareFinancialActorEventsV24(
  context: ManagedStaffContext,
  state: RecipientState,
  session: Session,
): void {
  const material = financialActorCredentialV24(context, state, session)
  if (material) {
    signerIn(context.db).material = { ...material, sessionGrant: session.staffGrant }
    ensureTrigger(context.db, TRIGGER, captureTrigger)
    // The armed function carries no key. It looks up the signer when it runs, so it signs with
    // what the request then running was given, not with what an earlier one left.
    armActorProofs(context.db, (row, sealedState) => prove(context, outboxEnvelope(JSON.parse(row)), sealedState))
  } else admitWithoutMaterial(context, state, session)
}

/** A request may have waited since its session was checked. */
function financialActorAuthorityCurrentV24(context: ManagedStaffContext, session: Session, sealed: Uint8Array | null) {
  const state = sealed && openState(context.db, sealed)
  // The session carries the digest of the package it was checked under. If another package is
  // installed while the request waits, the digests differ and nothing more is signed.
  if (!state || state.blocked || state.digest !== session.staffGrant) return false
  return isSameIdentity(state.scope, context.scope) && !isClockSetBack(context.db, state, nowMs())
}

function coversEvent(
  { grant, sessionGrant }: Required<Signer>['material'],
  session: Session,
  event: SyncEventEnvelope,
) {
  // These stand in the order of positions 0 to 5 of the grant, and reordering them would refuse
  // every event. Position 9 is the end of the lease, and at that very millisecond it is already
  // over.
  const told = [event.business_id, event.branch_id, event.device_id, event.data_epoch, event.actor_id, session.role]
  const isOwn = sessionGrant === session.staffGrant && event.actor_id === session.staffId
  return isOwn && told.every((given, at) => given === grant[at]) && Number(grant[9]) > nowMs()
}

/** An approval serves one event. */
function takeApproval(signer: Signer, session: Session, event: SyncEventEnvelope, purpose: string): string {
  const { approval } = signer
  // An age of exactly 120 000 ms still passes and 120 001 doesn't. A negative age means that the
  // clock went back after the approval, and is refused too.
  const age = nowMs() - (approval?.approvedAt ?? 0)
  const isOwn =
    approval?.purpose === purpose && approval.staffId === session.staffId && approval.userId === session.userId
  const fits = isOwn && approval.entityId === event.entity_id && approval.reason === event.payload.reason
  if (!fits || age < 0 || age > APPROVAL_LIFE)
    throw new Error('Financial reversal requires fresh action-specific Owner approval')
  // Cleared before the text is returned, so a second reversal in the same request needs an
  // approval of its own.
  signer.approval = undefined
  const { staffId: actor_id, entityId: entity_id, reason, approvedAt: approved_at_ms } = approval
  return JSON.stringify({ purpose, actor_id, entity_id, reason, approved_at_ms })
}

function prove(context: ManagedStaffContext, event: SyncEventEnvelope, sealedState: Uint8Array | null): string {
  const session = requestContext()?.session
  if (!session) throw new Error(NO_REQUEST_AUTHORITY)
  const signer = signerIn(context.db)
  const { material } = signer
  const isCurrent = financialActorAuthorityCurrentV24(context, session, sealedState)
  if (!isCurrent || !material || !coversEvent(material, session, event))
    throw new Error('Financial event actor authority mismatch')
  const rule = rules.get(event.event_type) ?? reversal
  if (!rule.roles.includes(session.role)) throw new Error(rule.refusal)
  const body = JSON.stringify(event)
  // Taken only after authority and role have passed, so a refusal up to here doesn't use the
  // approval up.
  const approval = rule.approval && takeApproval(signer, session, event, rule.approval)
  // A backslash and an "n", not a line feed: the cloud joins them so.
  const signed = approval ? `${body}\\n${approval}` : body
  // The MAC covers the same strings that travel in the proof. Serialising the event a second time
  // for either of them could make the two differ.
  const mac = createHmac('sha256', Buffer.from(material.key, 'base64')).update(signed).digest('base64url')
  const proof = { schema: 1, purpose: 'financial-event', grant: material.grant, body, approval_body: approval, mac }
  return JSON.stringify(proof)
}

function noteApproval(
  db: Db,
  session: Session,
  approved: Pick<OwnerReversalApproval, 'purpose' | 'entityId' | 'reason'>,
) {
  const checked = requestContext()?.session
  const { staffId, userId } = session
  // The session passed in must be the one that the request was checked with. Outside a request
  // there is none to compare, so the approval is refused.
  const isSame = (['role', 'staffId', 'userId', 'staffGrant'] as const).every((key) => checked?.[key] === session[key])
  if (session.role !== 'owner' || !staffId || !isSame || !approved.reason)
    throw new Error('Owner action requires an authenticated Owner and specific target')
  // There is one slot: a second approval noted before the first is used replaces it.
  signerIn(db).approval = { ...approved, staffId, userId, approvedAt: nowMs() }
}

/** Call before the void is written, in its transaction. With local staff it does nothing. */
export function noteOwnerSaleVoidApprovalV24(db: Db, session: Session, saleId: number, reason: string): void {
  if (!session.staffId) return
  // The event names the sale by its global id, so the approval must hold that id and not the local
  // number.
  const entityId = mapId(db, 'sale', saleId)
  if (!entityId) throw new Error('Connected sale identity is missing for Owner void')
  noteApproval(db, session, { purpose: 'sale-void', entityId, reason })
}

/** The same for an expense. */
export function noteOwnerExpenseReversalV24(db: Db, session: Session, expenseId: number, reason: string): void {
  // While no trigger stands, nothing would use the approval, so an expense without a global id can
  // still be reversed.
  if (!session.staffId || !financialActorCaptureEnabledV24(db)) return
  const entityId = mapId(db, 'expense', expenseId)
  if (!entityId) throw new Error('Connected expense identity is missing for reversal')
  noteApproval(db, session, { purpose: 'expense-reversal', entityId, reason })
}

/**
 * Undefined for an event that was queued without a proof.
 */
export function financialActorProofV24(db: Db, eventId: string): FinancialActorProof | undefined {
  const stored = value<string>(db, 'SELECT proof_json FROM financial_actor_proofs_v24 WHERE event_id = ?', eventId)
  return stored === undefined ? undefined : JSON.parse(stored)
}
