import './entry.css'
import { type ReactNode, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { type BusinessSettings, type LoginResult, quillMart, type StartUpState } from '../bridge.ts'
import { Button, Notice, PageErrorProvider } from '../kit/index.ts'
import { BusinessChooserScreen } from './BusinessChooserScreen.tsx'
import { DeviceSetupChoiceScreen, type SetupMode } from './DeviceSetupChoiceScreen.tsx'
import { JoinBusinessScreen } from './join/JoinBusinessScreen.tsx'
import { LoginScreen } from './LoginScreen.tsx'
import { OwnerSetupWizard } from './OwnerSetupWizard.tsx'
import { SignedIn } from './SignedIn.tsx'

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
  /** Stays when it has ended by itself: what takes long to type waits for whoever typed it. */
  const [session, setSession] = useState<LoginResult>()
  const [expired, setExpired] = useState(false)
  /** Of the person who signed out: they may be newer than the start. */
  const [lastSettings, setLastSettings] = useState<BusinessSettings>()
  const [pendingOrder, setPendingOrder] = useState<number>()
  // What the listener compares with: it is subscribed once and must see the session of now.
  const current = useRef<LoginResult>(undefined)

  const signedIn = (result: LoginResult) => {
    current.current = result
    setSession(result)
    setExpired(false)
  }
  const leave = (settings: BusinessSettings | undefined, hasExpired: boolean) => {
    current.current = undefined
    setLastSettings(settings)
    setExpired(hasExpired)
    if (!hasExpired) setSession(undefined)
  }

  const sessionEnded = useEffectEvent(async (token: string) => {
    // A late failure of an earlier session must not sign out the present one.
    const isPresent = () => current.current?.token === token
    if (!isPresent()) return
    // A recovery ends every session too. What was typed names goods by ids that may be other ones in its database.
    const now = await reloadStart()
    if (!isPresent()) return
    setPendingOrder(undefined)
    leave(undefined, now?.deviceId === start.deviceId)
  })
  useEffect(() => quillMart.auth.onSessionExpired(sessionEnded), [])

  const signOut = async ({ token, settings }: LoginResult) => {
    // Whatever the answer, the person wants to leave.
    await quillMart.auth.logout(token).catch(() => {})
    if (!current.current || current.current.token === token) leave(settings, false)
  }
  const change = ({ token }: LoginResult, changes: Partial<LoginResult>) => {
    // A save that is answered after the sign-out must not bring the session back.
    if (current.current?.token !== token) return
    current.current = { ...current.current, ...changes }
    setSession(current.current)
  }
  return (
    <>
      {session && (
        <SignedIn
          // Nothing of it is for anybody else, nor for the same person with other rights.
          key={`${session.user.id} ${session.user.role}`}
          {...{ session, expired, pendingOrder }}
          onPendingOrder={setPendingOrder}
          onChange={(changes) => change(session, changes)}
          onSignOut={() => signOut(session)}
        />
      )}
      {(!session || expired) && (
        <PageErrorProvider>
          <LoginScreen settings={lastSettings ?? start.settings} expired={expired} onSignedIn={signedIn} />
        </PageErrorProvider>
      )}
    </>
  )
}
