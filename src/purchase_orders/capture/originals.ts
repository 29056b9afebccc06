/** The customer's own order, kept as evidence. The owner sees every one, anybody else only those that they brought. */
import { sqlTime } from '../../db/clock.ts'
import { all, get, insert } from '../../db/sql.ts'
import { idOf } from '../../gateway/input.ts'
import { readVerifiedOriginalBlobV24, writeVerifiedOriginalBlobV24 } from '../../intake/originals.ts'
import type { QuotationOriginalRecord } from '../../quotations/content.ts'
import type { AtOrder } from '../commands.ts'

/**
 * Stores the files that customers send with their orders, and lists or reads them back. The
 * content goes to a blob store under this root, while a row in the database ties its hash, name
 * and size to the order. Listing and reading share one condition on who may see a row, so a file
 * that isn't listed for somebody can't be read by them either.
 */
const ROOT = 'customer-po-originals'

export type CustomerOrderOriginal = QuotationOriginalRecord

/** Runs inside the capture's transaction, so a file that fails its checks takes the order with it. */
export function saveCustomerOrderOriginalV24({ db, order, actor }: AtOrder, source: unknown): void {
  // Without a transaction, a file that fails would leave behind the order written just before.
  if (!db.isTransaction) throw new Error('Customer PO original requires the order transaction')
  const { name, mimeType, size, sha256, extension } = writeVerifiedOriginalBlobV24(db, source, ROOT)
  // The same content under another name is a further document; the same content and name is kept
  // once per order.
  const kept = 'SELECT 1 FROM customer_order_originals_v24 WHERE order_id = ? AND sha256 = ? AND name = ?'
  if (get(db, kept, order.id, sha256, name)) return
  insert(db, 'customer_order_originals_v24', {
    order_id: order.id,
    business_id: order.businessId,
    name,
    mime_type: mimeType,
    size,
    sha256,
    extension,
    created_by: actor.userId,
    created_at: sqlTime(),
  })
}

const visible = 'customer_order_originals_v24 WHERE order_id = ? AND business_id = ? AND (? OR created_by = ?)'
/**
 * These values fill the placeholders of the condition above by position, so the two must change
 * together. A reader that adds its own condition passes its value last.
 */
const viewer = ({ order, actor }: AtOrder) => [order.id, order.businessId, actor.role === 'owner', actor.userId]

export function listCustomerOrderOriginalsV24(at: AtOrder): CustomerOrderOriginal[] {
  return all(
    at.db,
    `SELECT id, name, mime_type AS mimeType, size, sha256, created_at AS createdAt, 'local_only' AS availability
     FROM ${visible} ORDER BY id`,
    ...viewer(at),
  )
}

export function readCustomerOrderOriginalV24(at: AtOrder, attachmentId: unknown): { name: string; bytes: Buffer } {
  const row = get<{ name: string; sha256: string; extension: string; size: number }>(
    at.db,
    `SELECT name, sha256, extension, size FROM ${visible} AND id = ?`,
    ...viewer(at),
    idOf(attachmentId),
  )
  // Says the same whether the document is missing or belongs to somebody else's view.
  if (!row) throw new Error('Original document is unavailable to this actor')
  return { name: row.name, bytes: readVerifiedOriginalBlobV24(at.db, row.sha256, row.extension, row.size, ROOT) }
}
