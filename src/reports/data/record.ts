/** The one record from which the mailed reports are made. */
import type { DayRange } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { sellerFigures } from '../../sales/figures/sellers.ts'
import { type BusinessInsight, type PulseItem, pulseItem } from '../insights/insight.ts'
import { buildBusinessInsightsV24 } from '../insights/rules.ts'
import { payables, receivables } from '../period/debts.ts'
import { preparedMenuLines } from '../period/stock.ts'
import type { ReportKind } from '../periods.ts'
import { type ReportFigures, reportFigures } from './figures.ts'
import { lossItems } from './stock.ts'

/**
 * The lists have no declaration of their own; their types follow from what reportLists returns.
 */
export interface BusinessReportData extends ReportFigures, ReturnType<typeof reportLists> {
  readonly pulse: PulseItem[]
  readonly insights: BusinessInsight[]
}

/** The report of the period that ends on the anchor, or today. Its insights know of no dismissal. */
export function reportData(db: Db, kind: ReportKind, anchor?: string): BusinessReportData {
  // The figures come first, since the insights are found in them and the lists take their period
  // and debt switch from them. This way all parts speak of the same days.
  const figures = reportFigures(db, kind, anchor)
  const insights = buildBusinessInsightsV24(figures)
  // The pulse is made from the same insights, one item for each and in the same order.
  return { ...figures, ...reportLists(db, figures), pulse: insights.map(pulseItem), insights }
}

/** What only a whole report shows: the dashboard doesn't wait for it. */
function reportLists(db: Db, { period, debtsEnabled }: ReportFigures) {
  return {
    lossItems: lossItems(db, period),
    employees: employees(db, period),
    ...debtLists(db, period, debtsEnabled),
    preparedMenu: preparedMenu(db, period),
  }
}

function employees(db: Db, range: DayRange) {
  // Those without a transaction are removed before the cut, so they take none of the ten places.
  return sellerFigures(db, range)
    .filter(({ transactions }) => transactions > 0)
    .slice(0, 10)
    .map(({ fullName, sales, transactions }) => ({ name: fullName, sales, transactions }))
}

/**
 * Applies to receivables and payables separately.
 */
const MOST_DEBTS = 30

function debtLists(db: Db, range: DayRange, enabled: boolean) {
  // With debts off both lists are empty rather than absent, so a reader of the report needs no
  // extra check.
  const sales = enabled ? receivables(db, range, { most: MOST_DEBTS, returned: false }) : []
  const deliveries = enabled ? payables(db, range, { most: MOST_DEBTS }) : []
  // Missing values become text here. A blank customer name also turns into a dash, while a missing
  // due date or reference becomes an empty string.
  return {
    receivables: sales.map((sale) => ({
      saleNumber: sale.saleNumber,
      customerName: sale.customerName || '—',
      dueDate: sale.dueDate ?? '',
      originalAmount: sale.originalAmount,
      paid: sale.paid,
      adjusted: sale.adjusted,
      outstanding: sale.outstanding,
      periodPayments: sale.periodPayments,
    })),
    payables: deliveries.map((delivery) => ({
      receiptNumber: delivery.receiptNumber,
      supplier: delivery.supplier,
      supplierReference: delivery.supplierReference ?? '',
      dueDate: delivery.dueDate ?? '',
      originalAmount: delivery.originalAmount,
      paid: delivery.paid,
      outstanding: delivery.outstanding,
      periodPayments: delivery.periodPayments,
    })),
  }
}

/** Within a day, the most waste first. */
function preparedMenu(db: Db, range: DayRange) {
  // Dates are compared as text, the later first. Only equal dates give 0 and let the waste decide,
  // so of 2 and 5 wasted on one day the 5 leads. submittedBy is picked out with the dropped fields
  // but put back, with a dash for a missing name.
  return preparedMenuLines(db, range)
    .sort((a, b) => b.businessDate.localeCompare(a.businessDate) || b.wasteQuantity - a.wasteQuantity)
    .map(({ reportId, status, submittedAt, submittedBy, wasteReason, ...line }) => ({
      ...line,
      unit: line.unit || 'serving',
      submittedBy: submittedBy ?? '—',
    }))
}
