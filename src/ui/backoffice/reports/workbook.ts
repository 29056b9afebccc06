/*
 * Turns tables of a report into named, translated sheets and has workbookBase64 make one string of
 * them. The tab decides what goes in: the overview collects the kinds listed in sheetNames,
 * another tab gives its own table. Rows come ready from reportTableRows, so notes and local times
 * are already in them.
 */
import { workbookBase64 } from '../../kit/format/workbook.ts'
import { type TextKey, translator } from '../../text/index.ts'
import { isDebtTab, type PeriodReport, type ReportTab, reportTitleKey } from './report.ts'
import { type ReportTableKind, reportTableRows, type TableSettings } from './tables.ts'

/** In the order of the overview's workbook. */
const sheetNames: Readonly<Record<ReportTableKind, TextKey>> = {
  overview: 'overview',
  sales: 'sales',
  inventory: 'inventory',
  movements: 'movements',
  employees: 'salesByEmployee',
  products: 'productSales',
  losses: 'losses',
  pnl: 'profitAndLoss',
  expenses: 'operatingExpenses',
  priceVariance: 'priceVariance',
  shifts: 'cashierShifts',
  returns: 'returnsRefunds',
  stockVariance: 'stockVarianceReport',
  payments: 'paymentSummary',
  supplierPurchases: 'supplierPurchases',
  receivables: 'receivables',
  payables: 'payables',
}

function reportWorkbookSheets(report: PeriodReport, settings: TableSettings, tab: ReportTab) {
  const t = translator(settings.language)
  // A debt tab passes its own title in place of the name from the record.
  const sheet = (kind: ReportTableKind, name = sheetNames[kind]) => ({
    name: t(name),
    rows: reportTableRows(report, settings, kind),
  })
  if (isDebtTab(tab)) return [sheet(tab, reportTitleKey(tab))]
  if (tab !== 'overview') return [sheet(tab)]
  // Debt sheets are dropped here when debts are off; a debt tab asked for by itself has already
  // returned above, without that test.
  const kinds = Object.keys(sheetNames) as ReportTableKind[]
  return kinds.filter((kind) => report.debtsEnabled || !isDebtTab(kind)).map((kind) => sheet(kind))
}

/** One sheet for a tab; the overview brings every table of the report along. */
export function buildReportWorkbook(report: PeriodReport, settings: TableSettings, tab: ReportTab): string {
  return workbookBase64(reportWorkbookSheets(report, settings, tab))
}
