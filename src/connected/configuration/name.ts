/**
 * The business's name travels by itself, and any desktop may change it: the cloud takes a name only from one that saw
 * the last. A local name that can't be explained is never written over; the owner chooses.
 */
import { type SharedName, setSharedName, sharedName } from '../../business/settings/sharedName.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { hasControlCharacter } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { logFault } from '../../platform/log.ts'
import { messageOf } from '../../shared/messageOf.ts'
import { type Link, PassEnded, send } from '../../sync/transport.ts'

interface CloudName {
  readonly name: string
  readonly revision: number
}

const PATH = '/business-display-name'

/**
 * Null both without the settings row and without a name in it. Receiving then stores nothing, and
 * a review can't be resolved.
 */
const localName = (db: Db) => value<string>(db, 'SELECT shop_name FROM business_settings WHERE id = 1') ?? null

/**
 * An equal name leaves the row alone, so `updated_at` moves only with a real change.
 */
function rename(db: Db, name: string): void {
  if (localName(db) !== name) update(db, 'business_settings', 1, { shop_name: name, updated_at: sqlTime() })
}

/**
 * Zero passes; -1, 1.5 and the text '3' don't.
 */
const isRevision = (given: unknown): given is number => Number.isSafeInteger(given) && Number(given) >= 0

/**
 * Throws before anything of the answer is stored. The name is returned untrimmed, because later
 * steps compare it exactly with the pending and the local one.
 */
function cloudNameIn(db: Db, { business_id, name, revision }: Untrusted): CloudName {
  const isName = typeof name === 'string' && name.trim() !== '' && name.length <= 120 && !hasControlCharacter(name)
  if (business_id !== identity(db).businessId || !isName || !isRevision(revision))
    throw new Error('INVALID_BUSINESS_NAME_RESPONSE')
  return { name, revision }
}

type Review = Pick<SharedName, 'review_reason' | 'last_error'>

const noReview: Review = { review_reason: null, last_error: null }
/**
 * These two are set and cleared together: a pending name means nothing without the cloud revision
 * it was meant to replace.
 */
const nothingPending = { pending_name: null, expected_revision: null }

function reviewOf(known: SharedName, local: string, cloud: CloudName): Review {
  // The reason found first is kept for as long as the review is open; only the message may change.
  const ask = (reason: Review['review_reason'], last_error: string) => ({
    review_reason: known.review_reason ?? reason,
    last_error,
  })
  // With a name pending for revision 4, a cloud still at 4 needs no review and the name can be
  // sent. At 5 somebody else was faster. An open review stays open here even if the revisions
  // match.
  if (known.pending_name)
    return known.review_reason || cloud.revision !== known.expected_revision
      ? ask('concurrent_change', 'Another device changed the business name. Owner review required.')
      : noReview
  // Equal names settle an open review without the owner.
  if (local === cloud.name) return noReview
  if (known.review_reason) return ask(known.review_reason, 'Business names differ. Owner review required.')
  if (known.cloud_name === null)
    return ask('first_connection', 'Local business name differs from Cloud. Owner review required.')
  // The last known cloud name tells who changed. If that was 'A' and the cloud now says 'B', a
  // local 'A' simply follows to 'B', while a local 'C' was changed here and needs the owner.
  return local === known.cloud_name
    ? noReview
    : ask('untracked_local_change', 'Local name was changed outside synchronization. Owner review required.')
}

/** `isOwn`: the cloud tells of the name that this desktop sent. */
function receiveBusinessNameV24(db: Db, cloud: CloudName, isOwn = false): void {
  tx(db, () => {
    const known = sharedName(db)
    const local = localName(db)
    // Known 7 and answered 6 is refused; the same revision again is fine.
    if (cloud.revision < (known.cloud_revision ?? 0)) throw new Error('Cloud returned an older business-name revision')
    if (local === null) return
    // The name may have been changed here while the request was on its way. Taking the receipt
    // regardless would clear the newer pending name.
    if (isOwn && (known.pending_name !== cloud.name || local !== cloud.name))
      throw new Error('BUSINESS_NAME_ACK_MISMATCH')
    const outcome = isOwn ? { ...noReview, ...nothingPending } : reviewOf(known, local, cloud)
    // `known` is the state before this answer. A name that waits to be sent, or is under review,
    // must not be overwritten.
    if (!known.pending_name && !outcome.review_reason) rename(db, cloud.name)
    // The cloud's name and revision are recorded even under review, since the owner's choice is
    // checked against them.
    setSharedName(db, { cloud_name: cloud.name, cloud_revision: cloud.revision, ...outcome })
  })
}

async function exchangeNames(link: Link): Promise<void> {
  const { db } = link
  const fetched = await send(link, PATH)
  if (!fetched.ok) throw new Error(`Business display name GET: HTTP ${fetched.status}`)
  const cloud = cloudNameIn(db, fetched.body)
  // A pending name that the cloud already has counts as sent from here. Suppose 'B' was sent over
  // revision 4 and the receipt got lost: the cloud now answers 'B' at 5, which would otherwise
  // pass for a concurrent change.
  receiveBusinessNameV24(db, cloud, sharedName(db).pending_name === cloud.name)
  // Read again, because receiving may have cleared the pending name or opened a review.
  const { pending_name: name, expected_revision, review_reason } = sharedName(db)
  if (!name || review_reason) return
  // `reviewOf` catches this earlier, except when receiving stopped for want of a local name.
  if (cloud.revision !== expected_revision) throw new Error('Business-name revision conflict. Owner review required.')
  const saved = await send(link, PATH, { method: 'PUT', body: { name, expected_revision } })
  // Changed between the GET and the PUT. The pending name stays, and the next exchange compares it
  // with the newer revision.
  if (saved.status === 409) throw new Error('Business-name revision conflict; retrieving latest Cloud name.')
  if (!saved.ok) throw new Error(`Business display name PUT: HTTP ${saved.status}`)
  receiveBusinessNameV24(db, cloudNameIn(db, saved.body), true)
}

/** A failure is kept for the owner's panel, and the pass goes on. */
export async function syncBusinessNameV24(link: Link): Promise<void> {
  try {
    await exchangeNames(link)
  } catch (error) {
    // The end of the whole pass is not a failure of the name, so it goes up to the caller.
    if (error instanceof PassEnded) throw error
    logFault('business name', error)
    setSharedName(link.db, { last_error: messageOf(error).slice(0, 250) })
  }
}

export interface BusinessNameChoice {
  readonly choice: 'cloud' | 'local'
  /** What the owner was shown of the cloud's. */
  readonly cloudName: string
  /**
   * Compared along with the name, since a name can come back under a later revision.
   */
  readonly cloudRevision: number
}

export function resolveBusinessNameV24({ db, session }: Request, input: Untrusted<BusinessNameChoice>): void {
  const { choice, cloudName, cloudRevision } = input
  if ((choice !== 'cloud' && choice !== 'local') || typeof cloudName !== 'string' || !isRevision(cloudRevision))
    throw new Error('INVALID_BUSINESS_NAME_REVIEW')
  tx(db, () => {
    const known = sharedName(db)
    const local = localName(db)
    if (!known.review_reason || !known.cloud_name || known.cloud_revision === null || local === null)
      throw new Error('BUSINESS_NAME_REVIEW_NOT_REQUIRED')
    // A pass may have stored a newer cloud name while the owner was deciding; the choice holds
    // only for what was shown.
    if (cloudName !== known.cloud_name || cloudRevision !== known.cloud_revision)
      throw new Error('BUSINESS_NAME_REVIEW_STALE')
    if (choice === 'cloud') rename(db, cloudName)
    else if ((known.pending_name ?? local) !== local) throw new Error('BUSINESS_NAME_LOCAL_STATE_MISMATCH')
    // Keeping 'C' against a cloud at revision 5 makes 'C' pending over 5, and the next exchange
    // sends it. Nothing goes out from here.
    const pending = choice === 'cloud' ? nothingPending : { pending_name: local, expected_revision: cloudRevision }
    // The review has to be cleared as well, because `exchangeNames` sends nothing while a reason
    // stands.
    setSharedName(db, { ...noReview, ...pending })
    const details = { choice }
    audit(db, {
      user: session.userId,
      action: 'BUSINESS_DISPLAY_NAME_REVIEW',
      type: 'business_settings',
      id: 1,
      details,
    })
  })
}

/**
 * `lastError` can be set without a review, for instance after a failed request.
 */
export function businessNameSyncStatusV24(db: Db) {
  const known = sharedName(db)
  return {
    pending: known.pending_name !== null,
    cloudRevision: known.cloud_revision,
    cloudName: known.cloud_name,
    localName: localName(db),
    lastError: known.last_error,
    reviewRequired: known.review_reason !== null,
    reviewReason: known.review_reason,
  }
}
