import { useState } from 'react'
import type { DebtListInput, DebtListScope } from '../../../sales/credit/payments.ts'
import type { Page } from '../../../shared/paging.ts'
import { useDebounced, useLoad, usePages, useSession } from '../../kit/index.ts'

/** A list of debts with its search, scope and pages, ready for the toolbar, the scope's buttons and the bar. */
export function useDebtList<Row>(ask: (input: DebtListInput) => Promise<Page<Row>>) {
  const { t, token } = useSession()
  const [scope, setScope] = useState<DebtListScope>('outstanding')
  const [typed, setTyped] = useState('')
  const search = useDebounced(typed)
  const { page, pageSize, bar } = usePages(25, [scope, search])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is asked for is the same at every drawing
  const { data, reload } = useLoad(() => ask({ scope, search, page, pageSize }), [token, scope, search, page, pageSize])
  return {
    rows: data?.rows,
    reload,
    pages: bar(data?.total ?? 0),
    search: { search: typed, onSearch: setTyped },
    scope: { label: t('status'), value: scope, onChange: setScope },
  }
}
