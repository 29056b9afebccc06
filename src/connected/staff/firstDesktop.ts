import { existingManagedStaffContextV24 } from '../../auth/managed/marker.ts'
import { tenderPolicyAuthorityV24 } from '../../business/desktopAuthority.ts'
import type { Db } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { logFault } from '../../platform/log.ts'
import { messageOf } from '../../shared/messageOf.ts'
import { refreshCloudSharingV24, sharingLocalV24 } from '../../sync/sharing.ts'
import { isSyncStopped } from '../../sync/state.ts'
import { openLink, request } from '../../sync/transport.ts'
import { publishSharedConfigurationV24 } from '../configuration/publication.ts'
import { refreshBusinessConfigurationV24, sharesSettings } from '../configuration/refresh.ts'
import { isConfigured } from '../configuration/state.ts'
import type { AccountCredentials } from '../enrolment/account.ts'
import { areCredentialsPublished } from './credentials.ts'
import { isDirectoryPublished } from './directory.ts'
import { publishStaffDirectoryV24 } from './publication.ts'

/* What the desktop on which the business was founded does for all others. */

export async function setupOwnerCloudAccountV24(
  { db, session, hold }: Request,
  input: Untrusted<AccountCredentials & { displayName?: string }>,
): Promise<{ ready: true; email: string }> {
  const link = openLink(db)
  if (!link)
    throw new Error('ORV-CN-OWNER: Connect the first Desktop of this business before setting up Owner Cloud access')
  const changed = 'ORV-CN-OWNER: Cloud business changed during account setup'
  const stillAllowed = hold(changed)
  const typed = asText(input.email).trim()
  const { ok, status, error, body } = await request(link, '/account-auth/first-owner-setup', {
    body: {
      email: typed,
      password: asText(input.password),
      display_name: (asText(input.displayName) || 'Business Owner').trim(),
    },
  })
  if (!ok) throw new Error(`ORV-CN-OWNER-${error || status}`)
  stillAllowed()
  if (body.business_id !== identity(db).businessId) throw new Error(changed)
  const email = asText(body.email) || typed
  const details = { email }
  audit(db, {
    user: session.userId,
    action: 'CLOUD_OWNER_ACCOUNT_INITIALIZED',
    type: 'business_settings',
    id: 1,
    details,
  })
  return { ready: true, email }
}

/**
 * Publishes the staff with their passwords, and the settings where they are shared. A success ends every session, that
 * of the owner who asked included: nobody's session is checked after it.
 */
const publishEverything = (db: Db) => publishStaffDirectoryV24(db, { enableStaffAuthentication: true })

async function makeReady(db: Db, stillAllowed: () => void): Promise<string | null> {
  // A desktop that joined has its staff and settings from the first one.
  const link = tenderPolicyAuthorityV24(db).editable && openLink(db)
  // Where no pass runs no renewal arrives: as a managed desktop it would turn its cashiers away tomorrow.
  if (!link || isSyncStopped(db)) return null
  // Before the first pass nothing says yet whether the settings go along.
  if (!sharingLocalV24(db)) await refreshCloudSharingV24(link)
  if (!existingManagedStaffContextV24(db) && !(isDirectoryPublished(db) && areCredentialsPublished(db)))
    return (await publishEverything(db)).ok ? null : 'Employee directory needs review before joining can complete'
  // Without them no other computer can join. Where a restore has lost them here, the cloud has them.
  if (sharesSettings(db) && !isConfigured(db) && !(await refreshBusinessConfigurationV24(link)).ready)
    await publishSharedConfigurationV24(db, {}, stillAllowed)
  return null
}

let primaryStaffSetupInFlightV24: Promise<string | null> | undefined

/** Sees to it that employees can join, and answers what stands in the way. Callers share a run that is under way. */
export function ensurePrimaryDesktopStaffReadyV24(db: Db, stillAllowed: () => void): Promise<string | null> {
  primaryStaffSetupInFlightV24 ??= makeReady(db, stillAllowed)
    .catch((error) => {
      logFault('staff publication', error)
      return messageOf(error).slice(0, 180)
    })
    .finally(() => {
      primaryStaffSetupInFlightV24 = undefined
    })
  return primaryStaffSetupInFlightV24
}

/** After the owner has chosen what to share, whatever that is. It answers a warning, and never fails. */
export async function publishAfterSharingChange(db: Db): Promise<string | null> {
  await primaryStaffSetupInFlightV24
  if (existingManagedStaffContextV24(db)) return null
  const needsReview = 'The staff directory changed. Connect the first Desktop again to reconcile the employees.'
  return publishEverything(db).then(({ ok }) => (ok ? null : needsReview), messageOf)
}
