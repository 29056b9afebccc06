/** What an invoice owes is never stored: it follows from the invoice, its credits and refunds, and its collections. */
import { all, type Db, get, value } from '../../db/sql.ts'
import { idOf } from '../../gateway/input.ts'
import type {
  FullTenderHead,
  TenderFinancials,
  TenderInvoiceBalance,
  TenderReceivables,
} from '../../shared/tenders/records.ts'
import { marginBps } from '../derived.ts'
import { exactAmount } from '../values.ts'

/**
 * `TOTAL` gives 0 where `SUM` gives null, so the subtractions below also work for an invoice
 * without corrections. Collections are summed in a subquery of their own: joined beside the
 * corrections, two collections and two corrections would each count twice.
 */
const corrected = (column: string, kind: 'credit' | 'refund') => `TOTAL(c.${column}) FILTER (WHERE c.kind = '${kind}')`

/** The query for the `TenderInvoiceBalance` of each invoice `i` that meets the condition. */
export const invoiceBalances = (condition: string) =>
  `SELECT id, tender_id, invoice_number, currency_code, currency_precision, exchange_rate_scaled, exchange_rate_scale,
     base_currency, base_precision, rate_source, rate_effective_at, net_minor, tax_minor, gross_minor, net_base,
     tax_base, gross_base, due_date, notes, created_by, created_at, credited_minor, credited_base, refunded_base,
     gross_minor - credited_minor AS net_gross_minor, net_gross_base, net_net_base, net_tax_base, paid_base,
     IIF(status = 'cancelled', 0, MAX(0, net_gross_base - paid_base)) AS outstanding_base,
     MAX(0, paid_base - net_gross_base) AS refund_due_base,
     CASE WHEN status = 'cancelled' THEN status WHEN paid_base >= net_gross_base THEN 'paid'
       WHEN paid_base > 0 THEN 'part_paid' ELSE 'unpaid' END AS status
   FROM (
     SELECT i.*, ${corrected('amount_minor', 'credit')} AS credited_minor,
       ${corrected('gross_base', 'credit')} AS credited_base,
       ${corrected('gross_base', 'refund')} AS refunded_base,
       i.gross_base - ${corrected('gross_base', 'credit')} AS net_gross_base,
       i.net_base - ${corrected('net_base', 'credit')} AS net_net_base,
       i.tax_base - ${corrected('tax_base', 'credit')} AS net_tax_base,
       (SELECT TOTAL(base_amount) FROM tender_collections WHERE invoice_id = i.id)
         - ${corrected('gross_base', 'refund')} AS paid_base
     FROM tender_invoices i LEFT JOIN tender_invoice_corrections_v24 c ON c.invoice_id = i.id
     WHERE ${condition} GROUP BY i.id)`

/**
 * An invoice of 1000 with 200 credited and 900 collected nets 800, so nothing is outstanding, 100
 * is due back and the status is `paid`. Refunding the 100 lowers what counts as paid to 800 and
 * settles it. A cancelled invoice is found too.
 */
export function tenderInvoiceBalanceV24(db: Db, invoiceId: unknown): TenderInvoiceBalance {
  const balance = get<TenderInvoiceBalance>(db, invoiceBalances('i.id = ?'), idOf(invoiceId))
  if (!balance) throw new Error('Tender invoice not found')
  return balance
}

/** Newest first, cancelled ones too. */
export function invoicesOf(db: Db, tenderId: number): TenderInvoiceBalance[] {
  return all(db, `${invoiceBalances('i.tender_id = ?')} ORDER BY id DESC`, tenderId)
}

/**
 * Sums rows of `invoiceBalances`, where each invoice is already held at 0 or above: one with 100
 * outstanding and one with 100 to refund give 100 and 100, not nothing. Both queries that use it
 * leave out cancelled invoices, whose gross would otherwise still count as invoiced.
 */
const receivableSums = `TOTAL(net_gross_base) AS invoicedGrossBase, TOTAL(paid_base) AS collectedBase,
  TOTAL(outstanding_base) AS outstandingReceivableBase, TOTAL(refund_due_base) AS refundDueBase`

/** The query for the `TenderReceivables` of every tender that has an invoice, beside its `tender_id`. */
export const receivablesByTender = `SELECT tender_id, ${receivableSums}
  FROM (${invoiceBalances("i.status <> 'cancelled'")}) GROUP BY tender_id`

export function financials(db: Db, tender: FullTenderHead): TenderFinancials {
  // An aggregate without `GROUP BY` answers one row of zeros even for a tender without invoices,
  // and the cast relies on that.
  const invoiced = get(
    db,
    `SELECT TOTAL(net_net_base) AS invoicedNetBase, TOTAL(net_tax_base) AS invoicedTaxBase, ${receivableSums}
     FROM (${invoiceBalances("i.tender_id = ? AND i.status <> 'cancelled'")})`,
    tender.id,
  ) as Pick<TenderFinancials, 'invoicedNetBase' | 'invoicedTaxBase' | keyof TenderReceivables>
  // Costs kept on the lines and those kept for the tender as a whole are added up. `?1` uses the
  // one bound id twice.
  const actualCostBase = value(
    db,
    `SELECT (SELECT TOTAL(actual_cost_base) FROM tender_lines WHERE tender_id = ?1)
       + (SELECT TOTAL(amount_base) FROM tender_costs WHERE tender_id = ?1)`,
    tender.id,
  ) as number
  // Measured against net revenue after credits, without tax: 1000 invoiced, 200 credited and 700
  // spent make 100. Before the first invoice the margin is minus the costs so far.
  const actualMarginBase = invoiced.invoicedNetBase - actualCostBase
  return {
    expectedRevenueBase: tender.quotedNetBase,
    expectedCostBase: tender.expectedCostBase,
    expectedMarginBase: tender.expectedMarginBase,
    expectedMarginBps: tender.expectedMarginBps,
    ...invoiced,
    // Every change reads these before its commit, so the one that would make a sum inexact is refused.
    invoicedGrossBase: exactAmount(invoiced.invoicedGrossBase),
    actualCostBase: exactAmount(actualCostBase),
    actualMarginBase,
    actualMarginBps: marginBps(actualMarginBase, invoiced.invoicedNetBase),
  }
}
