import { localDateIso } from '../../db/clock.ts'
import { type DayRange, onLocalDays } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { payablePosition } from '../../stock/payablePosition.ts'
import { isCreditSale, outstandingSql } from '../balance.ts'
import { soldOn, sums } from './sums.ts'

/** Debts in one direction. The first two figures are of the period; the others are as they stand today. */
export interface DebtFigures {
  readonly opened: number
  readonly payments: number
  readonly outstanding: number
  /** Numbers of sales or deliveries, not of people. */
  readonly open: number
  readonly overdue: number
}

/** What customers owe. Whether debts are switched on is for the caller to ask. */
export function receivableFigures(db: Db, range: DayRange, today = localDateIso()): DebtFigures {
  return {
    ...sums(db, { opened: `IIF(${isCreditSale('s')}, s.total, 0)` }, `sales s WHERE ${soldOn(range)}`),
    ...sums(db, { payments: 'amount' }, `customer_credit_payments WHERE ${onLocalDays('created_at', range)}`),
    ...standing(db, outstandingSql('s'), `sales s WHERE ${isCreditSale('s')}`, today),
  }
}

/** What the business owes its suppliers. */
export function payableFigures(db: Db, range: DayRange, today = localDateIso()): DebtFigures {
  const onCredit = 'stock_receipts r WHERE r.credit_opened = 1'
  return {
    ...sums(db, { opened: 'r.total_purchase_value' }, `${onCredit} AND ${onLocalDays('r.created_at', range)}`),
    ...sums(db, { payments: 'amount' }, `supplier_credit_payments WHERE ${onLocalDays('created_at', range)}`),
    ...standing(db, payablePosition('r').outstanding, onCredit, today),
  }
}

/** The limit that limits nothing makes SQLite work out each balance once, not once for each of the three sums. */
function standing(db: Db, balance: string, debts: string, today: string) {
  return sums(
    db,
    { outstanding: 'owed', open: 'owed > 0', overdue: 'owed > 0 AND due < ?' },
    `(SELECT ${balance} AS owed, NULLIF(credit_due_date, '') AS due FROM ${debts} LIMIT -1)`,
    today,
  )
}
