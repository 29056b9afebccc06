import { managedStaffReadyV24 } from '../../auth/managed/access.ts'
import { installManagedStaffPackageV24 } from '../../auth/managed/install.ts'
import { classifyStaffJoinInstallIssueV24 } from '../../auth/managed/installIssue.ts'
import { type ManagedStaffContext, nowMs } from '../../auth/managed/state.ts'
import { setSharedName } from '../../business/settings/sharedName.ts'
import { sqlTime } from '../../db/clock.ts'
import { unmapped } from '../../db/globalIds.ts'
import { freshPeerEligibility, isSameIdentity } from '../../db/identity.ts'
import { type Db, run, value } from '../../db/sql.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { runJob } from '../../gateway/scheduler.ts'
import { identity } from '../../journal/outbox.ts'
import { credential, saveCredential } from '../../sync/credential.ts'
import type { PassStep } from '../../sync/pass.ts'
import { isShared, refreshCloudSharingV24, sharingIn } from '../../sync/sharing.ts'
import { isSyncStopped, setState, syncCursor, syncEnrollment, syncState } from '../../sync/state.ts'
import { statusV201 } from '../../sync/status.ts'
import { type Link, openLink, request } from '../../sync/transport.ts'
import { refreshBusinessConfigurationV24, sharesSettings } from '../configuration/refresh.ts'
import { businessConfigurationStatusV24, isConfigured } from '../configuration/state.ts'
import { adoptDevice, assertBootstrap, type EnrolmentMessages, type IssuedDevice } from '../enrolment/adoption.ts'
import { devicesIn } from '../enrolment/devices.ts'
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

/**
 * Whether an earlier computer of the branch still has records to send, has not begun yet, or keeps the products or the
 * taxes to itself. The cloud requires records of the first one of a new branch, too, but that one waits for nobody, nor
 * does anyone for a computer that was revoked.
 */
async function isHistoryAwaited(device: IssuedDevice, bootstrap: Untrusted): Promise<boolean> {
  const sharing = await joinStageV24('SHARING', async () => sharingIn(await request(device, '/cloud-sharing')))
  const isAllShared = isShared(sharing, 'inventory') && isShared(sharing, 'settings')
  if (isAllShared && bootstrap.initial_domain_seed !== 'required') return false
  const { branchId, deviceId } = device.identity
  const { ok, body } = await request(device, '/sync/devices')
  const others = devicesIn(body).filter((other) => other.branchId === branchId && other.deviceId !== deviceId)
  return !ok || others.some(({ revokedAt }) => !revokedAt)
}

const AT_ONCE = 5 * 60_000
const lastWarning = new WeakMap<Db, number>()

/**
 * The wait may never end: the earlier computer may be lost, or one of its events refused for good. So whoever was
 * warned and presses again at once is let in. Later, the person may only be looking whether all has arrived.
 */
function goesOnRegardless(db: Db): boolean {
  const last = lastWarning.get(db)
  lastWarning.set(db, nowMs())
  return last !== undefined && Math.abs(nowMs() - last) < AT_ONCE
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
    const issue = classifyStaffJoinInstallIssueV24(error)
    throw new Error(`ORV_JOIN_STAGE_STAFF: ORV_JOIN_STAFF_CAUSE_${issue}`, { cause: error })
  }
}

function outcomeOf(context: ManagedStaffContext, staffId: string): StaffJoinOutcome {
  const { db } = context
  const isStaffReady = managedStaffReadyV24(context, staffId)
  if (isStaffReady && syncState(db).last_error === 'MISSING_TRANSFER_PRODUCT') return 'transfer_link_pending'
  const isDownloaded = syncCursor(db).bootstrap_high_water === null
  const settings = sharesSettings(db) ? businessConfigurationStatusV24(db) : undefined
  // They are applied after the records: before those are here, or after a failure, the cloud need not lack them.
  if (isDownloaded && settings?.revision === 0 && !settings.last_error) return 'configuration_pending'
  if (!isStaffReady) return 'staff_access_pending'
  const report = statusV201(db)
  const isHeldUp = settings?.last_error || isSyncStopped(db)
  const isQuiet = report.lastSynced && report.pending + report.inboxPending + report.quarantined === 0
  if (isDownloaded && syncState(db).bootstrap_completed && isQuiet && !isHeldUp) return 'ready'
  return report.lastError || isHeldUp ? 'sync_attention' : 'downloading_records'
}

export async function setUpJoinedDesktop(
  context: ManagedStaffContext,
  { device, signed, staffId, businessCode }: ApprovedJoin,
): Promise<StaffJoinOutcome> {
  const { db } = context
  const bootstrap = await joinStageV24('BOOTSTRAP', () => fetchBootstrap(device))
  const isTooEarly =
    !syncEnrollment(db).enrolled_at && (await joinStageV24('BOOTSTRAP', () => isHistoryAwaited(device, bootstrap)))
  if (isTooEarly && !goesOnRegardless(db)) return 'history_pending'
  const link = enrolLocally(db, device, bootstrap)
  // The "No tax" that every database gets at its start: the business has one of its own.
  run(db, `DELETE FROM tender_tax_profiles WHERE ${unmapped('tax_profile', 'tender_tax_profiles.id')}`)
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
