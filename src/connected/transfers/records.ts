/*
 * Stores transfers with their lines and reads them back as snapshots, both for steps taken at this
 * desktop and for events that arrive. A read fetches the heads first and then joins the lines to
 * them. An insertion writes the head at version 1 and numbers its lines; later changes of status
 * are written by the callers, who follow the table of steps below. No function here opens a
 * transaction, so that is left to the callers.
 */
import { all, type Db, get, insert, run } from '../../db/sql.ts'
import { identity } from '../../journal/outbox.ts'
import type { StockTransferStatus } from './tables.ts'

/** A line as its source wrote it, with the product that it moves on this device. */
export interface NewLine {
  readonly productGid: string
  /**
   * Null while no product of this device is linked. Stock can't move before every line has one.
   */
  readonly localProductId: number | null
  readonly productName: string
  readonly sku: string | null
  readonly barcode: string | null
  readonly baseUnit: string
  readonly quantity: number
  readonly unitCost: number | null
}

interface TransferLine extends NewLine {
  readonly lineNo: number
  /**
   * The linked product's name as it is today, null without a link. `productName` stays as the
   * source wrote it.
   */
  readonly localProductName: string | null
}

export interface StockTransferSnapshot {
  readonly transferId: string
  readonly transferNumber: string
  readonly sourceBranchId: string
  readonly destinationBranchId: string
  readonly status: StockTransferStatus
  /**
   * 1 at creation, 2 after a dispatch or a cancellation, 3 after the receipt.
   */
  readonly entityVersion: number
  readonly cancelReason: string | null
  readonly createdAt: string
  readonly updatedAt: string
  readonly items: readonly TransferLine[]
}

type Head = Omit<StockTransferSnapshot, 'items'>

const heads = `
  SELECT id AS transferId, transfer_number AS transferNumber, source_branch_id AS sourceBranchId,
    destination_branch_id AS destinationBranchId, status, entity_version AS entityVersion,
    NULLIF(cancel_reason, '') AS cancelReason, created_at AS createdAt, updated_at AS updatedAt
  FROM v2_stock_transfers`

/**
 * Fetches the lines of all given transfers in one query. The ids go in as a single JSON array, so
 * the statement has one parameter however many transfers are listed.
 */
function withLines(db: Db, transfers: readonly Head[]): StockTransferSnapshot[] {
  const lines = all<TransferLine & { transferId: string }>(
    db,
    `SELECT i.transfer_id AS transferId, i.line_no AS lineNo, i.product_gid AS productGid,
       i.local_product_id AS localProductId, i.product_name AS productName, p.name AS localProductName,
       NULLIF(i.sku, '') AS sku, NULLIF(i.barcode, '') AS barcode, i.base_unit AS baseUnit, i.quantity,
       i.unit_cost AS unitCost
     FROM v2_stock_transfer_items i LEFT JOIN products p ON p.id = i.local_product_id
     WHERE i.transfer_id IN (SELECT value FROM json_each(?)) ORDER BY i.transfer_id, i.line_no`,
    JSON.stringify(transfers.map(({ transferId }) => transferId)),
  )
  // Grouping keeps the order of the query, so each transfer's lines stay sorted by number. A
  // transfer without lines gets an empty list.
  const linesOf = Map.groupBy(lines, ({ transferId }) => transferId)
  return transfers.map((head) => ({
    ...head,
    items: (linesOf.get(head.transferId) ?? []).map(({ transferId, ...line }) => line),
  }))
}

export function findTransfer(db: Db, transferId: string): StockTransferSnapshot | undefined {
  const head = get<Head>(db, `${heads} WHERE id = ?`, transferId)
  return head && withLines(db, [head])[0]
}

export function transferSnapshotV4(db: Db, transferId: string): StockTransferSnapshot {
  const transfer = findTransfer(db, transferId)
  if (!transfer) throw new Error('Transfer not found')
  return transfer
}

/** The newest 200, and whatever is still to be dispatched or received. */
export function listTransfersV4(db: Db): { currentBranchId: string; rows: StockTransferSnapshot[] } {
  // Another device's times are stored in the journal's form, which doesn't sort among ours as text.
  // Only they have fractions of a second, which would put them ahead of what happened here just after.
  const order = 'ORDER BY unixepoch(updated_at) DESC, unixepoch(created_at) DESC, rowid DESC'
  // The order stands twice: inside it picks the newest 200, outside it sorts the result, which may
  // be longer. Of 250 transfers whose oldest 50 include 30 open ones, 230 are listed.
  const listed = all<Head>(
    db,
    `${heads} WHERE status IN ('created', 'dispatched')
       OR id IN (SELECT id FROM v2_stock_transfers ${order} LIMIT 200) ${order}`,
  )
  return { currentBranchId: identity(db).branchId, rows: withLines(db, listed) }
}

type NewTransfer = Pick<Head, 'transferId' | 'transferNumber' | 'sourceBranchId' | 'destinationBranchId' | 'createdAt'>

export function insertTransfer(db: Db, transfer: NewTransfer, lines: readonly NewLine[], userId: number | null): void {
  insert(db, 'v2_stock_transfers', {
    id: transfer.transferId,
    transfer_number: transfer.transferNumber,
    source_branch_id: transfer.sourceBranchId,
    destination_branch_id: transfer.destinationBranchId,
    status: 'created',
    entity_version: 1,
    created_by_user_id: userId,
    created_at: transfer.createdAt,
    updated_at: transfer.createdAt,
  })
  // A line's number is its position counted from 1, and `linkLine` finds the line by it later, so
  // the order of the given lines matters.
  for (const [index, line] of lines.entries())
    insert(db, 'v2_stock_transfer_items', {
      transfer_id: transfer.transferId,
      line_no: index + 1,
      product_gid: line.productGid,
      local_product_id: line.localProductId,
      product_name: line.productName,
      sku: line.sku,
      barcode: line.barcode,
      base_unit: line.baseUnit,
      quantity: line.quantity,
      unit_cost: line.unitCost,
    })
}

/** A link stays on this device. */
export function linkLine(db: Db, transferId: string, lineNo: number, productId: number): void {
  // The transfer's version and time stay as they are. A number that no line has changes nothing
  // and raises no error.
  run(
    db,
    'UPDATE v2_stock_transfer_items SET local_product_id = ? WHERE transfer_id = ? AND line_no = ?',
    productId,
    transferId,
    lineNo,
  )
}

/** What may follow a creation, by the status that it leads to. */
export const transferSteps = {
  dispatched: { from: 'created', version: 2, branch: 'sourceBranchId', operation: 'DISPATCH', moves: 'OUT' },
  received: { from: 'dispatched', version: 3, branch: 'destinationBranchId', operation: 'RECEIVE', moves: 'IN' },
  cancelled: { from: 'created', version: 2, branch: 'sourceBranchId', operation: 'CANCEL', moves: undefined },
} as const

export type TransferStep = keyof typeof transferSteps
