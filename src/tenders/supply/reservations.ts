/** Stock that is promised to the lines of a won tender. Every change of a reservation is made here. */
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, type SqlValue, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { FRACTION_NOISE, QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import type { FullTenderLine, TenderReservation } from '../../shared/tenders/records.ts'
import { freeStock, openQuantity } from '../../stock/freeStock.ts'
import { goneBefore } from '../../stock/movedBefore.ts'
import { refreshReadiness } from '../derived.ts'
import { type Actor, lineRow, linesOf, type StoredLine, tenderRow, touch } from '../rows.ts'
import { leftOf } from '../values.ts'
import { movedForTender } from './movedBefore.ts'
import { receivedFor, requireShortfall } from './requirements.ts'

/** One row a line and product, used again after it was fulfilled or released. */
interface Reservation extends Pick<TenderReservation, 'id' | 'status'> {
  readonly lineId: number
  readonly reserved: number
  readonly dispatched: number
  readonly released: number
  readonly open: number
}

const reservations = `SELECT id, status, tender_line_id AS lineId, quantity_reserved AS reserved,
    quantity_dispatched AS dispatched, quantity_released AS released, ${openQuantity} AS open
  FROM tender_stock_reservations`

export function reservationOf(db: Db, lineId: number, productId: number | null): Reservation | undefined {
  return get(db, `${reservations} WHERE tender_line_id = ? AND product_id = ?`, lineId, productId)
}

function change(db: Db, { id }: Reservation, changes: Readonly<Record<string, SqlValue>>): void {
  update(db, 'tender_stock_reservations', id, { ...changes, updated_at: sqlTime() })
}

/**
 * Raises a line's promise to what `wanted` makes of the present one, as far as the stock goes. A promise never shrinks
 * here, and the tender's other lines count as others: two of them can't be promised the same goods.
 */
export function commitStock(
  db: Db,
  line: Pick<StoredLine, 'tenderId' | 'id'> & { readonly productId: number },
  wanted: (promised: number) => number,
  userId: number,
): { readonly promised: number; readonly added: number } {
  const row = reservationOf(db, line.id, line.productId)
  const before = row?.open ?? 0
  const { available } = freeStock(db, line.productId, { lineId: line.id })
  const promised = roundBaseQuantityV3(Math.max(before, Math.min(wanted(before), available)))
  if (promised > FRACTION_NOISE && row)
    change(db, row, {
      quantity_reserved: roundBaseQuantityV3(row.dispatched + row.released + promised),
      status: 'active',
    })
  else if (promised > FRACTION_NOISE)
    insert(db, 'tender_stock_reservations', {
      tender_id: line.tenderId,
      tender_line_id: line.id,
      product_id: line.productId,
      quantity_reserved: promised,
      reserved_by: userId,
      reserved_at: sqlTime(),
      updated_at: sqlTime(),
    })
  return { promised, added: leftOf(promised, before) }
}

/** Goods have left for the buyer. More may leave than was promised. */
export function consume(db: Db, lineId: number, productId: number, quantity: number): void {
  const row = reservationOf(db, lineId, productId)
  if (!row) return
  const dispatched = roundBaseQuantityV3(row.dispatched + Math.min(row.open, quantity))
  const isUsedUp = row.reserved <= dispatched + row.released + QUANTITY_TOLERANCE
  change(db, row, { quantity_dispatched: dispatched, status: isUsedUp ? 'fulfilled' : row.status })
}

/** Goods have come back. They are held again only as far as the line lacks them: nobody else could sell the rest. */
export function reopen(db: Db, lineId: number, productId: number, quantity: number, lacking: number): void {
  const row = reservationOf(db, lineId, productId)
  if (!row) return
  const dispatched = leftOf(row.dispatched, quantity)
  const open = leftOf(row.reserved, dispatched + row.released)
  change(db, row, { quantity_dispatched: dispatched, status: 'active' })
  if (open > lacking) release(db, { ...row, open }, leftOf(open, lacking))
}

function release(db: Db, row: Reservation, quantity = row.open): void {
  change(db, row, {
    quantity_released: roundBaseQuantityV3(row.released + quantity),
    status: quantity < row.open ? 'active' : 'released',
  })
  refreshReadiness(db, row.lineId)
}

/** Answers how many reservations were given back. */
export function releaseAll(db: Db, tenderId: number): number {
  const active = all<Reservation>(db, `${reservations} WHERE tender_id = ? AND status = 'active'`, tenderId)
  for (const row of active) release(db, row)
  return active.length
}

type StockLine = StoredLine & { readonly productId: number }

export const undelivered = (line: Pick<FullTenderLine, 'quantity' | 'deliveredQuantity'>) =>
  leftOf(line.quantity, line.deliveredQuantity)

/** What a line wants of the stock: its share of the shelf, and what was bought for it and has not left yet. */
function wantedStock(db: Db, line: StockLine): number {
  const { open = 0, dispatched = 0 } = reservationOf(db, line.id, line.productId) ?? {}
  const bought = leftOf(receivedFor(db, line), dispatched)
  // A line that planned nothing from an empty shelf takes whatever has arrived since.
  const ofShelf = line.fulfilmentMode === 'buy_for_tender' ? 0 : line.expectedStockQty || line.quantity
  return Math.max(open, Math.min(undelivered(line), ofShelf + bought))
}

function reserveLine(db: Db, line: StockLine, userId: number) {
  const { promised: reserved } = commitStock(db, line, () => wantedStock(db, line), userId)
  const shortfall = leftOf(undelivered(line), reserved)
  requireShortfall(db, line, shortfall, userId)
  return { lineId: line.id, productId: line.productId, reserved, shortfall, readiness: refreshReadiness(db, line.id) }
}

/**
 * A line of a won tender was changed, or lost goods on the way. To be bought is what its plan leaves to suppliers and
 * has not come yet, and more where the stock can't give the rest.
 */
export function recountPurchase(db: Db, lineId: number, userId: number): void {
  const line = lineRow(db, lineId)
  const { productId } = line
  if (!productId) return
  const planned = leftOf(line.quantity, line.expectedStockQty + receivedFor(db, line))
  const { available } = freeStock(db, productId, { lineId })
  const { open = 0 } = reservationOf(db, lineId, productId) ?? {}
  const lacking = undelivered(line)
  requireShortfall(db, line, Math.min(leftOf(lacking, open), Math.max(planned, leftOf(lacking, available))), userId)
  refreshReadiness(db, lineId)
}

/** A line may send what was promised to another one of its tender. That one lacks it from then on. */
export function settlePromises(db: Db, tenderId: number, userId: number): void {
  for (const [productId, lines] of Map.groupBy(linesOf(db, tenderId), (line) => line.productId)) {
    if (!productId) continue
    const { stock, reservedByOthers } = freeStock(db, productId)
    if (reservedByOthers <= stock) continue
    // Goods of a delivery that a restore has lost needn't lie here to be sent.
    const gone = goneBefore(movedForTender(db, tenderId, productId))
    for (const line of lines) {
      const row = reservationOf(db, line.id, productId)
      const held = roundBaseQuantityV3(freeStock(db, productId, { lineId: line.id }).available + gone)
      if (row?.status !== 'active' || row.open <= held) continue
      requireShortfall(db, { ...line, tenderId }, leftOf(undelivered(line), held), userId)
      release(db, row, leftOf(row.open, held))
    }
  }
}

/** Never fails for lack of stock: what can't be promised is to be bought. Run again, it adds what has come free. */
export function reserveTenderV24(db: Db, input: Untrusted<{ tenderId: number }>, { userId }: Actor): number {
  const { id, status } = tenderRow(db, input.tenderId)
  if (status !== 'won') throw new Error('Stock can be committed only after the tender is Won')
  const outcomes = linesOf(db, id).flatMap(({ productId, ...line }) =>
    productId && line.lineKind === 'stock' ? [reserveLine(db, { ...line, tenderId: id, productId }, userId)] : [],
  )
  touch(db, id, userId)
  audit(db, { user: userId, action: 'TENDER_STOCK_RESERVED', type: 'tender', id, details: { outcomes } })
  return id
}

export function releaseTenderReservationsV24(
  db: Db,
  input: Untrusted<{ tenderId: number; reason: string }>,
  { userId }: Actor,
): number {
  const reason = reqText(input.reason, 'Reservation release reason', 400)
  const { id } = tenderRow(db, input.tenderId)
  const count = releaseAll(db, id)
  touch(db, id, userId)
  audit(db, { user: userId, action: 'TENDER_RESERVATIONS_RELEASED', type: 'tender', id, details: { reason, count } })
  return id
}
