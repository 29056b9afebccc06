import { isSameIdentity } from '../../db/identity.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import { isRecord } from '../../gateway/input.ts'
import { fingerprintOfKey, type SealedEnvelope, type SignedAuthority, signedBytes } from './envelope.ts'
import { assertMembers, isCount, isSoundSpan, type ProvisioningHeader, type StaffMember } from './packages.ts'
import {
  CLOCK_TOLERANCE,
  isClockSetBack,
  type ManagedStaffContext,
  noteClock,
  nowMs,
  type RecipientState,
  readState,
  saveState,
} from './state.ts'
import { oncePer } from './storage.ts'

/** A package that the cloud has signed for this very device. */
export interface StaffPackage {
  readonly envelope: SealedEnvelope
  readonly header: ProvisioningHeader
  /** Names it in the state, the marker, every verifier and every session. */
  readonly digest: string
}

/** The lease bounds the installing of a package, and some rights. Its members may still sign in after the end. */
export type LeaseRule = 'lease in force' | 'lease may be over'

function isSignedForm(signed: unknown): signed is SignedAuthority {
  if (!isRecord(signed) || typeof signed.payload !== 'string' || typeof signed.signature !== 'string') return false
  return signed.payload.length <= 2_000_000 && /^[\w-]+$/.test(signed.payload) && /^[\w-]{86}$/.test(signed.signature)
}

export function isForDevice(state: RecipientState, header: Partial<ProvisioningHeader>): boolean {
  if (header.schema !== 1 || !header.scope || !isSameIdentity(header.scope, state.scope)) return false
  return header.recipientFingerprint === fingerprintOfKey(state.publicKey)
}

/** All that doesn't change with time. */
export function readPackage(state: RecipientState, signed: unknown): StaffPackage {
  const bytes = isSignedForm(signed) && signedBytes(state.trustedSigningKey, signed)
  if (!bytes) throw new Error('Offline staff signature is invalid')
  const envelope: SealedEnvelope = JSON.parse(bytes.toString())
  const header: ProvisioningHeader = JSON.parse(envelope.context)
  if (header.purpose !== undefined && header.purpose !== 'staff-offline')
    throw new Error('Offline staff provisioning purpose is invalid')
  if (!isForDevice(state, header)) throw new Error('Offline staff scope mismatch')
  assertMembers(header.members)
  return { envelope, header, digest: sha256(bytes) }
}

/** The package in the state, whether it still counts or not. */
export const storedPackage = oncePer((state: RecipientState) => readPackage(state, state.signed))

export function assertCurrent(
  { db }: ManagedStaffContext,
  state: RecipientState,
  header: ProvisioningHeader,
  rule: LeaseRule,
): void {
  const time = nowMs()
  if (isClockSetBack(db, state, time)) throw new Error('Offline staff clock rollback')
  const isOver = rule === 'lease in force' && header.expiresAt <= time
  if (!isSoundSpan(header) || isOver || header.issuedAt > time + CLOCK_TOLERANCE)
    throw new Error('Offline staff authority expired or invalid')
  if (!isCount(header.revision, Math.max(1, state.revision))) throw new Error('Offline staff revision rollback')
}

/** The header of the installed package, if that counts at this moment. */
export function installedHeader(
  context: ManagedStaffContext,
  state: RecipientState,
  rule: LeaseRule,
): ProvisioningHeader {
  if (state.blocked) throw new Error('Offline staff authority requires connected refresh')
  const { header, digest } = storedPackage(state)
  assertCurrent(context, state, header, rule)
  if (digest !== state.digest || header.revision !== state.revision) throw new Error('Offline staff revision mismatch')
  return header
}

export function offlineStaffDirectoryV24(
  context: ManagedStaffContext,
  state = readState(context),
  rule: LeaseRule = 'lease may be over',
): readonly StaffMember[] {
  const { members } = installedHeader(context, state, rule)
  noteClock(context, state, nowMs())
  return members
}

export function worksHere({ scope }: ManagedStaffContext, member: StaffMember): boolean {
  return member.is_active && member.branch_ids.includes(scope.branchId)
}

function covers(context: ManagedStaffContext, state: RecipientState, generation: unknown): boolean {
  if (!isCount(generation, 1)) return false
  try {
    return isCount(installedHeader(context, state, 'lease in force').credentialRevision, generation)
  } catch {
    return false
  }
}

/** Blocks the installed package until another comes, unless it holds that generation of the passwords already. */
export function invalidateOfflineStaffAuthorityV24(context: ManagedStaffContext, generation?: unknown): void {
  const state = readState(context)
  if (!state.blocked && !covers(context, state, generation)) saveState(context, { blocked: true })
}
