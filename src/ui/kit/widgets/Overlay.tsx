import { type ReactNode, type SyntheticEvent, useInsertionEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { type Layer, LayerContext, openLayer, useHotkey } from '../hooks/layers.ts'

interface OverlayProps {
  /** What Escape does: the same as the visible cancel or close. Without it Escape does nothing. */
  readonly onClose?: (() => void) | undefined
  /** While busy nothing closes it. */
  readonly busy?: boolean
  /** A press on the dark around it closes it too. */
  readonly closeOnBackdrop?: boolean
  readonly atSide?: boolean
  readonly children: ReactNode
}

const firstFields =
  '[data-focus], .dialog-body :is(input, select, textarea):enabled:not([type="hidden"], [readonly]), [tabindex="-1"]'

// A portal's events also reach its React parents: a dialog's submit would submit the settings form around it.
const keep = (event: SyntheticEvent) => event.stopPropagation()

/**
 * A layer above the page. The focus goes to the field with `autoFocus`, else to the first field, and back on closing.
 */
export function Overlay({ onClose, busy = false, closeOnBackdrop = false, atSide = false, children }: OverlayProps) {
  const [layer] = useState<Layer>(() => ({ element: null }))
  const opener = useRef<Element | null>(null)

  // Before any autoFocus inside takes the focus away.
  useInsertionEffect(() => {
    opener.current = document.activeElement
  }, [])

  useLayoutEffect(() => {
    const element = layer.element
    const close = openLayer(layer)
    if (element && !element.contains(document.activeElement)) {
      const targets = element.querySelectorAll<HTMLElement>(firstFields)
      const marked = [...targets].find((target) => target.hasAttribute('data-focus'))
      const field = [...targets].find((target) => target.tabIndex >= 0)
      ;(marked ?? field ?? targets[0])?.focus({ preventScroll: true })
    }
    return () => {
      close()
      const back = opener.current
      if (back instanceof HTMLElement && back.isConnected && back !== document.body) back.focus({ preventScroll: true })
      else document.querySelector<HTMLElement>('main h1')?.focus({ preventScroll: true })
    }
  }, [layer])

  return createPortal(
    <LayerContext value={layer}>
      {onClose && !busy && <EscapeKey run={onClose} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what a button inside does */}
      <div
        ref={(element) => {
          layer.element = element
        }}
        className={atSide ? 'overlay at-side' : 'overlay'}
        onSubmit={keep}
        onKeyDown={keep}
        onKeyUp={keep}
        onMouseDown={(event) => {
          if (event.target !== event.currentTarget) return
          // The press itself would take the focus from where it belongs.
          event.preventDefault()
          if (closeOnBackdrop && !busy) onClose?.()
        }}
      >
        {children}
      </div>
    </LayerContext>,
    document.body,
  )
}

function EscapeKey({ run }: { run: () => void }) {
  useHotkey('Escape', run)
  return null
}
