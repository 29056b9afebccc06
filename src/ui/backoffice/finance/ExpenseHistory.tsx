import { useState } from 'react'
import { formatDateTime, formatDay } from '../../kit/format/dates.ts'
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
  useFields,
  useLoad,
  usePages,
  useSession,
} from '../../kit/index.ts'
import { CorrectExpenseDialog } from './CorrectExpenseDialog.tsx'
import type { ExpenseChoices } from './ExpenseFields.tsx'
import { byName, type Expense } from './records.ts'
import { VoidExpenseDialog } from './VoidExpenseDialog.tsx'

interface Props extends ExpenseChoices {
  readonly period: { readonly from: string; readonly to: string }
  readonly changes: number
  readonly onChanged: () => void
}

/** Every expense of the period, the voided ones too. */
export function ExpenseHistory({ period, changes, onChanged, ...choices }: Props) {
  const api = useApi()
  const { t, lang, money } = useSession()
  const { values, field } = useFields({ search: '', categoryId: '' })
  const { search } = values
  // A category that was deleted meanwhile would empty the list under "All categories".
  const categoryId = choices.categories.some(({ id }) => String(id) === values.categoryId) ? values.categoryId : ''
  const { page, pageSize, bar } = usePages(25, [period, search, categoryId])
  const { data, current } = useLoad(
    () => api.finance.listExpenses({ ...period, search, categoryId, page, pageSize }),
    [period, search, categoryId, page, pageSize],
    // Between two typed dates the period is often the wrong way round.
    { silent: period.from > period.to, typed: search, again: changes },
  )
  const [task, setTask] = useState<{ readonly open: 'correct' | 'void'; readonly expense: Expense }>()
  const dialog = { onClose: () => setTask(undefined), onChanged }

  const columns: Column<Expense>[] = [
    { title: t('date'), cell: ({ expenseDate }) => formatDay(expenseDate) },
    { title: t('expenseCategory'), cell: (row) => <TwoLines title={row.category} detail={row.description} /> },
    {
      title: t('amount'),
      number: true,
      cell: ({ status, amount }) => (status === 'voided' ? <s>{money(amount)}</s> : money(amount)),
    },
    {
      // In one column: side by side they would push the state out of a small window.
      title: `${t('paymentMethod')} / ${t('reference')}`,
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

  return (
    <Panel title={t('expenseHistory')} actions={data && <Badge>{data.total}</Badge>} flush>
      <TableToolbar placeholder={t('searchExpenses')} search={search} onSearch={field('search').onChange}>
        <Select
          aria-label={t('allCategories')}
          options={[['', t('allCategories')], ...byName(choices.categories)]}
          {...field('categoryId')}
        />
      </TableToolbar>
      <DataTable
        label={t('expenseHistory')}
        columns={columns}
        rows={data?.rows}
        outdated={!current}
        rowKey={(expense) => expense.id}
        empty={<EmptyState icon="reports" title={t('noExpenses')} />}
      />
      {data && data.total > 0 && <PaginationBar {...bar(data.total)} />}
      {/* On the page's error line a dialog's failure would scroll the page away from the row. */}
      <PageErrorProvider>
        {task?.open === 'correct' && <CorrectExpenseDialog expense={task.expense} {...choices} {...dialog} />}
        {task?.open === 'void' && <VoidExpenseDialog expense={task.expense} {...dialog} />}
      </PageErrorProvider>
    </Panel>
  )
}
