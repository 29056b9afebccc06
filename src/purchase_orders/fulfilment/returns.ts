/**
 * Goods that come back. Usable ones are stock again at once; damaged ones wait outside it until the owner writes them
 * off or has them repaired. No money moves here: that takes a credit note.
 */
import { all, type Db, unlessTaken } from '../../db/sql.ts'
import { contentHash } from '../../gateway/fingerprint.ts'
import { isAmong } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { HandOver } from '../../stock/ledger.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import { exceeds, remainder, totalQuantity } from '../amounts.ts'
import { type AtOrder, logChange, type OrderCommand, openCommand, type RequestedTable } from '../commands.ts'
import { readDay, readId, readQuantity, readText } from '../input.ts'
import { type CustomerOrderLine, childrenOf, lineOf } from '../orders.ts'
import { acceptedOf, type Delivered, type Deliveries, deliveriesOf } from './progress.ts'
import { moveOrderStock, type StockRules } from './stock.ts'

/**
 * Books goods that come back against one order line, and what is then done about them. Both
 * recorders go the same way: they read the raw input, open the command, leave early if the request
 * was done before, check the state, post the stock, then write the row and its log entry. A replay
 * has to leave before the limits are tested, since the first run has already used up part of them.
 * What can still be replaced or waits in quarantine isn't read from a column: returnsOf works it
 * out from the actions each time.
 */
const sourceKinds = ['warehouse', 'supplier', 'tender'] as const
const conditions = ['usable', 'damaged'] as const
const actionKinds = ['replacement', 'writeoff', 'repair_usable'] as const

/** What a return and an action on it both say. */
interface Occurrence {
  readonly quantity: number
  readonly reference: string
  readonly eventDate: string
  readonly reason: string
}

interface Returned extends Occurrence {
  readonly lineId: number
  readonly sourceKind: (typeof sourceKinds)[number]
  /** The dispatch, acceptance or allocation by which the goods had gone out. */
  readonly sourceId: number
  /**
   * Stays as it was inspected on receipt. A repair is an action of its own and doesn't turn
   * "damaged" into "usable" here.
   */
  readonly condition: (typeof conditions)[number]
  readonly recipientName: string
}

interface Recorded {
  readonly entityId: string
  readonly movementId: number | null
}

type ActionKind = (typeof actionKinds)[number]
type ReturnAction = Occurrence & Recorded & { readonly kind: ActionKind }

export interface CustomerOrderReturn extends Returned, Recorded {
  readonly id: number
  readonly actions: readonly ReturnAction[]
  readonly replacedQuantity: number
  readonly quarantinedQuantity: number
}

/**
 * Reads the actions of the whole order in one query and hands them out by return id, so the number
 * of queries doesn't grow with the returns.
 */
export function returnsOf(db: Db, orderId: number): CustomerOrderReturn[] {
  const actionsOf = childrenOf<ReturnAction>(
    db,
    `SELECT r.id AS parentId, ${inCamelCase('a', 'entity_id, kind, quantity, reference, event_date, reason, movement_id')}
     FROM customer_po_returns_v24 r JOIN customer_po_return_actions_v24 a ON a.return_id = r.id
     WHERE r.order_id = ? ORDER BY a.id`,
    orderId,
  )
  return all<Returned & Recorded & { id: number }>(
    db,
    `SELECT id, entity_id AS entityId, order_line_id AS lineId,
       ${inCamelCase('r', 'source_kind, source_id, quantity, condition, reference, recipient_name, event_date, reason, movement_id')}
     FROM customer_po_returns_v24 r WHERE order_id = ? ORDER BY id`,
    orderId,
  ).map((returned) => {
    const actions = actionsOf(returned.id)
    const replacedQuantity = totalQuantity(actions.filter(({ kind }) => kind === 'replacement'))
    const disposed = totalQuantity(actions.filter(({ kind }) => kind !== 'replacement'))
    // Write-offs and repairs empty the quarantine, replacements don't. Of 10 damaged pieces with 4
    // written off, 3 repaired and 10 replaced, 3 are still in it. A usable return never has any.
    const quarantinedQuantity = returned.condition === 'damaged' ? remainder(returned.quantity, disposed) : 0
    return { ...returned, actions, replacedQuantity, quarantinedQuantity }
  })
}

export const readCustomerOrderReturnsV24 = ({ db, order }: AtOrder) => ({
  orderId: order.id,
  returns: returnsOf(db, order.id),
})

const stamps = { fingerprintColumn: 'fingerprint', userColumn: 'recorded_by' } as const
const returns: RequestedTable = { name: 'customer_po_returns_v24', ...stamps, differs: 'Return request replay differs' }
const actions: RequestedTable = {
  name: 'customer_po_return_actions_v24',
  ...stamps,
  differs: 'Return action replay differs',
}

const stockRules: StockRules = {
  unstocked: 'An active mapped product with the same inventory unit is required',
  short: 'Insufficient free stock for replacement after reservations',
}

/** What each does to the stock. The rest, a damaged return and a write-off, leave it alone. */
const stockEffects: Readonly<Record<string, readonly [sign: number, reason: HandOver]>> = {
  usable: [1, 'Inspected usable Customer PO return'],
  replacement: [-1, 'Customer PO replacement accepted'],
  repair_usable: [1, 'Inspected repaired Customer PO return'],
}

/**
 * Takes a return's condition or an action's kind as `what`. Null means that no movement was made,
 * and the row then stores null as its movement. A replacement of 3 gives a delta of -3. Only a
 * replacement gets by without a product: usable or repaired goods of such a line are refused by
 * moveOrderStock.
 */
function postStock(at: AtOrder, line: CustomerOrderLine, what: string, { quantity, reference }: Occurrence) {
  const effect = stockEffects[what]
  // What isn't in the catalogue never lay in the stock, and the customer gets new goods all the same.
  if (!effect || (what === 'replacement' && line.productId === null)) return null
  const [sign, reason] = effect
  return moveOrderStock(at, line, { delta: sign * quantity, reason, note: reference }, stockRules)
}

/**
 * Hashes the whole raw input, so fields that aren't read here, such as `received` or `confirmed`,
 * count in the fingerprint too. All this is read before the command is opened, so even a replay
 * has to be well formed.
 */
function readOccurrence(input: Untrusted<Occurrence & OrderCommand>, labels: { reference: string; reason: string }) {
  return {
    quantity: readQuantity(input.quantity, 'Quantity must be positive with at most six decimals'),
    requestId: readText(input.requestId, 'Stable request ID', 120),
    reference: readText(input.reference, labels.reference),
    eventDate: readDay(input.eventDate, 'Date', 'Valid event date is required'),
    reason: readText(input.reason, labels.reason, 500),
    fingerprint: contentHash(input),
  }
}

const occurrenceColumns = ({ quantity, reference, eventDate, reason }: Occurrence, movementId: number | null) => ({
  quantity,
  reference,
  event_date: eventDate,
  reason,
  movement_id: movementId,
})

const REFERENCE_TAKEN = 'This reference is already recorded'

/**
 * The kind picks the list in which the source id is sought. Of the tender's deliveries only what
 * acceptedOf lets through counts.
 */
const sourcesIn = (done: Deliveries): Record<Returned['sourceKind'], readonly Delivered[]> => ({
  warehouse: done.warehouseDeliveries,
  supplier: done.directDeliveries,
  tender: acceptedOf(done.deliveries),
})

type ReturnDraft = Untrusted<OrderCommand & Returned & { readonly received: boolean }>

const unreplaced = ({ quantity, replacedQuantity }: CustomerOrderReturn) => remainder(quantity, replacedQuantity)

/** As much can come back by a delivery as the customer still has of it. What replaced returned goods is part of that. */
function readSource({ db, order }: AtOrder, input: ReturnDraft, lineId: number, quantity: number) {
  const { sourceKind: kind } = input
  const sourceId = readId(input.sourceId)
  const refusal = 'Return must reference this PO line’s accepted delivery'
  if (!isAmong(sourceKinds, kind)) throw new Error(refusal)
  const source = sourcesIn(deliveriesOf(db, order))[kind].find(({ id }) => id === sourceId)
  // A source that isn't found gives undefined here, and is refused by the same test as one that
  // belongs to another line.
  if (source?.orderLineId !== lineId) throw new Error(refusal)
  const earlier = returnsOf(db, order.id).filter((other) => other.sourceKind === kind && other.sourceId === sourceId)
  // Delivered 10, returned 4, of which 3 were replaced: the customer has 9. The 1 not replaced
  // plus the new quantity must fit into 10, so 9 pass and 10 don't.
  if (exceeds(source.quantity, [totalQuantity(earlier, unreplaced), quantity]))
    throw new Error('Return quantity exceeds delivered quantity not yet returned')
  return { source_kind: kind, source_id: sourceId }
}

/**
 * A request done before ends quietly even if the order has been cancelled since or the whole
 * delivery has come back, because those checks come after the replay. Until then `line` may still
 * be undefined.
 */
export function recordCustomerOrderReturnV24(at: AtOrder, input: ReturnDraft): void {
  const { order } = at
  const line = lineOf(order, readId(input.lineId))
  const occurrence = readOccurrence(input, { reference: 'Return receipt reference', reason: 'Return reason' })
  const inspector = readText(input.recipientName, 'Receiving inspector')
  const command = openCommand(at, returns, { within: { order_id: order.id }, ...occurrence })
  if (command.doneBefore) return
  if (line?.kind !== 'goods' || order.status !== 'confirmed') throw new Error('Choose confirmed PO goods')
  if (input.received !== true) throw new Error('Confirm actual receipt and inspection before recording returned goods')
  const { condition } = input
  const { quantity } = occurrence
  // Days are compared as text, which follows the calendar only while both are written year first
  // with padded numbers. The order's own day passes.
  if (!isAmong(conditions, condition) || occurrence.eventDate < order.orderDate)
    throw new Error('Valid inspected condition and date are required')
  const source = readSource(at, input, line.id, quantity)
  // Posted before the row is written, since the row carries the movement's id. A failure to record
  // then comes after the stock has moved, so both belong in one transaction.
  const movementId = postStock(at, line, condition, occurrence)
  const row = { order_line_id: line.id, ...source, condition, recipient_name: inspector }
  unlessTaken(REFERENCE_TAKEN, () => command.record({ ...row, ...occurrenceColumns(occurrence, movementId) }))
  const details = { lineId: line.id, quantity, condition, movementId, financialPosted: false }
  logChange(at, 'CUSTOMER_PO_RETURN_RECEIVED', details)
}

interface ActionDraft extends OrderCommand, Occurrence {
  readonly returnId: number
  readonly kind: ActionKind
  readonly confirmed: boolean
}

/**
 * Seeks the return among those of this order, so an id from another order is refused before a
 * replay is looked for. The quantities left are tested only for a new request.
 */
export function recordCustomerOrderReturnActionV24(at: AtOrder, input: Untrusted<ActionDraft>): void {
  const { db, order, actor } = at
  const returnId = readId(input.returnId)
  const returned = returnsOf(db, order.id).find(({ id }) => id === returnId)
  const line = lineOf(order, returned?.lineId)
  if (!returned || !line) throw new Error('Return does not belong to this PO')
  const occurrence = readOccurrence(input, { reference: 'Action evidence reference', reason: 'Action reason' })
  const command = openCommand(at, actions, { within: { return_id: returnId }, ...occurrence })
  if (command.doneBefore) return
  if (input.confirmed !== true || occurrence.eventDate < returned.eventDate)
    throw new Error('Confirm completed physical action and valid date')
  const { kind } = input
  const { quantity } = occurrence
  if (!isAmong(actionKinds, kind)) throw new Error('Unsupported return action')
  const replaces = kind === 'replacement'
  // Replacing is open to other roles and to usable returns as well. Ending the quarantine, by
  // write-off or repair, takes the owner and a damaged return.
  if (!replaces && (actor.role !== 'owner' || returned.condition !== 'damaged'))
    throw new Error('Owner disposition of damaged quarantine is required')
  // Two limits: the customer gets new goods whatever becomes of the damaged ones.
  const open = replaces ? unreplaced(returned) : returned.quarantinedQuantity
  // Of 5 damaged pieces with 2 written off and none replaced, a write-off of 4 exceeds the 3 left,
  // while a replacement of 5 still passes.
  if (exceeds(open, [quantity]))
    throw new Error('Action quantity exceeds the remaining replacement or quarantine quantity')
  const movementId = postStock(at, line, kind, occurrence)
  unlessTaken(REFERENCE_TAKEN, () => command.record({ kind, ...occurrenceColumns(occurrence, movementId) }))
  logChange(at, 'CUSTOMER_PO_RETURN_ACTION', { returnId, kind, quantity, movementId, financialPosted: false })
}
