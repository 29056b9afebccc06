import { useState } from 'react'
import { type ProductChoice, useApi, useLoad, useUnsaved } from '../../../kit/index.ts'

export interface NewTransferLine extends ProductChoice {
  readonly key: number
  readonly quantity: string
}

export const newLine = (key: number): NewTransferLine => ({ key, productId: '', sought: '', quantity: '1' })

interface TransferDraft {
  readonly destination: string
  readonly lines: readonly NewTransferLine[]
}

const emptyDraft: TransferDraft = { destination: '', lines: [newLine(0)] }

/** What was entered since a transfer with these lines was sent. */
export function withoutSent(draft: TransferDraft, sent: readonly NewTransferLine[]): TransferDraft {
  const lines = draft.lines.filter((line) => !sent.includes(line))
  return lines.length === 0 ? emptyDraft : { destination: '', lines }
}

/** The lists and what was entered: held by the page, so that a look at another tab doesn't lose them. */
export function useTransfers(shown: boolean) {
  const api = useApi()
  const [draft, setDraft] = useState(emptyDraft)
  useUnsaved(draft !== emptyDraft)
  const list = useLoad(async (): Promise<Awaited<ReturnType<typeof api.transfers.list>> | undefined> => {
    return shown ? await api.transfers.list() : list.data
  }, [shown])
  // The cloud may be slow or away: the transfers are shown without waiting for it.
  const branches = useLoad(async () => {
    const all = list.data && (await api.transfers.branches().catch(() => []))
    return all?.filter(({ current }) => current !== true)
  }, [list.data])
  return { list: list.data, reload: list.reload, otherBranches: branches.data, draft, setDraft }
}

export type Transfers = ReturnType<typeof useTransfers>
