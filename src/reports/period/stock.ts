/** The lists of a period's report that tell of goods. */
import { besideSales } from '../../db/indexes.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { movedValue } from '../../sales/figures/losses.ts'
import { isLow, isStocked } from '../../sales/figures/stock.ts'
import type { PreparedMenuDisposition } from '../../shared/preparedFood.ts'
import { LONGEST_REPORT_LIST } from '../../shared/reportExports.ts'
import type { InventoryMovementType } from '../../stock/ledger.ts'
import { nameOf } from './sales.ts'

/**
 * Filled by the columns in `shelf`, for a query that names products `p`. lowStock and inventory
 * both build on it, so a column added there belongs here too.
 */
interface Shelf {
  readonly unit: string
  readonly stockQuantity: number
  readonly lowStockThreshold: number
  readonly costPrice: number
  readonly sellingPrice: number
}

const shelf = `p.unit, p.stock_quantity AS stockQuantity, p.low_stock_threshold AS lowStockThreshold,
  p.cost_price AS costPrice, p.selling_price AS sellingPrice`

interface LowStockRow extends Shelf {
  readonly name: string
}

/** As it stands now, like the inventory: no earlier day's stock is kept. */
export function lowStock(db: Db): LowStockRow[] {
  return all(
    db,
    `SELECT p.name, ${shelf} FROM products p WHERE ${isStocked('p')} AND ${isLow('p')}
     ORDER BY p.stock_quantity, p.name`,
  )
}

interface InventoryRow extends Shelf {
  readonly productName: string
  readonly sku: string | null
  readonly barcode: string | null
  /**
   * Empty, not null, for a product without a category.
   */
  readonly category: string
  /**
   * At cost, not at the selling price: 12 in stock that cost 500 each are worth 6000.
   */
  readonly stockValue: number
}

export function inventory(db: Db): InventoryRow[] {
  // The LEFT JOIN keeps products without a category, which a plain join would drop from the list.
  // NOCASE puts "apple" before "Banana"; by plain bytes the capital would come first.
  return all(
    db,
    `SELECT p.name AS productName, p.sku, p.barcode, COALESCE(c.name, '') AS category, ${shelf},
       p.stock_quantity * p.cost_price AS stockValue
     FROM products p LEFT JOIN categories c ON c.id = p.category_id
     WHERE ${isStocked('p')} ORDER BY p.name COLLATE NOCASE`,
  )
}

interface Moved {
  readonly createdAt: string
  readonly productName: string
  readonly unit: string
  readonly movementType: InventoryMovementType
  readonly reason: string | null
  readonly userName: string
}

/**
 * Needs both `m` and `p`, which movedOn supplies. That text already ends in a WHERE, so further
 * conditions are added with AND.
 */
const moved = `m.created_at AS createdAt, p.name AS productName, p.unit, m.movement_type AS movementType, m.reason,
  ${nameOf('m.user_id')} AS userName`

/** The period's movements `m` with their products `p`. */
export const movedOn = (range: DayRange) =>
  `inventory_movements m CROSS JOIN products p ON p.id = m.product_id WHERE ${onLocalDays('m.created_at', range)}`

interface MovementRow extends Moved {
  readonly quantityDelta: number
  readonly reference: string | null
}

export function movements(db: Db, range: DayRange): MovementRow[] {
  // Takes movements of every type and sets no limit, unlike adjustments. Sorting by +m.id instead
  // of m.id keeps SQLite from reading along the id, so the day range can pick the rows first.
  return all(
    db,
    `SELECT ${moved}, m.quantity_delta AS quantityDelta, m.reference FROM ${movedOn(range)} ORDER BY +m.id DESC`,
  )
}

/**
 * A loss of 3 has quantity 3 and quantityDelta -3.
 */
interface AdjustmentRow extends Moved {
  /** Without its sign, as is the value. */
  readonly quantity: number
  /** Above zero for what was found or came back. */
  readonly quantityDelta: number
  readonly value: number
}

/** What moved otherwise than by buying and selling. */
export function adjustments(db: Db, range: DayRange): AdjustmentRow[] {
  // Opening stock and deliveries are ruled out by type, beside the condition in besideSales. The
  // limit applies after the sort, so where the period holds more movements than it allows, the
  // oldest are left out.
  return all(
    db,
    `SELECT ${moved}, ABS(m.quantity_delta) AS quantity, m.quantity_delta AS quantityDelta,
       ${movedValue} AS value
     FROM ${movedOn(range)} AND ${besideSales} AND m.movement_type NOT IN ('OPENING_STOCK', 'RECEIVE')
     ORDER BY +m.id DESC LIMIT ${LONGEST_REPORT_LIST}`,
  )
}

interface StockVarianceRow {
  readonly countNumber: string
  readonly reconciledAt: string
  readonly productName: string
  readonly unit: string
  readonly expectedQty: number
  readonly countedQty: number
  readonly varianceQty: number
  /**
   * Without a sign: 4 missing at a unit cost of 250 count 1000, and so do 4 too many. Summed over
   * rows, shortages and surpluses add up instead of cancelling out; the direction is in
   * varianceQty.
   */
  readonly varianceValue: number
  readonly countedBy: string
  readonly approvedBy: string | null
}

/**
 * A count belongs to the day on which it was reconciled, whenever it was started. It gives a row
 * for each product that differed, so a count without differences gives none.
 */
export function stockVariances(db: Db, range: DayRange): StockVarianceRow[] {
  return all(
    db,
    `SELECT c.count_number AS countNumber, c.reconciled_at AS reconciledAt, p.name AS productName, p.unit,
       i.expected_qty AS expectedQty, i.counted_qty AS countedQty, i.variance_qty AS varianceQty,
       ABS(i.variance_qty) * i.unit_cost AS varianceValue, ${nameOf('c.started_by')} AS countedBy,
       ${nameOf('c.approved_by')} AS approvedBy
     FROM stock_counts c CROSS JOIN stock_count_items i ON i.count_id = c.id CROSS JOIN products p ON p.id = i.product_id
     WHERE c.status = 'reconciled' AND ${onLocalDays('c.reconciled_at', range)} AND i.variance_qty <> 0
     ORDER BY c.id DESC, p.name`,
  )
}

interface PreparedMenuRow {
  readonly reportId: number
  /**
   * Decides whether a line is in the period, not submittedAt: a closing for the 31st that is
   * submitted on the 1st belongs to the 31st.
   */
  readonly businessDate: string
  readonly status: 'submitted'
  readonly submittedAt: string | null
  readonly submittedBy: string | null
  /**
   * Name and unit are read from the report's own line, so a line needs no menu item to be listed.
   */
  readonly name: string
  readonly unit: string
  readonly carriedInQuantity: number
  readonly preparedQuantity: number
  readonly soldQuantity: number
  readonly expectedRemaining: number
  readonly physicalRemaining: number
  readonly wasteQuantity: number
  readonly varianceQuantity: number
  readonly disposition: PreparedMenuDisposition
  readonly wasteReason: string | null
}

/** The lines of the kitchen's submitted closings, the latest day first. */
export function preparedMenuLines(db: Db, { from, to }: DayRange): PreparedMenuRow[] {
  return all(
    db,
    `SELECT r.id AS reportId, r.business_date AS businessDate, r.status, r.submitted_at AS submittedAt,
       ${nameOf('r.submitted_by')} AS submittedBy, l.menu_item_name AS name, l.unit_snapshot AS unit,
       l.carried_in_quantity AS carriedInQuantity, l.prepared_quantity AS preparedQuantity,
       l.sold_quantity AS soldQuantity, l.expected_remaining AS expectedRemaining,
       l.physical_remaining AS physicalRemaining, l.waste_quantity AS wasteQuantity,
       l.variance_quantity AS varianceQuantity, l.disposition, l.waste_reason AS wasteReason
     FROM prepared_menu_reports r CROSS JOIN prepared_menu_report_lines l ON l.report_id = r.id
     WHERE r.status = 'submitted' AND r.business_date BETWEEN ? AND ?
     ORDER BY r.business_date DESC, l.menu_item_name COLLATE NOCASE`,
    from,
    to,
  )
}
