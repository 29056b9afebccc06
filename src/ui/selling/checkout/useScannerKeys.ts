import { type RefObject, useEffect, useRef } from 'react'
import type { Keystroke } from './catalogue.ts'

const typesItself = 'input:not([type="checkbox"]), select, textarea'

interface Scans {
  /** The code that these keys end with, if a scanner sent them. */
  readonly find: (keys: readonly Keystroke[], enteredAt: number) => string | undefined
  /** Gets the code, and where its Enter came. */
  readonly sell: (code: string, place: EventTarget | null) => void
}

/**
 * A scanner types wherever the focus happens to be. On a button its digits would be lost, and its Enter would press that
 * button once more; in a customer's name they would stay, and the product be given away. So what is typed outside a
 * field goes to the search field, and any other text gives the code up and is again what it was.
 */
export function useScannerKeys(searchField: RefObject<HTMLInputElement | null>, scans: Scans): void {
  const latest = useRef(scans)
  latest.current = scans
  useEffect(() => {
    let typed: readonly (Keystroke & { readonly undo: () => void })[] = []
    const takeCode = (event: KeyboardEvent) => {
      const code = latest.current.find(typed, event.timeStamp)
      if (code === undefined) return
      event.preventDefault()
      event.stopPropagation()
      typed.at(-code.length)?.undo()
      latest.current.sell(code, event.target)
    }
    const listen = (event: KeyboardEvent) => {
      const { key, timeStamp, target, ctrlKey, altKey, metaKey } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      if (key === 'Enter') takeCode(event)
      if (key.length > 1 || event.repeat || ctrlKey || altKey || metaKey) {
        typed = []
        return
      }
      const field = searchField.current
      typed = [...typed.slice(-99), { key, at: timeStamp, undo: target === field ? noUndo : undoFor(target) }]
      if (key === ' ' || !field || field.closest('[inert]')) return
      if (target instanceof Element && target.closest(typesItself)) return
      field.focus()
      field.select()
    }
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [searchField])
}

const noUndo = () => {}

/** Makes the field what it is now. */
function undoFor(field: EventTarget | null): () => void {
  if (field instanceof HTMLSelectElement) {
    const { value } = field
    return () => {
      if (field.value === value) return
      field.value = value
      field.dispatchEvent(new Event('change', { bubbles: true }))
    }
  }
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return noUndo
  const { value, selectionStart, selectionEnd } = field
  // A checkbox has no text.
  if (selectionStart === null) return noUndo
  return () => {
    // React takes a value that is set for its own, and would tell nobody.
    field.setRangeText(value, 0, field.value.length)
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.setSelectionRange(selectionStart, selectionEnd)
  }
}
