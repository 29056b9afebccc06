import { sqlTime } from '../../db/clock.ts'
import { joinGlobalId, localId } from '../../db/globalIds.ts'
import { all, type Db, insert, run, type SqlValue, update, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { SyncEntityType, SyncEventEnvelope, SyncEventType } from '../../journal/events.ts'
import { guardIncomingMasterVersion, masterVersion, recordMasterVersion } from '../../journal/masterVersions.ts'
import { hasOutboxEvent, insertOutbox } from '../../journal/outbox.ts'

/** Tells of the units that stood before the desktop joined the others. Whoever calls holds the transaction. */
export function seedUnitsV3(db: Db): void {
  const announce = (
    entityType: SyncEntityType,
    eventType: SyncEventType,
    rows: readonly Record<string, SqlValue>[],
  ) => {
    for (const { entityId, createdAt, ...payload } of rows) {
      const id = String(entityId)
      run(
        db,
        'INSERT OR IGNORE INTO v2_entity_versions (entity_type, entity_id, entity_version, updated_at) VALUES (?, ?, 1, ?)',
        entityType,
        id,
        sqlTime(),
      )
      if (hasOutboxEvent(db, entityType, id, eventType)) continue
      insertOutbox(db, {
        entityType,
        entityId: id,
        eventType,
        operation: 'CREATE',
        entityVersion: 1,
        occurredAt: asText(createdAt),
        payload,
      })
    }
  }
  announce(
    'unit',
    'unit.created',
    all(
      db,
      `SELECT unit.global_id AS entityId, u.created_at AS createdAt, u.name, u.symbol, u.is_active
       FROM units u ${joinGlobalId('unit', 'u.id')} ORDER BY u.id`,
    ),
  )
  announce(
    'product_unit_conversion',
    'product_unit_conversion.created',
    all(
      db,
      `SELECT product_unit_conversion.global_id AS entityId, c.created_at AS createdAt, product.global_id AS product_id,
         unit.global_id AS unit_id, u.name AS display_unit, c.factor_to_base, c.selling_price, c.is_active
       FROM product_unit_conversions c JOIN units u ON u.id = c.unit_id
       ${joinGlobalId('product_unit_conversion', 'c.id')}
       ${joinGlobalId('product', 'c.product_id')}
       ${joinGlobalId('unit', 'c.unit_id')}
       ORDER BY c.id`,
    ),
  )
}

/**
 * Applies another device's change of a unit or of what it holds of a product; false for any other event. It runs in
 * the transaction of the apply, with capture switched off.
 */
export function applyUnitEventV3(db: Db, event: SyncEventEnvelope): boolean {
  if (event.entity_type !== 'unit' && event.entity_type !== 'product_unit_conversion') return false
  if (guardIncomingMasterVersion(db, event, masterVersion(db, event.entity_type, event.entity_id) ?? 0)) return true
  if (event.entity_type === 'unit') applyUnit(db, event)
  else applyConversion(db, event)
  recordMasterVersion(db, event)
  return true
}

function applyUnit(db: Db, { entity_id: globalId, payload, occurred_at }: SyncEventEnvelope): void {
  const name = asText(payload.name)
  if (!name.trim()) throw new Error('INVALID_SYNC_UNIT_NAME')
  const symbol = asText(payload.symbol) || null
  const isActive = asNumber(payload.is_active ?? 1)
  const named = value<number>(db, 'SELECT id FROM units WHERE name = ?', name)

  const own = localId(db, 'unit', globalId)
  const id = own ?? unitOfAlias(db, globalId)
  if (id !== undefined) {
    const known = value<string>(db, 'SELECT name FROM units WHERE id = ?', id)
    if (known === undefined) throw new Error('MISSING_UNIT')
    // Two devices once called the same thing by one name; a later name of one of them is not the other's.
    if (own === undefined && known.toLowerCase() !== name.toLowerCase()) throw new Error('UNIT_ALIAS_RENAME_CONFLICT')
    if (named !== undefined && named !== id) throw new Error('UNIT_NAME_CONFLICT')
    update(db, 'units', id, { name, symbol, is_active: isActive, updated_at: sqlTime() })
  } else if (named !== undefined) {
    insert(db, 'v2_unit_global_aliases', { global_id: globalId, local_unit_id: named, created_at: sqlTime() })
  } else {
    const time = storedTime(occurred_at)
    insert(db, 'units', {
      id: reserveId(db, 'units', 'unit', globalId),
      name,
      symbol,
      is_active: isActive,
      created_at: time,
      updated_at: time,
    })
  }
}

function applyConversion(db: Db, { entity_id: globalId, payload, occurred_at }: SyncEventEnvelope): void {
  const productId = localId(db, 'product', asText(payload.product_id))
  if (productId === undefined) throw new Error('MISSING_PRODUCT')
  const unitGlobalId = asText(payload.unit_id)
  const unitId = localId(db, 'unit', unitGlobalId) ?? unitOfAlias(db, unitGlobalId)
  if (unitId === undefined) throw new Error('MISSING_UNIT')
  const state = {
    product_id: productId,
    unit_id: unitId,
    factor_to_base: asNumber(payload.factor_to_base),
    selling_price: payload.selling_price == null ? null : asNumber(payload.selling_price),
    is_active: asNumber(payload.is_active ?? 1),
  }
  const id = localId(db, 'product_unit_conversion', globalId)
  if (id !== undefined) {
    update(db, 'product_unit_conversions', id, { ...state, updated_at: sqlTime() })
  } else {
    const time = storedTime(occurred_at)
    insert(db, 'product_unit_conversions', {
      ...state,
      id: reserveId(db, 'product_unit_conversions', 'product_unit_conversion', globalId),
      created_at: time,
      updated_at: time,
    })
  }
}

function unitOfAlias(db: Db, globalId: string): number | undefined {
  return value(db, 'SELECT local_unit_id FROM v2_unit_global_aliases WHERE global_id = ?', globalId)
}

/** The next local id, bound to the global one before the row exists: else the row would get a new global id. */
function reserveId(
  db: Db,
  table: 'units' | 'product_unit_conversions',
  type: SyncEntityType,
  globalId: string,
): number {
  const id = value<number>(db, `SELECT COALESCE(MAX(id), 0) + 1 FROM ${table}`) ?? 1
  insert(db, 'sync_entity_map', { entity_type: type, local_id: String(id), global_id: globalId, created_at: sqlTime() })
  return id
}

function storedTime(occurredAt: string): string {
  return occurredAt.replace('T', ' ').replace('Z', '')
}
