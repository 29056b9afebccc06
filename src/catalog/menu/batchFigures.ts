import { localDateIso } from '../../db/clock.ts'
import { oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { isOpenStatus } from '../../shared/orderStatus.ts'
import { expectedRemaining, type KitchenCount, remainingSince } from '../../shared/preparedFood.ts'

/** The servings of an item that is prepared in batches, on one business day. */
export interface BatchFigures {
  readonly carried: number
  readonly prepared: number
  readonly sold: number
  readonly available: number
}

/** An order reserves nothing at the till. For whoever counts the kitchen, its food is gone as soon as it is sent. */
type SoldWhen = 'paid' | 'ordered'

type Turnover = Pick<BatchFigures, 'prepared' | 'sold'>

/**
 * Servings made and sold on that day. An order counts on the day it was sent, even when it is paid after midnight. From
 * the sales to their lines: asked by product, SQLite would go through all it has ever sold.
 */
function turnoverOf(db: Db, date: string, soldWhen: SoldWhen): (menuItemId: number) => Turnover {
  const isThen = (time: string) => onLocalDays(time, oneDay(date))
  const unpaid = `UNION ALL
    SELECT l.product_id, 0, l.quantity
    FROM service_orders o CROSS JOIN service_order_items l ON l.order_id = o.id
    WHERE o.${isOpenStatus} AND l.status <> 'cancelled' AND ${isThen('o.created_at')}`
  const rows = all<Turnover & { readonly id: number }>(
    db,
    `SELECT id, SUM(prepared) AS prepared, SUM(sold) AS sold
     FROM (
       SELECT menu_item_id AS id, quantity_prepared AS prepared, 0 AS sold
       FROM prepared_menu_productions WHERE business_date = ?
       UNION ALL
       SELECT i.product_id, 0, i.quantity
       FROM (
         SELECT s.id FROM sales s
         WHERE ${isThen('s.created_at')} AND s.status = 'completed'
           AND NOT EXISTS (SELECT 1 FROM service_orders WHERE sale_id = s.id)
         UNION ALL
         SELECT s.id FROM service_orders o CROSS JOIN sales s ON s.id = o.sale_id
         WHERE o.status = 'checked_out' AND ${isThen('o.created_at')} AND s.status = 'completed'
       ) sale CROSS JOIN sale_items i ON i.sale_id = sale.id
       ${soldWhen === 'ordered' ? unpaid : ''}
     ) GROUP BY id`,
    date,
  )
  const items = new Map(rows.map((row) => [row.id, row]))
  return (menuItemId) => items.get(menuItemId) ?? { prepared: 0, sold: 0 }
}

/** What the closing of the day before carries over: what is left of its count by the end of that day. */
function carriedInto(db: Db, date: string): ReadonlyMap<number, number> {
  const counts = all<KitchenCount & { readonly id: number; readonly day: string }>(
    db,
    `SELECT l.menu_item_id AS id, r.business_date AS day, l.physical_remaining AS physicalRemaining,
       l.prepared_quantity AS preparedQuantity, l.sold_quantity AS soldQuantity
     FROM prepared_menu_reports r JOIN prepared_menu_report_lines l ON l.report_id = r.id
     WHERE r.business_date = date(?, '-1 day') AND r.status = 'submitted' AND l.disposition = 'carry_forward'`,
    date,
  )
  if (!counts[0]) return new Map()
  const turnover = turnoverOf(db, counts[0].day, 'ordered')
  return new Map(counts.map((count) => [count.id, remainingSince(count, turnover(count.id))]))
}

/** The figures of any item on that day. Read once for all of them, since it takes a look at all sales of two days. */
export function batchFigures(
  db: Db,
  date = localDateIso(),
  soldWhen: SoldWhen = 'paid',
): (menuItemId: number) => BatchFigures {
  const carriedIn = carriedInto(db, date)
  const turnover = turnoverOf(db, date, soldWhen)
  return (menuItemId) => {
    const carried = carriedIn.get(menuItemId) ?? 0
    const { prepared, sold } = turnover(menuItemId)
    const available = expectedRemaining({ carriedInQuantity: carried, preparedQuantity: prepared, soldQuantity: sold })
    return { carried, prepared, sold, available }
  }
}

/** Today's figures of one item. */
export function batchPreparedSnapshot(db: Db, menuItemId: number): BatchFigures {
  return batchFigures(db)(menuItemId)
}
