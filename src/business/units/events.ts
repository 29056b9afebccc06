/*
 * Writes a creation event to the outbox for units and product unit conversions that have none yet,
 * so that rows older than the sync are told of too. Both kinds pass through one helper, which
 * records version 1 and then queues the row's current values. A repeated run skips what was
 * already announced.
 */
import { sqlTime } from '../../db/clock.ts'
import { joinGlobalId } from '../../db/globalIds.ts'
import { all, type Db, run, type SqlValue } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import type { SyncEntityType, SyncEventType } from '../../journal/events.ts'
import { hasOutboxEvent, insertOutbox } from '../../journal/outbox.ts'

/** Tells of the units that stood before the desktop joined the others. Whoever calls holds the transaction. */
export function seedUnitsV3(db: Db): void {
  const announce = (
    entityType: SyncEntityType,
    eventType: SyncEventType,
    rows: readonly Record<string, SqlValue>[],
  ) => {
    // Whatever a query selects besides entityId and createdAt becomes the payload, so its column
    // aliases are the payload's keys.
    for (const { entityId, createdAt, ...payload } of rows) {
      const id = String(entityId)
      // IGNORE leaves an existing version row alone, so a higher version is not set back to 1.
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
  // Comes after the units, which these payloads name by global id, as they do the products.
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
