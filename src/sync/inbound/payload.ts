import type { SqlValue } from '../../db/sql.ts'
import { asNumber, asText, isAbsent } from '../../gateway/input.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'

/*
 * How a payload is read. Every client of the protocol knows two kinds of default, and so do the handlers: `??` where a
 * field is missing, `||` where it is empty (also false, zero or the empty text). What is no number reaches the
 * database as no value, so a column that needs one refuses the event.
 */

export type Payload = SyncEventEnvelope['payload']
export type Row = Record<string, SqlValue>

/** The field as it was sent, or no value. */
export function sent(value: unknown): SqlValue {
  if (isAbsent(value)) return null
  if (typeof value === 'object') throw new Error('INVALID_SYNC_PAYLOAD')
  return value as SqlValue
}

/** The fields that go as they were sent into the columns of their own names. */
export const sentFields = <Fields extends Payload, Name extends keyof Fields & string>(
  payload: Fields,
  ...names: Name[]
) => Object.fromEntries(names.map((name) => [name, sent(payload[name])])) as Record<Name, SqlValue>

export const optionalNumber = (value: unknown): number | null => (isAbsent(value) ? null : asNumber(value))

/** How money was paid; a client that doesn't say has paid in some other way. */
export const paymentMethodOf = (method: unknown, label: unknown): Row => ({
  payment_method: asText(method || 'other'),
  payment_method_label: asText(label || 'Other'),
})

/** A time of the journal as the business tables hold it: "2026-03-01 08:15:00.000". */
export const storedTime = (time: string): string => time.replace('T', ' ').replace('Z', '')

export const eventTime = (event: Pick<SyncEventEnvelope, 'occurred_at'>): string => storedTime(event.occurred_at)
