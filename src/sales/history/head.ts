/*
 * Builds the column text with which one row of `sales s` is read as a `SaleHead`, so that the
 * history list and the view of a single sale show the same fields. Both constants are bare SQL: a
 * query that takes them must call its sales table `s`, as their subqueries refer to that name. The
 * aliases have to match the interface by hand, because no type check reaches into SQL text.
 */
import type { PaymentMethodCode } from '../../business/paymentMethods.ts'
import type { TaxPriceMode } from '../../shared/tax/policy.ts'
import { isCreditSale, outstandingSql, type SaleSettlementStatus, type SaleStatus } from '../balance.ts'
import { labelOf } from '../figures/sums.ts'

/** A posted sale without its lines. */
export interface SaleHead {
  readonly id: number
  readonly saleNumber: string
  readonly total: number
  readonly status: SaleStatus
  readonly shiftId: number | null
  readonly createdAt: string
  readonly taxName: string | null
  /**
   * In hundredths of a percent: 1800 is 18 %. Zero may still go with a `taxAmount` above zero, as
   * under tax groups a sale has no one rate.
   */
  readonly taxRateBps: number
  readonly taxPriceMode: TaxPriceMode
  readonly taxNetTotal: number
  readonly taxAmount: number
  readonly taxGrossTotal: number
  readonly standardTotal: number
  readonly priceVarianceTotal: number
  /**
   * A credit sale reads 'credit' here, whatever method its row stores.
   */
  readonly paymentMethod: PaymentMethodCode | 'credit'
  readonly paymentMethodLabel: string
  readonly settlementStatus: SaleSettlementStatus
  readonly creditCustomerName: string | null
  readonly receiptCustomerName: string | null
  readonly creditCustomerPhone: string | null
  readonly creditDueDate: string | null
  readonly creditNote: string | null
  /**
   * Looked up among the users at each read, so a changed name also shows on old sales.
   */
  readonly salesperson: string
  readonly serviceOrderNumber: string | null
  readonly outstanding: number
}

/** The columns of `sales s` that a report lists too. */
export const saleTerms = `s.id, s.sale_number AS saleNumber, s.total, s.created_at AS createdAt,
  s.tax_name_snapshot AS taxName, s.tax_rate_bps_snapshot AS taxRateBps,
  s.tax_price_mode_snapshot AS taxPriceMode, s.tax_net_total AS taxNetTotal, s.tax_amount AS taxAmount,
  s.tax_gross_total AS taxGrossTotal, s.standard_total AS standardTotal, s.price_variance_total AS priceVarianceTotal,
  IIF(${isCreditSale('s')}, 'credit', s.payment_method) AS paymentMethod,
  ${labelOf('s.payment_method')} AS paymentMethodLabel, s.settlement_status AS settlementStatus,
  s.credit_customer_name AS creditCustomerName, s.receipt_customer_name AS receiptCustomerName,
  s.credit_customer_phone AS creditCustomerPhone, s.credit_due_date AS creditDueDate,
  (SELECT full_name FROM users WHERE id = s.salesperson_id) AS salesperson, ${outstandingSql('s')} AS outstanding`

/** All of its columns. */
export const saleHead = `${saleTerms}, s.status, s.shift_id AS shiftId, s.credit_note AS creditNote,
  (SELECT order_number FROM service_orders WHERE sale_id = s.id) AS serviceOrderNumber`
