import { useState } from 'react'
import { useApi, useLoad, useUnsaved } from '../../../kit/index.ts'
import { type GoodsLine, withoutSent } from '../goodsLines.ts'

export interface NewTransferLine extends GoodsLine {
  readonly quantity: string
}

export const newLine = (): NewTransferLine => ({ key: crypto.randomUUID(), productId: '', sought: '', quantity: '1' })

interface TransferDraft {
  readonly destination: string
  readonly lines: readonly NewTransferLine[]
}

const emptyDraft: TransferDraft = { destination: '', lines: [newLine()] }

/** What was entered for the next one since a transfer with these lines was sent. */
export function draftAfter(sent: readonly NewTransferLine[], draft: TransferDraft): TransferDraft {
  const lines = withoutSent(draft.lines, sent)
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
