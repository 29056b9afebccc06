import { joinGlobalId, mapped, maybeUnmapped, mintGlobalId, unmapped } from '../db/globalIds.ts'
import { ensureTrigger } from '../db/schema.ts'
import { all, type Db, run, tx, update, value } from '../db/sql.ts'
import { entityOf, type SyncEntityType, type SyncEventType, type SyncOperation } from './events.ts'
import { insertOutbox } from './outbox.ts'

/** The names of an event's fields, each with the SQL text of its value, in the order of the wire. */
type PayloadSql = Readonly<Record<string, string>>

/** Columns of the row that travel under their own names. */
export const columns = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, `NEW.${name}`])) as Record<Name, string>

/** A type under which the row gets a global id, or a type with the local id of another row. */
type Minted = SyncEntityType | readonly [type: SyncEntityType, id: string]

/** One kind of change in a business table and the event that it becomes. SQL texts read the row as NEW and OLD. */
export interface Capture {
  readonly trigger: string
  /** "INSERT ON products" or "UPDATE OF name, sku ON products": an assignment counts, also one of the same value. */
  readonly after: string
  readonly when?: string
  readonly event: SyncEventType
  /** Where the row decides which of an entity's events it is. */
  readonly eventSql?: string
  /** The local id of what the event tells of, unless it is the row's own. */
  readonly id?: string
  /** The global ids that are made where there is none; the entity's own, if nothing is said. */
  readonly mints?: readonly Minted[]
  /** CREATE and UPDATE are changes of shared records, whose versions are counted; every other operation is a fact. */
  readonly operation: SyncOperation
  /** The user who acted. */
  readonly actor?: string
  /** When it happened; now, if nothing is said. */
  readonly at?: string
  /**
   * Local ids of other rows that must have a global id, or there is no event. The payload reads each under its type:
   * "sale.global_id".
   */
  readonly needs?: Partial<Record<SyncEntityType, string>>
  /** Further joins that the payload reads. Each must find its row by an index: this runs within every sale. */
  readonly joins?: string
  readonly payload: PayloadSql
}

/** The global id of a row that an event names, or no value. */
export const globalId = (type: string, id: string) =>
  `(SELECT m.global_id FROM sync_entity_map m WHERE ${mapped('m', type, id)})`

function mint(minted: Minted, from: string, when: string): string {
  const [type, id] = typeof minted === 'string' ? [minted, 'NEW.id'] : minted
  return `INSERT INTO sync_entity_map (entity_type, local_id, global_id)
    SELECT '${type}', CAST(${id} AS TEXT), ${mintGlobalId} ${from} WHERE ${when} AND ${unmapped(type, id)};`
}

const raiseVersion = (entity: SyncEntityType, id: string, created: boolean) =>
  `INSERT INTO v2_entity_versions (entity_type, entity_id, entity_version, updated_at)
    SELECT '${entity}', m.global_id, ${created ? 1 : 2}, v2_sql_time() FROM sync_entity_map m WHERE ${mapped('m', entity, id)}
    ON CONFLICT (entity_type, entity_id) DO ${
      created ? 'NOTHING' : 'UPDATE SET entity_version = entity_version + 1, updated_at = excluded.updated_at'
    };`

const payloadJson = ({ payload }: Capture) =>
  `json_object(${Object.entries(payload)
    .map(([name, sql]) => `'${name}', ${sql}`)
    .join(', ')})`

function payloadJoins({ needs = {}, joins }: Capture): string[] {
  return [...Object.entries(needs).map(([type, local]) => joinGlobalId(type, local)), ...(joins ? [joins] : [])]
}

const eventSqlOf = ({ event, eventSql = `'${event}'` }: Capture) => eventSql
const actorSql = ({ actor }: Capture) => (actor ? globalId('staff', actor) : 'NULL')
const joinSelf = ({ event, id = 'NEW.id' }: Capture) =>
  `JOIN sync_entity_map self ON ${mapped('self', entityOf(event), id)}`

export const tableOf = ({ after }: Capture) => after.slice(after.lastIndexOf(' ') + 1)

/** What the trigger would have told of a row that it never saw. The global ids that it needs must exist. */
export function capturedPayload(db: Db, change: Capture, id: number): Record<string, unknown> {
  const rows = `${tableOf(change)} AS NEW ${payloadJoins(change).join(' ')}`
  const json = value<string>(db, `SELECT ${payloadJson(change)} FROM ${rows} WHERE NEW.id = ?`, id)
  if (json === undefined) throw new Error('Quillmart V2 identity is unavailable')
  return JSON.parse(json)
}

/** A stretch of a table, by row id. */
export interface RowRange {
  readonly after: number
  readonly until: number
}

/** The condition that the outbox never held an event of an entity: of one type, or of any. All are SQL texts. */
export const neverQueued = (entityId: string, eventType?: string) =>
  `NOT EXISTS (SELECT 1 FROM v2_sync_outbox queued
    WHERE queued.entity_id = ${entityId}${eventType ? ` AND queued.event_type = ${eventType}` : ''})`

/**
 * Queues what the trigger would have told of the rows that it never saw. Its condition must not read OLD. With
 * `unless: 'any event'` a row is passed over as soon as anything was told of it.
 */
export function captureRows(db: Db, change: Capture, range: RowRange, unless?: 'any event'): void {
  const { operation, when = 'true' } = change
  const rows = `${tableOf(change)} AS NEW CROSS ${joinSelf(change)}`
  const chosen = `NEW.rowid > ? AND NEW.rowid <= ? AND (${when})
    AND ${neverQueued('self.global_id', unless ? undefined : eventSqlOf(change))}`
  const missing = all<{ entityId: string; eventType: SyncEventType; actorId: string; at: string; json: string }>(
    db,
    `SELECT self.global_id AS entityId, ${eventSqlOf(change)} AS eventType, ${actorSql(change)} AS actorId,
       ${change.at ?? 'NULL'} AS at, ${payloadJson(change)} AS json
     FROM ${rows} ${payloadJoins(change).join(' ')} WHERE ${chosen} ORDER BY NEW.rowid`,
    range.after,
    range.until,
  )
  for (const { at, json, ...event } of missing)
    insertOutbox(db, {
      ...event,
      operation,
      entityVersion: 1,
      occurredAt: at,
      payload: JSON.parse(json),
    })
}

/** Gives the shared records among those rows their first version, where they have none. */
export function countFirstVersions(db: Db, change: Capture, range: RowRange): void {
  run(
    db,
    `INSERT OR IGNORE INTO v2_entity_versions (entity_type, entity_id, entity_version, updated_at)
     SELECT '${entityOf(change.event)}', self.global_id, 1, v2_sql_time() FROM ${tableOf(change)} AS NEW CROSS ${joinSelf(change)}
     WHERE NEW.rowid > ? AND NEW.rowid <= ?`,
    range.after,
    range.until,
  )
}

/**
 * Writes in one transaction what must not become an event of this device. The switch is a row, so that the triggers
 * can read it, and a failure takes it back with the rest.
 */
export function withoutCapture<Result>(db: Db, work: () => Result): Result {
  return tx(db, () => {
    const before = value<number>(db, 'SELECT remote_apply FROM v2_sync_apply_context WHERE id = 1')
    update(db, 'v2_sync_apply_context', 1, { remote_apply: 1 })
    const result = work()
    update(db, 'v2_sync_apply_context', 1, { remote_apply: before })
    return result
  })
}

/**
 * Writes the trigger that queues the event within the very statement that changes the row. It is silent while changes
 * of other devices are being written.
 */
export function capture(db: Db, change: Capture): void {
  const entity = entityOf(change.event)
  const { id = 'NEW.id', mints = [entity], operation } = change
  const steps = mints.map((type) => mint(type, '', 'true'))
  if (operation === 'CREATE' || operation === 'UPDATE') steps.push(raiseVersion(entity, id, operation === 'CREATE'))
  const version =
    operation === 'UPDATE'
      ? `(SELECT v.entity_version FROM v2_entity_versions v WHERE v.entity_type = '${entity}' AND v.entity_id = self.global_id)`
      : '1'
  const joins = [joinSelf(change), ...payloadJoins(change)]
  ensureTrigger(
    db,
    change.trigger,
    `AFTER ${change.after}
  WHEN (SELECT remote_apply FROM v2_sync_apply_context WHERE id = 1) = 0${change.when ? ` AND (${change.when})` : ''}
BEGIN
  ${steps.join('\n  ')}
  INSERT INTO v2_sync_outbox
      (event_id, idempotency_key, business_id, branch_id, device_id, actor_id, data_epoch, entity_type, entity_id,
       event_type, operation, entity_version, occurred_at, recorded_at, payload_json)
    SELECT ${mintGlobalId}, ${mintGlobalId}, b.business_id, b.store_id, d.local_device_id,
      ${actorSql(change)}, b.data_epoch, '${entity}', self.global_id,
      ${eventSqlOf(change)}, '${operation}', ${version},
      v2_utc_timestamp(${change.at ?? 'NULL'}), v2_utc_timestamp(NULL),
      ${payloadJson(change)}
    FROM business_identity b
    JOIN mobile_sync_state d ON d.id = 1
    ${joins.join('\n    ')}
    WHERE b.id = 1;
END`,
  )
}

/** A record that devices share and edit, with one event when it is made and one whenever it is changed. */
export interface SharedRecord {
  readonly table: string
  /** What the names of its two triggers begin with. */
  readonly triggers: string
  readonly created: SyncEventType
  readonly updated: SyncEventType
  readonly creator?: string
  readonly editor?: string
  readonly needs?: Capture['needs']
  readonly joins?: string
  readonly payload: PayloadSql
  /** The columns whose assignment is a change: those of the payload, if nothing is said. */
  readonly changes?: readonly string[]
}

export function creationOf({ table, triggers, created, creator, needs, joins, payload }: SharedRecord): Capture {
  return {
    trigger: `${triggers}_insert`,
    after: `INSERT ON ${table}`,
    event: created,
    operation: 'CREATE',
    actor: creator,
    at: 'NEW.created_at',
    needs,
    joins,
    payload,
  }
}

export function captureRecord(db: Db, record: SharedRecord): void {
  const assigned = record.changes ?? Object.keys(record.payload)
  const creation = creationOf(record)
  capture(db, creation)
  capture(db, {
    ...creation,
    trigger: `${record.triggers}_update`,
    after: `UPDATE OF ${assigned.join(', ')} ON ${record.table}`,
    event: record.updated,
    operation: 'UPDATE',
    actor: record.editor,
    at: undefined,
  })
}

/** Rows that need a global id of their own beside the ones that every mapped table gives. */
interface Identified {
  readonly trigger: string
  readonly table: string
  readonly after?: string
  readonly when?: string
  /** A row may stand for several things: a delivery on credit is a receipt and a payable. */
  readonly types: readonly [SyncEntityType, ...SyncEntityType[]]
}

/** Gives those rows their global ids, now and whenever one is written, by whomever. */
export function identify(db: Db, { trigger, table, after = 'INSERT', when = 'true', types }: Identified): void {
  const hadTrigger = ensureTrigger(
    db,
    trigger,
    `AFTER ${after} ON ${table} WHEN ${when}
BEGIN
  ${types.map((type) => mint(type, '', 'true')).join('\n  ')}
END`,
  )
  // A table read under the name NEW lets the trigger's own condition pick the rows that stand already.
  const rows = maybeUnmapped(table, 'NEW', hadTrigger)
  for (const type of types) db.exec(mint(type, `FROM ${rows}`, `(${when})`))
}
