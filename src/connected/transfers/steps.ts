/** What a person does with a transfer at this desktop. None of it needs a network: the events wait in the outbox. */
import { randomUUID } from 'node:crypto'
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { sqlTime, utcDateIso } from '../../db/clock.ts'
import { actorId, mapId } from '../../db/globalIds.ts'
import { type Db, tx, update } from '../../db/sql.ts'
import { asNumber, asText, idOf, plausibleAmount, recordOf } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { identity, insertOutbox } from '../../journal/outbox.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import { countsWholePieces } from '../../shared/units.ts'
import { freeStock } from '../../stock/freeStock.ts'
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
import { isSameWord, moveTransferStock, productBy, type TransferProduct } from './stock.ts'

interface NewTransferInput {
  readonly destinationBranchId: string
  readonly items: readonly { readonly productId: number; readonly quantity: number }[]
}

interface OfTransfer {
  readonly transferId: string
}

/**
 * Rounding comes before the checks, so an amount that rounds to 0 is refused like 0 itself, and
 * the whole-number test sees the figure that will be stored.
 */
function transferQuantityV4(value: unknown, unit: string): number {
  const quantity = roundBaseQuantityV3(asNumber(value))
  if (!Number.isFinite(quantity) || quantity <= 0) throw new Error('Transfer quantity must be greater than zero')
  if (countsWholePieces(unit) && !Number.isInteger(quantity))
    throw new Error(`Transfer quantity must be a whole number for ${unit}`)
  return plausibleAmount(quantity)
}

/**
 * A product that doesn't exist and one that is archived get the same refusal, in the caller's
 * words.
 */
function activeProduct(db: Db, id: unknown, refusal: string): TransferProduct {
  const product = productBy(db, 'id', idOf(id))
  if (!product?.isActive) throw new Error(refusal)
  return product
}

/**
 * Copies name, codes, unit and cost from the product as it is now, so a later edit of the product
 * leaves the line alone. The input supplies just the product's id and the quantity.
 */
function readLine(db: Db, item: Untrusted): NewLine {
  const { id, name, sku, barcode, unit, costPrice } = activeProduct(
    db,
    item.productId,
    'A selected product is unavailable',
  )
  // The other branch can't use this device's row number, so a product without a global id can't be
  // sent.
  const productGid = mapId(db, 'product', id)
  if (!productGid) throw new Error(`${name}: sync identity is not ready`)
  return {
    productGid,
    localProductId: id,
    productName: name,
    sku: sku || null,
    barcode: barcode || null,
    baseUnit: unit,
    quantity: transferQuantityV4(item.quantity, unit),
    unitCost: costPrice,
  }
}

function readLines(db: Db, items: unknown): NewLine[] {
  if (!Array.isArray(items) || items.length === 0) throw new Error('Add at least one transfer item')
  const lines = items.map((item) => readLine(db, recordOf(item)))
  // Products 7, 9 and 7 give three lines but a set of two, and the transfer is refused.
  if (new Set(lines.map(({ localProductId }) => localProductId)).size < lines.length)
    throw new Error('A product can appear only once on a transfer')
  return lines
}

/**
 * The local product id is left out, since it means something on this device alone. The receiving
 * side finds or links its own product.
 */
const lineOnTheWire = (line: NewLine) => ({
  product_id: line.productGid,
  product_name: line.productName,
  sku: line.sku,
  barcode: line.barcode,
  base_unit: line.baseUnit,
  quantity: line.quantity,
  unit_cost: line.unitCost,
})

export type TransferLine = ReturnType<typeof lineOnTheWire>

/** Every step names the two branches. Only the first tells of the goods. */
export type TransferPayload = {
  readonly source_branch_id: string
  readonly destination_branch_id: string
  readonly transfer_number?: string
  readonly lines?: readonly TransferLine[]
  /**
   * Filled by a cancellation, where it is required; the other devices store it as the cancel
   * reason.
   */
  readonly reason?: string
}

/** Queues the event of the step that the transfer has just taken, and answers the transfer. */
function announce({ db, session }: Request, transferId: string, more: Partial<TransferPayload>): StockTransferSnapshot {
  // Read back after the writes, so the event carries the new status and version. Callers must
  // therefore write first and call this last, within the same transaction.
  const transfer = transferSnapshotV4(db, transferId)
  const { status } = transfer
  // A creation has no entry among the transfer steps, so its operation is named here.
  insertOutbox(db, {
    entityId: transferId,
    eventType: `transfer.${status}`,
    operation: status === 'created' ? 'CREATE' : transferSteps[status].operation,
    entityVersion: transfer.entityVersion,
    actorId: actorId(db, session.userId),
    payload: {
      source_branch_id: transfer.sourceBranchId,
      destination_branch_id: transfer.destinationBranchId,
      ...more,
    } satisfies TransferPayload,
  })
  return transfer
}

/** Stock is neither compared nor reserved before the dispatch. */
export function createTransferV4(request: Request, input: Untrusted<NewTransferInput>): StockTransferSnapshot {
  const { db, session } = request
  const sourceBranchId = identity(db).branchId
  const destinationBranchId = asText(input.destinationBranchId).trim()
  if (!destinationBranchId || destinationBranchId === sourceBranchId) throw new Error('Choose another active branch')
  const lines = readLines(db, input.items)
  const transferId = randomUUID()
  // The date loses its hyphens, and the id's first eight characters follow in capitals: an id that
  // begins with 3f9a1c2e gives a number ending in 3F9A1C2E. The table demands that numbers be
  // unique.
  const transferNumber = `TRF-${utcDateIso().replaceAll('-', '')}-${transferId.slice(0, 8).toUpperCase()}`
  const transfer = { transferId, transferNumber, sourceBranchId, destinationBranchId, createdAt: sqlTime() }
  // Head, lines and event are written together or not at all. Otherwise a transfer could stand
  // here of which the other devices never hear.
  return tx(db, () => {
    insertTransfer(db, transfer, lines, session.userId)
    return announce(request, transferId, { transfer_number: transferNumber, lines: lines.map(lineOnTheWire) })
  })
}

export function linkTransferItemV4(
  { db }: Request,
  input: Untrusted<OfTransfer & { lineNo: number; productId: number }>,
): StockTransferSnapshot {
  const transfer = findTransfer(db, asText(input.transferId))
  // An unknown transfer yields undefined here, which equals no branch, so it gets this same
  // refusal.
  if (transfer?.destinationBranchId !== identity(db).branchId)
    throw new Error('Only the destination branch can link an incoming transfer item')
  // A line may be linked before the goods are dispatched, and linked anew until they are received.
  // After that the stock has moved by the old link.
  if (transfer.status !== 'created' && transfer.status !== 'dispatched')
    throw new Error('This transfer can no longer be relinked')
  const line = transfer.items.find(({ lineNo }) => lineNo === idOf(input.lineNo))
  if (!line) throw new Error('Transfer item not found')
  const product = activeProduct(db, input.productId, 'Selected product is unavailable')
  // Stock moves by the line's quantity with a factor of 1, so 5 of one unit would be booked as 5
  // of another. Letter case and outer spaces don't count: "Pcs " matches "pcs".
  if (!isSameWord(product.unit, line.baseUnit))
    throw new Error('Selected product base unit does not match this transfer item')
  linkLine(db, transfer.transferId, line.lineNo, product.id)
  // Read again so that the answer shows the new link and the linked product's name.
  return transferSnapshotV4(db, transfer.transferId)
}

const refusals: Record<TransferStep, { otherBranch: string; notDue: string }> = {
  dispatched: {
    otherBranch: 'Only the source branch can dispatch this transfer',
    notDue: 'Only a created transfer can be dispatched',
  },
  received: {
    otherBranch: 'Only the destination branch can receive this transfer',
    notDue: 'Only a dispatched transfer can be received',
  },
  cancelled: {
    otherBranch: 'Only the source branch can cancel this transfer',
    notDue: 'Only a created transfer can be cancelled',
  },
}

/** `check` may refuse once it is known that the step is this branch's to take. */
function takeStep(
  request: Request,
  id: unknown,
  status: TransferStep,
  { check, reason }: { check?: (transfer: StockTransferSnapshot) => void; reason?: string },
): StockTransferSnapshot {
  const { db, session } = request
  const { from, version, branch, moves } = transferSteps[status]
  // Check, change of status, stock movement and event share one transaction: if any of them
  // throws, the transfer stays at its former step.
  return tx(db, () => {
    const transfer = findTransfer(db, asText(id))
    // An id that isn't found gets the same answer as a transfer that belongs to another branch.
    if (!transfer || transfer[branch] !== identity(db).branchId) throw new Error(refusals[status].otherBranch)
    // Both must fit: a dispatch wants "created" at version 1, a receipt "dispatched" at version 2.
    // A second click finds the status changed and is refused, so stock doesn't move twice.
    if (transfer.status !== from || transfer.entityVersion !== version - 1) throw new Error(refusals[status].notDue)
    check?.(transfer)
    update(db, 'v2_stock_transfers', transfer.transferId, {
      status,
      entity_version: version,
      [`${status}_by_user_id`]: session.userId,
      cancel_reason: reason,
      updated_at: sqlTime(),
    })
    // A cancellation has no direction and moves nothing, because it starts from "created", when no
    // goods have left yet.
    if (moves) moveTransferStock(db, transfer, moves, session.userId)
    return announce(request, transfer.transferId, { reason })
  })
}

export function dispatchTransferV4(request: Request, input: Untrusted<OfTransfer>): StockTransferSnapshot {
  function check({ items }: StockTransferSnapshot): void {
    for (const { localProductId, productName, quantity } of items) {
      const product = activeProduct(request.db, localProductId, `${productName}: product is unavailable`)
      const { id, name, unit, stockQuantity } = product
      // Two limits apply, first the stock on hand and then what tender commitments leave free.
      // With 10 in stock and 6 available, a line of 8 passes the first and fails the second. The
      // tolerance keeps a tiny rounding difference from refusing a full quantity.
      if (stockQuantity + QUANTITY_TOLERANCE < quantity) throw new Error(`${name}: insufficient stock for transfer`)
      const { available } = freeStock(request.db, id)
      if (available + QUANTITY_TOLERANCE < quantity)
        throw new Error(`${name}: only ${available} ${unit} available after tender commitments`)
    }
  }
  return takeStep(request, input.transferId, 'dispatched', { check })
}

export function receiveTransferV4(request: Request, input: Untrusted<OfTransfer>): StockTransferSnapshot {
  function check({ items }: StockTransferSnapshot): void {
    // Unlinked lines are counted before any product is looked up, so the message can tell how many
    // are open. `moveTransferStock` takes the links for granted and relies on this.
    const open = items.filter(({ localProductId }) => localProductId === null).length
    if (open > 0) throw new Error(`${open} transfer item(s) must be linked to destination products before receiving`)
    // A product may have been archived since it was linked.
    for (const { localProductId, productName } of items)
      activeProduct(request.db, localProductId, `${productName}: linked product is unavailable`)
  }
  return takeStep(request, input.transferId, 'received', { check })
}

export function cancelTransferV4(
  request: Request,
  input: Untrusted<OfTransfer & { reason: string }>,
): StockTransferSnapshot {
  // Trimmed before it is cut, so outer spaces use up none of the 250 characters. A reason of
  // blanks alone counts as missing.
  const reason = asText(input.reason).trim().slice(0, 250)
  if (!reason) throw new Error('Cancellation reason is required')
  return takeStep(request, input.transferId, 'cancelled', { reason })
}
