import { all, type Db, value } from '../../db/sql.ts'
import { isOpenStatus } from '../../shared/orderStatus.ts'
import type { Page, PageQuery } from '../../shared/paging.ts'
import { orderColumns, orderTables, type ServiceOrder } from './detail.ts'

/** The figures are those of the active lines. */
interface ServiceOrderSummary extends ServiceOrder {
  readonly lineCount: number
  readonly itemCount: number
  readonly estimatedTotal: number
}

/**
 * The few open orders are found by their status. Nearly all others are history: the plus keeps SQLite from that index,
 * by which it would sort them all for one page, and they are counted by what is not open.
 */
const scopes = {
  active: { rows: `o.${isOpenStatus}`, count: `SELECT COUNT(*) FROM service_orders WHERE ${isOpenStatus}` },
  history: {
    rows: "+o.status IN ('checked_out', 'cancelled')",
    count: `SELECT (SELECT COUNT(*) FROM service_orders) - COUNT(*) FROM service_orders WHERE ${isOpenStatus}`,
  },
  all: { rows: 'TRUE', count: 'SELECT COUNT(*) FROM service_orders' },
}

export type OrderScope = keyof typeof scopes

export function readOrderScope(value: unknown): OrderScope {
  const asked = value || 'active'
  return asked === 'active' || asked === 'history' ? asked : 'all'
}

export function ordersPage(
  db: Db,
  asked: OrderScope,
  { search, page, pageSize, offset }: PageQuery,
): Page<ServiceOrderSummary> {
  const scope = scopes[asked]
  const sought = search.slice(0, 100)
  const filter = search ? [`%${sought}%`, sought] : []
  const matching = search
    ? `${orderTables} WHERE ${scope.rows}
        AND (o.order_number LIKE ?1 OR s.sale_number LIKE ?1 OR (o.note IS NOT NULL AND holds_typed(?2, o.note))
          OR o.created_by IN (SELECT id FROM users WHERE holds_typed(?2, full_name)))`
    : `service_orders o WHERE ${scope.rows}`
  const rows = all<ServiceOrderSummary>(
    db,
    `SELECT ${orderColumns}, COUNT(i.id) AS lineCount, TOTAL(i.quantity) AS itemCount,
       TOTAL(i.quantity * i.actual_unit_price) AS estimatedTotal
     FROM ${orderTables} LEFT JOIN service_order_items i ON i.order_id = o.id AND i.status <> 'cancelled'
     WHERE o.id IN (SELECT o.id FROM ${matching} ORDER BY o.id DESC LIMIT ? OFFSET ?)
     GROUP BY o.id ORDER BY o.id DESC`,
    ...filter,
    pageSize,
    offset,
  )
  // A search reads the whole history: where it didn't fill the first page, that has counted it too.
  const total =
    page === 1 && rows.length < pageSize
      ? rows.length
      : (value<number>(db, search ? `SELECT COUNT(*) FROM ${matching}` : scope.count, ...filter) ?? 0)
  return { rows, total, page, pageSize }
}
