import type { Db } from '../../db/sql.ts'
import { asText, isRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { deviceCall, openLink } from '../../sync/transport.ts'
import { bodyOf } from './branches.ts'

/** The server leaves out what it doesn't know, or writes it as empty, zero or false. */
const known = (value: unknown) => asText(value || '') || null

const deviceOf = (device: Untrusted) => ({
  deviceId: known(device.device_id) ?? '',
  branchId: known(device.branch_id) ?? '',
  name: known(device.name) ?? 'Quillmart device',
  platform: known(device.platform) ?? 'unknown',
  status: known(device.status) ?? 'offline',
  current: Boolean(device.current),
  appVersion: known(device.app_version),
  lastSeenAt: known(device.last_seen_at),
  lastSyncAt: known(device.last_sync_at),
  lastErrorCode: known(device.last_error_code),
  recoveryState: known(device.recovery_state),
  revokedAt: known(device.revoked_at),
})

type ConnectedDevice = ReturnType<typeof deviceOf>

export const devicesIn = ({ devices }: Untrusted): ConnectedDevice[] =>
  (Array.isArray(devices) ? devices.filter(isRecord) : [])
    .map(deviceOf)
    .filter(({ deviceId, branchId }) => deviceId && branchId)

/** Every desktop and phone of the business, as the cloud knows them now. Nothing of it is kept here. */
export async function listConnectedDevicesV24(db: Db): Promise<ConnectedDevice[]> {
  const link = openLink(db)
  if (!link) throw new Error('Connect this device to Quillmart Sync before viewing connected devices')
  return devicesIn(bodyOf(await deviceCall(link, '/sync/devices'), 'Device directory failed'))
}
