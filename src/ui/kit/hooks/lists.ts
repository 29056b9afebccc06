import { useState } from 'react'
import type { Page } from '../../../shared/paging.ts'
import { useLoad } from './requests.ts'
import { useText } from './text.tsx'

/**
 * Paging of a list that the back end cuts, but doesn't search: ask for `page` and `pageSize`, then
 * `<PaginationBar {...bar(total)} />`. A change of the filters goes back to the first page.
 */
export function usePages(size = 25, filters?: unknown) {
  const { t } = useText()
  const key = JSON.stringify(filters)
  const [state, setState] = useState({ page: 1, key })
  const [pageSize, setPageSize] = useState(size)
  // Forgotten, not just passed over: else the old page would come back with the old filters.
  if (state.key !== key) setState({ page: 1, key })
  const page = state.key === key ? state.page : 1
  const setPage = (next: number) => setState({ page: next, key })
  const bar = (total: number) => ({
    page,
    total,
    pageSize,
    onPage: setPage,
    onPageSize: (rows: number) => {
      setPageSize(rows)
      setPage(1)
    },
    showingLabel: t('showing'),
    ofLabel: t('of'),
    previousLabel: t('previous'),
    nextLabel: t('next'),
    rowsLabel: t('rowsPerPage'),
  })
  return { page, pageSize, bar }
}

/** Paging of a list that the page holds whole: `visible` rows and the `bar` under them. */
export function usePaged<Row>(rows: readonly Row[], size = 25, filters?: unknown) {
  const { page, pageSize, bar } = usePages(size, filters)
  const last = Math.max(1, Math.ceil(rows.length / pageSize))
  const start = (Math.min(page, last) - 1) * pageSize
  return { visible: rows.slice(start, start + pageSize), bar: bar(rows.length) }
}

export type ListView<Filter extends object = object> = ReturnType<typeof useListView<Filter>>

/**
 * What is looked for in a list that the back end searches, and on which page: `<TableToolbar {...view.toolbar} />` types
 * the search. Where a tab shows the list, its page calls this, so that a look at another tab doesn't lose the search.
 */
export function useListView<Filter extends object>(filter?: Filter, size?: number) {
  const [search, setSearch] = useState('')
  const { page, pageSize, bar } = usePages(size, [search, filter])
  return { toolbar: { search, onSearch: setSearch }, asked: { ...(filter as Filter), search, page, pageSize }, bar }
}

/**
 * The rows of a view, as in `useList(view, api.suppliers.list)`. They stay in sight until the next answer, `outdated`, and
 * come back by themselves after a failure. Another value of `again` asks the same question again.
 */
export function useList<Filter extends object, Answer extends Page<unknown>>(
  { toolbar, asked, bar }: ListView<Filter>,
  request: (asked: ListView<Filter>['asked']) => Promise<Answer>,
  again?: unknown,
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: told by its text, a filter may be made anew at each drawing
  const { data, current, loading, reload } = useLoad(() => request(asked), [JSON.stringify(asked)], {
    retries: true,
    typed: asked.search,
    again,
  })
  const rows: Answer['rows'] | undefined = data?.rows
  return { data, rows, outdated: !current, loading, reload, toolbar, bar: bar(data?.total ?? 0) }
}
