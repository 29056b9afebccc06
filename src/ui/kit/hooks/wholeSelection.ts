import { type FocusEvent, type MouseEvent, useRef } from 'react'

type Field = HTMLInputElement

/**
 * For a field whose text is replaced rather than mended: with the focus all of it is selected, and the first press keeps
 * it so. The engine would set the cursor, and 3000 typed over 2500 become 30002500.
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
      const isWhole = field.selectionStart === 0 && field.selectionEnd === field.value.length
      if (untouched.current && isWhole) event.preventDefault()
      untouched.current = false
    },
  }
}
