import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react'
import { REFUSAL_EVENT } from '../toast.ts'

interface PageError {
  /** What failed, as it was thrown; Notice cleans it. */
  readonly error: unknown
  readonly setError: (error: unknown) => void
  readonly clearError: () => void
  /** Clears this one only: a newer error stays. */
  readonly forgetError: (error: unknown) => void
}

const PageErrorContext = createContext<PageError>({
  error: undefined,
  setError: () => {},
  clearError: () => {},
  forgetError: () => {},
})

/** Gives a screen its one error line. `Page` shows it, and so does every dialog that is open above it. */
export function PageErrorProvider({ children }: { children: ReactNode }) {
  const [error, show] = useState<unknown>()
  const setError = useCallback((error: unknown) => {
    show(error)
    window.dispatchEvent(new Event(REFUSAL_EVENT))
  }, [])
  const clearError = useCallback(() => show(undefined), [])
  const forgetError = useCallback(
    (old: unknown) => show((present: unknown) => (present === old ? undefined : present)),
    [],
  )
  const value = useMemo(
    () => ({ error, setError, clearError, forgetError }),
    [error, setError, clearError, forgetError],
  )
  return <PageErrorContext value={value}>{children}</PageErrorContext>
}

export function usePageError(): PageError {
  return useContext(PageErrorContext)
}
