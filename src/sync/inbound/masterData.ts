import { sqlTime } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24, localId } from '../../db/globalIds.ts'
import { type Db, get, insert, type SqlValue, update } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type {
  categoryRecord,
  customerRecord,
  productRecord,
  subcategoryRecord,
  supplierRecord,
} from '../../journal/changes.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import { guardIncomingMasterVersion, masterVersion, recordMasterVersion } from '../../journal/masterVersions.ts'
import { withFreeEnding } from '../../journal/numbers.ts'
import { identity } from '../../journal/outbox.ts'
import type { SoldLine } from '../../journal/saleEvents.ts'
import { sharingLocalV24 } from '../sharing.ts'
import { isChangedHereAfter, newestState, type RecordState } from './history.ts'
import { actorLocal, awaited, ensureMappedLocal } from './mapping.ts'
import { eventTime, type Payload, type Row, sentFields } from './payload.ts'

interface Kind<Sent = Payload> {
  readonly table: string
  /** The columns that travel. Every event carries all of them, whether the record was made or edited. */
  read(db: Db, payload: Arrived<Sent>): Record<keyof Sent, SqlValue>
  /** What is written beside them into a new row, and into one that stands. */
  made(db: Db, state: RecordState): Row
  edited(db: Db, state: RecordState): Row
  /** Names and codes that only one record can have, in the table or among those alike in the column `within`. */
  readonly unique: readonly string[]
  readonly within?: string
}

const nameAndState = (payload: Payload, unnamed: string) => ({
  name: asText(payload.name || unnamed),
  is_active: asNumber(payload.is_active ?? 1),
})
const times = (state: RecordState): Row => ({ created_at: eventTime(state), updated_at: eventTime(state) })
const touched = (): Row => ({ updated_at: sqlTime() })

function madeContact(db: Db, state: RecordState): Row {
  const actor = actorLocal(db, state.actor_id)
  return { ...times(state), created_by: actor, updated_by: actor }
}

const kinds: {
  readonly category: Kind<typeof categoryRecord.payload>
  readonly subcategory: Kind<typeof subcategoryRecord.payload>
  readonly customer: Kind<typeof customerRecord.payload>
  readonly supplier: Kind<typeof supplierRecord.payload>
  readonly product: Kind<typeof productRecord.payload>
} = {
  category: {
    table: 'categories',
    read: (_db, payload) => nameAndState(payload, 'Category'),
    made: (_db, state) => ({ created_at: eventTime(state) }),
    edited: () => ({}),
    unique: ['name'],
  },
  subcategory: {
    table: 'subcategories',
    read: (db, payload) => ({
      ...nameAndState(payload, 'Subcategory'),
      category_id: referredTo(db, 'category', payload.category_id),
    }),
    made: (_db, state) => times(state),
    edited: touched,
    unique: ['name'],
    within: 'category_id',
  },
  customer: {
    table: 'customers',
    read: (_db, payload) => ({
      ...nameAndState(payload, 'Customer'),
      ...sentFields(payload, 'phone', 'email', 'address', 'notes'),
    }),
    made: madeContact,
    edited: (db, state) => ({ ...touched(), updated_by: actorLocal(db, state.actor_id) }),
    unique: [],
  },
  supplier: {
    table: 'suppliers',
    read: (_db, payload) => ({
      ...nameAndState(payload, 'Supplier'),
      ...sentFields(payload, 'contact_person', 'phone', 'email', 'tin', 'address', 'notes'),
    }),
    made: madeContact,
    edited: touched,
    unique: ['name'],
  },
  product: {
    table: 'products',
    read: (db, payload) => ({
      ...sentFields(payload, 'sku', 'barcode', 'name'),
      category_id: payload.category_id ? referredTo(db, 'category', payload.category_id) : null,
      subcategory_id: payload.subcategory_id ? referredTo(db, 'subcategory', payload.subcategory_id) : null,
      item_type: asText(payload.item_type || 'retail'),
      unit: asText(payload.unit || 'pcs'),
      cost_price: asNumber(payload.cost_price || 0),
      selling_price: asNumber(payload.selling_price || 0),
      low_stock_threshold: asNumber(payload.low_stock_threshold || 0),
      is_active: asNumber(payload.is_active ?? 1),
    }),
    // Its stock comes with its movements.
    made: (db, state) => ({
      stock_quantity: 0,
      created_by: actorLocal(db, state.actor_id),
      created_at: sqlTime(),
      updated_at: sqlTime(),
    }),
    edited: () => ({ ...touched(), is_stand_in: null }),
    unique: ['sku', 'barcode'],
  },
}

type MasterType = keyof typeof kinds

const stands = (db: Db, { table }: Kind, id: number) => get(db, `SELECT 1 FROM ${table} WHERE id = ?`, id) !== undefined

/** A shared record that was made or edited elsewhere. */
export function applyMasterRecord(db: Db, event: SyncEventEnvelope): void {
  const { entity_type: type, entity_id: globalId } = event
  const kind = kinds[type as MasterType]
  const version = masterVersion(db, type, globalId)
  if (version !== undefined && guardIncomingMasterVersion(db, event, version)) return
  const known = localId(db, type, globalId)
  // An edit alone doesn't bring back what was deleted here.
  if (known === undefined || stands(db, kind, known)) {
    const id = known ?? ensureMappedLocal(db, type, globalId, kind.table)
    const row = settledRow(db, type as MasterType, id, event, (holder) => isChangedHereAfter(db, holder, event))
    if (known === undefined) insert(db, kind.table, { id, ...row, ...kind.made(db, event) })
    else update(db, kind.table, id, { ...row, ...kind.edited(db, event) })
  }
  recordMasterVersion(db, event)
}

/**
 * The local id of the record that an event refers to. Deletions don't travel, so one that was deleted here may still be
 * in use elsewhere: then it is written again, as it last stood.
 */
export function referredTo(db: Db, type: MasterType, globalId: unknown): number {
  const kind = kinds[type]
  const id = awaited(db, type, globalId)
  if (stands(db, kind, id)) return id
  const state = newestState(db, type, asText(globalId))
  if (!state) throw new Error(`MISSING_${type.toUpperCase()}`)
  return insert(db, kind.table, { id, ...settledRow(db, type, id, state, () => true), ...kind.made(db, state) })
}

/**
 * The product on the line of a sale. Where the owner shares the sales and not the inventory, one that is new here is
 * written from that line, archived and without stock: its own events complete it if they ever come. Until then only a
 * desktop that has sold it, and lost it by a restore, may edit it.
 */
export function productSold(db: Db, sale: SyncEventEnvelope, line: Arrived<SoldLine>): number {
  const globalId = asText(line.product_id)
  const staysAway = sharingLocalV24(db)?.domains.inventory === false
  if (!staysAway || !globalId || localId(db, 'product', globalId) !== undefined)
    return referredTo(db, 'product', globalId)
  const { table, read, made } = kinds.product
  const id = ensureMappedLocal(db, 'product', globalId, table)
  const isStandIn = sale.device_id !== identity(db).deviceId
  const row = read(db, {
    name: line.product_name || 'Product',
    unit: line.base_unit_snapshot || line.unit,
    is_active: 0,
  })
  return insert(db, table, { id, ...row, ...made(db, sale), is_stand_in: isStandIn })
}

/**
 * The columns of a record, with names and codes that are free. Two records that were given the same one apart are never
 * merged: one of them gets an ending from its global id, on this desktop alone.
 */
function settledRow(
  db: Db,
  type: MasterType,
  id: number,
  state: RecordState,
  keepsItsValue: (holderGlobalId: string) => boolean,
): Row {
  const { table, read, unique, within } = kinds[type]
  const row: Row = read(db, state.payload)
  for (const column of unique) {
    if (row[column] === null) continue
    const holderOf = (text: string, except: number) =>
      get<{ id: number; held: string }>(
        db,
        `SELECT id, ${column} AS held FROM ${table} WHERE ${column} = ? AND id <> ?${within ? ` AND ${within} = ?` : ''}`,
        text,
        except,
        ...(within ? [row[within]] : []),
      )
    const ended = (text: string, globalId: string, owner: number) =>
      withFreeEnding(text, globalId, (candidate) => holderOf(candidate, owner) !== undefined)
    const wanted = String(row[column])
    const holder = holderOf(wanted, id)
    if (!holder) continue
    const holderGlobalId = ensureEntityGlobalIdV24(db, type, holder.id)
    if (keepsItsValue(holderGlobalId)) row[column] = ended(wanted, state.entity_id, id)
    else update(db, table, holder.id, { [column]: ended(holder.held, holderGlobalId, holder.id) })
  }
  return row
}
