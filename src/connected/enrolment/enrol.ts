/*
 * Registers this desktop in the cloud as a device, let in by an owner token or by a central
 * account session. Both exported functions turn their kind of access into an Authority and hand it
 * to enrol, which runs the same steps for either. It settles the branch, registers the device,
 * holds the answer against what was asked, tries the token with verifyDevice and calls adoptDevice
 * last. The workspace may change while the server is waited for, so the guard from hold is called
 * again before registering and before adopting.
 */
import { hostname } from 'node:os'
import { hasSharedStaffMarker } from '../../auth/managed/marker.ts'
import { hasStructuredTaxPolicy } from '../../business/tax/assignments.ts'
import { freshPeerEligibility, type InstallationIdentity, isSameIdentity, isUuid } from '../../db/identity.ts'
import type { Db } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { DOMAIN_CONTRACT_REVISION, SUPPORTED_EVENT_TYPES_V12 } from '../../journal/events.ts'
import { identity } from '../../journal/outbox.ts'
import { APP_VERSION } from '../../shared/version.ts'
import { request } from '../../sync/transport.ts'
import { type AccountInput, type CentralAccountSession, withAccountSession } from './account.ts'
import { adoptDevice, type EnrollmentMode, type EnrolmentMessages, identityIn, verifyDevice } from './adoption.ts'
import {
  bodyOf,
  listBranches,
  listOwnerEnrollmentBranchesV24,
  type OwnerAccess,
  type OwnerTokenInput,
  ownerAccess,
} from './branches.ts'

export interface EnrolmentChoice {
  readonly name?: string
  readonly mode?: EnrollmentMode
  /** For a fresh peer; an existing business stays in its own branch. */
  readonly branchId?: string
}

/** Who lets this desktop in, and what differs from one such way to the next. */
interface Authority extends OwnerAccess {
  /** Where devices are registered and revoked. */
  readonly devices: string
  /** Refuses a branch that a fresh peer may not join. */
  assertBranch(branchId: string): Promise<void>
  /** Refuses a token that was issued for somebody else than was asked. */
  assertIssued(issued: InstallationIdentity, asked: InstallationIdentity, mode: EnrollmentMode): void
  readonly messages: EnrolmentMessages
}

/**
 * Characters are replaced one for one: a host called Front Desk (2) becomes Windows ·
 * Front-Desk--2-.
 */
function defaultEnrollmentDeviceNameV24(): string {
  const host = hostname()
    .replace(/[^\w.-]/g, '-')
    .slice(0, 48)
  return host ? `Windows · ${host}` : 'ORVANTA Desktop'
}

/**
 * An empty name becomes Shop Laptop. A name of blanks passes that first test, is trimmed to
 * nothing and so gets the name built from the host.
 */
const deviceRequest = ({ deviceId, branchId }: InstallationIdentity, name: unknown) => ({
  device_id: deviceId,
  branch_id: branchId,
  name: (asText(name) || 'Shop Laptop').trim() || defaultEnrollmentDeviceNameV24(),
  platform: 'windows',
  app_version: APP_VERSION,
  protocol_version: 2,
  schema_version: 2,
  domain_contract_revision: DOMAIN_CONTRACT_REVISION,
  supported_event_types: SUPPORTED_EVENT_TYPES_V12,
})

/**
 * The local checks come first, so a desktop with business facts or a malformed branch id is turned
 * away without asking the server.
 */
async function freshPeerBranch(db: Db, authority: Authority, chosen: unknown): Promise<string> {
  const { eligible, connected, populated } = freshPeerEligibility(db)
  if (!eligible) {
    const reason = connected ? 'this installation is already connected' : populated.map(({ table }) => table).join(', ')
    throw new Error(`Fresh-peer join is only available before business facts exist (${reason})`)
  }
  const branchId = asText(chosen).trim()
  // Lower case serves the form check alone. The id goes on as it was given, and assertBranch
  // compares it exactly with the listed ones.
  if (!isUuid(branchId.toLowerCase())) throw new Error('Choose an authorized branch before joining as a fresh peer')
  await authority.assertBranch(branchId)
  return branchId
}

/**
 * Call before anything is sent: by its end a connection has given this desktop the cloud's staff for good. One that has
 * it already may come back, for its staff need the cloud.
 */
function assertCanSellConnected(db: Db, { mode }: Untrusted<EnrolmentChoice>): void {
  // Has to agree with enrol on the mode: whatever isn't fresh_peer counts as existing. A fresh
  // peer passes here and meets the conditions of freshPeerBranch.
  if (mode !== 'fresh_peer' && hasStructuredTaxPolicy(db) && !hasSharedStaffMarker())
    throw new Error('This business uses tax groups, which work on one computer only: connected, it could not sell')
}

const WORKSPACE_CHANGED = 'Business workspace changed during enrollment'

/** Registers this desktop at the server. When anything fails after the token was issued, the token is revoked. */
async function enrol({ db, hold }: Request, authority: Authority, choice: Untrusted<EnrolmentChoice>): Promise<void> {
  const stillAllowed = hold(WORKSPACE_CHANGED)
  const { serverUrl, devices, messages } = authority
  const own = identity(db)
  const mode = choice.mode === 'fresh_peer' ? 'fresh_peer' : 'existing'
  // A fresh peer keeps its device id and asks for the chosen branch. Business and epoch in asked
  // are then still its local ones, so assertIssued must not hold it to them.
  const asked = mode === 'existing' ? own : { ...own, branchId: await freshPeerBranch(db, authority, choice.branchId) }
  stillAllowed()
  const answer = await request(authority, devices, { body: deviceRequest(asked, choice.name) })
  const issued = bodyOf(answer, 'Enrollment failed')
  const device = { serverUrl, token: asText(issued.device_token), identity: identityIn(issued) }
  if (!device.token) throw new Error('Enrollment response did not contain a device token')
  try {
    authority.assertIssued(device.identity, asked, mode)
    const bootstrap = await verifyDevice(device, issued, messages)
    stillAllowed()
    adoptDevice(db, device, { mode, bootstrap, messages })
  } catch (error) {
    // Should the answer name no device, the id that was asked for is revoked.
    const revoke = `${devices}/${encodeURIComponent(device.identity.deviceId || own.deviceId)}/revoke`
    // Waited for within a limit, its own failure swallowed: the caller has to get the error that
    // stopped the enrolment, even if the server no longer answers.
    await request(authority, revoke, { body: {}, timeLimit: 8000 }).catch(() => {})
    throw error
  }
}

const ownerTokenAuthority = (access: OwnerAccess): Authority => ({
  ...access,
  devices: '/owner/devices',
  async assertBranch(chosen) {
    const { branches } = await listOwnerEnrollmentBranchesV24(access)
    if (!branches.some(({ branchId }) => branchId === chosen))
      throw new Error('The selected branch is not active or is not authorized for this Owner')
  },
  assertIssued(issued, asked, mode) {
    // A fresh peer takes over the business and epoch it is given, so they must at least be there:
    // an empty business id or an epoch of 0 is refused.
    const isComplete = issued.businessId !== '' && issued.dataEpoch >= 1
    if (!isComplete || issued.deviceId !== asked.deviceId || issued.branchId !== asked.branchId)
      throw new Error('Enrollment response identity is incomplete or does not match the requested device/branch')
    if (mode === 'existing' && !isSameIdentity(issued, asked))
      throw new Error(
        'Enrollment identity does not match this populated Quillmart database; use the correct branch/device workflow',
      )
  },
  messages: {
    otherIdentity: 'Server-authorized identity does not match the enrollment response',
    otherProtocol: `Server protocol is not compatible with Quillmart Desktop v${APP_VERSION}`,
    otherContract: (revision) => `Branch requires a newer/compatible Quillmart contract (revision ${revision})`,
    notConverged: 'Verified enrollment identity did not converge locally',
  },
})

/** It starts no pass: the next one takes the enrolment up. */
export async function enrollDesktopV201(
  call: Request,
  input: Untrusted<OwnerTokenInput & EnrolmentChoice>,
): Promise<void> {
  assertCanSellConnected(call.db, input)
  return enrol(call, ownerTokenAuthority(ownerAccess(input)), input)
}

const accountAuthority = (session: CentralAccountSession): Authority => ({
  ...session,
  devices: '/account-auth/devices',
  async assertBranch(chosen) {
    const branches = await listBranches(session, '/account-auth/branches', 'Unable to verify authorized branches')
    if (!branches.some(({ branchId }) => branchId === chosen))
      throw new Error('The selected branch is not active or is not authorized for this Orvanta account')
  },
  assertIssued(issued, asked) {
    // The session's business and epoch replace the local ones, so one comparison serves both
    // modes. An existing business was matched with the session before enrol began.
    if (!isSameIdentity(issued, { ...asked, businessId: session.businessId, dataEpoch: session.dataEpoch }))
      throw new Error('Enrollment response identity is incomplete or does not match the authenticated Orvanta account')
  },
  messages: {
    otherIdentity: 'Server-authorized identity does not match the central account enrollment',
    otherProtocol: `Server protocol is not compatible with Orvanta Desktop v${APP_VERSION}`,
    otherContract: (revision) => `Branch requires a newer/compatible Orvanta contract (revision ${revision})`,
    notConverged: 'Verified central-account enrollment identity did not converge locally',
  },
})

/** A fresh peer names no business: it takes the account's. */
export async function enrollDesktopWithAccountV24(
  call: Request,
  input: Untrusted<AccountInput & EnrolmentChoice>,
): Promise<void> {
  assertCanSellConnected(call.db, input)
  // enrol takes a guard of its own, but not until the session is open. This one covers the
  // sign-in.
  const stillAllowed = call.hold(WORKSPACE_CHANGED)
  const own = input.mode === 'fresh_peer' ? undefined : identity(call.db)
  return withAccountSession(input, own?.businessId, (session) => {
    stillAllowed()
    // The epoch counts as much as the business: epoch 3 in the account and 2 here is refused,
    // before a device is registered.
    if (own && (session.businessId !== own.businessId || session.dataEpoch !== own.dataEpoch))
      throw new Error('This Orvanta account belongs to a different business than this populated Desktop database')
    return enrol(call, accountAuthority(session), input)
  })
}
