/** Who finds the goods of an order that aren't in stock, and how far they have come. Neither stock nor money moves. */
import { hasTenderCapability } from '../../business/tenderPolicy.ts'
import { sqlTime } from '../../db/clock.ts'
import { all, type Db } from '../../db/sql.ts'
import { fingerprintOf } from '../../gateway/fingerprint.ts'
import { isAbsent, isAmong, isGiven } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import { exceeds, totalQuantity } from '../amounts.ts'
import { type AtOrder, type Command, type OrderCommand, openCommand } from '../commands.ts'
import { activeSupplier, activeUser, boundedText, readId, readQuantity } from '../input.ts'
import { childrenOf, lineOf } from '../orders.ts'

/**
 * What a person can report. The other statuses of an assignment, 'needed', 'part_received' and
 * 'received', are worked out from the facts and can't be sent in.
 */
const reportedStatuses = ['contacted', 'ordered', 'unavailable'] as const
type ReportedStatus = (typeof reportedStatuses)[number]

/**
 * Both are null where no supplier is set, because the name is looked up by the id.
 */
interface Supplier {
  readonly supplierId: number | null
  readonly supplierName: string | null
}

interface SourcingUpdate extends Supplier {
  readonly entityId: string
  readonly status: ReportedStatus
  readonly reference: string
  readonly notes: string
  readonly createdAt: string
}

interface ReceiptAllocation {
  readonly entityId: string
  readonly receiptItemId: number
  readonly quantity: number
  /** A trace names goods that the order's tender has received already. */
  readonly allocationKind: 'independent' | 'tender_trace'
}

interface Assigned extends Supplier {
  readonly id: number
  readonly entityId: string
  readonly lineId: number
  readonly assignedUserId: number
  readonly assignedUserName: string
  readonly quantity: number
  readonly notes: string | null
}

/**
 * The last two members aren't stored: `withProgress` derives them at each reading, so they can't
 * disagree with the receipts.
 */
export interface SourcingAssignment extends Assigned {
  readonly updates: readonly SourcingUpdate[]
  readonly receipts: readonly ReceiptAllocation[]
  readonly receivedQuantity: number
  readonly status: 'needed' | ReportedStatus | 'part_received' | 'received'
}

function withProgress(
  assigned: Assigned,
  updates: SourcingUpdate[],
  receipts: ReceiptAllocation[],
): SourcingAssignment {
  // Relies on the updates coming in the order of their ids; in another order, an old report could
  // pass for the latest.
  const latest = updates.at(-1)
  // The latest update replaces the supplier as a whole. If it names none, the assignment shows
  // none, even where one was chosen at the start.
  const { supplierId, supplierName } = latest ?? assigned
  const receivedQuantity = totalQuantity(receipts)
  // With 10 assigned, 4 received gives 'part_received' and 10 gives 'received'.
  const arrived = exceeds(receivedQuantity, [assigned.quantity]) ? 'part_received' : 'received'
  // Goods that arrived outweigh any report: after a receipt of 4, a later 'unavailable' still
  // leaves 'part_received'. Without receipts the last report counts, and without reports the
  // assignment is 'needed'.
  const status = receivedQuantity > 0 ? arrived : (latest?.status ?? 'needed')
  return { ...assigned, supplierId, supplierName, updates, receipts, receivedQuantity, status }
}

/**
 * The alias is put straight into the SQL, so pass nothing but fixed text. The name comes from a
 * subquery, not a join, so a row without supplier isn't lost.
 */
const supplierOf = (row: string) =>
  `${row}.supplier_id AS supplierId, (SELECT name FROM suppliers WHERE id = ${row}.supplier_id) AS supplierName`

export function assignmentsOf(db: Db, orderId: number): SourcingAssignment[] {
  // Runs one query per table for the whole order, and the result is then asked by assignment id;
  // this spares a query for each assignment. Table and columns become part of the SQL and have to
  // be fixed text, while the order's id is bound.
  const factsIn = <Row>(table: string, columns: string) =>
    childrenOf<Row>(
      db,
      `SELECT a.id AS parentId, ${columns} FROM customer_po_sourcing_v24 a JOIN ${table} f ON f.assignment_id = a.id
       WHERE a.order_id = ? ORDER BY f.id`,
      orderId,
    )
  const updatesOf = factsIn<SourcingUpdate>(
    'customer_po_sourcing_updates_v24',
    `f.entity_id AS entityId, f.status, ${supplierOf('f')}, f.reference, f.notes, f.created_at AS createdAt`,
  )
  const receiptsOf = factsIn<ReceiptAllocation>(
    'customer_po_receipts_v24',
    inCamelCase('f', 'entity_id, receipt_item_id, quantity, allocation_kind'),
  )
  // The name shown is the user's present one, joined at each reading rather than kept with the
  // assignment.
  return all<Assigned>(
    db,
    `SELECT a.id, a.entity_id AS entityId, a.order_line_id AS lineId, u.id AS assignedUserId,
       u.full_name AS assignedUserName, ${supplierOf('a')}, a.quantity, a.notes
     FROM customer_po_sourcing_v24 a JOIN users u ON u.id = a.assigned_user_id WHERE a.order_id = ? ORDER BY a.id`,
    orderId,
  ).map((assigned) => withProgress(assigned, updatesOf(assigned.id), receiptsOf(assigned.id)))
}

/**
 * Searches within this order only, so the id of another order's assignment gives undefined, which
 * the callers refuse.
 */
export function assignmentOf({ db, order }: AtOrder, assignmentId: unknown): SourcingAssignment | undefined {
  const wanted = readId(assignmentId)
  return assignmentsOf(db, order.id).find(({ id }) => id === wanted)
}

interface ReceiptItem {
  readonly id: number
  readonly productId: number
  readonly quantity: number
  readonly receiptNumber: string
  readonly supplierName: string | null
}

/**
 * Offers the 200 newest receipt items of the order's products, counted in the base quantity where
 * there is one. `INDEXED BY` makes SQLite fail the query if that index is missing or can't be
 * used, so the index can't be dropped or renamed without changing this.
 */
function receiptItemsFor({ db, order }: AtOrder): ReceiptItem[] {
  return all(
    db,
    `SELECT i.id, i.product_id AS productId, COALESCE(i.base_quantity, i.quantity) AS quantity,
       r.receipt_number AS receiptNumber, r.supplier_name_snapshot AS supplierName
     FROM stock_receipt_items i JOIN stock_receipts r ON r.id = i.receipt_id
     WHERE i.id IN (
       SELECT id FROM stock_receipt_items INDEXED BY idx_receipt_items_product
       WHERE product_id IN (SELECT product_id FROM customer_order_lines_v24 WHERE order_id = ?) ORDER BY id DESC LIMIT 200)
     ORDER BY i.id DESC`,
    order.id,
  )
}

/** The assignments, and what this person may choose from to add to them. */
export function readCustomerOrderSourcingV24(at: AtOrder) {
  const { db, order, actor } = at
  // Someone who may only view still gets the assignments; the lists to choose from are then empty
  // instead of the request being refused.
  const sources = hasTenderCapability(db, actor.role, 'source')
  const names = (sql: string) => all<{ id: number; name: string }>(db, sql)
  // Only the owner assigns, so for others this query isn't run.
  const staff = 'SELECT id, full_name AS name FROM users WHERE is_active = 1 ORDER BY full_name LIMIT 200'
  return {
    orderId: order.id,
    assignments: assignmentsOf(db, order.id),
    staff: actor.role === 'owner' ? names(staff) : [],
    suppliers: sources ? names('SELECT id, name FROM suppliers WHERE is_active = 1 ORDER BY name LIMIT 500') : [],
    receiptItems: sources && actor.role !== 'salesperson' ? receiptItemsFor(at) : [],
  }
}

/**
 * The limit is tested on the text as it came, and the surrounding space is cut off afterwards.
 */
const sourcingText = (value: unknown, limit: number) =>
  boundedText(value, limit, 'Reference or notes are required').trim()

export const sourcingQuantity = (value: unknown) => readQuantity(value, 'Valid positive quantity is required')

/** The fingerprint is that of the input as it came, in the order of its members. */
export function openSourcing(
  at: AtOrder,
  input: Untrusted<OrderCommand>,
  { within, ...table }: { name: string; differs: string; within: Record<string, number> },
): Command {
  // `within` tells which row the request belongs to: the order for an assignment, the assignment
  // for an update or a receipt.
  const sent = { within, requestId: sourcingText(input.requestId, 120), fingerprint: fingerprintOf(input) }
  return openCommand(at, { ...table, fingerprintColumn: 'fingerprint', userColumn: 'recorded_by' }, sent)
}

/**
 * No supplier is a valid choice and gives null. One that is named has to pass `activeSupplier`,
 * which is called for its refusal alone.
 */
function chosenSupplier(db: Db, value: unknown, refusal: string): number | null {
  if (isAbsent(value)) return null
  const id = readId(value)
  activeSupplier(db, id, refusal)
  return id
}

interface AssignmentDraft extends OrderCommand {
  readonly lineId: number
  readonly assignedUserId: number
  readonly quantity: number
  readonly supplierId?: number | null
  readonly notes?: string
}

export function assignCustomerOrderSourcingV24(at: AtOrder, input: Untrusted<AssignmentDraft>): void {
  const { db, order } = at
  // The line may be undefined here; that is refused only after the check for a repeated request.
  const line = lineOf(order, readId(input.lineId))
  const quantity = sourcingQuantity(input.quantity)
  const command = openSourcing(at, input, {
    name: 'customer_po_sourcing_v24',
    within: { order_id: order.id },
    differs: 'Assignment replay differs',
  })
  // Has to stand before the checks below. If a line of 10 was assigned in full, the repeated
  // request would count its own 10 again and be refused, though it had succeeded.
  if (command.doneBefore) return
  if (order.status !== 'confirmed' || !line) throw new Error('Choose a confirmed PO line')
  const userId = activeUser(db, readId(input.assignedUserId), 'Choose active assigned staff')
  const supplierId = chosenSupplier(db, input.supplierId, 'Choose active supplier')
  // Adds up what is assigned on this line to anybody, whether or not it has been received.
  const assigned = totalQuantity(assignmentsOf(db, order.id).filter(({ lineId }) => lineId === line.id))
  // Of 10 on the line with 6 assigned, 4 more pass and 5 are refused.
  if (exceeds(line.quantity, [assigned, quantity]))
    throw new Error('Sourcing quantity exceeds the PO quantity not yet assigned')
  const notes = isGiven(input.notes) ? sourcingText(input.notes, 500) : null
  command.record({ order_line_id: line.id, assigned_user_id: userId, supplier_id: supplierId, quantity, notes })
}

interface UpdateDraft extends OrderCommand {
  readonly assignmentId: number
  readonly status: ReportedStatus
  readonly supplierId?: number | null
  readonly reference: string
  readonly notes: string
}

export function updateCustomerOrderSourcingV24(at: AtOrder, input: Untrusted<UpdateDraft>): void {
  const { db, order, actor } = at
  // Checked before the request is opened, so even a repeat is answered only to the assigned person
  // or the owner. An unknown assignment is refused in the same words as somebody else's.
  const assignment = assignmentOf(at, input.assignmentId)
  if (!assignment || (actor.role !== 'owner' && actor.userId !== assignment.assignedUserId))
    throw new Error('Only the assigned employee or Owner can report sourcing')
  const command = openSourcing(at, input, {
    name: 'customer_po_sourcing_updates_v24',
    within: { assignment_id: assignment.id },
    differs: 'Sourcing update replay differs',
  })
  if (command.doneBefore) return
  // Taken out as a constant so that the type proven by `isAmong` still holds when it is recorded.
  const { status } = input
  if (order.status !== 'confirmed' || !isAmong(reportedStatuses, status))
    throw new Error('Choose an open PO and valid sourcing progress')
  // Adds a row and leaves the assignment as it is; `withProgress` then takes status and supplier
  // from it. Leaving out the supplier therefore clears the one shown.
  command.record({
    status,
    supplier_id: chosenSupplier(db, input.supplierId, 'Choose an active supplier'),
    reference: sourcingText(input.reference, 180),
    notes: sourcingText(input.notes, 500),
    created_at: sqlTime(),
  })
}
