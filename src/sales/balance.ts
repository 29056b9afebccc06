import { type Db, get, update } from '../db/sql.ts'

/*
 * What a customer still owes for a sale is never stored: every reader sums it by these texts, so all of them agree.
 * Each takes the name under which its query reads `sales`.
 */

/** Written as the index of credit sales has it, so that a query over all of them reads no other sale. */
export const isCreditSale = (sale: string) => `${sale}.credit_customer_name IS NOT NULL`

/** The note of a payment that was taken at the till, with the sale itself. */
export const PAID_AT_SALE = 'Initial payment at sale'

/** What was received against the debt, at the till or later. */
export const paidSql = (sale: string) =>
  `(SELECT COALESCE(SUM(paid.amount), 0) FROM customer_credit_payments paid WHERE paid.sale_id = ${sale}.id)`

/** What returns took off the debt instead of paying it out. */
export const adjustedSql = (sale: string) =>
  `(SELECT COALESCE(SUM(back.credit_adjustment_amount), 0) FROM sale_returns back WHERE back.sale_id = ${sale}.id)`

/** Nothing is owed for a sale that was paid at the till or voided. */
export const outstandingSql = (sale: string) =>
  `(CASE WHEN ${isCreditSale(sale)} AND ${sale}.status = 'completed'
    THEN MAX(0, ${sale}.total - ${paidSql(sale)} - ${adjustedSql(sale)}) ELSE 0 END)`

export type SaleSettlementStatus = 'paid' | 'credit' | 'part_paid'
export type SaleStatus = 'completed' | 'voided'

export interface CreditSaleSummary {
  readonly id: number
  readonly total: number
  readonly status: SaleStatus
  readonly settlementStatus: SaleSettlementStatus
  /** Only a credit sale has one. */
  readonly customerName: string | null
  readonly customerPhone: string | null
  readonly dueDate: string | null
  readonly creditNote: string | null
  readonly paymentMethodLabel: string | null
  readonly payments: number
  readonly creditAdjustments: number
  readonly outstanding: number
}

export function creditSummaryForSale(db: Db, saleId: number): CreditSaleSummary {
  const summary = get<CreditSaleSummary>(
    db,
    `SELECT s.id, s.total, s.status, s.settlement_status AS settlementStatus, s.credit_customer_name AS customerName,
       s.credit_customer_phone AS customerPhone, s.credit_due_date AS dueDate, s.credit_note AS creditNote,
       s.payment_method_label AS paymentMethodLabel, ${paidSql('s')} AS payments,
       ${adjustedSql('s')} AS creditAdjustments, ${outstandingSql('s')} AS outstanding
     FROM sales s WHERE s.id = ?`,
    saleId,
  )
  if (!summary) throw new Error('Sale not found')
  return summary
}

/**
 * Stores how far a credit sale is settled. Whoever writes a payment or a return calls it in the same transaction. Only
 * its status tells a debt that came from another device without a customer's name from a sale that was paid at once.
 */
export function refreshCreditSettlement(db: Db, saleId: number): CreditSaleSummary {
  const summary = creditSummaryForSale(db, saleId)
  if (summary.customerName === null && summary.settlementStatus === 'paid') return summary
  const settled = summary.payments + summary.creditAdjustments
  const settlementStatus = settled >= summary.total ? 'paid' : settled > 0 ? 'part_paid' : 'credit'
  update(db, 'sales', saleId, { settlement_status: settlementStatus })
  return { ...summary, settlementStatus }
}
