import { all, type Db, insert, type SqlValue, value } from '../../src/db/sql.ts'
import { withoutCapture } from '../../src/journal/capture.ts'
import type { SyncEventEnvelope } from '../../src/journal/events.ts'
import { applyEvent } from '../../src/sync/inbound/dispatcher.ts'
import { memoryDatabase } from './database.ts'

export type Receiver = ReturnType<typeof receiver>

/** An empty business in memory, to which hand-made events of the device "peer-device" come, in the journal's order. */
export function receiver() {
  const db: Db = memoryDatabase()
  let position = 0
  return {
    db,
    /** `entity` is the type and the global id: "product:soda". */
    arrive(entity: string, eventType: string, payload: object, envelope: Partial<SyncEventEnvelope> = {}): void {
      const [entity_type, entity_id] = entity.split(':')
      const event = {
        event_id: `event-${++position}`,
        business_id: 'business',
        branch_id: 'branch',
        device_id: 'peer-device',
        actor_id: null,
        entity_type,
        entity_id,
        event_type: eventType,
        entity_version: 1,
        occurred_at: '2026-03-01T08:15:00.000Z',
        payload,
        ...envelope,
      } as SyncEventEnvelope
      withoutCapture(db, () => {
        insert(db, 'v2_sync_inbox', {
          event_id: event.event_id,
          server_position: String(position),
          envelope_json: JSON.stringify(event),
          applied_at: '2026-03-01 09:00:00',
        })
        applyEvent(db, event)
      })
    },
    /** The rows of a query as lists, to compare at a glance. */
    rows: (query: string, ...args: SqlValue[]): unknown[][] => all(db, query, ...args).map(Object.values),
    one: (query: string, ...args: SqlValue[]): unknown => value(db, query, ...args),
  }
}
