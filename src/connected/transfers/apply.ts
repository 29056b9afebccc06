/** Every device keeps a copy of each transfer that reaches it; only one of the branch that acts moves stock. */
import { type Db, update, value } from '../../db/sql.ts'
import { asNumber, asText, recordsOf } from '../../gateway/input.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import { identity } from '../../journal/outbox.ts'
import { actorLocal, named } from '../../sync/inbound/mapping.ts'
import { referredTo } from '../../sync/inbound/masterData.ts'
import { optionalNumber, sent } from '../../sync/inbound/payload.ts'
import {
  findTransfer,
  insertTransfer,
  linkLine,
  type NewLine,
  type StockTransferSnapshot,
  type TransferStep,
  transferSnapshotV4,
  transferSteps,
} from './records.ts'
import type { TransferLine, TransferPayload } from './steps.ts'
import { isSameWord, moveTransferStock, productBy, type TransferProduct } from './stock.ts'

/** Only the number of its row: the first product of every branch has the same. */
const automaticSku = /^ORVA-\d/i

/** What somebody here last linked the same goods to. It may be a mistake, so nothing else may fit. */
const linkedBefore = (db: Db, { productGid }: Pick<NewLine, 'productGid'>) =>
  value<number>(
    db,
    `SELECT local_product_id FROM v2_stock_transfer_items WHERE product_gid = ? AND local_product_id IS NOT NULL
     ORDER BY rowid DESC LIMIT 1`,
    productGid,
  )

function transferLocalProductV4(db: Db, line: Omit<NewLine, 'localProductId'>): number | null {
  const fits = (product: TransferProduct | undefined): product is TransferProduct =>
    product?.isActive === 1 && isSameWord(product.unit, line.baseUnit)
  const same = named(db, 'product', line.productGid)
  if (same !== undefined) return fits(productBy(db, 'id', same)) ? same : null
  const byBarcode = productBy(db, 'barcode', line.barcode?.trim() || null)
  if (fits(byBarcode)) return byBarcode.id
  const sku = line.sku?.trim() ?? ''
  const bySku = productBy(db, 'sku', sku || null)
  if (fits(bySku) && (!automaticSku.test(sku) || isSameWord(bySku.name, line.productName))) return bySku.id
  const byLink = productBy(db, 'id', linkedBefore(db, line) ?? null)
  return fits(byLink) ? byLink.id : null
}

function arrivedLine(db: Db, given: Arrived<TransferLine>): NewLine {
  const line = {
    productGid: asText(given.product_id),
    productName: asText(given.product_name) || 'Product',
    sku: asText(given.sku) || null,
    barcode: asText(given.barcode) || null,
    baseUnit: asText(given.base_unit) || 'pcs',
    quantity: asNumber(given.quantity),
    unitCost: optionalNumber(given.unit_cost),
  }
  return { ...line, localProductId: transferLocalProductV4(db, line) }
}

function applyCreation(db: Db, { entity_id, occurred_at, payload }: SyncEventEnvelope<TransferPayload>): void {
  const transfer = {
    transferId: entity_id,
    transferNumber: asText(payload.transfer_number),
    sourceBranchId: asText(payload.source_branch_id),
    destinationBranchId: asText(payload.destination_branch_id),
    createdAt: occurred_at,
  }
  const lines = recordsOf(payload.lines).map((line) => arrivedLine(db, line))
  insertTransfer(db, transfer, lines, null)
}

/**
 * At the source nobody may link a line, and none needs to: it names a product of this very branch. That one may have
 * been archived or deleted before the transfer arrived.
 */
function linkOwnProducts(db: Db, { transferId, items }: StockTransferSnapshot): void {
  for (const { lineNo, localProductId, productGid } of items)
    if (localProductId === null && named(db, 'product', productGid) !== undefined)
      linkLine(db, transferId, lineNo, referredTo(db, 'product', productGid))
}

/** The goods have moved, whatever this desktop's figure says, and also where the product is archived by now. */
function moveAsTold(db: Db, event: SyncEventEnvelope, direction: 'OUT' | 'IN'): void {
  if (direction === 'OUT') linkOwnProducts(db, transferSnapshotV4(db, event.entity_id))
  const transfer = transferSnapshotV4(db, event.entity_id)
  if (transfer.items.some(({ localProductId }) => localProductId === null)) throw new Error('MISSING_TRANSFER_PRODUCT')
  for (const { localProductId, baseUnit } of transfer.items)
    if (!isSameWord(productBy(db, 'id', localProductId)?.unit ?? '', baseUnit))
      throw new Error('TRANSFER_UNIT_MISMATCH')
  moveTransferStock(db, transfer, direction, actorLocal(db, event.actor_id), event)
}

const stepOf = ({ event_type }: SyncEventEnvelope) =>
  (Object.keys(transferSteps) as TransferStep[]).find((status) => event_type === `transfer.${status}`)

export function applyTransferEventV4(db: Db, event: SyncEventEnvelope<TransferPayload>): void {
  const transfer = findTransfer(db, event.entity_id)
  if (event.event_type === 'transfer.created') {
    if (!transfer) applyCreation(db, event)
    return
  }
  if (!transfer) throw new Error('MISSING_TRANSFER')
  const told = Number(event.entity_version)
  const status = stepOf(event)
  // Earlier versions passed over the dispatch of a cancelled transfer. What was received has left all the same.
  if (status === 'received' && transfer.status === 'cancelled') {
    applyTransferEventV4(db, { ...event, event_type: 'transfer.dispatched', entity_version: 2 })
    applyTransferEventV4(db, event)
    return
  }
  // Two desktops of the source may dispatch and cancel apart. Goods that have left aren't brought back by a word.
  const hasLeft = status === 'dispatched' && transfer.status === 'cancelled'
  if (transfer.entityVersion >= told && !hasLeft) return
  if (!status) throw new Error('UNSUPPORTED_EVENT')
  const { from, version, branch, moves } = transferSteps[status]
  if ((transfer.status !== from && !hasLeft) || told !== version) throw new Error('STALE_REMOTE_TRANSFER')
  if (moves && transfer[branch] === identity(db).branchId) moveAsTold(db, event, moves)
  update(db, 'v2_stock_transfers', event.entity_id, {
    status,
    entity_version: version,
    cancel_reason: status === 'cancelled' ? sent(event.payload.reason) : null,
    updated_at: event.occurred_at,
  })
}
