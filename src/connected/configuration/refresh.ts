/** What every sync pass does for the settings and the name, with nobody signed in. */
import {
  canRenewMarker,
  existingManagedStaffContextV24,
  managedStaffContextV24,
  renewMarker,
} from '../../auth/managed/marker.ts'
import { hasRecipient, nowMs } from '../../auth/managed/state.ts'
import { isFirstDesktop } from '../../business/desktopAuthority.ts'
import type { Db } from '../../db/sql.ts'
import { logFault } from '../../platform/log.ts'
import { messageOf } from '../../shared/messageOf.ts'
import type { PassStep } from '../../sync/pass.ts'
import { isShared, refreshCloudSharingV24, sharingLocalV24 } from '../../sync/sharing.ts'
import { type CloudAnswer, type Link, PassEnded, send } from '../../sync/transport.ts'
import { pendingStaffBusinessJoinV24 } from '../staff/joinProgress.ts'
import { applyBusinessConfigurationV24, stageInitialJoinCurrencyV24, verified } from './apply.ts'
import { syncBusinessNameV24 } from './name.ts'
import { CHANGED_IN_CLOUD, isSendingConfiguration, sendConfiguration } from './publication.ts'
import { businessConfigurationStatusV24, EDITED_HERE, isConfigured, setConfigurationState } from './state.ts'

export const sharesSettings = (db: Db) => isShared(sharingLocalV24(db), 'settings')

const isPublishing = (db: Db) => businessConfigurationStatusV24(db).publicationPending === 1

interface Download {
  /** By which enrolment, and over which revision. */
  readonly key: string
  readonly time: number
  readonly answer: CloudAnswer
  /** For so many milliseconds the cloud isn't asked again. Below zero for short settings: every pass downloads them. */
  readonly lasts: number
}

let latest: Download | undefined

/** With a logo, a publication that fails again and again uses up the owner's mobile data. */
const AFTER_FAILURE = 10 * 60_000
let failedAt = Number.NEGATIVE_INFINITY

/** Lets the next pass ask the cloud, however long the settings are, and publish again what has just failed. */
export function forgetSettingsExchange(): void {
  latest = undefined
  failedAt = Number.NEGATIVE_INFINITY
}

/** With a logo the settings are long: downloaded by every pass, they cost an idle desktop a gigabyte a day. */
async function download(link: Link, held: number): Promise<CloudAnswer> {
  const key = `${link.token} ${held}`
  if (latest?.key === key && Math.abs(nowMs() - latest.time) < latest.lasts) return latest.answer
  const answer = await send(link, '/business-configuration')
  latest = { key, time: nowMs(), answer, lasts: JSON.stringify(answer.body).length - 10_000 }
  return answer
}

/** With `stageOnly` a joining desktop takes the currencies, and nothing else is applied. */
export async function refreshBusinessConfigurationV24(
  link: Link,
  { stageOnly = false } = {},
): Promise<{ ready: boolean }> {
  const { db } = link
  // A desktop that never got the cloud's key can verify nothing: it is the one that publishes.
  const context = existingManagedStaffContextV24(db) ?? (hasRecipient(db) && managedStaffContextV24(db))
  if (!context || isPublishing(db)) return { ready: false }
  const held = businessConfigurationStatusV24(db).revision
  const { ok, error, status, body } = await download(link, held)
  if (!ok && ['business_configuration_pending', 'business_configuration_disabled'].includes(error))
    return { ready: false }
  if (!ok) throw new Error(`Business configuration refresh failed: ${error || status}`)
  // The owner has published or chosen meanwhile, and the answer may be older than that.
  if (isPublishing(db) || businessConfigurationStatusV24(db).revision !== held) return { ready: false }
  // Applied now, they would lock everybody out from the clock's correction until the next pass that gets through.
  if (!canRenewMarker(db)) return { ready: false }
  const snapshot = verified(context, body.signed)
  if (held === 0 && pendingStaffBusinessJoinV24(db)) stageInitialJoinCurrencyV24(snapshot)
  if (stageOnly) return { ready: isConfigured(db) }
  applyBusinessConfigurationV24(snapshot)
  renewMarker(db)
  return { ready: true }
}

/** Sales that arrived ahead of the business's base currency would be booked in another. */
async function hasCurrencyForJoin(link: Link): Promise<boolean> {
  const { db } = link
  if (!pendingStaffBusinessJoinV24(db)) return true
  if (!sharingLocalV24(db)) await refreshCloudSharingV24(link)
  if (!sharesSettings(db) || isConfigured(db)) return true
  return (await refreshBusinessConfigurationV24(link, { stageOnly: true })).ready
}

/** Whether this is the first desktop, and its settings have not reached the cloud as they stand here. */
function hasUnpublished(db: Db): boolean {
  const { publicationPending, last_error } = businessConfigurationStatusV24(db)
  const waits = publicationPending ? last_error !== CHANGED_IN_CLOUD : last_error === EDITED_HERE
  return waits && isFirstDesktop(db)
}

/** What the owner has changed goes out by itself. A failure is no question to him, unless the cloud's has changed, too. */
async function publishEdits(link: Link): Promise<void> {
  const { db } = link
  if (!hasUnpublished(db) || isSendingConfiguration() || Math.abs(nowMs() - failedAt) < AFTER_FAILURE) return
  setConfigurationState(db, { last_error: null })
  try {
    await sendConfiguration(db, link, link.assertHeld)
  } catch (error) {
    link.assertHeld()
    if (messageOf(error) === CHANGED_IN_CLOUD) throw error
    logFault('shared settings', error)
    failedAt = nowMs()
  }
}

async function refreshOrRecord(link: Link): Promise<void> {
  try {
    await refreshBusinessConfigurationV24(link)
    await publishEdits(link)
  } catch (error) {
    if (error instanceof PassEnded) throw error
    logFault('business configuration', error)
    setConfigurationState(link.db, { last_error: messageOf(error).slice(0, 300) })
  }
}

export const configurationSteps: readonly PassStep[] = [
  { stage: 'gate', run: hasCurrencyForJoin },
  { stage: 'afterPolicy', run: async (link) => sharesSettings(link.db) && syncBusinessNameV24(link) },
  { stage: 'afterPull', run: async (link) => sharesSettings(link.db) && refreshOrRecord(link) },
]
