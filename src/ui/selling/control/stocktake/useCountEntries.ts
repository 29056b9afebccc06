import { useReducer, useRef, useState } from 'react'
import type { StockCountLine } from '../../../../stock/countViews.ts'
import { messageOf, useApi, usePageError, useText } from '../../../kit/index.ts'

/** What has happened to a line since the count was read. */
interface Entry {
  /** With the figures that are stored. */
  line: StockCountLine
  /** Not stored yet. */
  typed?: string | undefined
  refusal?: { readonly message: string; readonly onPage: Error } | undefined
}

export type CountEntries = ReturnType<typeof useCountEntries>

/**
 * The figures that people type into a count. They are kept by line, so that paging and searching lose none, and saved
 * one after the other: the lock of an action would drop a figure that is typed while the last one is on its way.
 */
export function useCountEntries() {
  const api = useApi()
  const { l } = useText()
  const { setError, forgetError } = usePageError()
  const [entries] = useState(() => new Map<number, Entry>())
  const queue = useRef<Promise<unknown>>(Promise.resolve())
  const [, redraw] = useReducer((turn: number) => turn + 1, 0)

  async function store(entry: Entry): Promise<void> {
    const { line, typed, refusal } = entry
    if (typed === undefined) return
    try {
      if (Number.isNaN(Number(typed))) throw new Error(l('Correct this count first.', 'Banza ukosore iyi mibare.'))
      // An emptied field changes nothing: it shows the stored figure again.
      if (typed !== '') {
        const change = { itemId: line.id, countedQty: typed, reason: line.reason ?? '' }
        const { countedQty, varianceQty } = await api.control.updateStockCountItem(change)
        entry.line = { ...line, countedQty, varianceQty }
      }
      if (entry.typed === typed) entry.typed = undefined
      entry.refusal = undefined
      forgetError(refusal?.onPage)
    } catch (error) {
      // The line may be out of sight by now, so the page's message names it.
      const message = messageOf(error)
      entry.refusal = { message, onPage: new Error(`${line.productName}: ${message}`) }
      throw entry.refusal.onPage
    } finally {
      redraw()
    }
  }

  return {
    of: (line: StockCountLine): Readonly<Entry> => entries.get(line.id) ?? { line },
    type(line: StockCountLine, typed: string): void {
      const entry = entries.get(line.id) ?? { line }
      entries.set(line.id, Object.assign(entry, { typed }))
      redraw()
    },
    save({ id }: StockCountLine): void {
      const entry = entries.get(id)
      if (entry) queue.current = queue.current.then(() => store(entry)).catch(setError)
    },
    /** Answers once the saves that are on their way have ended, well or not. */
    saving: () => queue.current,
    hasRefused: () => [...entries.values()].some(({ refusal }) => refusal !== undefined),
    /** Answers once all that was typed is stored; fails while a field holds a figure that is refused. */
    async allStored(): Promise<void> {
      await queue.current
      for (const entry of entries.values()) await store(entry)
    },
  }
}
