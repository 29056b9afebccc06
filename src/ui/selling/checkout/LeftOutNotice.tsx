import { useEffect, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { Icon, IconButton, useSession } from '../../kit/index.ts'
import { byReason, type LeftOut } from './leftOut.ts'
import type { Cart } from './useCart.ts'

/** Time enough to read a name. Only then does its cross come in sight. */
const READING = 1000

interface Props {
  readonly cart: Cart
  /** Where the cashier can strike off what she has seen to: it gets the next key after the last one. */
  readonly focusSearch?: () => void
}

/** Names what the customer would take along without paying. */
export function LeftOutNotice({ cart: { leftOut, isClosed, strikeOff }, focusSearch }: Props) {
  const session = useSession()
  const { t } = session
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (leftOut.length > 0) element.current?.scrollIntoView({ block: 'nearest' })
  }, [leftOut])

  /** When a name has last come, gone or moved. A press that follows at once was meant for what lay there before. */
  const changedAt = useRef(0)
  const drawn = useRef('')
  useLayoutEffect(() => {
    // What is said below moves all of them.
    const now = `${element.current?.textContent} ${element.current?.getBoundingClientRect().bottom}`
    if (now !== drawn.current) changedAt.current = performance.now()
    drawn.current = now
  })
  const strike = (entries: readonly LeftOut[], cross: HTMLButtonElement) => {
    const before = changedAt.current
    if (performance.now() - before < READING) return
    const crosses = () => [...(element.current?.querySelectorAll('button') ?? [])]
    const place = crosses().indexOf(cross)
    flushSync(() => strikeOff(entries))
    // Whoever goes on to the next one has read it already.
    changedAt.current = before
    // By mouse the focus has stayed where it was.
    if (document.activeElement !== document.body) return
    const next = crosses()[place] ?? crosses().at(-1)
    if (next) next.focus()
    else focusSearch?.()
  }

  if (leftOut.length === 0) return null
  return (
    <div ref={element} className="notice left-out" role="alert">
      <Icon name="alert" />
      <div>
        {byReason(leftOut, isClosed, session).map(([reason, names]) => (
          <p key={reason}>
            <b>{reason}</b>
            {/* Flat, or those behind a struck-off name would be drawn anew, and their crosses fade in once more. */}
            {names.flatMap(([name, entries], place) => [
              ' ',
              <span key={name}>
                {name}
                {focusSearch && (
                  <IconButton
                    small
                    icon="close"
                    label={`${t('remove')}: ${name}`}
                    // The cursor stays where the cashier types.
                    onMouseDown={(event) => event.preventDefault()}
                    onClick={({ currentTarget }) => strike(entries, currentTarget)}
                  />
                )}
                {place < names.length - 1 && ','}
              </span>,
            ])}
          </p>
        ))}
      </div>
    </div>
  )
}
