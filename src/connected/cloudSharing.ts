/*
 * Saves a changed Cloud sharing policy in the cloud, then fetches it back, records the change and
 * publishes what follows from it. Nothing is fetched or audited unless the cloud has accepted the
 * change.
 */
import { audit } from '../gateway/audit.ts'
import { asNumber } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { type CloudSharingPolicy, refreshCloudSharingV24 } from '../sync/sharing.ts'
import { openLink, request } from '../sync/transport.ts'
import { publishAfterSharingChange } from './staff/firstDesktop.ts'

interface CloudSharingChange extends Pick<CloudSharingPolicy, 'enabled' | 'domains'> {
  /** The revision that the owner saw. */
  readonly expectedRevision: number
}

/** The cloud keeps the policy for all devices: it is saved there, and then fetched as every pass does. */
export async function updateCloudSharingV24(
  { db, session, hold }: Request,
  input: Untrusted<CloudSharingChange>,
): Promise<Partial<CloudSharingPolicy> & { setupWarning: string | null }> {
  const link = openLink(db)
  if (!link) throw new Error('Connect this business before editing Cloud sharing')
  // Taken before the request and called after it, because the workspace may change while the
  // answer is awaited. By then the cloud has already saved, as the message says.
  const stillAllowed = hold('Business workspace changed after Cloud sharing was saved')
  // Only a literal true switches sharing on, and missing domains go out as an empty object.
  const saved = await request(link, '/owner/cloud-sharing', {
    body: {
      expected_revision: asNumber(input.expectedRevision),
      enabled: input.enabled === true,
      domains: input.domains ?? {},
    },
  })
  if (!saved.ok) throw new Error(`Cloud sharing save failed: ${saved.error || saved.status}`)
  stillAllowed()
  await refreshCloudSharingV24(link)
  // Taken from the cloud's answer, so the audit entry shows what was saved, not what was asked.
  const details = { revision: saved.body.revision, enabled: saved.body.enabled }
  audit(db, { user: session.userId, action: 'CLOUD_SHARING_POLICY_UPDATED', type: 'business_settings', id: 1, details })
  return { ...saved.body, setupWarning: await publishAfterSharingChange(db) }
}
