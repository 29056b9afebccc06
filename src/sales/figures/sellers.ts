import { REMOTE_STAFF_USERNAME } from '../../auth/users.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import type { UserRole } from '../../shared/roles.ts'
import { countedOn, tillDifferences } from './losses.ts'
import { soldOn } from './sums.ts'

export interface SellerFigures {
  readonly id: number
  readonly fullName: string
  readonly role: UserRole
  readonly isActive: 0 | 1
  readonly transactions: number
  /** Without tax, as is the same at standard prices. */
  readonly sales: number
  readonly standardSales: number
  readonly priceVariance: number
  /** The returns that this person recorded, and their value. */
  readonly returns: number
  readonly refunds: number
  /** What came back of this person's sales, whoever recorded it. */
  readonly refundsOfOwnSales: number
  readonly cashShortage: number
  readonly cashOverage: number
}

/** Under tax groups a sale has no one rate: its standard value loses the same share as its total did. */
const standardNet = `ROUND(CASE WHEN s.tax_rate_bps_snapshot = 0 AND s.tax_amount > 0
  THEN 1.0 * s.standard_total * s.tax_net_total / s.total
  ELSE s.standard_total * 10000.0 / (10000 + s.tax_rate_bps_snapshot) END)`

const summed = [
  'transactions',
  'sales',
  'standardSales',
  'priceVariance',
  'returns',
  'refunds',
  'refundsOfOwnSales',
  'cashShortage',
  'cashOverage',
]

/**
 * Every salesperson, and whoever else sold on these days; the best first. Who has another role by now is also listed for
 * what came later: a till that was counted after midnight, or goods that were brought back. So is the account that stands
 * for strangers of other computers.
 */
export function sellerFigures(db: Db, range: DayRange): SellerFigures[] {
  const returnedOn = onLocalDays('r.created_at', range)
  // Each ledger is summed over the days first. The plus keeps SQLite from grouping by way of a person's index, which
  // leads through all that they ever did.
  return all(
    db,
    `SELECT u.id, u.full_name AS fullName, u.role, u.is_active AS isActive,
       ${summed.map((name) => `COALESCE(${name}, 0) AS ${name}`).join(', ')}
     FROM users u
     LEFT JOIN (SELECT s.salesperson_id AS person, COUNT(*) AS transactions, SUM(s.tax_net_total) AS sales,
         SUM(${standardNet}) AS standardSales, SUM(s.price_variance_total) AS priceVariance
       FROM sales s WHERE ${soldOn(range)} GROUP BY +s.salesperson_id) sold ON sold.person = u.id
     LEFT JOIN (SELECT r.created_by AS person, COUNT(*) AS returns, SUM(r.total_refund) AS refunds
       FROM sale_returns r WHERE ${returnedOn} GROUP BY +r.created_by) recorded ON recorded.person = u.id
     LEFT JOIN (SELECT s.salesperson_id AS person, SUM(r.total_refund) AS refundsOfOwnSales
       FROM sale_returns r CROSS JOIN sales s ON s.id = r.sale_id
       WHERE ${returnedOn} GROUP BY +s.salesperson_id) own ON own.person = u.id
     LEFT JOIN (SELECT user_id AS person, SUM(${tillDifferences.shortages}) AS cashShortage,
         SUM(${tillDifferences.overages}) AS cashOverage
       FROM shifts WHERE ${countedOn(range)} GROUP BY +user_id) tills ON tills.person = u.id
     WHERE u.role = 'salesperson' AND u.username <> ? OR sold.person IS NOT NULL
       OR u.role <> 'owner' AND COALESCE(recorded.person, own.person, tills.person) IS NOT NULL
     ORDER BY COALESCE(sold.sales, 0) DESC, u.full_name`,
    REMOTE_STAFF_USERNAME,
  )
}
