import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { SESSION_EXPIRED } from '../../../shared/session.ts'
import { REFUSAL_EVENT, toast } from '../toast.ts'
import { messageOf } from '../widgets/Notice.tsx'

interface PageError {
  /** The failure as it was thrown. `Notice` finds the words for it. */
  readonly error: unknown
  /** Tells that something failed that the user asked for. If this page or dialog has gone, the one around it tells it. */
  readonly setError: (error: unknown) => void
  /** Tells that the page couldn't load what it shows. Once the user has left it, nobody is told. */
  readonly setLoadError: (error: unknown) => void
  readonly clearError: () => void
  /** Clears this one only: a newer error stays. */
  readonly forgetError: (error: unknown) => void
}

const PageErrorContext = createContext<PageError>({
  error: undefined,
  setError: () => {},
  setLoadError: () => {},
  clearError: () => {},
  forgetError: () => {},
})

interface ProviderProps {
  /** Tells each failure by a toast: for what has no place for a line. */
  readonly toasted?: boolean
  readonly children: ReactNode
}

/** Gives a screen its one error line. `Page` shows it, and so does every dialog that is open above it. */
export function PageErrorProvider({ toasted = false, children }: ProviderProps) {
  const { setError: tellAround } = usePageError()
  const [error, show] = useState<unknown>()
  const hasGone = useRef(false)
  // An effect also ends when its page is only hidden: back in sight, that must not show the old error.
  useLayoutEffect(() => {
    hasGone.current = false
    return () => {
      hasGone.current = true
      show(undefined)
    }
  }, [])
  const setLoadError = useCallback(
    (error: unknown) => {
      // The sign-in screen says that the session has ended. Here, it would greet somebody who has signed in again.
      if (hasGone.current || messageOf(error) === SESSION_EXPIRED) return
      if (toasted) return toast.error(messageOf(error))
      show(error)
      window.dispatchEvent(new Event(REFUSAL_EVENT))
    },
    [toasted],
  )
  const setError = useCallback(
    (error: unknown) => (hasGone.current ? tellAround(error) : setLoadError(error)),
    [setLoadError, tellAround],
  )
  const clearError = useCallback(() => show(undefined), [])
  const forgetError = useCallback(
    (old: unknown) => show((present: unknown) => (present === old ? undefined : present)),
    [],
  )
  const value = useMemo(
    () => ({ error, setError, setLoadError, clearError, forgetError }),
    [error, setError, setLoadError, clearError, forgetError],
  )
  return <PageErrorContext value={value}>{children}</PageErrorContext>
}

export function usePageError(): PageError {
  return useContext(PageErrorContext)
}
