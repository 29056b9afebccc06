/** Sending goods and services to the buyer. Goods leave the stock, and count as delivered, when they are dispatched. */
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { fingerprintOf } from '../../gateway/fingerprint.ts'
import { idOf, isRecord, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import { freeStock } from '../../stock/freeStock.ts'
import type { HandOver, MovementUnit } from '../../stock/ledger.ts'
import { goneBefore, moveOnce } from '../../stock/movedBefore.ts'
import { refreshReadiness } from '../derived.ts'
import { type Actor, activeProduct, lineRow, numberOf, type StoredLine, tenderRow, touch } from '../rows.ts'
import { leftOf, minor, qty } from '../values.ts'
import { dispatchNote, movedForTender } from './movedBefore.ts'
import { consume, settlePromises } from './reservations.ts'

/**
 * Turns a dispatch request into a delivery record, stock movements and new counts on the tender
 * lines. The lines are checked before the first write, first singly and then together per product.
 * Posting then goes line by line: goods leave the ledger and use up their reservation, and the
 * delivered count and cost rise. Afterwards the tender's promises are cut back to what the stock
 * still covers. The audit entry written last is also what a repeated request is recognised by, so
 * its action and keys are data that the code reads back.
 */
interface DispatchLine {
  readonly lineId: number
  readonly quantity: number
  /** Of a service. Goods cost what their product costs today. */
  readonly actualUnitCostBase?: number
}

export interface Dispatch {
  readonly tenderId: number
  /** With it, the very same request may be sent again. */
  readonly requestId?: string
  readonly recipientName?: string
  readonly acceptanceNote?: string
  readonly notes?: string
  readonly lines: readonly DispatchLine[]
}

/**
 * A request line that has passed its own checks, with its unit cost fixed. `free` belongs to the
 * product, so lines of the same product carry the same figure and must share it.
 */
interface Leaving {
  readonly line: StoredLine
  readonly quantity: number
  readonly unitCost: number
  /** None for a service. */
  readonly goods?: { readonly productId: number; readonly free: number }
}

/** A tender line's unit is taken to be its product's own. */
export function countedIn(unit: string, displayQuantity: number): MovementUnit {
  // With a factor of 1 the display quantity is the base quantity too. It takes the sign of the
  // movement: a dispatch passes it negative, a return positive.
  return { displayUnit: unit, baseUnit: unit, factorToBase: 1, displayQuantity }
}

/** Moves what a line has delivered and what that cost, up or down. */
export function countDelivered(db: Db, lineId: number, quantity: number, cost: number): void {
  // Adds to the line as it is stored now, not to a copy the caller read earlier. Both results stop
  // at zero: taking 5 back from 3 delivered leaves 0.
  const line = lineRow(db, lineId)
  update(db, 'tender_lines', lineId, {
    delivered_quantity: Math.max(0, roundBaseQuantityV3(line.deliveredQuantity + quantity)),
    actual_cost_base: Math.max(0, line.actualCostBase + cost),
  })
  refreshReadiness(db, lineId)
}

/** A dispatch keeps its request id nowhere but in its entry of the activity log. */
function isReplay(db: Db, requestId: string, same: { userId: number; tenderId: number; fingerprint: string }): boolean {
  const earlier = get<typeof same>(
    db,
    `SELECT user_id AS userId, details ->> 'tenderId' AS tenderId, details ->> 'requestFingerprint' AS fingerprint
     FROM audit_logs WHERE action = 'TENDER_DELIVERY_DISPATCHED' AND json_extract(details, '$.requestId') = ?`,
    requestId,
  )
  if (!earlier) return false
  // An id that comes back with another user, tender or content is refused, not taken for a repeat:
  // sent first for 5 pieces and then for 6, it throws.
  if (earlier.userId !== same.userId || earlier.tenderId !== same.tenderId || earlier.fingerprint !== same.fingerprint)
    throw new Error('Tender dispatch request replay differs')
  return true
}

function readLeaving(db: Db, line: StoredLine, asked: Untrusted<DispatchLine>): Leaving {
  const quantity = qty(asked.quantity, 'Delivery quantity')
  // The tolerance lets rounding residue through, no real excess: with 10 ordered and 4 delivered,
  // 6 may go and 7 may not.
  if (quantity > leftOf(line.quantity, line.deliveredQuantity) + FRACTION_NOISE)
    throw new Error(`${line.description}: delivery exceeds remaining quantity`)
  // A service returns before any stock is looked at. A missing unit cost counts as 0.
  if (line.lineKind === 'service')
    return { line, quantity, unitCost: minor(asked.actualUnitCostBase ?? 0, 'Actual service unit cost') }
  const product = activeProduct(db, line.productId, `${line.description}: linked stock item is unavailable`)
  const { tenderId } = line
  // Asked for the whole tender, not for the line, so a line may take what is promised to a sister
  // line. settlePromises corrects that promise afterwards.
  const { available } = freeStock(db, product.id, { tenderId })
  // Goods of a dispatch that a restore has lost have left the stock already. Without adding them,
  // entering that dispatch again would fail for lack of stock: 2 available and 5 gone before make
  // 7.
  const free = roundBaseQuantityV3(available + goneBefore(movedForTender(db, tenderId, product.id)))
  if (quantity > free + FRACTION_NOISE)
    throw new Error(`${product.name}: only ${free} is available after other tender commitments`)
  return { line, quantity, unitCost: product.costPrice, goods: { productId: product.id, free } }
}

function readLines(db: Db, tenderId: number, sent: unknown): Leaving[] {
  if (!Array.isArray(sent) || sent.length < 1 || sent.length > 500) throw new Error('Add 1–500 delivery lines')
  const leaving = new Map<number, Leaving>()
  for (const item of sent) {
    const asked = isRecord(item) ? item : {}
    const line = lineRow(db, asked.lineId)
    // Each entry is measured against the same stored remainder, so two entries of 6 for a line
    // that lacks 6 would both pass.
    if (leaving.has(line.id)) throw new Error('Repeated Tender delivery line')
    if (line.tenderId !== tenderId) throw new Error('Delivery line does not belong to this tender')
    leaving.set(line.id, readLeaving(db, line, asked))
  }
  return [...leaving.values()]
}

/**
 * Lines of one product were each held against its whole free stock. With 10 free, two lines of 6
 * pass singly and fail here at 12.
 */
function checkTogether(lines: readonly Leaving[]): void {
  const taken = new Map<number, number>()
  for (const { goods, quantity } of lines) {
    if (!goods) continue
    const sum = roundBaseQuantityV3((taken.get(goods.productId) ?? 0) + quantity)
    if (sum > goods.free + FRACTION_NOISE) throw new Error('Combined delivery lines exceed free product stock')
    taken.set(goods.productId, sum)
  }
}

function postLine(db: Db, delivery: { id: number; number: string; userId: number }, leaving: Leaving) {
  const { line, quantity, unitCost, goods } = leaving
  const costBase = lineTotal(unitCost, quantity)
  // Stored with the delivery line: a later return or transit loss reads it to tell whether goods
  // left the stock.
  const stockMutated = goods !== undefined
  insert(db, 'tender_delivery_lines', {
    delivery_id: delivery.id,
    tender_line_id: line.id,
    product_id: goods?.productId,
    quantity,
    unit: line.unit,
    actual_unit_cost_base: unitCost,
    actual_cost_base: costBase,
    stock_mutated: stockMutated,
  })
  if (goods) {
    // Reference and note are matched again by movedForTender, which finds the tender line by the
    // note and pairs a return with its dispatch by the reference. Changing the form of either
    // breaks that match.
    const movement = {
      productId: goods.productId,
      type: 'CORRECTION',
      movedFor: 'tender',
      delta: -quantity,
      unitCost,
      reason: 'Tender warehouse dispatch' satisfies HandOver,
      reference: delivery.number,
      note: dispatchNote(line.id),
      userId: delivery.userId,
      unit: countedIn(line.unit, -quantity),
    } as const
    moveOnce(db, movement, movedForTender(db, line.tenderId, goods.productId))
    // Takes no more than the open promise: of 6 sent against 4 promised, the reservation counts 4.
    consume(db, line.id, goods.productId, quantity)
  }
  countDelivered(db, line.id, quantity, costBase)
  return { lineId: line.id, quantity, costBase, stockMutated }
}

export function dispatchTenderDeliveryV24(db: Db, input: Untrusted<Dispatch>, { userId }: Actor): number {
  const tenderId = idOf(input.tenderId)
  const requestId = input.requestId === undefined ? null : reqText(input.requestId, 'Stable delivery request ID', 120)
  const fingerprint = fingerprintOf(input)
  // Comes before the status and quantity checks. A repeat finds its goods delivered already and
  // would otherwise fail instead of getting the same answer.
  if (requestId && isReplay(db, requestId, { userId, tenderId, fingerprint })) return tenderId
  if (tenderRow(db, tenderId).status !== 'won') throw new Error('Only a Won tender can be dispatched')
  const leaving = readLines(db, tenderId, input.lines)
  checkTogether(leaving)

  const id = insert(db, 'tender_deliveries', {
    tender_id: tenderId,
    recipient_name: optionalText(input.recipientName, 180),
    acceptance_note: optionalText(input.acceptanceNote, 600),
    notes: optionalText(input.notes, 800),
    dispatched_by: userId,
    dispatched_at: sqlTime(),
  })
  // The number is made from the row's id, so the row has to exist first. The stock movements below
  // need the number as their reference.
  const number = numberOf('TD', id, 5)
  update(db, 'tender_deliveries', id, { delivery_number: number })
  const lines = leaving.map((one) => postLine(db, { id, number, userId }, one))
  // Waits until all lines are posted, because any of them may have used goods promised to another
  // line of this tender.
  settlePromises(db, tenderId, userId)
  touch(db, tenderId, userId)
  // isReplay looks for `requestId`, `tenderId` and `requestFingerprint` under these names. Without
  // a request id both it and the fingerprint are null, and the same request sent again is a new
  // dispatch.
  const details = { tenderId, deliveryNumber: number, requestId, requestFingerprint: requestId && fingerprint, lines }
  audit(db, { user: userId, action: 'TENDER_DELIVERY_DISPATCHED', type: 'tender_delivery', id, details })
  return tenderId
}
