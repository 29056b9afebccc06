/*
 * Publishes the local staff directory to the cloud and, if asked, staff credentials and offline
 * access packages for desktops. A run checks the enrolment, prepares or approves a body, and sends
 * it through an owner's access. A revision conflict ends the run with a review for the owner,
 * whose id a later run passes back as approval. Otherwise the confirmed directory feeds the later
 * steps: credentials, then another desktop, then this one. All steps share one Run, whose call
 * refuses to continue once the database is no longer the one the run began with.
 */
import { existingManagedStaffContextV24 } from '../../auth/managed/marker.ts'
import { type StaffCredential, sealOfflineStaffProvisioningV24 } from '../../auth/managed/packages.ts'
import { nowMs, readState } from '../../auth/managed/state.ts'
import { holdDatabase } from '../../db/hold.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import type { Db } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { messageOf } from '../../shared/messageOf.ts'
import { server } from '../../sync/credential.ts'
import { isShared, sharingLocalV24 } from '../../sync/sharing.ts'
import { syncEnrollment } from '../../sync/state.ts'
import { type CloudAnswer, type CloudCall, openLink, request } from '../../sync/transport.ts'
import { sendConfiguration } from '../configuration/publication.ts'
import { type AccountCredentials, isDelegated, withAccount } from '../enrolment/account.ts'
import { bodyOf, type OwnerAccess } from '../enrolment/branches.ts'
import { prepareSharedStaffAccessV24, refreshSharedStaffAccessV24 } from './access.ts'
import {
  confirmStaffAuthPublicationV24,
  credentialsOf,
  prepareStaffAuthPublicationV24,
  sealForCloud,
} from './credentials.ts'
import {
  approveStaffDirectoryReviewV24,
  captureStaffDirectoryFingerprintV24,
  confirmStaffDirectoryFingerprintV24,
  confirmStaffDirectoryV24,
  failStaffDirectoryV24,
  isOutdated,
  MOST_REVIEWED,
  prepareStaffDirectoryV24,
  reviewStaffDirectoryV24,
  type StaffDirectoryPublication,
  type StaffDirectoryReview,
} from './directory.ts'

export interface StaffPublicationInput extends Partial<AccountCredentials> {
  /** The owner's approval of a review that an earlier run answered. */
  readonly reviewId?: string
  /** Another desktop that shall get the staff for working offline. */
  readonly targetDeviceId?: string
  /** Publishes the passwords' hashes too, and makes this desktop a managed one. */
  readonly enableStaffAuthentication?: boolean
}

interface Counted {
  readonly revision: number
  readonly count: number
}

/**
 * A conflict is an answer and not an error: nothing was published, and the review shows what the
 * owner has to decide on.
 */
type ReviewNeeded = Counted & { readonly ok: false; readonly review: StaffDirectoryReview }

export type StaffPublicationResult =
  ReviewNeeded | (Counted & { readonly ok: true; readonly provisionedDeviceId: string | null })

/** A directory that the cloud has taken. */
type Confirmed = Counted & { readonly ok: true; readonly body: StaffDirectoryPublication }

/** One publication under way. */
interface Run {
  readonly db: Db
  readonly access: OwnerAccess
  /** Calls under /owner/, and refuses to go on in another business than it began in. */
  call(path: string, call?: CloudCall): Promise<CloudAnswer>
}

/**
 * Twenty-four hours in milliseconds, 86,400,000. It is both the life of an offline package and the
 * limit for how far this clock may run ahead of the cloud's.
 */
const DEVICE_LEASE = 24 * 60 * 60 * 1000
const PAGE = 200

const reasonOf = ({ error, status }: CloudAnswer) => error || status

/**
 * Collects the cloud's directory page by page, as one consistent snapshot or not at all. All pages
 * share one minute: if the first takes 15 seconds, the second request gets at most 45.
 */
async function downloadDirectory({ call }: Run): Promise<Untrusted> {
  const deadline = performance.now() + 60_000
  const query = new URLSearchParams({ limit: String(PAGE) })
  const cursors = new Set<string>()
  const members: unknown[] = []
  let first: Untrusted | undefined
  for (;;) {
    const { ok, body: page } = await call(`staff-directory?${query}`, { timeLimit: deadline - performance.now() })
    if (!ok || !Array.isArray(page.members))
      throw new Error('Unable to review current staff directory; retry when connected')
    first ??= page
    // The first page fixes revision, epoch and business. A later page that differs would mix two
    // directories, so the whole download is given up.
    if (['revision', 'data_epoch', 'business_id'].some((key) => page[key] !== first?.[key]))
      throw new Error('Staff directory changed during review; retry')
    const cursor = asText(page.next_cursor)
    // A cursor seen before would loop for ever, and pages with few or no members would never reach
    // the member limit. So the number of cursors is bounded too, by the pages of 200 that
    // MOST_REVIEWED allows.
    const isEndless = cursor !== '' && (cursors.has(cursor) || cursors.size >= MOST_REVIEWED / PAGE)
    if (members.length + page.members.length > MOST_REVIEWED || isEndless)
      throw new Error('Staff directory review exceeds safe download limits')
    members.push(...page.members)
    // An empty cursor marks the last page. Its own fields are kept, and its members are replaced
    // by those of all pages.
    if (!cursor) return { ...page, members }
    cursors.add(cursor)
    query.set('after', cursor)
    for (const key of ['revision', 'data_epoch']) query.set(key, asText(first[key]))
  }
}

/** A managed desktop has a password only of those whom its owner has just added. */
async function sealNewMembers({ db, call }: Run, body: StaffDirectoryPublication, isNew: (staffId: string) => boolean) {
  // With nobody new the list is empty and no key is asked for, which makes sendBody take the plain
  // directory path.
  const members = body.members.filter(({ staff_id }) => isNew(staff_id))
  if (members.length === 0) return []
  const key = await call('staff-auth/key')
  if (!key.ok) throw new Error('New staff credentials could not be authorized')
  // The credentials are sealed for the revision that this body will create: expected revision 4
  // gives 5, and a first publication at 0 gives 1.
  const revision = Math.max(1, body.expected_revision + 1)
  const terms = { purpose: 'staff-credential-initialization', credentialRevision: 0, revision }
  return credentialsOf(db, members).map((credential) => sealForCloud(db, key.body.publicKey, [credential], terms))
}

async function sendBody(
  run: Run,
  body: StaffDirectoryPublication,
  credentials: readonly object[],
): Promise<Confirmed | ReviewNeeded> {
  const timeLimit = 20_000
  // New credentials travel in the same request as the directory that introduces their members, not
  // in a second one that could fail by itself.
  const answer = await (credentials.length > 0
    ? run.call('staff-auth/directory', { body: { directory: body, credentials }, timeLimit })
    : run.call('staff-directory', { body, timeLimit }))
  // Only this conflict leads to a review. Any other answer, including a 409 with a different
  // error, is left to bodyOf below.
  if (answer.status === 409 && answer.error === 'staff_directory_revision_conflict') {
    const review = reviewStaffDirectoryV24(run.db, await downloadDirectory(run), body)
    // What is pending now is the body that was reviewed.
    return { ok: false, revision: review.revision, count: prepareStaffDirectoryV24(run.db).members.length, review }
  }
  const receipt = bodyOf(answer, 'Staff publication failed')
  return { ok: true, revision: confirmStaffDirectoryV24(run.db, receipt, body), count: asNumber(receipt.count), body }
}

/** The first body may be last week's, left by an attempt that failed: then the staff of today follows it. */
async function sendDirectory(run: Run, first: StaffDirectoryPublication): Promise<Confirmed | ReviewNeeded> {
  const { db } = run
  const managed = existingManagedStaffContextV24(db)
  const bound = managed && readState(managed).userIds
  const introduced = new Set<string>()
  // On a desktop that isn't managed nobody is new, so no credentials go along with the directory.
  // On a managed one, new means neither bound in its stored state nor introduced by an earlier
  // send of this run.
  const isNew = (staffId: string) => !!managed && !bound?.[staffId] && !introduced.has(staffId)
  async function send(body: StaffDirectoryPublication) {
    const sent = await sendBody(run, body, await sealNewMembers(run, body, isNew))
    // Remembered so that a second body doesn't initialize the same credentials twice. If the first
    // introduced one member and today's staff has another besides, only the second is sealed with
    // the next body.
    if (sent.ok) for (const { staff_id } of body.members) if (isNew(staff_id)) introduced.add(staff_id)
    return sent
  }
  let sent = await send(first)
  // Today's staff is prepared only after the older body was confirmed. If this second sending
  // meets a conflict, its review becomes the result of the run.
  if (sent.ok && isOutdated(db, first)) sent = await send(prepareStaffDirectoryV24(db))
  // Only now: the package of the first body would write last week's values over today's.
  if (sent.ok && introduced.size > 0) await refreshSharedStaffAccessV24(db)
  return sent
}

/**
 * Publishes the password hashes of the members just confirmed and returns them, so that
 * provisionSelf seals the same credentials that the cloud received.
 */
async function sendCredentials({ db, access, call }: Run, { body, revision }: Confirmed): Promise<StaffCredential[]> {
  const key = await call('staff-auth/key')
  if (!key.ok) throw new Error(`Staff authentication publication is unavailable: ${reasonOf(key)}`)
  // The package at the end of this run would be over here already, and every retry would sign the other desktops out.
  if (nowMs() >= key.time + DEVICE_LEASE) throw new Error('Offline staff authority expired or invalid')
  // Credentials are read from the local database but must match the confirmed body. The last
  // argument is the message for staff edited in the meantime.
  const credentials = credentialsOf(db, body.members, 'Local staff changed; publish the updated directory first')
  const envelope = prepareStaffAuthPublicationV24(db, key.body, credentials, revision)
  const receipt = await call('staff-auth/credentials', { body: envelope })
  // Without a usable credential revision in the receipt there is nothing to confirm, so the
  // publication counts as failed even if the request itself went through.
  if (!receipt.ok || !Number.isSafeInteger(receipt.body.credentialRevision))
    throw new Error(`Staff credential publication failed: ${reasonOf(receipt)}`)
  confirmStaffAuthPublicationV24(db, envelope, receipt.body.credentialRevision)
  const refusal = (answer: CloudAnswer) => `Business configuration publication failed: ${reasonOf(answer)}`
  if (isShared(sharingLocalV24(db), 'settings')) await sendConfiguration(db, access, () => {}, refusal)
  return credentials
}

/** A desktop of this business to which staff can be sealed. */
interface Recipient {
  readonly scope: InstallationIdentity
  readonly publicKey: string
  /**
   * The earlier of this desktop's clock and the time of the cloud's answer. An answer without a
   * time leaves the local clock as the only source.
   */
  readonly issuedAt: number
}

/**
 * Asks for the key of a desktop and gives undefined if the cloud refuses or if that desktop is in
 * another data epoch. The callers turn this into their own messages.
 */
async function recipientOf({ db, call }: Run, deviceId: string): Promise<Recipient | undefined> {
  const { ok, body, time } = await call(`staff-provisioning/${deviceId}/key`)
  const scope = { ...identity(db), deviceId, branchId: asText(body.branchId) }
  if (!ok || asNumber(body.dataEpoch) !== scope.dataEpoch) return undefined
  // A package that a fast clock has dated would let nobody in, once that is corrected, until its time has come.
  return { scope, publicKey: asText(body.publicKey), issuedAt: Math.min(nowMs(), time || Number.POSITIVE_INFINITY) }
}

/** Hands the cloud a package to sign, which it can't open. */
function provision(
  { call }: Run,
  { scope, publicKey, issuedAt }: Recipient,
  credentials: readonly StaffCredential[],
  revision: number,
): Promise<CloudAnswer> {
  // A desktop gets only the staff of its own branch: a member of branches A and B is in the
  // packages for both, and a member of A alone is left out at B.
  const ofBranch = credentials.filter(({ branch_ids }) => branch_ids.includes(scope.branchId))
  const lease = { revision, issuedAt, expiresAt: issuedAt + DEVICE_LEASE }
  const body = sealOfflineStaffProvisioningV24(scope, publicKey, ofBranch, lease)
  return call('staff-provisioning', { body })
}

async function provisionTarget(run: Run, deviceId: string, { body, revision }: Confirmed): Promise<void> {
  // Checked before the id becomes part of a request path.
  if (!/^[0-9a-f-]{36}$/i.test(deviceId)) throw new Error('Invalid target device')
  const target = await recipientOf(run, deviceId)
  if (!target) throw new Error('Target device must prepare its protected staff access first')
  const ifChanged = 'Local staff changed; publish the updated directory before provisioning'
  const answer = await provision(run, target, credentialsOf(run.db, body.members, ifChanged), revision)
  if (!answer.ok) throw new Error(`Staff access authorization failed: ${reasonOf(answer)}`)
}

/** From here on this desktop is managed like any other, and every session on it is over. */
async function provisionSelf(run: Run, credentials: readonly StaffCredential[], revision: number): Promise<void> {
  const { deviceId, branchId } = identity(run.db)
  // Preparing has to come before the key is asked for, as recipientOf needs this desktop to have
  // one at the cloud. A missing recipient fails the branch comparison below as well.
  await prepareSharedStaffAccessV24(run.db)
  const own = await recipientOf(run, deviceId)
  if (own?.scope.branchId !== branchId) throw new Error('Original Desktop staff authority could not be prepared')
  const answer = await provision(run, own, credentials, revision)
  if (!answer.ok) throw new Error('Original Desktop staff authority needs Owner review')
  // An accepted package isn't enough. The run succeeds only when the refresh reports that this
  // desktop can use it.
  const { ready } = await refreshSharedStaffAccessV24(run.db)
  if (!ready) throw new Error('Original Desktop offline staff access is not ready')
}

async function publish(
  run: Run,
  body: StaffDirectoryPublication,
  { targetDeviceId, enableStaffAuthentication }: StaffPublicationInput,
): Promise<StaffPublicationResult> {
  // Taken before anything is sent and confirmed only at the end, so that an edit made during the
  // run isn't marked as published.
  const fingerprint = captureStaffDirectoryFingerprintV24(run.db)
  const directory = await sendDirectory(run, body)
  if (!directory.ok) return directory
  const { revision, count } = directory
  const credentials = enableStaffAuthentication && (await sendCredentials(run, directory))
  // The other desktop is served first, because provisionSelf makes this one managed, and
  // publishing for a target is refused on a managed desktop.
  if (targetDeviceId) await provisionTarget(run, targetDeviceId, directory)
  if (credentials) {
    await provisionSelf(run, credentials, revision)
    confirmStaffDirectoryFingerprintV24(run.db, fingerprint)
  }
  return { ok: true, revision, count, provisionedDeviceId: targetDeviceId || null }
}

/** Carries the staff to the enrolled server. A run that stops half-way is simply repeated as a whole. */
export async function publishStaffDirectoryV24(db: Db, input: StaffPublicationInput): Promise<StaffPublicationResult> {
  const serverUrl = server(db)
  const { device_id, revoked_at } = syncEnrollment(db)
  if (!serverUrl || revoked_at || device_id !== identity(db).deviceId)
    throw new Error('Connect this business before publishing staff')
  const managed = existingManagedStaffContextV24(db)
  if (managed && (input.targetDeviceId || input.enableStaffAuthentication))
    throw new Error(
      'Managed devices cannot forward staff verifiers. Publish access from the original credential source.',
    )
  // Prepared before any contact with the cloud and outside the try block, so an error here is
  // thrown without being recorded as a failed publication.
  const body = input.reviewId ? approveStaffDirectoryReviewV24(db, input.reviewId) : prepareStaffDirectoryV24(db)
  const isHeld = holdDatabase(db)
  function publishAs(access: OwnerAccess): Promise<StaffPublicationResult> {
    async function call(path: string, options?: CloudCall): Promise<CloudAnswer> {
      const answer = await request(access, `/owner/${path}`, options)
      // Checked after the wait, since the workspace may have been switched meanwhile and the
      // answer must not be written into another business.
      if (!isHeld()) throw new Error('Business workspace changed')
      return answer
    }
    if (!isHeld()) throw new Error('Business workspace changed')
    return publish({ db, access, call }, body, input)
  }
  const { email, password } = input
  try {
    // The await matters: without it a rejected promise would leave the try block before the catch
    // could record the failure.
    if (!isDelegated({ email, password })) return await withAccount({ db, serverUrl }, { email, password }, publishAs)
    // When the credentials count as delegated, the desktop's own link takes the place of the
    // owner's account. A managed desktop can't use this way.
    const link = !managed && openLink(db)
    if (!link) throw new Error('The Owner of the primary Desktop is required to prepare staff access')
    return await publishAs(link)
  } catch (error) {
    // The failure is recorded only in the database that the run began with, but the error reaches
    // the caller in either case.
    if (isHeld()) failStaffDirectoryV24(db, messageOf(error))
    throw error
  }
}
