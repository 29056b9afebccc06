import { managedStaffReadyV24 } from '../../auth/managed/access.ts'
import { installManagedStaffPackageV24 } from '../../auth/managed/install.ts'
import { classifyStaffJoinInstallIssueV24 } from '../../auth/managed/installIssue.ts'
import type { ManagedStaffContext } from '../../auth/managed/state.ts'
import { setSharedName } from '../../business/settings/sharedName.ts'
import { sqlTime } from '../../db/clock.ts'
import { freshPeerEligibility, isSameIdentity } from '../../db/identity.ts'
import { type Db, run, value } from '../../db/sql.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { runJob } from '../../gateway/scheduler.ts'
import { identity } from '../../journal/outbox.ts'
import { credential, saveCredential } from '../../sync/credential.ts'
import type { PassStep } from '../../sync/pass.ts'
import { refreshCloudSharingV24 } from '../../sync/sharing.ts'
import { isSyncStopped, setState, syncCursor, syncEnrollment, syncState } from '../../sync/state.ts'
import { statusV201 } from '../../sync/status.ts'
import { type Link, openLink, request } from '../../sync/transport.ts'
import { refreshBusinessConfigurationV24, sharesSettings } from '../configuration/refresh.ts'
import { businessConfigurationStatusV24, isConfigured } from '../configuration/state.ts'
import { adoptDevice, assertBootstrap, type EnrolmentMessages, type IssuedDevice } from '../enrolment/adoption.ts'
import { endFirstDownload, type StaffJoinOutcome } from './joinProgress.ts'
import { joinStageV24 } from './joinStages.ts'

/* Turns an approved desktop into one of the business. Every step may be repeated: a join takes several attempts. */

interface ApprovedJoin {
  readonly device: IssuedDevice
  /** The staff package, as the cloud has signed it. */
  readonly signed: unknown
  readonly staffId: string
  readonly businessCode: string
}

const OTHER_DEVICE = 'Bootstrap identity does not match the approved device'
const TOO_OLD = 'Update Orvanta to download this business'
const OTHER_ENROLMENT = 'Existing enrollment differs from this approved request'

const messages: EnrolmentMessages = {
  otherIdentity: OTHER_DEVICE,
  otherProtocol: OTHER_DEVICE,
  otherContract: () => TOO_OLD,
  missingEvents: TOO_OLD,
  notConverged: OTHER_ENROLMENT,
}

/** A join needs no sign-in: it must never reach a workspace that is somebody's, however little stands in it. */
export function isNewWorkspace(db: Db): boolean {
  return !value(db, 'SELECT 1 FROM users LIMIT 1') && freshPeerEligibility(db).eligible
}

async function fetchBootstrap(device: IssuedDevice): Promise<Untrusted> {
  const { ok, status, error, body } = await request(device, '/bootstrap')
  if (!ok) throw new Error(`Business bootstrap could not be verified: ${error || status}`)
  assertBootstrap(body, device.identity, {}, messages)
  return body
}

function enrolLocally(db: Db, device: IssuedDevice, bootstrap: Untrusted): Link {
  const { enrolled_at, revoked_at } = syncEnrollment(db)
  if (!enrolled_at) {
    if (!isNewWorkspace(db)) throw new Error('Refusing to replace an existing business workspace')
    adoptDevice(db, device, { mode: 'fresh_peer', bootstrap, messages })
  } else if (revoked_at || !isSameIdentity(identity(db), device.identity)) throw new Error(OTHER_ENROLMENT)
  else if (credential() !== device.token) {
    saveCredential(device.token)
    // A pass may have been refused with the token before this one, and nobody can sign in to enrol again.
    setState(db, { auth_paused: 0 })
  }
  const link = openLink(db)
  if (!link) throw new Error(OTHER_ENROLMENT)
  return link
}

function installStaff(context: ManagedStaffContext, signed: unknown): void {
  try {
    installManagedStaffPackageV24(context, signed)
  } catch (error) {
    throw new Error(`ORV_JOIN_STAGE_STAFF: ORV_JOIN_STAFF_CAUSE_${classifyStaffJoinInstallIssueV24(error)}`)
  }
}

function outcomeOf(context: ManagedStaffContext, staffId: string): StaffJoinOutcome {
  const { db } = context
  const isStaffReady = managedStaffReadyV24(context, staffId)
  if (isStaffReady && syncState(db).last_error === 'MISSING_TRANSFER_PRODUCT') return 'transfer_link_pending'
  const { revision, last_error } = businessConfigurationStatusV24(db)
  if (sharesSettings(db) && (revision === 0 || last_error)) return 'configuration_pending'
  if (!isStaffReady) return 'staff_access_pending'
  const report = statusV201(db)
  const isStopped = isSyncStopped(db)
  const isDownloaded = syncState(db).bootstrap_completed && syncCursor(db).bootstrap_high_water === null
  const isQuiet = report.lastSynced && report.pending + report.inboxPending + report.quarantined === 0
  if (isDownloaded && isQuiet && !isStopped) return 'ready'
  return report.lastError || isStopped ? 'sync_attention' : 'downloading_records'
}

export async function setUpJoinedDesktop(
  context: ManagedStaffContext,
  { device, signed, staffId, businessCode }: ApprovedJoin,
): Promise<StaffJoinOutcome> {
  const { db } = context
  const link = enrolLocally(db, device, await joinStageV24('BOOTSTRAP', () => fetchBootstrap(device)))
  installStaff(context, signed)
  // Until the shared settings and the name arrive, if they ever do.
  const { changes } = run(
    db,
    "INSERT OR IGNORE INTO business_settings (id, shop_name, business_type, updated_at) VALUES (1, ?, 'retail', ?)",
    businessCode,
    sqlTime(),
  )
  // Nobody has chosen it, so it gives way without a question.
  if (changes > 0) setSharedName(db, { cloud_name: businessCode, cloud_revision: 0 })
  await joinStageV24('SHARING', () => refreshCloudSharingV24(link))
  if (sharesSettings(db)) {
    // No amount may be downloaded before the currency is known in which it counts.
    const staged = await joinStageV24('CONFIGURATION', () => refreshBusinessConfigurationV24(link, { stageOnly: true }))
    if (!staged.ready || !isConfigured(db)) return 'configuration_pending'
  }
  await joinStageV24('FIRST_SYNC', () => runJob('sync'))
  return outcomeOf(context, staffId)
}

/** A join that ended ahead of its records is made up for once they and the shared settings are here. */
export const joinedStep: PassStep = {
  stage: 'afterPull',
  run: async ({ db }) => {
    if (!sharesSettings(db) || businessConfigurationStatusV24(db).revision > 0) endFirstDownload(db)
  },
}
