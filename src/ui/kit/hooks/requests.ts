import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react'
import { newRequestId } from '../requestId.ts'
import { usePageError } from './pageError.tsx'

interface Loaded<Data> {
  /** The last answer; a later failure keeps it. */
  readonly data: Data | undefined
  /** Whether `data` answers the present question, and not the one from before a dependency changed. */
  readonly current: boolean
  readonly loading: boolean
  readonly reload: () => Promise<void>
  /** Takes what a command answered, in the place of any answer that is still on its way. */
  readonly show: (data: Data) => void
  /** Puts what a command changed into the answer, and into one that is on its way: that may have been read before. */
  readonly amend: (change: (data: Data) => Data) => void
}

/**
 * Asks when the screen opens and whenever a dependency changes. Only the latest answer counts, and none after the
 * screen has gone. A failure shows on the page's error line, unless it is to stay silent.
 */
export function useLoad<Data>(
  request: () => Promise<Data>,
  dependencies: DependencyList,
  options?: { silent?: boolean },
): Loaded<Data> {
  const { setLoadError } = usePageError()
  const [answer, setAnswer] = useState<{ readonly data: Data; readonly question: DependencyList }>()
  const [loading, setLoading] = useState(true)
  const newest = useRef(0)
  const asked = useRef({ request, question: dependencies })
  asked.current = { request, question: dependencies }
  const changes = useRef<((data: Data) => Data)[]>([])
  const silent = options?.silent === true

  const reload = useCallback(async () => {
    newest.current += 1
    const turn = newest.current
    changes.current = []
    setLoading(true)
    const { request, question } = asked.current
    try {
      const data = await request()
      if (turn === newest.current)
        setAnswer({ data: changes.current.reduce<Data>((changed, change) => change(changed), data), question })
    } catch (error) {
      if (turn === newest.current && !silent) setLoadError(error)
    } finally {
      if (turn === newest.current) setLoading(false)
    }
  }, [setLoadError, silent])

  useEffect(() => {
    reload()
    return () => {
      newest.current += 1
    }
  }, [reload, ...dependencies])

  const show = useCallback((data: Data) => {
    newest.current += 1
    setAnswer({ data, question: asked.current.question })
    setLoading(false)
  }, [])
  const amend = useCallback((change: (data: Data) => Data) => {
    changes.current.push(change)
    setAnswer((old) => old && { ...old, data: change(old.data) })
  }, [])

  const current = answer?.question.every((value, index) => Object.is(value, dependencies[index])) ?? false
  return { data: answer?.data, current, loading, reload, show, amend }
}

/**
 * Runs one thing that the user asked for: `run(async () => { … })`. Locked from the first press on; a failure shows on
 * the page's error line and what comes after it in the work, such as closing the form, is not done. Answers whether it
 * succeeded.
 */
export function useAction(): readonly [run: (work: () => Promise<unknown>) => Promise<boolean>, busy: boolean] {
  const { setError, clearError } = usePageError()
  const [busy, setBusy] = useState(false)
  const locked = useRef(false)
  const run = useCallback(
    async (work: () => Promise<unknown>) => {
      if (locked.current) return false
      locked.current = true
      setBusy(true)
      clearError()
      try {
        await work()
        return true
      } catch (error) {
        setError(error)
        return false
      } finally {
        locked.current = false
        setBusy(false)
      }
    },
    [setError, clearError],
  )
  return [run, busy]
}

/**
 * The name of a command that moves money or stock. It changes with every change of the fields and stays after a
 * failure, so that a second press repeats the same command. Call `renew` after a success.
 */
export function useRequestId(fields: unknown): { readonly id: string; readonly renew: () => void } {
  const key = JSON.stringify(fields)
  const [current, setCurrent] = useState(() => ({ key, id: newRequestId() }))
  let id = current.id
  if (current.key !== key) {
    id = newRequestId()
    setCurrent({ key, id })
  }
  const renew = useCallback(() => setCurrent((old) => ({ ...old, id: newRequestId() })), [])
  return { id, renew }
}
