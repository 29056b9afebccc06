import { type Db, tx, value } from '../../db/sql.ts'
import {
  assertCurrent,
  type LeaseRule,
  offlineStaffDirectoryV24,
  readPackage,
  type StaffPackage,
  storedPackage,
} from './authority.ts'
import { cacheBusinessConfigurationAuthorityV24 } from './configuration.ts'
import type { SignedAuthority } from './envelope.ts'
import { keepLocalUser } from './localUsers.ts'
import { enableManagedMode, hasSharedStaffMarker, isManaged, managedStaffContextV24 } from './marker.ts'
import { assertHashes, assertMembers, isCount, isSameMember, type StaffCredential } from './packages.ts'
import { type ManagedStaffContext, nowMs, openOwn, readState, saveState } from './state.ts'
import { replaceVerifiers } from './verifiers.ts'

export interface Installed {
  readonly count: number
  /** This very package was installed already. */
  readonly replay: boolean
}

/** The cloud signs what it can read, the header: the sealed part must say the same of everybody. */
function openCredentials(context: ManagedStaffContext, { envelope, header }: StaffPackage): readonly StaffCredential[] {
  const opened = openOwn(context, envelope, 'Offline staff transport key is invalid')
  assertMembers(opened)
  const credentials = opened as readonly StaffCredential[]
  const { members } = header
  if (members.length !== opened.length || !opened.every((one, at) => members[at] && isSameMember(one, members[at])))
    throw new Error('Offline staff credential identity mismatch')
  assertHashes(credentials)
  return credentials
}

function applyOfflineStaffProvisioningV24(context: ManagedStaffContext, offered: unknown, rule: LeaseRule): Installed {
  const state = readState(context)
  const staffPackage = readPackage(state, offered)
  const { header, digest } = staffPackage
  const { revision, issuedAt, expiresAt, members } = header
  const { payload, signature } = offered as SignedAuthority
  assertCurrent(context, state, header, rule)
  if (digest === state.digest) {
    if (state.blocked) throw new Error('Offline staff authority requires a renewed package')
    if (!state.signed) saveState(context, { signed: { payload, signature } })
    return { count: members.length, replay: true }
  }
  const isLater = issuedAt > (state.lastIssuedAt ?? 0) && expiresAt >= (state.lastExpiresAt ?? 0)
  if (revision === state.revision && !isLater) throw new Error('Offline staff revision conflict or renewal rollback')
  replaceVerifiers(context.db, openCredentials(context, staffPackage), digest)
  saveState(context, {
    revision,
    digest,
    signed: { payload, signature },
    blocked: false,
    lastIssuedAt: issuedAt,
    lastExpiresAt: expiresAt,
    lastClock: Math.max(nowMs(), state.lastClock),
  })
  return { count: members.length, replay: false }
}

function bindOfflineStaffUsersV24(
  context: ManagedStaffContext,
  bindings: readonly (readonly [string, number])[],
): void {
  const ids = bindings.map(([, id]) => id)
  if (!ids.every((id) => isCount(id, 1)) || new Set(ids).size !== ids.length)
    throw new Error('Offline staff local identity bindings are invalid')
  const { userIds = {} } = readState(context)
  if (bindings.some(([staffId, id]) => (userIds[staffId] ?? id) !== id))
    throw new Error('Offline staff local identity binding changed')
  if (bindings.some(([staffId]) => !userIds[staffId]))
    saveState(context, { userIds: { ...userIds, ...Object.fromEntries(bindings) } })
}

/** All of a package or nothing. The first one makes the desktop a managed one, for good. */
export function installManagedStaffPackageV24(
  context: ManagedStaffContext,
  signed: unknown,
  rule: LeaseRule = 'lease in force',
): Installed {
  return tx(context.db, () => {
    const state = readState(context)
    const earlier = state.signed ? storedPackage(state).header.members : []
    const before = new Map(earlier.map((member) => [member.staff_id, member]))
    // A replacement for a lost computer begins without bindings, though its restored vault lets no local account work.
    const wasManaged = value(context.db, 'SELECT 1 FROM offline_staff_vault_v24 LIMIT 1') !== undefined
    const userIds = state.userIds ?? (wasManaged ? {} : undefined)
    const installed = applyOfflineStaffProvisioningV24(context, signed, rule)
    const bindings = offlineStaffDirectoryV24(context).map((member) => {
      const known = { userIds, before: before.get(member.staff_id) }
      return [member.staff_id, keepLocalUser(context.db, member, known)] as const
    })
    bindOfflineStaffUsersV24(context, bindings)
    // Before the commit. A crash between the two locks everybody out until the next refresh; the other order would leave
    // shared staff on a desktop that still takes local passwords.
    enableManagedMode(context)
    return installed
  })
}

/**
 * Call before a backup takes the database's place, and the answer with the restored one. The staff of today are
 * installed over the backup's, which the marker refuses: else nobody could sign in until the cloud can be reached.
 */
export function keepSharedStaff(live: Db): (restored: Db) => void {
  const context = hasSharedStaffMarker() && managedStaffContextV24(live)
  if (!context || !isManaged(context)) return () => {}
  const { signed, configuration, blocked } = readState(context)
  return (db) => {
    if (blocked) return
    const restored = { ...context, db }
    try {
      tx(db, () => {
        if (configuration) cacheBusinessConfigurationAuthorityV24(restored, configuration.signed)
        installManagedStaffPackageV24(restored, signed, 'lease may be over')
      })
    } catch (error) {
      // The restore stands all the same, and the next sign-in asks the cloud.
      console.error('Quillmart shared staff after a restore:', error)
    }
  }
}
