import { useState } from 'react'
import type { DebtListInput, DebtListScope } from '../../../sales/credit/payments.ts'
import type { Page } from '../../../shared/paging.ts'
import { useList, useListView, useSession } from '../../kit/index.ts'

/** A list of debts with its scope, ready for the scope's buttons. */
export function useDebtList<Row>(ask: (input: DebtListInput) => Promise<Page<Row>>) {
  const { t } = useSession()
  const [scope, setScope] = useState<DebtListScope>('outstanding')
  const list = useList(useListView({ scope }), ask)
  return { ...list, scope: { label: t('status'), value: scope, onChange: setScope } }
}
