/** A figure, or what is marked so: a time, a sale's number to find. */
const isReplaced = (field: EventTarget | null): field is HTMLInputElement =>
  field instanceof HTMLInputElement && field.matches('[inputmode="decimal"], [data-replaced]')

/**
 * Selects all of a field whose text is replaced rather than mended, as soon as it has the focus. The first press keeps it
 * so, and a double click selects it anew. The browser would set the cursor, or let a trembling hand select a part, and 3000
 * typed over 2500 become 30002500.
 */
export function selectWhole(): void {
  /** The field that has the focus, until it is pressed. */
  let untouched: EventTarget | null = null
  window.addEventListener('focusin', ({ target }) => {
    if (!isReplaced(target)) return
    target.select()
    untouched = target
  })
  window.addEventListener('mousedown', (event) => {
    const { target: field, button, detail } = event
    if (button !== 0 || !isReplaced(field)) return
    if (document.activeElement !== field) field.focus({ preventScroll: true })
    if (detail > 1) field.select()
    const isWhole = field.selectionStart === 0 && field.selectionEnd === field.value.length
    if (isWhole && (untouched === field || detail > 1)) event.preventDefault()
    untouched = null
  })
}
