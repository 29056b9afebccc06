import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react'

interface PageError {
  /** What failed, as it was thrown; Notice cleans it. */
  readonly error: unknown
  readonly setError: (error: unknown) => void
  readonly clearError: () => void
}

const PageErrorContext = createContext<PageError>({ error: undefined, setError: () => {}, clearError: () => {} })

/** Gives a screen its one error line. `Page` shows it, and so does every dialog that is open above it. */
export function PageErrorProvider({ children }: { children: ReactNode }) {
  const [error, setError] = useState<unknown>()
  const clearError = useCallback(() => setError(undefined), [])
  const value = useMemo(() => ({ error, setError, clearError }), [error, clearError])
  return <PageErrorContext value={value}>{children}</PageErrorContext>
}

export function usePageError(): PageError {
  return useContext(PageErrorContext)
}
