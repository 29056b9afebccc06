/*
 * Shows the expenses of a period in a table with search, a category filter and pages, and opens
 * the dialogs that correct or void one. The period comes from the page; the search and the
 * category are kept here, and together they make the query. After a dialog has changed something,
 * `onChanged` lets the page raise `changes`, which comes back as a prop and makes the list load
 * again.
 */
import { useState } from 'react'
import { formatDateTime, formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  PageErrorProvider,
  PaginationBar,
  Panel,
  Select,
  TableToolbar,
  TwoLines,
  useApi,
  useList,
  useListView,
  useSession,
} from '../../kit/index.ts'
import { CorrectExpenseDialog } from './CorrectExpenseDialog.tsx'
import type { ExpenseChoices } from './ExpenseFields.tsx'
import { byName, type Expense } from './records.ts'
import { VoidExpenseDialog } from './VoidExpenseDialog.tsx'

interface Props extends ExpenseChoices {
  /**
   * As typed on the page, so either day may be empty or the two may be reversed; both are put
   * right below.
   */
  readonly period: { readonly from: string; readonly to: string }
  readonly changes: number
  readonly onChanged: () => void
}

/** Every expense of the period, the voided ones too. */
export function ExpenseHistory({ period, changes, onChanged, ...choices }: Props) {
  const api = useApi()
  const { t, lang, money } = useSession()
  // Holds the id as text, since the options of a select are text; an empty string means all
  // categories.
  const [category, setCategory] = useState('')
  // A category that was deleted meanwhile would empty the list under "All categories".
  const categoryId = choices.categories.some(({ id }) => String(id) === category) ? category : ''
  // Between two typed dates the period is often the wrong way round. An empty one stands for today.
  const [from, to] = [period.from, period.to].map((day) => day || todayIsoDate()).sort()
  // The days are ISO text, so sorting them as text sorts them by date: from 2024-03-31 to
  // 2024-03-01 becomes 1 to 31 March. The view gets the checked `categoryId`, not the raw choice,
  // so that the query agrees with what the select shows.
  const view = useListView({ from, to, categoryId })
  const { rows, outdated, bar } = useList(view, api.finance.listExpenses, changes)
  // One state for both dialogs, so at most one is open. It keeps the row that was clicked, and the
  // dialog goes on with that one even if the list loads anew underneath.
  const [task, setTask] = useState<{ readonly open: 'correct' | 'void'; readonly expense: Expense }>()
  const dialog = { onClose: () => setTask(undefined), onChanged }

  const columns: Column<Expense>[] = [
    { title: t('date'), cell: ({ expenseDate }) => formatDay(expenseDate) },
    { title: t('expenseCategory'), cell: (row) => <TwoLines title={row.category} detail={row.description} /> },
    {
      title: t('amount'),
      number: true,
      // A voided expense keeps its amount, struck through, so the row still tells what was
      // recorded.
      cell: ({ status, amount }) => (status === 'voided' ? <s>{money(amount)}</s> : money(amount)),
    },
    {
      // In one column: side by side they would push the state out of a small window.
      title: `${t('paymentMethod')} / ${t('reference')}`,
      // `fromTill` is compared with 1 because it is a number: a bare `0 &&` would make React print
      // the 0. The method's code stands in where there is no label.
      cell: (row) => (
        <>
          {row.paymentMethodLabel || row.paymentMethod}
          {row.fromTill === 1 && <small className="beneath">{t('paidFromTill')}</small>}
          {row.reference && <small className="beneath reference">{row.reference}</small>}
        </>
      ),
    },
    {
      title: t('status'),
      // The status itself is the key of its text, so a new status needs a text of the same name.
      cell: ({ status, voidReason }) => (
        <>
          <Badge tone={status === 'posted' ? 'good' : undefined}>{t(status)}</Badge>
          {voidReason && <small className="beneath">{voidReason}</small>}
        </>
      ),
    },
    {
      title: t('performedBy'),
      cell: ({ recordedBy, createdAt }) => (
        <>
          {recordedBy}
          <time className="beneath">{formatDateTime(createdAt, lang)}</time>
        </>
      ),
    },
    {
      actions: true,
      // Only a posted expense can be corrected or voided; for any other the cell is `false`, which
      // React draws as nothing.
      cell: (expense) =>
        expense.status === 'posted' && (
          <>
            <Button look="text" onClick={() => setTask({ open: 'correct', expense })}>
              {t('correct')}
            </Button>
            <Button look="text danger" onClick={() => setTask({ open: 'void', expense })}>
              {t('void')}
            </Button>
          </>
        ),
    },
  ]

  // The count waits for the rows, so no total is shown before the first answer.
  return (
    <Panel title={t('expenseHistory')} actions={rows && <Badge>{bar.total}</Badge>} flush>
      <TableToolbar placeholder={t('searchExpenses')} {...view.toolbar}>
        <Select
          aria-label={t('allCategories')}
          options={[['', t('allCategories')], ...byName(choices.categories)]}
          value={categoryId}
          onChange={setCategory}
        />
      </TableToolbar>
      <DataTable
        label={t('expenseHistory')}
        columns={columns}
        rows={rows}
        outdated={outdated}
        rowKey={(expense) => expense.id}
        empty={<EmptyState icon="reports" title={t('noExpenses')} />}
      />
      {bar.total > 0 && <PaginationBar {...bar} />}
      {/* On the page's error line a dialog's failure would scroll the page away from the row. */}
      <PageErrorProvider>
        {task?.open === 'correct' && <CorrectExpenseDialog expense={task.expense} {...choices} {...dialog} />}
        {task?.open === 'void' && <VoidExpenseDialog expense={task.expense} {...dialog} />}
      </PageErrorProvider>
    </Panel>
  )
}
