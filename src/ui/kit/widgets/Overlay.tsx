import {
  type ReactNode,
  type SyntheticEvent,
  useEffectEvent,
  useInsertionEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { writesCharacter } from '../hands/scannerKeys.ts'
import { type Layer, LayerContext, openLayer, useHotkey } from '../hooks/layers.ts'
import { useUnsaved } from './Kept.tsx'

interface OverlayProps {
  /** What Escape does: the same as the visible cancel or close. Without it Escape does nothing. */
  readonly onClose?: (() => void) | undefined
  /** While busy nothing closes it. */
  readonly busy?: boolean
  /** A press on the dark around it closes it too. */
  readonly closeOnBackdrop?: boolean
  readonly atSide?: boolean
  /**
   * It holds what takes long to type, and is still open when the same person has signed in again. Any other closes: by
   * then it would save old prices over newer ones.
   */
  readonly waits?: boolean
  readonly children: ReactNode
}

const firstFields =
  '[data-focus], .dialog-body :is(input, select, textarea):enabled:not([type="hidden"], [readonly]), [tabindex="-1"]'

/** When the last character was written, if nothing was pressed since. */
let writtenAt = Number.NEGATIVE_INFINITY
for (const type of ['keydown', 'click'])
  window.addEventListener(
    type,
    (event) => {
      const writes = event instanceof KeyboardEvent && writesCharacter(event)
      writtenAt = writes ? performance.now() : Number.NEGATIVE_INFINITY
    },
    true,
  )

// A portal's events also reach its React parents: a dialog's submit would submit the settings form around it.
const keep = (event: SyntheticEvent) => event.stopPropagation()

/**
 * A layer above the page. The focus goes to the field with `autoFocus`, else to the first field, and back on closing.
 */
export function Overlay({
  onClose,
  busy = false,
  closeOnBackdrop = false,
  atSide = false,
  waits = false,
  children,
}: OverlayProps) {
  const [layer] = useState<Layer>(() => ({ element: null }))
  const opener = useRef<Element | null>(null)

  // Before any autoFocus inside takes the focus away.
  useInsertionEffect(() => {
    opener.current = document.activeElement
  }, [])

  useLayoutEffect(() => {
    const element = layer.element
    const close = openLayer(layer)
    // Whoever is still typing would enter the end of a figure in what opens late: 250 francs were booked as 50.
    const isWriting = performance.now() - writtenAt < 500
    if (isWriting) element?.querySelector<HTMLElement>('[tabindex="-1"]')?.focus({ preventScroll: true })
    else if (element && !element.contains(document.activeElement)) {
      const targets = element.querySelectorAll<HTMLElement>(firstFields)
      const marked = [...targets].find((target) => target.hasAttribute('data-focus'))
      const field = [...targets].find((target) => target.tabIndex >= 0)
      ;(marked ?? field ?? targets[0])?.focus({ preventScroll: true })
    }
    return () => {
      close()
      const back = opener.current
      if (back instanceof HTMLElement && back.isConnected && back !== document.body) back.focus({ preventScroll: true })
      // That of a hidden page takes no focus.
      else for (const title of document.querySelectorAll<HTMLElement>('main h1')) title.focus({ preventScroll: true })
    }
  }, [layer])

  useUnsaved(waits)
  const wasOpen = useRef(false)
  const comeBack = useEffectEvent(() => !waits && onClose?.())
  useLayoutEffect(() => {
    if (wasOpen.current) comeBack()
    wasOpen.current = true
  }, [])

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
