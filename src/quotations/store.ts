import { now, sqlTime } from '../db/clock.ts'
import { readIdentity } from '../db/identity.ts'
import { all, type Db, insert, update, value } from '../db/sql.ts'
import { idOf } from '../gateway/input.ts'
import type { QuotationStatus } from '../shared/quotations.ts'
import type { QuotationPayload } from './content.ts'

/** What is known of every quotation, also of one that another device made. */
export interface QuotationHead {
  readonly entityId: string
  readonly quoteNumber: string
  readonly status: QuotationStatus
  readonly revision: number
  /** The device that made it. No other may change it, so its revisions never fork. */
  readonly authorityDeviceId: string
  readonly payload: QuotationPayload
  readonly updatedAt: string
}

/** A quotation of this database. */
export interface Quotation extends QuotationHead {
  readonly id: number
  readonly customerId: number | null
  readonly convertedSaleId: number | null
  readonly local: true
  readonly editable: boolean
  readonly createdAt: string
}

export const headColumns = `entity_id AS entityId, quote_number AS quoteNumber, status, revision,
  authority_device_id AS authorityDeviceId, payload_json AS payload, updated_at AS updatedAt`

/** A row as it is read, before its payload is. */
export type Stored<Row> = Omit<Row, 'payload'> & { readonly payload: string }

export function currentDeviceId(db: Db): string {
  const deviceId = readIdentity(db)?.deviceId.trim()
  if (!deviceId) throw new Error('Orvanta device identity is unavailable')
  return deviceId
}

export function quotationsById(db: Db, ids: readonly number[]): Quotation[] {
  return all<Stored<Quotation>>(
    db,
    `SELECT id, ${headColumns}, customer_id AS customerId, converted_sale_id AS convertedSaleId, created_at AS createdAt,
       status = 'draft' AND authority_device_id = ? AS editable
     FROM quotations_v24 WHERE id IN (SELECT value FROM json_each(?))`,
    currentDeviceId(db),
    JSON.stringify(ids),
  ).map((row) => ({ ...row, local: true, editable: Boolean(row.editable), payload: JSON.parse(row.payload) }))
}

export function getQuotationV24(db: Db, quotationId: unknown): Quotation {
  const [quotation] = quotationsById(db, [idOf(quotationId)])
  if (!quotation) throw new Error('Quotation not found')
  return quotation
}

/** Also where a restore has lost that: then its copy or its sale has come back from the cloud. */
export function wasConverted(db: Db, { entityId, convertedSaleId }: Quotation): boolean {
  const returned = `SELECT 1 FROM v2_quotation_snapshots WHERE entity_id = ?1 AND status = 'converted'
    UNION ALL SELECT 1 FROM sales WHERE source_quote_entity_id = ?1`
  return convertedSaleId !== null || value(db, returned, entityId) !== undefined
}

export function requireAuthority(db: Db, quotation: Quotation, act: 'edited' | 'changed' | 'converted'): void {
  if (quotation.authorityDeviceId !== currentDeviceId(db))
    throw new Error(`This quotation can only be ${act} on its authority device`)
}

/** The payload knows its customer and its sale by their global ids, the row by the local ones. */
type Links = { readonly customer_id?: number | null; readonly converted_sale_id?: number }

/** Other devices ignore a number that they hold, so after a restore the count goes on from the last one that was sent. */
function pastLostRevisions(db: Db, payload: QuotationPayload): QuotationPayload {
  const lost = value<number>(
    db,
    'SELECT revision FROM v2_quotation_snapshots WHERE entity_id = ?',
    payload.quotation_id,
  )
  return { ...payload, revision: Math.max(payload.revision, (lost ?? 0) + 1) }
}

/** The one way in which a quotation changes: its row follows the payload, and the payload is kept for good. */
export function writeRevision(db: Db, id: number, next: QuotationPayload, userId: number, links?: Links): Quotation {
  const payload = pastLostRevisions(db, next)
  const { quote_number, status, revision, updated_at } = payload
  const written = { revision, payload_json: JSON.stringify(payload) }
  update(db, 'quotations_v24', id, { ...written, ...links, quote_number, status, updated_by: userId, updated_at })
  insert(db, 'quotation_revisions_v24', { quotation_id: id, ...written, created_by: userId, created_at: sqlTime() })
  return getQuotationV24(db, id)
}

/** The payload of the next revision, in which all else stays as it was agreed. */
export function revised({ payload, revision }: Quotation, changes: Partial<QuotationPayload>): QuotationPayload {
  return { ...payload, ...changes, revision: revision + 1, updated_at: now().toISOString() }
}
