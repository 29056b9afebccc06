import { localDateIso } from '../../db/clock.ts'
import { oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db, type SqlValue } from '../../db/sql.ts'
import { expectedRemaining } from '../../shared/preparedFood.ts'

/** The servings of an item that is prepared in batches, on one business day. */
export interface BatchFigures {
  readonly carried: number
  readonly prepared: number
  readonly sold: number
  readonly available: number
}

/** The figures of any item on that day. Read once for all of them, since it takes a look at the whole day's sales. */
export function batchFigures(db: Db, date = localDateIso()): (menuItemId: number) => BatchFigures {
  const byItem = (sql: string, ...args: SqlValue[]) =>
    new Map(all<{ id: number; servings: number }>(db, sql, ...args).map(({ id, servings }) => [id, servings]))
  const carriedIn = byItem(
    `SELECT l.menu_item_id AS id, l.physical_remaining AS servings
     FROM prepared_menu_reports r JOIN prepared_menu_report_lines l ON l.report_id = r.id
     WHERE r.business_date = date(?, '-1 day') AND r.status = 'submitted' AND l.disposition = 'carry_forward'`,
    date,
  )
  const batches = byItem(
    `SELECT menu_item_id AS id, SUM(quantity_prepared) AS servings
     FROM prepared_menu_productions WHERE business_date = ? GROUP BY menu_item_id`,
    date,
  )
  // From the day's sales to their lines. Asked by product, SQLite would go through all that it has ever sold.
  const sales = byItem(
    `SELECT i.product_id AS id, SUM(i.quantity) AS servings
     FROM sales s CROSS JOIN sale_items i ON i.sale_id = s.id
     WHERE ${onLocalDays('s.created_at', oneDay(date))} AND s.status = 'completed' GROUP BY i.product_id`,
  )
  return (menuItemId) => {
    const carried = carriedIn.get(menuItemId) ?? 0
    const prepared = batches.get(menuItemId) ?? 0
    const sold = sales.get(menuItemId) ?? 0
    const available = expectedRemaining({ carriedInQuantity: carried, preparedQuantity: prepared, soldQuantity: sold })
    return { carried, prepared, sold, available }
  }
}

/** Today's figures of one item. */
export function batchPreparedSnapshot(db: Db, menuItemId: number): BatchFigures {
  return batchFigures(db)(menuItemId)
}
