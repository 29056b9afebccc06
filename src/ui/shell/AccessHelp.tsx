/*
 * Offers help with signing in, folded away until asked for, and carries the two steps of an
 * owner's recovery. Opening it fetches the installation id; one button exports a request, the
 * other imports the approval and hands the recovered username to onRecovered. Each answer is kept
 * in its own state and shown below the buttons, and both steps share one busy flag, so they cannot
 * be pressed while either runs.
 */
import { useEffect, useRef, useState } from 'react'
import { quillMart } from '../bridge.ts'
import { Button, useAction, useText } from '../kit/index.ts'

interface AccessHelpProps {
  /** The owner's account was opened again, under this username. */
  readonly onRecovered: (username: string) => void
}

/** What to do about a forgotten name or password, and the owner's way back in with the help of support. */
export function AccessHelp({ onRecovered }: AccessHelpProps) {
  const { t } = useText()
  const [open, setOpen] = useState(false)
  const [installationId, setInstallationId] = useState<string>()
  const [run, busy] = useAction()
  const [savedPath, setSavedPath] = useState('')
  const [recovered, setRecovered] = useState('')

  const section = useRef<HTMLElement>(null)
  // The help opens below the fold, and grows by the id and by each answer.
  useEffect(() => {
    // With 'nearest' the page moves only as far as needed, and not at all when the section is
    // already in view. The condition leaves the page alone while nothing has been opened or
    // answered.
    if (open || installationId || savedPath || recovered) section.current?.scrollIntoView({ block: 'nearest' })
  }, [open, installationId, savedPath, recovered])

  const toggle = () => {
    setOpen(!open)
    // The path goes with each opening or closing, but a recovered username stays and is shown
    // again.
    setSavedPath('')
    // Here open is still the value before the press, so true means the help is closing. An id once
    // loaded is kept; after a failure the next opening asks again.
    if (open || installationId) return
    // Without it the help still helps.
    quillMart.auth.accessHelp().then(
      (help) => setInstallationId(help.installationId),
      () => {},
    )
  }
  // Runs before each request, so that a canceled or failed one does not stand beside the success
  // of an earlier one.
  const forget = () => {
    setSavedPath('')
    setRecovered('')
  }
  const exportRequest = () =>
    run(async () => {
      forget()
      const answer = await quillMart.auth.exportAccessRecovery()
      // An answer without a path falls back to the general words, because an empty text would hide
      // the message.
      if (!('canceled' in answer && answer.canceled)) setSavedPath(answer.path || t('accessRequestSaved'))
    })
  const importApproval = () =>
    run(async () => {
      forget()
      const answer = await quillMart.auth.importAccessRecovery()
      // A cancel and an answer without a username both end quietly: there is no name to show or
      // pass on.
      if (('canceled' in answer && answer.canceled) || !answer.username) return
      setRecovered(answer.username)
      onRecovered(answer.username)
    })

  return (
    <div className="access-help">
      <Button look="text" aria-expanded={open} onClick={toggle}>
        {t('accessHelp')} <span aria-hidden="true">{open ? '−' : '+'}</span>
      </Button>
      {open && (
        <section ref={section} aria-label={t('accessHelpTitle')}>
          <h2>{t('accessHelpTitle')}</h2>
          <p>{t('recoveryPrivacy')}</p>
          <h3>{t('forgotUsername')}</h3>
          <p>{t('forgotUsernameHelp')}</p>
          <h3>{t('forgotPassword')}</h3>
          <p>{t('forgotPasswordHelp')}</p>
          <h3>{t('ownerLockedOut')}</h3>
          <p>{t('ownerLockedOutHelp')}</p>
          {installationId && (
            <p className="installation-id">
              {t('installationId')} <code>{installationId}</code>
            </p>
          )}
          <Button full disabled={busy} busyLabel={t('processing')} busy={busy} onClick={exportRequest}>
            {t('exportAccessRequest')}
          </Button>
          <Button full disabled={busy} onClick={importApproval}>
            {t('importAccessApproval')}
          </Button>
          {savedPath && (
            <p role="status">
              {t('accessRequestSaved')}: {savedPath}
            </p>
          )}
          {recovered && (
            <div className="notice success" role="status">
              <div>
                {t('accessRecovered')}
                <br />
                {t('username')}: <b>{recovered}</b>
              </div>
            </div>
          )}
        </section>
      )}
    </div>
  )
}
