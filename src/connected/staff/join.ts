/*
 * Previews and carries out the joining of a new desktop to a business, each over a staff session
 * at the cloud that lasts only for that call. One completing call is one attempt: it settles the
 * branch, files a device request under a new key, reads the request's state, and once approved
 * opens and checks the sealed receipt before handing it to the setup. While approval is
 * outstanding the attempt ends early, and the employee has to call again. The database may change
 * during any network call, so the right to join and the attempt's being the latest are checked
 * again after the waits.
 */
import { getInstallationId } from '../../auth/installationId.ts'
import { managedStaffContextV24 } from '../../auth/managed/marker.ts'
import { openStaffJoinReceiptV24 } from '../../auth/managed/receipt.ts'
import {
  createOfflineStaffRecipientV24,
  dropStrayRecipient,
  type ManagedStaffContext,
} from '../../auth/managed/state.ts'
import { isSameIdentity, wasEverConnected } from '../../db/identity.ts'
import type { Db } from '../../db/sql.ts'
import { asText, isRecord, optionalText, recordOf, safeLoginUsername, safeText } from '../../gateway/input.ts'
import { type OpenRequest, openOperation, type Untrusted } from '../../gateway/operation.ts'
import { DOMAIN_CONTRACT_REVISION, SUPPORTED_EVENT_TYPES_V12 } from '../../journal/events.ts'
import { build } from '../../shared/build.ts'
import { APP_VERSION } from '../../shared/version.ts'
import { normalizeSyncServerUrl } from '../../sync/serverUrl.ts'
import { type CloudCall, request } from '../../sync/transport.ts'
import { identityIn } from '../enrolment/adoption.ts'
import { type StaffAccountSession, type StaffSignIn, staffAccountSessionV24 } from './cloudSignIn.ts'
import { beginJoinAttempt, pendingStaffBusinessJoinV24, type StaffJoinOutcome } from './joinProgress.ts'
import { isNewWorkspace, setUpJoinedDesktop } from './joinSetup.ts'
import { joinStageV24 } from './joinStages.ts'

/* An employee brings a new computer into the business, with the business's code and their own name and password. */

interface JoinBranch {
  readonly branchId: string
  readonly name: string
}

interface StaffJoinPreview {
  readonly businessCode: string
  readonly accountDisplayName: string
  readonly username: string
  readonly role: string
  readonly branches: readonly JoinBranch[]
}

interface StaffJoinResult {
  /**
   * True also with the stage "transfer_link_pending", which ends the join as "ready" does.
   */
  readonly ready: boolean
  readonly stage: StaffJoinOutcome
  readonly requestId: string
}

/**
 * An attempt that got partway may leave a workspace that no longer counts as new. Its progress
 * row, with ready at 0, lets the next one in.
 */
const mayJoin = (db: Db) => pendingStaffBusinessJoinV24(db) || isNewWorkspace(db)

function assertMayJoin(db: Db): void {
  if (!mayJoin(db)) throw new Error('Staff Join requires a new or unfinished business workspace')
}

const readSignIn = (input: Untrusted<StaffSignIn>): StaffSignIn => ({
  businessCode: safeText(input.businessCode, 'Business code', 20),
  username: safeLoginUsername(input.username),
  password: asText(input.password),
})

async function call(session: StaffAccountSession, path: string, options?: CloudCall): Promise<Untrusted> {
  // The time limit stands after the spread, so no caller's options can replace it.
  const { ok, status, error, body } = await request(session, `/staff-auth/${path}`, { ...options, timeLimit: 20_000 })
  if (!ok) throw new Error(`Business Join: ${error || status}`)
  return body
}

/** Signs the employee in at the cloud, and out again however the work ends. */
async function usingSession<Result>(signIn: StaffSignIn, work: (session: StaffAccountSession) => Promise<Result>) {
  const serverUrl = normalizeSyncServerUrl(build.CORVANET_SERVER)
  // This stays outside the try: a sign-in that fails leaves no session to end.
  const session = await joinStageV24('AUTH', () => staffAccountSessionV24(serverUrl, signIn))
  try {
    // Without the await, the finally would end the session while the work still needs it.
    return await work(session)
  } finally {
    // A failed sign-out is swallowed, or it would replace the result or the error of the work.
    await call(session, 'session', { method: 'DELETE' }).catch(() => {})
  }
}

function branchesOf(session: StaffAccountSession): Promise<JoinBranch[]> {
  return joinStageV24('BRANCHES', async () => {
    const { branches } = await call(session, 'branches')
    // Only a missing list fails here. An empty one passes, and is refused when a branch has to be
    // settled.
    if (!Array.isArray(branches)) throw new Error('Business Join: the answer names no business locations')
    return branches.filter(isRecord).map(({ branch_id, name }) => ({ branchId: asText(branch_id), name: asText(name) }))
  })
}

function previewStaffBusinessJoinV24({ db }: OpenRequest, input: Untrusted<StaffSignIn>): Promise<StaffJoinPreview> {
  if (!mayJoin(db)) throw new Error('Join is available only in a new or unfinished business workspace')
  const signIn = readSignIn(input)
  return usingSession(signIn, async (session) => ({
    businessCode: signIn.businessCode,
    accountDisplayName: session.fullName,
    username: session.username,
    role: session.role,
    branches: await branchesOf(session),
  }))
}

/** Trusts the cloud's key, and asks for the owner's approval with a key of this desktop's own. */
async function requestDevice(context: ManagedStaffContext, session: StaffAccountSession) {
  const { db, scope } = context
  const { trustedKey, publicKey } = await joinStageV24('TRUST', async () => {
    const trustedKey = asText((await call(session, 'provisioning-key')).publicKey)
    // Somebody may have set up the workspace while the key was fetched, so this comes before any
    // recipient is dropped or created.
    assertMayJoin(db)
    // An earlier attempt may have chosen the wrong branch.
    if (!wasEverConnected(db)) dropStrayRecipient(context)
    // The publicKey goes out with the request. The trustedKey is kept, to be compared with the one
    // that the receipt names.
    return { trustedKey, ...createOfflineStaffRecipientV24(context, trustedKey) }
  })
  const body = {
    app_version: APP_VERSION,
    protocol_version: 2,
    schema_version: 2,
    domain_contract_revision: DOMAIN_CONTRACT_REVISION,
    supported_event_types: SUPPORTED_EVENT_TYPES_V12,
    device_id: scope.deviceId,
    branch_id: scope.branchId,
    installation_id: getInstallationId(),
    publicKey,
  }
  const requestId = await joinStageV24('REQUEST', async () => {
    const id = asText((await call(session, 'device-requests', { body })).request_id)
    // Stops before beginJoinAttempt, so an answer without an id leaves the earlier progress row as
    // it was.
    if (!id) throw new Error('Business Join: the answer names no request')
    return id
  })
  return { trustedKey, requestId }
}

/** Answers the device's token. */
function checkReceipt(receipt: Untrusted, { scope }: ManagedStaffContext, staffId: string, trustedKey: string): string {
  if (receipt.staff_id !== staffId) throw new Error('Approved device belongs to a different employee')
  const enrolment = recordOf(receipt.enrollment)
  const isTrusted = isRecord(receipt.trust) && receipt.trust.publicKey === trustedKey
  // The enrolment must carry the scope that the request was made for: the same data epoch and the
  // same identity.
  if (!isTrusted || enrolment.data_epoch !== scope.dataEpoch || !isSameIdentity(identityIn(enrolment), scope))
    throw new Error('Approved device identity does not match this business workspace')
  return asText(enrolment.device_token)
}

async function joinStaffBusinessV24(
  { db, scope: { deviceId } }: ManagedStaffContext,
  session: StaffAccountSession,
  { businessCode, chosenBranch }: { businessCode: string; chosenBranch: string | null },
): Promise<StaffJoinResult> {
  const { serverUrl, businessId, dataEpoch, staffId, username } = session
  const branches = await branchesOf(session)
  // A sole branch is taken whatever was chosen: with [A] and a choice of B it is A. With [A, B]
  // and no choice nothing matches, and the join is refused, as it is with an empty list.
  const { branchId } = branches.find((branch) => branches.length === 1 || branch.branchId === chosenBranch) ?? {}
  if (!branchId) throw new Error('Choose an authorized business location')
  // Only the device id is this desktop's own. Business and data epoch come from the session.
  const context = { db, scope: { businessId, branchId, deviceId, dataEpoch } }
  const { trustedKey, requestId } = await requestDevice(context, session)
  assertMayJoin(db)
  // Replaces the progress row, so an older attempt still waiting fails at its next assertLatest.
  const attempt = beginJoinAttempt(db, { businessCode, username, branchId, requestId })
  const delivery = await joinStageV24('APPROVAL', () =>
    call(session, `device-requests/${encodeURIComponent(requestId)}`),
  )
  attempt.assertLatest()
  // Any state but "approved" ends here. The row already says "approval_pending", so nothing is
  // written.
  if (delivery.state !== 'approved') return { ready: false, stage: 'approval_pending', requestId }
  const receipt = await joinStageV24('RECEIPT', () => openStaffJoinReceiptV24(context, delivery.sealed))
  const device = { serverUrl, token: checkReceipt(receipt, context, staffId, trustedKey), identity: context.scope }
  // The last check before the setup starts to change the workspace.
  attempt.assertLatest()
  const approved = { device, signed: receipt.signed, staffId, businessCode }
  const stage = await joinStageV24('READINESS', () => setUpJoinedDesktop(context, approved))
  // The end checks once more that no later attempt has begun, then stores the stage.
  return { ready: attempt.end(stage), stage, requestId }
}

const inFlightJoinDatabases = new WeakSet<Db>()

/** One attempt. It goes on from where the last one ended. */
async function completeStaffBusinessJoinV24(
  { db }: OpenRequest,
  input: Untrusted<StaffSignIn & { branchId?: string }>,
): Promise<StaffJoinResult> {
  const signIn = readSignIn(input)
  const choice = { businessCode: signIn.businessCode, chosenBranch: optionalText(input.branchId, 40) }
  assertMayJoin(db)
  const own = managedStaffContextV24(db)
  // Nothing is awaited between this check and the add, so two calls can't both pass.
  if (inFlightJoinDatabases.has(db))
    throw new Error('Business Join is already in progress. Complete the current setup check first.')
  inFlightJoinDatabases.add(db)
  try {
    return await usingSession(signIn, (session) => joinStaffBusinessV24(own, session, choice))
  } finally {
    inFlightJoinDatabases.delete(db)
  }
}

export const join = {
  onlinePreview: openOperation(previewStaffBusinessJoinV24),
  onlineComplete: openOperation(completeStaffBusinessJoinV24),
}
