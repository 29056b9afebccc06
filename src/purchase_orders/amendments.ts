/** The owner's later changes to an order. What was captured stays stored; each amendment holds the whole new state. */
import { sqlTime } from '../db/clock.ts'
import { update } from '../db/sql.ts'
import { fingerprintOf } from '../gateway/fingerprint.ts'
import { asNumber, recordOf } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { isCalendarDay } from '../shared/format/dates.ts'
import { exceeds } from './amounts.ts'
import type { LineQuantity } from './billing/invoices.ts'
import { type AtOrder, logChange, type OrderCommand, openCommand, type RequestedTable } from './commands.ts'
import { deliveredOf, fulfilmentOf, isBilled } from './fulfilment/progress.ts'
import { activeUser, boundedText, isId, isQuantity, readLines, readReason } from './input.ts'
import { type Arrangements, type CustomerOrder, getCustomerOrderV24 } from './orders.ts'

/**
 * Checked before a new one is added: the hundredth amendment still goes through, and the next is
 * refused.
 */
const MOST_AMENDMENTS = 100

/** A field that is left out stays as it is; null clears it. */
interface AmendmentDraft extends OrderCommand, Partial<Arrangements> {
  readonly reason: string
  /**
   * The revision that the sender last saw. Each amendment raises the order's revision by one, so
   * of two made from the same revision only the first is taken.
   */
  readonly expectedRevision: number
  /**
   * Only the lines to change need to be here; the others keep their quantity.
   */
  readonly lines?: readonly LineQuantity[]
}

/**
 * The limit counts the text as it was sent, spaces at its ends included. A text of nothing but
 * spaces becomes null, just as if the field were cleared.
 */
function amendedText(value: unknown, limit: number): string | null {
  if (typeof value !== 'string' || value.length > limit) throw new Error('Invalid amended text')
  return value.trim() || null
}

function readArrangements({ db, order }: AtOrder, input: Untrusted<AmendmentDraft>): Arrangements {
  // `read` sees only a value that was really sent. A field that is left out takes the order's
  // present value without another check.
  const field = <Key extends keyof Arrangements>(key: Key, read: (value: unknown) => Arrangements[Key]) => {
    if (input[key] === undefined) return order[key]
    return input[key] === null ? null : read(input[key])
  }
  const destination = field('destination', (text) => amendedText(text, 500))
  const notes = field('notes', (text) => amendedText(text, 4000))
  const deliveryDeadline = field('deliveryDeadline', (day) => {
    // The day of the order itself is still allowed.
    if (!isCalendarDay(day) || day < order.orderDate) throw new Error('Valid amended delivery date is required')
    return day
  })
  const responsibleUserId = field('responsibleUserId', (id) =>
    activeUser(db, isId(id) ? id : 0, 'Choose an active responsible employee'),
  )
  return { deliveryDeadline, destination, responsibleUserId, notes }
}

/** Quantities only go down: not below what is delivered, and not at all once anything is billed. */
function readQuantities({ db, order }: AtOrder, entries: unknown): Record<string, number> {
  const done = fulfilmentOf(db, order)
  // Begins with every line's present quantity, so that the record is whole even where the
  // amendment names few lines or none.
  const quantities = Object.fromEntries(order.lines.map(({ id, quantity }) => [id, quantity]))
  const open = new Map(order.lines.map((line) => [line.id, line]))
  for (const { lineId, quantity } of readLines(entries ?? [], 'Amend at most 500 lines', 0).map(recordOf)) {
    const line = open.get(asNumber(lineId))
    if (!line || !isQuantity(quantity) || quantity > line.quantity)
      throw new Error('Amendment quantity must be a reviewed reduction of this PO line')
    // A second entry for the same line finds nothing here and is refused.
    open.delete(line.id)
    // Here the new quantity is the limit, without any slack: with 6 delivered of 10, an amendment
    // to 6 passes and one to 5.999999 fails.
    if (exceeds(quantity, [deliveredOf(done, line)]))
      throw new Error('Amended quantity cannot be below accepted delivered quantity')
    quantities[line.id] = quantity
  }
  // Compares the outcome and not the entries: a billed order may still get a new date or note, and
  // may name a line with the quantity it already has.
  if (isBilled(done) && order.lines.some(({ id, quantity }) => quantities[id] !== quantity))
    throw new Error('Invoiced quantities are frozen; use credit notes or the existing posted-sale return workflow')
  return quantities
}

const amendments: RequestedTable = {
  name: 'customer_po_amendments_v24',
  fingerprintColumn: 'fingerprint',
  userColumn: 'recorded_by',
  differs: 'Amendment request replay differs',
}

export function amendCustomerOrderV24(at: AtOrder, input: Untrusted<AmendmentDraft>): CustomerOrder {
  const { db, order } = at
  const incomplete = 'Stable request ID and amendment reason are required'
  const requestId = boundedText(input.requestId, 120, incomplete)
  const reason = readReason(input.reason, incomplete)
  const sent = { within: { order_id: order.id }, requestId, fingerprint: fingerprintOf(input) }
  const command = openCommand(at, amendments, sent)
  // This comes before the check of the revision: a repeated request still carries the old
  // revision, which its own first run has raised, and would fail there.
  if (command.doneBefore) return order
  if (order.status !== 'confirmed' || order.revision !== input.expectedRevision)
    throw new Error('PO status or revision changed; reload before amendment')
  if (order.amendments.length >= MOST_AMENDMENTS) throw new Error('PO amendment history limit is 100')
  // Both readers throw on bad input, so they run before the first write.
  const changes = { ...readArrangements(at, input), quantities: readQuantities(at, input.lines) }
  const revision = order.revision + 1
  update(db, 'customer_orders_v24', order.id, { revision })
  command.record({ revision, reason, changes_json: JSON.stringify(changes), created_at: sqlTime() })
  logChange(at, 'CUSTOMER_PO_AMENDED', { revision, reason, stockPosted: false, financialPosted: false })
  // Read anew, for the order in hand still has the old revision.
  return getCustomerOrderV24(db, order.id)
}
