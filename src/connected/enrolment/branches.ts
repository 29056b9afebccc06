/*
 * Checks the owner's token input and fetches the branches that the owner may enrol a device into.
 * Each listing goes through one request, whose answer is first tested for success and then reduced
 * to active branches with a plausible id. The path is the caller's to choose, so an owner token
 * and an account session share the same reading of the answer. Nothing is kept between calls.
 */
import { asNumber, asText, isRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { normalizeSyncServerUrl } from '../../sync/serverUrl.ts'
import { type CloudAnswer, request } from '../../sync/transport.ts'

export interface EnrollmentBranch {
  readonly branchId: string
  readonly name: string
  readonly deviceCount: number
  readonly activeDeviceCount: number
  readonly requiredContractRevision: number
}

export interface OwnerTokenInput {
  readonly serverUrl: string
  readonly ownerToken: string
}

/** A token with which the owner acts at a server. It is never stored, logged or answered. */
export interface OwnerAccess {
  readonly serverUrl: string
  readonly token: string
}

export function ownerAccess(input: Untrusted<OwnerTokenInput>): OwnerAccess {
  const serverUrl = normalizeSyncServerUrl(input.serverUrl)
  const token = asText(input.ownerToken).trim()
  if (!token) throw new Error('Owner enrollment token is required')
  return { serverUrl, token }
}

/** The body of a successful answer. A refusal is told with its status and the server's word. */
export function bodyOf({ ok, status, error, body }: CloudAnswer, failure: string, word = 'request_failed'): Untrusted {
  // With status 403 and no error named, a failed listing reads "Unable to load authorized branches
  // (403): request_failed".
  if (!ok) throw new Error(`${failure} (${status}): ${error || word}`)
  return body
}

/**
 * Tolerates a loose answer: no list gives an empty result, and a branch without a status counts as
 * active. Counts that are missing or not numeric become 0, and a missing contract requirement
 * becomes revision 1. The id is tested last, after its conversion to text, and a branch whose id
 * isn't 36 hex digits or hyphens is dropped silently.
 */
function mappedEnrollmentBranchesV24({ branches }: Untrusted): EnrollmentBranch[] {
  return (Array.isArray(branches) ? branches.filter(isRecord) : [])
    .filter(({ status }) => (status || 'active') === 'active')
    .map(({ branch_id, name, device_count, active_device_count, contract_requirement: contract }) => ({
      branchId: asText(branch_id),
      name: asText(name) || 'Branch',
      deviceCount: asNumber(device_count) || 0,
      activeDeviceCount: asNumber(active_device_count) || 0,
      requiredContractRevision: (isRecord(contract) && asNumber(contract.required_contract_revision)) || 1,
    }))
    .filter(({ branchId }) => /^[0-9a-f-]{36}$/i.test(branchId))
}

export async function listBranches(
  access: OwnerAccess,
  path: string,
  failure = 'Unable to load authorized branches',
): Promise<EnrollmentBranch[]> {
  return mappedEnrollmentBranchesV24(bodyOf(await request(access, path), failure))
}

export async function listOwnerEnrollmentBranchesV24(access: OwnerAccess): Promise<{ branches: EnrollmentBranch[] }> {
  return { branches: await listBranches(access, '/owner/branches') }
}
