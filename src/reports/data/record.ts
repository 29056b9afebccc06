/** The one record of figures from which the mailed reports, the insights and the pulse are made. */
import { baseCurrency } from '../../business/money/currencies.ts'
import { type BusinessSettings, getSettings } from '../../business/settings/record.ts'
import type { DayRange } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { isColour } from '../../gateway/input.ts'
import { logoPattern } from '../../gateway/noticeLogo.ts'
import { customerAccountSummaryV24 } from '../../sales/credit/accounts.ts'
import { sellerFigures } from '../../sales/figures/sellers.ts'
import { reportLanguage, reportSettings } from '../../services/mail/record.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { type BusinessInsight, type PulseItem, pulseItem } from '../insights/insight.ts'
import { buildBusinessInsightsV24 } from '../insights/rules.ts'
import { debtFigures, payables, receivables } from '../period/debts.ts'
import { preparedMenuLines } from '../period/stock.ts'
import { periodFor, type ReportKind } from '../periods.ts'
import { comparedFigures, expenseTrends, moneyByLabel, periodFigures, topProducts } from './money.ts'
import { lossItems, slowProducts, stockAlerts, supplierPriceChanges } from './stock.ts'

export type ReportFigures = ReturnType<typeof reportFigures>

export interface BusinessReportData extends ReportFigures, ReturnType<typeof reportLists> {
  readonly pulse: PulseItem[]
  readonly insights: BusinessInsight[]
}

/** The report of the period that ends on the anchor, or today. Its insights know of no dismissal. */
export function reportData(db: Db, kind: ReportKind, anchor?: string): BusinessReportData {
  const figures = reportFigures(db, kind, anchor)
  const insights = buildBusinessInsightsV24(figures)
  return { ...figures, ...reportLists(db, figures), pulse: insights.map(pulseItem), insights }
}

/** All that the insights are found in. */
export function reportFigures(db: Db, kind: ReportKind, anchor?: string) {
  const period = periodFor(kind, anchor)
  const before = { from: period.previousFrom, to: period.previousTo }
  const settings = getSettings(db)
  const debtsEnabled = settings?.debtsEnabled ?? false
  const figures = periodFigures(db, period)
  const payments = moneyByLabel(db, period, debtsEnabled)
  const debts = debtsOf(db, period, debtsEnabled)
  const paidAtOnce = Math.max(0, figures.purchases - debts.supplierCreditPurchases)
  return {
    kind,
    period,
    ...brandOf(db, settings),
    ...figures,
    previous: comparedFigures(db, before),
    stockAlerts: stockAlerts(db),
    topProducts: topProducts(db, period, before),
    expenseTrends: expenseTrends(db, period, before),
    slowProducts: slowProducts(db),
    supplierPriceChanges: supplierPriceChanges(db, period),
    recordedInflows: sumOf(payments, ({ amount }) => amount),
    recordedOutflows: figures.operatingExpenses + debts.supplierPayments + paidAtOnce,
    payments,
    debtsEnabled,
    ...debts,
  }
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

function brandOf(db: Db, settings: BusinessSettings | null) {
  const colour = (stored: string | undefined, usual: string) => [stored?.trim()].find(isColour) ?? usual
  const logo = settings?.businessLogoDataUrl ?? ''
  return {
    shopName: settings?.shopName || 'Orvanta Business',
    language: reportLanguage(reportSettings(db), settings?.language),
    currency: baseCurrency(db).code,
    primaryColor: colour(settings?.primaryColor, '#1D4ED8'),
    secondaryColor: colour(settings?.secondaryColor, '#0F172A'),
    logoDataUrl: logoPattern.test(logo) ? logo : '',
    contactEmail: settings?.contactEmail ?? '',
    contactPhone: settings?.contactPhone ?? '',
    address: settings?.address ?? '',
    tin: settings?.tin ?? '',
    cashTolerance: settings?.cashVarianceTolerance || 500,
  }
}

function employees(db: Db, range: DayRange) {
  return sellerFigures(db, range)
    .filter(({ transactions }) => transactions > 0)
    .slice(0, 10)
    .map(({ fullName, sales, transactions }) => ({ name: fullName, sales, transactions }))
}

function debtsOf(db: Db, range: DayRange, enabled: boolean) {
  const { customers, suppliers } = debtFigures(db, range, enabled)
  // Without an overdue sale no account can be the one to follow up, and none need be summed.
  const debtors = customers.overdue > 0 ? customerAccountSummaryV24(db).topDebtors : []
  return {
    creditSales: customers.opened,
    creditCollections: customers.payments,
    outstandingReceivables: customers.outstanding,
    overdueReceivables: customers.overdue,
    customerCreditFocus: debtors.find(({ openDebts, overdue }) => openDebts >= 2 && overdue > 0),
    supplierCreditPurchases: suppliers.opened,
    supplierPayments: suppliers.payments,
    outstandingPayables: suppliers.outstanding,
    overduePayables: suppliers.overdue,
  }
}

const MOST_DEBTS = 30

function debtLists(db: Db, range: DayRange, enabled: boolean) {
  const sales = enabled ? receivables(db, range, { most: MOST_DEBTS, returned: false }) : []
  const deliveries = enabled ? payables(db, range, { most: MOST_DEBTS }) : []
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
  return preparedMenuLines(db, range)
    .sort((a, b) => b.businessDate.localeCompare(a.businessDate) || b.wasteQuantity - a.wasteQuantity)
    .map(({ reportId, status, submittedAt, submittedBy, wasteReason, ...line }) => ({
      ...line,
      unit: line.unit || 'serving',
      submittedBy: submittedBy ?? '—',
    }))
}
