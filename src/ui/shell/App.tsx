import './entry.css'
import { type ReactNode, useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { type BusinessSettings, type LoginResult, quillMart, type StartUpState } from '../bridge.ts'
import { Button, Notice, PageErrorProvider, Questions, SessionProvider, ToastViewport } from '../kit/index.ts'
import { AppShell } from './AppShell.tsx'
import { BusinessChooserScreen } from './BusinessChooserScreen.tsx'
import { DeviceSetupChoiceScreen, type SetupMode } from './DeviceSetupChoiceScreen.tsx'
import { JoinBusinessScreen } from './join/JoinBusinessScreen.tsx'
import { LoginScreen } from './LoginScreen.tsx'
import { homePage, isSwitchedOn, type PageKey } from './navigation.ts'
import { OwnerSetupWizard } from './OwnerSetupWizard.tsx'
import { PageBoundary } from './PageBoundary.tsx'
import { showPage } from './pages.tsx'
import { paintBrand } from './paintBrand.ts'

/** The page's root: the screens before sign-in, in a fixed order of gates, then the shell with the current page. */
export function App() {
  const [start, setStart] = useState<StartUpState>()
  const [failure, setFailure] = useState<unknown>()
  const [chooserPassed, setChooserPassed] = useState(false)
  const [chosenMode, setChosenMode] = useState<SetupMode>()

  const loadStart = useCallback(async () => {
    try {
      const state = await quillMart.bootstrap.get()
      setStart(state)
      setFailure(undefined)
      return state
    } catch (error) {
      setFailure(error)
      return undefined
    }
  }, [])
  useEffect(() => {
    loadStart()
  }, [loadStart])

  if (failure !== undefined) return <StartFailed failure={failure} onRetry={loadStart} />
  if (!start) {
    return (
      <div className="splash">
        <b>ORVANTA</b>
      </div>
    )
  }

  const workspaces = start.workspaces ?? []
  if (workspaces.length > 1 && !chooserPassed) {
    return <BusinessChooserScreen workspaces={workspaces} onContinue={() => setChooserPassed(true)} />
  }
  if (start.needsSetup) {
    const mode = chosenMode ?? start.workspace?.mode
    if (workspaces.length === 1 && mode === 'existing') {
      return (
        <PageErrorProvider>
          <DeviceSetupChoiceScreen onChosen={setChosenMode} />
        </PageErrorProvider>
      )
    }
    return (
      <PageErrorProvider>
        {mode === 'join' ? (
          <JoinBusinessScreen onDone={loadStart} />
        ) : (
          <OwnerSetupWizard language="en" onDone={loadStart} />
        )}
      </PageErrorProvider>
    )
  }
  return <SignedInOrOut start={start} reloadStart={loadStart} />
}

function StartFailed({ failure, onRetry }: { failure: unknown; onRetry: () => void }) {
  return (
    <div className="splash">
      <b>ORVANTA</b>
      <Notice message={failure} />
      <Button look="primary" autoFocus onClick={onRetry}>
        Try again
      </Button>
    </div>
  )
}

interface SignedInOrOutProps {
  readonly start: StartUpState
  readonly reloadStart: () => Promise<StartUpState | undefined>
}

/** Keeps the session, in memory only. */
function SignedInOrOut({ start, reloadStart }: SignedInOrOutProps): ReactNode {
  const [session, setSession] = useState<LoginResult>()
  const [expired, setExpired] = useState(false)
  /** Of the person who signed out: they may be newer than the start. */
  const [lastSettings, setLastSettings] = useState<BusinessSettings>()
  const [page, setPage] = useState<PageKey>('dashboard')
  const [controlTab, setControlTab] = useState<string>()
  const [pendingOrder, setPendingOrder] = useState<number>()
  // What the listener compares with: it is subscribed once and must see the session of now.
  const current = useRef<LoginResult>(undefined)

  const signedIn = (result: LoginResult) => {
    current.current = result
    setSession(result)
    setExpired(false)
    setPage(homePage(result.user.role))
  }
  const leave = (settings: BusinessSettings | undefined, hasExpired: boolean) => {
    current.current = undefined
    setLastSettings(settings)
    setExpired(hasExpired)
    setSession(undefined)
  }

  const sessionEnded = useEffectEvent(async (token: string) => {
    // A late failure of an earlier session must not sign out the present one.
    const isPresent = () => current.current?.token === token
    if (!isPresent()) return
    // A recovery ends every session too, and then another business is open.
    const now = await reloadStart()
    if (!isPresent()) return
    setPendingOrder(undefined)
    leave(undefined, now?.businessId === start.businessId)
  })
  useEffect(() => quillMart.auth.onSessionExpired(sessionEnded), [])

  useLayoutEffect(() => {
    if (session) paintBrand(session.settings)
  }, [session])

  if (!session) {
    return (
      <PageErrorProvider>
        <LoginScreen settings={lastSettings ?? start.settings} expired={expired} onSignedIn={signedIn} />
      </PageErrorProvider>
    )
  }

  const signOut = async () => {
    // Whatever the answer, the person wants to leave.
    await quillMart.auth.logout(session.token).catch(() => {})
    if (!current.current || current.current.token === session.token) leave(session.settings, false)
  }
  const navigate = (next: PageKey, tab?: string) => {
    setControlTab(next === 'control' ? tab : undefined)
    setPage(next)
  }
  const change = (changes: Partial<LoginResult>) => {
    // A save that is answered after the sign-out must not bring the session back.
    if (current.current?.token !== session.token) return
    current.current = { ...current.current, ...changes }
    setSession(current.current)
  }
  const shown = isSwitchedOn(page, session.settings) ? page : homePage(session.user.role)
  return (
    <SessionProvider key={session.token} session={session}>
      {/* For what fails after its page was left. It goes with the session: the next person never asked for it. */}
      <PageErrorProvider toasted>
        <AppShell page={shown} navigate={navigate} signOut={signOut}>
          <PageErrorProvider key={shown}>
            <PageBoundary>
              {showPage(shown, {
                navigate,
                controlTab,
                pendingOrder,
                checkOutOrder: (orderId) => {
                  setPendingOrder(orderId)
                  setPage('pos')
                },
                orderHandled: () => setPendingOrder(undefined),
                settingsChanged: (settings) => change({ settings }),
                renamed: (fullName) => change({ user: { ...session.user, fullName } }),
              })}
            </PageBoundary>
          </PageErrorProvider>
        </AppShell>
      </PageErrorProvider>
      <Questions />
      <ToastViewport />
    </SessionProvider>
  )
}
