export type SettlementStatus = 'paid' | 'part_paid' | 'credit'

/** Where a delivery stands with its supplier, in whole base units. */
export interface PayablePosition {
  readonly paid: number
  readonly outstanding: number
  readonly settlementStatus: SettlementStatus
}

/**
 * The SQL of each figure, for a row of `stock_receipts` under the given name. The payments decide; a delivery that was
 * paid at the door has none and counts as paid in full. An overpaid one is settled, never owed back.
 */
export function payablePosition(receipt: string): Record<keyof PayablePosition, string> {
  const total = `${receipt}.total_purchase_value`
  const paid = `COALESCE(
    (SELECT SUM(payment.amount) FROM supplier_credit_payments payment WHERE payment.receipt_id = ${receipt}.id),
    IIF(${receipt}.credit_opened = 0 AND ${receipt}.payment_status = 'paid', ${total}, 0))`
  return {
    paid,
    outstanding: `MAX(0, ${total} - ${paid})`,
    settlementStatus: `CASE WHEN ${paid} >= ${total} THEN 'paid' WHEN ${paid} > 0 THEN 'part_paid' ELSE 'credit' END`,
  }
}
