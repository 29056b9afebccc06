import { useEffect, useRef } from 'react'
import { adviceFor } from '../format/advice.ts'
import { useText } from '../hooks/text.tsx'
import { IconButton } from './Button.tsx'
import { Icon } from './Icon.tsx'

/** A failure in the user's words: without the marks of the request channel, of errors and of the database. */
export function messageOf(value: unknown): string {
  const text = value instanceof Error ? value.message : String(value ?? '')
  return text
    .replace(/^Error invoking remote method '[^']*':\s*(?:Error:\s*)?/i, '')
    .replace(/^Error:\s*/i, '')
    .replace(/SQLITE_[A-Z_]+:\s*/g, '')
}

/** What is said of a failure: what to do about it, where that is known, else its own message. */
export function useFailureText(): (failure: unknown) => string {
  const { l } = useText()
  return (failure) => {
    const message = messageOf(failure)
    const advice = adviceFor(message)
    return advice ? l(...advice) : message
  }
}

const signs = { error: 'alert', warning: 'alert', success: 'check', info: 'info' } as const

interface NoticeProps {
  readonly message: unknown
  readonly type?: keyof typeof signs
  /** For one that stays until somebody has seen to it. */
  readonly onClose?: () => void
}

export function Notice({ message, type = 'error', onClose }: NoticeProps) {
  const { t } = useText()
  const element = useRef<HTMLDivElement>(null)
  const text = useFailureText()(message)
  // A failure below the fold would look like a button that does nothing.
  useEffect(() => {
    if (text && type === 'error') element.current?.scrollIntoView({ block: 'nearest' })
  }, [text, type])
  if (!text) return null
  return (
    <div ref={element} className={`notice ${type}`} role={type === 'error' ? 'alert' : 'status'}>
      <Icon name={signs[type]} />
      <div>{text}</div>
      {onClose && <IconButton small icon="close" label={t('close')} onClick={onClose} />}
    </div>
  )
}
