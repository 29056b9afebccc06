import { randomUUID } from 'node:crypto'
import { storedPackage } from '../../auth/managed/authority.ts'
import { closeDuplicate } from '../../auth/managed/localUsers.ts'
import { existingManagedStaffContextV24 } from '../../auth/managed/marker.ts'
import { isCount, isSameMember, type StaffMember } from '../../auth/managed/packages.ts'
import { readState } from '../../auth/managed/state.ts'
import { REMOTE_STAFF_USERNAME } from '../../auth/users.ts'
import { sqlTime } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24, mapId } from '../../db/globalIds.ts'
import { all, type Db, tx } from '../../db/sql.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import { asText, isRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import type { UserRole } from '../../shared/roles.ts'
import { epochRow } from './tables.ts'

/* What this desktop has told the cloud of its staff. A body stays pending, and is sent as it is, until it is confirmed. */

export interface DirectoryMember extends StaffMember {
  /** The user's id on this desktop. */
  readonly legacy_local_id: string
}

export interface StaffDirectoryPublication {
  readonly source_device_id: string
  readonly expected_revision: number
  readonly members: readonly DirectoryMember[]
}

/** What a publication would change in a directory that has moved on at the cloud. */
export interface StaffDirectoryReview {
  readonly reviewId: string
  readonly revision: number
  readonly changes: readonly { readonly current: StaffMember | null; readonly proposed: DirectoryMember }[]
  /** How many of the cloud's members the publication doesn't name. They stay as they are. */
  readonly unchangedRemote: number
}

interface PublicationRow {
  readonly revision: number
  readonly pending_json: string | null
  readonly confirmed_at: string | null
  readonly review_json: string | null
}

interface Employee {
  readonly id: number
  readonly username: string
  readonly full_name: string
  readonly role: UserRole
  readonly is_active: number
  readonly password_hash: string
  readonly password_salt: string
}

export const MOST_REVIEWED = 10_000

const publication = epochRow<PublicationRow>('v24_staff_directory_publication')
const publishedFingerprint = epochRow<{ digest: string }>('v24_staff_sync_fingerprint')

type StoredReview = StaffDirectoryReview & {
  readonly publication: StaffDirectoryPublication
  /** The cloud's, also those whom the publication doesn't name. Reviews of earlier versions lack them. */
  readonly members?: readonly StaffMember[]
}

const reviewIn = (row: PublicationRow | undefined): StoredReview | null => JSON.parse(row?.review_json ?? 'null')

/** Disabled ones too, but not the account that stands for strangers of other devices, nor a closed duplicate. */
export function employees(db: Db): Employee[] {
  return all<Employee>(
    db,
    `SELECT id, username, full_name, role, is_active, password_hash, password_salt FROM users
     WHERE instr(username, ?) <> 1 ORDER BY id`,
    REMOTE_STAFF_USERNAME,
  )
}

type Branches = ReadonlyMap<string, readonly string[]>

/**
 * Where the cloud lets each of them work, as it has last told: in the installed package, or in a later review. Nobody
 * chooses that here, and naming this branch alone would shut the others.
 */
function branchesAtCloud(db: Db): Branches {
  const managed = existingManagedStaffContextV24(db)
  const state = managed && readState(managed)
  const { revision, members } = state?.signed ? storedPackage(state).header : { revision: 0, members: [] }
  const review = reviewIn(publication.read(db))
  const reviewed = (review && review.revision >= revision && review.members) || []
  return new Map([...members, ...reviewed].map(({ staff_id, branch_ids }) => [staff_id, branch_ids]))
}

export function asMember(
  db: Db,
  { id, username, full_name, role, is_active }: Employee,
  branches: Branches = branchesAtCloud(db),
): DirectoryMember {
  const staffId = ensureEntityGlobalIdV24(db, 'staff', id)
  return {
    staff_id: staffId,
    legacy_local_id: String(id),
    username,
    full_name,
    role,
    is_active: is_active === 1,
    branch_ids: branches.get(staffId) ?? [identity(db).branchId],
  }
}

function localMembers(db: Db): DirectoryMember[] {
  const branches = branchesAtCloud(db)
  return employees(db).map((employee) => asMember(db, employee, branches))
}

export function prepareStaffDirectoryV24(db: Db): StaffDirectoryPublication {
  return tx(db, () => {
    const { pending_json: pending, revision = 0 } = publication.read(db) ?? {}
    const members = localMembers(db)
    const sent: StaffDirectoryPublication | undefined = pending ? JSON.parse(pending) : undefined
    const branches = new Map(members.map(({ staff_id, branch_ids }) => [staff_id, String(branch_ids)]))
    // One that names a duplicate closed since could never be sent again, and would hold up everybody's changes. One that
    // names other branches than the cloud does by now would take people out of theirs.
    if (sent?.members.every(({ staff_id, branch_ids }) => branches.get(staff_id) === String(branch_ids))) return sent
    if (members.length < 1 || members.length > 500)
      throw new Error('Staff publication requires between 1 and 500 existing employees')
    const body = { source_device_id: identity(db).deviceId, expected_revision: revision, members }
    publication.write(db, { pending_json: JSON.stringify(body), last_error: null })
    return body
  })
}

/** Whether the staff has changed here since the body was made. */
export function isOutdated(db: Db, { members }: StaffDirectoryPublication): boolean {
  return JSON.stringify(members) !== JSON.stringify(localMembers(db))
}

/** Answers the confirmed revision. A late receipt lowers nothing, and leaves a newer body pending. */
export function confirmStaffDirectoryV24(db: Db, { revision }: Untrusted, sent: StaffDirectoryPublication): number {
  if (!isCount(revision, 0)) throw new Error('Invalid staff directory confirmation')
  const row = publication.read(db)
  const pending_json = row?.pending_json === JSON.stringify(sent) ? null : row?.pending_json
  if (row && row.revision <= revision)
    publication.write(db, { revision, pending_json, last_error: null, confirmed_at: sqlTime() })
  return revision
}

export function failStaffDirectoryV24(db: Db, message: string): void {
  publication.write(db, { last_error: (message || 'Staff publication failed').slice(0, 300) })
}

const isMemberRecord = (member: unknown): member is StaffMember => isRecord(member) && Array.isArray(member.branch_ids)

/**
 * In place of a body that gives names of others: it would be refused at every attempt. A disabled account of which the
 * cloud has never heard is closed, for it must not hold up the others. Any other needs the owner.
 */
function withoutDuplicates(
  db: Db,
  isDuplicate: (member: StaffMember) => boolean,
  isAtCloud: (staffId: string) => boolean,
): StaffDirectoryPublication {
  publication.write(db, { pending_json: null })
  const duplicates = localMembers(db).filter(isDuplicate)
  if (duplicates.some(({ is_active, staff_id }) => is_active || isAtCloud(staff_id)))
    throw new Error(
      'Staff identity conflict: existing username belongs to another employee. Resolve the canonical identity before publication.',
    )
  for (const { legacy_local_id } of duplicates) closeDuplicate(db, Number(legacy_local_id))
  return prepareStaffDirectoryV24(db)
}

export function reviewStaffDirectoryV24(
  db: Db,
  { business_id, data_epoch, revision, members }: Untrusted,
  sent: StaffDirectoryPublication,
): StaffDirectoryReview {
  const { businessId, dataEpoch } = identity(db)
  const isList = Array.isArray(members) && members.length <= MOST_REVIEWED && members.every(isMemberRecord)
  if (business_id !== businessId || data_epoch !== dataEpoch || !isCount(revision, 0) || !isList)
    throw new Error('Staff review scope is invalid')
  if (publication.read(db)?.pending_json !== JSON.stringify(sent)) throw new Error('Staff review request changed')
  const byName = Map.groupBy(members, ({ username }) => asText(username).toLowerCase())
  const byId = new Map(members.map((member) => [member.staff_id, member]))
  const isDuplicate = ({ username, staff_id: id }: StaffMember) =>
    !!byName.get(username.toLowerCase())?.some(({ staff_id }) => staff_id !== id)
  const accepted = sent.members.some(isDuplicate)
    ? withoutDuplicates(db, isDuplicate, (staffId) => byId.has(staffId))
    : sent
  const proposals = accepted.members.map((member) => {
    const current = byId.get(member.staff_id) ?? null
    byId.delete(member.staff_id)
    return { current, proposed: { ...member, branch_ids: current?.branch_ids ?? member.branch_ids } }
  })
  const changes = proposals.filter(({ current, proposed }) => !current || !isSameMember(current, proposed))
  const review = { reviewId: randomUUID(), revision, changes, unchangedRemote: byId.size }
  const reviewed = { ...accepted, members: proposals.map(({ proposed }) => proposed) }
  publication.write(db, {
    pending_json: JSON.stringify(reviewed),
    review_json: JSON.stringify({ ...review, publication: reviewed, members }),
  })
  return review
}

/**
 * The very body that the owner has seen, now against the revision that it was compared with. The review stays: it may know
 * the branches better than the package.
 */
export function approveStaffDirectoryReviewV24(db: Db, reviewId: string): StaffDirectoryPublication {
  const row = publication.read(db)
  const review = reviewIn(row)
  if (review?.reviewId !== reviewId || JSON.stringify(review.publication) !== row?.pending_json)
    throw new Error('Staff review expired or changed; review again')
  const body = { ...review.publication, expected_revision: review.revision }
  publication.write(db, { pending_json: JSON.stringify(body) })
  return body
}

/** It changes with every edit of the staff, their passwords included, and never leaves the desktop. */
export function captureStaffDirectoryFingerprintV24(db: Db): string {
  const staff = employees(db).map((employee) => [employee, mapId(db, 'staff', employee.id)])
  return sha256(JSON.stringify([identity(db), staff]))
}

/** What was edited during a publication is published by the next. */
export function confirmStaffDirectoryFingerprintV24(db: Db, digest: string): void {
  if (digest === captureStaffDirectoryFingerprintV24(db))
    publishedFingerprint.write(db, { digest, updated_at: sqlTime() })
}

/** Whether the cloud has confirmed the staff as it stands here. */
export function isDirectoryPublished(db: Db): boolean {
  const row = publication.read(db)
  return (
    !!row?.revision &&
    !!row.confirmed_at &&
    publishedFingerprint.read(db)?.digest === captureStaffDirectoryFingerprintV24(db)
  )
}
