import { useState } from 'react'
import type { DebtListInput, DebtListScope } from '../../../sales/credit/payments.ts'
import type { Page } from '../../../shared/paging.ts'
import { useLoad, usePages, useSession } from '../../kit/index.ts'

/** A list of debts with its search, scope and pages, ready for the toolbar, the scope's buttons and the bar. */
export function useDebtList<Row>(ask: (input: DebtListInput) => Promise<Page<Row>>) {
  const { t, token } = useSession()
  const [scope, setScope] = useState<DebtListScope>('outstanding')
  const [search, setSearch] = useState('')
  const { page, pageSize, bar } = usePages(25, [scope, search])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is asked for is the same at every drawing
  const { data, current, reload } = useLoad(
    () => ask({ scope, search, page, pageSize }),
    [token, scope, search, page, pageSize],
    { typed: search },
  )
  return {
    rows: data?.rows,
    outdated: !current,
    reload,
    pages: bar(data?.total ?? 0),
    search: { search, onSearch: setSearch },
    scope: { label: t('status'), value: scope, onChange: setScope },
  }
}
