import { type Db, value } from '../../db/sql.ts'
import { baseCurrency } from '../money/currencies.ts'

export interface DebtPosition {
  /** What customers still owe. */
  readonly receivables: number
  /** What the business still owes its suppliers. */
  readonly payables: number
}

/** Everything still owed on either side. An overpaid sale or delivery counts as settled, never against another. */
export function outstandingDebtPosition(db: Db): DebtPosition {
  const receivables = value<number>(
    db,
    `SELECT COALESCE(SUM(MAX(0, s.total - COALESCE(paid.amount, 0) - COALESCE(returned.amount, 0))), 0)
     FROM sales s
     LEFT JOIN (SELECT sale_id, SUM(amount) AS amount FROM customer_credit_payments GROUP BY sale_id) paid
       ON paid.sale_id = s.id
     LEFT JOIN (SELECT sale_id, SUM(credit_adjustment_amount) AS amount FROM sale_returns GROUP BY sale_id) returned
       ON returned.sale_id = s.id
     WHERE s.status = 'completed' AND s.credit_customer_name IS NOT NULL`,
  )
  const payables = value<number>(
    db,
    `SELECT COALESCE(SUM(MAX(0, r.total_purchase_value - COALESCE(paid.amount, 0))), 0)
     FROM stock_receipts r
     LEFT JOIN (SELECT receipt_id, SUM(amount) AS amount FROM supplier_credit_payments GROUP BY receipt_id) paid
       ON paid.receipt_id = r.id
     WHERE r.credit_opened = 1`,
  )
  return { receivables: receivables ?? 0, payables: payables ?? 0 }
}

/** Debts can only be switched off once nobody owes anything: without the feature nobody could collect or pay them. */
export function refuseOpenDebts(db: Db): void {
  const enabled = value(db, 'SELECT debts_enabled FROM business_settings WHERE id = 1')
  if (!enabled) return
  const { receivables, payables } = outstandingDebtPosition(db)
  if (receivables + payables === 0) return
  const { code } = baseCurrency(db)
  throw new Error(
    `Settle outstanding debts before disabling Amadeni. Customers: ${receivables} ${code}; suppliers: ${payables} ${code}`,
  )
}
