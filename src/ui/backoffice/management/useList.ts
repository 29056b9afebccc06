import { useState } from 'react'
import type { Page } from '../../../shared/paging.ts'
import { useLoad, usePages } from '../../kit/index.ts'

export type ListView = ReturnType<typeof useListView>

/** What the owner looks for, and on which page. The page keeps it while another tab is shown. */
export function useListView(filter?: string) {
  const [search, setSearch] = useState('')
  const { page, pageSize, bar } = usePages(25, [search, filter])
  return { toolbar: { search, onSearch: setSearch }, asked: { search, page, pageSize }, filter, bar }
}

/** The rows of a view. A load that fails leaves them as they were, and nothing can be pressed there. */
export function useList<Row>({ asked, filter, bar: barOf }: ListView, request: () => Promise<Page<Row>>) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the request changes with what is asked
  const { data, current, reload } = useLoad(request, [...Object.values(asked), filter], { typed: asked.search })
  return { rows: data?.rows, outdated: !current, bar: barOf(data?.total ?? 0), reload }
}
