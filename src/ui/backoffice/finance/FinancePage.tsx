/*
 * Puts together the finance page: the period and its figures, customer accounts, the expense form
 * with its categories, advances, staff expenses and the expense history. It owns what the panels
 * share, namely the dates, the category and method choices, the entries of the expense form and a
 * counter of changes. A panel that changes expenses calls `changed`; the higher counter then goes
 * down to the others and into the loads here, so they fetch again without knowing each other.
 */
import { useState } from 'react'
import { monthToDate, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Button,
  OtherDays,
  Page,
  PageErrorProvider,
  PeriodFilter,
  type TabRequest,
  useApi,
  useEntries,
  useLoad,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { TenderPaymentsPanel } from '../../trading/tenders/dashboard/TenderPaymentsPanel.tsx'
import { PurchasingAdvancesPanel } from './advances/PurchasingAdvancesPanel.tsx'
import { CategoriesPanel } from './CategoriesPanel.tsx'
import { CustomerAccountsFigures } from './CustomerAccountsFigures.tsx'
import { ExpenseHistory } from './ExpenseHistory.tsx'
import { emptyExpenseForm } from './forms.ts'
import { ProfitAndLoss } from './ProfitAndLoss.tsx'
import { RecordExpensePanel } from './RecordExpensePanel.tsx'
import { StaffExpensesPanel } from './staff/StaffExpensesPanel.tsx'
import './finance.css'

/** The owner's page for the money that doesn't come through the till, and for what is left after it. */
export function FinancePage({ request }: { readonly request: TabRequest | undefined }) {
  const api = useApi()
  const { t } = useSession()
  const { clearError } = usePageError()
  // The list follows the dates as they are typed; the figures, which take longer, wait for "Apply".
  const [period, setPeriod] = useState(monthToDate)
  // Starts as the same month to date, so the figures load at once without a press on "Apply".
  const [applied, setApplied] = useState(period)
  // Counts the changes of the ledger: all that is made of expenses loads anew after each.
  const [changes, setChanges] = useState(0)
  // Counts up from the latest value, not the one of this render, so two changes close together
  // aren't taken for one.
  const changed = () => setChanges((count) => count + 1)
  const form = useEntries(emptyExpenseForm)

  // Follows `applied`, not `period`: typing a date loads no figures.
  const { data: summary, loading } = useLoad(() => api.finance.summary(applied), [applied, changes])
  const { data: methods = [] } = useLoad(() => api.payments.list(false), [], { silent: true })
  // Both lists come in one answer, so they belong to the same moment, and if one call fails
  // neither arrives. `categories` is left undefined until then, as the panel expects. Because
  // `changes` is a dependency, a renamed category needs no separate reload: `onRenamed` is just
  // `changed`.
  const { data: [activeCategories = [], categories] = [], reload: reloadCategories } = useLoad(
    () => Promise.all([api.finance.categories(), api.finance.allCategories()]),
    [changes],
    { silent: true },
  )
  // The selects and filters need a list from the start, so here a missing one becomes empty.
  const choices = { categories: categories ?? [], activeCategories, methods }

  // Sets both periods, so "Today" and "This month" also change the typed dates. The copy matters
  // when "Apply" is pressed with the same dates: React ignores a state set to the object it
  // already holds, so without a new one the figures wouldn't load again.
  const apply = (next: typeof period) => {
    clearError()
    setPeriod(next)
    setApplied({ ...next })
  }
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('finance')}
      subtitle={t('financeSubtitle')}
      actions={
        <>
          <Button onClick={() => apply({ from: todayIsoDate(), to: todayIsoDate() })}>{t('today')}</Button>
          <Button onClick={() => apply(monthToDate())}>{t('thisMonth')}</Button>
        </>
      }
    >
      <div className="long-page finance">
        <div className="period">
          <PeriodFilter period={period} onChange={setPeriod} onApply={() => apply(period)} />
          <OtherDays shown={loading ? undefined : summary} typed={period} />
        </div>
        <ProfitAndLoss summary={summary} />
        <TenderPaymentsPanel summary={summary?.tenderPayments} />
        <CustomerAccountsFigures changes={changes} />
        <div className="finance-pair">
          <RecordExpensePanel form={form} {...choices} comesFirst={request?.tab === 'expense'} onRecorded={changed} />
          <PageErrorProvider>
            <CategoriesPanel
              categories={categories}
              reload={reloadCategories}
              onAdded={(id) => form.set({ categoryId: String(id) })}
              onRenamed={changed}
            />
          </PageErrorProvider>
        </div>
        <PurchasingAdvancesPanel changes={changes} />
        <StaffExpensesPanel underFinance changes={changes} />
        {/* The page's error line would scroll the search out of sight. */}
        <PageErrorProvider toasted>
          <ExpenseHistory period={period} {...choices} changes={changes} onChanged={changed} />
        </PageErrorProvider>
      </div>
    </Page>
  )
}
