/** What the customer signed for: goods from our shelves, goods straight from a supplier, or a finished service. */
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, insert } from '../../db/sql.ts'
import { isAbsent } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isCalendarDay } from '../../shared/format/dates.ts'
import { ALLOWED_EXCESS } from '../amounts.ts'
import { type AtOrder, logChange, type OrderRequest } from '../commands.ts'
import { activeSupplier, readId, readQuantity, readText } from '../input.ts'
import { type CustomerOrderLine, convertedSaleOf, lineOf } from '../orders.ts'
import { type AcceptanceKind, deliveriesOf, fulfilmentOf, overDelivers, standsAlone } from './progress.ts'
import { moveOrderStock, type StockRules } from './stock.ts'
import { requireLine, requireSourceTender } from './tenderLinks.ts'

/**
 * Records signed proof of delivery in two tables: acceptances, for supplier-direct goods and
 * services, leave our stock alone, while warehouse dispatches also move it. Each export lets its
 * reader check the order, the line and the proof, then looks for an earlier use of the same proof,
 * then weighs the quantity, and only then writes and logs. That order matters: a request sent
 * again must be recognised before the quantity check, because its own row already counts as
 * delivered and could make it look excessive.
 */
const MOST_PROOF_LINES = 5000

/** One line of a signed paper. It is used once. */
interface SignedDraft extends OrderRequest {
  /** Tells the same request, sent again, from a second trip with the same paper. Without it, both change nothing. */
  readonly requestId?: string
  readonly lineId: number
  readonly quantity: number
  readonly proofReference: string
  /**
   * At most MOST_PROOF_LINES. Together with the reference it identifies the proof.
   */
  readonly proofLineNumber: number
  readonly recipientName: string
  readonly acceptedDate: string
  /**
   * Must be exactly true; other truthy values are refused.
   */
  readonly accepted: boolean
}

interface AcceptanceDraft extends SignedDraft {
  /**
   * Checked against the kind that follows from the order line, never used to choose it.
   */
  readonly kind: AcceptanceKind
  /**
   * Required for goods, and must be absent for a service.
   */
  readonly supplierId?: number | null
}

type Proof = ReturnType<typeof readProof>

/**
 * An absent request id stays undefined, and JSON.stringify leaves such members out, so the
 * fingerprint then has no requestId at all.
 */
const readProof = (input: Untrusted<SignedDraft>, label: string) => ({
  reference: readText(input.proofReference, label),
  recipient: readText(input.recipientName, 'Receiving person'),
  date: readText(input.acceptedDate, 'Acceptance date', 10),
  proofLine: readId(input.proofLineNumber),
  requestId: isAbsent(input.requestId) ? undefined : readText(input.requestId, 'Stable request ID', 120),
})

/**
 * Days are compared as text, which works because year, month and day stand in that order with
 * leading zeros. The order's own day is accepted.
 */
const isDated = ({ order }: AtOrder, { date }: Proof) => isCalendarDay(date) && date >= order.orderDate

/** The delivery, among those that meet the condition, for which this line of the paper has served already. */
function recordedWith(db: Db, table: string, { reference, proofLine }: Proof, condition = 'true', ...ids: number[]) {
  // The table and the condition become part of the SQL, so they must be constants from this code.
  // The ids fill the condition's placeholders, which come after those of the reference and the
  // line.
  return get<{ lineId: number; fingerprint: string }>(
    db,
    `SELECT order_line_id AS lineId, fingerprint FROM ${table}
     WHERE proof_reference = ? AND proof_line_number = ? AND ${condition}`,
    reference,
    proofLine,
    ...ids,
  )
}

const ACCEPTANCES = 'customer_po_acceptances_v24'
const DISPATCHES = 'customer_po_warehouse_v24'

function signedColumns({ order, actor }: AtOrder, line: CustomerOrderLine, proof: Proof) {
  return {
    order_id: order.id,
    order_line_id: line.id,
    proof_reference: proof.reference,
    proof_line_number: proof.proofLine,
    recipient_name: proof.recipient,
    accepted_date: proof.date,
    recorded_by: actor.userId,
  }
}

function readAcceptance(at: AtOrder, input: Untrusted<AcceptanceDraft>) {
  const { db, order } = at
  if (order.status !== 'confirmed') throw new Error('Only confirmed Customer POs can record acceptance')
  if (order.originKind === 'tender') requireSourceTender(at)
  const line = requireLine(order, readId(input.lineId))
  // Any line that isn't a service counts as supplied directly; goods from our own shelves go
  // through the dispatch below instead.
  const kind: AcceptanceKind = line.kind === 'service' ? 'service' : 'direct_supplier'
  if (input.kind !== kind)
    throw new Error('Delivery kind must match goods or service; warehouse dispatch is not supported here')
  if (input.accepted !== true) throw new Error('Record only customer-confirmed acceptance')
  const quantity = readQuantity(input.quantity, 'Accepted quantity must be positive with at most six decimals')
  const proof = readProof(input, 'Acceptance proof reference')
  if (proof.proofLine > MOST_PROOF_LINES) throw new Error('Proof line number exceeds the supported limit')
  if (!isDated(at, proof)) throw new Error('Choose a valid acceptance date on or after the PO date')
  if (kind === 'service' && !isAbsent(input.supplierId))
    throw new Error('Service completion does not use supplier-delivery evidence')
  const supplierId = kind === 'service' ? null : readId(input.supplierId)
  // For a service the null supplier id passes straight through as the name, and no supplier is
  // looked up.
  const supplierName = supplierId && activeSupplier(db, supplierId, 'Choose an active supplier for direct delivery')
  return { line, kind, quantity, proof, supplierId, supplierName }
}

export function recordCustomerOrderAcceptanceV24(at: AtOrder, input: Untrusted<AcceptanceDraft>): void {
  const { db, order, actor } = at
  const { line, kind, quantity, proof, supplierId, supplierName } = readAcceptance(at, input)
  const { reference, proofLine, recipient, date, requestId } = proof
  const lineId = line.id
  // Stored and compared as this text: the order of the members is a format.
  const paper = { reference: reference.toUpperCase(), proofLine, quantity, recipient, date }
  const sent = { ...paper, userId: actor.userId, requestId }
  // The user is part of the text, so the same paper sent by another person is not taken for a
  // repeat and is refused below.
  const fingerprint = JSON.stringify({ orderId: order.id, lineId, kind, supplierId, ...sent })
  const earlier = recordedWith(db, ACCEPTANCES, proof, 'COALESCE(supplier_id, 0) = ?', supplierId ?? 0)
  if (earlier?.fingerprint === fingerprint) return
  // The line id only selects the message: the same line means changed content, another line means
  // the paper was already used elsewhere.
  if (earlier?.lineId === lineId) throw new Error('Acceptance replay has different content')
  if (earlier) throw new Error('Acceptance proof line is already assigned to another PO requirement')
  // Without this look into the other table, one paper could count twice for the same line, once
  // from the supplier and once from the warehouse.
  if (recordedWith(db, DISPATCHES, proof, 'order_line_id = ?', lineId))
    throw new Error('This proof was already recorded as warehouse delivery')
  // With 10 ordered and 7 delivered, a quantity of 3 is weighed as 7 + 3 against 10, give or take
  // ALLOWED_EXCESS.
  if (overDelivers(deliveriesOf(db, order), line, quantity))
    throw new Error('Acceptance exceeds Customer PO remaining quantity')
  insert(db, ACCEPTANCES, {
    ...signedColumns(at, line, proof),
    kind,
    supplier_id: supplierId,
    supplier_name_snapshot: supplierName,
    quantity,
    fingerprint,
    created_at: sqlTime(),
  })
  logChange(at, 'CUSTOMER_PO_ACCEPTANCE_RECORDED', {
    lineId,
    kind,
    supplierId,
    proofReference: reference,
    proofLineNumber: proofLine,
    quantity,
    stockPosted: false,
    revenuePosted: false,
  })
}

/**
 * The slack equals the one overDelivers grants, so both checks of a dispatch use the same
 * tolerance.
 */
const dispatchRules: StockRules = {
  unstocked: 'PO unit must match an active retail inventory base unit',
  short: 'Insufficient free warehouse stock after Tender reservations',
  slack: ALLOWED_EXCESS,
}

function readDispatch(at: AtOrder, input: Untrusted<SignedDraft>) {
  const { db, order } = at
  // Refuses unconfirmed orders too, since standsAlone asks for both the status and the origin.
  if (!standsAlone(order)) throw new Error('Use authoritative Tender dispatch for Tender-backed POs')
  // A sale at the till has already taken the goods from stock. This covers the sale made from the
  // quotation, and the next check covers sales linked to the order by hand.
  if (convertedSaleOf(db, order))
    throw new Error('The source Devis already posted a POS sale; do not dispatch its stock again')
  const done = fulfilmentOf(db, order)
  if (done.postedSales.length > 0)
    throw new Error('This PO already references a posted POS sale; do not deduct warehouse stock again')
  const line = lineOf(order, readId(input.lineId))
  // An unknown line id gives undefined and fails here as well.
  if (line?.kind !== 'goods' || !line.productId)
    throw new Error('Warehouse delivery requires an existing mapped goods product')
  const quantity = readQuantity(input.quantity, 'Warehouse quantity must be positive with at most six decimals')
  const proof = readProof(input, 'Signed delivery reference')
  if (input.accepted !== true)
    throw new Error('Confirm dispatch and recipient acceptance before recording this signed delivery')
  if (proof.proofLine > MOST_PROOF_LINES || !isDated(at, proof))
    throw new Error('Valid acceptance date and proof line are required')
  return { done, line, quantity, proof }
}

export function dispatchCustomerOrderWarehouseV24(at: AtOrder, input: Untrusted<SignedDraft>): void {
  const { db, order, actor } = at
  const { done, line, quantity, proof } = readDispatch(at, input)
  const { reference, proofLine, recipient, date, requestId } = proof
  const lineId = line.id
  const paper = { reference: reference.toUpperCase(), proofLine, recipient, date }
  // Compared with stored text, so the members must keep this order, which differs from that of
  // acceptances.
  const fingerprint = JSON.stringify({ orderId: order.id, lineId, quantity, ...paper, userId: actor.userId, requestId })
  // No further condition: a paper line serves for one warehouse dispatch across all orders,
  // whereas acceptances are told apart by supplier.
  const earlier = recordedWith(db, DISPATCHES, proof)
  if (earlier?.fingerprint === fingerprint) return
  if (earlier) throw new Error('Warehouse proof replay has different content or belongs to another PO')
  if (recordedWith(db, ACCEPTANCES, proof, 'order_id = ? AND order_line_id = ?', order.id, lineId))
    throw new Error('This proof was already recorded as supplier-direct acceptance')
  if (overDelivers(done, line, quantity)) throw new Error('Warehouse delivery exceeds PO remaining quantity')
  const note = `Signed delivery ${reference} line ${proofLine} to ${recipient}`
  const change = { delta: -quantity, reason: 'Customer PO warehouse delivery' as const, note }
  // The movement comes first because the dispatch row stores its id. If it is refused, no dispatch
  // is recorded. Delivering 3 gives a delta of -3.
  const movementId = moveOrderStock(at, line, change, dispatchRules)
  insert(db, DISPATCHES, { ...signedColumns(at, line, proof), movement_id: movementId, quantity, fingerprint })
  const details = { lineId, movementId, quantity, revenuePosted: false, stockPosted: true }
  logChange(at, 'CUSTOMER_PO_WAREHOUSE_DISPATCHED', details)
}
