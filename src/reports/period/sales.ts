/** The lists of a period's report that tell of selling. */
import { type DayRange, localDayOf, localHourOf, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import { type SellerFigures, sellerFigures } from '../../sales/figures/sellers.ts'
import { labelOf, soldOn } from '../../sales/figures/sums.ts'
import { type SaleHead, saleTerms } from '../../sales/history/head.ts'
import { LONGEST_REPORT_LIST } from '../../shared/reportExports.ts'

/** A line's quantity is in the unit that it was sold in; a product's lines add up only in its base unit. */
export const baseQuantity = 'COALESCE(i.base_quantity, i.quantity)'

/** The lines `i` of the period's sales `s`. CROSS JOIN keeps SQLite from walking through all lines ever sold. */
export const linesSoldOn = (range: DayRange) =>
  `sales s CROSS JOIN sale_items i ON i.sale_id = s.id WHERE ${soldOn(range)}`

/** The full name of the user with the id, if there is one. */
export const nameOf = (userId: string) => `(SELECT full_name FROM users WHERE id = ${userId})`

type StaffRow = Omit<SellerFigures, 'refundsOfOwnSales'>

export function staffFigures(db: Db, range: DayRange): StaffRow[] {
  return sellerFigures(db, range).map(({ refundsOfOwnSales, ...shown }) => shown)
}

interface TrendPoint {
  readonly label: string
  readonly sales: number
}

const hours = Array.from({ length: 24 }, (_, hour) => `${String(hour).padStart(2, '0')}:00`)

/** One day by its hours, several by their dates; before tax and refunds. */
export function salesTrend(db: Db, range: DayRange): TrendPoint[] {
  const hourly = range.from === range.to
  const sold = all<TrendPoint>(
    db,
    `SELECT ${hourly ? `${localHourOf('s.created_at')} || ':00'` : localDayOf('s.created_at')} AS label,
       SUM(s.tax_net_total) AS sales
     FROM sales s WHERE ${soldOn(range)} GROUP BY 1`,
  )
  const byLabel = new Map(sold.map(({ label, sales }) => [label, sales]))
  return (hourly ? hours : daysOf(range)).map((label) => ({ label, sales: byLabel.get(label) ?? 0 }))
}

/** A bound need not be a day of the calendar, so the real days of its years are held against it as text. */
function daysOf({ from, to }: DayRange): string[] {
  const days: string[] = []
  const lastYear = Number(to.slice(0, 4))
  const time = new Date(`${from.slice(0, 4)}-01-01T00:00:00Z`)
  for (; time.getUTCFullYear() <= lastYear; time.setUTCDate(time.getUTCDate() + 1)) {
    const day = time.toISOString().slice(0, 10)
    if (day >= from && day <= to) days.push(day)
  }
  return days
}

interface ProductRow {
  readonly productName: string
  /** In the product's base unit. */
  readonly quantity: number
  readonly sales: number
  readonly grossProfit: number
}

/** A product that was sold under two names has two rows. */
export function productsSold(db: Db, range: DayRange): ProductRow[] {
  return all(
    db,
    `SELECT i.product_name AS productName, SUM(${baseQuantity}) AS quantity, SUM(i.tax_net_total) AS sales,
       SUM(i.tax_net_total - i.unit_cost * i.quantity) AS grossProfit
     FROM ${linesSoldOn(range)} GROUP BY +i.product_id, i.product_name ORDER BY 3 DESC, 1 LIMIT ${LONGEST_REPORT_LIST}`,
  )
}

interface SaleRow extends Omit<SaleHead, 'status' | 'shiftId' | 'creditNote' | 'serviceOrderNumber'> {
  readonly itemsSold: number
  readonly grossProfit: number
}

export function completedSales(db: Db, range: DayRange): SaleRow[] {
  // The plus, here and in the other lists, has the rows found by their days and then sorted.
  return all(
    db,
    `SELECT ${saleTerms}, (SELECT TOTAL(quantity) FROM sale_items WHERE sale_id = s.id) AS itemsSold,
       s.tax_net_total - (SELECT TOTAL(unit_cost * quantity) FROM sale_items WHERE sale_id = s.id) AS grossProfit
     FROM sales s WHERE ${soldOn(range)} ORDER BY +s.id DESC`,
  )
}

interface PriceVarianceRow {
  readonly createdAt: string
  readonly saleNumber: string
  readonly salesperson: string
  readonly productName: string
  readonly quantity: number
  readonly standardUnitPrice: number
  readonly actualUnitPrice: number
  readonly unitVariance: number
  readonly totalVariance: number
  readonly reason: string | null
}

export function priceVariances(db: Db, range: DayRange): PriceVarianceRow[] {
  return all(
    db,
    `SELECT s.created_at AS createdAt, s.sale_number AS saleNumber, ${nameOf('s.salesperson_id')} AS salesperson,
       i.product_name AS productName, i.quantity, i.standard_unit_price AS standardUnitPrice,
       i.unit_price AS actualUnitPrice, i.price_variance AS unitVariance,
       i.price_variance * i.quantity AS totalVariance, i.price_override_reason AS reason
     FROM ${linesSoldOn(range)} AND i.price_variance <> 0 ORDER BY +s.id DESC, i.id`,
  )
}

interface ShiftRow {
  readonly id: number
  readonly cashier: string
  readonly openedAt: string
  readonly closedAt: string | null
  readonly openingFloat: number
  readonly expectedCash: number | null
  readonly countedCash: number | null
  readonly variance: number | null
  readonly varianceReason: string | null
  readonly status: 'open' | 'closed'
  readonly approved: 0 | 1
}

export function shiftsStarted(db: Db, range: DayRange): ShiftRow[] {
  return all(
    db,
    `SELECT t.id, ${nameOf('t.user_id')} AS cashier, started_at AS openedAt, ended_at AS closedAt,
       opening_float AS openingFloat, expected_cash AS expectedCash, counted_cash AS countedCash, variance,
       close_reason AS varianceReason, status, approved_by IS NOT NULL AS approved
     FROM shifts t WHERE ${onLocalDays('started_at', range)} ORDER BY +t.id DESC`,
  )
}

interface ReturnRow {
  readonly returnNumber: string
  readonly saleNumber: string
  readonly createdAt: string
  readonly performedBy: string
  readonly refundAmount: number
  /** What of it was taken off the customer's debt; the rest was paid back. */
  readonly offDebt: number
  readonly refundMethod: string
  readonly reason: string
}

export function returnsTaken(db: Db, range: DayRange): ReturnRow[] {
  return all(
    db,
    `SELECT r.return_number AS returnNumber, s.sale_number AS saleNumber, r.created_at AS createdAt,
       ${nameOf('r.created_by')} AS performedBy, r.total_refund AS refundAmount,
       r.credit_adjustment_amount AS offDebt, ${labelOf('r.refund_method')} AS refundMethod, r.reason
     FROM sale_returns r CROSS JOIN sales s ON s.id = r.sale_id
     WHERE ${onLocalDays('r.created_at', range)} ORDER BY +r.id DESC`,
  )
}
