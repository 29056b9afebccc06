import { useState } from 'react'
import type { PaymentMethodCode } from '../../../../business/paymentMethods.ts'
import type { SaleReturnCondition } from '../../../../sales/returns/read.ts'
import type { Answer } from '../../../bridge.ts'
import { toast, useAction, useApi, useFields, useLoad, useOpening, useSession } from '../../../kit/index.ts'
import { noApproval } from '../../checkout/form.ts'

export type FoundSale = Answer<'control', 'saleLookup'>
export type SoldLine = FoundSale['items'][number]
export type ReturnDesk = ReturnType<typeof useReturnDesk>

/** What comes back of one line, as it is typed. */
interface Entry {
  readonly quantity: string
  readonly conditionType: SaleReturnCondition
}

export const refundMethods: readonly PaymentMethodCode[] = ['cash', 'momo', 'card', 'other']

/** The sale that was found, the return that is being put together for it, and what that would pay back. */
export function useReturnDesk() {
  const api = useApi()
  const { t, money } = useSession()
  const [run, busy] = useAction()
  const found = useOpening((saleNumber: string) => api.control.saleLookup({ saleNumber }))
  const { opened: sale, reload } = found
  const [entries, setEntries] = useState<Readonly<Record<number, Entry>>>({})
  const { values, field, set, refill } = useFields({
    reason: '',
    ...noApproval,
    refundMethod: 'cash' as PaymentMethodCode,
  })

  const entryOf = ({ saleItemId, itemType }: SoldLine): Entry =>
    entries[saleItemId] ?? { quantity: '', conditionType: itemType === 'menu' ? 'no_restock' : 'restock' }
  /** The owner has approved what was in sight: anything else that is to come back needs her again. */
  const replaceEntries = (next: typeof entries) => {
    setEntries(next)
    set(noApproval)
  }
  const enter = (line: SoldLine, change: Partial<Entry>) =>
    replaceEntries({ ...entries, [line.saleItemId]: { ...entryOf(line), ...change } })
  const items = (sale?.items ?? [])
    .map((line) => ({ ...entryOf(line), saleItemId: line.saleItemId, quantity: Number(entryOf(line).quantity) }))
    .filter(({ quantity }) => quantity !== 0)
  const preview = useRefundPreview(sale, items)

  const lookUp = (saleNumber: string) => {
    replaceEntries({})
    // The last customer's way would leave the cash that this one gets in the books.
    set({ refundMethod: 'cash' })
    found.open(saleNumber)
  }
  const { reason, refundMethod, username, password } = values
  const ready = sale?.status === 'completed' && preview?.refund !== undefined && reason.trim() !== ''
  const submit = () =>
    ready &&
    run(async () => {
      const ownerApproval = { username, password }
      const made = await api.control.returnSale({ saleId: sale.id, items, refundMethod, reason, ownerApproval })
      const paid = money(made.cashRefundAmount)
      const outcome = made.creditAdjustment > 0 ? `${t('paidBack')}: ${paid}` : paid
      toast.success(`${t('returnRecorded')} · ${made.returnNumber} · ${outcome}`)
      // The next receipt may have been asked for meanwhile.
      setEntries((now) => (now === entries ? {} : now))
      refill({ reason: '', ...noApproval })
      await reload()
    })
  return { sale, entryOf, enter, field, preview, ready, submit, lookUp, reload, run, busy }
}

interface Preview {
  readonly refund?: Answer<'control', 'previewReturn'>
  readonly refusal?: unknown
}

/** None without a quantity; one with neither refund nor refusal while the answer to the last change is awaited. */
function useRefundPreview(
  sale: FoundSale | undefined,
  lines: readonly { readonly saleItemId: number; readonly quantity: number }[],
): Preview | undefined {
  const api = useApi()
  // What can't be read has its reason beside it, and there is nothing to ask for yet.
  const isReadable = lines.every(({ quantity }) => Number.isFinite(quantity))
  const items = isReadable ? lines.map(({ saleItemId, quantity }) => ({ saleItemId, quantity })) : []
  // biome-ignore lint/correctness/useExhaustiveDependencies: the items are new at every drawing, their text is not
  const { data, current } = useLoad(async (): Promise<Preview | undefined> => {
    if (!sale || items.length === 0) return undefined
    return api.control.previewReturn({ saleId: sale.id, items }).then(
      (refund) => ({ refund }),
      (refusal) => ({ refusal }),
    )
  }, [sale, JSON.stringify(items)])
  if (items.length === 0) return undefined
  return current ? data : {}
}
