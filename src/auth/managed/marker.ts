import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { writeWhole } from '../../db/files.ts'
import { type InstallationIdentity, installationIdentity, isSameIdentity } from '../../db/identity.ts'
import { getDatabasePath } from '../../db/open.ts'
import { hasTable } from '../../db/schema.ts'
import { type Db, value } from '../../db/sql.ts'
import { readPackage } from './authority.ts'
import { scopeOf } from './packages.ts'
import {
  type AuthorityWatermark,
  CLOCK_SAVED_EVERY,
  CLOCK_TOLERANCE,
  forgetLaterClock,
  hasRecipient,
  type ManagedStaffContext,
  nowMs,
  offlineStaffAuthorityWatermarkV24,
  readState,
} from './state.ts'
import { assertProtectedStorage, keepingOpened, protect, unprotect } from './storage.ts'

/**
 * A sealed file beside the database, and in no backup. Once it stands only the cloud's staff sign in, for good: neither
 * an edit of the database nor an older copy of it brings local passwords or a dismissed employee back.
 */
interface SharedStaffMarker {
  readonly version: 1
  readonly scope: InstallationIdentity
  readonly watermark: AuthorityWatermark
  /** When it was last found in order. */
  readonly lastWall: number
  /** The cloud's address, whose clock alone may overrule this computer's. Markers of earlier versions lack it. */
  readonly server?: string | null
}

const markerPath = () => `${getDatabasePath()}.shared-staff.bin`
const openMarker = keepingOpened(unprotect<SharedStaffMarker>)

export const hasSharedStaffMarker = () => existsSync(markerPath())

const readMarker = (db: Db) => (hasSharedStaffMarker() ? openMarker(db, readFileSync(markerPath())) : undefined)

function writeMarker(marker: SharedStaffMarker): void {
  const sealed = protect(marker)
  writeWhole(markerPath(), (temporary) => writeFileSync(temporary, sealed, { mode: 0o600 }))
}

const enrolledServer = (db: Db) =>
  value<string | null>(db, 'SELECT server_url FROM v2_sync_enrollment WHERE id = 1') ?? null

const isAhead = ({ lastWall }: SharedStaffMarker, time: number) => time + CLOCK_TOLERANCE < lastWall

function assertClock(marker: SharedStaffMarker, time: number): void {
  if (isAhead(marker, time)) throw new Error('Shared staff clock rollback')
}

/** For work with the vault, whether the desktop is managed or not. */
export function managedStaffContextV24(db: Db, scope = installationIdentity(db)): ManagedStaffContext {
  assertProtectedStorage()
  return { db, scope }
}

/** None where people sign in with local passwords. What the marker says is not looked at here: ask `isManaged`. */
export function existingManagedStaffContextV24(db: Db): ManagedStaffContext | undefined {
  if (hasSharedStaffMarker()) return { db, scope: installationIdentity(db) }
  if (value(db, 'SELECT 1 FROM offline_staff_vault_v24 LIMIT 1'))
    throw new Error('Shared staff marker is missing; recover protected access')
  return undefined
}

/** False without a marker. One that doesn't fit the vault or the clock is a failure. */
export function isManaged(context: ManagedStaffContext): boolean {
  const marker = readMarker(context.db)
  if (!marker) return false
  if (marker.version !== 1 || !isSameIdentity(marker.scope, context.scope))
    throw new Error('Shared staff workspace identity mismatch')
  if (!isDeepStrictEqual(marker.watermark, offlineStaffAuthorityWatermarkV24(readState(context))))
    throw new Error('Shared staff authority watermark mismatch; refresh protected access')
  const time = nowMs()
  assertClock(marker, time)
  if (time - marker.lastWall >= CLOCK_SAVED_EVERY)
    writeMarker({ ...marker, server: marker.server ?? enrolledServer(context.db), lastWall: time })
  return true
}

function assertNoOlderConfiguration(before: AuthorityWatermark, after: AuthorityWatermark): void {
  const [held, next] = [before.configurationRevision ?? 0, after.configurationRevision ?? 0]
  if (next < held || (next === held && after.configurationDigest !== before.configurationDigest))
    throw new Error('Shared staff configuration authority rollback; refresh shared configuration')
}

/** Call after every change of the package or the bindings: until then nobody can work. */
export function enableManagedMode(context: ManagedStaffContext): void {
  const before = readMarker(context.db)
  const time = nowMs()
  if (before) assertClock(before, time)
  const watermark = offlineStaffAuthorityWatermarkV24(readState(context))
  const server = before?.server ?? enrolledServer(context.db)
  const marker = {
    version: 1,
    scope: scopeOf(context.scope),
    watermark,
    server,
    lastWall: before?.lastWall ?? 0,
  } as const
  if (before) assertNoOlderConfiguration(before.watermark, watermark)
  if (!isDeepStrictEqual(marker, before) || time - marker.lastWall >= CLOCK_SAVED_EVERY)
    writeMarker({ ...marker, lastWall: Math.max(time, marker.lastWall) })
}

/** While the clock is set back no change of the vault can be vouched for. */
export function canRenewMarker(db: Db): boolean {
  const marker = readMarker(db)
  return !marker || !isAhead(marker, nowMs())
}

/**
 * Call once a configuration has been cached and committed: until then nobody can work. It vouches for no other package
 * than the marker names, or an older database would get its dismissed staff back with the next settings.
 */
export function renewMarker(db: Db): void {
  const context = existingManagedStaffContextV24(db)
  if (context && readMarker(db)?.watermark.digest === readState(context).digest) enableManagedMode(context)
}

/** Call after an enrolment, the one way to another server: an address that is edited in the database counts for nothing. */
export function sealServer(db: Db): void {
  const marker = readMarker(db)
  if (marker) writeMarker({ ...marker, server: enrolledServer(db) })
}

/**
 * A clock that once stood in the future would keep everybody out until that time has come. Where the cloud's own clock
 * agrees with this one, the later times that were seen here were wrong. `answer` must bring a package that the cloud has
 * signed, though it may be the installed one.
 */
export function confirmClock(
  context: ManagedStaffContext,
  serverUrl: string,
  answer: { readonly signed: unknown; readonly time: number },
): void {
  const time = nowMs()
  const marker = readMarker(context.db)
  const isFromCloud = (marker?.server ?? serverUrl) === serverUrl
  if (!isFromCloud || !(Math.abs(answer.time - time) <= CLOCK_TOLERANCE)) return
  readPackage(readState(context), answer.signed)
  forgetLaterClock(context, time)
  if (marker && isAhead(marker, time)) writeMarker({ ...marker, lastWall: time })
}

/** Under the marker, a backup that knows no shared staff would let nobody in, and could not even fetch them. */
export function assertBackupFitsMarker(backup: Db): void {
  if (!hasSharedStaffMarker() || (hasTable(backup, 'offline_staff_recipient_v24') && hasRecipient(backup))) return
  throw new Error(
    'This backup was made before shared staff access was set up on this computer and cannot be restored here. Choose a newer one.',
  )
}
