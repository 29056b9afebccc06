import { randomUUID } from 'node:crypto'
import { REMOTE_STAFF_USERNAME } from '../../auth/users.ts'
import { sqlTime } from '../../db/clock.ts'
import { localId, mapId } from '../../db/globalIds.ts'
import { type Db, insert, run, value } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import type { Row } from './payload.ts'

/** It is inactive, and no password gives its hash. */
function unresolvedRemoteUser(db: Db): number {
  return (
    value<number>(db, 'SELECT id FROM users WHERE username = ?', REMOTE_STAFF_USERNAME) ??
    insert(db, 'users', {
      full_name: 'Remote staff (unresolved)',
      username: REMOTE_STAFF_USERNAME,
      password_hash: randomUUID(),
      password_salt: randomUUID(),
      role: 'salesperson',
      is_active: 0,
      created_at: sqlTime(),
      updated_at: sqlTime(),
    })
  )
}

/** The local row that a field of a payload names, if it has arrived. */
export function named(db: Db, type: string, globalId: unknown): number | undefined {
  return globalId ? localId(db, type, asText(globalId)) : undefined
}

/** The same where the event must wait for that row. */
export function awaited(db: Db, type: string, globalId: unknown): number {
  const id = named(db, type, globalId)
  if (id === undefined) throw new Error(`MISSING_${type.toUpperCase()}`)
  return id
}

/** The user to whom an arriving row is put down. */
export function actorLocal(db: Db, staffId: unknown): number {
  return named(db, 'staff', staffId) ?? unresolvedRemoteUser(db)
}

/** A fact happens once: it may come again under another event id, and then changes nothing. */
export const hasArrived = (db: Db, event: SyncEventEnvelope): boolean =>
  localId(db, event.entity_type, event.entity_id) !== undefined

export function addMapping(db: Db, type: string, id: number, globalId: string): void {
  insert(db, 'sync_entity_map', { entity_type: type, local_id: String(id), global_id: globalId, created_at: sqlTime() })
}

/** Gives a row a second global id, as a debt has beside its sale or delivery, unless it holds one of the type. */
export function linkUnlessMapped(db: Db, type: string, id: number, globalId: string): void {
  run(
    db,
    `INSERT INTO sync_entity_map (entity_type, local_id, global_id, created_at) VALUES (?, ?, ?, ?)
     ON CONFLICT DO NOTHING`,
    type,
    String(id),
    globalId,
    sqlTime(),
  )
}

/**
 * The local id of an arriving row. A new one is bound to the global id before the row exists: else the row's trigger
 * would give it another.
 */
export function ensureMappedLocal(db: Db, type: string, globalId: string, table: string): number {
  const known = localId(db, type, globalId)
  if (known !== undefined) return known
  let id = value<number>(db, `SELECT COALESCE(MAX(id), 0) + 1 FROM ${table}`) ?? 1
  // A deleted row keeps its mapping.
  while (mapId(db, type, id)) id++
  addMapping(db, type, id, globalId)
  return id
}

/** Writes the row that an event tells of, under the event's global id, and answers its local one. */
export function insertArrived(db: Db, event: SyncEventEnvelope, table: string, row: Row): number {
  return insert(db, table, { id: ensureMappedLocal(db, event.entity_type, event.entity_id, table), ...row })
}
