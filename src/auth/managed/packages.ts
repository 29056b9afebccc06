import type { InstallationIdentity } from '../../db/identity.ts'
import { isAmong, isRecord } from '../../gateway/input.ts'
import { type UserRole, userRoles } from '../../shared/roles.ts'
import type { StoredPassword } from '../passwords.ts'
import { fingerprintOfKey, publicKeyOf, type SealedEnvelope, seal } from './envelope.ts'

/* The form in which staff travel: named in the header, with their password hashes in the sealed part. */

export interface StaffMember {
  readonly staff_id: string
  readonly username: string
  readonly full_name: string
  readonly role: UserRole
  readonly is_active: boolean
  readonly branch_ids: readonly string[]
}

/** With this a member's financial events are signed. */
export interface EventAuthority {
  /** Business, branch, device, data epoch, staff id, role, revision, a value of the cloud's, and the lease's two ends. */
  readonly grant: readonly unknown[]
  /** 32 bytes as base64. */
  readonly key: string
}

export interface StaffCredential extends StaffMember, StoredPassword {
  readonly eventAuthority?: EventAuthority
}

export interface Lease {
  /** Of the staff directory. */
  readonly revision: number
  readonly issuedAt: number
  readonly expiresAt: number
  /** None for a package that a device installs. */
  readonly purpose?: string
  readonly credentialRevision?: number
  /** Whether proofs are required or switched off; without it nothing is said. */
  readonly financialActorProofs?: boolean
}

export interface ProvisioningHeader extends Lease {
  readonly schema: 1
  readonly scope: InstallationIdentity
  readonly recipientFingerprint: string
  readonly members: readonly StaffMember[]
}

const MAX_LEASE = 72 * 60 * 60 * 1000

const matches = (pattern: RegExp) => (text: unknown) => typeof text === 'string' && pattern.test(text)
const isId = matches(/^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i)
const isHash = matches(/^[0-9a-f]{128}$/i)
export const isSalt = matches(/^[0-9a-f]{32}$/i)
export const isStaffUsername = matches(/^[\p{L}\p{N}][\p{L}\p{N}._@+-]{0,39}$/u)

/** A whole number that is at least so much. */
export const isCount = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least

const areDistinct = (values: readonly unknown[]) => new Set(values).size === values.length

const isListOf = (list: unknown, most: number, isItem: (item: unknown) => boolean): list is unknown[] =>
  Array.isArray(list) && list.length >= 1 && list.length <= most && list.every(isItem)

/** The four values alone, in the order in which they are written. */
export function scopeOf({ businessId, branchId, deviceId, dataEpoch }: InstallationIdentity): InstallationIdentity {
  if (![businessId, branchId, deviceId].every(isId) || !isCount(dataEpoch, 1))
    throw new Error('Offline staff scope is invalid')
  return { businessId, branchId, deviceId, dataEpoch }
}

function isMember(member: unknown): boolean {
  if (!isRecord(member)) return false
  const { staff_id, username, full_name: name, role, is_active, branch_ids: branches } = member
  const isNamed = typeof name === 'string' && name.trim() !== '' && name.length <= 120
  const isPlaced = isListOf(branches, 100, isId) && areDistinct(branches)
  const hasStanding = isAmong(userRoles, role) && typeof is_active === 'boolean'
  return isId(staff_id) && isStaffUsername(username) && isNamed && isPlaced && hasStanding
}

export function assertMembers(list: unknown): asserts list is readonly StaffMember[] {
  const members = isListOf(list, 500, isMember) ? (list as StaffMember[]) : undefined
  const keys = [({ staff_id }: StaffMember) => staff_id, ({ username }: StaffMember) => username.toLowerCase()]
  if (!members || !keys.every((key) => areDistinct(members.map(key))))
    throw new Error('Offline staff members are invalid')
}

export function assertHashes(credentials: readonly StaffCredential[]): void {
  if (!credentials.every(({ salt, hash }) => isSalt(salt) && isHash(hash)))
    throw new Error('Offline staff credential is invalid')
}

/** Without whatever else the record holds. */
export function memberOf({ staff_id, username, full_name, role, is_active, branch_ids }: StaffMember): StaffMember {
  return { staff_id, username, full_name, role, is_active, branch_ids }
}

/** The order of the branches means nothing. */
export function isSameMember(one: StaffMember, other: StaffMember): boolean {
  const text = (member: StaffMember) =>
    JSON.stringify({ ...memberOf(member), branch_ids: member.branch_ids.toSorted() })
  return text(one) === text(other)
}

export function isSoundSpan({ issuedAt, expiresAt }: Lease): boolean {
  return [issuedAt, expiresAt].every(Number.isSafeInteger) && expiresAt > issuedAt && expiresAt - issuedAt <= MAX_LEASE
}

export function sealOfflineStaffProvisioningV24(
  forScope: InstallationIdentity,
  recipientKey: string,
  credentials: readonly StaffCredential[],
  lease: Lease,
): SealedEnvelope {
  const scope = scopeOf(forScope)
  assertMembers(credentials)
  if (!isCount(lease.revision, 1) || !isSoundSpan(lease)) throw new Error('Offline staff lease is invalid')
  assertHashes(credentials)
  const recipient = publicKeyOf(recipientKey, 'x25519', 'Offline staff recipient key is invalid')
  const header: ProvisioningHeader = {
    schema: 1,
    scope,
    financialActorProofs: lease.financialActorProofs,
    purpose: lease.purpose,
    credentialRevision: lease.credentialRevision,
    revision: lease.revision,
    issuedAt: lease.issuedAt,
    expiresAt: lease.expiresAt,
    recipientFingerprint: fingerprintOfKey(recipientKey),
    members: credentials.map(memberOf),
  }
  const secrets = credentials.map(({ salt, hash, eventAuthority, ...member }) => ({
    ...memberOf(member),
    salt,
    hash,
    eventAuthority,
  }))
  return seal(recipient, JSON.stringify(header), secrets)
}
