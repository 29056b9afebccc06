import { useEffect, useRef } from 'react'
import { Icon, useSession } from '../../kit/index.ts'
import { byReason } from './leftOut.ts'
import type { Cart } from './useCart.ts'

/** Names what the customer would take along without paying. */
export function LeftOutNotice({ cart: { leftOut, isClosed } }: { cart: Cart }) {
  const session = useSession()
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (leftOut.length > 0) element.current?.scrollIntoView({ block: 'nearest' })
  }, [leftOut])
  if (leftOut.length === 0) return null
  return (
    <div ref={element} className="notice left-out" role="alert">
      <Icon name="alert" />
      <div>
        {byReason(leftOut, isClosed, session).map(([reason, names]) => (
          <p key={reason}>
            <b>{reason}</b>
            {names.map((name, place) => [' ', <span key={name}>{place < names.length - 1 ? `${name},` : name}</span>])}
          </p>
        ))}
      </div>
    </div>
  )
}
