import { localDateIso } from '../../db/clock.ts'
import { oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db, get, type SqlValue } from '../../db/sql.ts'
import { isOpenStatus } from '../../shared/orderStatus.ts'
import { expectedRemaining } from '../../shared/preparedFood.ts'

/** The servings of an item that is prepared in batches, on one business day. */
export interface BatchFigures {
  readonly carried: number
  readonly prepared: number
  readonly sold: number
  readonly available: number
}

/**
 * The servings that were sold when `when` says. Those of an order were sold when it was made and sent, though it may be
 * paid after midnight. From the sales to their lines: asked by product, SQLite would go through all it has ever sold.
 */
function soldServings(when: (time: string) => string): string {
  return `
    SELECT i.product_id AS id, i.quantity AS servings, sale.time
    FROM (
      SELECT s.id, s.created_at AS time FROM sales s
      WHERE ${when('s.created_at')} AND s.status = 'completed'
        AND NOT EXISTS (SELECT 1 FROM service_orders WHERE sale_id = s.id)
      UNION ALL
      SELECT s.id, o.created_at FROM service_orders o CROSS JOIN sales s ON s.id = o.sale_id
      WHERE o.status = 'checked_out' AND ${when('o.created_at')} AND s.status = 'completed'
    ) sale CROSS JOIN sale_items i ON i.sale_id = sale.id`
}

type Servings = ReadonlyMap<number, number>

function servingsByItem(db: Db, sql: string, ...args: SqlValue[]): Servings {
  return new Map(all<{ id: number; servings: number }>(db, sql, ...args).map(({ id, servings }) => [id, servings]))
}

/** What the closing of the day before carries over: its count, with what was made and without what was sold after it. */
function carriedInto(db: Db, date: string): Servings {
  const closing = get<{ id: number; day: string; countedAt: string }>(
    db,
    `SELECT r.id, r.business_date AS day, MIN(l.updated_at) AS countedAt
     FROM prepared_menu_reports r JOIN prepared_menu_report_lines l ON l.report_id = r.id
     WHERE r.business_date = date(?, '-1 day') AND r.status = 'submitted' AND l.disposition = 'carry_forward'
     GROUP BY r.id`,
    date,
  )
  if (!closing) return new Map()
  const { id, day, countedAt } = closing
  return servingsByItem(
    db,
    `SELECT l.menu_item_id AS id, MAX(0, ROUND(l.physical_remaining + TOTAL(later.servings), 3)) AS servings
     FROM prepared_menu_report_lines l
     LEFT JOIN (
       SELECT menu_item_id AS id, quantity_prepared AS servings, created_at AS time
       FROM prepared_menu_productions WHERE business_date = ?2
       UNION ALL
       SELECT id, -servings, time
       FROM (${soldServings((time) => `${time} > ?3 AND ${onLocalDays(time, oneDay(day))}`)})
     ) later ON later.id = l.menu_item_id AND later.time > l.updated_at
     WHERE l.report_id = ?1 AND l.disposition = 'carry_forward' GROUP BY l.id`,
    id,
    day,
    countedAt,
  )
}

/** The figures of any item on that day. Read once for all of them, since it takes a look at the whole day's sales. */
export function batchFigures(db: Db, date = localDateIso()): (menuItemId: number) => BatchFigures {
  const carriedIn = carriedInto(db, date)
  const batches = servingsByItem(
    db,
    `SELECT menu_item_id AS id, SUM(quantity_prepared) AS servings
     FROM prepared_menu_productions WHERE business_date = ? GROUP BY menu_item_id`,
    date,
  )
  const sales = servingsByItem(
    db,
    `SELECT id, SUM(servings) AS servings FROM (${soldServings((time) => onLocalDays(time, oneDay(date)))}) GROUP BY id`,
  )
  return (menuItemId) => {
    const carried = carriedIn.get(menuItemId) ?? 0
    const prepared = batches.get(menuItemId) ?? 0
    const sold = sales.get(menuItemId) ?? 0
    const available = expectedRemaining({ carriedInQuantity: carried, preparedQuantity: prepared, soldQuantity: sold })
    return { carried, prepared, sold, available }
  }
}

/** What lies at the tables: sent on that day, and not paid yet. */
export function servingsAtTables(db: Db, date: string): Servings {
  return servingsByItem(
    db,
    `SELECT l.product_id AS id, SUM(l.quantity) AS servings
     FROM service_orders o CROSS JOIN service_order_items l ON l.order_id = o.id
     WHERE o.${isOpenStatus} AND l.status <> 'cancelled'
       AND ${onLocalDays('o.created_at', oneDay(date))} GROUP BY l.product_id`,
  )
}

/** Today's figures of one item. */
export function batchPreparedSnapshot(db: Db, menuItemId: number): BatchFigures {
  return batchFigures(db)(menuItemId)
}
