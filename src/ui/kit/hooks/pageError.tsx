import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react'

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
  const [error, setError] = useState<unknown>()
  const clearError = useCallback(() => setError(undefined), [])
  const forgetError = useCallback(
    (old: unknown) => setError((present: unknown) => (present === old ? undefined : present)),
    [],
  )
  const value = useMemo(() => ({ error, setError, clearError, forgetError }), [error, clearError, forgetError])
  return <PageErrorContext value={value}>{children}</PageErrorContext>
}

export function usePageError(): PageError {
  return useContext(PageErrorContext)
}
