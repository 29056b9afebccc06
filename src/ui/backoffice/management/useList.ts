import { useState } from 'react'
import type { Page } from '../../../shared/paging.ts'
import { useDebounced, useLoad, usePages } from '../../kit/index.ts'

export type ListView = ReturnType<typeof useListView>

/** What the owner looks for, and on which page. The page keeps it while another tab is shown. */
export function useListView(filter?: string) {
  const [typed, setTyped] = useState('')
  const search = useDebounced(typed)
  const { page, pageSize, bar } = usePages(25, [search, filter])
  return { toolbar: { search: typed, onSearch: setTyped }, asked: { search, page, pageSize }, filter, bar }
}

/** The rows of a view. A load that fails leaves them as they were; only `refresh`, after a change, tells of it. */
export function useList<Row>({ asked, filter, bar: barOf }: ListView, request: () => Promise<Page<Row>>) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the request changes with what is asked
  const { data, loading, show } = useLoad(request, [...Object.values(asked), filter], { silent: true })
  const bar = barOf(data?.total ?? 0)
  return { rows: data?.rows ?? (loading ? undefined : []), bar, refresh: async () => show(await request()) }
}
