/*
 * Builds the start page from one load, which fetches the day's snapshot and the pulse together,
 * and from a separate load of the expense figures. Without a snapshot the page shows a placeholder
 * while loading, or a retry button once loading has ended. With one, the snapshot goes down to the
 * panels as props, and the panels lead onward through navigate. A pulse of null leaves out its own
 * panel and nothing else.
 */
import './dashboard.css'
import { formatDay, formatDayHeading } from '../../kit/format/dates.ts'
import { Badge, Button, FiguresPlaceholder, Page, useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import { TenderDashboardCard } from '../../trading/tenders/dashboard/TenderDashboardCard.tsx'
import { TenderPaymentsPanel } from '../../trading/tenders/dashboard/TenderPaymentsPanel.tsx'
import { PulsePanel } from './PulsePanel.tsx'
import { BusinessHealth, InventoryHealth, RecentActivity, SalesPerformance, SalesTrend } from './panels.tsx'
import { QuickActions } from './QuickActions.tsx'
import type { DashboardSnapshot, Navigate } from './records.ts'
import { TodayTiles } from './TodayTiles.tsx'
import { CreditWatch, ExpenseWatch, useExpenseWatch } from './watches.tsx'

/** Where the owner starts: today's figures, what wants attention, and the ways into the business. */
export function DashboardPage({ navigate }: { readonly navigate: Navigate }) {
  const api = useApi()
  const { t, l, lang } = useSession()
  const { clearError } = usePageError()
  // The second handler runs when either call fails. It asks for the snapshot again because
  // Promise.all hands over nothing of what did succeed. If the snapshot was what failed, this is
  // its second try, and a failure of that one is what reaches useLoad.
  const { data, loading, reload, show } = useLoad(async () => {
    clearError()
    // Together, so that no panel jumps. A pulse that fails must not take the day's figures with it.
    return Promise.all([api.dashboard.get(), api.online.pulse()]).then(
      ([today, pulse]) => ({ today, pulse }),
      async () => ({ today: await api.dashboard.get(), pulse: null }),
    )
  }, [api, clearError])
  // Apart from the load above, so that slow or failed expense figures hold up nothing else on the
  // page.
  const expenses = useExpenseWatch()
  // Both are undefined until the first load is done, while a pulse that failed is null. The checks
  // below treat the two alike.
  const { today, pulse } = data ?? {}

  // The quick actions show both while loading and with a snapshot, so they stay in place when the
  // figures replace the placeholder. A pulse changed by its panel is shown with the same snapshot,
  // without fetching the day again.
  return (
    <Page
      eyebrow={formatDayHeading(new Date(), lang)}
      title={t('dashboard')}
      subtitle={t('dashboardSubtitle')}
      actions={today && <BackupBadge today={today} />}
    >
      <div className="long-page dashboard">
        {!today && !loading && (
          <div>
            <Button onClick={reload}>{l('Try again', 'Ongera ugerageze')}</Button>
          </div>
        )}
        {(today || loading) && <QuickActions navigate={navigate} />}
        {!today && loading && <FiguresPlaceholder />}
        {today && (
          <>
            <TodayTiles today={today} navigate={navigate} />
            <TenderPaymentsPanel summary={today.tenderPayments} onOpen={() => navigate('tenders')} />
            {pulse && <PulsePanel pulse={pulse} onChange={(pulse) => show({ today, pulse })} navigate={navigate} />}
            <div className="watches">
              {today.customerAccounts && (
                <CreditWatch accounts={today.customerAccounts} onOpen={() => navigate('control', 'credit')} />
              )}
              {expenses && <ExpenseWatch watch={expenses} onOpen={() => navigate('finance')} />}
            </div>
            <TenderDashboardCard onOpen={() => navigate('tenders')} />
            <div className="dashboard-pairs">
              <SalesTrend today={today} />
              <InventoryHealth today={today} onOpen={() => navigate('inventory')} />
              <SalesPerformance today={today} />
              <BusinessHealth today={today} />
            </div>
            <RecentActivity today={today} />
          </>
        )}
      </div>
    </Page>
  )
}

/** Whether a copy outlives the computer. Without any it is no alarm: the owner may copy the data by hand. */
function BackupBadge({ today }: { readonly today: DashboardSnapshot }) {
  const { t, l } = useSession()
  const { isBackupOn, noBackupMailedSince, noVaultBackupSince } = today
  if (!isBackupOn) return <Badge>{l('No backup is switched on', 'Nta backup ifunguye')}</Badge>
  // With both dates set, the mailed backup wins. The wording below tests the same field first, so
  // that the text and the date speak of the same backup.
  const lastDay = noBackupMailedSince ?? noVaultBackupSince
  if (lastDay)
    return (
      <Badge tone="warn" icon="alert">
        {noBackupMailedSince
          ? l('No mailed backup since', 'Nta backup yoherejwe kuri email kuva')
          : l('No Business Continuity backup since', 'Nta backup ya Business Continuity kuva')}{' '}
        {formatDay(lastDay)}
      </Badge>
    )
  // Reached only when a backup is on and neither date is set.
  return (
    <Badge tone="good" icon="check">
      {t('localDatabase')}
    </Badge>
  )
}
