import { invalidateOfflineStaffAuthorityV24 } from '../../auth/managed/authority.ts'
import { type Installed, installManagedStaffPackageV24 } from '../../auth/managed/install.ts'
import { confirmClock, managedStaffContextV24 } from '../../auth/managed/marker.ts'
import { createOfflineStaffRecipientV24, hasRecipient, nowMs } from '../../auth/managed/state.ts'
import { holdDatabase } from '../../db/hold.ts'
import type { Db } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import { identity } from '../../journal/outbox.ts'
import type { PassStep } from '../../sync/pass.ts'
import { openLink, request, send } from '../../sync/transport.ts'

type SharedStaffAccessResult =
  | ({ readonly ready: true } & Installed)
  | {
      readonly ready: false
      readonly prepared?: false
      readonly offline?: true
      readonly workspaceChanged?: true
      readonly pendingOwnerPublication?: true
    }

/** The cloud's words for a package that must no longer be used. */
const withdrawals: ReadonlySet<string> = new Set([
  'staff_provisioning_refresh_required',
  'staff_provisioning_expired',
  'staff_auth_credentials_incomplete',
  'staff_auth_credentials_unavailable',
])

/** Registers this desktop's key at the cloud, so that staff can be sealed to it. */
export async function prepareSharedStaffAccessV24(db: Db) {
  const link = openLink(db)
  if (!link) throw new Error('Connect this business before preparing shared staff')
  const trust = await send(link, '/staff-provisioning/trust')
  if (!trust.ok) throw new Error(`Shared staff provisioning is unavailable: ${trust.error || trust.status}`)
  const context = managedStaffContextV24(db)
  const trustedKey = asText(trust.body.publicKey)
  const body = createOfflineStaffRecipientV24(context, trustedKey)
  const registered = await send(link, '/staff-provisioning/key', { body })
  if (!registered.ok || registered.body.publicKey !== trustedKey)
    throw new Error('Shared staff recipient could not be securely registered')
  return { ready: false, pendingOwnerPublication: true, deviceId: context.scope.deviceId } as const
}

/** Installs the package that the cloud holds for this desktop. A new one ends every session. */
export async function refreshSharedStaffAccessV24(db: Db): Promise<SharedStaffAccessResult> {
  if (!hasRecipient(db)) return { ready: false, prepared: false }
  const link = openLink(db)
  if (!link) return { ready: false, offline: true }
  const isHeld = holdDatabase(db)
  const { ok, status, error, body, time } = await request(link, '/staff-provisioning')
  if (!isHeld()) return { ready: false, workspaceChanged: true }
  const context = managedStaffContextV24(db)
  if (!ok) {
    if (withdrawals.has(error)) invalidateOfflineStaffAuthorityV24(context)
    if (error === 'staff_provisioning_pending') return { ready: false, pendingOwnerPublication: true }
    throw new Error(`Shared staff access needs attention: ${error || status}`)
  }
  if (asNumber(body.data_epoch) !== context.scope.dataEpoch)
    throw new Error('Staff provisioning epoch differs from this workspace')
  const { signed } = body
  confirmClock(context, link.serverUrl, { signed, time })
  return { ready: true, ...installManagedStaffPackageV24(context, signed) }
}

const REFRESH_EVERY = 60_000
let lastSharedStaffRefresh: { readonly key: string; readonly time: number } | undefined

/**
 * Once a minute, also after a failure. The staff come before what they did, or it would be put down to a stranger for
 * good; and after the push, so that what was sold here leaves under the authority of that hour.
 */
export const staffAccessStep: PassStep = {
  stage: 'beforePull',
  async run({ db }) {
    const [key, time] = [JSON.stringify(identity(db)), nowMs()]
    const last = lastSharedStaffRefresh
    if (last?.key === key && Math.abs(time - last.time) <= REFRESH_EVERY) return
    lastSharedStaffRefresh = { key, time }
    await refreshSharedStaffAccessV24(db)
  },
}
