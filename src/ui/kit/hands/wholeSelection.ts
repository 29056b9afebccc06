import { type FocusEvent, type MouseEvent, useRef } from 'react'

type Field = HTMLInputElement

/**
 * For a field whose text is replaced rather than mended: with the focus all of it is selected. The first press keeps it so,
 * and a double click selects it anew. The browser would set the cursor, or let a trembling hand select a part, and 3000
 * typed over 2500 become 30002500.
 */
export function useWholeSelection() {
  const untouched = useRef(false)
  return {
    onFocus({ currentTarget }: FocusEvent<Field>): void {
      currentTarget.select()
      untouched.current = true
    },
    onMouseDown(event: MouseEvent<Field>): void {
      const field = event.currentTarget
      if (event.button !== 0) return
      if (document.activeElement !== field) field.focus({ preventScroll: true })
      if (event.detail > 1) field.select()
      const isWhole = field.selectionStart === 0 && field.selectionEnd === field.value.length
      if (isWhole && (untouched.current || event.detail > 1)) event.preventDefault()
      untouched.current = false
    },
  }
}
