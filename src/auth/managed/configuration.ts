/*
 * Checks a signed settings document against the signing key and scope in the state, stores it
 * there if its revision is later, and reads a person's tax rights from it. The signed text passes
 * through `signedPair` and `readManifest`, which gives a manifest or throws. The raw signed pair
 * is kept beside its revision and digest, so that a later read can start from the signature again.
 * The rights also hang on the staff package, whose lease must be in force when they are asked for.
 */
import { sha256 } from '../../gateway/fingerprint.ts'
import { jsonRecord, recordOf } from '../../gateway/input.ts'
import { offlineStaffDirectoryV24, worksHere } from './authority.ts'
import { type SignedAuthority, signedBytes } from './envelope.ts'
import { isCount } from './packages.ts'
import { type ManagedStaffContext, type RecipientState, readState, saveState } from './state.ts'
import { oncePer } from './storage.ts'

/** The owner's shared settings as the cloud signs them, for every device of a branch. */
export interface BusinessConfigurationManifest {
  readonly schema: 1
  readonly purpose: 'business-configuration'
  readonly businessId: string
  readonly branchId: string
  readonly dataEpoch: number
  readonly revision: number
  readonly body: string
  /** The SHA-256 of the body. */
  readonly digest: string
}

/**
 * Wrong types or an overlong payload give undefined, which `readManifest` refuses as an invalid
 * signature.
 */
function signedPair(signed: unknown): SignedAuthority | undefined {
  const { payload, signature } = recordOf(signed)
  const isPair = typeof payload === 'string' && payload.length <= 3_000_000 && typeof signature === 'string'
  return isPair ? { payload, signature } : undefined
}

function readManifest({ trustedSigningKey, scope }: RecipientState, signed?: SignedAuthority) {
  const bytes = signed && signedBytes(trustedSigningKey, signed)
  if (!bytes) throw new Error('Offline staff configuration signature is invalid')
  // Parsed only once the signature holds, so no unsigned text reaches the fields below.
  const manifest: BusinessConfigurationManifest = JSON.parse(bytes.toString())
  // All three must be equal: with data epoch 3 in the scope, a manifest for the same branch with
  // epoch 4 is refused.
  const isOurs = (['businessId', 'branchId', 'dataEpoch'] as const).every((key) => manifest[key] === scope[key])
  if (manifest.schema !== 1 || manifest.purpose !== 'business-configuration' || !isOurs)
    throw new Error('Offline staff configuration scope mismatch')
  if (!isCount(manifest.revision, 1) || typeof manifest.body !== 'string' || manifest.digest !== sha256(manifest.body))
    throw new Error('Offline staff configuration manifest is invalid')
  return manifest
}

const cachedManifest = oncePer((state: RecipientState) => readManifest(state, state.configuration?.signed))

/** Every pass fetches the configuration: the one that is cached is not verified again. */
export function verifyBusinessConfigurationSignatureV24(
  context: ManagedStaffContext,
  signed: unknown,
): BusinessConfigurationManifest {
  const state = readState(context)
  const [pair, cached] = [signedPair(signed), state.configuration?.signed]
  // Both halves must match. With nothing cached, or a malformed pair, this is falsy and the full
  // check runs.
  const isCached = cached && pair?.payload === cached.payload && pair.signature === cached.signature
  return isCached ? cachedManifest(state) : readManifest(state, pair)
}

/** It never goes back. On a managed desktop `enableManagedMode` must follow. */
export function cacheBusinessConfigurationAuthorityV24(context: ManagedStaffContext, signed: unknown): void {
  const { revision, digest } = verifyBusinessConfigurationSignatureV24(context, signed)
  const cached = readState(context).configuration
  // With revision 7 stored, the same 7 returns without a write, a 7 with another digest or a 6
  // throws, and an 8 is saved.
  if (cached?.revision === revision && cached.digest === digest) return
  if (cached && revision <= cached.revision) throw new Error('Offline staff configuration authority rollback')
  saveState(context, { configuration: { signed: signedPair(signed) as SignedAuthority, revision, digest } })
}

function signedDelegation(context: ManagedStaffContext, userId: number) {
  const state = readState(context)
  // Throws once the lease is over, which the caller turns into no rights.
  const manager = offlineStaffDirectoryV24(context, state, 'lease in force').find(
    (member) =>
      member.role === 'housekeeper' && worksHere(context, member) && state.userIds?.[member.staff_id] === userId,
  )
  if (!manager || !state.configuration) return undefined
  const { revision, digest, body } = cachedManifest(state)
  if (revision !== state.configuration.revision || digest !== state.configuration.digest) return undefined
  const delegations = jsonRecord(body)?.taxDelegations
  // The first entry for a staff id counts, and later duplicates are ignored.
  return Array.isArray(delegations) ? delegations.find((grant) => grant?.staffId === manager.staff_id) : undefined
}

/** What the owner has signed for an inventory manager. In any doubt it is nothing. */
export function offlineStaffTaxPermissionsV24(context: ManagedStaffContext, userId: number) {
  try {
    const grant = signedDelegation(context, userId)
    const productAssign = grant?.productAssign === true
    // The bulk right needs the single one: false and true give false for both. Only a literal true
    // grants anything, not 1 or "true".
    return { productAssign, bulkAssign: productAssign && grant.bulkAssign === true }
  } catch {
    return { productAssign: false, bulkAssign: false }
  }
}
