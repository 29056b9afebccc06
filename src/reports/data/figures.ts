/** The figures in which the insights are found. The mailed reports and the pulse show them, too. */
import { baseCurrency } from '../../business/money/currencies.ts'
import { type BusinessSettings, getSettings } from '../../business/settings/record.ts'
import type { DayRange } from '../../db/localDay.ts'
import type { Db } from '../../db/sql.ts'
import { isColour } from '../../gateway/input.ts'
import { logoPattern } from '../../gateway/noticeLogo.ts'
import { customerAccountSummaryV24 } from '../../sales/credit/accounts.ts'
import { reportLanguage, reportSettings } from '../../services/mail/record.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { debtFigures } from '../period/debts.ts'
import { periodFor, type ReportKind } from '../periods.ts'
import { comparedFigures, expenseTrends, moneyByLabel, periodFigures, topProducts } from './money.ts'
import { slowProducts, stockAlerts, supplierPriceChanges } from './stock.ts'

/**
 * Taken from what the function returns, so a field added there also reaches the insights and the
 * full report without a second declaration.
 */
export type ReportFigures = ReturnType<typeof reportFigures>

export function reportFigures(db: Db, kind: ReportKind, anchor?: string) {
  const period = periodFor(kind, anchor)
  // The earlier totals, the product growth and the expense trends all use this one range, so they
  // compare with the same days.
  const before = { from: period.previousFrom, to: period.previousTo }
  const settings = getSettings(db)
  // Without stored settings debts count as off. The same switch goes to the payments and to the
  // debts, so both sides of the money flow agree.
  const debtsEnabled = settings?.debtsEnabled ?? false
  const figures = periodFigures(db, period)
  const payments = moneyByLabel(db, period, debtsEnabled)
  const debts = debtsOf(db, period, debtsEnabled)
  // Purchases of 100,000 with 30,000 on credit leave 70,000 paid at once. The floor at zero keeps
  // credit above the period's purchases from lowering the outflows.
  const paidAtOnce = Math.max(0, figures.purchases - debts.supplierCreditPurchases)
  // recordedInflows is summed from the very payments that are listed, so the rows add up to the
  // total.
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
    tendersEnabled: settings?.tendersEnabled ?? false,
    ...debts,
  }
}

/**
 * A blank shop name gets the fallback, while a blank contact stays blank. The tolerance of 500
 * replaces only a missing value: a stored 0 remains 0.
 */
function brandOf(db: Db, settings: BusinessSettings | null) {
  // The list of one lets find hand back the trimmed text only if isColour accepts it; otherwise
  // the usual colour is taken.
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
    cashTolerance: settings?.cashVarianceTolerance ?? 500,
  }
}

function debtsOf(db: Db, range: DayRange, enabled: boolean) {
  const { customers, suppliers } = debtFigures(db, range, enabled)
  // Without an overdue sale no account can be the one to follow up, and none need be summed.
  const debtors = customers.overdue > 0 ? customerAccountSummaryV24(db).topDebtors : []
  // The focus is the first of the top debtors with two or more open debts and something overdue.
  // One with a single open debt is passed over for the next, and without a match it is undefined.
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
