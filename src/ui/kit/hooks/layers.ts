import { createContext, useContext, useEffect, useRef } from 'react'

/** One open overlay. */
export interface Layer {
  element: HTMLElement | null
}

/** The overlay that a component lies in; none on the page itself. */
export const LayerContext = createContext<Layer | undefined>(undefined)

const open: Layer[] = []

/** Everything under the topmost overlay sleeps: no focus, no clicks, no readers. */
function wakeOnlyTop(): void {
  const top = open.at(-1)?.element
  for (const element of document.body.children) {
    if (element instanceof HTMLElement && !element.hasAttribute('data-awake'))
      element.inert = top != null && element !== top
  }
}

export function openLayer(layer: Layer): () => void {
  open.push(layer)
  wakeOnlyTop()
  return () => {
    open.splice(open.indexOf(layer), 1)
    wakeOnlyTop()
  }
}

/** Whether nothing lies above what is in this layer. */
export const isOnTop = (layer: Layer | undefined): boolean => open.at(-1) === layer

/**
 * A key for the whole window, such as "F2" or "Escape". Silent while an overlay lies above the caller, and when
 * something nearer to the focus has used the key already.
 */
export function useHotkey(key: string, run: () => void): void {
  const layer = useContext(LayerContext)
  const latest = useRef(run)
  latest.current = run
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.key !== key || event.repeat || event.isComposing || event.defaultPrevented) return
      if (!isOnTop(layer) || listIsOpen()) return
      event.preventDefault()
      latest.current()
    }
    // Not on the window: overlays keep their keys from their React parents, and that stops these events at the body.
    document.body.addEventListener('keydown', press)
    return () => document.body.removeEventListener('keydown', press)
  }, [key, layer])
}

/** The key that closes an open list of choices must not close the dialog around it too. */
function listIsOpen(): boolean {
  return CSS.supports('selector(:open)') && document.querySelector('select:open, :popover-open') !== null
}
