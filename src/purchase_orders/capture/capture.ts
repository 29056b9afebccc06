/** The one way in which an order comes into being. It fixes the terms for good, and moves neither stock nor money. */
import { randomUUID } from 'node:crypto'
import { baseCurrency } from '../../business/money/currencies.ts'
import { inScope, scopeColumns, scopeValues } from '../../business/scope.ts'
import { sqlTime } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import { type Db, get, insert } from '../../db/sql.ts'
import { asText, isAbsent, isAmong, isGiven, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { OriginalSource } from '../../shared/intake/files.ts'
import type { Actor } from '../../tenders/rows.ts'
import { amountColumns, totalsOf } from '../amounts.ts'
import { type Command, logChange, openCommand, type RequestedTable, sortedFingerprint } from '../commands.ts'
import { activeUser, namedId, readDay, readLines, readText } from '../input.ts'
import {
  type Arrangements,
  type CustomerOrder,
  type CustomerSnapshot,
  currentScope,
  getCustomerOrderV24,
  originKinds,
} from '../orders.ts'
import { type LineDraft, optionalOrderText, type PricedLine, priceLines } from './lines.ts'
import { saveCustomerOrderOriginalV24 } from './originals.ts'
import { type OriginChoice, origins } from './origins.ts'

/**
 * Turns a request into one stored customer order with numbered lines, a log entry and, if sent,
 * the customer's file. A command is opened first under the request ID and a fingerprint of the
 * content, and a request done before leads straight to the stored order. A new one is read,
 * checked and priced in full before its row is written, then its lines follow, and the order is
 * read back and logged. The chosen origin supplies the currency, tax and customer snapshot that
 * are stored.
 */
export interface CustomerOrderCaptureRequest extends OriginChoice, Partial<Arrangements> {
  readonly requestId: string
  readonly customerId: number
  readonly customerReference: string
  readonly orderDate: string
  readonly lines: readonly LineDraft[]
  readonly sourceDocument?: OriginalSource | null
}

/**
 * Nothing in it has been checked yet, so each field has to pass a reader before it is used.
 */
type Input = Untrusted<CustomerOrderCaptureRequest>

/**
 * Names the table and columns that tell a repeated request from a new one, and the refusal for a
 * request ID that comes back with other content or from another user.
 */
const orders: RequestedTable = {
  name: 'customer_orders_v24',
  fingerprintColumn: 'request_fingerprint',
  userColumn: 'created_by',
  differs: 'Customer PO request replay content or actor mismatch',
}

/** The customer's file counts by what it is, not by its bytes. */
function fingerprintOfCapture({ sourceDocument, ...request }: Input): string {
  const { name, sha256, size, mimeType } = recordOf(sourceDocument)
  // The file's content is left out and its identity put in, so a large file doesn't count towards
  // the size limit, while another file under the same request ID changes the fingerprint.
  const whole = sourceDocument ? { ...request, originalIdentity: { name, sha256, size, mimeType } } : request
  return sortedFingerprint(whole, 4 * 1024 * 1024, 'Customer PO request exceeds the supported size')
}

/**
 * Takes the customer's details as they are now. Empty phone, email and address become null, so the
 * snapshot has one form for a missing value. An inactive customer is refused like an unknown one,
 * before a global ID is asked for.
 */
function activeCustomer(db: Db, id: number): CustomerSnapshot {
  const customer = get<Omit<CustomerSnapshot, 'entityId'>>(
    db,
    `SELECT name, NULLIF(phone, '') AS phone, NULLIF(email, '') AS email, NULLIF(address, '') AS address
     FROM customers WHERE id = ? AND is_active = 1`,
    id,
  )
  if (!customer) throw new Error('Choose an active customer')
  return { entityId: ensureEntityGlobalIdV24(db, 'customer', id), ...customer }
}

function readHead(db: Db, input: Input) {
  const day = (value: unknown, label: string) => readDay(value, label, `${label} must be a valid date`)
  const customerId = namedId(input.customerId, 'Customer')
  // The customer must be active for every origin, even where the stored snapshot will later come
  // from a quotation.
  const customer = activeCustomer(db, customerId)
  const reference = readText(input.customerReference, 'Customer PO reference')
  const orderDate = day(input.orderDate, 'Customer PO date')
  const deadline = isGiven(input.deliveryDeadline) ? day(input.deliveryDeadline, 'Delivery deadline') : null
  // A deadline on the order date itself passes.
  if (deadline && deadline < orderDate) throw new Error('Delivery deadline cannot precede order date')
  // No responsible employee is a valid answer and stays null, but one that is named must be an
  // active user.
  const responsibleUserId = isAbsent(input.responsibleUserId)
    ? null
    : activeUser(db, namedId(input.responsibleUserId, 'Responsible employee'), 'Responsible employee is unavailable')
  return { customerId, customer, reference, orderDate, deadline, responsibleUserId }
}

/**
 * Does all the checking that needs no stored order. Its result is complete, so insertOrder has
 * nothing left to decide. The origin must be settled before the lines, because their prices,
 * limits and taxes depend on it.
 */
function readOrder(db: Db, input: Input) {
  const head = readHead(db, input)
  const drafts = readLines(input.lines, 'Customer PO requires 1–500 reviewed lines')
  const kind = input.originKind ?? 'direct'
  // The kind picks a function from a table in the next step, so an unknown one has to stop here.
  if (!isAmong(originKinds, kind)) throw new Error('Invalid Customer PO origin')
  const origin = origins[kind](db, { ...head, input, base: baseCurrency(db, 'Business currency is not configured') })
  // A direct order took its currency from this same field and agrees by itself. For a quotation or
  // tender the currency is fixed by the source, and a request may repeat it but not change it.
  // Case doesn't matter.
  if (isGiven(input.currencyCode) && asText(input.currencyCode).toUpperCase() !== origin.terms.currencyCode)
    throw new Error('Customer PO currency must preserve source terms')
  const lines = priceLines(db, drafts, origin)
  // Each line was checked alone, but the sum can still be too large: two lines of
  // 5,000,000,000,000,000 are both exact, while their total lies above 9,007,199,254,740,991, from
  // where whole numbers are no longer exact.
  if (!Number.isSafeInteger(totalsOf(lines).grossMinor))
    throw new Error('Customer PO total exceeds safe monetary precision')
  // The status isn't asked for, so the reference of a cancelled order stays taken. Another
  // customer, or another scope, may use the same reference.
  const taken = `SELECT 1 FROM customer_orders_v24 WHERE ${inScope} AND customer_id = ? AND customer_reference = ?`
  if (get(db, taken, ...scopeValues(currentScope(db)), head.customerId, head.reference))
    throw new Error('Customer PO reference already exists for this customer')
  const texts = { destination: optionalOrderText(input.destination, 1000), notes: optionalOrderText(input.notes, 4000) }
  // Both customer snapshots travel on: the one in the head as the account stands now, and the one
  // in the origin, which is the one stored.
  return { ...head, ...texts, origin, lines }
}

/**
 * Writes the line with its finished amounts; nothing is calculated here. The source's money is
 * kept as JSON beside them, to show what the amounts were derived from.
 */
function insertLine(db: Db, orderId: number, lineNo: number, line: PricedLine): void {
  insert(db, 'customer_order_lines_v24', {
    entity_id: randomUUID(),
    order_id: orderId,
    line_no: lineNo,
    source_line_id: line.sourceLineId,
    product_id: line.productId,
    product_entity_id: line.productEntityId,
    kind: line.kind,
    description: line.description,
    specification: line.specification,
    unit: line.unit,
    ordered_quantity: line.quantity,
    unit_price_minor: line.unitPriceMinor,
    ...amountColumns(line),
    source_money_json: JSON.stringify(line.sourceMoney),
  })
}

/**
 * Stores the order row and then its lines, which need the row's ID. The creator and the
 * fingerprint aren't among the columns here: they are named in the table description with which
 * the command was opened.
 */
function insertOrder(db: Db, command: Command, draft: ReturnType<typeof readOrder>): number {
  // This customer is the origin's, so an order from a quotation stores the name and contacts that
  // were quoted, even if the account has changed since.
  const { id: originId, snapshot, terms, customer } = draft.origin
  // A direct order has no source entity or revision to record.
  const source = snapshot.kind === 'direct' ? undefined : snapshot
  // One random value serves as the entity ID and, in capitals, as the order number, so numbering
  // needs no counter and says nothing about sequence.
  const entityId = randomUUID()
  const orderId = command.record({
    entity_id: entityId,
    order_number: `CPO-${entityId.toUpperCase()}`,
    customer_id: draft.customerId,
    customer_entity_id: customer.entityId,
    customer_name_snapshot: customer.name,
    customer_snapshot_json: JSON.stringify(customer),
    customer_reference: draft.reference,
    origin_kind: snapshot.kind,
    origin_local_id: originId,
    origin_entity_id: source?.entityId,
    origin_revision: source?.revision,
    origin_snapshot_json: JSON.stringify(snapshot),
    currency_code: terms.currencyCode,
    currency_precision: terms.currencyPrecision,
    terms_json: JSON.stringify(terms),
    order_date: draft.orderDate,
    delivery_deadline: draft.deadline,
    destination: draft.destination,
    responsible_user_id: draft.responsibleUserId,
    notes: draft.notes,
    created_at: sqlTime(),
  })
  // Entries count from 0 and line numbers from 1, in the order in which the request gave the
  // lines.
  for (const [at, line] of draft.lines.entries()) insertLine(db, orderId, at + 1, line)
  return orderId
}

function capture(db: Db, command: Command, input: Input, actor: Actor): CustomerOrder {
  // Runs from the inside out: read and check, then insert, then load. A refusal in readOrder
  // therefore comes before the order is written.
  const order = getCustomerOrderV24(db, insertOrder(db, command, readOrder(db, input)))
  const { entityId, originKind, originEntityId, originRevision, customerReference, lines } = order
  // Logs what was stored, not what was asked for, since the values come from the order just
  // loaded.
  logChange({ db, order, actor }, 'CUSTOMER_PO_CAPTURED', {
    entityId,
    originKind,
    originEntityId,
    originRevision,
    customerReference,
    lineCount: lines.length,
    financialPosting: false,
    stockPosting: false,
  })
  return order
}

/** Runs inside the request's transaction. A repeat answers the order as it stands today. */
export function createCustomerOrderV24(db: Db, input: Input, actor: Actor): CustomerOrder {
  // Must come before the order is read. A repeat that went through readOrder again would be
  // refused because its own first run has taken the customer reference.
  const command = openCommand({ db, actor }, orders, {
    within: scopeColumns(currentScope(db)),
    requestId: readText(input.requestId, 'Stable request ID', 120),
    fingerprint: fingerprintOfCapture(input),
  })
  const order = command.doneBefore ? getCustomerOrderV24(db, command.doneBefore) : capture(db, command, input, actor)
  // Stands outside the choice above, so a repeat passes here too; a file already kept for the
  // order isn't entered twice.
  if (input.sourceDocument) saveCustomerOrderOriginalV24({ db, order, actor }, input.sourceDocument)
  return order
}
