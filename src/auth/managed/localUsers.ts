import { randomBytes } from 'node:crypto'
import { now, sqlTime } from '../../db/clock.ts'
import { mapId } from '../../db/globalIds.ts'
import { all, type Db, get, insert, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { REMOTE_STAFF_USERNAME } from '../users.ts'
import { isCount, type StaffMember } from './packages.ts'
import type { RecipientState } from './state.ts'

/* Every sale and every entry names a row of `users`: so each signed member has one, under its staff id. */

const signedColumns = ['full_name', 'username', 'role', 'is_active'] as const

/** The next id in `users`. That of a deleted user is never given again. */
function reserveId(db: Db, staffId: string): number {
  const id = value<number>(
    db,
    `SELECT MAX(IFNULL(MAX(id), 0), IFNULL((SELECT seq FROM sqlite_sequence WHERE name = 'users'), 0)) + 1.0 FROM users`,
  )
  if (!isCount(id, 1)) throw new Error('Cannot reserve a safe local staff identity')
  if (value(db, 'SELECT 1 FROM sync_entity_map WHERE global_id = ?', staffId))
    throw new Error('Canonical staff identity has an existing incompatible local mapping')
  if (mapId(db, 'staff', id)) throw new Error('Reserved staff identity has an existing local mapping')
  return id
}

function addUser(db: Db, { staff_id: staffId, full_name, username, role, is_active }: StaffMember): number {
  const id = reserveId(db, staffId)
  const time = sqlTime()
  // Before the row, whose trigger would else give it another global id.
  insert(db, 'sync_entity_map', { entity_type: 'staff', local_id: String(id), global_id: staffId, created_at: time })
  insert(db, 'users', {
    id,
    full_name,
    username,
    role,
    is_active,
    // No password gives this hash.
    password_hash: randomBytes(64).toString('hex'),
    password_salt: randomBytes(16).toString('hex'),
    created_at: time,
    updated_at: time,
  })
  if (mapId(db, 'staff', id) !== staffId) throw new Error('Canonical staff identity was not retained')
  return id
}

/** Only what the cloud has changed: the owner's edit here, a dismissal above all, stands until it is published. */
function takeChanges(db: Db, id: number, member: StaffMember, before: StaffMember | undefined): void {
  const changed = signedColumns.filter((column) => member[column] !== before?.[column])
  if (changed.length === 0) return
  update(db, 'users', id, {
    ...Object.fromEntries(changed.map((column) => [column, member[column]])),
    ...(changed.includes('is_active') && { deactivated_at: member.is_active ? null : now().toISOString() }),
    updated_at: sqlTime(),
  })
}

/**
 * Closes an account that was added here under a name which the business has given to somebody else. Its new name keeps
 * it out of the list of accounts and of what is published; its history stays.
 */
export function closeDuplicate(db: Db, id: number): void {
  const details = get(db, 'SELECT full_name AS fullName, username FROM users WHERE id = ?', id)
  tx(db, () => {
    update(db, 'users', id, {
      username: `${REMOTE_STAFF_USERNAME}${id}`,
      is_active: false,
      deactivated_at: now().toISOString(),
      updated_at: sqlTime(),
    })
    audit(db, { user: null, action: 'USER_DUPLICATE_CLOSED', type: 'user', id, details })
  })
}

interface KnownStaff {
  /** The local user of each staff id, once a package has been installed. */
  readonly userIds: RecipientState['userIds']
  /** The member as the package before this one had it. */
  readonly before: StaffMember | undefined
}

/** Answers the member's local id. */
export function keepLocalUser(db: Db, member: StaffMember, { userIds, before }: KnownStaff): number {
  const boundId = userIds?.[member.staff_id]
  const [id, second] = all<{ id: number }>(
    db,
    `SELECT u.id FROM sync_entity_map m JOIN users u ON u.id = CAST(m.local_id AS INTEGER)
     WHERE m.entity_type = 'staff' AND m.global_id = ?`,
    member.staff_id,
  ).map((user) => user.id)
  if (second !== undefined) throw new Error('Canonical staff identity has conflicting local mappings')
  if (boundId !== undefined && id !== boundId)
    throw new Error('Protected staff identity binding conflicts with local mapping')
  const namesake = value<number>(
    db,
    'SELECT id FROM users WHERE username = ? COLLATE NOCASE AND id IS NOT ?',
    member.username,
    id,
  )
  if (namesake !== undefined) {
    // Before the first package people still work here with local accounts. After it one without a binding is nobody's.
    if (!userIds || Object.values(userIds).includes(namesake))
      throw new Error('Staff username belongs to another local identity; resolve the canonical mapping first')
    closeDuplicate(db, namesake)
  }
  if (id === undefined) return addUser(db, member)
  takeChanges(db, id, member, before)
  return id
}
