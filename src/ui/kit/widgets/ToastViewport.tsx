import { Fragment, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { adviceFor } from '../format/advice.ts'
import { useText } from '../hooks/text.tsx'
import { REFUSAL_EVENT, TOAST_EVENT, type ToastEvent } from '../toast.ts'
import { IconButton } from './Button.tsx'
import { Icon } from './Icon.tsx'
import { useFailureText } from './Notice.tsx'

const SHOWN_FOR = 4200
/** For what says how to go on. */
const LONG_SHOWN_FOR = 7000
const signs = { success: 'check', error: 'alert', info: 'info', step: 'check', hint: 'info' } as const

/** Where the short messages of `toast` appear. Outside the page, so that an open dialog does not put them to sleep. */
export function ToastViewport() {
  const { t } = useText()
  const failureText = useFailureText()
  const [toasts, setToasts] = useState<readonly ToastEvent[]>([])
  const remove = (id: number) => setToasts((shown) => shown.filter((toast) => toast.id !== id))

  useEffect(() => {
    let newest = 0
    let newestSeen = 0
    const show = (event: Event) => {
      const toast = (event as CustomEvent<ToastEvent>).detail
      newest = toast.id
      const saysNext = toast.kind === 'step' || toast.kind === 'hint'
      setToasts((shown) => [...shown.filter(({ kind }) => !saysNext || kind !== toast.kind).slice(-3), toast])
      setTimeout(
        () => setToasts((shown) => shown.filter((other) => other.id !== toast.id)),
        saysNext || adviceFor(toast.message) ? LONG_SHOWN_FOR : SHOWN_FOR,
      )
    }
    const goOn = () => {
      newestSeen = newest
    }
    // Only the successes from before the last press or key: a command may succeed, and the reload after it fail.
    const giveWay = () =>
      setToasts((shown) => shown.filter(({ id, kind }) => id > newestSeen || (kind !== 'success' && kind !== 'step')))
    const endHint = () => setToasts((shown) => shown.filter(({ kind }) => kind !== 'hint'))
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener(TOAST_EVENT, show, { signal })
    window.addEventListener(REFUSAL_EVENT, giveWay, { signal })
    // `guardClicks` lets no press get here that does nothing.
    window.addEventListener('click', endHint, { signal, capture: true })
    for (const press of ['pointerdown', 'keydown']) window.addEventListener(press, goOn, { signal, capture: true })
    return () => listening.abort()
  }, [])

  return createPortal(
    <div className="toasts" data-awake role="status" aria-live="polite">
      {toasts.map((toast) => (
        <div key={toast.id} className={`toast ${toast.kind}`}>
          <Icon name={signs[toast.kind]} />
          <Message text={toast.kind === 'error' ? failureText(toast.message) : toast.message} />
          <IconButton icon="close" small label={t('close')} onClick={() => remove(toast.id)} />
        </div>
      ))}
    </div>,
    document.body,
  )
}

/** Breaks between its parts before it breaks inside a sale's number or an amount. */
function Message({ text }: { readonly text: string }) {
  return (
    <span>
      {text.split(/(?<= ·) /).map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a message never changes
        <Fragment key={index}>
          {index > 0 && ' '}
          <span>{part}</span>
        </Fragment>
      ))}
    </span>
  )
}
