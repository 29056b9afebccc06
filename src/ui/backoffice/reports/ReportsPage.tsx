/*
 * Shows a period's report: its head figures above a bar of tabs, with the controls that choose the
 * period. The days being edited (`typed`) are kept apart from the days asked for (`applied`), so
 * editing alone requests nothing. The quick ranges and the filter's Apply both go through
 * `choose`, which sets the two and so starts the next request. Tab, seller filter and page size
 * only change how the report already held is shown.
 */
import './reports.css'
import { useState } from 'react'
import { monthToDate } from '../../kit/format/dates.ts'
import {
  FiguresPlaceholder,
  Notice,
  OtherDays,
  Page,
  PageErrorProvider,
  PeriodFilter,
  Segmented,
  Tabs,
  useApi,
  useLoad,
  useNewDay,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { ExportButtons } from './ExportButtons.tsx'
import { OverviewTab } from './OverviewTab.tsx'
import { ReportFigures } from './ReportFigures.tsx'
import { ReportList } from './ReportList.tsx'
import {
  hasSold,
  quickRanges,
  type ReportTab,
  reportTabs,
  reportTitleKey,
  type SellersFilter,
  tabsOf,
} from './report.ts'

type QuickRange = keyof ReturnType<typeof quickRanges>

const quickRangeNames: readonly QuickRange[] = ['today', 'yesterday', 'thisWeek', 'thisMonth']

/** The owner's view of any period. One request brings every tab; searching, paging and exports need no other. */
export function ReportsPage() {
  const api = useApi()
  const { t, settings } = useSession()
  const { clearError } = usePageError()
  // `monthToDate` is handed over uncalled, so React calls it for the initial state only; `applied`
  // then starts as the same period.
  const [typed, setTyped] = useState(monthToDate)
  /** Another one with each press, also for the same days: they are read anew. */
  const [applied, setApplied] = useState(typed)
  const [quick, setQuick] = useState<QuickRange | ''>('thisMonth')
  // The figures stay, as somebody may be reading them, but they are no longer today's.
  useNewDay(() => setQuick(''))
  const { data: report, loading } = useLoad(() => {
    clearError()
    return api.reports.get(applied)
  }, [api, applied, clearError])
  const [exporting, setExporting] = useState(false)
  const [wanted, setWanted] = useState<ReportTab>('overview')
  const [sellersFilter, setSellersFilter] = useState<SellersFilter>('active')
  const [pageSize, setPageSize] = useState(25)

  const tabs = tabsOf(settings.debtsEnabled)
  // When debts are switched off while a debt tab is chosen, that tab leaves the bar and the
  // overview stands in. `wanted` itself is kept, so the chosen tab returns with the setting.
  const tab = tabs.includes(wanted) ? wanted : 'overview'
  const busy = loading || exporting
  const sellers = report?.byEmployee.filter((seller) => sellersFilter === 'all' || hasSold(seller)) ?? []
  const choose = (quick: QuickRange | '') => {
    // An empty choice is the filter's Apply: it takes the typed days and leaves no quick range
    // marked.
    const period = quick ? quickRanges(new Date())[quick] : typed
    setTyped(period)
    // The copy matters when Apply is pressed twice without an edit: `typed` is then the same
    // object, and React skips a state update to an identical value, so nothing would be read
    // again.
    setApplied({ ...period })
    setQuick(quick)
  }
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('reports')}
      subtitle={t(reportTitleKey(tab))}
      actions={
        <PageErrorProvider toasted>
          <ExportButtons report={report} tab={tab} busy={busy} onBusy={setExporting} />
        </PageErrorProvider>
      }
    >
      <div className="long-page reports">
        <div className="report-period">
          <Segmented
            label={t('reportPeriod')}
            options={quickRangeNames.map((name) => [name, t(name)] as const)}
            value={quick}
            onChange={choose}
          />
          <PeriodFilter period={typed} onChange={setTyped} onApply={() => choose('')} busy={busy} />
          <OtherDays shown={loading ? undefined : report} typed={typed} />
        </div>
        {!report && loading && <FiguresPlaceholder />}
        {report && (
          <>
            <ReportFigures summary={report.summary} />
            <Tabs
              label={t('reports')}
              options={tabs.map((tab) => [tab, t(reportTabs[tab][0])] as const)}
              value={tab}
              onChange={setWanted}
            >
              {report.invoicesLeftOut && (tab === 'overview' || tab === 'pnl') && (
                <Notice type="info" message={t('invoicesLeftOut')} />
              )}
              {tab === 'overview' ? (
                <OverviewTab report={report} sellers={sellers} filter={sellersFilter} onFilter={setSellersFilter} />
              ) : (
                <ReportList report={report} tab={tab} sellers={sellers} pageSize={pageSize} onPageSize={setPageSize} />
              )}
            </Tabs>
          </>
        )}
      </div>
    </Page>
  )
}
