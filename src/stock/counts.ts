import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { sqlTime, utcDateIso } from '../db/clock.ts'
import { mapNextRows } from '../db/globalIds.ts'
import { all, type Db, get, insert, run, tx, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, optionalText, quantityForUnit, safeText } from '../gateway/input.ts'
import { type Access, onValue, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import type { AuditAction } from '../shared/auditActions.ts'
import { getStockCount, listStockCounts, stockMovedSince } from './countViews.ts'
import { moveStock } from './ledger.ts'

/*
 * A count freezes the stock of every product, takes what people find on the shelves, and with the owner's approval
 * books each difference as a correction. One is open at a time.
 */

interface StoredCount {
  readonly id: number
  readonly countNumber: string
  /** Cancelling and restarting leave it as it was. */
  readonly status: 'draft' | 'submitted' | 'reconciled'
  readonly cancelledAt: string | null
}

interface StartedCount {
  readonly id: number
  readonly countNumber: string
  /** How many lines it has. */
  readonly products: number
}

type Closing = Untrusted<{ countId: number; reason: string }>

/** A count that was neither cancelled nor replaced. */
function countInUse(db: Db, id: unknown): StoredCount {
  const count = get<StoredCount>(
    db,
    'SELECT id, count_number AS countNumber, status, cancelled_at AS cancelledAt FROM stock_counts WHERE id = ?',
    idOf(id),
  )
  if (!count) throw new Error('Stock count not found')
  if (count.cancelledAt) throw new Error('This stock count is already cancelled or superseded')
  return count
}

function auditCount(
  db: Db,
  user: number,
  action: AuditAction,
  { id, countNumber }: Pick<StoredCount, 'id' | 'countNumber'>,
  details: object = {},
): void {
  audit(db, { user, action, type: 'stock_count', id, details: { countNumber, ...details } })
}

const isOpen = "status IN ('draft', 'submitted') AND cancelled_at IS NULL"

/** The number of the open count that holds a quantity of a product. */
export function countHolding(db: Db, productId: number): string | undefined {
  return value(
    db,
    `SELECT count_number FROM stock_counts JOIN stock_count_items ON count_id = stock_counts.id
     WHERE ${isOpen} AND product_id = ? AND counted_qty IS NOT NULL`,
    productId,
  )
}

/**
 * A line of the open count that has no cost takes the first one that its product gets, or the goods that were found would
 * come in for nothing. That of a product without history takes any new cost: the first may have been a mistype, or its unit
 * is new.
 */
export function revalueCount(db: Db, productId: number, unitCost: number, isUsed: boolean): void {
  run(
    db,
    `UPDATE stock_count_items SET unit_cost = ?1
     WHERE count_id IN (SELECT id FROM stock_counts WHERE ${isOpen}) AND product_id = ?2
       AND (unit_cost = 0 OR NOT ?3)`,
    unitCost,
    productId,
    isUsed,
  )
}

const uncountedLines = (db: Db, countId: number) =>
  value<number>(db, 'SELECT COUNT(*) FROM stock_count_items WHERE count_id = ? AND counted_qty IS NULL', countId) ?? 0

/** An archived product is counted too while its stock is below zero: nothing else could put that right. */
function createStockCountSnapshot(
  db: Db,
  userId: number,
  notes: string | null,
  restartOf: number | null,
): StartedCount {
  const id = insert(db, 'stock_counts', { notes, started_by: userId, created_at: sqlTime() })
  const countNumber = `SC-${utcDateIso().replaceAll('-', '')}-${String(id).padStart(4, '0')}`
  update(db, 'stock_counts', id, { count_number: countNumber })
  const counted = "products WHERE item_type <> 'menu' AND (is_active = 1 OR stock_quantity < -0.0000005)"
  const products = value<number>(db, `SELECT COUNT(*) FROM ${counted}`) ?? 0
  mapNextRows(db, 'stock_count_items', 'stock_count_item', products)
  run(
    db,
    `INSERT INTO stock_count_items (count_id, product_id, expected_qty, unit_cost)
     SELECT ?, id, stock_quantity, cost_price FROM ${counted} ORDER BY name`,
    id,
  )
  auditCount(db, userId, 'STOCK_COUNT_STARTED', { id, countNumber }, { products, notes, restartOf })
  return { id, countNumber, products }
}

function createStockCount({ db, session }: Request, input: Untrusted<{ notes?: string }>): StartedCount {
  const notes = optionalText(input.notes, 500)
  return tx(db, () => {
    const open = value(
      db,
      `SELECT COALESCE(count_number, id) FROM stock_counts WHERE ${isOpen} ORDER BY id DESC LIMIT 1`,
    )
    if (open) throw new Error(`Finish, cancel or restart stock count ${open} before starting another`)
    return createStockCountSnapshot(db, session.userId, notes, null)
  })
}

/** Answers the figures as they were stored, so that the page need not read all lines again. */
function updateStockCountItem(
  { db }: Request,
  input: Untrusted<{ itemId: number; countedQty: number | string; reason?: string }>,
): { ok: true; countId: number; countedQty: number; varianceQty: number } {
  const itemId = idOf(input.itemId)
  return tx(db, () => {
    const line = get<Omit<StoredCount, 'countNumber'> & { expectedQty: number; unit: string }>(
      db,
      `SELECT c.id, c.status, c.cancelled_at AS cancelledAt, i.expected_qty AS expectedQty, p.unit
       FROM stock_count_items i JOIN stock_counts c ON c.id = i.count_id JOIN products p ON p.id = i.product_id
       WHERE i.id = ?`,
      itemId,
    )
    if (!line) throw new Error('Stock count line not found')
    if (line.cancelledAt) throw new Error('This stock count is closed and cannot be edited')
    if (line.status !== 'draft') throw new Error('Only a draft stock count can be edited')
    const countedQty = quantityForUnit(input.countedQty, line.unit, 'Physical count', true)
    const varianceQty = roundBaseQuantityV3(countedQty - line.expectedQty)
    const reason = optionalText(input.reason, 250)
    update(db, 'stock_count_items', itemId, { counted_qty: countedQty, variance_qty: varianceQty, reason })
    return { ok: true, countId: line.id, countedQty, varianceQty }
  })
}

function submitStockCount({ db, session }: Request, input: Untrusted<{ countId: number }>): { ok: true } {
  return tx(db, () => {
    const count = countInUse(db, input.countId)
    if (count.status !== 'draft') throw new Error('Only a draft stock count can be submitted')
    const uncounted = uncountedLines(db, count.id)
    if (uncounted > 0) throw new Error(`${uncounted} products still need a physical count`)
    update(db, 'stock_counts', count.id, { status: 'submitted', submitted_at: sqlTime() })
    auditCount(db, session.userId, 'STOCK_COUNT_SUBMITTED', count)
    return { ok: true }
  })
}

const closedBy = (userId: number, reason: string) => ({
  cancelled_at: sqlTime(),
  cancelled_by: userId,
  cancel_reason: reason,
})

function cancelStockCount({ db, session: { userId } }: Request, input: Closing): { ok: true } {
  const reason = safeText(input.reason, 'Cancellation reason', 250)
  return tx(db, () => {
    const count = countInUse(db, input.countId)
    if (count.status === 'reconciled') throw new Error('A reconciled stock count cannot be cancelled')
    update(db, 'stock_counts', count.id, closedBy(userId, reason))
    auditCount(db, userId, 'STOCK_COUNT_CANCELLED', count, { reason, previousStatus: count.status })
    return { ok: true }
  })
}

function restartStockCount({ db, session: { userId } }: Request, input: Closing): StartedCount {
  const reason = safeText(input.reason, 'Restart reason', 250)
  return tx(db, () => {
    const old = countInUse(db, input.countId)
    if (old.status === 'reconciled') throw new Error('A reconciled stock count cannot be restarted')
    const fresh = createStockCountSnapshot(db, userId, `Restart of ${old.countNumber}: ${reason}`, old.id)
    update(db, 'stock_counts', old.id, { ...closedBy(userId, reason), superseded_by_count_id: fresh.id })
    auditCount(db, userId, 'STOCK_COUNT_SUPERSEDED', old, {
      reason,
      replacementCountId: fresh.id,
      replacementCountNumber: fresh.countNumber,
      previousStatus: old.status,
    })
    return fresh
  })
}

/** Refuses a count whose products have moved since, here or on another device: approving it would undo those sales. */
function reviewStockCountBeforeApprovalV24(db: Db, countId: unknown): StoredCount {
  const count = countInUse(db, countId)
  if (count.status !== 'submitted') throw new Error('Submit the stock count before reconciliation')
  if (uncountedLines(db, count.id) > 0)
    throw new Error('Physical stock count has missing quantities; complete the count before approval')
  const moved = stockMovedSince(db, count.id, 4)
  if (moved.length === 0) return count
  const names = `${moved.slice(0, 3).join(', ')}${moved.length > 3 ? '…' : ''}`
  throw new Error(
    `Stock changed after this count started (${names}). Use “Restart from current inventory” to take a fresh snapshot.`,
  )
}

function reconcileStockCount(
  { db, session: { userId } }: Request,
  input: Untrusted<{ countId: number }>,
): { ok: true } {
  return tx(db, () => {
    const count = reviewStockCountBeforeApprovalV24(db, input.countId)
    const { id, countNumber } = count
    const differences = all<{ productId: number; delta: number; unitCost: number }>(
      db,
      `SELECT i.product_id AS productId, ROUND(i.counted_qty - p.stock_quantity, 6) AS delta, i.unit_cost AS unitCost
       FROM stock_count_items i JOIN products p ON p.id = i.product_id
       WHERE i.count_id = ? AND delta <> 0 ORDER BY i.id`,
      id,
    )
    const reason = `Stock count ${countNumber}`
    for (const difference of differences)
      moveStock(db, { ...difference, type: 'CORRECTION', reason, reference: countNumber, userId })
    run(
      db,
      `UPDATE stock_count_items
       SET approved_qty = counted_qty, reason = COALESCE(NULLIF(reason, ''), 'Stock count reconciliation')
       WHERE count_id = ?`,
      id,
    )
    update(db, 'stock_counts', id, { status: 'reconciled', approved_by: userId, reconciled_at: sqlTime() })
    auditCount(db, userId, 'STOCK_COUNT_RECONCILED', count, { adjustments: differences.length })
    return { ok: true }
  })
}

const counters: Access = { roles: ['owner', 'housekeeper'] }

export const countOperations = {
  createStockCount: operation(counters, createStockCount),
  listStockCounts: operation(counters, listStockCounts),
  getStockCount: onValue<number>()(counters, getStockCount),
  updateStockCountItem: operation(counters, updateStockCountItem),
  submitStockCount: operation(counters, submitStockCount),
  cancelStockCount: operation({ roles: ['owner'] }, cancelStockCount),
  restartStockCount: operation({ roles: ['owner'] }, restartStockCount),
  reconcileStockCount: operation({ roles: ['owner'] }, reconcileStockCount),
}
