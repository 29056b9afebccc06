/** What the buyers of tenders paid in some days, and what they owe today. It stands beside the sales, never in them. */
import { getSettings } from '../../business/settings/record.ts'
import { localDateIso, now } from '../../db/clock.ts'
import { type DayRange, isDateText, oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db } from '../../db/sql.ts'
import type { TenderPaymentBalance, TenderPaymentSummary } from '../../shared/tenders/overviews.ts'
import { inCamelCase } from '../rows.ts'
import { invoiceBalances } from './balances.ts'

/**
 * Stacks three kinds of rows, payments, refunds and open invoices, and sums them per base currency
 * and precision, so that amounts of different scale are not added. The range limits the first two;
 * the debts are those of now. Payments are NULL in the other two parts because COUNT skips NULL
 * but would count a 0. Payments of 500 and 300 with a refund of 100 give 800 received, a count of
 * 2 and 700 net.
 */
function balancesOf(db: Db, range: DayRange): TenderPaymentBalance[] {
  const balances = all<TenderPaymentBalance>(
    db,
    `SELECT base_currency AS currencyCode, base_precision AS precision, TOTAL(received) AS receivedBase,
       COUNT(received) AS collectionCount, TOTAL(refunded) AS refundedBase,
       TOTAL(received) - TOTAL(refunded) AS netReceivedBase, TOTAL(owed) AS outstandingBase, TOTAL(due) AS refundDueBase
     FROM (
       SELECT base_currency, base_precision, base_amount AS received, 0 AS refunded, 0 AS owed, 0 AS due
       FROM tender_collections WHERE ${onLocalDays('created_at', range)}
       UNION ALL
       SELECT i.base_currency, i.base_precision, NULL, c.gross_base, 0, 0
       FROM tender_invoice_corrections_v24 c JOIN tender_invoices i ON i.id = c.invoice_id
       WHERE c.kind = 'refund' AND ${onLocalDays('c.created_at', range)}
       UNION ALL
       SELECT base_currency, base_precision, NULL, 0, outstanding_base, refund_due_base
       FROM (${invoiceBalances('TRUE')}))
     GROUP BY 1, 2 ORDER BY 1, 2`,
  )
  // TOTAL adds in floating point, so a very large sum loses digits without an error. Beyond the
  // safe integers the summary fails rather than show a wrong figure. The currency code is set
  // aside because it is text.
  if (!balances.every(({ currencyCode: _, ...figures }) => Object.values(figures).every(Number.isSafeInteger)))
    throw new Error('Tender payment total exceeds the supported exact range')
  return balances
}

const collectionColumns = inCamelCase(
  'c',
  `id, tender_id, currency_code, currency_precision, original_amount_minor, base_currency, base_precision, base_amount,
   payment_method, reference, created_at`,
)

/** Of today unless other days are named. A business without tenders has none. */
export function tenderPaymentSummaryV24(db: Db, range = oneDay(localDateIso())): TenderPaymentSummary | null {
  // Comes before the check of the dates, so with tenders switched off even a wrong range gives
  // null and no error.
  if (!getSettings(db)?.tendersEnabled) return null
  const { from, to } = range
  // Dates written as year, month and day sort as text in the order of time, so a plain comparison
  // will do. A single day, with both ends equal, is allowed.
  if (!isDateText(from) || !isDateText(to) || from > to) throw new Error('Invalid Tender payment date range')
  return {
    from,
    to,
    asOf: now().toISOString(),
    source: 'local_workstation',
    balances: balancesOf(db, range),
    recentCollections: all(
      db,
      `SELECT ${collectionColumns}, t.tender_number AS tenderNumber, t.procuring_entity AS customerName,
         i.invoice_number AS invoiceNumber
       FROM tender_collections c JOIN tender_invoices i ON i.id = c.invoice_id JOIN tenders t ON t.id = c.tender_id
       WHERE ${onLocalDays('c.created_at', range)} ORDER BY c.created_at DESC, c.id DESC LIMIT 5`,
    ),
  }
}
