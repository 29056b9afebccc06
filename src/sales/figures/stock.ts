import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { sums } from './sums.ts'

/** What suppliers delivered on these days. */
export function purchaseFigures(db: Db, range: DayRange) {
  const delivered = onLocalDays('r.created_at', range)
  return {
    ...sums(
      db,
      {
        stockPurchases: 'r.total_purchase_value',
        paidSupplierPurchases: 'IIF(r.credit_opened = 1, 0, r.total_purchase_value)',
      },
      `stock_receipts r WHERE ${delivered}`,
    ),
    ...sums(
      db,
      {
        ingredientPurchases: "IIF(i.item_type_snapshot = 'stock', i.line_total, 0)",
        retailPurchases: "IIF(i.item_type_snapshot = 'retail', i.line_total, 0)",
      },
      `stock_receipts r CROSS JOIN stock_receipt_items i ON i.receipt_id = r.id WHERE ${delivered}`,
    ),
  }
}

/** A product that is in use and has a stock of its own. */
export const isStocked = (product: string) => `${product}.is_active = 1 AND ${product}.item_type <> 'menu'`

export const isLow = (product: string) => `${product}.stock_quantity <= ${product}.low_stock_threshold`

/** The stock on hand at cost, as it stands now: no earlier day's value is kept. */
export function stockValue(db: Db): number {
  return sums(db, { stock: 'stock_quantity * cost_price' }, `products p WHERE ${isStocked('p')}`).stock
}
