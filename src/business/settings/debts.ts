import { type Db, value } from '../../db/sql.ts'
import { isCreditSale, outstandingSql } from '../../sales/balance.ts'
import { payablePosition } from '../../stock/payablePosition.ts'
import { baseCurrency } from '../money/currencies.ts'

interface DebtPosition {
  /** What customers still owe. */
  readonly receivables: number
  /** What the business still owes its suppliers. */
  readonly payables: number
}

/** Everything still owed on either side. An overpaid sale or delivery counts as settled, never against another. */
function outstandingDebtPosition(db: Db): DebtPosition {
  const receivables = value<number>(
    db,
    `SELECT COALESCE(SUM(${outstandingSql('s')}), 0) FROM sales s WHERE ${isCreditSale('s')}`,
  )
  const payables = value<number>(
    db,
    `SELECT SUM(${payablePosition('r').outstanding}) FROM stock_receipts r WHERE r.credit_opened = 1`,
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
