/*
 * Draws one page of debts from a list state that the caller holds. Search, scope, rows and page
 * bar all read from the same `list`, so they stay in step, and the remaining props go on to the
 * table as they came.
 */
import type { ComponentProps } from 'react'
import { DataTable, PaginationBar, Segmented, TableToolbar, useSession } from '../../kit/index.ts'
import type { useDebtList } from './useDebtList.ts'

const scopes = ['outstanding', 'overdue', 'paid', 'all'] as const

/**
 * `rows` is left out because the rows come from `list`; a second source could contradict the total
 * and the pages.
 */
interface DebtTableProps<Row> extends Omit<ComponentProps<typeof DataTable<Row>>, 'rows'> {
  readonly list: ReturnType<typeof useDebtList<Row>>
  readonly searchPlaceholder: string
}

/** Single debts, a customer's or the business's own, under their search and above their pages. */
export function DebtTable<Row>({ list, searchPlaceholder, ...table }: DebtTableProps<Row>) {
  const { t } = useSession()
  return (
    <>
      <TableToolbar {...list.toolbar} placeholder={searchPlaceholder}>
        <Segmented {...list.scope} options={scopes.map((scope) => [scope, t(scope)] as const)} />
        <span className="end muted num">
          {t('total')}: {list.bar.total}
        </span>
      </TableToolbar>
      <DataTable {...table} rows={list.rows} outdated={list.outdated} />
      {list.bar.total > 0 && <PaginationBar {...list.bar} />}
    </>
  )
}
