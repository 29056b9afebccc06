import { LONGEST_REPORT_LIST } from '../../../shared/reportExports.ts'
import { searchIn } from '../../../shared/textSearch.ts'
import type { Answer } from '../../bridge.ts'
import { formatLocalDate } from '../../kit/format/dates.ts'
import type { TextKey } from '../../text/index.ts'

export type PeriodReport = Answer<'reports', 'get'>

/** In the order of the tab bar, each with its label there and its title. */
export const reportTabs = {
  overview: ['overview', 'reportOverview'],
  sales: ['sales', 'salesReport'],
  inventory: ['inventory', 'inventoryReport'],
  movements: ['movements', 'movementReport'],
  employees: ['byEmployee', 'employeeReport'],
  products: ['productSales', 'productReport'],
  losses: ['losses', 'lossReport'],
  pnl: ['profitAndLoss', 'pnlReport'],
  expenses: ['operatingExpenses', 'expenseReport'],
  priceVariance: ['priceVariance', 'priceVarianceReport'],
  receivables: ['receivables', 'receivablesReport'],
  payables: ['payables', 'payablesReport'],
} as const satisfies Readonly<Record<string, readonly [label: TextKey, title: TextKey]>>

export type ReportTab = keyof typeof reportTabs

export const reportTitleKey = (tab: ReportTab): TextKey => reportTabs[tab][1]

export const isDebtTab = (tab: string) => tab === 'receivables' || tab === 'payables'

export function tabsOf(debtsEnabled: boolean) {
  return (Object.keys(reportTabs) as ReportTab[]).filter((tab) => debtsEnabled || !isDebtTab(tab))
}

/** The heading over what each person or product sold. With tax, it says that the tax isn't in it. */
export const salesTitle = ({ summary }: Pick<PeriodReport, 'summary'>, untaxed: TextKey): TextKey =>
  summary.salesTaxBeforeReturns ? 'salesWithoutTax' : untaxed

/** By these refunds, the trend, the sellers and the products add up to more than the net amount. */
export const refundsTitle = (taxRefunds: number): TextKey => (taxRefunds > 0 ? 'refundsWithoutTax' : 'refunds')

/** What to say of a list that ends early: whoever adds it up would miss the rest. */
export function cutNote({ products, adjustments }: PeriodReport, table: string): TextKey | undefined {
  if (table === 'products' && products.length >= LONGEST_REPORT_LIST) return 'productSalesCut'
  if (table === 'losses' && adjustments.length >= LONGEST_REPORT_LIST) return 'lossesCut'
  return undefined
}

/** The periods that one press chooses, by the keys of their texts. A week begins on Monday. */
export function quickRanges(now: Date) {
  const daysAgo = (days: number) => formatLocalDate(new Date(now.getFullYear(), now.getMonth(), now.getDate() - days))
  return {
    today: { from: daysAgo(0), to: daysAgo(0) },
    yesterday: { from: daysAgo(1), to: daysAgo(1) },
    thisWeek: { from: daysAgo((now.getDay() + 6) % 7), to: daysAgo(0) },
    thisMonth: { from: daysAgo(now.getDate() - 1), to: daysAgo(0) },
  }
}

export type SellersFilter = 'active' | 'all'

export const hasSold = ({ transactions }: { readonly transactions: number }) => transactions > 0

const search = searchIn<object>((row) => Object.values(row))

/** Looks through every field as it is stored, also those that no column shows, such as a customer's phone. */
export const matchingRows = <Row extends object>(rows: readonly Row[], typed: string): readonly Row[] =>
  search(rows, typed).flat()
