import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { getDb } from '../db/connection.ts'
import { writeWhole } from '../db/files.ts'
import type { InstallationIdentity } from '../db/identity.ts'
import { getDatabasePath } from '../db/open.ts'
import { type Db, value } from '../db/sql.ts'
import { identity } from '../journal/outbox.ts'
import { platform } from '../platform/platform.ts'
import { normalizeSyncServerUrl } from './serverUrl.ts'

/** Beside the database, so that each business has its own. It holds the sealed token and nothing around it. */
const secretPath = () => join(dirname(getDatabasePath()), 'v2-sync-device-token.bin')

/** This device's token at the sync server. A file that this user can't open on this computer counts as none. */
export function credential(): string | undefined {
  try {
    // The file first: where nothing is stored, a locked keyring must not be woken.
    const sealed = readFileSync(secretPath())
    return platform().protectedStorage.open(sealed) || undefined
  } catch {
    return undefined
  }
}

export function saveCredential(deviceToken: string): void {
  const storage = platform().protectedStorage
  if (!storage.available()) throw new Error('Secure OS credential encryption is unavailable; enrollment was not stored')
  const sealed = storage.seal(deviceToken)
  writeWhole(secretPath(), (temporary) => writeFileSync(temporary, sealed, { mode: 0o600 }))
}

export function removeCredential(): void {
  try {
    rmSync(secretPath(), { force: true })
  } catch {
    // What called for the removal has happened all the same, and the next enrolment writes over the file.
  }
}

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
