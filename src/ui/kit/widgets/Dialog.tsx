import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from 'react'
import { usePageError } from '../hooks/pageError.tsx'
import { useText } from '../hooks/text.tsx'
import { Button, IconButton } from './Button.tsx'
import { Notice } from './Notice.tsx'
import { Overlay } from './Overlay.tsx'

interface DialogProps {
  readonly title: string
  /** The small line above the title. */
  readonly eyebrow?: string
  readonly description?: ReactNode
  /** What cancel, the cross and Escape do. */
  readonly onClose: () => void
  /** Makes it a form: the main button and Enter submit it. */
  readonly onSubmit?: () => void
  /** Enter in a field does not submit it, only the main button does. */
  readonly sentByButton?: boolean
  readonly submitLabel?: string
  readonly submitDisabled?: boolean
  /** What must be done inside before the main button works. */
  readonly submitWaitsFor?: string | undefined
  /** What to think of before the main button is pressed. It stands in the same place, and moves nothing. */
  readonly advice?: string | undefined
  readonly busy?: boolean
  readonly busyLabel?: string
  /** Something that cannot be undone: a red button. */
  readonly danger?: boolean
  /** "widest" has room for a table and a form side by side. */
  readonly size?: 'narrow' | 'wide' | 'widest'
  /** It holds what takes long to type, and outlasts the session. */
  readonly waits?: boolean
  /** For a record that is only read: nothing typed is lost by a press beside it. */
  readonly closeOnBackdrop?: boolean
  /** Takes the place of cancel and submit. */
  readonly actions?: ReactNode
  readonly children: ReactNode
}

/** A short task above the page. Its head and foot stay, the middle scrolls, and the page's error shows at its top. */
export function Dialog(props: DialogProps) {
  return <Sheet {...props} drawer={false} />
}

/** A long form or a record to read, at the right side. */
export function Drawer(props: Omit<DialogProps, 'size'>) {
  return <Sheet {...props} drawer />
}

function Sheet({
  title,
  eyebrow,
  description,
  onClose,
  onSubmit,
  sentByButton = false,
  submitLabel,
  submitDisabled = false,
  submitWaitsFor,
  advice,
  busy = false,
  busyLabel,
  danger = false,
  size,
  closeOnBackdrop = false,
  waits = false,
  actions,
  children,
  drawer,
}: DialogProps & { drawer: boolean }) {
  const { t } = useText()
  const { error, clearError, forgetError } = usePageError()
  const heading = useId()
  const shownError = useRef(error)
  shownError.current = error
  // Opening clears the page's old error, closing the dialog's own. A newer error of the page stays.
  useEffect(() => {
    clearError()
    return () => forgetError(shownError.current)
  }, [clearError, forgetError])

  const foot = actions ?? (
    <>
      {(submitWaitsFor || advice) && (
        <p role="status" className="grow muted">
          {submitWaitsFor || advice}
        </p>
      )}
      {onSubmit && (
        <Button
          type="submit"
          className="last"
          look={danger ? 'danger' : 'primary'}
          disabled={submitDisabled || submitWaitsFor !== undefined}
          busy={busy}
          busyLabel={busyLabel}
        >
          {submitLabel ?? t('save')}
        </Button>
      )}
      <Button onClick={onClose} disabled={busy}>
        {onSubmit ? t('cancel') : t('close')}
      </Button>
    </>
  )
  const content = (
    <>
      <header className="dialog-head">
        <div>
          {eyebrow && <small className="eyebrow">{eyebrow}</small>}
          <h2 id={heading}>{title}</h2>
          {description && <p>{description}</p>}
        </div>
        <IconButton icon="close" label={t('close')} onClick={onClose} disabled={busy} />
      </header>
      <div className="dialog-body">
        <Notice message={error} />
        {children}
      </div>
      <footer className="dialog-foot">{foot}</footer>
    </>
  )
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onSubmit?.()
  }
  const press = (event: KeyboardEvent) => {
    if (sentByButton && event.key === 'Enter' && event.target instanceof HTMLInputElement) event.preventDefault()
  }
  return (
    <Overlay {...{ onClose, busy, closeOnBackdrop, waits }} atSide={drawer}>
      <div
        role="dialog"
        aria-modal="true"
        aria-labelledby={heading}
        tabIndex={-1}
        className={['dialog', drawer ? 'drawer' : size].filter(Boolean).join(' ')}
      >
        {onSubmit ? (
          <form onSubmit={submit} onKeyDown={press}>
            {content}
          </form>
        ) : (
          content
        )}
      </div>
    </Overlay>
  )
}
