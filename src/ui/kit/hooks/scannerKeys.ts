import { useEffect, useRef } from 'react'
import { BARCODE_LENGTH, type Keystroke, scanStart } from '../scans.ts'
import { toast } from '../toast.ts'
import { useText } from './text.tsx'

interface UndoableKeystroke extends Keystroke {
  readonly place: EventTarget | null
  /** Makes the field what it was before this key. */
  readonly undo: () => void
}

/** The end of a scan may be heard late. Nobody's hand is back at the keys as soon. */
const SCAN_REST_MS = 300

export function isFigureField(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement && target.inputMode === 'decimal'
}

export function writesCharacter({ key, repeat, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !repeat && !ctrlKey && !altKey && !metaKey
}

/** Hears every key of the window first, with all that was written up to it since the last key that wrote nothing. */
export function useKeystrokes(hear: (event: KeyboardEvent, written: readonly UndoableKeystroke[]) => void): void {
  const latest = useRef(hear)
  latest.current = hear
  useEffect(() => {
    let written: readonly UndoableKeystroke[] = []
    const listen = (event: KeyboardEvent) => {
      const { key, timeStamp, target } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      const writes = writesCharacter(event)
      if (writes) written = [...written.slice(-99), { key, at: timeStamp, place: target, undo: undoFor(target) }]
      latest.current(event, written)
      if (!writes) written = []
    }
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}

/**
 * Keeps scans out of the fields for figures: the code of a can opened the till with 96,385,074 francs. Its ending doesn't
 * matter, since the eighth key already tells it. Shorter figures may come from a scale or a key that writes three zeros.
 */
export function useFigureGuard(isOn: boolean): void {
  const { l } = useText()
  const scanUntil = useRef(0)
  useKeystrokes((event, written) => {
    const { timeStamp, target } = event
    if (!isOn) return
    if (timeStamp > scanUntil.current) {
      const start = scanStart(written, timeStamp)
      if (!isFigureField(target) || written.length - start < BARCODE_LENGTH) return
      written[start]?.undo()
      toast.error(
        l(
          'That was a scanned barcode, not a figure. Nothing has changed.',
          'Iyo ni barcode yasomwe, si umubare. Nta cyahindutse.',
        ),
      )
    }
    scanUntil.current = timeStamp + SCAN_REST_MS
    event.preventDefault()
    event.stopPropagation()
  })
}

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
  const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  // A checkbox has no text.
  if (!isText || field.selectionStart === null) return () => {}
  const { value, selectionStart, selectionEnd } = field
  return () => {
    // React takes a value that is set for its own, and would tell nobody.
    field.setRangeText(value, 0, field.value.length)
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.setSelectionRange(selectionStart, selectionEnd)
  }
}
