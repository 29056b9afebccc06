/** An order as everybody reads it: what was captured, seen through its latest amendment. */
import type { ExchangeRateSource } from '../business/money/snapshots.ts'
import { inScope, type Scope, scopeValues } from '../business/scope.ts'
import { readIdentity } from '../db/identity.ts'
import { all, type Db, type SqlValue, value } from '../db/sql.ts'
import type { TaxPriceMode } from '../shared/tax/policy.ts'
import { inCamelCase } from '../tenders/rows.ts'
import { type Amounts, apportion, totalsOf } from './amounts.ts'
import { isId, namedId } from './input.ts'

/**
 * Rebuilds customer orders from the stored rows of the current business scope. readHeads fetches
 * the heads with their amendments and withLines adds the lines, each with one query for all orders
 * together. Captured rows aren't changed here: the latest amendment is laid over them on reading,
 * for arrangements, quantities and amounts alike. Totals are added up after that, so they agree
 * with the quantities shown. The queries for lines and amendments go by order id alone, so the ids
 * given to them must come from heads already limited to the scope.
 */
export const originKinds = ['direct', 'quotation', 'tender'] as const
export type CustomerOrderOriginKind = (typeof originKinds)[number]
type CustomerOrderStatus = 'confirmed' | 'cancelled'

/**
 * Read from JSON in the order's own row, not from the customer's record, so a change there doesn't
 * reach it.
 */
export interface CustomerSnapshot {
  readonly entityId: string
  readonly name: string
  readonly phone: string | null
  readonly email: string | null
  readonly address: string | null
}

/**
 * `kind` tells which members are there. The value is parsed from stored JSON without a check, so
 * the type holds only as long as the writer keeps to this shape.
 */
export type CustomerOrderOrigin =
  | { readonly kind: 'direct' }
  | {
      readonly kind: 'quotation'
      readonly entityId: string
      readonly revision: number
      readonly quoteNumber: string
      readonly customerEntityId: string
      readonly originalDocumentEvidence: readonly { name: string; size: number; sha256: string }[]
    }
  | {
      readonly kind: 'tender'
      readonly entityId: string
      readonly revision: number
      readonly tenderNumber: string
      readonly contractReference: string | null
      readonly submissionId: string | null
      readonly submissionDigest: string | null
    }

export interface CustomerOrderTerms {
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly exchangeRateScaled: number
  readonly exchangeRateScale: number
  readonly rateSource: ExchangeRateSource
  readonly rateEffectiveAt: string
  readonly taxName: string | null
  readonly taxRateBps: number
  readonly taxPriceMode: TaxPriceMode
}

export interface CustomerOrderLine extends Amounts {
  readonly id: number
  readonly entityId: string
  readonly lineNo: number
  /** The quotation line's own id, or the tender line's as text. */
  readonly sourceLineId: string | null
  readonly productId: number | null
  readonly productEntityId: string | null
  readonly kind: 'goods' | 'service'
  readonly description: string
  readonly specification: string | null
  readonly unit: string
  readonly quantity: number
  readonly unitPriceMinor: number
  /** From which prices and taxes the amounts came. */
  readonly sourceMoney: Readonly<Record<string, unknown>>
  /** What was captured; only once the order has been amended. */
  readonly originalQuantity?: number
  readonly originalNetMinor?: number
  readonly originalTaxMinor?: number
  readonly originalGrossMinor?: number
}

/** What the owner may change after the capture, beside the quantities. */
export interface Arrangements {
  readonly deliveryDeadline: string | null
  readonly destination: string | null
  readonly responsibleUserId: number | null
  readonly notes: string | null
}

interface CustomerOrderAmendment {
  readonly entityId: string
  readonly revision: number
  readonly reason: string
  readonly recordedBy: number
  readonly createdAt: string
  /** The whole state after it, with each line's quantity under the line's id. */
  readonly changes: Arrangements & { readonly quantities: Readonly<Record<string, number>> }
}

interface CustomerOrderHead extends Scope, Arrangements {
  readonly id: number
  readonly entityId: string
  readonly orderNumber: string
  readonly customerId: number
  readonly customerEntityId: string
  readonly customerName: string
  readonly customer: CustomerSnapshot
  readonly customerReference: string
  readonly status: CustomerOrderStatus
  readonly originKind: CustomerOrderOriginKind
  readonly originId: number | null
  readonly originEntityId: string | null
  readonly originRevision: number | null
  readonly origin: CustomerOrderOrigin
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly orderDate: string
  /**
   * Oldest first; the last one is the state in force.
   */
  readonly amendments: readonly CustomerOrderAmendment[]
  readonly revision: number
  readonly createdBy: number
  readonly createdAt: string
  readonly syncStatus: 'local_only'
  readonly terms: CustomerOrderTerms
  /** Tells it from the copy of another device's order. */
  readonly readOnlyProjection?: undefined
}

export type CustomerOrderSummary = CustomerOrderHead & Amounts

export interface CustomerOrder extends CustomerOrderSummary {
  readonly lines: readonly CustomerOrderLine[]
}

/**
 * Throws rather than answer an incomplete scope, so no order is read before business, branch and
 * data epoch are all known.
 */
export function currentScope(db: Db): Scope {
  const identity = readIdentity(db)
  if (!identity?.businessId || !identity.branchId || !isId(identity.dataEpoch))
    throw new Error('Business identity is not ready')
  return identity
}

/** A row as it is read, before these members are. */
export type Stored<Row, Json extends keyof Row> = Omit<Row, Json> & { readonly [Key in Json]: string }

/** Reads the children of many rows by one query, whose column "parentId" says whose each is. */
export function childrenOf<Row>(db: Db, sql: string, ...args: SqlValue[]): (parentId: number) => Row[] {
  // Each group keeps the query's own order, on which the amendments rely: their last is taken as
  // the latest. parentId is stripped from the row, and a parent without children gets an empty
  // list, not undefined.
  const groups = new Map<number, Row[]>()
  for (const { parentId, ...row } of all<{ parentId: number }>(db, sql, ...args)) {
    const group = groups.get(parentId) ?? []
    group.push(row as Row)
    groups.set(parentId, group)
  }
  return (parentId) => groups.get(parentId) ?? []
}

/**
 * The ids travel as one JSON parameter, so the SQL stays the same for any number of orders. No
 * orders make an empty array, which matches nothing.
 */
const ofOrders = 'order_id IN (SELECT value FROM json_each(?))'
const idsOf = (orders: readonly { readonly id: number }[]) => JSON.stringify(orders.map(({ id }) => id))

const headColumns = `${inCamelCase('o', 'id, entity_id, order_number, business_id, branch_id, data_epoch, customer_id, customer_entity_id')},
  customer_name_snapshot AS customerName, customer_snapshot_json AS customer, customer_reference AS customerReference,
  status, origin_kind AS originKind, origin_local_id AS originId, origin_entity_id AS originEntityId,
  origin_revision AS originRevision, origin_snapshot_json AS origin,
  ${inCamelCase('o', 'currency_code, currency_precision, order_date, delivery_deadline, destination, responsible_user_id, notes')},
  revision, created_by AS createdBy, created_at AS createdAt, 'local_only' AS syncStatus, terms_json AS terms`

/**
 * `condition` goes into the SQL as it stands, so it must be fixed text with its values in `args`.
 * Those come after the scope's values, just as the condition comes after inScope.
 */
function readHeads(db: Db, condition: string, ...args: SqlValue[]): CustomerOrderHead[] {
  const rows = all<Stored<CustomerOrderHead, 'customer' | 'origin' | 'terms'>>(
    db,
    `SELECT ${headColumns} FROM customer_orders_v24 o WHERE ${inScope} AND ${condition} ORDER BY id DESC`,
    ...scopeValues(currentScope(db)),
    ...args,
  )
  const amendmentsOf = childrenOf<Stored<CustomerOrderAmendment, 'changes'>>(
    db,
    `SELECT order_id AS parentId, ${inCamelCase('a', 'entity_id, revision, reason, recorded_by, created_at')},
       changes_json AS changes
     FROM customer_po_amendments_v24 a WHERE ${ofOrders} ORDER BY order_id, revision`,
    idsOf(rows),
  )
  return rows.map((row) => {
    const amendments = amendmentsOf(row.id).map(
      (amendment): CustomerOrderAmendment => ({ ...amendment, changes: JSON.parse(amendment.changes) }),
    )
    // The latest changes are taken whole, not field by field: where an amendment has set the notes
    // to null, the captured notes must not come back. The row's own values count only while there
    // is no amendment.
    const { deliveryDeadline, destination, responsibleUserId, notes } = amendments.at(-1)?.changes ?? row
    const frozen = { customer: JSON.parse(row.customer), origin: JSON.parse(row.origin), terms: JSON.parse(row.terms) }
    return { ...row, ...frozen, deliveryDeadline, destination, responsibleUserId, notes, amendments }
  })
}

/**
 * Starts from the captured line, not from an earlier amendment. If 10 became 8 and then 5, the
 * amounts are apportioned from 10 straight to 5, so rounding doesn't pile up.
 */
function amended(line: CustomerOrderLine, { changes }: CustomerOrderAmendment): CustomerOrderLine {
  // A line that the amendment doesn't name keeps its quantity. An amended quantity of 0 stays 0,
  // which || in place of ?? would turn back into the captured one.
  const quantity = changes.quantities[line.id] ?? line.quantity
  return {
    ...line,
    quantity,
    ...apportion(line, quantity),
    originalQuantity: line.quantity,
    originalNetMinor: line.netMinor,
    originalTaxMinor: line.taxMinor,
    originalGrossMinor: line.grossMinor,
  }
}

function withLines(db: Db, heads: readonly CustomerOrderHead[]): CustomerOrder[] {
  const linesOf = childrenOf<Stored<CustomerOrderLine, 'sourceMoney'>>(
    db,
    `SELECT order_id AS parentId,
       ${inCamelCase('l', 'id, entity_id, line_no, source_line_id, product_id, product_entity_id, kind, description, specification, unit')},
       ordered_quantity AS quantity, ${inCamelCase('l', 'unit_price_minor, net_minor, tax_minor, gross_minor')},
       source_money_json AS sourceMoney
     FROM customer_order_lines_v24 l WHERE ${ofOrders} ORDER BY order_id, line_no`,
    idsOf(heads),
  )
  return heads.map((head) => {
    // Without an amendment the lines keep their stored amounts and lack the "original" members, by
    // which a reader can tell the two cases apart.
    const latest = head.amendments.at(-1)
    const captured = linesOf(head.id).map((line) => ({ ...line, sourceMoney: JSON.parse(line.sourceMoney) }))
    const lines = latest ? captured.map((line) => amended(line, latest)) : captured
    return { ...head, lines, ...totalsOf(lines) }
  })
}

/**
 * An order outside the current scope isn't found, just like an id that doesn't exist. Anything but
 * a positive integer is refused before a query runs.
 */
export function getCustomerOrderV24(db: Db, orderId: unknown): CustomerOrder {
  const [order] = withLines(db, readHeads(db, 'id = ?', namedId(orderId, 'Customer PO')))
  if (!order) throw new Error('Customer PO not found in this business')
  return order
}

/** Newest first. */
export function listCustomerOrdersV24(db: Db): CustomerOrder[] {
  return withLines(db, readHeads(db, 'true'))
}

/** The same without the lines. Only those of an amended order are read, since its sums aren't the stored ones. */
export function listCustomerOrderSummaries(db: Db): CustomerOrderSummary[] {
  const heads = readHeads(db, 'true')
  // One row of sums per order, which totalsOf takes as if it were a single line. Amended orders
  // get a row too, but it isn't used.
  const capturedSums = childrenOf<Amounts>(
    db,
    `SELECT order_id AS parentId, SUM(net_minor) AS netMinor, SUM(tax_minor) AS taxMinor, SUM(gross_minor) AS grossMinor
     FROM customer_order_lines_v24 WHERE ${ofOrders} GROUP BY order_id`,
    idsOf(heads),
  )
  const changed = heads.filter(({ amendments }) => amendments.length > 0)
  const amendedLines = new Map(withLines(db, changed).map(({ id, lines }) => [id, lines]))
  // An amended order is found in the map and summed from its lines; the others fall back to the
  // stored sums. Of three orders with one amended, only that one has its lines loaded.
  return heads.map((head) => ({ ...head, ...totalsOf(amendedLines.get(head.id) ?? capturedSums(head.id)) }))
}

export const lineOf = (order: CustomerOrder, lineId: unknown) => order.lines.find(({ id }) => id === lineId)

/** The till's sale that the order's quotation has become, if it has. */
export function convertedSaleOf(db: Db, { originKind, originId }: CustomerOrder): number | null {
  if (originKind !== 'quotation') return null
  // Null both for a quotation not yet converted and for one whose row isn't found, so a caller
  // can't tell these apart.
  return value<number | null>(db, 'SELECT converted_sale_id FROM quotations_v24 WHERE id = ?', originId) ?? null
}
