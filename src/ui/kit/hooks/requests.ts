import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react'
import { newRequestId } from '../requestId.ts'
import { usePageError } from './pageError.tsx'
import { SEARCH_WAIT } from './values.ts'

/** How long to wait after a failure before asking again. */
const RETRY_WAIT = 3000
/** And when to give up. Each request counts as use: a list that always fails would keep its user signed in overnight. */
const RETRY_TIME = 10 * 60_000

interface Loaded<Data> {
  /** The last answer; a later failure keeps it. */
  readonly data: Data | undefined
  /** Whether `data` answers the present question, and not the one from before a dependency changed. */
  readonly current: boolean
  readonly loading: boolean
  readonly reload: () => Promise<void>
  /** Shows what a command has answered. An answer that is still on its way is older, and is ignored. */
  readonly show: (data: Data) => void
  /** Changes the answer as a command has changed the record, and also one on its way: it may have been read before. */
  readonly amend: (change: (data: Data) => Data) => void
}

interface LoadOptions {
  /** A failure is not told. */
  readonly silent?: boolean
  /**
   * Asks again after a failure, and doesn't tell when that fails too. Not for what a press opens: it would open later, by
   * itself.
   */
  readonly retries?: boolean
  /** The text of a list's search, which is among the dependencies, too. Nothing is asked while somebody types there. */
  readonly typed?: string
  /** Whenever this value changes, the same question is asked again: its answer may have changed. */
  readonly again?: unknown
}

/**
 * Asks when the screen opens and whenever a dependency changes. Only the latest answer counts, and none after the
 * screen has gone. A failure shows on the page's error line until an answer comes.
 */
export function useLoad<Data>(
  request: () => Promise<Data>,
  dependencies: DependencyList,
  { silent = false, retries = false, typed, again }: LoadOptions = {},
): Loaded<Data> {
  const { setLoadError, forgetError } = usePageError()
  const [answer, setAnswer] = useState<{ readonly data: Data; readonly question: DependencyList }>()
  const [loading, setLoading] = useState(true)
  /** A new object for each failure, so that each leads to the next try. None while an answer is awaited. */
  const [failed, setFailed] = useState<object>()
  const newest = useRef(0)
  /** When it last asked, retries left out. */
  const askedAt = useRef(0)
  const asked = useRef({ request, question: dependencies, typed })
  asked.current = { request, question: dependencies, typed }
  const lastTyped = useRef(typed)
  const failure = useRef<unknown>(undefined)
  const changes = useRef<((data: Data) => Data)[]>([])

  const ask = useCallback(
    async (isRetry: boolean) => {
      newest.current += 1
      const turn = newest.current
      if (!isRetry) askedAt.current = performance.now()
      changes.current = []
      setLoading(!isRetry)
      setFailed(undefined)
      const { request, question, typed } = asked.current
      lastTyped.current = typed
      try {
        const data = await request()
        if (turn !== newest.current) return
        setAnswer({ data: changes.current.reduce<Data>((changed, change) => change(changed), data), question })
        forgetError(failure.current)
      } catch (error) {
        if (turn !== newest.current) return
        setFailed({})
        if (silent || isRetry) return
        failure.current = error
        setLoadError(error)
      } finally {
        if (turn === newest.current) setLoading(false)
      }
    },
    [setLoadError, forgetError, silent],
  )
  const reload = useCallback(() => ask(false), [ask])

  useEffect(() => {
    const timer = typed === lastTyped.current ? void reload() : setTimeout(reload, SEARCH_WAIT)
    return () => {
      clearTimeout(timer)
      newest.current += 1
    }
  }, [reload, typed, again, ...dependencies])
  // An effect ends when its page is hidden: a list that nobody sees asks no further.
  useEffect(() => {
    if (!failed || !retries || performance.now() - askedAt.current > RETRY_TIME) return
    const timer = setTimeout(() => ask(true), RETRY_WAIT)
    return () => clearTimeout(timer)
  }, [ask, failed, retries])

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
 * Runs one thing that the user asked for: `run(async () => { … })`. Until it has ended, further presses do nothing. If a
 * step fails, the page's error line says so and the next ones, such as closing the form, aren't done. Answers whether all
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
 * Reads the record of a list's row that was pressed. A press on another row takes its place, also while the first record
 * is still on its way. None is shown any more once `lookedFor`, the list's search and filter, has changed.
 */
export function useOpening<Row, Data>(read: (row: Row) => Promise<Data>, lookedFor?: unknown) {
  const { clearError } = usePageError()
  const key = JSON.stringify(lookedFor)
  const [wanted, setWanted] = useState<{ readonly row: Row; readonly key: string }>()
  if (wanted && wanted.key !== key) setWanted(undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a record is read the same way at every drawing
  const { data, current, loading, reload, show } = useLoad(async () => wanted && read(wanted.row), [wanted])
  return {
    opened: current ? data : undefined,
    open(row: Row) {
      clearError()
      // Impatient presses on the same row wait for the first one's answer.
      if (!loading || wanted?.row !== row) setWanted({ row, key })
    },
    close: () => setWanted(undefined),
    reload,
    show,
  }
}

/**
 * The id by which the back end knows a command that moves money or stock. It stays after a failure, so a second press
 * repeats the command and nothing is booked twice. It changes with the fields: after a success, the form must close or be
 * emptied, or the next entry with the same values counts as a repetition, and is not recorded.
 */
export function useRequestId(fields: unknown): string {
  const key = JSON.stringify(fields)
  const [current, setCurrent] = useState(() => ({ key, id: newRequestId() }))
  if (current.key !== key) setCurrent({ key, id: newRequestId() })
  return current.id
}
