import type { conversionRecord, unitRecord } from '../../business/units/tables.ts'
import { sqlTime } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24, localId } from '../../db/globalIds.ts'
import { type Db, insert, update, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { guardIncomingMasterVersion, masterVersion, recordMasterVersion } from '../../journal/masterVersions.ts'
import { isChangedHereAfter } from './history.ts'
import { insertArrived } from './mapping.ts'
import { referredTo } from './masterData.ts'
import { eventTime, optionalNumber } from './payload.ts'

/** Applies another device's change of a unit or of what it holds of a product; false for any other event. */
export function applyUnitEventV3(db: Db, event: SyncEventEnvelope): boolean {
  if (event.entity_type !== 'unit' && event.entity_type !== 'product_unit_conversion') return false
  if (guardIncomingMasterVersion(db, event, masterVersion(db, event.entity_type, event.entity_id) ?? 0)) return true
  if (event.entity_type === 'unit') applyUnit(db, event)
  else applyConversion(db, event)
  recordMasterVersion(db, event)
  return true
}

const unitOfAlias = (db: Db, globalId: string) =>
  value<number>(db, 'SELECT local_unit_id FROM v2_unit_global_aliases WHERE global_id = ?', globalId)

const unitCalled = (db: Db, name: string) => value<number>(db, 'SELECT id FROM units WHERE name = ?', name)

function applyUnit(db: Db, event: SyncEventEnvelope<typeof unitRecord.payload>): void {
  const { entity_id: globalId, payload } = event
  const name = asText(payload.name)
  if (!name.trim()) throw new Error('INVALID_SYNC_UNIT_NAME')
  const state = { name, symbol: asText(payload.symbol) || null, is_active: asNumber(payload.is_active ?? 1) }
  const namesake = unitCalled(db, name)

  const own = localId(db, 'unit', globalId)
  const id = own ?? unitOfAlias(db, globalId)
  if (id !== undefined) {
    const known = value<string>(db, 'SELECT name FROM units WHERE id = ?', id)
    if (known === undefined) throw new Error('MISSING_UNIT')
    // Two devices once called the same thing by one name; a later name of one of them is not the other's.
    if (own === undefined && known.toLowerCase() !== name.toLowerCase()) throw new Error('UNIT_ALIAS_RENAME_CONFLICT')
    if (namesake !== undefined && namesake !== id) throw new Error('UNIT_NAME_CONFLICT')
    update(db, 'units', id, { ...state, updated_at: sqlTime() })
  } else if (namesake !== undefined) {
    insert(db, 'v2_unit_global_aliases', { global_id: globalId, local_unit_id: namesake, created_at: sqlTime() })
  } else {
    insertArrived(db, event, 'units', { ...state, created_at: eventTime(event), updated_at: eventTime(event) })
  }
}

function applyConversion(db: Db, event: SyncEventEnvelope<typeof conversionRecord.payload>): void {
  const { entity_type: type, payload } = event
  const productId = referredTo(db, 'product', payload.product_id)
  const unitGlobalId = asText(payload.unit_id)
  // A desktop that joined later never tells of the units that it was set up with, yet it names them by its own ids.
  const unitId =
    localId(db, 'unit', unitGlobalId) ?? unitOfAlias(db, unitGlobalId) ?? unitCalled(db, asText(payload.display_unit))
  if (unitId === undefined) throw new Error('MISSING_UNIT')
  const state = {
    product_id: productId,
    unit_id: unitId,
    factor_to_base: asNumber(payload.factor_to_base),
    selling_price: optionalNumber(payload.selling_price),
    is_active: asNumber(payload.is_active ?? 1),
  }
  const write = (id: number) => update(db, 'product_unit_conversions', id, { ...state, updated_at: sqlTime() })

  const own = localId(db, type, event.entity_id)
  const twin = value<number>(
    db,
    'SELECT id FROM product_unit_conversions WHERE product_id = ? AND unit_id = ?',
    productId,
    unitId,
  )
  if (own !== undefined) write(own)
  else if (twin === undefined) {
    const time = eventTime(event)
    insertArrived(db, event, 'product_unit_conversions', { ...state, created_at: time, updated_at: time })
  }
  // A product has one row for each unit. Of two that were made apart, the later change counts.
  else if (!isChangedHereAfter(db, ensureEntityGlobalIdV24(db, type, twin), event)) write(twin)
}
