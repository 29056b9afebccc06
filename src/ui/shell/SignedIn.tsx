import { Activity, type Dispatch, type SetStateAction, useLayoutEffect, useState } from 'react'
import type { LoginResult } from '../bridge.ts'
import { Kept, PageErrorProvider, Questions, SessionProvider, type TabRequest, ToastViewport } from '../kit/index.ts'
import { AppShell } from './AppShell.tsx'
import { homePage, isSwitchedOn, type PageKey } from './navigation.ts'
import { PageBoundary } from './PageBoundary.tsx'
import { showPage } from './pages.tsx'
import { paintBrand } from './paintBrand.ts'

interface SignedInProps {
  readonly session: LoginResult
  /** Until the same person signs in again, nothing is shown or heard here. */
  readonly expired: boolean
  /** A service order that waits at the till. */
  readonly pendingOrder: number | undefined
  readonly onPendingOrder: Dispatch<SetStateAction<number | undefined>>
  readonly onChange: (changes: Partial<LoginResult>) => void
  readonly onSignOut: () => void
}

/** The shell with the current page, for one person. */
export function SignedIn({ session, expired, pendingOrder, onPendingOrder, onChange, onSignOut }: SignedInProps) {
  const { user, settings } = session
  const [page, setPage] = useState<PageKey>(homePage(user.role))
  const [tabRequest, setTabRequest] = useState<TabRequest>()
  useLayoutEffect(() => paintBrand(settings), [settings])

  const navigate = (next: PageKey, tab?: string) => {
    setTabRequest(tab === undefined ? undefined : { tab })
    setPage(next)
  }
  const shown = isSwitchedOn(page, settings) ? page : homePage(user.role)
  return (
    <Activity mode={expired ? 'hidden' : 'visible'}>
      <SessionProvider session={session}>
        {/* For what fails after its page was left. It goes with the session: the next person never asked for it. */}
        <PageErrorProvider toasted>
          <AppShell page={shown} navigate={navigate} signOut={onSignOut}>
            <Kept shown={shown}>
              <PageErrorProvider>
                <PageBoundary>
                  {showPage(shown, {
                    navigate,
                    tabRequest,
                    pendingOrder,
                    checkOutOrder: (orderId) => {
                      onPendingOrder(orderId)
                      setPage('pos')
                    },
                    // Answered late, its payment must not take the next one off the till.
                    orderHandled: (orderId) => onPendingOrder((now) => (now === orderId ? undefined : now)),
                    settingsChanged: (settings) => onChange({ settings }),
                    renamed: (fullName) => onChange({ user: { ...user, fullName } }),
                  })}
                </PageBoundary>
              </PageErrorProvider>
            </Kept>
          </AppShell>
        </PageErrorProvider>
        <Questions />
        <ToastViewport />
      </SessionProvider>
    </Activity>
  )
}
