import { getDb } from '../db/connection.ts'
import type { InstallationIdentity } from '../db/identity.ts'
import { type Db, value } from '../db/sql.ts'
import { secretText } from '../gateway/secretFile.ts'
import { identity } from '../journal/outbox.ts'
import { normalizeSyncServerUrl } from './serverUrl.ts'

const deviceToken = secretText(
  'v2-sync-device-token.bin',
  'Secure OS credential encryption is unavailable; enrollment was not stored',
)

/** This device's token at the sync server. */
export const credential = (): string | undefined => deviceToken.read() || undefined
export const saveCredential = (token: string): void => deviceToken.write(token)
export const removeCredential = (): void => deviceToken.remove()

/** The enrolled server's address, or the empty text. The rule is applied at every reading: the build may have changed. */
export function server(db: Db = getDb()): string {
  const stored = value<string | null>(db, 'SELECT server_url FROM v2_sync_enrollment WHERE id = 1')?.trim()
  return stored ? normalizeSyncServerUrl(stored) : ''
}

/** What it takes to reach the sync server as this device. */
export interface ConnectedAccess extends InstallationIdentity {
  readonly serverUrl: string
  readonly deviceToken: string
}

export function connectedAccessV201(): ConnectedAccess {
  const deviceToken = credential()
  const serverUrl = server()
  const own = identity()
  if (!deviceToken || !serverUrl) throw new Error('Quillmart V2 connected enrollment is not configured')
  return { serverUrl, deviceToken, ...own }
}
