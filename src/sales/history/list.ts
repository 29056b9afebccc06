import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db, value } from '../../db/sql.ts'
import { idOf } from '../../gateway/input.ts'
import { onValue, type Request } from '../../gateway/operation.ts'
import type { Page, PageQuery } from '../../shared/paging.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { type SaleHead, saleHead } from './head.ts'
import { saleView } from './view.ts'

interface SaleHistoryRow extends SaleHead {
  /** Quantities in their own units, added as plain numbers. */
  readonly itemsSold: number
  readonly lineCount: number
  /** The worth of what has come back. */
  readonly returned: number
}

/** Few sales have a customer. To ask all of them for one would take longer than all the rest. */
const found = `(s.sale_number LIKE ?1 OR s.payment_method LIKE ?1 OR s.payment_method_label LIKE ?1
  OR s.payment_method_label IN (SELECT label FROM payment_methods WHERE holds_typed(?2, label))
  OR (s.credit_customer_name IS NOT NULL AND holds_typed(?2, s.credit_customer_name))
  OR s.credit_customer_phone LIKE ?1
  OR (s.credit_customer_phone IS NOT NULL AND is_number_sought(?2, s.credit_customer_phone))
  OR s.salesperson_id IN (SELECT id FROM users WHERE holds_typed(?2, full_name))
  OR EXISTS (SELECT 1 FROM service_orders WHERE sale_id = s.id AND order_number LIKE ?1))`

/** The sales of some days, voided ones too, the newest first. */
export function salesPage(
  db: Db,
  range: DayRange,
  { search, page, pageSize, offset }: PageQuery,
): Page<SaleHistoryRow> {
  const days = onLocalDays('s.created_at', range)
  const matching = `sales s WHERE ${days}${search && ` AND ${found}`}`
  const sought = search ? [`%${search}%`, search] : []
  // Lines and balances are summed for the page's sales alone. They are found by their days and then sorted: else the way
  // to an old day leads through every later sale. Coming newest first, nearly all are dropped without being sorted.
  const rows = all<SaleHistoryRow>(
    db,
    `SELECT ${saleHead}, (SELECT ROUND(TOTAL(quantity), 6) FROM sale_items WHERE sale_id = s.id) AS itemsSold,
       (SELECT COUNT(*) FROM sale_items WHERE sale_id = s.id) AS lineCount,
       (SELECT TOTAL(total_refund) FROM sale_returns WHERE sale_id = s.id) AS returned
     FROM sales s WHERE s.id IN (
       SELECT id FROM (SELECT s.id FROM ${matching} ORDER BY s.created_at DESC LIMIT -1) ORDER BY id DESC LIMIT ? OFFSET ?)
     ORDER BY s.id DESC`,
    ...sought,
    pageSize,
    offset,
  )
  return { rows, total: value<number>(db, `SELECT COUNT(*) FROM ${matching}`, ...sought) ?? 0, page, pageSize }
}

function getSale({ db }: Request, id: unknown) {
  const sale = saleView(db, idOf(id))
  return { ...sale, initialPayment: sumOf(sale.payments, ({ amount }) => amount) }
}

export const historyOperations = {
  get: onValue<number>()({ roles: ['owner'] }, getSale),
}
