/*
 * Shows one tab of the report as a searchable, paged list. The tab picks its rows from the report,
 * the category and then the search narrow them, and the pager cuts out the part on view. Profit
 * and loss takes the same path but ends in a statement instead of a table. Search and category
 * live here, while the page size is also reported to the parent.
 */
import { useMemo, useState } from 'react'
import {
  type Column,
  EmptyState,
  Notice,
  PaginationBar,
  Panel,
  Select,
  TableToolbar,
  usePaged,
  useSession,
} from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'
import { ProfitLines } from '../finance/ProfitAndLoss.tsx'
import { listColumns } from './columns.tsx'
import { CustomerExposure, FxSettlements } from './debtPanels.tsx'
import { ReportTable } from './ReportTable.tsx'
import { cutNote, matchingRows, type PeriodReport, type ReportTab, reportTitleKey } from './report.ts'

type ListTab = Exclude<ReportTab, 'overview'>

/**
 * Tabs without an entry fall back to the general search hint.
 */
const searchHints: { readonly [Tab in ListTab]?: TextKey } = {
  sales: 'searchSales',
  inventory: 'searchProducts',
  movements: 'searchMovements',
  receivables: 'searchCustomerCredit',
  payables: 'searchSupplierDebt',
}

interface ReportListProps {
  readonly report: PeriodReport
  readonly tab: ListTab
  /** Those whom the overview's switch lets through. */
  readonly sellers: PeriodReport['byEmployee']
  /** Outlives the tab, as its search and its page don't. */
  readonly pageSize: number
  readonly onPageSize: (size: number) => void
}

/** Any tab but the overview. */
export function ReportList({ report, tab, sellers, pageSize, onPageSize }: ReportListProps) {
  const session = useSession()
  const { t } = session
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState('')
  // The category is applied before the search, so a search in the inventory finds only products of
  // the chosen category.
  const rows = useMemo(
    () => matchingRows(reportTabRows(report, tab, sellers, category), search),
    [report, tab, sellers, category, search],
  )
  const { visible, bar } = usePaged(rows, pageSize, [search, category])
  // Both have to be told: the bar pages by the new size, and the parent keeps it. In the markup
  // this handler comes after the spread of bar, so it replaces the bar's own.
  const resize = (size: number) => {
    bar.onPageSize(size)
    onPageSize(size)
  }
  const note = cutNote(report, tab)
  return (
    <>
      {note && <Notice type="warning" message={t(note)} />}
      {tab === 'receivables' && report.customerAccounts && <CustomerExposure accounts={report.customerAccounts} />}
      {tab === 'payables' && <FxSettlements rows={report.supplierFxSettlements} />}
      <Panel flush>
        <TableToolbar search={search} onSearch={setSearch} placeholder={t(searchHints[tab] ?? 'searchTable')}>
          {tab === 'inventory' && (
            <CategorySelect inventory={report.inventory} value={category} onChange={setCategory} />
          )}
        </TableToolbar>
        {rows.length === 0 ? (
          <EmptyState icon="reports" title={t('noMatchingRows')} />
        ) : tab === 'pnl' ? (
          <div className="report-statement">
            <ProfitLines revenueLabel={t('revenue')} figures={{ ...report.summary, revenue: report.summary.sales }} />
          </div>
        ) : (
          <>
            <ReportTable
              label={t(reportTitleKey(tab))}
              columns={listColumns(session, report)[tab] as Column<object>[]}
              rows={visible}
            />
            <PaginationBar {...bar} onPageSize={resize} />
          </>
        )}
      </Panel>
    </>
  )
}

/**
 * Rows are typed as plain objects because each tab has its own kind. The cast on the columns hides
 * a mismatch from the compiler, so this function and listColumns must agree on every tab.
 */
function reportTabRows(
  report: PeriodReport,
  tab: ListTab,
  sellers: readonly object[],
  category: string,
): readonly object[] {
  switch (tab) {
    case 'employees':
      return sellers
    case 'inventory':
      return category ? report.inventory.filter((row) => row.category === category) : report.inventory
    case 'losses':
      return report.adjustments
    case 'pnl':
      // The summary is wrapped as a single row so that the search works on it: no match gives the
      // empty state. The statement itself is drawn from report.summary, not from this row.
      return [report.summary]
    case 'priceVariance':
      return report.priceVariances
    // The remaining tabs are named like the report's own fields. A new tab with another name needs
    // its own case.
    default:
      return report[tab]
  }
}

interface CategorySelectProps extends Pick<PeriodReport, 'inventory'> {
  readonly value: string
  readonly onChange: (category: string) => void
}

function CategorySelect({ inventory, ...select }: CategorySelectProps) {
  const { t } = useSession()
  // Taken from the whole inventory, not the filtered rows, so the other choices remain after one
  // is picked. Empty categories are dropped because the empty value stands for all: Tea, empty,
  // Bread, Tea becomes Bread, Tea.
  const categories = useMemo(
    () => [...new Set(inventory.map(({ category }) => category))].filter(Boolean).sort(),
    [inventory],
  )
  return (
    <Select
      {...select}
      aria-label={t('category')}
      options={[['', t('allCategories')], ...categories.map((category) => [category, category] as const)]}
    />
  )
}
